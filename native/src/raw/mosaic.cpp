#include "mosaic.h"

#include <algorithm>
#include <cmath>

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

namespace {

constexpr int inner = 160, margin = 12, side = inner + 2 * margin, area = side * side;
/** Keeps ratios of dark colours sound, noise below black included. */
constexpr float pedestal = 0.03f, tiny = 1e-5f;

constexpr int down = side, downRight = side + 1, downLeft = side - 1;

float square(float v) { return v * v; }
float mix(float share, float a, float b) { return b + share * (a - b); }

/** Bends to the surroundings' choice of direction where the pixel itself is undecided. */
float decide(const float* direction, int i, int a, int b) {
  const float around = 0.25f * (direction[i - a] + direction[i + a] + direction[i - b] + direction[i + b]);
  return std::abs(0.5f - direction[i]) < std::abs(0.5f - around) ? around : direction[i];
}

/** The second derivative along a direction, which is small along an edge and large across it. */
float roughness(const float* v, int i, int step) {
  return square((v[i - 3 * step] + v[i + 3 * step]) - (v[i - step] + v[i + step]) -
                3 * (v[i - 2 * step] + v[i + 2 * step]) + 6 * v[i]);
}

/** Two estimates from opposite sides, each weighted by how restless the other's side is. */
float between(float a, float restlessA, float b, float restlessB) {
  return (restlessB * a + restlessA * b) / (restlessA + restlessB);
}

/** Of a pixel and its eight neighbours. */
float median(const float* at) {
  float v[9] = {at[-downRight], at[-down], at[-downLeft], at[-1], at[0], at[1], at[downLeft], at[down], at[downRight]};
  const auto order = [&](int a, int b) {
    const float low = std::min(v[a], v[b]);
    v[b] = std::max(v[a], v[b]);
    v[a] = low;
  };
  // The fewest comparisons that bring the middle value to the middle place.
  constexpr int pairs[][2] = {{1, 2}, {4, 5}, {7, 8}, {0, 1}, {3, 4}, {6, 7}, {1, 2}, {4, 5}, {7, 8}, {0, 3},
                              {5, 8}, {4, 7}, {3, 6}, {1, 4}, {2, 5}, {4, 7}, {4, 2}, {6, 4}, {4, 2}};
  for (const auto& pair : pairs) order(pair[0], pair[1]);
  return v[4];
}

struct Tile {
  float mosaic[area], rgb[3][area], low[area], vertical[area], horizontal[area], choice[area];
};

int reflect(int i, int length) {
  while (i < 0 || i >= length) i = i < 0 ? -i : 2 * (length - 1) - i;
  return i;
}

template <typename Work>
void inside(int border, Work work) {
  for (int y = border; y < side - border; y++) {
    for (int x = border; x < side - border; x++) work(y * side + x);
  }
}

/** How the picture runs at each pixel: 0 along the first direction, 1 along the second. */
void chooseDirections(Tile& tile, int border, int first, int second) {
  inside(3, [&](int i) {
    tile.vertical[i] = roughness(tile.mosaic, i, first);
    tile.horizontal[i] = roughness(tile.mosaic, i, second);
  });
  inside(border, [&](int i) {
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
  static thread_local Tile tile;
  float* const cfa = tile.mosaic;
  float* const green = tile.rgb[1];
  const auto colourAt = [&](int x, int y) { return mosaic.colour[2 * (y & 1) + (x & 1)]; };

  for (int y = 0; y < side; y++) {
    const int row = reflect(top + y - margin, mosaic.height);
    for (int x = 0; x < side; x++) {
      const float light = std::max(0.f, mosaic.at(reflect(left + x - margin, mosaic.width), row) + pedestal);
      cfa[y * side + x] = light;
      tile.rgb[colourAt(x, y)][y * side + x] = light;
    }
  }

  inside(1, [&](int i) {
    tile.low[i] = cfa[i] + 0.5f * (cfa[i - 1] + cfa[i + 1] + cfa[i - down] + cfa[i + down]) +
                  0.25f * (cfa[i - downRight] + cfa[i + downRight] + cfa[i - downLeft] + cfa[i + downLeft]);
  });
  chooseDirections(tile, 4, down, 1);

  const auto eachOf = [&](int border, bool greens, auto work) {
    for (int y = border; y < side - border; y++) {
      const int start = border + ((colourAt(border, y) == 1) != greens);
      for (int x = start; x < side - border; x += 2) work(y * side + x, colourAt(x, y));
    }
  };

  eachOf(5, false, [&](int i, int) {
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
    green[i] = std::max(0.f, mix(decide(tile.choice, i, downRight, downLeft), h, v));
  });

  const auto distance = [&](const float* colour, int i) { return colour[i] - green[i]; };
  float* const straight = tile.low;
  std::copy(tile.choice, tile.choice + area, straight);
  chooseDirections(tile, 4, downRight, downLeft);
  eachOf(7, false, [&](int i, int own) {
    float* const colour = tile.rgb[2 - own];
    const auto restless = [&](int step) {
      return tiny + std::abs(colour[i + step] - colour[i - step]) + std::abs(colour[i + step] - colour[i + 3 * step]) +
             std::abs(green[i] - green[i + 2 * step]);
    };
    const auto along = [&](int step) {
      return between(distance(colour, i - step), restless(-step), distance(colour, i + step), restless(step));
    };
    const float share = decide(tile.choice, i, downRight, downLeft);
    colour[i] = green[i] + mix(share, along(downLeft), along(downRight));
  });

  eachOf(10, true, [&](int i, int) {
    const float share = decide(straight, i, downRight, downLeft);
    for (float* const colour : {tile.rgb[0], tile.rgb[2]}) {
      const auto restless = [&](int step) {
        return tiny + std::abs(green[i] - green[i + 2 * step]) + std::abs(colour[i + step] - colour[i - step]) +
               std::abs(colour[i + step] - colour[i + 3 * step]);
      };
      const auto along = [&](int step) {
        return between(distance(colour, i - step), restless(-step), distance(colour, i + step), restless(step));
      };
      colour[i] = green[i] + mix(share, along(1), along(down));
    }
  });

  // Fine detail between the samples of a colour leaves specks of it, which the distances around them don't have.
  float* const redDistance = tile.vertical;
  float* const blueDistance = tile.horizontal;
  inside(10, [&](int i) {
    redDistance[i] = distance(tile.rgb[0], i);
    blueDistance[i] = distance(tile.rgb[2], i);
  });
  for (int y = 0; y < std::min(inner, mosaic.height - top); y++) {
    float* const pixels = target.row(top + y) + 3 * left;
    const int from = (y + margin) * side + margin;
    for (int x = 0; x < std::min(inner, mosaic.width - left); x++) {
      const float light = green[from + x] - pedestal;
      pixels[3 * x] = light + median(redDistance + from + x);
      pixels[3 * x + 1] = light;
      pixels[3 * x + 2] = light + median(blueDistance + from + x);
    }
  }
}

}  // namespace pellux
