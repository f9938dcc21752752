#include "ops/recurrent/weight_loader.h"

#include <new>

namespace velt {
namespace {

constexpr uintptr_t cache_alignment = 64;

// Whether weights are multiplied so few times that reading them in place is faster than packing them first.
bool should_read_in_place(const layer_sizes& sizes) {
  constexpr size_t max_steps = 16;
  return sizes.steps <= max_steps && sizes.steps * sizes.batch <= max_outer_product_columns;
}

// Whether reading the weights in place is even faster than reading weights that an earlier execution has packed.
bool should_ignore_cache(const layer_sizes& sizes, size_t gates, VELTDataType type) {
  if (!should_read_in_place(sizes)) return false;
  // Packing converts fp16 weights to fp32, so packed weights take longer to read.
  if (is_fp16_or_bf16(type)) return true;
  // Large weights don't fit into the caches: for a single step of few sequences, one thread is faster if it reads them
  // in place.
  constexpr size_t max_sequences = 16, max_cached_weights = 6 << 20;
  const size_t weight_count = gates * sizes.directions * sizes.units * (sizes.inputs + sizes.units);
  const bool multiplies_weights_once = sizes.threads == 1 && sizes.steps == 1 && sizes.batch <= max_sequences;
  return multiplies_weights_once && weight_count > max_cached_weights;
}

// Returns the cache entry of an operation. Returns null if the context has none.
PlanCacheEntry* find_cache_entry(const OpCall& call) {
  ContextState& state = *call.context.state;
  return state.plan_cache.empty() ? nullptr : &state.plan_cache[get_op_index(call.context, call.op)];
}

// Whether constants are stored in the graph. Others can change between two executions.
bool are_constants_in_graph(const OpCall& call) {
  const std::byte* const graph = call.context.graph;
  const std::byte* const constants = call.context.data_section.data();
  return constants >= graph && constants < graph + call.context.graph_size;
}

}  // namespace

weight_loader::weight_loader(const OpCall& call, const layer_operands& operands, size_t gates,
                             std::span<const compressed_matrix> compressed)
    : sizes_(operands.sizes), gates_(gates), compressed_(compressed), reads_in_place_(should_read_in_place(sizes_)) {
  if (!operands.has_constant_weights || !are_constants_in_graph(call)) return;
  if (should_ignore_cache(sizes_, gates, operands.weights[0].input_weights.data_type)) return;
  if (PlanCacheEntry* const entry = find_cache_entry(call)) use_cache(*entry);
}

// Uses the packed weights of the cache, or packs them there, unless this is the first execution.
void weight_loader::use_cache(PlanCacheEntry& entry) {
  if (entry.shape_version == not_executed) {
    entry.shape_version = executed;
    return;
  }
  if (!entry.plan) entry.plan = allocate_cache();
  if (!entry.plan) return;
  const auto address = reinterpret_cast<uintptr_t>(entry.plan.get());
  cached_weights_ = reinterpret_cast<float*>(align_up(address, cache_alignment));
  cache_state_ = &entry.shape_version;
  reads_in_place_ = false;
}

// Allocates memory for the packed weights of all gates, which are the matrices that `allocate_matrices` allocates.
// Returns null if there isn't enough memory.
std::unique_ptr<std::byte[]> weight_loader::allocate_cache() const {
  float_allocator size_counter;
  for (size_t i = 0; i < gates_ * sizes_.directions; ++i) {
    size_counter.allocate(packed_matrix::required_floats(sizes_.units, sizes_.inputs));
    size_counter.allocate(packed_matrix::required_floats(sizes_.units, sizes_.units));
  }
  const std::optional<size_t> float_count = size_counter.used_floats();
  if (!float_count) return nullptr;
  const size_t byte_count = *float_count * sizeof(float) + cache_alignment;
  return std::unique_ptr<std::byte[]>(new (std::nothrow) std::byte[byte_count]);
}

void weight_loader::allocate_matrices(layer_buffers& buffers, float_allocator& allocator) const {
  if (reads_in_place_) return;
  float_allocator cache_allocator(cached_weights_);
  float_allocator& matrix_allocator = cached_weights_ ? cache_allocator : allocator;
  for (size_t d = 0; d < sizes_.directions; ++d) {
    for (size_t g = 0; g < gates_; ++g) {
      buffers.weights[d]->input_weights.allocate(g, sizes_.units, sizes_.inputs, matrix_allocator);
      buffers.weights[d]->recurrent_weights.allocate(g, sizes_.units, sizes_.units, matrix_allocator);
    }
  }
}

void weight_loader::load_weights(const layer_operands& operands, layer_buffers& buffers) const {
  for (size_t d = 0; d < sizes_.directions; ++d) {
    load_matrix(operands.weights[d].input_weights, buffers.weights[d]->input_weights);
    load_matrix(operands.weights[d].recurrent_weights, buffers.weights[d]->recurrent_weights);
  }
  if (cache_state_) *cache_state_ = packed;
}

void weight_loader::load_matrix(const view& weights, gate_matrices& matrices) const {
  for (const compressed_matrix& compressed_weights : compressed_)
    if (compressed_weights.data() == weights.data) return matrices.read_compressed(compressed_weights);
  const view transposed_weights = transposed(weights);  // shape: [gates * units, inputs]
  if (reads_in_place_) return matrices.read_in_place(transposed_weights);
  const bool are_packed = cache_state_ && *cache_state_ == packed;
  for (size_t g = 0; g < gates_; ++g)
    matrices.pack(g, matrices.weights_of_gate(g, transposed_weights), sizes_.threads, are_packed);
}

}  // namespace velt
