#pragma once
#include <cmath>
#include <cstdint>

#include "fast_math.h"
#include "thread_pool.h"

namespace pellux {

/** To the nearest value, halves to the even one. The product must be exact, so that halves are halves. */
inline uint32_t byteFrom(float v) {
#ifdef __FMA__
  // Floats of this size have no fractions: the sum is rounded, and nothing before it.
  constexpr float whole = 1 << 23;
  return uint32_t(bitsOf(std::fma(limited(v, 0, 1), 255.f, whole)) & 0xff);
#else
  const double value = v * 255., low = value > 0 ? value : 0;
  return uint32_t(int(std::nearbyint(low < 255 ? low : 255)));
#endif
}

/** Bytes for screens and files, opaque if they have an alpha. */
Pass quantizingPass(const float* rgb, uint8_t* quantized, size_t pixels, bool alpha);

}  // namespace pellux
