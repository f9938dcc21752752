#include "ops/convolution/classic/convolution_filter.h"

#include "foundation/element.h"
#include "foundation/filter_text.h"
#include "foundation/layout.h"
#include "foundation/legacy.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/convolution.h"
#include "kernels/convolution/weights.h"
#include "ops/activation/classic/activation_tensor.h"
#include "ops/convolution/choice.h"
#include "ops/convolution/layer.h"
#include "platform/parallel.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <vector>

namespace velt {
namespace {

constexpr bool is_turned(VELTDataLayout layout) {
  return layout == VELTDataLayoutConvolutionWeightsOIHrWr || layout == turned_by_input;
}

const convolution_filter& as_convolution(const filter_record& record) {
  return static_cast<const convolution_filter&>(record);
}

// Whether every call reads the caller's weights.
bool uses_given_weights(const convolution_filter& filter, const filter_parameters* parameters) {
  if (!parameters) return false;
  if (parameters->flags & VELTFlagsUseClientPtr) return true;
  return parameters->flags & low_memory && filter.kind == convolution_kind::plain &&
         filter.engine.kind == convolution_engine::terms && !filter.engine.winograd &&
         filter.layer.o_desc.size[2] > 1 && !weights_pack_width(&filter.layer.w_desc);
}

// The layer's own weights and bias, so that the caller's may go. Transposed layers keep them as they are. Of depthwise
// layers the bias may always go.
bool own_constants(convolution_filter& filter, const filter_parameters* parameters) {
  VELTNDArrayDescriptor &w = filter.layer.w_desc, &b = filter.layer.bias;
  const bool uses_given = uses_given_weights(filter, parameters);
  if (uses_given && (filter.kind != convolution_kind::depthwise || !b.data)) return true;
  const bool copies = uses_given || filter.kind == convolution_kind::transposed;
  const size_t weights = uses_given ? 0 : copies ? (ndarray_data_size(w) + 63) / 64 * 64 : prepared_bytes(filter),
               bias = copies && b.data ? ndarray_data_size(b) : 0;
  auto* const memory = static_cast<std::byte*>(filter_alloc(parameters, weights + bias));
  if (!memory) return complain("VELT Create Layer Convolution: failed to allocate memory to copy weights and bias");
  filter.owned = memory;
  if (!copies) {
    prepare_weights(filter, memory);
    filter.prepared = memory;
    w.data = nullptr;                      // nobody reads the caller's again
    return true;
  }
  if (weights) w.data = std::memcpy(memory, w.data, ndarray_data_size(w));
  if (b.data) b.data = std::memcpy(memory + weights, b.data, bias);
  return true;
}

void destroy(filter_record* record) {
  auto* const filter = static_cast<convolution_filter*>(record);
  const preallocated_filter_parameters parameters = filter->parameters;
  filter_free(&parameters, filter->owned);
  filter_free(&parameters, filter);
}

}  // namespace

// Depthwise layers have no gradients.
const filter_family depthwise_convolution_family = {
    .apply = [](const filter_record& f,
                const filter_call& call) { return convolution_filter_apply_batch(as_convolution(f), call); },
    .destroy = destroy,
    .dump = [](const filter_record&, const filter_call&,
               const char* about) { dump_line("VELT DEPTHWISE CONVOLUTION ", "", about, nullptr); },
    .summarize = [](const filter_record& f,
                    text<200>& summary) { summarize_convolution(as_convolution(f).layer, summary); },
};
const filter_family convolution_family = {
    .apply = depthwise_convolution_family.apply,
    .backward = [](const filter_record& f, const filter_call& call,
                   const filter_gradients& g) { return convolution_backward(as_convolution(f), call, g); },
    .destroy = destroy,
    .dump =
        [](const filter_record& f, const filter_call&, const char* about) {
          dump_convolution(f.type == filter_type::transposed_convolution
                               ? "VELT TRANSPOSED CONVOLUTION: -one_line -trans "
                               : "VELT CONVOLUTION PARAMETERS: -one_line ",
                           as_convolution(f).layer, about, as_convolution(f).parameters);
        },
    .summarize = depthwise_convolution_family.summarize,
};

convolution_filter* convolution_filter_create(const conv_layer_parameters* given, const filter_parameters* parameters,
                                              convolution_kind kind) {
  const bool is_depthwise = kind == convolution_kind::depthwise, is_transposed = kind == convolution_kind::transposed;
  if (!given)
    return refuse<convolution_filter*>(is_transposed ? "VELT Transposed Convolution Create: layer_params is NULL\n"
                                                     : "Layer parameters must not be NULL",
                                       nullptr);
  if (is_transposed && parameters && parameters->flags & low_memory)
    return refuse<convolution_filter*>("VELT Transposed Convolution Create: low-mem isn't supported\n", nullptr);
  conv_layer_parameters layer = *given;
  if (!complete_convolution_layer(layer, kind)) return nullptr;
  if (is_depthwise) layer.groups = layer.i_desc.size[2];
  convolution_engine engine{.skips_outside = is_depthwise};
  if (is_transposed && spreads_rows(layer)) engine.kind = convolution_engine::spread_rows;
  if (kind == convolution_kind::plain) {
    conv_layer_parameters turned = layer;
    turn_column(turned);
    const auto chosen = choose_convolution_engine(turned, parameters);
    if (!chosen) {
      complain("VELT Create Layer Convolution: failed to create forward convolution filter");
      return nullptr;
    }
    engine = *chosen;
  }
  if (engine.kind != convolution_engine::integers && !check_fused_activation(layer.activation, layer.o_desc))
    return nullptr;
  void* const memory = filter_alloc(parameters, sizeof(convolution_filter));
  if (!memory)
    return refuse_with_errno<convolution_filter*>("VELT Create Layer Convolution: failed to create wrapper filter\n",
                                                  nullptr);
  constexpr filter_type types[] = {filter_type::convolution, filter_type::depthwise_convolution,
                                   filter_type::transposed_convolution};
  auto* const filter = new (memory)
      convolution_filter{
      {types[static_cast<size_t>(kind)]}, layer, copy_filter_parameters(parameters), kind, engine};
  if (own_constants(*filter, parameters)) return filter;
  filter_free(parameters, filter);
  return nullptr;
}

convolution_filter* convolution_layer_from_legacy(const image_stack_descriptor& in, const image_stack_descriptor& out,
                                                  const legacy_convolution_parameters& old,
                                                  const filter_parameters* parameters) {
  conv_layer_parameters layer{};
  layer.i_desc = describe(in), layer.o_desc = describe(out);
  layer.w_desc = describe(old.weights, VELTDataLayoutConvolutionWeightsOIHW);
  const size_t sizes[] = {old.kernel_width, old.kernel_height, old.in_channels, old.out_channels};
  std::ranges::copy(sizes, layer.w_desc.size);
  layer.bias = describe(old.bias, VELTDataLayoutVector);
  layer.bias.size[0] = old.out_channels;
  layer.activation = old.activation;
  layer.x_stride = old.x_stride, layer.y_stride = old.y_stride;
  layer.x_padding = old.x_padding, layer.y_padding = old.y_padding;
  return convolution_filter_create(&layer, parameters, convolution_kind::plain);
}

convolution_shape shape_of(const convolution_filter& filter, size_t images) {
  conv_layer_parameters layer = filter.layer;
  if (filter.kind == convolution_kind::transposed) std::swap(layer.i_desc, layer.o_desc);
  return {images, layer.groups, layer.i_desc.size[2] / layer.groups, layer.o_desc.size[2] / layer.groups,
          rows_of(layer), columns_of(layer), thread_count_of(filter.parameters), layer.i_desc.data_type,
          layer.o_desc.data_type, layer.w_desc.data_type, ndarray_packed_count(layer.w_desc) != 0};
}

image_planes planes_of(const VELTNDArrayDescriptor& image, const void* data, size_t batch_stride) {
  return {const_cast<void*>(data), image.data_type, static_cast<ptrdiff_t>(batch_stride),
          static_cast<ptrdiff_t>(image.stride[2]), static_cast<ptrdiff_t>(image.stride[1]),
          static_cast<ptrdiff_t>(image.stride[0])};
}

// Integers stand for scaled numbers.
static element_conversion widening(const VELTNDArrayDescriptor& from) {
  return {from.data_type, VELTDataTypeFloat32, {.source = {from.data_scale, from.data_bias}}};
}

size_t weight_count(const convolution_filter& filter) {
  const size_t* const size = filter.layer.w_desc.size;
  return size[0] * size[1] * size[2] * size[3];
}

// Calls f(first of a kernel's weights in the tensor, row, the same in order) for all rows of all kernels.
template <class F>
static void for_each_kernel_row(const convolution_filter& filter, const VELTNDArrayDescriptor& w, F&& f) {
  const convolution_shape shape = shape_of(filter, 1);
  const size_t height = w.size[1], width = w.size[0];
  size_t next = 0;
  for (size_t o = 0; o < shape.groups * shape.outputs; ++o)
    for (size_t i = 0; i < shape.inputs; ++i) {
      size_t inner = i, outer = o;                            // on the last two dimensions
      if (filter.kind == convolution_kind::depthwise) inner = o / shape.outputs, outer = o % shape.outputs;
      else if (filter.kind == convolution_kind::transposed && !is_by_input(w.layout))
        inner = o % shape.outputs, outer = o / shape.outputs * shape.inputs + i;
      for (size_t y = 0; y < height; ++y, next += width)
        f(inner * w.stride[2] + outer * w.stride[3] + (is_turned(w.layout) ? height - 1 - y : y) * w.stride[1], next);
    }
}

bool are_weights_in_order(const convolution_filter& filter, const VELTNDArrayDescriptor& w) {
  const bool begins_with_output = filter.kind == convolution_kind::transposed  ? is_by_input(w.layout)
                                  : filter.kind == convolution_kind::depthwise ? w.size[3] == 1
                                                                               : true;
  return begins_with_output && !is_turned(w.layout) && ndarray_packed_count(w);
}

packed_data pack_weights(const convolution_filter& filter) {
  const VELTNDArrayDescriptor& w = filter.layer.w_desc;
  if (w.data_type == VELTDataTypeFloat32 && are_weights_in_order(filter, w)) return {static_cast<const float*>(w.data)};
  platform::call_floats copy = platform::allocate_floats(weight_count(filter));
  read_weights(filter, copy.get());
  return {copy.get(), std::move(copy)};
}

void read_weights(const convolution_filter& filter, float* weights) {
  const VELTNDArrayDescriptor& w = filter.layer.w_desc;
  const element_conversion widen = widening(w);
  if (are_weights_in_order(filter, w)) return widen.run(weight_count(filter), w.data, weights);
  const size_t bytes = element_bytes(w.data_type), width = w.size[0];
  for_each_kernel_row(filter, w, [&](size_t at, size_t next) {
    const auto* const row = static_cast<const std::byte*>(w.data) + at * bytes;
    if (w.stride[0] == 1) widen.run(width, row, weights + next);
    else for (size_t x = 0; x < width; ++x) widen.run(1, row + x * w.stride[0] * bytes, weights + next + x);
    if (is_turned(w.layout)) std::reverse(weights + next, weights + next + width);
  });
}

void write_weights(const convolution_filter& filter, const float* weights, const VELTNDArrayDescriptor& to) {
  const element_conversion narrow(VELTDataTypeFloat32, to.data_type);
  const size_t bytes = element_bytes(to.data_type), width = to.size[0];
  std::vector<float> row(width);
  for_each_kernel_row(filter, to, [&](size_t at, size_t next) {
    std::copy_n(weights + next, width, row.begin());
    if (is_turned(to.layout)) std::ranges::reverse(row);
    narrow.run(width, row.data(), static_cast<std::byte*>(to.data) + at * bytes);
  });
}

packed_data pack_images(const VELTNDArrayDescriptor& image, const void* data, size_t batch_stride, size_t images,
                        size_t threads) {
  const size_t width = image.size[0], height = image.size[1], channels = image.size[2], plane = width * height;
  if (image.data_type == VELTDataTypeFloat32 && ndarray_packed_count(image) &&
      (images == 1 || batch_stride == channels * plane))
    return {static_cast<const float*>(data)};
  const element_conversion widen = widening(image);
  const image_planes planes = planes_of(image, data, batch_stride);
  platform::call_floats copy = platform::allocate_floats(images * channels * plane);
  parallel_apply(images * channels, threads, [&](size_t i, size_t) {
    float* to = copy.get() + i * plane;
    const auto from = [&](size_t y) { return planes.at(i / channels, i % channels, y, 0); };
    if (image.stride[0] == 1 && image.stride[1] == width) return widen.run(plane, from(0), to);
    for (size_t y = 0; y < height; ++y, to += width) {
      if (image.stride[0] == 1) widen.run(width, from(y), to);
      else widen.tile(1, width, from(y), image.stride[0], to, width);
    }
  });
  return {copy.get(), std::move(copy)};
}

}  // namespace velt
