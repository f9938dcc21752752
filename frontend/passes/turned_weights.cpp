/*
 * Switches products to weights stored the other way round, where this pays and nobody needs the
 * old order. `can_turn_apart` checks the restoring operation and whatever is bound to its output;
 * `can_turn` also demands that products be its only users. `turn_weights` then walks the program
 * three times with one map, keyed by the content of constants: it notes which ones gain, then
 * which have other readers, and only then changes operations.
 */
#include "frontend/passes/turned_weights.h"

#include "foundation/target.h"
#include "ops/matmul/matmul_op.h"
#include "ops/matvec/matvec_op.h"
#include "ops/quantization/turned_weights.h"

#include <algorithm>
#include <unordered_map>

namespace velt::graph_compiler {
namespace {

// A product that can also read the weights the other way round.
bool reads_columns(const Operation& reader, const Tensor& weights) {
  // Both kinds of product must still have the flags that `read_rows` flips, so one that was
  // switched already doesn't pass again.
  if (const auto* few_rows = dynamic_cast<const op::matvec*>(&reader))
    return few_rows->input("matrix") == &weights && few_rows->transpose && !few_rows->encoding;
  const auto* product = dynamic_cast<const op::matmul*>(&reader);
  // Weights that are multiplied by themselves don't qualify, since turning them would change
  // `input0` too.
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
  // Must precede the check for few rows, because it also rules out matvec and open shapes.
  if (has_single_scales && is_single_threaded(reader) && element_bits(restoring.output("output")->data_type) == 16)
    return size_overflow;
  if (dynamic_cast<const op::matvec*>(&reader) || out.has_dynamic_shape())
    return has_single_scales ? for_single_scales : for_few_rows;
  // Compares the number of rows without a division: an output of [2, 32, 1000] has 64000 elements,
  // exactly 64 * 1000, so its 64 rows still count as dozens.
  return out.num_elements() <= dozens * out.shape.back() ? for_dozens : size_overflow;
}

void read_rows(Operation& reader) {
  // The cast below relies on `reads_columns`, which accepts nothing but these two types.
  if (auto* few_rows = dynamic_cast<op::matvec*>(&reader)) few_rows->transpose = false, few_rows->equal_sums = true;
  else static_cast<op::matmul&>(reader).transpose_y = true;
}

// Runs blocks that may read the weights, but doesn't take them as the first value of a variable.
bool hands_inside(const Operation& runner, const Tensor& weights) {
  return !runner.carried_tensors().empty() && std::ranges::none_of(runner.inputs(), [&](const auto& input) {
    return input.second == &weights && input.first.starts_with("loop_var");
  });
}

bool can_turn(const Operation& op) {
  if (!can_turn_apart(op)) return false;
  const Tensor& weights = *op.output("output");
  const auto fits = [&](const Operation* reader) { return reads_columns(*reader, weights); };
  return op.owner->keeps_to_itself(&weights) && std::ranges::all_of(op.owner->users_of(&weights), fits);
}

// Call this only after `can_turn`, which ensures that the inputs are constants, as the cast needs.
const ConstantSource* codes_of(const Operation& op) {
  const Tensor* codes = op.find_input("input");
  return static_cast<const TensorConstant*>(codes ? codes : op.input("quantized_data"))->source.get();
}

struct same_source {
  size_t operator()(const ConstantSource* source) const { return source->hash(); }
  bool operator()(const ConstantSource* a, const ConstantSource* b) const { return a == b || a->equals(*b); }
};
struct use { bool pays = false, has_others = false; };

template <class F> void each_operation(Program& program, F&& f) {
  for (const auto& function : program.functions)
    post_order(*function, [&](Subgraph& block) {
      // The comma drops the result of `f`, and 0 lets the visit go on. Dead operations are
      // skipped, so they don't count as other readers.
      block.visit_operations([&](Operation* op) { return f(*op), 0; });
      return true;
    });
}

}  // namespace

bool can_turn_apart(const Operation& op) {
  const auto is_constant = [](const auto& entry) { return entry.second->is_constant(); };
  if (!op.restores_weights() || !op::can_turn_weights(op) || !std::ranges::all_of(op.inputs(), is_constant) ||
      !get_target_hardware(target_of(op)).host)
    return false;
  const Tensor& weights = *op.output("output");
  const auto fits = [&](const Operation* other) {
    return other == &op || reads_columns(*other, weights) || hands_inside(*other, weights);
  };
  return !weights.has_dynamic_shape() && !op.owner->hands_on(&weights) &&
         std::ranges::all_of(op.owner->bound_by(&weights), fits);
}

void turn_weights(Program& program) {
  std::unordered_map<const ConstantSource*, use, same_source, same_source> uses;
  each_operation(program, [&](const Operation& op) {
    if (!can_turn(op)) return;
    const Tensor& weights = *op.output("output");
    // One reader that gains is enough. The entry is created even if none does, so that `uses.at`
    // finds it later.
    uses[codes_of(op)].pays |= std::ranges::any_of(op.owner->users_of(&weights), [&](const Operation* reader) {
      return weights.num_elements() >= least_to_turn(*reader, op);
    });
  });
  if (uses.empty()) return;
  // Needs a walk of its own: an operation that needs the old order may come after, or in another
  // function than, one that could be turned.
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
    // The readers and the weights must change together, or the products would read rows as
    // columns.
    for (Operation* reader : op.owner->users_of(op.output("output"))) read_rows(*reader);
    op::turn_weights(op);
  });
}

}  // namespace velt::graph_compiler
