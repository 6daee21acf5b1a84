// Maps that hosts keep their own pointers in.
#include <kvnlibs/misc.h>

#include <unordered_map>

#include "frame/entry.h"

namespace kvn {
namespace {

class PointerMap final : public kernel::Of<kernel::Object, kernel::Kind::PointerMap> {
 public:
  std::unordered_map<void*, void*> values;
};

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNMiscMapPtrToPtrCreate(const KVNMiscMapPtrToPtrData* data, KVNEntityHandle* map) {
  return Enter([&] {
    Require(map, KVN_INVALID_OUTPUT_NULL);
    if (data) *map = HandleOf(kernel::Make<PointerMap>().Release());
    else delete Find<PointerMap>(*map);
  });
}

KVNResultCode KVNMiscMapPtrToPtrGetValueAt(KVNEntityHandle map, KVNMiscMapPtrToPtrData* data) {
  return Enter([&] {
    Require(data, KVN_INVALID_DATA_STRUCT_NULL);
    const auto& values = Need<PointerMap>(map).values;
    const auto entry = values.find(data->m_pKey);
    data->m_pValue = entry == values.end() ? nullptr : entry->second;
  });
}

KVNResultCode KVNMiscMapPtrToPtrSetValueAt(KVNEntityHandle map, const KVNMiscMapPtrToPtrData* data) {
  return Enter([&] {
    Require(data, KVN_INVALID_DATA_STRUCT_NULL);
    Need<PointerMap>(map).values[data->m_pKey] = data->m_pValue;
  });
}
