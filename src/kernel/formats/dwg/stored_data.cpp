/*
 * Collects the data stored for objects from a section that is made of numbered segments. Storage
 * first lists the segments, then Read follows the index to one record for each entry, and
 * ReadRecord joins the pieces of a record that is spread over several segments. A broken entry
 * costs only itself, while a broken list or index makes StoredData return an empty map.
 */
#include "kernel/formats/dwg/stored_data.h"

#include <vector>

namespace kvn::kernel::dwg {
namespace {

constexpr size_t kHead = 48;  // of each segment

class Storage {
 public:
  Storage(std::string_view section, Allowance& allowance) : section_(section), allowance_(allowance) {
    const auto place = At<uint32_t>(section, 24), count = At<uint32_t>(section, 32);
    const std::string_view list = Part(section, place + kHead, size_t{count} * 12);
    for (size_t i = 0; i < list.size(); i += 12) {
      const auto start = At<uint64_t>(list, i);
      const auto size = At<uint32_t>(list, i + 8);
      // An entry that starts beyond the section still gets a place, though an empty one, because
      // segments are found by their number.
      segments_.push_back(start <= section.size() ? section.substr(start, size) : std::string_view());
    }
  }

  std::unordered_map<Handle, std::string> Read() {
    std::unordered_map<Handle, std::string> data;
    const std::string_view index = Segment(At<uint32_t>(section_, 40));
    const auto count = At<uint32_t>(index, kHead);
    const std::string_view list = Part(index, kHead + 8, size_t{count} * 12);
    for (size_t i = 0; i < list.size(); i += 12) try {
        const auto segment = At<uint32_t>(list, i);
        if (segment == 0) continue;
        const std::string_view all = Segment(segment);
        const size_t head = kHead + At<uint32_t>(list, i + 4);
        // The first part counts in units of 16 bytes: 3 there and 8 in the entry's head give 56.
        // If the size at 56 is 10, the record is bytes 60 to 69.
        const size_t start = size_t{At<uint32_t>(all, 36)} * 16 + At<uint32_t>(all, head + 16);
        if (std::string bytes = ReadRecord(all, start); bytes.size() > data[At<uint64_t>(all, head + 8)].size())
          data[At<uint64_t>(all, head + 8)] = std::move(bytes);  // a preview may belong to the same object
      } catch (const Unreadable&) {
      }
    return data;
  }

 private:
  std::string_view Segment(uint32_t number) const {
    if (number >= segments_.size()) throw Unreadable{"a segment that isn't there"};
    return segments_[number];
  }

  // Large ones lie in segments of their own.
  std::string ReadRecord(std::string_view segment, size_t start) {
    constexpr uint32_t kElsewhere = 0xbb106bb1;
    const auto size = At<uint32_t>(segment, start);
    if (size != kElsewhere) return std::string(Part(segment, start + 4, size));
    const std::string_view list = Part(segment, start + 36, size_t{At<uint32_t>(segment, start + 12)} * 8);
    std::string bytes;
    for (size_t i = 0; i < list.size(); i += 8) {
      const std::string_view page = Segment(At<uint32_t>(list, i));
      const std::string_view piece = Part(page, kHead + 32, At<uint64_t>(page, kHead + 24));
      // Several entries may name the same segment, so the result can outgrow the section; the
      // allowance bounds it.
      if (!allowance_.Take(piece.size())) throw Unreadable{"stored data that is too long"};
      bytes += piece;
    }
    return bytes;
  }

  const std::string_view section_;
  Allowance& allowance_;
  std::vector<std::string_view> segments_;
};

}  // namespace

std::unordered_map<Handle, std::string> StoredData(std::string_view section, Allowance& allowance) try {
  if (section.empty()) return {};
  return Storage(section, allowance).Read();
} catch (const Unreadable&) {
  return {};
}

}  // namespace kvn::kernel::dwg
