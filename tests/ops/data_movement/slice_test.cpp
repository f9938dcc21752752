// Compares slices with a plain loop, for static and dynamic sizes.
#include "tests/support/text_model.h"

#include <gmock/gmock.h>

#include <bit>
#include <random>

namespace velt::test {
namespace {

// The bounds of one dimension. Negative `begin` and `end` count from the end of the dimension, a
// mask that is set replaces its bound by the edge where the walk starts or stops, and `step` must
// not be zero.
struct bounds { int64_t begin, end, step; bool begin_mask, end_mask, is_squeezed; };

// The indices that a slice selects along one dimension. `is_reversed`: the end comes before the beginning.
struct selection { std::vector<int64_t> elements; bool is_out_of_range = false, is_reversed = false; };
// The expected answer, found by walking the indices one by one. With size 5, begin -1, end -9 and
// step -2, the begin becomes 4, the end becomes -4 and is clamped to -1, and the walk gives 4, 2,
// 0.
selection select_elements(int64_t size, const bounds& b) {
  selection result;
  const int64_t begin = b.begin < 0 ? b.begin + size : b.begin, end = b.end < 0 ? b.end + size : b.end;
  if (b.is_squeezed) {
    // A squeezed dimension uses neither the end nor the step, and its index isn't clamped. An
    // index out of range is still stored, so callers must look at the flag before they use it.
    const int64_t index = b.begin_mask ? 0 : begin;
    result.is_out_of_range = index < 0 || index >= size;
    result.elements = {index};
    return result;
  }
  // Going backwards, the end may be -1, one place before the first element; otherwise index 0
  // could not be reached.
  const int64_t low = b.step > 0 ? 0 : -1, high = b.step > 0 ? size : size - 1;
  const int64_t first = b.begin_mask ? (b.step > 0 ? low : high) : std::clamp(begin, low, high);
  const int64_t last = b.end_mask ? (b.step > 0 ? high : low) : std::clamp(end, low, high);
  for (int64_t i = first; b.step > 0 ? i < last : i > last; i += b.step) result.elements.push_back(i);
  // This compares the clamped bounds: begin 7 and end 6 in a dimension of 5 both become 5, so the
  // slice is empty but not reversed.
  result.is_reversed = b.step > 0 ? last < first : last > first;
  return result;
}

std::string format_list(const std::vector<bounds>& slice, auto&& field) {
  std::string text = "[";
  for (const bounds& each : slice) {
    const auto value = field(each);
    // `value` is declared const, so the type to compare with is `const bool`. Without this branch
    // a mask would be written as 1 or 0.
    if constexpr (std::is_same_v<decltype(value), const bool>) text += value ? "true, " : "false, ";
    else text += std::to_string(value) + ", ";
  }
  // Cuts the last comma and space. For an empty list `size() - 2` wraps around, so nothing is cut
  // and the text is [].
  return text.substr(0, text.size() - 2) + "]";
}

TEST(Slices, AgreeWithAPlainLoop) {
  // The fixed seed makes a failure repeatable.
  std::mt19937 random(1);
  const auto random_between = [&](int64_t low, int64_t high) {
    return std::uniform_int_distribution<int64_t>(low, high)(random);
  };
  for (int i = 0; i < 10000; ++i) {
    const std::vector<int64_t> sizes{random_between(1, 6), random_between(1, 6)};
    std::vector<bounds> slice;
    for (int k = 0; k < 2; ++k) {
      const int64_t step = random_between(1, 3) * (random_between(0, 1) ? 1 : -1);
      // Bounds go up to 9 in both directions while sizes end at 6, so many lie outside. Each bound
      // is masked in about a quarter of the cases, and a dimension is squeezed in about a fifth.
      slice.push_back({random_between(-9, 9), random_between(-9, 9), step, random_between(0, 3) == 0,
                       random_between(0, 3) == 0, random_between(0, 4) == 0});
    }
    fp32_tensor x{sizes, std::vector<float>(size_t(sizes[0] * sizes[1]))}, expected;
    std::iota(x.values.begin(), x.values.end(), 1.0f);
    const selection rows = select_elements(sizes[0], slice[0]), columns = select_elements(sizes[1], slice[1]);
    // A squeezed dimension disappears from the sizes but still selects one element, so with both
    // squeezed the result has no sizes and one value.
    if (!slice[0].is_squeezed) expected.sizes.push_back(int64_t(rows.elements.size()));
    if (!slice[1].is_squeezed) expected.sizes.push_back(int64_t(columns.elements.size()));
    for (const int64_t r : rows.elements)
      for (const int64_t c : columns.elements)
        if (!rows.is_out_of_range && !columns.is_out_of_range)
          expected.values.push_back(x.values[size_t(r * sizes[1] + c)]);

    for (const bool has_dynamic_size : {false, true}) {
      const std::string type =
          has_dynamic_size ? "fp32[?, ?]" : "fp32[" + std::to_string(sizes[0]) + ", " + std::to_string(sizes[1]) + "]";
      const std::string text = "function main(x: " + type + ") opset tza18 {\n  y = slice_by_index(x: x, begin: " +
                               format_list(slice, [](const bounds& b) { return b.begin; }) + ", end: " +
                               format_list(slice, [](const bounds& b) { return b.end; }) + ", stride: " +
                               format_list(slice, [](const bounds& b) { return b.step; }) + ",\n    begin_mask: " +
                               format_list(slice, [](const bounds& b) { return b.begin_mask; }) + ", end_mask: " +
                               format_list(slice, [](const bounds& b) { return b.end_mask; }) + ", squeeze_mask: " +
                               format_list(slice, [](const bounds& b) { return b.is_squeezed; }) + ")\n  return y\n}";
      SCOPED_TRACE(std::to_string(sizes[0]) + " x " + std::to_string(sizes[1]) + "\n" + text);
      text_model model(text);
      const bool is_out_of_range = rows.is_out_of_range || columns.is_out_of_range;
      // An index out of range is found when the model is built if the sizes are known. With open
      // sizes the model is built, and the run has to fail.
      ASSERT_EQ(model.ready(), has_dynamic_size || !is_out_of_range) << model.error;
      if (!model.ready()) continue;
      const auto results = model.run({{"x", x}});
      // Reversed bounds are an error just for open sizes. With known sizes, begin 4 and end 1 in
      // steps of 1 give an empty result, which the comparison below expects.
      if (is_out_of_range || (has_dynamic_size && (rows.is_reversed || columns.is_reversed))) {
        EXPECT_TRUE(results.empty());
        EXPECT_THAT(model.error, testing::HasSubstr("VELT slice_by_index: Error in shape deduction."));
      } else {
        ASSERT_FALSE(results.empty()) << model.error;
        EXPECT_EQ(results.at("y"), expected);
      }
    }
  }
}

// A context keeps the plan of an operation while all sizes stay the same, but must not keep bounds from an input.
TEST(Slices, BeginWhereEachRunSays) {
  text_model model("function main(x: fp32[?], b: int32[1]) opset tza18 {"
                   " s = slice_by_size(x: x, begin: b, size: [2]) y = reverse(x: s, axes: [0]) return y }");
  // The size of `x` is the same in all runs, so a plan that kept the first beginning would give 1,
  // 0 each time. The last beginning, 3, is the largest for a slice of 2 out of 5.
  for (const int32_t begin : {0, 1, 3}) {
    const auto first = static_cast<float>(begin);
    const auto results = model.run({{"x", {{5}, {0, 1, 2, 3, 4}}}, {"b", {{1}, {std::bit_cast<float>(begin)}}}});
    ASSERT_FALSE(results.empty()) << model.error;
    // Each element equals its index, so beginning at 3 selects 3, 4, which is returned as 4, 3.
    EXPECT_EQ(results.at("y"), (fp32_tensor{{2}, {first + 1, first}}));
  }
}

// The filled part of a cache is multiplied without a copy.
TEST(Slices, AreViewsForProductsUpToAnEndFromAnInput) {
  text_model model("function main(x: fp32[2, 3, 2], e: int32[3]) opset tza18 {"
                   " s = slice_by_index(x: x, begin: [0, 1, 0], end: e, end_mask: [true, false, true])"
                   " y = matmul(x: fp32[1, 1, 2]{1, 10}, y: s, transpose_y: true) return y }");
  // Equal results would not show whether a copy was made, so the kernel is checked by name.
  EXPECT_THAT(model.kernels(), testing::HasSubstr("COPY_SLICE_BY_INDEX_ALIAS_DYNAMIC"));
  // Multiplying by [1, 10] gives each pair its own number: the pair 3, 4 gives 43, and 9, 1 gives
  // 19. Ending at 3 adds the pairs 5, 6 and 2, 3, which give 65 and 32.
  const fp32_tensor x{{2, 3, 2}, {1, 2, 3, 4, 5, 6, 7, 8, 9, 1, 2, 3}};
  const auto multiply_until = [&](int32_t end) {
    // The zeros around `end` have no effect because their dimensions are masked. If the run fails,
    // the lookup of `y` gives an empty tensor, and the comparison fails.
    return model.run({{"x", x}, {"e", {{3}, {0, std::bit_cast<float>(end), 0}}}})["y"];
  };
  EXPECT_EQ(multiply_until(2), (fp32_tensor{{2, 1, 1}, {43, 19}})) << model.error;
  EXPECT_EQ(multiply_until(3), (fp32_tensor{{2, 1, 2}, {43, 65, 19, 32}})) << model.error;
}

// If the axis has a dynamic size, the sizes of the splits must add up to it, or the execution fails.
TEST(Slices, RefusePiecesThatAreNotTheWhole) {
  text_model model(
      "function main(x: fp32[?]) opset tza18 { a, b = split(x: x, axis: 0, split_sizes: [2, 3]) return b }");
  // The pieces need 2 + 3 = 5 elements. With 3 the second piece would be too short, and with 6 one
  // element would belong to no piece.
  for (const int64_t size : {3, 6}) {
    EXPECT_TRUE(model.run({{"x", {{size}, std::vector<float>(size_t(size))}}}).empty()) << size;
    EXPECT_THAT(model.error, testing::HasSubstr("expected to be"));
  }
}

}  // namespace
}  // namespace velt::test
