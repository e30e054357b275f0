#include "light.h"

namespace pellux {

namespace {

/** What the slider's ends stand for: enough for a flash that failed, in steps finer than the eye sees. */
constexpr float stops = 2.5f;

}  // namespace

/** More or less light, as if at the camera. */
Operator exposure(const GradeSetup& setup) {
  const float value = std::clamp(setup.params.exposure, -1.f, 1.f);
  if (value == 0) return {};
  const float gain = std::exp2(value * stops);

  if (gain > 1) {
    // White stays white, and what comes near it bends over instead of clipping.
    const float bend = gain * gain - 1;
    return {[=](Strip& strip) {
      bendKeepingHue(strip, [=](float light) { return gain * light / std::sqrt(1 + bend * light * light); });
    }};
  }
  // White loses half as many stops as the rest: pale highlights gain contrast instead of turning grey.
  const float hold = 1 / std::sqrt(gain) - 1;
  return {[=](Strip& strip) {
    bendKeepingHue(strip, [=](float light) { return gain * light * (1 + hold * light * light); });
  }};
}

}  // namespace pellux
