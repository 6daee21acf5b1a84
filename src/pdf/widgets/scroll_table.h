// A grid of fields that shows some rows of a data table and scrolls through them.
#pragma once

#include <string>
#include <vector>

#include "pdf/widgets/widget.h"
#include "pdflib/form.h"

namespace kvn::pdf {

class ScrollTable final : public Of<Widget, Kind::PdfScrollTable> {
 public:
  struct Column {
    int width;
    pdflib::FieldKind kind;             // Text, Button or CheckBox
    const Widget* check_all = nullptr;  // a check box that stands for all of the column
  };
  struct Layout {
    std::vector<Column> columns{};
    int row_count, row_height;                             // of the rows on the page
    int scroll_bar_width = 0;                              // below 1 for none
    pdflib::Field cell{.font_size = 10};                   // how all cells look
    uint32_t alignment = 1;                                // of texts: 0 left, 1 centred, 2 right
    pdflib::Color highlight{0.6, 0.75686276, 0.85490197};  // of the selected row
  };
  explicit ScrollTable(Layout layout);

  int32_t type() const override;
  std::string name() const override { return name_; }
  pdflib::Rectangle rectangle() const override { return place_; }
  std::string layer() const override { return layer_; }
  void WriteEventScripts() const override;
  void ShowFirstRows() const override;

  // Its upper left corner comes to x, y.
  void PlaceOn(const Page& page, double x, double y, const Layer* layer);

  Layout layout;

 protected:
  ScriptClass script_class() const override;

 private:
  pdflib::Rectangle PlaceOf(int row, size_t column) const;
  pdflib::Field CellAt(int row, size_t column) const;
  void Complete(pdflib::Object cell, pdflib::FieldKind kind) const;
  bool LeavesFocusToScene() const;

  const std::string name_;
  std::string layer_;
  pdflib::Rectangle place_{};
  std::vector<pdflib::Object> rows_, cells_;  // fields on the page
};

}  // namespace kvn::pdf
