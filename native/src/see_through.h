#pragma once
#include <vector>

#include "photo_plane.h"
#include "thread_pool.h"

namespace pellux {

/** What lies before a sky, as planes of the photo from 0 to 1. */
struct BeforeSky {
  /** Where leaves and twigs are. */
  PhotoPlane loose;
  /** Where hair is; none for nobody's. */
  PhotoPlane strands;
  /** What can't be seen through, whatever its colour; none for nothing. */
  PhotoPlane solid;
};

/**
 * Finds the sky between leaves, twigs and strands, and right at all other edges, pixel by pixel: how much of the sky's
 * colour and how much of what is before it each one shows, by what both look like around. It only adds to `sky`, never
 * far from it. `seen` holds one number for each pixel.
 */
std::vector<Pass> seeThroughPasses(const float* rgb, float* seen, int width, int height, const PhotoPlane& sky,
                                   const BeforeSky&);

}  // namespace pellux
