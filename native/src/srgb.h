#pragma once
#include <cmath>

namespace pellux {

// Both curves to within 1e-7, with roots and a polynomial in place of a power, so that loops run on vectors.

/** From the sRGB-encoded value of a channel to its light. */
inline float linearFromSrgb(float v) {
  const float t = std::sqrt(v + 0.055f);
  float p = 0.0090278890f;
  p = p * t - 0.0721004307f;
  p = p * t + 0.7883600000f;
  p = p * t + 0.1946012378f;
  p = p * t - 0.0499388352f;
  p = p * t + 0.0108363135f;
  p = p * t - 0.0014588869f;
  p = p * t + 0.0000881490f;
  return v <= 0.04045f ? v * (1 / 12.92f) : p;
}

/** Back again. Light outside 0..1 (and what is no number) comes to the nearest end. */
inline float srgbFromLinear(float light) {
  light = light > 0 ? light : 0;
  light = light < 1 ? light : 1;
  const float t = std::sqrt(std::sqrt(light));
  float p = 0.0918002129f;
  p = p * t - 0.5260359645f;
  p = p * t + 1.3321895599f;
  p = p * t - 1.9812079668f;
  p = p * t + 1.9654366970f;
  p = p * t - 1.4822587967f;
  p = p * t + 1.5463359356f;
  p = p * t + 0.1114586443f;
  p = p * t - 0.0577182919f;
  p = p < 1 ? p : 1;
  return light <= 0.0031308f ? light * 12.92f : p;
}

}  // namespace pellux
