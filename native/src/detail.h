#pragma once
#include "framing.h"

namespace pellux {

/** What one square of a picture holds. */
struct Tile {
  /** The mean of its encoded luminance, 0..1. */
  float light;
  /** The share of it that is white. */
  float burnt;
  /** How much changes over about 1, 2 and 4 pixels: mean squares, 1 being the step from black to white. */
  float detail[3];
};

constexpr int tileEdge = 16;

/** Fills the tiles row by row. What is left of the picture at its right and lower edge belongs to none. */
template <class Sample>
Pass detailPass(Picture<Sample>, Tile* tiles);

}  // namespace pellux
