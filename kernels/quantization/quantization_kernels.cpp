#include "kernels/quantization/quantization_kernels.h"

#include "kernels/quantization/codes.h"
#include "kernels/quantization/register_table.h"
#include "kernels/quantization/weight_dequantizer.h"
#include "kernels/simd/elementwise.h"

#include <cstring>

namespace velt::VELT_ISA {
namespace {

// Prefetches codes far ahead. A cache line contains so many codes that the hardware prefetcher requests the next line
// too late. Always inlined, because the compiler drops calls of functions that only prefetch.
[[gnu::always_inline]] inline void prefetch_codes(const void* codes) {
  constexpr size_t prefetch_distance_bytes = 4096;
  __builtin_prefetch(static_cast<const char*>(codes) + prefetch_distance_bytes);
}

// --- Codes to bytes --------------------------------------------------------------------------------------------------

// Shuffle masks and factors for unpacking codes. Eight codes take `bits` bytes. First, a shuffle copies the two bytes
// that contain a code to a 16-bit word. A multiplication then shifts the code to the highest bits of the word, and a
// right shift moves it to the lowest bits.
//
// Example: with 3 bits per code, code 2 consists of the bits 6 to 8, in bytes 0 and 1. Its word is multiplied by 2^7
// and then shifted right by 13 bits.
template <unsigned bits> struct unpack_tables {
  alignas(64) uint16_t word_indices[32] = {};    // indices that copy the bytes of 16 codes to each 128-bit lane
  alignas(16) uint8_t byte_indices[2][16] = {};  // shuffle indices that copy the bytes of each code to a word, for the
                                                 // first and the second eight codes of a 128-bit lane
  alignas(16) uint16_t shift_factors[8] = {};    // factors that shift each code to the highest bits

  // Fills the tables for the steps in which `unpack_aligned` converts packed codes to bytes. Words have 16 bits, and
  // 128-bit lanes have eight words. A `half` is the first or the second eight codes of a lane.
  //
  // 1. `word_indices` (only for AVX-512) copies the 2 * bits bytes of 16 codes to each 128-bit lane.
  // 2. `byte_indices` copies the two bytes that contain a code to a word. The code begins at bit first_bit % 8.
  // 3. Multiplying by `shift_factors` shifts the code to the highest bits of its word. This removes the bits above it.
  // 4. A right shift by 16 - bits moves the code to the lowest bits.
  constexpr unpack_tables() {
    for (unsigned lane = 0; lane < 4; ++lane)
      for (unsigned word = 0; word < 8; ++word)
        word_indices[8 * lane + word] = static_cast<uint16_t>(lane * bits + word);
    for (unsigned code = 0; code < 8; ++code) {
      const unsigned first_bit = code * bits;
      for (unsigned half = 0; half < 2; ++half) {
        const unsigned first_byte = half * bits + first_bit / 8;
        byte_indices[half][2 * code] = static_cast<uint8_t>(first_byte);
        byte_indices[half][2 * code + 1] = static_cast<uint8_t>(first_byte + 1);
      }
      shift_factors[code] = static_cast<uint16_t>(1u << (16 - bits - first_bit % 8));
    }
  }
};

template <unsigned bits> constexpr unpack_tables<bits> tables_for_unpacking;

__m128i load_table(const void* table) { return _mm_load_si128(static_cast<const __m128i*>(table)); }

// Unpacks 16 codes to one byte each. They are in the first 2 * bits bytes of `packed`.
template <unsigned bits> __m128i unpack_sixteen(__m128i packed) {
  constexpr const unpack_tables<bits>& tables = tables_for_unpacking<bits>;
  const auto unpack_to_words = [&](const uint8_t* byte_indices) {
    const __m128i code_words = _mm_shuffle_epi8(packed, load_table(byte_indices));
    return _mm_srli_epi16(_mm_mullo_epi16(code_words, load_table(tables.shift_factors)), 16 - bits);
  };
  return _mm_packus_epi16(unpack_to_words(tables.byte_indices[0]), unpack_to_words(tables.byte_indices[1]));
}

#ifdef __AVX512BW__
// Unpacks 64 codes to one byte each. They are in the first 8 * bits bytes of `packed`.
template <unsigned bits> __m512i unpack_sixty_four(__m512i packed) {
  constexpr const unpack_tables<bits>& tables = tables_for_unpacking<bits>;
  // Each 128-bit lane gets the bytes of 16 codes. All lanes are then unpacked like those of `unpack_sixteen`.
  const __m512i packed_lanes = _mm512_permutexvar_epi16(_mm512_load_si512(tables.word_indices), packed);
  const auto unpack_to_words = [&](const uint8_t* byte_indices) {
    const __m512i code_words = _mm512_shuffle_epi8(packed_lanes, _mm512_broadcast_i32x4(load_table(byte_indices)));
    const __m512i shift_factors = _mm512_broadcast_i32x4(load_table(tables.shift_factors));
    return _mm512_srli_epi16(_mm512_mullo_epi16(code_words, shift_factors), 16 - bits);
  };
  return _mm512_packus_epi16(unpack_to_words(tables.byte_indices[0]), unpack_to_words(tables.byte_indices[1]));
}
#endif

// Unpacks n codes of `bits` bits to one byte each. The first code begins with a whole byte. Eight codes take `bits`
// bytes, so code i, for any i that is a multiple of 8, begins at byte i / 8 * bits.
template <unsigned bits> void unpack_aligned(const uint8_t* codes, size_t n, uint8_t* bytes) {
  size_t i = 0;
#ifdef __AVX512BW__
  for (; n - i >= 64; i += 64) {
    const uint8_t* const packed_codes = codes + i / 8 * bits;
    constexpr __mmask64 used_bytes = (uint64_t{1} << 8 * bits) - 1;
    // A load without a mask is faster, but requires that enough bytes follow.
    const bool can_overread = (n - i) / 8 * bits >= 64;
    const __m512i packed =
        can_overread ? _mm512_loadu_si512(packed_codes) : _mm512_maskz_loadu_epi8(used_bytes, packed_codes);
    _mm512_storeu_si512(bytes + i, unpack_sixty_four<bits>(packed));
  }
#endif
  for (; i < n; i += 16) {
    const uint8_t* const packed_codes = codes + i / 8 * bits;
    const size_t remaining_bytes = ((n - i) * bits + 7) / 8;
    const __m128i packed = remaining_bytes >= 16 ? load_codes(packed_codes) : load_codes(packed_codes, remaining_bytes);
    const __m128i unpacked = unpack_sixteen<bits>(packed);
    if (n - i >= 16) _mm_storeu_si128(reinterpret_cast<__m128i*>(bytes + i), unpacked);
    else std::memcpy(bytes + i, &unpacked, n - i);
  }
}

template <unsigned bits> void unpack_codes(const uint8_t* codes, size_t first_code, size_t n, uint8_t* bytes) {
  // Groups of eight codes begin with a whole byte. Codes before the first full group are unpacked one by one.
  for (; first_code % 8 != 0 && n != 0; ++first_code, ++bytes, --n)
    *bytes = static_cast<uint8_t>(read_code(codes, bits, first_code));
  unpack_aligned<bits>(codes + first_code / 8 * bits, n, bytes);
}

void unpack_to_bytes(unsigned bits, const void* packed, size_t first_code, size_t n, uint8_t* bytes) {
  constexpr void (*unpack_by_width[])(const uint8_t*, size_t, size_t, uint8_t*) = {
      unpack_codes<1>, unpack_codes<2>, unpack_codes<3>, unpack_codes<4>,
      unpack_codes<5>, unpack_codes<6>, unpack_codes<7>};
  unpack_by_width[bits - 1](static_cast<const uint8_t*>(packed), first_code, n, bytes);
}

// --- Tables kept in registers ----------------------------------------------------------------------------------------

// Computes out[i] = table[codes[i]] for i < n. `table` is a `register_table`, whose entries are in registers, and which
// looks up 16 or 32 codes at a time. The loops are unrolled, because they are so short that their speed would depend on
// their addresses.
template <class T, class Table>
void look_up_in_registers(T* out, const uint8_t* codes, size_t n, const Table& table) {
  size_t i = 0;
#ifdef __AVX512BW__
  if constexpr (sizeof(T) == 2) {                    // looks up 32 codes at a time, which fill a register
#pragma GCC unroll 2
    for (; n - i >= 32; i += 32) {
      prefetch_codes(codes + i);
      table.store_selected_entries(out + i, _mm256_loadu_si256(reinterpret_cast<const __m256i*>(codes + i)));
    }
  }
#endif
#pragma GCC unroll 2
  for (; n - i >= 16; i += 16) {
    prefetch_codes(codes + i);
    table.store_selected_entries(out + i, load_codes(codes + i));
  }
  if (i == n) return;
  T tail[16];
  table.store_selected_entries(tail, load_codes(codes + i, n - i));
  std::memcpy(out + i, tail, (n - i) * sizeof(T));
}

// Computes result[i] = entries[codes[i]] for i < n. Tables of up to 16 entries fit into registers, in which lookups are
// fastest. With AVX-512, so do tables of 64 and 256 entries that have more than one byte each.
template <class T>
void look_up_entries(void* result, const uint8_t* codes, size_t n, const void* entries, size_t entry_count) {
  T* const out = static_cast<T*>(result);
#ifdef __AVX512BW__
  if constexpr (sizeof(T) > 1) {
    if (entry_count == 64)
      return look_up_in_registers(out, codes, n, register_table<T, 64>(static_cast<const T*>(entries)));
    if (entry_count == 256)
      return look_up_in_registers(out, codes, n, register_table<T, 256>(static_cast<const T*>(entries)));
  }
#endif
  if (entry_count > 16) {
    const T* const table = static_cast<const T*>(entries);
    for (size_t i = 0; i < n; ++i) out[i] = table[codes[i]];
    return;
  }
  T table[16] = {};
  std::memcpy(table, entries, entry_count * sizeof(T));
  look_up_in_registers(out, codes, n, register_table<T>(table));
}

// --- Scales and zero points ------------------------------------------------------------------------------------------

struct subtract_and_scale {
  template <class V> V operator()(V x, V scale, V zero_point) const { return (x - zero_point) * scale; }
};
struct scale_and_add {
  template <class V> V operator()(V x, V scale, V zero_point) const { return x * scale + zero_point; }
};

template <class T> struct element_reader { using type = element_policy<T>; };
template <> struct element_reader<int8_t> { using type = integers_as_floats<int8_t>; };
template <> struct element_reader<uint8_t> { using type = integers_as_floats<uint8_t>; };

// Reader that looks up codes in a table, and returns the table entries as floats.
struct table_reader {
  const uint8_t* codes;
  const register_table<uint32_t>& table;
  lanes load(size_t i) const {
    const __m128i eight_codes = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(codes + i));
    return table.look_up_floats(eight_codes).lower();
  }
  lanes load(size_t i, size_t n) const { return table.look_up_floats(load_codes(codes + i, n)).lower(); }
  twice<lanes> load_pair(size_t i) const { return table.look_up_floats(load_codes(codes + i)); }
};

// Returns a reader whose first element is element i of `in`.
template <class Element> contiguous_reader<Element> skip_elements(const contiguous_reader<Element>& in, size_t i) {
  return {in.data + i};
}
table_reader skip_elements(const table_reader& in, size_t i) { return {in.codes + i, in.table}; }
const broadcast_reader<f32>& skip_elements(const broadcast_reader<f32>& in, size_t) { return in; }

template <class In> [[gnu::always_inline]] inline void prefetch_codes(const In& in, size_t i) {
  if constexpr (requires { requires sizeof(*in.data) == 1; }) prefetch_codes(in.data + i);
}

// Computes out[i] = apply_scale(in[i]...) for i < n, with as many registers at a time as n allows. Works for any n,
// because scale blocks may have a single element.
template <class Out, class F, class... In>
[[gnu::always_inline]] inline void transform_unrolled(typename Out::type* out, size_t n, F apply_scale,
                                                      const In&... in) {
  size_t i = 0;
  for (; n - i >= lane_count<unrolled_lanes>; i += lane_count<unrolled_lanes>) {
    (prefetch_codes(in, i), ...);
    store_blocks<Out>(out + i, apply_scale(load_blocks<unrolled_lanes>(in, i)...));
  }
  for (; n - i >= lane_count<twice<lanes>>; i += lane_count<twice<lanes>>)
    store_blocks<Out>(out + i, apply_scale(load_blocks<twice<lanes>>(in, i)...));
  if (i < n) transform_blocks<Out>(out + i, n - i, apply_scale, skip_elements(in, i)...);
}

// Does the same as `transform_scale_blocks` for all full scale blocks, if these have as many elements as V has lanes.
// Then, no loop within the blocks is needed. Returns the number of full blocks.
template <class V, class Out, class F, class In>
size_t transform_blocks_of_vectors(typename Out::type* out, size_t n, const block_scales& params, F apply_scale,
                                   const In& in) {
  size_t i = 0, block = 0;
  for (; n - i >= lane_count<V>; i += lane_count<V>, ++block) {
    prefetch_codes(in, i);
    const broadcast_reader<f32> scale(params.scales + block), zero_point(params.zero_points + block);
    store_blocks<Out>(out + i,
                      apply_scale(load_blocks<V>(in, i), load_blocks<V>(scale, i), load_blocks<V>(zero_point, i)));
  }
  return block;
}

// Computes out[i] = apply_scale(in[i], scale, zero_point), with the scale and the zero point of the scale block of
// element i. Flattened (all calls are inlined), since calls would pass vectors through memory.
template <class Out, class F, class In>
[[gnu::flatten]] void transform_scale_blocks(typename Out::type* out, size_t n, const block_scales& params,
                                             F apply_scale, const In& in) {
  const size_t block_length = params.block_length;
  if (block_length == 1)
    return transform_unrolled<Out>(out, n, apply_scale, in, contiguous_reader<f32>{params.scales},
                                   contiguous_reader<f32>{params.zero_points});
  // The most frequent block lengths have loops of their own.
  using sixteen = twice<lanes>;
  using thirty_two = twice<twice<lanes>>;
  size_t block = 0;
  if (block_length == lane_count<sixteen>)
    block = transform_blocks_of_vectors<sixteen, Out>(out, n, params, apply_scale, in);
  else if (block_length == lane_count<thirty_two>)
    block = transform_blocks_of_vectors<thirty_two, Out>(out, n, params, apply_scale, in);
  for (size_t i = block * block_length; i < n; i += block_length, ++block)
    transform_unrolled<Out>(out + i, std::min(block_length, n - i), apply_scale, skip_elements(in, i),
                            broadcast_reader<f32>(params.scales + block),
                            broadcast_reader<f32>(params.zero_points + block));
}

template <class T, class In> void dequantize_elements(void* out, const void* in, size_t n, const block_scales& params) {
  using in_policy = typename element_reader<In>::type;
  transform_scale_blocks<element_policy<T>>(static_cast<T*>(out), n, params, subtract_and_scale{},
                                            contiguous_reader<in_policy>{static_cast<const In*>(in)});
}

// Dequantizes 4-bit codes that were unpacked to one byte each. `values` has the values that the 16 codes represent.
// apply_scale(value, scale, zero_point) returns a result.
template <class T, class F>
void dequantize_unpacked(T* out, const uint8_t* codes, size_t n, const block_scales& params, const float* values,
                         F apply_scale) {
  // Rounding to 16 bits takes long. If blocks have more elements than there are codes, it is faster to compute and
  // round the results of all 16 codes for each block, and then to look them up.
  const bool rounds_many_elements = sizeof(T) == 2 && params.block_length > 16;
  if (!rounds_many_elements) {
    const register_table<uint32_t> table(reinterpret_cast<const uint32_t*>(values));
    return transform_scale_blocks<element_policy<T>>(out, n, params, apply_scale, table_reader{codes, table});
  }
  for (size_t i = 0, block = 0; i < n; i += params.block_length, ++block) {
    T results[16];
    transform_unrolled<element_policy<T>>(results, 16, apply_scale, contiguous_reader<f32>{values},
                                          broadcast_reader<f32>(params.scales + block),
                                          broadcast_reader<f32>(params.zero_points + block));
    look_up_in_registers(reinterpret_cast<uint16_t*>(out + i), codes + i, std::min(params.block_length, n - i),
                         register_table<uint16_t>(reinterpret_cast<const uint16_t*>(results)));
  }
}

#ifdef __AVX512BW__

// The dequantized values of all 16 codes, in a register. `store_selected_entries` looks up 32 codes, which are packed
// as codes.h describes, without unpacking them first. Each lane gets the word that contains its code, and shifts the
// code to the lowest bits. The permutation ignores the higher bits.
template <class T, size_t = sizeof(T)> class result_table {
 public:
  explicit result_table(const lane_pair& results) : values_(results) {}
  void store_selected_entries(T* out, const uint8_t* codes) const {
    const auto* const pairs = reinterpret_cast<const code_pair*>(codes);
    values_.look_up_sixteen(pairs).store(out);
    values_.look_up_sixteen(pairs + 8).store(out + 16);
  }

 private:
  code_value_table values_;
};
template <class T> class result_table<T, 2> {
 public:
  explicit result_table(const lane_pair& results) {
    T rounded[16];
    store_blocks<element_policy<T>>(rounded, results);
    table_ = _mm512_broadcast_i64x4(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(rounded)));
  }
  void store_selected_entries(T* out, const uint8_t* codes) const {
    constexpr long long ones = 0x0001'0001'0001'0001;
    // Each word of 16 bits contains four codes, so its index is repeated for four lanes.
    const __m512i word_indices = _mm512_set_epi64(7 * ones, 6 * ones, 5 * ones, 4 * ones, 3 * ones, 2 * ones, ones, 0);
    const __m512i shifts = _mm512_set1_epi64(0x000c'0008'0004'0000);
    const __m512i code_words = _mm512_permutexvar_epi16(word_indices, _mm512_castsi128_si512(load_codes(codes)));
    const __m512i shifted_codes = _mm512_srlv_epi16(code_words, shifts);
    _mm512_storeu_si512(out, _mm512_permutexvar_epi16(shifted_codes, table_));
  }

 private:
  __m512i table_;
};

// Dequantizes groups of 32 packed 4-bit codes. Each scale block consists of `groups_per_block` groups. This number is a
// compile-time constant if it is 1. `values` has the values that the 16 codes represent. For each block, computes the
// results of all 16 codes (`results`), and then looks up the results. Not inlined, because the loop needs all
// registers.
template <class T, class F, class Count>
[[gnu::noinline]] void dequantize_groups(T* out, const uint8_t* codes, size_t group_count, Count groups_per_block,
                                         const float* scales, const float* zero_points, const float* values,
                                         F apply_scale) {
  const lane_pair code_values = lane_pair::load(values);
  for (size_t i = 0; i < group_count; ++scales, ++zero_points) {
    const result_table<T> results(apply_scale(code_values, lane_pair(*scales), lane_pair(*zero_points)));
    const size_t end = groups_per_block == 1 ? i + 1 : std::min<size_t>(group_count, i + groups_per_block);
    for (; i < end; ++i) {
      prefetch_codes(codes + 16 * i);
      results.store_selected_entries(out + 32 * i, codes + 16 * i);
    }
  }
}

#endif

// Returns how many codes to unpack at once, from code i on: several whole scale blocks, or a part of a block that is
// longer than `max_count`. So the codes begin with a whole block, or all belong to the same block.
size_t count_codes_to_unpack(size_t i, size_t block_length, size_t max_count) {
  if (block_length <= max_count) return max_count / block_length * block_length;
  const size_t remaining_in_block = block_length - i % block_length;
  return std::min(max_count, remaining_in_block);
}

// Dequantizes n packed 4-bit codes, from code `first_code` on. `values` has the values that the 16 codes represent.
// Groups of 32 codes have a faster function, which needs AVX-512. apply_scale(value, scale, zero_point) returns a
// result.
template <class T, class F>
void dequantize_packed(T* out, const uint8_t* codes, size_t first_code, size_t n, const block_scales& params,
                       const float* values, F apply_scale) {
  size_t i = 0;
#ifdef __AVX512BW__
  const bool has_groups_of_whole_bytes = params.block_length % 32 == 0 && first_code % 2 == 0;
  if (has_groups_of_whole_bytes) {
    const auto dequantize_all_groups = [&](auto groups_per_block) {
      dequantize_groups(out, codes + first_code / 2, n / 32, groups_per_block, params.scales, params.zero_points,
                        values, apply_scale);
    };
    // For the most frequent block length, a compile-time constant removes the inner loop.
    if (params.block_length == 32) dequantize_all_groups(std::integral_constant<size_t, 1>{});
    else dequantize_all_groups(params.block_length / 32);
    i = n / 32 * 32;
  }
#endif
  // Unpacks the other codes to one byte each. After the groups of 32, the remaining codes all belong to the same block.
  constexpr size_t max_unpacked_codes = 2048;
  alignas(64) uint8_t unpacked[max_unpacked_codes];
  if (i == 0 && n <= max_unpacked_codes) {           // all codes fit into the buffer
    unpack_to_bytes(4, codes, first_code, n, unpacked);
    return dequantize_unpacked(out, unpacked, n, params, values, apply_scale);
  }
  while (i < n) {
    const size_t count = std::min(n - i, count_codes_to_unpack(i, params.block_length, max_unpacked_codes));
    unpack_to_bytes(4, codes, first_code + i, count, unpacked);
    const size_t block = i / params.block_length;    // the only block, or the first of several whole ones
    const block_scales remaining_scales = {.block_length = params.block_length,
                                           .scales = params.scales + block,
                                           .zero_points = params.zero_points + block};
    dequantize_unpacked(out + i, unpacked, count, remaining_scales, values, apply_scale);
    i += count;
  }
}

template <class T>
void dequantize_nibbles(void* out, const void* packed, size_t first_code, size_t n, const block_scales& params,
                        const nibble_values& table) {
  const auto* const codes = static_cast<const uint8_t*>(packed);
  if (table.adds_zero_point)
    dequantize_packed(static_cast<T*>(out), codes, first_code, n, params, table.values, scale_and_add{});
  else dequantize_packed(static_cast<T*>(out), codes, first_code, n, params, table.values, subtract_and_scale{});
}

// Element policy that rounds floats to int8 or uint8 and saturates them.
template <class T> struct saturated_bytes {
  using type = T;
  template <class V> static V saturate(V x) {
    constexpr float min_value = std::numeric_limits<T>::min(), max_value = std::numeric_limits<T>::max();
    return and_not(is_nan(x), min(max(x, V(min_value)), V(max_value)));
  }
  static void store(T* p, lanes x) { integers<T>::store(p, round_to_int(saturate(x))); }
#ifdef __AVX512F__
  static void store_pair(T* p, lane_pair x) {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(p), _mm512_cvtepi32_epi8(_mm512_cvtps_epi32(saturate(x).v)));
  }
#endif
};
template <class T, class In> void quantize(void* out, const void* in, size_t n, const block_scales& params) {
  transform_scale_blocks<saturated_bytes<T>>(static_cast<T*>(out), n, params, scale_and_add{},
                                             contiguous_reader<element_policy<In>>{static_cast<const In*>(in)});
}

// Converts integer sums, which are stored as floats, to T (int8 or uint8): (sum * factor + offset) >> shift, clamped to
// the range of T. If `addends` isn't null, addends[i] is first added to sum i. The integer operations wrap around, as
// `requantization_params` specifies.
template <class T>
void requantize(void* out, const float* in, const int32_t* addends, size_t n, const requantization_params& params) {
  const int_lanes factor(params.factor), offset(params.offset);
  const int32_t shift = params.shift;
  const auto scale_sum = [=](int_lanes sum) {
    constexpr int32_t min_value = std::numeric_limits<T>::min(), max_value = std::numeric_limits<T>::max();
    const int_lanes scaled = shift_right(sum * factor + offset, shift);
    return min(max(scaled, int_lanes(min_value)), int_lanes(max_value));
  };
  const auto add_and_scale = [=](lanes x, int_lanes addend) { return scale_sum(truncate_to_int(x) + addend); };
  const auto scale = [=](lanes x) { return scale_sum(truncate_to_int(x)); };
  T* const out_data = static_cast<T*>(out);
  const contiguous_reader<f32> sums{in};
  if (addends) transform_blocks<integers<T>>(out_data, n, add_and_scale, sums, contiguous_reader<i32>{addends});
  else transform_blocks<integers<T>>(out_data, n, scale, sums);
}

// --- Floats to codes of 4 bits ---------------------------------------------------------------------------------------

// Returns the minima of adjacent elements: min(a0, a1), min(a2, a3), min(b0, b1), min(b2, b3) in each 128-bit lane. If
// both elements are equal, returns the first one.
#ifdef __AVX__
lanes pairwise_min(lanes a, lanes b) {
  return min(lanes(_mm256_shuffle_ps(a.v, b.v, 0xdd)), lanes(_mm256_shuffle_ps(a.v, b.v, 0x88)));
}
#else
lanes pairwise_min(lanes a, lanes b) {
  return min(lanes(_mm_shuffle_ps(a.lo, b.lo, 0xdd), _mm_shuffle_ps(a.hi, b.hi, 0xdd)),
             lanes(_mm_shuffle_ps(a.lo, b.lo, 0x88), _mm_shuffle_ps(a.hi, b.hi, 0x88)));
}
#endif

// The minima and maxima of the elements that were loaded to each lane.
struct bounds {
  static constexpr size_t lane_total = 16;
  twice<lanes> low{std::numeric_limits<float>::infinity()}, high = -low;
  // Includes 16 contiguous elements.
  template <class T> void include(const T* elements) {
    const auto x = load_blocks<twice<lanes>>(contiguous_reader<element_policy<T>>{elements}, 0);
    low = min(x, low);
    high = max(x, high);
  }
  // Stores the minimum and the maximum of all lanes. `high` is negated, so that both can be reduced together as minima.
  void store(float* minimum, float* maximum) const {
    const twice<lanes> negated_high = -high;
    const lanes lower_minima = pairwise_min(low.lower(), negated_high.lower());
    const lanes upper_minima = pairwise_min(low.upper(), negated_high.upper());
    const int_lanes quarter_minima = bits_of(pairwise_min(lower_minima, upper_minima));
    const __m128 half_minima =
        _mm_min_ps(_mm_castsi128_ps(quarter_minima.upper()), _mm_castsi128_ps(quarter_minima.lower()));
    const __m128 low_and_high = _mm_min_ps(_mm_movehl_ps(half_minima, half_minima), half_minima);
    _mm_store_ss(minimum, low_and_high);
    _mm_store_ss(maximum, _mm_xor_ps(_mm_movehdup_ps(low_and_high), _mm_set1_ps(-0.0f)));
  }
};

// Stores the minimum and the maximum of each block of n elements. The blocks are contiguous. Each call of `include`
// compares 16 elements (`bounds::lane_total`). The last elements of a block are padded with copies of one of them,
// which don't change the result.
template <class T> void find_block_bounds(const void* in, size_t n, size_t block_count, float* minima, float* maxima) {
  const auto* x = static_cast<const T*>(in);
  const size_t tail_size = n % bounds::lane_total;
  for (size_t block = 0; block < block_count; ++block, x += n) {
    bounds value_bounds;
    for (size_t i = 0; i < n - tail_size; i += bounds::lane_total) value_bounds.include(x + i);
    if (tail_size != 0) {
      const T* const tail = x + n - tail_size;
      T padded[bounds::lane_total];
      std::copy_n(tail, tail_size, padded);
      std::fill_n(padded + tail_size, bounds::lane_total - tail_size, *tail);
      value_bounds.include(padded);
    }
    value_bounds.store(minima + block, maxima + block);
  }
}

// Stores the minimum and the maximum of each column of a matrix with n columns. Elements of a row are contiguous, and
// rows are `row_stride` elements apart. Processes 16 columns at a time (`bounds::lane_total`), one in each lane. The
// last columns are padded with zeros, whose bounds aren't copied.
template <class T>
void find_column_bounds(const void* in, size_t n, size_t rows, ptrdiff_t row_stride, float* minima, float* maxima) {
  const auto* const x = static_cast<const T*>(in);
  size_t i = 0;
  for (; n - i >= bounds::lane_total; i += bounds::lane_total) {
    bounds column_bounds;
    const T* row = x + i;
    for (size_t r = 0; r < rows; ++r, row += row_stride) column_bounds.include(row);
    column_bounds.low.store(minima + i);
    column_bounds.high.store(maxima + i);
  }
  const size_t remaining_columns = n - i;
  if (remaining_columns == 0) return;
  bounds column_bounds;
  const T* row = x + i;
  for (size_t r = 0; r < rows; ++r, row += row_stride) {
    T padded[bounds::lane_total] = {};
    std::copy_n(row, remaining_columns, padded);
    column_bounds.include(padded);
  }
  float tail_minima[bounds::lane_total], tail_maxima[bounds::lane_total];
  column_bounds.low.store(tail_minima);
  column_bounds.high.store(tail_maxima);
  std::copy_n(tail_minima, remaining_columns, minima + i);
  std::copy_n(tail_maxima, remaining_columns, maxima + i);
}

// Element policy that rounds floats to 4-bit codes and stores each code in a byte. To round ties away from zero, adds
// the largest float below 0.5 and truncates. Adding 0.5 would round the largest float below 0.5 to 1.
template <bool ties_away> struct saturated_nibbles {
  using type = uint8_t;
  template <class V> static V saturate(V x) {
    constexpr float max_code = 15, largest_float_below_half = 0x1.fffffep-2f;
    const V code = min(max(x, V(0.0f)), V(max_code));
    return ties_away ? code + V(largest_float_below_half) : code;
  }
  static void store(uint8_t* p, lanes x) {
    integers<uint8_t>::store(p, ties_away ? truncate_to_int(saturate(x)) : round_to_int(saturate(x)));
  }
#ifdef __AVX512F__
  static void store_pair(uint8_t* p, lane_pair x) {
    const __m512 code = saturate(x).v;
    _mm_storeu_si128(reinterpret_cast<__m128i*>(p),
                     _mm512_cvtepi32_epi8(ties_away ? _mm512_cvttps_epi32(code) : _mm512_cvtps_epi32(code)));
  }
#endif
};
template <bool ties_away, class T>
void quantize_nibbles(uint8_t* codes, const void* x, size_t n, const block_scales& params) {
  transform_scale_blocks<saturated_nibbles<ties_away>>(codes, n, params, subtract_and_scale{},
                                                       contiguous_reader<element_policy<T>>{static_cast<const T*>(x)});
}

struct count_thresholds {
  const float* thresholds;
  template <class V> V operator()(V x, V scale, V) const {
    constexpr int threshold_count = 15;
    V count(0.0f);
    for (int k = 0; k < threshold_count; ++k) count = count + (V(1.0f) & (V(thresholds[k]) < x * scale));
    return count;
  }
};
template <class T>
void quantize_by_thresholds(uint8_t* codes, const void* x, size_t n, const block_scales& params,
                            const float* thresholds) {
  transform_scale_blocks<saturated_nibbles<false>>(codes, n, params, count_thresholds{thresholds},
                                                   contiguous_reader<element_policy<T>>{static_cast<const T*>(x)});
}

void pack_nibbles(uint8_t* __restrict packed, const uint8_t* codes, size_t pair_count) {
  for (size_t i = 0; i < pair_count; ++i) {
    uint16_t pair;                                   // the first code is in the low byte
    std::memcpy(&pair, codes + 2 * i, sizeof pair);
    packed[i] = static_cast<uint8_t>(pair | pair >> 4);
  }
}

template <class T, class... In> constexpr void add_kernels_of_type(code_kernels& table, type_list<In...>) {
  const size_t type_index = dequantized_types::index_of(data_type_of<T>);
  ((table.dequantize[type_index][quantized_types::index_of(data_type_of<In>)] = dequantize_elements<T, In>), ...);
  table.dequantize_nibbles[type_index] = dequantize_nibbles<T>;
  table.quantize[byte_types::index_of(VELTDataTypeInt8)][type_index] = quantize<int8_t, T>;
  table.quantize[byte_types::index_of(VELTDataTypeUInt8)][type_index] = quantize<uint8_t, T>;
  table.find_block_bounds[type_index] = find_block_bounds<T>;
  table.find_column_bounds[type_index] = find_column_bounds<T>;
  table.quantize_nibbles[ties_to_even][type_index] = quantize_nibbles<false, T>;
  table.quantize_nibbles[ties_away_from_zero][type_index] = quantize_nibbles<true, T>;
  table.quantize_by_thresholds[type_index] = quantize_by_thresholds<T>;
}
template <class... T> constexpr code_kernels make_table(type_list<T...>) {
  code_kernels table{};
  table.unpack_to_bytes = unpack_to_bytes;
  table.look_up_entries[0] = look_up_entries<uint8_t>;
  table.look_up_entries[1] = look_up_entries<uint16_t>;
  table.look_up_entries[2] = look_up_entries<uint32_t>;
  table.requantize[byte_types::index_of(VELTDataTypeInt8)] = requantize<int8_t>;
  table.requantize[byte_types::index_of(VELTDataTypeUInt8)] = requantize<uint8_t>;
  table.pack_nibbles = pack_nibbles;
  (add_kernels_of_type<T>(table, quantized_types{}), ...);
  return table;
}

}  // namespace

extern constexpr code_kernels code_kernel_table = make_table(dequantized_types{});

}  // namespace velt::VELT_ISA
