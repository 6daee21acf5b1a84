/*
 * One list makes both the enum and this table, so a kind's value is its index here.
 */
#include "kernel/object/kinds.h"

namespace kvn::kernel {

const KindInfo& InfoOf(Kind kind) {
  static constexpr KindInfo kInfos[] = {
#define KVN_KIND(depth, name, public_type, id) {depth, public_type, id, #name, LastOf(Kind::name)},
#include "kernel/object/kinds.inc"
#undef KVN_KIND
  };
  return kInfos[static_cast<uint16_t>(kind)];
}

}  // namespace kvn::kernel
