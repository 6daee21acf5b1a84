/* Surfaces: their definitions, and what can be asked of any of them. */
#ifndef KVNLIBS_SURFACE_H
#define KVNLIBS_SURFACE_H

#include <kvnlibs/curve.h>

KVN_BEGIN

/* The surface's own parameters are m_dUCoeffA * u + m_dUCoeffB and m_dVCoeffA * v + m_dVCoeffB, where (u, v) runs through
   the domain. When swapped, u leads to the second of them and v to the first. The plain case is 1, 0 and not swapped.
   -12345 and 12345 in the domain stand for a direction without end. */
typedef struct KVNUVParameterizationData {
  uint16_t m_usDataSize;
  KVNDomainData m_sUVDomain;
  uint8_t m_bSwapUV;
  double m_dUCoeffA, m_dVCoeffA;
  double m_dUCoeffB, m_dVCoeffB;
} KVNUVParameterizationData;
KVN_ASSERT_SIZE(KVNUVParameterizationData, 104);

/* Every structure of a surface but the NURBS one begins with these members. The definitions below hold before the
   transformation, and in the surface's own parameters. */
#define KVN_SURFACE_FRAME                               \
  uint16_t m_usDataSize;                                \
  KVNMiscCartesianTransformationData m_sTransformation; \
  KVNUVParameterizationData m_sUVParameterization;

typedef struct KVNSurfBaseData {
  KVN_SURFACE_FRAME
} KVNSurfBaseData;
KVN_ASSERT_SIZE(KVNSurfBaseData, 256);

/* (u, v, 0) */
typedef struct KVNSurfPlaneData {
  KVN_SURFACE_FRAME
} KVNSurfPlaneData;
KVN_ASSERT_SIZE(KVNSurfPlaneData, 256);

/* (r cos u, r sin u, v) */
typedef struct KVNSurfCylinderData {
  KVN_SURFACE_FRAME
  double m_dRadius;
} KVNSurfCylinderData;
KVN_ASSERT_SIZE(KVNSurfCylinderData, 264);

/* As the cylinder, with the radius r + v tan(semi-angle). */
typedef struct KVNSurfConeData {
  KVN_SURFACE_FRAME
  double m_dRadius, m_dSemiAngle; /* in radians */
  uint8_t m_bFlag;                /* kept as given */
} KVNSurfConeData;
KVN_ASSERT_SIZE(KVNSurfConeData, 280);

/* (r cos v cos u, r cos v sin u, r sin v) */
typedef struct KVNSurfSphereData {
  KVN_SURFACE_FRAME
  double m_dRadius;
} KVNSurfSphereData;
KVN_ASSERT_SIZE(KVNSurfSphereData, 264);

/* ((r1 + r2 cos v) cos u, (r1 + r2 cos v) sin u, r2 sin v) */
typedef struct KVNSurfTorusData {
  KVN_SURFACE_FRAME
  double m_dRadius1, m_dRadius2;
} KVNSurfTorusData;
KVN_ASSERT_SIZE(KVNSurfTorusData, 272);

/* Control point i, j is entry i * m_uiVControlPointCount + j, not multiplied by its weight. */
typedef struct KVNSurfNurbsData {
  uint16_t m_usDataSize;
  uint32_t m_eKnotKind, m_eSurfaceForm; /* always 1 and 9 */
  uint32_t m_uiUDegree, m_uiVDegree;
  uint32_t m_uiUKnotCount, m_uiVKnotCount; /* control points + degree + 1 */
  uint32_t m_uiUControlPointCount, m_uiVControlPointCount;
  double *m_pdUKnots, *m_pdVKnots; /* each as often as its multiplicity */
  double* m_pdWeights;             /* null: not rational */
  KVNVector3dData* m_pControlPoints;
} KVNSurfNurbsData;
KVN_ASSERT_SIZE(KVNSurfNurbsData, 72);

/* curve(u) + v * direction */
typedef struct KVNSurfExtrusionData {
  KVN_SURFACE_FRAME
  KVNEntityHandle m_pCurve;
  KVNVector3dData m_sDirection;
} KVNSurfExtrusionData;
KVN_ASSERT_SIZE(KVNSurfExtrusionData, 296);

/* curve(v), turned about the axis by the angle u */
typedef struct KVNSurfRevolutionData {
  KVN_SURFACE_FRAME
  KVNEntityHandle m_pCurve;
  KVNVector3dData m_sAxisOrigin, m_sAxisDirection;
} KVNSurfRevolutionData;
KVN_ASSERT_SIZE(KVNSurfRevolutionData, 328);

/* (1 - v) * curve 1(u) + v * curve 2(u) */
typedef struct KVNSurfRuledData {
  KVN_SURFACE_FRAME
  KVNEntityHandle m_pHandle1, m_pHandle2;
} KVNSurfRuledData;
KVN_ASSERT_SIZE(KVNSurfRuledData, 272);

/* curve 1(u) + curve 2(v) - vector */
typedef struct KVNSurfFromCurvesData {
  KVN_SURFACE_FRAME
  KVNVector3dData m_sVector;
  KVNEntityHandle m_pHandle1, m_pHandle2;
} KVNSurfFromCurvesData;
KVN_ASSERT_SIZE(KVNSurfFromCurvesData, 304);

/* A circle about the centre curve at v, across its tangent and beginning on the side of the origin curve; u is its angle. */
typedef struct KVNSurfPipeData {
  KVN_SURFACE_FRAME
  double m_dRadius;
  KVNEntityHandle m_pHandle1, m_pHandle2; /* origin curve, centre curve */
} KVNSurfPipeData;
KVN_ASSERT_SIZE(KVNSurfPipeData, 280);

/* A pipe whose circles begin at the origin curve. */
typedef struct KVNSurfBlend01Data {
  KVN_SURFACE_FRAME
  KVNEntityHandle m_pHandle1, m_pHandle2, m_pHandle3; /* centre curve, origin curve, tangent curve or null */
} KVNSurfBlend01Data;
KVN_ASSERT_SIZE(KVNSurfBlend01Data, 280);

/* base surface + distance * its normal; the transformation isn't used */
typedef struct KVNSurfOffsetData {
  KVN_SURFACE_FRAME
  KVNEntityHandle m_pBaseSurface;
  double m_dOffsetDistance;
} KVNSurfOffsetData;
KVN_ASSERT_SIZE(KVNSurfOffsetData, 272);

/* x, y and z of the base surface are radius, angle and height. */
typedef struct KVNSurfCylindricalData {
  KVN_SURFACE_FRAME
  KVNEntityHandle m_pBaseSurface;
} KVNSurfCylindricalData;
KVN_ASSERT_SIZE(KVNSurfCylindricalData, 264);

/* The 3D function of each point of the base surface. */
typedef struct KVNSurfTransformData {
  KVN_SURFACE_FRAME
  KVNEntityHandle m_pTransformationFunction, m_pBaseSurface;
} KVNSurfTransformData;
KVN_ASSERT_SIZE(KVNSurfTransformData, 272);

/* A rolling-ball blend, kept as the source system gave it. */
typedef struct KVNSurfBlend02Data {
  KVN_SURFACE_FRAME
  KVNEntityHandle m_pHandle1, m_pHandle2, m_pHandle3, m_pHandle4, m_pHandle5;
  uint8_t m_bFlag1, m_bFlag2, m_bFlag3;
  double m_dSignedValue1, m_dSignedValue2;
  uint8_t m_bVariant;
  KVNEntityHandle m_pHandle6, m_pHandle7;
} KVNSurfBlend02Data;
KVN_ASSERT_SIZE(KVNSurfBlend02Data, 344);

/* A fillet given at N sections, kept as the source system gave it. */
typedef struct KVNSurfBlend03Data {
  KVN_SURFACE_FRAME
  uint32_t m_uiSectionCount; /* N */
  double* m_pdValues1;
  uint32_t* m_puiValues;
  KVNVector3dData* m_pPoints1; /* 3 N of each kind of points */
  double* m_pdValues2;
  KVNVector3dData* m_pPoints2;
  double* m_pdValues3;
  KVNVector3dData* m_pPoints3;
  double* m_pdValues4;
  double m_dValue1;
  double m_dValue2, m_dValue3;
  uint32_t m_auiParameters[6];
  uint8_t m_bFlag1, m_bFlag2, m_bFlag3;
  uint32_t m_uiExtraCount;
  double* m_pdExtraValues;
  double m_dValue4; /* 0 stands for m_dValue1 */
} KVNSurfBlend03Data;
KVN_ASSERT_SIZE(KVNSurfBlend03Data, 400);

KVNResultCode KVNSurfBaseGet(KVNEntityHandle surface, KVNSurfBaseData* data); /* any surface */
KVNResultCode KVNSurfPlaneGet(KVNEntityHandle surface, KVNSurfPlaneData* data);
KVNResultCode KVNSurfPlaneCreate(const KVNSurfPlaneData* data, KVNEntityHandle* surface);
KVNResultCode KVNSurfCylinderGet(KVNEntityHandle surface, KVNSurfCylinderData* data);
KVNResultCode KVNSurfCylinderCreate(const KVNSurfCylinderData* data, KVNEntityHandle* surface);
KVNResultCode KVNSurfConeGet(KVNEntityHandle surface, KVNSurfConeData* data);
KVNResultCode KVNSurfConeCreate(const KVNSurfConeData* data, KVNEntityHandle* surface);
KVNResultCode KVNSurfSphereGet(KVNEntityHandle surface, KVNSurfSphereData* data);
KVNResultCode KVNSurfSphereCreate(const KVNSurfSphereData* data, KVNEntityHandle* surface);
KVNResultCode KVNSurfTorusGet(KVNEntityHandle surface, KVNSurfTorusData* data);
KVNResultCode KVNSurfTorusCreate(const KVNSurfTorusData* data, KVNEntityHandle* surface);
KVNResultCode KVNSurfNurbsGet(KVNEntityHandle surface, KVNSurfNurbsData* data);
KVNResultCode KVNSurfNurbsCreate(const KVNSurfNurbsData* data, KVNEntityHandle* surface);
KVNResultCode KVNSurfExtrusionGet(KVNEntityHandle surface, KVNSurfExtrusionData* data);
KVNResultCode KVNSurfExtrusionCreate(const KVNSurfExtrusionData* data, KVNEntityHandle* surface);
KVNResultCode KVNSurfRevolutionGet(KVNEntityHandle surface, KVNSurfRevolutionData* data);
KVNResultCode KVNSurfRevolutionCreate(const KVNSurfRevolutionData* data, KVNEntityHandle* surface);
KVNResultCode KVNSurfRuledGet(KVNEntityHandle surface, KVNSurfRuledData* data);
KVNResultCode KVNSurfRuledCreate(const KVNSurfRuledData* data, KVNEntityHandle* surface);
KVNResultCode KVNSurfFromCurvesGet(KVNEntityHandle surface, KVNSurfFromCurvesData* data);
KVNResultCode KVNSurfFromCurvesCreate(const KVNSurfFromCurvesData* data, KVNEntityHandle* surface); /* not offered */
KVNResultCode KVNSurfPipeGet(KVNEntityHandle surface, KVNSurfPipeData* data);
KVNResultCode KVNSurfPipeCreate(const KVNSurfPipeData* data, KVNEntityHandle* surface);
KVNResultCode KVNSurfOffsetGet(KVNEntityHandle surface, KVNSurfOffsetData* data);
KVNResultCode KVNSurfOffsetCreate(const KVNSurfOffsetData* data, KVNEntityHandle* surface);
KVNResultCode KVNSurfCylindricalGet(KVNEntityHandle surface, KVNSurfCylindricalData* data);
KVNResultCode KVNSurfCylindricalCreate(const KVNSurfCylindricalData* data, KVNEntityHandle* surface);
KVNResultCode KVNSurfTransformGet(KVNEntityHandle surface, KVNSurfTransformData* data);
KVNResultCode KVNSurfTransformCreate(const KVNSurfTransformData* data, KVNEntityHandle* surface);
KVNResultCode KVNSurfBlend01Get(KVNEntityHandle surface, KVNSurfBlend01Data* data);
KVNResultCode KVNSurfBlend01Create(const KVNSurfBlend01Data* data, KVNEntityHandle* surface);
KVNResultCode KVNSurfBlend02Get(KVNEntityHandle surface, KVNSurfBlend02Data* data);
KVNResultCode KVNSurfBlend02Create(const KVNSurfBlend02Data* data, KVNEntityHandle* surface);
KVNResultCode KVNSurfBlend03Get(KVNEntityHandle surface, KVNSurfBlend03Data* data);
KVNResultCode KVNSurfBlend03Create(const KVNSurfBlend03Data* data, KVNEntityHandle* surface);

KVNResultCode KVNEntityIsSurface(KVNEntityHandle entity, uint8_t* isSurface);
KVNResultCode KVNSurfGetDomain(KVNEntityHandle surface, KVNDomainData* domain);
KVNResultCode KVNSurfIsPeriodic(KVNEntityHandle surface, uint8_t* isUPeriodic, uint8_t* isVPeriodic); /* may be null */

/* The surface, or a part of it, as NURBS within the tolerance. Keeping the parameterisation, it passes each point at the
   same (u, v); without, the form may be simpler. Released by KVNSurfNurbsGet with a null surface. */
KVNResultCode KVNSurfBaseGetAsNurbs(KVNEntityHandle surface, double tolerance, uint8_t keepParameterization,
                                    KVNSurfNurbsData* data);
KVNResultCode KVNSurfBaseWithDomainGetAsNurbs(KVNEntityHandle surface, const KVNDomainData* domain, double tolerance,
                                              uint8_t keepParameterization, KVNSurfNurbsData* data);

/* The point and its derivatives, up to the third in each direction: entry i * (derivativeCount + 1) + j is derived i times
   by u and j times by v. */
KVNResultCode KVNSurfEvaluate(KVNEntityHandle surface, const KVNVector2dData* uv, uint32_t derivativeCount,
                              KVNVector3dData* results);
/* Of unit length. At a pole it is the normal that the surface has around it. */
KVNResultCode KVNSurfEvaluateNormal(KVNEntityHandle surface, const KVNVector2dData* uv, KVNVector3dData* normal);

/* Whether parameters collapse at the point, as at the pole of a sphere, and whether it has a normal all the same, as the
   pole has and the apex of a cone hasn't (hasNormal may be null). */
KVNResultCode KVNSurfIsDegenerated(KVNEntityHandle surface, const KVNVector2dData* uv, double tolerance,
                                   uint8_t* isDegenerated, uint8_t* hasNormal);
/* Whether the surface has no edge at the point when it is crossed along u, and along v. The tolerance is an angle. */
KVNResultCode KVNSurfIsG1Continuous(KVNEntityHandle surface, const KVNVector2dData* uv, double tolerance,
                                    uint8_t* isContinuousInU, uint8_t* isContinuousInV);

/* All perpendicular feet of the point on the surface and, when none is as near, the nearest point of its border; the
   nearest comes first. A null surface releases the arrays. distances may be null. */
KVNResultCode KVNSurfProjectPoint(KVNEntityHandle surface, const KVNVector3dData* point, uint32_t* solutionCount,
                                  KVNVector2dData** uvs, double** distances);
/* The nearest place that is reached downhill from startUV. distance may be null. */
KVNResultCode KVNSurfLocalProjectPoint(KVNEntityHandle surface, const KVNVector3dData* point,
                                       const KVNVector2dData* startUV, uint8_t* found, KVNVector2dData* uv,
                                       double* distance);

/* A new plane, cylinder, cone, sphere or torus that covers the same place within the tolerance, in parameters
   of its own. kinds admits kKVNTypeSurfPlane and so on; null admits them all. resultKind receives a KVNAnalyticKind. */
KVNResultCode KVNSimplifySurfaceWithAnalytics(KVNEntityHandle surface, double tolerance, uint32_t kindCount,
                                              const int32_t* kinds, KVNEntityHandle* result, int32_t* resultKind);
KVNResultCode KVNGetSurfaceAsAnalytic(KVNEntityHandle surface, double tolerance, KVNEntityHandle* result,
                                      int32_t* resultKind);
/* The same for the surface of a face; it need only fit where the face is. */
KVNResultCode KVNSimplifyFaceWithAnalytics(KVNEntityHandle face, double tolerance, uint32_t kindCount,
                                           const int32_t* kinds, KVNEntityHandle* result, int32_t* resultKind);

KVN_END

#endif
