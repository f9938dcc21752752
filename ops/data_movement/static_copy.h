// What op classes share that move data between tensors of known shapes: views of the operands, records of copies, the
// choice of a kernel, and constants in place of copies.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/arrange.h"
#include "ops/data_movement/records.h"

namespace velt::graph_compiler {

view view_of(const Tensor& tensor);            // sizes and strides are known

// The copy between two tensors that `plan_copy` accepts; throws for others, which validation refuses.
loop_nest<2> copy_between(const view& to, const view& from);

// fp16, fp32, bf16, bool, and integers of 8 to 32 bits apart from uint32: what reshapes, slices and permutations take.
bool is_arranged_type(VELTDataType type);

// One operation on the processor and on each kind of matrix hardware.
struct device_kernels {
  uint32_t generic, vxa[3], sme;
  bool noted = true;                           // the function says which hardware it needs
};
inline constexpr device_kernels copy_kernels{0x200, {0x201, 0x202, 0x203}, 0x220},
    cast_kernels{0x300, {0x301, 0x302, 0x303}, 0x305}, slice_update_kernels{0x21a, {0x21b, 0x21c, 0x21d}, 0x222},
    transpose_kernels{0x400, {0x404, 0x406, 0x408}, 0x402, false},
    dynamic_transpose_kernels{0x401, {0x405, 0x407, 0x409}, 0x403, false};
uint32_t kernel_for(const Operation& op, TargetUnit unit, const device_kernels& kernels, IR::gen::Builder& builder);

// The units of the target beside the processor: bits of `SupportedUnits`.
uint32_t accelerators_of(const Operation& op);
// Whether moving that many bytes is worth the way to one of them.
bool pays_on_accelerator(const Operation& op, uint64_t bytes);
// Copies with runs from this length on always go there.
inline constexpr size_t accelerator_run = 512;
SupportedUnits units_for_run(const Operation& op, size_t run);

// A copy record between IR tensors; the kernel follows from the unit, and from the run when `long_runs_only`.
void emit_copy(IR::gen::Builder& builder, const Operation& op, TargetUnit unit, const loop_nest<2>& nest,
               VELTDataType type, IR::gen::Tensor* to, IR::gen::Tensor* from, bool to_accelerator);

// Part of a tensor as an operand of its own: `part` shows its sizes and strides, its first element lies `offset`
// elements behind that of the whole.
IR::gen::Tensor* add_part(IR::gen::Builder& builder, const TensorMap& tensors, const Tensor& whole, const view& part,
                          ptrdiff_t offset, std::string name = {});

// A constant that is made of copies of others, one of each, when it is written; types may differ.
struct constant_copy {
  const TensorConstant* source;
  loop_nest<2> nest;
  ptrdiff_t to = 0, from = 0;                  // where it begins, in elements
};
void set_copies(TensorConstant& constant, const std::vector<constant_copy>& copies);

}  // namespace velt::graph_compiler
