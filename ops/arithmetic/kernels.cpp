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

// The following functions check the types of all operands, with the output first.
bool are_binary_types_valid(VELTDataType type, const Operands& operands) {
  constexpr size_t operand_count = 3;
  if (operands.op.kernel_id != KERNEL_ARITHMETIC_UPCONVERT_ADD) return all_have_type(operands, type, operand_count);
  for (size_t i = 0; i < operand_count; ++i)
    if (!is_one_of(operands.type_of(i), {VELTDataTypeFloat16, VELTDataTypeFloat32})) return false;
  return true;
}
bool are_selection_types_valid(VELTDataType type, const Operands& operands) {
  const bool has_condition = operands.type_of(1) == VELTDataTypeBoolean;
  return has_condition && operands.type_of(0) == type && operands.type_of(2) == type && operands.type_of(3) == type;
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
  if (!are_binary_types_valid(params.data_type, operands)) return false;
  const std::array<bool, 3> is_broadcast = {false, params.input_is_scalar[0] != 0, params.input_is_scalar[1] != 0};
  return are_runs_in_bounds<3>(params.runs, operands, *element_byte_sizes, is_broadcast);
}

bool is_valid_operation(const velt_graph_arithmetic_binary_dynamic_params& params, const Operands& operands) {
  return is_supported_type(params.data_type) && all_have_type(operands, params.data_type, 3) &&
         have_supported_ranks(operands, 3);
}

bool is_valid_operation(const velt_graph_arithmetic_ternary_params& params, const Operands& operands) {
  const auto element_byte_sizes = find_element_byte_sizes<4>(operands);
  if (!element_byte_sizes || !are_selection_types_valid(params.data_type, operands)) return false;
  std::array<bool, 4> is_broadcast{};
  for (size_t i = 0; i < 3; ++i) is_broadcast[i + 1] = params.input_is_scalar[i] != 0;
  return are_runs_in_bounds<4>(params.runs, operands, *element_byte_sizes, is_broadcast);
}

bool is_valid_operation(const velt_graph_arithmetic_ternary_dynamic_params& params, const Operands& operands) {
  return are_selection_types_valid(params.data_type, operands) && element_bytes(params.data_type) != 0 &&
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

namespace {

// The kernels of an accelerator for one function and element type. There is one for two vectors, and one for each input
// that can be a scalar.
struct accelerator_kernels {
  VELTDataType type;
  uint32_t function;
  uint32_t vectors, scalar_first, scalar_second;
};

constexpr accelerator_kernels sme_kernels[] = {
    {VELTDataTypeFloat32, VELTArithmeticAdd,
     KERNEL_ARITHMETIC_VADD_FP32_SME2, KERNEL_ARITHMETIC_SVADD_FP32_SME2, KERNEL_ARITHMETIC_VSADD_FP32_SME2},
    {VELTDataTypeFloat32, VELTArithmeticMul,
     KERNEL_ARITHMETIC_VMUL_FP32_SME2, KERNEL_ARITHMETIC_SVMUL_FP32_SME2, KERNEL_ARITHMETIC_VSMUL_FP32_SME2},
    {VELTDataTypeBFloat16, VELTArithmeticAdd,
     KERNEL_ARITHMETIC_VADD_BF16_SME2, KERNEL_ARITHMETIC_SVADD_BF16_SME2, KERNEL_ARITHMETIC_VSADD_BF16_SME2},
    {VELTDataTypeBFloat16, VELTArithmeticMul,
     KERNEL_ARITHMETIC_VMUL_BF16_SME2, KERNEL_ARITHMETIC_SVMUL_BF16_SME2, KERNEL_ARITHMETIC_VSMUL_BF16_SME2}};

// Kernels for generation 3 of the matrix accelerator VXA. The ids for generation 2 are less by 1.
constexpr accelerator_kernels vxa3_kernels[] = {
    {VELTDataTypeFloat32, VELTArithmeticAdd,
     KERNEL_ARITHMETIC_VADD_FP32_VXA3, KERNEL_ARITHMETIC_SVADD_FP32_VXA3, KERNEL_ARITHMETIC_VSADD_FP32_VXA3},
    {VELTDataTypeFloat32, VELTArithmeticMul,
     KERNEL_ARITHMETIC_VMUL_FP32_VXA3, KERNEL_ARITHMETIC_SVMUL_FP32_VXA3, KERNEL_ARITHMETIC_VSMUL_FP32_VXA3},
    {VELTDataTypeFloat16, VELTArithmeticAdd,
     KERNEL_ARITHMETIC_VADD_FP16_VXA3, KERNEL_ARITHMETIC_SVADD_FP16_VXA3, KERNEL_ARITHMETIC_VSADD_FP16_VXA3},
    {VELTDataTypeFloat16, VELTArithmeticMul,
     KERNEL_ARITHMETIC_VMUL_FP16_VXA3, KERNEL_ARITHMETIC_SVMUL_FP16_VXA3, KERNEL_ARITHMETIC_VSMUL_FP16_VXA3},
    {VELTDataTypeBFloat16, VELTArithmeticAdd,
     KERNEL_ARITHMETIC_VADD_BF16_VXA3, KERNEL_ARITHMETIC_SVADD_BF16_VXA3, KERNEL_ARITHMETIC_VSADD_BF16_VXA3},
    {VELTDataTypeBFloat16, VELTArithmeticMul,
     KERNEL_ARITHMETIC_VMUL_BF16_VXA3, KERNEL_ARITHMETIC_SVMUL_BF16_VXA3, KERNEL_ARITHMETIC_VSMUL_BF16_VXA3}};

// Returns the id of an accelerator's kernel for an operation, or nullopt if the accelerator has none.
std::optional<uint32_t> find_accelerator_kernel(std::span<const accelerator_kernels> table, VELTDataType type,
                                                uint32_t function, const std::array<bool, 3>& is_broadcast) {
  for (const accelerator_kernels& entry : table) {
    if (entry.type != type || entry.function != function) continue;
    if (is_broadcast[1]) return entry.scalar_first;
    return is_broadcast[2] ? entry.scalar_second : entry.vectors;
  }
  return std::nullopt;
}

}  // namespace

// Accelerators only have kernels for long runs, and for some functions and types. The generic kernel computes all other
// operations.
uint32_t arithmetic_binary_device_kernel_id(const velt_graph_arithmetic_binary_dynamic_params& params,
                                            const nest_plan<3>& plan, TargetUnit unit) {
  constexpr uint32_t generic_kernel = KERNEL_ARITHMETIC_BINARY;
  constexpr size_t min_accelerated_run_length = 512;
  if (plan.nest.run_length < min_accelerated_run_length) return generic_kernel;
  const VELTDataType type = params.data_type;

  if (unit == TargetUnit::SME) {
    if (params.sme_class != 2) return generic_kernel;    // other matrix extensions have no kernels
    return find_accelerator_kernel(sme_kernels, type, params.function, plan.is_broadcast).value_or(generic_kernel);
  }

  const int vxa_generation = params.matrix_unit_generation;
  const bool supports_type = vxa_generation > 2 || type != VELTDataTypeBFloat16;
  if (vxa_generation < 2 || !supports_type) return generic_kernel;
  const std::optional<uint32_t> vxa3_kernel =
      find_accelerator_kernel(vxa3_kernels, type, params.function, plan.is_broadcast);
  if (!vxa3_kernel) return generic_kernel;
  // The kernel for generation 2 has the id before that for generation 3.
  return vxa_generation == 2 ? *vxa3_kernel - 1 : *vxa3_kernel;
}

namespace {

using unary_params = velt_graph_arithmetic_unary_params;
using unary_dynamic_params = velt_graph_arithmetic_unary_dynamic_params;
using binary_params = velt_graph_arithmetic_binary_params;
using binary_dynamic_params = velt_graph_arithmetic_binary_dynamic_params;
using ternary_params = velt_graph_arithmetic_ternary_params;
using ternary_dynamic_params = velt_graph_arithmetic_ternary_dynamic_params;
using relational_params = velt_graph_relational_params;
using relational_dynamic_params = velt_graph_relational_dynamic_params;

// The following functions return table entries for operations with one, two and three inputs.
using executor = int (*)(const OpCall&);
template <class Params> constexpr KernelInfo unary_row(KernelName name, executor execute) {
  return kernel<Params>(name, {.min_inputs = 1}, execute, deduce_same_shape);
}
template <class Params> constexpr KernelInfo binary_row(KernelName name, executor execute) {
  return kernel<Params>(name, {.min_inputs = 2}, execute, deduce_broadcast_shape);
}
template <class Params> constexpr KernelInfo ternary_row(KernelName name, executor execute) {
  return kernel<Params>(name, {.min_inputs = 3}, execute, deduce_broadcast_shape);
}
constexpr KernelInfo dynamic_binary_row(KernelName name) {
  return binary_row<binary_dynamic_params>(name, execute_arithmetic_binary_dynamic_op);
}

// The following functions return table entries for kernels of accelerators. The executors only log errors.
constexpr KernelInfo accelerator_row(KernelName name, executor execute) {
  return kernel<binary_params>(name, {.min_inputs = 2}, execute);
}
constexpr KernelInfo vxa_row(KernelName name) { return accelerator_row(name, execute_arithmetic_binary_vxa_op); }
constexpr KernelInfo sme_row(KernelName name) { return accelerator_row(name, execute_arithmetic_binary_sme2_op); }
constexpr KernelInfo name_only_row(KernelName name) { return {name}; }

constexpr auto arithmetic_kernel_table = concatenate_tables(
    std::to_array<KernelInfo>({
        fused(run_fused_arithmetic,
              unary_row<unary_params>(named<KERNEL_ARITHMETIC_UNARY>, execute_arithmetic_unary_op)),
        in_place(fused(run_fused_arithmetic, unary_row<unary_dynamic_params>(named<KERNEL_ARITHMETIC_UNARY_DYNAMIC>,
                                                                             execute_arithmetic_unary_dynamic_op))),
        fused(run_fused_arithmetic,
              binary_row<binary_params>(named<KERNEL_ARITHMETIC_BINARY>, execute_arithmetic_binary_op)),
        fused(run_fused_arithmetic, dynamic_binary_row(named<KERNEL_ARITHMETIC_BINARY_DYNAMIC>)),
        dynamic_binary_row(named<KERNEL_ARITHMETIC_BINARY_DYNAMIC_SME2>),
        dynamic_binary_row(named<KERNEL_ARITHMETIC_BINARY_DYNAMIC_VXA2>),
        dynamic_binary_row(named<KERNEL_ARITHMETIC_BINARY_DYNAMIC_VXA3>),
        binary_row<binary_params>(named<KERNEL_ARITHMETIC_UPCONVERT_ADD>, execute_arithmetic_upconvert_add_op),
        ternary_row<ternary_params>(named<KERNEL_ARITHMETIC_TERNARY>, execute_arithmetic_ternary_op),
        ternary_row<ternary_dynamic_params>(named<KERNEL_ARITHMETIC_TERNARY_DYNAMIC>,
                                            execute_arithmetic_ternary_dynamic_op),
        binary_row<relational_params>(named<KERNEL_RELATIONAL>, execute_relational_op),
        binary_row<relational_dynamic_params>(named<KERNEL_RELATIONAL_DYNAMIC>, execute_relational_dynamic_op),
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
