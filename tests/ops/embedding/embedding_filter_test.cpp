/*
 * Checks dense embedding layers through the C interface: lookups, gradients of the table, and the
 * parameters and inputs that must be refused. A fixture owns a small table and the filter that is
 * created from it, and each test changes the parameters just before the filter is created. Forward
 * passes read items from the table and may scale them down there, while backward passes add up
 * output deltas per item in a separate gradient array. Large and low-precision cases check that
 * sums stay accurate and that scratch memory stays small.
 */
#include "tests/support/descriptors.h"
#include "tests/support/messages.h"

#include <velt/embedding.h>
#include <velt/filter.h>
#include <velt/training.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <utility>
#include <vector>

namespace velt::test {
namespace {

using values = std::vector<float>;

// Looks up 3 indices at a time in a table of 6 items with 2 elements each.
struct Embedding {
  values table = {3, 4, 1, 2, 5, 12, 0, 1, 8, 6, 7, 24};
  embedding_layer_parameters p{};
  VELTFilter filter = nullptr;

  // The change must come before the filter is created, and p is kept because the tests describe
  // deltas and gradients with it. The default padding index of 100 is outside the table, so none
  // of the items is treated as padding. If creation fails, the filter stays null and the
  // destructor still passes it on.
  explicit Embedding(auto change) {
    p.i_desc = shaped(VELTDataLayoutVector, {3}, VELTDataTypeInt32);
    p.o_desc = shaped(VELTDataLayout2DLastMajor, {2, 3}, VELTDataTypeFloat32);
    p.dictionary = shaped(VELTDataLayout2DLastMajor, {2, 6}, VELTDataTypeFloat32, table.data());
    p.padding_index = 100;
    change(p);
    filter = VELTFilterCreateLayerEmbedding(&p, nullptr);
  }
  // The dictionary points into the table of this object, and the filter has one owner that
  // destroys it.
  Embedding(const Embedding&) = delete;
  ~Embedding() { VELTFilterDestroy(filter); }

  // Each batch item has 3 indices and 6 delta values without gaps, so the batch size follows from
  // the number of indices. The flags belong to the table gradient and decide whether it is
  // overwritten or added to.
  int backward(const std::vector<int32_t>& in, values& delta, values& gradient, uint32_t flags = 0) {
    VELTNDArrayDescriptor out_delta = p.o_desc, table_gradient = p.dictionary;
    out_delta.data = delta.data(), table_gradient.data = gradient.data(), table_gradient.flags = flags;
    return VELTFilterApplyBackwardBatch(filter, in.size() / 3, in.data(), 3, nullptr, 0, nullptr, 0, &out_delta, 6,
                                        &table_gradient, nullptr);
  }
};
constexpr auto no_changes = [](embedding_layer_parameters&) {};

TEST(Embedding, LooksUpItems) {
  // Negative indices count from the end: -1 is item 5 and -2 is item 4. Item 5 is {7, 24} with
  // norm 25, so it is multiplied by 5 / 25 to give {1.4, 4.8}. Item 0 has a norm of exactly 5 and
  // stays as it is. The padding item yields zeros.
  Embedding e([](embedding_layer_parameters& p) { p.padding_index = 2, p.max_item_norm = 5; });
  const int32_t in[] = {0, -1, 2, -2, 1, 3};
  values out(12, -1);
  ASSERT_EQ(VELTFilterApplyBatch(e.filter, 2, in, 3, out.data(), 6), 0);
  const values expected = {3, 4, 1.4f, 4.8f, 0, 0, 4, 3, 1, 2, 0, 1};
  for (size_t i = 0; i < out.size(); ++i) EXPECT_FLOAT_EQ(out[i], expected[i]) << i;
  // Item 2 has norm 13, but isn't scaled since it is the padding item.
  EXPECT_EQ(values(e.table.begin(), e.table.begin() + 8), values({3, 4, 1, 2, 5, 12, 0, 1}));
  // Items that were scaled down are also changed in the table itself.
  EXPECT_EQ(values(e.table.begin() + 8, e.table.end()), values({out[6], out[7], out[2], out[3]}));

  // In a first-major table, the elements of an item are strided.
  Embedding first_major([](embedding_layer_parameters& p) { p.dictionary.layout = VELTDataLayout2DFirstMajor; });
  const int32_t indices[] = {0, 5, 2};
  ASSERT_EQ(VELTFilterApplyBatch(first_major.filter, 1, indices, 3, out.data(), 6), 0);
  // Element k of item i is at 6 * k + i, so item 5 consists of table[5] = 12 and table[11] = 24.
  EXPECT_EQ(values(out.begin(), out.begin() + 6), values({3, 0, 12, 24, 1, 8}));

  // Batch items with one index, and gaps between them.
  Embedding single([](embedding_layer_parameters& p) { p.i_desc.size[0] = p.o_desc.size[1] = 1; });
  // With a stride of 2, the indices are 3, 0 and -1. Each 9 is in a gap and would be out of range
  // if it were read.
  const int32_t with_gaps[] = {3, 9, 0, 9, -1};
  values rows_with_gaps(9, -1), gradient(12);
  ASSERT_EQ(VELTFilterApplyBatch(single.filter, 3, with_gaps, 2, rows_with_gaps.data(), 3), 0);
  // The output stride is 3 for two elements, so every third value must keep its -1.
  EXPECT_EQ(rows_with_gaps, values({0, 1, -1, 3, 4, -1, 7, 24, -1}));
  // The looked-up items serve as deltas. As each index occurs once, the gradient has the same
  // values at items 3, 0 and 5, and zeros elsewhere.
  VELTNDArrayDescriptor out_delta = single.p.o_desc, table_gradient = single.p.dictionary;
  out_delta.data = rows_with_gaps.data(), table_gradient.data = gradient.data();
  ASSERT_EQ(VELTFilterApplyBackwardBatch(single.filter, 3, with_gaps, 2, nullptr, 0, nullptr, 0, &out_delta, 3,
                                         &table_gradient, nullptr),
            0);
  EXPECT_EQ(gradient, values({3, 4, 0, 0, 0, 0, 0, 1, 0, 0, 7, 24}));

  const int32_t out_of_range[] = {1, 6, 0};
  EXPECT_EQ(VELTFilterApplyBatch(e.filter, 1, out_of_range, 3, out.data(), 6), -1005);
  Embedding unsigned_indices([](embedding_layer_parameters& p) { p.i_desc.data_type = VELTDataTypeUInt64; });
  // The maximum of an unsigned type isn't taken for -1, which would mean the last item.
  const uint64_t with_max_index[] = {1, UINT64_MAX, 0};
  EXPECT_EQ(VELTFilterApplyBatch(unsigned_indices.filter, 1, with_max_index, 3, out.data(), 6), -1005);
  // A sparse embedding accepts an index beyond the table if it is the padding index.
  unsigned_indices.p.padding_index = static_cast<int64_t>(UINT64_MAX);
  const optimizer_sgd_fields fields{};
  VELTFilter sparse_filter = VELTFilterCreateLayerSparseEmbedding(&unsigned_indices.p, 1, &fields, nullptr);
  ASSERT_EQ(VELTFilterApplyBatch(sparse_filter, 1, with_max_index, 3, out.data(), 6), 0);
  // values(2) is a vector of two zeros, the output for padding.
  EXPECT_EQ(values(out.begin() + 2, out.begin() + 4), values(2));
  VELTFilterDestroy(sparse_filter);
}

TEST(Embedding, CodesStandForTheirNumbers) {
  std::vector<int8_t> codes = {6, 8, 1, 2, -3, 4, 0, 1, 0, 0, 0, 0};
  const auto original_codes = codes;
  const int32_t in[] = {0, 1, 2};
  Embedding e([&](embedding_layer_parameters& p) {
    p.dictionary = shaped(VELTDataLayout2DLastMajor, {2, 6}, VELTDataTypeInt8, codes.data());
    // Codes are multiplied by 0.5 before the norm is taken. The first item is {3, 4} with norm 5,
    // so it is halved to {1.5, 2}. The third is {-1.5, 2} and has exactly the maximum norm.
    p.dictionary.data_scale = 0.5f, p.o_desc.data_type = VELTDataTypeFloat16, p.max_item_norm = 2.5f;
  });
  std::vector<uint16_t> out(6);
  ASSERT_EQ(VELTFilterApplyBatch(e.filter, 1, in, 3, out.data(), 6), 0);
  EXPECT_EQ(out, std::vector<uint16_t>({0x3e00, 0x4000, 0x3800, 0x3c00, 0xbe00, 0x4000}));     // 1.5 2 0.5 1 -1.5 2
  // Unlike a floating-point table, the codes aren't rewritten when an item is scaled down.
  EXPECT_EQ(codes, original_codes);
}

TEST(Embedding, GivesItemsTheirGradients) {
  values delta = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}, gradient(12, 1);
  Embedding sum(no_changes);
  // Index 3 occurs at positions 0, 2 and 3, so its first element is 1 + 5 + 7 = 13. The deltas for
  // the padding index 100 are dropped. The initial ones must disappear, as the gradient is
  // overwritten without the accumulate flag.
  ASSERT_EQ(sum.backward({3, -1, 3, 3, 0, 100}, delta, gradient), 0);
  EXPECT_EQ(gradient, values({9, 10, 0, 0, 0, 0, 13, 16, 0, 0, 3, 4}));
  // Adds 1 + 3 and 2 + 4 to item 1 and keeps the other sums.
  ASSERT_EQ(sum.backward({1, 1, 100}, delta, gradient, VELTNDArrayFlagBackpropAccumulate), 0);
  EXPECT_EQ(gradient, values({9, 10, 4, 6, 0, 0, 13, 16, 0, 0, 3, 4}));

  // Scaling by frequency divides a sum by the number of its indices: item 3 gets (1 + 5) / 2 = 3
  // and (2 + 6) / 2 = 4.
  Embedding mean([](embedding_layer_parameters& p) { p.flags = VELTEmbeddingFlagScaleByFrequency; });
  ASSERT_EQ(mean.backward({3, -1, 3}, delta, gradient), 0);
  EXPECT_EQ(gradient, values({0, 0, 0, 0, 0, 0, 3, 4, 0, 0, 3, 4}));
  LogCapture log;
  for (Embedding* embedding : {&sum, &mean}) {
    EXPECT_EQ(embedding->backward({0, 0, 6}, delta, gradient), -1);
    EXPECT_THAT(log.take(), ::testing::HasSubstr("VELT Embedding ApplyBackward: Input value 6 out of range"));
  }
  // The valid indices before the 6 must not have added anything: item 0 would have 1 + 3 = 4 as a
  // sum or 2 as a mean.
  EXPECT_EQ(gradient[0], 0);
}

// A bf16 sum of 4 or more doesn't change when 0.01 is added to it.
TEST(Embedding, SumsManySmallGradientsIn16Bits) {
  const std::vector<int32_t> in(1500, 4);
  std::vector<uint16_t> table(12), delta(3000, 0x3c24), gradient(12);
  Embedding e([&](embedding_layer_parameters& p) {
    p.o_desc.data_type = p.dictionary.data_type = VELTDataTypeBFloat16;
    p.dictionary.data = table.data();
  });
  VELTNDArrayDescriptor out_delta = e.p.o_desc, table_gradient = e.p.dictionary;
  out_delta.data = delta.data(), table_gradient.data = gradient.data();
  // 1500 deltas of about 0.01 give 15.015, which rounds to 15 in bf16. The second pass accumulates
  // on top of that.
  for (const uint16_t sum : {0x4170, 0x41f0}) {      // 15, then 30
    ASSERT_EQ(VELTFilterApplyBackwardBatch(e.filter, 500, in.data(), 3, nullptr, 0, nullptr, 0, &out_delta, 6,
                                           &table_gradient, nullptr),
              0);
    EXPECT_EQ(gradient, std::vector<uint16_t>({0, 0, 0, 0, 0, 0, 0, 0, sum, sum, 0, 0}));
    table_gradient.flags = VELTNDArrayFlagBackpropAccumulate;
  }
}

// A running fp32 sum of so many equal gradients has a relative error of some thousandths. Items that occur rarely must
// still get the bits of a running sum.
TEST(Embedding, SumsOfFrequentItemsAreExact) {
  constexpr size_t index_count = 900'000;
  std::vector<int32_t> in(index_count, 4);
  values delta(2 * index_count, 0.1f), gradient(12), rare_gradient(2);
  // One index in 300 is 1 and the rest are 4. The expected sum for item 1 is added up in fp32 in
  // the order of the indices, since rounding depends on that order.
  for (size_t i = 0; i < index_count; i += 300) {
    in[i] = 1;
    for (size_t k = 0; k < 2; ++k) rare_gradient[k] += delta[2 * i + k] = static_cast<float>(i % 1007) * 0.1f;
  }
  const float expected = 0.1f * static_cast<float>(index_count - index_count / 300);
  for (const uint32_t flags : {0u, uint32_t{VELTEmbeddingFlagScaleByFrequency}}) {
    Embedding e([&](embedding_layer_parameters& p) { p.flags = flags; });
    ASSERT_EQ(e.backward(in, delta, gradient), 0);
    // With scaling by frequency, the result is the mean 0.1 instead of the sum of about 89700.
    EXPECT_NEAR(gradient[8] / (flags ? 0.1f : expected), 1, 1e-4f);
    if (flags == 0) {
      EXPECT_EQ(values(gradient.begin() + 2, gradient.begin() + 4), rare_gradient);
    }
  }
}

// The scratch memory must depend on the number of indices, not on the size of the embedding table.
TEST(Embedding, GradientsNeedMemoryForWhatOccurs) {
  constexpr size_t item_count = 1 << 18;
  filter_parameters limited_memory{};
  // Blocks above 32 KiB are refused. Even one byte for each of the 2^18 items would need 256 KiB.
  limited_memory.allocate = [](void** block, size_t, size_t size) {
    *block = size > 0x8000 ? nullptr : std::malloc(size);
    return *block ? 0 : -1;
  };
  limited_memory.release = std::free;
  values table(2 * item_count), gradient(2 * item_count);
  const struct { VELTDataLayout layout; size_t positions; } cases[] = {
      {VELTDataLayout2DLastMajor, 6000}, {VELTDataLayout2DFirstMajor, 3}};     // strided items
  for (const auto& c : cases) {
    Embedding e([&](embedding_layer_parameters& p) {
      p.dictionary = shaped(c.layout, {2, item_count}, VELTDataTypeFloat32, table.data());
    });
    // Replaces the filter that the constructor made with one that uses the limited allocator, and
    // destroys the old one.
    VELTFilterDestroy(std::exchange(e.filter, VELTFilterCreateLayerEmbedding(&e.p, &limited_memory)));
    values delta(2 * c.positions, 1);
    ASSERT_EQ(e.backward(std::vector<int32_t>(c.positions, 0), delta, gradient), 0);
    // All deltas are 1 and belong to item 0, whose first element is at position 0 in both layouts.
    EXPECT_EQ(gradient[0], c.positions);
  }
}

TEST(Embedding, RefusesWhatDoesNotFit) {
  const struct {
    void (*change)(embedding_layer_parameters&);
    const char* message;
  } cases[] = {{[](auto& p) { p.i_desc.data_type = VELTDataTypeFloat32; }, "may be used as input data type"},
               {[](auto& p) { p.dictionary.data = nullptr; }, "the dictionary has no data"},
               {[](auto& p) { p.o_desc.layout = VELTDataLayoutVector; }, "o_desc dimension must be"},
               {[](auto& p) { p.o_desc.size[0] = 3; }, "First dim(dictionary)-1 dimensions"},
               {[](auto& p) { p.o_desc.size[1] = 4; }, "Last dim(i_desc) dimensions"},
               {[](auto& p) { p.max_item_norm = -1; }, "max_item_norm must not be negative"}};
  LogCapture log;
  for (const auto& test_case : cases) {
    // Each change breaks one property of otherwise valid parameters, so the message shows which
    // check refused them.
    EXPECT_EQ(Embedding(test_case.change).filter, nullptr);
    EXPECT_THAT(log.take(), ::testing::HasSubstr(test_case.message));
  }

  // Integer outputs can't represent an item that is scaled down to the maximum norm.
  Embedding integer_output([](auto& p) { p.o_desc.data_type = VELTDataTypeInt32, p.max_item_norm = 5; });
  // The short items have norms of at most 5. Item 2 has norm 13 and would have to be scaled.
  const int32_t short_items[] = {0, 1, 3}, long_items[] = {0, 2, 3};
  std::vector<int32_t> out(6);
  EXPECT_EQ(VELTFilterApplyBatch(integer_output.filter, 1, short_items, 3, out.data(), 6), 0);
  EXPECT_EQ(out, std::vector<int32_t>({3, 4, 1, 2, 0, 1}));
  EXPECT_EQ(VELTFilterApplyBatch(integer_output.filter, 1, long_items, 3, out.data(), 6), -1);
  EXPECT_THAT(log.take(), ::testing::HasSubstr("Only floating-point outputs"));
  // The refusal must come before the item is scaled in the table.
  EXPECT_EQ(integer_output.table[4], 5);
}

}  // namespace
}  // namespace velt::test
