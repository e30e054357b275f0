#pragma once
#include <cstdint>
#include <vector>

#include "resample.h"

namespace pellux {

/** A sensor's values under a Bayer filter. Each read gives light: 0 is black, 1 the white of the weakest colour. */
struct Mosaic {
  int width, height;
  uint16_t* samples;
  /** Samples from one row to the next. */
  size_t pitch;
  /** Of the four places in the filter's square, at 2 · (y & 1) + (x & 1). */
  int colour[4];
  float black[4], gain[4];

  float at(int x, int y) const {
    const int place = 2 * (y & 1) + (x & 1);
    return (samples[y * pitch + x] - black[place]) * gain[place];
  }
  /** One for each place: the colours without any interpolation. Of every so many squares, if told so. */
  std::vector<Plane> planes(int every = 1) const;
};

/** Of a place beyond the edge, its mirror image within, which has the same colour. */
inline int mirrored(int place, int length) {
  while (place < 0 || place >= length) place = place < 0 ? -place : 2 * (length - 1) - place;
  return place;
}

/** A sample that is no part of the picture, such as a hot pixel, and what to put in its place. */
struct Outlier {
  uint32_t at;
  uint16_t value;
};

/** Of the rows from `from` to `to`: samples well beyond all of their colour around them. */
std::vector<Outlier> outliers(const Mosaic&, int from, int to);

/** The colours of every pixel, in tiles that may run at the same time. */
int demosaicTiles(const Mosaic&);
void demosaicTile(const Mosaic&, int tile, Frame& target);

}  // namespace pellux
