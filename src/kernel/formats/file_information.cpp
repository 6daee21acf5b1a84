#include "kernel/formats/file_information.h"

#include "base/lower_case.h"
#include "kernel/bodies/unreadable.h"
#include "kernel/formats/shared/archive.h"

namespace kvn::kernel {
namespace {

template <class Answer>
Answer Ask(Answer (*question)(const Source&), const Source& source) {
  try {
    return question(source);
  } catch (const ReadFailure&) {
  } catch (const Unreadable&) {
  }
  return {};
}

// All formats that are archives have it in the same way.
std::optional<std::string> PictureInArchive(const Source& source) {
  if (!source.Head().starts_with("PK\3\4")) return {};
  return ZipReader(source).ReadFirst([](std::string_view name) {
    const std::string lower = Lower(name);
    const bool is_picture =
        lower.ends_with(".png") || lower.ends_with(".jpg") || lower.ends_with(".jpeg") || lower.ends_with(".bmp");
    return is_picture && lower.find("thumbnail") != lower.npos;
  });
}

}  // namespace

FileInformation InformationOf(const Source& source, const Format& format) {
  return format.describe ? Ask(format.describe, source) : FileInformation();
}

std::optional<std::string> ThumbnailOf(const Source& source, const Format& format) {
  const auto picture = Ask(format.picture ? format.picture : PictureInArchive, source);
  return picture && !picture->empty() ? picture : std::nullopt;
}

}  // namespace kvn::kernel
