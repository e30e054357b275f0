#include "large_forms.h"

#include <memory>

#include "grid.h"
#include "light.h"

namespace pellux {

namespace {

/** In cells: with 400 along the photo's long edge, a little more than one in a hundred. */
constexpr float radius = 5;

/** Differences of luma that are larger than the root of this belong to an edge, and smaller ones to a surface. */
constexpr float edge = 0.006f;

/** What the blocks of one job share: blurred pictures, and of how much of each cell's surroundings there is a picture. */
struct Work {
  const float* rgb;
  int width, height;
  Grid lumas{0, 0}, squares{0, 0}, sums{0, 0};

  template <class Of>
  Grid blurredOf(Of of) const {
    Grid grid(width, height);
    for (size_t i = 0; i < grid.values.size(); i++) grid.values[i] = of(i);
    return blurred(grid, radius);
  }

  float luma(size_t i) const { return luminance(rgb[3 * i], rgb[3 * i + 1], rgb[3 * i + 2]); }

  /** Of the surface in each cell. */
  float slope(size_t i, float mean) const {
    const float variance = larger(0, squares.values[i] / sums.values[i] - mean * mean);
    return variance / (variance + edge);
  }
};

}  // namespace

std::vector<Pass> largeFormsPasses(const float* rgb, float* forms, int width, int height) {
  const auto work = std::make_shared<Work>(Work{rgb, width, height});
  return {{3,
           [work](int block) {
             const auto luma = [&](size_t i) { return work->luma(i); };
             const auto square = [&](size_t i) { return work->luma(i) * work->luma(i); };
             if (block == 0) work->lumas = work->blurredOf(luma);
             if (block == 1) work->squares = work->blurredOf(square);
             if (block == 2) work->sums = work->blurredOf([](size_t) { return 1.f; });
           }},
          {2, [work, forms](int block) {
             const std::vector<float>&lumas = work->lumas.values, &sums = work->sums.values;
             const Grid smooth = work->blurredOf([&](size_t i) {
               const float mean = lumas[i] / sums[i], slope = work->slope(i, mean);
               return block == 0 ? slope : mean * (1 - slope);
             });
             for (size_t i = 0; i < sums.size(); i++) forms[2 * i + block] = smooth.values[i] / sums[i];
           }}};
}

}  // namespace pellux
