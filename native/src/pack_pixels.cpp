#include "pack_pixels.h"

#include <algorithm>
#include <cstring>

namespace pellux {

namespace {

constexpr int groupPixels = 16;
/** The three numbers of bits, then eight bits for each colour at most. */
constexpr int groupBytes = 2 + 3 * groupPixels;
/** Half a group is written as one whole number, which may be longer than what it holds. */
constexpr int spareBytes = 8;

struct Strips {
  Strips(int width, int height)
      : rows(std::max(1, 32768 / width)),
        count((height + rows - 1) / rows),
        capacity(size_t(rows) * ((width + groupPixels - 1) / groupPixels) * groupBytes + spareBytes) {}
  int rows, count;
  size_t capacity;
};

/** Small differences of either sign become small numbers. */
uint8_t folded(int difference) {
  const int8_t wrapped = int8_t(difference);
  return uint8_t((wrapped << 1) ^ (wrapped >> 7));
}

uint8_t* packGroup(const uint8_t* pixels, const uint8_t* above, int channels, int count, uint8_t* to) {
  uint8_t values[3][groupPixels] = {};
  for (int i = 0; i < count; i++) {
    const uint8_t *pixel = pixels + channels * i, *other = above + channels * i;
    const int green = pixel[1] - other[1];
    values[0][i] = folded(green);
    values[1][i] = folded(pixel[0] - other[0] - green);
    values[2][i] = folded(pixel[2] - other[2] - green);
  }
  int widths = 0;
  uint8_t* at = to + 2;
  for (int colour = 0; colour < 3; colour++) {
    unsigned all = 0;
    for (const uint8_t value : values[colour]) all |= value;
    int bits = 0;
    while (all >> bits) bits++;
    widths |= bits << (4 * colour);
    for (int half = 0; half < groupPixels; half += 8) {
      uint64_t together = 0;
      for (int i = 0; i < 8; i++) together |= uint64_t(values[colour][half + i]) << (i * bits);
      std::memcpy(at, &together, 8);
      at += bits;
    }
  }
  to[0] = uint8_t(widths);
  to[1] = uint8_t(widths >> 8);
  return at;
}

}  // namespace

size_t packingCapacity(int width, int height) {
  const Strips strips(width, height);
  return strips.count * strips.capacity;
}

std::vector<Pass> packingPasses(const uint8_t* pixels, int channels, int width, int height, uint8_t* packed,
                                std::shared_ptr<size_t> size) {
  const Strips strips(width, height);
  const auto lengths = std::make_shared<std::vector<size_t>>(strips.count);
  const auto black = std::make_shared<std::vector<uint8_t>>(size_t(channels) * width);
  const auto packStrip = [=](int strip) {
    uint8_t* const start = packed + strip * strips.capacity;
    uint8_t* to = start;
    for (int y = strip * strips.rows; y < std::min(height, (strip + 1) * strips.rows); y++) {
      const uint8_t* const row = pixels + size_t(channels) * width * y;
      const uint8_t* const above = y > 0 ? row - size_t(channels) * width : black->data();
      for (int x = 0; x < width; x += groupPixels) {
        to = packGroup(row + channels * x, above + channels * x, channels, std::min(groupPixels, width - x), to);
      }
    }
    (*lengths)[strip] = to - start;
  };
  const auto putTogether = [=](int) {
    *size = 0;
    for (int strip = 0; strip < strips.count; strip++) {
      std::memmove(packed + *size, packed + strip * strips.capacity, (*lengths)[strip]);
      *size += (*lengths)[strip];
    }
  };
  return {{strips.count, packStrip}, {1, putTogether}};
}

}  // namespace pellux
