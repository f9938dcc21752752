// Tests the gradient kernels of all builds through their tables.
#include "kernels/arithmetic/kernel_tables.h"
#include "tests/support/each_build.h"
#include "tests/support/elements.h"

#include <gtest/gtest.h>

#include <functional>
#include <random>
#include <vector>

namespace velt {
namespace {

using namespace test;

// Runs the gradient kernels of the SSE, AVX and AVX-512 builds on small buffers and compares what
// they write with fixed values, numeric slopes or a scalar model. Each test looks a kernel up by
// element type and function code, describes its outputs as `gradient` entries (buffer, mode,
// flags) and passes them with the operands and the incoming gradient `d`. Most comparisons go
// through `same_bits`, because == rejects nan and takes 0 for -0.0f. Results depend on run length
// and position, so the tests vary both.
constexpr gradient_mode store = gradient_mode::store, add = gradient_mode::add,
                        add_to_zero = gradient_mode::add_to_zero;

struct gradient_build {
  const char* name;
  // `unary` points to the first of two tables and is indexed by a bool: entry 0 takes the
  // function's input as operand, entry 1 its output. `binary` is a single table, which also holds
  // the three-operand functions.
  const arithmetic_backward_kernels *unary, &binary;
};
const gradient_build all_gradient_builds[] = {
    {"sse", sse::unary_backward_kernels, sse::binary_backward_kernels},
    {"avx", avx::unary_backward_kernels, avx::binary_backward_kernels},
    {"avx512", avx512::unary_backward_kernels, avx512::binary_backward_kernels}};
// The tests loop over these rows, not over the full table above.
const auto gradient_builds = get_runnable_rows(all_gradient_builds);

// Searches the rows of one element type for the code. It returns a reference into the table, so
// there is nothing to return when no row matches.
const arithmetic_backward_kernel& find_kernel(const arithmetic_backward_kernels& kernels, size_t type, uint32_t code) {
  for (const auto& row : kernels[type])
    if (row.code == code) return row.kernel;
  ADD_FAILURE() << "no kernel " << code;
  // Ends the whole test program, after the line above has recorded which code was missing.
  std::abort();
}

TEST(UnaryGradients, RoundWhereTheyAlwaysDid) {
  // Element `index` of a run of n equal elements.
  const struct {
    size_t type;
    uint32_t code;
    // When true, `x` holds the function's result instead of its input. Sqrt with output 2 and d 1
    // gives 1 / (2 * 2) = 0.25.
    bool from_output;
    float x, d;
    gradient_mode mode;
    // Fills the output before the call. A nan here shows that `store` and `add_to_zero` ignore old
    // contents, and a -0.0f shows whether a flat function such as ceil leaves the buffer alone,
    // since -0.0f + 0 would be 0.
    float old;
    // The run length can change the rounding: bf16 square at 1.0078125 gives 1 for n = 16 but
    // 1.0078125 for n = 15. The term is just above half a step, and rounding it first brings it
    // down to exactly half, a tie that goes to 1.
    size_t n, index;
    float expected;
  } cases[] = {
      {fp32_kernels, VELTArithmeticSqrt, true, 2, 1, store, 0, 1, 0, 0.25f},
      {fp32_kernels, VELTArithmeticSqrt, false, 0, 2, store, 0, 3, 0, inf},
      {fp32_kernels, VELTArithmeticSqrt, false, inf, 1, store, 0, 3, 0, nan},
      {fp32_kernels, VELTArithmeticRsqrt, true, 0.5f, 1, store, 0, 3, 0, -0.0625f},
      {fp32_kernels, VELTArithmeticRsqrt, false, 0, 1, store, 0, 3, 0, -inf},
      {fp32_kernels, VELTArithmeticTanh, true, 0.5f, 2, store, 0, 3, 0, 1.5f},
      {fp32_kernels, VELTArithmeticExp2, true, 1, 1, store, 0, 3, 0, 0.6931472f},
      {fp32_kernels, VELTArithmeticAbs, false, -0.0f, -3, store, 0, 3, 0, -0.0f},
      {fp32_kernels, VELTArithmeticAbs, false, -nan, 2, store, 0, 3, 0, -2},
      {fp32_kernels, VELTArithmeticRecip, false, 2, 1, add, 0.25f, 3, 0, 0},
      {fp32_kernels, VELTArithmeticNegate, false, 0, 0, add, -0.0f, 3, 0, -0.0f},
      {fp32_kernels, VELTArithmeticNegate, false, 0, 0, store, 0, 3, 0, -0.0f},
      {fp32_kernels, VELTArithmeticCeil, false, 0, 5, add, -0.0f, 3, 0, -0.0f},
      {fp32_kernels, VELTArithmeticSign, false, 0, 5, store, nan, 3, 2, 0},
      {fp32_kernels, VELTArithmeticFloor, false, 0, 5, add_to_zero, nan, 3, 2, 0},
      {fp32_kernels, VELTArithmeticErf, false, -0.0f, 1, store, 0, 3, 0, 1.12837923f},
      {fp32_kernels, VELTArithmeticTanh, false, nan, 1, store, 0, 3, 0, 0},
      {fp32_kernels, VELTArithmeticLog, false, -2, 1, store, 0, 3, 0, -0.5f},
      {fp16_kernels, VELTArithmeticSqrt, true, 1.0029296875f, 1, add, 1, 17, 5, 1.498046875f},
      {fp16_kernels, VELTArithmeticSqrt, false, 3, 3, store, 0, 5, 0, 0.86572265625f},
      {fp16_kernels, VELTArithmeticRsqrt, true, 1.5f, 1.0009765625f, add, 1, 5, 0, -0.689453125f},
      {fp16_kernels, VELTArithmeticRsqrt, false, 1.01171875f, 1, add, 1, 33, 32, 0.5087890625f},
      {fp16_kernels, VELTArithmeticSin, false, 0.5f, 1, store, 0, 33, 0, 0.87744140625f},
      {fp16_kernels, VELTArithmeticSin, false, 0.5f, 1, add, 1, 33, 16, 1.876953125f},
      {fp16_kernels, VELTArithmeticSin, false, 0.5f, 1, add, 1, 33, 17, 1.8779296875f},
      {fp16_kernels, VELTArithmeticSin, false, 0.5f, 1, add, 1, 32, 31, 1.876953125f},
      {fp16_kernels, VELTArithmeticSin, false, 1.5f, -0x1p-24f, add_to_zero, nan, 32, 0, 0},
      {fp16_kernels, VELTArithmeticSin, false, 1.5f, -0x1p-24f, add_to_zero, nan, 15, 0, -0.0f},
      {fp16_kernels, VELTArithmeticCos, false, 0, 1, store, 0, 5, 0, -0.0f},
      {fp16_kernels, VELTArithmeticCos, false, 0.5f, 1, add, 1, 40, 0, 0.5205078125f},
      {fp16_kernels, VELTArithmeticTan, false, 0.5f, 1, store, 0, 5, 0, 1.298828125f},
      {fp16_kernels, VELTArithmeticTan, false, 1.5703125f, 1, store, 0, 5, 0, inf},
      {fp16_kernels, VELTArithmeticAsin, false, 0.5f, 1.5f, store, 0, 5, 0, 1.7314453125f},
      {fp16_kernels, VELTArithmeticAsin, false, 0.51708984375f, 1, store, 0, 5, 0, 1.1689453125f},
      {fp16_kernels, VELTArithmeticAsin, false, 0.027069091796875f, 1, store, 0, 5, 0, 1.0009765625f},
      {fp16_kernels, VELTArithmeticAsin, false, 0.5f, 1.25f, add, -1, 33, 32, 0.443359375f},
      {fp16_kernels, VELTArithmeticAcos, false, 0.5f, 1.25f, add, -1, 4, 0, -2.443359375f},
      {fp16_kernels, VELTArithmeticAsin, false, 0.99951171875f, 2047, store, 0, 5, 0, 65504},
      {fp16_kernels, VELTArithmeticAtan, false, 0.03125f, 0.5625f, add, 1, 5, 0, 1.5625f},
      {fp16_kernels, VELTArithmeticAtan, false, 256, 1, store, 0, 5, 0, 0x1p-16f},
      {fp16_kernels, VELTArithmeticSinh, false, 0.0234375f, 0x1p-11f, add, 1, 20, 3, 1},
      {fp16_kernels, VELTArithmeticSinh, false, 0.0234375f, 0x1p-11f, add, 1, 20, 4, 1.0009765625f},
      {fp16_kernels, VELTArithmeticTanh, true, 0.25f, 1.0048828125f, add, 1, 5, 0, 1.94140625f},
      {fp16_kernels, VELTArithmeticTanh, false, 0.5f, 1, add, 1, 32, 0, 1.787109375f},
      {fp16_kernels, VELTArithmeticTanh, false, 0.5f, 1, add, 1, 15, 0, 1.7861328125f},
      {fp16_kernels, VELTArithmeticRecip, true, 1.001953125f, 1, add, 1, 5, 0, -0.00390625f},
      {fp16_kernels, VELTArithmeticRecip, false, 1.0009765625f, 1, add, 1, 5, 0, 0.001953125f},
      {fp16_kernels, VELTArithmeticExp, true, 1.00390625f, 1.0009765625f, add, 1, 5, 0, 2.00390625f},
      {fp16_kernels, VELTArithmeticExp, false, 1, 1, store, 0, 5, 0, 2.71875f},
      {fp16_kernels, VELTArithmeticExp2, true, 1, 5, store, 0, 5, 0, 3.46484375f},
      {fp16_kernels, VELTArithmeticExp2, false, 0, 5, store, 0, 5, 0, 3.466796875f},
      {fp16_kernels, VELTArithmeticExp2, false, 0, 1.0009765625f, add, 1, 17, 0, 1.693359375f},
      {fp16_kernels, VELTArithmeticExp2, false, 0, 1.0009765625f, add, 1, 17, 1, 1.6943359375f},
      {fp16_kernels, VELTArithmeticLog, false, 3, -1, add, 1, 5, 0, 0.6669921875f},
      {fp16_kernels, VELTArithmeticLog2, false, 1.5f, 1, store, 0, 5, 0, 0.96142578125f},
      {fp16_kernels, VELTArithmeticLog2, false, 1, -1, add, 1, 17, 0, -0.4423828125f},
      {fp16_kernels, VELTArithmeticLog2, false, 1, -1, add, 1, 17, 16, -0.442138671875f},
      {fp16_kernels, VELTArithmeticSquare, false, 1.0009765625f, 0.75f, add, -1, 5, 0, 0.501953125f},
      {fp16_kernels, VELTArithmeticAsinh, false, 1024, 1, store, 0, 5, 0, 0x1p-10f},
      {fp16_kernels, VELTArithmeticAcosh, false, -1024, 1, store, 0, 5, 0, 0x1p-10f},
      {bf16_kernels, VELTArithmeticSquare, false, 1.0078125f, 0.00194549560546875f, add, 1, 16, 0, 1},
      {bf16_kernels, VELTArithmeticSquare, false, 1.0078125f, 0.00194549560546875f, add, 1, 15, 0, 1.0078125f},
      {bf16_kernels, VELTArithmeticSquare, false, 1.0078125f, 0.00194549560546875f, add, 1, 17, 0, 1},
      {bf16_kernels, VELTArithmeticRecip, true, 1.0078125f, 1.25f, store, 0, 5, 0, -1.265625f},
      {bf16_kernels, VELTArithmeticRecip, false, 1.0078125f, 1.265625f, store, 0, 5, 0, -1.25f},
      {bf16_kernels, VELTArithmeticErf, false, 0, 1, store, 0, 5, 0, 1.125f},
      {bf16_kernels, VELTArithmeticExp2, true, 1, 1, store, 0, 5, 0, 0.69140625f},
      {bf16_kernels, VELTArithmeticLog2, false, 1, 1, store, 0, 5, 0, 1.4453125f},
      {bf16_kernels, VELTArithmeticNegate, false, 0, -0x1p-8f, add, 1, 5, 0, 1},
      {bf16_kernels, VELTArithmeticNegate, false, 0, -0x1p-8f, add, 1.0078125f, 5, 0, 1.015625f},
  };
  for (const gradient_build& b : gradient_builds)
    for (const auto& c : cases) {
      // Built anew for each build and case, because the kernel overwrites `out` and the in-place
      // call below overwrites `d`.
      elements x(c.type, std::vector(c.n, c.x)), d(c.type, std::vector(c.n, c.d)), out(c.type, std::vector(c.n, c.old));
      const gradient g{out.data(), c.mode};
      const void* in[] = {x.data()};
      const auto& kernel = find_kernel(b.unary[c.from_output], c.type, c.code);
      kernel.compute_gradients(&g, in, d.data(), c.n);
      EXPECT_TRUE(same_bits(out[c.index], c.expected))
          << b.name << " type " << c.type << " " << arithmetic_function_name(c.code) << " x " << c.x << " d " << c.d
          << " n " << c.n << " gave " << out[c.index] << " not " << c.expected;
      // The other modes would add to the result of the first call, so only `store` can be run
      // again and still give the same values.
      if (c.mode != store) continue;
      kernel.compute_gradients(&g, in, d.data(), c.n);
      // The output is now the buffer of the incoming gradient itself. This call destroys `d`, so
      // it has to come after the calls that read it.
      const gradient in_place{d.data(), store};
      kernel.compute_gradients(&in_place, in, d.data(), c.n);
      // Compares all n elements, whereas the check against the table looks at one index.
      for (size_t i = 0; i < c.n; ++i) EXPECT_TRUE(same_bits(d[i], out[i]));
    }
}

// Returns the derivative of f at x as a central difference.
double numeric_derivative(const std::function<double(double)>& f, double x) {
  // The step is 1e-5 up to |x| = 10 and grows with x beyond that, for example 1e-4 at 100. A much
  // smaller step would lose the difference in the rounding of f, a much larger one would pick up
  // its curvature.
  const double h = std::max(1e-5, std::abs(x) * 1e-6);
  return (f(x + h) - f(x - h)) / (2 * h);
}

// Checks the formulas rather than the last bit: each kernel's result is compared with a central
// difference of the standard library function, over a range of inputs and from both the input and
// the output.
TEST(UnaryGradients, AreTheSlopesOfTheirFunctions) {
  const struct {
    uint32_t code;
    double (*f)(double);
    // The ranges stay clear of points where the slope is infinite or undefined, such as 0 for sqrt
    // and abs or 1 for asin, with room for the step of the central difference on both sides.
    double min_x, max_x;
  } cases[] = {
      {VELTArithmeticSqrt, std::sqrt, 0.1, 100},
      {VELTArithmeticRsqrt, [](double x) { return 1 / std::sqrt(x); }, 0.1, 100},
      {VELTArithmeticSin, std::sin, -9, 9},
      {VELTArithmeticCos, std::cos, -9, 9},
      {VELTArithmeticTan, std::tan, -1.4, 1.4},
      {VELTArithmeticAsin, std::asin, -0.95, 0.95},
      {VELTArithmeticAcos, std::acos, -0.95, 0.95},
      {VELTArithmeticAtan, std::atan, -9, 9},
      {VELTArithmeticSinh, std::sinh, -9, 9},
      {VELTArithmeticCosh, std::cosh, -9, 9},
      {VELTArithmeticTanh, std::tanh, -3, 3},
      {VELTArithmeticAsinh, std::asinh, -9, 9},
      {VELTArithmeticAcosh, std::acosh, 1.1, 9},
      {VELTArithmeticAtanh, std::atanh, -0.95, 0.95},
      {VELTArithmeticExp, std::exp, -9, 9},
      {VELTArithmeticExp2, std::exp2, -9, 9},
      {VELTArithmeticLog, std::log, 0.1, 100},
      {VELTArithmeticLog2, std::log2, 0.1, 100},
      {VELTArithmeticAbs, std::fabs, 0.1, 9},
      {VELTArithmeticRecip, [](double x) { return 1 / x; }, 0.1, 9},
      {VELTArithmeticSquare, [](double x) { return x * x; }, -9, 9},
      {VELTArithmeticErf, std::erf, -2, 2},
  };
  constexpr size_t n = 61;
  for (size_t type : {fp32_kernels, fp16_kernels, bf16_kernels}) {
    // Relative error allowed for the type. Neighboring values near 1 are about 0.001 apart in fp16
    // and 0.008 in bf16, so these bounds are a few steps wide.
    const double tolerance = type == fp32_kernels ? 2e-5 : type == fp16_kernels ? 4e-3 : 2e-2;
    for (const gradient_build& b : gradient_builds)
      for (const auto& c : cases)
        for (bool from_output : {false, true}) {
          // Only functions flagged as having a gradient that can be computed from the output are
          // looked up in the second table.
          if (from_output && !find_arithmetic_function(c.code)->gradient_can_use_output) continue;
          std::vector<float> x(n);
          // Spaces the points evenly with both ends included: i = 0 gives min_x and i = 60 gives
          // max_x.
          for (size_t i = 0; i < n; ++i) x[i] = static_cast<float>(c.min_x + (c.max_x - c.min_x) * i / (n - 1));
          elements in(type, x), d(type, std::vector(n, 0.5f)), out(type, std::vector(n, 0.0f));
          elements forward = in;
          // Applies f to the element as stored, not to `x[i]`, because conversion moves the input:
          // 0.1 becomes 0.10009765625 in bf16. The result is rounded to the element type as well.
          for (size_t i = 0; i < n && from_output; ++i) forward.set(i, static_cast<float>(c.f(in[i])));
          const gradient g{out.data(), store};
          const void* operand[] = {forward.data()};
          find_kernel(b.unary[from_output], type, c.code).compute_gradients(&g, operand, d.data(), n);
          // Near its ends, the derivative of tanh is a small difference of numbers near 1.
          for (size_t i = 0; i < n; ++i) {
            // The factor 0.5 is the incoming gradient that `d` is filled with.
            const double exact = 0.5 * numeric_derivative(c.f, in[i]);
            // The error is relative for large slopes but has a floor, so slopes near 0, such as
            // that of sin near pi / 2, don't need an impossible precision. For fp16 the floor is
            // 0.004 * 0.02 = 0.00008.
            ASSERT_NEAR(out[i], exact, tolerance * std::max(std::abs(exact), c.code == VELTArithmeticTanh ? 0.5 : 0.02))
                << b.name << " type " << type << " " << arithmetic_function_name(c.code) << "(" << in[i] << ")"
                << from_output;
          }
        }
  }
}

// Pins both gradients of each two-operand function, including ties, zeros, nan and overflow. On a
// tie, min and max pass the whole gradient to b: min(3, 3) with d = -30 gives 0 and -30.
TEST(BinaryGradients, KeepTheirValues) {
  const struct {
    size_t type;
    uint32_t code;
    float a, b, d;
    gradient_mode mode;
    // Both output buffers start with this value. In the fp16 mul case with `add`, the product
    // 1.00195408 is rounded to 1.001953125 first. Adding 0.00048828125 then makes a tie that stays
    // at 1.001953125, where a single rounding would give 1.0029296875.
    float old;
    // Expected for a and b in turn. Mul of 2 and 3 with d = 5 gives 5 * 3 = 15 for a and 5 * 2 =
    // 10 for b.
    float expected_a, expected_b;
  } cases[] = {
      {fp32_kernels, VELTArithmeticAdd, 0, 0, -0.0f, store, 0, -0.0f, -0.0f},
      {fp32_kernels, VELTArithmeticSub, 0, 0, 5, add, 5, 10, 0},
      {fp32_kernels, VELTArithmeticMul, 2, 3, 5, store, 0, 15, 10},
      {fp32_kernels, VELTArithmeticMul, -0.0f, 0, 3, store, 0, 0, -0.0f},
      {fp32_kernels, VELTArithmeticDiv, 1, 0, 1, store, 0, inf, -inf},
      {fp32_kernels, VELTArithmeticDiv, 1, 0x1p64f, 1, store, 0, 0x1p-64f, -0.0f},
      {fp32_kernels, VELTArithmeticMulNoNaN, 5, 0, 2, store, 0, 0, 10},
      {fp32_kernels, VELTArithmeticMulNoNaN, 0, 0, inf, store, 0, 0, nan},
      {fp32_kernels, VELTArithmeticDivNoNaN, inf, 0, nan, store, 0, 0, 0},
      {fp32_kernels, VELTArithmeticDivNoNaN, 1, nan, 1, store, 0, nan, nan},
      {fp32_kernels, VELTArithmeticPow, 2, 3, 1, store, 0, 12, 5.54517746f},
      {fp32_kernels, VELTArithmeticPow, 0, 2, inf, store, 0, nan, 0},
      {fp32_kernels, VELTArithmeticPow, 0, 0, 1, store, 0, 0, 0},
      {fp32_kernels, VELTArithmeticPow, -2, 2, 1, store, 0, -4, nan},
      {fp32_kernels, VELTArithmeticMin, 1, 2, 10, store, 0, 10, 0},
      {fp32_kernels, VELTArithmeticMin, 3, 3, -30, store, 0, 0, -30},
      {fp32_kernels, VELTArithmeticMin, nan, 1, 1, add, -0.0f, 0, 0},
      {fp32_kernels, VELTArithmeticMax, 1, 2, 10, store, 0, 0, 10},
      {fp32_kernels, VELTArithmeticMax, 2, 1, -3, store, 0, -3, 0},
      {fp32_kernels, VELTArithmeticMax, 0, -0.0f, 3, store, 0, 0, 3},
      {fp16_kernels, VELTArithmeticMul, 0, 1.0009765625f, 1.0009765625f, add, 0.00048828125f, 1.001953125f,
       0.00048828125f},
      {fp16_kernels, VELTArithmeticMulNoNaN, 0, 300, 300, store, 0, inf, 0},
      {fp16_kernels, VELTArithmeticPow, 0.002f, -1, 0.001f, store, 0, -249.875f, -3.107421875f},
      {bf16_kernels, VELTArithmeticMul, 0, 1.0078125f, 1.0078125f, add, 0.00390625f, 1.015625f, 0.00390625f},
      {bf16_kernels, VELTArithmeticDiv, 1, 1.0234375f, 1, store, 0, 0.9765625f, -0.95703125f},
      {bf16_kernels, VELTArithmeticDivNoNaN, 1, 1.0234375f, 1, store, 0, 0.9765625f, -0.95703125f},
      {bf16_kernels, VELTArithmeticPow, 3, 2, 1, store, 0, 6, 9.875f},
  };
  // The lengths 2, 5, 9, 17 and 40 fall into each of the size classes that `reference_gradient`
  // distinguishes for runs of more than one element.
  for (const gradient_build& isa : gradient_builds)
    for (const auto& c : cases)
      for (size_t n : {2, 5, 9, 17, 40}) {
        elements a(c.type, std::vector(n, c.a)), b(c.type, std::vector(n, c.b)), d(c.type, std::vector(n, c.d));
        elements a_delta(c.type, std::vector(n, c.old)), b_delta(c.type, std::vector(n, c.old));
        // One entry per operand, in operand order, each with its own buffer so that the two
        // results can't mix.
        const gradient g[] = {{a_delta.data(), c.mode}, {b_delta.data(), c.mode}};
        const void* in[] = {a.data(), b.data()};
        find_kernel(isa.binary, c.type, c.code).compute_gradients(g, in, d.data(), n);
        // The first element belongs to the first block and the last one to the last block, which
        // may overlap the block before it.
        for (size_t i : {size_t{0}, n - 1})
          EXPECT_TRUE(same_bits(a_delta[i], c.expected_a) && same_bits(b_delta[i], c.expected_b))
              << isa.name << " type " << c.type << " " << arithmetic_function_name(c.code) << " a " << c.a << " b "
              << c.b << " n " << n << " gave " << a_delta[i] << " and " << b_delta[i];
      }
}

// Returns the gradient of a run, computed in the order of additions that the kernels have to keep: runs of up to 16
// elements as two halves that may overlap, longer ones as blocks of 16 and a last block, which is read first and
// overlaps the block before it.
std::vector<float> reference_gradient(std::vector<float> terms, std::vector<float> old, gradient_mode mode,
                                      bool is_single_element, const std::function<float(float)>& round) {
  const size_t n = terms.size();
  // Terms are rounded to the element type before any addition, so `add` without a sum rounds
  // twice. For fp32, `round` changes nothing.
  for (float& x : terms) x = round(x);
  const auto accumulate = [&](float x, float o) { return mode == store ? x : round(x + o); };
  // A single term needs no blocks, and the result is the same whether or not the output is a
  // single element.
  if (n == 1) return {accumulate(terms[0], old[0])};
  // Runs of 3, 7 and 12 elements use blocks of 2, 4 and 8. Above 16, n - 1 leaves at least one
  // element to the last block: 40 gives 32 blocked elements, and 32 gives 16, not 32.
  const size_t block_size = n <= 4 ? 2 : n <= 8 ? 4 : n <= 16 ? 8 : 16,
               blocked_elements = n <= 16 ? block_size : (n - 1) / 16 * 16;
  std::vector<float> last_block(terms.end() - static_cast<ptrdiff_t>(block_size), terms.end());
  // Clears the elements that the earlier blocks already cover, which would otherwise count twice.
  // For n = 40 the last block starts at 24, so its first 32 - 24 = 8 terms become 0 and elements
  // 32 to 39 remain.
  for (size_t k = 0; k < blocked_elements - (n - block_size); ++k) last_block[k] = 0;
  if (is_single_element) {
    // The last block is the starting value of the sum and the other blocks are added to it.
    // Floating-point addition isn't associative, so starting elsewhere could change the last bits.
    std::vector<float> sum = last_block;
    // Each position within a block has its own running sum, which isn't rounded to the element
    // type.
    for (size_t i = 0; i < blocked_elements; ++i) sum[i % block_size] += terms[i];
    // Folds the upper half onto the lower one until one value is left: 16 sums become 8, 4, 2 and
    // 1.
    for (size_t half = block_size / 2; half; half /= 2)
      for (size_t k = 0; k < half; ++k) sum[k] += sum[k + half];
    // For bf16 the sum is rounded here and, with `add`, once more after the old value is added.
    return {accumulate(round(sum[0]), old[0])};
  }
  if (mode == store) return terms;
  for (size_t i = 0; i < blocked_elements; ++i) old[i] = round(terms[i] + old[i]);
  // Overlapped elements were updated by the loop above and get 0 added here. That still matters
  // for the sign of zero, as -0.0f + 0 is 0.
  for (size_t k = 0; k < block_size; ++k) old[n - block_size + k] = round(last_block[k] + old[n - block_size + k]);
  return old;
}

// Compares the mul kernels with `reference_gradient` bit by bit for each length from 1 to 69, with
// and without summing into one element.
TEST(BinaryGradients, SumInAFixedOrder) {
  // The fixed seed makes a failure repeatable.
  std::mt19937 random(3);
  const auto random_value = [&] {
    // Scales a random 32-bit integer by 2^-28 to 2^-35, so magnitudes reach about 8 and exponents
    // vary. With mixed exponents, a different order of additions is likely to show in the result.
    return std::ldexp(static_cast<float>(static_cast<int32_t>(random())), -static_cast<int>(random() % 8) - 28);
  };
  for (size_t type : {fp32_kernels, bf16_kernels})
    for (size_t n = 1; n < 70; ++n) {
      std::vector<float> x(n), d(n), old(n);
      // `x` is still all zeros here and only sets the size; the values are filled in below.
      elements in(type, x), delta(type, x);
      const auto round = [&](float v) { return type == bf16_kernels ? to_float(to_bf16(v)) : v; };
      // Every fifth old value is -0.0f, so that adding a zero where nothing should be added can be
      // noticed.
      for (size_t i = 0; i < n; ++i)
        x[i] = round(random_value()), d[i] = round(random_value()), old[i] = i % 5 ? round(random_value()) : -0.0f;
      // Every seventh gradient is -0.0f, written to both `delta` and `d` so that the kernel and
      // the reference see the same value.
      for (size_t i = 0; i < n; ++i) in.set(i, x[i]), delta.set(i, i % 7 ? d[i] : d[i] = -0.0f);
      std::vector<float> products(n);
      // The product is a float of its own before it is added. An fp32 kernel that fused the
      // multiplication and the addition could differ in the last bit.
      for (size_t i = 0; i < n; ++i) products[i] = x[i] * d[i];
      for (const gradient_build& isa : gradient_builds)
        for (bool is_single_element : {false, true})
          for (gradient_mode mode : {store, add}) {
            elements out(type, old);
            // The empty second entry asks for no gradient of b. The gradient of a is d * b, so the
            // operand a can be null.
            const gradient g[] = {{out.data(), mode, is_single_element}, {}};
            const void* operands[] = {nullptr, in.data()};
            find_kernel(isa.binary, type, VELTArithmeticMul).compute_gradients(g, operands, delta.data(), n);
            const std::vector<float> expected = reference_gradient(products, old, mode, is_single_element, round);
            for (size_t i = 0; i < expected.size(); ++i)
              ASSERT_TRUE(same_bits(out[i], expected[i]))
                  << isa.name << " type " << type << " n " << n << " at " << i << " single " << is_single_element
                  << " mode " << int(mode) << ": " << out[i] << " not " << expected[i];
            // When summing, `expected` has one element, and the kernel must leave the rest of the
            // buffer as it was.
            for (size_t i = expected.size(); i < n; ++i) ASSERT_TRUE(same_bits(out[i], old[i]));
          }
    }
}

// Covers outputs that share a buffer with each other or with the incoming gradient, then sums that
// leave the range of fp16 on the way.
TEST(BinaryGradients, ShareBuffersAndSpareSums) {
  for (const gradient_build& isa : gradient_builds) {
    // x + x doubles the gradient in place, x - x sets it to 0 or adds nothing, and x * x multiplies it by 2 x.
    for (size_t n : {1, 4, 37}) {
      std::vector<float> d(n, 3.5f), x(n, 2.0f), sum(n, -0.0f);
      d[0] = -0.0f;
      const void* shared_operands[] = {x.data(), x.data()};
      // Both entries and the incoming gradient are the same buffer. Although both say `store`, the
      // result is the sum of the two contributions: 3.5 + 3.5 = 7.
      gradient g[] = {{d.data(), store}, {d.data(), store}};
      find_kernel(isa.binary, fp32_kernels, VELTArithmeticAdd).compute_gradients(g, shared_operands, d.data(), n);
      EXPECT_TRUE(same_bits(d[0], -0.0f));
      // With n = 1 the last element is also `d[0]`, which is -0.0f and stays so when doubled.
      EXPECT_TRUE(same_bits(d[n - 1], n > 1 ? 7 : -0.0f));
      g[0] = g[1] = {sum.data(), add};
      find_kernel(isa.binary, fp32_kernels, VELTArithmeticSub).compute_gradients(g, shared_operands, d.data(), n);
      // The contributions cancel and nothing may be added, because adding 0 would turn -0.0f into
      // 0.
      EXPECT_TRUE(same_bits(sum[n - 1], -0.0f));
      find_kernel(isa.binary, fp32_kernels, VELTArithmeticMul).compute_gradients(g, shared_operands, d.data(), n);
      // `d` holds 7 since the first call, so x = 2 gives 2 * 2 * 7 = 28.
      EXPECT_EQ(sum[n - 1], n > 1 ? 28 : 0);
      g[0] = g[1] = {sum.data(), store};
      find_kernel(isa.binary, fp32_kernels, VELTArithmeticSub).compute_gradients(g, shared_operands, d.data(), n);
      EXPECT_TRUE(same_bits(sum[n - 1], 0));
      // With `add_to_zero`, the buffer may contain anything.
      for (const uint32_t code : {VELTArithmeticMul, VELTArithmeticDivNoNaN}) {
        std::vector<float> shared_gradient(n, nan);
        // The first entry discards the nan and the second adds to what the first wrote, so their
        // order matters.
        g[0] = {shared_gradient.data(), add_to_zero};
        g[1] = {shared_gradient.data(), add};
        // For the division, b is the same buffer as the incoming gradient. With a = 2 and b = d =
        // 1 the contributions are 1 and -2, which add up to -1.
        const void* inputs[] = {x.data(), code == VELTArithmeticMul ? x.data() : d.data()};
        // Keeps the size, so the vector doesn't reallocate and the pointer in `inputs` stays
        // valid.
        d.assign(n, 1);
        find_kernel(isa.binary, fp32_kernels, code).compute_gradients(g, inputs, d.data(), n);
        EXPECT_EQ(shared_gradient, std::vector<float>(n, code == VELTArithmeticMul ? 4.0f : -1.0f)) << n;
      }
    }
    // Products that overflow fp16 don't spoil a sum within its range. An fp32 sum isn't rounded.
    elements b(fp16_kernels, {300, 300, 1, 1, 1}), d(fp16_kernels, {300, -300, 2048, 0.25f, 0}),
        total(fp16_kernels, {0});
    float fp32_sum = 0;
    const void* in[] = {nullptr, b.data()};
    gradient g[] = {{total.data(), store, true}, {}};
    const auto& kernel = find_kernel(isa.binary, fp16_kernels, VELTArithmeticMul);
    kernel.compute_gradients(g, in, d.data(), 5);
    // The products are 90000, -90000, 2048, 0.25 and 0. The first two exceed the fp16 maximum of
    // 65504 but cancel in the sum 2048.25, which rounds to 2048 because fp16 values are 2 apart
    // there.
    EXPECT_EQ(total[0], 2048);
    // The last flag makes the output an fp32 value even though the operands are fp16, so the 0.25
    // survives.
    g[0] = {&fp32_sum, add, true, true};
    kernel.compute_gradients(g, in, d.data(), 5);
    EXPECT_EQ(fp32_sum, 2048.25f);
    // Runs of one element, all accumulated into one gradient.
    const ptrdiff_t stride[] = {0, 0, 1, 1, 1};
    kernel.compute_strided_gradients(g, in, d.data(), 5, stride);
    // The same five products are added to the 2048.25 left by the previous call.
    EXPECT_EQ(fp32_sum, 4096.5f);
  }
}

TEST(TernaryGradients, GoToTheirInputs) {
  // Any nonzero byte counts as true, so 0x80 selects the first input just as 1 does.
  const boolean condition[] = {{1}, {0}, {0x80}};
  for (const gradient_build& isa : gradient_builds) {
    float d[] = {nan, -0.0f, 3}, first[3], second[3];
    // The condition gets no gradient. The other two operands are null below because only the
    // condition decides where the gradient goes.
    gradient g[] = {{}, {first, store}, {second, store}};
    const void* in[] = {condition, nullptr, nullptr};
    find_kernel(isa.binary, fp32_kernels, VELTArithmeticSelect).compute_gradients(g, in, d, 3);
    EXPECT_TRUE(same_bits(first[0], nan) && same_bits(first[1], 0) && same_bits(first[2], 3));
    // The input that wasn't selected gets 0 even where d is nan, which multiplying d by 0 wouldn't
    // give.
    EXPECT_TRUE(same_bits(second[0], 0) && same_bits(second[1], -0.0f) && same_bits(second[2], 0));
    // a * b + c with a broadcast.
    const float a = 2, b[] = {5, 6, 7};
    float a_delta = 0, b_delta[3], c_delta[3];
    // `a` is one element used for the whole run, so its gradient is a sum: 1 * 5 + -0.0f * 6 + 3 *
    // 7 = 26.
    gradient h[] = {{&a_delta, store, true}, {b_delta, store}, {c_delta, store}};
    const void* factors[] = {&a, b, nullptr};
    // Replaces the nan, which would otherwise spread to the sum for `a`.
    d[0] = 1;
    find_kernel(isa.binary, fp32_kernels, VELTArithmeticMultiplyAdd).compute_gradients(h, factors, d, 3);
    EXPECT_EQ(a_delta, 26);
    EXPECT_EQ(b_delta[2], 6);
    EXPECT_TRUE(same_bits(c_delta[1], -0.0f));
  }
}

}  // namespace
}  // namespace velt
