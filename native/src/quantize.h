#pragma once
#include <cstdint>

#include "thread_pool.h"

namespace pellux {

/** Of up to so many pixels. */
constexpr int quantizedAtOnce = 1024;
void quantize(const float* rgb, uint8_t* quantized, int pixels, bool alpha);

/** Bytes for screens and files, opaque if they have an alpha: to the nearest value, halves to the even one. */
Pass quantizingPass(const float* rgb, uint8_t* quantized, size_t pixels, bool alpha);

}  // namespace pellux
