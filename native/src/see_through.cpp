#include "see_through.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>

#include "grid.h"

namespace pellux {

namespace {

/** Colours around are gathered on a grid with this long edge. */
constexpr int gridEdge = 160;
/** How far they are looked for, in its cells, and where there are none: from there they count so much. */
constexpr float reach = 10, farReach = 40, farWeight = 0.002f;
/** Each round goes on from what the last one has found. */
constexpr int rounds = 3;

/** From which share of sky on a pixel is an example of it, and up to which one of what is before it. */
constexpr float isSky = 0.95f, isNoSky = 0.1f;
/** Between leaves, what is as near to the sky's colour is no example of them, as a share of its light. */
constexpr float alike = 0.15f;
constexpr float bright = 0.9f;
/** The light of a sky by day, and of one as black as the shadows before it. */
constexpr float day = 0.55f, night = 0.1f;
/** Deviation of colours that is no more than noise. */
constexpr float noise = 0.03f;

/** Where a mixture of both colours counts as nothing but the one, and nothing but the other. */
constexpr float none = 0.12f, all = 0.8f;

using Colour = std::array<float, 3>;

float squareOf(const Colour& colour) { return colour[0] * colour[0] + colour[1] * colour[1] + colour[2] * colour[2]; }

struct Work {
  const float* rgb;
  float* seen;
  int width, height;
  PhotoPlane sky;
  BeforeSky before;

  int cell = std::max(1, int(std::lround(float(std::max(width, height)) / gridEdge)));
  int columns = (width + cell - 1) / cell, rows = (height + cell - 1) / cell;
  /**
   * For each cell: how much of it is sky, with its colours; the same of the rest, and products of two of its colours;
   * how much of the rest looks like the sky.
   */
  enum Sum { skies, skyColour, others = 4, otherColour, products = 8, likeSky = 14, sums };
  std::vector<Grid> inCells = std::vector<Grid>(sums, Grid(columns, rows)), around = inCells;
  /**
   * For each cell: how clearly its pixels can be told apart, whether it shows leaves, or flying hair, whether it lies
   * right beside the sky; the mix of red, green and blue that is 1 in the sky around and 0 in the rest; both colours.
   */
  enum Mix { clarity, loose, flying, beside, mix, start = 7, pureSky, pureOther = 11, mixes = 14 };
  Grid strands = Grid(columns, rows);
  std::vector<Grid> mixtures = std::vector<Grid>(mixes, Grid(columns, rows));
  /** From which share of sky on a pixel is taken for it where it shows no other, and where it surely is. */
  float least = 0, sure = 0;

  void begin(int row) {
    const int end = std::min(height, (row + 1) * cell);
    for (int y = row * cell; y < end; y++) sky.read(0, y, width, seen + size_t(y) * width);
    const auto shrink = [&](PhotoPlane plane, Grid& into) {
      plane.toCells.a *= cell;
      plane.toCells.d *= cell;
      if (plane) plane.read(0, row, columns, into.row(row));
    };
    shrink(before.loose, mixtures[loose]);
    shrink(before.strands, strands);
    gather(row, true);
  }

  void gather(int row, bool onlySky) {
    const float share = 1 / float(cell * cell);
    for (int column = 0; column < columns; column++) {
      const size_t place = size_t(row) * columns + column;
      const Colour pure = {mixtures[pureSky].values[place], mixtures[pureSky + 1].values[place],
                           mixtures[pureSky + 2].values[place]};
      const float same = alike * alike * squareOf(pure);
      const bool isLoose = mixtures[loose].values[place] > 0.5f || mixtures[flying].values[place] > 0.5f;
      const bool isDay = squareOf(pure) > day * day;
      float found[sums] = {};
      for (int y = row * cell; y < std::min(height, (row + 1) * cell); y++) {
        for (int x = column * cell; x < std::min(width, (column + 1) * cell); x++) {
          const float value = seen[size_t(y) * width + x];
          const float* const pixel = rgb + 3 * (size_t(y) * width + x);
          const float r = pixel[0], g = pixel[1], b = pixel[2];
          if (value > isSky) {
            const float add[] = {1, r, g, b};
            for (int i = 0; i < 4; i++) found[skies + i] += add[i];
          } else if (!onlySky && value < isNoSky) {
            const bool isLike = squareOf({r - pure[0], g - pure[1], b - pure[2]}) < same;
            // By day, no leaf is as bright as the sky behind it: that is a cloud.
            const bool isCloud = isDay && r > bright * pure[0] && g > bright * pure[1] && b > bright * pure[2];
            if (isLoose && (isLike || isCloud)) continue;
            found[likeSky] += isLike;
            const float add[] = {1, r, g, b, r * r, r * g, r * b, g * g, g * b, b * b};
            for (int i = 0; i < 10; i++) found[others + i] += add[i];
          }
        }
      }
      for (int i = 0; i < sums; i++) inCells[i].values[place] = found[i] * share;
    }
  }

  /** Where there is snow or water with the sky's colours, leaves may bear or mirror the same. */
  void compare() {
    double like = 0, rest = 0.05 * columns * rows;
    for (size_t place = 0; place < inCells[others].values.size(); place++) {
      if (mixtures[loose].values[place] > 0.1f) continue;
      like += inCells[likeSky].values[place];
      rest += inCells[others].values[place];
    }
    const float doubt = smoothStep(0.08f, 0.16f, float(like / rest));
    least = 0.35f + 0.35f * doubt;
    sure = 0.75f + 0.25f * doubt;
  }

  void lookAround(int index) {
    const Grid far = blurred(inCells[index], farReach);
    around[index] = blurred(inCells[index], reach);
    for (size_t i = 0; i < far.values.size(); i++) around[index].values[i] += farWeight * far.values[i];
  }

  void solve(int row) {
    for (int column = 0; column < columns; column++) {
      const size_t place = size_t(row) * columns + column;
      const auto mean = [&](int index, int count) { return around[index].values[place] / around[count].values[place]; };
      const auto put = [&](int index, float value) { mixtures[index].values[place] = value; };
      put(clarity, 0);
      // Strands fly before the sky. Elsewhere, a light on hair or a face may have its colour.
      const float nearSky = around[skies].values[place];
      put(flying, smoothStep(0.02f, 0.1f, strands.values[place]) * smoothStep(0.25f, 0.4f, nearSky));
      if (nearSky < 1e-5f) continue;
      const Colour there = {mean(skyColour, skies), mean(skyColour + 1, skies), mean(skyColour + 2, skies)};
      for (int c = 0; c < 3; c++) put(pureSky + c, there[c]);
      if (around[others].values[place] < 1e-5f) continue;
      const Colour here = {mean(otherColour, others), mean(otherColour + 1, others), mean(otherColour + 2, others)};
      const auto vary = [&](int index, float product) { return mean(products + index, others) - product; };
      const float flat = noise * noise, r = here[0], g = here[1], b = here[2];
      const float rr = vary(0, r * r) + flat, rg = vary(1, r * g), rb = vary(2, r * b);
      const float gg = vary(3, g * g) + flat, gb = vary(4, g * b), bb = vary(5, b * b) + flat;
      const float x = there[0] - r, y = there[1] - g, z = there[2] - b;
      // The way from one to the other, each colour the less the more it varies in leaves.
      const float A = gg * bb - gb * gb, B = rb * gb - rg * bb, C = rg * gb - rb * gg;
      const float D = rr * bb - rb * rb, E = rg * rb - rr * gb, F = rr * gg - rg * rg;
      const Colour way = {A * x + B * y + C * z, B * x + D * y + E * z, C * x + E * y + F * z};
      const float length = way[0] * x + way[1] * y + way[2] * z, size = rr * A + rg * B + rb * C;
      if (!(length > 0 && size > 0)) continue;
      // Little else is as blue as the sky, but much is white: there, more of it has to be near.
      const float blue = smoothStep(0.2f, 0.5f, 1 - there[0] / (there[2] + 1e-3f));
      // Mist has much of the sky's light, and snow before a white one nearly all.
      const float light = std::sqrt(squareOf(there)), contrast = std::sqrt(squareOf({x, y, z})) / (light + 1e-3f);
      put(clarity, smoothStep(night, 2 * night, light) * smoothStep(0.25f, 0.4f, contrast) *
                       smoothStep(1.5f, 2.5f, std::sqrt(length / size)) *
                       smoothStep(0.01f * (1 - blue), 0.04f - 0.035f * blue, nearSky));
      put(start, -(way[0] * r + way[1] * g + way[2] * b) / length);
      for (int c = 0; c < 3; c++) {
        put(mix + c, way[c] / length);
        put(pureOther + c, here[c]);
      }
    }
  }

  void look(int y) {
    constexpr int capacity = 512;
    alignas(64) float mixed[mixes][capacity], known[capacity], solid[capacity];
    const double toCells = 1.0 / cell;
    for (int x = 0; x < width; x += capacity) {
      const int count = std::min(capacity, width - x);
      const auto read = [&](int index) {
        const PhotoPlane plane{mixtures[index].values.data(), columns, rows, 1, {toCells, 0, 0, toCells, 0, 0}};
        plane.read(x, y, count, mixed[index]);
      };
      read(clarity);
      read(loose);
      read(flying);
      read(beside);
      sky.read(x, y, count, known);
      // Anything else only ends in the sky: there, the mask is in doubt.
      float most = 0;
      for (int i = 0; i < count; i++) {
        const float isEdge = smoothStep(0, 0.1f, mixed[beside][i]) * smoothStep(0.08f, 0.3f, known[i]);
        const float isLoose = larger(mixed[loose][i], mixed[flying][i]);
        mixed[clarity][i] *= larger(isLoose, isEdge);
        most = larger(most, smaller(mixed[clarity][i], 1 - known[i]));
      }
      if (most <= 0) continue;
      for (int index = mix; index < mixes; index++) read(index);
      if (before.solid) before.solid.read(x, y, count, solid);
      else std::fill_n(solid, count, 0.0f);
      const float* const pixels = rgb + 3 * (size_t(y) * width + x);
      float* const into = seen + size_t(y) * width + x;
#pragma GCC ivdep
      for (int i = 0; i < count; i++) {
        float value = mixed[start][i], along = 0, length = 1e-6f, away = 0;
        for (int c = 0; c < 3; c++) {
          const float colour = pixels[3 * i + c], from = colour - mixed[pureOther + c][i];
          const float way = mixed[pureSky + c][i] - mixed[pureOther + c][i];
          value += mixed[mix + c][i] * colour;
          along += way * from;
          length += way * way;
          away += from * from;
        }
        along /= length;
        // A colour that lies aside is no mixture of the two.
        const float aside = std::sqrt(larger(away / length - along * along, 0));
        float share = limited((value - none) / (all - none), 0, 1) * (1 - smoothStep(0.4f, 0.7f, aside));
        // Pale leaves have something of the sky's colour as well: only beside a gap are they half sky.
        const float whole = smoothStep(least, sure, share);
        share = whole + (share - whole) * smoothStep(0, 0.1f, mixed[beside][i]);
        into[i] = known[i] + larger(share - known[i], 0) * mixed[clarity][i] * (1 - solid[i]);
      }
    }
  }
};

}  // namespace

std::vector<Pass> seeThroughPasses(const float* rgb, float* seen, int width, int height, const PhotoPlane& sky,
                                   const BeforeSky& before) {
  const auto work = std::make_shared<Work>(Work{rgb, seen, width, height, sky, before});
  const auto lookAround = [work](int index) { work->lookAround(index); };
  const Pass solve{work->rows, [work](int row) { work->solve(row); }};
  // At first, only the sky's own colours count.
  std::vector<Pass> passes = {
      {work->rows, [work](int row) { work->begin(row); }}, {Work::others, lookAround}, solve};
  for (int round = 0; round < rounds; round++) {
    passes.push_back({work->rows, [work](int row) { work->gather(row, false); }});
    if (round == 0) passes.push_back({1, [work](int) { work->compare(); }});
    passes.push_back({Work::likeSky, lookAround});
    passes.push_back({1, [work](int) { work->mixtures[Work::beside] = blurred(work->inCells[Work::skies], 1); }});
    passes.push_back(solve);
    passes.push_back({height, [work](int y) { work->look(y); }});
  }
  return passes;
}

}  // namespace pellux
