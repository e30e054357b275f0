#include "lens_correction.h"

#include <lensfun/lensfun.h>

#include "lens_database.h"

namespace pellux {

namespace {

template <typename T>
const T* first(const T** found) {
  const T* const best = found ? found[0] : nullptr;
  lf_free(found);
  return best;
}

/** A profile only helps if it has something measured. */
const lfLens* findLens(const lfDatabase& profiles, const lfCamera* camera, const LensFacts& facts) {
  const auto find = [&](const char* make, const char* model) {
    return first(profiles.FindLenses(camera, make, model));
  };
  if (facts.lensModel.empty()) {
    // A camera with a lens of its own has a mount that no other lens fits.
    const lfLens** const found = profiles.FindLenses(camera, nullptr, nullptr);
    const lfLens* const only = found && found[0] && !found[1] ? found[0] : nullptr;
    lf_free(found);
    return only;
  }
  if (!facts.lensMake.empty()) {
    if (const lfLens* const lens = find(facts.lensMake.c_str(), facts.lensModel.c_str())) return lens;
  }
  return find(nullptr, facts.lensModel.c_str());
}

}  // namespace

LensCorrection::LensCorrection(const LensFacts& facts, int width, int height) {
  const LensDatabase& database = lensDatabase();
  if (!database.profiles) {
    detail = database.detail;
    return;
  }
  const lfCamera* const camera =
      first(database.profiles->FindCamerasExt(facts.cameraMake.c_str(), facts.cameraModel.c_str()));
  if (!camera) {
    detail = "no camera match in lensfun DB (" + database.detail + ")";
    return;
  }
  const lfLens* const lens = findLens(*database.profiles, camera, facts);
  if (!lens) {
    detail = "no lens match in lensfun DB (" + database.detail + ")";
    return;
  }
  match = std::string(lf_mlstr_get(camera->Model)) + " + " + lf_mlstr_get(lens->Model);

  const double focal = facts.focalMm > 0 ? facts.focalMm : lens->MinFocal;
  const double aperture = facts.aperture > 0 ? facts.aperture : lens->MinAperture;
  // The profiles hardly depend on the distance, which no file tells.
  constexpr float farAway = 1000;
  modifier_ = std::make_shared<lfModifier>(lens, camera->CropFactor, width, height);
  const int done = modifier_->Initialize(lens, LF_PF_F32, float(focal), float(aperture), farAway, 0, lens->Type,
                                         LF_MODIFY_DISTORTION | LF_MODIFY_VIGNETTING | LF_MODIFY_SCALE, false);
  vignetting = done & LF_MODIFY_VIGNETTING;
  distortion = done & LF_MODIFY_DISTORTION;
  detail = distortion && vignetting ? "distortion+vignette applied"
           : distortion             ? "distortion applied"
           : vignetting             ? "vignette applied"
                                    : "no calibration for this lens in lensfun DB";
}

void LensCorrection::brighten(float* row, int y, int width) const {
  modifier_->ApplyColorModification(row, 0, float(y), width, 1, LF_CR_3(RED, GREEN, BLUE),
                                    int(3 * width * sizeof(float)));
}

void LensCorrection::sourcesOf(int y, int width, float* places) const {
  modifier_->ApplyGeometryDistortion(0, float(y), width, 1, places);
}

}  // namespace pellux
