#include "ops/data_movement/fill/range_op.h"

#include "graph/compiler/shape_check.h"
#include "graph/compiler/subgraph.h"
#include "ops/data_movement/fill/records.h"

#include <algorithm>

namespace velt::graph_compiler::op {

std::string range_1d::to_string() const {
  std::string text;
  for (const auto& [name, value] : bounds())
    text += (text.empty() ? "" : ", ") + (value ? value->to_string() : std::string(input(name)->name()));
  return output("output")->name() + " = range_1d(" + text + ")";
}

int range_1d::validate() {
  static constexpr VELTDataType types[] = {VELTDataTypeFloat16, VELTDataTypeFloat32, VELTDataTypeInt32};
  const Tensor* to = output("output");
  if (std::ranges::count(types, to->data_type) == 0)
    return refuse(*this, unsupported, "range_1d only supports fp16, fp32 and int32 types");
  for (const auto& [name, value] : bounds()) {
    if (!value && input(name)->data_type != to->data_type)
      return refuse(*this, unsupported, "range_1d requires " + std::string(name) + " to have the type of the output");
    if (value && std::isnan(value->as_float()))
      return refuse(*this, error, "range_1d: " + std::string(name) + " is no number");
  }
  return check_shape(*this, {}, {QEF::shape::unknown}, *to);
}

TensorSet range_1d::shape_input_names() const {
  TensorSet tensors;
  for (const auto& [name, value] : bounds())
    if (!value) tensors.insert(input(name));
  return tensors;
}

int range_1d::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  const VELTDataType type = output("output")->data_type;
  const VELTDataType recorded = is_floating(type) ? VELTDataType{VELTDataTypeFloat32} : type;
  const auto word = [&](const std::optional<model_number>& value) { return value ? value->element(recorded) : 0; };
  IR::gen::Operation call = make_call(*this, tensors, KERNEL_RANGE_1D_GENERIC, {"output"}, {});
  call.set_parameters(
      velt_graph_range_1d_params{type, word(start), word(end), word(step), !start, !end, !step, 0});
  for (const auto& [name, value] : bounds())
    if (!value) call.inputs.push_back(tensors.at(input(name)));
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
