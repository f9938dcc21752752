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

loop_nest<2> plan_static_reshape(const Tensor& out, const Tensor& in) {
  return plan_reshape(view_of(out), view_of(in)).value();
}

}  // namespace

int reshape_base::validate() {
  const Tensor *in = input("input"), *out = output("output");
  if (!supports_data_movement(out->data_type)) return reject(*this, unsupported, type_error_messages().unsupported);
  if (in->data_type != out->data_type) return reject(*this, unsupported, type_error_messages().mismatch);
  return check_sizes();
}

// --- Constants -----------------------------------------------------------------------------------------------------

std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> reshape_base::constexpr_replace_op() const {
  return fold_copy_to_constant(*this, plan_static_reshape(*output("output"), *input("input")));
}

// --- Sharing memory ------------------------------------------------------------------------------------------------

AliasDirection reshape_base::alias_direction() const {
  return output("output")->has_dynamic_shape() ? view_of_input : both_directions;
}

std::unique_ptr<TensorView> reshape_base::make_alias_view(Tensor* tensor, Tensor* target) {
  if (tensor->data_size_in_bytes() != target->data_size_in_bytes() || !target->is_always_contiguous()) return nullptr;
  std::unique_ptr<TensorView> view = TensorView::make_view_of(*tensor, target);
  view->will_be_contiguous = true;
  return view;
}

void reshape_base::commit_alias(Tensor*, Tensor*, TensorView*) {
  dynamic_alias_only = output("output")->has_dynamic_shape();
  if (!dynamic_alias_only) owner->discard_operation(this);
}

TensorSet reshape_base::shape_input_names() const { return find_inputs(*this, {"shape"}); }

// --- Code generation ------------------------------------------------------------------------------------------------

// Returns which units can execute the reshape. Matrix accelerators need long runs of contiguous elements. If neither
// input nor output is contiguous, the elements are copied twice: to a contiguous scratch tensor, and from there to the
// output.
SupportedUnits reshape_base::supported_target_units() const {
  if (has_dynamic_operand(*this)) return {.unit_mask = SupportedUnits::Default, .prefers_accelerator = true};
  const Tensor *in = input("input"), *out = output("output"), *scratch = find_output("scratch");
  const bool uses_scratch = scratch && !in->is_contiguous() && !out->is_contiguous();
  size_t run_length;
  if (uses_scratch) {
    // Two copies. The accelerator is useful if at least one of them has long runs.
    const size_t read_run = plan_static_reshape(*scratch, *in).run_length;
    const size_t write_run = plan_static_reshape(*out, *scratch).run_length;
    run_length = std::max(read_run, write_run);
  } else {
    run_length = plan_static_reshape(*out, *in).run_length;
  }
  return {.unit_mask = accelerators_for_run(*this, run_length).unit_mask, .prefers_accelerator = true};
}

bool reshape_base::needs_scratch() const {
  const Tensor *in = input("input"), *out = output("output");
  return out->has_dynamic_shape() || !(in->is_contiguous() || out->is_contiguous());
}

int reshape_base::finalize_kernel(TargetUnit) {
  if (!needs_scratch()) return 0;
  const Tensor *in = input("input"), *out = output("output");
  auto scratch = std::make_unique<Tensor>("contiguous_scratch(for:" + out->name() + ")");
  scratch->data_type = in->data_type;
  scratch->set_shape({in->num_elements()});
  set_output("scratch", owner->add_tensor(std::move(scratch)));
  return 0;
}

// Adds the reshape to the serialized graph, as a copy in row-major order. If neither input nor output is contiguous, a
// single loop nest can't describe the copy in general. Then there are two copies: to a contiguous scratch tensor, and
// from there to the output.
int reshape_base::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) {
  if (dynamic_alias_only || has_dynamic_operand(*this)) return generate_dynamic_ir(builder, ir_tensors);
  const Tensor *in = input("input"), *out = output("output"), *scratch = find_output("scratch");
  const auto emit_reshaping_copy = [&](const Tensor& destination, const Tensor& source) {
    const loop_nest<2> nest = plan_static_reshape(destination, source);
    const bool on_accelerator = nest.run_length >= min_accelerator_run;
    emit_copy(builder, *this, unit, nest, out->data_type, ir_tensors.at(&destination), ir_tensors.at(&source),
              on_accelerator);
  };
  if (in->is_contiguous() || out->is_contiguous()) {
    emit_reshaping_copy(*out, *in);
    return 0;
  }
  if (!scratch) {
    reject(*this, error, "An error occurred while generating ir for reshapes with non-contiguous inputs and outputs.");
    return -1;
  }
  emit_reshaping_copy(*scratch, *in);
  emit_reshaping_copy(*out, *scratch);
  return 0;
}

// --- reshape -------------------------------------------------------------------------------------------------------

std::string reshape::to_string() const {
  return output("output")->name() + " = reshape(from=" + input("input")->name() + ")" +
         (dynamic_alias_only ? " DYNAMIC_ALIAS_ONLY" : "");
}

reshape_base::type_messages reshape::type_error_messages() const {
  return {"reshape only supports fp16, bf16, fp32, bool, int16, int8, uint16, uint8 and int32 operands",
          "reshape requires input and output types to match"};
}

int reshape::check_sizes() {
  const Tensor *out = output("output"), *shape = find_input("shape");
  if (shape && shape->num_elements() != int64_t(out->rank()))
    return reject(*this, unsupported, "reshape: shape vector and output shape don't match.");
  if (!shape && has_dynamic_operand(*this))
    return reject(*this, error, "reshape of a tensor of unknown size needs a shape");
  if (out->has_dynamic_shape()) return 0;
  // `reshape_like` checks that `result_shape` has as many elements as the input, and doesn't change it.
  QEF::shape result_shape = shape_of(*out);
  const std::string error_text = QEF::shape_rules::reshape_like(shape_of(*input("input")), result_shape);
  return check_inferred_shape(*this, error_text, result_shape, *out);
}

// Returns the `reshape` that produces "input", if this operation can replace both. Otherwise returns null. Requires
// that no other operation uses the tensor between them, and that no size in "shape" is 0, which would mean a size of
// that tensor.
reshape* reshape::find_previous_reshape() const {
  Tensor* intermediate = input("input");
  if (find_sole_user(intermediate) != this) return nullptr;
  auto* previous_reshape = dynamic_cast<reshape*>(owner->find_sole_producer(intermediate));
  if (!previous_reshape) return nullptr;
  const Tensor* shape = find_input("shape");
  if (!shape) return previous_reshape->find_input("shape") ? nullptr : previous_reshape;
  const std::optional<std::vector<int64_t>> sizes = read_constant_ints(shape);
  const bool copies_no_size = sizes && std::ranges::count(*sizes, 0) == 0;
  return copies_no_size ? previous_reshape : nullptr;
}

// If a `fill` produces "input", and can produce the new shape directly, returns the `fill`. Otherwise returns null. The
// new shape must be constant, and no other operation may use the filled tensor.
fill* reshape::find_producing_fill() const {
  Tensor* fill_output = input("input");
  const Tensor* shape = find_input("shape");
  if (!shape || find_sole_user(fill_output) != this) return nullptr;
  const auto sizes = read_constant_ints(shape);
  const bool is_static = sizes && std::ranges::all_of(*sizes, [](int64_t size) { return size > 0; });
  return is_static ? dynamic_cast<fill*>(owner->find_sole_producer(fill_output)) : nullptr;
}

bool reshape::find_fusion() { return find_previous_reshape() || find_producing_fill(); }

// Merges the reshape with the operation that produces its input. If this is a `fill`, it produces the new shape
// directly. If it is another reshape, only the second one remains, and reads the input of the first one. `find_fusion`
// has checked that no other operation uses the tensor between them.
bool reshape::apply_fusion() {
  if (fill* producing_fill = find_producing_fill()) {
    const std::vector<int64_t> sizes = read_constant_ints(input("shape")).value();
    producing_fill->shape.assign(sizes.begin(), sizes.end());
    if (producing_fill->find_input("shape")) producing_fill->remove_input("shape");
    Tensor* result = output("output");
    owner->discard_operation(this);
    producing_fill->set_output("output", result);
    return true;
  }
  reshape* previous_reshape = find_previous_reshape();
  set_input("input", previous_reshape->input("input"));
  owner->discard_operation(previous_reshape);
  return true;
}

Operation::ShapeDeduction reshape::make_shape_deduce_op() const {
  Tensor* shape = find_input("shape");
  if (!shape) return {};
  auto shape_op = std::make_unique<shape_deduce_reshape>();
  shape_op->set_input("shape", shape);
  return {std::move(shape_op), {{"input", "shape_of_input"}}};
}

int reshape::generate_dynamic_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors) {
  const copy_dynamic_params params = {
      .single_thread = has_single_thread_option(*this),
      .matrix_unit_generation = static_cast<uint8_t>(get_target_hardware(target_of(*this)).vxa_generation),
      .sme_kind = 0,                             // no kernel for the processor's matrix extension
      .dropped = 0,                              // only used by copies
      .type = output("output")->data_type};
  const uint32_t kernel = dynamic_alias_only ? KERNEL_COPY_RESHAPE_ALIAS_DYNAMIC : KERNEL_COPY_RESHAPE_DYNAMIC;
  return emit_kernel_call(builder, *this, ir_tensors, kernel, params, {"output", "scratch?"}, {"input", "shape"});
}

// --- flatten2d -----------------------------------------------------------------------------------------------------

std::string flatten2d::to_string() const {
  return output("output")->name() + " = " + input("input")->name() + ".flatten2d(axis = " + std::to_string(axis) + ")";
}

reshape_base::type_messages flatten2d::type_error_messages() const {
  return {"unsupported type for flatten2d", "flatten2d requires input and output types to match"};
}

int flatten2d::check_sizes() {
  return infer_and_check_shape(*this, *output("output"), QEF::shape_rules::flatten2d, shape_of(*input("input")), axis);
}

int flatten2d::generate_dynamic_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors) {
  return emit_kernel_call(builder, *this, ir_tensors, KERNEL_COPY_FLATTEN2D_DYNAMIC, flatten2d_params{axis},
                          {"output", "scratch?"}, {"input"});
}

// --- reshape_like --------------------------------------------------------------------------------------------------

std::string reshape_like::to_string() const {
  return output("output")->name() + " = reshape_like(from=" + input("input")->name() + ")";
}

TensorSet reshape_like::shape_input_names() const {
  return find_inputs(*this, {"begins", "ends", "end_masks"});
}

size_t reshape_like::count_references() const {
  constexpr size_t other_inputs = 4;             // "input", "begins", "ends" and "end_masks"
  return inputs().size() - other_inputs;
}

reshape_base::type_messages reshape_like::type_error_messages() const {
  return {"reshape_like only supports fp16,fp32,int32,int16,int8,uint16,uint8,bool,bf16 operands",
          "reshape_like requires input and output types to match"};
}

// Checks the sizes of a reshape whose output shape consists of sizes of reference tensors: those of the dimensions
// begins[i] to ends[i] - 1 of tensor i. If all shapes are static, only the number of elements has to match. Returns 0,
// or logs an error and returns 1.
int reshape_like::check_sizes() {
  if (!has_dynamic_operand(*this)) {
    // The shape rule checks that `result_shape` has as many elements as the input, and doesn't change it.
    QEF::shape result_shape = shape_of(*output("output"));
    const std::string error_text = QEF::shape_rules::reshape_like(shape_of(*input("input")), result_shape);
    return check_inferred_shape(*this, error_text, result_shape, *output("output"));
  }
  // These inputs are lists with one element for each reference tensor.
  const struct { const char* name; VELTDataType type; const char* message; } list_inputs[] = {
      {"begins", VELTDataTypeInt32, "reshape_like only supports `begins` arguments of int32 type."},
      {"ends", VELTDataTypeInt32, "reshape_like only supports `ends` arguments of int32 type."},
      {"end_masks", VELTDataTypeBoolean, "reshape_like only supports `end_masks` arguments of boolean type."}};
  for (const auto& [name, type, message] : list_inputs)
    if (input(name)->data_type != type) return reject(*this, unsupported, message);
  const auto reference_count = static_cast<int64_t>(count_references());
  for (const auto& list : list_inputs)
    if (input(list.name)->num_elements() != reference_count) return reject(*this, unsupported, "reshape_like ");
  return 0;
}

// Adds a reshape to the serialized graph whose output shape consists of sizes of reference tensors, and is only known
// at run time. The kernel expects these tensors after the other inputs. A name that ends in "?" is an optional operand.
int reshape_like::generate_dynamic_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors) {
  IR::gen::Operation call = make_kernel_call(*this, ir_tensors, KERNEL_COPY_RESHAPE_LIKE_DYNAMIC,
                                             {"output", "scratch?"}, {"input", "begins", "ends", "end_masks"});
  for (size_t i = 0; i < count_references(); ++i)
    call.inputs.push_back(ir_tensors.at(input("ref_tensor" + std::to_string(i))));
  call.set_parameters(copy_dynamic_params{.single_thread = has_single_thread_option(*this),
                                          .matrix_unit_generation = 0,
                                          .sme_kind = 0,
                                          .dropped = 0,
                                          .type = output("output")->data_type});
  builder.add_operation(std::move(call));
  return 0;
}

// --- Shape inference at run time ------------------------------------------------------------------------------------

shape_deduce_reshape::shape_deduce_reshape() {
  kind = "shape_deduce_reshape";
  type = "internal.shape_deduce_reshape";
}

std::string shape_deduce_reshape::to_string() const {
  return output("output")->name() + " = shape_deduce_reshape(shape = " + input("shape")->name() +
         ", old_shape = " + input("shape_of_input")->name() + ")";
}

int shape_deduce_reshape::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  builder.add_operation(
      make_kernel_call(*this, ir_tensors, KERNEL_SHAPE_DEDUCE_RESHAPE, {"output"}, {"shape_of_input", "shape"}));
  return 0;
}

}  // namespace velt::graph_compiler::op
