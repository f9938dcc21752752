// Lets each memory allocation of a call fail.
#include "foundation/checked.h"
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <new>

// Makes one chosen allocation fail in the middle of a library call, then checks what the call
// leaves behind. The replaced operators `new` count down a shared counter that the tests set just
// before the call and read just after it. Since reaching the failure puts the counter back to -1,
// its final value tells whether the call got that far. The counter belongs to the thread, so
// allocations of other threads neither use it up nor fail. It has to be -1 again before test code
// allocates, as building strings or failure messages would otherwise hit the failure.
static thread_local int allocations_left = -1;       // successful allocations before the next failure; -1: none fails

// At 2, two allocations succeed, the third fails and leaves -1, and later ones succeed again. At
// -1 the first comparison is false, so the decrement is skipped and the counter stays there.
[[gnu::noinline]] void* operator new(size_t size, const std::nothrow_t&) noexcept {
  const bool fails = allocations_left >= 0 && allocations_left-- == 0;
  // `malloc(0)` may return null, which would look like a failure, so an empty request takes one
  // byte.
  return fails ? nullptr : std::malloc(size + !size);
}
[[gnu::noinline]] void* operator new(size_t size) {
  // Delegates to the nothrow form, which does the counting, so one request counts once.
  if (void* const memory = operator new(size, std::nothrow)) return memory;
  throw std::bad_alloc();
}
[[gnu::noinline]] void* operator new(size_t size, std::align_val_t alignment, const std::nothrow_t&) noexcept {
  const bool fails = allocations_left >= 0 && allocations_left-- == 0;
  const auto bytes_per_unit = static_cast<size_t>(alignment);      // the size must be a multiple of the alignment
  // With alignment 64, a request for 100 bytes takes 128.
  return fails ? nullptr : std::aligned_alloc(bytes_per_unit, velt::round_up(size, bytes_per_unit));
}
[[gnu::noinline]] void* operator new(size_t size, std::align_val_t alignment) {
  if (void* const memory = operator new(size, alignment, std::nothrow)) return memory;
  throw std::bad_alloc();
}
// Memory from `malloc` and from `aligned_alloc` is both released with `free`, so the forms of
// `delete` need no record of where a block came from.
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, std::align_val_t) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept { std::free(memory); }

namespace velt::test {
namespace {

// After a refused change of its shapes, a function has no shapes, neither old nor new ones. After a failed execution,
// it keeps them.
TEST(LackOfMemory, LeavesNothingHalfDone) {
  // Sizes here depend on values: with `s` = 1 and `z` true, the branch slices elements 1 and 2, so
  // `ones` gets two elements, and that size is in turn the beginning of the slice in `rest`.
  text_model model(R"(
    function rest(s: int32[1], x: fp32[?]) opset tza18 { y = slice_by_index(x: x, begin: s, end: [9]) return y }
    function main(s: int32[1], x: fp32[?], z: bool) opset tza18 {
      a = cond(pred: z) do { b = slice_by_index(x: x, begin: s, end: [3]) return b } do { return x }
      size = shape(x: a) ones = fill(shape: size, value: 1.0)
      y: fp32[?] = call(x: x, s: size) with (function: "rest") return ones, y })");
  ASSERT_TRUE(model.ready()) << model.error;
  VELTGraphContextSetArgumentType(model.context(), 0);
  // Without messages about the planned memory, repeated calls would allocate nothing.
  VELTGraphContextSetMessageLogMask(model.context(), information | error);
  const auto set_size = [&](uint64_t size) {
    // Outputs come before inputs, so the entries are `ones`, `y`, `s`, `x` and `z`. Only `x` gets
    // a shape here.
    velt_graph_shape_t shapes[] = {{}, {}, {}, {1, &size}, {}};
    return VELTGraphContextSetDynamicShapes_v2(model.context(), "main", 5, shapes);
  };
  const auto run = [&] {
    int32_t s = 1;
    // Eight elements are enough for both sizes that the test sets, 3 and 8.
    float x[8] = {};
    bool z = true;
    velt_graph_argument_t arguments[] = {{}, {}, {&s, sizeof s}, {x, sizeof x}, {&z, sizeof z}};
    return VELTGraphContextExecute_v2(model.context(), "main", 5, arguments, 0, nullptr);
  };
  // The first pass lets the change of shapes fail, the second the execution.
  for (const bool runs : {false, true}) {
    int failures = 0;
    // Each round lets one more allocation succeed, until the call finishes without reaching the
    // failure. If it allocates 4 times, rounds 0 to 3 fail and round 4 ends the loop with the
    // counter at 0.
    for (bool is_over = false; !is_over; ++failures) {
      // Starts each round from valid shapes, because a refused change in the previous round has
      // left none.
      ASSERT_GE(set_size(3), 0) << model.error;
      allocations_left = failures;
      const int result = runs ? run() : set_size(8);
      // Reads the counter and switches failures off in one step, before the check below executes
      // the model again.
      is_over = std::exchange(allocations_left, -1) >= 0;
      // After a failed execution the next one must succeed with the kept shapes. After a refused
      // change it must fail, as there are none.
      EXPECT_EQ(run(), runs || result >= 0 ? 0 : -1) << "at allocation " << failures;
    }
    // The last round counts too, so this demands at least three rounds with a failure.
    EXPECT_GT(failures, 3);
  }
}

// Checking a function that calls many others allocates memory.
TEST(LackOfMemory, LeavesFunctionsInPlace) {
  std::string calls = "function f0(x: fp32[1]) opset tza18 { y = exp(x: x) return y }";
  // Builds a chain in which `f20` reaches `exp` in `f0` through 20 nested calls.
  for (int i = 1; i <= 20; ++i)
    calls += " function f" + std::to_string(i) + "(x: fp32[1]) opset tza18 { y: fp32[1] = call(x: x)" +
             " with (function: \"f" + std::to_string(i - 1) + "\") return y }";
  text_model other(calls), model(R"(
    function f20(x: fp32[1]) opset tza18 { y = abs(x: x) return y }
    function main(x: fp32[1]) opset tza18 { y: fp32[1] = call(x: x) with (function: "f20") return y })");
  ASSERT_TRUE(model.ready() && other.ready()) << model.error << other.error;
  allocations_left = 0;
  EXPECT_EQ(VELTGraphContextReplaceAllFunctions(model.context(), other.context()), -1);
  // A counter still at 0 would mean that the replacement was refused for another reason than
  // memory.
  EXPECT_EQ(allocations_left, -1);
  // The model's own `f20` gives |-2| = 2, whereas the replacement would give exp(-2), about 0.14.
  EXPECT_EQ(model.run({{"x", {{1}, {-2}}}})["y"], (fp32_tensor{{1}, {2}})) << model.error;
}

// A thread that must be in time, such as one for audio, can't wait for memory.
TEST(LackOfMemory, DoesNotStopRepeatedExecutions) {
  // `argument_count` is the number of outputs plus inputs of `main`, at most 4 to fit the arrays
  // below. `function` begins at the parameter list and may continue with further functions.
  struct test_case { const char* name; size_t argument_count; std::string function; };
  std::string parameters = "a0: fp32[4]", values = "a0: x";
  for (int i = 1; i < 20; ++i) {
    parameters += ", a" + std::to_string(i) + ": fp32[4]";
    values += ", a" + std::to_string(i) + ": x";
  }
  const test_case cases[] = {
      {"recurrent layers", 3, R"((h: fp32[1, 2], x: fp32[1, 1, 2]) opset tza18 {
         y, a = rnn(x: x, initial_h: h, weight_ih: fp32[2, 2]{1}, weight_hh: fp32[2, 2]{1})
         z, b = gru(x: y, initial_h: h, weight_ih: fp32[6, 2]{1}, weight_hh: fp32[6, 2]{1})
         last, c, d = lstm(x: z, initial_h: h, initial_c: h, weight_ih: fp32[8, 2]{1}, weight_hh: fp32[8, 2]{1})
         return last })"},
#ifndef __SANITIZE_ADDRESS__                 // `allocate_call_memory` keeps no memory then
      {"convolutions", 2, R"((x: fp32[1, 3, 12, 20]) opset tza18 {
         a = conv(x: x, weight: fp32[8, 3, 3, 3]{1}, pad_type: "same")
         b = conv(x: a, weight: fp32[2, 8, 3, 3]{1}, dilations: [2, 2], pad_type: "same")
         c = conv(x: b, weight: fp32[2, 1, 3, 3]{1}, groups: 2, pad_type: "same")
         y = conv_transpose(x: c, weight: fp32[2, 4, 4, 4]{1}, strides: [2, 2], pad_type: "same") return y })"},
      {"pools, borders and sizes", 2, R"((x: fp32[1, 2, 12, 20]) opset tza18 {
         a = avg_pool(x: x, kernel_sizes: [3, 3], strides: [1, 1], pad_type: "same")
         b = pad(x: a, pad: [2, 1, 1, 2], mode: "reflect")
         y = resize_bilinear(x: b, target_size_height: 20, target_size_width: 30) return y })"},
      {"orders", 4, R"((x: fp32[4, 1000], z: fp32[1, 20000]) opset tza18 {
         a = argsort(x: x) y, b = topk(x: z, k: 50) return a, y })"},
      {"attention", 4, R"((q: fp32[4, 260, 12], k: fp32[4, 260, 12], v: fp32[4, 260, 12]) opset tza18 {
         y = scaled_dot_product_attention(query: q, key: k, value: v) return y })"},
      {"fused arithmetic", 2, R"((x: fp32[262144]) opset tza18 {
         a = exp(x: x) b = clip(x: a, alpha: 0.5, beta: 1.5) y = sqrt(x: b) return y })"},
      {"sizes that depend on values, in a function, a branch and a call", 3, R"((x: fp32[4]) opset tza18 {
         places = non_zero(x: x) found = gather_nd(x: x, indices: places)
         largest = reduce_max(x: x, axes: [0], keep_dims: false) is_long = greater(x: largest, y: 0.5)
         a = cond(pred: is_long) do { both = concat(values: (found, x), axis: 0) return both } do { return found }
         b: fp32[?] = call(a: a) with (function: "begin") y = exp(x: b) return a, y }
       function begin(a: fp32[?]) opset tza18 {
         size = shape(x: a) end = sub(x: size, y: 1) b = slice_by_index(x: a, begin: [0], end: end) return b })"},
      {"gradients of a size that depends on values", 2, R"((x: fp32[4]) opset tza18 {
         places = non_zero(x: x) found = gather_nd(x: x, indices: places) signal = expand_dims(x: found, axes: [0, 1])
         y = conv_grad(dy: signal, x: signal, weight: fp32[1, 1, 1]{1}, has_input_grad: true, has_weight_grad: false,
                       has_bias_grad: false, pad_type: "valid") return y })"},
      {"a loop that plans memory in each iteration, since a variable grows", 3, R"((x: fp32[4]) opset tza18 {
         n, a, b, c, d, e = while_loop(loop_vars: (0, x, x, x, x, x))
           do (k: int32, a: fp32[?], b: fp32[4], c: fp32[4], d: fp32[4], e: fp32[4]) {
             goes_on = less(x: k, y: 3) return goes_on }
           do (k: int32, a: fp32[?], b: fp32[4], c: fp32[4], d: fp32[4], e: fp32[4]) {
             longer = concat(values: (a, e), axis: 0) next = exp(x: longer) k1 = add(x: k, y: 1)
             return k1, next, c, d, e, b }
         return a, b })"},
      {"a call with many arguments", 2, "(x: fp32[4]) opset tza18 { y: fp32[4] = call(" + values +
                                            ") with (function: \"sum\") return y } function sum(" + parameters +
                                            ") opset tza18 { y = add(x: a0, y: a19) return y }"},
#endif
  };
  for (const auto& [name, argument_count, function] : cases) {
    SCOPED_TRACE(name);
    // A single thread keeps the work where the counter can see it.
    text_model model("function main" + function, {.single_thread = true});
    ASSERT_TRUE(model.ready()) << model.error;
    VELTGraphContextSetArgumentType(model.context(), 0);
    std::vector<float> memory[4];
    velt_graph_argument_t arguments[4];
    for (size_t i = 0; i < 4; ++i) {
      // All cases share this size, which the 262144 elements of the fused arithmetic need. Values
      // begin 0, 0.37, 0.73, 0.10, so `non_zero` finds three of the first four, and the largest
      // exceeds 0.5, which selects the branch with `concat`.
      for (int k = 0; k < 1 << 18; ++k) memory[i].push_back(static_cast<float>(k * 37 % 101) / 101);
      arguments[i] = {memory[i].data(), memory[i].size() * sizeof(float)};
    }
    const auto run = [&] {
      return VELTGraphContextExecute_v2(model.context(), "main", argument_count, arguments, 0, nullptr);
    };
    ASSERT_EQ(run() + run(), 0) << model.error;    // the second execution packs the weights of recurrent layers
    allocations_left = 0;
    const int result = run();
    // An attempted allocation would leave -1, so this also notices one whose failure the library
    // survives.
    EXPECT_EQ(std::exchange(allocations_left, -1), 0);
    EXPECT_EQ(result, 0) << model.error;
  }
}

}  // namespace
}  // namespace velt::test
