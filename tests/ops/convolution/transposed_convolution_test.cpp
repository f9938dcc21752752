/*
 * Creates transposed convolution filters, applies them to batches of two images, and compares the
 * outputs with plain loops or with another filter's results. The first test uses typed_tensor,
 * whose small values make sums exact, so its reference can scatter elements in any order. The
 * second uses random values from Layer, where rounding matters, so its reference has to add in the
 * same order as the kernel. The others check that a filter can outlive the contents of the
 * caller's weights, and that an unsupported flag yields no filter but a message.
 */
#include "kernels/conversion/conversion.h"
#include "tests/ops/convolution/layer.h"
#include "tests/support/messages.h"

#include <gmock/gmock.h>

namespace velt::test {
namespace {

// The first test pairs types by their position here: weights are 4 entries ahead of the input and
// biases 2 ahead, modulo 9. A change of length needs a change of that modulus.
constexpr VELTDataType types[] = {VELTDataTypeFloat32, VELTDataTypeFloat16, VELTDataTypeBFloat16,
                                  VELTDataTypeInt8,    VELTDataTypeInt16,   VELTDataTypeInt32,
                                  VELTDataTypeUInt8,   VELTDataTypeUInt16,  VELTDataTypeUInt32};

// Small integers, and the same values converted to another type.
struct typed_tensor {
  std::vector<float> values;
  // Four bytes per element are enough for each of the types. Narrower ones fill only the front of
  // the buffer.
  std::vector<uint32_t> elements;

  // Also completes the descriptor d, which then points into elements. So this object has to live
  // as long as the descriptor is used.
  typed_tensor(size_t n, unsigned seed, VELTNDArrayDescriptor& d, VELTDataType type) : values(n), elements(n) {
    std::mt19937 random(seed);
    for (float& x : values) x = static_cast<float>(random() % 4);
    convert_elements(n, VELTDataTypeFloat32, values.data(), type, elements.data());
    d.data = elements.data(), d.data_type = type;
    if (!(type & 0x60000)) return;                           // integer types are quantized
    d.data_scale = 0.5f, d.data_bias = 1;
    // values must hold what the stored integers stand for: 0, 1, 2 and 3 become 1, 1.5, 2 and 2.5.
    // The reference sums are made from these.
    for (float& x : values) x = x * 0.5f + 1;
  }
};

// Each input element is multiplied by the whole kernel, and added to the outputs below it. Sums are exact, so their
// order doesn't matter.
TEST(TransposedConvolution, SpreadsElementsOfEveryType) {
  // output_padding: outputs without any input element
  struct shape { size_t window, step, dilation, pad, output_padding, in, out; };
  constexpr size_t side = 4, images = 2;
  for (const shape& s :
       {shape{3, 1, 1, 1, 0, 2, 3}, {3, 2, 1, 0, 1, 3, 9}, {2, 2, 2, 1, 5, 2, 3}, {1, 3, 1, 0, 2, 9, 2}})
    for (size_t i = 0; i < std::size(types); ++i)
      for (const VELTDataType out_type :
           {VELTDataTypeFloat32, VELTDataTypeFloat16, VELTDataTypeBFloat16, VELTDataTypeInt32}) {
        // The first shape gives 3 * 1 + 2 * 1 + 1 - 2 = 4 and the second 3 * 2 + 2 + 1 + 1 = 10
        // outputs per side.
        const size_t size = (side - 1) * s.step + (s.window - 1) * s.dilation + 1 - 2 * s.pad + s.output_padding,
                     taps = s.window * s.window, output_count = images * s.out * size * size;
        conv_layer_parameters p{};
        p.i_desc = make_descriptor(VELTDataLayoutImageCHW, {side, side, s.in});
        p.o_desc = make_descriptor(VELTDataLayoutImageCHW, {size, size, s.out});
        const bool is_flipped = i % 2;                       // the weight layout has flipped kernels
        p.w_desc =
            make_descriptor(is_flipped ? VELTDataLayoutConvolutionWeightsOIHrWr : VELTDataLayoutConvolutionWeightsOIHW,
                            {s.window, s.window, s.in, s.out});
        p.bias = make_descriptor(VELTDataLayoutVector, {s.out});
        p.o_desc.data_type = out_type;
        p.x_stride = p.y_stride = s.step, p.x_dilation = p.y_dilation = s.dilation, p.x_padding = p.y_padding = s.pad;
        // Over the nine rounds, each type serves once as input, once as weights and once as bias.
        // In the first round these are fp32, int16 and bf16.
        const typed_tensor x(images * side * side * s.in, 1, p.i_desc, types[i]),
            w(taps * s.in * s.out, 2, p.w_desc, types[(i + 4) % 9]), b(s.out, 3, p.bias, types[(i + 2) % 9]);

        std::vector<float> sums(output_count);
        // Each sum starts with the bias of its channel. Dividing by size twice drops column and
        // row, and the remainder drops the image.
        for (size_t k = 0; k < output_count; ++k) sums[k] = b.values[k / size / size % s.out];
        // k counts taps fastest, then output channels, then input elements, so a single loop
        // visits each product once.
        for (size_t k = 0; k < x.values.size() * s.out * taps; ++k) {
          const size_t in_index = k / taps / s.out, o = k / taps % s.out, image = in_index / side / side / s.in,
                       c = in_index / side / side % s.in, ky = k % taps / s.window, kx = k % s.window,
                       oy = in_index / side % side * s.step + ky * s.dilation - s.pad,
                       ox = in_index % side * s.step + kx * s.dilation - s.pad;
          // Positions are unsigned, so one that falls into the padding before the image wraps to a
          // huge number. This comparison thus rejects both ends. For flipped kernels, tap 0 of a 3
          // by 3 window reads weight 8.
          if (oy < size && ox < size)
            sums[((image * s.out + o) * size + oy) * size + ox] +=
                x.values[in_index] * w.values[(o * s.in + c) * taps + (is_flipped ? taps - 1 - k % taps : k % taps)];
        }
        // Both buffers start with zeros. Outputs of two bytes leave the rest untouched, so whole
        // vectors can be compared.
        std::vector<uint32_t> expected(output_count), y(output_count);
        convert_values(output_count, VELTDataTypeFloat32, sums.data(), {}, out_type, expected.data(), {});
        const Filter filter(VELTFilterCreateLayerTransposedConvolution(&p, nullptr));
        ASSERT_TRUE(filter);
        ASSERT_EQ(VELTFilterApplyBatch(filter.get(), images, x.elements.data(), side * side * s.in, y.data(),
                                       size * size * s.out),
                  0);
        ASSERT_EQ(y, expected) << "step " << s.step << ", type " << i << " to " << std::hex << out_type;
      }
}

// Rows with large strides: sums begin with the bias, and add channel by channel, element by element.
TEST(TransposedConvolution, AddsWideKernelsInOrder) {
  // Seven elements reach (7 - 1) * 8 + 19 = 67 positions. The 61 outputs are positions 4 to 64 of
  // them, so 4 are cut off in front and 2 behind.
  constexpr size_t in = 7, inputs = 3, outputs = 5, window = 19, step = 8, out = 61, pad = 4;
  for (const VELTDataLayout layout : {VELTDataLayoutConvolutionWeightsOIHW, VELTDataLayoutConvolutionWeightsOIHrWr}) {
    Layer layer({in, 1, inputs}, {window, 1, inputs, outputs}, {out, 1, outputs},
                VELTFilterCreateLayerTransposedConvolution, [&](conv_layer_parameters& p) {
                  p.x_stride = step, p.x_padding = pad, p.w_desc.layout = layout;
                  p.activation.function = VELTActivationFunctionReLU;
                });
    ASSERT_TRUE(layer.filter);
    const std::vector<float> y = layer.apply();
    for (size_t i = 0; i < y.size(); ++i) {
      const size_t position = i % out + pad, o = i / out % outputs;
      float sum = layer.b[o];
      // The nesting of these loops is the order of the additions, and the comparison below is
      // exact, so swapping them could change the last bits. At position 20, element 1 contributes
      // tap 12 and element 2 tap 4. For element 3 the difference wraps, which excludes it.
      for (size_t c = 0; c < inputs; ++c)
        for (size_t j = 0; j < in; ++j)
          if (const size_t k = position - j * step; k < window)
            sum += layer.x[(i / out / outputs * inputs + c) * in + j] *
                   layer.w[(o * inputs + c) * window +
                           (layout == VELTDataLayoutConvolutionWeightsOIHW ? k : window - 1 - k)];
      ASSERT_EQ(y[i], std::max(sum, 0.0f)) << i;
    }
  }
}

// Layers that copy their weights don't need the caller's any more, whatever their layout.
TEST(TransposedConvolution, KeepsWeightsOfAnyOrder) {
  for (const VELTDataLayout layout : std::initializer_list<VELTDataLayout>{
           VELTDataLayoutConvolutionWeightsOIHW, VELTDataLayoutConvolutionWeightsOIHrWr,
           VELTDataLayoutConvolutionWeightsIOHrWr, VELTDataLayoutConvolutionWeightsIOHW})
    for (const size_t outputs : {3, 40}) {
      // Relies on the enumeration, where both layouts with the inputs outermost come last. For
      // these the two channel counts of the kernel trade places.
      const bool is_input_major = layout >= VELTDataLayoutConvolutionWeightsIOHrWr;
      Layer layer({4, 4, 2}, {3, 3, is_input_major ? outputs : 2, is_input_major ? 2 : outputs}, {9, 9, outputs},
                  VELTFilterCreateLayerTransposedConvolution, [&](conv_layer_parameters& p) {
                    p.x_stride = p.y_stride = 2, p.w_desc.layout = layout;
                    // The smaller layer also covers a filter without bias.
                    if (outputs == 3) p.bias = {};
                  });
      ASSERT_TRUE(layer.filter);
      const std::vector<float> expected = layer.apply();
      // The first filter used the client's pointers. This one gets no parameters, hence not that
      // flag, and has to keep its own weights.
      layer.filter.reset(VELTFilterCreateLayerTransposedConvolution(&layer.p, nullptr));
      ASSERT_TRUE(layer.filter);
      // A filter that still read the caller's arrays would now compute with zeros, and its results
      // would differ.
      std::ranges::fill(layer.w, 0.0f), std::ranges::fill(layer.b, 0.0f);
      EXPECT_EQ(layer.apply(), expected) << std::hex << layout;
    }
}

TEST(TransposedConvolution, RefusesLayersThatShareLittleMemory) {
  Layer layer({3, 3, 2}, {3, 3, 2, 2}, {5, 5, 2}, VELTFilterCreateLayerTransposedConvolution,
              [](conv_layer_parameters&) {});
  filter_parameters parameters{};
  parameters.flags = 1u << 18;
  // Starts after the layer above is built, so messages from its creation aren't captured.
  LogCapture log;
  EXPECT_FALSE(VELTFilterCreateLayerTransposedConvolution(&layer.p, &parameters));
  EXPECT_THAT(log.take(), testing::HasSubstr("low-mem isn't supported"));
}

}  // namespace
}  // namespace velt::test
