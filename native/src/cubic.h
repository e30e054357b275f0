#pragma once
#include <cmath>
#include <cstddef>

#include "fast_math.h"

namespace pellux {

/** Of the four pixels around a place, `t` of the way from the second to the third. */
inline void cubicShares(float t, float* shares) {
  shares[0] = t * (-0.5f + t * (1 - 0.5f * t));
  shares[1] = 1 + t * t * (-2.5f + 1.5f * t);
  shares[2] = t * (0.5f + t * (2 - 1.5f * t));
  shares[3] = t * t * (-0.5f + 0.5f * t);
}

/**
 * What a picture shows between its pixels, whose centres lie on whole numbers. `within(place, size)` tells which
 * pixel stands for one beyond the edge.
 */
template <class Within>
void sampleCubic(const float* rgb, int width, int height, double x, double y, Within within, float* into) {
  const int left = int(std::floor(x)) - 1, top = int(std::floor(y)) - 1;
  float across[4], down[4];
  cubicShares(float(x - left - 1), across);
  cubicShares(float(y - top - 1), down);
  const bool whole = left >= 0 && top >= 0 && left + 3 < width && top + 3 < height;
  float sum[3] = {0, 0, 0};
  for (int row = 0; row < 4; row++) {
    const float* from = rgb + 3 * size_t(whole ? top + row : within(top + row, height)) * width;
    for (int column = 0; column < 4; column++) {
      const float* pixel = from + 3 * (whole ? left + column : within(left + column, width));
      const float share = across[column] * down[row];
      for (int c = 0; c < 3; c++) sum[c] += share * pixel[c];
    }
  }
  for (int c = 0; c < 3; c++) into[c] = limited(sum[c], 0, 1);
}

}  // namespace pellux
