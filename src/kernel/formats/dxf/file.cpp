/*
 * Reads a drawing as text, binary or converted content into one flat list of groups, and cuts that
 * list into records, sections, variables and blocks. Pictures are drawn before the cut because
 * they replace the list. Records are spans over groups_, and their texts point into the content or
 * into the kept strings. So groups_ must not grow or move after the cut, and the content must
 * outlive the File. The code page stands in the header, so it is known last, and TextOf uses it
 * when a text is asked for.
 */
#include "kernel/formats/dxf/file.h"

#include <algorithm>
#include <charconv>
#include <cstring>

#include "base/text.h"
#include "base/whole.h"
#include "kernel/formats/dwg/drawing.h"
#include "kernel/formats/dwg/entities.h"
#include "kernel/formats/dwg/picture.h"
#include "kernel/formats/formats.h"

namespace kvn::kernel::dxf {
namespace {

// The length is given because the last character is a zero byte, where a plain literal would end.
constexpr std::string_view kBinaryStart("AutoCAD Binary DXF\r\n\x1a\0", 22);

// Takes the line off the front of rest. A last line without a line feed runs to the end, and at
// the end the result is empty.
std::string_view NextLine(std::string_view& rest) {
  const size_t end = std::min(rest.find('\n'), rest.size());
  std::string_view line = rest.substr(0, end);
  rest.remove_prefix(std::min(end + 1, rest.size()));
  if (line.ends_with('\r')) line.remove_suffix(1);
  return line;
}

// from_chars knows no plus sign, so it is taken off first. What is no number, or is infinite,
// becomes 0, so later code meets only finite values.
double NumberOf(std::string_view text) {
  text = Trimmed(text);
  if (text.starts_with('+')) text.remove_prefix(1);
  double number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return std::isfinite(number) ? number : 0;
}

// How values lie in binary files.
enum class ValueType : uint8_t { Text, Double, Int8, Int16, Int32, Int64, Chunk };

ValueType TypeOf(int code) {
  struct Range {
    int last;
    ValueType type;
  };
  using enum ValueType;
  // Each entry holds the last code of its range, so they must stay in rising order: 62 is above 59
  // and not above 79, hence Int16. Codes above 1071 count as text.
  static constexpr Range kRanges[] = {
      {9, Text},     {59, Double},  {79, Int16},   {99, Int32},  {109, Text},    {149, Double}, {169, Int64},
      {179, Int16},  {239, Double}, {289, Int16},  {299, Int8},  {309, Text},    {319, Chunk},  {369, Text},
      {389, Int16},  {399, Text},   {409, Int16},  {419, Text},  {429, Int32},   {439, Text},   {459, Int32},
      {469, Double}, {1003, Text},  {1004, Chunk}, {1009, Text}, {1059, Double}, {1070, Int16}, {1071, Int32}};
  const auto* const range = std::ranges::find_if(kRanges, [&](const Range& range) { return code <= range.last; });
  return range == std::end(kRanges) ? Text : range->type;
}

bool IsNumber(int code) {
  const ValueType type = TypeOf(code);
  return type != ValueType::Text && type != ValueType::Chunk;
}

template <class T>
double Take(std::string_view& rest) {
  T value;
  if (rest.size() < sizeof value) throw ReadFailure{};
  // Values lie at odd places in the file, so they are copied out rather than read through a
  // pointer.
  std::memcpy(&value, rest.data(), sizeof value);
  rest.remove_prefix(sizeof value);
  return static_cast<double>(value);
}

void AppendCharacter(std::string& text, uint32_t character) {
  if (const auto utf8 = Utf16ToUtf8(std::u16string(1, static_cast<char16_t>(character)))) text += *utf8;
}

}  // namespace

std::string UpperCase(std::string_view text) {
  std::string upper(text);
  // Only ASCII letters change; the bytes of other characters in UTF-8 stay whole.
  for (char& c : upper)
    if (c >= 'a' && c <= 'z') c -= 'a' - 'A';
  return upper;
}

// --- records

const Group* Record::Find(int code) const {
  const auto found = std::ranges::find(groups, code, &Group::code);
  return found == groups.end() ? nullptr : &*found;
}

double Record::Number(int code, double otherwise) const {
  const Group* const group = Find(code);
  return group ? group->number : otherwise;
}

int Record::Integer(int code, int otherwise) const { return ToWhole(Number(code, otherwise)); }

std::string_view Record::Text(int code) const {
  const Group* const group = Find(code);
  return group ? group->text : std::string_view();
}

uint64_t Record::Handle(int code) const {
  const Group* const group = Find(code);
  return group ? HandleOf(*group) : 0;
}

// Handles are hexadecimal: "1F" gives 31. Text that doesn't begin with such a digit gives 0, which
// stands for none.
uint64_t HandleOf(const Group& group) {
  uint64_t handle = 0;
  std::from_chars(group.text.data(), group.text.data() + group.text.size(), handle, 16);
  return handle;
}

// Each coordinate falls back by itself, so a point without its z keeps the x and y that were read.
Vec3 Record::Point(int code, Vec3 otherwise) const {
  return {Number(code, otherwise.x), Number(code + 10, otherwise.y), Number(code + 20, otherwise.z)};
}

std::vector<double> Record::Numbers(int code) const {
  std::vector<double> numbers;
  for (const Group& group : groups)
    if (group.code == code) numbers.push_back(group.number);
  return numbers;
}

std::vector<Vec3> Record::Points(int code) const { return PointsOf(groups, code); }

std::vector<Vec3> PointsOf(std::span<const Group> groups, int code) {
  std::vector<Vec3> points;
  for (const Group& group : groups) {
    // An x begins a point, and y and z go to the latest one. Those before the first x are dropped,
    // and a point without z lies at 0.
    if (group.code == code) points.push_back({group.number, 0, 0});
    else if (group.code == code + 10 && !points.empty()) points.back().y = group.number;
    else if (group.code == code + 20 && !points.empty()) points.back().z = group.number;
  }
  return points;
}

Record Record::Behind(std::string_view subclass) const {
  const auto marker = std::ranges::find_if(groups, [&](const Group& g) { return g.code == 100 && g.text == subclass; });
  if (marker == groups.end()) return *this;
  const auto next = std::find_if(marker + 1, groups.end(), [](const Group& group) { return group.code == 100; });
  // The new record shares the groups of this one and keeps its type, so it lives no longer than
  // they do.
  return {type, {marker + 1, next}};
}

std::vector<Record> RecordsOf(std::span<const Group> groups) {
  std::vector<Record> records;
  for (size_t i = 0; i < groups.size();) {
    size_t end = i + 1;
    while (end < groups.size() && groups[end].code != 0) ++end;
    // Groups before the first code 0 belong to no record and are passed over.
    if (groups[i].code == 0) records.push_back({groups[i].text, groups.subspan(i + 1, end - i - 1)});
    i = end;
  }
  return records;
}

// --- the file

File::File(std::string_view content, Allowance& allowance) : is_binary_(content.starts_with("AutoCAD Binary DXF")) {
  if (dwg::IsDrawing(content)) {
    dwg::Groups drawing = dwg::GroupsOf(content, allowance);
    // The groups point into these strings, so both move together. A moved deque keeps its strings
    // where they are.
    groups_ = std::move(drawing.groups), texts_ = std::move(drawing.texts);
  } else if (is_binary_) ReadBinary(content);
  else ReadText(content);
  DrawPictures();
  SplitRecords();
  if (records_.empty()) throw ReadFailure{};
  // From 2007 on all text is UTF-8.
  const Record* const version = Variable("$ACADVER");
  const Record* const page = Variable("$DWGCODEPAGE");
  const bool is_utf8 = version && version->Text(1) >= "AC1021";
  // "ANSI_1252" gives 1252. Without an underscore npos + 1 is 0, so the whole text is tried as a
  // number.
  if (page && !is_utf8) code_page_ = ToWhole(NumberOf(page->Text(3).substr(page->Text(3).rfind('_') + 1)));
}

void File::ReadText(std::string_view content) {
  if (content.starts_with("\xEF\xBB\xBF")) content.remove_prefix(3);
  while (!content.empty()) {
    const std::string_view first = NextLine(content);
    // A blank line at the very end is no code; taken as one, it would add a group with the code 0
    // and so a record without a type.
    if (Trimmed(first).empty() && content.empty()) break;
    const int code = ToWhole(NumberOf(first));
    const std::string_view text = NextLine(content);
    // Spaces at the ends count in the texts of codes 1 and 3 and are kept there. The text stays
    // beside the number for other codes too.
    groups_.push_back({code, code == 1 || code == 3 ? text : Trimmed(text), IsNumber(code) ? NumberOf(text) : 0});
  }
}

void File::ReadBinary(std::string_view content) {
  std::string_view rest = content.substr(std::min(kBinaryStart.size(), content.size()));
  // A file begins with the code 0 and then a text. With codes of two bytes the second byte is 0 as
  // well; with codes of one byte the text begins there.
  const bool has_long_codes = rest.size() > 1 && rest[1] == 0;  // since 1994
  while (!rest.empty()) {
    int code = static_cast<int>(has_long_codes ? Take<uint16_t>(rest) : Take<uint8_t>(rest));
    // In the short form 255 is no code itself but says that one of two bytes follows.
    if (!has_long_codes && code == 255) code = static_cast<int>(Take<uint16_t>(rest));
    Group& group = groups_.emplace_back(Group{code, {}, 0});
    switch (TypeOf(code)) {
      case ValueType::Text:
        // A text without its closing zero runs to the end of the file, and the min below keeps the
        // removal inside it.
        group.text = rest.substr(0, rest.find('\0'));
        rest.remove_prefix(std::min(group.text.size() + 1, rest.size()));
        break;
      case ValueType::Chunk: {
        const auto size = static_cast<size_t>(Take<uint8_t>(rest));
        // The size is one byte, so a chunk holds at most 255 bytes; larger data spans several
        // groups. One that is cut off gives what is there.
        group.text = rest.substr(0, size);
        rest.remove_prefix(group.text.size());
        break;
      }
      case ValueType::Double:
        group.number = Take<double>(rest);
        break;
      case ValueType::Int8:
        group.number = Take<int8_t>(rest);
        break;
      case ValueType::Int16:
        group.number = Take<int16_t>(rest);
        break;
      case ValueType::Int32:
        group.number = Take<int32_t>(rest);
        break;
      case ValueType::Int64:
        group.number = Take<int64_t>(rest);
        break;
    }
    if (!std::isfinite(group.number)) group.number = 0;
    if (code == 0 && group.text == "EOF") break;
  }
}

// Entities that nobody reads are shown as they look, if they tell it.
void File::DrawPictures() {
  // Builds a second list beside groups_: stretches without pictures are copied whole, and done
  // marks how far that has come.
  dwg::Output output;
  std::vector<Group>& drawn = output.result.groups;
  size_t done = 0;  // groups that are among them
  for (size_t i = 0; i < groups_.size();) {
    size_t end = i + 1, size = 0;
    std::string picture;
    for (; end < groups_.size() && groups_[end].code != 0; ++end) {
      const Group& group = groups_[end];
      if ((group.code == 92 || group.code == 160) && !size)
        size = static_cast<size_t>(std::max(ToWhole(group.number), 0));
      // Chunks count only once a size was seen and while it isn't reached, so further chunks
      // behind a complete picture are left out.
      if (group.code == 310 && picture.size() < size) picture += BytesOf(group);
    }
    const size_t start = std::exchange(i, end);
    // A picture is used only if its bytes match the announced size exactly and the type isn't one
    // that is read by itself.
    if (picture.empty() || picture.size() != size || dwg::IsRead(groups_[start].text)) continue;
    drawn.insert(drawn.end(), groups_.begin() + done, groups_.begin() + start);
    // If nothing can be drawn, done stays at the start of the entity, and the next copy takes the
    // entity over unchanged.
    done = start;
    const size_t before = drawn.size();
    const auto begin = [&](std::string_view type, bool has_color) {
      static constexpr int kLook[] = {6, 8, 48, 60, 67, 370, 440}, kColor[] = {62, 420};
      output.Begin(type);
      int parts = 0;  // the first is that of all entities
      // Layer, line type and the like stand before the second marker with code 100. Behind it the
      // same codes may mean something of the entity's own.
      for (size_t k = start + 1; k < end && (parts += groups_[k].code == 100) < 2; ++k)
        if (std::ranges::count(kLook, groups_[k].code) || (!has_color && std::ranges::count(kColor, groups_[k].code)))
          drawn.push_back(groups_[k]);
    };
    try {
      if (dwg::WritePicture(picture, begin, output)) done = end;
    } catch (const Unreadable&) {
      // Takes back what was written before the failure, so the entity isn't there both as a half
      // picture and as itself.
      drawn.resize(before);
    }
  }
  if (done == 0 && drawn.empty()) return;
  drawn.insert(drawn.end(), groups_.begin() + done, groups_.end());
  // The new groups point into the strings of output, which must therefore be kept with them.
  groups_ = std::move(drawn), drawn_texts_ = std::move(output.result.texts);
}

void File::SplitRecords() {
  records_ = RecordsOf(groups_);
  for (size_t i = 0; i < records_.size(); ++i) {
    if (records_[i].type != "SECTION") continue;
    // A section without its end runs to the last record.
    size_t end = i + 1;
    while (end < records_.size() && records_[end].type != "ENDSEC") ++end;
    const std::string_view name = records_[i].Text(2);
    const std::span<const Record> content(records_.data() + i + 1, end - i - 1);
    if (name == "HEADER") {
      // Nothing in the header has the code 0, so all variables are groups of the SECTION record
      // itself. Each begins with its name at code 9, and the first of a name wins.
      const std::span<const Group> groups = records_[i].groups;
      for (size_t first = 0; first < groups.size(); ++first) {
        if (groups[first].code != 9) continue;
        size_t last = first + 1;
        while (last < groups.size() && groups[last].code != 9) ++last;
        variables_.try_emplace(groups[first].text, Record{{}, groups.subspan(first + 1, last - first - 1)});
      }
    }
    if (name == "TABLES") tables.assign(content.begin(), content.end());
    if (name == "OBJECTS") objects.assign(content.begin(), content.end());
    // These are views of records_, which must not change from here on.
    if (name == "ENTITIES") entities = content;
    if (name == "ACDSDATA") stored = content;
    if (name == "BLOCKS") ReadBlocks(content);
    i = end;
  }
}

void File::ReadBlocks(std::span<const Record> records) {
  for (size_t i = 0; i < records.size(); ++i) {
    if (records[i].type != "BLOCK") continue;
    size_t end = i + 1;
    while (end < records.size() && records[end].type != "ENDBLK") ++end;
    constexpr int kAttachment = 4, kOverlay = 8;
    const Record& record = records[i];
    const int flags = record.Integer(70);
    Block block{record.Text(2), record.Point(10), records.subspan(i + 1, end - i - 1), {}};
    if (flags & (kAttachment | kOverlay)) block.path = record.Text(1), block.is_overlay = flags & kOverlay;
    // What a dimension says may be broken into lines in our fonts, where LibreCAD measured it in a narrow one.
    for (const Record& text : block.records)
      if (const Group* const width = text.type == "MTEXT" ? text.Find(41) : nullptr;
          width && block.name.starts_with("*D"))
        groups_[width - groups_.data()].number = 0;
    // Names are matched without regard to case, as FindBlock does; the first block of a name
    // stays.
    blocks.try_emplace(UpperCase(block.name), block);
    i = end;
  }
}

const Record* File::Variable(std::string_view name) const {
  const auto found = variables_.find(name);
  return found == variables_.end() ? nullptr : &found->second;
}

bool File::HasAny(std::string_view type) const { return std::ranges::count(records_, type, &Record::type) > 0; }

const Block* File::FindBlock(std::string_view name) const {
  const auto found = blocks.find(UpperCase(name));
  return found == blocks.end() ? nullptr : &found->second;
}

std::string_view File::NameAt(std::string_view table, std::string_view handle) const {
  const auto record =
      std::ranges::find_if(tables, [&](const Record& r) { return r.type == table && r.Text(5) == handle; });
  return record == tables.end() ? std::string_view() : record->Text(2);
}

// Text files spell them.
std::string File::BytesOf(const Group& chunk) const {
  if (is_binary_) return std::string(chunk.text);
  std::string bytes;
  // Two hexadecimal digits make a byte, "4D" being 77. An odd digit at the end is dropped.
  for (size_t i = 0; i + 1 < chunk.text.size(); i += 2) {
    uint8_t byte = 0;
    std::from_chars(chunk.text.data() + i, chunk.text.data() + i + 2, byte, 16);
    bytes += static_cast<char>(byte);
  }
  return bytes;
}

std::string File::TextOf(std::string_view raw) const {
  // If the code page can't convert the text, ToUtf8 has to do.
  std::string text = code_page_ ? FromCodePage(raw, code_page_).value_or(ToUtf8(raw)) : ToUtf8(raw);
  if (text.find("\\U+") == std::string::npos && text.find("%%") == std::string::npos) return text;
  std::string result;
  for (size_t i = 0; i < text.size(); ++i) {
    const std::string_view rest = std::string_view(text).substr(i);
    uint32_t character = 0;
    if (rest.starts_with("\\U+") && rest.size() >= 7 &&
        std::from_chars(rest.data() + 3, rest.data() + 7, character, 16).ptr == rest.data() + 7) {
      AppendCharacter(result, character);
      // The loop adds one more, which makes the seven characters of "\U+00B0".
      i += 6;
    } else if (rest.starts_with("%%") && rest.size() > 2) {
      // The bit turns capitals into small letters and leaves digits alone, since they have it
      // already.
      const char kind = rest[2] | 0x20;
      unsigned number = 0;  // of a character, three digits long
      const bool has_number = rest.size() > 4 && std::from_chars(&rest[2], &rest[5], number).ptr == &rest[5];
      if (kind == 'd' || number == 127) result += "°";
      else if (kind == 'p' || number == 128) result += "±";
      else if (kind == 'c' || number == 129) result += "⌀";
      else if (has_number) AppendCharacter(result, number);
      else if (rest[2] == '%') result += '%';
      else if (kind != 'u' && kind != 'o' && kind != 'k') result.append(rest.substr(0, 3));
      // "%%065" becomes A and skips five characters: 2 here, 2 below and 1 by the loop. "%%d"
      // skips three.
      if (has_number) i += 2;
      i += 2;
    } else {
      result += text[i];
    }
  }
  return result;
}

}  // namespace kvn::kernel::dxf
