/*
 * Turns a Shape into the bytes of one segment and tells how many vertices its node has to state.
 * SegmentOf chooses the layout: below version 9 PutStrips writes the values of every corner in a
 * row and zips them, later PutMesh takes triangles and PutLists takes lines and points. These two
 * write first how corners are connected, then bindings and bits, and end in PutRecords, which
 * packs each property as lists of integers. Hashes are taken over the values before packing, so
 * the order in which lists are hashed is part of the format.
 */
#include "kernel/formats/jt/shape_output.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <unordered_map>

#include "base/packing.h"
#include "kernel/formats/jt/normal_code.h"
#include "kernel/formats/jt/pack_integers.h"
#include "kernel/formats/jt/strips.h"
#include "kernel/formats/jt/vertices.h"

namespace kvn::kernel::jt {
namespace {

// These counts are written by PutBits and again in front of the lists themselves, and both places
// have to agree.
constexpr int kColorBits = 8, kTextureBits = 24;
constexpr uint64_t kThreeCoordinates = 0x2, kThreeColors = 0x10, kTwoTexturePoints = 0x200;

Type TypeOf(Shape::Kind kind) {
  return kind == Shape::Triangles ? Type::TriStripSetLod
         : kind == Shape::Lines   ? Type::PolylineSetLod
                                  : Type::PointSetLod;
}

// --- version 8: all corners of all strips, one after the other

void PutStrips(Output& out, const Shape& shape, uint32_t& vertices) {
  // Corners that share a point but not a record have to count as different here, or a strip would
  // run across an edge where the normal or color changes.
  TriangleStrips strips;
  std::vector<uint32_t> records;  // of each corner
  if (shape.kind == Shape::Triangles) {
    // Strips hold together where the corners are the same in all they have.
    std::vector<uint64_t> pairs;
    // The point stands in the high half and the record in the low one: point 5 with record 7 gives
    // 0x0000000500000007.
    for (const MeshTriangle& triangle : shape.triangles)
      for (int i = 0; i < 3; ++i) pairs.push_back(uint64_t{triangle.points[i]} << 32 | triangle.records[i]);
    std::vector<uint64_t> known = pairs;
    // Sorted and without duplicates, the place of a pair in this list serves as the number of its
    // corner, which a binary search finds again.
    std::ranges::sort(known);
    known.erase(std::ranges::unique(known).begin(), known.end());
    std::vector<uint32_t> corners;
    for (const uint64_t pair : pairs)
      corners.push_back(static_cast<uint32_t>(std::ranges::lower_bound(known, pair) - known.begin()));
    strips = StripsOf(corners);
    for (uint32_t& corner : strips.corners) {
      // The record has to be read first, since the next line replaces the corner number, which is
      // the key to both, by the point.
      records.push_back(static_cast<uint32_t>(known[corner]));
      corner = static_cast<uint32_t>(known[corner] >> 32);
    }
  } else {
    strips.corners = shape.line_points;
    strips.starts.assign(shape.line_starts.begin(), shape.line_starts.end());
    // The end of the last line closes the list, so there is one start more than there are lines.
    strips.starts.push_back(static_cast<int32_t>(shape.line_points.size()));
    // Lines and points have one record for each point, so the same numbers serve for both.
    records = shape.line_points;
  }
  // Every corner of every strip counts, also where several use the same point.
  vertices = static_cast<uint32_t>(strips.corners.size());
  out.U16(1);
  out.U8(shape.HasNormals()), out.U8(shape.has_texture), out.U8(shape.has_colors);
  out.U32(0);  // no bits are left out
  PackStarts(out, strips.starts);

  constexpr double kNormalSteps = 4096;  // finer ones can't be seen, but take more room
  Output values(out.major());
  // The order within a corner is fixed: texture, color, normal, point. What the shape lacks is
  // left out, as the three flags above tell.
  for (size_t i = 0; i < strips.corners.size(); ++i) {
    const uint32_t record = records[i];
    if (shape.has_texture)
      for (const float value : shape.records[record].texture) values.Put(value);
    // Bytes become numbers from 0 to 1, such as 51 to 0.2. The fourth byte is not written.
    if (shape.has_colors)
      for (int j = 0; j < 3; ++j) values.F32(shape.records[record].color[j] / 255.);
    // With 4096 steps 0.5773 becomes 2365 / 4096. Since 4096 is a power of two, the low bits of
    // the float are zero, which zips well.
    if (shape.HasNormals())
      for (const float value : shape.normals[record]) values.F32(std::round(value * kNormalSteps) / kNormalSteps);
    for (const float value : shape.points[strips.corners[i]]) values.Put(value);
  }
  const std::string zipped = PackZlib(values.bytes());
  // The size before zipping comes first, then the zipped one.
  out.I32(static_cast<int32_t>(values.size()));
  out.I32(static_cast<int32_t>(zipped.size()));
  out.Bytes(zipped);
}

// --- later versions: lists of each coordinate

void PutHash(Output& out, const std::vector<std::vector<uint32_t>>& lists, bool is_each = false) {
  // The hash so far goes into the next call, so one number covers all lists in their order. With
  // is_each every word is hashed by a call of its own instead of a list at once.
  uint32_t hash = 0;
  for (const std::vector<uint32_t>& list : lists) {
    if (!is_each) hash = HashOf(std::span<const uint32_t>(list), hash);
    else
      for (const uint32_t& word : list) hash = HashOf(std::span(&word, 1), hash);
  }
  out.U32(hash);
}

std::span<const int32_t> Signed(const std::vector<uint32_t>& words) {
  // This is a view and no copy, so the words have to outlive it. Reading unsigned numbers as
  // signed ones of the same size is allowed by the aliasing rules.
  return {reinterpret_cast<const int32_t*>(words.data()), words.size()};
}

// The points as they are, without loss. Version 9 has exponents, with the sign, apart from the rest.
void PutPoints(Output& out, const std::vector<Float3>& points) {
  std::vector<std::vector<uint32_t>> lists(3);
  std::array<float, 3> min{}, max{};
  for (size_t axis = 0; axis < 3; ++axis) {
    lists[axis].reserve(points.size());
    for (const Float3& point : points) lists[axis].push_back(std::bit_cast<uint32_t>(point[axis]));
    for (size_t i = 0; i < points.size(); ++i) {
      // The first point sets both ends, as starting from 0 would widen the range of points that
      // are all on one side of it. Without points both stay 0.
      min[axis] = i ? std::min(min[axis], points[i][axis]) : points[i][axis];
      max[axis] = i ? std::max(max[axis], points[i][axis]) : points[i][axis];
    }
  }
  out.I32(static_cast<int32_t>(points.size()));
  out.U8(3);
  for (size_t axis = 0; axis < 3; ++axis) out.Put(min[axis]), out.Put(max[axis]), out.U8(0);
  for (const std::vector<uint32_t>& list : lists) {
    if (out.major() >= 10) {
      PackDifferences(out, Signed(list));
      continue;
    }
    std::vector<int32_t> high, low;
    // The upper 9 bits are sign and exponent, the lower 23 the fraction: -1.5 is 0xBFC00000 and
    // gives 383 and 0x400000.
    for (const uint32_t word : list) high.push_back(static_cast<int32_t>(word >> 23)), low.push_back(word & 0x7fffff);
    PackDifferences(out, high), PackDifferences(out, low);
  }
  // The hash is over the whole words, even where version 9 has packed them in two parts.
  PutHash(out, lists, out.major() < 10);
}

void PutNormals(Output& out, const std::vector<const Shape::Record*>& records) {
  out.I32(static_cast<int32_t>(records.size()));
  out.U8(3), out.U8(kNormalBits);
  // Version 10 and later pack the code of a normal as one number, version 9 packs its four pieces
  // as lists of their own.
  std::vector<std::vector<uint32_t>> lists(out.major() >= 10 ? 1 : 4);
  for (const Shape::Record* record : records) {
    if (out.major() >= 10) {
      lists[0].push_back(record->normal);
      continue;
    }
    const NormalPieces pieces = PiecesOf(record->normal);
    // The order of the pieces here is the order of the lists in the file.
    const std::array all{pieces.order, pieces.signs, pieces.across, pieces.along};
    for (size_t i = 0; i < 4; ++i) lists[i].push_back(static_cast<uint32_t>(all[i]));
  }
  for (const std::vector<uint32_t>& list : lists) PackIntegers(out, Signed(list));
  PutHash(out, lists);
}

// Numbers between two others in steps.
struct Steps {
  float min, max;
  int bits;

  void Put(Output& out) const { out.Put(min), out.Put(max), out.U8(static_cast<uint8_t>(bits)); }
  // Rounds to the nearest step: from 0 to 1 in 8 bits, 0.5 gives 0.5 * 255 + 0.5 = 128. The clamp
  // is needed at the upper end, where 1 gives 255.5 and has to stay 255. An empty range gives 0
  // and so avoids a division by zero.
  uint32_t Of(double value) const {
    const double most = std::ldexp(1., bits) - 1, range = double{max} - min;
    return range > 0 ? static_cast<uint32_t>(std::clamp((value - min) / range * most + 0.5, 0., most)) : 0;
  }
};

void PutColors(Output& out, const std::vector<const Shape::Record*>& records) {
  out.I32(static_cast<int32_t>(records.size()));
  out.U8(3), out.U8(kColorBits);
  out.U8(0);  // red, green and blue
  // Each of the four channels goes from 0 to 1 in 255 steps, so the bytes of a color are already
  // the step numbers and need no conversion.
  for (int i = 0; i < 4; ++i) Steps{0, 1, kColorBits}.Put(out);
  std::vector<std::vector<uint32_t>> lists(out.major() >= 10 ? 1 : 4);
  for (const Shape::Record* record : records) {
    const auto& [red, green, blue, alpha] = record->color;
    // One word holds all four channels, red highest: 255, 128, 0 gives 0xFF8000FF. The last byte
    // is always 255, whatever the record has.
    if (out.major() >= 10) lists[0].push_back(uint32_t{red} << 24 | green << 16 | blue << 8 | 255);
    else
      for (size_t i = 0; i < 4; ++i) lists[i].push_back(i < 3 ? record->color[i] : 255);
  }
  for (const std::vector<uint32_t>& list : lists)
    if (out.major() >= 10) PackIntegers(out, Signed(list));
    else PackDifferences(out, Signed(list));
  PutHash(out, lists);
}

void PutTexturePoints(Output& out, const std::vector<const Shape::Record*>& records) {
  out.I32(static_cast<int32_t>(records.size()));
  out.U8(2), out.U8(kTextureBits);
  std::vector<std::vector<uint32_t>> lists(2);
  for (size_t i = 0; i < 2; ++i) {
    // The range grows from the first record, so there has to be at least one.
    Steps steps{records[0]->texture[i], records[0]->texture[i], kTextureBits};
    for (const Shape::Record* record : records)
      steps.min = std::min(steps.min, record->texture[i]), steps.max = std::max(steps.max, record->texture[i]);
    // The range goes out before the lists, because a step means nothing without it: from 0 to 2
    // the value 1 becomes step 8388608 of 16777215.
    steps.Put(out);
    for (const Shape::Record* record : records) lists[i].push_back(steps.Of(record->texture[i]));
  }
  for (const std::vector<uint32_t>& list : lists) PackDifferences(out, Signed(list));
  PutHash(out, lists);
}

// Points come as a list of their own, since a mesh can have more records than points. The order of
// the four parts is fixed, and each begins with its own count.
void PutRecords(Output& out, const Shape& shape, const std::vector<Float3>& points,
                const std::vector<const Shape::Record*>& records) {
  PutPoints(out, points);
  if (shape.HasNormals()) PutNormals(out, records);
  if (shape.has_colors) PutColors(out, records);
  if (shape.has_texture) PutTexturePoints(out, records);
}

// Readers look for places in the ring around a point or a hole, again and again, and count them in 16 bits: meshes with
// very long rings become several that lie side by side.
PackedMesh PackWithShortRings(const std::vector<MeshTriangle>& triangles) {
  constexpr int32_t kLongest = 10'000;
  constexpr size_t kPiece = 4096;
  PackedMesh mesh = PackMesh(triangles);
  const auto has_long = [](const std::vector<int32_t>& sizes) {
    return std::ranges::any_of(sizes, [](int32_t size) { return size > kLongest; });
  };
  if (!has_long(mesh.sizes) && std::ranges::none_of(mesh.degrees, has_long)) return mesh;
  // Points get new numbers in each run of 4096 triangles. No number is then shared between runs,
  // so a ring around a point can't take in more triangles than one run has.
  std::vector<MeshTriangle> pieces = triangles;
  std::vector<uint32_t> points;  // as they were, by their new numbers
  std::unordered_map<uint32_t, uint32_t> of_piece;
  for (size_t i = 0; i < pieces.size(); ++i) {
    // Only the map is cleared; the list of points goes on, so numbers of different pieces never
    // meet. A point used in two pieces has two numbers, and both lead back to it.
    if (i % kPiece == 0) of_piece.clear();
    for (uint32_t& point : pieces[i].points) {
      // The size before the insertion is the place where the next line puts the point, so number
      // and place agree.
      const auto [known, is_new] = of_piece.try_emplace(point, static_cast<uint32_t>(points.size()));
      if (is_new) points.push_back(point);
      point = known->second;
    }
  }
  mesh = PackMesh(pieces);
  // The caller looks points up in the shape, so the new numbers have to be turned back into the
  // old ones. Records were never renumbered.
  for (uint32_t& point : mesh.points) point = points[point];
  return mesh;
}

void PutMesh(Output& out, const Shape& shape, uint32_t& vertices) {
  const PackedMesh mesh = PackWithShortRings(shape.triangles);
  // One hash runs through all the lists below in the order they are written, so moving a list
  // changes it.
  uint32_t hash = 0;
  const auto put = [&](const auto& list) {
    PackIntegers(out, list);
    hash = HashOf(std::span<const int32_t>(list), hash);
  };
  const auto put_differences = [&](const std::vector<int32_t>& list) {
    PackDifferences(out, list);
    hash = HashOf(std::span<const int32_t>(list), hash);
  };
  for (const std::vector<int32_t>& degrees : mesh.degrees) put(degrees);
  put(mesh.sizes), put(mesh.faces);
  // Flags are widened to 32 bits for packing, but the hash takes them as the 16-bit numbers they
  // are.
  PackDifferences(out, std::vector<int32_t>(mesh.flags.begin(), mesh.flags.end()));
  hash = HashOf(std::span<const uint16_t>(mesh.flags), hash);
  // The masks of the last kind are too long for one number.
  const int low_bits = out.major() >= 10 ? 32 : 30;
  // Takes low_bits bits of each mask, beginning at the given one. With 30 bits the results are
  // never negative.
  const auto piece = [&](const std::vector<uint64_t>& masks, int from) {
    std::vector<int32_t> result;
    for (const uint64_t mask : masks)
      result.push_back(static_cast<int32_t>(mask >> from & ((uint64_t{1} << low_bits) - 1)));
    return result;
  };
  for (const std::vector<uint64_t>& masks : mesh.masks) put(piece(masks, 0));
  // Only the last kind has its upper bits written: one more list of 32 bits in version 10, or two
  // in version 9, which begin at bits 30 and 60. Bit 35 is thus bit 3 of the second list in
  // version 10 and bit 5 in version 9.
  for (int from = low_bits; from < 64; from += low_bits) put(piece(mesh.masks.back(), from));
  out.I32(static_cast<int32_t>(mesh.long_masks.size()));
  for (const uint32_t mask : mesh.long_masks) out.U32(mask);
  hash = HashOf(std::span<const uint32_t>(mesh.long_masks), hash);
  put_differences(mesh.met_points), put(mesh.met_places);
  out.U32(hash);

  std::vector<Float3> points;
  std::vector<const Shape::Record*> records;
  // Points and records go out in the order of the packed mesh, not in that of the shape. A point
  // that was split into pieces is written once for each of its numbers.
  for (const uint32_t point : mesh.points) points.push_back(shape.points[point]);
  for (const uint32_t record : mesh.records) records.push_back(&shape.records[record]);
  out.U64(BindingsOf(shape));
  PutBits(out, shape);
  out.I32(static_cast<int32_t>(points.size())), out.I32(static_cast<int32_t>(records.size()));
  PutRecords(out, shape, points, records);
  // The node counts records, not points, as a point can have several.
  vertices = static_cast<uint32_t>(records.size());
}

void PutLists(Output& out, const Shape& shape, uint32_t& vertices) {
  const bool is_new = out.major() >= 10, has_groups = is_new || shape.kind == Shape::Lines;
  std::vector<int32_t> starts(shape.line_starts.begin(), shape.line_starts.end());
  // Counted before the end is added: starts 0 and 3 with 5 points are 2 lines, but the list
  // becomes 0, 3, 5.
  const auto lines = static_cast<int32_t>(starts.size()), size = static_cast<int32_t>(shape.line_points.size());
  starts.push_back(size);
  // A single group goes from the first line to the last.
  const std::vector<int32_t> groups{0, lines}, places(shape.line_points.begin(), shape.line_points.end());
  if (has_groups) out.I32(1);
  out.I32(lines), out.I32(size);
  uint32_t hash = 0;
  const auto put = [&](const std::vector<int32_t>& list) {
    if (is_new) PackDifferences(out, list);
    else PackIntegers(out, list);
    hash = HashOf(std::span<const int32_t>(list), hash);
  };
  if (has_groups) put(groups);
  put(starts), put(places);
  out.U32(hash);

  out.U64(BindingsOf(shape));
  PutBits(out, shape);
  const auto count = static_cast<int32_t>(shape.points.size());
  out.I32(count);
  if (!is_new) out.I32(count);
  // Each point has exactly one record, so shape.records has to be as long as shape.points and in
  // the same order.
  const std::vector<int32_t> one_each(shape.points.size(), 1);  // record
  PackIntegers(out, one_each);
  out.U32(HashOf(std::span<const int32_t>(one_each)));
  std::vector<const Shape::Record*> records;
  for (const Shape::Record& record : shape.records) records.push_back(&record);
  PutRecords(out, shape, shape.points, records);
  vertices = static_cast<uint32_t>(count);
}

}  // namespace

// The order is points, normals, texture, colors. A property that the shape lacks has 0 bits.
void PutBits(Output& out, const Shape& shape) {
  out.U8(0);  // points keep all
  out.U8(shape.HasNormals() ? kNormalBits : 0);
  out.U8(shape.has_texture ? kTextureBits : 0), out.U8(shape.has_colors ? kColorBits : 0);
}

// Each property has bits of its own: three coordinates with colors and texture but no normals give
// 0x2 | 0x10 | 0x200 = 0x212.
uint64_t BindingsOf(const Shape& shape) {
  return kThreeCoordinates | (shape.HasNormals() ? uint64_t{BoundNormals} : 0) | (shape.has_colors ? kThreeColors : 0) |
         (shape.has_texture ? kTwoTexturePoints : 0);
}

ShapeSegment SegmentOf(const Shape& shape, int major) {
  ShapeSegment result;
  const bool is_mesh = shape.kind == Shape::Triangles;
  Output content(major);
  if (major < 9) {
    content.U16(1);
    // Each flag has a byte of its own; a shape with all three gives 0x00010101.
    content.U32(shape.HasNormals() | shape.has_texture << 8 | shape.has_colors << 16);
    content.U32(0);
    content.U16(1);
    PutStrips(content, shape, result.vertices);
  } else {
    constexpr int kWithBindingsAgain = 2;
    const uint64_t bindings = BindingsOf(shape);
    content.Version(1), content.Version(1);
    content.U64(bindings);
    // The inner part is built apart, because version 10 and later state its size in front of it.
    Output inner(major);
    inner.Version(major == 9 ? kWithBindingsAgain : 1);
    inner.I32(1);
    inner.Version(major == 9 ? kWithBindingsAgain : 1);
    if (is_mesh) PutMesh(inner, shape, result.vertices);
    else PutLists(inner, shape, result.vertices);
    if (major >= 10) {
      constexpr int kHeadSize = 21;
      // The head that is counted along is a Guid of 16 bytes, a byte and a 4-byte number, 21 in
      // all. The size itself is not part of it.
      content.I32(static_cast<int32_t>(inner.size() + kHeadSize));
      content.Put(is_mesh ? kInnerMesh : kInnerLists);
      content.U8(kOtherObject), content.I32(1);
      content.Bytes(inner.bytes());
    } else {
      content.Bytes(inner.bytes());
      // Version 9 has no inner head, but repeats the bindings behind the content.
      content.U16(1), content.U64(bindings);
    }
    content.Version(1);
  }
  Output out(major);
  const Guid type = shape.kind == Shape::Points ? PointSetLodGuid() : GuidOf(TypeOf(shape.kind));
  // Other systems write 0 too, and a reader takes the number for a length.
  PutElement(out, type, kDetailObject, 0, content.bytes());
  PutEnd(out);
  if (major >= 9) PutNoProperties(out);
  result.content = out.Take();
  return result;
}

}  // namespace kvn::kernel::jt
