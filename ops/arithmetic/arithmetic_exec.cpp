#include "ops/arithmetic/arithmetic_exec.h"

#include "foundation/element.h"
#include "ops/arithmetic/records.h"

namespace velt {
namespace {

template <size_t N> struct run_time_operands {
  std::array<kernel_operand, N> data{};
  std::array<operand_shape, N> shape{};
  std::array<view, N> views;
  std::array<std::array<int64_t, max_rank>, N> size, stride;
  bool empty = false;
};

// The operands of an operation whose shapes are known only now; false when they don't fit each other.
template <size_t N> bool load_operands(const OpCall& call, run_time_operands<N>& operands) {
  for (size_t i = 0; i < N; ++i) {
    const IR::SerializedTensor& tensor = get_op_tensor(call.context, call.op, i);
    if (has_unknown_size(call.context, tensor)) return false;
    view& v = operands.views[i] = make_tensor_shape_view(call.context, tensor);
    std::copy_n(v.size, v.rank, operands.size[i].begin());
    std::copy_n(v.stride, v.rank, operands.stride[i].begin());
    operands.shape[i] = {std::span(operands.size[i]).first(v.rank), std::span(operands.stride[i]).first(v.rank)};
  }
  if (!broadcasts(operands.shape)) return false;
  operands.empty = element_count(operands.views[0]) == 0;
  if (operands.empty) return true;
  for (size_t i = 0; i < N; ++i) {
    operands.data[i] = {get_tensor_data(call.context, get_op_tensor(call.context, call.op, i)),
                        element_bytes(operands.views[i].data_type)};
    if (!operands.data[i].data) return false;
  }
  return true;
}

// The operands of an operation whose plan is stored; false when one has no data.
template <size_t N> bool load_operands(const OpCall& call, std::array<kernel_operand, N>& operands) {
  for (size_t i = 0; i < N; ++i) {
    const IR::SerializedTensor& tensor = get_op_tensor(call.context, call.op, i);
    operands[i] = {get_tensor_data(call.context, tensor), element_bytes(get_tensor_data_type(call.context, tensor))};
    if (!operands[i].data) return false;
  }
  return true;
}

template <size_t N> run_plan<N> plan_now(const run_time_operands<N>& operands, uint32_t function, bool single_thread) {
  return plan_elementwise(operands.shape, PlanForm::at_run_time, is_transcendental_arithmetic_function(function), single_thread);
}

// --- One input ---

float first_element(const OpCall& call, size_t input, float otherwise) {
  if (input >= call.input_count()) return otherwise;
  const IR::SerializedTensor& tensor = call.input(input);
  const void* data = get_tensor_data(call.context, tensor);
  if (!data) return otherwise;
  switch (get_tensor_data_type(call.context, tensor)) {
    case VELTDataTypeFloat32: return *static_cast<const float*>(data);
    case VELTDataTypeBFloat16: return to_float(*static_cast<const bf16*>(data));
    default: return to_float(*static_cast<const half*>(data));
  }
}

// Runs a function with the constants of its record, or of the inputs that stand for them.
template <class Record>
int run_unary(const OpCall& call, const Record& record, const run_plan<2>& plan, const std::array<kernel_operand, 2>& operands) {
  if (record.function < VELTArithmeticInverseWithEps) {
    const arithmetic_kernel* kernel = get_unary_arithmetic_kernel(record.data_type, record.function);
    if (!kernel) return -1;
    run_kernel(*kernel, plan, operands);
    return 0;
  }
  const arithmetic_kernel* kernel = get_constant_arithmetic_kernel(record.data_type, record.function);
  if (!kernel) return -1;
  const bool with_epsilon = record.function <= VELTArithmeticLogWithEps;
  const element_constant constants[2] = {
      to_element(record.data_type, first_element(call, 1, with_epsilon ? record.epsilon : record.alpha)),
      to_element(record.data_type, first_element(call, 2, record.beta))};
  run_pieces(plan, [&](const auto& offset, size_t n) {
    const auto place = [&](size_t i) {
      return static_cast<std::byte*>(operands[i].data) + offset[i] * static_cast<ptrdiff_t>(operands[i].element_size);
    };
    const void* in[3] = {place(1), &constants[0], &constants[1]};
    kernel->run[0](place(0), in, n);
  });
  return 0;
}

// --- Two inputs ---

const arithmetic_kernel* binary_kernel(const OpCall& call, VELTDataType type, uint32_t function) {
  const arithmetic_kernel* kernel = get_binary_arithmetic_kernel(type, function);
  if (!kernel) call.fail(8, "Arithmetic: Cannot find binary kernel.");
  return kernel;
}

// Comparisons come out the same for any runs, so they take the longest ones.
int run_comparison(const run_time_operands<3>& operands, uint32_t comparison, bool single_thread) {
  if (operands.empty) return 0;
  const arithmetic_kernel* kernel = get_comparison_kernel(operands.views[1].data_type, comparison);
  if (!kernel) return -1;
  run_kernel(*kernel, plan_elementwise(operands.shape, PlanForm::stored, false, single_thread), operands.data);
  return 0;
}

}  // namespace

int execute_arithmetic_unary_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_arithmetic_unary_params>(call);
  if (record.runs.contig_size == 0) return 0;
  std::array<kernel_operand, 2> operands;
  return load_operands(call, operands) ? run_unary(call, record, load_runs(record.runs), operands) : -1;
}

int execute_arithmetic_unary_dynamic_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_arithmetic_unary_dynamic_params>(call);
  run_time_operands<2> operands;
  if (!load_operands(call, operands)) return -1;
  if (operands.empty) return 0;
  for (size_t k = 0; k < operands.views[0].rank; ++k)
    if (operands.views[1].rank != operands.views[0].rank || operands.views[1].size[k] != operands.views[0].size[k]) return -1;
  return run_unary(call, record, plan_now(operands, record.function, record.single_thread), operands.data);
}

int execute_arithmetic_binary_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_arithmetic_binary_params>(call);
  if (record.runs.contig_size == 0) return 0;
  std::array<kernel_operand, 3> operands;
  if (!load_operands(call, operands))
    return call.fail(8, "VELT Binary Arithmetic received null pointer for either one of the operands or results data.");
  const arithmetic_kernel* kernel = binary_kernel(call, record.data_type, record.function);
  if (!kernel) return -1;
  run_plan<3> plan = load_runs(record.runs);
  plan.fixed = {false, record.input_is_scalar[0] != 0, record.input_is_scalar[1] != 0};
  run_kernel(*kernel, plan, operands);
  return 0;
}

int execute_arithmetic_binary_dynamic_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_arithmetic_binary_dynamic_params>(call);
  run_time_operands<3> operands;
  if (!load_operands(call, operands)) return -1;
  if (operands.empty) return 0;
  const run_plan<3> plan = plan_now(operands, record.function, record.single_thread);
  const uint32_t unit = call.op.kernel_id == 0x10000c ? 3 : call.op.kernel_id == 0x102 ? 1 : 2;
  const uint32_t id = arithmetic_binary_device_kernel_id(record.matrix_unit_generation, record.sme_class, record.function,
                                                         plan.nest.run, plan.fixed[1], plan.fixed[2], record.data_type, unit);
  if (id >= 0x1000000) return log_graph_message(call.context, 2, "Unsupported binary arithmetic kernel routine."), -1;
  if (id != 0x101) return execute_arithmetic_binary_sme2_op(call);
  const arithmetic_kernel* kernel = binary_kernel(call, record.data_type, record.function);
  if (!kernel) return -1;
  run_kernel(*kernel, plan, operands.data);
  return 0;
}

int execute_arithmetic_upconvert_add_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_arithmetic_binary_params>(call);
  if (record.runs.contig_size == 0) return 0;
  std::array<kernel_operand, 3> operands;
  if (!load_operands(call, operands)) return -1;
  const auto type = [&](size_t i) { return get_tensor_data_type(call.context, get_op_tensor(call.context, call.op, i)); };
  const arithmetic_kernel* kernel = get_mixed_add_kernel(type(0), type(1), type(2));
  if (!kernel) return -1;
  run_plan<3> plan = load_runs(record.runs);
  plan.fixed = {false, record.input_is_scalar[0] != 0, record.input_is_scalar[1] != 0};
  run_kernel(*kernel, plan, operands);
  return 0;
}

int execute_arithmetic_binary_vxa_op(const OpCall& call) {
  const VELTDataType type = op_params<velt_graph_arithmetic_binary_params>(call).data_type;
  if (type == VELTDataTypeFloat16 || type == VELTDataTypeFloat32 || type == VELTDataTypeBFloat16)
    return call.fail(8, "Arithmetic: Attempting to use VXA2 kernel on non-VXA hardware");
  return log_graph_message(call.context, 2, "Attempted to execute unsupported data type for VXA binary arithmetic op."), -1;
}

int execute_arithmetic_binary_sme2_op(const OpCall& call) {
  const bool is_static = call.op.kernel_id != 0x10000c;
  if (is_static && op_params<velt_graph_arithmetic_binary_params>(call).runs.contig_size == 0) return 0;
  return call.fail(8, "Arithmetic: Attempting to use SME kernel in OS where SME is not supported.");
}

int execute_arithmetic_ternary_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_arithmetic_ternary_params>(call);
  if (record.runs.contig_size == 0) return 0;
  std::array<kernel_operand, 4> operands;
  if (!load_operands(call, operands)) return -1;
  if (record.function != VELTArithmeticSelect) return call.fail(8, "Ternary function not implemented in VELTGraph.");
  const arithmetic_kernel* kernel = get_ternary_arithmetic_kernel(record.data_type, record.function);
  if (!kernel) return -1;
  run_plan<4> plan = load_runs(record.runs);
  for (size_t i = 0; i < 3; ++i) plan.fixed[i + 1] = record.input_is_scalar[i] != 0;
  run_kernel(*kernel, plan, operands);
  return 0;
}

int execute_arithmetic_ternary_dynamic_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_arithmetic_ternary_dynamic_params>(call);
  run_time_operands<4> operands;
  if (!load_operands(call, operands)) return -1;
  if (operands.empty) return 0;
  if (record.function != VELTArithmeticSelect) return call.fail(8, "Ternary function not implemented in VELTGraph.");
  const arithmetic_kernel* kernel = get_ternary_arithmetic_kernel(record.data_type, record.function);
  if (!kernel) return -1;
  // Which runs are taken makes no difference to a choice.
  run_kernel(*kernel, plan_elementwise(operands.shape, PlanForm::stored, false, record.single_thread), operands.data);
  return 0;
}

int execute_relational_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_relational_params>(call);
  run_time_operands<3> operands;
  return load_operands(call, operands) ? run_comparison(operands, record.head.comparison, record.head.single_thread) : -1;
}

int execute_relational_dynamic_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_relational_dynamic_params>(call);
  run_time_operands<3> operands;
  return load_operands(call, operands) ? run_comparison(operands, record.comparison, record.single_thread) : -1;
}

}  // namespace velt
