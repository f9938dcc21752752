// The pose network: an encoder, two LSTM cells and a decoder, which take a step at a time. A caller's blob and an
// operation of a graph run it in the same way.
#pragma once

#include <cstddef>
#include <cstdint>
#include <iterator>

namespace velt {

enum : uint32_t { KERNEL_VIO_POSE = 0x1d60 };

// What a dimension of a tensor counts: nothing, or the values of the input, of a layer in the encoder and decoder, of a
// cell's state, of the output, or of a cell's four gates.
enum class pose_side : uint8_t { none, x, w, h, o, gates };

struct pose_sizes {
  size_t x, w, h, o;
  bool operator==(const pose_sizes&) const = default;
  constexpr size_t operator[](pose_side side) const {
    const size_t sizes[] = {1, x, w, h, o, 4 * h};
    return sizes[static_cast<size_t>(side)];
  }
};

// The tensors in the order in which callers give them: biases, and matrices with a row for each output.
struct pose_tensor {
  const char* name;
  pose_side outputs, inputs = pose_side::none;
};
inline constexpr pose_tensor pose_tensors[] = {
    {"encoder_0_bias", pose_side::w},     {"encoder_0_weight", pose_side::w, pose_side::x},
    {"encoder_2_bias", pose_side::w},     {"encoder_2_weight", pose_side::w, pose_side::w},
    {"decoder_1_bias", pose_side::w},     {"decoder_1_weight", pose_side::w, pose_side::h},
    {"decoder_3_bias", pose_side::w},     {"decoder_3_weight", pose_side::w, pose_side::w},
    {"decoder_5_bias", pose_side::o},     {"decoder_5_weight", pose_side::o, pose_side::w},
    {"concat_0", pose_side::gates},       {"concat_1", pose_side::gates, pose_side::w},
    {"concat_2", pose_side::gates, pose_side::h}, {"concat_3", pose_side::gates},
    {"concat_4", pose_side::gates, pose_side::h}, {"concat_5", pose_side::gates, pose_side::h},
};
inline constexpr size_t pose_tensor_count = std::size(pose_tensors);

// Where the network keeps them, in floats: one behind the other, matrices with a row for each input.
struct pose_layout {
  pose_sizes sizes;
  size_t place[pose_tensor_count], row[pose_tensor_count], end;

  // `last_bias` is the room for the bias of the last layer.
  constexpr pose_layout(const pose_sizes& sizes, size_t first, size_t last_bias) : sizes(sizes), place(), row(), end() {
    end = first;
    for (size_t i = 0; i < pose_tensor_count; ++i) {
      const auto& [name, outputs, inputs] = pose_tensors[i];
      place[i] = end;
      row[i] = outputs == pose_side::o ? row_of(sizes.o) : sizes[outputs];
      end += outputs == pose_side::o && inputs == pose_side::none ? last_bias : sizes[inputs] * row[i];
    }
  }
  // As a constant of a graph, which ends in four words for other machines.
  constexpr explicit pose_layout(const pose_sizes& sizes) : pose_layout(sizes, 0, row_of(sizes.o)) { end += 4; }
  static constexpr size_t row_of(size_t outputs) { return (outputs + 63) / 64 * 64; }

  // Turns what callers give into what the network reads. What lies between the rows stays as it is.
  void pack(const float* const (&given)[pose_tensor_count], float* to) const;
};

// The vectors of a step: `h` and `c` have the states of both cells, and may be the same before and after. The scratch
// vectors have room for the gates of a cell.
struct pose_step {
  const float *x, *h_in, *c_in;
  float *y, *h_out, *c_out;
  float* scratch[2];
};

// 0, or -1 after a message. The layers keep to the calling thread.
int run_pose(const pose_layout& layout, const float* tensors, const pose_step& step);

}  // namespace velt
