// Fills tensors with random values on several threads. Each chunk of a tensor uses the same random words as on a single
// thread, so results don't depend on the number of threads.
#pragma once

#include "foundation/filter.h"
#include "foundation/layout.h"
#include "foundation/work_split.h"
#include "kernels/random/stream.h"

#include <algorithm>

namespace velt {

// Returns a loop nest over the contiguous runs of a tensor, which are called rows here. The last dimension is the
// innermost loop.
inline loop_nest<1> make_row_nest(const view& out) {
  loop_nest<1> nest = canonical_split_contiguous(out);
  std::reverse(nest.size.begin(), nest.size.begin() + nest.rank);
  std::reverse(nest.stride[0].begin(), nest.stride[0].begin() + nest.rank);
  return nest;
}

// Fills all rows of a tensor with random values, and advances `stream`. A row is a range of contiguous elements.
// `filler.count_words(n)` returns how many random words the first n elements of a row use. `filler.fill` writes
// elements. Rows are split at multiples of 64 elements, unless `must_run_in_order` is set.
template <class Filler> void fill_rows(random_stream& stream, const view& out, size_t threads, const Filler& filler) {
  const loop_nest<1> nest = make_row_nest(out);
  const size_t row_count = nest.run_count(), row_length = nest.run_length;
  if (row_count == 0) return;
  // Each chunk consists of whole rows, or is a part of a single long row.
  work_split split = make_single_chunk(row_count, row_length);
  constexpr size_t elements_per_chunk = 16384;
  if (!filler.must_run_in_order && threads != 1 && row_count * row_length > elements_per_chunk) {
    split.parallel = true;
    split.runs_per_chunk = std::max<size_t>(1, elements_per_chunk / row_length);
    split.run_chunk_length = std::min(row_length, elements_per_chunk);
  }
  random_stream final_stream = stream;           // the stream after the last element
  for_each_chunk(split, row_length, threads, [&](range chunk_rows, size_t first_column, size_t column_count) {
    random_stream chunk_stream = stream;
    chunk_stream.skip_words(chunk_rows.begin * filler.count_words(row_length) + filler.count_words(first_column));
    for_each_run(nest, chunk_rows, [&](const auto& row_offsets, size_t) {
      filler.fill(chunk_stream, column_count, element_ptr(out, row_offsets[0] + static_cast<ptrdiff_t>(first_column)));
    });
    const bool is_last_chunk = chunk_rows.end == row_count && first_column + column_count == row_length;
    if (is_last_chunk) final_stream = chunk_stream;
  });
  stream = final_stream;
}

}  // namespace velt
