// What the PDF layer throws. Nothing else leaves it, whatever library a failure came from.
#pragma once

#include <stdexcept>
#include <string>

namespace kvn::pdflib {

enum class Failure {
  Damaged,              // no PDF, or one too broken to read
  PasswordNeeded,       //
  UnsupportedSecurity,  // encrypted in a way that can't be read
  NotPermitted,         // the document's owner password would be needed
  CannotAccess,         // a file can't be opened, read or written
  BadPicture,           //
  BadFont,              // no font of the kind that a PDF can hold
  BadContent,           // page content that can't be read
  Other
};

class Error : public std::runtime_error {
 public:
  Error(Failure failure, const std::string& text) : std::runtime_error(text), failure_(failure) {}
  Failure failure() const { return failure_; }

 private:
  Failure failure_;
};

}  // namespace kvn::pdflib
