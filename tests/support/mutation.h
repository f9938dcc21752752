// Alters texts and binary data at random, in the same way for the same seed, to see what readers make of them.
//
//   Mutator mutate;
//   for (size_t budget = mutation_budget(4000); budget-- > 0;) read(mutate.text(sample, another_sample));
//
// Long runs by hand: VELT_MUTATIONS says how many, VELT_MUTATION_SEED which ones.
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

inline size_t number_from_environment(const char* name, size_t usual) {
  const char* wanted = std::getenv(name);
  return wanted ? std::strtoull(wanted, nullptr, 10) : usual;
}
inline size_t mutation_budget(size_t usual) { return number_from_environment("VELT_MUTATIONS", usual); }

class Mutator {
 public:
  explicit Mutator(uint64_t seed = number_from_environment("VELT_MUTATION_SEED", 1)) : random_(seed) {}

  // Replaces, removes, repeats and inserts words, with those of `other` and with numbers that are often forgotten.
  std::string text(std::string_view original, std::string_view other) {
    std::string data(original);
    for (size_t changes = 1 + below(3); changes-- > 0 && !data.empty();) {
      if (below(8) == 0) {
        bits(data);
        continue;
      }
      const std::string_view word = word_at(data, below(data.size()));
      const size_t at = static_cast<size_t>(word.data() - data.data()), length = word.size();
      const std::string replacement = other.empty() || below(4) == 0
                                          ? std::string(numbers[below(std::size(numbers))])
                                          : std::string(word_at(other, below(other.size())));
      switch (below(6)) {
        case 0: data.erase(at, length); break;
        case 1: data.insert(at, replacement); break;
        case 2: data.insert(at, data.substr(at, 1 + below(64))); break;
        case 3: data.erase(at, 1 + below(64)); break;
        default: data.replace(at, length, replacement); break;
      }
    }
    return data;
  }

  // Flips bits and overwrites whole numbers; the size changes now and then.
  std::string binary(std::string_view original) {
    std::string data(original);
    for (size_t changes = 1 + below(4); changes-- > 0 && !data.empty();) {
      constexpr uint64_t values[] = {0, 1, 7, 8, 9, 0x7f, 0x80, 0xffff, 0x7fffffff, 0x80000000, 0xffffffff,
                                     0x100000000, ~uint64_t{0} >> 1, ~uint64_t{0} << 63, ~uint64_t{0}};
      const size_t width = size_t{1} << below(4), at = below(data.size()) / width * width;
      const uint64_t value = values[below(std::size(values))];
      if (below(32) == 0) data.resize(below(data.size() + 1));
      else if (below(3) == 0) bits(data);
      else std::memcpy(data.data() + at, &value, std::min(width, data.size() - at));
    }
    return data;
  }

  // Changes one to three 8-byte words, mostly before `records_end`: they get near values, or values that overflow.
  void words(std::span<std::byte> data, size_t records_end) {
    for (size_t changes = 1 + below(3); changes-- > 0;) {
      const size_t end = below(4) ? records_end : data.size(), at = below(std::max<size_t>(end / 8, 1)) * 8;
      if (at + 8 > data.size()) continue;
      uint64_t word;
      std::memcpy(&word, data.data() + at, 8);
      switch (below(5)) {
        case 0: word ^= uint64_t{1} << below(64); break;
        case 1: word += below(17) - 8; break;
        case 2: word = below(2) ? ~uint64_t{0} : uint64_t{1} << 63; break;
        case 3: word = below(64); break;
        case 4: word = (word & 0xffffffff) | random_() << 32; break;
      }
      std::memcpy(data.data() + at, &word, 8);
    }
  }

  size_t below(size_t n) { return static_cast<size_t>(random_() % n); }

 private:
  static constexpr std::string_view numbers[] = {"0",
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

  void bits(std::string& data) { data[below(data.size())] ^= static_cast<char>(1 << below(8)); }

  // The run of letters and digits around a place, or the one character there.
  static std::string_view word_at(std::string_view data, size_t at) {
    const auto inside = [&](size_t i) { return std::isalnum(static_cast<unsigned char>(data[i])) || data[i] == '_'; };
    if (!inside(at)) return data.substr(at, 1);
    size_t begin = at, end = at;
    while (begin > 0 && inside(begin - 1)) --begin;
    while (end < data.size() && inside(end)) ++end;
    return data.substr(begin, end - begin);
  }

  std::mt19937_64 random_;
};

}  // namespace velt::test
