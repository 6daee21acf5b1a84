#include "pdf/layout/components.h"

#include <algorithm>

#include "base/report.h"
#include "kernel/walk/bill_of_materials.h"
#include "pdf/annotation_item.h"
#include "pdf/call.h"
#include "pdf/layout/bom_rows.h"
#include "pdf/layout/scene_attributes.h"
#include "pdf/scripts/sequences.h"
#include "pdf/widgets/language_selector.h"
#include "pdf/widgets/search.h"
#include "pdf/widgets/slide_table.h"
#include "pdf/widgets/slide_table_xml.h"
#include "pdflib/action.h"

namespace kvn::pdf {
namespace {

using pugi::xml_node;

std::string SceneUidOf(const xml_node& entry) { return entry.attribute("annot3d-unique-id").value(); }

// --- how entries follow a model

void RefreshTable(const ModelChange& change, xml_node table) {
  enum { kLevels = 1, kMarkups = 5 };
  const int kind = table.attribute("bom-type").as_int();
  if (kind != kMarkups)
    return WriteRows(
        kind == kLevels ? ListOccurrences(change.model, change.names) : ListParts(change.model, change.names),
        change.nodes, table);
  const std::vector<kernel::NodeAttributes> nodes = AttributesOf(change.model, change.names, true);
  std::vector<kernel::BomRow> rows;
  for (const kernel::NodeAttributes& node : nodes)
    if (node.kind == kernel::NodeAttributes::Markup) rows.push_back({nullptr, node.name, {node.node}});
  WriteRows(rows, TableOf(nodes), table);
}

void RefreshCarousel(const ModelChange& change, xml_node carousel) {
  const std::string_view orientation = carousel.attribute("orientation").as_string("horizontal");
  const bool in_columns = orientation == "horizontal";
  carousel.remove_children();
  WriteViews(change.views(), in_columns, carousel.attribute(in_columns ? "displayed-rows" : "displayed-cols").as_int(),
             carousel);
}

// --- the widgets

struct Component {
  const char *element, *section, *title;
  WidgetKind kind;
  std::string (*place)(const Page& page, const xml_node& entry, const Layout& layout);  // gives its name
  void (*refresh)(const ModelChange& change, xml_node entry);  // null for what shows nothing of a model itself
};

constexpr Component kComponents[] = {
    {"BOMTable", section::kTables, "BOM", WidgetKind::SlideTable,
     [](const Page& page, const xml_node& entry, const Layout&) { return PlaceSlideTable(page, entry); }, RefreshTable},
    {"ViewCarousel", section::kCarousels, "ViewCarousel", WidgetKind::Carousel,
     [](const Page& page, const xml_node& entry, const Layout&) { return PlaceCarousel(page, entry); },
     RefreshCarousel},
    {"Search", section::kSearches, "Search", WidgetKind::Search,
     [](const Page& page, const xml_node& entry, const Layout&) { return PlaceSearch(page, entry); }, nullptr},
    {"LanguageSelector", section::kLanguageSelectors, "Language selector", WidgetKind::LanguageSelector,
     [](const Page& page, const xml_node& entry, const Layout& layout) {
       return PlaceLanguageSelector(page, entry, layout.Section(section::kTranslations));
     },
     nullptr},
};

const Component* ComponentOf(std::string_view element) {
  const auto found = std::ranges::find(kComponents, element, &Component::element);
  return found == std::end(kComponents) ? nullptr : found;
}

void ForEachEntry(const Layout& layout, const std::function<void(const xml_node&)>& visit) {
  for (const xml_node& section : layout.root().children())
    if (std::string_view(section.name()) != section::kActions &&
        std::string_view(section.name()) != section::kFileAttributes)
      for (const xml_node& entry : section.children()) visit(entry);
}

constexpr const char* kPageId = "page-unique-id";

// What names no page stands on the first one.
std::optional<pdflib::Page> PageOf(const Document& document, const xml_node& entry) {
  const std::string id = entry.attribute(kPageId).value();
  for (int i = 0; i < document.file.page_count(); ++i)
    if (const pdflib::Page page = document.file.page(i); id.empty() || page.dictionary()[kPageId].Text() == id)
      return page;
  return {};
}

// Where it was, so that it covers nothing that a host has put on it.
void MakeAnew(const Page& page, const Component& component, const xml_node& entry, const Layout& layout) {
  const std::vector<pdflib::Object> before = page.page.Annotations();
  RemoveWidget(*page.document, component.kind, &page, IdOf(entry));
  const std::vector<pdflib::Object> others = page.page.Annotations();
  component.place(page, entry, layout);
  const auto place = std::ranges::mismatch(others, before).in1 - others.begin();
  if (place == std::ssize(others)) return;
  std::vector<pdflib::Object> all = page.page.Annotations();
  std::rotate(all.begin() + place, all.begin() + std::ssize(others), all.end());
  page.page.SetOrder(all);
}

std::string ReaderCheck() {
  return "if (app.viewerVersion < 11)\n{\n\tapp.alert(\"The viewer used to display this document is not fully "
         "supported. Please use Acrobat XI or a more recent version.\", 1, 0, \"Unsupported reader version\");\n}\n";
}

}  // namespace

std::string DefineWidget(const Page& page, const char* element, const std::string& xml) {
  const Component& component = *ComponentOf(element);
  pugi::xml_document description;
  description.load_string(xml.c_str());
  Layout layout = Layout::Open(page.document->file);
  const std::string name = component.place(page, description.child(element), layout);

  pdflib::Object dictionary = page.page.dictionary();
  if (!dictionary[kPageId]) dictionary.Set(kPageId, pdflib::Text(MakeUniqueName("zb7nPg")));
  xml_node widget = description.child(element);
  for (const auto& [attribute, value] :
       {std::pair(kComponentId, name), std::pair(kPageId, dictionary[kPageId].Text())}) {
    widget.remove_attribute(attribute);
    widget.append_attribute(attribute) = value.c_str();
  }
  layout.Put(component.section, widget);
  layout.Save();
  return name;
}

void ForgetWidget(const Document& document, const char* element, const std::string& name) {
  if (!Layout::IsIn(document.file)) return;
  Layout layout = Layout::Open(document.file);
  if (layout.Remove(ComponentOf(element)->section, name)) layout.Save();
}

void Refresh(const ModelChange& change, const std::string& annotation_uid, const Layout& layout) {
  ForEachEntry(layout, [&](const xml_node& entry) {
    const Component* const component = ComponentOf(entry.name());
    if (component && component->refresh && SceneUidOf(entry) == annotation_uid) component->refresh(change, entry);
  });
}

void CheckWidgets(const Layout& layout) {
  const auto trial = kernel::Make<Document>(pdflib::Document());
  const Page& page = trial->PageOf(trial->file.AddPage(595, 842));
  ForEachEntry(layout, [&](const xml_node& entry) {
    if (const Component* const component = ComponentOf(entry.name())) component->place(page, entry, layout);
  });
}

void MakeWidgets(Document& document, const Layout& layout, const std::vector<SceneData>& scenes,
                 const FieldValues& values) {
  pdflib::SetDocumentScript(document.file, "zb7nReaderCheck", ReaderCheck());
  SearchedAttributes wanted;
  ForEachEntry(layout, [&](const xml_node& entry) {
    if (std::string_view(entry.name()) == "UpdateField") {
      const auto scene = std::ranges::find(scenes, SceneUidOf(entry), &SceneData::annotation_uid);
      if (scene != scenes.end()) FillField(document, entry, scene->texts, values);
      return;
    }
    const Component* const component = ComponentOf(entry.name());
    const std::optional<pdflib::Page> found = component ? PageOf(document, entry) : std::nullopt;
    if (!found) return;
    Report(Severity::Message, std::string("  - ") + component->title + " data detected\n");
    MakeAnew(document.PageOf(*found), *component, entry, layout);
    if (component->section == section::kSearches) {
      SearchedAttributes searched = AttributesFor(entry);
      wanted.names.merge(searched.names);
      wanted.all |= searched.all;
    }
  });
  const xml_node actions = layout.Section(section::kActions);
  if (actions) Report(Severity::Message, "  - Action data detected\n");
  SetActions(document, actions);
  for (const SceneData& scene : scenes) wanted.names.merge(AttributesInTexts(actions, scene.annotation_uid));
  for (const SceneData& scene : scenes) {
    const pdflib::Object annotation = Find3DAnnotation(document.file, scene.annotation_uid);
    if (!annotation) continue;
    WriteSceneAttributes(document, annotation, scene.nodes, wanted);
    WriteSceneTranslations(document, annotation, layout.Find(section::kTranslations, scene.annotation_uid));
  }
}

void RemoveWidget(Document& document, const xml_node& entry) {
  const Component* const component = ComponentOf(entry.name());
  const std::optional<pdflib::Page> page = component ? PageOf(document, entry) : std::nullopt;
  if (page) RemoveWidget(document, component->kind, &document.PageOf(*page), IdOf(entry));
}

}  // namespace kvn::pdf
