/*
 * Goes through the drawing commands that an entity leaves as its picture, and writes circles,
 * arcs, polylines, shells and texts as DXF entities. Colours and placements are state: a colour
 * holds for the shapes after it until another comes, and Push and Pop keep a stack of matrices
 * that At and Turned apply to points and directions. Each shape starts its record through Begin,
 * which calls back to the caller. A shape that can't be written doesn't stop the rest, but makes
 * the result false, as does a picture without shapes.
 */
#include "kernel/formats/dwg/picture.h"

#include <cmath>
#include <optional>
#include <vector>

#include "base/stored_text.h"
#include "kernel/formats/shared/bytes.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel::dwg {
namespace {

class Picture {
 public:
  Picture(const BeginShape& begin, Output& output) : begin_(begin), output_(output) {}

  bool Write(std::string_view picture) {
    Bytes commands(picture);
    commands.Pass(8);  // how long all are, and how many
    while (commands.left() >= 8) {
      const auto size = commands.Get<uint32_t>();
      const auto type = commands.Get<uint32_t>();
      // The size includes the 8 bytes of this head, so a smaller one would wrap around below.
      if (size < 8) throw Unreadable{"a shape without an end"};
      // Each command gets a reader of its own, so one that isn't read to its end doesn't shift the
      // next: a size of 20 gives it 12 bytes.
      Bytes command(commands.Take(size - 8));
      Write(type, command);
    }
    return is_whole_ && has_any_;
  }

 private:
  enum Type {
    Extents = 1,
    Circle,
    CircleOfPoints,
    Arc,
    ArcOfPoints,
    Polyline,
    Polygon,
    Mesh,
    Shell,
    Text,
    LongText,
    EndlessLine,
    Ray,
    Color,
    FullColor = 22,
    Push = 29,
    PushToo,
    Pop,
    PolylineWithNormal,
    LightPolyline,
    WideText = 36,
    LongWideText = 38,
    EllipticArc = 44
  };

  void Write(uint32_t type, Bytes& command) {
    switch (type) {
      case Circle:
      case Arc:
        return WriteArc(command, type == Circle);
      case Polyline:
      case Polygon:
      case PolylineWithNormal:
        return WritePolyline(command, type == Polygon);
      case Shell:
        return WriteShell(command);
      case Text:
      case LongText:
      case WideText:
      case LongWideText:
        return WriteText(command, type == LongText || type == LongWideText, type >= WideText);
      case Color:
        // Nine bits, so that 256 still fits.
        color_ = static_cast<int>(command.Get<uint32_t>() & 0x1ff);
        return;
      case FullColor:
        color_ = ColorOf(command.Get<uint32_t>());
        return;
      case Push:
      case PushToo:
        return AddPlacement(command.List<double>(16));
      case Pop:
        // A Pop without a Push is passed over.
        if (!placements_.empty()) placements_.pop_back();
        return;
      case CircleOfPoints:
      case ArcOfPoints:
      case Mesh:
      case EndlessLine:
      case Ray:
      case LightPolyline:
      case EllipticArc:
        is_whole_ = false;
        return;
      default:  // what changes the look, or cuts something off
        return;
    }
  }

  // The top byte tells the sort: 0xC2FF0000 gives 0x1FF0000, in the form that PutColor takes.
  // Other sorts give none, and Begin then puts no colour.
  static std::optional<int> ColorOf(uint32_t value) {
    constexpr int kByBlock = 0xc1, kFull = 0xc2, kNumbered = 0xc3;
    switch (static_cast<int>(value >> 24)) {
      case kByBlock:
        return 0;
      case kFull:
        return 0x1000000 | static_cast<int>(value & 0xffffff);
      case kNumbered:
        return static_cast<int>(value & 0xff);
      default:
        return {};
    }
  }

  void AddPlacement(const std::vector<double>& rows) {
    Matrix4x4 placement;
    // Turns rows into columns: rows[3], the end of the first row, goes to m[12].
    for (int row = 0; row < 4; ++row)
      for (int column = 0; column < 4; ++column) placement.m[4 * column + row] = rows[4 * row + column];
    // Joined with the placement around it, so the last one is enough for At, and Pop only has to
    // drop it.
    placements_.push_back(placements_.empty() ? placement : placement * placements_.back());
  }

  void Begin(std::string_view type) {
    // Tells the caller whether a colour will follow, before it is put.
    begin_(type, color_.has_value());
    if (color_) output_.PutColor(*color_);
    has_any_ = true;
  }

  static Vec3 VectorOf(Bytes& command) {
    const std::vector<double> v = command.List<double>(3);
    return {v[0], v[1], v[2]};
  }
  Vec3 At(Vec3 point) const { return placements_.empty() ? point : placements_.back().TransformPoint(point); }
  // Taking away where the origin goes leaves turning and scaling, but no shift.
  Vec3 Turned(Vec3 way) const { return At(way) - At({}); }

  void WriteArc(Bytes& command, bool is_whole) {
    const Vec3 center = VectorOf(command);
    const double radius = command.Get<double>();
    const Vec3 normal = VectorOf(command);
    // A circle has no start direction, so any one across the normal will do. The helper axis
    // changes where the normal is close to z, as the product of parallel vectors is zero: the
    // normal (0, 0, 1) gives x = (1, 0, 0).
    const Vec3 x = Normalized(is_whole ? Cross(std::abs(normal.z) < 0.9 ? Vec3{0, 0, 1} : Vec3{0, 1, 0}, normal)
                                       : VectorOf(command));
    const double angle = is_whole ? 2 * std::numbers::pi : command.Get<double>();
    Begin("ELLIPSE");
    output_.PutPoint(10, At(center)), output_.PutPoint(11, Turned(x * radius)), output_.PutPoint(210, Turned(normal));
    output_.Put(40, 1), output_.Put(41, 0), output_.Put(42, angle);
  }

  void WritePolyline(Bytes& command, bool is_closed) {
    std::vector<Vec3> points(command.Count(3 * sizeof(double)));
    for (Vec3& point : points) point = VectorOf(command);
    Write(points, is_closed);
  }

  // The corners of each face are counted, those of holes below zero.
  void WriteShell(Bytes& command) {
    std::vector<Vec3> corners(command.Count(3 * sizeof(double)));
    for (Vec3& corner : corners) corner = VectorOf(command);
    const std::vector<int32_t> faces = command.List<int32_t>();
    for (size_t i = 0; i < faces.size();) {
      // Made a double before abs, since the lowest int32_t has no positive counterpart. A border
      // of four corners takes five numbers, so i goes from 0 to 5.
      const size_t count = CheckedCount(std::abs(static_cast<double>(faces[i])), faces.size() - i - 1);
      std::vector<Vec3> border;
      for (size_t k = i + 1; k <= i + count; ++k) {
        const size_t corner = CheckedCount(faces[k], corners.size());
        // An index has to be below the number of corners, where a count could equal it.
        if (corner == corners.size()) throw Unreadable{"a corner that isn't there"};
        border.push_back(corners[corner]);
      }
      Write(border, true);
      i += count + 1;
    }
  }

  void Write(const std::vector<Vec3>& points, bool is_closed) {
    constexpr int kClosed = 1, kInSpace = 8, kWhite = 0x1ffffff;
    // Set before the return, so a picture with nothing but such a cover still counts as having
    // shapes.
    has_any_ = true;
    if (is_closed && color_ == kWhite) return;  // only hides what lies below a text
    Begin("POLYLINE");
    output_.Put(70, kInSpace | (is_closed ? kClosed : 0));
    for (const Vec3& point : points) output_.Begin("VERTEX"), output_.PutPoint(10, At(point));
    output_.Begin("SEQEND");
  }

  void WriteText(Bytes& command, bool is_long, bool is_wide) {
    const Vec3 place = VectorOf(command), normal = VectorOf(command), way = VectorOf(command);
    double height = is_long ? 0 : command.Get<double>();
    if (!is_long) command.Pass(16);  // how wide and how steep
    const std::string text = TextOf(command, is_wide);
    // Long texts have their height behind the text, short ones before it, so the two reads can't
    // be joined.
    if (is_long) command.Pass(8), height = command.Get<double>();  // behind its length, and whether it has escapes
    // The box is still written, but the result becomes false.
    if (IsOfClass(text)) is_whole_ = false;
    constexpr int kLowerLeft = 7;
    Begin("MTEXT");
    output_.PutPoint(10, At(place)), output_.PutPoint(11, Turned(way)), output_.PutPoint(210, Turned(normal));
    // Measured after the placement: a height of 3 under a scale of 2 gives 6, however long the
    // direction is.
    output_.Put(40, Length(Turned(Normalized(way) * height))), output_.Put(71, kLowerLeft);
    output_.PutText(1, text);
  }

  // Some programs leave a mere box with the names of the class and of its module: "AeccDbPipe (AeccNetwork)".
  static bool IsOfClass(std::string_view text) {
    const size_t end = text.find(" (");
    // With "Db" at 4 and the bracket at 10 it holds; without a bracket, end is npos and the second
    // test fails.
    return text.find("Db") < end && end != text.npos && text.ends_with(')');
  }

  // Up to a zero, and filled up to four bytes.
  static std::string TextOf(Bytes& command, bool is_wide) {
    constexpr size_t npos = std::string_view::npos;
    const size_t width = is_wide ? 2 : 1;
    size_t size = 0;
    while (size + width <= command.left() && command.rest().substr(size, width).find_first_not_of('\0') != npos)
      size += width;
    // Room for the zero, then up to the next multiple of four: 3 narrow characters take 4 bytes,
    // and 4 take 8.
    const std::string_view bytes = command.Take((size + width + 3) / 4 * 4).substr(0, size);
    std::string text;
    for (const char c : is_wide ? FromUtf16(bytes) : std::string(bytes)) {
      if (c == '\\' || c == '{' || c == '}') text += '\\';  // which would begin a directive
      text += c;
    }
    return text;
  }

  const BeginShape& begin_;
  Output& output_;
  std::optional<int> color_;
  std::vector<Matrix4x4> placements_;  // each with those around it
  bool is_whole_ = true, has_any_ = false;
};

}  // namespace

bool WritePicture(std::string_view picture, const BeginShape& begin, Output& output) {
  return Picture(begin, output).Write(picture);
}

}  // namespace kvn::kernel::dwg
