#include "cell_grid.h"

#include <cmath>
#include <iterator>
#include <vector>

namespace pellux {

CellGrid::CellGrid(int width, int height, const Placement& placement, double scale)
    : cell(std::clamp(int(std::ceil(largestCell * scale - 1e-6)), 1, largestCell)) {
  const AffineMap& map = placement.toFrame;
  const auto offset = [&](double start, double pixel) {
    const long place = pixel > 0 ? std::lround(start / pixel) : 0;
    return int((place % cell + cell) % cell);
  };
  offsetX = offset(map.e, map.a);
  offsetY = offset(map.f, map.d);
  columns = (width + offsetX + cell - 1) / cell;
  rows = (height + offsetY + cell - 1) / cell;
}

namespace {

/** With the number of pixels known beforehand, the loop runs on vectors. */
template <int pixels>
void addUp(const float* from, int cells, float share, float* into) {
#pragma GCC ivdep
  for (int i = 0; i < cells; i++) {
    float sum = 0;
    for (int pixel = 0; pixel < pixels; pixel++) sum += from[pixels * i + pixel];
    into[i] = sum * share;
  }
}

}  // namespace

void CellGrid::average(const float* sums, int width, int rowsSummed, float* means) const {
  const auto one = [&](int column) {
    const auto [left, right] = span(column, offsetX, width);
    float sum = 0;
    for (int x = left; x < right; x++) sum += sums[x];
    means[column] = sum / float((right - left) * rowsSummed);
  };
  const int first = offsetX > 0 ? 1 : 0, end = std::max(first, (width + offsetX) / cell);
  const float* const from = sums + first * cell - offsetX;
  const float share = 1 / float(cell * rowsSummed);
  constexpr decltype(&addUp<1>) bySize[] = {addUp<1>, addUp<2>, addUp<3>, addUp<4>};
  static_assert(std::size(bySize) == largestCell);
  if (first < end) bySize[cell - 1](from, end - first, share, means + first);
  for (int column = 0; column < std::min(first, columns); column++) one(column);
  for (int column = end; column < columns; column++) one(column);
}

void CellGrid::blur(const CellPlane& plane, int row, const Box& box, float* into, bool squares) const {
  const int margin = box.whole + 1;
  std::vector<float> padded(columns + 2 * margin);
  float* sums = &padded[margin];
  for (int step = -margin; step <= margin; step++) {
    const float weight = (std::abs(step) == margin ? box.part : 1) * box.share * box.share;
    const float* from = plane.row(inside(row + step, rows));
#pragma GCC ivdep
    for (int i = 0; i < columns; i++) sums[i] += weight * (squares ? from[i] * from[i] : from[i]);
  }
  for (int i = 1; i <= margin; i++) {
    sums[-i] = sums[0];
    sums[columns - 1 + i] = sums[columns - 1];
  }
  const float *left = sums - margin, *right = sums + margin;
#pragma GCC ivdep
  for (int i = 0; i < columns; i++) into[i] = box.part * (left[i] + right[i]);
  for (int step = -box.whole; step <= box.whole; step++) {
    const float* from = sums + step;
#pragma GCC ivdep
    for (int i = 0; i < columns; i++) into[i] += from[i];
  }
}

CellRow::CellRow(const CellGrid& grid, const Strip& strip)
    : cell_(grid.cell), columns_(grid.columns), count_(strip.count) {
  const double down = (strip.y + grid.offsetY + 0.5) / grid.cell - 0.5;
  const int above = int(std::floor(down));
  below_ = float(down - above);
  upper_ = inside(above, grid.rows);
  lower_ = inside(above + 1, grid.rows);

  const int fromCentre = strip.x + grid.offsetX - cell_ / 2;
  first_ = fromCentre < 0 ? -1 : fromCentre / cell_;
  skipped_ = fromCentre - first_ * cell_;
}

namespace {

/** All pixels between one centre and the next: their places there are known beforehand, and no table is read. */
template <int cell>
void fillBetween(const float* row, int cells, float* into) {
  constexpr float first = cell % 2 == 0 ? 0.5f : 0;
#pragma GCC ivdep
  for (int i = 0; i < cells; i++) {
    const float from = row[i], step = row[i + 1] - from;
    for (int pixel = 0; pixel < cell; pixel++) into[cell * i + pixel] = from + step * ((float(pixel) + first) / cell);
  }
}

}  // namespace

void CellRow::read(const CellPlane& plane, float* into) const {
  constexpr int most = Strip::capacity + CellGrid::largestCell;
  alignas(64) float row[most + 1], pixels[most + CellGrid::largestCell];
  const int cells = (skipped_ + count_ - 1) / cell_ + 1;
  const float *top = plane.row(upper_), *bottom = plane.row(lower_);
  const int start = std::max(0, -first_), end = std::min(cells + 1, columns_ - first_);
  for (int i = 0; i < start; i++) row[i] = top[0] + (bottom[0] - top[0]) * below_;
#pragma GCC ivdep
  for (int i = start; i < end; i++) {
    row[i] = top[first_ + i] + (bottom[first_ + i] - top[first_ + i]) * below_;
  }
  for (int i = end; i <= cells; i++) row[i] = row[end - 1];

  constexpr decltype(&fillBetween<1>) bySize[] = {fillBetween<1>, fillBetween<2>, fillBetween<3>, fillBetween<4>};
  static_assert(std::size(bySize) == CellGrid::largestCell);
  bySize[cell_ - 1](row, cells, pixels);
  std::copy_n(pixels + skipped_, count_, into);
}

}  // namespace pellux
