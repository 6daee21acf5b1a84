// What is created from a structure comes back in it.
#pragma once

#include <functional>
#include <vector>

#include "host.h"

namespace kvn::test {

// Lets a test create an entity from a structure, read it back and compare the two. The overloads
// of Same compare structures member by member and exactly, without tolerance. RoundTripTest builds
// on them: Framed supplies a placed structure, ExpectBack makes the round trip, ExpectElements
// compares arrays, and Refusal covers structures that must be turned down. What Get hands out
// stays valid until TearDown, so tests can look at the arrays after ExpectBack.
inline KVNVector3dData Vector(double x, double y, double z) { return {sizeof(KVNVector3dData), x, y, z}; }
inline KVNIntervalData Interval(double min, double max) { return {sizeof(KVNIntervalData), min, max}; }

// Members of two structures, compared by value.
template <class T>
bool Same(const T& a, const T& b) {
  if constexpr (std::is_same_v<T, KVNVector3dData>) return a.m_dX == b.m_dX && a.m_dY == b.m_dY && a.m_dZ == b.m_dZ;
  else if constexpr (std::is_same_v<T, KVNVector2dData>) return a.m_dX == b.m_dX && a.m_dY == b.m_dY;
  else if constexpr (std::is_same_v<T, KVNIntervalData>) return a.m_dMin == b.m_dMin && a.m_dMax == b.m_dMax;
  else return a == b;
}
template <class D, class... T>
bool Same(const D& a, const D& b, T D::*... members) {
  // Pointer members are compared as addresses. That is right for entity handles but not for
  // arrays, which go through ExpectElements.
  return a.m_usDataSize == b.m_usDataSize && (Same(a.*members, b.*members) && ...);
}
// Not being a template, this overload is preferred to the general ones when two transformations
// are compared.
inline bool Same(const KVNMiscCartesianTransformationData& a, const KVNMiscCartesianTransformationData& b) {
  using D = KVNMiscCartesianTransformationData;
  return Same(a, b, &D::m_sOrigin, &D::m_sXAxis, &D::m_sYAxis, &D::m_sScale);
}
inline bool Same(const KVNParameterizationData& a, const KVNParameterizationData& b) {
  using D = KVNParameterizationData;
  return Same(a, b, &D::m_sInterval, &D::m_dCoeffA, &D::m_dCoeffB);
}

inline bool Same(const KVNUVParameterizationData& a, const KVNUVParameterizationData& b) {
  using D = KVNUVParameterizationData;
  // The domain is a structure within the structure, so its corners are named here and compared on
  // their own.
  return Same(a.m_sUVDomain, b.m_sUVDomain, &KVNDomainData::m_sMin, &KVNDomainData::m_sMax) &&
         Same(a, b, &D::m_bSwapUV, &D::m_dUCoeffA, &D::m_dVCoeffA, &D::m_dUCoeffB, &D::m_dVCoeffB);
}

class RoundTripTest : public HostTest {
 protected:
  void TearDown() override {
    // The arrays are given back through the API, before the base class does its own part of the
    // teardown.
    for (auto& release : releases_) release();
    HostTest::TearDown();
  }

  // Placed and scaled, and seen from 0.25 to 0.75, which is 0.5 to 1.5 of the definition. Of a surface that is its v;
  // the shown v, 0 to 0.25, is 1 to 0.5 of its u.
  template <class D>
  static D Framed() {
    D data = Prepared<D>();
    data.m_sTransformation.m_sOrigin = Vector(1, 2, 3);
    data.m_sTransformation.m_sXAxis = Vector(0, 1, 0);
    data.m_sTransformation.m_sYAxis = Vector(0, 0, 1);
    // Unequal factors, one of them negative, so swapped or unsigned ones would show. A curve that
    // needs an even scale must replace this.
    data.m_sTransformation.m_sScale = Vector(2, 3, -1);
    if constexpr (requires { data.m_sParameterization; }) {
      data.m_sParameterization.m_sInterval = Interval(0.25, 0.75);
      data.m_sParameterization.m_dCoeffA = 2;
    } else {
      KVNUVParameterizationData& parameters = data.m_sUVParameterization;
      parameters.m_sUVDomain.m_sMin = {sizeof(KVNVector2dData), 0.25, 0};
      parameters.m_sUVDomain.m_sMax = {sizeof(KVNVector2dData), 0.75, 0.25};
      parameters.m_bSwapUV = 1;
      parameters.m_dUCoeffA = 2;
      // The shown v maps to -2 * 0 + 1 = 1 and -2 * 0.25 + 1 = 0.5, so this direction also runs
      // backwards. Such values are exact in binary and survive an exact comparison.
      parameters.m_dVCoeffA = -2, parameters.m_dVCoeffB = 1;
    }
    return data;
  }

  // Creates the entity and expects the members back. The structure keeps what Get filled in, for a look at its arrays.
  template <class D, class... T>
  KVNEntityHandle ExpectBack(KVNResultCode (*create)(const D*, KVNEntityHandle*),
                             KVNResultCode (*get)(KVNEntityHandle, D*), D& data, T D::*... members) {
    // Get writes into data, so the input is kept for the comparison.
    const D given = data;
    KVNEntityHandle entity = nullptr;
    EXPECT_EQ(create(&given, &entity), KVN_SUCCESS);
    EXPECT_EQ(get(entity, &data), KVN_SUCCESS);
    // The release holds its own copy of the filled structure, so the caller may change or reuse
    // data afterwards without losing the arrays.
    releases_.push_back([get, data]() mutable { get(nullptr, &data); });
    EXPECT_TRUE(Same(given, data, members...));
    // Curves have this member and surfaces the UV one below. Math functions have neither, so for
    // them only the named members are compared.
    if constexpr (requires { data.m_sParameterization; }) {
      EXPECT_EQ(data.m_bIs2D, given.m_bIs2D);
      EXPECT_TRUE(Same(data.m_sTransformation, given.m_sTransformation));
      EXPECT_TRUE(Same(data.m_sParameterization, given.m_sParameterization));
    }
    if constexpr (requires { data.m_sUVParameterization; }) {
      EXPECT_TRUE(Same(data.m_sTransformation, given.m_sTransformation));
      EXPECT_TRUE(Same(data.m_sUVParameterization, given.m_sUVParameterization));
    }
    return entity;
  }
  // What a create function answers for a changed structure.
  template <class D, class Change>
  KVNResultCode Refusal(KVNResultCode (*create)(const D*, KVNEntityHandle*), Change change) {
    D data = Framed<D>();
    change(data);
    // A value that is neither null nor a real entity, so both a cleared and a newly set handle
    // would be noticed.
    const auto untouched = reinterpret_cast<KVNEntityHandle>(&data);
    KVNEntityHandle entity = untouched;
    const KVNResultCode code = create(&data, &entity);
    EXPECT_EQ(entity, untouched);
    return code;
  }
  template <class T>
  static void ExpectElements(const T* given, const T* back, size_t count) {
    // Stops here on a null array, before the loop would read from it. ASSERT leaves only this
    // function, and the test goes on.
    ASSERT_TRUE(back);
    for (size_t i = 0; i < count; ++i) EXPECT_TRUE(Same(given[i], back[i])) << "element " << i;
  }

 private:
  std::vector<std::function<void()>> releases_;
};

}  // namespace kvn::test
