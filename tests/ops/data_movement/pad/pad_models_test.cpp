// Fusions and errors of models that pad and tile.
#include "tests/support/text_model.h"

#include <gmock/gmock.h>

namespace velt::test {
namespace {

// Each model declares all four arguments, so a case may use any of them, but its operations must
// define `y`, which the function returns. `k` brings amounts that are known at run time, and `e`
// has an open number of rows.
std::string make_function(const char* operations) {
  return "function main(x: fp32[2, 3], k: int32[2], r: fp32[2, 1], e: fp32[?, 3]) opset tza18 { " +
         std::string(operations) + " return y }";
}

TEST(PadModels, DoNoWorkTwice) {
  // Pads join if one pad gives the same values. Reflecting a b c by 1 on the left twice gives b a
  // b c, then a b a b c, but a single pad by 2 gives c b a b c, so these stay apart. So do pads
  // with different constants, and a pad whose result has other readers. A tile disappears if
  // broadcasting in the addition does its work: `x` has the full size 2 x 3, whereas adding `r` to
  // itself would give 2 x 1.
  const struct { const char *operations, *kernels; } cases[] = {
      {"a = pad(x: x, pad: [1, 2]) y = pad(x: a, pad: [1, 0, 0, 1])", "PAD_GENERIC"},
      {"a = pad(x: x, pad: [1, 2], constant_val: 1.0) y = pad(x: a, pad: [1, 0])", "PAD_GENERIC PAD_GENERIC"},
      {"a = pad(x: x, pad: [1, 0], mode: \"reflect\") y = pad(x: a, pad: [0, 1], mode: \"reflect\")", "PAD_GENERIC"},
      {"a = pad(x: x, pad: [1, 0], mode: \"reflect\") y = pad(x: a, pad: [1, 0], mode: \"reflect\")",
       "PAD_GENERIC PAD_GENERIC"},
      {"a = pad(x: x, pad: [1, 1]) b = abs(x: a) c = add(x: a, y: b) y = pad(x: c, pad: [1, 1])",
       "PAD_GENERIC ARITHMETIC_UNARY ARITHMETIC_BINARY PAD_GENERIC"},
      {"a = tile(x: r, reps: [1, 3]) y = add(x: a, y: x)", "ARITHMETIC_BINARY"},
      {"a = tile(x: r, reps: [1, 3]) y = add(x: a, y: r)", "TILE_GENERIC ARITHMETIC_BINARY"}};
  for (const auto& [operations, kernels] : cases) {
    const text_model model(make_function(operations));
    ASSERT_TRUE(model.ready()) << operations << ": " << model.error;
    EXPECT_EQ(model.kernels(), kernels) << operations;
  }
}

TEST(PadModels, AreRefusedWithTheReason) {
  // Reflection leaves out the edge element, so a dimension of 2 has just 1 element to mirror and a
  // pad of 2 is refused.
  const struct { const char *operations, *reason; } cases[] = {
      {"y = pad(x: x, pad: [2, 0, 0, 0], mode: \"reflect\")", "pad size for dim 0 is too big for reflect mode"},
      {"y = pad(x: x, pad: [0, 4], mode: \"replicate\")", "pad size for dim 1 is too big for replicate mode"},
      {"y = pad(x: x, pad: [0, 4], mode: \"REFLECT\")", "Unsupported pad mode 'REFLECT'"},
      {"a: int32[2, 3] = cast(x: x) y = pad(x: a, pad: [0, 4])", "pad op only supports FP16 and FP32 operands"},
      {"y = tile(x: x, reps: [0, 2])", "tile requires reps >= 1"},
      {"y = tile(x: uint4[2]{1, 2}, reps: [2])", "tile only supports operands of whole bytes"}};
  for (const auto& [operations, reason] : cases) {
    const text_model model(make_function(operations));
    EXPECT_FALSE(model.ready()) << operations;
    EXPECT_THAT(model.error, testing::HasSubstr(reason)) << operations;
  }
}

// Amounts that are only known at run time are checked then.
TEST(PadModels, AreRefusedWhenTheyRun) {
  // `first` and `second` become the two elements of `k`. Three columns allow a reflection by 2 but
  // not by 3. In the case with `e` the amount is constant, but the single row passed below has no
  // neighbour to reflect.
  const struct { const char* operations; int32_t first, second; bool succeeds;
  } cases[] = {{"y = pad(x: x, pad: k)", 1, 2, true},
               {"y = pad(x: x, pad: k)", -1, 2, false},
               {"y = pad(x: x, pad: k, mode: \"reflect\")", 2, 2, true},
               {"y = pad(x: x, pad: k, mode: \"reflect\")", 0, 3, false},
               {"y = pad(x: x, pad: k, mode: \"replicate\")", 0, 4, false},
               {"y = pad(x: e, pad: [0, 1, 0, 0], mode: \"reflect\")", 0, 0, false},
               {"y = tile(x: x, reps: k)", 2, 2, true},
               {"y = tile(x: x, reps: k)", 2, -2, false}};
  for (const auto& [operations, first, second, succeeds] : cases) {
    text_model model(make_function(operations));
    ASSERT_TRUE(model.ready()) << operations << ": " << model.error;
    // Tensors hold floats here, so the integers of `k` are passed as bit patterns; converting 2 to
    // 2.0f would give the model another number.
    const auto result = model.run({{"x", {{2, 3}, std::vector<float>(6)}},
                                   {"k", {{2}, {std::bit_cast<float>(first), std::bit_cast<float>(second)}}},
                                   {"r", {{2, 1}, std::vector<float>(2)}},
                                   {"e", {{1, 3}, std::vector<float>(3)}}});
    // A failed run returns no results.
    EXPECT_EQ(!result.empty(), succeeds) << operations << " " << first << " " << second << ": " << model.error;
  }
}

}  // namespace
}  // namespace velt::test
