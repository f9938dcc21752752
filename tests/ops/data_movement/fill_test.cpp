// Tensors made from numbers and places: large ones, half precision, and what is refused.
#include "tests/support/text_model.h"

#include <gmock/gmock.h>
#include <sys/mman.h>

namespace velt::test {
namespace {

using testing::HasSubstr;

TEST(NonZero, FindsEveryPlaceInLongRows) {
  for (const std::string type : {"fp32", "fp16", "int32", "bool"}) {
    text_model model("function main(x: fp32[?, 150]) opset tza18 { a: " + type + "[?, 150] = cast(x: x) " +
                     "p = non_zero(x: a) y: fp32[?, 2] = cast(x: p) return y }");
    fp32_tensor x{{3, 150}, std::vector<float>(450)}, places{{0, 2}, {}};
    for (const int at : {0, 31, 64, 149, 150, 299, 363, 449}) {
      x.values[size_t(at)] = 1;
      places.values.insert(places.values.end(), {float(at / 150), float(at % 150)});
      ++places.sizes[0];
    }
    EXPECT_EQ(model.run({{"x", x}})["y"], places) << type << model.error;
  }
}

// Whether the size is known when the model compiles, or only when it runs. Then nobody reads all this memory.
TEST(Places, FitTheirType) {
  constexpr int64_t size = (int64_t{1} << 31) + 1;
  constexpr size_t bytes = 4 * size;
  void* const memory =
      mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  ASSERT_NE(memory, MAP_FAILED);
  const auto refuses = HasSubstr("the axis has more elements than the type of their places can tell apart");
  const struct {
    std::string type, operation;
  } cases[] = {{"bool", "y = non_zero(x: x)"},
               {"fp16", "y = reduce_argmax(x: x)"},
               {"int8", "y = argsort(x: x)"},
               {"int8", "best, y = topk(x: x)"}};
  for (const auto& [type, operation] : cases) {
    const auto model_for = [&](const std::string& size) {
      return "function main(x: " + type + "[" + size + "]) opset tza18 { " + operation + " return y }";
    };
    EXPECT_THAT(text_model(model_for(std::to_string(size))).error, refuses) << operation;
    text_model open(model_for("?"));
    VELTTensor y{}, x{};
    VELTGraphGetTensor(open.graph(), "main", "y", false, &y);
    VELTGraphGetTensor(open.graph(), "main", "x", false, &x);
    x.size[0] = size, x.stride[0] = 1;
    x.data = y.data = memory, x.data_size_in_bytes = y.data_size_in_bytes = bytes;
    velt_graph_argument_t arguments[] = {{&y, sizeof y}, {&x, sizeof x}};
    EXPECT_EQ(VELTGraphContextExecute_v2(open.context(), "main", 2, arguments, 0, nullptr), -1) << operation;
    EXPECT_THAT(open.error, refuses) << operation;
  }
  munmap(memory, bytes);
}

// The index is rounded to half precision first.
TEST(Range, InHalfPrecision) {
  text_model model("function main(x: fp32[1]) opset tza18 { e: fp16[1] = cast(x: x) n = squeeze(x: e, axes: [0]) "
                   "const zero = fp16{0} const one = fp16{1} "
                   "r: fp16[?] = range_1d(start: zero, end: n, step: one) y: fp32[?] = cast(x: r) return y }");
  const fp32_tensor y = model.run({{"x", {{1}, {2052}}}})["y"];
  ASSERT_EQ(y.values.size(), 2052) << model.error;
  const std::vector last(y.values.end() - 6, y.values.end());
  EXPECT_THAT(last, testing::ElementsAre(2046, 2047, 2048, 2048, 2050, 2052));
}

TEST(Fill, RefusesWhatMakesNoSense) {
  const struct { const char *operation, *message;
  } cases[] = {
      {"y = fill(shape: [2, 0], value: 1.0)", "shape[1] is non-positive: needs to be positive"},
      {"const v = int8{1} y = fill(shape: [2], value: v)", "Unsupported data type for value"},
      {"y = one_hot(indices: i, one_hot_vector_size: 0, axis: 0, on_value: 1, off_value: 0)", "needs to be positive"},
      {"y = one_hot(indices: i, one_hot_vector_size: 4, axis: 0, on_value: 1, off_value: 0.0)", "must match"},
      // Known only at run time.
      {"s = sub(x: i, y: 9) y = fill(shape: s, value: 1.0)", "input shape must have positive entries"},
      {"n = squeeze(x: i, axes: [0]) y = range_1d(start: 9, end: n, step: 1)", "Invalid range"},
      {"n = squeeze(x: i, axes: [0]) y = range_1d(start: 0, end: 9, step: n)", ""},
      {"y = one_hot(indices: i, one_hot_vector_size: 4, axis: 0, on_value: 1, off_value: 0)", ""}};
  for (const auto& [operation, message] : cases) {
    text_model model("function main(x: fp32[1]) opset tza18 { i: int32[1] = cast(x: x) " + std::string(operation) +
                     " return y }");
    if (model.ready()) {
      EXPECT_EQ(model.run({{"x", {{1}, {1}}}}).empty(), *message != 0) << operation;
      EXPECT_TRUE(model.run({{"x", {{1}, {4}}}}).empty() || message == std::string()) << operation;
    }
    EXPECT_THAT(model.error, HasSubstr(message)) << operation;
  }
}

}  // namespace
}  // namespace velt::test
