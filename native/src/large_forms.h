#pragma once
#include "photo_plane.h"
#include "picture.h"
#include "thread_pool.h"

namespace pellux {

/**
 * How light the large forms of a photo are around each pixel: the line through its own luma that comes closest to
 * what lies there, so that the forms keep their edges.
 */
struct LargeForms {
  PhotoPlane slope, level;

  explicit operator bool() const { return bool(slope); }
};

/** Looks at a picture in so many cells: `forms` gets slope and level for each of them, row by row. */
std::vector<Pass> largeFormsPasses(const AnyPicture&, int width, int height, float* forms, int columns, int rows);

/** Forms that are there once the passes have run, for who needs them in that very picture. */
struct SoughtForms {
  LargeForms forms;
  std::vector<Pass> passes;
};
SoughtForms seekLargeForms(const AnyPicture&, int width, int height, int columns, int rows);

}  // namespace pellux
