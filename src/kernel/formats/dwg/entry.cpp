/*
 * Finds the objects of a drawing and takes apart what all of them have in common. A Directory is
 * built once from the sections: it maps handles to places and numbers of classes to their names.
 * An Entry is then made from one place. It splits the record into streams for data, references
 * and, since R2007, texts, and reads the common head, so that the data stands at the first field
 * of the kind itself. Lengths that do not fit an object raise Unreadable, while the lists of the
 * directory just end at the first part that makes no sense.
 */
#include "kernel/formats/dwg/entry.h"

#include <algorithm>

#include "base/stored_text.h"
#include "base/text.h"

namespace kvn::kernel::dwg {
namespace {

constexpr size_t kSentinel = 16;  // bytes before and behind some sections

// Goes byte by byte through the stream, as its place need not be at the start of a byte.
std::string ReadBytes(Bits& data, size_t count) {
  std::string bytes;
  while (bytes.size() < count) bytes += data.Raw<char>();
  return bytes;
}

std::string ReadNarrowText(Bits& data) {
  const std::string text = ReadBytes(data, CheckedCount(data.Short(), data.Left() / 8));
  return text.substr(0, text.find('\0'));
}

}  // namespace

// The length counts units of UTF-16, two bytes each: 5 means 10 bytes.
std::string ReadWideText(Bits& texts) {
  return FromUtf16(ReadBytes(texts, 2 * CheckedCount(texts.Short(), texts.Left() / 16)));
}

// Searches backwards from the end, in bits. The last bit tells whether there are texts, and the 16
// bits before it give their size. With an end of 1000 and a size of 200 the texts run from 783 to
// 983. The stream is also used for the search, so it means something only if the answer is true.
bool FindTexts(std::string_view bytes, size_t end, Release release, Bits& texts) {
  if (end < 17) return false;
  texts = Bits(bytes, end - 1, end, release);
  if (!texts.Flag()) return false;
  const auto short_at = [&](size_t place) { return uint32_t{Bits(bytes, place, place + 16, release).Raw<uint16_t>()}; };
  end -= 17;
  uint32_t size = short_at(end);
  // The top bit announces 16 more bits in front, which hold the upper part of the size: 0x8005
  // with 1 before it gives 5 + 32768 = 32773.
  if (size & 0x8000) {
    if (end < 16) return false;
    end -= 16;
    size = (size & 0x7fff) | short_at(end) << 15;
  }
  if (size > end) throw Unreadable{"texts that begin too early"};
  texts = Bits(bytes, end - size, end, release);
  return true;
}

// --- the directory

Directory::Directory(const Sections& sections) : sections(sections) {
  // Blocks of differences between the handles and between the places of objects.
  std::string_view rest = sections.places;
  while (rest.size() > 2) {
    // The size has its high byte first and includes its own two bytes, but not the two that follow
    // the block. A size of 10 means 8 bytes of pairs and 12 bytes to step over.
    const size_t size = static_cast<uint8_t>(rest[0]) << 8 | static_cast<uint8_t>(rest[1]);
    if (size <= 2 || size > rest.size()) break;
    std::string_view block = rest.substr(2, size - 2);
    rest.remove_prefix(std::min(size + 2, rest.size()));
    // The sums start anew in each block. Differences of 5 and 100, then 1 and -20, give handle 5
    // at 100 and handle 6 at 80.
    Handle handle = 0;
    int64_t place = 0;
    while (!block.empty()) {
      handle += TakeWhole(block), place += TakeSigned(block);
      // An entry with a negative place is left out, yet its differences still count for the next
      // ones.
      if (place >= 0) places.emplace_back(handle, static_cast<size_t>(place));
    }
  }
  // Find needs this order for its binary search. Being stable, the sort leaves the first of
  // several entries with the same handle in front, and that is the one found.
  std::ranges::stable_sort(places, {}, &std::pair<Handle, size_t>::first);

  const Release release = sections.release;
  const std::string_view bytes = sections.classes;
  if (bytes.size() < kSentinel + 8) return;
  const size_t size = Bits(bytes, 8 * kSentinel, 8 * bytes.size(), release).Raw<uint32_t>();
  const bool is_long = release >= R2018 || (release >= R2010 && sections.maintenance > 3);
  const size_t start = kSentinel + 4 + (is_long ? 4 : 0);
  Bits data(bytes, 8 * start, std::min(8 * (start + size), 8 * bytes.size()), release), texts;
  size_t end = data.place() + data.Left();
  bool has_texts = false;
  if (release >= R2007) {
    // Counted from the start of the data, these 32 bits included, and held within the section.
    const size_t bits = data.Raw<uint32_t>();
    end = std::min(8 * start + bits, end);
    has_texts = FindTexts(bytes, end, release, texts);
  }
  if (release >= R2004) data.Short(), data.Raw<uint16_t>(), data.Flag();
  constexpr int kEntity = 0x1f2;
  // The entries end where the texts begin, since both share the section.
  const size_t last = has_texts ? texts.place() : end;
  for (int before = FirstOfClasses - 1; data.place() + 40 < last;) try {
      const int number = data.Short();
      // Numbers must rise from entry to entry. One that does not is taken for the end of the list.
      if (number <= before) break;
      data.Short();
      std::string name;
      // Three texts stand here and each replaces the one before, so the last stays as the name.
      // The others are read to get past them.
      for (int i = 0; i < 3; ++i) name = release >= R2007 ? has_texts ? ReadWideText(texts) : "" : ReadNarrowText(data);
      data.Flag();
      classes[number] = {std::move(name), data.Short() == kEntity};
      for (int i = 0; release >= R2004 && i < 5; ++i) data.Long();
      before = number;
    } catch (const Unreadable&) {
      break;  // what fills up the section
    }
}

const size_t* Directory::Find(Handle handle) const {
  const auto found = std::ranges::lower_bound(places, handle, {}, &std::pair<Handle, size_t>::first);
  return found == places.end() || found->first != handle ? nullptr : &found->second;
}

bool Directory::IsEntity(int kind) const {
  // What the file says of a class goes first. The fixed numbers decide only where it says nothing.
  // The answer chooses which head the Entry reads.
  if (const auto known = classes.find(kind); known != classes.end()) return known->second.is_entity;
  return kind < Dictionary || (kind > Dictionary && kind <= ParallelLines) || kind == Ole2Frame ||
         kind == LightPolyline || kind == Hatch || kind == OfAnotherProgram;
}

std::string_view Directory::ClassOf(int kind) const {
  const auto known = classes.find(kind);
  return known == classes.end() ? std::string_view() : known->second.name;
}

// --- objects

Entry::Entry(const Directory& directory, size_t place) : release_(directory.sections.release) {
  const std::string_view all = directory.sections.objects;
  if (place >= all.size()) throw Unreadable{"an object beyond the end"};
  std::string_view rest = all.substr(place);
  const size_t size = TakeSizeOfObject(rest);
  // In bits, unlike the size, which is in bytes. The check below keeps it within the object, so
  // the subtraction for the end cannot wrap around.
  const size_t reference_bits = release_ >= R2010 ? TakeWhole(rest) : 0;
  if (size > rest.size() || reference_bits > 8 * size) throw Unreadable{"an object that ends too early"};
  bytes_ = rest.substr(0, size);
  data = Bits(bytes_, 0, 8 * size, release_);
  if (release_ < R2010) {
    kind = data.Short();
  } else {
    const uint32_t form = data.Few(2);
    // Two bits choose the form: one byte as it is, one byte added to 496, so that 4 gives 500, or
    // the full 16 bits.
    kind = form == 0 ? data.Raw<uint8_t>() : form == 1 ? data.Raw<uint8_t>() + 0x1f0 : data.Raw<uint16_t>();
  }
  // Where the references begin. Since R2010 that is counted from the back: 100 bytes with 120 bits
  // of references give 680. From R2000 on it is stored here; older files have it only after the
  // extensions and the picture, where it is read below.
  const size_t end = release_ >= R2010 ? 8 * size - reference_bits : release_ >= R2000 ? data.Raw<uint32_t>() : 0;
  handle = data.Reference();
  constexpr int kErased = 55;  // drawings that were repaired keep its number
  // Such an entry has its kind and handle, but no head and no references.
  if (kind == kErased) return;
  ReadExtensions();
  if (directory.IsEntity(kind)) {
    if (data.Flag()) {
      const uint64_t picture = release_ >= R2010 ? data.LongLong() : data.Raw<uint32_t>();
      if (picture > data.Left() / 8) throw Unreadable{"an object that ends too early"};
      picture_ = Bits(bytes_, data.place(), data.place() + 8 * picture, release_);
      data.Seek(data.place() + 8 * picture);
    }
    SetEnd(release_ < R2000 ? data.Raw<uint32_t>() : end);
    ReadEntityHead();
  } else {
    SetEnd(release_ < R2000 ? data.Raw<uint32_t>() : end);
    ReadObjectHead();
  }
}

// Parts the record at the given bit: what lies before it remains as data from the current place
// on, what lies behind it are references. No handle can be read earlier.
void Entry::SetEnd(size_t end) {
  const size_t place = data.place();
  references_ = Bits(bytes_, end, 8 * bytes_.size(), release_);
  if (place > end) throw Unreadable{"an object that ends too early"};
  data = Bits(bytes_, place, end, release_);
  if (release_ >= R2007) has_texts_ = FindTexts(bytes_, end, release_, texts_);
}

// What other programs attach. The first text is a font, where a style of texts has any.
void Entry::ReadExtensions() {
  while (const int size = data.Short()) {
    data.Reference();
    if (size < 0 || static_cast<size_t>(size) > data.Left() / 8) throw Unreadable{"an object that ends too early"};
    const size_t end = data.place() + 8 * size;
    // Only the first fitting text is taken, and a size above 4 leaves room for what stands before
    // its letters.
    if (kind == TextStyle && font.empty() && size > 4 && data.Raw<uint8_t>() == 0) {
      const bool is_wide = release_ >= R2007;
      const size_t length = is_wide ? 2 * data.Raw<uint16_t>() : data.Raw<uint8_t>();
      if (!is_wide) data.Raw<uint16_t>();  // its code page
      // The length is cut to what remains of this extension. The inner minimum keeps the
      // difference from wrapping if the place is already past the end.
      const std::string text = ReadBytes(data, std::min(length, (end - std::min(data.place(), end)) / 8));
      font = is_wide ? FromUtf16(text) : ToUtf8(text);
      if (font == "AnnotativeData") font.clear();  // nor is this one
    }
    // Goes on behind the extension, however much of it was read.
    data.Seek(end);
  }
}

void Entry::ReadObjectHead() {
  const int reactors = data.Long();
  const bool has_dictionary = release_ < R2004 || !data.Flag();
  if (release_ >= R2013) data.Flag();
  owner = ReadHandle();
  // The flags and counts are in the data, their handles among the references, in the order owner,
  // reactors, dictionary. Even unused ones are read to reach those behind them.
  for (int i = 0; i < reactors; ++i) ReadHandle();
  if (has_dictionary) ReadHandle();
}

void Entry::ReadEntityHead() {
  constexpr uint8_t kOwn = 3;
  mode = static_cast<uint8_t>(data.Few(2));
  const int reactors = data.Long();
  const bool has_dictionary = release_ < R2004 || !data.Flag();
  if (release_ >= R2013) data.Flag();
  if (release_ < R2000) line_form = data.Flag() ? 0 : kOwn;
  const bool has_links = release_ < R2004 && !data.Flag();

  constexpr int kFull = 0x8000, kNamed = 0x4000, kTransparent = 0x2000;
  const int form = data.Short();
  color = form;
  if (release_ >= R2004) {
    color = form & 0x1ff;
    // Only without the bit for a name does a full colour follow here. A named colour has a handle
    // instead, read below.
    if ((form & (kFull | kNamed)) == kFull) full_color = data.Long() & 0xffffff;
    if (form & kTransparent) transparency = data.Long();
  }
  line_scale = data.Number();
  uint8_t plot_form = 0, material_form = 0;
  if (release_ >= R2000) line_form = static_cast<uint8_t>(data.Few(2)), plot_form = static_cast<uint8_t>(data.Few(2));
  if (release_ >= R2007) material_form = static_cast<uint8_t>(data.Few(2)), data.Raw<uint8_t>();
  int styles = 0;
  if (release_ >= R2010)
    for (int i = 0; i < 3; ++i) styles += data.Flag();
  is_invisible = data.Short() & 1;
  if (release_ >= R2000) width = data.Raw<uint8_t>();

  if (mode == InBlock) owner = ReadHandle();
  for (int i = 0; i < reactors; ++i) ReadHandle();
  if (has_dictionary) ReadHandle();
  // The layer and the line pattern stand before the links in files older than R2000 and behind
  // them since, so this is called at one of two places.
  const auto read_look = [&] {
    layer = ReadHandle();
    if (line_form == kOwn) line_pattern = ReadHandle();
  };
  if (release_ < R2000) read_look();
  // Without stored links the neighbour is simply the next handle. Otherwise two handles follow,
  // and the second one is the next.
  next = handle + 1;
  if (has_links) ReadHandle(), next = ReadHandle();
  if (release_ >= R2004 && form & kNamed) named_color = ReadHandle();
  if (release_ >= R2000) read_look();
  if (material_form == kOwn) ReadHandle();
  if (plot_form == kOwn) ReadHandle();
  for (int i = 0; i < styles; ++i) ReadHandle();
}

std::string Entry::ReadPicture() const {
  // Works on a copy, so that it can be called again with the same result.
  Bits picture = picture_;
  return ReadBytes(picture, picture.Left() / 8);
}

std::string Entry::ReadText() {
  if (release_ < R2007) return ReadNarrowText(data);
  // Since R2007 texts have their own stream, and reading one leaves the place in the data as it
  // is.
  return has_texts_ ? ReadWideText(texts_) : std::string();
}

int Entry::ReadColor() {
  const int number = data.Short();
  if (release_ < R2004) return number;
  constexpr int kByLayer = 0xc0, kByBlock = 0xc1, kNumbered = 0xc3;
  const auto value = static_cast<uint32_t>(data.Long());
  const int names = data.Raw<uint8_t>();
  // The names are not used, but they must be read to get to the next text.
  if (names & 1) ReadText();
  if (names & 2) ReadText();
  switch (static_cast<int>(value >> 24)) {
    case kByLayer:
      return 256;
    case kByBlock:
      return 0;
    case kNumbered:
      return static_cast<int>(value & 0xff);
    default:
      // The added bit sets full colours apart from the numbers up to 256: 0xc2ff0000 becomes
      // 0x1ff0000.
      return 0x1000000 | static_cast<int>(value & 0xffffff);
  }
}

}  // namespace kvn::kernel::dwg
