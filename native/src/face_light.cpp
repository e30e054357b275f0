#include "face_light.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "grid.h"
#include "light.h"
#include "srgb.h"

namespace pellux {

namespace {

using Colours = std::array<Grid, 3>;

/** What the tools work with: the patch in linear light, how far each cell may change, and how far it also is skin. */
struct Sight {
  Colours light;
  Grid place, weight;
};

Sight look(const FacePatch& patch, const float* rgb, int frameWidth) {
  const Grid empty(patch.columns, patch.rows);
  Sight sight{coloursIn(patch, rgb, frameWidth), empty, empty};
  for (Grid& channel : sight.light) {
    for (float& value : channel.values) value = linearFromSrgb(value);
  }

  PhotoPlane skin = patch.skin;
  skin.toCells = compose(patch.toFrame(), skin.toCells);
  for (int row = 0; row < patch.rows; row++) {
    float* const weight = sight.place.row(row);
    skin.read(0, row, patch.columns, weight);
    // Nothing ends abruptly at the patch's border.
    const float down = 2 * (float(row) + 0.5f) / float(patch.rows) - 1;
    for (int column = 0; column < patch.columns; column++) {
      const float across = 2 * (float(column) + 0.5f) / float(patch.columns) - 1;
      weight[column] *= 1 - smoothStep(0.55f, 1, across * across * across * across + down * down * down * down);
    }
    for (const FacePatch::Mark& mark : patch.marks) {
      const float x = mark.x2 - mark.x1, y = mark.y2 - mark.y1, length = larger(x * x + y * y, 1e-6f);
      const float v = float(row) + 0.5f - mark.y1;
      if (std::min(v, v - y) > mark.reach || std::max(v, v - y) < -mark.reach) continue;
      for (int column = 0; column < patch.columns; column++) {
        const float u = float(column) + 0.5f - mark.x1;
        const float along = limited((u * x + v * y) / length, 0, 1);
        const float awayX = u - along * x, awayY = v - along * y;
        weight[column] *= smoothStep(mark.core, mark.reach, std::sqrt(awayX * awayX + awayY * awayY));
      }
    }
  }
  return sight;
}

Grid luminanceOf(const Colours& light) {
  Grid result = light[0];
  for (size_t i = 0; i < result.values.size(); i++) {
    result.values[i] = luminance(light[0].values[i], light[1].values[i], light[2].values[i]);
  }
  return result;
}

/** Keeps black from being many stops below nearly black. */
constexpr float toe = 0.002f;
float stopsBetween(float from, float to) { return fastLog2((larger(to, 0) + toe) / (larger(from, 0) + toe)); }

void store(const FacePatch& patch, size_t cell, int channel, float stops) {
  patch.cells[3 * cell + channel] = int8_t(std::lround(limited(stops / patch.range, -1, 1) * 127));
}

/** The mask is coarse: hair, cloth and shadows that reach into it are much darker than the skin around them. */
void dropWhatIsNoSkin(Sight& sight, float face, float darkest) {
  const Grid luma = luminanceOf(sight.light), level = blurredWithin(luma, sight.place, 0.3f * face);
  for (size_t i = 0; i < luma.values.size(); i++) {
    const float isSkin = smoothStep(darkest, darkest + 0.8f, stopsBetween(level.values[i], luma.values[i]));
    sight.weight.values[i] = sight.place.values[i] * isSkin;
  }
}

/** In stops, as rough as the face is where it has a weight: what is white altogether shows hardly any pores. */
Grid poresLike(const Grid& luma, const Grid& weights) {
  const auto fineOf = [](const Grid& grid) {
    const Grid small = blurred(grid, 1.5f), wide = blurred(grid, 4);
    return each(grid, [&](size_t i) { return small.values[i] - wide.values[i]; });
  };
  const auto roughness = [&](const Grid& fine) {
    float sum = 0, all = 1e-6f;
    for (size_t i = 0; i < fine.values.size(); i++) {
      // Hairs and the edges of features are no pores.
      sum += weights.values[i] * smaller(std::abs(fine.values[i]), 0.1f);
      all += weights.values[i];
    }
    return sum / all;
  };
  const Grid skin = fineOf(each(luma, [&](size_t i) { return fastLog2(larger(luma.values[i], 0) + toe); }));
  uint32_t seed = 1;
  Grid pores = fineOf(each(luma, [&](size_t) {
    seed = seed * 1664525 + 1013904223;
    return float(seed >> 8) / float(1 << 24);
  }));
  // Some of them shine through.
  const float share = 0.6f * roughness(skin) / larger(roughness(pores), 1e-6f);
  for (float& value : pores.values) value *= share;
  return pores;
}

/** Skin is more red than blue, unlike white light and the shade of a ring. */
float warmth(const Colours& of, float luma, size_t i) {
  return (of[0].values[i] - of[2].values[i]) / larger(luma, toe);
}

/**
 * Shine is white light that the skin throws back as it came, on top of its own colour. Where it makes the skin lighter
 * than that around it, most of it goes, and the colour comes back. Pores keep their contrast.
 */
void findShine(const FacePatch& patch, const Sight& sight) {
  const auto lumaOf = [](const Colours& of, size_t i) {
    return luminance(of[0].values[i], of[1].values[i], of[2].values[i]);
  };
  const auto colourOf = [&](const Colours& of, size_t i) { return warmth(of, lumaOf(of, i), i); };

  /** Stops above the level that are the face's own shape. */
  constexpr float shape = 0.1f;
  const float wide = 0.27f * patch.face;
  const Grid luma = luminanceOf(sight.light), rough = blurredWithin(luma, sight.weight, wide);
  const Colours seen = blurredWithin(sight.light, sight.weight, 0.01f * patch.face);
  // A flash makes a whole forehead shine, which is no lighter than what lies around each place in it. It is whiter than
  // the face, unlike the side that a window lights.
  Grid dull = sight.weight;
  // What shines counts for the face at first, too.
  for (int look = 0; look < 2; look++) {
    const Colours face = blurredWithin(sight.light, dull, 0.6f * patch.face);
    for (size_t i = 0; i < dull.values.size(); i++) {
      const float own = colourOf(face, i);
      const float white = own > 0.1f ? smoothStep(0.12f, 0.25f, 1 - colourOf(seen, i) / own) : 0;
      const float broad = white * smoothStep(0, 0.3f, stopsBetween(lumaOf(face, i), lumaOf(seen, i)));
      const float small = smoothStep(0.15f, 0.5f, stopsBetween(rough.values[i], luma.values[i]));
      // Neither does the shade of a fringe tell how the skin below a shine looks: it would leave that grey.
      const float inLight = 0.05f + 0.95f * smoothStep(-1.5f, -0.8f, stopsBetween(lumaOf(face, i), lumaOf(seen, i)));
      dull.values[i] = sight.weight.values[i] * inLight * (1 - 0.98f * larger(small, broad));
    }
  }
  // Skin beside a shine tells best what lies under it, where there is enough of it: from afar comes other light.
  Colours level = blurredWithin(sight.light, dull, wide);
  for (const float radius : {0.12f * patch.face, 0.06f * patch.face}) {
    const Colours beside = blurredWithin(sight.light, dull, radius);
    const Grid isDull = blurredWithin(dull, sight.weight, radius);
    for (size_t i = 0; i < dull.values.size(); i++) {
      const float share = smoothStep(0.4f, 0.9f, isDull.values[i]);
      for (int c = 0; c < 3; c++) level[c].values[i] += (beside[c].values[i] - level[c].values[i]) * share;
    }
  }
  Grid less(patch.columns, patch.rows), left = less, lit = less;
  for (size_t i = 0; i < luma.values.size(); i++) {
    const float levelLuma = lumaOf(level, i), seenLuma = lumaOf(seen, i);
    // In a picture without colour, all that is light counts.
    const float own = colourOf(level, i);
    const float white = own > 0.1f ? 1 - colourOf(seen, i) / own : 1;
    // What is hardly whiter is mostly a face in the light, which would get flat.
    const float share = (0.6f + 0.3f * smoothStep(0.2f, 0.5f, white)) * smoothStep(0.04f, 0.25f, white);
    less.values[i] = larger(stopsBetween(levelLuma, seenLuma) - shape, 0) * share;
    left.values[i] = seenLuma * fastExp2(-less.values[i]);
    lit.values[i] = sight.weight.values[i] * (1.01f - smoothStep(0.25f, 0.4f, white));
  }
  // On a cheek in the light it leaves no dark spot either.
  left = blurredWithin(left, lit, 0.12f * patch.face);
  for (size_t i = 0; i < luma.values.size(); i++) {
    const float most = stopsBetween(left.values[i], lumaOf(seen, i)) - 0.6f * shape;
    less.values[i] = larger(smaller(less.values[i], most), 0);
  }
  less = blurredWithin(less, sight.weight, 0.03f * patch.face);
  const Grid pores = poresLike(luma, dull);
  // Darker without its colour, white would be grey.
  const Grid colour = each(less, [&](size_t i) { return 0.95f * smoothStep(0, 0.2f, less.values[i]); });
  // At full strength, the skin around a shine, which that makes paler but no lighter, would stay behind as a ring.
  const Grid colourAround = blurredWithin(colour, sight.weight, 0.08f * patch.face);
  // Light over a wide place gives a face its form, unless it is as strong as a flash.
  const Grid broad = blurredWithin(less, sight.weight, 0.15f * patch.face);
  float sum = 1e-6f, squares = 0;
  for (size_t i = 0; i < less.values.size(); i++) {
    const float part = sight.weight.values[i] * less.values[i];
    sum += part;
    squares += part * less.values[i];
  }
  const float formShare = 0.75f * (1 - smoothStep(0.6f, 0.8f, squares / sum));
  for (size_t i = 0; i < luma.values.size(); i++) {
    if (sight.weight.values[i] == 0) continue;
    const float above = stopsBetween(lumaOf(level, i), lumaOf(seen, i)), down = less.values[i];
    const float pore = pores.values[i] * smoothStep(0.75f, 0.95f, seen[1].values[i]);
    const float fullColour = larger(colourAround.values[i], 0.75f * smoothStep(0.1f, 0.4f, down));
    const float form = formShare * broad.values[i] * smoothStep(0.1f, 0.5f, broad.values[i]);
    const float full = sight.weight.values[i] * (1 - smaller(form / larger(down, 0.01f), 0.45f));
    for (int c = 0; c < 3; c++) {
      const float toLevel = stopsBetween(seen[c].values[i], level[c].values[i]) + above;
      store(patch, i, c, sight.weight.values[i] * (colour.values[i] * toLevel - down + pore));
      store(patch, luma.values.size() + i, c, full * (fullColour * toLevel - down + pore));
    }
  }
}

/** The skin under an eye comes closer to that around it, in light and in colour, and never gets darker. */
void findDarkCircles(const FacePatch& patch, const Sight& sight) {
  /** How much of the difference goes: without any, a face looks flat. */
  constexpr float most = 0.9f;
  Grid below(patch.columns, patch.rows), around = sight.weight;
  float eye = 1;
  for (const FacePatch::Ellipse& ellipse : patch.eyes) {
    eye = std::max(eye, ellipse.radiusX);
    for (int row = 0; row < patch.rows; row++) {
      for (int column = 0; column < patch.columns; column++) {
        const float x = float(column) + 0.5f - ellipse.x, y = float(row) + 0.5f - ellipse.y;
        const float u = (x * ellipse.cosine + y * ellipse.sine) / ellipse.radiusX;
        const float v = (y * ellipse.cosine - x * ellipse.sine) / ellipse.radiusY;
        const float away = std::sqrt(u * u + v * v);
        float& inside = below.row(row)[column];
        inside = larger(inside, 1 - smoothStep(0.75f, 1.15f, away));
        // The tone comes from the cheek, not from the lid.
        around.row(row)[column] *= smoothStep(1, 1.25f, away) * (away < 2.5f && v < 0 ? 0.05f : 1);
      }
    }
  }
  const Colours seen = blurredWithin(sight.light, sight.weight, 0.06f * eye);
  const auto seenLumaAt = [&](size_t i) {
    return luminance(seen[0].values[i], seen[1].values[i], seen[2].values[i]);
  };
  // What is lilac or grey beside a ring is a part of it, and the bright rim that a light from behind draws is no cheek.
  const Colours face = blurredWithin(sight.light, around, 2.5f * eye);
  const Grid faceLuma = luminanceOf(face);
  for (size_t i = 0; i < around.values.size(); i++) {
    const float own = warmth(face, faceLuma.values[i], i);
    if (own > 0.1f) around.values[i] *= 0.02f + smoothStep(0.4f, 0.8f, warmth(seen, seenLumaAt(i), i) / own);
  }
  const Grid cheek = luminanceOf(blurredWithin(sight.light, around, 0.9f * eye));
  // Neither the shadow beside the nose is cheek, nor the light on it.
  for (size_t i = 0; i < around.values.size(); i++) {
    const float above = stopsBetween(cheek.values[i], seenLumaAt(i));
    around.values[i] *= 0.02f + smoothStep(-0.5f, -0.1f, above) * (1 - smoothStep(0.2f, 0.5f, above));
  }
  const Colours tone = blurredWithin(sight.light, around, 0.7f * eye);
  const Grid toneLuma = luminanceOf(tone), seenLuma = luminanceOf(seen);
  Grid lighter = below;
  Colours colour{below, below, below};
  for (size_t i = 0; i < below.values.size(); i++) {
    const float lift = stopsBetween(seenLuma.values[i], toneLuma.values[i]);
    // What is much darker is a lash, the rim of glasses or hair.
    const float isSkin = 1 - smoothStep(1.3f, 2.2f, lift);
    lighter.values[i] = isSkin * larger(lift, 0);
    // A light shade without the cheek's colour is still a lilac spot.
    const float share = isSkin * smoothStep(0, 0.15f, lift);
    for (int c = 0; c < 3; c++) {
      colour[c].values[i] = share * (stopsBetween(seen[c].values[i], tone[c].values[i]) - lift);
    }
  }
  // A crease is as dark as a lash, and as thin: without the light that the skin beside it gets, it would stand out.
  const float thin = 0.12f * eye;
  lighter = blurredWithin(lighter, sight.weight, thin);
  for (Grid& channel : colour) channel = blurredWithin(channel, sight.weight, thin);
  const Grid isSkin = blurredWithin(sight.weight, sight.place, thin);
  const Grid near = blurredWithin(luminanceOf(sight.light), sight.place, 0.03f * eye);
  for (size_t i = 0; i < below.values.size(); i++) {
    const float share = most * below.values[i] * sight.place.values[i] * smoothStep(0.2f, 0.6f, isSkin.values[i]);
    // Light skin between lashes needs less than these: nothing gets lighter than the cheek.
    const float wanted = larger(stopsBetween(near.values[i], toneLuma.values[i]), 0);
    const float tint = share * smoothStep(0, 0.15f, wanted);
    const float lift = share * smaller(lighter.values[i], wanted);
    // Once one colour can get no lighter, the others would turn the skin yellow.
    float beyond = 0;
    for (int c = 0; c < 3; c++) {
      beyond = larger(beyond, fastLog2(larger(seen[c].values[i], toe) * 1.05f) + lift + tint * colour[c].values[i]);
    }
    for (int c = 0; c < 3; c++) {
      store(patch, i, c, larger(lift - beyond, 0) + tint * colour[c].values[i]);
    }
  }
}

/** Lines are narrower than the neck's own shape and wider than its pores; what is much darker is no line. */
void findNeckLines(const FacePatch& patch, const Sight& sight) {
  Grid stops = luminanceOf(sight.light);
  for (float& value : stops.values) value = fastLog2(larger(value, 0) + toe);
  const Grid fine = blurredWithin(stops, sight.weight, 0.012f * patch.face);
  const Grid shape = blurredWithin(stops, sight.weight, 0.11f * patch.face);
  for (size_t i = 0; i < stops.values.size(); i++) {
    const float change = shape.values[i] - fine.values[i], size = std::abs(change);
    const float share = sight.weight.values[i] * (change > 0 ? 0.9f : 0.6f) * (1 - smoothStep(0.35f, 0.9f, size));
    for (int c = 0; c < 3; c++) store(patch, i, c, share * change);
  }
}

}  // namespace

Pass faceLightPass(FaceTool tool, const float* rgb, int width, std::vector<FacePatch> patches) {
  const int count = int(patches.size());
  return {count, [=, patches = std::move(patches)](int index) {
            const FacePatch& patch = patches[index];
            Sight sight = look(patch, rgb, width);
            // Under tired eyes skin is as dark as elsewhere a beard.
            dropWhatIsNoSkin(sight, patch.face, tool == FaceTool::darkCircles ? -2.4f : -1.7f);
            if (tool == FaceTool::shine) findShine(patch, sight);
            else if (tool == FaceTool::darkCircles) findDarkCircles(patch, sight);
            else findNeckLines(patch, sight);
          }};
}

}  // namespace pellux
