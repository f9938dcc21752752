// Entries of the graph runtime's kernel table for elementwise operations. The runtime finds in this table how to
// execute an operation, and how to check its parameters in a serialized graph.
#include "foundation/element.h"
#include "graph/runtime/shape_routines.h"
#include "ops/arithmetic/arithmetic_exec.h"
#include "ops/arithmetic/records.h"
#include "ops/fused.h"

#include <velt/functions.h>

namespace velt {
namespace {

bool is_supported_type(VELTDataType type) {
  return is_floating(type) || type == VELTDataTypeInt32;
}

// Returns the element sizes of the first N operands in bytes. Returns nullopt if a shape is dynamic, or if the elements
// of an operand have less than 8 bits.
template <size_t N> std::optional<std::array<uint64_t, N>> find_element_byte_sizes(const Operands& operands) {
  std::array<uint64_t, N> byte_sizes;
  for (size_t i = 0; i < N; ++i) {
    byte_sizes[i] = element_bytes(operands.type_of(i));
    if (byte_sizes[i] == 0 || !operands.is_static(operands[i])) return std::nullopt;
  }
  return byte_sizes;
}

bool all_have_type(const Operands& operands, VELTDataType type, size_t count) {
  for (size_t i = 0; i < count; ++i)
    if (operands.type_of(i) != type) return false;
  return true;
}

// Whether each constant of the function that is an input of the operation has a static shape and at least one element.
bool are_constants_valid(const Operands& operands) {
  for (size_t i = 1; i < operands.input_count(); ++i)
    if (!operands.is_static(operands.input(i)) || operands.byte_size_or_zero(operands.input(i)) < 2) return false;
  return true;
}

bool have_supported_ranks(const Operands& operands, size_t count) {
  for (size_t i = 0; i < count; ++i)
    if (operands[i].rank > max_rank) return false;
  return true;
}

}  // namespace

bool is_valid_operation(const velt_graph_arithmetic_unary_params& params, const Operands& operands) {
  const auto element_byte_sizes = find_element_byte_sizes<2>(operands);
  return element_byte_sizes && is_supported_type(params.data_type) && all_have_type(operands, params.data_type, 2) &&
         are_constants_valid(operands) && are_runs_in_bounds<2>(params.runs, operands, *element_byte_sizes, {});
}

bool is_valid_operation(const velt_graph_arithmetic_unary_dynamic_params& params, const Operands& operands) {
  return is_supported_type(params.data_type) && all_have_type(operands, params.data_type, 2) &&
         are_constants_valid(operands) && have_supported_ranks(operands, 2);
}

bool is_valid_operation(const velt_graph_arithmetic_binary_params& params, const Operands& operands) {
  const auto element_byte_sizes = find_element_byte_sizes<3>(operands);
  if (!element_byte_sizes || !is_supported_type(params.data_type)) return false;
  if (operands.op.kernel_id == KERNEL_ARITHMETIC_UPCONVERT_ADD) {
    for (size_t i = 0; i < 3; ++i)
      if (!is_one_of(operands.type_of(i), {VELTDataTypeFloat16, VELTDataTypeFloat32})) return false;
  } else if (!all_have_type(operands, params.data_type, 3)) {
    return false;
  }
  return are_runs_in_bounds<3>(params.runs, operands, *element_byte_sizes,
                               {false, params.input_is_scalar[0] != 0, params.input_is_scalar[1] != 0});
}

bool is_valid_operation(const velt_graph_arithmetic_binary_dynamic_params& params, const Operands& operands) {
  return is_supported_type(params.data_type) && all_have_type(operands, params.data_type, 3) &&
         have_supported_ranks(operands, 3);
}

bool is_valid_operation(const velt_graph_arithmetic_ternary_params& params, const Operands& operands) {
  const auto element_byte_sizes = find_element_byte_sizes<4>(operands);
  if (!element_byte_sizes || operands.type_of(1) != VELTDataTypeBoolean) return false;
  for (const size_t i : {0, 2, 3})
    if (operands.type_of(i) != params.data_type) return false;
  std::array<bool, 4> broadcast{};
  for (size_t i = 0; i < 3; ++i) broadcast[i + 1] = params.input_is_scalar[i] != 0;
  return are_runs_in_bounds<4>(params.runs, operands, *element_byte_sizes, broadcast);
}

bool is_valid_operation(const velt_graph_arithmetic_ternary_dynamic_params& params, const Operands& operands) {
  for (const size_t i : {0, 2, 3})
    if (operands.type_of(i) != params.data_type) return false;
  return operands.type_of(1) == VELTDataTypeBoolean && element_bytes(params.data_type) != 0 &&
         have_supported_ranks(operands, 4);
}

// Only verifies the first fields of the parameters. Shapes and strides are read from the tensors when the operation is
// executed.
bool is_valid_operation(const velt_graph_relational_params& params, const Operands& operands) {
  return is_valid_operation(params.head, operands);
}

bool is_valid_operation(const velt_graph_relational_dynamic_params& params, const Operands& operands) {
  return operands.type_of(0) == VELTDataTypeBoolean && operands.type_of(1) == params.input_type &&
         operands.type_of(2) == params.input_type && have_supported_ranks(operands, 3);
}

uint32_t arithmetic_binary_device_kernel_id(const velt_graph_arithmetic_binary_dynamic_params& params,
                                            const nest_plan<3>& plan, TargetUnit unit) {
  constexpr uint32_t generic_kernel = KERNEL_ARITHMETIC_BINARY;
  const VELTDataType type = params.data_type;
  const int generation = params.matrix_unit_generation;
  const bool is_add = params.function == VELTArithmeticAdd;
  if (plan.nest.run_length < 512 || (!is_add && params.function != VELTArithmeticMul)) return generic_kernel;
  if (unit == TargetUnit::SME) {
    if (params.sme_class != 2 || (type != VELTDataTypeFloat32 && type != VELTDataTypeBFloat16)) return generic_kernel;
    const uint32_t first_kernel =
        KERNEL_ARITHMETIC_VADD_FP32_SME2 + (is_add ? 0 : 3) + (type == VELTDataTypeBFloat16 ? 6 : 0);
    return plan.is_broadcast[1] ? first_kernel + 2 : first_kernel + plan.is_broadcast[2];
  }
  if (generation < 2) return generic_kernel;
  // Kernel ids for generation 3 of the matrix accelerator VXA. Those for generation 2 are less by 1. If the second
  // input is a scalar, the id is `vectors` + `scalar_second_offset`.
  struct device_kernels { VELTDataType type; bool is_add; uint32_t scalar_first, vectors, scalar_second_offset; };
  static constexpr device_kernels table[] = {
      {VELTDataTypeFloat32, true, KERNEL_ARITHMETIC_SVADD_FP32_VXA3, KERNEL_ARITHMETIC_VADD_FP32_VXA3, 2},
      {VELTDataTypeFloat32, false, KERNEL_ARITHMETIC_SVMUL_FP32_VXA3, KERNEL_ARITHMETIC_VMUL_FP32_VXA3, 3},
      {VELTDataTypeFloat16, true, KERNEL_ARITHMETIC_SVADD_FP16_VXA3, KERNEL_ARITHMETIC_VADD_FP16_VXA3, 2},
      {VELTDataTypeFloat16, false, KERNEL_ARITHMETIC_SVMUL_FP16_VXA3, KERNEL_ARITHMETIC_VMUL_FP16_VXA3, 2},
      {VELTDataTypeBFloat16, true, KERNEL_ARITHMETIC_SVADD_BF16_VXA3, KERNEL_ARITHMETIC_VADD_BF16_VXA3, 1},
      {VELTDataTypeBFloat16, false, KERNEL_ARITHMETIC_SVMUL_BF16_VXA3, KERNEL_ARITHMETIC_VMUL_BF16_VXA3, 1}};
  for (const device_kernels& entry : table) {
    if (entry.type != type || entry.is_add != is_add) continue;
    if (generation == 2 && type == VELTDataTypeBFloat16) return generic_kernel;
    const uint32_t id =
        plan.is_broadcast[1] ? entry.scalar_first : entry.vectors + entry.scalar_second_offset * plan.is_broadcast[2];
    return generation == 2 ? id - 1 : id;
  }
  return generic_kernel;
}

namespace {

using unary_params = velt_graph_arithmetic_unary_params;
using unary_dynamic_params = velt_graph_arithmetic_unary_dynamic_params;
using binary_params = velt_graph_arithmetic_binary_params;
using binary_dynamic_params = velt_graph_arithmetic_binary_dynamic_params;
using ternary_params = velt_graph_arithmetic_ternary_params;
using ternary_dynamic_params = velt_graph_arithmetic_ternary_dynamic_params;

constexpr KernelInfo vxa_row(KernelName name) {
  return kernel<binary_params>(name, 1, 2, execute_arithmetic_binary_vxa_op);
}
constexpr KernelInfo sme_row(KernelName name) {
  return kernel<binary_params>(name, 1, 2, execute_arithmetic_binary_sme2_op);
}
constexpr KernelInfo name_only_row(KernelName name) { return {name}; }
constexpr KernelInfo dynamic_row(KernelName name) {
  return kernel<binary_dynamic_params>(name, 1, 2, execute_arithmetic_binary_dynamic_op, deduce_broadcast_shape);
}

constexpr auto arithmetic_kernel_table = concatenate_tables(
    std::to_array<KernelInfo>({
        fused(run_fused_arithmetic, kernel<unary_params>(named<KERNEL_ARITHMETIC_UNARY>, 1, 1,
                                                         execute_arithmetic_unary_op, deduce_same_shape)),
        fused(run_fused_arithmetic,
              kernel<unary_dynamic_params>(named<KERNEL_ARITHMETIC_UNARY_DYNAMIC>, 1, 1,
                                           execute_arithmetic_unary_dynamic_op, deduce_same_shape)),
        fused(run_fused_arithmetic, kernel<binary_params>(named<KERNEL_ARITHMETIC_BINARY>, 1, 2,
                                                          execute_arithmetic_binary_op, deduce_broadcast_shape)),
        fused(run_fused_arithmetic, dynamic_row(named<KERNEL_ARITHMETIC_BINARY_DYNAMIC>)),
        dynamic_row(named<KERNEL_ARITHMETIC_BINARY_DYNAMIC_SME2>),
        dynamic_row(named<KERNEL_ARITHMETIC_BINARY_DYNAMIC_VXA2>),
        dynamic_row(named<KERNEL_ARITHMETIC_BINARY_DYNAMIC_VXA3>),
        kernel<binary_params>(named<KERNEL_ARITHMETIC_UPCONVERT_ADD>, 1, 2, execute_arithmetic_upconvert_add_op,
                              deduce_broadcast_shape),
        kernel<ternary_params>(named<KERNEL_ARITHMETIC_TERNARY>, 1, 3, execute_arithmetic_ternary_op,
                               deduce_broadcast_shape),
        kernel<ternary_dynamic_params>(named<KERNEL_ARITHMETIC_TERNARY_DYNAMIC>, 1, 3,
                                       execute_arithmetic_ternary_dynamic_op, deduce_broadcast_shape),
        kernel<velt_graph_relational_params>(named<KERNEL_RELATIONAL>, 1, 2, execute_relational_op,
                                             deduce_broadcast_shape),
        kernel<velt_graph_relational_dynamic_params>(named<KERNEL_RELATIONAL_DYNAMIC>, 1, 2,
                                                     execute_relational_dynamic_op, deduce_broadcast_shape),
        vxa_row(named<KERNEL_ARITHMETIC_BINARY_VXA2>),
        vxa_row(named<KERNEL_ARITHMETIC_BINARY_VXA3>),
    }),
    make_kernel_table<KERNEL_ARITHMETIC_VADD_FP32_SME2, KERNEL_ARITHMETIC_SVMUL_BF16_SME2>(sme_row),
    make_kernel_table<KERNEL_ARITHMETIC_VADD_FP32_VXA2, KERNEL_ARITHMETIC_VMUL_FP32_VXA3>(name_only_row),
    make_kernel_table<KERNEL_ARITHMETIC_VSMUL_FP32_VXA2, KERNEL_ARITHMETIC_VMUL_FP16_VXA3>(name_only_row),
    make_kernel_table<KERNEL_ARITHMETIC_VSMUL_FP16_VXA3, KERNEL_ARITHMETIC_SVMUL_BF16_VXA3>(name_only_row));

}  // namespace

extern const std::span<const KernelInfo> arithmetic_kernels = arithmetic_kernel_table;

}  // namespace velt
