#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "thread_pool.h"

namespace pellux {

/** How many bytes may be written until they have been put together. */
size_t packingCapacity(int width, int height);

/**
 * Writes a picture of three or four bytes a pixel without loss, and without the fourth, in about half its size: by
 * how much each pixel differs from the one above, in groups of 16, each colour with as many bits as the group needs.
 * `size` is the length in the end.
 */
std::vector<Pass> packingPasses(const uint8_t* pixels, int channels, int width, int height, uint8_t* packed,
                                std::shared_ptr<size_t> size);

}  // namespace pellux
