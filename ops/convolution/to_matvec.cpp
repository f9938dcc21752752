// A convolution whose kernel covers its whole input gives one position: its rows times a matrix.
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

bool conv::become_matvec(bool apply) {
  Tensor *const x = input("input"), *const w = input("weights"), *const y = output("output"),
         *const b = find_input("bias");
  const auto is_ours = [&](const Tensor* tensor) {
    return !tensor || (tensor->is_constant() && tensor->is_contiguous() && sole_user(tensor) == this);
  };
  const auto is_usual = [](VELTDataType type) { return type == VELTDataTypeFloat32 || type == VELTDataTypeFloat16; };
  if (find_input("custom_lut") || groups > 128 || (groups > 1 && groups == x->shape[1]) || has_unknown_sizes(x, 1) ||
      has_unknown_sizes(y, 1) || !is_ours(w) || !is_ours(b) || !is_usual(x->data_type) || !is_usual(y->data_type) ||
      (b && b->data_type != y->data_type) || !x->is_contiguous() || !y->is_contiguous() ||
      std::ranges::any_of(pads, [](int64_t pad) { return pad != 0; }) || pad_type != pads_given)
    return false;
  if (!std::equal(w->shape.begin() + 2, w->shape.end(), x->shape.begin() + 2) ||
      std::any_of(y->shape.begin() + 2, y->shape.end(), [](int64_t size) { return size != 1; }) ||
      (dilations != std::array<int64_t, 2>{1, 1} && (w->shape[0] != 1 || w->shape[1] != 1)))
    return false;
  if (apply) replace_by_matvecs();
  return true;
}

// A product for each group. A single one adds the bias itself; else this comes behind all of them.
void conv::replace_by_matvecs() {
  operation_builder around(*this);
  Tensor *const x = input("input"), *const w = input("weights"), *const y = output("output"), *b = find_input("bias");
  const int64_t images = x->shape[0], outputs = w->shape[0], inner = w->num_elements() / outputs;
  const std::string purpose = ", for: matvec(" + y->name() + ")";
  const auto like_us = [&](Operation& op) { op.attributes = attributes; };
  const auto reshaped = [&](Tensor* from, size_list shape) {
    return around.add<reshape>("reshape", from, std::move(shape), "reshape(" + from->name() + ")", like_us);
  };
  const auto multiply = [&](Tensor* vector, Tensor* matrix, Tensor* bias, std::string name) {
    auto product = std::make_unique<matvec>();
    product->attributes = attributes;
    product->compute_type = compute_type;
    product->set_input("vector", vector);
    product->set_input("matrix", matrix);
    if (bias) product->set_input("bias", bias);
    return around.add(std::move(product), "linear", *y, {images, matrix->shape[0]}, std::move(name));
  };
  Tensor *const rows = around.add<flatten2d>("flatten2d", x, {images, groups * inner},
                                             "flatten2d(of: " + x->name() + purpose + ")", like_us),
         *const matrices = reshaped(w, {outputs, inner}), *result;
  if (groups == 1) {
    if (b && b->rank() != 1) b = reshaped(b, {outputs});
    result = multiply(rows, matrices, b, "pre_expand(of:" + y->name() + purpose + ")");
  } else {
    const auto take_group = [&](Tensor* from, size_t axis, int64_t size, int64_t group) {
      operation_builder::taken part[2];
      part[axis] = {group * size, (group + 1) * size};
      return around.add_part(from, part,
                             "slice(of:" + from->name() + purpose + ", index: " + std::to_string(group) + ")");
    };
    auto joined = std::make_unique<concat>();
    joined->axis = 1;
    for (int64_t g = 0; g < groups; ++g)
      joined->set_input(concat::input_name(size_t(g), size_t(groups)),
                        multiply(take_group(rows, 1, inner, g), take_group(matrices, 0, outputs / groups, g), nullptr,
                                 "pre_concat(of:" + y->name() + purpose + ", index: " + std::to_string(g) + ")"));
    result = around.add(std::move(joined), "concat", *y, {images, outputs},
                        "pre_expand(of:" + y->name() + purpose + ")");
    if (b) {
      auto add = std::make_unique<binary_arithmetic>("add");
      add->set_input("input0", result);
      add->set_input("input1", reshaped(b, {1, outputs}));
      result =
          around.add(std::move(add), "add", *y, {images, outputs}, "pre_activation(of:" + y->name() + purpose + ")");
    }
  }
  if (activation) {
    activation->set_input("input", result);
    result = add_clone(*owner, *result);
    activation->set_output("output", result);
    owner->add_operation(std::move(activation));
  }
  auto expand = make_internal<copy>("expand_dims", location);
  expand->set_input("input", result);
  replace(std::move(expand), "output", y);           // this operation is gone now
}

}  // namespace velt::graph_compiler::op
