/*
 * Compares the multi-head attention layer, forward and backward, with a slow calculation in double
 * precision. Attention owns the tensors and computes the expected results from them. Layer creates
 * the filter and calls it on the same buffers, so a test can change a tensor or mask in Attention
 * and call again. Gradients has a second Attention of the same shape as destination of the
 * backward pass, which, unless the batch is empty, needs the cache that apply_with_cache() left in
 * Layer. Its reference is the slope of a weighted sum of the expected results.
 */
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

// A descriptor and its data, of any floating-point type.
struct Tensor {
  // `d` has the sizes, layout and strides as a caller gives them, without data. `v` is its
  // canonical form, which index_of() uses, so the reference calculation needn't know the layout.
  // `v` is computed once: a later change to `d` doesn't reach it.
  VELTNDArrayDescriptor d{};
  view v;
  std::vector<std::byte> bytes;

  Tensor() = default;
  // `gap`: unused elements between the matrices of a last-major tensor.
  Tensor(VELTDataLayout layout, std::vector<size_t> sizes, VELTDataType type, size_t items = 1, size_t gap = 0) {
    d.layout = layout;
    d.data_type = type;
    std::ranges::copy(sizes, d.size);
    // Strides are set only for a gap and are otherwise left at 0. Sizes {6, 2, 3} with a gap of 5
    // give strides 1, 6 and 17, and 36 + 15 = 51 elements, as the last matrix has a gap behind it
    // too. This needs three sizes and a layout whose last index is the major one.
    if (gap) d.stride[0] = 1, d.stride[1] = sizes[0], d.stride[2] = sizes[0] * sizes[1] + gap;
    ndarray_to_canonical(d, v);
    bytes.resize((element_count(v) + (gap ? gap * sizes[2] : 0)) * items * element_bytes(type));
  }
  void fill(uint32_t seed, float magnitude = 0.5f) {
    std::mt19937 generator(seed);
    // Fills by position in memory, gaps and all items included. The type affects only the
    // rounding, and an empty tensor stays empty.
    for (size_t i = 0; i < count(); ++i) set(i, std::uniform_real_distribution(-magnitude, magnitude)(generator));
  }
  size_t count() const { return bytes.empty() ? 0 : bytes.size() / element_bytes(d.data_type); }
  size_t item_size() const { return element_count(v); }
  // With strides 1, 6 and 17, positions 12 to 16 of each 17 belong to no matrix.
  bool is_gap(size_t i) const {
    return v.rank == 3 && d.stride[2] && i % d.stride[2] >= v.size[0] * v.size[1];
  }
  size_t index_of(size_t i, size_t j, size_t h, size_t item_index = 0) const {
    return i * static_cast<size_t>(v.stride[0]) + (v.rank > 1 ? j * static_cast<size_t>(v.stride[1]) : 0) +
           (v.rank > 2 ? h * static_cast<size_t>(v.stride[2]) : 0) + item_index * item_size();
  }
  double value_at(size_t i, size_t j = 0, size_t h = 0, size_t item_index = 0) const {
    return static_cast<double>(get(index_of(i, j, h, item_index)));
  }
  float get(size_t i) const {
    float x;
    convert_elements(1, d.data_type, &bytes[i * element_bytes(d.data_type)], fp32, &x);
    return x;
  }
  void set(size_t i, float x) { convert_elements(1, fp32, &x, d.data_type, &bytes[i * element_bytes(d.data_type)]); }
  // The descriptor with its data: an operand of a layer, or the destination of a gradient.
  VELTNDArrayDescriptor with_data(VELTNDArrayFlags flags = 0) {
    VELTNDArrayDescriptor result = d;
    // An empty tensor gives a descriptor with null data, which stands for an operand that the
    // layer doesn't have.
    result.data = bytes.empty() ? nullptr : bytes.data();
    result.flags = flags;
    // The third stride of a matrix is the distance between the items of a batch. It is left out
    // where a test has set a distance between rows, as RowsOfGradientsMayHaveGaps does.
    if (v.rank == 2 && !d.stride[1]) result.stride[2] = item_size();
    return result;
  }
};

// `T` counts queries and `S` source positions, behind which up to two further keys may follow.
// Lists in braces fill the members in order, so a case that sets `gap` has to spell out flags and
// type before it.
struct Shape {
  size_t batch, T, S, heads, d_key, d_value;
  bool has_zero_position, has_extra_position, has_biases;
  VELTDataLayout weight_layout, matrix_layout;           // of 3D weights and of matrices
  VELTFlags flags = 0;
  VELTDataType type = fp32;
  size_t gap = 0;
  size_t d_model = 6, k_dim = 5, v_dim = 7;
  size_t key_count() const { return S + has_zero_position + has_extra_position; }
};

// A layer's tensors, and its expected results in double precision.
struct Attention {
  enum { query, key, value, output };
  Shape s;
  Tensor in[4], weights[4], bias[4], key_extra, value_extra;      // in[output] holds the results
  std::vector<uint8_t> key_mask;
  // Scores that a mask adds for [query][key], the same for all items. added_score() multiplies
  // them by head + 1, so that heads differ.
  Tensor added_scores;

  explicit Attention(const Shape& shape) : s(shape) {
    const size_t rows[] = {s.d_model, s.k_dim, s.v_dim}, columns[] = {s.d_key, s.d_key, s.d_value};
    for (size_t i = 0; i < 3; ++i) {
      in[i] = Tensor(s.matrix_layout, {i == query ? s.T : s.S, rows[i]}, s.type, s.batch);
      weights[i] = Tensor(s.weight_layout, {rows[i], columns[i], s.heads}, s.type, 1, s.gap);
      if (s.has_biases) bias[i] = Tensor(VELTDataLayout2DLastMajor, {columns[i], s.heads}, s.type);
    }
    in[output] = Tensor(s.matrix_layout, {s.T, s.d_model}, s.type, s.batch);
    weights[output] = Tensor(s.matrix_layout, {s.heads * s.d_value, s.d_model}, s.type);
    if (s.has_biases) bias[output] = Tensor(VELTDataLayoutVector, {s.d_model}, s.type);
    if (s.has_extra_position) {
      key_extra = Tensor(VELTDataLayout2DLastMajor, {s.d_key, s.heads}, s.type);
      value_extra = Tensor(VELTDataLayout2DLastMajor, {s.d_value, s.heads}, s.type);
    }
    uint32_t seed = 1;
    // Absent tensors are in the list too and use up a seed, so the others get the same seeds with
    // or without biases.
    for (Tensor* t : inputs()) t->fill(seed++);
  }
  // Returns all tensors that the result depends on and that have a gradient.
  std::vector<Tensor*> inputs() {
    // Tests rely on the order: indices 0 to 2 are data of the items, while those from 3 on are
    // weights, biases and extra positions, which all items share. In two objects of the same
    // shape, a tensor and its gradient have the same index.
    return {&in[0],   &in[1],   &in[2],   &weights[0], &weights[1], &weights[2], &weights[3],
            &bias[0], &bias[1], &bias[2], &bias[3],    &key_extra,  &value_extra};
  }

  // The descriptors point into this object's buffers, which must stay alive and keep their size
  // while they are used. Inputs are described without data, since their pointers come with each
  // call.
  multihead_attention_layer_parameters layer(float dropout = 0) {
    const auto projection = [&](size_t i) {
      return multihead_attention_projection{in[i].d, weights[i].with_data(), bias[i].with_data()};
    };
    return {projection(query),
            projection(key),
            projection(value),
            s.has_zero_position,
            key_extra.with_data(),
            value_extra.with_data(),
            projection(output),
            dropout,
            7};
  }

  double project(size_t i, size_t item, size_t position, size_t column, size_t head) const {
    double sum = bias[i].bytes.empty() ? 0 : bias[i].value_at(column, head);
    for (size_t k = 0; k < in[i].v.size[1]; ++k)
      sum += in[i].value_at(position, k, 0, item) * weights[i].value_at(k, column, head);
    return sum;
  }
  // Projects a position of the source, or returns the value of an extra or zero position behind the source.
  double project_extended(size_t i, const Tensor& extra_position, size_t item, size_t position, size_t column,
                          size_t head) const {
    // With S = 11 and both extensions, position 11 is the extra one and 12 the zero one. With the
    // zero position alone, position 11 is already zero.
    if (position < s.S) return project(i, item, position, column, head);
    return position == s.S && s.has_extra_position ? extra_position.value_at(column, head) : 0;
  }
  double added_score(size_t item, size_t head, size_t t, size_t position) const {
    // Masks cover source positions only, so an extra or zero position is never excluded. The
    // factor head + 1 leaves 0 and -infinity as they are, so a mask of these two values acts alike
    // in every head.
    if (position >= s.S) return 0;
    if (!key_mask.empty() && key_mask[item * s.S + position] == 1) return -infinity;
    return added_scores.bytes.empty() ? 0 : added_scores.value_at(t, position, 0, 0) * static_cast<double>(head + 1);
  }
  // Returns the results as [item][t][column].
  std::vector<double> expected() const {
    std::vector<double> result;
    for (size_t item = 0; item < s.batch; ++item) {
      std::vector<double> concatenated(s.T * s.heads * s.d_value);
      for (size_t head = 0; head < s.heads; ++head) {
        std::vector<double> keys, values;
        for (size_t p = 0; p < s.key_count(); ++p) {
          for (size_t c = 0; c < s.d_key; ++c) keys.push_back(project_extended(key, key_extra, item, p, c, head));
          for (size_t c = 0; c < s.d_value; ++c)
            values.push_back(project_extended(value, value_extra, item, p, c, head));
        }
        for (size_t t = 0; t < s.T; ++t) {
          std::vector<double> scores(s.key_count());
          for (size_t p = 0; p < s.key_count(); ++p) scores[p] = added_score(item, head, t, p);
          for (size_t c = 0; c < s.d_key; ++c) {
            const double q = project(query, item, t, c, head) / std::sqrt(static_cast<double>(s.d_key));
            for (size_t p = 0; p < s.key_count(); ++p) scores[p] += q * keys[p * s.d_key + c];
          }
          const double maximum = std::ranges::max(scores);
          double sum = 0;
          // Subtracting the maximum keeps exp() at 1 or less. The assignment goes through the
          // reference, so `scores` holds the weights afterwards, still to be divided by their sum.
          // If all keys are masked, the maximum is -infinity, and subtracting it from itself would
          // give NaN. Zeros are stored instead, the sum stays 0, the next loop is skipped, and the
          // head contributes nothing for this query.
          for (double& x : scores) sum += x = maximum == -infinity ? 0 : std::exp(x - maximum);
          for (size_t p = 0; p < s.key_count() && sum > 0; ++p)
            for (size_t c = 0; c < s.d_value; ++c)
              concatenated[(t * s.heads + head) * s.d_value + c] += scores[p] / sum * values[p * s.d_value + c];
        }
      }
      for (size_t t = 0; t < s.T; ++t)
        for (size_t j = 0; j < s.d_model; ++j) {
          double sum = bias[output].bytes.empty() ? 0 : bias[output].value_at(j);
          for (size_t k = 0; k < s.heads * s.d_value; ++k)
            sum += concatenated[t * s.heads * s.d_value + k] * weights[output].value_at(k, j);
          result.push_back(sum);
        }
    }
    return result;
  }
  void expect_result(double tolerance) const {
    const std::vector<double> expected_values = expected();
    // With d_model = 6 and T = 9, index 100 is column 4 of row 16, which is query 7 of item 1.
    for (size_t i = 0; i < expected_values.size(); ++i)
      ASSERT_NEAR(in[output].value_at(i / s.d_model % s.T, i % s.d_model, 0, i / s.d_model / s.T), expected_values[i],
                  tolerance)
          << i;
  }
};

struct Layer {
  // Being a reference, it lets each call see the current batch size, key mask and buffers. It has
  // to outlive the layer.
  Attention& a;
  filter_parameters parameters;
  VELTFilter filter;
  std::vector<std::byte> cache;

  explicit Layer(Attention& attention, float dropout = 0)
      : a(attention), parameters{attention.s.flags, 0, nullptr, nullptr} {
    const multihead_attention_layer_parameters layer = a.layer(dropout);
    filter = VELTFilterCreateLayerMultiheadAttention(&layer, &parameters);
  }
  Layer(const Layer&) = delete;
  ~Layer() { VELTFilterDestroy(filter); }

  // Sizes are passed by pointer. With a size but no buffer, the call stores the number of bytes
  // needed; with neither, it still computes the results.
  int call(size_t* cache_size, void* cache_data, size_t* workspace_size = nullptr, void* workspace = nullptr,
           const VELTNDArrayDescriptor* added_mask = nullptr) {
    VELTNDArrayDescriptor mask{};
    mask.layout = VELTDataLayoutVector;
    mask.size[0] = a.s.S;
    mask.data_type = VELTDataTypeBoolean;
    mask.data = a.key_mask.data();
    return VELTApplyMultiheadAttention(
        filter, a.s.batch, a.in[0].bytes.data(), a.in[0].item_size(), a.in[1].bytes.data(), a.in[1].item_size(),
        a.key_mask.empty() ? nullptr : &mask, a.s.S, a.in[2].bytes.data(), a.in[2].item_size(), a.in[3].bytes.data(),
        a.in[3].item_size(), added_mask, cache_size, cache_data, workspace_size, workspace);
  }
  int apply(const VELTNDArrayDescriptor* added_mask = nullptr) {
    return call(nullptr, nullptr, nullptr, nullptr, added_mask);
  }
  // Asks for the size, then calls with a buffer that is `missing_bytes` smaller. The buffer stays
  // in `cache` for the backward pass, so a further call replaces what that pass will read.
  int apply_with_cache(size_t missing_bytes = 0) {
    size_t size = 0;
    if (call(&size, nullptr) != 0) return -1;
    cache.resize(size - missing_bytes);
    size = cache.size();
    return call(&size, cache.data());
  }
};

constexpr VELTFlags separate_heads = 1 << 18, sums_in_16_bits = 3 << 20;
// The leading numbers are batch, T, S, heads, d_key and d_value. Tests also pick cases by index,
// so the order matters: [0] has neither a zero nor an extra position, and [1] has both, with
// first-major layouts.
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
      // Overwrites the previous results, so that a call that writes nothing can't pass. Expected
      // values come from the inputs as stored, so their rounding to the type doesn't count against
      // the tolerance.
      a.in[3].fill(99);
      ASSERT_EQ(layer.apply_with_cache(), 0);
      a.expect_result(tolerance);
      a.in[3].fill(99);
      ASSERT_EQ(layer.apply_with_cache(1), 0);             // a cache one byte too small: the last slot isn't stored
      a.expect_result(tolerance);
    }
}

TEST(MultiheadAttention, KeepsNarrowSumsWhereAsked) {
  Shape s = shapes[0];
  s.type = fp16;
  s.flags = sums_in_16_bits;
  Attention a(s);
  Layer layer(a);
  ASSERT_EQ(layer.apply_with_cache(), 0);
  a.expect_result(5e-3);
  const size_t queries = 9 * 4, values = 11 * 5, keys = 11 * 4, weights = 9 * 11, outputs = 9 * 5;
  // Each cached element takes 2 bytes. With 2 items and 3 heads the size is 2 * 2 * 3 * (36 + 55 +
  // 44 + 99 + 45) = 12 * 279 = 3348 bytes.
  EXPECT_EQ(layer.cache.size(), 2 * 2 * 3 * (queries + values + keys + weights + outputs));
}

// More queries than one block of scores has, with each form of mask.
TEST(MultiheadAttention, LeavesOutMaskedKeys) {
  Attention a({2, 150, 13, 2, 3, 2, false, false, false, VELTDataLayout3DLastMajor, VELTDataLayout2DLastMajor});
  Layer layer(a);
  a.key_mask.assign(2 * 13, 0);
  // Item 0 loses key 3 and item 1 its last key, 12. This mask stays set for the calls below, which
  // combine it with an added one.
  a.key_mask[3] = a.key_mask[13 + 12] = 1;
  a.key_mask[5] = 2;                                     // only 1 masks a key
  ASSERT_EQ(layer.apply(), 0);
  a.expect_result(2e-6);

  a.added_scores = Tensor(VELTDataLayout2DFirstMajor, {150, 13}, fp32);
  a.added_scores.fill(5, 3);
  Tensor mask_of_all_heads(VELTDataLayout3DFirstMajor, {2, 150, 13}, fp32);
  // Head 0 gets the scores as they are and head 1 gets them doubled, as in added_score(). Both
  // factors are exact in fp32, so layer and reference start from equal scores.
  for (size_t i = 0; i < mask_of_all_heads.count(); ++i)
    mask_of_all_heads.set(i, a.added_scores.get(i % (150 * 13)) * static_cast<float>(i / (150 * 13) + 1));
  VELTNDArrayDescriptor added_mask = mask_of_all_heads.with_data();
  ASSERT_EQ(layer.apply(&added_mask), 0);
  a.expect_result(2e-6);

  // A boolean mask: true excludes a pair of query and key. The first query has no key at all.
  std::vector<uint8_t> causal(150 * 13);
  for (size_t t = 0; t < 150; ++t)
    for (size_t p = 0; p < 13; ++p) {
      // Query t may use keys 0 to t - 1, so from query 13 on this mask excludes nothing. For
      // expected(), the same rule is written as -infinity or 0.
      causal[t * 13 + p] = p >= t;
      a.added_scores.set(t * 13 + p, p >= t ? -std::numeric_limits<float>::infinity() : 0);
    }
  // Layout and sizes come from `added_scores`, the data from the boolean bytes. With only two
  // dimensions, the mask applies to all heads.
  added_mask = a.added_scores.with_data();
  added_mask.data_type = VELTDataTypeBoolean;
  added_mask.data = causal.data();
  ASSERT_EQ(layer.apply(&added_mask), 0);
  a.expect_result(2e-6);
}

// Gradients of the weighted sum of all results, whose weights are `out_delta`.
struct Gradients {
  Attention deltas;                                      // gradients, each in the member of its tensor
  Tensor out_delta;

  // The constructor of `deltas` fills it with random numbers, so a gradient that the pass fails to
  // write doesn't look like a zero. `out_delta` is copied for its shape, then gets its own values
  // between -1 and 1.
  explicit Gradients(const Attention& a) : deltas(a.s), out_delta(a.in[3]) { out_delta.fill(50, 1); }

  // Expects results and cache of apply_with_cache() for the inputs as they are now. With an empty
  // cache it returns -1, unless there are no items.
  int compute(Layer& layer, VELTNDArrayFlags flags = 0, size_t* workspace_size = nullptr, void* workspace = nullptr) {
    multihead_attention_projection projections[4];
    for (size_t i = 0; i < 4; ++i)
      projections[i] = {deltas.in[i].with_data(flags), deltas.weights[i].with_data(flags),
                        deltas.bias[i].with_data(flags)};
    // For the last projection this isn't a destination but the gradient of the results, from which
    // the pass starts.
    projections[3].target_desc = out_delta.with_data();
    const VELTNDArrayDescriptor key = deltas.key_extra.with_data(flags), value = deltas.value_extra.with_data(flags);
    const Attention& a = layer.a;
    return VELTApplyMultiheadAttentionBackward(
        layer.filter, a.s.batch, a.in[0].bytes.data(), a.in[0].item_size(), &projections[0], a.in[1].bytes.data(),
        a.in[1].item_size(), nullptr, 0, &projections[1], a.in[2].bytes.data(), a.in[2].item_size(), &projections[2],
        nullptr, key.data ? &key : nullptr, value.data ? &value : nullptr, a.in[3].bytes.data(), a.in[3].item_size(),
        &projections[3], layer.cache.size(), layer.cache.data(), workspace_size, workspace);
  }
  // A single number whose derivative by an element of a tensor is the gradient that compute()
  // stores for it. It uses expected(), because rounding in the layer's own fp32 results would blur
  // the small differences.
  double weighted_sum(const Attention& a) const {
    const std::vector<double> results = a.expected();
    double sum = 0;
    for (size_t i = 0; i < results.size(); ++i)
      sum += results[i] * out_delta.value_at(i / a.s.d_model % a.s.T, i % a.s.d_model, 0, i / a.s.d_model / a.s.T);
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
    const std::vector<Tensor*> inputs = a.inputs(), gradients = g.deltas.inputs();
    for (size_t i = 0; i < inputs.size(); ++i)
      for (size_t k = 0; k < inputs[i]->count(); k += 1 + inputs[i]->count() / 12) {
        if (inputs[i]->is_gap(k)) continue;
        const float x = inputs[i]->get(k), step = 0x1p-10f;
        inputs[i]->set(k, x + step);
        const double sum_above = g.weighted_sum(a);
        inputs[i]->set(k, x - step);
        // Divides by the distance between the two stored values, which isn't exactly 2 * step,
        // since x + step and x - step are rounded to fp32.
        const double slope =
            (sum_above - g.weighted_sum(a)) / (static_cast<double>(x + step) - static_cast<double>(x - step));
        inputs[i]->set(k, x);
        ASSERT_NEAR(static_cast<double>(gradients[i]->get(k)), slope, 2e-5 + 1e-5 * std::abs(slope)) << i << " " << k;
      }

    // With the flag, gradients are added to the buffers' contents.
    Gradients accumulated(a);
    // The second pass starts from the gradients just computed and has to double them. Elements in
    // gaps aren't part of the tensor and must keep their value, hence the factor 1 below.
    for (size_t i = 0; i < gradients.size(); ++i) *accumulated.deltas.inputs()[i] = *gradients[i];
    ASSERT_EQ(accumulated.compute(layer, VELTNDArrayFlagBackpropAccumulate), 0);
    for (size_t i = 0; i < gradients.size(); ++i)
      for (size_t k = 0; k < gradients[i]->count(); ++k)
        ASSERT_NEAR(accumulated.deltas.inputs()[i]->get(k), (inputs[i]->is_gap(k) ? 1 : 2) * gradients[i]->get(k),
                    1e-4f);
  }
}

// Without a stride between items, an item begins where the rows of the previous one end, gaps included.
TEST(MultiheadAttention, RowsOfGradientsMayHaveGaps) {
  Attention a(shapes[1]);
  Layer layer(a);
  ASSERT_EQ(layer.apply_with_cache(), 0);
  Gradients packed(a), g(a);
  ASSERT_EQ(packed.compute(layer), 0);
  const size_t width = a.s.d_model;
  Tensor& delta = g.deltas.in[0];
  // Rows are now 12 elements apart, of which 6 are used. As this stride is set, with_data() gives
  // no distance between items.
  delta.d.stride[1] = 2 * width;
  delta.bytes.resize(2 * delta.bytes.size());
  ASSERT_EQ(g.compute(layer), 0);
  // Element 56 of the packed gradient is column 2 of row 9, the first row of item 1. Here it is
  // expected at 9 * 12 + 2 = 110.
  for (size_t i = 0; i < packed.deltas.in[0].count(); ++i)
    ASSERT_EQ(delta.get(i / width * 2 * width + i % width), packed.deltas.in[0].get(i)) << i;
}

// Gradients of weights are sums over the batch. An optimizer reads them after every batch, even after an empty one.
TEST(MultiheadAttention, WithoutItemsGradientsAreZero) {
  Shape s = shapes[1];
  // One item while the tensors are made, so that the gradients' buffers aren't empty. The batch
  // becomes 0 afterwards, which `layer` sees through its reference. No forward pass is needed.
  s.batch = 1;
  Attention a(s);
  Gradients g(a);
  const std::vector<Tensor*> gradients = g.deltas.inputs();
  const std::vector<std::byte> old_bytes = gradients[3]->bytes;
  a.s.batch = 0;
  Layer layer(a);
  ASSERT_EQ(g.compute(layer, VELTNDArrayFlagBackpropAccumulate), 0);
  EXPECT_EQ(gradients[3]->bytes, old_bytes);
  ASSERT_EQ(g.compute(layer), 0);
  for (size_t i = 3; i < gradients.size(); ++i)
    for (size_t k = 0; k < gradients[i]->count(); ++k) ASSERT_EQ(gradients[i]->get(k), 0) << i;
}

// Queries, keys and values are the same tensor. The three gradients are summed in one buffer, which may be the input's
// own. Sums in fp16 are rounded once.
TEST(MultiheadAttention, SharedInputsHaveOneGradient) {
  for (const auto& [type, in_place] : {std::pair{fp32, false}, {fp32, true}, {fp16, false}}) {
    Shape s = shapes[0];
    s.S = s.T, s.k_dim = s.v_dim = s.d_model, s.type = type;
    Attention a(s);
    a.in[1].bytes = a.in[2].bytes = a.in[0].bytes;
    Layer layer(a);
    ASSERT_EQ(layer.apply_with_cache(), 0);
    Gradients separate(a), shared(a);
    ASSERT_EQ(separate.compute(layer), 0);
    multihead_attention_projection projections[4];
    for (size_t i = 0; i < 4; ++i)
      projections[i] = {shared.deltas.in[0].with_data(), shared.deltas.weights[i].with_data(), {}};
    projections[3].target_desc = shared.out_delta.with_data();
    const void* in = a.in[0].bytes.data();
    // The destination now holds the input as well. Gradients of the weights depend on the inputs,
    // so these have to be read before the sum replaces them. memcpy returns its destination.
    if (in_place) in = std::memcpy(shared.deltas.in[0].bytes.data(), in, a.in[0].bytes.size());
    const size_t n = a.in[0].item_size();
    ASSERT_EQ(
        VELTApplyMultiheadAttentionBackward(layer.filter, s.batch, in, n, &projections[0], in, n, nullptr, 0,
                                            &projections[1], in, n, &projections[2], nullptr, nullptr, nullptr, in, n,
                                            &projections[3], layer.cache.size(), layer.cache.data(), nullptr, nullptr),
        0);
    for (size_t i = 0; i < s.batch * n; ++i)
      ASSERT_NEAR(shared.deltas.in[0].get(i),
                  separate.deltas.in[0].get(i) + separate.deltas.in[1].get(i) + separate.deltas.in[2].get(i),
                  type == fp32 ? 1e-6f : 2e-3f);
    for (size_t i = 0; i < 3; ++i) EXPECT_EQ(shared.deltas.weights[i].bytes, separate.deltas.weights[i].bytes) << i;
  }
}

// Dropout sets half of the attention weights to zero and doubles the others. The backward pass uses the same mask.
TEST(MultiheadAttention, DropoutIsTheSameInBothPasses) {
  Attention a(shapes[0]);
  Layer layer(a, 0.5f);
  ASSERT_EQ(VELTFilterGetStateSize(layer.filter), 256u);
  std::byte state[256], state_after[256];
  // Saved before the first draw, so that setting it again makes a later call draw the same
  // numbers.
  ASSERT_EQ(VELTFilterGetState(state, layer.filter), 0);
  // Refers to the rate inside the layer: an assignment takes effect with the next call.
  float& rate = *static_cast<float*>(VELTGetPointer(layer.filter, VELTPointerTargetDropoutRate).data);
  rate = 0;                                              // for a validation, which draws no random numbers
  ASSERT_EQ(layer.apply_with_cache(), 0);
  ASSERT_EQ(VELTFilterGetState(state_after, layer.filter), 0);
  EXPECT_TRUE(std::ranges::equal(state_after, state));
  rate = 0.5f;
  ASSERT_EQ(layer.apply(), 0);
  const std::vector<std::byte> without_cache = a.in[3].bytes;
  ASSERT_EQ(layer.apply(), 0);                           // a second call draws other random numbers
  EXPECT_NE(a.in[3].bytes, without_cache);
  ASSERT_EQ(VELTFilterSetState(layer.filter, state), 0);
  ASSERT_EQ(layer.apply_with_cache(), 0);
  EXPECT_EQ(a.in[3].bytes, without_cache);

  // Results are linear in the values: with the same random numbers, the gradient predicts how they change.
  Gradients g(a);
  ASSERT_EQ(g.compute(layer), 0);
  const auto weighted_sum = [&] {
    double sum = 0;
    for (size_t i = 0; i < a.in[3].count(); ++i)
      sum += static_cast<double>(a.in[3].get(i)) * static_cast<double>(g.out_delta.get(i));
    return sum;
  };
  const double sum_before = weighted_sum();
  // Values can move by a whole 1, as any step gives the same slope there. Queries act through
  // softmax, which isn't linear, so their step is small.
  for (const size_t tensor : {2, 0}) {                   // values, then queries
    const float x = a.in[tensor].get(5), step = tensor == 2 ? 1.0f : 0x1p-6f;
    a.in[tensor].set(5, x + step);
    ASSERT_EQ(VELTFilterSetState(layer.filter, state), 0);
    ASSERT_EQ(layer.apply(), 0);
    EXPECT_NEAR((weighted_sum() - sum_before) / static_cast<double>(step),
                static_cast<double>(g.deltas.in[tensor].get(5)), 1e-3);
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
  // The size asked for is also the least that is accepted: one byte less is refused.
  EXPECT_EQ(layer.call(nullptr, nullptr, &--size, workspace.data()), -1);
  EXPECT_THAT(log.take(), testing::HasSubstr("Supplied workspace is too small"));
  VELTNDArrayDescriptor invalid_mask = a.in[0].with_data();
  EXPECT_EQ(layer.apply(&invalid_mask), -1);
  EXPECT_THAT(log.take(), testing::HasSubstr("(target_length, source_length) = (9, 11), but passed tensor has"));

  // The cache size can be queried before there are weights.
  Layer without_data(a);
  // The destructor destroys only the filter that is stored last, so the first one has to go here.
  VELTFilterDestroy(without_data.filter);
  multihead_attention_layer_parameters without_weights = a.layer();
  without_weights.value.weights.data = nullptr;
  without_data.filter = VELTFilterCreateLayerMultiheadAttention(&without_weights, nullptr);
  EXPECT_EQ(without_data.call(&size, nullptr), 0);
  EXPECT_EQ(without_data.apply(), -1);

  Gradients g(a);
  // Until now `layer` has run without a cache, so the buffer passed on is empty.
  EXPECT_EQ(g.compute(layer), -1);
  EXPECT_THAT(log.take(), testing::HasSubstr("Only support for a full-size backprop_cache"));
  ASSERT_EQ(layer.apply_with_cache(), 0);
  ASSERT_EQ(g.compute(layer, 0, &size), 0);
  workspace.resize(size);
  EXPECT_EQ(g.compute(layer, 0, &size, workspace.data()), 0);
  EXPECT_EQ(g.compute(layer, 0, &--size, workspace.data()), -1);
  EXPECT_THAT(log.take(), testing::HasSubstr("Insufficient workspace supplied"));
  // The weights of the key have 3 heads, this destination only 2.
  g.deltas.weights[1] = Tensor(VELTDataLayout3DLastMajor, {5, 4, 2}, fp32);
  EXPECT_EQ(g.compute(layer), -1);
  EXPECT_THAT(log.take(), testing::HasSubstr("a gradient is missing, or is not shaped like its tensor"));
}

}  // namespace
}  // namespace velt::test
