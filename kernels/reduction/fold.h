// The first half of a reduction: folds the elements of each group into an accumulator. A group has all elements that
// are reduced to one result. The second half, in reduction.cpp, applies the epilogue, such as a square root, and stores
// the results.
#pragma once

#include "foundation/precise_sums.h"
#include "kernels/reduction/reduction.h"

namespace velt {

constexpr size_t max_groups = max_fold_columns;        // maximum number of groups per call of fold_groups
static_assert(max_groups <= max_sums);

// Accumulators of up to `max_groups` groups. Kernels may overwrite the eight elements after the last accumulator in
// use.
struct group_accumulators {
  alignas(64) std::byte values[(max_groups + 8) * sizeof(double)];
  uint64_t indices_or_counts[max_groups + 8];  // indices found by argmax and argmin, or numbers of nonzero weights

  template <class T> T* values_as() { return reinterpret_cast<T*>(values); }
};

// The operands of a reduction, in the order of the strides in a `reduction_plan`.
enum reduction_operand : size_t { input_operand, output_operand, weights_operand, reduction_operand_count };
using operand_offsets = std::array<ptrdiff_t, reduction_operand_count>;    // in elements

// Up to `max_groups` groups with a constant stride. With several batch items, each item has count / batch_count
// adjacent groups, and the results of all items are contiguous.
struct strided_groups {
  operand_offsets offset, stride;
  size_t count, batch_count = 1;
  ptrdiff_t batch_stride = 0;              // stride of the batch items in the input, in elements
};

class group_fold {
 public:
  group_fold(const reduction& args, const reduction_plan& plan);

  const reduction_plan& plan() const { return plan_; }
  size_t group_size() const { return group_size_; }      // number of elements in each group
  bool is_weighted() const { return is_weighted_; }    // false for booleans, which have no weights
  // Returns the number of groups that a kernel folds in parallel: column kernels fold eight.
  size_t groups_per_pass(reduction_op op) const { return can_use_row_kernels(op) ? 1 : 8; }
  reduction_state get_accumulator_type(reduction_op op) const {
    return select_accumulator_type(op, static_cast<reduction_element_type>(element_type_index_));
  }

  // Folds all elements of the groups into accumulators, which are first set to the initial value of `op`. `exp_shifts`
  // has a value for each group that is subtracted from its elements before the exponential. Eight more floats after
  // these values must be readable.
  void fold_groups(group_accumulators& accumulators, const strided_groups& groups, reduction_op op,
                   const float* exp_shifts = nullptr) const;

  // Whether the groups are adjacent rows of up to `max_short_row_elements` contiguous elements.
  bool has_short_rows(const strided_groups& groups) const;
  // Reduces groups that are short rows (see `has_short_rows`), applies the scale or the square root that `args`
  // describes, and writes fp32 results. Indices are written as fp32, too. Returns false and writes nothing if the
  // groups aren't short rows, the elements aren't floating-point, or `op` has no kernel for short rows.
  bool reduce_short_rows(float* results, const strided_groups& groups, reduction_op op, short_row_args args) const;

 private:
  static constexpr size_t max_tile_length = 64, groups_per_tile = 8;
  using tile = float[max_tile_length * groups_per_tile];   // elements of eight groups, fp32 or int32: [element][group]

  group_fold(const reduction& args, const reduction_plan& plan, reduction_element_type element_type);

  double initial_value(reduction_op op) const;
  void initialize_accumulators(group_accumulators& accumulators, reduction_op op, size_t accumulator_count) const;
  size_t accumulator_size(reduction_op op) const {
    return get_accumulator_type(op) == reduction_state::fp64 ? sizeof(double) : sizeof(float);
  }

  bool can_use_row_kernels(reduction_op op) const;
  bool are_unweighted_columns(const strided_groups& groups) const;
  bool are_weighted_columns(const strided_groups& groups) const;
  bool are_weighted_rows_contiguous(size_t columns) const;
  // Whether to sum each row of contiguous elements in the order of `row_sum` (kernels/simd/row_sum.h).
  bool uses_sum_rows_kernel(reduction_op op, const strided_groups& groups) const;
  bool is_single_large_group(const strided_groups& groups, reduction_op op) const;
  bool can_interleave_partial_sums(const strided_groups& groups) const;

  void fold_single_group_in_parallel(group_accumulators& accumulators, const strided_groups& group, reduction_op op,
                                     const float* exp_shifts) const;
  void fold_element_range(group_accumulators& accumulators, const strided_groups& groups, reduction_op op,
                          const float* exp_shifts, range element_range) const;
  void sum_many_fp32_elements(group_accumulators& accumulators, const strided_groups& groups, reduction_op op,
                              const float* exp_shifts, range element_range) const;
  template <class F>
  void replace_with_precise_sums(float* sums, const strided_groups& groups, reduction_op op, const float* exp_shifts,
                                 range element_range, const F& needs_precise_sum) const;
  void sum_in_fp32(group_accumulators& accumulators, const strided_groups& groups, reduction_op op,
                   const float* exp_shifts, range element_range) const;

  // Chooses one of the functions below, which call kernels.
  void call_fold_kernels(group_accumulators& accumulators, const strided_groups& groups, reduction_op op,
                         const float* exp_shifts, range element_range) const;
  void fold_columns(group_accumulators& accumulators, const strided_groups& groups, reduction_op op,
                    const fold_args& args, range element_range) const;
  void fold_rows(group_accumulators& accumulators, const strided_groups& groups, reduction_op op, const fold_args& args,
                 range element_range) const;
  void fold_weighted_columns(group_accumulators& accumulators, const strided_groups& groups, reduction_op op,
                             fold_args args, range element_range) const;
  void fold_short_rows(group_accumulators& accumulators, const strided_groups& groups, reduction_op op,
                       const fold_args& args) const;
  void fold_tiles(group_accumulators& accumulators, const strided_groups& groups, reduction_op op, fold_args args,
                  range element_range) const;

  VELTDataType compute_type() const;
  // Returns the kernel that folds columns of type compute_type().
  reduction_fold_kernels::fold_columns get_column_kernel(reduction_op op) const;
  template <class F>
  void for_each_short_row_chunk(const strided_groups& groups, size_t max_rows, F&& process_rows) const;
  void fold_tile(group_accumulators& accumulators, const strided_groups& groups, reduction_op op, const fold_args& args,
                 size_t first_group, const operand_offsets& element_offset, size_t tile_length) const;
  void load_transposed_tile(tile& out, reduction_operand operand, const strided_groups& groups, size_t first_group,
                            const operand_offsets& element_offset, size_t tile_length) const;
  void compute_weighted_rows(float* products, const strided_groups& groups, const operand_offsets& element_offset,
                             uint64_t* nonzero_counts, size_t rows) const;
  const void* pack_rows(void* buffer, reduction_operand operand, const strided_groups& groups,
                        const operand_offsets& element_offset, size_t rows) const;
  // Multiplies `rows` * `columns` elements by their weights. `products` may alias `elements`. If the function is a mean
  // over elements with nonzero weights, adds the number of nonzero weights in each column to `nonzero_counts`.
  void multiply_by_weights(float* products, const float* elements, const float* weights, uint64_t* nonzero_counts,
                           size_t columns, size_t rows) const;
  // Returns the stride of the elements along the innermost reduced dimension.
  ptrdiff_t element_stride(size_t operand) const {
    return plan_.reduced_nest.rank ? plan_.reduced_nest.stride[operand][0] : 0;
  }

  const reduction& args_;
  const VELTDataType type_;
  const size_t element_type_index_;        // element type, as an index of the kernel tables
  const bool is_weighted_;
  const reduction_fold_kernels& kernels_;
  const reduction_plan& plan_;
  const size_t group_size_;
  const bool has_short_rows_;              // whether each group has few elements, and they are contiguous
};

}  // namespace velt
