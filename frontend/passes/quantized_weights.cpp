// Decides where compressed weights (quantized, palettized or sparse) are decompressed. Matrix products with few rows
// and lookups decompress them tile by tile, if they are their only consumer and need no other layout.
#include "foundation/target.h"
#include "frontend/passes/passes.h"
#include "graph/compiler/rewrite.h"
#include "ops/control/control_op.h"
#include "ops/data_movement/indexed/indexed_op.h"
#include "ops/matmul/matmul_op.h"
#include "ops/matvec/matvec_op.h"
#include "ops/quantization/transposed_weights.h"

#include <algorithm>
#include <unordered_map>

namespace velt::graph_compiler {
namespace {

template <class F> void for_each_program_operation(Program& program, F&& f) {
  for (const auto& function : program.functions)
    visit_blocks_post_order(*function, [&](Subgraph& block) {
      block.visit_operations([&](Operation* op) { return f(*op), 0; });
      return true;
    });
}

bool decompresses_constants(const Operation& op) {
  const auto is_constant = [](const auto& entry) { return entry.second->is_constant(); };
  return op.decompresses_weights() && std::ranges::all_of(op.inputs(), is_constant);
}
bool can_decompress_parts(const Operation& op) {
  return decompresses_constants(op) && get_target_hardware(target_of(op)).host;
}

// --- Transposing ------------------------------------------------------------------------------------

// Whether `reader` is a matrix product that can also read the transposed weights.
bool can_read_transposed(const Operation& reader, const Tensor& weights) {
  if (const auto* matvec = dynamic_cast<const op::matvec*>(&reader))
    return matvec->input("matrix") == &weights && matvec->transpose && !matvec->encoding;
  const auto* matmul = dynamic_cast<const op::matmul*>(&reader);
  return matmul && matmul->input("input1") == &weights && matmul->input("input0") != &weights &&
         !matmul->transpose_y && !matmul->preset_kernel_id && !matmul->large_n_repack;
}

// Returns how many weights there must be so that the matrix product gets faster if they are transposed, or
// `size_overflow` if it never does:
// - A dynamic number of rows counts as a single row, which gains more than some dozens of rows lose.
// - More than 64 rows never gain, because decompressed weights are faster to read by columns.
// - Neither does a single thread with 16-bit weights if each element of a column has its own scale.
int64_t min_weights_to_transpose(const Operation& reader, const Operation& decompression) {
  constexpr int64_t min_for_few_rows = 1 << 16, min_for_single_scales = 1 << 18, min_for_dozens = 1 << 22, dozens = 64;
  const Tensor& out = *reader.output("output");
  const bool has_single_scales = !op::has_long_blocks(decompression, 0);
  if (has_single_scales && has_single_thread_option(reader) &&
      element_bits(decompression.output("output")->data_type) == 16)
    return size_overflow;
  if (dynamic_cast<const op::matvec*>(&reader) || out.has_dynamic_shape())
    return has_single_scales ? min_for_single_scales : min_for_few_rows;
  return out.num_elements() <= dozens * out.shape.back() ? min_for_dozens : size_overflow;
}

void read_transposed(Operation& reader) {
  if (auto* matvec = dynamic_cast<op::matvec*>(&reader)) matvec->transpose = false, matvec->uniform_sums = true;
  else static_cast<op::matmul&>(reader).transpose_y = true;
}

// Whether the operation executes blocks that may read the weights. False if the weights are the initial value of a loop
// variable.
bool passes_into_blocks(const Operation& op, const Tensor& weights) {
  return !op.carried_tensors().empty() && std::ranges::none_of(op.inputs(), [&](const auto& input) {
    return input.second == &weights && input.first.starts_with("loop_var");
  });
}

// Whether all consumers of the decompressed weights, including those in nested blocks, could read them transposed if
// each of these blocks had its own decompression.
bool can_transpose_copies(const Operation& op) {
  if (!can_decompress_parts(op) || !op::can_transpose_weights(op)) return false;
  const Tensor& weights = *op.output("output");
  const auto is_compatible = [&](const Operation* other) {
    return other == &op || can_read_transposed(*other, weights) || passes_into_blocks(*other, weights);
  };
  return !weights.has_dynamic_shape() && !op.owner->is_visible_outside(&weights) &&
         std::ranges::all_of(op.owner->users_and_producers_of(&weights), is_compatible);
}

bool can_transpose(const Operation& op) {
  if (!can_transpose_copies(op)) return false;
  const Tensor& weights = *op.output("output");
  const auto is_compatible = [&](const Operation* reader) { return can_read_transposed(*reader, weights); };
  return op.owner->is_private(&weights) && std::ranges::all_of(op.owner->users_of(&weights), is_compatible);
}

const ConstantSource* quantized_data_of(const Operation& op) {
  const Tensor* data = op.find_input("input");
  return static_cast<const TensorConstant*>(data ? data : op.input("quantized_data"))->source.get();
}

struct source_hash_equal {
  size_t operator()(const ConstantSource* source) const { return source->hash(); }
  bool operator()(const ConstantSource* a, const ConstantSource* b) const { return a == b || a->equals(*b); }
};
struct weight_use { bool is_worthwhile = false, has_other_users = false; };

// Transposes weights of shape [K, N] to [N, K] if only matrix products read them, and one of these becomes faster.
// Functions share equal constants, so the weights aren't transposed if any function needs the original layout.
void transpose_weights(Program& program) {
  std::unordered_map<const ConstantSource*, weight_use, source_hash_equal, source_hash_equal> uses;
  for_each_program_operation(program, [&](const Operation& op) {
    if (!can_transpose(op)) return;
    const Tensor& weights = *op.output("output");
    uses[quantized_data_of(op)].is_worthwhile |= std::ranges::any_of(
        op.owner->users_of(&weights),
        [&](const Operation* reader) { return weights.num_elements() >= min_weights_to_transpose(*reader, op); });
  });
  if (uses.empty()) return;
  for_each_program_operation(program, [&](const Operation& op) {
    if (can_transpose(op)) return;
    for (const auto& [name, tensor] : op.inputs())
      if (const auto* constant = dynamic_cast<const TensorConstant*>(static_cast<const Tensor*>(tensor)))
        if (const auto found = uses.find(constant->source.get()); found != uses.end())
          found->second.has_other_users = true;
  });
  for_each_program_operation(program, [&](Operation& op) {
    if (!can_transpose(op)) return;
    const auto [pays, has_others] = uses.at(quantized_data_of(op));
    if (!pays || has_others) return;
    for (Operation* reader : op.owner->users_of(op.output("output"))) read_transposed(*reader);
    op::transpose_weights(op);
  });
}

// --- Decompression for each consumer ----------------------------------------------------------------

// Whether decompressed weights stay in the caches, so that a loop gains nothing by decompressing them itself.
bool fits_into_caches(const Tensor& weights) { return weights.num_elements() < 1 << 22; }

// Returns the gathers that read rows, or some of several matrices, if they should decompress only the elements that
// they read. These must be a small part of the weights, or an unknown one. There must also be so many weights that the
// cost of additional operations doesn't matter.
std::vector<Operation*> find_lookups(const Subgraph& block, const Tensor& weights) {
  constexpr int64_t cost_of_operation = 1 << 16;       // in elements
  int64_t budget = weights.num_elements() / 4;
  std::vector<Operation*> lookups;
  for (Operation* reader : block.users_and_producers_of(&weights)) {
    const auto* gather = dynamic_cast<const op::gather*>(reader);
    if (!gather || gather->input("input") != &weights || weights.rank() < 2 || gather->form != index_form::slices ||
        gather->axis != 0 || gather->batch_dims != 0 || (gather->owner != &block && fits_into_caches(weights)))
      continue;
    budget -= cost_of_operation + std::clamp<int64_t>(gather->output("output")->num_elements(), 0, budget);
    if (budget < 0) return {};
    lookups.push_back(reader);
  }
  return lookups;
}

// Returns matrix products with few rows in nested blocks, such as the loop of a text generator, that should decompress
// the weights themselves. This takes about as long as reading decompressed weights from memory. It would take longer if
// those stayed in the caches, if the product needs columns, or if few adjacent elements share a scale.
std::vector<Operation*> find_nested_products(const Subgraph& block, const Operation& decompression) {
  const Tensor& weights = *decompression.output("output");
  if (fits_into_caches(weights) || block.is_visible_outside(&weights)) return {};
  std::vector<Operation*> readers = block.users_and_producers_of(&weights);
  const bool can_be_transposed = can_transpose_copies(decompression);
  std::erase_if(readers, [&](const Operation* reader) {
    const auto* product = dynamic_cast<const op::matvec*>(reader);
    return !product || product->owner == &block || product->input("matrix") != &weights ||
           (product->transpose && !can_be_transposed) ||
           !op::has_long_blocks(decompression, product->transpose ? 0 : 1);
  });
  return readers;
}

// Gives consumers their own decompression of shared weights. For example, language models look up rows in an embedding
// table that is also the weights of their last layer, and read all weights in a loop. A single consumer decompresses
// just the tile that it needs, if the target has kernels for this. For several consumers, or from outside of the loop,
// all decompressed weights would have to be stored.
void decompress_per_reader(Program& program) {
  std::vector<std::pair<Operation*, std::vector<Operation*>>> decompressions;
  for_each_program_operation(program, [&](Operation& op) {
    if (!can_decompress_parts(op)) return;
    std::vector<Operation*> readers = find_lookups(*op.owner, *op.output("output"));
    std::ranges::copy(find_nested_products(*op.owner, op), std::back_inserter(readers));
    decompressions.emplace_back(&op, std::move(readers));
  });
  for (const auto& [restoring, readers] : decompressions) {
    Subgraph& block = *restoring->owner;
    Tensor* const weights = restoring->output("output");
    for (Operation* const reader : readers) {
      std::unique_ptr<Operation> copy = find_sole_user(weights) ? nullptr : restoring->clone_decompression();
      if (!copy) break;
      for (const auto& [name, tensor] : restoring->inputs()) copy->set_input(name, tensor);
      Tensor* const own_weights = add_tensor_like(*reader->owner, *weights);
      copy->set_output("output", own_weights);
      reader->owner->add_operation(std::move(copy));
      reader->rebind_inputs(weights, own_weights);
      op::release_captured_tensor(*reader->owner, weights);
    }
    if (block.users_and_producers_of(weights).size() == 1 && !block.is_visible_outside(weights))
      block.retire_operation(restoring);
  }
}

// Delays the decompression of weights until the other operand of their only consumer is available, also if that is in a
// later partition. Otherwise the weights of the whole model would be decompressed first, and all be in memory at the
// same time.
void delay_decompression(Operation& op) {
  if (!decompresses_constants(op)) return;
  const Tensor* weights = op.output("output");
  if (const Operation* reader = find_sole_user(weights))
    for (const auto& [name, tensor] : reader->inputs())
      if (tensor != weights && !tensor->is_constant()) op.add_control_dependency(tensor);
}

}  // namespace

void schedule_weight_decompression(Program& program) {
  decompress_per_reader(program);
  transpose_weights(program);
  for_each_program_operation(program, delay_decompression);
}

}  // namespace velt::graph_compiler
