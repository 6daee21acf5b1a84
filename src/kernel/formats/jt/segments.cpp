/*
 * Keeps the finished segments of a file in memory and then writes them behind a list with the
 * name, address, size and type of each. Add and AddPacked name a segment by its content and type
 * and pass new ones to Put, which keeps entries and bytes in the same order. Write comes last,
 * because the addresses depend on how many entries there are.
 */
#include "kernel/formats/jt/segments.h"

#include <cstring>
#include <limits>

#include "base/packing.h"
#include "base/report.h"
#include "kernel/formats/write.h"

namespace kvn::kernel::jt {
GraphOutput::Segment Segments::Add(SegmentType type, std::string_view content) {
  const Guid name = SegmentName(content, type);
  GraphOutput::Segment segment{{}, type};
  std::memcpy(segment.name.data(), &name, sizeof name);
  if (known_.insert(segment).second) Put(name, type, content);
  return segment;
}

GraphOutput::Segment Segments::AddPacked(SegmentType type, std::string_view elements) {
  constexpr uint8_t kZlib = 2, kXz = 3;
  const std::string packed = major_ >= 10 ? PackXz(elements) : PackZlib(elements);
  const uint8_t packing = major_ >= 10 ? kXz : kZlib;
  Output out(major_);
  out.I32(packing);
  // The size counts the packing byte too: 100 packed bytes give 101.
  out.I32(static_cast<int32_t>(packed.size() + 1));
  out.U8(packing);
  out.Bytes(packed);
  return Add(type, out.bytes());
}

void Segments::Write(OutputFile& file, std::string_view version, const GraphOutput::Segment& graph) const {
  constexpr size_t kTextSize = 75;
  std::string text = "Version " + std::string(version) + " JT";
  text.resize(kTextSize, ' ');
  Output out(major_);
  out.Bytes(text + " \n\r\n ");  // these tell whether somebody took the file for a text
  out.U8(0);                     // low bytes first
  out.I32(0);
  // The list begins behind this address and the graph's name: at 105 with 4-byte addresses, at 109
  // with 8-byte ones.
  const size_t start = out.size() + AddressSize() + sizeof(Guid);
  PutAddress(out, start);
  for (const uint32_t word : graph.name) out.U32(word);
  out.I32(static_cast<int32_t>(entries_.size()));
  const size_t first = start + sizeof(int32_t) + entries_.size() * (sizeof(Guid) + AddressSize() + 8);
  // Before version 10 addresses take 4 bytes, so the end of the last segment has to stay within
  // 2^31 - 1.
  if (major_ < 10 && first + size_ > std::numeric_limits<int32_t>::max()) {
    Report(Severity::Error, "The file would be larger than its version of the format can be");
    throw WriteFailure{};
  }
  for (const Entry& entry : entries_) {
    out.Put(entry.name);
    PutAddress(out, first + entry.start);
    out.U32(entry.size);
    // The type goes into the highest byte: 7 becomes 0x07000000.
    out.U32(uint32_t{entry.type} << 24);
  }
  if (!file.Write(out.bytes())) throw WriteFailure{};
  for (const std::string& segment : segments_)
    if (!file.Write(segment)) throw WriteFailure{};
}

void Segments::PutAddress(Output& out, size_t address) const {
  if (major_ >= 10) out.U64(address);
  else out.U32(static_cast<uint32_t>(address));
}

void Segments::Put(const Guid& name, SegmentType type, std::string_view content) {
  constexpr size_t kHeadSize = 24;
  const size_t size = kHeadSize + content.size();
  if (size > std::numeric_limits<int32_t>::max()) throw WriteFailure{};
  Output out(major_);
  out.Put(name);
  out.I32(type), out.I32(static_cast<int32_t>(size));
  out.Bytes(content);
  // The start counts from the first segment, so size_ may grow only after this entry.
  entries_.push_back({name, type, size_, static_cast<uint32_t>(size)});
  segments_.push_back(out.Take());
  size_ += size;
}

}  // namespace kvn::kernel::jt
