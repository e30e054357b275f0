#include "large_forms.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "light.h"
#include "scratch.h"
#include "shrink.h"

namespace pellux {

namespace {

/**
 * How far the mean around a cell looks, which is taken twice: the nearest then count most. With 400 cells along the
 * photo's long edge, a little more than one in a hundred.
 */
constexpr int reach = 4;

/** Differences of luma that are larger than the root of this belong to an edge, and smaller ones to a surface. */
constexpr float edge = 0.006f;

/** So many rows or columns of cells are worked on at a time. */
constexpr int band = 8, stripe = 32;

/**
 * Sums over the neighbours of each of `count` places, twice. A place is a row of `size` numbers. Before the first and
 * behind the last lie `reach` empty ones, which `other` has as well.
 */
template <int size>
void sumTwice(float* places, float* other, int count) {
  for (int turn = 0; turn < 2; turn++, std::swap(places, other)) {
#pragma GCC ivdep
    for (int i = 0; i < count * size; i++) {
      float sum = 0;
      for (int step = -reach; step <= reach; step++) sum += places[i + step * size];
      other[i] = sum;
    }
  }
}

/** Numbers with emptiness around them. */
template <int size>
struct Places {
  explicit Places(int count) : values(size_t(size) * (count + 2 * reach)) {}
  float* data() { return values.data() + size * reach; }
  std::vector<float> values;
};

/** How much each of `count` cells in a row has around it: at the picture's edge there is less. */
std::vector<float> sharesAlong(int count) {
  Places<1> sums(count), other(count);
  std::fill_n(sums.data(), count, 1.f);
  sumTwice<1>(sums.data(), other.data(), count);
  std::vector<float> shares(sums.data(), sums.data() + count);
  for (float& share : shares) share = 1 / share;
  return shares;
}

/** What the blocks of one job share. Columns of cells wait for all rows, and then rows for all columns. */
struct Work {
  AnyPicture picture;
  int width, height;
  float* forms;
  int columns, rows;
  std::vector<Span> across = spansOf(width, columns), down = spansOf(height, rows);
  std::vector<float> acrossShares = sharesAlong(columns), downShares = sharesAlong(rows);
  /** Two planes: first sums of luma and of its square, then of slope and level. */
  Scratch memory{size_t(2) * columns * rows};

  float* row(int plane, int y) const { return memory.data() + (size_t(plane) * rows + y) * columns; }

  void measureRows(int first, int end) const {
    std::vector<float> line(width);
    Places<1> lumas(columns), squares(columns), other(columns);
    for (int y = first; y < end; y++) {
      std::fill(line.begin(), line.end(), 0.f);
      down[y].each([&](int from, float share) {
        picture.read(0, from, width, [&](int start, const float* rgb, int count) {
          float* const into = &line[start];
#pragma GCC ivdep
          for (int i = 0; i < count; i++) into[i] += share * luminance(rgb[3 * i], rgb[3 * i + 1], rgb[3 * i + 2]);
        });
      });
      float *luma = lumas.data(), *square = squares.data();
      for (int x = 0; x < columns; x++) {
        float sum = 0;
        across[x].each([&](int from, float share) { sum += share * line[from]; });
        luma[x] = sum;
        square[x] = sum * sum;
      }
      sumTwice<1>(luma, other.data(), columns);
      sumTwice<1>(square, other.data(), columns);
      std::copy_n(luma, columns, row(0, y));
      std::copy_n(square, columns, row(1, y));
    }
  }

  void fitColumns(int first, int count) const {
    Places<stripe> lumas(rows), squares(rows), other(rows);
    float *luma = lumas.data(), *square = squares.data();
    for (int y = 0; y < rows; y++) {
      std::copy_n(row(0, y) + first, count, luma + stripe * y);
      std::copy_n(row(1, y) + first, count, square + stripe * y);
    }
    sumTwice<stripe>(luma, other.data(), rows);
    sumTwice<stripe>(square, other.data(), rows);
    for (int y = 0; y < rows; y++) {
      float *means = luma + stripe * y, *slopes = square + stripe * y;
#pragma GCC ivdep
      for (int x = 0; x < count; x++) {
        const float share = downShares[y] * acrossShares[first + x], mean = means[x] * share;
        const float variance = larger(0, slopes[x] * share - mean * mean), slope = variance / (variance + edge);
        slopes[x] = slope;
        means[x] = mean * (1 - slope);
      }
    }
    sumTwice<stripe>(square, other.data(), rows);
    sumTwice<stripe>(luma, other.data(), rows);
    for (int y = 0; y < rows; y++) {
      std::copy_n(square + stripe * y, count, row(0, y) + first);
      std::copy_n(luma + stripe * y, count, row(1, y) + first);
    }
  }

  void smoothRows(int first, int end) const {
    Places<1> slopes(columns), levels(columns), other(columns);
    float *slope = slopes.data(), *level = levels.data();
    for (int y = first; y < end; y++) {
      std::copy_n(row(0, y), columns, slope);
      std::copy_n(row(1, y), columns, level);
      sumTwice<1>(slope, other.data(), columns);
      sumTwice<1>(level, other.data(), columns);
      float* const into = forms + size_t(2) * y * columns;
#pragma GCC ivdep
      for (int x = 0; x < columns; x++) {
        const float share = downShares[y] * acrossShares[x];
        into[2 * x] = slope[x] * share;
        into[2 * x + 1] = level[x] * share;
      }
    }
  }
};

}  // namespace

std::vector<Pass> largeFormsPasses(const AnyPicture& picture, int width, int height, float* forms, int columns,
                                   int rows) {
  const std::shared_ptr<const Work> work(new Work{picture, width, height, forms, columns, rows});
  const int bands = (rows + band - 1) / band, stripes = (columns + stripe - 1) / stripe;
  const auto rowsOf = [=](auto run) {
    return [=](int block) { (*work.*run)(block * band, std::min(rows, (block + 1) * band)); };
  };
  return {{bands, rowsOf(&Work::measureRows)},
          {stripes,
           [=](int block) { work->fitColumns(block * stripe, std::min(stripe, columns - block * stripe)); }},
          {bands, rowsOf(&Work::smoothRows)}};
}

SoughtForms seekLargeForms(const AnyPicture& picture, int width, int height, int columns, int rows) {
  const auto memory = std::make_shared<Scratch>(size_t(2) * columns * rows);
  const AffineMap toCells{double(columns) / width, 0, 0, double(rows) / height, 0, 0};
  const float* const values = memory->data();
  const LargeForms forms{{values, columns, rows, 2, toCells}, {values + 1, columns, rows, 2, toCells}};
  std::vector<Pass> passes = largeFormsPasses(picture, width, height, memory->data(), columns, rows);
  // The grade reads them to its end: the memory goes with the last of the job's passes.
  passes.back().run = [memory, run = std::move(passes.back().run)](int block) { run(block); };
  return {forms, std::move(passes)};
}

}  // namespace pellux
