/*
 * Builds small parts as trees of named fields, turns them into file bytes in memory, reads them
 * back and compares areas, volumes and links with values worked out by hand. Edge and Face make
 * single records, AddBar and AddSheet append whole sets of them to the two lists that a test
 * carries, and Part wraps these lists into a file. A test then goes through Load to see the
 * finished model, or through BodiesOf to see the faces under their surface numbers. Records refer
 * to each other by number, so the numbers of faces and those of edges must stay distinct within a
 * part.
 */
#include <BRepAdaptor_Surface.hxx>
#include <BRepGProp.hxx>
#include <BRep_Tool.hxx>
#include <GProp_GProps.hxx>
#include <Poly_Triangulation.hxx>
#include <TopExp_Explorer.hxx>
#include <cmath>
#include <numbers>

#include "kernel/formats/creo/exact_bodies.h"
#include "kernel/formats/creo_files.h"
#include "kernel/formats/shared/topology_links.h"
#include "kernel/markup/text.h"
#include "kernel/markup/view.h"
#include "kernel/model/part_definition.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Key;
using testing::SizeIs;

constexpr double kPi = std::numbers::pi;

CreoField List(const char* name, std::vector<double> numbers) { return CreoField::Numbers(name, numbers); }

// Three axes of unit length and then the origin, twelve numbers in all; Plane(2) is the plain
// frame with 0, 0, 2 at its end.
CreoField Frame(std::vector<double> origin = {0, 0, 0}) {
  std::vector<double> rows{1, 0, 0, 0, 1, 0, 0, 0, 1};
  rows.insert(rows.end(), origin.begin(), origin.end());
  return List("local_sys", rows);
}

// What one of the two faces beside an edge knows of it: the edge that follows in the contour of
// that face, and whether the contour runs the way the points are listed.
struct Side {
  int face, next;  // edge
  bool is_along;
  std::vector<double> points;  // in the parameters of the face
};

// Both sides describe the same points in space, so they need equally many. They are interleaved
// point by point: u and v on the first face, then u and v on the second. Five points from Arc and
// five from Round thus give 20 numbers. The loop runs over the first side and indexes the second
// unchecked.
CreoField Edge(int number, const Side& a, const Side& b) {
  std::vector<double> points;
  for (size_t i = 0; i < a.points.size(); i += 2)
    points.insert(points.end(), {a.points[i], a.points[i + 1], b.points[i], b.points[i + 1]});
  return {"crv_array",
          {{"crv_id", number},
           List("crv_pnt_dir", {a.is_along ? 1. : -1, b.is_along ? 1. : -1}),
           List("crv_pnt_arr", points),
           {"crv_hdr_geom_ptr[0]", a.face},
           {"crv_hdr_geom_ptr[1]", b.face},
           {"next_crv_hdr_ptr[0]", a.next},
           {"next_crv_hdr_ptr[1]", b.next}}};
}

// The contour is entered at first_edge and followed through the "next" numbers that the edges hold
// for this face. The part is the least u and v, then the greatest u and v.
CreoField Face(int number, int orientation, int first_edge, CreoField surface, std::vector<double> part = {0, 0, 1, 1},
               const std::vector<CreoField>& body = {}) {
  return {"srf_array",
          {{"geom_id", number},
           {"orient", orientation},
           List("envlp", part),
           std::move(surface),
           {"frst_cntr_ptr", {{"frst_cntr_crv_hdr_ptr", first_edge}, {"trv", 1}}},
           {"topol_ref_data", body}}};
}

CreoField Cylinder() { return {"srf_prim_ptr(cylinder)", {Frame(), {"radius", 1.}}}; }
CreoField Plane(double height) { return {"srf_prim_ptr(plane)", {Frame({0, 0, height})}}; }

// Five points 45 degrees apart. The parameters of a plane are its x and y, so Arc(0) runs from (1,
// 0) over (0, 1) to (-1, 0).
std::vector<double> Arc(double from) {  // half a circle in a plane
  std::vector<double> points;
  for (int i = 0; i <= 4; ++i)
    points.insert(points.end(), {std::cos(from + i * kPi / 4), std::sin(from + i * kPi / 4)});
  return points;
}
// On the cylinder of radius 1 the parameters are angle and height, so Round(0, 0) names the very
// points of Arc(0) in the plane at height 0.
std::vector<double> Round(double from, double height) {  // the same on a cylinder
  std::vector<double> points;
  for (int i = 0; i <= 4; ++i) points.insert(points.end(), {from + i * kPi / 4, height});
  return points;
}

// A bar between the planes 1 and 2. Of the halves around it, only 3 has a record.
void AddBar(std::vector<CreoField>& faces, std::vector<CreoField>& edges) {
  // The lower face has orientation -1 and its contour runs counterclockwise in the parameters; the
  // upper and the round one have 1 and run clockwise. Changing one without the other would
  // contradict the edge directions below.
  faces.push_back(Face(1, -1, 10, Plane(0)));
  faces.push_back(Face(2, 1, 12, Plane(2)));
  faces.push_back(Face(3, 1, 15, Cylinder()));
  // The two faces of an edge run through it in opposite directions, which is why exactly one side
  // of each edge here is along. Face 3 closes over 10, 15, 12, 14 and face 4, which exists only as
  // a number in the edges, over 11, 14, 13, 15.
  edges.push_back(Edge(10, {1, 11, true, Arc(0)}, {3, 15, false, Round(0, 0)}));
  edges.push_back(Edge(11, {1, 10, true, Arc(kPi)}, {4, 14, false, Round(kPi, 0)}));
  edges.push_back(Edge(12, {2, 13, false, Arc(0)}, {3, 14, true, Round(0, 2)}));
  edges.push_back(Edge(13, {2, 12, false, Arc(kPi)}, {4, 15, true, Round(kPi, 2)}));
  edges.push_back(Edge(14, {3, 10, false, {kPi, 0, kPi, 2}}, {4, 13, true, {kPi, 0, kPi, 2}}));
  // The seam: one line in space, but at angle 0 for the first half and at a full turn for the
  // second, so that the parameters of each half stay in one piece.
  edges.push_back(Edge(15, {3, 12, true, {0, 0, 0, 2}}, {4, 11, false, {2 * kPi, 0, 2 * kPi, 2}}));
}

// Around a rectangle of a face's parameters, with nothing beside it.
void AddBorder(std::vector<CreoField>& edges, int face, int first, const std::vector<double>& part,
               bool is_hole = false) {
  // Each side gets nine points instead of two, so that the border can follow a curved surface
  // between its corners.
  constexpr int kPieces = 8;
  double corners[5][2]{
      {part[0], part[1]}, {part[2], part[1]}, {part[2], part[3]}, {part[0], part[3]}, {part[0], part[1]}};
  // Exchanging the second and fourth corner reverses the way round while the start stays, as
  // corners 0 and 4 are the same point.
  if (is_hole) std::swap(corners[1], corners[3]);
  for (int i = 0; i < 4; ++i) {
    std::vector<double> points;
    for (int k = 0; k <= kPieces; ++k)
      for (const int c : {0, 1}) points.push_back(corners[i][c] + (corners[i + 1][c] - corners[i][c]) * k / kPieces);
    // The four edges take the numbers from first to first + 3, and the last leads back to the
    // first. The other side names face 0 and has as many zeros as there are coordinates, because
    // Edge reads both sides in step.
    edges.push_back(
        Edge(first + i, {face, first + (i + 1) % 4, true, points}, {0, 0, true, std::vector<double>(points.size())}));
  }
}

// All of a rectangle of parameters.
void AddSheet(std::vector<CreoField>& faces, std::vector<CreoField>& edges, int number, CreoField surface,
              const std::vector<double>& part, int quilt = 7) {
  // Edge numbers start at 1000 times the face number, which keeps sheets apart from each other and
  // from the edges 10 to 15 of the bar.
  AddBorder(edges, number, 1000 * number, part);
  faces.push_back(Face(number, -1, 1000 * number, std::move(surface), part, {{"list_id", quilt}, {"list_type", 57}}));
}

// Two points whose slopes at both ends equal their difference, so the parameter runs evenly along
// a straight line: from (1, 0, 0) to (1, 0, 2) both slopes are (0, 0, 2).
CreoField Spline(const char* name, const std::vector<double>& from, const std::vector<double>& to) {
  std::vector<double> points = from, slopes;
  points.insert(points.end(), to.begin(), to.end());
  for (size_t i = 0; i < 6; ++i) slopes.push_back(to[i % 3] - from[i % 3]);
  return {name, {List("i_pnts", points), List("end_tangts", slopes), List("params", {0, 1})}};
}

// The last two points coincide and their parameters differ by just 1e-7, yet the slopes are those
// of the long piece. A reader has to cope with a piece that has no length.
CreoField LineWithATinyEnd(const std::string& name, double y) {
  return {name + "(spline)",
          {List("i_pnts", {0, y, 0, 2, y, 0, 2, y, 0}), List("tangts", {2, 0, 0, 2, 0, 0, 2, 0, 0}),
           List("params", {0, 1 - 1e-7, 1})}};
}

// Both ends of a grid between two straight lines.
CreoField Grid(const char* name, const std::vector<double>& corner, const std::vector<double>& u,
               const std::vector<double>& v) {
  // Points are listed with v running fastest: for u = (2, 0, 0) and v = (0, 3, 0) they are (0, 0,
  // 0), (0, 3, 0), (2, 0, 0), (2, 3, 0). The slopes are the same at all four corners and the mixed
  // derivatives are zero, so the surface is an even parallelogram.
  std::vector<double> points, along_u, along_v;
  for (const double i : {0, 1})
    for (const double k : {0, 1})
      for (size_t c = 0; c < 3; ++c)
        points.push_back(corner[c] + i * u[c] + k * v[c]), along_u.push_back(u[c]), along_v.push_back(v[c]);
  return {
      name,
      {List("tan_cond", {3, 3}), List("i_points", points), List("end_u_tangts", along_u), List("end_v_tangts", along_v),
       List("end_uv_deriv", std::vector<double>(12)), List("u_params", {0, 1}), List("v_params", {0, 1})}};
}

// A surface, the rectangle of its parameters to cut out, and the exact area of that piece.
struct Sheet {
  CreoField surface;
  std::vector<double> part;  // of its parameters
  double area;
};
// The areas follow from simple geometry. The ruled surface between quarter circles of radius 1 and
// 2 is a quarter ring: (4 - 1) * pi / 4. The grid of 2 by 3 is used up to u = 1.5, which gives 3 *
// 3 = 9. In the cylindrical grid the coordinates are radius, angle and height, so a quarter of u
// is an arc of pi / 2.
std::vector<Sheet> AllSheets() {
  // A quarter turn by one unit. On the cone the unit counts along the axis, not along the slope,
  // so at 45 degrees the area is pi / 2 * 1 / 2 * sqrt(2). The torus whose first radius is 0 is a
  // sphere, where a quarter turn up to 30 degrees gives pi / 2 * sin(pi / 6) = pi / 4.
  const std::vector<double> quarter{0, 0, kPi / 2, 1};
  const auto pole = [](double x, double y) { return CreoField("c_pnts", {List("dum_array", {x, 0, y})}); };
  // With this weight in the middle, a curve of degree 2 is an exact quarter circle. Poles are
  // written already multiplied by their weights: the corner (1, 1) becomes (weight, weight). Half
  // of the parameter is 45 degrees, hence the factor sqrt(0.5) in the area.
  const double weight = std::sqrt(0.5);
  return {
      {{"srf_prim_ptr(cone)", {Frame(), {"half_angle", kPi / 4}}}, quarter, kPi / 4 * std::sqrt(2)},
      {{"srf_prim_ptr(torus)", {Frame(), {"radius1", 3.}, {"radius2", 1.}}},
       {0, 0, kPi / 2, kPi / 2},
       kPi / 2 * (3 * kPi / 2 + 1)},
      {{"srf_prim_ptr(torus)", {Frame(), {"radius1", 0.}, {"radius2", 1.}}}, {0, 0, kPi / 2, kPi / 6}, kPi / 4},
      {{"srf_prim_ptr(tab_cyl)",
        {Frame(), {"curve(conic)", {{"flip", -1}, {"t0", 0.}, {"t1", kPi / 2}, {"c1", 1.}, {"c2", 1.}, Frame()}}}},
       {0, 0, 1, 2},
       kPi},
      {{"srf_prim_ptr(srf_rev)",
        {Frame(),
         {"curve(b_spline)",
          {{"degree", 2},
           List("params", {0, 0, 0, 1, 1, 1}),
           List("weights", {1, weight, 1}),
           {"c_pnts", {pole(1, 0), pole(weight, weight), pole(0, 1)}}}}}},
       {0, 0, kPi / 2, 0.5},  // up to the middle of the arc
       kPi / 2 * std::sqrt(0.5)},
      {{"srf_prim_ptr(ruled_srf)",
        {Frame(),
         {"curve_1(trf_arc)",
          {List("center", {0, 0, 0}),
           {"radius", 1.},
           {"t0", 0.},
           {"t1", kPi / 2},
           List("x_vec", {1, 0, 0}),
           List("y_vec", {0, 1, 0})}},
         {"curve_2(trf_arc)",
          {List("center", {0, 0, 0}),
           {"radius", 2.},
           {"t0", 0.},
           {"t1", kPi / 2},
           List("x_vec", {1, 0, 0}),
           List("y_vec", {0, 1, 0})}}}},
       {0, 0, 1, 1},
       kPi * 3 / 4},
      {{"srf_prim_ptr(ruled_srf)", {Frame(), LineWithATinyEnd("curve_1", 0), LineWithATinyEnd("curve_2", 3)}},
       {0, 0, 1 - 2e-7, 1},
       6},
      {{"srf_prim_ptr(fillet_srf)",
        {Spline("pnt_spline", {1, 0, 0}, {1, 0, 2}),
         Spline("ctr_spline", {0, 0, 0}, {0, 0, 2}),
         {"tan_spline",
          {List("i_pnts", {0, 0, 1, 0, 0, 1}), List("end_tangts", std::vector<double>(6)), List("params", {0, 1})}},
         {"par_v_0", 0.},
         {"par_v_1", 1.}}},
       quarter,
       kPi},
      {Grid("srf_prim_ptr(splsrf)", {0, 0, 0}, {2, 0, 0}, {0, 3, 0}), {0, 0, 1.5, 1}, 9},  // it goes on behind its end
      {{"srf_prim_ptr(cyl_splsrf)", {Frame(), Grid("splsrf", {1, 0, 0}, {0, 2 * kPi, 0}, {0, 0, 1})}},
       {0, 0, 0.25, 1},
       kPi / 2},
      {{"srf_prim_ptr(b_splsrf)",
        {List("degree", {1, 1}), List("u_params", {0, 0, 1, 1}), List("v_params", {0, 0, 1, 1}),
         List("c_pnts", {0, 0, 0, 0, 2, 0, 3, 0, 0, 3, 2, 0})}},
       {0, 0, 1, 1},
       6}};
}

std::string GeometryOf(const std::vector<CreoField>& faces, const std::vector<CreoField>& edges,
                       std::vector<CreoField> more = {}) {
  // The two main arrays go in front of whatever else a test adds, such as quilts.
  more.insert(more.begin(), {{"srf_array", faces}, {"crv_array", edges}});
  return CreoData({"Sld_VisGeom", {{"active_geom", more}}});
}

std::string Part(const std::vector<CreoField>& faces, const std::vector<CreoField>& edges,
                 const std::vector<CreoField>& more = {}) {
  // The unit is a millimetre given in inches, and with it the numbers of the tests come back
  // unscaled: the bar of radius 1 and height 2 keeps the volume 2 * pi.
  return CreoFile("PART", {CreoUnit(1 / 25.4), {"VisibGeom", GeometryOf(faces, edges, more)}});
}

CreoField Quilt(int number, int attributes) {
  return {"qlt_array", {{"quilt_id", number}, List("attr", {double(attributes), 0}), {"first_geom_ptr", 0}}};
}

// Mass is the plain area here, as no density is set; the last argument is the relative error
// allowed in the integration.
double AreaOf(const TopoDS_Shape& shape) {
  GProp_GProps area;
  BRepGProp::SurfaceProperties(shape, area, 1e-6);
  return area.Mass();
}

// Stops before a model is made, so a test can ask which surface number led to which faces. The
// scale 1 leaves lengths as they are written.
creo::PartBodies BodiesOf(const std::string& file) {
  Allowance allowance(file.size());
  return creo::ReadBodies(creo::Sections(file, allowance), 1);
}

TEST(CreoBodiesTest, ABarWithAHiddenHalf) {
  std::vector<CreoField> faces, edges;
  AddBar(faces, edges);
  // A sheet of its own quilt, whose attributes 0x201 must keep it out of the items: the bar alone
  // is expected below.
  AddSheet(faces, edges, 5, Plane(5), {0, 0, 1, 1}, 8);  // shows a thread
  const LoadedModel loaded =
      Load(Source::Memory("bar.prt.2", Part(faces, edges, {{"qlt_array", {Quilt(8, 0x201)}}})), Everything());
  ASSERT_EQ(loaded.status, ReadStatus::Read);
  const auto& items = loaded.model->roots.at(0)->part->items;
  ASSERT_THAT(items, SizeIs(1));
  const auto* const bar = As<BrepModel>(items[0].get());
  ASSERT_TRUE(bar && bar->solid);
  GProp_GProps volume;
  BRepGProp::VolumeProperties(ShapeOf(*bar->brep), volume);
  // Radius 1 and height 2 give a volume of pi * 2; the area is 4 * pi around and pi for each end.
  // Both hold only if the half without a record has been filled in from its edges.
  EXPECT_NEAR(volume.Mass(), 2 * kPi, 1e-6);
  EXPECT_NEAR(AreaOf(ShapeOf(*bar->brep)), 6 * kPi, 1e-6);
}

// What the system says of a hole: a sign among its letters, a place in shares of the box, a leader to an edge.
// They lead to the edge where their leader ends, and to what their feature has made.
TEST(CreoBodiesTest, NotesAboutFeatures) {
  std::vector<CreoField> faces, edges;
  AddBar(faces, edges);
  // The round face gets the feature number that the note below names as its owner, and this is how
  // the note finds it.
  faces[2].fields.push_back({"feat_id", 9});
  const auto line = [](const char* text) {
    return CreoField("line_array", {{"text_array", {{"text_array", {{"text_value", text}}}}}});
  };
  // The offsets are 1, 2 and 3 times the size of the box, counted from its lowest corner. With a
  // box from (-1, -1, 0) to (1, 1, 2) that is (1, 3, 6), where the leader is expected to start.
  std::vector<CreoField> place;
  for (const int axis : {0, 1, 2})
    place.push_back({"att_offsets", {{"offset_type", 53 + axis}, {"offset", 1. + axis}}});
  // The number is that of edge 10 of the bar, whose first point (1, 0, 0) is where the leader is
  // expected to end.
  const CreoField end("end_att", {{"type", 41}, {"attach_id", 10}});
  const CreoField note("notes",
                       {{"dtl_named_item", {{"name", "Note_0"}}},
                        {"note_text", {{"line_array", {line("M3 \1x\2 5"), line("2 HOLES")}}}},
                        {"p_sld_info2", {{"owner_type", 3}, {"owner_id", 9}}},
                        {"note_ldr", {{"note_att", {{"att_offsets", place}}}, {"ldr_paths", {{"ldr_paths", {end}}}}}}});
  // Text without place, owner or leader: it must still come as a markup, but with nothing drawn.
  const CreoField comment("notes", {{"note_text", {{"line_array", {line("for lists")}}}}});
  const CreoField box("disp_outl_info", {List("disp_outline", {-1, -1, 0, 1, 1, 2})});
  // A matrix of four rows whose columns are the directions of the screen in the model: right is
  // (1, 0, 0), up is (0, 0, -1), and towards the viewer is (0, 1, 0). The checks of the reading
  // direction and of the camera rest on these.
  const CreoField view = List("orient", {1, 0, 0, 0, 0, 0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1});
  // The same up, but right and towards the viewer reversed, so a text laid out for the other view
  // would be seen from its back.
  const CreoField behind = List("orient", {-1, 0, 0, 0, 0, 0, -1, 0, 0, -1, 0, 0, 0, 0, 0, 1});
  // Four rows of four numbers, unlike the twelve that Frame writes under the same name.
  const CreoField screen = List("local_sys", {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1});
  const CreoField window = List("fit_outline", {0, 0, 0, 9, 9, 0});
  const LoadedModel loaded = Load(
      Source::Memory("bar.prt.2", CreoFile("PART", {CreoUnit(1 / 25.4),
                                                    {"BasicData", CreoData({"Sld_BasicData", {box}})},
                                                    {"ModelView#0", CreoData({"View", {view}})},
                                                    {"ModelView#1", CreoData({"View", {view, screen, window}})},
                                                    {"ModelView#2", CreoData({"View", {behind, screen, window}})},
                                                    {"Notes", CreoData({"Sld_Notes", {{"notes", {note, comment}}}})},
                                                    {"VisibGeom", GeometryOf(faces, edges)}})),
      Everything());
  ASSERT_EQ(loaded.status, ReadStatus::Read);
  const PartDefinition& part = *loaded.model->roots.at(0)->part;
  const std::vector<const Markup*> markups = MarkupsOf(part.annotations);
  ASSERT_THAT(markups, SizeIs(2));
  EXPECT_THAT(As<TextMarkup>(markups[0])->texts, ElementsAre("M3 ↧ 5", "2 HOLES"));
  EXPECT_EQ(markups[0]->reading->y, (Vec3{0, 0, -1})) << "as it was seen last, from above";
  const std::vector<double>& drawn = markups[0]->tessellation->coordinates;
  EXPECT_THAT(std::vector(drawn.begin(), drawn.begin() + 6), ElementsAre(1, 3, 6, 1, 0, 0)) << "the leader";
  ASSERT_THAT(markups[0]->linked_items, SizeIs(2));
  const auto* const edge = As<ReferenceOnTopology>(markups[0]->linked_items[0]->target());
  ASSERT_TRUE(edge && edge->item_kind == Kind::Edge);
  const std::vector<TopoDS_Face> all = FacesOf(*edge->brep.get());
  GProp_GProps length;
  BRepGProp::LinearProperties(ShapeAt(all, *edge), length);
  // The centre of mass of a half circle of radius 1 lies 2 / pi from its centre, on the side of
  // positive y for edge 10. The other half would give -2 / pi, so this tells the two apart.
  EXPECT_NEAR(length.CentreOfMass().Distance({0, 2 / kPi, 0}), 0, 1e-6) << "half of the lower circle";
  // The feature's face comes after the edge of the leader. Its index is looked up in the faces
  // taken from the edge's body.
  const auto* const face = As<ReferenceOnTopology>(markups[0]->linked_items[1]->target());
  ASSERT_TRUE(face && face->item_kind == Kind::Face);
  EXPECT_NEAR(AreaOf(all.at(face->indices.at(0))), 2 * kPi, 1e-6) << "half of what is round";
  EXPECT_THAT(As<TextMarkup>(markups[1])->texts, ElementsAre("for lists"));
  EXPECT_FALSE(markups[1]->tessellation);
  ASSERT_THAT(part.views, SizeIs(3)) << "it opens so that its notes can be read";
  EXPECT_THAT(part.views[0]->annotations, SizeIs(2));
  EXPECT_THAT(part.views[1]->annotations, IsEmpty()) << "from there they can't";
  const Camera& camera = *part.views[2]->scene_display_parameters->camera;
  EXPECT_TRUE(part.views[2]->is_default_view);
  EXPECT_EQ(Normalized(camera.location - camera.look_at), (Vec3{0, 1, 0}));
}

TEST(CreoBodiesTest, SurfacesOfAllKinds) {
  std::vector<CreoField> faces, edges;
  const std::vector<Sheet> sheets = AllSheets();
  // Numbers start at 1, since 0 stands for no face in the borders.
  for (size_t i = 0; i < sheets.size(); ++i)
    AddSheet(faces, edges, static_cast<int>(i) + 1, sheets[i].surface, sheets[i].part);
  const creo::PartBodies bodies = BodiesOf(Part(faces, edges));
  for (size_t i = 0; i < sheets.size(); ++i) {
    const auto made = bodies.faces.find(static_cast<int>(i) + 1);
    ASSERT_TRUE(made != bodies.faces.end() && made->second.size() == 1) << sheets[i].surface.name;
    EXPECT_NEAR(AreaOf(made->second[0]), sheets[i].area, 1e-4) << sheets[i].surface.name;
  }
}

// One record may stand for faces that lie within the holes of others.
TEST(CreoBodiesTest, RingsWithinRings) {
  std::vector<CreoField> faces, edges;
  // The small square comes first in the record although it lies within the hole of a later
  // contour, so the order of contours can't tell which belong together.
  AddSheet(faces, edges, 1, Plane(0), {3, 3, 6, 6});
  // Adds a further contour to the one face record; trv is -1 for a hole and 1 for an outer ring,
  // in step with the direction of the border.
  const auto add = [&](int first, const std::vector<double>& part, bool is_hole) {
    AddBorder(edges, 1, first, part, is_hole);
    faces[0].fields.push_back({"next_cntr_ptr", {{"frst_cntr_crv_hdr_ptr", first}, {"trv", is_hole ? -1 : 1}}});
  };
  add(10, {0, 0, 9, 9}, false);
  add(20, {1, 1, 8, 8}, true);
  add(30, {4, 4, 5, 5}, true);
  const creo::PartBodies bodies = BodiesOf(Part(faces, edges));
  std::vector<double> areas;
  for (const TopoDS_Face& face : bodies.faces.at(1)) areas.push_back(AreaOf(face));
  // The outer frame is 81 - 49 = 32 and the inner one 9 - 1 = 8. The frame is expected first,
  // although the record starts with the inner square.
  EXPECT_THAT(areas, ElementsAre(testing::DoubleNear(32, 1e-6), testing::DoubleNear(8, 1e-6)));
}

// Such surfaces lie in layers, and each edge may name another one.
TEST(CreoBodiesTest, CirclesMayRunRoundTwice) {
  constexpr int kPieces = 144;
  std::vector<double> points, slopes, places;
  for (int i = 0; i <= kPieces; ++i) {
    // The parameter from 0 to 1 covers two full turns, 5 degrees a piece. The slopes are
    // derivatives by this parameter, hence their factor 4 * pi.
    const double at = double(i) / kPieces, angle = 4 * kPi * at;
    places.push_back(at), points.insert(points.end(), {std::cos(angle), std::sin(angle), 0});
    slopes.insert(slopes.end(), {-4 * kPi * std::sin(angle), 4 * kPi * std::cos(angle), 0});
  }
  const CreoField surface(
      "srf_prim_ptr(tab_cyl)",
      {Frame(), {"curve(spline)", {List("params", places), List("i_pnts", points), List("tangts", slopes)}}});
  std::vector<CreoField> faces, edges, others;
  // From 0.5 to 0.625 is the first quarter of the second turn; from 0 to 0.125 in the next line is
  // the same place in space on the first turn.
  AddSheet(faces, edges, 1, surface, {0.5, 0, 0.625, 2});
  AddSheet(faces, others, 1, surface, {0, 0, 0.125, 2});
  // Both sheets have number 1 and so the same edge numbers. The second record goes, and its upper
  // edge replaces that of the first: one contour now has three edges on the second turn and one on
  // the first.
  faces.pop_back(), edges[2] = others[2];
  AddSheet(faces, edges, 2, surface, {0, 0, 1, 2});  // its points are too far apart to tell their rounds
  const creo::PartBodies bodies = BodiesOf(Part(faces, edges));
  // Eight pieces over two turns leave a quarter turn between the points of sheet 2, and no face is
  // expected of it.
  ASSERT_THAT(bodies.faces, ElementsAre(Key(1)));
  const TopoDS_Face& face = bodies.faces.at(1).at(0);
  EXPECT_EQ(BRepAdaptor_Surface(face).GetType(), GeomAbs_Cylinder);
  // A quarter of a circle of radius 1 times the height 2, not a turn more.
  EXPECT_NEAR(AreaOf(face), kPi, 1e-5);
}

// Surfaces, quilts and bodies are painted, named and hidden by their numbers, quilts also with the feature that made them.
TEST(CreoBodiesTest, WhatIsSaidOfBodies) {
  std::vector<CreoField> faces, edges;
  for (const int number : {1, 2, 3}) AddSheet(faces, edges, number, Plane(number), {0, 0, 1, 1}, 10 * number);
  const auto quilt = [](int number, int feature) {
    return CreoField("qlt_array", {{"quilt_id", number}, {"feat_id", feature}, {"first_geom_ptr", 0}});
  };
  const auto color = [](double red) {
    return CreoField("color_tab", {List("color_rgb", {red, 0, 0}), {"transmission", 0.}});
  };
  const auto painted = [](int element, double index) {
    return CreoField("element_colors", {{"element_id", element}, List("color_inds", {index, -1})});
  };
  // Hides two things by different kinds of number: 5 is the feature of quilt 20, and 30 is a quilt
  // itself.
  const CreoField layer("layers", {List("ids", {5, 30}), List("types", {3, 57}), {"operation", 3}});
  const CreoField name("item_names", {{"name", "Cover"}, {"obj_id", 10}, {"obj_type", 57}});
  // Colours are picked by their place in the table, counted from 0: quilt 10 has index 1 and thus
  // the full red that is checked below.
  const CreoField summary(
      "neut_part",
      {{"colors", {{"color_tab", {color(0.5), color(1)}}, {"element_colors", {painted(-1, 0), painted(10, 1)}}}},
       {"layers", {layer}},
       {"item_names", {name}}});
  const CreoField geometry(
      "active_geom",
      {{"srf_array", faces}, {"crv_array", edges}, {"qlt_array", {quilt(10, 4), quilt(20, 5), quilt(30, 6)}}});
  const std::string file = CreoFile("PART", {CreoUnit(1),
                                             {"VisibGeom", CreoData({"Sld_VisGeom", {geometry}})},
                                             {"NeuPrtSld", CreoData({"Sld_NeutPart", {summary}})}});
  const LoadedModel loaded = Load(Source::Memory("quilts.prt.1", file), Everything());
  const auto& items = loaded.model->roots.at(0)->part->items;
  ASSERT_THAT(items, SizeIs(3));
  EXPECT_EQ(items[0]->name(), "Cover");
  EXPECT_EQ(ColorOf(*items[0]), (Color{1, 0, 0}));
  // An item without graphics counts as shown, since only a cleared flag hides it.
  const auto is_shown = [&](size_t i) {
    return !items[i]->graphics() || items[i]->graphics()->behaviour & GraphicsBehaviourShow;
  };
  EXPECT_TRUE(is_shown(0));
  EXPECT_FALSE(is_shown(1)) << "with the feature that made it";
  EXPECT_FALSE(is_shown(2));
}

TEST(CreoBodiesTest, WhatIsDamagedCostsItself) {
  std::vector<CreoField> faces, edges;
  AddBar(faces, edges);
  AddSheet(faces, edges, 5, {"srf_prim_ptr(unheard_of)", {Frame()}}, {0, 0, 1, 1});
  edges.erase(edges.begin() + 2);  // an edge of the upper plane and of the half that has a record
  const creo::PartBodies bodies = BodiesOf(Part(faces, edges));
  // Face 1 needs just the edges 10 and 11, which are still there. Faces 2 and 3 have lost edge 12
  // from their contours, and nothing may come of the half without a record or of the unknown
  // sheet.
  EXPECT_THAT(bodies.faces, ElementsAre(Key(1)));
  EXPECT_FALSE(TopExp_Explorer(bodies.all, TopAbs_SOLID).More());
}

// What lies between known faces has borders at least.
TEST(CreoBodiesTest, UnknownSurfacesComeAsTriangles) {
  std::vector<CreoField> faces, edges;
  AddBar(faces, edges);
  faces[1] = Face(2, 1, 12, {"srf_prim_ptr(unheard_of)", {Frame()}});
  const creo::PartBodies bodies = BodiesOf(Part(faces, edges));
  // Four faces again: the one of unknown surface and the half without a record are both made up
  // from what surrounds them.
  ASSERT_THAT(bodies.faces, SizeIs(4));
  TopLoc_Location place;
  const Handle(Poly_Triangulation) mesh = BRep_Tool::Triangulation(bodies.faces.at(2).at(0), place);
  ASSERT_FALSE(mesh.IsNull());
  // Half cross products are added as vectors, so a triangle turned the wrong way would take away
  // from the sum. The upper border has eight points 45 degrees apart, which makes 8 * sin(45
  // degrees) / 2 = 2 * sqrt(2).
  gp_XYZ area;
  for (int i = 1; i <= mesh->NbTriangles(); ++i) {
    const gp_XYZ a = mesh->Node(mesh->Triangle(i)(1)).XYZ(), b = mesh->Node(mesh->Triangle(i)(2)).XYZ(),
                 c = mesh->Node(mesh->Triangle(i)(3)).XYZ();
    area += (b - a).Crossed(c - a) / 2;
  }
  EXPECT_NEAR(area.Z(), 2 * std::sqrt(2), 1e-9) << "an octagon that looks up";
}

TEST(CreoBodiesTest, Triangles) {
  const auto point = [](double x, double y, double z) { return CreoField("vtx_har", {List("xyz", {x, y, z})}); };
  const auto facet = [](int a, int b, int c) {
    return CreoField("facet_har", {{"vtx_ptr[0]", a}, {"vtx_ptr[1]", b}, {"vtx_ptr[2]", c}});
  };
  // A closed tetrahedron: the facets count the points from 0, look outwards, and use each side
  // once in either direction.
  const CreoField quilt("new_faceted_qlt_array",
                        {{"vtx_har", {point(0, 0, 0), point(2, 0, 0), point(0, 2, 0), point(0, 0, 2)}},
                         {"facet_har", {facet(0, 2, 1), facet(0, 1, 3), facet(1, 2, 3), facet(0, 3, 2)}}});
  const LoadedModel loaded =
      Load(Source::Memory("scan.prt.1", Part({}, {}, {{"new_faceted_qlt_array", {quilt}}})), Everything());
  const auto& items = loaded.model->roots.at(0)->part->items;
  ASSERT_THAT(items, SizeIs(1));
  EXPECT_TRUE(items[0]->tessellation());
}

std::string PartWithLongBorders() {
  // Each edge has 4001 points with two pairs of parameters, 16004 numbers. The count of a list
  // takes two bytes with 15 bits of use, so more than 8190 corners would not fit.
  constexpr int kFaces = 30, kCorners = 4000;
  std::vector<double> ring;
  for (int i = 0; i <= kCorners; ++i)
    ring.insert(ring.end(), {std::cos(i * 2 * kPi / kCorners), std::sin(i * 2 * kPi / kCorners)});
  std::vector<CreoField> faces{Face(1, 1, 2, Plane(0))}, edges;
  for (int i = 2; i < kFaces; ++i) {
    faces.push_back(Face(i, 1, i, {"srf_prim_ptr(unheard_of)", {Frame()}}));
    // A whole circle as one edge that follows itself on both sides. All 28 unknown faces share
    // their border with plane 1, so the work grows with faces times corners.
    edges.push_back(Edge(i, {i, i, true, ring}, {1, i, true, ring}));
  }
  return Part(faces, edges);
}

}  // namespace

std::string CreoPart() {
  std::vector<CreoField> faces, edges;
  AddBar(faces, edges);
  // The sheets are numbered from 21 on, clear of the faces 1 to 4 of the bar.
  int number = 20;
  for (const Sheet& sheet : AllSheets()) AddSheet(faces, edges, ++number, sheet.surface, sheet.part);
  return Part(faces, edges);
}

std::string CreoPartWithLongBorders() { return PartWithLongBorders(); }

}  // namespace kvn::kernel
