// Curves and surfaces in the words of ACIS text files.
#pragma once

#include <Geom_Curve.hxx>
#include <Geom_Surface.hxx>
#include <gp_XYZ.hxx>
#include <string>

#include "kernel/geometry/vector.h"

namespace kvn::kernel::acis {

// Numbers and words with blanks between them.
class Words {
 public:
  Words& operator<<(double number);
  Words& operator<<(int number);
  Words& operator<<(const char* word);
  Words& operator<<(const gp_XYZ& vector);
  const std::string& text() const { return text_; }

 private:
  Words& Add(std::string_view word);
  std::string text_;
};

std::string CurveRecord(const Handle(Geom_Curve)& curve, const Interval& interval);

struct SurfaceRecord {
  std::string text;
  bool is_spline = true;  // these have edges where they meet themselves and where they shrink to a point; others don't
  bool has_tip = false;   // a cone: its tip bounds it
  bool follows_normal = true;  // its normal is that of the surface given
};
SurfaceRecord RecordOf(const Handle(Geom_Surface)& surface, const Domain& domain);

}  // namespace kvn::kernel::acis
