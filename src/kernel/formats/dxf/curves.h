// Curves of records, in space.
#pragma once

#include "kernel/formats/dxf/file.h"
#include "kernel/geometry/curve.h"

namespace kvn::kernel::dxf {

// Many records lie in a plane of their own: its axes follow from the direction that the record is extruded in.
Placement AxesOf(const Record& record);

// Null for records that are no curves or can't be one. The vertices stand behind the record of some.
Ref<Curve> CurveOf(const Record& record, std::span<const Record> vertices);

// The lines of a bundle that runs along a path.
std::vector<Ref<Curve>> ParallelLinesOf(const Record& bundle);

// The piece of a line without one or both ends that lies within the box, or beside it. Null when it leaves the plane.
Ref<Curve> EndlessLineOf(const Record& line, const Box& box);

// The closed lines around a hatched area.
std::vector<Ref<Curve>> BoundariesOf(const Record& hatch);

Ref<Curve> MakePolyline(std::vector<Vec3> points, bool closed);

// Points all along a curve; its extreme ones are among those of a whole circle.
std::vector<Vec3> SamplesOf(const Curve& curve);

}  // namespace kvn::kernel::dxf
