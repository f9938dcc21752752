#include "ops/attention/records.h"
#include "tests/graph/runtime/test_context.h"

#include <gmock/gmock.h>

#include <cmath>
#include <random>

namespace velt::test {
namespace {

constexpr VELTDataType fp16 = VELTDataTypeFloat16;

std::vector<half> random(int64_t n, float size, uint32_t seed) {
  std::mt19937 next(seed);
  std::vector<half> values(static_cast<size_t>(n));
  for (half& value : values) value = to_half(std::uniform_real_distribution(-size, size)(next));
  return values;
}
double number(half x) { return static_cast<double>(to_float(x)); }

// softmax(queries x keys + added) x values; keys and values are given by position and column.
template <class Key, class Value>
std::vector<double> attend(size_t count, size_t columns, Key&& score, Value&& value) {
  std::vector<double> scores(count), result(columns);
  double total = 0;
  for (size_t i = 0; i < count; ++i) total += scores[i] = std::exp(score(i));
  for (size_t i = 0; i < count; ++i)
    for (size_t c = 0; c < columns; ++c) result[c] += scores[i] / total * value(i, c);
  return result;
}

// --- 0x1d70 ---

constexpr int64_t items = 3, queries = 70, width = 10, keys = 37;

struct Products {
  std::vector<half> q = random(items * queries * width, 1, 1), k = random(items * width * keys, 1, 2),
                    v = random(items * keys * width, 1, 3), z = std::vector<half>(q.size());
  HandMadeGraph graph;

  int run(int64_t slots, const std::vector<int64_t>& other, std::vector<half> values) {
    auto *out = graph.output("z", fp16, {items, queries, width}), *in = graph.input("q", fp16, {items, queries, width});
    std::vector<HandMadeGraph::Tensor*> inputs = {in, graph.constant<half>({items, width, keys}, k),
                                                  graph.constant<half>({items, keys, width}, v)};
    if (!values.empty()) inputs.push_back(graph.constant<half>(other, values));
    graph.call(0x1d70, {out, graph.intermediate(fp16, {slots, 64 * (width + keys)})}, inputs);
    return graph.run({z.data(), q.data()});
  }
  void expect_result(double scale, const std::vector<half>& mask) const {
    for (size_t row = 0; row < items * queries; ++row) {
      const size_t item = row / queries;
      const auto expected = attend(
          keys, width,
          [&](size_t i) {
            double sum = mask.empty() ? 0 : number(mask[row * keys + i]);
            for (size_t e = 0; e < width; ++e)
              sum += scale * number(q[row * width + e]) * number(k[(item * width + e) * keys + i]);
            return sum;
          },
          [&](size_t i, size_t c) { return number(v[(item * keys + i) * width + c]); });
      for (size_t c = 0; c < width; ++c) ASSERT_NEAR(number(z[row * width + c]), expected[c], 5e-3) << row;
    }
  }
};

TEST(MatmulSoftmaxMatmul, EqualsItsDefinition) {
  Products plain, scaled, masked;
  ASSERT_EQ(plain.run(2, {}, {}), 0);
  plain.expect_result(1, {});
  ASSERT_EQ(scaled.run(7, {1}, {to_half(0.25f)}), 0);
  scaled.expect_result(0.25, {});
  std::vector<half> mask = random(items * queries * keys, 1, 4);
  for (size_t i = 0; i < mask.size(); i += 3) mask[i] = to_half(-10000.0f);
  ASSERT_EQ(masked.run(1, {items, queries, keys}, mask), 0);
  masked.expect_result(1, mask);
}

TEST(MatmulSoftmaxMatmul, RefusesOperandsThatDoNotFit) {
  Products small;
  EXPECT_EQ(small.run(0, {}, {}), -1);
  Products masked;
  EXPECT_EQ(masked.run(1, {items, queries, keys - 1}, std::vector<half>(items * queries * (keys - 1))), -1);
}

// --- 0x1d80 ---

struct Block {
  static constexpr size_t rows = 70, features = 64, heads = 2, head_dim = 32, inner = heads * head_dim;
  static constexpr int64_t batch = 3;
  uint64_t flags;
  VELTDataType out_type;
  size_t gates = flags & attention_params::gate ? heads : 0, columns = 3 * inner + gates;
  std::vector<half> x = random(batch * rows * features, 1, 1), scale = random(features, 1, 2),
                    bias = random(static_cast<int64_t>(columns), 0.5f, 3),
                    weights = random(static_cast<int64_t>(columns * features), 0.3f, 4),
                    out_bias = random(features, 0.5f, 5), out_weights = random(features * inner, 0.3f, 6);
  std::vector<half> cos = std::vector<half>(3 * 32 * head_dim), sin = cos;
  std::vector<float> z = std::vector<float>(x.size());
  HandMadeGraph graph;

  Block(uint64_t wanted, VELTDataType type) : flags(wanted), out_type(type) {}

  static double angle(size_t row, size_t column) {
    return static_cast<double>(row) / std::pow(100, static_cast<double>(column / 2) / (head_dim / 2));
  }
  int run(int64_t slots, int64_t missing = 0) {
    for (size_t row = 0; row < rows; ++row)
      for (size_t c = 0; c < head_dim; ++c) {
        const size_t place = row / 32 * 32 * head_dim + c * 32 + row % 32;
        cos[place] = to_half(static_cast<float>(std::cos(angle(row, c))));
        sin[place] = to_half(static_cast<float>(std::sin(angle(row, c))));
      }
    const attention_params params{flags, heads, head_dim, 1, 0.5f};
    const auto slot = static_cast<int64_t>(*attention_slot(rows, inner, heads)) - missing;
    const std::vector<int64_t> shape = {batch, rows, features};
    auto *out = graph.output("z", out_type, shape), *in = graph.input("x", fp16, shape);
    const auto constant = [&](const std::vector<half>& values) {
      return graph.constant<half>({static_cast<int64_t>(values.size())}, values);
    };
    std::vector<HandMadeGraph::Tensor*> inputs = {
        graph.constant(VELTDataTypeInt8, {32}, std::as_bytes(std::span(&params, 1))),
        in,
        constant(scale),
        constant(bias),
        constant(weights),
        constant(out_bias),
        constant(out_weights)};
    if (flags & 3) inputs.push_back(constant(cos)), inputs.push_back(constant(sin));
    graph.call(0x1d80, {out, graph.intermediate(fp16, {slots, slot})}, inputs);
    if (const int status = graph.run({z.data(), x.data()})) return status;
    const std::vector<float> given = z;
    for (size_t i = 0; i < z.size() && out_type == fp16; ++i)
      z[i] = to_float(reinterpret_cast<const half*>(given.data())[i]);
    return 0;
  }

  // Weights come in blocks of 32 columns, those of the gates [features, gates].
  double weight(size_t column, size_t feature) const {
    if (column >= 3 * inner) return number(weights[3 * inner * features + feature * gates + column - 3 * inner]);
    return number(weights[column / 32 * 32 * features + feature * 32 + column % 32]);
  }
  std::vector<double> projected(size_t item, size_t row) const {
    const half* const from = &x[(item * rows + row) * features];
    double squares = 1;
    for (size_t f = 0; f < features; ++f) squares += number(from[f]) * number(from[f]);
    std::vector<double> result;
    for (size_t c = 0; c < columns; ++c) {
      double sum = number(bias[c]);
      for (size_t f = 0; f < features; ++f)
        sum += number(from[f]) * std::sqrt(features / squares) * number(scale[f]) * weight(c, f);
      result.push_back(sum);
    }
    const auto turn = [&](size_t first, double by) {
      for (size_t c = first; c < first + inner; c += 2) {
        const double a = angle(row, c % head_dim), u = result[c], v = result[c + 1];
        result[c] = (u * std::cos(a) - v * std::sin(a)) * by;
        result[c + 1] = (u * std::sin(a) + v * std::cos(a)) * by;
      }
    };
    if (flags & attention_params::rotate_query) turn(0, flags & attention_params::scale_query ? 0.5 : 1);
    if (flags & attention_params::rotate_key) turn(inner, 1);
    return result;
  }
  void expect_result() const {
    for (size_t item = 0; item < batch; ++item) {
      std::vector<std::vector<double>> all;
      for (size_t row = 0; row < rows; ++row) all.push_back(projected(item, row));
      for (size_t row = 0; row < rows; row += 3) {
        std::vector<double> joined;
        for (size_t head = 0; head < heads; ++head) {
          const auto result = attend(
              rows, head_dim,
              [&](size_t i) {
                double sum = 0;
                for (size_t e = 0; e < head_dim; ++e)
                  sum += all[row][head * head_dim + e] * all[i][inner + head * head_dim + e];
                return sum;
              },
              [&](size_t i, size_t c) { return all[i][2 * inner + head * head_dim + c]; });
          const double gate = gates ? 1 / (1 + std::exp(-all[row][3 * inner + head])) : 1;
          for (const double value : result) joined.push_back(value * gate);
        }
        for (size_t f = 0; f < features; ++f) {
          double sum = number(out_bias[f]) + number(x[(item * rows + row) * features + f]);
          for (size_t c = 0; c < inner; ++c)
            sum += joined[c] * number(out_weights[f / 32 * 32 * inner + c * 32 + f % 32]);
          ASSERT_NEAR(static_cast<double>(z[(item * rows + row) * features + f]), sum, 3e-2) << item << " " << row;
        }
      }
    }
  }
};

TEST(AttentionBlock, EqualsItsDefinition) {
  using params = attention_params;
  for (const uint64_t flags : {uint64_t{0}, params::rotate_query | params::scale_query | params::rotate_key,
                               params::rotate_key | params::scale_query | params::gate}) {
    SCOPED_TRACE(flags);
    Block block(flags, flags ? fp16 : VELTDataType{VELTDataTypeFloat32});
    ASSERT_EQ(block.run(2), 0);
    block.expect_result();
  }
}

TEST(AttentionBlock, NeedsWholeSlots) {
  Block without(0, fp16), small(0, fp16);
  EXPECT_EQ(without.run(0), -1);
  EXPECT_EQ(small.run(1, 1), -1);
}

// --- Speech ---

TEST(SpeechAttention, SeesEarlierKeysOnly) {
  constexpr size_t rows = 21, heads = 3, head_dim = 8, all = heads * head_dim;
  for (const uint32_t kernel : {0x1d40u, 0x1d41u}) {
    HandMadeGraph graph;
    std::vector<half> q = random(rows * all, 2, 1), k = random(rows * all, 2, 2), v = random(rows * all, 2, 3),
                      z(rows * all);
    const std::vector<int64_t> shape = {1, rows, all};
    auto *out = graph.output("z", fp16, shape), *in = graph.input("q", fp16, shape);
    graph.call(kernel, {out, graph.intermediate(VELTDataTypeInt8, {6 * 32 * rows})},
               {in, graph.constant<half>(shape, k), graph.constant<half>({1}, {to_half(0.5f)}),
                graph.constant<half>(shape, v), graph.constant<int32_t>({1}, {heads})});
    ASSERT_EQ(graph.run({z.data(), q.data()}), 0);
    for (size_t i = 0; i < rows * heads; ++i) {
      const size_t row = i / heads, column = i % heads * head_dim;
      const auto expected = attend(
          kernel == 0x1d40 ? row + 1 : rows, head_dim,
          [&](size_t at) {
            double sum = 0;
            for (size_t e = 0; e < head_dim; ++e)
              sum += number(q[row * all + column + e]) * number(k[at * all + column + e]) / 2;
            return sum;
          },
          [&](size_t at, size_t c) { return number(v[at * all + column + c]); });
      for (size_t c = 0; c < head_dim; ++c) ASSERT_NEAR(number(z[row * all + column + c]), expected[c], 1e-2) << row;
    }
  }
}

// Two new positions behind three old ones; then the same caches again, for another query.
TEST(SpeechAttention, KeepsKeysAndValues) {
  constexpr int64_t heads = 2, head_dim = 4, all = heads * head_dim, old = 3, added = 2, total = old + added;
  std::vector<half> q = random(all, 1, 1), new_keys = random(added * all, 1, 2), old_keys = random(old * all, 1, 3),
                    new_values = random(added * all, 1, 4), old_values = random(old * all, 1, 5), z(all),
                    keys(total * all), values(total * all), again(all);
  const half one = to_half(1.0f);
  HandMadeGraph graph, cross;
  const std::vector<int64_t> cache = {1, heads, total, head_dim};
  auto *out = graph.output("z", fp16, {1, 1, all}), *out_keys = graph.output("keys", fp16, cache),
       *out_values = graph.output("values", fp16, cache);
  const auto rows = [&](const std::vector<half>& data, int64_t n) { return graph.constant<half>({1, n, all}, data); };
  const auto cached = [&](const std::vector<half>& data) {
    return graph.constant<half>({1, heads, old, head_dim}, data);
  };
  graph.call(0x1d4c, {out, out_keys, out_values, graph.intermediate(VELTDataTypeInt8, {6 * 32})},
             {rows(q, 1), rows(new_keys, added), cached(old_keys), graph.constant<half>({1}, {one}),
              rows(new_values, added), cached(old_values)});
  ASSERT_EQ(graph.run({z.data(), keys.data(), values.data()}), 0);
  for (size_t i = 0; i < keys.size(); ++i) {
    const size_t head = i / (total * head_dim), row = i / head_dim % total, column = i % head_dim;
    const auto expected = [&](const std::vector<half>& before, const std::vector<half>& after) {
      return row < old ? before[(head * old + row) * head_dim + column]
                       : after[(row - old) * all + head * head_dim + column];
    };
    ASSERT_EQ(keys[i].bits, expected(old_keys, new_keys).bits) << i;
    ASSERT_EQ(values[i].bits, expected(old_values, new_values).bits) << i;
  }
  for (size_t head = 0; head < heads; ++head) {
    const auto expected = attend(
        total, head_dim,
        [&](size_t at) {
          double sum = 0;
          for (size_t e = 0; e < head_dim; ++e)
            sum += number(q[head * head_dim + e]) * number(keys[(head * total + at) * head_dim + e]);
          return sum;
        },
        [&](size_t at, size_t c) { return number(values[(head * total + at) * head_dim + c]); });
    for (size_t c = 0; c < head_dim; ++c) ASSERT_NEAR(number(z[head * head_dim + c]), expected[c], 5e-3);
  }

  auto *result = cross.output("z", fp16, {1, 1, all}), *in = cross.input("q", fp16, {1, 1, all});
  cross.call(0x1d4d, {result, cross.intermediate(VELTDataTypeInt8, {1536 * 32})},
             {in, cross.constant<half>({1, 1, heads, total, head_dim}, keys), cross.constant<half>({1}, {one}),
              cross.constant<half>({1, 1, heads, total, head_dim}, values)});
  ASSERT_EQ(cross.run({again.data(), q.data()}), 0);
  for (size_t i = 0; i < z.size(); ++i) EXPECT_EQ(again[i].bits, z[i].bits);
}

}  // namespace
}  // namespace velt::test
