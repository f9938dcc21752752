// The algorithms for convolutions, and functions that they share. All of them give the same bits, except Winograd's.
#pragma once

#include "foundation/element.h"
#include "foundation/loop_nest.h"
#include "kernels/convolution/input_dilation.h"
#include "kernels/convolution/term_kernels.h"

#include <algorithm>
#include <limits>
#include <span>

namespace velt {

// The sizes of a layer, for time estimates. They are floats, since products of integers could overflow.
struct layer_size {
  float image_groups, groups, inputs, outputs;           // image_groups: images times groups
  float panels, rows, positions;                         // panels of output channels; rows and positions of the output
  float weights;                                         // of an output channel, and multiply-accumulates (MACs) of a
                                                         // result
  float floats_to_pack;                                  // size of the weight panels that have to be packed first

  explicit layer_size(const convolution& conv)
      : image_groups(static_cast<float>(conv.images * conv.groups)), groups(static_cast<float>(conv.groups)),
        inputs(static_cast<float>(conv.inputs)), outputs(static_cast<float>(conv.outputs)),
        panels(static_cast<float>((conv.outputs + panel_width - 1) / panel_width)),
        rows(static_cast<float>(conv.rows.out)), positions(rows * static_cast<float>(conv.columns.out)),
        weights(static_cast<float>(conv.weights_per_output())),
        floats_to_pack(conv.has_weight_panels ? 0 : groups * panels * panel_width * weights) {}
};

// Returns the estimated time in nanoseconds for copying input rows, whose elements are a step apart. fp32 rows are
// copied by vector instructions if the step is 1 or 2, or if it is 4 and the rows are long; otherwise element by
// element. Other types are converted first.
inline float copy_time(const convolution& conv, float calls, float rows, float elements) {
  const int64_t step = conv.columns.step;
  const bool needs_conversion = conv.input.type != VELTDataTypeFloat32,
             is_vectorized = step <= 2 || (step == 4 && conv.columns.out >= int64_t{position_block});
  return 41 * calls + (needs_conversion && step > 1 ? 10 * rows : 0) +
         (needs_conversion || is_vectorized ? 0.04f : 0.46f) * elements;
}

constexpr bool is_3d(const convolution& conv) {
  return conv.slices.in != 1 || conv.slices.out != 1 || conv.slices.window != 1 || conv.slices.before != 0;
}

// What an algorithm supports beyond plain layers. It never gets a layer that needs a trait it lacks.
enum algorithm_traits : uint8_t {
  supports_input_dilation = 1,
  supports_3d = 2,                       // as 2D ones: see `simplified`
  supports_initial_bias = 4,             // sums that start with the bias
  supports_transposed_weights = 8,       // see convolution::has_transposed_weights
  supports_weight_panels = 24,           // and transposed ones
  supports_all = 31,
  uses_weight_panels = 56,               // packs the weights if they have another layout
  applies_normalization = 64             // calls apply_normalization itself; otherwise convolve_with does that
};
constexpr uint8_t required_traits(const convolution& conv) {
  return (has_input_dilation(conv) ? supports_input_dilation : 0) | (is_3d(conv) ? supports_3d : 0) |
         (conv.start != sum_start::zero ? supports_initial_bias : 0) |
         (conv.has_weight_panels        ? supports_weight_panels
          : conv.has_transposed_weights ? supports_transposed_weights
                                        : 0);
}

// A convolution algorithm. `convolve` chooses the one with the shortest estimated time from a table in convolution.cpp.
// The file of each algorithm ends with its definition.
struct convolution_algorithm {
  const char* name;
  void (*compute)(const convolution&);                   // throws std::bad_alloc if memory is exhausted
  uint8_t traits = 0;
  // Returns the estimated time of one thread in nanoseconds. Null: the algorithm is used for all layers that it
  // supports, because these have requested it.
  float (*estimate_time)(const convolution&, const layer_size&) = nullptr;
  bool (*supports_shape)(const convolution&) = nullptr;  // null: supports all shapes

  bool has_traits(uint8_t required) const { return (traits & required) == required; }
  bool supports(const convolution& conv, uint8_t required) const {
    return has_traits(required) && (!supports_shape || supports_shape(conv));
  }
  bool supports(const convolution& conv) const { return supports(conv, required_traits(conv)); }
};
// Constructs a T for a layer, and runs it.
template <class T> void construct_and_run(const convolution& conv) { T(conv).run(); }

// These five are only used for layers that request them.
extern const convolution_algorithm bias_only, without_padding, sparse, winograd, small_kernels;
extern const convolution_algorithm many_outputs;         // output channels in the SIMD lanes
extern const convolution_algorithm few_outputs_fused, few_outputs;  // positions in the SIMD lanes
extern const convolution_algorithm interleaved;          // groups in the SIMD lanes
extern const convolution_algorithm pointwise, depthwise, single_windows, upsampling, large_input_dilation, few_elements;
extern const convolution_algorithm separate_phases, phases_as_channels;  // run other convolutions

// Whether windows have at least 16 times as many taps as the input has elements.
inline bool is_mostly_padding(const convolution& conv) {
  return conv.rows.window * conv.columns.window >= 16 * conv.rows.in * conv.columns.in;
}
// Returns the average fraction of a window that is inside the input. It is 1 unless the window is longer than the
// input.
inline float inside_fraction(const window_axis& axis) {
  if (axis.window <= axis.in) return 1;
  return static_cast<float>(axis.in) / static_cast<float>(std::max(axis.window * axis.dilation, axis.out));
}

using algorithm_list = std::span<const convolution_algorithm* const>;
algorithm_list convolution_algorithms();
const convolution_algorithm& fastest_algorithm(const convolution& conv,
                                               algorithm_list algorithms = convolution_algorithms());
void convolve_with(const convolution_algorithm& algorithm, const convolution& conv);

// Returns the equivalent convolution that algorithms get. 3D convolutions become 2D ones: each slice of the output is
// an image, and each slice of a window is an input channel. `images` and `inputs` count these.
convolution simplified(const convolution& original);

// Algorithms don't support term_order::by_position. single_order returns an equivalent order for a layer, or
// by_position if its results need both orders. Then convolve_by_position computes it with several convolutions.
term_order single_order(const convolution& conv);
void convolve_by_position(const convolution& conv);

// Whether each result is a sum over the channels of a single position: the kernel is 1 x 1, and there is no padding.
constexpr bool is_pointwise(const convolution& conv) {
  const auto is_point = [](const window_axis& axis) {
    return axis.window == 1 && axis.before == 0 && padding_after(axis) == 0;
  };
  return is_point(conv.slices) && is_point(conv.rows) && is_point(conv.columns);
}

// An activation that kernels can apply to sums in registers: it clamps them to [0, max_value], or changes nothing.
struct kernel_activation { bool is_supported, is_clamped; float max_value; };
constexpr kernel_activation kernel_activation_of(const VELTActivation& activation) {
  constexpr float infinity = std::numeric_limits<float>::infinity();
  switch (activation.function) {
    case VELTActivationFunctionIdentity: return {true, false, infinity};
    case VELTActivationFunctionReLU: return {true, true, infinity};
    case VELTActivationFunctionReLU6: return {true, true, 6};
    default: return {false, false, infinity};
  }
}

// has_fusible_epilogue: whether kernels can apply the bias and the activation, and rows of the output are contiguous.
// can_store_directly: whether the output is fp32, too.
constexpr bool has_fusible_epilogue(const convolution& conv) {
  return kernel_activation_of(conv.activation).is_supported && conv.output.column_stride == 1 &&
         conv.output.channel_stride >= 0;
}
constexpr bool can_store_directly(const convolution& conv) {
  return has_fusible_epilogue(conv) && conv.output.type == VELTDataTypeFloat32;
}

// In a dilated axis, every `dilation`-th output uses only every `dilation`-th input element. So these outputs, from
// `first_output` on, are an axis without dilation, whose input begins with element `first_input`. The step has to be 1,
// unless there is no dilation.
struct dense_axis { window_axis axis; int64_t first_input; };
constexpr dense_axis undilated_axis(const window_axis& axis, int64_t first_output) {
  const int64_t dilation = axis.dilation, begin = first_output - axis.before,
                first_input = (begin % dilation + dilation) % dilation;
  const auto count = [&](int64_t first, int64_t end) {
    return std::max<int64_t>(0, (end - first + dilation - 1) / dilation);
  };
  return {{count(first_input, axis.in), count(first_output, axis.out), axis.window, axis.step, 1,
           (first_input - begin) / dilation},
          first_input};
}

// Calls `compute` for the whole convolution. If that is faster, calls it for parts without row dilation instead, on
// several threads.
void for_each_undilated_part(const convolution& conv, void (*compute)(const convolution&));

// Return the address of an element in an image of a `simplified` convolution. input_ptr returns null for slices in the
// padding of a volume.
inline const void* input_ptr(const convolution& conv, size_t image, size_t channel, size_t y, size_t x) {
  if (!is_3d(conv)) return conv.input.element_ptr(image, channel, y, x);
  const auto output_slices = static_cast<size_t>(conv.slices.out),
             window_slices = static_cast<size_t>(conv.slices.window);
  const int64_t slice = static_cast<int64_t>(image % output_slices) * conv.slices.step - conv.slices.before +
                        static_cast<int64_t>(channel % window_slices) * conv.slices.dilation;
  if (slice < 0 || slice >= conv.slices.in) return nullptr;
  return conv.input.element_ptr(image / output_slices, channel / window_slices, y, x, static_cast<size_t>(slice));
}
inline void* output_ptr(const convolution& conv, size_t image, size_t channel, size_t y, size_t x) {
  const auto output_slices = static_cast<size_t>(conv.slices.out);
  return output_slices == 1 ? conv.output.element_ptr(image, channel, y, x)
                            : conv.output.element_ptr(image / output_slices, channel, y, x, image % output_slices);
}

// Calls f(input channel, kernel row, kernel column) for each term of a sum, in the given order.
template <class F> void for_each_term(const convolution& conv, term_order order, F&& f) {
  const auto height = static_cast<size_t>(conv.rows.window), width = static_cast<size_t>(conv.columns.window);
  const auto nest = [](size_t a, size_t b, size_t c, auto&& inner) {
    for (size_t i = 0; i < a; ++i)
      for (size_t j = 0; j < b; ++j)
        for (size_t k = 0; k < c; ++k) inner(i, j, k);
  };
  switch (order) {
    case term_order::row_column_channel:
      return nest(height, width, conv.inputs, [&](size_t y, size_t x, size_t c) { f(c, y, x); });
    case term_order::channel_row_column: return nest(conv.inputs, height, width, f);
    case term_order::by_position:
    case term_order::row_channel_column:
      return nest(height, conv.inputs, width, [&](size_t y, size_t c, size_t x) { f(c, y, x); });
  }
}

// Calls f(first term, number of terms) for each partial sum of a result. There is one, or one for each input channel.
template <class F> void for_each_partial_sum(const convolution& conv, size_t term_count, F&& f) {
  const size_t sum_count = conv.start == sum_start::bias_by_channel ? conv.inputs : 1,
               terms_per_sum = term_count / sum_count;
  for (size_t first = 0; first < term_count; first += terms_per_sum) f(first, terms_per_sum);
}
// Return what the first partial sum of a result starts with, and what is added to the total. If there is nothing to
// add, that is -0, since adding 0 would turn -0 into 0.
inline float initial_value(const convolution& conv, size_t channel) {
  return conv.bias && conv.start != sum_start::zero ? conv.bias[channel] : 0;
}
inline float final_bias(const convolution& conv, size_t channel) {
  return conv.start != sum_start::zero ? -0.0f : conv.bias ? conv.bias[channel] : 0;
}

// Normalizes n adjacent results of a channel, and those of the channels after it, if the layer has a normalization. Has
// to be called once for each result, after that was stored and while it is still in the caches.
inline void apply_normalization(const convolution& conv, size_t channel, void* results, size_t n, size_t channels = 1) {
  if (!conv.normalization) return;
  const ptrdiff_t byte_offset = static_cast<std::byte*>(results) - static_cast<std::byte*>(conv.output.data);
  conv.normalization->apply(channel, results, n, byte_offset / static_cast<ptrdiff_t>(element_bytes(conv.output.type)),
                            channels, conv.output.channel_stride);
}

// Returns the index of the first input element under the windows from an output on. It is negative in the padding.
constexpr int64_t first_input_index(const window_axis& axis, size_t first_output, int64_t input_dilation = 1) {
  const int64_t begin = static_cast<int64_t>(first_output) * axis.step - axis.before;
  return begin < 0 ? begin / input_dilation : (begin + input_dilation - 1) / input_dilation;
}

// The `span` input elements under some outputs. Those in `inside` are in the input, from element `begin` on. The others
// are padding.
struct padded_range { size_t begin; range inside; };
constexpr padded_range input_range(const window_axis& axis, size_t first_output, size_t span,
                                   int64_t input_dilation = 1) {
  const int64_t begin = first_input_index(axis, first_output, input_dilation), end = static_cast<int64_t>(span);
  const int64_t zeros_before = std::clamp<int64_t>(-begin, 0, end);
  return {static_cast<size_t>(begin + zeros_before),
          {static_cast<size_t>(zeros_before),
           static_cast<size_t>(std::clamp<int64_t>(stored_elements(axis, input_dilation) - begin, zeros_before, end))}};
}

}  // namespace velt
