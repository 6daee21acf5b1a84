/*
 * Loads XML text into a pugixml tree, then walks it once to take prefixes off the names and to
 * index elements by their identifiers. Find and elements answer from that index. WordsIn stands
 * apart and splits text at blanks.
 */
#include "kernel/formats/shared/xml_tree.h"

#include "kernel/formats/formats.h"
#include "kernel/formats/scene/scene.h"

namespace kvn::kernel {

// "<a/>" takes twenty times as much room in a tree; but files that people exchange have something to say.
static bool HasTooManyElements(std::string_view content) {
  // Each "<" counts, those of end tags too. A text of 40,000,000 bytes may have 2,000,000 +
  // 2,000,000 of them.
  constexpr size_t kMany = 2'000'000, kUsualLength = 20;
  return std::ranges::count(content, '<') > static_cast<ptrdiff_t>(kMany + content.size() / kUsualLength);
}

XmlTree::XmlTree(std::string_view content, const char* identifier) {
  if (HasTooManyElements(content)) throw ReadFailure{ReadStatus::TooBig};
  if (!document_.load_buffer(content.data(), content.size())) throw ReadFailure{};
  const pugi::xml_node root = document_.document_element();
  // The walk goes down, sideways and up without recursion, so deep nesting can't exhaust the stack
  // before the limit below applies.
  int depth = 0;
  for (pugi::xml_node at = root; at;) {
    const std::string_view name = at.name();
    if (const size_t colon = name.find(':'); colon != name.npos)
      at.set_name(std::string(name.substr(colon + 1)).c_str());
    if (const pugi::xml_attribute known = at.attribute(identifier)) {
      elements_.push_back(at);
      // The keys are views of values that document_ owns. Of equal identifiers the first is found,
      // though elements_ keeps them all.
      by_identifier_.try_emplace(known.value(), at);
    }
    if (const pugi::xml_node below = at.first_child()) {
      if (++depth > 10 * kMaxSceneDepth) throw ReadFailure{};
      at = below;
      continue;
    }
    while (at && at != root && !at.next_sibling()) at = at.parent(), --depth;
    at = at == root ? pugi::xml_node() : at.next_sibling();
  }
}

pugi::xml_node XmlTree::Find(std::string_view identifier) const {
  const auto known = by_identifier_.find(identifier);
  return known == by_identifier_.end() ? pugi::xml_node() : known->second;
}

std::vector<std::string_view> WordsIn(std::string_view text) {
  constexpr std::string_view kSpaces = " \t\r\n";
  std::vector<std::string_view> words;
  // Blanks at the end leave an empty text and an end of 0, so no empty word is added.
  for (size_t end; !text.empty(); text.remove_prefix(end)) {
    text.remove_prefix(std::min(text.find_first_not_of(kSpaces), text.size()));
    end = std::min(text.find_first_of(kSpaces), text.size());
    if (end > 0) words.push_back(text.substr(0, end));
  }
  return words;
}

}  // namespace kvn::kernel
