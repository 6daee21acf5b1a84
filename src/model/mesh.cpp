#include "model/mesh.h"

#include "frame/convert.h"
#include "kernel/tessellation/flat_mesh.h"

namespace kvn {

template <>
inline constexpr std::tuple kAllocated<KVNMeshData>{&KVNMeshData::m_pdCoords,
                                                    &KVNMeshData::m_pdNormals,
                                                    &KVNMeshData::m_pdTextureCoords,
                                                    &KVNMeshData::m_puiFaceCounts,
                                                    &KVNMeshData::m_puiFaceTextureCounts,
                                                    &KVNMeshData::m_puiIndexes,
                                                    &KVNMeshData::m_puiTextureIndexes,
                                                    &KVNMeshData::m_puiFaceStyleIndexes};

namespace {

using namespace kernel;

constexpr uint32_t kWholeMeshHasNoStyle = 0xffffffff;

template <class Number, class Transform>
double* Transformed(const std::vector<Number>& values, uint32_t& size, Transform&& transform) {
  double* const array = AllocateArray<double>(values.size());
  for (size_t i = 0; i + 2 < values.size(); i += 3) {
    const Vec3 v = transform(Vec3{values[i], values[i + 1], values[i + 2]});
    array[i] = v.x, array[i + 1] = v.y, array[i + 2] = v.z;
  }
  size = static_cast<uint32_t>(values.size());
  return array;
}

// Triangles that a mirror has turned inside out look outwards again.
void Turn(std::vector<uint32_t>& indexes) {
  for (size_t i = 0; i + 2 < indexes.size(); i += 3) std::swap(indexes[i + 1], indexes[i + 2]);
}

void FillMesh(FlatMesh& mesh, const Matrix4x4& placement, uint16_t item_style, KVNMeshData& data) {
  if (placement.Determinant() < 0) Turn(mesh.indexes), Turn(mesh.texture_indexes);
  data.m_pdCoords = Transformed(mesh.points, data.m_uiCoordSize, [&](Vec3 p) { return placement.TransformPoint(p); });
  data.m_pdNormals =
      Transformed(mesh.normals, data.m_uiNormalSize, [&](Vec3 n) { return placement.TransformNormal(n); });
  CopyArray(mesh.face_sizes, data.m_puiFaceCounts, data.m_uiFacesSize);
  uint32_t size;
  CopyArray(mesh.indexes, data.m_puiIndexes, size);
  if (!mesh.texture_coordinates.empty()) {
    CopyArray(mesh.texture_coordinates, data.m_pdTextureCoords, data.m_uiTextureCoordSize);
    CopyArray(mesh.face_texture_sizes, data.m_puiFaceTextureCounts, size);
    CopyArray(mesh.texture_indexes, data.m_puiTextureIndexes, size);
  }
  data.m_uiStyleIndex = item_style == Graphics::kNone ? kWholeMeshHasNoStyle : item_style;
  if (mesh.face_styles.empty()) return;
  data.m_uiStyleIndex = Graphics::kNone;
  for (uint16_t& style : mesh.face_styles)
    if (style == Graphics::kNone) style = item_style;
  CopyArray(mesh.face_styles, data.m_puiFaceStyleIndexes, size);
}

}  // namespace

void GetMesh(RepresentationItem& item, const Matrix4x4& placement, KVNMeshData& data) {
  const bool has_mesh = Is<BrepModel>(&item) || Is<PlaneItem>(&item) || Is<PolyBrepModel>(&item);
  Require(has_mesh, KVN_INVALID_ENTITY_TYPE);
  Tessellation* const tessellation = item.tessellation();
  Require(tessellation, KVN_MESH_NO_FACES);
  const auto* const mesh = As<Tessellation3D>(tessellation);
  Require(mesh, KVN_INVALID_ENTITY_TYPE);
  Require(!mesh->coordinates.empty(), KVN_MESH_NO_POINTS);
  Require(!mesh->faces.empty(), KVN_MESH_NO_FACES);
  std::optional<FlatMesh> flat = Flatten(*mesh);
  Require(flat.has_value(), KVN_ERROR);

  const CoordinateSystem* const system = item.coordinate_system();
  const Matrix4x4 own = system && system->transformation ? system->transformation->ToMatrix() : Matrix4x4();
  const uint16_t style = item.graphics() ? item.graphics()->style : Graphics::kNone;
  Reset(data);
  try {
    FillMesh(*flat, own * placement, style, data);
  } catch (...) {
    ReleaseMesh(data);
    throw;
  }
}

void ReleaseMesh(KVNMeshData& data) {
  Release(data);
  data.m_uiCoordSize = data.m_uiNormalSize = data.m_uiTextureCoordSize = data.m_uiFacesSize = 0;
  data.m_uiStyleIndex = Graphics::kNone;
}

}  // namespace kvn

using namespace kvn;

KVNResultCode KVNRiComputeMesh(KVNEntityHandle item, const double* placement, KVNMeshData* data,
                               const KVNMeshOptionsData* options) {
  return Enter([&] {
    Require(data, KVN_INVALID_ENTITY_NULL);
    Require(SizesMatch(*data), KVN_INVALID_DATA_STRUCT_SIZE);
    if (!item) return ReleaseMesh(*data);
    Require(!options || SizesMatch(*options), KVN_INVALID_DATA_STRUCT_SIZE);
    Matrix4x4 matrix;
    if (placement) std::copy_n(placement, 16, matrix.m.begin());
    GetMesh(Need<RepresentationItem>(item), matrix, *data);
  });
}
