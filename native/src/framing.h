#pragma once
#include <cstdint>
#include <limits>

#include "placement.h"
#include "thread_pool.h"

namespace pellux {

/** A decoded picture, three samples a pixel. The whole range of the integers means 0 to 1. */
template <class Sample>
struct Picture {
  const Sample* samples;
  int width, height;
};

/** The sample that means 1. */
template <class Sample>
constexpr float range = std::numeric_limits<Sample>::max();
template <>
constexpr float range<float> = 1;

/** What a frame shows beyond the picture's edges. */
enum class Beyond { black, mirrored };

/**
 * Makes the frame that the user chose from the picture: each of its pixels is looked up there, between two
 * pixels where need be.
 */
template <class Sample>
Pass framingPass(Picture<Sample>, float* framed, const Placement&, Beyond);

}  // namespace pellux
