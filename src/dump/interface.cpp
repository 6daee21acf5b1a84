// The functions that this folder implements.
#include <kvnlibs/dump.h>

#include "frame/interface_table.h"

std::span<const kvn::InterfaceRow> kvn::DumpFunctions() {
  static const InterfaceRow rows[] = {
      KVN_INTERFACE(KVNAsmModelFileExportToGraphVizFile),
      KVN_INTERFACE(KVNAsmModelFileExportToXMLFile),
      KVN_INTERFACE(KVNXmlParsing),
  };
  return rows;
}
