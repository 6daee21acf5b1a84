// Whether a record comes back as it was given. The members of the structure are filled with values that differ:
//
//   RoundTrip(api.KVNGraphCameraCreate, api.KVNGraphCameraGet, &KVNGraphCameraData::m_sLocation, ...);
#pragma once

#include "host.h"

namespace kvn::test {

// Counts up, so that no two members look the same; flags are raised.
class Filler {
 public:
  void operator()(uint8_t& value) { value = 1; }
  void operator()(uint16_t& value) { value = static_cast<uint16_t>(next_++); }
  void operator()(uint32_t& value) { value = next_++; }
  void operator()(double& value) { value = next_++ + 0.5; }
  void operator()(KVNVector2dData& value) { (*this)(value.m_dX), (*this)(value.m_dY); }
  void operator()(KVNVector3dData& value) { (*this)(value.m_dX), (*this)(value.m_dY), (*this)(value.m_dZ); }

 private:
  uint32_t next_ = 1;
};

template <class T>
void ExpectSame(const T& a, const T& b) {
  EXPECT_EQ(a, b);
}
inline void ExpectSame(const KVNVector2dData& a, const KVNVector2dData& b) {
  EXPECT_EQ(a.m_dX, b.m_dX);
  EXPECT_EQ(a.m_dY, b.m_dY);
}
inline void ExpectSame(const KVNVector3dData& a, const KVNVector3dData& b) {
  EXPECT_EQ(a.m_dX, b.m_dX);
  EXPECT_EQ(a.m_dY, b.m_dY);
  EXPECT_EQ(a.m_dZ, b.m_dZ);
}

// An entity as the structure says.
template <class D>
KVNEntityHandle Make(KVNResultCode (*create)(const D*, KVNEntityHandle*), const D& data) {
  KVNEntityHandle entity = nullptr;
  EXPECT_EQ(create(&data, &entity), KVN_SUCCESS);
  return entity;
}

// What the library returns names the record: an entity, or the index of a table.
template <class D, class Name, class... Members>
void RoundTrip(KVNResultCode (*put)(const D*, Name*), KVNResultCode (*get)(Name, D*), Members... members) {
  SCOPED_TRACE(testing::Message() << "structure of " << sizeof(D) << " bytes");
  D given = Prepared<D>(), received = Prepared<D>();
  Filler fill;
  (fill(given.*members), ...);
  Name name{};
  ASSERT_EQ(put(&given, &name), KVN_SUCCESS);
  ASSERT_EQ(get(name, &received), KVN_SUCCESS);
  (ExpectSame(given.*members, received.*members), ...);
}

}  // namespace kvn::test
