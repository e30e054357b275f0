#pragma once
#include <cstdint>

#include "photo_plane.h"
#include "thread_pool.h"

namespace pellux {

/** Where a local layer acts: one of its sources is set. */
struct LayerMask {
  /** A plane over the whole photo, or what it leaves free. */
  PhotoPlane plane;
  bool inverted = false;

  /** One byte for each pixel of a buffer of that width. */
  const uint8_t* pixels = nullptr;
  int width = 0;

  /** Along the first axis of its own space from 0 to 1, or falling around its origin from one radius to another. */
  enum { none, linear, radial } gradient = none;
  AffineMap toGradient;
  float inner = 0, outer = 0;

  float opacity = 1;

  explicit operator bool() const { return plane || pixels || gradient != none; }

  /** The layer's share in `count` neighbours from pixel (x, y) on; false where it has none. */
  bool read(int x, int y, int count, float* share) const;
};

/** Mixes an adjusted frame in where the mask says, in linear light. The result may be written over it. */
Pass mixLayerPass(const float* rgb, const float* adjusted, float* mixed, int width, int height, const LayerMask&);

/** The pixels of one colour or one brightness. */
struct Range {
  bool byColour = false;
  /** Degrees, and bounds from 0 to 1. */
  float hue = 0, hueRange = 0, satMin = 0, satMax = 1, valMin = 0, valMax = 1;
  /** Luma from 0 to 1. */
  float center = 0, range = 0, softness = 0;
};

/** Fills a byte for each of the pixels, 255 for those that belong to the range. */
Pass rangePass(const float* rgb, uint8_t* mask, size_t pixels, const Range&);

/** One brush stroke: `count` points of two fractions of the photo each. */
struct Stroke {
  const float* points;
  int count;
  /** In cells. */
  float radius;
  bool erase;
};

/** Draws the strokes over an empty plane, one after the other: the same as the page's `drawLine`. */
Pass strokesPass(std::vector<Stroke>, float* plane, int width, int height);

}  // namespace pellux
