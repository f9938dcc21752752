// Convolutions and transposed convolutions.
#include "graph/frontend/readers/readers.h"
#include "ops/convolution/conv_grad_op.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

// What a spatial dimension needs so that every `stride` inputs give one output.
int64_t padding_for_same(int64_t size, int64_t stride, int64_t span) {
  // For example, size 7, stride 2 and span 3 give 4 outputs, which need (4 - 1) * 2 + 3 = 9
  // inputs, so 2 are padded. With stride 2 and span 1, size 4 would give -1, hence the lower bound
  // of 0.
  return std::max<int64_t>(0, ((size + stride - 1) / stride - 1) * stride + span - size);
}

// Windows of `rank` - 2 dimensions: a row has only a width. Answers whether the pads are known, and else how the model
// calls them.
struct pads_read { bool done; std::string how; };
template <class Op> pads_read read_windows(Reading<Op>& reading, const Tensor& weights, size_t rank) {
  Op& op = *reading.op;
  // Rank 3 gives 1, so only the entry for the width is written and the one for the height stays as
  // the operation has it. Callers must have checked that the rank is 3 or 4, since a larger one
  // would wrap around.
  const size_t first_axis = 4 - rank;
  for (size_t axis = first_axis; axis < 2; ++axis) op.kernel[axis] = weights.shape[2 + axis - first_axis];
  const auto read = [&](const char* name, auto& numbers) {
    const std::vector<int64_t> given = reading.ints(name);
    // Skips the entries of the missing height: one of two strides, or two of four pads, so that a
    // 1d pair of pads lands in entries 2 and 3. Numbers that the model leaves out keep their
    // initial values, and surplus ones are ignored.
    const size_t first = numbers.size() / 2 * first_axis;
    std::copy_n(given.begin(), std::min(given.size(), numbers.size() - first), numbers.begin() + ptrdiff_t(first));
  };
  read("strides", op.strides);
  read("dilations", op.dilations);
  op.groups = reading.template constant<int32_t>("groups", 1);
  const auto how = reading.template constant<std::string>("pad_type", "");
  if (how == "custom") read("pad", op.pads);
  // For "valid" the pads stay as the operation has them. Every other word, and a missing one, is
  // left to the caller, who must work out the pads or fail.
  return {how == "custom" || how == "valid", how};
}

// The pads that make `to` as large as `from`, its size divided by the strides. Where sizes are open, the run finds
// them.
void fit_same_pads(op::conv_base& op, conv_pad_type how, const size_list& from, const size_list& to) {
  const auto is_open = [](const size_list& sizes) {
    // Skips the batch and channel dimensions. An open batch size doesn't keep the pads from being
    // computed here.
    return std::any_of(sizes.begin() + 2, sizes.end(), [](int64_t size) { return size < 0; });
  };
  if (is_open(from) || is_open(to)) {
    op.pad_type = how;
    return;
  }
  const size_t first_axis = 4 - from.size();
  for (size_t axis = first_axis; axis < 2; ++axis) {
    // The span is what a dilated kernel covers: kernel 3 with dilation 2 reaches over 2 * 2 + 1 =
    // 5 inputs.
    const int64_t span = op.dilations[axis] * (op.kernel[axis] - 1) + 1,
                  all = padding_for_same(from[2 + axis - first_axis], op.strides[axis], span);
    // An odd total can't be split evenly. Of 3, "same" puts 1 before and 2 after, and the other
    // type puts 2 before and 1 after.
    op.pads[2 * axis] = how == conv_pad_type::same ? all / 2 : all - all / 2;
    op.pads[2 * axis + 1] = all - op.pads[2 * axis];
  }
}

void read_same_pads(Reading<op::conv>& reading, const std::string& how, size_t first_axis) {
  op::conv& conv = *reading.op;
  if (how != "same" && (how != "same_lower" || conv.transposed))
    reading.fail((conv.transposed ? " Unsupported conv pad type " : "Unsupported conv pad type ") + how);
  if (!conv.transposed)
    return fit_same_pads(conv, how == "same" ? conv_pad_type::same : conv_pad_type::same_lower,
                         conv.input("input")->shape, conv.output("output")->shape);
  for (size_t axis = first_axis; axis < 2; ++axis) {
    // Here the total doesn't depend on sizes, so open shapes need no special case. Kernel 4 with
    // stride 2 gives 4 - 2 = 2, and n inputs then make (n - 1) * 2 + 4 - 2 = 2n outputs.
    const int64_t all = std::max<int64_t>(0, conv.dilations[axis] * (conv.kernel[axis] - 1) + 1 - conv.strides[axis]);
    conv.pads[2 * axis] = all / 2;
    conv.pads[2 * axis + 1] = all - all / 2;
  }
}

int read_conv(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names,
              bool transposed) {
  return attempt(context, source, [&] {
    Reading<op::conv> reading(context, source, names);
    op::conv& conv = *reading.op;
    conv.transposed = transposed;
    const size_t rank = reading.input("input", "x", 0, " Failed to parse input argument").rank();
    // This also guards the 4 - rank here and in read_windows.
    if (rank != 3 && rank != 4) reading.fail("only 1d, 2d and 3d convolutions are supported");
    const Tensor& weights = reading.input("weights", "weight");
    const auto [has_pads, how] = read_windows(reading, weights, rank);
    conv.output_shape = reading.ints("output_shape");
    reading.output("output");
    // Comes after the output is read, because the pads of a plain convolution are found from the
    // shapes of both input and output.
    if (!has_pads) read_same_pads(reading, how, 4 - rank);
    if (Tensor* bias = read_optional_tensor_argument(context, source, "bias")) conv.set_input("bias", bias);
    // `conv` is still used after finish(), which therefore has to keep the operation alive.
    reading.finish();
    conv.lower();
    return 0;
  });
}

int read_conv_grad(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
  return attempt(context, source, [&] {
    Reading<op::conv_grad> reading(context, source, names);
    op::conv_grad& grad = *reading.op;
    const size_t rank = reading.input("dy", "dy").rank();
    // The windows slide over x and dy has the shape of what they produce, so both need the same
    // number of dimensions.
    if ((rank != 3 && rank != 4) || reading.input("input", "x").rank() != rank)
      reading.fail("only 1d and 2d convolutions are supported");
    grad.has_input_grad = reading.constant("has_input_grad", false);
    grad.has_weight_grad = reading.constant("has_weight_grad", false);
    grad.has_bias_grad = reading.constant("has_bias_grad", false);
    const auto [has_pads, how] = read_windows(reading, reading.input("weights", "weight"), rank);
    if (!has_pads && how != "same") reading.fail("Unsupported conv pad type " + how);
    // The pads are those of the forward convolution, which leads from x to a result shaped like
    // dy.
    if (!has_pads) fit_same_pads(grad, conv_pad_type::same, grad.input("input")->shape, grad.input("dy")->shape);
    // Can only be tested after read_windows, which sets the groups.
    if (grad.groups > 1) reading.fail("Group conv_grad is not yet supported");
    // Results are numbered without gaps. If only the gradients of weights and bias are wanted, dw
    // is result 0 and db is result 1.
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
  // The reader captures `transposed` by value, since its row outlives the loop variable.
  for (const bool transposed : {false, true})
    add_rows(rows, {transposed ? "conv_transpose" : "conv"},
             [=](ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
               return read_conv(context, source, names, transposed);
             });
  add_rows(rows, {"conv_grad"}, read_conv_grad);
  return rows;
}

}  // namespace velt::graph_compiler
