#include "pack_frame.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace pellux {

namespace {

constexpr int blockRows = 32;

/** A row or column that is left over makes a square with itself. */
int half(int side) { return (side + 1) / 2; }

/** Adds to the differences of each column what the row has. */
void packRow(const uint8_t* rgba, int width, uint8_t* lights, int* reds, int* blues) {
  for (int x = 0; x < width; x++) {
    uint32_t pixel;
    std::memcpy(&pixel, rgba + 4 * x, 4);
    const int red = pixel & 255, green = pixel >> 8 & 255, blue = pixel >> 16 & 255;
    const int light = (77 * red + 150 * green + 29 * blue + 128) >> 8;
    lights[x] = uint8_t(light);
    reds[x] += red - light;
    blues[x] += blue - light;
  }
}

}  // namespace

size_t packedFrameSize(int width, int height) {
  return size_t(width) * height + size_t(2) * half(width) * half(height);
}

Pass framePackingPass(const uint8_t* rgba, int width, int height, uint8_t* packed) {
  return {(height + blockRows - 1) / blockRows, [=](int block) {
            const int columns = half(width);
            std::vector<int> reds(2 * columns), blues(2 * columns);
            for (int y = block * blockRows; y < std::min(height, (block + 1) * blockRows); y += 2) {
              std::fill(reds.begin(), reds.end(), 0);
              std::fill(blues.begin(), blues.end(), 0);
              for (const int row : {y, std::min(y + 1, height - 1)}) {
                const size_t start = size_t(row) * width;
                packRow(rgba + 4 * start, width, packed + start, reds.data(), blues.data());
              }
              if (width % 2) {
                reds[width] = reds[width - 1];
                blues[width] = blues[width - 1];
              }
              uint8_t* const red = packed + size_t(width) * height + size_t(y / 2) * columns;
              uint8_t* const blue = red + size_t(columns) * half(height);
              for (int x = 0; x < columns; x++) {
                red[x] = uint8_t(128 + ((183 * (reds[2 * x] + reds[2 * x + 1]) + 512) >> 10));
                blue[x] = uint8_t(128 + ((144 * (blues[2 * x] + blues[2 * x + 1]) + 512) >> 10));
              }
            }
          }};
}

}  // namespace pellux
