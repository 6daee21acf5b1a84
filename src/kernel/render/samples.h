// The samples of some rows of a picture, and how triangles and lines colour them: those with their centre inside.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

#include "kernel/render/rgba.h"

namespace kvn::kernel {

class FacePicture;

// In samples from the upper left corner of the picture. Depth grows towards the eye and is linear on the screen.
struct ScreenPoint {
  float x, y, depth;
};

struct ScreenTriangle {
  std::array<ScreenPoint, 3> corners;
  std::array<Rgba, 3> colors;  // which have the same alpha
  bool IsGlass() const { return colors[0] >> 24 < 255; }
};

// One that a picture lies on. Its colours are those of the light.
struct PicturedTriangle : ScreenTriangle {
  // Where a corner is on the picture. The spot is s / weight, t / weight; all three are linear on the screen.
  struct Spot {
    float s, t, weight;
  };
  const FacePicture* picture = nullptr;  // none for glass of one colour
  std::array<Spot, 3> spots{};
  bool IsGlass() const;
};

// The depth of a plane, which changes evenly over the picture.
struct ScreenPlane {
  float at_origin, x, y;
};

struct ScreenLine {
  ScreenPoint from, to;  // the upper left corners of the squares at its ends
  Rgba color;
  int side = 2;  // of these
};

// How many samples have their centre up to here. A shape has those from the count at its one end to that at its other,
// so neighbours neither overlap nor leave a gap.
inline int CentresTo(float position, int size) {
  return static_cast<int>(std::min(std::max(0.0f, position), static_cast<float>(size)) + 0.5f);
}

class Samples {
 public:
  static constexpr int kSide = 2;  // samples along a side of a pixel

  Samples(int width, int height, Rgba background);

  // What is drawn from now on belongs to the rows from here on.
  void MoveTo(int top) { top_ = top; }

  // Each draws where nothing nearer was drawn. Glass is mixed with what is behind, and hides nothing.
  void Draw(const ScreenTriangle& triangle);
  void Draw(const PicturedTriangle& triangle);
  void Draw(const ScreenLine& line);
  // The inside of a solid that a plane has cut open. What stands at the same place is covered.
  void DrawInside(const ScreenTriangle& triangle);
  // Lays the insides that are seen into the plane: there the solid begins.
  void Close(const ScreenPlane& cut);

  // Mixes the samples of a row of pixels, and clears them.
  void Take(int row, Rgba* pixels);

 private:
  struct Span {
    int begin, end;
  };
  template <class Shade>
  void Fill(const ScreenTriangle& triangle, const Shade& shade);

  const int width_, height_;
  const Rgba background_;
  const int stride_;  // from row to row
  int top_ = 0;
  std::vector<float> depths_;
  std::vector<Rgba> colors_;
  std::vector<Span> drawn_;  // of each row of pixels
};

}  // namespace kvn::kernel
