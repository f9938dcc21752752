// How a pass goes through the steps of one direction of a layer, with some rows of the batch.
#pragma once

#include "kernels/gemm/packed_matrix.h"
#include "ops/recurrent/classic/lstm_layer.h"

namespace velt {

// Work is cut for threads in one of two ways. Many short rows are shared out, each with all steps, and directions run
// side by side: nobody waits. Otherwise the units of every step are.
struct lstm_cutting {
  size_t rows_at_once;
  unit_blocks blocks;

  explicit lstm_cutting(const lstm_run& run)
      : rows_at_once(run.batch), blocks(run.units, run.batch * run.units * run.units * lstm_gate_count,
                                        shares_rows(run) || has_softmax(run) ? 1 : run.threads) {
    if (shares_rows(run)) rows_at_once = (run.batch - 1) / run.threads + 1;
  }
  size_t chunks(const lstm_run& run) const { return run.batch == 0 ? 0 : (run.batch - 1) / rows_at_once + 1; }
  size_t walks_at_once(const lstm_run& run) const {
    return blocks.threads > 1 ? 1 : std::min(run.threads, run.directions * chunks(run));
  }

  // Calls f(place, rows, memory) for every direction of a layer and chunk of rows; `memory` numbers what runs side by
  // side.
  template <class F> void for_each_walk(const lstm_run& run, size_t layer, const F& f) const {
    parallel_apply(run.directions * chunks(run), walks_at_once(run), [&](size_t i, size_t worker) {
      const size_t first = i / run.directions * rows_at_once;
      f(lstm_place{layer, i % run.directions}, range{first, std::min(run.batch, first + rows_at_once)}, worker);
    });
  }

 private:
  static bool shares_rows(const lstm_run& run) {
    constexpr size_t short_row = 128;
    return run.threads > 1 && run.units <= short_row && run.of.input_size <= short_row &&
           run.batch >= 4 * run.threads;
  }
  static bool has_softmax(const lstm_run& run);  // which needs a row as a whole
};

// The weights of a kind at one place, packed: a matrix for each gate that has one. A turned one has the sources as
// rows.
class lstm_product {
 public:
  // Takes memory for any layer.
  lstm_product(const lstm_run& run, lstm_source source, bool is_turned, float_places& places);

  void pack(lstm_place place, float* converted);
  bool has(size_t gate) const { return of_[gate].has_value(); }
  void add(size_t gate, size_t first, size_t count, const packed_columns& columns, size_t n, float* c,
           size_t column) const {
    if (has(gate)) of_[gate]->add_product({first, align_up(first + count, size_t{16})}, columns, n, c, column);
  }

 private:
  const lstm_run& run_;
  const lstm_source source_;
  const bool is_turned_;
  float* memory_[lstm_gate_count];
  std::optional<packed_matrix> of_[lstm_gate_count];
};

}  // namespace velt
