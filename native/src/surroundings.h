#pragma once
#include <vector>

#include "cell_grid.h"
#include "operators/operator.h"
#include "picture.h"
#include "scratch.h"
#include "thread_pool.h"

namespace pellux {

/**
 * What lies around each pixel: a smooth version of the picture's luma that keeps strong edges, so that tones can
 * be moved by region without halos. It is worked out on a coarse grid of cells.
 */
class Surroundings {
 public:
  Surroundings(const AnyPicture&, int width, int height, const Placement&, bool contrast, bool texture);

  /** Each needs all of the one before. This object must outlive them, and stay where it is. */
  std::vector<Pass> passes();

  /** Fills in the strip's `contrast` and `texture`; with 0 what was not asked for. */
  void compare(Strip&) const;

 private:
  void measure(int row);
  void fit(int row);
  void smooth(int row);

  AnyPicture picture_;
  int width_, height_;
  bool contrast_, texture_;
  CellGrid grid_;
  CellGrid::Box near_, far_;
  Scratch memory_;
  CellPlane mean_, fine_, slope_, level_, smoothSlope_, smoothLevel_;
};

}  // namespace pellux
