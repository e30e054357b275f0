#include <algorithm>
#include <cmath>

#include "light.h"

namespace pellux {

namespace {

/** The person mask, stretched over the buffer, at one pixel. */
float personAt(const StyleLook& look, int width, int height, int x, int y) {
  const float u = (float(x) + 0.5f) * float(look.maskWidth) / float(width) - 0.5f;
  const float v = (float(y) + 0.5f) * float(look.maskHeight) / float(height) - 0.5f;
  const int left = int(std::floor(u)), top = int(std::floor(v));
  const float right = u - float(left), below = v - float(top);
  const auto at = [&](int column, int row) {
    return look.personMask[size_t(inside(row, look.maskHeight)) * look.maskWidth + inside(column, look.maskWidth)];
  };
  const float above = at(left, top) + (at(left + 1, top) - at(left, top)) * right;
  const float under = at(left, top + 1) + (at(left + 1, top + 1) - at(left, top + 1)) * right;
  return std::clamp(above + (under - above) * below, 0.f, 1.f);
}

}  // namespace

/** Blends in a look: a table of colours, read between the four nearest of its nodes. */
Operator styleLut(const GradeSetup& setup) {
  const StyleLook look = setup.look;
  if (!look.table || (look.strength == 0 && look.personStrength == 0)) return {};
  const int width = setup.width, height = setup.height;
  return {[=](Strip& strip) {
    const int steps[] = {1, look.size, look.size * look.size};
    const float last = float(look.size - 1);
    for (int i = 0; i < strip.count; i++) {
      float* channels[] = {&strip.r[i], &strip.g[i], &strip.b[i]};
      float rest[3];
      int node = 0;
      for (int c = 0; c < 3; c++) {
        const float place = std::clamp(*channels[c], 0.f, 1.f) * last;
        const int whole = std::min(int(place), look.size - 2);
        rest[c] = place - float(whole);
        node += whole * steps[c];
      }
      // From the node, along the channel that is furthest on first.
      int first = 0, second = 1, third = 2;
      if (rest[first] < rest[second]) std::swap(first, second);
      if (rest[second] < rest[third]) std::swap(second, third);
      if (rest[first] < rest[second]) std::swap(first, second);
      const float* corners[4];
      corners[0] = look.table + 3 * size_t(node);
      corners[1] = corners[0] + 3 * steps[first];
      corners[2] = corners[1] + 3 * steps[second];
      corners[3] = corners[2] + 3 * steps[third];
      const float shares[] = {1 - rest[first], rest[first] - rest[second], rest[second] - rest[third], rest[third]};

      float strength = look.strength;
      if (look.personMask) {
        strength += (look.personStrength - strength) * personAt(look, width, height, strip.x + i, strip.y);
      }
      for (int c = 0; c < 3; c++) {
        float styled = 0;
        for (int corner = 0; corner < 4; corner++) styled += shares[corner] * corners[corner][c];
        *channels[c] += strength * (styled - *channels[c]);
      }
    }
  }};
}

}  // namespace pellux
