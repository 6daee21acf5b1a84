// What items show, for writers of meshes: points, lines, or triangles in their looks.
#pragma once

#include <optional>
#include <type_traits>

#include "kernel/formats/write.h"
#include "kernel/graphics/cascade.h"
#include "kernel/model/items.h"
#include "kernel/tessellation/triangles.h"

namespace kvn::kernel {

// Gives the builder what an item shows, by one of these; the mesh is the one that the item has, or a new one by the
// parameters:
//   AddPoints(const PointSet&, const Appearance&)
//   AddLines(const TessellationWire&, const Appearance&)
//   AddMesh(const RepresentationItem&, const Tessellation3D&, const Appearance&)  // single faces may insist on theirs
template <class Builder>
void AddShown(RepresentationItem& item, const Appearance& appearance, const MeshParameters* parameters,
              Builder& builder) {
  if (Is<PlaneItem>(&item)) return;  // has no end
  const bool is_visible = appearance.IsVisible();
  if (const auto* points = As<PointSet>(&item)) {
    if (is_visible) builder.AddPoints(*points, appearance);
    return;
  }
  const Ref<Tessellation> tessellation = MeshToWrite(item, parameters);
  if (const auto* mesh = As<Tessellation3D>(tessellation.get())) builder.AddMesh(item, *mesh, appearance);
  const auto* const wire = As<TessellationWire>(tessellation.get());
  if (wire && is_visible) builder.AddLines(*wire, appearance);
  if (!tessellation && Is<BrepModel>(&item) && is_visible) ReportNoMesh(item);
}

// Calls add(target, face, triangle, number) for each triangle that is visible, with the indexes of its face and of
// itself in the mesh. The target is what target_of(style, is_textured, has_colors) answers for how it looks; that is
// asked only where the look changes.
template <class TargetOf, class Add>
void ForEachLookedTriangle(const RepresentationItem& item, const Tessellation3D& mesh, const Appearance& appearance,
                           const TargetOf& target_of, const Add& add) {
  size_t next = 0;
  for (uint32_t i = 0; i < mesh.faces.size(); ++i) {
    const TessellationFace& face = mesh.faces[i];
    std::optional<uint16_t> style;
    std::optional<std::invoke_result_t<TargetOf, const Style&, bool, bool>> target;  // none for what is hidden
    ForEachTriangle(mesh, face, [&](const Triangle& triangle) {
      const size_t number = next++;
      if (const uint16_t own = StyleOf(face, triangle); own != style) {
        style = own;
        target.reset();
        const Appearance look = appearance.BelowFace(item, i, GraphicsOf(face, own));
        if (look.IsVisible())
          target = target_of(look.style, triangle.corners[0].texture != kNoIndex, !face.colors.bytes.empty());
      }
      if (target) add(*target, i, triangle, number);
    });
  }
}

}  // namespace kvn::kernel
