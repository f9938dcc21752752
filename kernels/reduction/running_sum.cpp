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
 public:
  running_sum_executor(const running_sum_args& args, const view& output, const view& input, size_t type_index)
      : args_(args), axis_length_(input.size[args.axis]),
        is_precise_(axis_length_ > max_fp32_terms && input.data_type != VELTDataTypeInt32),
        kernels_(select_kernels_for_cpu(running_sum_tables)[type_index + (is_precise_ ? first_precise_table : 0)]),
        out_(static_cast<std::byte*>(output.data)), in_(static_cast<const std::byte*>(input.data)),
        element_size_(element_bytes(input.data_type)),
        plan_(plan_axes<2>({input, output}, 1u << args.axis, innermost_axis::last)) {}

  void compute_running_sums() const {
    const loop_nest<2>& groups = plan_.group_nest;
    const bool has_adjacent_groups = groups.rank != 0 && groups.stride[0][0] == 1 && groups.stride[1][0] == 1;
    if (axis_length_ == 0) return;
    const auto length = static_cast<ptrdiff_t>(axis_length_);
    const bool has_short_rows = axis_length_ <= max_short_row_elements && element_stride(0) == 1 &&
                                element_stride(1) == 1 && group_stride(0) == length && group_stride(1) == length;
    // The kernel computes eight rows in the time of two. With at most eight rows, it is faster to give each thread one
    // row.
    const size_t groups_per_pass = groups.run_count() > 8 ? 8 : 1;
    for_each_group_range(plan_, axis_length_, args_.threads, [&](range chunk) {
      for_each_inner_loop(groups, chunk, [&](const auto& offset, size_t remaining_groups) {
        if (has_short_rows)
          return kernels_.sum_short_rows(out_ + to_bytes(offset[1]), in_ + to_bytes(offset[0]), axis_length_,
                                         remaining_groups, args_.exclusive, args_.reverse);
        for (size_t first_group = 0, group_count; first_group < remaining_groups; first_group += group_count) {
          group_count = std::min(remaining_groups - first_group, has_adjacent_groups ? max_fold_columns : 8);
          const auto first_group_offset = [&](size_t i) {
            return offset[i] + static_cast<ptrdiff_t>(first_group) * group_stride(i);
          };
          has_adjacent_groups ? prefix_sum_columns(first_group_offset(1), first_group_offset(0), group_count)
                              : prefix_sum_rows(first_group_offset(1), first_group_offset(0), group_count);
        }
      });
    }, groups_per_pass);
  }

 private:
  ptrdiff_t to_bytes(ptrdiff_t elements) const { return elements * static_cast<ptrdiff_t>(element_size_); }
  ptrdiff_t group_stride(size_t operand) const {
    return plan_.group_nest.rank ? plan_.group_nest.stride[operand][0] : 0;
  }
  ptrdiff_t element_stride(size_t operand) const {
    return plan_.reduced_nest.rank ? plan_.reduced_nest.stride[operand][0] : 1;
  }

  void prefix_sum_columns(ptrdiff_t out_offset, ptrdiff_t in_offset, size_t columns) const {
    alignas(64) std::byte sums[(max_fold_columns + 8) * sizeof(double)];
    // Clears only the sums in use, which are usually few.
    std::fill_n(sums, (columns + 8) * (is_precise_ ? sizeof(double) : sizeof(float)), std::byte{0});
    const ptrdiff_t first_element = args_.reverse ? static_cast<ptrdiff_t>(axis_length_) - 1 : 0,
                    direction = args_.reverse ? -1 : 1;
    kernels_.sum_columns(sums, out_ + to_bytes(out_offset + first_element * element_stride(1)),
                         in_ + to_bytes(in_offset + first_element * element_stride(0)), columns, axis_length_,
                         direction * element_stride(1), direction * element_stride(0), args_.exclusive);
  }

  // Computes the cumulative sums of up to eight rows. The kernel expects eight, so missing rows repeat the first one.
  void prefix_sum_rows(ptrdiff_t out_offset, ptrdiff_t in_offset, size_t row_count) const {
    alignas(64) std::byte sums[8 * sizeof(double)] = {};
    const bool is_strided = element_stride(0) != 1 || element_stride(1) != 1;
    for (size_t summed_count = 0, chunk_length; summed_count < axis_length_; summed_count += chunk_length) {
      chunk_length = is_strided ? std::min(packed_row_length, axis_length_ - summed_count) : axis_length_;
      const auto first_element =
          static_cast<ptrdiff_t>(args_.reverse ? axis_length_ - summed_count - chunk_length : summed_count);
      std::byte packed[8][packed_row_length * sizeof(float)];
      const void* in_rows[8];
      void* out_rows[8];
      for (size_t k = 0; k < 8; ++k) {
        const auto row = static_cast<ptrdiff_t>(k < row_count ? k : 0);
        const std::byte* in_row = in_ + to_bytes(in_offset + row * group_stride(0) + first_element * element_stride(0));
        out_rows[k] = out_ + to_bytes(out_offset + row * group_stride(1) + first_element * element_stride(1));
        in_rows[k] = in_row;
        if (!is_strided) continue;
        copy_segments(element_size_, chunk_length, in_row, to_bytes(element_stride(0)), packed[k], to_bytes(1));
        in_rows[k] = out_rows[k] = packed[k];
      }
      kernels_.sum_eight_rows(sums, out_rows, in_rows, chunk_length, args_.exclusive, args_.reverse);
      for (size_t k = 0; is_strided && k < row_count; ++k)
        copy_segments(element_size_, chunk_length, packed[k], to_bytes(1),
                      out_ + to_bytes(out_offset + static_cast<ptrdiff_t>(k) * group_stride(1) +
                                      first_element * element_stride(1)),
                      to_bytes(element_stride(1)));
    }
  }

  const running_sum_args& args_;
  size_t axis_length_;
  bool is_precise_;
  const running_sum_kernels& kernels_;
  std::byte* out_;
  const std::byte* in_;
  size_t element_size_;
  axis_plan<2> plan_;
};

}  // namespace

bool compute_running_sum(const running_sum_args& args, const view& output, const view& input) {
  const size_t type_index = type_list<float, half, int32_t>::index_of(input.data_type);
  if (type_index == 3 || output.data_type != input.data_type) return false;
  running_sum_executor(args, output, input, type_index).compute_running_sums();
  return true;
}

}  // namespace velt
