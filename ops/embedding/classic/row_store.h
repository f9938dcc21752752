// What the optimizer keeps for the rows of a dictionary: accumulators, and a stamp, the step after which they were
// last brought up to date. Few rows lie in a table, found by their numbers; many get a place each, and the store is
// dense then.
#pragma once

#include "foundation/memory.h"

#include <new>
#include <vector>

namespace velt {

// Containers that take their memory from a layer's parameters.
template <class T> struct filter_allocator {
  using value_type = T;
  const filter_parameters* parameters;

  explicit filter_allocator(const filter_parameters& from) : parameters(&from) {}
  template <class U> filter_allocator(const filter_allocator<U>& other) : parameters(other.parameters) {}
  T* allocate(size_t count) {
    if (void* const memory = filter_alloc(parameters, count * sizeof(T))) return static_cast<T*>(memory);
    throw std::bad_alloc();
  }
  void deallocate(T* memory, size_t) { filter_free(parameters, memory); }
  bool operator==(const filter_allocator&) const = default;
};
template <class T> using filter_vector = std::vector<T, filter_allocator<T>>;

struct row_store_plan {
  size_t rows = 0, floats = 0;                   // of the dictionary; of a row's accumulators
  size_t first_capacity = 0, most_sparse = 0;    // a table for so many rows at first; a larger one is dense
  float buckets_per_row = 0;
};

// Whatever adds a row may throw for want of memory, and has changed nothing then.
class row_store {
 public:
  struct entry { uint64_t row, stamp, next; };   // `next`: of the same bucket, counted from 1; 0 ends it

  // Rows that were never added have the stamp `common`, and accumulators of 0.
  row_store(const filter_parameters& memory, const row_store_plan& plan, uint64_t common = 0)
      : row_store(memory, plan, plan.first_capacity, plan.first_capacity >= plan.most_sparse, common) {}

  size_t place_of(size_t row);                   // adds the row when it has none
  uint64_t& stamp(size_t place) { return is_dense() ? stamps_[place] : entries_[place].stamp; }
  float* values(size_t place) { return values_.data() + place * plan_.floats; }

  void fetch(size_t row) const;                  // ahead of its use, where its place is known without looking

  bool is_dense() const { return !stamps_.empty() || plan_.rows == 0; }
  size_t count() const { return is_dense() ? plan_.rows : entries_.size(); }
  size_t row_at(size_t place) const { return is_dense() ? place : entries_[place].row; }
  const entry* entries() const { return is_dense() ? nullptr : entries_.data(); }

  void make_room_for_all();
  void swap(row_store& other) noexcept;

 private:
  row_store(const filter_parameters& memory, const row_store_plan& plan, size_t capacity, bool dense, uint64_t common);

  row_store_plan plan_;
  size_t capacity_;
  uint64_t common_;
  filter_vector<entry> entries_;
  filter_vector<uint64_t> buckets_, stamps_;     // the first entry of each bucket; dense: a stamp for each row
  filter_vector<float> values_;
};

}  // namespace velt
