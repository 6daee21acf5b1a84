// Surfaces on their way to Open CASCADE and back. For kernel sources only.
//
// Open CASCADE gets its own classes, untrimmed, in their own parameters. The map leads from the parameters that our
// surface shows to those; it may swap and reverse them, so ask it before you orient a face.
#pragma once

#include <Geom_Surface.hxx>

#include "kernel/geometry/surface.h"

namespace kvn::kernel {

struct OcctSurface {
  opencascade::handle<Geom_Surface> surface;
  UvMap parameters;
};

// Exact where Open CASCADE has the same surface, else a B-spline within the tolerance and with the same parameters,
// that covers the domain. Throws GeometryError.
OcctSurface ToOcct(const Surface& surface, double tolerance = 1e-6);
// The exact surface only: null where Open CASCADE hasn't the same.
OcctSurface ToNativeOcct(const Surface& surface, double tolerance = 1e-6);

// The surface shows the parameters of Open CASCADE. Without a domain it keeps the one of the surface; a periodic
// B-spline wants one, since it has to be opened somewhere.
Ref<Surface> FromOcct(const opencascade::handle<Geom_Surface>& surface);
Ref<Surface> FromOcct(const opencascade::handle<Geom_Surface>& surface, Domain domain);

// A profile that crosses its axis, as that of a torus without a hole does, covers all of the surface twice, once inside
// out: then the piece between the poles around what is used of it, which leaves no choice. Other surfaces are given back.
opencascade::handle<Geom_Surface> WithoutTwin(const opencascade::handle<Geom_Surface>& surface, Interval used);
bool MayHaveTwin(const Geom_Surface& surface);  // else nobody need find out what is used, which takes long

}  // namespace kvn::kernel
