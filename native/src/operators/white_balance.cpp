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
  float white = 1;
  for (const auto& row : m) white = std::max(white, row[0] + row[1] + row[2]);

  // The strongest channel of white would clip, and pale tones with it: the top bends over instead.
  const float bend = 1 - 1 / (white * white * white * white);
  return {[=](Strip& strip) {
#pragma GCC ivdep
    for (int i = 0; i < strip.count; i++) {
      const float r = strip.r[i], g = strip.g[i], b = strip.b[i];
      const float newR = m[0][0] * r + m[0][1] * g + m[0][2] * b;
      const float newG = m[1][0] * r + m[1][1] * g + m[1][2] * b;
      const float newB = m[2][0] * r + m[2][1] * g + m[2][2] * b;
      const float high = larger(newR, larger(newG, newB)), square = high * high;
      const float hold = 1 / std::sqrt(std::sqrt(1 + bend * square * square));
      strip.r[i] = newR * hold;
      strip.g[i] = newG * hold;
      strip.b[i] = newB * hold;
    }
  }};
}

}  // namespace pellux
