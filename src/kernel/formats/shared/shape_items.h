// The bodies and curves of a shape, as the items of a part.
#pragma once

#include <TopoDS_Shape.hxx>
#include <string>
#include <unordered_map>
#include <unordered_set>

#include "kernel/graphics/tables.h"

namespace kvn::kernel {

class PartDefinition;

// What a file says about the look of a shape.
struct Look {
  std::optional<Color> color;        // of surfaces
  std::optional<Color> curve_color;  // of curves
  std::optional<float> alpha;        // of surfaces; the opaque ones of assemblies say so
  uint16_t layer = Graphics::kNone;
  bool hidden = false;

  float Opacity() const { return alpha.value_or(1); }
  bool IsPlain() const { return !color && !curve_color && !alpha && layer == Graphics::kNone && !hidden; }
};
// The colours that ISO 10303 and what follows it know by name.
std::optional<Color> DraughtingColor(std::string_view name);
void ApplyLook(GraphicEntity& entity, const Look& look, bool is_curve = false);
// Of one use of a part: what it tells goes before what the part says, so that an opaque one covers glass.
void ImposeLook(GraphicEntity& entity, const Look& look);

// What a file says about shapes. Located copies of a shape share its entry.
struct ShapeNotes {
  using Key = const TopoDS_TShape*;
  static Key KeyOf(const TopoDS_Shape& shape) { return shape.TShape().get(); }

  std::unordered_map<Key, Look> looks;
  std::unordered_map<Key, std::string> names;
  std::unordered_set<Key> single_bodies;  // compounds whose shells belong to one body
  bool has_face_looks = false;            // else no face is asked for its look
};

// Solids become solid bodies; shells and free faces surface bodies, one for each group of free faces; free edges
// curves; free vertices point sets.
void AddItems(const TopoDS_Shape& shape, const ShapeNotes& notes, PartDefinition& part);

}  // namespace kvn::kernel
