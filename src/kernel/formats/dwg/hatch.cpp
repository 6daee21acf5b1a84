/*
 * Turns the body of a filled area into DXF groups, reading the bits in the order in which they are
 * stored. Write takes the head, then the borders, then the lines of the pattern, and leaves each
 * border to WriteBorderOfPoints or, edge by edge, to WriteBorderEdge. Nothing in the data tells
 * where a field begins, so values that aren't put out are read all the same: without that read,
 * what follows would be taken from the wrong place.
 */
#include "kernel/formats/dwg/hatch.h"

namespace kvn::kernel::dwg {
namespace {

class Writer {
 public:
  Writer(Entry& entry, Release release, Output& output)
      : entry_(entry), data_(entry.data), out_(output), release_(release) {}

  void Write() {
    if (Since(R2004)) {
      data_.Long(), data_.Long(), data_.Number(), data_.Number(), data_.Long(), data_.Number();
      for (size_t count = data_.Count(40); count > 0; --count)
        data_.Number(), data_.Short(), data_.Long(), data_.Raw<uint8_t>();
      entry_.ReadText();
    }
    out_.PutPoint(10, {0, 0, data_.Number()});
    out_.PutPoint(210, data_.Point());
    out_.PutText(2, entry_.ReadText());
    const bool is_solid = data_.Flag();
    // Commas keep the reads in order here; as arguments of one call they could run in either
    // order.
    out_.Put(70, is_solid), out_.Put(71, data_.Flag());
    const size_t paths = data_.Count(4);
    out_.Put(91, static_cast<double>(paths));
    constexpr int kPolyline = 2;
    for (size_t i = 0; i < paths; ++i) {
      const int flags = data_.Long();
      out_.Put(92, flags);
      // Flags of 3 hold the bit 2, so points follow; flags of 1 don't, so a count of edges does.
      if (flags & kPolyline) WriteBorderOfPoints();
      else
        for (size_t edges = PutCount(93, 10); edges > 0; --edges) WriteBorderEdge();
      data_.Long();
    }
    out_.Put(75, data_.Short()), out_.Put(76, data_.Short());
    // A solid filling has no angle, scale or lines stored behind this, so reading on would take
    // foreign bits.
    if (is_solid) return;
    out_.PutAngle(52, data_.Number()), out_.Put(41, data_.Number()), out_.Put(77, data_.Flag());
    const int lines = data_.Short();
    out_.Put(78, lines);
    for (int i = 0; i < lines; ++i) {
      out_.PutAngle(53, data_.Number());
      for (int code = 43; code <= 46; ++code) out_.Put(code, data_.Number());
      const int dashes = data_.Short();
      out_.Put(79, dashes);
      for (int k = 0; k < dashes; ++k) out_.Put(49, data_.Number());
    }
  }

 private:
  bool Since(Release release) const { return release_ >= release; }

  // least_bits is the least that one item takes up, such as 128 for a raw point of two doubles.
  size_t PutCount(int code, size_t least_bits) {
    const size_t count = data_.Count(least_bits);
    out_.Put(code, static_cast<double>(count));
    return count;
  }

  void WriteBorderOfPoints() {
    const bool has_bulges = data_.Flag();
    out_.Put(72, has_bulges), out_.Put(73, data_.Flag());
    for (size_t count = PutCount(93, 128); count > 0; --count) {
      out_.PutFlat(10, data_.RawPoint());
      if (has_bulges) out_.Put(42, data_.Number());
    }
  }

  void WriteBorderEdge() {
    // These hide the names of Kind: Line is 1 here, but 19 there.
    enum { Line = 1, Arc, Ellipse, Spline };
    const int type = data_.Raw<uint8_t>();
    out_.Put(72, type);
    switch (type) {
      case Line:
        out_.PutFlat(10, data_.RawPoint()), out_.PutFlat(11, data_.RawPoint());
        break;
      case Arc:
      case Ellipse:
        out_.PutFlat(10, data_.RawPoint());
        if (type == Ellipse) out_.PutFlat(11, data_.RawPoint());
        out_.Put(40, data_.Number());
        out_.PutAngle(50, data_.Number()), out_.PutAngle(51, data_.Number());
        out_.Put(73, data_.Flag());
        break;
      case Spline: {
        out_.Put(94, data_.Long());
        const bool is_rational = data_.Flag();
        out_.Put(73, is_rational), out_.Put(74, data_.Flag());
        // Both counts stand before the first knot, so they are read together.
        size_t knots = PutCount(95, 2), points = PutCount(96, 128);
        for (; knots > 0; --knots) out_.Put(40, data_.Number());
        for (; points > 0; --points) {
          out_.PutFlat(10, data_.RawPoint());
          if (is_rational) out_.Put(42, data_.Number());
        }
        // The count is there from R2010 on, but the two points behind the list only if it isn't
        // zero.
        if (Since(R2010))
          if (size_t fits = data_.Count(128); fits > 0) {
            for (; fits > 0; --fits) data_.RawPoint();
            data_.RawPoint(), data_.RawPoint();
          }
        break;
      }
      default:
        // How long an unknown edge is can't be told, so nothing behind it could be read.
        throw Unreadable{"an unknown border"};
    }
  }

  Entry& entry_;
  Bits& data_;
  Output& out_;
  const Release release_;
};

}  // namespace

void WriteHatch(Entry& entry, Release release, Output& output) { Writer(entry, release, output).Write(); }

}  // namespace kvn::kernel::dwg
