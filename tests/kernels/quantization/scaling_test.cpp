// Codes and blocks against plain loops that find each element's own scale.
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

std::mt19937 random_numbers(1);
size_t below(size_t n) { return random_numbers() % n; }

constexpr VELTDataType floats[] = {VELTDataTypeFloat16, VELTDataTypeFloat32, VELTDataTypeBFloat16};
constexpr VELTDataType numbers[] = {VELTDataTypeFloat16, VELTDataTypeFloat32, VELTDataTypeBFloat16, VELTDataTypeInt4,
                                    VELTDataTypeUInt4,   VELTDataTypeInt8,    VELTDataTypeUInt8};

// A packed tensor, whose memory ends with its last element.
struct tensor {
  view shape;
  std::unique_ptr<std::byte[]> memory;

  tensor(VELTDataType type, const std::vector<size_t>& sizes, size_t padding = 0) {
    shape.data_type = type, shape.rank = sizes.size();
    ptrdiff_t stride = 1;
    for (size_t k = sizes.size(); k-- > 0; stride *= static_cast<ptrdiff_t>(shape.size[k]))
      shape.size[k] = sizes[k] + (k + 1 == sizes.size() ? padding : 0), shape.stride[k] = stride;
    const size_t bytes = *packed_bytes(type, element_count(shape));
    memory = std::make_unique<std::byte[]>(bytes);
    shape.data = memory.get();
    for (size_t i = 0; i < bytes; ++i) memory[i] = static_cast<std::byte>(below(256));
    if (is_floating(type)) for (size_t i = 0; i < element_count(shape); ++i) set(i, 0.3f * (float(below(41)) - 20));
  }
  void set(size_t i, float x) {
    with_type(shape.data_type, [&]<class T>(std::type_identity<T>) {
      if constexpr (std::is_class_v<T> && !std::is_same_v<T, boolean>)
        reinterpret_cast<T*>(memory.get())[i] = from_float<T>(x);
      else if constexpr (std::is_same_v<T, float>) reinterpret_cast<T*>(memory.get())[i] = x;
    });
  }
  float operator[](size_t i) const {
    float value = 0;
    if (element_bits(shape.data_type) == 4) {
      const int code = int(read_code(memory.get(), 4, i));
      return float(shape.data_type == VELTDataTypeInt4 && code > 7 ? code - 16 : code);
    }
    with_type(shape.data_type, [&]<class T>(std::type_identity<T>) {
      const T x = reinterpret_cast<const T*>(memory.get())[i];
      if constexpr (std::is_class_v<T>) value = to_float(x);
      else value = float(x);
    });
    return value;
  }
};

// What x becomes in a type.
float stored(VELTDataType type, float x) {
  return type == VELTDataTypeFloat16 ? to_float(to_half(x)) : type == VELTDataTypeBFloat16 ? to_float(to_bf16(x)) : x;
}

// Any sizes and blocks, and the number of the block that an element belongs to.
struct blocked_shape {
  std::vector<size_t> sizes, counts;
  block_sizes blocks{};

  blocked_shape() {
    size_t room = 4000;
    for (size_t k = below(5); k-- > 0; room /= sizes.back())
      sizes.push_back(1 + below(std::min(room, below(6) ? 9 : room)));
    for (size_t k = 0; k < sizes.size(); ++k) {
      blocks[k] = below(3) == 0 ? 0 : below(2) ? 1 : 1 + below(below(2) ? 40 : 4);
      counts.push_back(count_blocks(sizes[k], blocks[k]));
    }
  }
  size_t block_of(size_t element) const {
    size_t block = 0, step = 1;
    for (size_t k = sizes.size(); k-- > 0; element /= sizes[k], step *= counts[k])
      if (blocks[k]) block += element % sizes[k] / blocks[k] * step;
    return block;
  }
};

TEST(Dequantize, GivesEveryElementItsOwnBlock) {
  for (int round = 0; round < 2000; ++round) {
    const blocked_shape shape;
    const VELTDataType in = numbers[below(7)], out = floats[below(3)];
    const bool is_nibble = element_bits(in) == 4, has_table = is_nibble && below(4) == 0;
    const size_t padding = is_nibble && !shape.sizes.empty() ? below(2) : 0;
    const tensor codes(in, shape.sizes, padding), table(floats[below(3)], {16});
    tensor result(out, shape.sizes);
    const std::vector<size_t> one;
    const tensor scale(floats[below(3)], below(4) ? shape.counts : one);
    const tensor zero(numbers[below(7)], below(4) ? shape.counts : one);
    const bool has_zero = below(3) != 0, adds = is_nibble && below(3) == 0;
    ASSERT_EQ(dequantize({result.shape, codes.shape, scale.shape, has_zero ? zero.shape : view{},
                          has_table ? table.shape : view{}, shape.blocks, adds}), 0);
    for (size_t i = 0; i < element_count(result.shape); ++i) {
      const size_t block = shape.block_of(i), at = padding ? i + i / shape.sizes.back() * padding : i;
      const float s = scale[element_count(scale.shape) == 1 ? 0 : block];
      const float z = has_zero ? zero[element_count(zero.shape) == 1 ? 0 : block] : 0;
      const float x = has_table ? table[read_code(codes.memory.get(), 4, at)] : codes[at], product = x * s;
      ASSERT_EQ(result[i], stored(out, adds ? product + z : (x - z) * s)) << round << " " << i;
    }
  }
}

TEST(Dequantize, RefusesWhatDoesNotFit) {
  const tensor codes(VELTDataTypeInt8, {4, 6}), scale(VELTDataTypeFloat32, {2, 3}), whole(VELTDataTypeInt32, {2, 3});
  const tensor out(VELTDataTypeFloat32, {4, 6}), other(VELTDataTypeFloat32, {6, 4}), table(VELTDataTypeFloat32, {16});
  const block_sizes blocks{2, 2}, finer{2, 1};
  const dequantizer good{out.shape, codes.shape, scale.shape, {}, {}, blocks, false};
  EXPECT_EQ(dequantize(good), 0);
  const auto is_refused = [&](auto change) {
    dequantizer work = good;
    change(work);
    return dequantize(work) == -1;
  };
  EXPECT_TRUE(is_refused([&](dequantizer& w) { w.blocks = finer; }));
  EXPECT_TRUE(is_refused([&](dequantizer& w) { w.out = other.shape; }));
  EXPECT_TRUE(is_refused([&](dequantizer& w) { w.out = whole.shape; }));
  EXPECT_TRUE(is_refused([&](dequantizer& w) { w.scale = whole.shape; }));
  EXPECT_TRUE(is_refused([&](dequantizer& w) { w.zero = whole.shape; }));
  EXPECT_TRUE(is_refused([&](dequantizer& w) { w.table = table.shape; }));
  EXPECT_TRUE(is_refused([&](dequantizer& w) { w.scale.data = nullptr; }));
}

TEST(Quantize, RoundsToBytes) {
  for (int round = 0; round < 500; ++round) {
    const blocked_shape shape;
    const VELTDataType type = below(2) ? VELTDataTypeInt8 : VELTDataTypeUInt8;
    const size_t steps[] = {1 + below(2), 1 + below(2)};          // elements may lie apart
    const auto wide = [&](size_t step) {
      std::vector<size_t> sizes = shape.sizes;
      sizes.push_back(step);
      return sizes;
    };
    tensor in(floats[below(3)], wide(steps[0])), codes(type, wide(steps[1]));
    --in.shape.rank, --codes.shape.rank;
    tensor scale(floats[below(3)], shape.counts);
    const tensor zero(type, shape.counts);
    for (size_t i = 0; i < element_count(scale.shape); ++i) scale.set(i, 0.0625f * float(1 + below(4)));
    ASSERT_EQ(quantize({codes.shape, in.shape, scale.shape, zero.shape, shape.blocks}), 0);
    for (size_t i = 0; i < element_count(in.shape); ++i) {
      const size_t block = shape.block_of(i);
      const float code = std::nearbyint(in[i * steps[0]] * (1 / scale[block]) + zero[block]);
      const float least = type == VELTDataTypeInt8 ? -128 : 0;
      ASSERT_EQ(codes[i * steps[1]], std::clamp(code, least, least + 255));
    }
  }
}

TEST(Quantize, IsTheSameForAnyNumberOfThreads) {
  const std::vector<size_t> sizes = {601, 420};
  const tensor in(VELTDataTypeFloat32, sizes), scale(VELTDataTypeFloat32, {19}), one(VELTDataTypeInt8, sizes),
      all(VELTDataTypeInt8, sizes);
  ASSERT_EQ(quantize({one.shape, in.shape, scale.shape, {}, {32, 0}}), 0);
  ASSERT_EQ(quantize({all.shape, in.shape, scale.shape, {}, {32, 0}}, 0), 0);
  EXPECT_EQ(std::memcmp(one.memory.get(), all.memory.get(), 601 * 420), 0);
}

// Every value comes back as the nearest of the 16 that its block has, also where codes share bytes with other rows.
TEST(QuantizeBlocks, StaysWithinHalfAStep) {
  for (int round = 0; round < 1000; ++round) {
    std::vector<size_t> sizes(1 + below(3));
    for (size_t& size : sizes) size = 1 + below(below(4) ? 7 : 600 / sizes.size() / sizes.size());
    const size_t axis = below(sizes.size()), padding = below(3);
    const uint64_t block = below(4) ? 1 + below(20) : 0;
    std::vector<size_t> counts = sizes;
    counts[axis] = count_blocks(sizes[axis], block);
    const VELTDataType type = floats[below(3)];
    const tensor in(type, sizes), scale(type, counts), zero(type, counts);
    tensor codes(VELTDataTypeUInt4, sizes, padding), back(VELTDataTypeFloat32, sizes);
    ASSERT_EQ(quantize_blocks({codes.shape, scale.shape, zero.shape, in.shape, {}, axis, block}), 0);
    block_sizes blocks;
    blocks.fill(1), blocks[axis] = block;
    ASSERT_EQ(dequantize({back.shape, codes.shape, scale.shape, zero.shape, {}, blocks, true}), 0);
    for (size_t i = 0; i < element_count(in.shape); ++i)
      ASSERT_NEAR(back[i], in[i], 0.41f + (type == VELTDataTypeBFloat16 ? 0.05f : 0.005f)) << round << " " << i;
  }
}

TEST(QuantizeBlocks, FollowsItsRulesForTies) {
  tensor in(VELTDataTypeFloat32, {10}), codes(VELTDataTypeUInt4, {10});
  const tensor scale(VELTDataTypeFloat32, {2}), zero(VELTDataTypeFloat32, {2}), table(VELTDataTypeFloat32, {16});
  const float values[] = {0, 0.5, 1.5, 2.5, 3.5, 4, 5, 15, 7, 7};
  for (size_t i = 0; i < 10; ++i) in.set(i, values[i]);
  ASSERT_EQ(quantize_blocks({codes.shape, scale.shape, zero.shape, in.shape, {}, 0, 8}), 0);
  const float expected[] = {0, 0, 2, 2, 4, 4, 5, 15, 0, 0};             // even in a whole block; equal values are 0
  for (size_t i = 0; i < 10; ++i) EXPECT_EQ(codes[i], expected[i]) << i;
  EXPECT_TRUE(scale[0] == 1 && scale[1] == 0 && zero[1] == 7);
  const tensor one(VELTDataTypeFloat32, {1}), least(VELTDataTypeFloat32, {1});
  ASSERT_EQ(quantize_blocks({codes.shape, one.shape, least.shape, in.shape, {}, 0, 16}), 0);
  const float away[] = {0, 1, 2, 3, 4, 4, 5, 15, 7, 7};                 // away from zero in a cut one
  for (size_t i = 0; i < 10; ++i) EXPECT_EQ(codes[i], away[i]) << i;
  // The nearest entry of a table, the lower one between two.
  tensor ascending(VELTDataTypeFloat32, {16});
  for (size_t i = 0; i < 16; ++i) ascending.set(i, float(i) / 8 - 1);
  const float signs[] = {-2, 2, 0, 0.125, 0.13, -0.125, 0, 0, 0, 0};
  for (size_t i = 0; i < 10; ++i) in.set(i, signs[i]);
  ASSERT_EQ(quantize_blocks({codes.shape, scale.shape, {}, in.shape, ascending.shape, 0, 8}), 0);
  const float nearest[] = {0, 15, 8, 8, 9, 7, 8, 8, 0, 0};              // a block of zeros has codes 0
  for (size_t i = 0; i < 10; ++i) EXPECT_EQ(codes[i], nearest[i]) << i;
}

TEST(Depalettize, LooksUpTheTableOfEachBlock) {
  constexpr VELTDataType widths[] = {VELTDataTypeUInt1, VELTDataTypeUInt2, VELTDataTypeUInt3,
                                     VELTDataTypeUInt4, VELTDataTypeUInt6, VELTDataTypeUInt8};
  constexpr VELTDataType entries[] = {VELTDataTypeFloat32, VELTDataTypeFloat16, VELTDataTypeInt8};
  for (int round = 0; round < 1000; ++round) {
    const size_t bits = element_bits(widths[round % 6]), vector = 1 + below(4);
    const VELTDataType type = entries[below(3)];
    std::vector<size_t> sizes(1 + below(3)), blocks;
    for (size_t& size : sizes) {
      blocks.push_back(1 + below(3));
      size = blocks.back() * (1 + below(below(3) ? 5 : 300 / sizes.size() / sizes.size()));
    }
    const tensor indices(widths[round % 6], sizes);
    std::vector<size_t> tables = blocks, wide = sizes;
    tables.insert(tables.end(), {size_t{1} << bits, vector}), wide.back() *= vector;
    const tensor table(type, tables), out(type, wide);
    ASSERT_EQ(depalettize(out.shape, indices.shape, table.shape), 0);
    for (size_t i = 0; i < element_count(out.shape); ++i) {
      size_t block = 0, step = 1, rest = i / vector;
      for (size_t k = sizes.size(); k-- > 0; rest /= sizes[k], step *= blocks[k])
        block += rest % sizes[k] / (sizes[k] / blocks[k]) * step;
      const size_t entry = read_code(indices.memory.get(), unsigned(bits), i / vector);
      ASSERT_EQ(out[i], table[((block << bits) + entry) * vector + i % vector]) << round << " " << i;
    }
  }
}

TEST(ExpandSparse, NeedsAValueForEveryBit) {
  const tensor values(VELTDataTypeUInt4, {3}), out(VELTDataTypeUInt4, {5});
  values.memory[0] = std::byte{0x21}, values.memory[1] = std::byte{0x03};
  const uint8_t three = 0x0b, four = 0x1b, beyond = 0xeb;
  ASSERT_EQ(expand_sparse(out.shape, values.shape, &three, 1), 0);
  const float expected[] = {1, 2, 0, 3, 0};
  for (size_t i = 0; i < 5; ++i) EXPECT_EQ(out[i], expected[i]);
  EXPECT_EQ(expand_sparse(out.shape, values.shape, &beyond, 1), 0);      // bits without an element
  EXPECT_EQ(expand_sparse(out.shape, values.shape, &four, 1), -1);
  EXPECT_EQ(expand_sparse(out.shape, values.shape, &three, 0), -1);
}

TEST(Codes, AreTheSameInAllBuilds) {
  for (const code_kernels* build : test::each_build(code_kernel_table))
    for (unsigned bits = 1; bits < 8; ++bits)
      for (size_t n = 0; n < 200; n += 1 + below(9)) {
        const size_t first = below(17);
        const tensor codes(VELTDataTypeUInt8, {((first + n) * bits + 7) / 8});
        const auto indices = std::make_unique<uint8_t[]>(n);
        build->unpack(bits, codes.memory.get(), first, n, indices.get());
        for (size_t i = 0; i < n; ++i) ASSERT_EQ(indices[i], read_code(codes.memory.get(), bits, first + i));
        for (size_t size = 0; size < 3; ++size) {
          const size_t entry = size_t{1} << size;
          const tensor table(VELTDataTypeUInt8, {entry << bits});
          const auto found = std::make_unique<std::byte[]>(n * entry);
          build->look_up[size](found.get(), indices.get(), n, table.memory.get(), size_t{1} << bits);
          for (size_t i = 0; i < n; ++i)
            ASSERT_EQ(std::memcmp(&found[i * entry], &table.memory[indices[i] * entry], entry), 0);
        }
      }
}

// The walk uses the build of this processor; the others give the same.
TEST(Scaling, IsTheSameInAllBuilds) {
  const auto tables = test::each_build(code_kernel_table);
  for (int round = 0; round < 400; ++round) {
    const size_t lengths[] = {1, 16 + below(40), 32, 32 * (2 + below(80))}, length = lengths[below(4)];
    const size_t n = 1 + below(round % 20 ? 150 : 7000), result = below(3), type = below(5), first = below(4);
    const tensor scale(VELTDataTypeFloat32, {n}), zero(VELTDataTypeFloat32, {n}), in(VELTDataTypeFloat32, {n});
    const block_scales by{length, static_cast<const float*>(scale.shape.data),
                          static_cast<const float*>(zero.shape.data)};
    const tensor nibbles(VELTDataTypeUInt8, {(first + n + 1) / 2});
    nibble_values numbers_behind{{}, below(2) == 0};
    for (float& x : numbers_behind.numbers) x = float(below(100)) / 8;
    const size_t width = 1 + below(n), rows = n / width;
    std::vector<std::vector<std::byte>> results;
    for (const code_kernels* build : tables) {
      std::vector<std::byte> all(30 * n);
      build->scale[result][type](all.data(), in.memory.get(), n, by);
      build->dequantize_nibbles[result](all.data() + 4 * n, nibbles.memory.get(), first, n, by, numbers_behind);
      build->quantize[type % 2][1](all.data() + 8 * n, in.memory.get(), n, by);
      auto* const found = reinterpret_cast<uint8_t*>(all.data() + 12 * n);
      build->quantize_nibbles[type % 2][result](found, in.memory.get(), n, by);
      build->quantize_by_thresholds[result](found + n, in.memory.get(), n, by, numbers_behind.numbers);
      float bounds[4][7000];
      build->row_bounds[result](in.memory.get(), width, rows, bounds[0], bounds[1]);
      build->column_bounds[result](in.memory.get(), width, rows, ptrdiff_t(width), bounds[2], bounds[3]);
      for (size_t i = 0; i < 4; ++i)
        std::memcpy(all.data() + (14 + 4 * i) * n, bounds[i], (i < 2 ? rows : width) * sizeof(float));
      results.push_back(std::move(all));
    }
    for (const auto& other : results) ASSERT_EQ(other, results[0]) << round;
  }
}

}  // namespace
}  // namespace velt
