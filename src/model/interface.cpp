// The functions that this folder implements.
#include <kvnlibs/kvnlibs.h>
#include <kvnlibs/graphics.h>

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
      KVN_INTERFACE(KVNGlobalConvertPictureData),
      KVN_INTERFACE(KVNGlobalFlush),
      KVN_INTERFACE(KVNGlobalGet),
      KVN_INTERFACE(KVNGlobalGetFillPatternType),
      KVN_INTERFACE(KVNGlobalGetGraphDottingPatternData),
      KVN_INTERFACE(KVNGlobalGetGraphHatchingPatternData),
      KVN_INTERFACE(KVNGlobalGetGraphLinePatternData),
      KVN_INTERFACE(KVNGlobalGetGraphMaterialData),
      KVN_INTERFACE(KVNGlobalGetGraphMaterialFromIndex),
      KVN_INTERFACE(KVNGlobalGetGraphPictureData),
      KVN_INTERFACE(KVNGlobalGetGraphPictureFromIndex),
      KVN_INTERFACE(KVNGlobalGetGraphRgbColorData),
      KVN_INTERFACE(KVNGlobalGetGraphSolidPatternData),
      KVN_INTERFACE(KVNGlobalGetGraphStyleData),
      KVN_INTERFACE(KVNGlobalGetGraphStyleFromIndex),
      KVN_INTERFACE(KVNGlobalGetGraphVPicturePatternData),
      KVN_INTERFACE(KVNGlobalGetPointer),
      KVN_INTERFACE(KVNGlobalInsertGraphDottingPattern),
      KVN_INTERFACE(KVNGlobalInsertGraphHatchingPattern),
      KVN_INTERFACE(KVNGlobalInsertGraphLinePattern),
      KVN_INTERFACE(KVNGlobalInsertGraphMaterial),
      KVN_INTERFACE(KVNGlobalInsertGraphPicture),
      KVN_INTERFACE(KVNGlobalInsertGraphRgbColor),
      KVN_INTERFACE(KVNGlobalInsertGraphSolidPattern),
      KVN_INTERFACE(KVNGlobalInsertGraphStyle),
      KVN_INTERFACE(KVNGlobalInsertGraphVPicturePattern),
      KVN_INTERFACE(KVNGlobalIsMaterialTexture),
      KVN_INTERFACE(KVNMiscPointerFromIndexGet),
  };
  return rows;
}
