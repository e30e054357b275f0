#pragma once
#include <cstdint>

#include "grid.h"
#include "photo_plane.h"
#include "thread_pool.h"

namespace pellux {

/** With garments in it. */
struct ClothPatch : CellArea {
  /** From the frame's pixels. */
  PhotoPlane cloth{};
  /** How wide the folds are, in cells: what is finer than the first or broader than the second stays. */
  float finest = 0, broadest = 0;
  /** One for each cell; 127 stands for one stop. */
  int8_t* cells = nullptr;
};

/** Finds by how much light has to change for the folds to go. The frame has `width` pixels a row, of three floats. */
Pass clothFoldsPass(const float* rgb, int width, const ClothPatch&);

}  // namespace pellux
