/*
 * Translates mathematical functions between kernel objects and the plain structures of the C
 * interface, in both directions. For most kinds a constant record pairs structure members with
 * kernel members; the Get call reads through that record and the Create call builds from the same
 * one, so the two directions cannot drift apart. Combinations and linear functions are converted
 * by hand, since their arrays don't pair off member by member. Creation checks that need a result
 * code of their own run before the record is used.
 */
#include <kvnlibs/math.h>

#include "frame/fields.h"
#include "kernel/geometry/function.h"

using namespace kvn;
using kernel::Function1D;
using kernel::Function3D;

namespace kvn {

// Names the one member of this structure that points to an array. Structures that hold just
// numbers and handles have no such list here.
template <>
inline constexpr std::tuple kAllocated<KVNMathFct1DPolynomData>{&KVNMathFct1DPolynomData::m_pdCoefficients};
// Both arrays are filled by KVNMathFct1DCombinationGet, so a further array added there belongs in
// this list too.
template <>
inline constexpr std::tuple kAllocated<KVNMathFct1DCombinationData>{&KVNMathFct1DCombinationData::m_ppFunctions,
                                                                    &KVNMathFct1DCombinationData::m_pdCoefficients};

namespace {

using Polynomial = kernel::Function1DPolynomial;
// The count and the pointer describe one vector, so they form a single field and cannot be set
// apart from each other.
constexpr Record kPolynomial{Values{&KVNMathFct1DPolynomData::m_uiCoefficientCount,
                                    &KVNMathFct1DPolynomData::m_pdCoefficients, &Polynomial::coefficients}};

using Trigonometric = kernel::Function1DTrigonometric;
// The numbered parameters carry no meaning in their names, so this order is the contract: phase
// comes second and frequency third, the reverse of their order in kArctanCos.
constexpr Record kTrigonometric{Value{&KVNMathFct1DTrigonometricData::m_dParameter1, &Trigonometric::amplitude},
                                Value{&KVNMathFct1DTrigonometricData::m_dParameter2, &Trigonometric::phase},
                                Value{&KVNMathFct1DTrigonometricData::m_dParameter3, &Trigonometric::frequency},
                                Value{&KVNMathFct1DTrigonometricData::m_dParameter4, &Trigonometric::offset}};

using Fraction = kernel::Function1DFraction;
constexpr Record kFraction{Link{&KVNMathFct1DFractionData::m_pNumerator, &Fraction::numerator},
                           Link{&KVNMathFct1DFractionData::m_pDenominator, &Fraction::denominator}};

using ArctanCos = kernel::Function1DArctanCos;
// Here frequency precedes phase, unlike in kTrigonometric, so the two records cannot be copied
// from each other.
constexpr Record kArctanCos{Value{&KVNMathFct1DArctanCosData::m_dParameter1, &ArctanCos::a},
                            Value{&KVNMathFct1DArctanCosData::m_dParameter2, &ArctanCos::amplitude},
                            Value{&KVNMathFct1DArctanCosData::m_dParameter3, &ArctanCos::frequency},
                            Value{&KVNMathFct1DArctanCosData::m_dParameter4, &ArctanCos::phase},
                            Value{&KVNMathFct1DArctanCosData::m_dParameter5, &ArctanCos::offset}};

using NonLinear = kernel::Function3DNonLinear;
constexpr Record kNonLinear{Link{&KVNMathFct3DNonLinearData::m_pFunction1, &NonLinear::left},
                            Link{&KVNMathFct3DNonLinearData::m_pFunction2, &NonLinear::right},
                            Value{&KVNMathFct3DNonLinearData::m_dValue, &NonLinear::value}};

}  // namespace
}  // namespace kvn

KVNResultCode KVNMathFct1DPolynomGet(KVNEntityHandle function, KVNMathFct1DPolynomData* data) {
  return Get<Polynomial>(function, data, kPolynomial);
}
KVNResultCode KVNMathFct1DPolynomCreate(const KVNMathFct1DPolynomData* data, KVNEntityHandle* function) {
  return CreateOrLeave(data, function, [](const KVNMathFct1DPolynomData& data) {
    // A polynomial needs at least one coefficient; a count of zero is refused before the record
    // reads the array.
    Require(data.m_uiCoefficientCount, KVN_MATH_INCONSISTENT_DATA);
    return kPolynomial.Builds<Polynomial>()(data);
  });
}

KVNResultCode KVNMathFct1DTrigonometricGet(KVNEntityHandle function, KVNMathFct1DTrigonometricData* data) {
  return Get<Trigonometric>(function, data, kTrigonometric);
}
KVNResultCode KVNMathFct1DTrigonometricCreate(const KVNMathFct1DTrigonometricData* data, KVNEntityHandle* function) {
  return CreateOrLeave(data, function, kTrigonometric.Builds<Trigonometric>());
}

KVNResultCode KVNMathFct1DFractionGet(KVNEntityHandle function, KVNMathFct1DFractionData* data) {
  return Get<Fraction>(function, data, kFraction);
}
KVNResultCode KVNMathFct1DFractionCreate(const KVNMathFct1DFractionData* data, KVNEntityHandle* function) {
  return CreateOrLeave(data, function, [](const KVNMathFct1DFractionData& data) {
    // The numerator is tested first, so its code is the one reported when both handles are null.
    Require(data.m_pNumerator, KVN_MATH_FRACTION_INCONSISTENT_NUMERATOR);
    Require(data.m_pDenominator, KVN_MATH_FRACTION_INCONSISTENT_DENOMINATOR);
    return kFraction.Builds<Fraction>()(data);
  });
}

KVNResultCode KVNMathFct1DArctanCosGet(KVNEntityHandle function, KVNMathFct1DArctanCosData* data) {
  return Get<ArctanCos>(function, data, kArctanCos);
}
KVNResultCode KVNMathFct1DArctanCosCreate(const KVNMathFct1DArctanCosData* data, KVNEntityHandle* function) {
  return CreateOrLeave(data, function, kArctanCos.Builds<ArctanCos>());
}

KVNResultCode KVNMathFct1DCombinationGet(KVNEntityHandle function, KVNMathFct1DCombinationData* data) {
  using Combination = kernel::Function1DCombination;
  return Get<Combination>(function, data, [](const Combination& sum, KVNMathFct1DCombinationData& data) {
    // A sum without functions leaves the count and both pointers as they were handed in.
    if (sum.functions.empty()) return;
    CopyHandles(sum.functions, data.m_ppFunctions, data.m_uiFunctionCount);
    // There is one coefficient more than there are functions, which is why this array has no count
    // of its own.
    data.m_pdCoefficients = AllocateArray<double>(sum.functions.size() + 1);
    // The loop runs one step past the last function. With two functions and coefficients 3 and 5
    // the host gets 3, 5, -1; with a third coefficient 7 it gets 3, 5, 7.
    for (size_t i = 0; i <= sum.functions.size(); ++i)
      data.m_pdCoefficients[i] = i < sum.coefficients.size() ? sum.coefficients[i] : -1;  // -1: none
  });
}
KVNResultCode KVNMathFct1DCombinationCreate(const KVNMathFct1DCombinationData* data, KVNEntityHandle* function) {
  return CreateOrLeave(data, function, [](const KVNMathFct1DCombinationData& data) {
    Require(data.m_uiFunctionCount, KVN_MATH_INCONSISTENT_DATA);
    const auto functions = ObjectsOf<Function1D>(data.m_ppFunctions, data.m_uiFunctionCount);
    // The host must supply one number more than it has functions. The count is widened before the
    // addition, so the largest 32-bit count does not wrap to zero.
    const auto coefficients = ArrayOf(data.m_pdCoefficients, size_t{data.m_uiFunctionCount} + 1);
    auto sum = kernel::Make<kernel::Function1DCombination>();
    // The handles were resolved before the object was made, so a handle that is refused leaves no
    // half-filled sum behind.
    sum->functions = RefsTo(functions);
    sum->coefficients.assign(coefficients.begin(), coefficients.end());
    return sum;
  });
}

KVNResultCode KVNMathFct3DLinearGet(KVNEntityHandle function, KVNMathFct3DLinearData* data) {
  using Linear = kernel::Function3DLinear;
  return Get<Linear>(function, data, [](const Linear& linear, KVNMathFct3DLinearData& data) {
    const auto copy = [](kernel::Vec3 v, double* to) { to[0] = v.x, to[1] = v.y, to[2] = v.z; };
    // The matrix is stored row after row: row 1 goes to entries 3, 4 and 5.
    for (int i = 0; i < 3; ++i) copy(linear.rows[i], &data.m_adMatrix[3 * i]);
    copy(linear.vector, data.m_adVector);
  });
}
KVNResultCode KVNMathFct3DLinearCreate(const KVNMathFct3DLinearData* data, KVNEntityHandle* function) {
  return CreateOrLeave(data, function, [](const KVNMathFct3DLinearData& data) {
    auto linear = kernel::Make<kernel::Function3DLinear>();
    // Reads the same row-by-row layout that KVNMathFct3DLinearGet writes; changing one without the
    // other would transpose or scramble the matrix.
    for (int i = 0; i < 3; ++i)
      linear->rows[i] = {data.m_adMatrix[3 * i], data.m_adMatrix[3 * i + 1], data.m_adMatrix[3 * i + 2]};
    linear->vector = {data.m_adVector[0], data.m_adVector[1], data.m_adVector[2]};
    return linear;
  });
}

KVNResultCode KVNMathFct3DNonLinearGet(KVNEntityHandle function, KVNMathFct3DNonLinearData* data) {
  return Get<NonLinear>(function, data, kNonLinear);
}
KVNResultCode KVNMathFct3DNonLinearCreate(const KVNMathFct3DNonLinearData* data, KVNEntityHandle* function) {
  return CreateOrLeave(data, function, kNonLinear.Builds<NonLinear>());
}
