// What the interface answers about surfaces of any kind.
#include <kvnlibs/surface.h>

#include <algorithm>

#include "geometry/surface_data.h"
#include "kernel/geometry/ends.h"
#include "kernel/geometry/surface_query.h"
#include "kernel/topology/face_recognition.h"
#include "kernel/topology/topology.h"

using namespace kvn;
using kernel::Surface;

namespace kvn {
namespace {

// Within a host's rounding of the surface's own range. What has no end holds everything.
bool Covers(kernel::Interval range, kernel::Interval wanted) {
  // The slack grows with the size of the range, and the added 1 keeps it above zero for a range at
  // the origin. For 0 to 1 it is 2e-12, for 0 to 1000 about 1e-9.
  const double slack = (std::abs(range.min) + std::abs(range.max) + 1) * 1e-12;
  const auto holds = [&](double t) {
    return (t >= range.min - slack || !kernel::HasStart(range)) && (t <= range.max + slack || !kernel::HasEnd(range));
  };
  return holds(wanted.min) && holds(wanted.max);
}

// These structures may come from a host that knows a shorter form.
template <class D>
void CheckSizeAtMost(const D* data) {
  Require(data, KVN_INVALID_DATA_STRUCT_NULL);
  // A smaller size than ours is accepted and a larger one refused. This holds for output
  // structures too, so the host must set the size before the call.
  Require(data->m_usDataSize <= sizeof(D), KVN_INVALID_DATA_STRUCT_SIZE);
}

// --- recognition

kernel::AnalyticSurfaces Admitted(const int32_t* kinds, uint32_t count) {
  // Without a list the count is ignored and the default choice of AnalyticSurfaces applies. That
  // differs from a list with a count of zero, which admits none of the five kinds.
  if (!kinds) return {};
  const auto has = [&](int32_t kind) { return std::find(kinds, kinds + count, kind) != kinds + count; };
  return {.plane = has(kKVNTypeSurfPlane),
          .cylinder = has(kKVNTypeSurfCylinder),
          .sphere = has(kKVNTypeSurfSphere),
          .cone = has(kKVNTypeSurfCone),
          .torus = has(kKVNTypeSurfTorus)};
}

// Simplify uses the result as a condition, so kKVNAnalyticNone has to be zero and the other values
// must not be.
int32_t AnalyticKindOf(const Surface& surface) {
  switch (surface.kind()) {
    case kernel::Kind::SurfacePlane:
      return kKVNAnalyticPlane;
    case kernel::Kind::SurfaceCylinder:
      return kKVNAnalyticCylinder;
    case kernel::Kind::SurfaceSphere:
      return kKVNAnalyticSphere;
    case kernel::Kind::SurfaceCone:
      return kKVNAnalyticCone;
    case kernel::Kind::SurfaceTorus:
      return kKVNAnalyticTorus;
    default:
      return kKVNAnalyticNone;
  }
}

// Finding nothing is no failure.
template <class Recognize>
void Simplify(const Surface& surface, KVNEntityHandle* result, int32_t* kind, Recognize&& recognize) {
  // A surface that is analytic already is not searched or copied. The caller gets the value of its
  // kind plus one and no new surface, since the result keeps the null that PrepareResult wrote.
  if (const int32_t already = AnalyticKindOf(surface)) {
    *kind = already + 1;
    return;
  }
  // Just a GeometryError counts as finding nothing; the outputs then keep what PrepareResult
  // wrote. Other exceptions pass on to the caller's guard.
  try {
    // The kind is read while the reference still holds the surface. Release then gives up that
    // hold without ending it, so the surface outlives this block and the host owns it.
    if (kernel::Ref<Surface> found = recognize()) {
      *kind = AnalyticKindOf(*found);
      *result = HandleOf(found.Release());
    }
  } catch (const kernel::GeometryError&) {
  }
}

void PrepareResult(KVNEntityHandle* result, int32_t* kind) {
  // Both pointers are checked before either is written. The outputs are cleared ahead of the
  // library check, so a host that forgot to initialize still reads a null result.
  Require(result && kind, KVN_INVALID_ENTITY_NULL);
  *result = nullptr;
  *kind = kKVNAnalyticNone;
  Require(IsLibraryInitialized(), KVN_INITIALIZE_NOT_CALLED);
}

}  // namespace
}  // namespace kvn

KVNResultCode KVNEntityIsSurface(KVNEntityHandle entity, uint8_t* isSurface) {
  return RunGuarded([&] {
    // The answer is set to 0 before the handle is looked up, so it is defined even when the handle
    // is refused.
    Require(isSurface, KVN_INVALID_OUTPUT_NULL);
    *isSurface = 0;
    *isSurface = kernel::Is<Surface>(&Need<kernel::Object>(entity, KVN_INVALID_ENTITY_TYPE));
  });
}

KVNResultCode KVNSurfGetDomain(KVNEntityHandle surface, KVNDomainData* domain) {
  return Enter([&] {
    CheckData(domain);
    // A null surface is not an error here: the call succeeds and writes no domain.
    if (surface) *domain = ToHost(Need<Surface>(surface).domain());
  });
}

KVNResultCode KVNSurfIsPeriodic(KVNEntityHandle surface, uint8_t* isUPeriodic, uint8_t* isVPeriodic) {
  return Enter([&] {
    const Surface& asked = Need<Surface>(surface);
    // Either output may be null when the host wants to know about one direction only.
    if (isUPeriodic) *isUPeriodic = asked.IsPeriodic(kernel::Direction::U);
    if (isVPeriodic) *isVPeriodic = asked.IsPeriodic(kernel::Direction::V);
  });
}

KVNResultCode KVNSurfBaseWithDomainGetAsNurbs(KVNEntityHandle surface, const KVNDomainData* domain, double tolerance,
                                              uint8_t keepParameterization, KVNSurfNurbsData* data) {
  return Enter([&] {
    CheckData(data);
    // A null domain stands for the whole surface, which is how KVNSurfBaseGetAsNurbs calls this
    // function.
    if (domain) CheckData(domain);
    const Surface& source = Need<Surface>(surface, KVN_SRF_CANNOT_ACCESS_CANONICAL);
    // The structure is reset after the handle has been accepted, so a wrong surface leaves the
    // host's data as it was.
    Reset(*data);
    const kernel::Domain all = source.domain(), part = domain ? FromHost(*domain) : all;
    // A part that sticks out by rounding alone passes; one that is clearly too large is refused
    // before the costly conversion.
    Require(Covers(all.u, part.u) && Covers(all.v, part.v), KVN_SRF_INVALID_PARAMETERS);
    try {
      // The converted surface lives only in this block. KVNSurfNurbsGet copies its arrays into the
      // structure before the reference lets go, and its result code becomes the result of this
      // call.
      const auto nurbs = ToNurbs(source, part, tolerance, keepParameterization);
      return KVNSurfNurbsGet(HandleOf(nurbs), data);
    } catch (const kernel::GeometryError&) {
      return KVN_SRF_NURBS_CANNOT_ACCESS_APPROX;
    }
  });
}

KVNResultCode KVNSurfBaseGetAsNurbs(KVNEntityHandle surface, double tolerance, uint8_t keepParameterization,
                                    KVNSurfNurbsData* data) {
  return KVNSurfBaseWithDomainGetAsNurbs(surface, nullptr, tolerance, keepParameterization, data);
}

KVNResultCode KVNSurfEvaluate(KVNEntityHandle surface, const KVNVector2dData* uv, uint32_t derivativeCount,
                              KVNVector3dData* results) {
  return RunGuarded([&] {
    // The limit of 3 matches the buffer below: (3 + 1) * (3 + 1) is 16 vectors. Raising one
    // requires raising the other.
    Require(uv && results && derivativeCount <= 3, KVN_ERROR);
    kernel::Vec3 vectors[16];
    Need<Surface>(surface, KVN_ERROR, KVN_ERROR).Evaluate(FromHost(*uv), static_cast<int>(derivativeCount), vectors);
    // Derivatives are counted per direction, so 1 yields 4 vectors and 2 yields 9. The host's
    // array must have room for that many.
    const uint32_t count = (derivativeCount + 1) * (derivativeCount + 1);
    std::transform(vectors, vectors + count, results, [](kernel::Vec3 v) { return ToHost(v); });
  });
}

KVNResultCode KVNSurfEvaluateNormal(KVNEntityHandle surface, const KVNVector2dData* uv, KVNVector3dData* normal) {
  return Enter([&] {
    CheckSizeAtMost(uv);
    CheckSizeAtMost(normal);
    const kernel::Vec3 n = Need<Surface>(surface).Normal(FromHost(*uv));
    // The coordinates are set one at a time, which leaves the size that the host wrote into the
    // structure untouched.
    normal->m_dX = n.x, normal->m_dY = n.y, normal->m_dZ = n.z;
  });
}

KVNResultCode KVNSurfIsDegenerated(KVNEntityHandle surface, const KVNVector2dData* uv, double tolerance,
                                   uint8_t* isDegenerated, uint8_t* hasNormal) {
  return RunGuarded([&] {
    const Surface& asked = Need<Surface>(surface);
    CheckSizeAtMost(uv);
    Require(isDegenerated, KVN_INVALID_ENTITY_NULL);
    const kernel::Degeneracy degeneracy = DegeneracyAt(asked, FromHost(*uv), tolerance);
    *isDegenerated = degeneracy.collapsed;
    // Unlike the first answer, this one is optional.
    if (hasNormal) *hasNormal = degeneracy.has_normal;
  });
}

KVNResultCode KVNSurfIsG1Continuous(KVNEntityHandle surface, const KVNVector2dData* uv, double tolerance,
                                    uint8_t* isContinuousInU, uint8_t* isContinuousInV) {
  return RunGuarded([&] {
    const Surface& asked = Need<Surface>(surface);
    CheckSizeAtMost(uv);
    Require(isContinuousInU && isContinuousInV, KVN_INVALID_ENTITY_NULL);
    // The answer for U waits in a local until V is known, so an exception from either test leaves
    // both outputs unwritten.
    const bool in_u = IsSmoothAt(asked, FromHost(*uv), kernel::Direction::U, tolerance);
    *isContinuousInV = IsSmoothAt(asked, FromHost(*uv), kernel::Direction::V, tolerance);
    *isContinuousInU = in_u;
  });
}

KVNResultCode KVNSurfProjectPoint(KVNEntityHandle surface, const KVNVector3dData* point, uint32_t* solutionCount,
                                  KVNVector2dData** uvs, double** distances) {
  return RunGuarded([&] {
    // A null surface asks for the arrays of an earlier call to be freed. The exchange clears the
    // host's pointer at the same time, so it does not keep pointing at freed memory.
    if (!surface) {
      if (uvs) FreeAllocated(std::exchange(*uvs, nullptr));
      if (distances) FreeAllocated(std::exchange(*distances, nullptr));
      return;
    }
    const Surface& target = Need<Surface>(surface);
    Require(point && solutionCount && uvs, KVN_INVALID_DATA);
    *uvs = nullptr;
    // Old pointers are overwritten, not freed, so a host that reuses its variables must first
    // release them with the null-surface call. Clearing them before the projection keeps stale
    // addresses out of a failed call.
    if (distances) *distances = nullptr;
    const std::vector<kernel::SurfacePoint> found = Project(target, FromHost(*point));
    // Both arrays are copied from the same list in the same order, so entry i of the distances
    // belongs to entry i of the parameters.
    CopyArray(found, *uvs, *solutionCount, [](const kernel::SurfacePoint& p) { return ToHost(p.uv); });
    if (distances)
      CopyArray(found, *distances, *solutionCount, [](const kernel::SurfacePoint& p) { return p.distance; });
  });
}

KVNResultCode KVNSurfLocalProjectPoint(KVNEntityHandle surface, const KVNVector3dData* point,
                                       const KVNVector2dData* startUV, uint8_t* found, KVNVector2dData* uv,
                                       double* distance) {
  return Enter([&] {
    const Surface& target = Need<Surface>(surface);
    Require(point && startUV && found && uv, KVN_INVALID_ENTITY_NULL);
    const kernel::Vec2 start = FromHost(*startUV);
    const auto [u, v] = target.domain();
    // The start must lie inside the domain, ends included. No slack is granted here, unlike in
    // Covers.
    Require(start.x >= u.min && start.x <= u.max && start.y >= v.min && start.y <= v.max, KVN_SRF_INVALID_PARAMETERS);
    const kernel::SurfacePoint nearest = ProjectFrom(target, FromHost(*point), start);
    *found = 1;
    // Set member by member, as in KVNSurfEvaluateNormal, so the host's size field survives.
    uv->m_dX = nearest.uv.x, uv->m_dY = nearest.uv.y;
    if (distance) *distance = nearest.distance;
  });
}

KVNResultCode KVNSimplifySurfaceWithAnalytics(KVNEntityHandle surface, double tolerance, uint32_t kindCount,
                                              const int32_t* kinds, KVNEntityHandle* result, int32_t* resultKind) {
  return RunGuarded([&] {
    // The handle is checked before PrepareResult, so a refused surface leaves the outputs
    // unwritten.
    const Surface& source = Need<Surface>(surface);
    PrepareResult(result, resultKind);
    Simplify(source, result, resultKind,
             [&] { return RecognizeAnalytic(source, tolerance, Admitted(kinds, kindCount)); });
  });
}

KVNResultCode KVNGetSurfaceAsAnalytic(KVNEntityHandle surface, double tolerance, KVNEntityHandle* result,
                                      int32_t* resultKind) {
  // Passing no list leaves the choice of kinds to the default described at Admitted.
  return KVNSimplifySurfaceWithAnalytics(surface, tolerance, 0, nullptr, result, resultKind);
}

KVNResultCode KVNSimplifyFaceWithAnalytics(KVNEntityHandle face, double tolerance, uint32_t kindCount,
                                           const int32_t* kinds, KVNEntityHandle* result, int32_t* resultKind) {
  return RunGuarded([&] {
    const auto& source = Need<kernel::Face>(face);
    PrepareResult(result, resultKind);
    Require(source.surface(), KVN_INVALID_ENTITY_NULL);
    // Whether there is anything to do is judged from the surface alone, but the recognition is
    // given the whole face.
    Simplify(*source.surface(), result, resultKind,
             [&] { return RecognizeAnalytic(source, tolerance, Admitted(kinds, kindCount)); });
  });
}
