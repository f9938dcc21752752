#include "ops/data_movement/pad/grow.h"

#include "foundation/element.h"
#include "foundation/small_vector.h"
#include "foundation/work_split.h"
#include "kernels/data_movement/segment_copy.h"
#include "ops/data_movement/arrange.h"
#include "platform/parallel.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdlib>
#include <numeric>
#include <utility>

namespace velt {
namespace {

// Returns the dimensions of a tensor, sorted by ascending stride. If borders are added in this order, the largest
// border is copied last and has the longest contiguous runs.
small_vector<size_t, max_rank> axes_by_stride(const view& tensor) {
  small_vector<size_t, max_rank> axes(tensor.rank);
  std::iota(axes.begin(), axes.end(), size_t{0});
  std::ranges::stable_sort(axes, {}, [&](size_t k) { return std::abs(tensor.stride[k]); });
  return axes;
}

// Returns the loop nest that copies `in` to `out`, which have equal sizes. `repeat_axis` is a further loop that repeats
// the copy, with its strides in both tensors.
loop_nest<2> plan_repeated_copy(const view& out, const view& in, const copy_axis& repeat_axis = {}) {
  std::array<copy_axis, max_rank + 1> axes;
  for (size_t k = 0; k < out.rank; ++k) axes[k] = {out.size[k], out.stride[k], in.stride[k]};
  axes[out.rank] = repeat_axis;
  return plan_copy(std::span(axes).first(out.rank + 1));
}
int copy_and_repeat(const view& out, const view& in, bool single_thread, const copy_axis& repeat_axis = {}) {
  return run_copy(plan_repeated_copy(out, in, repeat_axis), single_thread, out.data, out.data_type, in.data,
                  in.data_type);
}

// Calls process_border(border, source) for both borders of the tensor `inner` along dimension `axis`: the one before
// its first element, and the one after its last element. `source` is a view of the elements of `inner` that the border
// mirrors or repeats. Returns 0, or the first result of `process_border` that isn't 0.
template <class F>
int for_each_border(const view& inner, size_t axis, const pad_amount& amount, uint32_t mode, F&& process_border) {
  const ptrdiff_t stride = inner.stride[axis], size = static_cast<ptrdiff_t>(inner.size[axis]),
                  size_before = static_cast<ptrdiff_t>(amount.before);
  const auto process_border_at = [&](ptrdiff_t border_offset, uint64_t count, ptrdiff_t source_offset) {
    view border = inner, source = inner;
    border.size[axis] = source.size[axis] = count;
    advance_data(border, border_offset * stride);
    advance_data(source, source_offset * stride);
    source.stride[axis] = mode == pad_replicate ? 0 : -stride;
    return count == 0 ? 0 : process_border(border, source);
  };
  const ptrdiff_t skipped_edge_elements = mode == pad_reflect;  // `pad_reflect` doesn't repeat the outermost element
  const int status = process_border_at(-size_before, amount.before,
                                       mode == pad_replicate ? 0 : size_before - 1 + skipped_edge_elements);
  return status ? status : process_border_at(size, amount.after, size - 1 - skipped_edge_elements);
}

bool has_valid_padded_sizes(const view& out, const view& in, std::span<const pad_amount> amounts, uint32_t mode) {
  if (out.rank != in.rank || out.rank != amounts.size()) return false;
  for (size_t k = 0; k < out.rank; ++k) {
    const auto border = checked_add(amounts[k].before, amounts[k].after);
    const auto size = checked_add(border, uint64_t{in.size[k]});
    if (size != out.size[k] || !can_pad(mode, in.size[k], amounts[k])) return false;
  }
  return true;
}

// Returns a view of the elements of a padded tensor that are inside its border.
view remove_border_from_view(view tensor, std::span<const pad_amount> amounts) {
  for (size_t k = 0; k < tensor.rank; ++k) {
    tensor.size[k] -= amounts[k].before + amounts[k].after;
    advance_data(tensor, static_cast<ptrdiff_t>(amounts[k].before) * tensor.stride[k]);
  }
  return tensor;
}

// Pads by copying the rows of `in` to the packed tensor `out`, and filling the memory between these rows with `value`.
// `inner_start` is the first element inside the border. `row_nest` iterates over the rows in the order of the output's
// memory.
void copy_rows_and_fill_border(loop_nest<2> row_nest, const view& out, std::byte* inner_start, const view& in,
                               const void* value, bool single_thread) {
  const size_t element_size = element_bytes(out.data_type), row_length = row_nest.run_length,
               row_count = row_nest.run_count();
  const auto element_stride = static_cast<ptrdiff_t>(element_size);
  // Copies long rows separately, on several threads and possibly with non-temporal stores.
  const bool has_long_rows = row_length * element_size >= size_t{1} << 16;
  if (has_long_rows) run_copy(row_nest, single_thread, inner_start, out.data_type, in.data, in.data_type);
  row_nest.run_length *= element_size;                  // from here on, lengths and strides are in bytes
  for (auto& strides : row_nest.stride)
    for (ptrdiff_t& stride : strides) stride *= element_stride;
  const auto fill_range_with_value = [&](std::byte* begin, const std::byte* end) {
    const size_t count = static_cast<size_t>(end - begin) / element_size;
    copy_segments(element_size, count, static_cast<const std::byte*>(value), 0, begin, element_stride);
  };
  const auto find_row_begin = [&](size_t row) {
    std::byte* begin = inner_start;
    for_each_run(row_nest, {row, row + 1}, [&](const auto& run_offsets, size_t) { begin += run_offsets[0]; });
    return begin;
  };
  const auto row_bytes = static_cast<ptrdiff_t>(row_nest.run_length);
  const ptrdiff_t out_stride = row_nest.rank ? row_nest.stride[0][0] : row_bytes,
                  in_stride = row_nest.rank ? row_nest.stride[1][0] : 0;
  std::byte border_between_rows[256];            // the border elements between two rows, all equal to `value`
  const bool has_short_border_between_rows = out_stride - row_bytes <= ptrdiff_t{sizeof border_between_rows};
  if (has_short_border_between_rows)
    fill_range_with_value(border_between_rows, border_between_rows + (out_stride - row_bytes));

  work_split split = refine_split(split_copy(row_count, row_length, single_thread), row_length);
  split.run_chunk_length = row_length;
  for_each_chunk(split, row_length, size_t{single_thread}, [&](range chunk, size_t, size_t) {
    std::byte* written_end = chunk.begin == 0 ? static_cast<std::byte*>(out.data) : find_row_begin(chunk.begin);
    for_each_inner_loop(row_nest, chunk, [&](const auto& loop_offsets, size_t count) {
      std::byte* const begin = inner_start + loop_offsets[0];
      fill_range_with_value(written_end, begin);
      if (!has_long_rows)
        copy_segments(row_nest.run_length, count, static_cast<const std::byte*>(in.data) + loop_offsets[1], in_stride,
                      begin, out_stride);
      written_end = begin + static_cast<ptrdiff_t>(count - 1) * out_stride + row_bytes;
      if (has_short_border_between_rows)
        copy_segments(static_cast<size_t>(out_stride - row_bytes), count - 1, border_between_rows, 0, begin + row_bytes,
                      out_stride);
      else
        for (std::byte* row_end = begin + row_bytes; row_end < written_end; row_end += out_stride)
          fill_range_with_value(row_end, row_end + (out_stride - row_bytes));
    });
    fill_range_with_value(written_end,
                          chunk.end == row_count ? element_ptr(out, element_count(out)) : find_row_begin(chunk.end));
  });
}

int pad_with_constant(const view& out, const view& in, std::span<const pad_amount> amounts, const void* value,
                      bool single_thread) {
  const view inner_out = remove_border_from_view(out, amounts);
  const loop_nest<2> row_nest = plan_repeated_copy(inner_out, in);
  const bool is_packed = plan_repeated_copy(out, out).rank == 0;
  constexpr size_t max_short_row = 32;           // in bytes
  if (is_packed && out.data_type == in.data_type &&
      row_nest.run_length * element_bytes(out.data_type) > max_short_row) {
    copy_rows_and_fill_border(row_nest, out, static_cast<std::byte*>(inner_out.data), in, value, single_thread);
    return 0;
  }
  view constant_view = out;
  std::ranges::fill(constant_view.stride, 0), constant_view.data = const_cast<void*>(value);
  const int status = copy_and_repeat(out, constant_view, single_thread);
  return status ? status : run_copy(row_nest, single_thread, inner_out.data, out.data_type, in.data, in.data_type);
}

// Pads a tensor without checking its sizes.
int pad_unchecked(const view& out, const view& in, std::span<const pad_amount> amounts, uint32_t mode,
                  const void* value, bool single_thread) {
  // Splits the outermost dimensions that have no border into chunks of about 512 KB, which several threads process. A
  // chunk stays in the cache until its border has been copied, too.
  constexpr size_t max_cached_bytes = size_t{1} << 19;
  const size_t out_bytes = element_count(out) * element_bytes(out.data_type);
  const auto axis_order = axes_by_stride(out);
  for (size_t i = axis_order.size();
       i-- > 0 && out_bytes > max_cached_bytes && amounts[axis_order[i]] == pad_amount{};) {
    const size_t split_axis = axis_order[i], split_size = out.size[split_axis],
                 chunk_count = std::min(split_size, out_bytes / max_cached_bytes + 1);
    if (chunk_count < 2) continue;
    // If there are at least this many chunks, each chunk is processed on a single thread.
    constexpr size_t min_parallel_chunks = 8;
    std::atomic<int> status = 0;
    parallel_apply(chunk_count, size_t{single_thread}, [&](size_t chunk_index, size_t) {
      const range chunk = even_chunk(split_size, chunk_index, chunk_count);
      view chunk_out = out, chunk_in = in;
      chunk_out.size[split_axis] = chunk_in.size[split_axis] = chunk.end - chunk.begin;
      advance_data(chunk_out, static_cast<ptrdiff_t>(chunk.begin) * out.stride[split_axis]);
      if (in.data) advance_data(chunk_in, static_cast<ptrdiff_t>(chunk.begin) * in.stride[split_axis]);
      if (const int chunk_status = pad_unchecked(chunk_out, chunk_in, amounts, mode, value,
                                                 single_thread || chunk_count >= min_parallel_chunks))
        status = chunk_status;
    });
    return status;
  }
  if (mode == pad_constant) return pad_with_constant(out, in, amounts, value, single_thread);

  // The part of the output that has been written. At first, this is the copy of the input. Then the border is added
  // along one dimension after the other.
  view written_region = remove_border_from_view(out, amounts);
  if (const int status = copy_and_repeat(written_region, in, single_thread)) return status;
  for (const size_t k : axis_order) {
    const int status = for_each_border(
        written_region, k, amounts[k], mode,
        [&](const view& border, const view& source) { return copy_and_repeat(border, source, single_thread); });
    if (status != 0) return status;
    advance_data(written_region, -static_cast<ptrdiff_t>(amounts[k].before) * out.stride[k]);
    written_region.size[k] = out.size[k];
  }
  return 0;
}

}  // namespace

int pad_tensor(const view& out, const view& in, std::span<const pad_amount> amounts, uint32_t mode,
               const void* value, bool single_thread) {
  if (!has_valid_padded_sizes(out, in, amounts, mode)) return -1;
  return element_count(out) == 0 ? 0 : pad_unchecked(out, in, amounts, mode, value, single_thread);
}

int accumulate_border_gradient(const view& gradient, std::span<const pad_amount> amounts, uint32_t mode) {
  copy_options options;
  options.accumulate = true;
  const element_conversion accumulating_conversion(gradient.data_type, gradient.data_type, options);
  if (!accumulating_conversion) return -1;
  view inner = gradient;
  const auto axis_order = axes_by_stride(gradient);
  for (size_t i = axis_order.size(); i-- > 0;) {
    const size_t k = axis_order[i];
    inner.size[k] -= amounts[k].before + amounts[k].after;
    advance_data(inner, static_cast<ptrdiff_t>(amounts[k].before) * gradient.stride[k]);
    for_each_border(inner, k, amounts[k], mode, [&](view& border, view& source) {
      // A negative stride means that the border mirrors the source. Both views are reversed then, so that gradients are
      // added in ascending order of their positions.
      if (source.stride[k] < 0)
        for (view* tensor : {&border, &source}) advance_data(*tensor, reverse_view_axes(*tensor, 1u << k));
      run_copy(plan_repeated_copy(source, border), 1, source.data, border.data, accumulating_conversion);
      return 0;
    });
  }
  return 0;
}

int tile_tensor(const view& out, const view& in, std::span<const int64_t> reps, bool single_thread) {
  if (out.rank != in.rank || out.rank != reps.size()) return -1;
  for (size_t k = 0; k < out.rank; ++k)
    if (reps[k] < 0 || checked_mul(in.size[k], static_cast<size_t>(reps[k])) != out.size[k]) return -1;

  if (element_count(out) == 0) return 0;

  // The part of the output that has been written: at first a single copy of the input, then all its repetitions along
  // one dimension after the other.
  view written_region = out;
  std::copy_n(in.size, out.rank, written_region.size);
  bool is_first_copy_written = false;
  const auto write_copies = [&](size_t first_copy_index, size_t count, ptrdiff_t copy_stride) {
    view copies = written_region;
    advance_data(copies, static_cast<ptrdiff_t>(first_copy_index) * copy_stride);
    return copy_and_repeat(copies, std::exchange(is_first_copy_written, true) ? written_region : in, single_thread,
                           {count, copy_stride, 0});
  };
  for (const size_t k : axes_by_stride(out)) {
    if (reps[k] == 1) continue;
    const size_t existing_copy_count = is_first_copy_written;
    if (write_copies(existing_copy_count, static_cast<size_t>(reps[k]) - existing_copy_count,
                     static_cast<ptrdiff_t>(in.size[k]) * out.stride[k]) != 0)
      return -1;
    written_region.size[k] = out.size[k];
  }
  return is_first_copy_written ? 0 : write_copies(0, 1, 0);
}

}  // namespace velt
