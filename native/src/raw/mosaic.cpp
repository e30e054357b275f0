#include "mosaic.h"

#include <algorithm>
#include <cmath>

#include "fast_math.h"
#include "medians.h"

namespace pellux {

std::vector<Plane> Mosaic::planes(int every) const {
  std::vector<Plane> planes;
  const int step = 2 * every;
  for (int place = 0; place < 4; place++) {
    const int dx = place & 1, dy = place >> 1;
    const int across = (width - dx + step - 1) / step, down = (height - dy + step - 1) / step;
    planes.push_back({colour[place], across, down, dx + 0.5, dy + 0.5, double(step),
                      [=, this](int row, float* light) {
                        const uint16_t* const line = samples + size_t(step * row + dy) * pitch + dx;
                        for (int i = 0; i < across; i++) light[i] = (line[step * i] - black[place]) * gain[place];
                      }});
  }
  return planes;
}

std::vector<Outlier> outliers(const Mosaic& mosaic, int from, int to) {
  std::vector<Outlier> found;
  const int width = mosaic.width, height = mosaic.height;
  if (std::min(width, height) < 4) return found;
  // The least and most of each column's three samples. At an edge, the neighbours of one side stand for both.
  std::vector<uint16_t> lows(width + 4), highs(width + 4);
  for (int y = from; y < to; y++) {
    const uint16_t* const here = mosaic.samples + y * mosaic.pitch;
    const uint16_t* const up = y < 2 ? here + 2 * mosaic.pitch : here - 2 * mosaic.pitch;
    const uint16_t* const down = y < height - 2 ? here + 2 * mosaic.pitch : here - 2 * mosaic.pitch;
    uint16_t *const low = &lows[2], *const high = &highs[2];
    for (int x = 0; x < width; x++) {
      low[x] = std::min(here[x], std::min(up[x], down[x]));
      high[x] = std::max(here[x], std::max(up[x], down[x]));
    }
    for (const int x : {-2, -1, width, width + 1}) {
      const int other = x < 0 ? x + 4 : x - 4;
      low[x] = low[other];
      high[x] = high[other];
    }
    for (int x = 0; x < width; x++) {
      const int least = std::min({low[x - 2], low[x + 2], up[x], down[x]});
      const int most = std::max({high[x - 2], high[x + 2], up[x], down[x]});
      const int margin = (most - least) / 4;
      if (here[x] <= most + margin && here[x] >= least - margin) continue;
      found.push_back({uint32_t(y * mosaic.pitch + x), uint16_t(here[x] > most ? most : least)});
    }
  }
  return found;
}

namespace {

constexpr int inner = 160, margin = 12, side = inner + 2 * margin, area = side * side;
/** Keeps ratios of dark colours sound, noise below black included. */
constexpr float pedestal = 0.03f, tiny = 1e-5f;

constexpr int down = side, downRight = side + 1, downLeft = side - 1;

float square(float v) { return v * v; }
float mix(float share, float a, float b) { return b + share * (a - b); }

/** Bends to the surroundings' choice of direction where the pixel itself is undecided. */
inline float decide(const float* direction, int i, int a, int b) {
  const float around = 0.25f * (direction[i - a] + direction[i + a] + direction[i - b] + direction[i + b]);
  return std::abs(0.5f - direction[i]) < std::abs(0.5f - around) ? around : direction[i];
}

/** The second derivative along a direction, which is small along an edge and large across it. */
inline float roughness(const float* v, int i, int step) {
  return square((v[i - 3 * step] + v[i + 3 * step]) - (v[i - step] + v[i + step]) -
                3 * (v[i - 2 * step] + v[i + 2 * step]) + 6 * v[i]);
}

/** Two estimates from opposite sides, each weighted by how restless the other's side is. */
inline float between(float a, float restlessA, float b, float restlessB) {
  return (restlessB * a + restlessA * b) / (restlessA + restlessB);
}

struct Tile {
  float mosaic[area], rgb[3][area], low[area], vertical[area], horizontal[area], choice[area];
};

template <typename Work>
void eachPixel(int border, Work work) {
  for (int y = border; y < side - border; y++) {
    for (int x = border; x < side - border; x++) work(y * side + x);
  }
}

/**
 * Sets every second pixel of a row. All are worked out, since that runs on vectors; no value may depend on
 * another one of the same call.
 */
template <typename Value>
void setEverySecond(float* target, int y, int border, bool odd, Value value) {
  const int start = y * side;
  float made[side];
#pragma GCC ivdep
  for (int x = border; x < side - border; x++) made[x] = value(start + x);
  for (int x = border + ((border & 1) != int(odd)); x < side - border; x += 2) target[start + x] = made[x];
}

/** How the picture runs at each pixel: 0 along the first direction, 1 along the second. */
template <int first, int second>
void chooseDirections(Tile& tile, int border) {
  eachPixel(3, [&](int i) {
    tile.vertical[i] = roughness(tile.mosaic, i, first);
    tile.horizontal[i] = roughness(tile.mosaic, i, second);
  });
  eachPixel(border, [&](int i) {
    const float v = tiny * tiny + tile.vertical[i - first] + tile.vertical[i] + tile.vertical[i + first];
    const float h = tiny * tiny + tile.horizontal[i - second] + tile.horizontal[i] + tile.horizontal[i + second];
    tile.choice[i] = v / (v + h);
  });
}

}  // namespace

int demosaicTiles(const Mosaic& mosaic) {
  return ((mosaic.width + inner - 1) / inner) * ((mosaic.height + inner - 1) / inner);
}

// Green first, from its neighbours along the calmer direction, in proportion to the light around them. Red
// and blue follow by their distance to green, which changes less than they do themselves.
void demosaicTile(const Mosaic& mosaic, int number, Frame& target) {
  const int tilesAcross = (mosaic.width + inner - 1) / inner;
  const int left = number % tilesAcross * inner, top = number / tilesAcross * inner;
  static thread_local Tile memory;
  Tile& tile = memory;
  float* const cfa = tile.mosaic;
  float* const green = tile.rgb[1];
  const auto colourAt = [&](int x, int y) { return mosaic.colour[2 * (y & 1) + (x & 1)]; };

  for (int y = 0; y < side; y++) {
    const int row = mirrored(top + y - margin, mosaic.height);
    for (int x = 0; x < side; x++) {
      const float light = std::max(0.f, mosaic.at(mirrored(left + x - margin, mosaic.width), row) + pedestal);
      cfa[y * side + x] = light;
      tile.rgb[colourAt(x, y)][y * side + x] = light;
    }
  }

  eachPixel(1, [&](int i) {
    tile.low[i] = cfa[i] + 0.5f * (cfa[i - 1] + cfa[i + 1] + cfa[i - down] + cfa[i + down]) +
                  0.25f * (cfa[i - downRight] + cfa[i + downRight] + cfa[i - downLeft] + cfa[i + downLeft]);
  });
  chooseDirections<down, 1>(tile, 4);

  // In the filter, green and one other colour take turns along a row.
  const auto greenIsOdd = [&](int y) { return colourAt(1, y) == 1; };
  const auto otherColour = [&](int y) { return colourAt(greenIsOdd(y) ? 0 : 1, y); };

  for (int y = 5; y < side - 5; y++) {
    setEverySecond(green, y, 5, !greenIsOdd(y), [&](int i) {
      const auto restless = [&](int step) {
        return tiny + std::abs(cfa[i - step] - cfa[i + step]) + std::abs(cfa[i] - cfa[i + 2 * step]) +
               std::abs(cfa[i + step] - cfa[i + 3 * step]) + std::abs(cfa[i + 2 * step] - cfa[i + 4 * step]);
      };
      const auto estimate = [&](int step) {
        const float here = tile.low[i], there = tile.low[i + 2 * step];
        return cfa[i + step] * (1 + (here - there) / (tiny + here + there));
      };
      const float v = between(estimate(-down), restless(-down), estimate(down), restless(down));
      const float h = between(estimate(-1), restless(-1), estimate(1), restless(1));
      return larger(0, mix(decide(tile.choice, i, downRight, downLeft), h, v));
    });
  }

  /** From the distances to green of the nearest samples along one direction. */
  const auto along = [&](const float* colour, int i, int step) {
    const auto restless = [&](int step) {
      return tiny + std::abs(green[i] - green[i + 2 * step]) + std::abs(colour[i + step] - colour[i - step]) +
             std::abs(colour[i + step] - colour[i + 3 * step]);
    };
    return between(colour[i - step] - green[i - step], restless(-step), colour[i + step] - green[i + step],
                   restless(step));
  };
  float* const straight = tile.low;
  std::copy(tile.choice, tile.choice + area, straight);
  chooseDirections<downRight, downLeft>(tile, 4);
  for (int y = 7; y < side - 7; y++) {
    float* const colour = tile.rgb[2 - otherColour(y)];
    setEverySecond(colour, y, 7, !greenIsOdd(y), [&](int i) {
      const float share = decide(tile.choice, i, downRight, downLeft);
      return green[i] + mix(share, along(colour, i, downLeft), along(colour, i, downRight));
    });
  }
  for (int y = 10; y < side - 10; y++) {
    for (float* const colour : {tile.rgb[0], tile.rgb[2]}) {
      setEverySecond(colour, y, 10, greenIsOdd(y), [&](int i) {
        const float share = decide(straight, i, downRight, downLeft);
        return green[i] + mix(share, along(colour, i, 1), along(colour, i, down));
      });
    }
  }

  // Fine detail between the samples of a colour leaves specks of it, which the distances around them don't have.
  float* const distances[] = {tile.vertical, nullptr, tile.horizontal};
  for (const int c : {0, 2}) {
    for (int i = 10 * side; i < area - 10 * side; i++) distances[c][i] = tile.rgb[c][i] - green[i];
  }
  for (int y = 0; y < std::min(inner, mosaic.height - top); y++) {
    float* const pixels = target.row(top + y) + 3 * left;
    const int row = (y + margin) * side;
    float red[side], blue[side];
    medians<side>(distances[0] + row, red);
    medians<side>(distances[2] + row, blue);
    for (int x = 0; x < std::min(inner, mosaic.width - left); x++) {
      const float light = green[row + margin + x] - pedestal;
      pixels[3 * x] = light + red[margin + x];
      pixels[3 * x + 1] = light;
      pixels[3 * x + 2] = light + blue[margin + x];
    }
  }
}

}  // namespace pellux
