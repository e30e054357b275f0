#include "strip.h"

#include "light.h"

namespace pellux {

void bringIntoRange(Strip& strip) {
#pragma GCC ivdep
  for (int i = 0; i < strip.count; i++) {
    const float r = strip.r[i], g = strip.g[i], b = strip.b[i];
    const float high = larger(r, larger(g, b)), low = smaller(r, smaller(g, b));
    const float grey = limited(luminance(r, g, b), 0, 1.f);
    const float above = high > 1 ? (1 - grey) / (high - grey) : 1;
    const float below = low < 0 ? grey / (grey - low) : 1;
    const float share = smaller(above, below);
    strip.r[i] = share < 1 ? grey + share * (r - grey) : r;
    strip.g[i] = share < 1 ? grey + share * (g - grey) : g;
    strip.b[i] = share < 1 ? grey + share * (b - grey) : b;
  }
}

}  // namespace pellux
