#include "quantize.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace pellux {

Pass quantizingPass(const float* rgb, uint8_t* quantized, size_t pixels, bool alpha) {
  constexpr size_t blockPixels = 1 << 16, stripPixels = 1024;
  return {int((pixels + blockPixels - 1) / blockPixels), [=](int block) {
            // One more byte, since each pixel is read as four.
            uint8_t bytes[3 * stripPixels + 1];
            const size_t end = std::min(pixels, (block + 1) * blockPixels);
            for (size_t start = block * blockPixels; start < end; start += stripPixels) {
              const int count = int(std::min(stripPixels, end - start));
              const float* const from = rgb + 3 * start;
              for (int i = 0; i < 3 * count; i++) bytes[i] = uint8_t(byteFrom(from[i]));
              if (!alpha) {
                std::memcpy(quantized + 3 * start, bytes, size_t(3) * count);
                continue;
              }
              uint8_t* const to = quantized + 4 * start;
              for (int i = 0; i < count; i++) {
                std::memcpy(to + 4 * i, bytes + 3 * i, 4);
                to[4 * i + 3] = 255;
              }
            }
          }};
}

}  // namespace pellux
