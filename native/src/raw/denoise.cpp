#include "denoise.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "fast_math.h"

namespace pellux {

namespace {

/** Grain is only in the finest layers. Below them, light is the picture. */
constexpr int layersOf[3] = {3, 5, 5}, peels = 13;
static_assert(Denoiser::steps == peels + 3);

/**
 * What noise that measures 1 leaves in each layer. Interpolated colours are smeared: they measure less than there
 * is, and coarser layers keep more of it. A picture of half the size or less is made without interpolation.
 */
constexpr float smearedNoise[] = {0.89f, 0.30f, 0.16f, 0.10f, 0.07f};
constexpr float plainNoise[] = {0.58f, 0.13f, 0.056f, 0.027f, 0.013f};

constexpr float pedestal = 0.02f;
constexpr int tile = 32;

}  // namespace

DenoiseChoice denoiseChoice(const std::string& mode, double iso) {
  if (mode == "light") return {0.35, false};
  if (mode == "medium") return {0.6, true};
  if (mode == "strong") return {1, true};
  // Nothing up to ISO 400, and all that spares the grain from ISO 12800 on.
  if (mode == "auto" && iso > 400) return {std::min(0.6, std::log2(iso / 400) / 5 * 0.6), false};
  return {};
}

Denoiser::Denoiser(Frame& frame, DenoiseChoice choice, double scale)
    : frame_(frame), choice_(choice), width_(frame.width), height_(frame.height), channels_(width_, height_),
      noiseOfLayer_(scale > 0.5 ? smearedNoise : plainNoise) {
  // A reduced picture has lost its finest layers: as many coarse ones as in the file would take its colours too.
  const int lost = int(std::lround(-std::log2(scale)));
  for (int channel = 0; channel < 3; channel++) layers_[channel] = std::max(1, layersOf[channel] - lost);
}

void Denoiser::run(int step, int band, int bands) {
  const int from = int(int64_t(height_) * band / bands), to = int(int64_t(height_) * (band + 1) / bands);
  if (step == 0) return separate(from, to);
  if (step == 1) {
    if (band < 3) measure(band);
    return;
  }
  int channel = 0, layer = step - 2;
  while (channel < 3 && layer >= layersOf[channel]) layer -= layersOf[channel++];
  if (channel == 3) join(from, to);
  else if (layer < layers_[channel] && (channel > 0 || choice_.grain)) peel(channel, layer, from, to);
}

// Noise grows with the root of the light; among roots, it is the same everywhere.
void Denoiser::separate(int from, int to) {
  for (int y = from; y < to; y++) {
    const float* const pixels = frame_.row(y);
    const size_t row = size_t(width_) * y;
    float *const light = plane(channels_, 0) + row, *const red = plane(channels_, 1) + row,
                *const blue = plane(channels_, 2) + row;
    for (int x = 0; x < width_; x++) {
      float root[3];
      for (int c = 0; c < 3; c++) root[c] = std::sqrt(std::max(0.f, pixels[3 * x + c] + pedestal));
      light[x] = (root[0] + 2 * root[1] + root[2]) / 4;
      red[x] = root[0] - root[1];
      blue[x] = root[2] - root[1];
    }
  }
}

void Denoiser::measure(int channel) {
  const float* const samples = plane(channels_, channel);
  std::vector<float> restless;
  for (int top = 1; top + tile < height_; top += 3 * tile) {
    for (int left = 1; left + tile < width_; left += 3 * tile) {
      float sum = 0;
      for (int y = top; y < top + tile; y++) {
        for (int x = left; x < left + tile; x++) {
          const size_t i = size_t(width_) * y + x;
          sum += std::abs(samples[i] -
                          (samples[i - 1] + samples[i + 1] + samples[i - width_] + samples[i + width_]) / 4);
        }
      }
      restless.push_back(sum / (tile * tile));
    }
  }
  if (restless.empty()) return;
  const auto calm = restless.begin() + ptrdiff_t(restless.size() / 5);
  std::nth_element(restless.begin(), calm, restless.end());
  // From the mean distance to the neighbours' mean.
  noise_[channel] = *calm * 1.2533f / 1.118f;
}

void Denoiser::peel(int channel, int layer, int from, int to) {
  const int reach = 1 << layer;
  constexpr float weights[5] = {1 / 16.f, 4 / 16.f, 6 / 16.f, 4 / 16.f, 1 / 16.f};
  const float sigmas = float(channel == 0 ? 2.2 * choice_.strength : 1.5 + 4 * choice_.strength);
  const float limit = sigmas * noise_[channel] * noiseOfLayer_[layer], square = limit * limit;
  const bool last = layer + 1 == layers_[channel];
  float* const samples = plane(channels_, channel);
  const float* const source = layer == 0 ? samples : plane(frame_, layer % 2);
  float* const target = plane(frame_, (layer + 1) % 2);
  std::vector<float> line(width_), smoothed(width_);
  for (int y = from; y < to; y++) {
    const size_t row = size_t(width_) * y;
    const float* rows[5];
    for (int tap = 0; tap < 5; tap++) {
      rows[tap] = source + size_t(width_) * std::clamp(y + (tap - 2) * reach, 0, height_ - 1);
    }
    for (int x = 0; x < width_; x++) {
      line[x] = weights[0] * (rows[0][x] + rows[4][x]) + weights[1] * (rows[1][x] + rows[3][x]) +
                weights[2] * rows[2][x];
    }
    float* const smooth = last ? smoothed.data() : target + row;
    const auto smoothAt = [&](int x, auto place) {
      smooth[x] = weights[0] * (line[place(x - 2 * reach)] + line[place(x + 2 * reach)]) +
                  weights[1] * (line[place(x - reach)] + line[place(x + reach)]) + weights[2] * line[x];
    };
    const int inner = std::min(2 * reach, width_);
    const auto clamped = [&](int x) { return std::clamp(x, 0, width_ - 1); };
    for (int x = 0; x < inner; x++) smoothAt(x, clamped);
    for (int x = inner; x < width_ - inner; x++) smoothAt(x, [](int at) { return at; });
    for (int x = std::max(inner, width_ - inner); x < width_; x++) smoothAt(x, clamped);

    float* const noise = plane(frame_, 2) + row;
    for (int x = 0; x < width_; x++) {
      const float detail = source[row + x] - smooth[x];
      // Gentle to what clearly stands out.
      const float share = smaller(1, square / (detail * detail + 1e-12f));
      noise[x] = (layer ? noise[x] : 0) + detail * share;
    }
    if (last) {
      for (int x = 0; x < width_; x++) samples[row + x] -= noise[x];
    }
  }
}

void Denoiser::join(int from, int to) {
  for (int y = from; y < to; y++) {
    float* const pixels = frame_.row(y);
    const size_t row = size_t(width_) * y;
    for (int x = 0; x < width_; x++) {
      float value[3];
      for (int c = 0; c < 3; c++) value[c] = plane(channels_, c)[row + x];
      const float green = value[0] - (value[1] + value[2]) / 4;
      const float root[3] = {green + value[1], green, green + value[2]};
      for (int c = 0; c < 3; c++) pixels[3 * x + c] = root[c] * std::abs(root[c]) - pedestal;
    }
  }
}

}  // namespace pellux
