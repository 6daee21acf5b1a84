// For the layout of HTML only: tables.
#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "pdf/page/html/flow.h"

namespace kvn::pdf::html {

class Table final : public Box {
 public:
  explicit Table(const Look& look) : look_(look) {}

  struct Cell {
    Look look;
    Flow content;
    size_t column_span, row_span;  // 0 for all rows that are left in the section
    size_t row = 0, column = 0;
    pdflib::Rectangle box{};  // from the table's upper left corner
    double text_height = 0;
  };

  void SetCaption(std::unique_ptr<Flow> caption) { caption_ = std::move(caption); }
  void AddColumns(const css::Length& width, size_t count);
  void BeginSection() { section_ = rows_.size(); }
  void AddRow(const css::Length& height);
  void AddCell(Cell cell);  // into the last row
  void EndSection();
  bool is_empty() const { return cells_.empty(); }

  Widths Measure() override;
  double Arrange(double width) override;
  void Draw(pdflib::Content& content, double x, double y) const override;
  void AddCells(double x, double y, std::vector<pdflib::Rectangle>& cells) const override;

 private:
  // Columns between which no cell begins or ends are one track.
  struct Track {
    double least = 0, wanted = 0;
    std::optional<double> given;  // in points
    double part = 0;              // of the table
  };
  struct Busy {  // columns that cells from above still cover
    size_t begin, end, last_row;
  };

  double gap() const { return look_.has_single_lines ? 0 : look_.gap; }
  double outset(Look::Side side) const;
  double inset(const Cell& cell, Look::Side side) const;
  double Insets(const Cell& cell, Look::Side one, Look::Side other) const {
    return inset(cell, one) + inset(cell, other);
  }
  void FindTracks();
  void Widen(const Cell& cell, const Box::Widths& widths);
  Widths WidthsOfAll() const;
  std::vector<double> WidthsFor(double room) const;
  std::vector<double> HeightsFor(const std::vector<double>& x);

  const Look look_;
  std::unique_ptr<Flow> caption_;
  std::vector<std::pair<css::Length, size_t>> columns_;  // widths given for them, and the column behind the last
  std::vector<css::Length> rows_;                        // heights
  std::deque<Cell> cells_;
  std::vector<Busy> busy_;
  size_t section_ = 0, next_column_ = 0;
  std::vector<Track> tracks_;
  double width_ = 0, height_ = 0, top_ = 0;  // below the caption
};

}  // namespace kvn::pdf::html
