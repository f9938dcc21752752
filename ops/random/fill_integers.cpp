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

  uint64_t count_words(uint64_t n) const {
    return n * element_size / 64 * 16 + n % (64 / element_size) * (element_size == 8 ? 2 : 1);
  }

  void fill(random_stream& stream, size_t n, void* out) const {
    select_kernels_for_cpu(random_table)
        .fill_integers[std::countr_zero(element_size)](stream, n, low, value_count, out);
  }
};

template <class T> bool clip_range(int64_t& low, int64_t& high) {
  constexpr int64_t min = std::numeric_limits<T>::min(), max = std::numeric_limits<T>::max();
  const int64_t initial_low = low, initial_high = high;
  low = std::clamp(low, min, max);
  high = std::clamp(high, min, max);
  return low < high || log_error("VELT Random Fill Uniform Integer:%s range (%d, %d) is empty\n",
                                low != initial_low || high != initial_high ? " (clipped)" : "", static_cast<int>(low),
                                static_cast<int>(high));
}

bool clip_and_check_range(VELTDataType type, int64_t& low, int64_t high) {
  if (low >= high)
    return log_error("VELT Random Fill Uniform Integer: range (%lld, %lld) is empty\n", static_cast<long long>(low),
                    static_cast<long long>(high));
  if (type == VELTDataTypeInt64) return true;
  low = std::max<int64_t>(low, 0);
  return high > 0 || log_error("VELT Random Fill Uniform Integer:%s range (%llu, %lld) is empty\n", " (clipped)",
                              static_cast<unsigned long long>(low), 0LL);
}

bool check_range(VELTDataType type, int64_t& low, int64_t& high) {
  switch (type) {
    case VELTDataTypeInt8: return clip_range<int8_t>(low, high);
    case VELTDataTypeUInt8: return clip_range<uint8_t>(low, high);
    case VELTDataTypeInt16: return clip_range<int16_t>(low, high);
    case VELTDataTypeUInt16: return clip_range<uint16_t>(low, high);
    case VELTDataTypeInt32: return clip_range<int32_t>(low, high);
    case VELTDataTypeUInt32: return clip_range<uint32_t>(low, high);
    case VELTDataTypeInt64:
    case VELTDataTypeUInt64: return clip_and_check_range(type, low, high);
    default: return log_error("VELT Random Fill Uniform Integer: Unsupported data type");
  }
}

}  // namespace

int random_fill_uniform_int(random_generator& generator, const VELTNDArrayDescriptor& out, int64_t low, int64_t high) {
  view tensor;
  if (ndarray_to_canonical(out, tensor) != 0 || !tensor.data)
    return report_failure_with_errno("VELT Random Fill Uniform Integer: Invalid descriptor");
  if (!check_range(tensor.data_type, low, high)) return -1;
  const std::lock_guard guard(generator.lock);
  const uint64_t min_value = static_cast<uint64_t>(low), value_count = static_cast<uint64_t>(high) - min_value;
  fill_rows(generator.stream, tensor, layer_thread_count(generator.parameters),
            integer_filler{min_value, value_count, element_bytes(tensor.data_type), !std::has_single_bit(value_count)});
  return 0;
}

}  // namespace velt
