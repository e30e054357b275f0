#include "grid.h"

#include <algorithm>
#include <cmath>

namespace pellux {

namespace {

/** In rows side by side: each sum waits for the one before it in its row, but not for those of other rows. */
template <int rows>
void blurRows(float* cells, int width, int radius) {
  const float share = 1 / float(2 * radius + 1);
  std::vector<float> line(size_t{rows} * width);
  for (int x = 0; x < width; x++) {
    for (int row = 0; row < rows; row++) line[rows * x + row] = cells[size_t(row) * width + x];
  }
  double sums[rows] = {};
  const auto add = [&](int x, double sign) {
    for (int row = 0; row < rows; row++) sums[row] += sign * line[rows * x + row];
  };
  for (int x = 0; x < std::min(radius, width); x++) add(x, 1);
  for (int x = 0; x < width; x++) {
    if (x + radius < width) add(x + radius, 1);
    if (x > radius) add(x - radius - 1, -1);
    for (int row = 0; row < rows; row++) cells[size_t(row) * width + x] = float(sums[row]) * share;
  }
}

void blurRows(Grid& grid, int radius) {
  int y = 0;
  for (; y + 8 <= grid.height; y += 8) blurRows<8>(grid.row(y), grid.width, radius);
  for (; y < grid.height; y++) blurRows<1>(grid.row(y), grid.width, radius);
}

void blurColumns(const Grid& from, Grid& into, int radius) {
  const float share = 1 / float(2 * radius + 1);
  std::vector<double> sums(from.width);
  const auto add = [&](int y, double sign) {
    if (y < 0 || y >= from.height) return;
    const float* const row = from.row(y);
    for (int x = 0; x < from.width; x++) sums[x] += sign * row[x];
  };
  for (int y = 0; y < radius; y++) add(y, 1);
  for (int y = 0; y < from.height; y++) {
    add(y + radius, 1);
    add(y - radius - 1, -1);
    float* const row = into.row(y);
    for (int x = 0; x < from.width; x++) row[x] = float(sums[x]) * share;
  }
}

}  // namespace

std::array<Grid, 3> coloursIn(const CellArea& area, const float* rgb, int frameWidth) {
  const Grid empty(area.columns, area.rows);
  std::array<Grid, 3> colours{empty, empty, empty};
  const double across = double(area.width) / area.columns, down = double(area.height) / area.rows;
  for (int row = 0; row < area.rows; row++) {
    const int top = area.y + int(row * down), bottom = std::max(top + 1, area.y + int((row + 1) * down));
    for (int column = 0; column < area.columns; column++) {
      const int left = area.x + int(column * across), right = std::max(left + 1, area.x + int((column + 1) * across));
      float sums[3] = {};
      for (int y = top; y < bottom; y++) {
        const float* pixel = rgb + 3 * (size_t(y) * frameWidth + left);
        for (int x = left; x < right; x++, pixel += 3) {
          for (int c = 0; c < 3; c++) sums[c] += pixel[c];
        }
      }
      const float share = 1 / float((bottom - top) * (right - left));
      for (int c = 0; c < 3; c++) colours[c].row(row)[column] = sums[c] * share;
    }
  }
  return colours;
}

Grid blurred(const Grid& grid, float radius) {
  const int box = int(std::lround(radius * 0.7f));
  if (box <= 0) return grid;
  // Two boxes come close enough to a bell.
  Grid one = grid, other(grid.width, grid.height);
  blurRows(one, box);
  blurColumns(one, other, box);
  blurRows(other, box);
  blurColumns(other, one, box);
  return one;
}

static Grid blurredWithin(const Grid& values, const Grid& weights, const Grid& sums, float radius) {
  Grid weighted = values;
  for (size_t i = 0; i < weighted.values.size(); i++) weighted.values[i] *= weights.values[i];
  Grid result = blurred(weighted, radius);
  for (size_t i = 0; i < result.values.size(); i++) {
    const float sum = sums.values[i];
    result.values[i] = sum > 1e-4f ? result.values[i] / sum : values.values[i];
  }
  return result;
}

Grid blurredWithin(const Grid& values, const Grid& weights, float radius) {
  return blurredWithin(values, weights, blurred(weights, radius), radius);
}

std::array<Grid, 3> blurredWithin(const std::array<Grid, 3>& colours, const Grid& weights, float radius) {
  const Grid sums = blurred(weights, radius);
  return {blurredWithin(colours[0], weights, sums, radius), blurredWithin(colours[1], weights, sums, radius),
          blurredWithin(colours[2], weights, sums, radius)};
}

}  // namespace pellux
