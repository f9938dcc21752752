// The backward pass: gradients are checked, the activation is undone, and planes are shared out to threads.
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

// Makes `delta` the gradient of what came before the activation, in memory that `undone` holds. -1 after a message.
int undo_activation(const pooling_filter& filter, const filter_call& call, std::optional<call_memory>& undone,
                    image_batch& delta) {
  const VELTNDArrayDescriptor& shape = filter.layer.o_desc;
  const size_t n = shape.size[0], elements = n * shape.size[1], item_size = elements * shape.size[2];
  undone.emplace(filter.parameters, checked_mul(call.batch_size, item_size), sizeof(float));
  if (!undone->data) return refuse("VELT Pooling Backward: failed to allocate memory");
  const call_memory memory(filter.parameters, 2 * elements, sizeof(float));
  if (!memory.data) return refuse("VELT Pooling Backward: failed to apply activation backward");
  float *const y = static_cast<float*>(memory.data), *const g = y + elements;
  auto* before = static_cast<float*>(undone->data);
  const image_batch out{shape, shape.data_type, call.out, call.out_stride};
  const VELTActivation activation = with_stored_bounds(filter.layer.activation, shape);
  for (size_t item = 0; item < call.batch_size; ++item)
    for (size_t channel = 0; channel < shape.size[2]; ++channel, before += elements) {
      out.read(item, channel, y), delta.read(item, channel, g);
      for (size_t i = 0; i < elements; i += n) {         // a row at a time, over which a softmax is taken
        activation_backward_operands operands;
        operands.out = y + i, operands.out_delta = g + i, operands.in_delta = before + i;
        apply_activation_backward(activation, operands, n);
      }
    }
  delta = {shape, VELTDataTypeFloat32, undone->data, item_size};
  delta.shape.stride[0] = 1, delta.shape.stride[1] = n, delta.shape.stride[2] = elements;
  return 0;
}

// --- The bias --------------------------------------------------------------------------------------------------------

// Adds the n elements of a packed plane: eight sums of four neighbours side by side, whose order is part of the result.
float add_plane(float sum, const float* x, size_t n) {
  float p[8][4] = {}, a[4], b[4];
  size_t i = 0;
  for (; n - i >= 32; i += 32)
    for (size_t k = 0; k < 8; ++k)
      for (size_t j = 0; j < 4; ++j) p[k][j] += x[i + 4 * k + j];
  for (size_t j = 0; j < 4; ++j) {
    a[j] = ((p[2][j] + p[0][j]) + p[4][j]) + p[6][j];
    b[j] = ((p[3][j] + p[1][j]) + p[5][j]) + p[7][j];
  }
  for (; n - i >= 8; i += 8)
    for (size_t j = 0; j < 4; ++j) a[j] += x[i + j], b[j] += x[i + 4 + j];
  sum += ((a[0] + b[0]) + (a[2] + b[2])) + ((a[1] + b[1]) + (a[3] + b[3]));
  for (; i < n; ++i) sum += x[i];
  return sum;
}

void sum_bias(const image_batch& delta, size_t batch_size, VELTNDArrayDescriptor& bias) {
  const size_t width = delta.shape.size[0], channels = delta.shape.size[2];
  const bool is_packed = delta.shape.stride[0] == 1 && delta.shape.stride[1] == width;
  std::vector<float> plane(width * delta.shape.size[1]);
  for (size_t c = 0; c < channels; ++c) {
    float sum = 0;
    for (size_t item = 0; item < batch_size; ++item) {
      delta.read(item, c, plane.data());
      sum = is_packed ? add_plane(sum, plane.data(), plane.size()) : std::accumulate(plane.begin(), plane.end(), sum);
    }
    const size_t place = c * std::max<size_t>(1, bias.stride[0]);
    ndarray_set_float(bias, place, accumulates(&bias) ? ndarray_get_float(bias, place) + sum : sum);
  }
  bias.size[0] = channels, bias.size[1] = bias.size[2] = bias.size[3] = 0;
}

// --- Checks ----------------------------------------------------------------------------------------------------------

bool is_delta_type(VELTDataType type) { return type == VELTDataTypeFloat32 || type == VELTDataTypeBFloat16; }

int check_deltas(const VELTNDArrayDescriptor* out, const VELTNDArrayDescriptor* in, const VELTNDArrayDescriptor* bias) {
  if (!out) return refuse("VELT Pooling Backward: cannot run backward without output delta");
  if (!is_delta_type(out->data_type))
    return refuse("VELT Pooling Backward: only float32 bfloat16 output delta are supported");
  if (in && !is_delta_type(in->data_type))
    return refuse("VELT Pooling Backward: only float32 bfloat16 input delta are supported");
  if (bias && !is_delta_type(bias->data_type))
    return refuse("VELT Pooling Backward: only float32 bfloat16 bias delta are supported");
  if (in && in->data_type != out->data_type)
    return refuse("VELT Pooling Backward: input and output delta have different types");
  if (!out->data || (in && !in->data) || (bias && !bias->data))
    return refuse("VELT Pooling Backward: a delta has no data");
  return 0;
}

// How a gradient lies: as it says, and dimensions behind the third are items; or as the layer's tensor, if it gives no
// sizes or both are packed.
bool describe_delta(const VELTNDArrayDescriptor& given, const VELTNDArrayDescriptor& tensor,
                    VELTNDArrayDescriptor& delta) {
  delta = tensor;
  view own;
  if (given.size[0] == 0) return true;
  if (validate_ndarray_descriptor(given) == 0 && ndarray_to_last_major(given, own) == 0) {
    if (own.rank >= 3 && std::equal(own.size, own.size + 3, tensor.size)) {
      std::copy_n(own.stride, 3, delta.stride);
      return true;
    }
    const size_t count = ndarray_packed_count(ndarray_with_strides(given));
    if (count != 0 && count == ndarray_packed_count(tensor)) return true;
  }
  return refuse<false>("VELT Pooling Backward: a delta descriptor does not match the layer");
}

int check_activation(const pooling_filter& filter, const void* out) {
  if (filter.layer.activation.function == VELTActivationFunctionIdentity) return 0;
  if (!out) return refuse("VELT Pooling Backward: invalid argument");
  if (activation_backward_needs_input(filter.layer.activation, false))
    return refuse(
        "VELT Pooling Backward: Fusion of compute with activation is unsupported for given activation function");
  return 0;
}

int check_slope(const pooling_function& function, const pool_places& places, const void* in) {
  if (function.slope == pool_slope::none) return refuse("VELT Pooling Backward: unsupported pooling function");
  const bool has_places = function.places == place_use::follows || (function.places == place_use::finds && places.data);
  if (has_places && !places.has_known_type()) return refuse("VELT Pooling: case not implemented");
  if (has_places && !places.data) return refuse("VELT Pooling UnMax: indices array is NULL");
  const bool reads_input = !has_places && function.slope != pool_slope::share;
  return reads_input && !in ? refuse("VELT Pooling Backward: the input is needed") : 0;
}

}  // namespace

int pooling_filter_apply_backward_batch(const pooling_filter& filter, const filter_call& call,
                                        const filter_gradients& gradients, const pool_places& places,
                                        VELTNDArrayDescriptor* bias_delta) {
  if (call.batch_size == 0) return 0;
  const VELTNDArrayDescriptor *const out_delta = gradients.out_delta, *const in_delta = gradients.in_delta;
  if (const int status = check_deltas(out_delta, in_delta, bias_delta)) return status;
  if (!in_delta && !bias_delta) return 0;
  const pooling_layer_parameters& layer = filter.layer;
  image_batch delta{{}, out_delta->data_type, out_delta->data, gradients.out_delta_stride}, to{};
  if (!describe_delta(*out_delta, layer.o_desc, delta.shape) ||
      (in_delta && !describe_delta(*in_delta, layer.i_desc, to.shape)) || !check_batch_strides(filter, call))
    return -1;
  if (const int status = check_activation(filter, call.out)) return status;
  if (const int status = in_delta ? check_slope(*filter.function, places, call.in) : 0) return status;

  const std::optional<pooling_filter> turned = as_line(filter);
  const pooling_filter& seen = turned ? *turned : filter;
  if (turned) turn_column(delta.shape), turn_column(to.shape);
  std::optional<call_memory> undone;
  if (layer.activation.function != VELTActivationFunctionIdentity && undo_activation(seen, call, undone, delta) != 0)
    return -1;
  if (in_delta) {
    to.type = in_delta->data_type, to.data = in_delta->data, to.item_stride = gradients.in_delta_stride;
    // Layers in memory of the caller's sum bf16 in floats only where both flags ask for it.
    const bool is_bf16 = to.type == VELTDataTypeBFloat16,
               rounds = is_bf16 && filter.parameters.flags & VELTFlagsPreallocatedMemory &&
                        !keeps_narrow_sums(filter.parameters);
    const size_t elements = to.shape.size[0] * to.shape.size[1],
                 bytes = is_bf16 && !rounds ? elements * sizeof(float) : 0;
    const plane_workers workers(filter.parameters, bytes, bytes);
    if (workers.only_measures()) return 0;
    if (workers.failed())
      return workers.has_arena() ? -1 : refuse("VELT Pooling Apply: allocation of work buffer failed");
    const image_batch in{seen.layer.i_desc, layer.i_desc.data_type, call.in, call.in_stride};
    const pool_gradient gradient{seen, places, in, delta, to, accumulates(in_delta), rounds};
    workers.run(call.batch_size * filter.channels(), 1, elements,
                [&](range planes, range, float* memory) { run(gradient, planes, memory); });
  }
  if (bias_delta) sum_bias(delta, call.batch_size, *bias_delta);
  return 0;
}

}  // namespace velt
