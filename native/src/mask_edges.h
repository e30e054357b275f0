#pragma once
#include <memory>
#include <vector>

#include "photo_plane.h"
#include "thread_pool.h"

namespace pellux {

/**
 * Brings a coarse mask to the edges of the picture: around each place it becomes that mix of the colours which comes
 * closest to it. `refined` holds one number for each pixel.
 */
std::vector<Pass> maskEdgePasses(const float* rgb, float* refined, int width, int height, const PhotoPlane& mask);

}  // namespace pellux
