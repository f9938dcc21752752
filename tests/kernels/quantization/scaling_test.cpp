// Compares quantization with plain loops that look up the scale of each element.
#include "kernels/quantization/block_quantizer.h"
#include "kernels/quantization/codes.h"
#include "kernels/quantization/expand.h"
#include "kernels/quantization/quantization_kernels.h"
#include "kernels/quantization/scaling.h"
#include "tests/support/each_build.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>

namespace velt {
namespace {

// One generator with a fixed seed feeds the tests below, so a full run repeats the same data. The
// tests share its state: running one alone, or adding a draw before it, changes the data it sees.
std::mt19937 random_numbers(1);
size_t random_below(size_t n) { return random_numbers() % n; }

constexpr VELTDataType float_types[] = {VELTDataTypeFloat16, VELTDataTypeFloat32, VELTDataTypeBFloat16};
constexpr VELTDataType value_types[] = {VELTDataTypeFloat16, VELTDataTypeFloat32, VELTDataTypeBFloat16,
                                        VELTDataTypeInt4, VELTDataTypeUInt4,   VELTDataTypeInt8, VELTDataTypeUInt8};

// A contiguous tensor whose memory ends with its last element.
struct tensor {
  view shape;
  std::unique_ptr<std::byte[]> memory;

  // padding lengthens the last dimension, and shape counts the added elements too. Sizes {2, 5}
  // with padding 1 give strides 6 and 1 and 12 elements.
  tensor(VELTDataType type, const std::vector<size_t>& sizes, size_t padding = 0) {
    shape.data_type = type, shape.rank = sizes.size();
    ptrdiff_t stride = 1;
    for (size_t k = sizes.size(); k-- > 0; stride *= static_cast<ptrdiff_t>(shape.size[k]))
      shape.size[k] = sizes[k] + (k + 1 == sizes.size() ? padding : 0), shape.stride[k] = stride;
    const size_t bytes = *packed_bytes(type, element_count(shape));
    memory = std::make_unique<std::byte[]>(bytes);
    shape.data = memory.get();
    // Outputs get random contents as well, so an element that a function fails to write is
    // unlikely to match. Floating types are then overwritten with multiples of 0.3 from -6 to 6,
    // since random bits could be NaN or infinite.
    for (size_t i = 0; i < bytes; ++i) memory[i] = static_cast<std::byte>(random_below(256));
    if (is_floating(type))
      for (size_t i = 0; i < element_count(shape); ++i) set(i, 0.3f * (float(random_below(41)) - 20));
  }
  void set(size_t i, float x) {
    dispatch_by_type(shape.data_type, [&]<class T>(std::type_identity<T>) {
      if constexpr (std::is_class_v<T> && !std::is_same_v<T, boolean>)
        reinterpret_cast<T*>(memory.get())[i] = from_float<T>(x);
      else if constexpr (std::is_same_v<T, float>) reinterpret_cast<T*>(memory.get())[i] = x;
    });
  }
  // i counts stored elements, padding included. Two 4-bit codes share a byte, so they go through
  // read_code; Int4 codes above 7 stand for negative numbers, 15 for -1.
  float operator[](size_t i) const {
    float value = 0;
    if (element_bits(shape.data_type) == 4) {
      const int code = int(read_code(memory.get(), 4, i));
      return float(shape.data_type == VELTDataTypeInt4 && code > 7 ? code - 16 : code);
    }
    dispatch_by_type(shape.data_type, [&]<class T>(std::type_identity<T>) {
      const T x = reinterpret_cast<const T*>(memory.get())[i];
      if constexpr (std::is_class_v<T>) value = to_float(x);
      else value = float(x);
    });
    return value;
  }
};

// Returns x rounded to a type.
float round_to_type(VELTDataType type, float x) {
  return type == VELTDataTypeFloat16 ? to_float(to_half(x)) : type == VELTDataTypeBFloat16 ? to_float(to_bf16(x)) : x;
}

// Random sizes and block sizes. `block_of` returns the index of the block that contains an element.
struct blocked_shape {
  std::vector<size_t> sizes, block_counts;
  // A size of 0 makes the whole dimension one block; entries beyond the rank stay 0.
  block_sizes blocks{};

  blocked_shape() {
    size_t max_elements = 4000;
    // No size exceeds the max_elements left, so the product stays within 4000 and the next bound
    // is at least 1. After a size of 1000, for example, 4 remain.
    for (size_t k = random_below(5); k-- > 0; max_elements /= sizes.back())
      sizes.push_back(1 + random_below(std::min(max_elements, random_below(6) ? 9 : max_elements)));
    for (size_t k = 0; k < sizes.size(); ++k) {
      // A block may be longer than its dimension or not divide it, so short last blocks occur:
      // size 9 with blocks of 4 has three, the last with one element.
      blocks[k] = random_below(3) == 0 ? 0 : random_below(2) ? 1 : 1 + random_below(random_below(2) ? 40 : 4);
      block_counts.push_back(count_blocks(sizes[k], blocks[k]));
    }
  }
  // Peels off coordinates from the last dimension to the first. With sizes {4, 6} and blocks {2,
  // 2}, element 15 is row 2, column 3: column block 1, plus row block 1 times 3 blocks per row,
  // gives block 4.
  size_t block_of(size_t element) const {
    size_t block = 0, stride = 1;
    for (size_t k = sizes.size(); k-- > 0; element /= sizes[k], stride *= block_counts[k])
      if (blocks[k]) block += element % sizes[k] / blocks[k] * stride;
    return block;
  }
};

TEST(Dequantize, GivesEveryElementItsOwnBlock) {
  for (int round = 0; round < 2000; ++round) {
    const blocked_shape shape;
    const VELTDataType in = value_types[random_below(7)], out = float_types[random_below(3)];
    const bool is_nibble = element_bits(in) == 4, has_table = is_nibble && random_below(4) == 0;
    const size_t padding = is_nibble && !shape.sizes.empty() ? random_below(2) : 0;
    const tensor codes(in, shape.sizes, padding), table(float_types[random_below(3)], {16});
    tensor result(out, shape.sizes);
    // Empty sizes make a tensor of rank 0, whose single value applies to all blocks.
    const std::vector<size_t> single_value;
    const tensor scale(float_types[random_below(3)], random_below(4) ? shape.block_counts : single_value);
    const tensor zero(value_types[random_below(7)], random_below(4) ? shape.block_counts : single_value);
    const bool has_zero = random_below(3) != 0, adds = is_nibble && random_below(3) == 0;
    ASSERT_EQ(dequantize({result.shape, codes.shape, scale.shape, has_zero ? zero.shape : view{},
                          has_table ? table.shape : view{}, shape.blocks, adds}), 0);
    for (size_t i = 0; i < element_count(result.shape); ++i) {
      // Codes with padding have longer rows than the result. With rows of 5 and padding 1, element
      // 7 lies in row 1, so its code has index 8.
      const size_t block = shape.block_of(i), code_index = padding ? i + i / shape.sizes.back() * padding : i;
      const float s = scale[element_count(scale.shape) == 1 ? 0 : block];
      const float z = has_zero ? zero[element_count(zero.shape) == 1 ? 0 : block] : 0;
      const float x = has_table ? table[read_code(codes.memory.get(), 4, code_index)] : codes[code_index],
                  product = x * s;
      // The comparison is exact, so the order of operations matters: with adds the zero point is
      // added after scaling, otherwise it is subtracted before. For x = 3, z = 1 and s = 2 that
      // gives 7 or 4. Rounding to the output type comes last.
      ASSERT_EQ(result[i], round_to_type(out, adds ? product + z : (x - z) * s)) << round << " " << i;
    }
  }
}

TEST(Dequantize, RefusesWhatDoesNotFit) {
  const tensor codes(VELTDataTypeInt8, {4, 6}), scale(VELTDataTypeFloat32, {2, 3}), integers(VELTDataTypeInt32, {2, 3});
  const tensor out(VELTDataTypeFloat32, {4, 6}), other_shape(VELTDataTypeFloat32, {6, 4}),
      table(VELTDataTypeFloat32, {16});
  const block_sizes blocks{2, 2}, finer{2, 1};
  // The baseline: 4 x 6 codes in blocks of 2 x 2 need 2 x 3 scales. It must be accepted, or the
  // refusals below would prove nothing.
  const dequantizer valid{out.shape, codes.shape, scale.shape, {}, {}, blocks, false};
  EXPECT_EQ(dequantize(valid), 0);
  const auto is_rejected = [&](auto modify) {
    dequantizer modified = valid;
    modify(modified);
    return dequantize(modified) == -1;
  };
  EXPECT_TRUE(is_rejected([&](dequantizer& w) { w.block_shape = finer; }));
  EXPECT_TRUE(is_rejected([&](dequantizer& w) { w.out = other_shape.shape; }));
  EXPECT_TRUE(is_rejected([&](dequantizer& w) { w.out = integers.shape; }));
  EXPECT_TRUE(is_rejected([&](dequantizer& w) { w.scale = integers.shape; }));
  EXPECT_TRUE(is_rejected([&](dequantizer& w) { w.zero_point = integers.shape; }));
  EXPECT_TRUE(is_rejected([&](dequantizer& w) { w.table = table.shape; }));
  // The scale is required, unlike the zero point and the table, which valid leaves empty.
  EXPECT_TRUE(is_rejected([&](dequantizer& w) { w.scale.data = nullptr; }));
}

TEST(Quantize, RoundsToBytes) {
  for (int round = 0; round < 500; ++round) {
    const blocked_shape shape;
    const VELTDataType type = random_below(2) ? VELTDataTypeInt8 : VELTDataTypeUInt8;
    const size_t strides[] = {1 + random_below(2), 1 + random_below(2)};  // elements may be strided
    // An extra innermost dimension spaces the elements out. Once the rank is lowered below, the
    // remaining strides still step over it, so element i lies at i * strides[0] or i * strides[1]
    // in memory.
    const auto with_inner_dimension = [&](size_t size) {
      std::vector<size_t> sizes = shape.sizes;
      sizes.push_back(size);
      return sizes;
    };
    tensor in(float_types[random_below(3)], with_inner_dimension(strides[0])),
        codes(type, with_inner_dimension(strides[1]));
    --in.shape.rank, --codes.shape.rank;
    tensor scale(float_types[random_below(3)], shape.block_counts);
    const tensor zero(type, shape.block_counts);
    // Replaces the random scales, which could be 0 or negative, with values that are exact in the
    // three float types.
    for (size_t i = 0; i < element_count(scale.shape); ++i) scale.set(i, 0.0625f * float(1 + random_below(4)));
    ASSERT_EQ(quantize({codes.shape, in.shape, scale.shape, zero.shape, shape.blocks}), 0);
    for (size_t i = 0; i < element_count(in.shape); ++i) {
      const size_t block = shape.block_of(i);
      // Multiplies by the reciprocal, since dividing by 0.1875 could round differently. The zero
      // point is added before rounding, which decides ties: 2.5 + 1 rounds to 4, whereas rounding
      // 2.5 first would give 3.
      const float code = std::nearbyint(in[i * strides[0]] * (1 / scale[block]) + zero[block]);
      const float min_code = type == VELTDataTypeInt8 ? -128 : 0;
      ASSERT_EQ(codes[i * strides[1]], std::clamp(code, min_code, min_code + 255));
    }
  }
}

TEST(Quantize, IsTheSameForAnyNumberOfThreads) {
  const std::vector<size_t> sizes = {601, 420};
  // 601 rows in blocks of 32 make 19 blocks, the last with 25 rows.
  const tensor in(VELTDataTypeFloat32, sizes), scale(VELTDataTypeFloat32, {19}),
      single_threaded(VELTDataTypeInt8, sizes), multi_threaded(VELTDataTypeInt8, sizes);
  ASSERT_EQ(quantize({single_threaded.shape, in.shape, scale.shape, {}, {32, 0}}), 0);
  ASSERT_EQ(quantize({multi_threaded.shape, in.shape, scale.shape, {}, {32, 0}}, 0), 0);
  EXPECT_EQ(std::memcmp(single_threaded.memory.get(), multi_threaded.memory.get(), 601 * 420), 0);
}

// Every value is restored to the nearest of the 16 values of its block, even if codes share bytes with other rows.
TEST(QuantizeBlocks, StaysWithinHalfAStep) {
  for (int round = 0; round < 1000; ++round) {
    std::vector<size_t> sizes(1 + random_below(3));
    for (size_t& size : sizes) size = 1 + random_below(random_below(4) ? 7 : 600 / sizes.size() / sizes.size());
    // Padding can give rows an odd number of codes, so a row may start in the middle of a byte.
    const size_t axis = random_below(sizes.size()), padding = random_below(3);
    const uint64_t block = random_below(4) ? 1 + random_below(20) : 0;
    std::vector<size_t> counts = sizes;
    counts[axis] = count_blocks(sizes[axis], block);
    const VELTDataType type = float_types[random_below(3)];
    const tensor in(type, sizes), scale(type, counts), zero(type, counts);
    tensor codes(VELTDataTypeUInt4, sizes, padding), restored(VELTDataTypeFloat32, sizes);
    ASSERT_EQ(quantize_blocks({codes.shape, scale.shape, zero.shape, in.shape, {}, axis, block}), 0);
    block_sizes blocks;
    blocks.fill(1), blocks[axis] = block;
    ASSERT_EQ(dequantize({restored.shape, codes.shape, scale.shape, zero.shape, {}, blocks, true}), 0);
    // Inputs lie between -6 and 6, and 16 codes leave 15 steps of at most 12 / 15 = 0.8, so half a
    // step is 0.4. The rest of the tolerance covers rounding, which is coarser in bfloat16.
    for (size_t i = 0; i < element_count(in.shape); ++i)
      ASSERT_NEAR(restored[i], in[i], 0.41f + (type == VELTDataTypeBFloat16 ? 0.05f : 0.005f)) << round << " " << i;
  }
}

TEST(QuantizeBlocks, FollowsItsRulesForTies) {
  tensor in(VELTDataTypeFloat32, {10}), codes(VELTDataTypeUInt4, {10});
  const tensor scale(VELTDataTypeFloat32, {2}), zero(VELTDataTypeFloat32, {2}), table(VELTDataTypeFloat32, {16});
  const float values[] = {0, 0.5, 1.5, 2.5, 3.5, 4, 5, 15, 7, 7};
  for (size_t i = 0; i < 10; ++i) in.set(i, values[i]);
  // The first block spans 0 to 15, so its scale is 1 and the values are their own codes before
  // rounding. The other two values form a partial block.
  ASSERT_EQ(quantize_blocks({codes.shape, scale.shape, zero.shape, in.shape, {}, 0, 8}), 0);
  // Ties to even in a full block; equal values have code 0.
  const float expected[] = {0, 0, 2, 2, 4, 4, 5, 15, 0, 0};
  for (size_t i = 0; i < 10; ++i) EXPECT_EQ(codes[i], expected[i]) << i;
  EXPECT_TRUE(scale[0] == 1 && scale[1] == 0 && zero[1] == 7);
  const tensor single_scale(VELTDataTypeFloat32, {1}), single_zero(VELTDataTypeFloat32, {1});
  // One block of 16 covers the ten values and is partial, so 0.5 and 2.5 now become 1 and 3
  // instead of 0 and 2.
  ASSERT_EQ(quantize_blocks({codes.shape, single_scale.shape, single_zero.shape, in.shape, {}, 0, 16}), 0);
  const float rounded_away[] = {0, 1, 2, 3, 4, 4, 5, 15, 7, 7};         // ties away from zero in a partial block
  for (size_t i = 0; i < 10; ++i) EXPECT_EQ(codes[i], rounded_away[i]) << i;
  // The nearest entry of a table, or the lower one of two equally near entries.
  tensor ascending(VELTDataTypeFloat32, {16});
  for (size_t i = 0; i < 16; ++i) ascending.set(i, float(i) / 8 - 1);
  const float signed_values[] = {-2, 2, 0, 0.125, 0.13, -0.125, 0, 0, 0, 0};
  for (size_t i = 0; i < 10; ++i) in.set(i, signed_values[i]);
  // The expected codes agree with a scale of 2: 0.125 / 2 = 0.0625 lies midway between entries 8
  // and 9 and takes 8, 0.13 takes 9, and 2 / 2 = 1 exceeds the last entry and takes 15.
  ASSERT_EQ(quantize_blocks({codes.shape, scale.shape, {}, in.shape, ascending.shape, 0, 8}), 0);
  const float nearest_entries[] = {0, 15, 8, 8, 9, 7, 8, 8, 0, 0};      // a block of zeros has codes 0
  for (size_t i = 0; i < 10; ++i) EXPECT_EQ(codes[i], nearest_entries[i]) << i;
}

TEST(Depalettize, LooksUpTheTableOfEachBlock) {
  constexpr VELTDataType widths[] = {VELTDataTypeUInt1, VELTDataTypeUInt2, VELTDataTypeUInt3,
                                     VELTDataTypeUInt4, VELTDataTypeUInt6, VELTDataTypeUInt8};
  constexpr VELTDataType entry_types[] = {VELTDataTypeFloat32, VELTDataTypeFloat16, VELTDataTypeInt8};
  for (int round = 0; round < 1000; ++round) {
    const size_t bits = element_bits(widths[round % 6]), vector_size = 1 + random_below(4);
    const VELTDataType type = entry_types[random_below(3)];
    std::vector<size_t> sizes(1 + random_below(3)), blocks;
    for (size_t& size : sizes) {
      // Here blocks holds the number of blocks in each dimension, not their length, and sizes are
      // multiples of it.
      blocks.push_back(1 + random_below(3));
      size = blocks.back() * (1 + random_below(random_below(3) ? 5 : 300 / sizes.size() / sizes.size()));
    }
    const tensor indices(widths[round % 6], sizes);
    std::vector<size_t> table_sizes = blocks, out_sizes = sizes;
    // After the block dimensions, the table has one for its 2^bits entries and one for the vector
    // elements. An index yields vector_size outputs, which lengthens the last dimension.
    table_sizes.insert(table_sizes.end(), {size_t{1} << bits, vector_size}), out_sizes.back() *= vector_size;
    const tensor table(type, table_sizes), out(type, out_sizes);
    ASSERT_EQ(depalettize(out.shape, indices.shape, table.shape), 0);
    for (size_t i = 0; i < element_count(out.shape); ++i) {
      size_t block = 0, stride = 1, remaining = i / vector_size;
      for (size_t k = sizes.size(); k-- > 0; remaining /= sizes[k], stride *= blocks[k])
        block += remaining % sizes[k] / (sizes[k] / blocks[k]) * stride;
      const size_t entry = read_code(indices.memory.get(), unsigned(bits), i / vector_size);
      // Tables lie one after another. With 2-bit indices and vectors of 2, block 1, entry 3 and
      // component 1 give (4 + 3) * 2 + 1 = 15.
      ASSERT_EQ(out[i], table[((block << bits) + entry) * vector_size + i % vector_size]) << round << " " << i;
    }
  }
}

TEST(ExpandSparse, NeedsAValueForEveryBit) {
  const tensor values(VELTDataTypeUInt4, {3}), out(VELTDataTypeUInt4, {5});
  // The low nibble comes first, so the values are 1, 2 and 3.
  values.memory[0] = std::byte{0x21}, values.memory[1] = std::byte{0x03};
  // Bits count from the lowest: 0x0b selects elements 0, 1 and 3, and 0x1b also element 4, one
  // more than there are values. 0xeb agrees with 0x0b in the first five bits and differs only
  // beyond them.
  const uint8_t three_bits = 0x0b, four_bits = 0x1b, padding_bits = 0xeb;
  ASSERT_EQ(expand_sparse(out.shape, values.shape, &three_bits, 1), 0);
  const float expected[] = {1, 2, 0, 3, 0};
  for (size_t i = 0; i < 5; ++i) EXPECT_EQ(out[i], expected[i]);
  EXPECT_EQ(expand_sparse(out.shape, values.shape, &padding_bits, 1), 0);  // set bits beyond the last element
  EXPECT_EQ(expand_sparse(out.shape, values.shape, &four_bits, 1), -1);
  EXPECT_EQ(expand_sparse(out.shape, values.shape, &three_bits, 0), -1);
}

TEST(Codes, AreTheSameInAllBuilds) {
  for (const code_kernels* build : test::get_runnable_tables(code_kernel_table))
    for (unsigned bits = 1; bits < 8; ++bits)
      for (size_t n = 0; n < 200; n += 1 + random_below(9)) {
        const size_t first = random_below(17);
        // Just enough bytes for the codes: 3 skipped and 5 read codes of 3 bits take 24 bits, or 3
        // bytes. A kernel that reads further leaves the allocation.
        const tensor codes(VELTDataTypeUInt8, {((first + n) * bits + 7) / 8});
        const auto indices = std::make_unique<uint8_t[]>(n);
        build->unpack_to_bytes(bits, codes.memory.get(), first, n, indices.get());
        for (size_t i = 0; i < n; ++i) ASSERT_EQ(indices[i], read_code(codes.memory.get(), bits, first + i));
        // size is the base-2 logarithm of the entry's bytes, so entries have 1, 2 and 4 bytes.
        for (size_t size = 0; size < 3; ++size) {
          const size_t entry = size_t{1} << size;
          const tensor table(VELTDataTypeUInt8, {entry << bits});
          const auto looked_up = std::make_unique<std::byte[]>(n * entry);
          build->look_up_entries[size](looked_up.get(), indices.get(), n, table.memory.get(), size_t{1} << bits);
          for (size_t i = 0; i < n; ++i)
            ASSERT_EQ(std::memcmp(&looked_up[i * entry], &table.memory[indices[i] * entry], entry), 0);
        }
      }
}

// The public functions use the build for this processor. All other builds must return the same bits.
TEST(Scaling, IsTheSameInAllBuilds) {
  const auto tables = test::get_runnable_tables(code_kernel_table);
  for (int round = 0; round < 400; ++round) {
    const size_t lengths[] = {1, 16 + random_below(40), 32, 32 * (2 + random_below(80))},
                 length = lengths[random_below(4)];
    // n stays within 7000, the length of the bounds arrays below; one round in twenty may go that
    // far.
    const size_t n = 1 + random_below(round % 20 ? 150 : 7000), float_type = random_below(3), type = random_below(5),
                 first = random_below(4);
    const tensor scale(VELTDataTypeFloat32, {n}), zero(VELTDataTypeFloat32, {n}), in(VELTDataTypeFloat32, {n});
    const block_scales scales{length, static_cast<const float*>(scale.shape.data),
                              static_cast<const float*>(zero.shape.data)};
    const tensor nibbles(VELTDataTypeUInt8, {(first + n + 1) / 2});
    nibble_values code_values{{}, random_below(2) == 0};
    for (float& x : code_values.values) x = float(random_below(100)) / 8;
    const size_t width = 1 + random_below(n), rows = n / width;
    std::vector<std::vector<std::byte>> results;
    for (const code_kernels* build : tables) {
      // Holds 30 bytes per element: 4 each for the first three kernels, 1 each for the two kinds
      // of codes and 4 for each of four bounds. Zeros fill what a kernel leaves unwritten, so the
      // gaps compare equal.
      std::vector<std::byte> output(30 * n);
      build->dequantize[float_type][type](output.data(), in.memory.get(), n, scales);
      build->dequantize_nibbles[float_type](output.data() + 4 * n, nibbles.memory.get(), first, n, scales, code_values);
      build->quantize[type % 2][1](output.data() + 8 * n, in.memory.get(), n, scales);
      auto* const codes = reinterpret_cast<uint8_t*>(output.data() + 12 * n);
      build->quantize_nibbles[type % 2][float_type](codes, in.memory.get(), n, scales);
      build->quantize_by_thresholds[float_type](codes + n, in.memory.get(), n, scales, code_values.values);
      float bounds[4][7000];
      build->find_block_bounds[float_type](in.memory.get(), width, rows, bounds[0], bounds[1]);
      build->find_column_bounds[float_type](in.memory.get(), width, rows, ptrdiff_t(width), bounds[2], bounds[3]);
      // The first two arrays have a value per row, the others one per column; the rest of bounds
      // is uninitialized and must not be copied.
      for (size_t i = 0; i < 4; ++i)
        std::memcpy(output.data() + (14 + 4 * i) * n, bounds[i], (i < 2 ? rows : width) * sizeof(float));
      results.push_back(std::move(output));
    }
    // Comparing bytes rather than floats lets NaNs with the same bits match and tells 0 from -0.
    for (const auto& build_results : results) ASSERT_EQ(build_results, results[0]) << round;
  }
}

}  // namespace
}  // namespace velt
