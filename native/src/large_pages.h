#pragma once
#include <cstddef>
#include <cstdint>

#ifdef __linux__
#include <sys/mman.h>
#endif

namespace pellux {

/** Writing to fresh memory costs a fault for each of its pages: for a large picture, ten times the grade. */
inline void useLargePages(void* memory, size_t bytes) {
#ifdef __linux__
  constexpr uintptr_t page = 4096, hugePage = 2 << 20;
  if (bytes <= hugePage) return;
  const auto start = reinterpret_cast<uintptr_t>(memory), wholePages = start & ~(page - 1);
  madvise(reinterpret_cast<void*>(wholePages), start + bytes - wholePages, MADV_HUGEPAGE);
#endif
}

}  // namespace pellux
