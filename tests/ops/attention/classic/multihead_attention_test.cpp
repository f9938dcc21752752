#include "foundation/element.h"
#include "foundation/layout.h"
#include "kernels/conversion/conversion.h"
#include "tests/support/messages.h"

#include <velt/attention.h>
#include <velt/filter.h>

#include <gmock/gmock.h>

#include <cmath>
#include <cstring>
#include <memory>
#include <random>

namespace velt::test {
namespace {

constexpr VELTDataType fp32 = VELTDataTypeFloat32, fp16 = VELTDataTypeFloat16;
constexpr double infinity = std::numeric_limits<double>::infinity();

// Elements of any floating type that a descriptor shows.
struct Tensor {
  VELTNDArrayDescriptor d{};
  view v;
  std::vector<std::byte> bytes;

  Tensor() = default;
  // `gap`: elements that nobody uses between the matrices of a last-major tensor.
  Tensor(VELTDataLayout layout, std::vector<size_t> sizes, VELTDataType type, size_t items = 1, size_t gap = 0) {
    d.layout = layout;
    d.data_type = type;
    std::ranges::copy(sizes, d.size);
    if (gap) d.stride[0] = 1, d.stride[1] = sizes[0], d.stride[2] = sizes[0] * sizes[1] + gap;
    ndarray_to_canonical(d, v);
    bytes.resize((element_count(v) + (gap ? gap * sizes[2] : 0)) * items * element_bytes(type));
  }
  void fill(uint32_t seed, float size = 0.5f) {
    std::mt19937 next(seed);
    for (size_t i = 0; i < count(); ++i) set(i, std::uniform_real_distribution(-size, size)(next));
  }
  size_t count() const { return bytes.empty() ? 0 : bytes.size() / element_bytes(d.data_type); }
  size_t item() const { return element_count(v); }
  bool is_gap(size_t i) const {
    return v.rank == 3 && d.stride[2] && i % d.stride[2] >= v.size[0] * v.size[1];
  }
  size_t place(size_t i, size_t j, size_t h, size_t item_index = 0) const {
    return i * static_cast<size_t>(v.stride[0]) + (v.rank > 1 ? j * static_cast<size_t>(v.stride[1]) : 0) +
           (v.rank > 2 ? h * static_cast<size_t>(v.stride[2]) : 0) + item_index * item();
  }
  double at(size_t i, size_t j = 0, size_t h = 0, size_t item_index = 0) const {
    return static_cast<double>(get(place(i, j, h, item_index)));
  }
  float get(size_t i) const {
    float x;
    convert_elements(1, d.data_type, &bytes[i * element_bytes(d.data_type)], fp32, &x);
    return x;
  }
  void set(size_t i, float x) { convert_elements(1, fp32, &x, d.data_type, &bytes[i * element_bytes(d.data_type)]); }
  // With its data: what a layer reads, or where a gradient goes.
  VELTNDArrayDescriptor given(VELTNDArrayFlags flags = 0) {
    VELTNDArrayDescriptor result = d;
    result.data = bytes.empty() ? nullptr : bytes.data();
    result.flags = flags;
    if (v.rank == 2 && !d.stride[1]) result.stride[2] = item();
    return result;
  }
};

struct Shape {
  size_t batch, T, S, heads, d_key, d_value;
  bool add_zero, extra, biases;
  VELTDataLayout weights, matrices;                      // layouts
  VELTFlags flags = 0;
  VELTDataType type = fp32;
  size_t gap = 0;
  size_t d_model = 6, k_dim = 5, v_dim = 7;
  size_t keys() const { return S + add_zero + extra; }
};

// The layer, and what it must answer, in double precision.
struct Attention {
  enum { query, key, value, output };
  Shape s;
  Tensor in[4], weights[4], bias[4], key_extra, value_extra;      // in[output] is the result
  std::vector<uint8_t> key_mask;
  Tensor term;

  explicit Attention(const Shape& shape) : s(shape) {
    const size_t rows[] = {s.d_model, s.k_dim, s.v_dim}, columns[] = {s.d_key, s.d_key, s.d_value};
    for (size_t i = 0; i < 3; ++i) {
      in[i] = Tensor(s.matrices, {i == query ? s.T : s.S, rows[i]}, s.type, s.batch);
      weights[i] = Tensor(s.weights, {rows[i], columns[i], s.heads}, s.type, 1, s.gap);
      if (s.biases) bias[i] = Tensor(VELTDataLayout2DLastMajor, {columns[i], s.heads}, s.type);
    }
    in[output] = Tensor(s.matrices, {s.T, s.d_model}, s.type, s.batch);
    weights[output] = Tensor(s.matrices, {s.heads * s.d_value, s.d_model}, s.type);
    if (s.biases) bias[output] = Tensor(VELTDataLayoutVector, {s.d_model}, s.type);
    if (s.extra) {
      key_extra = Tensor(VELTDataLayout2DLastMajor, {s.d_key, s.heads}, s.type);
      value_extra = Tensor(VELTDataLayout2DLastMajor, {s.d_value, s.heads}, s.type);
    }
    uint32_t seed = 1;
    for (Tensor* t : inputs()) t->fill(seed++);
  }
  // All that the result depends on, and has a gradient.
  std::vector<Tensor*> inputs() {
    return {&in[0],   &in[1],   &in[2],   &weights[0], &weights[1], &weights[2], &weights[3],
            &bias[0], &bias[1], &bias[2], &bias[3],    &key_extra,  &value_extra};
  }

  multihead_attention_layer_parameters layer(float dropout = 0) {
    const auto projection = [&](size_t i) {
      return multihead_attention_projection{in[i].d, weights[i].given(), bias[i].given()};
    };
    return {projection(query), projection(key), projection(value), s.add_zero, key_extra.given(), value_extra.given(),
            projection(output), dropout, 7};
  }

  double projected(size_t i, size_t item, size_t position, size_t column, size_t head) const {
    double sum = bias[i].bytes.empty() ? 0 : bias[i].at(column, head);
    for (size_t k = 0; k < in[i].v.size[1]; ++k)
      sum += in[i].at(position, k, 0, item) * weights[i].at(k, column, head);
    return sum;
  }
  // Of a position of the source, or of one behind it.
  double extended(size_t i, const Tensor& extra, size_t item, size_t position, size_t column, size_t head) const {
    if (position < s.S) return projected(i, item, position, column, head);
    return position == s.S && s.extra ? extra.at(column, head) : 0;
  }
  double added(size_t item, size_t head, size_t t, size_t position) const {
    if (position >= s.S) return 0;
    if (!key_mask.empty() && key_mask[item * s.S + position] == 1) return -infinity;
    return term.bytes.empty() ? 0 : term.at(t, position, 0, 0) * static_cast<double>(head + 1);
  }
  // Results [item][t][column].
  std::vector<double> expected() const {
    std::vector<double> result;
    for (size_t item = 0; item < s.batch; ++item) {
      std::vector<double> joined(s.T * s.heads * s.d_value);
      for (size_t head = 0; head < s.heads; ++head) {
        std::vector<double> keys, values;
        for (size_t p = 0; p < s.keys(); ++p) {
          for (size_t c = 0; c < s.d_key; ++c) keys.push_back(extended(key, key_extra, item, p, c, head));
          for (size_t c = 0; c < s.d_value; ++c) values.push_back(extended(value, value_extra, item, p, c, head));
        }
        for (size_t t = 0; t < s.T; ++t) {
          std::vector<double> scores(s.keys());
          for (size_t p = 0; p < s.keys(); ++p) scores[p] = added(item, head, t, p);
          for (size_t c = 0; c < s.d_key; ++c) {
            const double q = projected(query, item, t, c, head) / std::sqrt(static_cast<double>(s.d_key));
            for (size_t p = 0; p < s.keys(); ++p) scores[p] += q * keys[p * s.d_key + c];
          }
          const double most = std::ranges::max(scores);
          double sum = 0;
          for (double& x : scores) sum += x = most == -infinity ? 0 : std::exp(x - most);
          for (size_t p = 0; p < s.keys() && sum > 0; ++p)
            for (size_t c = 0; c < s.d_value; ++c)
              joined[(t * s.heads + head) * s.d_value + c] += scores[p] / sum * values[p * s.d_value + c];
        }
      }
      for (size_t t = 0; t < s.T; ++t)
        for (size_t j = 0; j < s.d_model; ++j) {
          double sum = bias[output].bytes.empty() ? 0 : bias[output].at(j);
          for (size_t k = 0; k < s.heads * s.d_value; ++k)
            sum += joined[t * s.heads * s.d_value + k] * weights[output].at(k, j);
          result.push_back(sum);
        }
    }
    return result;
  }
  void expect_result(double tolerance) const {
    const std::vector<double> all = expected();
    for (size_t i = 0; i < all.size(); ++i)
      ASSERT_NEAR(in[output].at(i / s.d_model % s.T, i % s.d_model, 0, i / s.d_model / s.T), all[i], tolerance) << i;
  }
};

struct Layer {
  Attention& a;
  filter_parameters parameters;
  VELTFilter filter;
  std::vector<std::byte> cache;

  explicit Layer(Attention& of, float dropout = 0) : a(of), parameters{of.s.flags, 0, nullptr, nullptr} {
    const multihead_attention_layer_parameters layer = a.layer(dropout);
    filter = VELTFilterCreateLayerMultiheadAttention(&layer, &parameters);
  }
  Layer(const Layer&) = delete;
  ~Layer() { VELTFilterDestroy(filter); }

  int call(size_t* cache_size, void* cache_data, size_t* workspace_size = nullptr, void* workspace = nullptr,
           const VELTNDArrayDescriptor* added = nullptr) {
    VELTNDArrayDescriptor mask{};
    mask.layout = VELTDataLayoutVector;
    mask.size[0] = a.s.S;
    mask.data_type = VELTDataTypeBoolean;
    mask.data = a.key_mask.data();
    return VELTApplyMultiheadAttention(filter, a.s.batch, a.in[0].bytes.data(), a.in[0].item(), a.in[1].bytes.data(),
                                       a.in[1].item(), a.key_mask.empty() ? nullptr : &mask, a.s.S,
                                       a.in[2].bytes.data(), a.in[2].item(), a.in[3].bytes.data(), a.in[3].item(),
                                       added, cache_size, cache_data, workspace_size, workspace);
  }
  int apply(const VELTNDArrayDescriptor* added = nullptr) { return call(nullptr, nullptr, nullptr, nullptr, added); }
  int apply_with_cache(size_t missing = 0) {
    size_t size = 0;
    if (call(&size, nullptr) != 0) return -1;
    cache.resize(size - missing);
    size = cache.size();
    return call(&size, cache.data());
  }
};

constexpr VELTFlags separate_heads = 1 << 18, narrow_sums = 3 << 20;
constexpr Shape shapes[] = {
    {2, 9, 11, 3, 4, 5, false, false, true, VELTDataLayout3DLastMajor, VELTDataLayout2DLastMajor},
    {2, 9, 11, 3, 4, 5, true, true, true, VELTDataLayout3DFirstMajor, VELTDataLayout2DFirstMajor},
    {3, 5, 4, 2, 3, 2, false, true, false, VELTDataLayoutHeadsInterleaved3D, VELTDataLayout2DFirstMajor},
    {1, 1, 1, 1, 1, 1, true, false, true, VELTDataLayoutImageCHW, VELTDataLayout2DLastMajor},
    {1, 8, 16, 2, 8, 8, false, false, true, VELTDataLayout3DLastMajor, VELTDataLayout2DLastMajor, separate_heads},
    {1, 3, 4, 3, 2, 2, false, false, true, VELTDataLayout3DLastMajor, VELTDataLayout2DLastMajor, 0, fp32, 5},
};

TEST(MultiheadAttention, EqualsItsDefinition) {
  for (const Shape& shape : shapes)
    for (const auto& [type, tolerance] : {std::pair{fp32, 2e-6}, {fp16, 2e-3}, {VELTDataTypeBFloat16, 2e-2}}) {
      Shape s = shape;
      s.type = type;
      SCOPED_TRACE(&shape - shapes);
      Attention a(s);
      Layer layer(a);
      ASSERT_TRUE(layer.filter);
      ASSERT_EQ(layer.apply(), 0);
      a.expect_result(tolerance);
      a.in[3].fill(99);
      ASSERT_EQ(layer.apply_with_cache(), 0);
      a.expect_result(tolerance);
      a.in[3].fill(99);
      ASSERT_EQ(layer.apply_with_cache(1), 0);             // a slot finds no room
      a.expect_result(tolerance);
    }
}

TEST(MultiheadAttention, KeepsNarrowSumsWhereAsked) {
  Shape s = shapes[0];
  s.type = fp16;
  s.flags = narrow_sums;
  Attention a(s);
  Layer layer(a);
  ASSERT_EQ(layer.apply_with_cache(), 0);
  a.expect_result(5e-3);
  const size_t queries = 9 * 4, values = 11 * 5, keys = 11 * 4, weights = 9 * 11, outputs = 9 * 5;
  EXPECT_EQ(layer.cache.size(), 2 * 2 * 3 * (queries + values + keys + weights + outputs));
}

// More queries than are compared at a time, with masks in all their forms.
TEST(MultiheadAttention, LeavesOutMaskedKeys) {
  Attention a({2, 150, 13, 2, 3, 2, false, false, false, VELTDataLayout3DLastMajor, VELTDataLayout2DLastMajor});
  Layer layer(a);
  a.key_mask.assign(2 * 13, 0);
  a.key_mask[3] = a.key_mask[13 + 12] = 1;
  a.key_mask[5] = 2;                                     // no mask
  ASSERT_EQ(layer.apply(), 0);
  a.expect_result(2e-6);

  a.term = Tensor(VELTDataLayout2DFirstMajor, {150, 13}, fp32);
  a.term.fill(5, 3);
  Tensor all(VELTDataLayout3DFirstMajor, {2, 150, 13}, fp32);
  for (size_t i = 0; i < all.count(); ++i)
    all.set(i, a.term.get(i % (150 * 13)) * static_cast<float>(i / (150 * 13) + 1));
  VELTNDArrayDescriptor added = all.given();
  ASSERT_EQ(layer.apply(&added), 0);
  a.expect_result(2e-6);

  // Truth leaves a pair out. The first query has no key at all.
  std::vector<uint8_t> causal(150 * 13);
  for (size_t t = 0; t < 150; ++t)
    for (size_t p = 0; p < 13; ++p) {
      causal[t * 13 + p] = p >= t;
      a.term.set(t * 13 + p, p >= t ? -std::numeric_limits<float>::infinity() : 0);
    }
  added = a.term.given();
  added.data_type = VELTDataTypeBoolean;
  added.data = causal.data();
  ASSERT_EQ(layer.apply(&added), 0);
  a.expect_result(2e-6);
}

// Gradients of the sum of all results, each times its place in `out_delta`.
struct Gradients {
  Attention of;                                          // gradients, in the places of what they belong to
  Tensor out_delta;

  explicit Gradients(const Attention& a) : of(a.s), out_delta(a.in[3]) { out_delta.fill(50, 1); }

  int compute(Layer& layer, VELTNDArrayFlags flags = 0, size_t* workspace_size = nullptr, void* workspace = nullptr) {
    multihead_attention_projection all[4];
    for (size_t i = 0; i < 4; ++i)
      all[i] = {of.in[i].given(flags), of.weights[i].given(flags), of.bias[i].given(flags)};
    all[3].target_desc = out_delta.given();
    const VELTNDArrayDescriptor key = of.key_extra.given(flags), value = of.value_extra.given(flags);
    const Attention& a = layer.a;
    return VELTApplyMultiheadAttentionBackward(
        layer.filter, a.s.batch, a.in[0].bytes.data(), a.in[0].item(), &all[0], a.in[1].bytes.data(), a.in[1].item(),
        nullptr, 0, &all[1], a.in[2].bytes.data(), a.in[2].item(), &all[2], nullptr, key.data ? &key : nullptr,
        value.data ? &value : nullptr, a.in[3].bytes.data(), a.in[3].item(), &all[3], layer.cache.size(),
        layer.cache.data(), workspace_size, workspace);
  }
  double weighted(const Attention& a) const {
    const std::vector<double> all = a.expected();
    double sum = 0;
    for (size_t i = 0; i < all.size(); ++i)
      sum += all[i] * out_delta.at(i / a.s.d_model % a.s.T, i % a.s.d_model, 0, i / a.s.d_model / a.s.T);
    return sum;
  }
};

TEST(MultiheadAttention, GradientsEqualFiniteDifferences) {
  for (const Shape& shape : shapes) {
    SCOPED_TRACE(&shape - shapes);
    Attention a(shape);
    Layer layer(a);
    ASSERT_EQ(layer.apply_with_cache(), 0);
    Gradients g(a);
    ASSERT_EQ(g.compute(layer), 0);
    const std::vector<Tensor*> inputs = a.inputs(), gradients = g.of.inputs();
    for (size_t i = 0; i < inputs.size(); ++i)
      for (size_t k = 0; k < inputs[i]->count(); k += 1 + inputs[i]->count() / 12) {
        if (inputs[i]->is_gap(k)) continue;
        const float x = inputs[i]->get(k), step = 0x1p-10f;
        inputs[i]->set(k, x + step);
        const double above = g.weighted(a);
        inputs[i]->set(k, x - step);
        const double slope = (above - g.weighted(a)) / (static_cast<double>(x + step) - static_cast<double>(x - step));
        inputs[i]->set(k, x);
        ASSERT_NEAR(static_cast<double>(gradients[i]->get(k)), slope, 2e-5 + 1e-5 * std::abs(slope)) << i << " " << k;
      }

    // Added to what is there.
    Gradients twice(a);
    for (size_t i = 0; i < gradients.size(); ++i) *twice.of.inputs()[i] = *gradients[i];
    ASSERT_EQ(twice.compute(layer, VELTNDArrayFlagBackpropAccumulate), 0);
    for (size_t i = 0; i < gradients.size(); ++i)
      for (size_t k = 0; k < gradients[i]->count(); ++k)
        ASSERT_NEAR(twice.of.inputs()[i]->get(k), (inputs[i]->is_gap(k) ? 1 : 2) * gradients[i]->get(k), 1e-4f);
  }
}

// Without a distance of their own, items follow each other as their rows do.
TEST(MultiheadAttention, RowsOfGradientsMayHaveGaps) {
  Attention a(shapes[1]);
  Layer layer(a);
  ASSERT_EQ(layer.apply_with_cache(), 0);
  Gradients packed(a), g(a);
  ASSERT_EQ(packed.compute(layer), 0);
  const size_t width = a.s.d_model;
  Tensor& delta = g.of.in[0];
  delta.d.stride[1] = 2 * width;
  delta.bytes.resize(2 * delta.bytes.size());
  ASSERT_EQ(g.compute(layer), 0);
  for (size_t i = 0; i < packed.of.in[0].count(); ++i)
    ASSERT_EQ(delta.get(i / width * 2 * width + i % width), packed.of.in[0].get(i)) << i;
}

// They are sums over the batch, which an optimizer reads after every one.
TEST(MultiheadAttention, WithoutItemsGradientsAreZero) {
  Shape s = shapes[1];
  s.batch = 1;
  Attention a(s);
  Gradients g(a);
  const std::vector<Tensor*> gradients = g.of.inputs();
  const std::vector<std::byte> given = gradients[3]->bytes;
  a.s.batch = 0;
  Layer layer(a);
  ASSERT_EQ(g.compute(layer, VELTNDArrayFlagBackpropAccumulate), 0);
  EXPECT_EQ(gradients[3]->bytes, given);
  ASSERT_EQ(g.compute(layer), 0);
  for (size_t i = 3; i < gradients.size(); ++i)
    for (size_t k = 0; k < gradients[i]->count(); ++k) ASSERT_EQ(gradients[i]->get(k), 0) << i;
}

// One tensor is queries, keys and values, and its gradient has one buffer, or its own. Halves are rounded once.
TEST(MultiheadAttention, SharedInputsHaveOneGradient) {
  for (const auto& [type, in_place] : {std::pair{fp32, false}, {fp32, true}, {fp16, false}}) {
    Shape s = shapes[0];
    s.S = s.T, s.k_dim = s.v_dim = s.d_model, s.type = type;
    Attention a(s);
    a.in[1].bytes = a.in[2].bytes = a.in[0].bytes;
    Layer layer(a);
    ASSERT_EQ(layer.apply_with_cache(), 0);
    Gradients apart(a), together(a);
    ASSERT_EQ(apart.compute(layer), 0);
    multihead_attention_projection all[4];
    for (size_t i = 0; i < 4; ++i) all[i] = {together.of.in[0].given(), together.of.weights[i].given(), {}};
    all[3].target_desc = together.out_delta.given();
    const void* in = a.in[0].bytes.data();
    if (in_place) in = std::memcpy(together.of.in[0].bytes.data(), in, a.in[0].bytes.size());
    const size_t n = a.in[0].item();
    ASSERT_EQ(VELTApplyMultiheadAttentionBackward(layer.filter, s.batch, in, n, &all[0], in, n, nullptr, 0, &all[1], in,
                                                  n, &all[2], nullptr, nullptr, nullptr, in, n, &all[3],
                                                  layer.cache.size(), layer.cache.data(), nullptr, nullptr),
              0);
    for (size_t i = 0; i < s.batch * n; ++i)
      ASSERT_NEAR(together.of.in[0].get(i), apart.of.in[0].get(i) + apart.of.in[1].get(i) + apart.of.in[2].get(i),
                  type == fp32 ? 1e-6f : 2e-3f);
    for (size_t i = 0; i < 3; ++i) EXPECT_EQ(together.of.weights[i].bytes, apart.of.weights[i].bytes) << i;
  }
}

// Half of the weights are gone, the others doubled, and the gradient knows which.
TEST(MultiheadAttention, DropoutIsTheSameInBothPasses) {
  Attention a(shapes[0]);
  Layer layer(a, 0.5f);
  ASSERT_EQ(VELTFilterGetStateSize(layer.filter), 256u);
  std::byte state[256], after[256];
  ASSERT_EQ(VELTFilterGetState(state, layer.filter), 0);
  float& rate = *static_cast<float*>(VELTGetPointer(layer.filter, VELTPointerTargetDropoutRate).data);
  rate = 0;                                              // a validation, which leaves the state as it is
  ASSERT_EQ(layer.apply_with_cache(), 0);
  ASSERT_EQ(VELTFilterGetState(after, layer.filter), 0);
  EXPECT_TRUE(std::ranges::equal(after, state));
  rate = 0.5f;
  ASSERT_EQ(layer.apply(), 0);
  const std::vector<std::byte> without_cache = a.in[3].bytes;
  ASSERT_EQ(layer.apply(), 0);                           // which draws other words
  EXPECT_NE(a.in[3].bytes, without_cache);
  ASSERT_EQ(VELTFilterSetState(layer.filter, state), 0);
  ASSERT_EQ(layer.apply_with_cache(), 0);
  EXPECT_EQ(a.in[3].bytes, without_cache);

  // Results are linear in the values' bias: with the same words, its gradient predicts them.
  Gradients g(a);
  ASSERT_EQ(g.compute(layer), 0);
  const auto weighted = [&] {
    double sum = 0;
    for (size_t i = 0; i < a.in[3].count(); ++i)
      sum += static_cast<double>(a.in[3].get(i)) * static_cast<double>(g.out_delta.get(i));
    return sum;
  };
  const double before = weighted();
  for (const size_t tensor : {2, 0}) {                   // values, then queries
    const float x = a.in[tensor].get(5), step = tensor == 2 ? 1.0f : 0x1p-6f;
    a.in[tensor].set(5, x + step);
    ASSERT_EQ(VELTFilterSetState(layer.filter, state), 0);
    ASSERT_EQ(layer.apply(), 0);
    EXPECT_NEAR((weighted() - before) / static_cast<double>(step), static_cast<double>(g.of.in[tensor].get(5)), 1e-3);
    a.in[tensor].set(5, x);
  }
}

TEST(MultiheadAttention, RefusesWhatDoesNotFit) {
  LogCapture log;
  const struct {
    void (*change)(multihead_attention_layer_parameters&);
    const char* message;
  } cases[] = {
      {[](auto& p) { p.query.target_desc.layout = VELTDataLayoutVector; },
       "Expected layer_params->query.target_desc to have exactly 2 dimensions, but it has 1"},
      {[](auto& p) { p.query.weights.size[1] = 7; },
       "Expected layer_params->query.weights to have shape (d_model, d_key, num_heads) = (6, 4, 3) but has actual "
       "shape "
       "(6, 7, 3)"},
      {[](auto& p) { p.key_attn_bias = p.key.bias; }, "must both be NULL or must both be not NULL"},
      {[](auto& p) { p.query.weights.data_type = fp16, p.key.weights.data_type = VELTDataTypeBFloat16; },
       "fp16 and bf16 may not be mixed"},
      {[](auto& p) { p.dropout = 2; }, "rate must be in the range"},
  };
  for (const auto& [change, message] : cases) {
    Attention a(shapes[0]);
    multihead_attention_layer_parameters layer = a.layer();
    change(layer);
    EXPECT_EQ(VELTFilterCreateLayerMultiheadAttention(&layer, nullptr), nullptr);
    EXPECT_THAT(log.take(), testing::HasSubstr(message));
  }

  Attention a(shapes[0]);
  Layer layer(a);
  size_t size = 0;
  ASSERT_EQ(layer.call(nullptr, nullptr, &size), 0);
  std::vector<std::byte> workspace(size);
  EXPECT_EQ(layer.call(nullptr, nullptr, &size, workspace.data()), 0);
  EXPECT_EQ(layer.call(nullptr, nullptr, &--size, workspace.data()), -1);
  EXPECT_THAT(log.take(), testing::HasSubstr("Supplied workspace is too small"));
  VELTNDArrayDescriptor added = a.in[0].given();
  EXPECT_EQ(layer.apply(&added), -1);
  EXPECT_THAT(log.take(), testing::HasSubstr("(target_length, source_length) = (9, 11), but passed tensor has"));

  // Sizes can be asked for before there are weights.
  Layer bare(a);
  VELTFilterDestroy(bare.filter);
  multihead_attention_layer_parameters without_weights = a.layer();
  without_weights.value.weights.data = nullptr;
  bare.filter = VELTFilterCreateLayerMultiheadAttention(&without_weights, nullptr);
  EXPECT_EQ(bare.call(&size, nullptr), 0);
  EXPECT_EQ(bare.apply(), -1);

  Gradients g(a);
  EXPECT_EQ(g.compute(layer), -1);
  EXPECT_THAT(log.take(), testing::HasSubstr("Only support for a full-size backprop_cache"));
  ASSERT_EQ(layer.apply_with_cache(), 0);
  ASSERT_EQ(g.compute(layer, 0, &size), 0);
  workspace.resize(size);
  EXPECT_EQ(g.compute(layer, 0, &size, workspace.data()), 0);
  EXPECT_EQ(g.compute(layer, 0, &--size, workspace.data()), -1);
  EXPECT_THAT(log.take(), testing::HasSubstr("Insufficient workspace supplied"));
  g.of.weights[1] = Tensor(VELTDataLayout3DLastMajor, {5, 4, 2}, fp32);
  EXPECT_EQ(g.compute(layer), -1);
  EXPECT_THAT(log.take(), testing::HasSubstr("a gradient is missing, or is not shaped like its tensor"));
}

}  // namespace
}  // namespace velt::test
