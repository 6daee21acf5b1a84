/*
 * Applies to the components of an assembly what its own file says of their colours and whether
 * they are hidden. ReadShownComponents searches the bytes for the marker of such records and
 * returns them sorted by RankOf, an order that DrawnAt needs for its search. ShowWithin walks the
 * tree of components, asks DrawnAt about each place and notes the paths that need a change. It
 * makes the changes only after the walk, so the comparisons see the assembly as it was read.
 */
#include "kernel/formats/nx/shown_components.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "kernel/formats/nx/objects.h"
#include "kernel/formats/shared/components_within.h"
#include "kernel/formats/shared/shape_items.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/place.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel::nx {
namespace {

using std::string_view_literals::operator""sv;

// The component must have information, which ShowWithin checks before it calls this. 0 means that
// it has no number.
uint32_t NumberOf(const ProductOccurrence& component) {
  const auto* const information = component.information()->Specific<UnigraphicsInformation>();
  return information ? information->instance_tag : 0;
}

// Row by row, with the factor of the unit as last value.
Matrix4x4 ReadPlace(ObjectInput& in) {
  Matrix4x4 place;
  // The matrix keeps its columns together, so the last value of the first row goes to m[12], the x
  // of the origin.
  for (int row = 0; row < 4; ++row)
    for (int column = 0; column < 4; ++column) place.m[4 * column + row] = in.Number();
  const double factor = place.m[15];
  if (!(std::abs(factor) > 0)) throw ReadFailure{};
  // The factor is a copy, as the loop also divides m[15] itself, which becomes 1. With a factor of
  // 2, an x of 10 becomes 5.
  for (double& value : place.m) value /= factor;
  return place;
}

// Behind its place stand the first component within, the next one beside it, and that which it lies in.
bool IsWithinAnother(ObjectInput& in) {
  in.Object(), in.Object();
  in.Byte();
  in.Object();
  return in.Object() != 0;
}

// How far the origin lies along a slanted direction: rows and columns of equal parts differ in it.
double RankOf(const ShownComponent& component) {
  // The direction has length 1, since 0.1296 + 0.2304 + 0.64 = 1. Origins at (100, 0, 0) and (0,
  // 100, 0) rank 36 and 48.
  const auto& m = component.place.m;
  return 0.36 * m[12] + 0.48 * m[13] + 0.8 * m[14];
}

bool IsNear(const Matrix4x4& a, const Matrix4x4& b, double distance) {
  constexpr double kSkew = 1e-3;
  constexpr size_t kOrigin = 12;
  // The first twelve values are the axes, which have no unit; the origin follows and may differ by
  // the distance in each coordinate.
  for (size_t i = 0; i < a.m.size(); ++i)
    if (std::abs(a.m[i] - b.m[i]) > (i < kOrigin ? kSkew : distance)) return false;
  return true;
}

struct Drawn {
  std::optional<bool> is_hidden;
  std::optional<Color> color;
};

// What all components there have in common.
Drawn DrawnAt(const Matrix4x4& place, const std::vector<ShownComponent>& sorted, double distance) {
  const ShownComponent* first = nullptr;
  bool are_all_hidden = true, are_all_shown = true, are_colors_alike = true;
  const double rank = RankOf({place});
  // Near origins differ in rank by up to 0.36 + 0.48 + 0.8 = 1.64 times the distance, so twice the
  // distance on both sides misses none. Others in that range are sorted out by IsNear.
  auto shown = std::ranges::lower_bound(sorted, rank - 2 * distance, {}, RankOf);
  for (; shown != sorted.end() && RankOf(*shown) <= rank + 2 * distance; ++shown) {
    if (!IsNear(shown->place, place, distance)) continue;
    if (!first) first = &*shown;
    (shown->is_hidden ? are_all_shown : are_all_hidden) = false;
    are_colors_alike &= shown->color == first->color;
  }
  Drawn drawn;
  // With hidden and shown ones at the same place both flags are false, and nothing is said.
  // Without any component there both are still true, hence the test for a first one.
  if (first && are_all_hidden != are_all_shown) drawn.is_hidden = are_all_hidden;
  if (first && are_colors_alike) drawn.color = first->color;
  return drawn;
}

}  // namespace

std::vector<ShownComponent> ReadShownComponents(std::string_view section, const std::vector<Color>& palette) {
  constexpr uint32_t kAsParts = 135;
  constexpr std::string_view kStart = "\x40\x02\x04\x01\xC0"sv;  // how it is drawn
  constexpr uint8_t kHidden = 4;
  std::vector<ShownComponent> components;
  // The search goes on one byte behind each find, since the marker may be chance and a real one
  // may overlap it.
  for (size_t at = section.find(kStart); at != section.npos; at = section.find(kStart, at + 1)) try {
      ObjectInput in(section, at + kStart.size() + 2);
      ShownComponent component;
      component.is_hidden = in.Byte() & kHidden;
      const uint32_t color = in.Whole();
      // Colours count from 1, so 1 is the first of the palette. For 0 and for numbers beyond the
      // palette no colour is set.
      if (color != kAsParts && color > 0 && color <= palette.size()) component.color = palette[color - 1];
      in.Byte();
      component.place = ReadPlace(in);
      // A component that lies in no other is the top itself and is left out.
      if (IsWithinAnother(in)) components.push_back(component);
    } catch (const ReadFailure&) {  // something else that looked like it
    }
  // The rank must stay the first key for the search in DrawnAt. The place behind it brings
  // repeated records together, so that the next step can drop them.
  const auto key = [](const ShownComponent& c) { return std::tuple(RankOf(c), c.place.m, c.is_hidden); };
  std::ranges::sort(components, [&](const auto& a, const auto& b) { return key(a) < key(b); });
  const auto repeated = std::ranges::unique(components);
  components.erase(repeated.begin(), repeated.end());
  return components;
}

void ShowWithin(ProductOccurrence& assembly, const std::vector<ShownComponent>& shown, double unit) {
  constexpr double kNear = 0.02;  // files of components have moved a little since
  if (shown.empty()) return;
  struct Open {
    const ProductOccurrence* occurrence;
    Place place;
    std::vector<uint32_t> path;
  };
  std::vector<std::vector<uint32_t>> changed;
  std::vector<std::pair<std::vector<uint32_t>, Color>> painted;
  for (std::vector<Open> open{{&assembly, {}, {}}}; !open.empty();) {
    // Taken out before the loop pushes more, as that may move the vector's contents.
    const Open above = std::move(open.back());
    open.pop_back();
    for (ProductOccurrence* const component : above.occurrence->Components()) {
      // Paths consist of numbers, so without one neither the component nor what lies in it can be
      // addressed.
      if (!component->information() || !NumberOf(*component)) continue;
      Open next{component, above.place.Below(*component), above.path};
      next.path.push_back(NumberOf(*component));
      // The tolerance is in millimetres: for an assembly in inches it is 0.02 / 25.4, about
      // 0.0008.
      const Drawn drawn = DrawnAt(next.place.placement, shown, kNear / unit);
      if (drawn.is_hidden && *drawn.is_hidden != IsHiddenItself(*component)) changed.push_back(next.path);
      if (drawn.color) painted.emplace_back(next.path, *drawn.color);
      open.push_back(std::move(next));
    }
  }
  ComponentsWithin within(assembly, NumberOf);
  // Only components in the wrong state were noted, so each is switched to the opposite.
  for (const std::vector<uint32_t>& path : changed)
    if (ProductOccurrence* const component = within.Find(path)) SetShow(*component, IsHiddenItself(*component));
  for (const auto& [path, color] : painted) {
    Look look;
    look.color = color;
    if (ProductOccurrence* const component = within.Find(path)) ImposeLook(*component, look);
  }
}

}  // namespace kvn::kernel::nx
