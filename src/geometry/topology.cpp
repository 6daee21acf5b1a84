// Topology in structures: the Get, Create and Set functions.
#include <kvnlibs/topology.h>

#include "base/report.h"
#include "frame/fields.h"
#include "kernel/geometry/curve.h"
#include "kernel/geometry/ends.h"
#include "kernel/geometry/surface.h"
#include "kernel/topology/topology.h"

namespace kvn {

template <>
inline constexpr std::tuple kAllocated<KVNTopoBrepDataData>{&KVNTopoBrepDataData::m_ppConnexes};
template <>
inline constexpr std::tuple kAllocated<KVNTopoConnexData>{&KVNTopoConnexData::m_ppShells};
template <>
inline constexpr std::tuple kAllocated<KVNTopoShellData>{&KVNTopoShellData::m_ppFaces,
                                                         &KVNTopoShellData::m_pucOrientations};
template <>
inline constexpr std::tuple kAllocated<KVNTopoFaceData>{&KVNTopoFaceData::m_ppLoops};
template <>
inline constexpr std::tuple kAllocated<KVNTopoLoopData>{&KVNTopoLoopData::m_ppCoEdges};
template <>
inline constexpr std::tuple kAllocated<KVNTopoMultipleVertexData>{&KVNTopoMultipleVertexData::m_pPoints};

}  // namespace kvn

using namespace kvn;
using namespace kvn::kernel;

namespace {

constexpr uint8_t kLastSense = static_cast<uint8_t>(Sense::Unknown);

// The interval that trims the curve, if any; one that the curve doesn't reach is refused.
Interval TrimOf(uint8_t has_interval, const KVNIntervalData& data, const Curve* curve) {
  if (!has_interval) return kUntrimmed;
  const Interval interval = FromHost(data);
  Require(std::isfinite(interval.min) && std::isfinite(interval.max) && !interval.IsEmpty(), KVN_EDGE_BAD_INTERVAL);
  if (!curve) return interval;
  if (const double period = curve->Period(); period > 0)
    Require(interval.Length() <= period * (1 + 1e-9), KVN_EDGE_BAD_INTERVAL);
  const Interval range = curve->DefinedRange();
  const double slack = (std::abs(interval.min) + std::abs(interval.max) + 1) * 1e-12;
  Require(!HasStart(range) || interval.min >= range.min - slack, KVN_EDGE_BAD_INTERVAL);
  Require(!HasEnd(range) || interval.max <= range.max + slack, KVN_EDGE_BAD_INTERVAL);
  return interval;
}

}  // namespace

// --- bodies

KVNResultCode KVNTopoBodyGet(KVNEntityHandle body, KVNTopoBodyData* data) {
  return Get<Body>(body, data, [](const Body& body, auto& data) { data.m_pContext = HandleOf(body.context); });
}

KVNResultCode KVNTopoBodySet(KVNEntityHandle body, const KVNTopoBodyData* data) {
  return Enter([&] {
    Body& target = Need<Body>(body);
    CheckData(data);
    if (auto* context = NeedOrNull<TopologyContext>(data->m_pContext)) target.context = context;
  });
}

KVNResultCode KVNTopoContextGet(KVNEntityHandle context, KVNTopoContextData* data) {
  return Get<TopologyContext>(context, data, [](const TopologyContext& context, auto& data) {
    data.m_ucBehaviour = context.behaviour;
    data.m_dPrecision = context.precision;
    data.m_dTolerance = context.tolerance;
    data.m_bHasSizeLimit = context.size_limit != 100 * context.precision;
    data.m_dSizeLimit = context.size_limit;
    data.m_bHasScale = context.scale != 1;
    data.m_dScale = context.scale;
  });
}

KVNResultCode KVNTopoContextCreate(const KVNTopoContextData* data, KVNEntityHandle* context) {
  return Create(data, context, [](const auto& data) {
    auto context = Make<TopologyContext>();
    context->behaviour = data.m_ucBehaviour;
    context->precision = data.m_dPrecision;
    context->tolerance = data.m_dTolerance;
    context->size_limit = data.m_bHasSizeLimit ? data.m_dSizeLimit : 100 * data.m_dPrecision;
    context->scale = data.m_bHasScale ? data.m_dScale : 1;
    return context;
  });
}

KVNResultCode KVNTopoSingleWireBodyGet(KVNEntityHandle body, KVNTopoSingleWireBodyData* data) {
  return Get<SingleWireBody>(
      body, data, [](const SingleWireBody& body, auto& data) { data.m_pWireEdge = HandleOf(body.wire_edge); });
}

KVNResultCode KVNTopoSingleWireBodyCreate(const KVNTopoSingleWireBodyData* data, KVNEntityHandle* body) {
  return Create(data, body, [](const auto& data) {
    auto& wire_edge = Need<WireEdge>(data.m_pWireEdge, KVN_SINGLEWIREBODY_INCONSISTENT_DATA);
    auto body = Make<SingleWireBody>();
    body->wire_edge = &wire_edge;
    return body;
  });
}

KVNResultCode KVNTopoWireEdgeGet(KVNEntityHandle wire_edge, KVNTopoWireEdgeData* data) {
  return Get<WireEdge>(wire_edge, data, [](const WireEdge& wire_edge, auto& data) {
    data.m_pCurve = HandleOf(wire_edge.curve());
    data.m_bHasInterval = !wire_edge.interval().IsEmpty();
    data.m_sInterval = ToHost(wire_edge.interval());
  });
}

KVNResultCode KVNTopoWireEdgeCreate(const KVNTopoWireEdgeData* data, KVNEntityHandle* wire_edge) {
  return Create(data, wire_edge, [](const auto& data) {
    auto& curve = Need<Curve>(data.m_pCurve, KVN_EDGE_INCONSISTENT_DATA, KVN_EDGE_BAD_3DCURVE);
    return Make<WireEdge>(&curve, TrimOf(data.m_bHasInterval, data.m_sInterval, &curve));
  });
}

KVNResultCode KVNTopoBrepDataGet(KVNEntityHandle brep_data, KVNTopoBrepDataData* data) {
  return Get<BrepData>(brep_data, data, [](const BrepData& body, auto& data) {
    CopyHandles(body.connexes(), data.m_ppConnexes, data.m_uiConnexSize);
    try {
      if (const auto box = body.UnscaledBox()) data.m_sBoundingBox = ToHost(*box);
    } catch (const GeometryError& error) {  // the topology can be read without
      Report(Severity::Warning, std::string("A body without bounding box: ") + error.what());
    }
  });
}

KVNResultCode KVNTopoBrepDataCreate(const KVNTopoBrepDataData* data, KVNEntityHandle* brep_data) {
  return Create(data, brep_data, [](const auto& data) {
    Require(data.m_ppConnexes || data.m_uiConnexSize == 0, KVN_BREPDATA_INCONSISTENT_DATA);
    const auto connexes = ObjectsOf<Connex>(data.m_ppConnexes, data.m_uiConnexSize);
    auto body = Make<BrepData>();
    for (Connex* connex : connexes) body->Add(connex);
    if (const Box box = FromHost(data.m_sBoundingBox); box != Box{{}, {}}) body->SetBoundingBox(box);
    return body;
  });
}

KVNResultCode KVNTopoConnexGet(KVNEntityHandle connex, KVNTopoConnexData* data) {
  return Get<Connex>(connex, data, [](const Connex& connex, auto& data) {
    CopyHandles(connex.shells, data.m_ppShells, data.m_uiShellSize);
  });
}

KVNResultCode KVNTopoConnexCreate(const KVNTopoConnexData* data, KVNEntityHandle* connex) {
  return Create(data, connex, [](const auto& data) {
    Require(data.m_uiShellSize && data.m_ppShells, KVN_CONNEX_INCONSISTENT_DATA);
    const auto shells = ObjectsOf<Shell>(data.m_ppShells, data.m_uiShellSize);
    auto connex = Make<Connex>();
    connex->shells.assign(shells.begin(), shells.end());
    return connex;
  });
}

KVNResultCode KVNTopoShellGet(KVNEntityHandle shell, KVNTopoShellData* data) {
  return Get<Shell>(shell, data, [](const Shell& shell, auto& data) {
    data.m_bShellFlag = shell.closed;
    CopyHandles(shell.faces(), data.m_ppFaces, data.m_uiFaceSize);
    CopyArray(shell.senses(), data.m_pucOrientations, data.m_uiFaceSize);
  });
}

KVNResultCode KVNTopoShellCreate(const KVNTopoShellData* data, KVNEntityHandle* shell) {
  return Create(data, shell, [](const auto& data) {
    Require(data.m_ppFaces && data.m_pucOrientations, KVN_SHELL_INCONSISTENT_DATA);
    for (uint8_t sense : ArrayOf(data.m_pucOrientations, data.m_uiFaceSize))
      Require(sense <= kLastSense, KVN_SHELL_BAD_ORIENTATION_DATA);
    const auto faces =
        ObjectsOf<Face>(data.m_ppFaces, data.m_uiFaceSize, KVN_SHELL_CANNOT_CREATE, KVN_SHELL_CANNOT_CREATE);
    auto shell = Make<Shell>();
    for (size_t i = 0; i < faces.size(); ++i) shell->Add(faces[i], static_cast<Sense>(data.m_pucOrientations[i]));
    shell->closed = data.m_bShellFlag;
    return shell;
  });
}

// --- faces

KVNResultCode KVNTopoFaceGet(KVNEntityHandle face, KVNTopoFaceData* data) {
  return Get<Face>(face, data, [](const Face& face, auto& data) {
    data.m_pSurface = HandleOf(face.surface());
    data.m_bHasDomain = !face.domain().IsEmpty();
    data.m_sDomain = ToHost(face.domain());
    CopyHandles(face.loops(), data.m_ppLoops, data.m_uiLoopSize);
    data.m_uiOuterLoopIndex = face.outer_loop;
    data.m_dTolerance = face.tolerance;
  });
}

KVNResultCode KVNTopoFaceCreate(const KVNTopoFaceData* data, KVNEntityHandle* face) {
  return Create(data, face, [](const auto& data) {
    auto& surface = Need<Surface>(data.m_pSurface, KVN_FACE_INCONSISTENT_DATA);
    Require(data.m_bHasDomain || !surface.domain().IsEmpty(), KVN_FACE_INCONSISTENT_DOMAIN);
    Require(data.m_ppLoops || data.m_uiLoopSize == 0, KVN_FACE_INCONSISTENT_DATA);
    const auto loops = ObjectsOf<Loop>(data.m_ppLoops, data.m_uiLoopSize);
    auto face = Make<Face>(&surface, data.m_bHasDomain ? FromHost(data.m_sDomain) : Domain{kUntrimmed, kUntrimmed});
    face->tolerance = data.m_dTolerance;
    for (Loop* loop : loops) face->Add(loop);
    if (data.m_uiOuterLoopIndex < loops.size()) face->outer_loop = data.m_uiOuterLoopIndex;
    if (data.m_uiOuterLoopIndex == loops.size()) face->outer_loop = face->FindOuterLoop();
    return face;
  });
}

KVNResultCode KVNTopoFaceSetSurface(KVNEntityHandle face, KVNEntityHandle surface) {
  return Enter([&] {
    Face& target = Need<Face>(face);
    target.SetSurface(&Need<Surface>(surface));
  });
}

KVNResultCode KVNTopoLoopGet(KVNEntityHandle loop, KVNTopoLoopData* data) {
  return Get<Loop>(loop, data, [](const Loop& loop, auto& data) {
    data.m_ucOrientation = static_cast<uint8_t>(loop.sense());
    CopyHandles(loop.coedges(), data.m_ppCoEdges, data.m_uiCoEdgeSize);
  });
}

KVNResultCode KVNTopoLoopCreate(const KVNTopoLoopData* data, KVNEntityHandle* loop) {
  return Create(data, loop, [](const auto& data) {
    Require(data.m_uiCoEdgeSize && data.m_ppCoEdges, KVN_LOOP_INCONSISTENT_DATA);
    Require(data.m_ucOrientation <= kLastSense, KVN_LOOP_BAD_ORIENTATION_DATA);
    const auto coedges = ObjectsOf<CoEdge>(data.m_ppCoEdges, data.m_uiCoEdgeSize);
    auto loop = Make<Loop>(static_cast<Sense>(data.m_ucOrientation));
    for (CoEdge* coedge : coedges) loop->Add(coedge);
    return loop;
  });
}

// --- edges and vertices

KVNResultCode KVNTopoCoEdgeGet(KVNEntityHandle coedge, KVNTopoCoEdgeData* data) {
  return Get<CoEdge>(coedge, data, [](const CoEdge& coedge, auto& data) {
    data.m_ucOrientation = static_cast<uint8_t>(coedge.sense());
    data.m_ucUVOrientation = static_cast<uint8_t>(coedge.uv_sense());
    data.m_pEdge = HandleOf(coedge.edge());
    data.m_pUVCurve = HandleOf(coedge.uv_curve());
    data.m_pNeighbour = HandleOf(coedge.neighbour());
  });
}

KVNResultCode KVNTopoCoEdgeCreate(const KVNTopoCoEdgeData* data, KVNEntityHandle* coedge) {
  return Create(data, coedge, [](const auto& data) {
    Require(data.m_ucOrientation <= kLastSense && data.m_ucUVOrientation <= kLastSense,
            KVN_COEDGE_BAD_ORIENTATION_DATA);
    auto& edge = Need<Edge>(data.m_pEdge, KVN_COEDGE_INCONSISTENT_DATA);
    auto* const uv_curve = NeedOrNull<Curve>(data.m_pUVCurve);
    auto* const neighbour = NeedOrNull<CoEdge>(data.m_pNeighbour);
    auto coedge =
        Make<CoEdge>(&edge, static_cast<Sense>(data.m_ucOrientation), static_cast<Sense>(data.m_ucUVOrientation));
    coedge->SetNeighbour(neighbour);
    coedge->SetUvCurve(uv_curve);
    return coedge;
  });
}

KVNResultCode KVNTopoCoEdgeSetNeighbour(KVNEntityHandle coedge, KVNEntityHandle neighbour) {
  return Enter([&] {
    CoEdge& target = Need<CoEdge>(coedge);
    target.SetNeighbour(NeedOrNull<CoEdge>(neighbour));
  });
}

KVNResultCode KVNTopoCoEdgeSetUVCurve(KVNEntityHandle coedge, KVNEntityHandle uv_curve) {
  return Enter([&] {
    CoEdge& target = Need<CoEdge>(coedge);
    target.SetUvCurve(NeedOrNull<Curve>(uv_curve));
  });
}

KVNResultCode KVNTopoEdgeGet(KVNEntityHandle edge, KVNTopoEdgeData* data) {
  return Get<Edge>(edge, data, [](const Edge& edge, auto& data) {
    data.m_pStartVertex = HandleOf(edge.start());
    data.m_pEndVertex = HandleOf(edge.end());
    data.m_pCurve = HandleOf(edge.curve());
    data.m_bHasInterval = !edge.interval().IsEmpty();
    data.m_sInterval = ToHost(edge.interval());
    data.m_dTolerance = edge.tolerance;
  });
}

KVNResultCode KVNTopoEdgeCreate(const KVNTopoEdgeData* data, KVNEntityHandle* edge) {
  return Create(data, edge, [](const auto& data) {
    auto* const curve = NeedOrNull<Curve>(data.m_pCurve, KVN_EDGE_BAD_3DCURVE);
    const Interval interval = TrimOf(data.m_bHasInterval, data.m_sInterval, curve);
    auto* const start = NeedOrNull<Vertex>(data.m_pStartVertex);
    auto* const end = NeedOrNull<Vertex>(data.m_pEndVertex);
    auto edge = Make<Edge>(curve, interval, start, end);
    edge->tolerance = data.m_dTolerance;
    return edge;
  });
}

KVNResultCode KVNTopoEdgeSetCurve(KVNEntityHandle edge, KVNEntityHandle curve) {
  return Enter([&] {
    Edge& target = Need<Edge>(edge);
    target.SetCurve(NeedOrNull<Curve>(curve));
  });
}

static constexpr Record kUniqueVertex{Value{&KVNTopoUniqueVertexData::m_dTolerance, &UniqueVertex::tolerance},
                                      Geometry{&KVNTopoUniqueVertexData::m_sPoint, &UniqueVertex::point}};

KVNResultCode KVNTopoUniqueVertexGet(KVNEntityHandle vertex, KVNTopoUniqueVertexData* data) {
  return Get<UniqueVertex>(vertex, data, kUniqueVertex);
}
KVNResultCode KVNTopoUniqueVertexCreate(const KVNTopoUniqueVertexData* data, KVNEntityHandle* vertex) {
  return Create(data, vertex, kUniqueVertex.Builds<UniqueVertex>());
}

KVNResultCode KVNTopoMultipleVertexGet(KVNEntityHandle vertex, KVNTopoMultipleVertexData* data) {
  return Get<MultipleVertex>(vertex, data, [](const MultipleVertex& vertex, auto& data) {
    CopyArray(vertex.points, data.m_pPoints, data.m_uiPointSize, [](Vec3 point) { return ToHost(point); });
  });
}

KVNResultCode KVNTopoMultipleVertexCreate(const KVNTopoMultipleVertexData* data, KVNEntityHandle* vertex) {
  return Create(data, vertex, [](const auto& data) {
    Require(data.m_uiPointSize && data.m_pPoints, KVN_TOPO_MULTIPLEVERTEX_INCONSISTENT_DATA);
    auto vertex = Make<MultipleVertex>();
    for (const KVNVector3dData& point : ArrayOf(data.m_pPoints, data.m_uiPointSize))
      vertex->points.push_back(FromHost(point));
    return vertex;
  });
}
