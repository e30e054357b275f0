#include "scratch.h"

#include <mutex>
#include <utility>

namespace pellux {

namespace {

/** Larger blocks go back to the system. */
constexpr size_t keptFloats = 4 << 20;

struct Kept {
  std::mutex mutex;
  std::unique_ptr<float[]> block;
  size_t size = 0;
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
    if (kept().size >= floats) {
      block_ = std::move(kept().block);
      size_ = std::exchange(kept().size, 0);
    }
  }
  if (!block_) block_.reset(new float[floats]);
}

Scratch::~Scratch() {
  if (size_ > keptFloats) return;
  std::lock_guard lock(kept().mutex);
  if (size_ <= kept().size) return;
  kept().block = std::move(block_);
  kept().size = size_;
}

}  // namespace pellux
