#pragma once
#include "photo_plane.h"

namespace pellux {

/** A style look as the caller holds it: nothing of it is copied, so it must outlive the grade. */
struct StyleLook {
  /** `size`³ encoded colours, the red index running fastest; null for no look. */
  const float* table = nullptr;
  int size = 0;
  /** 0..1: how much of it shows. */
  float strength = 0;
  /** 0..1: how much colour is taken away before. */
  float greyness = 0;
  /** The same where there are people, if a mask tells. */
  float personStrength = 0;
  PhotoPlane person;
};

}  // namespace pellux
