#include "color_grade.h"

#include <algorithm>

#include "srgb.h"

namespace pellux {

std::vector<Operator> setUpGrade(const ProcessParams& params, const Placement& placement) {
  std::vector<Operator> active;
  for (const SetUpOperator setUp : operators) {
    if (Operator op = setUp(params, placement)) active.push_back(std::move(op));
  }
  return active;
}

namespace {

void load(Strip& strip, const float* rgb) {
  for (int i = 0; i < strip.count; i++) {
    strip.r[i] = linearFromSrgb(rgb[3 * i]);
    strip.g[i] = linearFromSrgb(rgb[3 * i + 1]);
    strip.b[i] = linearFromSrgb(rgb[3 * i + 2]);
  }
}

void store(const Strip& strip, float* rgb) {
  for (int i = 0; i < strip.count; i++) {
    rgb[3 * i] = srgbFromLinear(strip.r[i]);
    rgb[3 * i + 1] = srgbFromLinear(strip.g[i]);
    rgb[3 * i + 2] = srgbFromLinear(strip.b[i]);
  }
}

/** Small enough to spread a drag frame over all threads, and large enough to hand out cheaply. */
int rowsPerBlock(int width, int height) {
  const double pixels = std::clamp(double(width) * height / 32, 4096., 65536.);
  return std::max(1, int(pixels / width));
}

}  // namespace

// Operators that look at one pixel at a time share a pass: the picture is read and written once for all of
// them. One that reads its neighbours needs the rows around it finished, and so starts a pass of its own.
std::vector<Pass> gradePasses(std::vector<Operator> active, const float* rgb, float* graded, int width,
                              int height) {
  const int rows = rowsPerBlock(width, height);
  const auto gradeRows = [active = std::move(active), rgb, graded, width, height, rows](int block) {
    Strip strip;
    for (strip.y = block * rows; strip.y < std::min(height, (block + 1) * rows); strip.y++) {
      for (strip.x = 0; strip.x < width; strip.x += strip.count) {
        strip.count = std::min(Strip::capacity, width - strip.x);
        const size_t offset = 3 * (size_t(strip.y) * width + strip.x);
        load(strip, rgb + offset);
        for (const Operator& op : active) op(strip);
        store(strip, graded + offset);
      }
    }
  };
  return {{(height + rows - 1) / rows, gradeRows}};
}

}  // namespace pellux
