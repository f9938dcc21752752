/*
 * Checks the layer interface for elementwise arithmetic: its results, its gradients and the
 * arguments it refuses. Most tests describe a case as a layer, from which make_filter() creates a
 * filter and call_data lays out the operands; forward() and backward() then run it and return the
 * results. Expected values come from plain loops, from short sums done by hand, or from central
 * differences, which run forward() twice for each input element. Tests of strides, shared memory
 * or bad pointers call the library with descriptors of their own. Whoever creates a filter has to
 * destroy it.
 */
#include "kernels/activation/activation.h"
#include "kernels/arithmetic/arithmetic.h"
#include "tests/support/elements.h"
#include "tests/support/messages.h"

#include <velt/velt.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <random>
#include <vector>

namespace velt {
namespace {

using sizes = std::vector<size_t>;
using values = std::vector<float>;

size_t count_elements(const sizes& s) {
  size_t n = 1;
  for (const size_t each : s) n *= each;
  return n;
}

struct operand {
  sizes size;  // innermost dimension first
  VELTDescriptorType type = VELTSample;
  // Samples have one tensor per batch item, while constant and trainable operands are shared by
  // the whole batch.
  size_t item_count(size_t batch) const { return type == VELTSample ? batch : 1; }
};

// Encodes the rank in the layout, so two sizes give 2 << 16 | 0x8000 = 0x28000, with the innermost
// dimension first. Strides stay 0, which stands for contiguous data in these tests. A descriptor
// without data is enough to create a layer.
VELTNDArrayDescriptor describe(const sizes& size, VELTDataType type, void* data = nullptr) {
  VELTNDArrayDescriptor d{};
  d.layout = static_cast<VELTDataLayout>(size.size() << 16 | 0x8000);
  std::copy(size.begin(), size.end(), d.size);
  d.data_type = type;
  d.data = data;
  return d;
}

// A layer with contiguous data for a batch. The last operand is the output.
struct layer {
  VELTArithmeticFunctionCode function;
  std::vector<operand> operands;
  size_t batch = 1;
  VELTActivation activation = {};
  size_t type = 0;  // index into test::floating_types
  size_t threads = 1;

  size_t input_count() const { return operands.size() - 1; }
  bool is_condition(size_t i) const { return function == VELTArithmeticSelect && i == 0; }
  size_t element_count(size_t i) const { return count_elements(operands[i].size) * operands[i].item_count(batch); }

  // Passes the operands as consecutive pairs of descriptor and type, at most four, with the output
  // last. The array is gone once this returns, so the filter has to work without it. The caller
  // destroys the filter.
  VELTFilter make_filter() const {
    struct field {
      VELTNDArrayDescriptor descriptor;
      VELTDescriptorType type;
    } fields[4];
    for (size_t i = 0; i < operands.size(); ++i)
      fields[i] = {
          describe(operands[i].size, is_condition(i) ? VELTDataType{VELTDataTypeBoolean} : test::floating_types[type]),
          operands[i].type};
    const arithmetic_layer_parameters parameters{function, fields, activation};
    const filter_parameters resources{0, threads, nullptr, nullptr};
    return VELTFilterCreateLayerArithmetic(&parameters, &resources);
  }
};

// The data of all operands in the form that the library's functions take.
struct call_data {
  std::vector<test::elements> tensors;
  std::vector<unsigned char> condition;
  const void* in[3] = {};
  size_t stride[4] = {};

  // Stores the inputs in the type of the layer. An operand without given values, which is the
  // output in these tests, is filled with 77, so an element that the library fails to write is
  // noticed. A condition is true where its float exceeds 1: {0, 2, 0} gives {0, 1, 0}.
  call_data(const layer& l, const std::vector<values>& inputs) {
    for (size_t i = 0; i < l.operands.size(); ++i) {
      tensors.emplace_back(l.type, i < inputs.size() ? inputs[i] : values(l.element_count(i), 77.0f));
      stride[i] = count_elements(l.operands[i].size);
    }
    if (l.is_condition(0))
      for (const float x : inputs[0]) condition.push_back(x > 1);
    // Comes last, since growing the vectors above could move the data that these pointers refer
    // to. A copy of this struct would still point to the data of the original.
    for (size_t i = 0; i < l.input_count(); ++i) in[i] = l.is_condition(i) ? condition.data() : tensors[i].data();
  }
  test::elements& out() { return tensors.back(); }
};

values random_values(size_t n, unsigned seed, float low = 0.5f, float high = 1.5f) {
  // A fixed seed gives the same values on each call, so a layer can be run repeatedly with equal
  // inputs.
  std::mt19937 random(seed);
  std::uniform_real_distribution<float> value(low, high);
  values v(n);
  for (float& x : v) x = value(random);
  return v;
}

std::vector<values> random_inputs(const layer& l) {
  // The seeds 1, 2 and 3 make the inputs differ from each other. The default range of 0.5 to 1.5
  // suits functions such as logarithms and roots, which need positive arguments.
  std::vector<values> v;
  for (size_t i = 0; i < l.input_count(); ++i)
    v.push_back(random_values(l.element_count(i), static_cast<unsigned>(i + 1)));
  return v;
}

// Returns a copy of the output, as the call data is local. A failed call is reported but doesn't
// stop the test, and the returned elements are then whatever the output holds, such as 77.
test::elements forward(const layer& l, const std::vector<values>& inputs) {
  VELTFilter filter = l.make_filter();
  call_data data(l, inputs);
  EXPECT_EQ(VELTArithmeticFilterApplyBatch(filter, l.batch, l.input_count(), data.in, data.stride, data.out().data(),
                                           data.stride[l.input_count()]),
            0);
  VELTFilterDestroy(filter);
  return data.out();
}

values as_floats(const test::elements& e, size_t n) {
  values v(n);
  for (size_t i = 0; i < n; ++i) v[i] = e[i];
  return v;
}

// --- Forward -------------------------------------------------------------------------------------------------

TEST(ArithmeticFilter, AddsAColumnToABatchOfMatricesAndAppliesItsActivation) {
  const layer l{
      VELTArithmeticAdd, {{{3, 4}}, {{3, 1}, VELTConstant}, {{3, 4}}}, 4, {VELTActivationFunctionReLU, 0, 0, {}}};
  values x(48), expected(48);
  const values column = {-10, 0, 10};
  for (size_t i = 0; i < 48; ++i) {
    // x[0] = -5 plus -10 is -15, which the activation turns into 0, and x[2] = -3 plus 10 is 7.
    // The values are small integers, so the comparison can be exact.
    x[i] = static_cast<float>(i % 13) - 5;
    expected[i] = std::max(0.0f, x[i] + column[i % 3]);
  }
  EXPECT_EQ(as_floats(forward(l, {x, column}), 48), expected);
}

// Compares every combination of broadcast operands with a plain loop: small tensors, and many short runs.
TEST(ArithmeticFilter, RepeatsOperandsAlongAnyDimensions) {
  for (const sizes& full_size : {sizes{5, 3, 2}, sizes{3, 200, 7}}) {
    const size_t n = full_size[0], m = full_size[1], l = full_size[2];
    // Sizes of 1 are repeated, and so are dimensions that a shape lacks at its end: {n} is
    // repeated along m and l. Eight shapes for each input give 64 pairs per batch size.
    const std::vector<operand> shapes = {{{n, m, l}}, {{1, m, l}}, {{n, 1, l}}, {{n, m, 1}, VELTConstant},
                                         {{1, 1, 1}, VELTTrainable}, {{n}}, {{1, m}}, {{n, m, l}, VELTTrainable}};
    for (const size_t batch : {1, 3})
      for (const operand& a : shapes)
        for (const operand& b : shapes) {
          const layer sub{VELTArithmeticSub, {a, b, {full_size}}, batch};
          const std::vector<values> in = random_inputs(sub);
          // Finds the element that an operand contributes at a position; its dimensions of size 1
          // add nothing to the offset. For the shape {1, 3, 2} and the position {4, 2, 1}, the
          // offset is 0 + 2 * 1 + 1 * 3 = 5. Samples add one whole tensor per item.
          const auto operand_element = [&](size_t i, size_t item, const sizes& position) {
            const operand& o = sub.operands[i];
            size_t offset = o.type == VELTSample ? item * count_elements(o.size) : 0, stride = 1;
            for (size_t k = 0; k < o.size.size(); stride *= o.size[k++])
              offset += (o.size[k] == 1 ? 0 : position[k]) * stride;
            return in[i][offset];
          };
          const test::elements out = forward(sub, in);
          for (size_t i = 0; i < count_elements(full_size) * batch; ++i) {
            // The last modulo removes the batch item from the index: with the sizes {5, 3, 2}, i =
            // 37 is position {2, 1, 0} of item 1.
            const sizes position = {i % n, i / n % m, i / n / m % l};
            const size_t item = i / count_elements(full_size);
            ASSERT_EQ(out[i], operand_element(0, item, position) - operand_element(1, item, position)) << i;
          }
        }
  }
}

TEST(ArithmeticFilter, ReadsDescriptorsOfAnyLayout) {
  const float a[] = {1, 2, 3, 4, 5, 6};  // 2 rows of 3 elements
  float out[12] = {};
  VELTNDArrayDescriptor rows = describe({3, 2}, VELTDataTypeFloat32), columns = describe({3, 2}, VELTDataTypeFloat32);
  rows.layout = VELTDataLayoutRowMajorMatrix;
  // Element (i, j) of the output lies at 2 * i + 6 * j, so every second element of the array is a
  // gap that has to keep its 0.
  columns.stride[0] = 2;  // the output is strided
  columns.stride[1] = 6;
  columns.layout = VELTDataLayout2DLastMajor;
  // Both parameter sets refer to this object by pointer. Changing fields.in further down therefore
  // changes what the second filter is created from.
  arithmetic_unary_fields fields{rows, VELTSample, columns, VELTSample};
  const arithmetic_layer_parameters parameters{VELTArithmeticNegate, &fields, {}},
      tanh_parameters{VELTArithmeticTanh, &fields, {}};
  VELTFilter filter = VELTFilterCreateLayerArithmetic(&parameters, nullptr);
  const void* in[] = {a};
  ASSERT_EQ(VELTArithmeticFilterApplyBatch(filter, 1, 1, in, nullptr, out, 0), 0);
  EXPECT_EQ(values(out, out + 12), values({-1, 0, -2, 0, -3, 0, -4, 0, -5, 0, -6, 0}));
  VELTFilterDestroy(filter);

  // A broadcast scalar is computed as a single element, also for a strided output. There, tanh(NaN) is NaN, while it is
  // 1 in runs.
  fields.in = describe({1, 1}, VELTDataTypeFloat32);
  filter = VELTFilterCreateLayerArithmetic(&tanh_parameters, nullptr);
  const float nan = std::numeric_limits<float>::quiet_NaN();
  in[0] = &nan;
  ASSERT_EQ(VELTArithmeticFilterApplyBatch(filter, 1, 1, in, nullptr, out, 0), 0);
  EXPECT_TRUE(std::isnan(out[0]) && std::isnan(out[10]));
  VELTFilterDestroy(filter);
}

TEST(ArithmeticFilter, SoftmaxRunsOverChannelsOrTheFirstDimension) {
  // Here the softmax runs over the innermost size of 2. Negation turns -1 and 0 into 1 and 0,
  // which gives e / (e + 1) = 0.731 for the first element. The final 1e9 becomes -1e9 next to 0,
  // so its share must vanish rather than become NaN.
  layer l{VELTArithmeticNegate, {{{2, 1, 3}}, {{2, 1, 3}}}, 2, {VELTActivationFunctionSoftmax, 0, 0, {}}};
  const values x = {-1, 0, -2, 0, -3, 0, 0, 0, 0, 0, 0, 1e9f};
  const values first = as_floats(forward(l, {x}), 12);
  EXPECT_NEAR(first[0], 0.7310586f, 1e-6);  // softmax of 1 and 0
  EXPECT_NEAR(first[11], 0, 1e-40);
  struct {
    VELTNDArrayDescriptor in;
    VELTDescriptorType in_type;
    VELTNDArrayDescriptor out;
    VELTDescriptorType out_type;
  } fields{describe({2, 1, 3}, VELTDataTypeFloat32), VELTSample, describe({2, 1, 3}, VELTDataTypeFloat32), VELTSample};
  // With this layout, the softmax runs over the size of 3 instead. The inputs at 0, 2 and 4 become
  // 1, 2 and 3, and those at 1, 3 and 5 are equal, which gives 1/3 each.
  fields.in.layout = fields.out.layout = VELTDataLayoutImageCHW;
  const arithmetic_layer_parameters parameters{VELTArithmeticNegate, &fields, l.activation};
  VELTFilter filter = VELTFilterCreateLayerArithmetic(&parameters, nullptr);
  float out[12];
  const void* in[] = {x.data()};
  const size_t stride = 6;
  ASSERT_EQ(VELTArithmeticFilterApplyBatch(filter, 2, 1, in, &stride, out, 6), 0);
  EXPECT_NEAR(out[0], 0.0900306f, 1e-6);  // softmax of 1, 2, 3
  EXPECT_NEAR(out[4], 0.6652410f, 1e-6);
  EXPECT_NEAR(out[1], 1 / 3.0f, 1e-6);
  VELTFilterDestroy(filter);
}

TEST(ArithmeticFilter, ResultsDependNeitherOnThreadsNorOnThePlace) {
  // Runs each layer with one thread, with seven, and in place, and requires equal results without
  // a tolerance. So neither the border between the parts of two threads nor the overwriting of an
  // input may change how an element is computed.
  for (size_t type = 0; type < 3; ++type)
    for (const layer& l :
         {layer{VELTArithmeticSin, {{{1031, 7}}, {{1031, 7}}}, 19},
          layer{VELTArithmeticPow, {{{70001}}, {{1}, VELTConstant}, {{70001}}}, 2},
          layer{VELTArithmeticMultiplyAdd, {{{1000, 1}}, {{1000, 9}}, {{1, 9}, VELTTrainable}, {{1000, 9}}}, 131},
          layer{VELTArithmeticTanh, {{{1, 70000}}, {{1, 70000}}}, 1, {VELTActivationFunctionSigmoid, 0, 0, {}}}}) {
      layer variant = l;
      variant.type = type;
      const std::vector<values> in = random_inputs(variant);
      const test::elements single_threaded = forward(variant, in);
      variant.threads = 7;
      EXPECT_EQ(forward(variant, in), single_threaded);
      // With three inputs, the first has only 1000 of the 9000 output elements per item, so the
      // second is overwritten instead.
      const size_t in_place_input = variant.input_count() == 3 ? 1 : 0;  // an input with the shape of the output
      call_data data(variant, in);
      VELTFilter filter = variant.make_filter();
      ASSERT_EQ(VELTArithmeticFilterApplyBatch(filter, variant.batch, variant.input_count(), data.in, data.stride,
                                               data.tensors[in_place_input].data(), data.stride[in_place_input]),
                0);
      EXPECT_EQ(data.tensors[in_place_input], single_threaded);
      VELTFilterDestroy(filter);
    }
}

// --- Gradients -----------------------------------------------------------------------------------------------

struct gradients {
  std::vector<test::elements> in_deltas;
  int status = 0;
};

// With `accumulate`, the gradients start from 1.
gradients backward(const layer& l, const std::vector<values>& inputs, const values& out_delta,
                   bool accumulate = false) {
  // Runs the layer forward first, since some gradients are computed from the output and not from
  // the inputs. The returned status is that of the backward call.
  VELTFilter filter = l.make_filter();
  call_data data(l, inputs);
  VELTArithmeticFilterApplyBatch(filter, l.batch, l.input_count(), data.in, data.stride, data.out().data(),
                                 data.stride[l.input_count()]);
  gradients g;
  VELTNDArrayDescriptor descriptors[3];
  VELTNDArrayDescriptor* in_delta[3] = {};
  // Starting from ones reveals a gradient that isn't replaced, and gives accumulation a known
  // start. The vector has to be complete before the next loop takes pointers to the data of its
  // elements.
  for (size_t i = 0; i < l.input_count(); ++i) g.in_deltas.emplace_back(l.type, values(l.element_count(i), 1.0f));
  for (size_t i = 0; i < l.input_count(); ++i) {
    descriptors[i] = describe(l.operands[i].size, test::floating_types[l.type], g.in_deltas[i].data());
    if (accumulate) descriptors[i].flags = VELTNDArrayFlagBackpropAccumulate;
    // The library expects a gradient for inputs of other types. A constant passes a null pointer,
    // and its entry in in_deltas stays at 1.
    if (l.operands[i].type != VELTConstant) in_delta[i] = &descriptors[i];
  }
  test::elements delta(l.type, out_delta);
  const VELTNDArrayDescriptor out = describe(l.operands.back().size, test::floating_types[l.type], delta.data());
  const size_t stride = data.stride[l.input_count()];
  g.status = VELTArithmeticFilterApplyBackwardBatch(filter, l.batch, l.input_count(), data.in, data.stride, in_delta,
                                                    data.stride, data.out().data(), stride, &out, stride);
  VELTFilterDestroy(filter);
  return g;
}

// Returns the derivative of sum(out * weight) with respect to one element of an input, as a central difference.
float finite_difference(const layer& l, std::vector<values> inputs, size_t i, size_t element, const values& weight) {
  // A power of two makes the division by twice the step exact. A larger step would increase the
  // error of the difference quotient, and a smaller one the influence of rounding in the results.
  constexpr float step = 1.0f / 128;
  // The terms of both signs nearly cancel, so they are summed in double precision.
  double sum = 0;
  for (const float sign : {1.0f, -1.0f}) {
    const float x = inputs[i][element];
    inputs[i][element] = x + sign * step;
    const test::elements out = forward(l, inputs);
    for (size_t k = 0; k < weight.size(); ++k)
      sum += static_cast<double>(sign * weight[k]) * static_cast<double>(out[k]);
    // Without this, the second round would start from the shifted value, and the difference would
    // reach from x to x + step instead of from x - step to x + step.
    inputs[i][element] = x;
  }
  return static_cast<float>(sum / (2 * static_cast<double>(step)));
}

// Random weights serve as the gradient of the output, so one backward call yields the derivatives
// of the weighted sum for all input elements. The second call accumulates onto 1 and must return
// the same gradients plus 1.
void expect_finite_differences(const layer& l, const std::vector<values>& inputs) {
  const values weight = random_values(l.element_count(l.input_count()), 9, -1, 1);
  const gradients g = backward(l, inputs, weight), sum = backward(l, inputs, weight, true);
  ASSERT_EQ(g.status, 0);
  for (size_t i = l.is_condition(0) ? 1 : 0; i < l.input_count(); ++i)
    for (size_t k = 0; k < l.element_count(i) && l.operands[i].type != VELTConstant; ++k) {
      const float expected = finite_difference(l, inputs, i, k, weight);
      ASSERT_NEAR(g.in_deltas[i][k], expected, 0.01f + 0.01f * std::fabs(expected))
          << arithmetic_function_name(l.function) << i << k;
      ASSERT_NEAR(sum.in_deltas[i][k], g.in_deltas[i][k] + 1, 1e-5f + 1e-5f * std::fabs(expected));
    }
}

TEST(ArithmeticFilter, GradientsAreWhatDifferencesSay) {
  // These shapes force sums along different dimensions: the gradient of row is summed over the
  // second dimension, that of column over the first, and those of trainable operands over the
  // batch as well.
  const operand full{{3, 2}}, row{{3, 1}}, column{{1, 2}, VELTTrainable}, shared{{3, 2}, VELTTrainable},
      constant_row{{3, 1}, VELTConstant};
  for (const arithmetic_function& f : arithmetic_functions) {
    if (!f.has_gradient || (f.gradient_inputs[0] == 0 && f.input_count == 1 && f.code != VELTArithmeticNegate))
      continue;
    if (f.input_count == 1)
      for (const operand& a : {full, row, column}) {
        layer l{f.code, {a, full}, 2};
        std::vector<values> in = random_inputs(l);
        // Moves the inputs from the range of 0.5 to 1.5 to where the function is defined, even one
        // step further out: acosh gets 1.5 to 2.5, tan stays below its pole at 1.571, and asin,
        // acos and atanh get -0.5 to 0.5.
        for (float& x : in[0]) {
          if (f.code == VELTArithmeticAcosh) x += 1;
          if (f.code == VELTArithmeticTan) x /= 2;
          if (f.code == VELTArithmeticAsin || f.code == VELTArithmeticAcos || f.code == VELTArithmeticAtanh) x -= 1;
        }
        expect_finite_differences(l, in);
      }
    if (f.input_count == 2) {
      for (const auto& [a, b] : {std::pair{full, row}, {row, column}, {shared, full}, {column, constant_row}})
        expect_finite_differences({f.code, {a, b, full}, 2}, random_inputs({f.code, {a, b, full}, 2}));
      const layer one_constant{f.code, {{{1, 1}, VELTConstant}, {{1, 8}}, {{1, 8}}}};
      expect_finite_differences(one_constant, random_inputs(one_constant));
    }
    if (f.input_count == 3 && f.code != VELTArithmeticSelect)
      for (const operand& b : {full, column}) {
        const layer l{f.code, {row, b, shared, full}, 2};
        expect_finite_differences(l, random_inputs(l));
      }
  }
}

TEST(ArithmeticFilter, GradientsPassTheActivation) {
  for (const VELTActivationFunction function :
       {VELTActivationFunctionTanh, VELTActivationFunctionSoftmax, VELTActivationFunctionReLU}) {
    // The random factors are at least 0.5 and their products at least 0.25, so the differences
    // stay away from the kink of ReLU at 0.
    const layer l{VELTArithmeticMul, {{{4, 3}}, {{4, 1}, VELTTrainable}, {{4, 3}}}, 2, {function, 0, 0, {}}};
    expect_finite_differences(l, random_inputs(l));
  }
}

TEST(ArithmeticFilter, SelectionsHandTheGradientToTheChosenInput) {
  const layer l{VELTArithmeticSelect, {{{3}, VELTConstant}, {{3}}, {{1}, VELTTrainable}, {{3}}}, 2};
  // The condition {0, 2, 0} selects the first value input only in the middle, and both items share
  // it. That input gets the output gradients 2 and 5, and the trainable scalar gets the sum of the
  // others: 1 + 3 + 4 + 6 = 14.
  const gradients g = backward(l, {{0, 2, 0}, values(6, 5), {7}}, {1, 2, 3, 4, 5, 6});
  EXPECT_EQ(g.status, 0);
  EXPECT_EQ(as_floats(g.in_deltas[1], 6), values({0, 2, 0, 0, 5, 0}));
  EXPECT_EQ(g.in_deltas[2][0], 14);
}

TEST(ArithmeticFilter, SumsOverABatchAreRoundedOnce) {
  for (size_t type = 0; type < 3; ++type) {
    // Each element of the trainable input collects 4096 ones. A running sum in fp16 would stop at
    // 2048, because 2049 isn't representable and rounds back, so the sum needs more precision
    // until it is complete.
    const layer l{VELTArithmeticAdd, {{{3}}, {{3}, VELTTrainable}, {{3}}}, 4096, {}, type};
    const gradients g = backward(l, random_inputs(l), values(3 * 4096, 1.0f));
    EXPECT_EQ(as_floats(g.in_deltas[1], 3), values(3, 4096.0f));
    EXPECT_EQ(as_floats(g.in_deltas[0], 3), values(3, 1.0f));
  }
}

// A running fp32 sum of so many equal gradients would be off by a hundredth. Partial sums must not affect the gradients
// of other inputs.
TEST(ArithmeticFilter, LongSumsAreExact) {
  constexpr size_t length = 300'000;
  // The three layers sum the trainable gradient over the batch, over the outer dimension and over
  // the inner one.
  for (const layer& l : {layer{VELTArithmeticMul, {{{3}}, {{3}, VELTTrainable}, {{3}}}, length},
                         layer{VELTArithmeticMul, {{{3, length}}, {{3, 1}, VELTTrainable}, {{3, length}}}, 4},
                         layer{VELTArithmeticMul, {{{length, 3}}, {{1, 3}, VELTTrainable}, {{length, 3}}}}})
    for (const bool accumulate : {false, true}) {
      const size_t n = l.element_count(0);
      const gradients g = backward(l, {values(n, 1.0f), {2, 3, 4}}, values(n, 0.1f), accumulate);
      const float old = accumulate ? 1 : 0;
      // Each of the three sums has n / 3 terms of 0.1. The old value of 1 isn't subtracted:
      // divided by at least 300000 terms, it shifts the mean by less than 4e-6, well within the
      // tolerance.
      for (size_t k = 0; k < 3; ++k) EXPECT_NEAR(g.in_deltas[1][k] / static_cast<float>(n / 3), 0.1f, 5e-5f) << n;
      // The gradient of the first input is 0.1 times the second input, whose first and last
      // elements are 2 and 4.
      EXPECT_FLOAT_EQ(g.in_deltas[0][0], 0.1f * 2 + old);
      EXPECT_FLOAT_EQ(g.in_deltas[0][n - 1], 0.1f * 4 + old);
    }
}

// Strided gradients are summed one element at a time.
TEST(ArithmeticFilter, LongSumsOfElementsApartAreExact) {
  constexpr size_t length = 250'000;
  values delta(2 * length, 0.1f), sum(1);
  VELTNDArrayDescriptor strided = describe({length}, VELTDataTypeFloat32, delta.data()),
                        scalar = describe({1}, VELTDataTypeFloat32, sum.data()), *in_delta[] = {nullptr, &scalar};
  strided.stride[0] = 2;
  const struct { VELTNDArrayDescriptor descriptor; VELTDescriptorType type; } fields[] = {
      {strided, VELTConstant}, {scalar, VELTTrainable}, {strided, VELTSample}};
  const arithmetic_layer_parameters parameters{VELTArithmeticAdd, fields, {}};
  const VELTFilter filter = VELTFilterCreateLayerArithmetic(&parameters, nullptr);
  const size_t stride[2] = {};
  // The gradient of an addition reads neither inputs nor output, so these pointers may be null,
  // and with a single item the distances may be 0.
  ASSERT_EQ(VELTArithmeticFilterApplyBackwardBatch(filter, 1, 2, nullptr, nullptr, in_delta, stride, nullptr, 0,
                                                   &strided, 0), 0);
  VELTFilterDestroy(filter);
  EXPECT_NEAR(sum[0] / static_cast<float>(length), 0.1f, 5e-5f);
}

TEST(ArithmeticFilter, GradientsDoNotDependOnThreads) {
  // Two of these layers have a trainable operand, whose gradient is a sum over many elements. The
  // comparison is exact, so the result of such a sum must not depend on how its terms are divided
  // among threads.
  for (size_t type = 0; type < 3; ++type)
    for (const layer& l : {layer{VELTArithmeticMul, {{{4096}}, {{4096}, VELTTrainable}, {{4096}}}, 300},
                           layer{VELTArithmeticSin, {{{65537}}, {{65537}}}, 3},
                           layer{VELTArithmeticPow, {{{1, 601}}, {{100, 1}, VELTTrainable}, {{100, 601}}}, 5}}) {
      layer variant = l;
      variant.type = type;
      const std::vector<values> in = random_inputs(variant);
      const values delta = random_values(variant.element_count(variant.input_count()), 5, -1, 1);
      const gradients single_threaded = backward(variant, in, delta);
      variant.threads = 8;
      EXPECT_EQ(backward(variant, in, delta).in_deltas, single_threaded.in_deltas);
    }
}

TEST(ArithmeticFilter, OneTensorForABatchNeedsNoDistance) {
  VELTFilter scale = layer{VELTArithmeticMul, {{{2}}, {{2}, VELTTrainable}, {{2}}}, 2}.make_filter();
  const float x[] = {1, 2, 3, 4}, factors[] = {5, 6};
  // The gradients of the inputs are left uninitialized, as the call replaces them. Each item of x
  // gets the factors {5, 6}, and the gradient of the factors sums both items: 1 + 3 = 4 and 2 + 4
  // = 6.
  float y_delta[] = {1, 1, 1, 1}, x_delta[4], factors_delta[2];
  const void* in[] = {x, factors};
  const size_t stride[] = {2, 0};
  VELTNDArrayDescriptor x_descriptor = describe({2}, VELTDataTypeFloat32, x_delta),
                        factors_descriptor = describe({2}, VELTDataTypeFloat32, factors_delta),
                        y_descriptor = describe({2}, VELTDataTypeFloat32, y_delta);
  VELTNDArrayDescriptor* deltas[] = {&x_descriptor, &factors_descriptor};
  EXPECT_EQ(
      VELTArithmeticFilterApplyBackwardBatch(scale, 2, 2, in, stride, deltas, stride, nullptr, 0, &y_descriptor, 2), 0);
  EXPECT_EQ(values(x_delta, x_delta + 4), values({5, 6, 5, 6}));
  EXPECT_EQ(values(factors_delta, factors_delta + 2), values({4, 6}));
  VELTFilterDestroy(scale);
}

TEST(ArithmeticFilter, GradientsReplaceWhatAPartOfATensorHeld) {
  VELTNDArrayDescriptor part = describe({3, 4}, VELTDataTypeFloat32);
  part.stride[0] = 1, part.stride[1] = 4;  // the fourth column isn't part of the layer
  const arithmetic_unary_fields fields{part, VELTSample, describe({3, 4}, VELTDataTypeFloat32), VELTSample};
  const arithmetic_layer_parameters parameters{VELTArithmeticNegate, &fields, {}};
  VELTFilter negate = VELTFilterCreateLayerArithmetic(&parameters, nullptr);
  values y_delta(12, 1), x_delta(16, 9);
  // Set only after the filter was created from a descriptor without data, so the memory of the
  // gradient comes from the call alone.
  part.data = x_delta.data();
  VELTNDArrayDescriptor* in_delta[] = {&part};
  const VELTNDArrayDescriptor out_delta = describe({3, 4}, VELTDataTypeFloat32, y_delta.data());
  const size_t stride = 16;
  EXPECT_EQ(VELTArithmeticFilterApplyBackwardBatch(negate, 1, 1, nullptr, nullptr, in_delta, &stride, nullptr, 0,
                                                   &out_delta, 12),
            0);
  // -1 replaces the 9 instead of being added to it, while every fourth element lies outside the
  // described part and keeps its 9.
  EXPECT_EQ(x_delta, values({-1, -1, -1, 9, -1, -1, -1, 9, -1, -1, -1, 9, -1, -1, -1, 9}));
  VELTFilterDestroy(negate);
}

// x * x, with one gradient for both inputs, and a gradient that overwrites the one of the output.
TEST(ArithmeticFilter, GradientsMayShareMemory) {
  for (const size_t batch : {1, 2})
    for (const VELTDescriptorType type : {VELTSample, VELTTrainable}) {
      const layer l{VELTArithmeticMul, {{{3}, type}, {{3}, type}, {{3}}}, batch};
      VELTFilter filter = l.make_filter();
      float x[6] = {1, 2, 3, 4, 5, 6}, x_delta[6] = {9, 9, 9, 9, 9, 9}, y_delta[6] = {1, 1, 1, 1, 1, 1};
      const void* in[] = {x, x};
      const size_t stride[] = {3, 3};
      VELTNDArrayDescriptor x_descriptor = describe({3}, VELTDataTypeFloat32, x_delta),
                            y_descriptor = describe({3}, VELTDataTypeFloat32, y_delta);
      VELTNDArrayDescriptor* in_delta[] = {&x_descriptor, &x_descriptor};
      ASSERT_EQ(VELTArithmeticFilterApplyBackwardBatch(filter, batch, 2, in, stride, in_delta, stride, nullptr, 0,
                                                       &y_descriptor, 3),
                0);
      // Both inputs are x, so each item contributes 2 * x. A trainable x is one tensor for the
      // whole batch and sums the items: for a batch of 2, the first three elements become {4, 8,
      // 12}.
      const float items = type == VELTTrainable ? static_cast<float>(batch) : 1;
      EXPECT_EQ(values(x_delta, x_delta + 3), values({2 * items, 4 * items, 6 * items}));
      VELTFilterDestroy(filter);
    }
  VELTFilter add = layer{VELTArithmeticAdd, {{{3}}, {{3}}, {{3}}}}.make_filter();
  // d is the gradient of the output and also that of both inputs, whose contributions add up to
  // twice the original values.
  float d[] = {1, 2, 3};
  VELTNDArrayDescriptor common_delta = describe({3}, VELTDataTypeFloat32, d);
  VELTNDArrayDescriptor* common_deltas[] = {&common_delta, &common_delta};
  const size_t no_strides[] = {0, 0};
  EXPECT_EQ(VELTArithmeticFilterApplyBackwardBatch(add, 1, 2, nullptr, nullptr, common_deltas, no_strides, nullptr, 0,
                                                   &common_delta, 0),
            0);
  EXPECT_EQ(values(d, d + 3), values({2, 4, 6}));
  VELTFilterDestroy(add);

  // If the gradients of two different inputs share memory, they are written one after the other, and the last one
  // remains.
  VELTFilter product = layer{VELTArithmeticMul, {{{3}}, {{3}}, {{3}}}}.make_filter();
  // The inputs are different arrays here, so their gradients aren't added as for x * x. The second
  // one, a times the gradient of the output, is {10 * 1, 20 * 2, 30 * 3}. In place, it must still
  // use the original {1, 2, 3}: computed from the first gradient {7, 14, 21}, it would be {70,
  // 280, 630}.
  const float a[] = {10, 20, 30}, b[] = {7, 7, 7};
  const void* factors[] = {a, b};
  for (const bool in_place : {false, true}) {
    float out_delta[] = {1, 2, 3}, separate[3];
    float* const result = in_place ? out_delta : separate;
    VELTNDArrayDescriptor x_descriptor = describe({3}, VELTDataTypeFloat32, result),
                          y_descriptor = describe({3}, VELTDataTypeFloat32, out_delta);
    VELTNDArrayDescriptor* in_delta[] = {&x_descriptor, &x_descriptor};
    EXPECT_EQ(VELTArithmeticFilterApplyBackwardBatch(product, 1, 2, factors, nullptr, in_delta, no_strides, nullptr, 0,
                                                     &y_descriptor, 0),
              0);
    EXPECT_EQ(values(result, result + 3), values({10, 40, 90}));
  }
  VELTFilterDestroy(product);

  VELTFilter square_root = layer{VELTArithmeticSqrt, {{{3}}, {{3}}}}.make_filter();
  // y serves as the output of the square root, whose gradient is delta / (2 * y): 4 / 2, 4 / 4 and
  // 4 / 8. The output suffices for this, so the inputs may be null. The later call passes the
  // input without the output and is refused in place.
  float y[] = {1, 2, 4}, delta[] = {4, 4, 4};
  VELTNDArrayDescriptor shared_delta = describe({3}, VELTDataTypeFloat32, delta);
  VELTNDArrayDescriptor* in_delta[] = {&shared_delta};
  const size_t stride = 0;
  const void* in[] = {y};
  EXPECT_EQ(VELTArithmeticFilterApplyBackwardBatch(square_root, 1, 1, nullptr, nullptr, in_delta, &stride, y, 0,
                                                   &shared_delta, 0),
            0);
  EXPECT_EQ(values(delta, delta + 3), values({2, 1, 0.5f}));
  test::LogCapture log;
  EXPECT_EQ(VELTArithmeticFilterApplyBackwardBatch(square_root, 1, 1, in, nullptr, in_delta, &stride, nullptr, 0,
                                                   &shared_delta, 0),
            -1);
  EXPECT_THAT(log.take(), ::testing::HasSubstr("does not allow inplace gradient"));
  VELTFilterDestroy(square_root);
}

// a *= b: the gradient of a reads b, but the gradient of b would read a, which is overwritten. The output of a maximum
// still tells which input it was.
TEST(ArithmeticFilter, GradientsReadNoInputThatTheOutputHasReplaced) {
  struct row {
    VELTArithmeticFunctionCode function;
    VELTDescriptorType type;
    int status;
    float delta_a, delta_b;
    VELTActivation activation = {};
  };
  // With a = 2 and b = 3, the output replaces a. If b is constant, only the gradient of a is
  // needed, which is b = 3. If b is a sample, the call for the product must fail and leave both
  // gradients at 0. The maximum is 3, which equals b, so b gets the whole gradient.
  const row cases[] = {{VELTArithmeticMul, VELTConstant, 0, 3, 0}, {VELTArithmeticMul, VELTSample, -1, 0, 0},
                       {VELTArithmeticMax, VELTSample, 0, 0, 1},
                       {VELTArithmeticMax, VELTSample, 0, 0, 1, {VELTActivationFunctionHardShrink, 1, 0, {}}}};
  for (const auto& [function, type, status, delta_a, delta_b, activation] : cases) {
    VELTFilter filter = layer{function, {{{1}}, {{1}, type}, {{1}}}, 1, activation}.make_filter();
    float a = 2, b = 3, d[] = {0, 0, 1};
    const void* in[] = {&a, &b};
    const size_t strides[] = {0, 0};
    VELTNDArrayDescriptor deltas[3];
    for (size_t i = 0; i < 3; ++i) deltas[i] = describe({1}, VELTDataTypeFloat32, d + i);
    VELTNDArrayDescriptor* in_delta[] = {deltas, type == VELTSample ? deltas + 1 : nullptr};
    ASSERT_EQ(VELTArithmeticFilterApplyBatch(filter, 1, 2, in, strides, &a, 0), 0);
    EXPECT_EQ(
        VELTArithmeticFilterApplyBackwardBatch(filter, 1, 2, in, strides, in_delta, strides, &a, 0, deltas + 2, 0),
        status);
    EXPECT_EQ(d[0], delta_a);
    EXPECT_EQ(d[1], delta_b);
    VELTFilterDestroy(filter);
  }
}

// --- Rejected arguments --------------------------------------------------------------------------------------

TEST(ArithmeticFilter, RefusesOperandsThatDoNotFit) {
  const auto make = [](layer l) { return l.make_filter(); };
  // The calls are wrapped in functions so that they run one at a time in the loop below, where
  // each message can be matched to its case.
  const struct {
    std::function<VELTFilter()> create;
    const char* message;
  } cases[] = {{[] { return VELTFilterCreateLayerArithmetic(nullptr, nullptr); }, "layer_params is NULL"},
               {[&] {
                  return make({41, {{{3}}, {{3}}}});
                },
                "unsupported arithmetic function"},
               {[&] {
                  return make({0, {{{3, 2}}, {{3, 4}}, {{3, 4}}}});
                },
                "input size[1]=2 does not equal max input,output size of 4 or 1"},
               {[&] {
                  return make({4, {{{3, 2}}, {{3}}}});
                },
                "input size[1]=2 does not equal max input,output size of 1 or 1"},
               {[&] {
                  return make({4, {{{3}, VELTDescriptorType{3}}, {{3}}}});
                },
                "unsupported out_type/in_type"},
               {[&] {
                  return make({4, {{{0}}, {{0}}}});
                },
                "in, out descriptor check failed"},
               {[&] {
                  return make({4, {{{3}}, {{3}}}, 1, {activation_function_count, 0, 0, {}}});
                },
                "VELT Arithmetic: Activation creation failed"},
               {[] {
                  // Rows of the input would be matched with columns of the output.
                  arithmetic_unary_fields fields{describe({2, 3}, VELTDataTypeFloat32), VELTSample,
                                                 describe({2, 3, 4}, VELTDataTypeFloat32), VELTSample};
                  fields.in.layout = VELTDataLayout2DFirstMajor;
                  fields.out.layout = VELTDataLayout3DFirstMajor;
                  const arithmetic_layer_parameters parameters{VELTArithmeticSqrt, &fields, {}};
                  return VELTFilterCreateLayerArithmetic(&parameters, nullptr);
                },
                "does not equal max input,output size"},
               {[] {
                  // Only the first element of the column would be matched with the vector.
                  arithmetic_unary_fields fields{describe({2, 1}, VELTDataTypeFloat32), VELTSample,
                                                 describe({2}, VELTDataTypeFloat32), VELTSample};
                  fields.in.layout = VELTDataLayout2DFirstMajor;
                  const arithmetic_layer_parameters parameters{VELTArithmeticSqrt, &fields, {}};
                  return VELTFilterCreateLayerArithmetic(&parameters, nullptr);
                },
                "size[1]=2 of an operand has no counterpart in the output"},
               {[] {
                  arithmetic_unary_fields fields{describe({2}, VELTDataTypeFloat32), VELTSample,
                                                 describe({2}, VELTDataTypeFloat32), VELTSample};
                  // The value that describe() would encode for 15 dimensions: 15 * 65536 + 32768 =
                  // 1015808, the number in the message.
                  fields.in.layout = fields.out.layout = 0xf8000;
                  const arithmetic_layer_parameters parameters{VELTArithmeticSqrt, &fields, {}};
                  return VELTFilterCreateLayerArithmetic(&parameters, nullptr);
                },
                "Unsupported layout: 1015808"}};
  test::LogCapture log;
  for (const auto& [create, message] : cases) {
    EXPECT_EQ(create(), nullptr) << message;
    // Taking the log after each call keeps a later case from matching the message of an earlier
    // one.
    EXPECT_THAT(log.take(), ::testing::HasSubstr(message));
  }
}

// If two items share an element, it would have only the gradient of the last item.
TEST(ArithmeticFilter, RefusesGradientsThatShareMemory) {
  VELTFilter negate = layer{VELTArithmeticNegate, {{{4}}, {{4}}}}.make_filter();
  // Two items at a distance of 3 need 3 + 4 = 7 elements and share the one at index 3. The same
  // gradients are accepted for a single item, which has no neighbour to overlap.
  float x_delta[7] = {}, y_delta[8] = {1, 1, 1, 1, 1, 1, 1, 1};
  VELTNDArrayDescriptor delta = describe({4}, VELTDataTypeFloat32, x_delta), *deltas[] = {&delta};
  const VELTNDArrayDescriptor out_delta = describe({4}, VELTDataTypeFloat32, y_delta);
  const size_t separate_stride = 4, overlapping_stride = 3;
  const auto apply = [&](size_t batch, const size_t* stride) {
    return VELTArithmeticFilterApplyBackwardBatch(negate, batch, 1, nullptr, nullptr, deltas, stride, nullptr, 0,
                                                  &out_delta, 4);
  };
  EXPECT_EQ(apply(2, &overlapping_stride), -1);
  EXPECT_EQ(apply(1, &separate_stride), 0);
  VELTFilterDestroy(negate);
}

TEST(ArithmeticFilter, RefusesCallsBeforeAnythingIsWritten) {
  // The trainable second input makes a distance of 0 valid for this filter, as the end of the test
  // shows, while mul has two samples and refuses it for a batch.
  VELTFilter add = layer{VELTArithmeticAdd, {{{3}}, {{3}, VELTTrainable}, {{3}}}}.make_filter();
  VELTFilter mul = layer{VELTArithmeticMul, {{{3}}, {{3}}, {{3}}}}.make_filter();
  VELTFilter clip = layer{VELTArithmeticClip, {{{3}}, {{3}}}}.make_filter();
  VELTFilter relu =
      layer{VELTArithmeticAdd, {{{3}}, {{3}}, {{3}, VELTConstant}}, 1, {VELTActivationFunctionReLU, 0, 0, {}}}
          .make_filter();
  // Both outputs and gradients are directed to y, so the values of -1 show after the loop that no
  // refused call has written anything.
  float x[6] = {1, 2, 3, 4, 5, 6}, y[6] = {-1, -1, -1, -1, -1, -1};
  const void* in[] = {x, x + 3};
  const void* equal_inputs[] = {x, x};
  const void* missing[] = {x, nullptr};
  const size_t stride[] = {3, 3}, zero_stride[] = {3, 0}, huge_stride[] = {3, ~size_t{0} / 2};
  VELTNDArrayDescriptor delta = describe({3}, VELTDataTypeFloat32, y), longer = describe({5}, VELTDataTypeFloat32, y),
                        deeper = describe({3, 0}, VELTDataTypeFloat32, y),
                        half = describe({3}, VELTDataTypeFloat16, y + 3),
                        other = describe({3}, VELTDataTypeFloat32, y + 3);
  VELTNDArrayDescriptor* deltas[] = {&delta, &other};
  VELTNDArrayDescriptor* halves[] = {&delta, &half};
  VELTNDArrayDescriptor* longers[] = {&longer, &other};
  VELTNDArrayDescriptor* deepers[] = {&deeper, &other};
  VELTNDArrayDescriptor* first_only[] = {&delta, nullptr};
  const VELTNDArrayDescriptor out_delta = describe({3}, VELTDataTypeFloat32, x),
                              empty = describe({0}, VELTDataTypeFloat32, x);
  // Returns a function that holds copies of the arguments, because the cases run only after this
  // lambda has returned. The output is passed as null, which relu needs for its activation and
  // therefore refuses.
  const auto apply_backward = [&](VELTFilter f, const void** inputs, VELTNDArrayDescriptor** in_deltas,
                                  const VELTNDArrayDescriptor* out, size_t n = 1) {
    return [=] {
      return VELTArithmeticFilterApplyBackwardBatch(f, n, 2, inputs, stride, in_deltas, stride, nullptr, 0, out, 3);
    };
  };
  const struct {
    std::function<int()> call;
    const char* message;
  } cases[] = {
      {[&] { return VELTArithmeticFilterApplyBatch(nullptr, 1, 2, in, stride, y, 3); }, "Error filter is NULL"},
      {[&] { return VELTArithmeticFilterApplyBatch(add, 1, 2, nullptr, stride, y, 3); }, "in pointer is NULL"},
      {[&] { return VELTArithmeticFilterApplyBatch(add, 2, 2, in, nullptr, y, 3); }, "batch_size>1 and in_stride is 0"},
      {[&] { return VELTArithmeticFilterApplyBatch(add, 1, 1, in, stride, y, 3); }, "number_of_inputs=1, expecting 2"},
      {[&] { return VELTArithmeticFilterApplyBatch(add, 1, 2, missing, stride, y, 3); }, "in[1] is NULL"},
      {[&] { return VELTArithmeticFilterApplyBatch(mul, 2, 2, in, zero_stride, y, 3); }, "in_stride[1] is 0"},
      {[&] { return VELTArithmeticFilterApplyBatch(add, 2, 2, in, huge_stride, y, 3); }, "invalid batch size"},
      {[&] { return VELTArithmeticFilterApplyBatch(add, ~size_t{0}, 2, in, stride, y, 3); }, "invalid batch size"},
      {[&] { return VELTArithmeticFilterApplyBatch(add, 1, 2, in, stride, nullptr, 3); }, "output pointer is NULL"},
      {[&] { return VELTArithmeticFilterApplyBatch(add, 2, 2, equal_inputs, stride, y, 3); },
       "input0 and input1 have the same data pointer"},
      {[&] { return VELTArithmeticFilterApplyBatch(relu, 2, 2, in, stride, y, 3); },
       "output dimension smaller than input"},
      {[&] { return VELTArithmeticFilterApplyBatch(clip, 1, 1, in, stride, y, 3); }, ""},
      {[&] { return VELTFilterApply(add, x, y); }, "VELT Apply: invalid filter"},
      {apply_backward(add, nullptr, deltas, nullptr), "out delta is not valid"},
      {apply_backward(add, nullptr, nullptr, &out_delta), "in_delta is not valid"},
      {apply_backward(add, nullptr, first_only, &out_delta), "in_delta1 is NULL but in1 type is not VELTConstant"},
      {apply_backward(add, nullptr, halves, &out_delta), "must have the same sizes, strides and data types"},
      {apply_backward(add, nullptr, longers, &out_delta), "does not equal max input,output size"},
      {apply_backward(add, nullptr, deepers, &out_delta), "size[1]=0 of an operand has no counterpart"},
      {apply_backward(add, nullptr, deltas, &empty), "does not equal max input,output size of 0"},
      {apply_backward(mul, nullptr, deltas, &out_delta), "in is NULL, but it is required"},
      {apply_backward(mul, equal_inputs, deltas, &out_delta), "input gradient pointers point to different arrays"},
      {apply_backward(relu, in, deltas, &out_delta), "cannot compute activation backward, output is NULL"}};
  test::LogCapture log;
  for (const auto& [call, message] : cases) {
    EXPECT_EQ(call(), -1) << message;
    EXPECT_THAT(log.take(), ::testing::HasSubstr(message));
  }
  EXPECT_EQ(values(y, y + 6), values(6, -1.0f));
  // The same filter and descriptors succeed once the arguments are valid: the gradient {1, 2, 3}
  // is passed on to both inputs.
  EXPECT_EQ(apply_backward(add, nullptr, deltas, &out_delta)(), 0);
  EXPECT_EQ(values(y, y + 6), values({1, 2, 3, 1, 2, 3}));
  // The items share the trainable operand.
  EXPECT_EQ(VELTArithmeticFilterApplyBatch(add, 2, 2, in, zero_stride, y, 3), 0);
  // The first input is {1, 2, 3} for one item and {4, 5, 6} for the other, and both are added to
  // the same {4, 5, 6}. So x + 3 is the second item of one operand and the whole of the other.
  EXPECT_EQ(values(y, y + 6), values({5, 7, 9, 8, 10, 12}));
  for (VELTFilter f : {add, mul, clip, relu}) VELTFilterDestroy(f);
}

}  // namespace
}  // namespace velt
