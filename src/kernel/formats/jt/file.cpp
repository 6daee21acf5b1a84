/*
 * Finds the pieces of a JT file without copying it: the constructor checks the version text, then
 * maps the names of segments to ranges of the content. Names and ranges refer to that content,
 * which must outlive the File. ContentOf hands out one segment unpacked, and NextElement cuts that
 * into elements, one for each call, until it gives End.
 */
#include "kernel/formats/jt/file.h"

#include <charconv>

#include "base/packing.h"
#include "kernel/formats/formats.h"

namespace kvn::kernel::jt {
namespace {

constexpr size_t kName = 16;         // of a segment
constexpr size_t kVersionText = 80;  // "Version 9.5 JT", with what the writer says of itself

// "Version 9.5 JT" gives major 9 and minor 5; majors 8 to 10 pass. The byte just behind the text
// tells the byte order, on which the reads that follow depend.
Layout LayoutOf(std::string_view content) {
  constexpr std::string_view kStart = "Version ";
  if (content.size() <= kVersionText || !content.starts_with(kStart)) throw ReadFailure{};
  Layout layout;
  const char* const end = content.data() + kVersionText;
  const char* at = content.data() + kStart.size();
  at = std::from_chars(at, end, layout.major).ptr;
  if (at < end && *at == '.') std::from_chars(at + 1, end, layout.minor);
  layout.has_high_byte_first = content[kVersionText] != 0;
  if (layout.major < 8) throw ReadFailure{ReadStatus::TooOld};
  if (layout.major > 10) throw ReadFailure{ReadStatus::TooRecent};
  return layout;
}

}  // namespace

File::File(const Source& source) try
    : content_(source.Content()), layout_(LayoutOf(content_)), budget_(source.budget()) {
  const std::string_view content = content_;
  Bytes in = BytesOf(content);
  in.Take(kVersionText + 1 + sizeof(int32_t));
  const auto offset = [&](Bytes& from) { return layout_.major >= 10 ? from.U64() : from.U32(); };
  const uint64_t table = offset(in);
  main_segment_ = in.Take(kName);
  if (table > content.size()) throw Unreadable{};
  Bytes entries = BytesOf(content.substr(table));
  // 16 + 4 + 4 + 4 bytes make the smallest entry; from version 10 on the offset takes 8, which
  // makes 32.
  for (size_t i = entries.Count(28); i > 0; --i) {
    const std::string_view name = entries.Take(kName);
    const uint64_t start = offset(entries);
    const uint32_t size = entries.U32();
    entries.U32();  // the type again
    // Compared without adding, so a huge start can't wrap the sum round. A range that leaves the
    // file gets no entry, and ContentOf then throws for its name.
    if (start <= content.size() && size <= content.size() - start) segments_[name] = {start, size};
  }
} catch (const Unreadable&) {
  throw ReadFailure{};
}

std::string File::ContentOf(std::string_view segment) {
  const auto found = segments_.find(segment);
  if (found == segments_.end()) throw Unreadable{};
  Bytes in = BytesOf(content_.substr(found->second.offset, found->second.size));
  in.Take(kName);
  const uint32_t type = in.U32();
  in.U32();  // the size
  constexpr uint32_t kFirstShape = 6, kLastShape = 16;
  if (type >= kFirstShape && type <= kLastShape) return std::string(in.Take(in.left()));  // packed piece by piece
  enum Packed : uint32_t { Zlib = 2, Xz = 3 };
  const uint32_t packed = in.U32(), size = in.U32();
  in.U8();  // says the same
  if (size == 0) throw Unreadable{};
  // The size counts the byte just read, hence one less; 0 is refused above because it would wrap.
  // A segment that is cut short gives what is left of it.
  const std::string_view content = in.Take(std::min<size_t>(size - 1, in.left()));
  const auto unpacked = packed == Zlib ? UnpackZlib(content, budget_.unpacked)
                        : packed == Xz ? UnpackXz(content, budget_.unpacked)
                                       : std::optional(std::string(content));
  if (!unpacked) throw Unreadable{};
  return *unpacked;
}

Element NextElement(Bytes& in) {
  if (in.left() == 0) return {Type::End, 0, in};  // older files have nothing behind the only element of a segment
  // Cut off by its own length, so the caller stands behind the element however little of its
  // content gets read.
  Bytes content = in.Part(in.Count(1));
  const auto type = static_cast<Type>(content.U32());
  content.Take(kName - sizeof type);
  if (type == Type::End) return {type, 0, content};
  content.U8();  // what kind of thing the type is
  return {type, in.layout().major >= 9 ? content.U32() : 0, content};
}

}  // namespace kvn::kernel::jt
