// What a convolution takes over from its neighbours.
#include "foundation/element.h"
#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "graph/ir/options.h"
#include "ops/convolution/conv_op.h"
#include "ops/convolution/devices/network_kernels.h"
#include "ops/convolution/operation_builder.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/pad/pad_op.h"
#include "ops/data_movement/slice/slice_op.h"
#include "ops/quantization/affine_dequantize_op.h"
#include "ops/quantization/expand_op.h"
#include "qef/slice_rules.h"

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
  auto copy = make_internal<elementwise_activation>(from.kind, from.location, from.kind);
  copy->type = from.type, copy->function = from.function;
  copy->alpha = from.alpha, copy->beta = from.beta;
  return copy;
}

}  // namespace

// One activation only: a second one works on what the first has made. Kernels for unknown sizes apply none, and
// images without channels go to these, too.
bool conv::take_activation(bool apply) {
  const bool can_apply = !activation && !has_unknown_sizes(input("input"), 1) && input("input")->shape[1] != 0;
  elementwise_activation* const next = can_apply ? activation_behind(output("output")) : nullptr;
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
  auto* const between = activation ? nullptr : copy_behind(y);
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
  if (!owner->options()->wants_small_graph() || weights->is_constant()) return false;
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

// Some devices have kernels that read 4-bit indices and look the weights up. They know points only: from then on, the
// layer takes over neither zeros nor steps.
bool conv::read_palette(bool apply) {
  Tensor* const weights = input("weights");
  auto* const from = dynamic_cast<block_depalettize*>(owner->sole_producer_of(weights));
  if (!from || sole_user(weights) != this || find_input("custom_lut")) return false;
  Tensor *const table = from->input("lut"), *const indices = from->input("input");
  if (table->data_type != VELTDataTypeFloat16 || table->num_elements() != 16 || !indices->is_constant() ||
      (indices->data_type != VELTDataTypeUInt8 && indices->data_type != VELTDataTypeUInt4))
    return false;
  conv_layer_parameters layer = make_layer_parameters();
  layer.w_desc.data_type = VELTDataTypeUInt4;
  if (input("input")->has_dynamic_shape() || !conv_kernelpool_choose_kernel(layer, choice())) return false;
  if (!apply) return true;
  auto read = std::make_unique<TensorConstant>(static_cast<const TensorConstant&>(*indices));
  read->data_type = VELTDataTypeUInt4;
  read->set_shape(weights->shape);
  set_input("custom_lut", table);
  set_input("weights", owner->add_tensor(std::move(read)));
  return true;
}

// Weights of 8 bits that are restored at every run: where a small graph is wanted, right in the kernel's order.
bool conv::restore_weights_in_place(bool apply) {
  Tensor* const weights = input("weights");
  auto* const from = dynamic_cast<affine_dequantize*>(owner->sole_producer_of(weights));
  if (!from || restores_weights_ || get_target_hardware(target_of(*this)).host || weights->has_dynamic_shape() ||
      !owner->options()->wants_small_graph() || sole_user(weights) != this || groups > 1 ||
      weights->shape[0] == 1 || weights->data_type != VELTDataTypeFloat16)
    return false;
  const Tensor *const data = from->input("quantized_data"), *const zero = from->input("zero_point");
  if (data->data_type != VELTDataTypeInt8 || zero->data_type != VELTDataTypeInt8 || zero->rank() == 0 ||
      from->input("scale")->rank() == 0 || from->axis != 0)
    return false;
  if (!apply) return true;
  auto restoring = make_internal<affine_dequantize_weights_repack>("affine_dequantize_weights_repack");
  restoring->axis = from->axis;
  for (const char* name : {"quantized_data", "scale", "zero_point"}) restoring->set_input(name, from->input(name));
  replace(std::move(restoring), "output", weights);
  restores_weights_ = true;
  return true;
}

// Zeros round the input: the kernels imagine them.
bool conv::take_pad(bool apply) {
  Tensor* const x = input("input");
  auto* const before = dynamic_cast<pad*>(owner->sole_producer_of(x));
  if (!before || pad_type != pads_given || sole_user(x) != this || !before->is_zero_constant_pad() ||
      before->find_input("pad") || before->input("input")->data_type != x->data_type || pads[0] != pads[1] ||
      pads[2] != pads[3])
    return false;
  const std::vector<int64_t>& around = before->pads;
  const size_t rank = x->rank(), first_axis = 4 - rank;
  if (around.size() != 2 * rank || std::any_of(around.begin(), around.begin() + 4, [](int64_t n) { return n != 0; }))
    return false;
  for (size_t k = 2; k < rank; ++k)
    if (around[2 * k] != around[2 * k + 1] || (around[2 * k] != 0 && find_input("custom_lut"))) return false;
  if (!apply) return true;
  for (size_t i = 4; i < around.size(); ++i) pads[i - 4 + 2 * first_axis] += around[i];
  set_input("input", before->input("input"));
  return true;
}

// What a slice takes of a dimension: nothing when that is unclear.
static std::optional<QEF::slice_rules::elements> taken_by(const slice& part, size_t k, int64_t length) {
  using namespace QEF::slice_rules;
  if (part.squeeze_mask[k]) return std::nullopt;
  if (length < 0) {                      // all of it, or we don't know
    const bool is_whole = part.size.empty() ? part.end_mask[k] && part.stride[k] == 1 : part.size[k] == -1;
    return is_whole && (part.begin_mask[k] || part.begin[k] == 0) ? std::optional(elements{0, -1, 1}) : std::nullopt;
  }
  const auto bound_of = [&](int64_t value, int64_t mask) { return mask ? bound() : bound(value); };
  auto taken = part.size.empty() ? by_index(length, bound_of(part.begin[k], part.begin_mask[k]),
                                            bound_of(part.end[k], part.end_mask[k]), part.stride[k])
                                 : by_size(length, part.begin[k], part.size[k]);
  return taken && taken->count > 0 && !taken->reversed ? taken : std::nullopt;
}

// Only a part of the result is read: only that is computed, from the part of the input that it sees.
bool conv::take_slice(bool apply) {
  Tensor *const x = input("input"), *const y = output("output");
  auto* const next = dynamic_cast<slice*>(sole_user(y));
  if (!next || pad_type != pads_given || next->inputs().size() != 1) return false;
  Tensor* const part = next->output("output");
  const size_t rank = x->rank(), first_axis = 4 - rank;
  if (part->rank() != rank || !part->is_contiguous() || y->shape[1] < 0) return false;

  std::vector<operation_builder::taken> seen(rank);
  std::array<int64_t, 4> new_pads{};
  std::array<int64_t, 2> steps = strides;
  for (size_t k = 0; k < rank; ++k) {
    const auto taken = taken_by(*next, k, y->shape[k]);
    if (!taken || (k > 1 && (x->shape[k] < 0 || y->shape[k] < 0)) || (k == 1 && taken->count != y->shape[1]))
      return false;
    const int64_t last = taken->first + (taken->count - 1) * taken->step;
    if (k == 0 && taken->count >= 0) seen[0] = {taken->first, last + 1, taken->step};
    if (k < 2) continue;
    const size_t axis = k - 2 + first_axis;
    const int64_t begin = taken->first * strides[axis] - pads[2 * axis],
                  end = last * strides[axis] - pads[2 * axis] + (window[axis] - 1) * dilations[axis] + 1;
    seen[k] = {std::max<int64_t>(begin, 0), std::min(end, x->shape[k])};
    if (seen[k].begin >= seen[k].end) return false;            // nothing but padding
    new_pads[2 * axis] = std::max<int64_t>(-begin, 0);
    new_pads[2 * axis + 1] = std::max<int64_t>(end - x->shape[k], 0);
    steps[axis] *= taken->step;
  }
  if (find_input("custom_lut") && steps != strides) return false;
  if (!apply) return true;

  bool crops = false;
  for (size_t k = 0; k < rank; ++k)
    crops |= seen[k].begin != 0 || seen[k].step != 1 || (seen[k].end != 0 && seen[k].end != x->shape[k]);
  if (crops) set_input("input", operation_builder(*this).add_part(x, seen, "conv_input_slice(" + x->name() + ")"));
  strides = steps;
  pads = new_pads;
  end_excess = {};
  settle_pads();
  owner->drop_operation(next);
  owner->take_over_output(part, this, "output");
  return true;
}

const conv::rewrite conv::rewrites[] = {
    &conv::restore_weights_in_place, &conv::swap_copy_and_activation, &conv::take_activation, &conv::take_slice,
    &conv::skip_weights_cast,        &conv::read_palette,             &conv::take_pad,        &conv::become_matvec};

// The kernels for transposed rows may not know the type that the model was changed to.
bool conv::find_fusion() {
  return transposed ? !choose_transposed_kernel(TargetUnit::Default)
                    : std::ranges::any_of(rewrites, [&](rewrite each) { return (this->*each)(false); });
}
bool conv::apply_fusion() {
  if (transposed) return lower(), true;
  return std::ranges::any_of(rewrites, [&](rewrite each) { return (this->*each)(true); });
}

}  // namespace velt::graph_compiler::op
