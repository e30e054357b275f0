#include <algorithm>
#include <cmath>

#include "light.h"
#include "srgb.h"

namespace pellux {

namespace {

/** The person mask at the centre of one pixel. */
float personAt(const StyleLook& look, int x, int y) {
  const AffineMap& map = look.toMask;
  const double u = map.a * (x + 0.5) + map.c * (y + 0.5) + map.e - 0.5;
  const double v = map.b * (x + 0.5) + map.d * (y + 0.5) + map.f - 0.5;
  const int left = int(std::floor(u)), top = int(std::floor(v));
  const float right = float(u - left), below = float(v - top);
  const auto at = [&](int column, int row) {
    return look.personMask[size_t(inside(row, look.maskHeight)) * look.maskWidth + inside(column, look.maskWidth)];
  };
  const float above = at(left, top) + (at(left + 1, top) - at(left, top)) * right;
  const float under = at(left, top + 1) + (at(left + 1, top + 1) - at(left, top + 1)) * right;
  return std::clamp(above + (under - above) * below, 0.f, 1.f);
}

}  // namespace

/**
 * Blends in a look: a table of colours, read between the four nearest of its nodes. Its nodes lie evenly among
 * encoded colours, as in the look's file; in linear light, hardly any would be left for the shadows.
 */
Operator styleLut(const GradeSetup& setup) {
  const StyleLook look = setup.look;
  if (!look.table || (look.strength == 0 && look.personStrength == 0)) return {};
  const int green = look.size, blue = look.size * look.size, across = 1 + green + blue;
  const float last = float(look.size - 1);
  const float* table = look.table;
  return {[=](Strip& strip) {
    float strength[Strip::capacity];
    for (int i = 0; i < strip.count; i++) {
      strength[i] = look.strength;
      if (look.personMask) {
        strength[i] += (look.personStrength - look.strength) * personAt(look, strip.x + i, strip.y);
      }
    }
#pragma GCC ivdep
    for (int i = 0; i < strip.count; i++) {
      const float r = srgbFromLinear(strip.r[i]) * last, g = srgbFromLinear(strip.g[i]) * last,
                  b = srgbFromLinear(strip.b[i]) * last;
      const int nodeR = int(smaller(r, last - 1)), nodeG = int(smaller(g, last - 1)), nodeB = int(smaller(b, last - 1));
      const float restR = r - float(nodeR), restG = g - float(nodeG), restB = b - float(nodeB);

      // From the cell's first node to its last, along the channel that is furthest on first.
      const float most = larger(restR, larger(restG, restB)), least = smaller(restR, smaller(restG, restB));
      const float middle = restR + restG + restB - most - least;
      const int first = restR == most ? 1 : restG == most ? green : blue;
      const int final = restB == least ? blue : restG == least ? green : 1;
      const int node0 = 3 * (nodeR + nodeG * green + nodeB * blue), node1 = node0 + 3 * first;
      const int node3 = node0 + 3 * across, node2 = node3 - 3 * final;
      const float share0 = 1 - most, share1 = most - middle, share2 = middle - least;
      const auto styled = [&](int channel) {
        return linearFromSrgb(share0 * table[node0 + channel] + share1 * table[node1 + channel] +
                              share2 * table[node2 + channel] + least * table[node3 + channel]);
      };
      strip.r[i] += strength[i] * (styled(0) - strip.r[i]);
      strip.g[i] += strength[i] * (styled(1) - strip.g[i]);
      strip.b[i] += strength[i] * (styled(2) - strip.b[i]);
    }
  }};
}

}  // namespace pellux
