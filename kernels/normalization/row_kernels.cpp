#include "kernels/normalization/operands.h"
#include "kernels/simd/cache_line.h"
#include "kernels/simd/short_rows.h"

namespace velt::VELT_ISA {
namespace {

// The inverse deviations of rows, from their sums of squares.
template <class V> V inverse_deviation_of(V squares, const group_statistics& how) {
  const V variance = squares * V(how.variance_share), epsilon(how.epsilon);
  return V(1.0f) / (how.adds_epsilon_to_deviation ? sqrt(variance) + epsilon : sqrt(variance + epsilon));
}

// Three rows at a time, each a step behind the next: while one is written, the squares of the next and the sum of the
// one after it are added up. So memory is read and written all the time, and no addition waits for the one before.
template <class E, class Bound, class Gamma, class Beta> class row_pipeline {
  using element = typename E::type;
  using sixteen = twice<lanes>;

 public:
  row_pipeline(const normalized_rows& r, Bound bound, const Gamma& gamma, const Beta& beta)
      : r_(r), bound_(bound), gamma_(gamma), beta_(beta),
        streams_(r.streams && std::is_same_v<E, f32> && reinterpret_cast<uintptr_t>(r.out) % cache_line_size == 0 &&
                 r.out_stride % 16 == 0) {}

  void run_all() {
    if (std::is_same_v<E, f32> && r_.n <= longest_of_eight) return run_together();
    for (size_t k = 0; k < std::min<size_t>(r_.rows, 2); ++k)
      means_[k] = r_.statistics.mean(row_sum(r_.n, same, contiguous<E>{x(k)}));
    if (r_.rows) inverse_ = inverse_deviation(0, squares(0, means_[0]));
    size_t k = 0;
    for (; k + 2 < r_.rows; ++k) step(k);
    for (; k < r_.rows; ++k) {
      write(k, 0);
      if (k + 1 < r_.rows) {
        means_[0] = means_[1];
        inverse_ = inverse_deviation(k + 1, squares(k + 1, means_[0]));
      }
    }
    if (streams_) _mm_sfence();
  }

 private:
  // Short rows: the statistics of many are found side by side.
  void run_together() {
    constexpr size_t most = 64;
    for (size_t first = 0, some; first < r_.rows; first += some) {
      some = std::min(most, r_.rows - first);
      float means[most] = {}, inverses[most] = {};
      add_rows<E>(means, x(first), r_.n, some, r_.x_stride, nullptr);
      for (float& mean : means) mean = r_.statistics.mean(mean);
      add_rows<E>(inverses, x(first), r_.n, some, r_.x_stride, means);
      const auto invert = [&]<class V>(V squares) { return inverse_deviation_of(squares, r_.statistics); };
      transform_two_blocks<f32>(inverses, most, invert, contiguous<f32>{inverses});
      for (size_t k = 0; k < some; ++k) {
        const auto finish = [bound = bound_, mean = means[k], inverse = inverses[k]]<class V>(V x, V gamma, V beta) {
          return bound(scaled<E>((x - V(mean)) * V(inverse), gamma, beta));
        };
        transform_two_blocks<E>(out(first + k), r_.n, finish, contiguous<E>{x(first + k)}, gamma_, beta_);
      }
    }
  }

  const element* x(size_t k) const { return elements<E>(r_.x) + static_cast<ptrdiff_t>(k) * r_.x_stride; }
  element* out(size_t k) const { return static_cast<element*>(r_.out) + static_cast<ptrdiff_t>(k) * r_.out_stride; }

  static constexpr auto same = [](auto v) { return v; };
  static auto square_from(float mean) {
    return [mean]<class V>(V v) { return (v - V(mean)) * (v - V(mean)); };
  }
  float squares(size_t k, float mean) const { return row_sum(r_.n, square_from(mean), contiguous<E>{x(k)}); }
  // Of row k, which is written next.
  float inverse_deviation(size_t k, float squares) {
    float variance = r_.statistics.variance(squares);
    if (means_[0] * means_[0] > 0x1p24f * variance) [[unlikely]] variance = mend_mean(k, variance);
    return r_.statistics.inverse_deviation(variance);
  }
  // Numbers that lie close together, far from 0, differ by less than a running fp32 sum of them loses: what their
  // distances from the mean sum up to corrects it. Answers the variance.
  [[gnu::noinline]] float mend_mean(size_t k, float variance) {
    if (variance == 0) return variance;
    const auto distance = [mean = means_[0]]<class V>(V v) { return v - V(mean); };
    means_[0] += r_.statistics.mean(row_sum(r_.n, distance, contiguous<E>{x(k)}));
    return r_.statistics.variance(squares(k, means_[0]));
  }

  template <class V> V result(V x, V gamma, V beta) const {
    return bound_(scaled<E>((x - V(means_[0])) * V(inverse_), gamma, beta));
  }
  // The elements of row k from i on.
  void write(size_t k, size_t i) const {
    const contiguous<E> row{x(k)};
    transform_blocks<E>(out(k) + i, r_.n - i, [&](lanes v, lanes g, lanes b) { return result(v, g, b); },
                  offset_reader<contiguous<E>>{row, i}, offset_reader<Gamma>{gamma_, i}, offset_reader<Beta>{beta_, i});
  }

  // Sixteen results, from i on.
  template <bool streams> void write_sixteen(element* to, const contiguous<E>& row, size_t i) const {
    const sixteen value =
        result(load_blocks<sixteen>(row, i), load_blocks<sixteen>(gamma_, i), load_blocks<sixteen>(beta_, i));
    if constexpr (streams) {
      alignas(cache_line_size) float line[16];
      value.store(line);
      stream_cache_line(reinterpret_cast<std::byte*>(to + i), reinterpret_cast<const std::byte*>(line));
    } else {
      store_blocks<E>(to + i, value);
    }
  }

  void step(size_t k) {
    if (r_.n <= longest_plain_row) streams_ ? step<true, plain_sum>(k) : step<false, plain_sum>(k);
    else streams_ ? step<true, long_sum>(k) : step<false, long_sum>(k);
  }
  template <bool streams, class Sum> void step(size_t k) {
    const contiguous<E> first{x(k)}, second{x(k + 1)}, third{x(k + 2)};
    element* const to = out(k);
    const auto square = square_from(means_[1]);
    Sum squares, total;
    size_t i = 0;
    for (; r_.n - i >= 16 * Sum::blocks; i += 16 * Sum::blocks) {
      sixteen x[Sum::blocks], distance[Sum::blocks];
      for (size_t j = 0; j < Sum::blocks; ++j) {
        x[j] = load_blocks<sixteen>(third, i + 16 * j);
        distance[j] = square(load_blocks<sixteen>(second, i + 16 * j));
        write_sixteen<streams>(to, first, i + 16 * j);
      }
      total.add(x);
      squares.add(distance);
    }
    const float found = squares.finish(i, r_.n, square, second), sum = total.finish(i, r_.n, same, third);
    if (i < r_.n) write(k, i);
    means_[0] = means_[1];
    means_[1] = r_.statistics.mean(sum);
    inverse_ = inverse_deviation(k + 1, found);
  }

  const normalized_rows& r_;
  const Bound bound_;
  const Gamma& gamma_;
  const Beta& beta_;
  const bool streams_;
  float means_[2] = {}, inverse_ = 0;          // of the row that is written next, and of the one behind it
};

// Rows of n elements that follow each other, sixteen at a time.
template <size_t n, class E, class Bound>
void normalize_short_rows(const normalized_rows& r, Bound bound, float* out, const float* x, size_t rows) {
  const group_statistics& how = r.statistics;
  float gammas[longest_short_row], betas[longest_short_row];
  operand<E>(r.gamma, 1.0f).load(0, n).store(gammas);
  operand<E>(r.beta, -0.0f).load(0, n).store(betas);
  for_each_sixteen_rows<n>(x, rows, [&](size_t first, sixteen_rows (&x)[n], size_t count) {
    const sixteen_rows none(0.0f), mean = add_rows_to(none, x) * sixteen_rows(how.mean_share);
    sixteen_rows squares[n];
    for (size_t k = 0; k < n; ++k) {
      x[k] = x[k] - mean;
      squares[k] = x[k] * x[k];
    }
    const sixteen_rows inverse = inverse_deviation_of(add_rows_to(none, squares), how);
    for (size_t k = 0; k < n; ++k)
      x[k] = bound(scaled<E>(x[k] * inverse, sixteen_rows(gammas[k]), sixteen_rows(betas[k])));
    store_rows(out + first * n, x, count);
  });
}
template <class E, class Bound> void normalize_short_rows(const normalized_rows& r, Bound bound) {
  const auto* x = elements<E>(r.x);
  auto* out = static_cast<typename E::type*>(r.out);
  with_static_length(r.n, [&](auto n) {
    if constexpr (std::is_same_v<E, f32>) return normalize_short_rows<n, E>(r, bound, out, x, r.rows);
    else
      for (size_t rest = r.rows, some; rest != 0; rest -= some, x += some * n, out += some * n) {
        const auto same = [](auto v) { return v; };
        float wide[256 * n];
        some = std::min(std::size(wide) / n, rest);
        transform_unrolled_blocks<f32>(wide, some * n, same, contiguous<E>{x});
        normalize_short_rows<n, E>(r, bound, wide, wide, some);
        transform_unrolled_blocks<E>(out, some * n, same, contiguous<f32>{wide});
      }
  });
}

}  // namespace

template <class E> void normalize_rows(const normalized_rows& r) {
  const auto n = static_cast<ptrdiff_t>(r.n);
  const bool are_short = r.n <= longest_short_row && r.x_stride == n && r.out_stride == n;
  with_bound(r.most, [&]<class Bound>(Bound bound) {
    const auto all = [&]<class Gamma, class Beta>(const Gamma& gamma, const Beta& beta) {
      row_pipeline<E, Bound, Gamma, Beta>(r, bound, gamma, beta).run_all();
    };
    if (are_short) normalize_short_rows<E>(r, bound);
    else if (r.gamma.is_fixed || r.beta.is_fixed) all(operand<E>(r.gamma, 1.0f), operand<E>(r.beta, -0.0f));
    else all(contiguous<E>{elements<E>(r.gamma.data)}, contiguous<E>{elements<E>(r.beta.data)});
  });
}

template void normalize_rows<f32>(const normalized_rows&);
template void normalize_rows<f16>(const normalized_rows&);

}  // namespace velt::VELT_ISA
