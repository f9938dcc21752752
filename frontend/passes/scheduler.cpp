// Determines the order in which operations are executed, and the processing unit of each operation.
#include "foundation/target.h"
#include "frontend/passes/ordering.h"
#include "frontend/passes/passes.h"
#include "graph/compiler/rewrite.h"
#include "graph/compiler/traversal.h"

#include <optional>

namespace velt::graph_compiler {
namespace {

struct accelerator {
  TargetUnit unit;
  uint32_t unit_bit;                       // the unit in SupportedUnits::unit_mask
};

// Returns the accelerator that the operations of a block may use. A target may have the VXA, a separate matrix
// accelerator, and the matrix extension of the processor (SME). If it has both, returns the SME if an operation
// supports it and no operation requires the VXA. `supported_units` has the units that each operation supports.
accelerator choose_accelerator(const target_hardware& hardware, const std::vector<SupportedUnits>& supported_units) {
  bool has_vxa_only_operation = false;
  bool has_sme_operation = false;
  for (const SupportedUnits& supported : supported_units) {
    if (supported.unit_mask == SupportedUnits::VXA) has_vxa_only_operation = true;
    if ((supported.unit_mask & SupportedUnits::SME) != 0) has_sme_operation = true;
  }
  const bool target_has_sme = hardware.matrix_extension != 0;
  const bool target_has_vxa = hardware.vxa_generation != 0;
  const bool prefers_sme = has_sme_operation && !has_vxa_only_operation;
  const bool uses_sme = target_has_sme && (prefers_sme || !target_has_vxa);
  if (uses_sme) return {.unit = TargetUnit::SME, .unit_bit = SupportedUnits::SME};
  return {.unit = TargetUnit::VXA, .unit_bit = SupportedUnits::VXA};
}

// The processing unit of an operation: the default unit or an accelerator.
struct unit_choice {
  TargetUnit unit;
  bool is_flexible;                        // whether the operation supports both units
  bool prefers_accelerator;

  bool prefers(TargetUnit other_unit) const { return prefers_accelerator == (other_unit != TargetUnit::Default); }
};

// Returns the index of the first operation that should be executed by `next_unit`. The operations from `begin` up to
// `end`, which isn't included, can be executed by both processing units, but may prefer one of them. The first ones use
// `unit`, and the others `next_unit`, so that as few operations as possible use a unit that they don't prefer. The last
// operation always uses `next_unit`.
size_t find_switch_index(const std::vector<unit_choice>& choices, size_t begin, size_t end, TargetUnit unit,
                         TargetUnit next_unit) {
  if (unit == next_unit) return begin;
  size_t best_index = begin;
  // The number of operations with the wrong unit, compared with a switch at `begin`.
  int64_t wrong_units = 0, min_wrong_units = 0;
  for (size_t index = begin + 1; index < end; ++index) {
    const unit_choice& previous = choices[index - 1];                // now uses `unit` instead of `next_unit`
    wrong_units += previous.prefers(next_unit) ? 1 : -1;
    if (wrong_units >= min_wrong_units) continue;
    min_wrong_units = wrong_units;
    best_index = index;
  }
  return best_index;
}

// Chooses the processing unit of flexible operations. Each change of the unit costs time, so an operation uses the unit
// of its neighbors in the order of execution if this costs no more than it saves. `choices` has an entry for each
// operation in this order.
//
// For example, A and D are operations that need the accelerator or the default unit, and a and d are flexible ones that
// prefer it. A, d, a, a, D then get the units A, D, D, D, D: one change instead of three.
void reduce_unit_changes(std::vector<unit_choice>& choices) {
  const size_t n = choices.size();
  TargetUnit unit = TargetUnit::Default;
  size_t begin = 0;                        // the units before this index are final
  while (begin < n) {
    // Flexible operations that prefer `unit` use it. After the first iteration, this is the unit from before the last
    // switch, so these operations may switch back at once. For example, d uses the default unit in D, A, d, A, although
    // the accelerator would save two changes. Compiled graphs have always been scheduled like this.
    for (; begin < n && choices[begin].is_flexible && choices[begin].prefers(unit); ++begin) choices[begin].unit = unit;
    if (begin > 0) unit = choices[begin - 1].unit;

    // The flexible operations after them switch to the unit of the next operation that isn't flexible.
    size_t end = begin;
    while (end < n && choices[end].is_flexible) ++end;
    const TargetUnit next_unit = end < n ? choices[end].unit : TargetUnit::Default;
    const size_t switch_index = find_switch_index(choices, begin, end, unit, next_unit);
    for (size_t k = begin; k < switch_index; ++k) choices[k].unit = unit;
    for (size_t k = switch_index; k < end; ++k) choices[k].unit = next_unit;
    begin = end + 1;
  }
}

// Returns the input whose memory the operation can reuse for its result, so that it only writes the elements that
// change. For example, `slice_update` otherwise copies the whole tensor. Returns null if there is no such input.
// Elementwise operations write all elements anyway.
const Tensor* find_updatable_input(const Subgraph& block, const Operation& op) {
  if (op.is_elementwise()) return nullptr;
  for (const auto& [name, binding] : op.inputs()) {
    const Tensor* const input = binding;
    const bool is_intermediate = block.owns(input) && !input->is_view() && !input->is_constant();
    if (is_intermediate && op.can_overwrite_input(name)) return input;
  }
  return nullptr;
}

// Returns the number of elements, with 1000 for each dynamic size.
double estimate_element_count(const Tensor& tensor) {
  double count = 1;
  for (const int64_t size : tensor.shape) count *= size < 0 ? 1000 : static_cast<double>(size);
  return count;
}

// Whether the results of the operations `readers` are together no larger than the tensor. Views need no memory.
bool have_small_results(const OperationSet& readers, const Tensor& tensor) {
  double element_count = 0;
  for (const Operation* reader : readers)
    for (const auto& [name, binding] : reader->outputs()) {
      const Tensor* const output = binding;
      if (!output->is_view()) element_count += estimate_element_count(*output);
    }
  return element_count <= estimate_element_count(tensor);
}

// Lets operations that change a part of a tensor run after all others that read the tensor, if possible. The memory
// plan can then let the result overwrite the tensor. This saves the memory of a copy, but the results of all readers
// are in memory at once. So an operation only waits if they are no larger than the copy. For example, if 100 variants
// of a picture are classified, each of them is made when the previous one isn't needed any more.
void schedule_updates_after_readers(Subgraph& block) {
  // `Ordering` doesn't know these constraints, so more of them could close a cycle.
  if (!block.extra_scheduling_predecessors->empty()) return;
  std::optional<Ordering> ordering;        // only created if the block has such an operation
  for_each_operation_in_block(block, [&](Operation& op) {
    const Tensor* const input = find_updatable_input(block, op);
    const bool has_other_readers = input && !find_sole_user(input);
    if (!has_other_readers) return;
    if (!ordering) ordering.emplace(block, /*visits_per_operation=*/10);
    const std::optional<OperationSet> readers = ordering->try_schedule_readers_before(input, &op);
    if (!readers || !have_small_results(*readers, *input)) return;
    for (const Operation* reader : *readers) op.add_control_dependency(reader->outputs().begin()->second);
  });
}

// Determines the order in which the operations of a block are executed, and whether each of them is executed by an
// accelerator or by the default unit, the processor. Operations that support both are flexible. Each change of the unit
// costs time, so `reduce_unit_changes` chooses their units depending on the operations before and after them.
void schedule_subgraph(Subgraph& block) {
  schedule_updates_after_readers(block);
  block.operations = block.dag.schedule_order();
  std::vector<SupportedUnits> supported_units;
  supported_units.reserve(block.operations.size());
  for (const Operation* op : PrefetchedList(block.operations)) supported_units.push_back(op->supported_target_units());

  const accelerator preferred = choose_accelerator(get_target_hardware(block.options()->target), supported_units);
  const uint32_t both_units = preferred.unit_bit | SupportedUnits::Default;
  std::vector<unit_choice> choices;
  choices.reserve(supported_units.size());
  for (const SupportedUnits& supported : supported_units) {
    const bool requires_accelerator = (supported.unit_mask & both_units) == preferred.unit_bit;
    choices.push_back({
        .unit = requires_accelerator ? preferred.unit : TargetUnit::Default,
        .is_flexible = supported.unit_mask == both_units,
        .prefers_accelerator = supported.prefers_accelerator});
  }
  reduce_unit_changes(choices);
  auto choice = choices.begin();
  for (Operation* op : PrefetchedList(block.operations)) {
    op->target_unit = choice->unit;
    ++choice;
  }
}

}  // namespace

int scheduler_pass(Program& program) {
  for (const auto& function : program.functions)
    for (Subgraph* block : nested_blocks_first(*function)) schedule_subgraph(*block);
  return 1;
}

}  // namespace velt::graph_compiler
