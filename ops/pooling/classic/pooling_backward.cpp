// Executes the backward pass of pooling layers: validates the gradients, and computes those of the activation, the
// input and the bias.
#include "foundation/element_access.h"
#include "foundation/layout.h"
#include "kernels/activation/activation.h"
#include "ops/activation/classic/activation_tensor.h"
#include "ops/pooling/classic/plane_gradient.h"
#include "ops/pooling/classic/plane_workers.h"

#include <numeric>
#include <optional>
#include <vector>

namespace velt {
namespace {

// --- The activation --------------------------------------------------------------------------------------------------

// Computes the gradient before the activation for a row of the output. All arguments are contiguous rows.
void backpropagate_row(const VELTActivation& activation, const float* out, const float* out_delta, float* in_delta,
                       size_t width) {
  activation_backward_operands operands;
  operands.out = out;
  operands.out_delta = out_delta;
  operands.in_delta = in_delta;
  apply_activation_backward(activation, operands, width);
}

// Replaces `delta`, the gradient of the layer's output, by the gradient before the activation, which is stored in
// `buffer`. Returns 0, or logs an error and returns -1.
int backpropagate_activation(const pooling_filter& filter, const filter_call& call, std::optional<call_scratch>& buffer,
                             image_batch& delta) {
  const VELTNDArrayDescriptor& shape = filter.layer.o_desc;
  const size_t width = shape.size[0], channels = shape.size[2];
  const size_t plane_size = width * shape.size[1], item_size = plane_size * channels;
  buffer.emplace(filter.parameters, checked_mul(call.batch_size, item_size), sizeof(float));
  if (!buffer->data) return report_failure("VELT Pooling Backward: failed to allocate memory");
  const call_scratch plane_buffer(filter.parameters, 2 * plane_size, sizeof(float));
  if (!plane_buffer.data) return report_failure("VELT Pooling Backward: failed to apply activation backward");

  float* const out_plane = static_cast<float*>(plane_buffer.data);
  float* const out_delta_plane = out_plane + plane_size;
  float* in_delta_plane = static_cast<float*>(buffer->data);
  const image_batch out{.shape = shape, .type = shape.data_type, .data = call.out, .item_stride = call.out_stride};
  // The outputs were rounded to their type. So the bounds of a clamp must be rounded, too, to be recognized.
  const VELTActivation activation = with_rounded_bounds(filter.layer.activation, shape);
  for (size_t batch_item = 0; batch_item < call.batch_size; ++batch_item)
    for (size_t channel = 0; channel < channels; ++channel, in_delta_plane += plane_size) {
      out.read_planes(batch_item, channel, out_plane);
      delta.read_planes(batch_item, channel, out_delta_plane);
      // row by row, because a softmax is applied to rows
      for (size_t row = 0; row < plane_size; row += width)
        backpropagate_row(activation, out_plane + row, out_delta_plane + row, in_delta_plane + row, width);
    }

  delta = {.shape = shape, .type = VELTDataTypeFloat32, .data = buffer->data, .item_stride = item_size};
  delta.shape.stride[0] = 1;
  delta.shape.stride[1] = width;
  delta.shape.stride[2] = plane_size;
  return 0;
}

// --- The bias --------------------------------------------------------------------------------------------------------

// Returns `sum` plus the `plane_size` elements of a contiguous plane. The order of the partial sums (eight vectors of
// four lanes) must not change, because the last bits of the result depend on it.
float add_plane_elements(float sum, const float* elements, size_t plane_size) {
  constexpr size_t lane_count = 4, vector_count = 8, block_size = vector_count * lane_count;
  float sums[vector_count][lane_count] = {};
  size_t i = 0;
  for (; plane_size - i >= block_size; i += block_size)
    for (size_t k = 0; k < vector_count; ++k)
      for (size_t lane = 0; lane < lane_count; ++lane) sums[k][lane] += elements[i + k * lane_count + lane];

  // Adds the sums with even and with odd numbers, and then the remaining pairs of vectors.
  float even_sums[lane_count], odd_sums[lane_count];
  for (size_t lane = 0; lane < lane_count; ++lane) {
    even_sums[lane] = ((sums[2][lane] + sums[0][lane]) + sums[4][lane]) + sums[6][lane];
    odd_sums[lane] = ((sums[3][lane] + sums[1][lane]) + sums[5][lane]) + sums[7][lane];
  }
  for (; plane_size - i >= 2 * lane_count; i += 2 * lane_count)
    for (size_t lane = 0; lane < lane_count; ++lane) {
      even_sums[lane] += elements[i + lane];
      odd_sums[lane] += elements[i + lane_count + lane];
    }

  sum += ((even_sums[0] + odd_sums[0]) + (even_sums[2] + odd_sums[2])) +
         ((even_sums[1] + odd_sums[1]) + (even_sums[3] + odd_sums[3]));
  for (; i < plane_size; ++i) sum += elements[i];
  return sum;
}

// Computes the gradient of the bias: for each channel, the sum of the gradients of all outputs. Stores the number of
// channels in the descriptor. Gradients with strided rows are added one by one, and others with several partial sums.
// These orders must not change, because the last bits of the result depend on them.
void store_bias_delta(const image_batch& delta, size_t batch_size, VELTNDArrayDescriptor& bias) {
  const size_t width = delta.shape.size[0], channels = delta.shape.size[2];
  const bool is_packed = delta.shape.stride[0] == 1 && delta.shape.stride[1] == width;
  std::vector<float> plane(width * delta.shape.size[1]);
  for (size_t channel = 0; channel < channels; ++channel) {
    float sum = 0;
    for (size_t batch_item = 0; batch_item < batch_size; ++batch_item) {
      delta.read_planes(batch_item, channel, plane.data());
      sum = is_packed ? add_plane_elements(sum, plane.data(), plane.size())
                      : std::accumulate(plane.begin(), plane.end(), sum);
    }
    const size_t offset = channel * std::max<size_t>(1, bias.stride[0]);
    if (is_accumulated_gradient(&bias)) sum = ndarray_get_float(bias, offset) + sum;
    ndarray_set_float(bias, offset, sum);
  }
  bias.size[0] = channels;
  std::fill_n(bias.size + 1, 3, 0);
}

// --- Checks ----------------------------------------------------------------------------------------------------------

bool is_supported_delta_type(VELTDataType type) { return type == VELTDataTypeFloat32 || type == VELTDataTypeBFloat16; }

// Returns 0 if the descriptors of the gradients are valid. Otherwise logs an error and returns -1.
int check_deltas(const VELTNDArrayDescriptor* out_delta, const VELTNDArrayDescriptor* in_delta,
                 const VELTNDArrayDescriptor* bias_delta) {
  if (!out_delta) return report_failure("VELT Pooling Backward: cannot run backward without output delta");
  if (!is_supported_delta_type(out_delta->data_type))
    return report_failure("VELT Pooling Backward: only float32 bfloat16 output delta are supported");
  if (in_delta && !is_supported_delta_type(in_delta->data_type))
    return report_failure("VELT Pooling Backward: only float32 bfloat16 input delta are supported");
  if (bias_delta && !is_supported_delta_type(bias_delta->data_type))
    return report_failure("VELT Pooling Backward: only float32 bfloat16 bias delta are supported");
  if (in_delta && in_delta->data_type != out_delta->data_type)
    return report_failure("VELT Pooling Backward: input and output delta have different types");
  if (!out_delta->data || (in_delta && !in_delta->data) || (bias_delta && !bias_delta->data))
    return report_failure("VELT Pooling Backward: a delta has no data");
  return 0;
}

// Returns the images of a gradient, with the sizes of the layer's tensor. Returns nullopt and logs an error if the
// caller's descriptor doesn't match this tensor. There are three valid cases:
// - The descriptor has no sizes: the images have the strides of the layer's tensor.
// - It has the sizes of the layer's tensor: the images have the strides of the descriptor. Dimensions after the third
//   are ignored.
// - Both are contiguous and have the same number of elements: the images have the strides of the layer's tensor.
std::optional<image_batch> find_delta_images(const VELTNDArrayDescriptor& caller_delta, size_t item_stride,
                                             const VELTNDArrayDescriptor& layer_tensor) {
  constexpr size_t image_rank = 3;
  image_batch images{.shape = layer_tensor, .type = caller_delta.data_type, .data = caller_delta.data,
                     .item_stride = item_stride};
  if (caller_delta.size[0] == 0) return images;
  view caller_view;
  if (validate_ndarray_descriptor(caller_delta) == 0 && ndarray_to_last_major(caller_delta, caller_view) == 0) {
    const bool has_layer_sizes = caller_view.rank >= image_rank &&
                                 std::equal(caller_view.size, caller_view.size + image_rank, layer_tensor.size);
    if (has_layer_sizes) {
      std::copy_n(caller_view.stride, image_rank, images.shape.stride);
      return images;
    }
    const size_t packed_count = element_count_if_packed(ndarray_with_strides(caller_delta));
    if (packed_count != 0 && packed_count == element_count_if_packed(layer_tensor)) return images;
  }
  report_failure("VELT Pooling Backward: a delta descriptor does not match the layer");
  return std::nullopt;
}

// Checks that the gradient of the activation can be computed from the layer's output.
int check_activation(const pooling_filter& filter, const void* output_data) {
  if (filter.layer.activation.function == VELTActivationFunctionIdentity) return 0;
  if (!output_data) return report_failure("VELT Pooling Backward: invalid argument");
  constexpr bool needs_alpha_delta = false;
  if (activation_backward_needs_input(filter.layer.activation, needs_alpha_delta))
    return report_failure(
        "VELT Pooling Backward: Fusion of compute with activation is unsupported for given activation function");
  return 0;
}

// Checks that the indices and the input exist if the gradient of the input depends on them.
int check_gradient_operands(const pooling_function& function, const pool_indices& indices, const void* input_data) {
  if (function.gradient_rule == pool_gradient_rule::none)
    return report_failure("VELT Pooling Backward: unsupported pooling function");
  // Indices are optional for maxima, which can also be found in the input.
  const bool uses_indices =
      function.index_use == pool_index_use::reads || (function.index_use == pool_index_use::writes && indices.data);
  if (uses_indices) {
    if (!indices.has_known_type()) return report_failure("VELT Pooling: case not implemented");
    if (!indices.data) return report_failure("VELT Pooling UnMax: indices array is NULL");
    return 0;
  }
  const bool reads_input = function.gradient_rule != pool_gradient_rule::split_equally;
  if (reads_input && !input_data) return report_failure("VELT Pooling Backward: the input is needed");
  return 0;
}

// --- The gradients ---------------------------------------------------------------------------------------------------

// Whether sums of bf16 gradients are rounded after each addition. Otherwise, they are accumulated in fp32 and rounded
// once. Layers with preallocated memory round each time, unless both flags of `narrow_accumulation_flags` are set.
bool rounds_each_sum(const filter_parameters& parameters, VELTDataType delta_type) {
  const bool has_preallocated_memory = parameters.flags & VELTFlagsPreallocatedMemory;
  return delta_type == VELTDataTypeBFloat16 && has_preallocated_memory && !accumulates_in_16_bits(parameters);
}

// Computes the gradient of the input, unless `gradient.in_delta` has no data, and that of the bias, unless `bias_delta`
// is null. Returns 0, or logs an error and returns -1.
int compute_gradients(pool_gradient gradient, const filter_call& call, VELTNDArrayDescriptor* bias_delta) {
  const pooling_filter& filter = gradient.filter;
  std::optional<call_scratch> buffer;
  if (filter.layer.activation.function != VELTActivationFunctionIdentity) {
    const int status = backpropagate_activation(filter, call, buffer, gradient.out_delta);
    if (status != 0) return status;
  }
  if (gradient.in_delta.data) {
    const size_t elements_per_plane = gradient.in_delta.shape.size[0] * gradient.in_delta.shape.size[1];
    const bool accumulates_in_fp32 = gradient.in_delta.type == VELTDataTypeBFloat16 && !gradient.rounds_to_bf16;
    const size_t scratch_bytes = accumulates_in_fp32 ? elements_per_plane * sizeof(float) : 0;
    const size_t min_arena_bytes = scratch_bytes;
    const plane_workers workers(filter.parameters, scratch_bytes, min_arena_bytes);
    if (workers.measures_size_only()) return 0;            // the caller only asks how much memory the call needs
    if (workers.has_allocation_failed())                   // arenas log the reason themselves
      return workers.has_arena() ? -1 : report_failure("VELT Pooling Apply: allocation of work buffer failed");
    workers.process_in_parallel(
        {.plane_count = call.batch_size * filter.channels(), .elements_per_plane = elements_per_plane},
        [&](range planes, range /*all rows*/, float* scratch) { compute_pool_gradient(gradient, planes, scratch); });
  }
  if (bias_delta) store_bias_delta(gradient.out_delta, call.batch_size, *bias_delta);
  return 0;
}

}  // namespace

// Computes the gradient of a pooling layer's input, and that of its bias if `bias_delta` isn't null. Images with a
// single column are processed as rows, because rows are processed faster. Only their descriptors change: the elements
// keep their offsets, which are also the indices of maxima.
int pooling_filter_apply_backward_batch(const pooling_filter& filter, const filter_call& call,
                                        const filter_gradients& gradients, const pool_indices& indices,
                                        VELTNDArrayDescriptor* bias_delta) {
  if (call.batch_size == 0) return 0;
  const VELTNDArrayDescriptor* const in_delta = gradients.in_delta;
  if (const int status = check_deltas(gradients.out_delta, in_delta, bias_delta)) return status;
  if (!in_delta && !bias_delta) return 0;
  const auto out_delta_images =
      find_delta_images(*gradients.out_delta, gradients.out_delta_stride, filter.layer.o_desc);
  if (!out_delta_images) return -1;
  std::optional<image_batch> in_delta_images = image_batch{};      // without data if the gradient isn't requested
  if (in_delta) in_delta_images = find_delta_images(*in_delta, gradients.in_delta_stride, filter.layer.i_desc);
  if (!in_delta_images || !check_batch_strides(filter, call)) return -1;
  if (const int status = check_activation(filter, call.out)) return status;
  if (in_delta)
    if (const int status = check_gradient_operands(*filter.function, indices, call.in)) return status;

  const std::optional<pooling_filter> transposed = transpose_single_column(filter);
  const pooling_filter& effective_filter = transposed ? *transposed : filter;
  const VELTNDArrayDescriptor& in_shape = effective_filter.layer.i_desc;
  pool_gradient gradient{
      .filter = effective_filter, .indices = indices,
      .in = {.shape = in_shape, .type = in_shape.data_type, .data = call.in, .item_stride = call.in_stride},
      .out_delta = *out_delta_images, .in_delta = *in_delta_images, .accumulates = is_accumulated_gradient(in_delta),
      .rounds_to_bf16 = rounds_each_sum(filter.parameters, in_delta_images->type)};
  if (transposed) {
    transpose_column_image(gradient.out_delta.shape);
    transpose_column_image(gradient.in_delta.shape);
  }
  return compute_gradients(gradient, call, bias_delta);
}

}  // namespace velt
