// AES-128 encryption, for a keystream in counter mode.
#pragma once

#include <cstddef>
#include <cstdint>

namespace velt {

class aes128 {
 public:
  explicit aes128(const uint64_t (&key)[2]);

  // Encrypts the `count` integers from `first_counter` on, as 128-bit big-endian blocks. Writes 16 bytes for each.
  void encrypt_counters(uint64_t first_counter, size_t count, std::byte* out) const;

 private:
  alignas(16) uint8_t round_keys_[11][16];
};

}  // namespace velt
