#include "ops/data_movement/indexed/indexed_op.h"

#include "graph/compiler/shape_check.h"
#include "graph/compiler/subgraph.h"
#include "ops/data_movement/slice/append_slice_op.h"
#include "ops/one_thread.h"
#include "qef/shape_rules_indexed.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

namespace rules = QEF::shape_rules;

constexpr VELTDataType value_types[] = {VELTDataTypeInt8,    VELTDataTypeInt16,   VELTDataTypeInt32,
                                        VELTDataTypeUInt8,   VELTDataTypeUInt16,  VELTDataTypeFloat16,
                                        VELTDataTypeFloat32, VELTDataTypeBFloat16};

const char* checked_text(index_check check) {
  return check == index_check::on    ? "_with_validate_indices_true"
         : check == index_check::off ? "_with_validate_indices_false"
                                     : "";
}

}  // namespace

indexed_op::indexed_op(std::string_view name)
    : form(name.ends_with("_nd")           ? index_form::tuples
           : name.ends_with("_along_axis") ? index_form::elements
                                           : index_form::slices) {}

bool indexed_op::is_index_type(VELTDataType type) { return std::ranges::count(std::span(value_types).first(5), type); }
bool indexed_op::is_value_type(VELTDataType type) { return std::ranges::count(value_types, type); }

// --- gather --------------------------------------------------------------------------------------------------------

std::string gather::to_string() const {
  const char* name = form == index_form::slices                 ? "gather"
                     : form == index_form::tuples               ? "gather_nd"
                     : check == index_check::unspecified ? "gather_along_axis"
                                                                : "gather_along_indices";
  return output("output")->name() + " = " + name + checked_text(check) + "(" + input("input")->name() + " , " +
         input("indices")->name() + ")";
}

int gather::validate() {
  const Tensor *from = input("input"), *indices = input("indices"), *to = output("output");
  if (from->data_type != to->data_type)
    return invalid(*this, unsupported, "gather requires input type to match output type");
  if (!is_index_type(indices->data_type))
    return invalid(*this, unsupported, "gather only supports int32, int16, uint16, int8 and uint8 indices");
  if (!is_value_type(to->data_type))
    return invalid(*this, unsupported,
                  "gather only supports int32, int16, uint16, int8, uint8, fp16, bf16 and fp32 inputs and outputs");
  const QEF::shape x = shape_of(*from), places = shape_of(*indices);
  QEF::shape result;
  const std::string verdict = form == index_form::slices     ? rules::gather(x, places, axis, batch_dims, result)
                              : form == index_form::elements ? rules::gather_along_axis(x, places, axis, result)
                                                             : rules::gather_nd(x, places, batch_dims, result);
  return check_shape(*this, verdict, result, *to);
}

int gather::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  velt_graph_gather_params record{};
  record.kind = 1 + static_cast<uint32_t>(form) + 3 * static_cast<uint32_t>(check);
  record.axis = form == index_form::tuples ? INT32_MAX : axis;
  record.scalar_indices = input("indices")->rank() == 0;
  record.single_thread = is_single_threaded(*this);
  record.batch_dims = batch_dims;
  return emit(builder, *this, tensors, KERNEL_GATHER, record, {"output"}, {"input", "indices"});
}

// --- scatter -------------------------------------------------------------------------------------------------------

std::string scatter::to_string() const {
  static constexpr const char* names[] = {"scatter", "scatter_along_axis", "scatter_nd"};
  return output("output")->name() + " = " + names[static_cast<size_t>(form)] + checked_text(check) + "(" +
         input("input")->name() + " , " + input("indices")->name() + " , " + input("updates")->name() + ")";
}

int scatter::validate() {
  const Tensor *from = input("input"), *indices = input("indices"), *updates = input("updates"),
               *to = output("output");
  if (!is_index_type(indices->data_type) || !is_value_type(from->data_type) || !is_value_type(updates->data_type))
    return invalid(*this, unsupported,
                  "scatter only supports fp32, fp16, bf16, int16, uint16, int8, uint8, and int32 types for input and "
                  "updates, and int32, int16, uint16, int8, uint8 type for indices");
  if (from->data_type != updates->data_type)
    return invalid(*this, unsupported, "updates and input tensors specfied for scatter op have different types");
  if (to->data_type != from->data_type)
    return invalid(*this, unsupported, "scatter only supports fp32, fp16, int32, int16, uint16, int8, uint8 outputs");
  const QEF::shape x = shape_of(*from), places = shape_of(*indices), parts = shape_of(*updates);
  QEF::shape result;
  const std::string verdict =
      form == index_form::slices     ? rules::scatter(x, places, parts, axis, result)
      : form == index_form::elements ? rules::scatter_along_axis(x, places, parts, axis, result)
                                     : rules::scatter_nd(x, places, parts, result);
  return check_shape(*this, verdict, result, *to);
}

bool scatter::find_fusion() { return append_slice_applies(*this); }
bool scatter::apply_fusion() { return append_slice(*this); }

int scatter::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  const velt_graph_scatter_params record{axis, scatter_kind(form, check, mode), 0, 0, 0, 0, 0};
  IR::gen::Operation call = make_call(*this, tensors, KERNEL_SCATTER, {"output"}, {"input", "indices", "updates"});
  // On the memory of the input only the updates have to be written, which may be this input, too.
  call.layout_flags = {{call.outputs[0], IR::in_use_after},
                       {call.inputs[1], IR::in_use_throughout},
                       {call.inputs[2], IR::in_use_throughout},
                       {call.inputs[0], IR::in_use_during}};
  set_record(call, *this, record);
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
