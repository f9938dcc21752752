/*
 * Compares the segment copy kernels with simple loops over random strides, sizes and permutations.
 * The loops write the expected destination first; then each table from get_runnable_tables gets
 * the same description and source, and its output must match in full, including the zeros between
 * segments. One test copies whole segments, the other rearranges elements within rows of up to 16
 * bytes.
 */
#include "kernels/data_movement/segment_copy.h"

#include "tests/support/each_build.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <vector>

namespace velt {
namespace {

TEST(Lines, MoveTheirPiecesAndNothingElse) {
  std::mt19937 random(1);
  constexpr ptrdiff_t capacity = 1 << 15;
  std::vector<std::byte> source(2 * capacity);
  for (std::byte& each : source) each = static_cast<std::byte>(random());
  const std::byte* const middle = source.data() + capacity;
  for (int repetition = 0; repetition < 5000; ++repetition) {
    // About one run in 50 draws from sizes up to 5999 bytes, the others stay below 150. Zero
    // bytes, segments or rows are possible and must write nothing.
    const auto bytes = static_cast<ptrdiff_t>(random() % 50 ? random() % 150 : random() % 6000),
               count = static_cast<ptrdiff_t>(random() % 40), rows = static_cast<ptrdiff_t>(random() % 4);
    // Stride 0 reads one segment repeatedly, and a negative stride reads backwards. The
    // destination has 5 spare bytes after each segment in about a third of the runs, and 7 more
    // after each row.
    const ptrdiff_t strides[] = {0, bytes, -bytes, 2 * bytes, 3 * bytes, 4 * bytes, bytes + 3},
                    source_stride = strides[random() % std::size(strides)],
                    destination_stride = bytes + (random() % 3 ? 0 : 5),
                    destination_row_stride = count * destination_stride + 7;
    // Keeps both buffers large enough. Segments of 5000 bytes with stride 20000, for example, pass
    // only if count + 2 * rows is at most 1.
    if (rows * destination_row_stride > capacity || std::abs(source_stride) * (count + 2 * rows) + bytes > capacity)
      continue;
    std::vector<std::byte> expected(capacity);
    for (ptrdiff_t r = 0; r < rows; ++r)
      for (ptrdiff_t i = 0; i < count; ++i)
        std::memcpy(&expected[static_cast<size_t>(r * destination_row_stride + i * destination_stride)],
                    middle + (2 * r + i) * source_stride, static_cast<size_t>(bytes));
    const segment_rows pieces{static_cast<size_t>(bytes), static_cast<size_t>(count), static_cast<size_t>(rows),
                            {source_stride, 2 * source_stride}, {destination_stride, destination_row_stride}};
    for (const segment_copy_kernels* const movers : test::get_runnable_tables(segment_copy_table)) {
      // A new zeroed buffer for each table, so no table can pass with the bytes that another one
      // wrote.
      std::vector<std::byte> result(capacity);
      movers->copy_rows(pieces, middle, result.data());
      ASSERT_EQ(result, expected) << bytes << " x " << count << " x " << rows << ", " << source_stride << " to "
                                  << destination_stride;
    }
  }
}

// Permutes the elements of short rows, with positive and negative strides. The buffers end with the last row, so reads
// beyond it are detected.
TEST(Lines, PutShortRowsInOrder) {
  std::mt19937 random(1);
  const auto random_below = [&](size_t n) { return static_cast<ptrdiff_t>(random() % n); };
  for (int repetition = 0; repetition < 5000; ++repetition) {
    // Elements have 1, 2, 4 or 8 bytes. With 4 bytes, a row has up to 4 elements and row_step is
    // 4, 8, 12 or 16 in either direction.
    const ptrdiff_t element = ptrdiff_t{1} << random_below(4), max_elements = 16 / element,
                    count = 1 + random_below(size_t(max_elements)),
                    row_step = element * (1 + random_below(size_t(max_elements))) * (random_below(2) ? 1 : -1),
                    rows = 1 + random_below(150), lines = 1 + random_below(3), gap = random_below(9);
    row_permutation shuffled{size_t(element), size_t(count * element), size_t(rows), row_step, {}, size_t(lines)};
    for (ptrdiff_t i = 0; i < count; ++i)
      for (ptrdiff_t k = 0, byte = random_below(size_t(max_elements)) * element; k < element; ++k)
        shuffled.source_offsets[i * element + k] = byte + k;
    const auto [min_offset, max_offset] =
        std::minmax_element(shuffled.source_offsets, shuffled.source_offsets + count * element);
    // The stride covers the span from the lowest to the highest byte read, plus the gap. For
    // offsets 4 to 7, 3 rows, row_step 8 and gap 1, begin is 4 and line_stride is 7 + 1 + 16 - 4 +
    // 1 = 21.
    const ptrdiff_t last_row_offset = (rows - 1) * row_step,
                    begin = *min_offset + std::min<ptrdiff_t>(0, last_row_offset),
                    line_stride = *max_offset + 1 + std::max<ptrdiff_t>(0, last_row_offset) - begin + gap,
                    row_bytes = rows * count * element + gap;
    shuffled.source_batch_stride = line_stride, shuffled.destination_batch_stride = row_bytes;
    std::vector<std::byte> source(size_t(lines * line_stride - gap)), expected(size_t(lines * row_bytes - gap));
    for (std::byte& each : source) each = static_cast<std::byte>(random());
    // i / (count * element) is the row and the remainder is the byte in it. Bytes in the gap
    // between lines keep their zeros.
    for (ptrdiff_t l = 0; l < lines; ++l)
      for (ptrdiff_t i = 0; i < rows * count * element; ++i)
        expected[size_t(l * row_bytes + i)] = source[size_t(l * line_stride + i / (count * element) * row_step +
                                                            shuffled.source_offsets[i % (count * element)] - begin)];
    for (const segment_copy_kernels* const movers : test::get_runnable_tables(segment_copy_table)) {
      std::vector<std::byte> result(expected.size());
      movers->permute_rows(shuffled, source.data() - begin, result.data());
      ASSERT_EQ(result, expected) << rows << " rows of " << count << " x " << element << ", step " << row_step;
    }
  }
}

}  // namespace
}  // namespace velt
