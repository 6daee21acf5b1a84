// Cuts the bodies of files by planes along axes, askew, through the middle, along faces and touching, and tells what
// doesn't fit: both pieces make up the whole, each is closed and as large as its side of the mesh, and its lid is as large
// as the section.
//
//   cut_check [-n BODIES] [-v] FILE…      bodies of each file, evenly chosen; all cuts with their times
#include <BRep_Tool.hxx>
#include <TopExp_Explorer.hxx>
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <set>

#include "kernel/engines/mass_properties.h"
#include "kernel/engines/planar_cut.h"
#include "kernel/engines/polygons.h"
#include "kernel/engines/section.h"
#include "kernel/formats/load.h"
#include "kernel/model/model_file.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

// Loads each file, cuts its distinct exact bodies by a set of planes, and compares the two pieces
// with the whole body, its mesh and a section in the same plane. One Check picks the bodies of a
// file, the other takes a body through the planes of PlanesThrough and has each piece measured.
// Faults gather in one text per plane, are printed as a tab-separated line and raise fault_count,
// which decides the exit code. Options hold for the files named after them.
bool is_verbose = false;
int fault_count = 0;
ProgressScope progress("", 100);

struct Plane {
  std::string name;
  Vec3 at, normal;
  bool is_corner = false;  // with a second plane, upright on the first
};

// Places are shares of the mesh's bounding box: if it runs from 0 to 10 along x, "x 0.13" cuts at
// 1.3. The touching planes go through a corner of the box, so that the whole mesh lies on one side
// and the other piece should be empty.
std::vector<Plane> PlanesThrough(const PartMesh& part) {
  Box box;
  for (Vec3 p : part.points) box.Extend(p);
  const Vec3 size = box.max - box.min;
  const auto at = [&](double share) { return box.min + size * share; };
  const Vec3 x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1};
  std::vector<Plane> planes{{"x middle", at(0.5), x},
                            {"y middle", at(0.5), y},
                            {"z middle", at(0.5), z},
                            {"x 0.13", at(0.13), x},
                            {"y 0.71", at(0.71), y},
                            {"z 0.34", at(0.34), z},
                            {"askew middle", at(0.5), Normalized(Vec3{1, 2, 3})},
                            {"askew 0.3", at(0.3), Normalized(Vec3{-2, 1, 0.7})},
                            {"corner", at(0.45), x, true},
                            {"askew corner", at(0.6), Normalized(Vec3{3, -1, 1}), true},
                            {"touching x", box.max, x},
                            {"touching z", box.min, z}};
  // Along the three largest flat faces.
  std::vector<std::pair<double, Plane>> flat(part.face_count);
  for (const MeshTriangle& t : part.triangles) {
    const Vec3 a = part.points[t.points[0]];
    const Vec3 area = Cross(part.points[t.points[1]] - a, part.points[t.points[2]] - a);
    auto& [sum, plane] = flat[t.face];
    // A triangle without area has no direction to normalise. The name stays empty until one with
    // an area comes along and sets the plane.
    if (Length(area) == 0) continue;
    if (plane.name.empty()) plane = {"face " + std::to_string(t.face), a, Normalized(area)};
    // The sum is also a mark: -1 stands for a curved face, and since the test asks for sum >= 0,
    // no later triangle can make it flat again. The absolute value lets a normal point against the
    // winding of the triangle. The limit allows about 4.5e-5 radians.
    const bool is_flat = std::abs(Dot(plane.normal, t.normals[0])) > 1 - 1e-9 && sum >= 0;
    // The length of the cross product is twice the triangle's area, 12 for legs of 3 and 4. That
    // is enough for ranking the faces.
    sum = is_flat ? sum + Length(area) : -1;
  }
  std::ranges::stable_sort(flat, std::greater{}, &std::pair<double, Plane>::first);
  // Curved faces, with -1, and empty ones, with 0, are sorted to the end, so the first of them
  // ends the loop.
  for (size_t i = 0; i < 3 && i < flat.size() && flat[i].first > 0; ++i) planes.push_back(flat[i].second);
  return planes;
}

// Of one side, by the mesh: seen from a point of the plane, lids add nothing.
double VolumeBehind(const PartMesh& part, const Plane& plane) {
  double volume = 0;
  for (const MeshTriangle& t : part.triangles) {
    Polygon polygon;
    for (const uint32_t p : t.points) polygon.push_back(part.points[p] - plane.at);
    // Negated, as the distance along the normal is below zero behind the plane.
    polygon = Clipped(polygon, [&](Vec3 p) { return -Dot(p, plane.normal); });
    // Splits the polygon into a fan of triangles and adds the signed tetrahedron between each and
    // the plane's point, which is the origin here. A quadrilateral gives two; fewer than three
    // points give none.
    for (size_t k = 2; k < polygon.size(); ++k) volume += Dot(polygon[0], Cross(polygon[k - 1], polygon[k])) / 6;
  }
  return volume;
}

// Then a lid may be smaller than the section: a face closes the rest.
bool LiesAlongFace(const PartMesh& part, const Plane& plane) {
  // One triangle is enough if all its corners lie within twice the mesh's precision of the plane:
  // at a precision of 0.01, within 0.02.
  return std::ranges::any_of(part.triangles, [&](const MeshTriangle& t) {
    return std::ranges::all_of(t.points, [&](uint32_t p) {
      return std::abs(Dot(part.points[p] - plane.at, plane.normal)) < 2 * part.precision;
    });
  });
}

// The defaults describe a side on which the cut leaves nothing: no volume, and closed, so that an
// empty piece passes the checks for closedness and sum.
struct Piece {
  double volume = 0, surface = 0;
  bool is_closed = true;
  const char* kind = "none";
};

Piece Measure(const CutPiece& piece) {
  if (const auto* const model = As<BrepModel>(piece.item.get())) {
    const MassProperties all = PropertiesOf(*model->brep, {}, 0.5);
    bool is_closed = true;
    // A single open shell makes the whole piece count as open.
    for (TopExp_Explorer shell(ShapeOf(*model->brep), TopAbs_SHELL); shell.More(); shell.Next())
      is_closed &= BRep_Tool::IsClosed(shell.Current());
    return {all.volume.mass, all.surface.mass, is_closed && all.closed, "exact"};
  }
  const auto& mesh = *As<Tessellation3D>(piece.item->tessellation());
  const MassProperties all = PropertiesOf(mesh);
  // Whatever is closed looks as much to one side as to the other.
  Vec3 sum;
  PartMeshes meshes(PartMeshes::Stored);
  const PlacedMesh item = meshes.At(*piece.item, {});
  for (const MeshTriangle& t : item.part->triangles) {
    const Vec3 a = item.part->points[t.points[0]];
    sum += Cross(item.part->points[t.points[1]] - a, item.part->points[t.points[2]] - a) * 0.5;
  }
  // The area vectors of a closed surface add up to zero, but for rounding. A unit cube that lacks
  // one side leaves a sum of length 1, where its surface of 5 allows 0.0005.
  return {all.volume.mass, all.surface.mass, Length(sum) < 1e-4 * all.surface.mass, "mesh"};
}

void Check(const std::string& file, size_t number, BrepModel& model) {
  const PlacedMesh mesh = PartMeshes(PartMeshes::Exact).At(model, {});
  const MassProperties whole = PropertiesOf(*model.brep, {}, 0.5);
  // Leaves out open bodies and those with next to no volume. The power 1.5 makes the surface grow
  // with size as the volume does, so the limit holds for any unit: a unit cube has 1 / 6^1.5,
  // about 0.07, far above 1e-6.
  if (!whole.closed || whole.volume.mass < 1e-6 * std::pow(whole.surface.mass, 1.5)) return;
  for (const Plane& plane : PlanesThrough(*mesh.part)) {
    // A direction within the plane. The helper axis changes to y when the normal is close to x, as
    // the cross product of nearly parallel vectors would vanish. For the normal (1, 0, 0) this
    // gives (0, 0, 1).
    const Vec3 x = Normalized(Cross(plane.normal, std::abs(plane.normal.x) < 0.7 ? Vec3{1, 0, 0} : Vec3{0, 1, 0}));
    std::string faults;
    Piece pieces[2];
    const auto start = std::chrono::steady_clock::now();
    try {
      for (int side = 0; side < 2; ++side) {  // behind, before
        // Both sides share the same line and sweep within the plane; only the last vector turns
        // round.
        CutProfile profile{{plane.at, plane.at + x}, Cross(plane.normal, x), plane.normal * (side ? -1 : 1)};
        // The third point lies one step along the normal from the second, which bends the profile
        // by a right angle.
        if (plane.is_corner) profile.points.push_back(profile.points[1] + plane.normal);
        for (const CutPiece& piece : CutAlong(profile, {{&model, {}}}, progress, 1)) pieces[side] = Measure(piece);
      }
      // Covers both cuts and the measuring of their pieces, but not the comparisons below.
      const double time = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
      const auto note = [&](const char* what, double is, double wanted) {
        char text[200];
        std::snprintf(text, sizeof text, " %s %.6g not %.6g;", what, is, wanted);
        faults += text;
      };
      const double volume = std::abs(whole.volume.mass);
      if (std::abs(pieces[0].volume + pieces[1].volume - volume) > 1e-3 * volume)
        note("sum", pieces[0].volume + pieces[1].volume, volume);
      if (!pieces[0].is_closed || !pieces[1].is_closed) faults += " open;";
      // Allows 3 %, against 0.1 % for the sum, because the mesh only approximates curved faces.
      // Corners are left out, as VolumeBehind knows a single plane.
      if (const double behind = std::abs(VolumeBehind(*mesh.part, plane));
          !plane.is_corner && std::abs(pieces[0].volume - behind) > 0.03 * volume)
        note("behind", pieces[0].volume, behind);
      double section = 0;
      for (const auto& item : Section(plane.at, plane.normal).ItemsOf(mesh, {true, true}))
        if (const auto* const face = As<BrepModel>(item.get())) section += PropertiesOf(*face->brep).surface.mass;
      // Both pieces have the lid, hence the half. A unit cube cut in the middle gives pieces with
      // a surface of 4 each: (4 + 4 - 6) / 2 = 1, the area of the section.
      const double lids = (pieces[0].surface + pieces[1].surface - whole.surface.mass) / 2;
      if (!plane.is_corner && !LiesAlongFace(*mesh.part, plane) && std::abs(lids - section) > 2e-3 * whole.surface.mass)
        note("lid", lids, section);
      // Counts the pieces that came back as meshes. An empty side, "none", still passes as exact.
      const bool is_exact = !std::strcmp(pieces[0].kind, "mesh") + !std::strcmp(pieces[1].kind, "mesh") == 0;
      if (time > 3) note("seconds", time, 3);
      if (!is_exact) faults += " mesh;";
      if (is_verbose || !faults.empty())
        std::printf("%s\t%zu\t%s\t%.2f s\t%s\t%s\t%s\n", file.c_str(), number, plane.name.c_str(), time, pieces[0].kind,
                    pieces[1].kind, faults.c_str());
    } catch (const std::exception& error) {
      // An exception replaces what was noted before it, and counts as a fault of this plane.
      faults = error.what();
      std::printf("%s\t%zu\t%s\trefused: %s\n", file.c_str(), number, plane.name.c_str(), error.what());
    }
    // At most one for each plane, however many faults its text lists.
    fault_count += !faults.empty();
    std::fflush(stdout);
  }
}

// The function's own catch reports a file that can't be loaded, so that main goes on to the next;
// fault_count stays as it is.
void Check(const std::string& file, size_t most) try {
  const LoadedModel loaded = Load(Source::File(file), LoadOptions());
  if (!loaded.model) return;
  std::vector<BrepModel*> models;
  std::set<const BrepData*> known;
  // A B-rep that several bodies share is checked once: insert tells whether it's new. The tests
  // for null come first, as the insertion reads through the pointer.
  for (const PlacedBody& body : VisibleBodiesOf(*loaded.model))
    if (auto* const model = As<BrepModel>(body.item); model && model->brep && known.insert(model->brep.get()).second)
      models.push_back(model);
  const size_t count = std::min(most, models.size());
  // Spreads the choice over the whole list: 20 out of 50 models are numbers 0, 2, 5, 7 and so on
  // up to 47. Without models the loop doesn't run, so nothing is divided by zero.
  for (size_t i = 0; i < count; ++i) try {
      Check(file, i * models.size() / count, *models[i * models.size() / count]);
    } catch (const std::exception& error) {
      std::printf("%s\t%zu\tnot checked: %s\n", file.c_str(), i * models.size() / count, error.what());
    }
} catch (const std::exception& error) {
  std::printf("%s\tnot loaded: %s\n", file.c_str(), error.what());
}

}  // namespace
}  // namespace kvn::kernel

int main(int count, char** arguments) {
  size_t most = 20;
  for (int i = 1; i < count; ++i) {
    if (!std::strcmp(arguments[i], "-v")) kvn::kernel::is_verbose = true;
    else if (!std::strcmp(arguments[i], "-n") && i + 1 < count) most = size_t(std::atoi(arguments[++i]));
    else kvn::kernel::Check(arguments[i], most);
  }
  return kvn::kernel::fault_count > 0;
}
