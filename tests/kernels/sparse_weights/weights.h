// Matrices with few nonzero weights, and their encodings.
#pragma once

#include "foundation/element.h"
#include "kernels/sparse_weights/encodings/encodings.h"

#include <cstdlib>
#include <cstring>
#include <functional>
#include <random>
#include <vector>

namespace velt::test {

// A dense weight matrix with the dimensions (inputs, outputs), as callers describe it. fp32 or fp16.
struct sparse_matrix {
  size_t inputs, outputs;
  VELTDataType type;
  bool column_major = false;
  std::vector<std::byte> bytes;

  // The vector starts as zeros, so weights that are never set are zero. The extra byte isn't part
  // of the matrix; encode_as subtracts it for byte_size.
  sparse_matrix(size_t k, size_t n, VELTDataType data_type, bool is_column_major = false)
      : inputs(k), outputs(n), type(data_type), column_major(is_column_major),
        bytes(k * n * element_bytes(data_type) + 1) {}

  // Counts elements, not bytes. With 10 inputs and 4 outputs, output 2 and input 1 give 2 * 10 + 1
  // = 21 by rows, but 1 * 4 + 2 = 6 by columns.
  size_t index(size_t output, size_t input) const {
    return column_major ? input * outputs + output : output * inputs + input;
  }
  void set(size_t output, size_t input, float value) {
    if (type == VELTDataTypeFloat32) return void(std::memcpy(&bytes[index(output, input) * 4], &value, 4));
    const half fp16_value = to_half(value);
    std::memcpy(&bytes[index(output, input) * 2], &fp16_value, 2);
  }
  float get(size_t output, size_t input) const {
    float value;
    half fp16_value;
    // Both copies are made for either type, and the last line picks one. For fp16 this copy stays
    // at offset 0, because index * 4 can lie past the end: 16 * 8 weights take 257 bytes, but 127
    // * 4 is 508.
    std::memcpy(&value, &bytes[index(output, input) * (type == VELTDataTypeFloat32 ? 4 : 0)], 4);
    std::memcpy(&fp16_value, &bytes[index(output, input) * 2], 2);
    return type == VELTDataTypeFloat32 ? value : to_float(fp16_value);
  }
  VELTNDArrayDescriptor describe() {
    VELTNDArrayDescriptor d{};
    d.layout = column_major ? VELTDataLayoutColumnMajorMatrix : VELTDataLayoutRowMajorMatrix;
    // size[0] is the dimension whose elements are adjacent in memory, so the sizes change places
    // with the layout. The descriptor points into bytes and must not outlive this matrix.
    d.size[0] = column_major ? outputs : inputs;
    d.size[1] = column_major ? inputs : outputs;
    d.data = bytes.data();
    d.data_type = type;
    return d;
  }
};

inline filter_parameters fp16_sum_parameters() {
  filter_parameters parameters{};
  parameters.flags = 3u << 20;
  return parameters;
}

// An encoded weight matrix; empty if encoding failed.
struct encoded_matrix {
  std::vector<std::byte> bytes;
  uint32_t id = 0;

  encoded_matrix() = default;
  // Takes over the result of an encoder: copies it and frees out.data, which must not be used
  // afterwards. stride[0] holds the number of encoded bytes here, and the first four bytes are the
  // id.
  explicit encoded_matrix(const VELTNDArrayDescriptor& out) {
    const auto* const begin = static_cast<const std::byte*>(out.data);
    bytes.assign(begin, begin + out.stride[0]);
    std::memcpy(&id, begin, sizeof id);
    std::free(out.data);
  }
  encoded_matrix(sparse_matrix& weights, const sparsity_options* options = nullptr, size_t batch = 1) {
    const filter_parameters parameters = fp16_sum_parameters();
    VELTNDArrayDescriptor out{}, in = weights.describe();
    constexpr size_t workspace_size = 1 << 30;       // no memory is needed: only the size is checked
    if (sparsify_weights(&in, &out, {options, batch, this, workspace_size, &parameters}) == 0)
      *this = encoded_matrix(out);
  }
  template <class T> T read(size_t offset) const {
    T value;
    // memcpy permits offsets that aren't aligned for T. The offset counts bytes, and offset +
    // sizeof value must not exceed bytes.size().
    std::memcpy(&value, &bytes[offset], sizeof value);
    return value;
  }
};

// Encodes weights with a specified encoding, which sparsify_weights might not choose.
inline encoded_matrix encode_as(const sparse_encoding& encoding, sparse_matrix& weights, size_t batch = 1,
                                const sparsity_options* options = nullptr) {
  VELTNDArrayDescriptor out{}, in = weights.describe();
  dense_weights w{.matrix = {},
                  .input_count = weights.inputs,
                  .output_count = weights.outputs,
                  .byte_size = weights.bytes.size() - 1};
  w.matrix.rank = 2;
  w.matrix.size[0] = weights.inputs;
  w.matrix.size[1] = weights.outputs;
  // Unlike in describe, size[0] is the inputs for both layouts, and the strides, in elements, make
  // the difference: for 10 inputs and 4 outputs (1, 10) by rows and (4, 1) by columns.
  w.matrix.stride[0] = static_cast<ptrdiff_t>(weights.column_major ? weights.outputs : 1);
  w.matrix.stride[1] = static_cast<ptrdiff_t>(weights.column_major ? 1 : weights.inputs);
  w.matrix.data = in.data;
  w.matrix.data_type = in.data_type;
  return encoding.encode(w, {{.options = options, .batch_size = batch}, out}) ? encoded_matrix(out) : encoded_matrix();
}

// Points to the encoding objects themselves, not to copies, because make_weights recognizes some
// of them by address.
inline std::vector<const sparse_encoding*> all_encodings() {
  return {&fp32_windows, &fp16_windows, &structured_14_16, &structured_13_16, &structured_6_8, &structured_5_8,
          &blocks_4x4, &vxa3_14_16, &vxa3_12_16, &vxa2_14_16, &vxa2_12_16, &vxa2_streams, &vxa_fp16_slices,
          &vxa_fp32_slices, &vxa_fp32_slices_and_singles};
}

// Returns weights that the encoding supports. Most groups of inputs have two nonzero weights.
inline sparse_matrix make_weights(const sparse_encoding& encoding) {
  // These encodings align a section to 16384 bytes, but must be smaller than the dense weights.
  const bool is_aligned_to_16k = encoding.accumulation == accumulation_mode::bias_first ||
                                 encoding.accumulation == accumulation_mode::fp16_with_fp16_bias ||
                                 (encoding.accumulation == accumulation_mode::fp32 && encoding.vxa_generation != 0);
  const bool supports_any_size =
      &encoding == &fp32_windows || &encoding == &fp16_windows || &encoding == &structured_14_16;
  // 64 * 96 fp16 weights take 12288 bytes, less than one step of 16384. With 512 inputs they take
  // 98304.
  sparse_matrix weights(is_aligned_to_16k ? 512 : 64, supports_any_size ? 100 : 96,
                        encoding.accumulation == accumulation_mode::fp32 ? VELTDataTypeFloat32 : VELTDataTypeFloat16);
  // A step of 4 puts two weights into 8 inputs, a step of 8 puts two into 16.
  const size_t step = &encoding == &structured_6_8 || &encoding == &structured_5_8 ? 4 : 8;
  // Outputs start at different inputs, and the condition leaves gaps: with step 8, output 1 has
  // weights for inputs 1, 17 and 25, but not for 9, since 9 / 8 is 1. The values from 0.5 to 6.5
  // are nonzero and exact in fp16.
  for (size_t o = 0; o < weights.outputs; ++o)
    for (size_t i = o % step; i < weights.inputs; i += step)
      if (o % 16 != i / 8) weights.set(o, i, static_cast<float>(i % 7) + 0.5f);
  return weights;
}

// Returns a view of contiguous rows, with the dimensions (length, rows).
template <class T> view matrix_of(std::vector<T>& data, size_t length) {
  // The view points into the caller's vector, which must not be resized meanwhile, and length must
  // not be 0. 800 elements with length 40 give 20 rows and the strides (1, 40).
  view v;
  v.rank = 2;
  v.size[0] = length;
  v.size[1] = data.size() / length;
  v.stride[0] = 1;
  v.stride[1] = static_cast<ptrdiff_t>(length);
  v.data = data.data();
  v.data_type = data_type_of<T>;
  return v;
}

}  // namespace velt::test
