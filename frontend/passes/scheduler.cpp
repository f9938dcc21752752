// The order in which operations run, and the unit that each of them runs on.
#include "foundation/target.h"
#include "frontend/passes/passes.h"

namespace velt::graph_compiler {
namespace {

struct accelerator {
  TargetUnit unit;
  uint32_t bit;                            // among an operation's supported units
};

accelerator choose_accelerator(const target_hardware& hardware, const std::vector<SupportedUnits>& units) {
  bool only_vxa = false, any_sme = false;
  for (const SupportedUnits& supported : units) {
    only_vxa |= supported.mask == SupportedUnits::VXA;
    any_sme |= (supported.mask & SupportedUnits::SME) != 0;
  }
  const bool use_sme =
      hardware.matrix_extension != 0 && ((any_sme && !only_vxa) || hardware.vxa_generation == 0);
  return use_sme ? accelerator{TargetUnit::SME, SupportedUnits::SME}
                 : accelerator{TargetUnit::VXA, SupportedUnits::VXA};
}

// Operations that can run on both units follow their neighbours where that costs no more than it saves: every
// change of unit between two operations costs time. `chosen` holds the units of the others, in the order of execution.
void smooth(std::vector<TargetUnit>& chosen, const std::vector<SupportedUnits>& units, uint32_t flexible_mask) {
  const size_t n = chosen.size();
  const auto flexible = [&](size_t k) { return units[k].mask == flexible_mask; };
  const auto likes = [&](size_t k, TargetUnit unit) {
    return int64_t((unit == TargetUnit::Default) != units[k].prefers_accelerator);
  };
  TargetUnit current = TargetUnit::Default;
  for (size_t start = 0; start <= n;) {    // everything before `start` is settled
    while (start < n && flexible(start) && likes(start, current)) chosen[start++] = current;

    int64_t cost = 0;
    size_t end = start;
    for (; end < n; ++end) {
      cost += likes(end, current);
      if (!flexible(end)) break;
    }
    const TargetUnit next = end < n ? chosen[end] : TargetUnit::Default;
    if (start > 0) current = chosen[start - 1];

    size_t split = start;
    if (next != current) {
      int64_t best = cost;
      for (size_t s = start + 1; s < end; ++s) {
        cost += (1 - likes(s - 1, current)) - (1 - likes(s - 1, next));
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
  for (const Operation* op : FetchedAhead(block.operations)) units.push_back(op->supported_target_units());

  const accelerator preferred = choose_accelerator(get_target_hardware(block.options()->target), units);
  const uint32_t both = preferred.bit | SupportedUnits::Default;
  std::vector<TargetUnit> chosen;
  chosen.reserve(units.size());
  for (const SupportedUnits& supported : units)
    chosen.push_back((supported.mask & both) == preferred.bit ? preferred.unit : TargetUnit::Default);
  smooth(chosen, units, both);
  auto unit = chosen.begin();
  for (Operation* op : FetchedAhead(block.operations)) op->target_unit = *unit++;
}

}  // namespace

int scheduler_pass(Program& program) {
  for (const auto& function : program.functions)
    post_order(*function, [](Subgraph& block) { return schedule_subgraph(block), true; });
  return 1;
}

}  // namespace velt::graph_compiler
