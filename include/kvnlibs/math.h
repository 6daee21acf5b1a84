/* Functions that equation, transform and helix curves are defined with. */
#ifndef KVNLIBS_MATH_H
#define KVNLIBS_MATH_H

#include <kvnlibs/base.h>

KVN_BEGIN

/* The sum of coefficient i times t to the power of i. */
typedef struct KVNMathFct1DPolynomData {
  uint16_t m_usDataSize;
  uint32_t m_uiCoefficientCount;
  double* m_pdCoefficients;
} KVNMathFct1DPolynomData;
KVN_ASSERT_SIZE(KVNMathFct1DPolynomData, 16);

KVNResultCode KVNMathFct1DPolynomGet(KVNEntityHandle function, KVNMathFct1DPolynomData* data);
KVNResultCode KVNMathFct1DPolynomCreate(const KVNMathFct1DPolynomData* data, KVNEntityHandle* function);

/* Parameter 1 * cos(parameter 2 + parameter 3 * t) + parameter 4. */
typedef struct KVNMathFct1DTrigonometricData {
  uint16_t m_usDataSize;
  double m_dParameter1, m_dParameter2, m_dParameter3, m_dParameter4;
} KVNMathFct1DTrigonometricData;
KVN_ASSERT_SIZE(KVNMathFct1DTrigonometricData, 40);

KVNResultCode KVNMathFct1DTrigonometricGet(KVNEntityHandle function, KVNMathFct1DTrigonometricData* data);
KVNResultCode KVNMathFct1DTrigonometricCreate(const KVNMathFct1DTrigonometricData* data, KVNEntityHandle* function);

typedef struct KVNMathFct1DFractionData {
  uint16_t m_usDataSize;
  KVNEntityHandle m_pNumerator, m_pDenominator; /* 1D functions */
} KVNMathFct1DFractionData;
KVN_ASSERT_SIZE(KVNMathFct1DFractionData, 24);

KVNResultCode KVNMathFct1DFractionGet(KVNEntityHandle function, KVNMathFct1DFractionData* data);
KVNResultCode KVNMathFct1DFractionCreate(const KVNMathFct1DFractionData* data, KVNEntityHandle* function);

/* Parameter 2 * atan(parameter 1 * cos(parameter 4 + parameter 3 * t)) + parameter 5. */
typedef struct KVNMathFct1DArctanCosData {
  uint16_t m_usDataSize;
  double m_dParameter1, m_dParameter2, m_dParameter3, m_dParameter4, m_dParameter5;
} KVNMathFct1DArctanCosData;
KVN_ASSERT_SIZE(KVNMathFct1DArctanCosData, 48);

KVNResultCode KVNMathFct1DArctanCosGet(KVNEntityHandle function, KVNMathFct1DArctanCosData* data);
KVNResultCode KVNMathFct1DArctanCosCreate(const KVNMathFct1DArctanCosData* data, KVNEntityHandle* function);

/* The sum of coefficient i times function i, plus the last coefficient. */
typedef struct KVNMathFct1DCombinationData {
  uint16_t m_usDataSize;
  uint32_t m_uiFunctionCount;
  KVNEntityHandle* m_ppFunctions; /* 1D functions */
  double* m_pdCoefficients;       /* one more than functions */
} KVNMathFct1DCombinationData;
KVN_ASSERT_SIZE(KVNMathFct1DCombinationData, 24);

KVNResultCode KVNMathFct1DCombinationGet(KVNEntityHandle function, KVNMathFct1DCombinationData* data);
KVNResultCode KVNMathFct1DCombinationCreate(const KVNMathFct1DCombinationData* data, KVNEntityHandle* function);

/* Maps a point: matrix * point + vector. */
typedef struct KVNMathFct3DLinearData {
  uint16_t m_usDataSize;
  double m_adMatrix[9]; /* row by row */
  double m_adVector[3];
} KVNMathFct3DLinearData;
KVN_ASSERT_SIZE(KVNMathFct3DLinearData, 104);

KVNResultCode KVNMathFct3DLinearGet(KVNEntityHandle function, KVNMathFct3DLinearData* data);
KVNResultCode KVNMathFct3DLinearCreate(const KVNMathFct3DLinearData* data, KVNEntityHandle* function);

/* Kept as it was given; curves that use it can't be evaluated. */
typedef struct KVNMathFct3DNonLinearData {
  uint16_t m_usDataSize;
  KVNEntityHandle m_pFunction1, m_pFunction2; /* 3D functions or null */
  double m_dValue;
} KVNMathFct3DNonLinearData;
KVN_ASSERT_SIZE(KVNMathFct3DNonLinearData, 32);

KVNResultCode KVNMathFct3DNonLinearGet(KVNEntityHandle function, KVNMathFct3DNonLinearData* data);
KVNResultCode KVNMathFct3DNonLinearCreate(const KVNMathFct3DNonLinearData* data, KVNEntityHandle* function);

KVN_END

#endif
