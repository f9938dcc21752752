// Entries of the graph runtime's kernel table for gathers, scatters and operations on lists. The runtime finds in this
// table how to execute an operation, and how to check its parameters in a serialized graph.
#include "ops/data_movement/indexed/indexed_exec.h"
#include "ops/data_movement/indexed/records.h"

namespace velt {
namespace {

// Whether a gather or scatter has all its operands: `data_input_count` tensors, and the indices. The indices are a
// further input, or constants that are stored after the operation's parameters.
template <class Params>
bool has_required_operands(const Params& params, const Operands& operands, size_t data_input_count) {
  if (!params.has_inline_indices()) return operands.input_count() > data_input_count;
  const uint64_t count = params.inline_index_count();
  return operands.input_count() >= data_input_count && (params.scalar_indices != 1 || count > 0) &&
         operands.op.param_size >= sizeof params + count * sizeof(int32_t);
}

}  // namespace

// Axes and shapes needn't be verified here, because they are checked when the operation is executed.
bool is_valid_operation(const velt_graph_gather_params& params, const Operands& operands) {
  return params.kind >= 1 && params.kind <= 9 && has_required_operands(params, operands, 1);
}

bool is_valid_operation(const velt_graph_scatter_params& params, const Operands& operands) {
  const uint32_t form = params.kind_and_mode >> 24;
  return (form == 1 || form == 2 || form == 4) && params.index_policy_code() <= 2 &&
         has_required_operands(params, operands, 2);
}

namespace {

constexpr KernelInfo kernel_table[] = {
    copies_inputs(1,
                  kernel<velt_graph_gather_params>(named<KERNEL_GATHER>, 1, 1, execute_gather_op, deduce_gather_shape)),
    [] {
      KernelInfo kernel_info =
          kernel<velt_graph_scatter_params>(named<KERNEL_SCATTER>, 1, 2, execute_scatter_op, deduce_scatter_shape);
      kernel_info.sets_output_sizes = true;
      return kernel_info;
    }(),
    kernel_without_params(named<KERNEL_MISC_LIST_LENGTH>, 1, 1, execute_list_length_op),
};

}  // namespace

extern const std::span<const KernelInfo> indexed_kernels = kernel_table;

}  // namespace velt
