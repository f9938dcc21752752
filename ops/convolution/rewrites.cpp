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
  if (!activation || activation->has_parameter_inputs()) return nullptr;
  constexpr VELTActivationFunction fusible[] = {VELTActivationFunctionReLU, VELTActivationFunctionLeakyReLU,
                                                VELTActivationFunctionReLU6};
  const bool is_fusible = std::ranges::count(fusible, activation->function) != 0;
  return is_fusible && activation->output("output")->is_contiguous() ? activation : nullptr;
}

std::unique_ptr<elementwise_activation> clone_activation(const elementwise_activation& source) {
  auto copy = make_internal_op<elementwise_activation>(source.kind, source.location, source.kind);
  copy->type = source.type;
  copy->function = source.function;
  copy->alpha = source.alpha;
  copy->beta = source.beta;
  return copy;
}

}  // namespace

// Fuses the activation that follows the convolution, unless one has been fused already. This isn't possible with
// dynamic sizes or without channels, because the kernel for these cases doesn't support activations that the compiler
// has fused.
bool conv::try_fuse_activation(bool apply) {
  if (activation || has_dynamic_sizes(input("input"), channel_dimension) || input("input")->shape[1] == 0) return false;
  elementwise_activation* const activation_op = find_fusible_activation(output("output"));
  if (!activation_op || activation_op->output("output")->shape != output("output")->shape) return false;
  if (!apply) return true;
  activation = clone_activation(*activation_op);
  Tensor* const result = activation_op->output("output");
  owner->discard_operation(activation_op);
  owner->take_over_output(result, this, "output");
  return true;
}

// Changes the order convolution, copy, activation to convolution, activation, copy, so that the activation can be fused
// later. The copy may only change the shape. Returns whether this is possible, and changes the graph only if `apply` is
// true.
bool conv::try_swap_copy_and_activation(bool apply) {
  if (activation) return false;
  Tensor* const y = output("output");
  copy* const copy_op = find_consuming_copy(y);
  if (!copy_op) return false;
  Tensor* const copied_tensor = copy_op->output("output");
  elementwise_activation* const activation_op = find_fusible_activation(copied_tensor);
  if (!activation_op || y->has_dynamic_shape()) return false;
  const bool has_same_elements = y->is_contiguous() && copied_tensor->is_contiguous() &&
                                 y->data_type == copied_tensor->data_type &&
                                 y->num_elements() == copied_tensor->num_elements();
  if (!has_same_elements) return false;
  if (!apply) return true;
  Tensor* const result = activation_op->output("output");
  activation_op->set_input("input", y);
  // `take_over_output` makes an operation the producer of an existing tensor. Now the activation produces the tensor
  // between both operations, and the copy the final result.
  owner->take_over_output(result, copy_op, "output");
  owner->take_over_output(copied_tensor, activation_op, "output");
  copied_tensor->set_shape(y->shape);
  copy_op->set_input("input", copied_tensor);
  return true;
}

// Removes the operation that converts fp16 weights to fp32, so that the kernel converts them. Only for graphs that are
// compiled for small size.
bool conv::try_fuse_weights_cast(bool apply) {
  Tensor* const weights = input("weights");
  if (!owner->options()->wants_small_graph() || weights->is_constant()) return false;
  auto* const cast = dynamic_cast<copy*>(owner->find_sole_producer(weights));
  if (!cast || !cast->is_cast() || find_sole_user(weights) != this) return false;
  Tensor* const unconverted_weights = cast->input("input");
  if (unconverted_weights->data_type != VELTDataTypeFloat16) return false;
  if (unconverted_weights->shape != weights->shape || unconverted_weights->strides != weights->strides) return false;
  if (apply) set_input("weights", unconverted_weights);
  return true;
}

// Fuses the lookup of weights in a palette (`lut`), for devices whose kernels read 4-bit palette indices. These kernels
// only support 1 x 1 windows without padding and strides, so later rewrites must not add padding or strides. Returns
// whether this is possible, and changes the graph only if `apply` is true.
bool conv::try_fuse_depalettization(bool apply) {
  Tensor* const weights = input("weights");
  auto* const depalettize = dynamic_cast<block_depalettize*>(owner->find_sole_producer(weights));
  if (!depalettize || find_sole_user(weights) != this || find_input("custom_lut")) return false;
  Tensor *const lut = depalettize->input("lut"), *const indices = depalettize->input("input");
  const bool has_16_entries = lut->data_type == VELTDataTypeFloat16 && lut->num_elements() == 16;
  const bool has_constant_indices = indices->is_constant() && (indices->data_type == VELTDataTypeUInt8 ||
                                                               indices->data_type == VELTDataTypeUInt4);
  if (!has_16_entries || !has_constant_indices || input("input")->has_dynamic_shape()) return false;
  conv_layer_parameters layer_with_indices = make_layer_parameters();
  layer_with_indices.w_desc.data_type = VELTDataTypeUInt4;
  const bool has_kernel = conv_kernelpool_choose_kernel(layer_with_indices, settings()) != 0;
  if (!has_kernel) return false;
  if (!apply) return true;
  // With a single palette of 16 entries, each byte of the constant has two indices, even if its type is UInt8.
  auto packed_indices = std::make_unique<TensorConstant>(static_cast<const TensorConstant&>(*indices));
  packed_indices->data_type = VELTDataTypeUInt4;
  packed_indices->set_shape(weights->shape);
  set_input("custom_lut", lut);
  set_input("weights", owner->add_tensor(std::move(packed_indices)));
  return true;
}

// Makes the graph dequantize 8-bit weights directly to the packed format of the kernel, at each execution. Only for
// graphs that are compiled for small size. Returns whether this is possible, and changes the graph only if `apply` is
// true.
bool conv::try_fuse_dequantization(bool apply) {
  const bool is_for_host = get_target_hardware(target_of(*this)).is_host;
  if (decompresses_weights_ || is_for_host || !owner->options()->wants_small_graph()) return false;
  Tensor* const weights = input("weights");
  auto* const dequantize = dynamic_cast<affine_dequantize*>(owner->find_sole_producer(weights));
  if (!dequantize || find_sole_user(weights) != this) return false;
  if (weights->has_dynamic_shape() || weights->data_type != VELTDataTypeFloat16) return false;
  const int64_t output_channels = weights->shape[0];
  if (groups > 1 || output_channels == 1) return false;
  const Tensor *const data = dequantize->input("quantized_data"), *const zero_point = dequantize->input("zero_point"),
               *const scale = dequantize->input("scale");
  if (data->data_type != VELTDataTypeInt8 || zero_point->data_type != VELTDataTypeInt8) return false;
  const bool has_scale_per_output_channel = dequantize->axis == 0 && scale->rank() != 0 && zero_point->rank() != 0;
  if (!has_scale_per_output_channel) return false;
  if (!apply) return true;
  auto repacking = make_internal_op<affine_dequantize_weights_repack>("affine_dequantize_weights_repack");
  repacking->axis = dequantize->axis;
  for (const char* name : {"quantized_data", "scale", "zero_point"})
    repacking->set_input(name, dequantize->input(name));
  replace_producer(std::move(repacking), "output", weights);
  decompresses_weights_ = true;
  return true;
}

namespace {

bool is_nonzero(int64_t n) { return n != 0; }

// Returns the padding before and after each spatial dimension that an operation adds to images. Returns nullopt if a
// convolution can't do the same, because other dimensions are padded, too, or a dimension differs at its start and end.
std::optional<std::span<const int64_t>> find_symmetric_spatial_pads(const pad& pad_op, size_t rank) {
  constexpr size_t first_spatial_pad = 4;                  // after those of images and channels
  const std::span<const int64_t> pads = pad_op.pads;       // before and after each dimension
  if (pads.size() != 2 * rank) return std::nullopt;
  if (std::ranges::any_of(pads.first(first_spatial_pad), is_nonzero)) return std::nullopt;
  const auto spatial_pads = pads.subspan(first_spatial_pad);
  for (size_t k = 0; k < spatial_pads.size(); k += 2)
    if (spatial_pads[k] != spatial_pads[k + 1]) return std::nullopt;
  return spatial_pads;
}

}  // namespace

// Fuses a preceding operation that pads the input with zeros: kernels treat padding as zeros without storing them.
// Returns whether this is possible, and changes the graph only if `apply` is true.
bool conv::try_fuse_pad(bool apply) {
  Tensor* const x = input("input");
  auto* const pad_op = dynamic_cast<pad*>(owner->find_sole_producer(x));
  if (!pad_op || find_sole_user(x) != this) return false;
  if (!pad_op->is_zero_constant_pad() || pad_op->find_input("pad")) return false;
  if (pad_op->input("input")->data_type != x->data_type) return false;
  const bool has_symmetric_padding = pad_type == explicit_padding && pads[0] == pads[1] && pads[2] == pads[3];
  if (!has_symmetric_padding) return false;
  const auto added_pads = find_symmetric_spatial_pads(*pad_op, x->rank());
  if (!added_pads) return false;
  // Kernels that look up weights in a palette don't support padding.
  if (find_input("custom_lut") && std::ranges::any_of(*added_pads, is_nonzero)) return false;
  if (!apply) return true;
  // 1D images use only the last two elements of `pads`.
  const size_t first_pad = pads.size() - added_pads->size();
  for (size_t k = 0; k < added_pads->size(); ++k) pads[first_pad + k] += (*added_pads)[k];
  set_input("input", pad_op->input("input"));
  return true;
}

namespace {

using QEF::slice_rules::selected_elements;

// Returns the index of the last selected element.
int64_t last_index(const selected_elements& selected) {
  return selected.first + (selected.count - 1) * selected.step;
}

// Whether a slice operation selects all elements of dimension k, whatever its size.
bool selects_whole_dimension(const slice& slice_op, size_t k) {
  const bool starts_at_first = slice_op.begin_mask[k] || slice_op.begin[k] == 0;
  if (!slice_op.size.empty()) return starts_at_first && slice_op.size[k] == -1;
  return starts_at_first && slice_op.end_mask[k] && slice_op.stride[k] == 1;
}

// Returns the range of elements that a slice operation selects in dimension k. For a dynamic size, the number of
// elements is -1. Returns nullopt if the range is unknown, or if such a slice can't be fused.
std::optional<selected_elements> find_sliced_elements(const slice& slice_op, size_t k, int64_t dimension_size) {
  if (slice_op.squeeze_mask[k]) return std::nullopt;
  if (dimension_size < 0) {
    if (!selects_whole_dimension(slice_op, k)) return std::nullopt;
    return selected_elements{.first = 0, .count = -1, .step = 1};
  }
  using QEF::slice_rules::bound;
  // A masked bound is open: the range begins at the first element, or ends at the last one.
  const auto to_bound = [&](int64_t value, int64_t is_masked) { return is_masked ? bound() : bound(value); };
  const std::optional<selected_elements> selected =
      slice_op.size.empty()
          ? QEF::slice_rules::select_by_index(dimension_size, to_bound(slice_op.begin[k], slice_op.begin_mask[k]),
                                              to_bound(slice_op.end[k], slice_op.end_mask[k]), slice_op.stride[k])
          : QEF::slice_rules::select_by_size(dimension_size, slice_op.begin[k], slice_op.size[k]);
  if (!selected || selected->count <= 0 || selected->reversed) return std::nullopt;
  return selected;
}

// A convolution that only computes a slice of its output, and the part of the input that it reads.
struct sliced_convolution {
  std::vector<operation_builder::slice_range> input_ranges;          // for each dimension of the input
  std::array<int64_t, 4> pads{};
  std::array<int64_t, 2> strides{};
};

// The input elements along an axis that some windows cover. Those outside of the input are padding.
struct covered_elements { int64_t begin, end; };

covered_elements find_covered_elements(const conv& op, size_t axis, const selected_elements& windows) {
  const int64_t stride = op.strides[axis], pad_before = op.pads[2 * axis];
  const int64_t window_extent = (op.window[axis] - 1) * op.dilations[axis];
  return {.begin = windows.first * stride - pad_before,
          .end = last_index(windows) * stride - pad_before + window_extent + 1};
}

// Returns the convolution that only computes `slice_op`, a slice of the output of `op`, and the part of the input that
// it reads. For example, with 3 x 3 windows and a padding of 1, the output rows 10 to 19 need the input rows 9 to 20,
// and no padding. Returns nullopt if there is no such convolution.
std::optional<sliced_convolution> find_sliced_convolution(const conv& op, const slice& slice_op) {
  const Tensor &x = *op.input("input"), &y = *op.output("output");
  const size_t rank = x.rank(), first_axis = 4 - rank;     // 1D images use only the last axis of strides and window
  sliced_convolution sliced;
  sliced.input_ranges.resize(rank);
  sliced.strides = op.strides;

  const auto images = find_sliced_elements(slice_op, 0, y.shape[0]);
  if (!images) return std::nullopt;
  const bool has_static_batch = images->count >= 0;
  if (has_static_batch) sliced.input_ranges[0] = {images->first, last_index(*images) + 1, images->step};
  const auto channels = find_sliced_elements(slice_op, 1, y.shape[1]);
  if (!channels || channels->count != y.shape[1]) return std::nullopt;

  for (size_t k = 2; k < rank; ++k) {
    const int64_t input_size = x.shape[k];
    if (input_size < 0 || y.shape[k] < 0) return std::nullopt;
    const auto windows = find_sliced_elements(slice_op, k, y.shape[k]);
    if (!windows) return std::nullopt;
    const size_t axis = k - 2 + first_axis;
    const covered_elements covered = find_covered_elements(op, axis, *windows);
    const int64_t input_begin = std::max<int64_t>(covered.begin, 0), input_end = std::min(covered.end, input_size);
    const bool covers_only_padding = input_begin >= input_end;
    if (covers_only_padding) return std::nullopt;
    sliced.input_ranges[k] = {input_begin, input_end};
    sliced.pads[2 * axis] = std::max<int64_t>(-covered.begin, 0);
    sliced.pads[2 * axis + 1] = std::max<int64_t>(covered.end - input_size, 0);
    sliced.strides[axis] *= windows->step;
  }
  return sliced;
}

}  // namespace

// Fuses a following slice: the convolution then computes only the sliced part of the output, from the part of the input
// that this depends on. Returns whether this is possible, and changes the graph only if `apply` is true.
bool conv::try_fuse_slice(bool apply) {
  Tensor *const x = input("input"), *const y = output("output");
  auto* const slice_op = dynamic_cast<slice*>(find_sole_user(y));
  if (!slice_op || pad_type != explicit_padding || slice_op->inputs().size() != 1) return false;
  Tensor* const slice_output = slice_op->output("output");
  if (slice_output->rank() != x->rank() || !slice_output->is_contiguous() || y->shape[1] < 0) return false;
  const std::optional<sliced_convolution> sliced = find_sliced_convolution(*this, *slice_op);
  if (!sliced) return false;
  // Kernels that look up weights in a palette don't support strides.
  if (find_input("custom_lut") && sliced->strides != strides) return false;
  if (!apply) return true;

  bool reads_whole_input = true;
  for (size_t k = 0; k < x->rank(); ++k) {
    const auto [begin, end, step] = sliced->input_ranges[k];
    const bool reaches_end = end == 0 || end == x->shape[k];         // 0 stands for the end, whatever the size is
    if (begin != 0 || !reaches_end || step != 1) reads_whole_input = false;
  }
  if (!reads_whole_input) {
    operation_builder builder(*this);
    set_input("input", builder.add_slice(x, sliced->input_ranges, "conv_input_slice(" + x->name() + ")"));
  }
  strides = sliced->strides;
  pads = sliced->pads;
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
  if (transposed) return choose_transposed_kernel(TargetUnit::Default) == 0;
  constexpr bool apply = false;
  return std::ranges::any_of(rewrites, [&](rewrite try_rewrite) { return (this->*try_rewrite)(apply); });
}
bool conv::apply_fusion() {
  if (transposed) {
    lower();
    return true;
  }
  constexpr bool apply = true;
  return std::ranges::any_of(rewrites, [&](rewrite try_rewrite) { return (this->*try_rewrite)(apply); });
}

}  // namespace velt::graph_compiler::op
