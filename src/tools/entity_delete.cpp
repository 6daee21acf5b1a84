#include <kvnlibs/misc.h>

#include "frame/entry.h"

using namespace kvn;

KVNResultCode KVNEntityDelete(KVNEntityHandle entity) {
  return Enter([&] {
    if (!entity) return;
    auto& object = Need<kernel::Object>(entity);
    if (object.IsFreeStanding()) delete &object;
  });
}
