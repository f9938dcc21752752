// How random fills are cut into pieces: each goes on at the word where a single run through the tensor would be, so
// that the result depends on no number of threads.
#pragma once

#include "foundation/filter.h"
#include "foundation/layout.h"
#include "kernels/random/stream.h"
#include "platform/parallel.h"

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
  const size_t rows = nest.rows(), length = nest.run, bytes = element_bytes(out.data_type);
  if (rows == 0) return;
  const auto at = [&](ptrdiff_t row, size_t element) {
    return static_cast<std::byte*>(out.data) + (row + static_cast<ptrdiff_t>(element)) * static_cast<ptrdiff_t>(bytes);
  };
  if (rule.must_run_in_order || threads == 1 || rows * length <= usual_piece)
    return for_each_run(nest, {0, rows}, [&](const auto& row, size_t n) { rule.write(stream, n, at(row[0], 0)); });

  const size_t parts = (length + usual_piece - 1) / usual_piece, together = std::max<size_t>(1, usual_piece / length);
  const size_t pieces = parts > 1 ? rows * parts : (rows + together - 1) / together;
  random_stream last = stream;
  parallel_apply(pieces, threads, [&](size_t i, size_t) {
    random_stream own = stream;
    const size_t row = parts > 1 ? i / parts : i * together, begin = i % parts * usual_piece,
                 end = std::min(length, begin + usual_piece);
    own.skip(row * rule.words(length) + rule.words(begin));
    for_each_run(nest, {row, std::min(rows, parts > 1 ? row + 1 : row + together)},
                 [&](const auto& offset, size_t) { rule.write(own, end - begin, at(offset[0], begin)); });
    if (i + 1 == pieces) last = own;
  });
  stream = last;
}

}  // namespace velt
