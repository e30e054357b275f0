#pragma once
#include <vector>

#include "picture.h"

namespace pellux {

/** Whole pixels of a buffer. */
struct Area {
  int x, y, width, height;
};

/**
 * A piece of the picture with enough around it for the tools that look at neighbours: sRGB-encoded luma and two
 * colour differences, each as a plane. What a tool finds beyond the window's edge is the edge itself, which is
 * right at the picture's own edges and lost in the margin elsewhere.
 */
struct Window {
  Area area;
  std::vector<float> luma, red, blue;
  /** Of any content, as large as a plane. */
  std::vector<float> spare, spare2;

  void load(const AnyPicture&, const Area& area);
  /** `count` pixels from (x, y) of the picture, as encoded colours. */
  void read(int x, int y, int count, float* r, float* g, float* b) const;
};

}  // namespace pellux
