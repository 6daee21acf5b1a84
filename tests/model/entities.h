// One entity of each type that the interface can make.
#pragma once

#include <deque>
#include <functional>
#include <vector>

#include "host.h"

namespace kvn::test {

class Entities {
 public:
  Entities() {
#define KVN_ENTITY(create, fill) Make(#create, api.create, [&]([[maybe_unused]] auto& data) { fill; });
#include "model/entities.inc"
#undef KVN_ENTITY
  }

  // The first of a type; null and a failure when there is none.
  KVNEntityHandle An(KVNEntityType type) const {
    for (KVNEntityHandle entity : made_) {
      if (TypeOf(entity) == type) return entity;
    }
    ADD_FAILURE() << "no " << api.KVNMiscGetEntityTypeMsg(type) << " was made further up";
    return nullptr;
  }
  const std::vector<KVNEntityHandle>& all() const { return made_; }

  static KVNEntityType TypeOf(KVNEntityHandle entity) {
    KVNEntityType type{};
    api.KVNEntityGetType(entity, &type);
    return type;
  }

 private:
  template <class D, class Fill>
  void Make(const char* name, KVNResultCode (*create)(const D*, KVNEntityHandle*), Fill fill) {
    D data = Prepared<D>();
    if constexpr (requires { data.m_sParameterization; }) {
      data.m_sParameterization.m_sInterval.m_dMax = 1;
      data.m_sParameterization.m_dCoeffA = 1;
    }
    if constexpr (requires { data.m_sUVParameterization; }) {
      data.m_sUVParameterization.m_sUVDomain.m_sMax = {sizeof(KVNVector2dData), 1, 1};
      data.m_sUVParameterization.m_dUCoeffA = data.m_sUVParameterization.m_dVCoeffA = 1;
    }
    fill(data);
    KVNEntityHandle entity = nullptr;
    EXPECT_EQ(create(&data, &entity), KVN_SUCCESS) << name;
    if (entity) made_.push_back(entity);
  }

  KVNEntityHandle* List(std::vector<KVNEntityHandle> handles) { return lists_.emplace_back(std::move(handles)).data(); }

  // What the lines of the list may use.
  char text[5] = "text";
  char* texts[2] = {text, text};
  double numbers[8] = {0, 0, 1, 1, 2, 2, 3, 3};
  KVNVector3dData points[4] = {{sizeof(KVNVector3dData), 0, 0, 0},
                               {sizeof(KVNVector3dData), 1, 0, 0},
                               {sizeof(KVNVector3dData), 1, 1, 0},
                               {sizeof(KVNVector3dData), 0, 1, 0}};
  KVNVector3dData point = Prepared<KVNVector3dData>();

  std::vector<KVNEntityHandle> made_;
  std::deque<std::vector<KVNEntityHandle>> lists_;
};

}  // namespace kvn::test
