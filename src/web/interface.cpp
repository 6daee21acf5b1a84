// The functions that this folder implements.
#include <kvnlibs/web.h>

#include "frame/interface_table.h"

std::span<const kvn::InterfaceRow> kvn::WebFunctions() {
  static const InterfaceRow rows[] = {
      KVN_INTERFACE(KVNAsmModelFileExportToHTMLFile),
      KVN_INTERFACE(KVNAsmModelFileExportToHTMLFileFromRead),
      KVN_INTERFACE(KVNAsmModelFileExportToWQSFile),
      KVN_INTERFACE(KVNAsmModelFileExportToWQSFileFromRead),
      KVN_INTERFACE_ALIAS(KVNEntityGetPrcIdFromWrite, KVNEntityGetPdfNameFromWrite),
      KVN_INTERFACE(KVNPrcIdMapCreate),
      KVN_INTERFACE(KVNPrcIdMapFindEntity),
      KVN_INTERFACE(KVNPrcIdMapFindId),
      KVN_INTERFACE(KVNConvertPDFToImage),
      KVN_INTERFACE(KVNConvertPDFToWebFormat),
      KVN_INTERFACE(KVNExportOfflineHtml),
      KVN_INTERFACE(KVNExportToHTMLFrom3DAnnot),
      KVN_INTERFACE(KVNPDFDocumentExportAsImage),
      KVN_INTERFACE(KVNPDFDocumentExportToWebFormat),
      KVN_INTERFACE(KVNPDFGetStreams),
  };
  return rows;
}
