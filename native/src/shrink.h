#pragma once
#include <vector>

#include "framing.h"

namespace pellux {

/** Which pixels one of the new ones covers along a side: a part of the first and the last, and all between. */
struct Span {
  int first, last;
  float firstShare, share, lastShare;

  template <class Use>
  void each(Use use) const {
    use(first, firstShare);
    for (int i = first + 1; i < last; i++) use(i, share);
    if (last > first) use(last, lastShare);
  }
};

/** For each of `to` pixels that take the place of `from`. */
std::vector<Span> spansOf(int from, int to);

/**
 * The whole picture, smaller: each new pixel is the mean of the area it covers. Of one that is a part of another, the next
 * row begins `rowLength` samples further on.
 */
template <class Sample>
Pass shrinkPass(Picture<Sample>, float* target, int targetWidth, int targetHeight, size_t rowLength = 0);

}  // namespace pellux
