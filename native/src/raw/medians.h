#pragma once

namespace pellux {

inline float least(float a, float b) { return a < b ? a : b; }
inline float most(float a, float b) { return a < b ? b : a; }
inline float middle(float a, float b, float c) { return most(least(a, b), least(most(a, b), c)); }

/** Of each pixel of a row and its eight neighbours; the first and the last one have none. */
template <int width>
void medians(const float* row, float* result) {
  float low[width], mid[width], high[width];
  for (int x = 0; x < width; x++) {
    const float a = row[x - width], b = row[x], c = row[x + width];
    low[x] = least(least(a, b), c);
    mid[x] = middle(a, b, c);
    high[x] = most(most(a, b), c);
  }
  for (int x = 1; x < width - 1; x++) {
    result[x] = middle(most(most(low[x - 1], low[x]), low[x + 1]), middle(mid[x - 1], mid[x], mid[x + 1]),
                       least(least(high[x - 1], high[x]), high[x + 1]));
  }
}

}  // namespace pellux
