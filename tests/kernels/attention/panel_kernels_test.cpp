/*
 * Runs small panels through every kernel table that get_runnable_tables returns and compares the
 * results with numbers worked out for fp16 rounding. A panel interleaves panel_rows rows, so
 * helpers place one row of test data in it and read that row back after a kernel has changed the
 * panel in place. The last test takes a single row of scores and compares it with a softmax in
 * double precision.
 */
#include "kernels/attention/panel_kernels.h"
#include "tests/support/each_build.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

namespace velt::test {
namespace {

constexpr float infinity = std::numeric_limits<float>::infinity(), nan = std::numeric_limits<float>::quiet_NaN();

// Returns a panel whose row 5 is `row`; its other rows are zeros.
std::vector<float> make_panel(const std::vector<float>& row) {
  // Columns are contiguous: element c of row r is at c * panel_rows + r.
  std::vector<float> panel(panel_rows * row.size());
  for (size_t c = 0; c < row.size(); ++c) panel[c * panel_rows + 5] = row[c];
  return panel;
}
std::vector<float> panel_row(const std::vector<float>& panel, size_t row = 5) {
  std::vector<float> result;
  for (size_t c = row; c < panel.size(); c += panel_rows) result.push_back(panel[c]);
  return result;
}

TEST(PanelKernels, SoftmaxGivesTheseHalves) {
  // A scale of 0 stands for a null pointer. The scores near -17.33 lie on both sides of ln(2^-25)
  // = -17.3287, half of the smallest fp16 number: above it the weight rounds up to 2^-24, below it
  // to 0. The scaled score 60000 * 2 exceeds the fp16 maximum of 65504, so that row becomes NaN.
  const struct { std::vector<float> scores; float scale; std::vector<float> weights; } cases[] = {
      {{1, 2, 3}, 0, {0.090087890625f, 0.24462890625f, 0.6650390625f}},
      {{8, 16, 24}, 0.125f, {0.090087890625f, 0.24462890625f, 0.6650390625f}},
      {{1, 2, 3}, -1, {0.6650390625f, 0.24462890625f, 0.090087890625f}},
      {{7, 7, 7}, 0, {0.333251953125f, 0.333251953125f, 0.333251953125f}},
      {{1, nan, 2}, 0, {0.26904296875f, 0, 0.73095703125f}},
      {{-17.328125f, 0}, 0, {0x1p-24f, 1}},
      {{-17.34375f, 0}, 0, {0, 1}},
      {{-200}, 0, {1}},
      {{-infinity, -infinity}, 0, {nan, nan}},
      {{60000, 1}, 2, {nan, nan}},
  };
  for (const panel_kernels* kernels : get_runnable_tables(panel_table))
    for (const auto& [scores, scale, weights] : cases) {
      std::vector<float> panel = make_panel(scores);
      kernels->softmax_rows(panel.data(), scores.size(), scale != 0 ? &scale : nullptr);
      const std::vector<float> row = panel_row(panel), other_row = panel_row(panel, 6);
      for (size_t i = 0; i < row.size(); ++i) {
        if (std::isnan(weights[i])) EXPECT_TRUE(std::isnan(row[i])) << i;
        else EXPECT_EQ(row[i], weights[i]) << i;
        // Row 6 holds zeros, so its weights are 1 / n even when row 5 becomes NaN.
        EXPECT_EQ(other_row[i], to_float(to_half(1.0f / static_cast<float>(row.size()))));
      }
    }
}

TEST(PanelKernels, StepsRoundToHalves) {
  for (const panel_kernels* kernels : get_runnable_tables(panel_table)) {
    std::vector<float> panel = make_panel({1, 1, 1, 1});
    const half scale[] = {to_half(1.0f), to_half(2.0f), to_half(0.5f), to_half(-1.0f)};
    // The 1 joins the sum of the squares: (4 + 1) / 4 = 1.25, and 1 / sqrt(1.25) = 0.8944 is
    // 0.89453125 in fp16.
    kernels->rms_normalize_rows(panel.data(), 4, scale, 1);
    EXPECT_EQ(panel_row(panel), std::vector<float>({0.89453125f, 1.7890625f, 0.447265625f, -0.89453125f}));

    panel = make_panel({3, 0.1f});
    // There is one gate per row. A gate of 0 halves its row, as the logistic function of 0 is 0.5.
    float gates[panel_rows] = {};
    kernels->scale_rows_by_gates(panel.data(), 2, gates);
    EXPECT_EQ(panel_row(panel), std::vector<float>({1.5f, to_float(to_half(0.05f))}));
    gates[5] = -104;
    kernels->scale_rows_by_gates(panel.data(), 2, gates);
    EXPECT_EQ(panel_row(panel), std::vector<float>({0, 0}));

    // Each table holds two columns of 32 rows: one column for each element of a pair.
    const auto rotate = [&](std::vector<float> row, const std::vector<float>& cos, const std::vector<float>& sin,
                            float factor) {
      std::vector<half> tables[2] = {std::vector<half>(2 * panel_rows), std::vector<half>(2 * panel_rows)};
      for (size_t c = 0; c < 2; ++c) tables[0][c * 32 + 5] = to_half(cos[c]), tables[1][c * 32 + 5] = to_half(sin[c]);
      panel = make_panel(row);
      kernels->rotate_rows(panel.data(), 2, tables[0].data(), tables[1].data(), panel_rows, factor);
      return panel_row(panel);
    };
    EXPECT_EQ(rotate({1, 2}, {0.5f, 0.5f}, {0.25f, 0.25f}, 2), std::vector<float>({0, 2.5f}));
    // The product 7 * 0.7998 = 5.5986 is rounded to 5.59766 before the subtraction, which gives
    // -4.99609375. Rounding only at the end would give -5.
    EXPECT_EQ(rotate({1, 7}, {0.6f, 0.6f}, {0.8f, 0.8f}, 1), std::vector<float>({-4.99609375f, 5}));
    // The sine comes from the column of the element that it multiplies: -1 * 0.25 and 1 * 0.5.
    EXPECT_EQ(rotate({1, 1}, {0, 0}, {0.5f, 0.25f}, 1), std::vector<float>({-0.25f, 0.5f}));
  }
}

TEST(PanelKernels, RowsOfScoresBecomeWeights) {
  for (const panel_kernels* kernels : get_runnable_tables(panel_table))
    for (const size_t n : {1, 3, 16, 37}) {
      std::vector<float> scores(n);
      // After scaling, exp(-100) would be a subnormal fp32 number with few bits left. The
      // reference adds 200 to each score, which cancels in the quotient.
      for (size_t i = 0; i < n; ++i) scores[i] = -200 - static_cast<float>(i % 5);
      double sum = 0;
      for (const float x : scores) sum += std::exp(0.5 * (static_cast<double>(x) + 200));
      const std::vector<float> old_scores = scores;
      std::vector<half> weights(n);
      ASSERT_TRUE(kernels->softmax_row(weights.data(), scores.data(), n, 0.5f));
      for (size_t i = 0; i < n; ++i)
        EXPECT_NEAR(static_cast<double>(to_float(weights[i])),
                    std::exp(0.5 * (static_cast<double>(old_scores[i]) + 200)) / sum, 2e-3);
    }
}

}  // namespace
}  // namespace velt::test
