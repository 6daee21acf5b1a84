/*
 * Gives bodies the styles, visibility, names and attributes of the meshes that show them.
 * PaintBodies first settles what holds for all looks alike, and asks for meshes only if that isn't
 * enough. Then ShownFaces collects which look shows which face number; if these numbers match
 * those of the pieces, PaintByNumber assigns everything body by body. Otherwise PaintByPlace finds
 * the nearest triangle for each face, which yields styles only. Both hand one style per face to
 * PaintFaces.
 */
#include "kernel/formats/jt/body_looks.h"

#include <BOPTools_AlgoTools3D.hxx>
#include <IntTools_Context.hxx>
#include <algorithm>
#include <unordered_map>

#include "kernel/engines/triangle_tree.h"
#include "kernel/formats/jt/node_properties.h"
#include "kernel/graphics/tables.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel::jt {
namespace {

using MeshesOf = std::function<std::vector<SceneMesh>(size_t)>;

// The position in styles is the index of the face in the model. One style for all faces, as in {5,
// 5, 5}, goes to the item itself; {5, 5, 7} is set face by face, which needs a BrepModel.
void PaintFaces(RepresentationItem& item, const std::vector<uint16_t>& styles) {
  if (!styles.empty() && std::ranges::count(styles, styles[0]) == std::ssize(styles)) {
    if (styles[0] != Graphics::kNone) item.EditGraphics().style = styles[0];
    return;
  }
  auto* const model = As<BrepModel>(&item);
  for (uint32_t i = 0; i < styles.size() && model && model->brep; ++i) {
    // A face without a known style keeps the graphics it has.
    if (styles[i] == Graphics::kNone) continue;
    const Graphics* const known = model->brep->FaceGraphics(i);
    // Starts from what the face already has, so that only its style changes.
    Graphics graphics = known ? *known : Graphics();
    graphics.style = styles[i];
    model->brep->SetFaceGraphics(i, graphics);
  }
}

// Bodies come without names; the nodes of their meshes have them.
void Tell(const Node& teller, RepresentationItem& item) {
  if (const std::string name = NameOf(teller); item.name().empty() && !name.empty()) item.set_name(name);
  std::ranges::move(ItemAttributes(teller), std::back_inserter(item.EditAttributes()));
}

// For each face that a mesh numbers, who shows it.
std::vector<uint32_t> ShownFaces(size_t count, const MeshesOf& meshes_of) {
  // The result is as long as the highest face number plus one. If look 0 shows faces 0 and 1, and
  // look 1 shows face 4, it is {0, 0, kNoIndex, kNoIndex, 1}. Where two looks show the same face,
  // the later one wins.
  std::vector<uint32_t> shown_by;
  for (uint32_t i = 0; i < count; ++i)
    for (const SceneMesh& mesh : meshes_of(i))
      for (const SceneMesh::FaceRun& run : mesh.faces) {
        constexpr uint32_t kMostFaces = 10'000'000;
        // A damaged number would otherwise make the list below grow without bounds.
        if (run.face >= kMostFaces) continue;
        if (run.face >= shown_by.size()) shown_by.resize(run.face + 1, kNoIndex);
        shown_by[run.face] = i;
      }
  return shown_by;
}

void PaintByNumber(const std::vector<LookedMeshes>& looks, const std::vector<uint32_t>& shown_by,
                   const NumberedPieces& pieces) {
  // Gathered over all faces before anything is set, since PaintFaces has to see whether the styles
  // are the same.
  struct Body {
    std::vector<uint16_t> styles;
    const Node* teller = nullptr;
    bool is_shown = false;
  };
  std::unordered_map<RepresentationItem*, Body> bodies;
  const auto paint = [&](const NumberedPieces::Face& face, uint32_t by) {
    Body& body = bodies[face.item.get()];
    if (face.index >= body.styles.size()) body.styles.resize(face.index + 1, Graphics::kNone);
    // A face that no mesh shows has no style, but keeps its body from being hidden. A body is
    // hidden only if each of its faces here belongs to a hidden look.
    if (by == kNoIndex) return void(body.is_shown = true);  // who knows
    const LookedMeshes& look = looks[by];
    body.styles[face.index] = look.style;
    body.is_shown |= !look.is_hidden;
    // The first node that has something to tell speaks for the whole body.
    if (!body.teller) body.teller = look.teller;
  };
  for (size_t i = 0; i < shown_by.size(); ++i)
    for (const NumberedPieces::Face& face : pieces.faces()[i])
      if (face.item) paint(face, shown_by[i]);
  for (const auto& [item, body] : bodies) {
    PaintFaces(*item, body.styles);
    if (!body.is_shown) SetShow(*item, false);
    if (body.teller) Tell(*body.teller, *item);
  }
}

// Where no numbers tell, as in version 8, a face looks like the mesh that lies on it.
void PaintByPlace(const std::vector<LookedMeshes>& looks, const MeshesOf& meshes_of,
                  const std::vector<TransmittedItem>& bodies) {
  // Each triangle carries the index of its look as its owner, by which the style is found again
  // below.
  std::vector<TreeTriangle> triangles;
  for (uint32_t i = 0; i < looks.size(); ++i)
    for (const SceneMesh& mesh : meshes_of(i))
      for (size_t j = 0; j + 3 <= mesh.indexes.size() && mesh.kind == SceneMesh::Triangles; j += 3)
        triangles.push_back(
            {{mesh.Point(mesh.indexes[j]), mesh.Point(mesh.indexes[j + 1]), mesh.Point(mesh.indexes[j + 2])}, i});
  const TriangleTree tree(std::move(triangles));
  const Handle(IntTools_Context) context = new IntTools_Context;
  for (const TransmittedItem& body : bodies) {
    const auto* const model = As<BrepModel>(body.item.get());
    if (!model) continue;
    std::vector<uint16_t> styles;
    for (const TopoDS_Face& face : FacesOf(*model->brep)) {
      gp_Pnt point;
      gp_Pnt2d parameters;
      // A point inside the face rather than on its border, where the meshes of its neighbours
      // would be just as near. Zero means that one was found.
      const bool is_known = BOPTools_AlgoTools3D::PointInFace(face, point, parameters, context) == 0;
      const auto hit = is_known ? tree.Nearest({point.X(), point.Y(), point.Z()}) : std::nullopt;
      // Faces without a hit get an entry too, or the styles after them would move to the wrong
      // faces.
      styles.push_back(hit ? looks[tree[hit->triangle].owner].style : Graphics::kNone);
    }
    PaintFaces(*body.item, styles);
  }
}

}  // namespace

void PaintBodies(const std::vector<LookedMeshes>& looks, const MeshesOf& meshes_of, const NumberedPieces& pieces,
                 const std::vector<TransmittedItem>& bodies) {
  if (looks.empty()) return;
  const uint16_t style = looks[0].style;
  const bool is_one = std::ranges::all_of(looks, [&](const LookedMeshes& look) { return look.style == style; });
  const auto hidden = std::ranges::count_if(looks, &LookedMeshes::is_hidden);
  for (const TransmittedItem& body : bodies) {
    if (!Is<BrepModel>(body.item.get())) continue;
    if (is_one && style != Graphics::kNone) body.item->EditGraphics().style = style;
    if (hidden == std::ssize(looks)) SetShow(*body.item, false);
  }
  // A look without a node counts 0, one with a bare node 1, so max_element picks a node whenever
  // there is one.
  const auto tells = [](const LookedMeshes& look) {
    return look.teller ? 1 + std::ssize(ItemAttributes(*look.teller)) : 0;
  };
  const Node* const most = std::ranges::max_element(looks, {}, tells)->teller;
  const bool is_told = most, is_alone = bodies.size() == 1;
  const auto tell_one = [&] {
    if (is_told && is_alone) Tell(*most, *bodies[0].item);  // no doubt whom it is about
  };
  // Meshes are needed only to tell faces apart: for differing styles, for looks of which just some
  // are hidden, or to find out which of several bodies a node is about.
  if (is_one && (!is_told || is_alone) && (hidden == 0 || hidden == std::ssize(looks))) return tell_one();

  const std::vector<uint32_t> shown_by = ShownFaces(looks.size(), meshes_of);
  // Lists of different length mean that the numbers don't speak of the same faces. PaintByNumber
  // tells names and attributes itself, so tell_one is left out here.
  if (shown_by.size() == pieces.faces().size()) return PaintByNumber(looks, shown_by, pieces);
  // There are no numbers.
  if (!is_one) PaintByPlace(looks, meshes_of, bodies);
  tell_one();
}

}  // namespace kvn::kernel::jt
