#include <algorithm>
#include <array>
#include <cmath>

#include "light.h"

namespace pellux {

namespace {

using Colour = std::array<double, 3>;
using Matrix = std::array<Colour, 3>;

/** How far the temperature's ends move the light, in mired: as in the development of a RAW file. */
constexpr double miredSpan = 120;
/** And the tint's ends, across the line of the lamps. */
constexpr double tintSpan = 0.02;
constexpr double daylight = 1e6 / 6504;

constexpr Matrix xyzFromRgb{{{0.4123908, 0.3575843, 0.1804808},
                             {0.2126390, 0.7151687, 0.0721923},
                             {0.0193308, 0.1191948, 0.9505322}}};
constexpr Matrix rgbFromXyz{{{3.2409699, -1.5373832, -0.4986108},
                             {-0.9692436, 1.8759675, 0.0415551},
                             {0.0556301, -0.2039770, 1.0569715}}};
/** The Bradford responses of the eye's cones. */
constexpr Matrix conesFromXyz{{{0.8951, 0.2664, -0.1614}, {-0.7502, 1.7135, 0.0367}, {0.0389, -0.0685, 1.0296}}};
constexpr Matrix xyzFromCones{
    {{0.9869929, -0.1470543, 0.1599627}, {0.4323053, 0.5183603, 0.0492912}, {-0.0085287, 0.0400428, 0.9684867}}};

Colour operator*(const Matrix& m, const Colour& c) {
  Colour out{};
  for (int i = 0; i < 3; i++) out[i] = m[i][0] * c[0] + m[i][1] * c[1] + m[i][2] * c[2];
  return out;
}

struct Chromaticity {
  double u, v;
};

/** Where a glowing body's light lies (CIE 1960), by its colour temperature. */
Chromaticity lampAt(double mired) {
  const double t = 1e6 / mired;
  return {(0.860117757 + 1.54118254e-4 * t + 1.28641212e-7 * t * t) /
              (1 + 8.42420235e-4 * t + 7.08145163e-7 * t * t),
          (0.317398726 + 4.22806245e-5 * t + 4.20481691e-8 * t * t) /
              (1 - 2.89741816e-5 * t + 1.61456053e-7 * t * t)};
}

Colour conesAt(Chromaticity c) {
  const double sum = 2 * c.u - 8 * c.v + 4, x = 3 * c.u / sum, y = 2 * c.v / sum;
  return conesFromXyz * Colour{x / y, 1, (1 - x - y) / y};
}

/** What light of another colour does to each kind of cone. Opposite values undo each other exactly. */
Colour coneGains(double temperature, double tint) {
  const Chromaticity white = lampAt(daylight), warmer = lampAt(daylight + 1);
  const double alongU = warmer.u - white.u, alongV = warmer.v - white.v;
  const double across = tintSpan * std::abs(tint) / std::hypot(alongU, alongV);
  const Colour from = conesAt(white), warm = conesAt(lampAt(daylight + miredSpan * std::abs(temperature))),
               magenta = conesAt({white.u + across * alongV, white.v - across * alongU});
  Colour gains;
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

  const Colour gains = coneGains(temperature, tint);
  float m[3][3];
  const auto adapt = [&](const Colour& rgb) {
    Colour cones = conesFromXyz * (xyzFromRgb * rgb);
    for (int i = 0; i < 3; i++) cones[i] *= gains[i];
    return xyzFromCones * cones;
  };
  // A grey keeps its brightness.
  const double brightness = adapt({1, 1, 1})[1];
  for (int channel = 0; channel < 3; channel++) {
    Colour primary{};
    primary[channel] = 1 / brightness;
    const Colour rgb = rgbFromXyz * adapt(primary);
    for (int i = 0; i < 3; i++) m[i][channel] = float(rgb[i]);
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
