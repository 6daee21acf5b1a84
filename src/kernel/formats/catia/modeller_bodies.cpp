/*
 * Rebuilds bodies from the modeller's numbered objects. Topology walks from a body down to its
 * edges and gathers their curves, each only once, while the loops refer to these by their places.
 * With the walk complete, Read joins the edges for all loops together, makes faces, shells and
 * solids from them, and has the result finished. The surface of a single face can be had without
 * any of this.
 */
#include "kernel/formats/catia/modeller_bodies.h"

#include <TopoDS_Solid.hxx>
#include <algorithm>
#include <array>

#include "kernel/bodies/face_maker.h"
#include "kernel/formats/catia/finished_body.h"

namespace kvn::kernel::catia {
namespace {

// The type decides how an object is laid out, so it is checked before a reader is put on it.
const ModellerObject& At(const ModellerObjects& objects, uint32_t number, ModellerObject::Type type) {
  const ModellerObject& object = objects.At(number);
  if (object.type != type) throw Unreadable{"body of unknown parts"};
  return object;
}

// What files tell of a body, with all of its edges.
class Topology {
 public:
  struct Face {
    uint32_t number;
    bool follows_normal;
    std::vector<std::vector<EdgeUse>> loops;
  };
  using Shell = std::vector<Face>;
  using Lump = std::vector<Shell>;  // the first is around it, others are around its hollows

  // The first part decides for all: a body that mixes solids and shells fails at the first part of
  // the other type. Each open shell becomes a lump of its own.
  Topology(const ModellerObjects& objects, ModellerGeometry& geometry, uint32_t body)
      : objects_(objects), geometry_(geometry) {
    const std::vector<uint32_t> parts = ReferencesOf(body, ModellerObject::Body);
    is_solid_ = objects_.At(parts[0]).type == ModellerObject::Solid;
    for (const uint32_t part : parts)
      if (is_solid_) ReadSolid(part);
      else lumps_.push_back({ReadShell(part)});
  }

  const std::vector<Lump>& lumps() const { return lumps_; }
  bool is_solid() const { return is_solid_; }

  // Loops of all shells go in together, because neighbouring faces use the same edge and each of
  // them only knows its own use.
  std::vector<TopoDS_Edge> Edges() const {
    std::vector<std::vector<EdgeUse>> loops;
    for (const Lump& lump : lumps_)
      for (const Shell& shell : lump)
        for (const Face& face : shell) std::ranges::copy(face.loops, std::back_inserter(loops));
    return JoinedEdges(curves_, loops);
  }

 private:
  std::vector<uint32_t> ReferencesOf(uint32_t number, ModellerObject::Type type) const {
    std::vector<uint32_t> references = ObjectReader(At(objects_, number, type)).References();
    if (references.empty()) throw Unreadable{"body without faces"};
    return references;
  }

  void ReadSolid(uint32_t number) {
    for (const uint32_t lump : ReferencesOf(number, ModellerObject::Solid)) {
      lumps_.emplace_back();
      for (const uint32_t shell : ReferencesOf(lump, ModellerObject::Lump)) lumps_.back().push_back(ReadShell(shell));
    }
  }

  // Faces have a plus where the normal of their surface points into the solid.
  Shell ReadShell(uint32_t number) {
    ObjectReader in(At(objects_, number, ModellerObject::Shell));
    const std::vector<uint32_t> faces = in.References();
    // The value isn't needed, but it stands before the signs and has to be read past.
    if (in.HasNumbers()) in.Count();
    const std::vector<bool> look_inside = in.Signs(1, 4, faces.size());
    Shell shell;
    for (size_t i = 0; i < faces.size(); ++i) shell.push_back(ReadFace(faces[i], !look_inside[i]));
    return shell;
  }

  // Loops have to run counterclockwise round the normal of the face, not of the surface. So they
  // keep their stored direction when both signs agree, and are turned when just one of them is
  // set. References to anything but loops are passed over.
  Face ReadFace(uint32_t number, bool follows_normal) {
    ObjectReader in(At(objects_, number, ModellerObject::Face));
    const std::vector<uint32_t> parts = in.References();
    const bool is_counterclockwise = in.Sign();  // so its loops run round the normal of its surface
    Face face{number, follows_normal, {}};
    for (const uint32_t part : parts)
      if (objects_.At(part).type == ModellerObject::Loop)
        face.loops.push_back(ReadLoop(objects_.At(part), is_counterclockwise == follows_normal));
    return face;
  }

  // Each edge comes behind its curve on the face. Of its three signs the first tells whether the loop runs along it.
  std::vector<EdgeUse> ReadLoop(const ModellerObject& object, bool runs_as_stored) {
    constexpr size_t kSigns = 3;
    ObjectReader in(object);
    const std::vector<uint32_t> parts = in.References();
    const size_t count = in.Count();
    const std::vector<bool> signs = in.Signs(kSigns, 8, kSigns * count);
    // Each edge takes two references and three signs: the second edge is parts[3], and its sign is
    // signs[3].
    if (2 * count > parts.size()) throw Unreadable{"loop without edges"};
    std::vector<EdgeUse> loop;
    // An edge against the loop, in a loop that is itself turned, runs along its curve again.
    for (size_t i = 0; i < count; ++i) loop.push_back({EdgeAt(parts[2 * i + 1]), signs[kSigns * i] != runs_as_stored});
    // They may stand in the order against which it runs.
    const auto vertex = [&](const EdgeUse& use, bool is_end) { return vertices_[use.edge][is_end != use.is_reversed]; };
    // Turning a loop flips its edges but not their order. Edges 1-2, 2-3, 3-1 become 2-1, 3-2,
    // 1-3, where the first ends at 1 and the second begins at 3; backwards they are 1-3, 3-2, 2-1
    // and join again. The first two edges are enough to tell.
    if (count > 1 && vertex(loop[0], true) != vertex(loop[1], false)) std::ranges::reverse(loop);
    return loop;
  }

  // Its vertices and their points on its curve; some forms tell that as well, before them.
  size_t EdgeAt(uint32_t number) {
    // The place is given before the curve is there, so curves_ and vertices_ must each grow by
    // exactly one below. The next face with this edge gets the same place, and thereby shares its
    // curve.
    const auto [place, is_new] = edges_.try_emplace(number, curves_.size());
    if (!is_new) return place->second;
    ObjectReader in(At(objects_, number, ModellerObject::Edge));
    const std::vector<uint32_t> parts = in.KnownReferences(in.Is(ModellerObject::Form::Plain) ? 4 : 5);
    // Counted from the end, as the longer form has one more reference in front: first both
    // vertices, then both points on the curve.
    const uint32_t* const ends = &parts[parts.size() - 4];
    curves_.push_back(geometry_.CurveBetween(ends[2], ends[3]));
    vertices_.push_back({ends[0], ends[1]});
    return place->second;
  }

  const ModellerObjects& objects_;
  ModellerGeometry& geometry_;
  std::vector<Lump> lumps_;
  bool is_solid_ = false;
  std::unordered_map<uint32_t, size_t> edges_;  // places of the curves and vertices of each
  std::vector<EdgeCurve> curves_;
  std::vector<std::array<uint32_t, 2>> vertices_;
};

}  // namespace

// Members are set up in the order of their declaration, which matters here: the objects are read
// from the stored text, and the geometry from the objects.
ModelledBodies::ModelledBodies(std::string modelled)
    : modelled_(std::move(modelled)), objects_(modelled_), geometry_(objects_) {}

ModelledBody ModelledBodies::Read(uint32_t number) {
  constexpr double kSame = 1e-3;  // what the modeller can't tell apart
  const Topology topology(objects_, geometry_, number);
  const std::vector<TopoDS_Edge> edges = topology.Edges();
  ModelledBody body{{}, topology.is_solid(), {}};
  FaceMaker maker;
  const auto make_shell = [&](const Topology::Shell& stored) {
    std::vector<TopoDS_Face> faces;
    for (const Topology::Face& face : stored) {
      const MeasuredSurface surface = geometry_.SurfaceOfFace(face.number);
      std::vector<RawLoop> loops;
      for (const std::vector<EdgeUse>& loop : face.loops) loops.push_back(LoopOf(loop, edges));
      // The surface may be turned against the stored one. If the face is turned as well, both
      // cancel out and it follows the normal of the surface that was made.
      faces.push_back(maker.Make(surface.surface, loops, face.follows_normal != surface.is_turned));
      body.faces[face.number] = faces.back();
    }
    return ShellOf(faces, body.is_solid);
  };
  std::vector<TopoDS_Shape> lumps;
  for (const Topology::Lump& lump : topology.lumps()) {
    std::vector<TopoDS_Shape> shells;
    for (const Topology::Shell& shell : lump) shells.push_back(make_shell(shell));
    // All shells of a solid lump go into one solid, hollows included. An open lump was given
    // exactly one shell.
    lumps.push_back(body.is_solid ? TopoDS_Shape(MakeSolid(shells)) : shells[0]);
  }
  body.shape = Finished(lumps, kSame);
  return body;
}

// Leaves out whether the surface is turned against the stored one, which Read takes into account.
Handle(Geom_Surface) ModelledBodies::SurfaceOf(uint32_t face) { return geometry_.SurfaceOfFace(face).surface; }

}  // namespace kvn::kernel::catia
