/*
 * Stacks boxes from top to bottom, with an optional frame around them and a marker beside them.
 * Text gives the paragraph at the end, which stays open for more until Add puts another box behind
 * it. Arrange fixes the width and the place of each item, so it has to run before Draw and
 * AddCells. Places are kept as distances down from the top, while y grows upwards in a PDF, hence
 * the subtractions.
 */
#include "pdf/page/html/flow.h"

#include <algorithm>

#include "pdf/page/html/lines.h"

namespace kvn::pdf::html {

using pdflib::Rectangle;

Paragraph& Flow::Text(const TextLook& look) {
  if (!text_) {
    auto text = std::make_unique<Paragraph>(look);
    Paragraph* const open = text.get();
    Add(std::move(text), 0, 0);
    // Set only now, because Add resets it.
    text_ = open;
  }
  return *text_;
}

void Flow::Add(std::unique_ptr<Box> box, double margin_above, double margin_below) {
  // Blanks between paragraphs are no text.
  if (text_ && text_->is_blank()) items_.pop_back();
  text_ = nullptr;
  items_.push_back({std::move(box), margin_above, margin_below});
}

Box::Widths Flow::Measure() {
  Widths widths;
  for (const Item& item : items_) {
    const Widths one = item.box->Measure();
    // Items stand below each other, so the widest decides and nothing is summed.
    widths.least = std::max(widths.least, one.least);
    widths.wanted = std::max(widths.wanted, one.wanted);
  }
  const double insets = inset(Look::kLeft) + inset(Look::kRight);
  return {widths.least + insets, widths.wanted + insets};
}

double Flow::Arrange(double width) {
  if (text_ && text_->is_blank()) items_.pop_back();
  text_ = nullptr;
  width_ = width;
  const double inner = std::max(width - inset(Look::kLeft) - inset(Look::kRight), 0.0);
  double y = inset(Look::kTop);
  for (size_t i = 0; i < items_.size(); ++i) {
    Item& item = items_[i];
    // Of two margins that meet, only the larger counts: 12 and 8 leave 12. The first item's upper
    // margin and the last one's lower margin are dropped.
    if (i > 0) y += std::max(items_[i - 1].margin_below, item.margin_above);
    item.top = y;
    y += item.box->Arrange(inner);
  }
  // A marker beside an empty or low item still gets its full height.
  if (marker_) y = std::max(y, inset(Look::kTop) + marker_->Arrange(marker_->Measure().wanted));
  return height_ = y + inset(Look::kBottom);
}

void Flow::Draw(pdflib::Content& content, double x, double y) const {
  if (frame_) {
    const Rectangle box{0, -height_, width_, 0};
    if (frame_->background)
      content.Draw(pdflib::Path().AddRectangle({x, y - height_, x + width_, y}), {.fill = frame_->background});
    Lines lines;
    lines.AddBox(box, frame_->border, frame_->color, true);
    lines.Draw(content, x, y);
  }
  const double left = x + inset(Look::kLeft);
  for (const Item& item : items_) item.box->Draw(content, left, y - item.top);
  if (!marker_) return;
  // A marker needs a frame, whose font size gives the distance. At size 10, a marker 5 wide begins
  // 9 left of the content and ends 4 before it; from right to left it stands beyond the right
  // edge.
  const double distance = 0.4 * frame_->size;
  const double width = marker_->Measure().wanted;
  marker_->Draw(content, frame_->is_right_to_left ? x + width_ + distance : left - distance - width,
                y - inset(Look::kTop));
}

void Flow::AddCells(double x, double y, std::vector<Rectangle>& cells) const {
  // The flow itself is no cell. It hands the call on with the same shifts as in Draw, so the
  // rectangles match what is drawn.
  for (const Item& item : items_) item.box->AddCells(x + inset(Look::kLeft), y - item.top, cells);
}

}  // namespace kvn::pdf::html
