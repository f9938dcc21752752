// Weights and biases of the classic convolution layers: where they lie, and who keeps them.
#include "foundation/element.h"
#include "foundation/element_access.h"
#include "foundation/layout.h"
#include "foundation/thread_scratch.h"
#include "foundation/work_split.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/weights.h"
#include "ops/convolution/classic/convolution_filter.h"
#include "ops/data_movement/copy_plan.h"
#include "platform/parallel.h"

#include <algorithm>
#include <new>
#include <span>
#include <utility>

namespace velt {
namespace {

constexpr bool is_turned(VELTDataLayout layout) {
  return layout == VELTDataLayoutConvolutionWeightsOIHrWr || layout == VELTDataLayoutConvolutionWeightsIOHrWr;
}

// Integers stand for scaled numbers.
element_conversion widening(const VELTNDArrayDescriptor& from) {
  return {from.data_type, VELTDataTypeFloat32, {.source = {from.data_scale, from.data_bias}}};
}

// Elements that follow each other on both sides.
void convert(const element_conversion& conversion, size_t count, const void* from, void* to, size_t threads) {
  const size_t parts = ceil_div(count, min_parallel_elements);
  parallel_apply(parts, threads, [&](size_t i, size_t) {
    const auto [begin, end] = even_chunk(count, i, parts);
    conversion.run(end - begin, static_cast<const std::byte*>(from) + begin * conversion.source_size(),
                   static_cast<std::byte*>(to) + begin * conversion.destination_size());
  });
}

packed_data as_floats(const VELTNDArrayDescriptor& from, size_t count, size_t threads) {
  if (from.data_type == VELTDataTypeFloat32) return {static_cast<const float*>(from.data)};
  platform::float_buffer copy = platform::allocate_floats(count);
  convert(widening(from), count, from.data, copy.get(), threads);
  return {copy.get(), std::move(copy)};
}

// The caller's values may lie apart.
packed_data pack_bias(const VELTNDArrayDescriptor& bias, size_t count) {
  const size_t step = bias.stride[0];
  if (step < 2) return as_floats(bias, count, 1);
  platform::float_buffer copy = platform::allocate_floats(count);
  for (size_t i = 0; i < count; ++i) copy.get()[i] = ndarray_get_float(bias, i * step);
  return {copy.get(), std::move(copy)};
}

// Copies weights from a tensor with the layer's own layout to the order of `convolution_shape`, or back.
enum class weight_order : uint8_t { of_shape, of_tensor };
void copy_weights(const convolution_filter& filter, const VELTNDArrayDescriptor& tensor, weight_order wanted,
                  const void* from, void* to, const element_conversion& conversion) {
  const convolution_shape shape = shape_of(filter, 1);
  const auto apart = [&](size_t k, size_t times = 1) { return static_cast<ptrdiff_t>(times * tensor.stride[k]); };
  axis axes[] = {{tensor.size[0], 1, apart(0)},
                 {tensor.size[1], 1, apart(1)},
                 {shape.inputs, 1, apart(2)},
                 {shape.outputs, 1, apart(3)},
                 {shape.groups, 1, apart(3, shape.outputs)}};
  if (filter.kind == convolution_kind::depthwise) axes[4].from = apart(2);
  else if (filter.kind == convolution_kind::transposed && !is_by_input(tensor.layout))
    axes[2].from = apart(3), axes[3].from = apart(2), axes[4].from = apart(3, shape.inputs);
  ptrdiff_t packed = 1, first = 0;
  for (axis& each : axes) {
    each.to = std::exchange(packed, packed * static_cast<ptrdiff_t>(each.size));
    if (wanted == weight_order::of_tensor) std::swap(each.to, each.from);
  }
  if (is_turned(tensor.layout))                          // kernels are read from behind
    for (axis& each : std::span(axes).first(2))
      first += static_cast<ptrdiff_t>(each.size - 1) * each.from, each.from = -each.from;
  run_copy(plan_copy(axes), thread_count_of(filter.parameters), to,
           static_cast<const std::byte*>(from) + first * static_cast<ptrdiff_t>(conversion.source_size()), conversion);
}

// The caller's weights may be panels already; those of a single output channel are in plain order nevertheless.
bool are_given_panels(const convolution_filter& filter) {
  return weights_pack_width(&filter.layer.w_desc) != 0 && filter.layer.o_desc.size[2] > 1;
}

// Whether every call reads the caller's weights.
bool uses_given_weights(const convolution_filter& filter, const filter_parameters* parameters) {
  if (!parameters) return false;
  if (parameters->flags & VELTFlagsUseClientPtr) return true;
  return parameters->flags & low_memory && filter.kind == convolution_kind::plain &&
         filter.engine.kind == convolution_engine::terms && !filter.engine.winograd &&
         filter.layer.o_desc.size[2] > 1 && !weights_pack_width(&filter.layer.w_desc);
}

}  // namespace

size_t weight_count(const convolution_filter& filter) {
  const size_t* const size = filter.layer.w_desc.size;
  return size[0] * size[1] * size[2] * size[3];
}

bool are_weights_in_order(const convolution_filter& filter, const VELTNDArrayDescriptor& w) {
  const bool begins_with_output = filter.kind == convolution_kind::transposed  ? is_by_input(w.layout)
                                  : filter.kind == convolution_kind::depthwise ? w.size[3] == 1
                                                                               : true;
  return begins_with_output && !is_turned(w.layout) && ndarray_packed_count(w);
}

packed_data pack_weights(const convolution_filter& filter) {
  const VELTNDArrayDescriptor& w = filter.layer.w_desc;
  const size_t count = weight_count(filter);
  if (are_weights_in_order(filter, w)) return as_floats(w, count, thread_count_of(filter.parameters));
  platform::float_buffer copy = platform::allocate_floats(count);
  copy_weights(filter, w, weight_order::of_shape, w.data, copy.get(), widening(w));
  return {copy.get(), std::move(copy)};
}

void write_weights(const convolution_filter& filter, const float* weights, const VELTNDArrayDescriptor& to) {
  copy_weights(filter, to, weight_order::of_tensor, weights, to.data, {VELTDataTypeFloat32, to.data_type});
}

layer_constants constants_of(const convolution_filter& filter) {
  const VELTNDArrayDescriptor &w = filter.layer.w_desc, &b = filter.layer.bias;
  const size_t outputs = filter.layer.o_desc.size[2];
  layer_constants constants;
  constants.has_panels = filter.weights ? filter.has_panels : are_given_panels(filter);
  if (filter.weights) constants.weights.data = filter.weights;
  else if (!constants.has_panels) constants.weights = pack_weights(filter);
  else constants.weights = as_floats(w, panel_elements(outputs, w.size[0] * w.size[1] * w.size[2], 32),
                                     thread_count_of(filter.parameters));
  if (filter.bias) constants.bias.data = filter.bias;
  else if (b.data) constants.bias = pack_bias(b, outputs);
  return constants;
}

bool own_constants(convolution_filter& filter, const filter_parameters* parameters) {
  VELTNDArrayDescriptor& w = filter.layer.w_desc;
  const bool uses_given = uses_given_weights(filter, parameters);
  const size_t outputs = filter.layer.o_desc.size[2], bias = filter.layer.bias.data ? outputs : 0;
  // Of depthwise layers the bias may always go.
  if (uses_given && (filter.kind != convolution_kind::depthwise || !bias)) return true;
  const char* const no_memory = "VELT Create Layer Convolution: failed to allocate memory to copy weights and bias";
  const bool has_given_panels = are_given_panels(filter);
  convolution of = convolution_of(filter, 1);
  const size_t panels = uses_given         ? 0
                        : has_given_panels ? panel_elements(outputs, w.size[0] * w.size[1] * w.size[2], 32)
                        : filter.engine.kind == convolution_engine::terms ? count_panels(of)
                                                                          : 0,
               weights = uses_given ? 0 : round_up(panels ? panels : weight_count(filter), 16);
  auto* const memory = static_cast<float*>(filter_alloc(parameters, (weights + bias) * sizeof(float)));
  if (!memory) return log_error(no_memory);
  try {
    const layer_constants given = constants_of(filter);
    if (panels && !has_given_panels) {
      of.weights = given.weights.data;
      make_panels(of, memory);
    } else if (weights) {
      std::copy_n(given.weights.data, panels ? panels : weight_count(filter), memory);
    }
    std::copy_n(given.bias.data, bias, memory + weights);
  } catch (const std::bad_alloc&) {
    filter_free(parameters, memory);
    return log_error(no_memory);
  }
  filter.has_panels = panels != 0;
  if (bias) filter.bias = memory + weights;
  if (!weights) return true;
  filter.weights = memory;
  w.data = nullptr;                        // nobody reads the caller's again
  return true;
}

}  // namespace velt
