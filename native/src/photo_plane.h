#pragma once
#include <cmath>
#include <cstddef>
#include <type_traits>

#include "fast_math.h"
#include "placement.h"
#include "table.h"

namespace pellux {

/**
 * A mask or a map that covers the whole photo, for a buffer that shows any part of it. It is read between the centres
 * of its cells; beyond the outermost ones their values go on.
 */
struct PhotoPlane {
  const float* values = nullptr;
  int width = 0, height = 0;
  /** From one cell to the next: 3 in a picture, whose channels are a plane each. */
  int step = 1;
  /** From the buffer's pixels to the cells. */
  AffineMap toCells;

  explicit operator bool() const { return values; }

  /** At `count` neighbours in the buffer's row, from pixel (x, y) on. */
  void read(int x, int y, int count, float* into) const {
    const double column = x + 0.5, row = y + 0.5;
    const float u = float(toCells.a * column + toCells.c * row + toCells.e - 0.5), across = float(toCells.a);
    const float v = float(toCells.b * column + toCells.d * row + toCells.f - 0.5), down = float(toCells.b);
    const float lastColumn = float(width - 1), lastRow = float(height - 1);
    const int rowLength = step * width;
    const float* const cells = values;
    if (down == 0 && readAlong(u, across, limited(v, 0, lastRow), count, into)) return;
    if (down == 0 && across == 1 && u == std::floor(u) && u >= 0 && u + float(count - 1) <= lastColumn) {
      // As fine as the buffer: nothing lies between two columns.
      const float cellY = limited(v, 0, lastRow);
      const int top = int(cellY), next = float(top) < lastRow ? rowLength : 0;
      const float* const upper = cells + top * rowLength + step * int(u);
      const float t = cellY - float(top);
      const auto readRow = [=](auto apart) {
        for (int i = 0; i < count; i++) {
          into[i] = upper[apart * i] + (upper[apart * i + next] - upper[apart * i]) * t;
        }
      };
      return step == 1 ? readRow(std::integral_constant<int, 1>{}) : readRow(step);
    }
#pragma GCC ivdep
    for (int i = 0; i < count; i++) {
      const float cellX = limited(u + float(i) * across, 0, lastColumn);
      const float cellY = limited(v + float(i) * down, 0, lastRow);
      const int left = int(cellX), top = int(cellY);
      const int right = float(left) < lastColumn ? step : 0, next = float(top) < lastRow ? rowLength : 0;
      const float s = cellX - float(left), t = cellY - float(top);
      const int cell = top * rowLength + step * left;
      const float upper = cells[cell] + (cells[cell + right] - cells[cell]) * s;
      const float lower = cells[cell + next] + (cells[cell + next + right] - cells[cell + next]) * s;
      into[i] = upper + (lower - upper) * t;
    }
  }

 private:
  /** The same where the buffer's rows are those of the cells: these are then read once. False for too many of them. */
  bool readAlong(float u, float across, float cellY, int count, float* into) const {
    constexpr int most = 512;
    const float lastColumn = float(width - 1), end = u + float(count - 1) * across;
    const int first = int(limited(smaller(u, end), 0, lastColumn));
    const int cells = int(limited(larger(u, end), 0, lastColumn)) - first + 1;
    if (cells > most) return false;

    const int top = int(cellY);
    const float t = cellY - float(top);
    const float* const upper = values + step * (size_t(top) * width + first);
    const float* const lower = top + 1 < height ? upper + size_t(step) * width : upper;
    float row[most + 1];
    for (int i = 0; i < cells; i++) row[i] = upper[step * i] + (lower[step * i] - upper[step * i]) * t;
    // Between the last cell and the next one, if there is any.
    const int next = first + cells < width ? step * cells : step * (cells - 1);
    row[cells] = upper[next] + (lower[next] - upper[next]) * t;
    readTable(
        row, count, [=](int i) { return limited(u + float(i) * across, 0, lastColumn) - float(first); }, into);
    return true;
  }
};

}  // namespace pellux
