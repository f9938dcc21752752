#include "ops/pose/pose_net.h"

#include "foundation/message.h"
#include "kernels/fully_connected/fully_connected.h"
#include "ops/recurrent/cells.h"

#include <algorithm>

namespace velt {
namespace {

// The index of each layer's first tensor in `pose_tensors`. This tensor is the layer's bias. A dense layer's matrix
// follows. An LSTM cell has two matrices: one for the inputs, then one for the previous hidden state.
enum layer_index : size_t { encoder_0 = 0, encoder_2 = 2, decoder_1 = 4, decoder_3 = 6, decoder_5 = 8, cell_1 = 10,
                            cell_2 = 13 };

VELTActivation make_activation(VELTActivationFunction function) {
  VELTActivation activation{};
  activation.function = function;
  return activation;
}

view make_vector_view(const float* data, size_t length) {
  constexpr size_t column_count = 1;
  constexpr ptrdiff_t element_stride = 1, column_stride = 0;
  return matrix_view(data, VELTDataTypeFloat32, length, column_count, element_stride, column_stride);
}

// All functions that run a part of the network return false if the kernels reject it.
class pose_network {
 public:
  pose_network(const pose_layout& layout, const float* tensors, const pose_step& step)
      : layout_(layout), tensors_(tensors), step_(step) {}

  // Runs the encoder, two LSTM cells, and the decoder.
  bool run_time_step() const {
    // The vectors of states contain those of the first cell, then those of the second one.
    const size_t first_cell_units = 0, second_cell_units = layout_.sizes.state;
    const float* const first_h = step_.h_out + first_cell_units;
    const float* const second_h = step_.h_out + second_cell_units;
    const auto [scratch_a, scratch_b] = step_.scratch;

    if (!run_dense_layer(encoder_0, step_.x, scratch_a, VELTActivationFunctionReLU)) return false;
    if (!run_dense_layer(encoder_2, scratch_a, scratch_b, VELTActivationFunctionReLU)) return false;

    if (!run_lstm_cell(cell_1, scratch_b, first_cell_units)) return false;
    if (!run_lstm_cell(cell_2, first_h, second_cell_units)) return false;

    if (!run_dense_layer(decoder_1, second_h, scratch_a, VELTActivationFunctionReLU)) return false;
    if (!run_dense_layer(decoder_3, scratch_a, scratch_b, VELTActivationFunctionReLU)) return false;
    return run_dense_layer(decoder_5, scratch_b, step_.y, VELTActivationFunctionIdentity);
  }

 private:
  const float* tensor_data(size_t tensor_index) const { return tensors_ + layout_.offset[tensor_index]; }

  bool run_dense_layer(layer_index layer, const float* in, float* out, VELTActivationFunction function) const {
    const size_t bias = layer, matrix = layer + 1;
    return multiply_matrix(matrix, in, tensor_data(bias), out, function);
  }

  // Computes out = function(matrix * in + bias), where the matrix is a tensor of the network.
  bool multiply_matrix(size_t matrix_index, const float* in, const float* bias, float* out,
                       VELTActivationFunction function) const {
    const size_t input_count = layout_.sizes[pose_tensors[matrix_index].inputs];
    const size_t output_count = layout_.sizes[pose_tensors[matrix_index].outputs];
    const auto row_stride = static_cast<ptrdiff_t>(layout_.row_stride[matrix_index]);
    constexpr ptrdiff_t column_stride = 1;
    constexpr size_t thread_count = 1;
    const view matrix = matrix_view(tensor_data(matrix_index), VELTDataTypeFloat32, input_count, output_count,
                                    row_stride, column_stride);
    return fully_connected(make_vector_view(in, input_count), matrix, make_vector_view(bias, output_count),
                           make_vector_view(out, output_count), make_activation(function), thread_count) == 0;
  }

  // Computes a time step of an LSTM cell: reads its input `in` and its old states, and writes the new states. The units
  // of the cell start at index `first_unit` of the state vectors. `cell` is the index of its bias among the network's
  // tensors, which the matrices for the input and for the old state follow.
  bool run_lstm_cell(layer_index cell, const float* in, size_t first_unit) const {
    const size_t bias = cell, input_matrix = cell + 1, recurrent_matrix = cell + 2;
    const size_t unit_count = layout_.sizes.state;
    const auto [input_sums, gates] = step_.scratch;
    // The second product takes the result of the first one as its bias, so `gates` becomes the sum of all parts. The
    // second product overwrites `in` if `in` and `gates` are the same scratch vector.
    if (!multiply_matrix(input_matrix, in, tensor_data(bias), input_sums, VELTActivationFunctionIdentity)) return false;
    if (!multiply_matrix(recurrent_matrix, step_.h_in + first_unit, input_sums, gates, VELTActivationFunctionIdentity))
      return false;

    const VELTActivation sigmoid = make_activation(VELTActivationFunctionSigmoid);
    const VELTActivation tanh = make_activation(VELTActivationFunctionTanh);
    const lstm_cell lstm = {
        .gate_order = {.input = 0, .forget = 1, .output = 2, .candidate = 3},
        .gate_activations = {sigmoid, sigmoid, sigmoid, tanh},
        .state_activation = tanh};
    const cell_row row = {
        .unit_count = unit_count,
        .gate_stride = unit_count,
        .sums = gates,
        .input_sums = nullptr,               // already part of `sums`
        .h = step_.h_out + first_unit,
        .c = step_.c_out + first_unit};
    std::copy_n(step_.c_in + first_unit, unit_count, row.c);
    lstm.update_cell_state(row, without_cache());
    lstm.update_hidden_state(row, without_cache());
    return true;
  }

  const pose_layout& layout_;
  const float* const tensors_;
  const pose_step& step_;
};

}  // namespace

void pose_layout::pack_tensors(const float* const (&tensors)[pose_tensor_count], float* out) const {
  for (size_t i = 0; i < pose_tensor_count; ++i) {
    const size_t input_count = sizes[pose_tensors[i].inputs];
    const size_t output_count = sizes[pose_tensors[i].outputs];
    for (size_t input = 0; input < input_count; ++input) {
      float* const packed_row = out + offset[i] + input * row_stride[i];
      for (size_t output = 0; output < output_count; ++output)
        packed_row[output] = tensors[i][output * input_count + input];
    }
  }
}

int run_pose(const pose_layout& layout, const float* tensors, const pose_step& step) {
  const pose_network network(layout, tensors, step);
  if (!network.run_time_step()) return report_failure("VELT Pose Execute: failed to run layer");
  return 0;
}

}  // namespace velt
