#include "foundation/element.h"
#include "foundation/message.h"
#include "kernels/random/random_kernels.h"
#include "ops/random/fill_rows.h"
#include "ops/random/generator.h"

#include <bit>
#include <limits>

namespace velt {
namespace {

struct integer_filler {
  uint64_t low, value_count;                   // the range begins at `low` and has `value_count` values, modulo 2^64
  size_t element_size;                         // size of an element in bytes
  // Whether a single thread has to draw all values. This is so if some random words are rejected, because the number of
  // words that a chunk of values uses is then unpredictable.
  bool must_run_in_order;

  // Complete groups of 64 bytes use as many words as they have room for. Each remaining element uses at least one word.
  uint64_t count_words(uint64_t n) const {
    constexpr uint64_t group_bytes = 64, words_per_group = 16;
    const uint64_t elements_per_group = group_bytes / element_size;
    const uint64_t words_per_remaining_element = element_size == 8 ? 2 : 1;
    return n / elements_per_group * words_per_group + n % elements_per_group * words_per_remaining_element;
  }

  void fill(random_stream& stream, size_t n, void* out) const {
    select_kernels_for_cpu(random_table)
        .fill_integers[std::countr_zero(element_size)](stream, n, low, value_count, out);
  }
};

// These functions clip a range to the values of a type. They return false and log an error if the range is empty.
template <class T> bool clip_range(int64_t& low, int64_t& high) {
  constexpr int64_t min = std::numeric_limits<T>::min(), max = std::numeric_limits<T>::max();
  const bool is_clipped = low < min || low > max || high < min || high > max;
  low = std::clamp(low, min, max);
  high = std::clamp(high, min, max);
  if (low < high) return true;
  return log_error("VELT Random Fill Uniform Integer:%s range (%d, %d) is empty\n", is_clipped ? " (clipped)" : "",
                   static_cast<int>(low), static_cast<int>(high));
}

bool clip_64_bit_range(VELTDataType type, int64_t& low, int64_t high) {
  if (low >= high)
    return log_error("VELT Random Fill Uniform Integer: range (%lld, %lld) is empty\n", static_cast<long long>(low),
                     static_cast<long long>(high));
  if (type == VELTDataTypeInt64) return true;
  low = std::max<int64_t>(low, 0);
  if (high > 0) return true;
  return log_error("VELT Random Fill Uniform Integer:%s range (%llu, %lld) is empty\n", " (clipped)",
                   static_cast<unsigned long long>(low), 0LL);
}

bool clip_range_to_type(VELTDataType type, int64_t& low, int64_t& high) {
  switch (type) {
    case VELTDataTypeInt8: return clip_range<int8_t>(low, high);
    case VELTDataTypeUInt8: return clip_range<uint8_t>(low, high);
    case VELTDataTypeInt16: return clip_range<int16_t>(low, high);
    case VELTDataTypeUInt16: return clip_range<uint16_t>(low, high);
    case VELTDataTypeInt32: return clip_range<int32_t>(low, high);
    case VELTDataTypeUInt32: return clip_range<uint32_t>(low, high);
    case VELTDataTypeInt64:
    case VELTDataTypeUInt64: return clip_64_bit_range(type, low, high);
    default: return log_error("VELT Random Fill Uniform Integer: Unsupported data type");
  }
}

}  // namespace

// Fills a tensor with random integers from `low` to `high` - 1. The range is first limited to the type of the tensor.
// `filler` describes how many random words the elements use, so that several threads can fill parts of the tensor. A
// random word is rejected, and another one drawn, if it would make some values more likely than others.
int random_fill_uniform_int(random_generator& generator, const VELTNDArrayDescriptor& out, int64_t low, int64_t high) {
  view tensor;
  if (ndarray_to_canonical(out, tensor) != 0 || !tensor.data)
    return report_failure_with_errno("VELT Random Fill Uniform Integer: Invalid descriptor");
  if (!clip_range_to_type(tensor.data_type, low, high)) return -1;
  const uint64_t min_value = static_cast<uint64_t>(low);
  const uint64_t value_count = static_cast<uint64_t>(high) - min_value;
  // Random words are only rejected if the number of values isn't a power of two.
  const integer_filler filler = {.low = min_value,
                                 .value_count = value_count,
                                 .element_size = element_bytes(tensor.data_type),
                                 .must_run_in_order = !std::has_single_bit(value_count)};
  const std::lock_guard guard(generator.lock);
  fill_rows(generator.stream, tensor, layer_thread_count(generator.parameters), filler);
  return 0;
}

}  // namespace velt
