#include "surroundings.h"

#include <algorithm>
#include <cmath>

#include "detail_scale.h"
#include "fast_math.h"
#include "light.h"

namespace pellux {

namespace {

/** Radii in pixels of a large picture. Cells included, the farther one looks 31 pixels around. */
constexpr double nearRadius = 4, farRadius = 12;

/** Differences of luma that are larger than the root of this belong to an edge, and smaller ones to a surface. */
constexpr float edge = 0.006f;

}  // namespace

constexpr int planes = 6;

Surroundings::Surroundings(const AnyPicture& picture, int width, int height, const Placement& placement, bool contrast,
                           bool texture)
    : picture_(picture),
      width_(width),
      height_(height),
      contrast_(contrast),
      texture_(texture),
      grid_(width, height, placement, detailScale(placement)),
      near_(nearRadius * detailScale(placement) / grid_.cell),
      far_(farRadius * detailScale(placement) / grid_.cell),
      memory_(size_t(planes) * grid_.columns * grid_.rows) {
  float* values = memory_.data();
  for (CellPlane* plane : {&mean_, &fine_, &slope_, &level_, &smoothSlope_, &smoothLevel_}) {
    *plane = {values, grid_.columns};
    values += size_t(grid_.columns) * grid_.rows;
  }
}

std::vector<Pass> Surroundings::passes() {
  return {grid_.pass([this](int row) { measure(row); }), grid_.pass([this](int row) { fit(row); }),
          grid_.pass([this](int row) { smooth(row); })};
}

void Surroundings::measure(int row) {
  const auto [top, bottom] = grid_.down(row, height_);
  std::vector<float> sums(width_);
  for (int y = top; y < bottom; y++) {
    picture_.read(0, y, width_, [&](int first, const float* rgb, int count) {
      float* into = &sums[first];
      for (int x = 0; x < count; x++) into[x] += luminance(rgb[3 * x], rgb[3 * x + 1], rgb[3 * x + 2]);
    });
  }
  grid_.average(sums.data(), width_, bottom - top, mean_.row(row));
}

/** Within each window, the surface is the line through luma that comes closest to its mean and keeps edges. */
void Surroundings::fit(int row) {
  std::vector<float> squares(grid_.columns);
  float *slope = slope_.row(row), *level = level_.row(row);
  if (texture_) grid_.blur(mean_, row, near_, fine_.row(row));
  if (!contrast_) return;
  grid_.blur(mean_, row, far_, level);
  grid_.blur(mean_, row, far_, squares.data(), true);
#pragma GCC ivdep
  for (int i = 0; i < grid_.columns; i++) {
    const float variance = larger(0, squares[i] - level[i] * level[i]);
    slope[i] = variance / (variance + edge);
    level[i] *= 1 - slope[i];
  }
}

void Surroundings::smooth(int row) {
  if (!contrast_) return;
  grid_.blur(slope_, row, far_, smoothSlope_.row(row));
  grid_.blur(level_, row, far_, smoothLevel_.row(row));
}

void Surroundings::compare(Strip& strip) const {
  const CellRow cells(grid_, strip);
  alignas(64) float around[Strip::capacity], level[Strip::capacity];
  std::fill_n(strip.contrast, contrast_ ? 0 : strip.count, 0.f);
  std::fill_n(strip.texture, texture_ ? 0 : strip.count, 0.f);
  if (contrast_) {
    cells.read(smoothSlope_, around);
    cells.read(smoothLevel_, level);
    for (int i = 0; i < strip.count; i++) {
      strip.contrast[i] = stopsAbove(strip.source[i], around[i] * strip.source[i] + level[i]);
    }
  }
  if (texture_) {
    cells.read(fine_, around);
    for (int i = 0; i < strip.count; i++) strip.texture[i] = stopsAbove(strip.source[i], around[i]);
  }
}

}  // namespace pellux
