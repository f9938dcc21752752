// A recurrent layer of a graph, as the time loops see it.
#pragma once

#include "kernels/conversion/conversion.h"
#include "ops/recurrent/layer_operands.h"

namespace velt {

// One direction of a recurrent layer. It has the members that `time_loop` requires.
template <class Cell> struct graph_layer {
  const Cell& cell;
  const layer_tensors& tensors;
  const rnn_params& params;
  const layer_sizes& sizes;
  size_t first_unit;                             // of this direction, in the states and outputs
  bool is_reversed;                              // whether the layer begins with the last step
  element_conversion to_fp32{tensors.input.data_type, VELTDataTypeFloat32},
      from_fp32{VELTDataTypeFloat32, tensors.input.data_type};
  size_t inputs = sizes.inputs;
  bool has_h = true, has_c = true;

  // If the layer has both directions, the second one is the reverse direction.
  graph_layer(const Cell& layer_cell, const layer_operands& operands, const rnn_params& layer_params,
              size_t direction_index)
      : cell(layer_cell), tensors(operands.tensors), params(layer_params), sizes(operands.sizes),
        first_unit(direction_index * sizes.units),
        is_reversed(params.direction == recurrent_direction::reverse || direction_index == 1) {}

  size_t row_count(size_t) const { return sizes.batch; }
  void load_input(size_t step, size_t sequence, size_t first_input, size_t count, float* out) const {
    to_fp32.convert(count, unit_ptr(tensors.input, sequence, first_input, step), out);
  }
  void load_states(size_t, size_t sequence, float* h, float* c) const {
    to_fp32.convert(sizes.units, unit_ptr(tensors.initial_h, sequence, first_unit), h);
    if (tensors.initial_c.data) to_fp32.convert(sizes.units, unit_ptr(tensors.initial_c, sequence, first_unit), c);
  }
  // Returns the position of a step in the output. If only the reverse direction is computed, the output has the states
  // in the order in which they are computed, beginning with the last time step.
  size_t output_step(size_t step) const {
    return params.direction == recurrent_direction::reverse ? sizes.steps - 1 - step : step;
  }
  // Rounds and stores the new states of some units.
  void process_state(const cell_row& row) const {
    round_states(row.h, row.unit_count);
    if (tensors.initial_c.data) round_states(row.c, row.unit_count);
    if (params.output_sequence)
      from_fp32.convert(row.unit_count, row.h,
                        unit_ptr(tensors.output, row.sequence, first_unit + row.first_unit, output_step(row.step)));
  }
  void cache_values(const cell_row&, size_t, const float*) const {}
  void finish_step(size_t, range) const {}
  void finish_sequence(size_t sequence, const float* h, const float* c) const {
    if (!params.output_sequence) from_fp32.convert(sizes.units, h, unit_ptr(tensors.output, sequence, first_unit));
    from_fp32.convert(sizes.units, h, unit_ptr(tensors.last_h, sequence, first_unit));
    if (tensors.last_c.data) from_fp32.convert(sizes.units, c, unit_ptr(tensors.last_c, sequence, first_unit));
  }

  // Rounds states to fp16 if they are stored in this type, since the next step must read them as they are stored.
  void round_states(float* states, size_t count) const {
    if (tensors.input.data_type == VELTDataTypeFloat32) return;
    constexpr size_t max_states = 256;           // that are rounded at once
    half rounded_states[max_states];
    for_each_subrange({0, count}, max_states, [&](range chunk) {
      from_fp32.convert(chunk.size(), states + chunk.begin, rounded_states);
      to_fp32.convert(chunk.size(), rounded_states, states + chunk.begin);
    });
  }
};

}  // namespace velt
