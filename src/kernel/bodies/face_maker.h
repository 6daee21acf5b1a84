// The faces of a body, as most files describe them.
#pragma once

#include <map>
#include <set>

#include "kernel/bodies/body_maker.h"

namespace kvn::kernel {

class FaceMaker {
 public:
  // The loops run with the face on their left, seen from where it looks to. That may be against the surface's normal.
  TopoDS_Face Make(const Handle(Geom_Surface)& surface, std::vector<RawLoop> loops, bool follows_normal);

 private:
  std::set<Handle(Geom_Surface)> taken_;       // surfaces that a face has already
  std::map<Handle(TopoDS_TShape), int> uses_;  // of edges
};

}  // namespace kvn::kernel
