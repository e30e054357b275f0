#include <algorithm>
#include <cmath>

#include "light.h"
#include "light_colour.h"

namespace pellux {

namespace {

/** How far the temperature's ends move the light, in mired: as in the development of a RAW file. */
constexpr double miredSpan = 120;
/** And the tint's ends, across the line of the lamps. */
constexpr double tintSpan = 0.02;
constexpr double daylight = 6504;

/** What light of another colour does to each kind of cone. Opposite values undo each other exactly. */
Vector3 coneGains(double temperature, double tint) {
  const Uv white = blackBody(daylight), green = towardsGreen(daylight);
  const double warmer = 1e6 / (1e6 / daylight + miredSpan * std::abs(temperature));
  const double away = tintSpan * std::abs(tint);
  const Vector3 from = conesFromXyz * xyzFrom(white),
                warm = conesFromXyz * xyzFrom(blackBody(warmer)),
                magenta = conesFromXyz * xyzFrom({white.u - away * green.u, white.v - away * green.v});
  Vector3 gains;
  for (int i = 0; i < 3; i++) {
    gains[i] = std::pow(warm[i] / from[i], temperature < 0 ? -1 : 1) *
               std::pow(magenta[i] / from[i], tint < 0 ? -1 : 1);
  }
  return gains;
}

}  // namespace

/** Shows the picture as if its light had been warmer or cooler, greener or more magenta. */
Operator whiteBalance(const GradeSetup& setup) {
  const double temperature = std::clamp(setup.params.temperature, -1.f, 1.f);
  const double tint = std::clamp(setup.params.tint, -1.f, 1.f);
  if (temperature == 0 && tint == 0) return {};

  const Matrix3 adaptation = inverse(conesFromXyz) * diagonal(coneGains(temperature, tint)) * conesFromXyz;
  const Matrix3 change = srgbFromXyz * adaptation * inverse(srgbFromXyz);
  // A grey keeps its brightness.
  const double brightness = (adaptation * (inverse(srgbFromXyz) * Vector3{1, 1, 1}))[1];
  float m[3][3];
  for (int i = 0; i < 3; i++) {
    for (int j = 0; j < 3; j++) m[i][j] = float(change[i][j] / brightness);
  }
  // The strongest channel of white would clip, and pale tones with it: the tops bend over instead. Each channel does
  // so by itself, or the overshoot of one would pull the others down where they are brightest. The others give way a
  // little too, so that white takes the colour of its light.
  float white[3], bend[3];
  for (int i = 0; i < 3; i++) white[i] = m[i][0] + m[i][1] + m[i][2];
  const float most = std::max({1.f, white[0], white[1], white[2]});
  for (int i = 0; i < 3; i++) {
    const float end = std::min(1.f, white[i] / std::cbrt(most));
    bend[i] = std::pow(end, -4.f) - std::pow(white[i], -4.f);
  }
  const auto bent = [](float light, float bend) {
    const float square = light * light;
    return light / std::sqrt(std::sqrt(1 + bend * square * square));
  };
  return {[=](Strip& strip) {
#pragma GCC ivdep
    for (int i = 0; i < strip.count; i++) {
      const float r = strip.r[i], g = strip.g[i], b = strip.b[i];
      strip.r[i] = bent(m[0][0] * r + m[0][1] * g + m[0][2] * b, bend[0]);
      strip.g[i] = bent(m[1][0] * r + m[1][1] * g + m[1][2] * b, bend[1]);
      strip.b[i] = bent(m[2][0] * r + m[2][1] * g + m[2][2] * b, bend[2]);
    }
  }};
}

}  // namespace pellux
