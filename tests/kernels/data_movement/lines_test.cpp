#include "kernels/data_movement/lines.h"

#include "tests/support/each_build.h"

#include <gtest/gtest.h>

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
  const std::byte* const middle = source.data() + room;
  for (int run = 0; run < 5000; ++run) {
    const auto bytes = static_cast<ptrdiff_t>(random() % 50 ? random() % 150 : random() % 6000),
               count = static_cast<ptrdiff_t>(random() % 40), rows = static_cast<ptrdiff_t>(random() % 4);
    const ptrdiff_t steps[] = {0, bytes, -bytes, 2 * bytes, bytes + 3}, step = steps[random() % 5],
                    to_step = bytes + (random() % 3 ? 0 : 5), to_row = count * to_step + 7;
    if (rows * to_row > room || std::abs(step) * (count + 2 * rows) + bytes > room) continue;
    std::vector<std::byte> expected(room);
    for (ptrdiff_t r = 0; r < rows; ++r)
      for (ptrdiff_t i = 0; i < count; ++i)
        std::memcpy(&expected[static_cast<size_t>(r * to_row + i * to_step)], middle + (2 * r + i) * step,
                    static_cast<size_t>(bytes));
    const piece_rows pieces{static_cast<size_t>(bytes), static_cast<size_t>(count), static_cast<size_t>(rows),
                            {step, 2 * step}, {to_step, to_row}};
    for (const line_movers* const movers : test::each_build(move_lines)) {
      std::vector<std::byte> moved(room);
      movers->rows(pieces, middle, moved.data());
      ASSERT_EQ(moved, expected) << bytes << " x " << count << " x " << rows << ", " << step << " to " << to_step;
    }
  }
}

}  // namespace
}  // namespace velt
