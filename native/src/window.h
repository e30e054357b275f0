#pragma once
#include <vector>

#include "picture.h"

namespace pellux {

/** Whole pixels of a buffer. */
struct Area {
  int x, y, width, height;
};

/** The last rows of a plane that is worked on from top to bottom: enough of them to look at neighbours. */
class RecentRows {
 public:
  RecentRows(int count, int width) : count_(count), width_(width), values_(size_t(count) * width) {}

  float* operator[](int y) { return &values_[size_t(y % count_) * width_]; }

 private:
  int count_, width_;
  std::vector<float> values_;
};

/**
 * A piece of the picture with enough around it for the tools that look at neighbours: sRGB-encoded luma and two
 * colour differences, each as a plane. What a tool finds beyond the window's edge is the edge itself, which is
 * right at the picture's own edges and lost in the margin elsewhere.
 */
struct Window {
  Area area;
  std::vector<float> luma, red, blue;

  void load(const AnyPicture&, const Area& area);
  /** `count` pixels from (x, y) of the picture, as encoded colours. */
  void read(int x, int y, int count, float* r, float* g, float* b) const;
};

}  // namespace pellux
