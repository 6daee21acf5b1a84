/*
 * Gathers names and hidden elements from the summary under the same key of type and number, so
 * that both can be looked up for one element; the first of several names stays.
 */
#include "kernel/formats/creo/elements.h"

#include <algorithm>

#include "base/text.h"
#include "base/whole.h"

namespace kvn::kernel::creo {

Elements ReadElements(const Field& summary) {
  constexpr int kHidden = 3;
  Elements elements;
  for (const Field named : summary["item_names"])
    elements.names.try_emplace({ElementType(named.Whole("obj_type", 0)), named.Whole("obj_id", 0)},
                               ToUtf8(named.Text("name")));
  // What is hidden by itself lies on a layer too.
  for (const Field layer : summary["layers"]) {
    if (layer.Whole("operation", 0) != kHidden) continue;
    const std::span<const double> numbers = layer["ids"].Numbers(), types = layer["types"].Numbers();
    // Two lists side by side; what one has beyond the other is left out.
    for (size_t i = 0; i < std::min(numbers.size(), types.size()); ++i)
      elements.hidden.insert({ElementType(ToWhole(types[i])), ToWhole(numbers[i])});
  }
  return elements;
}

}  // namespace kvn::kernel::creo
