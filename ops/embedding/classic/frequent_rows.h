// Adds the gradients of rows that occur very often in a batch, such as those of frequent words. A single fp32 sum of so
// many gradients would be imprecise. So after every `max_fp32_terms` gradients of a row, their sum is added to a total
// in double precision.
#pragma once

#include "foundation/precise_sums.h"
#include "ops/embedding/classic/row_store.h"

#include <algorithm>

namespace velt {

class frequent_row_sums {
 public:
  // `index_count` is the number of indices in the batch, and `row_length` is the number of elements of a row. Throws an
  // exception if memory is exhausted.
  frequent_row_sums(size_t index_count, size_t row_length, const filter_parameters& parameters)
      : row_length_(row_length), rows_(filter_allocator<entry>(parameters)),
        totals_(index_count / max_fp32_terms * row_length, 0, rows_.get_allocator()) {
    rows_.reserve(index_count / max_fp32_terms);
  }

  // Adds the fp32 sum of a row to the row's total in double precision. Must be called after every `max_fp32_terms`
  // gradients that were added to the row.
  void flush_partial_sums(float* row) {
    auto frequent_row = std::ranges::find(rows_, row, &entry::row);
    if (frequent_row == rows_.end()) {
      double* const row_totals = totals_.data() + rows_.size() * row_length_;
      frequent_row = rows_.insert(rows_.end(), {.row = row, .sums = precise_sums(row, row_length_, row_totals)});
    }
    frequent_row->sums.add_sums_to_totals();
  }
  bool empty() const { return rows_.empty(); }
  void store_totals() const {
    for (const entry& row : rows_) {
      row.sums.add_sums_to_totals();
      row.sums.store_totals();
    }
  }

 private:
  struct entry { float* row; precise_sums sums; };
  const size_t row_length_;
  filter_vector<entry> rows_;
  filter_vector<double> totals_;
};

}  // namespace velt
