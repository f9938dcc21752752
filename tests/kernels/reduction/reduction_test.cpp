// Compares reductions with a plain loop in double precision.
#include "kernels/conversion/conversion.h"
#include "kernels/reduction/reduction.h"
#include "tests/support/each_build.h"
#include "tests/support/page_end.h"

#include <gtest/gtest.h>

#include <cstring>
#include <numeric>
#include <optional>
#include <random>

namespace velt {
namespace {

// The 570 elements must fit into the 4096 that `tensor` allocates, even with gaps. With gap 3 the
// strides are 753, 250, 13 and 2, so the last element is at 753 + 500 + 234 + 8 = 1495.
constexpr std::array<size_t, 4> sizes{2, 3, 19, 5};

// `i` counts elements, not bytes. Element types that are classes are converted with to_float,
// built-in types with a cast, so that callers can compare all of them as doubles.
double read_value(const std::byte* data, VELTDataType type, size_t i) {
  double value = 0;
  dispatch_by_type(type, [&]<class T>(std::type_identity<T>) {
    const T x = reinterpret_cast<const T*>(data)[i];
    if constexpr (std::is_class_v<T>) value = to_float(x);
    else value = static_cast<double>(x);
  });
  return value;
}

// A contiguous tensor if `gap` is 0. Otherwise, elements have the stride 2, and rows are padded by `gap` elements.
struct tensor {
  view shape;
  // 8 bytes for each of 4096 elements, enough for the widest type in the tests, Int64.
  // `shape.data` points into this vector, so the view is valid only as long as the tensor lives.
  std::vector<std::byte> bytes;

  tensor(VELTDataType type, uint32_t reduced, size_t gap) : bytes(8 * 4096) {
    shape.rank = 4;
    shape.data_type = type;
    ptrdiff_t stride = gap == 0 ? 1 : 2;
    for (size_t k = 4; k-- > 0;) {
      // Bit k of `reduced` stands for axis k. With reduced = 5, the sizes are 1, 3, 1, 5.
      shape.size[k] = reduced >> k & 1 ? 1 : sizes[k];
      shape.stride[k] = stride;
      // The next stride follows from the size after the reduction, so reduced outputs are compact
      // if the gap is 0. For reduced = 5, the strides are 15, 5, 5, 1.
      stride = stride * static_cast<ptrdiff_t>(shape.size[k]) + static_cast<ptrdiff_t>(gap);
    }
    shape.data = bytes.data();
  }
  // Fills the whole buffer, including the gaps. The padding holds ordinary values too, so a kernel
  // that used wrong strides would read plausible numbers rather than zeros.
  void fill(const std::vector<float>& values) {
    convert_elements(4096, VELTDataTypeFloat32, values.data(), shape.data_type, bytes.data());
  }
  size_t offset_of(const std::array<size_t, 4>& i) const {
    size_t offset = 0;
    for (size_t k = 0; k < 4; ++k)
      if (shape.size[k] != 1) offset += i[k] * static_cast<size_t>(shape.stride[k]);
    return offset;
  }
  double operator[](const std::array<size_t, 4>& i) const {
    return read_value(bytes.data(), shape.data_type, offset_of(i));
  }
};

// Calls `f` for all positions that agree with `i` on the axes in `fixed_axes`. The other axes run
// from their value in `i`, which must be 0 to visit them completely. The last axis changes
// fastest, so members are visited in index order. Bits above the fourth are ignored, which lets
// callers pass a complement.
template <class F> void for_each_index(uint32_t fixed_axes, std::array<size_t, 4> i, F f) {
  const std::array<size_t, 4> first = i;
  const auto end = [&](size_t k) { return fixed_axes >> k & 1 ? first[k] + 1 : sizes[k]; };
  for (i[0] = first[0]; i[0] < end(0); ++i[0])
    for (i[1] = first[1]; i[1] < end(1); ++i[1])
      for (i[2] = first[2]; i[2] < end(2); ++i[2])
        for (i[3] = first[3]; i[3] < end(3); ++i[3]) f(i);
}

// Accumulates everything in one pass and then picks the result for `function`. `x` must not be
// empty, because the extremes start at element 0, and `w` needs as many elements as `x`.
double reference_reduction(VELTReductionFunction function, const std::vector<double>& x, const std::vector<double>& w) {
  double sum = 0, product = 1, magnitude = 0, square = 0, exponential = 0, logarithm = 0, present = 0;
  size_t largest = 0, smallest = 0;
  for (size_t i = 0; i < x.size(); ++i) {
    sum += x[i];
    product *= x[i];
    magnitude += std::fabs(x[i]);
    square += x[i] * x[i];
    exponential += std::exp(x[i]);
    // The 9 is the same constant that the first test passes to the operation. The smallest product
    // there is -4 * 2 = -8 for Int32, so the logarithm gets at least 1.
    logarithm += std::log(x[i] + 9);
    present += w[i] != 0;
    // The strict comparisons keep the first of equal elements: for {3, 5, 5}, `largest` stays 1.
    // The index reductions are expected to do the same.
    if (x[i] > x[largest]) largest = i;
    if (x[i] < x[smallest]) smallest = i;
  }
  switch (function) {
    case VELTReductionMax: return x[largest];
    case VELTReductionMin: return x[smallest];
    case VELTReductionArgMax: return static_cast<double>(largest);
    case VELTReductionArgMin: return static_cast<double>(smallest);
    case VELTReductionMean: return sum / static_cast<double>(x.size());
    // Elements with weight 0 add nothing to the sum and aren't counted either. If all weights are
    // 0, the result is 0 instead of a division by zero.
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

// `precision` is relative to the expected value, but absolute below 1. With 4e-6, a result of 250
// may be off by 0.001. A precision of 0 requires equality.
struct type_pair { VELTDataType in_type, out_type; double precision; };
constexpr type_pair type_pairs[] = {
    {VELTDataTypeFloat32, VELTDataTypeFloat32, 4e-6},   {VELTDataTypeFloat16, VELTDataTypeFloat16, 1e-3},
    {VELTDataTypeFloat16, VELTDataTypeFloat32, 4e-6},   {VELTDataTypeBFloat16, VELTDataTypeBFloat16, 2e-2},
    {VELTDataTypeInt32, VELTDataTypeInt32, 0},          {VELTDataTypeFloat32, VELTDataTypeInt64, 0},
    {VELTDataTypeFloat16, VELTDataTypeUInt16, 0},       {VELTDataTypeBFloat16, VELTDataTypeInt32, 0},
    {VELTDataTypeBoolean, VELTDataTypeBoolean, 0},      {VELTDataTypeBoolean, VELTDataTypeFloat16, 0},
    {VELTDataTypeFloat32, VELTDataTypeBoolean, 0}};

TEST(Reduction, EverySubsetOfAxesEqualsAPlainLoop) {
  std::mt19937 random(1);
  std::vector<float> elements(4096), weights(4096);
  // Multiples of 1/4 from -1 to 2, which fp16 and bf16 represent exactly. With only 13 different
  // values, equal elements are frequent, so the index reductions must resolve ties.
  for (float& x : elements) x = static_cast<float>(random() % 13) / 4 - 1;
  // About a third of the weights are 0, which makes the mean of the non-zero elements differ from
  // the ordinary mean.
  for (float& x : weights) x = static_cast<float>(random() % 3);
  constexpr std::optional<size_t> weights_gaps[] = {std::nullopt, 0, 1};        // null: no weights
  size_t cases = 0;
  for (const reduction_function& function : reduction_functions)
    for (const auto& [in_type, out_type, precision] : type_pairs)
      for (uint32_t reduced_axes = 0; reduced_axes < 16 && supports_reduction(function.function, in_type, out_type);
           ++reduced_axes)
        for (const size_t gap : {0, 3})
          for (const std::optional<size_t>& weights_gap : weights_gaps) {
            const bool weighted = weights_gap.has_value();
            const bool positive = function.function == VELTReductionLogSum;
            // An index refers to a position along one axis, so index reductions are tested with no
            // reduced axis or a single one.
            if (returns_indices(function.function) && std::popcount(reduced_axes) > 1) continue;
            std::vector<float> values = elements;
            for (float& x : values)
              x = positive ? std::fabs(x) + 1 : in_type == VELTDataTypeInt32 ? std::round(x * 4) : x;
            // Small factors keep products in range, and some are 0.
            if (function.function == VELTReductionProd || function.function == VELTReductionAll)
              for (float& x : values) x = x < 1.9f ? 1 : x < 2 ? 0 : -1;
            tensor in(in_type, 0, gap), w(in_type, 0, weights_gap.value_or(0)), out(out_type, reduced_axes, gap);
            in.fill(values);
            // LogSum needs a positive sum. Its elements are at least 1 and its weights are all 2,
            // so the logarithm is defined for every subset of axes.
            w.fill(positive ? std::vector<float>(4096, 2) : weights);
            // The gap also selects the order of summation: operands with gaps use the strided one,
            // contiguous operands that of graphs. Without weights, an empty view takes their
            // place.
            reduction operation{function.function,
                                9,
                                gap ? summation_order::strided : summation_order::graph,
                                innermost_axis::last,
                                reduced_axes,
                                in.shape,
                                out.shape,
                                weighted ? w.shape : view{},
                                0};
            reduce(operation);
            // The outer walk keeps the reduced axes at 0 and visits each output element. The inner
            // walk fixes the other axes and visits the members of that element. If only axis 2 is
            // reduced, there are 2 * 3 * 5 = 30 outputs with 19 members each.
            for_each_index(reduced_axes, {}, [&](const auto& position) {
              std::vector<double> x, factors;
              for_each_index(~reduced_axes, position, [&](const auto& i) {
                // Weights are expected to have no effect on Boolean inputs, so their factor is 1
                // even if weights are passed.
                factors.push_back(weighted && in_type != VELTDataTypeBoolean ? w[i] : 1);
                // The members are read back from the filled buffers, so anything that the
                // conversion in `fill` rounds or truncates is the same for the kernel and the
                // plain loop.
                x.push_back(in[i] * factors.back());
              });
              double expected_value = reference_reduction(function.function, x, factors);
              // Int32 results are truncated towards zero, so 2.75 becomes 2 and -2.75 becomes -2.
              // Anything out of range becomes the smallest integer: a product of 2^31 gives
              // -2147483648.
              if (out_type == VELTDataTypeInt32)
                expected_value = expected_value > -2147483649.0 && expected_value < 2147483648.0
                                     ? std::trunc(expected_value)
                                     : -2147483648.0;
              const double scale = std::max(1.0, std::fabs(expected_value));
              // The difference of equal infinities is NaN, which fails the first comparison. The
              // test for equality accepts them.
              ASSERT_TRUE(std::fabs(out[position] - expected_value) <= precision * scale ||
                          out[position] == expected_value)
                  << function.function << " " << element_name(in_type) << "->" << element_name(out_type) << " axes "
                  << reduced_axes << " gap " << gap << " weighted " << weighted << ": " << out[position] << " for "
                  << expected_value;
            });
            ++cases;
          }
  // Unsupported combinations are skipped silently. This bound makes the test fail if
  // supports_reduction rejects nearly everything. A supported combination counts 16 * 2 * 3 = 96
  // cases, or 30 if it returns indices.
  EXPECT_GT(cases, 2000u);
}

// Sums keep their order of additions: sixteen partial sums in graphs, eight in layers.
TEST(Reduction, RowsAreSummedInTheirOrder) {
  constexpr size_t rows = 20, max_length = 100;
  std::mt19937 random(2);
  std::normal_distribution<float> normal;
  std::vector<float> values(rows * max_length);
  for (float& value : values) value = normal(random);
  // Reproduces the additions of a kernel one by one, as floating-point sums depend on their order.
  // With n = 37 and 16 parts, two blocks are added, the parts are folded to four, one group of
  // four follows, and the last element is added alone. With 8 parts, four blocks are followed by
  // five single elements.
  const auto sum_in_parts = [&](const float* x, size_t n, size_t parts) {
    float part[16] = {};
    size_t i = 0;
    for (; n - i >= parts; i += parts)
      for (size_t k = 0; k < parts; ++k) part[k] += x[i + k];
    // Only the first four parts are written, so the upper ones are still unchanged when they are
    // read. The parentheses fix the pairs. Another grouping could round differently and fail the
    // exact comparison below.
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
  for (size_t n = 2; n < max_length; ++n) {
    view in, out;
    in.rank = out.rank = 2;
    in.size[0] = out.size[0] = rows;
    // Rows are contiguous, so each `n` divides the same values into other rows. The last one ends
    // at element 20 * 99 = 1980 at most, within the 2000 that exist.
    in.stride[0] = static_cast<ptrdiff_t>(in.size[1] = n);
    in.stride[1] = out.stride[0] = out.stride[1] = out.size[1] = 1;
    in.data_type = out.data_type = VELTDataTypeFloat32;
    in.data = values.data();
    float sums[3][rows];
    for (const summation_order order :
         {summation_order::graph, summation_order::adjacent_axes, summation_order::strided}) {
      out.data = sums[order == summation_order::graph ? 0 : order == summation_order::adjacent_axes ? 1 : 2];
      // The 2 is a mask with bit 1 set, so axis 1 is reduced and one sum for each row remains.
      reduce({VELTReductionSum, 0, order, innermost_axis::last, 2, in, out, {}, 0});
    }
    for (size_t row = 0; row < rows; ++row) {
      const float* const x = &values[row * n];
      const float serial = std::accumulate(x, x + n, 0.0f);
      EXPECT_EQ(sums[0][row], sum_in_parts(x, n, 16)) << n;
      // Rows of up to eight elements are summed one after the other in this order. Eight partial
      // sums are used from nine elements on.
      EXPECT_EQ(sums[1][row], n < 9 ? serial : sum_in_parts(x, n, 8)) << n;
      EXPECT_EQ(sums[2][row], serial) << n;
    }
  }
}

// All builds must return the same bits, also for partial registers and blocks.
TEST(Reduction, BuildsAgree) {
  std::mt19937 random(3);
  std::vector<float> x(4096);
  // Most of these fractions aren't exact in binary, so a build that adds in another order is
  // likely to round differently.
  for (float& value : x) value = static_cast<float>(random() % 1000) / 999 + 0.25f;
  const auto tables = test::get_runnable_tables(reduction_fold_table);
  for (size_t step = 0; step < reduction_op_count; ++step)
    for (size_t element = 0; element < reduction_element_type_count; ++element)
      for (const size_t n : {3, 8, 77})
        for (const bool rows : {false, true}) {
          std::vector<std::vector<double>> results;
          std::vector<std::vector<uint64_t>> positions;
          std::vector<std::byte> data(x.size() * sizeof(float));
          constexpr VELTDataType types[] = {VELTDataTypeFloat32, VELTDataTypeFloat16, VELTDataTypeBFloat16,
                                            VELTDataTypeInt32, VELTDataTypeBoolean, VELTDataTypeFloat32};
          convert_elements(x.size(), VELTDataTypeFloat32, x.data(), types[element], data.data());
          for (const reduction_fold_kernels* table : tables) {
            // Not every operation exists for every element type. Only the entry for columns is
            // checked, so a table must have the entry for rows whenever it has that one.
            if (!table->columns[step][element]) continue;
            const size_t items = rows ? 1 : 5;
            std::vector<double> states(items * n + 8);
            std::vector<uint64_t> found_positions(n + 8);
            const fold_args details{0.125f, found_positions.data(), 0, x.data(), items, 200};
            if (rows) table->rows[step][element](states.data(), data.data(), 71, n, 41, details);
            else table->columns[step][element](states.data(), data.data(), n, 39, 80, details);
            // The states are compared as raw memory. This many doubles are as large as items * n
            // states of four bytes, rounded down: 15 states leave 7 doubles, which cover 14 of
            // them.
            states.resize(items * n / 2);    // the memory after the states is undefined
            results.push_back(states);
            positions.push_back({found_positions.begin(), found_positions.begin() + static_cast<ptrdiff_t>(n)});
          }
          // The first table is the reference for the others. If none has the kernel, `results` is
          // empty and nothing is compared.
          for (size_t i = 1; i < results.size(); ++i) {
            EXPECT_EQ(results[i], results[0]) << step << " " << element << " " << n << " " << rows;
            EXPECT_EQ(positions[i], positions[0]) << step << " " << element << " " << n << " " << rows;
          }
        }
}

// Coordinates in metres that are close to each other. Each addition to a running sum rounds in the same direction, and
// the error grows to metres.
TEST(Reduction, TermsFarFromZeroKeepTheirLastBits) {
  // Exact in fp32, whose values are 0.5 apart here. A sum of 4000 such terms is about 2.1e10,
  // where they are 2048 apart, so a plain running sum loses most of each term's lower digits.
  constexpr float coordinate = 5'247'001.5f;
  std::vector<float> x(12'000, coordinate), result(12'000);
  // Each size has 12,000 elements in total. `covered` is the mask of reduced axes: 2 is the middle
  // axis, 3 the first two, and 5 the outer two.
  constexpr struct { std::array<size_t, 3> size; uint32_t covered; } cases[] = {
      {{1, 4000, 3}, 2}, {{3, 4000, 1}, 2}, {{40, 100, 3}, 3}, {{40, 3, 100}, 5}, {{2, 2000, 3}, 2}, {{1, 12000, 1}, 2},
  };
  // For n equal terms c, the result is c * n^power: c for the mean, c * n for the sum, and c *
  // sqrt(n) for the L2 norm.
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
    // Sets the covered sizes of the output to 1 and multiplies the old ones. Size {40, 3, 100}
    // with mask 5 has 4000 members and leaves an output of 1 x 3 x 1. The strides remain those of
    // the input, so `result` is as long as `x`.
    for (size_t k = 0; k < 3; ++k)
      if (covered >> k & 1) members *= static_cast<double>(std::exchange(out.size[k], 1));
    for (const auto& [function, power] : powers_of_length) {
      reduce({function, 0, summation_order::graph, innermost_axis::last, covered, in, out, {}, 0});
      // The tolerance is about two fp32 steps at 1. For the mean, this is 1.3 of 5,247,001.5.
      EXPECT_NEAR(result[0] / (coordinate * std::pow(members, power)), 1, 2.5e-7) << function << " of " << size[1];
    }
  }
}

// One of three columns contains coordinates. The sums of the others must keep their bits.
TEST(Reduction, OnlyColumnsFarFromZeroHaveOtherSums) {
  constexpr float coordinate = 5'247'001.5f;
  std::mt19937 random;
  std::normal_distribution<float> numbers;
  for (const size_t items : {1, 40}) {
    const size_t members = 12'000 / items / 3;
    std::vector<float> x(12'000), ordinary_sums(items * 3), mixed_sums(items * 3);
    for (float& value : x) value = numbers(random);
    const auto compute_sums = [&](std::vector<float>& sums) {
      const view in{0, 3, {items, members, 3}, {static_cast<ptrdiff_t>(members * 3), 3, 1}, x.data(),
                    VELTDataTypeFloat32},
          out{0, 3, {items, 1, 3}, {3, 3, 1}, sums.data(), VELTDataTypeFloat32};
      reduce({VELTReductionSum, 0, summation_order::graph, innermost_axis::last, 2, in, out, {}, 0});
    };
    compute_sums(ordinary_sums);
    // Rows have three elements, so this replaces exactly the middle column. `compute_sums` refers
    // to `x` and sees the change in its second call.
    for (size_t i = 1; i < x.size(); i += 3) x[i] = coordinate;
    compute_sums(mixed_sums);
    for (size_t i = 0; i < mixed_sums.size(); ++i)
      if (i % 3 == 1) EXPECT_NEAR(mixed_sums[i] / (coordinate * static_cast<double>(members)), 1, 1e-7) << i;
      else EXPECT_EQ(mixed_sums[i], ordinary_sums[i]) << i;
  }
}

// Adjacent columns of many items are reduced together: as many as fit, and the last ones, where memory ends.
TEST(Reduction, ColumnsOfManyItemsEqualAPlainLoop) {
  // Strides that aren't given describe contiguous items. {70, 5, 2, 3, 210} interleaves them
  // instead: items are 3 elements apart, and the next row of an item follows after all 70 items.
  constexpr struct {
    size_t items, rows, columns, item_stride = rows * columns, row_stride = columns;
  } cases[] = {{3000, 2, 16}, {1030, 3, 1}, {700, 40, 3}, {900, 2, 2}, {3, 3, 2}, {70, 5, 2, 3, 210},
               {401, 32, 100}, {90, 2, 256}, {90, 5, 257}, {99, 45, 1}};
  for (const auto& [items, rows, columns, item_stride, row_stride] : cases)
    for (const VELTDataType type : {VELTDataTypeFloat32, VELTDataTypeFloat16, VELTDataTypeInt32})
      for (const auto function :
           {VELTReductionSum, VELTReductionMax, VELTReductionArgMax, VELTReductionArgMin, VELTReductionLogSumExp}) {
        const bool is_rounded = function == VELTReductionLogSumExp;
        if (is_rounded && type == VELTDataTypeInt32) continue;           // the logarithms would be truncated
        // The elements are integers up to 31, and there are at most 45 rows. Sums reach at most
        // 1395, and fp16 represents integers up to 2048 exactly, so no rounding is allowed for.
        const double tolerance = is_rounded ? 0.02 : 0;
        const size_t results = items * columns,
                     count = (items - 1) * item_stride + (rows - 1) * row_stride + columns;
        std::vector<float> values(count);
        // Keeps the upper 5 of 32 bits of a multiplicative hash, which gives scattered but
        // repeatable integers from 0 to 31. Element 1 is 19, and element 2 is 7.
        for (size_t i = 0; i < count; ++i) values[i] = static_cast<float>(i * 2654435761 % 4294967296 >> 27);
        std::vector<std::byte> in(count * element_bytes(type));
        convert_elements(count, VELTDataTypeFloat32, values.data(), type, in.data());
        const VELTDataType out_type = returns_indices(function) ? VELTDataType{VELTDataTypeInt32} : type;
        std::vector<std::byte> out(results * element_bytes(out_type)), single_threaded_out = out;
        const auto x_item_stride = static_cast<ptrdiff_t>(item_stride),
                   x_row_stride = static_cast<ptrdiff_t>(row_stride), y_row_stride = static_cast<ptrdiff_t>(columns);
        view x{.rank = 3, .size = {items, rows, columns}, .stride = {x_item_stride, x_row_stride, 1}, .data = in.data(),
               .data_type = type};
        const test::OperandAtPageEnd x_end(x);
        view y{.rank = 3, .size = {items, 1, columns}, .stride = {y_row_stride, y_row_stride, 1}, .data = out.data(),
               .data_type = out_type};
        reduce({function, 0, summation_order::graph, innermost_axis::last, 2, x, y, {}, 0});
        y.data = single_threaded_out.data();
        // The last field is 1 here and 0 above. Both runs must write the same bytes, so the
        // division of work among threads must not affect the results.
        reduce({function, 0, summation_order::graph, innermost_axis::last, 2, x, y, {}, 1});
        EXPECT_EQ(out, single_threaded_out);
        for (size_t i = 0; i < results; ++i) {
          std::vector<double> members;
          // Result i belongs to item i / columns and column i % columns. With two columns, an item
          // stride of 3 and a row stride of 210, member 1 of result 5 is element 2 * 3 + 210 + 1 =
          // 217.
          for (size_t k = 0; k < rows; ++k)
            members.push_back(values[i / columns * item_stride + k * row_stride + i % columns]);
          ASSERT_NEAR(read_value(out.data(), out_type, i), reference_reduction(function, members, members), tolerance)
              << function << " " << element_name(type) << " " << items << " x " << rows << " x " << columns;
        }
      }
}

TEST(Reduction, BuildsAgreeOnShortRows) {
  constexpr size_t rows = 77;
  std::vector<float> x(rows * max_short_row_elements);
  for (size_t i = 0; i < x.size(); ++i) x[i] = static_cast<float>(i * i % 251) / 8;
  for (size_t length = 1; length <= max_short_row_elements; ++length) {
    std::vector<float> sums(rows);           // multiples of 1/8, so that the order of additions has no effect
    for (size_t i = 0; i < rows * length; ++i) sums[i / length] += x[i];
    for (const short_row_kernels* table : test::get_runnable_tables(short_row_table)) {
      const auto find_argmax = table->reduce[static_cast<size_t>(reduction_op::argmax)];
      const short_row_args input_rows{x.data(), length, rows, 1, 0.5f};
      // Each column gets its own block of `short_rows_per_call` floats. `rows` must not exceed
      // this number, or the blocks would overlap.
      std::vector<float> split_columns(max_short_row_elements * short_rows_per_call), results(rows), roots(rows);
      table->transpose(split_columns.data(), input_rows);
      for (size_t i = 0; i < rows * length; ++i)
        EXPECT_EQ(split_columns[i % length * short_rows_per_call + i / length], x[i]);
      find_argmax(results.data(), {x.data(), length, rows, -1});
      for (size_t i = 0; i < rows; ++i) {
        const float* const row = x.data() + i * length;
        EXPECT_EQ(results[i], static_cast<float>(std::max_element(row, row + length) - row)) << length;
      }
      // The table has two entries that add rows, and both must follow the same rules: the fourth
      // field is added to the sum, the fifth is a factor, and the flag requests the square root.
      // With 1 and 0.5, a sum of 3 gives 2.
      for (const auto add : {table->sum, table->reduce[static_cast<size_t>(reduction_op::sum)]}) {
        add(results.data(), input_rows);
        add(roots.data(), {x.data(), length, rows, 0, 1, true});
        for (size_t i = 0; i < rows; ++i) {
          EXPECT_EQ(results[i], (1 + sums[i]) / 2) << length;
          EXPECT_EQ(roots[i], std::sqrt(sums[i])) << length;
        }
      }
    }
  }
}

}  // namespace
}  // namespace velt
