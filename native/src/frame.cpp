#include "frame.h"

#include <cstdlib>
#include <mutex>
#include <new>
#include <utility>

#include "large_pages.h"

namespace pellux {

namespace {

struct Kept {
  /** Set for the process that decodes one photo after the other for files. */
  const bool wanted = std::getenv("PELLUX_KEEP_FRAME") != nullptr;
  std::mutex mutex;
  float* memory = nullptr;
  size_t size = 0;
};

/** Never destroyed, since threads may be at work while the process ends. */
Kept& kept() {
  static Kept& one = *new Kept;
  return one;
}

/** Smaller ones cost little. */
constexpr size_t smallestKept = 32 << 20;

}  // namespace

Frame::Frame(int width, int height) : width(width), height(height) {
  constexpr size_t hugePage = 2 << 20;
  const size_t size = (bytes() + hugePage - 1) / hugePage * hugePage;
  if (size >= smallestKept) {
    std::lock_guard lock(kept().mutex);
    if (kept().size >= size) memory = {std::exchange(kept().memory, nullptr), {std::exchange(kept().size, 0)}};
  }
  if (memory) return;
  memory = {static_cast<float*>(std::aligned_alloc(hugePage, size)), {size}};
  if (!memory) throw std::bad_alloc();
  useLargePages(memory.get(), size);
}

void FrameMemory::operator()(float* memory) const {
  if (kept().wanted && size >= smallestKept) {
    std::lock_guard lock(kept().mutex);
    if (size > kept().size) {
      std::swap(memory, kept().memory);
      kept().size = size;
    }
  }
  std::free(memory);
}

}  // namespace pellux
