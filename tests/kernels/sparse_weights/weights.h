// Matrices with few weights, their blocks, and the layer computed from them.
#pragma once

#include "foundation/element.h"
#include "kernels/sparse_weights/encodings/encodings.h"

#include <cstdlib>
#include <cstring>
#include <functional>
#include <random>
#include <vector>

namespace velt::test {

// Weights (input, output) as callers describe them, fp32 or fp16.
struct sparse_matrix {
  size_t inputs, outputs;
  VELTDataType type;
  bool column_major = false;
  std::vector<std::byte> bytes;

  sparse_matrix(size_t k, size_t n, VELTDataType data_type, bool turned = false)
      : inputs(k), outputs(n), type(data_type), column_major(turned), bytes(k * n * element_bytes(data_type) + 1) {}

  size_t at(size_t output, size_t input) const {
    return column_major ? input * outputs + output : output * inputs + input;
  }
  void set(size_t output, size_t input, float value) {
    if (type == VELTDataTypeFloat32) return void(std::memcpy(&bytes[at(output, input) * 4], &value, 4));
    const half narrow = to_half(value);
    std::memcpy(&bytes[at(output, input) * 2], &narrow, 2);
  }
  float get(size_t output, size_t input) const {
    float value;
    half narrow;
    std::memcpy(&value, &bytes[at(output, input) * (type == VELTDataTypeFloat32 ? 4 : 0)], 4);
    std::memcpy(&narrow, &bytes[at(output, input) * 2], 2);
    return type == VELTDataTypeFloat32 ? value : to_float(narrow);
  }
  VELTNDArrayDescriptor describe() {
    VELTNDArrayDescriptor d{};
    d.layout = column_major ? VELTDataLayoutColumnMajorMatrix : VELTDataLayoutRowMajorMatrix;
    d.size[0] = column_major ? outputs : inputs;
    d.size[1] = column_major ? inputs : outputs;
    d.data = bytes.data();
    d.data_type = type;
    return d;
  }
};

inline filter_parameters narrow_sums() {
  filter_parameters parameters{};
  parameters.flags = 3u << 20;
  return parameters;
}

// Empty when the weights are refused.
struct sparse_block {
  std::vector<std::byte> bytes;
  uint32_t id = 0;

  sparse_block() = default;
  explicit sparse_block(const VELTNDArrayDescriptor& out) {
    const auto* const begin = static_cast<const std::byte*>(out.data);
    bytes.assign(begin, begin + out.stride[0]);
    std::memcpy(&id, begin, sizeof id);
    std::free(out.data);
  }
  sparse_block(sparse_matrix& weights, const sparsity_options* options = nullptr, size_t batch = 1) {
    const filter_parameters parameters = narrow_sums();
    VELTNDArrayDescriptor out{}, in = weights.describe();
    constexpr size_t enough = 1 << 30;               // only the size of a workspace counts
    if (sparsify_weights(&in, &out, {options, batch, this, enough, &parameters}) == 0) *this = sparse_block(out);
  }
  template <class T> T read(size_t offset) const {
    T value;
    std::memcpy(&value, &bytes[offset], sizeof value);
    return value;
  }
};

// Calls an encoder that the library itself may pass over.
inline sparse_block encode_as(const sparse_encoding& encoding, sparse_matrix& weights, size_t batch = 1,
                              const sparsity_options* options = nullptr) {
  VELTNDArrayDescriptor out{}, in = weights.describe();
  dense_weights w{.w = {}, .inputs = weights.inputs, .outputs = weights.outputs, .bytes = weights.bytes.size() - 1};
  w.w.rank = 2;
  w.w.size[0] = weights.inputs;
  w.w.size[1] = weights.outputs;
  w.w.stride[0] = static_cast<ptrdiff_t>(weights.column_major ? weights.outputs : 1);
  w.w.stride[1] = static_cast<ptrdiff_t>(weights.column_major ? 1 : weights.inputs);
  w.w.data = in.data;
  w.w.data_type = in.data_type;
  return encoding.encode(w, {{.options = options, .batch_size = batch}, out}) ? sparse_block(out) : sparse_block();
}

inline std::vector<const sparse_encoding*> every_encoding() {
  return {&float_windows, &half_windows, &structured_14_16, &structured_13_16, &structured_6_8, &structured_5_8,
          &blocks_4x4, &unit3_14_16, &unit3_12_16, &unit2_14_16, &unit2_12_16, &unit2_streams, &unit_half_slices,
          &unit_float_slices, &unit_float_slices_and_singles};
}

// Weights that suit an encoding: two in most groups.
inline sparse_matrix weights_for(const sparse_encoding& encoding) {
  // Some begin a section at a multiple of 16384 bytes, and must be smaller than dense weights.
  const bool is_large = encoding.order == sum_order::from_bias || encoding.order == sum_order::halves_with_bias ||
                        (encoding.order == sum_order::single_floats && encoding.vxa_generation != 0);
  const bool takes_any = &encoding == &float_windows || &encoding == &half_windows || &encoding == &structured_14_16;
  sparse_matrix weights(is_large ? 512 : 64, takes_any ? 100 : 96,
                        encoding.order == sum_order::single_floats ? VELTDataTypeFloat32 : VELTDataTypeFloat16);
  const size_t step = &encoding == &structured_6_8 || &encoding == &structured_5_8 ? 4 : 8;
  for (size_t o = 0; o < weights.outputs; ++o)
    for (size_t i = o % step; i < weights.inputs; i += step)
      if (o % 16 != i / 8) weights.set(o, i, static_cast<float>(i % 7) + 0.5f);
  return weights;
}

// (inputs, rows) or (outputs, rows), packed.
template <class T> view rows_of(std::vector<T>& data, size_t length) {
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
