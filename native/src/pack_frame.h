#pragma once
#include <cstddef>
#include <cstdint>

#include "thread_pool.h"

namespace pellux {

size_t packedFrameSize(int width, int height);

/**
 * Writes an RGBA frame in three eighths of its bytes, for `unpackFrame`: the brightness of each pixel, then the two
 * colour differences of each square of four.
 */
Pass framePackingPass(const uint8_t* rgba, int width, int height, uint8_t* packed);

}  // namespace pellux
