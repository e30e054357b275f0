#pragma once
#include <vector>

#include "operators/operator.h"
#include "thread_pool.h"

namespace pellux {

/** The tools that an edit uses, ready to run; none if it leaves the picture as it is. */
std::vector<Operator> setUpGrade(const ProcessParams&, const Placement&);

/** Both buffers hold `width` × `height` pixels of three floats, sRGB-encoded, and must outlive the job. */
std::vector<Pass> gradePasses(std::vector<Operator>, const float* rgb, float* graded, int width, int height);

}  // namespace pellux
