#include <algorithm>
#include <array>
#include <vector>

#include "light.h"
#include "srgb.h"

namespace pellux {

namespace {

/** The colours of a look, each with a fourth number that makes it quick to read. */
std::vector<Four> nodesOf(const StyleLook& look) {
  std::vector<Four> nodes(size_t(look.size) * look.size * look.size);
  const float* from = look.table;
  for (Four& node : nodes) {
    node = Four{from[0], from[1], from[2], 0};
    from += 3;
  }
  return nodes;
}

/** Some encoded colours in the look, each from the four nearest of its nodes. */
struct StyledColours {
  std::array<float, tablePiece> r, g, b;

  StyledColours(const std::vector<Four>& nodes, int size, const float* red, const float* green, const float* blue,
                int count) {
    const int nextG = size, nextB = size * size, nextAll = 1 + nextG + nextB;
    const float last = float(size - 1);
    alignas(64) int32_t places[4][tablePiece];
    alignas(64) float shares[4][tablePiece];
#pragma GCC ivdep
    for (int i = 0; i < count; i++) {
      const float r = srgbFromLinear(red[i]) * last, g = srgbFromLinear(green[i]) * last,
                  b = srgbFromLinear(blue[i]) * last;
      const int nodeR = int(smaller(r, last - 1)), nodeG = int(smaller(g, last - 1)), nodeB = int(smaller(b, last - 1));
      const float restR = r - float(nodeR), restG = g - float(nodeG), restB = b - float(nodeB);

      // From the cell's first node to its last, along the channel that is furthest on first.
      const float most = larger(restR, larger(restG, restB)), least = smaller(restR, smaller(restG, restB));
      const float middle = restR + restG + restB - most - least;
      const int first = restR == most ? 1 : restG == most ? nextG : nextB;
      const int final = restB == least ? nextB : restG == least ? nextG : 1;
      const int start = nodeR + nodeG * nextG + nodeB * nextB;
      places[0][i] = start;
      places[1][i] = start + first;
      places[2][i] = start + nextAll - final;
      places[3][i] = start + nextAll;
      shares[0][i] = 1 - most;
      shares[1][i] = most - middle;
      shares[2][i] = middle - least;
      shares[3][i] = least;
    }
    alignas(64) std::array<Four, tablePiece> colours;
    for (int i = 0; i < count; i++) {
      const auto part = [&](int node) { return shares[node][i] * nodes[places[node][i]]; };
      colours[i] = part(0) + part(1) + part(2) + part(3);
    }
    for (int i = 0; i < count; i++) {
      r[i] = colours[i][0];
      g[i] = colours[i][1];
      b[i] = colours[i][2];
    }
  }
};

}  // namespace

/**
 * Blends in a look: a table of colours, read between the four nearest of its nodes. Its nodes lie evenly among
 * encoded colours, as in the look's file; in linear light, hardly any would be left for the shadows.
 */
Operator styleLut(const GradeSetup& setup) {
  const StyleLook look = setup.look;
  if (!look.table || (look.strength == 0 && look.personStrength == 0)) return {};
  std::vector<Four> nodes = nodesOf(look);
  const float grey = look.greyness;
  return {[=, nodes = std::move(nodes)](Strip& strip) {
    float strength[Strip::capacity];
    std::fill_n(strength, strip.count, look.strength);
    if (look.person) {
      float person[Strip::capacity];
      look.person.read(strip.x, strip.y, strip.count, person);
      for (int i = 0; i < strip.count; i++) {
        strength[i] += (look.personStrength - look.strength) * limited(person[i], 0, 1);
      }
    }
    for (int start = 0; start < strip.count; start += tablePiece) {
      const int count = std::min(tablePiece, strip.count - start);
      float *r = strip.r + start, *g = strip.g + start, *b = strip.b + start;
      const StyledColours styled(nodes, look.size, r, g, b, count);
#pragma GCC ivdep
      for (int i = 0; i < count; i++) {
        const float light = luminance(r[i], g[i], b[i]), share = strength[start + i];
        const float fromR = r[i] + grey * (light - r[i]), fromG = g[i] + grey * (light - g[i]),
                    fromB = b[i] + grey * (light - b[i]);
        r[i] = fromR + share * (linearFromSrgb(styled.r[i]) - fromR);
        g[i] = fromG + share * (linearFromSrgb(styled.g[i]) - fromG);
        b[i] = fromB + share * (linearFromSrgb(styled.b[i]) - fromB);
      }
    }
  }};
}

}  // namespace pellux
