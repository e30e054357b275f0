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
  /**
   * For each vertex x and y, in the buffer's pixels. Those of a layer go on with how much of the bent picture shows
   * there, and how much the place is its own.
   */
  std::vector<float> values;
  bool isLayer;

  int channels() const { return isLayer ? 4 : 2; }

  /** Whether its grid reaches into a buffer of that size. */
  bool reaches(int width, int height) const;
};

/**
 * Bends a frame into another one. Where fields overlap, their offsets add up; beyond them nothing moves. Layers are
 * bent each by itself and blended over the frame instead: where they overlap, by what each one owns.
 */
Pass warpPass(const float* rgb, float* bent, int width, int height, std::vector<WarpField> fields);

}  // namespace pellux
