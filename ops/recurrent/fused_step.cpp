// Fuses the decompression of weights with the recurrent layer that reads them, if the layer has a single step, or a few
// steps of one sequence. The weights are then read so few times that they needn't be decompressed to memory.
#include "foundation/call_memory.h"
#include "ops/fused.h"
#include "ops/recurrent/records.h"
#include "ops/recurrent/recurrent_exec.h"

#include <algorithm>

namespace velt {
namespace {

bool is_recurrent_layer(uint32_t kernel) {
  return kernel == KERNEL_RNN || kernel == KERNEL_GRU || kernel == KERNEL_LSTM;
}

bool decompresses_weights(const IR::SerializedOperationV3& op) {
  const KernelInfo* const kernel = find_kernel(op.kernel_id);
  return kernel && kernel->run_fused == run_fused_dequantization;
}

struct step_sizes { size_t steps, sequences, units; };
step_sizes read_step_sizes(const OpCall& layer) {
  const view input = make_tensor_shape_view(layer.context, layer.input(0));
  const view initial_h = make_tensor_shape_view(layer.context, layer.input(1));
  const bool is_bidirectional = op_params<rnn_params>(layer).direction == recurrent_direction::both;
  return {.steps = input.size[0],
          .sequences = input.size[1],
          .units = is_bidirectional ? initial_h.size[1] / 2 : initial_h.size[1]};
}

// Whether multiplying the compressed weights in each step can be faster than decompressing them first. The limits are
// measured. In fp16, `compressed_matrix::max_fast_products` allows fewer steps.
bool has_few_products(const step_sizes& sizes) {
  constexpr size_t max_sequences = 32, min_units = 17;           // `transposed_time_loop` is faster for fewer
  const size_t max_steps =
      sizes.sequences == 1 ? select_kernels_for_cpu(compressed_outer_product_table).max_fast_products : 1;
  return sizes.steps <= max_steps && sizes.sequences <= max_sequences && sizes.units >= min_units;
}

bool can_multiply(const compressed_matrix& weights, const step_sizes& sizes) {
  if (!weights.is_supported() || sizes.steps > weights.max_fast_products()) return false;
  // Products must begin with a whole byte. They begin with a gate, or in the middle of a gate if threads share its
  // units. Threads split the units at multiples of 16 (see `chunk_length`), so only the start of a gate can be odd.
  return sizes.units % weights.column_multiple() == 0;
}

// Whether the layer reads a tensor as weights, and not as an initial state. The states are the first inputs.
bool is_read_as_weights(const OpCall& layer, const IR::SerializedTensor& tensor) {
  const size_t first_weights = layer.op.kernel_id == KERNEL_LSTM ? 3 : 2;
  for (size_t i = first_weights; i < layer.input_count(); ++i)
    if (layer.input(i).id == tensor.id) return true;
  return false;
}

// Whether all inputs are constants. Other memory may be reused for the outputs of the layer, since the memory planner
// assumes that the operation has already been executed.
bool has_constant_inputs(const OpCall& call) {
  for (size_t i = 0; i < call.input_count(); ++i)
    if (call.input(i).id.storage() != IR::Storage::constant) return false;
  return true;
}

// Whether the layer can read the compressed weights, so that the decompression needn't be executed. `fused_count`
// operations from `first_operation` on are fused: all decompressions and the layer.
bool can_skip_decompression(const OpCall& decompression, const OpCall& layer,
                            const IR::SerializedOperationV3& first_operation, size_t fused_count) {
  const IR::SerializedTensor& weights = decompression.output();
  return can_elide_result(layer.context, weights, first_operation, fused_count) && is_read_as_weights(layer, weights) &&
         has_constant_inputs(decompression);
}

}  // namespace

size_t run_fused_recurrent_step(const OpCall& first_decompression, following_operations next_operations) {
  const auto layer_op = std::ranges::find_if_not(next_operations, decompresses_weights);
  if (layer_op == next_operations.end() || !is_recurrent_layer(layer_op->kernel_id)) return 0;
  const auto make_call = [&](const IR::SerializedOperationV3& op) -> OpCall {
    return {.context = first_decompression.context, .op = op, .scratch = first_decompression.scratch};
  };
  const OpCall layer = make_call(*layer_op);
  const step_sizes sizes = read_step_sizes(layer);
  if (!has_few_products(sizes)) return 0;

  const auto decompression_count = static_cast<size_t>(layer_op - next_operations.begin()) + 1;
  const size_t fused_count = decompression_count + 1;
  call_vector<compressed_matrix> weights;
  weights.reserve(decompression_count);
  for (size_t i = 0; i < decompression_count; ++i) {
    const bool is_first = i == 0;
    const OpCall decompression = is_first ? first_decompression : make_call(next_operations[i - 1]);
    if (!can_skip_decompression(decompression, layer, first_decompression.op, fused_count)) return 0;
    if (!can_multiply(weights.emplace_back(decompression), sizes)) return 0;
  }
  // A layer that fails hasn't written anything yet, so all operations can still be executed one by one.
  if (execute_recurrent_layer(layer, weights) != 0) return 0;
  return fused_count;
}

}  // namespace velt
