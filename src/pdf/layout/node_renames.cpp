#include "pdf/layout/node_renames.h"

#include <functional>
#include <map>

#include "kernel/formats/prc/prc.h"
#include "kernel/model/model_file.h"
#include "kernel/model/scene_size.h"
#include "pdf/call.h"
#include "pdflib/annotation3d.h"

namespace kvn::pdf {
namespace {

std::string_view TextIn(std::string_view node) { return node.substr(0, node.rfind('.')); }

// Null for what isn't a model of ours.
kernel::Ref<kernel::ModelFile> ModelIn(const pdflib::Object& annotation) {
  auto model = kernel::Make<kernel::ModelFile>();
  const auto source = kernel::Source::Memory(".prc", pdflib::StreamOf3D(annotation).Bytes());
  kernel::LoadOptions everything;
  everything.read_hidden = everything.read_construction = true;
  try {
    if (!IsPrc(source)) return nullptr;
    ReadPrc(source, everything, *model);
    return SeparateNodes(*model) ? model : nullptr;
  } catch (const kernel::ReadFailure&) {
    return nullptr;
  }
}

using NewNames = std::map<std::string, std::string, std::less<>>;

NewNames Match(const kernel::NodeNames& old, const kernel::NodeNames& now) {
  std::map<std::string_view, std::vector<std::string_view>> by_text;
  for (const auto& node : now.nodes()) by_text[TextIn(node.name)].push_back(node.name);
  std::map<std::string_view, size_t> counts;
  NewNames names;
  for (const auto& node : old.nodes()) {
    const std::string_view text = TextIn(node.name);
    const size_t place = counts[text]++;
    if (const auto same = by_text.find(text); same != by_text.end() && place < same->second.size())
      names[node.name] = same->second[place];
  }
  return names;
}

// Calls change(attribute) for all that name nodes of this annotation, in lists with commas or alone.
void ForEachName(const Layout& layout, const std::string& uid, const std::function<void(pugi::xml_attribute)>& change) {
  for (const pugi::xml_node& node : layout.Find(section::kFileAttributes, uid).children()) change(node.attribute("id"));
  for (const pugi::xml_node& language : layout.Find(section::kTranslations, uid).children())
    for (const pugi::xml_node& node : language.children()) change(node.attribute("name"));
  for (const pugi::xml_node& sequence : layout.Section(section::kActions).children()) {
    const auto visit = [&](const pugi::xml_node& element) {
      if (std::string_view(element.name()) == "Node3D" && element.attribute("Id").value() == uid)
        change(element.attribute("NodeIds"));
    };
    for (const pugi::xml_node& element : sequence.children()) {
      visit(element);
      for (const pugi::xml_node& target : element.children()) visit(target);
    }
  }
}

}  // namespace

void RenameNodes(const pdflib::Object& annotation, const kernel::NodeNames& now, const Layout& layout) {
  const std::string uid = annotation["UID"].Text();
  bool has_names = false;
  ForEachName(layout, uid, [&](const pugi::xml_attribute& names) { has_names |= *names.value() != 0; });
  if (!has_names) return;
  const kernel::Ref<kernel::ModelFile> old = ModelIn(annotation);
  if (!old) return;
  const NewNames new_names = Match(kernel::NodeNames(*old), now);
  ForEachName(layout, uid, [&](pugi::xml_attribute names) {
    std::string renamed;
    std::string_view rest = names.value();
    for (bool is_first = true; is_first || !rest.empty(); is_first = false) {
      const std::string_view name = rest.substr(0, rest.find(','));
      rest.remove_prefix(std::min(name.size() + 1, rest.size()));
      const auto found = new_names.find(name);
      renamed.append(is_first ? "" : ",").append(found == new_names.end() ? name : found->second);
    }
    names = renamed.c_str();
  });
}

}  // namespace kvn::pdf
