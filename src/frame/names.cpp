// Names of result codes and entity types, and the type of an entity.
#include <kvnlibs/misc.h>

#include "frame/entry.h"
#include "kernel/engines/engine_object.h"
#include "kernel/object/entity.h"

using namespace kvn;

const char* KVNMiscGetErrorMsg(KVNResultCode code) {
  switch (code) {
#define KVN_NAMED_CODE(name) \
  case name:                 \
    return #name;
    KVN_RESULT_CODES(KVN_NAMED_CODE)
#undef KVN_NAMED_CODE
    default:
      return "Unknown code";
  }
}

const char* KVNMiscGetEntityTypeMsg(KVNEntityType type) {
  switch (type) {
#define KVN_NAMED_TYPE(name) \
  case name:                 \
    return #name;
    KVN_ENTITY_TYPES(KVN_NAMED_TYPE)
#undef KVN_NAMED_TYPE
  }
  return "Unknown entity type";
}

KVNResultCode KVNEntityGetType(KVNEntityHandle entity, KVNEntityType* type) {
  return Enter([&] {
    const auto& object = Need<kernel::Object>(entity);
    Require(type, KVN_INVALID_DATA);
    const auto* const engine = dynamic_cast<const kernel::EngineObject*>(&object);
    *type = static_cast<KVNEntityType>(engine ? engine->public_type() : kernel::InfoOf(object.kind()).public_type);
    return *type ? KVN_SUCCESS : KVN_NOT_IMPLEMENTED;
  });
}

uint8_t KVNEntityIsBaseType(KVNEntityHandle entity) { return Find<kernel::Entity>(entity) != nullptr; }

uint8_t KVNEntityIsBaseWithGraphicsType(KVNEntityHandle entity) {
  return Find<kernel::GraphicEntity>(entity) != nullptr;
}
