// AES-128 encryption in counter mode, which generates a keystream.
#pragma once

#include <cstddef>
#include <cstdint>

namespace velt {

// Round key 0 is the key itself. Each of the ten rounds has another one.
using aes128_round_keys = uint8_t[11][16];

class aes128 {
 public:
  explicit aes128(const uint64_t (&key)[2]);

  // Encrypts the integers from `first_counter` to `first_counter + count - 1`, as big-endian blocks of 16 bytes. Writes
  // 16 bytes for each integer.
  void encrypt_counters(uint64_t first_counter, size_t count, std::byte* out) const;

 private:
  alignas(16) aes128_round_keys round_keys_;
};

}  // namespace velt
