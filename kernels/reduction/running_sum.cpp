#include "kernels/reduction/running_sum.h"

#include "foundation/axis_plan.h"
#include "foundation/element.h"
#include "foundation/precise_sums.h"
#include "kernels/data_movement/segment_copy.h"
#include "kernels/reduction/kernel_tables.h"

#include <algorithm>

namespace velt {
namespace {

constexpr size_t first_precise_table = 3;            // index of the first kernel table for double precision
constexpr size_t packed_row_length = 64;             // number of strided elements of a row that are packed at a time

class running_sum_executor {
  enum operand : size_t { input, output };             // the operands of the plan
  using offsets = std::array<ptrdiff_t, 2>;            // of both operands, in elements

 public:
  running_sum_executor(const running_sum_args& args, const view& output_view, const view& input_view, size_t type_index)
      : args_(args), axis_length_(input_view.size[args.axis]),
        is_precise_(axis_length_ > max_fp32_terms && input_view.data_type != VELTDataTypeInt32),
        kernels_(select_kernels_for_cpu(running_sum_tables)[type_index + (is_precise_ ? first_precise_table : 0)]),
        out_(static_cast<std::byte*>(output_view.data)), in_(static_cast<const std::byte*>(input_view.data)),
        element_size_(element_bytes(input_view.data_type)),
        plan_(plan_axes<2>({input_view, output_view}, 1u << args.axis, innermost_axis::last)),
        are_groups_short_rows_(axis_length_ <= max_short_row_elements && are_rows_contiguous() && are_rows_adjacent()),
        are_groups_columns_(plan_.group_nest.rank != 0 && group_stride(input) == 1 && group_stride(output) == 1) {}

  void compute_running_sums() const {
    if (axis_length_ == 0) return;
    // The kernel computes eight rows in the time of two. With at most eight rows, it is faster to give each thread one
    // row.
    const size_t groups_per_pass = plan_.group_nest.run_count() > 8 ? 8 : 1;
    for_each_group_range(plan_, axis_length_, args_.threads, [&](range groups) {
      for_each_inner_loop(plan_.group_nest, groups,
                          [&](const offsets& offset, size_t group_count) { sum_groups(offset, group_count); });
    }, groups_per_pass);
  }

 private:
  ptrdiff_t to_bytes(ptrdiff_t elements) const { return elements * static_cast<ptrdiff_t>(element_size_); }
  ptrdiff_t group_stride(operand i) const { return plan_.group_nest.rank ? plan_.group_nest.stride[i][0] : 0; }
  ptrdiff_t element_stride(operand i) const { return plan_.reduced_nest.rank ? plan_.reduced_nest.stride[i][0] : 1; }
  bool are_rows_contiguous() const { return element_stride(input) == 1 && element_stride(output) == 1; }
  // Whether each row begins where the previous one ends.
  bool are_rows_adjacent() const {
    const auto length = static_cast<ptrdiff_t>(axis_length_);
    return group_stride(input) == length && group_stride(output) == length;
  }

  // Returns the offset in bytes of an element of a group. `offset` is the offset of the first group.
  ptrdiff_t byte_offset(operand i, const offsets& offset, size_t group, size_t element) const {
    return to_bytes(offset[i] + static_cast<ptrdiff_t>(group) * group_stride(i) +
                    static_cast<ptrdiff_t>(element) * element_stride(i));
  }

  // Computes the cumulative sums of `group_count` groups with a constant stride. A group has the elements along the
  // axis, from which one sequence of sums is computed, and `offset` is that of the first group. Groups are rows if
  // their elements are contiguous, and columns if their first elements are adjacent, then their second elements, and so
  // on. Groups that are neither are copied to rows.
  void sum_groups(offsets offset, size_t group_count) const {
    if (are_groups_short_rows_)
      return kernels_.sum_short_rows(out_ + to_bytes(offset[output]), in_ + to_bytes(offset[input]), axis_length_,
                                     group_count, args_.exclusive, args_.reverse);
    const size_t max_groups_per_call = are_groups_columns_ ? max_fold_columns : 8;
    while (group_count != 0) {
      const size_t count = std::min(group_count, max_groups_per_call);
      if (are_groups_columns_) prefix_sum_columns(offset, count);
      else prefix_sum_rows(offset, count);
      for (const operand i : {input, output}) offset[i] += static_cast<ptrdiff_t>(count) * group_stride(i);
      group_count -= count;
    }
  }

  void prefix_sum_columns(const offsets& offset, size_t columns) const {
    alignas(64) std::byte sums[(max_fold_columns + 8) * sizeof(double)];
    // Clears only the sums in use, which are usually few.
    std::fill_n(sums, (columns + 8) * (is_precise_ ? sizeof(double) : sizeof(float)), std::byte{0});
    const size_t first_row = args_.reverse ? axis_length_ - 1 : 0;
    const ptrdiff_t direction = args_.reverse ? -1 : 1;
    constexpr size_t first_column = 0;
    std::byte* const out_row = out_ + byte_offset(output, offset, first_column, first_row);
    const std::byte* const in_row = in_ + byte_offset(input, offset, first_column, first_row);
    kernels_.sum_columns(sums, out_row, in_row, columns, axis_length_, direction * element_stride(output),
                         direction * element_stride(input), args_.exclusive);
  }

  // Computes the cumulative sums of up to eight groups, as rows. The kernel expects eight rows, so missing ones repeat
  // the first one. `sums` has the sum of each row so far. Rows whose elements aren't contiguous are copied in chunks,
  // from the last one to the first if `reverse` is set.
  void prefix_sum_rows(const offsets& offset, size_t row_count) const {
    alignas(64) std::byte sums[8 * sizeof(double)] = {};
    if (are_rows_contiguous()) {
      constexpr size_t first_element = 0;
      const void* in_rows[8];
      void* out_rows[8];
      for (size_t k = 0; k < 8; ++k) {
        const size_t row = k < row_count ? k : 0;
        in_rows[k] = in_ + byte_offset(input, offset, row, first_element);
        out_rows[k] = out_ + byte_offset(output, offset, row, first_element);
      }
      return kernels_.sum_eight_rows(sums, out_rows, in_rows, axis_length_, args_.exclusive, args_.reverse);
    }
    for (size_t summed_count = 0; summed_count < axis_length_; summed_count += packed_row_length) {
      const size_t length = std::min(packed_row_length, axis_length_ - summed_count);
      const size_t first_element = args_.reverse ? axis_length_ - summed_count - length : summed_count;
      prefix_sum_strided_elements(sums, offset, row_count, first_element, length);
    }
  }

  // Computes the cumulative sums of `length` successive elements of up to eight strided rows, from `first_element` on.
  // Copies the elements to contiguous buffers, and the sums back. The kernel expects eight rows, so missing ones repeat
  // the first one. `sums` holds the sum of each row between calls.
  void prefix_sum_strided_elements(std::byte* sums, const offsets& offset, size_t row_count, size_t first_element,
                                   size_t length) const {
    std::byte packed[8][packed_row_length * sizeof(float)];
    void* packed_rows[8];
    const ptrdiff_t packed_stride = to_bytes(1);
    for (size_t k = 0; k < 8; ++k) {
      const size_t row = k < row_count ? k : 0;
      copy_segments({.bytes = element_size_, .count = length},
                    {in_ + byte_offset(input, offset, row, first_element), to_bytes(element_stride(input))},
                    {packed[k], packed_stride});
      packed_rows[k] = packed[k];
    }
    kernels_.sum_eight_rows(sums, packed_rows, packed_rows, length, args_.exclusive, args_.reverse);
    for (size_t row = 0; row < row_count; ++row)
      copy_segments({.bytes = element_size_, .count = length}, {packed[row], packed_stride},
                    {out_ + byte_offset(output, offset, row, first_element), to_bytes(element_stride(output))});
  }

  const running_sum_args& args_;
  size_t axis_length_;
  bool is_precise_;
  const running_sum_kernels& kernels_;
  std::byte* out_;
  const std::byte* in_;
  size_t element_size_;
  axis_plan<2> plan_;
  // What the groups are, see `sum_groups`. Tested for each call, so found out only once.
  bool are_groups_short_rows_, are_groups_columns_;
};

}  // namespace

bool compute_running_sum(const running_sum_args& args, const view& output, const view& input) {
  const size_t type_index = type_list<float, half, int32_t>::index_of(input.data_type);
  if (type_index == 3 || output.data_type != input.data_type) return false;
  running_sum_executor(args, output, input, type_index).compute_running_sums();
  return true;
}

}  // namespace velt
