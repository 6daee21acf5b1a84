#include "pdf/widgets/scroll_table.h"

#include <kvnlibs/pdf_table.h>

#include <algorithm>
#include <functional>

#include "pdf/call.h"
#include "pdf/page/images.h"
#include "pdf/scripts/places.h"
#include "pdf/scripts/script.h"
#include "pdf/scripts/script_store.h"
#include "pdf/widgets/fields.h"
#include "pdf/widgets/form_field.h"
#include "pdf/widgets/scroll_bar.h"
#include "pdflib/content.h"
#include "pdflib/name_tree.h"

namespace kvn::pdf {
namespace {

using pdflib::Color;
using pdflib::Field;
using pdflib::FieldKind;
using pdflib::Path;
using pdflib::Rectangle;

constexpr Color Grey(double level) { return {level, level, level}; }

std::string ChannelsOf(const Color& color) {
  return pdflib::NumberText(color.red) + ", " + pdflib::NumberText(color.green) + ", " + pdflib::NumberText(color.blue);
}

}  // namespace

ScrollTable::ScrollTable(Layout layout) : layout(std::move(layout)), name_(MakeUniqueName("zb7nST")) {}

int32_t ScrollTable::type() const { return kKVNPDFWidgetScrollTable; }

Rectangle ScrollTable::PlaceOf(int row, size_t column) const {
  double left = place_.left;
  for (size_t i = 0; i < column; ++i) left += layout.columns[i].width;
  const double top = place_.top - double(row) * layout.row_height;
  return {left, top - layout.row_height, left + layout.columns[column].width, top};
}

Field ScrollTable::CellAt(int row, size_t column) const {
  Field cell = layout.cell;
  cell.kind = layout.columns[column].kind;
  cell.name = name_ + "Cell-" + std::to_string(row) + "-" + std::to_string(column);
  cell.rectangle = PlaceOf(row, column);
  if (cell.kind == FieldKind::Text) cell.flags |= pdflib::kNoSpellCheck;
  if (cell.kind != FieldKind::CheckBox) return cell;
  if (!cell.border) cell.border = Field::Border{};
  const Rectangle& place = cell.rectangle;
  const double half = std::min(0.4 * place.height(), 7.5);
  const double x = (place.left + place.right) / 2, y = (place.bottom + place.top) / 2;
  cell.rectangle = {x - half, y - half, x + half, y + half};
  return cell;
}

// What only one kind of cells has.
void ScrollTable::Complete(pdflib::Object cell, FieldKind kind) const {
  if (kind == FieldKind::Button) cell["MK"].Set("TP", 1);  // shows icons
  if (kind != FieldKind::Text) return;
  cell.Set("Q", layout.alignment);
  // Users choose texts, they don't write them.
  SetFieldSection(*document, cell, "K", place::kDataModelEvents, "if (!event.willCommit) event.rc = false;\n");
}

void ScrollTable::PlaceOn(const Page& page, double x, double y, const Layer* layer) {
  place_ = {x, y - double(layout.row_count) * layout.row_height, x, y};
  place_.right = PlaceOf(0, layout.columns.size() - 1).right;
  layer_ = layer ? layer->group["Name"].Text() : std::string();

  AddMarker(page, layer, name_, place_)
      .Set("ZB7N",
           pdflib::Dictionary({{"FrmNbR", layout.row_count}, {"FrmNbC", layout.columns.size()}, {"FrmHasHeader", 0}}));
  Path grid;
  for (int row = 0; row < layout.row_count; ++row) {
    // Shines through the cells while the row is selected.
    Rectangle place = PlaceOf(row, 0);
    place.right = place_.right;
    rows_.push_back(AddField(page, layer,
                             {.name = name_ + "Row-" + std::to_string(row),
                              .rectangle = place,
                              .annotation_flags = pdflib::kHidden | pdflib::kPrinted}));
    for (size_t column = 0; column < layout.columns.size(); ++column) {
      cells_.push_back(AddField(page, layer, CellAt(row, column)));
      Complete(cells_.back(), layout.columns[column].kind);
      grid.AddRectangle(PlaceOf(row, column));
    }
  }
  const ScrollBar bar(place_, layout.scroll_bar_width);
  const bool has_bar = layout.scroll_bar_width > 0;
  if (has_bar) bar.AddButtons(page, layer, name_, ControlInScript(), place::kDataModelEvents);

  pdflib::Content content = page.page.content().Container(name_);
  if (layer) content.BeginLayer(layer->group);
  content.Draw(grid, {.stroke = Grey(0.7), .line_width = 0});
  if (has_bar) bar.Draw(content);
  if (layer) content.EndLayer();
}

void ScrollTable::WriteEventScripts() const {
  const std::string click = ClickScript("SelectCell_MseUp(event.targetName)");
  const std::string focus = ControlInScript() + ".SelectRow_MseFocusInRow(event.targetName);\n";
  for (const pdflib::Object& cell : cells_) SetFieldSection(*document, cell, "U", place::kDataModelEvents, click);
  for (const pdflib::Object& row : rows_) SetFieldSection(*document, row, "Fo", place::kDataModelEvents, focus);
}

// As the scripts do it.
void ScrollTable::ShowFirstRows() const {
  const size_t columns = layout.columns.size();
  const auto& icons = pdflib::NameTree(document->file, "AP");
  for (size_t i = 0; i < cells_.size(); ++i) {
    const size_t row = i / columns % size_t(layout.row_count);  // it may stand on several pages
    const std::string text = FirstText(row, i % columns);
    const FieldKind kind = layout.columns[i % columns].kind;
    if (kind == FieldKind::Text) SetFieldValue(*document, cells_[i], text);
    if (kind == FieldKind::CheckBox) SetFieldValue(*document, cells_[i], text.empty() || text == "0" ? "Off" : "Yes");
    if (const auto icon = icons.find(text); kind == FieldKind::Button && icon != icons.end())
      SetButtonIcon(*document, cells_[i], icon->second);
  }
}

// Scripts fill the cells, and so need to know how these look.
Widget::ScriptClass ScrollTable::script_class() const {
  if (cells_.empty()) return {};
  const Field& cell = layout.cell;
  std::vector<Color> colors{cell.text_color};
  if (cell.fill && *cell.fill != cell.text_color) colors.push_back(*cell.fill);
  const std::string color_list = Joined(colors, [](const Color& color) { return "[" + ChannelsOf(color) + "]"; });
  const std::string check_all = Joined(layout.columns, [](const Column& column) {
    return column.check_all ? "docObject.getField(" + Quoted(column.check_all->name()) + ")" : "undefined";
  });
  const auto number = [](auto value) { return std::to_string(value); };
  return {"zb7nControlScrollTable",
          ", " + number(layout.scroll_bar_width) + ", " + number(layout.row_count) + ", " +
              number(layout.columns.size()) + ", " + (LeavesFocusToScene() ? "1" : "0") +
              ",\n    { formatcell: { fillcol: " + number(cell.fill ? int(colors.size()) - 1 : -1) +
              ", textcol: 0, textsz: " + number(cell.font_size) + ", fontidx: 0, textal: " + number(layout.alignment) +
              ", multiln: " + (cell.flags & pdflib::kMultiline ? "1" : "0") + " },\n      mapFonts: [" +
              Quoted(cell.font) + "], mapColors: [" + color_list + "] },\n    [\"RGB\", " +
              ChannelsOf(layout.highlight) + "], [" + check_all + "]",
          ", []"};
}

// A script that moved the focus from the scene to the table would switch the scene off.
bool ScrollTable::LeavesFocusToScene() const {
  return std::ranges::any_of(document->data_model.widgets, [&](const Widget* widget) {
    return widget->type() == kKVNPDFWidget3DNodeScene && widget->ReactsTo(*this, kKVNPDFBehaviourSelect);
  });
}

}  // namespace kvn::pdf

using namespace kvn;
using namespace kvn::pdf;

namespace {

ScrollTable::Column ColumnOf(int32_t width, int32_t type) {
  Require(width > 0, KVN_INVALID_DATA);
  using enum pdflib::FieldKind;
  return {width, type == 1 ? Button : type == 2 ? CheckBox : Text};
}

// Only the looks of the given field count.
pdflib::Field CellLike(const Document& document, const KVNPDFTextFieldData& data) {
  const pdflib::Field given = TextSettingsOf(document, data);
  return {.flags = data.m_bMultiLine == 1 ? pdflib::kMultiline : 0,
          .border = given.border,
          .fill = given.fill,
          .font = given.font,
          .font_size = given.font_size,
          .text_color = given.text_color};
}

}  // namespace

KVNResultCode KVNPDFScrollTableCreate(KVNPDFDocument document, const KVNPDFScrollTableData* data, KVNPDFWidget* table) {
  return CreatePart(document, data, table, [](Document& document, const KVNPDFScrollTableData& data) -> Part& {
    Require(data.m_iNbRows > 0 && data.m_iNbColumns > 0 && data.m_iRowHeight > 0, KVN_INVALID_DATA);
    ScrollTable::Layout layout{
        .row_count = data.m_iNbRows, .row_height = data.m_iRowHeight, .scroll_bar_width = data.m_iScrollBarWidth};
    const int32_t* type = data.m_piColumnTypes;
    for (const int32_t width : ArrayOf(data.m_piColumnWidths, data.m_iNbColumns))
      layout.columns.push_back(ColumnOf(width, type ? *type++ : 0));
    if (const KVNPDFTextFieldData* const style = data.m_pCellStyle) {
      layout.cell = CellLike(document, *style);
      layout.alignment = style->m_eTextAlignment < 3 ? style->m_eTextAlignment : 0;
    }
    if (data.m_pHighlightColor) layout.highlight = FromHost(*data.m_pHighlightColor);
    return document.Add<ScrollTable>(std::move(layout));
  });
}

KVNResultCode KVNPDFPageInsertScrollTable(KVNPDFPage page, KVNPDFWidget table, int32_t x, int32_t y) {
  return Call([&] {
    const Page& object = Need<Page>(page);
    NeedFor<ScrollTable>(*object.document, table).PlaceOn(object, x, y, nullptr);
  });
}

KVNResultCode KVNPDFPageInsertScrollTableAndSetLayer(KVNPDFPage page, KVNPDFWidget table, int32_t x, int32_t y,
                                                     KVNPDFLayer layer) {
  return Call([&] {
    const Page& object = Need<Page>(page);
    auto& placed = NeedFor<ScrollTable>(*object.document, table);
    placed.PlaceOn(object, x, y, &NeedFor<Layer>(*object.document, layer));
  });
}

KVNResultCode KVNPDFCheckBoxSetForCheckAllColumn(KVNPDFField check_box, KVNPDFWidget scroll_table, int32_t column) {
  return Call([&] {
    FormField& box = Need<FormField>(check_box);
    auto& table = NeedFor<ScrollTable>(*box.document, scroll_table);
    Require(column >= 0 && size_t(column) < table.layout.columns.size(), KVNPDF_INVALID_INDEX);
    table.layout.columns[size_t(column)].check_all = &box;
    box.click_script = [&table, column] {
      return "if (" + table.ControlInScript() + ") " + table.ControlInScript() + ".CheckAllRows(" +
             std::to_string(column) + ", event.target.value != \"Off\");\n";
    };
    box.Register();
  });
}
