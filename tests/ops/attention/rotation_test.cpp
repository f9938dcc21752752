/*
 * Runs the rotation kernel in hand-made graphs of a single call. One test fills the input and both
 * tables with random numbers and recomputes each result from its pair; the other offers tables
 * whose shapes don't fit and expects the run to fail.
 */
#include "tests/graph/runtime/test_context.h"

#include <gtest/gtest.h>

#include <random>

namespace velt::test {
namespace {

constexpr uint32_t rotation_kernel = 0x1d72;

// Rows of 2 x 30 elements, which aren't a multiple of any vector length. The two table entries of a pair differ.
template <class T> void expect_rotated_rows(size_t rows) {
  constexpr size_t length = 60;
  std::mt19937 generator(1);
  std::vector<T> x(rows * length), cos(length), sin(length), z(rows * length);
  for (auto* values : {&x, &cos, &sin})
    for (T& value : *values) value = from_float<T>(std::uniform_real_distribution(-1.0f, 1.0f)(generator));
  HandMadeGraph graph;
  const auto n = static_cast<int64_t>(rows);
  auto *out = graph.output("z", data_type_of<T>, {n, 2, 30}), *in = graph.input("x", data_type_of<T>, {n, 2, 30});
  graph.call(rotation_kernel, {out}, {in, graph.constant<T>({2, 30}, cos), graph.constant<T>({2, 30}, sin)});
  ASSERT_EQ(graph.run({z.data(), x.data()}), 0);
  const auto round_to_type = [](float value) { return to_float(from_float<T>(value)); };
  for (size_t i = 0; i < z.size(); ++i) {
    const size_t j = i % length;
    // i ^ 1 is the other element of the pair: 0 and 1 are partners, as are 2 and 3. Even elements
    // get their partner negated. Rows have an even length, so pairs never cross them.
    const float partner = (i % 2 ? 1.0f : -1.0f) * to_float(x[i ^ 1]);
    // Both products and the sum are rounded to T separately, and the comparison is exact, so a
    // kernel that skipped one of these roundings would differ in some last bits.
    const float expected =
        round_to_type(round_to_type(to_float(x[i]) * to_float(cos[j])) + round_to_type(partner * to_float(sin[j])));
    ASSERT_EQ(to_float(z[i]), expected) << i;
  }
}

TEST(Rotation, TurnsPairsAndRoundsEveryStep) {
  expect_rotated_rows<float>(3);
  expect_rotated_rows<half>(3);
  expect_rotated_rows<half>(3001);             // enough rows for several threads
}

TEST(Rotation, RefusesTablesThatDoNotFit) {
  const std::vector<std::vector<int64_t>> cos = {{8}, {4}, {3, 8}, {2, 8}}, sin = {{4}, {4}, {3, 8}, {1, 2, 8}};
  for (size_t i = 0; i < cos.size(); ++i) {
    HandMadeGraph graph;
    auto *out = graph.output("z", VELTDataTypeFloat32, {2, 8}), *in = graph.input("x", VELTDataTypeFloat32, {2, 8});
    graph.call(rotation_kernel, {out}, {in, graph.constant<float>(cos[i], std::vector<float>(24)),
                                 graph.constant<float>(sin[i], std::vector<float>(24))});
    std::vector<float> x(16), z(16);
    EXPECT_EQ(graph.run({z.data(), x.data()}), -1) << i;
  }
}

}  // namespace
}  // namespace velt::test
