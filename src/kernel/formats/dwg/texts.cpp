/*
 * Reads lines of text, attributes and paragraphs from the bits of an entry and writes them as DXF
 * groups. The data doesn't name its fields, so each value is read in its turn, even where it is
 * then dropped; a read that is left out or moved would shift what follows. WriteAttribute builds
 * on the other two: it starts as a line of text and may contain a whole paragraph.
 */
#include "kernel/formats/dwg/texts.h"

#include <algorithm>

namespace kvn::kernel::dwg {
namespace {

class Writer {
 public:
  Writer(Entry& entry, Release release, const Names& names, Output& output)
      : entry_(entry), data_(entry.data), names_(names), out_(output), release_(release) {}

  void Write(std::string_view type) {
    constexpr int kVertical = 73;
    if (type == "TEXT") WriteLineOfText(kVertical);
    else if (type == "MTEXT") WriteParagraph();
    else WriteAttribute();
  }

 private:
  bool Since(Release release) const { return release_ >= release; }

  // The vertical alignment goes to group 73 for TEXT but to 74 for attributes; all else is the
  // same for both.
  void WriteLineOfText(int vertical_code) {
    if (Since(R2000)) {
      const int given = data_.Raw<uint8_t>();
      // A set bit means that the value is absent. If given is 3, neither the height nor the second
      // point follows, and the height is 0.
      const auto has = [&](int bit) { return !(given & bit); };
      const double height = has(1) ? data_.Raw<double>() : 0;
      const Vec2 start = data_.RawPoint();
      out_.PutPoint(10, {start.x, start.y, height});
      if (has(2)) {
        const double x = data_.NumberNear(start.x), y = data_.NumberNear(start.y);
        out_.PutPoint(11, {x, y, height});
      }
      out_.PutPoint(210, data_.Direction());
      data_.Thickness();
      if (has(4)) out_.PutAngle(51, data_.Raw<double>());
      if (has(8)) out_.PutAngle(50, data_.Raw<double>());
      out_.Put(40, data_.Raw<double>());
      if (has(16)) out_.Put(41, data_.Raw<double>());
      out_.PutText(1, entry_.ReadText());
      if (has(32)) out_.Put(71, data_.Short());
      if (has(64)) out_.Put(72, data_.Short());
      if (has(128)) out_.Put(vertical_code, data_.Short());
    } else {
      const double height = data_.Number();
      const Vec2 start = data_.RawPoint(), end = data_.RawPoint();
      out_.PutPoint(10, {start.x, start.y, height}), out_.PutPoint(11, {end.x, end.y, height});
      out_.PutPoint(210, data_.Point());
      data_.Number();
      // The comma operator works from left to right, so 51 is read before 50; as arguments of one
      // call the reads would have no fixed order.
      out_.PutAngle(51, data_.Number()), out_.PutAngle(50, data_.Number());
      out_.Put(40, data_.Number()), out_.Put(41, data_.Number());
      out_.PutText(1, entry_.ReadText());
      out_.Put(71, data_.Short()), out_.Put(72, data_.Short()), out_.Put(vertical_code, data_.Short());
    }
    out_.PutText(7, names_.NameOf(entry_.ReadHandle()));
  }

  void WriteAttribute() {
    WriteLineOfText(74);
    constexpr int kSingleLine = 1;
    std::vector<dxf::Group>& groups = out_.result.groups;
    // An index and not an iterator, because groups added below may move the storage of the vector.
    const size_t start = groups.size();
    if (Since(R2010)) data_.Raw<uint8_t>();
    if (Since(R2018) && data_.Raw<uint8_t>() != kSingleLine) {  // a paragraph, which stands last in records
      entry_.ReadEntityHead();
      out_.PutText(101, "Embedded Object");
      WriteParagraph();
      PassColumns();
      if (const int size = data_.Short(); size > 0) {  // of sizes for other scales
        // Places count bits, hence eight for each byte.
        data_.Seek(data_.place() + 8 * size);
        entry_.ReadHandle(), data_.Short();
      }
    }
    const size_t end = groups.size();
    out_.PutText(2, entry_.ReadText());
    data_.Short();
    out_.Put(70, data_.Raw<uint8_t>());
    // Brings the tag and the flags, which are read last, before the paragraph. If start is 12 and
    // end is 30, groups 12 to 29 go behind those from 30 on. Without a paragraph both are equal
    // and nothing moves.
    std::ranges::rotate(groups.begin() + start, groups.begin() + end, groups.end());
  }

  void WriteParagraph() {
    out_.PutPoint(10, data_.Point()), out_.PutPoint(210, data_.Point()), out_.PutPoint(11, data_.Point());
    out_.Put(41, data_.Number());
    if (Since(R2007)) data_.Number();
    out_.Put(40, data_.Number());
    out_.Put(71, data_.Short());
    data_.Short(), data_.Number(), data_.Number();
    std::string text;
    // A line feed becomes \P and a carriage return vanishes, so a break made of both gives a
    // single \P.
    for (const char letter : entry_.ReadText())
      if (letter == '\n') text += "\\P";
      else if (letter != '\r') text += letter;
    out_.PutText(1, std::move(text));
    out_.PutText(7, names_.NameOf(entry_.ReadHandle()));
    if (Since(R2000)) data_.Short(), out_.Put(44, data_.Number());
  }

  // Keeps nothing. WriteAttribute needs it to reach the fields behind the paragraph, while for
  // MTEXT the reading ends before the columns.
  void PassColumns() {
    constexpr int kFilled = 1, kFramed = 16, kOfOwnHeights = 2;
    data_.Flag();
    if (data_.Long() & (kFilled | kFramed)) data_.Number(), entry_.ReadColor(), data_.Long();
    const bool has_one_scale = data_.Flag();
    if (!has_one_scale) return;
    data_.Short(), data_.Flag(), entry_.ReadHandle(), data_.Long(), data_.Point(), data_.Point();
    for (int i = 0; i < 4; ++i) data_.Number();
    const int type = data_.Short();
    if (type == 0) return;
    const int count = data_.Long();
    data_.Number(), data_.Number();
    const bool has_same_heights = data_.Flag();
    data_.Flag();
    if (!has_same_heights && type == kOfOwnHeights)
      for (int i = 0; i < count; ++i) data_.Number();
  }

  Entry& entry_;
  Bits& data_;
  const Names& names_;
  Output& out_;
  const Release release_;
};

}  // namespace

void WriteText(Entry& entry, std::string_view type, Release release, const Names& names, Output& output) {
  Writer(entry, release, names, output).Write(type);
}

}  // namespace kvn::kernel::dwg
