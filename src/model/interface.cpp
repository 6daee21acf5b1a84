// The functions that this folder implements.
#include <kvnlibs/kvnlibs.h>

#include "frame/interface_table.h"

std::span<const kvn::InterfaceRow> kvn::ModelFunctions() {
  static const InterfaceRow rows[] = {
      KVN_INTERFACE(KVNGlobalGetUnit),
      KVN_INTERFACE(KVNGlobalGetUnitData),
      KVN_INTERFACE(KVNMiscAttributeCreate),
      KVN_INTERFACE(KVNMiscAttributeGet),
      KVN_INTERFACE(KVNMiscRootBaseInsertAttribute),
      KVN_INTERFACE(KVNMiscRootBaseSetName),
      KVN_INTERFACE_WITH_TEXT(KVNRootBaseAttributeAdd, 0b110),
      KVN_INTERFACE(KVNRootBaseAttributeAppend),
      KVN_INTERFACE_WITH_TEXT(KVNRootBaseAttributeRemove, 0b10),
      KVN_INTERFACE(KVNRootBaseAttributeRemoveAll),
      KVN_INTERFACE(KVNRootBaseAttributeRemoveAt),
      KVN_INTERFACE(KVNRootBaseGet),
      KVN_INTERFACE(KVNRootBaseSet),
      KVN_INTERFACE(KVNRootBaseWithGraphicsGet),
      KVN_INTERFACE(KVNRootBaseWithGraphicsSet),
      KVN_INTERFACE(KVNUnitGetFromEnum),
      KVN_INTERFACE(KVNUnitGetFromValue),
  };
  return rows;
}
