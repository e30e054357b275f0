#pragma once
#include <cstdint>
#include <optional>
#include <vector>

#include "frame.h"

namespace pellux {

/** How a camera renders its own JPEG: the tones it gives to plain sRGB, and how colourful it makes them. */
class CameraLook {
 public:
  /** Both show the same scene, whatever their sizes. Nothing if they tell too little. */
  static std::optional<CameraLook> between(const Frame& developed, const std::vector<uint8_t>& camera);

  /** On the sRGB-encoded values of neighbouring pixels. */
  void apply(float* pixels, int count) const;

 private:
  std::vector<float> tones_;
  float saturation_ = 1;
};

/** How far a picture leans to magenta on average, in percent of the whole range. */
double magentaOf(const Frame&);
double magentaOf(const std::vector<uint8_t>&);

}  // namespace pellux
