#pragma once

namespace pellux {

/** Each new pixel is the mean of the area it covers. Runs at once, on this thread. */
void shrink(const float* rgb, int width, int height, float* target, int targetWidth, int targetHeight);

}  // namespace pellux
