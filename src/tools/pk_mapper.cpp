#include "tools/pk_mapper.h"

#include <algorithm>

namespace kvn {
namespace {

std::string Describe(KVNEntityHandle entity) {
  const kernel::Object* const object = Find(entity);
  return object ? kernel::InfoOf(object->kind()).name : "Unknown";
}
std::string Describe(PkMapper::Tag tag) { return kernel::ModellerSession::Current().Describe(tag); }

template <class Key, class Value>
std::string Lines(const std::map<Key, std::vector<Value>>& pairs) {
  std::string text;
  for (const auto& [key, values] : pairs) {
    text += Describe(key) + " -->";
    for (const Value& value : values) text += " " + Describe(value);
    text += values.empty() ? " NONE\n" : "\n";
  }
  return text;
}

}  // namespace

void PkMapper::Pair(kernel::RepresentationItem& item, Tag part) {
  const std::vector<kernel::Object*> pieces = kernel::PiecesOf(item);
  const std::vector<Tag> numbers = kernel::ModellerSession::Current().TagsOf(part);
  for (size_t i = 0; i < std::min(pieces.size(), numbers.size()); ++i) {
    tags[HandleOf(pieces[i])].push_back(numbers[i]);
    entities[numbers[i]].push_back(HandleOf(pieces[i]));
  }
}

void PkMapper::Follow(const std::vector<Tag>& old, const std::vector<std::pair<Tag, Tag>>& steps) {
  std::map<Tag, std::vector<KVNEntityHandle>> before;
  for (const Tag tag : old) {
    const auto found = entities.find(tag);
    if (found == entities.end()) continue;
    for (KVNEntityHandle entity : found->second) std::erase(tags[entity], tag);
    before.insert(entities.extract(found));
  }
  for (const auto& [from, to] : steps) {
    const auto found = before.find(from);
    if (found == before.end()) continue;
    for (KVNEntityHandle entity : found->second) tags[entity].push_back(to), entities[to].push_back(entity);
  }
}

std::string PkMapper::Describe() const {
  const std::string line = "########################\n";
  return line + "######## Mapper ########\n" + line + "\n" + line + "######## 1 -> 2 ########\n" + line + Lines(tags) +
         "\n\n" + line + "######## 2 -> 1 ########\n" + line + Lines(entities);
}

}  // namespace kvn
