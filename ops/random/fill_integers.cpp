// Bits of random words, as many as the largest value needs. What lies above the range is thrown away, and the next bits
// are tried: so every value is as likely as the others.
#include "foundation/element.h"
#include "foundation/message.h"
#include "ops/random/fill_rows.h"
#include "ops/random/generator.h"

#include <bit>
#include <limits>

namespace velt {
namespace {

// Values low + 0 to low + count - 1 of W bits, modulo 2^W.
template <class W> struct integer_rule {
  W low, count;
  bool must_run_in_order;                      // values may be thrown away: nobody knows how many words they take

  static constexpr size_t group = 64 / sizeof(W), single_words = sizeof(W) == 8 ? 2 : 1;
  using word = std::conditional_t<sizeof(W) == 8, uint64_t, uint32_t>;

  integer_rule(W low, W count) : low(low), count(count), must_run_in_order(!std::has_single_bit(count)) {}

  uint64_t words(uint64_t n) const { return n / group * 16 + n % group * single_words; }
  int bits() const { return std::bit_width(static_cast<W>(count - 1)); }
  template <class T>
  static T mask(int bits) {
    return bits == 0 ? 0 : std::numeric_limits<T>::max() >> (sizeof(T) * 8 - bits);
  }

  void write(random_stream& stream, size_t n, void* out) const {
    W* to = static_cast<W*>(out);
    for (; n >= group; n -= group, to += group) write_group(stream, to);
    for (; n > 0; --n) *to++ = static_cast<W>(low + draw_one(stream));
  }

  // All lanes go on until each has a value; one that has may take another.
  void write_group(random_stream& stream, W* to) const {
    const int width = bits();
    const W low_bits = mask<W>(width);
    alignas(64) W lanes[group], values[group] = {};
    alignas(64) W waiting[group];
    std::fill_n(waiting, group, W{1});
    for (int left = -1;; left -= width) {
      if (left < width) stream.draw(reinterpret_cast<uint32_t*>(lanes), 16), left = sizeof(W) * 8;
      W any = 0;
      for (size_t i = 0; i < group; ++i) {
        const W candidate = lanes[i] & low_bits;
        const bool fits = candidate < count;
        values[i] = fits ? candidate : values[i];
        waiting[i] = fits ? W{0} : waiting[i];
        any |= waiting[i];
        lanes[i] = static_cast<W>(width == sizeof(W) * 8 ? 0 : lanes[i] >> width);
      }
      if (!any) break;
    }
    for (size_t i = 0; i < group; ++i) to[i] = static_cast<W>(low + values[i]);
  }

  W draw_one(random_stream& stream) const {
    const int width = bits(), all = sizeof(word) * 8;
    for (;;) {
      uint32_t drawn[2];
      stream.draw(drawn, single_words);
      word rest = drawn[0];
      if constexpr (single_words == 2) rest = rest << 32 | drawn[1];
      for (int left = all; left >= width; left -= width) {
        const word candidate = rest & mask<word>(width);
        if (candidate < count) return static_cast<W>(candidate);
        rest = width == all ? 0 : rest >> width;
      }
    }
  }
};

template <class T> bool clip(int64_t& low, int64_t& high) {
  constexpr int64_t least = std::numeric_limits<T>::min(), most = std::numeric_limits<T>::max();
  const int64_t low_given = low, high_given = high;
  low = std::clamp(low, least, most);
  high = std::clamp(high, least, most);
  return low < high || complain("VELT Random Fill Uniform Integer:%s range (%d, %d) is empty\n",
                                low != low_given || high != high_given ? " (clipped)" : "", static_cast<int>(low),
                                static_cast<int>(high));
}

bool check_long(VELTDataType type, int64_t& low, int64_t high) {
  if (low >= high)
    return complain("VELT Random Fill Uniform Integer: range (%lld, %lld) is empty\n", static_cast<long long>(low),
                    static_cast<long long>(high));
  if (type == VELTDataTypeInt64) return true;
  low = std::max<int64_t>(low, 0);
  return high > 0 || complain("VELT Random Fill Uniform Integer:%s range (%llu, %lld) is empty\n", " (clipped)",
                              static_cast<unsigned long long>(low), 0LL);
}

bool check_range(VELTDataType type, int64_t& low, int64_t& high) {
  switch (type) {
    case VELTDataTypeInt8: return clip<int8_t>(low, high);
    case VELTDataTypeUInt8: return clip<uint8_t>(low, high);
    case VELTDataTypeInt16: return clip<int16_t>(low, high);
    case VELTDataTypeUInt16: return clip<uint16_t>(low, high);
    case VELTDataTypeInt32: return clip<int32_t>(low, high);
    case VELTDataTypeUInt32: return clip<uint32_t>(low, high);
    case VELTDataTypeInt64:
    case VELTDataTypeUInt64: return check_long(type, low, high);
    default: return complain("VELT Random Fill Uniform Integer: Unsupported data type");
  }
}

}  // namespace

int random_fill_uniform_int(random_generator& generator, const VELTNDArrayDescriptor& out, int64_t low, int64_t high) {
  view tensor;
  if (ndarray_to_canonical(out, tensor) != 0 || !tensor.data)
    return refuse_with_errno("VELT Random Fill Uniform Integer: Invalid descriptor");
  if (!check_range(tensor.data_type, low, high)) return -1;
  const std::lock_guard held(generator.lock);
  const auto fill = [&]<class W>(W) {
    const uint64_t count = static_cast<uint64_t>(high) - static_cast<uint64_t>(low);
    fill_rows(generator.stream, tensor, thread_count_of(generator.parameters),
              integer_rule<W>(static_cast<W>(low), static_cast<W>(count)));
  };
  switch (element_bytes(tensor.data_type)) {
    case 1: fill(uint8_t{}); break;
    case 2: fill(uint16_t{}); break;
    case 4: fill(uint32_t{}); break;
    default: fill(uint64_t{});
  }
  return 0;
}

}  // namespace velt
