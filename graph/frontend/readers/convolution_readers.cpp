// Convolutions and transposed convolutions.
#include "graph/frontend/readers/readers.h"
#include "ops/convolution/conv_op.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

// What a spatial dimension needs so that every `stride` inputs give one output.
int64_t padding_for_same(int64_t size, int64_t stride, int64_t span) {
  return std::max<int64_t>(0, ((size + stride - 1) / stride - 1) * stride + span - size);
}

void read_pads(Reading<op::conv>& reading, size_t first_axis) {
  op::conv& conv = *reading.op;
  const auto how = reading.constant<std::string>("pad_type", "");
  if (how == "valid") return;
  if (how == "custom") {
    const std::vector<int64_t> given = reading.ints("pad");
    std::copy_n(given.begin(), std::min(given.size(), 4 - 2 * first_axis),
                conv.pads.begin() + ptrdiff_t(2 * first_axis));
    return;
  }
  if (how != "same" && (how != "same_lower" || conv.transposed))
    reading.fail((conv.transposed ? " Unsupported conv pad type " : "Unsupported conv pad type ") + how);
  const size_list &from = conv.input("input")->shape, &to = conv.output("output")->shape;
  const auto is_open = [](const size_list& sizes) {
    return std::any_of(sizes.begin() + 2, sizes.end(), [](int64_t size) { return size < 0; });
  };
  if (!conv.transposed && (is_open(from) || is_open(to))) {
    conv.pad_type = how == "same" ? conv_pad_type::same : conv_pad_type::same_lower;
    return;
  }
  for (size_t axis = first_axis; axis < 2; ++axis) {
    const int64_t stride = conv.strides[axis], span = conv.dilations[axis] * (conv.kernel[axis] - 1) + 1;
    const int64_t all = conv.transposed ? std::max<int64_t>(0, span - stride)
                                        : padding_for_same(from[2 + axis - first_axis], stride, span);
    conv.pads[2 * axis] = how == "same" ? all / 2 : all - all / 2;
    conv.pads[2 * axis + 1] = all - conv.pads[2 * axis];
  }
}

int read_conv(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names,
              bool transposed) {
  return attempt(context, source, [&] {
    Reading<op::conv> reading(context, source, names);
    op::conv& conv = *reading.op;
    conv.transposed = transposed;
    const size_t rank = reading.input("input", "x", 0, " Failed to parse input argument").rank();
    if (rank != 3 && rank != 4) reading.fail("only 1d, 2d and 3d convolutions are supported");
    const Tensor& weights = reading.input("weights", "weight");
    const size_t first_axis = 4 - rank;      // a row has only a width
    for (size_t axis = first_axis; axis < 2; ++axis) conv.kernel[axis] = weights.shape[2 + axis - first_axis];
    const auto read_pair = [&](const char* name, std::array<int64_t, 2>& pair) {
      const std::vector<int64_t> given = reading.ints(name);
      std::copy_n(given.begin(), std::min(given.size(), 2 - first_axis), pair.begin() + ptrdiff_t(first_axis));
    };
    read_pair("strides", conv.strides);
    read_pair("dilations", conv.dilations);
    conv.groups = reading.constant<int32_t>("groups", 1);
    conv.output_shape = reading.ints("output_shape");
    reading.output("output");
    read_pads(reading, first_axis);
    if (Tensor* bias = read_optional_tensor_argument(context, source, "bias")) conv.set_input("bias", bias);
    reading.finish();
    conv.lower();
    return 0;
  });
}

}  // namespace

ReaderRows convolution_readers() {
  ReaderRows rows;
  for (const bool transposed : {false, true})
    add_rows(rows, {transposed ? "conv_transpose" : "conv"},
             [=](ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
               return read_conv(context, source, names, transposed);
             });
  return rows;
}

}  // namespace velt::graph_compiler
