#include "quantize.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace pellux {

void quantize(const float* rgb, uint8_t* quantized, int pixels, bool alpha) {
  // One more byte, since each pixel is read as four.
  uint8_t bytes[3 * quantizedAtOnce + 1];
  for (int i = 0; i < 3 * pixels; i++) {
    // In double the product is exact, so that halves are halves.
    const double value = rgb[i] * 255., low = value > 0 ? value : 0;
    bytes[i] = uint8_t(int(std::nearbyint(low < 255 ? low : 255)));
  }
  if (!alpha) {
    std::memcpy(quantized, bytes, size_t(3) * pixels);
    return;
  }
  for (int i = 0; i < pixels; i++) {
    std::memcpy(quantized + 4 * i, bytes + 3 * i, 4);
    quantized[4 * i + 3] = 255;
  }
}

Pass quantizingPass(const float* rgb, uint8_t* quantized, size_t pixels, bool alpha) {
  constexpr size_t blockPixels = 1 << 16;
  return {int((pixels + blockPixels - 1) / blockPixels), [=](int block) {
            const size_t end = std::min(pixels, (block + 1) * blockPixels);
            for (size_t start = block * blockPixels; start < end; start += quantizedAtOnce) {
              const int count = int(std::min(size_t(quantizedAtOnce), end - start));
              quantize(rgb + 3 * start, quantized + (alpha ? 4 : 3) * start, count, alpha);
            }
          }};
}

}  // namespace pellux
