#include "kernel/formats/creo/components.h"

#include <unordered_set>

#include "kernel/bodies/unreadable.h"
#include "kernel/formats/creo/looks.h"
#include "kernel/formats/shared/losses.h"

namespace kvn::kernel::creo {
namespace {

enum MemberType { kAssembly = 1, kPart = 2 };

class Reader {
 public:
  explicit Reader(const Field& colors) : looks_(ReadLooks(colors)) {}

  ProductStructure Read(const Field& members, const Field& features) {
    for (const Field member : members) losses_.Try([&] { Add(member); }, member.Text("name"));
    for (const Field feature : features) losses_.Try([&] { AddSuppressed(feature); });
    losses_.ReportAs("Components");
    return std::move(structure_);
  }

 private:
  ProductStructure::Use& AddUse(int id, int type, std::string_view name, const Vec3 (&axes)[3], Vec3 origin) {
    if (name.empty() || (type != kPart && type != kAssembly)) throw Unreadable{"no file of a known kind"};
    ProductStructure::Use use;
    use.product = structure_.ProductIn(std::string(name) + (type == kPart ? ".prt" : ".asm"));
    const auto& [x, y, z] = axes;
    use.place = Matrix4x4({x.x, x.y, x.z, 0, y.x, y.y, y.z, 0, z.x, z.y, z.z, 0, origin.x, origin.y, origin.z, 1});
    ProEInformation information;
    information.part = name, information.member = id, information.member_type = type;
    if (const auto look = looks_.of.find(id); look != looks_.of.end()) use.look = look->second;
    use.specific = std::make_shared<ModellerInformation>(std::move(information));
    return structure_.roots.emplace_back(std::move(use));
  }

  void Add(const Field& member) {
    const auto vector = [&](std::string_view name) {
      const std::span<const double> numbers = member.Numbers(name, 3);
      return Vec3{numbers[0], numbers[1], numbers[2]};
    };
    const int id = member.Whole("id");
    AddUse(id, member.Whole("type"), member.Text("name"), {vector("e1"), vector("e2"), vector("e3")}, vector("origin"));
    shown_.insert(id);
  }

  // The list of members leaves them out, but their features are still there.
  void AddSuppressed(const Field& feature) {
    const Field model = feature["dat_ptr"]["model_ptr"];
    const int id = feature.Whole("id");
    if (!model || shown_.contains(id)) return;
    const std::span<const double> m = feature["place_rec_ptr"].Numbers("local_sys", 12);
    const auto axis = [&](int i) { return Normalized(Vec3{m[i], m[i + 3], m[i + 6]}); };  // units may differ
    AddUse(id, model.Whole("object_type"), model.Text("name"), {axis(0), axis(1), axis(2)}, {m[9], m[10], m[11]})
        .is_suppressed = true;
  }

  const Looks looks_;
  ProductStructure structure_;
  std::unordered_set<int> shown_;
  Losses losses_;
};

}  // namespace

ProductStructure ReadComponents(const Field& members, const Field& features, const Field& colors) {
  return Reader(colors).Read(members, features);
}

}  // namespace kvn::kernel::creo
