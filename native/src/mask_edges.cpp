#include "mask_edges.h"

#include "grid.h"

namespace pellux {

namespace {

/** How far from the picture's edge the mask's own may lie, and which differences of colour are no edge. */
constexpr float reach = 9, grain = 0.0006f;

struct Work {
  const float* rgb;
  float* refined;
  int width, height;
  PhotoPlane mask;
  /** Red, green, blue and the mask; then the means of each and of all products of two that are needed. */
  std::vector<Grid> values{}, means{}, mix{};

  static constexpr int pairs[][2] = {{0, 0}, {0, 1}, {0, 2}, {1, 1}, {1, 2}, {2, 2}, {0, 3}, {1, 3}, {2, 3}};

  void load(int y) {
    const float* const from = rgb + size_t(3) * y * width;
    for (int c = 0; c < 3; c++) {
      float* const row = values[c].row(y);
      for (int x = 0; x < width; x++) row[x] = from[3 * x + c];
    }
    mask.read(0, y, width, values[3].row(y));
  }

  void average(int index) {
    Grid grid = values[index < 4 ? index : pairs[index - 4][0]];
    if (index >= 4) {
      const Grid& other = values[pairs[index - 4][1]];
      for (size_t i = 0; i < grid.values.size(); i++) grid.values[i] *= other.values[i];
    }
    means[index] = blurred(grid, reach);
  }

  void solve(int y) {
    const auto at = [&](int index) { return means[index].row(y); };
    const float *r = at(0), *g = at(1), *b = at(2), *m = at(3);
    const float *rr = at(4), *rg = at(5), *rb = at(6), *gg = at(7), *gb = at(8), *bb = at(9);
    const float *rm = at(10), *gm = at(11), *bm = at(12), *whole = means[13].row(y);
    float *mixR = mix[0].row(y), *mixG = mix[1].row(y), *mixB = mix[2].row(y), *rest = mix[3].row(y);
#pragma GCC ivdep
    for (int x = 0; x < width; x++) {
      // Beyond the picture's edge lies 0, which counts for nothing.
      const float one = 1 / whole[x], red = r[x] * one, green = g[x] * one, blue = b[x] * one, masked = m[x] * one;
      const float a = rr[x] * one - red * red + grain, d = gg[x] * one - green * green + grain;
      const float f = bb[x] * one - blue * blue + grain, v = rg[x] * one - red * green;
      const float w = rb[x] * one - red * blue, u = gb[x] * one - green * blue;
      const float p = rm[x] * one - red * masked, q = gm[x] * one - green * masked, s = bm[x] * one - blue * masked;
      const float A = d * f - u * u, B = w * u - v * f, C = v * u - w * d;
      const float D = a * f - w * w, E = v * w - a * u, F = a * d - v * v, size = 1 / (a * A + v * B + w * C);
      mixR[x] = (A * p + B * q + C * s) * size;
      mixG[x] = (B * p + D * q + E * s) * size;
      mixB[x] = (C * p + E * q + F * s) * size;
      rest[x] = masked - mixR[x] * red - mixG[x] * green - mixB[x] * blue;
    }
  }

  void store(int y) {
    const float *r = values[0].row(y), *g = values[1].row(y), *b = values[2].row(y), *whole = means[13].row(y);
    const float *mixR = mix[0].row(y), *mixG = mix[1].row(y), *mixB = mix[2].row(y), *rest = mix[3].row(y);
    float* const into = refined + size_t(y) * width;
#pragma GCC ivdep
    for (int x = 0; x < width; x++) {
      const float value = (mixR[x] * r[x] + mixG[x] * g[x] + mixB[x] * b[x] + rest[x]) / whole[x];
      into[x] = smoothStep(0.08f, 0.92f, value);
    }
  }
};

}  // namespace

std::vector<Pass> maskEdgePasses(const float* rgb, float* refined, int width, int height, const PhotoPlane& mask) {
  const auto work = std::make_shared<Work>(Work{rgb, refined, width, height, mask});
  const Grid empty(width, height);
  work->values.assign(4, empty);
  work->means.assign(14, Grid(0, 0));
  work->mix.assign(4, empty);
  return {
      {height, [work](int y) { work->load(y); }},
      {14,
       [work](int index) {
         if (index < 13) work->average(index);
         else work->means[index] = blurred(Grid(work->width, work->height, 1), reach);
       }},
      {height, [work](int y) { work->solve(y); }},
      {4, [work](int index) { work->mix[index] = blurred(work->mix[index], reach); }},
      {height, [work](int y) { work->store(y); }},
  };
}

}  // namespace pellux
