// What the interface answers about curves of any kind.
#include <kvnlibs/curve.h>

#include <algorithm>

#include "geometry/curve_data.h"
#include "kernel/geometry/curve_query.h"
#include "kernel/geometry/surface_curve.h"
#include "kernel/geometry/surface_query.h"
#include "kernel/topology/topology.h"

using namespace kvn;
using kernel::Curve;
using kernel::Vec3;

namespace kvn {
namespace {

// --- evaluation

void PutVector(Vec3 v, KVNVector3dData& data) {
  // The host must have set the size member of each vector. A wrong one ends the call, and vectors
  // written before it keep their new values.
  Require(SizesMatch(data), KVN_INVALID_DATA_STRUCT_SIZE);
  data.m_dX = v.x, data.m_dY = v.y, data.m_dZ = v.z;
}

// The array must hold derivatives + 1 vectors: the point, then the derivatives in rising order.
// With 2 derivatives, results[0] to results[2] are written. The point is returned as well, for
// callers that go on from it.
Vec3 Evaluate(KVNEntityHandle curve, double parameter, uint32_t derivatives, KVNVector3dData* results) {
  // There is room for the point and three derivatives; a higher order would write past the end of
  // vectors.
  Require(derivatives <= 3, KVN_ERROR);
  const Curve& evaluated = Need<Curve>(curve);
  Require(results, KVN_INVALID_DATA_STRUCT_NULL);
  Vec3 vectors[4];
  evaluated.Evaluate(parameter, static_cast<int>(derivatives), vectors);
  for (uint32_t i = 0; i <= derivatives; ++i) PutVector(vectors[i], results[i]);
  return vectors[0];
}

// --- recognition

kernel::AnalyticCurves Admitted(const int32_t* kinds, uint32_t count) {
  // Without a list the defaults of AnalyticCurves hold, whatever count says. A list admits just
  // the kinds found in it, so an empty one admits neither circles nor lines.
  if (!kinds) return {};
  const auto has = [&](int32_t kind) { return std::find(kinds, kinds + count, kind) != kinds + count; };
  return {.circle = has(kKVNTypeCrvCircle), .line = has(kKVNTypeCrvLine)};
}

// Finding nothing leaves both outputs as they were, so callers must clear them first. The kind is
// read before Release empties the reference and passes it on to the host. Anything but a circle is
// reported as a line, these being the two kinds that Admitted can name.
void Deliver(kernel::Ref<Curve> found, KVNEntityHandle* result, int32_t* kind) {
  if (!found) return;
  *kind = kernel::Is<kernel::CurveCircle>(found.get()) ? kKVNAnalyticCircle : kKVNAnalyticLine;
  *result = HandleOf(found.Release());
}

// A curve that is a circle or a line already gives only its kind: no new curve is made, result
// stays as it was, and the admitted kinds aren't consulted.
void Simplify(const Curve& curve, double tolerance, kernel::AnalyticCurves admitted, KVNEntityHandle* result,
              int32_t* kind) {
  if (kernel::Is<kernel::CurveCircle>(&curve)) *kind = kKVNAnalyticAlreadyCircle;
  else if (kernel::Is<kernel::CurveLine>(&curve)) *kind = kKVNAnalyticAlreadyLine;
  else Deliver(RecognizeAnalytic(curve, tolerance, admitted), result, kind);
}

// Null when the co-edge has no curve in the parameters of its face.
kernel::Ref<Curve> CurveOnFace(const kernel::CoEdge* coedge) {
  // A co-edge may lack a loop, a face, a surface or a UV curve; each of these gaps gives null
  // instead of an error, and the caller decides what that means.
  const kernel::Loop* const loop = coedge ? coedge->loop() : nullptr;
  const kernel::Face* const face = loop ? loop->face() : nullptr;
  if (!face || !face->surface() || !coedge->uv_curve()) return {};
  auto curve = kernel::Make<kernel::CurveOnSurface>(coedge->uv_curve(), face->surface());
  const kernel::Interval interval = curve->interval();
  // When the co-edge runs against its UV curve, the parameter is mirrored within the same
  // interval: t becomes min + max - t. With an interval of 2 to 5 the sum is 7, so 2 maps to 5 and
  // 5 to 2.
  if (coedge->sense() != coedge->uv_sense()) curve->SetParameterization({-1, interval.min + interval.max}, interval);
  return curve;
}

// An edge that is known by its two UV curves only should stay near both.
kernel::Ref<Curve> RecognizeShared(const Curve& own, const Curve* neighbour, double tolerance,
                                   kernel::AnalyticCurves admitted) {
  // The neighbour narrows the search but mustn't prevent it: if the geometry fails with it, the
  // search is repeated with the own curve alone. Without a neighbour a repeat would fail alike, so
  // the error goes on. An empty result isn't an error and isn't tried again.
  try {
    return RecognizeAnalytic(own, tolerance, admitted, neighbour);
  } catch (const kernel::GeometryError&) {
    if (!neighbour) throw;
    return RecognizeAnalytic(own, tolerance, admitted);
  }
}

}  // namespace
}  // namespace kvn

KVNResultCode KVNEntityIsCurve(KVNEntityHandle entity, uint8_t* isCurve) {
  return RunGuarded([&] {
    // The output is cleared before the entity is looked up, so it reads 0 when the lookup fails as
    // well.
    Require(isCurve, KVN_INVALID_OUTPUT_NULL);
    *isCurve = 0;
    *isCurve = kernel::Is<Curve>(&Need<kernel::Object>(entity, KVN_INVALID_ENTITY_TYPE));
  });
}

KVNResultCode KVNCrvGetInterval(KVNEntityHandle curve, KVNIntervalData* interval) {
  return Enter([&] {
    CheckData(interval);
    // A null curve is no error here: once the structure has passed its check, the call ends
    // without an interval.
    if (curve) *interval = ToHost(Need<Curve>(curve).interval());
  });
}

KVNResultCode KVNCrvIsPeriodic(KVNEntityHandle curve, uint8_t* isPeriodic) {
  return Enter([&] {
    // The curve is looked up even when no output is wanted, so a wrong handle is reported in
    // either case.
    const bool periodic = Need<Curve>(curve).IsPeriodic();
    if (isPeriodic) *isPeriodic = periodic;
  });
}

KVNResultCode KVNCrvBaseGetAsNurbs(KVNEntityHandle curve, double tolerance, uint8_t keepParameterization,
                                   KVNCrvNurbsData* data) {
  return Enter([&] {
    CheckData(data);
    const Curve& source = Need<Curve>(curve, KVN_CRV_NURBS_CANNOT_ACCESS_INTERNAL);
    Reset(*data);
    try {
      // The converted curve lives until the end of this block. That is long enough, because
      // KVNCrvNurbsGet copies its arrays into data, which owns the copies.
      const auto nurbs = ToNurbs(source, tolerance, keepParameterization);
      return KVNCrvNurbsGet(HandleOf(nurbs), data);
    } catch (const kernel::GeometryError&) {
      // Only a failed conversion gets this code. What KVNCrvNurbsGet returns is passed on as it
      // is.
      return KVN_CRV_NURBS_CANNOT_ACCESS_APPROX;
    }
  });
}

KVNResultCode KVNCrvEvaluate(KVNEntityHandle curve, double parameter, uint32_t derivativeCount,
                             KVNVector3dData* results) {
  return Enter([&] { Evaluate(curve, parameter, derivativeCount, results); });
}

KVNResultCode KVNCrvEvaluatePointAndNormal(KVNEntityHandle curve, double parameter, uint32_t surfaceCount,
                                           const KVNEntityHandle* surfaces, uint32_t derivativeCount,
                                           KVNVector3dData* results, KVNVector3dData* normals) {
  return Enter([&] {
    // The curve comes first, so its results are already written when the arrays of surfaces or
    // normals are refused.
    const Vec3 point = Evaluate(curve, parameter, derivativeCount, results);
    const auto given = ArrayOf(surfaces, surfaceCount, KVN_INVALID_DATA_STRUCT_NULL);
    const auto wanted = ArrayOf(normals, surfaceCount, KVN_INVALID_DATA_STRUCT_NULL);
    for (uint32_t i = 0; i < surfaceCount; ++i) {
      // This check stands outside the inner guard, whose result is dropped: inside it, a wrong
      // size would go unnoticed instead of ending the call.
      Require(SizesMatch(wanted[i]), KVN_INVALID_DATA_STRUCT_SIZE);
      // A surface without a normal there leaves its vector as it was.
      RunGuarded([&] {
        // The point is projected to find its parameters on the surface, and the first solution
        // decides where the normal is taken.
        const auto& surface = Need<kernel::Surface>(given[i]);
        PutVector(surface.Normal(Project(surface, point)[0].uv), normals[i]);
      });
    }
  });
}

KVNResultCode KVNCrvProjectPoint(KVNEntityHandle curve, const KVNVector3dData* point, uint32_t* solutionCount,
                                 double** parameters, double** distances) {
  return Enter([&] {
    // A null curve asks to free the arrays of an earlier call. The host's pointers are nulled, so
    // a second such call finds nothing left; the count isn't touched.
    if (!curve) {
      for (double** array : {parameters, distances})
        if (array) FreeAllocated(std::exchange(*array, nullptr));
      return;
    }
    const Curve& target = Need<Curve>(curve);
    Require(point && solutionCount && parameters, KVN_ERROR);
    const std::vector<kernel::CurvePoint> found = Project(target, FromHost(*point));
    // Copies one member of each solution into an array of its own. Both arrays keep the order of
    // found, so equal indices belong to the same solution.
    const auto copy = [&](double kernel::CurvePoint::*value) {
      double* const array = AllocateArray<double>(found.size());
      std::transform(found.begin(), found.end(), array, [&](const auto& each) { return each.*value; });
      return array;
    };
    if (distances) *distances = copy(&kernel::CurvePoint::distance);
    *parameters = copy(&kernel::CurvePoint::parameter);
    *solutionCount = static_cast<uint32_t>(found.size());
  });
}

KVNResultCode KVNCrvLocalProjectPoint(KVNEntityHandle curve, const KVNVector3dData* point, double startParameter,
                                      uint8_t* found, double* parameter, double* distance) {
  return Enter([&] {
    const Curve& target = Need<Curve>(curve);
    Require(point && found && parameter, KVN_INVALID_ENTITY_NULL);
    const kernel::Interval interval = target.interval();
    // Both ends are allowed, and nothing is wrapped around, not even on a periodic curve: with an
    // interval of 0 to 1, a start of 1.5 is refused. So is NaN, which fails both comparisons.
    Require(startParameter >= interval.min && startParameter <= interval.max, KVN_CRV_INVALID_PARAMETER);
    const kernel::CurvePoint nearest = ProjectFrom(target, FromHost(*point), startParameter);
    *found = 1;
    *parameter = nearest.parameter;
    if (distance) *distance = nearest.distance;
  });
}

KVNResultCode KVNCurveLength(KVNEntityHandle curve, const KVNIntervalData* interval, double* length) {
  return Enter([&] {
    // A null interval means the whole curve, so a size is checked only when there is a structure
    // to check.
    Require(!interval || SizesMatch(*interval), KVN_INVALID_DATA_STRUCT_SIZE);
    const Curve& measured = Need<Curve>(curve);
    Require(length, KVN_INVALID_OUTPUT_NULL);
    *length = Length(measured, interval ? FromHost(*interval) : measured.interval());
  });
}

KVNResultCode KVNTrianglePointDistance(const KVNVector3dData* point, const KVNVector3dData* trianglePoints,
                                       double* distance) {
  return RunGuarded([&] {
    Require(point && trianglePoints && distance, KVN_INVALID_OUTPUT_NULL);
    Require(SizesMatch(*point), KVN_INVALID_DATA_STRUCT_SIZE);
    // All three corners are checked before anything is calculated, so the distance is written only
    // for complete input.
    for (int i = 0; i < 3; ++i) Require(SizesMatch(trianglePoints[i]), KVN_INVALID_DATA_STRUCT_SIZE);
    *distance = kernel::DistanceToTriangle(FromHost(*point), FromHost(trianglePoints[0]), FromHost(trianglePoints[1]),
                                           FromHost(trianglePoints[2]));
  });
}

KVNResultCode KVNSimplifyCurveWithAnalytics(KVNEntityHandle curve, double tolerance, uint32_t kindCount,
                                            const int32_t* kinds, KVNEntityHandle* result, int32_t* resultKind) {
  return Enter([&] {
    Require(curve && result && resultKind, KVN_ERROR);
    *result = nullptr;
    *resultKind = kKVNAnalyticNone;
    // The outputs were cleared above because nothing writes them when no circle or line is
    // recognized; that case still counts as success.
    Simplify(Need<Curve>(curve), tolerance, Admitted(kinds, kindCount), result, resultKind);
  });
}

KVNResultCode KVNGetCurveAsAnalytic(KVNEntityHandle curve, double tolerance, KVNEntityHandle* result,
                                    int32_t* resultKind) {
  // A null list leaves the choice of kinds to the defaults in Admitted.
  return KVNSimplifyCurveWithAnalytics(curve, tolerance, 0, nullptr, result, resultKind);
}

KVNResultCode KVNSimplifyCurveWithAnalyticsFromCoEdge(KVNEntityHandle coEdge, double tolerance, uint32_t kindCount,
                                                      const int32_t* kinds, KVNEntityHandle* result,
                                                      int32_t* resultKind) {
  if (!coEdge || !result || !resultKind) return KVN_ERROR;
  *result = nullptr;
  *resultKind = kKVNAnalyticNone;
  return Enter([&] {
    const auto& coedge = Need<kernel::CoEdge>(coEdge);
    const kernel::AnalyticCurves admitted = Admitted(kinds, kindCount);
    // The curve of the edge takes precedence. The UV curves on the faces serve only when the edge
    // is missing or has no curve.
    if (coedge.edge() && coedge.edge()->curve())
      return Simplify(*coedge.edge()->curve(), tolerance, admitted, result, resultKind);
    const kernel::Ref<Curve> own = CurveOnFace(&coedge);
    Require(bool(own), KVN_ERROR);
    // The neighbour's curve is a temporary that lives until this whole statement ends, so the bare
    // pointer stays valid during the recognition. It is null when the neighbour is missing or has
    // no UV curve.
    Deliver(RecognizeShared(*own, CurveOnFace(coedge.neighbour()).get(), tolerance, admitted), result, resultKind);
  });
}

KVNResultCode KVNGetCurveAsAnalyticFromCoEdge(KVNEntityHandle coEdge, double tolerance, KVNEntityHandle* result,
                                              int32_t* resultKind) {
  return KVNSimplifyCurveWithAnalyticsFromCoEdge(coEdge, tolerance, 0, nullptr, result, resultKind);
}
