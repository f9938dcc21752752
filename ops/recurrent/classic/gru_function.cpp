#include "ops/recurrent/classic/gru_function.h"

#include "foundation/element.h"
#include "foundation/message.h"
#include "kernels/recurrent/gru_gates.h"

#include <algorithm>

namespace velt {
namespace {

// A condition that the arguments must fulfil, and the message that is logged if they don't. `actual_value` and
// `expected_value` replace the placeholders of the message.
struct checked_condition { bool is_valid; const char* message; size_t actual_value = 0, expected_value = 0; };

#pragma GCC diagnostic ignored "-Wformat-nonliteral"
#pragma GCC diagnostic ignored "-Wformat-security"

// Logs the message of the first condition that isn't fulfilled, and returns false. If there is none, returns true.
template <size_t N> bool report_failed_check(const checked_condition (&checks)[N]) {
  const auto failed = std::ranges::find(checks, false, &checked_condition::is_valid);
  if (failed == std::end(checks)) return true;
  text<256> message("VELT GRU Fused Gates: ");
  return report_failure<false>(message.append(failed->message, failed->actual_value, failed->expected_value).c_str());
}

bool is_valid_stride(size_t stride, size_t min_stride) { return stride == 0 || stride >= min_stride; }

// Whether the operands match for a single sequence. Logs the first error.
bool check_vectors(const VELTNDArrayDescriptor& out, const VELTNDArrayDescriptor& hidden,
                   const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& recurrent) {
  const size_t n = out.size[0], gates = std::max<size_t>(in.size[1], 1);
  const VELTDataType type = out.data_type;
  return report_failed_check({
      {out.data != nullptr, "Output pointer is null\n"},
      {in.data != nullptr, "Input pointer is null\n"},
      {recurrent.data != nullptr, "Recurrent pointer is null\n"},
      {hidden.data != nullptr, "Hidden Input pointer is null\n"},
      {in.size[0] == n, "Input vector size %zu foesn't match output vector size %zu\n", in.size[0], n},
      {recurrent.size[0] == n, "Recurrent vector size %zu foesn't match output vector size %zu\n", recurrent.size[0],
       n},
      {hidden.size[0] == n, "Hidden Input vector size %zu foesn't match output vector size %zu\n", hidden.size[0], n},
      {std::max<size_t>(recurrent.size[1], 1) == gates,
       "number of gates for Input %zu and Recurrent %zu doesn't match", in.size[1], recurrent.size[1]},
      {is_valid_stride(in.stride[1], n), "Input stride %zu is smaller than number of elements %zu", in.stride[1], n},
      {is_valid_stride(recurrent.stride[1], n), "Recurrent stride %zu is smaller than number of elements %zu",
       recurrent.stride[1], n},
      {supports_gru_gates(gru_pass::forward, type), "Output supported data types are fp32 or fp16\n"},
      {in.data_type == type, "Input data type doesn't match output data type\n"},
      {recurrent.data_type == type, "Recurrent data type doesn't match output data type\n"},
      {hidden.data_type == type, "Hidden Input data type doesn't match output data typen"},
      {gates == 3, "GRU fused gates doesn't support %zu gates\n", gates},
  });
}

// Whether the operands match for several sequences. The new and old states, `out` and `hidden`, are [units, batch]. The
// input and recurrent parts of the gates, `in` and `recurrent`, are [units, gates, batch]. A stride of 0 stands for the
// default. Logs the first error.
bool check_batch_sizes(const VELTNDArrayDescriptor& out, const VELTNDArrayDescriptor& hidden,
                       const VELTNDArrayDescriptor& in, const VELTNDArrayDescriptor& recurrent) {
  const size_t n = out.size[0], batch = out.size[1];
  constexpr const char* input_batch_message = "Input batch size %zu doesn't match output batch size %zu\n";
  return report_failed_check({
      {hidden.size[1] == batch, "Hidden Input batch size %zu doesn't match output batch size %zu\n", hidden.size[1],
       batch},
      {in.size[2] == batch, input_batch_message, in.size[2], batch},
      {recurrent.size[2] == batch, input_batch_message, recurrent.size[2], batch},
      {is_valid_stride(out.stride[1], n), "Hidden Output batch stride %zu is small then a single vector stride\n",
       out.stride[1]},
      {is_valid_stride(hidden.stride[1], n), "Hidden Input batch stride %zu is small then a single vector stride\n",
       hidden.stride[1]},
      {is_valid_stride(in.stride[2], 3 * in.stride[1]),
       "Input batch stride %zu is small then a single vector stride\n", in.stride[2]},
      {is_valid_stride(recurrent.stride[2], recurrent.size[1] * recurrent.stride[1]),
       "Recurrent batch stride %zu is small then a single vector stride\n", recurrent.stride[2]},
  });
}

size_t stride_or_default(size_t stride, size_t default_stride) { return stride == 0 ? default_stride : stride; }

// The distances between the gates of a row and between rows, in elements.
struct gate_strides {
  size_t gate, row;
  explicit gate_strides(const VELTNDArrayDescriptor& gates)
      : gate(stride_or_default(gates.stride[1], gates.size[0])),
        row(stride_or_default(gates.stride[2], std::max<size_t>(gates.size[1], 1) * gate)) {}
};

}  // namespace

// Computes the new states of a GRU cell, one sequence after another. `input` and `recurrent` have the weighted sums of
// the three gates, [units, gates, batch]. `hidden` has the old states. A single sequence may lack the batch dimension.
int function_gru_fused_gates(const VELTNDArrayDescriptor& output, const VELTNDArrayDescriptor& hidden,
                             const VELTNDArrayDescriptor& input, const VELTNDArrayDescriptor& recurrent) {
  constexpr gru_pass pass = gru_pass::forward;
  const size_t units = output.size[0], batch = output.size[1];
  if (units == 0) {
    // Only checks the type.
    return compute_gru_gates(pass, output.data_type, nullptr, nullptr, units);
  }
  if (!check_vectors(output, hidden, input, recurrent)) return -1;
  if (batch > 1 && !check_batch_sizes(output, hidden, input, recurrent)) return -1;

  const gate_strides input_strides(input), recurrent_strides(recurrent);
  const size_t output_stride = stride_or_default(output.stride[1], units);
  const size_t hidden_stride = stride_or_default(hidden.stride[1], units);
  const size_t sequence_count = std::max<size_t>(batch, 1);
  for (size_t sequence = 0; sequence < sequence_count; ++sequence) {
    // The operands of a row: the input parts of all gates, their recurrent parts, and the old state.
    constexpr size_t gate_count = 3, old_state = 2 * gate_count;
    const void* operands[gru_input_count(pass)];
    for (size_t gate = 0; gate < gate_count; ++gate) {
      operands[gate] = element_ptr(input, sequence * input_strides.row + gate * input_strides.gate);
      operands[gate_count + gate] =
          element_ptr(recurrent, sequence * recurrent_strides.row + gate * recurrent_strides.gate);
    }
    operands[old_state] = element_ptr(hidden, sequence * hidden_stride);
    void* const new_state = element_ptr(output, sequence * output_stride);
    compute_gru_gates(pass, output.data_type, &new_state, operands, units);
  }
  return 0;
}

}  // namespace velt
