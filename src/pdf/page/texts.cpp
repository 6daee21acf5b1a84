// Texts that hosts measure and place on pages.
#include <kvnlibs/pdf_table.h>

#include "pdf/call.h"
#include "pdf/page/fonts.h"
#include "pdf/page/table.h"
#include "pdflib/content.h"

namespace kvn::pdf {
namespace {

class Text final : public Of<Part, Kind::PdfText> {
 public:
  Text(std::string text, pdflib::Font font, int size, pdflib::Color color)
      : text(std::move(text)), font(std::move(font)), size(size), color(color) {}

  void DrawOn(const Page& page, double x, double y, const Layer* layer) const {
    pdflib::Content content = page.page.content().End();
    if (layer) content.BeginLayer(layer->group);
    content.DrawText(font, size, text, x, y, {color});
    if (layer) content.EndLayer();
  }

  const std::string text;
  const pdflib::Font font;
  const int size;
  const pdflib::Color color;
};

pdflib::Font StandardFont(const Document& document, int32_t font) {
  static constexpr const char* kNames[] = {
      "Times-Roman", "Times-Italic",      "Times-Bold",     "Times-BoldItalic",
      "Helvetica",   "Helvetica-Oblique", "Helvetica-Bold", "Helvetica-BoldOblique",
      "Courier",     "Courier-Oblique",   "Courier-Bold",   "Courier-BoldOblique",
      "Symbol",      "ZapfDingbats"};
  Require(font >= -1 && font < static_cast<int32_t>(std::size(kNames)), KVNPDF_BAD_PARAMETERS);
  return pdflib::Font::Standard(document.file, font < 0 ? "" : kNames[font]);
}

KVNResultCode Insert(KVNPDFPage page, KVNPDFText text, int32_t x, int32_t y, KVNPDFLayer layer, bool with_layer) {
  return Call([&] {
    const Page& object = Need<Page>(page);
    const Text& placed = NeedFor<Text>(*object.document, text);
    placed.DrawOn(object, x, y, with_layer ? &NeedFor<Layer>(*object.document, layer) : nullptr);
  });
}

}  // namespace
}  // namespace kvn::pdf

using namespace kvn;
using namespace kvn::pdf;

KVNResultCode KVNPDFTextCreate(KVNPDFDocument document, const KVNPDFTextData* data, KVNPDFText* text) {
  return CreatePart(document, data, text, [](Document& document, const KVNPDFTextData& data) -> Part& {
    Require(data.m_pcTextString, KVNPDF_BAD_PARAMETERS);
    return document.Add<Text>(TextFromHost(data.m_pcTextString), StandardFont(document, data.m_eFontName),
                              data.m_iFontSize, FromHost(data.m_sColor));
  });
}

KVNResultCode KVNPDFTextCreateEx(KVNPDFDocument document, const KVNPDFTextDataEx* data, KVNPDFText* text) {
  return CreatePart(document, data, text, [](Document& document, const KVNPDFTextDataEx& data) -> Part& {
    Require(data.m_pcTextString, KVNPDF_BAD_PARAMETERS);
    const auto font = FindSystemFont(TextFromHost(data.m_pcFontName));
    Require(font.has_value(), KVNPDF_CANNOT_FIND_FONT);
    const auto embedding = data.m_bEmbedFont == 1 ? pdflib::Embedding::Subset : pdflib::Embedding::None;
    return document.Add<Text>(TextFromHost(data.m_pcTextString), pdflib::Font::System(document.file, *font, embedding),
                              data.m_iFontSize, FromHost(data.m_sColor));
  });
}

KVNResultCode KVNPDFTextGetWidth(KVNPDFText text, double* width, double* height) {
  if (width) *width = 0;
  if (height) *height = 0;
  return Call([&] {
    const Text& object = Need<Text>(text);
    if (object.text.empty()) return;
    const pdflib::Font::Extent extent = object.font.Measure(object.text, object.size);
    if (width) *width = extent.width;
    if (height) *height = extent.box.height();
  });
}

KVNResultCode KVNPDFPageInsertText(KVNPDFPage page, KVNPDFText text, int32_t x, int32_t y) {
  return Insert(page, text, x, y, nullptr, false);
}
KVNResultCode KVNPDFPageInsertTextAndSetLayer(KVNPDFPage page, KVNPDFText text, int32_t x, int32_t y,
                                              KVNPDFLayer layer) {
  return Insert(page, text, x, y, layer, true);
}

KVNResultCode KVNPDFPageInsertTextInTable(KVNPDFPage page, KVNPDFTable table, KVNPDFText text, int32_t row,
                                          int32_t column) {
  return Call([&] {
    const Page& object = Need<Page>(page);
    const pdflib::Rectangle cell = NeedFor<Table>(*object.document, table).RectangleOf(row, column);
    NeedFor<Text>(*object.document, text).DrawOn(object, cell.left, cell.bottom + cell.height() / 1.7, nullptr);
  });
}
