#include <algorithm>
#include <cmath>

#include "fast_math.h"
#include "light.h"

namespace pellux {

/** Takes away the white veil that haze, or light in the lens, has laid over the picture; or lays one over it. */
Operator dehaze(const GradeSetup& setup) {
  const float amount = std::clamp(setup.params.dehaze, -1.f, 1.f);
  if (amount == 0) return {};
  if (amount < 0) {
    constexpr float veil = 0.2f, haze = 0.35f;
    // Mixed among roots, much as the eye sees tones: among light, the first touch would open the shadows most of the way.
    constexpr float toe = 0.002f;
    const auto root = [](float light) { return std::sqrt(larger(light + toe, 0)); };
    return {[=](Strip& strip) {
      for (float* channel : {strip.r, strip.g, strip.b}) {
        for (int i = 0; i < strip.count; i++) {
          const float clear = root(channel[i]), covered = root(channel[i] * (1 - veil) + haze * veil);
          const float mixed = clear - amount * (covered - clear);
          channel[i] = mixed * mixed - toe;
        }
      }
    }};
  }
  return {[=](Strip& strip) {
#pragma GCC ivdep
            for (int i = 0; i < strip.count; i++) {
              const float r = strip.r[i], g = strip.g[i], b = strip.b[i];
              // No part of a colour that haze has covered is darker than the haze.
              const float low = larger(0, smaller(r, smaller(g, b)));
              const float around = low * fastExp2(-strip.contrast[i]);
              const float haze = smaller(amount * 0.65f * around * around / (around + 0.12f), 0.8f * low);
              const float left = 1 / (1 - smaller(haze, 0.9f));
              strip.r[i] = (r - haze) * left;
              strip.g[i] = (g - haze) * left;
              strip.b[i] = (b - haze) * left;
            }
          },
          true};
}

}  // namespace pellux
