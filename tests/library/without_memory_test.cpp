// Makes each allocation of a call fail in turn, either alone or with all later ones. No exception may leave a C
// function.
#include "platform/cores.h"
#include "tests/support/descriptors.h"
#include "tests/support/files.h"

#include <velt/velt.h>

#include <gtest/gtest.h>

#include <cerrno>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <numeric>
#include <thread>
#include <vector>

// Sanitizers replace the allocator themselves.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

namespace {

// Decides which allocations of this thread fail.
struct {
  // Each thread has its own plan, so allocations on threads other than the one that set it are
  // neither counted nor refused. `has_failed` outlives `is_active`: it still tells afterwards
  // whether a failure took place.
  bool is_active = false, all_fail = false, has_failed = false;
  long successes_left = 0;
} thread_local failure_plan;

// Counts only while the plan is active. With `successes_left` at 2, two allocations succeed and
// the third fails. After that, a plan for a single failure switches itself off, while one with
// `all_fail` stays active and, its counter being below zero, refuses each further request.
bool should_fail() {
  if (!failure_plan.is_active || failure_plan.successes_left-- > 0) return false;
  failure_plan.is_active = failure_plan.all_fail;
  return errno = ENOMEM, failure_plan.has_failed = true;
}

}  // namespace

#pragma GCC visibility push(default)   // exported, so that the shared library calls these functions
extern "C" {
// The allocator of glibc under its internal names. The replacements below must go through these,
// since a call to malloc from within malloc would recurse. `free` needs no replacement, because
// the blocks still come from glibc.
void* __libc_malloc(size_t);
void* __libc_calloc(size_t, size_t);
void* __libc_memalign(size_t, size_t);
void* malloc(size_t size) { return should_fail() ? nullptr : __libc_malloc(size); }
void* calloc(size_t count, size_t size) { return should_fail() ? nullptr : __libc_calloc(count, size); }
void* aligned_alloc(size_t alignment, size_t size) {
  return should_fail() ? nullptr : __libc_memalign(alignment, size);
}
// Unlike the functions above, this one reports failure by its return value, and `*block` is then
// left untouched.
int posix_memalign(void** block, size_t alignment, size_t size) {
  return should_fail() ? ENOMEM : (*block = __libc_memalign(alignment, size), 0);
}
}
#pragma GCC visibility pop

namespace velt::test {
namespace {

// Describes a tensor of zeros: sizes {1, 2, 8, 8} give 128 floats, or 512 bytes. Its calloc is the
// replaced one, so call this while no plan is active.
VELTNDArrayDescriptor make_tensor(VELTDataLayout layout, const std::vector<size_t>& sizes) {
  // The start value of type size_t makes the whole product size_t; a plain 1 would accumulate in
  // int.
  const size_t count = std::accumulate(sizes.begin(), sizes.end(), size_t{1}, std::multiplies<>());
  return shaped(layout, sizes, VELTDataTypeFloat32, std::calloc(count, sizeof(float)));
}

// Lets the allocation after n others fail, or with `all_fail` all allocations after n others. Returns whether there was
// such an allocation.
bool call_without_allocation(const char* name, const std::function<void()>& call, long n, bool all_fail) {
  // Assigning the whole plan also clears `has_failed`, so a failure in an earlier round cannot
  // count for this one.
  failure_plan = {.is_active = true, .all_fail = all_fail, .successes_left = n};
  try {
    call();
    failure_plan.is_active = false;
  } catch (...) {
    // Must come before ADD_FAILURE, which needs memory for its message.
    failure_plan.is_active = false;
    ADD_FAILURE() << name << " throws without allocation " << n << (all_fail ? " and all that follow" : "");
  }
  // False means that the call made at most n allocations while the plan was active, which tells
  // the caller that there is no later one left to try.
  return failure_plan.has_failed;
}

// Classic layers keep memory for later calls on the same thread, so that these allocate nothing.
enum class call_on { this_thread, new_threads };

// Repeats the call with n = 0, 1, 2 and so on until a round passes in which nothing had to fail. A
// call with three allocations runs four times in each mode, and `failures` ends at 6. The call
// must therefore be repeatable, and its number of allocations must not grow from round to round
// without end, or the loop would not finish.
void expect_no_exception(const char* name, const std::function<void()>& call, call_on thread = call_on::this_thread) {
  int failures = 0;
  for (const bool all_fail : {false, true}) {
    bool has_failed = true;
    for (long n = 0; has_failed; ++n) {
      // The plan is set inside of `run`, on the thread that makes the call, because it is
      // thread-local. Starting the std::thread is thus not affected by it.
      const auto run = [&] { has_failed = call_without_allocation(name, call, n, all_fail); };
      if (thread == call_on::new_threads) std::thread(run).join();
      else run();
      failures += has_failed;
    }
  }
  // Without this check, a call that never reaches the replaced functions would pass unnoticed.
  EXPECT_GT(failures, 0) << name << " allocates nothing: this shows nothing";
}

TEST(WithoutMemory, NoExceptionLeavesClassicLayers) {
  const VELTRandomGenerator generator =
      VELTCreateRandomGeneratorWithSeed(VELTRandomGeneratorMethodKeystream, 1, nullptr);
  const auto values = make_tensor(VELTDataLayoutVector, {200'000}),
             boxes = make_tensor(VELTDataLayout2DFirstMajor, {1, 4}), sum = make_tensor(VELTDataLayoutVector, {1}),
             image = make_tensor(VELTDataLayout4DFirstMajor, {1, 2, 8, 8}),
             crops = make_tensor(VELTDataLayout5DFirstMajor, {1, 1, 2, 4, 4});
  const crop_resize_parameters crop = {0, 1, 0, 0, 0, 1};
  const reduction_layer_parameters reduction = {values, sum, {}, VELTReductionSum, 0};
  // Left out on one core, where no threads are expected and a call without any allocation would be
  // reported as a failure.
  if (platform::physical_core_count() > 1)
    expect_no_exception("the first use of threads", [&] { VELTRandomFillNormalFloat(generator, &values, 0, 1); });
  expect_no_exception("crop", [&] { VELTCropResize(&crop, &image, &boxes, &crops); }, call_on::new_threads);
  expect_no_exception("crop backwards", [&] { VELTCropResizeBackward(&crop, &image, &boxes, &crops); },
                      call_on::new_threads);
  expect_no_exception("sum", [&] { VELTDirectApplyReduction(&reduction, nullptr); }, call_on::new_threads);
  pooling_layer_parameters pooling = {};
  pooling.i_desc = make_tensor(VELTDataLayoutImageCHW, {8, 8, 2}),
  pooling.o_desc = make_tensor(VELTDataLayoutImageCHW, {4, 4, 2});
  pooling.kernel_width = pooling.kernel_height = 5;
  // Created while no plan is active: only applying the filter is put to the test, not creating it.
  const VELTFilter pooling_filter = VELTFilterCreateLayerPooling(&pooling, nullptr);
  // Borrows tensors from above whose sizes match: `image` has 1 * 2 * 8 * 8 = 128 floats for the 8
  // * 8 * 2 input, `crops` has 1 * 1 * 2 * 4 * 4 = 32 for the 4 * 4 * 2 output.
  const auto run_pooling = [&] {
    VELTPoolingFilterApplyBatch(pooling_filter, 1, image.data, 0, crops.data, 0, nullptr, 0);
    VELTPoolingFilterApplyBackwardBatch(pooling_filter, 1, image.data, 0, &pooling.i_desc, 0, nullptr, 0,
                                        &pooling.o_desc, 0, nullptr, nullptr, 0);
  };
  expect_no_exception("pool", run_pooling, call_on::new_threads);
  VELTFilterDestroy(pooling_filter);
  const auto row = make_tensor(VELTDataLayoutVector, {300}), sorted = make_tensor(VELTDataLayoutVector, {300}),
             indices = shaped(VELTDataLayoutVector, {300}, VELTDataTypeInt32, std::calloc(300, 4)),
             quantized = shaped(VELTDataLayoutVector, {300}, VELTDataTypeInt16, std::calloc(300, 2));
  // The only value that is not zero, so the largest element must be found at index 200.
  static_cast<float*>(row.data)[200] = 1;
  expect_no_exception("largest", [&] {
    const int status = VELTDirectApplyTopK(300, 0, 1, &row, 0, &sorted, 0, &indices, 0, nullptr);
    // The check below may allocate and must not be hit by the plan. `has_failed` keeps its value,
    // so the loop over n goes on as usual.
    failure_plan.is_active = false;
    // Either the call reports an error or its result is right; success with a wrong index is not
    // accepted.
    EXPECT_TRUE(status != 0 || *static_cast<const int32_t*>(indices.data) == 200);
  }, call_on::new_threads);
  const quantization_layer_parameters quantizer = {0, VELTQuantize, row, quantized, {}, {}};
  expect_no_exception("quantizer", [&] { VELTDirectApplyQuantizer(&quantizer, nullptr, 1, 0, 0); },
                      call_on::new_threads);
  conv_layer_parameters convolution = {};
  convolution.i_desc = convolution.o_desc = shaped(VELTDataLayoutImageCHW, {8, 8, 1}, VELTDataTypeInt8);
  convolution.w_desc = shaped(VELTDataLayoutConvolutionWeightsOIHW, {1, 1, 1, 1}, VELTDataTypeInt8, quantized.data);
  convolution.x_stride = convolution.y_stride = convolution.groups = 1;
  convolution.activation.function = VELTActivationFunctionIntegerLinearSaturate;
  // Creates and destroys in one call, so that each round starts anew. The result of a failed
  // creation is passed on to VELTFilterDestroy as well.
  expect_no_exception("convolution",
                      [&] { VELTFilterDestroy(VELTFilterCreateLayerConvolution(&convolution, nullptr)); });
  const auto matrix = make_tensor(VELTDataLayout2DFirstMajor, {8, 8});
  // A name such as theFirstOfTwoMatrices_ik has 24 characters, more than the inner buffer of a
  // std::string holds, so storing it in one takes an allocation.
  const tensor_contraction_layer_parameters contraction = {
      "theFirstOfTwoMatrices_ik, theOther_kj -> product_ij", 1, 0, matrix, matrix, matrix};
  expect_no_exception("contraction",
                      [&] { VELTFilterDestroy(VELTFilterCreateLayerTensorContraction(&contraction, nullptr)); });
  const multihead_attention_projection projection = {matrix, make_tensor(VELTDataLayout3DFirstMajor, {8, 4, 2}), {}};
  multihead_attention_layer_parameters attention = {};
  attention.query = attention.key = attention.value = projection;
  attention.output = {matrix, matrix, {}};
  expect_no_exception("attention",
                      [&] { VELTFilterDestroy(VELTFilterCreateLayerMultiheadAttention(&attention, nullptr)); });
  const arithmetic_binary_fields operands = {values, VELTSample, values, VELTConstant, values, VELTSample};
  const arithmetic_layer_parameters sum_with_softmax = {
      VELTArithmeticAdd, &operands, {VELTActivationFunctionSoftmax, 0, 0, {}}};
  const VELTFilter arithmetic_filter = VELTFilterCreateLayerArithmetic(&sum_with_softmax, nullptr);
  // Only the first operand has a place for its gradient; the entry of the second is null.
  VELTNDArrayDescriptor delta = make_tensor(VELTDataLayoutVector, {200'000}), *deltas[] = {&delta, nullptr};
  expect_no_exception("arithmetic backwards", [&] {
    const void* inputs[] = {values.data, values.data};
    // All strides are zero, which suffices for a batch of one.
    const size_t strides[2] = {};
    VELTArithmeticFilterApplyBackwardBatch(arithmetic_filter, 1, 2, inputs, strides, deltas, strides, values.data, 0,
                                           &values, 0);
  }, call_on::new_threads);
  VELTFilterDestroy(arithmetic_filter);
}

TEST(WithoutMemory, NoExceptionLeavesGraphs) {
  const TemporaryFolder folder;
  const std::string path = folder.path / "a model whose name is too long to lie inside of a string.qef";
  std::ofstream(path) << "qef 1\nfunction main(x: fp32[?, 3]) opset tza18 { y = softmax(x: x, axis: 1) return y }"
                      << "function blocks(x: fp32[1, 1, 2, 2], m: fp32[1, 6], c: bool) opset tza18 {"
                      << "  y = cond(pred: c) do { z = cond(pred: c) do { return x } do { return x } return z }"
                      << "    do { z = affine(x: x, transform_matrix: m, output_height: 2, output_width: 2) return z }"
                      << "  p = non_zero(x: x)"           // what needs the size of `p` moves to a block of its own
                      << "  q = cond(pred: c) do { return p } do { z = add(x: p, y: 1) return z } return y, q }";
  const auto compile = [&] { return VELTGraphCompileFromFile_v2(path.c_str(), nullptr, {}); };
  // Compiled with all memory available. The rounds of "run" and "print sizes" below share this
  // graph, while "compile" makes its own.
  const velt_graph_t graph = compile();
  float x[6] = {}, y[6];
  uint64_t sizes[] = {2, 3};
  // The output's shape is left open with rank 0. The input is 2 by 3, which settles the `?` of
  // `main` and matches the six floats of `x` and `y`.
  velt_graph_shape_t shapes[] = {{0, nullptr}, {2, sizes}};
  velt_graph_argument_t arguments[] = {{y, sizeof y}, {x, sizeof x}};
  // If compilation fails without a buffer, `data` is null, which std::free accepts.
  expect_no_exception("compile", [&] { std::free(const_cast<void*>(compile().data)); });
  expect_no_exception("set options", [&] {
    const velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault();
    VELTGraphCompileOptionsSetOutputPath(options, path.c_str());
    VELTGraphCompileOptionsSetUserData(options, path.c_str(), x, sizeof x);
    VELTGraphCompileOptionsGetUserData(options, path.c_str());
    VELTGraphCompileOptionShareIOPointer(options, path.c_str(), path.c_str(), path.c_str());
    VELTGraphCompileOptionsDestroy(options);
  });
  // Status codes are ignored on purpose of the check: after a failure, the later functions still
  // get whatever context the first one returned, and they must not throw either.
  expect_no_exception("run", [&] {
    const velt_graph_context_t context = VELTGraphContextMake(graph);
    VELTGraphContextSetDynamicShapes_v2(context, "main", 2, shapes);
    VELTGraphContextExecute_v2(context, "main", 2, arguments, 0, nullptr);
    VELTGraphContextDestroy_v2(context);
  });
  std::FILE* const nowhere = std::fopen("/dev/null", "w");
  expect_no_exception("print sizes", [&] { VELTGraphAnalyzeIRSize(graph, nowhere); });
  std::fclose(nowhere);
  // One value is stored under a text key and under a number. The dictionary, the value and the
  // result of the validation are each released once.
  expect_no_exception("keep values", [&] {
    VELTValue *const values = VELTValueMakeDictionary(), *const data = VELTValueMakeData(x, sizeof x);
    VELTDictionaryAdd(values, "a key that is too long to lie inside of a string", data);
    VELTDictionaryAddNumbered(values, 7, data);
    VELTValueRelease(VELTGraphY3Validate(1, values));
    VELTValueRelease(data);
    VELTValueRelease(values);
  });
}

// Checks more than the absence of exceptions: after a run that was cut short by a failed
// allocation, the same context must give a correct result in the next run.
TEST(WithoutMemory, TheNextRunIsWhole) {
  const TemporaryFolder folder;
  // The loop turns while k is 0, 1 and 2, and each turn appends the original x. With two elements,
  // the length goes 2, 4, 6, 8, so the sum over ones is four times the size of x.
  std::ofstream(folder.path / "m.qef") << R"(qef 1
function main(x: fp32[?]) opset tza18 {
    turns, grown = while_loop(loop_vars: (0, x))
        do (k: int32, a: fp32[?]) { more = less(x: k, y: 3) return more }
        do (k: int32, a: fp32[?]) { next = add(x: k, y: 1) more = concat(values: (a, x), axis: 0) return next, more }
    y = reduce_sum(x: grown, axes: [0])
    return y
})";
  const velt_graph_t graph = VELTGraphCompileFromFile_v2(folder.path.c_str(), nullptr, {});
  const velt_graph_context_t context = VELTGraphContextMake(graph);
  ASSERT_EQ(VELTGraphContextSetArgumentType(context, VELTGraphArgumentTypeTensor), 0);
  // Seven ones are enough, because the sizes below run from 1 to 7.
  std::vector<float> ones(7, 1.0f);
  const auto run_model = [&](int64_t size) {
    // No correct sum is negative, so a run that writes no output cannot pass for a good one.
    float y = -1;
    VELTTensor out = {}, in = {};
    out.data = &y;
    out.data_size_in_bytes = sizeof y;
    in.rank = 1;
    in.size[0] = size;
    in.data = ones.data();
    in.data_size_in_bytes = static_cast<size_t>(size) * sizeof(float);
    velt_graph_argument_t arguments[] = {{&out, sizeof out}, {&in, sizeof in}};
    VELTGraphContextExecute_v2(context, "main", 2, arguments, 0, nullptr);
    return y;
  };
  int64_t size = 0;
  expect_no_exception("another size", [&] {
    // Goes 1, 2, ... 7, 1, so each round brings a size that differs from that of the round before,
    // on a context kept across all rounds.
    size = size % 7 + 1;
    // The result is dropped, since this is the run in which an allocation may fail.
    run_model(size);
    // Gives the second run all its memory, while `has_failed` still reports what happened in the
    // first.
    failure_plan.is_active = false;
    EXPECT_EQ(run_model(size), 4 * size) << size;
  });
  VELTGraphContextDestroy_v2(context);
  std::free(const_cast<void*>(graph.data));
}

}  // namespace
}  // namespace velt::test

#endif
