// Determines the order of execution, and the processing unit of each operation.
#include "foundation/target.h"
#include "frontend/passes/passes.h"

namespace velt::graph_compiler {
namespace {

struct accelerator {
  TargetUnit unit;
  uint32_t bit;                            // in SupportedUnits::mask
};

accelerator choose_accelerator(const target_hardware& hardware, const std::vector<SupportedUnits>& units) {
  bool only_vxa = false, any_sme = false;
  for (const SupportedUnits& supported : units) {
    only_vxa |= supported.unit_mask == SupportedUnits::VXA;
    any_sme |= (supported.unit_mask & SupportedUnits::SME) != 0;
  }
  const bool use_sme =
      hardware.matrix_extension != 0 && ((any_sme && !only_vxa) || hardware.vxa_generation == 0);
  return use_sme ? accelerator{TargetUnit::SME, SupportedUnits::SME}
                 : accelerator{TargetUnit::VXA, SupportedUnits::VXA};
}

// Chooses the unit of operations that support both, so that the unit changes less often: each change costs time. An
// operation uses the unit of adjacent operations if this costs no more than it saves. `chosen` has the units of all
// operations in the order of execution.
void reduce_unit_changes(std::vector<TargetUnit>& chosen, const std::vector<SupportedUnits>& units,
                         uint32_t flexible_mask) {
  const size_t n = chosen.size();
  const auto is_flexible = [&](size_t k) { return units[k].unit_mask == flexible_mask; };
  const auto prefers = [&](size_t k, TargetUnit unit) {
    return int64_t((unit == TargetUnit::Default) != units[k].prefers_accelerator);
  };
  TargetUnit current = TargetUnit::Default;
  for (size_t start = 0; start <= n;) {    // operations before `start` have their final unit
    while (start < n && is_flexible(start) && prefers(start, current)) chosen[start++] = current;

    int64_t cost = 0;
    size_t end = start;
    for (; end < n; ++end) {
      cost += prefers(end, current);
      if (!is_flexible(end)) break;
    }
    const TargetUnit next = end < n ? chosen[end] : TargetUnit::Default;
    if (start > 0) current = chosen[start - 1];

    size_t split = start;
    if (next != current) {
      int64_t best = cost;
      for (size_t s = start + 1; s < end; ++s) {
        cost += (1 - prefers(s - 1, current)) - (1 - prefers(s - 1, next));
        if (cost < best) best = cost, split = s;
      }
    }
    for (size_t k = start; k < end; ++k) chosen[k] = k < split ? current : next;
    start = end + 1;
  }
}

void schedule_subgraph(Subgraph& block) {
  block.operations = block.dag.schedule_order();
  std::vector<SupportedUnits> units;
  units.reserve(block.operations.size());
  for (const Operation* op : PrefetchedList(block.operations)) units.push_back(op->supported_target_units());

  const accelerator preferred = choose_accelerator(get_target_hardware(block.options()->target), units);
  const uint32_t both_units = preferred.bit | SupportedUnits::Default;
  std::vector<TargetUnit> chosen;
  chosen.reserve(units.size());
  for (const SupportedUnits& supported : units)
    chosen.push_back((supported.unit_mask & both_units) == preferred.bit ? preferred.unit : TargetUnit::Default);
  reduce_unit_changes(chosen, units, both_units);
  auto unit = chosen.begin();
  for (Operation* op : PrefetchedList(block.operations)) op->target_unit = *unit++;
}

}  // namespace

int scheduler_pass(Program& program) {
  for (const auto& function : program.functions)
    visit_blocks_post_order(*function, [](Subgraph& block) { return schedule_subgraph(block), true; });
  return 1;
}

}  // namespace velt::graph_compiler
