#include "kernels/contraction/contraction.h"

#include "foundation/element.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <random>
#include <string>
#include <vector>

namespace velt {
namespace {

// Elements of any of the three types, kept as such.
struct elements {
  VELTDataType type;
  std::vector<char> bytes;
  elements(VELTDataType t, size_t n) : type(t), bytes(n * element_bytes(t)) {}
  float get(ptrdiff_t i) const {
    float x = 0;
    with_type(type, [&]<class T>(std::type_identity<T>) { x = to_float(reinterpret_cast<const T*>(bytes.data())[i]); });
    return x;
  }
  void set(ptrdiff_t i, float x) {
    if (type == VELTDataTypeFloat16) reinterpret_cast<half*>(bytes.data())[i] = to_half(x);
    else if (type == VELTDataTypeBFloat16) reinterpret_cast<bf16*>(bytes.data())[i] = to_bf16(x);
    else reinterpret_cast<float*>(bytes.data())[i] = x;
  }
  void fill(std::mt19937& random) {
    for (size_t i = 0; i < bytes.size() / element_bytes(type); ++i)
      set(static_cast<ptrdiff_t>(i), static_cast<float>(random() % 2001) / 1000 - 1);
  }
};

// The definition, position by position.
void reference(const contraction_terms& t, elements& out, const elements& a, const elements& b) {
  for_each_run(t.kept, all_runs(t.kept), [&](const auto& at, size_t) {
    float sum = 0;
    for_each_run(t.summed, all_runs(t.summed), [&](const auto& from, size_t) {
      sum += a.get(at[1] + from[0]) * b.get(at[2] + from[1]);
      if (t.half_sums) sum = to_float(to_half(sum));
    });
    const float alpha = t.half_sums ? to_float(to_half(t.alpha)) : t.alpha;
    out.set(at[0], sum * alpha + (t.accumulate ? out.get(at[0]) : 0.0f));
  });
}

// Compares the results for random tensors with so many elements.
void expect_definition(const contraction_terms& t, const std::array<size_t, 3>& sizes, std::mt19937& random) {
  elements out(t.out_type, sizes[0]), a(t.a_type, sizes[1]), b(t.b_type, sizes[2]);
  for (elements* each : {&out, &a, &b}) each->fill(random);
  elements expected = out;
  reference(t, expected, a, b);
  for (const size_t threads : {1, 5}) {
    elements result = out;
    ASSERT_EQ(contract(t, result.bytes.data(), a.bytes.data(), b.bytes.data(), threads), 0);
    for (size_t i = 0; i < sizes[0]; ++i)
      ASSERT_EQ(result.get(static_cast<ptrdiff_t>(i)), expected.get(static_cast<ptrdiff_t>(i))) << "element " << i;
  }
}

// Random index sets: every index is in some of the three tensors, with strides of a random order of dimensions.
TEST(Contraction, EqualsItsDefinition) {
  std::mt19937 random(21);
  const VELTDataType types[] = {VELTDataTypeFloat32, VELTDataTypeFloat16, VELTDataTypeBFloat16};
  for (int round = 0; round < 400; ++round) {
    contraction_terms terms;
    terms.half_sums = random() % 8 == 0;
    for (VELTDataType* type : {&terms.out_type, &terms.a_type, &terms.b_type})
      *type = terms.half_sums ? types[1] : types[random() % 3];
    terms.alpha = random() % 2 ? 1.0f : 0.3f;
    terms.accumulate = random() % 2;
    struct index { size_t size; bool in[3]; ptrdiff_t stride[3]; };
    std::vector<index> indices;
    for (size_t k = 0; k < 1 + random() % 5; ++k) {
      index i{
          1 + random() % (random() % 3 == 0 ? 40 : 5), {random() % 3 != 0, random() % 3 != 0, random() % 3 != 0}, {}};
      if (!i.in[1] && !i.in[2]) i.in[1] = true;
      indices.push_back(i);
    }
    std::array<size_t, 3> total = {1, 1, 1};
    for (size_t t = 0; t < 3; ++t) {
      std::vector<size_t> order(indices.size());
      for (size_t k = 0; k < order.size(); ++k) order[k] = k;
      std::shuffle(order.begin(), order.end(), random);
      for (const size_t k : order)
        if (indices[k].in[t]) indices[k].stride[t] = static_cast<ptrdiff_t>(total[t]), total[t] *= indices[k].size;
    }
    for (const index& i : indices)
      if (i.in[0]) terms.kept.add(i.size, {i.stride[0], i.stride[1], i.stride[2]});
      else terms.summed.add(i.size, {i.stride[1], i.stride[2]});
    SCOPED_TRACE(round);
    expect_definition(terms, total, random);
  }
}

// Neighbours in memory are not the first to be summed; the second operand may be one value that serves all.
TEST(Contraction, SumsAcrossMemory) {
  std::mt19937 random(5);
  constexpr ptrdiff_t rows = 3, i = 13, j = 11, k = 37, all = 2 * i * j * k;
  for (const VELTDataType type : {VELTDataTypeFloat32, VELTDataTypeFloat16})
    for (const ptrdiff_t moves : {0, 1}) {
      contraction_terms terms;
      terms.out_type = terms.b_type = VELTDataTypeFloat32, terms.a_type = type;
      terms.kept.add(rows, {1, all, 0});
      terms.summed.add(i, {j * k, k * moves});
      terms.summed.add(j, {k, i * k * moves});
      terms.summed.add(k, {1, moves});
      terms.summed.add(2, {i * j * k, i * j * k * moves});
      expect_definition(terms, {rows, rows * all, all}, random);
    }
}

// Each result has factors of its own: one pair of them, or long rows.
TEST(Contraction, ResultsThatShareNoFactor) {
  std::mt19937 random(9);
  constexpr ptrdiff_t rows = 45, items = 3;
  const struct { ptrdiff_t depth, a, b; } cases[] = {{1, 1, 1}, {1, 1, 0},       {1, 0, 1},
                                                     {1, 0, 0}, {131, 131, 131}, {131, 131, 1}};
  for (size_t round = 0; round < 2 * std::size(cases); ++round) {
    const auto& [depth, a_step, b_step] = cases[round / 2];
    contraction_terms terms;
    terms.out_type = terms.a_type = terms.b_type = round % 2 ? VELTDataTypeFloat16 : VELTDataTypeFloat32;
    terms.kept.add(rows, {1, a_step, b_step});
    terms.kept.add(items, {rows, rows * a_step + 1, rows * b_step + 1});
    if (depth > 1) terms.summed.add(depth, {1, 1});
    const auto size = static_cast<size_t>((rows * items + 1) * depth + items);
    SCOPED_TRACE(round);
    expect_definition(terms, {rows * items, size, size}, random);
  }
}

// A few results in a row, also with a gap behind them, or many.
TEST(Contraction, UnevenPieces) {
  std::mt19937 random(3);
  constexpr size_t depth = 5;
  const struct { size_t rows, columns, line; } cases[] = {
      {777, 1, 1}, {777, 3, 3}, {777, 8, 8}, {777, 5, 9}, {300, 270, 270}};
  for (const auto& [rows, columns, line] : cases)
    for (const bool accumulate : {false, true}) {
      contraction_terms terms;
      terms.out_type = terms.a_type = terms.b_type = VELTDataTypeFloat16;
      terms.accumulate = accumulate;
      terms.kept.add(columns, {1, 0, 1});
      terms.kept.add(rows, {static_cast<ptrdiff_t>(line), depth, 0});
      terms.summed.add(depth, {1, static_cast<ptrdiff_t>(columns)});
      SCOPED_TRACE(std::to_string(rows) + " x " + std::to_string(columns) + " in lines of " + std::to_string(line));
      expect_definition(terms, {rows * line, rows * depth, depth * columns}, random);
    }
}

TEST(Contraction, PositionsThatShareAResultAddUp) {
  std::mt19937 random(2);
  contraction_terms terms;
  terms.out_type = terms.a_type = terms.b_type = VELTDataTypeFloat32;
  terms.kept.add(4, {0, 1, 0});
  terms.kept.add(3, {1, 4, 1});
  const std::vector<float> a = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}, b = {1, 10, 100};
  for (const bool accumulate : {false, true}) {
    std::vector<float> out = {7, 7, 7};
    terms.accumulate = accumulate;
    ASSERT_EQ(contract(terms, out.data(), a.data(), b.data()), 0);
    const float old = accumulate ? 7 : 0;
    EXPECT_EQ(out, (std::vector<float>{10 + old, 260 + old, 4200 + old}));
  }
  // In 16 bits they are one sum, which would stop at 2048.
  terms.out_type = VELTDataTypeFloat16, terms.accumulate = false;
  terms.kept = {}, terms.kept.add(5000, {0, 1, 0});
  half sum;
  ASSERT_EQ(contract(terms, &sum, std::vector<float>(5000, 1).data(), b.data()), 0);
  EXPECT_EQ(to_float(sum), 5000);
}

// Small steps get lost in a sum that has grown large, but not in one that begins anew.
TEST(Contraction, LongSumsGoOnGrowing) {
  constexpr size_t depth = (1 << 20) + 16, most = 9;
  std::vector<float> a(depth * most, 1), b(depth * most);
  const struct { size_t results; ptrdiff_t b_step; } cases[] = {{1, 1}, {most, 1}, {most, 0}};
  for (const auto& [results, b_step] : cases) {      // each with a factor of its own, or all with the same one
    const auto n = static_cast<ptrdiff_t>(results), b_row = b_step ? n : 1;
    contraction_terms terms;
    terms.out_type = terms.a_type = terms.b_type = VELTDataTypeFloat32;
    terms.kept.add(results, {1, 1, b_step});
    terms.summed.add(depth, {n, b_row});
    std::fill(b.begin(), b.end(), 0.0f);
    for (ptrdiff_t i = 0; i < b_row; ++i) b[i] = 0x1p24f, b[(1 << 20) * b_row + i] = b[((1 << 20) + 8) * b_row + i] = 1;
    std::vector<float> out(results);
    ASSERT_EQ(contract(terms, out.data(), a.data(), b.data()), 0);
    EXPECT_EQ(out, std::vector<float>(results, 0x1p24f + 2));
  }
  EXPECT_EQ(dot_product(depth, VELTDataTypeFloat32, a.data(), VELTDataTypeFloat32, b.data()), 0x1p24f + 2);
}

TEST(Contraction, NothingToSum) {
  contraction_terms terms;
  terms.out_type = terms.a_type = terms.b_type = VELTDataTypeFloat32;
  terms.kept.add(2, {1, 1, 1});
  terms.summed.add(0, {1, 1});
  float out[] = {3, 3, 3};
  ASSERT_EQ(contract(terms, out, nullptr, nullptr), 0);
  EXPECT_EQ((std::array{out[0], out[1], out[2]}), (std::array{0.f, 0.f, 3.f}));
  terms.a_type = VELTDataTypeInt8;
  EXPECT_EQ(contract(terms, out, nullptr, nullptr), -1);
}

TEST(DotProduct, OfAnyTypesAndLength) {
  const VELTDataType types[] = {VELTDataTypeFloat32, VELTDataTypeFloat16, VELTDataTypeBFloat16};
  for (const VELTDataType x_type : types)
    for (const VELTDataType y_type : types)
      for (size_t n = 0; n < 35; ++n) {
        elements x(x_type, n), y(y_type, n);
        float expected = 0;                            // whole numbers, so that the order does not matter
        for (size_t i = 0; i < n; ++i) {
          const auto value = static_cast<float>(i % 7) - 3;
          x.set(static_cast<ptrdiff_t>(i), value), y.set(static_cast<ptrdiff_t>(i), value + 1);
          expected += value * (value + 1);
        }
        EXPECT_EQ(dot_product(n, x_type, x.bytes.data(), y_type, y.bytes.data()), expected) << n;
      }
  // Eight sums, joined as ((0 + 4) + (2 + 6)) + ((1 + 5) + (3 + 7)); what is left follows. One by one, the first 1
  // would be lost.
  const float ones[] = {1, 1, 1, 1, 1, 1, 1, 1, 1}, y[] = {1, 0x1p24f, 0, 0, 0, -0x1p24f, 0, 0, 1};
  EXPECT_EQ(dot_product(9, VELTDataTypeFloat32, ones, VELTDataTypeFloat32, y), 2);
}

}  // namespace
}  // namespace velt
