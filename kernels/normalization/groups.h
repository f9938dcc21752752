// Iterates over the groups of a normalization in chunks, and sums the elements of each group. There are two memory
// layouts:
// - The elements of a group are contiguous runs. Each group is summed separately.
// - The first elements of all groups are contiguous, then the second elements, and so on. The groups are then called
//   columns, and are summed together: each row of elements is added to a row of sums.
#pragma once

#include "foundation/axis_plan.h"
#include "foundation/precise_sums.h"
#include "foundation/work_split.h"
#include "kernels/normalization/kernel_tables.h"

#include <algorithm>

namespace velt {

struct norm_group_options {
  // With at least four columns, adds row i to partial sum i % 4. Exception: the last of five columns is summed in
  // order.
  bool four_partial_sums = false;
  // Whether groups may be summed together as columns. Otherwise, each group is summed separately, whatever the memory
  // layout is.
  bool allow_columns = true;
};

// The groups of a normalization, with loop nests over N operands. Sums are computed from the elements of operand 0.
template <size_t N> class norm_groups {
 public:
  using offsets = std::array<ptrdiff_t, N>;
  // Maximum number of groups in a chunk. Arrays for the statistics of a chunk must have this length, because kernels
  // may write all of it.
  static constexpr size_t max_groups = max_sums;
  // A chunk of adjacent groups: the offset of its first group in each operand, the number of groups, and the range of
  // the runs of each group. If groups are columns, it is a range of rows instead.
  struct group_chunk { offsets offset; size_t group_count; range runs; };

  norm_groups() = default;
  // Plans the groups of a normalization. Bit k of `group_axes` is set if groups extend along dimension k.
  norm_groups(const std::array<view, N>& operands, uint32_t group_axes, norm_group_options options = {})
      : plan_(plan_axes<N>(operands, group_axes, innermost_axis::last)), group_size_(plan_.reduced_nest.run_count()),
        is_broadcast_(plan_.split_off_reduced_run()), four_partial_sums_(options.four_partial_sums) {
    const bool has_contiguous_elements = plan_.reduced_nest.run_length != 1;
    const bool are_groups_adjacent = plan_.group_nest.rank != 0 && plan_.group_nest.stride[0][0] == 1;
    groups_are_columns_ = options.allow_columns && !has_contiguous_elements && are_groups_adjacent;
    if (groups_are_columns_) is_broadcast_ = plan_.split_off_group_run();
  }

  size_t group_size() const { return group_size_; }      // elements per group; 0 if there is nothing to do
  size_t element_count() const { return group_size_ * plan_.group_nest.run_count() * plan_.group_nest.run_length; }
  const axis_plan<N>& plan() const { return plan_; }     // A run of this plan has contiguous elements of a group or, if
                                                         // groups are columns, one element of each group.

  // Calls process_chunk(group_chunk) for chunks of all groups, on several threads. The elements of a chunk fit into the
  // cache.
  template <class F> void for_each_group_chunk(size_t threads, F&& process_chunk) const {
    if (group_size_ != 0) for_each_chunk_up_to(choose_groups_per_chunk(), threads, process_chunk);
  }
  // Does the same with chunks of any size, for kernels that process the groups one by one.
  template <class F> void for_each_unlimited_group_chunk(size_t threads, F&& process_chunk) const {
    if (group_size_ != 0) for_each_chunk_up_to(~size_t{0}, threads, process_chunk);
  }

  // Computes the sum of each group or, if `means` isn't null, the sum of squared distances from the mean of the group.
  // `Elements` reads operand 0, like the class `input_elements`. Unless groups are columns, sums start with
  // `initial_value`. Always inlined, because the compiler would otherwise warn that `means` is uninitialized.
  template <class Elements>
  [[gnu::always_inline]] void sum_groups(const Elements& input, const group_chunk& chunk, const float* means,
                                         float* sums, float initial_value = 0) const {
    if (groups_are_columns_) sum_groups_together(input, chunk, means, sums);
    else sum_groups_separately(input, chunk, means, sums, initial_value);
  }

  // Calls process_run(offsets, n, group) for each run of n contiguous elements of a group. If groups are columns, which
  // means that their elements are interleaved, a run has one element of each of n groups instead, and `group` is 0.
  template <class F> void visit_runs(const group_chunk& chunk, F&& process_run) const {
    visit_run_batches(chunk, [&](offsets offset, const offsets& stride, size_t n, size_t run_count) {
      for (size_t run_index = 0; run_index < run_count; ++run_index) {
        process_run(std::as_const(offset), n, run_index);
        for (size_t i = 0; i < N; ++i) offset[i] += stride[i];
      }
    });
  }
  // Calls process_runs(offsets, strides, n, run_count) for batches of runs. A batch has one run of n elements from each
  // group. `strides` has the stride of these runs in each operand.
  template <class F> void visit_run_batches(const group_chunk& chunk, F&& process_runs) const {
    offsets strides{};
    if (!groups_are_columns_)
      for (size_t i = 0; i < N; ++i) strides[i] = plan_.group_nest.stride[i][0];
    const size_t run_count = groups_are_columns_ ? 1 : chunk.group_count;
    visit_runs_of_first_group(chunk, [&](const offsets& offset, size_t run_length) {
      const size_t n = groups_are_columns_ ? chunk.group_count : run_length;
      process_runs(offset, std::as_const(strides), n, run_count);
    });
  }
  // Whether `visit_runs_by_group` is faster than `visit_run_batches`. With a single group, it is faster for short runs.
  // With several groups, two more conditions must hold: elements need a conversion, and the runs of a group are closer
  // to each other than to those of the next group, as in a group normalization.
  bool should_visit_by_group(const group_chunk& chunk, bool needs_conversion) const {
    constexpr size_t max_short_run_length = 512;         // in elements
    if (!has_multiple_runs_per_group() || run_length() > max_short_run_length) return false;
    const bool are_runs_of_group_closest = plan_.reduced_nest.stride[0][0] < group_stride(0);
    return chunk.group_count == 1 || (needs_conversion && are_runs_of_group_closest);
  }
  // Calls process_runs(offsets, strides, n, run_count, group) for several runs of the same group at a time. Each run
  // has n elements.
  template <class F> void visit_runs_by_group(const group_chunk& chunk, F&& process_runs) const {
    offsets strides;
    for (size_t i = 0; i < N; ++i) strides[i] = plan_.reduced_nest.stride[i][0];
    for (size_t group = 0; group < chunk.group_count; ++group) {
      const offsets group_offset = advance_groups(chunk.offset, group);
      for_each_inner_loop(plan_.reduced_nest, chunk.runs, [&](offsets offset, size_t run_count) {
        for (size_t i = 0; i < N; ++i) offset[i] += group_offset[i];
        process_runs(std::as_const(offset), std::as_const(strides), run_length(), run_count, group);
      });
    }
  }
  // Returns a loop nest over the rows of a chunk. Groups must be columns.
  loop_nest<N> make_row_nest(const group_chunk& chunk) const {
    loop_nest<N> nest = plan_.reduced_nest;
    nest.run_length = chunk.group_count;
    return nest;
  }
  // Returns the offset of a group of the chunk in each operand.
  offsets group_offsets(const group_chunk& chunk, size_t group) const { return advance_groups(chunk.offset, group); }

  // Whether each group is a single run of contiguous elements.
  bool are_groups_contiguous() const { return !groups_are_columns_ && plan_.reduced_nest.rank == 0; }
  // Returns the stride of the groups in an operand, in elements.
  ptrdiff_t group_stride(size_t operand) const {
    if (!groups_are_columns_) return plan_.group_nest.stride[operand][0];
    return is_broadcast_[operand] ? 0 : 1;
  }

  size_t run_length() const { return plan_.reduced_nest.run_length; }

  // Whether an operand has a single value for all elements of a run.
  bool is_broadcast(size_t operand) const { return is_broadcast_[operand]; }
  const std::array<bool, N>& is_broadcast() const { return is_broadcast_; }
  // Whether the mean and the variance each have a single value for all elements of a run.
  bool has_broadcast_statistics() const { return !groups_are_columns_; }

 private:
  // Whether a group has several runs, and the runs of different groups alternate in memory, such as those of the
  // channels in a batch of images. Reading distant short runs is slow, so many groups are processed together, in the
  // order of memory.
  bool has_multiple_runs_per_group() const { return !groups_are_columns_ && plan_.reduced_nest.rank != 0; }

  // Returns the maximum number of groups in a chunk, so that the elements of the chunk stay in the cache. If groups
  // have several runs, only one run of each group has to stay there, because adjacent runs of many groups are read
  // together.
  size_t choose_groups_per_chunk() const {
    constexpr size_t max_interleaved_elements = 0x10000, max_separate_elements = 4096;
    if (has_multiple_runs_per_group())
      return std::clamp<size_t>(max_interleaved_elements / plan_.reduced_nest.run_length, 1, max_groups);
    if (!groups_are_columns_) return std::clamp<size_t>(max_separate_elements / group_size_, 1, 256);
    const size_t columns = max_interleaved_elements / group_size_;
    return std::clamp<size_t>(columns / 64 * 64, 256, max_groups);
  }

  // Calls process_chunk(group_chunk) for chunks of up to `max_groups_per_chunk` groups, on several threads. Groups must
  // not be empty. There are two memory layouts:
  // - If groups are columns, their first elements are adjacent, then their second elements, and so on. A run of the
  //   loop nest over the groups has many adjacent groups, and a chunk is a part of a run.
  // - Otherwise, each iteration of this loop nest is a single group, and a chunk has the groups of several iterations.
  template <class F> void for_each_chunk_up_to(size_t max_groups_per_chunk, size_t threads, F& process_chunk) const {
    const loop_nest<N>& groups = plan_.group_nest;
    if (groups.run_count() == 0) return;
    work_split split = split_groups({.run_count = groups.run_count(),
                                     .run_length = groups.run_length,
                                     .group_size = group_size_,
                                     .single_thread = threads == 1});
    if (has_multiple_runs_per_group()) {
      // The first runs of all groups in a chunk are adjacent in memory, then the second runs, and so on. They need this
      // many elements together, or short ranges of memory would be read.
      constexpr size_t min_adjacent_elements = 0x400;
      split.runs_per_chunk = std::max(split.runs_per_chunk, min_adjacent_elements / plan_.reduced_nest.run_length);
    }
    for_each_chunk(split, groups.run_length, threads, [&](range runs, size_t column, size_t count) {
      // If groups are columns, this chunk has `count` groups of each run, beginning with group `column`.
      if (groups_are_columns_)
        for_each_run(groups, runs, [&](const offsets& row_offset, size_t) {
          split_into_chunks(advance_groups(row_offset, column), count, max_groups_per_chunk, process_chunk);
        });
      else
        for_each_inner_loop(groups, runs, [&](const offsets& group_offset, size_t group_count) {
          split_into_chunks(group_offset, group_count, max_groups_per_chunk, process_chunk);
        });
    });
  }
  // Calls process_chunk(group_chunk) for chunks of `group_count` adjacent groups, the first of which is at `offset`.
  template <class F>
  void split_into_chunks(const offsets& offset, size_t group_count, size_t max_groups_per_chunk,
                         F& process_chunk) const {
    for (size_t first_group = 0; first_group < group_count; first_group += max_groups_per_chunk)
      process_chunk(group_chunk{.offset = advance_groups(offset, first_group),
                                .group_count = std::min(max_groups_per_chunk, group_count - first_group),
                                .runs = all_runs(plan_.reduced_nest)});
  }

  // Calls process_run(offsets, n) for each run of the chunk's first group, in order.
  template <class F> void visit_runs_of_first_group(const group_chunk& chunk, F&& process_run) const {
    // avoids the overhead of the general loop, which would be noticeable for short rows
    if (plan_.reduced_nest.rank == 0) return process_run(chunk.offset, plan_.reduced_nest.run_length);
    velt::for_each_run(plan_.reduced_nest, chunk.runs, [&](offsets offset, size_t n) {
      for (size_t i = 0; i < N; ++i) offset[i] += chunk.offset[i];
      process_run(std::as_const(offset), n);
    });
  }
  // Returns the offsets of the group that follows `count` groups later.
  offsets advance_groups(offsets offset, size_t count) const {
    for (size_t i = 0; i < N; ++i) offset[i] += static_cast<ptrdiff_t>(count) * group_stride(i);
    return offset;
  }

  // Computes the sum of each group in a chunk or, if `means` isn't null, the sum of squared distances from the group's
  // mean. Each group consists of one or several runs of contiguous elements. If there are more than `max_fp32_terms`
  // runs, adds up partial sums in double precision.
  template <class Elements>
  [[gnu::always_inline]] void sum_groups_separately(const Elements& input, const group_chunk& chunk,
                                                    const float* means, float* sums, float initial_value) const {
    std::fill_n(sums, chunk.group_count, initial_value);
    // Adds the runs with these indices, in every group.
    const auto add_runs = [&](range runs) {
      const group_chunk subchunk = {.offset = chunk.offset, .group_count = chunk.group_count, .runs = runs};
      visit_run_batches(subchunk, [&](const offsets& offset, const offsets& stride, size_t n, size_t run_count) {
        input.sum_rows(sums, offset[0], n, run_count, stride[0], means);
      });
    };
    if (chunk.runs.end <= max_fp32_terms) return add_runs(chunk.runs);
    constexpr size_t runs_per_partial_sum = 1024;
    double totals[max_groups];
    precise_sums(sums, chunk.group_count, totals).sum_in_parts(chunk.runs, runs_per_partial_sum, add_runs);
  }

  // Sums groups that are columns.
  template <class Elements>
  [[gnu::always_inline]] void sum_groups_together(const Elements& input, const group_chunk& chunk, const float* means,
                                                  float* sums) const {
    // Kernels update blocks of 8 sums, so the unused sums of the last block must be cleared, too.
    std::fill_n(sums + chunk.group_count, std::min<size_t>(8, max_groups - chunk.group_count), 0.0f);
    const size_t first_row = chunk.runs.begin;
    accumulate_sums(sums, chunk.group_count, chunk.runs.end - first_row, [&](range rows) {
      add_rows(input, chunk, means, sums, {first_row + rows.begin, first_row + rows.end});
    });
  }

  // Returns how many of the chunk's columns are summed in four partial sums. The other columns are summed in order.
  size_t count_interleaved_columns(const group_chunk& chunk) const {
    const size_t column_count = plan_.group_nest.run_length;
    if (!four_partial_sums_ || column_count < 4) return 0;
    // Five columns are always in one chunk, because `split_groups` and `choose_groups_per_chunk` only split more than
    // 256 columns.
    return column_count == 5 ? 4 : chunk.group_count;
  }

  // Adds the rows in `row_range` to `sums`. Groups are columns here, so a row consists of one element of each group,
  // and is contiguous. If `means` isn't null, adds squared distances from the means instead. The order is that of
  // `norm_group_options::four_partial_sums`:
  // - In the first `interleaved_columns` columns, row i is added to partial sum i % 4, up to the last multiple of 4
  //   rows. i starts at 0 in each innermost loop over `row_range`.
  // - The remaining rows, and all rows of the other columns, are added one by one.
  template <class Elements>
  void add_rows(const Elements& input, const group_chunk& chunk, const float* means, float* sums,
                range row_range) const {
    const size_t interleaved_columns = count_interleaved_columns(chunk);
    const size_t ordered_columns = chunk.group_count - interleaved_columns;
    const ptrdiff_t stride = plan_.reduced_nest.rank ? plan_.reduced_nest.stride[0][0] : 0;
    for_each_inner_loop(plan_.reduced_nest, row_range, [&](const offsets& row_offset, size_t rows) {
      ptrdiff_t offset = chunk.offset[0] + row_offset[0];
      if (interleaved_columns != 0 && rows >= 4) {
        const size_t interleaved_rows = rows / 4 * 4;
        add_rows_to_four_sums(input, offset, interleaved_columns, interleaved_rows, stride, means, sums);
        if (ordered_columns != 0)
          input.sum_columns(sums + interleaved_columns, offset + static_cast<ptrdiff_t>(interleaved_columns),
                            ordered_columns, interleaved_rows, stride, means ? means + interleaved_columns : nullptr);
        offset += static_cast<ptrdiff_t>(interleaved_rows) * stride;
        rows -= interleaved_rows;
      }
      if (rows != 0) input.sum_columns(sums, offset, chunk.group_count, rows, stride, means);
    });
  }

  // Adds row i of each column to partial sum i % 4, and then the partial sums to `sums`. The number of rows must be a
  // multiple of 4.
  template <class Elements>
  static void add_rows_to_four_sums(const Elements& input, ptrdiff_t offset, size_t columns, size_t rows,
                                    ptrdiff_t stride, const float* means, float* sums) {
    const size_t padded_columns = (columns + 7) / 8 * 8;         // kernels update blocks of 8 sums
    alignas(64) float partial_sums[4][max_groups];
    for (ptrdiff_t k = 0; k < 4; ++k) {
      std::fill_n(partial_sums[k], padded_columns, 0.0f);
      input.sum_columns(partial_sums[k], offset + k * stride, columns, rows / 4, 4 * stride, means);
    }
    for (size_t c = 0; c < columns; ++c)
      sums[c] += (partial_sums[0][c] + partial_sums[1][c]) + (partial_sums[2][c] + partial_sums[3][c]);
  }

  axis_plan<N> plan_;
  size_t group_size_ = 0;
  std::array<bool, N> is_broadcast_{};
  bool groups_are_columns_ = false, four_partial_sums_ = false;
};

}  // namespace velt
