// Determines the order in which operations are executed, and the processing unit of each operation.
#include "foundation/target.h"
#include "frontend/passes/passes.h"

namespace velt::graph_compiler {
namespace {

struct accelerator {
  TargetUnit unit;
  uint32_t unit_bit;                       // the unit in SupportedUnits::unit_mask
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
                         uint32_t both_units_mask) {
  const size_t n = chosen_units.size();
  const auto supports_both_units = [&](size_t k) { return supported_units[k].unit_mask == both_units_mask; };
  const auto prefers_unit = [&](size_t k, TargetUnit unit) {
    return int64_t((unit == TargetUnit::Default) != supported_units[k].prefers_accelerator);
  };
  TargetUnit current_unit = TargetUnit::Default;
  for (size_t flexible_begin = 0; flexible_begin <= n;) {  // the processing units before `flexible_begin` are final
    while (flexible_begin < n && supports_both_units(flexible_begin) && prefers_unit(flexible_begin, current_unit))
      chosen_units[flexible_begin++] = current_unit;

    int64_t cost = 0;
    size_t flexible_end = flexible_begin;
    for (; flexible_end < n; ++flexible_end) {
      cost += prefers_unit(flexible_end, current_unit);
      if (!supports_both_units(flexible_end)) break;
    }
    const TargetUnit next_unit = flexible_end < n ? chosen_units[flexible_end] : TargetUnit::Default;
    if (flexible_begin > 0) current_unit = chosen_units[flexible_begin - 1];

    size_t switch_index = flexible_begin;
    if (next_unit != current_unit) {
      int64_t min_cost = cost;
      for (size_t candidate = flexible_begin + 1; candidate < flexible_end; ++candidate) {
        cost += (1 - prefers_unit(candidate - 1, current_unit)) - (1 - prefers_unit(candidate - 1, next_unit));
        if (cost < min_cost) min_cost = cost, switch_index = candidate;
      }
    }
    for (size_t k = flexible_begin; k < flexible_end; ++k)
      chosen_units[k] = k < switch_index ? current_unit : next_unit;
    flexible_begin = flexible_end + 1;
  }
}

void schedule_subgraph(Subgraph& block) {
  block.operations = block.dag.schedule_order();
  std::vector<SupportedUnits> supported_units;
  supported_units.reserve(block.operations.size());
  for (const Operation* op : PrefetchedList(block.operations)) supported_units.push_back(op->supported_target_units());

  const accelerator preferred = choose_accelerator(get_target_hardware(block.options()->target), supported_units);
  const uint32_t both_units_mask = preferred.unit_bit | SupportedUnits::Default;
  std::vector<TargetUnit> chosen_units;
  chosen_units.reserve(supported_units.size());
  for (const SupportedUnits& supported : supported_units)
    chosen_units.push_back((supported.unit_mask & both_units_mask) == preferred.unit_bit ? preferred.unit
                                                                                         : TargetUnit::Default);
  reduce_unit_changes(chosen_units, supported_units, both_units_mask);
  auto unit = chosen_units.begin();
  for (Operation* op : PrefetchedList(block.operations)) op->target_unit = *unit++;
}

}  // namespace

int scheduler_pass(Program& program) {
  for (const auto& function : program.functions)
    visit_subgraphs_post_order(*function, [](Subgraph& block) { return schedule_subgraph(block), true; });
  return 1;
}

}  // namespace velt::graph_compiler
