#include "ops/pooling/pooling_op.h"

#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "graph/ir/options.h"
#include "qef/shape_rules_windows.h"

#include <algorithm>

namespace velt::graph_compiler::op {

pool::pool(const std::string& name) : function(*std::ranges::find(pooling_functions, name, &pooling_function::name)) {}

std::string pool::to_string() const {
  // The text has only the first two spatial dimensions.
  return output("output")->name() + " = " + std::string(function.name) + "(" + input("input")->name() +
         ", kernel_size=" + format_list(std::span(kernel_sizes).first(2)) +
         ", kernel_stride=" + format_list(std::span(strides).first(2)) +
         ", pad=" + format_list(std::span(pads).first(4)) + ")";
}

// Checks the types and the rank of the operands, and whether the output has the shape that follows from the windows.
// Returns 0, or logs an error and returns 1.
int pool::validate() {
  const Tensor* in = input("input");
  const Tensor* out = output("output");
  const VELTDataType type = out->data_type;
  if (in->data_type != type || !can_pool(type, type))
    return reject(*this, unsupported, "pool op only supports fp32, fp16");
  const QEF::shape in_shape = shape_of(*in);
  if (in_shape.rank < 3 || in_shape.rank > 5) return reject(*this, error, "pool op needs 3 to 5 dimensions");
  const size_t spatial_rank = in_shape.rank - size_t{2};
  QEF::shape inferred_shape = shape_of(*out);
  const std::string error_text =
      QEF::shape_rules::pool(in_shape, {kernel_sizes, spatial_rank}, {strides, spatial_rank},
                             pad_mode ? "same" : "custom", {pads, 2 * spatial_rank}, ceil_mode, inferred_shape);
  return check_inferred_shape(*this, error_text, inferred_shape, *out);
}

// Adds the scratch tensor that graphs contain for small windows. For other windows, `pooling_scratch_bytes` returns 0.
// With a dynamic shape, the size is only known at run time.
int pool::finalize_kernel(TargetUnit) {
  const Tensor* in = input("input");
  const Tensor* out = output("output");
  if (in->rank() != 4) return 0;
  int64_t scratch_bytes = IR::dynamic_size;
  if (!in->has_dynamic_shape() && !out->has_dynamic_shape()) {
    const int64_t width = out->shape[3];
    scratch_bytes = pooling_scratch_bytes(out->data_type, width, {kernel_sizes[0], kernel_sizes[1]},
                                          {strides[0], strides[1]});
  }
  if (scratch_bytes != 0)
    set_output("scratch", add_scratch_tensor(*owner, "scratch(for:" + out->name() + ")", scratch_bytes));
  return 0;
}

// Writes the kernel call to the serialized graph. N is the number of spatial dimensions in the record: 3 for volumes,
// and 2 for images. 1D images only use the first of the two. The operand "scratch?" is optional.
template <size_t N> int pool::emit_pool(IR::gen::Builder& builder, const TensorMap& ir_tensors) const {
  pool_params<N> record{};
  std::copy_n(kernel_sizes, N, record.window);
  std::copy_n(strides, N, record.step);
  std::copy_n(pads, 2 * N, record.pads);
  record.ceil_mode = ceil_mode;
  record.include_padding = include_padding;
  // The padding mode is needed at run time in two cases: a size is dynamic, so that the padding isn't known yet, or a
  // size is 0, so that the window wouldn't fit with explicit padding.
  const size_list& in_shape = input("input")->shape;
  const auto spatial_sizes = std::span(in_shape).subspan(2);
  const bool needs_pad_mode = std::ranges::any_of(spatial_sizes, [](int64_t size) { return size <= 0; });
  record.pad_mode = function.stores_pad_mode || needs_pad_mode ? pad_mode : uint8_t{explicit_padding};
  record.single_thread = has_single_thread_option(*this);
  record.minimum_compute_type = compute_type;
  const PoolingKernel kernel_id = N == 3 ? function.volume_kernel : function.image_kernel;
  return emit_kernel_call(builder, *this, ir_tensors, kernel_id, record, {"output", "scratch?"}, {"input"});
}

int pool::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  return input("input")->rank() > 4 ? emit_pool<3>(builder, ir_tensors) : emit_pool<2>(builder, ir_tensors);
}

}  // namespace velt::graph_compiler::op
