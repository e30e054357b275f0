#pragma once

namespace pellux {

// Curves over sRGB-encoded tones. All rise everywhere and keep black and white.

/** Lifts the tones between the ends for `bend` above 1. The reciprocal of `bend` undoes it. */
inline float bow(float tone, float bend) { return tone * bend / (1 + (bend - 1) * tone); }

/** Moves the bright tones by `amount`, darker ones ever less; down for amounts below 0. */
inline float moveBright(float tone, float amount) {
  return tone + amount * tone * tone * tone * tone * (1 - tone);
}

/** The inverse of a curve that rises everywhere. */
template <class Curve>
float undo(Curve curve, float result) {
  float low = 0, high = 1;
  for (int i = 0; i < 16; i++) {
    const float middle = (low + high) / 2;
    (curve(middle) < result ? low : high) = middle;
  }
  const float atLow = curve(low), atHigh = curve(high);
  return low + (high - low) * (atHigh > atLow ? (result - atLow) / (atHigh - atLow) : 0);
}

}  // namespace pellux
