#pragma once
#include <optional>
#include <string>
#include <vector>

#include "light_colour.h"
#include "raw_file.h"

namespace pellux {

/** A light by its colour temperature and its distance from the black body's line, greener lights above 0. */
struct Light {
  double kelvin, green;
};

/** The camera's colours: which light is white, and how they become sRGB. */
class CameraColour {
 public:
  explicit CameraColour(const RawFile&);

  /** Names where the matrix comes from; empty when there is none. */
  std::string source() const { return source_; }

  /** Gains that make the light white, the smallest being 1. */
  Vector3 gainsOf(Light) const;
  /** The light that such gains make white. Nothing without a matrix or for gains that no light asks for. */
  std::optional<Light> lightOf(const Vector3& gains) const;

  /** From the camera's colours after these gains to linear sRGB; white stays white. */
  Matrix3 toSrgb(const Vector3& gains) const;

 private:
  struct Calibration {
    double mired;
    Matrix3 cameraFromXyz;
  };
  Matrix3 cameraFromXyz(double kelvin) const;

  std::vector<Calibration> calibrations_;
  std::string source_;
  Matrix3 plain_;
};

/** The camera's gains as shot. */
Vector3 gainsAsShot(const RawFile&);

/** The names of the white-balance modes that a development of this file can use. */
std::vector<std::string> whiteBalanceModes(const RawFile&, const CameraColour&);
/** Nothing for "as_shot" and "auto", and for a mode that the file doesn't know. */
std::optional<Vector3> gainsOfMode(const std::string& mode, const RawFile&, const CameraColour&);

/** An estimate from a small picture without any gains. */
Vector3 gainsFromPicture(const Frame&, const Vector3& asShot, const CameraColour&);

}  // namespace pellux
