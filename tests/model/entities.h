// One entity of each type that the interface can make; bare, or filled with values that differ.
#pragma once

#include <deque>
#include <functional>
#include <vector>

#include "host.h"
#include "model/members.h"

namespace kvn::test {

// Makes a series of entities in its constructor, one Make call for each entry of entities.inc, and
// keeps the handles in the order of creation. An entry can use earlier ones through An. When
// Filled is asked for, FillMembers first gives entities outside geometry generated values, which
// the entry's own code may then replace. Generated texts and handle lists are kept here for as
// long as the object lives, because the data points at them.
class Entities {
 public:
  enum Content { Bare, Filled };

  explicit Entities(Content content = Bare) : content_(content) {
// The entries run in the constructor's body, when the members declared further down are already
// initialized, so they can use points or numbers.
#define KVN_ENTITY(create, fill) Make(TypeOf(#create), api.create, [&]([[maybe_unused]] auto& data) { fill; });
#include "model/entities.inc"
#undef KVN_ENTITY
  }

  // The last one that was made of a type; null and a failure when there is none.
  KVNEntityHandle An(KVNEntityType type) const {
    for (size_t i = made_.size(); i-- > 0;)
      if (TypeOf(made_[i]) == type) return made_[i];
    ADD_FAILURE() << "no " << api.KVNMiscGetEntityTypeMsg(type) << " was made further up";
    return nullptr;
  }
  const std::vector<KVNEntityHandle>& all() const { return made_; }

  static KVNEntityType TypeOf(KVNEntityHandle entity) {
    KVNEntityType type{};
    api.KVNEntityGetType(entity, &type);
    return type;
  }

 protected:
  template <class D, class Fill>
  KVNEntityHandle Make(std::string name, KVNResultCode (*create)(const D*, KVNEntityHandle*), Fill fill) {
    D data = Prepared<D>();
    if (content_ == Filled && !IsGeometry(name)) FillMembers(data);
    // Comes after FillMembers, so that generated values don't stay in these members, and before
    // fill, so that an entry can still choose its own.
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
    if (content_ == Filled) api.KVNMiscRootBaseSetName(entity, name.c_str());
    return entity;
  }

  // A deque doesn't move its elements when it grows at the end, so earlier pointers stay good as
  // more lists are added.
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

  template <class D>
  void FillMembers(D& data) {
    ForEachMember(data, [&]<class T>(std::string_view name, T& member) {
      // Counts keep their value because the lists beside them aren't filled, and structure sizes
      // must stay as Prepared set them.
      if (name == "m_usDataSize" || name.ends_with("Size") || name.ends_with("Count")) return;
      // With the counter at 1 a double becomes 0.625, at 2 it becomes 0.75, both exact in binary.
      // Most m_ui numbers stay within 1 to 7: a counter of 8 gives 1 + 8 % 7 = 2.
      if constexpr (std::is_same_v<T, double>) member = 0.5 + 0.125 * ++values_;
      else if constexpr (std::is_same_v<T, char*>)
        member = texts_.emplace_back("text " + std::to_string(++values_)).data();
      else if constexpr (std::is_arithmetic_v<T>)
        member = name.ends_with("ColorIndex") ? 3
                 : name == "m_uiPictureIndex" ? 0
                 : name.starts_with("m_ui")   ? 1 + ++values_ % 7
                                              : 1;
      else if constexpr (requires { ForEachMember(member, 0); }) FillMembers(member);
    });
  }

 private:
  // Of a Create function.
  static std::string TypeOf(std::string_view create) { return std::string(create.substr(3, create.size() - 9)); }

  // What means something together only.
  static bool IsGeometry(std::string_view name) {
    for (const char* family : {"Crv", "Surf", "Topo", "Tess", "MathFct", "Misc"})
      if (name.starts_with(family)) return true;
    return false;
  }

  const Content content_;
  int values_ = 0;
  // Not a vector: a short string can keep its characters inside itself, and moving it would break
  // the pointers already stored in data.
  std::deque<std::string> texts_;
  std::vector<KVNEntityHandle> made_;
  std::deque<std::vector<KVNEntityHandle>> lists_;
};

}  // namespace kvn::test
