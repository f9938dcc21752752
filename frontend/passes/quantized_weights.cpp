// Decides where compressed weights (quantized, palettized or sparse) are decompressed. A matrix product with few rows,
// or a lookup of rows, can decompress its weights tile by tile. For this, it must be the only consumer of the
// decompressed weights, and support their layout.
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

template <class F> void for_each_program_operation(Program& program, F&& process_operation) {
  for (const auto& function : program.functions)
    visit_subgraphs_post_order(*function, [&](Subgraph& block) {
      block.visit_operations([&](Operation* op) { return process_operation(*op), 0; });
      return true;
    });
}

bool decompresses_constants(const Operation& op) {
  const auto is_constant = [](const auto& entry) { return entry.second->is_constant(); };
  return op.decompresses_weights() && std::ranges::all_of(op.inputs(), is_constant);
}
bool can_decompress_by_tiles(const Operation& op) {
  return decompresses_constants(op) && get_target_hardware(target_of(op)).is_host;
}

// --- Transposing ------------------------------------------------------------------------------------

// Whether `reader` is a matrix product that reads `weights`, and could read them transposed.
bool can_read_transposed(const Operation& reader, const Tensor& weights) {
  if (const auto* matvec = dynamic_cast<const op::matvec*>(&reader))
    return matvec->input("matrix") == &weights && matvec->transpose && !matvec->sparse_encoding_id;
  const auto* matmul = dynamic_cast<const op::matmul*>(&reader);
  return matmul && matmul->input("input1") == &weights && matmul->input("input0") != &weights &&
         !matmul->transpose_y && !matmul->preset_kernel_id && !matmul->large_n_repack;
}

// Returns the minimum number of weights from which the matrix product `reader` is faster with transposed weights, or
// `size_overflow` if it never is:
// - A dynamic number of rows counts as a single row. For one row, transposed weights save more time than they cost for
//   dozens of rows.
// - Products with more than 64 rows are never faster, because they read decompressed weights faster by columns.
// - Products on a single thread with 16-bit weights are never faster if each element of a column has its own scale.
int64_t min_weights_to_transpose(const Operation& reader, const Operation& decompression) {
  constexpr int64_t min_for_few_rows = 1 << 16, min_for_element_scales = 1 << 18, min_for_many_rows = 1 << 22,
                    max_rows = 64;
  const Tensor& out = *reader.output("output");
  const bool has_element_scales = !op::has_long_blocks(decompression, 0);
  if (has_element_scales && has_single_thread_option(reader) &&
      element_bits(decompression.output("output")->data_type) == 16)
    return size_overflow;
  if (dynamic_cast<const op::matvec*>(&reader) || out.has_dynamic_shape())
    return has_element_scales ? min_for_element_scales : min_for_few_rows;
  return out.num_elements() <= max_rows * out.shape.back() ? min_for_many_rows : size_overflow;
}

void set_weights_transposed(Operation& reader) {
  if (auto* matvec = dynamic_cast<op::matvec*>(&reader)) matvec->transpose = false, matvec->uniform_sums = true;
  else static_cast<op::matmul&>(reader).transpose_y = true;
}

// Whether the operation passes the weights to nested blocks, other than as the initial value of a loop variable.
bool passes_weights_to_blocks(const Operation& op, const Tensor& weights) {
  return !op.carried_tensors().empty() && std::ranges::none_of(op.inputs(), [&](const auto& input) {
    return input.second == &weights && input.first.starts_with("loop_var");
  });
}

// Whether all consumers of the decompressed weights, including those in nested blocks, could read transposed weights if
// each block decompressed the weights itself.
bool can_transpose_in_all_blocks(const Operation& op) {
  if (!can_decompress_by_tiles(op) || !op::can_transpose_weights(op)) return false;
  const Tensor& weights = *op.output("output");
  const auto is_compatible = [&](const Operation* other) {
    return other == &op || can_read_transposed(*other, weights) || passes_weights_to_blocks(*other, weights);
  };
  return !weights.has_dynamic_shape() && !op.owner->is_visible_outside(&weights) &&
         std::ranges::all_of(op.owner->find_users_and_producers(&weights), is_compatible);
}

bool can_transpose_shared_weights(const Operation& op) {
  if (!can_transpose_in_all_blocks(op)) return false;
  const Tensor& weights = *op.output("output");
  const auto is_compatible = [&](const Operation* reader) { return can_read_transposed(*reader, weights); };
  return op.owner->is_private(&weights) && std::ranges::all_of(op.owner->users_of(&weights), is_compatible);
}

const ConstantSource* quantized_data_of(const Operation& op) {
  const Tensor* data = op.find_input("input");
  return static_cast<const TensorConstant*>(data ? data : op.input("quantized_data"))->source.get();
}

struct source_content_traits {
  size_t operator()(const ConstantSource* source) const { return source->hash(); }
  bool operator()(const ConstantSource* a, const ConstantSource* b) const { return a == b || a->equals(*b); }
};
struct weight_use { bool is_faster_transposed = false, needs_original_layout = false; };

// Transposes compressed weights of shape [K, N] to [N, K] if they are only read by matrix products, and at least one of
// these becomes faster. Equal constants are stored once for all functions, so they aren't transposed if any function
// needs the original layout.
void transpose_weights(Program& program) {
  std::unordered_map<const ConstantSource*, weight_use, source_content_traits, source_content_traits>
      uses_by_quantized_data;
  for_each_program_operation(program, [&](const Operation& op) {
    if (!can_transpose_shared_weights(op)) return;
    const Tensor& weights = *op.output("output");
    uses_by_quantized_data[quantized_data_of(op)].is_faster_transposed |= std::ranges::any_of(
        op.owner->users_of(&weights),
        [&](const Operation* reader) { return weights.num_elements() >= min_weights_to_transpose(*reader, op); });
  });
  if (uses_by_quantized_data.empty()) return;
  for_each_program_operation(program, [&](const Operation& op) {
    if (can_transpose_shared_weights(op)) return;
    for (const auto& [name, tensor] : op.inputs())
      if (const auto* constant = dynamic_cast<const TensorConstant*>(static_cast<const Tensor*>(tensor)))
        if (const auto found = uses_by_quantized_data.find(constant->source.get());
            found != uses_by_quantized_data.end())
          found->second.needs_original_layout = true;
  });
  for_each_program_operation(program, [&](Operation& op) {
    if (!can_transpose_shared_weights(op)) return;
    const auto [is_faster_transposed, needs_original_layout] = uses_by_quantized_data.at(quantized_data_of(op));
    if (!is_faster_transposed || needs_original_layout) return;
    for (Operation* reader : op.owner->users_of(op.output("output"))) set_weights_transposed(*reader);
    op::transpose_weights(op);
  });
}

// --- Decompression for each consumer ----------------------------------------------------------------

// Whether decompressed weights stay in the caches. A loop is then faster if the weights are decompressed once, before
// the loop.
bool fits_into_caches(const Tensor& weights) { return weights.num_elements() < 1 << 22; }

// Returns the gathers that should decompress only the rows that they read. They must read a small part of the weights,
// or a part of unknown size. The weights must be so large that the cost of an additional operation doesn't matter.
std::vector<Operation*> find_row_lookups(const Subgraph& block, const Tensor& weights) {
  constexpr int64_t operation_overhead = 1 << 16;      // overhead of an operation, in decompressed elements
  int64_t element_budget = weights.num_elements() / 4;
  std::vector<Operation*> lookups;
  for (Operation* reader : block.find_users_and_producers(&weights)) {
    const auto* gather = dynamic_cast<const op::gather*>(reader);
    if (!gather || gather->input("input") != &weights || weights.rank() < 2 || gather->form != index_form::slices ||
        gather->axis != 0 || gather->batch_dims != 0 || (gather->owner != &block && fits_into_caches(weights)))
      continue;
    element_budget -=
        operation_overhead + std::clamp<int64_t>(gather->output("output")->num_elements(), 0, element_budget);
    if (element_budget < 0) return {};
    lookups.push_back(reader);
  }
  return lookups;
}

// Returns matrix products with few rows in nested blocks, such as the loop of a text generator, that should decompress
// the weights themselves. Decompression takes about as long as reading decompressed weights from memory. It would be
// slower if the decompressed weights stayed in the caches, if the product read the weights by columns, or if only a few
// adjacent elements shared a scale.
std::vector<Operation*> find_matvecs_in_nested_blocks(const Subgraph& block, const Operation& decompression) {
  const Tensor& weights = *decompression.output("output");
  if (fits_into_caches(weights) || block.is_visible_outside(&weights)) return {};
  std::vector<Operation*> readers = block.find_users_and_producers(&weights);
  const bool can_be_transposed = can_transpose_in_all_blocks(decompression);
  std::erase_if(readers, [&](const Operation* reader) {
    const auto* matvec = dynamic_cast<const op::matvec*>(reader);
    return !matvec || matvec->owner == &block || matvec->input("matrix") != &weights ||
           (matvec->transpose && !can_be_transposed) ||
           !op::has_long_blocks(decompression, matvec->transpose ? 0 : 1);
  });
  return readers;
}

// Gives each consumer of shared weights its own decompression, which then only decompresses the tiles that the consumer
// needs. Otherwise all decompressed weights would have to be stored. For example, language models look up rows in an
// embedding table, and also use this table as the weights of their last layer, in a loop.
void decompress_per_reader(Program& program) {
  std::vector<std::pair<Operation*, std::vector<Operation*>>> decompressions;
  for_each_program_operation(program, [&](Operation& op) {
    if (!can_decompress_by_tiles(op)) return;
    std::vector<Operation*> readers = find_row_lookups(*op.owner, *op.output("output"));
    std::ranges::copy(find_matvecs_in_nested_blocks(*op.owner, op), std::back_inserter(readers));
    decompressions.emplace_back(&op, std::move(readers));
  });
  for (const auto& [decompression, readers] : decompressions) {
    Subgraph& block = *decompression->owner;
    Tensor* const weights = decompression->output("output");
    for (Operation* const reader : readers) {
      std::unique_ptr<Operation> new_decompression =
          find_sole_user(weights) ? nullptr : decompression->clone_decompression();
      if (!new_decompression) break;
      for (const auto& [name, tensor] : decompression->inputs()) new_decompression->set_input(name, tensor);
      Tensor* const reader_weights = add_tensor_like(*reader->owner, *weights);
      new_decompression->set_output("output", reader_weights);
      reader->owner->add_operation(std::move(new_decompression));
      reader->rebind_inputs(weights, reader_weights);
      op::release_captured_tensor(*reader->owner, weights);
    }
    if (block.find_users_and_producers(weights).size() == 1 && !block.is_visible_outside(weights))
      block.discard_operation(decompression);
  }
}

// Delays the decompression of weights until the other operands of their only consumer are available, even in a later
// partition. Otherwise the weights of the whole model would be decompressed first, and all be in memory at the same
// time.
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
