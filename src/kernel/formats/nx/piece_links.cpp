/*
 * Carries what the object store says of faces, edges and bodies over to the shapes that were read
 * from the transmitted streams. Both sides meet by numbers: that of the body, and within it the
 * identifier of the face or edge. PaintFaces sets colours on the models, LinkAnnotations looks up
 * the subjects of markups in a map of shapes and hands them on to LinkToSubjects. A piece that
 * isn't found is passed over.
 */
#include "kernel/formats/nx/piece_links.h"

#include <algorithm>
#include <map>
#include <tuple>

#include "kernel/formats/nx/colors.h"
#include "kernel/formats/nx/shown_bodies.h"
#include "kernel/formats/shared/topology_links.h"
#include "kernel/graphics/tables.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel::nx {
namespace {

// Faces and edges that were cut are several.
using Shapes = std::map<std::tuple<StoredPiece::Kind, uint32_t, uint32_t>, std::vector<TopoDS_Shape>>;

// Bodies go in under their own number with 0 for the piece. Each body fills a map of its own
// first, which gathers the parts of a cut face under one key. The merge leaves keys alone that are
// there already, so of two bodies with the same number the first one counts.
Shapes ShapesOf(const std::vector<const TransmittedItem*>& bodies) {
  Shapes shapes;
  for (const TransmittedItem* const body : bodies) {
    const auto* const model = As<BrepModel>(body->item.get());
    if (!model || !model->brep) continue;
    const uint32_t number = NumberOf(model->attributes());
    Shapes own{{{StoredPiece::Body, number, 0}, {ShapeOf(*model->brep)}}};
    const std::vector<TopoDS_Face> faces = FacesOf(*model->brep);
    for (size_t i = 0; i < std::min(faces.size(), body->faces.size()); ++i)
      own[{StoredPiece::Face, number, body->faces[i]}].push_back(faces[i]);
    for (const auto& [identifier, edge] : body->edges) own[{StoredPiece::Edge, number, identifier}].push_back(edge);
    shapes.merge(own);
  }
  return shapes;
}

}  // namespace

// Gathers the colours first and then goes through the bodies. A face without a colour in the map
// takes that of its body.
void PaintFaces(const ObjectStore& store, const std::vector<Color>& palette,
                const std::vector<const TransmittedItem*>& bodies) {
  std::map<std::pair<uint32_t, uint32_t>, uint32_t> colors;  // by the numbers of body and face: 0 for the body
  for (size_t i = 0; i < store.objects().size(); ++i) try {
      // What isn't a face is entered as the colour of its body below, which an edge must not
      // change.
      if (store.KindOf(i) == "Solid::Edge") continue;
      const auto piece = PieceOf(store, i);
      // Numbers past the palette are dropped here, so all that the map holds can be used as an
      // index.
      if (piece && piece->look.color < palette.size())
        colors[{piece->body, piece->kind == StoredPiece::Face ? piece->number : 0}] = piece->look.color;
    } catch (const ReadFailure&) {  // it looks as its body
    }
  // One past the last index, so it can't be mistaken for a colour of the palette.
  const uint32_t none = palette.size();  // of bodies that nobody can read
  for (const TransmittedItem* const body : bodies) {
    auto* const model = As<BrepModel>(body->item.get());
    if (!model || !model->brep || body->faces.empty()) continue;
    const uint32_t number = NumberOf(model->attributes());
    const auto color_of = [&](uint32_t face, uint32_t otherwise) {
      const auto known = colors.find({number, face});
      return known == colors.end() ? otherwise : known->second;
    };
    const uint32_t color = color_of(0, none);
    std::vector<uint32_t> faces;
    for (const uint32_t face : body->faces) faces.push_back(color_of(face, color));
    // When all faces agree, the model takes the colour and no face needs graphics. With 5 for the
    // body and 7 for each face, the model gets 7.
    if (std::ranges::count(faces, faces.front()) == std::ssize(faces)) {
      if (faces.front() != none) SetColor(*model, palette[faces.front()]);
      continue;
    }
    const Style* const style = model->graphics() ? Tables().StyleAt(model->graphics()->style) : nullptr;
    // The style of a face takes the place of that of the body, so the alpha has to be carried
    // over: 255 gives 1, 51 gives 0.2.
    const float alpha = style && style->has_transparency ? style->transparency / 255.f : 1;
    for (uint32_t i = 0; i < faces.size(); ++i) {
      // This also skips faces marked as none: they only get that value from the body, so the
      // palette is never asked for it.
      if (faces[i] == color) continue;
      Graphics graphics;
      graphics.style = StyleOf(palette[faces[i]], alpha);
      model->brep->SetFaceGraphics(i, graphics);
    }
  }
}

void LinkAnnotations(const Annotations& annotations, const std::vector<const TransmittedItem*>& bodies) {
  if (annotations.subjects.empty()) return;
  const Shapes shapes = ShapesOf(bodies);
  std::vector<MarkupSubjects> markups;
  for (const auto& [markup, pieces] : annotations.subjects) {
    // The reference holds only until the next markup is added. A markup whose pieces aren't found
    // stays in the list without shapes.
    std::vector<TopoDS_Shape>& found = markups.emplace_back(MarkupSubjects{markup, {}}).shapes;
    for (const StoredPiece& piece : pieces)
      if (const auto known = shapes.find({piece.kind, piece.body, piece.number}); known != shapes.end())
        found.insert(found.end(), known->second.begin(), known->second.end());
  }
  std::vector<Ref<RepresentationItem>> items;
  for (const TransmittedItem* const body : bodies) items.push_back(body->item);
  LinkToSubjects(markups, items);
}

}  // namespace kvn::kernel::nx
