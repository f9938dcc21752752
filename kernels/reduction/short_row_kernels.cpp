// Rows of a few elements, such as the coordinates of points: sixteen at a time, turned so that each is a lane.
#include "kernels/reduction/kernel_tables.h"
#include "kernels/reduction/steps.h"
#include "kernels/simd/twice.h"

#include <algorithm>

namespace velt::VELT_ISA {
namespace {

using sixteen_rows = twice<lanes>;

// Line k holds element k of each row.
#ifdef __AVX512F__
// Where the elements of each line stand, counted in pairs of registers.
template <size_t n> struct places_in_pairs {
  alignas(64) int32_t place[n][16];
  __mmask16 pair[n][(n + 1) / 2];
  constexpr places_in_pairs() : place(), pair() {
    for (size_t k = 0; k < n; ++k)
      for (size_t i = 0; i < 16; ++i) {
        place[k][i] = static_cast<int32_t>((i * n + k) % 32);
        pair[k][(i * n + k) / 32] |= static_cast<__mmask16>(1u << i);
      }
  }
};
template <size_t n> void turn_rows(sixteen_rows (&lines)[n], const float* x) {
  static constexpr places_in_pairs<n> from;
  __m512 in[n + 1];
  for (size_t r = 0; r < n; ++r) in[r] = _mm512_loadu_ps(x + 16 * r);
  in[n] = in[n - 1];
  for (size_t k = 0; k < n; ++k) {
    const __m512i place = _mm512_load_si512(from.place[k]);
    __m512 line = _mm512_permutex2var_ps(in[0], place, in[1]);
    for (size_t pair = 1; 2 * pair < n; ++pair)
      line = _mm512_mask_mov_ps(line, from.pair[k][pair],
                                _mm512_permutex2var_ps(in[2 * pair], place, in[2 * pair + 1]));
    lines[k] = line;
  }
}
#else
template <size_t n> void turn_rows(sixteen_rows (&lines)[n], const float* __restrict x) {
  float turned[n][16];
  for (size_t i = 0; i < 16; ++i)
    for (size_t k = 0; k < n; ++k) turned[k][i] = x[i * n + k];
  for (size_t k = 0; k < n; ++k) lines[k] = sixteen_rows::load(turned[k]);
}
#endif

// Calls f(i, lines, count) for all rows, sixteen or the last few from row i on. Rows that are missing are zeros.
template <size_t n, class F> void each_sixteen(const short_rows& r, F f) {
  sixteen_rows lines[n];
  size_t i = 0;
  for (; r.rows - i >= 16; i += 16) {
    turn_rows(lines, r.x + i * n);
    f(i, lines, size_t{16});
  }
  if (i == r.rows) return;
  float last[16 * n] = {};
  std::copy_n(r.x + i * n, (r.rows - i) * n, last);
  turn_rows(lines, last);
  f(i, lines, r.rows - i);
}

template <size_t n, class Fold> void reduce_rows(float* results, const short_rows& r, Fold fold) {
  const sixteen_rows start(r.start), share(r.share);
  each_sixteen<n>(r, [=, root = r.takes_root](size_t i, const sixteen_rows (&x)[n], size_t count) {
    const sixteen_rows state = fold(start, x), result = root ? sqrt(state) : state * share;
    if (count == 16) return result.store(results + i);
    float last[16];
    result.store(last);
    std::copy_n(last, count, results + i);
  });
}

template <class Step> struct in_order {
  template <size_t n> static void run(float* results, const short_rows& r) {
    reduce_rows<n>(results, r, [](sixteen_rows state, const sixteen_rows (&x)[n]) {
      for (size_t k = 0; k < n; ++k) state = Step::join(state, Step::of(x[k], 0));
      return state;
    });
  }
};

struct in_parts {
  template <size_t n> static void run(float* results, const short_rows& r) {
    reduce_rows<n>(results, r, [](sixteen_rows state, const sixteen_rows (&x)[n]) {
      constexpr size_t parted = n / 4 * 4;
      sixteen_rows sum = x[0];
      if constexpr (parted == 4) sum = (x[0] + x[2]) + (x[1] + x[3]);
      if constexpr (parted == 8) sum = ((x[0] + x[4]) + (x[2] + x[6])) + ((x[1] + x[5]) + (x[3] + x[7]));
      for (size_t k = std::max<size_t>(parted, 1); k < n; ++k) sum = sum + x[k];
      return state + sum;
    });
  }
};

struct apart {
  template <size_t n> static void run(float* lines, const short_rows& r) {
    each_sixteen<n>(r, [=](size_t i, const sixteen_rows (&x)[n], size_t) {
      for (size_t k = 0; k < n; ++k) x[k].store(lines + k * rows_together + i);
    });
  }
};

// The form for each length.
template <class Form> void of_length(float* out, const short_rows& r) {
  static_assert(most_split == 8);
  constexpr void (*forms[])(float*, const short_rows&) = {
      nullptr,               Form::template run<1>, Form::template run<2>, Form::template run<3>, Form::template run<4>,
      Form::template run<5>, Form::template run<6>, Form::template run<7>, Form::template run<8>};
  forms[r.length](out, r);
}

constexpr short_row_kernels make_short_rows() {
  short_row_kernels kernels{};
  const auto add = [&]<class Step>(reduction_step step, Step) {
    kernels.reduce[static_cast<size_t>(step)] = of_length<in_order<Step>>;
  };
  add(reduction_step::sum, steps::sum{});
  add(reduction_step::squares, steps::squares{});
  add(reduction_step::magnitudes, steps::magnitudes{});
  add(reduction_step::product, steps::product{});
  add(reduction_step::maximum, steps::maximum{});
  add(reduction_step::minimum, steps::minimum{});
  kernels.add = of_length<in_parts>;
  kernels.split = of_length<apart>;
  return kernels;
}

}  // namespace

constinit const short_row_kernels short_rows_of = make_short_rows();

}  // namespace velt::VELT_ISA
