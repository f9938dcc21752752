/*
 * Tests tensor contractions and matrix products on small tensors held in memory. Results are
 * compared with a slow evaluator that loops over index combinations, with sums written out in the
 * test, or with a second entry point that must agree. Gradients are compared with differences of a
 * loss, and refusals with the text that was logged. The tests share a tensor type, which keeps its
 * data and descriptor together, and an owner that destroys a contraction filter at the end of its
 * scope.
 */
#include "ops/matmul/classic/contraction_filter.h"

#include "foundation/element.h"
#include "tests/support/messages.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <map>
#include <random>
#include <string>
#include <vector>

namespace velt {
namespace {

using shape = std::vector<size_t>;
constexpr auto fp32 = VELTDataTypeFloat32;

// A tensor with a descriptor of its dimensions. Dimension 0 is the fastest, or the last one if `first_major`.
struct tensor {
  shape sizes;
  std::vector<float> data;
  VELTNDArrayDescriptor descriptor{};

  // An empty shape gives one element, since the product starts at 1, while a dimension of 0 gives
  // none. The layout holds the number of dimensions from bit 16 upwards and the order in its
  // lowest bit, which `at` reads back.
  explicit tensor(const shape& s, bool first_major = false, float value = 0) : sizes(s) {
    size_t n = 1;
    for (size_t k = 0; k < s.size(); ++k) descriptor.size[k] = s[k], n *= s[k];
    data.assign(n, value);
    descriptor.layout = static_cast<VELTDataLayout>(s.size() << 16 | 0x8000 | first_major);
    descriptor.data_type = fp32;
    descriptor.data = data.data();
  }
  // The descriptor points into the tensor's own vector. A copy has to point to its own data, or
  // writing through its descriptor would change the original.
  tensor(const tensor& other) : sizes(other.sizes), data(other.data), descriptor(other.descriptor) {
    descriptor.data = data.data();
  }
  void fill(std::mt19937& random) {
    // Gives multiples of 1/8 from -1 to 1, for example 16 / 8 - 1 = 1. Floats hold these exactly,
    // which keeps rounding errors in the comparisons small.
    for (float& x : data) x = static_cast<float>(random() % 17) / 8 - 1;
  }
  // Goes from the slowest dimension to the fastest, multiplying the offset by each size before
  // adding the index. With sizes {2, 3}, position {1, 0} is element 1 * 3 + 0 = 3 if
  // `first_major`, and otherwise 0 * 2 + 1 = 1.
  float& at(const shape& position) {
    const bool first_major = descriptor.layout & 1;
    size_t offset = 0;
    for (size_t k = 0; k < sizes.size(); ++k) {
      const size_t d = first_major ? k : sizes.size() - 1 - k;
      // A dimension of size 1 adds nothing whatever its index is, which is how broadcasting works
      // here. Its index isn't even read, so a scalar stored with shape {1} can be addressed by an
      // empty position.
      offset = offset * sizes[d] + (sizes[d] == 1 ? 0 : position[d]);
    }
    return data[offset];
  }
};

// Adds the contraction to `c`, for one combination of indices after another. Dimensions of size 1 are broadcast.
void evaluate(const std::string& a_letters, const std::string& b_letters, const std::string& c_letters, tensor& a,
              tensor& b, tensor& c, float alpha) {
  std::map<char, size_t> sizes;
  // A letter gets the largest size it has in the three tensors. New map entries start at 0, so the
  // first size seen replaces them, and a 1 gives way to the full size elsewhere.
  for (const auto& [letters, t] : {std::pair{&a_letters, &a}, {&b_letters, &b}, {&c_letters, &c}})
    for (size_t k = 0; k < letters->size(); ++k) sizes[(*letters)[k]] = std::max(sizes[(*letters)[k]], t->sizes[k]);
  std::map<char, size_t> position;
  const auto select_indices = [&](const std::string& letters) {
    shape p;
    for (const char letter : letters) p.push_back(position[letter]);
    return p;
  };
  // Each level of the recursion loops over one letter, and the end of the map is reached with all
  // indices chosen. Letters missing from the output are summed, because their combinations add to
  // the same element.
  const std::function<void(std::map<char, size_t>::iterator)> visit_indices = [&](auto index) {
    if (index == sizes.end()) {
      c.at(select_indices(c_letters)) += alpha * a.at(select_indices(a_letters)) * b.at(select_indices(b_letters));
      return;
    }
    for (position[index->first] = 0; position[index->first] < index->second; ++position[index->first])
      visit_indices(std::next(index));
  };
  visit_indices(sizes.begin());
}

// Destroys the filter even when a failed ASSERT leaves the test early. It must not be copied, or
// the filter would be destroyed twice.
struct filter_owner {
  tensor_contraction_filter* filter;
  explicit filter_owner(filter_record* f) : filter(static_cast<tensor_contraction_filter*>(f)) {}
  ~filter_owner() { tensor_contraction_destroy(filter); }
};

// Runs each operation in both memory orders with six sets of sizes, and compares the filter with
// `evaluate`. The cases cover transposed and batched products, matrix-vector products, an outer
// product, several summed letters and a scalar output.
TEST(TensorContraction, EqualsANaiveEvaluator) {
  std::mt19937 random(13);
  const struct { const char *a, *b, *c;
  } cases[] = {{"ik", "kj", "ij"},    {"ki", "kj", "ij"},    {"ik", "jk", "ij"}, {"ki", "jk", "ij"},
               {"bik", "bkj", "bij"}, {"ikb", "kjb", "ijb"}, {"ik", "k", "i"},   {"ki", "k", "i"},
               {"ikl", "klj", "ij"},  {"i", "j", "ji"},      {"bi", "bi", "b"},  {"ik", "ki", ""},
               {"ijk", "ijl", "kl"}};
  for (const auto& [a_letters, b_letters, c_letters] : cases)
    for (const bool first_major : {false, true})
      for (int repetition = 0; repetition < 6; ++repetition) {
        std::map<char, size_t> sizes;
        // The first repetition uses 17 for every letter, and the others draw sizes from 1 to 9.
        for (const char letter : std::string("bijkl")) sizes[letter] = repetition == 0 ? 17 : 1 + random() % 9;
        const auto make = [&](const char* letters) {
          shape s;
          for (const char* letter = letters; *letter; ++letter)
            s.push_back(random() % 6 == 0 ? 1 : sizes[*letter]);
          return tensor(s.empty() ? shape{1} : s, first_major);
        };
        tensor a = make(a_letters), b = make(b_letters), c = make(c_letters);
        a.fill(random);
        b.fill(random);
        c.fill(random);
        const std::string operation = std::string("a_") + a_letters + ", b_" + b_letters + " -> c_" + c_letters;
        for (const float beta : {0.f, 1.f}) {
          // The two passes are an overwriting product with factor 1 and an accumulating one with
          // factor 2.
          const float alpha = beta ? 2 : 1;
          tensor expected = c;
          // With a beta of 0 the expected sum starts from zero, but `result` still starts with the
          // random values of `c`. A filter that added to its old output would be noticed.
          if (beta == 0) std::fill(expected.data.begin(), expected.data.end(), 0.f);
          evaluate(a_letters, b_letters, c_letters, a, b, expected, alpha);
          filter_owner owner(tensor_contraction_create(operation.c_str(), &a.descriptor, &b.descriptor, &c.descriptor,
                                                       nullptr, nullptr, alpha, beta));
          ASSERT_TRUE(owner.filter) << operation;
          tensor result = c;
          ASSERT_EQ(
              tensor_contraction_apply(*owner.filter, 1, a.data.data(), 0, b.data.data(), 0, result.data.data(), 0), 0);
          for (size_t i = 0; i < c.data.size(); ++i)
            ASSERT_NEAR(result.data[i], expected.data[i], 1e-3) << operation << " at " << i;
        }
      }
}

TEST(TensorContraction, ChoosesMatrixProducts) {
  const tensor a({6, 4}), b({4, 5}), c({6, 5});
  // Returns the matrix product that the filter chose. If it chose none, the expectation fails and
  // an empty plan is returned, so that the comparisons below can still run.
  const auto get_route = [&](const tensor& x, const tensor& y, const tensor& z, const char* operation, float alpha) {
    filter_owner owner(
        tensor_contraction_create(operation, &x.descriptor, &y.descriptor, &z.descriptor, nullptr, nullptr, alpha, 0));
    EXPECT_TRUE(owner.filter->matmul) << operation;
    return owner.filter->matmul.value_or(matmul_plan{});
  };
  const matmul_plan batched_route = get_route(a, b, c, "a_*ik, b_*kj -> c_*ij", 1);
  EXPECT_TRUE(batched_route.a_is_first && !batched_route.first_transposed && !batched_route.second_transposed &&
              !batched_route.is_fully_connected);
  // Multiplying 6x4 by 4x5 gives m = 6 and n = 5, and the shared index k gives a depth of 4.
  EXPECT_EQ((std::array{batched_route.m, batched_route.n, batched_route.depth}), (std::array<size_t, 3>{6, 5, 4}));
  const tensor column({4, 1}), result({6, 1});
  // The same shapes are asked for twice. Only with a factor of 1 may the product with a single
  // column become a fully connected one.
  EXPECT_TRUE(get_route(a, column, result, "a_ik, b_kj -> c_ij", 1).is_fully_connected);
  EXPECT_FALSE(get_route(a, column, result, "a_ik, b_kj -> c_ij", 2).is_fully_connected);
}

TEST(TensorContraction, Messages) {
  test::LogCapture log;
  const tensor square({3, 3}), vector({3}), other({3, 4}), one({1});
  // Each case must give no filter and log a message containing the given text. Sizes follow the
  // letters: in "a_ik, b_jk -> c_ij", `other` gives k the size 4 while `square` gives it 3. As
  // neither is 1, broadcasting can't resolve the conflict.
  const struct { const char* operation; const tensor *a, *b, *c; const char* message; } cases[] = {
      {"a_ij->c_ji", &square, &square, &square, "invalid op string \"a_ij->c_ji\""},
      {"a_ij, b_jk ->", &square, &square, &square, "invalid op string"},
      {"w_ik, w_kj -> c_ij", &square, &square, &square, "both inputA and inputB cannot be weights"},
      {"x_ik, x_kj -> c_ij", &square, &other, &other, "one tensor has two descriptions"},
      {"a_*, b_* -> c_*", &square, &square, &square, "must appear at most once per index set"},
      {"a_*i, b_i* -> c_*i", &square, &square, &square, "consistently only at start or end"},
      {"a_*ik, b_kj -> c_ij", &square, &square, &square, "on both sides of operation or neither"},
      {"a_i*k, b_kj -> c_*ij", &square, &square, &square, "can only appear as first or last index of \"a_i*k\""},
      {"a_ii, b_k -> c_i", &square, &vector, &vector, "repeated indices \"a_ii\""},
      {"a_ijk, b_kj -> c_ij", &square, &square, &square, "(3) does not match dimension of input A descriptor (2)"},
      {"a_ik, b_k -> c_ij", &square, &square, &square, "(1) does not match dimension of input B descriptor (2)"},
      {"a_ik, b_kj -> c_i", &square, &square, &square, "(1) does not match dimension of output descriptor (2)"},
      {"a_ik, b_kj -> c_ij", &square, &square, &other,
       "'j', index 1 of inputB has size 3 and index 1 of output has size 4"},
      {"a_ik, b_jk -> c_ij", &square, &other, &square,
       "'k', index 1 of inputA has size 3 and index 1 of inputB has size 4"},
      {"a_ix, b_kj -> c_ij", &square, &square, &square,
       "index 'x' of input A does not match any index of inputB or output"},
      {"a_ik, b_kx -> c_ik", &square, &square, &square,
       "index 'x' of input B does not match any index of inputA or output"},
      {"a_ik, b_ki -> c_iz", &square, &square, &square,
       "index 'z' of output does not match any index of inputA or inputB"}};
  for (const auto& [operation, a, b, c, message] : cases) {
    EXPECT_EQ(
        tensor_contraction_create(operation, &a->descriptor, &b->descriptor, &c->descriptor, nullptr, nullptr, 1, 0),
        nullptr)
        << operation;
    EXPECT_NE(log.take().find(message), std::string::npos) << operation;
  }
  // All descriptors are null here, so beta has to be refused before they are needed. NAN is
  // included because it equals neither 0 nor 1.
  for (const float beta : {0.5f, NAN}) {
    EXPECT_EQ(tensor_contraction_create("", nullptr, nullptr, nullptr, nullptr, nullptr, 1, beta), nullptr);
    EXPECT_NE(log.take().find("beta must be 0.0 or 1.0"), std::string::npos);
  }
  // Makes the name of the output 200 characters long. Only the refusal is checked, not its
  // message.
  const std::string long_operation = "a_ik, b_kj -> " + std::string(200, 'c') + "_ij";
  EXPECT_EQ(tensor_contraction_create(long_operation.c_str(), &square.descriptor, &square.descriptor,
                                      &square.descriptor, nullptr, nullptr, 1, 0),
            nullptr);
  VELTNDArrayDescriptor half_input = square.descriptor, brain_input = square.descriptor;
  half_input.data_type = VELTDataTypeFloat16;
  brain_input.data_type = VELTDataTypeBFloat16;
  // Drops what the refusal above logged, so that the next check can't match an older message.
  log.take();
  EXPECT_EQ(tensor_contraction_create("a_ik, b_kj -> c_ij", &half_input, &brain_input, &square.descriptor, nullptr,
                                      nullptr, 1, 0),
            nullptr);
  EXPECT_NE(log.take().find("Data type combination not supported"), std::string::npos);
  filter_owner owner(tensor_contraction_create("a_ik, b_kj -> c_ij", &square.descriptor, &square.descriptor,
                                               &square.descriptor, nullptr, nullptr, 1, 0));
  float out[9];
  // Neither operand is a weight, so b has to be passed on each call. Leaving it out returns 1,
  // whereas the refusals of the gradient function below return -1.
  EXPECT_EQ(tensor_contraction_apply(*owner.filter, 1, square.data.data(), 0, nullptr, 0, out, 0), 1);
  EXPECT_NE(log.take().find("inputB pointer must not be NULL unless"), std::string::npos);
}

// Compares the gradients of sum(out * d) with central differences. These are exact, since a contraction is at most
// quadratic in an input.
TEST(TensorContraction, Gradients) {
  std::mt19937 random(3);
  // The cases include batches at the start and at the end, a dimension of size 1 broadcast to 7,
  // one tensor used as both operands (x), and an operand that is a weight (w).
  const struct { const char* operation; shape a, b, c; } cases[] = {{"a_*ik, b_*kj -> c_*ij", {6, 4}, {4, 5}, {6, 5}},
               {"a_*ki, b_*jk -> c_*ij", {2, 4, 6}, {5, 4}, {2, 6, 5}},
               {"a_ik, b_kj -> c_ij", {1, 4}, {4, 5}, {7, 5}},
               {"x_ijf*, x_ijc* -> G_fc*", {4, 5, 3}, {4, 5, 3}, {3, 3}},
               {"a_bk, w_k -> c_b", {8, 3}, {3}, {8}}};
  for (const auto& [operation, a_shape, b_shape, c_shape] : cases)
    for (const size_t batch : {size_t{1}, size_t{3}}) {
      tensor a(a_shape), b(b_shape), c(c_shape);
      filter_owner owner(
          tensor_contraction_create(operation, &a.descriptor, &b.descriptor, &c.descriptor, nullptr, nullptr, 0.5f, 0));
      ASSERT_TRUE(owner.filter) << operation;
      const bool is_quadratic = owner.filter->has_equal_operands, b_is_weight = owner.filter->b_is_weight;
      // Without a separate second input there is nothing to step over between batch elements, so
      // its stride is 0.
      const size_t na = a.data.size(), nb = is_quadratic || b_is_weight ? 0 : b.data.size(), nc = c.data.size();
      const auto values = [&](size_t n) {
        std::vector<float> v(n);
        for (float& x : v) x = static_cast<float>(random() % 17) / 8 - 1;
        return v;
      };
      auto xa = values(na * batch), xb = values(nb * batch), d = values(nc * batch);
      // A weight has no batch, so `xb` is a single copy of the tensor's own data.
      if (b_is_weight) xb.assign(b.data.begin(), b.data.end());
      // Computes sum(out * d) anew from the current `xa` and `xb`, so the caller can change one
      // element and measure the effect.
      const auto loss = [&] {
        std::vector<float> out(nc * batch);
        // The filter is given a null pointer for a weight, so a changed value can reach it only
        // through the memory of `b`, which its descriptor points to.
        if (b_is_weight) std::copy(xb.begin(), xb.end(), b.data.begin());
        EXPECT_EQ(tensor_contraction_apply(*owner.filter, batch, xa.data(), na,
                                           is_quadratic || b_is_weight ? nullptr : xb.data(), nb, out.data(), nc),
                  0);
        double sum = 0;
        for (size_t i = 0; i < out.size(); ++i) sum += double{out[i]} * d[i];
        return sum;
      };
      // The starting values show how old gradients are treated. The last member passed for a is 1,
      // so its ones must be kept and added to. For b it is 0, so the sevens must vanish.
      std::vector<float> da(xa.size(), 1), db(xb.size(), 7);
      VELTNDArrayDescriptor a_delta = a.descriptor, b_delta = b.descriptor, out_delta = c.descriptor;
      a_delta.data = da.data();
      b_delta.data = db.data();
      out_delta.data = d.data();
      // The gradient of a weight has a stride of 0, so the contributions of all batch elements
      // have to add up in one place, just as the loss sums over the batch.
      ASSERT_EQ(tensor_contraction_apply_backward(
                    *owner.filter, batch, {xa.data(), na, &a_delta, na, 1},
                    {is_quadratic || b_is_weight ? nullptr : xb.data(), nb, is_quadratic ? nullptr : &b_delta, nb, 0},
                    &out_delta, nc),
                0);
      const auto expect_gradient = [&](std::vector<float>& x, const std::vector<float>& gradient,
                                       float initial_gradient) {
        for (size_t i = 0; i < x.size(); ++i) {
          const float original = x[i];
          // The two points are 0.5 + 0.5 = 1 apart, so the difference of the losses is the slope
          // without a division. For x * x it is (x + 0.5)^2 - (x - 0.5)^2 = 2x.
          x[i] = original + 0.5f;
          const double upper_loss = loss();
          x[i] = original - 0.5f;
          const double lower_loss = loss();
          // The element is restored before the next one is changed, so that each difference
          // depends on one element alone.
          x[i] = original;
          ASSERT_NEAR(gradient[i] - initial_gradient, upper_loss - lower_loss, 1e-3)
              << operation << " batch " << batch << " at " << i;
        }
      };
      expect_gradient(xa, da, 1);
      // With equal operands the gradient of a already contains both uses of the tensor, and none
      // was requested for b.
      if (!is_quadratic) expect_gradient(xb, db, 0);
    }
}

// Each gradient has the type of its own input. With a = 2, b = 3 and an output gradient of 5, the
// gradient of a is 3 * 5 = 15 as fp32 and that of b is 2 * 5 = 10 as bf16.
TEST(TensorContraction, GradientsOfTwoTypes) {
  const uint16_t three = 0x4040, ten = 0x4120;               // as bf16
  const tensor a({1}, false, 2), b({1}), c({1}, false, 5);
  VELTNDArrayDescriptor bf16_descriptor = b.descriptor, fp32_descriptor = a.descriptor;
  bf16_descriptor.data_type = VELTDataTypeBFloat16;
  filter_owner owner(tensor_contraction_create("a_i, b_i -> c_i", &fp32_descriptor, &bf16_descriptor, &c.descriptor,
                                               nullptr, nullptr, 1, 0));
  float a_gradient = 0;
  uint16_t b_gradient = 0;
  // The descriptors that described the inputs now describe the gradients, so their data has to
  // point to the results before the call.
  fp32_descriptor.data = &a_gradient, bf16_descriptor.data = &b_gradient;
  ASSERT_EQ(tensor_contraction_apply_backward(*owner.filter, 1, {a.data.data(), 0, &fp32_descriptor},
                                              {&three, 0, &bf16_descriptor}, &c.descriptor, 0),
            0);
  EXPECT_EQ(a_gradient, 15);
  EXPECT_EQ(b_gradient, ten);
}

TEST(TensorContraction, GradientRefusals) {
  test::LogCapture log;
  // `wrong` agrees with `a` in the size 3 and differs only in the other one, 5 instead of 4.
  const tensor a({3, 4}), b({4, 5}), c({3, 5}), wrong({3, 5});
  filter_owner owner(tensor_contraction_create("a_ik, b_kj -> c_ij", &a.descriptor, &b.descriptor, &c.descriptor,
                                               nullptr, nullptr, 1, 0));
  const auto backward = [&](const contraction_gradient& a_gradient, const contraction_gradient& b_gradient,
                            const tensor* out_delta) {
    return tensor_contraction_apply_backward(*owner.filter, 1, a_gradient, b_gradient,
                                             out_delta ? &out_delta->descriptor : nullptr, 0);
  };
  // The gradient of a is the product of b and the output gradient, so both are required. The
  // values of a aren't, and the calls below pass null for them.
  EXPECT_EQ(backward({a.data.data(), 0, &a.descriptor}, {}, &c), -1);
  EXPECT_NE(log.take().find("inA_delta calculation requires inB to be non-NULL"), std::string::npos);
  EXPECT_EQ(backward({nullptr, 0, &a.descriptor}, {b.data.data()}, nullptr), -1);
  EXPECT_NE(log.take().find("inA_delta calculation requires out_delta"), std::string::npos);
  EXPECT_EQ(backward({nullptr, 0, &wrong.descriptor}, {b.data.data()}, &c), -1);
  EXPECT_NE(log.take().find("inA_delta shape does not match inputA shape in dimension 0 (4 vs 5)"), std::string::npos);
  EXPECT_EQ(backward({nullptr, 0, &a.descriptor}, {b.data.data()}, &a), -1);
  EXPECT_NE(log.take().find("out_delta shape does not match output shape in dimension 1 (4 vs 5)"), std::string::npos);
}

TEST(MatMul, BroadcastsItsBatch) {
  std::mt19937 random(6);
  // The last shape is also that of b.
  for (const shape& a_shape : {shape{5, 3, 2}, shape{3, 2}, shape{1, 3, 2}, shape{5, 4, 4}}) {
    // The last two dimensions are the matrix. Anything before them is the batch, which `a` may
    // lack or have with size 1, while `b` and the output have 5.
    const size_t rows = a_shape.end()[-2], inner = a_shape.back();
    const tensor c({5, rows, 4}, true);
    tensor a(a_shape, true), b({5, inner, 4}, true), result = c;
    a.fill(random);
    b.fill(random);
    ASSERT_EQ(VELTMatMul(false, false, 2, &a.descriptor, &b.descriptor, &result.descriptor, nullptr, nullptr), 0);
    for (size_t batch = 0; batch < 5; ++batch)
      for (size_t i = 0; i < rows; ++i)
        for (size_t j = 0; j < 4; ++j) {
          float sum = 0;
          for (size_t k = 0; k < inner; ++k)
            sum += a.at(a_shape.size() == 2 ? shape{i, k} : shape{batch, i, k}) * b.at({batch, k, j});
          ASSERT_FLOAT_EQ(result.at({batch, i, j}), 2 * sum);
        }

    tensor second_result = c;
    // Writes the product once, with a factor of 1. The layer filter below then adds it a second
    // time to the same output, which gives the doubled product that the first call computed with a
    // factor of 2.
    ASSERT_EQ(VELTDirectApplyBroadcastMatMul(false, false, 1, &a.descriptor, &b.descriptor, &second_result.descriptor,
                                             nullptr),
              0);
    const broadcast_matmul_layer_parameters parameters{
        1, 1, false, false, false, false, false, a.descriptor, b.descriptor, c.descriptor};
    const VELTFilter filter = VELTFilterCreateLayerBroadcastMatMul(&parameters, nullptr);
    ASSERT_EQ(VELTFilterApplyTwoInput(filter, a.data.data(), b.data.data(), second_result.data.data()), 0);
    EXPECT_EQ(second_result.data, result.data);
    VELTFilterDestroy(filter);
  }
}

// A loop over the other dimensions of an empty tensor would take years.
TEST(MatMul, OfEmptyTensors) {
  constexpr size_t large = 4096;
  // In the first case the output is empty too, and there is nothing to write. In the others the
  // summed dimension is 0, so each output element is a sum of no terms and must change from 7 to
  // 0.
  const struct { shape a, b, c; } cases[] = {
      {{large, large, large, large, large, 0, 3}, {3, 5}, {large, large, large, large, large, 0, 5}},
      {{large, large, large, large, large, 4, 0}, {0, 5}, {1, 1, 1, 1, 1, 4, 5}},
      {{4, 0}, {0, 5}, {4, 5}}};
  for (const auto& [a_shape, b_shape, c_shape] : cases) {
    tensor a(a_shape, true), b(b_shape, true), c(c_shape, true, 7);
    float placeholder[1];
    for (tensor* t : {&a, &b, &c})
      if (t->data.empty()) t->descriptor.data = placeholder;
    EXPECT_GT(VELTMatMulWorkspaceSize(false, false, 1, &a.descriptor, &b.descriptor, &c.descriptor, nullptr), 0);
    EXPECT_EQ(VELTMatMul(false, false, 1, &a.descriptor, &b.descriptor, &c.descriptor, nullptr, nullptr), 0);
    EXPECT_EQ(c.data, std::vector<float>(c.data.size(), 0));
  }
}

TEST(MatMul, WorkspaceSizes) {
  filter_parameters one_thread{};
  // The number of threads is fixed, so that the expected sizes don't depend on the machine.
  one_thread.thread_count = 1;
  const tensor small({64, 64}, true), large({128, 128}, true), half_sized({128, 128}, true);
  const auto size = [&](const tensor& t) {
    return VELTMatMulWorkspaceSize(false, false, 1, &t.descriptor, &t.descriptor, &t.descriptor, &one_thread);
  };
  EXPECT_EQ(size(small), 128 + 256);
  EXPECT_EQ(size(large), 131136 + 128 + 256);
  const tensor wrong({128, 3}, true);
  // A 128x128 product doesn't fit an output of 128x3. The size query and the product itself must
  // both return -1, which can't be mistaken for a size.
  EXPECT_EQ(VELTMatMulWorkspaceSize(false, false, 1, &large.descriptor, &large.descriptor, &wrong.descriptor, nullptr),
            -1);
  EXPECT_EQ(VELTMatMul(false, false, 1, &large.descriptor, &large.descriptor, &wrong.descriptor, nullptr, nullptr), -1);
}

}  // namespace
}  // namespace velt
