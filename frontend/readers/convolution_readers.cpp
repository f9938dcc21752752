// Convolutions and transposed convolutions.
#include "foundation/window.h"
#include "frontend/readers/readers.h"
#include "ops/convolution/conv_grad_op.h"
#include "ops/convolution/volumes/conv_3d_op.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

// The model's dimension 2 is the operation's first one, but for rows: they are images that are one row high.
template <class Op> size_t first_axis(const Op& op) { return Op::dimensions + 2 - op.input("input")->rank(); }

// Answers how the model calls the pads that are not known yet. Windows must be known: pads are computed with them.
template <class Op> std::string read_windows(Reading<Op>& reading, const Tensor& weights) {
  Op& op = *reading.op;
  const size_t first = first_axis(op);
  if (op::has_unknown_sizes(&weights, 2)) reading.fail(op::unknown_layer, MessageLevel::unsupported);
  std::copy(weights.shape.begin() + 2, weights.shape.end(), op.window.begin() + ptrdiff_t(first));
  const auto read = [&](const char* name, auto& numbers) {
    const std::vector<int64_t> given = reading.ints(name);
    const size_t skipped = numbers.size() / Op::dimensions * first;
    std::copy_n(given.begin(), std::min(given.size(), numbers.size() - skipped), numbers.begin() + ptrdiff_t(skipped));
  };
  read("strides", op.strides);
  read("dilations", op.dilations);
  op.groups = reading.template constant<int32_t>("groups", 1);
  const auto how = reading.template constant<std::string>("pad_type", "");
  if (how == "custom") read("pad", op.pads);
  return how == "custom" || how == "valid" ? std::string() : how;
}

template <class Op> window_axis window_over(const Op& op, size_t axis, int64_t in, int64_t out) {
  return {.in = in, .out = out, .window = op.window[axis], .step = op.strides[axis], .dilation = op.dilations[axis]};
}
template <class Op> void set_pads(Op& op, size_t axis, window_pads pads) {
  op.pads[2 * axis] = pads.before, op.pads[2 * axis + 1] = pads.after;
}

// The pads with which `to` has the size of `from` divided by the strides. Where sizes are unknown, the run finds them;
// no pads give no results where there are no elements.
template <class Op> void fit_same_pads(Op& op, window_padding how, const size_list& from, const size_list& to) {
  const auto has_no_pads = [](const size_list& sizes) {
    return std::any_of(sizes.begin() + 2, sizes.end(), [](int64_t size) { return size <= 0; });
  };
  if (has_no_pads(from) || has_no_pads(to)) {
    op.pad_type = how;
    return;
  }
  const size_t first = first_axis(op);
  for (size_t axis = first; axis < Op::dimensions; ++axis) {
    const int64_t in = from[2 + axis - first];
    set_pads(op, axis, same_pads(window_over(op, axis, in, same_outputs(in, op.strides[axis])), how));
  }
}

template <class Op> void read_same_pads(Reading<Op>& reading, const std::string& how) {
  Op& conv = *reading.op;
  if (how != "same" && (how != "same_lower" || conv.transposed))
    reading.fail(
        (conv.transposed && Op::dimensions == 2 ? " Unsupported conv pad type " : "Unsupported conv pad type ") + how);
  if (!conv.transposed)
    return fit_same_pads(conv, how == "same" ? pads_same : pads_same_lower,
                         conv.input("input")->shape, conv.output("output")->shape);
  const size_t first = first_axis(conv);
  for (size_t axis = first; axis < Op::dimensions; ++axis) {
    // The same pads serve the convolution in the opposite direction, which makes one element from each step of results.
    const window_axis back = window_over(conv, axis, conv.strides[axis], 1);
    set_pads(conv, axis, same_pads(back, pads_same));
    // Windows that reach less far than their steps leave results behind the last one.
    if constexpr (Op::dimensions == 2)
      if (window_span(back) < back.in && conv.input("input")->shape[2 + axis - first] < 0)
        conv.end_excess[2 * axis + 1] = back.in - window_span(back);
  }
  if constexpr (Op::dimensions == 3) conv.pad_type = pads_same;
}

template <class Op>
int read_conv(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names, Tensor* x,
              bool transposed) {
  Reading<Op> reading(context, source, names);
  Op& conv = *reading.op;
  conv.transposed = transposed;
  conv.set_input("input", x);
  const std::string same = read_windows(reading, reading.input("weights", "weight"));
  reading.output("output");
  if (!same.empty()) read_same_pads(reading, same);
  if (Tensor* bias = read_optional_tensor_argument(context, source, "bias")) conv.set_input("bias", bias);
  reading.finish();
  conv.lower();
  return 0;
}

int read_any_conv(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names,
                  bool transposed) {
  return attempt(context, source, [&] {
    Tensor* const x = read_tensor_argument(context, source, "x", 0);
    if (!x) throw ReadFailure{MessageLevel::error, " Failed to parse input argument"};
    if (x->rank() < 3 || x->rank() > 5)
      throw ReadFailure{MessageLevel::error, "only 1d, 2d and 3d convolutions are supported"};
    return (x->rank() == 5 ? read_conv<op::conv_3d> : read_conv<op::conv>)(context, source, names, x, transposed);
  });
}

int read_conv_grad(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
  return attempt(context, source, [&] {
    Reading<op::conv_grad> reading(context, source, names);
    op::conv_grad& grad = *reading.op;
    const size_t rank = reading.input("dy", "dy").rank();
    if ((rank != 3 && rank != 4) || reading.input("input", "x").rank() != rank)
      reading.fail("only 1d and 2d convolutions are supported");
    grad.has_input_grad = reading.constant("has_input_grad", false);
    grad.has_weight_grad = reading.constant("has_weight_grad", false);
    grad.has_bias_grad = reading.constant("has_bias_grad", false);
    const std::string how = read_windows(reading, reading.input("weights", "weight"));
    if (!how.empty() && how != "same") reading.fail("Unsupported conv pad type " + how);
    if (!how.empty()) fit_same_pads(grad, pads_same, grad.input("input")->shape, grad.input("dy")->shape);
    if (grad.groups > 1) reading.fail("Group conv_grad is not yet supported");
    size_t next = 0;
    if (grad.has_input_grad) reading.output("dx", next++);
    if (grad.has_weight_grad) reading.output("dw", next++);
    if (grad.has_bias_grad) reading.output("db", next);
    reading.finish();
    grad.lower();
    return 0;
  });
}

}  // namespace

ReaderRows convolution_readers() {
  ReaderRows rows;
  for (const bool transposed : {false, true})
    add_rows(rows, {transposed ? "conv_transpose" : "conv"},
             [=](ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
               return read_any_conv(context, source, names, transposed);
             });
  add_rows(rows, {"conv_grad"}, read_conv_grad);
  return rows;
}

}  // namespace velt::graph_compiler
