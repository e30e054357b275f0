#pragma once
#include <vector>

#include "layer_mask.h"
#include "operators/operator.h"
#include "picture.h"
#include "thread_pool.h"

namespace pellux {

/** The tools that an edit uses, ready to run; none if it leaves the picture as it is. */
struct Grade {
  std::vector<WindowOperator> windowOperators;
  std::vector<Operator> operators;

  bool empty() const { return windowOperators.empty() && operators.empty(); }
  bool reads(bool Operator::*surroundings) const;
  bool looksAround() const {
    return !windowOperators.empty() || reads(&Operator::readsContrast) || reads(&Operator::readsTexture);
  }
};

Grade setUpGrade(const GradeSetup&);

/** One of several grades in a row, and where it acts: everywhere, if no mask says otherwise. */
struct LayerGrade {
  Grade grade;
  LayerMask mask{};
};

/** Where a graded picture goes: to floats for those who go on with it, or else to the opaque pixels of a file. */
struct GradedPixels {
  float* rgb = nullptr;
  uint8_t* rgba = nullptr;
};

/**
 * Both pictures have `width` × `height` pixels, sRGB-encoded, and must outlive the job. Each layer sees what the ones
 * before it have made of a pixel; only the first can look around. They begin once `before` has run.
 */
std::vector<Pass> gradePasses(std::vector<LayerGrade>, const AnyPicture&, GradedPixels, int width, int height,
                              const Placement&, std::vector<Pass> before = {});

}  // namespace pellux
