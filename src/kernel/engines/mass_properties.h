// Area, volume, centres and inertia of bodies and meshes, all for a density of 1.
#pragma once

#include <array>
#include <optional>

#include "kernel/geometry/vector.h"

namespace kvn::kernel {

class BrepData;
class Face;
class Tessellation3D;

// How a surface or a volume is spread in space. Moments about the centre stay exact far from the origin.
struct Moments {
  double mass = 0;  // the area or volume
  Vec3 center;
  // The integrals of xx, yy, zz, xy, xz and yz about the centre.
  std::array<double, 6> second{};

  Moments& operator+=(const Moments& other);
  // The mass grows by the factor; the matrix places all the rest.
  Moments Transformed(const Matrix4x4& placement, double mass_factor) const;
  // The inertia tensor about the centre, row by row.
  std::array<double, 9> Inertia() const;
};

struct MassProperties {
  Moments surface;
  Moments volume;
  bool closed = false;  // else there is no volume

  MassProperties& operator+=(const MassProperties& other);
};

// Nothing when the placement stretches or shears: areas don't follow from those before it then.
std::optional<MassProperties> Transformed(const MassProperties& properties, const Matrix4x4& placement);

// The properties of the placed body. Open shells count with their area only. The relative error of each face stays
// below 1e-6 for an accuracy of 1, and below 1e-2 for 0, which is faster. Throws GeometryError when the body can't be
// measured.
MassProperties PropertiesOf(const BrepData& body, const Matrix4x4& placement = {}, double accuracy = 1);

// Throws GeometryError when the body doesn't have this face.
double AreaOf(const Face& face, const BrepData& body);

// The properties of the placed mesh, which is taken as closed.
MassProperties PropertiesOf(const Tessellation3D& mesh, const Matrix4x4& placement = {});

}  // namespace kvn::kernel
