/*
 * Loads the bodies of a part for one configuration and brings their look in line with its drawing.
 * Read first collects built and imported bodies through AddPieces, which also notes their face
 * identifiers, for painting and FaceWith, and, if features are wanted, which feature made a face.
 * Only then does it hide, name and paint, since these steps need the full list. The face table
 * points to models that part_.items owns, so it holds only while they stay there.
 */
#include "kernel/formats/solidworks/part_bodies.h"

#include <BRep_Tool.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <set>

#include "kernel/formats/formats.h"
#include "kernel/graphics/tables.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel::solidworks {
namespace {

Ref<ReferenceOnTopology> ReferenceTo(const BrepModel& item, uint32_t position) {
  auto face = Make<ReferenceOnTopology>();
  face->brep = item.brep.get();
  face->item_kind = Kind::Face;
  face->indices = {position};
  return face;
}

const BrepData* BodyOf(const RepresentationItem& item) {
  const auto* const model = As<BrepModel>(&item);
  return model ? model->brep.get() : nullptr;
}

bool IsNear(Color a, Color b) {
  const auto is_near = [](float x, float y) { return std::abs(x - y) < 0.01f; };
  return is_near(a.red, b.red) && is_near(a.green, b.green) && is_near(a.blue, b.blue);
}

// How transparent it is stays. Where an old colour is given, only faces that have it change.
void PaintFace(BrepData& body, uint32_t position, Color color, const std::optional<Color>& old = {}) {
  const Graphics* const own = body.FaceGraphics(position);
  const Style* const look = own ? Tables().StyleAt(own->style) : nullptr;
  const std::optional<Color> now = look ? ColorOf(*look) : std::nullopt;
  // Nothing changes if the face has the colour already, or if an old colour is asked for and the
  // face has another or none.
  if ((now && IsNear(*now, color)) || (old && !(now && IsNear(*now, *old)))) return;
  Graphics graphics = own ? *own : Graphics();
  // Works on a copy, as other faces may share the style.
  Style style = look ? *look : Style();
  style.has_material = false;
  style.color = Tables().AddColor(color);
  graphics.style = Tables().AddStyle(style);
  body.SetFaceGraphics(position, graphics);
}

}  // namespace

void PartBodies::Read(const std::string& configuration, bool was_drawn) {
  const auto built = streams_.Read("Contents/" + configuration + "-Partition");
  if (!built || !AddPieces(*built, 1)) throw ReadFailure{};  // the second piece tells how they came to be
  AddImported(configuration, was_drawn);
  if (was_drawn) ShowAsDrawn();
  const Look look = LookOfPart(streams_.Read("Contents/" + configuration).value_or(""));
  if (was_drawn) PaintAsDrawn(look);
  ShowThrough(look);
}

Ref<ReferenceOnTopology> PartBodies::FaceWith(uint32_t identifier) const {
  const auto face = faces_.find(identifier);
  if (face == faces_.end() || !face->second.first) return nullptr;
  return ReferenceTo(*face->second.first, face->second.second);
}

bool PartBodies::AddPieces(std::string_view stream, size_t most, const IsWanted& is_wanted) {
  size_t count = 0;
  for (auto piece = streams_.NextPiece(stream, 0); piece && count < most; ++count) {
    for (TransmittedItem& item : ReadTransmittedBodies(piece->content, 1000 / unit_, options_.parasolid)) {
      // Checked before anything is noted, so that faces of a body that is left out don't get into
      // the tables.
      if (is_wanted && !is_wanted(*item.item)) continue;
      if (options_.read_features) NoteMakers(item);
      NoteFaces(item);
      part_.items.push_back(std::move(item.item));
    }
    piece = streams_.NextPiece(stream, piece->end);
  }
  // Counts pieces, not bodies: a piece without bodies is still a success, and AddImported then
  // looks elsewhere.
  return count > 0;
}

// What comes from other systems and was left as it was; older files have it with the feature that imported it.
void PartBodies::AddImported(const std::string& configuration, bool was_drawn) {
  const auto imported = streams_.Read(configuration + "-FeatureBodies/LocalBodies");
  // Without built bodies the imported ones are the part; otherwise only those that the drawing
  // calls for are added.
  if (imported && part_.items.empty()) AddPieces(*imported, SIZE_MAX);
  else if (imported && was_drawn) AddForgotten(*imported);
  if (!part_.items.empty()) return;
  const auto features = streams_.Read("Contents/" + configuration + "-ResolvedFeatures");
  if (features && features->find("moMBimport_c") != features->npos) AddPieces(*features, SIZE_MAX);
}

// Built bodies may have been made of imported ones. What was drawn beside them is still there.
void PartBodies::AddForgotten(std::string_view imported) {
  // Rounds to whole microns, so that tiny differences rarely matter in the set: 0.0123456 m
  // becomes 12346.
  const auto place = [](Vec3 corner) {
    constexpr double kMicron = 1e-6;
    return std::array{std::llround(corner.x / kMicron), std::llround(corner.y / kMicron),
                      std::llround(corner.z / kMicron)};
  };
  std::set<std::array<long long, 3>> built;
  size_t face_count = 0;
  for (const auto& item : part_.items) {
    for (const Vec3& corner : CornersOf(*item)) built.insert(place(corner));
    if (const BrepData* const body = BodyOf(*item)) face_count += FacesOf(*body).size();
  }
  // If no more faces were drawn than are here already, nothing is taken to be forgotten.
  if (Drawn().face_count() <= face_count) return;
  AddPieces(imported, SIZE_MAX, [&](const RepresentationItem& item) {
    const std::vector<Vec3> corners = CornersOf(item);
    const auto known = std::ranges::count_if(corners, [&](Vec3 corner) { return built.contains(place(corner)); });
    // Wanted if it was drawn and at most half of its corners are in built bodies: of 48, up to 24.
    // With more, it is taken for one that a built body was made of.
    return Drawn().Find(corners) && 2 * static_cast<size_t>(known) <= corners.size();
  });
}

void PartBodies::NoteMakers(const TransmittedItem& item) {
  for (const auto& [position, feature] : item.marks)
    made_faces_.emplace_back(feature, ReferenceTo(static_cast<BrepModel&>(*item.item), position));
}

// Identifiers that several faces have say nothing.
void PartBodies::NoteFaces(const TransmittedItem& item) {
  const auto* const model = As<BrepModel>(item.item.get());
  // An identifier of 0 is passed over. At the second face with the same one, the entry stays but
  // loses its model, so that a third can't claim it and FaceWith gives null.
  for (uint32_t i = 0; model && i < item.faces.size(); ++i)
    if (item.faces[i] == 0) continue;
    else if (const auto [known, is_new] = faces_.try_emplace(item.faces[i], model, i); !is_new)
      known->second.first = nullptr;
}

// Nothing says which bodies are hidden, but those that are shown were drawn.
void PartBodies::ShowAsDrawn() {
  if (part_.items.size() < 2) return;
  std::vector<RepresentationItem*> hidden;
  std::map<size_t, std::vector<RepresentationItem*>> shown;  // by their drawing
  for (const auto& item : part_.items) {
    const std::vector<Vec3> corners = CornersOf(*item);
    if (corners.empty()) continue;
    if (const auto body = Drawn().Find(corners)) shown[*body].push_back(item.get());
    else hidden.push_back(item.get());
  }
  if (shown.empty()) return;  // there is no drawing of this
  for (RepresentationItem* const item : hidden) SetShow(*item, false);
  for (const auto& [body, items] : shown)
    if (items.size() == 1 && items[0]->name().empty()) items[0]->set_name(Drawn().NameOf(body));
}

// Designers may have changed colours without the bodies hearing of it: that of the part, and those of features.
void PartBodies::PaintAsDrawn(const Look& look) {
  const std::string& lists = streams_.DrawnLists();
  if (const auto drawn = LookOfDrawing(lists).color; drawn && look.color)
    for (const auto& item : part_.items)
      if (const auto* const model = As<BrepModel>(item.get()))
        for (uint32_t i = 0; i < model->brep->FaceGraphicsCount(); ++i) PaintFace(*model->brep, i, *drawn, look.color);
  // Comes after the colour of the part: done earlier, a face painted in the part's old colour
  // would be painted over.
  for (const DrawnFace& face : DrawnFacesIn(lists)) {
    const auto known = faces_.find(face.identifier);
    if (!face.color || known == faces_.end() || !known->second.first) continue;
    PaintFace(*known->second.first->brep, known->second.second, *face.color);
  }
}

void PartBodies::ShowThrough(const Look& look) {
  if (!look.alpha) return;
  for (const auto& item : part_.items) {
    const Style* const style = item->graphics() ? Tables().StyleAt(item->graphics()->style) : nullptr;
    // Items without a colour of their own count as having that of the part. The look needs a
    // colour wherever it has an alpha, as it is read here in either case.
    const Color color = (style ? ColorOf(*style) : look.color).value_or(*look.color);
    if (IsNear(color, *look.color)) SetColor(*item, *look.color, *look.alpha);
  }
}

// In metres.
std::vector<Vec3> PartBodies::CornersOf(const RepresentationItem& item) const {
  std::vector<Vec3> corners;
  const BrepData* const body = BodyOf(item);
  if (!body) return corners;
  // The explorer comes to a corner once for each edge of each face that has it, so a box gives 48
  // corners, not 8.
  for (TopExp_Explorer vertex(ShapeOf(*body), TopAbs_VERTEX); vertex.More(); vertex.Next()) {
    const gp_Pnt at = BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current()));
    // Undoes the scale that AddPieces reads with: at a unit of 25.4, 2 becomes 0.0508.
    corners.push_back(Vec3{at.X(), at.Y(), at.Z()} * (unit_ / 1000));
  }
  return corners;
}

const DrawnBodies& PartBodies::Drawn() {
  // Made on first use, so that Read doesn't pay for it where nothing was drawn.
  if (!drawn_) drawn_.emplace(streams_.DrawnLists());
  return *drawn_;
}

}  // namespace kvn::kernel::solidworks
