// Caches that are kept in few bits, and weights that stay so.
#include "bench/uses/uses.h"

#include <algorithm>
#include <cmath>

namespace velt::bench {
namespace {

// Codes of 4 bits for groups of 32 numbers that lie `step` apart, in a table of 1024 x 128.
loop codes_of_groups(size_t step) {
  return [step](float* y, inputs x) {
    auto* const codes = reinterpret_cast<uint8_t*>(y);
    for (size_t g = 0; g < 1024 * 4; ++g) {
      const size_t first = g / step * 32 * step + g % step;
      const float* const group = x[0] + first;
      float low = group[0], high = group[0];
      for (size_t k = 1; k < 32; ++k) low = std::min(low, group[k * step]), high = std::max(high, group[k * step]);
      const float inverse = 15 / (high - low);
      for (size_t k = 0; k < 32; ++k) {
        const size_t at = first + k * step;
        const auto code = static_cast<uint8_t>((x[0][at] - low) * inverse + 0.5f);
        codes[at / 2] = static_cast<uint8_t>(at % 2 ? codes[at / 2] | code << 4 : code);
      }
    }
  };
}

// One row through a layer of 2048 x 2048, in a graph that keeps its weights as they are: as places in a palette, or as
// bytes.
use stored(const char* name, const std::string& weights) {
  return graph(name, "x: fp32[1, 2048]", "w = " + weights + "\n  y = linear(x: x, weight: w)", {}, true);
}
use palette(const char* name, const char* bits, const char* colours) {
  return stored(name, std::string("constexpr_lut_to_dense(indices: uint") + bits + "[2048, 2048]{1}, lut: fp32[1, 1, " +
                          colours + ", 1]{0.5})");
}

use dequantized(const char* name, const std::string& type) {
  return stored(name, "dequantize(input: int8[2048, 2048]{4}, scale: " + type + "[2048]{0.5}, axis: 0)");
}

// A classic layer from 1024 numbers to 4096, for one row.
use dense(const char* name, VELTDataType weights) {
  return layer(name, [=]() -> calls {
    constexpr size_t n = 1024, m = 4096;
    float *const x = numbers(n), *const y = numbers(m);
    const auto make = [=](size_t threads) -> work {
      fully_connected_layer_parameters p{};
      p.i_desc = tensor(VELTDataLayoutVector, {n}), p.o_desc = tensor(VELTDataLayoutVector, {m});
      p.w_desc = tensor(VELTDataLayoutRowMajorMatrix, {n, m}, numbers(n * m), weights);
      p.w_desc.table_data = numbers(256), p.w_desc.table_data_type = VELTDataTypeFloat32;
      const auto filter = make_filter(VELTFilterCreateLayerFullyConnected, p, threads);
      return [=] { VELTFilterApplyBatch(filter.get(), 1, x, n, y, m); };
    };
    return {make, {}, n * m * sizeof(float)};
  });
}
use packed(const char* name, VELTDataType weights) {
  return beside(dense(name, weights), "fp32", dense("", VELTDataTypeFloat32));
}

float within(float x, float least, float most) { return x < least ? least : x > most ? most : x; }

// Bytes from rows of n numbers, with a scale for each place in a row.
template <size_t n> use rows_to_bytes(const char* name) {
  return layer(name, [=]() -> calls {
    constexpr size_t all = 1 << 20;
    float *const x = numbers(all), *const scale = numbers(n);
    auto* const codes = reinterpret_cast<int8_t*>(numbers(all / 4));
    const auto make = [=](size_t threads) -> work {
      quantization_layer_parameters p{};
      p.axis_mask = 1, p.function = VELTQuantize;
      p.i_desc = tensor(VELTDataLayout2DLastMajor, {n, all / n}, x);
      p.o_desc = tensor(VELTDataLayout2DLastMajor, {n, all / n}, codes, VELTDataTypeInt8);
      p.scale = tensor(VELTDataLayoutVector, {n}, scale);
      return [p, parameters = filter_parameters{0, threads, nullptr, nullptr}] {
        VELTDirectApplyQuantizer(&p, &parameters, 1, 0, 0);
      };
    };
    const auto plain = [=] {
      const float *const from = x, *const by = scale;     // the compiler can't know that no byte changes these pointers
      int8_t* const to = codes;
      for (size_t i = 0; i < all; i += n)
        for (size_t k = 0; k < n; ++k)
          to[i + k] = static_cast<int8_t>(within(std::rint(from[i + k] * by[k]), -128, 127));
    };
    return {make, plain, all * 5};
  });
}

// Attention of 4 heads with 64 numbers each over 16 words, for a batch of 32. The weights have one of two orders.
use attention(const char* name, VELTDataLayout order) {
  return layer(name, [=]() -> calls {
    constexpr size_t count = 16, width = 256, batch = 32, item = count * width;
    float *const x = numbers(batch * item), *const y = numbers(batch * item);
    const auto make = [=](size_t threads) -> work {
      const VELTNDArrayDescriptor words = tensor(VELTDataLayout2DFirstMajor, {count, width});
      const VELTNDArrayDescriptor weights = tensor(order, {width, 64, 4}, numbers(width * width));
      multihead_attention_layer_parameters p{};
      p.query = p.key = p.value = {words, weights, {}};
      p.output = {words, tensor(VELTDataLayout2DFirstMajor, {width, width}, numbers(width * width)), {}};
      const auto filter = make_filter(VELTFilterCreateLayerMultiheadAttention, p, threads);
      return [=] {
        VELTApplyMultiheadAttention(filter.get(), batch, x, item, x, item, nullptr, 0, x, item, y, item, nullptr,
                                    nullptr, nullptr, nullptr, nullptr);
      };
    };
    return {make, {}, 2 * batch * item * sizeof(float)};
  });
}

}  // namespace

static const uses quantizations{
    graph("keys to 4 bits in groups of 32, 1024 x 128", "x: fp32[1024, 128]",
          "y, scale, zero = veltx.kbit_quantize(x: x, bits: 4, group_size: 32, axis: 1)", codes_of_groups(1)),
    graph("keys to 4 bits in groups of 32 rows, 1024 x 128", "x: fp32[1024, 128]",
          "y, scale, zero = veltx.kbit_quantize(x: x, bits: 4, group_size: 32, axis: 0)", codes_of_groups(128)),
    graph("one row through a layer of 2048 x 2048 in 4 bits, with zero points", "x: fp32[1, 2048]",
          "w = veltx.kbit_dequantize(x: uint8[2048, 1024]{119}, scale: fp32[2048, 64]{0.5}, "
          "zero_point: fp32[2048, 64]{0.5}, bits: 4, group_size: 32, output_shape: [2048, 2048])\n"
          "  y = linear(x: x, weight: w)",
          [codes = std::vector<uint8_t>(2048 * 1024, 119)](float* y, inputs x) {
            for (size_t i = 0; i < 2048; ++i) {
              y[i] = 0;
              for (size_t k = 0; k < 2048; ++k)
                y[i] += x[0][k] * (static_cast<float>(codes[(i * 2048 + k) / 2] >> k % 2 * 4 & 15) * 0.5f + 0.5f);
            }
          }),
    graph("bytes from an image, a scale for each colour, 640 x 640 x 3", "x: fp32[640, 640, 3]",
          "y: uint8[640, 640, 3] = quantize(input: x, scale: [0.5, 0.25, 0.125], axis: 2)",
          [](float* y, inputs x) {
            constexpr float inverse[] = {2, 4, 8};
            const float* const from = x[0];
            auto* const codes = reinterpret_cast<uint8_t*>(y);
            for (size_t i = 0; i < 640 * 640; ++i)
              for (size_t c = 0; c < 3; ++c)
                codes[i * 3 + c] = static_cast<uint8_t>(within(std::rint(from[i * 3 + c] * inverse[c]), 0, 255));
          }),
    graph("an image from bytes, a scale for each colour, 640 x 640 x 3", "x: uint8[640, 640, 3]",
          "y: fp32[640, 640, 3] = dequantize(input: x, scale: [0.5, 0.25, 0.125], axis: 2)",
          rows<640 * 640, 3>(
               [](inputs x, size_t i, size_t c) {
                 return static_cast<float>(reinterpret_cast<const uint8_t*>(x[0])[i * 3 + c]) *
                        (const float[]){0.5f, 0.25f, 0.125f}[c];
               })),
    rows_to_bytes<4>("bytes from rows of 4, a scale for each place"),
    rows_to_bytes<64>("bytes from rows of 64, a scale for each place"),
    beside(palette("2048 x 2048 weights in 1 bit", "1", "2"), "4 bits", palette("", "4", "16")),
    beside(palette("2048 x 2048 weights in 2 bits", "2", "4"), "4 bits", palette("", "4", "16")),
    beside(palette("2048 x 2048 weights in 3 bits", "3", "8"), "4 bits", palette("", "4", "16")),
    beside(palette("2048 x 2048 weights in 6 bits", "6", "64"), "4 bits", palette("", "4", "16")),
    beside(palette("2048 x 2048 weights in 8 bits", "8", "256"), "4 bits", palette("", "4", "16")),
    beside(dequantized("2048 x 2048 weights in int8, restored to bf16", "bf16"), "fp32", dequantized("", "fp32")),
    beside(stored("2048 x 2048 weights in bytes, a scale for each row",
                  "constexpr_affine_dequantize() with (axis: int32{0}, quantized_data: int8[2048, 2048]{4}, "
                  "scale: fp32[2048]{0.5}, zero_point: int8[2048]{1})"),
           "4 bits", palette("", "4", "16")),
    packed("1024 x 4096 weights in int8", VELTDataTypeInt8),
    packed("1024 x 4096 weights in int4", VELTDataTypeInt4),
    packed("1024 x 4096 weights in a palette of 16", VELTDataTypeIndexed4),
    packed("1024 x 4096 weights in a palette of 4", VELTDataTypeIndexed2),
    beside(attention("attention layer, weights by head last", VELTDataLayout3DFirstMajor), "the other order",
           attention("", VELTDataLayout3DLastMajor)),
};

}  // namespace velt::bench
