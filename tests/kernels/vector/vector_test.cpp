/*
 * Compares scale_vector and add_scaled_vector with scalar arithmetic in fp32, fp16 and bf16, for
 * lengths from 0 to 39 and without a tolerance.
 */
#include "kernels/vector/vector.h"

#include <gtest/gtest.h>

#include <vector>

namespace velt {
namespace {

template <class T> T expected_axpy(T x, T y, T a) {
  const float product = to_float(a) * to_float(x);
  // For bf16 the product is rounded before the addition and the sum once more; for the other types
  // the product stays in fp32 and only the sum is rounded.
  return from_float<T>(to_float(y) + (std::is_same_v<T, bf16> ? to_float(from_float<T>(product)) : product));
}
template <class T> std::vector<float> to_floats(const std::vector<T>& x) {
  std::vector<float> result;
  for (T element : x) result.push_back(to_float(element));
  return result;
}

template <class T> void check_type() {
  const T a = from_float<T>(1.37f);
  for (size_t n = 0; n < 40; ++n) {
    std::vector<T> x, y, scaled, sum;
    for (size_t i = 0; i < n + 2; ++i) {               // extra elements at both ends must not change
      x.push_back(from_float<T>(0.3f * static_cast<float>(i) - 4));
      y.push_back(from_float<T>(1.0f / static_cast<float>(i + 1)));
      const bool is_inside = i > 0 && i <= n;
      scaled.push_back(is_inside ? from_float<T>(to_float(a) * to_float(x[i])) : y[i]);
      sum.push_back(is_inside ? expected_axpy(x[i], y[i], a) : y[i]);
    }
    // scale_vector writes to a copy, because y must still hold its first values when
    // add_scaled_vector updates it in place.
    std::vector<T> result = y;
    scale_vector(x.data() + 1, result.data() + 1, n, a);
    EXPECT_EQ(to_floats(result), to_floats(scaled)) << n;
    add_scaled_vector(x.data() + 1, y.data() + 1, n, a);
    EXPECT_EQ(to_floats(y), to_floats(sum)) << n;
  }
}

TEST(Vector, ScaleAndSum) {
  check_type<float>();
  check_type<half>();
  check_type<bf16>();
}

}  // namespace
}  // namespace velt
