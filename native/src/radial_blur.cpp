#include "radial_blur.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "fast_math.h"
#include "frame.h"

namespace pellux {

namespace {

/** Of each pass. A pass looks so many times further than the one before, over what that has smoothed already. */
constexpr int samples = 6;

/** Turns and scales about the centre. */
struct Step {
  float along, across;
};

Step stepBy(const RadialBlur& blur, double offset) {
  if (blur.zoom) return {float(std::exp(offset)), 0};
  return {float(std::cos(offset)), float(std::sin(offset))};
}

/** Between four pixels; beyond the edge its pixels go on. */
void addSample(const float* rgb, int width, int height, float x, float y, float* sum) {
  x = limited(x, 0, float(width - 1));
  y = limited(y, 0, float(height - 1));
  const int left = int(x), top = int(y);
  const float s = x - float(left), t = y - float(top);
  const int right = left + 1 < width ? 3 : 0;
  const size_t below = top + 1 < height ? size_t(3) * width : 0;
  const float* const pixel = rgb + 3 * (size_t(top) * width + left);
  for (int c = 0; c < 3; c++) {
    const float upper = pixel[c] + (pixel[right + c] - pixel[c]) * s;
    const float lower = pixel[below + c] + (pixel[below + right + c] - pixel[below + c]) * s;
    sum[c] += upper + (lower - upper) * t;
  }
}

}  // namespace

std::vector<Pass> radialBlurPasses(const float* rgb, float* blurred, int width, int height, const RadialBlur& blur) {
  const double farX = std::max(blur.x, width - blur.x), farY = std::max(blur.y, height - blur.y);
  const double longest = std::max(1., blur.span * std::hypot(farX, farY));
  const int count = std::max(1, int(std::ceil(std::log(longest) / std::log(double(samples)))));
  const auto spare = std::make_shared<Frame>(count > 1 ? Frame(width, height) : Frame());

  std::vector<Pass> passes;
  const float* from = rgb;
  for (int pass = 0; pass < count; pass++) {
    float* const to = (count - pass) % 2 == 1 ? blurred : spare->row(0);
    const double between = blur.span / std::pow(samples, count - pass);
    Step steps[samples];
    for (int i = 0; i < samples; i++) steps[i] = stepBy(blur, (i - (samples - 1) / 2.) * between);
    const int rows = std::max(1, 8192 / width);
    passes.push_back({(height + rows - 1) / rows, [=](int block) {
                        // The last pass keeps it, too.
                        (void)spare;
                        const float centreX = float(blur.x - 0.5), centreY = float(blur.y - 0.5);
                        for (int y = block * rows; y < std::min(height, (block + 1) * rows); y++) {
                          float* pixel = to + size_t(3) * width * y;
                          const float down = float(y) - centreY;
                          for (int x = 0; x < width; x++, pixel += 3) {
                            const float across = float(x) - centreX;
                            float sum[3] = {0, 0, 0};
                            for (const Step& step : steps) {
                              addSample(from, width, height, centreX + step.along * across - step.across * down,
                                        centreY + step.across * across + step.along * down, sum);
                            }
                            for (int c = 0; c < 3; c++) pixel[c] = sum[c] * (1.f / samples);
                          }
                        }
                      }});
    from = to;
  }
  return passes;
}

}  // namespace pellux
