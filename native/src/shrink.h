#pragma once
#include "framing.h"

namespace pellux {

/** The whole picture, smaller: each new pixel is the mean of the area it covers. */
template <class Sample>
Pass shrinkPass(Picture<Sample>, float* target, int targetWidth, int targetHeight);

}  // namespace pellux
