// The reader of pooling operators. It adjusts the pads to the declared output sizes, so that the last window ends with
// the padding.
#include "foundation/window.h"
#include "frontend/readers/readers.h"
#include "ops/pooling/pooling_op.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

using PoolParser = OperationParser<op::pool>;

template <size_t N> void read_sizes(PoolParser& parser, const char* parameter, uint64_t (&values)[N]) {
  const std::vector<int64_t> sizes = parser.ints(parameter);
  std::copy_n(sizes.begin(), std::min(N, sizes.size()), values);
}

void read_pads(PoolParser& parser) {
  const std::string type = parser.constant<std::string>("pad_type", "");
  if (type == "custom") return read_sizes(parser, "pad", parser->pads);
  const window_padding padding = type == "same" ? pads_same : type == "same_lower" ? pads_same_lower : pads_given;
  if (padding == pads_given && type != "valid") parser.fail(parser->function.pad_message + type + "'");
  parser->pad_mode = padding;
  const size_list& sizes = parser->input("input")->shape;
  for (size_t i = 0; padding != pads_given && i + 2 < sizes.size(); ++i) {
    const int64_t n = sizes[i + 2], window = int64_t(parser->kernel_sizes[i]), step = int64_t(parser->strides[i]);
    if (n < 0) continue;
    const window_pads pads =
        same_pads({.in = n, .out = same_outputs(n, step), .window = window, .step = step}, padding);
    parser->pads[2 * i] = uint64_t(pads.before), parser->pads[2 * i + 1] = uint64_t(pads.after);
  }
}

void fit_pads(PoolParser& parser) {
  const size_list &sizes = parser->input("input")->shape, &output_sizes = parser->output("output")->shape;
  for (size_t i = 0; i + 2 < sizes.size() && i + 2 < output_sizes.size(); ++i) {
    uint64_t& after = parser->pads[2 * i + 1];
    const int64_t count = output_sizes[i + 2], n = sizes[i + 2];
    if (count <= 0 || n < 0) continue;
    const uint64_t last_start = uint64_t(count - 1) * parser->strides[i],
                   needed_size = last_start + parser->kernel_sizes[i];
    const uint64_t available_size = parser->pads[2 * i] + uint64_t(n);
    // If the output size is rounded up, the last window may exceed the padding by less than a stride, but must not
    // begin in the padding at the end.
    const uint64_t max_excess = parser->ceil_mode ? parser->strides[i] - 1 : 0;
    if (available_size + after + max_excess < needed_size ||
        (parser->ceil_mode && last_start != 0 && last_start >= available_size))
      parser.fail("input size and padding don't have enough elements to generate output");
    after = needed_size > available_size ? needed_size - available_size : 0;
  }
}

void read_pool(PoolParser& parser) {
  const pooling_function& function = parser->function;
  const bool has_depth = function.kernels[1] != 0;
  const size_t rank = parser.input("input", "x").rank();
  if (rank < 3 || rank > (has_depth ? 5 : 4))
    parser.fail(std::string("only 1d") + (has_depth ? ", 2d and 3d " : " and 2d ") +
                std::string(function.name.substr(0, function.name.find('_'))) + " pooling are supported");
  if (parser.ints("kernel_sizes").size() != rank - 2) parser.fail("kernel_sizes needs a number for each dimension");
  read_sizes(parser, "kernel_sizes", parser->kernel_sizes);
  read_sizes(parser, "strides", parser->strides);
  read_pads(parser);
  parser->include_padding = function.reduction->has_divisor && !parser.constant("exclude_padding_from_average", false);
  parser->ceil_mode = parser.constant("ceil_mode", false);
  parser.output("output");
  fit_pads(parser);
}

}  // namespace

ReaderRows pooling_readers() {
  ReaderRows rows;
  add_rows(rows, {"avg_pool", "max_pool", "l2_pool"}, make_reader<op::pool>(read_pool));
  return rows;
}

}  // namespace velt::graph_compiler
