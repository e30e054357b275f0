#include <algorithm>

#include "light.h"
#include "srgb.h"

namespace pellux {

namespace {

/** The first colour of any other table ends the search. */
bool hasOnlyGreys(const StyleLook& look) {
  const float* const end = look.table + size_t(3) * look.size * look.size * look.size;
  for (const float* node = look.table; node < end; node += 3) {
    if (node[0] != node[1] || node[1] != node[2]) return false;
  }
  return true;
}

}  // namespace

/**
 * Blends in a look: a table of colours, read between the four nearest of its nodes. Its nodes lie evenly among
 * encoded colours, as in the look's file; in linear light, hardly any would be left for the shadows. Half a
 * black-and-white look would leave pale colours, and people in colour before a grey background: there the strengths
 * move the tones alone.
 */
Operator styleLut(const GradeSetup& setup) {
  const StyleLook look = setup.look;
  if (!look.table || (look.strength == 0 && look.personStrength == 0)) return {};
  const int green = look.size, blue = look.size * look.size, diagonal = 1 + green + blue;
  const float last = float(look.size - 1);
  const float* table = look.table;
  // As a number: a choice would keep the loop from its vectors.
  const float grey = hasOnlyGreys(look) ? 1 : 0;
  return {[=](Strip& strip) {
    float strength[Strip::capacity];
    std::fill_n(strength, strip.count, look.strength);
    if (look.person) {
      float person[Strip::capacity];
      look.person.read(strip.x, strip.y, strip.count, person);
      for (int i = 0; i < strip.count; i++) {
        strength[i] += (look.personStrength - look.strength) * limited(person[i], 0, 1);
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
      const int node3 = node0 + 3 * diagonal, node2 = node3 - 3 * final;
      const float share0 = 1 - most, share1 = most - middle, share2 = middle - least;
      const auto styled = [&](int channel) {
        return linearFromSrgb(share0 * table[node0 + channel] + share1 * table[node1 + channel] +
                              share2 * table[node2 + channel] + least * table[node3 + channel]);
      };
      const float light = luminance(strip.r[i], strip.g[i], strip.b[i]);
      const float fromR = strip.r[i] + grey * (light - strip.r[i]), fromG = strip.g[i] + grey * (light - strip.g[i]),
                  fromB = strip.b[i] + grey * (light - strip.b[i]);
      strip.r[i] = fromR + strength[i] * (styled(0) - fromR);
      strip.g[i] = fromG + strength[i] * (styled(1) - fromG);
      strip.b[i] = fromB + strength[i] * (styled(2) - fromB);
    }
  }};
}

}  // namespace pellux
