#pragma once
#include <vector>

#include "cell_grid.h"
#include "picture.h"
#include "scratch.h"
#include "thread_pool.h"

namespace pellux {

/**
 * The colour that lies around each pixel, for tools that tell hues apart: a pixel's own one is noise, or the block of
 * a JPEG, and its edges would show. Around each cell, colour is the line through luma that comes closest to it, so
 * that it ends where the thing ends that has it.
 */
class SmoothColour {
 public:
  SmoothColour(const AnyPicture&, int width, int height, const Placement&);

  /** Each needs all of the one before. This object must outlive them, and stay where it is. */
  std::vector<Pass> passes();

  /** Fills in the strip's `redder` and `yellower`. */
  void compare(Strip&) const;

 private:
  void measure(int row);
  void fit(int row);

  AnyPicture picture_;
  int width_, height_;
  CellGrid grid_;
  CellGrid::Box around_;
  Scratch memory_;
  /** Means of luma, of its square, and of red and blue less luma, alone and by luma. */
  CellPlane luma_, square_, red_, blue_, lumaRed_, lumaBlue_;
  CellPlane redSlope_, redLevel_, blueSlope_, blueLevel_;
};

}  // namespace pellux
