/*
 * Writes the bytes of half a rod in one of four storage forms, for tests that read them back.
 * Everything goes through Add, which appends one object and hands out the next number, so the
 * solid grows from the bottom up: surfaces, vertices, edges, faces, shell, body. Two independent
 * traits shape the bytes: whether objects tell their numbers, and whether whole values and signs
 * are long or short. HalfRod moves the bytes out at its end, so one Maker makes one solid.
 */
#include "kernel/formats/catia_solid.h"

#include <numbers>

#include "kernel/formats/made_files.h"

namespace kvn::kernel {
namespace {

using std::string_literals::operator""s;

struct Type {
  uint8_t newer;
  uint16_t older;
  // Matters only where objects don't tell their numbers; the other forms write the count for each
  // type.
  bool tells_count = true;  // of what it refers to, in all forms
};
constexpr Type kPoint{0x06, 0x0E}, kLine{0x18, 0x96, false}, kCircle{0x19, 0x97, false}, kCurve{0x24, 0xC0},
    kCircleInSpace{0x0F, 0x65, false}, kExtrusion{0x2C, 0xD2, false}, kPlane{0x27, 0xC8, false},
    kCylinder{0x28, 0xC9, false}, kBody{0x5B, 0x1F4}, kVertex{0x5D, 0x1FE}, kEdge{0x5E, 0x1FF, false},
    kFace{0x5F, 0x200}, kLump{0x60, 0x201}, kShell{0x61, 0x208}, kLoop{0x62, 0x209}, kSolid{0x65, 0x20D};

class Maker {
 public:
  explicit Maker(CatiaForm form) : form_(form), has_numbers_(form <= CatiaForm::Numbered) {}

  CatiaSolid HalfRod(bool is_open) {
    // Parameters of arcs are lengths, so half a circle with a radius of 10 ends at 31.4, not at
    // pi.
    const double half = 10 * std::numbers::pi;
    const uint32_t bottom = Plane(0, 1, 0), top = Plane(20, 1, 0), side = Plane(0, 0, 1),
                   round = has_numbers_ ? Swept(bottom) : Cylinder();
    uint32_t vertices[4];
    for (uint32_t& vertex : vertices) vertex = Add(kVertex, {}, "");
    // From 10 to -10 along x; back; upwards.
    const Edge arcs[] = {MakeEdge(Arc(bottom), half, vertices[0], vertices[1]),
                         MakeEdge(Arc(top), half, vertices[2], vertices[3])},
               chords[] = {MakeEdge(Line(side, {-10, 0, 1, 0}), 20, vertices[1], vertices[0]),
                           MakeEdge(Line(side, {-10, 20, 1, 0}), 20, vertices[3], vertices[2])},
               sides[] = {MakeEdge(Line(side, {10, 0, 0, 1}), 20, vertices[0], vertices[2]),
                          MakeEdge(Line(side, {-10, 0, 0, 1}), 20, vertices[1], vertices[3])};
    // Each loop must close. For the flat side: vertex 1 to 0 along the first chord, up to 2,
    // against the second chord to 3, and down to 1 again.
    const std::vector<uint32_t> faces = {
        Face(bottom, {{arcs[0], true}, {chords[0], true}}), Face(top, {{arcs[1], true}, {chords[1], true}}),
        Face(side, {{chords[0], true}, {sides[0], true}, {chords[1], false}, {sides[1], false}}),
        Face(round, {{arcs[0], true}, {sides[1], true}, {arcs[1], false}, {sides[0], false}})};
    // The bottom's axes x and y give a normal along z, into the rod, while the normals of the
    // other three faces point out; so the bottom alone has the other sign. Packed into bits this
    // is the single byte 0x10.
    const uint32_t shell = Add(kShell, faces, (has_numbers_ ? "\x80" : "") + Signs(1, 4, {true, false, false, false}));
    const uint32_t whole = is_open ? shell : Add(kSolid, {Add(kLump, {shell}, "")}, "");
    const uint32_t body = Add(kBody, {whole}, Whole(1) + Whole(1));
    // Appended without Add, so it takes no number and nothing refers to it.
    if (form_ == CatiaForm::Older) objects_ += "\xB2\3\x27\1\5\0"s;  // looks like an object of a newer form
    return {std::move(objects_), body, faces};
  }

 private:
  struct Edge {
    uint32_t number, trace;
  };

  // Its number. What it refers to lies before it.
  uint32_t Add(const Type& type, const std::vector<uint32_t>& references, const std::string& rest) {
    // Counted up first, because distances are measured from the new object itself: object 5 writes
    // its reference to object 3 as 4 * 2 + 1 = 9. In one byte this reaches 63 objects back.
    ++last_;
    std::string content = has_numbers_ || type.tells_count ? Count(references.size()) : "";
    for (const uint32_t reference : references)
      content += static_cast<char>(has_numbers_ ? 0x80 + reference : 4 * (last_ - reference) + 1);
    content += rest;
    // Only the form Older has four bytes for the size. In the others it is cut to one, so their
    // contents must stay within 255 bytes.
    const auto size = static_cast<uint32_t>(content.size());
    if (form_ == CatiaForm::Older) objects_ += BytesOf("\xE5\x0D\3"s, type.older, size, last_, content);
    else
      objects_ += BytesOf(has_numbers_ ? "\xB5\3"s : "\xB2\3"s, type.newer, static_cast<uint8_t>(size),
                          has_numbers_ ? BytesOf(last_) : "\5"s, content);
    return last_;
  }

  static std::string Count(size_t count) { return std::string(1, static_cast<char>(0x80 + count)); }
  bool IsLong() const { return form_ == CatiaForm::Older || form_ == CatiaForm::Plain; }
  std::string Whole(int value) const {
    // Short values are 4 * value + 1, so 1 becomes 5; one byte holds values up to 63.
    return IsLong() ? BytesOf(value) : std::string(1, static_cast<char>(4 * value + 1));
  }
  std::string Sign(bool is_plus) const {
    if (IsLong()) return BytesOf(static_cast<int16_t>(is_plus ? 1 : -1));
    return is_plus ? "\5" : "\3";
  }
  // The first signs are those that don't differ between callers. Forms with numbers write them
  // through Sign and the given ones as two bytes each; the other forms leave other_bits bits at 0
  // and add one bit for each given sign, the lowest first.
  std::string Signs(int others, size_t other_bits, const std::vector<bool>& signs) const {
    std::string bytes;
    if (has_numbers_) {
      for (int i = 0; i < others; ++i) bytes += Sign(true);
      for (const bool is_plus : signs) bytes += BytesOf(static_cast<int16_t>(is_plus ? 1 : -1));
      return bytes;
    }
    // Rounded up to whole bytes: a loop of four edges has 8 + 12 = 20 bits and takes 3 bytes.
    bytes.resize((other_bits + signs.size() + 7) / 8);
    for (size_t i = 0; i < signs.size(); ++i)
      if (signs[i]) bytes[(other_bits + i) / 8] |= static_cast<char>(1 << (other_bits + i) % 8);
    return bytes;
  }

  // Along x, and another direction. Newer forms may leave out what is 0.
  static std::string Chart(double z, double other_y, double other_z, bool tells_zeros) {
    return BytesOf<double>(0, 0, z) + (tells_zeros ? "\0"s : "") + BytesOf<double>(1, 0, 0, 0, other_y, other_z);
  }
  uint32_t Plane(double z, double other_y, double other_z) {
    const std::string borders = BytesOf<double>(-100, 100, -100, 100);
    return Add(kPlane, {},
               (form_ == CatiaForm::Packed ? Whole(0) : "") + Chart(z, other_y, other_z, form_ == CatiaForm::Plain) +
                   borders + (has_numbers_ ? BytesOf<double>(0, 0) : ""));
  }
  uint32_t Cylinder() {
    return Add(kCylinder, {}, Chart(0, 1, 0, !has_numbers_) + BytesOf<double>(10, 0, 10 * std::numbers::pi, 0, 20));
  }

  // What else may be round: a circle in space or on a plane, moved straight on.
  uint32_t Swept(uint32_t plane) {
    // The radius, then the range as lengths, as in Arc.
    const std::string circle = BytesOf<double>(10, 0, 10 * std::numbers::pi);
    const uint32_t swept =
        form_ == CatiaForm::Older ? Add(kCircleInSpace, {}, Chart(0, 1, 0, false) + circle) : Arc(plane);
    return Add(kExtrusion, {swept}, BytesOf<double>(0, 0, 1, 0, 20));
  }

  // The place is a point and a direction in the two coordinates of the surface. The range is 0 to
  // 20, which suits the chords from -10 to 10 as well as the upright edges.
  uint32_t Line(uint32_t surface, const std::vector<double>& place) {
    const std::string range = BytesOf<double>(0, 20), line = BytesOf<double>(place[0], place[1], place[2], place[3]);
    // The form Packed tells the range before the line, the others after it.
    if (form_ == CatiaForm::Packed) return Add(kLine, {surface}, "\0"s + range + line);
    const std::string way = form_ == CatiaForm::Older ? "" : form_ == CatiaForm::Plain ? "\0\0"s : Whole(0);
    return Add(kLine, {surface}, way + line + range);
  }
  uint32_t Arc(uint32_t surface) {
    return Add(kCircle, {surface},
               BytesOf<double>(0, 0) + (has_numbers_ ? Whole(1) + Whole(1) : "") +
                   BytesOf<double>(10, 0, 10 * std::numbers::pi));
  }

  Edge MakeEdge(uint32_t trace, double length, uint32_t from, uint32_t to) {
    const bool is_packed = form_ == CatiaForm::Packed;
    const uint32_t curve = Add(kCurve, {trace}, is_packed ? "\1\3" : "");
    // Both points refer to the curve and to its trace, so these two must have been added already.
    const auto point = [&](double parameter) {
      return Add(kPoint, {curve, trace},
                 (has_numbers_ ? Count(1)
                  : is_packed  ? "\0"s
                               : "") +
                     BytesOf(parameter) + Whole(1));
    };
    const uint32_t start = point(0), end = point(length);
    // In the form Plain the edge doesn't refer to its curve, which is then reached through its
    // points only.
    if (form_ == CatiaForm::Plain) return {Add(kEdge, {from, to, start, end}, ""), trace};
    return {Add(kEdge, {curve, from, to, start, end}, ""), trace};
  }

  // Its loop runs counterclockwise; of each edge whether it runs along it.
  uint32_t Face(uint32_t surface, const std::vector<std::pair<Edge, bool>>& edges) {
    std::vector<uint32_t> parts;
    std::vector<bool> signs;
    for (const auto& [edge, is_along] : edges) {
      // A loop refers to the trace and the edge by turns and to the surface last, with three signs
      // for each edge. The bottom with its two edges thus has 5 references and 6 signs.
      parts.insert(parts.end(), {edge.trace, edge.number});
      signs.insert(signs.end(), {is_along, true, true});
    }
    parts.push_back(surface);
    const uint32_t loop = Add(kLoop, parts, Count(edges.size()) + Signs(3, 8, signs));
    return Add(kFace, {surface, loop}, Sign(true));
  }

  const CatiaForm form_;
  const bool has_numbers_;
  // The first object gets the number 1.
  uint32_t last_ = 0;
  std::string objects_;
};

}  // namespace

CatiaSolid CatiaHalfRod(CatiaForm form, bool is_open) { return Maker(form).HalfRod(is_open); }

}  // namespace kvn::kernel
