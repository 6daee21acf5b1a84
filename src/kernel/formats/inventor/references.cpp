#include "kernel/formats/inventor/references.h"

#include <optional>
#include <unordered_map>

#include "kernel/formats/formats.h"
#include "kernel/formats/inventor/fields.h"

namespace kvn::kernel::inventor {
namespace {

using std::string_view_literals::operator""sv;

// Each version has more fields than the one before. So what is needed is looked for by its form.
class ReferenceReader {
 public:
  ReferenceReader(std::string_view stream, Allowance& allowance) : stream_(stream), allowance_(allowance) {}

  References Read() {
    References references;
    std::vector<Reference>& uses = references.uses;
    size_t at = PassFiles();
    while (at < stream_.size() && !IsUse(at)) ++at;
    const uint32_t count = at >= 4 && at < stream_.size() ? Whole(stream_, at - 4) : 0;
    // From the name of a use to its properties it is as far as with the first.
    size_t properties = FindProperties(at);
    const size_t gap = properties - BehindName(at);
    while (properties < stream_.size() && uses.size() < count) {
      uses.push_back(UseAt(at));
      if (!allowance_.Take(uses.back().file.size())) throw ReadFailure{ReadStatus::TooBig};
      std::optional<size_t> next;
      while (!next && properties < stream_.size()) {
        properties = FindProperties(properties + 1);
        next = UseBefore(properties, gap, at + 1);
      }
      if (!next) break;
      at = *next;
    }
    // The bead of a weldment is listed too, without a file: the assembly itself has its body.
    const size_t known = uses.size() + (stream_.find("_\0W\0e\0l\0d\0b\0e\0a\0d\0"sv) != stream_.npos);
    references.is_whole = known >= count;
    return references;
  }

 private:
  static constexpr size_t kUseSize = 24;

  // Goes behind the list of files that the document refers to.
  size_t PassFiles() {
    constexpr uint32_t kMost = 100'000;
    size_t left = 10 * stream_.size();  // bytes of paths: in damaged files, lists begin everywhere
    for (size_t at = 0; at < stream_.size(); ++at) {
      const uint32_t count = Whole(stream_, at);
      if (count == 0 || count > kMost) continue;
      Fields fields(stream_, at + 4);
      fields.Letters();
      fields.Number();
      files_.clear();
      while (files_.size() < count && AddFile(fields, left)) {
      }
      // What stands before the list may look like the beginning of a shorter one.
      if (const size_t end = fields.position(); files_.size() == count && !AddFile(fields, left)) return end;
    }
    files_.clear();
    return stream_.size();
  }

  bool AddFile(Fields& fields, size_t& left) {
    constexpr size_t kPiece = 6, kIds = 36, kVersion = 8, kExtension = 8;
    constexpr uint32_t kMember = 0x20;
    const std::string_view path = fields.Letters();
    if (path.size() <= kExtension || path[path.size() - kExtension] != '.' || path.size() > left) return false;
    left -= path.size();
    fields.Number();
    fields.Letters();  // the library that it belongs to
    fields.Pass(2);
    fields.Letters();
    fields.Pass(kPiece * size_t{fields.Number()});
    fields.Pass(kIds);
    const uint32_t number = fields.Number();
    fields.Pass(kVersion);
    if (fields.Number() & kMember) {  // of a family: its name there, and the file of the family
      fields.Letters();
      fields.Number();
    }
    return fields.AreThere() && files_.emplace(number, FromUtf16(path)).second;
  }

  // A zero, its file, its own number, another one, how many times that file was there by then, and its name.
  bool IsUse(size_t at) const {
    return Whole(stream_, at) == 0 && files_.contains(Whole(stream_, at + 4)) && Whole(stream_, at + 8) > 0 &&
           Whole(stream_, at + 16) > 0 && BehindName(at) <= stream_.size();
  }
  size_t BehindName(size_t use) const { return use + kUseSize + 2 * size_t{Whole(stream_, use + kUseSize - 4)}; }

  // Their count stands there twice; then the first, whose kind stands before and behind the count of its values.
  size_t FindProperties(size_t at) const {
    constexpr uint32_t kMost = 64;
    const auto byte = [&](size_t i) { return static_cast<unsigned char>(stream_[i]); };
    for (; at + 15 <= stream_.size(); ++at) {
      const uint32_t count = Whole(stream_, at);
      if (count > 0 && count <= kMost && Whole(stream_, at + 4) == count && byte(at + 8) <= 1 &&
          Whole(stream_, at + 10) == 1 && byte(at + 9) == byte(at + 14))
        return at;
    }
    return stream_.size();
  }

  std::optional<size_t> UseBefore(size_t properties, size_t gap, size_t least) const {
    constexpr size_t kLongest = 256;
    for (size_t length = 0; length < kLongest; ++length) {
      const size_t before = gap + 2 * length + kUseSize;
      if (properties < least + before) return {};
      const size_t at = properties - before;
      if (Whole(stream_, at + kUseSize - 4) == length && IsUse(at)) return at;
    }
    return {};
  }

  // It has the name of its file unless somebody gave it another.
  Reference UseAt(size_t use) const {
    Reference reference;
    reference.file = files_.at(Whole(stream_, use + 4));
    reference.number = Whole(stream_, use + 8);
    reference.name = Fields(stream_, use + kUseSize - 4).Text();
    if (!reference.name.empty()) return reference;
    const size_t folder = reference.file.find_last_of("\\/") + 1;
    reference.name = reference.file.substr(folder, reference.file.rfind('.') - folder) + ":" +
                     std::to_string(Whole(stream_, use + 16));
    return reference;
  }

  const std::string_view stream_;
  Allowance& allowance_;
  std::unordered_map<uint32_t, std::string> files_;  // by number
};

}  // namespace

References ReadReferences(std::string_view document, Allowance& allowance) {
  return ReferenceReader(document, allowance).Read();
}

}  // namespace kvn::kernel::inventor
