#include "ops/data_movement/copy_plan.h"

#include "foundation/checked.h"
#include "foundation/work_split.h"
#include "kernels/data_movement/segment_copy.h"
#include "kernels/data_movement/streaming.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <optional>

namespace velt {
namespace {

std::byte* element_address(void* data, ptrdiff_t index, size_t element_size) {
  return static_cast<std::byte*>(data) + index * static_cast<ptrdiff_t>(element_size);
}
const std::byte* element_address(const void* data, ptrdiff_t index, size_t element_size) {
  return static_cast<const std::byte*>(data) + index * static_cast<ptrdiff_t>(element_size);
}

// Returns how many successive runs of contiguous elements are added to the same output elements, because their output
// stride is 0. These runs must stay in one chunk. Otherwise, several threads would write to the same elements.
size_t count_runs_per_output(const loop_nest<2>& nest) {
  size_t run_count = 1;
  for (size_t k = 0; k < nest.rank && nest.stride[0][k] == 0; ++k) run_count *= nest.size[k];
  return run_count;
}

void round_up_to_multiple(size_t& chunk_size, size_t multiple) {
  chunk_size = (chunk_size + multiple - 1) / multiple * multiple;
}

// --- Transposes: input and output are contiguous along different axes -----------------------------------------------

struct transpose_nest {
  loop_nest<2> batch_nest;
  // Sizes of the output matrix. Its rows are contiguous in the output, and its columns are contiguous in the input.
  size_t rows, columns;
  size_t in_column_stride, out_row_stride;
};

std::optional<transpose_nest> match_transpose(const loop_nest<2>& nest, const element_conversion& conversion) {
  if (nest.run_length != 1) return std::nullopt;
  const auto find_contiguous_axis = [&](size_t operand) {
    size_t k = 0;
    while (k < nest.rank && nest.stride[operand][k] != 1) ++k;
    return k;
  };
  const size_t row_axis = find_contiguous_axis(1), column_axis = find_contiguous_axis(0);
  if (row_axis == nest.rank || column_axis == nest.rank || row_axis == column_axis) return std::nullopt;
  // A transpose is faster than other copies if contiguous rows of both input and output have at least 16 bytes. It is
  // also faster for images with up to four channels, if the channels of a pixel are contiguous.
  const size_t element_size = conversion.source_size(), rows = nest.size[row_axis], columns = nest.size[column_axis];
  const size_t longer_side = std::max(rows, columns), min_pixels = 8;
  const auto is_pixel_matrix = [&](size_t channels, ptrdiff_t pixel_stride) {
    return std::max(element_size, conversion.destination_size()) <= 4 && !conversion.accumulates() && channels <= 4 &&
           pixel_stride == static_cast<ptrdiff_t>(channels) && longer_side >= min_pixels;
  };
  if (longer_side * element_size < 16) return std::nullopt;
  if (std::min(rows, columns) * element_size < 16 && !is_pixel_matrix(rows, nest.stride[1][column_axis]) &&
      !is_pixel_matrix(columns, nest.stride[0][row_axis]))
    return std::nullopt;
  if (nest.stride[1][column_axis] < 0 || nest.stride[0][row_axis] <= 0) return std::nullopt;
  // If the input is broadcast along a row of the output, a loop that repeats the element is faster than a transpose.
  if (nest.stride[1][column_axis] == 0 && columns >= 8) return std::nullopt;
  transpose_nest transpose{nest, rows, columns, static_cast<size_t>(nest.stride[1][column_axis]),
                           static_cast<size_t>(nest.stride[0][row_axis])};
  transpose.batch_nest.remove_dimension(std::max(row_axis, column_axis));
  transpose.batch_nest.remove_dimension(std::min(row_axis, column_axis));
  return transpose;
}

// Splits the transposition of a matrix that exceeds the caches into about 32 tiles for several threads. Rows and
// columns are those of the output. Tiles have many columns, because each row of the output is written contiguously.
tile_split split_into_large_tiles(size_t batch_count, size_t rows, size_t columns) {
  constexpr size_t tile_rows = 512, min_tile_columns = 1024, task_count = 32;
  const size_t row_tiles = (rows - 1) / tile_rows + 1, column_tiles = task_count / (row_tiles * batch_count) + 1;
  return {true, 1, tile_rows, std::max(min_tile_columns, align_up((columns - 1) / column_tiles + 1, size_t{64}))};
}

void transpose_matrices(const transpose_nest& transpose, size_t threads, void* out, const void* in,
                        const element_conversion& conversion) {
  const size_t batch_count = transpose.batch_nest.run_count();
  const size_t out_row_bytes = transpose.columns * conversion.destination_size();
  const bool uses_streaming = conversion.is_plain_copy() && out_row_bytes >= 1024 &&
                              batch_count * transpose.rows * out_row_bytes >= cached_bytes_per_core;
  tile_split split = uses_streaming && threads != 1
                         ? split_into_large_tiles(batch_count, transpose.rows, transpose.columns)
                         : split_transpose(batch_count, transpose.rows, transpose.columns, threads == 1);
  round_up_to_multiple(split.batches_per_block, count_runs_per_output(transpose.batch_nest));
  // If output rows are short and a multiple of 2 KB apart, they map to few cache sets. L1 would then evict their cache
  // lines before the next matrix of the batch fills the rest of the same lines. So only some rows are written at a
  // time, for all matrices of the batch.
  const bool has_cache_conflicts = batch_count > 1 && transpose.rows > 16 && out_row_bytes <= 64 &&
                                   transpose.out_row_stride * conversion.destination_size() % 2048 == 0;
  const auto transpose_tile = [&](range batch_range, size_t row, size_t column) {
    const size_t end_row = std::min(transpose.rows, row + split.tile_rows),
                 column_count = std::min(split.tile_cols, transpose.columns - column);
    for (size_t row_count; row < end_row; row += row_count) {
      row_count = has_cache_conflicts ? std::min(end_row - row, 32 / conversion.source_size()) : end_row - row;
      for_each_run(transpose.batch_nest, batch_range, [&](const auto& run_offsets, size_t) {
        conversion.convert_transposed(
            row_count, column_count,
            element_address(in, run_offsets[1] + static_cast<ptrdiff_t>(column * transpose.in_column_stride + row),
                            conversion.source_size()),
            transpose.in_column_stride,
            element_address(out, run_offsets[0] + static_cast<ptrdiff_t>(row * transpose.out_row_stride + column),
                            conversion.destination_size()),
            transpose.out_row_stride, uses_streaming);
      });
    }
  };
  if (!split.parallel) return transpose_tile({0, batch_count}, 0, 0);
  const size_t row_tiles = (transpose.rows - 1) / split.tile_rows + 1;
  const size_t tiles_per_matrix = row_tiles * ((transpose.columns - 1) / split.tile_cols + 1);
  parallel_apply(
      tiles_per_matrix * ((batch_count - 1) / split.batches_per_block + 1), threads, [&](size_t task, size_t) {
        const size_t first_batch = task / tiles_per_matrix * split.batches_per_block, tile = task % tiles_per_matrix;
        transpose_tile({first_batch, std::min(batch_count, first_batch + split.batches_per_block)},
                       tile % row_tiles * split.tile_rows, tile / row_tiles * split.tile_cols);
      });
}

// --- Short runs: an inner loop copies many of them ------------------------------------------------------------------

size_t find_longest_axis(const loop_nest<2>& nest) {
  return static_cast<size_t>(std::max_element(nest.size.begin(), nest.size.begin() + nest.rank) - nest.size.begin());
}

struct short_run_copier {
  static constexpr size_t max_l1_runs = 2048;
  size_t run_length;                             // elements of each run
  const element_conversion& conversion;

  // Copies `run_count` runs of `run_length` elements. Strides are in elements.
  void copy_inner_loop(size_t run_count, std::byte* out, ptrdiff_t out_stride, const std::byte* in,
                       ptrdiff_t in_stride) const {
    const size_t in_element_size = conversion.source_size(), out_element_size = conversion.destination_size();
    const ptrdiff_t in_byte_stride = in_stride * static_cast<ptrdiff_t>(in_element_size),
                    out_byte_stride = out_stride * static_cast<ptrdiff_t>(out_element_size);
    if (conversion.is_plain_copy())
      return copy_segments(run_length * in_element_size, run_count, in, in_byte_stride, out, out_byte_stride);
    constexpr size_t buffer_elements = 512;
    alignas(64) std::byte in_buffer[buffer_elements * sizeof(uint64_t)], out_buffer[buffer_elements * sizeof(uint64_t)];
    const auto in_run_bytes = static_cast<ptrdiff_t>(run_length * in_element_size),
               out_run_bytes = static_cast<ptrdiff_t>(run_length * out_element_size);
    for (size_t buffered_runs; run_count != 0; run_count -= buffered_runs,
                                               in += static_cast<ptrdiff_t>(buffered_runs) * in_byte_stride,
                                               out += static_cast<ptrdiff_t>(buffered_runs) * out_byte_stride) {
      buffered_runs = std::min(buffer_elements / run_length, run_count);
      copy_segments(run_length * in_element_size, buffered_runs, in, in_byte_stride, in_buffer, in_run_bytes);
      if (conversion.accumulates())
        copy_segments(run_length * out_element_size, buffered_runs, out, out_byte_stride, out_buffer, out_run_bytes);
      conversion.convert(buffered_runs * run_length, in_buffer, out_buffer);
      copy_segments(run_length * out_element_size, buffered_runs, out_buffer, out_run_bytes, out, out_byte_stride);
    }
  }

  // Copies a part of a loop nest, with dimension `inner_axis` as the innermost loop. `loop_range` selects which of
  // these innermost loops are executed. They are numbered in the order of the other dimensions.
  void copy_inner_loops(const loop_nest<2>& nest, size_t inner_axis, range loop_range, std::byte* out,
                        const std::byte* in) const {
    const auto out_element_size = static_cast<ptrdiff_t>(conversion.destination_size()),
               in_element_size = static_cast<ptrdiff_t>(conversion.source_size());
    loop_nest<2> outer_nest = nest;
    outer_nest.remove_dimension(inner_axis);
    const segment_copy_kernels& kernels = select_kernels_for_cpu(segment_copy_table);
    for_each_inner_loop(outer_nest, loop_range, [&](const auto& loop_offsets, size_t loop_count) {
      std::byte* const loop_out = out + loop_offsets[0] * out_element_size;
      const std::byte* const loop_in = in + loop_offsets[1] * in_element_size;
      const ptrdiff_t out_loop_stride = outer_nest.stride[0][0], in_loop_stride = outer_nest.stride[1][0];
      if (conversion.is_plain_copy())
        return kernels.copy_rows({run_length * conversion.source_size(), nest.size[inner_axis], loop_count,
                          {nest.stride[1][inner_axis] * in_element_size, in_loop_stride * in_element_size},
                          {nest.stride[0][inner_axis] * out_element_size, out_loop_stride * out_element_size}},
                                 loop_in, loop_out);
      for (size_t loop = 0; loop < loop_count; ++loop)
        copy_inner_loop(
            nest.size[inner_axis], loop_out + static_cast<ptrdiff_t>(loop) * out_loop_stride * out_element_size,
            nest.stride[0][inner_axis], loop_in + static_cast<ptrdiff_t>(loop) * in_loop_stride * in_element_size,
            nest.stride[1][inner_axis]);
    });
  }

  // Whether a stride is a multiple of 2 KB, so that many cache lines map to few cache sets.
  bool has_cache_conflicts(const loop_nest<2>& nest) const {
    const auto element_size = static_cast<ptrdiff_t>(conversion.source_size());
    for (size_t k = 0; k < nest.rank; ++k)
      if (nest.size[k] >= 8 &&
          (nest.stride[0][k] * element_size % 2048 == 0 || nest.stride[1][k] * element_size % 2048 == 0))
        return true;
    return false;
  }

  // Copies elements through a small buffer: first to the buffer, in the order of the input's memory, then to the
  // output, in the order of the output's memory. This avoids cache conflicts between input and output.
  void copy_through_buffer(const loop_nest<2>& nest, std::byte* out, const std::byte* in) const {
    alignas(64) std::byte buffer[max_l1_runs * sizeof(uint64_t)];
    loop_nest<2> read_nest = nest, write_nest = nest;
    ptrdiff_t buffer_stride = 1;
    for (size_t k = 0; k < nest.rank; buffer_stride *= static_cast<ptrdiff_t>(nest.size[k++]))
      read_nest.stride[0][k] = write_nest.stride[1][k] = buffer_stride;
    std::swap(read_nest.stride[0], read_nest.stride[1]);
    sort_by_output_stride(read_nest);
    std::swap(read_nest.stride[0], read_nest.stride[1]);
    copy_inner_loops(read_nest, 0, {0, read_nest.run_count() / read_nest.size[0]}, buffer, in);
    merge_dimensions(write_nest);
    split_off_run(write_nest, false);
    if (write_nest.rank == 0)
      return static_cast<void>(std::memcpy(out, buffer, write_nest.run_length * conversion.source_size()));
    short_run_copier{write_nest.run_length, conversion}.copy_inner_loops(
        write_nest, 0, {0, write_nest.run_count() / write_nest.size[0]}, out, buffer);
  }

  // Splits the longest axis in halves, recursively, until a part fits into L1 for any strides of input and output. Then
  // copies the part.
  void copy_recursively(const loop_nest<2>& nest, std::byte* out, const std::byte* in) const {
    const size_t split_axis = find_longest_axis(nest);
    if (nest.run_count() <= max_l1_runs) {
      if (run_length == 1 && conversion.is_plain_copy() && has_cache_conflicts(nest))
        return copy_through_buffer(nest, out, in);
      return copy_inner_loops(nest, split_axis, {0, nest.run_count() / nest.size[split_axis]}, out, in);
    }
    const size_t half = nest.size[split_axis] / 2;
    const auto half_offset = static_cast<ptrdiff_t>(half);
    loop_nest<2> half_nest = nest;
    half_nest.size[split_axis] = half;
    copy_recursively(half_nest, out, in);
    half_nest.size[split_axis] = nest.size[split_axis] - half;
    copy_recursively(half_nest,
                     element_address(out, nest.stride[0][split_axis] * half_offset, conversion.destination_size()),
                     element_address(in, nest.stride[1][split_axis] * half_offset, conversion.source_size()));
  }
};

// Whether a copy can loop over the elements in the order of the output's memory without slow reads of the input. This
// also requires that the innermost loop is long enough.
bool is_output_order_fast(const loop_nest<2>& nest, const element_conversion& conversion) {
  const auto get_input_stride = [&](size_t k) { return std::abs(nest.stride[1][k]); };
  const size_t run_bytes = conversion.is_plain_copy() ? nest.run_length * conversion.source_size() : 0;
  // Runs of at least 128 contiguous bytes fill cache lines, so the order in which they are read hardly matters.
  const bool has_long_runs = run_bytes >= 16, has_full_cache_lines = run_bytes >= 128;
  for (size_t k = 1; k < nest.rank; ++k)
    if (get_input_stride(k) < get_input_stride(0) && !has_full_cache_lines) return false;
  return nest.rank == 1 || nest.size[0] >= (has_long_runs ? 4 : 16);
}

void copy_short_runs(const loop_nest<2>& nest, work_split split, bool in_output_order, size_t threads, void* out,
                     const void* in, const element_conversion& conversion) {
  const short_run_copier copier{nest.run_length, conversion};
  const size_t in_element_size = conversion.source_size(), out_element_size = conversion.destination_size(),
               inner_loop_runs = nest.size[0];
  // Rounds the size of chunks up, so that no inner loop is divided between two chunks.
  if (in_output_order && nest.rank > 1 && inner_loop_runs * nest.run_length < 0x1000) {
    round_up_to_multiple(split.runs_per_chunk, inner_loop_runs);
    return for_each_chunk(split, nest.run_length, threads, [&](range chunk, size_t, size_t) {
      copier.copy_inner_loops(nest, 0, {chunk.begin / inner_loop_runs, chunk.end / inner_loop_runs},
                              element_address(out, 0, out_element_size), element_address(in, 0, in_element_size));
    });
  }
  if (in_output_order)
    return for_each_chunk(split, nest.run_length, threads, [&](range chunk, size_t, size_t) {
      for_each_inner_loop(nest, chunk, [&](const auto& loop_offsets, size_t count) {
        copier.copy_inner_loop(count, element_address(out, loop_offsets[0], out_element_size), nest.stride[0][0],
                               element_address(in, loop_offsets[1], in_element_size), nest.stride[1][0]);
      });
    });

  // Splits the longest axis among the threads.
  const size_t split_axis = find_longest_axis(nest);
  const size_t chunk_count =
      split.parallel ? std::min(nest.size[split_axis], nest.run_count() * nest.run_length / 0x10000 + 1) : 1;
  parallel_apply(chunk_count, threads, [&](size_t i, size_t) {
    const range chunk = even_chunk(nest.size[split_axis], i, chunk_count);
    const auto offset = static_cast<ptrdiff_t>(chunk.begin);
    loop_nest<2> chunk_nest = nest;
    chunk_nest.size[split_axis] = chunk.end - chunk.begin;
    copier.copy_recursively(chunk_nest, element_address(out, nest.stride[0][split_axis] * offset, out_element_size),
                            element_address(in, nest.stride[1][split_axis] * offset, in_element_size));
  });
}

// --- Permutations of the bytes in short rows ------------------------------------------------------------------------

struct permutation_plan {
  loop_nest<2> row_nest;                         // loop nest over the rows, each of which is contiguous in the output
  row_permutation permutation;
};

// Returns how to execute a copy with vector shuffles, or nullopt if they can't do it. They can if the copy only
// permutes bytes within short output rows, like a swap of color channels. Such a row consists of up to
// `max_permuted_row_bytes` contiguous bytes of the output. Copies of strided single words are excluded, because
// `copy_segments` has faster loops for them.
std::optional<permutation_plan> match_permutation(const loop_nest<2>& nest, const element_conversion& conversion) {
  constexpr size_t min_runs = 64;                // copies of fewer runs take less time than this function
  const size_t element_size = conversion.source_size();
  if (!conversion.is_plain_copy() || nest.rank == 0 || nest.run_length * element_size > max_permuted_row_bytes ||
      nest.run_count() < min_runs)
    return std::nullopt;
  const auto signed_size = static_cast<ptrdiff_t>(element_size);
  permutation_plan result{nest, {element_size, nest.run_length * element_size, 0, 0, {}}};
  auto& [outer_nest, permutation] = result;
  for (size_t i = 0; i < permutation.row_bytes; ++i) permutation.source_offsets[i] = static_cast<ptrdiff_t>(i);
  while (outer_nest.rank > 1 &&
         outer_nest.stride[0][0] * signed_size == static_cast<ptrdiff_t>(permutation.row_bytes) &&
         outer_nest.size[0] * permutation.row_bytes <= max_permuted_row_bytes) {
    const size_t inner_row_bytes = permutation.row_bytes;
    for (; permutation.row_bytes != outer_nest.size[0] * inner_row_bytes; ++permutation.row_bytes)
      permutation.source_offsets[permutation.row_bytes] =
          permutation.source_offsets[permutation.row_bytes - inner_row_bytes] + outer_nest.stride[1][0] * signed_size;
    outer_nest.remove_dimension(0);
  }
  outer_nest.run_length = permutation.row_bytes / element_size;
  permutation.row_count = outer_nest.size[0], permutation.source_row_stride = outer_nest.stride[1][0] * signed_size;
  const bool has_packed_rows = outer_nest.stride[0][0] * signed_size == static_cast<ptrdiff_t>(permutation.row_bytes),
             is_single_word = outer_nest.run_length == 1 && element_size > 1;
  return has_packed_rows && !is_single_word && permutation.can_shuffle_rows() ? std::optional(result) : std::nullopt;
}

void permute_elements(const permutation_plan& plan, size_t threads, void* out, const void* in,
                      size_t element_size) {
  const size_t row_length = plan.row_nest.run_length, inner_loop_rows = plan.row_nest.size[0];
  const auto permute_rows = select_kernels_for_cpu(segment_copy_table).permute_rows;
  work_split split = refine_split(split_copy(plan.row_nest.run_count(), row_length, threads == 1), row_length);
  // Rounds the size of chunks up, so that no inner loop is divided between two chunks.
  const bool has_short_inner_loops = plan.row_nest.rank > 1 && inner_loop_rows * row_length < 0x1000;
  if (has_short_inner_loops) round_up_to_multiple(split.runs_per_chunk, inner_loop_rows);
  loop_nest<2> outer_nest = plan.row_nest;
  if (has_short_inner_loops) outer_nest.remove_dimension(0);
  for_each_chunk(split, row_length, threads, [&](range chunk, size_t, size_t) {
    if (has_short_inner_loops) chunk = {chunk.begin / inner_loop_rows, chunk.end / inner_loop_rows};
    for_each_inner_loop(outer_nest, chunk, [&](const auto& loop_offsets, size_t count) {
      row_permutation permutation = plan.permutation;
      permutation.row_count = has_short_inner_loops ? inner_loop_rows : count;
      if (has_short_inner_loops)
        permutation.batch_count = count,
        permutation.destination_batch_stride = outer_nest.stride[0][0] * static_cast<ptrdiff_t>(element_size),
        permutation.source_batch_stride = outer_nest.stride[1][0] * static_cast<ptrdiff_t>(element_size);
      permute_rows(permutation, element_address(in, loop_offsets[1], element_size),
                   element_address(out, loop_offsets[0], element_size));
    });
  });
}

// If runs have 2, 4 or 8 bytes, and all strides are multiples of the run length, turns each run into a single integer
// element of this size. Returns the conversion that copies such elements, or nullopt if runs can't be merged.
std::optional<element_conversion> merge_runs_into_words(loop_nest<2>& nest, const element_conversion& conversion) {
  const size_t run_bytes = nest.run_length * conversion.source_size();
  if (nest.run_length == 1 || !conversion.is_plain_copy() || (run_bytes != 2 && run_bytes != 4 && run_bytes != 8))
    return std::nullopt;
  const auto run_length = static_cast<ptrdiff_t>(nest.run_length);
  for (const auto& strides : nest.stride)
    for (size_t k = 0; k < nest.rank; ++k)
      if (strides[k] % run_length != 0) return std::nullopt;
  for (auto& strides : nest.stride)
    for (size_t k = 0; k < nest.rank; ++k) strides[k] /= run_length;
  nest.run_length = 1;
  const VELTDataType word_type = run_bytes == 2   ? VELTDataTypeUInt16
                                 : run_bytes == 4 ? VELTDataTypeUInt32
                                                  : VELTDataTypeUInt64;
  return element_conversion(word_type, word_type);
}

}  // namespace

loop_nest<2> plan_copy(std::span<const copy_axis> axes) {
  loop_nest<2> nest, summing_nest;
  for (const copy_axis& axis : axes) {
    if (axis.size == 0) return nest = {}, nest.run_length = 0, nest;
    if (axis.size != 1)
      (axis.out_stride == 0 ? summing_nest : nest).add_dimension(axis.size, {axis.out_stride, axis.in_stride});
  }
  sort_by_output_stride(nest);
  merge_dimensions(nest);
  split_off_run(nest, false);
  if (summing_nest.rank == 0) return nest;
  summing_nest.run_length = nest.run_length;
  for (size_t k = 0; k < nest.rank; ++k)
    summing_nest.add_dimension(nest.size[k], {nest.stride[0][k], nest.stride[1][k]});
  return summing_nest;
}

void run_copy(const loop_nest<2>& nest, size_t threads, void* out, const void* in,
              const element_conversion& conversion) {
  const size_t run_count = nest.run_count();
  if (run_count == 0) return;
  // For few contiguous elements, the choice of an algorithm would take longer than the copy.
  if (nest.rank == 0 && nest.run_length <= 256) return conversion.convert(nest.run_length, in, out);
  loop_nest<2> word_nest = nest;
  if (const auto word_conversion = merge_runs_into_words(word_nest, conversion))
    return run_copy(word_nest, threads, out, in, *word_conversion);
  if (const auto transpose = match_transpose(nest, conversion))
    return transpose_matrices(*transpose, threads, out, in, conversion);
  if (const auto permutation = match_permutation(nest, conversion); permutation && out != in)
    return permute_elements(*permutation, threads, out, in, conversion.source_size());

  const size_t runs_per_output = count_runs_per_output(nest), in_element_size = conversion.source_size(),
               out_element_size = conversion.destination_size();
  work_split split = split_copy(run_count, nest.run_length, threads == 1);
  split.single_thread = threads == 1 || out == in;       // else, threads could overwrite unread input
  split = refine_split(split, nest.run_length);
  round_up_to_multiple(split.runs_per_chunk, runs_per_output);
  const bool in_output_order = nest.rank != 0 && is_output_order_fast(nest, conversion);
  const size_t max_short_run_bytes = conversion.is_plain_copy() && in_output_order ? max_short_segment : 64;
  if (runs_per_output == 1 && nest.rank != 0 &&
      nest.run_length * std::max(in_element_size, out_element_size) <= max_short_run_bytes && out != in)
    return copy_short_runs(nest, split, in_output_order, threads, out, in, conversion);

  // Minimum size in bytes of a run of contiguous elements that is copied with non-temporal stores. For shorter runs,
  // these stores take longer, because of the incomplete cache lines at both ends.
  constexpr size_t min_streamed_run_bytes = size_t{1} << 16;
  const bool uses_streaming =
      exceeds_caches(run_count * nest.run_length * out_element_size, split.parallel ? threads : 1) && out != in &&
      nest.run_length * out_element_size >= min_streamed_run_bytes && !conversion.accumulates();
  parallel_runs(nest_plan<2>{nest, {}, split}, [&](const auto& run_offsets, size_t n) {
    const std::byte* const run_in = element_address(in, run_offsets[1], in_element_size);
    std::byte* const run_out = element_address(out, run_offsets[0], out_element_size);
    if (!uses_streaming) return conversion.convert(n, run_in, run_out);
    if (conversion.is_plain_copy()) return stream_copy(run_out, run_in, n * out_element_size);
    stream_elements(run_out, out_element_size, n, [&](void* results, size_t first, size_t count) {
      conversion.convert(count, run_in + first * in_element_size, results);
    });
  }, threads);
}

int run_copy(const loop_nest<2>& nest, bool single_thread, void* out, VELTDataType out_type, const void* in,
             VELTDataType in_type) {
  if (nest.run_count() == 0) return 0;
  if (out_type == in_type) {
    if (out == in && nest.stride[0] == nest.stride[1]) return 0;
    if (element_bytes(out_type) == 0) {
      if (nest.rank != 0) return -1;
      std::memcpy(out, in, (nest.run_length * element_bits(out_type) + 7) / 8);
      return 0;
    }
  }
  const element_conversion conversion(in_type, out_type);
  if (!conversion) return -1;
  run_copy(nest, size_t{single_thread}, out, in, conversion);
  return 0;
}

}  // namespace velt
