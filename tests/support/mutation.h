// Makes random changes to texts and binary data, to test parsers with invalid input. The same seed makes the same
// changes.
//
//   Mutator mutate;
//   for (size_t budget = mutation_budget(4000); budget-- > 0;) read(mutate.text(sample, another_sample));
//
// For long tests, set the number of changed samples in VELT_MUTATIONS, and the seed in VELT_MUTATION_SEED.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <random>
#include <span>
#include <string>
#include <string_view>

namespace velt::test {

inline size_t get_env_number(const char* name, size_t default_value) {
  const char* value = std::getenv(name);
  return value ? std::strtoull(value, nullptr, 10) : default_value;
}
inline size_t mutation_budget(size_t default_count) { return get_env_number("VELT_MUTATIONS", default_count); }

class Mutator {
 public:
  explicit Mutator(uint64_t seed = get_env_number("VELT_MUTATION_SEED", 1)) : random_(seed) {}

  // Replaces, removes, repeats and inserts words. New words are taken from `other`, or are numbers that often cause
  // overflows and other edge cases.
  std::string text(std::string_view original, std::string_view other) {
    std::string data(original);
    for (size_t remaining_changes = 1 + below(3); remaining_changes-- > 0 && !data.empty();) {
      if (below(8) == 0) {
        flip_random_bit(data);
        continue;
      }
      const std::string_view word = find_word(data, below(data.size()));
      const size_t offset = static_cast<size_t>(word.data() - data.data()), length = word.size();
      const std::string replacement = other.empty() || below(4) == 0
                                          ? std::string(replacement_numbers[below(std::size(replacement_numbers))])
                                          : std::string(find_word(other, below(other.size())));
      switch (below(6)) {
        case 0: data.erase(offset, length); break;
        case 1: data.insert(offset, replacement); break;
        case 2: data.insert(offset, data.substr(offset, 1 + below(64))); break;
        case 3: data.erase(offset, 1 + below(64)); break;
        default: data.replace(offset, length, replacement); break;
      }
    }
    return data;
  }

  // Flips bits, and overwrites integers with edge cases. Sometimes changes the size.
  std::string binary(std::string_view original) {
    std::string data(original);
    for (size_t remaining_changes = 1 + below(4); remaining_changes-- > 0 && !data.empty();) {
      constexpr uint64_t values[] = {0, 1, 7, 8, 9, 0x7f, 0x80, 0xffff, 0x7fffffff, 0x80000000, 0xffffffff,
                                     0x100000000, ~uint64_t{0} >> 1, ~uint64_t{0} << 63, ~uint64_t{0}};
      const size_t width = size_t{1} << below(4), offset = below(data.size()) / width * width;
      const uint64_t value = values[below(std::size(values))];
      if (below(32) == 0) data.resize(below(data.size() + 1));
      else if (below(3) == 0) flip_random_bit(data);
      else std::memcpy(data.data() + offset, &value, std::min(width, data.size() - offset));
    }
    return data;
  }

  // Changes one to three 64-bit words, mostly before `records_end`. Flips a bit, adds a number from -8 to 8, stores a
  // value that causes overflows or one below 64, or replaces the upper 32 bits by random ones.
  void words(std::span<std::byte> data, size_t records_end) {
    for (size_t remaining_changes = 1 + below(3); remaining_changes-- > 0;) {
      const size_t end = below(4) ? records_end : data.size(), offset = below(std::max<size_t>(end / 8, 1)) * 8;
      if (offset + 8 > data.size()) continue;
      uint64_t word;
      std::memcpy(&word, data.data() + offset, 8);
      switch (below(5)) {
        case 0: word ^= uint64_t{1} << below(64); break;
        case 1: word += below(17) - 8; break;
        case 2: word = below(2) ? ~uint64_t{0} : uint64_t{1} << 63; break;
        case 3: word = below(64); break;
        case 4: word = (word & 0xffffffff) | random_() << 32; break;
      }
      std::memcpy(data.data() + offset, &word, 8);
    }
  }

  size_t below(size_t n) { return static_cast<size_t>(random_() % n); }

 private:
  static constexpr std::string_view replacement_numbers[] = {"0",
                                                             "1",
                                                             "-1",
                                                             "2",
                                                             "7",
                                                             "8",
                                                             "9",
                                                             "64",
                                                             "255",
                                                             "256",
                                                             "1024",
                                                             "65536",
                                                             "2147483647",
                                                             "-2147483648",
                                                             "4294967296",
                                                             "4611686018427387904",
                                                             "9223372036854775807",
                                                             "-9223372036854775808",
                                                             "18446744073709551616",
                                                             "0.0",
                                                             "1e38",
                                                             "1e-45",
                                                             "?"};

  void flip_random_bit(std::string& data) { data[below(data.size())] ^= static_cast<char>(1 << below(8)); }

  // Returns the word at a position, or the character if it isn't a letter, digit or underscore.
  static std::string_view find_word(std::string_view data, size_t position) {
    const auto is_word_character = [&](size_t i) {
      return std::isalnum(static_cast<unsigned char>(data[i])) || data[i] == '_';
    };
    if (!is_word_character(position)) return data.substr(position, 1);
    size_t begin = position, end = position;
    while (begin > 0 && is_word_character(begin - 1)) --begin;
    while (end < data.size() && is_word_character(end)) ++end;
    return data.substr(begin, end - begin);
  }

  std::mt19937_64 random_;
};

}  // namespace velt::test
