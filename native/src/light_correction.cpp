#include "light_correction.h"

#include <cmath>

#include "strip.h"

namespace pellux {

namespace {

using Stops = float[3][Strip::capacity];

/** Where `count` steps from `start` lie at all near the cells of a side. */
bool comesNear(double start, double step, int count, int size) {
  const double end = start + step * (count - 1), margin = 1 + std::abs(step);
  return std::max(start, end) > -margin && std::min(start, end) < size + margin;
}

/**
 * For a buffer that shows the photo upright: the mean over each pixel's own area, so that small frames miss nothing,
 * and over the area of one cell where cells are larger, which goes evenly from one to the next.
 */
bool addUpright(const LightCorrection& from, const Strip& strip, const float* share, Stops& stops) {
  const double across = from.toCells.a, down = from.toCells.d;
  const double wide = std::max(1., across), high = std::max(1., down);
  const double left = across * (strip.x + 0.5) + from.toCells.e - wide / 2;
  const double top =
      std::max(from.top, std::min(from.bottom - high, down * (strip.y + 0.5) + from.toCells.f - high / 2));
  const int first = int(std::floor(left));
  const int columns = int(std::floor(left + across * (strip.count - 1) + wide)) - first + 2, channels = from.channels;

  thread_local std::vector<float> sums;
  // What lies beyond the photo's first column looks as far as that one's end.
  sums.assign(size_t(columns + 1 + int(std::ceil(wide))) * channels, 0);
  const int begin = std::max(0, -first), end = std::min(columns, from.width - first);
  if (begin >= end) return false;
  float* const cells = &sums[size_t(begin + 1) * channels];
  const int length = (end - begin) * channels;
  for (int row = std::max(0, int(std::floor(top))); row < std::min(double(from.height), top + high); row++) {
    const float weight = float((std::min(row + 1., top + high) - std::max(double(row), top)) / high);
    const int8_t* const values = from.cells + (size_t(row) * from.width + first + begin) * channels;
    for (int i = 0; i < length; i++) cells[i] += weight * float(values[i]);
  }
  float most = 0;
  for (int i = 0; i < length; i++) most = larger(most, std::abs(cells[i]));
  if (most == 0) return false;
  for (size_t i = channels; i < sums.size(); i++) sums[i] += sums[i - channels];

  const float start = float(left - first), stride = float(across), width = float(wide), scale = from.step / width;
  const float least = float(std::max(from.left - first, 0.)), last = float(std::min(from.right - first, 1e6) - wide);
  for (int c = 0; c < 3; c++) {
    const float* const total = &sums[channels == 3 ? c : 0];
    float* const into = stops[c];
#pragma GCC ivdep
    for (int i = 0; i < strip.count; i++) {
      const auto upTo = [=](float place) {
        const int cell = int(place);
        const float whole = total[cell * channels], next = total[(cell + 1) * channels];
        return whole + (next - whole) * (place - float(cell));
      };
      const float place = larger(smaller(start + float(i) * stride, last), least);
      into[i] += share[i] * scale * (upTo(place + width) - upTo(place));
    }
  }
  return true;
}

/** For a turned one, which is never a small frame. */
bool addTurned(const LightCorrection& from, const Strip& strip, const float* share, Stops& stops) {
  const AffineMap& map = from.toCells;
  const double u = map.a * (strip.x + 0.5) + map.c * (strip.y + 0.5) + map.e - 0.5;
  const double v = map.b * (strip.x + 0.5) + map.d * (strip.y + 0.5) + map.f - 0.5;
  if (!comesNear(u, map.a, strip.count, from.width) || !comesNear(v, map.b, strip.count, from.height)) return false;
  bool any = false;
  for (int i = 0; i < strip.count; i++) {
    const double column = std::max(from.left, std::min(from.right - 1, u + i * map.a));
    const double row = std::max(from.top, std::min(from.bottom - 1, v + i * map.b));
    const int left = int(std::floor(column)), top = int(std::floor(row));
    if (left < -1 || top < -1 || left >= from.width || top >= from.height) continue;
    any = true;
    const float x = float(column - left), y = float(row - top);
    for (int corner = 0; corner < 4; corner++) {
      const int cellX = left + corner % 2, cellY = top + corner / 2;
      if (cellX < 0 || cellY < 0 || cellX >= from.width || cellY >= from.height) continue;
      const float weight = (corner % 2 ? x : 1 - x) * (corner / 2 ? y : 1 - y) * share[i] * from.step;
      const int8_t* const cell = from.cells + (size_t(cellY) * from.width + cellX) * from.channels;
      for (int c = 0; c < 3; c++) stops[c][i] += weight * float(cell[from.channels == 3 ? c : 0]);
    }
  }
  return any;
}

bool add(const LightCorrection& from, const Strip& strip, Stops& stops) {
  const AffineMap& map = from.toCells;
  const bool upright = map.b == 0 && map.c == 0 && map.a > 0 && map.d > 0;
  if (upright && (!comesNear(map.d * (strip.y + 0.5) + map.f, 0, 1, from.height) ||
                  !comesNear(map.a * (strip.x + 0.5) + map.e, map.a, strip.count, from.width))) {
    return false;
  }
  float share[Strip::capacity];
  if (from.mask) from.mask.read(strip.x, strip.y, strip.count, share);
  else std::fill_n(share, strip.count, 1.f);
  return upright ? addUpright(from, strip, share, stops) : addTurned(from, strip, share, stops);
}

void clear(Stops& stops, int count) {
  for (float* channel : stops) std::fill_n(channel, count, 0.f);
}

/** The same share of what is left: both tools have found it in the photo as it was. */
void addRest(const Stops& found, const Stops& done, float strength, int count, Stops& stops) {
  for (int c = 0; c < 3; c++) {
    for (int i = 0; i < count; i++) {
      const float all = found[c][i];
      stops[c][i] += all - limited(strength * done[c][i], smaller(all, 0.f), larger(all, 0.f));
    }
  }
}

}  // namespace

Pass lightCorrectionPass(const float* rgb, float* corrected, int width, int height,
                         std::vector<LightCorrection> corrections, std::vector<LightCorrection> earlier,
                         float colour) {
  return changePixels(rgb, corrected, width, height, [=](Strip& strip, auto load) {
    Stops stops, found, done;
    clear(stops, strip.count);
    bool any = false, knowsDone = false;
    for (const LightCorrection& correction : corrections) {
      if (earlier.empty()) {
        any |= add(correction, strip, stops);
        continue;
      }
      clear(found, strip.count);
      if (!add(correction, strip, found)) continue;
      if (!knowsDone) {
        clear(done, strip.count);
        for (const LightCorrection& one : earlier) add(one, strip, done);
      }
      any = knowsDone = true;
      addRest(found, done, correction.strength, strip.count, stops);
    }
    if (!any) return false;
    if (colour < 1) {
      for (int i = 0; i < strip.count; i++) {
        const float light = 0.2126f * stops[0][i] + 0.7152f * stops[1][i] + 0.0722f * stops[2][i];
        for (int c = 0; c < 3; c++) stops[c][i] = light + colour * (stops[c][i] - light);
      }
    }
    load();
    float* const channels[] = {strip.r, strip.g, strip.b};
    for (int c = 0; c < 3; c++) {
      for (int i = 0; i < strip.count; i++) channels[c][i] *= fastExp2(stops[c][i]);
    }
    return true;
  });
}

Pass correctionBetweenPass(const float* before, const float* after, int8_t* cells, int width, int height,
                           const PhotoPlane& mask, float range) {
  // In black, the smallest difference would be many stops.
  constexpr float toe = 0.002f;
  return {height, [=](int y) {
            float share[Strip::capacity];
            for (int x = 0; x < width; x += Strip::capacity) {
              const int count = std::min(Strip::capacity, width - x);
              if (mask) mask.read(x, y, count, share);
              else std::fill_n(share, count, 1.f);
              const size_t start = 3 * (size_t(y) * width + x);
              for (int i = 0; i < 3 * count; i++) {
                const float change = fastLog2((linearFromSrgb(after[start + i]) + toe) /
                                              (linearFromSrgb(before[start + i]) + toe));
                cells[start + i] = int8_t(std::lround(limited(change * share[i / 3] / range, -1, 1) * 127));
              }
            }
          }};
}

}  // namespace pellux
