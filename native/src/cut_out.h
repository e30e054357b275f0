#pragma once
#include <vector>

#include "photo_plane.h"
#include "thread_pool.h"

namespace pellux {

/** Coarse masks of them as a whole, of their hair, and of all else in them that has a name. */
struct People {
  PhotoPlane whole, hair;
  std::vector<PhotoPlane> others;
};

/**
 * Finds people strand by strand, from coarse masks. Between what is surely theirs and what surely lies behind, each place
 * gets the share that goes best with the colours around it. `shares` holds one number for each pixel.
 */
Pass cutOutPass(const float* rgb, float* shares, int width, int height, const People&);

}  // namespace pellux
