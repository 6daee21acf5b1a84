#include "kernel/formats/creo/shape_notes.h"

#include <algorithm>

namespace kvn::kernel::creo {
namespace {

// Surfaces, quilts and bodies have numbers of one row.
const Look* LookOf(int number, const Looks& looks) {
  const auto look = looks.of.find(number);
  return look == looks.of.end() ? nullptr : &look->second;
}

// Parts often say of each face what they say of the whole.
void AddFaces(const PartBodies& bodies, const Looks& looks, ShapeNotes& notes) {
  const bool are_bodies_painted = std::ranges::any_of(
      bodies.bodies, [&](const PartBody& body) { return LookOf(body.element.number, looks) != nullptr; });
  for (const auto& [number, faces] : bodies.faces) {
    const Look* const look = LookOf(number, looks);
    if (!look) continue;
    const bool is_usual = looks.whole && look->color == looks.whole->color && look->alpha == looks.whole->alpha;
    if (is_usual && !are_bodies_painted) continue;
    for (const TopoDS_Face& face : faces) notes.looks[ShapeNotes::KeyOf(face)] = *look;
  }
  notes.has_face_looks = !notes.looks.empty();
}

}  // namespace

ShapeNotes NotesOn(const PartBodies& bodies, const Looks& looks, const Elements& elements) {
  ShapeNotes notes;
  AddFaces(bodies, looks, notes);
  for (const PartBody& body : bodies.bodies) {
    const Look* const look = LookOf(body.element.number, looks);
    const auto name = elements.names.find(body.element);
    const bool is_hidden = elements.hidden.contains(body.element) || elements.hidden.contains(body.maker);
    for (const TopoDS_Shape& shape : body.shapes) {
      Look& of_shape = notes.looks[ShapeNotes::KeyOf(shape)];
      if (look && !of_shape.color) of_shape = *look;
      of_shape.hidden = is_hidden;
      if (name != elements.names.end()) notes.names[ShapeNotes::KeyOf(shape)] = name->second;
    }
  }
  return notes;
}

}  // namespace kvn::kernel::creo
