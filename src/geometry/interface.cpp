// The functions that this folder implements.
#include <kvnlibs/kvnlibs.h>

#include "frame/interface_table.h"

// Returns a view of one table that is built on the first call and kept until the program ends, so
// the span stays valid after the return and the caller owns nothing. Each row is given just a
// function's name, and the rows stand in alphabetical order.
std::span<const kvn::InterfaceRow> kvn::GeometryFunctions() {
  static const InterfaceRow rows[] = {
      KVN_INTERFACE(KVNTess3DCreate),
      KVN_INTERFACE(KVNTess3DGet),
      KVN_INTERFACE(KVNTess3DWireCreate),
      KVN_INTERFACE(KVNTess3DWireGet),
      KVN_INTERFACE(KVNTessAbort),
      KVN_INTERFACE(KVNTessBaseGet),
      KVN_INTERFACE(KVNTessBaseSet),
      KVN_INTERFACE(KVNTessBaseSetNoHash),
      KVN_INTERFACE(KVNTessFaceInitialize),
      KVN_INTERFACE(KVNTessFaceTerminate),
      KVN_INTERFACE(KVNTessInitialize),
      KVN_INTERFACE(KVNTessInsertEdge),
      KVN_INTERFACE(KVNTessInsertNormal),
      KVN_INTERFACE(KVNTessInsertStripe),
      KVN_INTERFACE(KVNTessInsertTexture),
      KVN_INTERFACE(KVNTessInsertTriangle),
      KVN_INTERFACE(KVNTessInsertTriangleVertexColor),
      KVN_INTERFACE(KVNTessInsertVertex),
      KVN_INTERFACE(KVNTessSetEdgeCount),
      KVN_INTERFACE(KVNTessSetNormalCount),
      KVN_INTERFACE(KVNTessSetParameters),
      KVN_INTERFACE(KVNTessSetUVCount),
      KVN_INTERFACE(KVNTessSetVertexCount),
      KVN_INTERFACE(KVNTessTerminate),
      KVN_INTERFACE(KVNTessWireAbort),
      KVN_INTERFACE(KVNTessWireInitialize),
      KVN_INTERFACE(KVNTessWireInsertSegment),
      KVN_INTERFACE(KVNTessWireInsertVertex),
      KVN_INTERFACE(KVNTessWireTerminate),
      KVN_INTERFACE(SetColorPerVertexOnFace),
  };
  // The span takes its length from the array's type, so a row can be added or removed with no
  // count to adjust.
  return rows;
}
