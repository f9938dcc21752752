#include "ops/data_movement/windows_op.h"

#include "graph/compiler/shape_check.h"
#include "graph/compiler/subgraph.h"
#include "ops/data_movement/static_copy.h"
#include "qef/shape_rules_indexed.h"

namespace velt::graph_compiler::op {

std::string sliding_windows::to_string() const {
  return output("output")->name() + " = sliding_windows(x=" + input("input")->name() + ", axis=" +
         std::to_string(axis) + ", size=" + std::to_string(size) + ", stride=" + std::to_string(stride) + ")";
}

int sliding_windows::validate() {
  const Tensor *in = input("input"), *out = output("output");
  const QEF::shape sizes = shape_of(*in);
  if (axis < 0 || axis >= sizes.rank) return reject(*this, error, "out-of-bounds axis for sliding_windows");
  const int64_t length = sizes[size_t(axis)];
  if (size < 1 || (length >= 0 && length < size))
    return reject(*this, error, "out-of-bounds size, larger than input size at axis, for sliding_windows");
  if (stride < 1) return reject(*this, unsupported, "non-positive stride is not supported for sliding_windows");
  if (in->data_type != out->data_type || element_bytes(out->data_type) == 0)
    return reject(*this, unsupported, "sliding_windows requires input and output types to match");
  return infer_and_check_shape(*this, *out, QEF::shape_rules::sliding_windows, sizes, axis, size, stride);
}

// Adds the operation to the serialized graph. If all shapes are known, it becomes a strided copy. The input is a view
// in which two dimensions replace `axis`: the index of the window, and the position in the window. Both have strides in
// the same memory, so windows may overlap.
int sliding_windows::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) {
  const Tensor *in = input("input"), *out = output("output");
  if (has_dynamic_operand(*this)) {
    const velt_graph_sliding_windows_params params = {.single_thread = has_single_thread_option(*this),
                                                      .padding = {},
                                                      .axis = uint64_t(axis),
                                                      .size = size,
                                                      .stride = stride};
    return emit_kernel_call(builder, *this, ir_tensors, KERNEL_COPY_SLIDING_WINDOWS_DYNAMIC, params, {"output"},
                            {"input"});
  }
  view windows = view_of(*in);
  unfold_windows(windows, size_t(axis), size_t(size), size_t(stride));
  const loop_nest<2> nest = plan_static_copy(view_of(*out), windows);
  constexpr bool on_accelerator = false;
  emit_copy(builder, *this, unit, nest, out->data_type, ir_tensors.at(out), ir_tensors.at(in), on_accelerator);
  return 0;
}

}  // namespace velt::graph_compiler::op
