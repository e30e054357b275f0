#include "surroundings.h"

#include <algorithm>
#include <cmath>

#include "detail_scale.h"
#include "fast_math.h"
#include "light.h"

namespace pellux {

namespace {

/** Radii in pixels of a large picture. Cells included, the farther one looks 31 pixels around. */
constexpr double nearRadius = 4, farRadius = 12, largestCell = 4;

/** Differences of luma that are larger than the root of this belong to an edge, and smaller ones to a surface. */
constexpr float edge = 0.006f;

}  // namespace

Surroundings::Box Surroundings::box(double radius) {
  const int whole = int(radius);
  return {whole, float(radius - whole), float(1 / (2 * radius + 1))};
}

Surroundings::Surroundings(const float* rgb, int width, int height, const Placement& placement)
    : rgb_(rgb), width_(width), height_(height) {
  const double scale = detailScale(placement);
  cell_ = std::max(1, int(std::ceil(largestCell * scale - 1e-6)));
  near_ = box(nearRadius * scale / cell_);
  far_ = box(farRadius * scale / cell_);

  const AffineMap& map = placement.toFrame;
  const auto offset = [&](double start, double pixel) {
    const long place = pixel > 0 ? std::lround(start / pixel) : 0;
    return int((place % cell_ + cell_) % cell_);
  };
  offsetX_ = offset(map.e, map.a);
  offsetY_ = offset(map.f, map.d);
  columns_ = (width + offsetX_ + cell_ - 1) / cell_;
  rows_ = (height + offsetY_ + cell_ - 1) / cell_;
  for (Plane* plane : {&mean_, &fine_, &slope_, &level_, &smoothSlope_, &smoothLevel_}) {
    plane->values.resize(size_t(columns_) * rows_);
    plane->width = columns_;
  }
}

std::vector<Pass> Surroundings::passes() {
  const int step = std::max(1, 16384 / columns_ / cell_);
  const auto pass = [&](void (Surroundings::*work)(int)) {
    return Pass{(rows_ + step - 1) / step, [this, work, step](int block) {
                  const int end = std::min(rows_, (block + 1) * step);
                  for (int row = block * step; row < end; row++) (this->*work)(row);
                }};
  };
  return {pass(&Surroundings::measure), pass(&Surroundings::fit), pass(&Surroundings::smooth)};
}

void Surroundings::measure(int row) {
  const int top = std::max(0, row * cell_ - offsetY_);
  const int bottom = std::min(height_, (row + 1) * cell_ - offsetY_);
  float* mean = mean_.row(row);
  std::vector<float> sums(width_);
  for (int y = top; y < bottom; y++) {
    const float* from = rgb_ + 3 * size_t(y) * width_;
    for (int x = 0; x < width_; x++) {
      sums[x] += luminance(from[3 * x], from[3 * x + 1], from[3 * x + 2]);
    }
  }
  for (int column = 0; column < columns_; column++) {
    const int left = std::max(0, column * cell_ - offsetX_);
    const int right = std::min(width_, (column + 1) * cell_ - offsetX_);
    float sum = 0;
    for (int x = left; x < right; x++) sum += sums[x];
    mean[column] = sum / float((right - left) * (bottom - top));
  }
}

/** `value(row, column)` over the box around each cell of a row. */
template <class Value>
void Surroundings::blur(int row, const Box& box, Value value, float* into) const {
  const int margin = box.whole + 1;
  std::vector<float> padded(columns_ + 2 * margin);
  float* sums = &padded[margin];
  for (int step = -margin; step <= margin; step++) {
    const float weight = std::abs(step) == margin ? box.part : 1;
    if (weight == 0) continue;
    const int from = inside(row + step, rows_);
#pragma GCC ivdep
    for (int i = 0; i < columns_; i++) sums[i] += weight * value(from, i);
  }
  for (int i = 1; i <= margin; i++) {
    sums[-i] = sums[0];
    sums[columns_ - 1 + i] = sums[columns_ - 1];
  }
  const float scale = box.share * box.share;
#pragma GCC ivdep
  for (int i = 0; i < columns_; i++) {
    float sum = box.part * (sums[i - margin] + sums[i + margin]);
    for (int step = -box.whole; step <= box.whole; step++) sum += sums[i + step];
    into[i] = sum * scale;
  }
}

/** Within each window, the surface is the line through luma that comes closest to its mean and keeps edges. */
void Surroundings::fit(int row) {
  std::vector<float> squares(columns_);
  float *slope = slope_.row(row), *level = level_.row(row);
  const auto mean = [this](int y, int x) { return mean_.row(y)[x]; };
  blur(row, near_, mean, fine_.row(row));
  blur(row, far_, mean, level);
  blur(row, far_, [&](int y, int x) { return mean(y, x) * mean(y, x); }, squares.data());
  for (int i = 0; i < columns_; i++) {
    const float variance = std::max(0.f, squares[i] - level[i] * level[i]);
    slope[i] = variance / (variance + edge);
    level[i] *= 1 - slope[i];
  }
}

void Surroundings::smooth(int row) {
  blur(row, far_, [this](int y, int x) { return slope_.row(y)[x]; }, smoothSlope_.row(row));
  blur(row, far_, [this](int y, int x) { return level_.row(y)[x]; }, smoothLevel_.row(row));
}

void Surroundings::compare(Strip& strip) const {
  const double down = (strip.y + offsetY_ + 0.5) / cell_ - 0.5;
  const int above = int(std::floor(down));
  const float below = float(down - above);
  const int upper = inside(above, rows_), lower = inside(above + 1, rows_);

  const double left = (strip.x + offsetX_ + 0.5) / cell_ - 0.5;
  const int first = int(std::floor(left));
  const float start = float(left - first), share = 1 / float(cell_);
  const int cells = int(start + float(strip.count) * share) + 2;
  float slope[Strip::capacity + 3], level[Strip::capacity + 3], fine[Strip::capacity + 3];
  for (int i = 0; i < cells; i++) {
    const int column = inside(first + i, columns_);
    const auto between = [&](const Plane& plane) {
      const float top = plane.row(upper)[column];
      return top + (plane.row(lower)[column] - top) * below;
    };
    slope[i] = between(smoothSlope_);
    level[i] = between(smoothLevel_);
    fine[i] = between(fine_);
  }

  // The toe of the encoding keeps the noise of black from counting as contrast.
  constexpr float toe = 0.055f, gamma = 2.4f;
#pragma GCC ivdep
  for (int i = 0; i < strip.count; i++) {
    const float place = start + float(i) * share;
    const int cell = int(place);
    const float right = place - float(cell);
    const auto between = [&](const float* row) { return row[cell] + (row[cell + 1] - row[cell]) * right; };
    const float surface = between(slope) * strip.source[i] + between(level);
    const float light = std::max(strip.source[i], 0.f) + toe;
    strip.contrast[i] = gamma * fastLog2(light / (std::max(surface, 0.f) + toe));
    strip.texture[i] = gamma * fastLog2(light / (std::max(between(fine), 0.f) + toe));
  }
}

}  // namespace pellux
