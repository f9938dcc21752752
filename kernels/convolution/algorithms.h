// The convolution algorithms, and functions that several algorithms share. All algorithms except Winograd's return
// results with the same bits.
#pragma once

#include "foundation/call_memory.h"
#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/loop_nest.h"
#include "kernels/convolution/input_dilation.h"
#include "kernels/convolution/term_kernels.h"

#include <algorithm>
#include <array>
#include <limits>
#include <span>

namespace velt {

// The sizes of a convolution layer. They are floats, since time estimates multiply them, and products of integers could
// overflow.
struct layer_size {
  float images_times_groups, groups, input_channels, output_channels;
  float panels, output_rows, output_positions;           // panels: weight panels of a group; output_positions: output
                                                         // rows * output columns
  // Weights of an output channel. This is also the number of multiply-accumulates (MACs) per result.
  float weights_per_output;
  float floats_to_pack;                                  // floats of all panels to pack; 0 if they are packed already

  explicit layer_size(const convolution& conv)
      : images_times_groups(static_cast<float>(conv.images * conv.groups)), groups(static_cast<float>(conv.groups)),
        input_channels(static_cast<float>(conv.input_channels)),
        output_channels(static_cast<float>(conv.output_channels)),
        panels(static_cast<float>((conv.output_channels + panel_width - 1) / panel_width)),
        output_rows(static_cast<float>(conv.y_axis.out_size)),
        output_positions(output_rows * static_cast<float>(conv.x_axis.out_size)),
        weights_per_output(static_cast<float>(conv.weights_per_output())),
        floats_to_pack(conv.has_weight_panels ? 0 : groups * panels * panel_width * weights_per_output) {}
};

// Returns the estimated time in nanoseconds for copying input rows to fp32 rows. With a column step of n, the copy
// reads every n-th element:
// - fp32 elements are copied by vector instructions if the step is 1 or 2, or if the step is 4 and the rows are long.
// - Other fp32 elements are copied one by one.
// - Elements of other types are converted first.
inline float estimate_copy_time(const convolution& conv, float call_count, float row_count, float element_count) {
  constexpr float call_time = 41, strided_conversion_time_per_row = 10;
  constexpr float vectorized_element_time = 0.04f, scalar_element_time = 0.46f;
  const int64_t column_step = conv.x_axis.step;
  const bool needs_conversion = conv.input.type != VELTDataTypeFloat32;
  const bool has_long_rows = conv.x_axis.out_size >= int64_t{positions_per_block};
  const bool is_vectorized = needs_conversion || column_step <= 2 || (column_step == 4 && has_long_rows);
  const float row_time = needs_conversion && column_step > 1 ? strided_conversion_time_per_row : 0;
  const float element_time = is_vectorized ? vectorized_element_time : scalar_element_time;
  return call_time * call_count + row_time * row_count + element_time * element_count;
}

constexpr bool is_3d(const convolution& conv) {
  return conv.z_axis.in_size != 1 || conv.z_axis.out_size != 1 || conv.z_axis.window_size != 1 ||
         conv.z_axis.padding_before != 0;
}

// The special cases that an algorithm supports. `convolve` only calls an algorithm that supports all special cases of a
// layer.
enum algorithm_traits : uint8_t {
  supports_input_dilation = 1 << 0,
  supports_3d = 1 << 1,                  // 3D convolutions, in the 2D form that `simplify_convolution` returns
  supports_initial_bias = 1 << 2,        // sums that start with the bias instead of 0
  supports_transposed_weights = 1 << 3,  // weights as described at convolution::has_transposed_weights
  supports_weight_panels = 1 << 4 | supports_transposed_weights,  // weights packed in panels
  // All special cases. many_outputs has to support them, since it computes the layers that no other algorithm supports.
  supports_all = supports_input_dilation | supports_3d | supports_initial_bias | supports_weight_panels,
  // reads weight panels; weights in another layout are packed first
  uses_weight_panels = 1 << 5 | supports_weight_panels,
  applies_normalization = 1 << 6         // normalizes its results itself; otherwise convolve_with does
};
constexpr uint8_t required_traits(const convolution& conv) {
  uint8_t traits = 0;
  if (has_input_dilation(conv)) traits |= supports_input_dilation;
  if (is_3d(conv)) traits |= supports_3d;
  if (conv.initial_sum != sum_start::zero) traits |= supports_initial_bias;
  if (conv.has_weight_panels) traits |= supports_weight_panels;
  else if (conv.has_transposed_weights) traits |= supports_transposed_weights;
  return traits;
}

// A convolution algorithm. `convolve` chooses the algorithm with the shortest estimated time from a table in
// convolution.cpp. Each algorithm is defined at the end of its file.
struct convolution_algorithm {
  const char* name;
  void (*compute)(const convolution&);                   // throws std::bad_alloc if memory is exhausted
  uint8_t traits = 0;
  // Returns the estimated time of one thread in nanoseconds. `./dev bench kernels_convolution` checks the numbers in
  // these functions: it reports how often the chosen algorithm is the fastest one.
  //
  // Null for algorithms that a member of `convolution` requests, such as `uses_winograd`: `convolve` then chooses the
  // algorithm for each layer that it supports, without comparing times. If the member can also be set for other layers,
  // `simplify_convolution` has to clear it there. Otherwise, separate_phases and phases_as_channels can call this null
  // pointer: they copy a layer with dilated input, remove the dilation, and estimate the time of the copy.
  float (*estimate_time)(const convolution&, const layer_size&) = nullptr;
  bool (*supports_shape)(const convolution&) = nullptr;  // null if all shapes are supported

  bool has_traits(uint8_t required) const { return (traits & required) == required; }
  bool supports(const convolution& conv, uint8_t required) const {
    return has_traits(required) && (!supports_shape || supports_shape(conv));
  }
  bool supports(const convolution& conv) const { return supports(conv, required_traits(conv)); }
};
// Constructs a T for a convolution, and calls its run().
template <class T> void construct_and_run(const convolution& conv) { T(conv).run(); }

// Algorithms that a member of `convolution` requests, such as `uses_winograd`, and `bias_only` for layers without
// weights.
extern const convolution_algorithm bias_only, without_padding, sparse, winograd, small_kernels;
extern const convolution_algorithm many_outputs;         // has output channels in the SIMD lanes
extern const convolution_algorithm few_outputs_fused, few_outputs;  // have output positions in the SIMD lanes
extern const convolution_algorithm interleaved;          // has groups in the SIMD lanes
extern const convolution_algorithm pointwise, depthwise, single_windows, upsampling, large_input_dilation, few_elements;
// These algorithms split a layer with dilated input into convolutions without input dilation.
extern const convolution_algorithm separate_phases, phases_as_channels;

// Whether the window has at least 16 times as many taps as the input plane has elements.
inline bool is_mostly_padding(const convolution& conv) {
  return conv.y_axis.window_size * conv.x_axis.window_size >= 16 * conv.y_axis.in_size * conv.x_axis.in_size;
}
// Estimates the fraction of a window's taps that read the input instead of the padding, as an average over all windows.
// Assumes that min(window_size, out_size / dilation) windows read each input element. Returns 1 if the window isn't
// longer than the input.
inline float estimate_non_padding_tap_fraction(const window_axis& axis) {
  if (axis.window_size <= axis.in_size) return 1;
  return static_cast<float>(axis.in_size) /
         static_cast<float>(std::max(axis.window_size * axis.dilation, axis.out_size));
}

using algorithm_list = std::span<const convolution_algorithm* const>;
algorithm_list convolution_algorithms();
const convolution_algorithm& fastest_algorithm(const convolution& conv,
                                               algorithm_list algorithms = convolution_algorithms());
void convolve_with(const convolution_algorithm& algorithm, const convolution& conv);

// Converts a convolution to the equivalent one that the algorithms compute. Converts 3D convolutions to 2D: each output
// slice becomes an image, and each slice of a window becomes an input channel. `images` and `input_channels` include
// these images and channels.
convolution simplify_convolution(const convolution& original);

// accumulation_order::by_position uses two orders of addition, depending on the position of the result. The algorithms
// only support a single order for all results.
// - find_uniform_order returns the order of all results, or by_position if the results of this layer need both orders.
// - convolve_with_mixed_orders computes a layer that needs both orders, by several convolutions with a single order.
accumulation_order find_uniform_order(const convolution& conv);
void convolve_with_mixed_orders(const convolution& conv);

// Whether the kernel is 1 x 1 and the input isn't padded, so that a result depends on a single input position.
constexpr bool is_pointwise(const convolution& conv) {
  const auto has_single_tap = [](const window_axis& axis) {
    return axis.window_size == 1 && axis.padding_before == 0 && padding_after(axis) == 0;
  };
  return has_single_tap(conv.z_axis) && has_single_tap(conv.y_axis) && has_single_tap(conv.x_axis);
}

// How a kernel applies an activation to sums in registers.
struct kernel_activation {
  bool is_supported = false;             // whether the kernel can apply the activation
  bool is_clamped = false;               // clamps the sums to [0, max_value]; otherwise they stay unchanged
  float max_value = std::numeric_limits<float>::infinity();
};
constexpr kernel_activation kernel_activation_of(const VELTActivation& activation) {
  switch (activation.function) {
    case VELTActivationFunctionIdentity: return {.is_supported = true};
    case VELTActivationFunctionReLU: return {.is_supported = true, .is_clamped = true};
    case VELTActivationFunctionReLU6: return {.is_supported = true, .is_clamped = true, .max_value = 6};
    default: return {};
  }
}

// has_fusible_epilogue: whether kernels can apply the activation to sums in registers, and the rows of the output are
// contiguous. can_store_directly: whether kernels can also store the results in the output, because it is fp32.
constexpr bool has_fusible_epilogue(const convolution& conv) {
  return kernel_activation_of(conv.activation).is_supported && conv.output.column_stride == 1 &&
         conv.output.channel_stride >= 0;
}
constexpr bool can_store_directly(const convolution& conv) {
  return has_fusible_epilogue(conv) && conv.output.type == VELTDataTypeFloat32;
}

// A phase of a dilated axis, as an axis without dilation. `first_input` is the index of its first element in the
// original input.
struct undilated_phase { window_axis axis; int64_t first_input; };
// Returns the outputs first_output, first_output + dilation, ... of a dilated axis, which only use every `dilation`-th
// input element, as an axis without dilation. With a dilation of 2 and 3 taps, for example, output 0 uses the inputs 0,
// 2 and 4, and output 2 uses 2, 4 and 6. The step has to be 1, unless the dilation is 1 and first_output is 0.
constexpr undilated_phase extract_undilated_phase(const window_axis& axis, int64_t first_output) {
  const int64_t window_start = first_output - axis.padding_before;
  const int64_t first_input = positive_modulo(window_start, axis.dilation);
  // Returns how many of the elements first, first + dilation, first + 2 * dilation, ... precede `end`.
  const auto count_phase_elements = [&](int64_t first, int64_t end) {
    return std::max<int64_t>(0, (end - first + axis.dilation - 1) / axis.dilation);
  };
  return {.axis = {.in_size = count_phase_elements(first_input, axis.in_size),
                   .out_size = count_phase_elements(first_output, axis.out_size),
                   .window_size = axis.window_size,
                   .step = axis.step,
                   .padding_before = (first_input - window_start) / axis.dilation},
          .first_input = first_input};
}

// Restricts an axis to some of its outputs.
constexpr void restrict_outputs(window_axis& axis, range outputs) {
  axis.padding_before -= static_cast<int64_t>(outputs.begin) * axis.step;
  axis.out_size = static_cast<int64_t>(outputs.size());
}

// Computes a convolution by calls of `convolve_phase`. If the kernel's rows are dilated by n and it is faster, splits
// the convolution into n convolutions without row dilation, each for every n-th output row, and computes them in
// parallel. Otherwise, calls `convolve_phase` once for the whole convolution.
void convolve_dilation_phases(const convolution& conv, void (*convolve_phase)(const convolution&));

// input_ptr and output_ptr return the address of an element. Both take the indices of the 2D convolution that
// `simplify_convolution` returns for a 3D one: `image_and_slice` is image * output slices + output slice, and
// `channel_and_slice` is input channel * window slices + window slice. Channels are counted over all groups. input_ptr
// returns null if the slice is in the padding.
inline const void* input_ptr(const convolution& conv, size_t image_and_slice, size_t channel_and_slice, size_t y,
                             size_t x) {
  if (!is_3d(conv)) return conv.input.element_ptr(image_and_slice, channel_and_slice, y, x);
  const window_axis& z_axis = conv.z_axis;
  const auto output_slices = static_cast<size_t>(z_axis.out_size);
  const auto window_slices = static_cast<size_t>(z_axis.window_size);
  const auto output_slice = static_cast<int64_t>(image_and_slice % output_slices);
  const auto window_slice = static_cast<int64_t>(channel_and_slice % window_slices);
  const int64_t input_slice = output_slice * z_axis.step - z_axis.padding_before + window_slice * z_axis.dilation;
  if (input_slice < 0 || input_slice >= z_axis.in_size) return nullptr;
  return conv.input.element_ptr(image_and_slice / output_slices, channel_and_slice / window_slices, y, x,
                                static_cast<size_t>(input_slice));
}
inline void* output_ptr(const convolution& conv, size_t image_and_slice, size_t channel, size_t y = 0, size_t x = 0) {
  const auto output_slices = static_cast<size_t>(conv.z_axis.out_size);
  if (output_slices == 1) return conv.output.element_ptr(image_and_slice, channel, y, x);
  return conv.output.element_ptr(image_and_slice / output_slices, channel, y, x, image_and_slice % output_slices);
}

// Splits the linear index of a parallel loop into the indices of the nested loops that it stands for, outermost loop
// first. `counts` are the numbers of iterations of these loops. For example, index 5 of 2 x 3 iterations is {1, 2}.
template <size_t N> constexpr std::array<size_t, N> unravel_index(size_t linear_index, const size_t (&counts)[N]) {
  std::array<size_t, N> indices{};
  for (size_t i = N - 1; i > 0; --i) {
    indices[i] = linear_index % counts[i];
    linear_index /= counts[i];
  }
  indices[0] = linear_index;
  return indices;
}

// Returns the chunk with index `chunk` if `total` elements are split into chunks of `chunk_size` elements. The last
// chunk may be smaller.
constexpr range fixed_size_chunk(size_t total, size_t chunk, size_t chunk_size) {
  return {chunk * chunk_size, std::min(total, (chunk + 1) * chunk_size)};
}

// Calls visit_weight(input channel, kernel row, kernel column) for each weight of an output channel, in the order in
// which its products are added. Algorithms never pass by_position: convolve_with replaces it by the two orders that it
// stands for.
template <class F> void for_each_weight(const convolution& conv, accumulation_order order, F&& visit_weight) {
  const size_t height = conv.kernel_height(), width = conv.kernel_width(), channels = conv.input_channels;
  switch (order) {
    case accumulation_order::row_column_channel:
      for (size_t y = 0; y < height; ++y)
        for (size_t x = 0; x < width; ++x)
          for (size_t c = 0; c < channels; ++c) visit_weight(c, y, x);
      return;
    case accumulation_order::channel_row_column:
      for (size_t c = 0; c < channels; ++c)
        for (size_t y = 0; y < height; ++y)
          for (size_t x = 0; x < width; ++x) visit_weight(c, y, x);
      return;
    case accumulation_order::by_position:
    case accumulation_order::row_channel_column:
      for (size_t y = 0; y < height; ++y)
        for (size_t c = 0; c < channels; ++c)
          for (size_t x = 0; x < width; ++x) visit_weight(c, y, x);
  }
}

// Repeats the last MAC of a list mac_prefetch_distance times, since kernels prefetch the operands of later MACs.
inline void pad_for_prefetching(call_vector<mac_offsets>& mac_list) {
  const mac_offsets last_mac = mac_list.back();
  for (size_t i = 0; i < mac_prefetch_distance; ++i) mac_list.push_back(last_mac);   // GCC 12 compiles `insert` badly
}

// Calls visit_sum(index of the first MAC, number of MACs) for each partial sum of a result: one for each input channel
// with sum_start::bias_by_channel, otherwise a single one.
template <class F> void for_each_partial_sum(const convolution& conv, size_t mac_count, F&& visit_sum) {
  const size_t sum_count = conv.initial_sum == sum_start::bias_by_channel ? conv.input_channels : 1;
  const size_t macs_per_sum = mac_count / sum_count;
  for (size_t first_mac = 0; first_mac < mac_count; first_mac += macs_per_sum) visit_sum(first_mac, macs_per_sum);
}

// Adding -0 changes no sum, whereas adding 0 would turn -0 into 0.
inline constexpr float no_bias = -0.0f;

// channel_initial_sum returns the value that the sum of a result starts with: the bias or 0. final_bias returns the
// value to add to the finished sum: the bias, or no_bias if the sum started with it. `channel` is an output channel,
// counted over all groups.
inline float channel_initial_sum(const convolution& conv, size_t channel) {
  return conv.bias && conv.initial_sum != sum_start::zero ? conv.bias[channel] : 0;
}
inline float final_bias(const convolution& conv, size_t channel) {
  if (conv.initial_sum != sum_start::zero) return no_bias;
  return conv.bias ? conv.bias[channel] : 0;
}

// Normalizes `position_count` contiguous results of output channel `channel`, which is counted over all groups, and the
// same positions in the `channel_count` - 1 channels after it. Does nothing if the layer has no normalization.
// Algorithms call this once for each result, after storing it and while it is still in the caches.
inline void apply_normalization(const convolution& conv, size_t channel, void* results, size_t position_count,
                                size_t channel_count = 1) {
  if (!conv.normalization) return;
  const ptrdiff_t byte_offset = static_cast<std::byte*>(results) - static_cast<std::byte*>(conv.output.data);
  const ptrdiff_t element_offset = byte_offset / static_cast<ptrdiff_t>(element_bytes(conv.output.type));
  conv.normalization->apply(channel, results, position_count, element_offset, channel_count,
                            conv.output.channel_stride);
}

// Returns the index of the first input element at or after the start of an output's window. The zeros between the
// elements of a dilated input aren't counted. The index can be negative if the window starts in the padding.
constexpr int64_t first_input_index(const window_axis& axis, size_t first_output, int64_t input_dilation = 1) {
  const int64_t window_begin = static_cast<int64_t>(first_output) * axis.step - axis.padding_before;
  return ceil_div(window_begin, input_dilation);
}

// Some successive input positions, which may begin or end in the padding.
struct padded_range {
  size_t first_input;                    // index in the input of the first position that isn't padding
  range non_padding;                     // the positions that aren't padding, counted from the first position
};
// Returns the `element_count` input positions from the start of an output's window on.
constexpr padded_range input_range(const window_axis& axis, size_t first_output, size_t element_count,
                                   int64_t input_dilation = 1) {
  const int64_t begin = first_input_index(axis, first_output, input_dilation);
  const auto count = static_cast<int64_t>(element_count);
  const int64_t non_padding_begin = std::clamp<int64_t>(-begin, 0, count);
  const int64_t non_padding_end =
      std::clamp<int64_t>(undilated_length(axis, input_dilation) - begin, non_padding_begin, count);
  return {.first_input = static_cast<size_t>(begin + non_padding_begin),
          .non_padding = {static_cast<size_t>(non_padding_begin), static_cast<size_t>(non_padding_end)}};
}

}  // namespace velt
