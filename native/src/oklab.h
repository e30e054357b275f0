#pragma once
#include "fast_math.h"

namespace pellux {

/** A colour as the eye orders it: lightness 0..1, and its distance from grey towards red and towards yellow. */
struct OkLab {
  float lightness, a, b;
};

inline OkLab okLabFromLinear(float r, float g, float b) {
  const auto root = [](float v) { return fastCbrt(v > 0 ? v : 0); };
  const float l = root(0.4122214708f * r + 0.5363325363f * g + 0.0514459929f * b);
  const float m = root(0.2119034982f * r + 0.6806995451f * g + 0.1073969566f * b);
  const float s = root(0.0883024619f * r + 0.2817188376f * g + 0.6299787005f * b);
  return {0.2104542553f * l + 0.7936177850f * m - 0.0040720468f * s,
          1.9779984951f * l - 2.4285922050f * m + 0.4505937099f * s,
          0.0259040371f * l + 0.7827717662f * m - 0.8086757660f * s};
}

inline void linearFromOkLab(const OkLab& colour, float& r, float& g, float& b) {
  const float l = colour.lightness + 0.3963377774f * colour.a + 0.2158037573f * colour.b;
  const float m = colour.lightness - 0.1055613458f * colour.a - 0.0638541728f * colour.b;
  const float s = colour.lightness - 0.0894841775f * colour.a - 1.2914855480f * colour.b;
  const float l3 = l * l * l, m3 = m * m * m, s3 = s * s * s;
  r = 4.0767416621f * l3 - 3.3077115913f * m3 + 0.2309699292f * s3;
  g = -1.2684380046f * l3 + 2.6097574011f * m3 - 0.3413193965f * s3;
  b = -0.0041960863f * l3 - 0.7034186147f * m3 + 1.7076147010f * s3;
}

}  // namespace pellux
