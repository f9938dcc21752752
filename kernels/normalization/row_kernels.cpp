#include "kernels/normalization/operands.h"
#include "kernels/simd/cache_line.h"
#include "kernels/simd/short_rows.h"

namespace velt::VELT_ISA {
namespace {

// Returns the inverse deviations of rows for their sums of squares.
template <class V> V compute_inverse_deviation(V squares, const group_statistics& statistics) {
  const V variance = squares * V(statistics.variance_weight), epsilon(statistics.epsilon);
  return V(1.0f) / (statistics.adds_epsilon_to_deviation ? sqrt(variance) + epsilon : sqrt(variance + epsilon));
}

// Processes three rows at a time: while one is written, the squares of the next one and the sum of the one after that
// are accumulated. So memory is read and written all the time, and additions don't wait for each other.
template <class E, class Bound, class Gamma, class Beta> class row_pipeline {
  using element = typename E::type;
  using sixteen = twice<lanes>;

 public:
  row_pipeline(const normalized_rows& r, Bound bound, const Gamma& gamma, const Beta& beta)
      : r_(r), bound_(bound), gamma_(gamma), beta_(beta),
        streams_(r.is_streaming && std::is_same_v<E, f32> &&
                 reinterpret_cast<uintptr_t>(r.out) % cache_line_size == 0 && r.out_stride % 16 == 0) {}

  void normalize_all() {
    if (std::is_same_v<E, f32> && r_.n <= max_eight_rows_length) return normalize_row_batches();
    for (size_t k = 0; k < std::min<size_t>(r_.rows, 2); ++k)
      means_[k] = r_.statistics.mean(row_sum(r_.n, identity, contiguous<E>{x(k)}));
    if (r_.rows) inverse_ = inverse_deviation(0, sum_squares(0, means_[0]));
    size_t k = 0;
    for (; k + 2 < r_.rows; ++k) normalize_row(k);
    for (; k < r_.rows; ++k) {
      write(k, 0);
      if (k + 1 < r_.rows) {
        means_[0] = means_[1];
        inverse_ = inverse_deviation(k + 1, sum_squares(k + 1, means_[0]));
      }
    }
    if (streams_) _mm_sfence();
  }

 private:
  // Computes the statistics of many short rows at a time.
  void normalize_row_batches() {
    constexpr size_t max_rows = 64;
    for (size_t first = 0, count; first < r_.rows; first += count) {
      count = std::min(max_rows, r_.rows - first);
      float means[max_rows] = {}, inverses[max_rows] = {};
      sum_rows<E>(means, x(first), r_.n, count, r_.x_stride, nullptr);
      for (float& mean : means) mean = r_.statistics.mean(mean);
      sum_rows<E>(inverses, x(first), r_.n, count, r_.x_stride, means);
      const auto invert = [&]<class V>(V squares) { return compute_inverse_deviation(squares, r_.statistics); };
      transform_two_blocks<f32>(inverses, max_rows, invert, contiguous<f32>{inverses});
      for (size_t k = 0; k < count; ++k) {
        const auto finish = [bound = bound_, mean = means[k], inverse = inverses[k]]<class V>(V x, V gamma, V beta) {
          return bound(scale_and_shift<E>((x - V(mean)) * V(inverse), gamma, beta));
        };
        transform_two_blocks<E>(out(first + k), r_.n, finish, contiguous<E>{x(first + k)}, gamma_, beta_);
      }
    }
  }

  const element* x(size_t k) const { return as_elements<E>(r_.x) + static_cast<ptrdiff_t>(k) * r_.x_stride; }
  element* out(size_t k) const { return static_cast<element*>(r_.out) + static_cast<ptrdiff_t>(k) * r_.out_stride; }

  static constexpr auto identity = [](auto v) { return v; };
  static auto squared_distance_from(float mean) {
    return [mean]<class V>(V v) { return (v - V(mean)) * (v - V(mean)); };
  }
  float sum_squares(size_t k, float mean) const {
    return row_sum(r_.n, squared_distance_from(mean), contiguous<E>{x(k)});
  }
  // Returns the inverse deviation of row k, which is written next.
  float inverse_deviation(size_t k, float squares) {
    float variance = r_.statistics.variance(squares);
    if (means_[0] * means_[0] > 0x1p24f * variance) [[unlikely]] variance = refine_mean(k, variance);
    return r_.statistics.inverse_deviation(variance);
  }
  // Corrects the mean of values that are close to each other but far from 0, because the rounding errors of an fp32 sum
  // exceed their differences. The mean of their distances from the old mean is added to it. Returns the new variance.
  [[gnu::noinline]] float refine_mean(size_t k, float variance) {
    if (variance == 0) return variance;
    const auto distance = [mean = means_[0]]<class V>(V v) { return v - V(mean); };
    means_[0] += r_.statistics.mean(row_sum(r_.n, distance, contiguous<E>{x(k)}));
    return r_.statistics.variance(sum_squares(k, means_[0]));
  }

  template <class V> V result(V x, V gamma, V beta) const {
    return bound_(scale_and_shift<E>((x - V(means_[0])) * V(inverse_), gamma, beta));
  }
  // Writes the elements of row k from i on.
  void write(size_t k, size_t i) const {
    const contiguous<E> row{x(k)};
    transform_blocks<E>(out(k) + i, r_.n - i, [&](lanes v, lanes g, lanes b) { return result(v, g, b); },
                  offset_reader<contiguous<E>>{row, i}, offset_reader<Gamma>{gamma_, i}, offset_reader<Beta>{beta_, i});
  }

  // Writes sixteen results, from i on.
  template <bool streams> void write_sixteen(element* out, const contiguous<E>& row, size_t i) const {
    const sixteen value =
        result(load_blocks<sixteen>(row, i), load_blocks<sixteen>(gamma_, i), load_blocks<sixteen>(beta_, i));
    if constexpr (streams) {
      alignas(cache_line_size) float line[16];
      value.store(line);
      stream_cache_line(reinterpret_cast<std::byte*>(out + i), reinterpret_cast<const std::byte*>(line));
    } else {
      store_blocks<E>(out + i, value);
    }
  }

  void normalize_row(size_t k) {
    if (r_.n <= max_fp32_row_length) streams_ ? normalize_row<true, fp32_sum>(k) : normalize_row<false, fp32_sum>(k);
    else streams_ ? normalize_row<true, double_sum>(k) : normalize_row<false, double_sum>(k);
  }
  template <bool streams, class Sum> void normalize_row(size_t k) {
    const contiguous<E> written_row{x(k)}, squared_row{x(k + 1)}, summed_row{x(k + 2)};
    element* const out_row = out(k);
    const auto square = squared_distance_from(means_[1]);
    Sum squares, total;
    size_t i = 0;
    for (; r_.n - i >= 16 * Sum::blocks; i += 16 * Sum::blocks) {
      sixteen x[Sum::blocks], distance[Sum::blocks];
      for (size_t j = 0; j < Sum::blocks; ++j) {
        x[j] = load_blocks<sixteen>(summed_row, i + 16 * j);
        distance[j] = square(load_blocks<sixteen>(squared_row, i + 16 * j));
        write_sixteen<streams>(out_row, written_row, i + 16 * j);
      }
      total.add(x);
      squares.add(distance);
    }
    const float square_sum = squares.finish(i, r_.n, square, squared_row),
                sum = total.finish(i, r_.n, identity, summed_row);
    if (i < r_.n) write(k, i);
    means_[0] = means_[1];
    means_[1] = r_.statistics.mean(sum);
    inverse_ = inverse_deviation(k + 1, square_sum);
  }

  const normalized_rows& r_;
  const Bound bound_;
  const Gamma& gamma_;
  const Beta& beta_;
  const bool streams_;
  // Means of the row that is written next and of the one after it; inverse deviation of the former.
  float means_[2] = {}, inverse_ = 0;
};

// Normalizes contiguous rows of n elements, sixteen rows at a time.
template <size_t n, class E, class Bound>
void normalize_short_rows(const normalized_rows& r, Bound bound, float* out, const float* x, size_t rows) {
  const group_statistics& statistics = r.statistics;
  float gammas[max_short_row_length], betas[max_short_row_length];
  operand<E>(r.gamma, 1.0f).load(0, n).store(gammas);
  operand<E>(r.beta, -0.0f).load(0, n).store(betas);
  for_each_sixteen_rows<n>(x, rows, [&](size_t first, sixteen_rows (&x)[n], size_t count) {
    const sixteen_rows zero(0.0f), mean = add_rows_to(zero, x) * sixteen_rows(statistics.mean_weight);
    sixteen_rows squares[n];
    for (size_t k = 0; k < n; ++k) {
      x[k] = x[k] - mean;
      squares[k] = x[k] * x[k];
    }
    const sixteen_rows inverse = compute_inverse_deviation(add_rows_to(zero, squares), statistics);
    for (size_t k = 0; k < n; ++k)
      x[k] = bound(scale_and_shift<E>(x[k] * inverse, sixteen_rows(gammas[k]), sixteen_rows(betas[k])));
    store_rows(out + first * n, x, count);
  });
}
template <class E, class Bound> void normalize_short_rows(const normalized_rows& r, Bound bound) {
  const auto* x = as_elements<E>(r.x);
  auto* out = static_cast<typename E::type*>(r.out);
  with_static_length(r.n, [&](auto n) {
    if constexpr (std::is_same_v<E, f32>) return normalize_short_rows<n, E>(r, bound, out, x, r.rows);
    else
      for (size_t remaining = r.rows, count; remaining != 0; remaining -= count, x += count * n, out += count * n) {
        const auto identity = [](auto v) { return v; };
        float floats[256 * n];
        count = std::min(std::size(floats) / n, remaining);
        transform_unrolled_blocks<f32>(floats, count * n, identity, contiguous<E>{x});
        normalize_short_rows<n, E>(r, bound, floats, floats, count);
        transform_unrolled_blocks<E>(out, count * n, identity, contiguous<f32>{floats});
      }
  });
}

}  // namespace

template <class E> void normalize_rows(const normalized_rows& r) {
  const auto n = static_cast<ptrdiff_t>(r.n);
  const bool has_short_rows = r.n <= max_short_row_length && r.x_stride == n && r.out_stride == n;
  with_clamp(r.upper_bound, [&]<class Bound>(Bound bound) {
    const auto normalize_with = [&]<class Gamma, class Beta>(const Gamma& gamma, const Beta& beta) {
      row_pipeline<E, Bound, Gamma, Beta>(r, bound, gamma, beta).normalize_all();
    };
    if (has_short_rows) normalize_short_rows<E>(r, bound);
    else if (r.gamma.is_broadcast || r.beta.is_broadcast)
      normalize_with(operand<E>(r.gamma, 1.0f), operand<E>(r.beta, -0.0f));
    else normalize_with(contiguous<E>{as_elements<E>(r.gamma.data)}, contiguous<E>{as_elements<E>(r.beta.data)});
  });
}

template void normalize_rows<f32>(const normalized_rows&);
template void normalize_rows<f16>(const normalized_rows&);

}  // namespace velt::VELT_ISA
