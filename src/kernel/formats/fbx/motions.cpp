#include "kernel/formats/fbx/motions.h"

#include <array>
#include <numbers>

#include "kernel/formats/scene/motion.h"
#include "kernel/formats/scene/placement.h"

namespace kvn::kernel {
namespace {

constexpr double kTicksPerSecond = 46186158000;

// About three axes, one after the other.
Matrix4x4 Turned(Vec3 degrees, size_t order = 0) {
  constexpr std::array<std::array<int, 3>, 6> kOrders{
      {{0, 1, 2}, {0, 2, 1}, {1, 2, 0}, {1, 0, 2}, {2, 0, 1}, {2, 1, 0}}};
  const double angles[] = {degrees.x, degrees.y, degrees.z};
  constexpr Vec3 kAxes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
  Matrix4x4 turned;
  for (const int axis : kOrders[order < kOrders.size() ? order : 0])
    if (angles[axis] != 0) turned = turned * Rotated(kAxes[axis], angles[axis] * std::numbers::pi / 180);
  return turned;
}

// Where a model stands: the three that animations change, and what the others that stay do around them.
enum Part : uint8_t { Translation, Rotation, Scaling };
constexpr const char* kPartNames[] = {"Lcl Translation", "Lcl Rotation", "Lcl Scaling"};
using Stand = std::array<Vec3, 3>;

Stand StandOf(const FbxObject& model) {
  return {model.VectorOr(kPartNames[Translation], {}), model.VectorOr(kPartNames[Rotation], {}),
          model.VectorOr(kPartNames[Scaling], {1, 1, 1})};
}

class Surroundings {
 public:
  explicit Surroundings(const FbxObject& model) {
    const auto vector = [&](const char* name) { return model.VectorOr(name, {}); };
    const bool is_active = model.NumberOr("RotationActive", 0) != 0;
    order_ = is_active ? static_cast<size_t>(std::clamp(model.NumberOr("RotationOrder", 0), 0., 6.)) : 0;
    const Vec3 scale_pivot = vector("ScalingPivot"), pivot = vector("RotationPivot");
    first_ = Moved(-scale_pivot);
    after_scale_ = Moved(scale_pivot + vector("ScalingOffset") - pivot);
    if (is_active) after_scale_ = after_scale_ * Turned(vector("PostRotation")).Inverse();
    if (is_active) after_turn_ = Turned(vector("PreRotation"));
    after_turn_ = after_turn_ * Moved(pivot + vector("RotationOffset"));
  }

  Matrix4x4 Place(const Stand& stand) const {
    return first_ * Scaled(stand[Scaling]) * after_scale_ * Turned(stand[Rotation], order_) * after_turn_ *
           Moved(stand[Translation]);
  }

 private:
  size_t order_ = 0;
  Matrix4x4 first_, after_scale_, after_turn_;
};

SceneCurve CurveOf(const FbxElement& element) {
  constexpr int64_t kHolds = 2;
  SceneCurve curve;
  for (const int64_t ticks : element["KeyTime"].Integers())
    curve.times.push_back(static_cast<double>(ticks) / kTicksPerSecond);
  curve.values = element["KeyValueFloat"].Numbers();
  const std::vector<int64_t> flags = element["KeyAttrFlags"].Integers();
  curve.holds = !flags.empty() && flags[0] & kHolds;
  const size_t count = std::min(curve.times.size(), curve.values.size());
  curve.times.resize(count), curve.values.resize(count);
  if (!std::ranges::is_sorted(curve.times)) return {};
  return curve;
}

}  // namespace

FbxPlacements::FbxPlacements(const FbxElement& file, const FbxObjects& objects, Scene& scene) : objects_(objects) {
  for (const FbxElement& element : file["Objects"].below) {
    if (element.name != "AnimationStack") continue;
    const int64_t stack = element.Value().integer;
    for (const FbxObjects::Link& layer : objects.Of(stack))
      for (const FbxObjects::Link& node : objects.Of(layer.id))
        animations_.try_emplace(node.id, static_cast<uint32_t>(scene.animations.size()));
    scene.animations.push_back(objects.Find(stack) ? objects.Find(stack)->name : std::string());
  }
}

Matrix4x4 FbxPlacements::Of(const FbxObject& model) { return Surroundings(model).Place(StandOf(model)); }

Matrix4x4 FbxPlacements::OfGeometry(const FbxObject& model) {
  return Scaled(model.VectorOr("GeometricScaling", {1, 1, 1})) * Turned(model.VectorOr("GeometricRotation", {})) *
         Moved(model.VectorOr("GeometricTranslation", {}));
}

std::vector<SceneMotion> FbxPlacements::MotionsOf(const FbxObjects::Link& model) const {
  struct Change {
    Part part;
    int axis;
    SceneCurve curve;
  };
  std::map<uint32_t, std::vector<Change>> changes;  // by animation
  for (const FbxObjects::Link& node : objects_.Of(model.id)) {
    const auto animation = animations_.find(node.id);
    const auto part = std::ranges::find(kPartNames, node.property) - std::begin(kPartNames);
    if (animation == animations_.end() || part > Scaling) continue;
    for (const FbxObjects::Link& curve : objects_.Of(node.id)) {
      const int axis = curve.property.empty() ? 3 : curve.property.back() - 'X';
      if (curve.object->type == "AnimationCurve" && axis >= 0 && axis < 3)
        changes[animation->second].push_back({static_cast<Part>(part), axis, CurveOf(*curve.object->element)});
    }
  }
  std::vector<SceneMotion> motions;
  if (changes.empty()) return motions;
  const Surroundings surroundings(*model.object);
  for (const auto& [animation, list] : changes) {
    std::vector<double> times;
    for (const Change& change : list) change.curve.AddTimes(change.part == Rotation, times);
    SortTimes(times);
    SceneMotion motion{animation, {}};
    for (const double time : times) {
      Stand stand = StandOf(*model.object);
      for (const auto& [part, axis, curve] : list)
        if (!curve.times.empty())
          (axis == 0 ? stand[part].x : axis == 1 ? stand[part].y : stand[part].z) = curve.At(time);
      motion.keys.push_back(KeyOf(surroundings.Place(stand), time));
    }
    motions.push_back(std::move(motion));
  }
  return motions;
}

}  // namespace kvn::kernel
