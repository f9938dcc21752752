// Functions for operations that copy between tensors with static shapes: they plan copies, write records, choose
// kernels, and fold copies of constants.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/arrange.h"
#include "ops/data_movement/records.h"

namespace velt::graph_compiler {

// Plans a copy with `plan_copy`. Throws std::bad_optional_access for shapes that it rejects, which validation excludes.
loop_nest<2> plan_static_copy(const view& out, const view& in);

// Whether reshapes, slices and permutations support a type: fp16, fp32, bf16, bool, and integers of 8 to 32 bits except
// uint32.
bool is_movable_type(VELTDataType type);

// The kernel ids of an operation for the processor and for each kind of matrix accelerator.
struct device_kernels {
  uint32_t generic, vxa[3], sme;
  bool marks_function = true;                  // an attribute of the graph's function states the required VXA
};
inline constexpr device_kernels copy_kernels{
    KERNEL_COPY_GENERIC, {KERNEL_COPY_VXA1, KERNEL_COPY_VXA2, KERNEL_COPY_VXA3}, KERNEL_COPY_SME2_0};
inline constexpr device_kernels cast_kernels{
    KERNEL_CAST_GENERIC, {KERNEL_CAST_VXA1, KERNEL_CAST_VXA2, KERNEL_CAST_VXA3}, KERNEL_CAST_SME2_0};
inline constexpr device_kernels slice_update_kernels{
    KERNEL_COPY_SLICE_UPDATE,
    {KERNEL_COPY_SLICE_UPDATE_VXA1, KERNEL_COPY_SLICE_UPDATE_VXA2, KERNEL_COPY_SLICE_UPDATE_VXA3},
    KERNEL_COPY_SLICE_UPDATE_SME2_0};
inline constexpr device_kernels transpose_kernels{
    KERNEL_TRANSPOSE2D_GENERIC,
    {KERNEL_TRANSPOSE2D_VXA1, KERNEL_TRANSPOSE2D_VXA2, KERNEL_TRANSPOSE2D_VXA3},
    KERNEL_TRANSPOSE2D_SME2, false};
inline constexpr device_kernels dynamic_transpose_kernels{
    KERNEL_TRANSPOSE2D_GENERIC_DYNAMIC,
    {KERNEL_TRANSPOSE2D_VXA1_DYNAMIC, KERNEL_TRANSPOSE2D_VXA2_DYNAMIC, KERNEL_TRANSPOSE2D_VXA3_DYNAMIC},
    KERNEL_TRANSPOSE2D_SME2_DYNAMIC, false};
uint32_t select_kernel(const Operation& op, TargetUnit unit, const device_kernels& kernels, IR::gen::Builder& builder);

// Returns the accelerators of the compile target as a mask of `SupportedUnits`.
uint32_t available_accelerators(const Operation& op);
// Whether copying this many bytes on an accelerator saves more time than the transfer costs.
bool is_faster_on_accelerator(const Operation& op, uint64_t bytes);
// in elements; copies with runs of at least this length always use an accelerator
inline constexpr size_t min_accelerator_run = 512;
SupportedUnits units_for_run(const Operation& op, size_t run_length);

// Adds a copy operation to the graph. With `on_accelerator`, it uses the kernel of `unit`, if that has one.
void emit_copy(IR::gen::Builder& builder, const Operation& op, TargetUnit unit, const loop_nest<2>& nest,
               VELTDataType type, IR::gen::Tensor* out, IR::gen::Tensor* in, bool on_accelerator);

// Adds a view of a part of `tensor`, which has the sizes and strides of `layout`, and begins `offset` elements after
// the tensor's start.
IR::gen::Tensor* add_subview(IR::gen::Builder& builder, const TensorMap& tensors, const Tensor& tensor,
                             const view& layout, ptrdiff_t offset);

// Copies an input to its part of "output", which `layout` and `offset` describe as in `add_subview`.
void emit_copy_into_output(IR::gen::Builder& builder, const Operation& op, const TensorMap& tensors, TargetUnit unit,
                           const Tensor& input, const view& layout, ptrdiff_t offset);

// A copy from the constant `source` into another constant, which is made when the graph is written. Types may differ.
struct constant_copy {
  const TensorConstant* source;
  loop_nest<2> nest;
  ptrdiff_t out_offset = 0, in_offset = 0;     // of the first elements copied, in elements
};
// Makes the contents of a constant the result of these copies.
void set_copy_generator(TensorConstant& constant, const std::vector<constant_copy>& copies);

// Returns the replacement for `constexpr_replace_op` if "output" is a copy of the constant "input", from element
// `in_offset` on.
std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> replaced_by_copy(
    const Operation& op, const loop_nest<2>& nest, ptrdiff_t in_offset = 0, const char* name = "constexpr_replaced(");

}  // namespace velt::graph_compiler
