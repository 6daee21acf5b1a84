#include "pdf/call.h"

#include <random>

#include "base/report.h"

namespace kvn::pdf {
namespace {

KVNResultCode CodeOf(pdflib::Failure failure) {
  switch (failure) {
    case pdflib::Failure::Damaged:
      return KVNPDF_DAMAGED_FILE;
    case pdflib::Failure::PasswordNeeded:
      return KVNPDF_PASSWORD_PROTECTED;
    case pdflib::Failure::UnsupportedSecurity:
      return KVNPDF_UNSUPPORTED_SECURITY;
    case pdflib::Failure::NotPermitted:
      return KVNPDF_OPT_NOT_PERMITTED;
    case pdflib::Failure::CannotAccess:
      return KVNPDF_CANNOT_ACCESS_FILE;
    case pdflib::Failure::BadPicture:
      return KVNPDF_IMAGE_UNKNOWNFORMAT;
    case pdflib::Failure::BadFont:
      return KVNPDF_CANNOT_CREATE_FONT;
    case pdflib::Failure::BadContent:
      return KVNPDF_INVALID_CONTENT;
    case pdflib::Failure::Other:
      break;
  }
  return KVNPDF_PDFLIB_ERROR;
}

}  // namespace

KVNResultCode CodeOf(const pdflib::Error& error) {
  Report(Severity::Error, error.what(), "PDF");
  return CodeOf(error.failure());
}

std::string MakeUniqueName(std::string_view prefix) {
  static std::mt19937 generator(std::random_device{}());
  return std::string(prefix) + std::to_string(generator() & 0x7fffffff);
}

}  // namespace kvn::pdf
