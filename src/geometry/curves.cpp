// Curves of each kind, read and created.
#include <kvnlibs/curve.h>

#include <bit>

#include "frame/fields.h"
#include "geometry/curve_data.h"
#include "kernel/geometry/surface_curve.h"

using namespace kvn;
using kernel::Curve;

namespace kvn {
namespace {

// --- the frame that curves share

template <class D>
void GetFrame(const Curve& curve, D& data) {
  // Interval and coefficients are reported side by side, and Reparameterize takes the same three
  // back, so what a Get delivered can be passed to a Create.
  const kernel::ParameterMap map = curve.parameterization();
  data.m_bIs2D = curve.is_2d;
  data.m_sTransformation = ToHost(curve.frame());
  data.m_sParameterization = {sizeof(KVNParameterizationData), ToHost(curve.interval()), map.a, map.b};
}

// Fills the members that curves share, then lets fill add those of the kind. A Record serves as
// fill, since it can be called with the curve and the structure.
template <class K, class D, class Fill>
KVNResultCode GetCurve(KVNEntityHandle curve, D* data, const Fill& fill) {
  return Get<K>(curve, data, [&](const K& curve, D& data) {
    GetFrame(curve, data);
    fill(curve, data);
  });
}

void Reparameterize(Curve& curve, const KVNParameterizationData& data) {
  try {
    // The curve must have its own members by now, as its breaks depend on them. The result of
    // Breaks is dropped: what counts is whether it throws, so that an unusable interval is refused
    // at creation and not at some later use.
    curve.SetParameterization({data.m_dCoeffA, data.m_dCoeffB}, FromHost(data.m_sInterval));
    curve.Breaks();  // none of a curve that winds without end
  } catch (const kernel::GeometryError&) {
    throw Refused{KVN_CRV_INVALID_PARAMETER};
  }
}

void Place(Curve& curve, const kernel::Frame& frame) { curve.set_frame(frame); }
// An offset curve has no frame: its base moves.
void Place(kernel::CurveOffset& curve, const kernel::Frame& frame) {
  // With the identity the curve keeps the very base the host passed. Any other frame puts a moved
  // base in its place.
  if (frame.IsIdentity()) return;
  // The transformation yields a new curve. Its base, distance and direction are taken over,
  // because the curve being created must stay the same object for CreateCurve.
  const kernel::Ref<Curve> moved = Transformed(curve, kernel::Matrix4x4(frame));
  const auto* const offset = kernel::As<kernel::CurveOffset>(moved.get());
  Require(offset, KVN_CRV_OFFSET_CANNOT_CREATE_CANONICAL);
  // Release lets go of the base without dropping its reference. The assignment below would
  // otherwise drop one that belongs to the host.
  curve.base.Release();  // the host keeps it
  curve.base = offset->base;
  curve.distance = offset->distance;
  curve.direction = offset->direction;
}

// A lambda without captures can be constructed by default, which is what lets CreateCurve declare
// its parameter as needs = {}.
constexpr auto kNoNeeds = [](const auto&) {};

// Needs checks what must be there before anything else is looked at.
template <class K, class D, class Fields, class Needs = decltype(kNoNeeds)>
KVNResultCode CreateCurve(const D* data, KVNEntityHandle* curve, KVNResultCode failure, const Fields& fields,
                          Needs needs = {}) {
  // The order matters: first the needs, then the members, the soundness, the parameters and the
  // frame. Parameters are set only on a sound curve. Place comes last because it may exchange the
  // base of an offset curve, and after that no step may fail and ask for the old one.
  return CreateOrLeave(data, curve, [&](const D& data) {
    needs(data);
    // The frame is converted while the curve holds nothing of the host's yet, so an error here
    // leaves nothing to give back.
    const kernel::Frame frame = FromHost(data.m_sTransformation);
    auto curve = kernel::Make<K>();
    // Only 1 means two-dimensional; any other value, such as 2, makes a curve in space.
    curve->is_2d = data.m_bIs2D == 1;
    // The checks are handed to Put instead of following it: they need the members in place, and if
    // one fails, references taken from the host must be let go by GiveBack before the curve is
    // destroyed.
    fields.Put(data, *curve, [&] {
      Require(curve->IsSound(), failure);
      Reparameterize(*curve, data.m_sParameterization);
      Place(*curve, frame);
    });
    return curve;
  });
}

// --- the members of each kind

constexpr Record<> kNothing;

constexpr Record kCircle{Value{&KVNCrvCircleData::m_dRadius, &kernel::CurveCircle::radius}};

constexpr Record kEllipse{Value{&KVNCrvEllipseData::m_dRadius1, &kernel::CurveEllipse::radius1},
                          Value{&KVNCrvEllipseData::m_dRadius2, &kernel::CurveEllipse::radius2}};

constexpr Record kParabola{
    Value{&KVNCrvParabolaData::m_dFocalLength, &kernel::CurveParabola::focal_length},
    Value{&KVNCrvParabolaData::m_ucParameterizationKind, &kernel::CurveParabola::other_parameterization}};

constexpr Record kHyperbola{
    Value{&KVNCrvHyperbolaData::m_dSemiAxis, &kernel::CurveHyperbola::semi_axis},
    Value{&KVNCrvHyperbolaData::m_dSemiImaginaryAxis, &kernel::CurveHyperbola::semi_imaginary_axis},
    Value{&KVNCrvHyperbolaData::m_ucParameterizationKind, &kernel::CurveHyperbola::other_parameterization}};

constexpr Record kPolyline{
    Geometries{&KVNCrvPolyLineData::m_uiPointCount, &KVNCrvPolyLineData::m_pPoints, &kernel::CurvePolyline::points}};

// This interval is the range of the three functions. It is separate from the interval in
// m_sParameterization, which GetFrame and Reparameterize handle for every kind that passes through
// them.
constexpr Record kEquation{Geometry{&KVNCrvEquationData::m_sFunctionInterval, &kernel::CurveEquation::range},
                           Link{&KVNCrvEquationData::m_pFunction1, &kernel::CurveEquation::x},
                           Link{&KVNCrvEquationData::m_pFunction2, &kernel::CurveEquation::y},
                           Link{&KVNCrvEquationData::m_pFunction3, &kernel::CurveEquation::z}};

constexpr Record kTransform{Link{&KVNCrvTransformData::m_pTransformationFunction, &kernel::CurveTransform::function},
                            Link{&KVNCrvTransformData::m_pBaseCurve, &kernel::CurveTransform::base}};

constexpr Record kOnSurface{Link{&KVNCrvOnSurfData::m_pUVCurve, &kernel::CurveOnSurface::uv_curve},
                            Link{&KVNCrvOnSurfData::m_pSurface, &kernel::CurveOnSurface::surface}};

// These three are what Place replaces when the transformation isn't the identity, so a later Get
// may show another base, distance and direction than the host passed.
constexpr Record kOffset{Link{&KVNCrvOffsetData::m_pBaseCurve, &kernel::CurveOffset::base},
                         Value{&KVNCrvOffsetData::m_dOffsetDistance, &kernel::CurveOffset::distance},
                         Geometry{&KVNCrvOffsetData::m_sOffsetDirection, &kernel::CurveOffset::direction}};

struct CompositeMembers : Unchecked {
  using Composite = kernel::CurveComposite;
  // Curves and senses are parallel arrays under the one count m_uiCurveCount: m_pbSenses[i] tells
  // whether curve i is run through forward.
  void Get(const Composite& curve, KVNCrvCompositeData& data) const {
    CopyHandles(curve.curves, data.m_ppCurves, data.m_uiCurveCount);
    data.m_pbSenses = AllocateArray<uint8_t>(curve.curves.size());
    for (size_t i = 0; i < curve.curves.size(); ++i) data.m_pbSenses[i] = curve.IsForward(i);
    data.m_bClosed = curve.closed;
  }
  void Put(const KVNCrvCompositeData& data, Composite& curve) const {
    // Both arrays are read before the composite is changed. If a handle or an array is refused, no
    // reference has been taken over yet.
    const auto curves = ObjectsOf<Curve>(data.m_ppCurves, data.m_uiCurveCount);
    const auto senses = ArrayOf(data.m_pbSenses, data.m_uiCurveCount);
    curve.curves = RefsTo(curves);
    curve.senses.assign(senses.begin(), senses.end());
    curve.closed = data.m_bClosed;
  }
  // Empties the references without dropping them. When creation fails, the parts still belong to
  // the host, and the destructor of the composite would otherwise drop them.
  void GiveBack(Composite& curve) const {
    for (auto& part : curve.curves) part.Release();
  }
};
constexpr Record kComposite{CompositeMembers{}};

struct HelixMembers {
  void Get(const kernel::CurveHelix& helix, KVNCrvHelixData& data) const {
    // The position in the variant is the number hosts see: 0 for SteadyHelix, 1 for HelixByLaws.
    // Changing the order of the alternatives would change the interface.
    data.m_uiHelixKind = static_cast<uint32_t>(helix.form.index());
    if (const auto* form = std::get_if<kernel::SteadyHelix>(&helix.form)) {
      // Values are assigned by position, here and in Put, so both lists must keep the same order:
      // start, origin and direction are the three points, rise and growth the two values.
      data.m_sKind0 = {sizeof(KVNCrvHelixKind0Data),
                       form->counter_clockwise,
                       ToHost(form->start),
                       ToHost(form->axis_origin),
                       ToHost(form->axis_direction),
                       form->rise,
                       form->growth};
    } else {
      const auto& laws = std::get<kernel::HelixByLaws>(helix.form);
      // The second point carries z and the third x, in this order. Put builds HelixByLaws in the
      // same sequence, so exchanging them on one side only would swap the axes.
      data.m_sKind1 = {sizeof(KVNCrvHelixKind1Data),
                       laws.counter_clockwise,
                       ToHost(laws.start),
                       ToHost(laws.z),
                       ToHost(laws.x),
                       HandleOf(laws.radius),
                       HandleOf(laws.height),
                       HandleOf(laws.angle),
                       laws.reserved[0],
                       laws.reserved[1],
                       laws.reserved[2],
                       laws.reserved[3]};
    }
  }
  // Kinds above 1 are refused, because Put would take them for kind 1. A helix of kind 0 has no
  // handles to look up. With kind 1 each law may be null, but a handle that is given must be a
  // Function1D; the objects found are dropped, as only a refusal matters here.
  void Check(const KVNCrvHelixData& data) const {
    Require(data.m_uiHelixKind <= 1, KVN_ERROR);
    if (data.m_uiHelixKind == 0) return;
    for (KVNEntityHandle law : {data.m_sKind1.m_pHandle1, data.m_sKind1.m_pHandle2, data.m_sKind1.m_pHandle3})
      NeedOrNull<kernel::Function1D>(law);
  }
  void Put(const KVNCrvHelixData& data, kernel::CurveHelix& helix) const {
    if (data.m_uiHelixKind == 0) {
      const KVNCrvHelixKind0Data& kind = data.m_sKind0;
      helix.form = kernel::SteadyHelix{kind.m_bDirectionFlag == 1, FromHost(kind.m_sPoint1), FromHost(kind.m_sPoint2),
                                       FromHost(kind.m_sPoint3),   kind.m_dValue1,           kind.m_dValue2};
    } else {
      const KVNCrvHelixKind1Data& kind = data.m_sKind1;
      // Find gives null for a null handle, which leaves that law empty. Handles of another type
      // don't get this far unnoticed, since Check refuses them.
      const auto law = [](KVNEntityHandle handle) { return kernel::Ref(Find<kernel::Function1D>(handle)); };
      helix.form = kernel::HelixByLaws{
          kind.m_bDirectionFlag == 1, FromHost(kind.m_sPoint1),
          FromHost(kind.m_sPoint2),   FromHost(kind.m_sPoint3),
          law(kind.m_pHandle1),       law(kind.m_pHandle2),
          law(kind.m_pHandle3),       {kind.m_dValue1, kind.m_dValue2, kind.m_dValue3, kind.m_dValue4}};
    }
  }
  // Only a helix by laws holds references; a steady one consists of points and numbers. As in
  // CompositeMembers, they are let go without being dropped, so the host keeps its functions.
  void GiveBack(kernel::CurveHelix& helix) const {
    if (auto* laws = std::get_if<kernel::HelixByLaws>(&helix.form)) {
      for (auto* law : {&laws->radius, &laws->height, &laws->angle}) law->Release();
    }
  }
};
constexpr Record kHelix{HelixMembers{}};

// A limit is a vector and a value of the structure. What the points share out is the interval that comes with them.
template <class D, class K>
struct Limits : Unchecked {
  // The first vector and value are the limit at the start, the second pair the one at the end. The
  // range isn't written here, because GetFrame already reports the interval and its coefficients.
  void Get(const K& curve, D& data) const {
    data.m_sVector1 = ToHost(curve.start.point), data.m_uiValue1 = curve.start.kind;
    data.m_sVector2 = ToHost(curve.end.point), data.m_uiValue2 = curve.end.kind;
  }
  void Put(const D& data, K& curve) const {
    const KVNParameterizationData& parameters = data.m_sParameterization;
    curve.start = {FromHost(data.m_sVector1), data.m_uiValue1};
    curve.end = {FromHost(data.m_sVector2), data.m_uiValue2};
    // The host's interval is in the parameters of the finished curve, while range is in those of
    // the points. The coefficients lead from one to the other: with 2 and 1, an interval of 0 to 3
    // gives a range of 1 to 7.
    curve.range = kernel::ParameterMap{parameters.m_dCoeffA, parameters.m_dCoeffB}(FromHost(parameters.m_sInterval));
  }
};

// A number behind eight bytes that the interface gives no type.
template <class D, class K>
struct Bits : Unchecked {
  // The constructor lets D and K be deduced from the two member pointers, so the tables below can
  // write Bits without template arguments.
  constexpr Bits(uint64_t D::*data, double K::*kernel) : data(data), kernel(kernel) {}
  uint64_t D::*data;
  double K::*kernel;
  // The bits are kept as they are, not converted as a number: 1.0 appears as 0x3FF0000000000000,
  // and 0.5 comes back as 0.5, where a conversion to an integer would have made it 0.
  void Get(const K& k, D& d) const { d.*data = std::bit_cast<uint64_t>(k.*kernel); }
  void Put(const D& d, K& k) const { k.*kernel = std::bit_cast<double>(d.*data); }
};

using Boundary = kernel::CurveBlend02Boundary;
// m_pHandle is a real handle and therefore a Link. m_pHandle2 and m_pHandle3 are numbers in spite
// of their names and pass through Bits; as links they would be looked up as objects.
constexpr Record kBoundary{
    Link{&KVNCrvBlend02BoundaryData::m_pBlendSurface, &Boundary::blend},
    Value{&KVNCrvBlend02BoundaryData::m_uiBoundIndex, &Boundary::bound},
    Geometries{&KVNCrvBlend02BoundaryData::m_uiPointCount, &KVNCrvBlend02BoundaryData::m_pPoints, &Boundary::points},
    Value{&KVNCrvBlend02BoundaryData::m_dValue1, &Boundary::chord_error},
    Value{&KVNCrvBlend02BoundaryData::m_dValue2, &Boundary::angle_error},
    Link{&KVNCrvBlend02BoundaryData::m_pHandle, &Boundary::bound_surface},
    Value{&KVNCrvBlend02BoundaryData::m_bFlag1, &Boundary::sense_bound_surface},
    Value{&KVNCrvBlend02BoundaryData::m_bFlag2, &Boundary::intersection_order},
    Value{&KVNCrvBlend02BoundaryData::m_bFlag3, &Boundary::sense_intersection_order},
    Bits{&KVNCrvBlend02BoundaryData::m_pHandle2, &Boundary::base_parameter},
    Bits{&KVNCrvBlend02BoundaryData::m_pHandle3, &Boundary::base_scale},
    Limits<KVNCrvBlend02BoundaryData, Boundary>{}};

using Intersection = kernel::CurveIntersection;

struct Crossings {
  void Get(const Intersection& curve, KVNCrvIntersectionData& data) const {
    // Each element gets its own size member, since crossing points are structures of the interface
    // in their own right. The array belongs to the host's structure, and kAllocated in
    // curve_data.h names it for release.
    CopyArray(curve.crossings, data.m_pCrossingPoints, data.m_uiCrossingPointCount,
              [](const Intersection::Crossing& c) -> KVNCrvIntersectionCrossingPointData {
                return {sizeof(KVNCrvIntersectionCrossingPointData),
                        ToHost(c.position),
                        ToHost(c.uv1),
                        ToHost(c.uv2),
                        ToHost(c.tangent),
                        c.parameter,
                        c.scale,
                        c.flag};
              });
  }
  // The array is requested only for the checks that ArrayOf makes; its elements are read in Put.
  void Check(const KVNCrvIntersectionData& data) const { ArrayOf(data.m_pCrossingPoints, data.m_uiCrossingPointCount); }
  void Put(const KVNCrvIntersectionData& data, Intersection& curve) const {
    // Crossings are appended, so the curve must start without any. CreateCurve sees to that by
    // making a new one for each call. The two values are the parameter and the scale, as in Get.
    for (const auto& c : ArrayOf(data.m_pCrossingPoints, data.m_uiCrossingPointCount))
      curve.crossings.push_back({FromHost(c.m_sPosition), FromHost(c.m_sUV1), FromHost(c.m_sUV2), FromHost(c.m_sVector),
                                 c.m_dValue1, c.m_dValue2, c.m_bFlag});
  }
};
// As with the boundary, m_pHandle1 and m_pHandle2 hold numbers, here the chord and angle errors,
// and go through Bits.
constexpr Record kIntersection{Link{&KVNCrvIntersectionData::m_pSurface1, &Intersection::surface1},
                               Link{&KVNCrvIntersectionData::m_pSurface2, &Intersection::surface2},
                               Value{&KVNCrvIntersectionData::m_bFlag1, &Intersection::sense1},
                               Value{&KVNCrvIntersectionData::m_bFlag2, &Intersection::sense2},
                               Value{&KVNCrvIntersectionData::m_bFlag3, &Intersection::sense_cross},
                               Crossings{},
                               Limits<KVNCrvIntersectionData, Intersection>{},
                               Bits{&KVNCrvIntersectionData::m_pHandle1, &Intersection::chord_error},
                               Bits{&KVNCrvIntersectionData::m_pHandle2, &Intersection::angle_error},
                               Value{&KVNCrvIntersectionData::m_bFlag4, &Intersection::parameter_respected}};

}  // namespace
}  // namespace kvn

KVNResultCode KVNCrvBaseGet(KVNEntityHandle curve, KVNCrvBaseData* data) {
  // Asking for Curve itself admits curves of every kind, and the empty record adds nothing to the
  // shared members. A host can thus read frame and interval before it knows the kind.
  return GetCurve<Curve>(curve, data, kNothing);
}

KVNResultCode KVNCrvLineGet(KVNEntityHandle curve, KVNCrvLineData* data) {
  return GetCurve<kernel::CurveLine>(curve, data, kNothing);
}
KVNResultCode KVNCrvLineCreate(const KVNCrvLineData* data, KVNEntityHandle* curve) {
  // A line has no members of its own: frame, interval and coefficients describe it completely.
  return CreateCurve<kernel::CurveLine>(data, curve, KVN_CRV_LINE_CANNOT_CREATE_CANONICAL, kNothing);
}

KVNResultCode KVNCrvCircleGet(KVNEntityHandle curve, KVNCrvCircleData* data) {
  return GetCurve<kernel::CurveCircle>(curve, data, kCircle);
}
KVNResultCode KVNCrvCircleCreate(const KVNCrvCircleData* data, KVNEntityHandle* curve) {
  // The radius is checked as a need, ahead of transformation and parameters, so a radius of 0,
  // below 0 or NaN gives this code even if those are wrong too.
  return CreateCurve<kernel::CurveCircle>(
      data, curve, KVN_CRV_CIRCLE_CANNOT_CREATE_CANONICAL, kCircle,
      [](const KVNCrvCircleData& data) { Require(data.m_dRadius > 0, KVN_CRV_CIRCLE_CANNOT_CREATE_CANONICAL); });
}

KVNResultCode KVNCrvEllipseGet(KVNEntityHandle curve, KVNCrvEllipseData* data) {
  return GetCurve<kernel::CurveEllipse>(curve, data, kEllipse);
}
KVNResultCode KVNCrvEllipseCreate(const KVNCrvEllipseData* data, KVNEntityHandle* curve) {
  // Unlike with the circle, nothing is checked in advance: the radii are stored first, and
  // whatever IsSound then refuses comes back as this code.
  return CreateCurve<kernel::CurveEllipse>(data, curve, KVN_CRV_ELLIPSE_CANNOT_CREATE_CANONICAL, kEllipse);
}

KVNResultCode KVNCrvParabolaGet(KVNEntityHandle curve, KVNCrvParabolaData* data) {
  return GetCurve<kernel::CurveParabola>(curve, data, kParabola);
}
KVNResultCode KVNCrvParabolaCreate(const KVNCrvParabolaData* data, KVNEntityHandle* curve) {
  return CreateCurve<kernel::CurveParabola>(data, curve, KVN_CRV_PARABOLA_CANNOT_CREATE_CANONICAL, kParabola);
}

KVNResultCode KVNCrvHyperbolaGet(KVNEntityHandle curve, KVNCrvHyperbolaData* data) {
  return GetCurve<kernel::CurveHyperbola>(curve, data, kHyperbola);
}
KVNResultCode KVNCrvHyperbolaCreate(const KVNCrvHyperbolaData* data, KVNEntityHandle* curve) {
  return CreateCurve<kernel::CurveHyperbola>(data, curve, KVN_CRV_HYPERBOLA_CANNOT_CREATE_CANONICAL, kHyperbola);
}

KVNResultCode KVNCrvNurbsGet(KVNEntityHandle curve, KVNCrvNurbsData* data) {
  // This goes past GetCurve, as no transformation or parameterization is filled in for this kind;
  // the knots carry the parameters.
  return Get<kernel::CurveNurbs>(curve, data, [](const kernel::CurveNurbs& curve, KVNCrvNurbsData& data) {
    data.m_bIs2D = curve.is_2d;
    // Weights alone decide: a curve without any is reported as not rational, and its weight count
    // is 0.
    data.m_bIsRational = !curve.weights.empty();
    data.m_uiDegree = curve.degree;
    CopyArray(curve.control_points, data.m_pControlPoints, data.m_uiControlPointCount,
              [](kernel::Vec3 point) { return ToHost(point); });
    CopyArray(curve.weights, data.m_pdWeights, data.m_uiWeightCount);
    CopyArray(curve.knots, data.m_pdKnots, data.m_uiKnotCount);
    data.m_eKnotKind = 1;
  });
}
KVNResultCode KVNCrvNurbsCreate(const KVNCrvNurbsData* data, KVNEntityHandle* curve) {
  // CreateCurve isn't used, because there is no frame to place and no parameterization to apply.
  // No handles are taken over either, so a failure leaves nothing to give back.
  return CreateOrLeave(data, curve, [](const KVNCrvNurbsData& data) {
    constexpr KVNResultCode kFailure = KVN_CRV_NURBS_CANNOT_ACCESS_APPROX;
    // Each array is read with the same code, so one that ArrayOf refuses is reported just like a
    // curve that isn't sound.
    const auto knots = ArrayOf(data.m_pdKnots, data.m_uiKnotCount, kFailure);
    const auto weights = ArrayOf(data.m_pdWeights, data.m_uiWeightCount, kFailure);
    auto curve = kernel::Make<kernel::CurveNurbs>();
    curve->is_2d = data.m_bIs2D == 1;
    curve->degree = data.m_uiDegree;
    for (const KVNVector3dData& point : ArrayOf(data.m_pControlPoints, data.m_uiControlPointCount, kFailure))
      curve->control_points.push_back(FromHost(point));
    curve->weights.assign(weights.begin(), weights.end());
    curve->knots.assign(knots.begin(), knots.end());
    Require(curve->IsSound(), kFailure);
    // Trimming comes after the soundness check, so that it works only on a degree, knots and
    // points that fit together.
    curve->TrimToDefinition();
    return curve;
  });
}

KVNResultCode KVNCrvHelixGet(KVNEntityHandle curve, KVNCrvHelixData* data) {
  return GetCurve<kernel::CurveHelix>(curve, data, kHelix);
}
KVNResultCode KVNCrvHelixCreate(const KVNCrvHelixData* data, KVNEntityHandle* curve) {
  return CreateCurve<kernel::CurveHelix>(data, curve, KVN_CRV_HELIX_CANNOT_CREATE_CANONICAL, kHelix);
}

KVNResultCode KVNCrvPolyLineGet(KVNEntityHandle curve, KVNCrvPolyLineData* data) {
  return GetCurve<kernel::CurvePolyline>(curve, data, kPolyline);
}
KVNResultCode KVNCrvPolyLineCreate(const KVNCrvPolyLineData* data, KVNEntityHandle* curve) {
  return CreateCurve<kernel::CurvePolyline>(data, curve, KVN_CRV_POLYLINE_CANNOT_CREATE_CANONICAL, kPolyline);
}

KVNResultCode KVNCrvBlend02BoundaryGet(KVNEntityHandle curve, KVNCrvBlend02BoundaryData* data) {
  return GetCurve<Boundary>(curve, data, kBoundary);
}
KVNResultCode KVNCrvBlend02BoundaryCreate(const KVNCrvBlend02BoundaryData* data, KVNEntityHandle* curve) {
  // An unsound boundary is reported with the general error; the other kinds created through
  // CreateCurve pass a code of their own.
  return CreateCurve<Boundary>(data, curve, KVN_ERROR, kBoundary);
}

KVNResultCode KVNCrvCompositeGet(KVNEntityHandle curve, KVNCrvCompositeData* data) {
  return GetCurve<kernel::CurveComposite>(curve, data, kComposite);
}
KVNResultCode KVNCrvCompositeCreate(const KVNCrvCompositeData* data, KVNEntityHandle* curve) {
  return CreateCurve<kernel::CurveComposite>(data, curve, KVN_CRV_COMPOSITE_CANNOT_CREATE_CANONICAL, kComposite);
}

KVNResultCode KVNCrvEquationGet(KVNEntityHandle curve, KVNCrvEquationData* data) {
  return GetCurve<kernel::CurveEquation>(curve, data, kEquation);
}
KVNResultCode KVNCrvEquationCreate(const KVNCrvEquationData* data, KVNEntityHandle* curve) {
  return CreateCurve<kernel::CurveEquation>(data, curve, KVN_CRV_EQUATION_CANNOT_CREATE_CANONICAL, kEquation);
}

KVNResultCode KVNCrvIntersectionGet(KVNEntityHandle curve, KVNCrvIntersectionData* data) {
  return GetCurve<Intersection>(curve, data, kIntersection);
}
KVNResultCode KVNCrvIntersectionCreate(const KVNCrvIntersectionData* data, KVNEntityHandle* curve) {
  return CreateCurve<Intersection>(data, curve, KVN_CRV_INTERSECTION_CANNOT_CREATE_CANONICAL, kIntersection);
}

KVNResultCode KVNCrvTransformGet(KVNEntityHandle curve, KVNCrvTransformData* data) {
  return GetCurve<kernel::CurveTransform>(curve, data, kTransform);
}
KVNResultCode KVNCrvTransformCreate(const KVNCrvTransformData* data, KVNEntityHandle* curve) {
  // The base is looked up before anything else, so a wrong one is reported with the code of Need
  // and not as a curve that can't be created.
  return CreateCurve<kernel::CurveTransform>(data, curve, KVN_CRV_TRANSFORM_CANNOT_CREATE_CANONICAL, kTransform,
                                             [](const auto& data) { Need<Curve>(data.m_pBaseCurve); });
}

KVNResultCode KVNCrvOnSurfGet(KVNEntityHandle curve, KVNCrvOnSurfData* data) {
  return GetCurve<kernel::CurveOnSurface>(curve, data, kOnSurface);
}
KVNResultCode KVNCrvOnSurfCreate(const KVNCrvOnSurfData* data, KVNEntityHandle* curve) {
  return CreateCurve<kernel::CurveOnSurface>(data, curve, KVN_CRV_CRVONSURF_CANNOT_CREATE_CANONICAL, kOnSurface,
                                             [](const auto& data) {
                                               // The UV curve is looked up before the surface, so
                                               // when both are wrong, the error is that of the
                                               // curve.
                                               Need<Curve>(data.m_pUVCurve);
                                               Need<kernel::Surface>(data.m_pSurface);
                                             });
}

KVNResultCode KVNCrvOffsetGet(KVNEntityHandle curve, KVNCrvOffsetData* data) {
  return GetCurve<kernel::CurveOffset>(curve, data, kOffset);
}
KVNResultCode KVNCrvOffsetCreate(const KVNCrvOffsetData* data, KVNEntityHandle* curve) {
  // The base must exist before the frame is applied: Place transforms the whole offset curve, and
  // with it the base.
  return CreateCurve<kernel::CurveOffset>(data, curve, KVN_CRV_OFFSET_CANNOT_CREATE_CANONICAL, kOffset,
                                          [](const auto& data) { Need<Curve>(data.m_pBaseCurve); });
}
