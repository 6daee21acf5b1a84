// The objects of an FBX file and what connects them.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <unordered_map>

#include "kernel/formats/fbx/file.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel {

struct FbxObject {
  std::string_view type;  // "Model", "Geometry", ...
  std::string name, kind;
  const FbxElement* element = nullptr;

  // A property of its own, or what the file gives to all of its type.
  std::optional<std::vector<FbxValue>> Property(std::string_view name) const;
  double NumberOr(std::string_view name, double otherwise) const;
  Vec3 VectorOr(std::string_view name, Vec3 otherwise) const;

  const FbxElement* defaults = nullptr;
};

class FbxObjects {
 public:
  explicit FbxObjects(const FbxElement& file);

  // Null for a number that none has.
  const FbxObject* Find(int64_t id) const;

  struct Link {
    int64_t id;  // of the object that belongs to another
    const FbxObject* object;
    std::string_view property;  // of the other, which the object stands for; empty when it belongs to all of it
  };
  // The links of an object in the order of the file. The root of all models is 0.
  const std::vector<Link>& Of(int64_t id) const;

 private:
  std::unordered_map<int64_t, FbxObject> objects_;
  std::unordered_map<int64_t, std::vector<Link>> links_;
};

// The values of a property in a list of such; nothing when it isn't there.
std::optional<std::vector<FbxValue>> PropertyIn(const FbxElement& properties, std::string_view name);

}  // namespace kvn::kernel
