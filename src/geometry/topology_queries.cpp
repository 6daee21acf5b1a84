// Lists of a body's items, who holds an item, and curves for edges that have none.
#include <kvnlibs/topology.h>

#include <algorithm>

#include "frame/convert.h"
#include "kernel/geometry/curve.h"
#include "kernel/geometry/surface.h"
#include "kernel/topology/lifted_curve.h"

using namespace kvn;
using namespace kvn::kernel;

namespace {

// Without a body, what an earlier call allocated is released.
template <class List>
KVNResultCode GetList(KVNEntityHandle brep_data, uint32_t* count, KVNEntityHandle** array, List&& list) {
  return Enter([&] {
    if (!brep_data) {
      if (array) FreeAllocated(std::exchange(*array, nullptr));
      return;
    }
    const BrepData& body = Need<BrepData>(brep_data);
    Require(count && array, KVN_INVALID_DATA_STRUCT_NULL);
    *array = nullptr;
    *count = 0;
    CopyHandles(list(body), *array, *count);
  });
}

std::vector<Surface*> SurfacesOf(const BrepData& body, const Edge& edge) {
  std::vector<Surface*> surfaces;
  for (const CoEdge* coedge : body.CoEdgesOf(edge)) {
    const Loop* const loop = coedge->loop();
    const Face* const face = loop ? loop->face() : nullptr;
    if (!face) continue;
    Surface* const surface = face->surface();
    if (std::ranges::find(surfaces, surface) == surfaces.end()) surfaces.push_back(surface);
  }
  return surfaces;
}

}  // namespace

KVNResultCode KVNTopoBrepDataGetFaces(KVNEntityHandle brep_data, uint32_t* count, KVNEntityHandle** faces) {
  return GetList(brep_data, count, faces, [](const BrepData& body) { return body.Faces(); });
}

KVNResultCode KVNTopoBrepDataGetEdges(KVNEntityHandle brep_data, uint32_t* count, KVNEntityHandle** edges) {
  return GetList(brep_data, count, edges, [](const BrepData& body) { return body.Edges(); });
}

KVNResultCode KVNTopoEdgeGetCoEdges(KVNEntityHandle brep_data, KVNEntityHandle edge, uint32_t* count,
                                    KVNEntityHandle** coedges) {
  return GetList(brep_data, count, coedges, [&](const BrepData& body) { return body.CoEdgesOf(Need<Edge>(edge)); });
}

KVNResultCode KVNTopoEdgeGetSurfaces(KVNEntityHandle brep_data, KVNEntityHandle edge, uint32_t* count,
                                     KVNEntityHandle** surfaces) {
  return GetList(brep_data, count, surfaces, [&](const BrepData& body) { return SurfacesOf(body, Need<Edge>(edge)); });
}

KVNResultCode KVNTopoFaceGetShell(KVNEntityHandle brep_data, KVNEntityHandle face, KVNEntityHandle* shell) {
  return Enter([&] {
    Require(shell, KVN_ERROR);
    const BrepData& body = Need<BrepData>(brep_data, KVN_ERROR);
    Shell* const owner = body.ShellOf(Need<Face>(face, KVN_ERROR)).shell;
    Require(owner, KVN_ERROR);
    *shell = HandleOf(owner);
  });
}

KVNResultCode KVNTopoFaceGetShellAndOrientation(KVNEntityHandle brep_data, KVNEntityHandle face, KVNEntityHandle* shell,
                                                uint8_t* orientation) {
  return Enter([&] {
    Require(shell && orientation, KVN_ERROR);
    const BrepData& body = Need<BrepData>(brep_data, KVN_ERROR);
    const auto [owner, index] = body.ShellOf(Need<Face>(face, KVN_ERROR));
    Require(owner, KVN_ERROR);
    *shell = HandleOf(owner);
    *orientation = static_cast<uint8_t>(owner->senses()[index]);
  });
}

KVNResultCode KVNTopoLoopGetFace(KVNEntityHandle brep_data, KVNEntityHandle loop, KVNEntityHandle* face) {
  return Enter([&] {
    Require(face, KVN_ERROR);
    const BrepData& body = Need<BrepData>(brep_data, KVN_ERROR);
    Face* const owner = body.FaceOf(Need<Loop>(loop));
    Require(owner, KVN_ERROR);
    *face = HandleOf(owner);
  });
}

KVNResultCode KVNTopoCoedgeGetLoop(KVNEntityHandle coedge, KVNEntityHandle* loop) {
  return Enter([&] {
    const CoEdge& item = Need<CoEdge>(coedge);
    Require(loop, KVN_ERROR);
    *loop = HandleOf(item.loop());
  });
}

KVNResultCode KVNTopoEdgeGetOrCompute3DCurve(KVNEntityHandle brep_data, KVNEntityHandle edge, KVNEntityHandle* curve) {
  if (curve) *curve = nullptr;
  return Enter([&] {
    const BrepData& body = Need<BrepData>(brep_data);
    const Edge& item = Need<Edge>(edge);
    Require(curve, KVN_ERROR);
    if (item.curve()) {
      *curve = HandleOf(item.curve());
    } else {
      Ref<Curve> lifted = LiftedCurve(body, item);
      Require(lifted.get(), KVN_ERROR);
      *curve = HandleOf(lifted.Release());
    }
  });
}

KVNResultCode KVNTopoFaceLiftCurves(KVNEntityHandle face, double tolerance) {
  return Enter([&] {
    Require(tolerance > 0, KVN_CRV_NURBS_TOO_TINY_TOLERANCE);
    Face& item = Need<Face>(face);
    if (!(item.tolerance > 0)) item.tolerance = tolerance;
    try {
      LiftCurves(item, tolerance);
    } catch (const GeometryError&) {
      return KVN_FACE_CANNOT_LIFT_CRV_INTERNAL3;
    }
    return KVN_SUCCESS;
  });
}
