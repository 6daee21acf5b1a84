// Curves as roads and railways have them: told by how they bend along their length, and by a plan and a profile.
#pragma once

#include "kernel/formats/ifc/file.h"
#include "kernel/formats/ifc/path.h"

namespace kvn::kernel {

// The piece of its parent curve that an IfcCurveSegment takes, at its place in a plane.
IfcPath CurveSegment(const IfcFile& file, const IfcEntity& segment);

// A plan together with the heights along it: X of the profile is the length of the plan.
IfcPath Raised(const IfcPath& plan, const IfcPath& profile);

// A path whose places are found by their length along it.
class MeasuredPath {
 public:
  explicit MeasuredPath(IfcPath path);

  double Length() const { return ends_.back(); }
  const Handle(Geom_Curve)& PieceAt(double length) const { return path_[IndexAt(length)]; }
  Station At(double length) const;
  Matrix4x4 AxesAt(double length) const;  // X leads on, Y to the left, Z upwards
  // Between two lengths, close to each other where the path is round.
  std::vector<double> StopsBetween(double from, double to) const;
  const std::vector<double>& ends() const { return ends_; }  // of the pieces

 private:
  size_t IndexAt(double length) const;

  const IfcPath path_;
  std::vector<double> ends_;
};

}  // namespace kvn::kernel
