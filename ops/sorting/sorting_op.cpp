#include "ops/sorting/sorting_op.h"

#include "foundation/decimal.h"
#include "graph/compiler/shape_check.h"
#include "graph/ir/options.h"
#include "kernels/sorting/sort_indices.h"
#include "kernels/sorting/top_k.h"
#include "ops/one_thread.h"
#include "ops/sorting/records.h"
#include "qef/shape_rules.h"
#include "qef/shape_rules_layers.h"
#include "qef/shape_rules_windows.h"

namespace velt::graph_compiler::op {

// --- topk ----------------------------------------------------------------------------------------------------------

std::string topk::to_string() const {
  const Tensor* indices = find_output("output_indices");
  return output("output_values")->name() + (indices ? ", " + indices->name() : "") + " = topk (" +
         input("input")->name() + ")";
}

int topk::validate() {
  const Tensor *in = input("input"), *values = output("output_values"), *indices = find_output("output_indices");
  const VELTDataType type = in->data_type, index_type = indices ? indices->data_type : 0;
  if (k < 1 || axis < -1 || axis >= int32_t(in->rank()) || !supports_top_k(type) || values->data_type != type ||
      (indices && !is_top_k_index_type(index_type))) {
    reject(*this, unsupported,
          "topk from " + std::string(element_name(type)) + " to " + std::string(element_name(values->data_type)) +
              ", " + (indices ? std::string(element_name(index_type)) : "NULL") + " is not supported");
    return -1;
  }
  QEF::shape inferred_shape;
  const std::string shape_error = QEF::shape_rules::topk(shape_of(*in), k, axis, {&inferred_shape, 1});
  if (const int status = check_inferred_shape(*this, shape_error, inferred_shape, *values)) return status;
  if (!can_hold_top_k_positions(in->shape[axis < 0 ? in->rank() - 1 : axis], index_type))
    return reject(*this, unsupported, index_type_too_small);
  return indices ? check_inferred_shape(*this, {}, inferred_shape, *indices) : 0;
}

int topk::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  const Tensor* in = input("input");
  const int32_t resolved_axis = axis < 0 ? axis + int32_t(in->rank()) : axis;
  const velt_graph_topk_params params{in->data_type, k, resolved_axis, ascending, {}};
  IR::gen::Operation call =
      make_kernel_call(*this, ir_tensors, KERNEL_TOPK, {"output_values", "output_indices?"}, {"input"});
  set_kernel_params(call, *this, params);
  builder.add_operation(std::move(call));
  return 0;
}

// --- argsort -------------------------------------------------------------------------------------------------------

std::string argsort::to_string() const {
  return output("output")->name() + " = argsort(x=" + input("input")->name() + ", axis=" + std::to_string(axis) + ")";
}

int argsort::validate() {
  const Tensor *in = input("input"), *out = output("output");
  if (!can_sort_indices(in->data_type))
    return reject(*this, unsupported, "argsort only supports fp16, fp32, bf16, int8, int16, and int32 operands");
  if (out->data_type != VELTDataTypeInt32) return reject(*this, unsupported, "argsort output type has to be int32");
  if (const int status =
          infer_and_check_shape(*this, *out, QEF::shape_rules::check_axis_and_copy_shape, shape_of(*in), axis))
    return status;
  return can_hold_indices(out->data_type, in->shape[axis < 0 ? in->rank() - 1 : axis])
             ? 0
             : reject(*this, unsupported, index_type_too_small);
}

int argsort::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  const velt_graph_argsort_params params{axis, ascending, has_single_thread_option(*this), {}};
  return emit_kernel_call(builder, *this, ir_tensors, KERNEL_ARGSORT, params, {"output"}, {"input"});
}

// --- non_maximum_suppression ---------------------------------------------------------------------------------------

std::string non_maximum_suppression::to_string() const {
  const Tensor* selected = find_output("n_selected");
  return "{ " + output("output_boxes")->name() + "," + output("output_scores")->name() + "," +
         output("output_indices")->name() + (selected ? ", n_selected=" + selected->name() : "") +
         " } = non_maximum_suppression(boxes =" + input("boxes")->name() + ", scores=" + input("scores")->name() +
         ", iou_threshold=" + format_decimal(iou_threshold) + ", max_boxes=" + std::to_string(max_boxes) +
         ", per_class_suppression=" + std::to_string(per_class_suppression) + ")";
}

int non_maximum_suppression::validate() {
  const Tensor *boxes = input("boxes"), *scores = input("scores");
  const Tensor *results[] = {output("output_boxes"), output("output_scores"), output("output_indices"),
                             find_output("n_selected")};
  const VELTDataType type = boxes->data_type;
  if (scores->data_type != type || results[0]->data_type != type || results[1]->data_type != type)
    return reject(*this, unsupported,
                 "non_maximum_suppression requires matching types for boxes, scores and their outputs.");
  if (!is_floating(type))
    return reject(*this, unsupported,
                 "non_maximum_suppression supports fp32, bf16 and fp16 types for boxes and scores.");
  if (!is_top_k_index_type(results[2]->data_type))
    return reject(*this, unsupported, "non_maximum_suppression supports int32 and uint16 types for indexing.");
  QEF::shape sizes[4];
  const size_t count = results[3] ? 4 : 3;
  const std::string shape_error = QEF::shape_rules::non_maximum_suppression(
      shape_of(*boxes), shape_of(*scores), int64_t(max_boxes), has_score_threshold, {sizes, count});
  for (size_t i = 0; i < count; ++i)
    if (const int status = check_inferred_shape(*this, shape_error, sizes[i], *results[i])) return status;
  return 0;
}

int non_maximum_suppression::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  const velt_graph_nms_params params{max_boxes, iou_threshold, score_threshold,
                                     has_score_threshold, per_class_suppression, find_output("n_selected") != nullptr,
                                     {}};
  return emit_kernel_call(
      builder, *this, ir_tensors, KERNEL_NON_MAXIMUM_SUPPRESSION, params,
      {"output_boxes", "output_scores", "output_indices", "n_selected?", "temp_reduce_max", "temp_indices"},
      {"boxes", "scores"});
}

}  // namespace velt::graph_compiler::op
