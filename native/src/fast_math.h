#pragma once
#include <cmath>
#include <cstdint>
#include <cstring>

namespace pellux {

// In place of the library's functions, so that loops over pixels run on vectors.

// The library's `max` and `min` answer references, which keeps a loop from its vectors.
constexpr float larger(float a, float b) { return a > b ? a : b; }
constexpr float smaller(float a, float b) { return a < b ? a : b; }
inline float limited(float v, float low, float high) { return smaller(larger(v, low), high); }

/** The place along a side of `size` pixels, or the nearest on it. */
inline int inside(int place, int size) { return place < 0 ? 0 : place < size ? place : size - 1; }

inline int32_t bitsOf(float v) {
  int32_t bits;
  std::memcpy(&bits, &v, sizeof bits);
  return bits;
}

inline float fromBits(int32_t bits) {
  float v;
  std::memcpy(&v, &bits, sizeof v);
  return v;
}

/** 2 to the power of `v` to within 3e-7, for -126 to 126. */
inline float fastExp2(float v) {
  const int32_t whole = int32_t(v + 200.5f) - 200;
  const float rest = v - float(whole);
  float p = 0.0001540353f;
  p = p * rest + 0.0013333558f;
  p = p * rest + 0.0096181291f;
  p = p * rest + 0.0555041087f;
  p = p * rest + 0.2402265070f;
  p = p * rest + 0.6931471806f;
  p = p * rest + 1;
  return p * fromBits((whole + 127) << 23);
}

/** To within 1e-6, for any normal number above 0. */
inline float fastLog2(float v) {
  // The mantissa comes to lie around 1, where the series is short.
  const int32_t bits = bitsOf(v), exponent = (bits - 0x3f3504f3) >> 23;
  const float mantissa = fromBits(bits - (exponent << 23));
  const float t = (mantissa - 1) / (mantissa + 1), square = t * t;
  float p = 0.3205989f;
  p = p * square + 0.4121985f;
  p = p * square + 0.5770780f;
  p = p * square + 0.9617967f;
  p = p * square + 2.8853901f;
  return float(exponent) + t * p;
}

/** The cube root of what is not negative, to within 5e-7 of its size. */
inline float fastCbrt(float v) {
  // One over the root first, which needs no division: a guess, then a series for what it is off.
  const float guess = fromBits(1419900000 - int32_t(float(bitsOf(v)) * (1.f / 3)));
  const float off = 1 - v * guess * guess * guess;
  float p = 0.1248285322f;
  p = p * off + 0.1440329218f;
  p = p * off + 0.1728395062f;
  p = p * off + 0.2222222222f;
  p = p * off + 0.3333333333f;
  const float inverse = guess + guess * off * p;
  return v * inverse * inverse;
}

inline float smoothStep(float low, float high, float v) {
  const float t = limited((v - low) * (1 / (high - low)), 0, 1);
  return t * t * (3 - 2 * t);
}

}  // namespace pellux
