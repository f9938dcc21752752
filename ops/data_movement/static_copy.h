// What op classes share that move data between tensors of known shapes: views of the operands, records of copies, the
// choice of a kernel, and constants in place of copies.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/arrange.h"
#include "ops/data_movement/records.h"

namespace velt::graph_compiler {

// The copy between two tensors that `plan_copy` accepts; throws for others, which validation refuses.
loop_nest<2> copy_between(const view& to, const view& from);

// fp16, fp32, bf16, bool, and integers of 8 to 32 bits apart from uint32: what reshapes, slices and permutations take.
bool is_arranged_type(VELTDataType type);

// One operation on the processor and on each kind of matrix hardware.
struct device_kernels {
  uint32_t generic, vxa[3], sme;
  bool noted = true;                           // the function says which hardware it needs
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
uint32_t kernel_for(const Operation& op, TargetUnit unit, const device_kernels& kernels, IR::gen::Builder& builder);

// The units of the target beside the processor: bits of `SupportedUnits`.
uint32_t accelerators_of(const Operation& op);
// Whether moving that many bytes is worth the way to one of them.
bool pays_on_accelerator(const Operation& op, uint64_t bytes);
// Copies with runs from this length on always go there.
inline constexpr size_t accelerator_run = 512;
SupportedUnits units_for_run(const Operation& op, size_t run);

// A copy record between IR tensors; `to_accelerator` lets the unit have its own kernel.
void emit_copy(IR::gen::Builder& builder, const Operation& op, TargetUnit unit, const loop_nest<2>& nest,
               VELTDataType type, IR::gen::Tensor* to, IR::gen::Tensor* from, bool to_accelerator);

// Part of a tensor as an operand of its own: `part` shows its sizes and strides, its first element lies `offset`
// elements behind that of the whole.
IR::gen::Tensor* add_part(IR::gen::Builder& builder, const TensorMap& tensors, const Tensor& whole, const view& part,
                          ptrdiff_t offset);

// Copies a tensor to its place in "output", which is described in the same way.
void emit_joined_part(IR::gen::Builder& builder, const Operation& op, const TensorMap& tensors, TargetUnit unit,
                      const Tensor& input, const view& part, ptrdiff_t offset);

// A constant that is made of copies of others, one of each, when it is written; types may differ.
struct constant_copy {
  const TensorConstant* source;
  loop_nest<2> nest;
  ptrdiff_t to = 0, from = 0;                  // where it begins, in elements
};
void set_copies(TensorConstant& constant, const std::vector<constant_copy>& copies);

// What `constexpr_replace_op` answers where "output" is a copy of the constant "input", from element `first` on.
std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> replaced_by_copy(
    const Operation& op, const loop_nest<2>& nest, ptrdiff_t first = 0, const char* name = "constexpr_replaced(");

}  // namespace velt::graph_compiler
