#include "kernels/reduction/kernel_tables.h"
#include "kernels/simd/double_lanes.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/shuffle.h"

#include <utility>

namespace velt::VELT_ISA {
namespace {

inline void turn(lanes (&block)[8]) { transpose(block); }
inline void turn(int_lanes (&block)[8]) {
  lanes bits[8];
  for (size_t k = 0; k < 8; ++k) bits[k] = from_bits(block[k]);
  transpose(bits);
  for (size_t k = 0; k < 8; ++k) block[k] = bits_of(bits[k]);
}

// Eight sums of fp32 elements that are kept in double precision.
struct double_sums {
  double_lanes v;
  void store(double* to) const { velt::VELT_ISA::store(to, v); }
};
inline lanes load_sums(const float* from) { return lanes::load(from); }
inline int_lanes load_sums(const int32_t* from) { return int_lanes::load(from); }
inline double_sums load_sums(const double* from) { return {double_lanes::load(from)}; }

// The sum that belongs to x, whose own sum becomes the next one to go on from.
template <class V> V advance(V& sum, V x, bool exclusive) {
  if (exclusive) return std::exchange(sum, sum + x);
  return sum = sum + x;
}
inline lanes advance(double_sums& sum, lanes x, bool exclusive) {
  const double_lanes before = std::exchange(sum.v, sum.v + to_double(x));
  return to_lanes(exclusive ? before : sum.v);
}

// Some lines of neighbouring sums, in blocks of 8, or `width` of them. All elements are read before a result is
// written: lines often lie a multiple of 4 KB apart, where a processor takes what it reads for what was just written.
template <class E, size_t lines, size_t blocks, class Sum>
void run_blocks(Sum* sums, typename E::type* out, const typename E::type* in, size_t width, ptrdiff_t out_step,
                ptrdiff_t in_step, bool exclusive) {
  using V = decltype(E::load(nullptr));
  V x[lines][blocks];
  for (size_t k = 0; k < lines; ++k, in += in_step)
    for (size_t b = 0; b < blocks; ++b)
      x[k][b] = width == 8 ? E::load(in + 8 * b) : E::load(partial(in, width).raw);
  for (size_t b = 0; b < blocks; ++b) {
    auto running = load_sums(sums + 8 * b);
    for (size_t k = 0; k < lines; ++k) x[k][b] = advance(running, x[k][b], exclusive);
    running.store(sums + 8 * b);
  }
  for (size_t k = 0; k < lines; ++k, out += out_step)
    for (size_t b = 0; b < blocks; ++b) {
      if (width == 8) {
        E::store(out + 8 * b, x[k][b]);
      } else {
        partial<typename E::type> last;
        E::store(last.raw, x[k][b]);
        last.copy_to(out, width);
      }
    }
}

template <class E, class Sum>
void run_columns(void* sums, void* out, const void* in, size_t columns, size_t lines, ptrdiff_t out_step,
                 ptrdiff_t in_step, bool exclusive) {
  auto* const sum = static_cast<Sum*>(sums);
  const auto* from = static_cast<const typename E::type*>(in);
  auto* to = static_cast<typename E::type*>(out);
  const auto run_lines = [&]<size_t several>(std::integral_constant<size_t, several>) {
    constexpr size_t cached_together = 64 / sizeof(*to);
    size_t c = 0;
    for (; columns - c >= cached_together; c += cached_together)
      run_blocks<E, several, cached_together / 8>(sum + c, to + c, from + c, 8, out_step, in_step, exclusive);
    for (size_t width; c < columns; c += width) {
      width = std::min<size_t>(8, columns - c);
      run_blocks<E, several, 1>(sum + c, to + c, from + c, width, out_step, in_step, exclusive);
    }
    from += static_cast<ptrdiff_t>(several) * in_step;
    to += static_cast<ptrdiff_t>(several) * out_step;
  };
  for (; lines >= 4; lines -= 4) run_lines(std::integral_constant<size_t, 4>{});
  for (; lines != 0; --lines) run_lines(std::integral_constant<size_t, 1>{});
}

inline float plus(float a, float b) { return a + b; }
inline double plus(double a, double b) { return a + b; }
inline int32_t plus(int32_t a, int32_t b) { return static_cast<int32_t>(uint32_t(a) + uint32_t(b)); }

// One row has nothing to wait for but its additions.
template <class Sum, class T>
Sum run_row(Sum sum, T* out, const T* in, size_t length, bool exclusive, bool backwards) {
  const ptrdiff_t step = backwards ? -1 : 1;
  ptrdiff_t i = backwards ? static_cast<ptrdiff_t>(length) - 1 : 0;
  for (; length != 0; --length, i += step) {
    const Sum before = std::exchange(sum, plus(sum, Sum{in[i]}));
    out[i] = static_cast<T>(exclusive ? before : sum);
  }
  return sum;
}
// The same for elements that are narrower than their sum.
template <class E, class Sum>
Sum run_narrow_row(Sum sum, typename E::type* out, const typename E::type* in, size_t length, bool exclusive,
                   bool backwards) {
  const auto same = [](lanes x) { return x; };
  for (size_t done = 0, count; done < length; done += count) {
    float x[512];
    count = std::min(std::size(x), length - done);
    const size_t first = backwards ? length - done - count : done;
    transform_blocks<f32>(x, count, same, contiguous<E>{in + first});
    sum = run_row(sum, x, x, count, exclusive, backwards);
    transform_blocks<E>(out + first, count, same, contiguous<f32>{x});
  }
  return sum;
}

// Rows that are missing repeat the first one.
template <class E, class Sum>
void run_rows(void* sums, void* const* out, const void* const* in, size_t length, bool exclusive, bool backwards) {
  using T = typename E::type;
  using V = decltype(E::load(nullptr));
  if (out[1] == out[0]) {
    Sum& sum = *static_cast<Sum*>(sums);
    T* const to = static_cast<T*>(out[0]);
    const T* const from = static_cast<const T*>(in[0]);
    if constexpr (sizeof(T) == sizeof(float)) sum = run_row(sum, to, from, length, exclusive, backwards);
    else sum = run_narrow_row<E>(sum, to, from, length, exclusive, backwards);
    return;
  }
  auto running = load_sums(static_cast<Sum*>(sums));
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
      if (count != 8) last.copy_to(row, count);
    }
  }
  running.store(static_cast<Sum*>(sums));
}

template <class Sum, size_t n>
void run_rows_of(Sum* __restrict out, const Sum* __restrict in, size_t rows, bool exclusive, bool backwards) {
  for (size_t row = 0; row < rows; ++row, out += n, in += n) {
    Sum sum = 0;
    for (size_t k = 0; k < n; ++k) {
      const size_t i = backwards ? n - 1 - k : k;
      const Sum before = std::exchange(sum, plus(sum, in[i]));
      out[i] = exclusive ? before : sum;
    }
  }
}
template <class E, class Sum>
void run_short_rows(void* out, const void* in, size_t length, size_t rows, bool exclusive, bool backwards) {
  constexpr void (*of_length[])(Sum*, const Sum*, size_t, bool, bool) = {
      nullptr,             run_rows_of<Sum, 1>, run_rows_of<Sum, 2>, run_rows_of<Sum, 3>, run_rows_of<Sum, 4>,
      run_rows_of<Sum, 5>, run_rows_of<Sum, 6>, run_rows_of<Sum, 7>, run_rows_of<Sum, 8>};
  if constexpr (sizeof(typename E::type) == sizeof(Sum)) {
    of_length[length](static_cast<Sum*>(out), static_cast<const Sum*>(in), rows, exclusive, backwards);
  } else {
    const auto same = [](lanes x) { return x; };
    auto* to = static_cast<typename E::type*>(out);
    const auto* from = static_cast<const typename E::type*>(in);
    for (size_t some; rows != 0; rows -= some, to += some * length, from += some * length) {
      some = std::min(rows_together, rows);
      Sum x[rows_together * most_split], sums[rows_together * most_split];
      transform_blocks<f32>(x, some * length, same, contiguous<E>{from});
      of_length[length](sums, x, some, exclusive, backwards);
      transform_blocks<E>(to, some * length, same, contiguous<f32>{sums});
    }
  }
}

template <class E, class Sum>
constexpr running_sum_kernels kernels{run_columns<E, Sum>, run_rows<E, Sum>, run_short_rows<E, Sum>};
template <class E>
constexpr running_sum_kernels long_kernels{run_columns<E, double>, run_rows<E, double>, nullptr};

}  // namespace

constinit const running_sum_kernels running_sums[5] = {kernels<f32, float>, kernels<f16, float>,
                                                       kernels<integers<int32_t>, int32_t>, long_kernels<f32>,
                                                       long_kernels<f16>};

}  // namespace velt::VELT_ISA
