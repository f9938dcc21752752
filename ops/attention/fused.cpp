// Attention that a graph spells out: queries times keys, a scale, a mask, a softmax, times values. Each of these
// operations writes all scores of all heads. Here, 64 queries meet all keys at a time, and their scores stay in a
// thread's caches. Sums follow the same order, and every step rounds as its operation does, so that results are the
// same bits.
//
// The place of the scores or of the weights in the workspace takes the keys and values, arranged for the products, and
// nothing else of it is touched: where it would be large, it is reserved for these alone. What lies as they want it is
// read and written where it lies.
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

// At a time: fewer where threads would go without, more of short heads.
constexpr size_t usual_queries = 64, least_queries = 32, most_queries = 256;

// A matrix of `rows` times `depth` elements as the products want their first operand: in blocks of the depth, each with
// its full groups of 8 rows, and then the others.
struct packed_shape {
  size_t rows, depth;

  size_t blocks() const { return (depth - 1) / block_depth + 1; }
  size_t depth_of(size_t block) const { return std::min(block_depth, depth - block * block_depth); }
  // Groups are a cache line further apart than their size, see micropanel_stride.
  size_t group_size() const { return micropanel_rows * std::min(block_depth, depth) + 16; }
  size_t whole() const { return rows / 8 * 8; }
  size_t groups_size() const { return (whole() + micropanel_rows - 1) / micropanel_rows * group_size(); }
  size_t block_size() const { return groups_size() + (rows % 8) * block_depth; }
  size_t size() const { return blocks() * block_size(); }

  // Packing falls into pieces: some rows of a block each.
  static constexpr size_t piece_rows = 256;
  size_t pieces() const { return blocks() * ceil_div(rows, piece_rows); }
  void pack(const matrix& from, float* to, size_t piece) const {
    const auto pack = for_this_processor(gemm_table).for_type[from.type_index].pack;
    const size_t b = piece % blocks(), p = b * block_depth, first = piece / blocks() * piece_rows,
                 end = std::min(rows, first + piece_rows), whole_end = std::min(whole(), end);
    to += b * block_size();
    if (first < whole_end)
      pack({.in = from.element_ptr(first, p),
            .column_stride = from.stride[1],
            .row_stride = from.stride[0],
            .columns = depth_of(b),
            .rows = whole_end - first,
            .out = to + first / micropanel_rows * group_size(),
            .out_stride = micropanel_rows,
            .out_group_stride = group_size()});
    if (whole_end < end)
      pack({.in = from.element_ptr(whole_end, p),
            .column_stride = from.stride[0],
            .row_stride = from.stride[1],
            .columns = end - whole_end,
            .rows = depth_of(b),
            .out = to + groups_size(),
            .out_stride = block_depth});
  }

  // Rows from `first` on, a multiple of 16, of a block.
  gemm_panel_batch block(const float* packed, size_t b, size_t first, size_t count) const {
    packed += b * block_size();
    const float* const groups = packed + first / micropanel_rows * group_size();
    return {{{.m = count, .depth = depth_of(b), .output = {}}, groups, group_size()}, {}, packed + groups_size()};
  }
};

// --- The run -----------------------------------------------------------------------------------------------------

class joined_run {
 public:
  joined_run(const attention_steps& steps, std::vector<attention_head> heads)
      : s_(steps),
        heads_(std::move(heads)),
        keys_{s_.scores.columns, s_.scores.inner},
        values_{s_.output.columns, s_.output.inner},
        threads_(thread_count_for(s_.scores.single_thread || s_.output.single_thread)),
        is_short_(heads_.size() >= threads_ && std::max(s_.scores.rows, s_.scores.columns) <= most_queries),
        height_(is_short_ ? height_of_short_heads()
                          : std::clamp<size_t>((size_t{1} << 20) / s_.scores.columns / 8 * 8, 8,
                                               std::clamp(round_up(s_.scores.rows * heads_.size() / threads_ / 4, 8),
                                                          least_queries, usual_queries))) {}

  // Bytes for what the threads share, wherever operands will lie and however many threads there will be. The last keys
  // take more than those of a whole group. They count as 7, so that a workspace for more keys will do for fewer.
  size_t most_room() {
    const size_t keys = number_places(&attention_head::keys), values = number_places(&attention_head::values);
    const packed_shape most_keys = {keys_.rows | 7, keys_.depth};
    return room_for(shared_floats(0, values) + keys * most_keys.size(), true);
  }

  // False when there is no room for what the threads share.
  bool find_room() {
    const size_t keys = number_places(&attention_head::keys), values = number_places(&attention_head::values);
    const auto meets = [](const view& v, std::initializer_list<const view*> others) {
      return std::ranges::any_of(others, [&](const view* other) { return overlap(v, *other); });
    };
    copies_results_ = meets(s_.out, {&s_.queries, &s_.scale, &s_.condition, &s_.filling, &s_.mask}) ||
                      (is_short_ && meets(s_.out, {&s_.keys, &s_.values}));
    const bool fills_groups = s_.joined_rows != s_.output.rows && s_.output.rows % 8 != 0;
    has_sums_ = copies_results_ || fills_groups || s_.out.data_type != VELTDataTypeFloat32;
    values_lie_ = lies_densely(values_at(0), 0) && s_.output.columns % 8 == 0 && !overlap(s_.out, s_.values);
    const size_t floats = is_short_ ? shared_floats(0, 0) : shared_floats(keys, values_lie_ ? 0 : values),
                 needed = room_for(floats, copies_results_);
    // Steps that don't work in place leave that of the scores to results; operands may lie in that of the weights.
    const auto find_piece = [&](std::span<std::byte> room) -> void* {
      view piece{.rank = 1, .size = {needed}, .stride = {1}, .data = room.data(), .data_type = VELTDataTypeUInt8};
      for (size_t end = needed; end <= room.size();
           end += needed, piece.data = static_cast<std::byte*>(piece.data) + needed)
        if (!meets(piece, {&s_.queries, &s_.keys, &s_.values, &s_.scale, &s_.condition, &s_.filling, &s_.mask,
                           &s_.bias, &s_.out}))
          return piece.data;
      return nullptr;
    };
    void* piece = find_piece(s_.scores_room);
    if (!piece && !(piece = find_piece(s_.weights_room))) return false;
    auto* const start = reinterpret_cast<float*>(align_up(reinterpret_cast<uintptr_t>(piece), uintptr_t{64}));
    bias_ = start;
    packed_keys_ = bias_ + round_up(s_.scores.columns + 8, 16);
    packed_values_ = packed_keys_ + keys * keys_.size();
    results_ = reinterpret_cast<std::byte*>(start + floats);
    return true;
  }

  size_t run() {                                         // queries without any key
    if (s_.bias.data) {
      const size_t last = s_.bias.rank - 1;
      read_column(matrix(s_.bias, s_.bias.stride[last], 0), 0, 0, s_.scores.columns, bias_);
    }
    if (!is_short_) pack_all();
    const size_t tiles = (s_.scores.rows - 1) / height_ + 1;
    std::atomic<size_t> without_keys = 0;
    parallel_apply(heads_.size() * tiles, threads_, [&](size_t i, size_t) {
      const size_t begin = i % tiles * height_;
      without_keys += attend(i / tiles, begin, std::min(height_, s_.scores.rows - begin));
    });
    if (copies_results_)
      parallel_apply(heads_.size(), threads_, [&](size_t i, size_t) {
        for (size_t row = 0; row < s_.output.rows; ++row)
          std::memcpy(out_row(i, row), result_row(i, row), s_.output.columns * element_bytes(s_.out.data_type));
      });
    return without_keys;
  }

 private:
  // The bias, and so many packed matrices. Packing writes whole groups: something may follow the last one.
  size_t shared_floats(size_t keys, size_t values) const {
    return round_up(s_.scores.columns + 8, 16) + keys * keys_.size() + values * values_.size() + 16;
  }
  size_t room_for(size_t floats, bool copies_results) const {
    const size_t result = s_.output.rows * s_.output.columns * element_bytes(s_.out.data_type);
    return floats * sizeof(float) + (copies_results ? heads_.size() * result : 0) + 64;
  }

  // All queries of a head, or some where threads would wait for the last heads: keys are packed for each part.
  size_t height_of_short_heads() const {
    size_t parts = 1;
    while (parts < 4 && heads_.size() < 4 * threads_ && heads_.size() * parts % threads_ != 0) parts *= 2;
    return round_up(ceil_div(s_.scores.rows, parts), 8);
  }

  // Offsets become numbers of packed matrices: neighbours that share one have the same. Answers how many there are.
  size_t number_places(size_t attention_head::* operand) {
    std::vector<size_t>& offsets = operand == &attention_head::keys ? key_offsets_ : value_offsets_;
    for (attention_head& each : heads_) {
      if (offsets.empty() || offsets.back() != each.*operand) offsets.push_back(each.*operand);
      each.*operand = offsets.size() - 1;
    }
    return offsets.size();
  }

  static matrix arranged(const view& from, uint64_t stride, bool is_turned, size_t offset) {
    const auto step = static_cast<ptrdiff_t>(stride);
    return matrix(from, is_turned ? 1 : step, is_turned ? step : 1, static_cast<ptrdiff_t>(offset));
  }
  matrix keys_at(size_t i) const {
    return arranged(s_.keys, s_.scores.right_row_stride, !s_.scores.transpose_y, key_offsets_[i]);
  }
  matrix values_at(size_t i) const {
    return arranged(s_.values, s_.output.right_row_stride, !s_.output.transpose_y, value_offsets_[i]);
  }
  // Whether neighbours along `d` are neighbours in memory, and nearly all of it.
  static bool lies_densely(const matrix& x, size_t d) {
    return x.type_index == gemm_type_index(VELTDataTypeFloat32) && x.stride[d] == 1 && x.stride[1 - d] >= 0 &&
           x.stride[1 - d] <= ptrdiff_t{block_depth};
  }
  void pack_all() const {
    const size_t of_keys = key_offsets_.size() * keys_.pieces(),
                 of_values = values_lie_ ? 0 : value_offsets_.size() * values_.pieces();
    parallel_apply(of_keys + of_values, threads_, [&](size_t i, size_t) {
      const bool is_key = i < of_keys;
      const packed_shape& shape = is_key ? keys_ : values_;
      const size_t piece = is_key ? i : i - of_keys, at = piece / shape.pieces();
      shape.pack(is_key ? keys_at(at) : values_at(at), (is_key ? packed_keys_ : packed_values_) + at * shape.size(),
                 piece % shape.pieces());
    });
  }

  // --- Some queries of a head, from a multiple of 8 on ---

  struct tile {
    size_t head, first, count;
    // Of the thread: scores in blocks of keys, packed queries, sums of values, and what makes weights of exponentials.
    float *scores, *queries, *sums, *factors;
    const float *keys, *values;                          // packed
    size_t query_step, query_block;                      // from query to query, and between blocks of their depth
    size_t sum_step;                                     // from query to query
  };
  size_t key_blocks() const { return (s_.scores.columns - 1) / score_block + 1; }
  size_t keys_of(size_t block) const { return std::min(score_block, s_.scores.columns - block * score_block); }
  size_t scores_step() const { return height_ * score_block + 16; }       // from block to block
  size_t sums_column() const { return round_up(s_.output.columns, 16) + 16; }

  size_t attend(size_t head, size_t first, size_t count) const {
    tile t = make_tile(head, first, count);
    arrange_queries(t);
    compare(t);
    const size_t without_keys = weigh(t);
    add_values(t);
    if (!has_sums_) return without_keys;
    const auto narrow = products_.for_type[gemm_type_index(s_.out.data_type)].convert_from_fp32;
    for (size_t i = 0; i < count; ++i)
      narrow(copies_results_ ? result_row(head, first + i) : out_row(head, first + i), t.sums + i * t.sum_step,
             s_.output.columns);
    return without_keys;
  }

  tile make_tile(size_t head, size_t first, size_t count) const {
    const size_t sizes[] = {key_blocks() * scores_step(), keys_.blocks() * height_ * block_depth,
                            height_ * sums_column(),      height_,
                            is_short_ ? keys_.size() : 0, is_short_ ? values_.size() : 0};
    size_t all = 0;
    for (const size_t size : sizes) all += round_up(size, 16) + 16;
    float* next = static_cast<float*>(thread_scratch(all * sizeof(float)));
    float* parts[std::size(sizes)];
    for (size_t i = 0; i < std::size(sizes); next += round_up(sizes[i++], 16) + 16) parts[i] = next;
    tile t{head, first, count, parts[0], parts[1], parts[2], parts[3], parts[4], parts[5],
           block_depth, height_ * block_depth, sums_column()};
    if (!has_sums_) t.sums = static_cast<float*>(out_row(head, first)), t.sum_step = s_.output.out_row_stride;
    const auto [queries, keys, values, out] = heads_[head];
    if (is_short_) {
      for (size_t i = 0; i < keys_.pieces(); ++i) keys_.pack(keys_at(keys), parts[4], i);
      for (size_t i = 0; i < values_.pieces() && !values_lie_; ++i) values_.pack(values_at(values), parts[5], i);
    } else {
      t.keys = packed_keys_ + keys * keys_.size();
      t.values = packed_values_ + values * values_.size();
    }
    return t;
  }

  void compare(const tile& t) const {
    for (size_t b = 0; b < key_blocks(); ++b)
      for (size_t p = 0; p < keys_.blocks(); ++p) {
        gemm_panel_batch product = keys_.block(t.keys, p, b * score_block, keys_of(b));
        product.n = t.count;
        product.b = t.queries + p * t.query_block;
        product.ldb = t.query_step;
        product.output = gemm_output::partial_sums(t.scores + b * scores_step(), score_block, p > 0);
        if (s_.bias.data && p + 1 == keys_.blocks()) product.output.bias = bias_ + b * score_block;
        products_.multiply(product);
      }
  }

  // Scores become exponentials. Answers how many queries have none.
  size_t weigh(const tile& t) const {
    std::array<const void*, most_queries> conditions, masks;
    return softmax_.exponentials({.scores = t.scores,
                                  .block = scores_step(),
                                  .queries = t.count,
                                  .keys = s_.scores.columns,
                                  .scale = s_.scale.data,
                                  .is_divided = s_.is_divided,
                                  .conditions = find_rows(t, s_.condition, conditions),
                                  .filling = s_.filling.data,
                                  .hides = s_.hides,
                                  .added = find_rows(t, s_.mask, masks)},
                                 t.factors);
  }
  score_masks find_rows(const tile& t, const view& mask, std::array<const void*, most_queries>& rows) const {
    if (!mask.data) return {};
    for (size_t i = 0; i < t.count; ++i) {
      const size_t row = t.head * s_.scores.rows + t.first + i;
      rows[i] = matrix(mask, 0, 0, compute_element_offset(mask, row * s_.scores.columns)).data;
    }
    return {rows.data(), mask.stride[mask.rank - 1] == 0};
  }

  void add_values(const tile& t) const {
    // The last rows of a product, after its full groups of 8, have another order of sums. A group may end in the next
    // head: what it adds there is overwritten, or never read.
    const size_t first = t.head * s_.output.rows % s_.joined_rows + t.first, whole = s_.joined_rows / 8 * 8,
                 grouped = std::min(t.count, whole - std::min(first, whole));
    if (grouped % 8 == 0) return add_values(t, 0, t.count, t.count);
    add_values(t, 0, grouped, round_up(grouped, 8));
    if (grouped < t.count) add_values(t, grouped, t.count - grouped, t.count - grouped);
  }
  void add_values(const tile& t, size_t first, size_t count, size_t columns) const {
    for (size_t b = 0; b < key_blocks(); ++b) {
      float* const weights = t.scores + b * scores_step() + first * score_block;
      softmax_.normalise(weights, count, keys_of(b), t.factors + first);
      gemm_panel_batch product = values_.block(t.values, b, 0, s_.output.columns);
      if (values_lie_) {
        const matrix values = values_at(heads_[t.head].values);
        product.a = reinterpret_cast<const float*>(values.element_ptr(0, b * block_depth));
        product.a_group = micropanel_rows, product.a_step = static_cast<size_t>(values.stride[1]);
      }
      product.n = columns;
      product.b = weights;
      product.output = gemm_output::partial_sums(t.sums + first * t.sum_step, t.sum_step, b > 0);
      products_.multiply(product);
    }
  }

  void arrange_queries(tile& t) const {
    const auto stride = static_cast<ptrdiff_t>(s_.scores.left_row_stride);
    const bool is_turned = s_.scores.transpose_x;
    const matrix from(s_.queries, is_turned ? 1 : stride, is_turned ? stride : 1,
                      static_cast<ptrdiff_t>(heads_[t.head].queries));
    if (lies_densely(from, 1)) {
      t.queries = reinterpret_cast<float*>(from.element_ptr(t.first, 0));
      t.query_step = static_cast<size_t>(from.stride[0]), t.query_block = block_depth;
      return;
    }
    for (size_t p = 0; p < keys_.blocks(); ++p)
      products_.for_type[from.type_index].pack({.in = from.element_ptr(t.first, p * block_depth),
                                                .column_stride = from.stride[0],
                                                .row_stride = from.stride[1],
                                                .columns = t.count,
                                                .rows = keys_.depth_of(p),
                                                .out = t.queries + p * t.query_block,
                                                .out_stride = block_depth});
  }

  void* out_row(size_t index, size_t row) const {
    return matrix(s_.out, static_cast<ptrdiff_t>(s_.output.out_row_stride), 1,
                  static_cast<ptrdiff_t>(heads_[index].out))
        .element_ptr(row, 0);
  }
  void* result_row(size_t index, size_t row) const {
    return results_ + (index * s_.output.rows + row) * s_.output.columns * element_bytes(s_.out.data_type);
  }

  const gemm_kernels& products_ = for_this_processor(gemm_table);
  const attention_steps& s_;
  const score_kernels& softmax_ =
      for_this_processor(score_table)[type_list<float, half, bf16>::index(s_.place.data_type)];
  std::vector<attention_head> heads_;
  std::vector<size_t> key_offsets_, value_offsets_;      // of packed matrices
  const packed_shape keys_, values_;
  const size_t threads_;
  const bool is_short_;                                  // a thread takes all queries of a head, and packs its keys
  const size_t height_;                                  // queries at a time
  bool copies_results_ = false;                          // they would overwrite what is still read
  bool has_sums_ = false;                                // apart from the results
  bool values_lie_ = false;                              // as products want them
  float *bias_ = nullptr, *packed_keys_ = nullptr, *packed_values_ = nullptr;
  std::byte* results_ = nullptr;
};

}  // namespace

// Whether it pays to leave out the scores. Small heads have larger operands, and very many take long to list.
static bool is_large_head(const attention_steps& s) { return s.scores.rows * s.scores.columns >= 1 << 12; }
static bool has_few_large_heads(const attention_steps& s) {
  constexpr size_t most_heads = 1 << 18;
  return is_large_head(s) && element_count(s.place) / (s.scores.rows * s.scores.columns) <= most_heads;
}

FusedMemory plan_fused_attention(const GraphInternal& context,
                                 std::span<const IR::SerializedOperationV3> operations) {
  attention_steps steps;
  if (!may_be_attention(operations) || !read_steps(context, operations, steps, true) || !has_few_large_heads(steps) ||
      !joins_operations(context, get_storage_root(context, get_op_outputs(context, operations[0])[0]).subgraph))
    return {};
  std::vector<attention_head> heads = list_heads(steps);
  if (heads.empty()) return {};
  return {steps.operations, joined_run(steps, std::move(heads)).most_room()};
}

size_t run_fused_attention(const OpCall& call, std::span<const IR::SerializedOperationV3> behind) {
  const std::span operations(&call.op, behind.size() + 1);
  if (!may_be_attention(operations)) return 0;
  attention_steps steps;
  if (!read_steps(call.context, operations, steps)) return 0;
  const size_t least_keys = thread_count_for(steps.scores.single_thread) == 1 ? 64 : 32;
  if (steps.scores.columns < least_keys && !is_large_head(steps)) return 0;        // the operations are faster
  std::vector<attention_head> heads = list_heads(steps);
  if (heads.empty()) return 0;
  joined_run run(steps, std::move(heads));
  if (!run.find_room()) return 0;
  if (run.run() > 0) platform::log("VELT SoftMax: sum result shouldn't be 0, something is wrong\n");
  return steps.operations;
}

}  // namespace velt
