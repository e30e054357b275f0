#pragma once
#include "placement.h"
#include "strip.h"

namespace pellux {

/** One number for each cell. */
struct CellPlane {
  float* values = nullptr;
  int width = 0;
  float* row(int y) const { return values + size_t(y) * width; }
};

/**
 * Cells of a few pixels each, in which the surroundings of pixels are measured. They lie on the frame and not on the
 * buffer: a tile then has the same cells as the whole picture.
 */
struct CellGrid {
  static constexpr int largestCell = 4;
  /** Pixels along a cell's edge, and where the first cell begins before the buffer's own first pixel. */
  int cell, offsetX, offsetY, columns, rows;

  /** `scale` is 1 in a buffer in which the cells are as large as they get. */
  CellGrid(int width, int height, const Placement&, double scale);

  /** The pixels of a column or row of cells that lie in the buffer. */
  struct Span {
    int start, end;
  };
  Span down(int row, int height) const { return span(row, offsetY, height); }
  /** The mean in each cell of a row, from sums over so many rows of pixels. */
  void average(const float* sums, int width, int rowsSummed, float* means) const;

  /** Work on each row of cells by itself. */
  template <class Work>
  Pass pass(Work work) const {
    const int step = std::max(1, 16384 / columns / cell);
    return {(rows + step - 1) / step, [=, rows = rows](int block) {
              const int end = std::min(rows, (block + 1) * step);
              for (int row = block * step; row < end; row++) work(row);
            }};
  }

  /** The mean over `whole` cells to each side and `part` of the next. */
  struct Box {
    int whole;
    float part, share;
    explicit Box(double radius) : whole(int(radius)), part(float(radius - whole)), share(float(1 / (2 * radius + 1))) {}
  };
  /** Around each cell of a row, of the plane's values or of their squares. */
  void blur(const CellPlane&, int row, const Box&, float* into, bool squares = false) const;

 private:
  Span span(int place, int offset, int size) const {
    return {std::max(0, place * cell - offset), std::min(size, (place + 1) * cell - offset)};
  }
};

/** A strip of pixels among the cells, to read planes between the centres of these. */
class CellRow {
 public:
  CellRow(const CellGrid&, const Strip&);

  /** For each pixel of the strip. */
  void read(const CellPlane&, float* into) const;

 private:
  int cell_, columns_, count_;
  int upper_, lower_;
  float below_;
  /** The cell whose centre lies before the strip, and how many pixels lie between the two. */
  int first_, skipped_;
};

}  // namespace pellux
