#include "ops/convolution/classic/convolution_filter.h"

#include "foundation/element.h"
#include "foundation/filter_text.h"
#include "foundation/layout.h"
#include "foundation/legacy.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "ops/activation/classic/activation_tensor.h"
#include "ops/convolution/choice.h"
#include "ops/convolution/layer.h"
#include "ops/fully_connected/classic/fully_connected_filter.h"
#include "platform/parallel.h"

#include <algorithm>
#include <array>
#include <new>
#include <type_traits>

namespace velt {
namespace {

const convolution_filter& as_convolution(const filter_record& record) {
  return static_cast<const convolution_filter&>(record);
}

void destroy_convolution(filter_record* record) {
  static_assert(std::is_trivially_destructible_v<convolution_filter>, "only the memory is freed");
  auto* const filter = static_cast<convolution_filter*>(record);
  const stored_filter_parameters parameters = filter->parameters;
  // weights and bias share an allocation, which starts with the weights if the layer owns both
  filter_free(&parameters, filter->weights ? filter->weights : filter->bias);
  filter_free(&parameters, filter);
}

// Logs a call as one of the layer type that `engine.reported_type` names. Logs of fully connected layers describe the
// image as a vector. Those of other layers describe a single column as a row, except for transposed layers.
void dump_convolution_call(const filter_record& record, const filter_call& call, const char* call_text) {
  const convolution_filter& filter = as_convolution(record);
  const conv_layer_parameters& layer = filter.layer;
  const filter_type reported_type = filter.engine.reported_type;
  if (filter.kind == convolution_kind::transposed)
    return dump_convolution(reported_type, layer, call_text, filter.parameters);
  if (reported_type != filter_type::fully_connected)
    return dump_ordinary_convolution(reported_type, layer, call_text, filter.parameters);

  fully_connected_layer_parameters fully_connected_layer{.i_desc = layer.i_desc,
                                                         .w_desc = layer.w_desc,
                                                         .o_desc = layer.o_desc,
                                                         .bias = layer.bias,
                                                         .activation = layer.activation};
  // Images have the sizes width, height and channels. The output of a fully connected layer has a single position.
  fully_connected_layer.i_desc.size[0] *= layer.i_desc.size[1] * layer.i_desc.size[2];
  fully_connected_layer.o_desc.size[0] = layer.o_desc.size[2];
  const fully_connected_filter described_filter{{reported_type}, filter.parameters, fully_connected_layer};
  fully_connected_family.log_call(described_filter, call, call_text);
}

}  // namespace

void dump_ordinary_convolution(filter_type engine, conv_layer_parameters layer, const char* call_text,
                               const filter_parameters& parameters) {
  if (!layer.x_padding && !layer.y_padding && has_pads(layer))
    log_dump_line("VELT FUSED PADDING/CONVOLUTION ", "", call_text, nullptr);
  transpose_if_column(layer);
  dump_convolution(engine, layer, call_text, parameters);
}

// Depthwise layers can't compute gradients, so `backward` is null.
const filter_functions depthwise_convolution_family = {
    .apply = [](const filter_record& record,
                const filter_call& call) { return convolution_filter_apply_batch(as_convolution(record), call); },
    .destroy = destroy_convolution,
    .log_call = [](const filter_record&, const filter_call&,
                   const char* call_text) { log_dump_line("VELT DEPTHWISE CONVOLUTION ", "", call_text, nullptr); },
    .append_summary = [](const filter_record& record,
                         text<200>& summary) { summarize_convolution(as_convolution(record).layer, summary); },
};
const filter_functions convolution_family = {
    .apply = depthwise_convolution_family.apply,
    .backward =
        [](const filter_record& record, const filter_call& call, const filter_gradients& gradients) {
          return write_convolution_gradients(as_convolution(record), call, gradients);
        },
    .destroy = destroy_convolution,
    .log_call = dump_convolution_call,
    .append_summary = depthwise_convolution_family.append_summary,
};

// Returns the engine for a valid layer: the algorithm, the order of additions, and the name of the algorithm in logs
// (`reported_type`). Returns nullopt and logs an error if there is none.
static std::optional<convolution_engine> choose_engine(const conv_layer_parameters& layer,
                                                       const filter_parameters* parameters, convolution_kind kind) {
  if (kind == convolution_kind::depthwise) return convolution_engine{.accumulation = {.skips_padding = true}};
  if (kind == convolution_kind::transposed) {
    if (!uses_convolve_transposed_by_channels(layer))
      return convolution_engine{.reported_type = filter_type::transposed_convolution};
    return convolution_engine{.kind = convolution_engine::transposed_by_channels,
                              .reported_type = filter_type::vector_transposed_convolution};
  }
  conv_layer_parameters row_layer = layer;
  transpose_if_column(row_layer);          // as `plan_forward_convolution` does in each call
  const std::optional<convolution_engine> engine = choose_convolution_engine(row_layer, parameters);
  if (!engine) log_error("VELT Create Layer Convolution: failed to create forward convolution filter");
  return engine;
}

static filter_type filter_type_of(convolution_kind kind) {
  switch (kind) {
    case convolution_kind::depthwise: return filter_type::depthwise_convolution;
    case convolution_kind::transposed: return filter_type::transposed_convolution;
    default: return filter_type::convolution;
  }
}

// Creates a convolution layer. Returns null and logs an error if the parameters are invalid or memory is exhausted.
// Chooses the algorithm, which stays the same for all calls, and copies the weights if the caller doesn't keep them.
convolution_filter* convolution_filter_create(const conv_layer_parameters* original,
                                              const filter_parameters* parameters, convolution_kind kind) {
  const bool is_transposed = kind == convolution_kind::transposed;
  if (!original)
    return report_failure<nullptr>(is_transposed ? "VELT Transposed Convolution Create: layer_params is NULL\n"
                                                 : "Layer parameters must not be NULL");
  if (is_transposed && parameters && parameters->flags & low_memory)
    return report_failure<nullptr>("VELT Transposed Convolution Create: low-mem isn't supported\n");
  conv_layer_parameters layer = *original;
  if (!fill_defaults_and_check_layer(layer, kind)) return nullptr;
  if (kind == convolution_kind::depthwise) layer.groups = layer.i_desc.size[2];
  const std::optional<convolution_engine> engine = choose_engine(layer, parameters, kind);
  if (!engine) return nullptr;
  const bool has_own_activations = engine->kind == convolution_engine::int8;
  if (!has_own_activations && !check_fused_activation(layer.activation, layer.o_desc)) return nullptr;

  owned_filter_memory memory(filter_alloc(parameters, sizeof(convolution_filter)), {parameters});
  if (!memory)
    return report_failure_with_errno<nullptr>("VELT Create Layer Convolution: failed to create wrapper filter\n");
  auto* const filter = new (memory.get())
      convolution_filter{{filter_type_of(kind)}, layer, copy_filter_parameters(parameters), kind, *engine};
  if (!copy_weights_and_bias_if_needed(*filter, parameters)) return nullptr;
  memory.release();
  return filter;
}

// Creates a layer from the structs of the legacy interface, which have no dilations and no groups. Returns null and
// logs an error if the parameters are invalid or memory is exhausted.
convolution_filter* convolution_layer_from_legacy(const image_stack_descriptor& in, const image_stack_descriptor& out,
                                                  const legacy_convolution_parameters& legacy,
                                                  const filter_parameters* parameters) {
  conv_layer_parameters layer{};
  layer.i_desc = image_stack_to_ndarray(in);
  layer.o_desc = image_stack_to_ndarray(out);
  layer.w_desc = legacy_data_to_ndarray(legacy.weights, VELTDataLayoutConvolutionWeightsOIHW);
  const size_t sizes[] = {legacy.kernel_width, legacy.kernel_height, legacy.in_channels, legacy.out_channels};
  std::ranges::copy(sizes, layer.w_desc.size);
  layer.bias = legacy_data_to_ndarray(legacy.bias, VELTDataLayoutVector);
  layer.bias.size[0] = legacy.out_channels;
  layer.activation = legacy.activation;
  layer.x_stride = legacy.x_stride;
  layer.y_stride = legacy.y_stride;
  layer.x_padding = legacy.x_padding;
  layer.y_padding = legacy.y_padding;
  return convolution_filter_create(&layer, parameters, convolution_kind::plain);
}

// Describes a transposed layer as the ordinary convolution from its output to its input.
convolution_shape shape_of(const convolution_filter& filter, size_t image_count) {
  conv_layer_parameters layer = filter.layer;
  if (filter.kind == convolution_kind::transposed) std::swap(layer.i_desc, layer.o_desc);
  return {.images = image_count,
          .groups = layer.groups,
          .input_channels = layer.i_desc.size[2] / layer.groups,
          .output_channels = layer.o_desc.size[2] / layer.groups,
          .y_axis = make_y_axis(layer),
          .x_axis = make_x_axis(layer),
          .threads = layer_thread_count(filter.parameters),
          .input_type = layer.i_desc.data_type,
          .output_type = layer.o_desc.data_type,
          .weight_type = layer.w_desc.data_type,
          .are_weights_packed = element_count_if_packed(layer.w_desc) != 0};
}

image_planes make_image_planes(const VELTNDArrayDescriptor& image, const void* data, size_t batch_stride) {
  return {.data = const_cast<void*>(data),
          .type = image.data_type,
          .image_stride = static_cast<ptrdiff_t>(batch_stride),
          .channel_stride = static_cast<ptrdiff_t>(image.stride[2]),
          .row_stride = static_cast<ptrdiff_t>(image.stride[1]),
          .column_stride = static_cast<ptrdiff_t>(image.stride[0])};
}

// Returns the convolution that a forward call computes, with the algorithm and the order of additions that the layer's
// engine has. The caller has to set the images, weights and bias: the planes of the result only have strides.
convolution plan_forward_convolution(const convolution_filter& filter, size_t image_count) {
  if (filter.kind == convolution_kind::transposed) return plan_transposed_convolution(shape_of(filter, image_count));
  conv_layer_parameters layer = filter.layer;
  transpose_if_column(layer);              // transposing doesn't change the order of elements in memory
  const convolution_engine& engine = filter.engine;
  return {.images = image_count,
          .groups = layer.groups,
          .input_channels = layer.i_desc.size[2] / layer.groups,
          .output_channels = layer.o_desc.size[2] / layer.groups,
          .y_axis = make_y_axis(layer),
          .x_axis = make_x_axis(layer),
          .input = make_image_planes(layer.i_desc, nullptr, 0),
          .output = make_image_planes(layer.o_desc, nullptr, 0),
          .accumulation = engine.accumulation.order,
          .initial_sum = engine.accumulation.start,
          .has_small_kernel_order = engine.has_small_kernel_order,
          .uses_winograd = engine.uses_winograd,
          .skips_padding = engine.accumulation.skips_padding,
          .threads = layer_thread_count(filter.parameters)};
}

// Converts some channels of an image to contiguous fp32 elements. If rows or columns are strided, this must be a single
// channel, as `for_each_channel_chunk` guarantees.
static void convert_channels(const element_conversion& to_fp32, const VELTNDArrayDescriptor& image,
                             const image_planes& planes, size_t image_index, range channels, float* out) {
  const size_t width = image.size[0], height = image.size[1], column_stride = image.stride[0],
               channel_count = channels.size();
  const auto row_ptr = [&](size_t y) { return planes.element_ptr(image_index, channels.begin, y, 0); };
  const bool is_contiguous = column_stride == 1 && image.stride[1] == width;
  if (is_contiguous) return to_fp32.convert(channel_count * height * width, row_ptr(0), out);
  for (size_t y = 0; y < height; ++y) {
    float* const out_row = out + y * width;
    if (column_stride == 1) to_fp32.convert(width, row_ptr(y), out_row);
    else      // the strided row is the only column of a matrix that is transposed
      to_fp32.convert_transposed({.width = 1, .height = width}, {row_ptr(y), column_stride}, {out_row, width});
  }
}

// Returns the images of a batch as contiguous fp32 elements. The result owns a converted copy, or refers to the
// caller's data if that has this format already.
contiguous_fp32 images_as_fp32(const VELTNDArrayDescriptor& image, const void* data, size_t batch_stride, size_t images,
                               size_t threads) {
  const size_t channels = image.size[2], plane_size = image.size[0] * image.size[1];
  const bool has_contiguous_images = element_count_if_packed(image) != 0;
  const bool has_contiguous_batch = images == 1 || batch_stride == channels * plane_size;
  if (image.data_type == VELTDataTypeFloat32 && has_contiguous_images && has_contiguous_batch)
    return {static_cast<const float*>(data)};
  const element_conversion to_fp32(image.data_type, VELTDataTypeFloat32,
                                   {.source_quantization = {image.data_scale, image.data_bias}});
  const image_planes planes = make_image_planes(image, data, batch_stride);
  float_buffer copy = allocate_floats(images * channels * plane_size);
  for_each_channel_chunk(image, images, threads, [&](size_t image_index, range chunk_channels) {
    float* const out = copy.get() + (image_index * channels + chunk_channels.begin) * plane_size;
    convert_channels(to_fp32, image, planes, image_index, chunk_channels, out);
  });
  return {copy.get(), std::move(copy)};
}

// Returns whether images of a batch have elements in common. May also return true for images without elements.
bool do_images_overlap(const VELTNDArrayDescriptor& image, size_t images, size_t batch_stride) {
  struct dimension { size_t stride, size; };
  std::array<dimension, 4> dimensions{{{batch_stride, images},
                                       {image.stride[0], image.size[0]},
                                       {image.stride[1], image.size[1]},
                                       {image.stride[2], image.size[2]}}};
  std::ranges::sort(dimensions, {}, &dimension::stride);
  // Each dimension must step over the memory that the dimensions with smaller strides cover.
  size_t covered_elements = 1;
  for (const auto& [stride, size] : dimensions) {
    if (size > 1 && stride < covered_elements) return true;
    covered_elements += (size - 1) * stride;
  }
  return false;
}

}  // namespace velt
