// The weight matrices of recurrent layers, and the matrices by which they are multiplied.
#pragma once

#include "foundation/element.h"
#include "foundation/view.h"
#include "kernels/gemm/packed_matrix.h"
#include "ops/quantization/compressed_matrix.h"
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
    has_merged_matrix_ = pad_row(units_) == units_;
    if (has_merged_matrix_) matrices_[0] = packed_matrix(weights);
  }
  // Uses compressed weights. `weights` must stay valid. It has a row for each input, and a column for each unit of each
  // gate.
  void read_compressed(const compressed_matrix& weights) {
    compressed_weights_ = &weights;
    has_merged_matrix_ = pad_row(units_) == units_;
  }
  // Returns the rows of a gate in a matrix that has the weights of all gates.
  view weights_of_gate(size_t gate, view weights) const {
    weights.data = element_ptr(weights, gate * units_);
    weights.size[0] = units_;
    return weights;
  }

  bool has_gate(size_t gate) const { return matrices_[gate].has_value(); }

  // Multiplies the weights of a gate by `column_count` columns, and adds the product to the sums of a range of units.
  // If the gate has no weights, does nothing.
  void accumulate_gate(size_t gate, range units, const packed_columns& columns, size_t column_count, float* sums,
                       size_t column_stride) const {
    if (compressed_weights_) {
      const range weight_columns = {gate * units_ + units.begin, gate * units_ + units.end};
      return compressed_weights_->accumulate_product(weight_columns, columns, column_count, sums, column_stride);
    }
    if (!has_gate(gate)) return;
    const range rows = {units.begin, pad_row(units.end)};
    matrices_[gate]->accumulate_product(rows, columns, column_count, sums, column_stride);
  }
  // Calls `accumulate_gate` for all gates: multiplies their weights by `columns`, which has the inputs or states of one
  // sequence in each column, and adds the products to `sums`. The sums of two gates are `gate_stride` floats apart, and
  // those of two sequences `column_stride`.
  //
  // If the rows of all gates are merged in one matrix, a single product can compute all gates. This requires that their
  // sums are contiguous, so `gate_stride` must be the number of all units. It is smaller if threads share the units, so
  // `units` are all units here.
  void accumulate_all_gates(range units, const packed_columns& columns, size_t column_count, float* sums,
                            size_t gate_stride, size_t column_stride) const {
    const bool are_sums_contiguous = gate_stride == units_;
    if (has_merged_matrix_ && are_sums_contiguous) {
      constexpr size_t merged_gates = 0;           // the index of the merged matrix
      const range units_of_all_gates = {0, gates_ * units_};
      return accumulate_gate(merged_gates, units_of_all_gates, columns, column_count, sums, column_stride);
    }
    for (size_t g = 0; g < gates_; ++g)
      accumulate_gate(g, units, columns, column_count, sums + g * gate_stride, column_stride);
  }

 private:
  static constexpr size_t max_gates = 4;
  const size_t gates_, units_;
  bool has_merged_matrix_ = false;               // true: the first matrix has the rows of all gates
  float* buffers_[max_gates] = {};
  std::optional<packed_matrix> matrices_[max_gates];
  const compressed_matrix* compressed_weights_ = nullptr;  // replace all matrices if not null
};

}  // namespace velt
