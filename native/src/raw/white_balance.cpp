#include "white_balance.h"

#include <algorithm>
#include <cmath>

namespace pellux {

namespace {

constexpr Matrix3 srgbFromXyz{{{3.2404542, -1.5371385, -0.4985314},
                               {-0.9692660, 1.8760108, 0.0415560},
                               {0.0556434, -0.2040259, 1.0572252}}};
constexpr Matrix3 bradford{{{0.8951, 0.2664, -0.1614}, {-0.7502, 1.7135, 0.0367}, {0.0389, -0.0685, 1.0296}}};
constexpr Vector3 d65{0.95047, 1, 1.08883};

constexpr double minKelvin = 1667, maxKelvin = 25000;

Vector3 operator*(const Matrix3& m, const Vector3& v) {
  Vector3 result;
  for (int i = 0; i < 3; i++) result[i] = m[i][0] * v[0] + m[i][1] * v[1] + m[i][2] * v[2];
  return result;
}

Matrix3 operator*(const Matrix3& a, const Matrix3& b) {
  Matrix3 result{};
  for (int i = 0; i < 3; i++) {
    for (int j = 0; j < 3; j++) {
      for (int k = 0; k < 3; k++) result[i][j] += a[i][k] * b[k][j];
    }
  }
  return result;
}

Matrix3 diagonal(const Vector3& v) { return {{{v[0], 0, 0}, {0, v[1], 0}, {0, 0, v[2]}}}; }

/** Of a matrix that has none, all zero. */
Matrix3 inverse(const Matrix3& m) {
  const auto minor = [&](int i, int j) {
    const int a = (i + 1) % 3, b = (i + 2) % 3, c = (j + 1) % 3, d = (j + 2) % 3;
    return m[a][c] * m[b][d] - m[a][d] * m[b][c];
  };
  const double determinant = m[0][0] * minor(0, 0) + m[0][1] * minor(0, 1) + m[0][2] * minor(0, 2);
  Matrix3 result{};
  if (std::abs(determinant) < 1e-12) return result;
  for (int i = 0; i < 3; i++) {
    for (int j = 0; j < 3; j++) result[i][j] = minor(j, i) / determinant;
  }
  return result;
}

/** In CIE 1960 coordinates, where distances are differences to the eye. */
struct Uv {
  double u, v;
};

Uv blackBody(double kelvin) {
  const double t = std::clamp(kelvin, minKelvin, maxKelvin), k = 1000 / t;
  const double x = t < 4000 ? ((-0.2661239 * k - 0.2343589) * k + 0.8776956) * k + 0.179910
                            : ((-3.0258469 * k + 2.1070379) * k + 0.2226347) * k + 0.240390;
  const double y = t < 2222   ? ((-1.1063814 * x - 1.34811020) * x + 2.18555832) * x - 0.20219683
                   : t < 4000 ? ((-0.9549476 * x - 1.37418593) * x + 2.09137015) * x - 0.16748867
                              : ((3.0817580 * x - 5.87338670) * x + 3.75112997) * x - 0.37001483;
  const double d = -2 * x + 12 * y + 3;
  return {4 * x / d, 6 * y / d};
}

/** Across the black body's line, towards green, with length 1. */
Uv towardsGreen(double kelvin) {
  const Uv warmer = blackBody(kelvin * 0.99), colder = blackBody(kelvin * 1.01);
  const double u = warmer.v - colder.v, v = colder.u - warmer.u, length = std::hypot(u, v);
  return v > 0 ? Uv{u / length, v / length} : Uv{-u / length, -v / length};
}

Vector3 xyzOf(Light light) {
  const Uv line = blackBody(light.kelvin), across = towardsGreen(light.kelvin);
  const double u = line.u + light.green * across.u, v = line.v + light.green * across.v;
  return {1.5 * u / v, 1, (2 - 0.5 * u - 5 * v) / v};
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
  const Vector3 from = bradford * (xyzFromCamera * white), to = bradford * d65;
  if (std::min({from[0], from[1], from[2]}) <= 0) return plain_;
  const Matrix3 adaptation =
      inverse(bradford) * diagonal({to[0] / from[0], to[1] / from[1], to[2] / from[2]}) * bradford;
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
