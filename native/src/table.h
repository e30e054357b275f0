#pragma once
#include <algorithm>
#include <cstdint>
#include <cstring>

namespace pellux {

// Vector units are slow at fetching numbers from scattered places. Tables are therefore read for many places at a time:
// one loop finds them, the next copies what lies there, and only then the work goes on.

/** So many at a time: what is copied stays in the fastest cache. */
constexpr int tablePiece = 128;

/** Four numbers that are worked on together. */
typedef float Four __attribute__((vector_size(16)));

/** Where a number lies between two rows of a table. */
struct TablePlaces {
  alignas(64) int32_t rows[tablePiece];
  alignas(64) float rests[tablePiece];

  /** `place(i)` for each of `count`. */
  template <class Place>
  TablePlaces(int count, Place place) {
    for (int i = 0; i < count; i++) {
      const float at = place(i);
      rows[i] = int32_t(at);
      rests[i] = at - float(rows[i]);
    }
  }
};

/** At `count` places of a table that holds the values for 0, 1, 2 and so on. None may lie at its last value or behind. */
template <class Place>
void readTable(const float* table, int count, Place place, float* into) {
  for (int start = 0; start < count; start += tablePiece) {
    const int length = std::min(tablePiece, count - start);
    const TablePlaces places(length, [&](int i) { return place(start + i); });
    alignas(64) float pairs[2 * tablePiece];
    for (int i = 0; i < length; i++) std::memcpy(pairs + 2 * i, table + places.rows[i], 2 * sizeof(float));
#pragma GCC ivdep
    for (int i = 0; i < length; i++) {
      into[start + i] = pairs[2 * i] + (pairs[2 * i + 1] - pairs[2 * i]) * places.rests[i];
    }
  }
}

}  // namespace pellux
