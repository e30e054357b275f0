#pragma once

namespace pellux {

/** Sends (x, y) to (a·x + c·y + e, b·x + d·y + f). */
struct AffineMap {
  double a = 1, b = 0, c = 0, d = 1, e = 0, f = 0;
};

inline AffineMap invert(const AffineMap& m) {
  const double area = m.a * m.d - m.b * m.c;
  return {m.d / area,  -m.b / area, -m.c / area, m.a / area, (m.c * m.f - m.d * m.e) / area,
          (m.b * m.e - m.a * m.f) / area};
}

/** One map for both, the first one first. */
inline AffineMap compose(const AffineMap& first, const AffineMap& next) {
  return {next.a * first.a + next.c * first.b,          next.b * first.a + next.d * first.b,
          next.a * first.c + next.c * first.d,          next.b * first.c + next.d * first.d,
          next.a * first.e + next.c * first.f + next.e, next.b * first.e + next.d * first.f + next.f};
}

/**
 * Where a buffer lies in the frame on show, for all that depends on a pixel's place or on the frame's scale.
 * Pixel (i, j) covers i to i + 1 by j to j + 1.
 */
struct Placement {
  double frameWidth = 0, frameHeight = 0;
  AffineMap toFrame;
  /** Of the whole picture, in the frame's pixels. */
  double sourceLongEdge = 0;
  /** The same in its file's own pixels. */
  double fileLongEdge = 0;
};

}  // namespace pellux
