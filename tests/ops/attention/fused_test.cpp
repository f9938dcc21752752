#include "graph/runtime/context_state.h"
#include "tests/support/page_end.h"
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <cmath>
#include <fstream>
#include <random>
#include <sstream>

namespace velt::test {
namespace {

// An attention written as single operations. Queries, keys and results are intermediates, so the planner may let
// results overlap queries and keys, which nobody needs after the first product. Heads of an item share keys and values
// in groups. Sizes that aren't multiples of 8 or 128 test the remainders of vectors and blocks.
struct Shape {
  int64_t items, heads, groups, queries, keys, width, value_width;
  std::vector<int64_t> mask;                     // empty: no mask
  bool has_dynamic_lengths = false;              // lengths are known only at run time
  int32_t downconvert_mode = 0;                  // data type that the model computes in
  bool divides_scores = false;                   // scales scores by a division instead of a multiplication
  int32_t hidden_where_above = -1;               // hides scores with a mask > 0 (1) or <= 0 (0); -1: adds the mask
  bool also_adds_mask = false;                   // adds the mask to the scores that aren't hidden
  bool merges_batch_and_heads = false;           // multiplies matrices of [items * heads, queries, keys]
};

std::string format_type(const std::vector<int64_t>& sizes, bool has_dynamic_lengths) {
  std::string text;
  for (size_t i = 0; i < sizes.size(); ++i)
    text += (i ? ", " : "") + (has_dynamic_lengths && i == 2 ? std::string("?") : std::to_string(sizes[i]));
  return "fp32[" + text + "]";
}

fp32_tensor random_tensor(const std::vector<int64_t>& sizes, uint32_t seed) {
  fp32_tensor tensor{sizes, {}};
  std::mt19937 generator(seed);
  size_t count = 1;
  for (const int64_t n : sizes) count *= static_cast<size_t>(n);
  for (size_t i = 0; i < count; ++i)
    tensor.values.push_back(to_float(to_half(std::uniform_real_distribution(-2.0f, 2.0f)(generator))));
  return tensor;
}

struct Attention {
  Shape s;
  fp32_tensor q = random_tensor({s.items, s.heads, s.queries, s.width}, 1),
              k = random_tensor({s.items, s.groups, s.keys, s.width}, 2),
              v = random_tensor({s.items, s.groups, s.keys, s.value_width}, 3), m = random_tensor(s.mask, 4);

  std::string text() const {
    const bool has_mask = !s.mask.empty();
    std::string text = "function main(q: " + format_type(q.sizes, s.has_dynamic_lengths) +
                       ", k: " + format_type(k.sizes, s.has_dynamic_lengths) +
                       ", v: " + format_type(v.sizes, s.has_dynamic_lengths) +
                       (has_mask ? ", m: " + format_type(m.sizes, false) : "") + ") opset tza18 {\n";
    std::string last_name;
    const auto add_operation = [&](const std::string& name, const std::string& operation) {
      text += "  " + name + " = " + operation + "\n";
      last_name = name;
    };
    const int64_t all_heads = s.items * s.heads;
    const auto reshape_if_flat = [&](const std::vector<int64_t>& sizes) {
      if (s.merges_batch_and_heads)
        add_operation(last_name + "_flat",
                      "reshape(x: " + last_name + ", shape: " + format_type(sizes, false).substr(4) + ")");
      return last_name;
    };
    // A single group is broadcast to all heads without an operation.
    const auto repeat_groups = [&](const std::string& name) {
      last_name = name;
      if (s.groups == 1 || s.groups == s.heads) return;
      std::vector<int64_t> groups;
      for (int64_t head = 0; head < s.heads; ++head) groups.push_back(head / (s.heads / s.groups));
      add_operation(name + "_all",
                    "gather(x: " + name + ", indices: " + format_type(groups, false).substr(4) + ", axis: 1)");
    };
    add_operation("queries", "abs(x: q)");
    const std::string queries = reshape_if_flat({all_heads, s.queries, s.width});
    add_operation("keys", "abs(x: k)");
    repeat_groups("keys");
    const std::string keys = reshape_if_flat({all_heads, s.keys, s.width});
    if (s.hidden_where_above >= 0) add_operation("is_above", "greater(x: m, y: 0.0)");
    add_operation("scores", "matmul(x: " + queries + ", y: " + keys + ", transpose_y: true)");
    reshape_if_flat({s.items, s.heads, s.queries, s.keys});
    add_operation("scaled",
                  s.divides_scores ? "real_div(x: " + last_name + ", y: 3.7)" : "mul(x: " + last_name + ", y: 0.25)");
    if (s.hidden_where_above == 1) add_operation("chosen", "select(cond: is_above, a: -50.0, b: scaled)");
    if (s.hidden_where_above == 0) add_operation("chosen", "select(cond: is_above, a: scaled, b: -50.0)");
    if (has_mask && (s.hidden_where_above < 0 || s.also_adds_mask))
      add_operation("masked", "add(x: " + last_name + ", y: m)");
    reshape_if_flat({all_heads, s.queries, s.keys});
    add_operation("weights", "softmax(x: " + last_name + ", axis: -1)");
    repeat_groups("v");
    const std::string values = reshape_if_flat({all_heads, s.keys, s.value_width});
    add_operation("attended", "matmul(x: weights, y: " + values + ")");
    reshape_if_flat({s.items, s.heads, s.queries, s.value_width});
    add_operation("y", "abs(x: " + last_name + ")");
    return text + "  return y\n}";
  }
  text_model::arguments arguments() const {
    text_model::arguments all_arguments{{"q", q}, {"k", k}, {"v", v}};
    if (!s.mask.empty()) all_arguments["m"] = m;
    return all_arguments;
  }
  double mask(int64_t item, int64_t head, int64_t query, int64_t key) const {
    const int64_t position[] = {item, head, query, key};
    size_t index = 0;
    for (size_t d = 0; d < m.sizes.size(); ++d)
      index = index * static_cast<size_t>(m.sizes[d]) +
              (m.sizes[d] == 1 ? 0 : static_cast<size_t>(position[4 - m.sizes.size() + d]));
    return s.mask.empty() ? 0 : static_cast<double>(m.values[index]);
  }
  // One row of the result, in double precision.
  std::vector<double> row(int64_t item, int64_t head, int64_t query) const {
    const int64_t group = head / (s.heads / s.groups);
    const float* const query_row =
        &q.values[static_cast<size_t>(((item * s.heads + head) * s.queries + query) * s.width)];
    const float* const keys = &k.values[static_cast<size_t>((item * s.groups + group) * s.keys * s.width)];
    const float* const values = &v.values[static_cast<size_t>((item * s.groups + group) * s.keys * s.value_width)];
    std::vector<double> scores;
    for (int64_t i = 0; i < s.keys; ++i) {
      double sum = 0;
      for (int64_t e = 0; e < s.width; ++e)
        sum += std::abs(static_cast<double>(query_row[e]) * static_cast<double>(keys[i * s.width + e]));
      const double scaled = sum / (s.divides_scores ? 3.7 : 4), m = mask(item, head, query, i);
      const double selected = s.hidden_where_above >= 0 && (m > 0) == (s.hidden_where_above == 1) ? -50 : scaled;
      scores.push_back(s.hidden_where_above < 0 || s.also_adds_mask ? selected + m : selected);
    }
    const double maximum = std::ranges::max(scores);
    double total = 0;
    for (double& x : scores) total += x = std::exp(x - maximum);
    std::vector<double> result(static_cast<size_t>(s.value_width));
    for (size_t i = 0; i < scores.size(); ++i)
      for (size_t e = 0; e < result.size(); ++e)
        result[e] += scores[i] / total * static_cast<double>(values[i * result.size() + e]);
    for (double& x : result) x = std::abs(x);
    return result;
  }
};

const Shape shapes[] = {
    {1, 4, 4, 267, 261, 20, 12, {}},
    {1, 4, 4, 264, 384, 64, 64, {264, 384}},
    {2, 32, 32, 130, 99, 12, 12, {130, 99}},                     // short heads: each thread computes whole heads
    {1, 12, 12, 197, 197, 64, 64, {}},                           // threads share heads
    {2, 6, 1, 100, 300, 16, 9, {2, 1, 1, 300}},                  // one value per key
    {2, 2, 1, 264, 300, 140, 16, {2, 1, 264, 300}},              // products over more than 128 values
    {1, 3, 1, 330, 330, 8, 8, {3, 330, 1}},
    {1, 4, 4, 267, 261, 20, 12, {267, 261}, true},
    {2, 6, 2, 267, 261, 20, 12, {6, 1, 261}, true},
    {1, 8, 8, 267, 261, 16, 16, {267, 261}, false, VELTDataTypeFloat16},
    {1, 8, 8, 267, 261, 16, 16, {}, true, VELTDataTypeFloat16},
    {1, 4, 4, 267, 261, 20, 12, {267, 261}, false, 0, true, 1},
    {1, 4, 4, 267, 261, 20, 12, {1, 4, 267, 1}, true, VELTDataTypeFloat16, true, 0},
    {1, 4, 4, 267, 261, 20, 12, {267, 1}, false, 0, false, 1},   // hides all keys of a query
    {2, 4, 4, 267, 261, 20, 12, {2, 1, 1, 261}, false, 0, true, 0, true},
    {2, 4, 4, 267, 261, 20, 12, {2, 1, 267, 261}, false, 0, true, -1, false, true},
};

// With signposts, every operation runs by itself.
TEST(JoinedAttention, HasTheSameBitsAsItsOperations) {
  for (const Shape& shape : shapes) {
    SCOPED_TRACE(&shape - shapes);
    const Attention attention{shape};
    model_settings settings;
    settings.downconvert_mode = shape.downconvert_mode;
    text_model model(attention.text(), settings);
    ASSERT_TRUE(model.ready()) << model.error;
    const fp32_tensor fused = model.run(attention.arguments())["y"];
    ASSERT_FALSE(fused.values.empty()) << model.error;
    VELTGraphContextEnableSignposts(model.context(), 1);
    EXPECT_EQ(model.run(attention.arguments())["y"], fused);

    const double tolerance = shape.downconvert_mode ? 2e-2 : 1e-5;
    for (int64_t i = 0; i < shape.items * shape.heads * shape.queries; i += 7) {
      const std::vector<double> row =
          attention.row(i / shape.queries / shape.heads, i / shape.queries % shape.heads, i % shape.queries);
      for (size_t e = 0; e < row.size(); ++e)
        ASSERT_NEAR(static_cast<double>(fused.values[static_cast<size_t>(i) * row.size() + e]), row[e], tolerance)
            << i;
    }
  }
}

// Normalizations have no bf16 kernels, so the model's file has no tolerance for half precision: it would be tested in
// bf16, too.
TEST(JoinedAttention, ATransformerBlockStaysNearInHalfPrecision) {
  std::ifstream file("tests/models/attention/transformer_block.qef");
  std::string text, line;
  fp32_tensor expected{{4, 4}, {}};
  for (std::getline(file, line); std::getline(file, line); text += line + "\n")
    if (line.starts_with("#= y [4, 4]")) {
      std::istringstream numbers(line.substr(11));
      for (float x; numbers >> x;) expected.values.push_back(x);
    }
  model_settings settings;
  settings.downconvert_mode = VELTDataTypeFloat16;
  text_model model(text, settings);
  ASSERT_TRUE(model.ready()) << model.error;
  const fp32_tensor y = model.run({{"x", {{300, 4}, std::vector<float>(1200, 0.25f)}}})["y"];
  ASSERT_EQ(y.sizes, expected.sizes) << model.error;
  for (size_t i = 0; i < y.values.size(); ++i) EXPECT_NEAR(y.values[i], expected.values.at(i), 2e-2f) << i;
}

// Returns how many bytes of the workspace a run writes.
size_t count_written_bytes(const Shape& shape) {
  Attention a{shape};
  text_model model(a.text());
  const auto written_bytes = model.count_written_bytes(a.arguments());
  EXPECT_TRUE(written_bytes) << model.error;
  return written_bytes.value_or(0);
}

// The scores of 2 heads with 2048 queries and keys take 32 MB.
TEST(JoinedAttention, TouchesLittleMemory) {
  constexpr size_t max_bytes = 2 << 20;
  EXPECT_LT(count_written_bytes({1, 2, 2, 2048, 2048, 16, 16, {}}), max_bytes);
  EXPECT_LT(count_written_bytes({1, 2, 2, 1024, 1024, 16, 16, {}, true}), max_bytes);
  EXPECT_LT(count_written_bytes({1, 4, 2, 1024, 1024, 16, 16, {}, true}), max_bytes);
}

// The scores take 64 MB. A context reserves memory for them only with signposts, which run every operation by itself.
TEST(JoinedAttention, LargeScoresHaveNoPlace) {
  constexpr int64_t max_bytes = 8 << 20, queries = 2052, score_bytes = int64_t{4} * 4 * queries * 2050;
  const Shape large_shapes[] = {{2, 2, 1, queries, 2050, 8, 8, {queries, 1}},
                                {2, 2, 1, queries, 2050, 8, 8, {queries, 1}, true},
                                {2, 2, 2, queries, 2050, 8, 8, {}, false, 0, false, -1, false, true}};
  for (const Shape& shape : large_shapes) {
    SCOPED_TRACE(&shape - large_shapes);
    const Attention a{shape};
    text_model model(a.text());
    const auto size = [&] { return VELTGraphContextGetWorkspaceSize_v2(model.context(), "main"); };
    const fp32_tensor y = model.run(a.arguments())["y"];
    ASSERT_EQ(y.values.size(), 4u * queries * 8) << model.error;
    EXPECT_LT(size(), max_bytes);
    if (!shape.has_dynamic_lengths) {
      EXPECT_LT(VELTGraphGetWorkspaceSize_v2(model.graph(), "main"), max_bytes);
    }
    const std::vector<double> last = a.row(1, 1, queries - 1);
    for (size_t e = 0; e < 8; ++e) EXPECT_NEAR(static_cast<double>(y.values[y.values.size() - 8 + e]), last[e], 1e-5);

    const PageEnd<std::byte> workspace(align_up(static_cast<size_t>(size()), size_t{4096}));
    VELTGraphContextEnableSignposts(model.context(), 1);
    EXPECT_GE(size(), score_bytes);
    EXPECT_EQ(model.run(a.arguments())["y"], y);
    EXPECT_EQ(model.run(a.arguments(), "main", workspace)["y"], y) << model.error;
    VELTGraphContextEnableSignposts(model.context(), 0);
    EXPECT_LT(size(), max_bytes);

    // Signposts that were enabled after planning: the operations run by themselves, and store their results outside of
    // the workspace.
    static_cast<GraphInternal*>(model.context().data)->settings.signposts = 1;
    EXPECT_EQ(model.run(a.arguments())["y"], y) << model.error;
  }
}

// The scores of 90 positions are small enough to be stored, and need more memory than the plan for 100 positions has
// left.
TEST(JoinedAttention, RunsInTheWorkspaceOfLargerInputs) {
  const Attention large{{1, 8, 8, 100, 100, 16, 16, {}, true}}, small{{1, 8, 8, 90, 90, 16, 16, {}, true}};
  text_model model(large.text());
  ASSERT_FALSE(model.run(large.arguments()).empty()) << model.error;
  const int64_t size = VELTGraphContextGetWorkspaceSize_v2(model.context(), "main");
  const PageEnd<std::byte> workspace(align_up(static_cast<size_t>(size), size_t{4096}));
  const fp32_tensor y = model.run(small.arguments())["y"];
  EXPECT_EQ(model.run(small.arguments(), "main", workspace)["y"], y);
}

// A view of the values lies between the fused operations. The values were computed earlier, and must stay in the
// workspace.
TEST(JoinedAttention, LargeScoresLeaveTheirValuesWhereTheyAre) {
  text_model model(R"(function main(q: fp32[1000, 8], k: fp32[?, 8]) opset tza18 {
    m = abs(x: k)
    queries = expand_dims(x: q, axes: [0])
    keys = expand_dims(x: m, axes: [0])
    scores = matmul(x: queries, y: keys, transpose_y: true)
    weights = softmax(x: scores, axis: -1)
    values = expand_dims(x: m, axes: [0])
    y = matmul(x: weights, y: values)
    return y
})");
  ASSERT_FALSE(model.run({{"q", random_tensor({1000, 8}, 1)}, {"k", random_tensor({17000, 8}, 2)}}).empty());
  EXPECT_TRUE(static_cast<GraphInternal*>(model.context().data)->state->tensor_blocks.empty());
}

// With an unknown batch size, the masked sum can't overwrite the scores, and the results take the scores' memory.
TEST(JoinedAttention, TouchesLittleMemoryWithMasksOfAnOpenBatch) {
  text_model model(R"(function main(x: fp32[?, 4, ?, 16], m: fp32[?, 1, 1, ?]) opset tza18 {
    scores = matmul(x: x, y: x, transpose_y: true)
    scaled = mul(x: scores, y: 0.25)
    masked = add(x: scaled, y: m)
    weights = softmax(x: masked, axis: -1)
    attended = matmul(x: weights, y: x)
    y = abs(x: attended)
    return y
})");
  const auto written_bytes =
      model.count_written_bytes({{"x", random_tensor({4, 4, 512, 16}, 1)}, {"m", random_tensor({4, 1, 1, 512}, 2)}});
  ASSERT_TRUE(written_bytes) << model.error;
  EXPECT_LT(*written_bytes, size_t{2} << 20);          // the scores take 16 MB
}

// A slice of the scores is added to all scores, so the scores have to be stored.
TEST(JoinedAttention, LeavesScoresThatAreTheirOwnMask) {
  text_model model(R"(function main(x: fp32[2, 264, 64]) opset tza18 {
    scores = matmul(x: x, y: x, transpose_y: true)
    first = slice_by_index(x: scores, begin: [0, 0, 0], end: [2, 1, 264])
    masked = add(x: scores, y: first)
    weights = softmax(x: masked, axis: -1)
    y = matmul(x: weights, y: x)
    return y
})");
  const text_model::arguments inputs{{"x", random_tensor({2, 264, 64}, 1)}};
  const fp32_tensor y = model.run(inputs)["y"];
  ASSERT_EQ(y.values.size(), 2u * 264 * 64) << model.error;
  VELTGraphContextEnableSignposts(model.context(), 1);
  EXPECT_EQ(model.run(inputs)["y"], y);
}

// Groups of heads share keys and values. Views, reshapes, masks and values lie between the fused operations, in the
// order of the model's text. The queries' memory would be reused for the weights, or is strided by heads.
TEST(JoinedAttention, TouchesLittleMemoryWithGroupsOfHeads) {
  const struct { std::vector<int64_t> queries, keys; std::string text; } models[] = {
      {{1, 2, 2, 1024, 16}, {1, 2, 1024, 16}, R"(function main(q: fp32[?, 2, 2, ?, 16], k: fp32[?, 2, ?, 16],
                                                                m: fp32[?, ?]) opset tza18 {
    queries = abs(x: q)
    keys = expand_dims(x: k, axes: [2])
    scores = matmul(x: queries, y: keys, transpose_y: true)
    scaled = mul(x: scores, y: 0.25)
    mask = expand_dims(x: m, axes: [0, 1, 2])
    masked = add(x: scaled, y: mask)
    weights = softmax(x: masked, axis: -1)
    values = expand_dims(x: k, axes: [2])
    attended = matmul(x: weights, y: values)
    y = abs(x: attended)
    return y
})"},
      {{1, 1027, 64}, {1, 1, 1024, 16}, R"(function main(q: fp32[?, ?, 64], k: fp32[?, 1, ?, 16], m: fp32[?, ?])
                                           opset tza18 {
    parts = expand_dims(x: q, axes: [2])
    heads = reshape(x: parts, shape: [0, 0, 4, 16])
    queries = transpose(x: heads, perm: [0, 2, 1, 3])
    scores = matmul(x: queries, y: k, transpose_y: true)
    flat = reshape(x: scores, shape: [-1, 0, 0])
    mask = abs(x: m)
    masked = add(x: flat, y: mask)
    weights = softmax(x: masked, axis: -1)
    values = abs(x: k)
    of_heads = reshape(x: weights, shape: [-1, 4, 0, 0])
    attended = matmul(x: of_heads, y: values)
    y = abs(x: attended)
    return y
})"}};
  for (const auto& [queries, keys, text] : models) {
    SCOPED_TRACE(text);
    text_model model(text);
    const text_model::arguments inputs{{"q", random_tensor(queries, 1)},
                                       {"k", random_tensor(keys, 2)},
                                       {"m", random_tensor({queries[queries.size() - 2], 1024}, 3)}};
    const auto written_bytes = model.count_written_bytes(inputs);
    ASSERT_TRUE(written_bytes) << model.error;
    EXPECT_LT(*written_bytes, size_t{5} << 20);        // the scores take 16 MB, the mask 4 MB
    const fp32_tensor fused = model.run(inputs)["y"];
    VELTGraphContextEnableSignposts(model.context(), 1);
    EXPECT_EQ(model.run(inputs)["y"], fused);
  }
}

}  // namespace
}  // namespace velt::test
