#include "light_colour.h"

#include <algorithm>
#include <cmath>

namespace pellux {

Vector3 operator*(const Matrix3& m, const Vector3& v) {
  Vector3 result;
  for (int i = 0; i < 3; i++) result[i] = m[i][0] * v[0] + m[i][1] * v[1] + m[i][2] * v[2];
  return result;
}

Matrix3 operator*(const Matrix3& a, const Matrix3& b) {
  Matrix3 result{};
  for (int i = 0; i < 3; i++) {
    for (int j = 0; j < 3; j++) {
      for (int k = 0; k < 3; k++) result[i][j] += a[i][k] * b[k][j];
    }
  }
  return result;
}

Matrix3 diagonal(const Vector3& v) { return {{{v[0], 0, 0}, {0, v[1], 0}, {0, 0, v[2]}}}; }

Matrix3 inverse(const Matrix3& m) {
  const auto minor = [&](int i, int j) {
    const int a = (i + 1) % 3, b = (i + 2) % 3, c = (j + 1) % 3, d = (j + 2) % 3;
    return m[a][c] * m[b][d] - m[a][d] * m[b][c];
  };
  const double determinant = m[0][0] * minor(0, 0) + m[0][1] * minor(0, 1) + m[0][2] * minor(0, 2);
  Matrix3 result{};
  if (std::abs(determinant) < 1e-12) return result;
  for (int i = 0; i < 3; i++) {
    for (int j = 0; j < 3; j++) result[i][j] = minor(j, i) / determinant;
  }
  return result;
}

Uv blackBody(double kelvin) {
  const double t = std::clamp(kelvin, minKelvin, maxKelvin), k = 1000 / t;
  const double x = t < 4000 ? ((-0.2661239 * k - 0.2343589) * k + 0.8776956) * k + 0.179910
                            : ((-3.0258469 * k + 2.1070379) * k + 0.2226347) * k + 0.240390;
  const double y = t < 2222   ? ((-1.1063814 * x - 1.34811020) * x + 2.18555832) * x - 0.20219683
                   : t < 4000 ? ((-0.9549476 * x - 1.37418593) * x + 2.09137015) * x - 0.16748867
                              : ((3.0817580 * x - 5.87338670) * x + 3.75112997) * x - 0.37001483;
  const double d = -2 * x + 12 * y + 3;
  return {4 * x / d, 6 * y / d};
}

Uv towardsGreen(double kelvin) {
  const Uv warmer = blackBody(kelvin * 0.99), colder = blackBody(kelvin * 1.01);
  const double u = warmer.v - colder.v, v = colder.u - warmer.u, length = std::hypot(u, v);
  return v > 0 ? Uv{u / length, v / length} : Uv{-u / length, -v / length};
}

Vector3 xyzFrom(Uv at) { return {1.5 * at.u / at.v, 1, (2 - 0.5 * at.u - 5 * at.v) / at.v}; }

}  // namespace pellux
