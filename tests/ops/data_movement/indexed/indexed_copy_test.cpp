#include "ops/data_movement/indexed/updater.h"

#include "tests/support/any_tensor.h"
#include "tests/support/page_end.h"

#include <gtest/gtest.h>

#include <atomic>
#include <random>
#include <vector>

namespace velt {
namespace {

using test::any_tensor, test::for_each_index;
using index = test::tensor_index;

// Sizes of the packed tensor and of the indices, and which element of the indexed one an element of it belongs to.
enum form { slices, elements, tuples };
struct layout { form kind; size_t axis, batch; std::vector<size_t> indexed, indices, packed; };

layout any_layout(std::mt19937& random) {
  layout l{form(random() % 3), 0, 0, std::vector<size_t>(1 + random() % 4), {}, {}};
  for (size_t& size : l.indexed) size = 1 + random() % 5;
  l.axis = random() % l.indexed.size();
  if (l.kind == elements) {
    l.indices = l.indexed;
    l.indices[l.axis] = random() % 30;
    l.packed = l.indices;
    return l;
  }
  l.batch = random() % (l.axis + 1);
  l.indices.assign(l.indexed.begin(), l.indexed.begin() + static_cast<ptrdiff_t>(l.batch));
  for (size_t more = random() % 3; more-- > 0;) l.indices.push_back(random() % 8);
  const auto add = [&](const std::vector<size_t>& from, size_t first, size_t last) {
    for (; first < last; ++first) l.packed.push_back(from[first]);
  };
  if (l.kind == slices) {
    add(l.indexed, 0, l.axis);
    add(l.indices, l.batch, l.indices.size());
    add(l.indexed, l.axis + 1, l.indexed.size());
  } else {
    l.packed = l.indices;
    l.indices.push_back(l.axis - l.batch + 1);               // components up to the axis
    add(l.indexed, l.axis + 1, l.indexed.size());
  }
  return l;
}

size_t resolved(int16_t value, size_t size) {
  const int64_t position = value < 0 ? value + int64_t(size) : value;
  return position >= 0 && position < int64_t(size) ? size_t(position) : 0;
}

index place_of(const layout& l, any_tensor<int16_t>& indices, const index& packed) {
  index at = packed, place = packed;
  if (l.kind == elements) {
    place[l.axis] = resolved(indices.at(at), l.indexed[l.axis]);
    return place;
  }
  const size_t inner = l.indices.size() - l.batch;
  if (l.kind == slices) {
    for (size_t k = l.batch; k < l.indices.size(); ++k) at[k] = packed[l.axis + k - l.batch];
    place[l.axis] = resolved(indices.at(at), l.indexed[l.axis]);
    for (size_t k = l.axis + 1; k < l.indexed.size(); ++k) place[k] = packed[k - 1 + inner];
    return place;
  }
  const size_t last = l.indices.size() - 1;
  for (size_t c = 0; c < l.indices[last]; ++c) {
    at[last] = c;
    place[l.batch + c] = resolved(indices.at(at), l.indexed[l.batch + c]);
  }
  for (size_t k = l.axis + 1; k < l.indexed.size(); ++k) place[k] = packed[last + k - l.axis - 1];
  return place;
}

void expect_moved(std::mt19937& random, const layout& l, size_t threads) {
  any_tensor<float> indexed(random, l.indexed), packed(random, l.packed);
  any_tensor<int16_t> indices(random, l.indices);
  for (int16_t& value : indices.data) value = static_cast<int16_t>(random() % 14 - 7);
  const indexed_tensors tensors{indexed.shape, indices.shape, packed.shape};
  const auto access = l.kind == slices     ? access_slices(tensors, l.axis, l.batch)
                      : l.kind == elements ? access_elements(tensors, l.axis)
                                           : access_tuples(tensors, l.batch);
  ASSERT_TRUE(access);
  auto gathered = packed, scattered = indexed;
  for_each_index(packed.shape, [&](const index& i) { gathered.at(i) = indexed.at(place_of(l, indices, i)); });
  ASSERT_EQ(copy_indexed(*access, tensors, index_rule::wrap_or_first, packed_side, threads), 0);
  ASSERT_EQ(packed.data, gathered.data) << "form " << l.kind << " of " << testing::PrintToString(l.indexed) << " by "
                                        << testing::PrintToString(l.indices) << " at " << l.axis;
  const bool adds = random() % 2;
  for_each_index(packed.shape, [&](const index& i) {
    float& element = scattered.at(place_of(l, indices, i));
    element = packed.at(i) + (adds ? element : 0);
  });
  ASSERT_EQ(scatter(*access, tensors, index_rule::wrap_or_first, adds ? VELTScatterModeAdd : VELTScatterModeUpdate,
                    threads),
            0);
  ASSERT_EQ(indexed.data, scattered.data) << "form " << l.kind;
}

TEST(IndexedCopy, MovesWhatTheIndicesName) {
  std::mt19937 random(1);
  for (int run = 0; run < 5000 && !HasFatalFailure(); ++run) expect_moved(random, any_layout(random), 1);
}

// Many indices name the same places.
TEST(IndexedCopy, ThreadsShareWhatIsLarge) {
  std::mt19937 random(1);
  const layout large[] = {{slices, 0, 0, {5, 4096}, {12}, {12, 4096}},
                          {slices, 0, 0, {5, 3, 2000}, {9}, {9, 3, 2000}},
                          {slices, 1, 0, {900, 6}, {50}, {900, 50}},
                          {slices, 1, 0, {900, 3}, {3}, {900, 3}},
                          {elements, 1, 0, {3000, 7}, {3000, 15}, {3000, 15}},
                          {tuples, 1, 0, {3, 4, 2000}, {20, 2}, {20, 2000}}};
  for (const layout& l : large)
    for (int run = 0; run < 4 && !HasFatalFailure(); ++run) expect_moved(random, l, 0);
}

// Threads would overwrite what others have just written.
TEST(IndexedCopy, OneThreadScattersToSharedElements) {
  std::mt19937 random(1);
  any_tensor<float> indexed(random, {5}), packed(random, {100'000});
  any_tensor<int16_t> indices(random, {100'000});
  const indexed_tensors tensors{indexed.shape, indices.shape, packed.shape};
  std::atomic<int> parts = 0;
  const auto work = [&](const indexed_access&, const indexed_tensors&) { return ++parts, 0; };
  EXPECT_EQ(share_indexed(*access_slices(tensors, 0, 0), tensors, index_rule::first, indexed_side, 0, work), 0);
  EXPECT_EQ(parts, 1);
}

TEST(IndexedCopy, StopsAtAnIndexThatIsRefused) {
  std::mt19937 random(1);
  const struct { index_rule rule; int16_t index; size_t size; int answer; float found;
  } cases[] = {{index_rule::reject, 3, 3, -1005, 9},          {index_rule::reject, -1, 3, -1005, 9},
               {index_rule::first, -1, 3, 0, 1},              {index_rule::wrap_or_first, -1, 3, 0, 3},
               {index_rule::wrap_or_first, -4, 3, 0, 1},      {index_rule::wrap_or_reject, -3, 3, 0, 1},
               {index_rule::wrap_or_reject, -4, 3, -1005, 9}, {index_rule::wrap_or_first, 0, 0, -1005, 9}};
  for (const auto& [rule, index, size, answer, found] : cases) {
    any_tensor<float> indexed(random, {size}), packed(random, {2});
    any_tensor<int16_t> indices(random, {2});
    indices.data[0] = 0;
    indices.data[1] = index;
    packed.data[0] = packed.data[1] = 9;
    const indexed_tensors tensors{indexed.shape, indices.shape, packed.shape};
    EXPECT_EQ(copy_indexed(*access_slices(tensors, 0, 0), tensors, rule, packed_side), answer);
    EXPECT_EQ(packed.data[0], size ? 1 : 9) << "what comes before stays";
    EXPECT_EQ(packed.data[1], found) << index;
  }

  // In the middle of three rows, which are found together.
  float rows[3][4] = {{1, 2, 3, 4}, {5, 6, 7, 8}, {}};
  std::vector<float> found(6, 9);
  int32_t places[] = {3, 0, 1, 4, 0, 0};
  const view indexed{0, 2, {3, 4}, {4, 1}, rows, VELTDataTypeFloat32},
      packed{0, 2, {3, 2}, {2, 1}, found.data(), VELTDataTypeFloat32},
      indices{0, 2, {3, 2}, {2, 1}, places, VELTDataTypeInt32};
  const indexed_tensors tensors{indexed, indices, packed};
  EXPECT_EQ(copy_indexed(*access_elements(tensors, 1), tensors, index_rule::reject, packed_side), -1005);
  EXPECT_EQ(found, (std::vector<float>{4, 1, 6, 9, 9, 9}));
}

// Each element along the second axis has an index of its own. A running fp32 sum would be off by a hundredth.
TEST(IndexedCopy, AddsVeryManyElements) {
  constexpr size_t many = 1'000'000;
  std::vector<float> sums(6, 1), terms(2 * many, 0.1f);
  std::vector<int32_t> places(2 * many, 2);
  places.back() = 3;
  const view indexed{0, 2, {2, 3}, {3, 1}, sums.data(), VELTDataTypeFloat32},
      packed{0, 2, {2, many}, {many, 1}, terms.data(), VELTDataTypeFloat32},
      indices{0, 2, {2, many}, {many, 1}, places.data(), VELTDataTypeInt32};
  const indexed_tensors tensors{indexed, indices, packed};
  EXPECT_EQ(scatter(*access_elements(tensors, 1), tensors, index_rule::reject, VELTScatterModeSub), -1005);
  for (size_t i = 0; i < 6; ++i) EXPECT_NEAR(sums[i], i % 3 == 2 ? -99'999 : 1, i % 3 == 2 ? 100 : 0) << i;
}

// A running sum would end at 2048 in fp16, and at 256 in bf16. Every fourth slice has twice as large terms, for row 0.
template <class T> void expect_counted() {
  constexpr size_t many = 8192, width = 3;
  for (const bool has_slices : {false, true})
    for (const auto& [rows, gap] : {std::pair<size_t, size_t>{2, 0}, {2, 2}, {20'000, 0}}) {
      const size_t n = has_slices ? width : 1, row = n + gap;
      std::vector<T> sums(rows * row, from_float<T>(0)), terms(many * n);
      std::vector<int32_t> places(many);
      for (size_t i = 0; i < many; ++i) places[i] = i % 4 == 0 ? 0 : 1;
      for (size_t i = 0; i < many * n; ++i)
        terms[i] = from_float<T>(static_cast<float>((places[i / n] == 0 ? 2 : 1) * (i % n + 1)));
      const view indexed{0, 2, {rows, n}, {static_cast<ptrdiff_t>(row), 1}, sums.data(), data_type_of<T>},
          packed{0, 2, {many, n}, {static_cast<ptrdiff_t>(n), 1}, terms.data(), data_type_of<T>},
          indices{0, 1, {many}, {1}, places.data(), VELTDataTypeInt32};
      const indexed_tensors tensors{indexed, indices, packed};
      ASSERT_EQ(scatter(*access_slices(tensors, 0, 0), tensors, index_rule::reject, VELTScatterModeAdd), 0);
      constexpr size_t expected[] = {many / 4 * 2, many / 4 * 3, 0};
      for (size_t i = 0; i < rows * row; ++i)
        ASSERT_EQ(to_float(sums[i]), i % row < n ? expected[std::min<size_t>(i / row, 2)] * (i % row + 1) : 0) << i;
    }
}

TEST(IndexedCopy, CountsIn16Bits) {
  expect_counted<half>();
  expect_counted<bf16>();
}

void add_ones(half* sums, size_t elements, std::vector<int32_t> places) {
  std::vector<half> ones(places.size(), to_half(1));
  const view indexed{0, 1, {elements}, {1}, sums, VELTDataTypeFloat16},
      packed{0, 1, {ones.size()}, {1}, ones.data(), VELTDataTypeFloat16},
      indices{0, 1, {places.size()}, {1}, places.data(), VELTDataTypeInt32};
  const indexed_tensors tensors{indexed, indices, packed};
  ASSERT_EQ(scatter(*access_slices(tensors, 0, 0), tensors, index_rule::reject, VELTScatterModeAdd), 0);
}

// One of seven columns names the same element, or one of very many.
TEST(IndexedCopy, CountsIn16BitsWhatOneColumnNames) {
  for (const auto& [columns, rows] : {std::pair<size_t, size_t>{7, 4096}, {1000, 2300}}) {
    std::vector<half> sums(columns * rows, to_half(0));
    std::vector<int32_t> places(sums.size());
    for (size_t i = 0; i < places.size(); ++i) places[i] = i % columns == 3 ? 3 : static_cast<int32_t>(i);
    add_ones(sums.data(), sums.size(), places);
    EXPECT_EQ(to_float(sums[3]), rows);
  }
}

// Only the first two elements have memory.
TEST(IndexedCopy, TouchesOnlyWhatIsNamedInLargeTables) {
  constexpr size_t many = 1000;
  const test::PageEnd<half> sums(2);
  add_ones(sums.data(), 5'000'000, std::vector<int32_t>(many, 1));
  EXPECT_EQ(to_float(sums[1]), many);
}

template <class T> void expect_combined(VELTScatterMode mode, T a, T b, T result) {
  std::vector<T> to(37, a), from(37, b);
  get_vector_updater(data_type_of<T>, mode)(to.data(), from.data(), to.size());
  EXPECT_EQ(to, std::vector<T>(37, result)) << "mode " << mode << " of " << double(a) << " and " << double(b);
}

TEST(IndexedCopy, CombinesElements) {
  expect_combined<int8_t>(VELTScatterModeAdd, 100, 100, -56);
  expect_combined<uint8_t>(VELTScatterModeSub, 0, 1, 255);
  expect_combined<int16_t>(VELTScatterModeMul, 256, 256, 0);
  expect_combined<uint16_t>(VELTScatterModeMul, 65535, 65535, 1);
  expect_combined<int8_t>(VELTScatterModeDiv, -7, 2, -3);
  expect_combined<int16_t>(VELTScatterModeDiv, -32768, -1, -32768);
  expect_combined<int16_t>(VELTScatterModeDiv, 5, 0, 32767);
  expect_combined<int32_t>(VELTScatterModeDiv, -5, 0, INT32_MIN);
  expect_combined<uint16_t>(VELTScatterModeMax, 65535, 1, 65535);
  expect_combined<int8_t>(VELTScatterModeMin, -1, 1, -1);
  expect_combined<float>(VELTScatterModeSub, 5, 2, 3);
  EXPECT_FALSE(get_vector_updater(VELTDataTypeInt64, VELTScatterModeAdd));
  EXPECT_FALSE(get_vector_updater(VELTDataTypeFloat32, 12));
}

}  // namespace
}  // namespace velt
