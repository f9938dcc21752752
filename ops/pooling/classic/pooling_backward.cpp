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

// Replaces `delta`, the gradient of the layer's output, by the gradient before the activation, which is stored in
// `buffer`. Returns 0, or logs an error and returns -1.
int backpropagate_activation(const pooling_filter& filter, const filter_call& call,
                             std::optional<call_scratch>& buffer,
                             image_batch& delta) {
  const VELTNDArrayDescriptor& shape = filter.layer.o_desc;
  const size_t width = shape.size[0], plane_elements = width * shape.size[1],
               item_size = plane_elements * shape.size[2];
  buffer.emplace(filter.parameters, checked_mul(call.batch_size, item_size), sizeof(float));
  if (!buffer->data) return report_failure("VELT Pooling Backward: failed to allocate memory");
  const call_scratch plane_buffer(filter.parameters, 2 * plane_elements, sizeof(float));
  if (!plane_buffer.data) return report_failure("VELT Pooling Backward: failed to apply activation backward");
  float *const out_values = static_cast<float*>(plane_buffer.data), *const out_deltas = out_values + plane_elements;
  auto* in_deltas = static_cast<float*>(buffer->data);
  const image_batch out{shape, shape.data_type, call.out, call.out_stride};
  const VELTActivation activation = with_rounded_bounds(filter.layer.activation, shape);
  for (size_t batch_item = 0; batch_item < call.batch_size; ++batch_item)
    for (size_t channel = 0; channel < shape.size[2]; ++channel, in_deltas += plane_elements) {
      out.read_planes(batch_item, channel, out_values), delta.read_planes(batch_item, channel, out_deltas);
      for (size_t i = 0; i < plane_elements; i += width) {  // row by row, because a softmax is applied to rows
        activation_backward_operands operands;
        operands.out = out_values + i, operands.out_delta = out_deltas + i, operands.in_delta = in_deltas + i;
        apply_activation_backward(activation, operands, width);
      }
    }
  delta = {shape, VELTDataTypeFloat32, buffer->data, item_size};
  delta.shape.stride[0] = 1, delta.shape.stride[1] = width, delta.shape.stride[2] = plane_elements;
  return 0;
}

// --- The bias --------------------------------------------------------------------------------------------------------

// Returns `sum` plus the `plane_size` elements of a contiguous plane. The order of the partial sums (eight vectors of
// four lanes) must not change, because the last bits of the result depend on it.
float add_plane_elements(float sum, const float* elements, size_t plane_size) {
  float sums[8][4] = {}, even_sums[4], odd_sums[4];
  size_t i = 0;
  for (; plane_size - i >= 32; i += 32)
    for (size_t k = 0; k < 8; ++k)
      for (size_t j = 0; j < 4; ++j) sums[k][j] += elements[i + 4 * k + j];
  for (size_t j = 0; j < 4; ++j) {
    even_sums[j] = ((sums[2][j] + sums[0][j]) + sums[4][j]) + sums[6][j];
    odd_sums[j] = ((sums[3][j] + sums[1][j]) + sums[5][j]) + sums[7][j];
  }
  for (; plane_size - i >= 8; i += 8)
    for (size_t j = 0; j < 4; ++j) even_sums[j] += elements[i + j], odd_sums[j] += elements[i + 4 + j];
  sum += ((even_sums[0] + odd_sums[0]) + (even_sums[2] + odd_sums[2])) +
         ((even_sums[1] + odd_sums[1]) + (even_sums[3] + odd_sums[3]));
  for (; i < plane_size; ++i) sum += elements[i];
  return sum;
}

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
    ndarray_set_float(bias, offset, is_accumulated_gradient(&bias) ? ndarray_get_float(bias, offset) + sum : sum);
  }
  bias.size[0] = channels, bias.size[1] = bias.size[2] = bias.size[3] = 0;
}

// --- Checks ----------------------------------------------------------------------------------------------------------

bool is_supported_delta_type(VELTDataType type) { return type == VELTDataTypeFloat32 || type == VELTDataTypeBFloat16; }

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

// Finds the sizes and strides of a gradient, and stores them in `delta_layout`. Returns false and logs an error if the
// descriptor doesn't match the layer's tensor. There are three valid cases:
// - The descriptor has no sizes: `delta_layout` gets those of the layer's tensor.
// - It has the sizes of the layer's tensor: `delta_layout` gets the strides of the descriptor. Dimensions after the
//   third are ignored.
// - Both are contiguous and have the same number of elements: `delta_layout` gets the strides of the layer's tensor.
bool find_delta_layout(const VELTNDArrayDescriptor& caller_delta, const VELTNDArrayDescriptor& layer_tensor,
                       VELTNDArrayDescriptor& delta_layout) {
  delta_layout = layer_tensor;
  view caller_view;
  if (caller_delta.size[0] == 0) return true;
  if (validate_ndarray_descriptor(caller_delta) == 0 && ndarray_to_last_major(caller_delta, caller_view) == 0) {
    if (caller_view.rank >= 3 && std::equal(caller_view.size, caller_view.size + 3, layer_tensor.size)) {
      std::copy_n(caller_view.stride, 3, delta_layout.stride);
      return true;
    }
    const size_t packed_count = element_count_if_packed(ndarray_with_strides(caller_delta));
    if (packed_count != 0 && packed_count == element_count_if_packed(layer_tensor)) return true;
  }
  return report_failure<false>("VELT Pooling Backward: a delta descriptor does not match the layer");
}

int check_activation(const pooling_filter& filter, const void* output_data) {
  if (filter.layer.activation.function == VELTActivationFunctionIdentity) return 0;
  if (!output_data) return report_failure("VELT Pooling Backward: invalid argument");
  if (activation_backward_needs_input(filter.layer.activation, false))
    return report_failure(
        "VELT Pooling Backward: Fusion of compute with activation is unsupported for given activation function");
  return 0;
}

int check_gradient_operands(const pooling_function& function, const pool_indices& indices, const void* input_data) {
  if (function.gradient_rule == pool_gradient_rule::none)
    return report_failure("VELT Pooling Backward: unsupported pooling function");
  const bool uses_indices =
      function.index_use == pool_index_use::reads || (function.index_use == pool_index_use::writes && indices.data);
  if (uses_indices && !indices.has_known_type()) return report_failure("VELT Pooling: case not implemented");
  if (uses_indices && !indices.data) return report_failure("VELT Pooling UnMax: indices array is NULL");
  const bool reads_input = !uses_indices && function.gradient_rule != pool_gradient_rule::split_equally;
  return reads_input && !input_data ? report_failure("VELT Pooling Backward: the input is needed") : 0;
}

}  // namespace

int pooling_filter_apply_backward_batch(const pooling_filter& filter, const filter_call& call,
                                        const filter_gradients& gradients, const pool_indices& indices,
                                        VELTNDArrayDescriptor* bias_delta) {
  if (call.batch_size == 0) return 0;
  const VELTNDArrayDescriptor *const out_delta = gradients.out_delta, *const in_delta = gradients.in_delta;
  if (const int status = check_deltas(out_delta, in_delta, bias_delta)) return status;
  if (!in_delta && !bias_delta) return 0;
  const pooling_layer_parameters& layer = filter.layer;
  image_batch out_delta_images{{}, out_delta->data_type, out_delta->data, gradients.out_delta_stride},
      in_delta_images{};
  if (!find_delta_layout(*out_delta, layer.o_desc, out_delta_images.shape) ||
      (in_delta && !find_delta_layout(*in_delta, layer.i_desc, in_delta_images.shape)) ||
      !check_batch_strides(filter, call))
    return -1;
  if (const int status = check_activation(filter, call.out)) return status;
  if (const int status = in_delta ? check_gradient_operands(*filter.function, indices, call.in) : 0) return status;

  const std::optional<pooling_filter> transposed = transpose_single_column(filter);
  const pooling_filter& effective_filter = transposed ? *transposed : filter;
  if (transposed) transpose_column_image(out_delta_images.shape), transpose_column_image(in_delta_images.shape);
  std::optional<call_scratch> buffer;
  if (layer.activation.function != VELTActivationFunctionIdentity &&
      backpropagate_activation(effective_filter, call, buffer, out_delta_images) != 0)
    return -1;
  if (in_delta) {
    in_delta_images.type = in_delta->data_type, in_delta_images.data = in_delta->data,
    in_delta_images.item_stride = gradients.in_delta_stride;
    // bf16 gradients are accumulated in fp32, and rounded at the end. Layers with preallocated memory round after each
    // addition, unless both flags of `narrow_accumulation_flags` are set.
    const bool is_bf16 = in_delta_images.type == VELTDataTypeBFloat16,
               rounds_to_bf16 = is_bf16 && filter.parameters.flags & VELTFlagsPreallocatedMemory &&
                                !accumulates_in_16_bits(filter.parameters);
    const size_t elements = in_delta_images.shape.size[0] * in_delta_images.shape.size[1],
                 scratch_size = is_bf16 && !rounds_to_bf16 ? elements * sizeof(float) : 0;
    const plane_workers workers(filter.parameters, scratch_size, scratch_size);
    if (workers.measures_size_only()) return 0;
    if (workers.has_allocation_failed())
      return workers.has_arena() ? -1 : report_failure("VELT Pooling Apply: allocation of work buffer failed");
    const image_batch in{effective_filter.layer.i_desc, layer.i_desc.data_type, call.in, call.in_stride};
    const pool_gradient gradient{effective_filter, indices, in, out_delta_images, in_delta_images,
                                 is_accumulated_gradient(in_delta), rounds_to_bf16};
    workers.process_in_parallel(
        call.batch_size * filter.channels(), 1, elements,
        [&](range planes, range, float* scratch) { compute_pool_gradient(gradient, planes, scratch); });
  }
  if (bias_delta) store_bias_delta(out_delta_images, call.batch_size, *bias_delta);
  return 0;
}

}  // namespace velt
