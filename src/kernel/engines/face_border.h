// The border of a face, prepared for many questions. For kernel sources only.
#pragma once

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <Geom2dAdaptor_Curve.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Wire.hxx>
#include <optional>
#include <vector>

#include "kernel/engines/surface_foot.h"

namespace kvn::kernel {

class FaceBorder {
 public:
  explicit FaceBorder(const TopoDS_Face& face);

  // Moved by whole periods to where the face is.
  Vec2 Unrolled(Vec2 uv) const { return {Wrapped(uv.x, low_.x, period_.x), Wrapped(uv.y, low_.y, period_.y)}; }
  // Whether the face is there. Whole periods don't count.
  bool Contains(Vec2 uv) const;
  // Nothing for a face without a border.
  std::optional<Vec3> NearestTo(Vec3 p) const;

 private:
  // A stretch in the parameters along which u only grows or only falls, and v grows.
  struct Piece {
    Vec2 from, to;
    double t_from, t_to;
    uint32_t curve;  // kNoIndex for a straight one
  };
  struct Edge {
    BRepAdaptor_Curve curve;
    Vec3 ends[2];
    std::vector<std::pair<double, Vec3>> samples;  // along the curve
    double reach = 0;                              // no place of it is farther from a sample
    Box box;
    bool is_closed = false;
  };

  void AddLoop(const TopoDS_Wire& loop, const TopoDS_Face& face);
  // Where its pieces begin and end, to the last digit: a ray slips through any gap.
  std::pair<Vec2, Vec2> AddCurve(double first, double last);
  void AddPiece(Vec2 from, Vec2 to, double t_from, double t_to, uint32_t curve);
  void AddEdge(const TopoDS_Edge& edge);
  void Sort();
  bool IsWithin(Vec2 uv) const;
  bool IsLeftOf(const Piece& piece, Vec2 uv) const;
  static Vec3 NearestOn(const Edge& edge, Vec3 p);
  static Vec3 NearestOnTurns(const Edge& edge, Vec3 p);
  static Vec3 Downhill(const Edge& edge, Vec3 p, size_t sample);

  std::vector<Geom2dAdaptor_Curve> curves_;
  std::vector<Piece> pieces_;
  Vec2 low_, high_, period_;  // 0 where there is none
  // The pieces in each of the strips of equal height into which the face is cut.
  std::vector<uint32_t> strips_, in_strips_;
  std::vector<Edge> edges_;
  std::vector<Vec3> tips_;  // of cones and the like, where a face ends without an edge
};

}  // namespace kvn::kernel
