#include "kernel/formats/solidworks/drawn_components.h"

#include <optional>
#include <unordered_map>
#include <utility>

#include "base/lower_case.h"
#include "kernel/formats/solidworks/drawn_annotations.h"

namespace kvn::kernel::solidworks {
namespace {

using Product = ProductStructure::Product;
using Use = ProductStructure::Use;

struct DrawnComponent {
  std::string name;       // "Wheel-1@Axle": with the assembly that uses it
  bool is_below = false;  // in an assembly that is a component itself
  std::string configuration, file;
  Matrix4x4 place;  // in metres
  bool is_suppressed = false;
};

bool IsFile(const std::string& text) {
  const std::string lower = Lower(text);
  return lower.ends_with(".sldprt") || lower.ends_with(".sldasm");
}

// The name, the place and more, then the configuration, the title and the path of its file.
std::optional<DrawnComponent> ComponentAt(std::string_view lists) try {
  Bytes in(lists);
  DrawnComponent component;
  component.name = ReadText(in);
  if (component.name.find('@') == std::string::npos) return {};
  if (const size_t above = component.name.rfind('/'); above != std::string::npos)
    component.is_below = true, component.name.erase(0, above + 1);
  if (in.Get<uint8_t>() != 0)
    for (const int i : {0, 1, 2, 4, 5, 6, 8, 9, 10}) component.place.m[i] = in.Get<double>();
  for (const int i : {12, 13, 14}) component.place.m[i] = in.Get<double>();
  if (in.Get<double>() != 1) return {};  // the scale: this is something else
  constexpr size_t kFarthest = 400, kBeforeState = 24;
  for (std::string title; component.file.empty();) {
    in.Pass(in.rest().substr(0, kFarthest).find(kTextMark));
    std::string text = ReadText(in);
    if (IsFile(text)) component.file = std::move(text);
    else if (text.find('@') != std::string::npos) return {};  // the next one: patterns have no file
    else component.configuration = std::exchange(title, std::move(text));
  }
  in.Pass(kBeforeState);
  component.is_suppressed = in.Get<uint32_t>() == 1;
  return component;
} catch (const Unreadable&) {
  return {};
}

std::vector<DrawnComponent> ComponentsIn(std::string_view lists) {
  std::vector<DrawnComponent> found;
  for (size_t at = lists.find(kTextMark); at != lists.npos; at = lists.find(kTextMark, at + 1))
    if (auto component = ComponentAt(lists.substr(at))) found.push_back(std::move(*component));
  return found;
}

// Those further down stand in the files of their assemblies.
void Describe(std::vector<DrawnComponent> drawn, Description& description) {
  std::vector<Product>& products = description.structure.products;
  products.emplace_back().is_assembly = true;
  for (DrawnComponent& component : drawn) {
    if (component.is_below) continue;
    Use use;
    use.product = products.size();
    use.name = component.name.substr(0, component.name.rfind('@'));
    use.place = component.place;
    use.is_suppressed = component.is_suppressed;
    Product& product = products.emplace_back();
    product.files = {std::move(component.file)};
    product.specific = InformationOf(0, std::move(component.configuration));
    products.front().uses.push_back(std::move(use));
  }
  if (!products.front().uses.empty()) description.configurations.emplace_back().is_active = true;
}

}  // namespace

void CorrectAsDrawn(std::string_view lists, Description& description) {
  if (description.configurations.size() > 1) return;  // which of them was drawn isn't told
  std::vector<DrawnComponent> drawn = ComponentsIn(lists);
  if (description.configurations.empty()) return Describe(std::move(drawn), description);
  std::unordered_map<std::string, std::optional<bool>> suppressed;  // nothing where configurations differ
  for (const DrawnComponent& component : drawn) {
    const auto [known, is_new] = suppressed.try_emplace(component.name, component.is_suppressed);
    if (!is_new && known->second != component.is_suppressed) known->second.reset();
  }
  std::vector<Product>& products = description.structure.products;
  for (Product& product : products)
    for (Use& use : product.uses) {
      const auto known = suppressed.find(use.name + '@' + product.name);
      if (known == suppressed.end() || !known->second || use.is_suppressed == *known->second) continue;
      use.is_suppressed = use.look.hidden = *known->second;  // the description calls all suppressed ones hidden
      Product& shown = products[use.product];
      if (shown.uses.empty()) shown.is_assembly = false;  // it wasn't listed: its file tells
    }
}

}  // namespace kvn::kernel::solidworks
