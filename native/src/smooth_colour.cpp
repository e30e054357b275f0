#include "smooth_colour.h"

#include <algorithm>

#include "detail_scale.h"
#include "light.h"

namespace pellux {

namespace {

/** In pixels of the file: half a block of a JPEG. */
constexpr double radius = 4;

/** Where luma varies less than the root of this, its noise says nothing about colour. */
constexpr float flat = 0.0008f;

/** What a colour may differ by without being another one, in OKLab for a lightness of 1. */
constexpr float noise = 0.07f;

constexpr int planes = 10;

}  // namespace

SmoothColour::SmoothColour(const AnyPicture& picture, int width, int height, const Placement& placement)
    : picture_(picture),
      width_(width),
      height_(height),
      grid_(width, height, placement, std::min(1., fileScale(placement))),
      around_(radius * std::min(1., fileScale(placement)) / grid_.cell),
      memory_(size_t(planes) * grid_.columns * grid_.rows) {
  float* values = memory_.data();
  for (CellPlane* plane : {&luma_, &square_, &red_, &blue_, &lumaRed_, &lumaBlue_, &redSlope_, &redLevel_, &blueSlope_,
                           &blueLevel_}) {
    *plane = {values, grid_.columns};
    values += size_t(grid_.columns) * grid_.rows;
  }
}

std::vector<Pass> SmoothColour::passes() {
  return {grid_.pass([this](int row) { measure(row); }), grid_.pass([this](int row) { fit(row); })};
}

void SmoothColour::measure(int row) {
  const auto [top, bottom] = grid_.down(row, height_);
  std::vector<float> sums(size_t(6) * width_);
  float *luma = sums.data(), *square = luma + width_, *red = square + width_, *blue = red + width_,
        *lumaRed = blue + width_, *lumaBlue = lumaRed + width_;
  // Most files keep colour for every second row alone.
  const int step = grid_.cell > 2 ? 2 : 1, rows = (bottom - top + step - 1) / step;
  for (int y = top; y < bottom; y += step) {
    picture_.read(0, y, width_, [=](int first, const float* rgb, int count) {
#pragma GCC ivdep
      for (int i = 0; i < count; i++) {
        const int x = first + i;
        const float r = rgb[3 * i], b = rgb[3 * i + 2], l = luminance(r, rgb[3 * i + 1], b);
        luma[x] += l;
        square[x] += l * l;
        red[x] += r - l;
        blue[x] += b - l;
        lumaRed[x] += l * (r - l);
        lumaBlue[x] += l * (b - l);
      }
    });
  }
  const CellPlane* const means[] = {&luma_, &square_, &red_, &blue_, &lumaRed_, &lumaBlue_};
  for (int plane = 0; plane < 6; plane++) {
    grid_.average(luma + size_t(plane) * width_, width_, rows, means[plane]->row(row));
  }
}

void SmoothColour::fit(int row) {
  const int count = grid_.columns;
  std::vector<float> means(size_t(6) * count);
  const CellPlane* const from[] = {&luma_, &square_, &red_, &blue_, &lumaRed_, &lumaBlue_};
  for (int plane = 0; plane < 6; plane++) grid_.blur(*from[plane], row, around_, &means[size_t(plane) * count]);
  const float *luma = means.data(), *square = luma + count, *red = square + count, *blue = red + count,
              *lumaRed = blue + count, *lumaBlue = lumaRed + count;
  float *redSlope = redSlope_.row(row), *redLevel = redLevel_.row(row), *blueSlope = blueSlope_.row(row),
        *blueLevel = blueLevel_.row(row);
#pragma GCC ivdep
  for (int i = 0; i < count; i++) {
    const float sure = 1 / (larger(0, square[i] - luma[i] * luma[i]) + flat);
    redSlope[i] = (lumaRed[i] - luma[i] * red[i]) * sure;
    redLevel[i] = red[i] - redSlope[i] * luma[i];
    blueSlope[i] = (lumaBlue[i] - luma[i] * blue[i]) * sure;
    blueLevel[i] = blue[i] - blueSlope[i] * luma[i];
  }
}

void SmoothColour::compare(Strip& strip) const {
  const CellRow cells(grid_, strip);
  alignas(64) float redSlope[Strip::capacity], redLevel[Strip::capacity], blueSlope[Strip::capacity],
      blueLevel[Strip::capacity];
  cells.read(redSlope_, redSlope);
  cells.read(redLevel_, redLevel);
  cells.read(blueSlope_, blueSlope);
  cells.read(blueLevel_, blueLevel);
#pragma GCC ivdep
  for (int i = 0; i < strip.count; i++) {
    const float luma = strip.source[i];
    const float red = redSlope[i] * luma + redLevel[i] - (strip.r[i] - luma);
    const float blue = blueSlope[i] * luma + blueLevel[i] - (strip.b[i] - luma);
    // OKLab is even enough for the little that noise makes of a colour. What differs by more is a thing of its own.
    const float share = 1 / (larger(luma, 0) + 0.055f);
    const float redder = (0.383f * red + 0.137f * blue) * share, yellower = (0.008f * red - 0.365f * blue) * share;
    const float noisy = 1 / (1 + (redder * redder + yellower * yellower) * (1 / (noise * noise)));
    strip.redder[i] = redder * noisy;
    strip.yellower[i] = yellower * noisy;
  }
}

}  // namespace pellux
