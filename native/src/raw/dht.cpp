#include "dht.h"

#include <libraw/libraw.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "medians.h"
#include "one_thread.h"

namespace pellux {

namespace {

/** What the interpolation looks at around a pixel ends within the margin; it is even, like the filter. */
constexpr int inner = 480, margin = 16, side = inner + 2 * margin;

/** Keeps noise below black, which the library's integers could not hold. */
constexpr float pedestal = 0.02f;

/** A part of a sensor, as if it were the library's own. */
class Part : public LibRaw {
 public:
  using Pixel = unsigned short[4];

  Part(Pixel* pixels, const int colour[4]) {
    auto& sizes = imgdata.sizes;
    sizes.width = sizes.iwidth = sizes.height = sizes.iheight = side;
    imgdata.idata.colors = 3;
    imgdata.idata.filters = 0;
    for (int place = 0; place < 16; place++) {
      const int inSquare = 2 * (place >> 1 & 1) + (place & 1);
      imgdata.idata.filters |= unsigned(colour[inSquare]) << 2 * place;
    }
    imgdata.image = pixels;
  }
  ~Part() { imgdata.image = nullptr; }

  void interpolate() {
    // Its own threads get in each other's way: the picture would be a little different each time.
    const OneThread alone;
    dht_interpolate();
  }
};

}  // namespace

int dhtTiles(const Mosaic& mosaic) {
  return ((mosaic.width + inner - 1) / inner) * ((mosaic.height + inner - 1) / inner);
}

void dhtTile(const Mosaic& mosaic, float white, int tile, Frame& target) {
  const int tilesAcross = (mosaic.width + inner - 1) / inner;
  const int left = tile % tilesAcross * inner, top = tile / tilesAcross * inner;
  const float scale = 65535 / (white + pedestal);
  std::vector<unsigned short> samples(size_t(4) * side * side);
  auto* const pixels = reinterpret_cast<Part::Pixel*>(samples.data());
  for (int y = 0; y < side; y++) {
    const int row = mirrored(top + y - margin, mosaic.height);
    for (int x = 0; x < side; x++) {
      const float light = mosaic.at(mirrored(left + x - margin, mosaic.width), row) + pedestal;
      const int colour = mosaic.colour[2 * (y & 1) + (x & 1)];
      pixels[y * side + x][colour] = static_cast<unsigned short>(std::clamp(light * scale, 1.f, 65535.f));
    }
  }

  std::make_unique<Part>(pixels, mosaic.colour)->interpolate();

  // It leaves specks of colour in fine detail, which the distances to green around them don't have.
  std::vector<float> red(side * side), blue(side * side);
  for (int i = 0; i < side * side; i++) {
    red[i] = (float(pixels[i][0]) - float(pixels[i][1])) / scale;
    blue[i] = (float(pixels[i][2]) - float(pixels[i][1])) / scale;
  }
  for (int y = 0; y < std::min(inner, mosaic.height - top); y++) {
    const int row = (y + margin) * side;
    float calmRed[side], calmBlue[side];
    medians<side>(&red[row], calmRed);
    medians<side>(&blue[row], calmBlue);
    float* const to = target.row(top + y) + 3 * left;
    for (int x = 0; x < std::min(inner, mosaic.width - left); x++) {
      const float green = float(pixels[row + margin + x][1]) / scale - pedestal;
      to[3 * x] = green + calmRed[margin + x];
      to[3 * x + 1] = green;
      to[3 * x + 2] = green + calmBlue[margin + x];
    }
  }
}

}  // namespace pellux
