#pragma once
#include <cstddef>
#include <cstdlib>
#include <memory>
#include <new>

#ifdef __linux__
#include <sys/mman.h>
#endif

namespace pellux {

/** Interleaved RGB floats. Its first content is undefined. */
struct Frame {
  int width = 0, height = 0;
  std::unique_ptr<float, decltype(&std::free)> memory{nullptr, std::free};

  Frame() = default;
  Frame(int w, int h) : width(w), height(h) {
    // A large picture costs one fault for each page that it first touches, so the pages should be large.
    constexpr size_t hugePage = 2 << 20;
    const size_t size = (bytes() + hugePage - 1) / hugePage * hugePage;
    memory.reset(static_cast<float*>(std::aligned_alloc(hugePage, size)));
    if (!memory) throw std::bad_alloc();
#ifdef __linux__
    madvise(memory.get(), size, MADV_HUGEPAGE);
#endif
  }

  size_t bytes() const { return size_t(3) * width * height * sizeof(float); }
  float* row(int y) { return memory.get() + size_t(3) * width * y; }
  const float* row(int y) const { return memory.get() + size_t(3) * width * y; }
};

}  // namespace pellux
