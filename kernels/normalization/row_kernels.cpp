#include "kernels/normalization/operands.h"
#include "kernels/simd/cache_line.h"
#include "kernels/simd/short_rows.h"

namespace velt::VELT_ISA {
namespace {

// Returns 1 / standard deviation of each row, given the sums of squared distances from the mean.
template <class V> V compute_inv_std(V square_sum, const group_statistics& statistics) {
  const V variance = square_sum * V(statistics.variance_weight), epsilon(statistics.epsilon);
  return V(1.0f) / (statistics.adds_epsilon_to_deviation ? sqrt(variance) + epsilon : sqrt(variance + epsilon));
}

// Normalizes rows in a pipeline. While the results of row k are written, the squares of row k + 1 and the sum of row k
// + 2 are accumulated. This way, memory is read and written all the time, and additions don't wait for each other.
template <class E, class Clamp, class Gamma, class Beta> class row_normalizer {
  using element = typename E::type;
  using sixteen_lanes = twice<lanes>;

 public:
  row_normalizer(const normalize_rows_args& args, Clamp clamp, const Gamma& gamma, const Beta& beta)
      : args_(args), clamp_(clamp), gamma_(gamma), beta_(beta),
        uses_streaming_stores_(args.is_streaming && std::is_same_v<E, f32> &&
                               reinterpret_cast<uintptr_t>(args.out) % cache_line_size == 0 &&
                               args.out_stride % 16 == 0) {}

  void normalize_all() {
    if (std::is_same_v<E, f32> && args_.n <= max_eight_rows_length) return normalize_row_batches();
    for (size_t row_index = 0; row_index < std::min<size_t>(args_.rows, 2); ++row_index)
      means_[row_index] =
          args_.statistics.mean_from_sum(row_sum(args_.n, identity, contiguous_reader<E>{input_row(row_index)}));
    if (args_.rows) inv_std_ = inv_std_of_row(0, sum_squares(0, means_[0]));
    size_t row_index = 0;
    for (; row_index + 2 < args_.rows; ++row_index) normalize_row(row_index);
    for (; row_index < args_.rows; ++row_index) {
      write_row_tail(row_index, 0);
      if (row_index + 1 < args_.rows) {
        means_[0] = means_[1];
        inv_std_ = inv_std_of_row(row_index + 1, sum_squares(row_index + 1, means_[0]));
      }
    }
    if (uses_streaming_stores_) _mm_sfence();
  }

 private:
  // Normalizes short rows. Computes the statistics of up to 64 rows at a time.
  void normalize_row_batches() {
    constexpr size_t max_rows = 64;
    for (size_t first_row = 0, count; first_row < args_.rows; first_row += count) {
      count = std::min(max_rows, args_.rows - first_row);
      float means[max_rows] = {}, inv_stds[max_rows] = {};
      sum_rows<E>(means, input_row(first_row), args_.n, count, args_.x_stride, nullptr);
      for (float& mean : means) mean = args_.statistics.mean_from_sum(mean);
      sum_rows<E>(inv_stds, input_row(first_row), args_.n, count, args_.x_stride, means);
      const auto to_inv_std = [&]<class V>(V squares) { return compute_inv_std(squares, args_.statistics); };
      transform_two_blocks<f32>(inv_stds, max_rows, to_inv_std, contiguous_reader<f32>{inv_stds});
      for (size_t k = 0; k < count; ++k) {
        const auto normalize_element = [clamp = clamp_, mean = means[k], inv_std = inv_stds[k]]<class V>(V x, V gamma,
                                                                                                         V beta) {
          return clamp(scale_and_shift<E>((x - V(mean)) * V(inv_std), gamma, beta));
        };
        transform_two_blocks<E>(output_row(first_row + k), args_.n, normalize_element,
                                contiguous_reader<E>{input_row(first_row + k)}, gamma_, beta_);
      }
    }
  }

  const element* input_row(size_t row_index) const {
    return as_elements<E>(args_.x) + static_cast<ptrdiff_t>(row_index) * args_.x_stride;
  }
  element* output_row(size_t row_index) const {
    return static_cast<element*>(args_.out) + static_cast<ptrdiff_t>(row_index) * args_.out_stride;
  }

  static constexpr auto identity = [](auto x) { return x; };
  static auto squared_distance_from(float mean) {
    return [mean]<class V>(V x) { return (x - V(mean)) * (x - V(mean)); };
  }
  float sum_squares(size_t row_index, float mean) const {
    return row_sum(args_.n, squared_distance_from(mean), contiguous_reader<E>{input_row(row_index)});
  }
  // Returns 1 / standard deviation of a row, which is the next row to be written. `square_sum` is the sum of squared
  // distances from the mean. If the mean is inaccurate, corrects it first.
  float inv_std_of_row(size_t row_index, float square_sum) {
    float variance = args_.statistics.variance_from_squares(square_sum);
    if (means_[0] * means_[0] > 0x1p24f * variance) [[unlikely]] variance = refine_mean(row_index, variance);
    return args_.statistics.inv_std_from_variance(variance);
  }
  // Corrects an inaccurate mean, and returns the new variance. If values are close to each other but far from 0, the
  // rounding errors of an fp32 sum exceed the differences between the values. So the mean distance from the old mean is
  // added to the old mean.
  [[gnu::noinline]] float refine_mean(size_t row_index, float variance) {
    if (variance == 0) return variance;
    const auto subtract_mean = [mean = means_[0]]<class V>(V x) { return x - V(mean); };
    means_[0] +=
        args_.statistics.mean_from_sum(row_sum(args_.n, subtract_mean, contiguous_reader<E>{input_row(row_index)}));
    return args_.statistics.variance_from_squares(sum_squares(row_index, means_[0]));
  }

  template <class V> V compute_result(V x, V gamma, V beta) const {
    return clamp_(scale_and_shift<E>((x - V(means_[0])) * V(inv_std_), gamma, beta));
  }
  // Writes the results of a row from `first_element` on.
  void write_row_tail(size_t row_index, size_t first_element) const {
    const contiguous_reader<E> row{input_row(row_index)};
    transform_blocks<E>(
        output_row(row_index) + first_element, args_.n - first_element,
        [&](lanes x, lanes gamma, lanes beta) { return compute_result(x, gamma, beta); },
        offset_reader<contiguous_reader<E>>{row, first_element}, offset_reader<Gamma>{gamma_, first_element},
        offset_reader<Beta>{beta_, first_element});
  }

  // Writes sixteen results, from element i on.
  template <bool streams> void write_sixteen_results(element* out, const contiguous_reader<E>& row, size_t i) const {
    const sixteen_lanes value =
        compute_result(load_blocks<sixteen_lanes>(row, i), load_blocks<sixteen_lanes>(gamma_, i),
                       load_blocks<sixteen_lanes>(beta_, i));
    if constexpr (streams) {
      alignas(cache_line_size) float cache_line[16];
      value.store(cache_line);
      stream_cache_line(reinterpret_cast<std::byte*>(out + i), reinterpret_cast<const std::byte*>(cache_line));
    } else {
      store_blocks<E>(out + i, value);
    }
  }

  void normalize_row(size_t row_index) {
    if (args_.n <= max_fp32_row_length)
      uses_streaming_stores_ ? normalize_row<true, fp32_sum>(row_index) : normalize_row<false, fp32_sum>(row_index);
    else
      uses_streaming_stores_ ? normalize_row<true, double_sum>(row_index) : normalize_row<false, double_sum>(row_index);
  }
  template <bool streams, class Sum> void normalize_row(size_t row_index) {
    const contiguous_reader<E> written_row{input_row(row_index)}, squared_row{input_row(row_index + 1)},
        summed_row{input_row(row_index + 2)};
    element* const out_row = output_row(row_index);
    const auto get_squared_distance = squared_distance_from(means_[1]);
    Sum squares, sums;
    size_t i = 0;
    for (; args_.n - i >= 16 * Sum::blocks; i += 16 * Sum::blocks) {
      sixteen_lanes x[Sum::blocks], distance[Sum::blocks];
      for (size_t j = 0; j < Sum::blocks; ++j) {
        x[j] = load_blocks<sixteen_lanes>(summed_row, i + 16 * j);
        distance[j] = get_squared_distance(load_blocks<sixteen_lanes>(squared_row, i + 16 * j));
        write_sixteen_results<streams>(out_row, written_row, i + 16 * j);
      }
      sums.add(x);
      squares.add(distance);
    }
    const float square_sum = squares.sum_with_remaining(i, args_.n, get_squared_distance, squared_row),
                total = sums.sum_with_remaining(i, args_.n, identity, summed_row);
    if (i < args_.n) write_row_tail(row_index, i);
    means_[0] = means_[1];
    means_[1] = args_.statistics.mean_from_sum(total);
    inv_std_ = inv_std_of_row(row_index + 1, square_sum);
  }

  const normalize_rows_args& args_;
  const Clamp clamp_;
  const Gamma& gamma_;
  const Beta& beta_;
  const bool uses_streaming_stores_;
  // Means of the next row to be written and of the row after it, and 1 / standard deviation of the next row.
  float means_[2] = {}, inv_std_ = 0;
};

// Normalizes contiguous rows of n elements each. Processes sixteen rows at a time, one per lane.
template <size_t n, class E, class Clamp>
void normalize_short_rows(const normalize_rows_args& args, Clamp clamp, float* out, const float* x, size_t rows) {
  const group_statistics& statistics = args.statistics;
  float gammas[max_short_row_length], betas[max_short_row_length];
  operand_reader<E>(args.gamma, 1.0f).load(0, n).store(gammas);
  operand_reader<E>(args.beta, -0.0f).load(0, n).store(betas);
  for_each_sixteen_rows<n>(x, rows, [&](size_t first_row, sixteen_lanes (&x)[n], size_t count) {
    const sixteen_lanes zero(0.0f), mean = add_elements_per_row(zero, x) * sixteen_lanes(statistics.mean_weight);
    sixteen_lanes squares[n];
    for (size_t k = 0; k < n; ++k) {
      x[k] = x[k] - mean;
      squares[k] = x[k] * x[k];
    }
    const sixteen_lanes inv_std = compute_inv_std(add_elements_per_row(zero, squares), statistics);
    for (size_t k = 0; k < n; ++k)
      x[k] = clamp(scale_and_shift<E>(x[k] * inv_std, sixteen_lanes(gammas[k]), sixteen_lanes(betas[k])));
    store_columns_as_rows(out + first_row * n, x, count);
  });
}
template <class E, class Clamp> void normalize_short_rows(const normalize_rows_args& args, Clamp clamp) {
  const auto* x = as_elements<E>(args.x);
  auto* out = static_cast<typename E::type*>(args.out);
  with_static_length(args.n, [&](auto n) {
    if constexpr (std::is_same_v<E, f32>) return normalize_short_rows<n, E>(args, clamp, out, x, args.rows);
    else
      for (size_t remaining = args.rows, count; remaining != 0; remaining -= count, x += count * n, out += count * n) {
        const auto convert = [](auto x) { return x; };
        float fp32_rows[256 * n];
        count = std::min(std::size(fp32_rows) / n, remaining);
        transform_unrolled_blocks<f32>(fp32_rows, count * n, convert, contiguous_reader<E>{x});
        normalize_short_rows<n, E>(args, clamp, fp32_rows, fp32_rows, count);
        transform_unrolled_blocks<E>(out, count * n, convert, contiguous_reader<f32>{fp32_rows});
      }
  });
}

}  // namespace

template <class E> void normalize_rows(const normalize_rows_args& args) {
  const auto n = static_cast<ptrdiff_t>(args.n);
  const bool has_short_rows = args.n <= max_short_row_length && args.x_stride == n && args.out_stride == n;
  with_clamp(args.upper_bound, [&]<class Bound>(Bound clamp) {
    const auto normalize_with = [&]<class Gamma, class Beta>(const Gamma& gamma, const Beta& beta) {
      row_normalizer<E, Bound, Gamma, Beta>(args, clamp, gamma, beta).normalize_all();
    };
    if (has_short_rows) normalize_short_rows<E>(args, clamp);
    else if (args.gamma.is_broadcast || args.beta.is_broadcast)
      normalize_with(operand_reader<E>(args.gamma, 1.0f), operand_reader<E>(args.beta, -0.0f));
    else
      normalize_with(contiguous_reader<E>{as_elements<E>(args.gamma.data)},
                     contiguous_reader<E>{as_elements<E>(args.beta.data)});
  });
}

template void normalize_rows<f32>(const normalize_rows_args&);
template void normalize_rows<f16>(const normalize_rows_args&);

}  // namespace velt::VELT_ISA
