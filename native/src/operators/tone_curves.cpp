#include <algorithm>
#include <cmath>
#include <optional>

#include "light.h"

namespace pellux {

namespace {

/** Through all five points without swinging over between them. */
class Spline {
 public:
  explicit Spline(const ToneCurve& points) : y_(points) {
    float step[4];
    for (int i = 0; i < 4; i++) step[i] = (y_[i + 1] - y_[i]) * 4;
    for (int i = 1; i < 4; i++) {
      const float product = step[i - 1] * step[i];
      slope_[i] = product > 0 ? 2 * product / (step[i - 1] + step[i]) : 0;
    }
    slope_[0] = end(step[0], step[1]);
    slope_[4] = end(step[3], step[2]);
  }

  float operator()(float light) const {
    if (light >= 1) return y_[4];
    const float place = std::max(light, 0.f) * 4;
    const int i = int(place);
    const float t = place - float(i), s = 1 - t;
    return s * s * (1 + 2 * t) * y_[i] + t * t * (3 - 2 * t) * y_[i + 1] +
           0.25f * (s * s * t * slope_[i] - s * t * t * slope_[i + 1]);
  }

 private:
  static float end(float step, float next) {
    const float slope = (3 * step - next) / 2;
    if (slope * step <= 0) return 0;
    return std::abs(slope) > 3 * std::abs(step) ? 3 * step : slope;
  }

  ToneCurve y_;
  ToneCurve slope_;
};

}  // namespace

/** The photographer's own curves, over light: first the one for all channels, then each channel's. */
Operator toneCurves(const GradeSetup& setup) {
  const ToneCurves& curves = setup.params.toneCurves;
  if (!curves.enabled) return {};
  const Spline master(curves.master);
  const bool movesAll = curves.master != ToneCurve(ToneCurves::identity);
  std::array<std::optional<LightCurve>, 3> channels;
  const ToneCurve* own[] = {&curves.r, &curves.g, &curves.b};
  for (int i = 0; i < 3; i++) {
    const bool moves = *own[i] != ToneCurve(ToneCurves::identity);
    if (!movesAll && !moves) continue;
    const Spline spline(*own[i]);
    channels[i].emplace([&](float light) {
      if (movesAll) light = master(light);
      return moves ? spline(light) : light;
    });
  }
  if (!channels[0] && !channels[1] && !channels[2]) return {};
  return {[=](Strip& strip) {
    float* values[] = {strip.r, strip.g, strip.b};
    for (int channel = 0; channel < 3; channel++) {
      if (channels[channel]) channels[channel]->read(values[channel], strip.count, values[channel]);
    }
  }};
}

}  // namespace pellux
