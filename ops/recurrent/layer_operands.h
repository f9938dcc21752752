// The operands of recurrent layers in a graph.
#pragma once

#include "graph/runtime/op_call.h"
#include "ops/recurrent/cells.h"
#include "ops/recurrent/records.h"
#include "ops/recurrent/time_loop_partition.h"

#include <type_traits>

namespace velt {

// What the operands of a layer depend on, besides its parameters. `separate_sum_gate` is a gate whose input and
// recurrent parts aren't added, or `gates` if there is none.
struct cell_kind {
  size_t gates, separate_sum_gate;
  bool has_cell_state;
};
template <class Cell>
constexpr cell_kind kind_of = {.gates = Cell::gates,
                               .separate_sum_gate = Cell::separate_sum_gate,
                               .has_cell_state = std::is_same_v<Cell, lstm_cell>};

// The parameters of a recurrent layer of any kind.
struct layer_params {
  const rnn_params& common;
  bool has_input_bias = false;                   // GRU: whether the inputs have a bias of their own
  bool reset_after = false;                      // GRU: whether the reset gate also multiplies the recurrent bias
};

// The weights and biases of one direction of a recurrent layer. The weight matrices have a row for each input value or
// hidden state, and a column for each unit of each gate.
struct direction_weights {
  view input_weights, recurrent_weights;
  const void *bias = nullptr, *input_bias = nullptr;
  // GRU: whether `bias` is the sum of both biases, except for the candidate gate. Its recurrent bias isn't added, but
  // stored after all others.
  bool has_merged_bias = false;
};

// The other operands of a layer. Only LSTMs have the cell states `initial_c` and `last_c`.
struct layer_tensors { view input, output, initial_h, last_h, initial_c, last_c; };

struct layer_operands {
  layer_tensors tensors;
  layer_sizes sizes{};
  direction_weights weights[2];                  // for each direction
  bool has_constant_weights = false;
};

// Reads all operands of a recurrent layer. Returns false if their types or sizes don't match.
bool read_layer_operands(const OpCall& call, const layer_params& params, const cell_kind& cell,
                         layer_operands& operands);

// Stores the biases as fp32, in a row for each gate and one more. Rows are `sizes.row_stride` floats apart. The bias of
// a gate is the sum of its input bias and its recurrent bias.
//
// In a GRU with `reset_after`, the reset gate multiplies the recurrent part of the candidate together with its bias. So
// this bias isn't added, but stored in the last row. For all other cells, the last row is 0.
void load_biases(const direction_weights& weights, VELTDataType type, bool reset_after, const cell_kind& cell,
                 const layer_sizes& sizes, float* biases);

// Reads the operands of an operation one after another, in the order in which the compiler stores them. All operands
// except for the weights must have the type of the first input. For a wrong type, an empty view is returned, which
// fails all later checks of sizes.
class operand_reader {
 public:
  explicit operand_reader(const OpCall& call)
      : call_(call), type_(get_tensor_data_type(call.context, call.input())) {}
  bool has_supported_type() const { return type_ == VELTDataTypeFloat32 || type_ == VELTDataTypeFloat16; }
  view read_output();
  view read_input() { return check_type(read_input_of_any_type()); }
  view read_weights();
  // Whether all weights that were read are constants.
  bool has_constant_weights() const { return has_constant_weights_; }

 private:
  view read_input_of_any_type();
  view check_type(const view& tensor) const { return tensor.data_type == type_ ? tensor : view{}; }

  const OpCall& call_;
  const VELTDataType type_;
  size_t output_index_ = 0, input_index_ = 0;
  bool has_constant_weights_ = true;
};

// Whether a tensor has these sizes, and its elements can be read row by row.
bool has_sizes_and_contiguous_rows(const view& tensor, std::initializer_list<size_t> sizes);

// Returns a pointer to the value of a unit, for a sequence and a step. Biases have no dimension for sequences. Only
// inputs and outputs have a dimension for steps.
inline std::byte* unit_ptr(const view& tensor, size_t sequence, size_t unit, size_t step = 0) {
  const bool has_sequences = tensor.rank > 1, has_steps = tensor.rank > 2;
  auto offset = static_cast<ptrdiff_t>(unit);
  if (has_sequences) offset += static_cast<ptrdiff_t>(sequence) * tensor.stride[tensor.rank - 2];
  if (has_steps) offset += static_cast<ptrdiff_t>(step) * tensor.stride[0];
  return element_ptr(tensor, offset);
}

}  // namespace velt
