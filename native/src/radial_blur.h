#pragma once
#include <vector>

#include "thread_pool.h"

namespace pellux {

/** Streaks about a point of the buffer, along circles or along the rays from it. */
struct RadialBlur {
  bool zoom = false;
  double x = 0, y = 0;
  /** From one end of a streak to the other: radians, or the logarithm of the distances' ratio. */
  double span = 0;
};

/** Both buffers hold `width` × `height` pixels of three floats and must outlive the job. */
std::vector<Pass> radialBlurPasses(const float* rgb, float* blurred, int width, int height, const RadialBlur&);

}  // namespace pellux
