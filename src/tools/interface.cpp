// The functions that this folder implements.
#include <kvnlibs/misc.h>

#include "frame/interface_table.h"

std::span<const kvn::InterfaceRow> kvn::ToolsFunctions() {
  static const InterfaceRow rows[] = {
      KVN_INTERFACE(KVNEntityDelete),
  };
  return rows;
}
