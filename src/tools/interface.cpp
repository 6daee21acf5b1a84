// The functions that this folder implements.
#include <kvnlibs/draw.h>
#include <kvnlibs/misc.h>
#include <kvnlibs/physical_properties.h>

#include "frame/interface_table.h"

std::span<const kvn::InterfaceRow> kvn::ToolsFunctions() {
  static const InterfaceRow rows[] = {
      KVN_INTERFACE(KVNComputeFaceArea),
      KVN_INTERFACE(KVNComputeModelFilePhysicalProperties),
      KVN_INTERFACE(KVNComputePhysicalProperties),
      KVN_INTERFACE(KVNComputePolyBrepPhysicalProperties),
      KVN_INTERFACE(KVNDraw),
      KVN_INTERFACE(KVNDrawGetBoundingBox),
      KVN_INTERFACE(KVNDrawGetPartDefBoundingBox),
      KVN_INTERFACE(KVNDrawGetRIBoundingBox),
      KVN_INTERFACE(KVNDrawInitCallbacks),
      KVN_INTERFACE(KVNDrawMarkup),
      KVN_INTERFACE(KVNDrawRepresentationItem),
      KVN_INTERFACE(KVNEntityDelete),
      KVN_INTERFACE(KVNMiscComputeBoundingBox),
      KVN_INTERFACE(KVNMiscGetBoundingBox),
  };
  return rows;
}
