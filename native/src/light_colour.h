#pragma once
#include <array>

namespace pellux {

using Vector3 = std::array<double, 3>;
using Matrix3 = std::array<Vector3, 3>;

Vector3 operator*(const Matrix3&, const Vector3&);
Matrix3 operator*(const Matrix3&, const Matrix3&);
Matrix3 diagonal(const Vector3&);
/** Of a matrix that has none, all zero. */
Matrix3 inverse(const Matrix3&);

constexpr Matrix3 srgbFromXyz{{{3.2404542, -1.5371385, -0.4985314},
                               {-0.9692660, 1.8760108, 0.0415560},
                               {0.0556434, -0.2040259, 1.0572252}}};
/** The Bradford responses of the eye's cones. */
constexpr Matrix3 conesFromXyz{{{0.8951, 0.2664, -0.1614}, {-0.7502, 1.7135, 0.0367}, {0.0389, -0.0685, 1.0296}}};

/** In CIE 1960 coordinates, where distances are differences to the eye. */
struct Uv {
  double u, v;
};

constexpr double minKelvin = 1667, maxKelvin = 25000;

/** Where a glowing body's light lies, by its colour temperature. */
Uv blackBody(double kelvin);

/** Across that line at the temperature, towards green, with length 1. */
Uv towardsGreen(double kelvin);

/** Of a light with brightness 1. */
Vector3 xyzFrom(Uv);

}  // namespace pellux
