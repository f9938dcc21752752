/*
 * Checks `one_hot` and `non_zero` nodes of the compiler's graph and turns them into kernel calls,
 * which do the work on the elements at run time. `validate` rejects types that the kernels or the
 * conversion of constants can't handle, and compares the output with the inferred shape.
 * `generate_ir` repeats none of these checks, so it relies on a node that passed them. For
 * `one_hot`, the presence of the input "one_hot_vector_size" decides throughout whether the vector
 * length comes from a tensor or from the field.
 */
#include "ops/data_movement/fill/position_ops.h"

#include "foundation/index_types.h"
#include "graph/compiler/shape_check.h"
#include "graph/compiler/subgraph.h"
#include "ops/data_movement/fill/records.h"
#include "qef/shape_rules.h"

namespace velt::graph_compiler::op {

// --- one_hot -------------------------------------------------------------------------------------------------------

std::string one_hot::to_string() const {
  const Tensor* size_input = find_input("one_hot_vector_size");
  const std::string size_text = size_input ? std::string(size_input->name()) : std::to_string(one_hot_vector_size);
  return output("output")->name() + " = one_hot(indices=" + input("indices")->name() +
         ", one_hot_vector_size=" + size_text + ", axis=" + std::to_string(axis) +
         ", on_value=" + on_value.to_string() + ", off_value=" + off_value.to_string() + ")";
}

// Checks an operation that expands each index to a vector along the new dimension `axis`. The length of the vectors is
// a constant or an input. Returns 0, or logs an error and returns 1.
int one_hot::validate() {
  const Tensor *indices = input("indices"), *out = output("output");
  const bool has_size_input = find_input("one_hot_vector_size");
  if (!has_size_input && one_hot_vector_size < 1)
    return reject(*this, error, "one_hot_vector_size needs to be positive");
  // The new dimension may also come after all others, so `axis` can equal the rank. With indices
  // [5, 7] and length 10, axis 0 gives [10, 5, 7] and axis 2 gives [5, 7, 10]. An axis that is
  // still -1 is rejected.
  if (axis < 0 || size_t(axis) > indices->rank())
    return reject(*this, error, "resolved axis " + std::to_string(axis) + " out of range for input with rank " +
                                    std::to_string(indices->rank()));
  if (!is_one_of(indices->data_type, {VELTDataTypeInt8, VELTDataTypeUInt8, VELTDataTypeInt16, VELTDataTypeUInt16,
                                      VELTDataTypeInt32}))
    return reject(*this, unsupported, "one_hot only supports int8, uint8, int16, uint16 and int32 indices");
  // `to_raw_bits` treats every other type as int32, so an int8 output, for example, would get the
  // bits of an int32 number.
  if (!numeric_constant::is_supported_type(out->data_type)) return reject(*this, error, "Unsupported dtype");
  const int64_t vector_size = has_size_input ? QEF::unknown_value : one_hot_vector_size;
  return infer_and_check_shape(*this, *out, QEF::shape_rules::one_hot, shape_of(*indices), vector_size, axis);
}

// The value of this input is the output's size along `axis`, whereas "indices" contributes only
// its shape.
TensorSet one_hot::shape_input_names() const { return find_inputs(*this, {"one_hot_vector_size"}); }

// Adds the operation to the serialized graph, as a kernel call. The length of the vectors is a parameter or an input.
int one_hot::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  const bool has_size_input = find_input("one_hot_vector_size");
  const VELTDataType type = output("output")->data_type;
  // If the length is an input, the 0 is ignored, because `size_from_input` makes the kernel read
  // the tensor. Both values are stored as bits of the output's type, since the kernel only copies
  // 1, 2 or 4 bytes per element. The output's type must therefore be final here.
  const velt_graph_one_hot_params params = {.axis = axis,
                                            .one_hot_vector_size = has_size_input ? 0 : one_hot_vector_size,
                                            .size_from_input = has_size_input,
                                            .single_thread = has_single_thread_option(*this),
                                            .padding = {},
                                            .value_type = type,
                                            .on_value = on_value.to_raw_bits(type),
                                            .off_value = off_value.to_raw_bits(type)};
  // The order of the inputs matters: the kernel reads the length from input 1.
  return emit_kernel_call(builder, *this, ir_tensors, KERNEL_MISC_ONE_HOT, params, {"output"},
                          {"indices", "one_hot_vector_size?"});
}

// --- non_zero ------------------------------------------------------------------------------------------------------

std::string non_zero::to_string() const {
  return output("output")->name() + " = non_zero(" + input("input")->name() + ")";
}

int non_zero::validate() {
  const Tensor *in = input("input"), *out = output("output");
  if (out->data_type != VELTDataTypeInt32) return reject(*this, unsupported, "non_zero only supports int32 output");
  // The kernel has a mask for the bits of exactly these types, and fails for others.
  if (!is_one_of(in->data_type, {VELTDataTypeInt32, VELTDataTypeFloat16, VELTDataTypeFloat32, VELTDataTypeBoolean}))
    return reject(*this, unsupported, "non_zero only supports int32, fp16, fp32 and bool inputs");
  for (const int64_t size : in->shape)
    if (!can_hold_indices(out->data_type, size)) return reject(*this, unsupported, index_type_too_small);
  return infer_and_check_shape(*this, *out, QEF::shape_rules::non_zero, shape_of(*in));
}

// The coordinates of an element must be adjacent in a view of the output, but its rows may be
// apart: strides {8, 1} are accepted for an input of rank 3. Other cases follow the general rule.
bool non_zero::can_use_view(const Tensor& tensor, const Tensor& view) const {
  return (&tensor == output("output") && view.strides.back() == 1) || Operation::can_use_view(tensor, view);
}

// The number of non-zero elements determines the output's shape, so "input" is needed to infer it. With the option
// `shape_bounding`, an upper bound suffices, which doesn't depend on the elements.
TensorSet non_zero::shape_input_names() const {
  return owner->options()->shape_bounding ? TensorSet{} : TensorSet{input("input")};
}

int non_zero::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  // Needs no parameters, because the kernel takes types and sizes from the tensors. It fails
  // unless the output has exactly one row per non-zero element.
  builder.add_operation(make_kernel_call(*this, ir_tensors, KERNEL_MISC_NON_ZERO, {"output"}, {"input"}));
  return 0;
}

}  // namespace velt::graph_compiler::op
