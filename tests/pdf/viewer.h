// Runs the scripts of documents in a stand-in of a viewer.
#pragma once

#include <gtest/gtest.h>

#include <nlohmann/json.hpp>

#include "base/files.h"
#include "pdflib/document.h"

namespace kvn::test {

// What the steps print after the document was opened, and what went wrong: see viewer/steps.js. Scenes have these
// nodes: names, or objects as viewer/README.md describes them, four views and two animations. Options say how the
// viewer reads what its references leave open: "nodes=same".
inline std::string RunInViewer(const pdflib::Document& document, const std::string& steps, const nlohmann::json& nodes,
                               const std::string& options = "") {
  nlohmann::json model{
      {"size", {200, 100}}, {"views", {"First", "Second", "Third", "Fourth"}}, {"nodes", nlohmann::json::array()}};
  for (const int length : {3, 5})
    model["animations"].push_back({{"name", std::to_string(length)}, {"endTime", length}});
  for (const nlohmann::json& node : nodes) {
    nlohmann::json& added = model["nodes"].emplace_back();
    added = {{"box", {-1, -1, -1, 1, 1, 1}}, {"faces", 6}};
    if (node.is_string()) added["name"] = node;
    else added.update(node);
  }
  const std::string pdf = TemporaryPath(".pdf"), script = TemporaryPath(".js"), scene = TemporaryPath(".json");
  const std::string output = TemporaryPath(".txt");
  document.Save(pdf);
  EXPECT_TRUE(WriteFile(script, steps));
  EXPECT_TRUE(WriteFile(scene, model.dump()));
  const std::string command = "node --expose-internals '" KVN_TEST_MODELS "/../pdf/viewer/steps.js' '" + pdf + "' '" +
                              script + "' '" + scene + "' " + options + " > '" + output + "' 2>&1";
  EXPECT_EQ(std::system(command.c_str()), 0);
  return ReadFile(output).value_or("");
}

}  // namespace kvn::test
