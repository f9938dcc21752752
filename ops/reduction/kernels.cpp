// Entries of the graph runtime's kernel table for reductions and prefix sums. The runtime finds in this table how to
// execute an operation, and how to check its parameters in a serialized graph.
#include "graph/runtime/shape_routines.h"
#include "kernels/reduction/reduction.h"
#include "ops/absent_hardware/absent.h"
#include "ops/reduction/devices/kernelpool.h"
#include "ops/reduction/records.h"
#include "ops/reduction/reduction_exec.h"

namespace velt {

// Whether the stored parameters of a reduction match its operands. Bit k of `axes` is set if axis k is reduced. The
// output keeps reduced axes with size 1 if `keep_dims` is set.
bool is_valid_operation(const velt_graph_reduce_params& params, const Operands& operands) {
  const VELTDataType input_type = operands.type_of(operands.input()), output_type = operands.type_of(operands.output());
  const size_t rank = operands.input().rank;
  if (rank > max_rank) return false;
  const bool has_axes_beyond_rank = params.axes >> rank != 0;
  if (has_axes_beyond_rank || !supports_reduction(params.function, input_type, output_type)) return false;

  const auto reduced_count = static_cast<size_t>(std::popcount(params.axes));
  const size_t output_rank = params.keep_dims ? rank : rank - reduced_count;
  if (operands.output_count() != 1 || operands.output().rank != output_rank) return false;
  if (returns_indices(params.function) && reduced_count > 1) return false;

  // The kernels for sums and for extrema only support some functions and types. All other kernel ids are general.
  const uint32_t kernel = operands.op.kernel_id;
  const bool is_special_kernel = kernel == KERNEL_REDUCE_FP_SUM || kernel == KERNEL_REDUCE_MIN_MAX;
  return !is_special_kernel || kernel == find_reduction_kernel(params.function, input_type);
}

bool is_valid_operation(const velt_graph_prefix_sum_params& params, const Operands& operands) {
  const size_t rank = operands.input().rank;
  return operands.output_count() == 1 && rank <= max_rank && operands.output().rank == rank && params.axis < rank &&
         operands.type_of(operands.input()) == operands.type_of(operands.output());
}

namespace {

using reduction = velt_graph_reduce_params;

constexpr KernelInfo kernelpool_row(KernelName name) { return {name, nullptr, deduce_leading_dimension}; }

constexpr auto rows = concatenate_tables(
    std::to_array<KernelInfo>({
        kernel<reduction>(named<KERNEL_REDUCE>, {.min_inputs = 1}, execute_reduce_op, reduce_runtime_shape),
        kernel<reduction>(named<KERNEL_REDUCE_FP_SUM>, {.min_inputs = 1}, execute_reduce_op, reduce_runtime_shape),
        kernel<reduction>(named<KERNEL_REDUCE_MIN_MAX>, {.min_inputs = 1}, execute_reduce_op, reduce_runtime_shape),
        kernel<reduction>(named<KERNEL_REDUCE_FP_SUM_SME>, {.min_inputs = 1}, execute_for_absent_hardware,
                          reduce_runtime_shape),
        kernel<reduction>(named<KERNEL_REDUCE_MIN_MAX_SME>, {.min_inputs = 1}, execute_for_absent_hardware,
                          reduce_runtime_shape),
        kernel<velt_graph_prefix_sum_params>(named<KERNEL_MISC_PREFIX_SUM>, {.min_inputs = 1}, execute_prefix_sum_op,
                                             deduce_same_shape),
    }),
    make_kernel_table<KERNEL_REDUCE_KERNELPOOL_WAVERNN_REDUCE_BATCH32_KERNEL0_VXA1_FP32,
                      KERNEL_REDUCE_KERNELPOOL_WAVERNN_REDUCE_BATCH32_KERNEL4_VXA3_BF16>(kernelpool_row));

}  // namespace

extern const std::span<const KernelInfo> reduction_kernels = rows;

}  // namespace velt
