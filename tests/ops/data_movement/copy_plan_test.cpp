/*
 * Checks planned copies between strided tensors against a plain recursive loop that converts one
 * element at a time. Random axes and bytes go through both ways, and the whole destination buffers
 * must then be equal, gaps included. Further tests go through the permutations of five dimensions,
 * copy onto the source itself, and try elements of 4 bits. Strides and offsets count elements, not
 * bytes, until a pointer is formed. The random generators have fixed seeds, so a failure can be
 * repeated.
 */
#include "ops/data_movement/copy_plan.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <numeric>
#include <random>
#include <vector>

namespace velt {
namespace {

using bytes = std::vector<uint8_t>;

// The axes of a copy, and how many elements they span on each side. Element 0 of the source is at `source_origin`.
struct strided_copy {
  std::vector<copy_axis> axes;
  size_t to_extent = 1, from_extent = 1;
  ptrdiff_t source_origin = 0;
};

// Calls f with the offsets of each element on both sides; the last axis varies fastest. The
// offsets are passed by value, so what an inner axis adds is gone when it returns. Without axes f
// is called once, with 0 and 0, and an axis of size 0 leads to no call.
void for_each_position(const std::vector<copy_axis>& axes, auto&& f, size_t k = 0, ptrdiff_t to = 0,
                       ptrdiff_t from = 0) {
  if (k == axes.size()) return f(to, from);
  for (size_t i = 0; i < axes[k].size; ++i, to += axes[k].out_stride, from += axes[k].in_stride)
    for_each_position(axes, f, k + 1, to, from);
}

// Chooses random strides for both sides: any order of dimensions, with or without gaps. The source may also have
// negative strides, or a stride of 0.
strided_copy random_copy(std::mt19937& random, const std::vector<size_t>& sizes) {
  strided_copy copy;
  copy.axes.resize(sizes.size());
  std::vector<size_t> order(sizes.size());
  std::iota(order.begin(), order.end(), 0);
  const auto assign_strides = [&](ptrdiff_t copy_axis::*side) {
    // `order` outlives the call. If the second call doesn't shuffle, the source has the same order
    // of dimensions as the destination, otherwise the copy usually transposes.
    if (random() % 4) std::shuffle(order.begin(), order.end(), random);
    size_t extent = 1;
    for (size_t k : order) {
      const size_t step = random() % 5 ? 1 : 2;
      // A stride is at least the extent of the axes before it, so no two positions share an
      // element. Sizes 3 and 4 with steps 1 and 2 get the strides 1 and 6, and an extent of 24.
      copy.axes[k].*side = static_cast<ptrdiff_t>(extent * step);
      extent = extent * step * sizes[k] + (random() % 4 ? 0 : 3);
    }
    return extent;
  };
  for (size_t k = 0; k < sizes.size(); ++k) copy.axes[k].size = sizes[k];
  copy.to_extent = assign_strides(&copy_axis::out_stride);
  copy.from_extent = assign_strides(&copy_axis::in_stride);
  for (copy_axis& each : copy.axes) {
    if (random() % 8 == 0 && each.size != 0) {
      // The walk starts at the other end and stays within the extent: size 4 and stride 3 give the
      // positions 9, 6, 3, 0. For size 0 this would move the origin to before the buffer.
      copy.source_origin += each.in_stride * static_cast<ptrdiff_t>(each.size - 1);
      each.in_stride = -each.in_stride;
    } else if (random() % 12 == 0) {
      // The whole axis reads one source element. A destination stride of 0 would instead make the
      // result depend on the order of the writes.
      each.in_stride = 0;
    }
  }
  return copy;
}

bytes random_bytes(std::mt19937& random, size_t n) {
  bytes result(n);
  // Without the two upper bits, no fp32 or fp16 value is negative, infinite or NaN, since the sign
  // is 0 and the exponent can't be all ones.
  std::generate(result.begin(), result.end(), [&] { return static_cast<uint8_t>(random() & 0x3f); });
  return result;
}

constexpr size_t single_thread = 1, all_threads = 0;

struct element_types { VELTDataType source, destination; };

void expect_correct_copy(std::mt19937& random, const std::vector<size_t>& sizes, element_types types,
                         size_t max_threads) {
  const strided_copy copy = random_copy(random, sizes);
  const size_t from_size = element_bytes(types.source), to_size = element_bytes(types.destination);
  const bytes in = random_bytes(random, copy.from_extent * from_size);
  // Both buffers start with the same random bytes, so a write into a gap of the destination shows
  // up as a difference.
  bytes out = random_bytes(random, copy.to_extent * to_size), expected = out;
  const uint8_t* const start = in.data() + copy.source_origin * static_cast<ptrdiff_t>(from_size);
  for_each_position(copy.axes, [&](ptrdiff_t to, ptrdiff_t from) {
    convert_elements(1, types.source, start + from * static_cast<ptrdiff_t>(from_size), types.destination,
                     &expected[to * to_size]);
  });
  ASSERT_EQ(run_copy(plan_copy(copy.axes), max_threads, out.data(), types.destination, start, types.source), 0);
  ASSERT_TRUE(out == expected) << testing::PrintToString(sizes) << " of " << element_name(types.source) << " to "
                               << element_name(types.destination);
}

constexpr element_types pairs[] = {
    {VELTDataTypeFloat32, VELTDataTypeFloat32}, {VELTDataTypeFloat16, VELTDataTypeFloat16},
    {VELTDataTypeInt8, VELTDataTypeInt8},       {VELTDataTypeInt64, VELTDataTypeInt64},
    {VELTDataTypeFloat32, VELTDataTypeFloat16}, {VELTDataTypeUInt8, VELTDataTypeFloat32},
    {VELTDataTypeInt32, VELTDataTypeInt8},      {VELTDataTypeBoolean, VELTDataTypeUInt64}};

TEST(CopyPlan, RandomShapesStridesAndTypes) {
  std::mt19937 random(7);
  for (int i = 0; i < 6000; ++i) {
    std::vector<size_t> sizes(random() % 7);
    // Sizes are smaller for 5 and 6 axes, to bound the work: 9 * 9 * 9 * 9 = 6561 elements, or 3
    // to the power of 6 = 729. Rank 0 copies a single element.
    for (size_t& size : sizes) size = random() % 60 == 0 ? 0 : 1 + random() % (sizes.size() > 4 ? 3 : 9);
    if (!sizes.empty() && random() % 3 == 0) sizes[random() % sizes.size()] = 1 + random() % 150;
    expect_correct_copy(random, sizes, pairs[random() % std::size(pairs)], random() % 2 ? single_thread : all_threads);
    // A failed ASSERT only leaves the function it is in, so the loop has to look for it.
    if (HasFatalFailure()) return;
  }
}

// Large enough for all ways to split the work between threads.
TEST(CopyPlan, LargeCopies) {
  std::mt19937 random(8);
  // Each shape has more than 500,000 elements; the smallest is 2 * 333 * 777 = 517,482.
  const std::vector<size_t> shapes[] = {{1000, 700}, {3, 200, 1000},   {60, 50, 40, 5},
                                        {700000},    {2, 333, 1, 777}, {130, 70, 70}};
  for (const auto& sizes : shapes)
    for (const element_types types : pairs) {
      expect_correct_copy(random, sizes, types, all_threads);
      if (HasFatalFailure()) return;
    }
}

TEST(CopyPlan, EveryPermutation) {
  constexpr size_t rank = 5;
  for (const std::array<size_t, rank>& sizes : {std::array<size_t, rank>{5, 4, 3, 2, 17}, {2, 2, 3, 2, 17}}) {
    std::array<ptrdiff_t, rank> strides{1};
    for (size_t k = 1; k < rank; ++k) strides[k] = strides[k - 1] * static_cast<ptrdiff_t>(sizes[k - 1]);
    std::vector<float> in(static_cast<size_t>(strides.back()) * sizes.back()), out(in.size());
    std::iota(in.begin(), in.end(), 0.0f);
    std::array<size_t, rank> order{0, 1, 2, 3, 4};
    do {
      std::array<copy_axis, rank> axes;
      ptrdiff_t to = 1;
      for (size_t k = 0; k < rank; ++k) {
        // The axes are listed in the order of the dense destination. For the first sizes and the
        // order {1, 0, 2, 3, 4}, they begin with {4, 1, 5} and {5, 4, 1}.
        axes[k] = {sizes[order[k]], to, strides[order[k]]};
        to *= static_cast<ptrdiff_t>(axes[k].size);
      }
      ASSERT_EQ(
          run_copy(plan_copy(axes), all_threads, out.data(), VELTDataTypeFloat32, in.data(), VELTDataTypeFloat32), 0);
      for_each_position({axes.begin(), axes.end()}, [&](ptrdiff_t i, ptrdiff_t j) { ASSERT_EQ(out[i], in[j]); });
    } while (std::next_permutation(order.begin(), order.end()));
  }
}

TEST(CopyPlan, InPlaceAndNarrowTypes) {
  std::vector<float> values(5000);
  std::iota(values.begin(), values.end(), -100.0f);
  std::vector<int16_t> expected(values.begin(), values.end());
  const copy_axis rows[] = {{100, 1, 1}, {50, 100, 100}};
  // An int16 takes half the room of a float. Going forward, element i is written to byte 2 * i
  // after the float at byte 4 * i was read; going backward would destroy floats that are still
  // needed.
  ASSERT_EQ(run_copy(plan_copy(rows), single_thread, values.data(), VELTDataTypeInt16, values.data(),
                     VELTDataTypeFloat32), 0);
  EXPECT_EQ(std::memcmp(values.data(), expected.data(), expected.size() * 2), 0);

  const uint8_t packed[] = {0x21, 0x43, 0x65};      // six elements of 4 bits; the last one isn't copied
  uint8_t out[] = {0, 0, 0, 0xee};
  const copy_axis five[] = {{5, 1, 1}}, gaps[] = {{5, 2, 1}};
  ASSERT_EQ(run_copy(plan_copy(five), single_thread, out, VELTDataTypeUInt4, packed, VELTDataTypeUInt4), 0);
  // Five elements fill two and a half bytes. The third byte is expected whole, with both of its
  // halves, and the fourth must not be touched.
  EXPECT_EQ(out[2], 0x65);
  EXPECT_EQ(out[3], 0xee);
  // Elements of 4 bits with a stride of 2 are refused, and so is their conversion to 8 bits.
  EXPECT_EQ(run_copy(plan_copy(gaps), single_thread, out, VELTDataTypeUInt4, packed, VELTDataTypeUInt4), -1);
  EXPECT_EQ(run_copy(plan_copy(five), single_thread, out, VELTDataTypeUInt8, packed, VELTDataTypeUInt4), -1);
}

}  // namespace
}  // namespace velt
