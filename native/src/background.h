#pragma once
#include <array>

#include "photo_plane.h"
#include "thread_pool.h"

namespace pellux {

enum class Blend { normal, multiply, softLight };

/** What happens behind people and in the sky; a part with the strength 0 is left out. Colours are sRGB-encoded. */
struct BackgroundEdit {
  /** 1 on people. */
  PhotoPlane person;

  /** Towards the background without anything in it, as it looks in this frame; of its details only the grain stays. */
  float cleanup = 0;
  std::array<PhotoPlane, 3> plain;

  /** By how many doublings of its encoded values each place is lifted to the light of the rest. */
  float evenLight = 0;
  PhotoPlane lift;

  float fill = 0;
  std::array<float, 3> colour{};
  Blend blend = Blend::normal;
  /** People, with an edge as soft as wanted. */
  PhotoPlane filledAround;

  float newSky = 0;
  /** 1 where there is sky. */
  PhotoPlane sky;
  std::array<float, 3> top{}, bottom{};
  /** How far down the photo a pixel's centre lies, from 0 to 1: its places across and down the buffer, and a start. */
  std::array<double, 3> down{};
};

/** How far the clean-up looks for grain. */
constexpr int grainReach = 2;

/** Both buffers hold `width` × `height` pixels of three floats, sRGB-encoded, and must outlive the job. */
Pass backgroundPass(const float* rgb, float* changed, int width, int height, const BackgroundEdit&);

}  // namespace pellux
