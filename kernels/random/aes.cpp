#include "kernels/random/aes.h"

#include <immintrin.h>

#include <array>
#include <bit>
#include <cstring>

namespace velt {
namespace {

constexpr uint8_t times2(uint8_t x) { return static_cast<uint8_t>(x << 1 ^ (x >> 7) * 0x1b); }

// The inverse in the field of 256 elements, then an affine map; 3 is a generator, and 0xf6 its inverse.
constexpr std::array<uint8_t, 256> make_substitution() {
  std::array<uint8_t, 256> box{};
  uint8_t p = 1, q = 1;
  do {
    p = static_cast<uint8_t>(p ^ times2(p));
    q = static_cast<uint8_t>(q ^ q << 1);
    q = static_cast<uint8_t>(q ^ q << 2);
    q = static_cast<uint8_t>(q ^ q << 4);
    if (q & 0x80) q ^= 0x09;
    box[p] = static_cast<uint8_t>(q ^ std::rotl(q, 1) ^ std::rotl(q, 2) ^ std::rotl(q, 3) ^ std::rotl(q, 4) ^ 0x63);
  } while (p != 1);
  box[0] = 0x63;
  return box;
}
constexpr std::array<uint8_t, 256> substitution = make_substitution();

void write_counter(uint64_t number, uint8_t* block) {
  const uint64_t bytes = __builtin_bswap64(number);
  std::memset(block, 0, 8);
  std::memcpy(block + 8, &bytes, 8);
}

void encrypt(const uint8_t (&keys)[11][16], uint8_t* block) {
  const auto add_key = [&](int round) {
    for (int i = 0; i < 16; ++i) block[i] ^= keys[round][i];
  };
  add_key(0);
  for (int round = 1; round <= 10; ++round) {
    uint8_t moved[16];
    for (int i = 0; i < 16; ++i) moved[i] = substitution[block[(i + 4 * (i % 4)) % 16]];
    for (int i = 0; i < 16; ++i) {
      const uint8_t *column = moved + i / 4 * 4, a = column[i % 4], b = column[(i + 1) % 4],
                    all = column[0] ^ column[1] ^ column[2] ^ column[3];
      block[i] = round == 10 ? a : static_cast<uint8_t>(a ^ all ^ times2(a ^ b));
    }
    add_key(round);
  }
}

// Eight blocks side by side hide the latency of the instruction.
[[gnu::target("aes,sse4.1")]] void encrypt_counters_fast(const uint8_t (&keys)[11][16], uint64_t first, size_t count,
                                                         std::byte* out) {
  __m128i key[11];
  for (int i = 0; i < 11; ++i) key[i] = _mm_load_si128(reinterpret_cast<const __m128i*>(keys[i]));
  constexpr size_t side_by_side = 8;
  for (size_t done = 0; done < count; done += side_by_side) {
    const size_t n = count - done < side_by_side ? count - done : side_by_side;
    __m128i block[side_by_side];
    for (size_t i = 0; i < side_by_side; ++i)
      block[i] = _mm_xor_si128(_mm_set_epi64x(static_cast<int64_t>(__builtin_bswap64(first + done + i)), 0), key[0]);
    for (int round = 1; round < 10; ++round)
      for (__m128i& each : block) each = _mm_aesenc_si128(each, key[round]);
    for (size_t i = 0; i < side_by_side; ++i) {
      block[i] = _mm_aesenclast_si128(block[i], key[10]);
      if (i < n) _mm_storeu_si128(reinterpret_cast<__m128i*>(out + (done + i) * 16), block[i]);
    }
  }
}

}  // namespace

aes128::aes128(const uint64_t (&key)[2]) {
  std::memcpy(round_keys_[0], key, 16);
  uint8_t constant = 1;
  for (int round = 1; round <= 10; ++round, constant = times2(constant)) {
    const uint8_t* const before = round_keys_[round - 1];
    uint8_t* const now = round_keys_[round];
    for (int i = 0; i < 4; ++i) now[i] = before[i] ^ substitution[before[12 + (i + 1) % 4]];
    now[0] ^= constant;
    for (int i = 4; i < 16; ++i) now[i] = before[i] ^ now[i - 4];
  }
}

void aes128::encrypt_counters(uint64_t first, size_t count, std::byte* out) const {
  if (__builtin_cpu_supports("aes")) return encrypt_counters_fast(round_keys_, first, count, out);
  for (size_t i = 0; i < count; ++i) {
    uint8_t block[16];
    write_counter(first + i, block);
    encrypt(round_keys_, block);
    std::memcpy(out + i * 16, block, 16);
  }
}

}  // namespace velt
