// Links: places on a page to click at.
#include <kvnlibs/pdf_script.h>
#include <kvnlibs/pdf_table.h>

#include "pdf/call.h"
#include "pdf/page/table.h"
#include "pdf/scripts/action.h"
#include "pdflib/action.h"
#include "pdflib/annotation.h"

namespace kvn::pdf {
namespace {

class Link final : public Of<Part, Kind::PdfLink> {
 public:
  Link(pdflib::Link settings, std::string script) : settings(std::move(settings)), script(std::move(script)) {}

  void PlaceOn(const Page& page, const pdflib::Rectangle& rectangle) {
    settings.rectangle = rectangle;
    settings.action = script.empty() ? pdflib::Object() : pdflib::ScriptAction(document->file, script);
    annotation = pdflib::MakeLink(page.page, settings);
    page.page.Append(annotation);
  }

  pdflib::Link settings;
  const std::string script;
  pdflib::Object annotation;  // where it was placed last
};

}  // namespace
}  // namespace kvn::pdf

using namespace kvn;
using namespace kvn::pdf;

KVNResultCode KVNPDFLinkCreate(KVNPDFDocument document, const KVNPDFLinkData* data, KVNPDFLink* link) {
  return CreatePart(document, data, link, [](Document& document, const KVNPDFLinkData& data) -> Part& {
    constexpr std::string_view kHighlights = "NIOP";
    Require(data.m_eHighlightMode < kHighlights.size(), KVNPDF_BAD_PARAMETERS);
    pdflib::Link settings;
    settings.border_width = data.m_iBorderWidth;
    settings.color = FromHost(data.m_sColor);
    settings.highlight = kHighlights[data.m_eHighlightMode];
    return document.Add<Link>(settings, TextFromHost(data.m_pcJavascript));
  });
}

KVNResultCode KVNPDFPageInsertLink(KVNPDFPage page, KVNPDFLink link, const KVNPDFRectData* rectangle) {
  return Call([&] {
    const Page& object = Need<Page>(page);
    Link& placed = NeedFor<Link>(*object.document, link);
    CheckData(rectangle);
    placed.PlaceOn(object, FromHost(*rectangle));
  });
}

KVNResultCode KVNPDFPageInsertLinkInTable(KVNPDFPage page, KVNPDFTable table, KVNPDFLink link, int32_t row,
                                          int32_t column) {
  return Call([&] {
    const Page& object = Need<Page>(page);
    const pdflib::Rectangle cell = NeedFor<Table>(*object.document, table).RectangleOf(row, column);
    NeedFor<Link>(*object.document, link).PlaceOn(object, cell);
  });
}

KVNResultCode KVNPDFLinkAddAction(KVNPDFLink link, KVNPDFAction action) {
  return Call([&] {
    const Link& object = Need<Link>(link);
    const Action& added = Need<Action>(action);
    Require(static_cast<bool>(object.annotation), KVNPDF_ANNOT_NOT_INSERTED);
    SetAction(*object.document, object.annotation, added);
  });
}
