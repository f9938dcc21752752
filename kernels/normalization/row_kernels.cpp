#include "kernels/normalization/operands.h"
#include "kernels/simd/cache_line.h"
#include "kernels/simd/short_rows.h"

namespace velt::VELT_ISA {
namespace {

// Returns 1 / standard deviation of each row, given the sums of squared distances from the mean.
template <class V> V compute_inv_std(V square_sum, const group_statistics& statistics) {
  const V variance = square_sum * V(statistics.variance_weight);
  const V epsilon(statistics.epsilon);
  return V(1.0f) / (statistics.adds_epsilon_to_deviation ? sqrt(variance) + epsilon : sqrt(variance + epsilon));
}

enum class store_kind { cached, streaming };   // `streaming` stores are non-temporal

// Normalizes rows in a pipeline. While the results of row k are written, the squares of row k + 1 and the sum of row k
// + 2 are accumulated. This way, memory is read and written all the time, and additions don't wait for each other.
template <class E, class Clamp, class Gamma, class Beta> class row_normalizer {
  using element = typename E::type;
  using sixteen_lanes = twice<lanes>;

 public:
  row_normalizer(const normalize_rows_args& args, Clamp clamp, const Gamma& gamma, const Beta& beta)
      : args_(args), clamp_(clamp), gamma_(gamma), beta_(beta),
        uses_streaming_stores_(args.is_streaming && std::is_same_v<E, f32> && are_rows_aligned(args)) {}

  // Normalizes all rows: short fp32 rows in batches, and all others in a pipeline. While a row is written, the variance
  // of the next row and the mean of the row after it are computed.
  void normalize_all() {
    if (std::is_same_v<E, f32> && args_.n <= max_eight_rows_length) return normalize_row_batches();
    if (args_.rows == 0) return;
    // Fills the pipeline with the statistics of the first row, and the mean of the second one.
    mean_ = mean_of_row(0);
    if (args_.rows > 1) next_mean_ = mean_of_row(1);
    inv_std_ = inv_std_of_row(0, sum_squares(0, mean_));
    size_t row_index = 0;
    // Each call writes a row, and updates the statistics for the next two.
    for (; row_index + 2 < args_.rows; ++row_index) normalize_row(row_index);
    // At the end of the pipeline, there are no more rows to sum. The last rows are written as a whole.
    for (; row_index < args_.rows; ++row_index) {
      constexpr size_t first_element = 0;
      write_row_tail(row_index, first_element);
      const size_t next_row = row_index + 1;
      if (next_row == args_.rows) break;
      mean_ = next_mean_;
      inv_std_ = inv_std_of_row(next_row, sum_squares(next_row, mean_));
    }
    if (uses_streaming_stores_) _mm_sfence();
  }

 private:
  // Whether all output rows begin at a cache line.
  static bool are_rows_aligned(const normalize_rows_args& args) {
    constexpr size_t elements_per_cache_line = cache_line_size / sizeof(float);
    return reinterpret_cast<uintptr_t>(args.out) % cache_line_size == 0 &&
           args.out_stride % static_cast<ptrdiff_t>(elements_per_cache_line) == 0;
  }

  // Normalizes short rows. Computes the means and inverse deviations of up to 64 rows at a time, and then the results
  // row by row.
  void normalize_row_batches() {
    constexpr size_t max_rows = 64;
    for (size_t first_row = 0; first_row < args_.rows; first_row += max_rows) {
      const size_t row_count = std::min(max_rows, args_.rows - first_row);
      const element* const x = input_row(first_row);
      float means[max_rows] = {}, inv_stds[max_rows] = {};   // begin with 0, because `sum_rows` adds to them
      constexpr const float* sum_elements = nullptr;     // without means, `sum_rows` adds the elements themselves
      sum_rows<E>(means, x, args_.n, row_count, args_.x_stride, sum_elements);
      for (float& mean : means) mean = args_.statistics.mean_from_sum(mean);
      // With means, it adds squared distances from the means. They are replaced by the inverse deviations below.
      sum_rows<E>(inv_stds, x, args_.n, row_count, args_.x_stride, means);
      const auto to_inv_std = [&]<class V>(V squares) { return compute_inv_std(squares, args_.statistics); };
      // Converts all `max_rows` values in place, sixteen at a time.
      transform_two_blocks<f32>(inv_stds, max_rows, to_inv_std, contiguous_reader<f32>{inv_stds});
      for (size_t k = 0; k < row_count; ++k) write_short_row(first_row + k, means[k], inv_stds[k]);
    }
  }
  void write_short_row(size_t row_index, float mean, float inv_std) const {
    const auto normalize_elements = [clamp = clamp_, mean, inv_std]<class V>(V x, V gamma, V beta) {
      return clamp(scale_and_shift<E>((x - V(mean)) * V(inv_std), gamma, beta));
    };
    transform_two_blocks<E>(output_row(row_index), args_.n, normalize_elements,
                            contiguous_reader<E>{input_row(row_index)}, gamma_, beta_);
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
  float mean_of_row(size_t row_index) const {
    return args_.statistics.mean_from_sum(row_sum(args_.n, identity, contiguous_reader<E>{input_row(row_index)}));
  }
  // Returns the sum of squared distances from the mean.
  float sum_squares(size_t row_index, float mean) const {
    return row_sum(args_.n, squared_distance_from(mean), contiguous_reader<E>{input_row(row_index)});
  }
  // Returns 1 / standard deviation of a row, which is the next row to be written. `square_sum` is the sum of squared
  // distances from the mean. If the mean is inaccurate, corrects it first.
  float inv_std_of_row(size_t row_index, float square_sum) {
    constexpr float max_precise_ratio = 0x1p24f;         // of the squared mean to the variance
    float variance = args_.statistics.variance_from_squares(square_sum);
    if (mean_ * mean_ > max_precise_ratio * variance) [[unlikely]] variance = refine_mean(row_index, variance);
    return args_.statistics.inv_std_from_variance(variance);
  }
  // Corrects an inaccurate mean, and returns the new variance. If values are close to each other but far from 0, the
  // rounding errors of an fp32 sum exceed the differences between the values. So the mean distance from the old mean is
  // added to the old mean.
  [[gnu::noinline]] float refine_mean(size_t row_index, float variance) {
    if (variance == 0) return variance;
    const auto subtract_mean = [mean = mean_]<class V>(V x) { return x - V(mean); };
    const float distance_sum = row_sum(args_.n, subtract_mean, contiguous_reader<E>{input_row(row_index)});
    mean_ += args_.statistics.mean_from_sum(distance_sum);
    return args_.statistics.variance_from_squares(sum_squares(row_index, mean_));
  }

  template <class V> V compute_result(V x, V gamma, V beta) const {
    return clamp_(scale_and_shift<E>((x - V(mean_)) * V(inv_std_), gamma, beta));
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
  template <store_kind stores>
  void write_sixteen_results(element* out, const contiguous_reader<E>& row, size_t i) const {
    const sixteen_lanes value =
        compute_result(load_blocks<sixteen_lanes>(row, i), load_blocks<sixteen_lanes>(gamma_, i),
                       load_blocks<sixteen_lanes>(beta_, i));
    if constexpr (stores == store_kind::streaming) {
      alignas(cache_line_size) float cache_line[16];
      value.store(cache_line);
      stream_cache_line(reinterpret_cast<std::byte*>(out + i), reinterpret_cast<const std::byte*>(cache_line));
    } else {
      store_blocks<E>(out + i, value);
    }
  }

  // Writes the results of a row, and computes the statistics of the next rows. At least two rows must follow.
  void normalize_row(size_t row_index) {
    if (args_.n <= max_fp32_row_length) normalize_row<fp32_sum>(row_index);
    else normalize_row<double_sum>(row_index);
  }
  template <class Sum> void normalize_row(size_t row_index) {
    if (uses_streaming_stores_) normalize_row<Sum, store_kind::streaming>(row_index);
    else normalize_row<Sum, store_kind::cached>(row_index);
  }
  // Writes the results of a row. In the same loop, sums the squared distances of the next row from its mean, and the
  // elements of the row after it. `Sum` adds them in fp32 or, for long rows, in double precision. The order of
  // additions must be that of `row_sum`, which `normalize_all` uses for the first and the last rows.
  template <class Sum, store_kind stores> void normalize_row(size_t row_index) {
    const contiguous_reader<E> written_row{input_row(row_index)};
    const contiguous_reader<E> squared_row{input_row(row_index + 1)};
    const contiguous_reader<E> summed_row{input_row(row_index + 2)};
    element* const out_row = output_row(row_index);
    const auto get_squared_distance = squared_distance_from(next_mean_);
    constexpr size_t elements_per_step = 16 * Sum::blocks;
    const row_normalizer local = *this;                  // stays in registers, because stores can't alias it
    Sum squares, sums;
    size_t i = 0;
    for (; args_.n - i >= elements_per_step; i += elements_per_step) {
      sixteen_lanes x[Sum::blocks], distance[Sum::blocks];
      for (size_t j = 0; j < Sum::blocks; ++j) {
        x[j] = load_blocks<sixteen_lanes>(summed_row, i + 16 * j);
        distance[j] = get_squared_distance(load_blocks<sixteen_lanes>(squared_row, i + 16 * j));
        local.template write_sixteen_results<stores>(out_row, written_row, i + 16 * j);
      }
      sums.add(x);
      squares.add(distance);
    }
    const float square_sum = squares.sum_with_remaining(i, args_.n, get_squared_distance, squared_row);
    const float total = sums.sum_with_remaining(i, args_.n, identity, summed_row);
    if (i < args_.n) write_row_tail(row_index, i);
    mean_ = next_mean_;
    next_mean_ = args_.statistics.mean_from_sum(total);
    inv_std_ = inv_std_of_row(row_index + 1, square_sum);
  }

  const normalize_rows_args& args_;
  const Clamp clamp_;
  const Gamma& gamma_;
  const Beta& beta_;
  const bool uses_streaming_stores_;
  float mean_ = 0, inv_std_ = 0;               // of the next row to be written; `inv_std_` is 1 / standard deviation
  float next_mean_ = 0;                        // of the row after it
};

// Normalizes contiguous rows of n elements each. Processes sixteen rows at a time, one per lane.
template <size_t n, class E, class Clamp>
void normalize_short_rows(const normalize_rows_args& args, Clamp clamp, float* out, const float* x, size_t rows) {
  const group_statistics& statistics = args.statistics;
  float gammas[max_short_row_length], betas[max_short_row_length];
  constexpr size_t first_element = 0;
  operand_reader<E>(args.gamma, 1.0f).load(first_element, n).store(gammas);
  operand_reader<E>(args.beta, -0.0f).load(first_element, n).store(betas);
  for_each_sixteen_rows<n>(x, rows, [&](size_t first_row, sixteen_lanes (&x)[n], size_t count) {
    const sixteen_lanes zero(0.0f);
    const sixteen_lanes mean = add_elements_per_row(zero, x) * sixteen_lanes(statistics.mean_weight);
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
// Normalizes contiguous fp16 rows of n elements each, like `normalize_short_rows`. Converts up to 256 rows to fp32 at a
// time. `normalize_short_rows` still gets the type f16, because gamma and beta have this type, and normalized elements
// are rounded to it before they are multiplied by gamma.
template <size_t n, class Clamp> void normalize_short_fp16_rows(const normalize_rows_args& args, Clamp clamp) {
  constexpr size_t max_rows = 256;
  const auto convert = [](auto x) { return x; };
  const f16::type* x = as_elements<f16>(args.x);
  auto* out = static_cast<f16::type*>(args.out);
  size_t remaining_rows = args.rows;
  while (remaining_rows != 0) {
    const size_t row_count = std::min(max_rows, remaining_rows);
    const size_t element_count = row_count * n;
    float fp32_rows[max_rows * n];
    transform_unrolled_blocks<f32>(fp32_rows, element_count, convert, contiguous_reader<f16>{x});
    normalize_short_rows<n, f16>(args, clamp, fp32_rows, fp32_rows, row_count);
    transform_unrolled_blocks<f16>(out, element_count, convert, contiguous_reader<f32>{fp32_rows});
    x += element_count;
    out += element_count;
    remaining_rows -= row_count;
  }
}

template <class E, class Clamp> void normalize_short_rows(const normalize_rows_args& args, Clamp clamp) {
  with_static_length(args.n, [&](auto n) {
    if constexpr (std::is_same_v<E, f16>)
      normalize_short_fp16_rows<n>(args, clamp);
    else
      normalize_short_rows<n, E>(args, clamp, static_cast<float*>(args.out), as_elements<f32>(args.x), args.rows);
  });
}

}  // namespace

// Normalizes contiguous rows, each with its own mean and standard deviation. The types of the readers for gamma and
// beta are template arguments, so that the loops for operands with a value for each element don't check for single
// values.
template <class E> void normalize_rows(const normalize_rows_args& args) {
  const auto n = static_cast<ptrdiff_t>(args.n);
  const bool has_short_rows = args.n <= max_short_row_length && args.x_stride == n && args.out_stride == n;
  with_clamp(args.upper_bound, [&]<class Clamp>(Clamp clamp) {
    if (has_short_rows) return normalize_short_rows<E>(args, clamp);
    const auto normalize_with = [&]<class Gamma, class Beta>(const Gamma& gamma, const Beta& beta) {
      row_normalizer<E, Clamp, Gamma, Beta>(args, clamp, gamma, beta).normalize_all();
    };
    if (args.gamma.is_broadcast || args.beta.is_broadcast)
      normalize_with(operand_reader<E>(args.gamma, 1.0f), operand_reader<E>(args.beta, -0.0f));
    else
      normalize_with(contiguous_reader<E>{as_elements<E>(args.gamma.data)},
                     contiguous_reader<E>{as_elements<E>(args.beta.data)});
  });
}

template void normalize_rows<f32>(const normalize_rows_args&);
template void normalize_rows<f16>(const normalize_rows_args&);

}  // namespace velt::VELT_ISA
