#include "fast_math.h"
#include "light.h"

namespace pellux {

namespace {

/**
 * Large differences belong to the edges of things: they grow no further, or halos would. The smallest ones are
 * grain.
 */
float soften(float stops, float limit) {
  constexpr float grain = 0.03f;
  const float size = std::abs(stops);
  return stops * size / (size + grain) / std::sqrt(1 + stops * stops / (limit * limit));
}

/** How much of the detail within large forms clarity takes along: all of it would age a face. */
constexpr float detail = 0.3f;

}  // namespace

/** Clarity and texture: more or less contrast between neighbouring areas, and in the surface of things. */
Operator localContrast(const GradeSetup& setup) {
  const float clarity = std::clamp(setup.params.clarity, -1.f, 1.f);
  const float texture = std::clamp(setup.params.texture, -1.f, 1.f);
  if (clarity == 0 && texture == 0) return {};
  const float areas = clarity * (clarity > 0 ? 1.1f : 0.75f), surface = texture * (texture > 0 ? 1.1f : 0.75f);
  const LargeForms forms = clarity != 0 ? setup.forms : LargeForms{};
  return {[=](Strip& strip) {
            float contrast[Strip::capacity], level[Strip::capacity];
            if (forms) {
              forms.slope.read(strip.x, strip.y, strip.count, contrast);
              forms.level.read(strip.x, strip.y, strip.count, level);
#pragma GCC ivdep
              for (int i = 0; i < strip.count; i++) {
                const float around = contrast[i] * strip.source[i] + level[i];
                contrast[i] = stopsAbove(strip.source[i], around) - (1 - detail) * strip.contrast[i];
              }
            }
            const float* const areaContrast = forms ? contrast : strip.contrast;
            relight(strip, [&](int i) {
              const float stops = areas * soften(areaContrast[i], 0.9f) + surface * soften(strip.texture[i], 0.45f);
              return fastExp2(stops);
            });
          },
          clarity != 0, texture != 0};
}

}  // namespace pellux
