// The functions that this folder implements.
#include <kvnlibs/kvnlibs.h>

#include "frame/interface_table.h"

std::span<const kvn::InterfaceRow> kvn::IoFunctions() {
  static const InterfaceRow rows[] = {
      KVN_INTERFACE(KVNAsmModelFileLoadFromFile),
      KVN_INTERFACE(KVNChainedBufferFree),
      KVN_INTERFACE(KVNSetOnlyFaceTriangleMode),
  };
  return rows;
}
