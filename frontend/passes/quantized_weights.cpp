// Decides where compressed weights (quantized, palettized or sparse) are decompressed. A matrix product with few rows,
// or a lookup of rows, can decompress its weights tile by tile. For this, it must be the only consumer of the
// decompressed weights, and support their layout.
#include "foundation/target.h"
#include "frontend/passes/constant_uses.h"
#include "frontend/passes/passes.h"
#include "graph/compiler/rewrite.h"
#include "ops/control/control_op.h"
#include "ops/data_movement/alias_ops.h"
#include "ops/data_movement/indexed/indexed_op.h"
#include "ops/matmul/matmul_op.h"
#include "ops/matvec/matvec_op.h"
#include "ops/quantization/transposed_weights.h"

#include <algorithm>
#include <unordered_map>

namespace velt::graph_compiler {
namespace {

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
  if (const auto* matvec = dynamic_cast<const op::matvec*>(&reader)) {
    const bool has_sparse_weights = matvec->sparse_encoding_id != 0;
    return matvec->input("matrix") == &weights && matvec->transpose && !has_sparse_weights;
  }
  const auto* matmul = dynamic_cast<const op::matmul*>(&reader);
  if (!matmul) return false;
  const bool reads_only_as_weights = matmul->input("input1") == &weights && matmul->input("input0") != &weights;
  const bool has_packed_weights = matmul->preset_kernel_id != 0 || matmul->large_n_repack;
  return reads_only_as_weights && !has_packed_weights && !matmul->transpose_y;
}

// Returns the minimum number of weights from which the matrix product `reader` is faster with transposed weights, or
// `size_overflow` if it never is. `decompression` is the operation that decompresses the weights. The minimum depends
// on the number of rows that are multiplied by the weights:
// - For a single row, the minimum is lower than for several rows.
// - A dynamic number of rows counts as a single row. If there are dozens of rows at run time, this costs less time than
//   it saves for a single row.
// - Products with more than 64 rows are never faster, because they read decompressed weights faster by columns.
// - Products on a single thread with 16-bit weights are never faster if each element of a column has its own scale.
int64_t min_weights_to_transpose(const Operation& reader, const Operation& decompression) {
  constexpr int64_t min_for_few_rows = 1 << 16;
  constexpr int64_t min_for_few_rows_and_element_scales = 1 << 18;
  constexpr int64_t min_for_many_rows = 1 << 22;
  constexpr int64_t max_rows = 64;

  constexpr size_t column_axis = 0;                        // the weights are [K, N], and columns have K elements
  const bool has_element_scales = !op::has_long_blocks(decompression, column_axis);
  const bool has_16_bit_weights = element_bits(decompression.output("output")->data_type) == 16;
  if (has_element_scales && has_16_bit_weights && has_single_thread_option(reader)) return size_overflow;

  const Tensor& result = *reader.output("output");
  const bool has_few_rows = dynamic_cast<const op::matvec*>(&reader) || result.has_dynamic_shape();
  if (has_few_rows) return has_element_scales ? min_for_few_rows_and_element_scales : min_for_few_rows;
  const bool has_too_many_rows = result.num_elements() > max_rows * result.shape.back();
  return has_too_many_rows ? size_overflow : min_for_many_rows;
}

void set_weights_transposed(Operation& reader) {
  if (auto* matvec = dynamic_cast<op::matvec*>(&reader)) {
    matvec->transpose = false;
    matvec->uniform_sums = true;
  } else {
    static_cast<op::matmul&>(reader).transpose_y = true;
  }
}

// Whether the operation passes the weights to nested blocks, other than as the initial value of a loop variable.
bool passes_weights_to_blocks(const Operation& op, const Tensor& weights) {
  const bool has_nested_blocks = !op.nested_subgraphs().empty();
  const auto is_initial_value = [&](const auto& input) {
    return input.second == &weights && input.first.starts_with("loop_var");
  };
  return has_nested_blocks && std::ranges::none_of(op.inputs(), is_initial_value);
}

// Whether all consumers of the decompressed weights, including those in nested blocks, could read transposed weights if
// each block decompressed the weights itself.
bool can_transpose_in_all_blocks(const Operation& decompression) {
  if (!can_decompress_by_tiles(decompression) || !op::can_transpose_weights(decompression)) return false;
  const Tensor& weights = *decompression.output("output");
  const Subgraph& block = *decompression.owner;
  if (weights.has_dynamic_shape() || block.is_visible_outside(&weights)) return false;
  return std::ranges::all_of(block.find_users_and_producers(&weights), [&](const Operation* op) {
    return op == &decompression || can_read_transposed(*op, weights) || passes_weights_to_blocks(*op, weights);
  });
}

// Whether the weights can be transposed now: all consumers belong to the same block, and could read transposed weights.
bool can_transpose_for_all_readers(const Operation& decompression) {
  if (!can_transpose_in_all_blocks(decompression)) return false;
  const Tensor& weights = *decompression.output("output");
  const Subgraph& block = *decompression.owner;
  const auto supports_transposed = [&](const Operation* reader) { return can_read_transposed(*reader, weights); };
  return block.is_private(&weights) && std::ranges::all_of(block.users_of(&weights), supports_transposed);
}

bool is_any_reader_faster_transposed(const Operation& decompression) {
  const Tensor& weights = *decompression.output("output");
  return std::ranges::any_of(decompression.owner->users_of(&weights), [&](const Operation* reader) {
    return weights.num_elements() >= min_weights_to_transpose(*reader, decompression);
  });
}

const ConstantSource* quantized_data_of(const Operation& op) {
  const Tensor* data = op.find_input("input");
  if (!data) data = op.input("quantized_data");
  return static_cast<const TensorConstant*>(data)->source.get();
}

// How a program uses the quantized data of weights that can be transposed.
struct data_use {
  bool is_faster_transposed = false;               // for at least one matrix product
  bool needs_original_layout = false;              // for at least one operation
};
// Equal constants are stored once for all functions, so their uses are counted together.
using data_uses = std::unordered_map<const ConstantSource*, data_use, hash_data, is_equal_data>;

// Returns the quantized data of all weights that can be transposed.
data_uses find_transposable_data(const Program& program) {
  data_uses uses;
  for_each_program_operation(program, [&](const Operation& op) {
    if (!can_transpose_for_all_readers(op)) return;
    data_use& use = uses[quantized_data_of(op)];
    if (is_any_reader_faster_transposed(op)) use.is_faster_transposed = true;
  });
  return uses;
}

// Finds the data in `uses` that other operations read, which don't support transposed weights.
void mark_data_in_original_layout(const Program& program, data_uses& uses) {
  for_each_program_operation(program, [&](const Operation& op) {
    if (can_transpose_for_all_readers(op)) return;
    for (const auto& [name, binding] : op.inputs()) {
      const Tensor* const input = binding;
      const auto* constant = dynamic_cast<const TensorConstant*>(input);
      if (!constant) continue;
      const auto found = uses.find(constant->source.get());
      if (found != uses.end()) found->second.needs_original_layout = true;
    }
  });
}

// Transposes compressed weights of shape [K, N] to [N, K] if they are only read by matrix products, and at least one of
// these becomes faster. Equal constants are stored once for all functions, so they aren't transposed if any function
// needs the original layout.
void transpose_weights(const Program& program) {
  data_uses uses = find_transposable_data(program);
  if (uses.empty()) return;
  mark_data_in_original_layout(program, uses);
  for_each_program_operation(program, [&](Operation& op) {
    if (!can_transpose_for_all_readers(op)) return;
    const data_use& use = uses.at(quantized_data_of(op));
    if (!use.is_faster_transposed || use.needs_original_layout) return;
    for (Operation* reader : op.owner->users_of(op.output("output"))) set_weights_transposed(*reader);
    op::transpose_weights(op);
  });
}

// --- Decompression for each consumer ----------------------------------------------------------------

// Whether decompressed weights stay in the caches. A loop is then faster if the weights are decompressed once, before
// the loop.
bool fits_into_caches(const Tensor& weights) {
  constexpr int64_t min_uncached_elements = 1 << 22;
  return weights.num_elements() < min_uncached_elements;
}

// Whether the operation copies rows of the weights, and could decompress only these rows.
bool looks_up_rows(const Operation& op, const Tensor& weights) {
  const auto* gather = dynamic_cast<const op::gather*>(&op);
  if (!gather || gather->input("input") != &weights || weights.rank() < 2) return false;
  return gather->form == index_form::slices && gather->axis == 0 && gather->batch_dims == 0;
}

// Returns the operations that look up rows in weights, and should each decompress only the rows that they read. They
// must read a small part of the weights, or a part of unknown size. The weights must be so large that the cost of an
// additional operation doesn't matter. Returns an empty list if all lookups together read too much.
std::vector<Operation*> find_row_lookups(const Subgraph& block, const Tensor& weights) {
  constexpr int64_t operation_overhead = 1 << 16;      // overhead of an operation, in decompressed elements
  int64_t element_budget = weights.num_elements() / 4;  // more elements wouldn't be a small part
  std::vector<Operation*> lookups;
  for (Operation* reader : block.find_users_and_producers(&weights)) {
    if (!looks_up_rows(*reader, weights)) continue;
    const bool is_in_nested_block = reader->owner != &block;
    if (is_in_nested_block && fits_into_caches(weights)) continue;
    // The number of elements is negative if it is unknown.
    const int64_t element_count = std::max<int64_t>(0, reader->output("output")->num_elements());
    if (element_count > element_budget - operation_overhead) return {};
    element_budget -= operation_overhead + element_count;
    lookups.push_back(reader);
  }
  return lookups;
}

// Returns the matrix products that should decompress the weights themselves: those with few rows in nested blocks, such
// as the loop of a text generator, and those with a single row in the block of `decompression`, the operation that
// decompresses the weights so far. Several rows take longer than reading decompressed weights, at least without AVX-512.
//
// For a single row, decompression takes about as long as reading decompressed weights from memory. It would be slower
// if the decompressed weights stayed in the caches, if the product read the weights by columns, or if only a few
// adjacent elements shared a scale (see `has_long_blocks`).
std::vector<Operation*> find_matvecs(const Operation& decompression) {
  const Subgraph& block = *decompression.owner;
  const Tensor& weights = *decompression.output("output");
  if (fits_into_caches(weights) || block.is_visible_outside(&weights)) return {};
  // Whether `transpose_weights` can change the weights from [K, N] to [N, K] later.
  const bool can_be_transposed = can_transpose_in_all_blocks(decompression);
  std::vector<Operation*> matvecs;
  for (Operation* reader : block.find_users_and_producers(&weights)) {
    const auto* matvec = dynamic_cast<const op::matvec*>(reader);
    if (!matvec || matvec->input("matrix") != &weights) continue;
    const Tensor& result = *reader->output("output");
    const bool has_single_row = result.num_elements() == result.shape.back();
    const bool is_in_nested_block = reader->owner != &block;
    if (!has_single_row && !is_in_nested_block) continue;
    // Each result is a sum of K products. If `transpose` is set, the weights are [K, N], and a sum reads a column of
    // them, unless they can be transposed. Otherwise, they are [N, K], and a sum reads a row.
    const bool reads_columns = matvec->transpose && !can_be_transposed;
    const size_t summed_axis = matvec->transpose ? 0 : 1;
    if (!reads_columns && op::has_long_blocks(decompression, summed_axis)) matvecs.push_back(reader);
  }
  return matvecs;
}

// Returns the only operation that reads the weights, if it belongs to a branch and not to a loop. It should decompress
// the weights itself, because the branch may not be executed. Otherwise returns null.
Operation* find_reader_in_branch(const Operation& decompression) {
  const Subgraph& block = *decompression.owner;
  const Tensor& weights = *decompression.output("output");
  if (block.is_visible_outside(&weights)) return nullptr;
  std::vector<Operation*> readers = block.find_users_and_producers(&weights);
  std::erase_if(readers, [&](const Operation* op) {
    const bool passes_to_branches = dynamic_cast<const op::cond*>(op);
    return op == &decompression || passes_to_branches;
  });
  if (readers.size() != 1 || readers[0]->owner == &block) return nullptr;
  // The branch may read a view of the weights, which would still refer to the memory of the original ones.
  const bool creates_view = dynamic_cast<const op::alias_view_of*>(readers[0]);
  return creates_view ? nullptr : readers[0];
}

// Adds an operation to the reader's block that decompresses the same weights, only for this reader. Returns false if
// the weights can't be decompressed in parts.
bool try_add_own_decompression(const Operation& decompression, Operation& reader) {
  std::unique_ptr<Operation> own_decompression = decompression.clone_decompression();
  if (!own_decompression) return false;
  Subgraph& block = *reader.owner;
  Tensor* const shared_weights = decompression.output("output");
  Tensor* const own_weights = add_tensor_like(block, *shared_weights);
  for (const auto& [name, constant] : decompression.inputs()) own_decompression->set_input(name, constant);
  own_decompression->set_output("output", own_weights);
  block.add_operation(std::move(own_decompression));
  reader.rebind_inputs(shared_weights, own_weights);
  op::release_captured_tensor(block, shared_weights);
  return true;
}

// Gives each consumer of shared compressed weights its own operation that decompresses them. Each consumer then
// decompresses only the tiles that it needs. Otherwise, all decompressed weights would have to be stored. For example,
// language models look up rows in an embedding table, and also use this table as the weights of their last layer, in a
// loop.
void decompress_per_reader(const Program& program) {
  struct shared_decompression { Operation* op; std::vector<Operation*> readers; };
  std::vector<shared_decompression> decompressions;
  for_each_program_operation(program, [&](Operation& op) {
    if (!can_decompress_by_tiles(op)) return;
    std::vector<Operation*> readers = find_row_lookups(*op.owner, *op.output("output"));
    std::ranges::copy(find_matvecs(op), std::back_inserter(readers));
    if (readers.empty())
      if (Operation* const reader = find_reader_in_branch(op)) readers.push_back(reader);
    decompressions.push_back({&op, std::move(readers)});
  });
  for (const auto& [decompression, readers] : decompressions) {
    Subgraph& block = *decompression->owner;
    const Tensor* const weights = decompression->output("output");
    for (Operation* reader : readers) {
      const bool is_last_reader = find_sole_user(weights) != nullptr;    // it can keep the original decompression
      // `try_add_own_decompression` fails for all readers or for none, since the result only depends on the weights.
      if (is_last_reader || !try_add_own_decompression(*decompression, *reader)) break;
    }
    const bool has_readers = block.find_users_and_producers(weights).size() > 1;   // one is the decompression itself
    if (!has_readers && !block.is_visible_outside(weights)) block.discard_operation(decompression);
  }
}

// Delays the decompression of weights until the other operands of their only consumer are available, even in a later
// partition. Otherwise the weights of the whole model would be decompressed first, and all be in memory at the same
// time.
void delay_decompression(Operation& op) {
  if (!decompresses_constants(op)) return;
  const Tensor* weights = op.output("output");
  const Operation* reader = find_sole_user(weights);
  if (!reader) return;
  for (const auto& [name, operand] : reader->inputs())
    if (operand != weights && !operand->is_constant()) op.add_control_dependency(operand);
}

}  // namespace

void schedule_weight_decompression(Program& program) {
  // Weights can only be transposed if all their readers belong to one block. So readers in nested blocks must get their
  // own decompression first.
  decompress_per_reader(program);
  transpose_weights(program);
  for_each_program_operation(program, delay_decompression);
}

}  // namespace velt::graph_compiler
