// Converts convolutions in the compiler to ones that kernels support: transposed ones to ordinary ones, and asymmetric
// padding to symmetric padding or a separate operation.
#include "graph/ir/options.h"
#include "ops/convolution/conv_kernels.h"
#include "ops/convolution/operation_builder.h"
#include "ops/data_movement/pad/pad_op.h"
#include "ops/data_movement/permute_op.h"
#include "ops/data_movement/reshape_op.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

// Adds an operation that reshapes the weights of a convolution. If their shape is dynamic, the new shape is also an
// operand, in which -1 stands for the dynamic size.
Tensor* add_weights_reshape(conv& conv_op, Tensor* in, const size_list& shape) {
  const auto configure = [&](reshape& op) {
    op.attributes = conv_op.attributes;
    if (!in->has_dynamic_shape()) return;
    std::vector<int32_t> sizes;
    for (const int64_t size : shape) sizes.push_back(static_cast<int32_t>(std::max<int64_t>(size, -1)));
    op.set_input("shape", conv_op.owner->add_tensor(TensorConstant::make_int32("shape(" + in->name() + ")", sizes)));
  };
  return operation_builder(conv_op).add<reshape>("reshape", in, shape, "reshape(" + in->name() + ")", configure);
}

// Adds operations that convert the weights of a transposed convolution, [C, O / G, ...], to those of an ordinary one,
// [O, C / G, ...], with the elements of each window in reverse order. G is the number of groups. C may be dynamic.
Tensor* transpose_and_flip_weights(conv& conv_op, Tensor* weights) {
  operation_builder builder(conv_op);
  const auto copy_attributes = [&](Operation& op) { op.attributes = conv_op.attributes; };
  const bool has_rows = weights->rank() == 4;

  // [G, C / G, O / G, ...]
  size_list shape = weights->shape;
  if (shape[0] >= 0) shape[0] /= conv_op.groups;
  shape.insert(shape.begin(), conv_op.groups);
  Tensor* const grouped_weights = add_weights_reshape(conv_op, weights, shape);

  // [G, O / G, C / G, ...]
  std::swap(shape[1], shape[2]);
  Tensor* const swapped_weights = builder.add<permute>("permute", grouped_weights, shape,
                                                       "permute(" + grouped_weights->name() + ")", [&](permute& op) {
                                                         op.perm = {0, 2, 1, 3};
                                                         if (has_rows) op.perm.push_back(4);
                                                         copy_attributes(op);
                                                       });
  // [O, C / G, ...]
  if (shape[1] >= 0) shape[1] *= shape[0];
  shape.erase(shape.begin());
  Tensor* const merged_weights = add_weights_reshape(conv_op, swapped_weights, shape);
  return builder.add<reverse>("reverse", merged_weights, shape, "reverse(" + merged_weights->name() + ")",
                              [&](reverse& op) {
                                op.axes = {2};
                                if (has_rows) op.axes.push_back(3);
                                copy_attributes(op);
                              });
}

}  // namespace

void conv::lower() {
  if (!transposed) {
    inputs_per_group = input("weights")->shape[1];
    replace_unsupported_pads();
    return;
  }
  const bool has_kernel = choose_transposed_kernel(TargetUnit::Default) != 0;
  if (!has_kernel) convert_to_ordinary_convolution();
}

// Makes the padding symmetric, as kernels of devices need it. `make_pads_symmetric` can only increase the padding at
// the end of a dimension: 2 elements before and 1 after become 2 and 2. With 1 before and 2 after, adds an operation
// that pads the input instead, and removes the padding from the convolution. Kernels of the host support such padding.
void conv::replace_unsupported_pads() {
  make_pads_symmetric();
  const bool is_symmetric = pads[0] == pads[1] && pads[2] == pads[3];
  if (is_symmetric || pad_type != explicit_padding || targets_host(*this)) return;
  Tensor* const x = input("input");
  const size_t rank = x->rank();
  // The padding before and after each dimension. Only spatial dimensions have any. 1D images use only the last two
  // elements of `pads`.
  std::vector<int64_t> pads_per_dimension(4, 0);
  const size_t first_pad = 8 - 2 * rank;
  pads_per_dimension.insert(pads_per_dimension.end(), pads.begin() + ptrdiff_t(first_pad), pads.end());
  size_list shape = x->shape;
  for (size_t k = 2; k < rank; ++k)
    if (shape[k] >= 0) shape[k] += pads_per_dimension[2 * k] + pads_per_dimension[2 * k + 1];
  operation_builder builder(*this);
  Tensor* const padded_input =
      builder.add<pad>("pad", x, std::move(shape), "pad(of:" + x->name() + ")", [&](pad& op) {
        op.type = "velt_internal.pad";
        op.pads = std::move(pads_per_dimension);
      });
  set_input("input", padded_input);
  pads = {};
}

namespace {

// Adds an operation that dilates the input of a transposed convolution by its strides.
Tensor* add_input_dilation(conv& conv_op, Tensor* x) {
  const size_t rank = x->rank(), first_axis = 4 - rank;    // 1D layers use only the last stride
  size_list shape = x->shape;
  for (size_t k = 2; k < rank; ++k) {
    const int64_t stride = conv_op.strides[k - 2 + first_axis];
    shape[k] = shape[k] < 0 ? IR::dynamic_size : (shape[k] - 1) * stride + 1;
  }
  const std::string name =                                 // only for debugging
      conv_op.output("output")->name() + "=conv(conv_trans_manipulate_input(of:" + x->name() + "))";
  return operation_builder(conv_op).add<conv_transpose_manipulate_input>(
      "conv_transpose_manipulate_input", x, std::move(shape), name, [&](conv_transpose_manipulate_input& op) {
        op.type = "velt_internal.conv_transpose_manipulate_input";
        op.strides = conv_op.strides;
      });
}

struct axis_padding { int64_t before, after; };

// Returns the padding of the ordinary convolution that replaces a transposed one: the size of the dilated window - 1,
// minus the padding of the transposed one. It's negative if the input must be cropped. For example, a window of 3
// elements and a padding of 1 need a padding of 3 - 1 - 1 = 1. The sizes are those of the dilated input and the output.
axis_padding find_ordinary_padding(const conv& transposed_conv, size_t axis, int64_t input_size, int64_t output_size) {
  const size_t before = 2 * axis, after = before + 1;
  const auto& pads = transposed_conv.pads;
  const int64_t window_extent = (transposed_conv.window[axis] - 1) * transposed_conv.dilations[axis];
  const bool has_static_size = input_size >= 0 && output_size >= 0;
  // If the output size is known, it also tells how many elements the model adds at the end of the output.
  const int64_t pad_after = has_static_size
                                ? output_size - input_size + pads[before]
                                : window_extent - pads[after] + transposed_conv.excess_end_pads[after];
  return {.before = window_extent - pads[before], .after = pad_after};
}

}  // namespace

// Replaces a transposed convolution by an ordinary one with a dilated input and flipped windows. If this needs negative
// padding, the input is cropped instead.
void conv::convert_to_ordinary_convolution() {
  Tensor *x = input("input"), *const y = output("output");
  if (strides != std::array<int64_t, 2>{1, 1}) x = add_input_dilation(*this, x);

  const size_t rank = x->rank(), first_axis = 4 - rank;    // 1D layers use only the last axis
  std::array<int64_t, 4> new_pads{};
  std::vector<operation_builder::slice_range> input_ranges(rank);
  bool needs_crop = false;
  for (size_t k = 2; k < rank; ++k) {
    const size_t axis = k - 2 + first_axis;
    const axis_padding padding = find_ordinary_padding(*this, axis, x->shape[k], y->shape[k]);
    new_pads[2 * axis] = std::max<int64_t>(padding.before, 0);
    new_pads[2 * axis + 1] = std::max<int64_t>(padding.after, 0);
    // Negative padding removes elements. An end of 0 or less counts from the end of the dimension.
    input_ranges[k] = {.begin = std::max<int64_t>(-padding.before, 0), .end = std::min<int64_t>(padding.after, 0)};
    if (padding.before < 0 || padding.after < 0) needs_crop = true;
  }
  if (needs_crop) x = operation_builder(*this).add_slice(x, input_ranges, "slice(of:" + x->name() + ")");

  set_input("input", x);
  set_input("weights", transpose_and_flip_weights(*this, input("weights")));
  transposed = false;
  strides = {1, 1};
  pads = new_pads;
  excess_end_pads = {};
  pad_type = explicit_padding;
  lower();
}

// --- Dilation of the input -------------------------------------------------------------------------------------------

std::string conv_transpose_manipulate_input::to_string() const {
  return output("output")->name() + " = conv_transpose_manipulate_input(x=" + input("input")->name() + ")";
}

int conv_transpose_manipulate_input::validate() {
  constexpr VELTDataType types[] = {VELTDataTypeFloat16, VELTDataTypeFloat32};
  return check_types(*this, types, "operation only supports fp16 and fp32 operands");
}

// Writes the operation to the serialized graph. It dilates the input of a transposed convolution by the strides of this
// convolution: with a stride of 3, two zeros are inserted between adjacent elements. `factor` has a value for each
// spatial dimension of the tensor.
int conv_transpose_manipulate_input::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  const auto row_stride = static_cast<uint64_t>(strides[0]), column_stride = static_cast<uint64_t>(strides[1]);
  conv_transpose_expand_params params{};
  params.single_thread = has_single_thread_option(*this);
  const bool has_rows = input("input")->rank() == 4;
  if (has_rows) {
    params.factor[0] = row_stride;
    params.factor[1] = column_stride;
  } else {                               // 1D images only have columns
    params.factor[0] = column_stride;
  }
  return emit_kernel_call(builder, *this, ir_tensors, KERNEL_CONV_TRANS_EXPAND_INPUT, params, {"output"}, {"input"});
}

}  // namespace velt::graph_compiler::op
