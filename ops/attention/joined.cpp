// Attention that a graph spells out: queries times keys, a scale, a mask, a softmax, times values. Each of these
// operations writes all scores of all heads. Here, some queries meet all keys at a time, and their scores stay in a
// thread's caches. Sums follow the same order, and every step rounds as its operation does, so that results are the
// same bits.
//
// The scores' place in the workspace is reserved, whoever writes there: it takes those of the queries at hand.
#include "foundation/config.h"
#include "foundation/message.h"
#include "kernels/attention/score_kernels.h"
#include "kernels/gemm/gemm.h"
#include "ops/attention/attention_steps.h"
#include "ops/data_movement/copy_plan.h"
#include "ops/joined.h"
#include "ops/matmul/product.h"
#include "platform/parallel.h"

#include <algorithm>
#include <array>
#include <atomic>

namespace velt {
namespace {

constexpr size_t usual_queries = 128, most_queries = 256;      // at a time: more of those with few keys
constexpr size_t near_scores = 1 << 17;                        // that a thread's own caches keep
constexpr size_t near_keys = 128;                              // that the first one keeps for all queries

class joined_run {
 public:
  joined_run(const attention_steps& steps, std::vector<attention_head> heads)
      : s_(steps), heads_(std::move(heads)), bytes_(element_bytes(s_.out.data_type)),
        threads_(thread_count_for(s_.scores.single_thread || s_.output.single_thread)), height_(choose_height()) {}

  // False when there is no room for the scores of a thread.
  bool find_room() {
    const std::array read{&s_.queries, &s_.keys, &s_.values, &s_.scale, &s_.condition, &s_.filling, &s_.mask, &s_.bias};
    const auto meets_any = [&](const view& v) {
      return std::ranges::any_of(read, [&](const view* other) { return overlap(v, *other); });
    };
    if (meets_any(s_.place) || overlap(s_.place, s_.out)) return false;
    const auto start = reinterpret_cast<uintptr_t>(s_.place.data), aligned = align_up(start, uintptr_t{64});
    size_t room = element_count(s_.place) * element_bytes(s_.place.data_type) - (aligned - start);
    if (meets_any(s_.out)) {
      const size_t all = align_up(heads_.size() * rows() * s_.output.columns * bytes_, size_t{64});
      if (all > room) return false;
      results_ = reinterpret_cast<std::byte*>(aligned + room - all);
      room -= all;
    }
    scores_ = reinterpret_cast<float*>(aligned);
    threads_ = std::min(threads_, room / (height_ * (step() + 1) * sizeof(float)));
    return threads_ > 0;
  }

  // How many queries are without any key; nothing when a product fails.
  std::optional<size_t> run() const {
    const size_t tiles = pieces_of(rows(), height_);
    std::atomic<size_t> without_keys = 0;
    std::atomic<bool> has_failed = false;
    parallel_apply(heads_.size() * tiles, threads_, [&](size_t i, size_t worker) {
      const size_t first = i % tiles * height_;
      if (!attend(i / tiles, first, std::min(height_, rows() - first), worker, without_keys)) has_failed = true;
    });
    if (has_failed) return std::nullopt;
    for (size_t i = 0; results_ && i < heads_.size(); ++i) {
      const view to = arranged(s_.out, heads_[i].out, rows(), s_.output.columns, s_.output.out_row_stride, false);
      run_copy(*plan_copy(to, results_of(i)), threads_ == 1, to.data, to.data_type, results_of(i).data, to.data_type);
    }
    return without_keys;
  }

 private:
  // Heads fall into more parts where threads would wait for the last ones.
  size_t choose_height() const {
    size_t parts = pieces_of(rows(), std::clamp(near_scores / keys(), usual_queries, most_queries));
    while (heads_.size() * parts % threads_ != 0 && heads_.size() * parts < 4 * threads_) ++parts;
    return round_up(pieces_of(rows(), parts), 8);
  }

  size_t rows() const { return s_.scores.rows; }
  size_t keys() const { return s_.scores.columns; }
  size_t step() const { return round_up(keys(), 32) + 16; }              // from query to query

  static view arranged(const view& from, size_t offset, size_t rows, size_t columns, size_t stride, bool is_turned) {
    const auto step = static_cast<ptrdiff_t>(stride);
    return matrix_at(element_at(from, offset), from.data_type, rows, columns, is_turned ? 1 : step,
                     is_turned ? step : 1);
  }
  static view part(view rows, size_t first, size_t count) {
    if (rows.data) rows.data = element_at(rows, static_cast<ptrdiff_t>(first) * rows.stride[0]);
    rows.size[0] = count;
    return rows;
  }
  // A row for each query.
  view results_of(size_t head) const {
    const size_t columns = s_.output.columns;
    if (!results_) return arranged(s_.out, heads_[head].out, rows(), columns, s_.output.out_row_stride, false);
    return matrix_at(results_ + head * rows() * columns * bytes_, s_.out.data_type, rows(), columns,
                     static_cast<ptrdiff_t>(columns), 1);
  }

  // Some queries of a head, from a multiple of 8 on.
  bool attend(size_t head, size_t first, size_t count, size_t worker, std::atomic<size_t>& without_keys) const {
    const velt_graph_matmul_params &p = s_.scores, &q = s_.output;
    const attention_head& at = heads_[head];
    float* const data = scores_ + worker * height_ * (step() + 1);
    const view queries = arranged(s_.queries, at.queries, rows(), p.inner, p.left_row_stride, p.transpose_x),
               all_keys = arranged(s_.keys, at.keys, keys(), p.inner, p.right_row_stride, !p.transpose_y),
               values = arranged(s_.values, at.values, q.columns, keys(), q.right_row_stride, !q.transpose_y),
               scores = matrix_at(data, VELTDataTypeFloat32, keys(), count, 1, static_cast<ptrdiff_t>(step()));
    for (size_t key = 0, n; key < keys(); key += n) {
      n = std::min(near_keys, keys() - key);
      if (gemm(part(all_keys, key, n), turned(part(queries, first, count)), part(scores, key, n), part(bias_, key, n),
               1, 0) != 0)
        return false;
    }

    std::array<const void*, most_queries> conditions, masks;
    const size_t row = head * rows() + first;
    without_keys += weigh_({.scores = data,
                            .step = step(),
                            .queries = count,
                            .keys = keys(),
                            .scale = s_.scale.data,
                            .is_divided = s_.is_divided,
                            .conditions = find_rows(s_.condition, row, count, conditions),
                            .filling = s_.filling.data,
                            .hides = s_.hides,
                            .added = find_rows(s_.mask, row, count, masks)},
                           data + height_ * step());
    return gemm(values, scores, turned(part(results_of(head), first, count)), {}, 1, 0) == 0;
  }

  score_masks find_rows(const view& mask, size_t first, size_t count,
                        std::array<const void*, most_queries>& rows) const {
    if (!mask.data) return {};
    for (size_t i = 0; i < count; ++i) rows[i] = element_at(mask, element_offset(mask, (first + i) * keys()));
    return {rows.data(), mask.stride[mask.rank - 1] == 0};
  }

  const attention_steps& s_;
  const score_kernel weigh_ = for_this_processor(score_table)[type_list<float, half, bf16>::index(s_.place.data_type)];
  const std::vector<attention_head> heads_;
  const size_t bytes_;                                   // of a result
  size_t threads_;
  const size_t height_;                                  // queries at a time
  const view bias_ = s_.bias.data ? matrix_at(s_.bias.data, s_.bias.data_type, s_.scores.columns, 1,
                                              s_.bias.stride[s_.bias.rank - 1], 0)
                                  : view{};
  float* scores_ = nullptr;                              // of each thread, and a factor for each of its queries
  std::byte* results_ = nullptr;                         // where they would overwrite what is still read
};

}  // namespace

size_t run_joined_attention(const OpCall& call, std::span<const IR::SerializedOperationV3> behind) {
  const std::span operations(&call.op, behind.size() + 1);
  if (!may_be_attention(operations)) return 0;
  attention_steps steps;
  if (!read_steps(call.context, operations, steps)) return 0;
  std::vector<attention_head> heads = list_heads(steps);
  if (heads.empty()) return 0;
  joined_run run(steps, std::move(heads));
  if (!run.find_room()) return 0;
  const std::optional<size_t> without_keys = run.run();
  if (!without_keys) return 0;
  if (*without_keys > 0) platform::log("VELT SoftMax: sum result shouldn't be 0, something is wrong\n");
  return steps.operations;
}

}  // namespace velt
