#pragma once
#include <libraw/libraw.h>

#include <string>

#include "mosaic.h"

namespace pellux {

/** A camera's file. Its members throw a `std::runtime_error` when the file is not what it should be. */
class RawFile : public LibRaw {
 public:
  explicit RawFile(const std::string& path);

  /** The sensor's size, upright or not. */
  int width() const { return imgdata.sizes.width; }
  int height() const { return imgdata.sizes.height; }

  /** What makes the picture upright: bit 1 turns x round, bit 2 turns y round, then bit 4 swaps them. */
  int flip() const { return imgdata.sizes.flip & 7; }
  /** The same, as in EXIF. */
  int orientation() const { return "\1\2\4\3\5\10\6\7"[flip()]; }

  /** The camera's own JPEG, its bytes valid as long as this file; empty if there is none. */
  struct Bytes {
    const char* data = nullptr;
    size_t size = 0;
  };
  Bytes embeddedJpeg();

  void unpackSensor();

  /** Whether `mosaic` can tell the sensor's colours, as it can for all but a few kinds of sensor. */
  bool hasMosaic();
  /** Whether the colour filter lay one sample beside where the file has it; `mosaic` knows. */
  bool filterMoved() const { return filterMove_ != 0; }
  /** The colours' gains apply on top of black and white level. */
  Mosaic mosaic(const double gains[3]) const;

  /**
   * For the other sensors, and on demand: the library's own interpolation. After it, `mosaic` can't be used any
   * more. The gains help it to compare the colours; `planes` takes them out again.
   */
  void interpolate(bool byDht, const double gains[3]);
  /** What `interpolate` made: one sample of each colour a pixel. */
  std::vector<Plane> planes(const double gains[3]) const;

 private:
  void check(int error);
  void findWhite();
  void findFilter();

  double white_ = 0;
  /** 0, 1 for a column, 2 for a row. */
  int filterMove_ = 0;
  double interpolated_[3] = {1, 1, 1};
};

}  // namespace pellux
