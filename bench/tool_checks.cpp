// What the tools answer, checked by what must hold for any body: parts of a cut make the whole, a copy is equal to its
// original, the outline of a drawing is that of the picture; and beside Open CASCADE, where it has the same tool.
//
//   tool_checks [-s seconds] [-t tool] file…      prints what falls short, and a row for each tool at the end
//
// Each tool has some seconds for each file, in a process of its own: none can spoil the next. Where both disagree, Open
// CASCADE may be the one that is wrong.
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_Common.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepClass3d_SolidClassifier.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepGProp.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GProp_GProps.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <map>
#include <numeric>
#include <optional>
#include <random>
#include <set>

#include "base/files.h"
#include "base/report.h"
#include "kernel/engines/adaptation.h"
#include "kernel/engines/collision.h"
#include "kernel/engines/comparison_model.h"
#include "kernel/engines/hidden_lines.h"
#include "kernel/engines/mass_properties.h"
#include "kernel/engines/modeller_session.h"
#include "kernel/engines/planar_cut.h"
#include "kernel/engines/projection.h"
#include "kernel/engines/section.h"
#include "kernel/engines/sewing.h"
#include "kernel/engines/simplification.h"
#include "kernel/formats/load.h"
#include "kernel/formats/write.h"
#include "kernel/geometry/curve_query.h"
#include "kernel/model/model_file.h"
#include "kernel/topology/placed_shape.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

// The tally of one tool over the files. The process of a tool raises the first three, its parent
// raises unfinished once that process has ended. As the parent waits for the child, plain integers
// do.
struct Row {
  int asked, refused, wrong, unfinished;
};
Row* row;  // of the tool that is being checked; shared with the process that prints the summary
// Set before a process is forked, so that the child and the parent that reports its crash name the
// same file and tool.
const char* file_name;
const char* tool_name;

// Reports one deviation and counts it. The count goes to shared memory first, so it outlives this
// process. The attribute lets the compiler check the values against the format; text beyond 999
// characters is cut off.
[[gnu::format(printf, 1, 2)]] void Wrong(const char* format, ...) {
  ++row->wrong;
  char text[1000];
  va_list values;
  va_start(values, format);
  std::vsnprintf(text, sizeof text, format, values);
  va_end(values);
  std::printf("%s: %s: %s\n", file_name, tool_name, text);
  std::fflush(stdout);  // before time is up
}

// The share refers to the larger of the two, and room is added as a length, area or volume of its
// own. With a share of 1e-3, 1000 and 1000.9 are near, as 0.9 is below 1.0009. Without room, 0 is
// near to nothing but 0.
bool IsNear(double a, double b, double share, double room = 0) {
  return std::abs(a - b) <= share * std::max(std::abs(a), std::abs(b)) + room;
}

// A part, where it was modelled.
struct Body {
  // The place in Model::placed where the body was first met, which is what messages print.
  size_t number;
  // Borrowed from the loaded file, which has to outlive it. CheckFile takes up items with a brep
  // only, so Shape() needn't ask.
  BrepModel* item;
  // Measured once by CheckFile without a placement, as the box is; the checks take it as the
  // expected size.
  MassProperties size;
  Box box;

  TopoDS_Shape Shape() const { return ShapeOf(*item->brep); }
  Vec3 Middle() const { return (box.min + box.max) * 0.5; }
};

// Its faces alone: to Open CASCADE, what is inside of a solid has no distance from it.
TopoDS_Shape Surface(const TopoDS_Shape& shape) {
  TopoDS_Compound faces;
  BRep_Builder().MakeCompound(faces);
  for (TopExp_Explorer face(shape, TopAbs_FACE); face.More(); face.Next()) BRep_Builder().Add(faces, face.Current());
  return faces;
}

// Open CASCADE takes minutes for the distance of large shapes, or of threads.
bool AreSmall(const TopoDS_Shape& first, const TopoDS_Shape& second) {
  // The product of both numbers of faces, as each may have to be compared with each: 54 by 54 is
  // 2916 and passes, 55 by 55 is 3025 and doesn't.
  size_t pairs = 1;
  for (const TopoDS_Shape& shape : {first, second}) {
    const std::vector<TopoDS_Face> faces = FacesOf(*FromShape(shape));
    // In this enumeration plane, cylinder, cone, sphere and torus come first; what follows are
    // splines, swept and offset surfaces. One such face is enough to leave the shape out.
    if (std::ranges::any_of(faces, [](const auto& f) { return BRepAdaptor_Surface(f).GetType() > GeomAbs_Torus; }))
      return false;
    pairs *= faces.size();
  }
  return pairs < 3000;
}

// What the tools work on. placed has the visible bodies where they stand, repeated parts included;
// bodies has each exact one once, without placement. Checks may change the file and draw random
// numbers, as each runs on its process's own copy.
struct Model {
  ModelFile& file;
  std::vector<PlacedBody> placed;
  std::vector<Body> bodies;
  // A fixed seed: since each tool is forked from the same state, it draws the same numbers with
  // and without -t, and a finding can be repeated.
  std::mt19937 random{1};

  double Between(double a, double b) { return std::uniform_real_distribution<double>(a, b)(random); }
  Vec3 PointIn(const Box& box) {
    // Within braces the calls run from left to right, so the three numbers fall to the same axes
    // with each compiler. In round brackets their order would be open.
    return {Between(box.min.x, box.max.x), Between(box.min.y, box.max.y), Between(box.min.z, box.max.z)};
  }
  Vec3 Direction() { return Normalized(Vec3{Between(-1, 1), Between(-1, 1), Between(-1, 1)}); }
};

ProgressScope progress("", 100);

// Calls the function for each body, in an order that meets different ones soon. A refusal is an answer.
template <class Check>
void ForEachBody(Model& model, bool closed_only, Check&& check) {
  // Shuffled indices, of which the first 40 are tried: neighbours in a file are often alike. The
  // cut comes before open bodies are passed over, so closed_only may leave fewer than 40.
  std::vector<size_t> order(model.bodies.size());
  std::iota(order.begin(), order.end(), 0);
  std::shuffle(order.begin(), order.end(), model.random);
  constexpr size_t kMost = 40;
  if (order.size() > kMost) order.resize(kMost);
  for (const size_t i : order) {
    const Body& body = model.bodies[i];
    // An open body isn't counted as asked, since the tool never gets to see it.
    if (closed_only && !body.size.closed) continue;
    ++row->asked;
    // A refusal ends the check of this body alone and the next one follows. Other standard
    // exceptions pass through to CheckFile, which counts them as wrong and so ends the tool.
    try {
      check(body);
    } catch (const GeometryError&) {
      ++row->refused;
    } catch (const Standard_Failure&) {  // of Open CASCADE's own tool: ours never throw it
    }
  }
}

// Exact geometry is measured as such, and anything else by its mesh, as a cut may return either.
// Without a mesh the volume is 0, which then shows as a missing part in the caller's sum.
double VolumeOf(const RepresentationItem& item) {
  const auto* const exact = As<BrepModel>(&item);
  if (exact && exact->brep) return PropertiesOf(*exact->brep).volume.mass;
  // tessellation() can't be called on a const item, while callers here hold const references.
  const auto* const mesh = As<Tessellation3D>(const_cast<RepresentationItem&>(item).tessellation());
  return mesh ? PropertiesOf(*mesh).volume.mass : 0;
}

// --- masses

struct MeshSize {
  double area = 0, volume = 0;
};
// Area and volume straight from the triangles, independent of the kernel's own mass properties.
// Each triangle spans a tetrahedron with point o; its signed volumes cancel where they lie outside
// of the body. The corners (1,0,0), (0,1,0), (0,0,1) seen from o add 1/6.
MeshSize SizeOf(const PartMesh& part) {
  MeshSize size;
  for (const MeshTriangle& t : part.triangles) {
    // Measured from a point of the mesh and not from the origin, so that a small body far away
    // doesn't lose its digits in large products.
    const Vec3 o = part.points[0], a = part.points[t.points[0]] - o, b = part.points[t.points[1]] - o,
               c = part.points[t.points[2]] - o;
    size.area += Length(Cross(b - a, c - a)) / 2, size.volume += Dot(a, Cross(b, c)) / 6;
  }
  // A mesh whose triangles all face inwards sums to a negative volume, hence the absolute value.
  return {size.area, std::abs(size.volume)};
}

// Where both disagree, the fine mesh decides.
void Masses(Model& model) {
  PartMeshes meshes(PartMeshes::Exact);
  ForEachBody(model, false, [&](const Body& body) {
    const auto& [surface, volume, closed] = body.size;
    // Wrong needs two things: a difference above one in a thousand, and the mesh being closer to
    // the other result. With 100 here, 101 there and 100.4 by the mesh nothing is reported, as 0.4
    // is less than 0.6.
    const auto expect = [&](const char* what, double ours, double theirs, double of_mesh) {
      if (!IsNear(ours, theirs, 1e-3) && std::abs(ours - of_mesh) > std::abs(theirs - of_mesh))
        Wrong("body %zu has %s of %g, by Open CASCADE %g, its mesh %g", body.number, what, ours, theirs, of_mesh);
    };
    GProp_GProps theirs, their_surface;
    BRepGProp::SurfaceProperties(body.Shape(), their_surface, 1e-5);
    const auto [mesh_area, mesh_volume] = SizeOf(*meshes.At(*body.item, {}).part);
    expect("an area", surface.mass, their_surface.Mass(), mesh_area);
    // An open body encloses no volume to compare with.
    if (closed) {
      BRepGProp::VolumeProperties(body.Shape(), theirs, 1e-5);
      expect("a volume", volume.mass, std::abs(theirs.Mass()), mesh_volume);
    }
    const struct {
      const char* name;
      Matrix4x4 placement;
    } places[] = {{"turned", Matrix4x4(Placement{{10, 20, -30}, {0.6, 0.8, 0}, {0, 0, 1}})},
                  {"far", Matrix4x4(Placement{{1e6, 2e6, -3e5}})},
                  {"in inches", Matrix4x4(Placement{}, {25.4, 25.4, 25.4})},
                  {"tiny", Matrix4x4(Placement{}, {1e-3, 1e-3, 1e-3})},
                  {"mirrored", Matrix4x4(Placement{}, {-1, 1, 1})},
                  {"stretched", Matrix4x4(Placement{}, {1, 2, 3})}};
    // The same body measured under a placement has to be as closed as before, with its volume
    // multiplied by the determinant: 25.4 cubed, or 16387.064, in inches and 1 * 2 * 3 = 6 when
    // stretched. A mirror has -1, so the sign is dropped.
    for (const auto& [name, placement] : places) {
      const MassProperties there = PropertiesOf(*body.item->brep, placement);
      const double wanted = volume.mass * std::abs(placement.Determinant());
      if (there.closed != closed) Wrong("body %zu is closed or not, but %s the other", body.number, name);
      else if (!IsNear(there.volume.mass, wanted, 1e-4))
        Wrong("body %zu %s has a volume of %g, not %g", body.number, name, there.volume.mass, wanted);
      // The centre of mass moves along with an affine map, also with one that stretches, so the
      // old centre can be transformed. The room is 3e-4 of the unplaced diagonal: 0.03 for one of
      // 100.
      const Vec3 center = placement.TransformPoint(volume.center);
      if (closed && Distance(there.volume.center, center) > 1e-4 * body.box.Diagonal() * 3)
        Wrong("body %zu %s has its centre %g off", body.number, name, Distance(there.volume.center, center));
    }
  });
}

// Two meshes are checked: the item's own tessellation by its size, and the finer one of PartMeshes
// by its box and by the faces it lost.
void Meshes(Model& model) {
  PartMeshes meshes(PartMeshes::Exact);
  ForEachBody(model, false, [&](const Body& body) {
    const auto* const mesh = As<Tessellation3D>(body.item->tessellation());
    if (!mesh) return Wrong("body %zu has no mesh", body.number);
    const MassProperties size = PropertiesOf(*mesh);
    if (!IsNear(size.surface.mass, body.size.surface.mass, 0.03))
      Wrong("body %zu has an area of %g, its mesh %g", body.number, body.size.surface.mass, size.surface.mass);
    // Thin bodies need the extra room, as a small shift of a large face is much of their volume.
    // For a plate of 100 x 100 x 0.1 the volume is 1000: the share allows 30, and 0.002 times the
    // area of 20040 another 40.
    if (body.size.closed && !IsNear(size.volume.mass, body.size.volume.mass, 0.03, 2e-3 * size.surface.mass))
      Wrong("body %zu has a volume of %g, its mesh %g", body.number, body.size.volume.mass, size.volume.mass);
    const PartMesh& fine = *meshes.At(*body.item, {}).part;
    // The box of the exact geometry against that of the triangles, by the distance of their
    // corners. Chords cut curved faces short by up to the sag, so some of that is granted.
    const Box seen = fine.Tree().box();
    const double off = std::max(Distance(seen.min, body.box.min), Distance(seen.max, body.box.max));
    if (off > 3 * fine.sag + 1e-3 * body.box.Diagonal())
      Wrong("body %zu has a box that is %g off its mesh", body.number, off);
    if (!fine.lost.empty()) Wrong("body %zu lacks %zu faces in its mesh", body.number, fine.lost.size());
  });
}

// --- planes

struct CutPlane {
  // A plane to cut along, by a point on it and its normal. Cuts takes both sides of it in turn.
  Vec3 at, normal;
  bool is_corner = false;  // with a second one, upright on the first
};

// Along the largest of its flat faces, if it has any.
std::optional<CutPlane> PlaneOfFace(const PartMesh& part) {
  // Gathers the triangles by their face, drops faces that are curved or empty, and returns the
  // plane of the largest one left, or nothing.
  struct Sum {
    double area = 0;
    CutPlane plane;
    bool is_flat = true;
  };
  std::vector<Sum> faces(part.face_count);
  for (const MeshTriangle& t : part.triangles) {
    const Vec3 a = part.points[t.points[0]];
    const Vec3 area = Cross(part.points[t.points[1]] - a, part.points[t.points[2]] - a);
    // A triangle without area has no normal to compare or to take the plane from.
    if (area == Vec3()) continue;
    Sum& face = faces[t.face];
    // The first triangle with an area sets the plane, and the others are measured against it.
    if (face.area == 0) face.plane = {a, Normalized(area)};
    // The normal of the surface must be along that of the plane, on either side. The limit 1 -
    // 1e-9 is an angle of about 4.5e-5 radians, so a slightly curved face drops out.
    face.is_flat &= std::abs(Dot(face.plane.normal, t.normals[0])) > 1 - 1e-9;
    // Twice the real area, which is enough, as the sums are merely ranked.
    face.area += Length(area);
  }
  std::erase_if(faces, [](const Sum& face) { return !face.is_flat || face.area == 0; });
  if (faces.empty()) return {};
  return std::ranges::max_element(faces, {}, &Sum::area)->plane;
}

// Cuts each body along several planes and adds up the pieces of both sides: together they must
// have the volume of the whole, wherever the plane runs.
void Cuts(Model& model) {
  PartMeshes meshes(PartMeshes::Exact);
  ForEachBody(model, true, [&](const Body& body) {
    // A place close to the middle of the box, moved by a twentieth of the diagonal so that the cut
    // doesn't run along a plane of symmetry.
    const auto inside = [&] { return body.Middle() + model.Direction() * (0.05 * body.box.Diagonal()); };
    // Two planes along the axes, one at random, a corner, and one through the upper end of the
    // box. That last one just touches the body, so one side should keep all of it and the other
    // nothing.
    std::vector<CutPlane> planes{{inside(), {1, 0, 0}},
                                 {inside(), {0, 0, 1}},
                                 {inside(), model.Direction()},
                                 {inside(), {0, 1, 0}, true},
                                 {body.box.max, {0, 0, 1}}};
    // A cut along one of the body's own faces is the hard case, as plane and face coincide.
    if (const auto plane = PlaneOfFace(*meshes.At(*body.item, {}).part)) planes.push_back(*plane);
    for (const auto& [at, normal, is_corner] : planes) {
      // A direction within the plane. The cross product needs a second axis that isn't parallel to
      // the normal: X, unless the normal leans far towards X itself. For the normal (1,0,0) it
      // takes Y and gets (0,0,1).
      const Vec3 x = Normalized(Cross(normal, std::abs(normal.x) < 0.7 ? Vec3{1, 0, 0} : Vec3{0, 1, 0}));
      double sum = 0;
      bool is_mesh = false;
      for (const double side : {1., -1.}) {
        CutProfile profile{{at, at + x}, Cross(normal, x), normal * side};
        // The third point lies off the plane by the normal, so the profile turns by a right angle
        // there.
        if (is_corner) profile.points.push_back(at + x + normal);
        // Pieces are added up over both sides. Whether one of them came out as a mesh is kept for
        // the message, since that explains a larger error.
        for (const CutPiece& piece : CutAlong(profile, {{body.item, {}}}, progress, 1))
          sum += VolumeOf(*piece.item), is_mesh |= Is<PolyBrepModel>(piece.item.get());
      }
      // The plane is printed with nine digits, so that the cut can be repeated from the message.
      if (!IsNear(sum, body.size.volume.mass, 1e-3))
        Wrong("body %zu has a volume of %g, its parts %g%s (at %.9g,%.9g,%.9g normal %.9g,%.9g,%.9g)", body.number,
              body.size.volume.mass, sum, is_mesh ? " as a mesh" : "", at.x, at.y, at.z, normal.x, normal.y, normal.z);
    }
  });
}

// Slices one beside the other fill the body.
void Sections(Model& model) {
  PartMeshes meshes(PartMeshes::Exact);
  ForEachBody(model, true, [&](const Body& body) {
    const PlacedMesh mesh = meshes.At(*body.item, {});
    // Leaning against the axes, so that flat faces along them don't lie in a slice.
    const Vec3 normal = Normalized(Vec3{0.31, 0.17, 1});
    // Starts turned round, so that the first point sets both ends.
    Interval range{1e300, -1e300};
    for (const Vec3 p : mesh.part->points)
      range = {std::min(range.min, Dot(p, normal)), std::max(range.max, Dot(p, normal))};
    constexpr int kSlices = 100;
    const double step = range.Length() / kSlices;
    double sum = 0, largest = 0;
    // Each slice is taken at the middle of its step: for a height of 50 the step is 0.5 and the
    // first cut is at 0.25. Area times step, summed up, comes close to the volume.
    for (int i = 0; i < kSlices; ++i) {
      double area = 0;
      // The section returns its filled areas as BrepModel; other items have no area and are passed
      // over.
      for (const auto& item : Section(normal * (range.min + step * (i + 0.5)), normal).ItemsOf(mesh, {true, true}))
        if (const auto* const face = As<BrepModel>(item.get())) area += PropertiesOf(*face->brep).surface.mass;
      sum += area * step, largest = std::max(largest, area);
    }
    // Besides one percent, half a step of the largest slice is allowed, since a body that begins
    // or ends abruptly may be off by part of a slice. With an area of 20 and a step of 0.5 that is
    // 5.
    if (!IsNear(sum, body.size.volume.mass, 0.01, largest * step / 2))
      Wrong("body %zu has a volume of %g, its slices %g", body.number, body.size.volume.mass, sum);
  });
}

// --- pieces

void Sewing(Model& model) {
  // Takes a closed body apart into single faces and sews them together again: the result should be
  // closed and have the old volume.
  ForEachBody(model, true, [&](const Body& body) {
    const TopoDS_Shape shape = body.Shape();
    std::vector<Ref<BrepModel>> faces;
    std::vector<BrepModel*> items;
    for (TopExp_Explorer face(shape, TopAbs_FACE); face.More(); face.Next()) {
      // Each face is copied by itself, so neighbours no longer share an edge and the sewing has to
      // find the common borders by their position.
      faces.push_back(Make<BrepModel>(FromShape(BRepBuilderAPI_Copy(face.Current()).Shape())));
      // items holds bare pointers; faces keeps what they point to alive until the sewing is over.
      items.push_back(faces.back().get());
    }
    // Borders of neighbours may be apart by as much as the shape's own tolerance on either side,
    // hence twice the largest. A diagonal of 200 asks for 0.002, and a vertex tolerance of 0.005
    // raises that to 0.01.
    const double tolerance = std::max(1e-5 * body.box.Diagonal(), 2 * BRep_Tool::MaxTolerance(shape, TopAbs_VERTEX));
    const NewBodies sewn = Sew(items, {tolerance}, progress, 1);
    // What stays open says so.
    const bool is_solid = std::ranges::all_of(sewn.items, [](const auto& item) { return item.model->solid; });
    // Left open counts as refused. An empty result isn't caught here, but its volume of 0 is
    // reported below.
    if (!is_solid) return void(++row->refused);
    double sum = 0;
    for (const auto& item : sewn.items) sum += VolumeOf(*item.model);
    if (!IsNear(sum, body.size.volume.mass, 1e-3))
      Wrong("body %zu has a volume of %g, sewn of its %zu faces %g in %zu bodies", body.number, body.size.volume.mass,
            faces.size(), sum, sewn.items.size());
  });
}

// Converts each body with the default options and compares area and volume to one in a thousand.
// Faults that the conversion reports itself count as refused, not as wrong.
void Conversions(Model& model) {
  ForEachBody(model, false, [&](const Body& body) {
    const AdaptedModel splines = Adapt(*body.item, {});
    if (!splines.faults.empty()) return void(++row->refused);
    const MassProperties size = PropertiesOf(*splines.model->brep);
    if (!IsNear(size.surface.mass, body.size.surface.mass, 1e-3) ||
        !IsNear(size.volume.mass, body.size.volume.mass, 1e-3))
      Wrong("body %zu has an area of %g and a volume of %g, as splines %g and %g", body.number, body.size.surface.mass,
            body.size.volume.mass, size.surface.mass, size.volume.mass);
  });
}

// Sums over the whole model, before and after something that should change none.
template <class Change>
void ExpectSameSize(Model& model, Change&& change) {
  // Collects the bodies anew at each call, since the change may have replaced them. Sizes are
  // taken where the bodies stand, so a repeated part counts as often as it occurs; bodies without
  // exact geometry are left out.
  const auto sizes = [&] {
    MassProperties sum;
    for (const PlacedBody& body : VisibleBodiesOf(model.file))
      if (const auto* const exact = As<BrepModel>(body.item); exact && exact->brep)
        sum += PropertiesOf(*exact->brep, body.placement);
    return sum;
  };
  // One question for the whole model. A refusal, in measuring or in the change, ends it without a
  // comparison.
  ++row->asked;
  try {
    const MassProperties before = sizes();
    change();
    const MassProperties after = sizes();
    if (!IsNear(before.surface.mass, after.surface.mass, 1e-3) || !IsNear(before.volume.mass, after.volume.mass, 1e-3))
      Wrong("the model has an area of %g and a volume of %g, then %g and %g", before.surface.mass, before.volume.mass,
            after.surface.mass, after.volume.mass);
  } catch (const GeometryError&) {
    ++row->refused;
  }
}

// Changes the loaded model itself. That is possible because each tool has a process of its own:
// the next one starts from the model as it was read.
void Simplification(Model& model) {
  ExpectSameSize(model, [&] {
    SimplificationOptions options;
    options.tolerance = 1e-3;
    Simplify(model.file, options, progress);
  });
}

// Unlike Sewing, this sews the bodies of the file and puts the results in their place, so sums
// over the model are compared.
void SewingInPlace(Model& model) {
  ExpectSameSize(model, [&] {
    ReplaceBodies(
        model.file, true,
        [&](const auto& bodies, ProgressScope& phase) { return Sew(bodies, {1e-3 / model.file.unit}, phase, 1); },
        progress);
  });
}

// Adds one body to the modeller's session, heals it there and compares its size with that before.
void Healing(Model& model) {
  ForEachBody(model, false, [&](const Body& body) {
    auto& session = ModellerSession::Current();
    const auto parts = session.Add({{body.item, {}, 1, ""}}, progress, 1);
    session.Heal(parts.tags(), progress, 1);
    // The result is fetched from the session by the tag that the body got when it was added, so
    // the healing must leave that tag in use.
    const MassProperties size = PropertiesOf(*As<BrepModel>(session.ItemOf(parts.tags()[0]))->brep);
    if (!IsNear(size.surface.mass, body.size.surface.mass, 1e-3) ||
        !IsNear(size.volume.mass, body.size.volume.mass, 1e-3))
      Wrong("body %zu has an area of %g and a volume of %g, healed %g and %g", body.number, body.size.surface.mass,
            body.size.volume.mass, size.surface.mass, size.volume.mass);
  });
}

// --- distances

// Whether a point is inside of a closed mesh, by the side from which a ray meets it first.
bool IsInside(const TriangleTree& mesh, Vec3 p) {
  // A fixed direction, skewed so that it rarely runs along a face or through an edge of a body
  // that stands straight.
  const Vec3 way{0.2371, 0.5613, 0.7923};
  const auto hit = mesh.FirstHit(p, way);
  // A ray that meets nothing starts outside.
  if (!hit) return false;
  const TreeTriangle& t = mesh[hit->triangle];
  // The triangle's normal points out of the body. Along the ray it means that the ray is leaving,
  // so it began inside; against the ray it is entering. This rests on a closed mesh with its
  // corners in order.
  return Dot(Cross(t.corners[1] - t.corners[0], t.corners[2] - t.corners[0]), way) > 0;
}

// Where both disagree, the mesh decides.
void Points(Model& model) {
  PartMeshes meshes(PartMeshes::Exact);
  ForEachBody(model, false, [&](const Body& body) {
    const TopoDS_Shape shape = body.Shape(), surface = Surface(shape);
    const PlacedMesh mesh = meshes.At(*body.item, {});
    const TriangleTree& tree = mesh.part->Tree();
    Projection projection({mesh});
    BRepClass3d_SolidClassifier classifier(shape);
    // The mesh differs from the surface by its sag, so distances can't be compared more closely. A
    // diagonal of 100 and a sag of 0.01 give 0.01 + 0.02 = 0.03.
    const double size = body.box.Diagonal(), close = 1e-4 * size + 2 * mesh.part->sag;
    int wrong = 0;
    // Prints the first wrong place and merely counts the others, so a body adds at most two to the
    // tally: this one and the total after the loop.
    const auto report = [&](Vec3 p, double distance, const char* truth) {
      if (wrong++ == 0)
        Wrong("body %zu is %g from %.9g,%.9g,%.9g, not %s", body.number, distance, p.x, p.y, p.z, truth);
    };
    for (int i = 0; i < 200; ++i) {
      // Drawn from the box and then moved by a twentieth of its diagonal, so that some places lie
      // outside of the box too.
      const Vec3 p = model.PointIn(body.box) + model.Direction() * (0.05 * size);
      const auto place = projection.Project(p);
      if (!place) return Wrong("body %zu has no place near %g,%g,%g", body.number, p.x, p.y, p.z);
      // The projection's distance has a sign, negative inside. The mesh gives a plain one, so the
      // sign is taken off here and checked further down.
      const double distance = std::abs(place->distance), off_mesh = tree.Nearest(p)->distance;
      if (std::abs(distance - off_mesh) > close) report(p, place->distance, std::to_string(off_mesh).c_str());
      // Open CASCADE is asked for the first eight places. A longer distance than its own is wrong,
      // as a nearer place exists; a shorter one isn't reported here.
      if (i < 8) {
        const BRepExtrema_DistShapeShape theirs(surface, BRepBuilderAPI_MakeVertex(gp_Pnt(p.x, p.y, p.z)).Vertex());
        if (theirs.IsDone() && distance > theirs.Value() * 1.0001 + 1e-6 * size)
          report(p, place->distance, std::to_string(theirs.Value()).c_str());
      }
      // The side is checked for closed bodies and for places clear of the surface. Where the ray
      // agrees with the sign the matter is settled; otherwise the slower classifier decides.
      if (!body.size.closed || distance < close || (place->distance < 0) == IsInside(tree, p)) continue;
      classifier.Perform(gp_Pnt(p.x, p.y, p.z), 1e-7);
      const bool is_inside = classifier.State() == TopAbs_IN;
      if (is_inside != (place->distance < 0)) report(p, place->distance, is_inside ? "inside" : "outside");
    }
    if (wrong > 1) Wrong("body %zu: %d places of 200 are wrong", body.number, wrong);
  });
}

// The relation of two meshes, or nothing if they are further apart than upper. Both go into group
// 0, which is why pairs within groups are asked for.
std::optional<Collision::Pair> Meet(const PlacedMesh& first, const PlacedMesh& second, double upper) {
  Collision collision;
  collision.upper_distance = upper;
  collision.Add(first, 0), collision.Add(second, 0);
  const auto pairs = collision.Compute(Collision::WithinGroups, progress, 1);
  return pairs.empty() ? std::nullopt : std::optional(pairs[0]);
}

const char* NameOf(const std::optional<Collision::Pair>& pair) {
  // Indexed by the value of the relation, so the order has to be that of the enumeration in
  // Collision. The first entry also serves when there is no pair.
  constexpr const char* kNames[] = {"apart",        "near",    "too near",        "edge contact",
                                    "face contact", "a clash", "first in second", "second in first"};
  return kNames[pair ? pair->relation : 0];
}

// Checks pairs whose answer is known, then pairs moved at random against Open CASCADE, and at last
// the bodies where they stand in the model.
void Collisions(Model& model) {
  PartMeshes meshes(PartMeshes::Exact);
  ForEachBody(model, true, [&](const Body& body) {
    const PlacedMesh here = meshes.At(*body.item, {});
    const double size = body.box.Diagonal(), width = body.box.max.x - body.box.min.x;
    // The mean thickness: a plate has about twice the area of one side, so twice the volume by the
    // area is its height. For 100 x 100 x 2 that is 40000 / 20800, or 1.92.
    const double thickness = 2 * body.size.volume.mass / body.size.surface.mass;
    if (thickness < 0.05 + 4 * here.part->sag) return;  // what goes less deep than the tolerance is no clash
    // A body on top of itself shares its whole volume, so a mere contact would be wrong too.
    if (const auto itself = Meet(here, here, 0); !itself || itself->relation != Collision::Clash)
      Wrong("body %zu with itself is %s", body.number, NameOf(itself));
    // Moved along X by its width and a gap, so that even the boxes are apart. For a width of 30
    // and a gap of 0.1 the copy starts 30.1 further, and with an upper distance of 0 no pair may
    // be found.
    const auto beside = [&](double gap) { return meshes.At(*body.item, Matrix4x4(Placement{{width + gap, 0, 0}})); };
    if (const auto pair = Meet(here, beside(0.1), 0))
      Wrong("body %zu beside itself is %s, %g away", body.number, NameOf(pair), pair->distance);
    for (int i = 0; i < 3; ++i) {
      // A bit more than half the diagonal, in a random direction: near enough for overlaps as well
      // as for gaps.
      const Matrix4x4 placement(Placement{model.Direction() * (0.6 * size)});
      const PlacedMesh there = meshes.At(*body.item, placement);
      // The order of the two must not change the answer.
      const auto pair = Meet(here, there, size), back = Meet(there, here, size);
      // A string, so that the comparison below is one of text and not of pointers.
      const std::string name = NameOf(pair);
      if (name != NameOf(back)) Wrong("body %zu moved is %s, or %s", body.number, NameOf(pair), NameOf(back));
      const TopoDS_Shape other = Placed(body.Shape(), placement);
      if (!pair || !AreSmall(other, other)) continue;
      const BRepExtrema_DistShapeShape theirs(body.Shape(), other);
      if (!theirs.IsDone()) continue;
      // By the order of the enumeration this covers both contacts, the clash and one body within
      // the other. For these, Open CASCADE should find a distance close to 0; for the rest, the
      // two distances are compared.
      const bool touch = pair->relation >= Collision::EdgeContact;
      // Each finds places on both: the shorter way is the better one.
      if (touch ? theirs.Value() > 0.011 : pair->distance > theirs.Value() * 1.01 + 0.01 + 2 * here.part->sag)
        Wrong("body %zu moved by %.9g,%.9g,%.9g is %s, %g away, by Open CASCADE %g", body.number, placement.m[12],
              placement.m[13], placement.m[14], NameOf(pair), pair->distance, theirs.Value());
    }
  });
  // As they stand in the model.
  const std::vector<PlacedMesh> items = MeshesOf(model.placed, PartMeshes::Exact, progress, 1, LostBodies::Reported);
  Collision collision;
  // Added in the order of model.placed, since the numbers in a pair are used below to look up the
  // bodies there.
  for (const PlacedMesh& item : items) collision.Add(item, 0);
  auto pairs = collision.Compute(Collision::WithinGroups, progress, 1);
  // At most 20 pairs, picked at random, as the common volume is slow to compute.
  std::shuffle(pairs.begin(), pairs.end(), model.random);
  if (pairs.size() > 20) pairs.resize(20);
  for (const auto& pair : pairs) {
    // A body without exact geometry gives a null shape, and its pair is passed over.
    const auto shape_of = [&](uint32_t i) {
      const auto* const exact = As<BrepModel>(model.placed[i].item);
      return exact && exact->brep ? Placed(ShapeOf(*exact->brep), model.placed[i].placement) : TopoDS_Shape();
    };
    const TopoDS_Shape first = shape_of(pair.first), second = shape_of(pair.second);
    if (first.IsNull() || second.IsNull() || !AreSmall(first, second)) continue;
    // Counts pairs here, while ForEachBody counted bodies.
    ++row->asked;
    if (const BRepExtrema_DistShapeShape theirs(first, second);
        pair.relation < Collision::FirstInSecond && theirs.IsDone() && theirs.Value() > 0.011)
      Wrong("bodies %u and %u are %s, but by Open CASCADE %g apart", pair.first, pair.second, NameOf(pair),
            theirs.Value());
    // The volume that both share, to check what was called a contact.
    BRepAlgoAPI_Common common(first, second);
    if (!common.IsDone()) continue;
    GProp_GProps shared, surface;
    BRepGProp::VolumeProperties(common.Shape(), shared), BRepGProp::SurfaceProperties(common.Shape(), surface);
    // For a thin layer, half its surface is about the area of one side, so the limit is a depth of
    // 0.02. Layers of 10 x 10 x 0.01 share a volume of 1 and are below the limit of about 2.
    if ((pair.relation == Collision::EdgeContact || pair.relation == Collision::FaceContact) &&
        shared.Mass() > 0.02 * surface.Mass() / 2)
      Wrong("bodies %u and %u are %s, but by Open CASCADE share %g", pair.first, pair.second, NameOf(pair),
            shared.Mass());
  }
}

// --- drawings

// What a viewer sees at a place of the plane.
struct Sight {
  // The defaults are the empty background. It is so deep that a body beside it differs in depth
  // from it, while two empty places are alike.
  double depth = -1e300;
  uint32_t item = kNoIndex, face = kNoIndex;
  Vec3 normal;
};

// The model as seen along the view, by rays against its triangles. It knows nothing of the lines
// that the drawing tool computes, so it can tell where there should be some.
class Picture {
 public:
  Picture(const std::vector<PlacedMesh>& items, const Matrix4x4& to_view)
      : items_(items), to_view_(to_view), tree_(Seen(items, to_view)), box_(tree_.box()) {}

  const Box& box() const { return box_; }
  Sight At(Vec2 p) const {
    // The ray starts above the box and looks down Z, so the distance it travels is taken off the
    // start to get the height of the hit.
    const double top = box_.max.z + 1;
    const auto hit = tree_.FirstHit({p.x, p.y, top}, {0, 0, -1});
    if (!hit) return {};
    const TreeTriangle& t = tree_[hit->triangle];
    // The tree's triangle leads back to its body by owner and to the triangle of the part by
    // number, where face and normals are kept.
    const PlacedMesh& item = items_[t.owner];
    const MeshTriangle& mesh = item.part->triangles[t.number];
    // Blended from the three corners, so that a curved face changes smoothly over its triangles. A
    // body that is a mere mesh takes the normal of the flat triangle instead.
    Vec3 normal = (item.placement * to_view_).TransformNormal(Between(mesh.normals, WeightsIn(t, hit->point)));
    if (!item.part->exact) normal = Normalized(Cross(t.corners[1] - t.corners[0], t.corners[2] - t.corners[0]));
    // Turned to the viewer, so that both sides of a sheet look the same.
    return {top - hit->distance, t.owner, mesh.face, normal.z < 0 ? -normal : normal};
  }
  // Nearby places look as if there was a line between them. Bodies that run through each other have none there.
  bool IsParted(const Sight& a, const Sight& b) const {
    // Either a step in depth of more than 2 percent of the diagonal, or two adjoining faces of one
    // body that meet at more than about 37 degrees, where the cosine falls below 0.8.
    return std::abs(a.depth - b.depth) > 0.02 * box_.Diagonal() ||
           (a.item == b.item && a.face != b.face && Dot(a.normal, b.normal) < 0.8 && AreNeighbours(a, b));
  }

 private:
  bool AreNeighbours(const Sight& a, const Sight& b) const {
    const PartMesh* const part = items_[a.item].part.get();
    // Worked out at the first question for a part and kept, so bodies that repeat the part share
    // the result.
    const auto [known, is_new] = neighbours_.try_emplace(part);
    if (is_new) {
      std::map<uint32_t, std::set<uint32_t>> faces;  // of the edges
      for (const MeshTriangle& t : part->triangles)
        for (int k = 0; k < 3; ++k)
          if (const uint32_t edge = part->EdgeBetween(t.points[k], t.points[(k + 1) % 3]); edge != kNoIndex)
            faces[edge].insert(t.face);
      // Faces at the same edge are neighbours. Each pair is entered in both orders, so that the
      // lookup needn't sort its two faces.
      for (const auto& [edge, both] : faces)
        for (const uint32_t face : both)
          for (const uint32_t other : both) known->second.emplace(face, other);
    }
    return known->second.contains({a.face, b.face});
  }
  // The triangles in coordinates of the view: X and Y lie in the sheet and Z points to the viewer,
  // which the rays in At rely on.
  static std::vector<TreeTriangle> Seen(const std::vector<PlacedMesh>& items, const Matrix4x4& to_view) {
    std::vector<TreeTriangle> triangles = TrianglesOf(items);
    for (TreeTriangle& t : triangles)
      for (Vec3& corner : t.corners) corner = to_view.TransformPoint(corner);
    return triangles;
  }
  const std::vector<PlacedMesh>& items_;
  Matrix4x4 to_view_;
  // Has to stay ahead of box_: members are initialised in the order of declaration, and the box is
  // read from the tree.
  TriangleTree tree_;
  Box box_;
  mutable std::map<const PartMesh*, std::set<std::pair<uint32_t, uint32_t>>> neighbours_;
};

void Drawings(Model& model) {
  const std::vector<PlacedMesh> items = MeshesOf(model.placed, PartMeshes::Exact, progress, 1, LostBodies::Reported);
  double sag = 0;
  for (const PlacedMesh& item : items) sag = std::max(sag, item.part->sag);
  // Three views along the axes and a leaning one, each given by its X and Y direction, which have
  // to be upright on each other.
  const Placement views[] = {{{}, {1, 0, 0}, {0, 0, 1}},
                             {{}, {1, 0, 0}, {0, 1, 0}},
                             {{}, {0, 1, 0}, {0, 0, 1}},
                             {{}, {0.8, -0.6, 0}, {0.36, 0.48, 0.8}}};
  for (const Placement& view : views) {
    const Matrix4x4 to_view = Matrix4x4(view).Inverse();
    const Picture picture(items, to_view);
    // Nothing to see, so the view isn't counted as asked.
    if (picture.box().IsEmpty()) return;
    ++row->asked;
    HiddenLines drawing(to_view);
    // The picture shows what is in front, so hidden lines would have nothing to be compared with.
    drawing.with_hidden = false;
    for (const PlacedMesh& item : items) drawing.Add(item);
    // Its lines as flat triangles, to search them.
    std::vector<TreeTriangle> pieces;
    std::vector<std::pair<Vec2, uint32_t>> drawn;  // with their items
    // How far a line may be from the place where the picture changes: 0.2 percent of the diagonal
    // and twice the largest sag. A size of 100 and a sag of 0.01 give 0.22.
    const double size = picture.box().Diagonal(), near = 2e-3 * size + 2 * sag;
    for (const ViewLine& line : drawing.Compute(progress, 1)) {
      const Interval range = line.curve->interval();
      // Pieces about as long as that distance, so that chords stay close to the curve: a line of
      // 11 with 0.22 gets 50. The limits keep one piece for a very short line and bound the work
      // for a long one.
      const int count = std::clamp(int(Length(*line.curve, range) / near), 1, 10000);
      Vec3 last = line.curve->Point(range.min);
      // Borders of sheets may lie on others, and meshes have walls within.
      const bool may_be_idle = items[line.item].part->exact && line.origin.kind != LineOrigin::Smooth &&
                               line.origin.kind != LineOrigin::Border;
      for (int i = 1; i <= count; ++i) {
        const Vec3 next = line.curve->Point(range.min + range.Length() * i / count), middle = (last + next) * 0.5;
        // A triangle with two equal corners is a segment, which lets the same tree find the
        // nearest line.
        pieces.push_back({{last, next, next}, 0, 0});
        if (may_be_idle) drawn.push_back({{middle.x, middle.y}, line.item});
        last = next;
      }
    }
    const TriangleTree lines(std::move(pieces));
    // Wherever the picture changes from one place to the next, there is a line.
    int found = 0, missing = 0;
    Vec2 first_missing;
    constexpr int kGrid = 60;
    const Box& box = picture.box();
    const double x_step = (box.max.x - box.min.x) / kGrid, y_step = (box.max.y - box.min.y) / kGrid;
    const auto place = [&](int i, int k) {
      // The odd offsets keep the grid off edges that lie at round fractions of the box. The first
      // places lie before the box and the last ones beyond it, so the outline is crossed from the
      // background.
      return Vec2{box.min.x + x_step * (i - 0.37), box.min.y + y_step * (k - 0.41)};
    };
    for (int i = 0; i <= kGrid + 1; ++i)
      for (int k = 0; k <= kGrid + 1; ++k)
        for (const Vec2 to : {place(i + 1, k), place(i, k + 1)}) {
          Vec2 a = place(i, k), b = to;
          Sight at_a = picture.At(a), at_b = picture.At(b);
          // Halves the way between two places that differ, keeping the half with the change.
          // Twenty steps narrow a distance of 1 to about a millionth.
          for (int step = 0; step < 20 && picture.IsParted(at_a, at_b); ++step) {
            const Vec2 middle = (a + b) * 0.5;
            const Sight there = picture.At(middle);
            if (picture.IsParted(at_a, there)) b = middle, at_b = there;
            else a = middle, at_a = there;
          }
          // A steep but smooth slope loses its difference on the way, so it asks for no line. An
          // edge keeps it.
          if (!picture.IsParted(at_a, at_b)) continue;
          ++found;
          if (!lines.Nearest({a.x, a.y, 0}, near) && missing++ == 0) first_missing = a;
        }
    // One place in a hundred may lack its line, as the picture is made of triangles and the
    // drawing need not be.
    if (missing > 0.01 * found)
      Wrong("view %ld lacks lines at %d of %d places, as at %g,%g", &view - views, missing, found, first_missing.x,
            first_missing.y);
    // No line stands where nothing changes.
    std::shuffle(drawn.begin(), drawn.end(), model.random);
    // A random sample, as each place costs 32 rays below.
    if (drawn.size() > 2000) drawn.resize(2000);
    int idle = 0;
    Vec2 first_idle;
    for (const auto& [p, item] : drawn) {
      bool changes = false;
      for (const double reach : {near, near / 5, near / 25, near / 500}) {  // a groove may be narrow
        Sight around[8];
        // Eight directions, about 45 degrees apart and turned by 0.1, so that none runs along an
        // axis and with it along a straight edge.
        for (int i = 0; i < 8; ++i) {
          around[i] = picture.At(p + Vec2{std::cos(i * 0.785 + 0.1), std::sin(i * 0.785 + 0.1)} * reach);
          // A line is justified if another body or the background shows, if the faces or normals
          // differ, or if the depth changes by more than four times the reach, which is steeper
          // than a slope would be.
          changes |= around[i].item != item || around[i].face != around[0].face ||
                     Dot(around[i].normal, around[0].normal) < 0.99 ||
                     std::abs(around[i].depth - around[0].depth) > 4 * reach;
        }
      }
      if (!changes && idle++ == 0) first_idle = p;
    }
    // Compared as products, so a drawing without such lines gives 0 > 0 and passes.
    if (double(idle) > 0.01 * double(drawn.size()))
      Wrong("view %ld has lines where there are none at %d of %zu places, as at %g,%g", &view - views, idle,
            drawn.size(), first_idle.x, first_idle.y);
  }
}

// --- comparison

std::vector<PlacedBody> ExactBodiesOf(ModelFile& file) {
  // Only exact bodies can be compared face by face, so meshes are taken out.
  std::vector<PlacedBody> bodies = VisibleBodiesOf(file);
  std::erase_if(bodies, [](const PlacedBody& body) {
    const auto* const exact = As<BrepModel>(body.item);
    return !exact || !exact->brep;
  });
  return bodies;
}

struct Difference {
  // Faces without a counterpart, and the number looked at. Both sides are counted, so comparing a
  // cube with itself looks at 12.
  size_t faces = 0, all = 0;
};
Difference DifferenceOf(const std::vector<PlacedBody>& before, const std::vector<PlacedBody>& after, double tolerance) {
  const ComparisonModel compared = CompareFaces(before, after, tolerance, progress);
  Difference difference;
  for (const auto& side : compared.faces)
    for (const auto& face : side) ++difference.all, difference.faces += !face.matches;
  return difference;
}

// Compares the model with versions that must be equal, namely itself, a copy and its STEP file,
// and then with a moved one that must not be.
void Comparison(Model& model) {
  const std::vector<PlacedBody> bodies = ExactBodiesOf(model.file);
  if (bodies.empty()) return;
  // A length of 0.01 in the units of the model: for a unit of 25.4 it is about 0.00039.
  const double tolerance = 0.01 / model.file.unit;
  const auto expect_none = [&](const char* what, const std::vector<PlacedBody>& others) {
    ++row->asked;
    try {
      if (const auto [faces, all] = DifferenceOf(bodies, others, tolerance); faces > 0)
        Wrong("the model differs from %s in %zu of %zu faces", what, faces, all);
    } catch (const GeometryError&) {
      ++row->refused;
    }
  };
  expect_none("itself", bodies);
  // Owns the copies; copied holds bare pointers to them, so this has to live through the
  // comparison.
  std::vector<Ref<RepresentationItem>> copies;
  std::vector<PlacedBody> copied;
  for (const PlacedBody& body : bodies)
    copies.push_back(DeepCopy(*body.item)), copied.push_back({copies.back().get(), body.placement});
  expect_none("its copy", copied);
  // The number of the process is part of the name, so that runs side by side don't overwrite each
  // other's file.
  const std::string path = std::filesystem::temp_directory_path() / ("checks" + std::to_string(getpid()) + ".stp");
  WriteOptions options;
  options.step_schema = StepSchema::AP242;
  // When the file isn't written there is nothing to compare, and the check goes on with the move.
  if (Write(model.file, format::Step, path, options) == WriteStatus::Written) {
    LoadedModel loaded = Load(Source::File(path), {});
    std::filesystem::remove(path);
    if (!loaded.model) return Wrong("the STEP file can't be read");
    std::vector<PlacedBody> read = ExactBodiesOf(*loaded.model);
    // The file may come back in another unit. Read with a unit of 1 for a model of 25.4, the
    // bodies are scaled by 1 / 25.4 = 0.0394. The scale follows the placement, so that positions
    // shrink along with the shapes.
    const double scale = loaded.model->unit / model.file.unit;
    if (scale != 1)
      for (PlacedBody& body : read) body.placement = body.placement * Matrix4x4(Placement{}, {scale, scale, scale});
    expect_none("its STEP file", read);
  }
  std::filesystem::remove(path);
  // Moved by more than the tolerance, each body has faces that differ.
  Box box;
  for (const PlacedBody& body : bodies) box.Extend(body.placement.TransformBox(BoxOf(*body.item)));
  std::vector<PlacedBody> moved = bodies;
  // At least ten tolerances and a hundredth of the diagonal: 1 for a diagonal of 100 and a
  // tolerance of 0.01. The direction leans against the axes, so that a flat face along them can't
  // just slide within its own plane.
  const Vec3 way = Normalized(Vec3{0.5, 0.6, 0.7}) * std::max(10 * tolerance, 0.01 * box.Diagonal());
  for (PlacedBody& body : moved) body.placement = body.placement * Matrix4x4(Placement{way});
  ++row->asked;
  try {
    if (DifferenceOf(bodies, moved, tolerance).faces == 0) Wrong("the model is the same after a move");
  } catch (const GeometryError&) {
    ++row->refused;
  }
}

// The name is what -t selects and the summary prints. The position is also the tool's row in
// shared memory, whose size follows from this table, so a new tool needs just an entry here.
constexpr struct Tool {
  const char* name;
  void (*check)(Model&);
} kTools[] = {{"masses", Masses},
              {"meshes", Meshes},
              {"cuts", Cuts},
              {"sections", Sections},
              {"sewing of faces", Sewing},
              {"sewing of models", SewingInPlace},
              {"points", Points},
              {"collisions", Collisions},
              {"drawings", Drawings},
              {"comparison", Comparison},
              {"conversion to splines", Conversions},
              {"simplification", Simplification},
              {"healing", Healing}};

// Runs in a process of its own, for so many seconds; false when it didn't come to its end.
template <class Run>
bool Apart(int seconds, Run&& run) {
  // Text still in the buffer would be copied by fork and printed twice.
  std::fflush(stdout);
  const pid_t child = fork();
  if (child == 0) {
    // When time is up the signal ends the process, even within a call that doesn't return.
    alarm(unsigned(seconds));
    run();
    // _exit doesn't flush, so this has to come before it. It also skips destructors and exit
    // handlers, which belong to the parent.
    std::fflush(stdout);
    _exit(0);
  }
  int status = 0;
  waitpid(child, &status, 0);
  // Running out of time is expected and isn't called a crash, but the result is false in both
  // cases.
  if (WIFSIGNALED(status) && WTERMSIG(status) != SIGALRM)
    std::printf("%s: %s: crash: %s\n", file_name, tool_name, strsignal(WTERMSIG(status)));
  return WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

// Loads the file once and forks each tool from that state, so none sees what another changed and
// loading isn't repeated.
void CheckFile(int seconds, const char* wanted, Row* rows) {
  const LoadedModel loaded = Load(Source::File(file_name), {});
  if (!loaded.model) return;
  Model model{*loaded.model, VisibleBodiesOf(*loaded.model), {}};
  // Bodies that share their geometry are checked once, at the first place where it occurs. placed
  // still keeps them all.
  std::set<const BrepData*> known;
  for (size_t i = 0; i < model.placed.size(); ++i) {
    auto* const item = As<BrepModel>(model.placed[i].item);
    if (!item || !item->brep || !known.insert(item->brep.get()).second) continue;
    try {
      const MassProperties size = PropertiesOf(*item->brep);
      // A body without extent is left out, as is one that can't be measured: the checks need both
      // values to compare with.
      if (const Box box = BoxOf(*item); !box.IsEmpty()) model.bodies.push_back({i, item, size, box});
    } catch (const GeometryError&) {
    }
  }
  for (size_t i = 0; i < std::size(kTools); ++i) {
    if (wanted && std::strcmp(wanted, kTools[i].name) != 0) continue;
    // Set ahead of the fork, since the child counts in this row and prints this name.
    row = rows + i, tool_name = kTools[i].name;
    const auto check = [&] {
      try {
        kTools[i].check(model);
      } catch (const std::exception& error) {
        Wrong("%s", error.what());
      }
    };
    // Raised by the parent, as a tool that ran out of time or crashed can't do so itself.
    if (!Apart(seconds, check)) ++row->unfinished;
  }
}

int Main(int count, char** arguments) {
  int seconds = 20;
  const char* wanted = nullptr;
  for (int option; (option = getopt(count, arguments, "s:t:")) != -1;)
    if (option == 's') seconds = std::atoi(optarg);
    else if (option == 't') wanted = optarg;
    else return 2;
  // Shared, so that the counts of the processes two levels down arrive here; a plain array would
  // be copied at each fork. The system hands the memory out filled with zeros, so the rows need no
  // start values.
  void* const shared =
      mmap(nullptr, sizeof(Row) * std::size(kTools), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  if (shared == MAP_FAILED) return 2;
  Row* const rows = static_cast<Row*>(shared);
  // Messages of the kernel are dropped, so that the output has the findings alone.
  SetReportSink([](Severity, const char*, const char*) {});
  for (int i = optind; i < count; ++i) {
    file_name = arguments[i], tool_name = "all";
    // The file has a process of its own too, so a crash while loading costs this file alone. Its
    // time is that of the 13 tools and one more share for loading: 14 * 20 = 280 seconds by
    // default.
    if (!Apart(seconds * int(std::size(kTools) + 1), [&] { CheckFile(seconds, wanted, rows); }))
      std::printf("%s: not finished\n", file_name);
  }
  std::printf("%-22s %8s %8s %8s %10s\n", "", "asked", "refused", "wrong", "unfinished");
  int wrong = 0;
  for (size_t i = 0; i < std::size(kTools); ++i) {
    const Row& r = rows[i];
    // Tools that weren't run, or had nothing to check, get no row.
    if (r.asked + r.unfinished > 0)
      std::printf("%-22s %8d %8d %8d %10d\n", kTools[i].name, r.asked, r.refused, r.wrong, r.unfinished);
    wrong += r.wrong;
  }
  // The exit status is 1 if something was wrong. Refused and unfinished checks don't change it; 2
  // stands for a bad option or missing memory.
  return wrong > 0;
}

}  // namespace
}  // namespace kvn::kernel

int main(int count, char** arguments) { return kvn::kernel::Main(count, arguments); }
