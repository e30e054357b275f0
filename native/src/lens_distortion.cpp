#include "lens_distortion.h"

#include <algorithm>
#include <cmath>

#include "cubic.h"

namespace pellux {

namespace {

/** How far the corners move at the slider's ends, as a share of their way from the centre. */
constexpr double span = 0.12;

/** Beyond its edge the photo is mirrored: nothing there would look like a hole. */
int mirrored(int place, int size) {
  if (place < 0) place = -1 - place;
  if (place >= size) place = 2 * size - 1 - place;
  return std::clamp(place, 0, size - 1);
}

/** The place itself, or within the photo the one that is mirrored there. Pixels have their centres on whole numbers. */
struct PhotoEdges {
  AffineMap toBuffer, toPhoto = invert(toBuffer);

  void mirror(double& x, double& y) const {
    const double u = toPhoto.a * (x + 0.5) + toPhoto.c * (y + 0.5) + toPhoto.e;
    const double v = toPhoto.b * (x + 0.5) + toPhoto.d * (y + 0.5) + toPhoto.f;
    const double left = u - std::abs(1 - std::abs(1 - u)), top = v - std::abs(1 - std::abs(1 - v));
    x -= toBuffer.a * left + toBuffer.c * top;
    y -= toBuffer.b * left + toBuffer.d * top;
  }
};

}  // namespace

Pass lensDistortionPass(const float* rgb, float* bent, int width, int height, double strength,
                        const Placement& placement, const AffineMap& photoToBuffer) {
  const int rows = std::max(1, 16384 / width);
  return {(height + rows - 1) / rows, [=, toFrame = placement.toFrame, back = invert(placement.toFrame),
                                       edges = PhotoEdges{photoToBuffer}](int block) {
            const double centreX = placement.frameWidth / 2, centreY = placement.frameHeight / 2;
            const double bend = span * strength / (centreX * centreX + centreY * centreY);
            for (int y = block * rows; y < std::min(height, (block + 1) * rows); y++) {
              for (int x = 0; x < width; x++) {
                const double u = toFrame.a * (x + 0.5) + toFrame.c * (y + 0.5) + toFrame.e - centreX;
                const double v = toFrame.b * (x + 0.5) + toFrame.d * (y + 0.5) + toFrame.f - centreY;
                // What is shown here lies this much further from the centre.
                const double move = bend * (u * u + v * v);
                double fromX = x + move * (back.a * u + back.c * v), fromY = y + move * (back.b * u + back.d * v);
                edges.mirror(fromX, fromY);
                sampleCubic(rgb, width, height, fromX, fromY, mirrored, bent + 3 * (size_t(y) * width + x));
              }
            }
          }};
}

}  // namespace pellux
