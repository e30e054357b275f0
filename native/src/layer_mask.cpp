#include "layer_mask.h"

#include <algorithm>
#include <cmath>

#include "light.h"
#include "strip.h"

namespace pellux {

namespace {

/** Rises from 0 to 1 between the edges, without a corner. They may be one: a range can be that narrow. */
inline float smoothstep(float from, float to, float x) {
  const float width = larger(to - from, 1e-6f);
  const float t = limited((x - from) / width, 0, 1.f);
  return t * t * (3 - 2 * t);
}

/**
 * How soft the bounds of a colour are: the mask is half full on them. Skies and skins go through them slowly, and all
 * their noise would show on narrower ones.
 */
constexpr float boundWidth = 0.12f, hueWidth = 0.4f;

/** The bounds at 0 and 1 leave nothing out. Between narrow ones the middle is full, and 0 is in no other range. */
inline float within(float x, float low, float high) {
  const float width = smaller(boundWidth, (high - low) / 2), lowWidth = smaller(width, low);
  const float above = low <= 0 ? 1 : smoothstep(low - lowWidth, low + lowWidth, x);
  const float below = high >= 1 ? 1 : 1 - smoothstep(high - width, high + width, x);
  return above * below;
}

float colourShare(const Range& range, float r, float g, float b) {
  const float high = larger(r, larger(g, b)), spread = high - smaller(r, smaller(g, b));
  const float each = 60 / larger(spread, 1e-6f);
  const float hue = high == r ? (g - b) * each : high == g ? 120 + (b - r) * each : 240 + (r - g) * each;
  const float turn = std::abs(hue - range.hue) * (1 / 360.f);
  const float apart = 360 * std::abs(turn - std::round(turn));
  return (1 - smoothstep((1 - hueWidth) * range.hueRange, (1 + hueWidth) * range.hueRange, apart)) *
         within(spread / larger(high, 1e-6f), range.satMin, range.satMax) * within(high, range.valMin, range.valMax);
}

/** How far beyond the range the softest mask reaches. */
constexpr float softest = 0.4f;

float lightShare(const Range& range, float r, float g, float b) {
  const float apart = std::abs(luminance(r, g, b) - range.center) - range.range;
  return 1 - smoothstep(0, softest * range.softness, apart);
}

constexpr int bandRows = 16;

void drawLine(float* row, int width, float y, const float* from, const float* to, const Stroke& stroke) {
  const float alongX = to[0] - from[0], alongY = to[1] - from[1];
  const float length2 = alongX * alongX + alongY * alongY, share = length2 > 0 ? 1 / length2 : 0;
  const float perRadius = 1 / stroke.radius;
  const int left = std::max(0, int(std::ceil(smaller(from[0], to[0]) - stroke.radius)));
  const int right = std::min(width, int(std::floor(larger(from[0], to[0]) + stroke.radius)) + 1);
  const float down = y - from[1];
#pragma GCC ivdep
  for (int x = left; x < right; x++) {
    const float across = float(x) - from[0];
    const float place = limited((across * alongX + down * alongY) * share, 0, 1.f);
    const float dx = across - place * alongX, dy = down - place * alongY;
    const float covered = 1 - smoothstep(0.5f, 1, std::sqrt(dx * dx + dy * dy) * perRadius);
    row[x] = stroke.erase ? smaller(row[x], 1 - covered) : larger(row[x], covered);
  }
}

}  // namespace

bool LayerMask::read(int x, int y, int count, float* share) const {
  if (plane) {
    plane.read(x, y, count, share);
    for (int i = 0; inverted && i < count; i++) share[i] = 1 - share[i];
  } else if (pixels) {
    const uint8_t* const from = pixels + size_t(y) * width + x;
    for (int i = 0; i < count; i++) share[i] = float(from[i]) * (1 / 255.f);
  } else {
    const AffineMap& map = toGradient;
    const double column = x + 0.5, row = y + 0.5;
    const float u = float(map.a * column + map.c * row + map.e), across = float(map.a);
    const float v = float(map.b * column + map.d * row + map.f), down = float(map.b);
    for (int i = 0; gradient == linear && i < count; i++) share[i] = smoothstep(0, 1, u + float(i) * across);
    for (int i = 0; gradient == radial && i < count; i++) {
      const float dx = u + float(i) * across, dy = v + float(i) * down;
      share[i] = 1 - smoothstep(inner, outer, std::sqrt(dx * dx + dy * dy));
    }
  }
  int seen = 0;
  for (int i = 0; i < count; i++) {
    share[i] = limited(share[i], 0, 1.f) * opacity;
    // Less can't be.
    seen |= share[i] > 1e-3f;
  }
  return seen;
}

Pass mixLayerPass(const float* rgb, const float* adjusted, float* mixed, int width, int height, const LayerMask& layer) {
  return changePixels(rgb, mixed, width, height, [=](Strip& strip, auto load) {
    alignas(64) float share[Strip::capacity];
    if (!layer.read(strip.x, strip.y, strip.count, share)) return false;
    spread(strip, adjusted + 3 * (size_t(strip.y) * width + strip.x));
    decode(strip);
    const StripLight after(strip);
    load();
    after.mixInto(strip, share);
    return true;
  });
}

Pass rangePass(const float* rgb, uint8_t* mask, size_t pixels, const Range& range) {
  constexpr size_t block = 1 << 15;
  return {std::max(1, int((pixels + block - 1) / block)), [=](int index) {
            const size_t end = std::min(pixels, (size_t(index) + 1) * block);
            // No byte written can change a copy: its edges are found once.
            const Range own = range;
            for (size_t i = size_t(index) * block; i < end; i++) {
              const float* const p = rgb + 3 * i;
              const float share = own.byColour ? colourShare(own, p[0], p[1], p[2]) : lightShare(own, p[0], p[1], p[2]);
              mask[i] = uint8_t(255 * share + 0.5f);
            }
          }};
}

Pass strokesPass(std::vector<Stroke> strokes, float* plane, int width, int height) {
  return {(height + bandRows - 1) / bandRows, [=](int band) {
            const int top = band * bandRows, bottom = std::min(height, top + bandRows);
            std::fill(plane + size_t(top) * width, plane + size_t(bottom) * width, 0.f);
            for (const Stroke& stroke : strokes) {
              for (int i = 0; i < stroke.count; i++) {
                // Cells count by their centres.
                const float* const ends[] = {stroke.points + 2 * std::max(0, i - 1), stroke.points + 2 * i};
                float from[2], to[2];
                for (int axis = 0; axis < 2; axis++) {
                  const float length = float(axis == 0 ? width : height);
                  from[axis] = ends[0][axis] * length - 0.5f;
                  to[axis] = ends[1][axis] * length - 0.5f;
                }
                const int first = std::max(top, int(std::ceil(smaller(from[1], to[1]) - stroke.radius)));
                const int last = std::min(bottom - 1, int(std::floor(larger(from[1], to[1]) + stroke.radius)));
                for (int y = first; y <= last; y++) {
                  drawLine(plane + size_t(y) * width, width, float(y), from, to, stroke);
                }
              }
            }
          }};
}

}  // namespace pellux
