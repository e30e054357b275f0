#include "mask_edges.h"

#include <algorithm>
#include <cmath>

#include "grid.h"

namespace pellux {

namespace {

/** Differences of colour that are no edge. */
constexpr float grain = 0.0006f, grainOfLikely = 0.0002f;

struct Work {
  const float* rgb;
  float* refined;
  int width, height;
  PhotoPlane mask;
  MaskEdges edges;
  /** In cells. */
  int columns = (width + edges.cell - 1) / edges.cell, rows = (height + edges.cell - 1) / edges.cell;
  float reach = edges.reach / float(edges.cell);
  /**
   * Red, green, blue, the mask, and how much each place counts; then the means of each and of all products of two that
   * are needed, and how much of what is around lies in the picture.
   */
  std::vector<Grid> values{}, means{}, mix{};

  static constexpr int pairs[][2] = {{0, 0}, {0, 1}, {0, 2}, {1, 1}, {1, 2}, {2, 2}, {0, 3}, {1, 3}, {2, 3}};
  static constexpr int counts = 4, inside = 14;

  void load(int row) {
    const int cell = edges.cell, top = row * cell, bottom = std::min(height, top + cell);
    float *const masked = values[3].row(row), *const weights = values[counts].row(row);
    mask.read(0, row, columns, masked);
    for (int column = 0; column < columns; column++) {
      const int left = column * cell, right = std::min(width, left + cell);
      const float share = 1 / float((bottom - top) * (right - left));
      for (int c = 0; c < 3; c++) {
        float sum = 0;
        for (int y = top; y < bottom; y++) {
          for (int x = left; x < right; x++) sum += rgb[3 * (size_t(y) * width + x) + c];
        }
        values[c].row(row)[column] = sum * share;
      }
      const float certain = std::abs(2 * masked[column] - 1);
      weights[column] = edges.isLikelihood ? 0.02f + certain * certain * certain : 1;
    }
  }

  void average(int index) {
    if (index == inside) {
      means[index] = blurred(Grid(columns, rows, 1), reach);
      return;
    }
    Grid grid = values[counts];
    const auto times = [&](int other) {
      for (size_t i = 0; i < grid.values.size(); i++) grid.values[i] *= values[other].values[i];
    };
    if (index < counts) times(index);
    if (index > counts) {
      times(pairs[index - counts - 1][0]);
      times(pairs[index - counts - 1][1]);
    }
    means[index] = blurred(grid, reach);
  }

  void solve(int y) {
    const auto at = [&](int index) { return means[index].row(y); };
    const float *r = at(0), *g = at(1), *b = at(2), *m = at(3);
    const float *rr = at(5), *rg = at(6), *rb = at(7), *gg = at(8), *gb = at(9), *bb = at(10);
    const float *rm = at(11), *gm = at(12), *bm = at(13), *whole = at(counts);
    const float flat = edges.isLikelihood ? grainOfLikely : grain;
    float *mixR = mix[0].row(y), *mixG = mix[1].row(y), *mixB = mix[2].row(y), *rest = mix[3].row(y);
#pragma GCC ivdep
    for (int x = 0; x < columns; x++) {
      // Beyond the picture's edge lies 0, which counts for nothing.
      const float one = 1 / whole[x], red = r[x] * one, green = g[x] * one, blue = b[x] * one, masked = m[x] * one;
      const float a = rr[x] * one - red * red + flat, d = gg[x] * one - green * green + flat;
      const float f = bb[x] * one - blue * blue + flat, v = rg[x] * one - red * green;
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
    const float* const pixels = rgb + size_t(3) * y * width;
    float* const into = refined + size_t(y) * width;
    constexpr int capacity = 512;
    alignas(64) float mixed[4][capacity], whole[capacity];
    const double toCells = 1.0 / edges.cell;
    const auto read = [&](const Grid& grid, int x, int count, float* cells) {
      PhotoPlane{grid.values.data(), columns, rows, 1, {toCells, 0, 0, toCells, 0, 0}}.read(x, y, count, cells);
    };
    for (int x = 0; x < width; x += capacity) {
      const int count = std::min(capacity, width - x);
      for (int c = 0; c < 4; c++) read(mix[c], x, count, mixed[c]);
      read(means[inside], x, count, whole);
#pragma GCC ivdep
      for (int i = 0; i < count; i++) {
        const float* const pixel = pixels + 3 * (x + i);
        const float sum = mixed[0][i] * pixel[0] + mixed[1][i] * pixel[1] + mixed[2][i] * pixel[2] + mixed[3][i];
        const float value = sum / whole[i];
        into[x + i] = edges.isLikelihood ? limited(1.15f * value - 0.075f, 0, 1) : smoothStep(0.08f, 0.92f, value);
      }
    }
  }
};

}  // namespace

std::vector<Pass> maskEdgePasses(const float* rgb, float* refined, int width, int height, const PhotoPlane& mask,
                                 MaskEdges edges) {
  const auto work = std::make_shared<Work>(Work{rgb, refined, width, height, mask, edges});
  const Grid empty(work->columns, work->rows);
  work->values.assign(Work::counts + 1, empty);
  work->means.assign(Work::inside + 1, Grid(0, 0));
  work->mix.assign(4, empty);
  return {
      {work->rows, [work](int row) { work->load(row); }},
      {Work::inside + 1, [work](int index) { work->average(index); }},
      {work->rows, [work](int row) { work->solve(row); }},
      {4, [work](int index) { work->mix[index] = blurred(work->mix[index], work->reach); }},
      {height, [work](int y) { work->store(y); }},
  };
}

}  // namespace pellux
