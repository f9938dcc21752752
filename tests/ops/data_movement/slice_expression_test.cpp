// Slices with bounds that are concatenated from several tensors. Results are the same with and without the rewrite.
#include "graph/ir/options.h"
#include "ops/data_movement/records.h"
#include "tests/graph/runtime/test_context.h"
#include "tests/support/text_model.h"

#include <gmock/gmock.h>

namespace velt::test {
namespace {

using testing::ElementsAre, testing::HasSubstr;

TEST(SliceExpression, AnswersAsPlainSlicesDo) {
  // With i from the input, `b` is [i, 1] and `e` is [i + 3, 5]. Chained slices have to be
  // combined: in the fifth case columns 1 and 3 of `a` are columns 2 and 4 of `x`. In the seventh,
  // `n` is 3 but `i` has one element, so the slice is cut to that element and `c` equals `b`.
  const struct { const char *slice, *kernels;      // the kernel after the rewrite
  } cases[] = {
      {"y = slice_by_index(x: x, begin: b, end: e)", "COPY_SLICE_EXPR"},
      {"y = slice_by_index(x: x, begin: b, end: [0, 9], end_mask: [true, false], stride: [2, 1])", "COPY_SLICE_EXPR"},
      {"y = slice_by_index(x: x, begin: b, end: e, squeeze_mask: [true, false])", "COPY_SLICE_EXPR"},
      {"a = slice_by_index(x: x, begin: [0, 1], end: e) y = slice_by_index(x: a, begin: [0, 0], end: [0, 0], "
       "end_mask: [true, true], stride: [2, 1])",
       "COPY_SLICE_EXPR"},
      {"a = slice_by_index(x: x, begin: [0, 1], end: e, end_mask: [false, true]) "
       "y = slice_by_index(x: a, begin: [0, 1], end: [0, 5], end_mask: [true, false], stride: [1, 2])",
       "COPY_SLICE_EXPR"},
      {"a = slice_by_index(x: x, begin: b, end: e) y: fp32[?, ?] = slice_by_index(x: a, begin: b, end: e, "
       "begin_mask: [true, true])",
       "COPY_SLICE_EXPR"},
      {"a = slice_by_index(x: x, begin: b, end: e, squeeze_mask: [true, true]) y = exp(x: a)", "COPY_SLICE_EXPR"},
      {"n = sub(x: j, y: i) o = slice_by_index(x: i, begin: [0], end: n) c = concat(values: (o, one), axis: 0) "
       "y: fp32[?, ?] = slice_by_index(x: x, begin: c, end: e)",
       "COPY_SLICE_EXPR"},
      {"a = slice_by_size(x: x, begin: [0, 0], size: [4, 6]) h: fp16[4, 6] = cast(x: a) g: fp32[4, 6] = cast(x: h) "
       "s = add(x: a, y: g) y = slice_by_index(x: s, begin: b, end: e)",
       "COPY_SLICE_EXPR"}};
  for (const auto& [slice, kernels] : cases) {
    // The position arrives as a float and is cast in the model, so the bounds aren't known when it
    // is compiled.
    const std::string text =
        std::string("function main(x: fp32[?, 6], p: fp32[1]) opset tza18 { i: int32[1] = cast(x: p) ") +
        "j = add(x: i, y: 3) const one = int32[1]{1} const five = int32[1]{5} "
        "b = concat(values: (i, one), axis: 0) e = concat(values: (j, five), axis: 0) " +
        slice + " return y }";
    model_settings settings;
    settings.predefined_optimizations = PredefinedOptimization::KORV;
    text_model original(text), rewritten(text, settings);
    // The original must not contain the new kernel, or both sides of the comparison would run the
    // same code.
    EXPECT_THAT(original.kernels(), testing::Not(HasSubstr("SLICE_EXPR")));
    EXPECT_THAT(rewritten.kernels(), HasSubstr(kernels)) << slice << rewritten.error;
    // With 4 rows and position 1 the slice takes rows 1 to 3 and ends exactly at the last row. The
    // case that slices 4 x 6 first needs at least these 4 rows.
    for (const int64_t rows : {7, 4})
      for (const float position : {0.f, 1.f}) {
        fp32_tensor x{{rows, 6}, std::vector<float>(size_t(rows) * 6)};
        std::iota(x.values.begin(), x.values.end(), 1.f);
        const text_model::arguments inputs{{"x", x}, {"p", {{1}, {position}}}}, expected = original.run(inputs);
        // Empty results mean a failed run, and two failures would compare equal.
        ASSERT_FALSE(expected.empty()) << slice << original.error;
        EXPECT_EQ(rewritten.run(inputs), expected) << slice << rewritten.error;
      }
  }
}

// A scatter with consecutive indices is replaced by the copy of a slice. This isn't possible if the range from which
// the indices are sliced has a dynamic size, because it may have another number of rows than the state.
TEST(SliceExpression, TakesTheScatterOfNeighboursAsOneRun) {
  // The second case has a range of 8 numbers, so 4 rows of places, for a state of 6 rows. Position
  // -3 then means row 1 of the places but row 3 of the state, and a copied slice would write to
  // the wrong rows. With 12 numbers both have 6 rows and the replacement is right.
  const struct { std::string rows, places; const char *new_kernel, *replaced_kernel; std::vector<float> positions;
  } cases[] = {{"6", "12", "COPY_APPEND_SLICE_KORV_V1", "SCATTER", {0, 3, 4, -3}},
               {"?", "eight", "SCATTER", "COPY_APPEND_SLICE_KORV_V1", {0, -3}}};
  for (const auto& [rows, places, new_kernel, replaced_kernel, positions] : cases) {
    // `t` holds the index of each element of the flattened matrix, two per row. At position 3,
    // `places` is the rows [6, 7] and [8, 9], so the scatter replaces rows 3 and 4 with the second
    // matrix of `u`, which is 104 to 107.
    const std::string text = "function main(s: fp32[2, " + rows + R"(, 2], u: fp32[3, 2, 2], p: fp32[1]) opset tza18 {
        a = slice_by_index(x: s, begin: [1, 0, 0], end: [2, 6, 2]) b = squeeze(x: a, axes: [0])
        f = reshape(x: b, shape: [-1])
        i: int32[1] = cast(x: p) j = add(x: i, y: 2) const zero = int32[1]{0} const two = int32[1]{2}
        begin = concat(values: (i, zero), axis: 0) end = concat(values: (j, two), axis: 0)
        h = sub(x: j, y: i) g = mul(x: h, y: 4) eight = squeeze(x: g, axes: [0])
        n = range_1d(start: 0, end: )" + places + R"(, step: 1) t = reshape(x: n, shape: [-1, 2])
        places = slice_by_index(x: t, begin: begin, end: end) places_in_a_row = reshape(x: places, shape: [-1])
        v = slice_by_index(x: u, begin: [1, 0, 0], end: [2, 2, 2]) updates = reshape(x: v, shape: [4])
        w = scatter(data: f, indices: places_in_a_row, updates: updates, axis: 0, mode: "update")
        r = reshape(x: w, shape: [-1, 2]) y = stack(values: (r, b), axis: 0)
        z = slice_by_index(x: r, begin: begin, end: end) return y, z })";
    model_settings settings;
    settings.predefined_optimizations = PredefinedOptimization::KORV;
    text_model original(text), rewritten(text, settings);
    EXPECT_THAT(rewritten.kernels(), HasSubstr(new_kernel)) << rewritten.error;
    // The rewrite must take the place of the scatter, and where it doesn't apply, the scatter must
    // still be there.
    EXPECT_THAT(rewritten.kernels(), testing::Not(HasSubstr(replaced_kernel)));
    // The state counts from 1 to 24 and the updates from 100, so a value in the wrong place can't
    // be taken for the right one.
    fp32_tensor state{{2, 6, 2}, std::vector<float>(24)}, updates{{3, 2, 2}, std::vector<float>(12)};
    std::iota(state.values.begin(), state.values.end(), 1.f);
    std::iota(updates.values.begin(), updates.values.end(), 100.f);
    // Negative positions count from the end: with 6 rows, -3 gives the bounds -3 and -1, which are
    // rows 3 and 4.
    for (const float position : positions) {
      const text_model::arguments inputs{{"s", state}, {"u", updates}, {"p", {{1}, {position}}}};
      const text_model::arguments expected = original.run(inputs);
      ASSERT_FALSE(expected.empty()) << original.error;
      EXPECT_EQ(rewritten.run(inputs), expected) << rewritten.error;
    }
  }
}

// A kernel that the compiler doesn't use any more: appends values to a state.
TEST(SliceExpression, AppendsBetweenBounds) {
  constexpr VELTDataType fp32 = VELTDataTypeFloat32, int32 = VELTDataTypeInt32;
  HandMadeGraph graph;
  auto *z = graph.output("z", fp32, {4, 2}), *x = graph.input("x", fp32, {4, 2}), *at = graph.input("at", int32, {2});
  auto* updates = graph.constant<float>({2, 2}, {5, 6, 7, 8});
  // The input `at` is where the update begins, and the constant {3, 2} is where it ends. The
  // beginning changes from run to run, while the end and the updates stay.
  graph.call(KERNEL_COPY_APPEND_SLICE_KORV_V0, copy_dynamic_params{}, {z},
             {x, updates, at, graph.constant<int32_t>({2}, {3, 2})});
  std::vector<float> source(8, 1), destination(8);
  // Returns the status of the run, which is 0 on success. The pointers follow the order in which
  // the operands were declared: `z`, `x`, `at`.
  const auto run = [&](int32_t row) {
    std::vector<int32_t> begin{row, 0};
    return graph.run({destination.data(), source.data(), begin.data()});
  };
  EXPECT_EQ(run(1), 0);
  // Rows 1 and 2 are elements 2 to 5, which take the four updates; the others come from the
  // source.
  EXPECT_THAT(destination, ElementsAre(1, 1, 5, 6, 7, 8, 1, 1));
  // From row 0 to row 3 there are 6 elements, but just 4 updates.
  EXPECT_EQ(run(0), -1);             // more elements than updates
  EXPECT_EQ(run(-1), -1);
  EXPECT_EQ(run(3), 0);              // nothing to write
  // The values 5 to 8 of the first run are gone, so the state is copied even if there is nothing
  // to append.
  EXPECT_THAT(destination, ElementsAre(1, 1, 1, 1, 1, 1, 1, 1));
}

}  // namespace
}  // namespace velt::test
