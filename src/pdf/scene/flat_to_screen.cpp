#include "pdf/scene/flat_to_screen.h"

#include "base/text.h"
#include "kernel/markup/markup.h"
#include "kernel/model/node_names.h"
#include "pdf/scripts/script.h"
#include "pdf/scripts/texts.h"

namespace kvn::pdf {
namespace {

std::string PlaceText(const kernel::Vec2& place) {
  return "<" + NumberText(place.x, 2) + ":" + NumberText(place.y, 2) + ">::";
}

// "Note.12 <10.50:20.25>::AnchorTopLeft::", as the script reads it.
std::string NameWithPlace(const std::string& node, const kernel::Markup& markup, const kernel::Vec2& place) {
  const std::string name = node + " " + PlaceText(place);
  if (markup.type() == kernel::MarkupType::Text) return name + "AnchorTopLeft::";
  return name + "AnchorBottomLeft::" + (markup.screen_offset ? "AnchorOffset" + PlaceText(*markup.screen_offset) : "");
}

}  // namespace

std::string FlatToScreenScript(const kernel::ModelFile& model) {
  std::string list;
  size_t count = 0;
  const kernel::NodeNames names(model);
  for (const kernel::NodeNames::Node& node : names.nodes()) {
    const auto* const markup = kernel::As<kernel::Markup>(node.entity.get());
    const auto* const position = markup ? markup->ScreenPosition() : nullptr;
    if (!position) continue;
    list += (count++ ? "," : "") + Quoted(NameWithPlace(node.name, *markup, position->point));
  }
  if (count == 0) return {};
  return "var iNbMarkups=" + std::to_string(count) + ";\nvar sArrayOfMarkups=[" + list + "];\n" +
         std::string(kScript_pmi_flat_to_screen);
}

}  // namespace kvn::pdf
