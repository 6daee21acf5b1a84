// From what pages and PDFs call the nodes of a model to its entities, and back.
#include <kvnlibs/web.h>

#include <map>
#include <unordered_map>

#include "frame/convert.h"
#include "kernel/engines/engine_object.h"
#include "kernel/model/model_file.h"
#include "kernel/walk/node_list.h"

namespace kvn {
namespace {

class IdentifierMap final : public kernel::EngineObject {
 public:
  using Place = std::pair<KVNEntityHandle, KVNEntityHandle>;  // the entity, and that of the node above

  // An identifier leads to the last place that has it, a place to its first identifier.
  void Add(const std::string& id, const Place& place) {
    const auto [known, is_new] = places_.try_emplace(id, place);
    if (!is_new) {
      if (const auto old = ids_.find(known->second); old != ids_.end() && old->second == &known->first) ids_.erase(old);
      known->second = place;
    }
    ids_.try_emplace(place, &known->first);
  }

  const Place* FindPlace(const std::string& id) const {
    const auto found = places_.find(id);
    return found == places_.end() ? nullptr : &found->second;
  }
  const char* FindId(const Place& place) const {
    const auto found = ids_.find(place);
    return found == ids_.end() ? nullptr : found->second->c_str();
  }

 private:
  std::unordered_map<std::string, Place> places_;
  std::map<Place, const std::string*> ids_;  // in the other map, whose elements stay where they are
};

IdentifierMap* FindMap(KVNPrcIdMap map) { return dynamic_cast<IdentifierMap*>(Find(map)); }

const IdentifierMap& NeedMap(KVNPrcIdMap map) {
  Require(map, KVN_INVALID_ENTITY_NULL);
  const IdentifierMap* const found = FindMap(map);
  Require(found, KVN_INVALID_ENTITY_TYPE);
  return *found;
}

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNPrcIdMapCreate(KVNEntityHandle model_file, KVNPrcIdMap* map) {
  return Enter([&] {
    Require(map, KVN_INVALID_DATA_STRUCT_NULL);
    if (!model_file) {
      delete FindMap(*map);
      return;
    }
    auto& model = Need<kernel::ModelFile>(model_file);
    const kernel::NodeNames names(model);
    const std::vector<kernel::ListedNode> nodes = ListNodes(model, &names, false);
    auto made = kernel::Make<IdentifierMap>();
    for (size_t i = 1; i < nodes.size(); ++i)  // the root has no name
      made->Add(nodes[i].name, {HandleOf(nodes[i].entity), HandleOf(nodes[nodes[i].parent].entity)});
    *map = HandleOf(made.Release());
  });
}

KVNResultCode KVNPrcIdMapFindEntity(KVNPrcIdMap map, const char* id, KVNEntityHandle* entity, KVNEntityHandle* father) {
  return Enter([&] {
    const IdentifierMap& known = NeedMap(map);
    Require(id, KVN_INVALID_DATA_STRUCT_NULL);
    Require(Utf8ToUtf16(id).has_value(), KVN_ERROR);
    const IdentifierMap::Place* const place = known.FindPlace(id);
    if (!place) return;
    if (entity) *entity = place->first;
    if (father) *father = place->second;
  });
}

KVNResultCode KVNPrcIdMapFindId(KVNPrcIdMap map, KVNEntityHandle entity, KVNEntityHandle father, const char** id) {
  return Enter([&] {
    Require(id, KVN_INVALID_DATA_STRUCT_NULL);
    *id = NeedMap(map).FindId({entity, father});
  });
}
