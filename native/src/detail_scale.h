#pragma once
#include <algorithm>
#include <cmath>

#include "placement.h"

namespace pellux {

/**
 * How many pixels of the buffer one pixel of the file stands for. Sharpening and noise reduction count in those: at
 * full size they do the same to any file, and a small preview looks like it.
 */
inline double fileScale(const Placement& placement) {
  const AffineMap& map = placement.toFrame;
  const double framePixels = std::sqrt(std::abs(map.a * map.d - map.b * map.c));
  return placement.sourceLongEdge / std::max(placement.fileLongEdge, 1.) / std::max(framePixels, 1e-6);
}

/**
 * The same for one pixel of a picture of 6000 × 4000, in which the tools that look at a pixel's surroundings give
 * their radii. In a larger file the radii stay at that many pixels: no tool may look further than 32, or a tile would
 * need too much around it.
 */
inline double detailScale(const Placement& placement) {
  return fileScale(placement) * std::min(1., placement.fileLongEdge / 6000);
}

}  // namespace pellux
