#include "ops/embedding/classic/sparse_embedding.h"

#include "foundation/message.h"
#include "ops/embedding/classic/embedding_rows.h"

#include <algorithm>

namespace velt {
namespace {

size_t count_row_floats(const embedding_filter& embedding) {
  view row = embedding.table;
  row.rank = embedding.row_rank();
  return checked_element_count(row).value_or(~size_t{0});
}

size_t scale_row_count(size_t row_count, float factor) {
  const float scaled = static_cast<float>(row_count) * factor;
  return scaled >= 1 ? static_cast<size_t>(std::min(scaled, 0x1p60f)) : 0;
}

row_store_plan make_store_plan(const embedding_filter& embedding, size_t accumulators,
                               const sparse_embedding_filter_parameters& parameters) {
  const auto floats_per_row = checked_mul(count_row_floats(embedding), accumulators);
  if (!floats_per_row) throw std::bad_alloc();
  const size_t row_count = embedding.row_count();
  return {row_count, *floats_per_row, parameters.initial_capacity ? parameters.initial_capacity : 16,
          scale_row_count(row_count, parameters.dense_fraction),
          parameters.bucket_ratio == 0 ? 0.5f : parameters.bucket_ratio};
}

}  // namespace

// --- Creation ------------------------------------------------------------------------------------------------

sparse_embedding_filter::sparse_embedding_filter(const embedding_filter& embedding, uint32_t function,
                                                 const void* fields,
                                                 const sparse_embedding_filter_parameters& parameters)
    : embedding_filter(embedding),
      memory{parameters.base, parameters.reallocate},
      optimizer(function, fields, parameters.epsilon_mode == 1, memory),
      store_plan(make_store_plan(embedding, optimizer.accumulator_count(), parameters)),
      store(memory, store_plan),
      zeros(count_row_floats(embedding), 0.0f, filter_allocator<float>(memory)),
      old_values(zeros.size() + store_plan.floats_per_row, 0.0f, zeros.get_allocator()),
      skips_lazy_updates(parameters.skip_lazy_updates) {
  type = filter_type::sparse_embedding;
  this->parameters = parameters.base;
}

sparse_embedding_filter* create_sparse_embedding(const embedding_layer_parameters& layer, uint32_t function,
                                                 const void* fields,
                                                 const sparse_embedding_filter_parameters* parameters) {
  const auto reject = [](const char* reason) {
    return report_failure_with_errno<nullptr>("VELT Sparse Embedding Create: %s", reason);
  };
  embedding_filter embedding{};
  const sparse_embedding_filter_parameters options = parameters ? *parameters : sparse_embedding_filter_parameters{};
  if (!load_embedding_parameters(layer, "VELT Sparse Embedding Create", embedding)) return nullptr;
  const optimizer_function* const optimizer = find_optimizer_function(function);
  if (!optimizer || optimizer->clips_gradients)
    return reject("Unsupported optimization function");
  if (embedding.table.data_type != VELTDataTypeFloat32)
    return reject("Dictionary must be of type VELTDataTypeFloat32");
  if (!fields) return reject("optimizer fields must not be NULL");
  if (options.accumulator_data_type != 0 && options.accumulator_data_type != VELTDataTypeFloat32)
    return reject("accumulators must be of type VELTDataTypeFloat32");
  void* const memory = filter_alloc(&options.base, sizeof(sparse_embedding_filter));
  if (!memory) return nullptr;
  try {
    return new (memory) sparse_embedding_filter(embedding, function, fields, options);
  } catch (const std::exception&) {              // memory is exhausted, or a size is too large
    filter_free(&options.base, memory);
    return nullptr;
  }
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

// The layer can't be constant, since forward calls apply the missed steps of the rows that they read.
sparse_embedding_filter& to_sparse_embedding(const filter_record& filter) {
  return const_cast<sparse_embedding_filter&>(static_cast<const sparse_embedding_filter&>(filter));
}

int apply_sparse_embedding(const filter_record& record, const filter_call& call) {
  sparse_embedding_filter& filter = to_sparse_embedding(record);
  if (filter.is_detached) return report_failure_with_errno("VELT Sparse Embedding Apply: Filter is no longer valid");
  if (!call.in) return report_failure_with_errno("VELT Embedding: in must not be NULL.");
  const row_reader reader(filter);
  const bool has_lazy_updates = filter.has_lazy_updates();
  const auto prefetch = [&](int64_t index) {
    const auto row = static_cast<size_t>(index);
    if (row >= filter.row_count()) return;
    reader.prefetch(row);
    if (has_lazy_updates) filter.store.prefetch(row);
  };
  try {
    return for_each_output_row(filter, call, prefetch, [&](int64_t index, void* out) {
      const auto row = static_cast<size_t>(index);
      if (index == filter.padding_index) return reader.clear_output_row(out);
      if (row >= filter.row_count())
        return report_failure_with_errno("VELT Sparse Embedding Apply: Input value %zu is out of range [0, %zu)\n", row,
                                         filter.row_count());
      if (has_lazy_updates) filter.apply_lazy_updates(row);
      return reader.copy_row_to_output(row, out);
    });
  } catch (const std::exception&) {
    return -1;
  }
}

void destroy_sparse_embedding(filter_record* record) {
  if (!record) return;
  auto* const filter = static_cast<sparse_embedding_filter*>(record);
  const filter_parameters parameters = filter->parameters;
  filter->type = {};
  filter->~sparse_embedding_filter();
  filter_free(&parameters, filter);
}

}  // namespace

const filter_family sparse_embedding_family = {.apply = apply_sparse_embedding, .destroy = destroy_sparse_embedding};

}  // namespace velt
