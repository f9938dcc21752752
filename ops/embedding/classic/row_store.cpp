#include "ops/embedding/classic/row_store.h"

#include "foundation/checked.h"
#include "ops/embedding/classic/embedding_rows.h"

#include <algorithm>
#include <utility>

namespace velt {

// `initial_step` is the number of optimizer steps that have been applied to all rows. The accumulators of slot i begin
// at values_[i * floats_per_row]. The other members depend on the kind of store:
// - A dense store has a slot for each row of the embedding table, and last_steps_[i] is the number of steps of row i.
//   `entries_` and `buckets_` stay empty.
// - Otherwise, slots are added when rows are first used. entries_[i] has the row of slot i and its number of steps, and
//   `buckets_` is the hash table that finds the entry of a row. `last_steps_` stays empty.
row_store::row_store(const filter_parameters& allocation_functions, const row_store_config& config, size_t capacity,
                     bool is_dense, uint64_t initial_step)
    : config_(config), capacity_(is_dense ? config.row_count : std::min(capacity, config.row_count)),
      initial_step_(initial_step), entries_(filter_allocator<entry>(allocation_functions)),
      buckets_(filter_allocator<uint64_t>(allocation_functions)), last_steps_(buckets_.get_allocator()),
      values_(filter_allocator<float>(allocation_functions)) {
  const auto total_floats = checked_mul(capacity_, config.floats_per_row);
  if (!total_floats) throw std::bad_alloc();
  values_.resize(*total_floats);
  if (is_dense) {
    last_steps_.resize(config.row_count, initial_step);
    return;
  }
  entries_.reserve(capacity_);
  constexpr double max_bucket_count = 0x1p60;    // can be converted to size_t, but not allocated
  const double bucket_count = static_cast<double>(capacity_) * static_cast<double>(config.buckets_per_row);
  buckets_.resize(bucket_count > 1 ? static_cast<size_t>(std::min(bucket_count, max_bucket_count)) : 1);
}

size_t row_store::find_or_add_slot(size_t row) {
  if (is_dense()) return row;
  uint64_t entry_number = buckets_[row % buckets_.size()];     // counted from 1; 0 marks the end of the bucket
  while (entry_number != 0) {
    const size_t slot = entry_number - 1;
    if (entries_[slot].row == row) return slot;
    entry_number = entries_[slot].next;
  }
  return add_slot(row);
}

size_t row_store::add_slot(size_t row) {
  if (entries_.size() == capacity_) {
    grow_to_all_rows();
    if (is_dense()) return row;
  }
  uint64_t& bucket = buckets_[row % buckets_.size()];
  entries_.push_back({.row = row, .last_step = initial_step_, .next = bucket});
  bucket = entries_.size();
  return entries_.size() - 1;
}

void row_store::prefetch(size_t row) const {
  if (!is_dense()) {
    prefetch_memory(&buckets_[row % buckets_.size()], sizeof(uint64_t));
    return;
  }
  prefetch_memory(&last_steps_[row], sizeof(uint64_t));
  prefetch_memory(values_.data() + row * config_.floats_per_row, config_.floats_per_row * sizeof(float));
}

void row_store::grow_to_all_rows() {
  if (capacity_ == config_.row_count) return;
  const size_t new_capacity = config_.row_count;
  const bool becomes_dense = new_capacity > config_.max_sparse_rows;
  row_store grown(*values_.get_allocator().parameters, config_, new_capacity, becomes_dense, initial_step_);
  for (size_t slot = 0; slot < entries_.size(); ++slot) {
    const size_t new_slot = grown.find_or_add_slot(entries_[slot].row);
    grown.last_step(new_slot) = entries_[slot].last_step;
    std::copy_n(values(slot), config_.floats_per_row, grown.values(new_slot));
  }
  swap(grown);
}

void row_store::swap(row_store& other) noexcept {
  std::swap(config_, other.config_);
  std::swap(capacity_, other.capacity_);
  std::swap(initial_step_, other.initial_step_);
  entries_.swap(other.entries_);
  buckets_.swap(other.buckets_);
  last_steps_.swap(other.last_steps_);
  values_.swap(other.values_);
}

}  // namespace velt
