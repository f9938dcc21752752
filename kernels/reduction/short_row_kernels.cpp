#include "kernels/reduction/kernel_tables.h"
#include "kernels/reduction/steps.h"
#include "kernels/simd/short_rows.h"

namespace velt::VELT_ISA {
namespace {

static_assert(max_short_row_elements == max_short_row_length);

template <size_t n, class Fold> void reduce_rows(float* results, const short_row_args& args, Fold fold) {
  const sixteen_rows initial(args.initial_value), scale(args.scale);
  for_each_sixteen_rows<n>(
      args.x, args.rows,
      [=, takes_square_root = args.takes_square_root](size_t i, const sixteen_rows(&x)[n], size_t count) {
        const sixteen_rows state = fold(initial, x), result = takes_square_root ? sqrt(state) : state * scale;
        if (count == 16) return result.store(results + i);
        float tail[16];
        result.store(tail);
        std::copy_n(tail, count, results + i);
      });
}

template <class Step> void reduce_short_rows(float* results, const short_row_args& args) {
  with_static_length(args.row_length, [&](auto length) {
    constexpr size_t n = length;
    reduce_rows<n>(results, args, [](sixteen_rows state, const sixteen_rows (&x)[n]) {
      for (const sixteen_rows& element : x) state = Step::combine(state, Step::transform(element, 0.0f));
      return state;
    });
  });
}
// Finds the index of the maximum or minimum of each row.
template <class Step> void find_best_indices(float* indices, const short_row_args& args) {
  with_static_length(args.row_length, [&](auto length) {
    constexpr size_t n = length;
    reduce_rows<n>(indices, args, [](sixteen_rows best, const auto& x) {
      sixteen_rows index(0.0f);
      for (size_t k = 0; k < n; ++k) {
        index = select(Step::is_better(x[k], best), sixteen_rows(static_cast<float>(k)), index);
        best = Step::combine(best, x[k]);
      }
      return index;
    });
  });
}
void sum_transposed_rows(float* results, const short_row_args& args) {
  with_static_length(args.row_length, [&](auto length) {
    constexpr size_t n = length;
    reduce_rows<n>(results, args,
                   [](sixteen_rows state, const sixteen_rows(&x)[n]) { return add_elements_per_row(state, x); });
  });
}
void transpose_short_rows(float* out, const short_row_args& args) {
  with_static_length(args.row_length, [&](auto n) {
    for_each_sixteen_rows<n>(args.x, args.rows, [&](size_t first, const auto& x, size_t) {
      for (size_t k = 0; k < n; ++k) x[k].store(out + k * short_rows_per_call + first);
    });
  });
}

constexpr short_row_kernels make_short_row_kernels() {
  short_row_kernels kernels{};
  const auto set_kernel = [&](reduction_step step, auto kernel) { kernels.reduce[static_cast<size_t>(step)] = kernel; };
  set_kernel(reduction_step::sum, reduce_short_rows<steps::sum>);
  set_kernel(reduction_step::squares, reduce_short_rows<steps::squares>);
  set_kernel(reduction_step::magnitudes, reduce_short_rows<steps::magnitudes>);
  set_kernel(reduction_step::product, reduce_short_rows<steps::product>);
  set_kernel(reduction_step::maximum, reduce_short_rows<steps::maximum>);
  set_kernel(reduction_step::minimum, reduce_short_rows<steps::minimum>);
  set_kernel(reduction_step::argmax, find_best_indices<steps::maximum>);
  set_kernel(reduction_step::argmin, find_best_indices<steps::minimum>);
  kernels.sum = sum_transposed_rows;
  kernels.transpose = transpose_short_rows;
  return kernels;
}

}  // namespace

constinit const short_row_kernels short_row_table = make_short_row_kernels();

}  // namespace velt::VELT_ISA
