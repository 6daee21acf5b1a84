// How the components of an assembly are held in place, as the source system recorded it.
#pragma once

#include <array>
#include <vector>

#include "kernel/model/references.h"

namespace kvn::kernel {

class Constraint final : public Of<Entity, Kind::Constraint> {
 public:
  enum Code : uint32_t { FixInSpace = 1, Fix = 2, FixTogether = 3 };  // of those that mean something here
  // Which of the values count.
  enum Form : uint32_t {
    Plain,
    Contact,      // integers: contact type, orientation
    Distance,     // numbers: value, lower limit, upper limit; integers: orientation
    Orientation,  // integers: orientation
  };
  static constexpr uint32_t kFormCount = Orientation + 1;

  uint32_t code = 0, state = 0;
  Form form = Plain;
  std::vector<Ref<ConstraintLinkedItem>> linked_items;
  std::array<int32_t, 2> integers{};
  std::array<double, 3> numbers{};
};

class ConstraintGroup final : public Of<Entity, Kind::ConstraintGroup> {
 public:
  std::vector<Ref<Constraint>> constraints;
  std::vector<Ref<ConstraintGroup>> groups;
};

}  // namespace kvn::kernel
