#include <algorithm>
#include <cmath>

#include "operator.h"

namespace pellux {

namespace {

/** What the slider's ends stand for: enough for a flash that failed, in steps finer than the eye sees. */
constexpr float stops = 2.5f;

/** Runs the curve over a colour's strongest and weakest channel; the third keeps its place between them. */
template <class Curve>
void bendKeepingHue(Strip& strip, Curve curve) {
  for (int i = 0; i < strip.count; i++) {
    const float r = strip.r[i], g = strip.g[i], b = strip.b[i];
    const float high = std::max(r, std::max(g, b)), low = std::min(r, std::min(g, b));
    const float newLow = curve(low);
    const float stretch = (curve(high) - newLow) / std::max(high - low, 1e-9f);
    strip.r[i] = newLow + (r - low) * stretch;
    strip.g[i] = newLow + (g - low) * stretch;
    strip.b[i] = newLow + (b - low) * stretch;
  }
}

}  // namespace

/** More or less light, as if at the camera. */
Operator exposure(const ProcessParams& params, const Placement&) {
  const float value = std::clamp(params.exposure, -1.f, 1.f);
  if (value == 0) return {};
  const float gain = std::exp2(value * stops);

  if (gain > 1) {
    // White stays white, and what comes near it bends over instead of clipping.
    const float bend = gain * gain - 1;
    return [=](Strip& strip) {
      bendKeepingHue(strip, [=](float light) { return gain * light / std::sqrt(1 + bend * light * light); });
    };
  }
  // White loses half as many stops as the rest: pale highlights gain contrast instead of turning grey.
  const float hold = 1 / std::sqrt(gain) - 1;
  return [=](Strip& strip) {
    bendKeepingHue(strip, [=](float light) { return gain * light * (1 + hold * light * light); });
  };
}

}  // namespace pellux
