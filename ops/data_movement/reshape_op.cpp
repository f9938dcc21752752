#include "ops/data_movement/reshape_op.h"

#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "ops/data_movement/fill/fill_op.h"
#include "ops/data_movement/static_copy.h"
#include "qef/shape_rules.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

loop_nest<2> reshape_between(const Tensor& to, const Tensor& from) {
  return plan_reshape(view_of(to), view_of(from)).value();
}

}  // namespace

int reshape_base::validate() {
  const Tensor *from = input("input"), *to = output("output");
  if (!is_arranged_type(to->data_type)) return invalid(*this, unsupported, type_complaints().types);
  if (from->data_type != to->data_type) return invalid(*this, unsupported, type_complaints().match);
  return check_sizes();
}

// --- Constants -----------------------------------------------------------------------------------------------------

std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> reshape_base::constexpr_replace_op() const {
  return replaced_by_copy(*this, reshape_between(*output("output"), *input("input")));
}

// --- Sharing memory ------------------------------------------------------------------------------------------------

int reshape_base::alias_kind() const { return output("output")->has_dynamic_shape() ? view_of_input : both_ways; }

std::unique_ptr<TensorView> reshape_base::make_alias_view(Tensor* tensor, Tensor* target) {
  if (tensor->data_size_in_bytes() != target->data_size_in_bytes() || !target->is_contiguous()) return nullptr;
  return TensorView::make_view_of(*tensor, target);
}

void reshape_base::commit_alias(Tensor*, Tensor*, TensorView*) {
  dynamic_alias_only = output("output")->has_dynamic_shape();
  if (!dynamic_alias_only) owner->drop_operation(this);
}

TensorSet reshape_base::shape_input_names() const { return bound_inputs(*this, {"shape"}); }

// --- Code ----------------------------------------------------------------------------------------------------------

SupportedUnits reshape_base::supported_target_units() const {
  const Tensor *from = input("input"), *to = output("output"), *scratch = find_output("scratch");
  if (any_operand_dynamic(*this)) return {SupportedUnits::Default, true};
  const bool direct = !scratch || from->is_contiguous() || to->is_contiguous();
  const size_t run = direct ? reshape_between(*to, *from).run_length
                            : std::max(reshape_between(*scratch, *from).run_length,
                                       reshape_between(*to, *scratch).run_length);
  return {units_for_run(*this, run).mask, true};
}

bool reshape_base::needs_scratch() const {
  const Tensor *from = input("input"), *to = output("output");
  return to->has_dynamic_shape() || !(from->is_contiguous() || to->is_contiguous());
}

int reshape_base::finalize_kernel(TargetUnit) {
  if (!needs_scratch()) return 0;
  const Tensor *from = input("input"), *to = output("output");
  auto scratch = std::make_unique<Tensor>("contiguous_scratch(for:" + to->name() + ")");
  scratch->data_type = from->data_type;
  scratch->set_shape({from->num_elements()});
  set_output("scratch", owner->add_tensor(std::move(scratch)));
  return 0;
}

int reshape_base::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) {
  const Tensor *from = input("input"), *to = output("output"), *scratch = find_output("scratch");
  if (dynamic_alias_only || any_operand_dynamic(*this)) return generate_dynamic_ir(builder, tensors);
  const auto copy = [&](const Tensor& destination, const Tensor& source) {
    const loop_nest<2> nest = reshape_between(destination, source);
    emit_copy(builder, *this, unit, nest, to->data_type, tensors.at(&destination), tensors.at(&source),
              nest.run_length >= accelerator_run);
  };
  if (from->is_contiguous() || to->is_contiguous()) return copy(*to, *from), 0;
  if (!scratch)
    return invalid(*this, error,
                  "An error occurred while generating ir for reshapes with non-contiguous inputs and outputs."),
           -1;
  copy(*scratch, *from);
  copy(*to, *scratch);
  return 0;
}

// --- reshape -------------------------------------------------------------------------------------------------------

std::string reshape::to_string() const {
  return output("output")->name() + " = reshape(from=" + input("input")->name() + ")" +
         (dynamic_alias_only ? " DYNAMIC_ALIAS_ONLY" : "");
}

reshape_base::complaints reshape::type_complaints() const {
  return {"reshape only supports fp16, bf16, fp32, bool, int16, int8, uint16, uint8 and int32 operands",
          "reshape requires input and output types to match"};
}

int reshape::check_sizes() {
  const Tensor *to = output("output"), *shape = find_input("shape");
  if (shape && shape->num_elements() != int64_t(to->rank()))
    return invalid(*this, unsupported, "reshape: shape vector and output shape don't match.");
  if (!shape && any_operand_dynamic(*this))
    return invalid(*this, error, "reshape of a tensor of unknown size needs a shape");
  QEF::shape declared = shape_of(*to);
  const std::string verdict = QEF::shape_rules::reshape_like(shape_of(*input("input")), declared);
  return to->has_dynamic_shape() ? 0 : check_shape(*this, verdict, declared, *to);
}

// One reshape behind another does the work of both, unless it takes sizes from the tensor between them.
reshape* reshape::reshape_before() const {
  Tensor* middle = input("input");
  auto* before = sole_user(middle) == this ? dynamic_cast<reshape*>(owner->sole_producer_of(middle)) : nullptr;
  if (!before) return nullptr;
  if (const Tensor* shape = find_input("shape")) {
    const auto sizes = constant_ints(shape);
    return sizes && std::ranges::count(*sizes, 0) == 0 ? before : nullptr;
  }
  return before->find_input("shape") ? nullptr : before;
}

// A fill can have the wanted shape at once, when that is known and nobody needs the other one.
fill* reshape::fill_before() const {
  Tensor* filled = input("input");
  const Tensor* shape = find_input("shape");
  if (!shape || sole_user(filled) != this) return nullptr;
  const auto sizes = constant_ints(shape);
  const bool known = sizes && std::ranges::all_of(*sizes, [](int64_t size) { return size > 0; });
  return known ? dynamic_cast<fill*>(owner->sole_producer_of(filled)) : nullptr;
}

bool reshape::find_fusion() { return reshape_before() || fill_before(); }

bool reshape::apply_fusion() {
  if (fill* filled = fill_before()) {
    const std::vector<int64_t> sizes = constant_ints(input("shape")).value();
    filled->shape.assign(sizes.begin(), sizes.end());
    if (filled->find_input("shape")) filled->remove_input("shape");
    Tensor* result = output("output");
    owner->drop_operation(this);
    filled->set_output("output", result);
    return true;
  }
  reshape* before = reshape_before();
  set_input("input", before->input("input"));
  owner->drop_operation(before);
  return true;
}

Operation::ShapeCompanion reshape::make_shape_deduce_op() const {
  Tensor* shape = find_input("shape");
  if (!shape) return {};
  auto companion = std::make_unique<shape_deduce_reshape>();
  companion->set_input("shape", shape);
  return {std::move(companion), {{"input", "shape_of_input"}}};
}

int reshape::generate_dynamic_ir(IR::gen::Builder& builder, const TensorMap& tensors) {
  const auto generation = static_cast<uint8_t>(get_target_hardware(target_of(*this)).vxa_generation);
  return emit(builder, *this, tensors,
              dynamic_alias_only ? KERNEL_COPY_RESHAPE_ALIAS_DYNAMIC : KERNEL_COPY_RESHAPE_DYNAMIC,
              copy_dynamic_params{is_single_threaded(*this), generation, 0, 0, output("output")->data_type},
              {"output", "scratch?"}, {"input", "shape"});
}

// --- flatten2d -----------------------------------------------------------------------------------------------------

std::string flatten2d::to_string() const {
  return output("output")->name() + " = " + input("input")->name() + ".flatten2d(axis = " + std::to_string(axis) + ")";
}

reshape_base::complaints flatten2d::type_complaints() const {
  return {"unsupported type for flatten2d", "flatten2d requires input and output types to match"};
}

int flatten2d::check_sizes() {
  return check_result(*this, *output("output"), QEF::shape_rules::flatten2d, shape_of(*input("input")), axis);
}

int flatten2d::generate_dynamic_ir(IR::gen::Builder& builder, const TensorMap& tensors) {
  return emit(builder, *this, tensors, KERNEL_COPY_FLATTEN2D_DYNAMIC, flatten2d_params{axis}, {"output", "scratch?"},
              {"input"});
}

// --- reshape_like --------------------------------------------------------------------------------------------------

std::string reshape_like::to_string() const {
  return output("output")->name() + " = reshape_like(from=" + input("input")->name() + ")";
}

TensorSet reshape_like::shape_input_names() const {
  return bound_inputs(*this, {"begins", "ends", "end_masks"});
}

reshape_base::complaints reshape_like::type_complaints() const {
  return {"reshape_like only supports fp16,fp32,int32,int16,int8,uint16,uint8,bool,bf16 operands",
          "reshape_like requires input and output types to match"};
}

int reshape_like::check_sizes() {
  QEF::shape declared = shape_of(*output("output"));
  const std::string verdict = QEF::shape_rules::reshape_like(shape_of(*input("input")), declared);
  if (!any_operand_dynamic(*this)) return check_shape(*this, verdict, declared, *output("output"));
  const struct { const char* name; VELTDataType type; const char* complaint; } lists[] = {
      {"begins", VELTDataTypeInt32, "reshape_like only supports `begins` arguments of int32 type."},
      {"ends", VELTDataTypeInt32, "reshape_like only supports `ends` arguments of int32 type."},
      {"end_masks", VELTDataTypeBoolean, "reshape_like only supports `end_masks` arguments of boolean type."}};
  for (const auto& [name, type, complaint] : lists)
    if (input(name)->data_type != type) return invalid(*this, unsupported, complaint);
  for (const auto& each : lists)
    if (input(each.name)->num_elements() != int64_t(inputs().size()) - 4)
      return invalid(*this, unsupported, "reshape_like ");
  return 0;
}

int reshape_like::generate_dynamic_ir(IR::gen::Builder& builder, const TensorMap& tensors) {
  IR::gen::Operation call = make_call(*this, tensors, KERNEL_COPY_RESHAPE_LIKE_DYNAMIC, {"output", "scratch?"},
                                      {"input", "begins", "ends", "end_masks"});
  for (size_t i = 0; i + 4 < inputs().size(); ++i)
    call.inputs.push_back(tensors.at(input("ref_tensor" + std::to_string(i))));
  call.set_parameters(copy_dynamic_params{is_single_threaded(*this), 0, 0, 0, output("output")->data_type});
  builder.add_operation(std::move(call));
  return 0;
}

// --- Companion -----------------------------------------------------------------------------------------------------

shape_deduce_reshape::shape_deduce_reshape() {
  kind = "shape_deduce_reshape";
  type = "internal.shape_deduce_reshape";
}

std::string shape_deduce_reshape::to_string() const {
  return output("output")->name() + " = shape_deduce_reshape(shape = " + input("shape")->name() +
         ", old_shape = " + input("shape_of_input")->name() + ")";
}

int shape_deduce_reshape::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  builder.add_operation(
      make_call(*this, tensors, KERNEL_SHAPE_DEDUCE_RESHAPE, {"output"}, {"shape_of_input", "shape"}));
  return 0;
}

}  // namespace velt::graph_compiler::op
