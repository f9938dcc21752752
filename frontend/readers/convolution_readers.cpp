// Converts convolutions and transposed convolutions of a model to the compiler's operations.
#include "foundation/window.h"
#include "frontend/readers/readers.h"
#include "ops/convolution/conv_grad_op.h"
#include "ops/convolution/volumes/conv_3d_op.h"

#include <algorithm>
#include <array>
#include <span>

namespace velt::graph_compiler {
namespace {

// Returns the first window axis that the model specifies: 1 for a 1D convolution, which is computed as a 2D convolution
// with a height of 1, and 0 for others.
template <class Op> size_t first_window_axis(const Op& op) { return Op::dimensions + 2 - op.input("input")->rank(); }

// Reads an argument with one or two numbers for each window axis of the model, such as "strides" or "pad". Missing
// numbers keep their defaults.
template <class Op, size_t N>
void read_window_argument(const OperationParser<Op>& parser, const char* parameter, std::array<int64_t, N>& numbers) {
  const std::vector<int64_t> values = parser.read_ints(parameter);
  constexpr size_t numbers_per_axis = N / Op::dimensions;
  const auto destination = std::span(numbers).subspan(numbers_per_axis * first_window_axis(*parser.op));
  std::copy_n(values.begin(), std::min(values.size(), destination.size()), destination.begin());
}

// Reads window sizes, strides, dilations, groups and explicit pads of a convolution. Returns an empty string if the
// pads are known, otherwise the pad type, such as "same", from which the caller must compute the pads. Window sizes
// must be static, because the pads depend on them.
template <class Op> std::string read_window_and_auto_pad_type(OperationParser<Op>& parser, const Tensor& weights) {
  Op& op = *parser.op;
  constexpr size_t first_window_dimension = 2;  // after the output and input channels
  if (op::has_dynamic_sizes(&weights, first_window_dimension))
    fail_reading(op::dynamic_layer_error, MessageLevel::unsupported);
  std::copy(weights.shape.begin() + first_window_dimension, weights.shape.end(),
            op.window.begin() + ptrdiff_t(first_window_axis(op)));
  read_window_argument(parser, "strides", op.strides);
  read_window_argument(parser, "dilations", op.dilations);
  op.groups = parser.template read_constant<int32_t>("groups", 1);
  const auto pad_type = parser.template read_constant<std::string>("pad_type");
  if (pad_type == "valid") return {};
  if (pad_type != "custom") return pad_type;
  read_window_argument(parser, "pad", op.pads);
  return {};
}

template <class Op> window_axis make_window_axis(const Op& op, size_t axis, int64_t input_size, int64_t output_size) {
  return {.in_size = input_size,
          .out_size = output_size,
          .window_size = op.window[axis],
          .step = op.strides[axis],
          .dilation = op.dilations[axis]};
}
template <class Op> void set_pads(Op& op, size_t axis, window_pads pads) {
  op.pads[2 * axis] = pads.before;
  op.pads[2 * axis + 1] = pads.after;
}

// Returns the sizes of an image without batch and channels.
std::span<const int64_t> image_sizes(const Tensor& tensor) { return std::span(tensor.shape).subspan(2); }

// Computes the pads of a convolution for "same" padding, with which each output size is the input size divided by the
// stride, rounded up. If a size is 0, or dynamic and thus negative, the runtime computes the pads. A 1D convolution is
// computed as a 2D convolution with a height of 1, so its first axis is 1.
template <class Op>
void set_same_pads(Op& op, window_padding padding, const Tensor& input, const Tensor& output) {
  const auto input_sizes = image_sizes(input);
  const auto is_dynamic_or_empty = [](int64_t size) { return size <= 0; };
  if (std::ranges::any_of(input_sizes, is_dynamic_or_empty) ||
      std::ranges::any_of(image_sizes(output), is_dynamic_or_empty)) {
    op.pad_type = padding;
    return;
  }
  const size_t first_axis = first_window_axis(op);
  for (size_t axis = first_axis; axis < Op::dimensions; ++axis) {
    const int64_t input_size = input_sizes[axis - first_axis];
    const int64_t output_size = same_padding_output_size(input_size, op.strides[axis]);
    set_pads(op, axis, compute_same_padding(make_window_axis(op, axis, input_size, output_size), padding));
  }
}

// Computes the pads of a transposed convolution for "same" padding. They are those of the forward convolution that it
// inverts, which computes n output elements from n * stride input elements. These pads don't depend on n, so they are
// computed for n = 1. A 1D convolution is computed as a 2D convolution with a height of 1, so its first axis is 1.
template <class Op> void set_transposed_same_pads(Op& conv) {
  const size_t first_axis = first_window_axis(conv);
  const auto input_sizes = image_sizes(*conv.input("input"));
  for (size_t axis = first_axis; axis < Op::dimensions; ++axis) {
    const int64_t forward_input_size = conv.strides[axis];
    constexpr int64_t forward_output_size = 1;
    const window_axis forward_window = make_window_axis(conv, axis, forward_input_size, forward_output_size);
    set_pads(conv, axis, compute_same_padding(forward_window, same_padding));
    if constexpr (Op::dimensions == 2) {
      // A window that spans fewer elements than the stride leaves a gap after it. For example, n windows of 2 elements
      // with a stride of 3 write 3n - 1 elements, but "same" padding requires 3n. A negative pad at the end adds the
      // missing element: the pad is `pads` minus `excess_end_pads`. Static sizes already tell how many elements are
      // missing.
      const int64_t missing_elements = forward_input_size - window_span(forward_window);
      const bool has_dynamic_size = input_sizes[axis - first_axis] < 0;
      if (missing_elements > 0 && has_dynamic_size) conv.excess_end_pads[2 * axis + 1] = missing_elements;
    }
  }
  // The runtime computes the pads of 3D convolutions from this type, also for dynamic sizes.
  if constexpr (Op::dimensions == 3) conv.pad_type = same_padding;
}

template <class Op> void set_auto_pads(Op& conv, const std::string& pad_type) {
  if (conv.transposed) {
    const std::string message_prefix = Op::dimensions == 2 ? " " : "";
    if (pad_type != "same") fail_reading(message_prefix + "Unsupported conv pad type " + pad_type);
    return set_transposed_same_pads(conv);
  }
  if (pad_type != "same" && pad_type != "same_lower") fail_reading("Unsupported conv pad type " + pad_type);
  const window_padding padding = pad_type == "same" ? same_padding : same_lower_padding;
  set_same_pads(conv, padding, *conv.input("input"), *conv.output("output"));
}

// Converts a convolution or a transposed convolution of the model to an operation of type `Op`, which is a class for
// images or for volumes. `x` is its input. If the model only states a type of padding, such as "same", the pads are
// computed from the sizes. `parser` reads the operation of the model.
template <class Op>
void add_convolution(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets,
                     Tensor* x, bool is_transposed) {
  OperationParser<Op> parser(context, qef_op, opsets);
  Op& conv = *parser.op;
  conv.transposed = is_transposed;
  conv.set_input("input", x);
  const Tensor& weights = parser.read_input("weights", "weight");
  const std::string auto_pad_type = read_window_and_auto_pad_type(parser, weights);
  parser.create_output("output");
  if (!auto_pad_type.empty()) set_auto_pads(conv, auto_pad_type);
  if (Tensor* bias = read_optional_tensor_argument(context, qef_op, "bias")) conv.set_input("bias", bias);
  parser.add_operation_to_block();
  conv.lower();                          // replaces what kernels don't support by other operations of the block
}

void read_convolution(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  Tensor* const x = read_tensor_argument(context, qef_op, "x");
  if (!x) fail_reading(" Failed to parse input argument");
  const size_t rank = x->rank();         // includes the batch and the channels
  if (rank < 3 || rank > 5) fail_reading("only 1d, 2d and 3d convolutions are supported");
  const bool is_transposed = opsets.canonical_operator_name(qef_op) == "conv_transpose";
  if (rank == 5) add_convolution<op::conv_3d>(context, qef_op, opsets, x, is_transposed);
  else add_convolution<op::conv>(context, qef_op, opsets, x, is_transposed);
}

// Reads the operator `conv_grad`, which computes the gradients of a convolution's input, weights and bias from "dy",
// the gradient of its output. `parser` reads the operation of the model, and `parser->` accesses the new operation of
// the compiler.
void read_conv_grad(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  OperationParser<op::conv_grad> parser(context, qef_op, opsets);
  op::conv_grad& grad = *parser.op;
  const size_t rank = parser.read_input("dy", "dy").rank();
  const bool is_supported_rank = rank == 3 || rank == 4;
  if (!is_supported_rank || parser.read_input("input", "x").rank() != rank)
    fail_reading("only 1d and 2d convolutions are supported");
  grad.has_input_grad = parser.read_constant<bool>("has_input_grad");
  grad.has_weight_grad = parser.read_constant<bool>("has_weight_grad");
  grad.has_bias_grad = parser.read_constant<bool>("has_bias_grad");
  const Tensor& weights = parser.read_input("weights", "weight");
  const std::string auto_pad_type = read_window_and_auto_pad_type(parser, weights);
  if (!auto_pad_type.empty()) {
    if (auto_pad_type != "same") fail_reading("Unsupported conv pad type " + auto_pad_type);
    set_same_pads(grad, same_padding, *grad.input("input"), *grad.input("dy"));
  }
  if (grad.groups > 1) fail_reading("Group conv_grad is not yet supported");

  // The model operation only has the results that are asked for.
  size_t output_index = 0;
  if (grad.has_input_grad) parser.create_output("dx", output_index++);
  if (grad.has_weight_grad) parser.create_output("dw", output_index++);
  if (grad.has_bias_grad) parser.create_output("db", output_index);
  parser.add_operation_to_block();
  grad.lower();                          // adapts the padding to the kernels
}

}  // namespace

NamedReaders convolution_readers() {
  return {{"conv", read_convolution}, {"conv_transpose", read_convolution}, {"conv_grad", read_conv_grad}};
}

}  // namespace velt::graph_compiler
