// Reading tessellations and making them at once.
#include <kvnlibs/tessellation.h>

#include <cmath>

#include "frame/fields.h"
#include "kernel/graphics/tables.h"
#include "kernel/tessellation/indexing.h"
#include "kernel/tessellation/wires.h"

namespace kvn {

// Each kAllocated tuple names the pointers that the getters below fill through CopyArray,
// AllocateArray or kMesh. A pointer newly filled by a getter belongs in its tuple as well.
template <>
inline constexpr std::tuple kAllocated<KVNTessBaseData>{&KVNTessBaseData::m_pdCoords};
template <>
inline constexpr std::tuple kAllocated<KVNTessFaceData>{
    &KVNTessFaceData::m_puiStyleIndexes, &KVNTessFaceData::m_puiSizesWires, &KVNTessFaceData::m_puiSizesTriangulated,
    &KVNTessFaceData::m_pucRGBAVertices};
// A face record has arrays of its own, so the face list is given with its count as Elements and
// not as a plain pointer. What hangs on each face stands in the tuple above.
template <>
inline constexpr std::tuple kAllocated<KVNTess3DData>{
    &KVNTess3DData::m_pdNormals, &KVNTess3DData::m_puiWireIndexes, &KVNTess3DData::m_puiTriangulatedIndexes,
    &KVNTess3DData::m_pdTextureCoords, Elements{&KVNTess3DData::m_uiFaceTessSize, &KVNTess3DData::m_psFaceTessData}};
template <>
inline constexpr std::tuple kAllocated<KVNTess3DWireData>{&KVNTess3DWireData::m_puiWireIndexes,
                                                          &KVNTess3DWireData::m_pucRGBAVertices};

namespace {

using namespace kernel;

// --- points

void CheckPoints(const Tessellation* tessellation, const KVNTessBaseData& data) {
  // A markup may come with a null pointer or with a size that is no multiple of 3. For the others
  // a null pointer is refused even when the size is 0.
  const bool may_be_without = Is<TessellationMarkup>(tessellation);
  Require(data.m_pdCoords || may_be_without, KVN_TESSBASE_POINTS_INCONSISTENT_DATA);
  Require(data.m_uiCoordSize % 3 == 0 || may_be_without, KVN_TESSBASE_POINTS_BAD_SIZE);
}

// Both public setters end here. The checks come before the first change, so data they refuse leave
// the tessellation as it was.
KVNResultCode SetPoints(KVNEntityHandle handle, const KVNTessBaseData* data, bool merge) {
  return Enter([&] {
    CheckData(data);
    auto& tessellation = Need<Tessellation>(handle, KVN_TESSBASE_INCONSISTENT);
    CheckPoints(&tessellation, *data);
    // With a null pointer the size is ignored, which lets a markup without points through as an
    // empty span.
    const std::span points(data->m_pdCoords, data->m_pdCoords ? data->m_uiCoordSize : 0);
    tessellation.is_calculated = data->m_bStateFlag;
    auto* const mesh = As<Tessellation3D>(&tessellation);
    // Wire indexes are offsets into the coordinates, so a mesh that has them takes its points as
    // given. Polylines and markups do so too, whatever merge says.
    if (merge && mesh && mesh->wire_indexes.empty()) SetMergedPoints(*mesh, points);
    else tessellation.SetCoordinates(points);
    // MeshFrom accepts a mesh without normals if they are to be recomputed, but has no points to
    // compute them from. This is the first moment when both are there, so it must follow the
    // setting of the points. Normals that the host gave are kept.
    if (mesh && mesh->recompute_normals && mesh->normals.empty()) ComputeNormals(*mesh);
  });
}

// --- colours

void GetColors(const VertexColors& colors, uint8_t& has_alpha, uint8_t*& bytes, uint32_t& size) {
  has_alpha = colors.has_alpha;
  CopyArray(colors.bytes, bytes, size);
}

// The count is the number of colours expected, and the bytes must match it exactly: 6 colours take
// 18 bytes, or 24 with alpha. Size 0 means no colours and passes for any count, even with a null
// pointer.
VertexColors ColorsFrom(bool has_alpha, const uint8_t* bytes, uint32_t size, size_t count) {
  VertexColors colors{has_alpha, {}};
  if (size == 0) return colors;
  Require(bytes && size == count * colors.BytesEach(), KVN_TESSFACE_RGBAVERTICESSIZE_INCONSISTENT_DATA);
  colors.bytes.assign(bytes, bytes + size);
  return colors;
}

// --- faces

void GetFace(const TessellationFace& face, KVNTessFaceData& data) {
  // GetMesh allocates the face records itself, so the host had no chance to fill in their size.
  data.m_usDataSize = sizeof data;
  CopyArray(face.styles, data.m_puiStyleIndexes, data.m_uiStyleIndexesSize);
  data.m_uiStartWire = face.wire_start;
  CopyArray(face.wire_sizes, data.m_puiSizesWires, data.m_uiSizesWiresSize);
  data.m_usUsedEntitiesFlags = face.triangle_kinds;
  data.m_uiStartTriangulated = face.triangulated_start;
  CopyArray(face.triangulated_sizes, data.m_puiSizesTriangulated, data.m_uiSizesTriangulatedSize);
  GetColors(face.colors, data.m_bIsRGBA, data.m_pucRGBAVertices, data.m_uiRGBAVerticesSize);
  data.m_uiTextureCount = face.texture_count;
  data.m_usBehaviour = face.behaviour;
}

// Reads the index arrays of the mesh, which must therefore be filled before the first face is
// made. All offsets and sizes are checked against them before the face is put together.
TessellationFace FaceFrom(const KVNTessFaceData& data, const Tessellation3D& mesh) {
  const std::span<const uint32_t> words = mesh.triangulated_indexes;
  Require(data.m_puiSizesTriangulated, KVN_TESSFACE_TRIANGULATED_INCONSISTENT_DATA);
  const std::span sizes(data.m_puiSizesTriangulated, data.m_uiSizesTriangulatedSize);
  // Even a face without triangles needs an entry here, such as a single 0.
  Require(!sizes.empty(), KVN_TESSFACE_TRIANGULATED_INCONSISTENT_EMPTY);
  // A face without triangles may stand at the end: the builder makes such a one for edges.
  const bool has_triangles = std::any_of(sizes.begin(), sizes.end(), [](uint32_t size) { return size > 0; });
  const size_t start = data.m_uiStartTriangulated;
  // Keeps the subspan below within the array. With 18 words, start 17 passes, start 18 passes only
  // if all sizes are 0, and 19 never does.
  Require(start < words.size() || (start == words.size() && !has_triangles),
          KVN_TESSFACE_STARTTRIANGULATED_INCONSISTENT_DATA);
  // Start 0 is let through even when the mesh has no wires at all; another start must lie inside
  // the array.
  Require(data.m_uiStartWire == 0 || data.m_uiStartWire < mesh.wire_indexes.size(),
          KVN_TESSFACE_STARTWIRE_INCONSISTENT_DATA);
  Require(data.m_usUsedEntitiesFlags & kAnyTriangleKind, KVN_TESSFACE_USEDENTITIES_BAD_TYPE);
  // Walks the sizes by the kinds in the flags and gives the numbers of groups and corners, against
  // which styles and colours are measured below.
  const auto counts = CountsOf({data.m_usUsedEntitiesFlags, sizes, words.subspan(start)});
  Require(counts.has_value(), KVN_TESSFACE_TRIANGULATED_INCONSISTENT_DATA);
  const auto styles = ArrayOf(data.m_puiStyleIndexes, data.m_uiStyleIndexesSize);
  // For a face of 5 groups, 0, 1 or 5 styles pass, while 2 do not.
  Require(styles.size() < 2 || styles.size() == counts->groups, KVN_TESSFACE_STYLEINDEXESSIZE_INCONSISTENT_DATA);
  const auto wire_sizes = ArrayOf(data.m_puiSizesWires, data.m_uiSizesWiresSize);

  TessellationFace face;
  face.triangle_kinds = data.m_usUsedEntitiesFlags;
  face.texture_count = static_cast<uint16_t>(data.m_uiTextureCount);
  face.triangulated_start = data.m_uiStartTriangulated;
  face.triangulated_sizes.assign(sizes.begin(), sizes.end());
  face.styles.assign(styles.begin(), styles.end());
  for (const uint32_t style : styles) kernel::Tables().styles.Use(style);
  face.wire_sizes.assign(wire_sizes.begin(), wire_sizes.end());
  face.wire_start = data.m_uiStartWire;
  // Colours go by corner and not by point, so a point used by two triangles can have a different
  // colour in each.
  face.colors = ColorsFrom(data.m_bIsRGBA, data.m_pucRGBAVertices, data.m_uiRGBAVerticesSize, counts->corners);
  face.behaviour = data.m_usBehaviour;
  return face;
}

// --- whole tessellations

constexpr Record kMesh{
    Values{&KVNTess3DData::m_uiNormalSize, &KVNTess3DData::m_pdNormals, &Tessellation3D::normals},
    Values{&KVNTess3DData::m_uiWireIndexSize, &KVNTess3DData::m_puiWireIndexes, &Tessellation3D::wire_indexes},
    Values{&KVNTess3DData::m_uiTriangulatedIndexSize, &KVNTess3DData::m_puiTriangulatedIndexes,
           &Tessellation3D::triangulated_indexes},
    Values{&KVNTess3DData::m_uiTextureCoordSize, &KVNTess3DData::m_pdTextureCoords,
           &Tessellation3D::texture_coordinates},
    Value{&KVNTess3DData::m_bFaceFlag, &Tessellation3D::has_faces},
    Value{&KVNTess3DData::m_bRecomputeNormals, &Tessellation3D::recompute_normals},
    Value{&KVNTess3DData::m_bExtraFlag, &Tessellation3D::has_loops}};

void GetMesh(const Tessellation3D& mesh, KVNTess3DData& data) {
  // The same kMesh copies out here and in through Put in MeshFrom, so a member added to it goes
  // both ways. Faces are left out of it because GetFace and FaceFrom have to handle their inner
  // arrays.
  kMesh(mesh, data);
  data.m_psFaceTessData = AllocateArray<KVNTessFaceData>(mesh.faces.size());
  data.m_uiFaceTessSize = static_cast<uint32_t>(mesh.faces.size());
  for (size_t i = 0; i < mesh.faces.size(); ++i) GetFace(mesh.faces[i], data.m_psFaceTessData[i]);
}

// The mesh returned has no points yet: the host sets them afterwards through KVNTessBaseSet or
// KVNTessBaseSetNoHash.
Ref<Tessellation3D> MeshFrom(const KVNTess3DData& data) {
  Require(data.m_pdNormals || data.m_bRecomputeNormals, KVN_TESS3D_NORMALS_INCONSISTENT_DATA);
  Require(data.m_uiNormalSize % 3 == 0, KVN_TESS3D_NORMALS_BAD_SIZE);
  // The face array must be given even when its count is 0.
  Require(data.m_psFaceTessData, KVN_TESS3D_FACE_INCONSISTENT_DATA);
  const auto normals = ArrayOf(data.m_pdNormals, data.m_uiNormalSize);
  // Looks for NaN alone; the length of the normals is not measured.
  Require(std::none_of(normals.begin(), normals.end(), [](double value) { return std::isnan(value); }),
          KVN_TESS3D_NORMALS_NOT_UNIT);
  auto mesh = Make<Tessellation3D>();
  // Must come before the faces. FaceFrom would otherwise see empty index arrays and refuse each
  // face that has triangles.
  kMesh.Put(data, *mesh);
  mesh->faces.reserve(data.m_uiFaceTessSize);
  for (const KVNTessFaceData& face : ArrayOf(data.m_psFaceTessData, data.m_uiFaceTessSize))
    mesh->faces.push_back(FaceFrom(face, *mesh));
  return mesh;
}

void GetWire(const TessellationWire& wire, KVNTess3DWireData& data) {
  CopyArray(wire.wire_indexes, data.m_puiWireIndexes, data.m_uiWireIndexSize);
  data.m_bIsSegmentColor = wire.has_segment_colors;
  GetColors(wire.colors, data.m_bIsRGBA, data.m_pucRGBAVertices, data.m_uiRGBAVerticesSize);
}

Ref<TessellationWire> WireFrom(const KVNTess3DWireData& data) {
  const auto indexes = ArrayOf(data.m_puiWireIndexes, data.m_uiWireIndexSize);
  // One polyline through all points has as many colours as points, and these come later.
  size_t colors = indexes.empty() ? data.m_uiRGBAVerticesSize / (data.m_bIsRGBA ? 4 : 3) : 0;
  // With indexes, the expected number is the sum over the polylines, and the segment flag has a
  // say in what each one adds.
  ForEachPolyline(indexes, 0, data.m_bIsSegmentColor, [&](const Polyline& line) { colors += line.color_count; });
  auto wire = Make<TessellationWire>();
  wire->has_segment_colors = data.m_bIsSegmentColor;
  // Without indexes this only asks for whole colours. 12 bytes without alpha make 4 colours and
  // pass; 13 also make 4, but 4 times 3 is not 13, so they are refused.
  wire->colors = ColorsFrom(data.m_bIsRGBA, data.m_pucRGBAVertices, data.m_uiRGBAVerticesSize, colors);
  wire->wire_indexes.assign(indexes.begin(), indexes.end());
  return wire;
}

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNTessBaseGet(KVNEntityHandle tessellation, KVNTessBaseData* data) {
  return Get<Tessellation>(tessellation, data, [](const Tessellation& tessellation, KVNTessBaseData& data) {
    data.m_bStateFlag = tessellation.is_calculated;
    // The count is in single values, not points: 4 points give 12 doubles.
    data.m_pdCoords = AllocateArray<double>(tessellation.CoordinateCount());
    data.m_uiCoordSize = static_cast<uint32_t>(tessellation.CoordinateCount());
    tessellation.CopyCoordinates(data.m_pdCoords);
  });
}

KVNResultCode KVNTessBaseSet(KVNEntityHandle tessellation, const KVNTessBaseData* data) {
  return SetPoints(tessellation, data, true);
}

// Goes past SetMergedPoints even for a mesh without wires, so the points are stored through
// SetCoordinates.
KVNResultCode KVNTessBaseSetNoHash(KVNEntityHandle tessellation, const KVNTessBaseData* data) {
  return SetPoints(tessellation, data, false);
}

KVNResultCode KVNTess3DGet(KVNEntityHandle tessellation, KVNTess3DData* data) {
  return Get<Tessellation3D>(tessellation, data, GetMesh);
}

KVNResultCode KVNTess3DCreate(const KVNTess3DData* data, KVNEntityHandle* tessellation) {
  return Create(data, tessellation, MeshFrom);
}

KVNResultCode KVNTess3DWireGet(KVNEntityHandle tessellation, KVNTess3DWireData* data) {
  return Get<TessellationWire>(tessellation, data, GetWire);
}

KVNResultCode KVNTess3DWireCreate(const KVNTess3DWireData* data, KVNEntityHandle* tessellation) {
  return Create(data, tessellation, WireFrom);
}

// No size is passed, so the host must know it: 3 bytes for each corner of the face, or 4 with
// alpha. A face of one plain triangle reads 9 or 12 bytes.
KVNResultCode SetColorPerVertexOnFace(KVNEntityHandle tessellation, uint32_t face, uint8_t alpha,
                                      const uint8_t* colors) {
  return Enter([&] {
    auto& mesh = Need<Tessellation3D>(tessellation);
    Require(face < mesh.faces.size(), KVN_TESS3D_FACE_INCONSISTENT_DATA);
    Require(colors, KVN_TESSFACE_RGBAVERTICESSIZE_INCONSISTENT_DATA);
    const auto counts = CountsOf(TriangleGroups::Of(mesh, mesh.faces[face]));
    Require(counts.has_value(), KVN_TESSFACE_TRIANGULATED_INCONSISTENT_DATA);
    // Filled apart and moved in last, so the face keeps its old colours if something fails on the
    // way.
    VertexColors given{alpha != 0, {}};
    given.bytes.assign(colors, colors + size_t{counts->corners} * given.BytesEach());
    mesh.faces[face].colors = std::move(given);
  });
}
