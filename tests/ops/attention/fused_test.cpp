#include "graph/runtime/context_memory.h"
#include "tests/support/page_end.h"
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <cmath>
#include <fstream>
#include <random>
#include <sstream>

namespace velt::test {
namespace {

// Queries, keys and results are in the workspace, where the planner may put one over the other, since nobody needs the
// first products' operands any more. Heads of an item share keys and values in groups. Sizes that are no multiples of 8
// or 128 end in other sums.
struct Shape {
  int64_t items, heads, groups, queries, keys, width, value_width;
  std::vector<int64_t> mask;                     // empty: none
  bool is_unknown = false;                          // lengths are known only when it runs
  int32_t downconvert_mode = 0;                  // a type that the model computes in
  bool is_divided = false;                       // by a number, which else multiplies
  int32_t hides = -1;                            // scores where the mask is (1) or isn't (0) above 0; -1: it is added
  bool adds_too = false;                         // the mask to what it has left
  bool is_flat = false;                          // products of [items * heads, queries, keys]
};

std::string sizes_of(const std::vector<int64_t>& sizes, bool is_unknown) {
  std::string text;
  for (size_t i = 0; i < sizes.size(); ++i)
    text += (i ? ", " : "") + (is_unknown && i == 2 ? std::string("?") : std::to_string(sizes[i]));
  return "fp32[" + text + "]";
}

fp32_tensor random_tensor(const std::vector<int64_t>& sizes, uint32_t seed) {
  fp32_tensor t{sizes, {}};
  std::mt19937 next(seed);
  size_t count = 1;
  for (const int64_t n : sizes) count *= static_cast<size_t>(n);
  for (size_t i = 0; i < count; ++i)
    t.values.push_back(to_float(to_half(std::uniform_real_distribution(-2.0f, 2.0f)(next))));
  return t;
}

struct Attention {
  Shape s;
  fp32_tensor q = random_tensor({s.items, s.heads, s.queries, s.width}, 1),
              k = random_tensor({s.items, s.groups, s.keys, s.width}, 2),
              v = random_tensor({s.items, s.groups, s.keys, s.value_width}, 3), m = random_tensor(s.mask, 4);

  std::string text() const {
    const bool has_mask = !s.mask.empty();
    std::string text = "function main(q: " + sizes_of(q.sizes, s.is_unknown) +
                       ", k: " + sizes_of(k.sizes, s.is_unknown) + ", v: " + sizes_of(v.sizes, s.is_unknown) +
                       (has_mask ? ", m: " + sizes_of(m.sizes, false) : "") + ") opset tza18 {\n";
    std::string latest;
    const auto add = [&](const std::string& name, const std::string& operation) {
      text += "  " + name + " = " + operation + "\n";
      latest = name;
    };
    const int64_t all_heads = s.items * s.heads;
    const auto flatten = [&](const std::vector<int64_t>& sizes) {
      if (s.is_flat) add(latest + "_flat", "reshape(x: " + latest + ", shape: " + sizes_of(sizes, false).substr(4) + ")");
      return latest;
    };
    // A single group serves all heads as it is.
    const auto repeat = [&](const std::string& name) {
      latest = name;
      if (s.groups == 1 || s.groups == s.heads) return;
      std::vector<int64_t> groups;
      for (int64_t head = 0; head < s.heads; ++head) groups.push_back(head / (s.heads / s.groups));
      add(name + "_all", "gather(x: " + name + ", indices: " + sizes_of(groups, false).substr(4) + ", axis: 1)");
    };
    add("queries", "abs(x: q)");
    const std::string queries = flatten({all_heads, s.queries, s.width});
    add("keys", "abs(x: k)");
    repeat("keys");
    const std::string keys = flatten({all_heads, s.keys, s.width});
    if (s.hides >= 0) add("is_above", "greater(x: m, y: 0.0)");
    add("scores", "matmul(x: " + queries + ", y: " + keys + ", transpose_y: true)");
    flatten({s.items, s.heads, s.queries, s.keys});
    add("scaled", s.is_divided ? "real_div(x: " + latest + ", y: 3.7)" : "mul(x: " + latest + ", y: 0.25)");
    if (s.hides == 1) add("chosen", "select(cond: is_above, a: -50.0, b: scaled)");
    if (s.hides == 0) add("chosen", "select(cond: is_above, a: scaled, b: -50.0)");
    if (has_mask && (s.hides < 0 || s.adds_too)) add("masked", "add(x: " + latest + ", y: m)");
    flatten({all_heads, s.queries, s.keys});
    add("weights", "softmax(x: " + latest + ", axis: -1)");
    repeat("v");
    const std::string values = flatten({all_heads, s.keys, s.value_width});
    add("attended", "matmul(x: weights, y: " + values + ")");
    flatten({s.items, s.heads, s.queries, s.value_width});
    add("y", "abs(x: " + latest + ")");
    return text + "  return y\n}";
  }
  text_model::arguments arguments() const {
    text_model::arguments all{{"q", q}, {"k", k}, {"v", v}};
    if (!s.mask.empty()) all["m"] = m;
    return all;
  }
  double mask(int64_t item, int64_t head, int64_t query, int64_t key) const {
    const int64_t at[] = {item, head, query, key};
    size_t place = 0;
    for (size_t d = 0; d < m.sizes.size(); ++d)
      place = place * static_cast<size_t>(m.sizes[d]) +
              (m.sizes[d] == 1 ? 0 : static_cast<size_t>(at[4 - m.sizes.size() + d]));
    return s.mask.empty() ? 0 : static_cast<double>(m.values[place]);
  }
  // One row of the result, in double precision.
  std::vector<double> row(int64_t item, int64_t head, int64_t query) const {
    const int64_t group = head / (s.heads / s.groups);
    const float* const from = &q.values[static_cast<size_t>(((item * s.heads + head) * s.queries + query) * s.width)];
    const float* const keys = &k.values[static_cast<size_t>((item * s.groups + group) * s.keys * s.width)];
    const float* const values = &v.values[static_cast<size_t>((item * s.groups + group) * s.keys * s.value_width)];
    std::vector<double> scores;
    for (int64_t i = 0; i < s.keys; ++i) {
      double sum = 0;
      for (int64_t e = 0; e < s.width; ++e)
        sum += std::abs(static_cast<double>(from[e]) * static_cast<double>(keys[i * s.width + e]));
      const double scaled = sum / (s.is_divided ? 3.7 : 4), m = mask(item, head, query, i);
      const double chosen = s.hides >= 0 && (m > 0) == (s.hides == 1) ? -50 : scaled;
      scores.push_back(s.hides < 0 || s.adds_too ? chosen + m : chosen);
    }
    const double most = std::ranges::max(scores);
    double total = 0;
    for (double& x : scores) total += x = std::exp(x - most);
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
    {2, 32, 32, 130, 99, 12, 12, {130, 99}},                     // short heads, one for every thread
    {1, 12, 12, 197, 197, 64, 64, {}},                           // parts of them
    {2, 6, 1, 100, 300, 16, 9, {2, 1, 1, 300}},                  // one value per key
    {2, 2, 1, 264, 300, 140, 16, {2, 1, 264, 300}},              // products over more than 128 values
    {1, 3, 1, 330, 330, 8, 8, {3, 330, 1}},
    {1, 4, 4, 267, 261, 20, 12, {267, 261}, true},
    {2, 6, 2, 267, 261, 20, 12, {6, 1, 261}, true},
    {1, 8, 8, 267, 261, 16, 16, {267, 261}, false, VELTDataTypeFloat16},
    {1, 8, 8, 267, 261, 16, 16, {}, true, VELTDataTypeFloat16},
    {1, 4, 4, 267, 261, 20, 12, {267, 261}, false, 0, true, 1},
    {1, 4, 4, 267, 261, 20, 12, {1, 4, 267, 1}, true, VELTDataTypeFloat16, true, 0},
    {1, 4, 4, 267, 261, 20, 12, {267, 1}, false, 0, false, 1},   // all keys of a query
    {2, 4, 4, 267, 261, 20, 12, {2, 1, 1, 261}, false, 0, true, 0, true},
    {2, 4, 4, 267, 261, 20, 12, {2, 1, 267, 261}, false, 0, true, -1, false, true},
};

// Trace marks want every operation by itself.
TEST(JoinedAttention, HasTheSameBitsAsItsOperations) {
  for (const Shape& shape : shapes) {
    SCOPED_TRACE(&shape - shapes);
    const Attention a{shape};
    model_settings settings;
    settings.downconvert_mode = shape.downconvert_mode;
    text_model model(a.text(), settings);
    ASSERT_TRUE(model.ready()) << model.error;
    const fp32_tensor joined = model.run(a.arguments())["y"];
    ASSERT_FALSE(joined.values.empty()) << model.error;
    VELTGraphContextEnableSignposts(model.context(), 1);
    EXPECT_EQ(model.run(a.arguments())["y"], joined);

    const double tolerance = shape.downconvert_mode ? 2e-2 : 1e-5;
    for (int64_t i = 0; i < shape.items * shape.heads * shape.queries; i += 7) {
      const std::vector<double> row =
          a.row(i / shape.queries / shape.heads, i / shape.queries % shape.heads, i % shape.queries);
      for (size_t e = 0; e < row.size(); ++e)
        ASSERT_NEAR(static_cast<double>(joined.values[static_cast<size_t>(i) * row.size() + e]), row[e], tolerance)
            << i;
    }
  }
}

// Normalizations have no bf16, so that the model itself says nothing of half precision.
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

// Bytes of a workspace that a run writes.
size_t touched_by(const Shape& shape) {
  Attention a{shape};
  text_model model(a.text());
  const auto touched = model.count_touched(a.arguments());
  EXPECT_TRUE(touched) << model.error;
  return touched.value_or(0);
}

// 2 heads of 2048 queries and keys have 32 MB of scores.
TEST(JoinedAttention, TouchesLittleMemory) {
  constexpr size_t little = 2 << 20;
  EXPECT_LT(touched_by({1, 2, 2, 2048, 2048, 16, 16, {}}), little);
  EXPECT_LT(touched_by({1, 2, 2, 1024, 1024, 16, 16, {}, true}), little);
  EXPECT_LT(touched_by({1, 4, 2, 1024, 1024, 16, 16, {}, true}), little);
}

// 64 MB of scores. A context plans for them where somebody wants to see every operation.
TEST(JoinedAttention, LargeScoresHaveNoPlace) {
  constexpr int64_t little = 8 << 20, queries = 2052, all = int64_t{4} * 4 * queries * 2050;
  const Shape large[] = {{2, 2, 1, queries, 2050, 8, 8, {queries, 1}},
                         {2, 2, 1, queries, 2050, 8, 8, {queries, 1}, true},
                         {2, 2, 2, queries, 2050, 8, 8, {}, false, 0, false, -1, false, true}};
  for (const Shape& shape : large) {
    SCOPED_TRACE(&shape - large);
    const Attention a{shape};
    text_model model(a.text());
    const auto size = [&] { return VELTGraphContextGetWorkspaceSize_v2(model.context(), "main"); };
    const fp32_tensor y = model.run(a.arguments())["y"];
    ASSERT_EQ(y.values.size(), 4u * queries * 8) << model.error;
    EXPECT_LT(size(), little);
    if (!shape.is_unknown) {
      EXPECT_LT(VELTGraphGetWorkspaceSize_v2(model.graph(), "main"), little);
    }
    const std::vector<double> last = a.row(1, 1, queries - 1);
    for (size_t e = 0; e < 8; ++e) EXPECT_NEAR(static_cast<double>(y.values[y.values.size() - 8 + e]), last[e], 1e-5);

    const PageEnd<std::byte> told(align_up(static_cast<size_t>(size()), size_t{4096}));
    VELTGraphContextEnableSignposts(model.context(), 1);
    EXPECT_GE(size(), all);
    EXPECT_EQ(model.run(a.arguments())["y"], y);
    EXPECT_EQ(model.run(a.arguments(), "main", told)["y"], y) << model.error;
    VELTGraphContextEnableSignposts(model.context(), 0);
    EXPECT_LT(size(), little);

    // Operations that don't join against all plans write their results elsewhere.
    static_cast<GraphInternal*>(model.context().data)->settings.signposts = 1;
    EXPECT_EQ(model.run(a.arguments())["y"], y) << model.error;
  }
}

// Scores of 90 places are too small to be left out, and take more than is left of those of 100.
TEST(JoinedAttention, RunsInTheWorkspaceOfLargerInputs) {
  const Attention large{{1, 8, 8, 100, 100, 16, 16, {}, true}}, small{{1, 8, 8, 90, 90, 16, 16, {}, true}};
  text_model model(large.text());
  ASSERT_FALSE(model.run(large.arguments()).empty()) << model.error;
  const int64_t size = VELTGraphContextGetWorkspaceSize_v2(model.context(), "main");
  const PageEnd<std::byte> told(align_up(static_cast<size_t>(size), size_t{4096}));
  const fp32_tensor y = model.run(small.arguments())["y"];
  EXPECT_EQ(model.run(small.arguments(), "main", told)["y"], y);
}

// A view of the values stands between the steps. They have been computed before, and keep their place.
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
  EXPECT_TRUE(static_cast<GraphInternal*>(model.context().data)->memory->outgrown_tensors.empty());
}

// With an open batch, the sum with such a mask goes elsewhere, and results take the place of the scores.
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
  const auto touched =
      model.count_touched({{"x", random_tensor({4, 4, 512, 16}, 1)}, {"m", random_tensor({4, 1, 1, 512}, 2)}});
  ASSERT_TRUE(touched) << model.error;
  EXPECT_LT(*touched, size_t{2} << 20);                // of 16 MB of scores
}

// A part of the scores is added to all of them: so they have to be written.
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

// Keys and values are shared by groups of heads. Views, reshapes, masks and values stand between the steps as they are
// written, and queries lie where the weights would go, or head by head.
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
    const auto touched = model.count_touched(inputs);
    ASSERT_TRUE(touched) << model.error;
    EXPECT_LT(*touched, size_t{5} << 20);              // of 16 MB of scores, with a mask of 4
    const fp32_tensor joined = model.run(inputs)["y"];
    VELTGraphContextEnableSignposts(model.context(), 1);
    EXPECT_EQ(model.run(inputs)["y"], joined);
  }
}

}  // namespace
}  // namespace velt::test
