#include "resample.h"

#include <algorithm>
#include <cmath>

namespace pellux {

namespace {

constexpr double lobes = 3;

double lanczos(double x) {
  if (std::abs(x) < 1e-9) return 1;
  if (std::abs(x) >= lobes) return 0;
  const double p = M_PI * x;
  return lobes * std::sin(p) * std::sin(p / lobes) / (p * p);
}

// In linear light, the kernel would draw dark rims around lamps. Roots are close to what the eye sees.
float rootOf(float v) { return std::copysign(std::sqrt(std::abs(v)), v); }
float squareOf(float v) { return v * std::abs(v); }

}  // namespace

Resampler::Axis Resampler::axis(int samples, double start, double step, int length, int targetLength) {
  const double scale = double(length) / targetLength;
  const double width = std::max(1., scale / step);
  Axis axis;
  axis.taps = std::min(samples, int(std::ceil(2 * lobes * width)) + 1);
  for (int i = 0; i < targetLength; i++) {
    const double centre = ((i + 0.5) * scale - start) / step;
    const int first = std::clamp(int(std::floor(centre - lobes * width)) + 1, 0, samples - axis.taps);
    axis.first.push_back(first);
    double sum = 0;
    std::vector<double> weights;
    for (int tap = 0; tap < axis.taps; tap++) sum += weights.emplace_back(lanczos((first + tap - centre) / width));
    for (const double weight : weights) axis.weights.push_back(float(weight / sum));
  }
  return axis;
}

Resampler::Resampler(std::vector<Plane> planes, int width, int height, Frame& target)
    : planes_(std::move(planes)), target_(target) {
  for (const Plane& plane : planes_) {
    across_.push_back(axis(plane.width, plane.x, plane.step, width, target.width));
    down_.push_back(axis(plane.height, plane.y, plane.step, height, target.height));
  }
}

void Resampler::run(int band, int bands) const {
  const int from = int(int64_t(target_.height) * band / bands);
  const int to = int(int64_t(target_.height) * (band + 1) / bands);
  if (from == to) return;
  std::fill(target_.row(from), target_.row(from) + size_t(3) * target_.width * (to - from), 0.f);
  int sharing[3] = {};
  for (const Plane& plane : planes_) sharing[plane.colour]++;

  for (size_t p = 0; p < planes_.size(); p++) {
    const Plane& plane = planes_[p];
    const Axis &across = across_[p], &down = down_[p];
    const int firstRow = down.first[from], rows = down.first[to - 1] + down.taps - firstRow;
    std::vector<float> source(size_t(rows) * plane.width), line(plane.width);
    for (int row = 0; row < rows; row++) {
      float* const samples = source.data() + size_t(row) * plane.width;
      plane.read(firstRow + row, samples);
      for (int x = 0; x < plane.width; x++) samples[x] = rootOf(samples[x]);
    }
    const float share = 1.f / sharing[plane.colour];
    for (int y = from; y < to; y++) {
      std::fill(line.begin(), line.end(), 0.f);
      for (int tap = 0; tap < down.taps; tap++) {
        const float weight = down.weights[size_t(y) * down.taps + tap];
        const float* const samples = source.data() + size_t(down.first[y] - firstRow + tap) * plane.width;
        for (int x = 0; x < plane.width; x++) line[x] += weight * samples[x];
      }
      float* const pixels = target_.row(y) + plane.colour;
      for (int x = 0; x < target_.width; x++) {
        const float* const weights = across.weights.data() + size_t(x) * across.taps;
        const float* const samples = line.data() + across.first[x];
        float sum = 0;
        for (int tap = 0; tap < across.taps; tap++) sum += weights[tap] * samples[tap];
        pixels[3 * x] += share * squareOf(sum);
      }
    }
  }
}

}  // namespace pellux
