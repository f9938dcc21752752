// Determines the order in which operations are executed, and the processing unit of each operation.
#include "foundation/target.h"
#include "frontend/passes/passes.h"

namespace velt::graph_compiler {
namespace {

struct accelerator {
  TargetUnit unit;
  uint32_t bit;                            // bit of the unit in SupportedUnits::mask
};

accelerator choose_accelerator(const target_hardware& hardware, const std::vector<SupportedUnits>& supported_units) {
  bool has_vxa_only_operation = false, supports_sme = false;
  for (const SupportedUnits& supported : supported_units) {
    has_vxa_only_operation |= supported.unit_mask == SupportedUnits::VXA;
    supports_sme |= (supported.unit_mask & SupportedUnits::SME) != 0;
  }
  const bool use_sme =
      hardware.matrix_extension != 0 && ((supports_sme && !has_vxa_only_operation) || hardware.vxa_generation == 0);
  return use_sme ? accelerator{TargetUnit::SME, SupportedUnits::SME}
                 : accelerator{TargetUnit::VXA, SupportedUnits::VXA};
}

// Chooses the processing unit for operations that support both units. Each change of the unit costs time, so an
// operation uses the unit of its neighbors in the order of execution if this costs no more than it saves.
// `chosen_units` and `supported_units` have an entry for each operation in this order.
void reduce_unit_changes(std::vector<TargetUnit>& chosen_units, const std::vector<SupportedUnits>& supported_units,
                         uint32_t flexible_mask) {
  const size_t n = chosen_units.size();
  const auto is_flexible = [&](size_t k) { return supported_units[k].unit_mask == flexible_mask; };
  const auto prefers = [&](size_t k, TargetUnit unit) {
    return int64_t((unit == TargetUnit::Default) != supported_units[k].prefers_accelerator);
  };
  TargetUnit current = TargetUnit::Default;
  for (size_t start = 0; start <= n;) {    // the units of operations before `start` are final
    while (start < n && is_flexible(start) && prefers(start, current)) chosen_units[start++] = current;

    int64_t cost = 0;
    size_t end = start;
    for (; end < n; ++end) {
      cost += prefers(end, current);
      if (!is_flexible(end)) break;
    }
    const TargetUnit next = end < n ? chosen_units[end] : TargetUnit::Default;
    if (start > 0) current = chosen_units[start - 1];

    size_t split = start;
    if (next != current) {
      int64_t best = cost;
      for (size_t s = start + 1; s < end; ++s) {
        cost += (1 - prefers(s - 1, current)) - (1 - prefers(s - 1, next));
        if (cost < best) best = cost, split = s;
      }
    }
    for (size_t k = start; k < end; ++k) chosen_units[k] = k < split ? current : next;
    start = end + 1;
  }
}

void schedule_subgraph(Subgraph& block) {
  block.operations = block.dag.schedule_order();
  std::vector<SupportedUnits> supported_units;
  supported_units.reserve(block.operations.size());
  for (const Operation* op : PrefetchedList(block.operations)) supported_units.push_back(op->supported_target_units());

  const accelerator preferred = choose_accelerator(get_target_hardware(block.options()->target), supported_units);
  const uint32_t both_units = preferred.bit | SupportedUnits::Default;
  std::vector<TargetUnit> chosen_units;
  chosen_units.reserve(supported_units.size());
  for (const SupportedUnits& supported : supported_units)
    chosen_units.push_back((supported.unit_mask & both_units) == preferred.bit ? preferred.unit : TargetUnit::Default);
  reduce_unit_changes(chosen_units, supported_units, both_units);
  auto unit = chosen_units.begin();
  for (Operation* op : PrefetchedList(block.operations)) op->target_unit = *unit++;
}

}  // namespace

int scheduler_pass(Program& program) {
  for (const auto& function : program.functions)
    visit_blocks_post_order(*function, [](Subgraph& block) { return schedule_subgraph(block), true; });
  return 1;
}

}  // namespace velt::graph_compiler
