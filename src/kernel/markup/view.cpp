#include "kernel/markup/view.h"

#include "kernel/geometry/surface.h"

namespace kvn::kernel {

View::View() = default;
View::~View() = default;

}  // namespace kvn::kernel
