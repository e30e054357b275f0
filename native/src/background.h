#pragma once
#include <array>

#include "photo_plane.h"
#include "thread_pool.h"

namespace pellux {

enum class Blend { normal, multiply, softLight };

/**
 * What lies on either side of a matte's edge, as it looks in this frame. Mattes are coarser than hair and twigs: how much
 * a pixel on the edge belongs to either side, its own colour tells better.
 */
struct Border {
  std::array<PhotoPlane, 3> replaced{}, kept{};
  /** 0..1: how far these two colours are apart, for what each of them varies. */
  PhotoPlane clarity{};
  /** The matte, so coarse that what lies right beside the edge has some of either side. */
  PhotoPlane share{};
};

/** What happens behind people and in the sky; a part with the strength 0 is left out. Colours are sRGB-encoded. */
struct BackgroundEdit {
  /** 1 on people; for the next three. */
  PhotoPlane person;
  /** The same strand by strand; without it, the coarser plane serves. */
  PhotoPlane cutOut;

  /** Towards the background without anything in it, as it looks in this frame; of its details only the grain stays. */
  float cleanup = 0;
  std::array<PhotoPlane, 3> plain;

  /** By how many doublings of its encoded values each place is lifted to the light of the rest. */
  float evenLight = 0;
  PhotoPlane lift;

  float fill = 0;
  std::array<float, 3> colour{};
  Blend blend = Blend::normal;
  Border aroundPeople;
  /** People with the softest edge, which lies within them, and how much of that softness is wanted. */
  PhotoPlane softPerson;
  float feather = 0;

  float newSky = 0;
  /** 1 where there is sky. */
  PhotoPlane sky;
  Border aroundSky;
  std::array<float, 3> top{}, bottom{};
  /** How far down the photo a pixel's centre lies, from 0 to 1: its places across and down the buffer, and a start. */
  std::array<double, 3> down{};
};

/** Both buffers hold `width` × `height` pixels of three floats, sRGB-encoded, and must outlive the job. */
Pass backgroundPass(const float* rgb, float* changed, int width, int height, const BackgroundEdit&);

}  // namespace pellux
