// Copies between unusual views: memory where rows lie in groups, and parts of joined rows.
#include "ops/data_movement/concat_op.h"
#include "ops/data_movement/records.h"
#include "ops/data_movement/slice/concat_and_slice_op.h"
#include "ops/data_movement/slice/slice_op.h"
#include "tests/graph/runtime/test_context.h"
#include "tests/support/compiler_graph.h"
#include "tests/support/text_model.h"

#include <gmock/gmock.h>

namespace velt::test {
namespace {

// Row y of 3 elements is number y % 4 of a group of four rows, whose elements alternate.
TEST(Buffers, GroupsOfRows) {
  for (const int64_t rows : {8, 6}) {
    const std::string type = "fp32[" + std::to_string(rows) + ", 3]";
    text_model model("function main(x: " + type + ") opset tza18 { b: buffer(" + type +
                     ", interleave: [4, 1]) = tensor_to_tensor_buffer(input: x) return b }");
    fp32_tensor x{{rows, 3}, std::vector<float>(size_t(rows) * 3)};
    std::iota(x.values.begin(), x.values.end(), 1.f);
    const fp32_tensor grouped = model.run({{"x", x}})["b"];
    ASSERT_EQ(grouped.sizes, x.sizes) << model.error;
    for (int64_t y = 0; y < rows; ++y)
      for (int64_t k = 0; k < 3; ++k) {
        const auto at = size_t(y % 4 + y / 4 * 12 + 4 * k);
        if (at >= grouped.values.size()) continue;       // the last group has gaps, which the sizes don't count
        EXPECT_EQ(grouped.values[at], x.values[size_t(y * 3 + k)]) << y << ", " << k;
      }
  }
}

// The stride of a dimension of size 1 means nothing, also to layers that want their rows dense.
TEST(Buffers, StatesOfOneUnitBetweenGaps) {
  text_model model(R"(function main(x: fp32[2, 64, 1]) opset tza18 {
    r, h = rnn(x: x, initial_h: fp32[64, 1]{3}, weight_ih: fp32[1, 1]{0}, weight_hh: fp32[1, 1]{1}, output_sequence: true, activation: "relu")
    y: buffer(fp32[2, 64, 1], strides: [80, 1, 80]) = tensor_to_tensor_buffer(input: r)
    return y })");
  const fp32_tensor y = model.run({{"x", {{2, 64, 1}, std::vector<float>(128)}}})["y"];
  ASSERT_EQ(y.sizes.size(), 3u) << model.error;
  EXPECT_THAT(std::vector(y.values.begin(), y.values.begin() + 64), testing::Each(3.0f));
}

// Such as the windows of a signal.
TEST(Buffers, RowsOverEachOther) {
  const auto largest = [](const std::string& type) {
    return "function main(windows: buffer(" + type + R"()) opset tza18 {
      x = tensor_buffer_to_tensor(input: windows)
      y = reduce_max(x: x, axes: [1], keep_dims: false)
      return y })";
  };
  text_model model(largest("fp32[3, 64], strides: [16, 1]"));
  fp32_tensor windows{{3, 64}, std::vector<float>(3 * 64)};
  std::iota(windows.values.begin(), windows.values.end(), 1.f);
  EXPECT_THAT(model.run({{"windows", windows}})["y"].values, testing::ElementsAre(64, 80, 96)) << model.error;
  // Any number of them, and one row for many.
  for (const char* type : {"fp32[?, 64], strides: [16, 1]", "fp32[?, ?], strides: [0, 1]"})
    EXPECT_EQ(text_model(largest(type)).kernels(), "COPY_DYNAMIC REDUCE_MIN_MAX") << type;
}

TEST(Buffers, OneRowForManyWithAnotherShape) {
  text_model model(R"(function main(rows: buffer(fp32[3, 64], strides: [0, 1])) opset tza18 {
    x = tensor_buffer_to_tensor(input: rows)
    columns = expand_dims(x: x, axes: [1])
    y = abs(x: columns)
    return y })");
  const fp32_tensor rows{{3, 64}, std::vector<float>(3 * 64, -2)};
  EXPECT_THAT(model.run({{"rows", rows}})["y"].values, testing::Each(2)) << model.error;
}

// 128 of them, in rows of 80 elements that hold 64.
TEST(Buffers, ParametersBetweenGaps) {
  for (const std::string layer : {"prelu(x: fp32[1, 128, 1]{-1}, alpha: p)",
                                  "conv(x: x, weight: fp32[128, 1, 1]{0}, bias: p, pad_type: \"valid\")"}) {
    text_model model("function main(x: fp32[1, 1, 1], gaps: buffer(fp32[2, 64], strides: [80, 1])) opset tza18 {"
                     "p = tensor_buffer_to_tensor(input: gaps) r = " + layer + " y = abs(x: r) return y }");
    fp32_tensor gaps{{2, 64}, std::vector<float>(160, 2)};
    std::fill_n(gaps.values.begin() + 64, 16, 3.f);
    const fp32_tensor y = model.run({{"x", {{1, 1, 1}, {0}}}, {"gaps", gaps}})["y"];
    ASSERT_EQ(y.values.size(), 128u) << layer << model.error;
    EXPECT_THAT(y.values, testing::Each(2)) << layer;
  }
}

// Each element of the results is 1 + 1. One that was written over an element of x before this was read gives 3.
TEST(SharedPointers, ElementsThatAreReadLater) {
  const struct { std::string parameters, operations; std::vector<int64_t> x, z; } cases[] = {
      {"x: fp32[?, ?], z: fp32[?, ?]",
       "a = slice_by_index(x: x, begin: [1, 0], end: [2, 100]) y = add(x: z, y: a)", {3, 100}, {3, 100}},
      {"x: fp32[?, ?], z: fp32[?, ?]", "y = add(x: x, y: z)", {1, 100}, {3, 100}},
      {"x: fp32[?], z: fp32[?]",
       "a = add(x: x, y: 1.0) b = add(x: z, y: 1.0) y = concat(values: (b, a), axis: 0)", {100}, {50}},
      {"x: fp32[3, 100], z: fp32[3, 100]", "a = add(x: x, y: z) y: buffer(fp32[3, 100], strides: [104, 1]) = "
       "tensor_to_tensor_buffer(input: a)", {3, 100}, {3, 100}}};
  for (const auto& row : cases) {
    text_model model("function main(" + row.parameters + ") opset tza18 { " + row.operations + " return y }",
                     {.shared_io = {{"y", "x"}}});
    const std::vector<float> ones(400, 1);
    const fp32_tensor y = model.run({{"x", {row.x, ones}}, {"z", {row.z, ones}}})["y"];
    EXPECT_THAT(y.values, testing::AllOf(testing::Contains(2), testing::Not(testing::Contains(3))))
        << row.operations << model.error;
  }
}

TEST(ConcatAndSlice, TakesPartsOfBothInputs) {
  const struct { int64_t begin, end, start0, count0, start1, count1; } cases[] = {
      {2, 7, 2, 2, 0, 3}, {5, 9, 4, 0, 1, 4}, {1, 3, 1, 2, 0, 0}, {-3, 99, 4, 0, 3, 3}, {4, 4, 4, 0, 0, 0}};
  for (const auto& row : cases) {
    graph_builder graph;
    Tensor *whole = graph.tensor("c", {2, 10}), *part = graph.tensor("s", {2, -1});
    auto* joined = graph.op<op::concat>(whole, {graph.input("a", {2, 4}), graph.input("b", {2, 6})});
    joined->axis = 1;
    auto* taken = graph.op<op::slice>(part, {});
    taken->set_input("input", whole);
    taken->begin = {0, row.begin};
    taken->end = {2, row.end};
    taken->stride = {1, 1};
    taken->begin_mask = taken->end_mask = taken->squeeze_mask = {0, 0};
    const auto both = op::concat_and_slice::make(*joined, *taken);
    ASSERT_TRUE(both);
    EXPECT_EQ(std::tuple(both->slice_start0, both->slice_count0, both->slice_start1, both->slice_count1),
              std::tuple(row.start0, row.count0, row.start1, row.count1))
        << row.begin << " to " << row.end;
    taken->begin[0] = 1;                         // rows are missing
    EXPECT_FALSE(op::concat_and_slice::make(*joined, *taken));
  }

  constexpr VELTDataType fp32 = VELTDataTypeFloat32;
  HandMadeGraph graph;
  auto *c = graph.output("c", fp32, {2, 3}), *s = graph.output("s", fp32, {2, 2});
  auto *a = graph.input("a", fp32, {2, 1}), *b = graph.input("b", fp32, {2, 2});
  velt_graph_concat_and_slice_params record{};
  record.slice_count0 = record.slice_count1 = sizeof(float);
  record.slice_start1 = sizeof(float);
  graph.call(KERNEL_CONCAT_AND_SLICE, record, {c, s}, {a, b});
  std::vector<float> whole(6), part(4), first{1, 2}, second{3, 4, 5, 6};
  ASSERT_EQ(graph.run({whole.data(), part.data(), first.data(), second.data()}), 0);
  EXPECT_THAT(whole, testing::ElementsAre(1, 3, 4, 2, 5, 6));
  EXPECT_THAT(part, testing::ElementsAre(1, 4, 2, 6));
}

}  // namespace
}  // namespace velt::test
