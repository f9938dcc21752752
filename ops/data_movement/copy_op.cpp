#include "ops/data_movement/copy_op.h"

#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "ops/data_movement/indexed/indexed_op.h"
#include "ops/data_movement/insert_copy.h"
#include "ops/data_movement/permute_op.h"
#include "ops/data_movement/slice/slice_op.h"
#include "ops/data_movement/static_copy.h"
#include "qef/shape_rules.h"

#include <algorithm>

namespace velt::graph_compiler {

bool input_output_tensors_match(const Operation& op) {
  const Tensor *input = op.input("input"), *output = op.output("output");
  return input->data_type == output->data_type && input->shape == output->shape;
}

namespace op {

std::string copy::to_string() const {
  return output("output")->name() + " = copy(from=" + input("input")->name() + ")" +
         (dynamic_alias_only ? " DYNAMIC_ALIAS_ONLY" : "");
}

bool copy::is_between_halves() const {
  return is_cast() && is_fp16_or_bf16(input("input")->data_type) && is_fp16_or_bf16(output("output")->data_type);
}

int copy::validate() {
  static constexpr VELTDataType types[] = {
      VELTDataTypeFloat16, VELTDataTypeBFloat16, VELTDataTypeFloat32, VELTDataTypeBoolean, VELTDataTypeUInt1,
      VELTDataTypeUInt2, VELTDataTypeUInt3, VELTDataTypeUInt4, VELTDataTypeInt4, VELTDataTypeUInt6, VELTDataTypeUInt8,
      VELTDataTypeInt8, VELTDataTypeUInt16, VELTDataTypeInt16, VELTDataTypeUInt32, VELTDataTypeInt32};
  const Tensor *from = input("input"), *to = output("output");
  const auto knows = [](VELTDataType type) {
    return std::find(std::begin(types), std::end(types), type) != std::end(types);
  };
  const bool packed = element_bytes(from->data_type) == 0 || element_bytes(to->data_type) == 0;
  if (!knows(from->data_type) || !knows(to->data_type) || is_between_halves() || (packed && is_cast()))
    return invalid(*this, unsupported, "copy from " + std::string(element_name(from->data_type)) + " to " +
                                          std::string(element_name(to->data_type)) + " is not supported"), -1;
  if (packed && !(from->is_contiguous() && to->is_contiguous()))
    return invalid(*this, unsupported, "copy on sub-byte types only supports contiguous memory layouts"), -1;

  if (any_operand_dynamic(*this)) return 0;      // the run compares
  QEF::shape declared = shape_of(*to);
  const std::string verdict = QEF::shape_rules::squeeze(shape_of(*from), {}, declared);
  return check_shape(*this, verdict, declared, *to) ? -1 : 0;
}

// --- Rewrites ------------------------------------------------------------------------------------------------------

// What reads the result of a cast, and had better come first: a slice, so that less is converted, or the permutation of
// what were small integers, such as the colours of images, which are moved faster. Small graphs keep casts of
// constants: there, a gather comes first, too, so that a run converts no more of a table than it looks up, and any
// permutation, which no run repeats.
Operation* copy::mover_behind_cast() const {
  const Tensor *from = input("input"), *to = output("output");
  if (!is_cast() || from->shape != to->shape) return nullptr;
  const bool widens = !is_floating(from->data_type) && element_bytes(from->data_type) < element_bytes(to->data_type),
             is_stored = from->is_constant() && owner->options()->wants_small_graph();
  const auto comes_first = [&](const Operation* user, bool if_permuted) {
    return user->find_input("input") == to &&
           (dynamic_cast<const slice*>(user) || (is_stored && dynamic_cast<const gather*>(user)) ||
            (if_permuted && dynamic_cast<const permute*>(user)));
  };
  if (Operation* user = sole_user(to)) return comes_first(user, widens || is_stored) ? user : nullptr;
  if (is_stored)
    for (Operation* user : owner->users_of(to))
      if (comes_first(user, false)) return user;
  return nullptr;
}

// The operation whose whole result this one copies, when it can write that into the copy's output itself.
Operation* copy::producer_that_can_write_output() const {
  Tensor *from = input("input"), *to = output("output");
  if (no_alias || owner->options()->get_predefined_optimizations() == PredefinedOptimization::WaveRNN) return nullptr;
  if (!input_output_tensors_match(*this) || storage_root(from)->as_mutable() || storage_root(to)->as_mutable())
    return nullptr;
  if (from->is_view() || from->is_buffer() || to->is_buffer() || sole_user(from) != this) return nullptr;
  Operation* producer = owner->sole_producer_of(from);
  const bool can =
      producer && producer->carried_tensors().empty() && producer->can_use_view(*from, TensorView(*to, to));
  return can && !can_fold(*producer) ? producer : nullptr;       // a constant is better than a result in place
}

// The cast back to fp16 of what was fp16 before.
copy* copy::cast_back() const {
  if (input("input")->data_type != VELTDataTypeFloat16 || output("output")->data_type != VELTDataTypeFloat32)
    return nullptr;
  auto* user = dynamic_cast<copy*>(sole_user(output("output")));
  return user && user->output("output")->data_type == VELTDataTypeFloat16 ? user : nullptr;
}

bool copy::find_fusion() { return mover_behind_cast() || producer_that_can_write_output() || cast_back(); }

bool copy::apply_fusion() {
  Tensor *from = input("input"), *to = output("output");
  if (Operation* mover = mover_behind_cast()) {
    for (; mover; mover = mover_behind_cast()) {         // all at once: there may be thousands
      Tensor* result = mover->output("output");
      Tensor* narrow = add_clone(*owner, *result, "cast_input_slice(" + from->name() + ")", from->data_type);
      narrow->qef_name = from->name();
      mover->set_input("input", from);
      mover->set_output("output", narrow);
      insert_copy(*owner, {kind, type, location}, narrow, result)->attributes = attributes;
    }
  } else if (Operation* producer = producer_that_can_write_output()) {
    owner->drop_operation(this);
    producer->rebind_outputs(from, to);
  } else {
    cast_back()->set_input("input", from);
    owner->drop_operation(this);
  }
  return true;
}

// --- Constants -----------------------------------------------------------------------------------------------------

bool copy::can_constexpr_replace() const {
  const Tensor& to = *output("output");
  // Between two other writes of a state, those who read it before have to run first.
  return !to.has_dynamic_shape() && !storage_root(&to)->as_mutable();
}

std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> copy::constexpr_replace_op() const {
  return replaced_by_copy(*this, copy_between(view_of(*output("output")), view_of(*input("input"))), 0,
                          "cast_literal(of:");
}

// --- Sharing memory ------------------------------------------------------------------------------------------------

int copy::alias_kind() const {
  if (no_alias || is_cast()) return no_sharing;
  return output("output")->has_dynamic_shape() ? view_of_input : both_ways;
}

// A view shaped like `tensor` over the memory of `target`; the two differ by dimensions of size 1 at most.
std::unique_ptr<TensorView> copy::make_alias_view(Tensor* tensor, Tensor* target) {
  auto view = TensorView::make_view_of(*tensor, target);
  if (view->rank() == target->rank()) {
    view->strides = target->strides;
    return view;
  }
  size_t next = 0;
  view->strides.assign(view->rank(), 0);
  for (size_t i = 0; i < view->rank(); ++i) {
    while (next < target->rank() && target->shape[next] != view->shape[i] && target->rank() > view->rank()) ++next;
    if (next < target->rank() && target->shape[next] == view->shape[i]) view->strides[i] = target->strides[next++];
  }
  int64_t packed = 1;                            // for dimensions that only the view has
  for (size_t i = view->rank(); i-- > 0;) {
    if (view->strides[i] == 0 && view->shape[i] == 1) view->strides[i] = packed;
    const int64_t stride = view->strides[i], size = view->shape[i];
    packed = stride < 0 || size < 0 ? IR::dynamic_size : stride * size;
  }
  return view;
}

void copy::commit_alias(Tensor*, Tensor*, TensorView*) {
  dynamic_alias_only = output("output")->has_dynamic_shape();
  if (!dynamic_alias_only) owner->drop_operation(this);
}

// --- Code ----------------------------------------------------------------------------------------------------------

SupportedUnits copy::supported_target_units() const {
  const Tensor *from = input("input"), *to = output("output");
  const target_hardware hardware = get_target_hardware(target_of(*this));
  const uint32_t units = accelerators_of(*this);
  if (!units) return {};
  if (to->has_dynamic_shape())
    return {hardware.vxa_generation > 0 ? SupportedUnits::VXA | SupportedUnits::SME | SupportedUnits::Default
                                                : SupportedUnits::Default,
            true};
  if (element_bytes(from->data_type) == 0 || element_bytes(to->data_type) == 0 || any_operand_dynamic(*this)) return {};
  if (copy_between(view_of(*to), view_of(*from)).run_length < 128) return {};
  if (is_cast() && !(is_floating(from->data_type) && is_floating(to->data_type))) return {};
  if (is_cast() && to->data_type == VELTDataTypeFloat16 && !hardware.matrix_extension &&
      hardware.vxa_generation <= 2)
    return {};
  return pays_on_accelerator(*this, static_cast<uint64_t>(to->data_size_in_bytes())) ? SupportedUnits{units, true}
                                                                                     : SupportedUnits{};
}

int copy::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) {
  const Tensor *input_tensor = input("input"), *output_tensor = output("output");
  const VELTDataType from = input_tensor->data_type, to = output_tensor->data_type;
  const bool single_thread = is_single_threaded(*this);
  IR::gen::Operation call = make_call(*this, tensors, 0, {"output"}, {"input"});
  // The output may lie on the input: exactly there, a copy has nothing to do, and a cast to smaller elements reads
  // ahead of what it writes.
  const bool in_place = !is_cast() || (single_thread && element_bytes(from) >= element_bytes(to));
  if (in_place && !input_tensor->is_buffer() && !output_tensor->is_buffer())
    call.layout_flags = {{tensors.at(output_tensor), IR::in_use_after}, {tensors.at(input_tensor), IR::in_use_during}};

  if (dynamic_alias_only || any_operand_dynamic(*this)) {
    const target_hardware hardware = get_target_hardware(target_of(*this));
    call.kernel_id = is_cast()            ? KERNEL_CAST_DYNAMIC
                     : dynamic_alias_only ? KERNEL_COPY_ALIAS_DYNAMIC
                                          : KERNEL_COPY_DYNAMIC;
    if (is_cast()) call.set_parameters(cast_dynamic_params{single_thread, {}, from, to});
    else
      call.set_parameters(copy_dynamic_params{single_thread, uint8_t(hardware.vxa_generation),
                                              hardware.extension_class(), dropped, to});
  } else {
    const loop_nest<2> nest = copy_between(view_of(*output_tensor), view_of(*input_tensor));
    const bool widens = from == VELTDataTypeFloat16 && to == VELTDataTypeFloat32;
    const bool narrows = from == VELTDataTypeFloat32 && to == VELTDataTypeFloat16 &&
                         (unit == TargetUnit::SME || get_target_hardware(target_of(*this)).vxa_generation > 2);
    call.kernel_id = !is_cast() ? kernel_for(*this, unit, copy_kernels, builder)
                     : widens || narrows ? kernel_for(*this, unit, cast_kernels, builder) : cast_kernels.generic;
    call.set_parameters(is_cast() ? cast_make_params(nest, single_thread, from, to)
                                  : copy_make_params(nest, single_thread, to));
  }
  builder.add_operation(std::move(call));
  return 0;
}

copy* copy_behind(const Tensor* tensor) {
  auto* behind = dynamic_cast<copy*>(sole_user(tensor));
  return behind && behind->order_after().empty() ? behind : nullptr;
}

Tensor* narrow_weights(const Operation& op, const char* input) {
  const Tensor* wide = op.find_input(input);
  if (!wide || wide->is_constant() || wide->data_type != VELTDataTypeFloat32 ||
      !op.owner->options()->wants_small_graph() || !get_target_hardware(target_of(op)).host)
    return nullptr;
  const auto* cast = dynamic_cast<const copy*>(op.owner->sole_producer_of(wide));
  Tensor* stored = cast ? cast->input("input") : nullptr;
  const bool fits = stored && stored->is_constant() && is_floating(stored->data_type) &&
                    stored->shape == wide->shape && stored->strides == wide->strides;
  return fits ? stored : nullptr;
}

}  // namespace op
}  // namespace velt::graph_compiler
