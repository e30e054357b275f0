#pragma once
#include <functional>
#include <vector>

#include "frame.h"

namespace pellux {

/**
 * One colour's samples of a picture. Sample (i, j) lies at (x + i · step, y + j · step) in the picture's
 * pixels, whose first has its centre at (0.5, 0.5).
 */
struct Plane {
  int colour;
  int width, height;
  double x, y, step;
  std::function<void(int row, float* samples)> read;
};

/** Scales planes down to the whole of a frame, in bands that may run at the same time. */
class Resampler {
 public:
  Resampler(std::vector<Plane> planes, int width, int height, Frame& target);
  void run(int band, int bands) const;

 private:
  struct Axis {
    int taps;
    std::vector<int> first;
    std::vector<float> weights;
  };
  static Axis axis(int samples, double start, double step, int length, int targetLength);

  std::vector<Plane> planes_;
  std::vector<Axis> across_, down_;
  Frame& target_;
};

}  // namespace pellux
