/*
 * Tests how velt's filter functions refuse bad calls, and how composed filters pass work to the
 * filters inside them. Helpers build small fully connected and contraction filters whose results
 * can be computed by hand. Hand-written records on the stack stand in where only the filter type
 * matters. Refused calls must return -1 and log a known message, which a log capture collects,
 * while accepted calls are compared with exact outputs or gradients. The last test covers the
 * ranks of data layouts.
 */
#include "filters/composed_filters.h"
#include "filters/families.h"
#include "foundation/memory.h"
#include "ops/data_movement/classic/copy_filter.h"
#include "tests/support/descriptors.h"
#include "tests/support/messages.h"

#include <velt/velt.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <new>
#include <vector>

namespace velt {
namespace {

using values = std::vector<float>;

// The number of sizes selects the layout, so a list may have at most three. Without `data`, the
// descriptor has a null pointer, which the tests of missing gradients rely on.
VELTNDArrayDescriptor make_descriptor(std::initializer_list<size_t> sizes, const float* data = nullptr) {
  VELTNDArrayDescriptor d = test::describe(VELTDataTypeFloat32, data);
  constexpr VELTDataLayout layouts[] = {0, VELTDataLayoutVector, VELTDataLayout2DLastMajor, VELTDataLayoutImageCHW};
  d.layout = layouts[sizes.size()];
  std::copy(sizes.begin(), sizes.end(), d.size);
  return d;
}

// Destroys its filter at the end of the test, so it must only hold filters from the heap. If
// creation failed, the test reports this and continues with null, which VELTFilterDestroy accepts.
// Copying is deleted because two owners would destroy the same filter.
struct filter_owner {
  VELTFilter filter;
  filter_owner(VELTFilter f) : filter(f) { EXPECT_TRUE(filter); }
  ~filter_owner() { VELTFilterDestroy(filter); }
  filter_owner(const filter_owner&) = delete;
  operator VELTFilter() const { return filter; }
};

// y = W x with W = (1 2 3; 4 5 6)
VELTFilter create_fully_connected(size_t inputs, const float* weights) {
  fully_connected_layer_parameters layer{
      make_descriptor({inputs}), make_descriptor({inputs, 2}, weights), make_descriptor({2}), {}, {}};
  // For two sizes, make_descriptor selects a layout of general arrays, so the matrix layout is set
  // here. Sizes of (3, 2) then mean two rows of three weights.
  layer.w_desc.layout = VELTDataLayoutRowMajorMatrix;
  return VELTFilterCreateLayerFullyConnected(&layer, nullptr);
}
constexpr float weights[] = {1, 2, 3, 4, 5, 6};

VELTFilter create_contraction(const char* operation = "a_i, b_i -> c_i") {
  const tensor_contraction_layer_parameters layer{operation, 1, 0, make_descriptor({2}), make_descriptor({2}),
                                                  make_descriptor({2})};
  return VELTFilterCreateLayerTensorContraction(&layer, nullptr);
}

TEST(FilterCalls, RefuseWithOneMessageAndTouchNothing) {
  // `square` names the same operand twice, so it accepts a single input. It therefore gets past
  // the check that stops `product` and reaches the one for the gradient's data.
  const filter_owner layer = create_fully_connected(3, weights), product = create_contraction(),
                     square = create_contraction("a_i, a_i -> c_i");
  // These records contain little more than a type and live on the stack. The functions must refuse
  // them by type, before they read fields of a full filter or free anything.
  filter_record loss{filter_type::loss}, group{filter_type::group_normalization}, lstm{filter_type::lstm},
      unknown{filter_type{77}};
  float x[3] = {1, 2, 3}, y[2] = {-1, -1};
  const VELTNDArrayDescriptor delta = make_descriptor({2}, y), no_data = make_descriptor({2});
  const auto forward = [&](VELTFilter f, size_t n = 1, size_t stride = 0) {
    // x and y are captured by reference, because [=] would copy the arrays, and the check of y
    // after the loop would then miss a write.
    return [=, &x, &y] { return VELTFilterApplyBatch(f, n, x, stride, y, 2); };
  };
  const auto backward = [&](VELTFilter f, const VELTNDArrayDescriptor* out_delta,
                            const VELTNDArrayDescriptor* in_delta = nullptr) {
    return [=, &x] {
      return VELTFilterApplyBackwardBatch(f, 1, x, 0, in_delta, 0, nullptr, 0, out_delta, 0, nullptr, nullptr);
    };
  };
  // Calls that return a pointer are mapped to 0 or -1, so that one loop can check all cases. The
  // two invalid batch sizes have products that overflow: with a 64-bit size_t, 3 items at a stride
  // of 2^63 wrap around to 2^63.
  const struct {
    std::function<int()> call;
    const char* message;
  } cases[] = {
      {forward(nullptr), "VELT Apply: filter or output can't be null"},
      {[&] { return VELTFilterApplyBatch(layer, 0, x, 0, nullptr, 0); }, "VELT Apply: filter or output can't be null"},
      {forward(&loss), "VELT Apply: Loss filter apply must be called with VELTLossFilterApplyBatch"},
      {forward(&group), "VELT Apply: Group Norm filter apply must be called with VELTNormalizationFilterApplyBatch"},
      {forward(&lstm), "VELT Apply: invalid filter"},
      {forward(&unknown), "VELT Apply: invalid filter"},
      {forward(product), "VELT Apply: Tensor Contraction filter expects more than one input"},
      {forward(layer, ~size_t{0}, 3), "VELT Apply: invalid batch size"},
      {forward(layer, 3, ~size_t{0} / 2 + 1), "VELT Apply: invalid batch size"},
      {[&] { return VELTFilterApply(layer, nullptr, y); }, "VELT Fully Connected: input pointer is NULL"},
      {backward(nullptr, &delta), "filter is NULL"},
      {backward(layer, nullptr), "out_delta is NULL"},
      {backward(layer, &no_data), "out_delta->data is NULL"},
      {backward(layer, &delta, &no_data), "data of a gradient is NULL"},
      {backward(square, &delta, &no_data), "inA_delta->data is NULL"},
      {backward(&loss, &delta), "Invalid filter"},
      {backward(product, &delta), "Tensor Contraction filter expects more than one input"},
      {[&] { return VELTFilterApplyTwoInput(nullptr, x, x, y); }, "VELTFilterApplyTwoInputBatch: invalid argument"},
      {[&] { return VELTFilterApplyTwoInput(layer, x, x, y); }, "invalid filter or incorrect number of inputs"},
      {[&] { return VELTPoolingFilterApplyBatch(nullptr, 1, x, 0, y, 0, nullptr, 0); }, "filter is NULL"},
      {[&] {
         return VELTPoolingFilterApplyBackwardBatch(layer, 1, x, 0, nullptr, 0, y, 0, &delta, 0, nullptr, nullptr, 0);
       },
       "VELT Pooling: Error wrong filter type, filter is not pooling"},
      {[&] { return VELTFilterSetState(layer, x); },
       "VELT SetState: Target filter is NOT Dropout/Normalization filter"},
      {[&] { return VELTFilterGetState(nullptr, nullptr); }, "VELT GetState: Error filter is NULL"},
      {[&] { return VELTGetPointer(layer, 0).data ? 0 : -1; }, "Unsupported filter"},
      {[&] { return VELTFilterCreateLayerGram(nullptr, nullptr) ? 0 : -1; }, "Layer parameters must not be NULL"},
  };
  test::LogCapture log;
  for (const auto& [call, message] : cases) {
    EXPECT_EQ(call(), -1) << message;
    EXPECT_THAT(log.take(), ::testing::EndsWith(message));
  }
  // A filter that ran would have replaced the -1, as W x is (14, 32) for x = (1, 2, 3).
  EXPECT_EQ(y[0], -1);
  VELTFilterDestroy(&lstm);
  EXPECT_EQ(log.take(), "VELT DESTROY: invalid filter");
}

TEST(FilterCalls, EmptyBatchesAndNullFiltersWithoutWorkSucceed) {
  const filter_owner layer = create_fully_connected(3, weights);
  float y[2] = {-1, -1};
  test::LogCapture log;
  // With no items, the input may be null, but the output may not: the previous test expects a
  // failure for a null output even if the batch is empty.
  EXPECT_EQ(VELTFilterApplyBatch(layer, 0, nullptr, 0, y, 0), 0);
  EXPECT_EQ(VELTFilterApplyBackwardBatch(nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, 0, nullptr, nullptr),
            0);
  EXPECT_EQ(VELTFilterGetStateSize(layer), 0u);
  VELTFilterDestroy(nullptr);
  EXPECT_EQ(log.take(), "");
  EXPECT_EQ(y[0], -1);
}

// Moves a filter that was filled in by hand to memory from filter_alloc, since its filter_owner
// will release it with VELTFilterDestroy.
template <class Filter>
Filter* allocate_filter(Filter filter) {
  return new (filter_alloc(nullptr, sizeof(Filter))) Filter(filter);
}

TEST(FilterCalls, WrappersRunTheFilterInside) {
  // The inner layer gets no filter_owner of its own, so it is left to the destruction of the
  // wrapper.
  const filter_owner wrapper = allocate_filter(
      wrapper_filter{{filter_type::wrapper}, static_cast<filter_record*>(create_fully_connected(3, weights))});
  float x[3] = {1, 0, 2}, y[2] = {};
  EXPECT_EQ(VELTFilterApply(wrapper, x, y), 0);
  // 1*1 + 3*2 = 7 and 4*1 + 6*2 = 16.
  EXPECT_EQ(values(y, y + 2), values({7, 16}));
  EXPECT_STREQ(filter_type_name(as_filter_base(wrapper)), "FullyConnected");
  // Only one level is unwrapped, so a wrapper inside a wrapper is refused. `outer` stays on the
  // stack without an owner, because `wrapper` already owns the filter that it points to.
  wrapper_filter outer{{filter_type::wrapper}, static_cast<filter_record*>(wrapper.filter)};
  test::LogCapture log;
  EXPECT_EQ(VELTFilterApply(&outer, x, y), -1);
  EXPECT_EQ(log.take(), "VELT Apply: invalid filter");
}

// The padding is replaced by a filter that repeats one element, and the convolution by a fully connected layer.
TEST(FilterCalls, PaddedConvolutionsRunBothFiltersInBothDirections) {
  const VELTNDArrayDescriptor one = make_descriptor({1}), three = make_descriptor({3});
  padded_convolution_filter filter{{filter_type::padded_convolution}};
  // x has one element and y has three under the same index, so the element is repeated. Backward,
  // the three gradients are summed.
  filter.padding = create_copysum_filter("repeat", {.name = "x", .indices = "i", .descriptor = &one},
                                         {.name = "y", .indices = "i", .descriptor = &three});
  filter.convolution = static_cast<filter_record*>(create_fully_connected(3, weights));
  filter.padded_item = three;
  // The padded items have three elements each and follow one another without gaps.
  filter.padded_stride = 3;
  const filter_owner padded_convolution = allocate_filter(filter);
  float x[2] = {1, 10}, y[4] = {}, x_delta[2] = {}, y_delta[4] = {1, 0, 1, 1};
  ASSERT_EQ(VELTFilterApplyBatch(padded_convolution, 2, x, 1, y, 2), 0);
  // The items 1 and 10 become (1, 1, 1) and (10, 10, 10), so the outputs are the row sums of W, 6
  // and 15, and ten times these.
  EXPECT_EQ(values(y, y + 4), values({6, 15, 60, 150}));
  const VELTNDArrayDescriptor in_delta = make_descriptor({1}, x_delta), out_delta = make_descriptor({2}, y_delta);
  ASSERT_EQ(
      VELTFilterApplyBackwardBatch(padded_convolution, 2, x, 1, &in_delta, 1, y, 2, &out_delta, 2, nullptr, nullptr),
      0);
  // The first output gradient (1, 0) selects the row (1, 2, 3), which sums to 6. The second one,
  // (1, 1), adds both rows to (5, 7, 9), which sums to 21.
  EXPECT_EQ(values(x_delta, x_delta + 2), values({6, 21}));
}

TEST(DataLayout, RanksOfKnownLayoutsOnly) {
  // A value that is no known layout gives the largest size_t. 0x30003 has rank 3 but 0x30004 has
  // none, so a plausible value alone isn't enough.
  const struct {
    VELTDataLayout layout;
    size_t rank;
  } cases[] = {{0x10000, 1}, {0x30003, 3}, {0x88001, 8}, {0x30004, ~size_t{0}}, {0x21000, ~size_t{0}}, {0, ~size_t{0}}};
  for (const auto& [layout, rank] : cases) EXPECT_EQ(VELTDataLayoutGetRank(layout), rank) << std::hex << layout;
}

}  // namespace
}  // namespace velt
