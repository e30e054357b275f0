#pragma once
#include <functional>

#include "placement.h"
#include "process_params.h"

namespace pellux {

/**
 * Neighbouring pixels of one row on their way through the grade, in linear light: 1 is white, and an operator
 * may leave values beyond it for a later one to bring back. A strip is short enough to stay in the fastest
 * cache from the first operator to the last.
 */
struct Strip {
  static constexpr int capacity = 1024;
  alignas(64) float r[capacity], g[capacity], b[capacity];
  int count;
  /** Of the first pixel, in the buffer. */
  int x, y;
};

/** One tool of the grade, set up for one edit. */
using Operator = std::function<void(Strip&)>;

/** Sets a tool up, and answers an empty operator when the edit leaves that tool alone. */
using SetUpOperator = Operator (*)(const ProcessParams&, const Placement&);

Operator exposure(const ProcessParams&, const Placement&);

/** The tools in the order in which they act. */
constexpr SetUpOperator operators[] = {exposure};

}  // namespace pellux
