#include "window.h"

#include "light.h"

namespace pellux {

void Window::load(const AnyPicture& picture, const Area& wanted) {
  area = wanted;
  const size_t size = size_t(area.width) * area.height;
  if (luma.size() < size) {
    for (std::vector<float>* plane : {&luma, &red, &blue}) plane->resize(size);
  }
  for (int row = 0; row < area.height; row++) {
    picture.read(area.x, area.y + row, area.width, [&](int first, const float* rgb, int count) {
      const size_t start = size_t(row) * area.width + first;
      float *l = &luma[start], *u = &red[start], *v = &blue[start];
#pragma GCC ivdep
      for (int i = 0; i < count; i++) {
        const float light = luminance(rgb[3 * i], rgb[3 * i + 1], rgb[3 * i + 2]);
        l[i] = light;
        u[i] = rgb[3 * i] - light;
        v[i] = rgb[3 * i + 2] - light;
      }
    });
  }
}

void Window::read(int x, int y, int count, float* r, float* g, float* b) const {
  const size_t start = size_t(y - area.y) * area.width + x - area.x;
  const float *l = &luma[start], *u = &red[start], *v = &blue[start];
#pragma GCC ivdep
  for (int i = 0; i < count; i++) {
    r[i] = l[i] + u[i];
    g[i] = l[i] - (0.2126f * u[i] + 0.0722f * v[i]) * (1 / 0.7152f);
    b[i] = l[i] + v[i];
  }
}

}  // namespace pellux
