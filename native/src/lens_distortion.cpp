#include "lens_distortion.h"

#include <algorithm>
#include <cmath>

#include "fast_math.h"

namespace pellux {

namespace {

/** How far the corners move at the slider's ends, as a share of their way from the centre. */
constexpr double span = 0.12;

/** Beyond its edge the picture is mirrored: nothing there would look like a hole. */
int mirrored(int place, int size) {
  if (place < 0) place = -1 - place;
  if (place >= size) place = 2 * size - 1 - place;
  return std::clamp(place, 0, size - 1);
}

/** Of the four pixels around a place, `t` of the way from the second to the third. */
void shares(float t, float* out) {
  out[0] = t * (-0.5f + t * (1 - 0.5f * t));
  out[1] = 1 + t * t * (-2.5f + 1.5f * t);
  out[2] = t * (0.5f + t * (2 - 1.5f * t));
  out[3] = t * t * (-0.5f + 0.5f * t);
}

void sample(const float* rgb, int width, int height, double x, double y, float* into) {
  const int left = int(std::floor(x)) - 1, top = int(std::floor(y)) - 1;
  float across[4], down[4];
  shares(float(x - left - 1), across);
  shares(float(y - top - 1), down);
  const bool within = left >= 0 && top >= 0 && left + 3 < width && top + 3 < height;
  float sum[3] = {0, 0, 0};
  for (int row = 0; row < 4; row++) {
    const float* from = rgb + 3 * size_t(within ? top + row : mirrored(top + row, height)) * width;
    for (int column = 0; column < 4; column++) {
      const float* pixel = from + 3 * (within ? left + column : mirrored(left + column, width));
      const float share = across[column] * down[row];
      for (int c = 0; c < 3; c++) sum[c] += share * pixel[c];
    }
  }
  for (int c = 0; c < 3; c++) into[c] = limited(sum[c], 0, 1);
}

}  // namespace

Pass lensDistortionPass(const float* rgb, float* bent, int width, int height, double strength,
                 const Placement& placement) {
  const int rows = std::max(1, 16384 / width);
  return {(height + rows - 1) / rows, [=, toFrame = placement.toFrame, back = invert(placement.toFrame)](int block) {
            const double centreX = placement.frameWidth / 2, centreY = placement.frameHeight / 2;
            const double bend = span * strength / (centreX * centreX + centreY * centreY);
            for (int y = block * rows; y < std::min(height, (block + 1) * rows); y++) {
              for (int x = 0; x < width; x++) {
                const double u = toFrame.a * (x + 0.5) + toFrame.c * (y + 0.5) + toFrame.e - centreX;
                const double v = toFrame.b * (x + 0.5) + toFrame.d * (y + 0.5) + toFrame.f - centreY;
                // What is shown here lies this much further from the centre.
                const double move = bend * (u * u + v * v);
                sample(rgb, width, height, x + move * (back.a * u + back.c * v), y + move * (back.b * u + back.d * v),
                       bent + 3 * (size_t(y) * width + x));
              }
            }
          }};
}

}  // namespace pellux
