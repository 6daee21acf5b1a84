#include "kernel/markup/view.h"

#include <algorithm>
#include <atomic>

#include "kernel/geometry/surface.h"

namespace kvn::kernel {

View::View() {
  static std::atomic<uint64_t> last = 0;
  origin = ++last;
}
View::~View() = default;

bool View::IsFromPdf() const {
  return std::ranges::any_of(attributes(), [](const auto& attribute) { return TextOf(attribute->title) == kPdfView; });
}

}  // namespace kvn::kernel
