// The description of a classic LSTM, completed, and where its values lie.
#pragma once

#include "foundation/filter.h"
#include "foundation/loop_nest.h"
#include "foundation/view.h"
#include "ops/random/classic/dropout_filter.h"
#include "ops/recurrent/steps.h"

#include <velt/recurrent.h>

#include <optional>

namespace velt {

// The gates in the order of the training cache.
enum lstm_gate : size_t { lstm_forget_gate, lstm_input_gate, lstm_candidate_gate, lstm_output_gate, lstm_gate_count };
inline constexpr lstm_gate_parameters lstm_layer_parameters::* lstm_gates[lstm_gate_count] = {
    &lstm_layer_parameters::forget_gate, &lstm_layer_parameters::input_gate, &lstm_layer_parameters::candidate_gate,
    &lstm_layer_parameters::output_gate};

// Validates a description and fills in the sizes, strides and defaults that it leaves out. Sequences are listed as
// [features, batch, steps] afterwards, results as [units, directions, batch, steps]. 0, or -1 after a message.
int lstm_init(lstm_layer_parameters& layer);

// In bytes; all ones when it cannot be counted.
uint64_t lstm_training_cache_capacity(const lstm_layer_parameters& layer);

// --- Tensors of a completed description ----------------------------------------------------------------------

// One direction of one layer.
struct lstm_place { size_t layer, direction; };

// Weights of one place: element (source, unit) lies at first + unit * stride[1] + source of the tensor.
struct lstm_matrix {
  VELTNDArrayDescriptor tensor;
  size_t first = 0;
  size_t sources = 0, units = 0;
  explicit operator bool() const { return tensor.data; }
};
enum class lstm_source { input, hidden, cell };
lstm_matrix find_matrix(const lstm_gate_parameters& gate, lstm_source source, lstm_place place);
// The biases of one place, side by side.
struct lstm_bias {
  VELTNDArrayDescriptor tensor;
  size_t first = 0;
};
lstm_bias find_bias(const VELTNDArrayDescriptor& bias, lstm_place place);

// The same as a view [units, sources] of floats. Other types than gemm's are converted into `memory`, which has room
// for them.
view as_floats(const lstm_matrix& matrix, float* memory);

// Columns of neighbouring floats, `stride` apart.
inline view float_columns(const float* data, size_t rows, size_t columns, size_t stride) {
  return matrix_view(data, VELTDataTypeFloat32, rows, columns, 1, static_cast<ptrdiff_t>(stride));
}

// Some elements of a row, as the floats that they stand for; zeros without data.
void read_row(const VELTNDArrayDescriptor& tensor, size_t offset, size_t n, float* row);

inline size_t state_offset(const VELTNDArrayDescriptor& state, lstm_place place, size_t row) {
  return row * state.stride[1] + place.direction * state.stride[2] + place.layer * state.stride[3];
}

// --- A run over all steps ------------------------------------------------------------------------------------

// What forward and backward passes share. `inputs`: of the widest layer.
struct lstm_run : layer_sizes {
  lstm_layer_parameters of;                      // completed
  const filter_parameters resources;
  const size_t layers;

  lstm_run(const lstm_layer_parameters& completed, const filter_parameters* parameters);
  ~lstm_run() { filter_free(&resources, starts_); }
  lstm_run(const lstm_run&) = delete;

  // Counts the rows of all steps. False without memory for it.
  bool count_rows();
  size_t rows(size_t step) const { return starts_[step + 1] - starts_[step]; }
  size_t first_row(size_t step) const { return starts_[step]; }
  size_t all_rows() const { return starts_[steps]; }
  size_t gates_row() const { return lstm_gate_count * row; }   // floats for the units of all gates

  const lstm_gate_parameters& gate(size_t g) const { return of.*lstm_gates[g]; }
  bool has(lstm_source source, size_t g) const;
  bool has_any(lstm_source source) const;
  // Floats for weights of one gate that gemm can't read as they are; 0 if it can read all.
  std::optional<size_t> converted_weights() const;

  // Elements that dropout has decided on before it comes to this step of a place.
  uint64_t decisions_before(lstm_place place, size_t step) const;

 private:
  size_t* starts_ = nullptr;
};

// What a value of the cache is. Each gate has two slots: before and after its activation.
enum lstm_slot : size_t { lstm_squashed_cell = 2 * lstm_gate_count, lstm_hidden, lstm_cell_state, lstm_dropped };
constexpr size_t value_of(size_t gate) { return 2 * gate + 1; }

// The caller's cache: rows for all values, then the random state that dropout began with. Without one, `hidden_only`
// keeps what a layer hands to the next; all other places are null.
class lstm_cache {
 public:
  lstm_cache(const lstm_run& run, void* data, bool hidden_only)
      : run_(run), data_(static_cast<float*>(data)), slots_(hidden_only ? 1 : run.of.dropout > 0 ? 12 : 11),
        layers_(hidden_only ? 1 : run.layers) {}

  bool keeps_all() const { return slots_ > 1; }
  float* at(size_t slot, lstm_place place, size_t step, size_t row) const {
    if (!keeps_all() && slot != lstm_hidden) return nullptr;
    if (!keeps_all()) slot = 0, place.layer = 0;
    return data_ ? data_ + index(slot, place, step, row) : nullptr;
  }
  // What comes into a layer above the first one.
  const float* input(lstm_place place, size_t step, size_t row) const {
    return at(run_.of.dropout > 0 ? lstm_dropped : lstm_hidden, {place.layer - 1, place.direction}, step, row);
  }
  void* random_state() const { return data_ + index(0, {0, run_.directions}, 0, 0); }

 private:
  size_t index(size_t slot, lstm_place place, size_t step, size_t row) const {
    return run_.row *
           (row + run_.batch * (slot + slots_ * (place.layer + layers_ * (step + run_.steps * place.direction))));
  }
  const lstm_run& run_;
  float* const data_;
  const size_t slots_, layers_;
};

// Lets the elements of some rows drop that the forward pass lets drop.
void drop_rows(const lstm_run& run, const dropout_filter& dropout, const void* first_state, lstm_place place,
               size_t step, range rows, const float* in, float* out, size_t stride);

dropout_filter* create_lstm_dropout(const lstm_run& run, uint32_t seed);

}  // namespace velt
