#pragma once
#include <array>
#include <vector>

#include "frame.h"

namespace pellux {

/**
 * Where the sensor has clipped colours, puts something of what they have lost into all of them, so that they end
 * in white. The colours are after their gains, of which the smallest is 1.
 */
void blendHighlight(float* pixel, const std::array<float, 3>& gains);

/** Whether any of these pixels is so bright that it may be blended or rebuilt. */
bool hasHighlight(const float* pixels, int count, const std::array<float, 3>& gains);

/** Knows the colours around clipped places, and guesses by them what a clipped colour would have been. */
class HighlightRebuild {
 public:
  /** From a small picture of the sensor's own colours, and their gains. */
  HighlightRebuild(const Frame& picture, const std::array<double, 3>& gains);

  /** The place is a share of the picture's width and height. */
  void apply(float* pixel, float x, float y) const;

 private:
  void soften();
  std::array<float, 2> aroundAt(float x, float y) const;

  int width_, height_;
  float clip_[3];
  /** Red and blue for each green. */
  std::vector<std::array<float, 2>> around_;
};

}  // namespace pellux
