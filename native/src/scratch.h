#pragma once
#include <cstddef>
#include <memory>

namespace pellux {

/**
 * Memory for the length of one job, of any content. Blocks for previews are kept for the next one: fresh memory
 * costs a small frame more than its grade.
 */
class Scratch {
 public:
  explicit Scratch(size_t floats);
  ~Scratch();
  Scratch(const Scratch&) = delete;
  Scratch& operator=(const Scratch&) = delete;

  float* data() const { return block_.get(); }

 private:
  std::unique_ptr<float[]> block_;
  size_t size_;
};

}  // namespace pellux
