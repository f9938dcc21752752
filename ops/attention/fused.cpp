// Fuses the operations of attention when a graph runs: the product of queries and keys, a scale, a mask, softmax, and
// the product with the values. The separate operations would write the scores of all heads to memory. The fused one
// multiplies about 64 queries at a time by all keys, so that their scores stay in the caches of a thread. Additions
// have the same order and steps the same rounding as in separate operations, so the results are identical to the bit.
//
// Packed keys and values are stored in the memory that the graph has reserved for the scores or for the softmax. If
// they need less memory than these, the memory plan only reserves this size. Operands that already have the layout of
// the matrix kernels are read in place.
#include "foundation/config.h"
#include "foundation/message.h"
#include "graph/runtime/execute.h"
#include "kernels/attention/score_kernels.h"
#include "kernels/gemm/matrix.h"
#include "ops/attention/attention_steps.h"
#include "ops/fused.h"
#include "platform/parallel.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>

namespace velt {
namespace {

// The number of queries that a thread processes at a time. It is smaller if some threads would be idle, and larger for
// heads with few queries.
constexpr size_t default_tile_queries = 64, min_tile_queries = 32, max_tile_queries = 256;

// The layout of packed keys or values, a matrix of rows x depth. The matrix is split into blocks along the depth. Each
// block begins with micropanels of 16 rows, of which the last one may have only 8. They are followed by the last rows %
// 8 rows.
struct packed_layout {
  size_t rows, depth;

  size_t block_count() const { return (depth - 1) / k_block_size + 1; }
  size_t depth_in_block(size_t block) const { return std::min(k_block_size, depth - block * k_block_size); }
  // The stride of micropanels is one cache line larger than a micropanel: a power of two would map all micropanels to
  // the same cache sets.
  size_t floats_per_micropanel() const { return micropanel_rows * std::min(k_block_size, depth) + 16; }
  size_t rows_in_micropanels() const { return rows / 8 * 8; }
  size_t floats_of_micropanels() const {
    return (rows_in_micropanels() + micropanel_rows - 1) / micropanel_rows * floats_per_micropanel();
  }
  size_t floats_per_block() const { return floats_of_micropanels() + (rows % 8) * k_block_size; }
  size_t total_floats() const { return block_count() * floats_per_block(); }

  // Threads pack a block of keys or values in chunks of up to 256 rows.
  static constexpr size_t rows_per_chunk = 256;
  size_t chunk_count() const { return block_count() * ceil_div(rows, rows_per_chunk); }
  void pack_chunk(const matrix& source, float* out, size_t chunk) const {
    const auto pack_as_fp32 = select_kernels_for_cpu(gemm_table).element_kernels[source.type_index].pack_as_fp32;
    const size_t k_block = chunk % block_count(), first_k = k_block * k_block_size,
                 first_row = chunk / block_count() * rows_per_chunk,
                 end_row = std::min(rows, first_row + rows_per_chunk),
                 micropanel_rows_end = std::min(rows_in_micropanels(), end_row);
    out += k_block * floats_per_block();
    if (first_row < micropanel_rows_end)
      pack_as_fp32({.in = source.element_ptr(first_row, first_k),
                    .column_stride = source.stride[1],
                    .row_stride = source.stride[0],
                    .columns = depth_in_block(k_block),
                    .rows = micropanel_rows_end - first_row,
                    .out = out + first_row / micropanel_rows * floats_per_micropanel(),
                    .out_stride = micropanel_rows,
                    .out_micropanel_stride = floats_per_micropanel()});
    if (micropanel_rows_end < end_row)
      pack_as_fp32({.in = source.element_ptr(micropanel_rows_end, first_k),
                    .column_stride = source.stride[0],
                    .row_stride = source.stride[1],
                    .columns = end_row - micropanel_rows_end,
                    .rows = depth_in_block(k_block),
                    .out = out + floats_of_micropanels(),
                    .out_stride = k_block_size});
  }

  // Returns the arguments of a matrix product that reads some rows of block `k_block` of the packed keys or values.
  // `first_row` must be a multiple of 16.
  gemm_panel_batch make_product_args(const float* packed, size_t k_block, size_t first_row, size_t row_count) const {
    packed += k_block * floats_per_block();
    const float* const micropanels = packed + first_row / micropanel_rows * floats_per_micropanel();
    return {{{.m = row_count, .k = depth_in_block(k_block), .output = {}}, micropanels, floats_per_micropanel()},
            {},
            packed + floats_of_micropanels()};
  }
};

// --- Execution ---------------------------------------------------------------------------------------------------

class fused_attention {
 public:
  fused_attention(const attention_operations& attention, std::vector<attention_head_offsets> heads)
      : attention_(attention), heads_(std::move(heads)),
        key_layout_{attention_.score_matmul.columns, attention_.score_matmul.inner},
        value_layout_{attention_.output_matmul.columns, attention_.output_matmul.inner},
        threads_(resolve_thread_count(attention_.score_matmul.single_thread || attention_.output_matmul.single_thread)),
        has_short_heads_(heads_.size() >= threads_ &&
                         std::max(attention_.score_matmul.rows, attention_.score_matmul.columns) <= max_tile_queries),
        tile_size_(has_short_heads_
                       ? tile_size_of_short_heads()
                       : std::clamp<size_t>(
                             (size_t{1} << 20) / attention_.score_matmul.columns / 8 * 8, 8,
                             std::clamp(round_up(attention_.score_matmul.rows * heads_.size() / threads_ / 4, 8),
                                        min_tile_queries, default_tile_queries))) {}

  // Returns the size in bytes of the memory that all threads share. It is sufficient for any number of threads, and
  // wherever the operands are in memory. If the number of keys isn't a multiple of 8, the remaining rows take more
  // memory than 8 rows of a micropanel. So 7 remaining rows are assumed, and the size is also sufficient for fewer
  // keys.
  size_t max_workspace_size() {
    const size_t key_matrix_count = index_distinct_matrices(&attention_head_offsets::keys),
                 value_matrix_count = index_distinct_matrices(&attention_head_offsets::values);
    const packed_layout max_keys = {key_layout_.rows | 7, key_layout_.depth};
    return workspace_size(shared_buffer_floats(0, value_matrix_count) + key_matrix_count * max_keys.total_floats(),
                          true);
  }

  // Allocates the memory that all threads share in the workspace of the graph. Returns false if there isn't enough.
  bool allocate_from_workspace() {
    const size_t key_matrix_count = index_distinct_matrices(&attention_head_offsets::keys),
                 value_matrix_count = index_distinct_matrices(&attention_head_offsets::values);
    const auto overlaps_any = [](const view& v, std::initializer_list<const view*> others) {
      return std::ranges::any_of(others, [&](const view* other) { return may_overlap(v, *other); });
    };
    buffers_results_ = overlaps_any(attention_.out, {&attention_.queries, &attention_.scale, &attention_.boolean_mask,
                                                     &attention_.fill_value, &attention_.additive_mask}) ||
                       (has_short_heads_ && overlaps_any(attention_.out, {&attention_.keys, &attention_.values}));
    const bool pads_groups =
        attention_.merged_rows != attention_.output_matmul.rows && attention_.output_matmul.rows % 8 != 0;
    has_separate_sums_ = buffers_results_ || pads_groups || attention_.out.data_type != VELTDataTypeFloat32;
    reads_values_in_place_ = is_readable_in_place(value_matrix(0), 0) && attention_.output_matmul.columns % 8 == 0 &&
                             !may_overlap(attention_.out, attention_.values);
    const size_t buffer_floats =
                     has_short_heads_
                         ? shared_buffer_floats(0, 0)
                         : shared_buffer_floats(key_matrix_count, reads_values_in_place_ ? 0 : value_matrix_count),
                 required_size = workspace_size(buffer_floats, buffers_results_);
    // The output may already use a part of the memory for scores, and operands a part of the memory for the softmax. So
    // find a part that doesn't overlap any tensor.
    const auto find_unused_memory = [&](std::span<std::byte> buffer) -> void* {
      view unused_memory{
          .rank = 1, .size = {required_size}, .stride = {1}, .data = buffer.data(), .data_type = VELTDataTypeUInt8};
      for (size_t end = required_size; end <= buffer.size();
           end += required_size, unused_memory.data = static_cast<std::byte*>(unused_memory.data) + required_size)
        if (!overlaps_any(unused_memory, {&attention_.queries, &attention_.keys, &attention_.values, &attention_.scale,
                                          &attention_.boolean_mask, &attention_.fill_value, &attention_.additive_mask,
                                          &attention_.bias, &attention_.out}))
          return unused_memory.data;
      return nullptr;
    };
    void* unused_memory = find_unused_memory(attention_.score_buffer);
    if (!unused_memory && !(unused_memory = find_unused_memory(attention_.weight_buffer))) return false;
    auto* const aligned_start =
        reinterpret_cast<float*>(align_up(reinterpret_cast<uintptr_t>(unused_memory), uintptr_t{64}));
    bias_ = aligned_start;
    packed_keys_ = bias_ + round_up(attention_.score_matmul.columns + 8, 16);
    packed_values_ = packed_keys_ + key_matrix_count * key_layout_.total_floats();
    result_buffer_ = reinterpret_cast<std::byte*>(aligned_start + buffer_floats);
    return true;
  }

  size_t compute_and_count_masked_queries() {            // returns the number of queries for which all keys are masked
    if (attention_.bias.data) {
      const size_t last_dimension = attention_.bias.rank - 1;
      read_column(matrix(attention_.bias, attention_.bias.stride[last_dimension], 0), 0, 0,
                  attention_.score_matmul.columns, bias_);
    }
    if (!has_short_heads_) pack_keys_and_values();
    const size_t tile_count = (attention_.score_matmul.rows - 1) / tile_size_ + 1;
    std::atomic<size_t> fully_masked_queries = 0;
    parallel_apply(heads_.size() * tile_count, threads_, [&](size_t i, size_t) {
      const size_t begin = i % tile_count * tile_size_;
      fully_masked_queries +=
          compute_tile(i / tile_count, begin, std::min(tile_size_, attention_.score_matmul.rows - begin));
    });
    if (buffers_results_)
      parallel_apply(heads_.size(), threads_, [&](size_t i, size_t) {
        for (size_t row = 0; row < attention_.output_matmul.rows; ++row)
          std::memcpy(out_row(i, row), buffered_result_row(i, row),
                      attention_.output_matmul.columns * element_bytes(attention_.out.data_type));
      });
    return fully_masked_queries;
  }

 private:
  // Returns the number of floats for the bias and for the given numbers of packed key and value matrices. Packing
  // always writes groups of 8 elements, so there are some more floats after the last matrix.
  size_t shared_buffer_floats(size_t key_matrix_count, size_t value_matrix_count) const {
    return round_up(attention_.score_matmul.columns + 8, 16) + key_matrix_count * key_layout_.total_floats() +
           value_matrix_count * value_layout_.total_floats() + 16;
  }
  size_t workspace_size(size_t buffer_floats, bool copies_results) const {
    const size_t result_size =
        attention_.output_matmul.rows * attention_.output_matmul.columns * element_bytes(attention_.out.data_type);
    return buffer_floats * sizeof(float) + (copies_results ? heads_.size() * result_size : 0) + 64;
  }

  // Returns the number of queries in a tile if each head has few of them. A tile has all queries of a head, or a part
  // of them if some threads would otherwise be idle at the end. Each tile packs the keys again.
  size_t tile_size_of_short_heads() const {
    size_t tiles = 1;
    while (tiles < 4 && heads_.size() < 4 * threads_ && heads_.size() * tiles % threads_ != 0) tiles *= 2;
    return round_up(ceil_div(attention_.score_matmul.rows, tiles), 8);
  }

  // Replaces the matrix offsets in `heads_` by indices of packed matrices, and returns the number of these matrices.
  // Successive heads that read the same matrix get the same index.
  size_t index_distinct_matrices(size_t attention_head_offsets::* operand) {
    std::vector<size_t>& offsets = operand == &attention_head_offsets::keys ? key_offsets_ : value_offsets_;
    for (attention_head_offsets& head : heads_) {
      if (offsets.empty() || offsets.back() != head.*operand) offsets.push_back(head.*operand);
      head.*operand = offsets.size() - 1;
    }
    return offsets.size();
  }

  static matrix operand_matrix(const view& operand, uint64_t row_stride, bool is_transposed, size_t offset) {
    const auto signed_stride = static_cast<ptrdiff_t>(row_stride);
    return matrix(operand, is_transposed ? 1 : signed_stride, is_transposed ? signed_stride : 1,
                  static_cast<ptrdiff_t>(offset));
  }
  matrix key_matrix(size_t i) const {
    return operand_matrix(attention_.keys, attention_.score_matmul.right_row_stride,
                          !attention_.score_matmul.transpose_y, key_offsets_[i]);
  }
  matrix value_matrix(size_t i) const {
    return operand_matrix(attention_.values, attention_.output_matmul.right_row_stride,
                          !attention_.output_matmul.transpose_y, value_offsets_[i]);
  }
  // Whether the matrix kernels can read a matrix without packing: it must be fp32, contiguous along dimension
  // `contiguous_dimension`, and have a small stride along the other dimension.
  static bool is_readable_in_place(const matrix& operand, size_t contiguous_dimension) {
    return operand.type_index == gemm_type_index(VELTDataTypeFloat32) && operand.stride[contiguous_dimension] == 1 &&
           operand.stride[1 - contiguous_dimension] >= 0 &&
           operand.stride[1 - contiguous_dimension] <= ptrdiff_t{k_block_size};
  }
  void pack_keys_and_values() const {
    const size_t key_chunks = key_offsets_.size() * key_layout_.chunk_count(),
                 value_chunks = reads_values_in_place_ ? 0 : value_offsets_.size() * value_layout_.chunk_count();
    parallel_apply(key_chunks + value_chunks, threads_, [&](size_t i, size_t) {
      const bool is_key = i < key_chunks;
      const packed_layout& layout = is_key ? key_layout_ : value_layout_;
      const size_t chunk = is_key ? i : i - key_chunks, matrix_index = chunk / layout.chunk_count();
      layout.pack_chunk(is_key ? key_matrix(matrix_index) : value_matrix(matrix_index),
                        (is_key ? packed_keys_ : packed_values_) + matrix_index * layout.total_floats(),
                        chunk % layout.chunk_count());
    });
  }

  // --- Tiles: ranges of queries of a head, which begin at a multiple of 8 ---

  struct query_tile {
    size_t head_index, first_query, query_count;
    // Buffers of the thread. Queries and sums may also be in the caller's tensors.
    // - scores: one for each query and key, in blocks of `keys_per_score_block` keys
    // - packed_queries: the queries in fp32, in blocks along the depth
    // - sums: for each query, the sum of the values, weighted by the softmax
    // - softmax_factors: for each query, 1 / (sum of the exponentials of its scores)
    float *scores, *packed_queries, *sums, *softmax_factors;
    const float *packed_keys, *packed_values;
    size_t query_stride, query_block_stride;             // floats between queries, and between blocks along the depth
    size_t sum_stride;                                   // floats between the sums of two queries
  };
  size_t key_block_count() const { return (attention_.score_matmul.columns - 1) / keys_per_score_block + 1; }
  size_t keys_in_block(size_t block) const {
    return std::min(keys_per_score_block, attention_.score_matmul.columns - block * keys_per_score_block);
  }
  size_t score_block_stride() const { return tile_size_ * keys_per_score_block + 16; }  // in floats
  size_t sum_row_size() const { return round_up(attention_.output_matmul.columns, 16) + 16; }

  size_t compute_tile(size_t head_index, size_t first_query, size_t query_count) const {
    query_tile tile = make_tile(head_index, first_query, query_count);
    pack_queries(tile);
    compute_scores(tile);
    const size_t fully_masked_queries = compute_exponentials(tile);
    multiply_by_values(tile);
    if (!has_separate_sums_) return fully_masked_queries;
    const auto convert = gemm_.element_kernels[gemm_type_index(attention_.out.data_type)].convert_from_fp32;
    for (size_t i = 0; i < query_count; ++i)
      convert(
          buffers_results_ ? buffered_result_row(head_index, first_query + i) : out_row(head_index, first_query + i),
          tile.sums + i * tile.sum_stride, attention_.output_matmul.columns);
    return fully_masked_queries;
  }

  query_tile make_tile(size_t head_index, size_t first_query, size_t query_count) const {
    const size_t buffer_sizes[] = {key_block_count() * score_block_stride(),
                                   key_layout_.block_count() * tile_size_ * k_block_size,
                                   tile_size_ * sum_row_size(),
                                   tile_size_,
                                   has_short_heads_ ? key_layout_.total_floats() : 0,
                                   has_short_heads_ ? value_layout_.total_floats() : 0};
    size_t total_floats = 0;
    for (const size_t size : buffer_sizes) total_floats += round_up(size, 16) + 16;
    float* next_buffer = static_cast<float*>(thread_scratch(total_floats * sizeof(float)));
    float* buffers[std::size(buffer_sizes)];
    for (size_t i = 0; i < std::size(buffer_sizes); next_buffer += round_up(buffer_sizes[i++], 16) + 16)
      buffers[i] = next_buffer;
    query_tile tile{head_index,
                    first_query,
                    query_count,
                    buffers[0],
                    buffers[1],
                    buffers[2],
                    buffers[3],
                    buffers[4],
                    buffers[5],
                    k_block_size,
                    tile_size_ * k_block_size,
                    sum_row_size()};
    if (!has_separate_sums_)
      tile.sums = static_cast<float*>(out_row(head_index, first_query)),
      tile.sum_stride = attention_.output_matmul.out_row_stride;
    const auto [queries, keys, values, out] = heads_[head_index];
    if (has_short_heads_) {
      for (size_t i = 0; i < key_layout_.chunk_count(); ++i) key_layout_.pack_chunk(key_matrix(keys), buffers[4], i);
      for (size_t i = 0; i < value_layout_.chunk_count() && !reads_values_in_place_; ++i)
        value_layout_.pack_chunk(value_matrix(values), buffers[5], i);
    } else {
      tile.packed_keys = packed_keys_ + keys * key_layout_.total_floats();
      tile.packed_values = packed_values_ + values * value_layout_.total_floats();
    }
    return tile;
  }

  void compute_scores(const query_tile& tile) const {
    for (size_t key_block = 0; key_block < key_block_count(); ++key_block)
      for (size_t k_block = 0; k_block < key_layout_.block_count(); ++k_block) {
        gemm_panel_batch product = key_layout_.make_product_args(
            tile.packed_keys, k_block, key_block * keys_per_score_block, keys_in_block(key_block));
        product.n = tile.query_count;
        product.b = tile.packed_queries + k_block * tile.query_block_stride;
        product.ldb = tile.query_stride;
        product.output = gemm_output::partial_sums(tile.scores + key_block * score_block_stride(), keys_per_score_block,
                                                   k_block > 0);
        if (attention_.bias.data && k_block + 1 == key_layout_.block_count())
          product.output.bias = bias_ + key_block * keys_per_score_block;
        gemm_.multiply_panels(product);
      }
  }

  // Replaces the scores by their exponentials. Returns the number of queries for which all keys are masked.
  size_t compute_exponentials(const query_tile& tile) const {
    std::array<const void*, max_tile_queries> boolean_rows, additive_rows;
    return score_kernels_.compute_exponentials(
        {.scores = tile.scores,
         .block_stride = score_block_stride(),
         .queries = tile.query_count,
         .keys = attention_.score_matmul.columns,
         .scale = attention_.scale.data,
         .divides_by_scale = attention_.divides_by_scale,
         .boolean_mask = find_mask_rows(tile, attention_.boolean_mask, boolean_rows),
         .fill_value = attention_.fill_value.data,
         .fills_where_true = attention_.filled_mask_value,
         .additive_mask = find_mask_rows(tile, attention_.additive_mask, additive_rows)},
        tile.softmax_factors);
  }
  score_mask find_mask_rows(const query_tile& tile, const view& mask,
                            std::array<const void*, max_tile_queries>& row_pointers) const {
    if (!mask.data) return {};
    for (size_t i = 0; i < tile.query_count; ++i) {
      const size_t row = tile.head_index * attention_.score_matmul.rows + tile.first_query + i;
      row_pointers[i] = matrix(mask, 0, 0, compute_element_offset(mask, row * attention_.score_matmul.columns)).data;
    }
    return {row_pointers.data(), mask.stride[mask.rank - 1] == 0};
  }

  void multiply_by_values(const query_tile& tile) const {
    // The matrix kernels add products in another order for the rows after the last full group of 8. So these rows are
    // multiplied separately. The last group may extend into the next head, whose results are overwritten later or never
    // read.
    const size_t first_row =
                     tile.head_index * attention_.output_matmul.rows % attention_.merged_rows + tile.first_query,
                 rows_in_full_groups = attention_.merged_rows / 8 * 8,
                 queries_in_full_groups =
                     std::min(tile.query_count, rows_in_full_groups - std::min(first_row, rows_in_full_groups));
    if (queries_in_full_groups % 8 == 0) return multiply_by_values(tile, 0, tile.query_count, tile.query_count);
    multiply_by_values(tile, 0, queries_in_full_groups, round_up(queries_in_full_groups, 8));
    if (queries_in_full_groups < tile.query_count)
      multiply_by_values(tile, queries_in_full_groups, tile.query_count - queries_in_full_groups,
                         tile.query_count - queries_in_full_groups);
  }
  void multiply_by_values(const query_tile& tile, size_t first_query, size_t query_count,
                          size_t padded_query_count) const {
    for (size_t key_block = 0; key_block < key_block_count(); ++key_block) {
      float* const weights = tile.scores + key_block * score_block_stride() + first_query * keys_per_score_block;
      score_kernels_.scale_scores(weights, query_count, keys_in_block(key_block), tile.softmax_factors + first_query);
      gemm_panel_batch product =
          value_layout_.make_product_args(tile.packed_values, key_block, 0, attention_.output_matmul.columns);
      if (reads_values_in_place_) {
        const matrix values = value_matrix(heads_[tile.head_index].values);
        product.a = reinterpret_cast<const float*>(values.element_ptr(0, key_block * k_block_size));
        product.a_micropanel_stride = micropanel_rows, product.a_k_stride = static_cast<size_t>(values.stride[1]);
      }
      product.n = padded_query_count;
      product.b = weights;
      product.output =
          gemm_output::partial_sums(tile.sums + first_query * tile.sum_stride, tile.sum_stride, key_block > 0);
      gemm_.multiply_panels(product);
    }
  }

  void pack_queries(query_tile& tile) const {
    const auto stride = static_cast<ptrdiff_t>(attention_.score_matmul.left_row_stride);
    const bool is_transposed = attention_.score_matmul.transpose_x;
    const matrix queries(attention_.queries, is_transposed ? 1 : stride, is_transposed ? stride : 1,
                         static_cast<ptrdiff_t>(heads_[tile.head_index].queries));
    if (is_readable_in_place(queries, 1)) {
      tile.packed_queries = reinterpret_cast<float*>(queries.element_ptr(tile.first_query, 0));
      tile.query_stride = static_cast<size_t>(queries.stride[0]), tile.query_block_stride = k_block_size;
      return;
    }
    for (size_t k_block = 0; k_block < key_layout_.block_count(); ++k_block)
      gemm_.element_kernels[queries.type_index].pack_as_fp32(
          {.in = queries.element_ptr(tile.first_query, k_block * k_block_size),
           .column_stride = queries.stride[0],
           .row_stride = queries.stride[1],
           .columns = tile.query_count,
           .rows = key_layout_.depth_in_block(k_block),
           .out = tile.packed_queries + k_block * tile.query_block_stride,
           .out_stride = k_block_size});
  }

  void* out_row(size_t head_index, size_t row) const {
    return matrix(attention_.out, static_cast<ptrdiff_t>(attention_.output_matmul.out_row_stride), 1,
                  static_cast<ptrdiff_t>(heads_[head_index].out))
        .element_ptr(row, 0);
  }
  void* buffered_result_row(size_t head_index, size_t row) const {
    return result_buffer_ + (head_index * attention_.output_matmul.rows + row) * attention_.output_matmul.columns *
                                element_bytes(attention_.out.data_type);
  }

  const gemm_kernels& gemm_ = select_kernels_for_cpu(gemm_table);
  const attention_operations& attention_;
  const score_kernels& score_kernels_ =
      select_kernels_for_cpu(score_table)[type_list<float, half, bf16>::index_of(attention_.score_shape.data_type)];
  std::vector<attention_head_offsets> heads_;
  std::vector<size_t> key_offsets_, value_offsets_;      // offsets of the matrices that must be packed, in elements
  const packed_layout key_layout_, value_layout_;
  const size_t threads_;
  const bool has_short_heads_;                           // true: each thread packs the keys of its own heads
  const size_t tile_size_;                               // number of queries in a tile
  bool buffers_results_ = false;                         // the output overlaps operands that are still read
  bool has_separate_sums_ = false;                       // sums have their own buffer, and are converted afterwards
  bool reads_values_in_place_ = false;                   // the values already have the layout of the kernels
  float *bias_ = nullptr, *packed_keys_ = nullptr, *packed_values_ = nullptr;
  std::byte* result_buffer_ = nullptr;
};

}  // namespace

// Whether a head has so many scores that not writing them to memory is faster. For smaller heads, the operands take
// more memory than the scores. If there are very many heads, it takes too long to list them.
static bool is_large_head(const attention_operations& attention) {
  return attention.score_matmul.rows * attention.score_matmul.columns >= 1 << 12;
}
static bool has_few_large_heads(const attention_operations& attention) {
  constexpr size_t max_heads = 1 << 18;
  return is_large_head(attention) &&
         element_count(attention.score_shape) / (attention.score_matmul.rows * attention.score_matmul.columns) <=
             max_heads;
}

FusedMemory plan_fused_attention(const GraphInternal& context,
                                 std::span<const IR::SerializedOperationV3> operations) {
  attention_operations attention;
  if (!may_be_attention(operations) || !match_attention(context, operations, attention, true) ||
      !has_few_large_heads(attention) ||
      !allows_fusion(context, get_storage_root(context, get_op_outputs(context, operations[0])[0]).subgraph))
    return {};
  std::vector<attention_head_offsets> heads = compute_head_offsets(attention);
  if (heads.empty()) return {};
  return {attention.operation_count, fused_attention(attention, std::move(heads)).max_workspace_size()};
}

size_t run_fused_attention(const OpCall& call, std::span<const IR::SerializedOperationV3> following_ops) {
  const std::span operations(&call.op, following_ops.size() + 1);
  if (!may_be_attention(operations)) return 0;
  attention_operations attention;
  if (!match_attention(call.context, operations, attention)) return 0;
  const size_t min_keys = resolve_thread_count(attention.score_matmul.single_thread) == 1 ? 64 : 32;
  // with fewer keys, separate operations are faster
  if (attention.score_matmul.columns < min_keys && !is_large_head(attention)) return 0;
  std::vector<attention_head_offsets> heads = compute_head_offsets(attention);
  if (heads.empty()) return 0;
  fused_attention computation(attention, std::move(heads));
  if (!computation.allocate_from_workspace()) return 0;
  if (computation.compute_and_count_masked_queries() > 0)
    platform::log("VELT SoftMax: sum result shouldn't be 0, something is wrong\n");
  return attention.operation_count;
}

}  // namespace velt
