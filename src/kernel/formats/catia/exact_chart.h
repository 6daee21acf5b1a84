// Where a surface or a circle begins, and how its parameters run.
#pragma once

#include <gp_Ax2.hxx>
#include <vector>

#include "kernel/formats/shared/bytes.h"

namespace kvn::kernel::catia {

struct Chart {
  gp_XYZ origin, x, y;

  gp_XYZ At(double u, double v) const { return origin + x * u + y * v; }
  gp_Ax2 Place(double u = 0, double v = 0) const { return {At(u, v), x.Crossed(y), x}; }
};

gp_XYZ ReadPoint(Bytes& in);
std::vector<gp_Pnt> ReadPoints(Bytes& in, size_t count);
// A byte may tell what is 0 of the directions: that is left out.
enum class Zeros : bool { Stored, LeftOut };
Chart ReadChart(Bytes& in, Zeros zeros);

}  // namespace kvn::kernel::catia
