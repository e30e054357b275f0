#include "fast_math.h"
#include "light.h"

namespace pellux {

namespace {

/** What the corners lose and gain at the slider's ends. */
constexpr float darkStops = 5.6f, brightStops = 2;

}  // namespace

/** Darker or lighter towards the corners of the frame on show, wherever in it the buffer lies. */
Operator vignette(const GradeSetup& setup) {
  const float value = std::clamp(setup.params.vignette, -1.f, 1.f);
  if (value == 0) return {};
  const Placement place = setup.placement;
  const float stops = value * (value < 0 ? darkStops : brightStops);
  return {[=](Strip& strip) {
    const AffineMap& map = place.toFrame;
    const double x = strip.x + 0.5, y = strip.y + 0.5;
    // From the centre, 1 at the sides of the frame.
    const float u = float(2 * (map.a * x + map.c * y + map.e) / place.frameWidth - 1);
    const float v = float(2 * (map.b * x + map.d * y + map.f) / place.frameHeight - 1);
    const float stepU = float(2 * map.a / place.frameWidth), stepV = float(2 * map.b / place.frameHeight);
    relight(strip, [=](int i) {
      const float across = u + stepU * float(i), down = v + stepV * float(i);
      const float corner = 0.5f * (across * across + down * down);
      return fastExp2(stops * corner * corner);
    });
  }};
}

}  // namespace pellux
