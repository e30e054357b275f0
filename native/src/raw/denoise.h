#pragma once
#include <string>

#include "frame.h"

namespace pellux {

struct DenoiseChoice {
  /** 0 to 1; 0 leaves the picture as it is. */
  double strength = 0;
  /** Only the coloured specks, or the grain too. */
  bool grain = false;
};
DenoiseChoice denoiseChoice(const std::string& mode, double iso);

/**
 * Takes noise out of linear light, layer by layer of detail: what stands out no more than the noise of the
 * picture's calmest places goes. Its steps run one after the other, each in bands.
 */
class Denoiser {
 public:
  /** The frame's size is `scale` of the sensor's. */
  Denoiser(Frame&, DenoiseChoice, double scale);

  static constexpr int steps = 16;
  /** There are at least three bands. */
  void run(int step, int band, int bands);

 private:
  void separate(int from, int to);
  void measure(int channel);
  void peel(int channel, int layer, int from, int to);
  void join(int from, int to);
  float* plane(Frame& frame, int number) const { return frame.memory.get() + size_t(width_) * height_ * number; }

  /** While its pixels are separated, the frame's memory holds what the steps need: fresh memory is dear. */
  Frame& frame_;
  DenoiseChoice choice_;
  int width_, height_;
  int layers_[3];
  /** Not pixel by pixel: first all of the light, then all of each of the two colour differences. */
  Frame channels_;
  const float* noiseOfLayer_;
  float noise_[3] = {};
};

}  // namespace pellux
