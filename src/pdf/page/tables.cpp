// Tables that hosts describe in HTML or cell by cell.
#include <kvnlibs/pdf_table.h>

#include "pdf/call.h"
#include "pdf/page/html/document.h"
#include "pdf/page/html/layout.h"
#include "pdf/page/html/style_sheet.h"
#include "pdf/page/table.h"

using namespace kvn;
using namespace kvn::pdf;

namespace {

CellStyle StyleOf(const KVNPDFTableCellStyleData* data) {
  CellStyle style;
  if (!data) return style;
  const auto from = [](int lowest, int value) { return value < lowest ? std::nullopt : std::optional(value); };
  const auto color = [](const KVNPDFRgbColorData* color) {
    return color ? std::optional(FromHost(*color)) : std::nullopt;
  };
  const auto align = [](uint32_t code) {
    return code >= 1 && code <= 3 ? std::optional(static_cast<CellStyle::Align>(code)) : std::nullopt;
  };
  if (data->m_pcFontName && *data->m_pcFontName) style.font = TextFromHost(data->m_pcFontName);
  style.font_size = from(1, data->m_iFontSize);
  if (data->m_iBorderWidth != -1) style.border_width = data->m_iBorderWidth;
  style.width = from(1, data->m_iWidth);
  style.height = from(1, data->m_iHeight);
  style.bottom_padding = from(0, data->m_iBottomPadding);
  style.left_padding = from(0, data->m_iLeftPadding);
  style.right_padding = from(0, data->m_iRightPadding);
  style.top_padding = from(0, data->m_iTopPadding);
  style.text_color = color(data->m_pTextColor);
  style.border_color = color(data->m_pBorderColor);
  style.background = color(data->m_pBackgroundColor);
  style.horizontal = align(data->m_eHorizontalAlignment);
  style.vertical = align(data->m_eVerticalAlignment);
  return style;
}

KVNResultCode Insert(KVNPDFPage page, KVNPDFTable table, int32_t x, int32_t y, KVNPDFLayer layer) {
  return Call([&] {
    const Page& object = Need<Page>(page);
    Table& placed = NeedFor<Table>(*object.document, table);
    placed.DrawOn(object, x, y, layer ? &NeedFor<Layer>(*object.document, layer) : nullptr);
  });
}

}  // namespace

KVNResultCode KVNPDFTableCreate(KVNPDFDocument document, const KVNPDFTableData* data, KVNPDFTable* table) {
  return Call([&] {
    Require(table, KVN_INVALID_ENTITY_NULL);
    *table = nullptr;
    Document& owner = Need<Document>(document);
    Require(data, KVN_INVALID_ENTITY_NULL);
    Require(data->m_pcHtmlTable, KVN_INVALID_DATA);
    Require(data->m_pcHtmlStyle, KVNPDF_BAD_PARAMETERS);
    const html::Document text(TextFromHost(data->m_pcHtmlTable));
    html::Layout layout(owner.file, text, html::StyleSheet(TextFromHost(data->m_pcHtmlStyle) + text.css()));
    Require(!layout.Cells().empty(), KVNPDF_HTML_TABLE_ERROR);
    *table = HandleOf(&owner.Add<Table>(std::move(layout)));
  });
}

KVNResultCode KVNPDFTableCellDescCreate(const KVNPDFTableCellDescData* data, KVNPDFTableCell* cell) {
  return Call([&] {
    Require(data && cell, KVN_INVALID_ENTITY_NULL);
    *cell = nullptr;
    auto made = kernel::Make<TableCell>();
    made->text = TextFromHost(data->m_pcText);
    made->row_span = std::max<size_t>(data->m_ucRowSpan, 1);
    made->column_span = std::max<size_t>(data->m_ucColumnSpan, 1);
    made->style = StyleOf(data->m_pCellStyle);
    *cell = HandleOf(made.Release());
  });
}

KVNResultCode KVNPDFTableRowDescCreate(const KVNPDFTableRowDescData* data, KVNPDFTableRow* row) {
  return Call([&] {
    Require(data && row, KVN_INVALID_ENTITY_NULL);
    *row = nullptr;
    const std::vector<TableCell*> cells = ObjectsOf<TableCell>(data->m_ppCells, data->m_uiNbCells);
    auto made = kernel::Make<TableRow>();
    made->style = StyleOf(data->m_pStyle);
    made->cells = RefsTo(cells);
    *row = HandleOf(made.Release());
  });
}

KVNResultCode KVNPDFTableCreateFromDesc(KVNPDFDocument document, const KVNPDFTableDescData* data, KVNPDFTable* table) {
  return Call([&] {
    Require(table, KVN_INVALID_ENTITY_NULL);
    Document& owner = Need<Document>(document);
    Require(data, KVN_INVALID_ENTITY_NULL);
    *table = nullptr;
    Require(data->m_uiNbRows > 0, KVN_INVALID_DATA);
    const std::vector<TableRow*> rows = ObjectsOf<TableRow>(data->m_ppRows, data->m_uiNbRows);
    *table = HandleOf(&owner.Add<Table>(owner, rows, StyleOf(data->m_pStyle)));
  });
}

KVNResultCode KVNPDFPageInsertTable(KVNPDFPage page, KVNPDFTable table, int32_t x, int32_t y) {
  return Insert(page, table, x, y, nullptr);
}
KVNResultCode KVNPDFPageInsertTableAndSetLayer(KVNPDFPage page, KVNPDFTable table, int32_t x, int32_t y,
                                               KVNPDFLayer layer) {
  return Insert(page, table, x, y, layer);
}

KVNResultCode KVNPDFPageRemoveTable(KVNPDFPage page, KVNPDFTable table) {
  return Call([&] {
    Need<Page>(page);
    Need<Table>(table);
  });
}
