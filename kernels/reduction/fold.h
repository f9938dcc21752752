// The first half of a reduction: folds the elements of each group into an accumulator.
#pragma once

#include "foundation/precise_sums.h"
#include "kernels/reduction/reduction.h"

namespace velt {

constexpr size_t max_groups = max_fold_columns;        // that one call folds
static_assert(max_groups <= max_sums);

// The accumulators of up to `max_groups` groups. Kernels may overwrite the eight elements after the last group.
struct group_accumulators {
  alignas(64) std::byte values[(max_groups + 8) * sizeof(double)];
  uint64_t indices_or_counts[max_groups + 8];  // results of argmax and argmin, or numbers of nonzero weights

  template <class T> T* as() { return reinterpret_cast<T*>(values); }
};

// Up to `max_groups` groups with a constant stride. Offsets and strides are those of the input, the output and the
// weights, in elements. If there are several batch items, each has count / batch_count adjacent groups, and the results
// of all groups are adjacent.
struct strided_groups {
  std::array<ptrdiff_t, 3> offset, stride;
  size_t count, batch_count = 1;
  ptrdiff_t batch_stride = 0;              // of the input, in elements
};

class group_fold {
 public:
  group_fold(const reduction& args, const reduction_plan& plan);

  const reduction_plan& plan() const { return plan_; }
  size_t member_count() const { return member_count_; }  // per group
  bool is_weighted() const { return is_weighted_; }    // false for booleans, which have no weights
  // Returns how many groups are folded in the time of one.
  size_t groups_per_pass(reduction_step step) const { return can_fold_rows(step) ? 1 : 8; }
  reduction_state get_accumulator_type(reduction_step step) const {
    return accumulator_type_of(step, static_cast<reduction_element>(element_index_));
  }

  // Folds all members of the groups into accumulators, which start with the initial value of the step. `shifts` are
  // those of `fold_args`, and eight more elements after them must be readable.
  void fold(group_accumulators& accumulators, const strided_groups& groups, reduction_step step,
            const float* shifts = nullptr) const;

  // Whether groups are adjacent rows of up to `max_short_row_elements` elements.
  bool has_short_rows(const strided_groups& groups) const;
  // Reduces such rows directly to results, with the epilogue that `args` describes. Indices are stored as fp32. Returns
  // false and writes nothing for all other groups, for integers, and for steps without a kernel for short rows.
  bool reduce_short_rows(float* results, const strided_groups& groups, reduction_step step, short_row_args args) const;

 private:
  using tile = float[64 * 8];              // [member][group], in fp32 or int32

  group_fold(const reduction& args, const reduction_plan& plan, reduction_element element);

  double initial_value(reduction_step step) const;
  void initialize(group_accumulators& accumulators, reduction_step step, size_t count) const;
  bool can_fold_rows(reduction_step step) const;
  bool are_columns(const strided_groups& groups) const;
  bool uses_row_sums(reduction_step step, const strided_groups& groups) const;  // in the order of graphs
  void fold_in_parallel(group_accumulators& accumulators, const strided_groups& group, reduction_step step,
                        const float* shifts) const;
  void fold_members(group_accumulators& accumulators, const strided_groups& groups, reduction_step step,
                    const float* shifts, range members) const;
  void sum_members(group_accumulators& accumulators, const strided_groups& groups, reduction_step step,
                   const float* shifts, range members) const;
  template <class F>
  void sum_precisely(float* sums, const strided_groups& groups, reduction_step step, const float* shifts,
                     range members, const F& needs_precise_sum) const;
  void call_fold_kernels(group_accumulators& accumulators, const strided_groups& groups, reduction_step step,
                         const float* shifts, range members) const;
  VELTDataType compute_type() const;
  reduction_fold_kernels::fold_columns get_column_kernel(reduction_step step) const;  // for elements of compute_type()
  void fold_weighted_columns(group_accumulators& accumulators, const strided_groups& groups, reduction_step step,
                             fold_args args, range members) const;
  template <class F> void for_each_short_rows(const strided_groups& groups, size_t max_rows, F&& f) const;
  void fold_short_rows(group_accumulators& accumulators, const strided_groups& groups, reduction_step step,
                       fold_args args) const;
  void fold_tiles(group_accumulators& accumulators, const strided_groups& groups, reduction_step step, fold_args args,
                  range members) const;
  void load_tile(tile& out, size_t operand, const strided_groups& groups, size_t group, ptrdiff_t member,
                 size_t count) const;
  // Computes `count` rows of `width` products. `out` may alias `elements`.
  void multiply_by_weights(float* out, const float* elements, const float* weights, uint64_t* nonzero_counts,
                           size_t width, size_t count) const;
  ptrdiff_t member_stride(size_t operand) const {
    return plan_.members.rank ? plan_.members.stride[operand][0] : 0;
  }

  const reduction& args_;
  const VELTDataType type_;
  const size_t element_index_;             // in the tables of kernels
  const bool is_weighted_;
  const reduction_fold_kernels& kernels_;
  const reduction_plan& plan_;
  const size_t member_count_;
  const bool has_short_rows_;              // members are contiguous and few
};

}  // namespace velt
