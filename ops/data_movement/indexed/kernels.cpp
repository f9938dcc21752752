// Kernel rows of gathers, scatters and lists, and functions that verify their records.
#include "ops/data_movement/indexed/indexed_exec.h"
#include "ops/data_movement/indexed/records.h"

namespace velt {
namespace {

// Whether the operation has `data_inputs` inputs besides the indices, and has the indices, too: as a further input, or
// after its record.
template <class Record>
bool has_required_operands(const Record& params, const Operands& operands, size_t data_inputs) {
  if (!params.has_inline_indices()) return operands.input_count() > data_inputs;
  const uint64_t count = params.inline_index_count();
  return operands.input_count() >= data_inputs && (params.scalar_indices != 1 || count > 0) &&
         operands.op.param_size >= sizeof params + count * sizeof(int32_t);
}

}  // namespace

// Axes and shapes aren't verified here, because executors check them.
bool is_valid_operation(const velt_graph_gather_params& params, const Operands& operands) {
  return params.kind >= 1 && params.kind <= 9 && has_required_operands(params, operands, 1);
}

bool is_valid_operation(const velt_graph_scatter_params& params, const Operands& operands) {
  const uint32_t form = params.kind_and_mode >> 24;
  return (form == 1 || form == 2 || form == 4) && params.rule_code() <= 2 && has_required_operands(params, operands, 2);
}

namespace {

constexpr KernelRow rows[] = {
    copies_inputs(1,
                  kernel<velt_graph_gather_params>(named<KERNEL_GATHER>, 1, 1, execute_gather_op, deduce_gather_shape)),
    [] {
      KernelRow row =
          kernel<velt_graph_scatter_params>(named<KERNEL_SCATTER>, 1, 2, execute_scatter_op, deduce_scatter_shape);
      row.sets_output_sizes = true;
      return row;
    }(),
    kernel_without_params(named<KERNEL_MISC_LIST_LENGTH>, 1, 1, execute_list_length_op),
};

}  // namespace

extern const std::span<const KernelRow> indexed_kernels = rows;

}  // namespace velt
