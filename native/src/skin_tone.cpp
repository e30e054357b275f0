#include "skin_tone.h"

#include <cmath>

#include "oklab.h"
#include "strip.h"

namespace pellux {

namespace {

/** Stops that the lightest slider lifts skin by, and how much of its yellow fair skin then loses. */
constexpr float lift = 0.7f, lessYellow = 0.3f;
/** Towards red. */
constexpr float blush = 0.022f;

}  // namespace

Pass skinTonePass(const float* rgb, float* toned, int width, int height, const SkinTone& tone) {
  const float both = 1.5f * std::pow(tone.whiten, 4.f) * tone.rosy, spared = both / (1 + both);
  return changePixels(rgb, toned, width, height, [tone, spared](Strip& strip, auto load) {
    float skin[Strip::capacity], most = 0;
    tone.skin.read(strip.x, strip.y, strip.count, skin);
    for (int i = 0; i < strip.count; i++) most = larger(most, skin[i]);
    if (most <= 0) return false;
    load();
#pragma GCC ivdep
    for (int i = 0; i < strip.count; i++) {
      float r = strip.r[i], g = strip.g[i], b = strip.b[i];
      // White stays white, and what comes near it bends over.
      const float wanted = fastExp2(lift * tone.whiten * skin[i]), high = larger(r, larger(g, b));
      const float gain = wanted / std::sqrt(1 + (wanted * wanted - 1) * high * high);
      OkLab colour = okLabFromLinear(r * gain, g * gain, b * gain);
      // Dark skin without its yellow turns ashen, and a red face needs no more red.
      const float fair = smoothStep(0.5f, 0.85f, colour.lightness);
      const float less = lessYellow * fair * tone.whiten * skin[i], yellow = larger(colour.b, 0);
      // Without its yellow alone, ruddy skin turns pink.
      const float ruddy = limited(colour.a - 0.35f * yellow, 0, 0.85f * yellow);
      colour.b -= less * yellow;
      colour.a -= less * 1.4f * ruddy;
      // White hair, a collar and a picture without colour take none on.
      const float chroma = std::sqrt(colour.a * colour.a + colour.b * colour.b);
      const float takes = smoothStep(0.008f, 0.035f, chroma) * (1 - smoothStep(0.05f, 0.13f, colour.a));
      // With as much red, lightened skin turns salmon, unless it is fair.
      const float brown = 1 - smoothStep(0.78f, 0.88f, colour.lightness);
      colour.a += blush * colour.lightness * takes * tone.rosy * skin[i] * (1 - spared * brown);
      linearFromOkLab(colour, r, g, b);
      strip.r[i] = skin[i] > 0 ? r : strip.r[i];
      strip.g[i] = skin[i] > 0 ? g : strip.g[i];
      strip.b[i] = skin[i] > 0 ? b : strip.b[i];
    }
    return true;
  });
}

}  // namespace pellux
