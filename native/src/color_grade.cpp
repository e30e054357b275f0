#include "color_grade.h"

#include <algorithm>
#include <functional>
#include <memory>

#include "detail_scale.h"
#include "light.h"
#include "smooth_colour.h"
#include "surroundings.h"

namespace pellux {

Grade setUpGrade(const GradeSetup& setup) {
  Grade grade;
  for (const SetUpWindowOperator setUp : windowOperators) {
    if (WindowOperator op = setUp(setup.params, fileScale(setup.placement))) {
      grade.windowOperators.push_back(std::move(op));
    }
  }
  for (const SetUpOperator setUp : operators) {
    if (Operator op = setUp(setup)) grade.operators.push_back(std::move(op));
  }
  return grade;
}

bool Grade::reads(bool Operator::*surroundings) const {
  return std::any_of(operators.begin(), operators.end(), std::mem_fn(surroundings));
}

namespace {

/** What the blocks of one job share. */
struct SharedWork {
  std::vector<LayerGrade> layers;
  AnyPicture picture;
  GradedPixels graded;
  int width, height;
  /** What the window operators look at beyond the pixels they write. */
  int margin = 0;
  std::unique_ptr<Surroundings> surroundings{};
  std::unique_ptr<SmoothColour> smoothColour{};

  void gradeStrip(Strip& strip, const Window* window) const {
    alignas(64) float share[Strip::capacity];
    bool isLoaded = false;
    for (const auto& [grade, mask] : layers) {
      if (grade.empty()) continue;
      if (mask && !mask.read(strip.x, strip.y, strip.count, share)) continue;
      if (!isLoaded) load(strip, window);
      isLoaded = true;
      if (mask) {
        const StripLight before(strip);
        run(grade, strip);
        for (int i = 0; i < strip.count; i++) share[i] = 1 - share[i];
        before.mixInto(strip, share);
      } else {
        run(grade, strip);
      }
    }
    const size_t offset = size_t(strip.y) * width + strip.x;
    if (graded.rgba) {
      if (!isLoaded) load(strip, nullptr);
      storeBytes(strip, graded.rgba + 4 * offset);
    } else if (isLoaded) {
      store(strip, graded.rgb + 3 * offset);
    } else {
      float* const to = graded.rgb + 3 * offset;
      picture.read(strip.x, strip.y, strip.count,
                   [&](int first, const float* rgb, int count) { std::copy_n(rgb, 3 * count, to + 3 * first); });
    }
  }

  void load(Strip& strip, const Window* window) const {
    static_assert(Strip::capacity <= AnyPicture::piece);
    if (window) {
      window->read(strip.x, strip.y, strip.count, strip.r, strip.g, strip.b);
    } else {
      picture.read(strip.x, strip.y, strip.count, [&](int, const float* rgb, int) { spread(strip, rgb); });
    }
    for (int i = 0; i < strip.count; i++) strip.source[i] = luminance(strip.r[i], strip.g[i], strip.b[i]);
    if (surroundings) surroundings->compare(strip);
    if (smoothColour) smoothColour->compare(strip);
    decode(strip);
  }

  static void run(const Grade& grade, Strip& strip) {
    for (const Operator& op : grade.operators) op.run(strip);
    bringIntoRange(strip);
  }

  void gradeArea(const Area& area) const {
    // Its planes are large: each thread keeps its own.
    thread_local Window memory;
    const Window* window = nullptr;
    if (margin > 0) {
      const int left = std::max(0, area.x - margin), top = std::max(0, area.y - margin);
      const int right = std::min(width, area.x + area.width + margin);
      const int bottom = std::min(height, area.y + area.height + margin);
      memory.load(picture, {left, top, right - left, bottom - top});
      for (const WindowOperator& op : layers.front().grade.windowOperators) op.run(memory);
      window = &memory;
    }
    Strip strip;
    for (strip.y = area.y; strip.y < area.y + area.height; strip.y++) {
      for (strip.x = area.x; strip.x < area.x + area.width; strip.x += strip.count) {
        strip.count = std::min(Strip::capacity, area.x + area.width - strip.x);
        gradeStrip(strip, window);
      }
    }
  }
};

/**
 * Small enough to spread a drag frame over all threads, and large enough to hand out cheaply. Windows are nearly
 * square, so that little of the work is on their margins.
 */
Area firstArea(int width, int height, int margin) {
  const double pixels = limited(double(width) * height / 32, 4096., 131072.);
  if (margin == 0) return {0, 0, width, std::max(1, int(pixels / width))};
  const int across = std::min(width, Strip::capacity);
  return {0, 0, across, std::max(2 * margin, int(pixels / across))};
}

}  // namespace

// All tools that look at one pixel at a time share a pass: the picture is read and written once for all of them.
std::vector<Pass> gradePasses(std::vector<LayerGrade> layers, const AnyPicture& picture, GradedPixels graded, int width,
                              int height, const Placement& placement, std::vector<Pass> before) {
  const auto work = std::make_shared<SharedWork>(SharedWork{std::move(layers), picture, graded, width, height});
  const Grade& first = work->layers.front().grade;
  for (const WindowOperator& op : first.windowOperators) work->margin += op.reach;

  std::vector<std::vector<Pass>> looks;
  looks.push_back(std::move(before));
  const bool contrast = first.reads(&Operator::readsContrast), texture = first.reads(&Operator::readsTexture);
  if (contrast || texture) {
    work->surroundings = std::make_unique<Surroundings>(picture, width, height, placement, contrast, texture);
    looks.push_back(work->surroundings->passes());
  }
  const auto readsColour = [](const LayerGrade& layer) { return layer.grade.reads(&Operator::readsColour); };
  if (std::any_of(work->layers.begin(), work->layers.end(), readsColour)) {
    work->smoothColour = std::make_unique<SmoothColour>(picture, width, height, placement);
    looks.push_back(work->smoothColour->passes());
  }
  std::vector<Pass> passes = sideBySide(std::move(looks));

  const Area area = firstArea(width, height, work->margin);
  const int columns = (width + area.width - 1) / area.width;
  const int rows = (height + area.height - 1) / area.height;
  passes.push_back({columns * rows, [work, area, columns](int block) {
                      const int x = block % columns * area.width, y = block / columns * area.height;
                      work->gradeArea({x, y, std::min(area.width, work->width - x),
                                        std::min(area.height, work->height - y)});
                    }});
  return passes;
}

}  // namespace pellux
