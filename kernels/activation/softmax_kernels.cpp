// Softmax kernels for rows and for adjacent columns.
#include "foundation/precise_sums.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/kernel_tables.h"
#include "kernels/activation/softmax_steps.h"
#include "kernels/data_movement/segment_copy.h"
#include "kernels/simd/bounded.h"
#include "kernels/simd/short_rows.h"
#include "kernels/simd/shuffle.h"

namespace velt::VELT_ISA {
namespace {

constexpr size_t max_block_columns = lane_count<unrolled_lanes>;

// Completes a softmax in place: divides the exponentials by their sum or, for log-softmax, subtracts the logarithm of
// the sum. Does nothing if the sum is 0.
template <class E> void finish_softmax_row(softmax_kind kind, typename E::type* row, size_t n, float sum) {
  if (sum == 0) return;
  const lanes scale_or_shift = kind == softmax_kind::softmax ? 1.0f / sum : -std::log(sum);
  transform_blocks<E>(
      row, n, [=](lanes x) { return kind == softmax_kind::softmax ? x * scale_or_shift : x + scale_or_shift; },
      contiguous<E>{row});
}

// Stores the exponentials of a row or, for log-softmax, the differences from the maximum. Returns `initial` plus the
// sum of the exponentials.
template <class E>
float store_exponentials(softmax_kind kind, typename E::type* out, const typename E::type* in, float maximum, size_t n,
                         float initial) {
  const auto process_chunk = [&](auto exponentials, size_t i, size_t count) {
    exponentials.add_exponentials(out + i, contiguous<E>{in + i}, maximum, count);
    return exponentials.add_to_sum(initial);
  };
  for (size_t i = 0, count; i < n; i += count) {
    count = std::min(max_running_sum_terms(n), n - i);
    initial = kind == softmax_kind::softmax ? process_chunk(exponential_sum<E, softmax_kind::softmax>(), i, count)
                                            : process_chunk(exponential_sum<E, softmax_kind::log_softmax>(), i, count);
  }
  return initial;
}

template <class E>
bool softmax_over_all_rows(softmax_kind kind, void* out, const void* in, size_t rows, size_t row_length,
                           size_t row_stride) {
  auto* out_row = static_cast<typename E::type*>(out);
  const auto* in_row = static_cast<const typename E::type*>(in);
  if (row_length == row_stride) row_length *= rows, rows = rows != 0;
  running_maximum running_max;
  for (size_t row = 0; row < rows; ++row)
    running_max.update_from_row(contiguous<E>{in_row + row * row_stride}, row_length);
  const float maximum = running_max.value();
  float sum = 0;
  for (size_t row = 0; row < rows; ++row)
    sum = store_exponentials<E>(kind, out_row + row * row_stride, in_row + row * row_stride, maximum, row_length, sum);
  for (size_t row = 0; row < rows; ++row) finish_softmax_row<E>(kind, out_row + row * row_stride, row_length, sum);
  return sum != 0;
}

// Computes a separate softmax for each row of contiguous elements. Up to sixteen short rows are processed together in
// each step, which hides the latency of finding maxima and sums.
template <class E>
bool softmax_of_contiguous_rows(softmax_kind kind, strided_rows<typename E::type> out,
                                strided_rows<const typename E::type> in, size_t rows, size_t row_length) {
  constexpr size_t max_rows = 16, max_elements = 2048;
  const size_t rows_per_pass = std::clamp<size_t>(max_elements / (row_length + 1), 1, max_rows);
  bool has_valid_sums = true;
  for (size_t first = 0; first < rows; first += rows_per_pass) {
    const size_t end = std::min(rows, first + rows_per_pass);
    float maxima[max_rows], sums[max_rows];
    for (size_t row = first; row < end; ++row) {
      running_maximum running_max;
      running_max.update_from_row(contiguous<E>{in.data + row * in.row_stride}, row_length);
      maxima[row - first] = running_max.value();
    }
    for (size_t row = first; row < end; ++row)
      sums[row - first] = store_exponentials<E>(kind, out.data + row * out.row_stride, in.data + row * in.row_stride,
                                                maxima[row - first], row_length, 0);
    for (size_t row = first; row < end; ++row) {
      finish_softmax_row<E>(kind, out.data + row * out.row_stride, row_length, sums[row - first]);
      has_valid_sums = has_valid_sums && sums[row - first] != 0;
    }
  }
  return has_valid_sums;
}

// A block of adjacent columns, one for each lane of V. If V is `lanes`, the block may have fewer than eight columns.
template <class E, class V, class T> struct column_block {
  T* data;
  size_t stride, columns;

  V load(size_t a) const {
    const contiguous<E> row{data + a * stride};
    if constexpr (std::is_same_v<V, lanes>)
      if (columns < 8) return row.load(0, columns);
    return load_blocks<V>(row, 0);
  }
  void store(size_t a, V x) const {
    if constexpr (std::is_same_v<V, lanes>)
      if (columns < 8) {
        partial_block<T> block;
        E::store(block.raw, x);
        block.copy_to(data + a * stride, columns);
        return;
      }
    store_blocks<E>(data + a * stride, x);
  }
};

// Calls f(V, first, n) for blocks of n adjacent columns. V is the widest vector type whose lanes are all used; only the
// last block may have fewer than eight columns.
template <class F> void for_each_column_block(size_t columns, const F& f) {
  size_t i = 0;
  for (; columns - i >= max_block_columns; i += max_block_columns)
    f(std::type_identity<unrolled_lanes>(), i, max_block_columns);
  for (; columns - i >= 16; i += 16) f(std::type_identity<twice<lanes>>(), i, 16);
  for (; i < columns; i += 8) f(std::type_identity<lanes>(), i, std::min<size_t>(8, columns - i));
}

// Computes a separate softmax in each lane. Adds in the same order as `softmax_over_all_rows`. Returns false if the sum
// of the exponentials is 0 in one of the first n lanes.
template <class E, class V, class In, class Out>
bool softmax_per_lane(softmax_kind kind, const Out& out, const In& in, size_t length, size_t n) {
  const bool is_logarithm = kind == softmax_kind::log_softmax;
  const V zero(0.0f), log_softmax_mask = V(is_logarithm ? 0.0f : 1.0f) == zero;
  V maximum(std::numeric_limits<float>::lowest());
  for (size_t a = 0; a < length; ++a) maximum = max(in.load(a), maximum);
  const auto store_exponential = [&](size_t a) {
    const V difference = in.load(a) - maximum, e = exp_nonpositive(difference);
    out.store(a, rounded<E>(select(log_softmax_mask, difference, e)));
    return e;
  };
  V sum = zero, partial_sums[8] = {zero, zero, zero, zero, zero, zero, zero, zero};
  const auto flush_sums = [&] {
    sum = sum + (((partial_sums[2] + partial_sums[6]) + (partial_sums[0] + partial_sums[4])) +
                 ((partial_sums[3] + partial_sums[7]) + (partial_sums[1] + partial_sums[5])));
  };
  const size_t flush_interval = max_running_sum_terms(length);
  size_t i = 0;
  for (size_t next_flush = flush_interval; length - i >= 8; i += 8) {
    if (i == next_flush) flush_sums(), std::fill_n(partial_sums, 8, zero), next_flush += flush_interval;
    for (size_t k = 0; k < 8; ++k) partial_sums[k] = partial_sums[k] + store_exponential(i + k);
  }
  flush_sums();
  for (; i < length; ++i) sum = sum + store_exponential(i);

  alignas(64) float sums[lane_count<V>], shifts[lane_count<V>] = {};
  bool has_valid_sums = true;
  sum.store(sums);
  for (size_t r = 0; r < n; ++r) has_valid_sums = has_valid_sums && sums[r] != 0;
  if (is_logarithm) {
    for (size_t r = 0; r < n; ++r) shifts[r] = sums[r] == 0 ? -0.0f : -std::log(sums[r]);
    const V shift = V::load(shifts);
    for (size_t a = 0; a < length; ++a) out.store(a, out.load(a) + shift);
  } else {
    const V factor = select(sum == zero, V(1.0f), V(1.0f) / sum);
    for (size_t a = 0; a < length; ++a) out.store(a, out.load(a) * factor);
  }
  return has_valid_sums;
}

// Short rows, transposed so that each row is a lane. The rows are transposed in blocks of 8 x 8 elements. If the last
// block has fewer than 8 rows, its last row is repeated, so that every lane has valid values.
struct transposed_rows {
  static constexpr size_t max_length = 64;
  alignas(64) float elements[max_length][max_block_columns];

  // Whether computing rows of this length one by one is at least as fast as transposing them. This is so for long rows
  // and, unless registers are wide, for rows that fill whole registers.
  static constexpr bool is_sequential_as_fast(size_t length) {
    return length >= max_length ||
           (length > velt::max_strided_row_length && max_block_columns < 64 && length % (max_block_columns / 4) == 0);
  }

  template <class E> void load(const typename E::type* in, size_t row_stride, size_t rows, size_t length) {
    for_each_8x8_block(rows, length, [&](size_t r, size_t a, size_t n, size_t count) {
      lanes block[8];
      for (size_t k = 0; k < 8; ++k) {
        const contiguous<E> row{in + (r + std::min(k, n - 1)) * row_stride + a};
        block[k] = count == 8 ? row.load(0) : row.load(0, count);
      }
      transpose(block);
      for (size_t k = 0; k < 8; ++k) block[k].store(&elements[a + k][r]);
    });
  }
  template <class E> void store(typename E::type* out, size_t row_stride, size_t rows, size_t length) const {
    for_each_8x8_block(rows, length, [&](size_t r, size_t a, size_t n, size_t count) {
      lanes block[8];
      for (size_t k = 0; k < 8; ++k) block[k] = lanes::load(&elements[a + k][r]);
      transpose(block);
      for (size_t k = 0; k < n; ++k)
        store_first_lanes<E>(out + (r + k) * row_stride + a, block[k], static_cast<int64_t>(count));
    });
  }

 private:
  // Calls f(r, a, n, count) for blocks of up to 8 x 8 elements. A block has n rows from row r, and `count` elements of
  // each row from element a.
  template <class F> static void for_each_8x8_block(size_t rows, size_t length, F f) {
    for (size_t r = 0; r < rows; r += 8)
      for (size_t a = 0; a < length; a += 8) f(r, a, std::min<size_t>(8, rows - r), std::min<size_t>(8, length - a));
  }
};

// Columns of sixteen rows in registers: lane r of x[a] is element a of row r.
template <size_t n> struct columns_in_registers {
  sixteen_rows (&x)[n];
  sixteen_rows load(size_t a) const { return x[a]; }
  void store(size_t a, sixteen_rows value) const { x[a] = value; }
};

template <class E, size_t n> bool softmax_of_short_rows(softmax_kind kind, float* out, const float* x, size_t rows) {
  bool has_valid_sums = true;
  for_each_sixteen_rows<n>(x, rows, [&](size_t first, sixteen_rows (&x)[n], size_t count) {
    const columns_in_registers<n> columns{x};
    has_valid_sums &= softmax_per_lane<E, sixteen_rows>(kind, columns, columns, n, count);
    if (count == 16) return store_rows(out + first * n, x);
    float tail[16 * n];
    store_rows(tail, x);
    std::copy_n(tail, count * n, out + first * n);
  });
  return has_valid_sums;
}
// Computes a separate softmax for each row. The rows must be adjacent, and have at most `max_short_row_length`
// elements.
template <class E>
bool softmax_of_short_rows(softmax_kind kind, typename E::type* out, const typename E::type* x, size_t rows,
                           size_t length) {
  bool has_valid_sums = true;
  with_static_length(length, [&](auto n) {
    if constexpr (std::is_same_v<E, f32>) has_valid_sums = softmax_of_short_rows<E, n>(kind, out, x, rows);
    else
      for (size_t count; rows != 0; rows -= count, x += count * n, out += count * n) {
        const auto identity = [](auto v) { return v; };
        float converted[256 * n];
        count = std::min<size_t>(256, rows);
        transform_unrolled_blocks<f32>(converted, count * n, identity, contiguous<E>{x});
        has_valid_sums &= softmax_of_short_rows<E, n>(kind, converted, converted, count);
        transform_unrolled_blocks<E>(out, count * n, identity, contiguous<f32>{converted});
      }
  });
  return has_valid_sums;
}

// Transposes as many rows at a time as the registers have lanes, and computes a softmax in each lane. Not inlined,
// because the buffer for the transposed rows would take stack space in the callers.
template <class E>
[[gnu::noinline, gnu::flatten]] bool softmax_of_transposed_rows(softmax_kind kind, strided_rows<typename E::type> out,
                                                                strided_rows<const typename E::type> in, size_t rows,
                                                                size_t row_length) {
  transposed_rows transposed;
  bool has_valid_sums = true;
  for (size_t n; rows > 0; rows -= n, in.data += n * in.row_stride, out.data += n * out.row_stride) {
    n = std::min(max_block_columns, rows);
    if (in.stride == 1) transposed.load<E>(in.data, in.row_stride, n, row_length);
    else
      for (size_t a = 0; a < row_length; ++a) {
        for (size_t r = 0; r < n; ++r) transposed.elements[a][r] = to_float(in.data[r * in.row_stride + a * in.stride]);
        std::fill_n(transposed.elements[a] + n, align_up(n, size_t{8}) - n, transposed.elements[a][n - 1]);
      }
    for_each_column_block(align_up(n, size_t{8}), [&]<class V>(std::type_identity<V>, size_t first, size_t count) {
      const column_block<f32, V, float> columns{&transposed.elements[0][first], max_block_columns, count};
      has_valid_sums &= softmax_per_lane<E, V>(kind, columns, columns, row_length, std::min(count, n - first));
    });
    if (out.stride == 1) transposed.store<E>(out.data, out.row_stride, n, row_length);
    else
      for (size_t a = 0; a < row_length; ++a)
        for (size_t r = 0; r < n; ++r)
          out.data[r * out.row_stride + a * out.stride] = from_float<typename E::type>(transposed.elements[a][r]);
  }
  return has_valid_sums;
}

// Computes a separate softmax for each row. Short rows are transposed first, so that each row is computed in a lane.
template <class E>
bool softmax_of_each_row(softmax_kind kind, strided_rows<void> out, strided_rows<const void> in, size_t rows,
                         size_t row_length) {
  using T = typename E::type;
  const strided_rows<T> out_rows{static_cast<T*>(out.data), out.row_stride, out.stride};
  const strided_rows<const T> in_rows{static_cast<const T*>(in.data), in.row_stride, in.stride};
  if (in.stride == 1 && out.stride == 1) {
    if (rows > 1 && row_length <= VELT_ISA::max_short_row_length && in.row_stride == row_length &&
        out.row_stride == row_length)
      return softmax_of_short_rows<E>(kind, out_rows.data, in_rows.data, rows, row_length);
    // The last rows may leave most lanes empty. If so, they are computed one by one, which takes less time.
    const size_t tail_rows = rows % 16, sequential_tail_rows = 4 * tail_rows < row_length + 4 ? tail_rows : 0,
                 sequential_rows = transposed_rows::is_sequential_as_fast(row_length) ? rows : sequential_tail_rows,
                 transposed_count = rows - sequential_rows;
    const bool has_valid_sums =
        transposed_count == 0 || softmax_of_transposed_rows<E>(kind, out_rows, in_rows, transposed_count, row_length);
    return has_valid_sums & softmax_of_contiguous_rows<E>(
                                kind, {out_rows.data + transposed_count * out_rows.row_stride, out_rows.row_stride},
                                {in_rows.data + transposed_count * in_rows.row_stride, in_rows.row_stride},
                                sequential_rows, row_length);
  }
  // Short rows are transposed. Adjacent rows (a `row_stride` of 1) already are columns, so only those that don't fill a
  // vector are transposed.
  const bool are_rows_adjacent = out_rows.row_stride == 1 && in_rows.row_stride == 1;
  const size_t transposed_count = row_length > velt::max_strided_row_length ? 0 : are_rows_adjacent ? rows % 8 : rows,
               columns = rows - transposed_count;
  const auto skip_columns = [=](auto strided) {
    strided.data += columns * strided.row_stride;
    return strided;
  };
  bool has_valid_sums =
      transposed_count == 0 ||
      softmax_of_transposed_rows<E>(kind, skip_columns(out_rows), skip_columns(in_rows), transposed_count, row_length);
  for_each_column_block(columns, [&]<class V>(std::type_identity<V>, size_t i, size_t n) {
    has_valid_sums &=
        softmax_per_lane<E, V>(kind, column_block<E, V, T>{out_rows.data + i, out_rows.stride, n},
                               column_block<E, V, const T>{in_rows.data + i, in_rows.stride, n}, row_length, n);
  });
  return has_valid_sums;
}

// Long columns use `accumulate_sums`, which keeps the sums in memory. Its latency would be noticeable for short
// columns.
template <class E, bool is_long, class V>
void softmax_of_column_block(softmax_kind kind, const column_block<E, V, typename E::type>& out,
                             const column_block<E, V, const typename E::type>& in, size_t length) {
  V maximum(-infinity), sum(0.0f);
  for (size_t a = 0; a < length; ++a) maximum = max(in.load(a), maximum);
  const auto add_rows = [&](range rows) {
    for (size_t a = rows.begin; a < rows.end; ++a) {
      const V difference = rounded<E>(in.load(a) - maximum), e = exp_nonpositive(difference);
      out.store(a, kind == softmax_kind::softmax ? e : difference);
      sum = sum + e;
    }
  };
  if constexpr (is_long) {
    alignas(64) float sums[lane_count<V>];
    accumulate_sums(sums, lane_count<V>, length,
                    [&](range rows) { sum = V::load(sums), add_rows(rows), sum.store(sums); });
    sum = V::load(sums);
  } else {
    add_rows({0, length});
  }
  const V scale_or_shift = rounded<E>(kind == softmax_kind::softmax ? V(1.0f) / sum : log(sum));
  for (size_t a = 0; a < length; ++a) {
    const V x = out.load(a);
    out.store(a, kind == softmax_kind::softmax ? x * scale_or_shift : x - scale_or_shift);
  }
}

template <class E>
[[gnu::noinline]] void softmax_of_adjacent_columns(softmax_kind kind, typename E::type* out, const typename E::type* in,
                                                   size_t axis_size, size_t columns, size_t out_stride,
                                                   size_t in_stride) {
  for_each_column_block(columns, [&]<class V>(std::type_identity<V>, size_t i, size_t n) {
    const column_block<E, V, typename E::type> out_block{out + i, out_stride, n};
    const column_block<E, V, const typename E::type> in_block{in + i, in_stride, n};
    if (axis_size > 1024) softmax_of_column_block<E, true>(kind, out_block, in_block, axis_size);
    else softmax_of_column_block<E, false>(kind, out_block, in_block, axis_size);
  });
}

// Computes the softmax of several groups with few columns each. Copies the groups next to each other, so that they fill
// `packed_width` columns, a multiple of 16.
template <class E>
void softmax_of_packed_batch(softmax_kind kind, typename E::type* out, const typename E::type* in,
                             size_t axis_size, size_t columns, size_t out_stride, size_t in_stride,
                             const softmax_batch& batch, size_t packed_width) {
  using T = typename E::type;
  using strides = segment_rows::strides;
  const auto byte_strides = [](auto item_stride, auto row_stride) {
    constexpr ptrdiff_t size = sizeof(T);
    return strides{static_cast<ptrdiff_t>(item_stride) * size, static_cast<ptrdiff_t>(row_stride) * size};
  };
  const strides in_strides = byte_strides(batch.in_stride, in_stride),
                packed_strides = byte_strides(columns, packed_width),
                out_strides = byte_strides(batch.out_stride, out_stride);
  const auto copy = [&](size_t n, const T* source, const strides& source_strides, T* destination,
                        const strides& destination_strides) {
    segment_copy_table.copy_rows({columns * sizeof(T), n, axis_size, source_strides, destination_strides},
                                 reinterpret_cast<const std::byte*>(source), reinterpret_cast<std::byte*>(destination));
  };

  T* const packed = static_cast<T*>(thread_scratch((axis_size * packed_width + 16) * sizeof(T)));
  const size_t items_per_pass = std::min(packed_width / columns, batch.count);
  for (size_t a = 0; a < axis_size; ++a)         // Pads the rows with zeros, so that unused lanes have valid values.
    std::fill_n(packed + a * packed_width + items_per_pass * columns, 16, T{});
  for (size_t first = 0; first < batch.count; first += items_per_pass) {
    const size_t n = std::min(items_per_pass, batch.count - first);
    const auto item = static_cast<ptrdiff_t>(first);
    copy(n, in + item * batch.in_stride, in_strides, packed, packed_strides);
    softmax_of_adjacent_columns<E>(kind, packed, packed, axis_size, align_up(n * columns, size_t{16}), packed_width,
                                   packed_width);
    copy(n, packed, packed_strides, out + item * batch.out_stride, out_strides);
  }
}

template <class E>
void softmax_of_columns(softmax_kind kind, void* out, const void* in, size_t axis_size, size_t columns,
                        size_t out_stride, size_t in_stride, const softmax_batch& batch) {
  auto* out_columns = static_cast<typename E::type*>(out);
  const auto* in_columns = static_cast<const typename E::type*>(in);
  // Groups of fewer than 16 columns are packed, since they would leave most of a vector unused. Eight columns are
  // packed only if registers have sixteen lanes.
  constexpr size_t max_cached_elements = 8192, max_packed_axis_size = 1 << 16;
  const size_t packed_width = std::clamp<size_t>(max_cached_elements / axis_size / 16 * 16, 16, 64);
  const bool has_few_columns = columns < 16 && (max_block_columns == 64 || columns != 8);
  if (batch.count > 1 && has_few_columns && 2 * columns <= packed_width && axis_size <= max_packed_axis_size)
    return softmax_of_packed_batch<E>(kind, out_columns, in_columns, axis_size, columns, out_stride, in_stride, batch,
                                      packed_width);
  for (size_t item = 0; item < batch.count; ++item, out_columns += batch.out_stride, in_columns += batch.in_stride)
    softmax_of_adjacent_columns<E>(kind, out_columns, in_columns, axis_size, columns, out_stride, in_stride);
}

}  // namespace

constinit const softmax_kernels softmax_table = {
    {softmax_over_all_rows<f32>, softmax_over_all_rows<f16>, softmax_over_all_rows<b16>},
    {softmax_of_columns<f32>, softmax_of_columns<f16>, softmax_of_columns<b16>},
    {softmax_of_each_row<f32>, softmax_of_each_row<f16>, softmax_of_each_row<b16>}};

}  // namespace velt::VELT_ISA
