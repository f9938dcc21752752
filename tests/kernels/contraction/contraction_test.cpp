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

// An array of fp32, fp16 or bf16 elements.
struct typed_array {
  VELTDataType type;
  std::vector<char> bytes;
  typed_array(VELTDataType t, size_t n) : type(t), bytes(n * element_bytes(t)) {}
  float get(ptrdiff_t i) const {
    float x = 0;
    dispatch_by_type(
        type, [&]<class T>(std::type_identity<T>) { x = to_float(reinterpret_cast<const T*>(bytes.data())[i]); });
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

// Computes a contraction by its definition: a loop over the elements of the result.
void compute_reference(const contraction_params& t, typed_array& out, const typed_array& a, const typed_array& b) {
  for_each_run(t.output_nest, all_runs(t.output_nest), [&](const auto& tensor_offsets, size_t) {
    float sum = 0;
    for_each_run(t.sum_nest, all_runs(t.sum_nest), [&](const auto& input_offsets, size_t) {
      sum += a.get(tensor_offsets[1] + input_offsets[0]) * b.get(tensor_offsets[2] + input_offsets[1]);
      if (t.fp16_sums) sum = to_float(to_half(sum));
    });
    const float alpha = t.fp16_sums ? to_float(to_half(t.alpha)) : t.alpha;
    out.set(tensor_offsets[0], sum * alpha + (t.accumulate ? out.get(tensor_offsets[0]) : 0.0f));
  });
}

// Compares the result for random tensors with the reference. `sizes` are the numbers of elements of the output, a and
// b.
void expect_reference_result(const contraction_params& t, const std::array<size_t, 3>& sizes, std::mt19937& random) {
  typed_array out(t.out_type, sizes[0]), a(t.a_type, sizes[1]), b(t.b_type, sizes[2]);
  for (typed_array* array : {&out, &a, &b}) array->fill(random);
  typed_array expected = out;
  compute_reference(t, expected, a, b);
  for (const size_t threads : {1, 5}) {
    typed_array result = out;
    ASSERT_EQ(contract(t, result.bytes.data(), a.bytes.data(), b.bytes.data(), threads), 0);
    for (size_t i = 0; i < sizes[0]; ++i)
      ASSERT_EQ(result.get(static_cast<ptrdiff_t>(i)), expected.get(static_cast<ptrdiff_t>(i))) << "element " << i;
  }
}

// Random indices, each of which appears in some of the tensors. The order of dimensions in memory is random, too.
TEST(Contraction, EqualsItsDefinition) {
  std::mt19937 random(21);
  const VELTDataType types[] = {VELTDataTypeFloat32, VELTDataTypeFloat16, VELTDataTypeBFloat16};
  for (int repetition = 0; repetition < 400; ++repetition) {
    contraction_params terms;
    terms.fp16_sums = random() % 8 == 0;
    for (VELTDataType* type : {&terms.out_type, &terms.a_type, &terms.b_type})
      *type = terms.fp16_sums ? types[1] : types[random() % 3];
    terms.alpha = random() % 2 ? 1.0f : 0.3f;
    terms.accumulate = random() % 2;
    struct index { size_t size; bool appears_in[3]; ptrdiff_t stride[3]; };
    std::vector<index> indices;
    for (size_t k = 0; k < 1 + random() % 5; ++k) {
      index i{
          1 + random() % (random() % 3 == 0 ? 40 : 5), {random() % 3 != 0, random() % 3 != 0, random() % 3 != 0}, {}};
      if (!i.appears_in[1] && !i.appears_in[2]) i.appears_in[1] = true;
      indices.push_back(i);
    }
    std::array<size_t, 3> element_counts = {1, 1, 1};
    for (size_t t = 0; t < 3; ++t) {
      std::vector<size_t> order(indices.size());
      for (size_t k = 0; k < order.size(); ++k) order[k] = k;
      std::shuffle(order.begin(), order.end(), random);
      for (const size_t k : order)
        if (indices[k].appears_in[t])
          indices[k].stride[t] = static_cast<ptrdiff_t>(element_counts[t]), element_counts[t] *= indices[k].size;
    }
    for (const index& i : indices)
      if (i.appears_in[0]) terms.output_nest.add_dimension(i.size, {i.stride[0], i.stride[1], i.stride[2]});
      else terms.sum_nest.add_dimension(i.size, {i.stride[1], i.stride[2]});
    SCOPED_TRACE(repetition);
    expect_reference_result(terms, element_counts, random);
  }
}

// The order of the sums isn't the order in memory. The second operand may be a single element that is broadcast.
TEST(Contraction, SumsAcrossMemory) {
  std::mt19937 random(5);
  constexpr ptrdiff_t rows = 3, i = 13, j = 11, k = 37, depth = 2 * i * j * k;
  for (const VELTDataType type : {VELTDataTypeFloat32, VELTDataTypeFloat16})
    for (const ptrdiff_t b_step : {0, 1}) {
      contraction_params terms;
      terms.out_type = terms.b_type = VELTDataTypeFloat32, terms.a_type = type;
      terms.output_nest.add_dimension(rows, {1, depth, 0});
      terms.sum_nest.add_dimension(i, {j * k, k * b_step});
      terms.sum_nest.add_dimension(j, {k, i * k * b_step});
      terms.sum_nest.add_dimension(k, {1, b_step});
      terms.sum_nest.add_dimension(2, {i * j * k, i * j * k * b_step});
      expect_reference_result(terms, {rows, rows * depth, depth}, random);
    }
}

// Each result is a dot product of its own, with one product or many. There are more rows and terms than kernels compute
// at a time, and the last rows don't fill a vector.
TEST(Contraction, ResultsThatShareNoFactor) {
  std::mt19937 random(9);
  constexpr ptrdiff_t rows = 165, items = 3;
  const struct { ptrdiff_t depth, a, b; } cases[] = {{1, 1, 1}, {1, 1, 0},       {1, 0, 1},
                                                     {1, 0, 0}, {131, 131, 131}, {131, 131, 1},
                                                     {131, 1, 1}, {131, 1, 0},     {131, 1024, 1024}};
  for (size_t repetition = 0; repetition < 2 * std::size(cases); ++repetition) {
    const auto& [depth, a_step, b_step] = cases[repetition / 2];
    contraction_params terms;
    terms.out_type = terms.a_type = terms.b_type = repetition % 2 ? VELTDataTypeFloat16 : VELTDataTypeFloat32;
    terms.output_nest.add_dimension(rows, {1, a_step, b_step});
    terms.output_nest.add_dimension(items, {rows, rows * a_step + 1, rows * b_step + 1});
    if (depth > 1) terms.sum_nest.add_dimension(depth, {1, 1});
    const auto size = static_cast<size_t>((rows * items + 1) * std::max(depth, a_step) + items);
    SCOPED_TRACE(repetition);
    expect_reference_result(terms, {rows * items, size, size}, random);
  }
}

// Color conversions: a small matrix times planes of pixels. Matrix products add from 4 terms on in another order.
TEST(Contraction, ShortSumsOfPlanes) {
  std::mt19937 random(4);
  constexpr ptrdiff_t pixels = 48;
  constexpr size_t max_size = 5 * pixels;
  for (const ptrdiff_t results : {1, 3})
    for (const ptrdiff_t planes : {2, 3, 4, 5}) {
      contraction_params terms;
      terms.out_type = terms.a_type = terms.b_type = VELTDataTypeFloat32;
      terms.output_nest.add_dimension(pixels, {1, 0, 1});
      terms.output_nest.add_dimension(results, {pixels, planes, 0});
      terms.sum_nest.add_dimension(planes, {1, pixels});
      expect_reference_result(terms, {max_size, max_size, max_size}, random);
    }
}

// Rows with few results, also with gaps between them, and rows with many results.
TEST(Contraction, UnevenPieces) {
  std::mt19937 random(3);
  constexpr size_t depth = 5;
  const struct { size_t rows, columns, row_stride; } cases[] = {
      {777, 1, 1}, {777, 3, 3}, {777, 8, 8}, {777, 5, 9}, {300, 270, 270}};
  for (const auto& [rows, columns, row_stride] : cases)
    for (const bool accumulate : {false, true}) {
      contraction_params terms;
      terms.out_type = terms.a_type = terms.b_type = VELTDataTypeFloat16;
      terms.accumulate = accumulate;
      terms.output_nest.add_dimension(columns, {1, 0, 1});
      terms.output_nest.add_dimension(rows, {static_cast<ptrdiff_t>(row_stride), depth, 0});
      terms.sum_nest.add_dimension(depth, {1, static_cast<ptrdiff_t>(columns)});
      SCOPED_TRACE(std::to_string(rows) + " x " + std::to_string(columns) + " in lines of " +
                   std::to_string(row_stride));
      expect_reference_result(terms, {rows * row_stride, rows * depth, depth * columns}, random);
    }
}

TEST(Contraction, PositionsThatShareAResultAddUp) {
  std::mt19937 random(2);
  contraction_params terms;
  terms.out_type = terms.a_type = terms.b_type = VELTDataTypeFloat32;
  terms.output_nest.add_dimension(4, {0, 1, 0});
  terms.output_nest.add_dimension(3, {1, 4, 1});
  const std::vector<float> a = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}, b = {1, 10, 100};
  for (const bool accumulate : {false, true}) {
    std::vector<float> out = {7, 7, 7};
    terms.accumulate = accumulate;
    ASSERT_EQ(contract(terms, out.data(), a.data(), b.data()), 0);
    const float initial = accumulate ? 7 : 0;
    EXPECT_EQ(out, (std::vector<float>{10 + initial, 260 + initial, 4200 + initial}));
  }
  // The products for one result are added in fp32. A sum in fp16 would stop at 2048.
  terms.out_type = VELTDataTypeFloat16, terms.accumulate = false;
  terms.output_nest = {}, terms.output_nest.add_dimension(5000, {0, 1, 0});
  half sum;
  ASSERT_EQ(contract(terms, &sum, std::vector<float>(5000, 1).data(), b.data()), 0);
  EXPECT_EQ(to_float(sum), 5000);
}

// A large sum would absorb small products. After 2^20 products a new partial sum begins, which keeps them.
TEST(Contraction, LongSumsGoOnGrowing) {
  constexpr size_t depth = (1 << 20) + 16, max_results = 9;
  std::vector<float> a(depth * max_results, 1), b(depth * max_results);
  const struct { size_t results; ptrdiff_t b_step; } cases[] = {{1, 1}, {max_results, 1}, {max_results, 0}};
  for (const auto& [results, b_step] : cases) {      // each result has its own factors b, or all share them
    const auto n = static_cast<ptrdiff_t>(results), b_row = b_step ? n : 1;
    contraction_params terms;
    terms.out_type = terms.a_type = terms.b_type = VELTDataTypeFloat32;
    terms.output_nest.add_dimension(results, {1, 1, b_step});
    terms.sum_nest.add_dimension(depth, {n, b_row});
    std::fill(b.begin(), b.end(), 0.0f);
    for (ptrdiff_t i = 0; i < b_row; ++i) b[i] = 0x1p24f, b[(1 << 20) * b_row + i] = b[((1 << 20) + 8) * b_row + i] = 1;
    std::vector<float> out(results);
    ASSERT_EQ(contract(terms, out.data(), a.data(), b.data()), 0);
    EXPECT_EQ(out, std::vector<float>(results, 0x1p24f + 2));
  }
  EXPECT_EQ(dot_product(depth, VELTDataTypeFloat32, a.data(), VELTDataTypeFloat32, b.data()), 0x1p24f + 2);
}

// The partial sums of a single result are computed several at a time, but added in order.
TEST(Contraction, LongSumHasPartialSums) {
  constexpr size_t part_length = 1 << 16, part_count = 11, rest = 100, depth = part_length * part_count + rest;
  std::mt19937 random(4);
  typed_array a(VELTDataTypeFloat32, depth), b(VELTDataTypeFloat32, depth);
  a.fill(random);
  b.fill(random);
  float total = 0;
  for (size_t first = 0; first < depth; first += part_length) {
    float sum = 0;
    for (size_t i = first; i < std::min(depth, first + part_length); ++i)
      sum += a.get(static_cast<ptrdiff_t>(i)) * b.get(static_cast<ptrdiff_t>(i));
    total += sum;
  }
  contraction_params terms;
  terms.out_type = terms.a_type = terms.b_type = VELTDataTypeFloat32;
  terms.sum_nest.add_dimension(depth, {1, 1});
  float out = 0;
  ASSERT_EQ(contract(terms, &out, a.bytes.data(), b.bytes.data()), 0);
  EXPECT_EQ(out, total);
}

TEST(Contraction, NothingToSum) {
  contraction_params terms;
  terms.out_type = terms.a_type = terms.b_type = VELTDataTypeFloat32;
  terms.output_nest.add_dimension(2, {1, 1, 1});
  terms.sum_nest.add_dimension(0, {1, 1});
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
        typed_array x(x_type, n), y(y_type, n);
        float expected = 0;                            // integers, so the order of additions doesn't matter
        for (size_t i = 0; i < n; ++i) {
          const auto value = static_cast<float>(i % 7) - 3;
          x.set(static_cast<ptrdiff_t>(i), value), y.set(static_cast<ptrdiff_t>(i), value + 1);
          expected += value * (value + 1);
        }
        EXPECT_EQ(dot_product(n, x_type, x.bytes.data(), y_type, y.bytes.data()), expected) << n;
      }
  // There are eight partial sums, added as ((0 + 4) + (2 + 6)) + ((1 + 5) + (3 + 7)). The remaining products follow. In
  // a single sum, the first 1 would be lost.
  const float ones[] = {1, 1, 1, 1, 1, 1, 1, 1, 1}, y[] = {1, 0x1p24f, 0, 0, 0, -0x1p24f, 0, 0, 1};
  EXPECT_EQ(dot_product(9, VELTDataTypeFloat32, ones, VELTDataTypeFloat32, y), 2);
}

}  // namespace
}  // namespace velt
