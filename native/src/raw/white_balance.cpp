#include "white_balance.h"

#include <algorithm>
#include <cmath>

namespace pellux {

namespace {

constexpr Vector3 d65{0.95047, 1, 1.08883};

Vector3 xyzOf(Light light) {
  const Uv line = blackBody(light.kelvin), across = towardsGreen(light.kelvin);
  return xyzFrom({line.u + light.green * across.u, line.v + light.green * across.v});
}

std::optional<Light> lightOfXyz(const Vector3& xyz) {
  const double d = xyz[0] + 15 * xyz[1] + 3 * xyz[2];
  if (xyz[1] <= 0 || d <= 0) return {};
  const Uv at{4 * xyz[0] / d, 6 * xyz[1] / d};
  const auto distance = [&](double mired) {
    const Uv line = blackBody(1e6 / mired);
    return std::hypot(at.u - line.u, at.v - line.v);
  };
  double best = 1e6 / maxKelvin, step = 10;
  for (double mired = best; mired < 1e6 / minKelvin; mired += step) {
    if (distance(mired) < distance(best)) best = mired;
  }
  for (; step > 1e-4; step /= 2) {
    for (const double mired : {best - step, best + step}) {
      if (mired >= 1e6 / maxKelvin && mired <= 1e6 / minKelvin && distance(mired) < distance(best)) best = mired;
    }
  }
  const Uv line = blackBody(1e6 / best), across = towardsGreen(1e6 / best);
  const double green = (at.u - line.u) * across.u + (at.v - line.v) * across.v;
  if (distance(best) > 0.1) return {};
  return Light{1e6 / best, green};
}

Vector3 fromSmallest(Vector3 gains) {
  const double smallest = std::min({gains[0], gains[1], gains[2]});
  for (double& gain : gains) gain /= smallest;
  return gains;
}

/** Mired of the lights that a DNG's calibrations are told for. */
double miredOf(int illuminant) {
  switch (illuminant) {
    case LIBRAW_WBI_Tungsten:
    case LIBRAW_WBI_Ill_A:
      return 1e6 / 2856;
    case LIBRAW_WBI_StudioTungsten:
      return 1e6 / 3200;
    case LIBRAW_WBI_Fluorescent:
    case LIBRAW_WBI_FL_W:
      return 1e6 / 4150;
    case LIBRAW_WBI_Ill_B:
      return 1e6 / 4874;
    case LIBRAW_WBI_D50:
      return 1e6 / 5003;
    case LIBRAW_WBI_Daylight:
    case LIBRAW_WBI_Flash:
    case LIBRAW_WBI_D55:
      return 1e6 / 5503;
    case LIBRAW_WBI_Shade:
    case LIBRAW_WBI_D75:
      return 1e6 / 7504;
    default:
      return 1e6 / 6504;
  }
}

bool hasValues(const Matrix3& m) { return inverse(m) != Matrix3{}; }

}  // namespace

CameraColour::CameraColour(const RawFile& file) {
  const auto& color = file.imgdata.color;
  for (const auto& told : color.dng_color) {
    Matrix3 matrix, calibration;
    for (int i = 0; i < 3; i++) {
      for (int j = 0; j < 3; j++) {
        matrix[i][j] = told.colormatrix[i][j];
        calibration[i][j] = told.calibration[i][j];
      }
    }
    if (hasValues(calibration)) matrix = calibration * matrix;
    const float* const balance = color.dng_levels.analogbalance;
    if (balance[0] > 0 && balance[1] > 0 && balance[2] > 0) {
      matrix = diagonal({balance[0], balance[1], balance[2]}) * matrix;
    }
    if (hasValues(matrix)) calibrations_.push_back({miredOf(told.illuminant), matrix});
  }
  source_ = "dng";
  if (calibrations_.empty()) {
    source_ = "camera";
    Matrix3 matrix;
    for (int i = 0; i < 3; i++) {
      for (int j = 0; j < 3; j++) matrix[i][j] = color.cam_xyz[i][j];
    }
    if (hasValues(matrix)) calibrations_.push_back({miredOf(LIBRAW_WBI_D65), matrix});
  }
  if (calibrations_.empty()) source_ = "";
  std::sort(calibrations_.begin(), calibrations_.end(),
            [](const Calibration& a, const Calibration& b) { return a.mired < b.mired; });

  for (int i = 0; i < 3; i++) {
    for (int j = 0; j < 3; j++) plain_[i][j] = color.rgb_cam[i][j];
  }
  if (!hasValues(plain_)) plain_ = diagonal({1, 1, 1});
}

Matrix3 CameraColour::cameraFromXyz(double kelvin) const {
  const Calibration &cold = calibrations_.front(), &warm = calibrations_.back();
  const double span = warm.mired - cold.mired;
  const double share = span > 0 ? std::clamp((1e6 / kelvin - cold.mired) / span, 0., 1.) : 0;
  Matrix3 result;
  for (int i = 0; i < 3; i++) {
    for (int j = 0; j < 3; j++) {
      result[i][j] = cold.cameraFromXyz[i][j] * (1 - share) + warm.cameraFromXyz[i][j] * share;
    }
  }
  return result;
}

Vector3 CameraColour::gainsOf(Light light) const {
  const Vector3 white = cameraFromXyz(light.kelvin) * xyzOf(light);
  Vector3 gains;
  for (int i = 0; i < 3; i++) gains[i] = 1 / std::max(white[i], 1e-3);
  return fromSmallest(gains);
}

std::optional<Light> CameraColour::lightOf(const Vector3& gains) const {
  if (calibrations_.empty()) return {};
  // The matrix depends on the light that it is to tell.
  std::optional<Light> light = Light{6504, 0};
  for (int i = 0; i < 12 && light; i++) {
    light = lightOfXyz(inverse(cameraFromXyz(light->kelvin)) * Vector3{1 / gains[0], 1 / gains[1], 1 / gains[2]});
  }
  return light;
}

Matrix3 CameraColour::toSrgb(const Vector3& gains) const {
  const std::optional<Light> light = lightOf(gains);
  if (!light) return plain_;
  const Vector3 white{1 / gains[0], 1 / gains[1], 1 / gains[2]};
  const Matrix3 xyzFromCamera = inverse(cameraFromXyz(light->kelvin));
  const Vector3 from = conesFromXyz * (xyzFromCamera * white), to = conesFromXyz * d65;
  if (std::min({from[0], from[1], from[2]}) <= 0) return plain_;
  const Matrix3 adaptation =
      inverse(conesFromXyz) * diagonal({to[0] / from[0], to[1] / from[1], to[2] / from[2]}) * conesFromXyz;
  return srgbFromXyz * adaptation * xyzFromCamera * diagonal(white);
}

Vector3 gainsAsShot(const RawFile& file) {
  const auto& color = file.imgdata.color;
  for (const float* const told : {color.cam_mul, color.pre_mul}) {
    if (told[0] > 1e-4 && told[1] > 1e-4 && told[2] > 1e-4) return fromSmallest({told[0], told[1], told[2]});
  }
  return {1, 1, 1};
}

namespace {

struct Preset {
  const char* mode;
  std::vector<int> told;
  Light light;
};

const std::vector<Preset>& presets() {
  static const std::vector<Preset> presets{
      {"daylight", {LIBRAW_WBI_Daylight, LIBRAW_WBI_FineWeather, LIBRAW_WBI_D55}, {5500, 0.003}},
      {"cloudy", {LIBRAW_WBI_Cloudy, LIBRAW_WBI_D65}, {6500, 0.003}},
      {"shade", {LIBRAW_WBI_Shade, LIBRAW_WBI_D75}, {7500, 0.003}},
      {"tungsten", {LIBRAW_WBI_Tungsten, LIBRAW_WBI_Ill_A}, {2850, 0}},
      {"fluorescent", {LIBRAW_WBI_Fluorescent, LIBRAW_WBI_FL_W, LIBRAW_WBI_FL_N}, {3800, 0.007}},
      {"flash", {LIBRAW_WBI_Flash}, {5500, 0}},
  };
  return presets;
}

}  // namespace

std::optional<Vector3> gainsOfMode(const std::string& mode, const RawFile& file, const CameraColour& colour) {
  for (const Preset& preset : presets()) {
    if (mode != preset.mode) continue;
    for (const int told : preset.told) {
      const int* const gains = file.imgdata.color.WB_Coeffs[told];
      if (gains[0] > 0 && gains[1] > 0 && gains[2] > 0) {
        return fromSmallest({double(gains[0]), double(gains[1]), double(gains[2])});
      }
    }
    if (!colour.source().empty()) return colour.gainsOf(preset.light);
  }
  return {};
}

std::vector<std::string> whiteBalanceModes(const RawFile& file, const CameraColour& colour) {
  std::vector<std::string> modes{"as_shot", "auto"};
  for (const Preset& preset : presets()) {
    if (gainsOfMode(preset.mode, file, colour)) modes.push_back(preset.mode);
  }
  return modes;
}

// What is nearly grey under the light assumed so far is taken for grey, and corrects the light. Clipped and
// dark places tell nothing.
Vector3 gainsFromPicture(const Frame& picture, const Vector3& asShot, const CameraColour& colour) {
  Vector3 gains = asShot;
  for (int round = 0; round < 8; round++) {
    double sum[3] = {}, weights = 1e-9;
    for (size_t i = 0; i < size_t(picture.width) * picture.height; i++) {
      const float* const sensor = picture.memory.get() + 3 * i;
      if (std::max({sensor[0], sensor[1], sensor[2]}) > 0.98f) continue;
      const double r = sensor[0] * gains[0], g = sensor[1] * gains[1], b = sensor[2] * gains[2];
      if (std::min({r, g, b}) < 0.01) continue;
      const double red = std::log(r / g), blue = std::log(b / g);
      const double weight = std::exp(-(red * red + blue * blue) / 0.08);
      sum[0] += weight * red;
      sum[2] += weight * blue;
      weights += weight;
    }
    for (const int c : {0, 2}) gains[c] *= std::exp(-sum[c] / weights);
  }
  gains = fromSmallest(gains);
  // No lamp that lights a scene is as green or as magenta as a lawn or a stage can make it seem.
  if (const auto light = colour.lightOf(gains)) {
    return colour.gainsOf({std::clamp(light->kelvin, 2500., 10000.), std::clamp(light->green, -0.01, 0.015)});
  }
  return gains;
}

}  // namespace pellux
