// What a convolution takes over from its neighbours, and when it is something simpler.
#include "foundation/element.h"
#include "graph/ir/options.h"
#include "ops/convolution/conv_op.h"
#include "ops/convolution/neighbours.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/reshape_op.h"
#include "ops/matvec/matvec_op.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

// An activation that the kernels apply themselves, as the only reader of a tensor.
elementwise_activation* activation_behind(const Tensor* tensor) {
  auto* const user = dynamic_cast<elementwise_activation*>(sole_user(tensor));
  constexpr VELTActivationFunction fused[] = {VELTActivationFunctionReLU, VELTActivationFunctionLeakyReLU,
                                              VELTActivationFunctionReLU6};
  const bool fits = user && !user->has_parameter_inputs() &&
                    std::ranges::find(fused, user->function) != std::end(fused) &&
                    user->output("output")->is_contiguous();
  return fits ? user : nullptr;
}

std::unique_ptr<elementwise_activation> clone(const elementwise_activation& from) {
  auto copy = std::make_unique<elementwise_activation>(std::string_view(from.kind));
  copy->kind = from.kind;
  copy->type = from.type;
  copy->location = from.location;
  copy->function = from.function;
  copy->alpha = from.alpha;
  copy->beta = from.beta;
  return copy;
}

}  // namespace

// One activation only: a second one works on what the first has made.
bool conv::take_activation(bool apply) {
  elementwise_activation* const next = activation ? nullptr : activation_behind(output("output"));
  if (!next || next->output("output")->shape != output("output")->shape) return false;
  if (!apply) return true;
  activation = clone(*next);
  Tensor* const result = next->output("output");
  owner->drop_operation(next);
  owner->take_over_output(result, this, "output");
  return true;
}

// conv, copy, activation: the copy can come last.
bool conv::swap_copy_and_activation(bool apply) {
  Tensor* const y = output("output");
  auto* const between = activation ? nullptr : dynamic_cast<copy*>(sole_user(y));
  if (!between) return false;
  Tensor* const copied = between->output("output");
  elementwise_activation* const next = activation_behind(copied);
  if (!next || y->has_dynamic_shape() || y->data_type != copied->data_type || !y->is_contiguous() ||
      !copied->is_contiguous() || y->num_elements() != copied->num_elements())
    return false;
  if (!apply) return true;
  Tensor* const result = next->output("output");
  next->set_input("input", y);
  owner->take_over_output(result, between, "output");
  owner->take_over_output(copied, next, "output");
  copied->set_shape(y->shape);
  between->set_input("input", copied);
  return true;
}

// Where a small graph is wanted, weights stay in 16 bits: the kernels widen them.
bool conv::skip_weights_cast(bool apply) {
  Tensor* const weights = input("weights");
  if (owner->options()->optimization_preference != 1 || weights->is_constant()) return false;
  auto* const cast = dynamic_cast<copy*>(owner->sole_producer_of(weights));
  if (!cast || !cast->is_cast() || sole_user(weights) != this) return false;
  Tensor* const stored = cast->input("input");
  if ((stored->data_type != VELTDataTypeFloat16 && weights->data_type != VELTDataTypeFloat32) ||
      !is_floating(stored->data_type) || stored->data_type == VELTDataTypeBFloat16 || stored->shape != weights->shape ||
      stored->strides != weights->strides)
    return false;
  if (apply) set_input("weights", stored);
  return true;
}

// A kernel that covers its whole input gives one position: rows times a matrix.
bool conv::become_matvec(bool apply) {
  Tensor *const x = input("input"), *const w = input("weights"), *const y = output("output"),
         *const b = find_input("bias");
  const auto is_ours = [&](const Tensor* tensor) {
    return !tensor || (tensor->is_constant() && tensor->is_contiguous() && sole_user(tensor) == this);
  };
  const auto has_open_sizes = [](const Tensor* tensor) {
    return std::any_of(tensor->shape.begin() + 1, tensor->shape.end(), [](int64_t size) { return size < 0; });
  };
  const auto is_usual = [](VELTDataType type) { return type == VELTDataTypeFloat32 || type == VELTDataTypeFloat16; };
  if (groups > 1 || has_open_sizes(x) || has_open_sizes(y) || !is_ours(w) || !is_ours(b) || !is_usual(x->data_type) ||
      !is_usual(y->data_type) || (b && b->data_type != y->data_type) || !x->is_contiguous() || !y->is_contiguous() ||
      std::ranges::any_of(pads, [](int64_t pad) { return pad != 0; }) || pad_type != conv_pad_type::given)
    return false;
  if (!std::equal(w->shape.begin() + 2, w->shape.end(), x->shape.begin() + 2) ||
      std::any_of(y->shape.begin() + 2, y->shape.end(), [](int64_t size) { return size != 1; }) ||
      (dilations != std::array<int64_t, 2>{1, 1} && (w->shape[0] != 1 || w->shape[1] != 1)))
    return false;
  if (!apply) return true;

  Neighbours around(*this);
  const auto like_us = [&](Operation& op) { op.attributes = attributes; };
  const int64_t inner = w->num_elements() / w->shape[0];
  Tensor* const rows =
      around.add<flatten2d>("flatten2d", x, {x->shape[0], inner},
                            "flatten2d(of: " + x->name() + ", for: matvec(" + y->name() + "))", like_us);
  auto product = std::make_unique<matvec>();
  product->location = location;
  product->attributes = attributes;
  product->compute_type = compute_type;
  product->set_input("vector", rows);
  product->set_input("matrix",
                     around.add<reshape>("reshape", w, {w->shape[0], inner}, "reshape(" + w->name() + ")", like_us));
  if (b) product->set_input("bias", b->rank() == 1 ? b
                                                   : around.add<reshape>("reshape", b, {b->num_elements()},
                                                                         "reshape(" + b->name() + ")", like_us));
  Tensor* result = add_clone(*owner, *y, "pre_expand(of:" + y->name() + ", for: matvec(" + y->name() + "))");
  result->set_shape({y->shape[0], y->shape[1]});
  auto expand = std::make_unique<copy>();
  expand->kind = "expand_dims";
  expand->type = "internal.expand_dims";
  expand->location = location;
  expand->set_input("input", result);
  Subgraph& block = *owner;
  std::unique_ptr<elementwise_activation> next = std::move(activation);
  replace(std::move(expand), "output", y);           // this operation is gone now
  if (next) {
    Tensor* const sums = add_clone(block, *result, "matvec(" + rows->name() + ")");
    next->set_input("input", sums);
    next->set_output("output", result);
    block.add_operation(std::move(next));
    result = sums;
  }
  product->set_output("output", result);
  block.add_operation(std::move(product));
  return true;
}

bool conv::find_fusion() {
  return !transposed && (swap_copy_and_activation(false) || take_activation(false) || skip_weights_cast(false) ||
                         become_matvec(false));
}

bool conv::apply_fusion() {
  return swap_copy_and_activation(true) || take_activation(true) || skip_weights_cast(true) || become_matvec(true);
}

}  // namespace velt::graph_compiler::op
