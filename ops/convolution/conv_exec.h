// Executors of convolutions of one and two dimensions, and the sizes of their results, which may be known only at a
// run.
#pragma once

#include "graph/runtime/op_call.h"
#include "graph/runtime/shape_routines.h"
#include "kernels/convolution/convolution.h"
#include "ops/convolution/choice.h"
#include "ops/convolution/records.h"
#include "platform/large_pages.h"

namespace velt {

// The columns (0) or rows (1) of a run.
template <class Record> window_axis axis_of(const Record& record, size_t k, int64_t in, int64_t out) {
  window_axis axis{in, out, int64_t(record.window[k]), int64_t(record.stride[k]), int64_t(record.dilation[k]),
                   int64_t(record.pad[2 * k])};
  if (record.pad_type != pads_given) axis.before = same_pads(axis, record.pad_type).before;
  return axis;
}

inline constexpr char other_channels[] = "VELT convolution: the input has other channels than the weights";
inline constexpr char kernel_too_large[] =
    "VELT convolution: Error in shape deduction: dilated kernel size should not be "
    "smaller than padded input.";

// How many windows lie on an axis of `in` elements that a model pads by `padding`; nothing where not one does.
constexpr std::optional<int64_t> count_windows(int64_t in, int64_t padding, int64_t window, int64_t step,
                                               int64_t dilation, window_padding how) {
  if (in >= int64_t{1} << 62) return std::nullopt;        // no memory has as many; sums with others still fit
  if (how != pads_given) return same_outputs(in, step);
  const int64_t room = in + padding - ((window - 1) * dilation + 1);
  return room < 0 ? std::nullopt : std::optional(room / step + 1);
}

inline int refuse_window(const ShapeCall& call) { return call.fail(unsupported, kernel_too_large); }

// Writes the sizes of the result. `excess`: by how much the pads of the record, x and y, are larger than the model's;
// `missing`: how many of the windows that fit the model doesn't have. `refuse` is called where none fits.
template <class Record>
int deduce_forward_sizes(const ShapeCall& call, const Record& record, int64_t outputs,
                         std::array<uint64_t, 2> excess = {}, int (*refuse)(const ShapeCall&) = refuse_window,
                         std::array<int64_t, 2> missing = {}) {
  const QEF::shape from = input_sizes(call);
  QEF::shape result = from;
  result[1] = outputs;
  for (size_t k = 2; k < from.rank; ++k) {
    const size_t axis = from.rank - 1 - k;                // x, y
    if (from[k] < 0) continue;
    const int64_t padding = record.pad[2 * axis] + record.pad[2 * axis + 1] - excess[axis],
                  window = record.window[axis], step = record.stride[axis], dilation = record.dilation[axis];
    const auto windows = count_windows(from[k], padding, window, step, dilation, record.pad_type);
    if (!windows || *windows < missing[axis]) return refuse(call);
    result[k] = *windows - missing[axis];
  }
  return write_sizes(call, {}, result);
}
int deduce_conv_dynamic_shape(const ShapeCall& call);

// The layer of a run whose sizes are known by now.
conv_layer_parameters describe_run(const view& from, const view& to, const convolution& of, VELTDataType weights_type,
                                   VELTDataLayout weights_layout = VELTDataLayoutConvolutionWeightsOIHW);

// A line about the operation, where the parameters of layers are logged.
void dump_run(const OpCall& call, const conv_layer_parameters& layer, const conv_choice& choice);
template <class Record> conv_choice choice_in(const Record& record) {
  return {.has_bias = record.has_bias != 0,
          .single_thread = record.single_thread != 0,
          .compute_type = record.compute_type};
}

// Operations of the graph that a convolution computes along with itself: the normalization or activation behind it, and
// the expansion before it, which puts zeros between the elements of its input.
struct convolution_neighbours {
  const channel_normalization* behind = nullptr;       // where results are planes without gaps
  VELTActivation activation{};                         // behind a layer of unknown sizes, instead of a normalization
  const image_planes* elements = nullptr;              // of the expansion's input,
  int64_t row_gap = 1, column_gap = 1;                 // which come to lie so far apart

  bool are_any() const { return behind || elements || activation.function != 0; }
};

// Executes any forward kernel of this processor. -1, without a message, where that can't take over these neighbours.
int run_convolution(const OpCall& call, const convolution_neighbours& neighbours);
inline int execute_convolution_op(const OpCall& call) { return run_convolution(call, {}); }

// `n` elements of an input as floats, in a copy where they have another type. Null when it has others: sizes may have
// come with the run. Throws std::bad_alloc.
const float* read_floats(const OpCall& call, size_t input, size_t n, platform::float_buffer& copy);

// [N, C, ((D,) H,) W]: a row is an image of height 1.
image_planes planes_of(const view& tensor);
// Between two of them.
convolution convolution_between(const view& from, const view& to, size_t groups, const window_axis& rows,
                                const window_axis& columns, bool single_thread);
inline int64_t width_of(const view& image) { return static_cast<int64_t>(image.size[image.rank - 1]); }
inline int64_t height_of(const view& image) { return image.rank == 4 ? static_cast<int64_t>(image.size[2]) : 1; }

// Whether `to` has room for the elements of `from` so far apart.
bool is_expansion(std::span<const uint64_t> factors, const view& to, const view& from);

int execute_conv_create_apply_backward_op(const OpCall& call);
int execute_conv_trans_vector_op(const OpCall& call);

}  // namespace velt
