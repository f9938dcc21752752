// Gradients of rows that occur very often in a batch, such as those of frequent words. A running fp32 sum would stop
// growing. So whenever a row has added `max_fp32_terms` gradients, its partial sum is added to a total in double
// precision.
#pragma once

#include "foundation/precise_sums.h"
#include "ops/embedding/classic/row_store.h"

#include <algorithm>

namespace velt {

class frequent_rows {
 public:
  // `index_count` is the number of indices in the batch, and `row_length` that of floats in a row. Throws if memory is
  // exhausted.
  frequent_rows(size_t index_count, size_t row_length, const filter_parameters& parameters)
      : row_length_(row_length), rows_(filter_allocator<entry>(parameters)),
        totals_(index_count / max_fp32_terms * row_length, 0, rows_.get_allocator()) {
    rows_.reserve(index_count / max_fp32_terms);
  }

  // To be called whenever a row has added `max_fp32_terms` gradients.
  void flush_sums(float* row) {
    const auto found = std::ranges::find(rows_, row, &entry::row);
    const entry& frequent_row =
        found != rows_.end()
            ? *found
            : rows_.emplace_back(row, precise_sums(row, row_length_, totals_.data() + rows_.size() * row_length_));
    frequent_row.sums.flush_sums();
  }
  bool empty() const { return rows_.empty(); }
  void finish() const {
    for (const entry& row : rows_) row.sums.flush_sums(), row.sums.finish();
  }

 private:
  struct entry { float* row; precise_sums sums; };
  const size_t row_length_;
  filter_vector<entry> rows_;
  filter_vector<double> totals_;
};

}  // namespace velt
