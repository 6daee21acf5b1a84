// The exact faces behind a mesh, prepared for many questions. For kernel sources only.
#pragma once

#include <BRepAdaptor_Surface.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <memory>
#include <vector>

#include "kernel/geometry/surface.h"

namespace kvn::kernel {

inline Vec3 ToVec(const gp_XYZ& p) { return {p.X(), p.Y(), p.Z()}; }
inline gp_Pnt ToPnt(Vec3 p) { return {p.x, p.y, p.z}; }

// Finds the nearest place of a face from a good guess.
class FaceProjector {
 public:
  explicit FaceProjector(const TopoDS_Face& face);
  ~FaceProjector();

  struct Place {
    Vec3 point;
    Vec2 uv;
    double distance = 0;   // negative behind the face
    bool on_edge = false;  // the face doesn't reach to below the point
  };
  Place Project(Vec3 p, Vec2 guess);
  Vec3 NormalAt(Vec2 uv) const;  // out of the material

 private:
  struct Edge;
  Vec2 FindFoot(Vec3 p, Vec2 guess) const;
  gp_Pnt NearestOnBorder(Vec3 p) const;

  struct Trim;
  BRepAdaptor_Surface surface_;
  std::unique_ptr<Trim> trim_;
  std::vector<Edge> edges_;
  std::vector<Vec3> tips_;  // of cones, where a face ends without an edge
  double sign_;
};

class ExactFaces {
 public:
  // The maps lead from the parameters that the host knows to those here; without any they are the same.
  ExactFaces(std::vector<TopoDS_Face> faces, std::vector<UvMap> from_host);

  const std::vector<TopoDS_Face>& faces() const { return faces_; }
  void SetEdges(const TopTools_IndexedMapOfShape& edges) { edges_ = edges; }
  const TopoDS_Edge& EdgeAt(uint32_t position) const;
  const BRepAdaptor_Surface& SurfaceOf(uint32_t face);
  FaceProjector& ProjectorOf(uint32_t face);
  Vec2 FromHost(uint32_t face, Vec2 uv) const { return from_host_.empty() ? uv : from_host_[face](uv); }
  Vec2 ToHost(uint32_t face, Vec2 uv) const { return from_host_.empty() ? uv : from_host_[face].Inverse()(uv); }

 private:
  std::vector<TopoDS_Face> faces_;
  std::vector<UvMap> from_host_;
  TopTools_IndexedMapOfShape edges_;
  std::vector<std::unique_ptr<BRepAdaptor_Surface>> surfaces_;
  std::vector<std::unique_ptr<FaceProjector>> projectors_;
};

}  // namespace kvn::kernel
