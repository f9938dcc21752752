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
#include "foundation/thread_scratch.h"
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

// The layout of packed keys or values, a matrix of rows x depth. The matrix is split into blocks along the depth. Each
// block begins with micropanels of 16 rows, of which the last one may have only 8. They are followed by the last rows %
// 8 rows.
struct packed_layout {
  size_t rows, depth;

  size_t block_count() const { return ceil_div(depth, k_block_size); }
  size_t depth_in_block(size_t block) const { return std::min(k_block_size, depth - block * k_block_size); }
  // The stride of micropanels is one cache line larger than a micropanel: a power of two would map all micropanels to
  // the same cache sets.
  size_t floats_per_micropanel() const { return micropanel_rows * std::min(k_block_size, depth) + 16; }
  size_t rows_in_micropanels() const { return rows / 8 * 8; }
  size_t floats_of_micropanels() const {
    return round_up(rows_in_micropanels(), micropanel_rows) / micropanel_rows * floats_per_micropanel();
  }
  size_t floats_per_block() const { return floats_of_micropanels() + (rows % 8) * k_block_size; }
  size_t total_floats() const { return block_count() * floats_per_block(); }

  // Threads pack a block of keys or values in chunks of up to 256 rows.
  static constexpr size_t rows_per_chunk = 256;
  size_t chunk_count() const { return block_count() * ceil_div(rows, rows_per_chunk); }
  // Packs a chunk of `source`, the matrix of rows x depth, as fp32. `packed` is the start of the whole packed matrix. A
  // chunk has up to 256 rows of one block along the depth. Chunks of the same rows have successive indices: with two
  // blocks, chunk 3 has rows 256 to 511 of block 1.
  void pack_chunk(const matrix& source, float* packed, size_t chunk) const {
    const size_t k_block = chunk % block_count(), first_k = k_block * k_block_size;
    const size_t first_row = chunk / block_count() * rows_per_chunk;
    const size_t end_row = std::min(rows, first_row + rows_per_chunk);
    const size_t micropanel_end_row = std::min(rows_in_micropanels(), end_row);
    const auto pack_as_fp32 = select_kernels_for_cpu(gemm_table).element_kernels[source.type_index].pack_as_fp32;
    float* const out = packed + k_block * floats_per_block();
    // Full groups of 8 rows are stored in micropanels, in which the elements of 16 rows are contiguous for each column.
    if (first_row < micropanel_end_row)
      pack_as_fp32({.in = source.element_ptr(first_row, first_k),
                    .column_stride = source.stride[1],
                    .row_stride = source.stride[0],
                    .columns = depth_in_block(k_block),
                    .rows = micropanel_end_row - first_row,
                    .out = out + first_row / micropanel_rows * floats_per_micropanel(),
                    .out_stride = micropanel_rows,
                    .out_micropanel_stride = floats_per_micropanel()});
    // The last rows are stored one after another, as columns of the transposed matrix.
    if (micropanel_end_row < end_row)
      pack_as_fp32({.in = source.element_ptr(micropanel_end_row, first_k),
                    .column_stride = source.stride[0],
                    .row_stride = source.stride[1],
                    .columns = end_row - micropanel_end_row,
                    .rows = depth_in_block(k_block),
                    .out = out + floats_of_micropanels(),
                    .out_stride = k_block_size});
  }

  // Returns the arguments of a matrix product that reads some rows of block `k_block` of the packed keys or values.
  // `first_row` must be a multiple of 16.
  gemm_panel_batch make_product_args(const float* packed, size_t k_block, size_t first_row, size_t row_count) const {
    const float* const block = packed + k_block * floats_per_block();
    gemm_panel_batch product{};
    product.m = row_count;
    product.k = depth_in_block(k_block);
    product.a = block + first_row / micropanel_rows * floats_per_micropanel();
    product.a_micropanel_stride = floats_per_micropanel();
    product.a_tail_rows = block + floats_of_micropanels();
    return product;
  }
};

// Replaces the offset of an operand in every head by an index in the returned list of offsets. Successive heads that
// read the same matrix get the same index.
call_vector<size_t> index_distinct_matrices(call_vector<attention_head_offsets>& heads,
                                            size_t attention_head_offsets::* operand) {
  call_vector<size_t> offsets;
  for (attention_head_offsets& head : heads) {
    const size_t offset = head.*operand;
    if (offsets.empty() || offsets.back() != offset) offsets.push_back(offset);
    head.*operand = offsets.size() - 1;
  }
  return offsets;
}

bool overlaps_any(const view& v, std::initializer_list<const view*> others) {
  return std::ranges::any_of(others, [&](const view* other) { return may_overlap(v, *other); });
}

// Whether the matrix kernels can read a matrix without packing: it must be fp32, and have contiguous columns with a
// small distance.
bool is_readable_in_place(const matrix& operand) {
  const ptrdiff_t row_stride = operand.stride[0], column_stride = operand.stride[1];
  return operand.type_index == gemm_type_index(VELTDataTypeFloat32) && row_stride == 1 && column_stride >= 0 &&
         column_stride <= ptrdiff_t{k_block_size};
}

size_t get_thread_count(const attention_operations& attention) {
  const bool single_thread = attention.score_matmul.single_thread || attention.output_matmul.single_thread;
  return single_thread ? 1 : get_global_config().default_thread_count;
}

// --- Execution ---------------------------------------------------------------------------------------------------

// Computes the attention in tiles, which are ranges of queries of one head. A thread processes one tile at a time.
//
// Usually, all threads first pack the keys and values, and then compute the tiles. If there are many heads with few
// queries and keys ("short heads"), each thread packs the keys and values of its tile itself, while they are in its
// caches.
class fused_attention {
 public:
  // `heads` has the offsets of the matrices of each head. Successive heads may read the same keys or values, so
  // `index_distinct_matrices` lists each matrix once, and replaces its offsets in `heads_` by its index in this list.
  // The scores are a matrix [queries, keys], the product of queries and transposed keys. So `score_matmul` has a row
  // for each query, a column for each key, and sums over the elements of a query (`inner`). Values are packed as the
  // matrix [value length, keys].
  fused_attention(const attention_operations& attention, call_vector<attention_head_offsets> heads)
      : attention_(attention),
        heads_(std::move(heads)),
        key_offsets_(index_distinct_matrices(heads_, &attention_head_offsets::keys)),
        value_offsets_(index_distinct_matrices(heads_, &attention_head_offsets::values)),
        query_count_(attention.score_matmul.rows),
        key_count_(attention.score_matmul.columns),
        value_length_(attention.output_matmul.columns),
        key_layout_{.rows = key_count_, .depth = attention.score_matmul.inner},
        value_layout_{.rows = value_length_, .depth = key_count_},
        threads_(get_thread_count(attention)),
        has_short_heads_(heads_.size() >= threads_ && std::max(query_count_, key_count_) <= max_tile_queries),
        tile_size_(has_short_heads_ ? choose_tile_size_of_short_heads() : choose_tile_size_of_long_heads()) {}

  // Returns the size in bytes of the memory that all threads share. It is sufficient for any number of threads, and
  // wherever the operands are in memory. If the number of keys isn't a multiple of 8, the remaining rows take more
  // memory than 8 rows of a micropanel. So 7 remaining rows are assumed, and the size is also sufficient for fewer
  // keys.
  size_t max_workspace_size() const {
    const packed_layout max_keys = {.rows = key_layout_.rows | 7, .depth = key_layout_.depth};
    const size_t packed_floats =
        key_offsets_.size() * max_keys.total_floats() + value_offsets_.size() * value_layout_.total_floats();
    return shared_buffer_floats(packed_floats) * sizeof(float) + result_buffer_size() + workspace_alignment;
  }

  // Finds memory for the buffers that all threads share: the bias, the packed keys and values, and results that can't
  // be written to the output at once, in this order. It is taken from the memory that the graph has reserved for the
  // scores or for the softmax, since the fused operation doesn't store these there. Returns false if neither has enough
  // unused memory. If heads are short, keys and values are packed in the memory of each thread instead.
  bool allocate_from_workspace() {
    choose_buffers();
    const bool packs_keys = !has_short_heads_, packs_values = !has_short_heads_ && !reads_values_in_place_;
    const size_t key_floats = packs_keys ? key_offsets_.size() * key_layout_.total_floats() : 0;
    const size_t value_floats = packs_values ? value_offsets_.size() * value_layout_.total_floats() : 0;
    const size_t buffer_floats = shared_buffer_floats(key_floats + value_floats);
    const size_t required_size =
        buffer_floats * sizeof(float) + (buffers_results_ ? result_buffer_size() : 0) + workspace_alignment;

    void* memory = find_unused_memory(attention_.score_buffer, required_size);
    if (!memory) memory = find_unused_memory(attention_.weight_buffer, required_size);
    if (!memory) return false;
    bias_ = reinterpret_cast<float*>(align_up(reinterpret_cast<uintptr_t>(memory), uintptr_t{workspace_alignment}));
    packed_keys_ = bias_ + bias_floats();
    packed_values_ = packed_keys_ + key_floats;
    result_buffer_ = reinterpret_cast<std::byte*>(bias_ + buffer_floats);
    return true;
  }

  // Computes the attention. Returns the number of queries for which all keys are masked. If heads are short, keys and
  // values aren't packed in advance: `compute_tile` packs those of its head.
  size_t compute_and_count_masked_queries() const {
    if (attention_.bias.data) load_bias();
    if (!has_short_heads_) pack_keys_and_values();
    const size_t tiles_per_head = ceil_div(query_count_, tile_size_);
    std::atomic<size_t> fully_masked_queries = 0;
    parallel_apply(heads_.size() * tiles_per_head, threads_, [&](size_t i, size_t) {
      const size_t first_query = i % tiles_per_head * tile_size_;
      const size_t tile_query_count = std::min(tile_size_, query_count_ - first_query);
      fully_masked_queries += compute_tile(i / tiles_per_head, first_query, tile_query_count);
    });
    if (buffers_results_) copy_buffered_results();
    return fully_masked_queries;
  }

 private:
  // --- Tile sizes ---

  static constexpr size_t max_tile_queries = 256;

  // Returns the number of queries in a tile if heads are short. A tile has all queries of a head, or a part of them if
  // some threads would otherwise be idle at the end. Each tile packs the keys again.
  size_t choose_tile_size_of_short_heads() const {
    constexpr size_t max_tiles_per_head = 4;
    const size_t head_count = heads_.size();
    const bool has_many_heads = head_count >= 4 * threads_;
    if (has_many_heads) return round_up(query_count_, 8);
    size_t tiles_per_head = 1;
    while (tiles_per_head < max_tiles_per_head && head_count * tiles_per_head % threads_ != 0) tiles_per_head *= 2;
    return round_up(ceil_div(query_count_, tiles_per_head), 8);
  }

  // Returns 64 queries for each tile, or fewer if there would be less than four tiles for each thread, or if a tile had
  // too many scores.
  size_t choose_tile_size_of_long_heads() const {
    constexpr size_t default_tile_queries = 64, min_tile_queries = 32, min_tiles_per_thread = 4;
    static_assert(default_tile_queries <= max_tile_queries);
    constexpr size_t max_tile_scores = 1 << 20;
    const size_t queries_per_thread = query_count_ * heads_.size() / threads_;
    const size_t preferred_size = std::clamp(round_up(queries_per_thread / min_tiles_per_thread, 8), min_tile_queries,
                                             default_tile_queries);
    return std::clamp<size_t>(max_tile_scores / key_count_ / 8 * 8, 8, preferred_size);
  }

  // --- Memory that all threads share: the bias, packed keys, packed values, and results ---

  static constexpr size_t workspace_alignment = 64;      // in bytes

  size_t bias_floats() const { return round_up(key_count_ + 8, 16); }
  // Returns the number of floats for the bias and for packed matrices. Packing always writes groups of 8 elements, so
  // there are some more floats after the last matrix.
  size_t shared_buffer_floats(size_t packed_floats) const { return bias_floats() + packed_floats + 16; }
  size_t result_row_size() const { return value_length_ * element_bytes(attention_.out.data_type); }  // in bytes
  size_t result_buffer_size() const { return heads_.size() * query_count_ * result_row_size(); }      // in bytes

  // Decides what must be buffered. This depends on which tensors overlap in memory.
  void choose_buffers() {
    const view& out = attention_.out;
    buffers_results_ =
        overlaps_any(out, {&attention_.queries, &attention_.scale, &attention_.boolean_mask, &attention_.fill_value,
                           &attention_.additive_mask}) ||
        (has_short_heads_ && overlaps_any(out, {&attention_.keys, &attention_.values}));
    // If heads are merged into the rows of one product, the last group of 8 rows can extend into the next head.
    const bool writes_into_next_head = attention_.merged_rows != query_count_ && query_count_ % 8 != 0;
    has_separate_sums_ = buffers_results_ || writes_into_next_head || out.data_type != VELTDataTypeFloat32;
    reads_values_in_place_ = is_readable_in_place(value_matrix(0)) && value_length_ % 8 == 0 &&
                             !may_overlap(out, attention_.values);
  }

  // Returns a part of `buffer` with `size` bytes that doesn't overlap any operand of the attention, or null. `buffer`
  // is the memory that the graph has reserved for the scores or for the softmax. The graph may use the same memory for
  // operands that the separate operations need at another time, such as the output.
  void* find_unused_memory(std::span<std::byte> buffer, size_t size) const {
    for (size_t offset = 0; offset + size <= buffer.size(); offset += size) {
      const view part{.rank = 1,
                      .size = {size},
                      .stride = {1},
                      .data = buffer.data() + offset,
                      .data_type = VELTDataTypeUInt8};
      const bool is_used =
          overlaps_any(part, {&attention_.queries, &attention_.keys, &attention_.values, &attention_.scale,
                              &attention_.boolean_mask, &attention_.fill_value, &attention_.additive_mask,
                              &attention_.bias, &attention_.out});
      if (!is_used) return part.data;
    }
    return nullptr;
  }

  void load_bias() const {
    const ptrdiff_t stride = attention_.bias.stride[attention_.bias.rank - 1];
    const matrix bias_column(attention_.bias, stride, 0);
    read_column(bias_column, {.length = key_count_}, bias_);
  }

  void pack_keys_and_values() const {
    const size_t key_chunks = key_offsets_.size() * key_layout_.chunk_count();
    const size_t value_chunks = reads_values_in_place_ ? 0 : value_offsets_.size() * value_layout_.chunk_count();
    parallel_apply(key_chunks + value_chunks, threads_, [&](size_t i, size_t) {
      if (i < key_chunks) pack_key_chunk(i);
      else pack_value_chunk(i - key_chunks);
    });
  }
  void pack_key_chunk(size_t i) const {
    const size_t matrix_index = i / key_layout_.chunk_count(), chunk = i % key_layout_.chunk_count();
    key_layout_.pack_chunk(key_matrix(matrix_index), packed_keys_ + matrix_index * key_layout_.total_floats(), chunk);
  }
  void pack_value_chunk(size_t i) const {
    const size_t matrix_index = i / value_layout_.chunk_count(), chunk = i % value_layout_.chunk_count();
    value_layout_.pack_chunk(value_matrix(matrix_index), packed_values_ + matrix_index * value_layout_.total_floats(),
                             chunk);
  }

  void copy_buffered_results() const {
    parallel_apply(heads_.size(), threads_, [&](size_t head_index, size_t) {
      for (size_t row = 0; row < query_count_; ++row)
        std::memcpy(out_row(head_index, row), buffered_result_row(head_index, row), result_row_size());
    });
  }

  // --- Matrices of a head ---

  static matrix operand_matrix(const view& operand, uint64_t row_stride, bool is_transposed, size_t offset) {
    const matrix rows(operand, static_cast<ptrdiff_t>(row_stride), 1, static_cast<ptrdiff_t>(offset));
    return is_transposed ? rows.transposed() : rows;
  }
  matrix query_matrix(size_t head_index) const {         // [queries, depth]
    const velt_graph_matmul_params& product = attention_.score_matmul;
    return operand_matrix(attention_.queries, product.left_row_stride, product.transpose_x, heads_[head_index].queries);
  }
  matrix key_matrix(size_t i) const {                    // [keys, depth]
    const velt_graph_matmul_params& product = attention_.score_matmul;
    return operand_matrix(attention_.keys, product.right_row_stride, !product.transpose_y, key_offsets_[i]);
  }
  matrix value_matrix(size_t i) const {                  // [value length, keys]
    const velt_graph_matmul_params& product = attention_.output_matmul;
    return operand_matrix(attention_.values, product.right_row_stride, !product.transpose_y, value_offsets_[i]);
  }
  void* out_row(size_t head_index, size_t row) const {
    const matrix out(attention_.out, static_cast<ptrdiff_t>(attention_.output_matmul.out_row_stride), 1,
                     static_cast<ptrdiff_t>(heads_[head_index].out));
    return out.element_ptr(row, 0);
  }
  void* buffered_result_row(size_t head_index, size_t row) const {
    return result_buffer_ + (head_index * query_count_ + row) * result_row_size();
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
  size_t key_block_count() const { return ceil_div(key_count_, keys_per_score_block); }
  size_t keys_in_block(size_t block) const {
    return std::min(keys_per_score_block, key_count_ - block * keys_per_score_block);
  }
  size_t score_block_stride() const { return tile_size_ * keys_per_score_block + 16; }  // in floats
  size_t sum_row_size() const { return round_up(value_length_, 16) + 16; }

  // Returns the number of queries for which all keys are masked.
  size_t compute_tile(size_t head_index, size_t first_query, size_t query_count) const {
    query_tile tile = make_tile(head_index, first_query, query_count);
    pack_queries(tile);
    compute_scores(tile);
    const size_t fully_masked_queries = compute_exponentials(tile);
    multiply_by_values(tile);
    if (has_separate_sums_) store_sums(tile);
    return fully_masked_queries;
  }

  // Returns a tile whose buffers are in the scratch memory of the thread, one after another. If heads are short, also
  // packs the keys and values of the head there. Otherwise, all threads share them, and the tile points to the matrices
  // of its head. The sums only have a buffer if `has_separate_sums_` is set, and are written directly to the output
  // otherwise.
  query_tile make_tile(size_t head_index, size_t first_query, size_t query_count) const {
    // Packing always writes groups of 8 elements, so there are some more floats after each buffer.
    const auto padded_size = [](size_t floats) { return round_up(floats, 16) + 16; };
    const size_t score_floats = padded_size(key_block_count() * score_block_stride());
    const size_t query_floats = padded_size(key_layout_.block_count() * tile_size_ * k_block_size);
    const size_t sum_floats = padded_size(tile_size_ * sum_row_size());
    const size_t factor_floats = padded_size(tile_size_);
    const size_t key_floats = has_short_heads_ ? padded_size(key_layout_.total_floats()) : 0;
    const size_t value_floats = has_short_heads_ ? padded_size(value_layout_.total_floats()) : 0;
    const size_t total_floats = score_floats + query_floats + sum_floats + factor_floats + key_floats + value_floats;

    float* const scores = static_cast<float*>(thread_scratch(total_floats * sizeof(float)));
    float* const packed_queries = scores + score_floats;
    float* const sums = packed_queries + query_floats;
    float* const softmax_factors = sums + sum_floats;
    float* const packed_keys = softmax_factors + factor_floats;
    float* const packed_values = packed_keys + key_floats;
    const attention_head_offsets& head = heads_[head_index];
    if (has_short_heads_) pack_short_head(head, packed_keys, packed_values);
    return {.head_index = head_index,
            .first_query = first_query,
            .query_count = query_count,
            .scores = scores,
            .packed_queries = packed_queries,
            .sums = has_separate_sums_ ? sums : static_cast<float*>(out_row(head_index, first_query)),
            .softmax_factors = softmax_factors,
            .packed_keys = has_short_heads_ ? packed_keys : packed_keys_ + head.keys * key_layout_.total_floats(),
            .packed_values =
                has_short_heads_ ? packed_values : packed_values_ + head.values * value_layout_.total_floats(),
            .query_stride = k_block_size,
            .query_block_stride = tile_size_ * k_block_size,
            .sum_stride = has_separate_sums_ ? sum_row_size() : attention_.output_matmul.out_row_stride};
  }

  void pack_short_head(const attention_head_offsets& head, float* packed_keys, float* packed_values) const {
    for (size_t i = 0; i < key_layout_.chunk_count(); ++i)
      key_layout_.pack_chunk(key_matrix(head.keys), packed_keys, i);
    if (reads_values_in_place_) return;
    for (size_t i = 0; i < value_layout_.chunk_count(); ++i)
      value_layout_.pack_chunk(value_matrix(head.values), packed_values, i);
  }

  // Packs the queries of a tile as fp32. A query is split into blocks of 128 elements (`k_block_size`), since the
  // matrix kernels sum up to 128 products at a time. Each block of all queries is followed by the next block. If the
  // queries are fp32 already and close enough together, the tile reads them in place.
  void pack_queries(query_tile& tile) const {
    const matrix queries = query_matrix(tile.head_index);
    if (is_readable_in_place(queries.transposed())) {
      tile.packed_queries = reinterpret_cast<float*>(queries.element_ptr(tile.first_query, 0));
      tile.query_stride = static_cast<size_t>(queries.stride[0]);
      tile.query_block_stride = k_block_size;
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

  // Computes the products of the tile's queries and all keys, and adds the bias of the keys. The matrix kernels compute
  // C = A * B, where A has a row for each key, and B a column for each query. They process blocks of 128 keys
  // (`key_block`), and up to 128 elements of each query and key (`k_block`). The sums of successive `k_block`s are
  // added up, and the last one adds the bias.
  void compute_scores(const query_tile& tile) const {
    const size_t last_k_block = key_layout_.block_count() - 1;
    for (size_t key_block = 0; key_block < key_block_count(); ++key_block) {
      const size_t first_key = key_block * keys_per_score_block;
      float* const scores = tile.scores + key_block * score_block_stride();
      for (size_t k_block = 0; k_block <= last_k_block; ++k_block) {
        gemm_panel_batch product =
            key_layout_.make_product_args(tile.packed_keys, k_block, first_key, keys_in_block(key_block));
        product.n = tile.query_count;
        product.b = tile.packed_queries + k_block * tile.query_block_stride;
        product.ldb = tile.query_stride;
        const bool accumulate = k_block > 0;
        product.output = gemm_output::partial_sums(scores, {.ldc = keys_per_score_block, .accumulate = accumulate});
        if (attention_.bias.data && k_block == last_k_block) product.output.bias = bias_ + first_key;
        gemm_.multiply_panels(product);
      }
    }
  }

  // Scales and masks the scores of a tile, and replaces them by their exponentials, without normalizing them. Stores 1
  // / (sum of the exponentials) of each query in `tile.softmax_factors`. A boolean mask replaces scores by `fill_value`
  // where it equals `filled_mask_value`, and an additive mask is added. Returns the number of queries for which all
  // keys are masked.
  size_t compute_exponentials(const query_tile& tile) const {
    std::array<const void*, max_tile_queries> boolean_rows, additive_rows;
    return score_kernels_.compute_exponentials(
        {.scores = tile.scores,
         .block_stride = score_block_stride(),
         .queries = tile.query_count,
         .keys = key_count_,
         .scale = attention_.scale.data,
         .divides_by_scale = attention_.divides_by_scale,
         .boolean_mask = find_mask_rows(tile, attention_.boolean_mask, boolean_rows),
         .fill_value = attention_.fill_value.data,
         .fills_where_true = attention_.filled_mask_value,
         .additive_mask = find_mask_rows(tile, attention_.additive_mask, additive_rows)},
        tile.softmax_factors);
  }

  // Returns the rows of a mask for the queries of a tile. Stores their pointers in `row_pointers`.
  score_mask find_mask_rows(const query_tile& tile, const view& mask,
                            std::array<const void*, max_tile_queries>& row_pointers) const {
    if (!mask.data) return {};
    const size_t first_row = tile.head_index * query_count_ + tile.first_query;
    const matrix mask_start(mask, 0, 0);
    for (size_t i = 0; i < tile.query_count; ++i)
      row_pointers[i] = mask_start.offset_by(compute_element_offset(mask, (first_row + i) * key_count_)).data;
    return {.rows = row_pointers.data(), .is_broadcast = mask.stride[mask.rank - 1] == 0};
  }

  // Normalizes the exponentials, and multiplies them by the values.
  //
  // The matrix kernels compute rows in groups of 8, and add products in another order for the rows after the last full
  // group. The results must be those of the separate operation, which multiplies a matrix of `merged_rows` rows: the
  // queries of one head, or of several heads that share the values. So queries that are in the full groups of that
  // matrix are padded to full groups here:
  //
  //   3 heads with 5 queries   aaaaa bbbbb ccccc   15 rows: the first 8 form a full group, the last 7 don't
  //
  // The queries of a, and the first 3 of b, are padded to 8 each. The results of the padding are overwritten by those
  // of the tile's next queries, or never read.
  void multiply_by_values(const query_tile& tile) const {
    const size_t first_row = tile.head_index * query_count_ % attention_.merged_rows + tile.first_query;
    const size_t rows_in_full_groups = attention_.merged_rows / 8 * 8;
    const size_t remaining_rows = rows_in_full_groups - std::min(first_row, rows_in_full_groups);
    const size_t queries_in_full_groups = std::min(tile.query_count, remaining_rows);
    // Without padding, at most 7 queries follow the full groups. The kernel itself adds their products in the other
    // order.
    const bool needs_padding = queries_in_full_groups % 8 != 0;
    if (!needs_padding) {
      multiply_queries_by_values(tile, {0, tile.query_count}, tile.query_count);
      return;
    }
    const size_t padded_query_count = round_up(queries_in_full_groups, 8);
    multiply_queries_by_values(tile, {0, queries_in_full_groups}, padded_query_count);
    const size_t last_query_count = tile.query_count - queries_in_full_groups;
    if (last_query_count > 0)
      multiply_queries_by_values(tile, {queries_in_full_groups, tile.query_count}, last_query_count);
  }

  // Normalizes the exponentials for a range of the tile's queries, and multiplies them by the values. The matrix
  // kernels compute C = A * B, where A is the matrix of values [value length, keys], and B has the normalized
  // exponentials [keys, queries]. The products of all blocks of 128 keys are added up in `tile.sums`. They are computed
  // for `padded_query_count` queries, of which only those in the range have meaningful results.
  void multiply_queries_by_values(const query_tile& tile, range queries, size_t padded_query_count) const {
    // A block of scores is multiplied by the block of the packed values with the same index.
    static_assert(keys_per_score_block == k_block_size);
    for (size_t key_block = 0; key_block < key_block_count(); ++key_block) {
      float* const weights = tile.scores + key_block * score_block_stride() + queries.begin * keys_per_score_block;
      score_kernels_.scale_scores(weights, queries.size(), keys_in_block(key_block),
                                  tile.softmax_factors + queries.begin);
      gemm_panel_batch product = value_layout_.make_product_args(tile.packed_values, key_block, 0, value_length_);
      if (reads_values_in_place_) {
        const matrix values = value_matrix(heads_[tile.head_index].values);
        product.a = reinterpret_cast<const float*>(values.element_ptr(0, key_block * k_block_size));
        product.a_micropanel_stride = micropanel_rows;
        product.a_k_stride = static_cast<size_t>(values.stride[1]);
      }
      product.n = padded_query_count;
      product.b = weights;
      const bool accumulate = key_block > 0;
      product.output = gemm_output::partial_sums(tile.sums + queries.begin * tile.sum_stride,
                                                 {.ldc = tile.sum_stride, .accumulate = accumulate});
      gemm_.multiply_panels(product);
    }
  }

  // Converts the sums of a tile to the type of the output.
  void store_sums(const query_tile& tile) const {
    const auto convert = gemm_.element_kernels[gemm_type_index(attention_.out.data_type)].convert_from_fp32;
    for (size_t i = 0; i < tile.query_count; ++i) {
      const size_t row = tile.first_query + i;
      void* const result = buffers_results_ ? buffered_result_row(tile.head_index, row) : out_row(tile.head_index, row);
      convert(result, tile.sums + i * tile.sum_stride, value_length_);
    }
  }

  const gemm_kernels& gemm_ = select_kernels_for_cpu(gemm_table);
  const attention_operations& attention_;
  const score_kernels& score_kernels_ =
      select_kernels_for_cpu(score_table)[type_list<float, half, bf16>::index_of(attention_.score_shape.data_type)];
  call_vector<attention_head_offsets> heads_;            // `keys` and `values` are indices in the following lists
  const call_vector<size_t> key_offsets_, value_offsets_;  // offsets of the distinct matrices, in elements
  const size_t query_count_, key_count_;                 // of one head
  const size_t value_length_;                            // number of elements of a value, and of a row of the output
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

// --- When fusion is faster ---------------------------------------------------------------------------------------

// Whether a head has so many scores that not writing them to memory is faster. For smaller heads, the operands take
// more memory than the scores.
bool is_large_head(const attention_operations& attention) {
  constexpr size_t min_scores = 1 << 12;
  return attention.score_matmul.rows * attention.score_matmul.columns >= min_scores;
}

// If there are very many heads, it takes too long to list them.
bool has_few_heads(const attention_operations& attention) {
  constexpr size_t max_heads = 1 << 18;
  const size_t scores_per_head = attention.score_matmul.rows * attention.score_matmul.columns;
  return element_count(attention.score_shape) / scores_per_head <= max_heads;
}

// Whether heads have enough keys. With fewer keys, separate operations are faster.
bool has_enough_keys(const attention_operations& attention) {
  const bool is_single_threaded =
      attention.score_matmul.single_thread || get_global_config().default_thread_count == 1;
  const size_t min_keys = is_single_threaded ? 64 : 32;
  return attention.score_matmul.columns >= min_keys;
}

}  // namespace

// Plans the memory for a later call of `run_fused_attention`, if the operations are an attention: returns their number
// and the size of the memory that the fused operation needs. Heads that are too small for this memory, or too many to
// list, get none. The fusion may still run for small heads, if the memory for their scores happens to be sufficient.
FusedMemory plan_fused_attention(const GraphInternal& context,
                                 std::span<const IR::SerializedOperationV3> operations) {
  if (!may_be_attention(operations)) return {};
  attention_operations attention;
  constexpr bool is_planning = true;
  if (!match_attention(context, operations, attention, is_planning)) return {};
  if (!is_large_head(attention) || !has_few_heads(attention)) return {};
  const IR::TensorId scores = get_op_outputs(context, operations[0])[0];
  // Operations aren't fused if shapes are deduced during the execution, or if each result is inspected or timed.
  if (!allows_fusion(context, get_storage_root(context, scores).subgraph)) return {};
  call_vector<attention_head_offsets> heads = compute_head_offsets(attention);
  if (heads.empty()) return {};
  return {attention.operation_count, fused_attention(attention, std::move(heads)).max_workspace_size()};
}

// Computes the operations of an attention at once, if `call.op` is the first of them. `call.op` is an element of the
// graph's array of operations, and `following_ops` are the elements after it. Returns the number of operations that
// were computed. Returns 0 if the separate operations must run: if they aren't an attention, if they are faster, or if
// there is too little memory.
size_t run_fused_attention(const OpCall& call, std::span<const IR::SerializedOperationV3> following_ops) {
  const std::span operations(&call.op, following_ops.size() + 1);
  if (!may_be_attention(operations)) return 0;
  attention_operations attention;
  if (!match_attention(call.context, operations, attention)) return 0;
  if (!is_large_head(attention) && !has_enough_keys(attention)) return 0;
  call_vector<attention_head_offsets> heads = compute_head_offsets(attention);
  if (heads.empty()) return 0;
  fused_attention computation(attention, std::move(heads));
  if (!computation.allocate_from_workspace()) return 0;
  if (computation.compute_and_count_masked_queries() > 0)
    platform::log("VELT SoftMax: sum result shouldn't be 0, something is wrong\n");
  return attention.operation_count;
}

}  // namespace velt
