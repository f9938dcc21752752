// Reductions against a plain loop in double precision.
#include "kernels/conversion/conversion.h"
#include "kernels/reduction/reduction.h"
#include "tests/support/each_build.h"
#include "tests/support/page_end.h"

#include <gtest/gtest.h>

#include <cstring>
#include <numeric>
#include <random>

namespace velt {
namespace {

constexpr std::array<size_t, 4> sizes{2, 3, 19, 5};

double value_of(const std::byte* data, VELTDataType type, size_t i) {
  double value = 0;
  with_type(type, [&]<class T>(std::type_identity<T>) {
    const T x = reinterpret_cast<const T*>(data)[i];
    if constexpr (std::is_class_v<T>) value = to_float(x);
    else value = static_cast<double>(x);
  });
  return value;
}

// Elements with gaps of `gap` between rows, packed without.
struct tensor {
  view shape;
  std::vector<std::byte> bytes;

  tensor(VELTDataType type, uint32_t reduced, size_t gap) : bytes(8 * 4096) {
    shape.rank = 4;
    shape.data_type = type;
    ptrdiff_t stride = gap == 0 ? 1 : 2;
    for (size_t k = 4; k-- > 0;) {
      shape.size[k] = reduced >> k & 1 ? 1 : sizes[k];
      shape.stride[k] = stride;
      stride = stride * static_cast<ptrdiff_t>(shape.size[k]) + static_cast<ptrdiff_t>(gap);
    }
    shape.data = bytes.data();
  }
  void fill(const std::vector<float>& values) {
    convert_elements(4096, VELTDataTypeFloat32, values.data(), shape.data_type, bytes.data());
  }
  size_t at(const std::array<size_t, 4>& i) const {
    size_t offset = 0;
    for (size_t k = 0; k < 4; ++k)
      if (shape.size[k] != 1) offset += i[k] * static_cast<size_t>(shape.stride[k]);
    return offset;
  }
  double operator[](const std::array<size_t, 4>& i) const { return value_of(bytes.data(), shape.data_type, at(i)); }
};

template <class F> void each_index(uint32_t fixed, std::array<size_t, 4> i, F f) {
  const std::array<size_t, 4> first = i;
  const auto end = [&](size_t k) { return fixed >> k & 1 ? first[k] + 1 : sizes[k]; };
  for (i[0] = first[0]; i[0] < end(0); ++i[0])
    for (i[1] = first[1]; i[1] < end(1); ++i[1])
      for (i[2] = first[2]; i[2] < end(2); ++i[2])
        for (i[3] = first[3]; i[3] < end(3); ++i[3]) f(i);
}

double expected(VELTReductionFunction function, const std::vector<double>& x, const std::vector<double>& w) {
  double sum = 0, product = 1, magnitude = 0, square = 0, exponential = 0, logarithm = 0, present = 0;
  size_t largest = 0, smallest = 0;
  for (size_t i = 0; i < x.size(); ++i) {
    sum += x[i];
    product *= x[i];
    magnitude += std::fabs(x[i]);
    square += x[i] * x[i];
    exponential += std::exp(x[i]);
    logarithm += std::log(x[i] + 9);
    present += w[i] != 0;
    if (x[i] > x[largest]) largest = i;
    if (x[i] < x[smallest]) smallest = i;
  }
  switch (function) {
    case VELTReductionMax: return x[largest];
    case VELTReductionMin: return x[smallest];
    case VELTReductionArgMax: return static_cast<double>(largest);
    case VELTReductionArgMin: return static_cast<double>(smallest);
    case VELTReductionMean: return sum / static_cast<double>(x.size());
    case VELTReductionMeanNonZero: return present ? sum / present : 0;
    case VELTReductionSum: return sum;
    case VELTReductionSumSquare: return square;
    case VELTReductionSumLog: return logarithm;
    case VELTReductionL1Norm: return magnitude;
    case VELTReductionAny: return magnitude != 0;
    case VELTReductionAll: return product != 0;
    case VELTReductionL2Norm: return std::sqrt(square);
    case VELTReductionLogSumExp: return std::log(exponential);
    case VELTReductionProd: return product;
    default: return std::log(sum);
  }
}

struct type_pair { VELTDataType from, to; double precision; };
constexpr type_pair pairs[] = {
    {VELTDataTypeFloat32, VELTDataTypeFloat32, 4e-6},   {VELTDataTypeFloat16, VELTDataTypeFloat16, 1e-3},
    {VELTDataTypeFloat16, VELTDataTypeFloat32, 4e-6},   {VELTDataTypeBFloat16, VELTDataTypeBFloat16, 2e-2},
    {VELTDataTypeInt32, VELTDataTypeInt32, 0},          {VELTDataTypeFloat32, VELTDataTypeInt64, 0},
    {VELTDataTypeFloat16, VELTDataTypeUInt16, 0},       {VELTDataTypeBFloat16, VELTDataTypeInt32, 0},
    {VELTDataTypeBoolean, VELTDataTypeBoolean, 0},      {VELTDataTypeBoolean, VELTDataTypeFloat16, 0},
    {VELTDataTypeFloat32, VELTDataTypeBoolean, 0}};

TEST(Reduction, EverySubsetOfAxesEqualsAPlainLoop) {
  std::mt19937 random(1);
  std::vector<float> elements(4096), weights(4096);
  for (float& x : elements) x = static_cast<float>(random() % 13) / 4 - 1;
  for (float& x : weights) x = static_cast<float>(random() % 3);
  size_t cases = 0;
  for (const reduction_function& function : reduction_functions)
    for (const auto& [from, to, precision] : pairs)
      for (uint32_t covered = 0; covered < 16 && has_reduction(function.code, from, to); ++covered)
        for (const size_t gap : {0, 3})
          for (const bool weighted : {false, true}) {
            const bool positive = function.code == VELTReductionLogSum;
            if (finds_position(function.code) && std::popcount(covered) > 1) continue;
            std::vector<float> values = elements;
            for (float& x : values) x = positive ? std::fabs(x) + 1 : from == VELTDataTypeInt32 ? std::round(x * 4) : x;
            // Products stay small, and some are not 0.
            if (function.code == VELTReductionProd || function.code == VELTReductionAll)
              for (float& x : values) x = x < 1.9f ? 1 : x < 2 ? 0 : -1;
            tensor in(from, 0, gap), w(from, 0, gap + 1), out(to, covered, gap);
            in.fill(values);
            w.fill(positive ? std::vector<float>(4096, 2) : weights);
            reduction work{function.code, 9, gap ? reduction_order::strided : reduction_order::graph, fastest::last,
                           covered, in.shape, out.shape, weighted ? w.shape : view{}, 0};
            reduce(work);
            each_index(covered, {}, [&](const auto& place) {
              std::vector<double> x, factors;
              each_index(~covered, place, [&](const auto& i) {
                factors.push_back(weighted && from != VELTDataTypeBoolean ? w[i] : 1);
                x.push_back(in[i] * factors.back());
              });
              double wanted = expected(function.code, x, factors);
              if (to == VELTDataTypeInt32)
                wanted = wanted > -2147483649.0 && wanted < 2147483648.0 ? std::trunc(wanted) : -2147483648.0;
              const double scale = std::max(1.0, std::fabs(wanted));
              ASSERT_TRUE(std::fabs(out[place] - wanted) <= precision * scale || out[place] == wanted)
                  << function.code << " " << element_name(from) << "->" << element_name(to) << " axes " << covered
                  << " gap " << gap << " weighted " << weighted << ": " << out[place] << " for " << wanted;
            });
            ++cases;
          }
  EXPECT_GT(cases, 2000u);
}

// Sums keep their order to the last bit: in graphs sixteen parts, in layers eight.
TEST(Reduction, RowsAreSummedInTheirOrder) {
  constexpr size_t rows = 20, longest = 100;
  std::mt19937 random(2);
  std::normal_distribution<float> normal;
  std::vector<float> all(rows * longest);
  for (float& value : all) value = normal(random);
  const auto in_parts = [&](const float* x, size_t n, size_t parts) {
    float part[16] = {};
    size_t i = 0;
    for (; n - i >= parts; i += parts)
      for (size_t k = 0; k < parts; ++k) part[k] += x[i + k];
    if (parts == 16)
      for (size_t k = 0; k < 4; ++k) part[k] = (part[k] + part[k + 4]) + (part[k + 8] + part[k + 12]);
    else
      for (size_t k = 0; k < 4; ++k) part[k] += part[k + 4];
    for (; parts == 16 && n - i >= 4; i += 4)
      for (size_t k = 0; k < 4; ++k) part[k] += x[i + k];
    float sum = (part[0] + part[2]) + (part[1] + part[3]);
    for (; i < n; ++i) sum += x[i];
    return sum;
  };
  for (size_t n = 2; n < longest; ++n) {
    view in, out;
    in.rank = out.rank = 2;
    in.size[0] = out.size[0] = rows;
    in.stride[0] = static_cast<ptrdiff_t>(in.size[1] = n);
    in.stride[1] = out.stride[0] = out.stride[1] = out.size[1] = 1;
    in.data_type = out.data_type = VELTDataTypeFloat32;
    in.data = all.data();
    float sums[3][rows];
    for (const reduction_order order : {reduction_order::graph, reduction_order::block, reduction_order::strided}) {
      out.data = sums[order == reduction_order::graph ? 0 : order == reduction_order::block ? 1 : 2];
      reduce({VELTReductionSum, 0, order, fastest::last, 2, in, out, {}, 0});
    }
    for (size_t row = 0; row < rows; ++row) {
      const float* const x = &all[row * n];
      const float serial = std::accumulate(x, x + n, 0.0f);
      EXPECT_EQ(sums[0][row], in_parts(x, n, 16)) << n;
      EXPECT_EQ(sums[1][row], n < 9 ? serial : in_parts(x, n, 8)) << n;
      EXPECT_EQ(sums[2][row], serial) << n;
    }
  }
}

// All builds fold to the same bits, tails and partial blocks included.
TEST(Reduction, BuildsAgree) {
  std::mt19937 random(3);
  std::vector<float> x(4096);
  for (float& value : x) value = static_cast<float>(random() % 1000) / 999 + 0.25f;
  const auto tables = test::each_build(reductions);
  for (size_t step = 0; step < reduction_steps; ++step)
    for (size_t element = 0; element < reduced_elements; ++element)
      for (const size_t n : {3, 8, 77})
        for (const bool rows : {false, true}) {
          std::vector<std::vector<double>> results;
          std::vector<std::vector<uint64_t>> places;
          std::vector<std::byte> data(x.size() * sizeof(float));
          constexpr VELTDataType types[] = {VELTDataTypeFloat32, VELTDataTypeFloat16, VELTDataTypeBFloat16,
                                            VELTDataTypeInt32, VELTDataTypeBoolean, VELTDataTypeFloat32};
          convert_elements(x.size(), VELTDataTypeFloat32, x.data(), types[element], data.data());
          for (const fold_table* table : tables) {
            if (!table->columns[step][element]) continue;
            const size_t items = rows ? 1 : 5;
            std::vector<double> states(items * n + 8);
            std::vector<uint64_t> found(n + 8);
            const fold_details details{0.125f, found.data(), 0, x.data(), items, 200};
            if (rows) table->rows[step][element](states.data(), data.data(), 39, n, 41, details);
            else table->columns[step][element](states.data(), data.data(), n, 39, 80, details);
            states.resize(items * n / 2);    // what lies behind the states means nothing
            results.push_back(states);
            places.push_back({found.begin(), found.begin() + static_cast<ptrdiff_t>(n)});
          }
          for (size_t i = 1; i < results.size(); ++i) {
            EXPECT_EQ(results[i], results[0]) << step << " " << element << " " << n << " " << rows;
            EXPECT_EQ(places[i], places[0]) << step << " " << element << " " << n << " " << rows;
          }
        }
}

// Places in metres, side by side: each addition to a running sum rounds in the same direction, and loses metres.
TEST(Reduction, TermsFarFromZeroKeepTheirLastBits) {
  constexpr float place = 5'247'001.5f;
  std::vector<float> x(12'000, place), result(12'000);
  constexpr struct { std::array<size_t, 3> size; uint32_t covered; } cases[] = {
      {{1, 4000, 3}, 2}, {{3, 4000, 1}, 2}, {{40, 100, 3}, 3}, {{40, 3, 100}, 5}, {{2, 2000, 3}, 2}, {{1, 12000, 1}, 2},
  };
  const std::pair<VELTReductionFunction, double> powers_of_length[] = {
      {VELTReductionMean, 0}, {VELTReductionSum, 1}, {VELTReductionL2Norm, 0.5}};
  for (const auto& [size, covered] : cases) {
    view in{.rank = 3, .data = x.data(), .data_type = VELTDataTypeFloat32};
    std::copy_n(size.begin(), 3, in.size);
    in.stride[0] = static_cast<ptrdiff_t>(size[1] * size[2]), in.stride[1] = static_cast<ptrdiff_t>(size[2]);
    in.stride[2] = 1;
    view out = in;
    out.data = result.data();
    double members = 1;
    for (size_t k = 0; k < 3; ++k)
      if (covered >> k & 1) members *= static_cast<double>(std::exchange(out.size[k], 1));
    for (const auto& [function, power] : powers_of_length) {
      reduce({function, 0, reduction_order::graph, fastest::last, covered, in, out, {}, 0});
      EXPECT_NEAR(result[0] / (place * std::pow(members, power)), 1, 2.5e-7) << function << " of " << size[1];
    }
  }
}

// One of three columns holds places; the others keep their bits.
TEST(Reduction, OnlyColumnsFarFromZeroHaveOtherSums) {
  constexpr float place = 5'247'001.5f;
  std::mt19937 random;
  std::normal_distribution<float> numbers;
  for (const size_t items : {1, 40}) {
    const size_t members = 12'000 / items / 3;
    std::vector<float> x(12'000), plain(items * 3), beside(items * 3);
    for (float& value : x) value = numbers(random);
    const auto add_up = [&](std::vector<float>& sums) {
      const view in{0, 3, {items, members, 3}, {static_cast<ptrdiff_t>(members * 3), 3, 1}, x.data(),
                    VELTDataTypeFloat32},
          out{0, 3, {items, 1, 3}, {3, 3, 1}, sums.data(), VELTDataTypeFloat32};
      reduce({VELTReductionSum, 0, reduction_order::graph, fastest::last, 2, in, out, {}, 0});
    };
    add_up(plain);
    for (size_t i = 1; i < x.size(); i += 3) x[i] = place;
    add_up(beside);
    for (size_t i = 0; i < beside.size(); ++i)
      if (i % 3 == 1) EXPECT_NEAR(beside[i] / (place * static_cast<double>(members)), 1, 1e-7) << i;
      else EXPECT_EQ(beside[i], plain[i]) << i;
  }
}

// Neighbours beside many short columns are folded together: as many as fit, and the last ones, where memory ends.
TEST(Reduction, ColumnsOfManyItemsEqualAPlainLoop) {
  constexpr struct {
    size_t items, lines, neighbours, between_items = lines * neighbours, between_lines = neighbours;
  } cases[] = {{3000, 2, 16}, {1030, 3, 1}, {700, 40, 3}, {900, 2, 2}, {3, 3, 2}, {70, 5, 2, 3, 210},
               {401, 32, 100}, {90, 2, 256}, {90, 5, 257}, {99, 45, 1}};
  for (const auto& [items, lines, neighbours, between_items, between_lines] : cases)
    for (const VELTDataType type : {VELTDataTypeFloat32, VELTDataTypeFloat16, VELTDataTypeInt32})
      for (const auto function : {VELTReductionSum, VELTReductionMax, VELTReductionArgMax, VELTReductionArgMin}) {
        const size_t results = items * neighbours,
                     count = (items - 1) * between_items + (lines - 1) * between_lines + neighbours;
        std::vector<float> values(count);
        for (size_t i = 0; i < count; ++i) values[i] = static_cast<float>(i * 2654435761 % 4294967296 >> 27);
        std::vector<std::byte> in(count * element_bytes(type));
        convert_elements(count, VELTDataTypeFloat32, values.data(), type, in.data());
        const VELTDataType to = finds_position(function) ? VELTDataType{VELTDataTypeInt32} : type;
        std::vector<std::byte> out(results * element_bytes(to)), again = out;
        const auto item = static_cast<ptrdiff_t>(between_items), line = static_cast<ptrdiff_t>(between_lines),
                   row = static_cast<ptrdiff_t>(neighbours);
        view x{.rank = 3, .size = {items, lines, neighbours}, .stride = {item, line, 1}, .data = in.data(),
               .data_type = type};
        const test::OperandAtPageEnd x_end(x);
        view y{.rank = 3, .size = {items, 1, neighbours}, .stride = {row, row, 1}, .data = out.data(),
               .data_type = to};
        reduce({function, 0, reduction_order::graph, fastest::last, 2, x, y, {}, 0});
        y.data = again.data();
        reduce({function, 0, reduction_order::graph, fastest::last, 2, x, y, {}, 1});
        EXPECT_EQ(out, again);
        for (size_t i = 0; i < results; ++i) {
          std::vector<double> members;
          for (size_t k = 0; k < lines; ++k)
            members.push_back(values[i / neighbours * between_items + k * between_lines + i % neighbours]);
          ASSERT_EQ(value_of(out.data(), to, i), expected(function, members, members))
              << function << " " << element_name(type) << " " << items << " x " << lines << " x " << neighbours;
        }
      }
}

TEST(Reduction, BuildsAgreeOnShortRows) {
  constexpr size_t rows = 77;
  std::vector<float> x(rows * most_split);
  for (size_t i = 0; i < x.size(); ++i) x[i] = static_cast<float>(i * i % 251) / 8;
  for (size_t length = 1; length <= most_split; ++length) {
    std::vector<float> sums(rows);           // the elements are so round that no order shows
    for (size_t i = 0; i < rows * length; ++i) sums[i / length] += x[i];
    for (const short_row_kernels* table : test::each_build(short_rows_of)) {
      const auto find = table->reduce[static_cast<size_t>(reduction_step::argmax)];
      const short_rows some{x.data(), length, rows, 1, 0.5f};
      std::vector<float> lines(most_split * rows_together), found(rows), roots(rows);
      table->split(lines.data(), some);
      for (size_t i = 0; i < rows * length; ++i) EXPECT_EQ(lines[i % length * rows_together + i / length], x[i]);
      find(found.data(), {x.data(), length, rows, -1});
      for (size_t i = 0; i < rows; ++i) {
        const float* const row = x.data() + i * length;
        EXPECT_EQ(found[i], static_cast<float>(std::max_element(row, row + length) - row)) << length;
      }
      for (const auto add : {table->add, table->reduce[static_cast<size_t>(reduction_step::sum)]}) {
        add(found.data(), some);
        add(roots.data(), {x.data(), length, rows, 0, 1, true});
        for (size_t i = 0; i < rows; ++i) {
          EXPECT_EQ(found[i], (1 + sums[i]) / 2) << length;
          EXPECT_EQ(roots[i], std::sqrt(sums[i])) << length;
        }
      }
    }
  }
}

}  // namespace
}  // namespace velt
