/*
 * Checks the functions that turn a data layout, sizes and strides into validity, default strides,
 * byte counts and canonical views. Most tests run a table of cases through a descriptor with eight
 * sizes and eight strides. In the dense layouts a stride of 0 stands for the packed one, computed
 * from the dimension before it. Last-major layouts list sizes and strides in the same order,
 * whereas first-major layouts list strides from the innermost axis, which is the last size. Errors
 * show in the result, in the captured log or in both.
 */
#include "foundation/layout.h"

#include "tests/support/messages.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <vector>

namespace velt {
namespace {

using sizes = std::array<size_t, 8>;
// Returned in place of a byte count that does not fit into 64 bits.
constexpr uint64_t too_large = ~uint64_t{0};

VELTNDArrayDescriptor make_descriptor(VELTDataLayout layout, sizes size, sizes stride = {},
                                      VELTDataType type = VELTDataTypeFloat32) {
  VELTNDArrayDescriptor d = {};
  d.layout = layout;
  std::copy_n(size.begin(), 8, d.size);
  std::copy_n(stride.begin(), 8, d.stride);
  d.data_type = type;
  return d;
}

TEST(Layout, Validation) {
  // A result of 1 reports a stride that is too small, -1 an empty dimension or an unsupported
  // layout. In the 3D case the missing stride 1 becomes 2, so dimension 2 needs at least 2 * 2 = 4
  // and 3 is refused. With sizes and strides of 2^40 the product would wrap to 0 in 64 bits, yet
  // the stride 1 must still be refused.
  const struct { VELTDataLayout layout; sizes size, stride; int result; const char* message; } cases[] = {
      {VELTDataLayout2DLastMajor, {3, 2}, {}, 0, ""},
      {VELTDataLayout2DFirstMajor, {2, 3}, {1, 3}, 0, ""},
      {VELTDataLayout2DFirstMajor,
       {2, 3},
       {1, 2},
       1,
       "dimension 1 stride 2 is lower then previous dimension actual size 3 * 1"},
      {VELTDataLayoutRowMajorMatrix, {2, 3}, {1, 2}, 0, ""},
      {VELTDataLayoutVector, {0}, {}, -1, "active dimension must be greater than 0"},
      {VELTDataLayout3DLastMajor,
       {2, 2, 2},
       {1, 0, 3},
       1,
       "dimension 2 stride 3 is lower then previous dimension actual size 2 * 2"},
      {VELTDataLayout2DLastMajor, {size_t{1} << 40, 2}, {size_t{1} << 40, 1}, 1, "dimension 1 stride 1 "},
      {VELTDataLayoutFullyConnectedSparse, {}, {}, 0, ""},
      {VELTDataLayoutBlockSparseMatrix, {1, 1}, {}, -1, "layout not supported"},
      {0x30003, {1, 1, 1}, {}, -1, "layout not supported"},
      {0xf8000, {1, 1, 1, 1, 1, 1, 1, 1}, {}, -1, "layout not supported"},
  };
  test::LogCapture log;
  for (const auto& c : cases) {
    EXPECT_EQ(validate_ndarray_descriptor(make_descriptor(c.layout, c.size, c.stride)), c.result)
        << std::hex << c.layout;
    const std::string logged = log.take();
    // An empty expected text requires that nothing was logged; any other text only has to occur in
    // the message.
    EXPECT_TRUE(*c.message ? logged.find(c.message) != logged.npos : logged.empty()) << logged;
  }
  // Each list has a 0 where the other has a size, so neither would pass alone. Together they
  // describe 7 x 2.
  const size_t other_sizes[] = {7, 0};
  EXPECT_EQ(validate_ndarray_descriptor(make_descriptor(VELTDataLayout2DLastMajor, {0, 2}), other_sizes), 0);
}

TEST(Layout, DefaultStrides) {
  // The last-major case continues past its rank with 3 * 2 = 6, while the first-major case clears
  // the unused stride 9. A given stride is kept and the next one builds on it: 3 * 5 = 15. Strides
  // of the sparse layout stay untouched.
  const struct { VELTDataLayout layout; sizes size, stride, result; } cases[] = {
      {VELTDataLayout2DLastMajor, {3, 2}, {}, {1, 3, 6, 6, 6, 6, 6, 6}},
      {VELTDataLayout2DFirstMajor, {2, 3}, {0, 0, 9}, {1, 3}},
      {VELTDataLayout3DFirstMajor, {2, 3, 4}, {0, 5, 0}, {1, 5, 15}},
      {VELTDataLayoutConvolutionWeightsSparse, {2, 3}, {0, 7}, {0, 7}},
  };
  for (const auto& c : cases) {
    VELTNDArrayDescriptor d = make_descriptor(c.layout, c.size, c.stride);
    // Unused sizes become 1, so that they do not turn the products of later strides into 0.
    for (size_t k = 2; k < 8; ++k) d.size[k] = std::max(d.size[k], size_t{1});
    ndarray_fill_default_strides(d);
    EXPECT_TRUE(std::equal(c.result.begin(), c.result.end(), d.stride)) << std::hex << c.layout;
    EXPECT_EQ(d.data_scale, 1);
  }
}

TEST(Layout, DataSize) {
  // Padding counts only between rows: sizes 2 x 3 with row stride 8 take (2 - 1) * 8 + 3 = 11
  // bytes. Narrow types are packed and rounded up at the end, so nine 3-bit elements take 27 bits,
  // or 4 bytes. Layout 0x40012 pads its last size to a multiple of 16, so 20 counts as 32 and the
  // result is 3 * 3 * 2 * 32 * 2 = 1152 bytes.
  const struct { VELTDataLayout layout; sizes size, stride; VELTDataType type; uint64_t bytes; bool logs; } cases[] = {
      {VELTDataLayout2DLastMajor, {3, 2}, {}, VELTDataTypeFloat32, 24, false},
      {VELTDataLayoutRowMajorMatrix, {2, 3}, {1, 2}, VELTDataTypeFloat16, 12, false},
      {VELTDataLayoutVector, {10}, {4}, VELTDataTypeFloat32, 40, false},
      {VELTDataLayout2DFirstMajor, {2, 3}, {1, 8}, VELTDataTypeInt8, 11, false},
      {VELTDataLayoutVector, {9}, {}, VELTDataTypeInt4, 5, false},
      {VELTDataLayoutVector, {9}, {}, VELTDataTypeUInt3, 4, false},
      {VELTDataLayoutVector, {7}, {}, 1, 7, false},
      {VELTDataLayout2DLastMajor, {0, 2}, {}, VELTDataTypeFloat32, 0, false},
      {VELTDataLayout2DLastMajor, {2, 0}, {}, VELTDataTypeFloat32, 0, true},
      {VELTDataLayout2DLastMajor, {size_t{1} << 33, size_t{1} << 33}, {}, VELTDataTypeInt8, too_large, false},
      {VELTDataLayoutVector, {size_t{1} << 62}, {}, VELTDataTypeFloat32, too_large, false},
      {0x40012, {3, 3, 2, 20}, {}, VELTDataTypeFloat16, 3 * 16 * 3 * 2 * 2 * 2, false},
      {0x40003, {1, 1, 1, 1}, {}, VELTDataTypeFloat32, 0, true},
      {0xf8000, {1, 1, 1, 1, 1, 1, 1, 1}, {}, VELTDataTypeFloat32, 0, true},
      {VELTDataLayoutFullyConnectedSparse, {}, {64}, VELTDataTypeFloat16, 0, true},      // no data pointer
  };
  test::LogCapture log;
  for (const auto& c : cases) {
    EXPECT_EQ(ndarray_data_size(make_descriptor(c.layout, c.size, c.stride, c.type)), c.bytes) << std::hex << c.layout;
    EXPECT_EQ(!log.take().empty(), c.logs) << std::hex << c.layout;
  }

  // For these layouts the size comes with a header at the start of the data. The fully connected
  // header has it in word 1, which must agree with stride[0], here 64; 65 gives 0 bytes and a
  // message. The convolution header has its 64 in word 2. An unknown first word is refused in
  // both.
  const struct {
    VELTDataLayout layout;
    std::array<uint32_t, 3> header;
    uint64_t bytes;
    const char* message;
  } opaque_cases[] = {
      {VELTDataLayoutFullyConnectedSparse, {0x1ACC1790, 64, 0}, 64, ""},
      {VELTDataLayoutFullyConnectedSparse,
       {0x1ACC1790, 65, 0},
       0,
       "VELT: Opaque data structure doesn't match descriptor information"},
      {VELTDataLayoutFullyConnectedSparse, {2, 64, 0}, 0, "VELT: Opaque data structure has incorrect information"},
      {VELTDataLayoutConvolutionWeightsSparse, {5, 0, 64}, 64, ""},
      {VELTDataLayoutConvolutionWeightsSparse, {9, 0, 64}, 0, "VELT: Opaque data structure has incorrect information"},
  };
  for (const auto& c : opaque_cases) {
    VELTNDArrayDescriptor d = make_descriptor(c.layout, {}, {64});
    auto header = c.header;
    d.data = header.data();
    EXPECT_EQ(ndarray_data_size(d), c.bytes);
    EXPECT_EQ(log.take(), c.message);
  }
}

TEST(Layout, AllocationSizeOfGraphTensors) {
  // The size reaches up to the last element: sizes 3 x 4 with strides 8 and 1 take (2 * 8 + 3 + 1)
  // * 4 = 80 bytes. Rank 0 is a single element. Negative sizes or strides, overflow and ranks
  // above 8 give -1, and a negative size does so even next to a size of 0.
  const struct { VELTDataType type; uint8_t rank; int64_t size[8], stride[8], bytes; } cases[] = {
      {VELTDataTypeFloat32, 0, {}, {}, 4},
      {VELTDataTypeFloat32, 2, {3, 4}, {8, 1}, 80},
      {VELTDataTypeInt4, 2, {3, 3}, {3, 1}, 5},
      {VELTDataTypeFloat32, 2, {0, 4}, {4, 1}, 0},
      {VELTDataTypeFloat32, 2, {-1, 0}, {0, 1}, -1},
      {VELTDataTypeFloat32, 2, {2, 4}, {-4, 1}, -1},
      {VELTDataTypeFloat32, 2, {INT64_MAX, 4}, {4, 1}, -1},
      {VELTDataTypeFloat32, 1, {INT64_MAX / 2}, {1}, -1},
      {VELTDataTypeFloat32, 9, {}, {}, -1},
  };
  test::LogCapture log;
  for (const auto& c : cases) {
    VELTTensor t = {};
    t.data_type = c.type;
    t.rank = c.rank;
    std::copy_n(c.size, 8, t.size);
    std::copy_n(c.stride, 8, t.stride);
    EXPECT_EQ(tensor_allocation_size(t), c.bytes);
  }
}

TEST(Layout, Views) {
  using strides = std::vector<ptrdiff_t>;
  // A row-major matrix lists its columns first, so {2, 3} becomes a view of 3 rows and 2 columns.
  // Strides are reordered to match the sizes of the view: in layout 0x30003 axis 1 is innermost,
  // then axis 2 with stride 3, then axis 0 with stride 3 * 4 = 12.
  const struct {
    VELTDataLayout layout;
    sizes size, stride;
    std::vector<size_t> view_size;
    strides view_stride;
  } cases[] = {
      {VELTDataLayout3DLastMajor, {2, 3, 4}, {0, 5, 0}, {2, 3, 4}, {1, 5, 15}},
      {VELTDataLayoutRowMajorMatrix, {2, 3}, {}, {3, 2}, {2, 1}},
      {VELTDataLayout3DFirstMajor, {2, 3, 4}, {1, 8, 0}, {2, 3, 4}, {24, 8, 1}},
      {0x30003, {2, 3, 4}, {}, {2, 3, 4}, {12, 1, 3}},
      {VELTDataLayoutConvolutionWeightsOIHrWr, {2, 3, 4, 5}, {0, 7}, {2, 3, 4, 5}, {1, 7, 21, 84}},
  };
  for (const auto& c : cases) {
    view v;
    ASSERT_EQ(ndarray_to_canonical(make_descriptor(c.layout, c.size, c.stride), v), 0);
    EXPECT_EQ(std::vector(v.size, v.size + v.rank), c.view_size) << std::hex << c.layout;
    EXPECT_EQ(strides(v.stride, v.stride + v.rank), c.view_stride) << std::hex << c.layout;
    EXPECT_EQ(v.data_scale, 1);
  }
  test::LogCapture log;
  view v;
  for (VELTDataLayout layout : {0u, 0xf8000u, uint32_t{VELTDataLayoutFullyConnectedSparse}})
    EXPECT_EQ(ndarray_to_canonical(make_descriptor(layout, {1}), v), 1);
  // All three are too large to address. In the second case 3 * 2^61 elements still fit into 64
  // bits, but their bytes do not.
  for (const sizes& size : {sizes{~size_t{0}, 1}, sizes{3, size_t{1} << 61}, sizes{size_t{1} << 32, size_t{1} << 32}})
    EXPECT_EQ(ndarray_to_canonical(make_descriptor(VELTDataLayout2DFirstMajor, size), v), 1);
}

TEST(Layout, ContiguousRunsAndZeroFill) {
  view v;
  v.rank = 3;
  std::copy_n(std::array<size_t, 3>{4, 1, 5}.begin(), 3, v.size);
  std::copy_n(std::array<ptrdiff_t, 3>{1, 4, 4}.begin(), 3, v.stride);
  // The dimension of size 1 does not interrupt the run, and 4 elements at stride 1 join 5 at
  // stride 4 into one run of 20.
  EXPECT_EQ(canonical_split_contiguous(v).run_length, 20u);
  EXPECT_EQ(canonical_split_contiguous(v).rank, 0u);

  // Clears columns 0 and 1 of a 3 x 4 matrix, with element types of different widths.
  for (VELTDataType type : {VELTDataTypeFloat32, VELTDataTypeInt4, VELTDataTypeUInt3}) {
    const size_t bits = type & 0xfff;
    // The buffer starts with all bits set, so that a bit cleared outside the slice is noticed. Its
    // 48 bytes are just enough for twelve 32-bit elements.
    std::vector<uint8_t> data(12 * 4, 0xff);
    view slice;
    slice.rank = 2;
    slice.size[0] = 2, slice.size[1] = 3;
    slice.stride[0] = 1, slice.stride[1] = 4;
    slice.data_type = type;
    std::vector<uint8_t> expected = data;
    for (size_t row = 0; row < 3; ++row)
      for (size_t bit = row * 4 * bits; bit < (row * 4 + 2) * bits; ++bit)
        expected[bit / 8] = static_cast<uint8_t>(expected[bit / 8] & ~(1 << bit % 8));
    canonical_zero_fill(slice, data.data());
    EXPECT_EQ(data, expected) << bits;
    slice.size[1] = 0;
    // An empty slice must not touch memory, so a null pointer is allowed.
    canonical_zero_fill(slice, nullptr);
  }
}

TEST(Layout, SmallHelpers) {
  const uint64_t values[] = {5, 2, 5, 1};
  std::array<size_t, 4> order;
  argsort_ascending_small(4, order.data(), values);
  // Equal values keep their order: index 0 comes before index 2, as both refer to 5.
  EXPECT_EQ(order, (std::array<size_t, 4>{3, 1, 0, 2}));
  // Bits 0 and 1 trade places for a row-major matrix, while bit 2 stays where it is.
  EXPECT_EQ(swap_matrix_axis_bits(VELTDataLayoutRowMajorMatrix, 0b0101), 0b0110u);
  EXPECT_EQ(swap_matrix_axis_bits(VELTDataLayoutColumnMajorMatrix, 0b0101), 0b0101u);
  EXPECT_EQ(element_count_if_packed(make_descriptor(VELTDataLayout2DFirstMajor, {4, 4}, {1, 4})), 16u);
  // half of a matrix
  EXPECT_EQ(element_count_if_packed(make_descriptor(VELTDataLayout2DFirstMajor, {4, 2}, {1, 4})), 0u);
  // Layouts without a pack width give 0, as does a null descriptor.
  for (const auto& [layout, width] : {std::array<size_t, 2>{0x40010, 32}, {0x40011, 64}, {0x40012, 16}, {0x40000, 0}}) {
    const VELTNDArrayDescriptor weights = make_descriptor(static_cast<VELTDataLayout>(layout), {1, 1, 1, 1});
    EXPECT_EQ(weights_pack_width(&weights), width);
  }
  EXPECT_EQ(weights_pack_width(nullptr), 0u);
}

}  // namespace
}  // namespace velt
