#include "ops/arithmetic/fold.h"

#include <velt/functions.h>

#include "foundation/element.h"
#include "ops/arithmetic/plan.h"
#include "ops/arithmetic/run_kernel.h"

#include <cmath>
#include <limits>

namespace velt::graph_compiler {
namespace {

// Returns an array with views of the output and the inputs.
template <size_t N>
std::array<view, N> make_operand_views(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs) {
  std::array<view, N> views{view_of(output)};
  for (size_t i = 1; i < N; ++i) views[i] = view_of(inputs[i - 1]);
  return views;
}

// Calls compute_element(offset) for each element of the output. `offset` has the offsets of the corresponding elements
// in all operands.
template <size_t N, class F> void for_each_element(const std::array<view, N>& operands, F&& compute_element) {
  const nest_plan<N> plan = plan_elementwise<N>(operands, axis_merge_order::any);
  parallel_elementwise(plan, [&](std::array<ptrdiff_t, N> offset, size_t n) {
    for (size_t k = 0; k < n; ++k) {
      compute_element(std::as_const(offset));
      for (size_t i = 0; i < N; ++i)
        if (!plan.is_broadcast[i]) ++offset[i];
    }
  });
}

double read_double(const ConstantDescriptor& source, ptrdiff_t i) {
  switch (source.data_type) {
    case VELTDataTypeFloat32: return reinterpret_cast<const float*>(source.data)[i];
    case VELTDataTypeFloat16: return to_float(reinterpret_cast<const half*>(source.data)[i]);
    case VELTDataTypeBFloat16: return to_float(reinterpret_cast<const bf16*>(source.data)[i]);
    default: return reinterpret_cast<const int32_t*>(source.data)[i];
  }
}

// Truncates x to an integer. Values out of range become the nearest integer, and NaN becomes the minimum.
int32_t saturate_to_int32(double x) {
  constexpr int32_t min = std::numeric_limits<int32_t>::min(), max = std::numeric_limits<int32_t>::max();
  if (x >= max) return max;
  if (x > min) return static_cast<int32_t>(x);
  return min;
}

void write_double(const ConstantDescriptor& destination, ptrdiff_t i, double x) {
  switch (destination.data_type) {
    case VELTDataTypeFloat32: reinterpret_cast<float*>(destination.data)[i] = static_cast<float>(x); return;
    case VELTDataTypeFloat16: reinterpret_cast<half*>(destination.data)[i] = from_double<half>(x); return;
    case VELTDataTypeBFloat16: reinterpret_cast<bf16*>(destination.data)[i] = to_bf16(static_cast<float>(x)); return;
    default: reinterpret_cast<int32_t*>(destination.data)[i] = saturate_to_int32(x); return;
  }
}

using binary_function = double (*)(double a, double b);
// Returns the function for computing a constant that replaces an operation with two constant inputs. Returns null if
// such operations aren't replaced. Constants can differ from the results of kernels: they are computed in double
// precision, and int32 constants saturate, while int32 sums and products of kernels wrap around.
binary_function find_binary_function(uint32_t function) {
  switch (function) {
    case VELTArithmeticAdd: return [](double a, double b) { return a + b; };
    case VELTArithmeticSub: return [](double a, double b) { return a - b; };
    case VELTArithmeticMul: return [](double a, double b) { return a * b; };
    case VELTArithmeticDiv: return [](double a, double b) { return a / b; };
    case VELTArithmeticPow: return [](double a, double b) { return std::pow(a, b); };
    case VELTArithmeticMin: return [](double a, double b) { return b < a ? b : a; };
    case VELTArithmeticMax: return [](double a, double b) { return b > a ? b : a; };
    case VELTArithmeticFloorDiv: return [](double a, double b) { return std::floor(a / b); };
    case VELTArithmeticTruncRemainder: return [](double a, double b) { return std::fmod(a, b); };
    default: return nullptr;
  }
}

// These functions, which have constants, are implemented here instead of calling the kernels. The results differ from
// those of the kernels for NaN, and for sums of 16-bit types.
using function_with_constants = float (*)(float x, const folded_elementwise_params& constants);
// Returns the implementation of a function of x and of constants that the operation stores, such as epsilon. Returns
// null for all other functions.
function_with_constants find_function_with_constants(uint32_t function) {
  using constants = const folded_elementwise_params&;
  switch (function) {
    case VELTArithmeticInverseWithEps: return [](float x, constants c) { return 1 / (x + c.epsilon); };
    case VELTArithmeticRsqrtWithEps: return [](float x, constants c) { return 1 / std::sqrt(x + c.epsilon); };
    case VELTArithmeticLogWithEps: return [](float x, constants c) { return std::log(x + c.epsilon); };
    case VELTArithmeticClip:
      return [](float x, constants c) {
        const float bounded = x < c.beta ? x : c.beta;
        return bounded > c.alpha ? bounded : c.alpha;
      };
    case VELTArithmeticThreshold: return [](float x, constants c) { return x > c.alpha ? x : c.alpha; };
    default: return nullptr;
  }
}

}  // namespace

bool can_fold_binary(uint32_t function) { return find_binary_function(function); }

bool can_fold_unary(uint32_t function, VELTDataType type) {
  if (!is_floating(type)) return false;
  return find_function_with_constants(function) || get_unary_arithmetic_kernel(type, function);
}

bool fold_binary(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                 const GeneratorParams* params) {
  const binary_function function =
      find_binary_function(static_cast<const folded_elementwise_params*>(params)->function);
  if (!function) return false;
  for_each_element<3>(make_operand_views<3>(output, inputs), [&](const auto& offset) {
    const double a = read_double(inputs[0], offset[1]);
    const double b = read_double(inputs[1], offset[2]);
    write_double(output, offset[0], function(a, b));
  });
  return true;
}

// Computes the elements of a constant that replaces an operation whose input is constant. Functions with constants,
// such as an epsilon, are implemented in this file. All others use the kernels. Returns false if there is no kernel.
bool fold_unary(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                const GeneratorParams* params) {
  const auto& constants = *static_cast<const folded_elementwise_params*>(params);
  const std::array<view, 2> operands = make_operand_views<2>(output, inputs);
  if (const function_with_constants function = find_function_with_constants(constants.function)) {
    for_each_element<2>(operands, [&](const auto& offset) {
      const auto x = static_cast<float>(read_double(inputs[0], offset[1]));
      write_double(output, offset[0], function(x, constants));
    });
    return true;
  }
  const arithmetic_kernel* kernel = get_unary_arithmetic_kernel(output.data_type, constants.function);
  if (!kernel) return false;
  // The kernel is called for single elements, because it may use approximations for several ones. A single element is
  // passed as a broadcast input, so that the kernel computes the function only once.
  const auto compute_single_element = kernel->compute_elements[broadcast_mask_of<2>({false, true})];
  const kernel_operands<2> operand_pointers(operands);
  for_each_element<2>(operands, [&](const auto& offset) {
    void* const result = operand_pointers.element_at(0, offset[0]);
    const void* const x = operand_pointers.element_at(1, offset[1]);
    compute_single_element(result, &x, 1);
  });
  return true;
}

bool fold_select(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                 const GeneratorParams* params) {
  const uint32_t function = static_cast<const folded_elementwise_params*>(params)->function;
  const arithmetic_kernel* kernel = get_ternary_arithmetic_kernel(output.data_type, function);
  if (!kernel) return false;
  const std::array<view, 4> operands = make_operand_views<4>(output, inputs);
  run_kernel(*kernel, plan_elementwise<4>(operands, axis_merge_order::any), kernel_operands<4>(operands));
  return true;
}

}  // namespace velt::graph_compiler
