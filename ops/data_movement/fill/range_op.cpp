/*
 * Validates, rewrites and serializes operations that write equally spaced numbers. In the general
 * operation, an absent constant means that an input tensor supplies this bound. If an int32 range
 * ends at a size or at the element count of some tensor, the fusion swaps in a second operation,
 * which takes that tensor itself as input and reads the end from its shape. Both operations
 * serialize the same parameter struct, and the kernel number tells how the end is obtained.
 */
#include "ops/data_movement/fill/range_op.h"

#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "graph/compiler/subgraph.h"
#include "ops/data_movement/fill/records.h"
#include "ops/data_movement/shape_op.h"
#include "ops/reduction/reduce_op.h"

namespace velt::graph_compiler::op {

std::string range_1d::to_string() const {
  std::string bounds_text;
  for (const auto& [name, value] : bounds()) {
    if (!bounds_text.empty()) bounds_text += ", ";
    bounds_text += value ? value->to_string() : std::string(input(name)->name());
  }
  return output("output")->name() + " = range_1d(" + bounds_text + ")";
}

int range_1d::validate() {
  const Tensor* out = output("output");
  if (!is_one_of(out->data_type, {VELTDataTypeFloat16, VELTDataTypeFloat32, VELTDataTypeInt32}))
    return reject(*this, unsupported, "range_1d only supports fp16, fp32 and int32 types");
  for (const auto& [name, value] : bounds()) {
    // Constants need no such check, because `generate_ir` converts them to the type in which the
    // parameters store them.
    if (!value && input(name)->data_type != out->data_type)
      return reject(*this, unsupported, "range_1d requires " + std::string(name) + " to have the type of the output");
    if (value && std::isnan(value->as_float()))
      return reject(*this, error, "range_1d: " + std::string(name) + " is no number");
  }
  // The length depends on the bounds, which may be known only at run time, so the output is
  // checked as one dimension of unknown size.
  return check_inferred_shape(*this, {}, {QEF::shape::unknown}, *out);
}

// Returns the tensor whose number of elements `count_tensor` contains, if the model computes it as the product of all
// sizes of that tensor. Otherwise returns null.
static Tensor* find_counted_tensor(const Subgraph& block, const Tensor* count_tensor) {
  // Matches backwards from the count. For a tensor [2, 3, 4], a shape operation yields 2, 3, 4,
  // and the reduction multiplies them to 24. The cast of a null producer is null, which ends the
  // search.
  const auto* product_reduction = dynamic_cast<const reduce*>(block.find_sole_producer(count_tensor));
  // A product with several elements was reduced along some axes only, so it can't be the total
  // count.
  if (!product_reduction || product_reduction->function != VELTReductionProd || count_tensor->num_elements() != 1)
    return nullptr;
  const auto* shape_op = dynamic_cast<const shape*>(block.find_sole_producer(product_reduction->input("input")));
  return shape_op ? shape_op->input("input") : nullptr;
}

std::optional<shape_element> range_1d::find_end_in_shape() const {
  // `range_1d_like` stores `start` and `step` as plain integers, so both must be constants.
  const bool is_only_end_input = start && step && !end;
  if (!is_only_end_input || output("output")->data_type != VELTDataTypeInt32) return std::nullopt;
  const Tensor* end_tensor = input("end");
  if (const auto size_source = find_shape_element(*owner, end_tensor)) return size_source;
  if (storage_root(end_tensor)->is_function_input) return std::nullopt;
  Tensor* counted_tensor = find_counted_tensor(*owner, end_tensor);
  if (!counted_tensor) return std::nullopt;
  // The null index carries through the fusion: the replacement gets no input "index", and its
  // `generate_ir` then picks the kernel that counts elements.
  return shape_element{.tensor = counted_tensor, .index = nullptr};
}

// Must only run after `find_fusion` has returned true, because the optionals are dereferenced
// without a check. The search is repeated, since `find_fusion` doesn't keep its result.
bool range_1d::apply_fusion() {
  const auto end_source = find_end_in_shape();
  auto replacement = make_internal_op<range_1d_like>("range_1d_like", location);
  replacement->attributes = attributes;
  replacement->start = start->as_int32();
  replacement->step = step->as_int32();
  // This input is the tensor whose shape is read, not the one that held the value of the end.
  replacement->set_input("end", end_source->tensor);
  if (end_source->index) replacement->set_input("index", end_source->index);
  replace_producer(std::move(replacement), "output", output("output"));
  return true;
}

TensorSet range_1d::shape_input_names() const {
  TensorSet tensors;
  for (const auto& [name, value] : bounds())
    if (!value) tensors.insert(input(name));
  return tensors;
}

// Adds the operation to the serialized graph. Each of `start`, `end` and `step` is a constant, whose bits are stored in
// the parameters, or an input of the same name.
int range_1d::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  const VELTDataType type = output("output")->data_type;
  // Constants of an fp16 range are stored as fp32, so a start of 0.5 becomes the bits 0x3F000000.
  const VELTDataType bound_type = is_floating(type) ? VELTDataType{VELTDataTypeFloat32} : type;
  const auto to_raw_bits = [&](const std::optional<numeric_constant>& value) {
    // The 0 for an absent constant is a placeholder, which the `_from_input` flags tell apart from
    // a real bound of 0.
    return value ? value->to_raw_bits(bound_type) : 0;
  };
  const velt_graph_range_1d_params params = {.type = type,
                                             .start = to_raw_bits(start),
                                             .end = to_raw_bits(end),
                                             .step = to_raw_bits(step),
                                             .start_from_input = !start,
                                             .end_from_input = !end,
                                             .step_from_input = !step,
                                             .padding = 0};
  return emit_kernel_call(builder, *this, ir_tensors, KERNEL_RANGE_1D_GENERIC, params, {"output"},
                          {"start?", "end?", "step?"});
}

// --- range_1d_like -------------------------------------------------------------------------------------------------

std::string range_1d_like::to_string() const {
  return output("output")->name() + " = range_1d_like(start = " + std::to_string(start) + ", end = " +
         input("end")->name() + ", step = " + std::to_string(step) +
         ", kind = " + (find_input("index") ? "gather_shape" : "n_elements") + ")";
}

int range_1d_like::validate() {
  if (output("output")->data_type == VELTDataTypeInt32) return 0;
  return reject(*this, unsupported, "range_1d_like only supports int32 type");
}

// The output's length depends on the value of "index", but only on the shape of "end", so "end" is
// left out.
TensorSet range_1d_like::shape_input_names() const { return find_inputs(*this, {"index"}); }

int range_1d_like::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  // The casts keep the bits of negative numbers: a step of -1 is stored as 0xFFFFFFFF.
  const velt_graph_range_1d_params params = {.type = VELTDataTypeInt32,
                                             .start = static_cast<uint32_t>(start),
                                             .end = 0,
                                             .step = static_cast<uint32_t>(step),
                                             .start_from_input = false,
                                             .end_from_input = true,
                                             .step_from_input = false,
                                             .padding = 0};
  const uint32_t kernel = find_input("index") ? KERNEL_RANGE_1D_GATHER_SHAPE : KERNEL_RANGE_1D_N_ELEMENTS;
  return emit_kernel_call(builder, *this, ir_tensors, kernel, params, {"output"}, {"end", "index?"});
}

}  // namespace velt::graph_compiler::op
