// What fields of exact bodies hold in numbers. All throw Unreadable where there are too few.
#pragma once

#include <gp_Ax3.hxx>
#include <gp_XYZ.hxx>
#include <vector>

#include "kernel/formats/creo/data.h"

namespace kvn::kernel::creo {

std::vector<double> NumbersOf(const Field& field, std::string_view name, size_t least = 1);
std::vector<gp_XYZ> PointsOf(const Field& field, std::string_view name);
gp_XYZ PointOf(const Field& field, std::string_view name);
gp_Ax3 AxesOf(const Field& field);
// Of a spline; none where all are 1.
std::vector<double> WeightsOf(const Field& spline);

}  // namespace kvn::kernel::creo
