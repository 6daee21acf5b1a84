#include "kernel/formats/solidworks/drawn_components.h"

#include <optional>
#include <utility>

#include "base/lower_case.h"
#include "kernel/formats/solidworks/drawn_annotations.h"

namespace kvn::kernel::solidworks {
namespace {

struct DrawnComponent {
  ProductStructure::Use use;
  ProductStructure::Product product;
};

bool IsFile(const std::string& text) {
  const std::string lower = Lower(text);
  return lower.ends_with(".sldprt") || lower.ends_with(".sldasm");
}

// The name ("Wheel-1@Axle"), the place and more, then the configuration, the title and the path of its file. Components
// further down begin with those above them; their assemblies have files of their own.
std::optional<DrawnComponent> ComponentAt(std::string_view lists) try {
  Bytes in(lists);
  DrawnComponent component;
  std::string& name = component.use.name = ReadText(in);
  if (name.find('@') == std::string::npos || name.find('/') != std::string::npos) return {};
  name.erase(name.rfind('@'));
  Matrix4x4& place = component.use.place;
  if (in.Get<uint8_t>() != 0)
    for (const int i : {0, 1, 2, 4, 5, 6, 8, 9, 10}) place.m[i] = in.Get<double>();
  for (const int i : {12, 13, 14}) place.m[i] = in.Get<double>();
  if (in.Get<double>() != 1) return {};  // the scale: this is something else
  constexpr size_t kFarthest = 400, kBeforeState = 24;
  std::string configuration, title, text;
  while (!IsFile(text)) {
    if (text.find('@') != std::string::npos) return {};  // the next one: patterns have no file
    configuration = std::exchange(title, std::move(text));
    in.Pass(in.rest().substr(0, kFarthest).find(kTextMark));
    text = ReadText(in);
  }
  component.product.name = std::move(title);
  component.product.files = {std::move(text)};
  component.product.specific = InformationOf(0, std::move(configuration));
  in.Pass(kBeforeState);
  component.use.is_suppressed = in.Get<uint32_t>() == 1;
  return component;
} catch (const Unreadable&) {
  return {};
}

}  // namespace

Description DescribeAsDrawn(std::string_view lists) {
  Description description;
  description.structure.unit = 1000;
  std::vector<ProductStructure::Product>& products = description.structure.products;
  products.emplace_back().is_assembly = true;
  for (size_t at = lists.find(kTextMark); at != lists.npos; at = lists.find(kTextMark, at + 1)) {
    auto component = ComponentAt(lists.substr(at));
    if (!component) continue;
    component->use.product = products.size();
    products.front().uses.push_back(std::move(component->use));
    products.push_back(std::move(component->product));
  }
  if (products.size() > 1) description.configurations.emplace_back().is_active = true;
  return description;
}

}  // namespace kvn::kernel::solidworks
