// The pose network: an encoder, two LSTM cells and a decoder. Each call processes one time step. The network is used by
// public C functions, whose weights are in a memory block of the caller (blob), and by an operation of graphs.
#pragma once

#include "foundation/checked.h"

#include <cstddef>
#include <cstdint>
#include <iterator>

namespace velt {

enum : uint32_t { KERNEL_VIO_POSE = 0x1d60 };

// The sizes of the pose network that determine how large a tensor is along a dimension:
//
// - input: inputs of the network
// - hidden: units of a hidden layer in the encoder or decoder
// - state: units of an LSTM cell
// - output: outputs of the network
// - gates: four for each unit of an LSTM cell. First come all input gates, then the forget gates, the output gates and
//   the candidates.
// - none: 1, since the tensor doesn't have this dimension
enum class pose_dimension : uint8_t { none, input, hidden, state, output, gates };

struct pose_sizes {
  size_t input, hidden, state, output;
  bool operator==(const pose_sizes&) const = default;
  constexpr size_t operator[](pose_dimension dimension) const {
    const size_t sizes[] = {1, input, hidden, state, output, 4 * state};   // in the order of `pose_dimension`
    return sizes[static_cast<size_t>(dimension)];
  }
};

// The tensors with the weights of the network: biases and matrices, in the order of the C functions' parameters.
// Matrices have a row for each output.
struct pose_tensor {
  const char* name;
  pose_dimension outputs, inputs = pose_dimension::none;
};
inline constexpr pose_tensor pose_tensors[] = {
    {"encoder_0_bias", pose_dimension::hidden},
    {"encoder_0_weight", pose_dimension::hidden, pose_dimension::input},
    {"encoder_2_bias", pose_dimension::hidden},
    {"encoder_2_weight", pose_dimension::hidden, pose_dimension::hidden},
    {"decoder_1_bias", pose_dimension::hidden},
    {"decoder_1_weight", pose_dimension::hidden, pose_dimension::state},
    {"decoder_3_bias", pose_dimension::hidden},
    {"decoder_3_weight", pose_dimension::hidden, pose_dimension::hidden},
    {"decoder_5_bias", pose_dimension::output},
    {"decoder_5_weight", pose_dimension::output, pose_dimension::hidden},
    {"concat_0", pose_dimension::gates},
    {"concat_1", pose_dimension::gates, pose_dimension::hidden},
    {"concat_2", pose_dimension::gates, pose_dimension::state},
    {"concat_3", pose_dimension::gates},
    {"concat_4", pose_dimension::gates, pose_dimension::state},
    {"concat_5", pose_dimension::gates, pose_dimension::state},
};
inline constexpr size_t pose_tensor_count = std::size(pose_tensors);

// How the weights of the network are stored in a block of memory. The tensors are stored one after another, and
// matrices have a row for each input. Offsets and strides are in floats.
struct pose_layout {
  pose_sizes sizes;
  size_t offset[pose_tensor_count], row_stride[pose_tensor_count], end;

  // `last_bias_size` is the number of floats that are reserved for the bias of the last layer. `first_offset` is the
  // offset of the first tensor.
  constexpr pose_layout(const pose_sizes& sizes, size_t last_bias_size, size_t first_offset = 0)
      : sizes(sizes), offset(), row_stride(), end(first_offset) {
    for (size_t i = 0; i < pose_tensor_count; ++i) {
      const pose_tensor& tensor = pose_tensors[i];
      const bool is_last_layer = tensor.outputs == pose_dimension::output;
      const bool is_bias = tensor.inputs == pose_dimension::none;
      offset[i] = end;
      row_stride[i] = is_last_layer ? padded_row_size(sizes.output) : sizes[tensor.outputs];
      end += is_last_layer && is_bias ? last_bias_size : sizes[tensor.inputs] * row_stride[i];
    }
  }
  // The layout of the weights in a graph's constant. It ends with a marker that only VXA, a matrix accelerator, uses.
  constexpr explicit pose_layout(const pose_sizes& sizes) : pose_layout(sizes, padded_row_size(sizes.output)) {
    end += vxa_marker_size;
  }
  static constexpr size_t vxa_marker_size = 4;   // in floats; only the first one isn't 0
  static constexpr size_t padded_row_size(size_t outputs) { return align_up(outputs, size_t{64}); }

  // Copies the network's tensors to a block of memory with this layout, and transposes the matrices. Doesn't write the
  // padding between rows.
  void pack_tensors(const float* const (&tensors)[pose_tensor_count], float* out) const;
};

// The vectors that the network reads and writes in a time step. `h` and `c` contain the states of both LSTM cells.
// `h_out` may be the same vector as `h_in`, and `c_out` the same as `c_in`. Each scratch vector can hold the gates of a
// cell.
struct pose_step {
  const float *x, *h_in, *c_in;
  float *y, *h_out, *c_out;
  float* scratch[2];
};

// Computes a time step of the network on the calling thread. Returns 0 on success. Otherwise logs an error and returns
// -1.
int run_pose(const pose_layout& layout, const float* tensors, const pose_step& step);

}  // namespace velt
