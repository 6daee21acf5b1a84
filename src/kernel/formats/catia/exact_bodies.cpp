/*
 * Gives a body its exact shape where one can be made. For a displayed body an outline is taken
 * from its mesh, and two ways start there: Modelled looks up what the modeller has kept, and
 * Outlined builds a body along the outline from its surfaces. Both end in ItemOf, which compares
 * areas and copies the looks. A hidden body has no outline and comes straight from the modeller,
 * whose data is read when first needed and then shared by all bodies.
 */
#include "kernel/formats/catia/exact_bodies.h"

#include <BRepGProp.hxx>
#include <GProp_GProps.hxx>
#include <algorithm>
#include <cmath>

#include "kernel/formats/catia/feature_bodies.h"
#include "kernel/formats/catia/outline_body.h"
#include "kernel/tessellation/tessellation.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel::catia {
namespace {

// Where a loop was taken the wrong way round, a face is as large as all around it.
void CheckAreas(const Outline& outline, const std::vector<TopoDS_Face>& faces) {
  constexpr double kCoarsest = 0.3, kSmallest = 1e-3;
  double all = 0;
  std::vector<double> drawn;
  for (const Outline::Face& face : outline.faces) {
    double area = 0;
    for (const auto& [a, b, c] : face.triangles) {
      const gp_XYZ& corner = outline.points[a];
      area += (outline.points[b] - corner).Crossed(outline.points[c] - corner).Modulus() / 2;
    }
    drawn.push_back(area), all += area;
  }
  for (size_t i = 0; i < faces.size(); ++i) {
    GProp_GProps exact;
    BRepGProp::SurfaceProperties(faces[i], exact);
    // Negated so that an area that is no number fails too. With 10 drawn of 1000 in all, the exact
    // area may be off by 3 + 1, so 6 to 14 passes.
    if (!(std::abs(exact.Mass() - drawn[i]) <= kCoarsest * drawn[i] + kSmallest * all))
      throw Unreadable{"face that is larger than its triangles"};
  }
}

// Faces of their own colour, as the mesh has them.
void CopyLooks(const Tessellation3D& mesh, const std::vector<TopoDS_Face>& faces, BrepData& body) {
  const std::vector<TopoDS_Face> own = FacesOf(body);
  std::unordered_map<const TopoDS_TShape*, uint32_t> places;
  // Faces are known by their TShape, which stays the same whatever their placement or direction.
  // The body may list them in another order than the mesh, hence the map to its own places.
  for (uint32_t i = 0; i < own.size(); ++i) places.emplace(own[i].TShape().get(), i);
  for (size_t i = 0; i < mesh.faces.size(); ++i) {
    const auto place = mesh.faces[i].styles.empty() ? places.end() : places.find(faces[i].TShape().get());
    if (place == places.end()) continue;
    Graphics graphics;
    graphics.style = mesh.faces[i].styles[0];
    body.SetFaceGraphics(place->second, graphics);
  }
}

// The body has the faces of the outline, in their order.
Ref<BrepModel> ItemOf(const DisplayedBody& displayed, const Outline& outline, const ExactBody& body) {
  CheckAreas(outline, body.faces);
  auto item = Make<BrepModel>(FromShape(body.shape), body.is_solid);
  CopyLooks(*As<Tessellation3D>(displayed.item->tessellation()), body.faces, *item->brep);
  item->CopyDetails(*displayed.item);
  return item;
}

}  // namespace

ExactBodies::ExactBodies(const File& part, std::string geometry) : part_(part), geometry_(std::move(geometry)) {}

ModelledBodies& ExactBodies::Modeller() {
  return modeller_ ? *modeller_ : modeller_.emplace(part_.ReadContainer("CGMGeom").value_or(""));
}

// What the modeller has kept needs no search. Parts alone have it, and of open bodies the mesh tells better which side is
// the front.
Ref<BrepModel> ExactBodies::BodyOf(const DisplayedBody& displayed) {
  Ref<BrepModel> modelled, outlined;
  Losses losses;
  losses.Try([&] {
    const Outline outline = OutlineOf(displayed);
    // A failure here goes to losses that are thrown away at once, since Outlined may still
    // succeed.
    Losses().Try([&] { modelled = Modelled(displayed, outline); });
    if (!modelled || !modelled->solid) outlined = Outlined(displayed, outline);
  });
  // Only a body that neither way has given counts as lost.
  if (!modelled && !outlined) losses_.Add(losses);
  return outlined ? outlined : modelled;
}

Ref<BrepModel> ExactBodies::Modelled(const DisplayedBody& displayed, const Outline& outline) {
  const ModelledBody body = Modeller().Read(displayed.body);
  std::vector<TopoDS_Face> faces;
  // This order has to be that of the outline's faces, as CheckAreas and CopyLooks pair them by
  // position.
  for (const uint32_t number : FaceNumbersOf(outline, GeometryBeside(displayed))) {
    const auto face = body.faces.find(number);
    if (face == body.faces.end()) throw Unreadable{"body without a face that is displayed"};
    faces.push_back(face->second);
  }
  return ItemOf(displayed, outline, {body.shape, body.is_solid, std::move(faces)});
}

Ref<BrepModel> ExactBodies::Outlined(const DisplayedBody& displayed, const Outline& outline) {
  ExactGeometry geometry = GeometryOf(outline, GeometryBeside(displayed));
  for (size_t i = 0; i < outline.faces.size(); ++i) {
    ExactFace& face = geometry.faces[i];
    // A face that already has its surface needs no modeller. For the others it is fetched by the
    // number of its object, and only then can the direction be compared with the triangles.
    if (!face.surface.IsNull()) continue;
    face.surface = Modeller().SurfaceOf(face.object);
    face.follows_normal = FollowsNormal(outline, outline.faces[i], face.surface);
  }
  return ItemOf(displayed, outline, BodyAlong(outline, geometry));
}

const std::string& ExactBodies::GeometryBeside(const DisplayedBody& displayed) const {
  // A body that brings its own geometry, as older ones do, is read with that and not with the
  // stream of the part.
  return displayed.geometry.empty() ? geometry_ : displayed.geometry;
}

// What its last step has made.
Ref<BrepModel> ExactBodies::BodyOf(const Features::HiddenBody& hidden) {
  Ref<BrepModel> item;
  hidden_losses_.Try([&] {
    if (!results_) results_ = BodiesOfFeatures(part_);
    const auto is_known = [&](uint32_t solid) { return results_->contains(solid); };
    // Searched from the back: of solids 4, 7 and 9 with results for 4 and 7, it takes 7.
    const auto last = std::find_if(hidden.solids.rbegin(), hidden.solids.rend(), is_known);
    if (last == hidden.solids.rend()) throw Unreadable{"body that no feature has made"};
    const ModelledBody body = Modeller().Read(results_->at(*last));
    item = Make<BrepModel>(FromShape(body.shape), body.is_solid);
  });
  return item;
}

void ExactBodies::ReportLosses() const {
  losses_.ReportAs("Exact bodies");
  hidden_losses_.ReportAs("Hidden bodies");
}

}  // namespace kvn::kernel::catia
