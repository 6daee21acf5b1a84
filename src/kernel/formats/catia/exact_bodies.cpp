#include "kernel/formats/catia/exact_bodies.h"

#include <Standard_Failure.hxx>
#include <algorithm>

#include "kernel/formats/catia/exact_body.h"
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

}  // namespace

ExactBodies::ExactBodies(const File& part, std::string geometry) : part_(part), geometry_(std::move(geometry)) {}

Ref<BrepModel> ExactBodies::BodyOf(const DisplayedBody& displayed) {
  Ref<BrepModel> item;
  losses_.Try([&] { item = Whole(displayed); });
  return item;
}

Ref<BrepModel> ExactBodies::Whole(const DisplayedBody& displayed) {
  const Outline outline = OutlineOf(displayed);
  ExactGeometry geometry = GeometryOf(outline, displayed.geometry.empty() ? geometry_ : displayed.geometry);
  for (size_t i = 0; i < outline.faces.size(); ++i) {
    if (!geometry.faces[i].surface.IsNull()) continue;
    if (!surfaces_) surfaces_.emplace(part_.ReadContainer("CGMGeom").value_or(""));
    surfaces_->Complete(geometry.faces[i], outline, outline.faces[i]);
  }
  const ExactBody body = MakeExactBody(outline, geometry);
  auto item = Make<BrepModel>(FromShape(body.shape), body.is_solid);
  CopyLooks(*As<Tessellation3D>(displayed.item->tessellation()), body.faces, *item->brep);
  item->CopyDetails(*displayed.item);
  return item;
}

void ExactBodies::ReportLosses() const { losses_.ReportAs("Exact bodies"); }

}  // namespace kvn::kernel::catia
