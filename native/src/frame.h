#pragma once
#include <cstddef>
#include <memory>

namespace pellux {

/**
 * Frees a frame's memory of so many bytes. A process that makes one picture after the other keeps it for the next: to
 * clear the fresh pages of a large one takes a fifth of a photo's development.
 */
struct FrameMemory {
  size_t size = 0;
  void operator()(float* memory) const;
};

/** Interleaved RGB floats. Its first content is undefined. */
struct Frame {
  int width = 0, height = 0;
  std::unique_ptr<float, FrameMemory> memory;

  Frame() = default;
  Frame(int width, int height);

  size_t bytes() const { return size_t(3) * width * height * sizeof(float); }
  float* row(int y) { return memory.get() + size_t(3) * width * y; }
  const float* row(int y) const { return memory.get() + size_t(3) * width * y; }
};

}  // namespace pellux
