// Colours as the product model has them are what a screen shows. Physically based formats give the amount of light.
#pragma once

#include <cmath>

#include "kernel/graphics/style.h"

namespace kvn::kernel {

inline float FromLinear(float light) {
  return light <= 0.0031308f ? 12.92f * light : 1.055f * std::pow(light, 1 / 2.4f) - 0.055f;
}
inline float ToLinear(float shown) {
  return shown <= 0.04045f ? shown / 12.92f : std::pow((shown + 0.055f) / 1.055f, 2.4f);
}
inline Color FromLinear(Color c) { return {FromLinear(c.red), FromLinear(c.green), FromLinear(c.blue)}; }
inline Color ToLinear(Color c) { return {ToLinear(c.red), ToLinear(c.green), ToLinear(c.blue)}; }

}  // namespace kvn::kernel
