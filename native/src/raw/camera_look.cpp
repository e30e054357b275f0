#include "camera_look.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "light.h"

namespace pellux {

namespace {

constexpr int knots = 11, steps = 1024;

struct Statistics {
  std::vector<float> lights;
  double chroma = 0, magenta = 0;

  explicit Statistics(size_t count) { lights.reserve(count); }
  void add(float r, float g, float b) {
    lights.push_back(0.2126f * r + 0.7152f * g + 0.0722f * b);
    chroma += std::max({r, g, b}) - std::min({r, g, b});
    magenta += (r + b) / 2 - g;
  }
  float at(double share) const { return lights[size_t(share * double(lights.size() - 1))]; }
};

Statistics statisticsOf(const Frame& frame) {
  const size_t count = size_t(frame.width) * frame.height;
  Statistics statistics(count);
  const float* const v = frame.memory.get();
  for (size_t i = 0; i < 3 * count; i += 3) statistics.add(v[i], v[i + 1], v[i + 2]);
  return statistics;
}

Statistics statisticsOf(const std::vector<uint8_t>& v) {
  Statistics statistics(v.size() / 3);
  for (size_t i = 0; i + 2 < v.size(); i += 3) statistics.add(v[i] / 255.f, v[i + 1] / 255.f, v[i + 2] / 255.f);
  return statistics;
}

using Curve = std::array<double, knots>;

/**
 * The smooth curve through black and white that comes nearest to what each share of the pixels became, by least
 * squares. Shares need no pixel to lie where the camera, which crops and straightens, has put it.
 */
Curve fit(const Statistics& from, const Statistics& to) {
  constexpr int shares = 200;
  constexpr double stiffness = 0.5;
  double a[knots][knots + 1] = {};
  const auto square = [&](std::initializer_list<std::pair<int, double>> terms, double target, double weight) {
    for (const auto& [i, p] : terms) {
      for (const auto& [j, q] : terms) a[i][j] += weight * p * q;
      a[i][knots] += weight * p * target;
    }
  };
  for (int i = 0; i < shares; i++) {
    const double share = (i + 0.5) / shares, x = std::clamp<double>(from.at(share), 0, 1) * (knots - 1);
    const int k = std::min(int(x), knots - 2);
    square({{k, k + 1 - x}, {k + 1, x - k}}, to.at(share), 1);
  }
  for (int k = 1; k < knots - 1; k++) square({{k - 1, 1}, {k, -2}, {k + 1, 1}}, 0, stiffness);
  square({{0, 1}}, 0, 1e6);
  square({{knots - 1, 1}}, 1, 1e6);

  for (int i = 0; i < knots; i++) {
    for (int row = i + 1; row < knots; row++) {
      const double share = a[row][i] / a[i][i];
      for (int column = i; column <= knots; column++) a[row][column] -= share * a[i][column];
    }
  }
  Curve curve;
  for (int i = knots - 1; i >= 0; i--) {
    curve[i] = a[i][knots];
    for (int column = i + 1; column < knots; column++) curve[i] -= a[i][column] * curve[column];
    curve[i] /= a[i][i];
  }
  // No tone may be lost for good, or torn from its neighbours.
  constexpr double flattest = 0.05 / (knots - 1), steepest = 4. / (knots - 1);
  curve[0] = 0;
  for (int k = 1; k < knots; k++) curve[k] = std::clamp(curve[k], curve[k - 1] + flattest, curve[k - 1] + steepest);
  for (double& value : curve) value /= curve[knots - 1];
  return curve;
}

/** Cubic pieces that keep the order of the tones. */
std::vector<float> tabulate(const Curve& curve) {
  Curve slope;
  const auto rise = [&](int k) { return curve[k + 1] - curve[k]; };
  slope[0] = rise(0);
  slope[knots - 1] = rise(knots - 2);
  for (int k = 1; k < knots - 1; k++) slope[k] = 2 * rise(k - 1) * rise(k) / (rise(k - 1) + rise(k));
  std::vector<float> table;
  for (int i = 0; i <= steps; i++) {
    const double x = double(i) / steps * (knots - 1);
    const int k = std::min(int(x), knots - 2);
    const double t = x - k, s = 1 - t;
    table.push_back(float(s * s * (1 + 2 * t) * curve[k] + t * t * (1 + 2 * s) * curve[k + 1] +
                          t * s * (s * slope[k] - t * slope[k + 1])));
  }
  table.push_back(table.back());
  return table;
}

}  // namespace

std::optional<CameraLook> CameraLook::between(const Frame& developed, const std::vector<uint8_t>& camera) {
  if (camera.size() < 3 * 64) return {};
  Statistics from = statisticsOf(developed), to = statisticsOf(camera);
  std::sort(from.lights.begin(), from.lights.end());
  std::sort(to.lights.begin(), to.lights.end());
  constexpr float least = 0.04f;
  if (from.at(0.98) - from.at(0.02) < least || to.at(0.98) - to.at(0.02) < least) return {};

  CameraLook look;
  look.tones_ = tabulate(fit(from, to));

  Statistics toned(from.lights.size());
  const float* const v = developed.memory.get();
  for (size_t i = 0; i < 3 * from.lights.size(); i += 3) {
    float pixel[] = {v[i], v[i + 1], v[i + 2]};
    look.apply(pixel, 1);
    toned.add(pixel[0], pixel[1], pixel[2]);
  }
  const double wanted = to.chroma / double(to.lights.size()), made = toned.chroma / double(toned.lights.size());
  // A camera set to black and white keeps the colours for the editor.
  if (made > 0.01 && wanted > 0.3 * made) look.saturation_ = float(std::clamp(wanted / made, 0.75, 1.35));
  return look;
}

// The brightest and the darkest channel follow the curve, and the one between keeps its place, so that hues
// stay.
void CameraLook::apply(float* pixels, int count) const {
  const float* const tones = tones_.data();
  const auto toneOf = [=](float v) {
    const float at = v * steps;
    const int i = int(at);
    return tones[i] + (at - float(i)) * (tones[i + 1] - tones[i]);
  };
  const float saturation = saturation_;
#pragma GCC ivdep
  for (int i = 0; i < count; i++) {
    const float r = pixels[3 * i], g = pixels[3 * i + 1], b = pixels[3 * i + 2];
    const float high = larger(r, larger(g, b)), low = smaller(r, smaller(g, b));
    const float toLow = toneOf(low), stretch = (toneOf(high) - toLow) / larger(high - low, 1e-9f);
    const float newR = toLow + stretch * (r - low), newG = toLow + stretch * (g - low),
                newB = toLow + stretch * (b - low);
    const float light = luminance(newR, newG, newB);
    pixels[3 * i] = limited(light + saturation * (newR - light), 0, 1);
    pixels[3 * i + 1] = limited(light + saturation * (newG - light), 0, 1);
    pixels[3 * i + 2] = limited(light + saturation * (newB - light), 0, 1);
  }
}

double magentaOf(const Frame& frame) {
  const Statistics statistics = statisticsOf(frame);
  return 100 * statistics.magenta / double(statistics.lights.size());
}

double magentaOf(const std::vector<uint8_t>& picture) {
  const Statistics statistics = statisticsOf(picture);
  return 100 * statistics.magenta / double(statistics.lights.size());
}

}  // namespace pellux
