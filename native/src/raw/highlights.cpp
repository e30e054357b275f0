#include "highlights.h"

#include <algorithm>
#include <cmath>

namespace pellux {

namespace {

/** Of the sensor's range: from here on, a value may have been more. */
constexpr float full = 0.97f, almost = 0.85f;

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
}

void HighlightRebuild::apply(float* pixel, float x, float y) const {
  int whole = 0;
  for (int c = 0; c < 3; c++) whole += pixel[c] < clip_[c];
  // Without a whole colour left, nothing tells how bright it was: white.
  if (whole == 3 || whole == 0) return;
  const int column = std::clamp(int(x * float(width_)), 0, width_ - 1);
  const int row = std::clamp(int(y * float(height_)), 0, height_ - 1);
  const auto& [red, blue] = around_[size_t(row) * width_ + column];
  const float shares[3] = {red, 1, blue};
  float light = 0, headroom = 1;
  for (int c = 0; c < 3; c++) {
    if (pixel[c] >= clip_[c]) continue;
    light += pixel[c] / std::max(shares[c], 0.05f) / float(whole);
    headroom = std::min(headroom, 8 * (1 - pixel[c] / clip_[c]));
  }
  // The guess fades as the last colours near their own end, so that no edge shows there.
  for (int c = 0; c < 3; c++) {
    if (pixel[c] >= clip_[c]) pixel[c] += headroom * std::clamp(light * shares[c] - pixel[c], 0.f, 2 * pixel[c]);
  }
}

}  // namespace pellux
