#pragma once
#include <vector>

#include "operators/operator.h"
#include "scratch.h"
#include "thread_pool.h"

namespace pellux {

/**
 * What lies around each pixel: a smooth version of the picture's luma that keeps strong edges, so that tones can
 * be moved by region without halos. It is worked out on a coarse grid of cells, which lies on the frame and not
 * on the buffer: a tile then has the same cells as the whole picture.
 */
class Surroundings {
 public:
  Surroundings(const float* rgb, int width, int height, const Placement&, bool contrast, bool texture);

  /** Each needs all of the one before. This object must outlive them, and stay where it is. */
  std::vector<Pass> passes();

  /** Fills in the strip's `contrast` and `texture`; with 0 what was not asked for. */
  void compare(Strip&) const;

 private:
  struct Plane {
    float* values = nullptr;
    int width = 0;
    float* row(int y) const { return values + size_t(y) * width; }
  };
  /** The mean over `whole` cells to each side and `part` of the next. */
  struct Box {
    int whole;
    float part, share;
  };
  static Box box(double radius);

  void measure(int row);
  void fit(int row);
  void smooth(int row);
  void blur(const Plane&, int row, const Box&, float* into, bool squares = false) const;

  /** The cells, and where the first of them begins before the buffer's own first pixel. */
  struct Grid {
    int cell, offsetX, offsetY, columns, rows;
  };
  static Grid gridOf(int width, int height, const Placement&);

  const float* rgb_;
  int width_, height_;
  bool contrast_, texture_;
  Grid grid_;
  Box near_, far_;
  Scratch memory_;
  Plane mean_, fine_, slope_, level_, smoothSlope_, smoothLevel_;
};

}  // namespace pellux
