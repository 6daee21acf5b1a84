// Runs the scripts of documents in a stand-in of a viewer.
#pragma once

#include <gtest/gtest.h>

#include <nlohmann/json.hpp>

#include "base/files.h"
#include "pdflib/action.h"
#include "pdflib/annotation3d.h"
#include "pdflib/document.h"
#include "pdflib/form.h"
#include "pdflib/layer.h"
#include "pdflib/name_tree.h"

namespace kvn::test {

// A field as scripts see it. Rectangles go from the left top to the right bottom.
inline nlohmann::json FieldForViewer(const pdflib::Object& widget, pdflib::FieldKind kind) {
  using nlohmann::json;
  constexpr const char* kTypes[] = {"text", "button", "combobox", "listbox", "checkbox", "radiobutton", "signature"};
  json items = json::array(), scripts = json::object();
  const pdflib::Object options = widget["Opt"], actions = widget["AA"], rectangle = widget["Rect"];
  for (size_t i = 0; i < options.size(); ++i) {
    const pdflib::Object item = options[i];
    items.push_back({item.size() > 1 ? item[1].Text() : item.Text(), item.size() > 1 ? item[0].Text() : item.Text()});
  }
  if (actions.IsDictionary())
    for (const std::string& key : actions.Keys()) scripts[key].push_back(pdflib::ScriptOf(actions[key]));
  if (widget["A"]) scripts["U"].clear();  // viewers do the one or the other
  for (pdflib::Object action = widget["A"]; action; action = action["Next"])
    scripts["U"].push_back(pdflib::ScriptOf(action));
  const int64_t flags = pdflib::Inherited(widget, "Ff").Integer();
  return {{"name", pdflib::FullName(widget)},
          {"type", kTypes[static_cast<int>(kind)]},
          {"rect", {rectangle[0].Number(), rectangle[3].Number(), rectangle[2].Number(), rectangle[1].Number()}},
          {"text", widget["V"].Text()},
          {"items", items},
          {"multiline", (flags & pdflib::kMultiline) != 0},
          {"multipleSelection", (flags & pdflib::kMultiSelect) != 0},
          {"display", widget["F"].Integer() & pdflib::kHidden ? 1 : 0},
          {"buttonPosition", widget["MK"]["TP"].Integer()},
          {"scripts", scripts}};
}

// What the steps print after the document was opened; scenes have these nodes. See viewer.js.
inline std::string RunInViewer(const pdflib::Document& saved, const std::string& steps,
                               const std::vector<std::string>& nodes) {
  using nlohmann::json;
  json input{{"scripts", json::object()}, {"pages", json::array()}, {"icons", json::array()},
             {"layers", json::array()},   {"nodes", nodes},         {"steps", steps}};
  for (const auto& [name, action] : pdflib::NameTree(saved, "JavaScript"))
    input["scripts"][name] = pdflib::ScriptOf(action);
  for (const auto& [name, icon] : pdflib::NameTree(saved, "AP")) input["icons"].push_back(name);
  for (const pdflib::Object& layer : pdflib::Layers(saved))
    input["layers"].push_back({{"name", layer["Name"].Text()}, {"state", pdflib::IsVisible(saved, layer)}});
  for (int i = 0; i < saved.page_count(); ++i) {
    json page = json::array();
    for (const pdflib::Object& annotation : saved.page(i).Annotations()) {
      const pdflib::Object stream = pdflib::StreamOf3D(annotation);
      json scripts = json::array();
      for (pdflib::Object action = annotation["A"]; action; action = action["Next"])
        scripts.push_back(pdflib::ScriptOf(action));
      page.push_back({{"name", annotation["NM"].Text()},
                      {"is3D", static_cast<bool>(stream)},
                      {"script", stream["OnInstantiate"].Text()},
                      {"actions", scripts}});
      if (const auto kind = pdflib::KindOf(annotation)) page.back()["field"] = FieldForViewer(annotation, *kind);
    }
    input["pages"].push_back(page);
  }
  const std::string path = TemporaryPath(".json"), output = TemporaryPath(".txt");
  EXPECT_TRUE(WriteFile(path, input.dump()));
  const std::string command =
      "node --expose-internals '" KVN_TEST_MODELS "/../pdf/viewer.js' '" + path + "' > '" + output + "' 2>&1";
  EXPECT_EQ(std::system(command.c_str()), 0);
  return ReadFile(output).value_or("");
}

}  // namespace kvn::test
