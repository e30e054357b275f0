#pragma once
#include <algorithm>
#include <array>
#include <cmath>

#include "fast_math.h"
#include "operators/operator.h"
#include "table.h"

namespace pellux {

inline float luminance(float r, float g, float b) { return 0.2126f * r + 0.7152f * g + 0.0722f * b; }

/** How much lighter a tone is than what lies around it, in stops, both sRGB-encoded. */
inline float stopsAbove(float luma, float around) {
  // The toe of the encoding keeps the noise of black from counting as contrast.
  constexpr float toe = 0.055f, gamma = 2.4f;
  return gamma * fastLog2((larger(luma, 0) + toe) / (larger(around, 0) + toe));
}

/** A function of light from black to four times white, read by interpolation: finer where it is dark. */
class LightTable {
 public:
  template <class Function>
  explicit LightTable(Function function) {
    for (int i = 0; i <= last; i++) values_[i] = function(float(i) / perRoot * i / perRoot);
  }

  /** For many tones, which the results may replace. */
  void read(const float* light, int count, float* into) const {
    readTable(
        values_.data(), count,
        [=](int i) { return smaller(std::sqrt(larger(light[i], 0)) * perRoot, last - 1); }, into);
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

  void read(const float* light, int count, float* into) const {
    roots_.read(light, count, into);
    for (int i = 0; i < count; i++) into[i] *= into[i];
  }

 private:
  LightTable roots_;
};

/** Between the saturation that a curve over each channel gives (0) and the colour's own (1). */
constexpr float ownSaturation = 0.4f;

/** Runs a curve over a colour's strongest and weakest channel; the third keeps its place between them. */
template <class High, class Low>
void bendKeepingHue(Strip& strip, High curvedHigh, Low curvedLow) {
#pragma GCC ivdep
  for (int i = 0; i < strip.count; i++) {
    const float r = strip.r[i], g = strip.g[i], b = strip.b[i];
    const float high = larger(r, larger(g, b)), low = smaller(r, smaller(g, b));
    const float newHigh = curvedHigh(high, i), alone = curvedLow(low, i);
    // Sharpening leaves tones below black: there the shares of the channels mean nothing.
    const float newLow = alone + ownSaturation * (low * larger(newHigh, 0) / larger(high, 1e-9f) - alone);
    const float stretch = (newHigh - newLow) / larger(high - low, 1e-9f);
    strip.r[i] = newLow + (r - low) * stretch;
    strip.g[i] = newLow + (g - low) * stretch;
    strip.b[i] = newLow + (b - low) * stretch;
  }
}

template <class Curve>
void bendKeepingHue(Strip& strip, Curve curve) {
  const auto curved = [=](float light, int) { return curve(light); };
  bendKeepingHue(strip, curved, curved);
}

inline void bendKeepingHue(Strip& strip, const LightCurve& curve) {
  alignas(64) float high[Strip::capacity], low[Strip::capacity];
  for (int i = 0; i < strip.count; i++) {
    high[i] = larger(strip.r[i], larger(strip.g[i], strip.b[i]));
    low[i] = smaller(strip.r[i], smaller(strip.g[i], strip.b[i]));
  }
  curve.read(high, strip.count, high);
  curve.read(low, strip.count, low);
  bendKeepingHue(strip, [&](float, int i) { return high[i]; }, [&](float, int i) { return low[i]; });
}

/**
 * Multiplies the light of each pixel by `gain(i)`. No colour changes, and none leaves the range: white stays
 * white, and what comes near it bends over.
 */
template <class Gain>
void relight(Strip& strip, Gain gain) {
#pragma GCC ivdep
  for (int i = 0; i < strip.count; i++) {
    const float r = strip.r[i], g = strip.g[i], b = strip.b[i];
    const float high = larger(r, larger(g, b)), wanted = gain(i);
    const float factor = wanted / std::sqrt(1 + larger(wanted * wanted - 1, 0) * high * high);
    strip.r[i] = r * factor;
    strip.g[i] = g * factor;
    strip.b[i] = b * factor;
  }
}

}  // namespace pellux
