/*
 * Checks top-k, argsort and non-maximum suppression operations and turns each into a kernel call
 * with a parameter record. The validation tests the element types, then has a shape rule infer the
 * output shapes and compares them with the actual outputs. The IR generation doesn't repeat these
 * checks, so it relies on a validation that has passed. The order of the operand names and the
 * contents of the records must agree with what the executing functions read.
 */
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

// Returns the index of the dimension that `axis` denotes. -1 is the last dimension.
static size_t resolve_axis(int32_t axis, const Tensor& tensor) {
  // For a tensor of rank 4, -1 becomes -1 + 4 = 3, while 2 stays 2. The range isn't checked here,
  // so callers have to do that before they use the result as an index.
  return axis < 0 ? axis + tensor.rank() : size_t(axis);
}

// --- topk ----------------------------------------------------------------------------------------------------------

std::string topk::to_string() const {
  std::string results = output("output_values")->name();
  if (const Tensor* indices = find_output("output_indices")) results += ", " + indices->name();
  return results + " = topk (" + input("input")->name() + ")";
}

// Checks k, the axis, and the types and shapes of all operands. Returns 0, or logs an error and returns another value.
int topk::validate() {
  const Tensor* in = input("input");
  const Tensor* values = output("output_values");
  const Tensor* indices = find_output("output_indices");
  const VELTDataType type = in->data_type;
  // Type 0 stands for missing indices. The type test below skips it in that case.
  const VELTDataType index_type = indices ? indices->data_type : 0;
  // For rank 4, the values -1 to 3 pass. The cast keeps the comparison signed, so that -1 can't
  // turn into a huge number.
  const bool is_valid_axis = axis >= -1 && axis < int32_t(in->rank());
  const bool are_valid_types =
      supports_top_k(type) && values->data_type == type && (!indices || is_top_k_index_type(index_type));
  if (k < 1 || !is_valid_axis || !are_valid_types) {
    const std::string index_type_name = indices ? std::string(element_name(index_type)) : "NULL";
    reject(*this, unsupported,
           "topk from " + std::string(element_name(type)) + " to " + std::string(element_name(values->data_type)) +
               ", " + index_type_name + " is not supported");
    return -1;
  }
  QEF::shape inferred_shape;
  // The rule writes a single shape, which serves for both outputs, since each value has one
  // position. An input of 2 x 10 with k = 3 along axis 1 needs outputs of 2 x 3.
  const std::string shape_error = QEF::shape_rules::topk(shape_of(*in), k, axis, {&inferred_shape, 1});
  if (const int status = check_inferred_shape(*this, shape_error, inferred_shape, *values)) return status;
  // The length of the axis matters here, not k. Even with k = 1, the position of the result among
  // 100000 elements can be 99999.
  if (!can_hold_top_k_positions(in->shape[resolve_axis(axis, *in)], index_type))
    return reject(*this, unsupported, index_type_too_small);
  if (!indices) return 0;
  // The first check already got the error text of the shape rule, so this one gets an empty text.
  return check_inferred_shape(*this, {}, inferred_shape, *indices);
}

int topk::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  const Tensor* in = input("input");
  // The record holds the resolved axis, because execute_topk_op casts it to size_t and uses it as
  // an index into the sizes.
  const velt_graph_topk_params params = {
      .data_type = in->data_type, .k = k, .axis = int32_t(resolve_axis(axis, *in)), .ascending = ascending};
  // execute_topk_op finds the values at output 0 and the indices at output 1, so this order is
  // fixed. The question mark denotes an optional operand.
  IR::gen::Operation call =
      make_kernel_call(*this, ir_tensors, KERNEL_TOPK, {"output_values", "output_indices?"}, {"input"});
  set_kernel_params(call, *this, params);
  // The parameters have to be set before this line, since the call is moved into the builder.
  builder.add_operation(std::move(call));
  return 0;
}

// --- argsort -------------------------------------------------------------------------------------------------------

std::string argsort::to_string() const {
  return output("output")->name() + " = argsort(x=" + input("input")->name() + ", axis=" + std::to_string(axis) + ")";
}

int argsort::validate() {
  const Tensor* in = input("input");
  const Tensor* out = output("output");
  if (!can_sort_indices(in->data_type))
    return reject(*this, unsupported, "argsort only supports fp16, fp32, bf16, int8, int16, and int32 operands");
  // execute_argsort_op writes the positions through an int32_t pointer, so no other type would
  // work.
  if (out->data_type != VELTDataTypeInt32) return reject(*this, unsupported, "argsort output type has to be int32");
  if (const int status =
          infer_and_check_shape(*this, *out, QEF::shape_rules::check_axis_and_copy_shape, shape_of(*in), axis))
    return status;
  // This comes after the shape rule, which is given the axis first, because the resolved axis is
  // an index here.
  if (!can_hold_indices(out->data_type, in->shape[resolve_axis(axis, *in)]))
    return reject(*this, unsupported, index_type_too_small);
  return 0;
}

int argsort::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  // With the single-thread option, execute_argsort_op sorts all rows on the calling thread,
  // however many there are.
  const velt_graph_argsort_params params = {
      .axis = axis, .ascending = ascending, .single_thread = has_single_thread_option(*this)};
  return emit_kernel_call(builder, *this, ir_tensors, KERNEL_ARGSORT, params, {"output"}, {"input"});
}

// --- non_maximum_suppression ---------------------------------------------------------------------------------------

std::string non_maximum_suppression::to_string() const {
  std::string results = output("output_boxes")->name() + "," + output("output_scores")->name() + "," +
                        output("output_indices")->name();
  if (const Tensor* selected_count = find_output("n_selected")) results += ", n_selected=" + selected_count->name();
  return "{ " + results + " } = non_maximum_suppression(boxes =" + input("boxes")->name() +
         ", scores=" + input("scores")->name() + ", iou_threshold=" + format_decimal(iou_threshold) +
         ", max_boxes=" + std::to_string(max_boxes) +
         ", per_class_suppression=" + std::to_string(int{per_class_suppression}) + ")";
}

int non_maximum_suppression::validate() {
  const Tensor* boxes = input("boxes");
  const Tensor* scores = input("scores");
  const Tensor* output_boxes = output("output_boxes");
  const Tensor* output_scores = output("output_scores");
  const Tensor* output_indices = output("output_indices");
  const Tensor* selected_count = find_output("n_selected");
  const VELTDataType type = boxes->data_type;
  // Since all four types are equal after this test, the next one only needs to look at the boxes.
  if (scores->data_type != type || output_boxes->data_type != type || output_scores->data_type != type)
    return reject(*this, unsupported,
                  "non_maximum_suppression requires matching types for boxes, scores and their outputs.");
  if (!is_floating(type))
    return reject(*this, unsupported,
                  "non_maximum_suppression supports fp32, bf16 and fp16 types for boxes and scores.");
  if (!is_top_k_index_type(output_indices->data_type))
    return reject(*this, unsupported, "non_maximum_suppression supports int32 and uint16 types for indexing.");

  // The order matches that of the inferred sizes. The optional count comes last, so that a result
  // count of 3 leaves it out and the loop never dereferences its null pointer.
  const Tensor* const results[] = {output_boxes, output_scores, output_indices, selected_count};
  const size_t result_count = selected_count ? 4 : 3;
  QEF::shape sizes[4];
  // The rule needs to know whether there is a score threshold, because this decides which
  // dimension has the boxes: 1 with a threshold, 2 without.
  const std::string shape_error = QEF::shape_rules::non_maximum_suppression(
      shape_of(*boxes), shape_of(*scores), int64_t(max_boxes), has_score_threshold, {sizes, result_count});
  for (size_t i = 0; i < result_count; ++i)
    if (const int status = check_inferred_shape(*this, shape_error, sizes[i], *results[i])) return status;
  return 0;
}

int non_maximum_suppression::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  // The presence of the optional output is recorded because it shifts the scratch tensors behind
  // it. They are outputs 4 and 5 with the count, but 3 and 4 without it.
  const velt_graph_nms_params params = {.max_boxes = max_boxes,
                                        .iou_threshold = iou_threshold,
                                        .score_threshold = score_threshold,
                                        .has_score_threshold = has_score_threshold,
                                        .per_class_suppression = per_class_suppression,
                                        .has_n_selected = find_output("n_selected") != nullptr};
  // The names must keep the order of the indices in nms_operands, with the two scratch tensors at
  // the end.
  return emit_kernel_call(
      builder, *this, ir_tensors, KERNEL_NON_MAXIMUM_SUPPRESSION, params,
      {"output_boxes", "output_scores", "output_indices", "n_selected?", "temp_reduce_max", "temp_indices"},
      {"boxes", "scores"});
}

}  // namespace velt::graph_compiler::op
