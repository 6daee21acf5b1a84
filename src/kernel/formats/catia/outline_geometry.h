// The simple surfaces and curves of displayed bodies, on which hosts measure. They stand in a stream beside the scene.
#pragma once

#include <Geom_Surface.hxx>
#include <array>
#include <gp_XYZ.hxx>
#include <string_view>
#include <vector>

#include "kernel/formats/catia/outline.h"

namespace kvn::kernel::catia {

struct ExactFace {
  uint32_t object = 0;                     // the modeller's number of it
  Handle(Geom_Surface) surface = nullptr;  // null for one that isn't simple
  gp_XYZ axis = {};                        // round which it goes; the normal of a plane
  bool follows_normal = true;              // the surface's normal points outside
};
struct ExactEdge {
  enum class Kind : uint8_t { Free, Line, Circle };
  static constexpr uint32_t kAnyFace = 0xFFFFFFFF;

  Kind kind = Kind::Free;
  gp_XYZ center = {};
  double radius = 0;
  std::array<uint32_t, 2> faces = {};  // the first may stand twice, though the edge has another one
};
struct ExactGeometry {
  std::vector<ExactFace> faces;
  std::vector<ExactEdge> edges;
};
// Whether the normal of the face's surface points outside, as its triangles look.
bool FollowsNormal(const Outline& outline, const Outline::Face& face, const Handle(Geom_Surface)& surface);

// Both throw Unreadable. The modeller's numbers of the faces stand there as well.
std::vector<uint32_t> FaceNumbersOf(const Outline& outline, std::string_view stream);
ExactGeometry GeometryOf(const Outline& outline, std::string_view stream);

}  // namespace kvn::kernel::catia
