#include "large_forms.h"

#include <algorithm>

#include "grid.h"
#include "light.h"

namespace pellux {

namespace {

/** In cells: with 400 along the photo's long edge, a little more than one in a hundred. */
constexpr float radius = 5;

/** Differences of luma that are larger than the root of this belong to an edge, and smaller ones to a surface. */
constexpr float edge = 0.006f;

}  // namespace

Pass largeFormsPass(const float* rgb, float* forms, int width, int height) {
  return {1, [=](int) {
            const Grid all(width, height, 1);
            Grid luma(width, height), squares(width, height);
            for (size_t i = 0; i < luma.values.size(); i++) {
              luma.values[i] = luminance(rgb[3 * i], rgb[3 * i + 1], rgb[3 * i + 2]);
              squares.values[i] = luma.values[i] * luma.values[i];
            }
            Grid level = blurredWithin(luma, all, radius), slope = blurredWithin(squares, all, radius);
            for (size_t i = 0; i < luma.values.size(); i++) {
              const float mean = level.values[i], variance = larger(0, slope.values[i] - mean * mean);
              slope.values[i] = variance / (variance + edge);
              level.values[i] = mean * (1 - slope.values[i]);
            }
            slope = blurredWithin(slope, all, radius);
            level = blurredWithin(level, all, radius);
            for (size_t i = 0; i < luma.values.size(); i++) {
              forms[2 * i] = slope.values[i];
              forms[2 * i + 1] = level.values[i];
            }
          }};
}

}  // namespace pellux
