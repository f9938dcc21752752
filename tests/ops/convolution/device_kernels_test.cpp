// Convolutions that are compiled for devices: their kernels for specific sizes, and the weight layouts of these
// kernels.
#include "ops/convolution/devices/network_kernels.h"
#include "ops/convolution/devices/records.h"
#include "tests/support/hand_made_graph.h"
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <sstream>

namespace velt::test {
namespace {

// Element i is i * 7 % limit, so a limit of 16 gives {0, 7, 14, 5, 12, ...}. 7 has no common
// factor with the limits that these tests use, so the values only repeat after limit elements, and
// a weight in the wrong place is likely to show. limit must not be 0. With n = 0 the list is {}.
std::string value_list(size_t n, size_t limit) {
  std::string text;
  for (size_t i = 0; i < n; ++i) text += (i ? ", " : "") + std::to_string(i * 7 % limit);
  return "{" + text + "}";
}

// Multiplies the sizes in a list, so 48, 8, 3, 3 gives 3456. The model text needs exactly this
// many values for its weights.
size_t count_elements(const char* sizes) {
  size_t elements = 1;
  // ignore(1) skips the comma and >> skips the space after it. Reading the last number reaches the
  // end of the text, so the next ignore fails and ends the loop. The ? of a dynamic size would end
  // it as well, with the product up to there, so only constant shapes belong here.
  for (std::istringstream text(sizes); text; text.ignore(1))
    if (size_t size = 0; text >> size) elements *= size;
  return elements;
}

// Passes layer descriptions straight to the selection function, without a model text or a graph.
// The pairs of cases differ in a single property, so they show what each choice depends on: the
// thread count, the target, the type of the weights or the dilation.
TEST(DeviceConvolution, ChoosesTheKernelOfALayer) {
  // Describes a 1 x 1 convolution of one row. Input and output have the same width, as a window of
  // one element without padding neither adds nor removes positions.
  const auto pointwise_layer = [](uint64_t width, uint64_t inputs, uint64_t outputs, VELTDataType type) {
    conv_layer_parameters layer{};
    layer.i_desc.layout = layer.o_desc.layout = VELTDataLayoutImageCHW;
    layer.w_desc.layout = VELTDataLayoutConvolutionWeightsOIHW;
    layer.i_desc.data_type = layer.o_desc.data_type = layer.w_desc.data_type = type;
    // In these descriptions the sizes run from the innermost axis outwards: width, height, then
    // channels. This is the reverse of the order in the names of the layouts.
    layer.i_desc.size[0] = layer.o_desc.size[0] = width, layer.i_desc.size[1] = layer.o_desc.size[1] = 1;
    layer.i_desc.size[2] = inputs, layer.o_desc.size[2] = outputs;
    // The window's width and height come first, then the input channels and the output channels,
    // again from the innermost axis outwards.
    const size_t kernel[] = {1, 1, inputs, outputs};
    std::copy_n(kernel, 4, layer.w_desc.size);
    layer.x_stride = layer.y_stride = layer.x_dilation = layer.y_dilation = layer.groups = 1;
    return layer;
  };
  // Turns the pointwise layer into a depthwise one: 8 groups with one channel each, and a window
  // of three elements in a row. The weights may have another type than the images.
  const auto three_taps = [&](VELTDataType type, VELTDataType weights, uint64_t dilation) {
    conv_layer_parameters layer = pointwise_layer(12, 8, 8, type);
    layer.w_desc.data_type = weights;
    // The window spans 2 * dilation + 1 inputs, so the input needs 2 * dilation extra columns to
    // keep 12 outputs. With a dilation of 4, 20 columns give 20 - 8 = 12. size[2] of the weights
    // counts input channels per group, so it's 1 here.
    layer.i_desc.size[0] = 12 + 2 * dilation, layer.w_desc.size[0] = 3, layer.w_desc.size[2] = 1;
    layer.x_dilation = dilation, layer.groups = 8;
    return layer;
  };
  constexpr VELTDataType fp16 = VELTDataTypeFloat16, fp32 = VELTDataTypeFloat32;
  // The first layer appears three times: it gets its kernel with a single thread on target 2000,
  // but the expected id is 0 with more threads or on target 10. The last row gets 0 only because
  // its dilation is 3 instead of 4.
  const struct { conv_layer_parameters layer; int32_t target; bool single_thread; uint32_t id;
  } cases[] = {{pointwise_layer(12, 64, 128, fp16), 2000, true, 0x12002},
               {pointwise_layer(12, 64, 128, fp16), 2000, false, 0},
               {pointwise_layer(12, 64, 128, fp16), 10, true, 0},
               {pointwise_layer(12, 64, 128, fp32), 2004, true, 0x13000},
               {pointwise_layer(32, 8, 4, fp16), 1006, true, 0x1001d},
               {pointwise_layer(20, 64, 32, fp16), 1009, true, 0x1100d},
               {three_taps(fp32, fp32, 4), 2000, true, 0x10002},
               {three_taps(fp16, fp16, 4), 2000, true, 0x1000a},
               {three_taps(fp32, fp16, 4), 2000, true, 0x10012},
               {three_taps(fp32, fp32, 3), 2000, true, 0}};
  // The message contains the target and the input width. It doesn't contain the types, so the
  // depthwise cases with a dilation of 4 can only be told apart by their ids.
  for (const auto& c : cases) {
    conv_settings choice;
    choice.target = c.target;
    choice.single_thread = c.single_thread;
    EXPECT_EQ(conv_kernelpool_choose_kernel(c.layer, choice), c.id) << c.target << " " << c.layer.i_desc.size[0];
  }
}

// Compiles layers with compressed weights and then reads one weight from the constant data of the
// first operation. This shows both the order in which the weights are stored and whether they are
// still compressed.
TEST(DeviceConvolution, ReadsWeightsAsModelsStoreThem) {
  model_settings settings;
  settings.target = 2000;
  settings.single_thread = true;
  // Both models end with this text. It expects that a tensor w with 64 x 16 x 1 weights has been
  // defined before it.
  const std::string convolution =
                        " y = conv(x: x, weight: w, strides: [1], dilations: [1], pad_type: \"valid\", groups: 1) "
                        "return y }",
                    head = "function main(x: fp16[1, 16, 12]) opset tza18 { ";
  // The palette holds the numbers 0 to 15 in a shuffled order, so an index differs from the value
  // that it stands for in most entries. The test expects the index itself in the packed data.
  const std::string palette = head + "w = constexpr_lut_to_dense(indices: uint4[64, 16, 1]" + value_list(1024, 16) +
                              ", lut: fp16[1, 1, 1, 16, 1]" + value_list(16, 16) + ")" + convolution,
                    int8_weights = head + "w = constexpr_affine_dequantize() with (quantized_data: int8[64, 16, 1]" +
                                   value_list(1024, 100) + ", zero_point: int8[64]{1}, scale: fp16[64]{0.5}, axis: 0)" +
                                   convolution;
  // The weight of output channel 5 and input channel 3, in a block of 64 output channels.
  constexpr size_t weight = 5 * 16 + 3, operand = 1;
  // The input channel selects a block of 64 output channels, so the weight is element 3 * 64 + 5 =
  // 197. Two indices share a byte, and 197 is odd, so the index is in the upper half of byte 98.
  const auto nibble = [](const void* data) { return static_cast<const uint8_t*>(data)[(3 * 64 + 5) / 2] >> 4; };
  const auto byte = [](const void* data) { return int{static_cast<const int8_t*>(data)[3 * 64 + 5]}; };
  // The scale is 0.5, so doubling the value gives an integer that can be compared exactly. Weight
  // 83 is stored as 83 * 7 % 100 = 81, which becomes (81 - 1) * 0.5 = 40 and is read as 80.
  const auto fp16 = [](const void* data) { return int(2 * to_float(static_cast<const half*>(data)[3 * 64 + 5])); };
  // The text is a reference to one of the strings above, which must outlive the cases.
  const struct {
    const std::string& text;
    int32_t preference;
    const char* kernels;
    // Counted from the first input of the first operation. A convolution has its weights in input
    // 1, after the image. The repacking operation has the quantized bytes in input 0.
    size_t operand;
    int (*read)(const void*);
    int value;
  } cases[] = {
      {palette, 1, "CONV_KERNELPOOL_HERON_VXA2_12x1x64OC_x_12x1x8IC_FP16_4BIT_PALETTIZED", operand, nibble,
       weight * 7 % 16},
      {int8_weights, 1, "AFFINE_DEQUANTIZE_CONV_REPACK CONV_KERNELPOOL_HERON_VXA2_12x1x64OC_x_12x1x8IC_FP16", 0, byte,
       weight * 7 % 100},
      {int8_weights, 0, "CONV_KERNELPOOL_HERON_VXA2_12x1x64OC_x_12x1x8IC_FP16", operand, fp16, weight * 7 % 100 - 1}};
  for (const auto& c : cases) {
    // For the int8 weights, the preference decides when they are dequantized. With 1, the graph
    // keeps the bytes and a separate operation restores them. With 0, the constant already
    // contains fp16 values and only the convolution is left.
    settings.optimization_preference = c.preference;
    const text_model model(c.text, settings);
    // A failed compilation leaves no graph data to read, so the test has to stop here.
    ASSERT_TRUE(model.graph().data) << model.error;
    EXPECT_EQ(model.kernels(), c.kernels) << c.preference;
    GraphView graph;
    init_graph_view(graph, model.graph().data, model.graph().size);
    const IR::SerializedOperationV3& op = graph.operations[0];
    // An operation lists its outputs before its inputs, so the index of an input starts at
    // output_count.
    EXPECT_EQ(c.read(get_constant_data(graph, get_op_tensor(graph, op, op.output_count + c.operand))), c.value);
  }
}

// Operations that the kernel doesn't support aren't fused.
TEST(DeviceConvolution, TakesOverOnlyWhatItsKernelKnows) {
  // The same weights as in the previous test, without the convolution, so that each case can put
  // its own operations around them.
  const std::string palette = "w = constexpr_lut_to_dense(indices: uint4[64, 16, 1]" + value_list(1024, 16) +
                              ", lut: fp16[1, 1, 1, 16, 1]" + value_list(16, 16) + ") ";
  // The first two cases surround a palettized layer: its padding, from 10 to 12 columns, and the
  // final slice with a stride of 2 remain separate operations, but the casts to fp32 and back
  // disappear. The last two cases slice the input of a transposed layer. The slice is copied if it
  // cuts rows of 160 elements to 80, and isn't copied if it keeps one whole row per image.
  const struct {
    std::string text;
    const char* kernels;
  } cases[] = {
      {"function main(x: fp16[1, 16, 10]) opset tza18 { " + palette +
           "p = pad(x: x, pad: [1, 1]) y = conv(x: p, weight: w, pad_type: \"valid\") return y }",
       "PAD_GENERIC CONV_KERNELPOOL_HERON_VXA2_12x1x64OC_x_12x1x8IC_FP16_4BIT_PALETTIZED"},
      {"function main(x: fp16[1, 16, 12]) opset tza18 { " + palette +
           "c = conv(x: x, weight: w, pad_type: \"valid\") wide: fp32[1, 64, 12] = cast(x: c) "
           "d: fp16[1, 64, 12] = cast(x: wide) "
           "y = slice_by_index(x: d, begin: [0, 0, 0], end: [1, 64, 12], stride: [1, 1, 2]) return y }",
       "CONV_KERNELPOOL_HERON_VXA2_12x1x64OC_x_12x1x8IC_FP16_4BIT_PALETTIZED COPY_GENERIC"},
      // Matrix products read whole images. Single rows and images may be strided.
      {"function main(x: fp32[1, 2, 5, 160]) opset tza18 { t = tanh(x: x) "
       "p = slice_by_index(x: t, begin: [0, 0, 0, 0], end: [1, 2, 5, 80]) "
       "y = conv_transpose(x: p, weight: fp32[2, 3, 4, 4]{1}, strides: [4, 4], pad_type: \"valid\") return y }",
       "ARITHMETIC_UNARY COPY_GENERIC CONV_TRANS_2D_VXA2"},
      {"function main(x: fp32[2, 1, 2, 80]) opset tza18 { t = tanh(x: x) "
       "p = slice_by_index(x: t, begin: [0, 0, 0, 0], end: [2, 1, 1, 80]) "
       "y = conv_transpose(x: p, weight: fp32[1, 3, 4, 4]{1}, strides: [4, 4], pad_type: \"valid\") return y }",
       "ARITHMETIC_UNARY CONV_TRANS_2D_VXA2"}};
  // A single thread is needed for the kernels of specific sizes. The first test expects none of
  // them when there are more threads.
  model_settings settings;
  settings.target = 2000;
  settings.single_thread = true;
  for (const auto& c : cases) {
    const text_model model(c.text, settings);
    ASSERT_TRUE(model.graph().data) << model.error;
    EXPECT_EQ(model.kernels(), c.kernels);
  }
}

// The expected graph for a layer on a device.
struct device_layer {
  int32_t target;
  const char* sizes;                     // of the input; its models have 64 channels
  const char* type;
  // Output channels, input channels per group, rows and columns. The test also computes the number
  // of weight values from this text.
  const char* weights;
  const char* attributes;                // strides, padding, groups
  const char* kernels;                   // null: the model doesn't compile
  // 0 skips the checks of the weights and of the scratch memory. This is needed if the first
  // operation isn't the convolution, as with separate padding.
  uint32_t packed_elements;              // elements of the packed weights
  int64_t scratch;                       // in bytes, as a tensor or as the operation's scratch memory
};

TEST(DeviceConvolution, GoesToTheEngineOfItsHardware) {
  // With 20 inputs, a window of 3 and a stride of 2, the automatic padding is a single element: 10
  // outputs need 9 * 2 + 3 = 21 inputs. pad_type same puts it after the input and same_lower puts
  // it before, which is why these two layers are compiled differently.
  const char *plain = "strides: [1, 1], dilations: [1, 1], pad_type: \"valid\", groups: 1)",
             *strided = "strides: [2, 2], dilations: [1, 1], pad_type: \"valid\", groups: 1)",
             *padded_after = "strides: [2, 2], dilations: [1, 1], pad_type: \"same\", groups: 1)",
             *padded_before = "strides: [2, 2], dilations: [1, 1], pad_type: \"same_lower\", groups: 1)",
             *stride_3 = "strides: [3, 3], dilations: [1, 1], pad_type: \"valid\", groups: 1)",
             *grouped = "strides: [1, 1], dilations: [1, 1], pad_type: \"valid\", groups: 2)",
             *same = "strides: [1, 1], dilations: [1, 1], pad_type: \"same\", groups: 1)",
             *fp32_sums =
                 "strides: [1, 1], dilations: [1, 1], pad_type: \"custom\", pad: [1, 1, 1, 1], groups: 1) with "
                 "(minimum_compute_type: \"fp32\")",
             *fp32_sums_strided =
                 "strides: [2, 2], dilations: [1, 1], pad_type: \"valid\", groups: 1) with "
                 "(minimum_compute_type: \"fp32\")";
  // 48 output channels, 8 input channels and 3 x 3 positions are 3456 weights. Most layers below
  // store them as if there were 64 output channels: 3456 / 48 * 64 = 4608. An entry without this
  // factor expects weights that aren't filled up.
  constexpr size_t weight_count = 48 * 8 * 9;
  // The scratch sizes are written as products or sums where they follow from the layer. For the
  // strided layer on target 2000, 4 phases of 100 positions with 8 channels of 4 bytes are 12800
  // bytes. With padding on both sides, an image of 20 x 20 grows to 22 x 22, and 22 * 22 * 8 * 4 =
  // 15488.
  const device_layer layers[] = {
      // The VXA: static sizes, dynamic sizes, groups, and a single channel per group.
      {2000, "1, 8, 20, 20", "fp16", "48, 8, 3, 3", plain, "CONV_VXA", weight_count / 48 * 64, 0},
      {2000, "1, 8, ?, 20", "fp16", "48, 8, 3, 3", plain, "CONV_VXA_DYNAMIC", weight_count / 48 * 64, 0},
      {2000, "1, 8, 20, 20", "fp16", "48, 4, 3, 3", grouped, "CONV_VXA", weight_count / 2 / 48 * 64, 0},
      {2000, "1, 8, ?, 20", "fp16", "48, 4, 3, 3", grouped, "CONV_VERSION_2_DYNAMIC", weight_count / 2, 1},
      {2000, "1, 2, 20, 20", "fp16", "2, 1, 3, 3", grouped, "CONV_VERSION_2", 18, 1664},
      {1006, "1, 8, 20, 20", "fp16", "48, 8, 3, 3", plain, "CONV_VERSION_2", weight_count / 48 * 64, 6400 + 9216},
      {1006, "1, 64, 56, 56", "fp32", "64, 64, 3, 3", same, "CONV_WINOGRAD", 64 * 64 * 9, 2658304},
      // For strided layers, the input is rearranged into phases: 2 x 2 phases of 10 x 10.
      {2000, "1, 8, 20, 20", "fp32", "48, 8, 3, 3", strided, "CONV_VXA", weight_count / 48 * 64, 4 * 100 * 8 * 4},
      // If there is only padding after the input, a separate operation adds it. If there is only padding before the
      // input, the kernel pads both sides.
      {1006, "1, 8, 20, 20", "fp32", "48, 8, 3, 3", padded_after, "PAD_GENERIC CONV_VERSION_2", 0, 0},
      {1006, "1, 8, 20, 20", "fp32", "48, 8, 3, 3", padded_before, "CONV_VERSION_2", weight_count / 48 * 64,
       15488 + 18432},
      // With fp32 sums, small images and rows of more than 48 outputs have their own kernels.
      {2000, "1, 8, 12, 12", "fp16", "48, 8, 3, 3", fp32_sums, "CONV_VXA_SPECIAL", weight_count, 0},
      {2000, "1, 8, 121, 121", "fp32", "48, 8, 3, 3", fp32_sums_strided, nullptr, 0, 0},
      // The matrix extension only adds in fp32. Large strides need 3 x 3 phases of 6 x 6, once per cluster of cores.
      {2013, "1, 8, 20, 20", "fp32", "48, 8, 3, 3", plain, "CONV_SME2", weight_count / 48 * 64, 0},
      {2013, "1, 8, 20, 20", "fp32", "48, 8, 3, 3", stride_3, "CONV_SME2", weight_count / 48 * 64, 2 * 9 * 36 * 8 * 4},
      {2013, "1, 8, ?, 20", "fp32", "48, 8, 3, 3", plain, "CONV_SME2_DYNAMIC", weight_count / 48 * 64, 1},
      {2013, "1, 8, 20, 20", "fp16", "48, 8, 3, 3", plain, "CONV_VXA", weight_count / 48 * 64, 0},
      // One output channel from a large image: only devices know the layout of these weights.
      {2000, "1, 64, 20, 20", "fp16", "1, 64, 1, 1", plain, nullptr, 0, 0}};
  for (const device_layer& layer : layers) {
    model_settings settings;
    settings.target = layer.target;
    // Several layers share a target or sizes, so each message needs all four parts to identify the
    // failing one.
    const std::string description =
        std::to_string(layer.target) + " " + layer.type + " " + layer.sizes + " " + layer.attributes;
    // The weights are constants in the model text, so the compiler can pack them and their packed
    // size can be read from the graph.
    const text_model model("function main(x: " + std::string(layer.type) + "[" + layer.sizes + "]) opset tza18 { " +
                               "const w = " + layer.type + "[" + layer.weights + "]" +
                               value_list(count_elements(layer.weights), 16) + " y = conv(x: x, weight: w, " +
                               layer.attributes + " return y }",
                           settings);
    // Layers that must not compile are checked here, too. It's an expectation and not an
    // assertion, so one wrong layer doesn't hide the results of the others.
    EXPECT_EQ(bool(model.graph().data), layer.kernels != nullptr) << description << model.error;
    // Without a graph, or without expected kernels, there is nothing left to compare.
    if (!model.graph().data || !layer.kernels) continue;
    EXPECT_EQ(model.kernels(), layer.kernels) << description;
    if (!layer.packed_elements) continue;
    GraphView graph;
    init_graph_view(graph, model.graph().data, model.graph().size);
    const IR::SerializedOperationV3& op = graph.operations[0];
    const IR::SerializedTensor& weights = get_op_tensor(graph, op, op.output_count + 1);
    // The third character of the type tells fp16 from fp32, so the division by 2 or 4 turns bytes
    // into elements. Other types would be counted as if they had 4 bytes.
    EXPECT_EQ(get_tensor_byte_size(graph, weights) / (layer.type[2] == '1' ? 2 : 4), layer.packed_elements)
        << description;
    // A second output is the scratch memory as a tensor. If the operation has only its result, the
    // size is stored in the operation itself.
    EXPECT_EQ(op.output_count > 1 ? get_tensor_byte_size(graph, get_op_tensor(graph, op, 1)) : int64_t(op.scratch_size),
              layer.scratch)
        << description;
  }
}

TEST(DeviceConvolution, KeepsTransposedLayersThatHaveKernels) {
  // The weights of transposed layers start with the input channels, so 2, 3, 4, 4 has 2 inputs and
  // 3 outputs. The same layer appears with strides of 4 x 4 and 3 x 3 on target 2000: only the
  // larger strides keep a transposed kernel there, the others become an expansion and a normal
  // convolution.
  const struct { int32_t target; const char *type, *sizes, *weights, *stride, *kernels; int64_t scratch; } cases[] = {
      // Strides of 4 x 4 are worth a matrix product. Except for SME2, the scratch memory holds its 3 x 4 x 4 results
      // for each of 5 x 5 positions, and the product's own workspace.
      {2000, "fp32", "1, 2, 5, 5", "2, 3, 4, 4", "4, 4", "CONV_TRANS_2D_VXA2", 25 * 48 * 4},
      {1006, "fp32", "1, 2, 5, 5", "2, 3, 4, 4", "4, 4", "CONV_TRANS_2D_NEON", 25 * 48 * 4},
      {2013, "fp32", "1, 2, 5, 5", "2, 3, 4, 4", "4, 4", "CONV_TRANS_2D_FP32_FP32_ACCUM_SME2_0", 1024},
      {2013, "fp32", "1, 2, 9", "2, 3, 8", "3", "CONV_TRANS_1D_FP32_FP32_ACCUM_SME2_0", 1024},
      {2000, "fp32", "1, 2, 9", "2, 3, 8", "3", "CONV_TRANS_VECTOR", 0},
      {2000, "fp16", "1, 2, 9, 9", "2, 3, 1, 8", "1, 3", "CONV_TRANS_VECTOR", 0},
      {2000, "fp32", "1, 2, 5, 5", "2, 3, 4, 4", "3, 3", "CONV_TRANS_EXPAND_INPUT CONV_VXA", 0},
      {10, "fp32", "1, 2, 5, 5", "2, 3, 4, 4", "4, 4", "CONV_TRANS_EXPAND_INPUT CONV_VERSION_2", 0}};
  for (const auto& c : cases) {
    model_settings settings;
    settings.target = c.target;
    // The number of axes follows from the length of the text: [3] has three characters and [4, 4]
    // has more. So the stride of a layer with one axis must be a single digit.
    const std::string type = c.type, strides = "[" + std::string(c.stride) + "]",
                      ones = strides.size() > 3 ? "[1, 1]" : "[1]";
    const text_model model("function main(x: " + type + "[" + c.sizes + "]) opset tza18 { const w = " + type + "[" +
                               c.weights + "]" + value_list(count_elements(c.weights), 16) +
                               " y = conv_transpose(x: x, weight: w, strides: " + strides + ", dilations: " + ones +
                               ", pad_type: \"valid\", groups: 1) return y }",
                           settings);
    ASSERT_TRUE(model.graph().data) << model.error;
    EXPECT_EQ(model.kernels(), c.kernels) << c.target;
    GraphView graph;
    init_graph_view(graph, model.graph().data, model.graph().size);
    const IR::SerializedOperationV3& op = graph.operations[0];
    // The expected size is a lower bound, as the workspace of the product is added to the results:
    // 25 positions * 48 results * 4 bytes are 4800 bytes. An expected size of 0 means that the
    // first operation has no output besides its result.
    if (c.scratch) EXPECT_GE(get_tensor_byte_size(graph, get_op_tensor(graph, op, 1)), c.scratch) << c.kernels;
    else EXPECT_EQ(op.output_count, 1u) << c.kernels;
  }
}

// With fp16, rows may be stacked vertically, unless the model is converted to fp32.
TEST(DeviceConvolution, SpreadsEachRow) {
  // The rows have (5 - 1) * 3 + 8 = 20 columns before the padding of 2 and 1 is cut off, which
  // leaves 17. The casts keep the model's inputs and outputs in fp32 while the layer itself works
  // in fp16.
  const std::string text = "function main(x: fp32[2, 3, 4, 5]) opset tza18 { h: fp16[2, 3, 4, 5] = cast(x: x) "
                           "const w = fp16[3, 2, 1, 8]" + value_list(48, 5) + " const b = fp16[2]{1, 2} "
                           "k = conv_transpose(x: h, weight: w, bias: b, strides: [1, 3], dilations: [1, 1], "
                           "pad_type: \"custom\", pad: [0, 0, 2, 1], groups: 1) y: fp32[2, 2, 4, 17] = cast(x: k) "
                           "return y }";
  // Compiles the same text for a target, checks that the list of kernels contains the given name,
  // and returns y. If the model isn't ready, the result is an empty tensor.
  const auto run = [&](int32_t target, const char* kernel, int32_t upconvert_mode = 0) {
    model_settings settings;
    settings.target = target, settings.runs_on_other_target = true, settings.upconvert_mode = upconvert_mode;
    text_model model(text, settings);
    EXPECT_NE(model.kernels().find(kernel), std::string::npos) << model.kernels() << model.error;
    fp32_tensor x{{2, 3, 4, 5}, {}};
    // The inputs are integers from -5 to 5 and the weights are integers from 0 to 4. An output
    // adds at most 3 channels * 3 positions * 20 = 180, and the bias. fp16 represents such
    // integers exactly, so the order and the precision of the sums can't change the result.
    for (int i = 0; i < 120; ++i) x.values.push_back(float(i * 7 % 11 - 5));
    return model.ready() ? model.run({{"x", x}})["y"] : fp32_tensor{};
  };
  const fp32_tensor expected = run(10, "CONV_VERSION_2");
  // 2 * 2 * 4 * 17 values. Without this check, runs that all fail would return equal empty tensors
  // and the comparisons below would pass.
  EXPECT_EQ(expected.values.size(), 272u);
  EXPECT_EQ(run(2000, "CONV_TRANS_VECTOR"), expected);
  // The conversion to fp32 leads to the general kernel even though the text asks for fp16, and the
  // values must stay the same.
  EXPECT_EQ(run(1003, "CONV_VERSION_2", VELTDataTypeFloat32), expected);
}

// If another operation needs the VXA, it also executes operations that would use the matrix extension.
TEST(DeviceConvolution, FollowsTheSchedule) {
  // The two layers differ only in their type. On this target, the test of the engines expects
  // CONV_SME2 for a static fp32 layer on its own and CONV_VXA for an fp16 one. Here the fp16 layer
  // makes both use CONV_VXA.
  const std::string attributes = "strides: [1], dilations: [1], pad_type: \"valid\", groups: 1) ",
                    text =
                        "function main(x: fp32[1, 8, 20], h: fp16[1, 8, 20]) opset tza18 { const w = fp32[48, 8, 3]" +
                        value_list(1152, 16) + " const v = fp16[48, 8, 3]" + value_list(1152, 16) +
                        " y = conv(x: x, weight: w, " + attributes + "z = conv(x: h, weight: v, " + attributes +
                        "return y, z }";
  model_settings settings;
  settings.target = 2013;
  const text_model model(text, settings);
  ASSERT_TRUE(model.graph().data) << model.error;
  EXPECT_EQ(model.kernels(), "CONV_VXA CONV_VXA");
}

// The shape inference works on this machine, too. Then the operation refuses to run.
TEST(DeviceConvolution, MeasuresItsMemoryAndRefuses) {
  // One target for each engine. The number of columns is dynamic, so the sizes can only be checked
  // when the model runs.
  for (const int32_t target : {2000, 2013}) {
    model_settings settings;
    settings.target = target, settings.runs_on_other_target = true;
    text_model model(
        "function main(x: fp32[1, 2, ?]) opset tza18 { const w = fp32[4, 2, 3]" + value_list(24, 9) +
            " y = conv(x: x, weight: w, strides: [3], dilations: [1], pad_type: \"valid\", groups: 1) return y }",
        settings);
    ASSERT_TRUE(model.ready()) << model.error;
    // Two columns are fewer than the window of 3. The message about the sizes shows that they are
    // checked before the hardware is.
    EXPECT_TRUE(model.run({{"x", {{1, 2, 2}, {1, 2, 3, 4}}}}).empty());
    EXPECT_NE(model.error.find("smaller than padded input"), std::string::npos) << model.error;
    // The next check compares the whole text, so nothing of the first message may remain.
    model.error.clear();
    // 12 columns are enough for the window, so now the missing hardware is the reason for the
    // failure.
    EXPECT_TRUE(model.run({{"x", {{1, 2, 12}, std::vector<float>(24)}}}).empty());
    EXPECT_EQ(model.error, "VELT: Model was compiled for hardware not available on this device\n") << model.kernels();
  }
}

// Stored graphs whose convolution processes a vector, or images.
TEST(DeviceConvolution, NeedsImages) {
  // The graph is built by hand, because the rank of the image has to be wrong in one of the two
  // cases. With rank 3, x has 4 channels of 4 x 4 elements, which fits weights for 4 inputs and 4
  // outputs.
  for (const size_t rank : {1, 3}) {
    conv_dynamic_params params{};
    // Only the values of the two image axes are set. The other parameters stay zero.
    for (uint64_t* values : {params.window, params.stride, params.dilation}) values[0] = values[1] = 1;
    HandMadeGraph graph;
    const std::vector<int64_t> sizes(rank, 4);
    auto *y = graph.output("y", VELTDataTypeFloat32, sizes), *x = graph.input("x", VELTDataTypeFloat32, sizes),
         *w = graph.input("w", VELTDataTypeFloat32, {4, 4, 1});
    graph.call(KERNEL_CONV_VXA_DYNAMIC, params, {y}, {x, w});
    GraphView view;
    init_graph_view(view, graph.image().data, graph.image().size);
    // The wrong rank is already rejected when the view is initialized, so the kernel is never
    // reached.
    EXPECT_EQ(view.status, rank == 3 ? ViewStatus::valid : ViewStatus::invalid) << rank;
  }
}

// 8-bit weights that are dequantized in each execution, in blocks of 32 output channels. The last block is incomplete.
TEST(DeviceConvolution, RestoresBytesInTheOrderOfItsKernels) {
  // 40 channels are a full block of 32 and 8 more, and 33 channels leave a single one for the last
  // block. weights_per_channel is the product of the sizes in kernel: 3 * 2 * 3 = 18 and 3 * 4 =
  // 12.
  const struct {
    std::vector<int64_t> input;
    std::string kernel, strides, out_sizes;
    size_t channels, weights_per_channel;
  } cases[] = {{{1, 3, 5, 6}, ", 3, 2, 3]", "[1, 1]", ", 4, 4]", 40, 18},
               {{1, 3, 9}, ", 3, 4]", "[1]", ", 6]", 33, 12}};
  for (const auto& c : cases) {
    // The bracket stays open, so the same text can start the shape of the weights and, with a
    // closing bracket, the shapes of the zero points and scales. Without its first character, it
    // also continues the shape of y.
    const std::string channels = "[" + std::to_string(c.channels);
    fp32_tensor x{c.input, {}};
    std::string sizes;
    for (const int64_t size : c.input) sizes += (sizes.empty() ? "[" : ", ") + std::to_string(size);
    for (int i = 0; i < 90; ++i) x.values.push_back(float(i % 4 - 1));
    // Zero points repeat after 9 channels and scales after 5, so no two of up to 40 channels have
    // the same pair. The strides are all 1, which is why their text also serves as the dilations.
    const std::string text = "function main(x: fp32" + sizes + "]) opset tza18 { h: fp16" + sizes + "] = cast(x: x) " +
                             "w = constexpr_affine_dequantize() with (quantized_data: int8" + channels + c.kernel +
                             value_list(c.channels * c.weights_per_channel, 100) + ", zero_point: int8" + channels +
                             "]" + value_list(c.channels, 9) + ", scale: fp16" + channels + "]" +
                             value_list(c.channels, 5) + ", axis: 0) k = conv(x: h, weight: w, strides: " + c.strides +
                             ", dilations: " + c.strides + ", pad_type: \"valid\", groups: 1) y: fp32[1, " +
                             channels.substr(1) + c.out_sizes + " = cast(x: k) return y }";
    const auto run = [&](int32_t target, const std::string& dequantize_kernel) {
      model_settings settings;
      // The preference of 1 keeps the dequantization as an operation of the graph. Otherwise the
      // weights could be restored during compilation, and there would be nothing to compare.
      settings.target = target, settings.runs_on_other_target = true, settings.optimization_preference = 1;
      text_model model(text, settings);
      // An assertion would return void, which a lambda with a result can't do. The comma operator
      // records the failure and then returns an empty tensor.
      if (!model.ready()) return ADD_FAILURE() << model.error, fp32_tensor{};
      // The space after the name matters: without it, AFFINE_DEQUANTIZE would also be found at the
      // start of AFFINE_DEQUANTIZE_CONV_REPACK.
      EXPECT_NE(model.kernels().find(dequantize_kernel + " "), std::string::npos) << model.kernels();
      return model.run({{"x", x}})["y"];
    };
    const fp32_tensor expected = run(10, "AFFINE_DEQUANTIZE");
    // Two failed runs would both return empty tensors and compare as equal.
    EXPECT_FALSE(expected.values.empty());
    EXPECT_EQ(run(1006, "AFFINE_DEQUANTIZE_CONV_REPACK"), expected) << sizes;
  }
}

}  // namespace
}  // namespace velt::test
