// Computes a single step of an LSTM, whose matrix products are separate operations.
#include "kernels/conversion/conversion.h"
#include "ops/recurrent/layer_operands.h"
#include "ops/recurrent/model_cells.h"
#include "ops/recurrent/recurrent_exec.h"

namespace velt {
namespace {

// The operands of a step: `input_sums` is the product of the input with the weights of all four gates, and `state_sums`
// that of the hidden state. `bias` has no data if there is no bias.
struct lstm_step_operands { view last_h, last_c, input_sums, state_sums, initial_c, bias; };

// Reads the operands of a step. Returns false if their types or sizes don't match.
bool read_step_operands(const OpCall& call, bool has_bias, lstm_step_operands& operands) {
  operand_reader reader(call);
  operands.last_h = reader.read_output();
  operands.last_c = reader.read_output();
  operands.input_sums = reader.read_input();
  operands.state_sums = reader.read_input();
  operands.initial_c = reader.read_input();
  if (has_bias) operands.bias = reader.read_input();
  if (!reader.has_supported_type()) return false;
  const size_t batch = operands.initial_c.size[0], units = operands.initial_c.size[1];
  return has_sizes_and_contiguous_rows(operands.last_h, {batch, units}) &&
         has_sizes_and_contiguous_rows(operands.last_c, {batch, units}) &&
         has_sizes_and_contiguous_rows(operands.initial_c, {batch, units}) &&
         has_sizes_and_contiguous_rows(operands.input_sums, {batch, 4 * units}) &&
         has_sizes_and_contiguous_rows(operands.state_sums, {batch, 4 * units}) &&
         (!has_bias || has_sizes_and_contiguous_rows(operands.bias, {4 * units}));
}

class lstm_step {
 public:
  static constexpr size_t max_units = 256;       // that are updated at once

  lstm_step(const lstm_step_operands& operands, const lstm_cell& cell)
      : operands_(operands), cell_(cell), to_fp32_(operands.initial_c.data_type, VELTDataTypeFloat32),
        from_fp32_(VELTDataTypeFloat32, operands.initial_c.data_type) {}

  // Computes the new states of at most `max_units` units of a sequence, in fp32. The tensors may have another type, so
  // values are converted before and after. `cell_` first computes the cell state c from the sums of the gates, and then
  // the hidden state h.
  void update_units(size_t sequence, range units) const {
    const size_t unit_count = units.size();
    float sums[lstm_cell::gates * max_units], h[max_units], c[max_units];
    add_gate_operands(sequence, units, sums);
    to_fp32_.convert(unit_count, unit_ptr(operands_.initial_c, sequence, units.begin), c);
    const cell_row row = {.unit_count = unit_count,
                          .gate_stride = max_units,
                          .sums = sums,
                          .input_sums = nullptr,
                          .h = h,
                          .c = c};
    cell_.update_cell_state(row, without_cache());
    cell_.update_hidden_state(row, without_cache());
    from_fp32_.convert(unit_count, h, unit_ptr(operands_.last_h, sequence, units.begin));
    from_fp32_.convert(unit_count, c, unit_ptr(operands_.last_c, sequence, units.begin));
  }

 private:
  // Stores input_sums + state_sums + bias in `sums`, for some units of all gates. These tensors have the values of all
  // units for gate 0, then those for gate 1, and so on. `sums` has a row of `max_units` values for each gate. The bias
  // is a vector, for which `unit_ptr` ignores the index of the sequence.
  void add_gate_operands(size_t sequence, range units, float* sums) const {
    const size_t total_units = operands_.initial_c.size[1], unit_count = units.size();
    float addend[max_units];
    for (size_t gate = 0; gate < lstm_cell::gates; ++gate) {
      const size_t column = gate * total_units + units.begin;
      float* const gate_sums = sums + gate * max_units;
      to_fp32_.convert(unit_count, unit_ptr(operands_.input_sums, sequence, column), gate_sums);
      for (const view* addend_view : {&operands_.state_sums, &operands_.bias}) {
        if (!addend_view->data) continue;
        to_fp32_.convert(unit_count, unit_ptr(*addend_view, sequence, column), addend);
        for (size_t i = 0; i < unit_count; ++i) gate_sums[i] += addend[i];
      }
    }
  }

  const lstm_step_operands& operands_;
  const lstm_cell& cell_;
  const element_conversion to_fp32_, from_fp32_;
};

}  // namespace

int execute_lstm_elementwise_op(const OpCall& call) {
  const auto& params = op_params<lstm_params>(call);
  lstm_step_operands operands;
  if (!read_step_operands(call, params.layer.has_bias == 1, operands)) return -1;
  const lstm_cell cell = make_lstm_cell(params);
  const lstm_step step(operands, cell);
  const size_t batch = operands.initial_c.size[0], units = operands.initial_c.size[1];
  for (size_t sequence = 0; sequence < batch; ++sequence)
    for_each_subrange({0, units}, lstm_step::max_units, [&](range chunk) { step.update_units(sequence, chunk); });
  return 0;
}

}  // namespace velt
