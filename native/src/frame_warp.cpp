#include "frame_warp.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "cubic.h"

namespace pellux {

namespace {

/** Three colours and one value that nobody reads. */
using Colour = float __attribute__((vector_size(16)));

Colour colourAt(const float* pixel) {
  Colour colour;
  std::memcpy(&colour, pixel, sizeof colour);
  return colour;
}

Colour lower(Colour a, Colour b) { return a < b ? a : b; }
Colour higher(Colour a, Colour b) { return a > b ? a : b; }

/**
 * What a picture shows between its pixels, whose centres lie on whole numbers. A sharp edge gets no seam: nothing is
 * lighter or darker than the four pixels around the place.
 */
void sampleSharply(const float* rgb, int width, int height, double x, double y, float* into) {
  // Far beyond the edge, whole numbers would run over. In this order, what is no number becomes a place, too.
  x = std::min(std::max(-1., x), double(width));
  y = std::min(std::max(-1., y), double(height));
  const int left = int(std::floor(x)) - 1, top = int(std::floor(y)) - 1;
  float across[4], down[4];
  cubicShares(float(x - left - 1), across);
  cubicShares(float(y - top - 1), down);

  Colour pixels[4][4];
  // The vector of the picture's last pixel would end beyond its memory.
  if (left >= 0 && top >= 0 && left + 3 < width && top + 4 < height) {
    for (int row = 0; row < 4; row++) {
      const float* from = rgb + 3 * (size_t(top + row) * width + left);
      for (int column = 0; column < 4; column++) pixels[row][column] = colourAt(from + 3 * column);
    }
  } else {
    for (int row = 0; row < 4; row++) {
      const float* from = rgb + 3 * size_t(inside(top + row, height)) * width;
      for (int column = 0; column < 4; column++) {
        const float* pixel = from + 3 * inside(left + column, width);
        pixels[row][column] = Colour{pixel[0], pixel[1], pixel[2], 0};
      }
    }
  }
  Colour sum{};
  for (int row = 0; row < 4; row++) {
    const Colour* p = pixels[row];
    sum += down[row] * (across[0] * p[0] + across[1] * p[1] + across[2] * p[2] + across[3] * p[3]);
  }
  const Colour *upper = pixels[1] + 1, *under = pixels[2] + 1;
  const Colour least = lower(lower(upper[0], upper[1]), lower(under[0], under[1]));
  const Colour most = higher(higher(upper[0], upper[1]), higher(under[0], under[1]));
  const Colour colour = lower(higher(sum, least), most);
  std::memcpy(into, &colour, 3 * sizeof(float));
}

/** Narrows a row's columns to those for which `start + step * column` lies within 0 and `limit`. */
void narrow(int& from, int& to, double start, double step, double limit) {
  if (step == 0) {
    if (start < 0 || start > limit) to = from;
    return;
  }
  const double a = -start / step, b = (limit - start) / step;
  from = int(std::clamp(std::ceil(std::min(a, b)), double(from), double(to)));
  to = int(std::clamp(std::floor(std::max(a, b)) + 1, double(from), double(to)));
}

/** Adds what the grid says of each pixel of a row, each value to a row of its own. Answers which pixels it covers. */
void addValues(const WarpField& field, int y, float* const* rows, int& from, int& to) {
  const AffineMap& m = field.toGrid;
  const double startX = 0.5 * m.a + (y + 0.5) * m.c + m.e, startY = 0.5 * m.b + (y + 0.5) * m.d + m.f;
  narrow(from, to, startX, m.a, field.columns - 1);
  narrow(from, to, startY, m.b, field.rows - 1);
  const int channels = field.channels();
  for (int x = from; x < to; x++) {
    const float u = float(startX + m.a * x), v = float(startY + m.b * x);
    const int column = std::clamp(int(u), 0, field.columns - 2), row = std::clamp(int(v), 0, field.rows - 2);
    const float s = u - float(column), t = v - float(row);
    const float* upper = &field.values[channels * (size_t(row) * field.columns + column)];
    const float* under = upper + channels * field.columns;
    for (int i = 0; i < channels; i++) {
      const float above = upper[i] + (upper[i + channels] - upper[i]) * s;
      rows[i][x] += above + (under[i] + (under[i + channels] - under[i]) * s - above) * t;
    }
  }
}

/** Rows of values for one row of pixels, all 0 before and after each use. */
struct Rows {
  Rows(int count, int width) : values(size_t(count) * width) {
    for (int i = 0; i < count; i++) rows.push_back(&values[size_t(i) * width]);
  }
  void clear(int from, int to) {
    for (float* row : rows) std::fill(row + from, row + std::max(from, to), 0.f);
  }

  std::vector<float> values;
  std::vector<float*> rows;
};

void bendRow(const float* rgb, float* bent, int width, int height, int y, const std::vector<WarpField>& fields,
             Rows& offsets) {
  int first = width, last = 0;
  for (const WarpField& field : fields) {
    int from = 0, to = width;
    addValues(field, y, offsets.rows.data(), from, to);
    if (from < to) first = std::min(first, from), last = std::max(last, to);
  }
  const float *across = offsets.rows[0], *down = offsets.rows[1];
  for (int x = first; x < last; x++) {
    if (across[x] == 0 && down[x] == 0) continue;
    sampleSharply(rgb, width, height, x + double(across[x]), y + double(down[x]), bent + 3 * x);
  }
  offsets.clear(first, last);
}

/** How much a place belongs to its owners never weakens what shows there: it only says whose it is. */
void blendRow(const float* rgb, float* bent, int width, int height, int y, const std::vector<WarpField>& layers,
              Rows& own, Rows& sums) {
  float *red = sums.rows[0], *green = sums.rows[1], *blue = sums.rows[2], *owned = sums.rows[3],
        *support = sums.rows[4];
  int first = width, last = 0;
  for (const WarpField& layer : layers) {
    int from = 0, to = width;
    addValues(layer, y, own.rows.data(), from, to);
    for (int x = from; x < to; x++) {
      const float shows = own.rows[2][x], owns = own.rows[3][x];
      if (shows <= 0) continue;
      support[x] = larger(support[x], shows);
      if (owns <= 0) continue;
      float colour[3];
      sampleSharply(rgb, width, height, x + double(own.rows[0][x]), y + double(own.rows[1][x]), colour);
      red[x] += owns * colour[0];
      green[x] += owns * colour[1];
      blue[x] += owns * colour[2];
      owned[x] += owns;
    }
    own.clear(from, to);
    if (from < to) first = std::min(first, from), last = std::max(last, to);
  }
  for (int x = first; x < last; x++) {
    if (owned[x] <= 0) continue;
    const float mixed[3] = {red[x] / owned[x], green[x] / owned[x], blue[x] / owned[x]};
    for (int c = 0; c < 3; c++) bent[3 * x + c] += smaller(support[x], 1) * (mixed[c] - bent[3 * x + c]);
  }
  sums.clear(first, last);
}

}  // namespace

bool WarpField::reaches(int width, int height) const {
  // The middle of the buffer in the grid, and how far the buffer reaches from there.
  const double x = toGrid.a * width / 2 + toGrid.c * height / 2 + toGrid.e;
  const double y = toGrid.b * width / 2 + toGrid.d * height / 2 + toGrid.f;
  const double right = (std::abs(toGrid.a) * width + std::abs(toGrid.c) * height) / 2;
  const double down = (std::abs(toGrid.b) * width + std::abs(toGrid.d) * height) / 2;
  return x + right > 0 && x - right < columns - 1 && y + down > 0 && y - down < rows - 1;
}

Pass warpPass(const float* rgb, float* bent, int width, int height, std::vector<WarpField> fields) {
  const int rows = std::max(1, 16384 / width);
  const bool layered = !fields.empty() && fields.front().isLayer;
  return {(height + rows - 1) / rows, [=, fields = std::move(fields)](int block) {
            Rows values(layered ? 4 : 2, width), sums(layered ? 5 : 0, width);
            for (int y = block * rows; y < std::min(height, (block + 1) * rows); y++) {
              const size_t start = 3 * size_t(y) * width;
              std::copy_n(rgb + start, 3 * size_t(width), bent + start);
              if (layered) {
                blendRow(rgb, bent + start, width, height, y, fields, values, sums);
              } else {
                bendRow(rgb, bent + start, width, height, y, fields, values);
              }
            }
          }};
}

}  // namespace pellux
