#include "shrink.h"

#include <algorithm>
#include <cmath>

namespace pellux {

namespace {

Span spanOf(int index, int from, int to) {
  const double step = double(from) / to, start = index * step, end = std::min(double(from), start + step);
  const int first = int(start), last = std::max(first, int(std::ceil(end)) - 1);
  const float whole = float(1 / step);
  if (first == last) return {first, last, 1, 0, 0};
  return {first, last, float((first + 1 - start) / step), whole, float((end - last) / step)};
}

constexpr int bandRows = 16;

}  // namespace

std::vector<Span> spansOf(int from, int to) {
  std::vector<Span> spans;
  for (int i = 0; i < to; i++) spans.push_back(spanOf(i, from, to));
  return spans;
}

template <class Sample>
Pass shrinkPass(Picture<Sample> picture, float* target, int targetWidth, int targetHeight, size_t rowLength) {
  if (rowLength == 0) rowLength = size_t(3) * picture.width;
  return {(targetHeight + bandRows - 1) / bandRows, [=, columns = spansOf(picture.width, targetWidth)](int band) {
            const size_t length = size_t(3) * picture.width;
            std::vector<float> line(length);
            for (int y = band * bandRows; y < std::min(targetHeight, (band + 1) * bandRows); y++) {
              const Span rows = spanOf(y, picture.height, targetHeight);
              for (int row = rows.first; row <= rows.last; row++) {
                const float share = row == rows.first  ? rows.firstShare
                                    : row == rows.last ? rows.lastShare
                                                       : rows.share;
                const Sample* const from = picture.samples + row * rowLength;
                if (row == rows.first) {
                  for (size_t i = 0; i < length; i++) line[i] = share * floatFrom(from[i]);
                } else {
                  for (size_t i = 0; i < length; i++) line[i] += share * floatFrom(from[i]);
                }
              }
              float* to = target + size_t(3) * y * targetWidth;
              for (const Span& span : columns) {
                for (int c = 0; c < 3; c++) {
                  float sum = 0;
                  for (int x = span.first + 1; x < span.last; x++) sum += line[3 * x + c];
                  *to++ = span.firstShare * line[3 * span.first + c] + span.share * sum +
                          span.lastShare * line[3 * span.last + c];
                }
              }
            }
          }};
}

template Pass shrinkPass(Picture<uint8_t>, float*, int, int, size_t);
template Pass shrinkPass(Picture<uint16_t>, float*, int, int, size_t);
template Pass shrinkPass(Picture<float>, float*, int, int, size_t);

}  // namespace pellux
