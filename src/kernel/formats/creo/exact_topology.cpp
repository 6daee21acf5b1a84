/*
 * Reads edges, chains them into borders, hangs the borders on faces and settles which body or
 * quilt each face belongs to. The order in Read matters. Borders look up edges, so these come
 * first; faces without a record show up as sides of edges that recorded faces have left unused;
 * and groups hold places in the list of faces, so it must be complete before grouping and must not
 * shrink until the quilts are found. Edges and faces with records are read one at a time under
 * Losses.
 */
#include "kernel/formats/creo/exact_topology.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <unordered_map>
#include <unordered_set>

#include "base/groups.h"
#include "kernel/bodies/unreadable.h"
#include "kernel/formats/creo/elements.h"

namespace kvn::kernel::creo {
namespace {

// Positive where the points run counterclockwise.
double AreaOf(const std::vector<gp_Pnt2d>& points) {
  double area = 0;
  // Sums the triangles between the origin and each side, the last side leading back to the first
  // point. The unit square run counterclockwise gives 0 + 0.5 + 0.5 + 0 = 1.
  for (size_t i = 0; i < points.size(); ++i) area += points[i].XY().Crossed(points[(i + 1) % points.size()].XY()) / 2;
  return area;
}

bool Encloses(const std::vector<gp_Pnt2d>& border, const gp_Pnt2d& point) {
  bool inside = false;
  for (size_t i = 0; i < border.size(); ++i) {
    const gp_Pnt2d &a = border[i], &b = border[(i + 1) % border.size()];
    // Counts the sides crossed on the way from the point towards greater X; an odd count means
    // inside. A side counts if just one of its ends lies above the point, so a corner met by two
    // sides isn't counted wrongly, and level sides drop out before the division by their height.
    if ((a.Y() > point.Y()) == (b.Y() > point.Y())) continue;
    if (point.X() < a.X() + (b.X() - a.X()) * (point.Y() - a.Y()) / (b.Y() - a.Y())) inside = !inside;
  }
  return inside;
}

class Reader {
 public:
  Reader(const Field& geometry, Losses& losses) : geometry_(geometry), losses_(losses) {}

  ExactTopology Read() {
    ReadEdges();
    for (const Field record : geometry_["srf_array"])
      if (record) losses_.Try([&] { AddFaces(record); });
    AddHiddenFaces();
    Groups groups = GroupFaces();
    PlaceHiddenFaces(groups);
    FindQuilts(groups);
    return std::move(made_);
  }

 private:
  enum BoundaryType { kGone = -1 };  // what other features have cut away
  static constexpr auto kNeverAFace = ElementType(-1);
  static constexpr int kThread = 0x200;  // of a quilt that only shows where a hole has a thread
  // Index 0 and 1 stand for the same sides as in the faces of the edge. A side belongs to one
  // border at most, and is_used tells that it is taken.
  struct Links {
    int next[2];
    bool is_reversed[2], is_used[2];
  };

  void ReadEdges() {
    for (const Field record : geometry_["crv_array"])
      if (record) losses_.Try([&] { AddEdge(record); });
  }

  void AddEdge(const Field& record) {
    const std::span<const double> points = record.Numbers("crv_pnt_arr", 8), ways = record.Numbers("crv_pnt_dir", 2);
    const int number = record.Whole("crv_id");
    ExactEdge edge{{record.Whole("crv_hdr_geom_ptr[0]"), record.Whole("crv_hdr_geom_ptr[1]")}, {}, number};
    // Each point has four numbers: u and v in the first face, then u and v in the second. An
    // incomplete rest is dropped: 10 numbers give 2 points.
    for (size_t i = 0; i + 3 < points.size(); i += 4)
      edge.points.push_back({{{points[i], points[i + 1]}, {points[i + 2], points[i + 3]}}});
    const Links links{{record.Whole("next_crv_hdr_ptr[0]"), record.Whole("next_crv_hdr_ptr[1]")},
                      {ways[0] < 0, ways[1] < 0},
                      {false, false}};
    // An edge and its links share one place in both lists, so they must grow together. Where a
    // number occurs twice, the first edge keeps it.
    numbers_.try_emplace(number, links_.size());
    made_.edges.push_back(std::move(edge)), links_.push_back(links);
  }

  // Walks from edge to edge by the links of the face's side until the first number comes back.
  // Each step takes a side that was free, so even broken links can't keep it going forever.
  ExactBorder BorderFrom(int number, int face) {
    ExactBorder border;
    const int first = number;
    do {
      const auto known = numbers_.find(number);
      if (known == numbers_.end()) throw Unreadable{"border with a missing edge"};
      const size_t edge = known->second;
      Links& links = links_[edge];
      const int(&faces)[2] = made_.edges[edge].faces;
      // A seam has the same face on both sides. The first visit takes side 0, the second side 1.
      const int side = faces[0] == face && !links.is_used[0] ? 0 : 1;
      if (faces[side] != face || links.is_used[side]) throw Unreadable{"border that doesn't close"};
      // The mark stays even if the walk fails further on.
      links.is_used[side] = true;
      border.uses.push_back({edge, links.is_reversed[side]});
      const size_t start = border.points.size();
      for (const EdgePoint& point : made_.edges[edge].points) border.points.push_back(point.uv[side]);
      // Turns just the points of this edge; those of earlier edges are in order already.
      if (links.is_reversed[side]) std::reverse(border.points.begin() + start, border.points.end());
      number = links.next[side];
    } while (number != first);
    return border;
  }

  // One record may stand for several faces in the same surface.
  void AddFaces(const Field& record) {
    // Noted before anything can return or throw, so that a face which is cut away or fails isn't
    // taken for a hidden one later.
    recorded_.insert(record.Whole("geom_id"));
    const Field state = record["topol_ref_data"];
    if (!record["frst_cntr_ptr"] || record.Whole("boundary_type", 0) == kGone) return;
    const auto owner = ElementType(state.Whole("list_type", static_cast<int>(ElementType::Body)));
    if (owner == kNeverAFace) return;
    std::vector<ExactBorder> outer, holes;
    std::vector<Field> contours = record.All("next_cntr_ptr");
    // The first contour has a field of its own, apart from the list of the others.
    contours.insert(contours.begin(), record["frst_cntr_ptr"]);
    ExactFace face;
    face.number = record.Whole("geom_id"), face.feature = record.Whole("feat_id", 0);
    face.surface = record["srf_prim_ptr"];
    face.follows_normal = record.Whole("orient") > 0;
    face.body = state.Whole("list_id", 0), face.is_solid = owner != ElementType::Quilt;
    for (const Field contour : contours)
      if (contour)
        (contour.Whole("trv") > 0 ? outer : holes)
            .push_back(BorderFrom(contour.Whole("frst_cntr_crv_hdr_ptr"), face.number));
    const std::span<const double> part = record.Numbers("envlp", 4);
    // The numbers are both minima, then both maxima: 0, 1, 5, 3 means u from 0 to 5 and v from 1
    // to 3.
    face.part = {{part[0], part[2]}, {part[1], part[3]}};
    Add(face, std::move(outer), std::move(holes));
  }

  // Makes a copy of the face for each outer border and gives every hole to one of them. If there
  // are holes only, they serve as outer borders.
  void Add(const ExactFace& face, std::vector<ExactBorder> outer, std::vector<ExactBorder> holes) {
    if (outer.empty()) outer.swap(holes);
    if (outer.empty()) throw Unreadable{"face without a border"};
    const size_t first = made_.faces.size();
    size_t points = 0;
    for (const ExactBorder& border : outer) points += border.points.size();
    // Testing costs holes times points, and the budget is shared by the whole part: 1,000 holes
    // against 5,000 points take 5 million of it. This throws before a face has been added.
    if (holes.size() * points > work_left_) throw Unreadable{"face with too many borders"};
    work_left_ -= holes.size() * points;
    // The largest first: the last one around a hole is the nearest.
    std::ranges::sort(outer, std::greater(), [](const ExactBorder& border) { return std::abs(AreaOf(border.points)); });
    for (ExactBorder& border : outer) {
      made_.faces.push_back(face);
      made_.faces.back().borders.push_back(std::move(border));
    }
    for (ExactBorder& hole : holes) {
      // A hole that no border encloses stays with the largest. With a single outer border nothing
      // is tested. The size of outer still counts the borders that were moved out of it.
      size_t around = first;
      for (size_t i = first; i < made_.faces.size() && outer.size() > 1; ++i)
        if (Encloses(made_.faces[i].borders[0].points, hole.points[0])) around = i;
      made_.faces[around].borders.push_back(std::move(hole));
    }
  }

  // Edges may lead to faces that have no record.
  void AddHiddenFaces() {
    std::map<int, std::vector<ExactBorder>> borders;
    for (size_t edge = 0; edge < links_.size(); ++edge)
      for (const int side : {0, 1}) {
        const int number = made_.edges[edge].faces[side];
        // The side must be free and name a face without a record, while a face already read uses
        // the other side. Each walk marks its sides, so the other edges of the same border don't
        // start it again.
        if (number == 0 || recorded_.contains(number) || !links_[edge].is_used[1 - side] || links_[edge].is_used[side])
          continue;
        losses_.Try([&] {
          ExactBorder border = BorderFrom(links_[edge].next[side], number);
          borders[number].push_back(std::move(border));
        });
      }
    for (auto& [number, all] : borders) {
      std::ranges::sort(all, std::greater(), [](const ExactBorder& border) { return std::abs(AreaOf(border.points)); });
      ExactFace face;
      face.number = number;
      // No record tells the direction, so the largest border does: it must be an outer one, and
      // clockwise means along the normal. Areas of -10, 2 and -1 give two outer borders and, for
      // the 2, a hole.
      face.follows_normal = AreaOf(all[0].points) < 0;
      std::vector<ExactBorder> outer, holes;
      for (ExactBorder& border : all)
        ((AreaOf(border.points) < 0) == face.follows_normal ? outer : holes).push_back(std::move(border));
      Add(face, std::move(outer), std::move(holes));
    }
  }

  // Which faces belong together. Old files don't say so, but edges do.
  Groups GroupFaces() const {
    Groups groups(made_.faces.size());
    std::unordered_map<size_t, size_t> face_at;  // edges
    for (size_t i = 0; i < made_.faces.size(); ++i) {
      // Add puts the faces of one record next to each other, so comparing neighbours in the list
      // is enough.
      if (i > 0 && made_.faces[i].number == made_.faces[i - 1].number) groups.Join(i, i - 1);
      for (const ExactBorder& border : made_.faces[i].borders)
        for (const EdgeUse& use : border.uses)
          if (const auto [other, is_new] = face_at.try_emplace(use.edge, i); !is_new) groups.Join(i, other->second);
    }
    return groups;
  }

  // Faces without a record are where their neighbours are.
  void PlaceHiddenFaces(Groups& groups) {
    std::vector<ExactFace>& faces = made_.faces;
    // The first face with a surface speaks for its group. The pointers hold because the list
    // doesn't change its size here. A group without such a face keeps the defaults.
    std::unordered_map<size_t, const ExactFace*> known;
    for (size_t i = 0; i < faces.size(); ++i)
      if (faces[i].surface) known.try_emplace(groups.Of(i), &faces[i]);
    for (size_t i = 0; i < faces.size(); ++i)
      if (const auto neighbour = known.find(groups.Of(i)); !faces[i].surface && neighbour != known.end())
        faces[i].body = neighbour->second->body, faces[i].is_solid = neighbour->second->is_solid;
  }

  // Old files tell the quilts of faces by one of these only.
  void FindQuilts(Groups& groups) {
    std::vector<ExactFace>& faces = made_.faces;
    std::unordered_map<int, size_t> by_number;
    // Faces from one record share a number. The first is enough, since GroupFaces has joined them.
    for (size_t i = 0; i < faces.size(); ++i) by_number.try_emplace(faces[i].number, i);
    std::unordered_map<size_t, int> of_groups;
    std::unordered_set<int> threads;
    for (const Field quilt : geometry_["qlt_array"]) {
      const int number = quilt.Whole("quilt_id", 0);
      made_.makers[number] = quilt.Whole("feat_id", 0);
      if (quilt.Whole("attr", 0) & kThread) threads.insert(number);
      if (quilt.Whole("used_by_feat_id", -1) != -1) continue;  // it has become a part of the solid
      // A quilt names one face, and its whole group follows. Below, just faces with body 0 take
      // the number, so what a record says itself comes first.
      if (const auto first = by_number.find(quilt.Whole("first_geom_ptr", 0)); first != by_number.end())
        of_groups[groups.Of(first->second)] = number;
    }
    for (size_t i = 0; i < faces.size(); ++i)
      if (const auto quilt = of_groups.find(groups.Of(i)); faces[i].body == 0 && quilt != of_groups.end())
        faces[i].is_solid = false, faces[i].body = quilt->second;
    // Has to be last: groups.Of works with places in the list, and erasing shifts them.
    std::erase_if(faces, [&](const ExactFace& face) { return !face.is_solid && threads.contains(face.body); });
  }

  const Field& geometry_;
  Losses& losses_;
  ExactTopology made_;
  std::unordered_set<int> recorded_;         // faces, by number
  std::unordered_map<int, size_t> numbers_;  // of edges, and their places
  std::vector<Links> links_;                 // of edges
  size_t work_left_ = 20'000'000;            // to tell which holes are in which borders
};

}  // namespace

// A reader serves once, since Read moves the result out of it.
ExactTopology ReadTopology(const Field& geometry, Losses& losses) { return Reader(geometry, losses).Read(); }

}  // namespace kvn::kernel::creo
