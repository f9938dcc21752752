#include "ops/convolution/volumes/conv_3d_op.h"

#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "ops/arithmetic/binary_op.h"
#include "ops/convolution/devices/matrix_extension.h"
#include "ops/convolution/operation_builder.h"
#include "ops/convolution/volumes/volume.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/reshape_op.h"
#include "ops/one_thread.h"

#include <algorithm>

namespace velt::graph_compiler::op {

int conv_3d::validate() {
  constexpr VELTDataType types[] = {VELTDataTypeFloat16, VELTDataTypeFloat32, VELTDataTypeBFloat16};
  const int status = check_types(*this, types, "conv op only supports bf16, fp16 and fp32 operands");
  if (status) return status;
  if (!can_convolve_3d(input("input")->data_type, input("weights")->data_type, output("output")->data_type))
    return reject(*this, unsupported, "conv op does not support this mix of operand types");
  // The number of input channels may be dynamic, so it is checked when the graph runs.
  return check_static_channels({output("output")});
}

bool conv_3d::has_dynamic_images() const {
  return has_dynamic_sizes(input("input"), channel_dimension) ||
         has_dynamic_sizes(output("output"), first_spatial_dimension);
}

// Returns the accelerators that should compute the convolution: the VXA (a matrix accelerator) and SME (the matrix
// extension of the processor), if the target has them. An empty result stands for the general-purpose processor. The
// convolution is computed as products of m x k and k x n matrices.
SupportedUnits conv_3d::supported_target_units() const {
  if (!has_dynamic_images()) {
    // Accelerators only pay off for large matrix products.
    constexpr uint64_t min_size = 16, min_operand_size = 64;
    const auto [m, n, k] =
        gemm_sizes_of(make_record(), transposed, view_of(*input("input")), view_of(*output("output")));
    if (m < min_size || n < min_size || m * k < min_operand_size || k * n < min_operand_size) return {};
  }
  const target_hardware hardware = get_target_hardware(target_of(*this));
  uint32_t accelerators = 0;
  if (hardware.vxa_generation > 0) accelerators |= SupportedUnits::VXA;
  if (hardware.matrix_extension >= sme2_extension) accelerators |= SupportedUnits::SME;
  if (accelerators == 0) return {};
  return {.unit_mask = accelerators, .prefers_accelerator = true};
}

// Adds the scratch tensor that the kernels of devices need. With dynamic images, its size is only known at run time.
// Returns 0, or logs an error and returns 1 if the size overflows.
int conv_3d::finalize_kernel(TargetUnit unit) {
  const product_back_end back_end = choose_back_end(*this, unit);
  // The host's kernels allocate their scratch memory themselves.
  if (back_end == product_back_end::intel64) return 0;
  if (has_dynamic_images()) {
    create_or_resize_scratch(*this, dynamic_scratch_size);
    return 0;
  }
  const std::optional<uint64_t> bytes =
      conv_3d_scratch_bytes(make_record(), transposed, back_end, target_of(*this), view_of(*input("input")),
                            view_of(*input("weights")), view_of(*output("output")));
  if (!bytes || *bytes > uint64_t(INT64_MAX)) return reject(*this, error, "the convolution is too large");
  create_or_resize_scratch(*this, int64_t(*bytes));
  return 0;
}

velt_graph_conv3d_params conv_3d::make_record() const {
  velt_graph_conv3d_params params{};
  std::ranges::copy(window, params.window);
  std::ranges::copy(strides, params.stride);
  std::ranges::copy(dilations, params.dilation);
  std::ranges::copy(pads, params.pad);
  params.groups = uint64_t(groups);
  params.has_bias = find_input("bias") != nullptr;
  params.pad_type = pad_type;
  params.compute_type = compute_type ? compute_type : output("output")->data_type;
  return params;
}

int conv_3d::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) {
  const conv_3d_kernels& kernels = conv_3d_kernels_by_back_end[size_t(choose_back_end(*this, unit))];
  const uint32_t kernel_id = transposed ? kernels.transposed : kernels.forward;
  IR::gen::Operation call =
      make_kernel_call(*this, ir_tensors, kernel_id, {"output", "scratch?"}, {"input", "weights"});
  set_kernel_params(call, *this, make_record());
  builder.add_operation(std::move(call));
  return 0;
}

// 3D kernels don't add a bias, so this is done by a separate operation.
void conv_3d::lower() {
  Tensor *bias = find_input("bias"), *const result = output("output");
  if (!bias) return;
  // Converts the bias to a tensor with the type and rank of the result.
  operation_builder builder(*this);
  if (bias->data_type != result->data_type) {
    const auto keep_default_members = [](copy&) {};
    bias = builder.add<copy>("cast", bias, bias->shape, "cast(" + bias->name() + ", for=conv3d_bias)",
                             keep_default_members);
    bias->data_type = result->data_type;
  }
  const auto copy_attributes = [&](Operation& op) { op.attributes = attributes; };
  if (bias->rank() != 1)
    bias = builder.add<reshape>("reshape", bias, {result->shape[1]}, "flat(" + bias->name() + ")", copy_attributes);
  Tensor* const broadcast_bias = builder.add<copy>("expand_dims", bias, {1, bias->shape[0], 1, 1, 1},
                                                   "reshape(" + bias->name() + ")", copy_attributes);

  // The convolution now computes `sums`, and the new operation adds the bias.
  Tensor* const sums = add_tensor_like(*owner, *result, "pre_bias(" + result->name() + ")");
  auto add = make_internal_op<binary_arithmetic>("add", location, "add");
  remove_input("bias");
  set_output("output", sums);
  add->set_input("input0", sums);
  add->set_input("input1", broadcast_bias);
  add->set_output("output", result);
  owner->add_operation(std::move(add));
}

}  // namespace velt::graph_compiler::op
