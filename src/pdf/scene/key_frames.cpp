#include <kvnlibs/pdf_3d.h>

#include <cmath>

#include "pdf/scene/animation.h"

namespace kvn::pdf {
namespace {

using kernel::Matrix4x4;
using kernel::Ref;
using kernel::Vec3;

constexpr double kTolerance = 1e-6;

Vec3 TranslationOf(const Matrix4x4& matrix) { return {matrix.m[12], matrix.m[13], matrix.m[14]}; }
Vec3 PositionOf(const pdflib::Camera3D& camera) {
  return {camera.to_world[9], camera.to_world[10], camera.to_world[11]};
}
Vec3 TargetOf(const pdflib::Camera3D& camera) {
  const auto& m = camera.to_world;
  return PositionOf(camera) + Vec3{m[6], m[7], m[8]} * camera.orbit_distance;
}

bool IsNear(Vec3 a, Vec3 b) {
  return std::abs(a.x - b.x) <= kTolerance && std::abs(a.y - b.y) <= kTolerance && std::abs(a.z - b.z) <= kTolerance;
}

// Interpolation moves points along a line. Whatever else changes needs its key frames.
bool OnlyMoves(const Matrix4x4& a, const Matrix4x4& b) {
  return std::equal(a.m.begin(), a.m.begin() + 12, b.m.begin());
}
bool OnlyMoves(const pdflib::Camera3D& a, const pdflib::Camera3D& b) {
  return IsNear(TargetOf(a), TargetOf(b)) &&
         IsNear({a.to_world[3], a.to_world[4], a.to_world[5]}, {b.to_world[3], b.to_world[4], b.to_world[5]}) &&
         a.orthographic == b.orthographic && a.field_of_view == b.field_of_view && a.scale == b.scale;
}

// From one key frame to the next.
struct Step {
  float time;
  uint32_t interpolation;
  Vec3 placement, camera;
};

bool IsAlike(const Step& a, const Step& b) {
  return std::abs(a.time - b.time) <= kTolerance && a.interpolation == b.interpolation &&
         IsNear(a.placement, b.placement) && IsNear(a.camera, b.camera);
}

// Nothing for a step that the player can't take by itself.
std::optional<Step> StepBetween(const KeyFrame& a, const KeyFrame& b) {
  if (a.appearance != b.appearance || a.transformation.has_value() != b.transformation.has_value() ||
      a.camera.has_value() != b.camera.has_value())
    return {};
  // Times come rounded from elsewhere: hundredths of a second are compared.
  Step step{std::ceil(static_cast<float>((b.time - a.time) * 100)) / 100, a.interpolation, {}, {}};
  if (a.transformation) {
    if (!OnlyMoves(*a.transformation, *b.transformation)) return {};
    step.placement = TranslationOf(*b.transformation) - TranslationOf(*a.transformation);
    if (!(a.interpolation & kKVNPDFInterpolateTransformation) && !IsNear(step.placement, {})) return {};
  }
  if (a.camera) {
    if (!OnlyMoves(*a.camera, *b.camera)) return {};
    step.camera = PositionOf(*b.camera) - PositionOf(*a.camera);
    if (!(a.interpolation & kKVNPDFInterpolateCamera) && !IsNear(step.camera, {})) return {};
  }
  return step;
}

}  // namespace

void Reduce(std::vector<Ref<KeyFrame>>& frames) {
  std::vector<Ref<KeyFrame>> kept;
  std::optional<Step> run;  // its first step; it leads to the last frame that is kept
  for (size_t i = 0; i < frames.size(); ++i) {
    const std::optional<Step> step = i > 0 ? StepBetween(*frames[i - 1], *frames[i]) : std::nullopt;
    if (run && step && IsAlike(*run, *step)) {
      kept.back() = frames[i];
    } else {
      kept.push_back(frames[i]);
      run = step;
    }
  }
  frames = std::move(kept);
}

}  // namespace kvn::pdf
