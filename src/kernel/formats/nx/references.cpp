/*
 * Reads a table of texts and one section of a stream, and joins them to the paths of the files
 * that a part or assembly refers to. The texts come first, because the entries of a section name
 * their file and folder only by places in that table. FilesOfForeign and NamesOtherParts each put
 * one question to ReadReferences. FilesNamed works on its result without the stream and pairs
 * names of components with texts, whatever their capital letters.
 */
#include "kernel/formats/nx/references.h"

#include <algorithm>
#include <set>
#include <unordered_map>

#include "base/lower_case.h"
#include "base/text.h"
#include "kernel/formats/nx/objects.h"
#include "kernel/formats/shared/copied_text.h"
#include "kernel/formats/shared/little_endian.h"

namespace kvn::kernel::nx {
namespace {

// In small letters: Latin, Greek and Cyrillic. Many stand right behind their capital ones.
std::u16string Small(std::string_view text) {
  std::u16string letters = Utf8ToUtf16(text).value_or(u"");
  for (char16_t& c : letters) {
    const auto is_within = [&](char16_t first, char16_t last) { return c >= first && c <= last; };
    // The narrow ranges must be tested before the wide one around them: 0x141 becomes 0x142 by
    // adding its lowest bit, while 0x100 becomes 0x101 by setting it.
    if (is_within(u'A', u'Z') || is_within(0xC0, 0xDE) || is_within(0x391, 0x3A9) || is_within(0x410, 0x42F)) c += 32;
    else if (is_within(0x400, 0x40F)) c += 80;
    else if (is_within(0x139, 0x148) || is_within(0x179, 0x17E)) c += c & 1;
    else if (is_within(0x100, 0x177) || is_within(0x460, 0x52F)) c |= 1;
  }
  return letters;
}

}  // namespace

References ReadReferences(std::string_view bytes, LoadBudget& budget, uint32_t section) {
  constexpr size_t kVersionAt = 12, kTextsAt = 16, kSections = 21, kSectionSize = 8;
  References references;
  size_t at = LittleEndian<uint32_t>(bytes, kTextsAt);
  const auto count = LittleEndian<uint32_t>(bytes, at);
  at += 4;
  for (uint32_t i = 0; i < count && at + 2 <= bytes.size(); ++i) {
    const size_t size = LittleEndian<uint16_t>(bytes, at);
    references.texts.emplace_back(bytes.substr(at + 2, size));
    at += 2 + size;
  }
  const auto section_count = LittleEndian<uint32_t>(bytes, kSections);
  if (!section_count || section_count > bytes.size() / kSectionSize) return references;
  // Entries hold a number and an offset, four bytes each, from byte 25 on. This is the offset of
  // the last one: three entries start at 25, 33 and 41, and 21 + 8 * 3 = 45. It stays where no
  // entry has the wanted number.
  size_t entry = kSections + kSectionSize * section_count;
  for (uint32_t i = 0; section && i < section_count; ++i)
    if (const size_t place = kSections + 4 + kSectionSize * i; LittleEndian<uint32_t>(bytes, place) == section)
      entry = place + 4;
  constexpr size_t kHeader = 5;
  ObjectInput in(bytes, LittleEndian<uint32_t>(bytes, entry) + kHeader);
  const bool has_long_numbers = LittleEndian<uint32_t>(bytes, kVersionAt) < 2;
  // Lists are stored with one more than their count, so the loops end at 1. Older versions write
  // the plain count in four bytes; adding 1 lets the same loops serve both.
  const auto count_of = [&] {
    if (!has_long_numbers) return in.Whole();
    const auto number = LittleEndian<uint32_t>(bytes, in.at());
    for (int i = 0; i < 4; ++i) in.Byte();
    return number + 1;
  };
  for (uint32_t left = count_of(); left > 1; --left) {
    in.Byte();
    // This only peeks: the reader moves over these bytes in the loop below.
    const auto name = LittleEndian<uint32_t>(bytes, in.at()), folder = LittleEndian<uint32_t>(bytes, in.at() + 8);
    if (name >= references.texts.size() || folder >= references.texts.size()) throw ReadFailure{};
    references.files.push_back(references.texts[folder] + '\\' + references.texts[name]);
    TakeCopy(references.files.back(), budget);
    for (int i = 0; i < (has_long_numbers ? 18 : 17); ++i) in.Byte();
    for (int i = 0; i < 2; ++i)  // the times when it was saved, and who did
      for (uint32_t saves = count_of(); saves > 1; --saves) has_long_numbers ? count_of() : in.Whole();
  }
  return references;
}

std::vector<std::string> FilesOfForeign(std::string_view references, LoadBudget& budget) {
  constexpr uint32_t kComponents = 6;
  return ReadReferences(references, budget, kComponents).files;
}

// A stream whose section of files can't be read answers no too, even where its texts were fine.
bool NamesOtherParts(std::string_view references, LoadBudget& budget) try {
  const std::vector<std::string> texts = ReadReferences(references, budget).texts;
  return std::ranges::count_if(texts, [](const std::string& text) { return Lower(text).ends_with(".prt"); }) > 1;
} catch (const ReadFailure&) {
  return false;
}

std::vector<std::string> FilesNamed(const std::vector<std::string>& names, const References& references) {
  std::unordered_map<std::u16string, std::string_view> texts;
  for (const std::string& text : references.texts) texts.try_emplace(Small(text), text);
  std::set<std::string> left;
  for (const std::string& file : references.files) left.insert(file.substr(file.rfind('\\') + 1));
  if (!references.texts.empty()) left.erase(references.texts.front());  // the assembly itself
  std::vector<std::string> files;
  std::vector<size_t> renamed;
  for (const std::string& name : names) {
    files.push_back(ToUtf8(name) + ".prt");
    const auto text = texts.find(Small(files.back()));
    if (text == texts.end()) renamed.push_back(files.size() - 1);
    else left.erase(files.back() = text->second);
  }
  // Say bolt.prt and washer.prt are left, and the names are BOLT and NUT: BOLT takes bolt.prt, so
  // NUT must mean washer.prt. With two on either side it would be a guess, and the name stays
  // NUT.prt.
  if (renamed.size() == 1 && left.size() == 1) files[renamed.front()] = *left.begin();
  return files;
}

}  // namespace kvn::kernel::nx
