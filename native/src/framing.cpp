#include "framing.h"

#include <algorithm>
#include <cmath>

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

}  // namespace

template <class Sample>
Pass framingPass(Picture<Sample> picture, float* framed, const Placement& placement, Beyond beyond) {
  const int width = int(placement.frameWidth), height = int(placement.frameHeight);
  const AffineMap map = invert(placement.toFrame);
  // Without a turn, the map only says where the crop begins.
  const bool copies = map.a == 1 && map.b == 0 && map.c == 0 && map.d == 1;
  return {(height + bandRows - 1) / bandRows, [=](int band) {
            for (int y = band * bandRows; y < std::min(height, (band + 1) * bandRows); y++) {
              float* to = framed + 3 * size_t(y) * width;
              if (copies) {
                const size_t start = size_t(y + int(map.f)) * picture.width + int(map.e);
                floatsFrom(picture.samples + 3 * start, 3 * width, to);
                continue;
              }
              for (int x = 0; x < width; x++, to += 3) {
                const double u = x + 0.5, v = y + 0.5;
                samplePixel(picture, map.a * u + map.c * v + map.e, map.b * u + map.d * v + map.f, beyond, to);
              }
            }
          }};
}

template Pass framingPass(Picture<uint8_t>, float*, const Placement&, Beyond);
template Pass framingPass(Picture<uint16_t>, float*, const Placement&, Beyond);
template Pass framingPass(Picture<float>, float*, const Placement&, Beyond);

}  // namespace pellux
