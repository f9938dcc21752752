#include "ops/arithmetic/arithmetic_exec.h"

#include "foundation/call_memory.h"
#include "foundation/element.h"
#include "foundation/message.h"
#include "ops/arithmetic/records.h"
#include "ops/arithmetic/run_kernel.h"

#include <cmath>

namespace velt {
namespace {

// Stores the addresses of the operation's output and inputs in `operands`. Returns false if one of them has no data.
template <size_t N> bool load_data_pointers(const OpCall& call, kernel_operands<N>& operands) {
  for (size_t i = 0; i < N; ++i) {
    operands.data[i] = call.data(i);
    if (!operands.data[i]) return false;
  }
  return true;
}

// Copies inputs whose elements are needed after the output has overwritten them. This happens if the output shares the
// memory of an input with a dynamic size, and this input is broadcast. With static sizes, the compiler excludes this.
// `operands` then refers to the returned copies, which must outlive the execution.
template <size_t N>
std::array<call_vector<std::byte>, N> copy_overwritten_inputs(const OpCall& call, size_t output_element_count,
                                                              kernel_operands<N>& operands) {
  std::array<call_vector<std::byte>, N> copies;
  for (size_t i = 1; i < N; ++i) {
    if (operands.data[i] != operands.data[0]) continue;
    const view input = make_tensor_view(call.context, call.input(i - 1));
    const bool is_broadcast = element_count(input) != output_element_count;
    if (!is_broadcast) continue;
    const auto* const data = static_cast<const std::byte*>(input.data);
    const size_t byte_size = spanned_elements(input).value() * element_bytes(input.data_type);
    copies[i].assign(data, data + byte_size);
    operands.data[i] = copies[i].data();
  }
  return copies;
}

// Executes an operation. `Plan` is `serialized_plan` for static shapes, and `nest_plan` for dynamic shapes. If one
// kernel call computes the whole operation, this call is cached, so that it can be repeated.
template <size_t N, class Plan>
void run_kernel_and_cache_call(const OpCall& call, const arithmetic_kernel& kernel, const Plan& plan,
                               const kernel_operands<N>& operands) {
  const size_t n = plan.element_count();
  // Most operations consist of a single run of contiguous elements, which one kernel call computes.
  constexpr size_t thread_count = 1;
  if (is_single_run(plan) && !exceeds_caches(n * element_bytes(operands.type[0]), thread_count)) {
    const auto kernel_function = kernel.compute_elements[broadcast_mask_of(plan.is_broadcast)];
    kernel_function(operands.data[0], &operands.data[1], n);
    // `data` has the addresses of the N operands, followed by those of the function's constants, if there are any. A
    // call with constants can't be repeated, because the constants are on the stack of the calling function.
    const bool has_constants = N < 4 && operands.data[N];
    if (!has_constants) call.cache_call(kernel_function, operands.data, n);
    return;
  }
  constexpr bool has_static_shapes = std::is_same_v<Plan, serialized_plan<N>>;
  if constexpr (has_static_shapes) {
    velt::run_kernel(kernel, plan.deserialize(), operands);
  } else {
    kernel_operands<N> safe_operands = operands;
    const auto copies = copy_overwritten_inputs(call, n, safe_operands);   // owns memory of `safe_operands`
    velt::run_kernel(kernel, plan, safe_operands);
  }
}

// Logs why `input` can't be broadcast to `output`. Their sizes differ in dimension `axis` of the input.
void log_broadcast_error(const OpCall& call, const view& input, const view& output, size_t axis,
                         const char* message_prefix) {
  if (input.rank > output.rank) {
    call.fail(error, "%s: I/O tensor layout mismatch.", message_prefix);
  } else {
    const size_t output_axis = output.rank - input.rank + axis;
    call.fail(error, "%s: input size[%zu]=%zu does not equal output size of %zu or 1", message_prefix, axis,
              input.size[axis], output.size[output_axis]);
  }
  call.fail(error, "%s: Broadcast failed.", message_prefix);
}

// Loads the shapes of the operands, with the output first. Returns false if an input can't be broadcast to the output,
// after logging errors that begin with `message_prefix`.
template <size_t N>
bool load_broadcast_shapes(const OpCall& call, std::array<view, N>& operands, const char* message_prefix) {
  if (!load_operand_shapes(call, operands)) return false;
  const view& output = operands[0];
  for (size_t i = 1; i < N; ++i) {
    const std::optional<size_t> mismatched_axis = find_mismatched_axis(operands[i], output);
    if (!mismatched_axis) continue;
    log_broadcast_error(call, operands[i], output, *mismatched_axis, message_prefix);
    return false;
  }
  return true;
}

// Plans a selection or comparison with dynamic shapes. Their results are exact, so they don't depend on how dimensions
// are merged into runs. Returns false after an error.
template <size_t N>
bool plan_exact_operation(const OpCall& call, bool single_thread, const char* message_prefix, nest_plan<N>& new_plan) {
  std::array<view, N> operands;
  if (!load_broadcast_shapes(call, operands, message_prefix)) return false;
  new_plan = plan_elementwise<N>(operands, axis_merge_order::any, {.single_thread = single_thread});
  return true;
}

constexpr char arithmetic_prefix[] = "VELT Arithmetic";
constexpr char no_sme_message[] = "Arithmetic: Attempting to use SME kernel in OS where SME is not supported.";

// --- One input ---

constexpr bool uses_constants(uint32_t function) { return function >= VELTArithmeticInverseWithEps; }

// Returns the value of a constant of a function. If the operation has the input `input_index`, this is the value of the
// input, and otherwise `stored_value`.
float load_constant(const OpCall& call, size_t input_index, float stored_value) {
  if (input_index >= call.input_count()) return stored_value;
  return get_tensor_scalar_as_float(call.context, call.input(input_index)).value_or(stored_value);
}

// Prevents small constants from being rounded to 0 in fp16. An epsilon that protects a logarithm or a quotient from 0
// would have no effect otherwise.
float avoid_underflow(VELTDataType type, float x) {
  constexpr float min_fp16_magnitude = 0x1p-24f;          // smallest positive fp16 number
  const bool would_underflow = type == VELTDataTypeFloat16 && x != 0 && std::abs(x) < min_fp16_magnitude;
  return would_underflow ? std::copysign(min_fp16_magnitude, x) : x;
}

// Executes a function with one input, and up to two constants such as an epsilon or bounds. `plan` has the loops over
// the elements: those that the graph stores, or new ones if the shapes are dynamic.
template <class Record, class Plan> int execute_unary(const OpCall& call, const Record& params, const Plan& plan) {
  if (plan.element_count() == 0) return 0;
  kernel_operands<2> operands(params.data_type);
  if (!load_data_pointers(call, operands)) return -1;
  unary_kernel unary = find_unary_kernel(call);
  if (!unary.kernel) return -1;
  if (uses_constants(params.function)) {         // `data` has space for them after the output and the input
    operands.data[2] = &unary.constants[0];
    operands.data[3] = &unary.constants[1];
  }
  run_kernel_and_cache_call(call, *unary.kernel, plan, operands);
  return 0;
}

// --- Two inputs ---

const arithmetic_kernel* find_binary_kernel(const OpCall& call, VELTDataType type, uint32_t function) {
  const arithmetic_kernel* kernel = get_binary_arithmetic_kernel(type, function);
  if (!kernel) call.fail(error, "Arithmetic: Cannot find binary kernel.");
  return kernel;
}

serialized_plan<3> make_serialized_plan(const velt_graph_arithmetic_binary_params& params) {
  const auto& is_scalar = params.input_is_scalar;
  return {.runs = params.runs, .is_broadcast = {false, is_scalar[0] != 0, is_scalar[1] != 0}};
}

template <class Record, class Plan> int execute_binary(const OpCall& call, const Record& params, const Plan& plan) {
  if (plan.element_count() == 0) return 0;
  kernel_operands<3> operands(params.data_type);
  if (!load_data_pointers(call, operands))
    return call.fail(
        error, "VELT Binary Arithmetic received null pointer for either one of the operands or results data.");
  const arithmetic_kernel* kernel = find_binary_kernel(call, params.data_type, params.function);
  if (!kernel) return -1;
  run_kernel_and_cache_call(call, *kernel, plan, operands);
  return 0;
}

// Returns the unit to which the compiler has assigned a binary operation with dynamic shapes.
TargetUnit target_unit_of_dynamic_kernel(uint32_t kernel_id) {
  switch (kernel_id) {
    case KERNEL_ARITHMETIC_BINARY_DYNAMIC: return TargetUnit::Default;
    case KERNEL_ARITHMETIC_BINARY_DYNAMIC_SME2: return TargetUnit::SME;
    default: return TargetUnit::VXA;
  }
}

// Returns the order in which dimensions are merged into runs. The results of basic arithmetic don't depend on it, so
// runs can be as long as possible. But if a graph was compiled for an accelerator, this processor only executes short
// runs (see `arithmetic_binary_device_kernel_id`), so they must not become longer.
axis_merge_order find_merge_order(const velt_graph_arithmetic_binary_dynamic_params& params) {
  const bool is_for_accelerator = params.matrix_unit_generation != 0 || params.sme_class != 0;
  if (is_for_accelerator || !is_basic_arithmetic_function(params.function)) return axis_merge_order::last_axis_first;
  return axis_merge_order::any;
}

// Plans a binary operation for the current shapes. Returns false after an error: the shapes don't match, or the
// operation would run on an accelerator that this processor doesn't have.
bool plan_binary(const OpCall& call, const velt_graph_arithmetic_binary_dynamic_params& params,
                 nest_plan<3>& new_plan) {
  std::array<view, 3> operands;
  if (!load_broadcast_shapes(call, operands, arithmetic_prefix)) return false;
  const bool is_transcendental = is_transcendental_arithmetic_function(params.function);
  new_plan = plan_elementwise<3>(operands, find_merge_order(params),
                                 {.is_transcendental = is_transcendental, .single_thread = params.single_thread != 0});
  if (new_plan.nest.run_length == 0) return true;

  const TargetUnit unit = target_unit_of_dynamic_kernel(call.op.kernel_id);
  const uint32_t kernel_id = arithmetic_binary_device_kernel_id(params, new_plan, unit);
  if (kernel_id == KERNEL_ARITHMETIC_BINARY) return true;
  const bool is_vxa_kernel = kernel_id >= KERNEL_ARITHMETIC_VADD_FP32_VXA2;      // SME kernels have lower ids
  if (is_vxa_kernel) log_graph_message(call.context, unsupported, "Unsupported binary arithmetic kernel routine.");
  else call.fail(error, no_sme_message);
  return false;
}

// --- Three inputs ---

serialized_plan<4> make_serialized_plan(const velt_graph_arithmetic_ternary_params& params) {
  const auto& is_scalar = params.input_is_scalar;
  return {.runs = params.runs, .is_broadcast = {false, is_scalar[0] != 0, is_scalar[1] != 0, is_scalar[2] != 0}};
}

template <class Record, class Plan> int execute_ternary(const OpCall& call, const Record& params, const Plan& plan) {
  if (plan.element_count() == 0) return 0;
  kernel_operands<4> operands(params.data_type);
  operands.type[1] = VELTDataTypeBoolean;
  if (!load_data_pointers(call, operands)) return -1;
  if (params.function != VELTArithmeticSelect)
    return call.fail(error, "Ternary function not implemented in VELTGraph.");
  const arithmetic_kernel* kernel = get_ternary_arithmetic_kernel(params.data_type, params.function);
  if (!kernel) return -1;
  run_kernel_and_cache_call(call, *kernel, plan, operands);
  return 0;
}

// --- Comparisons ---

// Compares two tensors whose shapes may be dynamic. The plan has the loops over the elements, and is cached until a
// shape changes.
int execute_comparison(const OpCall& call, uint32_t comparison, bool single_thread) {
  const CachedPlan<nest_plan<3>> plan(call, [&](nest_plan<3>& new_plan) {
    return plan_exact_operation(call, single_thread, "VELT Compare", new_plan);
  });
  if (!plan) return -1;
  if (plan->element_count() == 0) return 0;
  const VELTDataType type = get_tensor_data_type(call.context, call.input());
  kernel_operands<3> operands(type);
  operands.type[0] = VELTDataTypeBoolean;
  const arithmetic_kernel* kernel = get_comparison_kernel(type, comparison);
  if (!kernel || !load_data_pointers(call, operands)) return -1;
  run_kernel_and_cache_call(call, *kernel, *plan, operands);
  return 0;
}

}  // namespace

// Returns the kernel of a function with one input, and the function's constants, such as an epsilon or bounds, in the
// type of the elements. A constant is stored in the graph, or an input of the operation.
unary_kernel find_unary_kernel(const OpCall& call) {
  // The parameters for static shapes begin with the same fields as those for dynamic shapes, so this struct can be used
  // for both.
  const auto& params = op_params<velt_graph_arithmetic_unary_dynamic_params>(call);
  const VELTDataType type = params.data_type;
  if (!uses_constants(params.function))
    return {.kernel = get_unary_arithmetic_kernel(type, params.function), .constants = {}};

  const bool uses_epsilon = params.function <= VELTArithmeticLogWithEps;       // later functions use alpha and beta
  const float stored_first_constant = uses_epsilon ? params.epsilon : params.alpha;
  constexpr size_t first_constant_input = 1, second_constant_input = 2;
  const float first_constant = load_constant(call, first_constant_input, stored_first_constant);
  const float second_constant = load_constant(call, second_constant_input, params.beta);
  // Only the first constant can be an epsilon, which must not be rounded to 0.
  return {.kernel = get_constant_arithmetic_kernel(type, params.function),
          .constants = {convert_constant(type, avoid_underflow(type, first_constant)),
                        convert_constant(type, second_constant)}};
}

int execute_arithmetic_unary_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_arithmetic_unary_params>(call);
  return execute_unary(call, params, serialized_plan<2>{params.runs});
}

// Executes a function with one input whose shape is dynamic. The plan has the loops over the elements, and is cached
// until a shape changes.
int execute_arithmetic_unary_dynamic_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_arithmetic_unary_dynamic_params>(call);
  const CachedPlan<nest_plan<2>> plan(call, [&](nest_plan<2>& new_plan) {
    std::array<view, 2> operands;
    if (!load_operand_shapes(call, operands) || !have_same_sizes(operands[0], operands[1])) return false;
    const bool is_transcendental = is_transcendental_arithmetic_function(params.function);
    const bool single_thread = params.single_thread != 0;
    new_plan = plan_elementwise<2>(operands, axis_merge_order::last_axis_first,
                                   {.is_transcendental = is_transcendental, .single_thread = single_thread});
    return true;
  });
  return plan ? execute_unary(call, params, *plan) : -1;
}

int execute_arithmetic_binary_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_arithmetic_binary_params>(call);
  return execute_binary(call, params, make_serialized_plan(params));
}

int execute_arithmetic_binary_dynamic_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_arithmetic_binary_dynamic_params>(call);
  const CachedPlan<nest_plan<3>> plan(call,
                                      [&](nest_plan<3>& new_plan) { return plan_binary(call, params, new_plan); });
  return plan ? execute_binary(call, params, *plan) : -1;
}

// Adds two tensors of different types, such as fp16 and fp32. The graph has stored the loops over the elements in
// `params.runs`, and their `contig_size` is 0 if there are no elements.
int execute_arithmetic_upconvert_add_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_arithmetic_binary_params>(call);
  if (params.runs.contig_size == 0) return 0;
  kernel_operands<3> operands;
  for (size_t i = 0; i < 3; ++i)
    operands.type[i] = get_tensor_data_type(call.context, get_op_tensor(call.context, call.op, i));
  if (!load_data_pointers(call, operands)) return -1;
  const auto& [output_type, a_type, b_type] = operands.type;
  const arithmetic_kernel* kernel = get_mixed_add_kernel(output_type, a_type, b_type);
  if (!kernel) return -1;
  run_kernel_and_cache_call(call, *kernel, make_serialized_plan(params), operands);
  return 0;
}

int execute_arithmetic_binary_vxa_op(const OpCall& call) {
  const VELTDataType type = op_params<velt_graph_arithmetic_binary_params>(call).data_type;
  if (is_floating(type))
    return call.fail(error, "Arithmetic: Attempting to use VXA2 kernel on non-VXA hardware");
  log_graph_message(call.context, unsupported,
                    "Attempted to execute unsupported data type for VXA binary arithmetic op.");
  return -1;
}

int execute_arithmetic_binary_sme2_op(const OpCall& call) {
  const bool is_static = call.op.kernel_id != KERNEL_ARITHMETIC_BINARY_DYNAMIC_SME2;
  if (is_static && op_params<velt_graph_arithmetic_binary_params>(call).runs.contig_size == 0) return 0;
  return call.fail(error, no_sme_message);
}

int execute_arithmetic_ternary_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_arithmetic_ternary_params>(call);
  return execute_ternary(call, params, make_serialized_plan(params));
}

int execute_arithmetic_ternary_dynamic_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_arithmetic_ternary_dynamic_params>(call);
  const CachedPlan<nest_plan<4>> plan(call, [&](nest_plan<4>& new_plan) {
    return plan_exact_operation(call, params.single_thread, arithmetic_prefix, new_plan);
  });
  return plan ? execute_ternary(call, params, *plan) : -1;
}

int execute_relational_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_relational_params>(call);
  return execute_comparison(call, params.head.comparison, params.head.single_thread);
}

int execute_relational_dynamic_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_relational_dynamic_params>(call);
  const int result = execute_comparison(call, params.comparison, params.single_thread);
  if (result != 0) log_graph_message(call.context, error, "An error occurred while executing relational ops");
  return result;
}

}  // namespace velt
