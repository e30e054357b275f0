#pragma once
#include <algorithm>
#include <array>
#include <cmath>

#include "operators/operator.h"

namespace pellux {

inline float luminance(float r, float g, float b) { return 0.2126f * r + 0.7152f * g + 0.0722f * b; }

/** A function of light from black to four times white, read by interpolation: finer where it is dark. */
class LightTable {
 public:
  template <class Function>
  explicit LightTable(Function function) {
    for (int i = 0; i <= last; i++) values_[i] = function(float(i) / perRoot * i / perRoot);
  }

  float operator()(float light) const {
    const float place = std::sqrt(light > 0 ? light : 0) * perRoot;
    const float inside = place < last - 1 ? place : last - 1;
    const int index = int(inside);
    const float value = values_[index];
    return value + (values_[index + 1] - value) * (inside - float(index));
  }

 private:
  static constexpr int perRoot = 512, last = 2 * perRoot;
  std::array<float, last + 1> values_;
};

/** The same for a curve whose result is light again: as exact in the shadows as anywhere. */
class LightCurve {
 public:
  template <class Function>
  explicit LightCurve(Function curve)
      : roots_([&](float light) { return std::sqrt(std::max(0.f, curve(light))); }) {}

  float operator()(float light) const {
    const float root = roots_(light);
    return root * root;
  }

 private:
  LightTable roots_;
};

/** Between the saturation that a curve over each channel gives (0) and the colour's own (1). */
constexpr float ownSaturation = 0.4f;

/** Runs the curve over a colour's strongest and weakest channel; the third keeps its place between them. */
template <class Curve>
void bendKeepingHue(Strip& strip, Curve curve) {
#pragma GCC ivdep
  for (int i = 0; i < strip.count; i++) {
    const float r = strip.r[i], g = strip.g[i], b = strip.b[i];
    const float high = std::max(r, std::max(g, b)), low = std::min(r, std::min(g, b));
    const float newHigh = curve(high, i), alone = curve(low, i);
    const float newLow = alone + ownSaturation * (low * newHigh / std::max(high, 1e-9f) - alone);
    const float stretch = (newHigh - newLow) / std::max(high - low, 1e-9f);
    strip.r[i] = newLow + (r - low) * stretch;
    strip.g[i] = newLow + (g - low) * stretch;
    strip.b[i] = newLow + (b - low) * stretch;
  }
}

/**
 * Multiplies the light of each pixel by `gain(i)`. No colour changes, and none leaves the range: white stays
 * white, and what comes near it bends over.
 */
template <class Gain>
void relight(Strip& strip, Gain gain) {
#pragma GCC ivdep
  for (int i = 0; i < strip.count; i++) {
    const float high = std::max(strip.r[i], std::max(strip.g[i], strip.b[i]));
    const float wanted = gain(i), bend = std::max(wanted * wanted - 1, 0.f);
    const float factor = wanted / std::sqrt(1 + bend * high * high);
    strip.r[i] *= factor;
    strip.g[i] *= factor;
    strip.b[i] *= factor;
  }
}

}  // namespace pellux
