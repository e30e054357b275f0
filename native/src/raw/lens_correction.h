#pragma once
#include <memory>
#include <string>

#include "frame.h"

struct lfModifier;

namespace pellux {

struct LensFacts {
  std::string cameraMake, cameraModel, lensMake, lensModel;
  double focalMm, aperture;
};

/** What a lens's profile says about a frame of its whole picture, as the sensor saw it. */
class LensCorrection {
 public:
  LensCorrection() = default;
  LensCorrection(const LensFacts&, int width, int height);

  /** The camera and lens whose profile it is; empty without one. */
  std::string match;
  /** What is corrected, or why nothing is. */
  std::string detail;
  bool vignetting = false, distortion = false;

  /** Brightens a row of linear light towards its ends. */
  void brighten(float* row, int y, int width) const;
  /** Where the pixels of a row come from: an x and a y for each, in whole pixels at their centres. */
  void sourcesOf(int y, int width, float* places) const;

 private:
  std::shared_ptr<lfModifier> modifier_;
};

}  // namespace pellux
