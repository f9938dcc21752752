// Functions for operations that copy between tensors with static shapes. At compile time, they plan copies, add them to
// the serialized graph, choose kernels, and compute copies of constants.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/arrange.h"
#include "ops/data_movement/records.h"

namespace velt::graph_compiler {

// Returns the loop nest that copies `in` to `out`. Throws std::bad_optional_access if the shapes don't match, which
// can't happen after an operation was validated.
loop_nest<2> plan_static_copy(const view& out, const view& in);

// Whether reshapes, slices and permutations support `type`: fp16, fp32, bf16, bool, and integers of 8 to 32 bits except
// uint32.
bool supports_data_movement(VELTDataType type);

// Kernel ids of an operation: `generic` for the processor, `vxa` for each generation of the matrix accelerator VXA, and
// `sme` for the matrix extension SME.
struct device_kernels {
  uint32_t generic, vxa[3], sme;
  // Whether the function in the serialized graph is marked as one that needs the VXA, a matrix accelerator of some
  // devices.
  bool adds_function_attribute = true;
};
inline constexpr device_kernels copy_kernels{
    KERNEL_COPY_GENERIC, {KERNEL_COPY_VXA1, KERNEL_COPY_VXA2, KERNEL_COPY_VXA3}, KERNEL_COPY_SME2_0};
inline constexpr device_kernels cast_kernels{
    KERNEL_CAST_GENERIC, {KERNEL_CAST_VXA1, KERNEL_CAST_VXA2, KERNEL_CAST_VXA3}, KERNEL_CAST_SME2_0};
inline constexpr device_kernels slice_update_kernels{
    KERNEL_COPY_SLICE_UPDATE,
    {KERNEL_COPY_SLICE_UPDATE_VXA1, KERNEL_COPY_SLICE_UPDATE_VXA2, KERNEL_COPY_SLICE_UPDATE_VXA3},
    KERNEL_COPY_SLICE_UPDATE_SME2_0};
inline constexpr bool no_function_attribute = false;
inline constexpr device_kernels transpose_kernels{
    KERNEL_TRANSPOSE2D_GENERIC,
    {KERNEL_TRANSPOSE2D_VXA1, KERNEL_TRANSPOSE2D_VXA2, KERNEL_TRANSPOSE2D_VXA3},
    KERNEL_TRANSPOSE2D_SME2, no_function_attribute};
inline constexpr device_kernels dynamic_transpose_kernels{
    KERNEL_TRANSPOSE2D_GENERIC_DYNAMIC,
    {KERNEL_TRANSPOSE2D_VXA1_DYNAMIC, KERNEL_TRANSPOSE2D_VXA2_DYNAMIC, KERNEL_TRANSPOSE2D_VXA3_DYNAMIC},
    KERNEL_TRANSPOSE2D_SME2_DYNAMIC, no_function_attribute};
uint32_t select_kernel(const Operation& op, TargetUnit unit, const device_kernels& kernels, IR::gen::Builder& builder);

// Returns which matrix accelerators the compile target has, as a bit mask of `SupportedUnits`.
uint32_t available_accelerators(const Operation& op);
// Whether an accelerator copies `bytes` bytes faster than the processor, including the cost of the transfer to it.
bool is_faster_on_accelerator(const Operation& op, uint64_t bytes);
// Copies use a matrix accelerator, if there is one, for contiguous runs of at least this many elements.
inline constexpr size_t min_accelerator_run = 512;
SupportedUnits accelerators_for_run(const Operation& op, size_t run_length);

// Adds a copy operation to the serialized graph. If `on_accelerator`, the operation uses the kernel for `unit`, or the
// generic kernel if `unit` has none.
void emit_copy(IR::gen::Builder& builder, const Operation& op, TargetUnit unit, const loop_nest<2>& nest,
               VELTDataType type, IR::gen::Tensor* out, IR::gen::Tensor* in, bool on_accelerator);

// Adds a view of a part of `tensor` to the serialized graph. The part has the sizes and strides of `layout`, and begins
// `offset` elements after the start of `tensor`.
IR::gen::Tensor* add_subview(IR::gen::Builder& builder, const TensorMap& ir_tensors, const Tensor& tensor,
                             const view& layout, ptrdiff_t offset);

// Adds an operation that copies `input` to a part of "output". `layout` and `offset` describe the part as in
// `add_subview`.
void emit_copy_into_output(IR::gen::Builder& builder, const Operation& op, const TensorMap& ir_tensors, TargetUnit unit,
                           const Tensor& input, const view& layout, ptrdiff_t offset);

// Describes a copy from the constant `source` to a part of another constant. It is executed when the compiler writes
// the graph. The types of the constants may differ.
struct constant_copy {
  const TensorConstant* source;
  loop_nest<2> nest;
  // Positions of the first elements that are copied, in elements from the start of the output and of the input.
  ptrdiff_t out_offset = 0, in_offset = 0;
};
// Computes the elements of `constant` by executing `copies` when the compiler writes the graph.
void set_copy_generator(TensorConstant& constant, const std::vector<constant_copy>& copies);

// Computes an operation at compile time that copies the constant "input", beginning at element `in_offset`. Returns a
// map from the tensor "output" to the constant that replaces it.
std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> fold_copy_to_constant(
    const Operation& op, const loop_nest<2>& nest, ptrdiff_t in_offset = 0, const char* name = "constexpr_replaced(");

}  // namespace velt::graph_compiler
