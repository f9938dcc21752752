#include "kernels/convolution/convolution.h"

#include "foundation/checked.h"
#include "foundation/config.h"
#include "foundation/element.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/base_tiled_convolution.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/convolution/weights.h"
#include "platform/parallel.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace velt {

void* image_planes::element_ptr(size_t image, size_t channel, size_t row, size_t column, size_t slice) const {
  const ptrdiff_t offset = static_cast<ptrdiff_t>(image) * image_stride +
                           static_cast<ptrdiff_t>(channel) * channel_stride +
                           static_cast<ptrdiff_t>(slice) * slice_stride + static_cast<ptrdiff_t>(row) * row_stride +
                           static_cast<ptrdiff_t>(column) * column_stride;
  return static_cast<std::byte*>(data) + offset * static_cast<ptrdiff_t>(element_bytes(type));
}

image_planes make_contiguous_planes(const float* data, size_t channels, int64_t height, int64_t width) {
  const ptrdiff_t plane_stride = height * width;
  return {.data = const_cast<float*>(data),
          .type = VELTDataTypeFloat32,
          .image_stride = static_cast<ptrdiff_t>(channels) * plane_stride,
          .channel_stride = plane_stride,
          .row_stride = width};
}

void image_planes::write_row(const element_conversion& from_fp32, const float* values, size_t n, void* out) const {
  write_fp32_row(from_fp32, values, n, out, column_stride);
}

namespace {

bool has_empty_output(const convolution& conv) {
  return conv.images == 0 || conv.groups == 0 || conv.output_channels == 0 || conv.z_axis.out_size <= 0 ||
         conv.y_axis.out_size <= 0 || conv.x_axis.out_size <= 0;
}

// Whether 32 bits are enough for the offsets of all elements in a weight panel, and in the smallest part of the input
// that algorithms copy to a buffer at a time.
bool can_use_int32_offsets(const convolution& conv) {
  constexpr int64_t max_int32 = std::numeric_limits<int32_t>::max();
  const auto fits_int32 = [](std::initializer_list<int64_t> factors) {
    std::optional<int64_t> product = 1;
    for (const int64_t factor : factors) product = checked_mul(product, factor);
    return product && *product <= max_int32;
  };
  const auto channels = static_cast<int64_t>(conv.input_channels);
  const int64_t largest_size = std::max({channels, conv.x_axis.step, conv.y_axis.window_size, conv.x_axis.window_size,
                                         conv.y_axis.dilation, conv.x_axis.dilation});
  if (largest_size > max_int32 / 32) return false;       // the sizes below could overflow even 64 bits
  const int64_t staged_columns = int64_t{narrow_tile_columns} * conv.x_axis.step + window_span(conv.x_axis);
  const int64_t position_stride = channels + int64_t{position_padding};
  return fits_int32({conv.y_axis.window_size, conv.x_axis.window_size, channels, int64_t{panel_width}}) &&
         fits_int32({window_span(conv.y_axis), staged_columns, position_stride});
}

bool has_padding(const window_axis& axis) { return axis.padding_before > 0 || padding_after(axis) > 0; }

// Whether padding * weight may differ from 0, because the input is padded and a weight is infinite or NaN.
bool can_padding_produce_nan(const convolution& conv) {
  if (!has_padding(conv.z_axis) && !has_padding(conv.y_axis) && !has_padding(conv.x_axis)) return false;
  const float* const weights_end = group_weights(conv, conv.groups);
  return !std::all_of(conv.weights, weights_end, [](float weight) { return std::isfinite(weight); });
}

// Normalizes the results of algorithms without the trait `applies_normalization`.
void normalize_planes(const convolution& conv) {
  if (!conv.normalization) return;
  const size_t channels = conv.all_output_channels();
  parallel_apply(conv.images * channels, conv.threads, [&](size_t plane, size_t) {
    const size_t image = plane / channels, channel = plane % channels;
    apply_normalization(conv, channel, output_ptr(conv, image, channel), conv.output_plane_size());
  });
}

// Whether to compute dilated rows as several convolutions without row dilation. This is faster if the input rows
// between the rows of a window would evict the window's rows from the caches.
bool should_split_dilated_rows(const convolution& conv) {
  const window_axis& y_axis = conv.y_axis;
  const bool has_dilated_rows = y_axis.dilation > 1 && y_axis.window_size > 1 && y_axis.out_size > 1;
  if (!has_dilated_rows || y_axis.step != 1) return false;
  if (has_input_dilation(conv) || conv.normalization || is_3d(conv)) return false;
  constexpr float max_cached_floats = 1 << 16;
  const float floats_under_window =
      static_cast<float>(window_span(y_axis) * conv.x_axis.in_size) * static_cast<float>(conv.input_channels);
  return floats_under_window > max_cached_floats;
}

// Computes a layer without weights: each result is activation(bias).
void fill_outputs_with_bias(const convolution& conv) {
  const element_conversion from_fp32(VELTDataTypeFloat32, conv.output.type);
  const size_t channels = conv.all_output_channels(), height = conv.output_height(), width = conv.output_width();
  parallel_apply(conv.images * channels, conv.threads, [&](size_t plane, size_t) {
    const size_t image = plane / channels, channel = plane % channels;
    auto* const row_values = static_cast<float*>(thread_scratch(width * sizeof(float)));
    std::fill_n(row_values, width, channel_initial_sum(conv, channel));
    apply_bias_and_activation(row_values, conv.activation, width, final_bias(conv, channel));
    for (size_t y = 0; y < height; ++y)
      conv.output.write_row(from_fp32, row_values, width, output_ptr(conv, image, channel, y));
  });
}

// Returns the convolution that computes some of the output rows phase, phase + dilation, phase + 2 * dilation, ...
// These rows only use every `dilation`-th input row, so this convolution has no row dilation. `phase_rows` counts the
// output rows of the phase.
convolution extract_phase_rows(const convolution& conv, size_t phase, range phase_rows) {
  const int64_t dilation = conv.y_axis.dilation;
  const size_t first_output = phase + phase_rows.begin * static_cast<size_t>(dilation);
  const auto [phase_axis, first_input] = extract_undilated_phase(conv.y_axis, static_cast<int64_t>(first_output));
  convolution phase_conv = conv;
  phase_conv.y_axis = phase_axis;
  phase_conv.y_axis.out_size = static_cast<int64_t>(phase_rows.size());
  if (phase_axis.in_size > 0)
    phase_conv.input.data = conv.input.element_ptr(0, 0, static_cast<size_t>(first_input));
  phase_conv.input.row_stride *= dilation;
  phase_conv.output.data = conv.output.element_ptr(0, 0, first_output);
  phase_conv.output.row_stride *= dilation;
  phase_conv.threads = 1;
  return phase_conv;
}

}  // namespace

constexpr convolution_algorithm bias_only = {
    .name = "only biases",
    .compute = fill_outputs_with_bias,
    .traits = supports_all,
    .supports_shape = [](const convolution& conv) { return conv.weights_per_output() == 0; }};

// Calls convolve_phase for the whole layer, or, if should_split_dilated_rows, for some output rows of a phase in each
// task. The output rows of a phase only use every `dilation`-th input row, so they are a layer without row dilation.
void convolve_dilation_phases(const convolution& conv, void (*convolve_phase)(const convolution&)) {
  if (!should_split_dilated_rows(conv)) return convolve_phase(conv);
  const auto dilation = static_cast<size_t>(conv.y_axis.dilation);
  const size_t height = conv.output_height(), phase_count = std::min(dilation, height);
  const size_t threads = available_threads(resolve_thread_count(conv.threads));
  // Phase i has the output rows i, i + dilation, i + 2 * dilation, ... If there are few phases, splits them into chunks
  // of rows, so that each thread gets about two.
  const size_t chunks_per_phase =
      threads == 1 ? 1 : std::clamp<size_t>(2 * threads / phase_count, 1, height / phase_count);
  parallel_apply(phase_count * chunks_per_phase, conv.threads, [&](size_t i, size_t) {
    const size_t phase = i % phase_count, chunk = i / phase_count;
    const size_t rows_in_phase = (height - phase - 1) / dilation + 1;
    const range phase_rows = even_chunk(rows_in_phase, chunk, chunks_per_phase);
    if (phase_rows.begin < phase_rows.end) convolve_phase(extract_phase_rows(conv, phase, phase_rows));
  });
}

namespace {

// Removes the input elements before the first window from an axis, and returns their number.
size_t crop_axis(window_axis& axis) {
  const int64_t unused_elements = std::clamp<int64_t>(-axis.padding_before, 0, axis.in_size);
  axis.in_size -= unused_elements;
  axis.padding_before += unused_elements;
  return static_cast<size_t>(unused_elements);
}

// Removes the input rows and columns that precede the first window, since a simpler algorithm may support the remaining
// convolution.
void crop_unused_input(convolution& conv) {
  if (has_input_dilation(conv)) return;
  const size_t unused_rows = crop_axis(conv.y_axis), unused_columns = crop_axis(conv.x_axis);
  conv.input.data = conv.input.element_ptr(0, 0, unused_rows, unused_columns);
}

// Converts a volume to an image with one row per slice, if the kernel is 1 x 1 within a slice. The weights keep their
// layout, since kernels have one weight per slice. Only converts volumes whose products are then added in the same order
// as before.
void convert_slices_to_rows(convolution& conv) {
  const auto is_identity = [](const window_axis& axis) {
    return axis.window_size == 1 && axis.step == 1 && axis.padding_before == 0 && axis.out_size == axis.in_size;
  };
  const auto has_contiguous_slices = [&](const image_planes& planes) {
    return planes.row_stride == conv.x_axis.in_size * planes.column_stride;
  };
  if (!is_3d(conv) || conv.has_weight_panels) return;
  // Unless they become rows, the slices of a kernel count as input channels. Other orders add these differently.
  const bool keeps_order =
      conv.accumulation == accumulation_order::channel_row_column && conv.initial_sum != sum_start::bias_by_channel;
  if (!keeps_order) return;
  if (!is_identity(conv.y_axis) || !is_identity(conv.x_axis)) return;
  if (!has_contiguous_slices(conv.input) || !has_contiguous_slices(conv.output)) return;
  const int64_t slice_size = conv.y_axis.in_size * conv.x_axis.in_size;
  conv.x_axis.in_size = slice_size;
  conv.x_axis.out_size = slice_size;
  conv.y_axis = conv.z_axis;
  conv.z_axis = {};
  conv.input.row_stride = conv.input.slice_stride;
  conv.output.row_stride = conv.output.slice_stride;
}

// Converts images with a single column to images with a single row, since the algorithms are optimized for long rows.
// The weights keep their layout, since kernels have a single column.
void transpose_single_column(convolution& conv) {
  const window_axis& x_axis = conv.x_axis;
  const bool has_single_column =
      x_axis.in_size == 1 && x_axis.out_size == 1 && x_axis.window_size == 1 && x_axis.padding_before == 0;
  const bool is_contiguous = conv.input.row_stride == 1 && conv.output.row_stride == 1;
  if (!has_single_column || !is_contiguous || conv.y_axis.out_size == 1) return;
  if (is_3d(conv) || conv.sparse || conv.accumulation == accumulation_order::by_position) return;
  // The outer loop over the kernel rows becomes one over the columns.
  if (conv.accumulation == accumulation_order::row_channel_column)
    conv.accumulation = accumulation_order::row_column_channel;
  std::swap(conv.y_axis, conv.x_axis);
  std::swap(conv.input_row_dilation, conv.input_column_dilation);
  conv.input.column_stride = 1;
  conv.input.row_stride = undilated_length(conv.x_axis, conv.input_column_dilation);
  conv.output.column_stride = 1;
  conv.output.row_stride = conv.x_axis.out_size;
}

// If several algorithms without `estimate_time` support a layer, `convolve` chooses the first of them. bias_only has to
// be the first one, since most others need at least one weight for each result.
constexpr const convolution_algorithm* all_algorithms[] = {
    &bias_only, &without_padding, &sparse, &winograd, &small_kernels, &many_outputs, &few_outputs_fused, &few_outputs,
    &pointwise, &depthwise, &interleaved, &single_windows, &upsampling, &large_input_dilation, &few_elements,
    &separate_phases, &phases_as_channels};

}  // namespace

algorithm_list convolution_algorithms() { return all_algorithms; }

// Each step results in an equivalent convolution, which the next steps may be able to simplify further. uses_winograd
// and has_small_kernel_order request a special algorithm. They are cleared at the end if it doesn't support the layer.
convolution simplify_convolution(const convolution& original) {
  convolution conv = original;
  crop_unused_input(conv);
  convert_slices_to_rows(conv);
  // The step is irrelevant for a single window.
  if (conv.y_axis.out_size == 1) conv.y_axis.step = 1;
  if (conv.x_axis.out_size == 1) conv.x_axis.step = 1;
  // Each output slice becomes an image, and each slice of a window becomes an input channel. input_ptr and output_ptr
  // convert their indices back, for which they use z_axis. So z_axis mustn't change after this step.
  conv.images *= static_cast<size_t>(conv.z_axis.out_size);
  conv.input_channels *= static_cast<size_t>(conv.z_axis.window_size);
  // Replaces accumulation_order::by_position by a single order, if all results of this layer have the same one.
  conv.accumulation = find_uniform_order(conv);
  transpose_single_column(conv);
  conv.uses_winograd = conv.uses_winograd && winograd.supports(conv);
  conv.has_small_kernel_order = conv.has_small_kernel_order && small_kernels.supports(conv);
  return conv;
}

// Returns the algorithm with the shortest estimated time, among those that support the layer: its shape, and its
// special cases (`required`), such as dilated input or packed weights.
const convolution_algorithm& fastest_algorithm(const convolution& conv, algorithm_list algorithms) {
  const convolution_algorithm* fastest = &many_outputs;   // default, which supports all layers
  const layer_size size(conv);
  const uint8_t required = required_traits(conv);
  float min_time = std::numeric_limits<float>::infinity();
  for (const convolution_algorithm* algorithm : algorithms) {
    if (!algorithm->supports(conv, required)) continue;
    if (!algorithm->estimate_time) return *algorithm;    // the layer requests this algorithm
    const float time = algorithm->estimate_time(conv, size);
    if (time < min_time) {
      min_time = time;
      fastest = algorithm;
    }
  }
  return *fastest;
}

size_t packed_weight_floats(const convolution& original) {
  convolution simplified_conv = simplify_convolution(original);
  simplified_conv.skips_padding = false;                 // ignored, since it depends on the values of the weights
  // the fastest algorithm if the weights aren't packed yet
  const convolution_algorithm& algorithm = fastest_algorithm(simplified_conv);
  const bool is_faster_with_panels = &algorithm == &few_elements ? !prefers_unpacked_weights(original)
                                                                 : algorithm.has_traits(uses_weight_panels);
  if (!is_faster_with_panels) return 0;
  return original.groups * ceil_div(original.output_channels, panel_width) * panel_scratch_floats(original);
}

// Computes a layer by the given algorithm, which has to support it, and normalizes the results.
void convolve_with(const convolution_algorithm& algorithm, const convolution& conv) {
  // Packs the weights once if the algorithm would otherwise pack them several times: for each image, or for each of the
  // convolutions that dilated rows are split into.
  const bool uses_weights_repeatedly = conv.images > 1 || should_split_dilated_rows(conv);
  if (algorithm.has_traits(uses_weight_panels) && !conv.has_weight_panels && uses_weights_repeatedly) {
    float_buffer panels;
    return convolve_with(algorithm, with_packed_weights(conv, panels));
  }
  if (conv.accumulation == accumulation_order::by_position) {
    // Some results need another order of addition than others, and `algorithm` only supports a single order. So the
    // layer is split into several convolutions, each with its own fastest algorithm.
    convolve_with_mixed_orders(conv);
    return normalize_planes(conv);
  }
  algorithm.compute(conv);
  if (!algorithm.has_traits(applies_normalization)) normalize_planes(conv);
}

// Returns -1 if the layer is too large for 32-bit offsets.
int convolve(const convolution& original) {
  if (has_empty_output(original)) return 0;
  // Larger values could overflow the number of input channels that simplify_convolution computes.
  constexpr int64_t max_int32 = std::numeric_limits<int32_t>::max();
  if (original.z_axis.window_size > max_int32 || original.input_channels > size_t{max_int32}) return -1;
  convolution simplified_conv = simplify_convolution(original);
  if (!can_use_int32_offsets(simplified_conv)) return -1;
  // If all weights are finite, products with padding are 0. Then a fast algorithm may compute them.
  simplified_conv.skips_padding = simplified_conv.skips_padding && can_padding_produce_nan(simplified_conv);
  convolve_with(fastest_algorithm(simplified_conv), simplified_conv);
  return 0;
}

}  // namespace velt
