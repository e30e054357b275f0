#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "frame.h"
#include "thread_pool.h"

namespace pellux {

/** What a camera's file tells about a photo. */
struct RawFacts {
  std::string make, model, lensMake, lensModel;
  double iso = 0, shutter = 0, aperture = 0, focalMm = 0;
  int rawWidth = 0, rawHeight = 0;
  double wbAsShot[3] = {1, 1, 1};
  std::vector<std::string> availableWbModes;
  /** 0 when nothing tells. */
  double asShotKelvin = 0;
  /** As in EXIF. */
  int orientation = 1;
};

struct DevelopOptions {
  /** 0 for the sensor's own size. */
  int maxLongEdge = 0;
  std::string wbMode = "as_shot", denoiseMode = "off";
  bool lensCorrect = true;
  /** From the mode's white balance: mired towards colder light, and the distance towards greener light. */
  double miredShift = 0, greenShift = 0;
  /** Guesses what clipped colours were, before they are blended into white. */
  bool rebuildHighlights = false;
  /** The camera's own picture, small: RGB bytes. The development takes its look. Empty without one. */
  std::vector<uint8_t> cameraPicture;
};

struct Development {
  Frame frame;
  RawFacts facts;
  std::string wbMode, colorPath, matrixSource;
  double exposureScale = 1;
  /** The colour filter lay one sample beside where the file has it. */
  bool filterMoved = false;
  bool wbFromKelvin = false;
  double baseKelvin = 0;
  bool lensCorrectApplied = false;
  std::string lensCorrectMatch, lensCorrectDetail;
  double denoiseStrength = 0;
  std::string denoisePath, demosaicQuality;
  /** How much more the colours lean to magenta than the scene explains, in percent; 0 when nothing is wrong. */
  double magenta = 0;
};

/** The camera's own JPEG, with the facts. */
struct EmbeddedPreview {
  RawFacts facts;
  /** Empty if there is none. */
  std::vector<char> jpeg;
};
EmbeddedPreview readEmbeddedPreview(const std::string& path);

class RawFile;

/** A file with its sensor's data in memory, for one development. */
struct UnpackedRaw {
  UnpackedRaw();
  ~UnpackedRaw();
  std::unique_ptr<RawFile> file;
};
std::vector<Pass> unpackPasses(const std::string& path, std::shared_ptr<UnpackedRaw>);

/** The passes write the result; its frame is upright and sRGB-encoded. */
std::vector<Pass> developPasses(UnpackedRaw&, const DevelopOptions&, std::shared_ptr<Development>);

}  // namespace pellux
