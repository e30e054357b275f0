#pragma once
#include "picture.h"
#include "placement.h"
#include "thread_pool.h"

namespace pellux {

/** What a frame shows beyond the picture's edges. */
enum class Beyond { black, mirrored };

/**
 * Makes the frame that the user chose from the picture: each of its pixels is looked up there, between two
 * pixels where need be.
 */
template <class Sample>
Pass framingPass(Picture<Sample>, float* framed, const Placement&, Beyond);

}  // namespace pellux
