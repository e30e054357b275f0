#pragma once
#include "photo_plane.h"
#include "thread_pool.h"

namespace pellux {

/** How skin shall look; both strengths go from 0 to 1. */
struct SkinTone {
  float whiten = 0, rosy = 0;
  PhotoPlane skin;
};

/** Both buffers hold `width` × `height` pixels of three floats, may be the same, and must outlive the job. */
Pass skinTonePass(const float* rgb, float* toned, int width, int height, const SkinTone&);

}  // namespace pellux
