#include "ops/data_movement/concat_op.h"

#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "ops/data_movement/static_copy.h"
#include "qef/shape_rules.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

// The place of an input in the output.
view part_of(const Tensor& whole, const Tensor& input) {
  view part = view_of(whole);
  std::copy(input.shape.begin(), input.shape.end(), part.size);
  return part;
}

}  // namespace

std::string describe_joined(const Operation& op, std::string_view name, int64_t axis) {
  std::string text = op.output("output")->name() + " = " + std::string(name) + "(values=[";
  for (const auto& [binding, tensor] : op.inputs()) text += (text.back() == '[' ? "" : ",") + tensor->name();
  return text + "], axis=" + std::to_string(axis) + ")";
}

bool can_place_inputs(const Operation& op) {
  if (op.inputs().size() > 1024) return false;           // each one that goes away moves all behind it
  std::set<const Tensor*> different;
  for (const auto& [name, input] : op.inputs()) different.insert(input);
  return different.size() == op.inputs().size();
}

std::string_view binding_of(const Operation& op, const Tensor* input) {
  const auto found = std::ranges::find_if(op.inputs(), [&](const auto& entry) { return entry.second == input; });
  if (found == op.inputs().end()) throw_key_not_found();
  return found->first;
}

std::string concat::input_name(size_t index, size_t count) {
  const std::string number = std::to_string(index);
  return "input" + std::string(std::to_string(count - 1).size() - number.size(), '0') + number;
}
size_t concat::input_number(std::string_view name) { return std::stoul(std::string(name.substr(5))); }

std::string concat::to_string() const { return describe_joined(*this, "concat", axis); }

int concat::validate() {
  const Tensor* to = output("output");
  if (!is_floating(to->data_type) && !is_one_of(to->data_type, {VELTDataTypeInt32, VELTDataTypeBoolean}))
    return invalid(*this, unsupported, "concat op only supports FP16, BF16, FP32, BOOL and INT32 operands");
  std::vector<QEF::shape> shapes;
  for (const auto& [name, input] : inputs()) {
    if (interleave && !std::ranges::equal(input->shape, inputs().begin()->second->shape, QEF::shape_rules::may_equal))
      return invalid(*this, error, "concat with interleave=true requires for all input tensors to match in shapes");
    if (input->data_type != to->data_type)
      return invalid(*this, unsupported, "concat op requires output type to match input type");
    shapes.push_back(shape_of(*input));
  }
  if (shapes.empty()) return invalid(*this, error, "concat: nothing to join");
  return check_result(*this, *to, QEF::shape_rules::concat, shapes, axis, false);
}

int64_t concat::offset_of(std::string_view input) const {
  if (input_offsets_.empty())
    for (int64_t offset = 0; const auto& [name, tensor] : inputs()) {
      input_offsets_.emplace(name, offset);
      offset += tensor->shape[size_t(axis)];
    }
  const auto found = input_offsets_.find(input);
  if (found == input_offsets_.end()) throw_key_not_found();
  return found->second;
}

// --- Rewrites ------------------------------------------------------------------------------------------------------

// One input that already is the result.
bool concat::is_redundant() const {
  Tensor* to = output("output");
  if (inputs().size() != 1 || storage_root(to)->is_function_output || owner->hands_on(to)) return false;
  const Tensor* from = inputs().begin()->second;
  return from->data_type == to->data_type && from->shape == to->shape && from->strides == to->strides;
}

// Tensors without elements count all the same where they are long: the result has their length.
bool concat::adds_nothing(const Tensor* tensor) const {
  return tensor->num_elements() == 0 && tensor->shape[size_t(axis)] == 0;
}

bool concat::find_fusion() {
  return is_redundant() || std::ranges::any_of(inputs(), [&](const auto& entry) { return adds_nothing(entry.second); });
}

bool concat::apply_fusion() {
  if (is_redundant()) {
    Tensor* from = inputs().begin()->second;
    owner->replace_uses(output("output"), from);
    owner->drop_operation(this);
    return true;
  }
  remove_inputs_if([&](const Tensor* tensor) { return adds_nothing(tensor); });
  return true;
}

std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> concat::constexpr_replace_op() const {
  const Tensor* to = output("output");
  auto constant = std::make_unique<TensorConstant>(*to);
  constant->set_name("constexpr_replaced(" + to->name() + ")");
  std::vector<constant_copy> copies;
  for (const auto& [name, input] : inputs()) {
    const auto* source = static_cast<const TensorConstant*>(static_cast<const Tensor*>(input));
    copies.push_back(
        {source, copy_between(part_of(*to, *source), view_of(*source)), offset_of(name) * to->strides[size_t(axis)]});
    for (const char* attribute : {"VELT_pruned", "qef_sparse_bitmap"})       // what is known of the weights stays known
      if (source->attribute_strings->contains(attribute)) constant->attribute_strings.edit().insert(attribute);
  }
  set_copies(*constant, copies);
  return replaced_by(*this, std::move(constant));
}

// --- Computing inputs in place --------------------------------------------------------------------------------------

int concat::alias_kind() const {
  const Tensor* to = output("output");
  const bool sizes_stay =
      !to->has_dynamic_shape() || (!owner->options()->shape_bounding && owner->options()->shared_io.empty());
  // Each input is one piece of the result.
  const bool in_order = std::all_of(to->shape.begin(), to->shape.begin() + axis, [](int64_t n) { return n == 1; });
  return in_order && sizes_stay && can_place_inputs(*this) ? into_output : no_sharing;
}

std::unique_ptr<TensorView> concat::make_alias_view(Tensor* tensor, Tensor* target) {
  auto view = TensorView::make_view_of(*tensor, target);
  view->strides = target->strides;
  for (const auto& [name, input] : inputs())
    if (input == tensor && !target->has_dynamic_shape())
      view->byte_offset += uint64_t(offset_of(name) * target->strides[size_t(axis)]) * element_bytes(tensor->data_type);
  return view;
}

void concat::commit_alias(Tensor* tensor, Tensor*, TensorView* view) {
  if (output("output")->has_dynamic_shape()) return aliased_inputs_.push_back(view);
  remove_input(std::string(binding_of(*this, tensor)));
  if (inputs().empty()) owner->drop_operation(this);
}

Operation::ShapeCompanion concat::make_shape_deduce_op() const {
  ShapeCompanion companion{std::make_unique<shape_deduce_concat>(axis), {}};
  for (const auto& [name, input] : inputs()) companion.inputs[name] = "shape_of_" + name;
  return companion;
}

// --- Code ----------------------------------------------------------------------------------------------------------

SupportedUnits concat::supported_target_units() const {
  const uint32_t units = accelerators_of(*this), both = SupportedUnits::VXA | SupportedUnits::SME;
  if (!units) return {};
  if (output("output")->has_dynamic_shape()) return {units | (units == both ? 0u : SupportedUnits::Default), true};
  bool any_long = false;
  for (const auto& [name, input] : inputs()) {
    int64_t run = 1;
    for (size_t k = input->rank(); k-- > size_t(axis) && (input->shape[k] == 1 || input->strides[k] == run);)
      run *= input->shape[k];
    if (uint64_t(run) * element_bytes(input->data_type) > 8192) return {units, true};
    any_long |= run >= 128;
  }
  return any_long ? SupportedUnits{units | SupportedUnits::Default, true} : SupportedUnits{};
}

int concat::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) {
  const Tensor* to = output("output");
  if (!any_operand_dynamic(*this)) {
    for (const auto& [name, input] : inputs())
      emit_joined_part(builder, *this, tensors, unit, *input, part_of(*to, *input),
                       offset_of(name) * to->strides[size_t(axis)]);
    return 0;
  }
  IR::gen::Operation call = make_call(*this, tensors, KERNEL_COPY_CONCAT_DYNAMIC_VXA_OR_NEON, {"output"}, {});
  if (unit == TargetUnit::SME) call.kernel_id = KERNEL_COPY_CONCAT_DYNAMIC_SME2_0_OR_NEON;
  const auto generation = static_cast<uint8_t>(get_target_hardware(target_of(*this)).vxa_generation);
  call.set_parameters(
      concat_dynamic_params{uint32_t(axis), 0, is_single_threaded(*this), generation, !aliased_inputs_.empty()});
  for (const auto& [name, input] : inputs()) {
    call.inputs.push_back(tensors.at(input));
    if (!aliased_inputs_.empty())
      call.parameters.push_back(std::byte(std::ranges::count(aliased_inputs_, static_cast<const Tensor*>(input))));
  }
  builder.add_operation(std::move(call));
  return 0;
}

// --- Companion -----------------------------------------------------------------------------------------------------

shape_deduce_concat::shape_deduce_concat(int64_t axis) : axis_(axis) {
  kind = "shape_deduce_concat";
  type = "internal.shape_deduce_concat";
}

std::string shape_deduce_concat::to_string() const { return describe_joined(*this, "shape_deduce_concat", axis_); }

int shape_deduce_concat::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  IR::gen::Operation call = make_call(*this, tensors, KERNEL_SHAPE_DEDUCE_CONCAT);
  call.set_parameters(shape_concat_params{uint32_t(axis_)});
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
