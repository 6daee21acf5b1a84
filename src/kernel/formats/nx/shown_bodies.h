// Which of the bodies of an NX part are seen, and in which colours.
#pragma once

#include <functional>
#include <unordered_map>
#include <vector>

#include "kernel/formats/load_options.h"
#include "kernel/formats/nx/displayed.h"
#include "kernel/formats/nx/records.h"
#include "kernel/formats/parasolid/streams.h"
#include "kernel/formats/shared/neighbours.h"
#include "kernel/graphics/style.h"
#include "kernel/model/items.h"

namespace kvn::kernel::nx {

// By which the part knows a body of the modeller; 0 where nothing tells.
uint32_t NumberOf(const std::vector<Ref<Attribute>>& attributes);

// A body that has a mesh.
struct SeenBody {
  DisplayedBody mesh;
  uint32_t number = 0;  // of the body
  std::optional<Color> color;
  float alpha = 1;
  bool is_hidden = false, is_left_out = false;  // the latter since nobody sees it
  std::optional<size_t> item = {};              // the place of the one that shows it
};

// What the objects of a part say of its bodies.
class StoredBodies {
 public:
  struct Mesh {
    StoredLook look;
    uint32_t body = 0;  // its number
  };

  StoredBodies() = default;
  explicit StoredBodies(const ObjectStore& store);

  bool Knows(uint32_t body) const { return looks_.contains(body); }
  bool knows_all() const { return knows_all_; }  // that the part has, steps on the way aside
  // By the numbers of a body and of the object that has a mesh. What nobody knows is seen.
  StoredLook LookOf(uint32_t body) const { return Find(looks_, body); }
  Mesh OfMesh(uint32_t object) const { return Find(meshes_, object); }

 private:
  template <class Value>
  static Value Find(const std::unordered_map<uint32_t, Value>& values, uint32_t number) {
    const auto found = values.find(number);
    return found == values.end() ? Value() : found->second;
  }

  bool knows_all_ = true;
  std::unordered_map<uint32_t, StoredLook> looks_;
  std::unordered_map<uint32_t, Mesh> meshes_;
};

// Reads bodies of the part by their numbers: 0 for those that have none.
using IsWantedNumber = std::function<bool(uint32_t number)>;
using ReadBodies = std::function<std::vector<TransmittedItem>(const IsWantedNumber& is_wanted)>;

// Finds the items of those whose number tells them. Most bodies of a part were steps on the way to others, and take long to
// build: they are read only where numbers don't tell enough.
std::vector<TransmittedItem> ReadSeen(std::vector<SeenBody>& seen, const ReadBodies& read);

// What was seen has a mesh. Other bodies were steps on the way, and some of those seen exist as meshes only: these are
// read then. The unit is that of the part, in millimetres.
std::vector<Ref<RepresentationItem>> ShownItems(const std::vector<TransmittedItem>& bodies, std::vector<SeenBody> seen,
                                                const Source& source, const LoadOptions& options, double unit);

}  // namespace kvn::kernel::nx
