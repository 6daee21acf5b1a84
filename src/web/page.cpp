#include "web/page.h"

#include "base/base64.h"
#include "kernel/formats/archive.h"
#include "kernel/formats/gltf/gltf.h"
#include "pdf/scripts/texts.h"

namespace kvn::web {
namespace {

constexpr std::string_view kModel = "//['MODEL']";

struct NamedScript {
  std::string_view tag, text;
};
const NamedScript kScripts[] = {{"<script src=\"/js/Orvix.js\">", pdf::kScript_Orvix},
                                {"<script src=\"/js/velocor/events.js\">", pdf::kScript_velocor}};

}  // namespace

std::optional<std::string> PageOf(const kernel::ModelFile& model, std::string_view page_template, bool with_scripts) {
  std::string page(page_template);
  if (with_scripts)
    for (const auto& [tag, text] : kScripts)
      if (const size_t at = page.find(tag); at != page.npos)
        page.replace(at, tag.size(), "<script>" + std::string(text));
  const size_t at = page.find(kModel);
  if (at == page.npos) return {};
  return page.replace(at, kModel.size(), ToBase64(kernel::Gzip(GltfForPage(model))));
}

}  // namespace kvn::web
