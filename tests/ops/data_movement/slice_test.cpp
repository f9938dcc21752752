// Slices against a plain loop, with sizes that the compiler knows and with sizes that only the run knows.
#include "tests/support/text_model.h"

#include <gmock/gmock.h>

#include <bit>
#include <random>

namespace velt::test {
namespace {

struct bounds { int64_t begin, end, step; bool from_first, to_last, squeezed; };

// The elements that a slice takes of one dimension. `turned`: the end lies before the begin.
struct taken { std::vector<int64_t> elements; bool outside = false, turned = false; };
taken take(int64_t size, const bounds& b) {
  taken result;
  const int64_t begin = b.begin < 0 ? b.begin + size : b.begin, end = b.end < 0 ? b.end + size : b.end;
  if (b.squeezed) {
    const int64_t index = b.from_first ? 0 : begin;
    result.outside = index < 0 || index >= size;
    result.elements = {index};
    return result;
  }
  const int64_t low = b.step > 0 ? 0 : -1, high = b.step > 0 ? size : size - 1;
  const int64_t first = b.from_first ? (b.step > 0 ? low : high) : std::clamp(begin, low, high);
  const int64_t last = b.to_last ? (b.step > 0 ? high : low) : std::clamp(end, low, high);
  for (int64_t i = first; b.step > 0 ? i < last : i > last; i += b.step) result.elements.push_back(i);
  result.turned = b.step > 0 ? last < first : last > first;
  return result;
}

std::string list(const std::vector<bounds>& slice, auto&& field) {
  std::string text = "[";
  for (const bounds& each : slice) {
    const auto value = field(each);
    if constexpr (std::is_same_v<decltype(value), const bool>) text += value ? "true, " : "false, ";
    else text += std::to_string(value) + ", ";
  }
  return text.substr(0, text.size() - 2) + "]";
}

TEST(Slices, AgreeWithAPlainLoop) {
  std::mt19937 random(1);
  const auto between = [&](int64_t low, int64_t high) {
    return std::uniform_int_distribution<int64_t>(low, high)(random);
  };
  for (int i = 0; i < 10000; ++i) {
    const std::vector<int64_t> sizes{between(1, 6), between(1, 6)};
    std::vector<bounds> slice;
    for (int k = 0; k < 2; ++k) {
      const int64_t step = between(1, 3) * (between(0, 1) ? 1 : -1);
      slice.push_back(
          {between(-9, 9), between(-9, 9), step, between(0, 3) == 0, between(0, 3) == 0, between(0, 4) == 0});
    }
    fp32_tensor x{sizes, std::vector<float>(size_t(sizes[0] * sizes[1]))}, expected;
    std::iota(x.values.begin(), x.values.end(), 1.0f);
    const taken rows = take(sizes[0], slice[0]), columns = take(sizes[1], slice[1]);
    if (!slice[0].squeezed) expected.sizes.push_back(int64_t(rows.elements.size()));
    if (!slice[1].squeezed) expected.sizes.push_back(int64_t(columns.elements.size()));
    for (const int64_t r : rows.elements)
      for (const int64_t c : columns.elements)
        if (!rows.outside && !columns.outside) expected.values.push_back(x.values[size_t(r * sizes[1] + c)]);

    for (const bool open : {false, true}) {
      const std::string type =
          open ? "fp32[?, ?]" : "fp32[" + std::to_string(sizes[0]) + ", " + std::to_string(sizes[1]) + "]";
      const std::string text = "function main(x: " + type + ") opset tza18 {\n  y = slice_by_index(x: x, begin: " +
                               list(slice, [](const bounds& b) { return b.begin; }) + ", end: " +
                               list(slice, [](const bounds& b) { return b.end; }) + ", stride: " +
                               list(slice, [](const bounds& b) { return b.step; }) + ",\n    begin_mask: " +
                               list(slice, [](const bounds& b) { return b.from_first; }) + ", end_mask: " +
                               list(slice, [](const bounds& b) { return b.to_last; }) + ", squeeze_mask: " +
                               list(slice, [](const bounds& b) { return b.squeezed; }) + ")\n  return y\n}";
      SCOPED_TRACE(std::to_string(sizes[0]) + " x " + std::to_string(sizes[1]) + "\n" + text);
      text_model model(text);
      const bool outside = rows.outside || columns.outside;
      ASSERT_EQ(model.ready(), open || !outside) << model.error;
      if (!model.ready()) continue;
      const auto results = model.run({{"x", x}});
      if (outside || (open && (rows.turned || columns.turned))) {
        EXPECT_TRUE(results.empty());
        EXPECT_THAT(model.error, testing::HasSubstr("VELT slice_by_index: Error in shape deduction."));
      } else {
        ASSERT_FALSE(results.empty()) << model.error;
        EXPECT_EQ(results.at("y"), expected);
      }
    }
  }
}

// A context keeps what it has planned while all sizes stay, but not for bounds that a run brings.
TEST(Slices, BeginWhereEachRunSays) {
  text_model model("function main(x: fp32[?], b: int32[1]) opset tza18 {"
                   " s = slice_by_size(x: x, begin: b, size: [2]) y = reverse(x: s, axes: [0]) return y }");
  for (const int32_t begin : {0, 1, 3}) {
    const auto first = static_cast<float>(begin);
    const auto results = model.run({{"x", {{5}, {0, 1, 2, 3, 4}}}, {"b", {{1}, {std::bit_cast<float>(begin)}}}});
    ASSERT_FALSE(results.empty()) << model.error;
    EXPECT_EQ(results.at("y"), (fp32_tensor{{2}, {first + 1, first}}));
  }
}

// Known pieces of an axis of unknown size are all of it, or the run fails.
TEST(Slices, RefusePiecesThatAreNotTheWhole) {
  text_model model(
      "function main(x: fp32[?]) opset tza18 { a, b = split(x: x, axis: 0, split_sizes: [2, 3]) return b }");
  for (const int64_t size : {3, 6}) {
    EXPECT_TRUE(model.run({{"x", {{size}, std::vector<float>(size_t(size))}}}).empty()) << size;
    EXPECT_THAT(model.error, testing::HasSubstr("expected to be"));
  }
}

}  // namespace
}  // namespace velt::test
