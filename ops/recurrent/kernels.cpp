// The kernel table entries of recurrent layers: their executors, shape inference, and checks of their serialized
// parameters.
#include "graph/runtime/shape_routines.h"
#include "kernels/activation/activation.h"
#include "kernels/recurrent/gru_gates.h"
#include "ops/absent_hardware/absent.h"
#include "ops/recurrent/records.h"
#include "ops/recurrent/recurrent_exec.h"

namespace velt {
namespace {

bool is_known_activation(uint32_t function) {
  return function == VELTActivationFunctionIdentity ||
         is_graph_activation(static_cast<VELTActivationFunction>(function));
}

// Writes the shape of an output. Returns the status of `write_output_shape`.
int write_valid_shape(const ShapeCall& call, const QEF::shape& shape, size_t output) {
  const std::string no_error_text;
  return write_output_shape(call, no_error_text, shape, output);
}

// Whether a GRU has a recurrent bias that the reset gate multiplies, and a separate input bias.
bool has_separate_biases(const gru_params& params) {
  return params.reset_after == 1 && params.layer.has_bias == 1 && params.has_input_bias == 1;
}

// Deduces the shapes of a recurrent layer of any kind. The serialized parameters of all kinds begin with an
// `rnn_params`. The outputs are the hidden states of the steps, the final states and the scratch tensor.
int deduce_recurrent_shape(const ShapeCall& call) {
  const auto& layer = op_params<rnn_params>(call);
  const QEF::shape x = input_sizes(call, 0), initial_h = input_sizes(call, 1);
  if (x.rank != 3 || initial_h.rank != 2) return -1;
  const int64_t steps = x[0], batch = x[1], inputs = x[2], units = initial_h[1];
  const int64_t output_steps = layer.output_sequence ? steps : 1;
  if (const int status = write_valid_shape(call, {output_steps, batch, units}, 0)) return status;
  const size_t scratch_index = call.op.output_count - 1;
  for (size_t i = 1; i < scratch_index; ++i) {
    if (const int status = write_valid_shape(call, {batch, units}, i)) return status;
  }
  const uint32_t kernel = kernel_id_without_sme(call.op.kernel_id);
  const recurrent_sizes sizes = {
      .steps = steps,
      .batch = batch,
      .units = units,
      .inputs = inputs,
      .directions = layer.direction == recurrent_direction::both ? 2u : 1u,
      .has_separate_biases = kernel == KERNEL_GRU && has_separate_biases(op_params<gru_params>(call))};
  const VELTDataType type = get_tensor_data_type(call.context, call.input());
  return write_valid_shape(call, {recurrent_scratch_size(kernel, type, sizes)}, scratch_index);
}

// Deduces the shapes of the new hidden and cell state of a single LSTM step.
int deduce_step_shape(const ShapeCall& call) {
  const QEF::shape initial_c = input_sizes(call, 2);
  if (const int status = write_valid_shape(call, initial_c, 0)) return status;
  return write_valid_shape(call, initial_c, 1);
}

}  // namespace

static bool is_valid_operation(const rnn_params& params, const Operands& operands) {
  if (!is_known_activation(params.activation)) return false;
  const uint32_t kernel = kernel_id_without_sme(operands.op.kernel_id);
  if (kernel == KERNEL_LSTM_ELEMENTWISE) return true;            // the executor checks its operands
  const bool can_be_bidirectional = kernel == KERNEL_LSTM || kernel == KERNEL_LSTM_MERGED_WEIGHTS;
  const uint32_t max_direction = can_be_bidirectional ? 2 : 1;
  return params.direction <= max_direction && operands.input(0).rank == 3 && operands.input(1).rank == 2 &&
         operands.output(0).rank == 3 && operands.output(1).rank == 2;
}
static bool is_valid_operation(const gru_params& params, const Operands& operands) {
  return is_known_activation(params.recurrent_activation) && is_valid_operation(params.layer, operands);
}
static bool is_valid_operation(const lstm_params& params, const Operands& operands) {
  const bool is_valid_clip = params.clip >= 0;                   // false for a NaN
  return is_known_activation(params.recurrent_activation) && is_known_activation(params.cell_activation) &&
         params.has_peephole != 1 && is_valid_clip && is_valid_operation(params.layer, operands);
}

// Whether a fused GRU operation is valid. Its type must be supported, and all tensors must have this type, the same
// static shape, and contiguous rows.
static bool is_valid_operation(const gru_fused_params& params, const Operands& operands) {
  if (!supports_gru_gates(gru_pass_of(operands.op.kernel_id), params.type)) return false;
  const view last_input = make_tensor_shape_view(operands.graph, operands.input(operands.input_count() - 1));
  for (size_t i = 0; i < operands.output_count() + operands.input_count(); ++i) {
    const view shape = make_tensor_shape_view(operands.graph, operands[i]);
    if (!operands.is_static(operands[i]) || shape.rank != 2) return false;
    if (shape.data_type != params.type || !have_same_sizes(shape, last_input)) return false;
    const bool has_contiguous_rows = shape.size[1] <= 1 || shape.stride[1] == 1;
    if (!has_contiguous_rows) return false;
  }
  return true;
}

namespace {

constexpr KernelInfo gru_fused_kernel(KernelName name, OperandLimits operand_limits) {
  return kernel<gru_fused_params>(name, operand_limits, execute_gru_fused_op);
}

template <class Record>
constexpr KernelInfo layer_kernel(KernelName name, OperandLimits operand_limits,
                                  int (*execute)(const OpCall&) = execute_for_absent_hardware) {
  return kernel<Record>(name, operand_limits, execute, deduce_recurrent_shape);
}

constexpr KernelInfo kernel_table[] = {
    gru_fused_kernel(named<KERNEL_GRU_FUSED>, {.min_inputs = 7}),
    gru_fused_kernel(named<KERNEL_GRU_FUSED_TRAIN>, {.min_outputs = 5, .min_inputs = 7}),
    gru_fused_kernel(named<KERNEL_GRU_FUSED_UPDATE_GATE_BACKWARD>, {.min_inputs = 4}),
    gru_fused_kernel(named<KERNEL_GRU_FUSED_UPDATE_GATE_BACKWARD_VXA2>, {.min_inputs = 4}),
    gru_fused_kernel(named<KERNEL_GRU_FUSED_UPDATE_GATE_BACKWARD_VXA3>, {.min_inputs = 4}),
    gru_fused_kernel(named<KERNEL_GRU_FUSED_RESET_GATE_BACKWARD>, {.min_outputs = 3, .min_inputs = 5}),
    gru_fused_kernel(named<KERNEL_GRU_FUSED_RESET_GATE_BACKWARD_VXA2>, {.min_outputs = 3, .min_inputs = 5}),
    gru_fused_kernel(named<KERNEL_GRU_FUSED_RESET_GATE_BACKWARD_VXA3>, {.min_outputs = 3, .min_inputs = 5}),
    layer_kernel<rnn_params>(named<KERNEL_RNN>, {.min_outputs = 3, .min_inputs = 4}, execute_recurrent_op),
    layer_kernel<lstm_params>(named<KERNEL_LSTM>, {.min_outputs = 4, .min_inputs = 5}, execute_recurrent_op),
    layer_kernel<gru_params>(named<KERNEL_GRU>, {.min_outputs = 3, .min_inputs = 4}, execute_recurrent_op),
    layer_kernel<rnn_params>(named<KERNEL_RNN_MERGED_WEIGHTS>, {.min_outputs = 3, .min_inputs = 3},
                             execute_recurrent_op),
    layer_kernel<lstm_params>(named<KERNEL_LSTM_MERGED_WEIGHTS>, {.min_outputs = 4, .min_inputs = 4},
                              execute_recurrent_op),
    layer_kernel<rnn_params>(named<KERNEL_RNN_SME>, {.min_outputs = 3, .min_inputs = 4}),
    layer_kernel<lstm_params>(named<KERNEL_LSTM_SME>, {.min_outputs = 4, .min_inputs = 5}),
    layer_kernel<gru_params>(named<KERNEL_GRU_SME>, {.min_outputs = 3, .min_inputs = 4}),
    layer_kernel<rnn_params>(named<KERNEL_RNN_MERGED_WEIGHTS_SME>, {.min_outputs = 3, .min_inputs = 3}),
    layer_kernel<lstm_params>(named<KERNEL_LSTM_MERGED_WEIGHTS_SME>, {.min_outputs = 4, .min_inputs = 4}),
    kernel<lstm_params>(named<KERNEL_LSTM_ELEMENTWISE>, {.min_outputs = 2, .min_inputs = 3},
                        execute_lstm_elementwise_op, deduce_step_shape),
};

}  // namespace

extern const std::span<const KernelInfo> recurrent_kernels = kernel_table;

}  // namespace velt
