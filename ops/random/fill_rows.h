// How random fills are cut into pieces: each goes on at the word where a single run through the tensor would be, so
// that the result depends on no number of threads.
#pragma once

#include "foundation/filter.h"
#include "foundation/layout.h"
#include "foundation/work_split.h"
#include "kernels/random/stream.h"

#include <algorithm>

namespace velt {

// Rows of a tensor, the last dimension outside of them counting fastest.
inline loop_nest<1> random_rows(const view& out) {
  loop_nest<1> nest = canonical_split_contiguous(out);
  std::reverse(nest.size.begin(), nest.size.begin() + nest.rank);
  std::reverse(nest.stride[0].begin(), nest.stride[0].begin() + nest.rank);
  return nest;
}

// A rule says how many words the first n elements of a row take (`words`), and writes elements (`write`). Rows may be
// cut at multiples of 64 elements, unless it `must_run_in_order`.
template <class Rule> void fill_rows(random_stream& stream, const view& out, size_t threads, const Rule& rule) {
  constexpr size_t usual_piece = 16384;
  const loop_nest<1> nest = random_rows(out);
  const size_t rows = nest.run_count(), length = nest.run_length;
  if (rows == 0) return;
  work_split split = undivided(rows, length);
  if (!rule.must_run_in_order && threads != 1 && rows * length > usual_piece)
    split = {true, rows, std::max<size_t>(1, usual_piece / length), std::min(length, usual_piece)};
  random_stream last = stream;
  for_each_chunk(split, length, threads, [&](range some, size_t first, size_t count) {
    random_stream own = stream;
    own.skip(some.begin * rule.words(length) + rule.words(first));
    for_each_run(nest, some, [&](const auto& row, size_t) {
      rule.write(own, count, element_ptr(out, row[0] + static_cast<ptrdiff_t>(first)));
    });
    if (some.end == rows && first + count == length) last = own;
  });
  stream = last;
}

}  // namespace velt
