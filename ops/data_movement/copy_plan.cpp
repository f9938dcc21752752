#include "ops/data_movement/copy_plan.h"

#include "foundation/checked.h"
#include "foundation/thread_scratch.h"
#include "foundation/work_split.h"
#include "kernels/data_movement/segment_copy.h"
#include "kernels/data_movement/streaming.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <optional>

namespace velt {
namespace {

// The operands of all loop nests in this file.
enum copy_operand : size_t { out_operand, in_operand };

std::byte* element_address(void* data, ptrdiff_t index, size_t element_size) {
  return static_cast<std::byte*>(data) + index * static_cast<ptrdiff_t>(element_size);
}
const std::byte* element_address(const void* data, ptrdiff_t index, size_t element_size) {
  return static_cast<const std::byte*>(data) + index * static_cast<ptrdiff_t>(element_size);
}

// Cache lines that are a multiple of 2 KB apart map to few cache sets, so they evict each other from L1.
constexpr size_t conflicting_stride_bytes = 2048;

// Returns how many successive runs of contiguous elements are added to the same output elements, because their output
// stride is 0. These runs must stay in one chunk. Otherwise, several threads would write to the same elements.
size_t count_runs_per_output(const loop_nest<2>& nest) {
  size_t run_count = 1;
  for (size_t k = 0; k < nest.rank && nest.stride[out_operand][k] == 0; ++k) run_count *= nest.size[k];
  return run_count;
}

// --- Transposes: input and output are contiguous along different axes -----------------------------------------------

// Two dimensions of a loop nest that are a matrix to transpose. Its rows are contiguous in the output, and its columns
// are contiguous in the input. Strides are in elements.
struct transposed_matrix {
  size_t row_axis, column_axis;                  // the dimensions that iterate over the rows and over the columns
  size_t rows, columns;
  size_t in_column_stride, out_row_stride;
};

// Whether the rows or columns of a matrix are pixels with up to four channels, and the channels of each pixel are
// contiguous. The stride is in elements.
bool is_pixel_matrix(size_t channel_count, size_t pixel_count, size_t pixel_stride) {
  constexpr size_t max_channels = 4, min_pixels = 8;
  return channel_count <= max_channels && pixel_count >= min_pixels && pixel_stride == channel_count;
}

// Whether there are so many tiny matrices that a kernel call for each of them takes longer than copying their elements
// one by one. This requires that the matrices have the same order in input and output. The limits are measured.
bool has_many_tiny_matrices(const loop_nest<2>& nest, const transposed_matrix& matrix) {
  constexpr size_t min_matrices = 16;
  // Single elements are copied in blocks that fit into L1. The more loops a nest has, the shorter they are in a block,
  // and the fewer elements a kernel call copies.
  const bool has_few_loops = nest.rank <= 4;
  const size_t max_tiny_elements = has_few_loops ? 31 : 20;
  const size_t matrix_elements = matrix.rows * matrix.columns;
  if (matrix_elements > max_tiny_elements) return false;
  if (nest.run_count() < min_matrices * matrix_elements) return false;
  // The other loops, which lead from one matrix to the next, are in the order of the output.
  ptrdiff_t previous_in_stride = 0;
  for (size_t k = 0; k < nest.rank; ++k) {
    if (k == matrix.row_axis || k == matrix.column_axis) continue;
    const ptrdiff_t in_stride = nest.stride[in_operand][k];
    if (in_stride < previous_in_stride) return false;
    previous_in_stride = in_stride;
  }
  return true;
}

// Whether transposing the matrices of a loop nest is faster than other ways to copy them. The rows of a matrix are
// contiguous in the output, and its columns in the input. A transpose is fast if both have at least 16 bytes, except
// for many tiny matrices. For images with up to four channels, special kernels are also faster.
bool is_transpose_fast(const loop_nest<2>& nest, const transposed_matrix& matrix,
                       const element_conversion& conversion) {
  constexpr size_t min_contiguous_bytes = 16, min_broadcast_columns = 8;
  // If the input is broadcast along the rows of the output, a loop that repeats the element is faster.
  if (matrix.in_column_stride == 0 && matrix.columns >= min_broadcast_columns) return false;
  const size_t shorter_side = std::min(matrix.rows, matrix.columns);
  const size_t longer_side = std::max(matrix.rows, matrix.columns);
  if (shorter_side * conversion.source_size() >= min_contiguous_bytes)
    return !conversion.is_plain_copy() || !has_many_tiny_matrices(nest, matrix);
  if (longer_side * conversion.source_size() < min_contiguous_bytes) return false;

  constexpr size_t max_channel_bytes = 4;
  const size_t channel_bytes = std::max(conversion.source_size(), conversion.destination_size());
  // The kernels for pixels can't add to the output.
  if (channel_bytes > max_channel_bytes || conversion.accumulates()) return false;
  // The arguments are the numbers of channels and of pixels, and the distance between pixels.
  const bool reads_pixels = is_pixel_matrix(matrix.rows, matrix.columns, matrix.in_column_stride);
  const bool writes_pixels = is_pixel_matrix(matrix.columns, matrix.rows, matrix.out_row_stride);
  return reads_pixels || writes_pixels;
}

// Finds out whether a copy is a transpose: the input must be contiguous along one loop of the nest, and the output
// along another one. These two loops are a matrix, which is transposed in each iteration of all other loops. Rows and
// columns are those of the output: the loop with stride 1 in the output iterates over the columns, and the loop with
// stride 1 in the input over the rows. Returns nullopt if there are no such loops, or if another way to copy is faster.
std::optional<transposed_matrix> match_transpose(const loop_nest<2>& nest, const element_conversion& conversion) {
  if (nest.run_length != 1) return std::nullopt;
  const auto& out_strides = nest.stride[out_operand];
  const auto& in_strides = nest.stride[in_operand];
  const auto find_contiguous_axis = [&](const auto& strides) {
    size_t k = 0;
    while (k < nest.rank && strides[k] != 1) ++k;
    return k;
  };
  const size_t column_axis = find_contiguous_axis(out_strides);
  const size_t row_axis = find_contiguous_axis(in_strides);
  if (row_axis == nest.rank || column_axis == nest.rank || row_axis == column_axis) return std::nullopt;
  if (in_strides[column_axis] < 0 || out_strides[row_axis] <= 0) return std::nullopt;

  const transposed_matrix matrix = {
      .row_axis = row_axis,
      .column_axis = column_axis,
      .rows = nest.size[row_axis],
      .columns = nest.size[column_axis],
      .in_column_stride = static_cast<size_t>(in_strides[column_axis]),
      .out_row_stride = static_cast<size_t>(out_strides[row_axis])};
  if (!is_transpose_fast(nest, matrix, conversion)) return std::nullopt;
  return matrix;
}

// Splits the transposition of matrices that exceed the caches into about 32 tiles for several threads. Tiles have many
// columns, because each row of the output is written contiguously.
tile_split split_into_large_tiles(size_t batch_count, const transposed_matrix& matrix) {
  constexpr size_t tile_rows = 512, min_tile_columns = 1024, task_count = 32, column_alignment = 64;
  const size_t row_tiles = ceil_div(matrix.rows, tile_rows);
  const size_t column_tiles = task_count / (row_tiles * batch_count) + 1;
  const size_t tile_columns = align_up(ceil_div(matrix.columns, column_tiles), column_alignment);
  return {.parallel = true,
          .batches_per_block = 1,
          .tile_rows = tile_rows,
          .tile_cols = std::max(min_tile_columns, tile_columns)};
}

// Whether output rows are short, and their stride causes cache conflicts. L1 would then evict their cache lines before
// the next matrix of the batch fills the rest of the same lines.
bool has_output_cache_conflicts(const transposed_matrix& matrix, size_t batch_count, size_t out_element_size) {
  constexpr size_t cache_line_bytes = 64, max_cached_rows = 16;
  return batch_count > 1 && matrix.rows > max_cached_rows && matrix.columns * out_element_size <= cache_line_bytes &&
         matrix.out_row_stride * out_element_size % conflicting_stride_bytes == 0;
}

// Returns tile number `index` of a dimension, which is split into tiles of `tile_size`. The last one may be smaller.
range get_tile(size_t index, size_t tile_size, size_t dimension_size) {
  const size_t begin = index * tile_size;
  return {begin, std::min(dimension_size, begin + tile_size)};
}

// Transposes tiles of the matrices that a copy consists of.
struct tile_transposer {
  const transposed_matrix& matrix;
  const loop_nest<2>& batch_nest;                // each iteration is one matrix
  const element_conversion& conversion;
  void* out;
  const void* in;
  bool uses_streaming;
  size_t rows_per_pass;                          // how many rows of all matrices are written before the next rows

  // Transposes all matrices of the batch on several threads. A tile consists of some rows and columns of a matrix. Each
  // task transposes the same tile of `batches_per_block` successive matrices.
  void transpose_in_parallel(const tile_split& split, size_t threads) const {
    const size_t batch_count = batch_nest.run_count();
    const size_t row_tiles = ceil_div(matrix.rows, split.tile_rows);
    const size_t column_tiles = ceil_div(matrix.columns, split.tile_cols);
    const size_t batch_blocks = ceil_div(batch_count, split.batches_per_block);
    parallel_apply(batch_blocks * column_tiles * row_tiles, threads, [&](size_t task, size_t) {
      const size_t row_tile = task % row_tiles;
      const size_t column_tile = task / row_tiles % column_tiles;
      const size_t batch_block = task / row_tiles / column_tiles;
      transpose_tile(get_tile(batch_block, split.batches_per_block, batch_count),
                     get_tile(row_tile, split.tile_rows, matrix.rows),
                     get_tile(column_tile, split.tile_cols, matrix.columns));
    });
  }

  // Transposes the same tile of each matrix in the range `batch`. The tile has the rows `rows` and the columns
  // `columns` of the output matrix.
  void transpose_tile(range batch, range rows, range columns) const {
    for_each_subrange(rows, rows_per_pass, [&](range pass_rows) { transpose_rows(batch, pass_rows, columns); });
  }

  // Transposes a part of each matrix in the range `batch`: the given rows and columns of the output matrix. Output rows
  // and input columns are contiguous, so element (r, c) is copied
  //
  //   from in[c * in_column_stride + r] to out[r * out_row_stride + c].
  //
  // `batch_nest` has the offsets of the matrices. To `convert_transposed`, an input column is a row of `row_count`
  // elements.
  void transpose_rows(range batch, range rows, range columns) const {
    const size_t out_row_stride = matrix.out_row_stride, in_column_stride = matrix.in_column_stride;
    const size_t out_element_size = conversion.destination_size(), in_element_size = conversion.source_size();
    const size_t row_count = rows.size(), column_count = columns.size();
    std::byte* const first_out_tile =
        static_cast<std::byte*>(out) + (rows.begin * out_row_stride + columns.begin) * out_element_size;
    const std::byte* const first_in_tile =
        static_cast<const std::byte*>(in) + (columns.begin * in_column_stride + rows.begin) * in_element_size;
    for_each_run(batch_nest, batch, [&](const auto& matrix_offsets, size_t) {
      const std::byte* const tile_in = element_address(first_in_tile, matrix_offsets[in_operand], in_element_size);
      std::byte* const tile_out = element_address(first_out_tile, matrix_offsets[out_operand], out_element_size);
      conversion.convert_transposed({.width = row_count, .height = column_count}, {tile_in, in_column_stride},
                                    {tile_out, out_row_stride}, uses_streaming);
    });
  }
};

// Copies a loop nest by transposing a matrix in each iteration of the other loops. Two loops of the nest are the rows
// and columns of the output matrix, as `matrix` tells, and the other loops are the batch. Results that exceed the
// caches are written with non-temporal stores ("streaming"). Large copies are split into tiles for several threads:
// some rows and columns of some matrices.
void transpose_matrices(const loop_nest<2>& nest, const transposed_matrix& matrix, size_t threads, void* out,
                        const void* in, const element_conversion& conversion) {
  // The incomplete cache lines at both ends of a row can't be streamed, so only long rows gain.
  constexpr size_t min_streamed_row_bytes = 1024;
  loop_nest<2> batch_nest = nest;
  batch_nest.remove_dimension(std::max(matrix.row_axis, matrix.column_axis));
  batch_nest.remove_dimension(std::min(matrix.row_axis, matrix.column_axis));
  const size_t batch_count = batch_nest.run_count();
  const size_t out_row_bytes = matrix.columns * conversion.destination_size();
  const bool uses_streaming = conversion.is_plain_copy() && out_row_bytes >= min_streamed_row_bytes &&
                              batch_count * matrix.rows * out_row_bytes >= cached_bytes_per_core;
  size_t rows_per_pass = matrix.rows;
  if (has_output_cache_conflicts(matrix, batch_count, conversion.destination_size())) {
    // An output row of one matrix only fills a part of a cache line, and those of the next matrices fill the rest. With
    // this stride, L1 can only keep the cache lines of few rows. So a pass writes few rows, but of all matrices.
    constexpr size_t column_bytes_per_pass = 32;         // the part of each input column that a pass reads
    rows_per_pass = column_bytes_per_pass / conversion.source_size();
  }
  const tile_transposer transposer = {
      .matrix = matrix,
      .batch_nest = batch_nest,
      .conversion = conversion,
      .out = out,
      .in = in,
      .uses_streaming = uses_streaming,
      .rows_per_pass = rows_per_pass};

  tile_split split = uses_streaming && threads != 1
                         ? split_into_large_tiles(batch_count, matrix)
                         : split_transpose({.matrix_count = batch_count,
                                            .rows = matrix.rows,
                                            .cols = matrix.columns,
                                            .single_thread = threads == 1});
  if (!split.parallel) return transposer.transpose_tile({0, batch_count}, {0, matrix.rows}, {0, matrix.columns});
  // Matrices that are added to the same output elements stay in one chunk.
  split.batches_per_block = round_up(split.batches_per_block, count_runs_per_output(batch_nest));
  transposer.transpose_in_parallel(split, threads);
}

// --- Short runs: an inner loop copies many of them ------------------------------------------------------------------

size_t find_longest_axis(const loop_nest<2>& nest) {
  return static_cast<size_t>(std::max_element(nest.size.begin(), nest.size.begin() + nest.rank) - nest.size.begin());
}

void sort_by_input_stride(loop_nest<2>& nest) {
  std::swap(nest.stride[out_operand], nest.stride[in_operand]);
  sort_by_output_stride(nest);
  std::swap(nest.stride[out_operand], nest.stride[in_operand]);
}

// Copies and converts runs that are too short for a call of the conversion each.
struct short_run_copier {
  static constexpr size_t max_l1_runs = 2048;
  size_t run_length;                             // elements of each run
  const element_conversion& conversion;

  // Copies or converts `run_count` runs of `run_length` elements. Strides are in bytes.
  void copy_runs(size_t run_count, std::byte* out, ptrdiff_t out_stride, const std::byte* in,
                 ptrdiff_t in_stride) const {
    if (conversion.is_plain_copy())
      return copy_segments({.bytes = run_length * conversion.source_size(), .count = run_count}, {in, in_stride},
                           {out, out_stride});
    convert_runs(run_count, out, out_stride, in, in_stride);
  }

  // Converts runs. Copies many of them to a buffer first, because converting each one separately would be slow. If the
  // runs aren't contiguous in the output either, their results pass a second buffer. The buffers have room for several
  // runs, since the callers only pass runs of up to `max_converted_run_bytes` bytes.
  void convert_runs(size_t run_count, std::byte* out, ptrdiff_t out_stride, const std::byte* in,
                    ptrdiff_t in_stride) const {
    constexpr size_t buffer_elements = 512;
    alignas(64) std::byte in_buffer[buffer_elements * sizeof(uint64_t)];
    alignas(64) std::byte out_buffer[buffer_elements * sizeof(uint64_t)];
    const size_t in_run_bytes = run_length * conversion.source_size();
    const size_t out_run_bytes = run_length * conversion.destination_size();
    const auto in_buffer_stride = static_cast<ptrdiff_t>(in_run_bytes);
    const auto out_buffer_stride = static_cast<ptrdiff_t>(out_run_bytes);
    const size_t max_buffered_runs = buffer_elements / run_length;
    const bool is_out_contiguous = out_stride == out_buffer_stride;
    while (run_count != 0) {
      const size_t buffered_runs = std::min(max_buffered_runs, run_count);
      copy_segments({.bytes = in_run_bytes, .count = buffered_runs}, {in, in_stride}, {in_buffer, in_buffer_stride});
      if (is_out_contiguous) {
        conversion.convert(buffered_runs * run_length, in_buffer, out);
      } else {
        if (conversion.accumulates())
          copy_segments({.bytes = out_run_bytes, .count = buffered_runs}, {out, out_stride},
                        {out_buffer, out_buffer_stride});
        conversion.convert(buffered_runs * run_length, in_buffer, out_buffer);
        copy_segments({.bytes = out_run_bytes, .count = buffered_runs}, {out_buffer, out_buffer_stride},
                      {out, out_stride});
      }
      in += static_cast<ptrdiff_t>(buffered_runs) * in_stride;
      out += static_cast<ptrdiff_t>(buffered_runs) * out_stride;
      run_count -= buffered_runs;
    }
  }

  // Copies the runs with the indices `runs`, in the order of the nest.
  void copy_in_order(const loop_nest<2>& nest, range runs, std::byte* out, const std::byte* in) const {
    const auto out_element_size = static_cast<ptrdiff_t>(conversion.destination_size());
    const auto in_element_size = static_cast<ptrdiff_t>(conversion.source_size());
    const ptrdiff_t out_stride = nest.stride[out_operand][0] * out_element_size;
    const ptrdiff_t in_stride = nest.stride[in_operand][0] * in_element_size;
    for_each_inner_loop(nest, runs, [&](const auto& loop_offsets, size_t run_count) {
      copy_runs(run_count, out + loop_offsets[out_operand] * out_element_size, out_stride,
                in + loop_offsets[in_operand] * in_element_size, in_stride);
    });
  }

  // Copies or converts rows that consist of several runs each. The segments of `rows` are the runs.
  void copy_rows(const segment_rows& rows, std::byte* out, const std::byte* in) const {
    if (conversion.is_plain_copy()) return select_kernels_for_cpu(segment_copy_table).copy_rows(rows, in, out);
    for (size_t row = 0; row < rows.row_count; ++row) {
      convert_runs(rows.segments_per_row, out, rows.destination.segment_stride, in, rows.source.segment_stride);
      out += rows.destination.row_stride;
      in += rows.source.row_stride;
    }
  }

  // Copies a part of a loop nest, with dimension `inner_axis` as the innermost loop. `loop_range` selects iterations of
  // the other loops, and each of them executes the innermost loop once. For example, if the inner axis of a nest of
  // 2 x 3 x 4 runs is the one of 4 runs, {0, 6} selects the whole nest. One call of `copy_rows` executes several
  // iterations: each is a row, and its runs are the segments.
  void copy_inner_loops(const loop_nest<2>& nest, size_t inner_axis, range loop_range, std::byte* out,
                        const std::byte* in) const {
    const auto out_element_size = static_cast<ptrdiff_t>(conversion.destination_size());
    const auto in_element_size = static_cast<ptrdiff_t>(conversion.source_size());
    loop_nest<2> outer_nest = nest;
    outer_nest.remove_dimension(inner_axis);
    for_each_inner_loop(outer_nest, loop_range, [&](const auto& loop_offsets, size_t loop_count) {
      const segment_rows rows = {
          .segment_bytes = run_length * conversion.source_size(),
          .segments_per_row = nest.size[inner_axis],
          .row_count = loop_count,
          .source = {.segment_stride = nest.stride[in_operand][inner_axis] * in_element_size,
                     .row_stride = outer_nest.stride[in_operand][0] * in_element_size},
          .destination = {.segment_stride = nest.stride[out_operand][inner_axis] * out_element_size,
                          .row_stride = outer_nest.stride[out_operand][0] * out_element_size}};
      copy_rows(rows, out + loop_offsets[out_operand] * out_element_size,
                in + loop_offsets[in_operand] * in_element_size);
    });
  }

  // Copies the whole loop nest.
  void copy_all_inner_loops(const loop_nest<2>& nest, size_t inner_axis, std::byte* out, const std::byte* in) const {
    copy_inner_loops(nest, inner_axis, {0, nest.run_count() / nest.size[inner_axis]}, out, in);
  }

  // Whether a loop has a stride that maps its cache lines to few sets of L1.
  bool has_cache_conflicts(const loop_nest<2>& nest) const {
    constexpr size_t min_conflicting_runs = 8;
    const auto is_conflicting = [&](ptrdiff_t stride) {
      const ptrdiff_t stride_bytes = stride * static_cast<ptrdiff_t>(conversion.source_size());
      return stride_bytes % static_cast<ptrdiff_t>(conflicting_stride_bytes) == 0;
    };
    for (size_t k = 0; k < nest.rank; ++k) {
      if (nest.size[k] < min_conflicting_runs) continue;
      if (is_conflicting(nest.stride[out_operand][k]) || is_conflicting(nest.stride[in_operand][k])) return true;
    }
    return false;
  }

  // Copies elements through a small buffer: first to the buffer, in the order of the input's memory, then to the
  // output, in the order of the output's memory. This avoids cache conflicts between input and output. There must be at
  // most `max_l1_runs` runs of a single element, so that they fit into the buffer. `read_nest` is the loop nest of the
  // first copy, and `write_nest` that of the second one.
  void copy_through_buffer(const loop_nest<2>& nest, std::byte* out, const std::byte* in) const {
    alignas(64) std::byte buffer[max_l1_runs * sizeof(uint64_t)];
    // The buffer contains the elements in the order of `nest`, whose innermost dimension comes first.
    loop_nest<2> read_nest = nest, write_nest = nest;
    ptrdiff_t buffer_stride = 1;
    for (size_t k = 0; k < nest.rank; ++k) {
      read_nest.stride[out_operand][k] = buffer_stride;
      write_nest.stride[in_operand][k] = buffer_stride;
      buffer_stride *= static_cast<ptrdiff_t>(nest.size[k]);
    }
    sort_by_input_stride(read_nest);
    constexpr size_t inner_axis = 0;
    copy_all_inner_loops(read_nest, inner_axis, buffer, in);

    merge_dimensions(write_nest);
    split_off_contiguous_run(write_nest);
    if (write_nest.rank == 0) {
      std::memcpy(out, buffer, write_nest.run_length * conversion.source_size());
      return;
    }
    const short_run_copier writer = {.run_length = write_nest.run_length, .conversion = conversion};
    writer.copy_all_inner_loops(write_nest, inner_axis, out, buffer);
  }

  // Returns the dimension whose loop should be the innermost one. This is the longest one, unless its output stride
  // maps the written cache lines to few sets of L1, which evict them before the next runs fill their rest. Then it is
  // the first dimension that isn't too short, and whose input stride causes fewer conflicts: the first dimensions have
  // the smallest output strides. Single elements always take the longest loop, which saves more (measured).
  size_t find_inner_axis(const loop_nest<2>& nest) const {
    constexpr size_t few_sets_stride_bytes = 1024, min_inner_runs = 8;
    const size_t longest_axis = find_longest_axis(nest);
    if (run_length == 1) return longest_axis;
    const auto get_stride_bytes = [&](copy_operand operand, size_t axis, size_t element_size) {
      return static_cast<size_t>(std::abs(nest.stride[operand][axis])) * element_size;
    };
    const size_t out_stride = get_stride_bytes(out_operand, longest_axis, conversion.destination_size());
    if (out_stride % few_sets_stride_bytes != 0) return longest_axis;
    for (size_t k = 0; k < longest_axis; ++k) {
      const size_t in_stride = get_stride_bytes(in_operand, k, conversion.source_size());
      const bool has_fewer_conflicts = in_stride % few_sets_stride_bytes != 0 || in_stride < out_stride;
      if (nest.size[k] >= min_inner_runs && has_fewer_conflicts) return k;
    }
    return longest_axis;
  }

  // Splits the longest axis in halves, recursively, until a part fits into L1 for any strides of input and output. Then
  // copies the part.
  void copy_recursively(const loop_nest<2>& nest, std::byte* out, const std::byte* in) const {
    const size_t split_axis = find_longest_axis(nest);
    if (nest.run_count() <= max_l1_runs) {
      if (run_length == 1 && conversion.is_plain_copy() && has_cache_conflicts(nest))
        return copy_through_buffer(nest, out, in);
      return copy_all_inner_loops(nest, find_inner_axis(nest), out, in);
    }
    const size_t middle = nest.size[split_axis] / 2;
    copy_part(nest, split_axis, {0, middle}, out, in);
    copy_part(nest, split_axis, {middle, nest.size[split_axis]}, out, in);
  }

  // Copies the indices `part` of dimension `axis`, and all indices of the other dimensions. `out` and `in` are the
  // start of the whole nest.
  void copy_part(const loop_nest<2>& nest, size_t axis, range part, std::byte* out, const std::byte* in) const {
    const auto first_index = static_cast<ptrdiff_t>(part.begin);
    loop_nest<2> part_nest = nest;
    part_nest.size[axis] = part.size();
    const ptrdiff_t out_offset = nest.stride[out_operand][axis] * first_index;
    const ptrdiff_t in_offset = nest.stride[in_operand][axis] * first_index;
    copy_recursively(part_nest, element_address(out, out_offset, conversion.destination_size()),
                     element_address(in, in_offset, conversion.source_size()));
  }
};

// Whether it is fast to copy the runs of contiguous elements in the order of the output's memory, which is the order of
// the loop nest. This requires that the innermost loop (dimension 0) is long enough, and that it also has the smallest
// stride in the input. Otherwise, each cache line of the input would be read several times.
bool is_output_order_fast(const loop_nest<2>& nest, const element_conversion& conversion) {
  if (nest.rank == 0) return false;
  // Converted runs pass a buffer, so their size doesn't matter.
  const size_t run_bytes = conversion.is_plain_copy() ? nest.run_length * conversion.source_size() : 0;
  // Runs of this size fill cache lines, so their order in the input hardly matters.
  constexpr size_t cache_line_run_bytes = 128;
  if (run_bytes < cache_line_run_bytes) {
    const auto& in_strides = nest.stride[in_operand];
    for (size_t k = 1; k < nest.rank; ++k)
      if (std::abs(in_strides[k]) < std::abs(in_strides[0])) return false;
  }
  // The overhead of an inner loop must be small, compared with the copy of its runs.
  constexpr size_t vector_bytes = 16;
  const size_t min_inner_runs = run_bytes >= vector_bytes ? 4 : 16;
  return nest.rank == 1 || nest.size[0] >= min_inner_runs;
}

// Whether inner loops are so short that one call of a kernel should copy several of them. Then chunks for threads must
// not divide them.
bool has_short_inner_loops(const loop_nest<2>& nest) {
  constexpr size_t min_long_loop_elements = 0x1000;
  return nest.rank > 1 && nest.size[0] * nest.run_length < min_long_loop_elements;
}

// Copies short runs of contiguous elements in the order of the output's memory. Each thread copies chunks of successive
// runs, as `split` tells. One call of the kernel copies the runs of an inner loop, which is a complete pass over
// dimension 0 of the nest. If inner loops are short, a call copies several of them, so a chunk must then consist of
// complete ones.
void copy_short_runs_in_output_order(const loop_nest<2>& nest, work_split split, size_t threads, void* out,
                                     const void* in, const element_conversion& conversion) {
  const short_run_copier copier = {.run_length = nest.run_length, .conversion = conversion};
  auto* const out_bytes = static_cast<std::byte*>(out);
  const auto* const in_bytes = static_cast<const std::byte*>(in);
  if (!has_short_inner_loops(nest))
    return for_each_chunk_of_runs(
        split, [&](range runs) { copier.copy_in_order(nest, runs, out_bytes, in_bytes); }, threads);
  constexpr size_t inner_axis = 0;
  const size_t inner_loop_runs = nest.size[inner_axis];
  split.runs_per_chunk = round_up(split.runs_per_chunk, inner_loop_runs);
  const auto copy_inner_loops = [&](range runs) {
    const range inner_loops = {runs.begin / inner_loop_runs, runs.end / inner_loop_runs};
    copier.copy_inner_loops(nest, inner_axis, inner_loops, out_bytes, in_bytes);
  };
  for_each_chunk_of_runs(split, copy_inner_loops, threads);
}

// Copies short runs in small blocks that fit into L1. Splits the longest axis among the threads.
void copy_short_runs_in_blocks(const loop_nest<2>& nest, bool is_parallel, size_t threads, void* out, const void* in,
                               const element_conversion& conversion) {
  constexpr size_t min_chunk_elements = 0x10000;
  const short_run_copier copier = {.run_length = nest.run_length, .conversion = conversion};
  const size_t split_axis = find_longest_axis(nest), axis_size = nest.size[split_axis];
  const size_t element_count = nest.run_count() * nest.run_length;
  const size_t chunk_count = is_parallel ? std::min(axis_size, element_count / min_chunk_elements + 1) : 1;
  parallel_apply(chunk_count, threads, [&](size_t i, size_t) {
    copier.copy_part(nest, split_axis, even_chunk(axis_size, i, chunk_count), static_cast<std::byte*>(out),
                     static_cast<const std::byte*>(in));
  });
}

// --- Permutations of the bytes in short rows ------------------------------------------------------------------------

struct permutation_plan {
  loop_nest<2> row_nest;                         // loop nest over the rows, each of which is contiguous in the output
  row_permutation permutation;
};

// Makes the innermost loop of the nest a part of each row, so that rows get `row_nest.size[0]` times as long.
void merge_innermost_loop_into_rows(permutation_plan& plan) {
  auto& [row_nest, permutation] = plan;
  const ptrdiff_t source_stride = row_nest.stride[in_operand][0] * static_cast<ptrdiff_t>(permutation.element_bytes);
  const size_t old_row_bytes = permutation.row_bytes;
  permutation.row_bytes *= row_nest.size[0];
  for (size_t i = old_row_bytes; i < permutation.row_bytes; ++i)
    permutation.source_offsets[i] = permutation.source_offsets[i - old_row_bytes] + source_stride;
  row_nest.remove_dimension(0);
}

// Returns how to execute a copy with vector shuffles, or nullopt if they can't do it. They can if the copy only
// permutes bytes within short rows, like a swap of color channels. Such a row consists of up to
// `max_permuted_row_bytes` contiguous bytes of the output. Copies of strided single words are excluded, because
// `copy_segments` has faster loops for them.
//
// At first, a row is a run of the copy. Then the innermost loops become parts of the rows, as long as the rows remain
// short and contiguous. For example, if a copy reverses the three channels of each pixel, a run has a single channel,
// and the loop over the channels is merged into the rows.
std::optional<permutation_plan> match_permutation(const loop_nest<2>& nest, const element_conversion& conversion) {
  constexpr size_t min_runs = 64;                // copies of fewer runs take less time than this function
  const size_t element_size = conversion.source_size(), run_bytes = nest.run_length * element_size;
  if (!conversion.is_plain_copy() || nest.rank == 0 || run_bytes > max_permuted_row_bytes ||
      nest.run_count() < min_runs)
    return std::nullopt;

  permutation_plan plan = {.row_nest = nest, .permutation = {}};
  auto& [row_nest, permutation] = plan;
  permutation.element_bytes = element_size;
  permutation.row_bytes = run_bytes;
  for (size_t i = 0; i < run_bytes; ++i) permutation.source_offsets[i] = static_cast<ptrdiff_t>(i);
  const auto has_packed_rows = [&] {
    const ptrdiff_t out_row_stride = row_nest.stride[out_operand][0] * static_cast<ptrdiff_t>(element_size);
    return out_row_stride == static_cast<ptrdiff_t>(permutation.row_bytes);
  };
  while (row_nest.rank > 1 && has_packed_rows() &&
         row_nest.size[0] * permutation.row_bytes <= max_permuted_row_bytes)
    merge_innermost_loop_into_rows(plan);
  row_nest.run_length = permutation.row_bytes / element_size;
  permutation.row_count = row_nest.size[0];
  permutation.source_row_stride = row_nest.stride[in_operand][0] * static_cast<ptrdiff_t>(element_size);

  const bool is_single_word = row_nest.run_length == 1 && element_size > 1;
  if (!has_packed_rows() || is_single_word || !permutation.can_shuffle_rows()) return std::nullopt;
  return plan;
}

// Permutes the elements of the rows with the indices `rows`. Calls the kernel once for each innermost loop.
void permute_rows(const permutation_plan& plan, range rows, void* out, const void* in) {
  const auto permute = select_kernels_for_cpu(segment_copy_table).permute_rows;
  const size_t element_size = plan.permutation.element_bytes;
  for_each_inner_loop(plan.row_nest, rows, [&](const auto& loop_offsets, size_t row_count) {
    row_permutation permutation = plan.permutation;
    permutation.row_count = row_count;
    permute(permutation, element_address(in, loop_offsets[in_operand], element_size),
            element_address(out, loop_offsets[out_operand], element_size));
  });
}

// Permutes the elements within short rows, for example to swap color channels. `plan.row_nest` is the loop nest over
// the rows. One inner loop visits all rows along its dimension 0, and this function executes the inner loops with the
// numbers `inner_loops`. Each call of the kernel executes several inner loops, as a batch: all inner loops along the
// next dimension, whose strides are therefore the batch strides.
void permute_rows_of_loops(const permutation_plan& plan, range inner_loops, void* out, const void* in) {
  const auto permute = select_kernels_for_cpu(segment_copy_table).permute_rows;
  const size_t element_size = plan.permutation.element_bytes;
  loop_nest<2> outer_nest = plan.row_nest;
  outer_nest.remove_dimension(0);
  row_permutation permutation = plan.permutation;
  permutation.destination_batch_stride = outer_nest.stride[out_operand][0] * static_cast<ptrdiff_t>(element_size);
  permutation.source_batch_stride = outer_nest.stride[in_operand][0] * static_cast<ptrdiff_t>(element_size);
  for_each_inner_loop(outer_nest, inner_loops, [&](const auto& batch_offsets, size_t batch_count) {
    permutation.batch_count = batch_count;
    permute(permutation, element_address(in, batch_offsets[in_operand], element_size),
            element_address(out, batch_offsets[out_operand], element_size));
  });
}

// Permutes the elements within short rows, for example to swap color channels. `plan.row_nest` is the loop nest over
// the rows, with dimension 0 as the innermost loop. Large copies are split into chunks of successive rows for several
// threads. If inner loops are short, chunks consist of complete ones, so that one call of the kernel can execute
// several of them.
void permute_elements(const permutation_plan& plan, size_t threads, void* out, const void* in) {
  const loop_nest<2>& nest = plan.row_nest;
  work_split split = split_copy(
      {.run_count = nest.run_count(), .run_length = nest.run_length, .single_thread = threads == 1});
  split = refine_split(split, nest.run_length);            // smaller chunks for threads
  if (!has_short_inner_loops(nest))
    return for_each_chunk_of_runs(split, [&](range rows) { permute_rows(plan, rows, out, in); }, threads);
  const size_t inner_loop_rows = nest.size[0];
  split.runs_per_chunk = round_up(split.runs_per_chunk, inner_loop_rows);
  const auto permute_loops = [&](range rows) {
    permute_rows_of_loops(plan, {rows.begin / inner_loop_rows, rows.end / inner_loop_rows}, out, in);
  };
  for_each_chunk_of_runs(split, permute_loops, threads);
}

// --- Other copies ---------------------------------------------------------------------------------------------------

// Returns the integer type of `bytes` bytes, or 0 if there is none with 2, 4 or 8 bytes.
VELTDataType find_word_type(size_t bytes) {
  switch (bytes) {
    case 2: return VELTDataTypeUInt16;
    case 4: return VELTDataTypeUInt32;
    case 8: return VELTDataTypeUInt64;
    default: return 0;
  }
}

// Turns each run of contiguous elements into a single integer element, because there are faster kernels for single
// elements. This requires that runs have 2, 4 or 8 bytes, and that all strides are multiples of the run length. For
// example, runs of two fp16 elements become uint32 elements, and all strides are halved. Changes `nest`, and returns
// the conversion that copies such elements. Returns nullopt if runs can't be merged.
std::optional<element_conversion> merge_runs_into_words(loop_nest<2>& nest, const element_conversion& conversion) {
  if (nest.run_length == 1 || !conversion.is_plain_copy()) return std::nullopt;
  const VELTDataType word_type = find_word_type(nest.run_length * conversion.source_size());
  if (!word_type) return std::nullopt;
  const auto run_length = static_cast<ptrdiff_t>(nest.run_length);
  for (const auto& strides : nest.stride)
    for (size_t k = 0; k < nest.rank; ++k)
      if (strides[k] % run_length != 0) return std::nullopt;
  for (auto& strides : nest.stride)
    for (size_t k = 0; k < nest.rank; ++k) strides[k] /= run_length;
  nest.run_length = 1;
  return element_conversion(word_type, word_type);
}

// Copies or converts n contiguous elements with non-temporal stores.
void stream_run(size_t n, std::byte* out, const std::byte* in, const element_conversion& conversion) {
  if (conversion.is_plain_copy()) return stream_copy(out, in, n * conversion.destination_size());
  stream_elements(out, conversion.destination_size(), n, [&](void* results, size_t first, size_t count) {
    conversion.convert(count, in + first * conversion.source_size(), results);
  });
}

// Copies or converts each run of contiguous elements with a call of its own, in the order of the nest. `split` tells
// which runs, or which parts of long runs, a thread processes at a time. Results that exceed the caches are written
// with non-temporal stores ("streaming").
void copy_long_runs(const loop_nest<2>& nest, const work_split& split, size_t threads, void* out, const void* in,
                    const element_conversion& conversion) {
  // Minimum size in bytes of a run of contiguous elements that is copied with non-temporal stores. For shorter runs,
  // these stores take longer, because of the incomplete cache lines at both ends.
  constexpr size_t min_streamed_run_bytes = size_t{1} << 16;
  const size_t in_element_size = conversion.source_size(), out_element_size = conversion.destination_size();
  const size_t out_run_bytes = nest.run_length * out_element_size;
  const size_t used_threads = split.parallel ? threads : 1;
  const bool uses_streaming = out_run_bytes >= min_streamed_run_bytes && out != in && !conversion.accumulates() &&
                              exceeds_caches(nest.run_count() * out_run_bytes, used_threads);
  const auto copy_run = [&](const auto& run_offsets, size_t n) {
    std::byte* const run_out = element_address(out, run_offsets[out_operand], out_element_size);
    const std::byte* const run_in = element_address(in, run_offsets[in_operand], in_element_size);
    if (uses_streaming) stream_run(n, run_out, run_in, conversion);
    else conversion.convert(n, run_in, run_out);
  };
  // The input isn't broadcast: it has an element for each element of a run.
  parallel_runs(nest_plan<2>{.nest = nest, .is_broadcast = {}, .split = split}, copy_run, threads);
}

// Runs of up to this size count as short if they are converted, or aren't copied in the order of the output (measured).
constexpr size_t max_converted_run_bytes = 64;

// Copies or converts a loop nest in which each iteration processes a run of `nest.run_length` contiguous elements.
// Transposes and permutations of short rows have their own functions. There are three ways:
//
// - Long runs are copied one by one. This is also necessary in place, and if several runs are added to the same output
//   elements (`runs_per_output`), which is the case for loops with an output stride of 0.
// - Short runs are copied in the order of the output's memory, many at a time, if the input's order is similar.
// - Other short runs are copied in blocks that fit into L1, many at a time.
void copy_runs(const loop_nest<2>& nest, size_t threads, void* out, const void* in,
               const element_conversion& conversion) {
  const bool is_in_place = out == in;
  const size_t runs_per_output = count_runs_per_output(nest);
  work_split split = split_copy(
      {.run_count = nest.run_count(), .run_length = nest.run_length, .single_thread = threads == 1});
  // `refine_split` makes smaller chunks, for more threads. It must not do this in place, where threads could overwrite
  // input that others haven't read.
  split.single_thread = threads == 1 || is_in_place;
  split = refine_split(split, nest.run_length);
  split.runs_per_chunk = round_up(split.runs_per_chunk, runs_per_output);

  const bool in_output_order = is_output_order_fast(nest, conversion);
  const bool copies_segments_in_order = conversion.is_plain_copy() && in_output_order;
  const size_t max_short_run_bytes = copies_segments_in_order ? max_short_segment : max_converted_run_bytes;
  const size_t run_bytes = nest.run_length * std::max(conversion.source_size(), conversion.destination_size());
  const bool has_short_runs = nest.rank != 0 && run_bytes <= max_short_run_bytes;
  // The functions for short runs process many of them at once. So input and output must not overlap, and two runs must
  // not be added to the same output elements.
  const bool needs_separate_runs = is_in_place || runs_per_output != 1;
  if (!has_short_runs || needs_separate_runs) return copy_long_runs(nest, split, threads, out, in, conversion);
  if (in_output_order) return copy_short_runs_in_output_order(nest, split, threads, out, in, conversion);
  copy_short_runs_in_blocks(nest, split.parallel, threads, out, in, conversion);
}

}  // namespace

// Sorts the axes by their stride in the output, merges axes that continue each other, and turns a contiguous innermost
// axis into the run that each iteration copies at once. For example, a copy between packed tensors [2, 3, 4] has no
// loops, and a single run of 24 elements.
loop_nest<2> plan_copy(std::span<const copy_axis> axes) {
  // Axes with an output stride of 0, along which elements are summed up, don't take part in sorting and merging.
  loop_nest<2> nest, summing_nest;
  for (const copy_axis& axis : axes) {
    if (axis.size == 0) {
      loop_nest<2> empty_nest;
      empty_nest.run_length = 0;
      return empty_nest;
    }
    if (axis.size == 1) continue;
    loop_nest<2>& target = axis.out_stride == 0 ? summing_nest : nest;
    target.add_dimension(axis.size, {axis.out_stride, axis.in_stride});
  }
  sort_by_output_stride(nest);
  merge_dimensions(nest);
  split_off_contiguous_run(nest);
  if (summing_nest.rank == 0) return nest;
  // The axes along which elements are summed up become the innermost loops.
  summing_nest.run_length = nest.run_length;
  for (size_t k = 0; k < nest.rank; ++k)
    summing_nest.add_dimension(nest.size[k], {nest.stride[out_operand][k], nest.stride[in_operand][k]});
  return summing_nest;
}

// Tries the algorithms in order, from the most special to the most general one: a single call for few contiguous
// elements, transposes, permutations within short rows, and copies of runs of contiguous elements. The functions
// `merge_runs_into_words` and `match_...` return nullopt if a copy isn't of their kind. If runs can be merged into
// integers of up to 8 bytes, starts again with these integers.
void run_copy(const loop_nest<2>& nest, size_t threads, void* out, const void* in,
              const element_conversion& conversion) {
  // For few contiguous elements, the choice of an algorithm would take longer than the copy.
  constexpr size_t max_simple_run = 256;
  if (nest.run_count() == 0) return;
  if (nest.rank == 0 && nest.run_length <= max_simple_run) return conversion.convert(nest.run_length, in, out);

  loop_nest<2> word_nest = nest;
  if (const auto word_conversion = merge_runs_into_words(word_nest, conversion))
    return run_copy(word_nest, threads, out, in, *word_conversion);
  if (const auto matrix = match_transpose(nest, conversion))
    return transpose_matrices(nest, *matrix, threads, out, in, conversion);
  // A vector shuffle writes more bytes than its rows have. In place, it could overwrite unread input.
  const bool is_in_place = out == in;
  if (!is_in_place)
    if (const auto permutation = match_permutation(nest, conversion))
      return permute_elements(*permutation, threads, out, in);
  copy_runs(nest, threads, out, in, conversion);
}

// Copies elements, or converts them if the types differ. Elements of less than 8 bits, whose size in bytes is 0, are
// packed bits. They can't be converted, and are only copied if they are a single run without loops.
int run_copy(const loop_nest<2>& nest, size_t max_threads, void* out, VELTDataType out_type, const void* in,
             VELTDataType in_type) {
  if (nest.run_count() == 0) return 0;
  const bool has_same_type = out_type == in_type;
  const bool is_already_done = has_same_type && out == in && nest.stride[out_operand] == nest.stride[in_operand];
  if (is_already_done) return 0;
  const bool has_sub_byte_elements = element_bytes(out_type) == 0;
  if (has_same_type && has_sub_byte_elements) {
    if (nest.rank != 0) return -1;
    const size_t run_bits = nest.run_length * element_bits(out_type);
    std::memcpy(out, in, (run_bits + 7) / 8);
    return 0;
  }
  const element_conversion conversion(in_type, out_type);
  if (!conversion) return -1;
  run_copy(nest, max_threads, out, in, conversion);
  return 0;
}

}  // namespace velt
