// Operators that create tensors: large results, fp16, and errors.
#include "tests/support/text_model.h"

#include <gmock/gmock.h>
#include <sys/mman.h>

namespace velt::test {
namespace {

using testing::HasSubstr;

// The input is cast to each type before the search, and the places are cast to fp32 for the
// comparison. The number of rows of the result isn't known until the model runs.
TEST(NonZero, FindsEveryPlaceInLongRows) {
  for (const std::string type : {"fp32", "fp16", "int32", "bool"}) {
    text_model model("function main(x: fp32[?, 150]) opset tza18 { a: " + type + "[?, 150] = cast(x: x) " +
                     "p = non_zero(x: a) y: fp32[?, 2] = cast(x: p) return y }");
    fp32_tensor x{{3, 150}, std::vector<float>(450)}, expected{{0, 2}, {}};
    // These include the first and last column of a row and places in the middle, such as 363 = 2 *
    // 150 + 63, which is {2, 63}. They must ascend, because the expected pairs are appended in
    // this order.
    for (const int position : {0, 31, 64, 149, 150, 299, 363, 449}) {
      x.values[size_t(position)] = 1;
      expected.values.insert(expected.values.end(), {float(position / 150), float(position % 150)});
      ++expected.sizes[0];
    }
    EXPECT_EQ(model.run({{"x", x}})["y"], expected) << type << model.error;
  }
}

// The error is found by the compiler if the size is static, otherwise at run time, before the memory is read.
TEST(Places, FitTheirType) {
  // The last place along this axis is 2^31, one more than an int32 can hold.
  constexpr int64_t size = (int64_t{1} << 31) + 1;
  constexpr size_t bytes = 4 * size;
  // This reserves a little over 8 GiB of addresses. Pages get memory when they are first touched,
  // so the test is cheap as long as the operators refuse before they read or write.
  void* const memory =
      mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  ASSERT_NE(memory, MAP_FAILED);
  const auto has_message = HasSubstr("the axis has more elements than the type of their places can tell apart");
  const struct {
    std::string type, operation;
  } cases[] = {{"bool", "y = non_zero(x: x)"},
               {"fp16", "y = reduce_argmax(x: x)"},
               {"int8", "y = argsort(x: x)"},
               {"int8", "best, y = topk(x: x)"}};
  for (const auto& [type, operation] : cases) {
    const auto make_model = [&](const std::string& size) {
      return "function main(x: " + type + "[" + size + "]) opset tza18 { " + operation + " return y }";
    };
    // With the size in the text, compiling alone must produce the error.
    EXPECT_THAT(text_model(make_model(std::to_string(size))).error, has_message) << operation;
    text_model dynamic_model(make_model("?"));
    VELTTensor y{}, x{};
    VELTGraphGetTensor(dynamic_model.graph(), "main", "y", false, &y);
    VELTGraphGetTensor(dynamic_model.graph(), "main", "x", false, &x);
    x.size[0] = size, x.stride[0] = 1;
    // Input and output can share the mapping because the execution is expected to fail before it
    // uses either.
    x.data = y.data = memory, x.data_size_in_bytes = y.data_size_in_bytes = bytes;
    velt_graph_argument_t arguments[] = {{&y, sizeof y}, {&x, sizeof x}};
    EXPECT_EQ(VELTGraphContextExecute_v2(dynamic_model.context(), "main", 2, arguments, 0, nullptr), -1) << operation;
    EXPECT_THAT(dynamic_model.error, has_message) << operation;
  }
  munmap(memory, bytes);
}

// The index of each element is rounded to fp16 first.
TEST(Range, InHalfPrecision) {
  text_model model("function main(x: fp32[1]) opset tza18 { e: fp16[1] = cast(x: x) n = squeeze(x: e, axes: [0]) "
                   "const zero = fp16{0} const one = fp16{1} "
                   "r: fp16[?] = range_1d(start: zero, end: n, step: one) y: fp32[?] = cast(x: r) return y }");
  const fp32_tensor y = model.run({{"x", {{1}, {2052}}}})["y"];
  ASSERT_EQ(y.values.size(), 2052) << model.error;
  const std::vector last(y.values.end() - 6, y.values.end());
  // Above 2048, neighbouring fp16 values are 2 apart, and ties go to the even significand: 2049
  // becomes 2048 and 2051 becomes 2052. So the end itself appears, though the range excludes it. A
  // running sum would never get past 2048, as 2048 + 1 rounds back to it.
  EXPECT_THAT(last, testing::ElementsAre(2046, 2047, 2048, 2048, 2050, 2052));
}

TEST(Fill, RefusesWhatMakesNoSense) {
  const struct { const char *operation, *message; } cases[] = {
      {"y = fill(shape: [2, 0], value: 1.0)", "shape[1] is non-positive: needs to be positive"},
      {"const v = int8{1} y = fill(shape: [2], value: v)", "Unsupported data type for value"},
      {"y = one_hot(indices: i, one_hot_vector_size: 0, axis: 0, on_value: 1, off_value: 0)", "needs to be positive"},
      {"y = one_hot(indices: i, one_hot_vector_size: 4, axis: 0, on_value: 1, off_value: 0.0)", "must match"},
      // Operands that are only known at run time.
      {"s = sub(x: i, y: 9) y = fill(shape: s, value: 1.0)", "input shape must have positive entries"},
      {"n = squeeze(x: i, axes: [0]) y = range_1d(start: 9, end: n, step: 1)", "Invalid range"},
      {"y = one_hot(indices: i, one_hot_vector_size: 1, axis: 0, on_value: 1, off_value: 0)", "got an index"},
      {"n = squeeze(x: i, axes: [0]) y = range_1d(start: 0, end: 9, step: n)", ""},
      {"y = one_hot(indices: i, one_hot_vector_size: 4, axis: 0, on_value: 1, off_value: 0)", ""}};
  for (const auto& [operation, message] : cases) {
    text_model model("function main(x: fp32[1]) opset tza18 { i: int32[1] = cast(x: x) " + std::string(operation) +
                     " return y }");
    // If the compiler has already refused the operation, there is nothing to run, and the message
    // is all that is checked.
    if (model.ready()) {
      // The input is 1 here and 4 below. A case with a message must fail for both: the shape is 1
      // - 9 = -8 and then -5, the range goes from 9 up to 1 and then 4, and neither index fits a
      // vector of size 1.
      EXPECT_EQ(model.run({{"x", {{1}, {1}}}}).empty(), *message != 0) << operation;
      EXPECT_TRUE(model.run({{"x", {{1}, {4}}}}).empty() || message == std::string()) << operation;
    }
    EXPECT_THAT(model.error, HasSubstr(message)) << operation;
  }
}

}  // namespace
}  // namespace velt::test
