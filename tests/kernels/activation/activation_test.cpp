// Tests the activation functions of all builds, softmax and gradients.
#include "kernels/activation/kernel_tables.h"
#include "tests/support/each_build.h"
#include "tests/support/elements.h"
#include "tests/support/messages.h"
#include "tests/support/page_end.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <vector>

namespace velt {
namespace {

using namespace test;

// One row per instruction set. The activation table is indexed by element type and then by
// function code, while the softmax tables hold one function per element type for each memory
// layout. The tests rely on the index of a type being the same in all of these tables.
struct build {
  const char* name;
  const activation_kernels* activations;
  const softmax_kernels& softmaxes;
  const activation_gradient_kernels& gradients;
};
const build all_builds[] = {
    {"sse", sse::activation_tables, sse::softmax_table, sse::activation_gradient_table},
    {"avx", avx::activation_tables, avx::softmax_table, avx::activation_gradient_table},
    {"avx512", avx512::activation_tables, avx512::softmax_table, avx512::activation_gradient_table}};
// The tests loop over this selection and not over all_builds. The sse tables are also called
// directly, as a reference and to find out which functions exist, so the machine that runs the
// tests must support them in any case.
const auto builds = get_runnable_rows(all_builds);

TEST(Activation, KeepsItsValues) {
  // Bit t of a mask stands for the element type with index t, which is also the index into the
  // tables and into floating_types. Rows that hold for one type alone have expected values that
  // are rounded to that type: a hard sigmoid of -1 with 0.2 and 0.5 is 0.300000012 in fp32, but
  // 0.300048828125 in fp16.
  constexpr unsigned fp32 = 1 << activation_fp32, fp16 = 1 << activation_fp16, bf16 = 1 << activation_bf16,
                     every_type = fp32 | fp16 | bf16;
  // The rows pin exact bits, including the sign of zeros and the treatment of NaN, which follows
  // from the order of operands in minimum and maximum operations. A clamp whose alpha is NaN has
  // no lower bound, so -inf stays -inf, and with alpha 2 and beta 1 the upper bound wins, so 5
  // becomes 1. Tanh maps NaN to 1 and -NaN to -1. A change of a kernel that swaps operands or
  // fuses operations is likely to break some of these rows.
  const struct {
    // The expected value must be representable in every type of the mask, because the result is
    // compared without a tolerance.
    unsigned types;
    // Used as an index into the table without a check for null, so a row may only name functions
    // that every build implements for the types in its mask.
    int code;
    // The bias is added to x before the function is applied. The linear row with bias 2^-24 shows
    // that this sum is rounded first: 1 + 2^-24 becomes 1 in fp32, and 3 * 1 is 3, whereas a
    // single rounding at the end would give the next larger number. In the row for 3 * x - 3 with
    // x = 1 + 2^-23, the product is rounded to 3 + 2^-21 before the subtraction, which leaves
    // 4.76837158e-07 instead of 3.57627869e-07.
    float alpha, beta, bias, x, expected;
  } cases[] = {
      {every_type, VELTActivationFunctionReLU, 0, 0, 0, -0.0f, 0},
      {every_type, VELTActivationFunctionReLU, 0, 0, 0, nan, 0},
      {every_type, VELTActivationFunctionReLU, 0, 0, 0, inf, inf},
      {every_type, VELTActivationFunctionReLU, 0, 0, nan, 1, 0},
      {every_type, VELTActivationFunctionReLU6, 0, 0, 0, inf, 6},
      {every_type, VELTActivationFunctionReLU6, 0, 0, 0, nan, 0},
      {every_type, VELTActivationFunctionReLU6, 0, 0, 0, 6.5f, 6},
      {every_type, VELTActivationFunctionAbs, 0, 0, 0, -0.0f, 0},
      {every_type, VELTActivationFunctionAbs, 0, 0, 0, -inf, inf},
      {every_type, VELTActivationFunctionIdentity, 0, 0, 0, -0.0f, -0.0f},
      {every_type, VELTActivationFunctionIdentity, 0, 0, 1, -0.0f, 1},
      {every_type, VELTActivationFunctionLeakyReLU, 0.1f, 0, 0, -0.0f, -0.0f},
      {every_type, VELTActivationFunctionLeakyReLU, -1, 0, 0, -0.0f, 0},
      {every_type, VELTActivationFunctionLeakyReLU, 0, 0, 0, -inf, nan},
      {every_type, VELTActivationFunctionLeakyReLU, 0, 0, 0, -5, -0.0f},
      {every_type, VELTActivationFunctionClamp, -1, 1, 0, -2, -1},
      {every_type, VELTActivationFunctionClamp, -1, 1, 0, -0.5f, -0.5f},
      {every_type, VELTActivationFunctionClamp, -1, 1, 0, -0.0f, -0.0f},
      {every_type, VELTActivationFunctionClamp, -1, 1, 0, 2, 1},
      {every_type, VELTActivationFunctionClamp, -1, 1, 0, nan, -1},
      {every_type, VELTActivationFunctionClamp, nan, 1, 0, -2, -2},
      {every_type, VELTActivationFunctionClamp, nan, 1, 0, 2, 1},
      {every_type, VELTActivationFunctionClamp, nan, 1, 0, nan, 1},
      {every_type, VELTActivationFunctionClamp, nan, 1, 0, -inf, -inf},
      {every_type, VELTActivationFunctionClamp, nan, nan, 0, nan, nan},
      {every_type, VELTActivationFunctionClamp, 2, 1, 0, 5, 1},
      {every_type, VELTActivationFunctionClamp, 0, 1, 0, -0.0f, 0},
      {every_type, VELTActivationFunctionClampedReLU, 0.25f, 6, 0, -10, -2.5f},
      {every_type, VELTActivationFunctionClampedReLU, 0.25f, 6, 0, -0.0f, -0.0f},
      {every_type, VELTActivationFunctionClampedReLU, 0.25f, 6, 0, 10, 6},
      {every_type, VELTActivationFunctionClampedReLU, 0.25f, 6, 0, nan, 6},
      {every_type, VELTActivationFunctionClampedReLU, 0.25f, 6, 0, -inf, -inf},
      {every_type, VELTActivationFunctionClampedReLU, 0, 6, 0, -inf, 6},
      {every_type, VELTActivationFunctionClampedReLU, 0, nan, 0, 10, 10},
      {every_type, VELTActivationFunctionClampedReLU, nan, 6, 0, -1, 6},
      {fp32, VELTActivationFunctionClampedReLU, 0.5f, 0, 0, -0.0f, -0.0f},
      {every_type, VELTActivationFunctionThresholdedReLU, 1, 0, 0, 0.5f, 0},
      {every_type, VELTActivationFunctionThresholdedReLU, 1, 0, 0, 1, 0},
      {every_type, VELTActivationFunctionThresholdedReLU, 1, 0, 0, 2, 2},
      {every_type, VELTActivationFunctionThresholdedReLU, 1, 0, 0, nan, 0},
      {every_type, VELTActivationFunctionHardShrink, -0.5f, 0, 0, -1, -1},
      {every_type, VELTActivationFunctionHardShrink, -0.5f, 0, 0, -0.5f, 0},
      {every_type, VELTActivationFunctionHardShrink, -0.5f, 0, 0, 0.5f, 0},
      {every_type, VELTActivationFunctionHardShrink, -0.5f, 0, 0, nan, 0},
      {every_type, VELTActivationFunctionHardShrink, -0.5f, 0, 0, inf, inf},
      {every_type, VELTActivationFunctionSoftShrink, 0.5f, 0, 0, -1, -0.5f},
      {every_type, VELTActivationFunctionSoftShrink, 0.5f, 0, 0, -0.5f, 0},
      {every_type, VELTActivationFunctionSoftShrink, 0.5f, 0, 0, 1, 0.5f},
      {every_type, VELTActivationFunctionSoftShrink, 0.5f, 0, 0, nan, 0},
      {every_type, VELTActivationFunctionSoftShrink, 0.5f, 0, 0, -inf, -inf},
      {every_type, VELTActivationFunctionSigmoidHard, 0.2f, 0.5f, 0, -3, 0},
      {every_type, VELTActivationFunctionSigmoidHard, 0.2f, 0.5f, 0, 0, 0.5f},
      {every_type, VELTActivationFunctionSigmoidHard, 0.2f, 0.5f, 0, 3, 1},
      {every_type, VELTActivationFunctionSigmoidHard, 0.2f, 0.5f, 0, nan, 0},
      {every_type, VELTActivationFunctionSigmoidHard, 1, -0.0f, 0, -0.0f, 0},
      {every_type, VELTActivationFunctionHardSwish, 0, 0, 0, 3, 3},
      {every_type, VELTActivationFunctionHardSwish, 0, 0, 0, -3, -0.0f},
      {every_type, VELTActivationFunctionHardSwish, 0, 0, 0, -inf, nan},
      {every_type, VELTActivationFunctionHardSwish, 0, 0, 0, nan, nan},
      {every_type, VELTActivationFunctionHardSwish, 0, 0, 0, inf, inf},
      {every_type, VELTActivationFunctionSoftsign, 0, 0, 0, inf, nan},
      {every_type, VELTActivationFunctionSoftsign, 0, 0, 0, -0.0f, -0.0f},
      {every_type, VELTActivationFunctionSigmoid, 0, 0, 0, 0, 0.5f},
      {every_type, VELTActivationFunctionSigmoid, 0, 0, 0, nan, 0},
      {every_type, VELTActivationFunctionSigmoid, 0, 0, 0, -inf, 0},
      {every_type, VELTActivationFunctionSigmoid, 0, 0, 0, inf, 1},
      {every_type, VELTActivationFunctionSiLU, 0, 0, 0, -0.0f, -0.0f},
      {every_type, VELTActivationFunctionSiLU, 0, 0, 0, -inf, nan},
      {every_type, VELTActivationFunctionSiLU, 0, 0, 0, nan, nan},
      {every_type, VELTActivationFunctionSiLU, 0, 0, 0, inf, inf},
      {every_type, VELTActivationFunctionTanh, 0, 0, 0, -0.0f, -0.0f},
      {every_type, VELTActivationFunctionTanh, 0, 0, 0, -inf, -1},
      {every_type, VELTActivationFunctionTanh, 0, 0, 0, nan, 1},
      {every_type, VELTActivationFunctionTanh, 0, 0, 0, -nan, -1},
      {every_type, VELTActivationFunctionTanh, 0, 0, 0, 50, 1},
      {every_type, VELTActivationFunctionTanhShrink, 0, 0, 0, -0.0f, 0},
      {every_type, VELTActivationFunctionTanhShrink, 0, 0, 0, nan, nan},
      {every_type, VELTActivationFunctionTanhShrink, 0, 0, 0, inf, inf},
      {every_type, VELTActivationFunctionLogSigmoid, 0, 0, 0, inf, -0.0f},
      {every_type, VELTActivationFunctionLogSigmoid, 0, 0, 0, nan, -0.0f},
      {every_type, VELTActivationFunctionLogSigmoid, 0, 0, 0, -100, -100},
      {every_type, VELTActivationFunctionLogSigmoid, 0, 0, 0, -inf, -inf},
      {every_type, VELTActivationFunctionSoftplus, 1, 1, 0, 100, 100},
      {every_type, VELTActivationFunctionSoftplus, 1, 1, 0, -inf, 0},
      {every_type, VELTActivationFunctionSoftplus, 1, 1, 0, nan, 0},
      {every_type, VELTActivationFunctionSoftplus, 1, 1, 0, inf, inf},
      {every_type, VELTActivationFunctionSoftplus, -2, 1, 0, -20, -0.0f},
      {every_type, VELTActivationFunctionSoftplus, 0, 1, 0, inf, nan},
      {every_type, VELTActivationFunctionELU, 2, 0, 0, -0.0f, 0},
      {every_type, VELTActivationFunctionELU, 2, 0, 0, -inf, -2},
      {every_type, VELTActivationFunctionELU, 2, 0, 0, nan, nan},
      {every_type, VELTActivationFunctionELU, 2, 0, 0, -nan, -2},
      {every_type, VELTActivationFunctionELU, 2, 0, 0, 3, 3},
      {every_type, VELTActivationFunctionELU, -1, 0, 0, -0.0f, -0.0f},
      {every_type, VELTActivationFunctionCELU, 0, 0, 0, -5, -0.0f},
      {every_type, VELTActivationFunctionCELU, 0, 0, 0, 3, 3},
      {every_type, VELTActivationFunctionSELU, 0, 0, 0, -0.0f, 0},
      {every_type, VELTActivationFunctionSELU, 0, 0, 0, nan, nan},
      {every_type, VELTActivationFunctionErf, 0, 0, 0, -0.0f, 0},
      {every_type, VELTActivationFunctionErf, 0, 0, 0, 4, 1},
      {every_type, VELTActivationFunctionErf, 0, 0, 0, -4, -1},
      {every_type, VELTActivationFunctionErf, 0, 0, 0, nan, nan},
      {every_type, VELTActivationFunctionGELU, 0, 0, 0, 0, 0},
      {every_type, VELTActivationFunctionGELU, 0, 0, 0, 6, 6},
      {every_type, VELTActivationFunctionGELU, 0, 0, 0, -inf, nan},
      {every_type, VELTActivationFunctionGELU, 0, 0, 0, nan, nan},
      {every_type, VELTActivationFunctionGELUApproxSigmoid, 0, 0, 0, -0.0f, -0.0f},
      {every_type, VELTActivationFunctionGELUApproxTanh, 0, 1, 0, 2, 1},
      {fp32, VELTActivationFunctionHardSwish, 0, 0, 0, -0.0f, 0},
      {fp16, VELTActivationFunctionHardSwish, 0, 0, 0, -0.0f, -0.0f},
      {fp32, VELTActivationFunctionLinear, 3, 0, 5.96046448e-08f, 1.0f, 3.0f},
      {fp32, VELTActivationFunctionLinearWithBias, 3, -3, 0, 1.00000012f, 4.76837158e-07f},
      {fp32, VELTActivationFunctionSigmoidHard, 0.2f, 0.5f, 0, -1, 0.300000012f},
      {fp32, VELTActivationFunctionSigmoidHard, 0.2f, 0.5f, 0, 1, 0.699999988f},
      {fp16, VELTActivationFunctionSigmoidHard, 0.2f, 0.5f, 0, -1, 0.300048828125f},
      {fp32, VELTActivationFunctionHardSwish, 0, 0, 0, 1, 0.6666667f},
      {fp32, VELTActivationFunctionHardSwish, 0, 0, 0, -1, -0.33333334f},
      {fp16, VELTActivationFunctionHardSwish, 0, 0, 0, 1, 0.66650390625f},
      {fp16, VELTActivationFunctionHardSwish, 0, 0, 0, -1, -0.333251953125f},
      {bf16, VELTActivationFunctionHardSwish, 0, 0, 0, 1, 0.66796875f},
      {bf16, VELTActivationFunctionHardSwish, 0, 0, 0, -1, -0.333984375f},
      {fp32, VELTActivationFunctionSoftsign, 0, 0, 0, 0.5f, 0.333333343f},
      {fp32, VELTActivationFunctionSoftsign, 0, 0, 0, 1, 0.5f},
      {fp32, VELTActivationFunctionSoftsign, 0, 0, 0, -3, -0.75f},
      {fp32, VELTActivationFunctionSoftsign, 0, 0, 0, 100, 0.990099013f},
      {fp32, VELTActivationFunctionSoftsign, 0, 0, 0, 16777215, 0.99999994f},
      {fp16, VELTActivationFunctionSoftsign, 0, 0, 0, 0.5f, 0.333251953125f},
      {fp16, VELTActivationFunctionSoftsign, 0, 0, 0, 4094, 0.99951171875f},
      {bf16, VELTActivationFunctionSoftsign, 0, 0, 0, 0.5f, 0.333984375f},
      {bf16, VELTActivationFunctionSoftsign, 0, 0, 0, 2, 0.66796875f},
      {fp32, VELTActivationFunctionSigmoid, 0, 0, 0, -103.972084f, 0},
      {fp32, VELTActivationFunctionSigmoid, 0, 0, 0, -103.972076f, 1.40129846e-45f},
      {fp32, VELTActivationFunctionSigmoid, 0, 0, 0, -100, 3.78350585e-44f},
      {fp32, VELTActivationFunctionSigmoid, 0, 0, 0, -87.3365479f, 1.17549071e-38f},
      {fp32, VELTActivationFunctionSigmoid, 0, 0, 0, -10, 4.53978719e-5f},
      {fp32, VELTActivationFunctionSigmoid, 0, 0, 0, -1, 0.268941432f},
      {fp32, VELTActivationFunctionSigmoid, 0, 0, 0, 0.5f, 0.622459352f},
      {fp32, VELTActivationFunctionSigmoid, 0, 0, 0, 1, 0.731058598f},
      {fp32, VELTActivationFunctionSigmoid, 0, 0, 0, 2, 0.880797029f},
      {fp32, VELTActivationFunctionSigmoid, 0, 0, 0, 16.6355305f, 0.99999988f},
      {fp32, VELTActivationFunctionSigmoid, 0, 0, 0, 16.6355324f, 1},
      {fp16, VELTActivationFunctionSigmoid, 0, 0, 0, 1, 0.73095703125f},
      {fp16, VELTActivationFunctionSigmoid, 0, 0, 0, -10, 4.54187393e-5f},
      {fp16, VELTActivationFunctionSigmoid, 0, 0, 0, -20, 0},
      {bf16, VELTActivationFunctionSigmoid, 0, 0, 0, 1, 0.73046875f},
      {bf16, VELTActivationFunctionSigmoid, 0, 0, 0, -1, 0.26953125f},
      {fp16, VELTActivationFunctionSiLU, 0, 0, 0, 1, 0.73095703125f},
      {fp16, VELTActivationFunctionSiLU, 0, 0, 0, -1, -0.26904296875f},
      {fp16, VELTActivationFunctionSiLU, 0, 0, 0, 2, 1.76171875f},
      {fp16, VELTActivationFunctionSiLU, 0, 0, 0, -20, -5.96046448e-8f},
      {bf16, VELTActivationFunctionSiLU, 0, 0, 0, 2, 1.7578125f},
      {fp32, VELTActivationFunctionLogSigmoid, 0, 0, 0, 0, -0.693147182f},
      {fp32, VELTActivationFunctionLogSigmoid, 0, 0, 0, 1, -0.313261658f},
      {fp32, VELTActivationFunctionLogSigmoid, 0, 0, 0, -1, -1.31326163f},
      {fp32, VELTActivationFunctionLogSigmoid, 0, 0, 0, 2, -0.126928046f},
      {fp32, VELTActivationFunctionLogSigmoid, 0, 0, 0, -2, -2.12692809f},
      {fp32, VELTActivationFunctionLogSigmoid, 0, 0, 0, 10, -4.54177061e-5f},
      {fp32, VELTActivationFunctionLogSigmoid, 0, 0, 0, 16.6355305f, -1.19209282e-7f},
      {fp32, VELTActivationFunctionLogSigmoid, 0, 0, 0, -88.7228317f, -88.7228317f},
      {fp32, VELTActivationFunctionLogSigmoid, 0, 0, -3, 3, -0.693147182f},
      {fp16, VELTActivationFunctionLogSigmoid, 0, 0, 0, 1, -0.313232421875f},
      {fp16, VELTActivationFunctionLogSigmoid, 0, 0, 0, -88.6875f, -88.6875f},
      {fp32, VELTActivationFunctionSoftplus, 1, 1, 0, 0, 0.693147182f},
      {fp32, VELTActivationFunctionSoftplus, 1, 1, 0, 1, 1.31326163f},
      {fp32, VELTActivationFunctionSoftplus, 1, 1, 0, -1, 0.313261658f},
      {fp32, VELTActivationFunctionSoftplus, 1, 1, 0, 2, 2.12692809f},
      {fp32, VELTActivationFunctionSoftplus, 1, 1, 0, -2, 0.126928046f},
      {fp32, VELTActivationFunctionSoftplus, 1, 1, 0, 10, 10.0000458f},
      {fp32, VELTActivationFunctionSoftplus, 1, 1, 0, -10, 4.54177061e-5f},
      {fp32, VELTActivationFunctionSoftplus, 1, 1, 0, -16, 1.19209282e-7f},
      {fp32, VELTActivationFunctionSoftplus, 1, 1, 0, -17, 0},
      {fp32, VELTActivationFunctionSoftplus, 1, 1, 0, 88, 88},
      {fp32, VELTActivationFunctionSoftplus, 1, 1, 0, 88.7228317f, 88.7228317f},
      {fp32, VELTActivationFunctionSoftplus, 1, 1, 0, 88.7228394f, 88.7228394f},
      {fp32, VELTActivationFunctionSoftplus, 2, 0.5f, 0, 2, 2.62652326f},
      {fp32, VELTActivationFunctionSoftplus, 0.5f, 2, 0, 1, 1.06346405f},
      {fp32, VELTActivationFunctionTanh, 0, 0, 0, 1, 0.761594117f},
      {fp32, VELTActivationFunctionTanh, 0, 0, 0, 0.5f, 0.462117136f},
      {fp32, VELTActivationFunctionTanh, 0, 0, 0, 0.1f, 0.0996680036f},
      {fp32, VELTActivationFunctionTanh, 0, 0, 0, 2, 0.964027584f},
      {fp32, VELTActivationFunctionTanh, 0, 0, 0, -1, -0.761594117f},
      {fp32, VELTActivationFunctionTanh, 0, 0, 0, 0.346573561f, 0.333333164f},
      {fp32, VELTActivationFunctionTanh, 0, 0, 0, 0.346573591f, 0.333333343f},
      {fp16, VELTActivationFunctionTanh, 0, 0, 0, 1, 0.76171875f},
      {fp32, VELTActivationFunctionScaledTanh, 2, 0.5f, 0, 2, 1.52318823f},
      {fp32, VELTActivationFunctionScaledTanh, 2, 0.5f, 0, 1, 0.924234271f},
      {fp32, VELTActivationFunctionGELUApproxTanh, 0.7978846f, 0.044715f, 0, 1, 0.841192007f},
      {fp32, VELTActivationFunctionGELUApproxTanh, 0.7978846f, 0.044715f, 0, -1, -0.158807993f},
      {fp32, VELTActivationFunctionGELUApproxTanh, 0.7978846f, 0.044715f, 0, 0.5f, 0.345714033f},
      {fp32, VELTActivationFunctionGELUApproxTanh, 0.7978846f, 0.044715f, 0, 2, 1.95459771f},
      {fp32, VELTActivationFunctionGELUApproxTanh, 0.7978846f, 0.044715f, 0, -3, -0.00363743305f},
      {fp32, VELTActivationFunctionGELUApproxTanh, 0.7978846f, 0.044715f, 0, 5, 4.99999952f},
      {fp32, VELTActivationFunctionGELUApproxTanh, 0.7978846f, 0.044715f, 0, 10, 10},
      {fp16, VELTActivationFunctionGELUApproxTanh, 0.7978846f, 0.044715f, 0, 1, 0.84130859375f},
      {fp16, VELTActivationFunctionGELUApproxTanh, 0.7978846f, 0.044715f, 0, -1, -0.1588134765625f},
      {fp16, VELTActivationFunctionGELUApproxTanh, 0.7978846f, 0.044715f, 0, 65504, 65504},
      {fp16, VELTActivationFunctionGELUApproxTanh, 0.7978846f, 0.044715f, 0, -65504, -0.0f},
      {fp16, VELTActivationFunctionGELUApproxTanh, 0.7978846f, 0.044715f, 0, -0.0f, -0.0f},
      {fp32, VELTActivationFunctionGELUApproxTanh, 0.7978846f, 0.044715f, 0, -0.0f, 0},
      {bf16, VELTActivationFunctionGELUApproxTanh, 0.7978846f, 0.044715f, 0, 1, 0.83984375f},
      {fp32, VELTActivationFunctionELU, 1, 0, 0, -1, -0.632120550f},
      {fp32, VELTActivationFunctionELU, 1, 0, 0, -1e-3f, -9.99500160e-4f},
      {fp32, VELTActivationFunctionELU, 1, 0, 0, -17.3286800f, -1},
      {fp32, VELTActivationFunctionELU, 1, 0, 0, -17.3286781f, -0.99999994f},
      {fp32, VELTActivationFunctionELU, 2, 0, 0, -1, -1.26424110f},
      {fp32, VELTActivationFunctionCELU, 2, 0, 0, -2, -1.26424110f},
      {fp32, VELTActivationFunctionCELU, 0.5f, 0, 0, -1, -0.432332367f},
      {fp32, VELTActivationFunctionSELU, 0, 0, 0, 1, 1.05070102f},
      {fp32, VELTActivationFunctionSELU, 0, 0, 0, 2, 2.10140204f},
      {fp32, VELTActivationFunctionSELU, 0, 0, 0, -1, -1.11133075f},
      {fp32, VELTActivationFunctionSELU, 0, 0, 0, -0.5f, -0.691758215f},
      {fp32, VELTActivationFunctionSELU, 0, 0, 0, -2, -1.52016652f},
      {fp16, VELTActivationFunctionSELU, 0, 0, 0, 1, 1.05078125f},
      {fp16, VELTActivationFunctionSELU, 0, 0, 0, -1, -1.111328125f},
      {bf16, VELTActivationFunctionSELU, 0, 0, 0, 1, 1.046875f},
      {bf16, VELTActivationFunctionSELU, 0, 0, 0, -1, -1.109375f},
      {fp32, VELTActivationFunctionTanhShrink, 0, 0, 0, 1, 0.238405883f},
      {fp32, VELTActivationFunctionTanhShrink, 0, 0, 0, -1, -0.238405883f},
      {fp32, VELTActivationFunctionTanhShrink, 0, 0, 0, 2, 1.03597236f},
      {fp32, VELTActivationFunctionTanhShrink, 0, 0, 0, 0.5f, 0.0378828645f},
      {fp32, VELTActivationFunctionTanhShrink, 0, 0, 0, 10, 9},
      {fp32, VELTActivationFunctionTanhShrink, 0, 0, 0, -20, -19},
      {fp16, VELTActivationFunctionErf, 0, 0, 0, 1, 0.8427734375f},
      {fp16, VELTActivationFunctionErf, 0, 0, 0, -1, -0.8427734375f},
      {fp16, VELTActivationFunctionGELU, 0, 0, 0, 1, 0.84130859375f},
      {fp16, VELTActivationFunctionGELU, 0, 0, 0, -1, -0.15869140625f},
      {fp16, VELTActivationFunctionGELU, 0, 0, 0.000244140625f, 1, 0.841796875f},
      {fp16, VELTActivationFunctionGELU, 0, 0, 16, 65504, inf},
      {fp16, VELTActivationFunctionGELU, 0, 0, 15, 65504, 65504},
      {fp16, VELTActivationFunctionGELUApproxSigmoid, 0, 0, 0, 1, 0.845703125f},
      {fp16, VELTActivationFunctionGELUApproxSigmoid, 0, 0, 0, -1, -0.1541748046875f},
      {fp16, VELTActivationFunctionSoftShrink, 0.0003f, 0, 0, 1, 0.99951171875f},
      {fp16, VELTActivationFunctionHardShrink, 1.0001f, 0, 0.0002f, 1, 1},
      {fp16, VELTActivationFunctionThresholdedReLU, -1, 0.3f, 0, -5, 0.300048828125f},
  };
  // Lengths 1 and 9 leave a single element over after full vectors of four or eight elements, and
  // the last element is the one that is checked. Each case thus covers a very short array and the
  // end of a longer one.
  for (const build& b : builds)
    for (const auto& c : cases)
      for (size_t type = 0; type < activation_type_count; ++type)
        for (size_t n : {1, 9}) {
          // The shift binds more tightly than the bitwise and, so this tests the bit of the
          // current type.
          if (!(c.types >> type & 1)) continue;
          // The input is rounded to the element type here, while alpha, beta and bias are passed
          // on as fp32. The 16-bit rows depend on that: for the fp16 GELU of 1, a bias of 2^-12
          // moves the result from 0.84130859375 to 0.841796875, although 1 + 2^-12 would round to
          // 1 in fp16. Likewise 65504 + 15 rounds back to 65504 at the end, and 65504 + 16 rounds
          // to infinity.
          elements x(type, std::vector(n, c.x)), y(type, std::vector(n, 0.0f));
          // The kernels take the bias before alpha and beta, unlike the columns of the table
          // above.
          b.activations[type][static_cast<size_t>(c.code)](y.data(), x.data(), n, c.bias, c.alpha, c.beta);
          // With ==, the rows that expect NaN would fail, and a zero of the wrong sign would pass.
          // Some rows differ in nothing else: the hard swish of -0 is +0 in fp32, but -0 in fp16.
          EXPECT_TRUE(same_bits(y[n - 1], c.expected))
              << b.name << " type " << type << " code " << c.code << " alpha " << c.alpha << " beta " << c.beta
              << " bias " << c.bias << " x " << c.x << " gave " << y[n - 1] << " not " << c.expected;
        }
}

// Length, position, alignment and working in place don't affect the results, and all builds return the same bits.
TEST(Activation, DependsOnNothingButItsInputs) {
  // The fixed seed repeats the same numbers in every run, so that a failure can be reproduced.
  std::mt19937 random(2);
  constexpr size_t max_length = 70;
  std::vector<float> values(max_length);
  // A random signed 32-bit integer is scaled by a power of two from 2^-24 down to 2^-33. The
  // magnitudes therefore reach 128 for the largest factor and 0.25 for the smallest, which covers
  // both the saturated and the curved parts of the functions.
  for (float& v : values)
    v = std::ldexp(static_cast<float>(static_cast<int32_t>(random())), -static_cast<int>(random() % 10) - 24);
  // The special values are spread out, so that they fall into full vectors for some lengths and
  // into the remainder for others. At n = 4, for example, the NaN at index 3 is the last element.
  // The value 1e-40f is subnormal in fp32.
  values[3] = nan, values[11] = inf, values[20] = -inf, values[33] = -0.0f, values[40] = 1e-40f;
  for (size_t type = 0; type < activation_type_count; ++type)
    for (size_t code = 0; code < activation_function_count; ++code) {
      // Codes without an elementwise function have a null entry. The check looks at the sse table
      // alone, so the other builds must fill the same entries, or the calls below would go through
      // a null pointer.
      if (!sse::activation_tables[type][code]) continue;
      for (float bias : {0.0f, 0.25f}) {
        // One sse call over the full length supplies the expected bits for all builds and lengths.
        // The sse build is compared with it too, which shows that its own results don't depend on
        // the length.
        elements x(type, values), expected(type, values);
        sse::activation_tables[type][code](expected.data(), x.data(), max_length, bias, 0.75f, 1.5f);
        // The lengths go from 0 to 40 in steps of one, and then to 50, 60 and 70. The small steps
        // reach every possible remainder for vectors of up to 32 elements.
        for (const build& b : builds)
          for (size_t n = 0; n <= max_length; n += n < 40 ? 1 : 10) {
            // The separate output has one extra element at either end, both set to 7, and is
            // written from element 1 on, so its alignment differs from that of the input. The
            // other copy is made anew for each length, because the call in place overwrites its
            // input.
            elements separate(type, std::vector(max_length + 2, 7.0f)), in_place = x;
            b.activations[type][code](separate.data(1), x.data(), n, bias, 0.75f, 1.5f);
            b.activations[type][code](in_place.data(), in_place.data(), n, bias, 0.75f, 1.5f);
            // Here size() of an elements object serves as the number of bytes per element, not as
            // a count as in a vector. Comparing bytes also lets equal NaNs match.
            ASSERT_EQ(0, std::memcmp(separate.data(1), expected.data(), n * x.size()))
                << b.name << " type " << type << " code " << code << " n " << n;
            ASSERT_EQ(0, std::memcmp(in_place.data(), expected.data(), n * x.size()))
                << b.name << " in place, type " << type << " code " << code << " n " << n;
            // A call in place must leave the elements from n on as they were. At n = 70 there are
            // none, and the comparison of zero bytes succeeds.
            ASSERT_EQ(0, std::memcmp(in_place.data(n), x.data(n), (max_length - n) * x.size()));
            // The results occupy elements 1 to n, so 0 and n + 1 are the direct neighbours. They
            // would reveal a kernel that stores a whole vector where a few elements remain.
            ASSERT_TRUE(separate[0] == 7 && separate[n + 1] == 7);
          }
      }
    }
}

// The drivers choose a kernel at run time. Most of the calls here must leave the output as it is,
// so y starts with nines, a value that none of the calls would produce by accident from x with
// these biases, except for 8 + 1 in the last element.
TEST(Activation, DriversDispatchAndRefuse) {
  LogCapture log;
  std::vector<float> x = {-1, 2, 3, -4, 5, 6, -7, 8}, y(8, 9);
  const auto apply = [&](int code, float bias) {
    const VELTActivation activation{code, 0, 0, {}};
    apply_bias_and_activation(VELTDataTypeFloat32, y.data(), x.data(), activation, x.size(), bias);
  };
  // Identity without a bias returns early, even though input and output are different arrays: y
  // keeps its nines and doesn't receive a copy of x. Callers that need the copy have to make it
  // themselves.
  apply(VELTActivationFunctionIdentity, 0);
  // These codes have no elementwise function, or lie just outside the range of codes at either
  // end. They are ignored without a message, unlike in the backward driver, which logs an error
  // for unsupported codes. The casts give all items of the list the type int.
  for (const int code : {int{VELTActivationFunctionGumbel}, int{VELTActivationFunctionGumbelMax},
                         int{VELTActivationFunctionPReLUPerChannel}, int{activation_function_count}, -1})
    apply(code, 1);
  // Null arrays are refused even with a valid function and a length of 8.
  apply_bias_and_activation(VELTDataTypeFloat32, nullptr, nullptr, {VELTActivationFunctionHardSwish, 0, 0, {}}, 8, 1);
  EXPECT_EQ(y, std::vector<float>(8, 9));
  EXPECT_EQ(log.take(), "");
  // This code gets a message of its own from the forward driver, in contrast to the silent cases
  // above.
  apply(VELTActivationFunctionIntegerLinearSaturate, 0);
  EXPECT_EQ(log.take(), "VELTActivationFunctionIntegerLinearSaturate isn't supported in apply_bias_and_activation");
  // A bias makes identity a real operation: the last element becomes 8 + 0.5. This also shows that
  // the earlier calls left y alone because they were refused, and not because the driver does
  // nothing.
  apply(VELTActivationFunctionIdentity, 0.5f);
  EXPECT_EQ(y[7], 8.5f);
  // Two rows of two elements start four elements apart, so elements 0, 1, 4 and 5 are processed in
  // place. Of these, -1 alone is negative and becomes 0. The -4 and -7 lie outside the rows and
  // would turn into 0 too if the stride were ignored or a row were too long.
  apply_activation_to_rows(VELTDataTypeFloat32, x.data(), {VELTActivationFunctionReLU, 0, 0, {}}, 2, 2, 4, 0);
  EXPECT_EQ(x, (std::vector<float>{0, 2, 3, -4, 5, 6, -7, 8}));
}

TEST(Softmax, RowsKeepTheirSums) {
  const std::vector<float> steps = {0, 1, 2, 3, 4, 5, 6, 7};
  // Element i is exp(i) divided by the sum of exp(0) to exp(7), so neighbours differ by a factor
  // of about 2.71828.
  const std::vector<float> expected = {0.000576612772f, 0.0015673961f, 0.00426062429f, 0.0115815774f,
                                       0.0314819887f,   0.0855769217f, 0.232622206f,   0.632332683f};
  for (const build& b : builds) {
    std::vector<float> y(8);
    // The last three arguments are the number of rows, the length of a row and the distance
    // between rows. The function treats all rows as one distribution, and its result tells whether
    // it could normalize them.
    EXPECT_TRUE(b.softmaxes.across_rows[0](softmax_kind::softmax, y.data(), steps.data(), 1, 8, 8));
    // The builds must agree bit for bit with the constants here; the logarithm below gets a small
    // tolerance, because its expected value is computed from rounded numbers.
    EXPECT_EQ(y, expected) << b.name;
    EXPECT_TRUE(b.softmaxes.across_rows[0](softmax_kind::log_softmax, y.data(), steps.data(), 1, 8, 8));
    for (size_t i = 0; i < 8; ++i) EXPECT_NEAR(y[i], std::log(expected[i]), 1e-6);
    // Both rows form one softmax, and the elements between them stay unchanged.
    std::vector<float> strided_rows = {0, 1, 2, 3, nan, nan, 4, 5, 6, 7};
    // The NaNs in the gap do two jobs: reading them would turn the whole result into NaN, and
    // writing them would be noticed below. Elements 3 and 9 hold the inputs 3 and 7, so they must
    // match the results of the contiguous row at these positions.
    EXPECT_TRUE(b.softmaxes.across_rows[0](softmax_kind::softmax, strided_rows.data(), strided_rows.data(), 2, 4, 6));
    EXPECT_NEAR(strided_rows[3], expected[3], 1e-8);
    EXPECT_NEAR(strided_rows[9], expected[7], 1e-7);
    EXPECT_TRUE(same_bits(strided_rows[4], nan));
    // Special values have the same effect at every position of a row.
    for (size_t n : {3, 11}) {
      std::vector<float> x(n, 1);
      x[1] = nan;
      // One NaN makes the sum NaN, and the division spreads it to all elements, also to those
      // before it.
      EXPECT_TRUE(b.softmaxes.across_rows[0](softmax_kind::softmax, x.data(), x.data(), 1, n, n));
      EXPECT_TRUE(same_bits(x[0], nan));
      x.assign(n, -inf);
      // The exponentials of a row of -inf are all 0, and so is their sum. Instead of dividing by
      // it, the function reports false and leaves zeros.
      EXPECT_FALSE(b.softmaxes.across_rows[0](softmax_kind::softmax, x.data(), x.data(), 1, n, n));
      EXPECT_EQ(x, std::vector<float>(n, 0));
    }
    // Without rows there is nothing to normalize, which counts as a failure as well.
    EXPECT_FALSE(b.softmaxes.across_rows[0](softmax_kind::log_softmax, y.data(), y.data(), 0, 3, 4));
  }
}

// Eight ones, and millions of exponentials that a running fp32 sum would round away.
TEST(Softmax, OfVeryLongRowsCountsAll) {
  // Each of the 2^22 elements has an exponential of 2^-24, so together they contribute about 0.25.
  // In fp32, adding 2^-24 to a sum of 8 changes nothing, since the neighbours of 8 are much
  // farther away. A plain running sum would therefore stay at 8 and give 0.125 instead of 1 / 8.25
  // = 0.1212, far outside the tolerance.
  std::vector<float> x(size_t{1} << 22, -24 * std::log(2.0f)), y(x.size());
  std::fill_n(x.begin(), 8, 0.0f);
  for (const build& b : builds) {
    EXPECT_TRUE(b.softmaxes.across_rows[0](softmax_kind::softmax, y.data(), x.data(), 1, x.size(), x.size()));
    EXPECT_NEAR(y[0], 1 / 8.25, 1e-4) << b.name;
    // Reads the same array as eight interleaved rows: each starts one element after the previous
    // one, and its elements are eight apart. Every row has 2^19 elements, of which one is 1 and
    // the others add up to about 2^-5, hence the sum of 1.03125.
    EXPECT_TRUE(b.softmaxes.each_row[0](softmax_kind::softmax, {y.data(), 1, 8}, {x.data(), 1, 8}, 8, x.size() / 8));
    EXPECT_NEAR(y[0], 1 / 1.03125, 1e-3) << b.name;                // a one in each of the eight columns
  }
}

// Processes 23 small blocks in one batched call and compares them with 23 single calls. A kernel
// may combine columns of several blocks into one vector, and this must neither mix their sums nor
// change a bit.
TEST(Softmax, LinesOfFewColumnsStayApart) {
  constexpr size_t count = 23;
  std::mt19937 random(5);
  for (size_t type = 0; type < activation_type_count; ++type)
    for (size_t axis : {1, 9, 1000})
      for (size_t columns : {1, 3, 8, 11}) {
        // One padding element follows each block, so blocks don't adjoin. With axis 9 and 3
        // columns, for example, they start 28 elements apart.
        const ptrdiff_t stride = static_cast<ptrdiff_t>(axis * columns) + 1;
        std::vector<float> values(count * static_cast<size_t>(stride));
        // Multiples of 1/256 from -8 up to just below 8.
        for (float& v : values) v = static_cast<float>(random() % 4096) / 256 - 8;
        for (const build& b : builds)
          for (const softmax_kind kind : {softmax_kind::softmax, softmax_kind::log_softmax}) {
            elements batched(type, values), separate = batched;
            // Works in place with dense columns. The last argument describes the batch: a count
            // and the two distances between blocks. An empty one stands for a single block.
            const auto normalize = [&](void* x, const softmax_batch& lines) {
              b.softmaxes.columns[type](kind, x, x, axis, columns, columns, columns, lines);
            };
            // The buffer is measured in bytes and ends right after the last real element, so the
            // kernel has no room there for reading or writing beyond the final block.
            PageEnd<unsigned char> guarded((values.size() - 1) * batched.size());  // without the padding at the end
            std::copy_n(batched.data(), guarded.size(), guarded.data());
            normalize(guarded.data(), {count, stride, stride});
            // The padding after the last block isn't part of the guarded buffer and keeps its
            // original value in both arrays. The comparison below covers the padding between the
            // blocks too, which both ways of calling must leave unchanged.
            std::copy_n(guarded.data(), guarded.size(), batched.data());
            for (size_t item = 0; item < count; ++item)
              normalize(separate.data(item * static_cast<size_t>(stride)), {});
            EXPECT_TRUE(batched == separate) << b.name << " type " << type << " axis " << axis << " of " << columns;
          }
      }
}

// Compares rows and columns with double precision, for unusual shapes and all types.
TEST(Softmax, IsAccurateInEveryShape) {
  std::mt19937 random(4);
  for (size_t type = 0; type < activation_type_count; ++type)
    for (size_t axis : {1, 2, 7, 8, 20, 33, 1000})
      for (size_t columns : {1, 3, 8, 32, 45}) {
        std::vector<float> values(axis * columns);
        for (float& v : values) v = static_cast<float>(random() % 4096) / 256 - 8;
        // The exact results below are computed from x and not from values, so that the rounding of
        // the input to a 16-bit type doesn't count as an error of the kernel.
        elements x(type, values);
        // Chosen per type, since the 16-bit formats carry far fewer significant bits than fp32.
        const double tolerance = type == activation_fp32 ? 2e-6 : type == activation_fp16 ? 1e-2 : 6e-2;
        for (const build& b : builds)
          for (const softmax_kind kind : {softmax_kind::softmax, softmax_kind::log_softmax}) {
            const bool is_log = kind == softmax_kind::log_softmax;
            elements by_columns = x, by_rows = x;
            b.softmaxes.columns[type](kind, by_columns.data(), by_columns.data(), axis, columns, columns, columns, {});
            // Describes the columns as rows whose elements are a whole line apart. Both functions
            // thus solve the same problem on the same memory layout, and their results can be
            // compared by index.
            b.softmaxes.each_row[type](kind, {by_rows.data(), 1, columns}, {by_rows.data(), 1, columns}, columns, axis);
            for (size_t i = 0; i < columns; ++i) {
              double sum = 0;
              // Sums one column in double precision, as elements of a column are columns apart.
              for (size_t a = 0; a < axis; ++a) sum += std::exp(double{x[a * columns + i]});
              for (size_t a = 0; a < axis; ++a) {
                const double exact =
                    is_log ? double{x[a * columns + i]} - std::log(sum) : std::exp(double{x[a * columns + i]}) / sum;
                // The tolerance is relative for magnitudes above 0.1 and constant below. In fp32,
                // a logarithm of -10 may be off by 2e-5, but a tiny probability by no more than
                // 2e-7.
                ASSERT_NEAR(by_columns[a * columns + i], exact, tolerance * std::max(0.1, std::abs(exact)))
                    << b.name << " type " << type << " log " << is_log << " axis " << axis << " column " << i
                    << " of " << columns;
              }
            }
            // The same values as contiguous or padded rows.
            for (size_t row_stride : {axis, axis + 1}) {
              // Position a of row i takes the value from line a of column i. When the stride is
              // axis + 1, the last element of each row stays 0 as padding.
              std::vector<float> transposed(columns * row_stride);
              for (size_t i = 0; i < columns; ++i)
                for (size_t a = 0; a < axis; ++a) transposed[i * row_stride + a] = x[a * columns + i];
              elements rows(type, transposed);
              b.softmaxes.each_row[type](kind, {rows.data(), row_stride}, {rows.data(), row_stride}, columns, axis);
              // Undoes the transposition: i / row_stride is the column and i % row_stride the
              // position in it. With axis 2, 3 columns and a stride of 3, element 3 is the start
              // of the second row and must equal by_rows[1], while element 2 is padding and must
              // still be 0. The comparison is exact, so the layout of the rows must not influence
              // rounding.
              for (size_t i = 0; i < columns * row_stride; ++i)
                ASSERT_EQ(rows[i], i % row_stride < axis ? by_rows[i % row_stride * columns + i / row_stride] : 0)
                    << b.name << " " << axis;
            }
            // The last column as a row.
            std::vector<float> last_column(axis);
            // Line a ends at index (a + 1) * columns - 1, which is its element in the last column.
            for (size_t a = 0; a < axis; ++a) last_column[a] = x[(a + 1) * columns - 1];
            elements y(type, last_column);
            EXPECT_TRUE(b.softmaxes.across_rows[type](kind, y.data(), y.data(), 1, axis, axis));
            for (size_t a = 0; a < axis; ++a) {
              const size_t i = (a + 1) * columns - 1;
              ASSERT_NEAR(y[a], by_columns[i], tolerance * std::max(0.1f, std::abs(y[a])));
              // Both row functions must return identical bits for the same values, whereas the
              // column function may round differently and is held to the tolerance.
              ASSERT_EQ(y[a], by_rows[i]) << b.name << " type " << type << " log " << is_log << " axis " << axis;
            }
          }
      }
}

// --- Gradients -------------------------------------------------------------------------------------

// Returns the activation in double precision.
double reference_activation(const VELTActivation& f, double v) {
  // Alpha and beta are widened from fp32, so they are exactly the values that the kernels receive.
  const double a = f.alpha, b = f.beta, sigma = 1 / (1 + std::exp(-v));
  // The normal distribution function. With erfc, small results for negative x keep their
  // precision, which 1 + erf(x) would lose by cancellation.
  const auto phi = [](double x) { return 0.5 * std::erfc(-x / std::sqrt(2)); };
  switch (f.function) {
    case VELTActivationFunctionIdentity: return v;
    case VELTActivationFunctionReLU: return std::max(v, 0.0);
    case VELTActivationFunctionLeakyReLU: return v > 0 ? v : a * v;
    case VELTActivationFunctionSigmoid: return sigma;
    case VELTActivationFunctionTanh: return std::tanh(v);
    case VELTActivationFunctionScaledTanh: return a * std::tanh(b * v);
    case VELTActivationFunctionAbs: return std::abs(v);
    case VELTActivationFunctionLinear: return a * v;
    // The minimum comes last, so the upper bound wins if the bounds are in the wrong order, as in
    // the table of cases.
    case VELTActivationFunctionClamp: return std::min(std::max(v, a), b);
    // Alpha and beta are coefficients that the caller must supply. With alpha 0 the tanh vanishes
    // and half of v remains, which is why the table expects 1 for an input of 2.
    case VELTActivationFunctionGELUApproxTanh: return 0.5 * v * (1 + std::tanh(a * v * (1 + b * v * v)));
    case VELTActivationFunctionSigmoidHard: return std::min(std::max(a * v + b, 0.0), 1.0);
    // Alpha is a plain factor and isn't tied to 1 / beta: with 2 and 0.5, an input of 2 gives 2 *
    // log(1 + e) = 2.6265.
    case VELTActivationFunctionSoftplus: return a * std::log1p(std::exp(b * v));
    case VELTActivationFunctionSoftsign: return v / (1 + std::abs(v));
    case VELTActivationFunctionELU: return v > 0 ? v : a * std::expm1(v);
    case VELTActivationFunctionClampedReLU: return std::min(v > 0 ? v : a * v, b);
    case VELTActivationFunctionLinearWithBias: return a * v + b;
    case VELTActivationFunctionLogSigmoid: return -std::log1p(std::exp(-v));
    case VELTActivationFunctionSELU: return 1.05070102 * (v > 0 ? v : 1.67326319 * std::expm1(v));
    case VELTActivationFunctionCELU: return v > 0 ? v : a * std::expm1(v / a);
    // Both shrink functions use the magnitude of alpha, so a threshold of -0.5 acts like 0.5.
    case VELTActivationFunctionHardShrink: return std::abs(v) > std::abs(a) ? v : 0;
    case VELTActivationFunctionSoftShrink: return std::abs(v) > std::abs(a) ? v - std::copysign(a, v) : 0;
    case VELTActivationFunctionTanhShrink: return v - std::tanh(v);
    // Below the threshold the result is beta, which needn't be 0.
    case VELTActivationFunctionThresholdedReLU: return v > a ? v : b;
    case VELTActivationFunctionHardSwish: return v * std::min(std::max(v + 3, 0.0), 6.0) / 6;
    case VELTActivationFunctionSiLU: return v * sigma;
    case VELTActivationFunctionReLU6: return std::min(std::max(v, 0.0), 6.0);
    case VELTActivationFunctionErf: return std::erf(v);
    case VELTActivationFunctionGELU: return v * phi(v);
    case VELTActivationFunctionGELUApproxSigmoid: return v / (1 + std::exp(-1.702 * v));
    // A function that has a kernel but no case here can't slip through: its slopes become NaN,
    // which passes the test for kinks in the caller and then fails every comparison.
    default: return nan;
  }
}

// Derives the expected gradients from numerical slopes of the reference functions, so that no
// second set of derivative formulas has to be maintained.
TEST(ActivationGradients, AreTheSlopesOfTheirFunctions) {
  for (const activation_function& function : activation_functions) {
    const VELTActivationFunction code = function.code;
    // Functions without an elementwise kernel have no entry; softmax gradients are tested
    // separately.
    if (!sse::activation_tables[0][static_cast<size_t>(code)]) continue;
    // This GELU needs its usual coefficients. For the others, 0.625 and 1.25 form a valid clamp
    // range and put the thresholds inside the sampled interval, so that both sides of them are
    // reached.
    const bool is_gelu = code == VELTActivationFunctionGELUApproxTanh;
    const VELTActivation f{code, is_gelu ? 0.7978846f : 0.625f, is_gelu ? 0.044715f : 1.25f, {}};
    std::vector<float> x, y, d, slopes;
    // The odd start and step keep the samples away from round numbers where functions have kinks.
    // The ones closest to 0 are about -0.07 and 0.04.
    for (float v = -4.03f; v < 4; v += 0.11f) {
      // Slopes on either side of v, over a distance that is small but still large enough for
      // double precision. Their mean is the central difference.
      const double h = 1e-5, left = (reference_activation(f, v) - reference_activation(f, v - h)) / h,
                   right = (reference_activation(f, v + h) - reference_activation(f, v)) / h;
      if (std::abs(left - right) > 1e-2) continue;  // not differentiable here
      x.push_back(v);
      y.push_back(static_cast<float>(reference_activation(f, v)));
      // Incoming deltas range from about 0.25 to 0.75. They vary with v, so that a kernel that
      // mixes up elements or ignores its deltas fails.
      d.push_back(0.5f + v / 16);
      // By the chain rule, the expected gradient is the slope times the incoming delta.
      slopes.push_back(static_cast<float>((left + right) / 2) * d.back());
    }
    for (size_t type = 0; type < activation_type_count; ++type)
      for (int available_operands = 1; available_operands < 4; ++available_operands) {  // 1: input, 2: output, 3: both
        // Skips functions whose derivative can't be recovered from the output alone.
        if (available_operands == 2 && activation_backward_needs_input(f, false)) continue;
        // The output of shrink functions and of the thresholded ReLU tells where they are constant.
        elements in(type, x), out(type, y), delta(type, d), result(type, std::vector(x.size(), 2.0f));
        // Positional fields: type of the operands, input, output, incoming delta, type of the
        // result, result. An operand that isn't available is passed as null. The result starts
        // with twos, which the call must overwrite and not add to.
        activation_backward_operands o{floating_types[type], available_operands & 1 ? in.data() : nullptr,
                                       available_operands & 2 ? out.data() : nullptr, delta.data(),
                                       floating_types[type], result.data()};
        const double tolerance = type == activation_fp32 ? 2e-4 : type == activation_fp16 ? 1e-2 : 6e-2;
        apply_activation_backward(f, o, x.size());
        for (size_t i = 0; i < x.size(); ++i)
          ASSERT_NEAR(result[i], slopes[i], tolerance)
              << "code " << code << " type " << type << " given " << available_operands << " x " << x[i];
        // When accumulating, the same twos must remain as a part of the sum.
        elements sum(type, std::vector(x.size(), 2.0f));
        o.in_delta = sum.data();
        o.accumulates_in_delta = true;
        apply_activation_backward(f, o, x.size());
        for (size_t i = 0; i < x.size(); ++i) ASSERT_NEAR(sum[i], 2 + slopes[i], tolerance) << "added, code " << code;
        // Now the result replaces the incoming deltas. This has to be the last call, since it
        // destroys them; they are created anew in the next iteration. The bits must match those of
        // the call with separate arrays.
        o.in_delta = delta.data();
        o.accumulates_in_delta = false;
        apply_activation_backward(f, o, x.size());
        ASSERT_EQ(delta, result) << "in place, code " << code;
      }
  }
}

// For softmax, element i of the gradient is y[i] * (d[i] - dot), where dot is the sum of all y *
// d. For its logarithm it is d[i] - y[i] * total, with the sum of all deltas.
TEST(ActivationGradients, OfSoftmaxAgreeWithTheirDefinition) {
  constexpr size_t n = 700;
  std::vector<float> x(n), d(n), y[2] = {std::vector<float>(n), std::vector<float>(n)};
  double sum = 0, dot = 0, total = 0;
  // The sum of exponentials must be complete before any output can be computed, hence the two
  // loops.
  for (size_t i = 0; i < n; ++i)
    x[i] = std::sin(0.1f * i) * 3, d[i] = std::cos(0.3f * i), sum += std::exp(x[i]), total += d[i];
  // The order within the statement matters: the logarithm in y[1] is computed first, then the
  // probability in y[0] from it, and then its share of dot.
  for (size_t i = 0; i < n; ++i)
    y[1][i] = static_cast<float>(x[i] - std::log(sum)), y[0][i] = std::exp(y[1][i]), dot += y[0][i] * d[i];
  for (size_t type = 0; type < activation_type_count; ++type)
    for (size_t is_log : {0, 1})
      for (bool from_output : {false, true})
        for (bool in_place : {false, true}) {
          elements in(type, x), out(type, y[is_log]), delta(type, d), result(type, x);
          // The input is passed every time, and the output in half of the cases. In place, the
          // deltas are overwritten, so the kernel must finish its sum over them before it stores
          // the first result.
          activation_backward_operands o{floating_types[type], in.data(), from_output ? out.data() : nullptr,
                                         delta.data(), floating_types[type], in_place ? delta.data() : result.data()};
          apply_activation_backward(
              {is_log ? VELTActivationFunctionLogSoftmax : VELTActivationFunctionSoftmax, 0, 0, {}}, o, n);
          for (size_t i = 0; i < n; ++i) {
            // Both formulas need the probabilities y[0], also for the logarithm, whose kernel
            // receives y[1] or the input and has to derive them.
            const double expected = is_log ? d[i] - y[0][i] * total : y[0][i] * (d[i] - dot);
            ASSERT_NEAR((in_place ? delta : result)[i], expected,
                        (type == 0 ? 2e-6 : 3e-2) * std::max(0.01, std::abs(expected)))
                << type << is_log << from_output << i;
          }
        }
}

// Convolutions pass 16-bit deltas and outputs, and need gradients of any type.
TEST(ActivationGradients, MixTypes) {
  constexpr size_t n = 2000;
  const VELTActivation sigmoid{VELTActivationFunctionSigmoid, 0, 0, {}};
  std::vector<float> y(n), d(n), expected(n);
  // The outputs are multiples of 1/256 and the deltas whole numbers from -3 to 3, which all types
  // represent exactly. Every combination occurs, as 256 * 7 = 1792 is less than n. For y = 0.5 and
  // d = -1 the gradient is 0.5 * 0.5 * -1 = -0.25.
  for (size_t i = 0; i < n; ++i) y[i] = static_cast<float>(i % 256) / 256, d[i] = static_cast<float>(i % 7) - 3;
  apply_activation_backward(
      sigmoid, {VELTDataTypeFloat32, nullptr, y.data(), d.data(), VELTDataTypeFloat32, expected.data()}, n);
  for (size_t type = 0; type < activation_type_count; ++type)
    for (size_t result_type = 0; result_type < activation_type_count; ++result_type) {
      elements out(type, y), delta(type, d), result(result_type, std::vector(n, 9.0f));
      apply_activation_backward(
          sigmoid,
          {floating_types[type], nullptr, out.data(), delta.data(), floating_types[result_type], result.data()}, n);
      // Since no operand loses bits, all combinations of types must give the fp32 gradient,
      // rounded once to the type of the result.
      ASSERT_EQ(result, elements(result_type, expected)) << type << ' ' << result_type;
    }
}

TEST(ActivationGradients, OfSlopesAndEdges) {
  LogCapture log;
  const std::vector<float> x = {-1, 2, -3}, d = {2, 5, 0.5f};
  double slope = 1;
  const VELTActivation leaky{VELTActivationFunctionLeakyReLU, 0.1f, 0, {}};
  activation_backward_operands o;
  // Asks for the gradient of alpha alone. It is added to the initial slope of 1, and covers the
  // elements with negative input: -1 * 2 and -3 * 0.5.
  o.in = x.data(), o.out_delta = d.data(), o.alpha_delta = &slope;
  apply_activation_backward(leaky, o, 3);
  EXPECT_EQ(slope, 1 - 2 - 1.5f);
  // If the derivative is 0, an accumulated gradient keeps every bit, and a new gradient is +0.
  std::vector<float> result = {-0.0f, -0.0f, -0.0f};
  o.alpha_delta = nullptr, o.in_delta = result.data(), o.accumulates_in_delta = true;
  // Adding a product of +0 would turn -0 into +0, so the kernel has to avoid that addition where
  // the derivative is 0.
  apply_activation_backward({VELTActivationFunctionReLU, 0, 0, {}}, o, 3);
  EXPECT_TRUE(same_bits(result[0], -0.0f));
  o.accumulates_in_delta = false;
  apply_activation_backward({VELTActivationFunctionReLU, 0, 0, {}}, o, 3);
  EXPECT_TRUE(same_bits(result[0], 0) && result[1] == 5);
  // A hard sigmoid with a negative slope.
  apply_activation_backward({VELTActivationFunctionSigmoidHard, -0.25f, 0.5f, {}}, o, 3);
  EXPECT_EQ(result, (std::vector<float>{-0.5f, 0, 0}));
  // A clamp with only an upper bound.
  apply_activation_backward({VELTActivationFunctionClamp, nan, 1, {}}, o, 3);
  // The NaN switches off the lower bound, so -1 and -3 pass their deltas on, and 2 is cut off by
  // the upper bound.
  EXPECT_EQ(result, (std::vector<float>{2, 0, 0.5f}));
  // The output of an ELU determines its derivative only if alpha isn't negative.
  EXPECT_TRUE(activation_backward_needs_input({VELTActivationFunctionELU, -1, 0, {}}, false));
  EXPECT_FALSE(activation_backward_needs_input({VELTActivationFunctionELU, 1, 0, {}}, false));
  EXPECT_EQ(log.take(), "");
  for (const int code : {int{VELTActivationFunctionGumbel}, int{VELTActivationFunctionPReLUPerChannel},
                         int{activation_function_count}}) {
    // The operands are the valid ones from above, so the code alone causes the refusal. Each
    // message is taken before the next call, which keeps the comparisons independent.
    apply_activation_backward({code, 0, 0, {}}, o, 3);
    EXPECT_EQ(log.take(), "VELT Apply Activation Backward: unsupported activation backward");
  }
  apply_activation_backward({VELTActivationFunctionIntegerLinearSaturate, 0, 0, {}}, o, 3);
  EXPECT_EQ(log.take(), "VELT Apply Activation Backward: VELTActivationFunctionIntegerLinearSaturate isn't supported");
}

}  // namespace
}  // namespace velt
