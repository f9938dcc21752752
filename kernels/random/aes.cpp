#include "kernels/random/aes.h"

#include <immintrin.h>

#include <array>
#include <bit>
#include <cstring>

namespace velt {
namespace {

constexpr uint8_t multiply_by_2(uint8_t x) { return static_cast<uint8_t>(x << 1 ^ (x >> 7) * 0x1b); }

// Computes the S-box of AES, which consists of the inverse in GF(2^8), followed by an affine map. `element` takes the
// values of all powers of the generator 3, and `inverse` is the inverse of `element`.
constexpr std::array<uint8_t, 256> make_sbox() {
  std::array<uint8_t, 256> table{};
  uint8_t element = 1, inverse = 1;
  do {
    element = static_cast<uint8_t>(element ^ multiply_by_2(element));
    inverse = static_cast<uint8_t>(inverse ^ inverse << 1);
    inverse = static_cast<uint8_t>(inverse ^ inverse << 2);
    inverse = static_cast<uint8_t>(inverse ^ inverse << 4);
    if (inverse & 0x80) inverse ^= 0x09;
    table[element] = static_cast<uint8_t>(inverse ^ std::rotl(inverse, 1) ^ std::rotl(inverse, 2) ^
                                          std::rotl(inverse, 3) ^ std::rotl(inverse, 4) ^ 0x63);
  } while (element != 1);
  table[0] = 0x63;
  return table;
}
constexpr std::array<uint8_t, 256> sbox = make_sbox();

void write_counter(uint64_t counter, uint8_t* block) {
  const uint64_t big_endian_counter = __builtin_bswap64(counter);
  std::memset(block, 0, 8);
  std::memcpy(block + 8, &big_endian_counter, 8);
}

void encrypt_block(const uint8_t (&round_keys)[11][16], uint8_t* block) {
  const auto add_key = [&](int round) {
    for (int i = 0; i < 16; ++i) block[i] ^= round_keys[round][i];
  };
  add_key(0);
  for (int round = 1; round <= 10; ++round) {
    uint8_t substituted[16];
    for (int i = 0; i < 16; ++i) substituted[i] = sbox[block[(i + 4 * (i % 4)) % 16]];
    for (int i = 0; i < 16; ++i) {
      const uint8_t *column = substituted + i / 4 * 4, value = column[i % 4], next_value = column[(i + 1) % 4],
                    column_sum = column[0] ^ column[1] ^ column[2] ^ column[3];
      block[i] = round == 10 ? value : static_cast<uint8_t>(value ^ column_sum ^ multiply_by_2(value ^ next_value));
    }
    add_key(round);
  }
}

// Encrypts eight blocks in parallel, to hide the latency of the AES instructions.
[[gnu::target("aes,sse4.1")]] void encrypt_counters_aesni(const uint8_t (&round_keys)[11][16], uint64_t first_counter,
                                                          size_t count, std::byte* out) {
  __m128i keys[11];
  for (int i = 0; i < 11; ++i) keys[i] = _mm_load_si128(reinterpret_cast<const __m128i*>(round_keys[i]));
  constexpr size_t parallel_blocks = 8;
  for (size_t begin = 0; begin < count; begin += parallel_blocks) {
    const size_t block_count = count - begin < parallel_blocks ? count - begin : parallel_blocks;
    __m128i blocks[parallel_blocks];
    for (size_t i = 0; i < parallel_blocks; ++i)
      blocks[i] =
          _mm_xor_si128(_mm_set_epi64x(static_cast<int64_t>(__builtin_bswap64(first_counter + begin + i)), 0), keys[0]);
    for (int round = 1; round < 10; ++round)
      for (__m128i& state : blocks) state = _mm_aesenc_si128(state, keys[round]);
    for (size_t i = 0; i < parallel_blocks; ++i) {
      blocks[i] = _mm_aesenclast_si128(blocks[i], keys[10]);
      if (i < block_count) _mm_storeu_si128(reinterpret_cast<__m128i*>(out + (begin + i) * 16), blocks[i]);
    }
  }
}

}  // namespace

aes128::aes128(const uint64_t (&key)[2]) {
  std::memcpy(round_keys_[0], key, 16);
  uint8_t round_constant = 1;
  for (int round = 1; round <= 10; ++round, round_constant = multiply_by_2(round_constant)) {
    const uint8_t* const previous_key = round_keys_[round - 1];
    uint8_t* const round_key = round_keys_[round];
    for (int i = 0; i < 4; ++i) round_key[i] = previous_key[i] ^ sbox[previous_key[12 + (i + 1) % 4]];
    round_key[0] ^= round_constant;
    for (int i = 4; i < 16; ++i) round_key[i] = previous_key[i] ^ round_key[i - 4];
  }
}

void aes128::encrypt_counters(uint64_t first_counter, size_t count, std::byte* out) const {
  if (__builtin_cpu_supports("aes")) return encrypt_counters_aesni(round_keys_, first_counter, count, out);
  for (size_t i = 0; i < count; ++i) {
    uint8_t block[16];
    write_counter(first_counter + i, block);
    encrypt_block(round_keys_, block);
    std::memcpy(out + i * 16, block, 16);
  }
}

}  // namespace velt
