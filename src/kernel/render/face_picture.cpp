/*
 * Keeps a picture in ever smaller copies, each about half as wide and high as the one before, and
 * mixes colours from them. PictureOn follows a material's texture applications to a picture,
 * decodes it and builds the copies; LevelFor then picks the copy that suits the size of a step,
 * and At blends four of its neighbouring pixels. The copies are made once in the constructor, and
 * there is at least one, which LevelFor relies on.
 */
#include "kernel/render/face_picture.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "kernel/graphics/tables.h"

namespace kvn::kernel {
namespace {

// Between the middles of two neighbours.
struct Neighbours {
  // Both are valid indexes, and they are equal at the last pixel or when there is just one.
  int first, second;
  Rgba part;  // from 0 at the first to 256 at the second
};

// A picture that is repeated keeps its borders: what is at its left doesn't shine through at its right.
Neighbours NeighboursOf(float position, int size, bool repeats) {
  // Written as a negation so that NaN is caught as well; it and very large values would not
  // survive the cast to int below.
  if (!(std::abs(position) < 1e6f)) position = 0;
  const float within = repeats ? position - std::floor(position) : std::clamp(position, 0.0f, 1.0f);
  // The middle of pixel i lies at i + 0.5, hence the half. Position 0.5 in 4 pixels gives 1.5:
  // pixels 1 and 2 with a part of 128.
  const float place = std::clamp(within * static_cast<float>(size) - 0.5f, 0.0f, static_cast<float>(size - 1));
  const int first = static_cast<int>(place);
  return {first, std::min(first + 1, size - 1), static_cast<Rgba>((place - static_cast<float>(first)) * 256)};
}

}  // namespace

// Needs at least one pixel; PictureOn turns away empty pictures.
FacePicture::FacePicture(Pixels pixels, bool repeats_s, bool repeats_t, Ref<TextureTransformation> transformation)
    : repeats_s_(repeats_s), repeats_t_(repeats_t), transformation_(std::move(transformation)) {
  constexpr int kLargest = 2048;  // nobody sees more of it
  Level level{static_cast<int>(pixels.width), static_cast<int>(pixels.height), {}};
  level.pixels.resize(pixels.rgba.size() / 4);
  std::memcpy(level.pixels.data(), pixels.rgba.data(), level.pixels.size() * 4);
  pixels = {};
  // Decided on the full picture, before pixels are mixed into smaller copies. Alpha is the top
  // byte of a pixel.
  is_glass_ = std::ranges::any_of(level.pixels, [](Rgba pixel) { return pixel >> 24 < 255; });
  while (std::max(level.width, level.height) > kLargest) level = Half(level);
  levels_.push_back(std::move(level));
  while (std::max(levels_.back().width, levels_.back().height) > 1) levels_.push_back(Half(levels_.back()));
}

// Each new pixel mixes a square of four. With an odd size the last column or row is left out: 5
// columns become 2, made from columns 0 to 3. A side of 1 stays 1 and its pixels are mixed with
// themselves.
FacePicture::Level FacePicture::Half(const Level& level) {
  Level half{std::max(level.width / 2, 1), std::max(level.height / 2, 1), {}};
  half.pixels.reserve(size_t(half.width) * half.height);
  for (int y = 0; y < half.height; ++y) {
    const Rgba* const upper = &level.pixels[size_t(2 * y) * level.width];
    const Rgba* const lower = 2 * y + 1 < level.height ? upper + level.width : upper;
    for (int x = 0; x < half.width; ++x) {
      const int left = 2 * x, right = std::min(left + 1, level.width - 1);
      half.pixels.push_back(
          Mixed(Mixed(upper[left], upper[right], 128u), Mixed(lower[left], lower[right], 128u), 128u));
    }
  }
  return half;
}

// Width and height are shares of the picture. A step of 1/256 over 1024 pixels covers 4: that is
// more than 1.5 and 3 but not 6, so level 2 is taken. NaN gives level 0.
int FacePicture::LevelFor(float width, float height) const {
  const float pixels =
      std::max(width * static_cast<float>(levels_[0].width), height * static_cast<float>(levels_[0].height));
  const int last = static_cast<int>(levels_.size()) - 1;
  for (int level = 0; level < last; ++level)
    if (!(pixels > 1.5f * static_cast<float>(1 << level))) return level;
  return last;
}

Rgba FacePicture::At(float s, float t, int level) const {
  const auto& [width, height, pixels] = levels_[level];
  // Rows are stored from the top while t grows upwards, so t = 1 is the first row.
  const Neighbours x = NeighboursOf(s, width, repeats_s_), y = NeighboursOf(1 - t, height, repeats_t_);
  const Rgba *const upper = &pixels[size_t(y.first) * width], *const lower = &pixels[size_t(y.second) * width];
  return Mixed(Mixed(upper[x.first], upper[x.second], x.part), Mixed(lower[x.first], lower[x.second], x.part), y.part);
}

std::unique_ptr<FacePicture> PictureOn(uint32_t material) {
  constexpr uint32_t kColors = 1, kRepeat = 1, kMirroredRepeat = 5;
  const GraphicsTables& tables = Tables();
  const auto* application = As<TextureApplication>(tables.materials.At(material));
  // The limit also ends a chain that leads back to itself.
  for (int i = 0; application && i < 16; ++i) {  // each governs another of sixteen things
    const TextureDefinition* const texture = tables.texture_definitions.At(application->values.definition);
    // Moves on before the tests below, so that each continue goes to the next application.
    application = As<TextureApplication>(tables.materials.At(application->values.next));
    if (!texture) continue;
    const TextureDefinitionValues& values = texture->values;
    const Picture* const picture = tables.pictures.At(values.picture);
    if (!picture || !(values.mapping_attributes == 0 || values.mapping_attributes & kColors)) continue;
    std::optional<Pixels> pixels = Decode(picture->values);
    // The first texture that fits decides: if its picture can't be read, later ones aren't tried.
    if (!pixels || pixels->rgba.empty()) return nullptr;
    const bool is_opaque = !values.attribute_components.empty() && values.attribute_components[0] == 7;
    // Makes every pixel opaque before the constructor looks for glass.
    for (size_t i = 3; is_opaque && i < pixels->rgba.size(); i += 4) pixels->rgba[i] = 255;
    // A mode of 0 counts as repeating, and a mirrored one repeats without being mirrored; any
    // other holds on to the border.
    const auto repeats = [](uint32_t mode) { return mode == 0 || mode == kRepeat || mode == kMirroredRepeat; };
    return std::make_unique<FacePicture>(std::move(*pixels), repeats(values.wrapping_s), repeats(values.wrapping_t),
                                         values.transformation);
  }
  return nullptr;
}

}  // namespace kvn::kernel
