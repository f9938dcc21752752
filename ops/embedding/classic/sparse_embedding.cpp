#include "ops/embedding/classic/sparse_embedding.h"

#include "foundation/message.h"
#include "ops/embedding/classic/embedding_rows.h"

#include <algorithm>
#include <limits>

namespace velt {
namespace {

// Returns the number of elements in a row of the table. If it overflows, returns the maximum, which can't be allocated.
size_t count_row_floats(const embedding_filter& embedding) {
  view row = embedding.table;
  row.rank = embedding.row_rank();
  return checked_element_count(row).value_or(std::numeric_limits<size_t>::max());
}

size_t scale_row_count(size_t row_count, float factor) {
  constexpr float max_row_count = 0x1p60f;       // can be converted to size_t
  const float scaled = static_cast<float>(row_count) * factor;
  return scaled >= 1 ? static_cast<size_t>(std::min(scaled, max_row_count)) : 0;
}

// Returns the settings of the store, which has the optimizer's state for rows of the table. The optimizer keeps
// `accumulators_per_row` accumulators, such as moments, each of which has the length of a row. In the options of the
// caller, 0 stands for a default value. `max_sparse_rows` decides whether the store is a hash table or an array with
// all rows.
row_store_config make_store_config(const embedding_filter& embedding, size_t accumulators_per_row,
                                   const sparse_embedding_filter_parameters& parameters) {
  const auto floats_per_row = checked_mul(count_row_floats(embedding), accumulators_per_row);
  if (!floats_per_row) throw std::bad_alloc();
  constexpr size_t default_capacity = 16;
  constexpr float default_bucket_ratio = 0.5f;
  const size_t row_count = embedding.row_count();
  return {.row_count = row_count,
          .floats_per_row = *floats_per_row,
          .initial_capacity = parameters.initial_capacity != 0 ? parameters.initial_capacity : default_capacity,
          .max_sparse_rows = scale_row_count(row_count, parameters.dense_fraction),
          .buckets_per_row = parameters.bucket_ratio != 0 ? parameters.bucket_ratio : default_bucket_ratio};
}

}  // namespace

// --- Creation ------------------------------------------------------------------------------------------------

// Creates a layer whose store is still empty. The store has the optimizer's state for rows of the table. `zeros` and
// `old_values` are buffers for applying the steps that a row has missed: a gradient of zeros, and a copy of a row with
// its accumulators.
sparse_embedding_filter::sparse_embedding_filter(const embedding_filter& embedding, uint32_t optimizer_function_id,
                                                 const void* hyperparameters,
                                                 const sparse_embedding_filter_parameters& parameters)
    : embedding_filter(embedding),
      allocation_functions{parameters.base, parameters.reallocate},
      // in mode 1, Adam's epsilon is scaled
      optimizer(optimizer_function_id, hyperparameters, parameters.epsilon_mode == 1, allocation_functions),
      store_config(make_store_config(embedding, optimizer.accumulator_count(), parameters)),
      store(allocation_functions, store_config),
      zeros(count_row_floats(embedding), 0.0f, filter_allocator<float>(allocation_functions)),
      old_values(zeros.size() + store_config.floats_per_row, 0.0f, zeros.get_allocator()),
      skips_lazy_updates(parameters.skip_lazy_updates) {
  type = filter_type::sparse_embedding;
  this->parameters = parameters.base;
}

sparse_embedding_filter* create_sparse_embedding(const embedding_layer_parameters& layer,
                                                 uint32_t optimizer_function_id, const void* hyperparameters,
                                                 const sparse_embedding_filter_parameters* parameters) {
  const auto reject = [](const char* reason) {
    return report_failure_with_errno<nullptr>("VELT Sparse Embedding Create: %s", reason);
  };
  embedding_filter embedding{};
  const sparse_embedding_filter_parameters options = parameters ? *parameters : sparse_embedding_filter_parameters{};
  if (!load_embedding_parameters(layer, "VELT Sparse Embedding Create", embedding)) return nullptr;
  const optimizer_function* const optimizer = find_optimizer_function(optimizer_function_id);
  if (!optimizer || optimizer->clips_gradients)
    return reject("Unsupported optimization function");
  if (embedding.table.data_type != VELTDataTypeFloat32)
    return reject("Dictionary must be of type VELTDataTypeFloat32");
  if (!hyperparameters) return reject("optimizer fields must not be NULL");
  if (options.accumulator_data_type != no_data_type && options.accumulator_data_type != VELTDataTypeFloat32)
    return reject("accumulators must be of type VELTDataTypeFloat32");
  owned_filter_memory memory(filter_alloc(&options.base, sizeof(sparse_embedding_filter)), {&options.base});
  if (!memory) return nullptr;
  auto* const filter =
      new (memory.get()) sparse_embedding_filter(embedding, optimizer_function_id, hyperparameters, options);
  memory.release();
  return filter;
}

// --- Reading -------------------------------------------------------------------------------------------------

void sparse_embedding_filter::apply_lazy_updates(size_t index) {
  apply_missed_steps(index, store.find_or_add_slot(index), step_count);
}

void sparse_embedding_filter::apply_missed_steps(size_t index, size_t slot, uint64_t end_step) noexcept {
  uint64_t& last_step = store.last_step(slot);
  optimizer.apply_missed_steps(last_step, end_step, row_length(), row_ptr(index), store.values(slot), zeros.data(),
                               old_values.data());
  last_step = end_step;
}

namespace {

// Returns a mutable sparse embedding layer, since forward calls apply missed optimizer steps to the rows that they
// read.
sparse_embedding_filter& to_sparse_embedding(const filter_record& embedding) {
  return const_cast<sparse_embedding_filter&>(static_cast<const sparse_embedding_filter&>(embedding));
}

// Copies rows to the output. Rows that have missed optimizer steps, because they had no gradients, are updated before
// (lazy updates).
int apply_sparse_embedding(const filter_record& record, const filter_call& call) {
  sparse_embedding_filter& embedding = to_sparse_embedding(record);
  if (embedding.is_detached) return report_failure_with_errno("VELT Sparse Embedding Apply: Filter is no longer valid");
  if (!call.in) return report_failure_with_errno("VELT Embedding: in must not be NULL.");
  const row_reader reader(embedding);
  const bool has_lazy_updates = embedding.has_lazy_updates();
  const auto prefetch = [&](int64_t index) {
    const auto row = static_cast<size_t>(index);
    if (row >= embedding.row_count()) return;
    reader.prefetch(row);
    if (has_lazy_updates) embedding.store.prefetch(row);
  };
  const auto write_row = [&](int64_t index, void* out) {
    const auto row = static_cast<size_t>(index);
    if (index == embedding.padding_index) return reader.clear_output_row(out);
    if (row >= embedding.row_count())
      return report_failure_with_errno("VELT Sparse Embedding Apply: Input value %zu is out of range [0, %zu)\n", row,
                                       embedding.row_count());
    if (has_lazy_updates) embedding.apply_lazy_updates(row);
    return reader.copy_row_to_output(row, out);
  };
  return for_each_output_row(embedding, call, prefetch, write_row);
}

void destroy_sparse_embedding(filter_record* record) {
  if (!record) return;
  auto* const embedding = static_cast<sparse_embedding_filter*>(record);
  const filter_parameters parameters = embedding->parameters;
  embedding->type = {};
  embedding->~sparse_embedding_filter();
  filter_free(&parameters, embedding);
}

}  // namespace

const filter_functions sparse_embedding_family = {.apply = apply_sparse_embedding, .destroy = destroy_sparse_embedding};

}  // namespace velt
