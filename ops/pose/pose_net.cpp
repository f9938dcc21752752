#include "ops/pose/pose_net.h"

#include "foundation/message.h"
#include "kernels/fully_connected/fully_connected.h"
#include "ops/recurrent/cells.h"

#include <algorithm>

namespace velt {
namespace {

enum tensor_index : size_t { encoder_0 = 0, encoder_2 = 2, decoder_1 = 4, decoder_3 = 6, decoder_5 = 8, cell_1 = 10,
                             cell_2 = 13 };

class pose_network {
 public:
  pose_network(const pose_layout& layout, const float* tensors, const pose_step& step)
      : layout_(layout), tensors_(tensors), step_(step) {}

  bool compute_step() const {
    const auto [first_scratch, second_scratch] = step_.scratch;
    const size_t state_size = layout_.sizes.state;
    return run_dense_layer(encoder_0, step_.x, first_scratch, VELTActivationFunctionReLU) &&
           run_dense_layer(encoder_2, first_scratch, second_scratch, VELTActivationFunctionReLU) &&
           run_lstm_cell(cell_1, second_scratch, 0) && run_lstm_cell(cell_2, step_.h_out, state_size) &&
           run_dense_layer(decoder_1, step_.h_out + state_size, first_scratch, VELTActivationFunctionReLU) &&
           run_dense_layer(decoder_3, first_scratch, second_scratch, VELTActivationFunctionReLU) &&
           run_dense_layer(decoder_5, second_scratch, step_.y, VELTActivationFunctionIdentity);
  }

 private:
  bool run_dense_layer(size_t bias_index, const float* in, float* out, VELTActivationFunction function) const {
    return multiply_matrix(bias_index + 1, tensors_ + layout_.offset[bias_index], in, out, function);
  }

  bool multiply_matrix(size_t matrix_index, const float* bias, const float* in, float* out,
                       VELTActivationFunction function) const {
    const auto make_vector_view = [](const float* data, size_t n) {
      return matrix_view(data, VELTDataTypeFloat32, n, 1, 1, 0);
    };
    const size_t input_count = layout_.sizes[pose_tensors[matrix_index].inputs],
                 output_count = layout_.sizes[pose_tensors[matrix_index].outputs];
    VELTActivation activation{};
    activation.function = function;
    const view weights = matrix_view(tensors_ + layout_.offset[matrix_index], VELTDataTypeFloat32, input_count,
                                     output_count, static_cast<ptrdiff_t>(layout_.row_stride[matrix_index]), 1);
    return fully_connected(make_vector_view(in, input_count), weights, make_vector_view(bias, output_count),
                           make_vector_view(out, output_count), activation, 1) == 0;
  }

  // Executes an LSTM cell. Its units start at index `first_unit` of the state vectors. The gates are stored in the
  // order input, forget, output, candidate.
  bool run_lstm_cell(size_t bias_index, const float* in, size_t first_unit) const {
    const auto [input_sums, gates] = step_.scratch;
    const size_t unit_count = layout_.sizes.state;
    if (!multiply_matrix(bias_index + 1, tensors_ + layout_.offset[bias_index], in, input_sums,
                         VELTActivationFunctionIdentity) ||
        !multiply_matrix(bias_index + 2, input_sums, step_.h_in + first_unit, gates, VELTActivationFunctionIdentity))
      return false;
    VELTActivation sigmoid{}, tanh{};
    sigmoid.function = VELTActivationFunctionSigmoid, tanh.function = VELTActivationFunctionTanh;
    const lstm_cell lstm = {
        {.input = 0, .forget = 1, .output = 2, .candidate = 3}, {sigmoid, sigmoid, sigmoid, tanh}, tanh};
    const cell_row row = {unit_count, unit_count, gates, nullptr, step_.h_out + first_unit, step_.c_out + first_unit};
    std::copy_n(step_.c_in + first_unit, unit_count, row.c);
    lstm.update_cell_state(row, without_cache()), lstm.update_hidden_state(row, without_cache());
    return true;
  }

  const pose_layout& layout_;
  const float* const tensors_;
  const pose_step& step_;
};

}  // namespace

void pose_layout::pack_tensors(const float* const (&tensors)[pose_tensor_count], float* out) const {
  for (size_t i = 0; i < pose_tensor_count; ++i) {
    const size_t inputs = sizes[pose_tensors[i].inputs], outputs = sizes[pose_tensors[i].outputs];
    for (size_t k = 0; k < inputs; ++k)
      for (size_t o = 0; o < outputs; ++o) out[offset[i] + k * row_stride[i] + o] = tensors[i][o * inputs + k];
  }
}

int run_pose(const pose_layout& layout, const float* tensors, const pose_step& step) {
  return pose_network(layout, tensors, step).compute_step() ? 0
                                                            : report_failure("VELT Pose Execute: failed to run layer");
}

}  // namespace velt
