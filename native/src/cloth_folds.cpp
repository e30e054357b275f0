#include "cloth_folds.h"

#include <algorithm>
#include <cmath>

#include "grid.h"
#include "light.h"
#include "srgb.h"

namespace pellux {

namespace {

/** Differences of light, in stops, whose square is larger belong to a print, a seam or a border, and stay. */
constexpr float edge = 0.35f;
/** The noise of black cloth is no fold. */
constexpr float toe = 0.004f;

/** How light each cell is, in stops. */
Grid stopsIn(const ClothPatch& patch, const float* rgb, int frameWidth) {
  const auto [r, g, b] = coloursIn(patch, rgb, frameWidth);
  Grid stops = r;
  for (size_t i = 0; i < stops.values.size(); i++) {
    stops.values[i] = fastLog2(linearFromSrgb(luminance(r.values[i], g.values[i], b.values[i])) + toe);
  }
  return stops;
}

Grid clothIn(const ClothPatch& patch) {
  Grid weights(patch.columns, patch.rows);
  PhotoPlane cloth = patch.cloth;
  cloth.toCells = compose(patch.toFrame(), cloth.toCells);
  for (int row = 0; row < patch.rows; row++) {
    cloth.read(0, row, patch.columns, weights.row(row));
    // What is half skin says little about the cloth beside it.
    for (int i = 0; i < patch.columns; i++) weights.row(row)[i] *= weights.row(row)[i];
  }
  return weights;
}

/** Smooth within surfaces, and as sharp as before at strong edges: within each window, the line closest to its values. */
Grid surfaceOf(const Grid& stops, const Grid& weights, float radius) {
  const Grid mean = blurredWithin(stops, weights, radius);
  const Grid squares = blurredWithin(each(stops, [&](size_t i) { return stops.values[i] * stops.values[i]; }), weights, radius);
  const Grid slope = each(mean, [&](size_t i) {
    const float variance = std::max(0.f, squares.values[i] - mean.values[i] * mean.values[i]);
    return variance / (variance + edge);
  });
  const Grid level = each(mean, [&](size_t i) { return mean.values[i] * (1 - slope.values[i]); });
  const Grid smoothSlope = blurredWithin(slope, weights, radius), smoothLevel = blurredWithin(level, weights, radius);
  return each(mean, [&](size_t i) { return smoothSlope.values[i] * stops.values[i] + smoothLevel.values[i]; });
}

}  // namespace

Pass clothFoldsPass(const float* rgb, int width, const ClothPatch& patch) {
  return {1, [=](int) {
            const Grid weights = clothIn(patch);
            const Grid folded = blurredWithin(stopsIn(patch, rgb, width), weights, patch.finest);
            const Grid smooth = surfaceOf(folded, weights, patch.broadest);
            for (size_t i = 0; i < folded.values.size(); i++) {
              const float change = smooth.values[i] - folded.values[i];
              patch.cells[i] = int8_t(std::lround(limited(change, -1, 1) * 127));
            }
          }};
}

}  // namespace pellux
