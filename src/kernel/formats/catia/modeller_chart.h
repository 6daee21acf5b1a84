// Where a surface or a circle begins, and how its parameters run.
#pragma once

#include <gp_Ax3.hxx>
#include <vector>

#include "kernel/formats/shared/bytes.h"

namespace kvn::kernel::catia {

struct Chart {
  gp_XYZ origin, x, y;

  gp_Ax3 Place() const { return {origin, x.Crossed(y), x}; }
};

gp_XYZ ReadPoint(Bytes& in);
std::vector<gp_Pnt> ReadPoints(Bytes& in, size_t count);
// A byte may tell what is 0 of the directions: that is left out.
enum class Zeros : bool { Stored, LeftOut };
Chart ReadChart(Bytes& in, Zeros zeros);

}  // namespace kvn::kernel::catia
