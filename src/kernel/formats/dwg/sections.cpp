#include "kernel/formats/dwg/sections.h"

#include <algorithm>
#include <array>
#include <map>
#include <vector>

#include "base/allowance.h"

namespace kvn::kernel::dwg {
namespace {

constexpr std::string_view kNames[] = {"AcDb:Header", "AcDb:Classes", "AcDb:AcDbObjects", "AcDb:Handles",
                                       "AcDb:AcDsPrototype_1b"};

// What a section consists of.
struct Page {
  size_t place;  // in the section
  std::string_view bytes;
  size_t size;  // unpacked
  bool is_packed;
};

// --- the layout since 2004

class Pages2004 {
 public:
  explicit Pages2004(std::string_view content) : content_(content) {
    std::string head(Part(content, 0x80, 0x6c));
    uint32_t seed = 1;
    for (char& byte : head) {
      seed = seed * 0x343fd + 0x269ec3;
      byte = static_cast<char>(byte ^ seed >> 16);
    }
    const std::string map = SystemPage(At<uint64_t>(head, 0x54) + 0x100);
    size_t address = 0x100;
    for (size_t i = 0; i + 8 <= map.size(); i += 8) {
      const auto number = At<int32_t>(map, i);
      addresses_[number] = address;
      address += At<uint32_t>(map, i + 4);
      if (number < 0) i += 16;  // a gap
    }
    sections_ = SystemPage(AddressOf(At<int32_t>(head, 0x5c)));
  }

  // Calls f(name, size, pages) for each section.
  template <class F>
  void ForEachSection(F&& f) const {
    constexpr uint32_t kPacked = 2;
    size_t at = 20;
    for (auto count = At<uint32_t>(sections_, 0); count > 0; --count) {
      const std::string_view name = Part(sections_, at + 32, 64);
      const auto size = At<uint64_t>(sections_, at), page_count = uint64_t{At<uint32_t>(sections_, at + 8)};
      const auto page_size = At<uint32_t>(sections_, at + 12), packing = At<uint32_t>(sections_, at + 20);
      const std::string_view list = Part(sections_, at + 96, page_count * 16);
      at += 96 + list.size();
      const auto known = std::ranges::find(kNames, name.substr(0, name.find('\0')));
      if (known == std::end(kNames)) continue;
      std::vector<Page> pages;
      for (size_t i = 0; i < list.size(); i += 16) {
        const size_t address = AddressOf(At<int32_t>(list, i));
        const uint32_t mask = 0x4164536b ^ static_cast<uint32_t>(address);
        const uint32_t packed_size = At<uint32_t>(content_, address + 8) ^ mask;
        pages.push_back(
            {At<uint64_t>(list, i + 8), Part(content_, address + 32, packed_size), page_size, packing == kPacked});
      }
      f(known - std::begin(kNames), size, pages);
    }
  }

 private:
  size_t AddressOf(int32_t number) const {
    const auto found = addresses_.find(number);
    if (found == addresses_.end()) throw Unreadable{"a page is missing"};
    return found->second;
  }

  std::string SystemPage(size_t address) const {
    constexpr size_t kMost = 1 << 28;
    const auto size = At<uint32_t>(content_, address + 4), packed_size = At<uint32_t>(content_, address + 8);
    if (size > kMost || size / 512 > content_.size()) throw Unreadable{"a page that is too long"};
    return Unpacked(Part(content_, address + 20, packed_size), size);
  }

  std::string_view content_;
  std::string sections_;
  std::map<int32_t, size_t> addresses_;
};

// --- the layout of 2007: blocks of 255 bytes, some of them to repair the others, woven into each other

std::string Unwoven(std::string_view bytes, size_t blocks, size_t block_size) {
  Part(bytes, 0, blocks * 255);
  std::string plain;
  for (size_t block = 0; block < blocks; ++block)
    for (size_t i = 0; i < block_size; ++i) plain += bytes[i * blocks + block];
  return plain;
}

class Pages2007 {
 public:
  explicit Pages2007(std::string_view content) : content_(content) {
    constexpr size_t kHeadSize = 0x110;
    const std::string woven = Unwoven(Part(content, 0x80, 0x3d8), 3, 239);
    const auto packed_size = At<int32_t>(woven, 24);
    const std::string head = packed_size > 0 ? UnpackedOf2007(Part(woven, 32, packed_size), kHeadSize)
                                             : std::string(Part(woven, 32, kHeadSize));
    const auto field = [&](size_t place) { return At<uint64_t>(head, place); };
    const std::string map = SystemPage(0x480 + field(0x38), field(0x50), field(0x58), field(0x18));
    size_t address = 0x480;
    for (size_t i = 0; i + 16 <= map.size(); i += 16) {
      const auto size = At<uint64_t>(map, i);
      pages_[At<int64_t>(map, i + 8)] = {address, size};
      address += size;
    }
    sections_ = SystemPage(PageAt(field(0xc0)).first, field(0xb0), field(0xc8), field(0xd8));
  }

  template <class F>
  void ForEachSection(F&& f) const {
    for (size_t at = 0; at + 64 <= sections_.size();) {
      const auto field = [&](size_t i) { return At<uint64_t>(sections_, at + 8 * i); };
      const uint64_t size = field(0), name_size = field(4), page_count = field(7);
      const std::string_view letters = Part(sections_, at + 64, name_size);
      std::string name;
      for (size_t i = 0; i < letters.size() && letters[i]; i += 2) name += letters[i];
      if (page_count > sections_.size()) throw Unreadable{"a part of the file is missing"};
      const std::string_view list = Part(sections_, at + 64 + name_size, page_count * 56);
      at += 64 + name_size + list.size();
      const auto known = std::ranges::find(kNames, name);
      if (known == std::end(kNames)) continue;
      std::vector<std::string> plain;
      plain.reserve(page_count);
      std::vector<Page> pages;
      for (size_t i = 0; i < list.size(); i += 56) {
        const auto [address, length] = PageAt(At<int64_t>(list, i + 16));
        const auto page_size = At<uint64_t>(list, i + 24), packed_size = At<uint64_t>(list, i + 32);
        const size_t blocks = (packed_size + 7) / 8 * 8 / 251 + ((packed_size + 7) / 8 * 8 % 251 != 0);
        const bool is_woven = packed_size != page_size || length == (blocks * 255 + 31) / 32 * 32;
        if (packed_size > length) throw Unreadable{"a page that is too long"};
        const std::string_view bytes = Part(content_, address, length);
        plain.push_back(is_woven ? Unwoven(bytes, blocks, 251) : std::string(bytes));
        pages.push_back(
            {At<uint64_t>(list, i), Part(plain.back(), 0, packed_size), page_size, packed_size < page_size});
      }
      f(known - std::begin(kNames), size, pages);
    }
  }

 private:
  std::pair<size_t, size_t> PageAt(int64_t number) const {
    const auto found = pages_.find(number);
    if (found == pages_.end()) throw Unreadable{"a page is missing"};
    return found->second;
  }

  std::string SystemPage(size_t address, uint64_t packed_size, uint64_t size, uint64_t repeated) const {
    if (packed_size > content_.size() || repeated > content_.size() || size / 512 > content_.size())
      throw Unreadable{"a page that is too long"};
    const size_t blocks = ((packed_size + 7) / 8 * 8 * repeated + 238) / 239;
    if (blocks > content_.size() / 255) throw Unreadable{"a page that is too long"};
    const std::string plain = Unwoven(Part(content_, address, blocks * 255), blocks, 239);
    return packed_size < size ? UnpackedOf2007(Part(plain, 0, packed_size), size) : std::string(Part(plain, 0, size));
  }

  std::string_view content_;
  std::string sections_;
  std::map<int64_t, std::pair<size_t, size_t>> pages_;  // where they stand, and how long they are
};

// Goes through packed bytes, and builds what they stand for.
class Packed {
 public:
  Packed(std::string_view packed, size_t most) : rest_(packed), most_(most) { plain_.reserve(most); }

  bool IsAtEnd() const { return rest_.empty() || plain_.size() >= most_; }
  uint8_t Next() {
    if (rest_.empty()) throw Unreadable{"a page that ends too early"};
    const auto byte = static_cast<uint8_t>(rest_.front());
    rest_.remove_prefix(1);
    return byte;
  }
  std::string_view Take(size_t count) {
    const std::string_view taken = Part(rest_, 0, count);
    rest_.remove_prefix(count);
    return taken;
  }
  void Append(std::string_view bytes) { plain_ += bytes.substr(0, most_ - plain_.size()); }
  // What stood so many bytes before, or more of it than there is yet.
  void Repeat(size_t count, size_t distance) {
    if (distance == 0 || distance > plain_.size()) throw Unreadable{"a damaged page"};
    count = std::min(count, most_ - plain_.size());
    for (size_t from = plain_.size() - distance; count > 0; --count) plain_ += plain_[from++];
  }
  std::string Plain() && { return std::move(plain_); }

 private:
  std::string_view rest_;
  std::string plain_;
  const size_t most_;
};

}  // namespace

std::string Unpacked(std::string_view packed, size_t size) {
  constexpr uint8_t kEnd = 0x11;
  Packed page(packed, size);
  // Long counts go on in zeros.
  const auto count = [&](size_t first, size_t full) {
    if (first > 0) return first;
    size_t total = full;
    uint8_t byte = 0;
    while ((byte = page.Next()) == 0) total += 255;
    return total + byte;
  };
  uint8_t code = page.Next();
  const auto copy_plain = [&] {  // where the next byte tells to
    if (code & 0xf0) return;
    page.Append(page.Take(count(code & 15, 15) + 3));
    code = page.Next();
  };
  copy_plain();
  while (code != kEnd && !page.IsAtEnd()) {
    size_t length = 0, distance = 1;
    uint8_t last = code;  // tells how many bytes follow as they are
    if (code >= 0x40 || code < 0x10) {
      length = (code >> 4) - 1, distance += (code >> 2 & 3) | size_t{page.Next()} << 2;
    } else {
      const bool is_far = code < 0x20;
      length = is_far ? count(code & 7, 7) : count(code & 31, 31);
      if (is_far) distance = 0x4000 + ((code & 8) << 11);
      last = page.Next();
      distance += last >> 2 | size_t{page.Next()} << 6;
      length += 2;
    }
    page.Repeat(length, distance);
    if (const int few = last & 3; few > 0) {
      page.Append(page.Take(few));
      code = page.Next();
    } else {
      code = page.Next();
      copy_plain();
    }
  }
  return std::move(page).Plain();
}

namespace {

// Bytes that stand for themselves come in groups, the last ones first. Counts and places for each length.
struct Group {
  uint8_t count, place;
};
constexpr std::array<std::array<Group, 5>, 32> kGroups{{{},
                                                        {{{1, 0}}},
                                                        {{{1, 1}, {1, 0}}},
                                                        {{{1, 2}, {1, 1}, {1, 0}}},
                                                        {{{4, 0}}},
                                                        {{{1, 4}, {4, 0}}},
                                                        {{{1, 5}, {4, 1}, {1, 0}}},
                                                        {{{2, 5}, {4, 1}, {1, 0}}},
                                                        {{{8, 0}}},
                                                        {{{1, 8}, {8, 0}}},
                                                        {{{1, 9}, {8, 1}, {1, 0}}},
                                                        {{{2, 9}, {8, 1}, {1, 0}}},
                                                        {{{4, 8}, {8, 0}}},
                                                        {{{1, 12}, {4, 8}, {8, 0}}},
                                                        {{{1, 13}, {4, 9}, {8, 1}, {1, 0}}},
                                                        {{{2, 13}, {4, 9}, {8, 1}, {1, 0}}},
                                                        {{{16, 0}}},
                                                        {{{8, 9}, {1, 8}, {8, 0}}},
                                                        {{{1, 17}, {16, 1}, {1, 0}}},
                                                        {{{3, 16}, {16, 0}}},
                                                        {{{4, 16}, {16, 0}}},
                                                        {{{1, 20}, {4, 16}, {16, 0}}},
                                                        {{{2, 20}, {4, 16}, {16, 0}}},
                                                        {{{3, 20}, {4, 16}, {16, 0}}},
                                                        {{{8, 16}, {16, 0}}},
                                                        {{{8, 17}, {1, 16}, {16, 0}}},
                                                        {{{1, 25}, {8, 17}, {1, 16}, {16, 0}}},
                                                        {{{2, 25}, {8, 17}, {1, 16}, {16, 0}}},
                                                        {{{4, 24}, {8, 16}, {16, 0}}},
                                                        {{{1, 28}, {4, 24}, {8, 16}, {16, 0}}},
                                                        {{{2, 28}, {4, 24}, {8, 16}, {16, 0}}},
                                                        {{{1, 30}, {4, 26}, {8, 18}, {16, 2}, {2, 0}}}}};

void AppendGroups(std::string_view bytes, Packed& page) {
  const auto append_sixteen = [&](std::string_view group) {
    page.Append(group.substr(8, 8)), page.Append(group.substr(0, 8));
  };
  for (; bytes.size() >= 32; bytes.remove_prefix(32))
    append_sixteen(bytes.substr(16, 16)), append_sixteen(bytes.substr(0, 16));
  for (const auto& [count, place] : kGroups[bytes.size()]) {
    const std::string_view group = bytes.substr(place, count);
    if (count == 16) append_sixteen(group);
    else if (count > 3) page.Append(group);
    else page.Append(std::string(group.rbegin(), group.rend()));
  }
}

}  // namespace

std::string UnpackedOf2007(std::string_view packed, size_t size) {
  Packed page(packed, size);
  uint8_t code = page.Next();
  size_t length = 0;
  if (code >> 4 == 2) page.Take(2), length = page.Next() & 7;
  while (!page.IsAtEnd()) {
    if (length == 0) {
      length = code + 8;
      if (length == 0x17) {
        size_t more = page.Next();
        length += more;
        if (more == 0xff) do {
            more = page.Next(), more |= size_t{page.Next()} << 8;
            length += more;
          } while (more == 0xffff);
      }
    }
    AppendGroups(page.Take(length), page);
    if (page.IsAtEnd()) break;
    code = page.Next();
    while (true) {
      size_t distance = 0;
      switch (code >> 4) {
        case 0:
          length = (code & 15) + 0x13, distance = page.Next(), code = page.Next();
          length += code >> 3 & 16, distance += ((code & 0x78) << 5) + 1;
          break;
        case 1:
          length = (code & 15) + 3, distance = page.Next(), code = page.Next();
          distance += ((code & 0xf8) << 5) + 1;
          break;
        case 2: {
          distance = page.Next(), distance |= size_t{page.Next()} << 8;
          length = code & 7;
          const bool is_long = code & 8;
          if (is_long) ++distance, length += size_t{page.Next()} << 3;
          code = page.Next();
          length += is_long ? ((code & 0xf8) << 8) + 0x100 : code & 0xf8;
          break;
        }
        default:
          length = code >> 4, distance = code & 15, code = page.Next();
          distance += ((code & 0xf8) << 1) + 1;
      }
      page.Repeat(length, distance);
      length = code & 7;
      if (length != 0 || page.IsAtEnd()) break;
      code = page.Next();
      if (code >> 4 == 0) break;
      if (code >> 4 == 15) code &= 15;
    }
  }
  return std::move(page).Plain();
}

Sections::Sections(std::string_view content) {
  int number = 0;
  for (const char digit : Part(content, 2, 4)) number = 10 * number + digit - '0';
  static constexpr Release kKnown[] = {R13, R14, R2000, R2004, R2007, R2010, R2013, R2018};
  if (std::ranges::find(kKnown, number) == std::end(kKnown)) throw Unreadable{"an unknown release"};
  release = static_cast<Release>(number);
  maintenance = At<uint8_t>(content, 11), code_page = At<uint16_t>(content, 19);
  if (release < R2004) {
    std::string_view* const parts[] = {&variables, &classes, &places};
    const auto count = At<uint32_t>(content, 21);
    for (size_t i = 0; i < std::min<size_t>(count, 6); ++i) {
      const auto kind = At<uint8_t>(content, 25 + 9 * i);
      if (kind < std::size(parts))
        *parts[kind] = Part(content, At<uint32_t>(content, 26 + 9 * i), At<uint32_t>(content, 30 + 9 * i));
    }
    objects = content;
    return;
  }
  Allowance allowance(content.size());
  const auto fill = [&](size_t which, uint64_t size, const std::vector<Page>& pages) {
    if (!allowance.Take(size)) throw Unreadable{"a section that is too long"};
    std::string& section = held_[which];
    section.assign(size, '\0');
    for (const Page& page : pages) {
      if (page.place > size) throw Unreadable{"a page beyond its section"};
      const size_t most = std::min(page.size, size - page.place);
      const std::string plain = !page.is_packed    ? std::string(page.bytes.substr(0, most))
                                : release == R2007 ? UnpackedOf2007(page.bytes, most)
                                                   : Unpacked(page.bytes, most);
      section.replace(page.place, plain.size(), plain);
    }
  };
  if (release == R2007) Pages2007(content).ForEachSection(fill);
  else Pages2004(content).ForEachSection(fill);
  variables = held_[0], classes = held_[1], objects = held_[2], places = held_[3], stored = held_[4];
}

}  // namespace kvn::kernel::dwg
