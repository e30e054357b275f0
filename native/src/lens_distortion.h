#pragma once
#include "placement.h"
#include "thread_pool.h"

namespace pellux {

/**
 * Bends the picture about the centre of its frame: for positive strengths, straight lines bow outward. Both
 * buffers hold `width` × `height` pixels of three floats and must outlive the job. `photoToBuffer` tells where the photo
 * ends.
 */
Pass lensDistortionPass(const float* rgb, float* bent, int width, int height, double strength, const Placement&,
                        const AffineMap& photoToBuffer);

}  // namespace pellux
