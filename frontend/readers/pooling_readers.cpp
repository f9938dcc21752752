// Pools. Their pads are fitted to the declared sizes, so that the last window ends with them.
#include "foundation/window.h"
#include "frontend/readers/readers.h"
#include "ops/pooling/pooling_op.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

using PoolReading = Reading<op::pool>;

template <size_t N> void take(PoolReading& reading, const char* parameter, uint64_t (&values)[N]) {
  const std::vector<int64_t> given = reading.ints(parameter);
  std::copy_n(given.begin(), std::min(N, given.size()), values);
}

void read_pads(PoolReading& reading) {
  const std::string type = reading.constant<std::string>("pad_type", "");
  if (type == "custom") return take(reading, "pad", reading->pads);
  const window_padding how = type == "same" ? pads_same : type == "same_lower" ? pads_same_lower : pads_given;
  if (how == pads_given && type != "valid") reading.fail(reading->function.pad_complaint + type + "'");
  reading->pad_mode = how;
  const size_list& sizes = reading->input("input")->shape;
  for (size_t i = 0; how != pads_given && i + 2 < sizes.size(); ++i) {
    const int64_t n = sizes[i + 2], window = int64_t(reading->kernel_sizes[i]), step = int64_t(reading->strides[i]);
    if (n < 0) continue;
    const window_pads pads = same_pads({.in = n, .out = same_outputs(n, step), .window = window, .step = step}, how);
    reading->pads[2 * i] = uint64_t(pads.before), reading->pads[2 * i + 1] = uint64_t(pads.after);
  }
}

void fit_pads(PoolReading& reading) {
  const size_list &sizes = reading->input("input")->shape, &wanted = reading->output("output")->shape;
  for (size_t i = 0; i + 2 < sizes.size() && i + 2 < wanted.size(); ++i) {
    uint64_t& after = reading->pads[2 * i + 1];
    const int64_t count = wanted[i + 2], n = sizes[i + 2];
    if (count <= 0 || n < 0) continue;
    const uint64_t last = uint64_t(count - 1) * reading->strides[i], needed = last + reading->kernel_sizes[i];
    const uint64_t there = reading->pads[2 * i] + uint64_t(n);
    // Rounded up, the last window may reach further, but it begins in front of the padding behind.
    const uint64_t more = reading->ceil_mode ? reading->strides[i] - 1 : 0;
    if (there + after + more < needed || (reading->ceil_mode && last != 0 && last >= there))
      reading.fail("input size and padding don't have enough elements to generate output");
    after = needed > there ? needed - there : 0;
  }
}

void read_pool(PoolReading& reading) {
  const pooling_function& function = reading->function;
  const bool has_depth = function.kernels[1] != 0;
  const size_t rank = reading.input("input", "x").rank();
  if (rank < 3 || rank > (has_depth ? 5 : 4))
    reading.fail(std::string("only 1d") + (has_depth ? ", 2d and 3d " : " and 2d ") +
                 std::string(function.name.substr(0, function.name.find('_'))) + " pooling are supported");
  if (reading.ints("kernel_sizes").size() != rank - 2) reading.fail("kernel_sizes needs a number for each dimension");
  take(reading, "kernel_sizes", reading->kernel_sizes);
  take(reading, "strides", reading->strides);
  read_pads(reading);
  reading->include_padding = function.kernel->divides && !reading.constant("exclude_padding_from_average", false);
  reading->ceil_mode = reading.constant("ceil_mode", false);
  reading.output("output");
  fit_pads(reading);
}

}  // namespace

ReaderRows pooling_readers() {
  ReaderRows rows;
  add_rows(rows, {"avg_pool", "max_pool", "l2_pool"}, reads<op::pool>(read_pool));
  return rows;
}

}  // namespace velt::graph_compiler
