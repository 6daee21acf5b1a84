/*
 * Reads a table of colours, then the elements that point into it, and files each colour under the
 * whole part, a numbered surface or component, or a path of components deeper in an assembly.
 */
#include "kernel/formats/creo/looks.h"

#include <algorithm>

#include "base/whole.h"

namespace kvn::kernel::creo {
namespace {

Look LookOf(const Field& color) {
  const std::span<const double> rgb = color.Numbers("color_rgb", 3);
  const std::span<const double> transmission = color["transmission"].Numbers();
  Look look;
  look.color = Color{static_cast<float>(rgb[0]), static_cast<float>(rgb[1]), static_cast<float>(rgb[2])};
  // Transmission is the opposite of alpha: 0.25 gives 0.75, and none at all means opaque.
  look.alpha = transmission.empty() ? 1 : static_cast<float>(1 - std::clamp(transmission[0], 0.0, 1.0));
  return look;
}

// The components that lead to the element; none where the file's own are meant.
std::vector<uint32_t> PathTo(const Field& element) {
  std::vector<uint32_t> path;
  for (const double component : element["memb_id_tab"].Numbers())
    if (component >= 0) path.push_back(static_cast<uint32_t>(ToWhole(component)));
  return path;
}

}  // namespace

Looks ReadLooks(const Field& colors) {
  constexpr int kWhole = -1;
  std::vector<Look> table;
  for (const Field color : colors["color_tab"]) table.push_back(LookOf(color));
  Looks looks;
  for (const Field element : colors["element_colors"]) {
    const double index = element.Numbers("color_inds", 1)[0];  // of the side that is seen; then that of its back
    if (index < 0 || index >= static_cast<double>(table.size())) continue;
    const Look& look = table[static_cast<size_t>(index)];
    const int number = element.Whole("element_id");
    // A path together with an element number means a single face of a component, which is only
    // counted. A path of one component shares the map with surface numbers, a longer one goes to
    // within; without a path, -1 means the whole.
    const std::vector<uint32_t> path = PathTo(element);
    if (!path.empty() && number != kWhole) ++looks.faces_within;
    else if (path.size() > 1) looks.within[path] = look;
    else if (path.size() == 1) looks.of[static_cast<int>(path[0])] = look;
    else if (number == kWhole) looks.whole = look;
    else looks.of[number] = look;
  }
  return looks;
}

}  // namespace kvn::kernel::creo
