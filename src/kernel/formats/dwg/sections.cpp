/*
 * Turns the bytes of a drawing into views of its named parts, unpacking them where the release
 * packs them. The constructor of Sections reads the release first, since all that follows depends
 * on it. Before R2004 the views point straight into the content. Later layouts go through
 * Pages2004 or Pages2007, which read the map of pages, then the map of sections, and hand each
 * known section with its pages to one callback that joins them in held_. So both the content and
 * the Sections object must stay in place as long as the views are used.
 */
#include "kernel/formats/dwg/sections.h"

#include <algorithm>
#include <map>
#include <vector>

#include "base/allowance.h"
#include "kernel/formats/dwg/packed_pages.h"

namespace kvn::kernel::dwg {
namespace {

// The position of a name is the number that ForEachSection passes on and the index in held_, so
// the order must match the assignments at the end of the constructor of Sections.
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
    constexpr size_t kHeadPlace = 0x80, kHeadSize = 0x6c, kPageMapPlace = 0x54, kSectionMapPage = 0x5c;
    std::string head(Part(content, kHeadPlace, kHeadSize));
    uint32_t seed = 1;
    // Each byte is masked with bits 16 to 23 of a running seed. The first step gives 1 * 0x343fd +
    // 0x269ec3 = 0x29e2c0, so the first byte is combined with 0x29.
    for (char& byte : head) {
      seed = seed * 0x343fd + 0x269ec3;
      byte = static_cast<char>(byte ^ seed >> 16);
    }
    struct PageSize {
      int32_t number;  // negative for a gap
      uint32_t size;
    };
    constexpr size_t kFirstPage = 0x100, kMoreOfGap = 16;
    const std::string map = SystemPage(At<uint64_t>(head, kPageMapPlace) + kFirstPage);
    size_t address = kFirstPage;
    // The map has only numbers and sizes, so a page stands where the sizes before it add up to,
    // gaps included: after pages of 0x400 and 0x200 bytes, the third stands at 0x700. The entry of
    // a gap is 16 bytes longer, and unless they are skipped all later entries are misread.
    for (size_t i = 0; i + sizeof(PageSize) <= map.size(); i += sizeof(PageSize)) {
      const auto page = At<PageSize>(map, i);
      addresses_[page.number] = address;
      address += page.size;
      if (page.number < 0) i += kMoreOfGap;
    }
    // Has to follow the loop, because the head names the section map by page number, not by
    // address.
    sections_ = SystemPage(AddressOf(At<int32_t>(head, kSectionMapPage)));
  }

  // Calls f(name, size, pages) for each section.
  template <class F>
  void ForEachSection(F&& f) const {
    struct SectionHead {
      uint64_t size;
      uint32_t page_count, page_size, unknown, packing, number, is_secret;
      char name[64];
    };
    struct PageOfSection {
      int32_t number;
      uint32_t size;
      uint64_t place;
    };
    constexpr size_t kHeadOfMap = 20;
    constexpr uint32_t kPacked = 2;
    size_t at = kHeadOfMap;
    for (auto count = At<uint32_t>(sections_, 0); count > 0; --count) {
      const auto head = At<SectionHead>(sections_, at);
      const std::string_view list =
          Part(sections_, at + sizeof head, uint64_t{head.page_count} * sizeof(PageOfSection));
      // Moves on before the name is looked at, so that a section that is skipped still leads to
      // the next one.
      at += sizeof head + list.size();
      const std::string_view name(head.name, sizeof head.name);
      const auto known = std::ranges::find(kNames, name.substr(0, name.find('\0')));
      if (known == std::end(kNames)) continue;
      std::vector<Page> pages;
      for (size_t i = 0; i < list.size(); i += sizeof(PageOfSection)) {
        const auto page = At<PageOfSection>(list, i);
        // Each page gets the same unpacked size here, even one that reaches beyond the end of the
        // section; the constructor of Sections cuts it.
        pages.push_back({page.place, PackedPage(AddressOf(page.number)), head.page_size, head.packing == kPacked});
      }
      f(known - std::begin(kNames), head.size, pages);
    }
  }

 private:
  size_t AddressOf(int32_t number) const {
    const auto found = addresses_.find(number);
    if (found == addresses_.end()) throw Unreadable{"a page is missing"};
    return found->second;
  }

  // The head of each is masked by where it stands.
  std::string_view PackedPage(size_t address) const {
    struct PageHead {
      uint32_t kind, section, packed_size, rest[5];
    };
    const uint32_t mask = 0x4164536b ^ static_cast<uint32_t>(address);
    return Part(content_, address + sizeof(PageHead), At<PageHead>(content_, address).packed_size ^ mask);
  }

  std::string SystemPage(size_t address) const {
    struct PageHead {
      uint32_t kind, size, packed_size, packing, checksum;
    };
    constexpr size_t kMost = 1 << 28, kMostRepeated = 512;
    const auto head = At<PageHead>(content_, address);
    // Checked before anything is unpacked, as the size comes from the file. With a content of 1000
    // bytes, a size of 512511 passes and 512512 doesn't.
    if (head.size > kMost || head.size / kMostRepeated > content_.size()) throw Unreadable{"a page that is too long"};
    return Unpacked(Part(content_, address + sizeof head, head.packed_size), head.size);
  }

  std::string_view content_;
  std::string sections_;
  std::map<int32_t, size_t> addresses_;
};

// --- the layout of 2007: blocks woven into each other, the last bytes of each to repair the others

constexpr size_t kBlockSize = 255, kOfSystem = 239, kOfSection = 251;  // what counts of a block

// Blocks that hold as many bytes, filled up to eight, as often as they are repeated.
size_t BlocksFor(uint64_t size, size_t width, uint64_t repeated = 1) {
  // Rounding up to eight comes first and can cost a block: 250 bytes become 256 and need two
  // blocks of 251, though 250 would fit into one.
  return ((size + 7) / 8 * 8 * repeated + width - 1) / width;
}

// Byte i of a block stands at i * blocks + block: with three blocks, the first consists of bytes
// 0, 3, 6 and so on. Only the first width bytes of each block are kept, and filling at the end
// stays in the result.
std::string Unwoven(std::string_view bytes, size_t blocks, size_t width) {
  // The result is dropped: the call is there for its check of the range, as the loops below index
  // bytes without one.
  Part(bytes, 0, blocks * kBlockSize);
  std::string plain;
  for (size_t block = 0; block < blocks; ++block)
    for (size_t i = 0; i < width; ++i) plain += bytes[i * blocks + block];
  return plain;
}

class Pages2007 {
 public:
  explicit Pages2007(std::string_view content) : content_(content) {
    constexpr size_t kHeadPlace = 0x80, kWovenHeadSize = 0x3d8, kHeadBlocks = 3, kFirstPage = 0x480;
    const std::string woven = Unwoven(Part(content, kHeadPlace, kWovenHeadSize), kHeadBlocks, kOfSystem);
    struct Head {
      uint64_t unknown[3], page_map_repeated, unknown2[3], page_map_place, unknown3[2], packed_page_map_size,
          page_map_size, unknown4[10], packed_section_map_size, unknown5, section_map_page, section_map_size, unknown6,
          section_map_repeated, rest[6];
    };
    static_assert(sizeof(Head) == 0x110);
    constexpr size_t kPackedSizePlace = 24, kPackedHeadPlace = 32;
    const auto packed_size = At<int32_t>(woven, kPackedSizePlace);
    // A size of zero or less means that the head stands there unpacked.
    const auto head = packed_size > 0
                          ? At<Head>(UnpackedOf2007(Part(woven, kPackedHeadPlace, packed_size), sizeof(Head)), 0)
                          : At<Head>(woven, kPackedHeadPlace);
    const std::string map = SystemPage(kFirstPage + head.page_map_place, head.packed_page_map_size, head.page_map_size,
                                       head.page_map_repeated);
    struct PageSize {
      uint64_t size;
      int64_t number;
    };
    size_t address = kFirstPage;
    for (size_t i = 0; i + sizeof(PageSize) <= map.size(); i += sizeof(PageSize)) {
      const auto page = At<PageSize>(map, i);
      pages_[page.number] = {address, page.size};
      address += page.size;
    }
    sections_ = SystemPage(PageAt(head.section_map_page).first, head.packed_section_map_size, head.section_map_size,
                           head.section_map_repeated);
  }

  template <class F>
  void ForEachSection(F&& f) const {
    struct SectionHead {
      uint64_t size, largest_page, is_secret, hash, name_size, unknown, encoding, page_count;
    };
    for (size_t at = 0; at + sizeof(SectionHead) <= sections_.size();) {
      const auto head = At<SectionHead>(sections_, at);
      const std::string_view letters = Part(sections_, at + sizeof head, head.name_size);
      std::string name;
      // Letters take two bytes, of which the first is enough to compare with the plain ASCII of
      // kNames.
      for (size_t i = 0; i < letters.size() && letters[i]; i += 2) name += letters[i];
      // Keeps the product below from overflowing and reserve from asking for more than the map
      // could describe.
      if (head.page_count > sections_.size()) throw Unreadable{"a part of the file is missing"};
      at += sizeof head + letters.size();
      const std::string_view list = Part(sections_, at, head.page_count * sizeof(PageOfSection));
      at += list.size();
      const auto known = std::ranges::find(kNames, name);
      if (known == std::end(kNames)) continue;
      std::vector<std::string> plain;
      std::vector<Page> pages;
      // The pages view the strings in plain, and short strings hold their letters in themselves,
      // so a vector that had to grow would leave the views dangling. The strings end with this
      // round of the loop, so f must copy what it keeps.
      plain.reserve(head.page_count);
      for (size_t i = 0; i < list.size(); i += sizeof(PageOfSection)) {
        const auto page = At<PageOfSection>(list, i);
        plain.push_back(PlainPage(page));
        pages.push_back({page.place, Part(plain.back(), 0, page.packed_size), page.size, page.packed_size < page.size});
      }
      f(known - std::begin(kNames), head.size, pages);
    }
  }

 private:
  struct PageOfSection {
    uint64_t place, unknown;
    int64_t number;
    uint64_t size, packed_size, checksums[2];
  };

  std::pair<size_t, size_t> PageAt(int64_t number) const {
    const auto found = pages_.find(number);
    if (found == pages_.end()) throw Unreadable{"a page is missing"};
    return found->second;
  }

  // A packed page is woven, but an unpacked one may not be, and its length tells. For 1000 bytes
  // there are four blocks, which make 1020 bytes and round up to 1024: a page of just that length
  // is woven, one of another length is taken as it stands.
  std::string PlainPage(const PageOfSection& page) const {
    const auto [address, length] = PageAt(page.number);
    if (page.packed_size > length) throw Unreadable{"a page that is too long"};
    const std::string_view bytes = Part(content_, address, length);
    const size_t blocks = BlocksFor(page.packed_size, kOfSection);
    const bool is_woven = page.packed_size != page.size || length == (blocks * kBlockSize + 31) / 32 * 32;
    return is_woven ? Unwoven(bytes, blocks, kOfSection) : std::string(bytes);
  }

  std::string SystemPage(size_t address, uint64_t packed_size, uint64_t size, uint64_t repeated) const {
    constexpr size_t kMostRepeated = 512;
    if (packed_size > content_.size() || repeated > content_.size() || size / kMostRepeated > content_.size())
      throw Unreadable{"a page that is too long"};
    const size_t blocks = BlocksFor(packed_size, kOfSystem, repeated);
    if (blocks > content_.size() / kBlockSize) throw Unreadable{"a page that is too long"};
    const std::string plain = Unwoven(Part(content_, address, blocks * kBlockSize), blocks, kOfSystem);
    // The repeats only decide how many blocks are woven together; the first copy is enough.
    return packed_size < size ? UnpackedOf2007(Part(plain, 0, packed_size), size) : std::string(Part(plain, 0, size));
  }

  std::string_view content_;
  std::string sections_;
  std::map<int64_t, std::pair<size_t, size_t>> pages_;  // where they stand, and how long they are
};

}  // namespace

Sections::Sections(std::string_view content, Allowance& allowance) {
  int number = 0;
  // The digits behind the two letters make the number: AC1015 gives 1015.
  for (const char digit : Part(content, 2, 4)) number = 10 * number + digit - '0';
  static constexpr Release kKnown[] = {R13, R14, R2000, R2004, R2007, R2010, R2013, R2018};
  if (std::ranges::find(kKnown, number) == std::end(kKnown)) throw Unreadable{"an unknown release"};
  release = static_cast<Release>(number);
  constexpr size_t kMaintenance = 11, kCodePage = 19, kPartCount = 21, kParts = 25;
  maintenance = At<uint8_t>(content, kMaintenance), code_page = At<uint16_t>(content, kCodePage);
  if (release < R2004) {
    std::string_view* const parts[] = {&variables, &classes, &places};
    constexpr size_t kMostParts = 6, kPartSize = 9;  // a byte with its kind, its place and its size
    const size_t count = std::min<size_t>(At<uint32_t>(content, kPartCount), kMostParts);
    // Kinds 0, 1 and 2 are the indices in parts; entries of other kinds are passed over.
    for (size_t at = kParts; at < kParts + count * kPartSize; at += kPartSize)
      if (const auto kind = At<uint8_t>(content, at); kind < std::size(parts))
        *parts[kind] = Part(content, At<uint32_t>(content, at + 1), At<uint32_t>(content, at + 5));
    objects = content;
    return;
  }
  const auto fill = [&](size_t which, uint64_t size, const std::vector<Page>& pages) {
    if (!allowance.Take(size)) throw Unreadable{"a section that is too long"};
    std::string& section = held_[which];
    // Bytes that no page covers stay zero.
    section.assign(size, '\0');
    for (const Page& page : pages) {
      if (page.place > size) throw Unreadable{"a page beyond its section"};
      // With a section of 30000 bytes and pages of 29696, the second page gives only 304. Thus
      // replace doesn't lengthen the section.
      const size_t most = std::min(page.size, size - page.place);
      const std::string plain = !page.is_packed    ? std::string(page.bytes.substr(0, most))
                                : release == R2007 ? UnpackedOf2007(page.bytes, most)
                                                   : Unpacked(page.bytes, most);
      section.replace(page.place, plain.size(), plain);
    }
  };
  if (release == R2007) Pages2007(content).ForEachSection(fill);
  else Pages2004(content).ForEachSection(fill);
  // Set only now, when the strings are complete. A section that wasn't found gives an empty view.
  variables = held_[0], classes = held_[1], objects = held_[2], places = held_[3], stored = held_[4];
}

}  // namespace kvn::kernel::dwg
