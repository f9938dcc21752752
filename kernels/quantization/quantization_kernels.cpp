#include "kernels/quantization/quantization_kernels.h"

#include "kernels/quantization/codes.h"
#include "kernels/simd/each_block.h"

#include <cstring>

namespace velt::VELT_ISA {
namespace {

// Codes that are wanted soon: so few lines hold so much work that the processor sees none of the next ones. Inlined by
// force, since this compiler drops calls that do nothing else.
[[gnu::always_inline]] inline void fetch_codes(const void* from) {
  __builtin_prefetch(static_cast<const char*>(from) + 4096);
}

// --- Codes to bytes --------------------------------------------------------------------------------------------------

__m128i load_codes(const uint8_t* codes) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(codes)); }
__m128i load_codes(const uint8_t* codes, size_t n) {
  uint8_t some[16] = {};
  std::memcpy(some, codes, n);
  return load_codes(some);
}

// Eight codes lie in `bits` bytes. Each is brought into a word of its own with the byte behind its first one, and is
// shifted there: to the highest bits by a factor, and down to the lowest ones.
template <unsigned bits> struct places_of_codes {
  alignas(64) uint16_t word[32] = {};            // where four times sixteen codes begin, which are at even bytes
  alignas(16) uint8_t byte[2][16] = {};          // of the first and the second eight
  alignas(16) uint16_t factor[8] = {};
  constexpr places_of_codes() {
    for (unsigned i = 0; i < 32; ++i) {
      word[i] = static_cast<uint16_t>(i / 8 * bits + i % 8);
      byte[i / 16][i % 16] = static_cast<uint8_t>(i / 16 * bits + i % 16 / 2 * bits / 8 + i % 2);
    }
    for (unsigned i = 0; i < 8; ++i) factor[i] = static_cast<uint16_t>(1u << (16 - bits - i * bits % 8));
  }
};

template <unsigned bits> void unpack_eights(const uint8_t* codes, size_t n, uint8_t* bytes) {
  static constexpr places_of_codes<bits> places;
  const auto load = [](const void* from) { return _mm_load_si128(static_cast<const __m128i*>(from)); };
  const __m128i first = load(places.byte[0]), second = load(places.byte[1]), factor = load(places.factor);
  size_t i = 0;
#ifdef __AVX512BW__
  const __m512i words = _mm512_load_si512(places.word);
  for (; n - i >= 64; i += 64) {
    const uint8_t* const at = codes + i / 8 * bits;
    constexpr __mmask64 held = (uint64_t{1} << 8 * bits) - 1;          // the bytes of 64 codes
    const bool has_more = (n - i) / 8 * bits >= 64;                    // which need no mask: that takes longer
    const __m512i stored = _mm512_permutexvar_epi16(words, has_more ? _mm512_loadu_si512(at)
                                                                   : _mm512_maskz_loadu_epi8(held, at));
    const auto spread = [&](__m128i from) {
      const __m512i each = _mm512_shuffle_epi8(stored, _mm512_broadcast_i32x4(from));
      return _mm512_srli_epi16(_mm512_mullo_epi16(each, _mm512_broadcast_i32x4(factor)), 16 - bits);
    };
    _mm512_storeu_si512(bytes + i, _mm512_packus_epi16(spread(first), spread(second)));
  }
#endif
  // Whole registers are read while the codes have them.
  const auto spread = [&](__m128i stored, __m128i from) {
    return _mm_srli_epi16(_mm_mullo_epi16(_mm_shuffle_epi8(stored, from), factor), 16 - bits);
  };
  for (size_t left; i < n; i += 16) {
    const uint8_t* const at = codes + i / 8 * bits;
    left = ((n - i) * bits + 7) / 8;
    const __m128i stored = left >= 16 ? load_codes(at) : load_codes(at, left),
                  sixteen = _mm_packus_epi16(spread(stored, first), spread(stored, second));
    if (n - i >= 16) _mm_storeu_si128(reinterpret_cast<__m128i*>(bytes + i), sixteen);
    else std::memcpy(bytes + i, &sixteen, n - i);
  }
}

template <unsigned bits> void unpack_codes(const uint8_t* codes, size_t first, size_t n, uint8_t* bytes) {
  // One by one up to a group of eight, which begins a byte.
  for (; first % 8 != 0 && n != 0; ++first, ++bytes, --n)
    *bytes = static_cast<uint8_t>(read_code(codes, bits, first));
  unpack_eights<bits>(codes + first / 8 * bits, n, bytes);
}

void unpack(unsigned bits, const void* packed, size_t first, size_t n, uint8_t* bytes) {
  constexpr void (*by_bits[])(const uint8_t*, size_t, size_t, uint8_t*) = {
      unpack_codes<1>, unpack_codes<2>, unpack_codes<3>, unpack_codes<4>,
      unpack_codes<5>, unpack_codes<6>, unpack_codes<7>};
  by_bits[bits - 1](static_cast<const uint8_t*>(packed), first, n, bytes);
}

// --- Tables kept in registers ----------------------------------------------------------------------------------------

// 16 entries of T, or 64 or 256 where registers are long enough; `store` writes those of 16 codes.
template <class T, size_t count = 16> class few_entries;

template <> class few_entries<uint8_t> {
 public:
  explicit few_entries(const uint8_t* table) : table_(load_codes(table)) {}
  void store(uint8_t* out, __m128i codes) const {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(out), _mm_shuffle_epi8(table_, codes));
  }

 private:
  __m128i table_;
};

#ifdef __AVX512BW__

// The entries at some places of a table in n registers. Two registers answer by the lowest bits of a place; each higher
// bit chooses between two answers.
template <class T, size_t n> __m512i entries_at(__m512i places, const __m512i* table) {
  constexpr bool are_words = sizeof(T) == 2;
  if constexpr (n == 1) {
    return are_words ? _mm512_permutexvar_epi16(places, *table) : _mm512_permutexvar_epi32(places, *table);
  } else if constexpr (n == 2) {
    return are_words ? _mm512_permutex2var_epi16(table[0], places, table[1])
                     : _mm512_permutex2var_epi32(table[0], places, table[1]);
  } else {
    constexpr int bit = n / 2 * 64 / sizeof(T);
    const __m512i low = entries_at<T, n / 2>(places, table), high = entries_at<T, n / 2>(places, table + n / 2);
    if constexpr (are_words)
      return _mm512_mask_mov_epi16(low, _mm512_test_epi16_mask(places, _mm512_set1_epi16(bit)), high);
    else return _mm512_mask_mov_epi32(low, _mm512_test_epi32_mask(places, _mm512_set1_epi32(bit)), high);
  }
}

template <size_t count> class few_entries<uint16_t, count> {
 public:
  explicit few_entries(const uint16_t* table) {
    if (count == 16) parts_[0] = _mm512_castsi256_si512(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(table)));
    for (size_t i = 0; i < count / 32; ++i) parts_[i] = _mm512_loadu_si512(table + 32 * i);
  }
  void store(uint16_t* out, __m256i codes) const { _mm512_storeu_si512(out, of(_mm512_cvtepu8_epi16(codes))); }
  void store(uint16_t* out, __m128i codes) const {
    const __m512i entries = of(_mm512_castsi256_si512(_mm256_cvtepu8_epi16(codes)));
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(out), _mm512_castsi512_si256(entries));
  }

 private:
  static constexpr size_t registers = (count + 31) / 32;
  __m512i of(__m512i places) const { return entries_at<uint16_t, registers>(places, parts_); }
  __m512i parts_[registers];
};

template <size_t count> class few_entries<uint32_t, count> {
 public:
  explicit few_entries(const uint32_t* table) {
    for (size_t i = 0; i < count / 16; ++i) parts_[i] = _mm512_loadu_si512(table + 16 * i);
  }
  void store(uint32_t* out, __m128i codes) const { _mm512_storeu_si512(out, of(codes)); }
  __m512i of(__m128i codes) const { return entries_at<uint32_t, count / 16>(_mm512_cvtepu8_epi32(codes), parts_); }

 private:
  __m512i parts_[count / 16];
};

#else

// The lowest, second... bytes of all entries lie side by side, for shuffles of bytes.
template <> class few_entries<uint16_t> {
 public:
  explicit few_entries(const uint16_t* table) {
    const __m128i *const at = reinterpret_cast<const __m128i*>(table), a = _mm_loadu_si128(at),
                         b = _mm_loadu_si128(at + 1), low = _mm_set1_epi16(0xff);
    low_ = _mm_packus_epi16(_mm_and_si128(a, low), _mm_and_si128(b, low));
    high_ = _mm_packus_epi16(_mm_srli_epi16(a, 8), _mm_srli_epi16(b, 8));
  }
  void store(uint16_t* out, __m128i codes) const {
    const __m128i low = _mm_shuffle_epi8(low_, codes), high = _mm_shuffle_epi8(high_, codes);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(out), _mm_unpacklo_epi8(low, high));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(out + 8), _mm_unpackhi_epi8(low, high));
  }

 private:
  __m128i low_, high_;
};

template <> class few_entries<uint32_t> {
 public:
  explicit few_entries(const uint32_t* table) : low_(halves(table, 0)), high_(halves(table, 16)) {}
  void store(uint32_t* out, __m128i codes) const {
    uint16_t low[16], high[16];
    low_.store(low, codes), high_.store(high, codes);
    for (int i = 0; i < 16; i += 8) {
      const __m128i a = _mm_loadu_si128(reinterpret_cast<const __m128i*>(low + i)),
                    b = _mm_loadu_si128(reinterpret_cast<const __m128i*>(high + i));
      _mm_storeu_si128(reinterpret_cast<__m128i*>(out + i), _mm_unpacklo_epi16(a, b));
      _mm_storeu_si128(reinterpret_cast<__m128i*>(out + i + 4), _mm_unpackhi_epi16(a, b));
    }
  }

 private:
  static few_entries<uint16_t> halves(const uint32_t* table, int shift) {
    uint16_t part[16];
    for (int i = 0; i < 16; ++i) part[i] = static_cast<uint16_t>(table[i] >> shift);
    return few_entries<uint16_t>(part);
  }
  few_entries<uint16_t> low_, high_;
};

#endif

template <class T, class Entries> void look_up_few(T* out, const uint8_t* codes, size_t n, const Entries& table) {
  size_t i = 0;
#ifdef __AVX512BW__
  if constexpr (sizeof(T) == 2)                      // whole registers
    for (; n - i >= 32; i += 32) {
      fetch_codes(codes + i);
      table.store(out + i, _mm256_loadu_si256(reinterpret_cast<const __m256i*>(codes + i)));
    }
#endif
  for (; n - i >= 16; i += 16) {
    fetch_codes(codes + i);
    table.store(out + i, load_codes(codes + i));
  }
  if (i == n) return;
  T last[16];
  table.store(last, load_codes(codes + i, n - i));
  std::memcpy(out + i, last, (n - i) * sizeof(T));
}

template <class T> void look_up(void* result, const uint8_t* codes, size_t n, const void* entries, size_t count) {
  T* const out = static_cast<T*>(result);
#ifdef __AVX512BW__
  if constexpr (sizeof(T) > 1) {
    if (count == 64) return look_up_few(out, codes, n, few_entries<T, 64>(static_cast<const T*>(entries)));
    if (count == 256) return look_up_few(out, codes, n, few_entries<T, 256>(static_cast<const T*>(entries)));
  }
#endif
  if (count > 16) {
    const T* const table = static_cast<const T*>(entries);
    for (size_t i = 0; i < n; ++i) out[i] = table[codes[i]];
    return;
  }
  T table[16] = {};
  std::memcpy(table, entries, count * sizeof(T));
  look_up_few(out, codes, n, few_entries<T>(table));
}

// --- Scales and zero points ------------------------------------------------------------------------------------------

struct subtract_and_scale {
  template <class V> V operator()(V x, V scale, V zero) const { return (x - zero) * scale; }
};
struct scale_and_add {
  template <class V> V operator()(V x, V scale, V zero) const { return x * scale + zero; }
};

template <class T> struct scalable { using type = policy<T>; };
template <> struct scalable<int8_t> { using type = integers_as_lanes<int8_t>; };
template <> struct scalable<uint8_t> { using type = integers_as_lanes<uint8_t>; };

// The numbers behind codes.
struct numbers_of_codes {
  const uint8_t* codes;
  const few_entries<uint32_t>& table;
  lanes load(size_t i) const { return load(i, 8); }
  lanes load(size_t i, size_t n) const { return look_up(load_codes(codes + i, n)).lower(); }
  twice<lanes> load_pair(size_t i) const { return look_up(load_codes(codes + i)); }

 private:
  twice<lanes> look_up(__m128i some) const {
#ifdef __AVX512F__
    return lane_pair(_mm512_castsi512_ps(table.of(some)));
#else
    float numbers[16];
    table.store(reinterpret_cast<uint32_t*>(numbers), some);
    return twice<lanes>::load(numbers);
#endif
  }
};

template <class Element> run<Element> after(const run<Element>& in, size_t i) { return {in.data + i}; }
numbers_of_codes after(const numbers_of_codes& in, size_t i) { return {in.codes + i, in.table}; }
const same<f32>& after(const same<f32>& in, size_t) { return in; }

template <class In> [[gnu::always_inline]] inline void fetch_codes(const In& in, size_t i) {
  if constexpr (requires { requires sizeof(*in.data) == 1; }) fetch_codes(in.data + i);
}

// Blocks may be as short as a register.
template <class Out, class F, class... In>
[[gnu::always_inline]] inline void each_pair(typename Out::type* out, size_t n, F f, const In&... in) {
  size_t i = 0;
  for (; n - i >= lanes_of<several_lanes>; i += lanes_of<several_lanes>) {
    (fetch_codes(in, i), ...);
    store_blocks<Out>(out + i, f(load_blocks<several_lanes>(in, i)...));
  }
  for (; n - i >= lanes_of<twice<lanes>>; i += lanes_of<twice<lanes>>)
    store_blocks<Out>(out + i, f(load_blocks<twice<lanes>>(in, i)...));
  if (i < n) each_block<Out>(out + i, n - i, f, after(in, i)...);
}

// Flattened, since blocks go through memory for a call.
template <class Out, class F, class In>
[[gnu::flatten]] void scale_blocks(typename Out::type* out, size_t n, const block_factors& by, F f, const In& in) {
  if (by.length == 1) return each_pair<Out>(out, n, f, in, run<f32>{by.scale}, run<f32>{by.zero});
  size_t i = 0, k = 0;
  const auto scale_whole = [&]<class V>(std::type_identity<V>) {       // usual lengths, without a loop in each block
    for (; by.length == lanes_of<V> && n - i >= lanes_of<V>; i += lanes_of<V>, ++k) {
      fetch_codes(in, i);
      const same<f32> scale(by.scale + k), zero(by.zero + k);
      store_blocks<Out>(out + i, f(load_blocks<V>(in, i), load_blocks<V>(scale, i), load_blocks<V>(zero, i)));
    }
  };
  scale_whole(std::type_identity<twice<lanes>>{});
  scale_whole(std::type_identity<twice<twice<lanes>>>{});
  for (; i < n; i += by.length, ++k)
    each_pair<Out>(out + i, std::min(by.length, n - i), f, after(in, i), same<f32>(by.scale + k),
                   same<f32>(by.zero + k));
}

template <class T, class From> void scale(void* out, const void* in, size_t n, const block_factors& by) {
  using element = typename scalable<From>::type;
  scale_blocks<policy<T>>(static_cast<T*>(out), n, by, subtract_and_scale{},
                          run<element>{static_cast<const From*>(in)});
}

// The results of a block are computed once for each code.
template <class T, class F>
void scale_few(T* out, const uint8_t* codes, size_t n, const block_factors& by, const float* numbers, F f) {
  if (by.length == 1) {
    const few_entries<uint32_t> table(reinterpret_cast<const uint32_t*>(numbers));
    return each_pair<policy<T>>(out, n, f, numbers_of_codes{codes, table}, run<f32>{by.scale}, run<f32>{by.zero});
  }
  using bits = std::conditional_t<sizeof(T) == 2, uint16_t, uint32_t>;
  for (size_t i = 0, k = 0; i < n; i += by.length, ++k) {
    T results[16];
    each_pair<policy<T>>(results, 16, f, run<f32>{numbers}, same<f32>(by.scale + k), same<f32>(by.zero + k));
    look_up_few(reinterpret_cast<bits*>(out + i), codes + i, std::min(by.length, n - i),
                few_entries<bits>(reinterpret_cast<const bits*>(results)));
  }
}

#ifdef __AVX512BW__

// The results for all 16 codes, in a register. Codes are looked up where they lie: each place takes the word that has
// its code, and shifts this to the lowest bits, which alone count.
template <class T, size_t = sizeof(T)> class results_of_codes {
 public:
  explicit results_of_codes(const lane_pair& results) : table_(_mm512_castps_si512(results.v)) {}
  void store(T* out, const uint8_t* codes) const { store_half(out, codes), store_half(out + 16, codes + 8); }

 private:
  void store_half(T* out, const uint8_t* codes) const {
    const __m512i words = _mm512_set_epi32(1, 1, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0, 0, 0),
                  places = _mm512_set_epi32(28, 24, 20, 16, 12, 8, 4, 0, 28, 24, 20, 16, 12, 8, 4, 0);
    const __m128i stored = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(codes));
    const __m512i spread = _mm512_permutexvar_epi32(words, _mm512_castsi128_si512(stored));
    _mm512_storeu_si512(out, _mm512_permutexvar_epi32(_mm512_srlv_epi32(spread, places), table_));
  }
  __m512i table_;
};
template <class T> class results_of_codes<T, 2> {
 public:
  explicit results_of_codes(const lane_pair& results) {
    T rounded[16];
    store_blocks<policy<T>>(rounded, results);
    table_ = _mm512_broadcast_i64x4(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(rounded)));
  }
  void store(T* out, const uint8_t* codes) const {
    constexpr long long each = 0x0001'0001'0001'0001;
    const __m512i words = _mm512_set_epi64(7 * each, 6 * each, 5 * each, 4 * each, 3 * each, 2 * each, each, 0),
                  places = _mm512_set1_epi64(0x000c'0008'0004'0000);
    const __m512i spread = _mm512_permutexvar_epi16(words, _mm512_castsi128_si512(load_codes(codes)));
    _mm512_storeu_si512(out, _mm512_permutexvar_epi16(_mm512_srlv_epi16(spread, places), table_));
  }

 private:
  __m512i table_;
};

// Groups of 32 codes, `together` of which share their factors. Not inline: the loop needs all registers.
template <class T, class F, class Count>
[[gnu::noinline]] void scale_groups(T* out, const uint8_t* codes, size_t groups, Count together, const float* scale,
                                    const float* zero, const float* numbers, F f) {
  const lane_pair all = lane_pair::load(numbers);
  for (size_t i = 0; i < groups; ++scale, ++zero) {
    const results_of_codes<T> results(f(all, lane_pair(*scale), lane_pair(*zero)));
    const size_t end = together == 1 ? i + 1 : std::min<size_t>(groups, i + together);
    for (; i < end; ++i) {
      fetch_codes(codes + 16 * i);
      results.store(out + 32 * i, codes + 16 * i);
    }
  }
}

#endif

template <class T, class F>
void scale_codes(T* out, const uint8_t* codes, size_t first, size_t n, const block_factors& by, const float* numbers,
                 F f) {
  size_t done = 0;
#ifdef __AVX512BW__
  if (by.length % 32 == 0 && first % 2 == 0) {
    const auto scale = [&](auto together) {
      scale_groups(out, codes + first / 2, n / 32, together, by.scale, by.zero, numbers, f);
    };
    if (by.length == 32) scale(std::integral_constant<size_t, 1>{});           // the usual length, without a loop
    else scale(by.length / 32);
    done = n / 32 * 32;
  }
#endif
  constexpr size_t most = 2048;
  alignas(64) uint8_t bytes[most];
  if (done == 0 && n <= most) {
    unpack(4, codes, first, n, bytes);
    return scale_few(out, bytes, n, by, numbers, f);
  }
  // Whole blocks at a time, or a part of a long one.
  for (size_t count; done < n; done += count) {
    const size_t block = done / by.length, left = by.length - done % by.length;
    count = std::min({n - done, most, by.length <= most ? most / by.length * by.length : left});
    unpack(4, codes, first + done, count, bytes);
    scale_few(out + done, bytes, count, {by.length, by.scale + block, by.zero + block}, numbers, f);
  }
}

template <class T>
void scale_numbers(void* out, const void* packed, size_t first, size_t n, const block_factors& by,
                   const number_table& table) {
  const auto* const codes = static_cast<const uint8_t*>(packed);
  if (table.adds) scale_codes(static_cast<T*>(out), codes, first, n, by, table.numbers, scale_and_add{});
  else scale_codes(static_cast<T*>(out), codes, first, n, by, table.numbers, subtract_and_scale{});
}

// Floats written as integers of 8 bits.
template <class T> struct rounded_bytes {
  using type = T;
  template <class V> static V kept(V x) {
    constexpr float least = std::numeric_limits<T>::min(), most = std::numeric_limits<T>::max();
    return and_not(is_nan(x), min(max(x, V(least)), V(most)));
  }
  static void store(T* p, lanes x) { integers<T>::store(p, nearest_int(kept(x))); }
#ifdef __AVX512F__
  static void store_pair(T* p, lane_pair x) {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(p), _mm512_cvtepi32_epi8(_mm512_cvtps_epi32(kept(x).v)));
  }
#endif
};
template <class T, class From> void quantize(void* out, const void* in, size_t n, const block_factors& by) {
  scale_blocks<rounded_bytes<T>>(static_cast<T*>(out), n, by, scale_and_add{},
                                 run<policy<From>>{static_cast<const From*>(in)});
}

template <class T>
void shrink(void* out, const float* in, const int32_t* others, size_t n, const whole_factors& by) {
  const auto f = [factor = int_lanes(by.factor), offset = int_lanes(by.offset), shift = by.shift](int_lanes sum) {
    constexpr int32_t least = std::numeric_limits<T>::min(), most = std::numeric_limits<T>::max();
    return min(max(shift_right(sum * factor + offset, shift), int_lanes(least)), int_lanes(most));
  };
  const auto add = [=](lanes x, int_lanes other) { return f(truncate_to_int(x) + other); };
  T* const to = static_cast<T*>(out);
  if (others) each_block<integers<T>>(to, n, add, run<f32>{in}, run<i32>{others});
  else each_block<integers<T>>(to, n, [=](lanes x) { return f(truncate_to_int(x)); }, run<f32>{in});
}

// --- Floats to codes of 4 bits ---------------------------------------------------------------------------------------

// The lesser of all neighbours within each half, a01 a23 b01 b23; of equal ones the first.
#ifdef __AVX__
lanes lesser_neighbours(lanes a, lanes b) {
  return min(lanes(_mm256_shuffle_ps(a.v, b.v, 0xdd)), lanes(_mm256_shuffle_ps(a.v, b.v, 0x88)));
}
#else
lanes lesser_neighbours(lanes a, lanes b) {
  return min(lanes(_mm_shuffle_ps(a.lo, b.lo, 0xdd), _mm_shuffle_ps(a.hi, b.hi, 0xdd)),
             lanes(_mm_shuffle_ps(a.lo, b.lo, 0x88), _mm_shuffle_ps(a.hi, b.hi, 0x88)));
}
#endif

struct bounds {
  twice<lanes> low{std::numeric_limits<float>::infinity()}, high = -low;
  void widen(twice<lanes> x) { low = min(x, low), high = max(x, high); }
  // Those of all lanes. The greatest number is the least opposite.
  void store(float* least, float* greatest) const {
    const twice<lanes> opposite = -high;
    const int_lanes fours = bits_of(lesser_neighbours(lesser_neighbours(low.lower(), opposite.lower()),
                                                      lesser_neighbours(low.upper(), opposite.upper())));
    const __m128 eights = _mm_min_ps(_mm_castsi128_ps(fours.upper()), _mm_castsi128_ps(fours.lower()));
    const __m128 all = _mm_min_ps(_mm_movehl_ps(eights, eights), eights);
    _mm_store_ss(least, all);
    _mm_store_ss(greatest, _mm_xor_ps(_mm_movehdup_ps(all), _mm_set1_ps(-0.0f)));
  }
};

template <class T> void row_bounds(const void* in, size_t n, size_t blocks, float* low, float* high) {
  const auto* x = static_cast<const T*>(in);
  const size_t rest = n % 16;
  for (size_t b = 0; b < blocks; ++b, x += n) {
    bounds of;
    for (size_t i = 0; i < n - rest; i += 16) of.widen(load_blocks<twice<lanes>>(run<policy<T>>{x}, i));
    if (rest) {
      T last[16];
      std::fill_n(std::copy_n(x + n - rest, rest, last), 16 - rest, x[n - rest]);
      of.widen(load_blocks<twice<lanes>>(run<policy<T>>{last}, 0));
    }
    of.store(low + b, high + b);
  }
}

template <class T>
void column_bounds(const void* in, size_t n, size_t rows, ptrdiff_t step, float* low, float* high) {
  const auto* const x = static_cast<const T*>(in);
  size_t i = 0;
  for (; n - i >= 16; i += 16) {
    bounds of;
    const T* row = x + i;
    for (size_t r = 0; r < rows; ++r, row += step) of.widen(load_blocks<twice<lanes>>(run<policy<T>>{row}, 0));
    of.low.store(low + i), of.high.store(high + i);
  }
  if (i == n) return;
  bounds of;
  for (size_t r = 0; r < rows; ++r) {
    T last[16] = {};
    std::copy_n(x + static_cast<ptrdiff_t>(r) * step + i, n - i, last);
    of.widen(load_blocks<twice<lanes>>(run<policy<T>>{last}, 0));
  }
  float last[2][16];
  of.low.store(last[0]), of.high.store(last[1]);
  std::copy_n(last[0], n - i, low + i), std::copy_n(last[1], n - i, high + i);
}

// Floats rounded to codes of 4 bits, in a byte each. To round halves up, the last number below a half is added and the
// fraction cut: a half itself would lift that number to 1, too.
template <bool ties_away> struct rounded_codes {
  using type = uint8_t;
  template <class V> static V prepared(V x) {
    const V code = min(max(x, V(0.0f)), V(15.0f));
    return ties_away ? code + V(0x1.fffffep-2f) : code;
  }
  static void store(uint8_t* p, lanes x) {
    integers<uint8_t>::store(p, ties_away ? truncate_to_int(prepared(x)) : nearest_int(prepared(x)));
  }
#ifdef __AVX512F__
  static void store_pair(uint8_t* p, lane_pair x) {
    const __m512 code = prepared(x).v;
    _mm_storeu_si128(reinterpret_cast<__m128i*>(p),
                     _mm512_cvtepi32_epi8(ties_away ? _mm512_cvttps_epi32(code) : _mm512_cvtps_epi32(code)));
  }
#endif
};
template <bool ties_away, class T> void encode(uint8_t* codes, const void* x, size_t n, const block_factors& by) {
  scale_blocks<rounded_codes<ties_away>>(codes, n, by, subtract_and_scale{}, run<policy<T>>{static_cast<const T*>(x)});
}

struct count_borders {
  const float* borders;
  template <class V> V operator()(V x, V scale, V) const {
    V count(0.0f);
    for (int k = 0; k < 15; ++k) count = count + (V(1.0f) & (V(borders[k]) < x * scale));
    return count;
  }
};
template <class T>
void encode_by(uint8_t* codes, const void* x, size_t n, const block_factors& by, const float* borders) {
  scale_blocks<rounded_codes<false>>(codes, n, by, count_borders{borders},
                                     run<policy<T>>{static_cast<const T*>(x)});
}

void pack(uint8_t* __restrict packed, const uint8_t* codes, size_t pairs) {
  for (size_t i = 0; i < pairs; ++i) {
    uint16_t pair;
    std::memcpy(&pair, codes + 2 * i, sizeof pair);
    packed[i] = static_cast<uint8_t>(pair | pair >> 4);
  }
}

template <class T, class... From> constexpr void add_result(code_kernels& table, type_list<From...>) {
  const size_t i = scaled_types::index(code_of<T>);
  ((table.scale[i][scalable_types::index(code_of<From>)] = scale<T, From>), ...);
  table.scale_numbers[i] = scale_numbers<T>;
  table.quantize[0][i] = quantize<int8_t, T>;
  table.quantize[1][i] = quantize<uint8_t, T>;
  table.row_bounds[i] = row_bounds<T>;
  table.column_bounds[i] = column_bounds<T>;
  table.encode[0][i] = encode<false, T>;
  table.encode[1][i] = encode<true, T>;
  table.encode_by[i] = encode_by<T>;
}
template <class... T> constexpr code_kernels make_table(type_list<T...>) {
  code_kernels table{unpack, {look_up<uint8_t>, look_up<uint16_t>, look_up<uint32_t>}, {}, {}, {},
                     {shrink<int8_t>, shrink<uint8_t>}, {}, {}, {}, {}, pack};
  (add_result<T>(table, scalable_types{}), ...);
  return table;
}

}  // namespace

extern constexpr code_kernels code_table = make_table(scaled_types{});

}  // namespace velt::VELT_ISA
