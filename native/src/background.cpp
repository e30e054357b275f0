#include "background.h"

#include <algorithm>
#include <cmath>

namespace pellux {

namespace {

constexpr int capacity = 512;

/** Pixels of one row, on their way through all that is done to them. */
struct Run {
  int x, y, count;
  alignas(64) float colour[3][capacity];
  /** How much of the background each pixel shows. */
  alignas(64) float behind[capacity];
};

/** How much of each pixel shows people. */
void readPeople(const BackgroundEdit& edit, int x, int y, int count, float* shares) {
  if (edit.cutOut) return edit.cutOut.read(x, y, count, shares);
  edit.person.read(x, y, count, shares);
  // Mattes of people are softer than their outline: beside it, much of the background would stay as it was.
#pragma GCC ivdep
  for (int i = 0; i < count; i++) shares[i] = smoothStep(0.2f, 0.8f, shares[i]);
}

/** Differences to the pixels around that are smaller are grain; larger ones are what should go. */
constexpr float grain = 0.014f;

void cleanUp(const BackgroundEdit& edit, const float* rgb, int width, int height, Run& run) {
  alignas(64) float plain[capacity];
  const auto row = [&](int step) { return rgb + 3 * size_t(inside(run.y + step, height)) * width; };
  const float *up2 = row(-2), *up1 = row(-1), *here = row(0), *down1 = row(1), *down2 = row(2);
  for (int c = 0; c < 3; c++) {
    edit.plain[c].read(run.x, run.y, run.count, plain);
    float* const colour = run.colour[c];
    const auto change = [&](int i, int left2, int left1, int right1, int right2) {
      const int x = 3 * (run.x + i) + c;
      const float around = up2[x] + down2[x] + here[x + left2] + here[x + right2] + up1[x + left1] + up1[x + right1] +
                           down1[x + left1] + down1[x + right1];
      const float difference = here[x] - around * 0.125f, share = difference / grain;
      const float kept = difference * fastExp2(larger(-1.4427f * share * share, -60));
      colour[i] += (plain[i] + kept - colour[i]) * edit.cleanup * run.behind[i];
    };
    const int start = std::clamp(2 - run.x, 0, run.count), end = std::clamp(width - 2 - run.x, start, run.count);
    const auto atEdge = [&](int i) {
      const auto step = [&](int by) { return 3 * (inside(run.x + i + by, width) - run.x - i); };
      change(i, step(-2), step(-1), step(1), step(2));
    };
    for (int i = 0; i < start; i++) atEdge(i);
#pragma GCC ivdep
    for (int i = start; i < end; i++) change(i, -6, -3, 3, 6);
    for (int i = end; i < run.count; i++) atEdge(i);
  }
}

void evenLight(const BackgroundEdit& edit, Run& run) {
  alignas(64) float lift[capacity];
  edit.lift.read(run.x, run.y, run.count, lift);
  float *r = run.colour[0], *g = run.colour[1], *b = run.colour[2];
#pragma GCC ivdep
  for (int i = 0; i < run.count; i++) {
    const float wanted = fastExp2(lift[i] * edit.evenLight * run.behind[i]);
    const float high = larger(r[i], larger(g[i], b[i]));
    // White stays white, and what comes near it bends over.
    const float factor = wanted / std::sqrt(1 + larger(wanted * wanted - 1, 0) * high * high);
    r[i] *= factor;
    g[i] *= factor;
    b[i] *= factor;
  }
}

/** How far a pixel's colour may tell otherwise than the matte of the sky, which is coarser than twigs. */
constexpr float trust = 0.4f;

/** Whatever is nearer to either end of a matte than this is as the matte says. */
constexpr float sure = 0.03f;

/**
 * Replaces the share of each pixel that the matte gives to the old picture. `wanted(c, i, under)` is what takes the place
 * of a channel's value `under` at pixel `i`.
 */
template <class Wanted>
void replace(const Border& border, Run& run, const float* matte, float strength, Wanted wanted) {
  // Right beside the edge, the matte may take for whole what still has some of the old sky in it: ends of hair, twigs.
  alignas(64) float mixed[capacity];
  if (border.share) border.share.read(run.x, run.y, run.count, mixed);
  else std::copy_n(matte, run.count, mixed);
  float doubt = 0, most = 0;
  for (int i = 0; i < run.count; i++) {
    mixed[i] = larger(matte[i], mixed[i]);
    doubt = larger(doubt, smaller(mixed[i], 1 - matte[i]));
    most = larger(most, mixed[i]);
  }
  if (most <= 0) return;
  if (doubt < sure || !border.clarity) {
    for (int c = 0; c < 3; c++) {
      float* const colour = run.colour[c];
#pragma GCC ivdep
      for (int i = 0; i < run.count; i++) {
        const float share = strength * matte[i];
        // Of what is replaced altogether, nothing at all may be left.
        colour[i] = wanted(c, i, colour[i]) * share + colour[i] * (1 - share);
      }
    }
    return;
  }

  // Of the mixture that each pixel shows, how much the replaced side has, and how certain that is.
  alignas(64) float share[capacity], clarity[capacity], replaced[3][capacity], kept[3][capacity];
  border.clarity.read(run.x, run.y, run.count, clarity);
  for (int c = 0; c < 3; c++) {
    border.replaced[c].read(run.x, run.y, run.count, replaced[c]);
    border.kept[c].read(run.x, run.y, run.count, kept[c]);
  }
#pragma GCC ivdep
  for (int i = 0; i < run.count; i++) {
    float along = 0, length = 1e-4f, away = 0;
    for (int c = 0; c < 3; c++) {
      const float way = replaced[c][i] - kept[c][i], from = run.colour[c][i] - kept[c][i];
      along += way * from;
      length += way * way;
      away += from * from;
    }
    const float place = along / length;
    // A colour that lies aside is no mixture of the two.
    const float aside = larger(away / length - place * place, 0);
    clarity[i] *= smoothStep(sure, 0.15f, smaller(mixed[i], 1 - matte[i])) / (1 + 4 * aside);
    share[i] = limited(limited(place, matte[i] - trust, mixed[i] + trust), 0, 1);
  }
  for (int c = 0; c < 3; c++) {
    float* const colour = run.colour[c];
    const float* const old = replaced[c];
#pragma GCC ivdep
    for (int i = 0; i < run.count; i++) {
      const float plain = strength * matte[i], under = colour[i];
      const float byMatte = wanted(c, i, under) * plain + under * (1 - plain);
      // What the old side has put into the pixel goes, and the same share of the new one comes. The rest lies between
      // the pixel's own colour and those beside the edge: a dark thing on a bright ground would else stay as it is.
      const float left = 1 - share[i], near = kept[c][i];
      const float rest = limited(under - share[i] * old[i], left * smaller(under, near), left * larger(under, near));
      const float whole = share[i] * wanted(c, i, old[i]) + rest;
      const float byColour = under + strength * (whole - under);
      colour[i] = byMatte + (byColour - byMatte) * clarity[i];
    }
  }
}

/** What a pixel shows of a person and of the room behind, apart. */
struct Parts {
  float person, behind;
};

/** From a pixel's own colour and those around on either side: what these leave open goes to where most of it belongs. */
inline Parts partsOf(float colour, float share, float person, float behind) {
  const float open = colour - share * person - (1 - share) * behind;
  const float rest = open / (share * share + (1 - share) * (1 - share));
  // A dark line behind bright hair would else make it brighter still.
  return {limited(person + share * rest, smaller(colour, person), larger(colour, person)),
          limited(behind + (1 - share) * rest, 0, 1)};
}

template <class Blended>
void fillBehind(const BackgroundEdit& edit, Run& run, const float* person, const float* left, Blended blended) {
  const Border& border = edit.aroundPeople;
  float doubt = 0;
  for (int i = 0; i < run.count; i++) {
    doubt = larger(doubt, larger(smaller(person[i], 1 - person[i]), person[i] - left[i]));
  }
  const bool isMixed = border.clarity && doubt > 0;
  alignas(64) float here[capacity], behind[capacity];
  for (int c = 0; c < 3; c++) {
    float* const colour = run.colour[c];
    const float wanted = edit.colour[c];
    if (isMixed) {
      border.kept[c].read(run.x, run.y, run.count, here);
      border.replaced[c].read(run.x, run.y, run.count, behind);
    } else {
      std::copy_n(colour, run.count, here);
      std::copy_n(colour, run.count, behind);
    }
#pragma GCC ivdep
    for (int i = 0; i < run.count; i++) {
      const Parts parts = partsOf(colour[i], person[i], here[i], behind[i]);
      const float filled = blended(wanted, parts.behind) * (1 - left[i]) + parts.person * left[i];
      // Of what is replaced altogether, nothing at all may be left.
      colour[i] = filled * edit.fill + colour[i] * (1 - edit.fill);
    }
  }
}

void fill(const BackgroundEdit& edit, Run& run) {
  // How much of each pixel is a person's, and how much of that is left once the edge is soft.
  alignas(64) float person[capacity], left[capacity], soft[capacity];
  readPeople(edit, run.x, run.y, run.count, person);
  std::copy_n(person, run.count, left);
  if (edit.feather > 0) {
    edit.softPerson.read(run.x, run.y, run.count, soft);
    // Less softness reaches less far into people as well: dark hair would turn grey before white.
    const float feather = edit.feather, steep = 1 / feather;
#pragma GCC ivdep
    for (int i = 0; i < run.count; i++) left[i] -= feather * larger(left[i] - smaller(soft[i] * steep, 1), 0);
  }
  float least = 1;
  for (int i = 0; i < run.count; i++) least = smaller(least, left[i]);
  if (least >= 1) return;
  const auto with = [&](auto blended) { fillBehind(edit, run, person, left, blended); };
  if (edit.blend == Blend::normal) with([](float over, float) { return over; });
  if (edit.blend == Blend::multiply) with([](float over, float under) { return under * over; });
  if (edit.blend == Blend::softLight) {
    with([](float over, float under) { return under * (under + 2 * over * (1 - under)); });
  }
}

void replaceSky(const BackgroundEdit& edit, Run& run) {
  alignas(64) float sky[capacity], height[capacity];
  edit.sky.read(run.x, run.y, run.count, sky);
  const auto& [across, down, origin] = edit.down;
  const float start = float(across * (run.x + 0.5) + down * (run.y + 0.5) + origin), step = float(across);
#pragma GCC ivdep
  for (int i = 0; i < run.count; i++) {
    sky[i] = limited(sky[i], 0, 1);
    height[i] = limited(start + float(i) * step, 0, 1);
  }
  const std::array<float, 3> top = edit.top, bottom = edit.bottom;
  replace(edit.aroundSky, run, sky, edit.newSky,
          [=, &height](int c, int i, float) { return top[c] + (bottom[c] - top[c]) * height[i]; });
}

}  // namespace

Pass backgroundPass(const float* rgb, float* changed, int width, int height, const BackgroundEdit& edit) {
  const int rows = std::max(1, 16384 / width);
  return {(height + rows - 1) / rows, [=](int block) {
            Run run;
            for (int y = block * rows; y < std::min(height, (block + 1) * rows); y++) {
              for (int x = 0; x < width; x += capacity) {
                run.x = x;
                run.y = y;
                run.count = std::min(capacity, width - x);
                const float* const from = rgb + 3 * (size_t(y) * width + x);
                float* const to = changed + 3 * (size_t(y) * width + x);
#pragma GCC ivdep
                for (int i = 0; i < run.count; i++) {
                  for (int c = 0; c < 3; c++) run.colour[c][i] = from[3 * i + c];
                }
                if (edit.cleanup > 0 || edit.evenLight > 0) {
                  readPeople(edit, x, y, run.count, run.behind);
#pragma GCC ivdep
                  for (int i = 0; i < run.count; i++) run.behind[i] = 1 - run.behind[i];
                }
                if (edit.cleanup > 0) cleanUp(edit, rgb, width, height, run);
                if (edit.evenLight > 0) evenLight(edit, run);
                if (edit.fill > 0) fill(edit, run);
                if (edit.newSky > 0) replaceSky(edit, run);
#pragma GCC ivdep
                for (int i = 0; i < run.count; i++) {
                  for (int c = 0; c < 3; c++) to[3 * i + c] = run.colour[c][i];
                }
              }
            }
          }};
}

}  // namespace pellux
