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

// A matrix of its own, with guard values around every column.
struct tensor {
  std::vector<char> bytes;
  view v;

  // Strides fit `rows` x `columns` with `gap` unused elements between lines; transposed: columns are neighbours.
  tensor(VELTDataType type, size_t rows, size_t columns, bool transposed = false, size_t gap = 0) {
    v.rank = 2;
    v.size[0] = rows;
    v.size[1] = columns;
    v.stride[transposed] = 1;
    v.stride[!transposed] = static_cast<ptrdiff_t>((transposed ? columns : rows) + gap);
    v.data_type = type;
    bytes.assign((v.stride[!transposed] * (transposed ? rows : columns) + 1) * element_bytes(type), 0x55);
    v.data = bytes.data();
  }
  float get(size_t i, size_t j = 0) const { return read(v.stride[0] * i + v.stride[1] * j); }
  float read(size_t e) const {
    float x = 0;
    with_type(v.data_type,
              [&]<class T>(std::type_identity<T>) { x = to_float(reinterpret_cast<const T*>(bytes.data())[e]); });
    return x;
  }
  void set(size_t i, size_t j, float x) {
    const size_t e = v.stride[0] * i + v.stride[1] * j;
    if (v.data_type == VELTDataTypeFloat16) reinterpret_cast<half*>(bytes.data())[e] = to_half(x);
    else if (v.data_type == VELTDataTypeBFloat16) reinterpret_cast<bf16*>(bytes.data())[e] = to_bf16(x);
    else reinterpret_cast<float*>(bytes.data())[e] = x;
  }
  void fill(std::mt19937& random) {
    std::uniform_real_distribution<float> value(-1, 1);
    for (size_t j = 0; j < v.size[1]; ++j)
      for (size_t i = 0; i < v.size[0]; ++i) set(i, j, value(random));
  }
};

struct product_case {
  size_t m, n, k;
  bool a_transposed = false, b_transposed = false;
  float alpha = 1, beta = 0;
  VELTDataType a = VELTDataTypeFloat32, b = VELTDataTypeFloat32, c = VELTDataTypeFloat32, bias = 0;
  size_t gap = 0;
};

void check(const product_case& t) {
  std::mt19937 random(static_cast<unsigned>(t.m * 31 + t.n * 7 + t.k));
  tensor a(t.a, t.m, t.k, t.a_transposed, t.gap), b(t.b, t.k, t.n, t.b_transposed, t.gap),
      c(t.c, t.m, t.n, false, t.gap);
  tensor bias(t.bias ? t.bias : t.a, t.m, 1);
  for (tensor* x : {&a, &b, &c, &bias}) x->fill(random);
  if (t.beta == 0) for (size_t j = 0; j < t.n; ++j) for (size_t i = 0; i < t.m; ++i) c.set(i, j, NAN);
  const tensor old = c;
  const test::OperandAtPageEnd a_end(a.v), b_end(b.v), bias_end(bias.v);
  view no_bias;
  ASSERT_EQ(gemm(a.v, b.v, c.v, t.bias ? bias.v : no_bias, t.alpha, t.beta), 0);
  const double unit = t.c == VELTDataTypeFloat16 ? 0x1p-11 : t.c == VELTDataTypeBFloat16 ? 0x1p-8 : 0x1p-24;
  for (size_t j = 0; j < t.n; ++j) {
    for (size_t i = 0; i < t.m; ++i) {
      double sum = 0, size = 0;
      for (size_t p = 0; p < t.k; ++p) {
        const double x = double{a.get(i, p)} * b.get(p, j) * t.alpha;
        sum += x;
        size += std::abs(x);
      }
      if (t.beta != 0) sum += double{t.k ? t.beta : 1} * old.read(i + j * c.v.stride[1]);
      if (t.bias) sum += bias.get(i);
      ASSERT_NEAR(c.get(i, j), sum, 0x1p-24 * 4 * std::sqrt(t.k + 1.0) * (size + 2) + unit * std::abs(sum))
          << t.m << " x " << t.n << " x " << t.k << " at " << i << ", " << j;
    }
    for (size_t g = 0; g < t.gap; ++g) {
      const size_t e = (t.m + g + j * c.v.stride[1]) * element_bytes(t.c);
      ASSERT_EQ(std::memcmp(&c.bytes[e], &old.bytes[e], element_bytes(t.c)), 0) << "wrote between columns";
    }
  }
}

TEST(Gemm, EqualsADoubleReference) {
  constexpr auto fp16 = VELTDataTypeFloat16, fp32 = VELTDataTypeFloat32, bf16 = VELTDataTypeBFloat16;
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
    check(t);
}

TEST(Gemm, RandomShapes) {
  std::mt19937 random(7);
  const VELTDataType types[] = {VELTDataTypeFloat32, VELTDataTypeFloat32, VELTDataTypeFloat16, VELTDataTypeBFloat16};
  const auto pick = [&](size_t n) { return random() % n; };
  for (int round = 0; round < 300; ++round)
    check({1 + pick(70), 1 + pick(70), pick(400), pick(2) == 1, pick(2) == 1, pick(2) ? 1.0f : -0.5f,
           std::array{0.0f, 1.0f, 2.0f}[pick(3)], types[pick(4)], types[pick(4)], types[pick(4)],
           pick(2) ? types[pick(4)] : 0, pick(4)});
}

// The order of `strided_sdot` for neighbours, written lane by lane.
float dot_in_order(const std::vector<float>& x, const std::vector<float>& y) {
  const size_t n = x.size();
  if (n < 8) {
    float s[4] = {};
    for (size_t i = 0; i < n; ++i) s[i % 4] += x[i] * y[i];
    return (s[3] + s[1]) + (s[0] + s[2]);
  }
  // Lane by lane, four sums: the first eight products, the last ones that are left over, and blocks in between.
  float lane[8];
  for (size_t l = 0; l < 8; ++l) {
    const auto product = [&](size_t i) { return x[i] * y[i]; };
    if (n <= 16) {
      const bool is_repeated = l >= n - 8;      // by the last eight
      lane[l] = n == 8 ? product(l) : (is_repeated ? 0 : product(l)) + product(n - 8 + l);
      continue;
    }
    const size_t rest = (n - 8) % 8 ? (n - 8) % 8 : 8;
    float s[4] = {product(l), l >= 8 - rest ? product(n - 8 + l) : 0, 0, 0};
    size_t i = 8;
    for (size_t sums : {4, 2, 1})
      for (; n - i > 8 * sums; i += 8 * sums)
        for (size_t k = 0; k < sums; ++k) s[k] += product(i + 8 * k + l);
    lane[l] = (s[0] + s[1]) + (s[2] + s[3]);
  }
  return ((lane[0] + lane[4]) + (lane[2] + lane[6])) + ((lane[1] + lane[5]) + (lane[3] + lane[7]));
}

// One element of C in the order of sums that the header promises, which are added to `c`.
float in_order(const tensor& a, const tensor& b, size_t i, size_t j, size_t m, size_t n, size_t k, size_t item = 0,
               float alpha = 1, float c = 0) {
  const auto left = [&](size_t p) { return a.get(i, item * k + p); };
  const auto right = [&](size_t p) { return b.get(p, item * n + j) * alpha; };
  const auto product = [&](size_t p) { return left(p) * right(p); };
  for (size_t first = 0; first < k; first += 128) {
    const size_t end = std::min(k, first + 128);
    const bool last_row = i >= m / 8 * 8, last_column = j >= n / 8 * 8;
    if (last_row && last_column) {
      std::vector<float> x, y;
      for (size_t p = first; p < end; ++p) x.push_back(left(p)), y.push_back(right(p));
      c += dot_in_order(x, y);
    } else if (last_row || last_column) {
      float s[4] = {};
      size_t p = first;
      for (; end - p >= 4; p += 4)
        for (size_t r = 0; r < 4; ++r) s[r] += product(p + r);
      float sum = (s[3] + s[2]) + (s[1] + s[0]);
      for (; p < end; ++p) sum += product(p);
      c += sum;
    } else {
      float sum = 0;
      for (size_t p = first; p < end; ++p) sum += product(p);
      c += sum;
    }
  }
  return c;
}

// Computes C in pieces that begin with `first` rows and columns and grow, as far as the way goes at once.
void compute_in_pieces(const gemm_algorithm& way, const gemm_product& of, size_t first) {
  for (size_t i = 0, rows = first; i < of.m; i += rows, rows *= 3) {
    rows = std::min({rows, of.m - i, way.max_rows});
    for (size_t j = 0, columns = first; j < of.n; j += columns, columns *= 3) {
      columns = std::min({columns, of.n - j, way.max_columns});
      way.compute(of.restricted_to({{i, i + rows}, {j, j + columns}}));
    }
  }
}

// Every way gives the same bits for whatever it takes, whether it is chosen or not.
void check_ways(const product_case& t) {
  constexpr size_t count = 2;
  std::mt19937 random(static_cast<unsigned>(t.m * 31 + t.n * 7 + t.k));
  tensor a(t.a, t.m, t.k * count, t.a_transposed, t.gap), b(t.b, t.k, t.n * count, t.b_transposed, t.gap),
      c(t.c, t.m, t.n * count, false, t.gap), bias(t.bias ? t.bias : t.a, t.m, 1);
  for (tensor* x : {&a, &b, &c, &bias}) x->fill(random);
  tensor expected = c;
  for (size_t i = 0; i < t.m; ++i)
    for (size_t j = 0; j < t.n * count; ++j) {
      const float old = t.beta == 0 ? 0 : c.get(i, j) * (t.k == 0 ? 1 : t.beta);
      const float sum = in_order(a, b, i, j % t.n, t.m, t.n, t.k, j / t.n, t.alpha, old);
      expected.set(i, j, t.bias ? sum + bias.get(i) : sum);
    }
  const auto matrix_of = [](tensor& of) {
    return matrix(of.bytes.data(), of.v.data_type, of.v.stride[0], of.v.stride[1]);
  };
  const auto next = [](const tensor& of) { return of.v.stride[1] * static_cast<ptrdiff_t>(of.v.size[1] / count); };
  for (const gemm_algorithm& way : gemm_algorithms)
    for (const size_t first : {size_t{1} << 20, size_t{8}, size_t{24}}) {
      tensor result = c;
      const gemm_product product{.a = matrix_of(a),
                                 .b = matrix_of(b),
                                 .c = matrix_of(result),
                                 .bias = t.bias ? matrix_of(bias) : matrix(),
                                 .m = t.m,
                                 .n = t.n,
                                 .k = t.k,
                                 .alpha = t.alpha,
                                 .beta = t.beta,
                                 .batch_count = count,
                                 .batch_stride = {next(c), next(a), next(b)}};
      if (!way.supports(product)) continue;
      compute_in_pieces(way, product, first);
      ASSERT_EQ(result.bytes, expected.bytes)
          << way.name << ", " << first << ": " << t.m << " x " << t.n << " x " << t.k;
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
                               {9, 10, 0}})
    for (const bool a_transposed : {false, true})
      for (const bool b_transposed : {false, true}) {
        check_ways({m, n, k, a_transposed, b_transposed});
        check_ways({m, n, k, a_transposed, b_transposed, 1, 1, fp32, fp32, fp32, fp32, 3});
        check_ways({m, n, k, a_transposed, b_transposed, -0.5f, 2, fp16, fp32, bf16, fp16});
        check_ways({m, n, k, a_transposed, b_transposed, 1, -1, bf16, fp16, fp16, 0});
      }
}

// The same bits for every layout of the operands, however the product is cut for threads.
TEST(Gemm, SumsInTheStatedOrder) {
  for (const auto [m, n, k] : {std::array<size_t, 3>{29, 27, 135},
                               {56, 40, 61},
                               {1100, 9, 130},
                               {3, 600, 67},
                               {3, 3000, 3},
                               {16, 1, 300},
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
    const view none;
    tensor a(VELTDataTypeFloat32, m, k), b(VELTDataTypeFloat32, k, n), c(VELTDataTypeFloat32, m, n);
    a.fill(random);
    b.fill(random);
    ASSERT_EQ(gemm(a.v, b.v, c.v, none, 1, 0), 0);
    for (size_t j = 0; j < n; ++j)
      for (size_t i = 0; i < m; ++i)
        ASSERT_EQ(c.get(i, j), in_order(a, b, i, j, m, n, k)) << m << "x" << n << " " << i << ", " << j;
    for (const bool a_transposed : {false, true})
      for (const bool b_transposed : {false, true})
        for (const size_t threads : {size_t{1}, size_t{3}, size_t{16}, size_t{1} << 62}) {
          tensor at(VELTDataTypeFloat32, m, k, a_transposed, 5), bt(VELTDataTypeFloat32, k, n, b_transposed, 3);
          tensor other(VELTDataTypeFloat32, m, n);
          for (size_t p = 0; p < k; ++p) {
            for (size_t i = 0; i < m; ++i) at.set(i, p, a.get(i, p));
            for (size_t j = 0; j < n; ++j) bt.set(p, j, b.get(p, j));
          }
          ASSERT_EQ(gemm_batch(at.v, bt.v, other.v, none, 1, 0, {}, threads), 0);
          ASSERT_EQ(other.bytes, c.bytes) << m << "x" << n << a_transposed << b_transposed << threads;
        }
  }
}

void check_batch(size_t m, size_t n, size_t k, VELTDataType type, bool has_one_a) {
  std::mt19937 random(5);
  const size_t count = 14;
  tensor a(type, m, k * (has_one_a ? 1 : count)), b(type, k, n * count), c(type, m, n * count);
  a.fill(random);
  b.fill(random);
  view a0 = a.v, b0 = b.v, c0 = c.v;
  a0.size[1] = k, b0.size[1] = c0.size[1] = n;
  const auto a_step = static_cast<ptrdiff_t>(has_one_a ? 0 : m * k), b_step = static_cast<ptrdiff_t>(k * n),
             c_step = static_cast<ptrdiff_t>(m * n);
  loop_nest<3> batch;
  batch.add(2, {c_step, a_step, b_step});
  batch.add(count / 2, {2 * c_step, 2 * a_step, 2 * b_step});
  ASSERT_EQ(gemm_batch(a0, b0, c0, {}, 1, 0, batch), 0);
  for (size_t item = 0; item < count; ++item) {
    tensor one(type, m, n);
    const auto part = [&](view of, ptrdiff_t step) {
      of.data = static_cast<char*>(of.data) + item * static_cast<size_t>(step) * element_bytes(type);
      return of;
    };
    ASSERT_EQ(gemm(part(a0, a_step), part(b0, b_step), one.v, {}, 1, 0), 0);
    ASSERT_EQ(std::memcmp(one.v.data, part(c0, c_step).data, m * n * element_bytes(type)), 0) << item;
  }
}

TEST(Gemm, Batches) {
  for (const VELTDataType type : {VELTDataTypeFloat32, VELTDataTypeFloat16})
    for (const bool has_one_a : {false, true})
      for (const auto [m, n, k] : {std::array<size_t, 3>{12, 9, 33}, {16, 8, 33}, {3, 3, 3}, {5, 9, 7}})
        check_batch(m, n, k, type, has_one_a);
}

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
