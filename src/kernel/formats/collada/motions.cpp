#include "kernel/formats/collada/motions.h"

#include <algorithm>

#include "base/angles.h"
#include "base/text.h"
#include "kernel/formats/shared/placement.h"

namespace kvn::kernel {
namespace {

Matrix4x4 LookAt(const std::vector<double>& v) {
  const Vec3 eye{v[0], v[1], v[2]}, target{v[3], v[4], v[5]};
  const Vec3 back = Normalized(eye - target), right = Normalized(Cross({v[6], v[7], v[8]}, back));
  const Vec3 up = Cross(back, right);
  return Matrix4x4(
      {right.x, right.y, right.z, 0, up.x, up.y, up.z, 0, back.x, back.y, back.z, 0, eye.x, eye.y, eye.z, 1});
}

// One step of a placement. Others than these, "skew", no program writes.
Matrix4x4 StepOf(std::string_view kind, const std::vector<double>& v) {
  if (kind == "translate" && v.size() >= 3) return Moved({v[0], v[1], v[2]});
  if (kind == "scale" && v.size() >= 3) return Scaled({v[0], v[1], v[2]});
  if (kind == "rotate" && v.size() >= 4) return Rotated({v[0], v[1], v[2]}, v[3] * kDegree);
  if (kind == "lookat" && v.size() >= 9) return LookAt(v);
  Matrix4x4 matrix;
  for (size_t i = 0; i < 16 && kind == "matrix" && v.size() >= 16; ++i) matrix.m[i % 4 * 4 + i / 4] = v[i];
  return matrix;
}

template <class F>
Matrix4x4 PlacementOf(pugi::xml_node node, F&& change) {
  Matrix4x4 placement;
  for (const pugi::xml_node step : node.children()) {
    const std::string_view kind = step.name();
    if (kind != "matrix" && kind != "translate" && kind != "rotate" && kind != "scale" && kind != "lookat") continue;
    std::vector<double> numbers = NumbersIn<double>(step.text().get());
    change(step, numbers);
    placement = StepOf(kind, numbers) * placement;
  }
  return placement;
}

// Which number of a step a name means: "X", "ANGLE", "(3)(0)". All for none.
std::optional<size_t> NumberNamed(std::string_view name) {
  if (name.empty()) return {};
  if (name.starts_with('(')) {
    size_t numbers[2] = {0, 0}, count = 0;
    for (size_t at = 0; at != std::string_view::npos && count < 2; at = name.find('(', at + 1))
      std::from_chars(name.data() + at + 1, name.data() + name.size(), numbers[count++]);
    return count == 2 ? numbers[1] % 4 * 4 + numbers[0] % 4 : numbers[0];  // column, row
  }
  static constexpr std::string_view kNames[] = {"X", "Y", "Z", "ANGLE"};
  return static_cast<size_t>(std::find(std::begin(kNames), std::end(kNames), name) - std::begin(kNames));
}

struct Sampler {
  ColladaValues times, values, comes, leaves;  // the last two for ways that bend
  std::vector<std::string_view> ways;          // from each key to the next

  // What the way at a key is drawn towards. Some files leave out the times: these are a third of the way.
  Vec2 Towards(const ColladaValues& tangents, size_t key, size_t number, double third) const {
    const double time = *times.At(key) + third;
    const double* const tangent = tangents.At(key);
    const bool has_time = tangents.dimension() > values.dimension();
    if (!tangent || number + has_time >= tangents.dimension()) return {time, values.At(key)[number]};
    return {has_time ? tangent[0] : time, tangent[number + has_time]};
  }
};

// A curve for each number that the values have, or for the first only.
std::vector<SceneCurve> CurvesOf(const Sampler& sampler, bool is_one) {
  std::vector<SceneCurve> curves(is_one ? 1 : std::min<size_t>(sampler.values.dimension(), 16));
  const size_t count = std::min(sampler.times.count(), sampler.values.count());
  for (size_t i = 0; i < count; ++i) {
    const double time = *sampler.times.At(i);
    if (!std::isfinite(time) || (i > 0 && time < *sampler.times.At(i - 1))) return {};
    const std::string_view way = sampler.ways.empty() ? "" : sampler.ways[std::min(i, sampler.ways.size() - 1)];
    for (size_t j = 0; j < curves.size(); ++j) {
      SceneCurve::Key& key = curves[j].keys.emplace_back(SceneCurve::Key{time, sampler.values.At(i)[j]});
      if (way == "STEP") key.way = SceneCurve::Holds;
      if (way != "BEZIER" || i + 1 == count) continue;
      const double third = (*sampler.times.At(i + 1) - time) / 3;
      key.way = SceneCurve::Bends;
      key.leaves = sampler.Towards(sampler.leaves, i, j, third);
      key.comes = sampler.Towards(sampler.comes, i + 1, j, -third);
    }
  }
  return count > 0 ? curves : std::vector<SceneCurve>();
}

}  // namespace

// All animations of a file play together: programs write one for each thing that moves, or for each number of it.
ColladaPlacements::ColladaPlacements(const ColladaDocument& document, Scene& scene)
    : document_(document), animation_(static_cast<uint32_t>(scene.animations.size())) {
  std::string name;
  for (const pugi::xml_node animation : document.root().child("library_animations").children("animation")) {
    const pugi::xml_attribute own = animation.attribute("name");
    name = name.empty() ? ToUtf8((own ? own : animation.attribute("id")).value()) : "Animation";
    AddChannels(animation);
  }
  if (!channels_.empty()) scene.animations.push_back(std::move(name));
}

Matrix4x4 ColladaPlacements::Of(pugi::xml_node node) {
  return PlacementOf(node, [](pugi::xml_node, std::vector<double>&) {});
}

// Animations may hold others.
void ColladaPlacements::AddChannels(pugi::xml_node animation) {
  for (pugi::xml_node at = animation; at;) {
    if (std::string_view(at.name()) == "channel") AddChannel(at.parent(), at);
    const bool is_open = std::string_view(at.name()) == "animation";
    if (const pugi::xml_node below = is_open ? at.first_child() : pugi::xml_node()) {
      at = below;
      continue;
    }
    while (at != animation && !at.next_sibling()) at = at.parent();
    at = at == animation ? pugi::xml_node() : at.next_sibling();
  }
}

void ColladaPlacements::AddChannel(pugi::xml_node animation, pugi::xml_node source) {
  const std::string_view target = source.attribute("target").value();
  const size_t slash = target.find('/');
  if (slash == std::string_view::npos) return;
  const std::string_view step = target.substr(slash + 1);
  const size_t end = std::min(step.find_first_of(".("), step.size());
  const auto number = NumberNamed(step.substr(std::min(end + step.substr(end).starts_with('.'), step.size())));
  pugi::xml_node sampler = document_.Target(source, "source");
  if (!sampler) sampler = animation.child("sampler");
  const auto input = [&](const char* meaning) {
    return document_.Target(sampler.find_child_by_attribute("input", "semantic", meaning), "source");
  };
  const char* const ways = input("INTERPOLATION").child("Name_array").text().get();
  auto curves = CurvesOf({ColladaValues(input("INPUT")), ColladaValues(input("OUTPUT")),
                          ColladaValues(input("IN_TANGENT")), ColladaValues(input("OUT_TANGENT")), WordsIn(ways)},
                         number.has_value());
  if (!curves.empty())
    channels_[std::string(target.substr(0, slash))].push_back(
        {std::string(step.substr(0, end)), number.value_or(0), std::move(curves)});
}

std::vector<SceneMotion> ColladaPlacements::MotionsOf(pugi::xml_node node) const {
  const auto known = channels_.find(node.attribute("id").value());
  if (known == channels_.end()) return {};
  const std::vector<ColladaChannel>& channels = known->second;
  std::vector<double> times;
  for (const ColladaChannel& channel : channels)
    for (size_t i = 0; i < channel.curves.size(); ++i)
      channel.curves[i].AddTimes(channel.first_number + i == 3 && channel.curves.size() <= 4, times);
  SortTimes(times);
  SceneMotion motion{animation_, {}};
  for (const double time : times) {
    const Matrix4x4 placement = PlacementOf(node, [&](pugi::xml_node step, std::vector<double>& numbers) {
      for (const ColladaChannel& channel : channels)
        for (size_t i = 0; i < channel.curves.size() && channel.step == step.attribute("sid").value(); ++i)
          if (channel.first_number + i < numbers.size()) numbers[channel.first_number + i] = channel.curves[i].At(time);
    });
    motion.keys.push_back(KeyOf(placement, time));
  }
  return {motion};
}

}  // namespace kvn::kernel
