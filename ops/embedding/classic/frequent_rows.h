// Rows that very many positions of a batch name, such as those of frequent words. A running fp32 sum of their gradients
// stops growing: whenever a row has taken max_fp32_terms of them, its sum goes into totals in double precision.
#pragma once

#include "foundation/precise_sums.h"
#include "ops/embedding/classic/row_store.h"

#include <algorithm>

namespace velt {

class frequent_rows {
 public:
  // For a batch of so many positions, and rows of so many floats. Throws without memory.
  frequent_rows(size_t positions, size_t length, const filter_parameters& parameters)
      : length_(length), rows_(filter_allocator<entry>(parameters)),
        totals_(positions / max_fp32_terms * length, 0, rows_.get_allocator()) {
    rows_.reserve(positions / max_fp32_terms);
  }

  // Whenever a row has taken max_fp32_terms gradients.
  void flush_sums(float* row) {
    const auto known = std::ranges::find(rows_, row, &entry::row);
    const entry& each =
        known != rows_.end()
            ? *known
            : rows_.emplace_back(row, precise_sums(row, length_, totals_.data() + rows_.size() * length_));
    each.sums.flush_sums();
  }
  bool empty() const { return rows_.empty(); }
  void finish() const {
    for (const entry& each : rows_) each.sums.flush_sums(), each.sums.finish();
  }

 private:
  struct entry { float* row; precise_sums sums; };
  const size_t length_;
  filter_vector<entry> rows_;
  filter_vector<double> totals_;
};

}  // namespace velt
