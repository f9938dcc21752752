// AES-128, forward only: what a keystream needs.
#pragma once

#include <cstddef>
#include <cstdint>

namespace velt {

class aes128 {
 public:
  explicit aes128(const uint64_t (&key)[2]);

  // Encrypts the numbers first, first + 1, ... as 128-bit big-endian integers: 16 bytes for each.
  void encrypt_counters(uint64_t first, size_t count, std::byte* out) const;

 private:
  alignas(16) uint8_t round_keys_[11][16];
};

}  // namespace velt
