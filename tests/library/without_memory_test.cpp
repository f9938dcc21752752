// Every allocation of a call fails in turn, alone or with all that follow: no exception may leave a C function.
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
#include <vector>

// Sanitizers have allocators of their own.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

namespace {

// What happens to the allocations of this thread.
struct { bool count = false, all_fail = false, has_failed = false; long left = 0; } thread_local plan;

bool fails() {
  if (!plan.count || plan.left-- > 0) return false;
  plan.count = plan.all_fail;
  return errno = ENOMEM, plan.has_failed = true;
}

}  // namespace

#pragma GCC visibility push(default)   // the library has to find these
extern "C" {
void* __libc_malloc(size_t);
void* __libc_calloc(size_t, size_t);
void* __libc_memalign(size_t, size_t);
void* malloc(size_t size) { return fails() ? nullptr : __libc_malloc(size); }
void* calloc(size_t count, size_t size) { return fails() ? nullptr : __libc_calloc(count, size); }
void* aligned_alloc(size_t alignment, size_t size) { return fails() ? nullptr : __libc_memalign(alignment, size); }
int posix_memalign(void** to, size_t alignment, size_t size) {
  return fails() ? ENOMEM : (*to = __libc_memalign(alignment, size), 0);
}
}
#pragma GCC visibility pop

namespace velt::test {
namespace {

VELTNDArrayDescriptor tensor(VELTDataLayout layout, const std::vector<size_t>& sizes) {
  const size_t count = std::accumulate(sizes.begin(), sizes.end(), size_t{1}, std::multiplies<>());
  return shaped(layout, sizes, VELTDataTypeFloat32, std::calloc(count, sizeof(float)));
}

void check(const char* name, const std::function<void()>& call) {
  int failures = 0;
  for (const bool all_fail : {false, true})
    for (long n = 0; n == 0 || plan.has_failed; ++n) {
      plan = {.count = true, .all_fail = all_fail, .left = n};
      try {
        call();
        plan.count = false;
      } catch (...) {
        plan.count = false;
        ADD_FAILURE() << name << " throws without allocation " << n << (all_fail ? " and all that follow" : "");
      }
      failures += plan.has_failed;
    }
  EXPECT_GT(failures, 0) << name << " allocates nothing: this shows nothing";
}

TEST(WithoutMemory, NoExceptionLeavesClassicLayers) {
  const VELTRandomGenerator numbers = VELTCreateRandomGeneratorWithSeed(VELTRandomGeneratorMethodKeystream, 1, nullptr);
  const auto line = tensor(VELTDataLayoutVector, {200'000}), boxes = tensor(VELTDataLayout2DFirstMajor, {1, 4}),
             sum = tensor(VELTDataLayoutVector, {1}), image = tensor(VELTDataLayout4DFirstMajor, {1, 2, 8, 8}),
             crops = tensor(VELTDataLayout5DFirstMajor, {1, 1, 2, 4, 4});
  const crop_resize_parameters crop = {0, 1, 0, 0, 0, 1};
  const reduction_layer_parameters total = {line, sum, {}, VELTReductionSum, 0};
  if (platform::physical_core_count() > 1)
    check("the first use of threads", [&] { VELTRandomFillNormalFloat(numbers, &line, 0, 1); });
  check("crop", [&] { VELTCropResize(&crop, &image, &boxes, &crops); });
  check("crop backwards", [&] { VELTCropResizeBackward(&crop, &image, &boxes, &crops); });
  check("sum", [&] { VELTDirectApplyReduction(&total, nullptr); });
  pooling_layer_parameters window = {};
  window.i_desc = tensor(VELTDataLayoutImageCHW, {8, 8, 2}), window.o_desc = tensor(VELTDataLayoutImageCHW, {4, 4, 2});
  window.kernel_width = window.kernel_height = 5;
  const VELTFilter pool = VELTFilterCreateLayerPooling(&window, nullptr);
  const auto pool_both_ways = [&] {
    VELTPoolingFilterApplyBatch(pool, 1, image.data, 0, crops.data, 0, nullptr, 0);
    VELTPoolingFilterApplyBackwardBatch(pool, 1, image.data, 0, &window.i_desc, 0, nullptr, 0, &window.o_desc, 0,
                                        nullptr, nullptr, 0);
  };
  check("pool", pool_both_ways);
  VELTFilterDestroy(pool);
  const auto row = tensor(VELTDataLayoutVector, {300}), sorted = tensor(VELTDataLayoutVector, {300}),
             places = shaped(VELTDataLayoutVector, {300}, VELTDataTypeInt32, std::calloc(300, 4)),
             codes = shaped(VELTDataLayoutVector, {300}, VELTDataTypeInt16, std::calloc(300, 2));
  static_cast<float*>(row.data)[200] = 1;
  check("largest", [&] {
    const int answer = VELTDirectApplyTopK(300, 0, 1, &row, 0, &sorted, 0, &places, 0, nullptr);
    plan.count = false;
    EXPECT_TRUE(answer != 0 || *static_cast<const int32_t*>(places.data) == 200);
  });
  const quantization_layer_parameters rounding = {0, VELTQuantize, row, codes, {}, {}};
  check("quantizer", [&] { VELTDirectApplyQuantizer(&rounding, nullptr, 1, 0, 0); });
  conv_layer_parameters bytes = {};
  bytes.i_desc = bytes.o_desc = shaped(VELTDataLayoutImageCHW, {8, 8, 1}, VELTDataTypeInt8);
  bytes.w_desc = shaped(VELTDataLayoutConvolutionWeightsOIHW, {1, 1, 1, 1}, VELTDataTypeInt8, codes.data);
  bytes.x_stride = bytes.y_stride = bytes.groups = 1;
  bytes.activation.function = VELTActivationFunctionIntegerLinearSaturate;
  check("convolution", [&] { VELTFilterDestroy(VELTFilterCreateLayerConvolution(&bytes, nullptr)); });
}

TEST(WithoutMemory, NoExceptionLeavesGraphs) {
  const TemporaryFolder folder;
  const std::string path = folder.path / "a model whose name is too long to lie inside of a string.qef";
  std::ofstream(path) << "qef 1\nfunction main(x: fp32[?, 3]) opset tza18 { y = softmax(x: x, axis: 1) return y }"
                      << "function blocks(x: fp32[1, 1, 2, 2], m: fp32[1, 6], c: bool) opset tza18 {"
                      << "  y = cond(pred: c) do { z = cond(pred: c) do { return x } do { return x } return z }"
                      << "    do { z = affine(x: x, transform_matrix: m, output_height: 2, output_width: 2) return z }"
                      << "  p = non_zero(x: x)"           // what reads its size moves into a block of its own
                      << "  q = cond(pred: c) do { return p } do { z = add(x: p, y: 1) return z } return y, q }";
  const auto compile = [&] { return VELTGraphCompileFromFile_v2(path.c_str(), nullptr, {}); };
  const velt_graph_t graph = compile();
  float x[6] = {}, y[6];
  uint64_t sizes[] = {2, 3};
  velt_graph_shape_t shapes[] = {{0, nullptr}, {2, sizes}};
  velt_graph_argument_t arguments[] = {{y, sizeof y}, {x, sizeof x}};
  check("compile", [&] { std::free(const_cast<void*>(compile().data)); });
  check("set options", [&] {
    const velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault();
    VELTGraphCompileOptionsSetOutputPath(options, path.c_str());
    VELTGraphCompileOptionsSetUserData(options, path.c_str(), x, sizeof x);
    VELTGraphCompileOptionsGetUserData(options, path.c_str());
    VELTGraphCompileOptionShareIOPointer(options, path.c_str(), path.c_str(), path.c_str());
    VELTGraphCompileOptionsDestroy(options);
  });
  check("run", [&] {
    const velt_graph_context_t context = VELTGraphContextMake(graph);
    VELTGraphContextSetDynamicShapes_v2(context, "main", 2, shapes);
    VELTGraphContextExecute_v2(context, "main", 2, arguments, 0, nullptr);
    VELTGraphContextDestroy_v2(context);
  });
  check("keep values", [&] {
    VELTValue *const values = VELTValueMakeDictionary(), *const data = VELTValueMakeData(x, sizeof x);
    VELTDictionaryAdd(values, "a key that is too long to lie inside of a string", data);
    VELTDictionaryAddNumbered(values, 7, data);
    VELTValueRelease(VELTGraphY3Validate(1, values));
    VELTValueRelease(data);
    VELTValueRelease(values);
  });
}

TEST(WithoutMemory, TheNextRunIsWhole) {
  const TemporaryFolder folder;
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
  std::vector<float> ones(7, 1.0f);
  const auto sum_of = [&](int64_t size) {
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
  check("another size", [&] {
    size = size % 7 + 1;
    sum_of(size);
    plan.count = false;
    EXPECT_EQ(sum_of(size), 4 * size) << size;
  });
  VELTGraphContextDestroy_v2(context);
  std::free(const_cast<void*>(graph.data));
}

}  // namespace
}  // namespace velt::test

#endif
