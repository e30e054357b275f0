#pragma once
#include <algorithm>
#include <cmath>

#include "placement.h"

namespace pellux {

/**
 * How many pixels of the buffer one pixel of a picture of 6000 × 4000 stands for. The detail tools give their
 * radii in those, so that a small preview looks like the file. In a larger file the radii stay at that many pixels:
 * together the tools may look no further than 32 pixels, or a tile would need too much around it.
 */
inline double detailScale(const Placement& placement) {
  const AffineMap& map = placement.toFrame;
  const double framePixels = std::sqrt(std::abs(map.a * map.d - map.b * map.c));
  return placement.sourceLongEdge / std::max(placement.fileLongEdge, 6000.) / std::max(framePixels, 1e-6);
}

}  // namespace pellux
