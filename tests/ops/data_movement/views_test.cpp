// Copies between unusual views: interleaved buffers, overlapping rows, and slices of concatenated tensors.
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

// Groups of four rows are interleaved: elements with the same index in each row are contiguous.
TEST(Buffers, GroupsOfRows) {
  // 8 rows fill two groups, while 6 rows leave the second group with two rows.
  for (const int64_t rows : {8, 6}) {
    const std::string type = "fp32[" + std::to_string(rows) + ", 3]";
    text_model model("function main(x: " + type + ") opset tza18 { b: buffer(" + type +
                     ", interleave: [4, 1]) = tensor_to_tensor_buffer(input: x) return b }");
    fp32_tensor x{{rows, 3}, std::vector<float>(size_t(rows) * 3)};
    std::iota(x.values.begin(), x.values.end(), 1.f);
    const fp32_tensor grouped = model.run({{"x", x}})["b"];
    // A failed run has no result named b. The sizes then differ, and the message shows why.
    ASSERT_EQ(grouped.sizes, x.sizes) << model.error;
    for (int64_t y = 0; y < rows; ++y)
      for (int64_t k = 0; k < 3; ++k) {
        // For y = 5 and k = 2, this is 1 + 12 + 8 = 21: the second row of the second group, after
        // the 12 elements of the first group and two columns of 4. It must hold x[17].
        const auto position = size_t(y % 4 + y / 4 * 12 + 4 * k);
        if (position >= grouped.values.size()) continue;  // the last group is incomplete, and has padding
        EXPECT_EQ(grouped.values[position], x.values[size_t(y * 3 + k)]) << y << ", " << k;
      }
  }
}

// Dimensions of size 1 may have any stride, even for kernels that require contiguous rows.
TEST(Buffers, StatesOfOneUnitBetweenGaps) {
  // The input weight is 0 and the recurrent weight is 1, so each step computes relu(0 * x + 1 * h)
  // and keeps the initial 3. The last dimension has one element, and its stride of 80 must not
  // make the kernel treat the 64 states of a step as separated.
  text_model model(R"(function main(x: fp32[2, 64, 1]) opset tza18 {
    r, h = rnn(x: x, initial_h: fp32[64, 1]{3}, weight_ih: fp32[1, 1]{0}, weight_hh: fp32[1, 1]{1}, output_sequence: true, activation: "relu")
    y: buffer(fp32[2, 64, 1], strides: [80, 1, 80]) = tensor_to_tensor_buffer(input: r)
    return y })");
  const fp32_tensor y = model.run({{"x", {{2, 64, 1}, std::vector<float>(128)}}})["y"];
  ASSERT_EQ(y.sizes.size(), 3u) << model.error;
  // Only the first step is compared. The next 16 elements belong to the gap before the second
  // step, which starts at element 80.
  EXPECT_THAT(std::vector(y.values.begin(), y.values.begin() + 64), testing::Each(3.0f));
}

// Overlapping rows, such as the windows of a signal.
TEST(Buffers, RowsOverEachOther) {
  const auto make_model = [](const std::string& type) {
    return "function main(windows: buffer(" + type + R"()) opset tza18 {
      x = tensor_buffer_to_tensor(input: windows)
      y = reduce_max(x: x, axes: [1], keep_dims: false)
      return y })";
  };
  // Row r starts at element 16 * r of the memory. Since that is numbered from 1, the maximum of
  // the row is 16 * r + 64, thus 64, 80 and 96. Reading the rows as contiguous would give 64, 128
  // and 192.
  text_model model(make_model("fp32[3, 64], strides: [16, 1]"));
  fp32_tensor windows{{3, 64}, std::vector<float>(3 * 64)};
  std::iota(windows.values.begin(), windows.values.end(), 1.f);
  EXPECT_THAT(model.run({{"windows", windows}})["y"].values, testing::ElementsAre(64, 80, 96)) << model.error;
  // With a dynamic number of rows, and with a single row that is broadcast.
  for (const char* type : {"fp32[?, 64], strides: [16, 1]", "fp32[?, ?], strides: [0, 1]"})
    EXPECT_EQ(text_model(make_model(type)).kernels(), "COPY_DYNAMIC REDUCE_MIN_MAX") << type;
  // A branch that returns them doesn't write them.
  EXPECT_EQ(text_model(R"(function main(windows: buffer(fp32[3, 64], strides: [16, 1]), p: bool) opset tza18 {
    chosen = cond(pred: p) do { return windows } do { return windows }
    x = tensor_buffer_to_tensor(input: chosen)
    return x })").error, "");
}

// With a stride of 0, the three rows are the same 64 elements. expand_dims turns the shape into
// [3, 1, 64] before abs uses them, so the repetition must also work for a shape that isn't that of
// the buffer.
TEST(Buffers, OneRowForManyWithAnotherShape) {
  text_model model(R"(function main(rows: buffer(fp32[3, 64], strides: [0, 1])) opset tza18 {
    x = tensor_buffer_to_tensor(input: rows)
    columns = expand_dims(x: x, axes: [1])
    y = abs(x: columns)
    return y })");
  const fp32_tensor rows{{3, 64}, std::vector<float>(3 * 64, -2)};
  EXPECT_THAT(model.run({{"rows", rows}})["y"].values, testing::Each(2)) << model.error;
}

// 128 parameters in two rows of 64, with a row stride of 80 elements.
TEST(Buffers, ParametersBetweenGaps) {
  // Both layers yield the parameters themselves: prelu computes -1 * 2, whose absolute value is 2,
  // and the convolution has a weight of 0 and adds the bias of 2.
  for (const std::string layer : {"prelu(x: fp32[1, 128, 1]{-1}, alpha: p)",
                                  "conv(x: x, weight: fp32[128, 1, 1]{0}, bias: p, pad_type: \"valid\")"}) {
    text_model model("function main(x: fp32[1, 1, 1], gaps: buffer(fp32[2, 64], strides: [80, 1])) opset tza18 {"
                     "p = tensor_buffer_to_tensor(input: gaps) r = " + layer + " y = abs(x: r) return y }");
    fp32_tensor gaps{{2, 64}, std::vector<float>(160, 2)};
    // The gap after the first row gets another value. If the parameters were read as 128
    // contiguous elements, the last 64 would start in the gap, and results of 3 would appear.
    std::fill_n(gaps.values.begin() + 64, 16, 3.f);
    const fp32_tensor y = model.run({{"x", {{1, 1, 1}, {0}}}, {"gaps", gaps}})["y"];
    ASSERT_EQ(y.values.size(), 128u) << layer << model.error;
    EXPECT_THAT(y.values, testing::Each(2)) << layer;
  }
}

// The library chooses open strides, without regard to those that the model states. It aligns rows to 64 bytes.
TEST(Buffers, ResultsDoNotOverlap) {
  // Runs the model only if it compiles, so the error can come from either stage.
  const auto find_error = [](const std::string& sizes, const std::string& strides,
                             const model_settings& settings = {}) {
    text_model model("function main(x: fp32[" + sizes + "]) opset tza18 { y: buffer(fp32[" + sizes + "], strides: [" +
                     strides + "]) = tensor_to_tensor_buffer(input: x) return y }", settings);
    if (model.error.empty()) model.run({{"x", {{2, 3, 5}, std::vector<float>(30)}}});
    return model.error;
  };
  EXPECT_THAT(find_error("2, 3, 5", "1, 1, ?"), testing::HasSubstr("overlap, since its strides are [1, 1, 1]"));
  // 64 bytes are 16 fp32 elements, so the open stride becomes 16. Element [1, 0, 1] is then at 15
  // + 1 = 16, where [0, 1, 0] is too.
  EXPECT_THAT(find_error("2, 3, 5", "15, ?, 1"), testing::HasSubstr("since its strides are [15, 16, 1]"));
  EXPECT_THAT(find_error("2, ?, 5", "15, ?, 1"), testing::HasSubstr("more elements than its memory has room for"));
  // These strides interleave dimensions or leave gaps, but give each element its own place. With
  // {1, ?, 3}, the first and last dimensions reach up to 1 + 4 * 3 = 13, which is below the row
  // stride of 16.
  for (const char* strides : {"1, ?, 3", "60, ?, 1", "1, 2, 6"}) EXPECT_EQ(find_error("2, 3, 5", strides), "");
  constexpr int32_t fp16_with_arguments = INT32_MIN + VELTDataTypeFloat16;
  // In fp16, 64 bytes hold 32 elements. The strides that fit in fp32 now collide: [0, 2, 0] and
  // [1, 0, 4] are both at 64.
  EXPECT_THAT(find_error("2, 3, 5", "60, ?, 1", {.downconvert_mode = fp16_with_arguments}),
              testing::HasSubstr("since its strides are [60, 32, 1]"));
}

// Each output element is 1 + 1. It would be 3 if another output had overwritten an element of x too early.
TEST(SharedPointers, ElementsThatAreReadLater) {
  // In each case, writing y in the simplest order would change x too early. In the first, row 1 of
  // y replaces the row of x that row 2 still needs. In the second, the single row of x is needed
  // three times. In the third, b replaces the first half of x before a is computed. In the last,
  // y[1, 0] is at 104, where x[1, 4] is stored.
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
    // The last case needs 2 * 104 + 100 = 308 elements, more than the 300 of its sizes. Its gaps
    // aren't results, so the check below looks for a 2 and for the absence of 3 instead of
    // comparing all elements.
    const std::vector<float> ones(400, 1);
    const fp32_tensor y = model.run({{"x", {row.x, ones}}, {"z", {row.z, ones}}})["y"];
    EXPECT_THAT(y.values, testing::AllOf(testing::Contains(2), testing::Not(testing::Contains(3))))
        << row.operations << model.error;
  }
}

// Copying from the front within the same memory would write 3 over the 1 before it is read, and
// give {3, 2, 3}.
TEST(SharedPointers, ReversedInput) {
  text_model model("function main(x: fp32[?]) opset tza18 {"
                   "y = slice_by_index(x: x, begin: [-1], end: [0], stride: [-1], end_mask: [true]) return y }",
                   {.shared_io = {{"y", "x"}}});
  EXPECT_EQ(model.run({{"x", {{3}, {1, 2, 3}}}})["y"].values, (std::vector<float>{3, 2, 1})) << model.error;
}

TEST(ConcatAndSlice, TakesPartsOfBothInputs) {
  // The inputs have 4 and 6 columns. The slice from 2 to 7 takes 2 columns of a, from 2 on, and 3
  // columns of b, from 0 on. Negative bounds count from the end and large ones are cut off: -3 to
  // 99 means 7 to 10, the last 3 columns of b. A slice that starts behind a has start0 = 4 and
  // count0 = 0.
  const struct { int64_t begin, end, start0, count0, start1, count1; } cases[] = {
      {2, 7, 2, 2, 0, 3}, {5, 9, 4, 0, 1, 4}, {1, 3, 1, 2, 0, 0}, {-3, 99, 4, 0, 3, 3}, {4, 4, 4, 0, 0, 0}};
  for (const auto& row : cases) {
    graph_builder graph;
    Tensor *concatenated = graph.tensor("c", {2, 10}), *sliced = graph.tensor("s", {2, -1});
    auto* concat = graph.op<op::concat>(concatenated, {graph.input("a", {2, 4}), graph.input("b", {2, 6})});
    concat->axis = 1;
    auto* slice = graph.op<op::slice>(sliced, {});
    slice->set_input("input", concatenated);
    slice->begin = {0, row.begin};
    slice->end = {2, row.end};
    slice->stride = {1, 1};
    slice->begin_mask = slice->end_mask = slice->squeeze_mask = {0, 0};
    const auto fused = op::concat_and_slice::make(*concat, *slice);
    ASSERT_TRUE(fused);
    EXPECT_EQ(std::tuple(fused->slice_start0, fused->slice_count0, fused->slice_start1, fused->slice_count1),
              std::tuple(row.start0, row.count0, row.start1, row.count1))
        << row.begin << " to " << row.end;
    slice->begin[0] = 1;                         // the slice must contain all rows
    EXPECT_FALSE(op::concat_and_slice::make(*concat, *slice));
  }

  constexpr VELTDataType fp32 = VELTDataTypeFloat32;
  HandMadeGraph graph;
  auto *c = graph.output("c", fp32, {2, 3}), *s = graph.output("s", fp32, {2, 2});
  auto *a = graph.input("a", fp32, {2, 1}), *b = graph.input("b", fp32, {2, 2});
  // The kernel counts in bytes along the rows. The slice takes the only column of a and skips 4
  // bytes of b, so it gets the second column of b. One call writes both the concatenation and the
  // slice.
  velt_graph_concat_and_slice_params params{};
  params.slice_count0 = params.slice_count1 = sizeof(float);
  params.slice_start1 = sizeof(float);
  graph.call(KERNEL_CONCAT_AND_SLICE, params, {c, s}, {a, b});
  std::vector<float> concat_result(6), slice_result(4), first{1, 2}, second{3, 4, 5, 6};
  ASSERT_EQ(graph.run({concat_result.data(), slice_result.data(), first.data(), second.data()}), 0);
  EXPECT_THAT(concat_result, testing::ElementsAre(1, 3, 4, 2, 5, 6));
  EXPECT_THAT(slice_result, testing::ElementsAre(1, 4, 2, 6));
}

}  // namespace
}  // namespace velt::test
