// Converts pooling operators to the compiler's operations.
#include "foundation/window.h"
#include "frontend/readers/readers.h"
#include "ops/pooling/pooling_op.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

using PoolParser = OperationParser<op::pool>;

template <size_t N> void read_sizes(PoolParser& parser, const char* parameter, uint64_t (&destination)[N]) {
  const std::vector<int64_t> sizes = parser.read_ints(parameter);
  std::copy_n(sizes.begin(), std::min(N, sizes.size()), destination);
}

// Computes the pads of a pooling layer for the pad types "same" and "same_lower", with which each output size is the
// input size divided by the stride, rounded up. Each dimension of the image has a pad before and one after it. Pads of
// dynamic dimensions, whose sizes are negative, are computed at run time.
void compute_pool_pads(PoolParser& parser, window_padding padding) {
  const size_list& input_sizes = parser->input("input")->shape;
  for (size_t i = 0; i + 2 < input_sizes.size(); ++i) {
    const int64_t input_size = input_sizes[i + 2];  // after the batch and the channels
    const bool is_dynamic = input_size < 0;
    if (is_dynamic) continue;
    const auto stride = int64_t(parser->strides[i]);
    const window_axis axis = {.in_size = input_size,
                              .out_size = same_padding_output_size(input_size, stride),
                              .window_size = int64_t(parser->kernel_sizes[i]),
                              .step = stride};
    const window_pads pads = compute_same_padding(axis, padding);
    parser->pads[2 * i] = uint64_t(pads.before);
    parser->pads[2 * i + 1] = uint64_t(pads.after);
  }
}

void read_pads(PoolParser& parser) {
  const std::string pad_type = parser.read_constant<std::string>("pad_type");
  if (pad_type == "custom") return read_sizes(parser, "pad", parser->pads);
  if (pad_type == "valid") {
    parser->pad_mode = explicit_padding;
    return;
  }
  if (pad_type != "same" && pad_type != "same_lower") fail_reading(parser->function.pad_message + pad_type + "'");
  const window_padding padding = pad_type == "same" ? same_padding : same_lower_padding;
  parser->pad_mode = padding;
  compute_pool_pads(parser, padding);
}

// Adjusts the pads at the end of each dimension, so that the windows of a pooling layer produce the output sizes that
// the model declares. The pads are stored as begin and end of each dimension. Fails if the input with its pads is too
// small for the output.
void fit_end_pads(PoolParser& parser) {
  const size_list& input_sizes = parser->input("input")->shape;
  const size_list& output_sizes = parser->output("output")->shape;
  const size_t rank = std::min(input_sizes.size(), output_sizes.size());
  for (size_t i = 0; i + 2 < rank; ++i) {
    const int64_t output_size = output_sizes[i + 2], input_size = input_sizes[i + 2];
    if (output_size <= 0 || input_size < 0) continue;  // dynamic sizes are negative
    uint64_t& end_pad = parser->pads[2 * i + 1];
    const uint64_t stride = parser->strides[i];
    const uint64_t last_window_start = uint64_t(output_size - 1) * stride;
    const uint64_t needed_size = last_window_start + parser->kernel_sizes[i];
    const uint64_t available_size = parser->pads[2 * i] + uint64_t(input_size);
    // With `ceil_mode`, the last window may exceed the padding by less than a stride. It must not start in the padding
    // at the end.
    const uint64_t max_window_excess = parser->ceil_mode ? stride - 1 : 0;
    const bool exceeds_padding = needed_size > available_size + end_pad + max_window_excess;
    const bool starts_in_padding =
        parser->ceil_mode && last_window_start != 0 && last_window_start >= available_size;
    if (exceeds_padding || starts_in_padding)
      fail_reading("input size and padding don't have enough elements to generate output");
    end_pad = needed_size > available_size ? needed_size - available_size : 0;
  }
}

void check_pool_rank(const pooling_function& function, size_t rank, bool has_depth) {
  const size_t max_rank = has_depth ? 5 : 4;  // includes the batch and the channels
  if (rank >= 3 && rank <= max_rank) return;
  const std::string supported_ranks = has_depth ? "1d, 2d and 3d " : "1d and 2d ";
  const std::string function_name(function.name.substr(0, function.name.find('_')));
  fail_reading("only " + supported_ranks + function_name + " pooling are supported");
}

// Reads a pooling operator of the model. `parser` reads the operation of the model, and `parser->` accesses the new
// operation of the compiler. Inputs have a batch dimension and a channel dimension, followed by the dimensions of the
// image.
void read_pool(PoolParser& parser) {
  const pooling_function& function = parser->function;
  const bool has_depth = function.volume_kernel != 0;  // whether the function also supports 3D images
  const size_t rank = parser.read_input("input", "x").rank();
  check_pool_rank(function, rank, has_depth);
  if (parser.read_ints("kernel_sizes").size() != rank - 2)
    fail_reading("kernel_sizes needs a number for each dimension");
  read_sizes(parser, "kernel_sizes", parser->kernel_sizes);
  read_sizes(parser, "strides", parser->strides);
  read_pads(parser);
  const bool is_average = function.reduction->has_divisor;
  parser->include_padding = is_average && !parser.read_constant<bool>("exclude_padding_from_average");
  parser->ceil_mode = parser.read_constant<bool>("ceil_mode");
  parser.create_output("output");
  fit_end_pads(parser);
}

}  // namespace

NamedReaders pooling_readers() {
  NamedReaders readers;
  add_readers(readers, {"avg_pool", "max_pool", "l2_pool"}, make_reader<op::pool>(read_pool));
  return readers;
}

}  // namespace velt::graph_compiler
