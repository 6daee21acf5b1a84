// A picture that lies on faces, ready to be asked for its colours.
#pragma once

#include <memory>
#include <vector>

#include "kernel/graphics/texture.h"
#include "kernel/pictures/picture.h"
#include "kernel/render/rgba.h"

namespace kvn::kernel {

class FacePicture {
 public:
  FacePicture(Pixels pixels, bool repeats_s, bool repeats_t, Ref<TextureTransformation> transformation = nullptr);

  // The spot of a texture point.
  Vec2 SpotOf(Vec2 point) const { return transformation_ ? transformation_->Apply(point) : point; }

  // Whether one sees through it somewhere.
  bool IsGlass() const { return is_glass_; }

  // Which of its sizes looks calm where a sample covers this much of it, from left to right and from bottom to top.
  int LevelFor(float width, float height) const;
  // The colour at a spot, which counts from the lower left corner; the upper right one is at (1, 1).
  Rgba At(float s, float t, int level) const;

 private:
  struct Level {
    int width, height;
    std::vector<Rgba> pixels;  // rows from the top
  };
  static Level Half(const Level& level);

  std::vector<Level> levels_;  // each half as large as the one before
  const bool repeats_s_, repeats_t_;
  const Ref<TextureTransformation> transformation_;
  bool is_glass_ = false;
};

// The picture that gives a material of the tables its colours; null for none.
std::unique_ptr<FacePicture> PictureOn(uint32_t material);

}  // namespace kvn::kernel
