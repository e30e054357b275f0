#pragma once
#include <vector>

#include "placement.h"
#include "thread_pool.h"

namespace pellux {

/** How one part of a picture is bent: on a grid over it, how far from each place lies what shows there. */
struct WarpField {
  /** At least two of each. */
  int columns, rows;
  /** From the buffer's pixels to the grid, whose first vertex lies at (0, 0). */
  AffineMap toGrid;
  /** x and y for each vertex, in the buffer's pixels. */
  std::vector<float> offsets;

  /** Whether its grid reaches into a buffer of that size. */
  bool reaches(int width, int height) const;
};

/** Bends a frame into another one. Where fields overlap, their offsets add up; beyond them nothing moves. */
Pass warpPass(const float* rgb, float* bent, int width, int height, std::vector<WarpField> fields);

}  // namespace pellux
