// The exact faces behind a mesh, prepared for many questions. For kernel sources only.
#pragma once

#include <BRepAdaptor_Surface.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <memory>
#include <vector>

#include "kernel/engines/face_border.h"
#include "kernel/geometry/surface.h"

namespace kvn::kernel {

// Finds the nearest place of a face from a good guess.
class FaceProjector {
 public:
  explicit FaceProjector(const TopoDS_Face& face);

  struct Place {
    Vec3 point;
    Vec2 uv;
    double distance = 0;   // negative behind the face
    bool on_edge = false;  // the face doesn't reach to below the point
    double facing = 1;     // how straight the face looks at the point
  };
  Place Project(Vec3 p, Vec2 guess) const;
  Vec3 NormalAt(Vec2 uv) const;  // out of the material

 private:
  // The tip of a cone looks to all sides: this one looks most along the direction, forwards or backwards.
  Vec3 NormalAtPole(Vec2 pole, Vec3 direction) const;

  FootFinder feet_;
  FaceBorder border_;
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
