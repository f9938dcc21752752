// What the weights of a layer's gates make of inputs, states or cells.
#pragma once

#include "foundation/element.h"
#include "foundation/view.h"
#include "kernels/gemm/packed_matrix.h"
#include "ops/recurrent/steps.h"

namespace velt {

class gate_products {
 public:
  gate_products(size_t gates, size_t units) : gates_(gates), units_(units) {}

  // Memory for a packed matrix.
  void reserve(size_t gate, size_t rows, size_t depth, float_places& places) {
    memory_[gate] = places.take(packed_matrix::required_floats(rows, depth));
  }
  // A row of weights for each result; without any of them, a gate adds nothing. Some may be there already.
  void pack(size_t gate, const view& rows, size_t threads, bool are_packed = false) {
    of_[gate].reset();
    if (rows.size[1] == 0) return;
    of_[gate] = packed_matrix(memory_[gate], rows.size[0], rows.size[1]);
    if (!are_packed) of_[gate]->pack(rows, threads);
  }
  // The rows of all gates are neighbours: a few columns are multiplied with them where they lie.
  void read_in_place(const view& rows) {
    are_joined_ = units_ % 16 == 0;
    for (size_t g = 0; g < gates_ && rows.size[1] > 0; ++g) {
      view gate = rows_of(g, rows);
      if (g == 0 && are_joined_) gate.size[0] = rows.size[0];
      of_[g] = packed_matrix(gate);
    }
  }
  view rows_of(size_t gate, view rows) const {
    rows.data = element_ptr(rows, gate * units_);
    rows.size[0] = units_;
    return rows;
  }

  bool has(size_t gate) const { return of_[gate].has_value(); }

  // Adds to the sums of some units, or begins with `start`.
  void add(size_t gate, range units, const packed_columns& columns, size_t n, float* sums, size_t column,
           const float* start = nullptr) const {
    if (has(gate))
      return of_[gate]->accumulate_product({units.begin, align_up(units.end, size_t{16})}, columns, n, sums, column,
                                           start);
    for (size_t j = 0; j < n && start; ++j) std::copy_n(start, units.end - units.begin, sums + j * column);
  }
  // The same for all gates, whose sums are `pitch` floats apart. `start` has a row for each, of units rounded up to 16.
  void add_all(range units, const packed_columns& columns, size_t n, float* sums, size_t pitch, size_t column,
               const float* start = nullptr) const {
    if (are_joined_ && pitch == units_) return add(0, {0, gates_ * units_}, columns, n, sums, column, start);
    for (size_t g = 0; g < gates_; ++g)
      add(g, units, columns, n, sums + g * pitch, column,
          start ? start + g * align_up(units_, size_t{16}) + units.begin : start);
  }

 private:
  static constexpr size_t most_gates = 4;
  const size_t gates_, units_;
  bool are_joined_ = false;                      // the first matrix has the rows of all gates
  float* memory_[most_gates] = {};
  std::optional<packed_matrix> of_[most_gates];
};

}  // namespace velt
