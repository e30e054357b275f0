#pragma once
#include <vector>

#include "layer_mask.h"
#include "operators/operator.h"
#include "thread_pool.h"

namespace pellux {

/** The tools that an edit uses, ready to run; none if it leaves the picture as it is. */
struct Grade {
  std::vector<WindowOperator> windowOperators;
  std::vector<Operator> operators;

  bool empty() const { return windowOperators.empty() && operators.empty(); }
};

Grade setUpGrade(const GradeSetup&);

/**
 * Both buffers hold `width` × `height` pixels of three floats, sRGB-encoded, and must outlive the job. With a mask the
 * grade is mixed in where that says, and all else stays as it was.
 */
std::vector<Pass> gradePasses(Grade, const float* rgb, float* graded, int width, int height, const Placement&,
                              const LayerMask& = {});

}  // namespace pellux
