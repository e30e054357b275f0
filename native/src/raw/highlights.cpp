#include "highlights.h"

#include <algorithm>
#include <cmath>

#include "fast_math.h"

namespace pellux {

namespace {

/** Of the sensor's range: from here on, a value may have been more. */
constexpr float full = 0.97f, almost = 0.85f;

/** Up to this share of where it clips, a colour is trusted entirely. */
constexpr float trusted = 0.875f;

}  // namespace

void blendHighlight(float* pixel, const std::array<float, 3>& gains) {
  const float r = pixel[0], g = pixel[1], b = pixel[2];
  const float reached = std::max({r / gains[0], g / gains[1], b / gains[2]});
  if (reached <= almost || std::max({r, g, b}) <= 1) return;
  const auto chroma = [](float r, float g, float b) {
    const float a = 1.7320508f * (r - g), c = 2 * b - r - g;
    return a * a + c * c;
  };
  const float light = (r + g + b) / 3;
  const float left = chroma(std::min(r, 1.f), std::min(g, 1.f), std::min(b, 1.f)), all = chroma(r, g, b);
  const float clipped = std::min(1.f, (reached - almost) / (full - almost));
  const float share = all > 0 ? 1 + clipped * (std::sqrt(left / all) - 1) : 0;
  for (int c = 0; c < 3; c++) pixel[c] = light + share * (pixel[c] - light);
}

bool hasHighlight(const float* pixels, int count, const std::array<float, 3>& gains) {
  // A little below where each of the two begins.
  constexpr float first = smaller(almost, full * trusted) * 0.999f;
  const float r = first * gains[0], g = first * gains[1], b = first * gains[2];
  int found = 0;
  for (int i = 0; i < count; i++) found |= (pixels[3 * i] > r) | (pixels[3 * i + 1] > g) | (pixels[3 * i + 2] > b);
  return found;
}

HighlightRebuild::HighlightRebuild(const Frame& picture, const std::array<double, 3>& gains)
    : width_(picture.width), height_(picture.height), around_(size_t(width_) * height_) {
  for (int c = 0; c < 3; c++) clip_[c] = float(gains[c]) * full;
  // What is bright and whole is known; from there, the colours spread over the rest.
  std::vector<char> known(around_.size());
  std::vector<int> edge;
  for (size_t i = 0; i < around_.size(); i++) {
    const float* const sensor = picture.memory.get() + 3 * i;
    if (std::max({sensor[0], sensor[1], sensor[2]}) > full || sensor[1] < 0.2f) continue;
    around_[i] = {float(sensor[0] * gains[0] / (sensor[1] * gains[1])),
                  float(sensor[2] * gains[2] / (sensor[1] * gains[1]))};
    known[i] = 1;
    edge.push_back(int(i));
  }
  if (edge.empty()) std::fill(around_.begin(), around_.end(), std::array<float, 2>{1, 1});
  for (size_t next = 0; next < edge.size(); next++) {
    const int x = edge[next] % width_, y = edge[next] / width_;
    for (const auto& [dx, dy] : {std::pair{-1, 0}, {1, 0}, {0, -1}, {0, 1}}) {
      if (x + dx < 0 || x + dx >= width_ || y + dy < 0 || y + dy >= height_) continue;
      const int neighbour = edge[next] + dx + dy * width_;
      if (known[neighbour]) continue;
      around_[neighbour] = around_[edge[next]];
      known[neighbour] = 1;
      edge.push_back(neighbour);
    }
  }
  soften();
}

/** Where the colours of two surroundings meet, nothing in the picture would explain an edge. */
void HighlightRebuild::soften() {
  constexpr int reach = 3, passes = 3;
  std::vector<std::array<float, 2>> source(around_.size());
  for (int pass = 0; pass < 2 * passes; pass++) {
    source.swap(around_);
    const bool down = pass % 2;
    for (int y = 0; y < height_; y++) {
      for (int x = 0; x < width_; x++) {
        std::array<float, 2> sum{};
        for (int step = -reach; step <= reach; step++) {
          const int column = down ? x : inside(x + step, width_), row = down ? inside(y + step, height_) : y;
          const auto& share = source[size_t(row) * width_ + column];
          for (int c = 0; c < 2; c++) sum[c] += share[c] / (2 * reach + 1);
        }
        around_[size_t(y) * width_ + x] = sum;
      }
    }
  }
}

std::array<float, 2> HighlightRebuild::aroundAt(float x, float y) const {
  const float column = limited(x * float(width_) - 0.5f, 0, float(width_ - 1));
  const float row = limited(y * float(height_) - 0.5f, 0, float(height_ - 1));
  const int left = int(column), top = int(row);
  const float s = column - float(left), t = row - float(top);
  const auto at = [&](int dx, int dy) {
    return around_[size_t(inside(top + dy, height_)) * width_ + inside(left + dx, width_)];
  };
  const auto a = at(0, 0), b = at(1, 0), c = at(0, 1), d = at(1, 1);
  std::array<float, 2> shares;
  for (int i = 0; i < 2; i++) shares[i] = (a[i] * (1 - s) + b[i] * s) * (1 - t) + (c[i] * (1 - s) + d[i] * s) * t;
  return shares;
}

void HighlightRebuild::apply(float* pixel, float x, float y) const {
  // How far each colour can be trusted: less and less near its end, so that no edge shows where it clips.
  float trust[3], sum = 0, most = 0;
  for (int c = 0; c < 3; c++) {
    trust[c] = limited((1 - pixel[c] / clip_[c]) / (1 - trusted), 0, 1);
    sum += trust[c];
    most = larger(most, trust[c]);
  }
  // Without a whole colour left, nothing tells how bright it was: white.
  if (sum == 3 || sum == 0) return;
  const auto [red, blue] = aroundAt(x, y);
  const float shares[3] = {red, 1, blue};
  float light = 0;
  for (int c = 0; c < 3; c++) light += trust[c] / sum * pixel[c] / larger(shares[c], 0.05f);
  for (int c = 0; c < 3; c++) {
    pixel[c] += most * (1 - trust[c]) * limited(light * shares[c] - pixel[c], 0, 2 * pixel[c]);
  }
}

}  // namespace pellux
