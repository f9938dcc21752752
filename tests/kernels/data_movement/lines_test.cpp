/*
 * Checks the line movers against plain byte loops on random layouts. Each test draws a layout,
 * builds the expected bytes from a random source, and then hands the same layout to every table
 * from each_build. Whole buffers are compared, and both start zeroed, so a nonzero byte written
 * into a gap is noticed. Fixed seeds make the runs repeatable.
 */
#include "kernels/data_movement/lines.h"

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
  constexpr ptrdiff_t room = 1 << 15;
  std::vector<std::byte> source(2 * room);
  for (std::byte& each : source) each = static_cast<std::byte>(random());
  // Steps can be negative, so reading starts in the middle, with room bytes on either side.
  const std::byte* const middle = source.data() + room;
  for (int run = 0; run < 5000; ++run) {
    // Each of the three can be 0, and then the destination must stay untouched.
    const auto bytes = static_cast<ptrdiff_t>(random() % 50 ? random() % 150 : random() % 6000),
               count = static_cast<ptrdiff_t>(random() % 40), rows = static_cast<ptrdiff_t>(random() % 4);
    const ptrdiff_t steps[] = {0, bytes, -bytes, 2 * bytes, 3 * bytes, 4 * bytes, bytes + 3},
                    step = steps[random() % std::size(steps)],
                    to_step = bytes + (random() % 3 ? 0 : 5), to_row = count * to_step + 7;
    // Skips layouts that do not fit. No piece starts further than |step| * (count + 2 * rows) from
    // the middle.
    if (rows * to_row > room || std::abs(step) * (count + 2 * rows) + bytes > room) continue;
    std::vector<std::byte> expected(room);
    for (ptrdiff_t r = 0; r < rows; ++r)
      for (ptrdiff_t i = 0; i < count; ++i)
        std::memcpy(&expected[static_cast<size_t>(r * to_row + i * to_step)], middle + (2 * r + i) * step,
                    static_cast<size_t>(bytes));
    // Rows start two steps apart in the source, so longer rows read some of the same pieces again.
    const piece_rows pieces{static_cast<size_t>(bytes), static_cast<size_t>(count), static_cast<size_t>(rows),
                            {step, 2 * step}, {to_step, to_row}};
    for (const line_movers* const movers : test::each_build(move_lines)) {
      std::vector<std::byte> moved(room);
      movers->rows(pieces, middle, moved.data());
      ASSERT_EQ(moved, expected) << bytes << " x " << count << " x " << rows << ", " << step << " to " << to_step;
    }
  }
}

// Rows of a few elements in any order, forwards and backwards, in memory that ends with them.
TEST(Lines, PutShortRowsInOrder) {
  std::mt19937 random(1);
  const auto below = [&](size_t n) { return static_cast<ptrdiff_t>(random() % n); };
  for (int run = 0; run < 5000; ++run) {
    const ptrdiff_t element = ptrdiff_t{1} << below(4), places = 16 / element, count = 1 + below(size_t(places)),
                    step = element * (1 + below(size_t(places))) * (below(2) ? 1 : -1), rows = 1 + below(150),
                    lines = 1 + below(3), gap = below(9);
    shuffled_rows shuffled{size_t(element), size_t(count * element), size_t(rows), step, {}, size_t(lines)};
    // The bytes of an element stay together: for 4-byte elements, a draw of 2 gives offsets 8 to
    // 11. Elements may be repeated.
    for (ptrdiff_t i = 0; i < count; ++i)
      for (ptrdiff_t k = 0, from = below(size_t(places)) * element; k < element; ++k)
        shuffled.from[i * element + k] = from + k;
    const auto [least, most] = std::minmax_element(shuffled.from, shuffled.from + count * element);
    // begin is the lowest offset read. For offsets 0 to 3, 3 rows, step -4 and gap 2, last and
    // begin are -8, and line is 3 + 1 + 0 + 8 + 2 = 14.
    const ptrdiff_t last = (rows - 1) * step, begin = *least + std::min<ptrdiff_t>(0, last),
                    line = *most + 1 + std::max<ptrdiff_t>(0, last) - begin + gap, row = rows * count * element + gap;
    shuffled.source_line = line, shuffled.destination_line = row;
    std::vector<std::byte> source(size_t(lines * line - gap)), expected(size_t(lines * row - gap));
    for (std::byte& each : source) each = static_cast<std::byte>(random());
    for (ptrdiff_t l = 0; l < lines; ++l)
      for (ptrdiff_t i = 0; i < rows * count * element; ++i)
        expected[size_t(l * row + i)] =
            source[size_t(l * line + i / (count * element) * step + shuffled.from[i % (count * element)] - begin)];
    for (const line_movers* const movers : test::each_build(move_lines)) {
      std::vector<std::byte> moved(expected.size());
      // Subtracting begin makes the lowest offset fall on the first byte of source.
      movers->shuffle(shuffled, source.data() - begin, moved.data());
      ASSERT_EQ(moved, expected) << rows << " rows of " << count << " x " << element << ", step " << step;
    }
  }
}

}  // namespace
}  // namespace velt
