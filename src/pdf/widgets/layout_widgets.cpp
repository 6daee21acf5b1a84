// Widgets as hosts define them: carousels of views, searches, language selectors.
#include <kvnlibs/pdf_layout.h>

#include <algorithm>

#include "pdf/call.h"
#include "pdf/layout/components.h"
#include "pdf/page/images.h"
#include "pdf/scene/annotation3d.h"
#include "pdf/widgets/placed_widget.h"
#include "pdf/widgets/scene_carousel.h"
#include "pdf/widgets/search.h"
#include "pdf/widgets/view_table.h"
#include "pdflib/action.h"
#include "pdflib/form.h"

using namespace kvn;
using namespace kvn::pdf;

namespace {

// Pairs each view's name with its position among the artwork's views, or -1 if it isn't there. The
// host's views keep their order. Without any, all views are taken except the automatic ones.
std::vector<SceneCarousel::View> CarouselViewsOf(const Artwork& artwork, const KVNPDFView* given, uint32_t count) {
  std::vector<SceneCarousel::View> views;
  const auto& all = artwork.views();
  const auto add = [&](const View& view) {
    // Views are compared by address, so two views with the same name keep their own positions.
    const auto place = std::ranges::find(all, &view, [](const auto& each) { return each.get(); });
    views.push_back({view.record.name, place == all.end() ? -1 : int32_t(place - all.begin())});
  };
  if (count > 0 && given)
    for (const KVNPDFView view : std::span(given, count)) add(NeedFor<View>(*artwork.document, view));
  else
    for (const auto& view : all)
      if (!view->is_automatic) add(*view);
  return views;
}

// The shared path of the definitions from XML. The element name tells DefineWidget what to expect,
// and the caller gets a copy of the identifier, or null if anything fails.
KVNResultCode Define(KVNPDFDocument document, KVNPDFPage page, const char* xml, char** identifier,
                     const char* element) {
  if (identifier) *identifier = nullptr;
  return Call([&] {
    const Page& where = NeedFor<Page>(Need<Document>(document), page);
    Require(xml && identifier, KVN_INVALID_ENTITY_NULL);
    *identifier = CopyText(DefineWidget(where, element, xml));
  });
}

// Undoes a definition: the widget is forgotten under its element name, then removed. Of
// clear_scripts just being null or not matters, as it is never read through.
KVNResultCode Remove(WidgetKind kind, const char* element, KVNPDDoc document, const void* clear_scripts, KVNPDPage page,
                     const char* identifier) {
  return Call([&] {
    const Document& owner = Need<Document>(document);
    Require(identifier, KVN_INVALID_ENTITY_NULL);
    // The page may be null, and RemoveWidget then gets no page. One that is given must be found
    // for this document.
    const Page* const where = page ? &NeedFor<Page>(owner, page) : nullptr;
    // An empty identifier is accepted and changes nothing, but the handles are still checked
    // first.
    if (!*identifier) return;
    ForgetWidget(owner, element, TextFromHost(identifier));
    RemoveWidget(owner, kind, where, TextFromHost(identifier), clear_scripts != nullptr);
  });
}

}  // namespace

KVNResultCode KVNPDFDefineViewCarousel(KVNPDFDocument document, KVNPDFPage page, KVNPDF3DAnnot annotation,
                                       KVNEntityHandle model_file, uint32_t button_count,
                                       const char* const* button_names, const char* previous_button,
                                       const char* next_button, uint32_t view_count, const KVNPDFView* views,
                                       const KVNPDFImage* posters, uint32_t increment) {
  return Call([&] {
    const Document& owner = Need<Document>(document);
    const Page& place = NeedFor<Page>(owner, page);
    const auto& scene = NeedFor<Annotation3D>(owner, annotation);
    const auto& model = Need<kernel::ModelFile>(model_file);
    Require(button_count > 0 && button_names && previous_button && next_button, KVN_INVALID_ENTITY_NULL);
    // The carousel is tied to the scene's annotation, which exists just once the scene is on a
    // page.
    Require(static_cast<bool>(scene.annotation()), KVNPDF_ANNOT_NOT_INSERTED);
    // The generated name keeps several carousels in one document apart. An increment of 0 becomes
    // 1, so that the buttons move at all, and 5000 becomes 1000.
    SceneCarousel carousel{.name = MakeUniqueName("zb7nVC"),
                           .previous = TextFromHost(previous_button),
                           .next = TextFromHost(next_button),
                           .increment = static_cast<int>(std::clamp(increment, 1u, 1000u)),
                           .views = CarouselViewsOf(scene.artwork(), views, view_count)};
    // Each name is checked as it is read, and nothing has been placed yet, so a null among them
    // fails without leaving half a carousel.
    for (const char* const name : std::span(button_names, button_count)) {
      Require(name, KVN_INVALID_ENTITY_NULL);
      carousel.buttons.push_back(TextFromHost(name));
    }
    for (size_t i = 0; i < carousel.views.size(); ++i) {
      SceneCarousel::View& view = carousel.views[i];
      // With posters given, a null entry leaves its view without one. They are counted by
      // view_count, which can be less than the views found when the host gave none: with a count
      // of 0 and 5 views, no entry is read. Without posters, one is made from the model for each
      // view that has a position.
      if (posters && i < view_count && posters[i]) view.poster = NeedFor<Image>(owner, posters[i]).Form();
      else if (!posters && view.position >= 0)
        view.poster = PosterOf(owner, model, *scene.artwork().views()[size_t(view.position)]);
    }
    carousel.PlaceOn(place, scene.annotation());
  });
}

KVNResultCode KVNPDFDefineViewCarouselFromXml(KVNPDFDocument document, KVNPDFPage page, const char* xml,
                                              char** identifier) {
  // The element name must be the one KVNPDFRemoveViewCarousel uses, or the definition would not be
  // found again.
  return Define(document, page, xml, identifier, "ViewCarousel");
}

KVNResultCode KVNPDFDefineSearchFromXml(KVNPDFDocument document, KVNPDFPage page, const char* xml, char** identifier) {
  return Define(document, page, xml, identifier, "Search");
}

KVNResultCode KVNPDFRemoveViewCarousel(KVNPDDoc document, const void* clear_scripts, KVNPDPage page,
                                       const char* identifier) {
  return Remove(WidgetKind::Carousel, "ViewCarousel", document, clear_scripts, page, identifier);
}

KVNResultCode KVNPDFRemoveSearch(KVNPDDoc document, const void* clear_scripts, KVNPDPage page, const char* identifier) {
  return Remove(WidgetKind::Search, "Search", document, clear_scripts, page, identifier);
}

KVNResultCode KVNPDFRemoveLanguageSelector(KVNPDDoc document, const void* clear_scripts, KVNPDPage page,
                                           const char* identifier) {
  return Remove(WidgetKind::LanguageSelector, "LanguageSelector", document, clear_scripts, page, identifier);
}

// Clears the scripts of widgets that have their marker on this page. Unlike the removals above it
// needs no identifier, because the names come from the markers.
KVNResultCode KVNPDFRemovePDFLayoutPageData(KVNPDDoc document, KVNPDPage page) {
  return Call([&] {
    const Document& owner = Need<Document>(document);
    for (const pdflib::Object& annotation : NeedFor<Page>(owner, page).page.Annotations()) {
      const std::string name = pdflib::FieldName(annotation);
      // Two signs are needed: the annotation is a marker, and the document has a script under its
      // name with " fns" added. A marker without such a script has nothing to clear.
      if (!IsMarkerOf(name, annotation) || pdflib::DocumentScript(owner.file, name + " fns").empty()) continue;
      // The marker tells the kind: with a ZB7N entry it is that of a slide table, otherwise it is
      // handled as a carousel.
      RemoveWidgetScripts(owner, annotation["ZB7N"] ? WidgetKind::SlideTable : WidgetKind::Carousel, name);
    }
  });
}
