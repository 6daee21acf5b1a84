// For the layout of HTML only: what stands one below the other.
#pragma once

#include <memory>
#include <vector>

#include "pdf/page/html/text.h"

namespace kvn::pdf::html {

// Paragraphs, lists and tables from top to bottom.
class Flow final : public Box {
 public:
  Flow() = default;
  explicit Flow(const Look& frame) : frame_(std::make_unique<Look>(frame)) {}

  // The text at the end, begun when there is none.
  Paragraph& Text(const TextLook& look);
  void Add(std::unique_ptr<Box> box, double margin_above, double margin_below);
  void SetMarker(std::unique_ptr<Paragraph> marker) { marker_ = std::move(marker); }

  Widths Measure() override;
  double Arrange(double width) override;
  void Draw(pdflib::Content& content, double x, double y) const override;
  void AddCells(double x, double y, std::vector<pdflib::Rectangle>& cells) const override;

 private:
  struct Item {
    std::unique_ptr<Box> box;
    double margin_above, margin_below;
    double top = 0;
  };
  double inset(Look::Side side) const { return frame_ ? frame_->padding[side] + frame_->border[side].width() : 0; }

  std::unique_ptr<const Look> frame_;  // around it, if there is any
  std::vector<Item> items_;
  Paragraph* text_ = nullptr;  // that is open
  std::unique_ptr<Paragraph> marker_;
  double width_ = 0, height_ = 0;
};

}  // namespace kvn::pdf::html
