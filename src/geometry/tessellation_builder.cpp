// Making meshes and polylines step by step.
#include <kvnlibs/tessellation.h>

#include <mutex>
#include <optional>
#include <unordered_map>

#include "frame/entry.h"
#include "kernel/tessellation/builder.h"
#include "kernel/tessellation/indexing.h"
#include "kernel/tessellation/wires.h"

namespace kvn {
namespace {

using namespace kernel;
using Fault = TessellationBuilder::Fault;

// A tessellation under construction.
struct Build {
  // Stays empty until BuilderOf is first called, and so for polylines and for meshes that get no
  // faces.
  std::optional<TessellationBuilder> faces;
  std::vector<Vec3> points;  // as the host gave them, until all are there and tell which origin suits them
};

// Several can be built side by side, by threads too: each has its own, which stays where it is.
class Builds {
 public:
  // Makes an empty Build at the first call for a handle. The reference outlives the lock because
  // an unordered_map does not move its elements when it grows; only removing this entry ends it.
  // The lock covers the lookup, not what the caller then does with the Build.
  Build& At(KVNEntityHandle tessellation) {
    const std::lock_guard lock(mutex_);
    return builds_[tessellation];
  }
  // Removes the entry as well, so a second call for the same handle gets an empty Build.
  Build Take(KVNEntityHandle tessellation) {
    const std::lock_guard lock(mutex_);
    const auto build = builds_.extract(tessellation);
    return build ? std::move(build.mapped()) : Build();
  }
  // An entry normally goes with Finish or Delete. This removes those whose tessellation vanished
  // without either, as their handles no longer lead to anything.
  void DropAbandoned() {
    const std::lock_guard lock(mutex_);
    std::erase_if(builds_, [](const auto& build) { return !Find(build.first); });
  }

 private:
  std::mutex mutex_;
  std::unordered_map<KVNEntityHandle, Build> builds_;
};
Builds builds;

// Replaces the points stored one by one with the full doubles kept in the Build, but only if the
// tessellation still holds just what was inserted. Otherwise it leaves the coordinates alone. The
// Build is gone in both cases, and with it the face builder.
void Finish(KVNEntityHandle handle, PointTessellation& tessellation) {
  const std::vector<Vec3> points = builds.Take(handle).points;
  // Four inserted points must have left 12 coordinates.
  if (3 * points.size() != tessellation.coordinates.size()) return;  // others have set points in the meantime
  for (uint32_t i = 0; i < points.size(); ++i) {
    const Vec3 p = points[i];
    // The tessellation holds floats, so the kept point is rounded the same way first. A double 0.1
    // differs from its float, and without rounding, untouched points would look changed. Point
    // takes an offset into the coordinates, hence 3 * i.
    if (tessellation.Point(3 * i) != Vec3{float(p.x), float(p.y), float(p.z)}) return;
  }
  // Only now are all points known together, which the choice of an origin needs.
  tessellation.SetPoints(points);
}

// Need comes before At, so a wrong handle does not leave an entry in the map. Later calls get the
// same builder back, which lets a face stay open from one call to the next.
TessellationBuilder& BuilderOf(KVNEntityHandle tessellation) {
  auto& mesh = Need<Tessellation3D>(tessellation);
  std::optional<TessellationBuilder>& faces = builds.At(tessellation).faces;
  return faces ? *faces : faces.emplace(mesh);
}

// There is no default, so a compiler that checks switches can point out a Fault added later
// without a code.
KVNResultCode CodeOf(Fault fault) {
  switch (fault) {
    case Fault::None:
      return KVN_SUCCESS;
    case Fault::Kind:
      return KVN_TESSBASE_BAD_TYPE;
    case Fault::Start:
      return KVN_TESSBASE_BAD_INIT;
    case Fault::Index:
      return KVN_TESSBASE_BAD_INDEX;
    case Fault::SamePoint:
      return KVN_TESSBASE_BAD_VERTEX;
    case Fault::Counts:
      return KVN_TESSBASE_INCONSISTENT;
  }
  return KVN_ERROR;
}

// Values beyond the count are dropped.
template <class T>
void Reserve(std::vector<T>& values, size_t count) {
  // The count is in single values, so callers multiply first: 2 points are 6 values.
  if (values.size() > count) values.resize(count);
  // reserve(0) would do nothing, so a count of 0 is taken as a request to give the memory back. By
  // then the line above has emptied the vector.
  if (count == 0) values.shrink_to_fit();
  else values.reserve(count);
}

// The host may pass null if it does not want the index.
void Answer(uint32_t* index, uint32_t value) {
  if (index) *index = value;
}

// Runs on the tessellation behind a handle.
template <class T, class F>
KVNResultCode On(KVNEntityHandle tessellation, F&& f) {
  return Enter([&] { return f(Need<T>(tessellation)); });
}

// Each point is stored twice, in the tessellation and as doubles in the Build. Finish compares the
// two by position, so both must grow together and in the same order.
template <class T>
KVNResultCode InsertPoint(KVNEntityHandle tessellation, Vec3 point, uint32_t* index) {
  return On<T>(tessellation, [&](T& object) {
    Answer(index, object.AddPoint(point));
    builds.At(tessellation).points.push_back(point);
  });
}

template <class T>
KVNResultCode Delete(KVNEntityHandle tessellation) {
  return On<T>(tessellation, [&](T& object) {
    // The Build goes first, because its face builder was made on the mesh that may be deleted
    // next.
    builds.Take(tessellation);
    if (object.IsFreeStanding()) delete &object;  // else an item or a markup has taken it in the meantime
  });
}

// Empty for a null pointer.
std::span<const uint32_t> IndexesOf(const uint32_t* indexes, uint32_t count) { return {indexes, indexes ? count : 0}; }

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNTessInitialize(KVNEntityHandle* tessellation) {
  return Enter([&] {
    Require(tessellation, KVN_INVALID_OUTPUT_NULL);
    // Done before the new tessellation is made, so that it cannot start with points left under an
    // equal handle by one that is gone.
    builds.DropAbandoned();
    *tessellation = HandleOf(Make<Tessellation3D>().Release());
  });
}

KVNResultCode KVNTessSetParameters(KVNEntityHandle tessellation, uint8_t recompute_normals, double crease_angle,
                                   uint8_t face_flag) {
  return On<Tessellation3D>(tessellation, [&](Tessellation3D& mesh) {
    // KVNTessTerminate reads this flag, so it has to be set before that call to have an effect
    // there.
    mesh.recompute_normals = recompute_normals;
    mesh.crease_angle = static_cast<float>(crease_angle);
    mesh.has_faces = face_flag;
  });
}

KVNResultCode KVNTessSetVertexCount(KVNEntityHandle tessellation, uint32_t count) {
  // Going below the number already inserted cuts points off. After 4 points, a count of 3 leaves 9
  // coordinates where Finish expects 12, so the rounded ones stay.
  return On<Tessellation3D>(tessellation, [&](Tessellation3D& mesh) { Reserve(mesh.coordinates, size_t{count} * 3); });
}

KVNResultCode KVNTessSetNormalCount(KVNEntityHandle tessellation, uint32_t count) {
  return On<Tessellation3D>(tessellation, [&](Tessellation3D& mesh) { Reserve(mesh.normals, size_t{count} * 3); });
}

// The dimension is the number of values per texture point, 2 or 3 as KVNTessInsertTexture stores
// them.
KVNResultCode KVNTessSetUVCount(KVNEntityHandle tessellation, uint32_t count, uint32_t dimension) {
  return On<Tessellation3D>(
      tessellation, [&](Tessellation3D& mesh) { Reserve(mesh.texture_coordinates, size_t{count} * dimension); });
}

KVNResultCode KVNTessSetEdgeCount(KVNEntityHandle tessellation, uint32_t count) {
  return On<Tessellation3D>(tessellation, [&](Tessellation3D& mesh) { Reserve(mesh.wire_indexes, size_t{count} * 2); });
}

KVNResultCode KVNTessInsertVertex(KVNEntityHandle tessellation, double x, double y, double z, uint32_t* index) {
  return InsertPoint<Tessellation3D>(tessellation, {x, y, z}, index);
}

KVNResultCode KVNTessInsertNormal(KVNEntityHandle tessellation, double x, double y, double z, uint32_t* index) {
  return On<Tessellation3D>(tessellation, [&](Tessellation3D& mesh) {
    const Vec3 normal = Normalized({x, y, z});
    // Any length will do as input: (0, 0, 5) is stored as (0, 0, 1). A zero vector has no
    // direction and is refused; the test is written so that NaN fails it too.
    Require(std::abs(Length(normal) - 1) < 1e-6, KVN_TESS3D_NORMALS_NOT_UNIT);
    // Taken before the insertion, this is the offset of the first value: 0 for the first normal, 3
    // for the second.
    Answer(index, static_cast<uint32_t>(mesh.normals.size()));
    mesh.normals.insert(mesh.normals.end(), {float(normal.x), float(normal.y), float(normal.z)});
  });
}

KVNResultCode KVNTessInsertTexture(KVNEntityHandle tessellation, double u, double v, double w, uint32_t* index) {
  return On<Tessellation3D>(tessellation, [&](Tessellation3D& mesh) {
    Answer(index, static_cast<uint32_t>(mesh.texture_coordinates.size()));
    mesh.texture_coordinates.insert(mesh.texture_coordinates.end(), {float(u), float(v)});
    // KVN_NO_INDEX as w means that there is no third value. The next index is thus 2 or 3 higher,
    // depending on what was stored here.
    if (w != double{KVN_NO_INDEX}) mesh.texture_coordinates.push_back(float(w));
  });
}

KVNResultCode KVNTessInsertEdge(KVNEntityHandle tessellation, uint32_t point1, uint32_t point2) {
  return On<Tessellation3D>(tessellation, [&](Tessellation3D& mesh) {
    // Points are named by their offset in the coordinates, as KVNTessInsertVertex hands them out:
    // the second is 3, the third 6.
    Require(point1 % 3 == 0 && point2 % 3 == 0, KVN_TESSBASE_BAD_INDEX);
    mesh.wire_indexes.insert(mesh.wire_indexes.end(), {point1, point2});
  });
}

KVNResultCode KVNTessFaceInitialize(KVNEntityHandle tessellation, uint16_t kind, uint16_t style, uint8_t with_colors) {
  return Enter([&] { return CodeOf(BuilderOf(tessellation).BeginFace(kind, style, with_colors)); });
}

KVNResultCode KVNTessInsertTriangle(KVNEntityHandle tessellation, uint32_t point1, uint32_t point2, uint32_t point3,
                                    uint32_t normal1, uint32_t normal2, uint32_t normal3, uint32_t texture1,
                                    uint32_t texture2, uint32_t texture3) {
  return Enter([&] {
    return CodeOf(BuilderOf(tessellation)
                      .AddTriangle({point1, point2, point3}, {normal1, normal2, normal3},
                                   {texture1, texture2, texture3}, nullptr));
  });
}

KVNResultCode KVNTessInsertTriangleVertexColor(KVNEntityHandle tessellation, uint32_t point1, uint32_t point2,
                                               uint32_t point3, uint32_t normal1, uint32_t normal2, uint32_t normal3,
                                               uint32_t texture1, uint32_t texture2, uint32_t texture3, uint8_t red1,
                                               uint8_t green1, uint8_t blue1, uint8_t red2, uint8_t green2,
                                               uint8_t blue2, uint8_t red3, uint8_t green3, uint8_t blue3) {
  return Enter([&] {
    // Three bytes for each corner, in the order of the points and without alpha.
    const uint8_t colors[] = {red1, green1, blue1, red2, green2, blue2, red3, green3, blue3};
    return CodeOf(BuilderOf(tessellation)
                      .AddTriangle({point1, point2, point3}, {normal1, normal2, normal3},
                                   {texture1, texture2, texture3}, colors));
  });
}

KVNResultCode KVNTessInsertStripe(KVNEntityHandle tessellation, const uint32_t* points, uint32_t point_count,
                                  const uint32_t* normals, uint32_t normal_count, const uint32_t* textures,
                                  uint32_t texture_count) {
  return Enter([&] {
    TessellationBuilder& builder = BuilderOf(tessellation);
    // A null pointer is accepted for points only with count 0. For normals and textures it means
    // that there are none, whatever their count says.
    Require(points || point_count == 0, KVN_TESSBASE_INCONSISTENT);
    return CodeOf(
        builder.AddStrip({points, point_count}, IndexesOf(normals, normal_count), IndexesOf(textures, texture_count)));
  });
}

KVNResultCode KVNTessFaceTerminate(KVNEntityHandle tessellation) {
  return Enter([&] { BuilderOf(tessellation).EndFace(); });
}

KVNResultCode KVNTessTerminate(KVNEntityHandle tessellation) {
  return On<Tessellation3D>(tessellation, [&](Tessellation3D& mesh) {
    // Must come before the normals, so that they are computed from the full points where Finish
    // has put them in. Unlike KVNTessBaseSet, this computes them even if the mesh already has
    // some.
    Finish(tessellation, mesh);
    if (mesh.recompute_normals) ComputeNormals(mesh);
  });
}

KVNResultCode KVNTessAbort(KVNEntityHandle tessellation) { return Delete<Tessellation3D>(tessellation); }

// --- polylines

KVNResultCode KVNTessWireInitialize(KVNEntityHandle* tessellation, bool with_colors) {
  return Enter([&] {
    Require(tessellation, KVN_INVALID_OUTPUT_NULL);
    builds.DropAbandoned();
    auto wire = Make<TessellationWire>();
    // Remembered for KVNTessWireInsertSegment, which refuses a colour on a wire started without
    // them.
    wire->takes_colors = with_colors;
    *tessellation = HandleOf(wire.Release());
  });
}

KVNResultCode KVNTessWireInsertVertex(KVNEntityHandle tessellation, double x, double y, double z, uint32_t* index) {
  return InsertPoint<TessellationWire>(tessellation, {x, y, z}, index);
}

KVNResultCode KVNTessWireInsertSegment(KVNEntityHandle tessellation, const uint32_t* points, uint32_t count,
                                       uint32_t red, uint32_t green, uint32_t blue, uint8_t closed) {
  return On<TessellationWire>(tessellation, [&](TessellationWire& wire) {
    // A single component left at KVN_NO_INDEX makes the whole segment uncoloured.
    const bool has_color = red != KVN_NO_INDEX && green != KVN_NO_INDEX && blue != KVN_NO_INDEX;
    // The limit of 255 keeps the narrowing to bytes below from changing a given colour.
    Require(!has_color || (wire.takes_colors && std::max({red, green, blue}) <= 255), KVN_TESSBASE_BAD_INIT);
    Require((points || count == 0) && count <= kPolylineSize, KVN_TESSBASE_BAD_INDEX);
    const std::span indexes(points, count);
    // The points must have been inserted before the segment. With two of them, offsets 0 and 3 are
    // valid, while 4 falls between points and 6 is past the end.
    Require(std::all_of(indexes.begin(), indexes.end(), [&](uint32_t i) { return i % 3 == 0 && wire.HasPoint(i); }),
            KVN_TESSBASE_BAD_INDEX);
    const uint8_t color[] = {uint8_t(red), uint8_t(green), uint8_t(blue)};
    AddPolyline(wire, indexes, closed, has_color ? color : nullptr);
  });
}

KVNResultCode KVNTessWireTerminate(KVNEntityHandle tessellation) {
  return On<TessellationWire>(tessellation, [&](TessellationWire& wire) { Finish(tessellation, wire); });
}

KVNResultCode KVNTessWireAbort(KVNEntityHandle tessellation) { return Delete<TessellationWire>(tessellation); }
