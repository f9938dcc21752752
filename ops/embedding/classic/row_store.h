// Stores the optimizer's state for the rows of an embedding table: the accumulators of each row, and the number of
// steps that have been applied to the row. A sparse store is a hash table that only has some of the rows. A dense store
// has all rows. Each row has a slot, which is the index of its state.
#pragma once

#include "foundation/memory.h"

#include <new>
#include <vector>

namespace velt {

// An allocator for containers. It calls the allocation functions in the parameters of a layer.
template <class T> struct filter_allocator {
  using value_type = T;
  const filter_parameters* parameters;

  explicit filter_allocator(const filter_parameters& filter_memory) : parameters(&filter_memory) {}
  template <class U> filter_allocator(const filter_allocator<U>& other) : parameters(other.parameters) {}
  T* allocate(size_t count) {
    void* const memory = filter_alloc(parameters, count * sizeof(T));
    if (!memory) throw std::bad_alloc();
    return static_cast<T*>(memory);
  }
  void deallocate(T* memory, size_t) { filter_free(parameters, memory); }
  bool operator==(const filter_allocator&) const = default;
};
template <class T> using filter_vector = std::vector<T, filter_allocator<T>>;

struct row_store_config {
  // Number of rows of the embedding table, and number of accumulator elements for each row.
  size_t row_count = 0, floats_per_row = 0;
  // `initial_capacity` is the number of rows for which a new hash table reserves memory. If it is at least
  // `max_sparse_rows`, the new store is dense instead: it holds the state of every row, without a hash table. A full
  // hash table grows to all rows of the embedding table, and becomes dense if these are more than `max_sparse_rows`.
  size_t initial_capacity = 0, max_sparse_rows = 0;
  float buckets_per_row = 0;
};

// Stores the accumulators of rows, and the number of steps that have been applied to them. If memory is exhausted,
// functions that add rows throw an exception and change nothing.
class row_store {
 public:
  // An entry of the hash table. `next` is the number of the next entry in the same bucket, counted from 1, or 0 if
  // there is none. The C interface returns the array of entries as a list of row indices, so `row` must come first.
  struct entry { uint64_t row, last_step, next; };

  // Rows that aren't in the store yet have accumulators of 0, and `initial_step` optimizer steps have been applied to
  // them.
  row_store(const filter_parameters& allocation_functions, const row_store_config& config, uint64_t initial_step = 0)
      : row_store(allocation_functions, config, config.initial_capacity,
                  config.initial_capacity >= config.max_sparse_rows, initial_step) {}

  size_t find_or_add_slot(size_t row);           // returns the slot of a row, and adds the row if it isn't in the store
  uint64_t& last_step(size_t slot) { return is_dense() ? last_steps_[slot] : entries_[slot].last_step; }
  float* values(size_t slot) { return values_.data() + slot * config_.floats_per_row; }

  // Prefetches the parts of a row's state that can be located without a search.
  void prefetch(size_t row) const;

  bool is_dense() const { return !last_steps_.empty() || config_.row_count == 0; }
  size_t slot_count() const { return is_dense() ? config_.row_count : entries_.size(); }
  size_t row_of_slot(size_t slot) const { return is_dense() ? slot : entries_[slot].row; }
  const entry* entries() const { return is_dense() ? nullptr : entries_.data(); }

  void grow_to_all_rows();
  void swap(row_store& other) noexcept;

 private:
  row_store(const filter_parameters& allocation_functions, const row_store_config& config, size_t capacity,
            bool is_dense, uint64_t initial_step);
  size_t add_slot(size_t row);                   // adds a row that isn't in the store, and returns its slot

  row_store_config config_;
  size_t capacity_;
  uint64_t initial_step_;
  filter_vector<entry> entries_;
  // `buckets_` has the number of the first entry in each bucket of the hash table. In a dense store, `last_steps_` has
  // the number of steps that have been applied to each row.
  filter_vector<uint64_t> buckets_, last_steps_;
  filter_vector<float> values_;
};

}  // namespace velt
