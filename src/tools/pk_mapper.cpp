#include "tools/pk_mapper.h"

namespace kvn {
namespace {

template <class Key, class Value, class DescribeKey, class DescribeValue>
std::string Lines(const std::map<Key, std::vector<Value>>& pairs, const DescribeKey& describe_key,
                  const DescribeValue& describe_value) {
  std::string text;
  for (const auto& [key, values] : pairs) {
    text += describe_key(key) + " -->";
    for (const Value& value : values) text += " " + describe_value(value);
    text += values.empty() ? " NONE\n" : "\n";
  }
  return text;
}

}  // namespace

void PkMapper::Pair(kernel::RepresentationItem& item, Tag part) {
  const std::vector<kernel::Object*> pieces = kernel::PiecesOf(item);
  const std::vector<Tag>& numbers = kernel::ModellerSession::Current().TagsOf(part);
  for (size_t i = 0; i < std::min(pieces.size(), numbers.size()); ++i) {
    tags[HandleOf(pieces[i])].push_back(numbers[i]);
    entities[numbers[i]].push_back(HandleOf(pieces[i]));
  }
}

// All old pairs go before there are new ones: what took the place of one piece may have been another.
void PkMapper::Follow(const kernel::ModellerSession::Changes& changes) {
  std::map<Tag, std::vector<KVNEntityHandle>> before;
  for (const auto& [old, successors] : changes) {
    const auto found = entities.find(old);
    if (found == entities.end()) continue;
    for (KVNEntityHandle entity : found->second)
      if (const auto its_tags = tags.find(entity); std::erase(its_tags->second, old) && its_tags->second.empty())
        tags.erase(its_tags);
    before.insert(entities.extract(found));
  }
  for (const auto& [old, its_entities] : before)
    for (const Tag successor : changes.at(old))
      for (KVNEntityHandle entity : its_entities)
        tags[entity].push_back(successor), entities[successor].push_back(entity);
}

std::string PkMapper::Describe() const {
  const auto names = kernel::ModellerSession::Current().Names();
  const auto describe_tag = [&](Tag tag) {
    const auto name = names.find(tag);
    return name == names.end() ? std::string("Unknown") : name->second;
  };
  const auto describe_entity = [](KVNEntityHandle entity) {
    const kernel::Object* const object = Find(entity);
    return std::string(object ? kernel::InfoOf(object->kind()).name : "Unknown");
  };
  const std::string line = "########################\n";
  return line + "######## Mapper ########\n" + line + "\n" + line + "######## 1 -> 2 ########\n" + line +
         Lines(tags, describe_entity, describe_tag) + "\n\n" + line + "######## 2 -> 1 ########\n" + line +
         Lines(entities, describe_tag, describe_entity);
}

}  // namespace kvn
