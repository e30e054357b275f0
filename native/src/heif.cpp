#include "heif.h"

#include <libheif/heif.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <memory>
#include <stdexcept>

namespace pellux {

namespace {

void check(const heif_error& error) {
  if (error.code != heif_error_Ok) throw std::runtime_error(error.message ? error.message : "HEIF error");
}

/** The side of the largest square that sharp takes in the end. A panorama may be longer. */
constexpr int squareSide = 16383;

/** The file's main picture. */
struct Source {
  std::unique_ptr<heif_context, void (*)(heif_context*)> context{heif_context_alloc(), heif_context_free};
  std::unique_ptr<heif_image_handle, void (*)(const heif_image_handle*)> handle{nullptr, heif_image_handle_release};

  explicit Source(const std::string& path) {
    check(heif_context_read_from_file(context.get(), path.c_str(), nullptr));
    heif_image_handle* found = nullptr;
    check(heif_context_get_primary_image_handle(context.get(), &found));
    handle.reset(found);
    const int width = heif_image_handle_get_ispe_width(found), height = heif_image_handle_get_ispe_height(found);
    // A small file may claim any size, also once more for its tiles, and would fill the memory with it.
    if (int64_t(width) * height > int64_t(squareSide) * squareSide) {
      throw std::runtime_error("The picture exceeds the pixel limit");
    }
    heif_context_set_maximum_image_size_limit(context.get(), std::max({squareSide, width, height}) + 1);
  }
};

template <typename T>
void put(std::vector<char>& file, size_t at, T value) {
  std::memcpy(file.data() + at, &value, sizeof value);
}

}  // namespace

HeifSize sizeOfHeif(const std::string& path) {
  const Source source(path);
  return {heif_image_handle_get_width(source.handle.get()), heif_image_handle_get_height(source.handle.get())};
}

std::vector<char> tiffFromHeif(const std::string& path) {
  const Source source(path);
  const auto& handle = source.handle;
  const int bits = heif_image_handle_get_luma_bits_per_pixel(handle.get());
  const bool deep = bits > 8;
  heif_image* decoded = nullptr;
  check(heif_decode_image(handle.get(), &decoded, heif_colorspace_RGB,
                          deep ? heif_chroma_interleaved_RRGGBB_LE : heif_chroma_interleaved_RGB, nullptr));
  const std::unique_ptr<heif_image, void (*)(const heif_image*)> image(decoded, heif_image_release);
  const int width = heif_image_get_width(image.get(), heif_channel_interleaved);
  const int height = heif_image_get_height(image.get(), heif_channel_interleaved);
  int stride = 0;
  const uint8_t* const pixels = heif_image_get_plane_readonly(image.get(), heif_channel_interleaved, &stride);
  if (!pixels || width < 1 || height < 1) throw std::runtime_error("The file holds no picture");

  const size_t profileSize = heif_image_handle_get_raw_color_profile_size(handle.get());
  const size_t rowBytes = size_t(3) * width * (deep ? 2 : 1), pixelBytes = rowBytes * height;
  constexpr int entries = 11;
  constexpr size_t tableAt = 8, depthsAt = tableAt + 2 + 12 * entries + 4, pixelsAt = depthsAt + 8;
  const size_t profileAt = pixelsAt + pixelBytes;
  if (profileAt + profileSize > UINT32_MAX) throw std::runtime_error("The picture is too large");

  std::vector<char> file(profileAt + profileSize);
  std::memcpy(file.data(), "II*\0\x08\0\0\0", 8);
  size_t at = tableAt;
  put(file, at, uint16_t(profileSize ? entries : entries - 1));
  at += 2;
  constexpr uint16_t shortValue = 3, longValue = 4, bytes = 7;
  const auto entry = [&](uint16_t tag, uint16_t type, size_t count, size_t value) {
    put(file, at, tag);
    put(file, at + 2, type);
    put(file, at + 4, uint32_t(count));
    put(file, at + 8, uint32_t(value));
    at += 12;
  };
  entry(256, longValue, 1, size_t(width));
  entry(257, longValue, 1, size_t(height));
  entry(258, shortValue, 3, depthsAt);
  entry(259, shortValue, 1, 1);  // Uncompressed
  entry(262, shortValue, 1, 2);  // RGB
  entry(273, longValue, 1, pixelsAt);
  entry(277, shortValue, 1, 3);
  entry(278, longValue, 1, size_t(height));
  entry(279, longValue, 1, pixelBytes);
  entry(284, shortValue, 1, 1);  // Interleaved
  if (profileSize) entry(34675, bytes, profileSize, profileAt);
  for (int c = 0; c < 3; c++) put(file, depthsAt + 2 * c, uint16_t(deep ? 16 : 8));

  for (int y = 0; y < height; y++) {
    char* const row = file.data() + pixelsAt + rowBytes * y;
    std::memcpy(row, pixels + size_t(stride) * y, rowBytes);
    if (!deep) continue;
    for (size_t i = 0; i < rowBytes; i += 2) {
      uint16_t value;
      std::memcpy(&value, row + i, 2);
      value = uint16_t(uint32_t(value) * 65535 / ((1u << bits) - 1));
      std::memcpy(row + i, &value, 2);
    }
  }
  if (profileSize) check(heif_image_handle_get_raw_color_profile(handle.get(), file.data() + profileAt));
  return file;
}

}  // namespace pellux
