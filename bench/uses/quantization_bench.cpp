// Quantization of caches and images, and layers with quantized weights.
#include "bench/uses/uses.h"

#include <algorithm>
#include <cmath>

namespace velt::bench {
namespace {

// Quantizes a table of 1024 x 128 to 4 bits, in groups of 32 elements that are `stride` apart.
reference_loop group_quantization_loop(size_t stride) {
  return [stride](float* y, inputs x) {
    // The output holds two codes of 4 bits per byte, so 1024 x 128 elements take 65536 bytes of y.
    // The smallest value and the factor of a group are not stored.
    auto* const quantized = reinterpret_cast<uint8_t*>(y);
    for (size_t g = 0; g < 1024 * 4; ++g) {
      // Groups that interleave come in blocks of `stride`. With a stride of 128, g = 130 gives 1 *
      // 32 * 128 + 2 = 4098, which is row 32, column 2, and the group goes down to row 63. With a
      // stride of 1 this is just g * 32.
      const size_t first = g / stride * 32 * stride + g % stride;
      const float* const group = x[0] + first;
      float min = group[0], max = group[0];
      for (size_t k = 1; k < 32; ++k) min = std::min(min, group[k * stride]), max = std::max(max, group[k * stride]);
      // Maps the smallest element to 0 and the largest to 15. In a group from -1 to 2 the factor
      // is 5, so 0.5 becomes 7.5, and adding 0.5 before the cast cuts off the fraction rounds it
      // to 8.
      const float inverse = 15 / (max - min);
      for (size_t k = 0; k < 32; ++k) {
        const size_t index = first + k * stride;
        const auto value = static_cast<uint8_t>((x[0][index] - min) * inverse + 0.5f);
        // An even index writes the whole byte, with its code in the low half, and an odd one adds
        // the high half. So the even neighbour must come first. That holds for both strides in
        // use: within a group for 1, and for 128 because the group of column 2 is done before that
        // of column 3.
        quantized[index / 2] = static_cast<uint8_t>(index % 2 ? quantized[index / 2] | value << 4 : value);
      }
    }
  };
}

// A product of one row with a matrix of 2048 x 2048 weights, in a graph that doesn't dequantize the weights when it is
// compiled.
use_case compressed_layer(const char* name, const std::string& weights) {
  // `weights` must be an expression that yields a matrix of 2048 x 2048, since it becomes the
  // first statement of the graph and the layer the second. The empty argument means that there is
  // no loop to compare with.
  return graph_case(name, "x: fp32[1, 2048]", "w = " + weights + "\n  y = linear(x: x, weight: w)", {}, true);
}
use_case palettized_layer(const char* name, const char* bits, const char* palette_size) {
  // Both numbers are spliced into the text, and `palette_size` has to be 2 to the power of `bits`,
  // such as 64 for 6. Each index is 1, which exists even in a palette of 2.
  return compressed_layer(name, std::string("constexpr_lut_to_dense(indices: uint") + bits +
                                    "[2048, 2048]{1}, lut: fp32[1, 1, " + palette_size + ", 1]{0.5})");
}

use_case dequantized_layer(const char* name, const std::string& type) {
  // `type` changes only the type of the scales, one for each row. The stored bytes stay the same,
  // and each weight is 4 * 0.5 = 2.
  return compressed_layer(name, "dequantize(input: int8[2048, 2048]{4}, scale: " + type + "[2048]{0.5}, axis: 0)");
}

// A classic layer with 1024 inputs and 4096 neurons, for one row.
use_case fully_connected_case(const char* name, VELTDataType weight_type) {
  return layer_case(name, [=]() -> layer_calls {
    constexpr size_t n = 1024, m = 4096;
    float *const x = random_floats(n), *const y = random_floats(m);
    const auto make = [=](size_t threads) -> task {
      fully_connected_layer_parameters p{};
      p.i_desc = tensor(VELTDataLayoutVector, {n}), p.o_desc = tensor(VELTDataLayoutVector, {m});
      // The buffer has 4 bytes for each weight, enough for fp32. Narrower types use only its
      // start: int4 needs 2 MiB of the 16 MiB. The weights are allocated anew for each call of
      // `make`, unlike x and y.
      p.w_desc = tensor(VELTDataLayoutRowMajorMatrix, {n, m}, random_floats(n * m), weight_type);
      // The table is set for each weight type, so the same code serves the palettes. Its 256
      // entries are more than the 16 or 4 that they can address.
      p.w_desc.table_data = random_floats(256), p.w_desc.table_data_type = VELTDataTypeFloat32;
      const auto filter = make_filter(VELTFilterCreateLayerFullyConnected, p, threads);
      return [=] { VELTFilterApplyBatch(filter.get(), 1, x, n, y, m); };
    };
    // Counts the weights as fp32 whatever their type is, 16 MiB, so both sides of a comparison in
    // `quantized_layer` have the same size.
    return {make, {}, n * m * sizeof(float)};
  });
}
use_case quantized_layer(const char* name, VELTDataType weight_type) {
  return relative_to(fully_connected_case(name, weight_type), "fp32", fully_connected_case("", VELTDataTypeFloat32));
}

// Expects min <= max. Callers clamp before they cast to a byte, because converting a float that is
// out of the range of the integer type is undefined.
float clamp_value(float x, float min, float max) { return x < min ? min : x > max ? max : x; }

// Quantizes rows of n elements to bytes, with a scale for each column.
template <size_t n> use_case quantize_rows(const char* name) {
  return layer_case(name, [=]() -> layer_calls {
    // n must divide this count, as 4 and 64 do. Otherwise the last row of the baseline would run
    // past the buffers, and the descriptors would leave out the remainder.
    constexpr size_t element_count = 1 << 20;
    float *const x = random_floats(element_count), *const scale = random_floats(n);
    // Borrows a buffer of floats for the bytes: a quarter as many floats gives one byte per
    // element.
    auto* const quantized = reinterpret_cast<int8_t*>(random_floats(element_count / 4));
    const auto make = [=](size_t threads) -> task {
      quantization_layer_parameters p{};
      p.axis_mask = 1, p.function = VELTQuantize;
      p.i_desc = tensor(VELTDataLayout2DLastMajor, {n, element_count / n}, x);
      p.o_desc = tensor(VELTDataLayout2DLastMajor, {n, element_count / n}, quantized, VELTDataTypeInt8);
      p.scale = tensor(VELTDataLayoutVector, {n}, scale);
      // There is no filter here, and the call takes the addresses of its parameters. The task
      // therefore holds copies of them, as `p` is gone when `make` returns.
      return [p, parameters = filter_parameters{0, threads, nullptr, nullptr}] {
        VELTDirectApplyQuantizer(&p, &parameters, 1, 0, 0);
      };
    };
    const auto run_baseline = [=] {
      const float *const in = x, *const scales = scale;   // local copies, since stores of bytes could alias the
                                                          // captured pointers
      int8_t* const out = quantized;
      // Rounds before it clamps, and `rint` takes halves to the even neighbour by default: 2.5
      // becomes 2. A product of 150 ends as 127.
      for (size_t i = 0; i < element_count; i += n)
        for (size_t k = 0; k < n; ++k)
          out[i + k] = static_cast<int8_t>(clamp_value(std::rint(in[i + k] * scales[k]), -128, 127));
    };
    // Each element is 4 bytes read and 1 byte written.
    return {make, run_baseline, element_count * 5};
  });
}

// An attention layer with 4 heads of 64 elements over 16 words, for a batch of 32. `weight_layout` is the layout of the
// input weights.
use_case attention_case(const char* name, VELTDataLayout weight_layout) {
  return layer_case(name, [=]() -> layer_calls {
    constexpr size_t count = 16, width = 256, batch = 32, item = count * width;
    float *const x = random_floats(batch * item), *const y = random_floats(batch * item);
    const auto make = [=](size_t threads) -> task {
      const VELTNDArrayDescriptor words = tensor(VELTDataLayout2DFirstMajor, {count, width});
      // 64 elements times 4 heads equal `width`, so width * width floats fill this array of three
      // dimensions exactly. The sizes are the same for both layouts, and only the order in memory
      // differs.
      const VELTNDArrayDescriptor weights = tensor(weight_layout, {width, 64, 4}, random_floats(width * width));
      multihead_attention_layer_parameters p{};
      // Query, key and value share one descriptor, and so the same weights in memory. The call
      // below also passes x for all three, which makes this self-attention.
      p.query = p.key = p.value = {words, weights, {}};
      p.output = {words, tensor(VELTDataLayout2DFirstMajor, {width, width}, random_floats(width * width)), {}};
      const auto filter = make_filter(VELTFilterCreateLayerMultiheadAttention, p, threads);
      return [=] {
        VELTApplyMultiheadAttention(filter.get(), batch, x, item, x, item, nullptr, 0, x, item, y, item, nullptr,
                                    nullptr, nullptr, nullptr, nullptr);
      };
    };
    // Counts x and y but not the weights: 2 * 32 * 4096 * 4 bytes are 1 MiB.
    return {make, {}, 2 * batch * item * sizeof(float)};
  });
}

}  // namespace

// The argument of `group_quantization_loop` follows from the axis: neighbours along axis 1 are 1
// apart, and along axis 0 a row of 128. The layers given to `relative_to` as second case have an
// empty name and are described by the label before them.
static const use_case_list quantizations{
    graph_case("keys to 4 bits in groups of 32, 1024 x 128", "x: fp32[1024, 128]",
               "y, scale, zero = veltx.kbit_quantize(x: x, bits: 4, group_size: 32, axis: 1)",
               group_quantization_loop(1)),
    graph_case("keys to 4 bits in groups of 32 rows, 1024 x 128", "x: fp32[1024, 128]",
               "y, scale, zero = veltx.kbit_quantize(x: x, bits: 4, group_size: 32, axis: 0)",
               group_quantization_loop(128)),
    graph_case("one row through a layer of 2048 x 2048 in 4 bits, with zero points", "x: fp32[1, 2048]",
               "w = veltx.kbit_dequantize(x: uint8[2048, 1024]{119}, scale: fp32[2048, 64]{0.5}, "
               "zero_point: fp32[2048, 64]{0.5}, bits: 4, group_size: 32, output_shape: [2048, 2048])\n"
               "  y = linear(x: x, weight: w)",
               [codes = std::vector<uint8_t>(2048 * 1024, 119)](float* y, inputs x) {
                 // Byte (i * 2048 + k) / 2 has the code of an even k in its low half and of an odd
                 // k in its high half. The shift binds tighter than the mask, so 119 gives 7 in
                 // both places, and each weight is 7 * 0.5 + 0.5 = 4.
                 for (size_t i = 0; i < 2048; ++i) {
                   y[i] = 0;
                   for (size_t k = 0; k < 2048; ++k)
                     y[i] += x[0][k] * (static_cast<float>(codes[(i * 2048 + k) / 2] >> k % 2 * 4 & 15) * 0.5f + 0.5f);
                 }
               }),
    graph_case("bytes from an image, a scale for each colour, 640 x 640 x 3", "x: fp32[640, 640, 3]",
               "y: uint8[640, 640, 3] = quantize(input: x, scale: [0.5, 0.25, 0.125], axis: 2)",
               [](float* y, inputs x) {
                 // The reciprocals of the scales in the graph. They are powers of two, so
                 // multiplying is as exact as dividing. Change both together.
                 constexpr float inverse[] = {2, 4, 8};
                 const float* const in = x[0];
                 auto* const quantized = reinterpret_cast<uint8_t*>(y);
                 for (size_t i = 0; i < 640 * 640; ++i)
                   for (size_t c = 0; c < 3; ++c)
                     quantized[i * 3 + c] =
                         static_cast<uint8_t>(clamp_value(std::rint(in[i * 3 + c] * inverse[c]), 0, 255));
               }),
    graph_case("an image from bytes, a scale for each colour, 640 x 640 x 3", "x: uint8[640, 640, 3]",
               "y: fp32[640, 640, 3] = dequantize(input: x, scale: [0.5, 0.25, 0.125], axis: 2)",
               elementwise_loop<640 * 640, 3>([](inputs x, size_t i, size_t c) {
                 // The input arrives as a pointer to floats but holds bytes, hence the cast before
                 // indexing. A byte of 200 in the second colour becomes 50.
                 return static_cast<float>(reinterpret_cast<const uint8_t*>(x[0])[i * 3 + c]) *
                        (const float[]){0.5f, 0.25f, 0.125f}[c];
               })),
    quantize_rows<4>("bytes from rows of 4, a scale for each place"),
    quantize_rows<64>("bytes from rows of 64, a scale for each place"),
    relative_to(palettized_layer("2048 x 2048 weights in 1 bit", "1", "2"), "4 bits", palettized_layer("", "4", "16")),
    relative_to(palettized_layer("2048 x 2048 weights in 2 bits", "2", "4"), "4 bits", palettized_layer("", "4", "16")),
    relative_to(palettized_layer("2048 x 2048 weights in 3 bits", "3", "8"), "4 bits", palettized_layer("", "4", "16")),
    relative_to(palettized_layer("2048 x 2048 weights in 6 bits", "6", "64"), "4 bits",
                palettized_layer("", "4", "16")),
    relative_to(palettized_layer("2048 x 2048 weights in 8 bits", "8", "256"), "4 bits",
                palettized_layer("", "4", "16")),
    relative_to(dequantized_layer("2048 x 2048 weights in int8, restored to bf16", "bf16"), "fp32",
                dequantized_layer("", "fp32")),
    relative_to(
        compressed_layer("2048 x 2048 weights in bytes, a scale for each row",
                         "constexpr_affine_dequantize() with (axis: int32{0}, quantized_data: int8[2048, 2048]{4}, "
                         "scale: fp32[2048]{0.5}, zero_point: int8[2048]{1})"),
        "4 bits", palettized_layer("", "4", "16")),
    quantized_layer("1024 x 4096 weights in int8", VELTDataTypeInt8),
    quantized_layer("1024 x 4096 weights in int4", VELTDataTypeInt4),
    quantized_layer("1024 x 4096 weights in a palette of 16", VELTDataTypeIndexed4),
    quantized_layer("1024 x 4096 weights in a palette of 4", VELTDataTypeIndexed2),
    relative_to(attention_case("attention layer, weights by head last", VELTDataLayout3DFirstMajor), "the other order",
                attention_case("", VELTDataLayout3DLastMajor)),
};

}  // namespace velt::bench
