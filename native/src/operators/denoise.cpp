#include <algorithm>
#include <cmath>
#include <optional>

#include "fast_math.h"
#include "operator.h"

namespace pellux {

namespace {

/** The noise that the slider's end takes for the worst, against full white. */
constexpr float lumaNoise = 0.05f, colourNoise = 0.1f;

/** How much of a picture's noise each layer of detail holds. */
constexpr float noiseShares[] = {0.89f, 0.2f, 0.086f};

/**
 * A sensor sees each colour at some of its pixels only. Between them it is guessed, and its noise grows into spots:
 * up to so much stronger than the specks around them, and up to so strong at all.
 */
constexpr float spotsPerSpeck = 5, strongestSpot = 0.07f;

/** `at(x, place)` reads a row at `place(x + ...)`, no further than `reach` from x. */
template <class At>
void fillRow(float* into, int width, int reach, At at) {
  const auto nearest = [=](int x) { return inside(x, width); };
  const int start = std::min(reach, width), end = std::max(start, width - reach);
  for (int x = 0; x < start; x++) into[x] = at(x, nearest);
#pragma GCC ivdep
  for (int x = start; x < end; x++) into[x] = at(x, [](int place) { return place; });
  for (int x = end; x < width; x++) into[x] = at(x, nearest);
}

/** The mean of five pixels that lie `step` apart, the nearer ones counting for more. */
void blurAcross(const float* from, float* into, int width, int step) {
  fillRow(into, width, 2 * step, [=](int x, auto place) {
    return 0.375f * from[x] + 0.25f * (from[place(x - step)] + from[place(x + step)]) +
           0.0625f * (from[place(x - 2 * step)] + from[place(x + 2 * step)]);
  });
}

/**
 * How strong the specks of noise are around each pixel. Things have few of them: an upright or level edge is in both
 * of the rows that are compared, and of two opposite places, the calmer one counts.
 */
class Specks {
 public:
  Specks(int width, int height, int step)
      : width_(width), height_(height), step_(step), found_(width), calm_(8 * step + 2, width) {}

  /** Row by row, while the next one is as it was. */
  void find(const float* row, const float* below, int y) {
    const int step = step_, near = 2 * step, far = 4 * step;
    float* const found = found_.data();
    fillRow(found, width_, step, [=](int x, auto place) {
      const int next = place(x + step);
      return std::abs(row[x] - row[next] - below[x] + below[next]);
    });
    fillRow(calm_[y], width_, far, [=](int x, auto place) {
      return smaller(found[place(x - near)], found[place(x + near)]) +
             smaller(found[place(x - far)], found[place(x + far)]);
    });
  }

  /** Needs all rows up to `4 * step` below. */
  void read(int y, float* into) {
    const auto row = [&](int steps) { return calm_[inside(y + steps * step_, height_)]; };
    const float *up = row(-2), *down = row(2), *top = row(-4), *bottom = row(4);
#pragma GCC ivdep
    for (int x = 0; x < width_; x++) into[x] = (smaller(up[x], down[x]) + smaller(top[x], bottom[x])) / 4;
  }

 private:
  int width_, height_, step_;
  std::vector<float> found_;
  RecentRows calm_;
};

/**
 * Splits the plane into layers of finer and coarser detail. What a layer holds below its noise goes, what stands
 * out stays. All layers go down the plane together, each behind the one before by the rows that it looks ahead: what
 * they share is then still near. With `spots`, up to 1, the coarser ones also lose what the noise's specks tell of.
 */
void clean(std::vector<float>& plane, int width, int height, int firstStep, int layers, float noise, float spots) {
  std::vector<RecentRows> blurred;
  for (int layer = 0; layer < layers; layer++) blurred.emplace_back(4 * (firstStep << layer) + 1, width);
  const int behind = 2 * firstStep * ((1 << layers) - 1) + layers;
  RecentRows kept(behind, width);
  std::optional<Specks> specks;
  if (spots > 0 && layers > 1) specks.emplace(width, height, firstStep);
  RecentRows specksAround(behind, specks ? width : 0);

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
      const auto peel = [=](auto keptOf) {
#pragma GCC ivdep
        for (int x = 0; x < width; x++) {
          const float smooth = 0.375f * middle[x] + 0.25f * (up[x] + down[x]) + 0.0625f * (top[x] + bottom[x]);
          const float detail = values[x] - smooth;
          keep[x] = (isFirst ? 0 : keep[x]) + keptOf(x, detail, detail * detail);
          values[x] = smooth + (isLast ? keep[x] : 0);
        }
      };
      if (specks && !isFirst) {
        float* const around = specksAround[y];
        if (layer == 1) specks->read(y, around);
        peel([=](int x, float detail, float power) {
          const float spot = spots * smaller(spotsPerSpeck * around[x], strongestSpot), spotPower = spot * spot;
          return detail * power * power / (power * (power + square) + spotPower * spotPower + 1e-20f);
        });
      } else {
        if (specks) specks->find(values, &plane[size_t(inside(y + step, height)) * width], y);
        peel([=](int, float detail, float power) { return detail * power / (power + square + 1e-12f); });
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
  // Strong settings are for pictures that have spots. The others spare the finest colours.
  const float spots = larger(0, 2 * amount - 1);
  const auto run = [=](Window& window) {
    const auto plane = [&](std::vector<float>& values, float noise, float itsSpots) {
      clean(values, window.area.width, window.area.height, step, layers, noise * amount * left, itsSpots);
    };
    plane(window.luma, lumaNoise, 0);
    plane(window.red, colourNoise, spots);
    plane(window.blue, colourNoise, spots);
  };
  return {run, 2 * step * ((1 << layers) - 1)};
}

}  // namespace pellux
