#include "kernel/formats/catia/features.h"

#include <algorithm>

#include "base/text.h"
#include "kernel/formats/formats.h"

namespace kvn::kernel::catia {
namespace {

constexpr uint32_t kPart = 2;
constexpr std::string_view kBody = "HybridBody";

std::vector<Object> ObjectsIn(std::string_view container) try {
  return container.empty() ? std::vector<Object>() : ReadObjects(container, true);
} catch (const ReadFailure&) {
  return {};
}

}  // namespace

Features::Features(const File& part)
    : container_(part.ReadContainer("CATPrtCont").value_or("")), objects_(ObjectsIn(container_)) {}

// Bodies come right below the part. They have a name only when somebody gave them one.
std::string Features::BodyNameOf(uint32_t feature) const {
  const Object* body = Find(objects_, feature);
  for (size_t left = objects_.size(); left > 0 && body && body->father != kPart; --left)
    body = Find(objects_, body->father);
  if (!body || body->father != kPart) return {};
  const std::string_view name = body->TextOf("MMAlias");
  return name.empty() && body->name == kBody ? "PartBody" : ToUtf8(name);
}

size_t Features::HiddenBodyCount() const {
  constexpr uint8_t kIsHidden = 8;
  return std::ranges::count_if(objects_, [](const Object& object) {
    const std::string_view look = object.LookOf("VPGlobal");
    return object.father == kPart && object.name == kBody && look.size() > 1 && look[1] & kIsHidden;
  });
}

std::string MaterialOf(const File& part) {
  const std::string container = part.ReadContainer("CATMaterialCont").value_or("");
  std::string name;
  for (const Object& object : ObjectsIn(container)) {
    const std::string own = ToUtf8(object.name);
    if (!object.Find("Pixmap") || own == name) continue;
    if (!name.empty()) return {};
    name = own;
  }
  return name;
}

}  // namespace kvn::kernel::catia
