#include "ops/sparse_weights/convolution_sparsify.h"

#include "foundation/checked.h"
#include "foundation/config.h"
#include "foundation/element.h"
#include "foundation/element_access.h"
#include "foundation/filter.h"
#include "foundation/layout.h"
#include "foundation/message.h"
#include "kernels/conversion/conversion.h"
#include "ops/convolution/layer.h"

#include <algorithm>
#include <new>

namespace velt {
namespace {

constexpr const char* no_memory_message = "VELT Convolution Sparse: failed to allocate memory to sparsify COO";
constexpr const char* too_dense_message = "VELT Convolution Sparsify: weights aren't sparse, most values are non zero";

std::optional<size_t> count_weights(const VELTNDArrayDescriptor& weights) {
  std::optional<size_t> weight_count = 1;
  for (size_t k = 0; k < 4; ++k) weight_count = checked_mul(weight_count, weights.size[k]);
  return weight_count;
}

// Whether the weights have one of the types that can be encoded.
bool is_fp32_or_fp16(const VELTNDArrayDescriptor& weights) {
  return weights.data_type == VELTDataTypeFloat32 || weights.data_type == VELTDataTypeFloat16;
}

// Reads the rows of dense weights as fp32.
class row_reader {
 public:
  explicit row_reader(const VELTNDArrayDescriptor& weights)
      : weights_(weights), to_fp32_(weights.data_type, VELTDataTypeFloat32), row_(weights.size[0]) {}

  // Returns a row. It is valid until the next call.
  std::span<const float> read_row(size_t output_channel, size_t input_channel, size_t y) {
    const size_t* const stride = weights_.stride;
    const std::byte* const data =
        element_ptr(weights_, output_channel * stride[3] + input_channel * stride[2] + y * stride[1]);
    if (stride[0] == 1) to_fp32_.convert(row_.size(), data, row_.data());
    else to_fp32_.convert_transposed({.width = 1, .height = row_.size()}, {data, stride[0]},
                                     {row_.data(), row_.size()});
    return row_;
  }

 private:
  const VELTNDArrayDescriptor& weights_;
  const element_conversion to_fp32_;
  std::vector<float> row_;
};

// Appends all nonzero weights to the list, in the order of output channels, input channels, rows and columns. Some
// encoders need this order, because they store the distance from one weight of an output channel to the next. Returns
// false if more than half of the weights are nonzero.
bool append_nonzero_weights(const VELTNDArrayDescriptor& weights, weight_lists& nonzero_weights) {
  const VELTNDArrayDescriptor dense = ndarray_with_strides(weights);
  const size_t height = dense.size[1], input_channels = dense.size[2], output_channels = dense.size[3];
  const size_t max_nonzero_count = *count_weights(dense) / 2;
  row_reader rows(dense);
  for (size_t output_channel = 0; output_channel < output_channels; ++output_channel) {
    for (uint32_t input_channel = 0; input_channel < input_channels; ++input_channel)
      for (uint32_t y = 0; y < height; ++y) {
        const std::span<const float> row = rows.read_row(output_channel, input_channel, y);
        for (uint32_t x = 0; x < row.size(); ++x)
          if (is_nonzero(row[x])) nonzero_weights.entries.push_back({input_channel, y, x, row[x]});
      }
    if (nonzero_weights.entries.size() > max_nonzero_count) return false;
    nonzero_weights.output_ends.push_back(nonzero_weights.entries.size());
  }
  return true;
}

void describe_encoded_weights(const VELTNDArrayDescriptor& weights, VELTNDArrayDescriptor& out) {
  out.layout = VELTDataLayoutConvolutionWeightsSparse;
  out.data_type = weights.data_type;
  std::copy_n(weights.size, 4, out.size);
}

// Encodes the nonzero weights of `dense`, which has the sizes of layer.w_desc. Also stores their number in
// request.out->stride[1], so that callers can decide whether a dense convolution would be faster. Returns 0, or -1 if
// this isn't possible. Logs an error if too many weights are nonzero, except in a trial, whose caller can use the dense
// weights instead.
int encode_nonzero_weights(const conv_layer_parameters& layer, const VELTNDArrayDescriptor& dense,
                           const convolution_encode_request& request) {
  weight_lists nonzero_weights;
  if (!append_nonzero_weights(dense, nonzero_weights)) return request.is_trial ? -1 : report_failure(too_dense_message);
  request.out->stride[1] = nonzero_weights.entries.size();
  sparse_convolution_traits traits = sparse_convolution_traits_of(layer);
  // The size of the weights in bytes if they are contiguous.
  traits.dense_bytes = *count_weights(layer.w_desc) * element_bytes(layer.w_desc.data_type);
  if (layer.o_desc.size[2] != traits.output_channels) return -1;

  const bool fp16_sums = request.parameters && accumulates_in_16_bits(*request.parameters);
  // The first byte of the options tells whether the size of the images may change.
  constexpr uint8_t dynamic_size_flag = 1;
  const auto* const flags = static_cast<const uint8_t*>(request.options);
  const bool has_dynamic_size = flags && (*flags & dynamic_size_flag) != 0;
  return encode_convolution(traits, nonzero_weights, fp16_sums, has_dynamic_size, request) ? 0 : -1;
}

bool is_readable_list(const VELTNDArrayDescriptor* list) { return list && list->data && can_read_elements(*list); }

// Writes the values to packed dense weights. `indices` has four indices for each value: output channel, input channel,
// row and column. Returns false if an index is outside the weights.
bool write_dense_weights(const VELTNDArrayDescriptor& indices, const VELTNDArrayDescriptor& values,
                         const VELTNDArrayDescriptor& dense) {
  // If the indices are contiguous, callers may also set their stride to 1 instead of 4.
  const size_t index_stride = std::max<size_t>(indices.stride[0], 4),
               value_stride = std::max<size_t>(values.stride[0], 1);
  for (size_t k = 0; k < values.size[0]; ++k) {
    size_t offset = 0;
    for (size_t i = 0; i < 4; ++i) {
      const size_t size = dense.size[3 - i];         // the column is dimension 0
      const auto index = static_cast<uint64_t>(ndarray_get_int(indices, k * index_stride + i));
      if (index >= size) return false;
      offset = offset * size + index;
    }
    ndarray_set_float(dense, offset, ndarray_get_float(values, k * value_stride));
  }
  return true;
}

}  // namespace

// Returns the properties of a convolution that determine how its sparse weights are encoded. In the descriptor of the
// weights, the sizes are the width and the height of the kernel, the input channels and the output channels. The padded
// size is that of the input image with its pads.
sparse_convolution_traits sparse_convolution_traits_of(const conv_layer_parameters& layer) {
  const auto [left, right, top, bottom] = pads_of(layer);
  return {.weight_type = layer.w_desc.data_type,
          .input_type = layer.i_desc.data_type,
          .output_type = layer.o_desc.data_type,
          .bias_type = layer.bias.data ? layer.bias.data_type : 0,
          .input_channels = layer.w_desc.size[2],
          .output_channels = layer.w_desc.size[3],
          .rows = make_y_axis(layer),
          .columns = make_x_axis(layer),
          .padded_height = layer.i_desc.size[1] + top + bottom,
          .padded_width = layer.i_desc.size[0] + left + right};
}

int convolution_sparsify(const conv_layer_parameters* layer, const convolution_encode_request& request) {
  if (!request.out) return report_failure("VELT Convolution Sparsify: out descriptor can't be NULL");
  if (!layer || !layer->w_desc.data) return report_failure("VELT Convolution Sparsify: layer has no weights");
  describe_encoded_weights(layer->w_desc, *request.out);
  if (!is_fp32_or_fp16(layer->w_desc) || !count_weights(layer->w_desc)) return -1;
  try {
    return encode_nonzero_weights(*layer, layer->w_desc, request);
  } catch (const std::bad_alloc&) {
    return report_failure(no_memory_message);
  }
}

// Encodes sparse weights of a convolution that are given by their coordinates: `indices` has the output channel, input
// channel, row and column of each value. Writes the values to a dense tensor first, and encodes its nonzero weights.
// Returns 0 on success. Returns -1 if the weights can't be encoded, also if more than half of them are nonzero.
int convolution_sparsify_sparse_coo(const conv_layer_parameters* layer, const VELTNDArrayDescriptor* indices,
                                    const VELTNDArrayDescriptor* values, const convolution_encode_request& request) {
  if (!request.out) return report_failure("VELT Convolution Sparsify: out descriptor can't be NULL");
  if (!layer || !is_readable_list(indices) || !is_readable_list(values))
    return report_failure("VELT Convolution Sparsify: layer has no weights");
  describe_encoded_weights(layer->w_desc, *request.out);
  const auto weight_count = count_weights(layer->w_desc);
  if (values->size[0] == 0) return report_failure("VELT Convolution Sparse: Number of nonzeros is 0");
  if (!weight_count || !is_fp32_or_fp16(layer->w_desc)) return -1;
  if (values->size[0] > *weight_count / 2) return report_failure(too_dense_message);
  if (indices->stride[0] == 1 && get_global_config().verbose)  // each value has four indices, so the stride should be 4
    report_failure("VELT Fully Convolution Sparse COO: probably wrong stride size %zu", indices->stride[0]);
  try {
    std::vector<float> dense_values(*weight_count);          // enough memory for weights of type fp32 or fp16
    VELTNDArrayDescriptor dense = layer->w_desc;
    dense.layout = VELTDataLayoutConvolutionWeightsOIHW;
    std::fill_n(dense.stride, 4, 0);
    dense.data = dense_values.data();
    dense.data_scale = 1;
    dense.data_bias = 0;
    if (!write_dense_weights(*indices, *values, dense)) return -1;
    return encode_nonzero_weights(*layer, dense, request);
  } catch (const std::bad_alloc&) {
    return report_failure(no_memory_message);
  }
}

}  // namespace velt
