#include "fast_math.h"
#include "light.h"
#include "srgb.h"
#include "tone_shapes.h"

namespace pellux {

namespace {

constexpr float strength = 1.7f;

float darkenHighlights(float tone, float amount) { return moveBright(tone, -strength * amount); }

/** The deepest tones follow less, so that black stays black and its noise hidden. */
float lightenShadows(float tone, float amount) {
  const float dark = 1 - tone, anchor = tone / (tone + 0.05f);
  return tone + strength * amount * tone * dark * dark * dark * dark * anchor;
}

}  // namespace

/** Moves bright and dark regions as a whole: what they hold keeps its own contrast. */
Operator highlightsAndShadows(const GradeSetup& setup) {
  const float highlights = std::clamp(setup.params.highlights, -1.f, 1.f);
  const float shadows = std::clamp(setup.params.shadows, -1.f, 1.f);
  if (highlights == 0 && shadows == 0) return {};

  const LightTable gains([=](float light) {
    constexpr float nearBlack = 1e-5f;
    const float region = std::min(std::max(light, nearBlack), 1.f);
    float tone = srgbFromLinear(region);
    const auto darker = [=](float v) { return darkenHighlights(v, std::abs(highlights)); };
    const auto lighter = [=](float v) { return lightenShadows(v, std::abs(shadows)); };
    if (highlights != 0) tone = highlights < 0 ? darker(tone) : undo(darker, tone);
    if (shadows != 0) tone = shadows > 0 ? lighter(tone) : undo(lighter, tone);
    return linearFromSrgb(tone) / region;
  });
  return {[=](Strip& strip) {
            alignas(64) float gain[Strip::capacity];
            for (int i = 0; i < strip.count; i++) {
              gain[i] = luminance(strip.r[i], strip.g[i], strip.b[i]) * fastExp2(-strip.contrast[i]);
            }
            gains.read(gain, strip.count, gain);
            relight(strip, [&](int i) { return gain[i]; });
          },
          true};
}

}  // namespace pellux
