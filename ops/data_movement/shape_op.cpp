#include "ops/data_movement/shape_op.h"

#include "graph/compiler/rewrite.h"
#include "ops/data_movement/records.h"

namespace velt::graph_compiler::op {

std::string shape::to_string() const { return output("output")->name() + " = shape(" + input("input")->name() + ")"; }

int shape::validate() {
  return output("output")->data_type == VELTDataTypeInt32
             ? 0
             : refuse(*this, unsupported, "shape only supports int32 outputs");
}

bool shape::can_constexpr_replace() const {
  const Tensor* measured = input("input");
  return !measured->has_dynamic_shape() && !measured->has_dynamic_strides();
}

std::map<Tensor*, std::unique_ptr<TensorConstant>, by_id> shape::constexpr_replace_op() const {
  const size_list& sizes = input("input")->shape;
  const std::vector<int32_t> values(sizes.begin(), sizes.end());
  auto constant = std::make_unique<TensorConstant>(*output("output"));
  constant->set_name("constexpr_replaced(" + constant->name() + ")");
  constant->set_constant_from_bytes(std::as_bytes(std::span(values)));
  return replaced_by(*this, std::move(constant));
}

int shape::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  builder.add_operation(make_call(*this, tensors, KERNEL_MISC_SHAPE, {"output"}, {"input"}));
  return 0;
}

}  // namespace velt::graph_compiler::op
