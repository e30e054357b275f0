#pragma once
#include "photo_plane.h"
#include "thread_pool.h"

namespace pellux {

/**
 * How light the large forms of a photo are around each pixel: the line through its own luma that comes closest to
 * what lies there, so that the forms keep their edges.
 */
struct LargeForms {
  PhotoPlane slope, level;

  explicit operator bool() const { return bool(slope); }
};

/** From a small picture of the whole frame: slope and level for each of its pixels. */
std::vector<Pass> largeFormsPasses(const float* rgb, float* forms, int width, int height);

}  // namespace pellux
