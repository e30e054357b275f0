#pragma once
#include <cmath>
#include <cstdint>

#include "thread_pool.h"

namespace pellux {

/** To the nearest value, halves to the even one. In double the product is exact, so that halves are halves. */
inline uint32_t byteFrom(float v) {
  const double value = v * 255., low = value > 0 ? value : 0;
  return uint32_t(int(std::nearbyint(low < 255 ? low : 255)));
}

/** Bytes for screens and files, opaque if they have an alpha. */
Pass quantizingPass(const float* rgb, uint8_t* quantized, size_t pixels, bool alpha);

}  // namespace pellux
