/*
 * These tests run fully connected layers through creation, forward application and
 * backpropagation, and compare the results with sums worked out by hand, in double precision or by
 * finite differences. Small helpers build array descriptors, and a test changes one field at a
 * time to reach a given case. A filter made once from a layer is applied to rows of input, while
 * the direct calls take the data and the number of rows from the layer's own descriptors. Guard
 * elements after or between results show that nothing else is written. Refused calls are checked
 * by their return value and mostly also by the captured log. The sparse tests share one fixture,
 * whose dense matrix gives the expected results for the packed block.
 */
#include "ops/fully_connected/classic/fully_connected_filter.h"

#include "foundation/element.h"
#include "tests/support/messages.h"

#include <gtest/gtest.h>

#include <velt/sparse.h>

#include <array>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <numeric>
#include <random>
#include <vector>

namespace velt {
namespace {

// Fields that aren't set here stay zero, strides included, and the tests rely on a zero stride
// meaning elements or rows without gaps. rows goes to size[1], where 0 gives no number of rows.
// Null data is used for shapes alone, and for a bias that is absent. The const_cast is needed
// because the descriptor has one non-const pointer for inputs and outputs alike.
VELTNDArrayDescriptor describe_vector(size_t size, const void* data = nullptr, size_t rows = 0) {
  VELTNDArrayDescriptor d{};
  d.layout = VELTDataLayoutVector;
  d.size[0] = size;
  d.size[1] = rows;
  d.data = const_cast<void*>(data);
  d.data_type = VELTDataTypeFloat32;
  return d;
}

// The meaning of the sizes depends on the layout. Row major takes (inputs, outputs) and puts
// weight (o, i) at o * inputs + i; column major takes (outputs, inputs) and puts it at i * outputs
// + o. Swapping the sizes without the layout is an error that creation reports.
VELTNDArrayDescriptor describe_matrix(size_t size0, size_t size1, const void* data,
                                      VELTDataLayout layout = VELTDataLayoutRowMajorMatrix) {
  VELTNDArrayDescriptor d = describe_vector(size0, data, size1);
  d.layout = layout;
  return d;
}

// Destroys the filter at the end of the scope, also when an ASSERT leaves the test early. A failed
// creation leaves a null pointer, which is passed to destroy as well. Don't copy an owner: both
// copies would destroy the same filter.
struct filter_owner {
  fully_connected_filter* filter;
  ~filter_owner() { fully_connected_filter_destroy(filter); }
  explicit operator bool() const { return filter; }
};

// The same seed gives the same values in each run, so a failure can be repeated. Callers use
// different seeds for inputs, weights and bias, because equal sequences could hide a mix-up
// between them.
std::vector<float> random_values(size_t n, unsigned seed) {
  std::mt19937 random(seed);
  std::uniform_real_distribution<float> value(-1, 1);
  std::vector<float> values(n);
  for (float& v : values) v = value(random);
  return values;
}

TEST(FullyConnectedFilter, ComputesFromItsOwnCopies) {
  std::vector<float> w = {1, 0, 1, 0, 1, 1}, bias = {1, 1};
  const float x[] = {1, 2, 3, 4, 5, 6};
  for (const bool has_bias : {false, true}) {
    // The bias descriptor has size 2 in both passes. Its null data pointer is what makes the first
    // pass a layer without bias, and with that, the tiny filter type is expected.
    fully_connected_layer_parameters layer{describe_vector(3),
                                           describe_matrix(3, 2, w.data()),
                                           describe_vector(2),
                                           describe_vector(2, has_bias ? bias.data() : nullptr),
                                           {}};
    filter_owner owner{fully_connected_filter_create(layer, nullptr, 0)};
    ASSERT_TRUE(owner);
    EXPECT_EQ(owner.filter->type, has_bias ? filter_type::fully_connected : filter_type::tiny_fully_connected);
    // A filter that still read the caller's weights would now produce NAN in its outputs.
    w.assign(6, NAN);
    float y[5] = {};
    ASSERT_EQ(fully_connected_filter_apply_batch(*owner.filter, 2, x, 3, y, 2), 0);
    const float b = has_bias;
    // The weights of output 0 are 1, 0, 1 and those of output 1 are 0, 1, 1. Row 1, 2, 3 gives 1 +
    // 3 = 4 and 2 + 3 = 5, row 4, 5, 6 gives 10 and 11, and the bias adds 1 to each. The fifth
    // element is past both rows and must keep its 0.
    EXPECT_EQ((std::array{y[0], y[1], y[2], y[3], y[4]}), (std::array{4 + b, 5 + b, 10 + b, 11 + b, 0.f}));
    // The second pass creates its filter from the same vector, so the NANs have to go first.
    w = {1, 0, 1, 0, 1, 1};
  }
}

// Small and large layers, both weight layouts, weights with gaps, and calls with and without a filter.
TEST(FullyConnectedFilter, EveryRoad) {
  // The sizes lie around the limit of the tiny type: 48 * 64 = 3072 is the last product that fits,
  // and 49 * 64 = 3136 is past it. The last case has just 21 weights, but its step of 2 leaves
  // gaps, so it isn't tiny either.
  for (const auto [inputs, outputs, rows, step] : {std::array<size_t, 4>{48, 64, 1, 1}, {48, 64, 2, 1}, {49, 64, 3, 1},
                                                   {100, 30, 1, 1}, {13, 19, 4, 1}, {7, 3, 5, 1}, {300, 1, 2, 1},
                                                   {7, 3, 5, 2}})
    for (const bool is_column_major : {false, true}) {
      const auto x = random_values(inputs * rows, 1), w = random_values(inputs * outputs * step, 2);
      fully_connected_layer_parameters layer{
          describe_vector(inputs),
          is_column_major ? describe_matrix(outputs, inputs, w.data(), VELTDataLayoutColumnMajorMatrix)
                          : describe_matrix(inputs, outputs, w.data()),
          describe_vector(outputs),
          {},
          {}};
      // Only the distance between elements is set. stride[1] stays 0, and the rows of the matrix
      // are then expected at a distance that includes the gaps, for example 7 * 2 = 14 elements
      // for 7 inputs.
      layer.w_desc.stride[0] = step;
      filter_owner owner{fully_connected_filter_create(layer, nullptr, 0)};
      ASSERT_TRUE(owner);
      EXPECT_EQ(owner.filter->type == filter_type::tiny_fully_connected, inputs * outputs <= 3072 && step == 1);
      std::vector<float> y(outputs * rows), direct_result(outputs * rows);
      ASSERT_EQ(fully_connected_filter_apply_batch(*owner.filter, rows, x.data(), 0, y.data(), 0), 0);
      // The direct call has no argument for the number of rows. It reads it from size[1] of these
      // descriptors, which also have to carry the data pointers that the filter call got as
      // arguments.
      layer.i_desc = describe_vector(inputs, x.data(), rows);
      layer.o_desc = describe_vector(outputs, direct_result.data(), rows);
      ASSERT_EQ(VELTDirectApplyFullyConnectedBatch(&layer, nullptr), 0);
      for (size_t r = 0; r < rows; ++r)
        for (size_t o = 0; o < outputs; ++o) {
          // Summing in double keeps the reference almost free of rounding, so the tolerance is
          // left for the fp32 results.
          double sum = 0;
          for (size_t i = 0; i < inputs; ++i)
            sum += double{x[r * inputs + i]} * w[(is_column_major ? i * outputs + o : o * inputs + i) * step];
          ASSERT_NEAR(y[r * outputs + o], sum, 1e-4);
          ASSERT_NEAR(direct_result[r * outputs + o], sum, 1e-4);
        }
    }
}

// Each case breaks one property of a valid layer with 3 inputs and 4 outputs, and names a part of
// the message that has to be logged. Some cases change two fields to get past an earlier check:
// for the wraparound, inputs and weights both get 2^62, so that their sizes still match and the
// product 2^62 * 4 = 2^64 is what fails.
TEST(FullyConnectedFilter, RefusesWithAMessage) {
  test::LogCapture log;
  const float w[12] = {};
  // Builds a CHW descriptor without data. An image can stand for a vector when its values lie
  // along one dimension, so 3 x 1 x 2 is refused, and so is an image with 0 channels.
  const auto image = [](size_t width, size_t height, size_t channels) {
    VELTNDArrayDescriptor d = describe_vector(width);
    d.layout = VELTDataLayoutImageCHW;
    d.size[1] = height;
    d.size[2] = channels;
    return d;
  };
  using layer_parameters = fully_connected_layer_parameters;
  const struct { std::function<void(layer_parameters&)> change; const char* message; } cases[] = {
      {[&](auto& l) { l.i_desc = image(3, 1, 2); }, "input descriptor CHW layout isn't set properly"},
      {[&](auto& l) { l.i_desc = image(1, 1, 0); }, "input descriptor CHW layout isn't set properly"},
      {[](auto& l) { l.i_desc.layout = VELTDataLayout2DLastMajor; }, "input descriptor isn't set properly"},
      {[](auto& l) {
         // Two rows of 3 elements at a distance of 2 would overlap.
         l.i_desc.size[1] = 2;
         l.i_desc.stride[1] = 2;
       },
       "stride[1] is too small"},
      {[](auto& l) {
         // The third element would be at index 2 * (2^63 - 1), and its offset in bytes doesn't fit
         // in size_t.
         l.i_desc.size[1] = 2;
         l.i_desc.stride[0] = ~size_t{0} / 2;
       },
       "input descriptor failed validation"},
      {[](auto& l) { l.o_desc.layout = 7; }, "output descriptor isn't set properly"},
      {[](auto& l) { l.i_desc.size[1] = 10, l.o_desc.size[1] = 6; }, "input has 10 rows, but output has 6"},
      {[](auto& l) { std::swap(l.w_desc.size[0], l.w_desc.size[1]); }, "row major size[0] doesn't match"},
      {[](auto& l) { l.w_desc.size[1] = 9; }, "row major size[1] doesn't match"},
      {[](auto& l) { l.w_desc.layout = VELTDataLayoutColumnMajorMatrix; }, "column major size[0] doesn't match"},
      {[](auto& l) { l.w_desc.stride[1] = 2; }, "weights descriptor failed validation"},
      {[](auto& l) { l.w_desc.data = nullptr; }, "Pointer to weight data must be non-NULL"},
      {[](auto& l) { l.w_desc.data_type = VELTDataTypeIndexed4; }, "missing data table for indexed data type"},
      {[&](auto& l) { l.bias = describe_vector(1, w); }, "bias descriptor size[0] doesn't match"},
      {[&](auto& l) { l.bias = describe_vector(1, w), l.bias.layout = 0; }, "bias descriptor size[0] doesn't match"},
      {[&](auto& l) {
         l.bias = describe_matrix(1, 4, w, VELTDataLayout2DFirstMajor);
         // Strides are listed from the fastest dimension.
         l.bias.stride[0] = 4, l.bias.stride[1] = 1;
       },
       "bias descriptor size[0] doesn't match"},
      {[](auto& l) { l.w_desc.layout = VELTDataLayoutFullyConnectedSparse; }, "weights must be a 2D array"},
      {[](auto& l) { l.o_desc.data_type = VELTDataTypeInt8; }, "Output data types supported"},
      {[&](auto& l) {
         l.bias = describe_vector(4, w);
         l.bias.data_type = VELTDataTypeFloat16;
       },
       "Bias data types supported"},
      {[&](auto& l) {
         l.bias = describe_vector(4, w);
         l.o_desc.data_type = VELTDataTypeFloat16;
       },
       "Float16 output isn't supported with bias"},
      {[](auto& l) { l.i_desc.data_type = VELTDataTypeInt32; }, "Input/Weight data types supported"},
      {[](auto& l) { l.w_desc.data_type = 0x12345; }, "Input/Weight data types supported"},
      {[](auto& l) { l.w_desc.data_type = VELTDataTypeUInt3; }, "Input/Weight data types supported"},
      {[&](auto& l) {
         l.w_desc.data_type = VELTDataTypeIndexed4;
         l.w_desc.table_data = const_cast<float*>(w), l.w_desc.table_data_type = 0x12345;
       },
       "Input/Weight data types supported"},
      {[&](auto& l) {
         l.w_desc.data_type = 0x80010;                 // 16-bit indices
         l.w_desc.table_data = const_cast<float*>(w), l.w_desc.table_data_type = VELTDataTypeFloat32;
       },
       "Input/Weight data types supported"},
      {[](auto& l) {
         l.i_desc.data_type = VELTDataTypeInt8;
         l.w_desc.data_type = VELTDataTypeInt16;
       },
       "type of weights and input should match"},
      {[](auto& l) { l.activation.function = VELTActivationFunctionGumbel; }, "unsupported activation function"},
      {[](auto& l) { l.i_desc.size[0] = l.w_desc.size[0] = size_t{1} << 62; }, "wraparound"},
      {[](auto& l) { l.w_desc.stride[1] = -size_t{4}; }, "failed to create layer context"},
      {[&](auto& l) {
         l.bias = describe_vector(4, w);
         // As an unsigned number this is 2^64 - 2. No specific text is expected for it, just the
         // closing message of a failed creation, as for the weights stride in the case before.
         l.bias.stride[0] = -size_t{2};
       },
       "failed to create layer context"},
  };
  for (const auto& [change, message] : cases) {
    // A new layer for each case keeps the changes from adding up. Its bias is empty, so the cases
    // about a bias bring their own.
    layer_parameters layer{describe_vector(3), describe_matrix(3, 4, w), describe_vector(4), {}, {}};
    change(layer);
    EXPECT_EQ(VELTFilterCreateLayerFullyConnected(&layer, nullptr), nullptr) << message;
    // take() also empties the log, so each text belongs to one case, and the exact comparison
    // after the loop sees nothing from before.
    const std::string text = log.take();
    EXPECT_NE(text.find(message), std::string::npos) << message << " in " << text;
    // The specific reason comes together with this general line, so a caller can count on finding
    // it for each refused layer here.
    EXPECT_NE(text.find("VELT Fully Connected Create: failed to create layer context"), std::string::npos);
  }
  // The input has data and one row, so the missing output data is what stops the direct call,
  // before any result could be written.
  layer_parameters layer{describe_vector(3, w, 1), describe_matrix(3, 4, w), describe_vector(4), {}, {}};
  EXPECT_EQ(VELTDirectApplyFullyConnectedBatch(&layer, nullptr), -1);
  EXPECT_EQ(log.take(), "VELT Fully Connected Direct Apply: output pointer is NULL");
  float y[4] = {};
  // In an image, size[1] is a height and not a number of rows, so this output counts as 1 row
  // against the 4 of the input.
  layer.i_desc = describe_vector(3, w, 4), layer.o_desc = image(1, 1, 4), layer.o_desc.data = y;
  EXPECT_EQ(VELTDirectApplyFullyConnectedBatch(&layer, nullptr), -1);
  EXPECT_NE(log.take().find("input has 4 rows, but output has 1"), std::string::npos);
}

TEST(FullyConnectedFilter, ImagesOfOneLineAreVectors) {
  const auto w = random_values(64 * 5, 3), x = random_values(64, 4);
  float y[5];
  // The size of 1 is the width. With height 1 and 64 channels, the image holds 64 values in a
  // line, which matches the 64 inputs of the weights.
  VELTNDArrayDescriptor image = describe_vector(1, x.data());
  image.layout = VELTDataLayoutImageCHW;
  image.size[1] = 1;
  image.size[2] = 64;
  const fully_connected_layer_parameters layer{image, describe_matrix(64, 5, w.data()), describe_vector(5, y), {}, {}};
  ASSERT_EQ(fully_connected_direct_apply(layer, nullptr), 0);
  // The last output is checked because its weights start at 4 * 64 = 256, so a wrong number of
  // inputs would shift them the most.
  EXPECT_NEAR(y[4], std::inner_product(x.begin(), x.end(), w.begin() + 4 * 64, 0.0), 1e-5);
}

TEST(FullyConnectedFilter, TablesOfAnyNumbersAreNoFailure) {
  const uint8_t indices = 0b11100100;                        // 0, 1, 2, 3
  // Both types have 16 bits, so one array type can hold either table, and table_data_type alone
  // tells how to read it.
  const std::pair<VELTDataType, std::array<uint16_t, 4>> cases[] = {
      {VELTDataTypeBFloat16, {0x3f80, 0x4000, 0x4040, 0x4080}}, {VELTDataTypeInt16, {1, 2, 3, 4}}};
  const float x[] = {1, 10, 100, 1000};
  for (const auto& [type, table] : cases) {
    VELTNDArrayDescriptor weights = describe_matrix(4, 1, &indices);
    weights.data_type = VELTDataTypeIndexed2;
    weights.table_data = const_cast<uint16_t*>(table.data()), weights.table_data_type = type;
    float y = 0;
    test::LogCapture log;
    ASSERT_EQ(
        fully_connected_direct_apply({describe_vector(4, x, 1), weights, describe_vector(1, &y, 1), {}, {}}, nullptr),
        0);
    // Each input is a different power of ten, so the digits show which table entry met which
    // input: 1 * 1 + 10 * 2 + 100 * 3 + 1000 * 4 = 4321. Another order of the indices would give
    // other digits.
    EXPECT_EQ(y, 4321);
    // Reading a table must not leave a message behind, even when the call succeeds.
    EXPECT_EQ(log.take(), "");
  }
}

// Goes through the two phases of preallocated memory. First both arenas only count bytes, then the
// caller gives them memory and repeats the calls. The first arena serves creation, the second one
// the application of the filter.
TEST(FullyConnectedFilter, ArenasAreMeasuredAndUsed) {
  const auto w = random_values(256 * 64, 5), x = random_values(256, 6);
  const fully_connected_layer_parameters layer{describe_vector(256),
                                               describe_matrix(64, 256, w.data(), VELTDataLayoutColumnMajorMatrix),
                                               describe_vector(64),
                                               {},
                                               {}};
  prealloc_arena arenas[2] = {};
  arenas[0].measure_only = arenas[1].measure_only = true;
  stored_filter_parameters parameters{};
  parameters.flags = VELTFlagsPreallocatedMemory;
  parameters.memory_count = 2;
  parameters.memory = arenas;
  // While measuring, creation returns null, which isn't an error here: the result is the number of
  // bytes in used.
  EXPECT_EQ(fully_connected_filter_create(layer, &parameters, 0), nullptr);
  // The count has to cover at least a copy of the weights, 256 * 64 * 4 = 65536 bytes.
  EXPECT_GE(arenas[0].used, 256 * 64 * sizeof(float));

  std::vector<std::byte> memory(arenas[0].used), scratch(1 << 20);
  arenas[0].base = memory.data();
  arenas[0].capacity = memory.size();
  // The measured count has to be reset, since the real creation counts in the same field and the
  // capacity is exactly that count.
  arenas[0].used = 0;
  arenas[0].measure_only = false;
  // The filter depends on memory and on the arenas, so all of them have to stay alive as long as
  // it is used. Changes made to arenas[1] after this call still take effect.
  fully_connected_filter* filter = fully_connected_filter_create(layer, &parameters, 0);
  ASSERT_TRUE(filter);
  std::vector<float> y(64, 7);
  // Measuring reports success although nothing is computed, so the return value alone doesn't tell
  // whether y was written. The 7s in y do.
  EXPECT_EQ(fully_connected_filter_apply_batch(*filter, 1, x.data(), 0, y.data(), 0), 0);
  EXPECT_EQ(y[0], 7);                                        // the second arena is still in measuring mode
  EXPECT_EQ(arenas[1].used, 256 * 64 * sizeof(float) + 4096);        // with a spare page
  arenas[1].base = scratch.data();
  arenas[1].capacity = scratch.size();
  arenas[1].measure_only = false;
  EXPECT_EQ(fully_connected_filter_apply_batch(*filter, 1, x.data(), 0, y.data(), 0), 0);
  EXPECT_NE(y[0], 7);
  // The arena is marked as busy during a call at most. If it stayed so, the next call couldn't
  // tell that the memory is free again.
  EXPECT_FALSE(arenas[1].busy);
}

// Compares the gradients of the loss sum(out_delta * y) with finite differences.
TEST(FullyConnectedFilter, GradientsEqualFiniteDifferences) {
  // With 10 elements from row to row, each row of 9 inputs has a gap of one element.
  const size_t inputs = 9, outputs = 5, rows = 4, x_stride = inputs + 1;
  for (const VELTActivationFunction function :
       {VELTActivationFunctionIdentity, VELTActivationFunctionTanh, VELTActivationFunctionSoftmax})
    for (const bool is_column_major : {false, true}) {
      auto x = random_values(x_stride * rows, 1), w = random_values(inputs * outputs, 2),
           bias = random_values(outputs, 3);
      const auto dy = random_values(outputs * rows, 4);
      std::vector<float> y(outputs * rows);
      // Builds the layer anew from the current vectors, so that the direct call sees each changed
      // element.
      const auto layer = [&] {
        fully_connected_layer_parameters l{
            describe_vector(inputs, x.data(), rows),
            is_column_major ? describe_matrix(outputs, inputs, w.data(), VELTDataLayoutColumnMajorMatrix)
                            : describe_matrix(inputs, outputs, w.data()),
            describe_vector(outputs, y.data(), rows),
            describe_vector(outputs, bias.data()),
            {function, 0, 0, {}}};
        l.i_desc.stride[1] = x_stride;
        return l;
      };
      const auto loss = [&] {
        // This lambda returns a value, so it can't use ASSERT_EQ, which returns without one.
        EXPECT_EQ(fully_connected_direct_apply(layer(), nullptr), 0);
        return std::inner_product(y.begin(), y.end(), dy.begin(), 0.0);
      };
      // The filter is created before any element is changed, and the finite differences don't use
      // it: they go through the direct call, which reads the current weights and bias.
      filter_owner owner{fully_connected_filter_create(layer(), nullptr, rows)};
      ASSERT_TRUE(owner);
      // Called to fill y. The copy is then handed to the backward call as the original outputs,
      // from which a derivative such as 1 - y * y for tanh can be computed.
      loss();
      const auto forward = y;
      // The gradients of the inputs and the bias start at 1 and 2 because they are added to, and
      // the weights gradient starts at 0 because it is overwritten. The gaps in dx must stay at 1,
      // as the loss doesn't depend on the gaps in x.
      std::vector<float> dx(x.size(), 1), dw(w.size()), db(bias.size(), 2);
      const size_t dy_stride = is_column_major ? 2 : 1;          // rows with gaps are copied before they are used
      std::vector<float> dy_with_gaps(dy.size() * dy_stride);
      for (size_t i = 0; i < dy.size(); ++i) dy_with_gaps[i * dy_stride] = dy[i];
      VELTNDArrayDescriptor out_delta = describe_vector(outputs, dy_with_gaps.data()),
                            in_delta = describe_vector(inputs, dx.data());
      out_delta.stride[0] = dy_stride;
      VELTNDArrayDescriptor weights_delta = layer().w_desc, bias_delta = describe_vector(outputs, db.data());
      weights_delta.data = dw.data();
      // Without this flag, a gradient replaces what was in its memory, and the initial values
      // subtracted below would be wrong.
      in_delta.flags = bias_delta.flags = VELTNDArrayFlagBackpropAccumulate;
      ASSERT_EQ(
          fully_connected_apply_backward(owner.filter, rows, x.data(), x_stride, forward.data(), outputs,
                                         {&out_delta, outputs * dy_stride},
                                         {{&in_delta, x_stride}, &weights_delta, &bias_delta}),
          0);
      // Moves one element up and down and compares the slope of the loss with the computed
      // gradient, less the value that the gradient started from.
      const auto expect_gradient = [&](std::vector<float>& values, const std::vector<float>& gradient,
                                       float initial_gradient) {
        for (size_t i = 0; i < values.size(); ++i) {
          // A power of two adds almost no rounding of its own. The error of a central difference
          // shrinks with the square of the step, here 1 / 4096, while a much smaller step would
          // leave too few correct digits in the difference of two fp32 losses.
          const float original = values[i], step = 1 / 64.f;
          values[i] = original + step;
          const double upper_loss = loss();
          values[i] = original - step;
          const double lower_loss = loss();
          // The element has to be restored, or the slopes of all later elements would be taken at
          // another point.
          values[i] = original;
          ASSERT_NEAR(gradient[i] - initial_gradient, (upper_loss - lower_loss) / (2 * step), 2e-3)
              << function << " " << i;
        }
      };
      expect_gradient(x, dx, 1);
      expect_gradient(w, dw, 0);
      expect_gradient(bias, db, 2);
    }
}

// An fp32 sum of so many equal elements would have an error of 1 %.
TEST(FullyConnectedFilter, GradientsOfManyRowsAreExact) {
  // For the bias, the sum reaches 100000, where neighbouring fp32 numbers are 1 / 128 apart.
  // Adding 0.1 there really adds 13 / 128 = 0.1016, and this error has the same sign in each step,
  // so it grows instead of cancelling.
  constexpr size_t rows = 1'000'000;
  const std::vector<float> x(rows, 0.1f), w(1, 1.0f), bias(1), dy(rows, 0.1f);
  const fully_connected_layer_parameters layer{describe_vector(1), describe_matrix(1, 1, w.data()), describe_vector(1),
                                               describe_vector(1, bias.data()), {}};
  filter_owner owner{fully_connected_filter_create(layer, nullptr, 0)};
  float dw = 0, db = 0;
  const VELTNDArrayDescriptor delta = describe_vector(1, dy.data()), weights_gradient = describe_matrix(1, 1, &dw),
                              bias_gradient = describe_vector(1, &db);
  // The original outputs may be null, as this layer sets no activation whose derivative would need
  // them. in_delta isn't set, so no input gradient is computed.
  ASSERT_EQ(fully_connected_apply_backward(owner.filter, rows, x.data(), 1, nullptr, 0, {&delta, 1},
                                           {.weights_delta = &weights_gradient, .bias_delta = &bias_gradient}),
            0);
  // The expected sums are 0.1 * 0.1 * 1000000 = 10000 for the weight and 100000 for the bias.
  // Comparing the ratio with 1 makes the tolerance relative.
  EXPECT_NEAR(dw / (0.01f * rows), 1, 1e-3f);
  EXPECT_NEAR(db / (0.1f * rows), 1, 1e-3f);
}

// Two kinds of failure are told apart: -1 for an output delta that is missing or has an
// unsupported type, and 1 when a requested gradient can't be computed.
TEST(FullyConnectedFilter, BackwardRefuses) {
  test::LogCapture log;
  const float w[6] = {}, data[6] = {};
  float out[6] = {5, 5, 5};
  fully_connected_layer_parameters layer{
      describe_vector(3), describe_matrix(3, 2, w), describe_vector(2), describe_vector(2), {}};
  filter_owner owner{fully_connected_filter_create(layer, nullptr, 0)};
  VELTNDArrayDescriptor delta = describe_vector(2, data), gradient = describe_vector(2, out), half_delta = delta,
                        dw = describe_matrix(3, 2, out);
  half_delta.data_type = VELTDataTypeFloat16;
  // Passes no original inputs or outputs. The input and bias gradients can do without the inputs,
  // but the weights gradient can't, so the later weight cases call the function themselves.
  const auto backward = [&](batched_descriptor out_delta, const fully_connected_gradients& gradients) {
    return fully_connected_apply_backward(owner.filter, 1, nullptr, 0, nullptr, 0, out_delta, gradients);
  };
  EXPECT_EQ(backward({}, {}), -1);
  EXPECT_EQ(log.take(), "VELT Fully Connected Backward: output delta is NULL");
  EXPECT_EQ(backward({&half_delta, 0}, {.bias_delta = &gradient}), -1);
  EXPECT_EQ(log.take(), "VELT Fully Connected Backward: only float32 or bfloat16 output delta are supported");
  EXPECT_EQ(backward({&delta, 0}, {.weights_delta = &dw}), 1);
  EXPECT_EQ(log.take(),
            "VELT Fully Connected Backward: user requested weights delta but didn't supply original inputs");
  EXPECT_EQ(backward({&delta, 0}, {.in_delta = {&gradient, 0}}), 1);    // 2 elements for 3 inputs
  EXPECT_EQ(log.take(), "VELT Fully Connected Backward: failed to compute input delta");
  VELTNDArrayDescriptor negative_stride = describe_matrix(2, 2, out);
  negative_stride.stride[1] = -size_t{4};
  EXPECT_EQ(backward({&delta, 0}, {.in_delta = {&negative_stride, 0}}), 1);
  EXPECT_EQ(log.take(), "VELT Fully Connected Backward: failed to compute input delta");
  dw.layout = VELTDataLayout2DLastMajor, dw.stride[1] = 3;              // three rows with this stride exceed the memory
  for (const size_t step : {1, 2}) {                                    // with 2, the rows also interleave
    dw.stride[0] = step;
    const fully_connected_gradients gradients{.weights_delta = &dw};
    EXPECT_EQ(fully_connected_apply_backward(owner.filter, 1, data, 0, nullptr, 0, {&delta, 0}, gradients), 1);
    EXPECT_EQ(log.take(), "VELT Fully Connected Backward: unsupported weights delta layout");
  }
  EXPECT_EQ(backward({&delta, 0}, {.bias_delta = &gradient}), 0);      // no bias: its gradient is cleared
  // Just the two elements of the gradient are cleared. The third one still has its 5, which also
  // shows that the refused calls before didn't write there.
  EXPECT_EQ((std::array{out[0], out[1], out[2]}), (std::array{0.f, 0.f, 5.f}));
  dw.stride[0] = 3, dw.stride[1] = 1;                                   // contiguous inputs, described in that layout
  EXPECT_EQ(fully_connected_apply_backward(owner.filter, 1, data, 0, nullptr, 0, {&delta, 0}, {.weights_delta = &dw}),
            0);
  // In this layout, the strides make two elements overlap.
  dw.layout = VELTDataLayout2DFirstMajor, dw.stride[0] = 1, dw.stride[1] = 2;
  EXPECT_EQ(fully_connected_apply_backward(owner.filter, 1, data, 0, nullptr, 0, {&delta, 0}, {.weights_delta = &dw}),
            1);
}

// A size of 0, in the layer's bias or in its gradient, is accepted and stands for the number of
// outputs. All four combinations have to give the same results.
TEST(FullyConnectedFilter, ABiasGradientNeedsNoSize) {
  const float w[6] = {}, b[2] = {}, dy[4] = {1, 2, 3, 4};
  for (const size_t bias_size : {0, 2})
    for (const size_t delta_size : {0, 2}) {
      fully_connected_layer_parameters layer{
          describe_vector(3), describe_matrix(3, 2, w), describe_vector(2), describe_vector(bias_size, b), {}};
      filter_owner owner{fully_connected_filter_create(layer, nullptr, 0)};
      float out[3] = {5, 5, 5};
      const VELTNDArrayDescriptor out_delta = describe_vector(2, dy), bias_delta = describe_vector(delta_size, out);
      EXPECT_EQ(fully_connected_apply_backward(owner.filter, 2, nullptr, 0, nullptr, 0, {&out_delta, 2},
                                               {.bias_delta = &bias_delta}),
                0);
      // The gradient of a bias is the sum of the output deltas over the rows: 1 + 3 = 4 and 2 + 4
      // = 6. A layer treated as having no bias would give zeros instead.
      EXPECT_EQ((std::array{out[0], out[1], out[2]}), (std::array{4.f, 6.f, 5.f})) << bias_size << delta_size;
      // With 0 rows, no output delta is needed. The sum over no rows is 0, and it has to replace
      // the 4 and 6 of the call before instead of leaving them.
      EXPECT_EQ(VELTFilterApplyBackwardBatch(owner.filter, 0, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0, nullptr,
                                             &bias_delta),
                0);
      EXPECT_EQ((std::array{out[0], out[1], out[2]}), (std::array{0.f, 0.f, 5.f})) << bias_size << delta_size;
    }
}

TEST(FullyConnectedFilter, ABiasMayBeAMatrix) {
  // The weights are zero, so the outputs are the bias itself. The 9 lies in the gap between its
  // two elements and must not appear.
  const float w[6] = {}, x[3] = {}, b[] = {1, 9, 2}, dy[] = {3, 4};
  float y[2], db[3] = {5, 5, 5};
  VELTNDArrayDescriptor bias = describe_matrix(1, 2, b, VELTDataLayout2DLastMajor);
  bias.stride[1] = 2;
  fully_connected_layer_parameters layer{describe_vector(3), describe_matrix(3, 2, w), describe_vector(2), bias, {}};
  filter_owner owner{fully_connected_filter_create(layer, nullptr, 0)};
  ASSERT_TRUE(owner);
  ASSERT_EQ(fully_connected_filter_apply_batch(*owner.filter, 1, x, 0, y, 0), 0);
  EXPECT_EQ((std::array{y[0], y[1]}), (std::array{1.f, 2.f}));
  const VELTNDArrayDescriptor delta = describe_vector(2, dy);
  bias.data = db;
  ASSERT_EQ(fully_connected_apply_backward(owner.filter, 1, x, 0, y, 0, {&delta, 0}, {.bias_delta = &bias}), 0);
  // The gradient is written with the strides of its own descriptor: 3 and 4 go to the places 0 and
  // 2, and the 5 in the gap stays.
  EXPECT_EQ((std::array{db[0], db[1], db[2]}), (std::array{3.f, 5.f, 4.f}));
  // A size of 1 doesn't match 2 outputs and is refused, unlike a size of 0.
  const VELTNDArrayDescriptor one_element = describe_vector(1, db);
  EXPECT_EQ(fully_connected_apply_backward(owner.filter, 1, x, 0, y, 0, {&delta, 0}, {.bias_delta = &one_element}), 1);
  // Clearing the gradient of a layer without bias has to respect the strides too, so the gap keeps
  // its 5 here as well.
  layer.bias.data = nullptr;
  filter_owner owner_without_bias{fully_connected_filter_create(layer, nullptr, 0)};
  ASSERT_EQ(
      fully_connected_apply_backward(owner_without_bias.filter, 1, x, 0, y, 0, {&delta, 0}, {.bias_delta = &bias}), 0);
  EXPECT_EQ((std::array{db[0], db[1], db[2]}), (std::array{0.f, 5.f, 0.f}));
}

TEST(FullyConnectedFilter, FirstGeneration) {
  const float w[] = {1, 2, 3, 4}, bias[] = {10, 20}, x[] = {1, 1};
  const vector_descriptor two{2, VELTDataTypeFloat32, 1, 0};
  const fully_connected_legacy_parameters layer{
      2, 2, {w, VELTDataTypeFloat32, 1, 0, nullptr}, {bias, VELTDataTypeFloat32, 1, 0, nullptr}, {}};
  filter_owner owner{
      static_cast<fully_connected_filter*>(VELTFilterCreateFullyConnectedLayer(&two, &two, &layer, nullptr))};
  ASSERT_TRUE(owner);
  float y[2];
  ASSERT_EQ(fully_connected_filter_apply_batch(*owner.filter, 1, x, 2, y, 2), 0);
  // Each output takes two neighbouring weights: 1 + 2 + 10 = 13 and 3 + 4 + 20 = 27.
  EXPECT_EQ((std::array{y[0], y[1]}), (std::array{13.f, 27.f}));
}

// --- Sparse weights ---------------------------------------------------------------------------------

struct sparse_layer {
  std::vector<float> w = std::vector<float>(64 * 40), x = random_values(64 * 3, 1), bias = random_values(40, 2);
  VELTNDArrayDescriptor block{};

  sparse_layer() {
    // Every 11th weight is set, 233 of 2560. The values run from -1.5 to 2.5 in steps of 1, so
    // none of them is zero and each one has to be in the block.
    for (size_t i = 0; i < w.size(); i += 11) w[i] = static_cast<float>(i % 5) - 1.5f;
    const VELTNDArrayDescriptor dense = describe_matrix(64, 40, w.data());
    // The output descriptor comes in without data, and the call allocates the block. On success,
    // stride[0] holds its size in bytes, which the tests use for comparing blocks.
    EXPECT_EQ(VELTNDArrayFullyConnectedSparsify(&dense, &block, nullptr, 1, nullptr, 0, nullptr), 0);
  }
  // The block was allocated for the caller, who releases it with std::free.
  ~sparse_layer() { std::free(block.data); }

  // The number of inputs can differ from the 64 of the block, which is how the test of a wrong
  // size gets its layer.
  fully_connected_layer_parameters describe(const VELTNDArrayDescriptor& weights, size_t inputs = 64) {
    return {describe_vector(inputs), weights, describe_vector(40), describe_vector(40, bias.data()), {}};
  }
  std::vector<float> run(const VELTNDArrayDescriptor& weights, const filter_parameters* parameters = nullptr) {
    filter_owner owner{fully_connected_filter_create(describe(weights), parameters, 0)};
    std::vector<float> y(3 * 40);
    // The check for a filter comes first, so a failed creation isn't dereferenced. The result is
    // then all zeros, and the failure is recorded.
    EXPECT_TRUE(owner && fully_connected_filter_apply_batch(*owner.filter, 3, x.data(), 64, y.data(), 40) == 0);
    return y;
  }
};

TEST(FullyConnectedFilter, TakesSparseWeights) {
  sparse_layer layer;
  const std::vector<float> expected = layer.run(describe_matrix(64, 40, layer.w.data()));
  filter_parameters in_place{};
  // With this flag the filter works on the caller's block instead of a copy, so the block has to
  // outlive the filter.
  in_place.flags = VELTFlagsUseClientPtr;
  // The cast gives both list elements the same type; a plain nullptr would stop the deduction of
  // the list.
  for (const filter_parameters* parameters : {static_cast<filter_parameters*>(nullptr), &in_place}) {
    const std::vector<float> y = layer.run(layer.block, parameters);
    for (size_t i = 0; i < y.size(); ++i) EXPECT_NEAR(y[i], expected[i], 1e-5) << i;
  }

  test::LogCapture log;
  filter_owner owner{fully_connected_filter_create(layer.describe(layer.block), nullptr, 0)};
  std::vector<float> dx(64);
  const VELTNDArrayDescriptor delta = describe_vector(40, layer.bias.data()), gradient = describe_vector(64, dx.data());
  EXPECT_EQ(fully_connected_apply_backward(owner.filter, 1, nullptr, 0, nullptr, 0, {&delta, 0},
                                           {.in_delta = {&gradient, 0}}), -1);
  EXPECT_EQ(log.take(), "VELT Fully Connected Backward: operation is currently unsupported.  We only support sparse "
                        "weights for inference.");
  EXPECT_FALSE(fully_connected_filter_create(layer.describe(layer.block, 48), nullptr, 0)) << "a layer of another size";
  fully_connected_layer_parameters biased = layer.describe(layer.block);
  biased.bias.data_type = 0x12345;
  EXPECT_FALSE(fully_connected_filter_create(biased, nullptr, 0)) << "a bias of no type";
  VELTNDArrayDescriptor wrong = layer.block;
  // stride[0] is the size of the block in bytes, and a creation that copies the block needs it to
  // match. In place, the same descriptor is accepted and gives the same results.
  wrong.stride[0] = 1;
  EXPECT_FALSE(fully_connected_filter_create(layer.describe(wrong), nullptr, 0)) << "a descriptor of another size";
  EXPECT_EQ(layer.run(wrong, &in_place), layer.run(layer.block));

  // Without a number of rows in the descriptors, one row is computed.
  std::vector<float> y(80, 9);
  fully_connected_layer_parameters direct = layer.describe(layer.block);
  direct.i_desc.data = layer.x.data();
  direct.o_desc.data = y.data();
  EXPECT_EQ(fully_connected_direct_apply(direct, nullptr), 0);
  const std::vector<float> rows = layer.run(layer.block);
  EXPECT_TRUE(std::equal(y.begin(), y.begin() + 40, rows.begin()));
  EXPECT_EQ(y[40], 9);
}

TEST(FullyConnectedFilter, SparseWeightsWithGaps) {
  sparse_layer layer;
  // The 9s fill the gaps. One that was taken for a weight would change the results, or the number
  // of packed values.
  std::vector<float> spaced_weights(2 * layer.w.size(), 9);
  for (size_t i = 0; i < layer.w.size(); ++i) spaced_weights[2 * i] = layer.w[i];
  VELTNDArrayDescriptor weights = describe_matrix(64, 40, spaced_weights.data()), block{};
  weights.stride[0] = 2;
  ASSERT_EQ(VELTNDArrayFullyConnectedSparsify(&weights, &block, nullptr, 1, nullptr, 0, nullptr), 0);
  EXPECT_EQ(layer.run(block), layer.run(layer.block));
  std::free(block.data);

  // Strides that transpose the matrix are rejected: otherwise, wrong elements would be read, also past its end.
  test::LogCapture log;
  weights.stride[0] = 40, weights.stride[1] = 1;
  EXPECT_EQ(VELTNDArrayFullyConnectedSparsify(&weights, &block, nullptr, 1, nullptr, 0, nullptr), -1);
  EXPECT_EQ(log.take(), "VELT Fully Connected Sparsify: stride[1] is too small");
}

TEST(FullyConnectedFilter, SparseWeightsFromPlaces) {
  sparse_layer layer;
  std::vector<int32_t> pairs, columns, row_ends = {0};
  std::vector<float> values;
  // The step of this loop runs after the inner one, so it adds the end of the row just finished.
  // With the 0 at the front there are 41 entries, and the values of output o lie from row_ends[o]
  // up to row_ends[o + 1]. They are ordered by output and then by input.
  for (int32_t output = 0; output < 40; ++output, row_ends.push_back(static_cast<int32_t>(values.size())))
    for (int32_t input = 0; input < 64; ++input)
      if (const float weight = layer.w[static_cast<size_t>(output * 64 + input)]; weight != 0) {
        // A pair is the input first and the output second, which makes the last element of pairs
        // an output index.
        pairs.insert(pairs.end(), {input, output});
        columns.push_back(input);
        values.push_back(weight);
      }
  // The descriptor points into the vector and doesn't own it, so it is made again for each call,
  // after any change to the indices.
  const auto describe_integers = [](std::vector<int32_t>& data) {
    VELTNDArrayDescriptor d = describe_vector(data.size(), data.data());
    d.data_type = VELTDataTypeInt32;
    d.stride[0] = 1;
    return d;
  };
  const VELTNDArrayDescriptor shape = describe_matrix(64, 40, nullptr);
  VELTNDArrayDescriptor value_descriptor = describe_vector(values.size(), values.data());
  const auto sparsify_coo = [&](VELTNDArrayDescriptor& out) {
    const VELTNDArrayDescriptor indices = describe_integers(pairs);
    return VELTNDArrayFullyConnectedSparsifySparseCOO(&shape, &indices, &value_descriptor, &out, nullptr, 1, nullptr, 0,
                                                      nullptr);
  };
  const auto sparsify_csr = [&](VELTNDArrayDescriptor& out) {
    const VELTNDArrayDescriptor indices = describe_integers(columns), starts = describe_integers(row_ends);
    return VELTNDArrayFullyConnectedSparsifySparseCSR(&shape, &indices, &starts, &value_descriptor, &out, nullptr, 1,
                                                      nullptr, 0, nullptr);
  };
  // The two lambdas have different types, and wrapping them in std::function lets one list hold
  // both.
  for (const std::function<int(VELTNDArrayDescriptor&)>& sparsify :
       {std::function(sparsify_coo), std::function(sparsify_csr)}) {
    VELTNDArrayDescriptor out{};
    ASSERT_EQ(sparsify(out), 0);
    EXPECT_EQ(out.stride[0], layer.block.stride[0]);
    // The blocks have to be equal byte for byte, so the way in which the weights were given leaves
    // no trace in the result.
    EXPECT_EQ(std::memcmp(out.data, layer.block.data, out.stride[0]), 0);
    std::free(out.data);
  }

  // Integers are converted with their scale and bias.
  std::vector<int8_t> codes(values.size(), 3);
  std::ranges::fill(values, 1.1875f);
  VELTNDArrayDescriptor expected{}, from_codes{};
  ASSERT_EQ(sparsify_coo(expected), 0);
  value_descriptor.data = codes.data(), value_descriptor.data_type = VELTDataTypeInt8;
  value_descriptor.data_scale = 0.0625f, value_descriptor.data_bias = 1;
  ASSERT_EQ(sparsify_coo(from_codes), 0);
  ASSERT_EQ(from_codes.stride[0], expected.stride[0]);
  EXPECT_EQ(std::memcmp(from_codes.data, expected.data, expected.stride[0]), 0);
  for (void* const data : {expected.data, from_codes.data}) std::free(data);

  // Integers without scale and bias keep their type. The caller's workspace holds one byte for each element of the
  // matrix, and would be too small for fp32.
  std::vector<std::byte> workspace(64 * 40 * 4);
  const VELTNDArrayDescriptor indices = describe_integers(pairs);
  VELTNDArrayDescriptor result{};
  value_descriptor.data_scale = value_descriptor.data_bias = 0;
  EXPECT_EQ(VELTNDArrayFullyConnectedSparsifySparseCOO(&shape, &indices, &value_descriptor, &result, nullptr, 1,
                                                       workspace.data(), workspace.size(), nullptr),
            0);
  std::free(result.data);

  // Invalid: indices outside of the matrix or without a type, and row ends that don't match the number of values.
  VELTNDArrayDescriptor out{}, untyped = describe_integers(pairs);
  untyped.data_type = 0;
  EXPECT_EQ(VELTNDArrayFullyConnectedSparsifySparseCOO(&shape, &untyped, &value_descriptor, &out, nullptr, 1, nullptr,
                                                       0, nullptr),
            -1);
  // This is the output index of the last pair. Valid ones are 0 to 39, so 40 is the first one past
  // the end, and -1 below is the last one before the start.
  pairs.back() = 40;
  EXPECT_EQ(sparsify_coo(out), -1);
  pairs.back() = -1;
  EXPECT_EQ(sparsify_coo(out), -1);
  // The first two outputs have 6 weights each, so the ends 0, 6, 12 become 0, 12, 6, and the
  // second row would end before it starts.
  std::swap(row_ends[1], row_ends[2]);
  EXPECT_EQ(sparsify_csr(out), -1);
  std::swap(row_ends[1], row_ends[2]);
  // The ends now stop at 232 while there are 233 values, so the last value would belong to no row.
  --row_ends.back();
  EXPECT_EQ(sparsify_csr(out), -1);
  VELTNDArrayDescriptor unreadable = describe_matrix(64, 40, layer.w.data());
  unreadable.data_type = VELTDataTypeUInt3;
  EXPECT_EQ(VELTNDArrayFullyConnectedSparsify(&unreadable, &out, nullptr, 1, nullptr, 0, nullptr), -1);
  // No refused call may leave a block in the descriptor, because nobody would release it.
  EXPECT_FALSE(out.data);
}

}  // namespace
}  // namespace velt
