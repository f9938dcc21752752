// Parameters of elementwise operations, as structs that are stored in serialized graphs.
#pragma once

#include "foundation/target.h"
#include "graph/ir/kernel_info.h"
#include "graph/ir/verify_nest.h"
#include "ops/arithmetic/plan.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace velt {

enum : uint32_t {
  KERNEL_ARITHMETIC_UNARY = 0x100,
  KERNEL_ARITHMETIC_BINARY,
  KERNEL_ARITHMETIC_BINARY_DYNAMIC,
  KERNEL_ARITHMETIC_BINARY_VXA2,
  KERNEL_ARITHMETIC_UNARY_DYNAMIC,
  KERNEL_ARITHMETIC_TERNARY,
  KERNEL_ARITHMETIC_TERNARY_DYNAMIC,
  KERNEL_ARITHMETIC_BINARY_VXA3,
  KERNEL_ARITHMETIC_UPCONVERT_ADD,
  KERNEL_RELATIONAL = 0xf00,
  KERNEL_RELATIONAL_DYNAMIC,
  // Kernels for matrix accelerators of other devices. V in a name is a vector operand and S a scalar: VSADD adds a
  // scalar to a vector.
  KERNEL_ARITHMETIC_VADD_FP32_SME2 = 0x100000, KERNEL_ARITHMETIC_VSADD_FP32_SME2, KERNEL_ARITHMETIC_SVADD_FP32_SME2,
  KERNEL_ARITHMETIC_VMUL_FP32_SME2, KERNEL_ARITHMETIC_VSMUL_FP32_SME2, KERNEL_ARITHMETIC_SVMUL_FP32_SME2,
  KERNEL_ARITHMETIC_VADD_BF16_SME2, KERNEL_ARITHMETIC_VSADD_BF16_SME2, KERNEL_ARITHMETIC_SVADD_BF16_SME2,
  KERNEL_ARITHMETIC_VMUL_BF16_SME2, KERNEL_ARITHMETIC_VSMUL_BF16_SME2, KERNEL_ARITHMETIC_SVMUL_BF16_SME2,
  KERNEL_ARITHMETIC_BINARY_DYNAMIC_SME2,
  KERNEL_ARITHMETIC_VADD_FP32_VXA2 = 0x1000000, KERNEL_ARITHMETIC_VADD_FP32_VXA3,
  KERNEL_ARITHMETIC_VSADD_FP32_VXA2, KERNEL_ARITHMETIC_VSADD_FP32_VXA3,
  KERNEL_ARITHMETIC_SVADD_FP32_VXA2, KERNEL_ARITHMETIC_SVADD_FP32_VXA3,
  KERNEL_ARITHMETIC_VADD_FP16_VXA2, KERNEL_ARITHMETIC_VADD_FP16_VXA3,
  KERNEL_ARITHMETIC_VSADD_FP16_VXA2, KERNEL_ARITHMETIC_VSADD_FP16_VXA3,
  KERNEL_ARITHMETIC_SVADD_FP16_VXA2, KERNEL_ARITHMETIC_SVADD_FP16_VXA3,
  KERNEL_ARITHMETIC_VADD_BF16_VXA3, KERNEL_ARITHMETIC_VSADD_BF16_VXA3, KERNEL_ARITHMETIC_SVADD_BF16_VXA3,
  KERNEL_ARITHMETIC_VMUL_FP32_VXA2, KERNEL_ARITHMETIC_VMUL_FP32_VXA3,
  KERNEL_ARITHMETIC_VSMUL_FP32_VXA2 = 0x1000012, KERNEL_ARITHMETIC_VSMUL_FP32_VXA3,
  KERNEL_ARITHMETIC_SVMUL_FP32_VXA2, KERNEL_ARITHMETIC_SVMUL_FP32_VXA3,
  KERNEL_ARITHMETIC_VMUL_FP16_VXA2, KERNEL_ARITHMETIC_VMUL_FP16_VXA3,
  KERNEL_ARITHMETIC_VSMUL_FP16_VXA3 = 0x1000019,
  KERNEL_ARITHMETIC_SVMUL_FP16_VXA2, KERNEL_ARITHMETIC_SVMUL_FP16_VXA3,
  KERNEL_ARITHMETIC_VMUL_BF16_VXA3, KERNEL_ARITHMETIC_VSMUL_BF16_VXA3, KERNEL_ARITHMETIC_SVMUL_BF16_VXA3,
  KERNEL_ARITHMETIC_BINARY_DYNAMIC_VXA2,
  KERNEL_ARITHMETIC_BINARY_DYNAMIC_VXA3
};

// Describes how to loop over the N operands of an elementwise operation, with the output first. Each run consists of
// contiguous elements. The struct is a part of the parameters that are stored in serialized graphs.
template <size_t N> struct elementwise_runs {
  uint64_t contig_size;                  // length of a run in elements; 0 if there is nothing to compute
  uint64_t non_contig_rank;
  uint64_t non_contig_size[8];           // innermost dimension first
  uint64_t non_contig_stride[N][8];
  // Whether to use several threads, or a single one. If both fields are 0, there is little work, and the number of
  // threads is chosen when the graph runs.
  uint8_t use_dispatch, single_thread, reserved[6];
  uint64_t num_contiguous_regions, regions_per_block, elements_per_block;
};
static_assert(sizeof(elementwise_runs<2>) == 240 && sizeof(elementwise_runs<3>) == 304 &&
              sizeof(elementwise_runs<4>) == 368);

// Converts a plan to the struct that graphs store. In its names, a `region` is a run, and a `block` is a chunk for a
// thread. An empty plan is stored as a single run without elements.
template <size_t N> elementwise_runs<N> serialize_plan(const nest_plan<N>& plan) {
  elementwise_runs<N> runs{};
  runs.contig_size = plan.nest.run_length;
  runs.non_contig_rank = plan.nest.rank;
  std::copy_n(plan.nest.size.begin(), plan.nest.rank, runs.non_contig_size);
  for (size_t i = 0; i < N; ++i) std::copy_n(plan.nest.stride[i].begin(), plan.nest.rank, runs.non_contig_stride[i]);
  runs.use_dispatch = plan.split.parallel;
  runs.single_thread = plan.split.single_thread;
  runs.num_contiguous_regions = plan.nest.run_length ? plan.split.run_count : 1;
  runs.regions_per_block = plan.nest.run_length ? plan.split.runs_per_chunk : 1;
  runs.elements_per_block = plan.split.run_chunk_length;
  return runs;
}

// Gives access to the loops that are stored in a serialized graph. Most operations only consist of a single run of
// elements, so they don't load the loop nest.
template <size_t N> struct serialized_plan {
  const elementwise_runs<N>& runs;
  std::array<bool, N> is_broadcast{};

  size_t element_count() const { return runs.contig_size * runs.num_contiguous_regions; }
  friend bool is_single_run(const serialized_plan& plan) {
    const elementwise_runs<N>& runs = plan.runs;
    const bool is_small = !runs.use_dispatch && runs.contig_size < min_parallel_elements;
    return runs.non_contig_rank == 0 && (is_small || !refine_split(plan.split(), runs.contig_size).parallel);
  }
  work_split split() const {
    return {runs.use_dispatch != 0, runs.num_contiguous_regions, runs.regions_per_block, runs.elements_per_block,
            runs.single_thread != 0};
  }
  nest_plan<N> deserialize() const {
    nest_plan<N> plan;
    plan.nest.run_length = runs.contig_size;
    plan.nest.rank = runs.non_contig_rank;
    std::copy_n(runs.non_contig_size, plan.nest.rank, plan.nest.size.begin());
    for (size_t i = 0; i < N; ++i) std::copy_n(runs.non_contig_stride[i], plan.nest.rank, plan.nest.stride[i].begin());
    plan.is_broadcast = is_broadcast;
    plan.split = split();
    return plan;
  }
};

// Whether all elements that the loops in `runs` access lie inside the operands. `element_size` is in bytes.
template <size_t N>
bool are_runs_in_bounds(const elementwise_runs<N>& runs, const Operands& operands,
                        const std::array<uint64_t, N>& element_size, const std::array<bool, N>& broadcast) {
  if (runs.contig_size == 0) return true;
  if (runs.non_contig_rank > 8 || runs.regions_per_block == 0 || runs.elements_per_block == 0) return false;
  const loop_nest<N> nest = serialized_plan<N>{runs, broadcast}.deserialize().nest;
  if (runs.num_contiguous_regions == 0 || count_runs(nest) != runs.num_contiguous_regions) return false;
  std::array<OperandMemory, N> memory;
  for (size_t i = 0; i < N; ++i)
    memory[i] = {operands.bytes_to_storage_end(operands[i]), static_cast<unsigned>(8 * element_size[i]), broadcast[i]};
  return is_nest_in_bounds(nest, memory);
}

struct velt_graph_arithmetic_unary_params {
  VELTDataType data_type;
  uint32_t function;
  float epsilon, alpha, beta;            // 0 if an input supplies the value
  uint32_t reserved;
  elementwise_runs<2> runs;
};
static_assert(sizeof(velt_graph_arithmetic_unary_params) == 264);

struct velt_graph_arithmetic_unary_dynamic_params {
  VELTDataType data_type;
  uint32_t function;
  float epsilon, alpha, beta;
  uint8_t single_thread, reserved[3];
};
static_assert(sizeof(velt_graph_arithmetic_unary_dynamic_params) == 24);

struct velt_graph_arithmetic_binary_params {
  VELTDataType data_type;
  uint32_t function;
  uint8_t input_is_scalar[2], reserved[6];
  elementwise_runs<3> runs;
};
static_assert(sizeof(velt_graph_arithmetic_binary_params) == 320);

struct velt_graph_arithmetic_binary_dynamic_params {
  VELTDataType data_type;
  uint32_t function;
  uint8_t single_thread, matrix_unit_generation, sme_class, reserved;
};
static_assert(sizeof(velt_graph_arithmetic_binary_dynamic_params) == 12);

struct velt_graph_arithmetic_ternary_params {
  VELTDataType data_type, input_type[3];
  uint32_t function;
  uint8_t input_is_scalar[3], reserved;
  elementwise_runs<4> runs;
};
static_assert(sizeof(velt_graph_arithmetic_ternary_params) == 392);

struct velt_graph_arithmetic_ternary_dynamic_params {
  VELTDataType data_type;
  uint32_t function;
  uint8_t single_thread, reserved[3];
};
static_assert(sizeof(velt_graph_arithmetic_ternary_dynamic_params) == 12);

// The parameters of a comparison for tensors with dynamic shapes. For static shapes, the shapes follow these fields.
struct velt_graph_relational_dynamic_params {
  VELTDataType input_type, output_type;
  uint32_t comparison;
  uint8_t single_thread, reserved[3];
};
static_assert(sizeof(velt_graph_relational_dynamic_params) == 16);

// When a graph runs, only `head` is used. The shapes are read from the tensors.
struct velt_graph_relational_params {
  velt_graph_relational_dynamic_params head;
  uint64_t rank[3];                      // ranks of the two inputs and of the output
  uint64_t size[3][8], stride[3][8];     // outermost dimension first
};
static_assert(sizeof(velt_graph_relational_params) == 424);

bool is_valid_operation(const velt_graph_arithmetic_unary_params& params, const Operands& operands);
bool is_valid_operation(const velt_graph_arithmetic_unary_dynamic_params& params, const Operands& operands);
bool is_valid_operation(const velt_graph_arithmetic_binary_params& params, const Operands& operands);
bool is_valid_operation(const velt_graph_arithmetic_binary_dynamic_params& params, const Operands& operands);
bool is_valid_operation(const velt_graph_arithmetic_ternary_params& params, const Operands& operands);
bool is_valid_operation(const velt_graph_arithmetic_ternary_dynamic_params& params, const Operands& operands);
bool is_valid_operation(const velt_graph_relational_params& params, const Operands& operands);
bool is_valid_operation(const velt_graph_relational_dynamic_params& params, const Operands& operands);

// Returns the kernel id of a binary operation that is assigned to the target's matrix accelerator, VXA or SME. If the
// accelerator has no kernel for the operation, returns the id of the generic kernel. For dynamic shapes, this function
// is called when the graph runs. It then assumes that all operations of a target with a VXA are assigned to it.
uint32_t arithmetic_binary_device_kernel_id(const velt_graph_arithmetic_binary_dynamic_params& params,
                                            const nest_plan<3>& plan, TargetUnit unit);

}  // namespace velt
