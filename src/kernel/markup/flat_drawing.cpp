/*
 * Turns the code stream of a drawing into separate items and back. ItemsOf keeps a stack of
 * matrices, applies the top one to points at once and gives it to other items as their placement.
 * Draw writes each item inside its own placement.
 */
#include "kernel/markup/flat_drawing.h"

namespace kvn::kernel {

std::optional<std::vector<DrawnItem>> ItemsOf(const TessellationMarkup& drawing) {
  std::vector<DrawnItem> items;
  std::vector<Matrix4x4> placements{{}};
  const bool is_flat = ForEachDrawing(drawing.codes, [&](const DrawingEntry& entry) {
    const std::span<const double> numbers = CoordinatesOf(drawing, entry);
    if (entry.kind == Drawing::Matrix) {
      // Any other count ends the innermost matrix. The identity at the bottom is never popped, so
      // back() holds even after one end too many.
      if (numbers.size() == 16) {
        Matrix4x4 matrix;
        std::ranges::copy(numbers, matrix.m.begin());
        placements.push_back(matrix * placements.back());
      } else if (placements.size() > 1) {
        placements.pop_back();
      }
      return true;
    }
    if (IsBlock(entry.kind)) return false;
    DrawnItem& item = items.emplace_back();
    item.kind = entry.kind;
    item.codes.assign(entry.codes.begin(), entry.codes.end());
    if (HasPoints(entry.kind)) {
      // An incomplete triple at the end is dropped: 7 numbers give two points.
      for (size_t i = 0; i + 2 < numbers.size(); i += 3)
        item.points.push_back(placements.back().TransformPoint({numbers[i], numbers[i + 1], numbers[i + 2]}));
    } else {
      item.numbers.assign(numbers.begin(), numbers.end());
      if (!numbers.empty() || entry.kind == Drawing::Picture) item.placement = placements.back();
    }
    // Copied, because Draw clears the drawing's texts.
    if (const std::string* text = entry.kind == Drawing::Text ? TextOf(drawing, entry) : nullptr) item.text = *text;
    return true;
  });
  if (!is_flat) return {};
  return items;
}

void Draw(const std::vector<DrawnItem>& items, TessellationMarkup& drawing) {
  drawing.codes.clear();
  drawing.coordinates.clear();
  drawing.texts.clear();
  MarkupWriter writer(drawing);
  for (const DrawnItem& item : items) {
    std::vector<double> numbers = item.numbers;
    for (const Vec3& point : item.points) numbers.insert(numbers.end(), {point.x, point.y, point.z});
    // Items with points keep the identity from ItemsOf, so their points aren't transformed twice.
    const bool is_placed = !item.placement.IsIdentity();
    if (is_placed) writer.BeginMatrix(item.placement);
    if (item.kind == Drawing::Text && numbers.size() >= 2) writer.AddText(item.text, numbers[0], numbers[1]);
    else writer.Append(item.kind, item.codes, numbers);
    if (is_placed) writer.EndMatrix();
  }
}

}  // namespace kvn::kernel
