#include "kernel/drawing/drawing.h"

#include "kernel/model/filter.h"

namespace kvn::kernel {

DrawingView::DrawingView() = default;
DrawingView::~DrawingView() = default;

}  // namespace kvn::kernel
