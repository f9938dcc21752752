// Streams of random 32-bit words. A copy of a stream continues at the same position. `skip_words` advances a stream
// without drawing words.
#pragma once

#include "kernels/random/aes.h"

#include <velt/random.h>

#include <cstddef>
#include <cstdint>

namespace velt {

// The random generator PCG32 with sixteen interleaved states. Random word n is the output of state n % 16, which then
// advances.
struct pcg32_stream {
  uint64_t states[16];

  explicit pcg32_stream(uint64_t seed = 0);
  void draw_words(uint32_t* words, size_t count);
  void skip_words(uint64_t count);
};

// A random generator that encrypts a counter with AES-128. The key is the seed, repeated. Random words are read from
// blocks of 8192 bytes. The current block begins with the cipher block number `counter`, and `position` is the number
// of bytes that have been read from it.
struct keystream {
  uint64_t key[2];
  uint64_t counter = 0, reserved = 0, position = 0;

  static constexpr uint64_t block_bytes = 8192;

  explicit keystream(uint64_t seed = 0) : key{seed, seed} {}
  void draw_words(const aes128& cipher, uint32_t* words, size_t count);  // `cipher` must have been created with `key`
  void skip_words(uint64_t count);
};
// Callers save these states, so their sizes must not change.
static_assert(sizeof(pcg32_stream) == 128 && sizeof(keystream) == 40);

// A stream of random words from one of the two generators, PCG32 or AES-128.
class random_stream {
 public:
  random_stream(VELTRandomGeneratorMethod method, uint64_t seed)
      : uses_pcg32_(method == VELTRandomGeneratorMethodPCG32),
        pcg32_(seed),
        keystream_(seed),
        cipher_(keystream_.key) {}

  void draw_words(uint32_t* words, size_t count) {
    if (uses_pcg32_) pcg32_.draw_words(words, count);
    else keystream_.draw_words(cipher_, words, count);
  }
  void skip_words(uint64_t count) { uses_pcg32_ ? pcg32_.skip_words(count) : keystream_.skip_words(count); }

  size_t state_size() const { return uses_pcg32_ ? sizeof pcg32_ : sizeof keystream_; }
  void get_state(void* state) const;
  bool set_state(const void* state);           // returns false if the state is invalid

 private:
  bool uses_pcg32_;                            // whether `pcg32_` is used; otherwise `keystream_` and `cipher_`
  pcg32_stream pcg32_;
  keystream keystream_;
  aes128 cipher_;
};

}  // namespace velt
