/*
 * Turns tessellations and their styles into calls of the host's drawing callbacks. The host hands
 * over its callbacks once, and DrawingFunctions gives access to the stored copy. Draw goes by the
 * type of the tessellation: wires become polylines, markups go to their own overload, and a mesh
 * is sent face by face. Within a face, groups of triangles are collected in a batch, which is sent
 * off whenever the style or the form of the call changes.
 */
#include "tools/painter.h"

#include <optional>

#include "frame/convert.h"
#include "kernel/drawing/block.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/items.h"
#include "kernel/tessellation/triangles.h"
#include "kernel/tessellation/wires.h"

namespace kvn {
namespace {

using Host = KVNDrawCallbacksData;
using kernel::Graphics;
using kernel::Tables;
using kernel::Tessellation3D;
using kernel::TessellationFace;
using kernel::TriangleGroup;
using kernel::TriangleKind;

// Empty until the host has handed over its callbacks, which is how DrawingFunctions knows to
// return null.
std::optional<Host> accepted_functions;

// Groups of one shape that go to the host in one call.
struct Batch {
  TriangleKind::Shape shape{};
  bool one_normal = false;
  std::vector<KVNVector3dData> normals, points;

  // False, and the batch stays as it was, when the group names a point that doesn't exist.
  bool Add(const Tessellation3D& mesh, const TriangleGroup& group) {
    // All points are tested before the first is added; a single loop could leave half a group in
    // the batch.
    for (uint32_t i = 0; i < group.size; ++i)
      if (!mesh.HasPoint(group[i].point)) return false;
    for (uint32_t i = 0; i < group.size; ++i) {
      const kernel::Corner corner = group[i];
      points.push_back(ToHost(mesh.Point(corner.point)));
      // The count starts anew with each group, so two triangles of one normal each give 6 points
      // and 2 normals.
      if (i > 0 && one_normal) continue;
      // A zero vector stands in for a normal that doesn't exist or is to be recomputed, so that
      // normals and points stay in step.
      const bool has_normal = !mesh.recompute_normals && mesh.HasNormal(corner.normal);
      normals.push_back(ToHost(has_normal ? mesh.Normal(corner.normal) : kernel::Vec3()));
    }
    return true;
  }
};

void Flush(const Painter& painter, Batch& batch) {
  // Indexed by one_normal and then by shape, so the columns must follow the values of
  // TriangleKind::Shape. All six callbacks share one signature, which lets a single table hold
  // them.
  static constexpr decltype(&Host::m_pfnTriangles) kFunctions[2][3] = {
      {&Host::m_pfnTriangles, &Host::m_pfnTriangleFan, &Host::m_pfnTriangleStrip},
      {&Host::m_pfnTrianglesOneNormal, &Host::m_pfnTriangleFanOneNormal, &Host::m_pfnTriangleStripOneNormal}};
  // Nothing is collected yet when the first group of a face causes a flush.
  if (batch.points.empty()) return;
  painter.Call(kFunctions[batch.one_normal][batch.shape], batch.normals.data(), batch.points.data(),
               static_cast<uint32_t>(batch.points.size()));
  batch.normals.clear(), batch.points.clear();
}

// Several styles belong to the triangles of the face.
}  // namespace

const KVNDrawCallbacksData* DrawingFunctions() { return accepted_functions ? &*accepted_functions : nullptr; }

// The push comes first so that PopMatrix can take back the multiplication.
void Painter::PushMatrix(const kernel::Matrix4x4& matrix) const {
  Call(&Host::m_pfnPushMatrix);
  Call(&Host::m_pfnMultiplyMatrix, matrix.m.data());
}

// --- styles

void Painter::SetMaterial(uint32_t component, uint32_t color, float alpha) const {
  const kernel::Color* const rgb = Tables().ColorAt(color);
  if (!rgb) return;
  const double values[] = {rgb->red, rgb->green, rgb->blue, alpha};
  Call(&Host::m_pfnMaterial, component, values, 4u);
}

void Painter::SetStyle(const kernel::Style& style) const {
  // The field color has two meanings: an index of colours without a material, and an index of
  // materials or textures with one.
  if (!style.has_material) {
    const kernel::Color* const rgb = Tables().ColorAt(style.color);
    if (!rgb) return;
    const double values[] = {rgb->red, rgb->green, rgb->blue};
    // Three values and no alpha, whereas a material sends four.
    return Call(&Host::m_pfnMaterial, uint32_t{kKVNDrawDiffuse}, values, 3u);
  }
  const auto* const texture = kernel::As<kernel::TextureApplication>(Tables().materials.At(style.color));
  const auto* const definition = texture ? Tables().texture_definitions.At(texture->values.definition) : nullptr;
  // Files give textures no colour of their own, and nothing could be seen with none: that of the material below serves.
  if (definition && definition->values.blend != decltype(definition->values.blend)())
    return Call(&Host::m_pfnMaterial, uint32_t{kKVNDrawDiffuse}, definition->values.blend.data(), 4u);
  const kernel::Material* const material = Tables().MaterialAt(style.color);
  if (!material) return;
  const kernel::MaterialValues values = Tables().Complete(material->values);
  SetMaterial(kKVNDrawDiffuse, values.diffuse, values.diffuse_alpha);
  // A textured style takes only the diffuse colour from the material.
  if (texture) return;
  SetMaterial(kKVNDrawAmbient, values.ambient, values.ambient_alpha);
  SetMaterial(kKVNDrawEmissive, values.emissive, values.emissive_alpha);
  SetMaterial(kKVNDrawSpecular, values.specular, values.specular_alpha);
  const double shininess = values.shininess;
  Call(&Host::m_pfnMaterial, uint32_t{kKVNDrawShininess}, &shininess, 1u);
}

// --- tessellations

void Painter::Draw(const kernel::Tessellation& tessellation, const kernel::RepresentationItem& item, const char* name,
                   const kernel::Appearance& appearance) const {
  if (const auto* mesh = kernel::As<Tessellation3D>(&tessellation)) DrawMesh(*mesh, item, name, appearance);
  if (const auto* markup = kernel::As<kernel::TessellationMarkup>(&tessellation))
    Draw(*markup, kernel::As<kernel::DrawingBlock>(&item), appearance);
  if (const auto* wire = kernel::As<kernel::TessellationWire>(&tessellation)) {
    SetStyle(appearance.style);
    std::vector<double> coordinates;
    kernel::ForEachPolyline(*wire, [&](const kernel::Polyline& line) {
      coordinates.clear();
      // A closed line gets its first point once more at the end: 4 points become 5, and index 4 %
      // 4 leads back to 0. The test for a size above 0 keeps an empty closed line from dividing by
      // zero.
      const uint32_t size = line.size + (line.closed && line.size > 0);
      for (uint32_t i = 0; i < size; ++i) {
        const kernel::Vec3 point = wire->Point(line[i % line.size]);
        coordinates.insert(coordinates.end(), {point.x, point.y, point.z});
      }
      if (size > 0) Call(&Host::m_pfnPolyline, coordinates.data(), size);
    });
  }
}

void Painter::DrawMesh(const Tessellation3D& mesh, const kernel::RepresentationItem& item, const char* name,
                       const kernel::Appearance& appearance) const {
  // The total has to be known before the entity begins, hence a pass of its own over the faces.
  // Faces that turn out to be invisible are counted as well.
  size_t triangles = 0;
  for (const TessellationFace& face : mesh.faces)
    if (const auto counts = CountsOf(kernel::TriangleGroups::Of(mesh, face))) triangles += counts->triangles;
  Call(&Host::m_pfnBeginEntity, uint32_t{kKVNDrawTessellation}, name, static_cast<uint32_t>(triangles));

  if (host_.m_pfnSetPoints) {
    std::vector<KVNVector3dData> points;
    points.reserve(mesh.PointCount());
    // Point() takes the index of a point's first coordinate, so point 2 is at 6.
    for (uint32_t i = 0; i < mesh.PointCount(); ++i) points.push_back(ToHost(mesh.Point(3 * i)));
    host_.m_pfnSetPoints(points.data(), static_cast<uint32_t>(points.size()));
  }
  for (uint32_t i = 0; i < mesh.faces.size(); ++i) {
    const TessellationFace& face = mesh.faces[i];
    // A single style belongs to the face as a whole. With several, none is given here, and
    // DrawFace sets them group by group.
    const uint16_t style = face.styles.size() == 1 ? face.styles[0] : Graphics::kNone;
    const kernel::Appearance look = appearance.BelowFace(item, i, GraphicsOf(face, style));
    if (look.IsVisible()) DrawFace(mesh, face, look);
  }
  Call(&Host::m_pfnEndEntity, uint32_t{kKVNDrawTessellation});
}

void Painter::DrawFace(const Tessellation3D& mesh, const TessellationFace& face,
                       const kernel::Appearance& appearance) const {
  const bool has_own_styles = face.styles.size() > 1;  // one for each group
  // No style means that of the face, which the next line has set.
  uint16_t style = Graphics::kNone;
  SetStyle(appearance.style);

  Batch batch;
  kernel::ForEachGroup(
      kernel::TriangleGroups::Of(mesh, face), [&](const TriangleGroup& group, const TriangleKind& kind) {
        // A group whose number lies beyond the list keeps the style of the group before it.
        const uint16_t own = has_own_styles && group.number < face.styles.size() ? face.styles[group.number] : style;
        // Only separate triangles can share a call. Two strips or fans put together would make
        // triangles between them that the mesh doesn't have, so each of those goes out alone. The
        // flush must come before the new style and shape are set, since what was collected still
        // belongs to the old ones.
        if (kind.shape != TriangleKind::Triangle || kind.shape != batch.shape || group.one_normal != batch.one_normal ||
            own != style)
          Flush(*this, batch);
        if (own != style) {
          style = own;
          Graphics graphics;
          graphics.style = style;
          SetStyle(appearance.Below(&graphics).style);
        }
        batch.shape = kind.shape, batch.one_normal = group.one_normal;
        return batch.Add(mesh, group);
      });
  // No change follows the last batch, so it has to be sent here.
  Flush(*this, batch);
}

}  // namespace kvn

using namespace kvn;

KVNResultCode KVNDrawInitCallbacks(const KVNDrawCallbacksData* callbacks) {
  return Enter([&] {
    CheckData(callbacks);
    // The first set of callbacks stays for good. Later calls succeed but change nothing. The
    // struct is copied, so the host needn't keep its own.
    if (!accepted_functions) accepted_functions = *callbacks;
  });
}
