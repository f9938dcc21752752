/*
 * Compares matrix products with references that the tests compute. `expect_reference_result`
 * allows rounding errors around a sum in double, while `reference_sum` repeats an exact order of
 * fp32 additions, so that results can be compared bit by bit. On that basis
 * `check_every_algorithm` runs each algorithm that supports a product, and another test varies
 * layouts and thread counts. `check_batch` compares the items of a batch with single products.
 * Tensors start with a byte pattern in their memory, which reveals writes to the gaps between
 * columns.
 */
#include "kernels/gemm/gemm.h"

#include "foundation/element.h"
#include "kernels/gemm/product_algorithms.h"
#include "tests/support/page_end.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <random>
#include <vector>

namespace velt {
namespace {

// A matrix with its own memory. Gaps between columns have guard values.
struct tensor {
  std::vector<char> bytes;
  view v;

  // The columns are contiguous, or the rows if `transposed`, with `gap` unused elements between them.
  tensor(VELTDataType type, size_t rows, size_t columns, bool transposed = false, size_t gap = 0) {
    v.rank = 2;
    v.size[0] = rows;
    v.size[1] = columns;
    v.stride[transposed] = 1;
    v.stride[!transposed] = static_cast<ptrdiff_t>((transposed ? columns : rows) + gap);
    v.data_type = type;
    // The size includes the gap after the last column, so a write there stays inside the buffer
    // and can be detected. The extra element keeps the buffer from being empty when k is 0.
    bytes.assign((v.stride[!transposed] * (transposed ? rows : columns) + 1) * element_bytes(type), 0x55);
    // A copied tensor keeps this pointer to the source's memory. `get` and `set` use `bytes`
    // instead and thus work on the copy itself.
    v.data = bytes.data();
  }
  float get(size_t i, size_t j = 0) const { return read_element(v.stride[0] * i + v.stride[1] * j); }
  // The offset counts elements from the start of the buffer, not bytes.
  float read_element(size_t offset) const {
    float x = 0;
    dispatch_by_type(v.data_type, [&]<class T>(std::type_identity<T>) {
      x = to_float(reinterpret_cast<const T*>(bytes.data())[offset]);
    });
    return x;
  }
  // Rounds to the element type; types other than the two of 16 bits are written as fp32.
  void set(size_t i, size_t j, float x) {
    const size_t offset = v.stride[0] * i + v.stride[1] * j;
    if (v.data_type == VELTDataTypeFloat16) reinterpret_cast<half*>(bytes.data())[offset] = to_half(x);
    else if (v.data_type == VELTDataTypeBFloat16) reinterpret_cast<bf16*>(bytes.data())[offset] = to_bf16(x);
    else reinterpret_cast<float*>(bytes.data())[offset] = x;
  }
  // Goes by index in both layouts, so the same generator state gives the same matrix whether it is
  // transposed or not.
  void fill(std::mt19937& random) {
    std::uniform_real_distribution<float> value(-1, 1);
    for (size_t j = 0; j < v.size[1]; ++j)
      for (size_t i = 0; i < v.size[0]; ++i) set(i, j, value(random));
  }
};

// A is m by k, B is k by n and C is m by n. Cases are listed by position, so the order of the
// fields matters, and a `bias` type of 0 means no bias.
struct product_case {
  size_t m, n, k;
  bool a_transposed = false, b_transposed = false;
  float alpha = 1, beta = 0;
  VELTDataType a = VELTDataTypeFloat32, b = VELTDataTypeFloat32, c = VELTDataTypeFloat32, bias = 0;
  size_t gap = 0;
};

// Computes the product on one thread and checks each element of C within a tolerance, then checks
// that the gaps between its columns kept their bytes.
void expect_reference_result(const product_case& t) {
  std::mt19937 random(static_cast<unsigned>(t.m * 31 + t.n * 7 + t.k));
  tensor a(t.a, t.m, t.k, t.a_transposed, t.gap), b(t.b, t.k, t.n, t.b_transposed, t.gap),
      c(t.c, t.m, t.n, false, t.gap);
  tensor bias(t.bias ? t.bias : t.a, t.m, 1);
  for (tensor* x : {&a, &b, &c, &bias}) x->fill(random);
  // With a beta of 0 the old C must not be read at all. Multiplying it by zero would not be
  // enough, since 0 * NaN is NaN and would show up in the result.
  if (t.beta == 0) for (size_t j = 0; j < t.n; ++j) for (size_t i = 0; i < t.m; ++i) c.set(i, j, NAN);
  const tensor initial = c;
  const test::OperandAtPageEnd a_end(a.v), b_end(b.v), bias_end(bias.v);
  ASSERT_EQ(gemm(a.v, b.v, c.v, {.alpha = t.alpha, .beta = t.beta, .bias = t.bias ? &bias.v : nullptr, .threads = 1}),
            0);
  const double unit_roundoff = t.c == VELTDataTypeFloat16 ? 0x1p-11 : t.c == VELTDataTypeBFloat16 ? 0x1p-8 : 0x1p-24;
  for (size_t j = 0; j < t.n; ++j) {
    for (size_t i = 0; i < t.m; ++i) {
      double sum = 0, magnitude = 0;
      for (size_t p = 0; p < t.k; ++p) {
        const double x = double{a.get(i, p)} * b.get(p, j) * t.alpha;
        sum += x;
        magnitude += std::abs(x);
      }
      // With k = 0 the old C is kept unscaled, even for a beta of 2; only the bias is added.
      if (t.beta != 0) sum += double{t.k ? t.beta : 1} * initial.read_element(i + j * c.v.stride[1]);
      if (t.bias) sum += bias.get(i);
      // The allowance for fp32 sums grows with the sizes of the terms. At k = 0 it is still 2^-21,
      // which leaves room for adding the bias.
      ASSERT_NEAR(c.get(i, j), sum,
                  0x1p-24 * 4 * std::sqrt(t.k + 1.0) * (magnitude + 2) + unit_roundoff * std::abs(sum))
          << t.m << " x " << t.n << " x " << t.k << " at " << i << ", " << j;
    }
    for (size_t g = 0; g < t.gap; ++g) {
      // The gap of column j starts after its m rows. Comparing bytes instead of floats also works
      // for patterns that would be NaN.
      const size_t byte_offset = (t.m + g + j * c.v.stride[1]) * element_bytes(t.c);
      ASSERT_EQ(std::memcmp(&c.bytes[byte_offset], &initial.bytes[byte_offset], element_bytes(t.c)), 0)
          << "wrote between columns";
    }
  }
}

TEST(Gemm, EqualsADoubleReference) {
  constexpr auto fp16 = VELTDataTypeFloat16, fp32 = VELTDataTypeFloat32, bf16 = VELTDataTypeBFloat16;
  // Omitted fields keep their defaults. In the fourth entry alpha is 1, beta is 2, all operands
  // are fp32, there is no bias and the gap is 3.
  for (const product_case& t :
       std::initializer_list<product_case>{{130, 5, 129},
                                           {130, 129, 5, true},
                                           {8, 8, 8},
                                           {40, 24, 33, false, false, 1, 2, fp32, fp32, fp32, 0, 3},
                                           {7, 7, 9},
                                           {1, 1, 1},
                                           {1, 300, 300},
                                           {300, 1, 300},
                                           {300, 1, 300, true},
                                           {300, 7, 260, true},
                                           {300, 7, 260},
                                           {23, 31, 128, true, true, 0.5f, 2},
                                           {1030, 1040, 3},
                                           {2048, 2, 1, false, false, 1, 1},
                                           {3, 100, 3},
                                           {2, 16, 2, true, true},
                                           {64, 64, 64, false, true, 1, 1, fp32, fp32, fp32, fp32, 3},
                                           {33, 17, 200, true, false, 1, -1, fp32, fp32, fp32, 0, 5},
                                           {65, 33, 140, false, false, 1, 0, fp16, fp16, fp16, fp16, 1},
                                           {65, 33, 140, true, true, 2, 0.5f, bf16, bf16, bf16, bf16},
                                           {40, 12, 257, true, false, 1, 0, fp16, fp32, bf16, fp32},
                                           {141, 24, 300, false, true, 0.5f, -1, fp16, fp32, fp16, bf16, 3},
                                           {3, 300, 3, false, false, 1, 0, fp16, fp16, fp16},
                                           {5, 19, 7, true, true, 1, 2, fp16, fp32, bf16, fp16, 3},
                                           {16, 140, 16, false, false, 1, -1, bf16, bf16, fp32, bf16},
                                           {13, 9, 12, false, true, 1, 0, fp32, fp32, fp32, fp32, 2},
                                           {9, 3, 0, false, false, 1, 0, fp32, fp32, fp32, fp32},
                                           {9, 3, 0, false, false, 1, 2, fp32, fp32, fp32, fp32}})
    expect_reference_result(t);
}

TEST(Gemm, RandomShapes) {
  std::mt19937 random(7);
  // fp32 is listed twice, so half of the draws give it.
  const VELTDataType types[] = {VELTDataTypeFloat32, VELTDataTypeFloat32, VELTDataTypeFloat16, VELTDataTypeBFloat16};
  const auto random_below = [&](size_t n) { return random() % n; };
  // k may be 0, while m and n are at least 1. The braces evaluate the draws from left to right,
  // which keeps their order fixed.
  for (int repetition = 0; repetition < 300; ++repetition)
    expect_reference_result({1 + random_below(70), 1 + random_below(70), random_below(400), random_below(2) == 1,
                             random_below(2) == 1, random_below(2) ? 1.0f : -0.5f,
                             std::array{0.0f, 1.0f, 2.0f}[random_below(3)], types[random_below(4)],
                             types[random_below(4)], types[random_below(4)],
                             random_below(2) ? types[random_below(4)] : 0, random_below(4)});
}

// Returns the dot product with the order of sums that `strided_sdot` has for contiguous vectors.
float reference_dot_product(const std::vector<float>& x, const std::vector<float>& y) {
  const size_t n = x.size();
  // Short vectors use four lanes. For n = 6, lane 0 has products 0 and 4, lane 1 has 1 and 5, and
  // lanes 2 and 3 have one product each.
  if (n < 8) {
    float s[4] = {};
    for (size_t i = 0; i < n; ++i) s[i % 4] += x[i] * y[i];
    return (s[3] + s[1]) + (s[0] + s[2]);
  }
  // Each lane has four partial sums. The first one starts with a product of the first eight elements, and the second
  // one with a product of the tail.
  float lane_sums[8];
  for (size_t lane = 0; lane < 8; ++lane) {
    const auto product = [&](size_t i) { return x[i] * y[i]; };
    // Up to 16 elements, the first eight and the last eight products cover everything but may
    // overlap. For n = 13 the last eight start at 5, so lanes 5 to 7 drop products 5 to 7 from the
    // first group to avoid counting them twice.
    if (n <= 16) {
      const bool is_repeated = lane >= n - 8;   // the last eight products have it, too
      lane_sums[lane] = n == 8 ? product(lane) : (is_repeated ? 0 : product(lane)) + product(n - 8 + lane);
      continue;
    }
    // The tail has 1 to 8 elements, never 0, and sits in the highest lanes. For n = 27 it has 3,
    // so lanes 5 to 7 start their second sum with products 24 to 26.
    const size_t tail_size = (n - 8) % 8 ? (n - 8) % 8 : 8;
    float s[4] = {product(lane), lane >= 8 - tail_size ? product(n - 8 + lane) : 0, 0, 0};
    size_t i = 8;
    // The comparison is strict, so the loops stop before the tail that is already counted. For n =
    // 27, one round with two accumulators covers products 8 to 23, and the 3 that remain are the
    // tail.
    for (size_t accumulator_count : {4, 2, 1})
      for (; n - i > 8 * accumulator_count; i += 8 * accumulator_count)
        for (size_t k = 0; k < accumulator_count; ++k) s[k] += product(i + 8 * k + lane);
    lane_sums[lane] = (s[0] + s[1]) + (s[2] + s[3]);
  }
  // Lanes four apart are added first, as when the upper half of a vector is added to the lower
  // one.
  return ((lane_sums[0] + lane_sums[4]) + (lane_sums[2] + lane_sums[6])) +
         ((lane_sums[1] + lane_sums[5]) + (lane_sums[3] + lane_sums[7]));
}

// Returns `c` plus one element of the product, in the order of sums that gemm_kernels.h documents.
float reference_sum(const tensor& a, const tensor& b, size_t i, size_t j, size_t m, size_t n, size_t k, size_t item = 0,
                    float alpha = 1, float c = 0) {
  // Items of a batch lie side by side: item 1 of A starts at column k, and item 1 of B at column
  // n. Alpha scales B before the product, which can round differently from scaling the product.
  const auto a_value = [&](size_t p) { return a.get(i, item * k + p); };
  const auto scaled_b_value = [&](size_t p) { return b.get(p, item * n + j) * alpha; };
  const auto product = [&](size_t p) { return a_value(p) * scaled_b_value(p); };
  // Each block of up to 128 products is summed on its own and then added to `c`. For k = 300 the
  // blocks have 128, 128 and 44 products, which rounds differently from one running sum.
  for (size_t block_begin = 0; block_begin < k; block_begin += 128) {
    const size_t block_end = std::min(k, block_begin + 128);
    // Rows and columns after the last multiple of 8 are added in another order. For m = 67 these
    // are rows 64 to 66.
    const bool is_tail_row = i >= m / 8 * 8, is_tail_column = j >= n / 8 * 8;
    if (is_tail_row && is_tail_column) {
      std::vector<float> x, y;
      for (size_t p = block_begin; p < block_end; ++p) x.push_back(a_value(p)), y.push_back(scaled_b_value(p));
      c += reference_dot_product(x, y);
    } else if (is_tail_row || is_tail_column) {
      // Four partial sums take turns, and the products left over are added after them one by one.
      // A block of 67 has 16 rounds of four and then 3 single products.
      float s[4] = {};
      size_t p = block_begin;
      for (; block_end - p >= 4; p += 4)
        for (size_t r = 0; r < 4; ++r) s[r] += product(p + r);
      float sum = (s[3] + s[2]) + (s[1] + s[0]);
      for (; p < block_end; ++p) sum += product(p);
      c += sum;
    } else {
      float sum = 0;
      for (size_t p = block_begin; p < block_end; ++p) sum += product(p);
      c += sum;
    }
  }
  return c;
}

// Computes C in blocks. The first one has `first_block_size` rows and columns. The next ones are larger, up to the
// limits of the algorithm.
void compute_in_blocks(const gemm_algorithm& algorithm, const gemm_product& product, size_t first_block_size) {
  // From 8 rows on, the blocks have 8, 24 and 72, unless a limit or the end of C cuts them. Such
  // edges are multiples of 8, so the same rows count as the tail in a block as in the whole
  // product.
  for (size_t i = 0, rows = first_block_size; i < product.m; i += rows, rows *= 3) {
    rows = std::min({rows, product.m - i, algorithm.max_rows});
    for (size_t j = 0, columns = first_block_size; j < product.n; j += columns, columns *= 3) {
      columns = std::min({columns, product.n - j, algorithm.max_columns});
      algorithm.compute(product.restrict_to_tile({{i, i + rows}, {j, j + columns}}));
    }
  }
}

// All algorithms give the same bits for each product that they support, whether `gemm` would choose them or not.
void check_every_algorithm(const product_case& t) {
  // Two items per batch also test the strides between items.
  constexpr size_t count = 2;
  std::mt19937 random(static_cast<unsigned>(t.m * 31 + t.n * 7 + t.k));
  tensor a(t.a, t.m, t.k * count, t.a_transposed, t.gap), b(t.b, t.k, t.n * count, t.b_transposed, t.gap),
      c(t.c, t.m, t.n * count, false, t.gap), bias(t.bias ? t.bias : t.a, t.m, 1);
  for (tensor* x : {&a, &b, &c, &bias}) x->fill(random);
  tensor expected = c;
  for (size_t i = 0; i < t.m; ++i)
    for (size_t j = 0; j < t.n * count; ++j) {
      // With a beta of 0 the old value is replaced by 0 rather than multiplied, and with k = 0 it
      // is taken unscaled.
      const float initial = t.beta == 0 ? 0 : c.get(i, j) * (t.k == 0 ? 1 : t.beta);
      const float sum = reference_sum(a, b, i, j % t.n, t.m, t.n, t.k, j / t.n, t.alpha, initial);
      // The bias comes last and is added in fp32, before the only rounding to the type of C.
      expected.set(i, j, t.bias ? sum + bias.get(i) : sum);
    }
  // Uses `bytes` and not `v.data`, because the view of the copied `result` still points at `c`.
  const auto as_matrix = [](tensor& source) {
    return matrix(source.bytes.data(), source.v.data_type, source.v.stride[0], source.v.stride[1]);
  };
  // The tensor holds all items, so its column count divided by `count` is the width of one item.
  // Times the column stride this works for transposed operands too, where neighboring columns are
  // 1 element apart.
  const auto item_stride = [](const tensor& source) {
    return source.v.stride[1] * static_cast<ptrdiff_t>(source.v.size[1] / count);
  };
  for (const gemm_algorithm& algorithm : gemm_algorithms)
    for (const size_t first_block_size : {size_t{1} << 20, size_t{8}, size_t{24}}) {
      tensor result = c;
      const gemm_product product{.a = as_matrix(a),
                                 .b = as_matrix(b),
                                 .c = as_matrix(result),
                                 .bias = t.bias ? as_matrix(bias) : matrix(),
                                 .m = t.m,
                                 .n = t.n,
                                 .k = t.k,
                                 .alpha = t.alpha,
                                 .beta = t.beta,
                                 .batch_count = count,
                                 .batch_stride = {item_stride(c), item_stride(a), item_stride(b)}};
      if (!algorithm.supports(product)) continue;
      compute_in_blocks(algorithm, product, first_block_size);
      // `expected` and `result` both began as copies of `c`, so this also proves that the gaps are
      // unchanged.
      ASSERT_EQ(result.bytes, expected.bytes)
          << algorithm.name << ", " << first_block_size << ": " << t.m << " x " << t.n << " x " << t.k;
    }
}

TEST(Gemm, EveryWayComputesWhatItTakes) {
  constexpr auto fp16 = VELTDataTypeFloat16, fp32 = VELTDataTypeFloat32, bf16 = VELTDataTypeBFloat16;
  for (const auto [m, n, k] : {std::array<size_t, 3>{1, 1, 1},
                               {7, 9, 3},
                               {8, 8, 8},
                               {16, 129, 16},
                               {17, 7, 17},
                               {24, 1, 128},
                               {130, 7, 129},
                               {129, 16, 257},
                               {3, 700, 3},
                               {13, 2057, 5},
                               {1030, 9, 7},
                               {4099, 2, 6},
                               {1, 700, 260},
                               {1, 12, 40},
                               {9, 10, 0}})
    for (const bool a_transposed : {false, true})
      for (const bool b_transposed : {false, true}) {
        check_every_algorithm({m, n, k, a_transposed, b_transposed});
        // The calls below combine element types, gaps, bias, alpha and beta, including a beta of
        // 0, 1, 2 and -1.
        check_every_algorithm({m, n, k, a_transposed, b_transposed, 1, 0, fp32, fp16, fp16, fp32, 3});
        check_every_algorithm({m, n, k, a_transposed, b_transposed, 1, 1, fp32, fp32, fp32, fp32, 3});
        check_every_algorithm({m, n, k, a_transposed, b_transposed, -0.5f, 2, fp16, fp32, bf16, fp16});
        check_every_algorithm({m, n, k, a_transposed, b_transposed, 1, -1, bf16, fp16, fp16, 0});
      }
}

// The results have the same bits for all layouts of the operands and any number of threads.
TEST(Gemm, SumsInTheStatedOrder) {
  for (const auto [m, n, k] : {std::array<size_t, 3>{29, 27, 135},
                               {56, 40, 61},
                               {1100, 9, 130},
                               {3, 600, 67},
                               {3, 3000, 3},
                               {16, 1, 300},
                               {1, 5, 300},
                               {530, 1, 131},
                               {2075, 16, 131},
                               {187, 37, 131},
                               {130, 9, 32300},
                               {9, 9, 8},
                               {9, 9, 9},
                               {9, 9, 13},
                               {9, 9, 16},
                               {16, 8, 20000}}) {
    std::mt19937 random(3);
    tensor a(VELTDataTypeFloat32, m, k), b(VELTDataTypeFloat32, k, n), c(VELTDataTypeFloat32, m, n);
    a.fill(random);
    b.fill(random);
    // This run on one thread is checked against the reference and then serves as the expected
    // result for the other layouts and thread counts.
    ASSERT_EQ(gemm(a.v, b.v, c.v, {.threads = 1}), 0);
    for (size_t j = 0; j < n; ++j)
      for (size_t i = 0; i < m; ++i)
        ASSERT_EQ(c.get(i, j), reference_sum(a, b, i, j, m, n, k)) << m << "x" << n << " " << i << ", " << j;
    for (const bool a_transposed : {false, true})
      for (const bool b_transposed : {false, true})
        for (const size_t threads : {size_t{1}, size_t{3}, size_t{16}, size_t{1} << 62}) {
          tensor a_copy(VELTDataTypeFloat32, m, k, a_transposed, 5), b_copy(VELTDataTypeFloat32, k, n, b_transposed, 3);
          tensor result(VELTDataTypeFloat32, m, n);
          for (size_t p = 0; p < k; ++p) {
            for (size_t i = 0; i < m; ++i) a_copy.set(i, p, a.get(i, p));
            for (size_t j = 0; j < n; ++j) b_copy.set(p, j, b.get(p, j));
          }
          ASSERT_EQ(gemm(a_copy.v, b_copy.v, result.v, {.threads = threads}), 0);
          ASSERT_EQ(result.bytes, c.bytes) << m << "x" << n << a_transposed << b_transposed << threads;
        }
  }
}

void check_batch(size_t m, size_t n, size_t k, VELTDataType type, bool shares_a, bool shares_b) {
  std::mt19937 random(5);
  const size_t count = 14;
  tensor a(type, m, k * (shares_a ? 1 : count)), b(type, k, n * count), c(type, m, n * count);
  a.fill(random);
  b.fill(random);
  view a0 = a.v, b0 = b.v, c0 = c.v;
  // The buffers hold all items side by side, and the views are narrowed to the first one. The
  // batch steps reach the others.
  a0.size[1] = k, b0.size[1] = c0.size[1] = n;
  const auto a_step = static_cast<ptrdiff_t>(shares_a ? 0 : m * k),
             b_step = static_cast<ptrdiff_t>(shares_b ? 0 : k * n), c_step = static_cast<ptrdiff_t>(m * n);
  // The 14 items form a nest of 2 by 7. Item 5 is the second of the inner pair in the third outer
  // step, at 1 + 2 * 2 steps. A shared operand has a step of 0, so all items read the same matrix.
  loop_nest<3> batch;
  batch.add_dimension(2, {c_step, a_step, b_step});
  batch.add_dimension(count / 2, {2 * c_step, 2 * a_step, 2 * b_step});
  ASSERT_EQ(gemm(a0, b0, c0, {.batch = &batch}), 0);
  for (size_t item = 0; item < count; ++item) {
    tensor expected(type, m, n);
    const auto item_view = [&](view operand, ptrdiff_t step) {
      operand.data = static_cast<char*>(operand.data) + item * static_cast<size_t>(step) * element_bytes(type);
      return operand;
    };
    // The items must have the same bits as products computed alone on one thread, so batching may
    // not change the order of sums.
    ASSERT_EQ(gemm(item_view(a0, a_step), item_view(b0, b_step), expected.v, {.threads = 1}), 0);
    ASSERT_EQ(std::memcmp(expected.v.data, item_view(c0, c_step).data, m * n * element_bytes(type)), 0) << item;
  }
}

TEST(Gemm, Batches) {
  for (const VELTDataType type : {VELTDataTypeFloat32, VELTDataTypeFloat16})
    for (const bool shares_a : {false, true})
      for (const bool shares_b : {false, true})
        for (const auto [m, n, k] : {std::array<size_t, 3>{12, 9, 33},
                                     {16, 8, 33},
                                     {3, 3, 3},
                                     {5, 9, 7},
                                     {13, 1, 300},
                                     {1, 11, 9},
                                     {1, 1, 20}})
          check_batch(m, n, k, type, shares_a, shares_b);
}

// With an increment of -1 the walk starts at the last of the n elements: 3 * 4 + 2 * 5 + 1 * 6 =
// 28. If both vectors are walked backwards, the pairs are those of a forward walk, 4 + 10 + 18 =
// 32. Lengths of zero or less give 0.
TEST(StridedSdot, WalksNegativeIncrementsFromTheFarEnd) {
  const float x[] = {1, 2, 3, 0, 5}, y[] = {4, 5, 6};
  EXPECT_EQ(strided_sdot(3, x, -1, y, 1), 28);
  EXPECT_EQ(strided_sdot(3, x, 1, y, -1), 28);
  EXPECT_EQ(strided_sdot(3, x, -1, y, -1), 32);
  EXPECT_EQ(strided_sdot(3, x, 2, y, 1), 4 + 15 + 30);
  EXPECT_EQ(strided_sdot(0, x, 1, y, 1), 0);
  EXPECT_EQ(strided_sdot(-1, x, 1, y, 1), 0);
}

}  // namespace
}  // namespace velt
