// The parameters of an LSTM of the C interface, which runs without a graph, and access to its tensors and its training
// cache.
#pragma once

#include "foundation/filter.h"
#include "foundation/loop_nest.h"
#include "foundation/view.h"
#include "ops/random/classic/dropout_filter.h"
#include "ops/recurrent/cells.h"
#include "ops/recurrent/time_loop_partition.h"

#include <velt/recurrent.h>

#include <optional>

namespace velt {

// The gates of an LSTM, in the order in which the training cache stores them. The output gate must be the last one: in
// `time_loop`, the peephole weights of the last gate multiply the new cell state.
enum lstm_gate : size_t { lstm_forget_gate, lstm_input_gate, lstm_candidate_gate, lstm_output_gate, lstm_gate_count };
inline constexpr lstm_gate_parameters lstm_layer_parameters::* lstm_gates[lstm_gate_count] = {
    &lstm_layer_parameters::forget_gate, &lstm_layer_parameters::input_gate, &lstm_layer_parameters::candidate_gate,
    &lstm_layer_parameters::output_gate};

// Checks the description of a layer, and sets missing sizes, strides and defaults. Afterwards, the dimensions of input
// sequences are [features, batch, steps], and those of outputs [units, directions, batch, steps]. Returns 0, or -1
// after logging an error.
int lstm_init(lstm_layer_parameters& layer);

// Returns the size in bytes of the training cache, or the maximum of uint64_t if it overflows.
uint64_t lstm_training_cache_capacity(const lstm_layer_parameters& layer);

// --- Tensors of a completed description ----------------------------------------------------------------------

// One direction of one layer of an LSTM.
struct lstm_sublayer { size_t layer, direction; };
inline size_t lstm_direction_count(const lstm_layer_parameters& layer) {
  return layer.lstm_flags & VELTLSTMFlagBidirectional ? 2 : 1;
}

// A weight matrix of a gate, for one direction of one layer. The weight of input i for unit u is element offset + u *
// stride[1] + i of `tensor`.
struct lstm_matrix {
  VELTNDArrayDescriptor tensor;
  size_t offset = 0;
  size_t input_count = 0, units = 0;
  explicit operator bool() const { return tensor.data; }
};
enum class lstm_weight_kind { input, recurrent, peephole };
lstm_matrix find_weight_matrix(const lstm_gate_parameters& gate, lstm_weight_kind kind, lstm_sublayer sublayer);
// The biases of a gate, for one direction of one layer. They are contiguous from element `offset` of `tensor` on.
struct lstm_bias {
  VELTNDArrayDescriptor tensor;
  size_t offset = 0;
};
lstm_bias find_bias(const VELTNDArrayDescriptor& bias, lstm_sublayer sublayer);

// Returns the weights as a matrix [units, inputs] that matrix kernels can read. If the kernels don't support the type
// of the weights, converts them to fp32 in `buffer`.
view view_for_gemm(const lstm_matrix& weights, float* buffer);

// Returns a view of a matrix with contiguous fp32 columns. The stride is the distance between columns in floats.
inline view fp32_columns(const float* data, size_t rows, size_t columns, size_t stride) {
  constexpr ptrdiff_t row_stride = 1;
  return matrix_view(data, VELTDataTypeFloat32, rows, columns, row_stride, static_cast<ptrdiff_t>(stride));
}

// Reads `count` elements as fp32. If the tensor has no data, they are 0.
void read_row(const VELTNDArrayDescriptor& tensor, size_t offset, size_t count, float* values);

inline size_t state_offset(const VELTNDArrayDescriptor& state, lstm_sublayer sublayer, size_t row) {
  return row * state.stride[1] + sublayer.direction * state.stride[2] + sublayer.layer * state.stride[3];
}

// --- A call --------------------------------------------------------------------------------------------------

// The data that the forward and the backward pass share during a call. `inputs` is the maximum input size of all
// layers.
struct lstm_call : layer_sizes {
  lstm_layer_parameters layer;                   // the description after `lstm_init`
  const filter_parameters call_parameters;
  const size_t layers;

  lstm_call(const lstm_layer_parameters& completed_layer, const filter_parameters* parameters);
  ~lstm_call() { filter_free(&call_parameters, first_rows_); }
  lstm_call(const lstm_call&) = delete;

  // Computes the index of each step's first row, which is the number of sequences in all earlier steps. Must be called
  // once, before the next three functions are used and before `backward_buffers` is created. Returns false if memory is
  // exhausted.
  bool compute_first_rows();
  size_t row_count(size_t step) const { return first_rows_[step + 1] - first_rows_[step]; }
  size_t first_row(size_t step) const { return first_rows_[step]; }
  size_t total_row_count() const { return first_rows_[steps]; }
  // Returns the step from which a step gets its previous states, or nullopt if these are the initial states.
  std::optional<size_t> previous_step(size_t direction, size_t step) const {
    const bool is_reversed = direction == 1;
    if (step == (is_reversed ? steps - 1 : 0)) return std::nullopt;
    return is_reversed ? step + 1 : step - 1;
  }
  // Returns the number of floats in a row that has the units of all gates.
  size_t gates_stride() const { return lstm_gate_count * row_stride; }

  const lstm_gate_parameters& gate(size_t g) const { return layer.*lstm_gates[g]; }
  bool has_weights(lstm_weight_kind kind, size_t g) const;
  bool has_any_weights(lstm_weight_kind kind) const;
  // Returns the required size of the buffer for `view_for_gemm` in floats. It is 0 if no weights have to be converted.
  std::optional<size_t> converted_weight_floats() const;

  // Returns how many elements dropout processes before it reaches this step of the sublayer.
  uint64_t dropout_offset(lstm_sublayer sublayer, size_t step) const;

 private:
  size_t* first_rows_ = nullptr;
};

// The arrays ("slots") of a training cache. The first ones are those of `lstm_cell`, such as `activated_gate_slot`. The
// other slots are listed here. The last one only exists if the layer has dropout.
enum lstm_slot : size_t {
  lstm_activated_cell = lstm_cell::activated_cell_slot,
  lstm_hidden,
  lstm_cell_state,
  lstm_dropped_hidden
};
constexpr size_t lstm_slot_count(bool has_dropout) {
  return has_dropout ? lstm_dropped_hidden + 1 : lstm_dropped_hidden;
}

// The training cache of the caller, with all intermediate values and the initial random state of dropout. It consists
// of rows with the units of a sequence, in an array [directions, steps, layers, slots, batch].
//
// If the caller has no cache, the object only has the hidden states that a layer passes to the next one. They are in an
// array [directions, steps, batch], which all layers share. `row_ptr` returns null for all other values.
class lstm_cache {
 public:
  enum class content : uint8_t { all_values, hidden_states };
  lstm_cache(const lstm_call& call, void* data, content stored_values)
      : call_(call), data_(static_cast<float*>(data)), has_all_values_(stored_values == content::all_values),
        slots_(has_all_values_ ? lstm_slot_count(call.layer.dropout > 0) : 1),
        layers_(has_all_values_ ? call.layers : 1) {}

  bool has_all_values() const { return has_all_values_; }
  float* row_ptr(size_t slot, lstm_sublayer sublayer, size_t step, size_t row) const {
    if (has_all_values_) return data_ + row_offset(slot, sublayer, step, row);
    if (slot != lstm_hidden || !data_) return nullptr;
    constexpr size_t only_slot = 0, only_layer = 0;
    return data_ + row_offset(only_slot, {only_layer, sublayer.direction}, step, row);
  }
  // Returns the input of one direction of a layer above the first one. This is the output of the layer below.
  const float* input_row(lstm_sublayer sublayer, size_t step, size_t row) const {
    const lstm_slot slot = call_.layer.dropout > 0 ? lstm_dropped_hidden : lstm_hidden;
    return row_ptr(slot, {sublayer.layer - 1, sublayer.direction}, step, row);
  }
  // The random state follows the rows of all directions.
  void* random_state() const {
    const size_t row_count = call_.directions * call_.steps * layers_ * slots_ * call_.batch;
    return data_ + row_count * call_.row_stride;
  }

 private:
  size_t row_offset(size_t slot, lstm_sublayer sublayer, size_t step, size_t row) const {
    size_t index = sublayer.direction * call_.steps + step;
    index = index * layers_ + sublayer.layer;
    index = index * slots_ + slot;
    index = index * call_.batch + row;
    return index * call_.row_stride;
  }
  const lstm_call& call_;
  float* const data_;                            // null if there are no hidden states to pass on
  const bool has_all_values_;
  const size_t slots_, layers_;
};

// Applies dropout to the rows of some sequences at a step. The forward and the backward pass drop the same elements.
void apply_dropout_to_rows(const lstm_call& call, const dropout_filter& dropout, const void* initial_state,
                           lstm_sublayer sublayer, size_t step, range rows, const float* in, float* out, size_t stride);

dropout_filter* create_lstm_dropout(const lstm_call& call, uint32_t seed);

}  // namespace velt
