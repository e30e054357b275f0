#pragma once
#include <cstdint>
#include <vector>

#include "grid.h"
#include "photo_plane.h"
#include "thread_pool.h"

namespace pellux {

enum class FaceTool { shine, darkCircles, neck };

/** What a face tool looks at and fills. */
struct FacePatch : CellArea {
  /** Where there is skin to be changed; from the frame's pixels. */
  PhotoPlane skin{};
  /** The face's width in cells: all radii are shares of it. */
  float face = 1;
  /** What stays as it is: within `core` of a line, and softly up to `reach`. All places are in cells. */
  struct Mark {
    float x1, y1, x2, y2, core, reach;
  };
  std::vector<Mark> marks{};
  /** What lies below an eye. */
  struct Ellipse {
    float x, y, radiusX, radiusY, cosine, sine;
  };
  std::vector<Ellipse> eyes{};
  /** Three for each cell; 127 stands for `range` stops. For shine, all of them follow again: at full strength. */
  int8_t* cells = nullptr;
  float range = 1;
};

/** Finds what the tool changes in each patch. The frame has `width` pixels a row, of three floats. */
Pass faceLightPass(FaceTool, const float* rgb, int width, std::vector<FacePatch> patches);

}  // namespace pellux
