// Converts convolutions and transposed convolutions of a model to the compiler's operations.
#include "foundation/window.h"
#include "frontend/readers/readers.h"
#include "ops/convolution/conv_grad_op.h"
#include "ops/convolution/volumes/conv_3d_op.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

// Returns the first window axis that the model specifies: 1 for a 1D convolution, which is computed as a 2D convolution
// with a height of 1, and 0 for others.
template <class Op> size_t first_window_axis(const Op& op) { return Op::dimensions + 2 - op.input("input")->rank(); }

// Reads window sizes, strides, dilations, groups and explicit pads. Returns an empty string if the pads are known,
// otherwise the pad type, from which the caller must compute the pads. Window sizes must be static, because the pads
// depend on them.
template <class Op> std::string read_window_and_auto_pad_type(OperationParser<Op>& parser, const Tensor& weights) {
  Op& op = *parser.op;
  const size_t first_axis = first_window_axis(op);
  if (op::has_dynamic_sizes(&weights, 2)) parser.fail(op::dynamic_layer_error, MessageLevel::unsupported);
  std::copy(weights.shape.begin() + 2, weights.shape.end(), op.window.begin() + ptrdiff_t(first_axis));
  const auto read_sizes = [&](const char* name, auto& sizes) {
    const std::vector<int64_t> values = parser.read_ints(name);
    const size_t first_index = sizes.size() / Op::dimensions * first_axis;
    std::copy_n(values.begin(), std::min(values.size(), sizes.size() - first_index),
                sizes.begin() + ptrdiff_t(first_index));
  };
  read_sizes("strides", op.strides);
  read_sizes("dilations", op.dilations);
  op.groups = parser.template read_constant<int32_t>("groups", 1);
  const auto pad_type = parser.template read_constant<std::string>("pad_type", "");
  if (pad_type == "custom") read_sizes("pad", op.pads);
  return pad_type == "custom" || pad_type == "valid" ? std::string() : pad_type;
}

template <class Op> window_axis make_window_axis(const Op& op, size_t axis, int64_t input_size, int64_t output_size) {
  return {.in_size = input_size,
          .out_size = output_size,
          .window_size = op.window[axis],
          .step = op.strides[axis],
          .dilation = op.dilations[axis]};
}
template <class Op> void set_pads(Op& op, size_t axis, window_pads pads) {
  op.pads[2 * axis] = pads.before, op.pads[2 * axis + 1] = pads.after;
}

// Computes "same" padding: each output size is the input size divided by the stride, rounded up. If a size is dynamic
// or 0, the pads are left to the runtime.
template <class Op>
void set_same_pads(Op& op, window_padding padding, const size_list& input_sizes, const size_list& output_sizes) {
  const auto has_unknown_or_empty_size = [](const size_list& sizes) {
    return std::any_of(sizes.begin() + 2, sizes.end(), [](int64_t size) { return size <= 0; });
  };
  if (has_unknown_or_empty_size(input_sizes) || has_unknown_or_empty_size(output_sizes)) {
    op.pad_type = padding;
    return;
  }
  const size_t first_axis = first_window_axis(op);
  for (size_t axis = first_axis; axis < Op::dimensions; ++axis) {
    const int64_t input_size = input_sizes[2 + axis - first_axis];
    set_pads(
        op, axis,
        compute_same_padding(
            make_window_axis(op, axis, input_size, same_padding_output_size(input_size, op.strides[axis])), padding));
  }
}

template <class Op> void read_same_pads(OperationParser<Op>& parser, const std::string& pad_type) {
  Op& conv = *parser.op;
  if (pad_type != "same" && (pad_type != "same_lower" || conv.transposed))
    parser.fail(
        (conv.transposed && Op::dimensions == 2 ? " Unsupported conv pad type " : "Unsupported conv pad type ") +
        pad_type);
  if (!conv.transposed)
    return set_same_pads(conv, pad_type == "same" ? same_padding : same_lower_padding,
                         conv.input("input")->shape, conv.output("output")->shape);
  const size_t first_axis = first_window_axis(conv);
  for (size_t axis = first_axis; axis < Op::dimensions; ++axis) {
    // A transposed convolution has the pads of the forward convolution that it inverts. That convolution reads `stride`
    // elements for each element that it writes.
    const window_axis forward_window = make_window_axis(conv, axis, conv.strides[axis], 1);
    set_pads(conv, axis, compute_same_padding(forward_window, same_padding));
    // If the window spans fewer elements than the stride, the last window doesn't reach the end of the output.
    if constexpr (Op::dimensions == 2)
      if (window_span(forward_window) < forward_window.in_size && conv.input("input")->shape[2 + axis - first_axis] < 0)
        conv.excess_end_pads[2 * axis + 1] = forward_window.in_size - window_span(forward_window);
  }
  if constexpr (Op::dimensions == 3) conv.pad_type = same_padding;
}

template <class Op>
int add_convolution(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets,
                    Tensor* x, bool transposed) {
  OperationParser<Op> parser(context, qef_op, opsets);
  Op& conv = *parser.op;
  conv.transposed = transposed;
  conv.set_input("input", x);
  const std::string auto_pad_type = read_window_and_auto_pad_type(parser, parser.read_input("weights", "weight"));
  parser.create_output("output");
  if (!auto_pad_type.empty()) read_same_pads(parser, auto_pad_type);
  if (Tensor* bias = read_optional_tensor_argument(context, qef_op, "bias")) conv.set_input("bias", bias);
  parser.add_operation_to_block();
  conv.lower();
  return 0;
}

int read_convolution(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets,
                     bool transposed) {
  return catch_read_failure(context, qef_op, [&] {
    Tensor* const x = read_tensor_argument(context, qef_op, "x", 0);
    if (!x) throw ReadFailure{MessageLevel::error, " Failed to parse input argument"};
    if (x->rank() < 3 || x->rank() > 5)
      throw ReadFailure{MessageLevel::error, "only 1d, 2d and 3d convolutions are supported"};
    return (x->rank() == 5 ? add_convolution<op::conv_3d> : add_convolution<op::conv>)(context, qef_op, opsets, x,
                                                                                       transposed);
  });
}

int read_conv_grad(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  return catch_read_failure(context, qef_op, [&] {
    OperationParser<op::conv_grad> parser(context, qef_op, opsets);
    op::conv_grad& grad = *parser.op;
    const size_t rank = parser.read_input("dy", "dy").rank();
    if ((rank != 3 && rank != 4) || parser.read_input("input", "x").rank() != rank)
      parser.fail("only 1d and 2d convolutions are supported");
    grad.has_input_grad = parser.read_constant("has_input_grad", false);
    grad.has_weight_grad = parser.read_constant("has_weight_grad", false);
    grad.has_bias_grad = parser.read_constant("has_bias_grad", false);
    const std::string auto_pad_type = read_window_and_auto_pad_type(parser, parser.read_input("weights", "weight"));
    if (!auto_pad_type.empty() && auto_pad_type != "same") parser.fail("Unsupported conv pad type " + auto_pad_type);
    if (!auto_pad_type.empty()) set_same_pads(grad, same_padding, grad.input("input")->shape, grad.input("dy")->shape);
    if (grad.groups > 1) parser.fail("Group conv_grad is not yet supported");
    size_t output_index = 0;
    if (grad.has_input_grad) parser.create_output("dx", output_index++);
    if (grad.has_weight_grad) parser.create_output("dw", output_index++);
    if (grad.has_bias_grad) parser.create_output("db", output_index);
    parser.add_operation_to_block();
    grad.lower();
    return 0;
  });
}

}  // namespace

NamedReaders convolution_readers() {
  NamedReaders readers;
  for (const bool transposed : {false, true})
    add_readers(readers, {transposed ? "conv_transpose" : "conv"},
                [=](ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
                  return read_convolution(context, qef_op, opsets, transposed);
                });
  add_readers(readers, {"conv_grad"}, read_conv_grad);
  return readers;
}

}  // namespace velt::graph_compiler
