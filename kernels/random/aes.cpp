#include "kernels/random/aes.h"

#include <immintrin.h>

#include <array>
#include <bit>
#include <cstring>

namespace velt {
namespace {

constexpr int round_count = 10;

// Multiplies by 2 in GF(2^8), the finite field of AES. Its elements are polynomials modulo x^8 + x^4 + x^3 + x + 1.
constexpr uint8_t multiply_by_2(uint8_t x) {
  constexpr int reduction = 0x1b;                // x^8, reduced by the modulus
  const bool overflows = x & 0x80;
  return static_cast<uint8_t>(x << 1 ^ (overflows ? reduction : 0));
}

// Divides by 3 in GF(2^8).
constexpr uint8_t divide_by_3(uint8_t x) {
  x = static_cast<uint8_t>(x ^ x << 1);
  x = static_cast<uint8_t>(x ^ x << 2);
  x = static_cast<uint8_t>(x ^ x << 4);
  return x & 0x80 ? x ^ 0x09 : x;
}

constexpr uint8_t sbox_affine_map(uint8_t x) {
  return static_cast<uint8_t>(x ^ std::rotl(x, 1) ^ std::rotl(x, 2) ^ std::rotl(x, 3) ^ std::rotl(x, 4) ^ 0x63);
}

// Computes the S-box of AES: the inverse in GF(2^8), followed by an affine map. The inverse of 0 is 0.
constexpr std::array<uint8_t, 256> make_sbox() {
  std::array<uint8_t, 256> table{};
  table[0] = sbox_affine_map(0);
  // The powers of 3 are all elements except 0.
  uint8_t power = 1, inverse = 1;
  do {
    power = static_cast<uint8_t>(power ^ multiply_by_2(power));
    inverse = divide_by_3(inverse);
    table[power] = sbox_affine_map(inverse);
  } while (power != 1);
  return table;
}
constexpr std::array<uint8_t, 256> sbox = make_sbox();

void write_counter(uint64_t counter, uint8_t* block) {
  const uint64_t big_endian_counter = __builtin_bswap64(counter);
  std::memset(block, 0, 8);
  std::memcpy(block + 8, &big_endian_counter, 8);
}

// Multiplies a column of four bytes by the matrix of AES.
void mix_column(uint8_t* column) {
  const uint8_t sum = column[0] ^ column[1] ^ column[2] ^ column[3];
  const uint8_t first = column[0];
  for (int i = 0; i < 4; ++i) {
    const uint8_t next = i == 3 ? first : column[i + 1];
    column[i] = static_cast<uint8_t>(column[i] ^ sum ^ multiply_by_2(column[i] ^ next));
  }
}

// Encrypts 16 bytes with AES-128. The block is a matrix of four columns, which are contiguous. Each round substitutes
// all bytes, rotates the rows, mixes the bytes of each column, except in the last round, and adds the round key.
void encrypt_block(const aes128_round_keys& round_keys, uint8_t* block) {
  const auto add_key = [&](int round) {
    for (int i = 0; i < 16; ++i) block[i] ^= round_keys[round][i];
  };
  add_key(0);
  for (int round = 1; round <= round_count; ++round) {
    uint8_t substituted[16];
    // Row r is rotated by r columns.
    for (int i = 0; i < 16; ++i) substituted[i] = sbox[block[(i + 4 * (i % 4)) % 16]];
    if (round != round_count)
      for (int column = 0; column < 4; ++column) mix_column(substituted + 4 * column);
    std::memcpy(block, substituted, 16);
    add_key(round);
  }
}

// Encrypts `count` integers from `first_counter` on, as big-endian blocks of 16 bytes. Processes eight blocks in
// parallel, to hide the latency of the AES instructions.
[[gnu::target("aes,sse4.1")]] void encrypt_counters_aesni(const aes128_round_keys& round_keys, uint64_t first_counter,
                                                          size_t count, std::byte* out) {
  __m128i keys[round_count + 1];
  for (int i = 0; i <= round_count; ++i) keys[i] = _mm_load_si128(reinterpret_cast<const __m128i*>(round_keys[i]));
  constexpr size_t parallel_blocks = 8;
  for (size_t begin = 0; begin < count; begin += parallel_blocks) {
    const size_t stored_blocks = count - begin < parallel_blocks ? count - begin : parallel_blocks;
    __m128i blocks[parallel_blocks];
    for (size_t i = 0; i < parallel_blocks; ++i) {
      const uint64_t big_endian_counter = __builtin_bswap64(first_counter + begin + i);
      blocks[i] = _mm_xor_si128(_mm_set_epi64x(static_cast<int64_t>(big_endian_counter), 0), keys[0]);
    }
    for (int round = 1; round < round_count; ++round)
      for (__m128i& block : blocks) block = _mm_aesenc_si128(block, keys[round]);
    for (size_t i = 0; i < parallel_blocks; ++i) {
      blocks[i] = _mm_aesenclast_si128(blocks[i], keys[round_count]);
      if (i < stored_blocks) _mm_storeu_si128(reinterpret_cast<__m128i*>(out + (begin + i) * 16), blocks[i]);
    }
  }
}

}  // namespace

// Computes the keys of all rounds, as AES-128 specifies. Round key 0 is the key itself. A round key consists of four
// words of four bytes. The first word is that of the previous round key, combined with the substituted bytes of its
// last word and a constant. Each other word is that of the previous round key, combined with the word before it.
aes128::aes128(const uint64_t (&key)[2]) {
  std::memcpy(round_keys_[0], key, 16);
  uint8_t round_constant = 1;
  for (int round = 1; round <= round_count; ++round) {
    const uint8_t* const previous_key = round_keys_[round - 1];
    const uint8_t* const last_word = previous_key + 12;
    uint8_t* const round_key = round_keys_[round];
    for (int i = 0; i < 4; ++i) round_key[i] = previous_key[i] ^ sbox[last_word[(i + 1) % 4]];
    round_key[0] ^= round_constant;
    for (int i = 4; i < 16; ++i) round_key[i] = previous_key[i] ^ round_key[i - 4];
    round_constant = multiply_by_2(round_constant);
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
