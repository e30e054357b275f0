#pragma once
#include <cstdint>

#include "thread_pool.h"

namespace pellux {

/** Opaque bytes for screens and files: to the nearest value, halves to the even one. */
Pass quantizingPass(const float* rgb, uint8_t* rgba, size_t pixels);

}  // namespace pellux
