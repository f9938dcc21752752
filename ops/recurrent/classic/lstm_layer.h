// The completed description of a classic LSTM, and access to its tensors and its training cache.
#pragma once

#include "foundation/filter.h"
#include "foundation/loop_nest.h"
#include "foundation/view.h"
#include "ops/random/classic/dropout_filter.h"
#include "ops/recurrent/scan_partition.h"

#include <velt/recurrent.h>

#include <optional>

namespace velt {

// The gates, in the order of the training cache.
enum lstm_gate : size_t { lstm_forget_gate, lstm_input_gate, lstm_candidate_gate, lstm_output_gate, lstm_gate_count };
inline constexpr lstm_gate_parameters lstm_layer_parameters::* lstm_gates[lstm_gate_count] = {
    &lstm_layer_parameters::forget_gate, &lstm_layer_parameters::input_gate, &lstm_layer_parameters::candidate_gate,
    &lstm_layer_parameters::output_gate};

// Validates a description, and fills in sizes, strides and defaults that it leaves out. Afterwards, the sizes of
// sequences are in the order [features, batch, steps], and those of results [units, directions, batch, steps]. Returns
// 0, or -1 after logging an error.
int lstm_init(lstm_layer_parameters& layer);

// Returns the size in bytes, or the maximum of uint64_t if it overflows.
uint64_t lstm_training_cache_capacity(const lstm_layer_parameters& layer);

// --- Tensors of a completed description ----------------------------------------------------------------------

// A sublayer is one direction of one layer.
struct lstm_sublayer { size_t layer, direction; };

// The weights of a sublayer. Element (source, unit) is at offset + unit * stride[1] + source of the tensor.
struct lstm_matrix {
  VELTNDArrayDescriptor tensor;
  size_t offset = 0;
  size_t sources = 0, units = 0;
  explicit operator bool() const { return tensor.data; }
};
enum class lstm_source { input, hidden, cell };
lstm_matrix find_matrix(const lstm_gate_parameters& gate, lstm_source source, lstm_sublayer sublayer);
// The biases of a sublayer, which are contiguous.
struct lstm_bias {
  VELTNDArrayDescriptor tensor;
  size_t offset = 0;
};
lstm_bias find_bias(const VELTNDArrayDescriptor& bias, lstm_sublayer sublayer);

// Returns a view [units, sources] of the weights. If the matrix kernels don't support their type, the weights are
// converted to fp32 in `buffer`.
view view_for_gemm(const lstm_matrix& matrix, float* buffer);

// Returns a view of contiguous fp32 columns. The stride is in floats.
inline view fp32_columns(const float* data, size_t rows, size_t columns, size_t stride) {
  return matrix_view(data, VELTDataTypeFloat32, rows, columns, 1, static_cast<ptrdiff_t>(stride));
}

// Copies some elements of a row as fp32; zeros if the tensor has no data.
void read_row(const VELTNDArrayDescriptor& tensor, size_t offset, size_t n, float* row);

inline size_t state_offset(const VELTNDArrayDescriptor& state, lstm_sublayer sublayer, size_t row) {
  return row * state.stride[1] + sublayer.direction * state.stride[2] + sublayer.layer * state.stride[3];
}

// --- A call --------------------------------------------------------------------------------------------------

// Data that forward and backward passes share. `inputs` is the input size of the widest layer.
struct lstm_call : layer_sizes {
  lstm_layer_parameters layer;                   // the completed description
  const filter_parameters call_parameters;
  const size_t layers;

  lstm_call(const lstm_layer_parameters& completed, const filter_parameters* parameters);
  ~lstm_call() { filter_free(&call_parameters, first_rows_); }
  lstm_call(const lstm_call&) = delete;

  // Counts the sequences of all steps. Returns false if memory is exhausted.
  bool count_rows();
  size_t rows(size_t step) const { return first_rows_[step + 1] - first_rows_[step]; }
  size_t first_row(size_t step) const { return first_rows_[step]; }
  size_t all_rows() const { return first_rows_[steps]; }
  // size of a row with the units of all gates, in floats
  size_t gates_stride() const { return lstm_gate_count * row_stride; }

  const lstm_gate_parameters& gate(size_t g) const { return layer.*lstm_gates[g]; }
  bool has_weights(lstm_source source, size_t g) const;
  bool has_any_weights(lstm_source source) const;
  // Returns the size of the buffer for `view_for_gemm`, in floats; 0 if no weights have to be converted.
  std::optional<size_t> converted_weight_floats() const;

  // Returns how many elements dropout has processed before this step.
  uint64_t dropout_offset(lstm_sublayer sublayer, size_t step) const;

 private:
  size_t* first_rows_ = nullptr;
};

// The values in a cache. Each gate has two slots, for the values before and after its activation.
enum lstm_slot : size_t {
  lstm_activated_cell = 2 * lstm_gate_count,
  lstm_hidden,
  lstm_cell_state,
  lstm_dropped_hidden
};
constexpr size_t gate_value_slot(size_t gate) { return 2 * gate + 1; }

// The caller's training cache: rows for all values, and the initial random state of dropout. If the caller passes none,
// `hidden_only` is set: then the cache only has the hidden states that a layer passes to the next one, and `row_ptr`
// returns null for other values.
class lstm_cache {
 public:
  lstm_cache(const lstm_call& call, void* data, bool hidden_only)
      : call_(call), data_(static_cast<float*>(data)), slots_(hidden_only ? 1 : call.layer.dropout > 0 ? 12 : 11),
        layers_(hidden_only ? 1 : call.layers) {}

  bool has_all_slots() const { return slots_ > 1; }
  float* row_ptr(size_t slot, lstm_sublayer sublayer, size_t step, size_t row) const {
    if (!has_all_slots() && slot != lstm_hidden) return nullptr;
    if (!has_all_slots()) slot = 0, sublayer.layer = 0;
    return data_ ? data_ + index(slot, sublayer, step, row) : nullptr;
  }
  // Returns the input of a layer above the first one.
  const float* input(lstm_sublayer sublayer, size_t step, size_t row) const {
    return row_ptr(call_.layer.dropout > 0 ? lstm_dropped_hidden : lstm_hidden,
                   {sublayer.layer - 1, sublayer.direction}, step, row);
  }
  void* random_state() const { return data_ + index(0, {0, call_.directions}, 0, 0); }

 private:
  size_t index(size_t slot, lstm_sublayer sublayer, size_t step, size_t row) const {
    return call_.row_stride *
           (row +
            call_.batch * (slot + slots_ * (sublayer.layer + layers_ * (step + call_.steps * sublayer.direction))));
  }
  const lstm_call& call_;
  float* const data_;
  const size_t slots_, layers_;
};

// Applies the same dropout to some rows in forward and backward passes.
void apply_dropout_to_rows(const lstm_call& call, const dropout_filter& dropout, const void* initial_state,
                           lstm_sublayer sublayer, size_t step, range rows, const float* in, float* out, size_t stride);

dropout_filter* create_lstm_dropout(const lstm_call& call, uint32_t seed);

}  // namespace velt
