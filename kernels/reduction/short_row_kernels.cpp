#include "kernels/reduction/kernel_tables.h"
#include "kernels/reduction/steps.h"
#include "kernels/simd/short_rows.h"

namespace velt::VELT_ISA {
namespace {

static_assert(most_split == longest_short_row);

template <size_t n, class Fold> void reduce_rows(float* results, const short_rows& r, Fold fold) {
  const sixteen_rows start(r.start), share(r.share);
  for_each_sixteen_rows<n>(r.x, r.rows, [=, root = r.takes_root](size_t i, const sixteen_rows (&x)[n], size_t count) {
    const sixteen_rows state = fold(start, x), result = root ? sqrt(state) : state * share;
    if (count == 16) return result.store(results + i);
    float last[16];
    result.store(last);
    std::copy_n(last, count, results + i);
  });
}

template <class Step> void reduce(float* results, const short_rows& r) {
  with_static_length(r.length, [&](auto length) {
    constexpr size_t n = length;
    reduce_rows<n>(results, r, [](sixteen_rows state, const sixteen_rows (&x)[n]) {
      for (const sixteen_rows& each : x) state = Step::join(state, Step::of(each, 0.0f));
      return state;
    });
  });
}
// Where the best element of each row stands.
template <class Step> void find(float* places, const short_rows& r) {
  with_static_length(r.length, [&](auto length) {
    constexpr size_t n = length;
    reduce_rows<n>(places, r, [](sixteen_rows best, const auto& x) {
      sixteen_rows place(0.0f);
      for (size_t k = 0; k < n; ++k) {
        place = select(Step::better(x[k], best), sixteen_rows(static_cast<float>(k)), place);
        best = Step::join(best, x[k]);
      }
      return place;
    });
  });
}
void add(float* results, const short_rows& r) {
  with_static_length(r.length, [&](auto length) {
    constexpr size_t n = length;
    reduce_rows<n>(results, r, [](sixteen_rows state, const sixteen_rows (&x)[n]) { return add_rows_to(state, x); });
  });
}
void split(float* lines, const short_rows& r) {
  with_static_length(r.length, [&](auto n) {
    for_each_sixteen_rows<n>(r.x, r.rows, [&](size_t first, const auto& x, size_t) {
      for (size_t k = 0; k < n; ++k) x[k].store(lines + k * rows_together + first);
    });
  });
}

constexpr short_row_kernels make_short_rows() {
  short_row_kernels kernels{};
  const auto take = [&](reduction_step step, auto kernel) { kernels.reduce[static_cast<size_t>(step)] = kernel; };
  take(reduction_step::sum, reduce<steps::sum>);
  take(reduction_step::squares, reduce<steps::squares>);
  take(reduction_step::magnitudes, reduce<steps::magnitudes>);
  take(reduction_step::product, reduce<steps::product>);
  take(reduction_step::maximum, reduce<steps::maximum>);
  take(reduction_step::minimum, reduce<steps::minimum>);
  take(reduction_step::argmax, find<steps::maximum>);
  take(reduction_step::argmin, find<steps::minimum>);
  kernels.add = add;
  kernels.split = split;
  return kernels;
}

}  // namespace

constinit const short_row_kernels short_rows_of = make_short_rows();

}  // namespace velt::VELT_ISA
