// Which saved views an occurrence shows, and where they stand.
#pragma once

#include "kernel/markup/view.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {

// Views that prototypes have are in the coordinates of the content, also where the occurrence lists them itself. Others
// are in those of the file that they come from.
struct ShownView {
  enum Coordinates { OfContent, OfFile, OfSubstitute };  // the last: of the file that takes the occurrence's place

  View* view;
  Coordinates coordinates;
};
// Its own first; see ProductOccurrence::InheritedViews.
std::vector<ShownView> ShownViews(const ProductOccurrence& occurrence);

}  // namespace kvn::kernel
