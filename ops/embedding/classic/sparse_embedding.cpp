#include "ops/embedding/classic/sparse_embedding.h"

#include "foundation/message.h"
#include "ops/embedding/classic/embedding_items.h"

#include <algorithm>

namespace velt {
namespace {

size_t count_item_floats(const embedding_filter& embedding) {
  view item = embedding.dictionary;
  item.rank = embedding.item_rank();
  return checked_element_count(item).value_or(~size_t{0});
}

size_t part_of(size_t n, float factor) {
  const float part = static_cast<float>(n) * factor;
  return part >= 1 ? static_cast<size_t>(std::min(part, 0x1p60f)) : 0;
}

row_store_plan plan_store(const embedding_filter& embedding, size_t accumulators,
                          const sparse_embedding_filter_parameters& p) {
  const auto floats = checked_mul(count_item_floats(embedding), accumulators);
  if (!floats) throw std::bad_alloc();
  const size_t rows = embedding.item_count();
  return {rows, *floats, p.initial_capacity ? p.initial_capacity : 16, part_of(rows, p.dense_fraction),
          p.bucket_ratio == 0 ? 0.5f : p.bucket_ratio};
}

}  // namespace

// --- Creation ------------------------------------------------------------------------------------------------

sparse_embedding_filter::sparse_embedding_filter(const embedding_filter& embedding, uint32_t function,
                                                 const void* fields,
                                                 const sparse_embedding_filter_parameters& parameters)
    : embedding_filter(embedding),
      memory{parameters.base, parameters.reallocate},
      optimizer(function, fields, parameters.epsilon_mode == 1, memory),
      plan(plan_store(embedding, optimizer.accumulators(), parameters)),
      store(memory, plan),
      zeros(count_item_floats(embedding), 0.0f, filter_allocator<float>(memory)),
      before(zeros.size() + plan.floats, 0.0f, zeros.get_allocator()),
      skips_lazy_updates(parameters.skip_lazy_updates) {
  type = filter_type::sparse_embedding;
  this->parameters = parameters.base;
}

sparse_embedding_filter* create_sparse_embedding(const embedding_layer_parameters& layer, uint32_t function,
                                                 const void* fields,
                                                 const sparse_embedding_filter_parameters* parameters) {
  const auto refuse_creation = [](const char* why) {
    return refuse_with_errno<nullptr>("VELT Sparse Embedding Create: %s", why);
  };
  embedding_filter embedding{};
  const sparse_embedding_filter_parameters given = parameters ? *parameters : sparse_embedding_filter_parameters{};
  if (!load_embedding(layer, "VELT Sparse Embedding Create", embedding)) return nullptr;
  const optimizer_function* const optimizer = find_optimizer_function(function);
  if (!optimizer || optimizer->clips)
    return refuse_creation("Unsupported optimization function");
  if (embedding.dictionary.data_type != VELTDataTypeFloat32)
    return refuse_creation("Dictionary must be of type VELTDataTypeFloat32");
  if (!fields) return refuse_creation("optimizer fields must not be NULL");
  if (given.accumulator_data_type != 0 && given.accumulator_data_type != VELTDataTypeFloat32)
    return refuse_creation("accumulators must be of type VELTDataTypeFloat32");
  void* const memory = filter_alloc(&given.base, sizeof(sparse_embedding_filter));
  if (!memory) return nullptr;
  try {
    return new (memory) sparse_embedding_filter(embedding, function, fields, given);
  } catch (const std::exception&) {              // no memory, or more than any machine has
    filter_free(&given.base, memory);
    return nullptr;
  }
}

// --- Reading -------------------------------------------------------------------------------------------------

void sparse_embedding_filter::catch_up(size_t index) { take_missed_steps(index, store.place_of(index), steps); }

void sparse_embedding_filter::take_missed_steps(size_t index, size_t place, uint64_t until) noexcept {
  uint64_t& stamp = store.stamp(place);
  optimizer.catch_up(stamp, until, item_floats(), row(index), store.values(place), zeros.data(), before.data());
  stamp = until;
}

namespace {

// Reading a row gives it the steps that it has missed.
sparse_embedding_filter& as_sparse_embedding(const filter_record& filter) {
  return const_cast<sparse_embedding_filter&>(static_cast<const sparse_embedding_filter&>(filter));
}

int apply_sparse_embedding(const filter_record& record, const filter_call& call) {
  sparse_embedding_filter& filter = as_sparse_embedding(record);
  if (filter.has_ended) return refuse_with_errno("VELT Sparse Embedding Apply: Filter is no longer valid");
  if (!call.in) return refuse_with_errno("VELT Embedding: in must not be NULL.");
  const item_reader items(filter);
  const bool catches_up = filter.catches_up();
  const auto fetch = [&](int64_t index) {
    const auto row = static_cast<size_t>(index);
    if (row >= filter.item_count()) return;
    items.fetch(row);
    if (catches_up) filter.store.fetch(row);
  };
  try {
    return for_each_output_item(filter, call, fetch, [&](int64_t index, void* to) {
      const auto row = static_cast<size_t>(index);
      if (index == filter.padding_index) return items.clear(to);
      if (row >= filter.item_count())
        return refuse_with_errno("VELT Sparse Embedding Apply: Input value %zu is out of range [0, %zu)\n", row,
                                 filter.item_count());
      if (catches_up) filter.catch_up(row);
      return items.read(row, to);
    });
  } catch (const std::exception&) {
    return -1;
  }
}

void destroy(filter_record* record) {
  if (!record) return;
  auto* const filter = static_cast<sparse_embedding_filter*>(record);
  const filter_parameters parameters = filter->parameters;
  filter->type = {};
  filter->~sparse_embedding_filter();
  filter_free(&parameters, filter);
}

}  // namespace

const filter_family sparse_embedding_family = {.apply = apply_sparse_embedding, .destroy = destroy};

}  // namespace velt
