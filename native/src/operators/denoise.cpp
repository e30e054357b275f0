#include <algorithm>
#include <cmath>

#include "fast_math.h"
#include "operator.h"

namespace pellux {

namespace {

/** The noise that the slider's end takes for the worst, against full white. */
constexpr float lumaNoise = 0.05f, colourNoise = 0.1f;

/** How much of a picture's noise each layer of detail holds. */
constexpr float noiseShares[] = {0.89f, 0.2f, 0.086f};

/** The mean of five pixels that lie `step` apart, the nearer ones counting for more. */
void blurAcross(const float* from, float* into, int width, int step) {
  const auto at = [&](int x, auto place) {
    return 0.375f * from[x] + 0.25f * (from[place(x - step)] + from[place(x + step)]) +
           0.0625f * (from[place(x - 2 * step)] + from[place(x + 2 * step)]);
  };
  const auto nearest = [=](int x) { return inside(x, width); };
  const int start = std::min(2 * step, width), end = std::max(start, width - 2 * step);
  for (int x = 0; x < start; x++) into[x] = at(x, nearest);
#pragma GCC ivdep
  for (int x = start; x < end; x++) into[x] = at(x, [](int place) { return place; });
  for (int x = end; x < width; x++) into[x] = at(x, nearest);
}

/**
 * Splits the plane into layers of finer and coarser detail. What a layer holds below its noise goes, what stands
 * out stays. All layers go down the plane together, each behind the one before by the rows that it looks ahead: what
 * they share is then still near.
 */
void clean(std::vector<float>& plane, int width, int height, int firstStep, int layers, float noise) {
  std::vector<RecentRows> blurred;
  for (int layer = 0; layer < layers; layer++) blurred.emplace_back(4 * (firstStep << layer) + 1, width);
  const int behind = 2 * firstStep * ((1 << layers) - 1) + layers;
  RecentRows kept(behind, width);

  for (int turn = 0; turn < height + behind; turn++) {
    // The last one first: no layer then waits for what has only just been written.
    for (int layer = layers - 1; layer >= 0; layer--) {
      const int step = firstStep << layer, next = turn - 2 * (step - firstStep) - layer, y = next - 2 * step;
      if (next >= 0 && next < height) blurAcross(&plane[size_t(next) * width], blurred[layer][next], width, step);
      if (y < 0 || y >= height) continue;
      const auto row = [&](int place) { return blurred[layer][inside(place, height)]; };
      const float *middle = row(y), *up = row(y - step), *down = row(y + step), *top = row(y - 2 * step),
                  *bottom = row(y + 2 * step);
      const float limit = noise * noiseShares[layer] * 2.5f, square = limit * limit;
      const bool isFirst = layer == 0, isLast = layer == layers - 1;
      float *values = &plane[size_t(y) * width], *keep = kept[y];
#pragma GCC ivdep
      for (int x = 0; x < width; x++) {
        const float smooth = 0.375f * middle[x] + 0.25f * (up[x] + down[x]) + 0.0625f * (top[x] + bottom[x]);
        const float detail = values[x] - smooth, power = detail * detail;
        keep[x] = (isFirst ? 0 : keep[x]) + detail * power / (power + square + 1e-12f);
        values[x] = smooth + (isLast ? keep[x] : 0);
      }
    }
  }
}

}  // namespace

/** Less noise: mostly in colour, where the eye misses little, and gently in luma, where it sees detail. */
WindowOperator denoise(const ProcessParams& params, double fileScale) {
  const float amount = std::clamp(params.denoise, 0.f, 1.f);
  if (amount == 0) return {};
  // A reduced frame has lost most of its noise already.
  const int step = std::max(1, int(std::lround(fileScale)));
  const float left = float(std::min(1., fileScale));
  const int layers = fileScale > 0.6 ? 3 : fileScale > 0.25 ? 2 : 1;
  const auto run = [=](Window& window) {
    const auto plane = [&](std::vector<float>& values, float noise) {
      clean(values, window.area.width, window.area.height, step, layers, noise * amount * left);
    };
    plane(window.luma, lumaNoise);
    plane(window.red, colourNoise);
    plane(window.blue, colourNoise);
  };
  return {run, 2 * step * ((1 << layers) - 1)};
}

}  // namespace pellux
