// Weights that stay in few bits until the graph runs. Products with few rows, and those who look up some, get them part
// by part, if they are the only reader and find them in the order that they want.
#include "foundation/target.h"
#include "frontend/passes/passes.h"
#include "graph/compiler/rewrite.h"
#include "ops/control/control_op.h"
#include "ops/data_movement/indexed/indexed_op.h"
#include "ops/matmul/matmul_op.h"
#include "ops/matvec/matvec_op.h"
#include "ops/quantization/turned_weights.h"

#include <algorithm>
#include <unordered_map>

namespace velt::graph_compiler {
namespace {

template <class F> void each_operation(Program& program, F&& f) {
  for (const auto& function : program.functions)
    post_order(*function, [&](Subgraph& block) {
      block.visit_operations([&](Operation* op) { return f(*op), 0; });
      return true;
    });
}

bool restores_constants(const Operation& op) {
  const auto is_constant = [](const auto& entry) { return entry.second->is_constant(); };
  return op.restores_weights() && std::ranges::all_of(op.inputs(), is_constant);
}
bool restores_parts(const Operation& op) { return restores_constants(op) && get_target_hardware(target_of(op)).host; }

// --- The other way round ----------------------------------------------------------------------------

// A product that can also read the weights the other way round.
bool reads_columns(const Operation& reader, const Tensor& weights) {
  if (const auto* few_rows = dynamic_cast<const op::matvec*>(&reader))
    return few_rows->input("matrix") == &weights && few_rows->transpose && !few_rows->encoding;
  const auto* product = dynamic_cast<const op::matmul*>(&reader);
  return product && product->input("input1") == &weights && product->input("input0") != &weights &&
         !product->transpose_y && !product->preset_kernel_id && !product->large_n_repack;
}

// From how many weights on such a product gains by it. Where the number of rows is open, a single one saves more than
// some dozens lose. More rows that are known read restored weights faster as columns, and so does a single thread in
// 16 bits if each element of a column has its own scale.
int64_t least_to_turn(const Operation& reader, const Operation& restoring) {
  constexpr int64_t for_few_rows = 1 << 16, for_single_scales = 1 << 18, for_dozens = 1 << 22, dozens = 64;
  const Tensor& out = *reader.output("output");
  const bool has_single_scales = !op::has_long_runs(restoring, 0);
  if (has_single_scales && is_single_threaded(reader) && element_bits(restoring.output("output")->data_type) == 16)
    return size_overflow;
  if (dynamic_cast<const op::matvec*>(&reader) || out.has_dynamic_shape())
    return has_single_scales ? for_single_scales : for_few_rows;
  return out.num_elements() <= dozens * out.shape.back() ? for_dozens : size_overflow;
}

void read_rows(Operation& reader) {
  if (auto* few_rows = dynamic_cast<op::matvec*>(&reader)) few_rows->transpose = false, few_rows->equal_sums = true;
  else static_cast<op::matmul&>(reader).transpose_y = true;
}

// Runs blocks that may read the weights, but doesn't take them as the first value of a variable.
bool hands_inside(const Operation& runner, const Tensor& weights) {
  return !runner.carried_tensors().empty() && std::ranges::none_of(runner.inputs(), [&](const auto& input) {
    return input.second == &weights && input.first.starts_with("loop_var");
  });
}

// Whether all who read what the operation restores, also in blocks inside, could get it the other way round if each of
// these blocks restored it.
bool can_turn_apart(const Operation& op) {
  if (!restores_parts(op) || !op::can_turn_weights(op)) return false;
  const Tensor& weights = *op.output("output");
  const auto fits = [&](const Operation* other) {
    return other == &op || reads_columns(*other, weights) || hands_inside(*other, weights);
  };
  return !weights.has_dynamic_shape() && !op.owner->hands_on(&weights) &&
         std::ranges::all_of(op.owner->bound_by(&weights), fits);
}

bool can_turn(const Operation& op) {
  if (!can_turn_apart(op)) return false;
  const Tensor& weights = *op.output("output");
  const auto fits = [&](const Operation* reader) { return reads_columns(*reader, weights); };
  return op.owner->keeps_to_itself(&weights) && std::ranges::all_of(op.owner->users_of(&weights), fits);
}

const ConstantSource* codes_of(const Operation& op) {
  const Tensor* codes = op.find_input("input");
  return static_cast<const TensorConstant*>(codes ? codes : op.input("quantized_data"))->source.get();
}

struct same_source {
  size_t operator()(const ConstantSource* source) const { return source->hash(); }
  bool operator()(const ConstantSource* a, const ConstantSource* b) const { return a == b || a->equals(*b); }
};
struct use { bool pays = false, has_others = false; };

// Those that products alone read, and as [K, N], become [N, K] where one of these gains by it. Functions share equal
// constants, so weights that somebody needs as they are stay so for all.
void turn_weights(Program& program) {
  std::unordered_map<const ConstantSource*, use, same_source, same_source> uses;
  each_operation(program, [&](const Operation& op) {
    if (!can_turn(op)) return;
    const Tensor& weights = *op.output("output");
    uses[codes_of(op)].pays |= std::ranges::any_of(op.owner->users_of(&weights), [&](const Operation* reader) {
      return weights.num_elements() >= least_to_turn(*reader, op);
    });
  });
  if (uses.empty()) return;
  each_operation(program, [&](const Operation& op) {
    if (can_turn(op)) return;
    for (const auto& [name, tensor] : op.inputs())
      if (const auto* constant = dynamic_cast<const TensorConstant*>(static_cast<const Tensor*>(tensor)))
        if (const auto found = uses.find(constant->source.get()); found != uses.end()) found->second.has_others = true;
  });
  each_operation(program, [&](Operation& op) {
    if (!can_turn(op)) return;
    const auto [pays, has_others] = uses.at(codes_of(op));
    if (!pays || has_others) return;
    for (Operation* reader : op.owner->users_of(op.output("output"))) read_rows(*reader);
    op::turn_weights(op);
  });
}

// --- For each reader --------------------------------------------------------------------------------

// Whether a loop gains nothing by restoring these weights itself.
bool fit_into_caches(const Tensor& weights) { return weights.num_elements() < 1 << 22; }

// The operations that take rows of the weights, or some of several matrices, if they may get them without the others:
// they want a small part, or one that the run tells, of so many weights that further operations cost little beside.
std::vector<Operation*> find_lookups(const Subgraph& block, const Tensor& weights) {
  constexpr int64_t cost_of_operation = 1 << 16;       // in elements
  int64_t room = weights.num_elements() / 4;
  std::vector<Operation*> lookups;
  for (Operation* reader : block.bound_by(&weights)) {
    const auto* rows = dynamic_cast<const op::gather*>(reader);
    if (!rows || rows->input("input") != &weights || weights.rank() < 2 || rows->form != index_form::slices ||
        rows->axis != 0 || rows->batch_dims != 0 || (rows->owner != &block && fit_into_caches(weights)))
      continue;
    room -= cost_of_operation + std::clamp<int64_t>(rows->output("output")->num_elements(), 0, room);
    if (room < 0) return {};
    lookups.push_back(reader);
  }
  return lookups;
}

// The products of a few rows in blocks inside, such as those of a loop that generates text. To restore weights there
// takes about as long as to read them at full size, unless the caches would keep these, they come as columns, or few
// neighbours share a scale.
std::vector<Operation*> find_inner_products(const Subgraph& block, const Operation& restoring) {
  const Tensor& weights = *restoring.output("output");
  if (fit_into_caches(weights) || block.hands_on(&weights)) return {};
  std::vector<Operation*> readers = block.bound_by(&weights);
  const bool can_be_rows = can_turn_apart(restoring);
  std::erase_if(readers, [&](const Operation* reader) {
    const auto* product = dynamic_cast<const op::matvec*>(reader);
    return !product || product->owner == &block || product->input("matrix") != &weights ||
           (product->transpose && !can_be_rows) || !op::has_long_runs(restoring, product->transpose ? 0 : 1);
  });
  return readers;
}

// Language models look up rows in the table that is also the weights of their last layer, and read all weights in a
// loop. Any reader alone takes what it wants part by part, where kernels of hosts restore it; for several together, or
// outside of the loop, all would lie in memory.
void restore_apart(Program& program) {
  std::vector<std::pair<Operation*, std::vector<Operation*>>> found;
  each_operation(program, [&](Operation& op) {
    if (!restores_parts(op)) return;
    std::vector<Operation*> readers = find_lookups(*op.owner, *op.output("output"));
    std::ranges::copy(find_inner_products(*op.owner, op), std::back_inserter(readers));
    found.emplace_back(&op, std::move(readers));
  });
  for (const auto& [restoring, readers] : found) {
    Subgraph& block = *restoring->owner;
    Tensor* const weights = restoring->output("output");
    for (Operation* const reader : readers) {
      std::unique_ptr<Operation> again = sole_user(weights) ? nullptr : restoring->restore_again();
      if (!again) break;
      for (const auto& [name, tensor] : restoring->inputs()) again->set_input(name, tensor);
      Tensor* const own = add_clone(*reader->owner, *weights);
      again->set_output("output", own);
      reader->owner->add_operation(std::move(again));
      reader->rebind_inputs(weights, own);
      op::release(*reader->owner, weights);
    }
    if (block.bound_by(weights).size() == 1 && !block.hands_on(weights)) block.drop_operation(restoring);
  }
}

// Weights that are restored when the graph runs wait for what their only reader multiplies them with, also for the part
// that it belongs to. Otherwise those of a whole model would come first, and all lie in memory at once.
void restore_late(Operation& op) {
  if (!restores_constants(op)) return;
  const Tensor* weights = op.output("output");
  if (const Operation* reader = sole_user(weights))
    for (const auto& [name, tensor] : reader->inputs())
      if (tensor != weights && !tensor->is_constant()) op.add_order_after(tensor);
}

}  // namespace

void place_restored_weights(Program& program) {
  restore_apart(program);
  turn_weights(program);
  each_operation(program, restore_late);
}

}  // namespace velt::graph_compiler
