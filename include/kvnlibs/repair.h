/* Mending and simplifying bodies: sewing, other kinds of curves and surfaces, who holds a piece of topology. */
#ifndef KVNLIBS_REPAIR_H
#define KVNLIBS_REPAIR_H

#include <kvnlibs/shared.h>

KVN_BEGIN

/* --- sewing */

typedef struct KVNSewOptionsData {
  uint16_t m_usDataSize;
  uint8_t m_bSewOption; /* 1: sews also where more than two faces meet */
} KVNSewOptionsData;
KVN_ASSERT_SIZE(KVNSewOptionsData, 4);

/* Joins B-rep models where their borders lie within the tolerance of each other; what closes becomes a solid. Open
   models are sewn by themselves first, then with those of the same name, then all together. 0.01 mm suits faces from
   IGES files. Names, attributes and colours go with the faces.

   The first argument is the address of the pointer to their handles, the tolerance is in their units. The new models
   belong to the caller, those that sewing didn't change come as copies; the given ones stay as they are. Without options:
   as with m_bSewOption 0. */
KVNResultCode KVNSewBrep(const KVNEntityHandle* const* brep_models, uint32_t count, double tolerance,
                         const KVNSewOptionsData* options, KVNEntityHandle** sewn, uint32_t* sewn_count);
/* The same within each part and each set of a model, for what is shown. New models take the places of the old ones, and
   links of markups and views lead to them. The tolerance is in millimetres. KVN_BREAK when the host stopped it: the
   model is then as it was. */
KVNResultCode KVNAsmModelFileSew(const KVNEntityHandle* model_file, double tolerance, const KVNSewOptionsData* options);

/* --- other kinds of curves and surfaces */

typedef struct KVNCopyAndAdaptBrepModelData {
  uint16_t m_usDataSize;
  uint8_t m_bAdaptOption; /* accepted and means nothing, like the switches below */
  double m_dTolerance;    /* in the units of the body, 0 for 0.0001; a ten-millionth of its size at most */
  uint8_t m_abFirstSwitches[3];
  uint8_t m_abSecondSwitches[3];
  uint32_t m_uiAllowedSurfacesSize;
  uint32_t* m_puiAllowedSurfaces; /* KVNEntityType of each kind that may stay; all others become NURBS */
  uint32_t m_uiAllowedCurvesSize;
  uint32_t* m_puiAllowedCurves;
  uint8_t m_bContinueOnError; /* 1: what can't be had as NURBS stays as it is, and the rest is done */
  uint8_t m_bFourthSwitch;
  uint8_t m_bFifthSwitch;
} KVNCopyAndAdaptBrepModelData;
KVN_ASSERT_SIZE(KVNCopyAndAdaptBrepModelData, 64);

/* A copy of a B-rep model with the allowed kinds of curves and surfaces only. New NURBS have the parameters of what
   they replace. With m_bContinueOnError a failure may come with a model. A body that would be another one afterwards
   stays as it is, with KVN_TOOLS_NURBSCONVERT_GENERAL_FAILURE. */
KVNResultCode KVNCopyAndAdaptBrepModel(KVNEntityHandle brep_model, const KVNCopyAndAdaptBrepModelData* data,
                                       KVNEntityHandle* adapted);
/* Also tells what stayed, one fault after the other: entity type, result code, number of positions, positions. These
   are connex, shell and face, for an edge loop and co-edge too. The caller releases the array. */
KVNResultCode KVNCopyAndAdaptBrepModelAdvanced(KVNEntityHandle brep_model, const KVNCopyAndAdaptBrepModelData* data,
                                               KVNEntityHandle* adapted, uint32_t* fault_count, uint32_t** faults);
KVNResultCode KVNCopyAndAdaptBrepModelAdvancedForOCC(KVNEntityHandle brep_model,
                                                     const KVNCopyAndAdaptBrepModelData* data, KVNEntityHandle* adapted,
                                                     uint32_t* fault_count, uint32_t** faults);
/* The parameters of all NURBS surfaces run from 0 to 1. */
KVNResultCode KVNCopyAndAdaptBrepModelUnitize(KVNEntityHandle brep_model, const KVNCopyAndAdaptBrepModelData* data,
                                              KVNEntityHandle* adapted);

typedef struct KVNAdaptBrepFaultData {
  KVNEntityHandle m_pEntity; /* the new B-rep model */
  uint32_t m_uiFaultsSize;
  uint32_t* m_puiFaults; /* as above */
} KVNAdaptBrepFaultData;
KVN_ASSERT_SIZE(KVNAdaptBrepFaultData, 24);

/* Puts adapted copies in the places of all B-rep models of a model file; links of markups and views lead to them. With
   m_bContinueOnError faults give KVN_TOOLS_CONTINUE_ON_ERROR; without, or when the host stops it, the model is as it
   was. The Advanced forms release an array of faults when they are called without a model file. */
KVNResultCode KVNAdaptAndReplaceAllBrepInModelFile(KVNEntityHandle model_file,
                                                   const KVNCopyAndAdaptBrepModelData* data);
KVNResultCode KVNAdaptAndReplaceAllBrepInModelFileAdvanced(KVNEntityHandle model_file,
                                                           const KVNCopyAndAdaptBrepModelData* data,
                                                           uint32_t* fault_count, KVNAdaptBrepFaultData** faults);
KVNResultCode KVNAdaptAndReplaceAllBrepInModelFileAdvancedForOCC(KVNEntityHandle model_file,
                                                                 const KVNCopyAndAdaptBrepModelData* data,
                                                                 uint32_t* fault_count, KVNAdaptBrepFaultData** faults);

/* The way back: surfaces and curves that are planes, cylinders, cones, spheres, tori, lines and circles within the
   tolerance, in millimetres, become these. Kinds are KVNEntityTypes; null admits all. Parts that are stretched more in
   one direction than in others stay as they are. */
KVNResultCode KVNSimplifyModelFileWithAnalytics(KVNEntityHandle model_file, double tolerance, uint32_t kind_count,
                                                const uint32_t* kinds);
KVNResultCode KVNSimplifyModelFileCurveAndSurfaceAsAnalytic(KVNEntityHandle model_file, double tolerance);

/* --- owners of topology */

typedef struct KVNTopoItemOwnersManager KVNTopoItemOwnersManager;

typedef struct KVNTopoItemOwner {
  KVNEntityHandle m_pOwner;
  struct KVNTopoItemOwner* m_pNext; /* null for the last */
} KVNTopoItemOwner;

/* Knows who holds each shell, face, loop, co-edge, edge and vertex of a B-rep model, as it is now. Without a model:
   deletes the manager. */
KVNResultCode KVNTopoItemOwnersManagerGet(KVNEntityHandle brep_model, KVNTopoItemOwnersManager** manager);
/* Co-edges own edges, edges vertices. The list belongs to the manager. */
KVNResultCode KVNTopoItemOwnersGet(KVNTopoItemOwnersManager* manager, KVNEntityHandle item, KVNTopoItemOwner** owner);

KVN_END

#endif
