#include "ops/sparse_weights/classic/sparse_convolution_filter.h"

#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/element_access.h"
#include "foundation/layout.h"
#include "ops/activation/classic/activation_tensor.h"
#include "ops/activation/classic/softmax_groups.h"
#include "ops/convolution/classic/convolution_filter.h"
#include "ops/convolution/layer.h"
#include "ops/data_movement/arrange.h"
#include "ops/sparse_weights/convolution_sparsify.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>

namespace velt {
namespace {

const sparse_convolution_filter& as_sparse_convolution(const filter_record& record) {
  return static_cast<const sparse_convolution_filter&>(record);
}

// --- Creation ------------------------------------------------------------------------------------------------

// Checks a layer, and sets the defaults of its parameters. Logs an error and returns false if the layer is invalid.
bool check_and_complete_layer(conv_layer_parameters& layer) {
  if (layer.groups > 1)
    return report_failure<false>("VELT Sparse Convolution Create: groups for Sparse Convolution is not supported");
  if (layer.x_stride > 1 || layer.y_stride > 1)
    return report_failure<false>("VELT Sparse Convolution Create: stride > 1 for Sparse Convolution is not supported");
  // The following checks only support dense weights, so they get a descriptor of dense weights of the same size.
  const VELTNDArrayDescriptor encoded_weights = layer.w_desc;
  layer.w_desc.layout = VELTDataLayoutConvolutionWeightsOIHW;
  std::fill_n(layer.w_desc.stride, 4, 0);
  const bool is_valid = fill_defaults_and_check_layer(layer, convolution_kind::plain);
  layer.w_desc = encoded_weights;
  if (!is_valid || !check_fused_activation(layer.activation, layer.o_desc)) return false;
  // Layers don't support a PReLU with a slope for each channel. It becomes a leaky ReLU, with one slope for all.
  layer.activation = with_single_slope(layer.activation);
  // Like most convolutions with dense weights, a layer with a softmax ignores the bias.
  if (is_softmax(layer.activation.function)) layer.bias.data = nullptr;
  if (is_floating(layer.o_desc.data_type)) return true;
  return report_failure<false>("VELT Sparse Convolution Create: only floating-point outputs are supported");
}

bool reads_bias_in_place(const filter_parameters* parameters) {
  return parameters && parameters->flags & VELTFlagsUseClientPtr && !std::getenv("SOLVANE_DB267B4233C11");
}

// Allocates a layer object for a convolution with sparse weights. A single buffer contains the object, the decoded
// weights and a copy of the bias, in this order. `output_ends` has the index after the last weight of each output
// channel. With `VELTFlagsUseClientPtr`, the caller guarantees that the original bias stays valid, so it isn't copied.
sparse_convolution_filter* allocate_filter(const conv_layer_parameters& layer, const filter_parameters* parameters,
                                           const decoded_convolution& decoded) {
  const std::span weights(decoded.weights.entries);
  const std::span output_ends(decoded.weights.output_ends);
  const bool copies_bias = layer.bias.data && !reads_bias_in_place(parameters);
  const size_t bias_bytes = copies_bias ? strided_vector_size(layer.bias, layer.o_desc.size[2]) : 0;
  if (!is_addressable_size(bias_bytes))
    return report_failure<nullptr>("VELT Sparse Convolution create: could not allocate ");
  // So the lists need no padding before them.
  static_assert(alignof(sparse_convolution_filter) == alignof(size_t) && sizeof(sparse_weight) % alignof(size_t) == 0);
  constexpr size_t alignment = 128;
  const size_t total_bytes =
      sizeof(sparse_convolution_filter) + output_ends.size_bytes() + weights.size_bytes() + bias_bytes;
  void* const memory = filter_alloc_aligned(parameters, alignment, total_bytes);
  if (!memory) return report_failure_with_errno<nullptr>("VELT Sparse Convolution create: could not allocate ");

  auto* const filter = new (memory) sparse_convolution_filter{};
  auto* const output_ends_copy = reinterpret_cast<size_t*>(filter + 1);
  auto* const weights_copy = reinterpret_cast<sparse_weight*>(std::ranges::copy(output_ends, output_ends_copy).out);
  void* const bias_copy = std::ranges::copy(weights, weights_copy).out;
  filter->type = filter_type::sparse_convolution;
  filter->layer = layer;
  if (parameters) filter->parameters = *parameters;
  filter->encoding = decoded.encoding;
  filter->weights = {.weights = weights_copy,
                     .channel_ends = output_ends_copy,
                     .has_fp16_sums = decoded.encoding && decoded.encoding->has_fp16_sums};
  if (bias_bytes > 0) filter->layer.bias.data = std::memcpy(bias_copy, layer.bias.data, bias_bytes);
  return filter;
}

// --- Calls ---------------------------------------------------------------------------------------------------

view make_batch_view(const VELTNDArrayDescriptor& descriptor, const void* data, const filter_call& call,
                     size_t stride) {
  view images;
  ndarray_to_last_major(descriptor, images);
  images.data = const_cast<void*>(data);
  return add_batch_dimension(images, call.batch_size, stride);
}

// Returns a view of a packed tensor with the sizes of `tensor`, but with another type. The data pointer must be
// replaced.
view make_contiguous_view(view tensor, VELTDataType type) {
  tensor.data_type = type;
  ptrdiff_t stride = 1;
  for (size_t k = 0; k < tensor.rank; ++k) {
    tensor.stride[k] = stride;
    stride *= static_cast<ptrdiff_t>(tensor.size[k]);
  }
  return tensor;
}

// Provides images in a given data type. They are only copied if they have another type.
class converted_images {
 public:
  converted_images(const view& images, VELTDataType type) : images_(images) {
    has_copy_ = images.data_type != type;
    if (!has_copy_) return;
    copy_ = make_contiguous_view(images, type);
    buffer_.resize(element_count(images) * element_bytes(type));
    copy_.data = buffer_.data();
  }
  // Convert the original images to the copy, and the copy to the original images.
  void convert_input() const {
    if (has_copy_) copy_converted(copy_, images_);
  }
  void convert_output() const {
    if (has_copy_) copy_converted(images_, copy_);
  }
  image_planes planes() const {
    const view& images = has_copy_ ? copy_ : images_;
    return {.data = images.data,
            .type = images.data_type,
            .image_stride = images.stride[3],
            .channel_stride = images.stride[2],
            .row_stride = images.stride[1],
            .column_stride = images.stride[0]};
  }

 private:
  static void copy_converted(const view& out, const view& in) {
    constexpr size_t all_threads = 0;
    run_copy(*plan_copy(out, in), all_threads, out.data, out.data_type, in.data, in.data_type);
  }
  const view images_;
  bool has_copy_;
  view copy_;
  std::vector<std::byte> buffer_;
};

// Returns the bias of each output channel as fp32, rounded to the type in which the layer computes. Returns an empty
// vector if the layer has no bias.
std::vector<float> read_bias(const sparse_convolution_filter& filter) {
  const VELTNDArrayDescriptor& bias = filter.layer.bias;
  if (!bias.data) return {};
  std::vector<float> values(filter.layer.o_desc.size[2]);
  for (size_t i = 0; i < values.size(); ++i) {
    const float value = ndarray_get_float(bias, i * bias.stride[0]);
    values[i] = filter.encoding->is_fp16 ? to_float(to_half(value)) : value;
  }
  return values;
}

// Computes a convolution with sparse weights for a batch of images. The images are converted to the type in which the
// layer computes, and the results back to the type of the output. A softmax is computed afterwards, since it needs all
// results. Returns 0, or another status after an error.
int compute_convolution(const sparse_convolution_filter& filter, const filter_call& call) {
  const conv_layer_parameters& layer = filter.layer;
  const size_t threads = layer_thread_count(filter.parameters);
  view input = make_batch_view(layer.i_desc, call.in, call, call.in_stride);
  const view output = make_batch_view(layer.o_desc, call.out, call, call.out_stride);
  contiguous_fp32 dequantized;                                    // the values of integer images, converted to fp32
  if (!is_floating(input.data_type)) {
    dequantized = images_as_fp32(layer.i_desc, call.in, call.in_stride, call.batch_size, threads);
    input = make_contiguous_view(input, VELTDataTypeFloat32);
    input.data = const_cast<float*>(dequantized.data);
  }
  // If the encoding of the weights requires fp16, inputs and outputs are converted. Otherwise, they keep their types,
  // fp32, fp16 or bf16, and `convolve` converts the elements itself. Integer inputs have become fp32 above.
  constexpr VELTDataType fp16 = VELTDataTypeFloat16;
  const bool is_fp16 = filter.encoding->is_fp16;
  const converted_images input_images(input, is_fp16 ? fp16 : input.data_type),
      output_images(output, is_fp16 ? fp16 : output.data_type);
  input_images.convert_input();
  const std::vector<float> bias = read_bias(filter);
  const bool has_softmax = is_softmax(layer.activation.function);
  const int status = convolve({.images = call.batch_size,
                               .input_channels = layer.i_desc.size[2],
                               .output_channels = layer.o_desc.size[2],
                               .y_axis = make_y_axis(layer),
                               .x_axis = make_x_axis(layer),
                               .input = input_images.planes(),
                               .output = output_images.planes(),
                               .sparse = &filter.weights,
                               .bias = layer.bias.data ? bias.data() : nullptr,
                               .activation = has_softmax ? VELTActivation{} : layer.activation,
                               .threads = threads});
  if (status != 0) return status;
  output_images.convert_output();
  if (!has_softmax) return 0;
  constexpr uint32_t row_and_column_axes = 0b11;
  return apply_softmax(layer.activation, row_and_column_axes, {output, output}, filter.parameters, threads);
}

int apply_sparse_convolution(const filter_record& record, const filter_call& call) {
  const sparse_convolution_filter& filter = as_sparse_convolution(record);
  if (!call.in) return report_failure("invalid argument");
  if (!filter.encoding) return -1;
  if (compute_convolution(filter, call) == 0) return 0;
  return report_failure_with_errno("VELT Convolution Apply: failed to allocate memory");
}

}  // namespace

const filter_functions sparse_convolution_family = {
    .apply = apply_sparse_convolution,
    .destroy = free_filter<sparse_convolution_filter>,
    .log_call =
        [](const filter_record& record, const filter_call&, const char* call_description) {
          dump_ordinary_convolution(record.type, as_sparse_convolution(record).layer, call_description,
                                    as_sparse_convolution(record).parameters);
        },
    .append_summary = [](const filter_record& record,
                         text<200>& summary) { summarize_convolution(as_sparse_convolution(record).layer, summary); }};

sparse_convolution_filter* sparse_convolution_filter_create(const conv_layer_parameters& user_layer,
                                                            const filter_parameters* parameters) {
  conv_layer_parameters layer = user_layer;
  if (!check_and_complete_layer(layer)) return nullptr;
  try {
    const decoded_convolution decoded =
        decode_convolution(encoded_convolution_span(layer.w_desc.data), sparse_convolution_traits_of(layer));
    return allocate_filter(layer, parameters, decoded);
  } catch (const std::bad_alloc&) {
    return report_failure_with_errno<nullptr>("VELT Sparse Convolution create: could not allocate ");
  }
}

}  // namespace velt
