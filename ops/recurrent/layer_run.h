// All steps of one direction of a layer. Inputs meet their weights for many steps at once; what is left for each step
// is the product with the last states, and the cells. They compute in fp32 whatever the type of the tensors.
#pragma once

#include "foundation/config.h"
#include "foundation/element.h"
#include "kernels/conversion/conversion.h"
#include "kernels/fully_connected/fully_connected.h"
#include "kernels/gemm/packed_matrix.h"
#include "ops/recurrent/cells.h"
#include "ops/recurrent/records.h"
#include "ops/recurrent/steps.h"

namespace velt {

// Weights and biases of a direction, a row for each input.
struct layer_weights {
  view from_input, from_state;
  const void *bias = nullptr, *input_bias = nullptr;
  bool is_whole_bias = false;                    // gru: the inputs' biases, then the candidate's recurrent one
};

// The views of `c` are used only if they have data; `run` tests this before it reads or writes
// them.
struct layer_tensors { view input, output, initial_h, last_h, initial_c, last_c; };

// Call `lay_out` before `run`, which writes through the pointers set there. The cell, the tensors
// and the parameters are held by reference and must outlive the object. Each run loads its biases
// and initial states again and packs its own weights, and `first_unit` selects the columns of its
// direction in the states and outputs.
template <class Cell> class layer_run {
 public:
  layer_run(const Cell& cell, const layer_tensors& tensors, const rnn_params& how, bool reset_after, size_t directions)
      : cell_(cell),
        t_(tensors),
        how_(how),
        reset_after_(reset_after),
        steps_(tensors.input.size[0]),
        batch_(tensors.input.size[1]),
        inputs_(tensors.input.size[2]),
        units_(tensors.initial_h.size[1] / directions),
        threads_(how.single_thread ? 1 : threads_at_hand(thread_count_for(0))),
        packs_(steps_ >= worth_packing),
        reads_in_place_(steps_ <= most_unpacked && steps_ * batch_ <= gemm_line_columns),
        pitch_(packs_ ? align_up(units_, size_t{16}) : units_),
        at_once_(steps_at_once(steps_, batch_)),
        blocks_(units_, packs_ ? batch_ * Cell::gates * units_ * units_ : 0, threads_),
        gate_(packs_ ? align_up(blocks_.at_once, size_t{16}) : units_),
        column_(Cell::gates * gate_ + (packs_ ? 16 : 0)),
        bytes_(element_bytes(tensors.input.data_type)),
        widen_(tensors.input.data_type, VELTDataTypeFloat32),
        narrow_(VELTDataTypeFloat32, tensors.input.data_type) {}

  // Takes memory for one direction; nothing is read or written yet.
  void lay_out(float_places& places) {
    // `given_bias_` holds converted biases as they were stored, `units_` apart, before they are
    // spread over rows of `pitch_` floats. Its extra row is for a whole bias.
    bias_ = places.take(Cell::gates + 2, pitch_), given_bias_ = places.take(Cell::gates + 1, units_);
    h_ = places.take(batch_, pitch_), c_ = places.take(batch_, pitch_);
    apart_ = places.take(batch_, pitch_);
    // If this product overflows, `rows` is empty, and the calls below pass the empty value on
    // instead of a wrapped size.
    const auto rows = checked_mul(at_once_, batch_);
    sums_ = places.take(rows ? checked_mul(*rows, column_ * blocks_.count()) : rows);
    if (!packs_) {
      products_ = places.take(batch_, Cell::gates * units_);
      return;
    }
    x_columns_ = {places.take(rows ? packed_columns::floats(inputs_, *rows) : rows), rows.value_or(0)};
    // Two sets for the states: a step reads the first and fills the second.
    for (packed_columns& each : h_columns_) each = {places.take(packed_columns::floats(units_, batch_)), batch_};
    // Weights that are read in place need no memory here, as `pack` then makes matrices from the
    // views themselves.
    for (size_t g = 0; g < Cell::gates && !reads_in_place_; ++g) {
      from_input_[g] = {places.take(packed_matrix::floats(units_, inputs_)), units_, inputs_};
      from_state_[g] = {places.take(packed_matrix::floats(units_, units_)), units_, units_};
    }
  }

  // Returns 0, or the first failure of a product. Output steps before a failure may have been
  // written by then, but the last states haven't.
  int run(const layer_weights& weights, bool backwards, size_t first_unit, bool reverses_output) {
    load_biases(weights);
    read_states(t_.initial_h, first_unit, h_);
    if (t_.initial_c.data) read_states(t_.initial_c, first_unit, c_);
    // Packing also copies `h_` into the columns that the first step reads, so the initial states
    // must be loaded by now.
    if (packs_) pack(weights);
    for (size_t begin = 0; begin < steps_; begin += at_once_) {
      const size_t end = std::min(steps_, begin + at_once_);
      // Maps the order of computation to steps of the tensors: backwards over 5 steps, positions
      // 0, 1, 2 are steps 4, 3, 2.
      const auto step_of = [&](size_t i) { return backwards ? steps_ - 1 - i : i; };
      if (int failure = project_inputs(weights.from_input, begin, end, step_of)) return failure;
      for (size_t i = begin; i < end; ++i) {
        // This has to come before the blocks: it resets `apart_` for the step and, for unpacked
        // weights, multiplies the complete last states before a cell overwrites any of `h_`.
        if (int failure = add_states(weights.from_state, (i - begin) * batch_)) return failure;
        blocks_.for_each([&](size_t u, size_t n) {
          float* const sums = sums_at(u, (i - begin) * batch_);
          if (packs_) add_packed_states(u, n, sums);
          for (size_t b = 0; b < batch_; ++b) {
            float *const h = h_ + b * pitch_ + u, *const c = c_ + b * pitch_ + u;
            cell_({n, gate_, sums + b * column_, apart_ + b * pitch_ + u, h, c});
            // Rounding precedes the copy into the columns and the output, so both get the same
            // values as the next step.
            round(h, n);
            if (t_.initial_c.data) round(c, n);
            if (packs_) h_columns_[1].put(u, n, b, h);
            // In a backward run over 5 steps, the first result is stored at step 4 if
            // `reverses_output` is set, next to the input it came from, and at step 0 otherwise.
            if (how_.output_sequence)
              narrow_.run(n, h, place_of(t_.output, first_unit + u, reverses_output ? step_of(i) : i, b));
          }
        });
        // Swapped only after all blocks are done, because each of them multiplies the states of
        // all units, not just its own.
        std::swap(h_columns_[0], h_columns_[1]);
      }
    }
    // Without steps, this output isn't written, while `last_h` below receives the initial states.
    if (!how_.output_sequence && steps_ > 0) write_states(t_.output, first_unit, h_);
    write_states(t_.last_h, first_unit, h_);
    if (t_.last_c.data) write_states(t_.last_c, first_unit, c_);
    return 0;
  }

 private:
  // The sums of a block of units stand together, a row for each sequence of each step.
  float* sums_at(size_t unit, size_t row) const {
    // The division comes first and gives the number of the block. With blocks of 64 units, 8 steps
    // at once and 2 sequences, unit 128 is in block 2, so its row 3 is row 2 * 16 + 3 = 35 of the
    // memory.
    return sums_ + (unit / blocks_.at_once * at_once_ * batch_ + row) * column_;
  }

  // From so many steps on, sums are those of packed weights; they are packed when more than a few steps read them.
  static constexpr size_t worth_packing = 4, most_unpacked = 16;

  // --- Weights that few steps meet are read where they lie ---

  int multiply(const void* x, VELTDataType type, std::array<ptrdiff_t, 2> stride, size_t k, const view& weights,
               const float* bias, float* y, size_t column) const {
    if (batch_ == 0) return 0;
    // All gates are computed as one layer, since their columns lie side by side in the weights. A
    // row of weights belongs to one input, so `stride[1]` leads from neuron to neuron and
    // `stride[0]` from input to input.
    const float_layer layer = {.k = k,
                               .neurons = Cell::gates * units_,
                               .rows = batch_,
                               .x = {const_cast<void*>(x), type, {stride[0], stride[1]}},
                               .w = {weights.data, weights.data_type, {weights.stride[1], weights.stride[0]}},
                               .y = {y, VELTDataTypeFloat32, {1, static_cast<ptrdiff_t>(column)}},
                               .bias = {const_cast<float*>(bias), VELTDataTypeFloat32, {1, 0}}};
    return fully_connected(layer, {}, how_.single_thread);
  }

  int add_states(const view& weights, size_t row) const {
    // The part that stays apart starts from its own bias at each step, and the product with the
    // states is added to it later. Cells whose `apart` equals `gates` have no such part.
    for (size_t b = 0; b < batch_ && Cell::apart < Cell::gates; ++b)
      std::copy_n(bias_ + Cell::gates * pitch_, units_, apart_ + b * pitch_);
    if (packs_) return 0;
    const size_t width = Cell::gates * units_;
    // The product goes to memory of its own, as the sums already hold the part of the inputs. It
    // is then distributed gate by gate.
    if (int failure = multiply(h_, VELTDataTypeFloat32, {1, static_cast<ptrdiff_t>(pitch_)}, units_, weights, nullptr,
                               products_, width))
      return failure;
    for (size_t b = 0; b < batch_; ++b)
      for (size_t g = 0; g < Cell::gates; ++g) {
        const float* const from = products_ + b * width + g * units_;
        float* const to = g == Cell::apart ? apart_ + b * pitch_ : sums_at(0, row + b) + g * gate_;
        for (size_t i = 0; i < units_; ++i) to[i] += from[i];
      }
    return 0;
  }

  // --- Weights that many steps meet are packed ---

  void pack(const layer_weights& weights) {
    const auto pack_gate = [&](const view& from, size_t g, packed_matrix& to) {
      view gate = turned(from);                  // [inputs, gates * units], as rows for each unit
      gate.size[0] = units_;
      // Moves to the first column of gate `g`. For gate 2 of 8 units in fp16 with adjacent
      // columns, this is 2 * 8 * 1 * 2 = 32 bytes. The offset counts elements of the input's type,
      // so packed weights need that type.
      gate.data = static_cast<std::byte*>(from.data) +
                  static_cast<ptrdiff_t>(g * units_) * from.stride[1] * static_cast<ptrdiff_t>(bytes_);
      if (reads_in_place_) to = packed_matrix(gate);
      else to.pack(0, gate, threads_);
    };
    for (size_t g = 0; g < Cell::gates; ++g) {
      if (inputs_ > 0) pack_gate(weights.from_input, g, from_input_[g]);
      view states = weights.from_state;
      states.size[0] = units_;                   // merged weights begin with the inputs'
      pack_gate(states, g, from_state_[g]);
    }
    for (size_t b = 0; b < batch_; ++b) h_columns_[0].put(0, units_, b, h_ + b * pitch_);
  }

  template <class Step> int project_inputs(const view& weights, size_t begin, size_t end, const Step& step_of) const {
    const view& x = t_.input;
    if (!packs_) {
      // Without packing, `pitch_` equals `units_`, so the biases of all gates form one vector that
      // a single product can add.
      for (size_t i = begin; i < end; ++i)
        if (int failure = multiply(place_of(x, 0, step_of(i), 0), x.data_type, {x.stride[2], x.stride[1]}, inputs_,
                                   weights, bias_, sums_at(0, (i - begin) * batch_), column_))
          return failure;
      return 0;
    }
    const size_t rows = (end - begin) * batch_;
    constexpr size_t together = 16;
    parallel_apply((rows + together - 1) / together, blocks_.threads, [&](size_t piece, size_t) {
      // Column `j` holds one sequence of one step, in the order of computation: with 3 sequences,
      // column 7 is sequence 1 of the step at position `begin + 2`. For an empty batch there are
      // no rows, so nothing is divided by 0.
      for (size_t j = piece * together; j < std::min(rows, (piece + 1) * together); ++j)
        load_column(place_of(x, 0, step_of(begin + j / batch_), j % batch_), j);
    });
    // Starts after all columns are loaded, as each block reads every one of them.
    blocks_.for_each([&](size_t u, size_t n) {
      for (size_t g = 0; g < Cell::gates; ++g) {
        float* const sums = sums_at(u, 0) + g * gate_;
        // The range ends at a multiple of 16, which may lie past the last unit: 20 units are
        // computed as 32. Rows of biases, states and sums are rounded up to leave room for this.
        from_input_[g].add_product({u, align_up(u + n, size_t{16})}, x_columns_, rows, sums, column_,
                                   bias_ + g * pitch_ + u);
      }
    });
    return 0;
  }

  void load_column(const std::byte* x, size_t column) const {
    const ptrdiff_t stride = t_.input.stride[2];
    // Values are converted in pieces of at most `gemm_depth`, so this buffer suffices for any
    // number of inputs.
    float piece[gemm_depth];
    for (size_t k = 0, n; k < inputs_; k += n) {
      n = std::min(gemm_depth, inputs_ - k);
      const std::byte* const from = x + static_cast<ptrdiff_t>(k) * stride * static_cast<ptrdiff_t>(bytes_);
      if (stride == 1) widen_.run(n, from, piece);
      else widen_.tile(1, n, from, static_cast<size_t>(stride), piece, n);
      x_columns_.put(k, n, column, piece);
    }
  }

  void add_packed_states(size_t u, size_t n, float* sums) const {
    for (size_t g = 0; g < Cell::gates; ++g) {
      const bool is_apart = g == Cell::apart;
      // The rows of the two targets have different distances: `pitch_` for the part that stays
      // apart, `column_` for the sums.
      from_state_[g].add_product({u, align_up(u + n, size_t{16})}, h_columns_[0], batch_,
                                 is_apart ? apart_ + u : sums + g * gate_, is_apart ? pitch_ : column_);
    }
  }

  // --- Biases and states ---

  // One for each gate, then the one that a reset gate meets.
  void load_biases(const layer_weights& weights) const {
    std::fill_n(bias_, (Cell::gates + 1) * pitch_, 0.0f);
    const auto add = [&](const void* from, size_t gates, bool is_recurrent) {
      if (!from) return;
      widen_.run(gates * units_, from, given_bias_);
      for (size_t g = 0; g < gates; ++g) {
        // With `reset_after_`, the recurrent bias of the gate that stays apart goes to the extra
        // row, from which `add_states` starts. Otherwise that row stays zero, and input and
        // recurrent biases add up in the row of their gate.
        float* const to = bias_ + (is_recurrent && reset_after_ && g == Cell::apart ? Cell::gates : g) * pitch_;
        for (size_t i = 0; i < units_; ++i) to[i] += given_bias_[g * units_ + i];
      }
    };
    if (!weights.is_whole_bias) add(weights.input_bias, Cell::gates, false);
    // A whole bias has one more row, and its rows are already in the order of `bias_`. Passing
    // false for `is_recurrent` keeps them there: with 3 gates, rows 0 to 3 go to rows 0 to 3.
    // `input_bias` isn't read in this case.
    add(weights.bias, Cell::gates + weights.is_whole_bias, !weights.is_whole_bias);
  }

  std::byte* place_of(const view& tensor, size_t unit, size_t step, size_t b) const {
    // Units are taken to be adjacent. With strides 16, 8 and 1, unit 3 of sequence 1 at step 2 is
    // element 8 + 3 + 32 = 43. A tensor of rank 2 has no steps, so `step` is ignored.
    const ptrdiff_t at = static_cast<ptrdiff_t>(b) * tensor.stride[tensor.rank - 2] + static_cast<ptrdiff_t>(unit) +
                         (tensor.rank == 3 ? static_cast<ptrdiff_t>(step) * tensor.stride[0] : 0);
    return static_cast<std::byte*>(tensor.data) + at * static_cast<ptrdiff_t>(bytes_);
  }
  void read_states(const view& from, size_t first_unit, float* states) const {
    for (size_t b = 0; b < batch_; ++b) widen_.run(units_, place_of(from, first_unit, 0, b), states + b * pitch_);
  }
  void write_states(const view& to, size_t first_unit, const float* states) const {
    for (size_t b = 0; b < batch_; ++b) narrow_.run(units_, states + b * pitch_, place_of(to, first_unit, 0, b));
  }
  // The next step reads what the tensors hold.
  void round(float* states, size_t n) const {
    // For fp16 tensors, a state of 0.1 goes on as about 0.09998. With elements of 4 bytes the loop
    // ends at once, as nothing would be lost.
    for (size_t i = 0; i < n && bytes_ != 4; ++i) states[i] = to_float(to_half(states[i]));
  }

  // Members are initialized in the order of these declarations, and later ones are computed from
  // earlier ones: `blocks_` needs `packs_` and `threads_`, and `gate_` needs `blocks_`. Keep this
  // order.
  const Cell& cell_;
  const layer_tensors& t_;
  const rnn_params& how_;
  const bool reset_after_;
  const size_t steps_, batch_, inputs_, units_, threads_;
  // `reads_in_place_` has an effect only together with `packs_`: 3 steps use neither kind of
  // matrix, 10 steps read in place if their rows are few enough, and 17 steps are always packed.
  const bool packs_, reads_in_place_;            // as packed matrices, and those where they lie: the same sums
  const size_t pitch_, at_once_;                 // units of a row, rounded up where weights are packed
  const unit_blocks blocks_;
  const size_t gate_, column_;                   // floats of a gate's sums in a block, and from row to row
  const size_t bytes_;
  const element_conversion widen_, narrow_;

  // This memory comes from the `places` given to `lay_out`. `products_` stays null if weights are
  // packed.
  float *bias_, *given_bias_, *h_, *c_, *apart_, *sums_, *products_ = nullptr;
  packed_columns x_columns_, h_columns_[2];
  packed_matrix from_input_[Cell::gates], from_state_[Cell::gates];
};

}  // namespace velt
