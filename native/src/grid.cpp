#include "grid.h"

#include <algorithm>
#include <cmath>

namespace pellux {

namespace {

void blurRows(Grid& grid, int radius) {
  const float share = 1 / float(2 * radius + 1);
  std::vector<float> line(grid.width);
  for (int y = 0; y < grid.height; y++) {
    float* const row = grid.row(y);
    std::copy_n(row, grid.width, line.data());
    double sum = 0;
    for (int x = 0; x < std::min(radius, grid.width); x++) sum += line[x];
    for (int x = 0; x < grid.width; x++) {
      if (x + radius < grid.width) sum += line[x + radius];
      if (x > radius) sum -= line[x - radius - 1];
      row[x] = float(sum) * share;
    }
  }
}

void blurColumns(Grid& grid, int radius) {
  const float share = 1 / float(2 * radius + 1);
  const Grid from = grid;
  std::vector<double> sums(grid.width);
  const auto add = [&](int y, double sign) {
    if (y < 0 || y >= grid.height) return;
    const float* const row = from.row(y);
    for (int x = 0; x < grid.width; x++) sums[x] += sign * row[x];
  };
  for (int y = 0; y < radius; y++) add(y, 1);
  for (int y = 0; y < grid.height; y++) {
    add(y + radius, 1);
    add(y - radius - 1, -1);
    float* const row = grid.row(y);
    for (int x = 0; x < grid.width; x++) row[x] = float(sums[x]) * share;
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
  Grid result = grid;
  // Two boxes come close enough to a bell.
  const int box = int(std::lround(radius * 0.7f));
  for (int pass = 0; box > 0 && pass < 2; pass++) {
    blurRows(result, box);
    blurColumns(result, box);
  }
  return result;
}

Grid blurredWithin(const Grid& values, const Grid& weights, float radius) {
  Grid weighted = values;
  for (size_t i = 0; i < weighted.values.size(); i++) weighted.values[i] *= weights.values[i];
  Grid result = blurred(weighted, radius);
  const Grid sums = blurred(weights, radius);
  for (size_t i = 0; i < result.values.size(); i++) {
    const float sum = sums.values[i];
    result.values[i] = sum > 1e-4f ? result.values[i] / sum : values.values[i];
  }
  return result;
}

}  // namespace pellux
