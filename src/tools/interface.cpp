// The functions that this folder implements.
#include <kvnlibs/collision.h>
#include <kvnlibs/comparison.h>
#include <kvnlibs/draw.h>
#include <kvnlibs/hidden_lines.h>
#include <kvnlibs/misc.h>
#include <kvnlibs/modeller.h>
#include <kvnlibs/physical_properties.h>
#include <kvnlibs/point_cloud.h>
#include <kvnlibs/repair.h>
#include <kvnlibs/section.h>

#include "frame/interface_table.h"

// Gathers the exported functions of this folder into one table and hands it out as a read-only
// view. Each row names one function, so a function that has no row here isn't part of what this
// call reports. Callers get the same rows at every call, and nothing is computed beyond building
// the table the first time. The folder's other sources define functions that are listed here, such
// as those that set the drawing callbacks, translate bodies to parts and query a mapper.
std::span<const kvn::InterfaceRow> kvn::ToolsFunctions() {
  // The rows stand in byte order of their names, where capitals come before small letters:
  // KVNHLRRepresentationItemGet precedes KVNHealPkParts, and
  // KVNRepresentationItemTranslateToPkParts precedes
  // KVNRepresentationItemsTranslateToPkPartsMultiProcess. A new row should go where this order
  // puts it.
  static const InterfaceRow rows[] = {
      KVN_INTERFACE(KVNAdaptAndReplaceAllBrepInModelFile),
      KVN_INTERFACE(KVNAdaptAndReplaceAllBrepInModelFileAdvanced),
      KVN_INTERFACE(KVNAdaptAndReplaceAllBrepInModelFileAdvancedForOCC),
      KVN_INTERFACE(KVNAsmModelFileExportToParasolidBufferWithMapper),
      KVN_INTERFACE(KVNAsmModelFileExportToParasolidFileWithMapper),
      KVN_INTERFACE(KVNAsmModelFileSew),
      KVN_INTERFACE(KVNAsmModelFileTranslateToPkParts),
      KVN_INTERFACE(KVNCollisionCompute),
      KVN_INTERFACE(KVNCompareFaces),
      KVN_INTERFACE(KVNCompareFacesInBrepModels),
      KVN_INTERFACE(KVNComputeFaceArea),
      KVN_INTERFACE(KVNComputeModelFilePhysicalProperties),
      KVN_INTERFACE(KVNComputeOrthoHLROnModelFile),
      KVN_INTERFACE(KVNComputeOrthoHLROnModelFile2),
      KVN_INTERFACE(KVNComputeOrthoHLROnModelFile3),
      KVN_INTERFACE(KVNComputeOrthoHLROnRepresentationItems),
      KVN_INTERFACE(KVNComputePhysicalProperties),
      KVN_INTERFACE(KVNComputePlanarSectionOnModelFile),
      KVN_INTERFACE(KVNComputePlanarSectionOnRepresentationItem),
      KVN_INTERFACE(KVNComputePolyBrepPhysicalProperties),
      KVN_INTERFACE(KVNCopyAndAdaptBrepModel),
      KVN_INTERFACE(KVNCopyAndAdaptBrepModelAdvanced),
      KVN_INTERFACE(KVNCopyAndAdaptBrepModelAdvancedForOCC),
      KVN_INTERFACE(KVNCopyAndAdaptBrepModelUnitize),
      KVN_INTERFACE(KVNCutWithMultiPlanarSectionOnModelFile),
      KVN_INTERFACE(KVNCutWithMultiPlanarSectionOnRepresentationItems),
      KVN_INTERFACE(KVNDraw),
      KVN_INTERFACE(KVNDrawGetBoundingBox),
      KVN_INTERFACE(KVNDrawGetPartDefBoundingBox),
      KVN_INTERFACE(KVNDrawGetRIBoundingBox),
      KVN_INTERFACE(KVNDrawInitCallbacks),
      KVN_INTERFACE(KVNDrawMarkup),
      KVN_INTERFACE(KVNDrawRepresentationItem),
      KVN_INTERFACE(KVNEntityDelete),
      KVN_INTERFACE(KVNFaceUVPointInside),
      KVN_INTERFACE(KVNFaceUVPointInsideManagerCreate),
      KVN_INTERFACE(KVNFaceUVPointInsideManagerDelete),
      KVN_INTERFACE(KVNHLRRepresentationItemGet),
      KVN_INTERFACE(KVNHealPkParts),
      KVN_INTERFACE(KVNMiscComputeBoundingBox),
      KVN_INTERFACE(KVNMiscGetBoundingBox),
      KVN_INTERFACE(KVNMiscPKMapperDump),
      KVN_INTERFACE(KVNMiscPKMapperGetKVNEntitiesFromPKEntity),
      KVN_INTERFACE(KVNMiscPKMapperGetPKEntitiesFromKVNEntity),
      KVN_INTERFACE(KVNPkPartsTranslateToKVNAsmModelFile),
      KVN_INTERFACE(KVNProjectPointCloud),
      KVN_INTERFACE(KVNProjectPointCloud2),
      KVN_INTERFACE(KVNProjectPointCloud3),
      KVN_INTERFACE(KVNProjectPointCloudManagerCreateFromModelFile),
      KVN_INTERFACE(KVNProjectPointCloudManagerCreateFromRI),
      KVN_INTERFACE(KVNProjectPointCloudManagerDelete),
      KVN_INTERFACE(KVNRepresentationItemTranslateToPkParts),
      KVN_INTERFACE(KVNRepresentationItemsTranslateToPkPartsMultiProcess),
      KVN_INTERFACE(KVNSewBrep),
      KVN_INTERFACE(KVNSimplifyModelFileCurveAndSurfaceAsAnalytic),
      KVN_INTERFACE(KVNSimplifyModelFileWithAnalytics),
      KVN_INTERFACE(KVNTopoItemOwnersGet),
      KVN_INTERFACE(KVNTopoItemOwnersManagerGet),
  };
  // The span takes its length from the array, so no count has to be kept in step with the rows. It
  // refers to the array without owning it, which works because the array is static; with a local
  // one the caller would hold a dangling view.
  return rows;
}
