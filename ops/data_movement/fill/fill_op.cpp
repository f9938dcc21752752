#include "ops/data_movement/fill/fill_op.h"

#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "ops/data_movement/fill/picked_size.h"
#include "ops/data_movement/fill/records.h"
#include "qef/shape_rules.h"

#include <algorithm>

namespace velt::graph_compiler::op {

// --- fill_base -----------------------------------------------------------------------------------------------------

int fill_base::check_value() {
  const VELTDataType type = output("output")->data_type;
  if (value ? !model_number::fits(type) : element_bytes(type) == 0) return invalid(*this, error, "Unsupported dtype");
  return value || input("value")->data_type == type
             ? 0
             : invalid(*this, error, kind + " requires value and output types to match");
}

std::string fill_base::describe(std::string_view name, const std::string& what) const {
  return output("output")->name() + " = " + std::string(name) + "(" + what + ", value=" +
         (value ? value->to_string() : std::string(input("value")->name())) + ")";
}

uint32_t fill_base::element() const { return value ? value->element(output("output")->data_type) : 0; }

// --- fill ----------------------------------------------------------------------------------------------------------

std::string fill::to_string() const {
  const Tensor* given = find_input("shape");
  return describe("fill", "shape=" + (given ? std::string(given->name()) : listed(shape)));
}

int fill::validate() {
  const Tensor *to = output("output"), *given = find_input("shape");
  if (to->rank() > max_rank || shape.size() > max_rank)
    return invalid(*this, error, "fill op does not support output tensors with rank > " + std::to_string(max_rank));
  if (given && given->has_dynamic_shape())
    return invalid(*this, error, "fill op does not support dynamic rank output (indicated by shape argument with "
                                "non-constant size)");
  for (size_t i = 0; i < shape.size(); ++i)
    if (shape[i] <= 0)
      return invalid(*this, error, "shape[" + std::to_string(i) + "] is non-positive: needs to be positive");
  const int refused = check_result(*this, *to, QEF::shape_rules::fill,
                                   given ? QEF::ints::only_count(size_t(given->num_elements())) : QEF::ints(shape));
  return refused ? refused : check_value();
}

// The concat that makes the shape, when every part of it is known or a size of a tensor.
const Operation* fill::joined_shape() const {
  const Tensor* given = find_input("shape");
  if (!given || storage_root(given)->is_function_input || given->owner != owner ||
      sole_user(output("output"), "reshape"))
    return nullptr;
  const Operation* parts = owner->sole_producer_of(given);
  const auto is_plain = [this](const auto& entry) {
    const Tensor* part = entry.second;
    if (part->num_elements() != 1) return false;
    if (part->is_constant()) return part->data_type == VELTDataTypeInt32;
    const auto picked = find_picked_size(*owner, part);
    return picked && picked->index->is_constant();
  };
  const bool joins = parts && parts->kind == "concat" && parts->inputs().size() == output("output")->rank() &&
                     parts->inputs().size() <= max_rank && std::ranges::all_of(parts->inputs(), is_plain);
  return joins ? parts : nullptr;
}

bool fill::apply_fusion() {
  const Operation* parts = joined_shape();
  auto like = make_internal<fill_like_concatenated_shapes>("fill_like_concatenated_shapes", location);
  like->attributes = attributes;
  like->value = value;
  if (!value) like->set_input("value", input("value"));
  for (const auto& [name, part] : parts->inputs()) {
    const std::string number = std::to_string(like->from_shape.size());
    const auto picked = part->is_constant() ? std::nullopt : find_picked_size(*owner, part);
    like->set_input("input" + number, picked ? picked->measured : static_cast<Tensor*>(part));
    if (picked) like->set_input("index" + number, picked->index);
    like->from_shape.push_back(picked.has_value());
  }
  replace(std::move(like), "output", output("output"));
  return true;
}

TensorSet fill::shape_input_names() const { return bound_inputs(*this, {"shape"}); }

int fill::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  velt_graph_fill_params record{};
  std::ranges::copy(shape, record.shape);
  record.shape_from_input = find_input("shape") != nullptr;
  record.value = element();
  record.value_type = output("output")->data_type;
  return emit(builder, *this, tensors, value ? KERNEL_MISC_FILL : KERNEL_MISC_FILL_DYNAMIC_VALUE, record, {"output"},
              {"shape?", "value?"});
}

// --- fill_like -----------------------------------------------------------------------------------------------------

std::string fill_like::to_string() const { return describe("fill_like", "from=" + input("input")->name()); }

int fill_like::validate() {
  const VELTDataType type = output("output")->data_type;
  if (!is_one_of(type, {VELTDataTypeFloat16, VELTDataTypeFloat32, VELTDataTypeInt32, VELTDataTypeBoolean}))
    return invalid(*this, unsupported, "fill_like only supports fp16, fp32, bool and int32 operands");
  if (!value && input("value")->data_type != type)
    return invalid(*this, unsupported, "fill_like requires value and output types to match");
  return check_same_shape(*this);
}

int fill_like::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  const Tensor* to = output("output");
  const bool dynamic = to->has_dynamic_shape();
  velt_graph_fill_params record{};
  if (!dynamic) std::ranges::copy(to->shape, record.shape);
  record.shape_from_input = dynamic;
  record.value = element();
  record.value_type = to->data_type;
  if (dynamic)
    return emit(builder, *this, tensors, KERNEL_MISC_FILL_LIKE_DYNAMIC, record, {"output"}, {"input", "value?"});
  return emit(builder, *this, tensors, value ? KERNEL_MISC_FILL : KERNEL_MISC_FILL_DYNAMIC_VALUE, record, {"output"},
              {"value?"});
}

// --- fill_like_concatenated_shapes -----------------------------------------------------------------------------------

std::string fill_like_concatenated_shapes::to_string() const {
  std::string sizes;
  for (size_t i = 0; i < from_shape.size(); ++i) {
    const std::string number = std::to_string(i), tensor(input("input" + number)->name());
    sizes += i ? ", " : "";
    sizes += from_shape[i] ? "shape(" + tensor + ")[" + std::string(input("index" + number)->name()) + "]" : tensor;
  }
  return describe("fill_like", "from=(" + sizes + ")");
}

int fill_like_concatenated_shapes::validate() { return check_value(); }

int fill_like_concatenated_shapes::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  IR::gen::Operation call = make_call(*this, tensors, KERNEL_MISC_FILL_LIKE_CONCATTED_SHAPES, {"output"}, {});
  velt_graph_fill_concat_params record{};
  for (size_t i = 0; i < from_shape.size(); ++i) {
    call.inputs.push_back(tensors.at(input("input" + std::to_string(i))));
    record.from_shape[i] = from_shape[i];
  }
  for (size_t i = 0; i < from_shape.size(); ++i)
    if (from_shape[i]) call.inputs.push_back(tensors.at(input("index" + std::to_string(i))));
  record.value = element();
  record.rank = static_cast<int32_t>(from_shape.size());
  record.value_type = output("output")->data_type;
  record.value_from_input = !value;
  call.set_parameters(record);
  if (!value) call.inputs.push_back(tensors.at(input("value")));
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
