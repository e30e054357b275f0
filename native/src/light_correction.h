#pragma once
#include <cstdint>
#include <vector>

#include "photo_plane.h"
#include "thread_pool.h"

namespace pellux {

/** By how much light changes, on a grid that covers a part of the photo. Its arrays are the caller's. */
struct LightCorrection {
  const int8_t* cells = nullptr;
  /** `channels` is 3, or 1 for the same change of all colours. */
  int width = 0, height = 0, channels = 1;
  /** Stops for one step of a cell, at the strength wanted. */
  float step = 0;
  /** 1 for all of it. */
  float strength = 1;
  /** From the buffer's pixels to the cells. */
  AffineMap toCells;
  /** In cells, where the photo ends: there the last ones go on. Elsewhere nothing changes beyond them. */
  double left = 0, top = 0, right = 0, bottom = 0;
  /** Where it counts; empty for everywhere. */
  PhotoPlane mask;
};

/**
 * Both buffers hold `width` × `height` pixels of three floats, may be the same, and must outlive the job. `earlier` are
 * in the picture already: what they took away is not taken away again. Of all changes of colour, the share `colour` stays.
 */
Pass lightCorrectionPass(const float* rgb, float* corrected, int width, int height,
                         std::vector<LightCorrection> corrections, std::vector<LightCorrection> earlier = {},
                         float colour = 1);

/** Fills three cells for each pixel with what led from one frame to the other; 127 stands for `range` stops. */
Pass correctionBetweenPass(const float* before, const float* after, int8_t* cells, int width, int height,
                           const PhotoPlane& mask, float range);

}  // namespace pellux
