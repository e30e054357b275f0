#pragma once
#include <cstdint>

#include "photo_plane.h"
#include "thread_pool.h"

namespace pellux {

/** A part of a frame with garments in it, seen in cells that hold at least a pixel each. */
struct ClothPatch {
  /** In the frame's pixels. */
  int x = 0, y = 0, width = 0, height = 0;
  int columns = 0, rows = 0;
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
