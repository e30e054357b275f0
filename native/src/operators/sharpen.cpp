#include <algorithm>
#include <cmath>

#include "fast_math.h"
#include "operator.h"

namespace pellux {

namespace {

/** Of the blur that the picture is compared with, in pixels of the file. */
constexpr double radius = 1.4;
constexpr int widest = 3;

}  // namespace

/** Steeper edges, in luma alone: colours keep clear of fringes. */
WindowOperator sharpen(const ProcessParams& params, double fileScale) {
  const float amount = std::clamp(params.sharpen, 0.f, 1.f);
  if (amount == 0) return {};

  const double sigma = std::max(radius * fileScale, 0.3);
  const int reach = std::clamp(int(std::ceil(2 * sigma)), 1, widest);
  float shares[widest + 1]{}, sum = 0;
  for (int i = 0; i <= reach; i++) {
    shares[i] = float(std::exp(-i * i / (2 * sigma * sigma)));
    sum += i == 0 ? shares[i] : 2 * shares[i];
  }
  for (float& share : shares) share /= sum;

  const auto run = [=](Window& window) {
    const int width = window.area.width, height = window.area.height;
    RecentRows blurred(2 * widest + 1, width);
    const auto blurAcross = [&](const float* luma, float* into) {
      const auto edge = [&](int x) {
        float value = shares[0] * luma[x];
        for (int i = 1; i <= reach; i++) value += shares[i] * (luma[inside(x - i, width)] + luma[inside(x + i, width)]);
        into[x] = value;
      };
      const int end = std::max(reach, width - reach);
      for (int x = 0; x < std::min(reach, width); x++) edge(x);
      static_assert(widest == 3);
      const int second = std::min(2, reach), third = std::min(3, reach);
#pragma GCC ivdep
      for (int x = reach; x < end; x++) {
        into[x] = shares[0] * luma[x] + shares[1] * (luma[x - 1] + luma[x + 1]) +
                  shares[2] * (luma[x - second] + luma[x + second]) + shares[3] * (luma[x - third] + luma[x + third]);
      }
      for (int x = end; x < width; x++) edge(x);
    };
    for (int next = 0; next < height + widest; next++) {
      if (next < height) blurAcross(&window.luma[size_t(next) * width], blurred[next]);
      const int y = next - widest;
      if (y < 0) continue;
      const float* rows[2 * widest + 1];
      for (int i = -widest; i <= widest; i++) rows[i + widest] = blurred[inside(y + i, height)];
      float* luma = &window.luma[size_t(y) * width];
      const float *red = &window.red[size_t(y) * width], *blue = &window.blue[size_t(y) * width];
#pragma GCC ivdep
      for (int x = 0; x < width; x++) {
        float blurred = shares[0] * rows[widest][x];
        for (int i = 1; i <= widest; i++) blurred += shares[i] * (rows[widest - i][x] + rows[widest + i][x]);
        const float detail = luma[x] - blurred, size = std::abs(detail);
        // Less for what may be noise, and for edges that are steep enough.
        const float wanted = size / (size + 0.004f) / (1 + 12 * size);
        // A colour at its brightest would only lose itself in white.
        const float green = -(0.2126f * red[x] + 0.0722f * blue[x]) * (1 / 0.7152f);
        const float room = larger(0, 1 - luma[x] - larger(red[x], larger(green, blue[x])));
        luma[x] += smaller(2.4f * amount * detail * wanted, room);
      }
    }
  };
  return {run, reach};
}

}  // namespace pellux
