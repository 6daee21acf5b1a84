/*
 * Turns the stored numbers of a shape's vertices back into floats. ReadStrips does so for version
 * 8 and ReadVertexValues for later ones; both read straight through one Bytes, so even what isn't
 * kept has to be read for the next field to be found. Numbers come either exact, by the bits of a
 * float, or as steps within a Range, with a list for each dimension, and Woven turns these lists
 * into the values of one vertex after the other. Normals are mostly told by angles, and colours
 * may still need ToRgb or WithAlpha. Data that doesn't fit together ends in Unreadable.
 */
#include "kernel/formats/jt/vertices.h"

#include <cmath>

#include "base/packing.h"

namespace kvn::kernel::jt {
namespace {

// Numbers between two limits, as steps from the lower one.
struct Range {
  double least = 0, greatest = 1;
  uint32_t bits = 0;

  // The step is unsigned, though it comes as int32_t: with 32 bits the upper half of the steps
  // would count as negative otherwise. With 8 bits there are 255 steps, so between 0 and 1 step 51
  // gives 0.2. With no bits there is nothing to divide by, and the lower limit is the value.
  float At(int32_t step) const {
    // Ranges of HSV colours don't pass the check in ReadRange, hence the limit here.
    const double steps = std::exp2(std::min(bits, 32u)) - 1;
    return static_cast<float>(steps > 0 ? least + (greatest - least) * static_cast<uint32_t>(step) / steps : least);
  }
};

Range ReadRange(Bytes& in) {
  Range range;
  range.least = in.F32(), range.greatest = in.F32();
  range.bits = in.U8();
  if (range.bits > 32) throw Unreadable{};
  return range;
}

// Gives each vertex its value of each list. A list may be longer than the first, but not shorter.
template <class Function>
std::vector<float> Woven(const std::vector<Integers>& lists, Function&& value) {
  // From {1, 2}, {3, 4} and {5, 6} come 1, 3, 5, 2, 4, 6. The function also gets the number of the
  // list, since each may have its own range.
  std::vector<float> values;
  if (lists.empty()) return values;
  // The loop below goes by the length of the first list and would run past the end of a shorter
  // one.
  for (const Integers& list : lists)
    if (list.size() < lists[0].size()) throw Unreadable{};
  values.reserve(lists.size() * lists[0].size());
  for (size_t i = 0; i < lists[0].size(); ++i)
    for (size_t j = 0; j < lists.size(); ++j) values.push_back(value(lists[j][i], j));
  return values;
}

std::vector<Integers> ReadLists(Bytes& in, size_t count, Expected expected) {
  std::vector<Integers> lists(count);
  for (Integers& list : lists) list = ReadIntegers(in, expected);
  return lists;
}

// Numbers as they were, by the bits that make them up.
std::vector<float> ReadExact(Bytes& in, size_t dimension, Expected expected) {
  std::vector<Integers> lists;
  for (size_t i = 0; i < dimension; ++i) {
    lists.push_back(ReadIntegers(in, expected));
    // From version 10 on a list has whole floats. Before that it has the sign and exponent, and a
    // second list the fraction: 127 and 0 give 127 << 23, or 0x3f800000, which is 1.
    if (in.layout().major >= 10) continue;
    const Integers fractions = ReadIntegers(in, expected);  // behind the exponents
    if (fractions.size() != lists[i].size()) throw Unreadable{};
    for (size_t j = 0; j < fractions.size(); ++j)
      lists[i][j] =
          static_cast<int32_t>(static_cast<uint32_t>(lists[i][j]) << 23 | static_cast<uint32_t>(fractions[j]));
  }
  return Woven(lists, [](int32_t bits, size_t) { return std::bit_cast<float>(bits); });
}

std::vector<float> ReadInRanges(Bytes& in, const std::vector<Range>& ranges) {
  return Woven(ReadLists(in, ranges.size(), Expected::Last),
               [&](int32_t step, size_t i) { return ranges[i].At(step); });
}

// --- normals: an octant of the sphere, one of six like triangles in it, and two angles within that

class Normals {
 public:
  explicit Normals(uint32_t bits) : steps_(std::exp2(bits)) {
    // A packed normal has two angles and twice three bits: with 13 bits that makes 2 * 13 + 6 =
    // 32, all that a code can hold. The limit also keeps the shifts in NormalsOf defined, so the
    // object has to be made before the mask there.
    if (bits > 13) throw Unreadable{};
  }

  void Add(uint32_t triangle, uint32_t octant, uint32_t theta, uint32_t psi) {
    constexpr double kGreatest = 0.615479709;  // where the triangle ends
    // Theta runs backwards: 0 in an even triangle gives asin(0.7071), or 45 degrees, and steps_
    // gives 0. Odd triangles are one step further on. As steps_ is a double, too large a theta
    // makes the difference negative instead of wrapping around, and max turns it into 0.
    const double around = std::asin(std::tan(kGreatest * std::max(steps_ - theta - (triangle & 1), 0.) / steps_));
    const double up = kGreatest * std::min(psi / steps_, 1.);
    // The length is 1 by construction. Theta 0 with psi at steps_ gives about 0.577 three times,
    // the middle of the octant; theta at steps_ with psi 0 gives 1, 0, 0.
    const double own[] = {std::cos(around) * std::cos(up), std::sin(up), std::sin(around) * std::cos(up)};
    // Where the three stand in each of the triangles.
    static constexpr uint8_t kOrder[6][3] = {{0, 1, 2}, {2, 1, 0}, {1, 2, 0}, {1, 0, 2}, {2, 0, 1}, {0, 2, 1}};
    // Three bits can also hold 6 and 7, for which kOrder has no row.
    if (triangle > 5) throw Unreadable{};
    for (uint32_t i = 0; i < 3; ++i) {
      const double value = own[kOrder[triangle][i]];
      // A set bit means a positive number, and the highest of the three is for x: octant 7 is
      // positive throughout, octant 3 has a negative x.
      values.push_back(static_cast<float>(octant & (4u >> i) ? value : -value));
    }
  }

  std::vector<float> values;

 private:
  const double steps_;
};

// Needs four lists, in the order triangle, octant, theta, psi. Add takes one number from each, so
// their lengths must be equal.
std::vector<float> NormalsOf(const std::vector<Integers>& lists, uint32_t bits) {
  Normals normals(bits);
  for (const Integers& list : lists)
    if (list.size() != lists[0].size()) throw Unreadable{};
  for (size_t i = 0; i < lists[0].size(); ++i) {
    const auto at = [&](size_t list) { return static_cast<uint32_t>(lists[list][i]); };
    normals.Add(at(0), at(1), at(2), at(3));
  }
  return normals.values;
}

std::vector<float> NormalsOf(const Integers& codes, uint32_t bits) {
  Normals normals(bits);
  const uint32_t mask = (1u << bits) - 1;
  for (const int32_t code : codes) {
    const auto all = static_cast<uint32_t>(code);
    // With 8 bits, psi is in bits 0 to 7, theta in 8 to 15, the octant in 16 to 18 and the
    // triangle in 19 to 21.
    normals.Add(all >> (2 * bits + 3) & 7, all >> (2 * bits) & 7, all >> bits & mask, all & mask);
  }
  return normals.values;
}

// --- colours

struct ColorRanges {
  bool is_hsv = false;
  std::vector<Range> ranges;
};

// Gives four ranges in either case, which InRanges and Unpacked rely on. For HSV the file has just
// the bits of each part, as the limits are fixed.
ColorRanges ReadColorRanges(Bytes& in) {
  ColorRanges colors;
  colors.is_hsv = in.U8() != 0;
  for (int i = 0; i < 4; ++i) {
    if (!colors.is_hsv) colors.ranges.push_back(ReadRange(in));
    else colors.ranges.push_back({0, i == 0 ? 6. : 1., in.U8()});  // the hue has six parts
  }
  return colors;
}

// Works in place on groups of four and leaves the alpha alone. With saturation and value 1, hue 0
// makes part(5) 1 and the other two 0, which is red; hue 2 makes part(3) 1 and the others 0, which
// is green.
void ToRgb(std::vector<float>& colors) {
  for (size_t i = 0; i + 4 <= colors.size(); i += 4) {
    const float hue = colors[i], saturation = colors[i + 1], value = colors[i + 2];
    const auto part = [&](float offset) {
      const float at = std::fmod(offset + hue, 6.f);
      return value - value * saturation * std::clamp(std::min(at, 4 - at), 0.f, 1.f);
    };
    colors[i] = part(5), colors[i + 1] = part(3), colors[i + 2] = part(1);
  }
}

// With an alpha for those without.
std::vector<float> WithAlpha(std::vector<float> colors, size_t dimension) {
  if (dimension == 4) return colors;
  // Colours of another dimension are dropped rather than refused. A dimension of 0 stands for no
  // colours.
  if (dimension != 3) return {};
  std::vector<float> all;
  for (size_t i = 0; i < colors.size(); ++i) {
    all.push_back(colors[i]);
    if (i % 3 == 2) all.push_back(1);
  }
  return all;
}

std::vector<float> InRanges(const std::vector<Integers>& lists, const ColorRanges& of) {
  std::vector<float> colors = Woven(lists, [&](int32_t step, size_t i) { return of.ranges[i].At(step); });
  // Comes after the scaling, since ToRgb wants a hue from 0 to 6 and not a step.
  if (of.is_hsv) ToRgb(colors);
  return colors;
}

// All parts of a colour in one number, the first in its highest bits.
std::vector<Integers> Unpacked(const Integers& codes, const ColorRanges& of) {
  std::vector<Integers> lists(4);
  for (const int32_t code : codes) {
    auto rest = static_cast<uint32_t>(code);
    // The last part is in the lowest bits, so the parts are taken from the end: with 8 bits each,
    // 0x11223344 becomes 0x11, 0x22, 0x33 and 0x44.
    for (size_t i = 4; i-- > 0;) {
      // Shifting 32 bits by 32 is undefined, hence 31 at the most.
      const uint32_t bits = std::min(of.ranges[i].bits, 31u);
      lists[i].push_back(static_cast<int32_t>(rest & ((1u << bits) - 1)));
      rest >>= bits;
    }
  }
  return lists;
}

// --- version 8

struct Has {
  bool normals, texture_points, colors;
};

// All of a vertex together: the texture point first, the point last.
void ReadPlainVertices(Bytes& in, size_t count, const Has& has, Strips& strips) {
  in.U32();  // the size when unpacked
  // Above 0 this is the length of zlib data, below 0 that of data stored as it is. It is held in
  // 64 bits so that abs also works for the least int32_t.
  const int64_t size = in.I32();
  const std::string_view packed = in.Take(static_cast<size_t>(std::abs(size)));
  const auto content = size > 0 ? UnpackZlib(packed, in.allowance()) : std::optional(std::string(packed));
  // A count of 0 has to be refused before the division by it below.
  if (!content || count == 0) throw Unreadable{};
  in.Allow(2 * content->size());
  Bytes plain(*content, in.layout(), in.allowance());
  const size_t numbers = plain.left() / 4 / count;
  const size_t texture = has.texture_points ? 2 : 0, normal = has.normals ? 3 : 0;
  // A colour has whatever numbers the rest leaves over. At 40 bytes a vertex there are 10 numbers;
  // with normals but no texture points, 10 - 3 - 3 leaves 4. The comparison keeps the unsigned
  // difference from wrapping around.
  const size_t color = has.colors && numbers > texture + normal + 3 ? numbers - texture - normal - 3 : 0;
  // Fails when there are too few numbers, and also when some are left over without colours to
  // account for them.
  if (texture + color + normal + 3 != numbers) throw Unreadable{};
  std::vector<float> colors;
  const auto read = [&](std::vector<float>& to, size_t dimension) {
    for (size_t i = 0; i < dimension; ++i) to.push_back(plain.F32());
  };
  for (size_t i = 0; i < count; ++i) {
    read(strips.values.texture_points, texture);
    read(colors, color);
    read(strips.values.normals, normal);
    read(strips.values.points, 3);
    // Vertices share no values here, so each place is simply the vertex's own number.
    strips.vertices.push_back(static_cast<int32_t>(i));
  }
  strips.values.colors = WithAlpha(std::move(colors), color);
}

std::vector<float> ReadColorsOf8(Bytes& in) {
  const ColorRanges ranges = ReadColorRanges(in);
  in.Take(2);  // bits, and how many numbers a colour had
  // A zero means one code for a whole colour, anything else a list for each of its four parts.
  if (in.U8() == 0) return InRanges(Unpacked(ReadIntegers(in), ranges), ranges);
  return InRanges(ReadLists(in, 4, Expected::Last), ranges);
}

void ReadVerticesInRanges(Bytes& in, const Has& has, Strips& strips) {
  const auto ranges = [&](size_t count) {
    std::vector<Range> all;
    while (all.size() < count) all.push_back(ReadRange(in));
    return all;
  };
  // The ranges of all dimensions stand before the first list, so they are read together and not in
  // turn with the lists.
  const std::vector<Range> space = ranges(3);
  in.U32();  // how many
  strips.values.points = ReadInRanges(in, space);
  if (has.normals) {
    const uint32_t bits = in.U8();
    in.U32();  // how many
    strips.values.normals = NormalsOf(ReadLists(in, 4, Expected::Last), bits);
  }
  if (has.texture_points) {
    const std::vector<Range> square = ranges(2);
    in.U8();  // bits
    strips.values.texture_points = ReadInRanges(in, square);
  }
  if (has.colors) strips.values.colors = ReadColorsOf8(in);
  strips.vertices = ReadIntegers(in, Expected::Strip);
}

// --- since version 9

std::vector<float> ReadPoints(Bytes& in) {
  in.U32();  // how many
  const size_t dimension = in.U8();
  std::vector<Range> ranges;
  for (int i = 0; i < 3; ++i) ranges.push_back(ReadRange(in));
  if (dimension != 3) throw Unreadable{};
  // No bits for x mean that all three dimensions are exact.
  std::vector<float> points = ranges[0].bits ? ReadInRanges(in, ranges) : ReadExact(in, 3, Expected::Last);
  in.U32();  // a sum to check by, as below
  return points;
}

std::vector<float> ReadNormals(Bytes& in) {
  in.U32();  // how many
  const size_t dimension = in.U8();
  const uint32_t bits = in.U8();
  if (dimension != 3) throw Unreadable{};
  // No bits mean exact numbers. Otherwise version 10 has one code for a normal, and earlier ones
  // have a list for each of its four parts.
  std::vector<float> normals = bits == 0                 ? ReadExact(in, 3, Expected::Nothing)
                               : in.layout().major >= 10 ? NormalsOf(ReadIntegers(in), bits)
                                                         : NormalsOf(ReadLists(in, 4, Expected::Nothing), bits);
  in.U32();
  return normals;
}

std::vector<float> ReadColors(Bytes& in) {
  in.U32();  // how many
  const size_t dimension = in.U8();
  const uint32_t bits = in.U8();
  std::vector<float> colors;
  // The dimension matters to exact colours alone; those in ranges have four parts whatever it
  // says.
  if (bits == 0) {
    colors = WithAlpha(ReadExact(in, dimension, Expected::Last), dimension);
  } else {
    const ColorRanges ranges = ReadColorRanges(in);
    colors = in.layout().major >= 10 ? InRanges(Unpacked(ReadIntegers(in), ranges), ranges)
                                     : InRanges(ReadLists(in, 4, Expected::Last), ranges);
  }
  in.U32();
  return colors;
}

std::vector<float> ReadTexturePoints(Bytes& in) {
  in.U32();  // how many
  const size_t dimension = in.U8();
  const uint32_t bits = in.U8();
  std::vector<Range> ranges;
  for (size_t i = 0; i < dimension && bits; ++i) ranges.push_back(ReadRange(in));
  std::vector<float> points = bits ? ReadInRanges(in, ranges) : ReadExact(in, dimension, Expected::Last);
  in.U32();
  // Points of any dimension are read to their end, so that the next layer is found, but just pairs
  // are given back.
  return dimension == 2 ? points : std::vector<float>();
}

}  // namespace

Strips ReadStrips(Bytes& in) {
  in.U16();  // the version
  Has has;
  has.normals = in.U8(), has.texture_points = in.U8(), has.colors = in.U8();
  const bool is_exact = in.U8() == 0;
  in.Take(3);  // bits of normals, texture points and colours
  Strips strips;
  strips.starts = ReadIntegers(in, Expected::Line);
  if (strips.starts.empty()) return strips;
  // Exact vertices need their count beforehand: it is the last of the starts, where the last strip
  // ends. A negative one becomes 0, which ReadPlainVertices refuses.
  if (!is_exact) ReadVerticesInRanges(in, has, strips);
  else ReadPlainVertices(in, static_cast<size_t>(std::max(strips.starts.back(), 0)), has, strips);
  return strips;
}

VertexValues ReadVertexValues(Bytes& in, uint64_t bindings) {
  VertexValues values;
  if (bindings & BoundPoints) values.points = ReadPoints(in);
  if (bindings & BoundNormals) values.normals = ReadNormals(in);
  if (bindings & BoundColors) values.colors = ReadColors(in);
  for (int layer = 0; layer < 8; ++layer) {
    // Each layer has four bits: for layer 1 the shift by 4 brings 0xf000 down to 0xf00. Those of
    // layer 7 are bits 36 to 39, so the bindings need 64 bits.
    if ((bindings >> (4 * layer) & BoundTexturePoints) == 0) continue;
    std::vector<float> points = ReadTexturePoints(in);
    if (layer == 0) values.texture_points = std::move(points);
  }
  return values;
}

}  // namespace kvn::kernel::jt
