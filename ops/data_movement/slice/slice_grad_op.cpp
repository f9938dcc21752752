#include "ops/data_movement/slice/slice_grad_op.h"

#include "graph/compiler/subgraph.h"
#include "ops/data_movement/static_copy.h"

namespace velt::graph_compiler::op {

std::string slice_grad::to_string() const {
  return output("output")->name() + " = slice_by_index_grad(dy=" + input("dy")->name() +
         ", x=" + input("input")->name() + format_bounds() + ")";
}

int slice_grad::validate() {
  if (const int status = slice_base::validate()) return status;
  if (input("dy")->data_type != output("output")->data_type)
    return reject(*this, unsupported, "slice_grad requires dy and output types to match");
  return check_update_shape("dy");
}

// Adds the gradient of a slice to the serialized graph: "dy", the gradient of the slice, is copied to its place in the
// output. If all bounds and shapes are static, the parameters have the loop nest of this copy, and the first element
// that it writes. Otherwise, they have the bounds. A name that ends in "?" is an optional input.
int slice_grad::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  if (!is_dynamic()) {
    const auto [nest, layout, offset] = plan_slice();
    const velt_graph_slice_grad_params params = {
        .copy = copy_make_params(nest, has_single_thread_option(*this), output("output")->data_type),
        .dest_offset = uint64_t(offset)};
    return emit_kernel_call(builder, *this, ir_tensors, KERNEL_COPY_SLICE_GRAD, params, {"output"}, {"dy", "input"});
  }
  if (is_by_size())
    return emit_kernel_call(builder, *this, ir_tensors, KERNEL_COPY_SLICE_BY_SIZE_GRAD_DYNAMIC, make_by_size_params(),
                            {"output"}, {"dy", "input", "begin?", "size?"});
  return emit_kernel_call(builder, *this, ir_tensors, KERNEL_COPY_SLICE_BY_INDEX_GRAD_DYNAMIC, make_by_index_params(),
                          {"output"}, {"dy", "input", "begin?", "end?", "stride?", "begin_mask?", "end_mask?"});
}

}  // namespace velt::graph_compiler::op
