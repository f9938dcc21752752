// Fuses convolutions with adjacent operations in the compiler.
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

// Returns the activation that is the tensor's only consumer, if convolution kernels can compute it. Otherwise returns
// null.
elementwise_activation* find_fusible_activation(const Tensor* tensor) {
  auto* const activation = dynamic_cast<elementwise_activation*>(find_sole_user(tensor));
  constexpr VELTActivationFunction fusible[] = {VELTActivationFunctionReLU, VELTActivationFunctionLeakyReLU,
                                                VELTActivationFunctionReLU6};
  const bool can_fuse = activation && !activation->has_parameter_inputs() &&
                        std::ranges::find(fusible, activation->function) != std::end(fusible) &&
                        activation->output("output")->is_contiguous();
  return can_fuse ? activation : nullptr;
}

std::unique_ptr<elementwise_activation> clone_activation(const elementwise_activation& source) {
  auto copy = make_internal_op<elementwise_activation>(source.kind, source.location, source.kind);
  copy->type = source.type, copy->function = source.function;
  copy->alpha = source.alpha, copy->beta = source.beta;
  return copy;
}

}  // namespace

// Fuses the activation that follows the convolution, unless one has been fused already. This isn't possible with
// dynamic sizes or without channels, because the kernel for these cases doesn't support activations that the compiler
// has fused.
bool conv::try_fuse_activation(bool apply) {
  const bool can_apply = !activation && !has_dynamic_sizes(input("input"), 1) && input("input")->shape[1] != 0;
  elementwise_activation* const activation_op = can_apply ? find_fusible_activation(output("output")) : nullptr;
  if (!activation_op || activation_op->output("output")->shape != output("output")->shape) return false;
  if (!apply) return true;
  activation = clone_activation(*activation_op);
  Tensor* const result = activation_op->output("output");
  owner->discard_operation(activation_op);
  owner->take_over_output(result, this, "output");
  return true;
}

// Changes the order convolution, copy, activation to convolution, activation, copy, so that the activation can be
// fused.
bool conv::try_swap_copy_and_activation(bool apply) {
  Tensor* const y = output("output");
  auto* const copy_op = activation ? nullptr : find_consuming_copy(y);
  if (!copy_op) return false;
  Tensor* const copied_tensor = copy_op->output("output");
  elementwise_activation* const activation_op = find_fusible_activation(copied_tensor);
  if (!activation_op || y->has_dynamic_shape() || y->data_type != copied_tensor->data_type || !y->is_contiguous() ||
      !copied_tensor->is_contiguous() || y->num_elements() != copied_tensor->num_elements())
    return false;
  if (!apply) return true;
  Tensor* const result = activation_op->output("output");
  activation_op->set_input("input", y);
  owner->take_over_output(result, copy_op, "output");
  owner->take_over_output(copied_tensor, activation_op, "output");
  copied_tensor->set_shape(y->shape);
  copy_op->set_input("input", copied_tensor);
  return true;
}

// Removes the operation that converts 16-bit weights to fp32, so that the kernel converts them. Only for graphs that
// are compiled for small size.
bool conv::try_fuse_weights_cast(bool apply) {
  Tensor* const weights = input("weights");
  if (!owner->options()->wants_small_graph() || weights->is_constant()) return false;
  auto* const cast = dynamic_cast<copy*>(owner->find_sole_producer(weights));
  if (!cast || !cast->is_cast() || find_sole_user(weights) != this) return false;
  Tensor* const unconverted_weights = cast->input("input");
  if ((unconverted_weights->data_type != VELTDataTypeFloat16 && weights->data_type != VELTDataTypeFloat32) ||
      !is_floating(unconverted_weights->data_type) || unconverted_weights->data_type == VELTDataTypeBFloat16 ||
      unconverted_weights->shape != weights->shape || unconverted_weights->strides != weights->strides)
    return false;
  if (apply) set_input("weights", unconverted_weights);
  return true;
}

// Fuses the lookup of weights in a palette, for devices whose kernels read 4-bit palette indices. These kernels only
// support 1 x 1 windows without padding and strides, so later rewrites must not add padding or strides.
bool conv::try_fuse_depalettization(bool apply) {
  Tensor* const weights = input("weights");
  auto* const depalettize = dynamic_cast<block_depalettize*>(owner->find_sole_producer(weights));
  if (!depalettize || find_sole_user(weights) != this || find_input("custom_lut")) return false;
  Tensor *const lut = depalettize->input("lut"), *const indices = depalettize->input("input");
  if (lut->data_type != VELTDataTypeFloat16 || lut->num_elements() != 16 || !indices->is_constant() ||
      (indices->data_type != VELTDataTypeUInt8 && indices->data_type != VELTDataTypeUInt4))
    return false;
  conv_layer_parameters layer = make_layer_parameters();
  layer.w_desc.data_type = VELTDataTypeUInt4;
  if (input("input")->has_dynamic_shape() || !conv_kernelpool_choose_kernel(layer, settings())) return false;
  if (!apply) return true;
  auto packed_indices = std::make_unique<TensorConstant>(static_cast<const TensorConstant&>(*indices));
  packed_indices->data_type = VELTDataTypeUInt4;
  packed_indices->set_shape(weights->shape);
  set_input("custom_lut", lut);
  set_input("weights", owner->add_tensor(std::move(packed_indices)));
  return true;
}

// Makes the graph dequantize 8-bit weights directly to the packed format of the kernel, at each execution. Only for
// graphs that are compiled for small size.
bool conv::try_fuse_dequantization(bool apply) {
  Tensor* const weights = input("weights");
  auto* const dequantize = dynamic_cast<affine_dequantize*>(owner->find_sole_producer(weights));
  if (!dequantize || decompresses_weights_ || get_target_hardware(target_of(*this)).is_host ||
      weights->has_dynamic_shape() || !owner->options()->wants_small_graph() || find_sole_user(weights) != this ||
      groups > 1 || weights->shape[0] == 1 || weights->data_type != VELTDataTypeFloat16)
    return false;
  const Tensor *const data = dequantize->input("quantized_data"), *const zero_point = dequantize->input("zero_point");
  if (data->data_type != VELTDataTypeInt8 || zero_point->data_type != VELTDataTypeInt8 || zero_point->rank() == 0 ||
      dequantize->input("scale")->rank() == 0 || dequantize->axis != 0)
    return false;
  if (!apply) return true;
  auto repacking = make_internal_op<affine_dequantize_weights_repack>("affine_dequantize_weights_repack");
  repacking->axis = dequantize->axis;
  for (const char* name : {"quantized_data", "scale", "zero_point"})
    repacking->set_input(name, dequantize->input(name));
  replace_producer(std::move(repacking), "output", weights);
  decompresses_weights_ = true;
  return true;
}

// Fuses a preceding operation that pads the input with zeros: kernels treat padding as zeros without storing them.
bool conv::try_fuse_pad(bool apply) {
  Tensor* const x = input("input");
  auto* const pad_op = dynamic_cast<pad*>(owner->find_sole_producer(x));
  if (!pad_op || pad_type != explicit_padding || find_sole_user(x) != this || !pad_op->is_zero_constant_pad() ||
      pad_op->find_input("pad") || pad_op->input("input")->data_type != x->data_type || pads[0] != pads[1] ||
      pads[2] != pads[3])
    return false;
  const std::vector<int64_t>& input_pads = pad_op->pads;
  const size_t rank = x->rank(), first_axis = 4 - rank;
  if (input_pads.size() != 2 * rank ||
      std::any_of(input_pads.begin(), input_pads.begin() + 4, [](int64_t n) { return n != 0; }))
    return false;
  for (size_t k = 2; k < rank; ++k)
    if (input_pads[2 * k] != input_pads[2 * k + 1] || (input_pads[2 * k] != 0 && find_input("custom_lut")))
      return false;
  if (!apply) return true;
  for (size_t i = 4; i < input_pads.size(); ++i) pads[i - 4 + 2 * first_axis] += input_pads[i];
  set_input("input", pad_op->input("input"));
  return true;
}

// Returns the range of elements that a slice operation selects in dimension k. Returns nullopt if the range is unknown,
// or if such a slice can't be fused.
static std::optional<QEF::slice_rules::selected_elements> find_sliced_elements(const slice& slice_op, size_t k,
                                                                               int64_t dimension_size) {
  using namespace QEF::slice_rules;
  if (slice_op.squeeze_mask[k]) return std::nullopt;
  if (dimension_size < 0) {              // dynamic size: the elements are only known if the slice takes all of them
    const bool takes_whole_dimension =
        slice_op.size.empty() ? slice_op.end_mask[k] && slice_op.stride[k] == 1 : slice_op.size[k] == -1;
    return takes_whole_dimension && (slice_op.begin_mask[k] || slice_op.begin[k] == 0)
               ? std::optional(selected_elements{0, -1, 1})
               : std::nullopt;
  }
  const auto to_bound = [&](int64_t value, int64_t mask) { return mask ? bound() : bound(value); };
  auto sliced = slice_op.size.empty()
                    ? select_by_index(dimension_size, to_bound(slice_op.begin[k], slice_op.begin_mask[k]),
                                      to_bound(slice_op.end[k], slice_op.end_mask[k]), slice_op.stride[k])
                    : select_by_size(dimension_size, slice_op.begin[k], slice_op.size[k]);
  return sliced && sliced->count > 0 && !sliced->reversed ? sliced : std::nullopt;
}

// Fuses a following slice: computes only the sliced part of the output, from the part of the input that it depends on.
bool conv::try_fuse_slice(bool apply) {
  Tensor *const x = input("input"), *const y = output("output");
  auto* const slice_op = dynamic_cast<slice*>(find_sole_user(y));
  if (!slice_op || pad_type != explicit_padding || slice_op->inputs().size() != 1) return false;
  Tensor* const slice_output = slice_op->output("output");
  const size_t rank = x->rank(), first_axis = 4 - rank;
  if (slice_output->rank() != rank || !slice_output->is_contiguous() || y->shape[1] < 0) return false;

  std::vector<operation_builder::slice_range> input_ranges(rank);
  std::array<int64_t, 4> new_pads{};
  std::array<int64_t, 2> new_strides = strides;
  for (size_t k = 0; k < rank; ++k) {
    const auto selected = find_sliced_elements(*slice_op, k, y->shape[k]);
    if (!selected || (k > 1 && (x->shape[k] < 0 || y->shape[k] < 0)) || (k == 1 && selected->count != y->shape[1]))
      return false;
    const int64_t last_selected = selected->first + (selected->count - 1) * selected->step;
    if (k == 0 && selected->count >= 0) input_ranges[0] = {selected->first, last_selected + 1, selected->step};
    if (k < 2) continue;
    const size_t axis = k - 2 + first_axis;
    const int64_t input_begin = selected->first * strides[axis] - pads[2 * axis],
                  input_end = last_selected * strides[axis] - pads[2 * axis] + (window[axis] - 1) * dilations[axis] + 1;
    input_ranges[k] = {std::max<int64_t>(input_begin, 0), std::min(input_end, x->shape[k])};
    if (input_ranges[k].begin >= input_ranges[k].end) return false;  // the windows of the slice cover only padding
    new_pads[2 * axis] = std::max<int64_t>(-input_begin, 0);
    new_pads[2 * axis + 1] = std::max<int64_t>(input_end - x->shape[k], 0);
    new_strides[axis] *= selected->step;
  }
  if (find_input("custom_lut") && new_strides != strides) return false;
  if (!apply) return true;

  bool needs_crop = false;
  for (size_t k = 0; k < rank; ++k)
    needs_crop |= input_ranges[k].begin != 0 || input_ranges[k].step != 1 ||
                  (input_ranges[k].end != 0 && input_ranges[k].end != x->shape[k]);
  if (needs_crop)
    set_input("input", operation_builder(*this).add_slice(x, input_ranges, "conv_input_slice(" + x->name() + ")"));
  strides = new_strides;
  pads = new_pads;
  excess_end_pads = {};
  replace_unsupported_pads();
  owner->discard_operation(slice_op);
  owner->take_over_output(slice_output, this, "output");
  return true;
}

const conv::rewrite conv::rewrites[] = {&conv::try_fuse_dequantization,
                                        &conv::try_swap_copy_and_activation,
                                        &conv::try_fuse_activation,
                                        &conv::try_fuse_slice,
                                        &conv::try_fuse_weights_cast,
                                        &conv::try_fuse_depalettization,
                                        &conv::try_fuse_pad,
                                        &conv::try_convert_to_matvec};

// Returns whether the convolution can be fused with an adjacent operation, or converted. A transposed convolution is
// converted to an ordinary one if no kernel supports it, for example after a conversion to fp16.
bool conv::find_fusion() {
  return transposed ? !choose_transposed_kernel(TargetUnit::Default)
                    : std::ranges::any_of(rewrites, [&](rewrite try_rewrite) { return (this->*try_rewrite)(false); });
}
bool conv::apply_fusion() {
  if (transposed) return lower(), true;
  return std::ranges::any_of(rewrites, [&](rewrite try_rewrite) { return (this->*try_rewrite)(true); });
}

}  // namespace velt::graph_compiler::op
