/*
 * Reads bodies into a Brep, from either the layout with separate lists or the older one of glued
 * faces. In the first, edges, trims, loops and faces are read in that order, since each list
 * refers to the one before by index and copies what it needs. Curves and surfaces are then read
 * one by one, so that a bad one leaves an empty place instead of ending the body. Places in the
 * lists are never closed up, because indexes point at them.
 */
#include "kernel/formats/rhino/brep.h"

#include "kernel/formats/shared/losses.h"

namespace kvn::kernel::rhino {
namespace {

// Calls f(place, record) for each that is there. One bad curve or surface costs what lies on it.
template <class F>
void ForEachEntity(Chunk list, F&& f) {
  Losses bad;  // the faces will tell
  list.ReadVersion();
  const size_t count = list.Count(sizeof(int32_t));
  for (size_t i = 0; i < count; ++i) {
    // An absent entry still uses up its index: the marks 1, 0, 1 call f with 0 and 2.
    if (list.Whole() != 1) continue;
    Record record = ReadRecord(list);
    bad.Try([&] { f(i, record); });
  }
}

template <class T>
const T* At(const std::vector<T>& list, int index) {
  return index >= 0 && static_cast<size_t>(index) < list.size() ? &list[index] : nullptr;
}

// Older files lack the last piece of edges and trims.
bool HasProxies(const Release& release) { return release.format >= 3 && release.library >= 200206180; }

// An edge as a stretch of a curve. The part is measured in the parameters that the file gives the
// curve, which is what PartOf expects.
struct FileEdge {
  int curve;
  bool is_reversed;
  Interval part;
};

std::vector<FileEdge> ReadEdges(Chunk list) {
  list.ReadVersion();
  std::vector<FileEdge> edges(list.Count(52));
  for (FileEdge& edge : edges) {
    list.Pass(4);
    edge.curve = list.Whole(), edge.is_reversed = list.Whole() != 0;
    edge.part = list.Range();
    list.Pass(2 * sizeof(int32_t));  // vertices
    list.List<int32_t>();            // trims
    list.Pass(sizeof(double));
    if (HasProxies(list.release())) list.Pass(2 * sizeof(double));
  }
  return edges;
}

std::vector<Brep::Trim> ReadTrims(Chunk list, const std::vector<FileEdge>& edges) {
  list.ReadVersion();
  std::vector<Brep::Trim> trims(list.Count(128));
  for (Brep::Trim& trim : trims) {
    list.Pass(2 * sizeof(int32_t) + 2 * sizeof(double));
    trim.edge = list.Whole();
    list.Pass(2 * sizeof(int32_t));
    trim.is_backwards = list.Whole() != 0;
    // The file tells the way of a trim against its edge, and that of the edge against its curve.
    // The exclusive or gives the trim against the curve: backwards along a reversed edge is
    // forwards again. An index out of range becomes -1, so later code may use any that isn't
    // negative without a check.
    if (const FileEdge* edge = At(edges, trim.edge)) trim.is_backwards ^= edge->is_reversed;
    else trim.edge = -1;
    list.Pass(3 * sizeof(int32_t) + 10 * sizeof(double));
  }
  return trims;
}

std::vector<std::vector<Brep::Trim>> ReadLoops(Chunk list, const std::vector<Brep::Trim>& trims) {
  list.ReadVersion();
  std::vector<std::vector<Brep::Trim>> loops(list.Count(16));
  for (auto& loop : loops) {
    list.Pass(4);
    for (const int32_t index : list.List<int32_t>())
      if (const Brep::Trim* trim = At(trims, index)) loop.push_back(*trim);
    list.Pass(2 * sizeof(int32_t));
  }
  return loops;
}

std::vector<Brep::Face> ReadFaces(Chunk list, const std::vector<std::vector<Brep::Trim>>& loops) {
  const Version version = list.ReadVersion();
  std::vector<Brep::Face> faces(list.Count(20));
  for (Brep::Face& face : faces) {
    list.Pass(4);
    for (const int32_t index : list.List<int32_t>())
      if (const auto* loop = At(loops, index)) face.loops.push_back(*loop);
    face.surface = list.Whole(), face.is_reversed = list.Whole() != 0;
    list.Pass(4);
  }
  // Both additions stand behind the whole list rather than within each face, so the faces are gone
  // through once more for their colours.
  if (version.minor >= 1) list.Pass(16 * faces.size());
  if (version.minor >= 2 && list.Flag())
    for (Brep::Face& face : faces) face.color = list.PlainColor();
  return faces;
}

// A list of faces that are glued together, as the second release of the format has it.
Brep ReadGluedFaces(Chunk& data) {
  Brep brep;
  const size_t face_count = data.Count(1), edge_count = data.Count(1);
  data.Pass(4);
  const size_t trim_count = data.Count(1);
  data.Pass(4 + 6 * sizeof(double));
  // These curves stand one after another without a chunk around each, so even the unused ones must
  // be read to find where the next begins. For the same reason one that fails ends the whole body
  // here.
  for (size_t i = 0; i < trim_count; ++i) ReadCurveOfCurves(data);  // in surface parameters
  for (size_t i = 0; i < edge_count; ++i) brep.edges.push_back(ReadCurveOfCurves(data));
  for (size_t i = 0; i < face_count; ++i) brep.surfaces.push_back(ReadSplineSurface(data));
  std::vector<Brep::Trim> trims(trim_count);
  std::vector<int32_t> twins(trim_count, -1);
  std::vector<std::vector<std::vector<size_t>>> faces;
  size_t next = 0;
  for (size_t i = 0; i < face_count; ++i) {
    data.Pass(2 * sizeof(int32_t));
    Brep::Face& face = brep.faces.emplace_back();
    face.surface = static_cast<int>(i), face.is_reversed = data.Whole() != 0;
    data.Pass(4 + 6 * sizeof(double));
    // A loop takes at least 44 bytes: two integers, four doubles and the count of its trims. The
    // 41 further down is the size of one trim.
    faces.emplace_back(data.Count(44));
    for (auto& loop : faces.back()) {
      data.Pass(2 * sizeof(int32_t) + 4 * sizeof(double));
      loop.resize(data.Count(41));
      for (size_t& place : loop) {
        if (next >= trim_count) throw Unreadable{"more trims than there are"};
        // Trims are numbered in the order in which the faces list them, and twins refer to these
        // numbers. The loops keep numbers for now, as a twin may come later than the trim that
        // names it.
        place = next++;
        data.Pass(4);
        twins[place] = data.Whole();
        data.Pass(1);
        trims[place].edge = data.Whole(), trims[place].is_backwards = data.Whole() != 0;
        data.Pass(2 * sizeof(int32_t) + 2 * sizeof(double));
      }
    }
  }
  for (size_t i = 0; i < trim_count; ++i) {  // the second trim of an edge may know the first one only
    const Brep::Trim* const twin = At(trims, twins[i]);
    // If trim 3 has no valid edge but names trim 0 as its twin, and that one runs along edge 5,
    // trim 3 gets edge 5 too. Without a usable twin it gets -1, as a trim that shrinks to a point.
    if (!At(brep.edges, trims[i].edge)) trims[i].edge = twin && At(brep.edges, twin->edge) ? twin->edge : -1;
  }
  for (size_t i = 0; i < face_count; ++i)
    for (const auto& places : faces[i]) {
      auto& loop = brep.faces[i].loops.emplace_back();
      for (const size_t place : places) loop.push_back(trims[place]);
    }
  // What is left of the chunk from here on, so nothing may be read from it in between.
  brep.meshes = data;
  return brep;
}

}  // namespace

Brep ReadBrep(Chunk& data) {
  const Version version = data.ReadVersion();
  if (version.major == 2) return ReadGluedFaces(data);
  if (version.major != 3) throw Unreadable{"a body of an unknown kind"};
  Brep brep;
  data.PassChunk();  // curves in surface parameters
  const Chunk curves = data.Next(), surfaces = data.Next();
  data.PassChunk();  // vertices
  const std::vector<FileEdge> edges = ReadEdges(data.Next());
  const std::vector<Brep::Trim> trims = ReadTrims(data.Next(), edges);
  const std::vector<std::vector<Brep::Trim>> loops = ReadLoops(data.Next(), trims);
  brep.faces = ReadFaces(data.Next(), loops);

  // Grows only as far as the last curve that could be read. Places before it that failed stay
  // empty, and At gives null for those behind it.
  std::vector<Pieces> whole;
  ForEachEntity(curves, [&](size_t i, Record& record) {
    if (whole.size() <= i) whole.resize(i + 1);
    whole[i] = ReadCurve(record);
  });
  for (const FileEdge& edge : edges) {
    const Pieces* const curve = At(whole, edge.curve);
    // Every edge of the file gets an entry, empty if need be, since trims find their edges by
    // index.
    brep.edges.push_back(curve ? PartOf(*curve, edge.part) : Pieces());
  }
  ForEachEntity(surfaces, [&](size_t i, Record& record) {
    if (brep.surfaces.size() <= i) brep.surfaces.resize(i + 1);
    brep.surfaces[i] = ReadSurface(record);
  });
  data.Pass(6 * sizeof(double));
  if (version.minor >= 1) brep.meshes = data.Next();
  return brep;
}

// The face has no loops, which stands for the whole surface up to its own bounds.
Brep BrepOf(const FileSurface& surface) {
  Brep brep;
  brep.surfaces.push_back(surface);
  brep.faces.emplace_back().surface = 0;
  return brep;
}

}  // namespace kvn::kernel::rhino
