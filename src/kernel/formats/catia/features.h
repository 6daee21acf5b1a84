// What the features of a part tell of its bodies.
#pragma once

#include <string>

#include "kernel/formats/catia/file.h"
#include "kernel/formats/catia/objects.h"
#include "kernel/formats/shared/shape_items.h"
#include "kernel/object/attribute.h"

namespace kvn::kernel::catia {

class Features {
 public:
  explicit Features(const File& part);

  const std::vector<Object>& objects() const { return objects_; }
  // Of the body that a feature belongs to.
  std::string BodyNameOf(uint32_t feature) const;
  // The feature, what it belongs to, and so on up to the part.
  std::vector<uint32_t> WayUp(uint32_t feature) const;
  // Nothing is displayed of these.
  struct HiddenBody {
    std::string name;
    std::vector<uint32_t> solids;  // features that have made the body, step by step
    Look look = {};
  };
  std::vector<HiddenBody> HiddenBodies() const;
  // What users have defined for the part.
  std::vector<Ref<Attribute>> Parameters() const;

 private:
  std::string NameOf(const Object& body) const;

  const std::string container_;
  std::vector<Object> objects_;
};

// Empty where the part is made of nothing, or of several.
std::string MaterialOf(const File& part);

}  // namespace kvn::kernel::catia
