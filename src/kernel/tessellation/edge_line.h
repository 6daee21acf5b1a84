// Edges cut into segments, for the meshes of the faces that meet there.
#pragma once

#include <GeomAdaptor_Curve.hxx>
#include <gp_Pnt.hxx>
#include <vector>

namespace kvn::kernel {

struct EdgeLine {
  std::vector<double> parameters;  // of the points along the curve
  std::vector<gp_Pnt> points;

  double ParameterOf(int node, int count) const {  // poles have more nodes than parameters
    const double first = parameters.front(), last = parameters.back();
    return count == static_cast<int>(parameters.size()) ? parameters[node]
                                                        : first + (last - first) * node / (count - 1);
  }
};

// Segments that the curve leaves by no more than the height, and along which it turns by no more than the angle.
EdgeLine CutCurve(const GeomAdaptor_Curve& curve, double height, double angle);

}  // namespace kvn::kernel
