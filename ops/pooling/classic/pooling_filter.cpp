#include "ops/pooling/classic/pooling_filter.h"

#include "foundation/element.h"
#include "foundation/element_access.h"
#include "foundation/filter_text.h"
#include "foundation/layout.h"
#include "foundation/legacy.h"
#include "kernels/activation/activation.h"

#include <algorithm>
#include <new>

namespace velt {
namespace {

// Limit for the sizes of images, windows, steps and padding. Below it, sums and products of two sizes can't overflow
// int64.
constexpr uint64_t size_limit = uint64_t{1} << 31;

bool check_image(const VELTNDArrayDescriptor& image, const char* layout_message, const char* invalid_message) {
  if (image.layout != VELTDataLayoutImageCHW) return report_failure<false>(layout_message);
  if (validate_ndarray_descriptor(image) != 0 || ndarray_data_size(image) == ~uint64_t{0})
    return report_failure<false>(invalid_message);
  return true;
}

// Moves the padding from `pad` to `padding_x` and `padding_y` if it is symmetric. Replaces steps and dilations of 0 by
// 1.
void normalize_parameters(pooling_layer_parameters& layer) {
  uint64_t(&pads)[4] = layer.pad;
  if (layer.padding_x == 0 && layer.padding_y == 0 && pads[0] == pads[1] && pads[2] == pads[3]) {
    layer.padding_x = pads[0], layer.padding_y = pads[2];
    std::ranges::fill(pads, 0);
  }
  for (uint64_t* value : {&layer.stride_x, &layer.stride_y, &layer.dilation_x, &layer.dilation_y})
    *value = std::max<uint64_t>(*value, 1);
}

bool check_images(const pooling_layer_parameters& layer, const pooling_function* function) {
  if (!check_image(layer.i_desc, "VELT Pooling: input must be a 3D array\n",
                   "VELT Pooling: input descriptor is illegal") ||
      !check_image(layer.o_desc, "VELT Pooling: output must be a 3D array\n",
                   "VELT Pooling: output descriptor is illegal"))
    return false;
  if (layer.i_desc.size[2] != layer.o_desc.size[2])
    return report_failure<false>("VELT Pooling: input/output channel counts do not match");
  if (layer.i_desc.data_type != layer.o_desc.data_type)
    return report_failure<false>("VELT Pooling: input/output types do not match");
  if (layer.kernel_width == 0 || layer.kernel_height == 0)
    return report_failure<false>("VELT Pooling: invalid kernel dimensions, should be greater than 0");
  if (layer.kernel_width > 16 || layer.kernel_height > 16)
    log_verbose_message("VELT Pooling: optimized code supports kernel width/height up to 16");
  const bool is_dilated = layer.dilation_x > 1 || layer.dilation_y > 1;
  return !is_dilated || (function && function->index_use != pool_index_use::none) ||
         report_failure<false>("VELT Pooling: dilation only supported for VELTPoolingFunctionMax/UnMax");
}

text<120> format_padding(const pooling_layer_parameters& layer) {
  const bool is_symmetric =
      layer.padding_x || layer.padding_y || !(layer.pad[0] | layer.pad[1] | layer.pad[2] | layer.pad[3]);
  return is_symmetric ? text<120>("(%zu x %zu)", size_t(layer.padding_x), size_t(layer.padding_y))
                      : text<120>("(left %zu right %zu up %zu down %zu)", size_t(layer.pad[0]),
                                  size_t(layer.pad[1]), size_t(layer.pad[2]), size_t(layer.pad[3]));
}

// Sets the window axes and the padded sizes of a pooling layer. Returns false and logs an error if they are invalid.
// `original` has the steps that the caller specified, for the message.
bool set_axes_and_padding(pooling_filter& filter, const pooling_layer_parameters& original) {
  const pooling_layer_parameters& layer = filter.layer;
  const bool is_symmetric = layer.padding_x != 0 || layer.padding_y != 0;
  const uint64_t window_values[] = {layer.kernel_width, layer.kernel_height, layer.stride_x, layer.stride_y,
                                    layer.dilation_x, layer.dilation_y, layer.padding_x, layer.padding_y,
                                    layer.pad[0], layer.pad[1], layer.pad[2], layer.pad[3]};
  const auto &in = layer.i_desc.size, &out = layer.o_desc.size;
  if (std::ranges::any_of(window_values, [](uint64_t x) { return x >= size_limit; }) ||
      std::max({in[0], in[1], out[0], out[1]}) >= size_limit)
    return report_failure<false>(
        "VELT_POOLING: input size computation wraparound input (%zu x %zu), output (%zu x %zu), stride (%zu x %zu), "
        "padding %s",
        size_t(in[0]), size_t(in[1]), size_t(out[0]), size_t(out[1]), size_t(original.stride_x),
        size_t(original.stride_y), format_padding(layer).c_str());
  const uint64_t left = is_symmetric ? layer.padding_x : layer.pad[0],
                 top = is_symmetric ? layer.padding_y : layer.pad[2];
  filter.padded_width = in[0] + left + (is_symmetric ? left : layer.pad[1]);
  filter.padded_height = in[1] + top + (is_symmetric ? top : layer.pad[3]);
  const auto make_axis = [&](size_t k, uint64_t window, uint64_t step, uint64_t dilation, uint64_t padding_before) {
    return window_axis{int64_t(in[k]), int64_t(out[k]),   int64_t(window),
                       int64_t(step),  int64_t(dilation), int64_t(padding_before)};
  };
  filter.x_axis = make_axis(0, layer.kernel_width, layer.stride_x, layer.dilation_x, left);
  filter.y_axis = make_axis(1, layer.kernel_height, layer.stride_y, layer.dilation_y, top);
  if (!filter.function) return report_failure<false>("VELT_POOLING: invalid pooling function");
  if (filter.function->index_use == pool_index_use::reads) return true;
  if ((out[0] - 1) * layer.stride_x + 1 > filter.padded_width ||
      (out[1] - 1) * layer.stride_y + 1 > filter.padded_height)
    return report_failure<false>(
        "VELT_POOLING: output(%zu x %zu) is larger than input(%zu x %zu) with padding%s.\n stride (%zu x %zu)\n",
        size_t(out[0]), size_t(out[1]), size_t(in[0]), size_t(in[1]), format_padding(layer).c_str(),
        size_t(original.stride_x), size_t(original.stride_y));
  return true;
}

bool rejects_slow_path(const pooling_layer_parameters& layer, VELTFlags flags) {
  if (!(flags & VELTFlagsRefuseSlowPath)) return false;
  if (layer.stride_x > 2) return report_failure<true>("VELT_POOLING: slow path: stride not in {1,2}");
  return (layer.kernel_width < 2 || layer.kernel_width > 4) &&
         report_failure<true>("VELT_POOLING: slow path: kernel size not in {2,3,4}");
}

// Whether the layer adds its bias. Layers with a softmax ignore the bias.
bool has_usable_bias(const pooling_layer_parameters& layer) {
  return layer.bias.data && !is_softmax(layer.activation.function);
}

// Allocates memory for a pooling layer and, after it, the bias. Returns null and logs an error if there isn't enough.
void* allocate_filter(const stored_filter_parameters& parameters, size_t size) {
  if (!(parameters.flags & VELTFlagsPreallocatedMemory)) {
    void* const memory = filter_alloc(&parameters, size);
    return memory ? memory : report_failure<nullptr>("VELT Pooling: failed to allocate context");
  }
  if (parameters.memory_count != 2)
    return report_failure<nullptr>("VELT Pooling: Internal Memory size %zu doesn't match expected %d\n",
                                   size_t(parameters.memory_count), 2);
  void* const memory = prealloc_claim_persistent(align_up(size, size_t{4096}), parameters.memory[0]);
  if (memory || parameters.memory[0].measure_only) return memory;
  return report_failure<nullptr>("VELT Pooling: claiming pre allocated memory failed");
}

void destroy_pooling(filter_record* record) {
  const stored_filter_parameters parameters = static_cast<pooling_filter*>(record)->parameters;
  if (!(parameters.flags & VELTFlagsPreallocatedMemory)) filter_free(&parameters, record);
}

const pooling_filter& to_pooling_filter(const filter_record& record) {
  return static_cast<const pooling_filter&>(record);
}

void dump_pooling(const filter_record& record, const filter_call&, const char* call_text) {
  const pooling_layer_parameters& layer = to_pooling_filter(record).layer;
  details_text details("-C %zu %s%s-K %zu %zu -P %zu %zu -S %zu %zu ", layer.i_desc.size[2],
                       describe_image_planes("-I", layer.i_desc, 2).c_str(),
                       describe_image_planes("-O", layer.o_desc, 2).c_str(), layer.kernel_width, layer.kernel_height,
                       layer.padding_x, layer.padding_y, layer.stride_x, layer.stride_y);
  if (const auto function = static_cast<uint32_t>(layer.activation.function)) details.append("-A %u ", function);
  details.append("%s  -D %s %s ", find_pooling_function(layer.pooling_function)->dump_option,
                 element_name(layer.i_desc.data_type).data(), describe_bias(layer.bias).c_str());
  log_dump_line("VELT POOLING PARAMETERS: ", details.c_str(), call_text, &to_pooling_filter(record).parameters);
}

}  // namespace

const filter_functions pooling_family = {
    .apply = [](const filter_record& record,
                const filter_call& call) { return pooling_filter_apply_batch(to_pooling_filter(record), call, {}); },
    .backward =
        [](const filter_record& record, const filter_call& call, const filter_gradients& gradients) {
          // Computing the gradient of the bias changes the sizes in its descriptor, so the caller's descriptor is
          // copied.
          VELTNDArrayDescriptor bias = gradients.bias_delta ? *gradients.bias_delta : VELTNDArrayDescriptor{};
          return pooling_filter_apply_backward_batch(to_pooling_filter(record), call, gradients, {},
                                                     gradients.bias_delta ? &bias : nullptr);
        },
    .destroy = destroy_pooling,
    .log_call = dump_pooling,
};

// Returns the factor that corrects an average if its window ends after the padding: the size of the window, divided by
// the number of elements up to the end of the padding. Only the last 16 outputs are corrected.
static float clipped_window_factor(const window_axis& axis, uint64_t padded_size, int64_t output) {
  const int64_t elements_to_padding_end = static_cast<int64_t>(padded_size) - output * axis.step;
  const bool is_clipped = elements_to_padding_end < axis.window_size && axis.out_size - 1 - output < 16;
  return is_clipped ? static_cast<float>(axis.window_size) / static_cast<float>(elements_to_padding_end) : 1.0f;
}

void pooling_filter::convert_sums_to_averages(float* sums, int64_t row) const {
  if (!function->includes_padding()) {
    const auto row_taps = static_cast<float>(taps_in_input(y_axis, row).tap_count);
    for (int64_t i = 0; i < x_axis.out_size; ++i)
      sums[i] *= 1.0f / (row_taps * static_cast<float>(taps_in_input(x_axis, i).tap_count));
    return;
  }
  const int64_t window_elements = x_axis.window_size * y_axis.window_size,
                last_full_start = static_cast<int64_t>(padded_width) - x_axis.window_size;
  const float factor = 1.0f / static_cast<float>(window_elements),
              row_factor = clipped_window_factor(y_axis, padded_height, row);
  if (has_long_windows()) {
    const int64_t row_taps = taps_in_input(y_axis, row).tap_count;
    for (int64_t i = 0; i < x_axis.out_size; ++i) {
      const int64_t taps_inside_input = row_taps * taps_in_input(x_axis, i).tap_count;
      sums[i] = taps_inside_input == 0                ? 0
                : taps_inside_input < window_elements ? sums[i] / static_cast<float>(taps_inside_input)
                                                      : sums[i] * factor;
    }
    return;
  }
  // The first `full_windows` windows end within the padded row, so they only need the correction for rows.
  const int64_t full_windows = last_full_start < 0 ? 0 : std::min(x_axis.out_size, last_full_start / x_axis.step + 1);
  for (int64_t i = 0; i < full_windows; ++i) sums[i] = sums[i] * factor * row_factor;
  for (int64_t i = full_windows; i < x_axis.out_size; ++i)
    sums[i] = sums[i] * factor * clipped_window_factor(x_axis, padded_width, i) * row_factor;
}

pooling_filter* pooling_filter_create(const pooling_layer_parameters* original,
                                      const filter_parameters* caller_parameters) {
  if (!original) return report_failure<nullptr>("VELT Pooling: layer parameters is NULL\n");
  pooling_filter filter{};
  filter.type = filter_type::pooling;
  filter.parameters = copy_filter_parameters(caller_parameters);
  filter.layer = *original;
  pooling_layer_parameters& layer = filter.layer;
  filter.function = find_pooling_function(layer.pooling_function);
  if (!check_images(layer, filter.function)) return nullptr;
  normalize_parameters(layer);
  if (!set_axes_and_padding(filter, *original)) return nullptr;
  // If there is no padding, averages that include the padding must be bit-identical to averages that exclude it. So
  // both use the function that includes it.
  if (layer.pooling_function == VELTPoolingFunctionAvgE && !filter.has_padding())
    filter.function = find_pooling_function(VELTPoolingFunctionAvgI);
  if (!is_floating(layer.i_desc.data_type))
    return report_failure<nullptr>("VELT_POOLING: supported input/output data types: float32 float16 bfloat16");
  if (!is_layer_activation(layer.activation.function))
    return report_failure<nullptr>("VELT Pooling: unsupported activation function");
  if (rejects_slow_path(layer, filter.parameters.flags)) return nullptr;
  const size_t channels = layer.o_desc.size[2];
  const bool has_bias = has_usable_bias(layer);
  if (has_bias && layer.bias.size[0] < channels)
    return report_failure<nullptr>("VELT Pooling: bias has fewer values than there are channels");
  if (has_bias && !can_read_elements(layer.bias))
    return report_failure<nullptr>("VELT Pooling: bias data type isn't supported");

  void* const memory =
      allocate_filter(filter.parameters, sizeof(pooling_filter) + (has_bias ? channels * sizeof(float) : 0));
  if (!memory) return nullptr;
  for (VELTNDArrayDescriptor* descriptor : {&layer.i_desc, &layer.o_desc, &layer.bias})
    ndarray_fill_default_strides(*descriptor);
  if (has_bias) {
    filter.bias = reinterpret_cast<float*>(static_cast<std::byte*>(memory) + sizeof(pooling_filter));
    for (size_t channel = 0; channel < channels; ++channel)
      filter.bias[channel] = ndarray_get_float(layer.bias, channel * layer.bias.stride[0]);
    layer.bias.data_type = VELTDataTypeFloat32, layer.bias.stride[0] = 1;
  }
  layer.bias.data = filter.bias;
  return new (memory) pooling_filter(filter);
}

pooling_filter* pooling_layer_from_legacy(const image_stack_descriptor& in, const image_stack_descriptor& out,
                                          const legacy_pooling_parameters& legacy,
                                          const filter_parameters* parameters) {
  if (in.channels != legacy.in_channels || in.channels != out.channels || in.channels != legacy.out_channels)
    return report_failure<nullptr>("VELT Pooling: input/output channel counts do not match");
  pooling_layer_parameters layer{};
  layer.i_desc = image_stack_to_ndarray(in), layer.o_desc = image_stack_to_ndarray(out);
  layer.kernel_width = legacy.kernel_width, layer.kernel_height = legacy.kernel_height;
  layer.stride_x = legacy.stride_x, layer.stride_y = legacy.stride_y;
  layer.padding_x = legacy.padding_x, layer.padding_y = legacy.padding_y;
  layer.pooling_function = legacy.pooling_function, layer.activation = legacy.activation;
  layer.bias = legacy_data_to_ndarray(legacy.bias, VELTDataLayoutVector);
  layer.bias.size[0] = in.channels, layer.bias.stride[0] = 1;
  return pooling_filter_create(&layer, parameters);
}

void transpose_column_image(VELTNDArrayDescriptor& image) {
  std::swap(image.size[0], image.size[1]);
  image.stride[0] = image.stride[1], image.stride[1] *= image.size[0];
}

std::optional<pooling_filter> transpose_single_column(const pooling_filter& filter) {
  const window_axis &x_axis = filter.x_axis, &y_axis = filter.y_axis;
  const auto is_column = [](const VELTNDArrayDescriptor& image) { return image.size[0] == 1 && image.stride[1] == 1; };
  // A column isn't processed as a row in two cases:
  // - Sums of four adjacent elements. In rows with fewer than 8 sums, their elements are added in pairs, but not in
  //   columns.
  // - A softmax, which is applied to each row.
  const bool has_paired_sums = filter.function->reduction && filter.function->reduction->is_sum &&
                               y_axis.window_size == 4 && y_axis.step == 4 && y_axis.out_size < 8;
  if (!is_column(filter.layer.i_desc) || !is_column(filter.layer.o_desc) || x_axis.window_size != 1 ||
      x_axis.padding_before != 0 || y_axis.out_size == 1 || has_paired_sums ||
      is_softmax(filter.layer.activation.function))
    return std::nullopt;
  pooling_filter transposed = filter;
  std::swap(transposed.y_axis, transposed.x_axis), std::swap(transposed.padded_width, transposed.padded_height);
  transposed.y_axis.step = 1;
  transpose_column_image(transposed.layer.i_desc), transpose_column_image(transposed.layer.o_desc);
  transposed.is_transposed = true;
  return transposed;
}

bool check_batch_strides(const pooling_filter& filter, const filter_call& call) {
  const auto check_stride = [](size_t batch_stride, const VELTNDArrayDescriptor& image, const char* name) {
    const size_t channel_stride = image.stride[2], channels = image.size[2];
    const auto item_size = checked_mul(channel_stride, channels);
    return (item_size && channels <= batch_stride && channel_stride <= batch_stride && *item_size <= batch_stride) ||
           report_failure<false>("VELT Pooling: %s batch stride doesn't make sense (%zu < %zu x %zu)", name,
                                 batch_stride, channel_stride, channels);
  };
  return call.batch_size < 2 || (check_stride(call.in_stride, filter.layer.i_desc, "input") &&
                                 check_stride(call.out_stride, filter.layer.o_desc, "output"));
}

}  // namespace velt
