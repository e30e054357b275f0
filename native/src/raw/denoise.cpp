#include "denoise.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace pellux {

namespace {

constexpr int layers = 5;
static_assert(Denoiser::steps == layers + 3);

/** What noise of strength 1 leaves in each layer; interpolated colours are smeared, so coarser ones keep more. */
constexpr float noiseOfLayer[layers] = {0.89f, 0.30f, 0.16f, 0.10f, 0.07f};
/** Grain is only in the finest layers. Below them, light is the picture. */
constexpr int grainLayers = 3;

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

Denoiser::Denoiser(Frame& frame, DenoiseChoice choice)
    : frame_(frame), choice_(choice), width_(frame.width), height_(frame.height) {
  for (Frame* const planes : {&smooth_[0], &smooth_[1], &kept_}) *planes = Frame(width_, height_);
}

void Denoiser::run(int step, int band, int bands) {
  const int from = int(int64_t(height_) * band / bands), to = int(int64_t(height_) * (band + 1) / bands);
  if (step == 0) {
    separate(from, to);
  } else if (step == 1) {
    if (band == 0) measure();
  } else if (step < layers + 2) {
    peel(step - 2, from, to);
  } else {
    join(from, to);
  }
}

// Noise grows with the root of the light; among roots, it is the same everywhere.
void Denoiser::separate(int from, int to) {
  for (int y = from; y < to; y++) {
    const float* const pixels = frame_.row(y);
    const size_t row = size_t(width_) * y;
    float *const light = plane(smooth_[0], 0) + row, *const red = plane(smooth_[0], 1) + row,
                *const blue = plane(smooth_[0], 2) + row;
    for (int x = 0; x < width_; x++) {
      float root[3];
      for (int c = 0; c < 3; c++) root[c] = std::sqrt(std::max(0.f, pixels[3 * x + c] + pedestal));
      light[x] = (root[0] + 2 * root[1] + root[2]) / 4;
      red[x] = root[0] - root[1];
      blue[x] = root[2] - root[1];
    }
  }
}

void Denoiser::measure() {
  for (int c = 0; c < 3; c++) {
    const float* const samples = plane(smooth_[0], c);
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
    if (restless.empty()) continue;
    const auto calm = restless.begin() + ptrdiff_t(restless.size() / 5);
    std::nth_element(restless.begin(), calm, restless.end());
    // From the mean distance to the neighbours' mean.
    noise_[c] = *calm * 1.2533f / 1.118f;
  }
}

void Denoiser::peel(int layer, int from, int to) {
  const int reach = 1 << layer;
  constexpr float weights[5] = {1 / 16.f, 4 / 16.f, 6 / 16.f, 4 / 16.f, 1 / 16.f};
  std::vector<float> line(width_);
  for (int c = 0; c < 3; c++) {
    const float* const source = plane(smooth_[layer % 2], c);
    float* const target = plane(smooth_[(layer + 1) % 2], c);
    const bool spared = c == 0 && (!choice_.grain || layer >= grainLayers);
    const float sigmas = float(c == 0 ? 2.2 * choice_.strength : 1.5 + 4 * choice_.strength);
    const float limit = spared ? 0 : sigmas * noise_[c] * noiseOfLayer[layer];
    for (int y = from; y < to; y++) {
      std::fill(line.begin(), line.end(), 0.f);
      for (int tap = 0; tap < 5; tap++) {
        const int row = std::clamp(y + (tap - 2) * reach, 0, height_ - 1);
        const float* const samples = source + size_t(width_) * row;
        for (int x = 0; x < width_; x++) line[x] += weights[tap] * samples[x];
      }
      const size_t row = size_t(width_) * y;
      const auto smooth = [&](int x, auto place) {
        float sum = 0;
        for (int tap = 0; tap < 5; tap++) sum += weights[tap] * line[place(x + (tap - 2) * reach)];
        target[row + x] = sum;
      };
      const int inner = std::min(2 * reach, width_);
      const auto clamped = [&](int x) { return std::clamp(x, 0, width_ - 1); };
      for (int x = 0; x < inner; x++) smooth(x, clamped);
      for (int x = inner; x < width_ - inner; x++) smooth(x, [](int at) { return at; });
      for (int x = std::max(inner, width_ - inner); x < width_; x++) smooth(x, clamped);

      float* const kept = plane(kept_, c) + row;
      for (int x = 0; x < width_; x++) {
        const float detail = source[row + x] - target[row + x];
        // Gentle to what clearly stands out.
        const float share = std::max(0.f, 1 - limit * limit / (detail * detail + 1e-12f));
        kept[x] = (layer ? kept[x] : 0) + detail * share;
      }
    }
  }
}

void Denoiser::join(int from, int to) {
  for (int y = from; y < to; y++) {
    float* const pixels = frame_.row(y);
    const size_t row = size_t(width_) * y;
    for (int x = 0; x < width_; x++) {
      float value[3];
      for (int c = 0; c < 3; c++) value[c] = plane(smooth_[layers % 2], c)[row + x] + plane(kept_, c)[row + x];
      const float green = value[0] - (value[1] + value[2]) / 4;
      const float root[3] = {green + value[1], green, green + value[2]};
      for (int c = 0; c < 3; c++) pixels[3 * x + c] = root[c] * std::abs(root[c]) - pedestal;
    }
  }
}

}  // namespace pellux
