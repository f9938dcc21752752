// The kernel table entries of recurrent layers: their executors, shape inference, and checks of their serialized
// parameters.
#include "graph/runtime/shape_routines.h"
#include "kernels/activation/activation.h"
#include "kernels/recurrent/gru_gates.h"
#include "ops/absent_hardware/absent.h"
#include "ops/recurrent/records.h"
#include "ops/recurrent/recurrent_exec.h"

#include <cmath>

namespace velt {
namespace {

bool is_known_activation(uint32_t function) {
  return function == VELTActivationFunctionIdentity ||
         is_graph_activation(static_cast<VELTActivationFunction>(function));
}

// Deduces the shapes of a recurrent layer of any kind. The serialized parameters of all kinds begin with an
// `rnn_params`.
int deduce_recurrent_shape(const ShapeCall& call) {
  const auto& layer = op_params<rnn_params>(call);
  const uint32_t kernel = kernel_id_without_sme(call.op.kernel_id);
  const QEF::shape x = input_sizes(call, 0), h = input_sizes(call, 1);
  if (x.rank != 3 || h.rank != 2) return -1;
  const size_t scratch_index = call.op.output_count - 1;
  if (const int status = write_output_shape(call, {}, {layer.output_sequence ? x[0] : 1, x[1], h[1]})) return status;
  for (size_t i = 1; i < scratch_index; ++i)
    if (const int status = write_output_shape(call, {}, {x[1], h[1]}, i)) return status;
  const auto has_separate_biases = [&](const gru_params& gru) {
    return gru.reset_after == 1 && layer.has_bias == 1 && gru.has_input_bias == 1;
  };
  const recurrent_sizes sizes = {x[0], x[1], h[1], x[2], layer.direction == 2 ? 2u : 1u,
                                 kernel == KERNEL_GRU && has_separate_biases(op_params<gru_params>(call))};
  const VELTDataType type = get_tensor_data_type(call.context, call.input());
  return write_output_shape(call, {}, {recurrent_scratch_size(kernel, type, sizes)}, scratch_index);
}

int deduce_step_shape(const ShapeCall& call) {
  const QEF::shape c = input_sizes(call, 2);
  for (size_t i = 0; i < 2; ++i)
    if (const int status = write_output_shape(call, {}, c, i)) return status;
  return 0;
}

}  // namespace

static bool is_valid_operation(const rnn_params& params, const Operands& operands) {
  const uint32_t kernel = kernel_id_without_sme(operands.op.kernel_id);
  // the executor checks the operands of this kernel
  if (kernel == KERNEL_LSTM_ELEMENTWISE) return is_known_activation(params.activation);
  const bool is_lstm = kernel == KERNEL_LSTM || kernel == KERNEL_LSTM_MERGED_WEIGHTS;
  return params.direction <= (is_lstm ? 2u : 1u) && is_known_activation(params.activation) &&
         operands.input(0).rank == 3 && operands.input(1).rank == 2 && operands.output(0).rank == 3 &&
         operands.output(1).rank == 2;
}
static bool is_valid_operation(const gru_params& params, const Operands& operands) {
  return is_known_activation(params.recurrent_activation) && is_valid_operation(params.layer, operands);
}
static bool is_valid_operation(const lstm_params& params, const Operands& operands) {
  return is_known_activation(params.recurrent_activation) && is_known_activation(params.cell_activation) &&
         params.has_peephole != 1 && !(params.clip < 0) && !std::isnan(params.clip) &&
         is_valid_operation(params.layer, operands);
}

// Whether a fused GRU operation is valid. Its type must be supported, and all tensors must have this type, the same
// static shape, and contiguous rows.
static bool is_valid_operation(const gru_fused_params& params, const Operands& operands) {
  if (!supports_gru_gates(gru_pass_of(operands.op.kernel_id), params.type)) return false;
  const view last_input = make_tensor_shape_view(operands.graph, operands.input(operands.input_count() - 1));
  for (size_t i = 0; i < operands.output_count() + operands.input_count(); ++i) {
    const IR::SerializedTensor& tensor = operands[i];
    const view shape = make_tensor_shape_view(operands.graph, tensor);
    if (!operands.is_static(tensor) || shape.rank != 2 || shape.data_type != params.type ||
        !have_same_sizes(shape, last_input) || (shape.size[1] > 1 && shape.stride[1] != 1))
      return false;
  }
  return true;
}

namespace {

constexpr KernelInfo gru_fused_kernel(KernelName name, uint8_t outputs, uint8_t inputs) {
  return kernel<gru_fused_params>(name, outputs, inputs, execute_gru_fused_op);
}

template <class Record>
constexpr KernelInfo layer_kernel(KernelName name, uint8_t outputs, uint8_t inputs,
                                   int (*execute)(const OpCall&) = execute_for_absent_hardware) {
  return kernel<Record>(name, outputs, inputs, execute, deduce_recurrent_shape);
}

constexpr KernelInfo kernel_table[] = {
    gru_fused_kernel(named<KERNEL_GRU_FUSED>, 1, 7),
    gru_fused_kernel(named<KERNEL_GRU_FUSED_TRAIN>, 5, 7),
    gru_fused_kernel(named<KERNEL_GRU_FUSED_UPDATE_GATE_BACKWARD>, 1, 4),
    gru_fused_kernel(named<KERNEL_GRU_FUSED_UPDATE_GATE_BACKWARD_VXA2>, 1, 4),
    gru_fused_kernel(named<KERNEL_GRU_FUSED_UPDATE_GATE_BACKWARD_VXA3>, 1, 4),
    gru_fused_kernel(named<KERNEL_GRU_FUSED_RESET_GATE_BACKWARD>, 3, 5),
    gru_fused_kernel(named<KERNEL_GRU_FUSED_RESET_GATE_BACKWARD_VXA2>, 3, 5),
    gru_fused_kernel(named<KERNEL_GRU_FUSED_RESET_GATE_BACKWARD_VXA3>, 3, 5),
    layer_kernel<rnn_params>(named<KERNEL_RNN>, 3, 4, execute_rnn_op),
    layer_kernel<lstm_params>(named<KERNEL_LSTM>, 4, 5, execute_lstm_op),
    layer_kernel<gru_params>(named<KERNEL_GRU>, 3, 4, execute_gru_op),
    layer_kernel<rnn_params>(named<KERNEL_RNN_MERGED_WEIGHTS>, 3, 3, execute_rnn_op),
    layer_kernel<lstm_params>(named<KERNEL_LSTM_MERGED_WEIGHTS>, 4, 4, execute_lstm_op),
    layer_kernel<rnn_params>(named<KERNEL_RNN_SME>, 3, 4),
    layer_kernel<lstm_params>(named<KERNEL_LSTM_SME>, 4, 5),
    layer_kernel<gru_params>(named<KERNEL_GRU_SME>, 3, 4),
    layer_kernel<rnn_params>(named<KERNEL_RNN_MERGED_WEIGHTS_SME>, 3, 3),
    layer_kernel<lstm_params>(named<KERNEL_LSTM_MERGED_WEIGHTS_SME>, 4, 4),
    kernel<lstm_params>(named<KERNEL_LSTM_ELEMENTWISE>, 2, 3, execute_lstm_elementwise_op, deduce_step_shape),
};

}  // namespace

extern const std::span<const KernelInfo> recurrent_kernels = kernel_table;

}  // namespace velt
