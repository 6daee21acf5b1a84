// The functions that this folder implements.
#include <kvnlibs/references.hpp>

#include "frame/interface_table.h"

std::span<const kvn::InterfaceRow> kvn::IoFunctions() {
  static const InterfaceRow rows[] = {
      KVN_INTERFACE(KVNAsmModelFileLoadFromFile),  KVN_INTERFACE(KVNChainedBufferFree),
      KVN_INTERFACE(KVNMiscExtractPrcFromPdf),     KVN_INTERFACE(KVNMiscGetEnglishFontNameFromLocalFontName),
      KVN_INTERFACE(KVNMiscMapPtrToPtrCreate),     KVN_INTERFACE(KVNMiscMapPtrToPtrGetValueAt),
      KVN_INTERFACE(KVNMiscMapPtrToPtrSetValueAt), KVN_INTERFACE(KVNSetOnlyFaceTriangleMode),
  };
  return rows;
}
