#pragma once

namespace pellux {

/** A style look as the caller holds it: nothing of it is copied, so it must outlive the grade. */
struct StyleLook {
  /** `size`³ encoded colours, the red index running fastest; null for no look. */
  const float* table = nullptr;
  int size = 0;
  /** 0..1: how much of it shows. */
  float strength = 0;
  /** The same where there are people, by a mask over the whole buffer; null for none. */
  float personStrength = 0;
  const float* personMask = nullptr;
  int maskWidth = 0, maskHeight = 0;
};

}  // namespace pellux
