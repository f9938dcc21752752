#include "ops/convolution/conv_op.h"

#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "graph/ir/options.h"
#include "ops/convolution/matrix_extension.h"
#include "ops/convolution/matrix_unit.h"
#include "ops/convolution/pool.h"
#include "ops/matmul/back_end.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

// An image tensor as layers describe it: width, height, channels. A row is an image of height 1.
VELTNDArrayDescriptor describe_image(const Tensor& tensor) {
  const size_t last = tensor.rank() - 1;
  const bool has_rows = tensor.rank() == 4;
  VELTNDArrayDescriptor d{};
  d.layout = VELTDataLayoutImageCHW;
  const auto size = [&](size_t k) { return static_cast<size_t>(tensor.shape[k]); };
  const auto stride = [&](size_t k) { return static_cast<size_t>(tensor.strides[k]); };
  const size_t sizes[] = {size(last), has_rows ? size(2) : 1, size(1)},
               strides[] = {stride(last), has_rows ? stride(2) : stride(last) * size(last), stride(1)};
  std::copy_n(sizes, 3, d.size);
  std::copy_n(strides, 3, d.stride);
  d.data_type = tensor.data_type;
  return d;
}

}  // namespace

std::string list_numbers(std::span<const int64_t> numbers) {
  std::string text;
  for (const int64_t n : numbers) text += (text.empty() ? "" : ",") + std::to_string(static_cast<uint64_t>(n));
  return "[" + text + "]";
}

std::string conv::to_string() const { return describe_convolution(); }

int conv::validate() {
  constexpr VELTDataType types[] = {VELTDataTypeFloat16, VELTDataTypeFloat32};
  return check_types(*this, types, "conv op only supports fp16 and fp32 operands");
}

conv_layer_parameters conv_base::describe_layer(const Tensor& from, const Tensor& to) const {
  const auto u = [](int64_t x) { return static_cast<uint64_t>(x); };
  conv_layer_parameters layer{};
  layer.i_desc = describe_image(from);
  layer.o_desc = describe_image(to);
  layer.w_desc.layout = VELTDataLayoutConvolutionWeightsOIHW;
  const uint64_t sizes[] = {u(kernel[1]), u(kernel[0]), u(from.shape[1]) / u(groups), u(to.shape[1])};
  for (size_t k = 0, packed = 1; k < 4; packed *= sizes[k++]) {
    layer.w_desc.size[k] = sizes[k];
    layer.w_desc.stride[k] = packed;
  }
  layer.w_desc.data_type = input("weights")->data_type;
  layer.w_desc.data_scale = 1;
  layer.bias.layout = VELTDataLayoutVector;
  layer.bias.size[0] = u(to.shape[1]);
  layer.bias.stride[0] = 1;
  layer.bias.data_type = VELTDataTypeFloat32;
  const bool is_point = layer.o_desc.size[0] == 1 && layer.o_desc.size[1] == 1;
  layer.x_stride = is_point ? 1 : u(strides[1]);
  layer.y_stride = is_point ? 1 : u(strides[0]);
  layer.x_dilation = u(dilations[1]);
  layer.y_dilation = u(dilations[0]);
  layer.groups = u(groups);
  const auto [top, bottom, left, right] = pads;
  if (top == bottom && left == right) {
    layer.x_padding = u(left);
    layer.y_padding = u(top);
  } else {
    const uint64_t all[] = {u(left), u(right), u(top), u(bottom)};
    std::ranges::copy(all, layer.pad);
  }
  return layer;
}

conv_layer_parameters conv::make_layer_parameters() const {
  conv_layer_parameters layer = describe_layer(*input("input"), *output("output"));
  layer.w_desc.layout = weights_layout_;
  const Tensor* bias = find_input("bias");
  if (bias) layer.bias.data_type = bias->data_type;
  else layer.bias.size[0] = 0;
  if (activation) layer.activation = activation->fused();
  turn_column(layer);
  return layer;
}

conv_choice conv::choice() const {
  return {.target = target_of(*this),
          .has_bias = find_input("bias") != nullptr,
          .single_thread = is_single_threaded(*this),
          .compute_type = compute_type,
          .constant_weights = input("weights")->is_constant() || restores_weights_,
          .restores_weights = restores_weights_};
}

// --- Kernel and memory -----------------------------------------------------------------------------------------------

static SupportedUnits units_of(uint32_t kernel) {
  switch (kernel) {
    case KERNEL_CONV_VXA_SPECIAL:
    case KERNEL_CONV_VXA:
    case KERNEL_CONV_VXA_DYNAMIC: return {SupportedUnits::VXA, true};
    case KERNEL_CONV_SME2:
    case KERNEL_CONV_SME2_DYNAMIC: return {SupportedUnits::VXA | SupportedUnits::SME, true};
    default: return runs_on_matrix_unit(kernel) ? SupportedUnits{SupportedUnits::VXA, true} : SupportedUnits{};
  }
}

SupportedUnits conv::supported_target_units() const {
  return transposed ? SupportedUnits{} : units_of(choose_conv_kernel_id(make_layer_parameters(), choice()));
}

// The kernel that the scheduler counted on; only those of the matrix extension have others in their place.
uint32_t conv::choose_kernel(TargetUnit unit) const {
  if (transposed) return KERNEL_CONV_TRANS_VECTOR;
  conv_choice given = choice();
  const conv_layer_parameters layer = make_layer_parameters();
  const uint32_t kernel = choose_conv_kernel_id(layer, given);
  if (unit == TargetUnit::SME || !(units_of(kernel).mask & SupportedUnits::SME)) return kernel;
  given.units = unit == TargetUnit::VXA ? SupportedUnits::VXA : SupportedUnits::Default;
  return choose_conv_kernel_id(layer, given);
}

int conv::finalize_kernel(TargetUnit unit) {
  kernel_id_ = choose_kernel(unit);
  const auto bytes = get_own_scratch_size();
  if (!bytes || *bytes > uint64_t(INT64_MAX)) return invalid(*this, error, "the convolution is too large"), -1;
  return bind_scratch(*this, int64_t(*bytes)), 0;
}

// What the kernel keeps in a tensor of its own. Every cluster of processors has a part.
std::optional<uint64_t> conv::get_own_scratch_size() const {
  if (transposed || pad_type != conv_pad_type::given) return 0;
  if (kernel_id_ == KERNEL_CONV_SME2_DYNAMIC) return 1;            // until its sizes are known
  if (kernel_id_ != KERNEL_CONV_VXA && kernel_id_ != KERNEL_CONV_SME2) return 0;
  const conv_layer_parameters layer = make_layer_parameters();
  const conv_choice given = choice();
  std::optional<uint64_t> each;
  if (kernel_id_ == KERNEL_CONV_VXA) {
    each = conv_a1_scratch_size(given.target, layer, given.parameters(), given.constant_weights);
  } else {
    const uint64_t* const window = layer.w_desc.size;
    const uint64_t weights = given.constant_weights
                                 ? 0
                                 : repacked_weight_count(conv2d_params_repack_format(layer), window[3], layer.groups,
                                                         capped_product({window[0], window[1], window[2]}));
    each = checked_add(conv2d_params_scratch_size(layer), weights * element_bytes(layer.w_desc.data_type));
  }
  const uint64_t clusters = given.single_thread ? 1 : get_target_hardware(given.target).performance_clusters;
  return each ? checked_mul(*each, std::max<uint64_t>(1, clusters)) : each;
}

uint64_t conv::get_scratch_size(TargetUnit) const {
  if (pad_type != conv_pad_type::given) return 0;
  if (is_pool_kernel(kernel_id_)) return pool_scratch_bytes(kernel_id_);
  return kernel_id_ == KERNEL_CONV_VERSION_2_DYNAMIC ? 1 : 0;
}

void conv::set_precision(VELTDataType type) {
  if (activation) activation->set_precision(type);
}

void conv_base::make_pads_symmetric() {
  if (pads[0] < pads[1] || pads[2] < pads[3]) return;
  end_excess[1] = pads[0] - pads[1];
  end_excess[3] = pads[2] - pads[3];
  pads[1] = pads[0];
  pads[3] = pads[2];
}

}  // namespace velt::graph_compiler::op
