// Runs the scripts of documents in a stand-in of a viewer.
#pragma once

#include <gtest/gtest.h>

#include <nlohmann/json.hpp>

#include "base/files.h"
#include "pdflib/action.h"
#include "pdflib/annotation3d.h"
#include "pdflib/document.h"
#include "pdflib/name_tree.h"

namespace kvn::test {

// What the steps print after the document was opened; scenes have these nodes. See viewer.js.
inline std::string RunInViewer(const pdflib::Document& saved, const std::string& steps,
                               const std::vector<std::string>& nodes) {
  using nlohmann::json;
  json input{{"scripts", json::object()}, {"pages", json::array()}, {"nodes", nodes}, {"steps", steps}};
  for (const auto& [name, action] : pdflib::NameTree(saved, "JavaScript"))
    input["scripts"][name] = pdflib::ScriptOf(action);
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
