#include "kernel/formats/catia/exact_bodies.h"

#include <Standard_Failure.hxx>
#include <algorithm>

#include "kernel/formats/catia/body_results.h"
#include "kernel/formats/catia/outline_body.h"
#include "kernel/tessellation/tessellation.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel::catia {
namespace {

// Faces of their own colour, as the mesh has them.
void CopyLooks(const Tessellation3D& mesh, const std::vector<TopoDS_Face>& by_number, BrepData& body) {
  const std::vector<TopoDS_Face> faces = FacesOf(body);
  for (size_t i = 0; i < mesh.faces.size(); ++i) {
    if (mesh.faces[i].styles.empty()) continue;
    const auto is_same = [&](const TopoDS_Face& face) { return face.IsPartner(by_number[i]); };
    const auto face = std::ranges::find_if(faces, is_same);
    Graphics graphics;
    graphics.style = mesh.faces[i].styles[0];
    if (face != faces.end()) body.SetFaceGraphics(static_cast<uint32_t>(face - faces.begin()), graphics);
  }
}

Ref<BrepModel> ItemOf(const DisplayedBody& displayed, const OutlinedBody& body) {
  auto item = Make<BrepModel>(FromShape(body.shape), body.is_solid);
  CopyLooks(*As<Tessellation3D>(displayed.item->tessellation()), body.faces, *item->brep);
  item->CopyDetails(*displayed.item);
  return item;
}

}  // namespace

ExactBodies::ExactBodies(const File& part, std::string geometry) : part_(part), geometry_(std::move(geometry)) {}

ModelledBodies& ExactBodies::Modelled() {
  return modelled_ ? *modelled_ : modelled_.emplace(part_.ReadContainer("CGMGeom").value_or(""));
}

// What the modeller has kept needs no search. Parts alone have it, and of open bodies the mesh tells better which side is
// the front.
Ref<BrepModel> ExactBodies::BodyOf(const DisplayedBody& displayed) {
  Ref<BrepModel> item;
  Losses outlined;
  const bool is_read = Losses().Try([&] { item = ModelledAs(displayed, true); }) ||
                       outlined.Try([&] { item = Outlined(displayed); }) ||
                       Losses().Try([&] { item = ModelledAs(displayed, false); });
  if (!is_read) losses_.Add(outlined);
  return item;
}

Ref<BrepModel> ExactBodies::ModelledAs(const DisplayedBody& displayed, bool is_solid) {
  const ModelledBody body = Modelled().Read(displayed.body);
  if (body.is_solid != is_solid) throw Unreadable{"body of the other kind"};
  const Outline outline = OutlineOf(displayed);
  std::vector<TopoDS_Face> faces;
  for (const uint32_t number : FaceNumbersOf(outline, GeometryBeside(displayed))) {
    const auto face = body.faces.find(number);
    if (face == body.faces.end()) throw Unreadable{"body without a face that is displayed"};
    faces.push_back(face->second);
  }
  CheckAreas(outline, faces);
  return ItemOf(displayed, {body.shape, is_solid, faces});
}

const std::string& ExactBodies::GeometryBeside(const DisplayedBody& displayed) const {
  return displayed.geometry.empty() ? geometry_ : displayed.geometry;
}

Ref<BrepModel> ExactBodies::Outlined(const DisplayedBody& displayed) {
  const Outline outline = OutlineOf(displayed);
  ExactGeometry geometry = GeometryOf(outline, GeometryBeside(displayed));
  for (size_t i = 0; i < outline.faces.size(); ++i) {
    ExactFace& face = geometry.faces[i];
    if (!face.surface.IsNull()) continue;
    face.surface = Modelled().SurfaceOf(face.object);
    face.follows_normal = FollowsNormal(outline, outline.faces[i], face.surface);
  }
  return ItemOf(displayed, MakeOutlinedBody(outline, geometry));
}

// What its last step has made.
Ref<BrepModel> ExactBodies::BodyOf(const Features::HiddenBody& hidden) {
  Ref<BrepModel> item;
  hidden_losses_.Try([&] {
    if (!results_) results_ = BodiesOfFeatures(part_);
    const auto is_known = [&](uint32_t solid) { return results_->contains(solid); };
    const auto last = std::find_if(hidden.solids.rbegin(), hidden.solids.rend(), is_known);
    if (last == hidden.solids.rend()) throw Unreadable{"body that no feature has made"};
    const ModelledBody body = Modelled().Read(results_->at(*last));
    item = Make<BrepModel>(FromShape(body.shape), body.is_solid);
  });
  return item;
}

void ExactBodies::ReportLosses() const {
  losses_.ReportAs("Exact bodies");
  hidden_losses_.ReportAs("Hidden bodies");
}

}  // namespace kvn::kernel::catia
