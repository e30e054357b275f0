#pragma once
#include <algorithm>
#include <cstddef>
#include <cstring>

#include "fast_math.h"
#include "quantize.h"
#include "srgb.h"
#include "thread_pool.h"

namespace pellux {

/**
 * Neighbouring pixels of one row on their way through the edit, in linear light: 1 is white, and a tool may leave
 * values beyond it for a later one to bring back. A strip is short enough to stay in the fastest cache from the
 * first tool to the last.
 */
struct Strip {
  static constexpr int capacity = 512;
  alignas(64) float r[capacity], g[capacity], b[capacity];
  /** Each pixel's luma before the grade, sRGB-encoded. */
  alignas(64) float source[capacity];
  /** How much lighter each pixel is than what lies around it, in stops; for operators that ask for it. */
  alignas(64) float contrast[capacity];
  /** The same against the nearest pixels alone. */
  alignas(64) float texture[capacity];
  /** How the colour around each pixel differs from its own, in OKLab for a lightness of 1. */
  alignas(64) float redder[capacity], yellower[capacity];
  int count;
  /** Of the first pixel, in the buffer. */
  int x, y;
};

inline void spread(Strip& strip, const float* rgb) {
  for (int i = 0; i < strip.count; i++) {
    strip.r[i] = rgb[3 * i];
    strip.g[i] = rgb[3 * i + 1];
    strip.b[i] = rgb[3 * i + 2];
  }
}

inline void decode(Strip& strip) {
  for (float* channel : {strip.r, strip.g, strip.b}) {
    for (int i = 0; i < strip.count; i++) channel[i] = linearFromSrgb(channel[i]);
  }
}

inline void store(const Strip& strip, float* rgb) {
  for (int i = 0; i < strip.count; i++) {
    rgb[3 * i] = srgbFromLinear(strip.r[i]);
    rgb[3 * i + 1] = srgbFromLinear(strip.g[i]);
    rgb[3 * i + 2] = srgbFromLinear(strip.b[i]);
  }
}

/** Opaque pixels of four bytes. */
inline void storeBytes(const Strip& strip, uint8_t* rgba) {
  alignas(64) uint32_t pixels[Strip::capacity];
  for (int i = 0; i < strip.count; i++) {
    pixels[i] = byteFrom(srgbFromLinear(strip.r[i])) | byteFrom(srgbFromLinear(strip.g[i])) << 8 |
                byteFrom(srgbFromLinear(strip.b[i])) << 16 | 0xff000000;
  }
  std::memcpy(rgba, pixels, sizeof *pixels * strip.count);
}

/** Of a strip as it was at some point of its way. */
struct StripLight {
  alignas(64) float r[Strip::capacity], g[Strip::capacity], b[Strip::capacity];

  explicit StripLight(const Strip& strip) {
    std::copy_n(strip.r, strip.count, r);
    std::copy_n(strip.g, strip.count, g);
    std::copy_n(strip.b, strip.count, b);
  }

  void mixInto(Strip& strip, const float* share) const {
    for (int i = 0; i < strip.count; i++) {
      strip.r[i] += share[i] * (r[i] - strip.r[i]);
      strip.g[i] += share[i] * (g[i] - strip.g[i]);
      strip.b[i] += share[i] * (b[i] - strip.b[i]);
    }
  }
};

/** A colour that no screen can show comes nearer to the grey of its own brightness, until one can. */
void bringIntoRange(Strip&);

/**
 * Changes pixels, each by itself, in place or into another frame. `change(strip, load)` answers whether it has;
 * `load()` fills in their light, which most strips of a picture can do without.
 */
template <class Change>
Pass changePixels(const float* rgb, float* changed, int width, int height, Change change) {
  const int rows = std::max(1, 16384 / width);
  return {(height + rows - 1) / rows, [=](int block) {
            Strip strip;
            for (strip.y = block * rows; strip.y < std::min(height, (block + 1) * rows); strip.y++) {
              for (strip.x = 0; strip.x < width; strip.x += strip.count) {
                strip.count = std::min(Strip::capacity, width - strip.x);
                const size_t offset = 3 * (size_t(strip.y) * width + strip.x);
                const auto load = [&] {
                  spread(strip, rgb + offset);
                  decode(strip);
                };
                if (change(strip, load)) {
                  bringIntoRange(strip);
                  store(strip, changed + offset);
                } else if (changed != rgb) {
                  std::copy_n(rgb + offset, 3 * strip.count, changed + offset);
                }
              }
            }
          }};
}

}  // namespace pellux
