// Lets each memory allocation of a call fail.
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <new>

static thread_local int allocations_left = -1;       // successful allocations before the next failure; -1: none fails

[[gnu::noinline]] void* operator new(size_t size, const std::nothrow_t&) noexcept {
  const bool fails = allocations_left >= 0 && allocations_left-- == 0;
  return fails ? nullptr : std::malloc(size + !size);
}
[[gnu::noinline]] void* operator new(size_t size) {
  if (void* const memory = operator new(size, std::nothrow)) return memory;
  throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept { std::free(memory); }

namespace velt::test {
namespace {

// After a refused change of its shapes, a function has no shapes, neither old nor new ones. After a failed execution,
// it keeps them.
TEST(LackOfMemory, LeavesNothingHalfDone) {
  text_model model(R"(
    function rest(s: int32[1], x: fp32[?]) opset tza18 { y = slice_by_index(x: x, begin: s, end: [9]) return y }
    function main(s: int32[1], x: fp32[?], z: bool) opset tza18 {
      a = cond(pred: z) do { b = slice_by_index(x: x, begin: s, end: [3]) return b } do { return x }
      size = shape(x: a) ones = fill(shape: size, value: 1.0)
      y: fp32[?] = call(x: x, s: size) with (function: "rest") return ones, y })");
  ASSERT_TRUE(model.ready()) << model.error;
  VELTGraphContextSetArgumentType(model.context(), 0);
  const auto set_size = [&](uint64_t size) {
    velt_graph_shape_t shapes[] = {{}, {}, {}, {1, &size}, {}};
    return VELTGraphContextSetDynamicShapes_v2(model.context(), "main", 5, shapes);
  };
  const auto run = [&] {
    int32_t s = 1;
    float x[8] = {};
    bool z = true;
    velt_graph_argument_t arguments[] = {{}, {}, {&s, sizeof s}, {x, sizeof x}, {&z, sizeof z}};
    return VELTGraphContextExecute_v2(model.context(), "main", 5, arguments, 0, nullptr);
  };
  for (const bool runs : {false, true}) {
    int failures = 0;
    for (bool is_over = false; !is_over; ++failures) {
      ASSERT_GE(set_size(3), 0) << model.error;
      allocations_left = failures;
      const int result = runs ? run() : set_size(8);
      is_over = std::exchange(allocations_left, -1) >= 0;
      EXPECT_EQ(run(), runs || result >= 0 ? 0 : -1) << "at allocation " << failures;
    }
    EXPECT_GT(failures, 3);
  }
}

// Checking a function that calls many others allocates memory.
TEST(LackOfMemory, LeavesFunctionsInPlace) {
  std::string calls = "function f0(x: fp32[1]) opset tza18 { y = exp(x: x) return y }";
  for (int i = 1; i <= 20; ++i)
    calls += " function f" + std::to_string(i) + "(x: fp32[1]) opset tza18 { y: fp32[1] = call(x: x)" +
             " with (function: \"f" + std::to_string(i - 1) + "\") return y }";
  text_model other(calls), model(R"(
    function f20(x: fp32[1]) opset tza18 { y = abs(x: x) return y }
    function main(x: fp32[1]) opset tza18 { y: fp32[1] = call(x: x) with (function: "f20") return y })");
  ASSERT_TRUE(model.ready() && other.ready()) << model.error << other.error;
  allocations_left = 0;
  EXPECT_EQ(VELTGraphContextReplaceAllFunctions(model.context(), other.context()), -1);
  EXPECT_EQ(allocations_left, -1);
  EXPECT_EQ(model.run({{"x", {{1}, {-2}}}})["y"], (fp32_tensor{{1}, {2}})) << model.error;
}

// A thread that must be in time, such as one for audio, can't wait for memory.
TEST(LackOfMemory, DoesNotStopRecurrentLayers) {
  text_model model(R"(
    function main(h: fp32[1, 2], x: fp32[1, 1, 2]) opset tza18 {
      y, a = rnn(x: x, initial_h: h, weight_ih: fp32[2, 2]{1}, weight_hh: fp32[2, 2]{1})
      z, b = gru(x: y, initial_h: h, weight_ih: fp32[6, 2]{1}, weight_hh: fp32[6, 2]{1})
      last, c, d = lstm(x: z, initial_h: h, initial_c: h, weight_ih: fp32[8, 2]{1}, weight_hh: fp32[8, 2]{1})
      return last })",
                   {.single_thread = true});
  ASSERT_TRUE(model.ready()) << model.error;
  VELTGraphContextSetArgumentType(model.context(), 0);
  const auto run = [&] {
    float h[2] = {}, x[2] = {}, last[2];
    velt_graph_argument_t arguments[] = {{last, sizeof last}, {h, sizeof h}, {x, sizeof x}};
    return VELTGraphContextExecute_v2(model.context(), "main", 3, arguments, 0, nullptr);
  };
  ASSERT_EQ(run() + run(), 0) << model.error;      // the second execution packs the weights
  allocations_left = 0;
  const int result = run();
  EXPECT_EQ(std::exchange(allocations_left, -1), 0);
  EXPECT_EQ(result, 0) << model.error;
}

}  // namespace
}  // namespace velt::test
