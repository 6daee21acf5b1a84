/*
 * Turns the part of a DWG record that is peculiar to its kind into DXF group codes and values. A
 * table leads from the number of the kind, or from the class name where files choose the number,
 * to the method that reads the fields in their stored order and puts them to the output. Fields
 * have no marks of their own, so a value that the output does not need is still read and dropped,
 * else all behind it would be misread. Handles come from the entry's own stream of references,
 * where only their order among themselves counts. The handles of vertices and attached texts are
 * gathered on the way and returned to the caller.
 */
#include "kernel/formats/dwg/entities.h"

#include <algorithm>

#include "kernel/formats/dwg/hatch.h"
#include "kernel/formats/dwg/noted_leader.h"
#include "kernel/formats/dwg/texts.h"

namespace kvn::kernel::dwg {
namespace {

constexpr int OfClass = -1;  // a kind whose number each file chooses

// Serves one entity and one call of Write, which moves the gathered handles out. It keeps
// references to what it was given, and a view of the type, so all of these must outlive it.
class Writer {
 public:
  Writer(Entry& entry, std::string_view type, const Directory& directory, const Names& names, Output& output)
      : entry_(entry),
        data_(entry.data),
        type_(type),
        directory_(directory),
        names_(names),
        out_(output),
        release_(directory.sections.release) {}

  // A kind without a row, or with a row that has no method, puts nothing and gives an empty list.
  std::vector<Handle> Write() {
    if (const Row* const row = Find(entry_.kind, type_); row && row->write) row->write(*this);
    return std::move(owned_);
  }

  // What a drawing may show. Those without a number of their own are known by their names.
  struct Row {
    int kind;
    std::string_view type;
    void (*write)(Writer&);  // null where nothing but the name is known
  };
  static const Row* Find(int kind, std::string_view type);
  static bool Reads(std::string_view type);

 private:
  // The bound stays open here. The rows are defined behind the class, and Call turns each method
  // into a plain function pointer that they can hold.
  static const Row kRows[];
  template <void (Writer::*method)()>
  static void Call(Writer& writer) {
    (writer.*method)();
  }

  // Relies on the values of Release growing with the age of the format.
  bool Since(Release release) const { return release_ >= release; }

  void WriteNothing() {}  // what only covers others

  // --- texts

  void WriteLetters() { WriteText(entry_, type_, release_, names_, out_); }

  void WriteTolerance() {
    // Older files have three more fields in front of the points.
    if (!Since(R2000)) data_.Short(), data_.Number(), data_.Number();
    for (const int code : {10, 11, 210}) out_.PutPoint(code, data_.Point());
    out_.PutText(1, entry_.ReadText());
    out_.PutText(3, names_.NameOf(entry_.ReadHandle()));
  }

  // --- what shows a block

  void WriteScales() {
    Vec3 scale{1, 1, 1};
    if (!Since(R2000)) {
      scale = data_.Point();
    } else {
      // Two bits tell which scales are stored. With All, x is a full double, and y and z are read
      // as near to it; with FirstIsOne x stays 1 and y and z are read as near to 1; Same reads one
      // double for all three; AllAreOne reads nothing and leaves 1, 1, 1.
      enum { All, FirstIsOne, Same, AllAreOne };
      const uint32_t form = data_.Few(2);
      if (form == All || form == Same) scale.x = scale.y = scale.z = data_.Raw<double>();
      if (form == All || form == FirstIsOne) scale.y = data_.NumberNear(scale.x), scale.z = data_.NumberNear(scale.x);
    }
    out_.Put(41, scale.x), out_.Put(42, scale.y), out_.Put(43, scale.z);
  }

  void WriteInsert() {
    out_.PutPoint(10, data_.Point());
    WriteScales();
    out_.PutAngle(50, data_.Number());
    out_.PutPoint(210, data_.Point());
    const bool has_texts = data_.Flag();
    // The count stands here, ahead of the grid's fields, though the handles that it counts are
    // read last. It must be kept until then.
    const int count = Since(R2004) && has_texts ? data_.Long() : 0;
    if (entry_.kind == InsertGrid) {
      out_.Put(70, data_.Short()), out_.Put(71, data_.Short());
      out_.Put(44, data_.Number()), out_.Put(45, data_.Number());
    }
    // The handle of the block comes before those of the texts in the stream of references, so this
    // has to precede ReadOwned.
    out_.PutText(2, names_.NameOf(entry_.ReadHandle()));
    if (has_texts) ReadOwned(count);
  }

  void WriteDimension() {
    if (Since(R2010)) data_.Raw<uint8_t>();
    out_.PutPoint(210, data_.Point());
    const Vec2 text = data_.RawPoint();
    out_.PutPoint(11, {text.x, text.y, data_.Number()});
    constexpr int kHasOwnPlace = 1;
    // The bit goes out inverted: a byte of 0 gives 128, a byte of 1 gives 0. WriteMeasured joins
    // the result with the type, so that a linear dimension ends with 128 or 0 in group 70.
    const int place = data_.Raw<uint8_t>() & kHasOwnPlace ? 0 : 128;
    out_.PutText(1, entry_.ReadText());
    out_.PutAngle(53, data_.Number()), out_.PutAngle(51, data_.Number());
    // These four numbers are only stepped over, as are the fields below that are read without
    // being put.
    for (int i = 0; i < 4; ++i) data_.Number();
    if (Since(R2000)) {
      out_.Put(71, data_.Short()), data_.Short(), data_.Number();
      out_.Put(42, data_.Number());
    }
    if (Since(R2007)) data_.Few(3);
    data_.RawPoint();
    WriteMeasured(place);
    // Two handles in a fixed order: first the dimension style, for code 3, then the block that
    // draws the dimension, for code 2.
    out_.PutText(3, names_.NameOf(entry_.ReadHandle()));
    out_.PutText(2, names_.NameOf(entry_.ReadHandle()));
  }

  // Where it measures: points, and angles, in the order of the file.
  void WriteMeasured(int flags) {
    struct Kind {
      int kind, type;
      std::initializer_list<int> codes;
    };
    // For each kind its DXF type and the codes in the order in which the file stores the values,
    // which differs by kind: a radius has 10 before 15, a diameter 15 before 10.
    static const Kind kKinds[] = {{OrdinateDimension, 6, {10, 13, 14}},    {LinearDimension, 0, {13, 14, 10, 52, 50}},
                                  {AlignedDimension, 1, {13, 14, 10, 52}}, {AngleOfPoints, 5, {10, 13, 14, 15}},
                                  {AngleOfLines, 2, {16, 13, 14, 15, 10}}, {RadiusDimension, 4, {10, 15}},
                                  {DiameterDimension, 3, {15, 10}}};
    for (const auto& [kind, type, codes] : kKinds) {
      if (kind != entry_.kind) continue;
      // The code alone tells how a value is stored: from 50 on it is an angle, 16 is a flat point
      // of two raw doubles, and the others are points in space.
      for (const int code : codes)
        if (code >= 50) out_.PutAngle(code, data_.Number());
        else if (code == 16) out_.PutFlat(code, data_.RawPoint());
        else out_.PutPoint(code, data_.Point());
      constexpr int kAlongX = 64;
      // The extra byte exists for ordinates alone, and the order of the condition keeps the other
      // kinds from reading it. An ordinate with the bit set and flags of 128 gives 6 + 64 + 128 =
      // 198.
      if (kind == OrdinateDimension && data_.Raw<uint8_t>() & 1) flags |= kAlongX;
      out_.Put(70, type | flags);
    }
  }

  // --- points and lines

  void WritePoint() { out_.PutPoint(10, data_.Point()); }

  void WriteRay() { out_.PutPoint(10, data_.Point()), out_.PutPoint(11, data_.Point()); }

  void WriteCircle() {
    out_.PutPoint(10, data_.Point());
    out_.Put(40, data_.Number());
    out_.Put(39, data_.Thickness());
    out_.PutPoint(210, data_.Direction());
    // Circles end with the direction. Arcs go on with two angles.
    if (entry_.kind == Arc) out_.PutAngle(50, data_.Number()), out_.PutAngle(51, data_.Number());
  }

  void WriteEllipse() {
    out_.PutPoint(10, data_.Point()), out_.PutPoint(11, data_.Point()), out_.PutPoint(210, data_.Point());
    for (int code = 40; code <= 42; ++code) out_.Put(code, data_.Number());
  }

  void WriteLine() {
    Vec3 from, to;
    if (Since(R2000)) {
      // The ends are stored axis by axis, not point by point: each coordinate of the second end is
      // read as near to the same one of the first. A flat line has no z in the file at all.
      const bool is_flat = data_.Flag();
      from.x = data_.Raw<double>(), to.x = data_.NumberNear(from.x);
      from.y = data_.Raw<double>(), to.y = data_.NumberNear(from.y);
      if (!is_flat) from.z = data_.Raw<double>(), to.z = data_.NumberNear(from.z);
    } else {
      from = data_.Point(), to = data_.Point();
    }
    out_.PutPoint(10, from), out_.PutPoint(11, to);
    // The direction is put only along with a thickness. It is the last field read here, so leaving
    // it unread shifts nothing.
    if (const double height = data_.Thickness(); height != 0)
      out_.Put(39, height), out_.PutPoint(210, data_.Direction());
  }

  void WriteLightPolyline() {
    // Each bit announces an optional field, and the fields follow in the order of the tests below,
    // not in that of the bits. With 516, which is 512 + 4, the line is closed and only the common
    // width is read before the counts.
    const int given = data_.Short();
    out_.Put(70, given & 512 ? 1 : 0);
    if (given & 4) out_.Put(43, data_.Number());
    if (given & 8) out_.Put(38, data_.Number());
    if (given & 2) out_.Put(39, data_.Number());
    if (given & 1) out_.PutPoint(210, data_.Point());
    // All the counts stand together before the lists. Their order is points, bulges, numbers,
    // widths, and these declarations read them in just that order.
    const size_t count = data_.Count(4), bulges = given & 16 ? data_.Count(2) : 0;
    const size_t numbers = Since(R2010) && given & 1024 ? data_.Count(2) : 0, widths = given & 32 ? data_.Count(4) : 0;
    std::vector<Vec2> points(count);
    for (size_t i = 0; i < count; ++i) {
      // Since R2000 only the first point is stored in full. The others are read as near to the one
      // before, so the points must be read in sequence.
      if (i == 0 || !Since(R2000)) {
        points[i] = data_.RawPoint();
      } else {
        const double x = data_.NumberNear(points[i - 1].x);
        points[i] = {x, data_.NumberNear(points[i - 1].y)};
      }
    }
    // The file lists all bulges before the widths, while the output wants both next to their
    // vertex. So the bulges are collected first, and the widths can be read while writing.
    std::vector<double> arcs(bulges);
    for (double& arc : arcs) arc = data_.Number();
    for (size_t i = 0; i < numbers; ++i) data_.Long();
    for (size_t i = 0; i < count; ++i) {
      out_.PutFlat(10, points[i]);
      if (i < widths) out_.Put(40, data_.Number()), out_.Put(41, data_.Number());
      if (i < bulges && arcs[i] != 0) out_.Put(42, arcs[i]);
    }
  }

  void WriteFlatPolyline() {
    out_.Put(70, data_.Short());
    data_.Short(), out_.Put(40, data_.Number()), out_.Put(41, data_.Number());
    out_.Put(39, data_.Thickness());
    // The file has only a height, which goes out as the z of a point at the origin.
    out_.PutPoint(10, {0, 0, data_.Number()});
    out_.PutPoint(210, data_.Direction());
    ReadOwned();
  }

  void WriteSpacePolyline() {
    // Two bytes in a row: the low two bits of the first mark a smoothed line, the lowest bit of
    // the second a closed one. If both are so, group 70 becomes 1 + 4 + 8 = 13; 8 is always set,
    // for a polyline in space.
    const bool is_smooth = data_.Raw<uint8_t>() & 3;
    out_.Put(70, (data_.Raw<uint8_t>() & 1) | (is_smooth ? 4 : 0) | 8);
    ReadOwned();
  }

  void WriteFlatVertex() {
    WriteVertex();
    const double width = data_.Number();
    // A negative width stands for both ends and no second number follows: -2.5 gives 2.5 for 40
    // and for 41. Otherwise the width at the end is read separately.
    out_.Put(40, std::abs(width)), out_.Put(41, width < 0 ? -width : data_.Number());
    out_.Put(42, data_.Number());
  }

  void WriteVertex() {
    out_.Put(70, data_.Raw<uint8_t>());
    out_.PutPoint(10, data_.Point());
  }

  void WriteSpline() {
    constexpr int kByControlPoints = 1, kByFit = 2;
    int form = data_.Long();
    if (Since(R2013)) {
      constexpr int kFitMethod = 1, kCustomKnots = 15;
      const int flags = data_.Long(), knots = data_.Long();
      // Since R2013 these two fields may overrule the form. The knots are tested last and so win:
      // flags of 1 with knots of 15 give a spline by control points.
      if (flags & kFitMethod) form = kByFit;
      if (knots == kCustomKnots) form = kByControlPoints;
    }
    // A helix is written here too. The marker names the part of the record to which the groups
    // behind it belong.
    out_.PutText(100, "AcDbSpline");
    out_.Put(71, data_.Long());
    if (form == kByFit) {
      data_.Number();
      // The fit form has the two tangents, then the points to pass through, and neither knots nor
      // weights.
      out_.PutPoint(12, data_.Point()), out_.PutPoint(13, data_.Point());
      for (size_t count = data_.Count(6); count > 0; --count) out_.PutPoint(11, data_.Point());
      return;
    }
    const bool is_rational = data_.Flag(), is_closed = data_.Flag(), is_periodic = data_.Flag();
    // Closed counts 1, periodic 2 and rational 4, so a closed rational spline gives 5.
    out_.Put(70, is_closed + 2 * is_periodic + 4 * is_rational);
    data_.Number(), data_.Number();
    // Both counts and the flag for weights come before the lists. Then all knots follow, and after
    // them the points, each with its weight right behind it.
    size_t knots = data_.Count(2), points = data_.Count(6);
    const bool has_weights = data_.Flag();
    for (; knots > 0; --knots) out_.Put(40, data_.Number());
    for (; points > 0; --points) {
      out_.PutPoint(10, data_.Point());
      if (has_weights) out_.Put(41, data_.Number());
    }
  }

  void WriteLeader() {
    data_.Flag(), data_.Short(), data_.Short();
    for (size_t count = data_.Count(6); count > 0; --count) out_.PutPoint(10, data_.Point());
    for (int i = 0; i < 4; ++i) data_.Point();
    if (Since(R14)) data_.Point();
    if (!Since(R2000)) data_.Number();
    if (!Since(R2010)) data_.Number(), data_.Number();  // the size of what it points from
    data_.Flag();
    out_.Put(71, data_.Flag());
    // Must be read although it is not used, for the next handle is the style.
    entry_.ReadHandle();  // what it points from
    out_.PutText(3, names_.NameOf(entry_.ReadHandle()));
  }

  void WriteParallelLines() {
    data_.Number(), data_.Raw<uint8_t>(), data_.Point(), data_.Point();
    constexpr int kClosed = 3;
    out_.Put(71, data_.Short() == kClosed ? 3 : 1);
    const int lines = data_.Raw<uint8_t>(), vertices = data_.Short();
    for (int i = 0; i < vertices; ++i) {
      for (int code = 11; code <= 13; ++code) out_.PutPoint(code, data_.Point());
      // Each vertex holds, for each of the parallel lines, two lists with a count in front of
      // each. The count goes out as 74 or 75, ahead of its values, so that a reader can tell where
      // one list ends: three places give 74 with 3 and then three times 41.
      for (int line = 0; line < lines; ++line) {
        for (const int code : {41, 42}) {  // places along the line, and of its filling
          const int count = data_.Short();
          out_.Put(code == 41 ? 74 : 75, count);
          for (int k = 0; k < count; ++k) out_.Put(code, data_.Number());
        }
      }
    }
  }

  // --- faces

  void WriteFacePolyline() {
    // 64 marks a polyline of faces. The two numbers behind it are the counts of its vertices and
    // of its faces.
    out_.Put(70, 64);
    out_.Put(71, data_.Short()), out_.Put(72, data_.Short());
    ReadOwned();
  }

  void WriteFaceCorners() {
    // The flag is not read but set here, as the kind of the record already says that it holds
    // corners of a face. The corners are numbers of vertices.
    out_.Put(70, 128);
    for (int code = 71; code <= 74; ++code) out_.Put(code, data_.Short());
  }

  void WriteMeshPolyline() {
    // 16 marks a mesh and is added to whatever flags the file gives.
    out_.Put(70, data_.Short() | 16);
    out_.Put(75, data_.Short());
    for (int code = 71; code <= 74; ++code) out_.Put(code, data_.Short());
    ReadOwned();
  }

  void WriteSolid() {
    out_.Put(39, data_.Thickness());
    // One height is stored for all four corners, which are flat points themselves.
    const double height = data_.Number();
    for (int code = 10; code <= 13; ++code) {
      const Vec2 corner = data_.RawPoint();
      out_.PutPoint(code, {corner.x, corner.y, height});
    }
    out_.PutPoint(210, data_.Direction());
  }

  void WriteFace() {
    Vec3 corners[4];
    if (Since(R2000)) {
      data_.Flag();  // whether edges may be hidden
      const bool is_flat = data_.Flag();
      corners[0].x = data_.Raw<double>(), corners[0].y = data_.Raw<double>();
      if (!is_flat) corners[0].z = data_.Raw<double>();
      // Each corner is stored by its difference from the one before, so they can be read only in
      // order.
      for (int i = 1; i < 4; ++i) corners[i] = data_.PointNear(corners[i - 1]);
    } else {
      for (Vec3& corner : corners) corner = data_.Point();
    }
    for (int i = 0; i < 4; ++i) out_.PutPoint(10 + i, corners[i]);
  }

  void WriteMesh() {
    data_.Short(), data_.Flag(), data_.Long();
    const size_t points = data_.Count(6);
    out_.Put(92, static_cast<double>(points));
    for (size_t i = 0; i < points; ++i) out_.PutPoint(10, data_.Point());
    // This counts the numbers in the list, not the faces. A triangle and a quadrilateral take 4 +
    // 5 = 9 numbers.
    const size_t numbers = data_.Count(2);  // of faces: a count and the corners for each
    out_.Put(93, static_cast<double>(numbers));
    for (size_t i = 0; i < numbers; ++i) out_.Put(90, data_.Long());
  }

  // A file of the modeller that made the body, its letters scrambled as in DXF files. Since 2013 it stands elsewhere.
  void WriteBody() {
    out_.PutText(100, "AcDbModelerGeometry");
    // The flag marks a body without data, which then has its marker as its only group.
    if (data_.Flag()) return;
    data_.Flag();
    constexpr int kScrambled = 1;
    std::string text;
    // In any other form the rest of the data is taken byte by byte as it stands. It is kept under
    // the handle of the entity, not put as a text.
    if (data_.Short() != kScrambled) {
      while (data_.Left() >= 8) text += data_.Raw<char>();
      out_.stored[entry_.handle] = std::move(text);
      return;
    }
    // The text comes in pieces, each behind its length in bytes, and a length of 0 ends it. A
    // length that is negative or beyond the data is refused before anything of the piece is read.
    while (const int size = data_.Long()) {
      if (size < 0 || static_cast<size_t>(size) > data_.Left() / 8) throw Unreadable{"a body that ends too early"};
      for (int i = 0; i < size; ++i) {
        text += data_.Raw<char>();
        // DXF texts use ^ to begin an escape, and ^ with a space behind it stands for ^ itself:
        // a^b becomes a^ b.
        if (text.back() == '^') text += ' ';
      }
    }
    out_.PutText(1, std::move(text));
  }

  // --- areas

  void WriteAreas() { WriteHatch(entry_, release_, out_); }
  void WriteNoted() { WriteNotedLeader(entry_, release_, out_); }

  void WritePicture() {
    data_.Long();
    for (int code = 10; code <= 12; ++code) out_.PutPoint(code, data_.Point());
    out_.PutFlat(13, data_.RawPoint());
    out_.PutHandle(340, entry_.ReadHandle());
  }

  // --- windows of papers

  void WriteViewport() {
    out_.PutPoint(10, data_.Point());
    out_.Put(40, data_.Number()), out_.Put(41, data_.Number());
    // Older files give only the centre and the size here.
    if (!Since(R2000)) return;
    out_.PutPoint(17, data_.Point()), out_.PutPoint(16, data_.Point());
    out_.PutAngle(51, data_.Number());
    out_.Put(45, data_.Number());
    for (int i = 0; i < 4; ++i) data_.Number();
    out_.PutFlat(12, data_.RawPoint());
    for (int i = 0; i < 3; ++i) data_.RawPoint();
    data_.Short();
    if (Since(R2007)) data_.Short();
    const int frozen = data_.Long();
    constexpr int kOff = 0x20000;
    out_.Put(68, data_.Long() & kOff ? 0 : 2);
    // The number of frozen layers comes from the file, so the loop also ends when the references
    // do.
    for (int i = 0; i < frozen && entry_.HasReferences(); ++i) out_.PutHandle(331, entry_.ReadHandle());
  }

  // --- what belongs to polylines and inserts

  void ReadOwned() { ReadOwned(Since(R2004) ? data_.Long() : 0); }
  // Since R2004 the file counts what is owned and lists each handle; the list ends early if the
  // references run out. Older files name only the two ends, and the chain between them has to be
  // followed.
  void ReadOwned(int count) {
    if (Since(R2004)) {
      for (; count > 0 && entry_.HasReferences(); --count) owned_.push_back(entry_.ReadHandle());
      return;
    }
    // The first and the last: each knows the next.
    const Handle first = entry_.ReadHandle(), last = entry_.ReadHandle();
    owned_ = ChainOf(first, last);
  }

  std::vector<Handle> ChainOf(Handle first, Handle last) const {
    std::vector<Handle> chain;
    // Follows the links from entry to entry and includes the last. The limit by the number of
    // known objects ends links that run in a circle, and a handle that the directory lacks ends
    // the chain with what was found. Without stored links the next handle is one higher, so a
    // chain from 32 to 34 gives 32, 33, 34.
    for (Handle at = first; at && chain.size() <= directory_.places.size();) {
      const size_t* const place = directory_.Find(at);
      if (!place) break;
      chain.push_back(at);
      if (at == last) break;
      at = Entry(directory_, *place).next;
    }
    return chain;
  }

  Entry& entry_;
  // The same stream that the entry reads from. Before R2007 entry_.ReadText advances it too, so
  // the place of that call among the other reads matters.
  Bits& data_;
  const std::string_view type_;
  const Directory& directory_;
  const Names& names_;
  Output& out_;
  const Release release_;
  std::vector<Handle> owned_;
};

// Names may repeat, and a search by name takes the first row that has it. So a class shown as
// INSERT finds the row of plain inserts. A null method keeps the type known while IsRead denies
// it.
constexpr Writer::Row Writer::kRows[] = {
    {Text, "TEXT", Call<&Writer::WriteLetters>},
    {Attribute, "ATTRIB", Call<&Writer::WriteLetters>},
    {AttributeDefinition, "ATTDEF", Call<&Writer::WriteLetters>},
    {Paragraph, "MTEXT", Call<&Writer::WriteLetters>},
    {Leader, "LEADER", Call<&Writer::WriteLeader>},
    {OfClass, "MULTILEADER", Call<&Writer::WriteNoted>},
    {Tolerance, "TOLERANCE", Call<&Writer::WriteTolerance>},
    {Insert, "INSERT", Call<&Writer::WriteInsert>},
    {InsertGrid, "INSERT", Call<&Writer::WriteInsert>},
    {OfClass, "ACAD_TABLE", Call<&Writer::WriteInsert>},
    {OrdinateDimension, "DIMENSION", Call<&Writer::WriteDimension>},
    {LinearDimension, "DIMENSION", Call<&Writer::WriteDimension>},
    {AlignedDimension, "DIMENSION", Call<&Writer::WriteDimension>},
    {AngleOfPoints, "DIMENSION", Call<&Writer::WriteDimension>},
    {AngleOfLines, "DIMENSION", Call<&Writer::WriteDimension>},
    {RadiusDimension, "DIMENSION", Call<&Writer::WriteDimension>},
    {DiameterDimension, "DIMENSION", Call<&Writer::WriteDimension>},
    {OfClass, "ARC_DIMENSION", Call<&Writer::WriteDimension>},
    {OfClass, "LARGE_RADIAL_DIMENSION", Call<&Writer::WriteDimension>},
    {Point, "POINT", Call<&Writer::WritePoint>},
    {Line, "LINE", Call<&Writer::WriteLine>},
    {Ray, "RAY", Call<&Writer::WriteRay>},
    {EndlessLine, "XLINE", Call<&Writer::WriteRay>},
    {ParallelLines, "MLINE", Call<&Writer::WriteParallelLines>},
    {Arc, "ARC", Call<&Writer::WriteCircle>},
    {Circle, "CIRCLE", Call<&Writer::WriteCircle>},
    {Ellipse, "ELLIPSE", Call<&Writer::WriteEllipse>},
    {Spline, "SPLINE", Call<&Writer::WriteSpline>},
    {OfClass, "HELIX", Call<&Writer::WriteSpline>},
    {LightPolyline, "LWPOLYLINE", Call<&Writer::WriteLightPolyline>},
    {FlatPolyline, "POLYLINE", Call<&Writer::WriteFlatPolyline>},
    {SpacePolyline, "POLYLINE", Call<&Writer::WriteSpacePolyline>},
    {FacePolyline, "POLYLINE", Call<&Writer::WriteFacePolyline>},
    {MeshPolyline, "POLYLINE", Call<&Writer::WriteMeshPolyline>},
    {FlatVertex, "VERTEX", Call<&Writer::WriteFlatVertex>},
    {SpaceVertex, "VERTEX", Call<&Writer::WriteVertex>},
    {MeshVertex, "VERTEX", Call<&Writer::WriteVertex>},
    {FaceVertex, "VERTEX", Call<&Writer::WriteVertex>},
    {FaceCorners, "VERTEX", Call<&Writer::WriteFaceCorners>},
    {Face, "3DFACE", Call<&Writer::WriteFace>},
    {OfClass, "MESH", Call<&Writer::WriteMesh>},
    {Solid, "SOLID", Call<&Writer::WriteSolid>},
    {Trace, "TRACE", Call<&Writer::WriteSolid>},
    {Hatch, "HATCH", Call<&Writer::WriteAreas>},
    {Region, "REGION", Call<&Writer::WriteBody>},
    {Solid3d, "3DSOLID", Call<&Writer::WriteBody>},
    {Body, "BODY", Call<&Writer::WriteBody>},
    {OfClass, "SURFACE", Call<&Writer::WriteBody>},
    {OfClass, "EXTRUDEDSURFACE", Call<&Writer::WriteBody>},
    {OfClass, "LOFTEDSURFACE", Call<&Writer::WriteBody>},
    {OfClass, "NURBSURFACE", Call<&Writer::WriteBody>},
    {OfClass, "PLANESURFACE", Call<&Writer::WriteBody>},
    {OfClass, "REVOLVEDSURFACE", Call<&Writer::WriteBody>},
    {OfClass, "SWEPTSURFACE", Call<&Writer::WriteBody>},
    {OfClass, "IMAGE", Call<&Writer::WritePicture>},
    {Viewport, "VIEWPORT", Call<&Writer::WriteViewport>},
    {Shape, "SHAPE", nullptr},
    {OleFrame, "OLEFRAME", nullptr},
    {Ole2Frame, "OLE2FRAME", nullptr},
    {OfClass, "WIPEOUT", Call<&Writer::WriteNothing>},
    {OfAnotherProgram, "ACAD_PROXY_ENTITY", nullptr},
};

// Fixed numbers are looked up by number and ignore the type. From FirstOfClasses on, the number
// means something only within its file, and the type decides.
const Writer::Row* Writer::Find(int kind, std::string_view type) {
  const Row* const row =
      kind < FirstOfClasses ? std::ranges::find(kRows, kind, &Row::kind) : std::ranges::find(kRows, type, &Row::type);
  return row == std::end(kRows) ? nullptr : row;
}

// Looks at all rows, not only at the first with the name.
bool Writer::Reads(std::string_view type) {
  return std::ranges::any_of(kRows, [&](const Row& row) { return row.type == type && row.write; });
}

}  // namespace

bool IsView(const Entry& entry, const Directory& directory) {
  return directory.ClassOf(entry.kind) == "ACIDBLOCKREFERENCE";
}

// A class without a row still gives its name, and a number that the directory does not list gives
// an empty one. The view may point into the directory and is good only as long as that lives.
std::string_view TypeOf(const Entry& entry, const Directory& directory) {
  if (entry.kind >= FirstOfClasses) {
    return IsView(entry, directory) ? "INSERT" : directory.ClassOf(entry.kind);
  }
  const Writer::Row* const row = Writer::Find(entry.kind, {});
  return row ? row->type : std::string_view();
}

bool IsRead(std::string_view type) { return Writer::Reads(type); }

// The entry is not const since reading moves its streams on. They must stand where its constructor
// left them, so each entry can be written only once.
std::vector<Handle> WriteEntity(Entry& entry, std::string_view type, const Directory& directory, const Names& names,
                                Output& output) {
  return Writer(entry, type, directory, names, output).Write();
}

}  // namespace kvn::kernel::dwg
