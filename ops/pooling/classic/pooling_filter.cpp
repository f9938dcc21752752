#include "ops/pooling/classic/pooling_filter.h"

#include "foundation/element.h"
#include "foundation/element_access.h"
#include "foundation/filter_text.h"
#include "foundation/layout.h"
#include "foundation/legacy.h"
#include "kernels/activation/activation.h"

#include <algorithm>
#include <new>
#include <type_traits>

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

// The elements of pooling_layer_parameters::pad.
enum pad_index { pad_left, pad_right, pad_top, pad_bottom };

// Whether the padding is specified by `padding_x` and `padding_y`, and not by `pad`.
bool has_symmetric_padding(const pooling_layer_parameters& layer) {
  return layer.padding_x != 0 || layer.padding_y != 0;
}

// Moves the padding from `pad` to `padding_x` and `padding_y` if it is symmetric. Replaces steps and dilations of 0 by
// 1.
void normalize_parameters(pooling_layer_parameters& layer) {
  const bool are_pads_symmetric =
      layer.pad[pad_left] == layer.pad[pad_right] && layer.pad[pad_top] == layer.pad[pad_bottom];
  if (!has_symmetric_padding(layer) && are_pads_symmetric) {
    layer.padding_x = layer.pad[pad_left];
    layer.padding_y = layer.pad[pad_top];
    std::ranges::fill(layer.pad, 0);
  }
  for (uint64_t* value : {&layer.stride_x, &layer.stride_y, &layer.dilation_x, &layer.dilation_y})
    *value = std::max<uint64_t>(*value, 1);
}

// Returns false after logging an error if an image or a window is invalid. `function` may be null.
bool check_images(const pooling_layer_parameters& layer, const pooling_function* function) {
  if (!check_image(layer.i_desc, "VELT Pooling: input must be a 3D array\n",
                   "VELT Pooling: input descriptor is illegal"))
    return false;
  if (!check_image(layer.o_desc, "VELT Pooling: output must be a 3D array\n",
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
  const bool supports_dilation = function && function->index_use != pool_index_use::none;
  if (is_dilated && !supports_dilation)
    return report_failure<false>("VELT Pooling: dilation only supported for VELTPoolingFunctionMax/UnMax");
  return true;
}

text<120> format_padding(const pooling_layer_parameters& layer) {
  const bool has_no_padding = std::ranges::all_of(layer.pad, [](uint64_t size) { return size == 0; });
  if (has_symmetric_padding(layer) || has_no_padding)
    return text<120>("(%zu x %zu)", size_t(layer.padding_x), size_t(layer.padding_y));
  return text<120>("(left %zu right %zu up %zu down %zu)", size_t(layer.pad[pad_left]), size_t(layer.pad[pad_right]),
                   size_t(layer.pad[pad_top]), size_t(layer.pad[pad_bottom]));
}

// Whether all sizes, steps, dilations and paddings of the layer are below `size_limit`.
bool has_valid_sizes(const pooling_layer_parameters& layer) {
  const auto &in = layer.i_desc.size, &out = layer.o_desc.size;
  const uint64_t largest_value =
      std::max({in[0], in[1], out[0], out[1], layer.kernel_width, layer.kernel_height, layer.stride_x, layer.stride_y,
                layer.dilation_x, layer.dilation_y, layer.padding_x, layer.padding_y, std::ranges::max(layer.pad)});
  return largest_value < size_limit;
}

// Sets the window axes and the padded sizes of a pooling layer.
void set_axes_and_padding(pooling_filter& filter) {
  const pooling_layer_parameters& layer = filter.layer;
  const auto &in = layer.i_desc.size, &out = layer.o_desc.size;
  uint64_t left = layer.padding_x, right = left, top = layer.padding_y, bottom = top;
  if (!has_symmetric_padding(layer)) {
    left = layer.pad[pad_left];
    right = layer.pad[pad_right];
    top = layer.pad[pad_top];
    bottom = layer.pad[pad_bottom];
  }
  filter.padded_width = left + in[0] + right;
  filter.padded_height = top + in[1] + bottom;
  filter.x_axis = {.in_size = int64_t(in[0]), .out_size = int64_t(out[0]), .window_size = int64_t(layer.kernel_width),
                   .step = int64_t(layer.stride_x), .dilation = int64_t(layer.dilation_x),
                   .padding_before = int64_t(left)};
  filter.y_axis = {.in_size = int64_t(in[1]), .out_size = int64_t(out[1]), .window_size = int64_t(layer.kernel_height),
                   .step = int64_t(layer.stride_y), .dilation = int64_t(layer.dilation_y),
                   .padding_before = int64_t(top)};
}

// Checks the sizes of the images and windows, and sets those members of the layer that depend on them. Returns false
// and logs an error if the sizes are invalid. `original` has the steps that the caller specified, for the message.
bool check_and_set_sizes(pooling_filter& filter, const pooling_layer_parameters& original) {
  const pooling_layer_parameters& layer = filter.layer;
  const auto &in = layer.i_desc.size, &out = layer.o_desc.size;
  if (!has_valid_sizes(layer))
    return report_failure<false>(
        "VELT_POOLING: input size computation wraparound input (%zu x %zu), output (%zu x %zu), stride (%zu x %zu), "
        "padding %s",
        size_t(in[0]), size_t(in[1]), size_t(out[0]), size_t(out[1]), size_t(original.stride_x),
        size_t(original.stride_y), format_padding(layer).c_str());
  set_axes_and_padding(filter);
  if (!filter.function) return report_failure<false>("VELT_POOLING: invalid pooling function");
  const bool is_unpooling = filter.function->index_use == pool_index_use::reads;
  // Unpooling copies each element to the output that its index specifies, so the windows don't matter.
  if (is_unpooling) return true;

  // The last window may extend beyond the padded input, but must begin in it.
  const uint64_t min_width = (out[0] - 1) * layer.stride_x + 1, min_height = (out[1] - 1) * layer.stride_y + 1;
  if (min_width > filter.padded_width || min_height > filter.padded_height)
    return report_failure<false>(
        "VELT_POOLING: output(%zu x %zu) is larger than input(%zu x %zu) with padding%s.\n stride (%zu x %zu)\n",
        size_t(out[0]), size_t(out[1]), size_t(in[0]), size_t(in[1]), format_padding(layer).c_str(),
        size_t(original.stride_x), size_t(original.stride_y));
  return true;
}

// Returns true and logs an error if the layer is slow, and the caller has set the flag to refuse slow layers.
bool rejects_slow_path(const pooling_layer_parameters& layer, VELTFlags flags) {
  if (!(flags & VELTFlagsRefuseSlowPath)) return false;
  if (layer.stride_x > 2) return report_failure<true>("VELT_POOLING: slow path: stride not in {1,2}");
  if (layer.kernel_width < 2 || layer.kernel_width > 4)
    return report_failure<true>("VELT_POOLING: slow path: kernel size not in {2,3,4}");
  return false;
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
  static_assert(std::is_trivially_destructible_v<pooling_filter>, "only the memory is freed");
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

// Averages that exclude the padding: divides each sum by the number of the window's elements inside the input.
static void divide_by_taps_in_input(const pooling_filter& filter, float* sums, int64_t row) {
  const auto row_taps = static_cast<float>(taps_in_input(filter.y_axis, row).tap_count);
  for (int64_t i = 0; i < filter.x_axis.out_size; ++i) {
    const auto column_taps = static_cast<float>(taps_in_input(filter.x_axis, i).tap_count);
    sums[i] *= 1.0f / (row_taps * column_taps);
  }
}

// Averages of long windows: also excludes the padding, but rounds differently. The average of no elements is 0.
static void convert_sums_of_long_windows(const pooling_filter& filter, float* sums, int64_t row) {
  const int64_t window_elements = filter.x_axis.window_size * filter.y_axis.window_size;
  const float factor = 1.0f / static_cast<float>(window_elements);
  const int64_t row_taps = taps_in_input(filter.y_axis, row).tap_count;
  for (int64_t i = 0; i < filter.x_axis.out_size; ++i) {
    const int64_t taps = row_taps * taps_in_input(filter.x_axis, i).tap_count;
    if (taps == window_elements) sums[i] *= factor;
    else if (taps > 0) sums[i] /= static_cast<float>(taps);
    else sums[i] = 0;
  }
}

// Averages that include the padding: divides the sums of the windows in output row `row` by the size of a window. The
// last windows of an axis can reach beyond the end of the padding. Elements after this end aren't counted, so the
// averages of these windows are corrected by `clipped_window_factor`.
static void divide_by_padded_window_size(const pooling_filter& filter, float* sums, int64_t row) {
  const window_axis &x_axis = filter.x_axis, &y_axis = filter.y_axis;
  const float factor = 1.0f / static_cast<float>(x_axis.window_size * y_axis.window_size);
  const float row_factor = clipped_window_factor(y_axis, filter.padded_height, row);
  // The windows before `first_clipped` end within the padded row, so they only need the correction for rows.
  const int64_t last_position = static_cast<int64_t>(filter.padded_width) - x_axis.window_size;
  int64_t first_clipped = x_axis.out_size;
  while (first_clipped > 0 && (first_clipped - 1) * x_axis.step > last_position) --first_clipped;
  for (int64_t i = 0; i < first_clipped; ++i) sums[i] = sums[i] * factor * row_factor;
  for (int64_t i = first_clipped; i < x_axis.out_size; ++i)
    sums[i] = sums[i] * factor * clipped_window_factor(x_axis, filter.padded_width, i) * row_factor;
}

void pooling_filter::convert_sums_to_averages(float* sums, int64_t row) const {
  if (!function->includes_padding()) divide_by_taps_in_input(*this, sums, row);
  else if (has_long_windows()) convert_sums_of_long_windows(*this, sums, row);
  else divide_by_padded_window_size(*this, sums, row);
}

// Sets all members of a layer except for the bias. Returns false and logs an error if the caller's parameters are
// invalid.
static bool set_up_filter(pooling_filter& filter, const pooling_layer_parameters& caller_layer) {
  filter.layer = caller_layer;
  pooling_layer_parameters& layer = filter.layer;
  filter.function = find_pooling_function(layer.pooling_function);
  if (!check_images(layer, filter.function)) return false;
  normalize_parameters(layer);
  if (!check_and_set_sizes(filter, caller_layer)) return false;
  // If there is no padding, averages that include the padding must be bit-identical to averages that exclude it. So
  // both use the function that includes it.
  if (layer.pooling_function == VELTPoolingFunctionAvgE && !filter.has_padding())
    filter.function = find_pooling_function(VELTPoolingFunctionAvgI);
  if (!is_floating(layer.i_desc.data_type))
    return report_failure<false>("VELT_POOLING: supported input/output data types: float32 float16 bfloat16");
  if (!is_layer_activation(layer.activation.function))
    return report_failure<false>("VELT Pooling: unsupported activation function");
  if (rejects_slow_path(layer, filter.parameters.flags)) return false;
  if (has_usable_bias(layer)) {
    if (layer.bias.size[0] < filter.channels())
      return report_failure<false>("VELT Pooling: bias has fewer values than there are channels");
    if (!can_read_elements(layer.bias))
      return report_failure<false>("VELT Pooling: bias data type isn't supported");
  }
  return true;
}

// Converts the caller's bias to fp32, and stores it in `memory`.
static void copy_bias(pooling_filter& filter, float* memory) {
  VELTNDArrayDescriptor& bias = filter.layer.bias;
  for (size_t channel = 0; channel < filter.channels(); ++channel)
    memory[channel] = ndarray_get_float(bias, channel * bias.stride[0]);
  bias.data_type = VELTDataTypeFloat32;
  bias.stride[0] = 1;
  filter.bias = memory;
}

// Creates a pooling layer. Returns null and logs an error if the parameters are invalid or memory is exhausted. Also
// returns null if the caller only asks how much preallocated memory the layer needs. The layer and its bias are in one
// block of memory.
pooling_filter* pooling_filter_create(const pooling_layer_parameters* layer, const filter_parameters* parameters) {
  if (!layer) return report_failure<nullptr>("VELT Pooling: layer parameters is NULL\n");
  pooling_filter filter{};
  filter.type = filter_type::pooling;
  filter.parameters = copy_filter_parameters(parameters);
  if (!set_up_filter(filter, *layer)) return nullptr;

  const bool has_bias = has_usable_bias(filter.layer);
  const size_t bias_bytes = has_bias ? filter.channels() * sizeof(float) : 0;
  void* const memory = allocate_filter(filter.parameters, sizeof(pooling_filter) + bias_bytes);
  if (!memory) return nullptr;
  for (VELTNDArrayDescriptor* descriptor : {&filter.layer.i_desc, &filter.layer.o_desc, &filter.layer.bias})
    ndarray_fill_default_strides(*descriptor);
  if (has_bias) copy_bias(filter, reinterpret_cast<float*>(static_cast<std::byte*>(memory) + sizeof(pooling_filter)));
  filter.layer.bias.data = filter.bias;
  return new (memory) pooling_filter(filter);
}

// Creates a layer from the structs of the legacy interface, whose windows can't be dilated. Returns null and logs an
// error if the parameters are invalid or memory is exhausted.
pooling_filter* pooling_layer_from_legacy(const image_stack_descriptor& in, const image_stack_descriptor& out,
                                          const legacy_pooling_parameters& legacy,
                                          const filter_parameters* parameters) {
  if (in.channels != legacy.in_channels || in.channels != out.channels || in.channels != legacy.out_channels)
    return report_failure<nullptr>("VELT Pooling: input/output channel counts do not match");
  pooling_layer_parameters layer{.i_desc = image_stack_to_ndarray(in),
                                 .o_desc = image_stack_to_ndarray(out),
                                 .bias = legacy_data_to_ndarray(legacy.bias, VELTDataLayoutVector),
                                 .activation = legacy.activation,
                                 .pooling_function = legacy.pooling_function,
                                 .kernel_width = legacy.kernel_width,
                                 .kernel_height = legacy.kernel_height,
                                 .stride_x = legacy.stride_x,
                                 .stride_y = legacy.stride_y,
                                 .dilation_x = 1,
                                 .dilation_y = 1,
                                 .padding_x = legacy.padding_x,
                                 .padding_y = legacy.padding_y,
                                 .pad = {}};
  layer.bias.size[0] = in.channels;
  layer.bias.stride[0] = 1;
  return pooling_filter_create(&layer, parameters);
}

void transpose_column_image(VELTNDArrayDescriptor& image) {
  std::swap(image.size[0], image.size[1]);
  image.stride[0] = image.stride[1];
  image.stride[1] *= image.size[0];
}

// Whether a layer with a single column can process it as a row.
static bool can_transpose_column(const pooling_filter& filter) {
  const window_axis &x_axis = filter.x_axis, &y_axis = filter.y_axis;
  const auto is_packed_column = [](const VELTNDArrayDescriptor& image) {
    return image.size[0] == 1 && image.stride[1] == 1;
  };
  const bool has_single_column = is_packed_column(filter.layer.i_desc) && is_packed_column(filter.layer.o_desc) &&
                                 x_axis.window_size == 1 && x_axis.padding_before == 0;
  if (!has_single_column || y_axis.out_size == 1) return false;
  // In rows with fewer than 8 sums of four adjacent elements, the elements are added in pairs, but not in columns (see
  // `pooling_plan::adds_pairs`). So the last bits of these sums would change.
  const bool is_sum = filter.function->reduction && filter.function->reduction->is_sum;
  const bool has_paired_sums = is_sum && y_axis.window_size == 4 && y_axis.step == 4 && y_axis.out_size < 8;
  // A softmax is applied to each row.
  return !has_paired_sums && !is_softmax(filter.layer.activation.function);
}

std::optional<pooling_filter> transpose_single_column(const pooling_filter& filter) {
  if (!can_transpose_column(filter)) return std::nullopt;
  pooling_filter transposed = filter;
  std::swap(transposed.y_axis, transposed.x_axis);
  std::swap(transposed.padded_width, transposed.padded_height);
  transposed.y_axis.step = 1;
  transpose_column_image(transposed.layer.i_desc);
  transpose_column_image(transposed.layer.o_desc);
  transposed.is_transposed = true;
  return transposed;
}

// Returns true if the distance between batch items is at least the size of an image. Otherwise logs an error and
// returns false.
static bool check_batch_stride(size_t batch_stride, const VELTNDArrayDescriptor& image, const char* name) {
  const size_t channel_stride = image.stride[2], channels = image.size[2];
  const std::optional<size_t> item_size = checked_mul(channel_stride, channels);
  if (item_size && std::max({channels, channel_stride, *item_size}) <= batch_stride) return true;
  return report_failure<false>("VELT Pooling: %s batch stride doesn't make sense (%zu < %zu x %zu)", name, batch_stride,
                               channel_stride, channels);
}

size_t count_rows_per_argmax_call(const pooling_filter& filter) {
  constexpr int64_t max_offset_count = 1024;
  return size_t(std::clamp<int64_t>(max_offset_count / filter.x_axis.out_size, 1, filter.y_axis.out_size));
}

bool check_batch_strides(const pooling_filter& filter, const filter_call& call) {
  if (call.batch_size < 2) return true;
  return check_batch_stride(call.in_stride, filter.layer.i_desc, "input") &&
         check_batch_stride(call.out_stride, filter.layer.o_desc, "output");
}

}  // namespace velt
