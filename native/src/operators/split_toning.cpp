#include <array>
#include <cmath>

#include "light.h"
#include "oklab.h"
#include "srgb.h"
#include "tone_shapes.h"

namespace pellux {

namespace {

/** How far from grey the strongest tint takes a middle grey, in OKLab. */
constexpr float strongest = 0.16f;

/** By how much to change each channel's light, so that a grey takes the hue (0 red, 0.5 cyan) and keeps its brightness. */
std::array<float, 3> tint(float hue, float strength) {
  std::array<float, 3> light;
  for (int i = 0; i < 3; i++) {
    const float away = std::abs(std::remainder(6 * hue - 2 * float(i), 6.f));
    light[i] = linearFromSrgb(std::clamp(2 - away, 0.f, 1.f));
  }
  const float own = luminance(light[0], light[1], light[2]);
  for (float& channel : light) channel -= own;
  constexpr float little = 0.01f;
  const OkLab tinted = okLabFromLinear(1 + little * light[0], 1 + little * light[1], 1 + little * light[2]);
  const float scale = strength * strongest * little / std::hypot(tinted.a, tinted.b);
  const float lowest = std::min(light[0], std::min(light[1], light[2]));
  for (float& channel : light) channel *= std::min(scale, -0.95f / lowest);
  return light;
}

}  // namespace

/** One tint for the shadows and one for the highlights; black and white keep clear of both. */
Operator splitToning(const GradeSetup& setup) {
  const ProcessParams& params = setup.params;
  const float shadowSat = std::clamp(params.splitShadowSat, 0.f, 1.f);
  const float highlightSat = std::clamp(params.splitHighlightSat, 0.f, 1.f);
  if (shadowSat == 0 && highlightSat == 0) return {};

  const auto shadow = tint(params.splitShadowHue, shadowSat), highlight = tint(params.splitHighlightHue, highlightSat);
  const float balance = std::exp2(1.5f * std::clamp(params.splitBalance, -1.f, 1.f));
  return {[=](Strip& strip) {
#pragma GCC ivdep
    for (int i = 0; i < strip.count; i++) {
      const float light = luminance(strip.r[i], strip.g[i], strip.b[i]);
      const float tone = bow(std::sqrt(limited(light, 0, 1.f)), balance), dark = 1 - tone;
      // Each is at its fullest a quarter of the way in.
      const float inShadow = 9.48f * tone * dark * dark * dark, inHighlight = 9.48f * tone * tone * tone * dark;
      strip.r[i] *= 1 + inShadow * shadow[0] + inHighlight * highlight[0];
      strip.g[i] *= 1 + inShadow * shadow[1] + inHighlight * highlight[1];
      strip.b[i] *= 1 + inShadow * shadow[2] + inHighlight * highlight[2];
    }
  }};
}

}  // namespace pellux
