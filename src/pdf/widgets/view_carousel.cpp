#include "pdf/widgets/view_carousel.h"

#include <kvnlibs/pdf_form.h>

#include <algorithm>

#include "pdf/call.h"
#include "pdf/scripts/script.h"
#include "pdf/scripts/script_store.h"
#include "pdf/widgets/fields.h"
#include "pdf/widgets/form_field.h"
#include "pdf/widgets/view_table.h"

namespace kvn::pdf {
ViewCarousel::ViewCarousel(Layout layout) : layout_(std::move(layout)), name_(MakeUniqueName("zb7nVC")) {}

int32_t ViewCarousel::type() const { return kKVNPDFWidgetViewCarousel; }

void ViewCarousel::PlaceOn(const Page& page) {
  page_ = &page;
  std::vector<pdflib::Object> buttons;
  ForEachButton([&](const pdflib::Object& button, const std::string&) { buttons.push_back(button); });
  if (!buttons.empty()) place_ = Around(*document, buttons);
  AddMarker(page, nullptr, name_, place_);
}

void ViewCarousel::BindTo(DataTable& table, std::vector<uint32_t> columns, std::string default_text) {
  Widget::BindTo(table, std::move(columns), std::move(default_text));
  if (auto* const views = kernel::As<ViewTable>(&table)) views->AddIcons(name_);
}

void ViewCarousel::WriteEventScripts() const {
  ForEachButton([&](const pdflib::Object& button, const std::string& call) {
    SetClickSection(*document, button, name_, ClickScript(call));
  });
}

void ViewCarousel::ShowFirstRows() const {
  const auto* const views = kernel::As<ViewTable>(table_);
  const Page* const page = page_.get();
  if (!views || !page) return;
  for (size_t i = 0; i < std::min(layout_.buttons.size(), views->posters().size()); ++i)
    if (const pdflib::Object button = FindField(*page, layout_.buttons[i]); button && views->posters()[i])
      SetButtonIcon(*document, button, views->posters()[i]);
}

// With what they do.
void ViewCarousel::ForEachButton(const std::function<void(const pdflib::Object&, const std::string&)>& act) const {
  const Page* const page = page_.get();
  if (!page) return;
  const auto try_button = [&](const std::string& name, const std::string& call) {
    if (const pdflib::Object button = FindField(*page, name)) act(button, call);
  };
  try_button(layout_.previous, "scrollToPrevious()");
  try_button(layout_.next, "scrollToNext()");
  for (const std::string& name : layout_.buttons) try_button(name, "selectButtonView(event.targetName)");
}

Widget::ScriptClass ViewCarousel::script_class() const {
  return {"zb7nControl3DViewCarousel", ", [" + Joined(layout_.buttons, Quoted) + "], " +
                                           std::to_string(layout_.increment) +
                                           (layout_.has_transitions ? ", true" : ", false")};
}

}  // namespace kvn::pdf

using namespace kvn;
using namespace kvn::pdf;

KVNResultCode KVNPDF3DViewCarouselCreate(KVNPDFDocument document, const KVNPDF3DViewCarouselData* data,
                                         KVNPDFWidget* carousel) {
  return CreatePart(document, data, carousel, [](Document& document, const KVNPDF3DViewCarouselData& data) -> Part& {
    Require(data.m_pcPreviousButtonName && data.m_pcNextButtonName, KVN_INVALID_DATA);
    ViewCarousel::Layout layout{.previous = TextFromHost(data.m_pcPreviousButtonName),
                                .next = TextFromHost(data.m_pcNextButtonName),
                                .increment = data.m_iIncrement,
                                .has_transitions = data.m_bTransitionActive == 1};
    for (const char* const name : ArrayOf(data.m_ppcButtonNames, data.m_uiNbButtons)) {
      Require(name, KVN_INVALID_DATA);
      layout.buttons.push_back(TextFromHost(name));
    }
    return document.Add<ViewCarousel>(std::move(layout));
  });
}

KVNResultCode KVNPDFPageInsert3DViewCarousel(KVNPDFPage page, KVNPDFWidget carousel) {
  return Call([&] {
    const Page& object = Need<Page>(page);
    NeedFor<ViewCarousel>(*object.document, carousel).PlaceOn(object);
  });
}
