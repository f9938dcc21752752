// Lookup tables that are kept in registers.
#pragma once

#include "kernels/simd/twice.h"

#include <cstddef>
#include <cstdint>
#include <cstring>

namespace velt::VELT_ISA {

// Loads 16 codes of one byte each, or the first n of them.
inline __m128i load_codes(const uint8_t* codes) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(codes)); }
inline __m128i load_codes(const uint8_t* codes, size_t n) {
  uint8_t padded[16] = {};
  std::memcpy(padded, codes, n);
  return load_codes(padded);
}

// A lookup table in registers, with 16 entries of type T, or also 64 or 256 with AVX-512. `store_selected_entries`
// writes the entries for 16 codes.
template <class T, size_t count = 16> class register_table;

template <> class register_table<uint8_t> {
 public:
  explicit register_table(const uint8_t* table) : table_(load_codes(table)) {}
  void store_selected_entries(uint8_t* out, __m128i codes) const {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(out), _mm_shuffle_epi8(table_, codes));
  }

 private:
  __m128i table_;
};

#ifdef __AVX512BW__

// Returns the entries at the given indices, from a table in n registers. A permutation instruction can select from two
// registers. For more registers, both halves of the table are permuted, and one bit of each index selects between the
// results.
template <class T, size_t register_count> __m512i permute_registers(__m512i indices, const __m512i* table) {
  constexpr bool is_16_bit = sizeof(T) == 2;
  if constexpr (register_count == 1) {
    return is_16_bit ? _mm512_permutexvar_epi16(indices, *table) : _mm512_permutexvar_epi32(indices, *table);
  } else if constexpr (register_count == 2) {
    return is_16_bit ? _mm512_permutex2var_epi16(table[0], indices, table[1])
                     : _mm512_permutex2var_epi32(table[0], indices, table[1]);
  } else {
    constexpr size_t half_count = register_count / 2, entries_per_register = 64 / sizeof(T);
    constexpr int half_selector = half_count * entries_per_register;   // the bit of an index that selects the half
    const __m512i lower_half = permute_registers<T, half_count>(indices, table);
    const __m512i upper_half = permute_registers<T, half_count>(indices, table + half_count);
    if constexpr (is_16_bit)
      return _mm512_mask_mov_epi16(lower_half, _mm512_test_epi16_mask(indices, _mm512_set1_epi16(half_selector)),
                                   upper_half);
    else
      return _mm512_mask_mov_epi32(lower_half, _mm512_test_epi32_mask(indices, _mm512_set1_epi32(half_selector)),
                                   upper_half);
  }
}

template <size_t count> class register_table<uint16_t, count> {
 public:
  explicit register_table(const uint16_t* table) {
    if (count == 16)
      registers_[0] = _mm512_castsi256_si512(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(table)));
    for (size_t i = 0; i < count / 32; ++i) registers_[i] = _mm512_loadu_si512(table + 32 * i);
  }
  void store_selected_entries(uint16_t* out, __m256i codes) const {
    _mm512_storeu_si512(out, look_up(_mm512_cvtepu8_epi16(codes)));
  }
  void store_selected_entries(uint16_t* out, __m128i codes) const {
    const __m512i entries = look_up(_mm512_castsi256_si512(_mm256_cvtepu8_epi16(codes)));
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(out), _mm512_castsi512_si256(entries));
  }

 private:
  static constexpr size_t register_count = (count + 31) / 32;
  __m512i look_up(__m512i indices) const { return permute_registers<uint16_t, register_count>(indices, registers_); }
  __m512i registers_[register_count];
};

template <size_t count> class register_table<uint32_t, count> {
 public:
  explicit register_table(const uint32_t* table) {
    for (size_t i = 0; i < count / 16; ++i) registers_[i] = _mm512_loadu_si512(table + 16 * i);
  }
  void store_selected_entries(uint32_t* out, __m128i codes) const { _mm512_storeu_si512(out, look_up(codes)); }
  lane_pair look_up_floats(__m128i codes) const { return _mm512_castsi512_ps(look_up(codes)); }

 private:
  __m512i look_up(__m128i codes) const {
    return permute_registers<uint32_t, count / 16>(_mm512_cvtepu8_epi32(codes), registers_);
  }
  __m512i registers_[count / 16];
};

#else

// Sixteen entries of 16 bits: the first eight, and the others.
struct sixteen_words { __m128i first, last; };

// The low and high bytes of the entries are in separate registers, because only bytes can be shuffled.
template <> class register_table<uint16_t> {
 public:
  explicit register_table(const uint16_t* table) {
    const __m128i a = _mm_loadu_si128(reinterpret_cast<const __m128i*>(table));
    const __m128i b = _mm_loadu_si128(reinterpret_cast<const __m128i*>(table + 8));
    const __m128i low_byte = _mm_set1_epi16(0xff);
    low_bytes_ = _mm_packus_epi16(_mm_and_si128(a, low_byte), _mm_and_si128(b, low_byte));
    high_bytes_ = _mm_packus_epi16(_mm_srli_epi16(a, 8), _mm_srli_epi16(b, 8));
  }
  sixteen_words look_up(__m128i codes) const {
    const __m128i low = _mm_shuffle_epi8(low_bytes_, codes), high = _mm_shuffle_epi8(high_bytes_, codes);
    return {_mm_unpacklo_epi8(low, high), _mm_unpackhi_epi8(low, high)};
  }
  void store_selected_entries(uint16_t* out, __m128i codes) const {
    const sixteen_words entries = look_up(codes);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(out), entries.first);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(out + 8), entries.last);
  }

 private:
  __m128i low_bytes_, high_bytes_;
};

// The low and high words of the entries are in separate tables.
template <> class register_table<uint32_t> {
 public:
  explicit register_table(const uint32_t* table)
      : low_words_(extract_half(table, 0)), high_words_(extract_half(table, 16)) {}
  void store_selected_entries(uint32_t* out, __m128i codes) const {
    look_up_floats(codes).store(reinterpret_cast<float*>(out));
  }
  twice<lanes> look_up_floats(__m128i codes) const {
    const sixteen_words low = low_words_.look_up(codes), high = high_words_.look_up(codes);
    const auto combine_words = [](__m128i low_words, __m128i high_words) {
      return from_bits({_mm_unpacklo_epi16(low_words, high_words), _mm_unpackhi_epi16(low_words, high_words)});
    };
    return {combine_words(low.first, high.first), combine_words(low.last, high.last)};
  }

 private:
  static register_table<uint16_t> extract_half(const uint32_t* table, int shift) {
    uint16_t half_words[16];
    for (int i = 0; i < 16; ++i) half_words[i] = static_cast<uint16_t>(table[i] >> shift);
    return register_table<uint16_t>(half_words);
  }
  register_table<uint16_t> low_words_, high_words_;
};

#endif

}  // namespace velt::VELT_ISA
