#pragma once
#include <array>
#include <cstddef>
#include <vector>

#include "placement.h"

namespace pellux {

/** One number for each cell of a small picture. */
struct Grid {
  int width = 0, height = 0;
  std::vector<float> values{};

  Grid(int w, int h, float value = 0) : width(w), height(h), values(size_t(w) * h, value) {}
  float* row(int y) { return values.data() + size_t(y) * width; }
  const float* row(int y) const { return values.data() + size_t(y) * width; }
};

/** Of the same size, with what `of` answers for each place among the values. */
template <class Of>
Grid each(const Grid& like, Of of) {
  Grid result(like.width, like.height);
  for (size_t i = 0; i < result.values.size(); i++) result.values[i] = of(i);
  return result;
}

/** A part of a frame, seen in cells that hold at least a pixel each. */
struct CellArea {
  /** In the frame's pixels. */
  int x = 0, y = 0, width = 0, height = 0;
  int columns = 0, rows = 0;

  /** From the cells to the frame's pixels. */
  AffineMap toFrame() const { return {double(width) / columns, 0, 0, double(height) / rows, double(x), double(y)}; }
};

/** The mean colour of each cell, encoded like the frame, which has `frameWidth` pixels a row of three floats. */
std::array<Grid, 3> coloursIn(const CellArea&, const float* rgb, int frameWidth);

/** The mean around each cell, the nearest counting most. It costs the same for every radius; beyond the edge lies 0. */
Grid blurred(const Grid&, float radius);

/**
 * The same of those cells alone that have a weight, each as far as it has: what has none is filled in from around.
 * Where there is nothing near, it answers the value itself.
 */
Grid blurredWithin(const Grid& values, const Grid& weights, float radius);
std::array<Grid, 3> blurredWithin(const std::array<Grid, 3>& colours, const Grid& weights, float radius);

}  // namespace pellux
