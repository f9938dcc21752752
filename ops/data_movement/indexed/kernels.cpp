// Entries of the graph runtime's kernel table for gathers, scatters and operations on lists. The runtime finds in this
// table how to execute an operation, and how to check its parameters in a serialized graph.
#include "ops/data_movement/indexed/indexed_exec.h"
#include "ops/data_movement/indexed/records.h"

#include <bit>

namespace velt {
namespace {

// Whether a gather or scatter has all its operands: `data_input_count` tensors, and the indices. The indices are a
// further input, or constants that are stored after the operation's parameters.
template <class Params>
bool has_required_operands(const Params& params, const Operands& operands, size_t data_input_count) {
  if (!params.has_inline_indices()) return operands.input_count() > data_input_count;
  if (operands.input_count() < data_input_count) return false;
  const uint64_t index_count = params.inline_index_count();
  if (params.scalar_indices == 1 && index_count == 0) return false;
  return operands.op.param_size >= sizeof params + index_count * sizeof(int32_t);
}

}  // namespace

// Axes and shapes needn't be verified here, because they are checked when the operation is executed.
bool is_valid_operation(const velt_graph_gather_params& params, const Operands& operands) {
  constexpr uint32_t min_kind = encode_gather_kind(index_form::slices, index_check::unspecified);
  constexpr uint32_t max_kind = encode_gather_kind(index_form::tuples, index_check::off);
  constexpr size_t data_input_count = 1;
  return params.kind >= min_kind && params.kind <= max_kind &&
         has_required_operands(params, operands, data_input_count);
}

bool is_valid_operation(const velt_graph_scatter_params& params, const Operands& operands) {
  const bool has_single_form = std::has_single_bit(params.form_bits()) && params.form() <= index_form::tuples;
  constexpr auto max_policy_code = static_cast<uint32_t>(index_check::off);
  constexpr size_t data_input_count = 2;
  return has_single_form && params.index_policy_code() <= max_policy_code &&
         has_required_operands(params, operands, data_input_count);
}

namespace {

constexpr KernelInfo make_scatter_entry() {
  KernelInfo entry = kernel<velt_graph_scatter_params>(named<KERNEL_SCATTER>, {.min_inputs = 2}, execute_scatter_op,
                                                       deduce_scatter_shape);
  entry.sets_output_sizes = true;
  return entry;
}

constexpr KernelInfo kernel_table[] = {
    copies_first_input(kernel<velt_graph_gather_params>(named<KERNEL_GATHER>, {.min_inputs = 1}, execute_gather_op,
                                                        deduce_gather_shape)),
    make_scatter_entry(),
    kernel_without_params(named<KERNEL_MISC_LIST_LENGTH>, {.min_inputs = 1}, execute_list_length_op),
};

}  // namespace

extern const std::span<const KernelInfo> indexed_kernels = kernel_table;

}  // namespace velt
