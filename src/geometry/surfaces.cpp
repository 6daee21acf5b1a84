// Surfaces of each kind, read and created.
#include <kvnlibs/surface.h>

#include <algorithm>

#include "frame/fields.h"
#include "geometry/surface_data.h"
#include "kernel/geometry/surface.h"

using namespace kvn;
using kernel::Surface;

namespace kvn {
namespace {

// The common refusal for parts of the wrong type, missing arrays and definitions that are not
// sound.
constexpr KVNResultCode kNoSurface = KVN_SRF_CANNOT_CREATE_CANONICAL;

// --- the frame that surfaces share

template <class K, class D, class Fill>
KVNResultCode GetSurface(KVNEntityHandle surface, D* data, const Fill& fill) {
  // Writes what the kinds share, then lets fill add the rest. Because fill is any callable on the
  // kernel object and the structure, a Record serves here directly.
  return Get<K>(surface, data, [&](const K& surface, D& data) {
    const kernel::UvMap map = surface.parameterization();
    data.m_sTransformation = ToHost(surface.frame());
    // The initializer goes by position: both factors come first, then both offsets, so the order
    // is u.a, v.a, u.b, v.b. SetParameterization regroups them by direction, and a change in one
    // place must be matched in the other.
    data.m_sUVParameterization = {
        sizeof(KVNUVParameterizationData), ToHost(surface.domain()), map.swap, map.u.a, map.v.a, map.u.b, map.v.b};
    fill(surface, data);
  });
}

void SetParameterization(Surface& surface, const KVNUVParameterizationData& data, KVNResultCode failure) {
  // Each direction takes its A and B coefficients as a pair, and a swap flag of any value but zero
  // counts as set.
  const kernel::UvMap map{{data.m_dUCoeffA, data.m_dUCoeffB}, {data.m_dVCoeffA, data.m_dVCoeffB}, data.m_bSwapUV != 0};
  try {
    surface.SetParameterization(map, FromHost(data.m_sUVDomain));
    // The breaks themselves are discarded. Asking for them makes a surface that cannot work them
    // out fail now, during creation, and not at some later use.
    for (const kernel::Direction direction : {kernel::Direction::U, kernel::Direction::V}) surface.Breaks(direction);
  } catch (const kernel::GeometryError&) {
    // The kernel's exception is exchanged for a refusal that carries the caller's code, since the
    // right code depends on the kind of surface.
    throw Refused{failure};
  }
}

// An offset surface has no frame of its own; the parameters of a rolling-ball blend are part of its definition.
template <class K, class D, class Fields>
KVNResultCode CreateSurface(const D* data, KVNEntityHandle* surface, const Fields& fields) {
  // Makes the object, gives it a frame, then fills its members from the record. The surface is
  // returned only if the checks inside Put pass.
  return CreateOrLeave(data, surface, [&](const D& data) {
    auto surface = kernel::Make<K>();
    // The test is made at compile time, so the branch for an offset surface does not read the
    // transformation that the host supplied.
    if constexpr (!std::is_same_v<K, kernel::SurfaceOffset>) surface->set_frame(FromHost(data.m_sTransformation));
    // The checks are handed to Put as a callback and not run after it, so a refusal arises while
    // Put can still undo what it has done to the parts.
    fields.Put(data, *surface, [&] {
      // Soundness comes first, because the parameterization and the breaks are worked out from
      // members that must already make sense.
      Require(surface->IsSound(), kNoSurface);
      constexpr bool kIsPart = std::is_same_v<K, kernel::SurfaceBlend02>;
      SetParameterization(*surface, data.m_sUVParameterization, kIsPart ? kNoSurface : KVN_SRF_INVALID_PARAMETERS);
    });
    return surface;
  });
}

// --- the members of each kind

// A curve, surface or function that the surface is made of. What is something else makes no surface.
template <class D, class K, class T>
struct Part : Link<D, K, T, kernel::Ref> {
  // Fixes the holder to kernel::Ref, so a record can name just the two members and let the
  // compiler deduce the types.
  constexpr Part(KVNEntityHandle D::*data, kernel::Ref<T> K::*kernel) : Link<D, K, T, kernel::Ref>(data, kernel) {}
  // A null handle passes this check; only a handle to an object of another type is refused here.
  void Check(const D& d) const { NeedOrNull<T>(d.*(this->data), kNoSurface); }
};

// For kinds that add nothing to the frame and the parameterization. It lets them use the same two
// templates as the others.
constexpr Record<> kNothing;
constexpr Record kCylinder{Value{&KVNSurfCylinderData::m_dRadius, &kernel::SurfaceCylinder::radius}};
// The angle and the flag travel unchanged; no conversion of units takes place in this record.
constexpr Record kCone{Value{&KVNSurfConeData::m_dRadius, &kernel::SurfaceCone::radius},
                       Value{&KVNSurfConeData::m_dSemiAngle, &kernel::SurfaceCone::semi_angle},
                       Value{&KVNSurfConeData::m_bFlag, &kernel::SurfaceCone::flag}};
constexpr Record kSphere{Value{&KVNSurfSphereData::m_dRadius, &kernel::SurfaceSphere::radius}};
// The first radius is the major one and the second the minor one. Swapping them would still
// compile, as both are plain numbers.
constexpr Record kTorus{Value{&KVNSurfTorusData::m_dRadius1, &kernel::SurfaceTorus::major_radius},
                        Value{&KVNSurfTorusData::m_dRadius2, &kernel::SurfaceTorus::minor_radius}};

// Curves are referred to by handle and need a type check, while the direction is a value held in
// the structure itself.
constexpr Record kExtrusion{Part{&KVNSurfExtrusionData::m_pCurve, &kernel::SurfaceExtrusion::curve},
                            Geometry{&KVNSurfExtrusionData::m_sDirection, &kernel::SurfaceExtrusion::direction}};
// The axis is given as a point and a direction, separate from the surface's own frame.
constexpr Record kRevolution{
    Part{&KVNSurfRevolutionData::m_pCurve, &kernel::SurfaceRevolution::curve},
    Geometry{&KVNSurfRevolutionData::m_sAxisOrigin, &kernel::SurfaceRevolution::axis_origin},
    Geometry{&KVNSurfRevolutionData::m_sAxisDirection, &kernel::SurfaceRevolution::axis_direction}};
constexpr Record kRuled{Part{&KVNSurfRuledData::m_pHandle1, &kernel::SurfaceRuled::curve1},
                        Part{&KVNSurfRuledData::m_pHandle2, &kernel::SurfaceRuled::curve2}};
// Serves reading alone, since KVNSurfFromCurvesCreate builds nothing.
constexpr Record kFromCurves{Geometry{&KVNSurfFromCurvesData::m_sVector, &kernel::SurfaceFromCurves::origin},
                             Part{&KVNSurfFromCurvesData::m_pHandle1, &kernel::SurfaceFromCurves::curve1},
                             Part{&KVNSurfFromCurvesData::m_pHandle2, &kernel::SurfaceFromCurves::curve2}};
// The first handle is the origin curve and the second the centre curve.
constexpr Record kPipe{Value{&KVNSurfPipeData::m_dRadius, &kernel::SurfacePipe::radius},
                       Part{&KVNSurfPipeData::m_pHandle1, &kernel::SurfacePipe::origin},
                       Part{&KVNSurfPipeData::m_pHandle2, &kernel::SurfacePipe::centre}};
// Here the centre comes first and the origin second, the opposite of kPipe, so the handle numbers
// of the two kinds must not be mixed up.
constexpr Record kBlend01{Part{&KVNSurfBlend01Data::m_pHandle1, &kernel::SurfaceBlend01::centre},
                          Part{&KVNSurfBlend01Data::m_pHandle2, &kernel::SurfaceBlend01::origin},
                          Part{&KVNSurfBlend01Data::m_pHandle3, &kernel::SurfaceBlend01::tangent}};

// The base is a part like any other, so a handle to something else is refused before the offset is
// built.
constexpr Record kOffset{Part{&KVNSurfOffsetData::m_pBaseSurface, &kernel::SurfaceOffset::base},
                         Value{&KVNSurfOffsetData::m_dOffsetDistance, &kernel::SurfaceOffset::distance}};
constexpr Record kCylindrical{Part{&KVNSurfCylindricalData::m_pBaseSurface, &kernel::SurfaceCylindrical::base}};
// The function comes from the mathematical functions, not from the surfaces, but is held and
// checked in the same way as the base.
constexpr Record kTransform{Part{&KVNSurfTransformData::m_pTransformationFunction, &kernel::SurfaceTransform::function},
                            Part{&KVNSurfTransformData::m_pBaseSurface, &kernel::SurfaceTransform::base}};

// Converts the seven handles and three flags of this blend by hand. A part may be a curve or a
// surface, which Part cannot express because it checks for a single type.
struct Blend02Members {
  using Blend = kernel::SurfaceBlend02;
  using Data = KVNSurfBlend02Data;
  // The position in this list ties a handle to blend.parts: entry 0 is m_pHandle1 and entry 6 is
  // m_pHandle7. The loops run to the size of blend.parts, which therefore must not exceed this
  // list.
  static constexpr KVNEntityHandle Data::*kParts[] = {&Data::m_pHandle1, &Data::m_pHandle2, &Data::m_pHandle3,
                                                      &Data::m_pHandle4, &Data::m_pHandle5, &Data::m_pHandle6,
                                                      &Data::m_pHandle7};

  void Get(const Blend& blend, Data& data) const {
    for (size_t i = 0; i < blend.parts.size(); ++i) data.*kParts[i] = HandleOf(blend.parts[i]);
    data.m_bFlag1 = blend.senses[0], data.m_bFlag2 = blend.senses[1], data.m_bFlag3 = blend.senses[2];
  }
  void Check(const Data& data) const {
    // Three cases pass: no handle, a curve, or a surface. Anything else is refused before the
    // blend takes hold of a part.
    for (KVNEntityHandle Data::*part : kParts)
      Require(!(data.*part) || Find<kernel::Curve>(data.*part) || Find<Surface>(data.*part), kNoSurface);
  }
  void Put(const Data& data, Blend& blend) const {
    // This lookup names no type, so it depends on Check to have ruled out other kinds of object.
    for (size_t i = 0; i < blend.parts.size(); ++i) blend.parts[i] = Find(data.*kParts[i]);
    blend.senses = {data.m_bFlag1 != 0, data.m_bFlag2 != 0, data.m_bFlag3 != 0};
  }
  // Empties the parts through Release, so the blend no longer holds them when it is destroyed and
  // its end does not touch them.
  void GiveBack(Blend& blend) const {
    for (auto& part : blend.parts) part.Release();
  }
};
// The handles and flags come from the hand-written member; the remaining values are paired as
// usual.
constexpr Record kBlend02{Blend02Members{},
                          Value{&KVNSurfBlend02Data::m_dSignedValue1, &kernel::SurfaceBlend02::radius1},
                          Value{&KVNSurfBlend02Data::m_dSignedValue2, &kernel::SurfaceBlend02::radius2},
                          Value{&KVNSurfBlend02Data::m_bVariant, &kernel::SurfaceBlend02::variant}};

// An array with one or three entries for each section of the blend.
template <class A, class B>
struct Sections {
  using Blend = kernel::SurfaceBlend03;
  using Data = KVNSurfBlend03Data;
  // The types of the entries are deduced from the two member pointers. A and B are the same for
  // plain numbers and differ for points, which need converting.
  constexpr Sections(size_t per_section, A* Data::*data, std::vector<B> Blend::*kernel)
      : per_section(per_section), data(data), kernel(kernel) {}
  size_t per_section;
  A* Data::*data;
  std::vector<B> Blend::*kernel;

  void Get(const Blend& blend, Data& d) const {
    // The length reported by CopyArray is dropped, because Blend03Values writes one section count
    // for all of these arrays.
    size_t count;
    CopyArray(blend.*kernel, d.*data, count, [](const B& value) {
      if constexpr (std::is_same_v<A, B>) return value;
      else return ToHost(value);
    });
  }
  // Names kNoSurface as the code for a missing array; Put can then read the array without giving a
  // code of its own.
  void Check(const Data& d) const { ArrayOf(d.*data, d.m_uiSectionCount, kNoSurface); }
  void Put(const Data& d, Blend& blend) const {
    // With 4 sections, an array of angles supplies 4 entries and an array of points 12. Entries
    // are appended, so the vector must start out empty, as it does in a newly made blend.
    for (const A& value : ArrayOf(d.*data, per_section * d.m_uiSectionCount)) {
      if constexpr (std::is_same_v<A, B>) (blend.*kernel).push_back(value);
      else (blend.*kernel).push_back(FromHost(value));
    }
  }
};

// Handles the members that fit neither an array nor a simple pair, and needs no check before the
// blend is filled.
struct Blend03Values : Unchecked {
  using Blend = kernel::SurfaceBlend03;
  void Get(const Blend& blend, KVNSurfBlend03Data& data) const {
    // The number of parameters defines the number of sections. The other arrays are read back by
    // this count, so they have to match it.
    data.m_uiSectionCount = static_cast<uint32_t>(blend.parameters.size());
    std::copy(blend.integers.begin(), blend.integers.end(), data.m_auiParameters);
    data.m_bFlag1 = blend.flags[0], data.m_bFlag2 = blend.flags[1], data.m_bFlag3 = blend.flags[2];
  }
  void Put(const KVNSurfBlend03Data& data, Blend& blend) const {
    // The length is that of the kernel's array, so the structure's array must have at least as
    // many entries.
    std::copy_n(data.m_auiParameters, blend.integers.size(), blend.integers.begin());
    blend.flags = {data.m_bFlag1 != 0, data.m_bFlag2 != 0, data.m_bFlag3 != 0};
    // A zero in m_dValue4 means that m_dValue1 is used instead: with 0.5 and 0 the blend gets 0.5,
    // with 0.5 and 2 it keeps 2. A later Get then reports the value that was put in.
    if (data.m_dValue4 == 0) blend.value = data.m_dValue1;
  }
};

using Blend03Data = KVNSurfBlend03Data;
using kernel::SurfaceBlend03;
// Blend03Values stands last because its Put may replace the value taken from m_dValue4. Placed
// before that entry, its replacement would be overwritten with the zero again.
constexpr Record kBlend03{Sections{1, &Blend03Data::m_pdValues1, &SurfaceBlend03::parameters},
                          Sections{1, &Blend03Data::m_puiValues, &SurfaceBlend03::multiplicities},
                          Sections{3, &Blend03Data::m_pPoints1, &SurfaceBlend03::points},
                          Sections{1, &Blend03Data::m_pdValues2, &SurfaceBlend03::angles},
                          Sections{3, &Blend03Data::m_pPoints2, &SurfaceBlend03::tangents},
                          Sections{1, &Blend03Data::m_pdValues3, &SurfaceBlend03::angle_derivatives},
                          Sections{3, &Blend03Data::m_pPoints3, &SurfaceBlend03::second_derivatives},
                          Sections{1, &Blend03Data::m_pdValues4, &SurfaceBlend03::angle_second_derivatives},
                          Value{&Blend03Data::m_dValue1, &SurfaceBlend03::rail2_parameter},
                          Value{&Blend03Data::m_dValue2, &SurfaceBlend03::trim_min},
                          Value{&Blend03Data::m_dValue3, &SurfaceBlend03::trim_max},
                          Value{&Blend03Data::m_dValue4, &SurfaceBlend03::value},
                          Values{&Blend03Data::m_uiExtraCount, &Blend03Data::m_pdExtraValues, &SurfaceBlend03::extra},
                          Blend03Values{}};

// --- NURBS, which have no frame

void GetNurbs(const kernel::SurfaceNurbs& nurbs, KVNSurfNurbsData& data) {
  // This and the form below are constants, whatever the surface looks like, and CreateNurbs reads
  // neither.
  data.m_eKnotKind = 1;
  data.m_eSurfaceForm = 9;
  data.m_uiUDegree = nurbs.u_degree;
  data.m_uiVDegree = nurbs.v_degree;
  data.m_uiUControlPointCount = static_cast<uint32_t>(nurbs.UCount());
  data.m_uiVControlPointCount = static_cast<uint32_t>(nurbs.VCount());
  CopyArray(nurbs.u_knots, data.m_pdUKnots, data.m_uiUKnotCount);
  CopyArray(nurbs.v_knots, data.m_pdVKnots, data.m_uiVKnotCount);
  // Receives lengths that the structure has no member for. The host works out the number of
  // points, and of weights if there are any, as the U count times the V count.
  size_t count;
  CopyArray(nurbs.weights, data.m_pdWeights, count);
  CopyArray(nurbs.control_points, data.m_pControlPoints, count, [](kernel::Vec3 point) { return ToHost(point); });
}

kernel::Ref<kernel::SurfaceNurbs> CreateNurbs(const KVNSurfNurbsData& data) {
  const auto fits = [](uint32_t knots, uint32_t points, uint32_t degree) {
    // The usual B-spline rule: 4 points of degree 3 need 8 knots. The sum is formed in 64 bits, so
    // huge counts cannot wrap round to a small number that happens to match.
    return knots == uint64_t{points} + degree + 1;
  };
  // The counts must agree in both directions before any array is read, since they decide how far
  // the reading goes.
  Require(data.m_pControlPoints && fits(data.m_uiUKnotCount, data.m_uiUControlPointCount, data.m_uiUDegree) &&
              fits(data.m_uiVKnotCount, data.m_uiVControlPointCount, data.m_uiVDegree),
          kNoSurface);
  const auto u_knots = ArrayOf(data.m_pdUKnots, data.m_uiUKnotCount, kNoSurface);
  const auto v_knots = ArrayOf(data.m_pdVKnots, data.m_uiVKnotCount, kNoSurface);
  // One factor is widened first, so the product is not cut to 32 bits on a 64-bit platform.
  const size_t count = size_t{data.m_uiUControlPointCount} * data.m_uiVControlPointCount;

  auto nurbs = kernel::Make<kernel::SurfaceNurbs>();
  nurbs->u_degree = data.m_uiUDegree;
  nurbs->v_degree = data.m_uiVDegree;
  nurbs->u_knots.assign(u_knots.begin(), u_knots.end());
  nurbs->v_knots.assign(v_knots.begin(), v_knots.end());
  nurbs->control_points.reserve(count);
  // The points keep the order in which the host lists them, and GetNurbs hands them back in stored
  // order.
  for (size_t i = 0; i < count; ++i) nurbs->control_points.push_back(FromHost(data.m_pControlPoints[i]));
  // Weights are optional. Without them the vector stays empty; with them there must be one for
  // each control point.
  if (data.m_pdWeights) nurbs->weights.assign(data.m_pdWeights, data.m_pdWeights + count);
  // The definition is tested as the host gave it, before TrimToDefinition may change it.
  Require(nurbs->IsSound(), kNoSurface);
  nurbs->TrimToDefinition();
  return nurbs;
}

}  // namespace
}  // namespace kvn

KVNResultCode KVNSurfBaseGet(KVNEntityHandle surface, KVNSurfBaseData* data) {
  // Asking for the base class accepts surfaces of any kind, and only the shared members are
  // filled.
  return GetSurface<Surface>(surface, data, kNothing);
}

KVNResultCode KVNSurfNurbsGet(KVNEntityHandle surface, KVNSurfNurbsData* data) {
  // Goes to Get directly, because GetSurface would write a frame and a parameterization that this
  // structure does not have.
  return Get<kernel::SurfaceNurbs>(surface, data, GetNurbs);
}
KVNResultCode KVNSurfNurbsCreate(const KVNSurfNurbsData* data, KVNEntityHandle* surface) {
  return CreateOrLeave(data, surface, CreateNurbs);
}

KVNResultCode KVNSurfPlaneGet(KVNEntityHandle surface, KVNSurfPlaneData* data) {
  return GetSurface<kernel::SurfacePlane>(surface, data, kNothing);
}
KVNResultCode KVNSurfPlaneCreate(const KVNSurfPlaneData* data, KVNEntityHandle* surface) {
  // The plane is defined wholly by its frame; the empty record adds nothing, but the soundness and
  // parameterization checks still run.
  return CreateSurface<kernel::SurfacePlane>(data, surface, kNothing);
}

KVNResultCode KVNSurfCylinderGet(KVNEntityHandle surface, KVNSurfCylinderData* data) {
  return GetSurface<kernel::SurfaceCylinder>(surface, data, kCylinder);
}
KVNResultCode KVNSurfCylinderCreate(const KVNSurfCylinderData* data, KVNEntityHandle* surface) {
  return CreateSurface<kernel::SurfaceCylinder>(data, surface, kCylinder);
}

KVNResultCode KVNSurfConeGet(KVNEntityHandle surface, KVNSurfConeData* data) {
  return GetSurface<kernel::SurfaceCone>(surface, data, kCone);
}
KVNResultCode KVNSurfConeCreate(const KVNSurfConeData* data, KVNEntityHandle* surface) {
  return CreateSurface<kernel::SurfaceCone>(data, surface, kCone);
}

KVNResultCode KVNSurfSphereGet(KVNEntityHandle surface, KVNSurfSphereData* data) {
  return GetSurface<kernel::SurfaceSphere>(surface, data, kSphere);
}
KVNResultCode KVNSurfSphereCreate(const KVNSurfSphereData* data, KVNEntityHandle* surface) {
  return CreateSurface<kernel::SurfaceSphere>(data, surface, kSphere);
}

KVNResultCode KVNSurfTorusGet(KVNEntityHandle surface, KVNSurfTorusData* data) {
  return GetSurface<kernel::SurfaceTorus>(surface, data, kTorus);
}
KVNResultCode KVNSurfTorusCreate(const KVNSurfTorusData* data, KVNEntityHandle* surface) {
  return CreateSurface<kernel::SurfaceTorus>(data, surface, kTorus);
}

KVNResultCode KVNSurfExtrusionGet(KVNEntityHandle surface, KVNSurfExtrusionData* data) {
  return GetSurface<kernel::SurfaceExtrusion>(surface, data, kExtrusion);
}
KVNResultCode KVNSurfExtrusionCreate(const KVNSurfExtrusionData* data, KVNEntityHandle* surface) {
  return CreateSurface<kernel::SurfaceExtrusion>(data, surface, kExtrusion);
}

KVNResultCode KVNSurfRevolutionGet(KVNEntityHandle surface, KVNSurfRevolutionData* data) {
  return GetSurface<kernel::SurfaceRevolution>(surface, data, kRevolution);
}
KVNResultCode KVNSurfRevolutionCreate(const KVNSurfRevolutionData* data, KVNEntityHandle* surface) {
  return CreateSurface<kernel::SurfaceRevolution>(data, surface, kRevolution);
}

KVNResultCode KVNSurfRuledGet(KVNEntityHandle surface, KVNSurfRuledData* data) {
  return GetSurface<kernel::SurfaceRuled>(surface, data, kRuled);
}
KVNResultCode KVNSurfRuledCreate(const KVNSurfRuledData* data, KVNEntityHandle* surface) {
  return CreateSurface<kernel::SurfaceRuled>(data, surface, kRuled);
}

KVNResultCode KVNSurfFromCurvesGet(KVNEntityHandle surface, KVNSurfFromCurvesData* data) {
  return GetSurface<kernel::SurfaceFromCurves>(surface, data, kFromCurves);
}
KVNResultCode KVNSurfFromCurvesCreate(const KVNSurfFromCurvesData*, KVNEntityHandle*) {
  // Going through Enter keeps the common entry checks in force, so a failure there can be reported
  // in place of this code. Neither argument is looked at.
  return Enter([] { return KVN_NOT_IMPLEMENTED; });
}

KVNResultCode KVNSurfPipeGet(KVNEntityHandle surface, KVNSurfPipeData* data) {
  return GetSurface<kernel::SurfacePipe>(surface, data, kPipe);
}
KVNResultCode KVNSurfPipeCreate(const KVNSurfPipeData* data, KVNEntityHandle* surface) {
  return CreateSurface<kernel::SurfacePipe>(data, surface, kPipe);
}

KVNResultCode KVNSurfOffsetGet(KVNEntityHandle surface, KVNSurfOffsetData* data) {
  return GetSurface<kernel::SurfaceOffset>(surface, data, kOffset);
}
KVNResultCode KVNSurfOffsetCreate(const KVNSurfOffsetData* data, KVNEntityHandle* surface) {
  // The transformation in the structure has no effect here, although KVNSurfOffsetGet fills it in.
  return CreateSurface<kernel::SurfaceOffset>(data, surface, kOffset);
}

KVNResultCode KVNSurfCylindricalGet(KVNEntityHandle surface, KVNSurfCylindricalData* data) {
  return GetSurface<kernel::SurfaceCylindrical>(surface, data, kCylindrical);
}
KVNResultCode KVNSurfCylindricalCreate(const KVNSurfCylindricalData* data, KVNEntityHandle* surface) {
  return CreateSurface<kernel::SurfaceCylindrical>(data, surface, kCylindrical);
}

KVNResultCode KVNSurfTransformGet(KVNEntityHandle surface, KVNSurfTransformData* data) {
  return GetSurface<kernel::SurfaceTransform>(surface, data, kTransform);
}
KVNResultCode KVNSurfTransformCreate(const KVNSurfTransformData* data, KVNEntityHandle* surface) {
  return CreateSurface<kernel::SurfaceTransform>(data, surface, kTransform);
}

KVNResultCode KVNSurfBlend01Get(KVNEntityHandle surface, KVNSurfBlend01Data* data) {
  return GetSurface<kernel::SurfaceBlend01>(surface, data, kBlend01);
}
KVNResultCode KVNSurfBlend01Create(const KVNSurfBlend01Data* data, KVNEntityHandle* surface) {
  return CreateSurface<kernel::SurfaceBlend01>(data, surface, kBlend01);
}

KVNResultCode KVNSurfBlend02Get(KVNEntityHandle surface, KVNSurfBlend02Data* data) {
  return GetSurface<kernel::SurfaceBlend02>(surface, data, kBlend02);
}
KVNResultCode KVNSurfBlend02Create(const KVNSurfBlend02Data* data, KVNEntityHandle* surface) {
  // A bad parameterization is reported as kNoSurface for this kind, not as invalid parameters.
  return CreateSurface<kernel::SurfaceBlend02>(data, surface, kBlend02);
}

KVNResultCode KVNSurfBlend03Get(KVNEntityHandle surface, KVNSurfBlend03Data* data) {
  return GetSurface<kernel::SurfaceBlend03>(surface, data, kBlend03);
}
KVNResultCode KVNSurfBlend03Create(const KVNSurfBlend03Data* data, KVNEntityHandle* surface) {
  // The section arrays are copied entry by entry into the blend, so the host may free its own once
  // the call returns.
  return CreateSurface<kernel::SurfaceBlend03>(data, surface, kBlend03);
}
