// Reads and writes packed codes of up to 8 bits. A code is a quantized value, or an index into a palette. Code i of b
// bits begins at bit i * b, where bit 0 is the lowest bit of the first byte.
#pragma once

#include <cstddef>
#include <cstdint>

namespace velt {

// Returns the number of bytes that packed codes need. The last byte may have unused bits. Can't overflow.
constexpr size_t packed_code_bytes(size_t code_count, size_t bits) {
  return code_count / 8 * bits + (code_count % 8 * bits + 7) / 8;
}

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
  constexpr unsigned low_code = 0x0f, high_code = 0xf0;        // the bits of the codes in a byte
  uint8_t& byte = static_cast<uint8_t*>(codes)[i / 2];
  if (i % 2 == 0) byte = static_cast<uint8_t>((byte & high_code) | code);
  else byte = static_cast<uint8_t>((byte & low_code) | code << 4);
}

}  // namespace velt
