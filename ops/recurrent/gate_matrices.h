// The weight matrices of all gates of a recurrent layer, for one kind of operand: the inputs, the hidden states or the
// cell states.
#pragma once

#include "foundation/element.h"
#include "foundation/view.h"
#include "kernels/gemm/packed_matrix.h"
#include "ops/recurrent/time_loop_partition.h"

namespace velt {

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
    has_merged_matrix_ = units_ % 16 == 0;
    for (size_t g = 0; g < gates_ && weights.size[1] > 0; ++g) {
      view gate_weights = weights_of_gate(g, weights);
      if (g == 0 && has_merged_matrix_) gate_weights.size[0] = weights.size[0];
      matrices_[g] = packed_matrix(gate_weights);
    }
  }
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
    if (has_gate(gate))
      return matrices_[gate]->accumulate_product({units.begin, align_up(units.end, size_t{16})}, columns, column_count,
                                                 sums, column_stride, initial_values);
    for (size_t j = 0; j < column_count && initial_values; ++j)
      std::copy_n(initial_values, units.end - units.begin, sums + j * column_stride);
  }
  // Calls `accumulate_gate` for all gates. The sums of two gates are `gate_stride` floats apart. `initial_values` has a
  // row for each gate, with the number of units rounded up to 16.
  void accumulate_all_gates(range units, const packed_columns& columns, size_t column_count, float* sums,
                            size_t gate_stride, size_t column_stride, const float* initial_values = nullptr) const {
    if (has_merged_matrix_ && gate_stride == units_)
      return accumulate_gate(0, {0, gates_ * units_}, columns, column_count, sums, column_stride, initial_values);
    for (size_t g = 0; g < gates_; ++g)
      accumulate_gate(
          g, units, columns, column_count, sums + g * gate_stride, column_stride,
          initial_values ? initial_values + g * align_up(units_, size_t{16}) + units.begin : initial_values);
  }

 private:
  static constexpr size_t max_gates = 4;
  const size_t gates_, units_;
  bool has_merged_matrix_ = false;               // true: the first matrix has the rows of all gates
  float* buffers_[max_gates] = {};
  std::optional<packed_matrix> matrices_[max_gates];
};

}  // namespace velt
