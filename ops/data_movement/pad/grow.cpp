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
#include <optional>

namespace velt {
namespace {

// Returns the dimensions of a tensor, sorted by ascending stride. If borders are added in this order, the largest
// border is copied last and has the longest contiguous runs.
small_vector<size_t, max_rank> axes_by_stride(const view& tensor) {
  small_vector<size_t, max_rank> axes(tensor.rank);
  std::iota(axes.begin(), axes.end(), size_t{0});
  // Equal strides keep the order of their dimensions. (`std::stable_sort` would allocate memory.)
  std::ranges::sort(axes, {}, [&](size_t k) { return std::pair(std::abs(tensor.stride[k]), k); });
  return axes;
}

// Returns the loop nest that copies `in` to `out`, which have equal sizes. `repeat_axis` is a further loop that repeats
// the copy, with its strides in both tensors.
loop_nest<2> plan_repeated_copy(const view& out, const view& in, const copy_axis& repeat_axis = {}) {
  std::array<copy_axis, max_rank + 1> axes;
  for (size_t k = 0; k < out.rank; ++k)
    axes[k] = {.size = out.size[k], .out_stride = out.stride[k], .in_stride = in.stride[k]};
  axes[out.rank] = repeat_axis;
  return plan_copy(std::span(axes).first(out.rank + 1));
}
int copy_and_repeat(const view& out, const view& in, bool single_thread, const copy_axis& repeat_axis = {}) {
  return run_copy(plan_repeated_copy(out, in, repeat_axis), thread_limit(single_thread), out.data, out.data_type,
                  in.data, in.data_type);
}

// --- Borders that mirror or repeat elements --------------------------------------------------------------------------

// A border of a tensor along one dimension. `source` is a view of the elements that the border mirrors or repeats. It
// has the size of the border, and a negative stride or a stride of 0.
struct copied_border { view border, source; };

// Returns the borders of the tensor `inner` along dimension `axis`: the one before its first element, and the one after
// its last element. Each has a view of the elements that it mirrors or repeats (`source`). For example, with a border
// of 2, `pad_reflect` turns a b c into
//
//   c b  a b c  b a
//
// so the source of the first border begins at c, and has a negative stride. A border may be empty.
std::array<copied_border, 2> find_borders(const view& inner, size_t axis, const pad_amount& amount, uint32_t mode) {
  const auto make_border = [&](uint64_t size, ptrdiff_t border_begin, ptrdiff_t source_begin) {
    copied_border result = {.border = inner, .source = inner};
    result.border.size[axis] = size;
    result.source.size[axis] = size;
    advance_data(result.border, border_begin * inner.stride[axis]);
    advance_data(result.source, source_begin * inner.stride[axis]);
    result.source.stride[axis] = mode == pad_replicate ? 0 : -inner.stride[axis];
    return result;
  };
  const auto size = static_cast<ptrdiff_t>(inner.size[axis]);
  const auto size_before = static_cast<ptrdiff_t>(amount.before);
  const ptrdiff_t skipped_elements = mode == pad_reflect ? 1 : 0;  // `pad_reflect` doesn't repeat the outermost element
  const ptrdiff_t source_before = mode == pad_replicate ? 0 : size_before - 1 + skipped_elements;
  const ptrdiff_t source_after = size - 1 - skipped_elements;
  return {make_border(amount.before, -size_before, source_before), make_border(amount.after, size, source_after)};
}

// Copies the input to the output, and then adds the border along one dimension after the other. `written_region` is the
// part of the output that has been written. It grows by the border of a dimension, so that the borders of later
// dimensions also mirror or repeat the previous borders, and fill the corners. `accumulate_border_gradient` processes
// the dimensions in the reverse order.
int pad_with_copied_border(const view& out, const view& in, std::span<const pad_amount> amounts, uint32_t mode,
                           bool single_thread) {
  view written_region = remove_border(out, amounts);
  if (const int status = copy_and_repeat(written_region, in, single_thread)) return status;
  for (const size_t k : axes_by_stride(out)) {
    for (const auto& [border, source] : find_borders(written_region, k, amounts[k], mode)) {
      if (border.size[k] == 0) continue;
      if (const int status = copy_and_repeat(border, source, single_thread)) return status;
    }
    advance_data(written_region, -static_cast<ptrdiff_t>(amounts[k].before) * out.stride[k]);
    written_region.size[k] = out.size[k];
  }
  return 0;
}

// --- Constant borders ------------------------------------------------------------------------------------------------

// Pads by copying the rows of the input to a packed output, and filling the memory between these rows with a constant.
// The rows are the runs of `row_nest`, in the order of the output's memory. The border between two successive rows of
// the innermost loop is a gap:
//
//   border, row, gap, row, gap, row, border
class packed_padder {
 public:
  // `row_nest` is the loop nest over the rows of contiguous input elements, with strides in the output and in the
  // input. `inner_start` is the first output element inside the border, and `value` the constant. A gap is the border
  // between two successive rows of the innermost loop. Short gaps are copied from `gap_`, which is filled here.
  packed_padder(const loop_nest<2>& row_nest, const view& out, std::byte* inner_start, const view& in,
                const void* value)
      : element_size_(element_bytes(out.data_type)),
        out_begin_(static_cast<std::byte*>(out.data)),
        out_end_(element_ptr(out, element_count(out))),
        inner_start_(inner_start),
        in_(static_cast<const std::byte*>(in.data)),
        value_(static_cast<const std::byte*>(value)),
        row_nest_(row_nest),
        row_bytes_(static_cast<ptrdiff_t>(row_nest.run_length * element_size_)),
        // Without loops, there is a single row, and no gap. The strides aren't used then.
        out_stride_(row_nest.rank ? row_nest.stride[0][0] * signed_element_size() : row_bytes_),
        in_stride_(row_nest.stride[1][0] * signed_element_size()),
        gap_bytes_(out_stride_ - row_bytes_),
        has_short_gaps_(gap_bytes_ <= ptrdiff_t{sizeof gap_}) {
    if (has_short_gaps_) fill(gap_, gap_ + gap_bytes_);
  }

  // `copies_rows` is false if the rows of the input have been copied already.
  void run(bool copies_rows, bool single_thread) const {
    const size_t row_length = row_nest_.run_length;
    const work_split split =
        split_copy({.run_count = row_nest_.run_count(), .run_length = row_length, .single_thread = single_thread});
    for_each_chunk_of_runs(
        refine_split(split, row_length), [&](range rows) { pad_rows(rows, copies_rows); }, thread_limit(single_thread));
  }

 private:
  ptrdiff_t signed_element_size() const { return static_cast<ptrdiff_t>(element_size_); }

  // Sets all elements between two addresses to the constant.
  void fill(std::byte* begin, const std::byte* end) const {
    constexpr ptrdiff_t repeated = 0;              // the source stride, so that all elements are copied from `value_`
    const size_t count = static_cast<size_t>(end - begin) / element_size_;
    copy_segments({.bytes = element_size_, .count = count}, {value_, repeated}, {begin, signed_element_size()});
  }

  std::byte* find_row(size_t row) const {
    std::byte* row_begin = inner_start_;
    for_each_run(row_nest_, {row, row + 1}, [&](const auto& run_offsets, size_t) {
      row_begin += run_offsets[0] * signed_element_size();
    });
    return row_begin;
  }

  // Writes a range of rows, and the border from the first of them to the next row after the range. The rows are the
  // runs of contiguous input elements in `row_nest_`, in the order of the output's memory. The first and the last range
  // include the border before and after all rows. Without `copies_rows`, only writes the border. `inner_start_` is the
  // start of the first row in the output, and `written_end` the end of the elements that have been written. `fill_gaps`
  // writes the border between successive rows of the innermost loop.
  void pad_rows(range rows, bool copies_rows) const {
    const bool is_last_range = rows.end == row_nest_.run_count();
    std::byte* written_end = rows.begin == 0 ? out_begin_ : find_row(rows.begin);
    for_each_inner_loop(row_nest_, rows, [&](const auto& loop_offsets, size_t row_count) {
      std::byte* const out = inner_start_ + loop_offsets[0] * signed_element_size();
      fill(written_end, out);
      if (copies_rows)
        copy_segments({.bytes = static_cast<size_t>(row_bytes_), .count = row_count},
                      {in_ + loop_offsets[1] * signed_element_size(), in_stride_}, {out, out_stride_});
      fill_gaps(out + row_bytes_, row_count - 1);
      written_end = out + static_cast<ptrdiff_t>(row_count - 1) * out_stride_ + row_bytes_;
    });
    fill(written_end, is_last_range ? out_end_ : find_row(rows.end));
  }

  // Fills the border between successive rows of the innermost loop.
  void fill_gaps(std::byte* first_gap, size_t gap_count) const {
    if (has_short_gaps_) {
      constexpr ptrdiff_t repeated = 0;
      copy_segments({.bytes = static_cast<size_t>(gap_bytes_), .count = gap_count}, {gap_, repeated},
                    {first_gap, out_stride_});
      return;
    }
    for (size_t i = 0; i < gap_count; ++i) {
      std::byte* const gap = first_gap + static_cast<ptrdiff_t>(i) * out_stride_;
      fill(gap, gap + gap_bytes_);
    }
  }

  const size_t element_size_;
  std::byte* const out_begin_;
  const std::byte* const out_end_;
  std::byte* const inner_start_;
  const std::byte* const in_;
  const std::byte* const value_;
  const loop_nest<2> row_nest_;
  // Sizes in bytes. The strides are the distances between successive rows of the innermost loop.
  const ptrdiff_t row_bytes_, out_stride_, in_stride_, gap_bytes_;
  const bool has_short_gaps_;                      // whether gaps fit into `gap_`
  std::byte gap_[256];                             // the contents of a gap: copies of the constant
};

// Pads with a constant in one of two ways:
//
// - For a packed output with rows of more than 32 bytes, `packed_padder` writes each element once. A row is a run of
//   contiguous input elements.
// - Otherwise, the whole output is filled with the constant, and then the input is copied to its place inside the
//   border.
int pad_with_constant(const view& out, const view& in, std::span<const pad_amount> amounts, const void* value,
                      bool single_thread) {
  const view inner_out = remove_border(out, amounts);
  const loop_nest<2> row_nest = plan_repeated_copy(inner_out, in);
  const auto copy_input = [&] {
    return run_copy(row_nest, thread_limit(single_thread), inner_out.data, out.data_type, in.data, in.data_type);
  };
  const bool is_packed_out = plan_repeated_copy(out, out).rank == 0;
  const size_t row_bytes = row_nest.run_length * element_bytes(out.data_type);
  constexpr size_t max_short_row_bytes = 32;
  if (is_packed_out && out.data_type == in.data_type && row_bytes > max_short_row_bytes) {
    // Long rows are copied separately, on several threads and possibly with non-temporal stores.
    constexpr size_t min_long_row_bytes = size_t{1} << 16;
    const bool has_long_rows = row_bytes >= min_long_row_bytes;
    if (has_long_rows) copy_input();               // can't fail, since both types are equal and have whole bytes
    const packed_padder padder(row_nest, out, static_cast<std::byte*>(inner_out.data), in, value);
    const bool copies_rows = !has_long_rows;
    padder.run(copies_rows, single_thread);
    return 0;
  }
  view repeated_value = out;
  std::ranges::fill(repeated_value.stride, 0);
  repeated_value.data = const_cast<void*>(value);
  if (const int status = copy_and_repeat(out, repeated_value, single_thread)) return status;
  return copy_input();
}

// --- Chunks for threads ----------------------------------------------------------------------------------------------

int pad_unchecked(const view& out, const view& in, std::span<const pad_amount> amounts, uint32_t mode,
                  const void* value, bool single_thread);

struct axis_split { size_t axis, chunk_count; };

// Chooses a dimension along which a large output is padded in chunks of about 512 KB. A chunk stays in the cache until
// its border has been copied, too. This is the outermost dimension with more than one element. `amounts` has the border
// of each dimension. Returns nullopt if the output is small, or if the chosen dimension or one outside of it has a
// border.
std::optional<axis_split> choose_split(const view& out, std::span<const pad_amount> amounts) {
  constexpr size_t max_cached_bytes = size_t{1} << 19;
  const size_t out_bytes = element_count(out) * element_bytes(out.data_type);
  if (out_bytes <= max_cached_bytes) return std::nullopt;
  const auto axis_order = axes_by_stride(out);
  for (size_t i = axis_order.size(); i-- > 0;) {
    const size_t axis = axis_order[i];
    if (amounts[axis] != pad_amount{}) return std::nullopt;
    const size_t chunk_count = std::min(out.size[axis], out_bytes / max_cached_bytes + 1);
    if (chunk_count > 1) return axis_split{.axis = axis, .chunk_count = chunk_count};
  }
  return std::nullopt;
}

// Pads parts of the output on several threads. `split` tells how to divide it: along a dimension without border, in
// which input and output have the same size.
int pad_in_chunks(const axis_split& split, const view& out, const view& in, std::span<const pad_amount> amounts,
                  uint32_t mode, const void* value, bool single_thread) {
  // If there are at least this many chunks, each chunk is processed on a single thread.
  constexpr size_t min_parallel_chunks = 8;
  const bool single_thread_per_chunk = single_thread || split.chunk_count >= min_parallel_chunks;
  const size_t max_threads = thread_limit(single_thread);
  std::atomic<int> status = 0;
  parallel_apply(split.chunk_count, max_threads, [&](size_t chunk_index, size_t) {
    const range chunk = even_chunk(out.size[split.axis], chunk_index, split.chunk_count);
    view chunk_out = out, chunk_in = in;
    for (view* tensor : {&chunk_out, &chunk_in}) {
      tensor->size[split.axis] = chunk.size();
      // An input without elements may have no data.
      if (tensor->data) advance_data(*tensor, static_cast<ptrdiff_t>(chunk.begin) * tensor->stride[split.axis]);
    }
    const int chunk_status = pad_unchecked(chunk_out, chunk_in, amounts, mode, value, single_thread_per_chunk);
    if (chunk_status != 0) status = chunk_status;
  });
  return status;
}

// Pads a tensor without checking its sizes.
int pad_unchecked(const view& out, const view& in, std::span<const pad_amount> amounts, uint32_t mode,
                  const void* value, bool single_thread) {
  if (const auto split = choose_split(out, amounts))
    return pad_in_chunks(*split, out, in, amounts, mode, value, single_thread);
  if (mode == pad_constant) return pad_with_constant(out, in, amounts, value, single_thread);
  return pad_with_copied_border(out, in, amounts, mode, single_thread);
}

bool has_valid_padded_sizes(const view& out, const view& in, std::span<const pad_amount> amounts, uint32_t mode) {
  if (out.rank != in.rank || out.rank != amounts.size()) return false;
  for (size_t k = 0; k < out.rank; ++k) {
    const auto border_size = checked_add(amounts[k].before, amounts[k].after);
    const auto padded_size = checked_add(border_size, uint64_t{in.size[k]});
    if (padded_size != out.size[k] || !can_pad(mode, in.size[k], amounts[k])) return false;
  }
  return true;
}

}  // namespace

view remove_border(const view& tensor, std::span<const pad_amount> amounts) {
  view inner = tensor;
  for (size_t k = 0; k < tensor.rank; ++k) {
    inner.size[k] -= amounts[k].before + amounts[k].after;
    advance_data(inner, static_cast<ptrdiff_t>(amounts[k].before) * tensor.stride[k]);
  }
  return inner;
}

int pad_tensor(const view& out, const view& in, std::span<const pad_amount> amounts, uint32_t mode,
               const void* value, bool single_thread) {
  if (!has_valid_padded_sizes(out, in, amounts, mode)) return -1;
  if (element_count(out) == 0) return 0;
  return pad_unchecked(out, in, amounts, mode, value, single_thread);
}

// Adds the gradient of each border element to that of the element it was copied from. Padding copied the borders of one
// dimension after the other, and later borders contain elements of previous ones. So this function goes through the
// dimensions in reverse order. `inner` is the part of the tensor inside the borders that have been processed.
int accumulate_border_gradient(const view& gradient, std::span<const pad_amount> amounts, uint32_t mode) {
  copy_options options;
  options.accumulate = true;
  const element_conversion accumulating_conversion(gradient.data_type, gradient.data_type, options);
  if (!accumulating_conversion) return -1;
  // Processes the dimensions in the reverse order of `pad_with_copied_border`.
  view inner = gradient;
  const auto axis_order = axes_by_stride(gradient);
  for (size_t i = axis_order.size(); i-- > 0;) {
    const size_t k = axis_order[i];
    inner.size[k] -= amounts[k].before + amounts[k].after;
    advance_data(inner, static_cast<ptrdiff_t>(amounts[k].before) * gradient.stride[k]);
    for (auto& [border, source] : find_borders(inner, k, amounts[k], mode)) {
      if (border.size[k] == 0) continue;
      const bool is_mirrored = source.stride[k] < 0;
      if (is_mirrored) {
        // Reverses both views, so that gradients are always added in ascending order of their positions. The order
        // affects how sums are rounded.
        advance_data(border, reverse_view_axes(border, 1u << k));
        advance_data(source, reverse_view_axes(source, 1u << k));
      }
      // When the tensor was padded, `border` was a copy of `source`. So its gradient is added to that of `source`.
      constexpr size_t threads = 1;
      run_copy(plan_repeated_copy(source, border), threads, source.data, border.data, accumulating_conversion);
    }
  }
  return 0;
}

// Repeats the input along one dimension after the other. The first repetition reads the input. All others copy the part
// of the output that has been written, which grows with each dimension.
int tile_tensor(const view& out, const view& in, std::span<const int64_t> reps, bool single_thread) {
  if (out.rank != in.rank || out.rank != reps.size()) return -1;
  for (size_t k = 0; k < out.rank; ++k)
    if (reps[k] < 0 || checked_mul(in.size[k], static_cast<size_t>(reps[k])) != out.size[k]) return -1;
  if (element_count(out) == 0) return 0;

  // The part of the output that has been written: all repetitions of the input along one dimension after the other.
  view written_region = out;
  std::copy_n(in.size, out.rank, written_region.size);
  bool is_first_repetition = true;
  for (const size_t k : axes_by_stride(out)) {
    if (reps[k] == 1) continue;
    const auto copy_count = static_cast<size_t>(reps[k]);
    const ptrdiff_t copy_stride = static_cast<ptrdiff_t>(in.size[k]) * out.stride[k];
    int status = 0;
    if (is_first_repetition) {
      status = copy_and_repeat(written_region, in, single_thread, {.size = copy_count, .out_stride = copy_stride});
    } else {
      view next_copy = written_region;
      advance_data(next_copy, copy_stride);
      status = copy_and_repeat(next_copy, written_region, single_thread,
                               {.size = copy_count - 1, .out_stride = copy_stride});
    }
    if (status != 0) return -1;
    written_region.size[k] = out.size[k];
    is_first_repetition = false;
  }
  return is_first_repetition ? copy_and_repeat(out, in, single_thread) : 0;
}

}  // namespace velt
