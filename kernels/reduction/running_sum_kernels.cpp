#include "kernels/reduction/kernel_tables.h"
#include "kernels/simd/element_lanes.h"
#include "kernels/simd/shuffle.h"

namespace velt::VELT_ISA {
namespace {

inline void turn(lanes (&block)[8]) { transpose(block); }
inline void turn(int_lanes (&block)[8]) {
  lanes bits[8];
  for (size_t k = 0; k < 8; ++k) bits[k] = from_bits(block[k]);
  transpose(bits);
  for (size_t k = 0; k < 8; ++k) block[k] = bits_of(bits[k]);
}

// The sum that belongs to x, whose own sum becomes the next one to go on from.
template <class V> V advance(V& sum, V x, bool exclusive) {
  const V before = sum;
  sum = sum + x;
  return exclusive ? before : sum;
}

template <class E, class Sum>
void run_columns(void* sums, void* out, const void* in, size_t columns, size_t lines, ptrdiff_t out_step,
                 ptrdiff_t in_step, bool exclusive) {
  using T = typename E::type;
  using V = decltype(E::load(nullptr));
  auto* const sum = static_cast<Sum*>(sums);
  const auto* from = static_cast<const T*>(in);
  auto* to = static_cast<T*>(out);
  for (; lines != 0; --lines, from += in_step, to += out_step) {
    size_t c = 0;
    for (; columns - c >= 8; c += 8) {
      V running = V::load(sum + c);
      E::store(to + c, advance(running, E::load(from + c), exclusive));
      running.store(sum + c);
    }
    if (c == columns) continue;
    partial<T> last(from + c, columns - c);
    V running = V::load(sum + c);
    E::store(last.raw, advance(running, E::load(last.raw), exclusive));
    running.store(sum + c);
    std::memcpy(to + c, last.raw, (columns - c) * sizeof(T));
  }
}

template <class E, class Sum>
void run_rows(void* sums, void* const* out, const void* const* in, size_t length, bool exclusive, bool backwards) {
  using T = typename E::type;
  using V = decltype(E::load(nullptr));
  V running = V::load(static_cast<Sum*>(sums));
  for (size_t done = 0; done < length; done += 8) {
    const size_t count = std::min<size_t>(8, length - done), first = backwards ? length - done - count : done;
    V block[8];
    for (size_t k = 0; k < 8; ++k) {
      const T* row = static_cast<const T*>(in[k]) + first;
      block[k] = count == 8 ? E::load(row) : E::load(partial(row, count).raw);
    }
    turn(block);
    for (size_t k = 0; k < count; ++k) {
      V& x = block[backwards ? count - 1 - k : k];
      x = advance(running, x, exclusive);
    }
    turn(block);
    for (size_t k = 0; k < 8; ++k) {
      T* row = static_cast<T*>(out[k]) + first;
      partial<T> last;
      E::store(count == 8 ? row : last.raw, block[k]);
      if (count != 8) std::memcpy(row, last.raw, count * sizeof(T));
    }
  }
  running.store(static_cast<Sum*>(sums));
}

}  // namespace

constinit const running_sum_kernels running_sums[3] = {
    {run_columns<f32, float>, run_rows<f32, float>},
    {run_columns<f16, float>, run_rows<f16, float>},
    {run_columns<integers<int32_t>, int32_t>, run_rows<integers<int32_t>, int32_t>}};

}  // namespace velt::VELT_ISA
