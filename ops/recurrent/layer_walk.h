// The walk over the steps of a recurrent layer, for graphs and classic layers. Inputs meet their weights for many steps
// at once; what is left for each step is the product with the last states, and the cells. They compute in fp32 whatever
// the types of the tensors.
#pragma once

#include "ops/recurrent/cells.h"
#include "ops/recurrent/gate_products.h"
#include "ops/recurrent/steps.h"

#include <vector>

namespace velt {

// The weights of a direction, and its biases: a row of units for each gate, and one for the part that stays apart.
struct walk_weights {
  gate_products from_input, from_state, from_cell;
  float* bias;

  walk_weights(size_t gates, const layer_sizes& of, float_places& places)
      : from_input(gates, of.units), from_state(gates, of.units), from_cell(gates, of.units),
        bias(places.take(gates + 1, of.row)) {}
};

// What one walk works with. As many steps meet their inputs' weights together as make a fast product and fit into the
// caches.
inline constexpr size_t most_steps_at_once = 256;
struct walk_memory {
  size_t steps_at_once, rows_at_once;
  size_t pitch, column;                          // floats of a gate's sums for a block of units, and of all for a row
  packed_columns inputs, hidden[2], cells[2];
  float *sums, *apart, *h, *c;                   // the last three: a row of units for each sequence

  walk_memory(size_t gates, const walk_cutting& cutting, bool has_peepholes, float_places& places)
      : steps_at_once(std::clamp<size_t>(most_steps_at_once / std::max<size_t>(cutting.rows_at_once, 1), 1,
                                         std::max<size_t>(cutting.of.steps, 1))),
        rows_at_once(steps_at_once * cutting.rows_at_once), pitch(align_up(cutting.units_at_once, size_t{16})),
        column(gates * pitch + 16) {
    const layer_sizes& of = cutting.of;
    const size_t rows = cutting.rows_at_once;
    const auto take = [&](size_t depth, size_t count) {
      return packed_columns{places.take(packed_columns::required_floats(depth, count)), count};
    };
    inputs = take(of.inputs, rows_at_once);
    for (packed_columns& each : hidden) each = take(of.units, rows);
    if (has_peepholes)
      for (packed_columns& each : cells) each = take(of.units, rows);
    sums = places.take(rows_at_once, column * cutting.blocks());
    for (float** each : {&apart, &h, &c}) *each = places.take(rows, of.row);
  }
};

// All memory of a layer.
struct layer_memory {
  std::optional<walk_weights> weights[2];        // of each direction
  std::vector<walk_memory> walks;                // of those that run side by side

  // `reserve(weights)` takes memory for those that are packed.
  template <class Reserve>
  layer_memory(size_t gates, const walk_cutting& cutting, bool has_peepholes, float_places& places,
               const Reserve& reserve) {
    for (size_t d = 0; d < cutting.of.directions; ++d) reserve(weights[d].emplace(gates, cutting.of, places));
    for (size_t i = 0; i < cutting.walks_at_once; ++i) walks.emplace_back(gates, cutting, has_peepholes, places);
  }
};

// All steps of one direction for some sequences of the batch; later steps may have fewer of them. A layer has
//
//   cell                          one of cells.h
//   has_h, has_c                  whether there are states before the first step, which are zeros otherwise
//   rows(t)                       how many sequences a step has
//   inputs                        how many values a step reads for each sequence, and
//   load_input(t, b, k, n, to)    n of them from k on
//   load_states(t, b, h, c)       with which it begins, at step t
//   keep(row, slot, values)       sees what an LSTM computes on its way
//   take(row)                     sees new states of some units; the next step meets what it leaves
//   end_step(t, rows)
//   end(b, h, c)                  sees the last states of a sequence
template <class Layer> class layer_walk {
 public:
  layer_walk(const Layer& layer, const walk_cutting& cutting, const walk_weights& weights, const walk_memory& memory,
             bool is_backwards, range rows)
      : layer_(layer), of_(cutting.of), cutting_(cutting), weights_(weights), m_(memory), is_backwards_(is_backwards),
        rows_(rows) {
    first_[0] = 0;
  }

  void go() {
    for (size_t i = 0; i < of_.steps; i += m_.steps_at_once) {
      const size_t end = std::min(of_.steps, i + m_.steps_at_once);
      multiply_inputs(i, end);
      for (size_t k = i; k < end; ++k) {
        const size_t t = step_at(k);
        if (active(t) > 0) step(k, t, active(t), first_[k - i]);
        layer_.end_step(t, {rows_.begin, rows_.begin + active(t)});
      }
    }
    if (of_.steps == 0) begin_rows(0, 0, rows_.end - rows_.begin);
    for (size_t b = rows_.begin, at = 0; b < rows_.end; ++b, at += of_.row) layer_.end(b, m_.h + at, m_.c + at);
  }

 private:
  using Cell = std::remove_cvref_t<decltype(std::declval<Layer>().cell)>;

  size_t step_at(size_t position) const { return is_backwards_ ? of_.steps - 1 - position : position; }
  // Sequences of this walk that a step has.
  size_t active(size_t t) const { return std::clamp(layer_.rows(t), rows_.begin, rows_.end) - rows_.begin; }

  // The sums of a block of units stand together, a row for each sequence of each step.
  float* sums_at(range units, size_t row) const {
    return m_.sums + (units.begin / cutting_.units_at_once * m_.rows_at_once + row) * m_.column;
  }

  void multiply_inputs(size_t begin, size_t end) {
    for (size_t i = begin; i < end; ++i) first_[i - begin + 1] = first_[i - begin] + active(step_at(i));
    const size_t threads = rows_.end - rows_.begin < 16 ? 1 : cutting_.threads;
    parallel_apply(end - begin, threads, [&](size_t i, size_t) {
      for (size_t j = first_[i]; j < first_[i + 1]; ++j)
        for (size_t k = 0; k < layer_.inputs; k += block_depth)
          layer_.load_input(step_at(begin + i), rows_.begin + j - first_[i], k,
                            std::min(block_depth, layer_.inputs - k), m_.inputs.element_ptr(k, j));
    });
    cutting_.for_each_block([&](range units) {
      weights_.from_input.add_all(units, m_.inputs, first_[end - begin], sums_at(units, 0), m_.pitch, m_.column,
                                  weights_.bias);
    });
  }

  // Sequences of which the last step knew nothing.
  void begin_rows(size_t known, size_t t, size_t n) const {
    for (size_t j = known; j < n; ++j) {
      float *const h = m_.h + j * of_.row, *const c = m_.c + j * of_.row;
      layer_.load_states(t, rows_.begin + j, h, c);
      m_.hidden[0].write_column(0, of_.units, j, h);
      if (m_.cells[0].data) m_.cells[0].write_column(0, of_.units, j, c);
    }
  }

  void step(size_t position, size_t t, size_t n, size_t row) {
    begin_rows(position == 0 ? 0 : active(step_at(position - 1)), t, n);
    const bool has_h = position > 0 || layer_.has_h, has_c = position > 0 || layer_.has_c;
    const auto cell_at = [&](range units, size_t j) -> cell_row {
      const size_t at = j * of_.row + units.begin;
      return {.n = units.end - units.begin,
              .pitch = m_.pitch,
              .sums = sums_at(units, row + j),
              .apart = m_.apart + at,
              .h = m_.h + at,
              .c = m_.c + at,
              .step = t,
              .sequence = rows_.begin + j,
              .unit = units.begin};
    };
    const auto finish = [&](const cell_row& cell, size_t j) {
      layer_.cell.finish(cell, layer_);
      layer_.take(cell);
      m_.hidden[1].write_column(cell.unit, cell.n, j, cell.h);
    };
    constexpr size_t last = Cell::gates - 1;     // the gate that may see the new cell
    cutting_.for_each_block([&](range units) {
      float* const sums = sums_at(units, row);
      if (has_h) add_states(units, n, sums);
      for (size_t g = 0; g < last && has_c; ++g)
        weights_.from_cell.add(g, units, m_.cells[0], n, sums + g * m_.pitch, m_.column);
      for (size_t j = 0; j < n; ++j) {
        const cell_row cell = cell_at(units, j);
        layer_.cell.update(cell, layer_);
        if (m_.cells[1].data) m_.cells[1].write_column(cell.unit, cell.n, j, cell.c);
        if (!weights_.from_cell.has(last)) finish(cell, j);
      }
    });
    if (weights_.from_cell.has(last))
      cutting_.for_each_block([&](range units) {
        weights_.from_cell.add(last, units, m_.cells[1], n, sums_at(units, row) + last * m_.pitch, m_.column);
        for (size_t j = 0; j < n; ++j) finish(cell_at(units, j), j);
      });
    std::swap(m_.hidden[0], m_.hidden[1]);
    std::swap(m_.cells[0], m_.cells[1]);
  }

  void add_states(range units, size_t n, float* sums) const {
    const gate_products& weights = weights_.from_state;
    if constexpr (Cell::apart == Cell::gates) return weights.add_all(units, m_.hidden[0], n, sums, m_.pitch, m_.column);
    for (size_t g = 0; g < Cell::gates; ++g)
      if (g != Cell::apart) weights.add(g, units, m_.hidden[0], n, sums + g * m_.pitch, m_.column);
      else
        weights.add(g, units, m_.hidden[0], n, m_.apart + units.begin, of_.row,
                    weights_.bias + Cell::gates * of_.row + units.begin);
  }

  const Layer& layer_;
  const layer_sizes& of_;
  const walk_cutting& cutting_;
  const walk_weights& weights_;
  walk_memory m_;
  const bool is_backwards_;
  const range rows_;
  size_t first_[most_steps_at_once + 1];         // sequences of the steps at hand before each of them
};

}  // namespace velt
