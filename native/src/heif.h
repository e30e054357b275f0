#pragma once
#include <string>
#include <vector>

namespace pellux {

/**
 * The main picture of a HEIF file, upright, as an uncompressed TIFF with the colour profile: the codec library
 * takes it from there like any other photo. Throws a `std::runtime_error` for a file without a sound picture.
 */
std::vector<char> tiffFromHeif(const std::string& path);

/** Its size, without decoding it. */
struct HeifSize {
  int width, height;
};
HeifSize sizeOfHeif(const std::string& path);

}  // namespace pellux
