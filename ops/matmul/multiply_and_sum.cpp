/*
 * Runs a contraction that sums nothing as one elementwise multiply-add with a zero addend, and
 * hands everything else to `contract`, whose status it returns.
 */
#include "ops/matmul/multiply_and_sum.h"

#include "ops/arithmetic/run_kernel.h"

namespace velt {
namespace {

bool is_elementwise(const contraction_terms& t) {
  if (t.matrices || t.accumulate || t.half_sums || t.alpha != 1 || t.a_type != t.out_type || t.b_type != t.out_type)
    return false;
  // Size 0 fails here too, which leaves an empty sum to `contract`.
  for (size_t k = 0; k < t.summed.rank; ++k)
    if (t.summed.size[k] != 1) return false;
  // With size 4 and output stride 0, four products would land on one element, which is a sum.
  for (size_t k = 0; k < t.kept.rank; ++k)
    if (t.kept.stride[0][k] == 0 && t.kept.size[k] != 1) return false;
  return true;
}

}  // namespace

int multiply_and_sum(const contraction_terms& terms, void* out, const void* a, const void* b, size_t threads) {
  const arithmetic_kernel* const multiply_add =
      is_elementwise(terms) ? get_ternary_arithmetic_kernel(terms.out_type, VELTArithmeticMultiplyAdd) : nullptr;
  // Null also means that the output type has no multiply-add kernel.
  if (!multiply_add) return contract(terms, out, a, b, threads);
  // `i` selects the strides: 0 for the output, 1 for `a`, 2 for `b`. All three share the kept
  // sizes.
  const auto operand = [&](size_t i, const void* data) {
    view v;
    v.rank = terms.kept.rank;
    std::copy_n(terms.kept.size.begin(), v.rank, v.size);
    std::copy_n(terms.kept.stride[i].begin(), v.rank, v.stride);
    v.data = const_cast<void*>(data);
    v.data_type = terms.out_type;
    return v;
  };
  static constexpr float zero = 0;                     // in any type
  view last;
  last.data = const_cast<float*>(&zero);
  last.data_type = terms.out_type;
  const std::array<view, 4> operands{operand(0, out), operand(1, a), operand(2, b), last};
  run_kernel(*multiply_add, plan_elementwise<4>(operands, run_rule::longest, false, threads == 1),
             kernel_operands<4>(operands), threads);
  return 0;
}

}  // namespace velt
