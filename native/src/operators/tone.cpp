#include "light.h"
#include "srgb.h"
#include "tone_shapes.h"

namespace pellux {

namespace {

/** The grey that a light meter aims at: contrast turns around it. */
constexpr float middleGrey = 0.46f;

/** Steeper in the middle for `steepness` above 1, flatter below; the reciprocal undoes it. */
float addContrast(float tone, float steepness) {
  const float flat = 1 / steepness;
  return tone < middleGrey ? middleGrey * bow(tone / middleGrey, flat)
                           : 1 - (1 - middleGrey) * bow((1 - tone) / (1 - middleGrey), flat);
}

}  // namespace

/** Contrast, whites, blacks and midtones: one curve for the whole picture. */
Operator tone(const GradeSetup& setup) {
  const ProcessParams& params = setup.params;
  if (params.contrast == 0 && params.whites == 0 && params.blacks == 0 && params.midtones == 0) return {};

  const float steepness = std::exp2(0.8f * std::clamp(params.contrast, -1.f, 1.f));
  const float middle = std::exp2(0.8f * std::clamp(params.midtones, -1.f, 1.f));
  const float whites = 0.9f * std::clamp(params.whites, -1.f, 1.f);
  const float blacks = 0.9f * std::clamp(params.blacks, -1.f, 1.f);
  const LightCurve curve([=](float light) {
    float tone = srgbFromLinear(light);
    tone = addContrast(tone, steepness);
    tone = bow(tone, middle);
    tone += whites * tone * tone * tone * (1 - tone);
    const float dark = 1 - tone;
    tone += blacks * dark * dark * dark * tone;
    // Beyond white, the order of the tones still counts for what comes later.
    return linearFromSrgb(tone) + std::max(0.f, light - 1);
  });
  return {[=](Strip& strip) { bendKeepingHue(strip, curve); }};
}

}  // namespace pellux
