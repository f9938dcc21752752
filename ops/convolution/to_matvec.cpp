// Converts convolutions to matrix-vector products if the window covers the whole input, so that the output has a single
// position.
#include "graph/compiler/rewrite.h"
#include "graph/ir/options.h"
#include "ops/arithmetic/binary_op.h"
#include "ops/convolution/conv_op.h"
#include "ops/convolution/operation_builder.h"
#include "ops/data_movement/concat_op.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/reshape_op.h"
#include "ops/matvec/matvec_op.h"

#include <algorithm>

namespace velt::graph_compiler::op {

bool conv::try_convert_to_matvec(bool apply) {
  Tensor *const x = input("input"), *const w = input("weights"), *const y = output("output"),
         *const b = find_input("bias");
  const auto is_private_constant = [&](const Tensor* tensor) {
    return !tensor || (tensor->is_constant() && tensor->is_contiguous() && find_sole_user(tensor) == this);
  };
  const auto is_fp32_or_fp16 = [](VELTDataType type) {
    return type == VELTDataTypeFloat32 || type == VELTDataTypeFloat16;
  };
  if (find_input("custom_lut") || groups > 128 || (groups > 1 && groups == x->shape[1]) || has_dynamic_sizes(x, 1) ||
      has_dynamic_sizes(y, 1) || !is_private_constant(w) || !is_private_constant(b) || !is_fp32_or_fp16(x->data_type) ||
      !is_fp32_or_fp16(y->data_type) || (b && b->data_type != y->data_type) || !x->is_contiguous() ||
      !y->is_contiguous() || std::ranges::any_of(pads, [](int64_t pad) { return pad != 0; }) ||
      pad_type != explicit_padding)
    return false;
  if (!std::equal(w->shape.begin() + 2, w->shape.end(), x->shape.begin() + 2) ||
      std::any_of(y->shape.begin() + 2, y->shape.end(), [](int64_t size) { return size != 1; }) ||
      (dilations != std::array<int64_t, 2>{1, 1} && (w->shape[0] != 1 || w->shape[1] != 1)))
    return false;
  if (apply) replace_by_matvecs();
  return true;
}

// Replaces this operation by a matrix-vector product for each group. With a single group, the product also adds the
// bias. With several groups, the bias is added after their results are concatenated.
void conv::replace_by_matvecs() {
  operation_builder builder(*this);
  Tensor *const x = input("input"), *const w = input("weights"), *const y = output("output"), *b = find_input("bias");
  const int64_t images = x->shape[0], output_channels = w->shape[0],
                inputs_per_group = w->num_elements() / output_channels;
  const std::string name_suffix = ", for: matvec(" + y->name() + ")";
  const auto copy_attributes = [&](Operation& op) { op.attributes = attributes; };
  const auto add_reshape = [&](Tensor* in, size_list shape) {
    return builder.add<reshape>("reshape", in, std::move(shape), "reshape(" + in->name() + ")", copy_attributes);
  };
  const auto add_matvec = [&](Tensor* vector, Tensor* matrix, Tensor* bias, std::string name) {
    auto product = std::make_unique<matvec>();
    product->attributes = attributes;
    product->compute_type = compute_type;
    product->set_input("vector", vector);
    product->set_input("matrix", matrix);
    if (bias) product->set_input("bias", bias);
    return builder.add(std::move(product), "linear", *y, {images, matrix->shape[0]}, std::move(name));
  };
  Tensor *const input_matrix =
                    builder.add<flatten2d>("flatten2d", x, {images, groups * inputs_per_group},
                                           "flatten2d(of: " + x->name() + name_suffix + ")", copy_attributes),
                *const weight_matrix = add_reshape(w, {output_channels, inputs_per_group}), *result;
  if (groups == 1) {
    if (b && b->rank() != 1) b = add_reshape(b, {output_channels});
    result = add_matvec(input_matrix, weight_matrix, b, "pre_expand(of:" + y->name() + name_suffix + ")");
  } else {
    const auto add_group_slice = [&](Tensor* in, size_t axis, int64_t size, int64_t group) {
      operation_builder::slice_range ranges[2];
      ranges[axis] = {group * size, (group + 1) * size};
      return builder.add_slice(in, ranges,
                               "slice(of:" + in->name() + name_suffix + ", index: " + std::to_string(group) + ")");
    };
    auto concatenation = std::make_unique<concat>();
    concatenation->axis = 1;
    for (int64_t g = 0; g < groups; ++g)
      concatenation->set_input(
          concat::input_name(size_t(g), size_t(groups)),
          add_matvec(add_group_slice(input_matrix, 1, inputs_per_group, g),
                     add_group_slice(weight_matrix, 0, output_channels / groups, g), nullptr,
                     "pre_concat(of:" + y->name() + name_suffix + ", index: " + std::to_string(g) + ")"));
    result = builder.add(std::move(concatenation), "concat", *y, {images, output_channels},
                         "pre_expand(of:" + y->name() + name_suffix + ")");
    if (b) {
      auto add = std::make_unique<binary_arithmetic>("add");
      add->set_input("input0", result);
      add->set_input("input1", add_reshape(b, {1, output_channels}));
      result = builder.add(std::move(add), "add", *y, {images, output_channels},
                           "pre_activation(of:" + y->name() + name_suffix + ")");
    }
  }
  if (activation) {
    activation->set_input("input", result);
    result = add_tensor_like(*owner, *result);
    activation->set_output("output", result);
    owner->add_operation(std::move(activation));
  }
  auto expand = make_internal_op<copy>("expand_dims", location);
  expand->set_input("input", result);
  replace_producer(std::move(expand), "output", y);           // this deletes the convolution
}

}  // namespace velt::graph_compiler::op
