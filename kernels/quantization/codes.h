// Reads and writes packed codes of up to 8 bits. A code is a quantized value, or an index into a palette. Code i of b
// bits begins at bit i * b, where bit 0 is the lowest bit of the first byte.
#pragma once

#include <cstddef>
#include <cstdint>

namespace velt {

// Returns code i. Reads only the bytes that contain bits of this code.
inline unsigned read_code(const void* codes, unsigned bits, size_t i) {
  const uint8_t* const packed = static_cast<const uint8_t*>(codes) + i * bits / 8;
  const unsigned shift = i * bits % 8;
  unsigned bits_read = *packed;
  if (shift + bits > 8) bits_read |= unsigned{packed[1]} << 8;
  return bits_read >> shift & ((1u << bits) - 1);
}

// Writes 4-bit code i. The other code in the same byte keeps its value.
inline void write_nibble(void* codes, size_t i, unsigned code) {
  uint8_t& byte = static_cast<uint8_t*>(codes)[i / 2];
  byte = static_cast<uint8_t>(i % 2 ? (byte & 0x0f) | code << 4 : (byte & 0xf0) | code);
}

}  // namespace velt
