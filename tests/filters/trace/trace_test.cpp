// Tests with dumps and trace marks enabled. The program enables both before the library reads the switches.
#include "filters/trace/traced_call.h"
#include "ops/data_movement/classic/copy_filter.h"
#include "tests/support/descriptors.h"
#include "tests/support/marks.h"
#include "tests/support/messages.h"
#include "tests/support/text_model.h"

#include <velt/velt.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <cstdlib>
#include <string>
#include <vector>

namespace velt {
namespace {

// Filled by the listener below with strings such as "begin Filter: FullyConnected FWD". It is
// defined first because objects of one source file are initialized in order and the listener
// writes to it.
std::vector<std::string> marks;

// Runs during static initialization, before main and thus before a test can call the library. The
// value itself is not read; the variable exists for the side effects of its initializer.
[[maybe_unused]] const bool are_switches_set = [] {
  setenv("SOLVANE_EA2CA13D378A", "1", 1);
  test::set_mark_listener([](const test::Mark& mark) {
    // Copies name and text into a string, so nothing refers to the mark after the listener
    // returns. An end mark without text becomes "end Filter: ", with the blank kept.
    marks.push_back((mark.kind == platform::trace_mark_kind::begin ? "begin " : "end ") + std::string(mark.name) +
                    ": " + std::string(mark.text));
  });
  return true;
}();

// A second size of 0 asks for a vector; anything else gives a row-major matrix.
VELTNDArrayDescriptor make_descriptor(size_t a, size_t b, const float* data = nullptr) {
  VELTNDArrayDescriptor d = test::describe(VELTDataTypeFloat32, data);
  d.layout = b ? VELTDataLayoutRowMajorMatrix : VELTDataLayoutVector;
  d.size[0] = a;
  d.size[1] = b;
  return d;
}

// Aligned to 128 bytes so that the offsets in the expected lines do not vary between runs. x
// starts 128 bytes in and y 512 bytes in, so both sit on that boundary too.
alignas(128) float memory[256] = {1, 2, 3, 4, 5, 6};
float* const x = memory + 32;
float* const y = memory + 128;

class Trace : public ::testing::Test {
 protected:
  void SetUp() override { marks.clear(); }
  // Cleans up after failed assertions as well. Tests that destroy filters themselves leave nullptr
  // in the member, so that no filter is destroyed twice.
  void TearDown() override {
    VELTFilterDestroy(filter);
    // Several tests set this variable midway, and the environment belongs to the whole process, so
    // it would otherwise change the marks expected by later tests.
    unsetenv("SOLVANE_965A44538097E");
  }
  // Checks the line that a call logs, and its trace marks.
  template <class F>
  void expect(F&& call, const std::string& line, const std::vector<std::string>& expected_marks) {
    // Drops whatever creating the filter or an earlier call has left, so the comparisons below see
    // the output of this call alone.
    log.take();
    marks.clear();
    call();
    EXPECT_EQ(log.take(), line);
    EXPECT_EQ(marks, expected_marks);
  }
  test::LogCapture log;
  VELTFilter filter = nullptr;
};

TEST_F(Trace, FullyConnected) {
  // The weights start at memory + 16, which is 64 bytes past a 128-byte boundary; the expected
  // lines report this as -WO 64.
  fully_connected_layer_parameters layer{
      make_descriptor(3, 0, x), make_descriptor(3, 2, memory + 16), make_descriptor(2, 0, y), {}, {}};
  // The client pointer flag and the thread count of 2 show up in the lines as -clientptr=on and
  // -nt 2.
  const filter_parameters parameters = {VELTFlagsUseClientPtr, 2, nullptr, nullptr};
  filter = VELTFilterCreateLayerFullyConnected(&layer, &parameters);
  expect([&] { VELTFilterApplyBatch(filter, 2, x, 3, y, 2); },
         "VELT FULLY CONNECTED PARAMETERS: -I 3 -O 2 -ID fp32 -OD fp32 -WD fp32 -WO 64 -B 2 -IS 3 -OS 2 -nt 2 "
         "-clientptr=on",
         {"begin Filter: FullyConnected FWD", "end Filter: "});
  const VELTNDArrayDescriptor delta = make_descriptor(2, 0, y), x_delta = make_descriptor(3, 0, memory);
  // With a batch of 1 the line has no batch size or strides. Only the input gradient is requested,
  // hence -Idelta without a mark for the weights.
  expect([&] { VELTFilterApplyBackwardBatch(filter, 1, x, 0, &x_delta, 0, y, 0, &delta, 0, nullptr, nullptr); },
         "VELT FULLY CONNECTED PARAMETERS: -I 3 -O 2 -ID fp32 -OD fp32 -WD fp32 -WO 64 -Idelta -nt 2 -clientptr=on",
         {"begin Filter: FullyConnected BWD", "end Filter: "});
  // The wrong function for this filter still logs the filter's parameters before the error, and
  // its interval still closes. The two messages appear joined because take() returns them without
  // a separator.
  expect([&] { VELTNormalizationFilterApplyBackwardBatch(filter, 2, &x_delta, 0, y, 2, &delta, 2, nullptr, nullptr); },
         "VELT FULLY CONNECTED PARAMETERS: -I 3 -O 2 -ID fp32 -OD fp32 -WD fp32 -WO 64 -B 2 -IS 0 -OS 2 -Idelta -nt 2 "
         "-clientptr=onVELT Normalization Backward: Error wrong filter, this function should only be used for a filter "
         "created with VELTFilterCreateLayerNormalization",
         {"begin Normalization: FullyConnected BWD", "end Normalization: "});
  layer.i_desc.size[1] = 1;
  // A direct call has no filter behind it: without parameters the line shows no thread count and
  // -clientptr=off, and no trace marks are expected.
  expect([&] { VELTDirectApplyFullyConnectedBatch(&layer, nullptr); },
         "VELT FULLY CONNECTED PARAMETERS: -I 3 -O 2 -ID fp32 -OD fp32 -WD fp32 -WO 64 -CDS 2 -clientptr=off", {});
}

TEST_F(Trace, ContractionsAndTheirIntervalsCloseWhenTheyAreRefused) {
  // The first size belongs to the last index: a has j = 2 and i = 3, b has k = 4 and j = 2, c has
  // k = 4 and i = 3. The shared index j therefore agrees.
  const tensor_contraction_layer_parameters layer{
      "a_ij, b_jk -> c_ik", 1, 0, make_descriptor(2, 3), make_descriptor(4, 2), make_descriptor(4, 3)};
  filter = VELTFilterCreateLayerTensorContraction(&layer, nullptr);
  const std::string line = "VELT CONTRACTION -op a_ij, b_jk -> c_ik Indexing: ";
  // A contraction needs two inputs, so this call with one is refused. The begin mark must still
  // get its end mark, or later intervals would nest inside it.
  VELTFilterApply(filter, x, y);
  // Checks the start and a later part of the line, leaving the index details between them open.
  EXPECT_THAT(log.take(), ::testing::AllOf(::testing::StartsWith(line),
                                           ::testing::HasSubstr("A:fp32 B:fp32 C:fp32 -clientptr=off")));
  EXPECT_EQ(marks, (std::vector<std::string>{"begin Filter: Contraction FWD", "end Filter: "}));
  // Takes effect in the middle of the test: from here on the begin marks also carry the batch size
  // and a summary of the layer.
  setenv("SOLVANE_965A44538097E", "", 1);
  marks.clear();
  // The strides are the element counts of the matrices: 2 * 3 = 6, 4 * 2 = 8 and 4 * 3 = 12.
  VELTFilterApplyTwoInputBatch(filter, 2, x, 6, x, 8, y, 12);
  EXPECT_THAT(log.take(), ::testing::HasSubstr(" C:fp32-B 2 -IABS 6 -IBBS 8 -OS 12 "));
  EXPECT_EQ(marks,
            (std::vector<std::string>{"begin Filter: Contraction FWD BS:2 <No summary info id 21>", "end Filter: "}));
}

TEST_F(Trace, Copysum) {
  const VELTNDArrayDescriptor a = make_descriptor(3, 0);
  // Both sides use the same index i, so nothing is summed over, which the line shows as a sum with
  // .ndim = 0.
  filter = create_copysum_filter("copy", {.name = "x", .indices = "i", .descriptor = &a},
                                 {.name = "y", .indices = "i", .descriptor = &a});
  VELTFilterApply(filter, x, x);
  EXPECT_THAT(log.take(),
              ::testing::StartsWith("VELT COPYSUM { .opstr = \"copy\", .zero_output = F, .alpha = 1.000000, "
                                    ".beta = 0.000000, .apply_fn_type = 1, .sum = { .ndim = 0, .size = { }, "
                                    ".stride = { }, .data_type = "));
}

TEST_F(Trace, Arithmetic) {
  VELTNDArrayDescriptor column = make_descriptor(2, 1), matrix = make_descriptor(2, 3);
  column.layout = matrix.layout = VELTDataLayout2DLastMajor;
  // The second input is a column of 2 applied to a matrix of 2 by 3. It is a constant, which the
  // line shows as -I2_type 0 beside the 1 of the sample tensors.
  const arithmetic_binary_fields fields{matrix, VELTSample, column, VELTConstant, matrix, VELTSample};
  const arithmetic_layer_parameters layer{VELTArithmeticMul, &fields, {VELTActivationFunctionReLU, 0, 0, {}}};
  filter = VELTFilterCreateLayerArithmetic(&layer, nullptr);
  // The first input is also the output y, which is what makes the line say -in_place1.
  const void* in[] = {y, x};
  // One matrix has 2 * 3 = 6 elements and one column has 2.
  const size_t stride[] = {6, 2};
  setenv("SOLVANE_965A44538097E", "", 1);
  expect([&] { VELTArithmeticFilterApplyBatch(filter, 2, 2, in, stride, y, 6); },
         "VELT ARITHMETIC (mul) FWD -I1 2 3 -I1_type 1 -I2 2 1 -I2_type 0 -O 2 3 -O_type 1 -op 2 -A 1 -B 2 -in_place1 "
         " -clientptr=off",
         {"begin Arithmetic: Arithmetic FWD BS:2 op:mul I: 2 3", "end Arithmetic: "});
  // An empty batch ends with the warning alone: neither the parameter line nor a trace mark is
  // produced.
  expect([&] { VELTArithmeticFilterApplyBatch(filter, 0, 2, in, stride, y, 6); },
         "VELT Arithmetic Filter Warning: Batch size is 0, nothing to do", {});
  // The call for one input does not accept an arithmetic filter. Both the logging step and the
  // call itself report it, so two messages arrive joined.
  EXPECT_EQ(VELTFilterApply(filter, x, y), -1);
  EXPECT_EQ(log.take(), "VELT Log Filter: invalid one input filter id 24VELT Apply: invalid filter");
}

// Points at x by default; sizes beyond those listed keep the values from make_descriptor.
VELTNDArrayDescriptor make_image(VELTDataLayout layout, std::initializer_list<size_t> sizes) {
  VELTNDArrayDescriptor d = make_descriptor(0, 0, x);
  d.layout = layout;
  std::ranges::copy(sizes, d.size);
  return d;
}

TEST_F(Trace, LayersOfImages) {
  const auto make_plane = [](size_t w, size_t h, size_t c) { return make_image(VELTDataLayoutImageCHW, {w, h, c}); };
  conv_layer_parameters conv{};
  conv.i_desc = make_plane(6, 5, 2);
  conv.w_desc = make_image(VELTDataLayoutConvolutionWeightsOIHW, {3, 2, 2, 1});
  conv.o_desc = make_plane(3, 4, 1);
  conv.x_stride = 2;
  // The extra column on the right is needed for the output width: (6 + 1 - 3) / 2 + 1 = 3. The
  // height is 5 - 2 + 1 = 4 without padding.
  conv.pad[1] = 1;
  conv.activation.function = VELTActivationFunctionReLU;
  pooling_layer_parameters pool{};
  pool.i_desc = make_plane(6, 5, 2);
  pool.o_desc = make_plane(3, 5, 2);
  pool.pooling_function = VELTPoolingFunctionAvgE;
  // The width shrinks to (6 - 2) / 2 + 1 = 3. The vertical stride is left at 0, and the expected
  // line shows it as 1.
  pool.kernel_width = pool.stride_x = 2;
  pool.kernel_height = 1;
  // One element before and two after widen the first dimension from 2 to 1 + 2 + 2 = 5; the other
  // dimensions have no padding.
  padding_layer_parameters padding{make_plane(2, 3, 1), make_plane(5, 3, 1), {{1, 2}}, VELTPaddingModeConstant, 0};
  // The filters are created while this table is built, so what their creation logs is dropped when
  // expect() empties the log.
  const struct { VELTFilter filter; std::string line, mark; } cases[] = {
      {VELTFilterCreateLayerConvolution(&conv, nullptr),
       "VELT FUSED PADDING/CONVOLUTION "
       "VELT CONVOLUTION VERS2: -one_line -I 6 5 2 -O 3 4 1 -K 3 2 -PA 0 1 0 0 -S 2 1 -A 1 -ID fp32 -OD fp32 "
       "-WD fp32  -clientptr=off",
       "Convolution FWD BS:1 I: 6 5 2 O: 3 4 1 K: 3 2 TYPE: fp32 fp32 fp32 DILATION: 1 1"},
      {VELTFilterCreateLayerPooling(&pool, nullptr),
       "VELT POOLING PARAMETERS: -C 2 -I 6 5 -O 3 5 -K 2 1 -P 0 0 -S 2 1 -avgE  -D fp32   -clientptr=off"
       "Pooling layer filter running slow path: stride=2,1 kernel=2,1",
       "Pooling FWD BS:1 <No summary info id 3>"},
      {VELTFilterCreateLayerPadding(&padding, nullptr), "VELT PADDING ",
       "Padding FWD BS:1 M:0 I: 2 3 1 0 P: [1 2] [0 0] [0 0] [0 0]"}};
  setenv("SOLVANE_965A44538097E", "", 1);
  for (const auto& test_case : cases) {
    // Handing the filter to the fixture lets TearDown release it if the test leaves the loop
    // early.
    filter = test_case.filter;
    expect([&] { VELTFilterApply(filter, x, y); }, test_case.line, {"begin Filter: " + test_case.mark, "end Filter: "});
    VELTFilterDestroy(std::exchange(filter, nullptr));
  }
}

TEST_F(Trace, ConvolutionsTellTheirEngines) {
  constexpr VELTFlags low_memory = 1 << 18 | VELTFlagsUseClientPtr;
  // Each case is shaped so that a certain engine handles it, and the name at the start of the line
  // tells which one did. Trailing members have defaults, so a case states just what differs.
  const struct {
    const char* line;                    // the beginning of the line, up to the types
    std::array<size_t, 3> in, out;
    size_t width, height, padding = 0, stride = 1, groups = 1;
    VELTFlags flags = 0;
    bool is_transposed = false;
  } cases[] = {
      {"CONVOLUTION PARAMETERS: -one_line -I 6 5 2 -O 4 3 3 -K 3 3", {6, 5, 2}, {4, 3, 3}, 3, 3},
      {"CONVOLUTION PARAMETERS: -one_line -I 6 1 2 -O 4 1 3 -K 3 1", {1, 6, 2}, {1, 4, 3}, 1, 3},
      {"CONVOLUTION PARAMETERS: -one_line -I 8 5 1 -O 8 5 1 -K 3 3 -P 1 1", {8, 5, 1}, {8, 5, 1}, 3, 3, 1},
      {"CONVOLUTION PARAMETERS: -one_line -I 6 5 2 -O 6 5 3 -K 3 3 -P 1 1 -S 1 1", {6, 5, 2}, {6, 5, 3}, 3, 3, 1},
      {"CONVOLUTION PARAMETERS: -one_line -I 5 5 2 -O 3 3 3 -K 1 1 -P 0 0 -S 2 2", {5, 5, 2}, {3, 3, 3}, 1, 1, 0, 2},
      {"CONVOLUTION PARAMETERS: -one_line -I 30 30 64 -O 28 28 64 -K 3 3 -P 0 0 -S 1 1",
       {30, 30, 64}, {28, 28, 64}, 3, 3, 0, 1, 1, low_memory},
      {"WINOGRAD CONVOLUTION PARAMETERS: -one_line -I 30 30 64 -O 28 28 64 -K 3 3 -P 0 0 -S 1 1",
       {30, 30, 128}, {28, 28, 128}, 3, 3, 0, 1, 2},
      {"CONVOLUTION VERS2: -one_line -I 6 5 4 -O 4 3 6 -K 3 3 -groups 2 ", {6, 5, 4}, {4, 3, 6}, 3, 3, 0, 1, 2},
      {"CONVOLUTION CUSTOMIZED: -one_line -I 8 1 4 -O 8 1 32 -K 1 1 -groups 2 ", {8, 1, 4}, {8, 1, 32}, 1, 1, 0, 1, 2},
      {"FULLY CONNECTED PARAMETERS: -I 24 -O 5", {4, 3, 2}, {1, 1, 5}, 4, 3},
      {"TRANSPOSED CONVOLUTION: -one_line -trans -I 4 3 2 -O 6 5 3 -K 3 3",
       {4, 3, 2}, {6, 5, 3}, 3, 3, 0, 1, 1, 0, true},
      {"VECTOR TRANSPOSED CONVOLUTION: -one_line -trans -I 3 1 2 -O 24 1 3 -K 8 1 -S 8 8",
       {3, 1, 2}, {24, 1, 3}, 8, 1, 0, 8, 1, 0, true}};
  // Large enough for the biggest case, whose input has 30 * 30 * 128 = 115200 elements. The zeros
  // serve as both input and weights, since the lines and not the results are checked.
  std::vector<float> zeros(1 << 17), results(zeros.size());
  for (const auto& [line, in, out, width, height, padding, stride, groups, flags, is_transposed] : cases) {
    conv_layer_parameters layer{};
    layer.i_desc = make_image(VELTDataLayoutImageCHW, {in[0], in[1], in[2]});
    layer.o_desc = make_image(VELTDataLayoutImageCHW, {out[0], out[1], out[2]});
    // Each group sees its share of the input channels: 4 channels in 2 groups give weights for 2.
    // The grouped case with 128 channels is likewise logged with 64.
    layer.w_desc = make_image(VELTDataLayoutConvolutionWeightsOIHW, {width, height, in[2] / groups, out[2]});
    layer.w_desc.data = zeros.data();
    layer.x_padding = layer.y_padding = padding, layer.x_stride = layer.y_stride = stride, layer.groups = groups;
    const filter_parameters parameters = {flags, 1, nullptr, nullptr};
    // Both creation functions take the same arguments, so the condition can choose the function
    // and the call is written once.
    filter = (is_transposed ? VELTFilterCreateLayerTransposedConvolution : VELTFilterCreateLayerConvolution)(
        &layer, &parameters);
    log.take();
    EXPECT_EQ(VELTFilterApply(filter, zeros.data(), results.data()), 0);
    // The types follow after a blank, so a table entry that itself ends in a blank expects two of
    // them. This keeps the spacing of the lines under test.
    EXPECT_THAT(log.take(), ::testing::StartsWith("VELT " + std::string(line) + " -ID fp32 -OD fp32 -WD fp32 "));
    VELTFilterDestroy(std::exchange(filter, nullptr));
  }
}

TEST_F(Trace, ConvolutionsOfGraphsAndTheirGradients) {
  // The forward convolution has a bias, while the gradient is asked for the input and weights but
  // not the bias. The two expected lines differ accordingly.
  test::text_model model(R"(function main(x: fp32[2, 1, 3, 3], w: fp32[1, 1, 2, 2]) opset tza18 {
      y = conv(x: x, weight: w, bias: [1.0], strides: [1, 1], dilations: [1, 1], pad_type: "valid", groups: 1)
      dx, dw = conv_grad(dy: y, x: x, weight: w, has_input_grad: true, has_weight_grad: true, has_bias_grad: false,
                         strides: [1, 1], dilations: [1, 1], pad_type: "valid", groups: 1)
      return dx, dw })");
  ASSERT_TRUE(model.ready()) << model.error;
  // Discards what loading the model has logged, leaving the lines of the run.
  log.take();
  // Two images of 3 * 3 * 1 = 9 elements give -B 2 and -IS 9; an output of 2 * 2 * 1 = 4 gives -OS
  // 4.
  model.run({{"x", {{2, 1, 3, 3}, std::vector<float>(18)}}, {"w", {{1, 1, 2, 2}, {1, 2, 3, 4}}}});
  const std::string layer = " -one_line -I 3 3 1 -O 2 2 1 -K 2 2 -ID fp32 -OD fp32 -WD fp32";
  // The forward line comes first because the gradient uses y. Only it mentions the bias, and the
  // second line has -Idelta and -Wdelta for the two requested gradients.
  EXPECT_EQ(log.take(), "VELT CONVOLUTION VERS2:" + layer + " -bias -BD fp32  -B 2 -IS 9 -OS 4 -LPA 3 -clientptr=on" +
                            "VELT CONVOLUTION PARAMETERS:" + layer +
                            "  -B 2 -IS 9 -OS 4 -Idelta -Wdelta -LPA 3 -clientptr=on");
}

TEST_F(Trace, DirectFunctions) {
  const VELTNDArrayDescriptor a = make_descriptor(2, 3, x), b = make_descriptor(2, 2, memory),
                              c = make_descriptor(2, 3, y);
  // The arguments false, true and 2 appear as A, B^T and the factor 2.00. The same line is
  // expected with and without detailed marks.
  const std::string matmul = "VELT BroadcastMatMul FWD C = 2.00 * A B^T -A  2 3 -B  2 2 -C  2 3";
  expect([&] { VELTMatMul(false, true, 2, &a, &b, &c, nullptr, nullptr); }, matmul,
         {"begin VELTDirectApply: Contraction DA ", "end VELTDirectApply: "});
  // The destination comes first, both in the arguments and in the line.
  expect([&] { VELTCopy(&c, &a, nullptr); }, "VELT Copy DEST -I 2 3  SRC -I 2 3  ",
         {"begin VELTDirectApply: Copysum DA ", "end VELTDirectApply: "});
  // Repeats the two calls with detailed marks. The begin mark then carries the name of the
  // function, while the end mark keeps the general name, so the two names of one interval differ.
  setenv("SOLVANE_965A44538097E", "", 1);
  expect([&] { VELTMatMul(false, true, 2, &a, &b, &c, nullptr, nullptr); }, matmul,
         {"begin MatMul: Contraction DA  BS:1 <No summary info id 21>", "end VELTDirectApply: "});
  // The summary has the destination on the left of the arrow and the source on the right, with
  // unused dimensions shown as 0.
  expect([&] { VELTCopy(&c, &a, nullptr); }, "VELT Copy DEST -I 2 3  SRC -I 2 3  ",
         {"begin Copy: Copysum DA  BS:1 COPY 2 3 0 0 (0 0 0 0) <-- 2 3 0 0 (0 0 0 0)", "end VELTDirectApply: "});
}

}  // namespace
}  // namespace velt
