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
template <class E> void normalize_softmax_row(softmax_kind kind, typename E::type* row, size_t n, float sum) {
  if (sum == 0) return;
  const lanes scale_or_shift = kind == softmax_kind::softmax ? 1.0f / sum : -std::log(sum);
  transform_blocks<E>(
      row, n, [=](lanes x) { return kind == softmax_kind::softmax ? x * scale_or_shift : x + scale_or_shift; },
      contiguous_reader<E>{row});
}

// Stores the exponentials of a row or, for log-softmax, the differences from the maximum. Returns `sum` plus
// the sum of the exponentials.
template <class E>
float store_unnormalized_softmax(softmax_kind kind, typename E::type* out, const typename E::type* in, float maximum,
                                 size_t n, float sum) {
  const auto sum_chunk = [&](auto chunk_sum, size_t i, size_t count) {
    chunk_sum.add_exponentials(out + i, contiguous_reader<E>{in + i}, maximum, count);
    return chunk_sum.add_total_to(sum);
  };
  for (size_t i = 0, count; i < n; i += count) {
    count = std::min(max_running_sum_terms(n), n - i);
    sum = kind == softmax_kind::softmax ? sum_chunk(exponential_sum<E, softmax_kind::softmax>(), i, count)
                                        : sum_chunk(exponential_sum<E, softmax_kind::log_softmax>(), i, count);
  }
  return sum;
}

template <class E>
bool softmax_over_all_rows(softmax_kind kind, void* out, const void* in, size_t rows, size_t row_length,
                           size_t row_stride) {
  auto* out_row = static_cast<typename E::type*>(out);
  const auto* in_row = static_cast<const typename E::type*>(in);
  if (row_length == row_stride) row_length *= rows, rows = rows != 0;
  running_maximum running_max;
  for (size_t row = 0; row < rows; ++row)
    running_max.include_row(contiguous_reader<E>{in_row + row * row_stride}, row_length);
  const float maximum = running_max.value();
  float sum = 0;
  for (size_t row = 0; row < rows; ++row)
    sum = store_unnormalized_softmax<E>(kind, out_row + row * row_stride, in_row + row * row_stride, maximum,
                                        row_length, sum);
  for (size_t row = 0; row < rows; ++row) normalize_softmax_row<E>(kind, out_row + row * row_stride, row_length, sum);
  return sum != 0;
}

// Computes a separate softmax for each row of contiguous elements. Up to sixteen short rows are processed together in
// each step, which hides the latency of finding maxima and sums.
template <class E>
bool softmax_of_contiguous_rows(softmax_kind kind, strided_rows<typename E::type> out,
                                strided_rows<const typename E::type> in, size_t rows, size_t row_length) {
  constexpr size_t max_rows = 16, max_elements = 2048;
  const size_t rows_per_pass = std::clamp<size_t>(max_elements / (row_length + 1), 1, max_rows);
  bool are_sums_nonzero = true;
  for (size_t first_row = 0; first_row < rows; first_row += rows_per_pass) {
    const size_t end_row = std::min(rows, first_row + rows_per_pass);
    float maxima[max_rows], sums[max_rows];
    for (size_t row = first_row; row < end_row; ++row) {
      running_maximum running_max;
      running_max.include_row(contiguous_reader<E>{in.data + row * in.row_stride}, row_length);
      maxima[row - first_row] = running_max.value();
    }
    for (size_t row = first_row; row < end_row; ++row)
      sums[row - first_row] = store_unnormalized_softmax<E>(
          kind, out.data + row * out.row_stride, in.data + row * in.row_stride, maxima[row - first_row], row_length, 0);
    for (size_t row = first_row; row < end_row; ++row) {
      normalize_softmax_row<E>(kind, out.data + row * out.row_stride, row_length, sums[row - first_row]);
      are_sums_nonzero = are_sums_nonzero && sums[row - first_row] != 0;
    }
  }
  return are_sums_nonzero;
}

// A block of adjacent columns, one for each lane of V. If V is `lanes`, the block may have fewer than eight columns.
template <class E, class V, class T> struct column_block {
  T* data;
  size_t stride, columns;

  V load(size_t row_index) const {
    const contiguous_reader<E> row{data + row_index * stride};
    if constexpr (std::is_same_v<V, lanes>)
      if (columns < 8) return row.load(0, columns);
    return load_blocks<V>(row, 0);
  }
  void store(size_t row_index, V x) const {
    if constexpr (std::is_same_v<V, lanes>)
      if (columns < 8) {
        partial_block<T> block;
        E::store(block.raw, x);
        block.copy_to(data + row_index * stride, columns);
        return;
      }
    store_blocks<E>(data + row_index * stride, x);
  }
};

// Splits the columns into blocks, and calls process_block(V, first_column, columns) for each. V is the vector type for
// the block. Blocks have `max_block_columns`, 16 or 8 columns, as many as possible. If the last block has fewer than 8
// columns, V has 8 lanes, and some of them are unused.
template <class F> void for_each_column_block(size_t columns, const F& process_block) {
  size_t column = 0;
  for (; columns - column >= max_block_columns; column += max_block_columns)
    process_block(std::type_identity<unrolled_lanes>(), column, max_block_columns);
  for (; columns - column >= 16; column += 16) process_block(std::type_identity<twice<lanes>>(), column, 16);
  for (; column < columns; column += 8)
    process_block(std::type_identity<lanes>(), column, std::min<size_t>(8, columns - column));
}

// Computes a separate softmax in each lane. Adds in the same order as `softmax_over_all_rows`. Returns false if the sum
// of the exponentials is 0 in one of the first `used_lanes` lanes.
template <class E, class V, class In, class Out>
bool softmax_per_lane(softmax_kind kind, const Out& out, const In& in, size_t axis_size, size_t used_lanes) {
  const bool is_logarithm = kind == softmax_kind::log_softmax;
  const V zero(0.0f), log_softmax_mask = V(is_logarithm ? 0.0f : 1.0f) == zero;
  V maximum(std::numeric_limits<float>::lowest());
  for (size_t k = 0; k < axis_size; ++k) maximum = max(in.load(k), maximum);
  const auto store_unnormalized_result = [&](size_t k) {
    const V x_minus_maximum = in.load(k) - maximum, exponentials = exp_nonpositive(x_minus_maximum);
    out.store(k, rounded<E>(select(log_softmax_mask, x_minus_maximum, exponentials)));
    return exponentials;
  };
  V sum = zero, partial_sums[8] = {zero, zero, zero, zero, zero, zero, zero, zero};
  const auto flush_sums = [&] {
    sum = sum + (((partial_sums[2] + partial_sums[6]) + (partial_sums[0] + partial_sums[4])) +
                 ((partial_sums[3] + partial_sums[7]) + (partial_sums[1] + partial_sums[5])));
  };
  const size_t flush_interval = max_running_sum_terms(axis_size);
  size_t i = 0;
  for (size_t next_flush = flush_interval; axis_size - i >= 8; i += 8) {
    if (i == next_flush) flush_sums(), std::fill_n(partial_sums, 8, zero), next_flush += flush_interval;
    for (size_t k = 0; k < 8; ++k) partial_sums[k] = partial_sums[k] + store_unnormalized_result(i + k);
  }
  flush_sums();
  for (; i < axis_size; ++i) sum = sum + store_unnormalized_result(i);

  alignas(64) float sums[lane_count<V>], negative_log_sums[lane_count<V>] = {};
  bool are_sums_nonzero = true;
  sum.store(sums);
  for (size_t r = 0; r < used_lanes; ++r) are_sums_nonzero = are_sums_nonzero && sums[r] != 0;
  if (is_logarithm) {
    for (size_t r = 0; r < used_lanes; ++r) negative_log_sums[r] = sums[r] == 0 ? -0.0f : -std::log(sums[r]);
    const V negative_log_sum = V::load(negative_log_sums);
    for (size_t k = 0; k < axis_size; ++k) out.store(k, out.load(k) + negative_log_sum);
  } else {
    const V inverse_sum = select(sum == zero, V(1.0f), V(1.0f) / sum);
    for (size_t k = 0; k < axis_size; ++k) out.store(k, out.load(k) * inverse_sum);
  }
  return are_sums_nonzero;
}

// Short rows, transposed so that each row is a lane. The rows are transposed in blocks of 8 x 8 elements. If the last
// block has fewer than 8 rows, its last row is repeated, so that every lane has valid values.
struct transposed_rows {
  static constexpr size_t max_length = 64;
  alignas(64) float elements[max_length][max_block_columns];

  // Whether a softmax of each row without transposing is at least as fast. This is so for long rows and, unless
  // registers are wide, for rows that fill whole registers.
  static constexpr bool is_row_by_row_as_fast(size_t row_length) {
    return row_length >= max_length || (row_length > velt::max_strided_row_length && max_block_columns < 64 &&
                                        row_length % (max_block_columns / 4) == 0);
  }

  template <class E> void load(const typename E::type* in, size_t row_stride, size_t rows, size_t row_length) {
    for_each_8x8_block(rows, row_length, [&](size_t first_row, size_t first_column, size_t row_count, size_t columns) {
      lanes block[8];
      for (size_t k = 0; k < 8; ++k) {
        const contiguous_reader<E> row{in + (first_row + std::min(k, row_count - 1)) * row_stride + first_column};
        block[k] = columns == 8 ? row.load(0) : row.load(0, columns);
      }
      transpose(block);
      for (size_t k = 0; k < 8; ++k) block[k].store(&elements[first_column + k][first_row]);
    });
  }
  template <class E> void store(typename E::type* out, size_t row_stride, size_t rows, size_t row_length) const {
    for_each_8x8_block(rows, row_length, [&](size_t first_row, size_t first_column, size_t row_count, size_t columns) {
      lanes block[8];
      for (size_t k = 0; k < 8; ++k) block[k] = lanes::load(&elements[first_column + k][first_row]);
      transpose(block);
      for (size_t k = 0; k < row_count; ++k)
        store_first_lanes<E>(out + (first_row + k) * row_stride + first_column, block[k],
                             static_cast<int64_t>(columns));
    });
  }

 private:
  // Calls process_block(first_row, first_column, rows, columns) for blocks of up to 8 x 8 elements.
  template <class F> static void for_each_8x8_block(size_t rows, size_t row_length, F process_block) {
    for (size_t first_row = 0; first_row < rows; first_row += 8)
      for (size_t first_column = 0; first_column < row_length; first_column += 8)
        process_block(first_row, first_column, std::min<size_t>(8, rows - first_row),
                      std::min<size_t>(8, row_length - first_column));
  }
};

// Columns of sixteen rows in registers: lane r of x[a] is element a of row r.
template <size_t n> struct columns_in_registers {
  sixteen_lanes (&x)[n];
  sixteen_lanes load(size_t column) const { return x[column]; }
  void store(size_t column, sixteen_lanes value) const { x[column] = value; }
};

template <class E, size_t n> bool softmax_of_short_rows(softmax_kind kind, float* out, const float* x, size_t rows) {
  bool are_sums_nonzero = true;
  for_each_sixteen_rows<n>(x, rows, [&](size_t first_row, sixteen_lanes (&x)[n], size_t row_count) {
    const columns_in_registers<n> columns{x};
    are_sums_nonzero &= softmax_per_lane<E, sixteen_lanes>(kind, columns, columns, n, row_count);
    if (row_count == 16) return store_columns_as_rows(out + first_row * n, x);
    float tail[16 * n];
    store_columns_as_rows(tail, x);
    std::copy_n(tail, row_count * n, out + first_row * n);
  });
  return are_sums_nonzero;
}
// Computes a separate softmax for each row. The rows must be adjacent, and have at most `max_short_row_length`
// elements.
template <class E>
bool softmax_of_short_rows(softmax_kind kind, typename E::type* out, const typename E::type* x, size_t rows,
                           size_t length) {
  bool are_sums_nonzero = true;
  with_static_length(length, [&](auto n) {
    if constexpr (std::is_same_v<E, f32>) are_sums_nonzero = softmax_of_short_rows<E, n>(kind, out, x, rows);
    else
      for (size_t count; rows != 0; rows -= count, x += count * n, out += count * n) {
        const auto convert = [](auto v) { return v; };
        float fp32_rows[256 * n];
        count = std::min<size_t>(256, rows);
        transform_unrolled_blocks<f32>(fp32_rows, count * n, convert, contiguous_reader<E>{x});
        are_sums_nonzero &= softmax_of_short_rows<E, n>(kind, fp32_rows, fp32_rows, count);
        transform_unrolled_blocks<E>(out, count * n, convert, contiguous_reader<f32>{fp32_rows});
      }
  });
  return are_sums_nonzero;
}

// Transposes as many rows at a time as the registers have lanes, and computes a softmax in each lane. Not inlined,
// because the buffer for the transposed rows would take stack space in the callers.
template <class E>
[[gnu::noinline, gnu::flatten]] bool softmax_of_transposed_rows(softmax_kind kind, strided_rows<typename E::type> out,
                                                                strided_rows<const typename E::type> in, size_t rows,
                                                                size_t row_length) {
  transposed_rows transposed;
  bool are_sums_nonzero = true;
  for (size_t row_count; rows > 0;
       rows -= row_count, in.data += row_count * in.row_stride, out.data += row_count * out.row_stride) {
    row_count = std::min(max_block_columns, rows);
    if (in.stride == 1) transposed.load<E>(in.data, in.row_stride, row_count, row_length);
    else
      for (size_t k = 0; k < row_length; ++k) {
        for (size_t r = 0; r < row_count; ++r)
          transposed.elements[k][r] = to_float(in.data[r * in.row_stride + k * in.stride]);
        std::fill_n(transposed.elements[k] + row_count, align_up(row_count, size_t{8}) - row_count,
                    transposed.elements[k][row_count - 1]);
      }
    for_each_column_block(align_up(row_count, size_t{8}), [&]<class V>(std::type_identity<V>, size_t first_lane,
                                                                       size_t lanes_in_block) {
      const column_block<f32, V, float> columns{&transposed.elements[0][first_lane], max_block_columns, lanes_in_block};
      are_sums_nonzero &=
          softmax_per_lane<E, V>(kind, columns, columns, row_length, std::min(lanes_in_block, row_count - first_lane));
    });
    if (out.stride == 1) transposed.store<E>(out.data, out.row_stride, row_count, row_length);
    else
      for (size_t k = 0; k < row_length; ++k)
        for (size_t r = 0; r < row_count; ++r)
          out.data[r * out.row_stride + k * out.stride] = from_float<typename E::type>(transposed.elements[k][r]);
  }
  return are_sums_nonzero;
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
    // If the last rows would leave most lanes empty, they are computed one by one, which takes less time.
    const size_t tail_rows = rows % 16, row_by_row_tail = 4 * tail_rows < row_length + 4 ? tail_rows : 0,
                 row_by_row_count = transposed_rows::is_row_by_row_as_fast(row_length) ? rows : row_by_row_tail,
                 transposed_row_count = rows - row_by_row_count;
    const bool are_sums_nonzero =
        transposed_row_count == 0 ||
        softmax_of_transposed_rows<E>(kind, out_rows, in_rows, transposed_row_count, row_length);
    return are_sums_nonzero & softmax_of_contiguous_rows<E>(
                                  kind,
                                  {out_rows.data + transposed_row_count * out_rows.row_stride, out_rows.row_stride},
                                  {in_rows.data + transposed_row_count * in_rows.row_stride, in_rows.row_stride},
                                  row_by_row_count, row_length);
  }
  // For short rows, the softmax of each row is computed in a lane. This requires that the first elements of the rows
  // are adjacent in memory, then the second ones, and so on. If they are (`row_stride` is 1), only the last rows % 8
  // rows are transposed, which don't fill a vector. Otherwise, all rows are transposed.
  const bool are_rows_adjacent = out_rows.row_stride == 1 && in_rows.row_stride == 1;
  const size_t transposed_row_count = row_length > velt::max_strided_row_length ? 0
                                      : are_rows_adjacent                       ? rows % 8
                                                                                : rows,
               column_count = rows - transposed_row_count;
  const auto skip_column_rows = [=](auto strided) {
    strided.data += column_count * strided.row_stride;
    return strided;
  };
  bool are_sums_nonzero = transposed_row_count == 0 ||
                          softmax_of_transposed_rows<E>(kind, skip_column_rows(out_rows), skip_column_rows(in_rows),
                                                        transposed_row_count, row_length);
  for_each_column_block(column_count, [&]<class V>(std::type_identity<V>, size_t first_column, size_t block_columns) {
    are_sums_nonzero &= softmax_per_lane<E, V>(
        kind, column_block<E, V, T>{out_rows.data + first_column, out_rows.stride, block_columns},
        column_block<E, V, const T>{in_rows.data + first_column, in_rows.stride, block_columns}, row_length,
        block_columns);
  });
  return are_sums_nonzero;
}

// Computes the softmax of each column in a block. For long columns, `accumulate_sums` keeps the sums in memory. The
// latency of memory would be noticeable for short columns, whose sums stay in registers.
template <class E, bool is_long_axis, class V>
void softmax_of_column_block(softmax_kind kind, const column_block<E, V, typename E::type>& out,
                             const column_block<E, V, const typename E::type>& in, size_t axis_size) {
  V maximum(-infinity), sum(0.0f);
  for (size_t row = 0; row < axis_size; ++row) maximum = max(in.load(row), maximum);
  const auto sum_exponentials = [&](range rows) {
    for (size_t row = rows.begin; row < rows.end; ++row) {
      const V x_minus_maximum = rounded<E>(in.load(row) - maximum), exponentials = exp_nonpositive(x_minus_maximum);
      out.store(row, kind == softmax_kind::softmax ? exponentials : x_minus_maximum);
      sum = sum + exponentials;
    }
  };
  if constexpr (is_long_axis) {
    alignas(64) float sums[lane_count<V>];
    accumulate_sums(sums, lane_count<V>, axis_size,
                    [&](range rows) { sum = V::load(sums), sum_exponentials(rows), sum.store(sums); });
    sum = V::load(sums);
  } else {
    sum_exponentials({0, axis_size});
  }
  const V scale_or_shift = rounded<E>(kind == softmax_kind::softmax ? V(1.0f) / sum : log(sum));
  for (size_t row = 0; row < axis_size; ++row) {
    const V x = out.load(row);
    out.store(row, kind == softmax_kind::softmax ? x * scale_or_shift : x - scale_or_shift);
  }
}

template <class E>
[[gnu::noinline]] void softmax_of_adjacent_columns(softmax_kind kind, typename E::type* out, const typename E::type* in,
                                                   size_t axis_size, size_t columns, size_t out_stride,
                                                   size_t in_stride) {
  for_each_column_block(columns, [&]<class V>(std::type_identity<V>, size_t first_column, size_t block_columns) {
    const column_block<E, V, typename E::type> out_block{out + first_column, out_stride, block_columns};
    const column_block<E, V, const typename E::type> in_block{in + first_column, in_stride, block_columns};
    if (axis_size > 1024) softmax_of_column_block<E, true>(kind, out_block, in_block, axis_size);
    else softmax_of_column_block<E, false>(kind, out_block, in_block, axis_size);
  });
}

// Computes the softmax of several groups with few columns each. Copies the groups side by side to a buffer, so that
// they fill `packed_width` columns, a multiple of 16.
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
  const auto copy_items = [&](size_t item_count, const T* source, const strides& source_strides, T* destination,
                              const strides& destination_strides) {
    segment_copy_table.copy_rows({columns * sizeof(T), item_count, axis_size, source_strides, destination_strides},
                                 reinterpret_cast<const std::byte*>(source), reinterpret_cast<std::byte*>(destination));
  };

  T* const packed = static_cast<T*>(thread_scratch((axis_size * packed_width + 16) * sizeof(T)));
  const size_t items_per_pass = std::min(packed_width / columns, batch.count);
  for (size_t row = 0; row < axis_size; ++row)   // Pads the rows with zeros, so that unused lanes have valid values.
    std::fill_n(packed + row * packed_width + items_per_pass * columns, 16, T{});
  for (size_t first_item = 0; first_item < batch.count; first_item += items_per_pass) {
    const size_t item_count = std::min(items_per_pass, batch.count - first_item);
    const auto item_index = static_cast<ptrdiff_t>(first_item);
    copy_items(item_count, in + item_index * batch.in_stride, in_strides, packed, packed_strides);
    softmax_of_adjacent_columns<E>(kind, packed, packed, axis_size, align_up(item_count * columns, size_t{16}),
                                   packed_width, packed_width);
    copy_items(item_count, packed, packed_strides, out + item_index * batch.out_stride, out_strides);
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
