// Converts pooling operators to the compiler's operations. Adjusts the end pads so that the windows produce the output
// size that the model declares.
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

void read_pads(PoolParser& parser) {
  const std::string pad_type = parser.read_constant<std::string>("pad_type", "");
  if (pad_type == "custom") return read_sizes(parser, "pad", parser->pads);
  const window_padding padding = pad_type == "same"         ? same_padding
                                 : pad_type == "same_lower" ? same_lower_padding
                                                            : explicit_padding;
  if (padding == explicit_padding && pad_type != "valid") parser.fail(parser->function.pad_message + pad_type + "'");
  parser->pad_mode = padding;
  const size_list& input_sizes = parser->input("input")->shape;
  for (size_t i = 0; padding != explicit_padding && i + 2 < input_sizes.size(); ++i) {
    const int64_t input_size = input_sizes[i + 2], window = int64_t(parser->kernel_sizes[i]),
                  step = int64_t(parser->strides[i]);
    if (input_size < 0) continue;
    const window_pads pads = compute_same_padding({.in_size = input_size,
                                                   .out_size = same_padding_output_size(input_size, step),
                                                   .window_size = window,
                                                   .step = step},
                                                  padding);
    parser->pads[2 * i] = uint64_t(pads.before), parser->pads[2 * i + 1] = uint64_t(pads.after);
  }
}

void fit_end_pads(PoolParser& parser) {
  const size_list &input_sizes = parser->input("input")->shape, &output_sizes = parser->output("output")->shape;
  for (size_t i = 0; i + 2 < input_sizes.size() && i + 2 < output_sizes.size(); ++i) {
    uint64_t& end_pad = parser->pads[2 * i + 1];
    const int64_t output_size = output_sizes[i + 2], input_size = input_sizes[i + 2];
    if (output_size <= 0 || input_size < 0) continue;
    const uint64_t last_window_start = uint64_t(output_size - 1) * parser->strides[i],
                   needed_size = last_window_start + parser->kernel_sizes[i];
    const uint64_t available_size = parser->pads[2 * i] + uint64_t(input_size);
    // With `ceil_mode`, the last window may exceed the padding by less than a stride. It must not start in the padding
    // at the end.
    const uint64_t max_window_excess = parser->ceil_mode ? parser->strides[i] - 1 : 0;
    if (available_size + end_pad + max_window_excess < needed_size ||
        (parser->ceil_mode && last_window_start != 0 && last_window_start >= available_size))
      parser.fail("input size and padding don't have enough elements to generate output");
    end_pad = needed_size > available_size ? needed_size - available_size : 0;
  }
}

void read_pool(PoolParser& parser) {
  const pooling_function& function = parser->function;
  const bool has_depth = function.volume_kernel != 0;
  const size_t rank = parser.read_input("input", "x").rank();
  if (rank < 3 || rank > (has_depth ? 5 : 4))
    parser.fail(std::string("only 1d") + (has_depth ? ", 2d and 3d " : " and 2d ") +
                std::string(function.name.substr(0, function.name.find('_'))) + " pooling are supported");
  if (parser.read_ints("kernel_sizes").size() != rank - 2)
    parser.fail("kernel_sizes needs a number for each dimension");
  read_sizes(parser, "kernel_sizes", parser->kernel_sizes);
  read_sizes(parser, "strides", parser->strides);
  read_pads(parser);
  parser->include_padding =
      function.reduction->has_divisor && !parser.read_constant("exclude_padding_from_average", false);
  parser->ceil_mode = parser.read_constant("ceil_mode", false);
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
