// The weight matrices of recurrent layers, and the matrices by which they are multiplied.
#pragma once

#include "foundation/element.h"
#include "foundation/view.h"
#include "kernels/gemm/packed_matrix.h"
#include "ops/recurrent/time_loop_partition.h"

namespace velt {

// Allocates a matrix with `depth` rows, which `gate_matrices` can multiply.
inline packed_columns allocate_columns(size_t depth, size_t column_count, float_allocator& allocator) {
  return {.data = allocator.allocate(packed_columns::required_floats(depth, column_count)),
          .column_count = column_count};
}

// The weight matrices of all gates of a recurrent layer, for one kind of operand: the inputs, the hidden states or the
// cell states.
class gate_matrices {
 public:
  gate_matrices(size_t gates, size_t units) : gates_(gates), units_(units) {}

  // Allocates the buffer for the packed matrix of a gate.
  void allocate(size_t gate, size_t rows, size_t depth, float_allocator& allocator) {
    buffers_[gate] = allocator.allocate(packed_matrix::required_floats(rows, depth));
  }
  // Packs the weights of a gate, with a row for each unit. If `weights` has no columns, the gate has no weights.
  // `is_packed` means that the buffer already has the packed weights.
  void pack(size_t gate, const view& weights, size_t threads, bool is_packed = false) {
    matrices_[gate].reset();
    if (weights.size[1] == 0) return;
    matrices_[gate] = packed_matrix(buffers_[gate], weights.size[0], weights.size[1]);
    if (!is_packed) matrices_[gate]->pack(weights, threads);
  }
  // Uses the weights without packing them, which is faster for products with few columns. The rows of all gates must be
  // adjacent.
  void read_in_place(const view& weights) {
    if (weights.size[1] == 0) return;
    for (size_t g = 0; g < gates_; ++g) matrices_[g] = packed_matrix(weights_of_gate(g, weights));
    has_merged_matrix_ = units_ % row_alignment == 0;
    if (has_merged_matrix_) matrices_[0] = packed_matrix(weights);
  }
  // Returns the rows of a gate in a matrix that has the weights of all gates.
  view weights_of_gate(size_t gate, view weights) const {
    weights.data = element_ptr(weights, gate * units_);
    weights.size[0] = units_;
    return weights;
  }

  bool has_gate(size_t gate) const { return matrices_[gate].has_value(); }

  // Multiplies the weights of a gate by `column_count` columns, and adds the product to the sums of a range of units.
  // If `initial_values` isn't null, the sums begin with these values.
  void accumulate_gate(size_t gate, range units, const packed_columns& columns, size_t column_count, float* sums,
                       size_t column_stride, const float* initial_values = nullptr) const {
    if (has_gate(gate)) {
      const range rows = {units.begin, align_up(units.end, row_alignment)};
      return matrices_[gate]->accumulate_product(rows, columns, column_count, sums, column_stride, initial_values);
    }
    if (!initial_values) return;
    for (size_t j = 0; j < column_count; ++j)
      std::copy_n(initial_values, units.size(), sums + j * column_stride);
  }
  // Calls `accumulate_gate` for all gates: multiplies their weights by `columns`, which has the inputs or states of one
  // sequence in each column, and adds the products to `sums`. The sums of two gates are `gate_stride` floats apart, and
  // those of two sequences `column_stride`. If `initial_values` isn't null, the sums begin with these values, which
  // have a row for each gate, with the number of units rounded up to 16.
  //
  // If the rows of all gates are merged in one matrix, a single product can compute all gates. This requires that their
  // sums are contiguous, so `gate_stride` must be the number of all units. It is smaller if threads share the units, so
  // `units` are all units here. The rows of `initial_values` are contiguous, too, because only matrices with a multiple
  // of 16 units are merged.
  void accumulate_all_gates(range units, const packed_columns& columns, size_t column_count, float* sums,
                            size_t gate_stride, size_t column_stride, const float* initial_values = nullptr) const {
    const bool are_sums_contiguous = gate_stride == units_;
    if (has_merged_matrix_ && are_sums_contiguous) {
      constexpr size_t merged_gates = 0;           // the index of the merged matrix
      const range units_of_all_gates = {0, gates_ * units_};
      return accumulate_gate(merged_gates, units_of_all_gates, columns, column_count, sums, column_stride,
                             initial_values);
    }
    const size_t initial_value_stride = align_up(units_, row_alignment);
    for (size_t g = 0; g < gates_; ++g) {
      const float* const gate_initial_values =
          initial_values ? initial_values + g * initial_value_stride + units.begin : nullptr;
      accumulate_gate(g, units, columns, column_count, sums + g * gate_stride, column_stride, gate_initial_values);
    }
  }

 private:
  static constexpr size_t max_gates = 4;
  static constexpr size_t row_alignment = 16;    // `packed_matrix` multiplies groups of 16 rows
  const size_t gates_, units_;
  bool has_merged_matrix_ = false;               // true: the first matrix has the rows of all gates
  float* buffers_[max_gates] = {};
  std::optional<packed_matrix> matrices_[max_gates];
};

}  // namespace velt
