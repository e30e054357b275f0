#pragma once
#include "fast_math.h"
#include "placement.h"

namespace pellux {

/** Numbers that lie over the whole photo, in cells of their own size. They are the caller's. */
struct PhotoPlane {
  const float* values = nullptr;
  int width = 0, height = 0;
  /** From the buffer's pixels to the cells. */
  AffineMap toCells;

  explicit operator bool() const { return values; }

  /** For `count` pixels of a row: between the centres of the cells; beyond the outermost ones their values go on. */
  void read(int x, int y, int count, float* into) const {
    const double column = x + 0.5, row = y + 0.5;
    const float u = float(toCells.a * column + toCells.c * row + toCells.e - 0.5), across = float(toCells.a);
    const float v = float(toCells.b * column + toCells.d * row + toCells.f - 0.5), down = float(toCells.b);
    const float lastColumn = float(width - 1), lastRow = float(height - 1);
    const float* const cells = values;
    const int stride = width;
#pragma GCC ivdep
    for (int i = 0; i < count; i++) {
      const float s = limited(u + float(i) * across, 0, lastColumn), t = limited(v + float(i) * down, 0, lastRow);
      const int left = int(s), top = int(t);
      const int next = float(left) < lastColumn ? 1 : 0, below = float(top) < lastRow ? stride : 0;
      const int at = top * stride + left;
      const float partX = s - float(left), partY = t - float(top);
      const float upper = cells[at] + (cells[at + next] - cells[at]) * partX;
      const float lower = cells[at + below] + (cells[at + below + next] - cells[at + below]) * partX;
      into[i] = upper + (lower - upper) * partY;
    }
  }
};

}  // namespace pellux
