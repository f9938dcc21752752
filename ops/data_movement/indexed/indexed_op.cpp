#include "ops/data_movement/indexed/indexed_op.h"

#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "graph/compiler/subgraph.h"
#include "ops/data_movement/indexed/indexed_exec.h"
#include "ops/data_movement/slice/append_slice_op.h"
#include "ops/one_thread.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

constexpr VELTDataType index_types[] = {VELTDataTypeInt8, VELTDataTypeInt16, VELTDataTypeInt32, VELTDataTypeUInt8,
                                        VELTDataTypeUInt16};
constexpr VELTDataType float_types[] = {VELTDataTypeFloat16, VELTDataTypeFloat32, VELTDataTypeBFloat16};

const char* index_check_suffix(index_check check) {
  switch (check) {
    case index_check::on: return "_with_validate_indices_true";
    case index_check::off: return "_with_validate_indices_false";
    case index_check::unspecified: break;
  }
  return "";
}

index_form form_of_operator(std::string_view name) {
  if (name.ends_with("_nd")) return index_form::tuples;
  if (name.ends_with("_along_axis")) return index_form::elements;
  return index_form::slices;
}

const char* gather_name(index_form form, index_check check) {
  switch (form) {
    case index_form::slices: return "gather";
    case index_form::elements: return check == index_check::unspecified ? "gather_along_axis" : "gather_along_indices";
    case index_form::tuples: break;
  }
  return "gather_nd";
}

struct folded_gather_params : ComparableParams<folded_gather_params> {
  explicit folded_gather_params(const gather& op)
      : form(op.form),
        axis(op.axis),
        batch_dims(op.batch_dims),
        index_policy(decode_index_policy(static_cast<uint32_t>(op.check))) {}
  index_form form;
  int32_t axis, batch_dims;
  invalid_index_policy index_policy;
  bool operator==(const folded_gather_params&) const = default;
};

// Computes the elements that constant indices select from a constant, when the graph is written.
bool generate_gathered_constant(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                                const GeneratorParams* params) {
  const auto& gather_params = static_cast<const folded_gather_params&>(*params);
  const view indexed = view_of(inputs[0]), indices = view_of(inputs[1]), gathered = view_of(output);
  const indexed_tensors tensors = {.indexed = indexed, .indices = indices, .gathered = gathered};
  const auto plan = plan_access_of_form(gather_params.form, tensors, gather_params.axis, gather_params.batch_dims);
  return plan && copy_selected_slices(*plan, tensors, gather_params.index_policy, gathered_side) == 0;
}

}  // namespace

indexed_op::indexed_op(std::string_view name) : form(form_of_operator(name)) {}

bool indexed_op::is_index_type(VELTDataType type) { return std::ranges::count(index_types, type) != 0; }
bool indexed_op::is_value_type(VELTDataType type) {
  return is_index_type(type) || std::ranges::count(float_types, type) != 0;
}

// --- gather --------------------------------------------------------------------------------------------------------

std::string gather::to_string() const {
  return output("output")->name() + " = " + gather_name(form, check) + index_check_suffix(check) + "(" +
         input("input")->name() + " , " + input("indices")->name() + ")";
}

// Checks types, and that the output has the shape of the gathered elements. Returns 0, or logs an error and returns 1.
// `form` tells what an index selects: a slice, a single element, or a position in several dimensions.
int gather::validate() {
  const Tensor *in = input("input"), *indices = input("indices"), *out = output("output");
  if (in->data_type != out->data_type)
    return reject(*this, unsupported, "gather requires input type to match output type");
  if (!is_index_type(indices->data_type))
    return reject(*this, unsupported, "gather only supports int32, int16, uint16, int8 and uint8 indices");
  if (!is_value_type(out->data_type))
    return reject(*this, unsupported,
                 "gather only supports int32, int16, uint16, int8, uint8, fp16, bf16 and fp32 inputs and outputs");
  QEF::shape result;
  const std::string error_text =
      infer_gather_shape(form, shape_of(*in), shape_of(*indices), axis, batch_dims, result);
  return check_inferred_shape(*this, error_text, result, *out);
}

// An index that is rejected must be an error of the execution, not of the compilation.
bool gather::can_constexpr_replace() const {
  const invalid_index_policy index_policy = folded_gather_params(*this).index_policy;
  const bool selects_from_empty_tensor = input("input")->num_elements() == 0;
  return !can_reject_indices(index_policy) && !selects_from_empty_tensor && !output("output")->has_dynamic_shape();
}

std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> gather::constexpr_replace_op() const {
  return fold_to_constant(*this, "gathered_literal(of:" + input("input")->name() + ")", generate_gathered_constant,
                          {"input", "indices"}, std::make_shared<folded_gather_params>(*this));
}

int gather::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  velt_graph_gather_params params{};
  params.kind = encode_gather_kind(form, check);
  params.axis = form == index_form::tuples ? INT32_MAX : axis;
  params.scalar_indices = input("indices")->rank() == 0;
  params.single_thread = has_single_thread_option(*this);
  params.batch_dims = batch_dims;
  return emit_kernel_call(builder, *this, ir_tensors, KERNEL_GATHER, params, {"output"}, {"input", "indices"});
}

// --- scatter -------------------------------------------------------------------------------------------------------

std::string scatter::to_string() const {
  static constexpr const char* names[] = {"scatter", "scatter_along_axis", "scatter_nd"};
  return output("output")->name() + " = " + names[static_cast<size_t>(form)] + index_check_suffix(check) + "(" +
         input("input")->name() + " , " + input("indices")->name() + " , " + input("updates")->name() + ")";
}

// Checks types, and that the updates have the shape that the indices require. Returns 0, or logs an error and returns
// 1. `form` tells what an index selects: a slice, a single element, or a position in several dimensions.
int scatter::validate() {
  const Tensor *in = input("input"), *indices = input("indices"), *updates = input("updates"),
               *out = output("output");
  if (!is_index_type(indices->data_type) || !is_value_type(in->data_type) || !is_value_type(updates->data_type))
    return reject(*this, unsupported,
                 "scatter only supports fp32, fp16, bf16, int16, uint16, int8, uint8, and int32 types for input and "
                 "updates, and int32, int16, uint16, int8, uint8 type for indices");
  if (in->data_type != updates->data_type)
    return reject(*this, unsupported, "updates and input tensors specfied for scatter op have different types");
  if (out->data_type != in->data_type)
    return reject(*this, unsupported, "scatter only supports fp32, fp16, int32, int16, uint16, int8, uint8 outputs");
  const QEF::shape x = shape_of(*in), indices_shape = shape_of(*indices), updates_shape = shape_of(*updates);
  return infer_and_check_shape(*this, *out, infer_scatter_shape, form, x, indices_shape, updates_shape, axis);
}

bool scatter::find_fusion() { return can_become_append_slice(*this); }
bool scatter::apply_fusion() { return replace_by_append_slice(*this); }

// Adds the scatter to the serialized graph, as a kernel call. Also declares which inputs the output may overwrite.
int scatter::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  velt_graph_scatter_params params{};
  params.axis = axis;
  params.kind_and_mode = encode_scatter_kind(form, check, mode);
  IR::gen::Operation call =
      make_kernel_call(*this, ir_tensors, KERNEL_SCATTER, {"output"}, {"input", "indices", "updates"});
  // The output may share the memory of "input". If it does, only the updated elements have to be written. The output
  // must not share the memory of the indices and updates, which are read while the output is written. The updates may
  // be the same tensor as "input". Then only the first entry for this tensor counts, so that of the updates comes
  // first.
  const auto in = call.inputs[0], indices = call.inputs[1], updates = call.inputs[2];
  call.layout_flags = {{call.outputs[0], IR::in_use_after_operation},
                       {indices, IR::in_use_throughout},
                       {updates, IR::in_use_throughout},
                       {in, IR::in_use_during_operation}};
  set_kernel_params(call, *this, params);
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
