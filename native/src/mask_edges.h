#pragma once
#include <memory>
#include <vector>

#include "photo_plane.h"
#include "thread_pool.h"

namespace pellux {

struct MaskEdges {
  /** How far from the picture's edge the mask's own may lie, in pixels. */
  float reach = 9;
  /** The mask tells how likely each place belongs to it: where that is certain, it counts most. */
  bool isLikelihood = false;
  /** Colours are looked at in cells of so many pixels to a side. */
  int cell = 1;
};

/**
 * Brings a coarse mask to the edges of the picture: around each place it becomes that mix of the colours which comes
 * closest to it. `refined` holds one number for each pixel.
 */
std::vector<Pass> maskEdgePasses(const float* rgb, float* refined, int width, int height, const PhotoPlane& mask,
                                 MaskEdges edges = {});

}  // namespace pellux
