/*
 * Compares the conversion kernels with a slow scalar reference for every pair of the whole-byte
 * types. The first functions define how one element is converted, scaled and added to an old
 * value; element_type and reference_for then hide the types behind function pointers, which
 * for_each_pair hands to the test bodies. The test data is pseudorandom with a fixed seed, mixed
 * with special values. Further tests check a few results by number, and the last one covers
 * transposition, which only moves bytes.
 */
#include "kernels/conversion/conversion_table.h"
#include "tests/support/each_build.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <random>
#include <vector>

namespace velt {
namespace {

// --- Reference for single elements -------------------------------------------------------------------------

float to_fp32(float x) { return x; }
float to_fp32(half x) { return static_cast<float>(std::bit_cast<_Float16>(x.bits)); }
float to_fp32(bf16 x) { return std::bit_cast<float>(uint32_t{x.bits} << 16); }

// Returns the nearest bf16, ties to even, computed arithmetically: eight significant bits, fewer for subnormal numbers.
bf16 nearest_bf16(float x) {
  // A NaN whose mantissa bits are all in the lower half would turn into infinity: 0x7f800001 >> 16
  // is 0x7f80. Setting 0x40 keeps it a NaN, 0x7fc0.
  if (!std::isfinite(x)) return {static_cast<uint16_t>(std::bit_cast<uint32_t>(x) >> 16 | (std::isnan(x) ? 0x40 : 0))};
  // The quantum is the exponent of the last bit kept, at least -133 for subnormal results. For x =
  // 1 + 3 * 2^-8 it is -7: x * 2^7 = 129.5 is rounded to the even 130, hence 1.015625. Zero has no
  // usable exponent, so 1 takes its place.
  const int quantum = std::max(std::ilogb(x == 0 ? 1.0f : x) - 7, -133);
  const double rounded = std::ldexp(std::nearbyint(std::ldexp(static_cast<double>(x), -quantum)), quantum);
  return {static_cast<uint16_t>(std::bit_cast<uint32_t>(static_cast<float>(rounded)) >> 16 |
                                (std::signbit(x) ? 0x8000 : 0))};
}

template <class D> D from_fp32(float x) {
  if constexpr (std::is_same_v<D, half>) return {std::bit_cast<uint16_t>(static_cast<_Float16>(x))};
  else if constexpr (std::is_same_v<D, bf16>) return nearest_bf16(x);
  else return x;
}

template <class T> constexpr bool is_floating = !std::is_integral_v<T> && !std::is_same_v<T, boolean>;

// Truncates toward zero. Values that an intermediate integer of 32 bits (64 for the longer types) can't hold become its
// lowest value.
template <class D> D from_fp32_truncated(float x) {
  // uint32_t goes through 64 bits, so 3e9 survives as uint32_t but becomes -2^31 as int32_t.
  const int bits = sizeof(D) == 8 || std::is_same_v<D, uint32_t> ? 64 : 32;
  const double limit = std::ldexp(1.0, bits - 1), value = std::trunc(static_cast<double>(x));
  // The upper half of the range of uint64_t doesn't fit int64_t and is converted directly, for
  // example 1e19.
  if (std::is_same_v<D, uint64_t> && value >= limit && value < 2 * limit) return static_cast<D>(value);
  // The negated condition also catches NaN. Types narrower than the intermediate integer keep the
  // low bits of its lowest value, which are 0.
  if (!(value >= -limit && value < limit)) return static_cast<D>(bits == 32 ? uint64_t{1} << 31 : uint64_t{1} << 63);
  // Narrowing drops the upper bits: 300 becomes 44 as int8_t.
  return static_cast<D>(static_cast<int64_t>(value));
}

// The quantization applies only between a floating-point type and an integer type, in either
// direction. Pairs with boolean, pairs of integers and pairs of floating-point types ignore it.
template <class S, class D> D reference(S x, quantization q) {
  if constexpr (std::is_same_v<S, boolean>) {
    if constexpr (std::is_same_v<D, boolean>) return x;
    else if constexpr (std::is_integral_v<D>) return x.value;
    else return from_fp32<D>(x.value);
  } else if constexpr (std::is_same_v<D, boolean>) {
    if constexpr (is_floating<S>) return {to_fp32(x) != 0};
    else return {x != 0};
  } else if constexpr (is_floating<S>) {
    if constexpr (std::is_same_v<S, D>) return x;
    else if constexpr (is_floating<D>) return from_fp32<D>(to_fp32(x));
    else return from_fp32_truncated<D>(to_fp32(x) * q.scale + q.bias);
  } else if constexpr (std::is_integral_v<D>) {
    return static_cast<D>(x);
  } else {
    // The integer is rounded to fp32 first, so fp16 and bf16 results are rounded twice.
    return from_fp32<D>(static_cast<float>(x) * q.scale + q.bias);
  }
}

template <class D> D combine_with_old(D v, D old, const copy_options& terms) {
  if constexpr (std::is_same_v<D, boolean>) {
    // Multiplication becomes a logical and, addition a logical or. Any nonzero factor, even NaN,
    // keeps the value.
    return {static_cast<uint8_t>((terms.accumulate ? old.value : 0) | (v.value & (terms.factor != 0)))};
  } else if constexpr (std::is_integral_v<D>) {
    // The factor is truncated to D before the product, so 2.7 counts as 2 and 0.5 as 0. Unsigned
    // arithmetic lets products and sums wrap without undefined behavior.
    const uint64_t product = static_cast<uint64_t>(v) * static_cast<uint64_t>(from_fp32_truncated<D>(terms.factor));
    return static_cast<D>((terms.accumulate ? static_cast<uint64_t>(old) : 0) + product);
  } else {
    float product = to_fp32(v) * to_fp32(from_fp32<D>(terms.factor));
    if (!terms.accumulate) return from_fp32<D>(product);
    // For half, the product goes into the sum unrounded unless round_product is set. A bf16
    // product is rounded before the sum in any case.
    if (terms.round_product || !std::is_same_v<D, half>) product = to_fp32(from_fp32<D>(product));
    return from_fp32<D>(to_fp32(old) + product);
  }
}

template <class T> bool have_same_bits(T a, T b) {
  if constexpr (is_floating<T>)
    if (std::isnan(to_fp32(a))) return std::isnan(to_fp32(b));
  return std::memcmp(&a, &b, sizeof a) == 0;
}

// --- Test data with special values -------------------------------------------------------------------------

template <class T> std::vector<T> make_elements(size_t n) {
  std::mt19937_64 random(sizeof(T));
  std::vector<T> x(n);
  for (size_t i = 0; i < n; ++i) {
    const uint64_t bits = random();
    if constexpr (std::is_same_v<T, boolean>) x[i].value = bits & 1;
    else std::memcpy(&x[i], &bits, sizeof(T));
  }
  // The first 65536 elements run through the bit patterns in order, so a length of 66000 covers
  // every fp16 and bf16 number. For integer types the first four are replaced below.
  if constexpr (sizeof(T) == 2)
    for (size_t i = 0; i < std::min<size_t>(n, 65536); ++i) {
      const auto bits = static_cast<uint16_t>(i);
      std::memcpy(&x[i], &bits, 2);
    }
  if constexpr (std::is_same_v<T, float>) {
    const float special[] = {
        300.7f, -1.5f,    NAN,      0.0f,        -0.0f,           2.9f,          -2.9f,    255.9f,
        65504,  65519,    65520,    7e4f,        -7e4f,           3e9f,          5e9f,     -3e9f,
        9e18f,  1e19f,    1.8e19f,  2e19f,       -2147483648.0f,  2147483648.0f, INFINITY, -INFINITY,
        1e-40f, 0x1p-24f, 0x1p-25f, 1 + 0x1p-8f, 1 + 3 * 0x1p-8f, 3.4028235e38f};
    // Odd positions keep random bits, whose exponents are spread over the whole range of fp32.
    // Even ones lie between 2^-10 and 2^40, where the integer types either hold them or overflow.
    for (size_t i = 0; i < n; ++i)
      x[i] = i < std::size(special) ? special[i]
             : i % 2                ? x[i]
                                    : std::ldexp(1 + (random() >> 41) * 0x1p-23f, static_cast<int>(random() % 50) - 10);
  } else if constexpr (std::is_integral_v<T>) {
    // The first two expose the rounding through fp32. 2^24 + 2^16 + 1 becomes 2^24 + 2^16, a tie
    // between bf16 numbers that goes to 2^24; rounded directly, it would go up to 2^24 + 2^17.
    // Types of 16 bits or less keep just the low bits, which are 1.
    const T special[] = {static_cast<T>(16777217), static_cast<T>((1 << 24) + (1 << 16) + 1),
                         std::numeric_limits<T>::min(), std::numeric_limits<T>::max()};
    std::copy_n(special, std::min(n, std::size(special)), x.begin());
  }
  return x;
}

// --- Type-erased elements, so that tests of all pairs are compiled once ---------------------------------------

using bytes = std::vector<std::byte>;

// The pointers given to have_same_bits and combine must refer to elements of this type. combine
// replaces value by the result and only reads old.
struct element_type {
  VELTDataType code;
  size_t size;
  bytes (*make)(size_t n);
  bool (*have_same_bits)(const void* a, const void* b);
  void (*combine)(void* value, const void* old, const copy_options& terms);
};
template <class T> constexpr element_type element_type_of = {
    data_type_of<T>, sizeof(T),
    [](size_t n) {
      const std::vector<T> x = make_elements<T>(n);
      bytes result(n * sizeof(T));
      std::memcpy(result.data(), x.data(), result.size());
      return result;
    },
    [](const void* a, const void* b) { return have_same_bits(*static_cast<const T*>(a), *static_cast<const T*>(b)); },
    [](void* value, const void* old, const copy_options& terms) {
      T& v = *static_cast<T*>(value);
      v = combine_with_old(v, *static_cast<const T*>(old), terms);
    }};

using reference_function = void (*)(const void* x, quantization q, void* result);
template <class S, class D>
constexpr reference_function reference_for = [](const void* x, quantization q, void* result) {
  *static_cast<D*>(result) = reference<S, D>(*static_cast<const S*>(x), q);
};

// Calls f(source, destination, reference) for every pair of types.
template <class F> void for_each_pair(F&& f) {
  const auto for_each_type = [](auto&& g) {
    [&]<class... T>(type_list<T...>) { (g(std::type_identity<T>{}), ...); }(whole_byte_types{});
  };
  for_each_type([&]<class S>(std::type_identity<S>) {
    for_each_type([&]<class D>(std::type_identity<D>) {
      SCOPED_TRACE(std::string(element_name(data_type_of<S>)) + " to " + std::string(element_name(data_type_of<D>)));
      f(element_type_of<S>, element_type_of<D>, reference_for<S, D>);
    });
  });
}

// --- Tests ---------------------------------------------------------------------------------------------------

TEST(Conversion, EveryPairAndLength) {
  for_each_pair([](const element_type& s, const element_type& d, reference_function reference) {
    constexpr size_t max_length = 66000;
    const bytes in = s.make(max_length);
    bytes expected(max_length * d.size);
    for (size_t i = 0; i < max_length; ++i) reference(&in[i * s.size], {}, &expected[i * d.size]);
    for (const size_t n : std::initializer_list<size_t>{0, 1, 2, 3, 7, 8, 9, 15, 16, 17, 31, max_length}) {
      // A spare zero element on either side shows whether the kernel writes outside its n
      // elements.
      bytes out((n + 2) * d.size);
      std::byte *const first = &out[d.size], *const end = first + n * d.size;
      ASSERT_EQ(convert_elements(n, s.code, in.data(), d.code, first), 0);
      for (size_t i = 0; i < n; ++i)
        ASSERT_TRUE(d.have_same_bits(first + i * d.size, &expected[i * d.size])) << i << " of " << n;
      const auto is_untouched = [](std::byte x) { return x == std::byte{}; };
      ASSERT_TRUE(std::all_of(out.data(), first, is_untouched) && std::all_of(end, end + d.size, is_untouched)) << n;
      // Wider results would overwrite source elements before they are read, and wouldn't fit the
      // buffer.
      if (d.size > s.size) continue;
      bytes in_place(in.begin(), in.begin() + static_cast<ptrdiff_t>(n * s.size));
      ASSERT_EQ(convert_elements(n, s.code, in_place.data(), d.code, in_place.data()), 0);
      ASSERT_TRUE(std::equal(first, end, in_place.data())) << "in place, " << n;
    }
  });
}

TEST(Conversion, QuotedValues) {
  const float in[] = {300.7f, -1.5f, NAN};
  int8_t out[3];
  ASSERT_EQ(convert_elements(3, VELTDataTypeFloat32, in, VELTDataTypeInt8, out), 0);
  // 300.7 is truncated to 300 = 256 + 44, of which int8_t keeps 44. NaN becomes -2^31, whose low
  // byte is 0.
  EXPECT_EQ(out[0], 44);
  EXPECT_EQ(out[1], -1);
  EXPECT_EQ(out[2], 0);
  EXPECT_EQ(convert_elements(3, VELTDataTypeFloat32, in, VELTDataTypeInt4, out), -1);
  EXPECT_EQ(convert_elements(3, VELTDataTypeIndexed8, in, VELTDataTypeFloat32, out), -1);
}

// A run of 1500 elements, and a transposed tile with padded rows.
TEST(Conversion, FactorAndSumInRunsAndTiles) {
  const copy_options cases[] = {{{0.5f, 3}, 1, false}, {{}, 2.7f, false}, {{0.5f, 1}, -1.3f, true}, {{}, 1, true},
                                {{}, 0.5f, true}, {{}, 1.7f, true, true}, {{}, NAN, false}, {{}, 3e9f, true}};
  // The strides exceed width and height, so each row of source and result ends with padding.
  constexpr size_t width = 75, height = 20, in_stride = 77, out_stride = 21;
  for_each_pair([&](const element_type& s, const element_type& d, reference_function reference) {
    const bytes in = s.make(height * in_stride), initial = d.make(width * out_stride);
    bytes old(initial.size());
    // Reversing the elements keeps the special values at the start of the source from meeting the
    // same ones in the old result.
    for (size_t i = 0; i < old.size(); i += d.size) std::copy_n(&initial[i], d.size, &old[old.size() - d.size - i]);
    for (const copy_options& terms : cases) {
      SCOPED_TRACE(terms.factor);
      const element_conversion conversion(s.code, d.code, terms);
      const auto is_expected = [&](const bytes& out, size_t out_index, size_t in_index) {
        alignas(8) std::byte value[8];
        reference(&in[in_index * s.size], terms.source_quantization, value);
        if (terms.factor != 1 || terms.accumulate) d.combine(value, &old[out_index * d.size], terms);
        return d.have_same_bits(&out[out_index * d.size], value);
      };
      const auto is_unchanged = [&](const bytes& out, size_t out_index) {
        return d.have_same_bits(&out[out_index * d.size], &old[out_index * d.size]);
      };
      bytes out = old;
      conversion.convert(1500, in.data(), out.data());
      for (size_t i = 0; i < width * out_stride; ++i)
        ASSERT_TRUE(i < 1500 ? is_expected(out, i, i) : is_unchanged(out, i)) << i;
      out = old;
      // Element x of source row y goes to element y of result row x. The element at y = 20 is
      // padding and has to stay as it was.
      conversion.convert_transposed({.width = width, .height = height}, {in.data(), in_stride},
                                    {out.data(), out_stride});
      for (size_t x = 0; x < width; ++x)
        for (size_t y = 0; y < out_stride; ++y) {
          const size_t out_index = x * out_stride + y;
          ASSERT_TRUE(y < height ? is_expected(out, out_index, y * in_stride + x) : is_unchanged(out, out_index))
              << x << ", " << y;
        }
    }
  });
}

TEST(Conversion, ValuesAreRoundedAndSaturated) {
  const float in[] = {300, -5, 2.5f, 3.5f, 1e30f, NAN};
  uint8_t bytes[6];
  int32_t words[6];
  // Unlike convert_elements, this rounds to nearest, ties to even, and clamps: 2.5 gives 2, 3.5
  // gives 4, 300 gives 255, and NaN gives 0.
  ASSERT_EQ(convert_values(6, VELTDataTypeFloat32, in, {}, VELTDataTypeUInt8, bytes, {}), 0);
  EXPECT_EQ(std::vector<int>(bytes, bytes + 6), (std::vector<int>{255, 0, 2, 4, 255, 0}));
  // The quantization of the destination is inverted: (300 - 1) / 0.5 = 598, and (2.5 - 1) / 0.5 =
  // 3.
  ASSERT_EQ(convert_values(6, VELTDataTypeFloat32, in, {}, VELTDataTypeInt32, words, {0.5f, 1}), 0);
  EXPECT_EQ(std::vector<int>(words, words + 6), (std::vector<int>{598, -12, 3, 5, 2147483647, 0}));
  half halves[6];                                     // 255 stands for 126.5, which fp16 can hold
  ASSERT_EQ(convert_values(6, VELTDataTypeUInt8, bytes, {0.5f, -1}, VELTDataTypeFloat16, halves, {}), 0);
  EXPECT_EQ(to_float(halves[0]), 126.5f);
}

// All builds must return the same bits, so that results don't depend on the processor.
TEST(Conversion, BuildsAgree) {
  for_each_pair([](const element_type& s, const element_type& d, reference_function) {
    const size_t in_type = whole_byte_types::index_of(s.code), out_type = whole_byte_types::index_of(d.code), n = 66000;
    const bytes in = s.make(n);
    bytes a(n * d.size), b(a.size());
    // The sse table is the yardstick. Comparing the raw bytes is stricter than have_same_bits, as
    // NaN payloads have to agree, too.
    sse::conversion_kernel_table.convert[in_type][out_type](a.data(), in.data(), n, {});
    for (const conversion_kernels* table : test::get_runnable_tables(conversion_kernel_table)) {
      table->convert[in_type][out_type](b.data(), in.data(), n, {});
      EXPECT_EQ(a, b);
      for (const bool accumulate : {false, true}) {
        bytes expected = a;
        sse::conversion_kernel_table.scale[out_type](expected.data(), a.data(), n, {1.37f, 3}, accumulate, false);
        // Here source and result are one buffer, while the yardstick reads a separate copy. b
        // still has to equal a at this point, so that both add to the same old values.
        table->scale[out_type](b.data(), b.data(), n, {1.37f, 3}, accumulate, false);
        EXPECT_EQ(expected, b);
        b = a;
      }
    }
  });
}

// Sizes on both sides of the limits of tiles, buffer and streamed rows. Strides are padded, or a power of two.
TEST(Transpose, EverySizeAndStride) {
  const struct { size_t width, height, source_stride, destination_stride;
  } cases[] = {{0, 5, 5, 5},     {5, 0, 5, 5},       {5, 3, 5, 3},         {4, 4, 7, 9},
               {1, 100, 1, 100}, {3, 1000, 3, 1000}, {2, 37, 2, 40},       {4, 37, 4, 37},
               {37, 2, 40, 2},   {1000, 3, 1001, 3}, {37, 4, 37, 4},       {16, 16, 16, 16},
               {17, 33, 20, 40}, {1000, 3, 1024, 4}, {300, 200, 512, 256}, {257, 513, 257, 515},
               {3, 1024, 3, 1024}, {1, 5, 1, 0}, {11, 1023, 12, 1023}, {40, 1023, 40, 1023}};
  for (size_t size : {1, 2, 4, 8})
    for (const auto& [width, height, source_stride, destination_stride] : cases)
      for (bool streaming : {false, true}) {
        SCOPED_TRACE(testing::Message() << width << " x " << height << ", " << size << " bytes, streaming "
                                        << streaming);
        std::vector<uint8_t> in = make_elements<uint8_t>(std::max<size_t>(1, height * source_stride * size));
        // The filling 0xee reveals writes to padding. With a stride of 0 and a width of 1, the
        // single result row still needs height elements. The 64 extra bytes leave room for the
        // alignment.
        std::vector<uint8_t> out(std::max(width * destination_stride, height) * size + 64, 0xee), expected = out;
        // Negating the address modulo 64 gives the distance to the next multiple of 64: an address
        // that is 16 bytes past one needs 48 more.
        const size_t line_offset = -reinterpret_cast<uintptr_t>(out.data()) % 64;  // start of a cache line
        for (size_t x = 0; x < width; ++x)
          for (size_t y = 0; y < height; ++y)
            std::memcpy(&expected[line_offset + (x * destination_stride + y) * size],
                        &in[(y * source_stride + x) * size], size);
        transpose_2d(size, {.width = width, .height = height}, {in.data(), source_stride},
                     {&out[line_offset], destination_stride}, streaming);
        ASSERT_EQ(out, expected);
      }
}

}  // namespace
}  // namespace velt
