#include "scratch.h"

#include <mutex>
#include <utility>

#include "large_pages.h"

namespace pellux {

namespace {

/** Larger blocks go back to the system. */
constexpr size_t keptFloats = 4 << 20;

struct Block {
  std::unique_ptr<float[]> memory;
  size_t size = 0;
};

struct Kept {
  std::mutex mutex;
  /** As many as one job needs at once, the larger first. */
  Block blocks[4];
};

/** Never destroyed, since threads may be at work while the process ends. */
Kept& kept() {
  static Kept& one = *new Kept;
  return one;
}

}  // namespace

Scratch::Scratch(size_t floats) : size_(floats) {
  {
    std::lock_guard lock(kept().mutex);
    for (Block& block : kept().blocks) {
      if (block_ || block.size < floats) continue;
      block_ = std::move(block.memory);
      size_ = std::exchange(block.size, 0);
    }
  }
  if (!block_) {
    block_.reset(new float[floats]);
    useLargePages(block_.get(), floats * sizeof(float));
  }
}

Scratch::~Scratch() {
  if (size_ > keptFloats) return;
  Block own{std::move(block_), size_};
  std::lock_guard lock(kept().mutex);
  for (Block& block : kept().blocks) {
    if (own.size > block.size) std::swap(own, block);
  }
}

}  // namespace pellux
