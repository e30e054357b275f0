#include "detail.h"

#include <algorithm>
#include <vector>

namespace pellux {

namespace {

constexpr int scales = 3;
constexpr int bandTiles = 8;
/** How far the widest blur reaches: twice each step. */
constexpr int margin = 2 * ((1 << scales) - 1);
constexpr float white = 250.f / 255;

/** Of a smoothing spline, for samples that lie `step` apart. */
struct Blur {
  int step, length;

  int inside(int i) const { return std::clamp(i, 0, length - 1); }
  /** `sample(i)` is any sample of the line. */
  template <class Line>
  float at(int i, Line sample) const {
    return 0.375f * sample(i) + 0.25f * (sample(inside(i - step)) + sample(inside(i + step))) +
           0.0625f * (sample(inside(i - 2 * step)) + sample(inside(i + 2 * step)));
  }
};

/** Rows of luminance, or of a blurred one. */
struct Plane {
  int width;
  std::vector<float> values;
  Plane(int width, int rows) : width(width), values(size_t(width) * rows) {}
  float* row(int y) { return values.data() + size_t(width) * y; }
};

void blur(Plane& from, Plane& across, Plane& to, int rows, int step) {
  const int width = from.width, reach = 2 * step;
  const Blur columns{step, width}, lines{step, rows};
  for (int y = 0; y < rows; y++) {
    const float* const line = from.row(y);
    float* const blurred = across.row(y);
    const auto sample = [line](int x) { return line[x]; };
    const int left = std::min(reach, width), right = std::max(left, width - reach);
    for (int x = 0; x < left; x++) blurred[x] = columns.at(x, sample);
    for (int x = left; x < right; x++) {
      blurred[x] = 0.375f * line[x] + 0.25f * (line[x - step] + line[x + step]) +
                   0.0625f * (line[x - reach] + line[x + reach]);
    }
    for (int x = right; x < width; x++) blurred[x] = columns.at(x, sample);
  }
  for (int y = 0; y < rows; y++) {
    const float *const a = across.row(lines.inside(y - reach)), *const b = across.row(lines.inside(y - step)),
                       *const c = across.row(y), *const d = across.row(lines.inside(y + step)),
                       *const e = across.row(lines.inside(y + reach));
    float* const blurred = to.row(y);
    for (int x = 0; x < width; x++) {
      blurred[x] = 0.375f * c[x] + 0.25f * (b[x] + d[x]) + 0.0625f * (a[x] + e[x]);
    }
  }
}

/** The mean of `value(index in the plane)` over a tile. */
template <class Value>
float meanOf(int width, int x, int y, Value value) {
  float sum = 0;
  for (int row = y; row < y + tileEdge; row++) {
    const size_t start = size_t(width) * row + x;
    float line = 0;
    for (int i = 0; i < tileEdge; i++) line += value(start + i);
    sum += line;
  }
  return sum / (tileEdge * tileEdge);
}

}  // namespace

template <class Sample>
Pass detailPass(Picture<Sample> picture, Tile* tiles) {
  const int columns = picture.width / tileEdge, tileRows = picture.height / tileEdge;
  return {std::max(1, (tileRows + bandTiles - 1) / bandTiles), [=](int band) {
            const int firstTile = band * bandTiles, lastTile = std::min(tileRows, firstTile + bandTiles);
            const int first = std::max(0, firstTile * tileEdge - margin);
            const int rows = std::min(picture.height, lastTile * tileEdge + margin) - first;
            if (lastTile <= firstTile || columns == 0) return;

            const int width = picture.width;
            Plane sharp(width, rows), across(width, rows), blurred(width, rows);
            const Sample* from = picture.samples + size_t(3) * width * first;
            for (float& light : sharp.values) {
              light = (0.299f * from[0] + 0.587f * from[1] + 0.114f * from[2]) / range<Sample>;
              from += 3;
            }
            const auto each = [&](auto measure) {
              for (int row = firstTile; row < lastTile; row++) {
                for (int column = 0; column < columns; column++) {
                  measure(tiles[row * columns + column], column * tileEdge, row * tileEdge - first);
                }
              }
            };
            each([&](Tile& tile, int x, int y) {
              const float* const light = sharp.values.data();
              tile.light = meanOf(width, x, y, [=](size_t i) { return light[i]; });
              tile.burnt = meanOf(width, x, y, [=](size_t i) { return light[i] >= white ? 1.f : 0.f; });
            });
            for (int scale = 0; scale < scales; scale++) {
              blur(sharp, across, blurred, rows, 1 << scale);
              each([&](Tile& tile, int x, int y) {
                const float *const a = sharp.values.data(), *const b = blurred.values.data();
                tile.detail[scale] = meanOf(width, x, y, [=](size_t i) { return (a[i] - b[i]) * (a[i] - b[i]); });
              });
              std::swap(sharp.values, blurred.values);
            }
          }};
}

template Pass detailPass(Picture<uint8_t>, Tile*);
template Pass detailPass(Picture<uint16_t>, Tile*);
template Pass detailPass(Picture<float>, Tile*);

}  // namespace pellux
