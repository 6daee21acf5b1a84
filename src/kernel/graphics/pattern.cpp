#include "kernel/graphics/pattern.h"

#include "kernel/tessellation/tessellation.h"

namespace kvn::kernel {

VPicturePattern::VPicturePattern() = default;
VPicturePattern::~VPicturePattern() = default;

}  // namespace kvn::kernel
