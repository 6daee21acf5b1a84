// Key-frame animations of the parts of a model: what moves them, and the script that plays them in the 3D scene.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "kernel/geometry/vector.h"
#include "kernel/model/model_file.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/model/references.h"
#include "pdflib/annotation3d.h"

namespace kvn::pdf {

struct AnimationAppearance {
  pdflib::Color color;
  double opacity;
  uint32_t rendering_style;  // KVNPDFRenderingMode
  bool is_reset;             // back to how the part looks in the model

  bool operator==(const AnimationAppearance&) const = default;
};

// What holds at a time; parts that are missing stay as they are.
class KeyFrame final : public kernel::Of<kernel::Object, kernel::Kind::PdfKeyFrame> {
 public:
  double time = 0;  // seconds
  std::optional<kernel::Matrix4x4> transformation;
  std::optional<AnimationAppearance> appearance;
  std::optional<pdflib::Camera3D> camera;
  uint32_t interpolation = 0;  // KVNPDFInterpolation
};

// An entity, and the occurrence that shows it when it isn't an occurrence itself.
class AnimationTarget final : public kernel::Of<kernel::Object, kernel::Kind::PdfAnimationTarget> {
 public:
  AnimationTarget(kernel::Entity* entity, kernel::ProductOccurrence* occurrence)
      : entity(entity), occurrence(occurrence) {}

  const kernel::Weak<kernel::Entity> entity;
  const kernel::Weak<kernel::ProductOccurrence> occurrence;
};

class Motion final : public kernel::Of<kernel::Object, kernel::Kind::PdfMotion> {
 public:
  std::vector<kernel::Ref<AnimationTarget>> targets;
  std::vector<kernel::Ref<KeyFrame>> key_frames;
  double time_offset = 0;
  bool repeats = false;
};

class Animation final : public kernel::Of<kernel::Object, kernel::Kind::PdfAnimation> {
 public:
  std::string name;
  uint32_t frames_per_second = 0;
  std::vector<kernel::Ref<Motion>> motions;
};

// Leaves out the key frames that the player comes through anyway on its way from one neighbour to the other.
void Reduce(std::vector<kernel::Ref<KeyFrame>>& frames);

// The animations that the occurrences of a model bring along.
std::vector<kernel::Ref<Animation>> AnimationsOf(const kernel::ModelFile& model);
// How many of the first ones can play at the same time. Files may have one for each part that moves, or several for the
// same parts, to choose from.
size_t CountTogether(const std::vector<kernel::Ref<Animation>>& animations);

// The data of the animations and their player. The model is what the scene was made from or what was read back from it;
// without one, targets are known by the names that the file gave them.
std::string AnimationScript(const std::vector<kernel::Ref<Animation>>& animations, const kernel::ModelFile* model);

}  // namespace kvn::pdf
