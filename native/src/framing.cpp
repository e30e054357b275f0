#include "framing.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <utility>

namespace pellux {

namespace {

/** Turned rows are columns of the picture: a band of them finds most of what it reads in the cache. */
constexpr int bandRows = 32;

double mirrored(double place, double size) { return place < 0 ? -place : place > size ? 2 * size - place : place; }

template <class Sample>
void samplePixel(const Picture<Sample>& picture, double x, double y, Beyond beyond, float* to) {
  if (beyond == Beyond::mirrored) {
    x = mirrored(x, picture.width);
    y = mirrored(y, picture.height);
  }
  if (!(x >= 0 && y >= 0 && x <= picture.width && y <= picture.height)) {
    std::fill_n(to, 3, 0.f);
    return;
  }
  const double left = std::floor(x - 0.5), top = std::floor(y - 0.5);
  const float s = float(x - 0.5 - left), t = float(y - 0.5 - top);
  const auto pixel = [&](double column, double row) {
    const int px = std::clamp(int(column), 0, picture.width - 1), py = std::clamp(int(row), 0, picture.height - 1);
    return picture.samples + 3 * (size_t(py) * picture.width + px);
  };
  const Sample *a = pixel(left, top), *b = pixel(left + 1, top), *c = pixel(left, top + 1),
               *d = pixel(left + 1, top + 1);
  for (int i = 0; i < 3; i++) {
    const float upper = a[i] * (1 - s) + b[i] * s, lower = c[i] * (1 - s) + d[i] * s;
    to[i] = (upper * (1 - t) + lower * t) / range<Sample>;
  }
}

/** How quarter turns, one or two of them, move whole pixels: to a column and a row of the picture from x and y. */
struct WholeTurn {
  int column, row;
  /** From one x to the next, and from one y to the next. */
  int columnAcross, rowAcross, columnDown, rowDown;
};

std::optional<WholeTurn> wholeTurnOf(const AffineMap& map) {
  const double column = (map.a + map.c - 1) / 2 + map.e, row = (map.b + map.d - 1) / 2 + map.f;
  const bool turns = std::abs(map.a) == std::abs(map.d) && std::abs(map.b) == std::abs(map.c) &&
                     std::min(std::abs(map.a), std::abs(map.b)) == 0 && std::max(std::abs(map.a), std::abs(map.b)) == 1;
  if (!turns || column != std::floor(column) || row != std::floor(row)) return std::nullopt;
  return WholeTurn{int(column), int(row), int(map.a), int(map.b), int(map.c), int(map.d)};
}

/** Copies what of the frame's row y lies in the picture, and answers where that begins and ends. */
template <class Sample>
std::pair<int, int> copyTurned(const Picture<Sample>& picture, const WholeTurn& turn, int y, int width, float* to) {
  const int column = turn.column + turn.columnDown * y, row = turn.row + turn.rowDown * y;
  int first = 0, end = width;
  for (const auto [start, step, size] :
       {std::array{column, turn.columnAcross, picture.width}, std::array{row, turn.rowAcross, picture.height}}) {
    if (step == 0 && (start < 0 || start >= size)) end = 0;
    if (step > 0) first = std::max(first, -start), end = std::min(end, size - start);
    if (step < 0) first = std::max(first, start - size + 1), end = std::min(end, start + 1);
  }
  if (first >= end) return {0, 0};
  const ptrdiff_t along = 3 * (turn.columnAcross + ptrdiff_t(turn.rowAcross) * picture.width);
  const Sample* from = picture.samples + (3 * (column + ptrdiff_t(row) * picture.width) + first * along);
  for (int x = first; x < end; x++, from += along) {
    for (int c = 0; c < 3; c++) to[3 * x + c] = floatFrom(from[c]);
  }
  return {first, end};
}

}  // namespace

template <class Sample>
Pass framingPass(Picture<Sample> picture, float* framed, const Placement& placement, Beyond beyond) {
  const int width = int(placement.frameWidth), height = int(placement.frameHeight);
  const AffineMap map = invert(placement.toFrame);
  // Without a turn, the map only says where the crop begins.
  const bool copies = map.a == 1 && map.b == 0 && map.c == 0 && map.d == 1;
  const std::optional<WholeTurn> turn = wholeTurnOf(map);
  return {(height + bandRows - 1) / bandRows, [=](int band) {
            for (int y = band * bandRows; y < std::min(height, (band + 1) * bandRows); y++) {
              float* to = framed + 3 * size_t(y) * width;
              if (copies) {
                const size_t start = size_t(y + int(map.f)) * picture.width + int(map.e);
                floatsFrom(picture.samples + 3 * start, 3 * width, to);
                continue;
              }
              const auto sample = [&](int first, int end) {
                for (int x = first; x < end; x++) {
                  const double u = x + 0.5, v = y + 0.5, column = map.a * u + map.c * v + map.e;
                  samplePixel(picture, column, map.b * u + map.d * v + map.f, beyond, to + 3 * x);
                }
              };
              const auto [first, end] = turn ? copyTurned(picture, *turn, y, width, to) : std::pair{0, 0};
              sample(0, first);
              sample(end, width);
            }
          }};
}

template Pass framingPass(Picture<uint8_t>, float*, const Placement&, Beyond);
template Pass framingPass(Picture<uint16_t>, float*, const Placement&, Beyond);
template Pass framingPass(Picture<float>, float*, const Placement&, Beyond);

}  // namespace pellux
