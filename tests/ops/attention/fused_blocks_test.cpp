/*
 * Runs fused attention kernels in small graphs and compares their results with a plain calculation
 * in double precision. A test makes random operands, builds a graph around one call of a kernel
 * number and passes the buffers of outputs, then inputs, to run(). The reference is
 * reference_attention(), which gets scores and values through functions; these spell out how the
 * operands are laid out. The test also chooses the size of the scratch tensor, and too few or too
 * small slots must make the run fail.
 */
#include "ops/attention/records.h"
#include "tests/graph/runtime/test_context.h"

#include <gmock/gmock.h>

#include <cmath>
#include <random>

namespace velt::test {
namespace {

constexpr VELTDataType fp16 = VELTDataTypeFloat16;

std::vector<half> random_values(int64_t n, float magnitude, uint32_t seed) {
  std::mt19937 generator(seed);
  std::vector<half> values(static_cast<size_t>(n));
  for (half& value : values) value = to_half(std::uniform_real_distribution(-magnitude, magnitude)(generator));
  return values;
}
double to_double(half x) { return static_cast<double>(to_float(x)); }

// Returns softmax(scores) * values for one query; `score` and `value` are functions of the key and the column.
template <class Key, class Value>
std::vector<double> reference_attention(size_t count, size_t columns, Key&& score, Value&& value) {
  // Scores aren't shifted by their maximum, so they must be small enough for exp(), and at least
  // one has to give more than 0, or the division by the total yields NaN. A score near -10000
  // becomes exactly 0 and so excludes its key.
  std::vector<double> scores(count), result(columns);
  double total = 0;
  for (size_t i = 0; i < count; ++i) total += scores[i] = std::exp(score(i));
  for (size_t i = 0; i < count; ++i)
    for (size_t c = 0; c < columns; ++c) result[c] += scores[i] / total * value(i, c);
  return result;
}

// --- 0x1d70 ----------------------------------------------------------------------------------------------------------

constexpr int64_t items = 3, queries = 70, width = 10, keys = 37;

struct AttentionProducts {
  // `k` is stored as [items, width, keys], transposed with respect to `v`. `z` takes its size from
  // `q`, which must be declared before it.
  std::vector<half> q = random_values(items * queries * width, 1, 1), k = random_values(items * width * keys, 1, 2),
                    v = random_values(items * keys * width, 1, 3), z = std::vector<half>(q.size());
  HandMadeGraph graph;

  // A slot has 64 * (10 + 37) = 3008 elements. Values in `extra_values` become a fourth operand: a
  // single element scales the products, while [items, queries, keys] is added to the scores.
  // Tensors and call are added to the object's own graph, so each run needs a new object.
  int run(int64_t slot_count, const std::vector<int64_t>& extra_shape, std::vector<half> extra_values) {
    auto *out = graph.output("z", fp16, {items, queries, width}), *in = graph.input("q", fp16, {items, queries, width});
    std::vector<HandMadeGraph::Tensor*> inputs = {in, graph.constant<half>({items, width, keys}, k),
                                                  graph.constant<half>({items, keys, width}, v)};
    if (!extra_values.empty()) inputs.push_back(graph.constant<half>(extra_shape, extra_values));
    graph.call(0x1d70, {out, graph.intermediate(fp16, {slot_count, 64 * (width + keys)})}, inputs);
    return graph.run({z.data(), q.data()});
  }
  void expect_result(double scale, const std::vector<half>& mask) const {
    // `row` counts through all items: row 75 is query 5 of item 1 and sees the keys and values of
    // that item only.
    for (size_t row = 0; row < items * queries; ++row) {
      const size_t item = row / queries;
      const auto expected = reference_attention(
          keys, width,
          [&](size_t i) {
            double sum = mask.empty() ? 0 : to_double(mask[row * keys + i]);
            for (size_t e = 0; e < width; ++e)
              sum += scale * to_double(q[row * width + e]) * to_double(k[(item * width + e) * keys + i]);
            return sum;
          },
          [&](size_t i, size_t c) { return to_double(v[(item * keys + i) * width + c]); });
      for (size_t c = 0; c < width; ++c) ASSERT_NEAR(to_double(z[row * width + c]), expected[c], 5e-3) << row;
    }
  }
};

TEST(MatmulSoftmaxMatmul, EqualsItsDefinition) {
  AttentionProducts unscaled, scaled, masked;
  // The runs have fewer slots than the 3 items, more than that, and a single one for all.
  ASSERT_EQ(unscaled.run(2, {}, {}), 0);
  unscaled.expect_result(1, {});
  ASSERT_EQ(scaled.run(7, {1}, {to_half(0.25f)}), 0);
  scaled.expect_result(0.25, {});
  std::vector<half> mask = random_values(items * queries * keys, 1, 4);
  // 37 isn't a multiple of 3, so the excluded keys shift: 0, 3, 6 and so on in row 0, but 2, 5, 8
  // and so on in row 1. At least 24 keys remain in each row.
  for (size_t i = 0; i < mask.size(); i += 3) mask[i] = to_half(-10000.0f);
  ASSERT_EQ(masked.run(1, {items, queries, keys}, mask), 0);
  masked.expect_result(1, mask);
}

TEST(MatmulSoftmaxMatmul, RefusesOperandsThatDoNotFit) {
  AttentionProducts small;
  EXPECT_EQ(small.run(0, {}, {}), -1);
  AttentionProducts masked;
  EXPECT_EQ(masked.run(1, {items, queries, keys - 1}, std::vector<half>(items * queries * (keys - 1))), -1);
}

// --- 0x1d80 ----------------------------------------------------------------------------------------------------------

struct Block {
  static constexpr size_t rows = 70, features = 64, heads = 2, head_dim = 32, inner = heads * head_dim;
  static constexpr int64_t batch = 3;
  uint64_t flags;
  VELTDataType out_type;
  // A row is projected to 3 * 64 = 192 columns, for queries, keys and values in this order, or to
  // 194 with a gate for each head. Operands declared below take their sizes from these two
  // members, so the order of declaration matters.
  size_t gates = flags & attention_params::gate ? heads : 0, columns = 3 * inner + gates;
  std::vector<half> x = random_values(batch * rows * features, 1, 1), scale = random_values(features, 1, 2),
                    bias = random_values(static_cast<int64_t>(columns), 0.5f, 3),
                    weights = random_values(static_cast<int64_t>(columns * features), 0.3f, 4),
                    out_bias = random_values(features, 0.5f, 5), out_weights = random_values(features * inner, 0.3f, 6);
  // Three blocks of 32 rows. The 70 rows don't fill the last one, whose rest stays 0.
  std::vector<half> cos = std::vector<half>(3 * 32 * head_dim), sin = cos;
  std::vector<float> z = std::vector<float>(x.size());
  HandMadeGraph graph;

  Block(uint64_t block_flags, VELTDataType type) : flags(block_flags), out_type(type) {}

  static double angle(size_t row, size_t column) {
    // column / 2 is an integer division, so both columns of a pair share an angle. Columns 16 and
    // 17 divide by 100^(8/16) = 10, which gives row 20 the angle 2.
    return static_cast<double>(row) / std::pow(100, static_cast<double>(column / 2) / (head_dim / 2));
  }
  int run(int64_t slot_count, int64_t missing_elements = 0) {
    for (size_t row = 0; row < rows; ++row)
      for (size_t c = 0; c < head_dim; ++c) {
        // In a block of 32 rows, the values of one column are adjacent: row 37, column 3 is at
        // 1024 + 96 + 5 = 1125.
        const size_t offset = row / 32 * 32 * head_dim + c * 32 + row % 32;
        cos[offset] = to_half(static_cast<float>(std::cos(angle(row, c))));
        sin[offset] = to_half(static_cast<float>(std::sin(angle(row, c))));
      }
    const attention_params params{flags, heads, head_dim, 1, 0.5f};
    const auto slot = static_cast<int64_t>(*attention_scratch_size(rows, inner, heads)) - missing_elements;
    const std::vector<int64_t> shape = {batch, rows, features};
    auto *out = graph.output("z", out_type, shape), *in = graph.input("x", fp16, shape);
    const auto constant = [&](const std::vector<half>& values) {
      return graph.constant<half>({static_cast<int64_t>(values.size())}, values);
    };
    // The parameters are passed as the 32 bytes of their struct. Cosines and sines come last, and
    // only if one of the two lowest flags is set.
    std::vector<HandMadeGraph::Tensor*> inputs = {
        graph.constant(VELTDataTypeInt8, {32}, std::as_bytes(std::span(&params, 1))),
        in,
        constant(scale),
        constant(bias),
        constant(weights),
        constant(out_bias),
        constant(out_weights)};
    if (flags & 3) inputs.push_back(constant(cos)), inputs.push_back(constant(sin));
    graph.call(0x1d80, {out, graph.intermediate(fp16, {slot_count, slot})}, inputs);
    if (const int status = graph.run({z.data(), x.data()})) return status;
    // An fp16 output fills only the first half of z's bytes. It is widened from a copy, because
    // writing z[0] in place would destroy result 1 before it is read.
    const std::vector<float> fp16_bytes = z;
    for (size_t i = 0; i < z.size() && out_type == fp16; ++i)
      z[i] = to_float(reinterpret_cast<const half*>(fp16_bytes.data())[i]);
    return 0;
  }

  // Weights are stored in blocks of 32 columns, those of the gates as [features, gates].
  double weight(size_t column, size_t feature) const {
    // With gates, column 193 of feature 5 is at 192 * 64 + 5 * 2 + 1 = 12299. Column 70 of feature
    // 5 lies in block 2, at 4096 + 160 + 6 = 4262.
    if (column >= 3 * inner) return to_double(weights[3 * inner * features + feature * gates + column - 3 * inner]);
    return to_double(weights[column / 32 * 32 * features + feature * 32 + column % 32]);
  }
  std::vector<double> project_row(size_t item, size_t row) const {
    const half* const input_row = &x[(item * rows + row) * features];
    // Starting at 1 keeps the division below defined for a row of zeros. The factor sqrt(64 / sum)
    // then brings the mean square of any row to less than 1.
    double sum_of_squares = 1;
    for (size_t f = 0; f < features; ++f) sum_of_squares += to_double(input_row[f]) * to_double(input_row[f]);
    std::vector<double> result;
    for (size_t c = 0; c < columns; ++c) {
      double sum = to_double(bias[c]);
      for (size_t f = 0; f < features; ++f)
        sum += to_double(input_row[f]) * std::sqrt(features / sum_of_squares) * to_double(scale[f]) * weight(c, f);
      result.push_back(sum);
    }
    // Rotates the pairs (c, c + 1) of all heads in place, so `u` and `v` are read before either is
    // written. `first` is a multiple of head_dim, which makes c % head_dim the column within a
    // head.
    const auto rotate = [&](size_t first, double factor) {
      for (size_t c = first; c < first + inner; c += 2) {
        const double a = angle(row, c % head_dim), u = result[c], v = result[c + 1];
        result[c] = (u * std::cos(a) - v * std::sin(a)) * factor;
        result[c + 1] = (u * std::sin(a) + v * std::cos(a)) * factor;
      }
    };
    // The factor 0.5, also the last member of `params` in run(), applies only together with the
    // rotation of the query.
    if (flags & attention_params::rotate_query) rotate(0, flags & attention_params::scale_query ? 0.5 : 1);
    if (flags & attention_params::rotate_key) rotate(inner, 1);
    return result;
  }
  void expect_result() const {
    for (size_t item = 0; item < batch; ++item) {
      std::vector<std::vector<double>> projections;
      // All rows are projected, since each is a key for every query, but only every third query is
      // compared.
      for (size_t row = 0; row < rows; ++row) projections.push_back(project_row(item, row));
      for (size_t row = 0; row < rows; row += 3) {
        std::vector<double> concatenated;
        for (size_t head = 0; head < heads; ++head) {
          const auto result = reference_attention(
              rows, head_dim,
              [&](size_t i) {
                double sum = 0;
                for (size_t e = 0; e < head_dim; ++e)
                  sum += projections[row][head * head_dim + e] * projections[i][inner + head * head_dim + e];
                return sum;
              },
              [&](size_t i, size_t c) { return projections[i][2 * inner + head * head_dim + c]; });
          // The gate is a logistic function of the query's own row. One value scales the whole
          // result of its head.
          const double gate = gates ? 1 / (1 + std::exp(-projections[row][3 * inner + head])) : 1;
          for (const double value : result) concatenated.push_back(value * gate);
        }
        for (size_t f = 0; f < features; ++f) {
          // The input row is added to the output. Output weights are stored in blocks of 32
          // features, each as [inner, 32].
          double sum = to_double(out_bias[f]) + to_double(x[(item * rows + row) * features + f]);
          for (size_t c = 0; c < inner; ++c)
            sum += concatenated[c] * to_double(out_weights[f / 32 * 32 * inner + c * 32 + f % 32]);
          ASSERT_NEAR(static_cast<double>(z[(item * rows + row) * features + f]), sum, 3e-2) << item << " " << row;
        }
      }
    }
  }
};

TEST(AttentionBlock, EqualsItsDefinition) {
  using params = attention_params;
  // Without flags the output is fp32, otherwise fp16. The last case sets scale_query without
  // rotate_query, so its queries are expected unscaled.
  for (const uint64_t flags : {uint64_t{0}, params::rotate_query | params::scale_query | params::rotate_key,
                               params::rotate_key | params::scale_query | params::gate}) {
    SCOPED_TRACE(flags);
    Block block(flags, flags ? fp16 : VELTDataType{VELTDataTypeFloat32});
    ASSERT_EQ(block.run(2), 0);
    block.expect_result();
  }
}

TEST(AttentionBlock, NeedsWholeSlots) {
  Block without_slots(0, fp16), with_small_slots(0, fp16);
  EXPECT_EQ(without_slots.run(0), -1);
  EXPECT_EQ(with_small_slots.run(1, 1), -1);
}

// --- Speech ----------------------------------------------------------------------------------------------------------

TEST(SpeechAttention, SeesEarlierKeysOnly) {
  constexpr size_t rows = 21, heads = 3, head_dim = 8, columns = heads * head_dim;
  for (const uint32_t kernel : {0x1d40u, 0x1d41u}) {
    HandMadeGraph graph;
    std::vector<half> q = random_values(rows * columns, 2, 1), k = random_values(rows * columns, 2, 2),
                      v = random_values(rows * columns, 2, 3), z(rows * columns);
    const std::vector<int64_t> shape = {1, rows, columns};
    auto *out = graph.output("z", fp16, shape), *in = graph.input("q", fp16, shape);
    graph.call(kernel, {out, graph.intermediate(VELTDataTypeInt8, {6 * 32 * rows})},
               {in, graph.constant<half>(shape, k), graph.constant<half>({1}, {to_half(0.5f)}),
                graph.constant<half>(shape, v), graph.constant<int32_t>({1}, {heads})});
    ASSERT_EQ(graph.run({z.data(), q.data()}), 0);
    for (size_t i = 0; i < rows * heads; ++i) {
      // Heads lie side by side in a row: i = 7 is head 1 of row 2, which begins at column 8.
      const size_t row = i / heads, column = i % heads * head_dim;
      // With 0x1d40, a query sees the keys up to its own row; with 0x1d41, all 21. The operand 0.5
      // scales the scores, hence the division by 2.
      const auto expected = reference_attention(
          kernel == 0x1d40 ? row + 1 : rows, head_dim,
          [&](size_t key) {
            double sum = 0;
            for (size_t e = 0; e < head_dim; ++e)
              sum += to_double(q[row * columns + column + e]) * to_double(k[key * columns + column + e]) / 2;
            return sum;
          },
          [&](size_t key, size_t c) { return to_double(v[key * columns + column + c]); });
      for (size_t c = 0; c < head_dim; ++c)
        ASSERT_NEAR(to_double(z[row * columns + column + c]), expected[c], 1e-2) << row;
    }
  }
}

// Two new positions are appended to three cached ones. Then another kernel computes the same query with the resulting
// caches, and returns the same bits.
TEST(SpeechAttention, KeepsKeysAndValues) {
  constexpr int64_t heads = 2, head_dim = 4, columns = heads * head_dim, old_count = 3, new_count = 2,
                    total_count = old_count + new_count;
  std::vector<half> q = random_values(columns, 1, 1), new_keys = random_values(new_count * columns, 1, 2),
                    old_keys = random_values(old_count * columns, 1, 3),
                    new_values = random_values(new_count * columns, 1, 4),
                    old_values = random_values(old_count * columns, 1, 5), z(columns), keys(total_count * columns),
                    values(total_count * columns), cross_result(columns);
  const half one = to_half(1.0f);
  HandMadeGraph graph, cross;
  // Caches are stored head by head, [heads, positions, head_dim], but new rows have their heads
  // side by side, so appending them means reordering.
  const std::vector<int64_t> cache = {1, heads, total_count, head_dim};
  auto *out = graph.output("z", fp16, {1, 1, columns}), *out_keys = graph.output("keys", fp16, cache),
       *out_values = graph.output("values", fp16, cache);
  const auto make_rows = [&](const std::vector<half>& data, int64_t n) {
    return graph.constant<half>({1, n, columns}, data);
  };
  const auto make_cache = [&](const std::vector<half>& data) {
    return graph.constant<half>({1, heads, old_count, head_dim}, data);
  };
  graph.call(0x1d4c, {out, out_keys, out_values, graph.intermediate(VELTDataTypeInt8, {6 * 32})},
             {make_rows(q, 1), make_rows(new_keys, new_count), make_cache(old_keys), graph.constant<half>({1}, {one}),
              make_rows(new_values, new_count), make_cache(old_values)});
  ASSERT_EQ(graph.run({z.data(), keys.data(), values.data()}), 0);
  for (size_t i = 0; i < keys.size(); ++i) {
    // i = 25 is head 1, row 1, column 1 and comes from old element 17. i = 33 is head 1, row 3,
    // column 1 and comes from new element 5. Both are copies, so the bits must agree.
    const size_t head = i / (total_count * head_dim), row = i / head_dim % total_count, column = i % head_dim;
    const auto expected = [&](const std::vector<half>& old_data, const std::vector<half>& new_data) {
      return row < old_count ? old_data[(head * old_count + row) * head_dim + column]
                             : new_data[(row - old_count) * columns + head * head_dim + column];
    };
    ASSERT_EQ(keys[i].bits, expected(old_keys, new_keys).bits) << i;
    ASSERT_EQ(values[i].bits, expected(old_values, new_values).bits) << i;
  }
  for (size_t head = 0; head < heads; ++head) {
    const auto expected = reference_attention(
        total_count, head_dim,
        [&](size_t key) {
          double sum = 0;
          for (size_t e = 0; e < head_dim; ++e)
            sum += to_double(q[head * head_dim + e]) * to_double(keys[(head * total_count + key) * head_dim + e]);
          return sum;
        },
        [&](size_t key, size_t c) { return to_double(values[(head * total_count + key) * head_dim + c]); });
    for (size_t c = 0; c < head_dim; ++c) ASSERT_NEAR(to_double(z[head * head_dim + c]), expected[c], 5e-3);
  }

  // Takes the caches written by the first run as constants, with one more leading dimension of 1,
  // so it has to come after that run.
  auto *result = cross.output("z", fp16, {1, 1, columns}), *in = cross.input("q", fp16, {1, 1, columns});
  cross.call(0x1d4d, {result, cross.intermediate(VELTDataTypeInt8, {1536 * 32})},
             {in, cross.constant<half>({1, 1, heads, total_count, head_dim}, keys), cross.constant<half>({1}, {one}),
              cross.constant<half>({1, 1, heads, total_count, head_dim}, values)});
  ASSERT_EQ(cross.run({cross_result.data(), q.data()}), 0);
  for (size_t i = 0; i < z.size(); ++i) EXPECT_EQ(cross_result[i].bits, z[i].bits);
}

}  // namespace
}  // namespace velt::test
