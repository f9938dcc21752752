/*
 * Checks gathering and scattering through indices, in three forms: whole slices along an axis, one
 * index per element, and tuples that name several dimensions at once. A plan is made from the
 * three tensor shapes; it then serves both directions, and a policy decides what becomes of an
 * invalid index. Random cases are compared with a slow model that finds the indexed element for
 * each position of the packed tensor. The other tests cover the split between threads, refused
 * indices, tables looked up by bytes, the precision of long sums, and the arithmetic of single
 * updates.
 */
#include "ops/data_movement/indexed/updater.h"

#include "tests/support/any_tensor.h"
#include "tests/support/page_end.h"
#include "tests/support/text_model.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <random>
#include <vector>

namespace velt {
namespace {

using test::any_tensor, test::for_each_index;
using index = test::tensor_index;

// The sizes of the indexed tensor, of the indices, and of the tensor with the gathered elements.
enum form { slices, elements, tuples };
// `batch` counts the leading dimensions that the indexed tensor and the indices share, and is at
// most `axis`. Slices of {2, 3, 4} along axis 1 with indices {5, 6} are packed as {2, 5, 6, 4}.
// With tuples, the last dimension of the indices holds the components and is absent from `packed`.
struct layout { form kind; size_t axis, batch; std::vector<size_t> indexed, indices, packed; };

// Indexed sizes start at 1, so there is always a first element to fall back on. Sizes of the
// indices may be 0, which leaves nothing to copy.
layout random_layout(std::mt19937& random) {
  layout l{form(random() % 3), 0, 0, std::vector<size_t>(1 + random() % 4), {}, {}};
  for (size_t& size : l.indexed) size = 1 + random() % 5;
  l.axis = random() % l.indexed.size();
  if (l.kind == elements) {
    l.indices = l.indexed;
    // Here the indices have the rank of the indexed tensor and may differ from it along the axis
    // alone.
    l.indices[l.axis] = random() % 30;
    l.packed = l.indices;
    return l;
  }
  l.batch = random() % (l.axis + 1);
  l.indices.assign(l.indexed.begin(), l.indexed.begin() + static_cast<ptrdiff_t>(l.batch));
  // With no extra dimension and no batch, slices get a single index without dimensions.
  for (size_t extra_dimensions = random() % 3; extra_dimensions-- > 0;) l.indices.push_back(random() % 8);
  const auto add = [&](const std::vector<size_t>& from, size_t first, size_t last) {
    for (; first < last; ++first) l.packed.push_back(from[first]);
  };
  if (l.kind == slices) {
    // The dimensions of the indices take the place of the axis. The batch dimensions are already
    // among those before the axis, so they are left out of the second part.
    add(l.indexed, 0, l.axis);
    add(l.indices, l.batch, l.indices.size());
    add(l.indexed, l.axis + 1, l.indexed.size());
  } else {
    l.packed = l.indices;
    // One component for each dimension from `batch` to `axis`, inclusive.
    l.indices.push_back(l.axis - l.batch + 1);               // components of a tuple
    add(l.indexed, l.axis + 1, l.indexed.size());
  }
  return l;
}

// The model of wrap_or_use_first: a negative index counts from the end, once, and what is still
// out of range becomes 0. For size 5, -2 becomes 3, while -6 and 5 both become 0.
size_t resolve_index(int16_t value, size_t size) {
  const int64_t position = value < 0 ? value + int64_t(size) : value;
  return position >= 0 && position < int64_t(size) ? size_t(position) : 0;
}

// Maps a position in the packed tensor to the element it stands for. Both results start as copies
// of that position, since the leading dimensions are shared; each form then replaces what differs.
index find_indexed_element(const layout& l, any_tensor<int16_t>& indices, const index& packed) {
  index index_position = packed, result = packed;
  if (l.kind == elements) {
    result[l.axis] = resolve_index(indices.at(index_position), l.indexed[l.axis]);
    return result;
  }
  const size_t inner = l.indices.size() - l.batch;
  if (l.kind == slices) {
    // With indexed {2, 3, 4}, axis 1 and indices {5, 6}, the packed position {1, 4, 2, 3} reads
    // the index at {4, 2}. Two dimensions stand for the axis, so the last coordinate is packed[2 -
    // 1 + 2] = 3.
    for (size_t k = l.batch; k < l.indices.size(); ++k) index_position[k] = packed[l.axis + k - l.batch];
    result[l.axis] = resolve_index(indices.at(index_position), l.indexed[l.axis]);
    for (size_t k = l.axis + 1; k < l.indexed.size(); ++k) result[k] = packed[k - 1 + inner];
    return result;
  }
  const size_t last = l.indices.size() - 1;
  for (size_t c = 0; c < l.indices[last]; ++c) {
    index_position[last] = c;
    // Component c selects along dimension batch + c, and is wrapped by the size of that dimension.
    result[l.batch + c] = resolve_index(indices.at(index_position), l.indexed[l.batch + c]);
  }
  // In the packed tensor, the dimensions after the axis follow directly on the `last` dimensions
  // of the indices that aren't components.
  for (size_t k = l.axis + 1; k < l.indexed.size(); ++k) result[k] = packed[last + k - l.axis - 1];
  return result;
}

// Gathers into `packed`, then scatters the same elements back into `indexed`, and compares both
// with the model. The second half relies on the results of the first.
void expect_correct_copies(std::mt19937& random, const layout& l, size_t threads) {
  any_tensor<float> indexed(random, l.indexed), packed(random, l.packed);
  any_tensor<int16_t> indices(random, l.indices);
  // From -7 to 6, so that with small sizes some indices are valid, some wrap, and some are out of
  // range on either side. The subtraction wraps around in unsigned arithmetic, and the cast makes
  // it negative again.
  for (int16_t& value : indices.data) value = static_cast<int16_t>(random() % 14 - 7);
  const indexed_tensors tensors{indexed.shape, indices.shape, packed.shape};
  const auto access = l.kind == slices     ? plan_slice_access(tensors, l.axis, l.batch)
                      : l.kind == elements ? plan_element_access(tensors, l.axis)
                                           : plan_tuple_access(tensors, l.batch);
  ASSERT_TRUE(access);
  // The expected results are copied and computed before the operators change the originals.
  auto gathered = packed, scattered = indexed;
  for_each_index(packed.shape,
                 [&](const index& i) { gathered.at(i) = indexed.at(find_indexed_element(l, indices, i)); });
  ASSERT_EQ(copy_selected_slices(*access, tensors, invalid_index_policy::wrap_or_use_first, gathered_side, threads), 0);
  ASSERT_EQ(packed.data, gathered.data) << "form " << l.kind << " of " << testing::PrintToString(l.indexed) << " by "
                                        << testing::PrintToString(l.indices) << " at " << l.axis;
  const bool is_adding = random() % 2;
  // `packed` now holds the gathered elements. An update thus writes back to each element its own
  // value, and `indexed` must stay as it was. With adding, an element that is named three times
  // ends at four times its value.
  for_each_index(packed.shape, [&](const index& i) {
    float& element = scattered.at(find_indexed_element(l, indices, i));
    element = packed.at(i) + (is_adding ? element : 0);
  });
  ASSERT_EQ(scatter(*access, tensors, invalid_index_policy::wrap_or_use_first,
                    is_adding ? VELTScatterModeAdd : VELTScatterModeUpdate, threads),
            0);
  ASSERT_EQ(indexed.data, scattered.data) << "form " << l.kind;
}

TEST(IndexedCopy, MovesWhatTheIndicesName) {
  std::mt19937 random(1);
  for (int run = 0; run < 5000 && !HasFatalFailure(); ++run) expect_correct_copies(random, random_layout(random), 1);
}

// Many indices refer to the same elements.
TEST(IndexedCopy, ThreadsShareWhatIsLarge) {
  std::mt19937 random(1);
  // Twelve indices for 5 rows, or 20 pairs for 3 * 4 slices, have to name some of them more than
  // once, so threads can't simply divide the indices among themselves when they scatter.
  const layout large[] = {{slices, 0, 0, {5, 4096}, {12}, {12, 4096}},
                          {slices, 0, 0, {5, 3, 2000}, {9}, {9, 3, 2000}},
                          {slices, 1, 0, {900, 6}, {50}, {900, 50}},
                          {slices, 1, 0, {900, 3}, {3}, {900, 3}},
                          {elements, 1, 0, {3000, 7}, {3000, 15}, {3000, 15}},
                          {tuples, 1, 0, {3, 4, 2000}, {20, 2}, {20, 2000}}};
  for (const layout& l : large)
    for (int run = 0; run < 4 && !HasFatalFailure(); ++run) expect_correct_copies(random, l, 0);
}

// Threads would overwrite each other's results.
TEST(IndexedCopy, OneThreadScattersToSharedElements) {
  std::mt19937 random(1);
  // 100,000 indices refer to 5 elements, and there is no further dimension along which the work
  // could be divided.
  any_tensor<float> indexed(random, {5}), packed(random, {100'000});
  any_tensor<int16_t> indices(random, {100'000});
  const indexed_tensors tensors{indexed.shape, indices.shape, packed.shape};
  std::atomic<int> call_count = 0;
  // Counts the chunks instead of copying them, and reports success with 0. The count is atomic
  // because several chunks would arrive from several threads.
  const auto count_call = [&](const access_plan&, const indexed_tensors&) { return ++call_count, 0; };
  EXPECT_EQ(process_chunks_in_parallel(*plan_slice_access(tensors, 0, 0), tensors, invalid_index_policy::use_first,
                                       indexed_side, 0, count_call),
            0);
  EXPECT_EQ(call_count, 1);
}

TEST(IndexedCopy, StopsAtAnIndexThatIsRefused) {
  std::mt19937 random(1);
  const struct { invalid_index_policy rule; int16_t index; size_t size; int result; float value;
  } cases[] = {{invalid_index_policy::reject, 3, 3, -1005, 9},
               {invalid_index_policy::reject, -1, 3, -1005, 9},
               {invalid_index_policy::use_first, -1, 3, 0, 1},
               {invalid_index_policy::wrap_or_use_first, -1, 3, 0, 3},
               {invalid_index_policy::wrap_or_use_first, -4, 3, 0, 1},
               {invalid_index_policy::wrap_or_reject, -3, 3, 0, 1},
               {invalid_index_policy::wrap_or_reject, -4, 3, -1005, 9},
               {invalid_index_policy::wrap_or_use_first, 0, 0, -1005, 9}};
  for (const auto& [rule, index, size, result, value] : cases) {
    any_tensor<float> indexed(random, {size}), packed(random, {2});
    any_tensor<int16_t> indices(random, {2});
    // The first index is valid unless the size is 0, so its element must have arrived although the
    // second index is refused.
    indices.data[0] = 0;
    indices.data[1] = index;
    packed.data[0] = packed.data[1] = 9;
    const indexed_tensors tensors{indexed.shape, indices.shape, packed.shape};
    EXPECT_EQ(copy_selected_slices(*plan_slice_access(tensors, 0, 0), tensors, rule, gathered_side), result);
    EXPECT_EQ(packed.data[0], size ? 1 : 9) << "what comes before stays";
    EXPECT_EQ(packed.data[1], value) << index;
  }

  // The invalid index is in the middle of three rows that are gathered together.
  float rows[3][4] = {{1, 2, 3, 4}, {5, 6, 7, 8}, {}};
  std::vector<float> gathered(6, 9);
  // In the second row, 1 is valid and 4 is just past the end. The result keeps 4, 1 and 6 and
  // nothing after them. The third source row is zero, so going on to it would turn its 9s into 0s.
  int32_t element_indices[] = {3, 0, 1, 4, 0, 0};
  const view indexed{0, 2, {3, 4}, {4, 1}, rows, VELTDataTypeFloat32},
      packed{0, 2, {3, 2}, {2, 1}, gathered.data(), VELTDataTypeFloat32},
      indices{0, 2, {3, 2}, {2, 1}, element_indices, VELTDataTypeInt32};
  const indexed_tensors tensors{indexed, indices, packed};
  EXPECT_EQ(
      copy_selected_slices(*plan_element_access(tensors, 1), tensors, invalid_index_policy::reject, gathered_side),
      -1005);
  EXPECT_EQ(gathered, (std::vector<float>{4, 1, 6, 9, 9, 9}));
}

// Photos whose bytes are replaced by elements of a table, which may be one column of a matrix. With fewer than 256
// elements, some indices are out of range.
template <class T> void expect_looked_up_bytes() {
  constexpr size_t width = 20, height = 50;
  // At 255 the index 255 alone is out of range and must give element 0. At 256 each byte has an
  // element, and at 300 the end of the table is out of reach.
  for (const size_t table_size : {255, 256, 300})
    for (const size_t columns : {1, 2})
      for (const size_t row_stride : {width, width + 3}) {
        std::vector<T> table(table_size * columns), gathered(width * height);
        for (size_t i = 0; i < table.size(); ++i) table[i] = static_cast<T>(7 * i + 1);
        std::vector<uint8_t> photo(row_stride * height);
        // 37 is odd, so 256 successive bytes take all 256 values.
        for (size_t i = 0; i < photo.size(); ++i) photo[i] = static_cast<uint8_t>(i * 37);
        const view indexed{0, 1, {table_size}, {static_cast<ptrdiff_t>(columns)}, table.data(), data_type_of<T>},
            packed{0, 2, {height, width}, {width, 1}, gathered.data(), data_type_of<T>},
            indices{0, 2, {height, width}, {static_cast<ptrdiff_t>(row_stride), 1}, photo.data(), VELTDataTypeUInt8};
        const indexed_tensors tensors{indexed, indices, packed};
        ASSERT_EQ(copy_selected_slices(*plan_slice_access(tensors, 0, 0), tensors, invalid_index_policy::use_first,
                                       gathered_side),
                  0);
        for (size_t i = 0; i < gathered.size(); ++i) {
          // The rows of the photo may have padding that the result doesn't have: with a stride of
          // 23, element 25 is in row 1 and column 5, which is byte 28.
          const size_t index = photo[i / width * row_stride + i % width];
          ASSERT_EQ(gathered[i], table[(index < table_size ? index : 0) * columns]) << "index " << index;
        }
      }
}

// The types have elements of 1, 2, 4 and 8 bytes.
TEST(IndexedCopy, LooksUpBytes) {
  expect_looked_up_bytes<uint8_t>();
  expect_looked_up_bytes<int16_t>();
  expect_looked_up_bytes<float>();
  expect_looked_up_bytes<uint64_t>();
}

// An index for each element along the second axis. An fp32 sum would have an error of 1 %.
TEST(IndexedCopy, AddsVeryManyElements) {
  constexpr size_t term_count = 1'000'000;
  std::vector<float> sums(6, 1), terms(2 * term_count, 0.1f);
  std::vector<int32_t> element_indices(2 * term_count, 2);
  // The very last index is out of range, as a row has 3 elements. The result is an error, but the
  // terms before it must still have reached the sums, even if they were collected elsewhere first.
  element_indices.back() = 3;
  const view indexed{0, 2, {2, 3}, {3, 1}, sums.data(), VELTDataTypeFloat32},
      packed{0, 2, {2, term_count}, {term_count, 1}, terms.data(), VELTDataTypeFloat32},
      indices{0, 2, {2, term_count}, {term_count, 1}, element_indices.data(), VELTDataTypeInt32};
  const indexed_tensors tensors{indexed, indices, packed};
  EXPECT_EQ(scatter(*plan_element_access(tensors, 1), tensors, invalid_index_policy::reject, VELTScatterModeSub),
            -1005);
  // Column 2 starts at 1 and loses a million times 0.1, or one term less in the second row. The
  // tolerance of 100 is 0.1 % of that.
  for (size_t i = 0; i < 6; ++i) EXPECT_NEAR(sums[i], i % 3 == 2 ? -99'999 : 1, i % 3 == 2 ? 100 : 0) << i;
}

// Sums without a wider accumulator would stop at 2048 in fp16, and at 256 in bf16. Every fourth slice is added to row
// 0, and has terms that are twice as large.
template <class T> void expect_exact_sums() {
  constexpr size_t term_count = 8192, width = 3;
  for (const bool has_slices : {false, true})
    for (const auto& [rows, gap] : {std::pair<size_t, size_t>{2, 0}, {2, 2}, {20'000, 0}}) {
      const size_t n = has_slices ? width : 1, row_stride = n + gap;
      std::vector<T> sums(rows * row_stride, from_float<T>(0)), terms(term_count * n);
      std::vector<int32_t> row_indices(term_count);
      for (size_t i = 0; i < term_count; ++i) row_indices[i] = i % 4 == 0 ? 0 : 1;
      for (size_t i = 0; i < term_count * n; ++i)
        terms[i] = from_float<T>(static_cast<float>((row_indices[i / n] == 0 ? 2 : 1) * (i % n + 1)));
      const view indexed{0, 2, {rows, n}, {static_cast<ptrdiff_t>(row_stride), 1}, sums.data(), data_type_of<T>},
          packed{0, 2, {term_count, n}, {static_cast<ptrdiff_t>(n), 1}, terms.data(), data_type_of<T>},
          indices{0, 1, {term_count}, {1}, row_indices.data(), VELTDataTypeInt32};
      const indexed_tensors tensors{indexed, indices, packed};
      ASSERT_EQ(scatter(*plan_slice_access(tensors, 0, 0), tensors, invalid_index_policy::reject, VELTScatterModeAdd),
                0);
      // 2048 terms of 2 make 4096 in row 0, and 6144 terms of 1 make 6144 in row 1; the other rows
      // stay 0. Multiplied by up to 3, these sums are still exact in both types, so they can be
      // compared for equality.
      constexpr size_t expected[] = {term_count / 4 * 2, term_count / 4 * 3, 0};
      for (size_t i = 0; i < rows * row_stride; ++i)
        ASSERT_EQ(to_float(sums[i]),
                  i % row_stride < n ? expected[std::min<size_t>(i / row_stride, 2)] * (i % row_stride + 1) : 0)
            << i;
    }
}

TEST(IndexedCopy, CountsIn16Bits) {
  expect_exact_sums<half>();
  expect_exact_sums<bf16>();
}

// Adds 1 to an element for each time that it is named. Positions must be from 0 to elements - 1,
// since others are rejected.
template <class T> void add_ones(T* sums, size_t elements, std::vector<int32_t> positions) {
  std::vector<T> ones(positions.size(), from_float<T>(1));
  const view indexed{0, 1, {elements}, {1}, sums, data_type_of<T>},
      packed{0, 1, {ones.size()}, {1}, ones.data(), data_type_of<T>},
      indices{0, 1, {positions.size()}, {1}, positions.data(), VELTDataTypeInt32};
  const indexed_tensors tensors{indexed, indices, packed};
  ASSERT_EQ(scatter(*plan_slice_access(tensors, 0, 0), tensors, invalid_index_policy::reject, VELTScatterModeAdd), 0);
}

// Each row has an index that refers to the same element.
template <class T> void expect_exact_sum_of_column(size_t columns, size_t rows) {
  std::vector<T> sums(columns * rows, from_float<T>(0));
  std::vector<int32_t> positions(sums.size());
  // The other indices name their own places, so element 3 collects one term per row among many
  // elements that get a single one. This needs more than 3 columns, and a number of rows that T
  // can represent.
  for (size_t i = 0; i < positions.size(); ++i) positions[i] = i % columns == 3 ? 3 : static_cast<int32_t>(i);
  add_ones(sums.data(), sums.size(), positions);
  EXPECT_EQ(to_float(sums[3]), rows);
}

TEST(IndexedCopy, CountsIn16BitsWhatOneColumnNames) {
  // The counts exceed 2048 in fp16 and 256 in bf16, where adding 1 at a time would get stuck.
  expect_exact_sum_of_column<half>(7, 4096);
  expect_exact_sum_of_column<half>(1000, 2300);
  expect_exact_sum_of_column<bf16>(600, 340);
}

// The table has 5 million elements, but only the first two have memory.
TEST(IndexedCopy, TouchesOnlyWhatIsNamedInLargeTables) {
  constexpr size_t term_count = 1000;
  const test::PageEnd<half> sums(2);
  // Clearing or reading a table of this size as a whole would run past the two elements and fault.
  // The count of 1000 is exact in fp16.
  add_ones(sums.data(), 5'000'000, std::vector<int32_t>(term_count, 1));
  EXPECT_EQ(to_float(sums[1]), term_count);
}

template <class T> void expect_updated(VELTScatterMode mode, T a, T b, T result) {
  // 37 is no multiple of a vector's length, so the elements left over at the end are checked too.
  std::vector<T> target(37, a), updates(37, b);
  get_vector_updater(data_type_of<T>, mode)(target.data(), updates.data(), target.size());
  EXPECT_EQ(target, std::vector<T>(37, result)) << "mode " << mode << " of " << double(a) << " and " << double(b);
}

TEST(IndexedCopy, CombinesElements) {
  // Integers wrap: 100 + 100 = 200 is -56 in 8 bits, and 65535 * 65535 leaves 1 in 16 bits.
  expect_updated<int8_t>(VELTScatterModeAdd, 100, 100, -56);
  expect_updated<uint8_t>(VELTScatterModeSub, 0, 1, 255);
  expect_updated<int16_t>(VELTScatterModeMul, 256, 256, 0);
  expect_updated<uint16_t>(VELTScatterModeMul, 65535, 65535, 1);
  // Division rounds toward zero. The quotient 32768 wraps to -32768, and dividing by 0 gives the
  // largest or smallest value, according to the sign of the dividend.
  expect_updated<int8_t>(VELTScatterModeDiv, -7, 2, -3);
  expect_updated<int16_t>(VELTScatterModeDiv, -32768, -1, -32768);
  expect_updated<int16_t>(VELTScatterModeDiv, 5, 0, 32767);
  expect_updated<int32_t>(VELTScatterModeDiv, -5, 0, INT32_MIN);
  // Here the sign matters: as int16, 65535 would be -1 and lose, and as uint8, the -1 below would
  // be 255.
  expect_updated<uint16_t>(VELTScatterModeMax, 65535, 1, 65535);
  expect_updated<int8_t>(VELTScatterModeMin, -1, 1, -1);
  expect_updated<float>(VELTScatterModeSub, 5, 2, 3);
  // A combination without an updater gives an empty result, which callers have to check before
  // they call it.
  EXPECT_FALSE(get_vector_updater(VELTDataTypeInt64, VELTScatterModeAdd));
  EXPECT_FALSE(get_vector_updater(VELTDataTypeFloat32, 12));
}

// With dynamic sizes, only the execution can tell that there are more updates than indices.
TEST(IndexedCopy, TellsWhichShapeTheUpdatesNeed) {
  for (const char* name : {"scatter", "scatter_along_axis"}) {
    test::text_model model("function main(x: fp32[?], i: int32[?], u: fp32[?]) opset tza18 { y = " + std::string(name) +
                           "(data: x, indices: i, updates: u) return y }");
    // Two indices need two updates, but there are three. The model compiles, since the sizes are
    // open, and the run returns nothing.
    EXPECT_TRUE(model.run({{"x", {{4}, {1, 2, 3, 4}}}, {"i", {{2}, {0, 0}}}, {"u", {{3}, {5, 6, 7}}}}).empty());
    EXPECT_THAT(model.error, testing::HasSubstr("updates is [3], not [2]"));
  }
}

}  // namespace
}  // namespace velt
