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

constexpr size_t max_block_columns = lane_count<unrolled_lanes>;       // the lanes of four registers

// Completes a softmax in place: divides the exponentials by their sum or, for log-softmax, subtracts the logarithm of
// the sum. Does nothing if the sum is 0.
template <class E> void normalize_softmax_row(softmax_kind kind, typename E::type* row, size_t n, float sum) {
  if (sum == 0) return;
  const bool is_softmax = kind == softmax_kind::softmax;
  const float scale_or_shift = is_softmax ? 1.0f / sum : -std::log(sum);
  const auto normalize = [=]<class V>(V x) { return is_softmax ? x * V(scale_or_shift) : x + V(scale_or_shift); };
  transform_two_blocks<E>(row, n, normalize, contiguous_reader<E>{row});
}

template <class E, softmax_kind kind>
float store_and_sum_exponentials(typename E::type* out, const typename E::type* in, float maximum, size_t n,
                                 float sum) {
  exponential_sum<E, kind> exponentials;
  exponentials.add_exponentials(out, contiguous_reader<E>{in}, maximum, n);
  return exponentials.add_total_to(sum);
}

// Stores the exponentials of a row or, for log-softmax, the differences from the maximum. Returns `sum` plus
// the sum of the exponentials.
template <class E>
float store_unnormalized_softmax(softmax_kind kind, typename E::type* out, const typename E::type* in, float maximum,
                                 size_t n, float sum) {
  const size_t max_chunk_length = max_running_sum_terms(n);
  for (size_t i = 0; i < n; i += max_chunk_length) {
    const size_t count = std::min(max_chunk_length, n - i);
    if (kind == softmax_kind::softmax)
      sum = store_and_sum_exponentials<E, softmax_kind::softmax>(out + i, in + i, maximum, count, sum);
    else sum = store_and_sum_exponentials<E, softmax_kind::log_softmax>(out + i, in + i, maximum, count, sum);
  }
  return sum;
}

// Computes a single softmax over the elements of all rows. Returns false if the sum of the exponentials is 0, because
// there are no elements, or all are -infinity.
template <class E>
bool softmax_over_all_rows(softmax_kind kind, void* out, const void* in, size_t rows, size_t row_length,
                           size_t row_stride) {
  auto* const out_rows = static_cast<typename E::type*>(out);
  const auto* const in_rows = static_cast<const typename E::type*>(in);
  if (row_length == row_stride && rows > 1) {    // contiguous rows are processed as a single one
    row_length *= rows;
    rows = 1;
  }
  running_maximum running_max;
  for (size_t row = 0; row < rows; ++row)
    running_max.include_row(contiguous_reader<E>{in_rows + row * row_stride}, row_length);
  const float maximum = running_max.value();
  float sum = 0;
  for (size_t row = 0; row < rows; ++row) {
    const size_t offset = row * row_stride;
    sum = store_unnormalized_softmax<E>(kind, out_rows + offset, in_rows + offset, maximum, row_length, sum);
  }
  for (size_t row = 0; row < rows; ++row)
    normalize_softmax_row<E>(kind, out_rows + row * row_stride, row_length, sum);
  return sum != 0;
}

constexpr size_t max_interleaved_rows = 16;
// Computes a separate softmax for each of up to `max_interleaved_rows` rows of contiguous elements. Returns false if a
// sum of exponentials is 0. The rows are interleaved: each step processes all rows before the next step begins, which
// hides the latency of finding maxima and sums.
template <class E>
bool softmax_of_interleaved_rows(softmax_kind kind, strided_rows<typename E::type> out,
                                 strided_rows<const typename E::type> in, size_t rows, size_t row_length) {
  float maxima[max_interleaved_rows], sums[max_interleaved_rows];
  for (size_t row = 0; row < rows; ++row) {
    running_maximum running_max;
    running_max.include_row(contiguous_reader<E>{in.data + row * in.row_stride}, row_length);
    maxima[row] = running_max.value();
  }
  for (size_t row = 0; row < rows; ++row) {
    constexpr float initial_sum = 0;
    sums[row] = store_unnormalized_softmax<E>(kind, out.data + row * out.row_stride, in.data + row * in.row_stride,
                                              maxima[row], row_length, initial_sum);
  }
  bool are_sums_nonzero = true;
  for (size_t row = 0; row < rows; ++row) {
    normalize_softmax_row<E>(kind, out.data + row * out.row_stride, row_length, sums[row]);
    if (sums[row] == 0) are_sums_nonzero = false;
  }
  return are_sums_nonzero;
}

// Computes a separate softmax for each row of contiguous elements, for several short rows at a time. Returns false if
// the sum of the exponentials of a row is 0.
template <class E>
bool softmax_of_contiguous_rows(softmax_kind kind, strided_rows<typename E::type> out,
                                strided_rows<const typename E::type> in, size_t rows, size_t row_length) {
  constexpr size_t max_cached_elements = 2048;   // so that the rows stay in L1 between the steps
  const size_t rows_per_pass =
      std::clamp<size_t>(max_cached_elements / (row_length + 1), 1, max_interleaved_rows);
  bool are_sums_nonzero = true;
  for (size_t first_row = 0; first_row < rows; first_row += rows_per_pass) {
    const size_t row_count = std::min(rows_per_pass, rows - first_row);
    const strided_rows<typename E::type> out_rows{out.data + first_row * out.row_stride, out.row_stride};
    const strided_rows<const typename E::type> in_rows{in.data + first_row * in.row_stride, in.row_stride};
    if (!softmax_of_interleaved_rows<E>(kind, out_rows, in_rows, row_count, row_length)) are_sums_nonzero = false;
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

// Stores the exponentials e^(x - maximum) in each lane or, for log-softmax, the differences x - maximum. Returns the
// sum of the exponentials in each lane. Adds in the same order as `exponential_sum`. Always inlined, like
// `normalize_lanes`, because a call would move the columns from registers to memory.
template <class E, class V, class In, class Out>
[[gnu::always_inline]] inline V store_unnormalized_lanes(softmax_kind kind, const Out& out, const In& in,
                                                         size_t axis_size, const V& maximum) {
  const V zero(0.0f);
  // The mask is set in all lanes for log-softmax, and in none for softmax. It replaces a branch for each element.
  const V log_softmax_mask = V(kind == softmax_kind::log_softmax ? 0.0f : 1.0f) == zero;
  const auto store_result = [&](size_t k) {
    const V x_minus_maximum = in.load(k) - maximum;
    const V exponentials = exp_nonpositive(x_minus_maximum);
    out.store(k, rounded<E>(select(log_softmax_mask, x_minus_maximum, exponentials)));
    return exponentials;
  };
  V sum = zero;
  const size_t tail_begin = axis_size - axis_size % 8;
  const size_t max_chunk_length = max_running_sum_terms(axis_size);      // a multiple of 8, or not less than axis_size
  for (size_t first = 0; first < tail_begin; first += max_chunk_length) {
    const size_t chunk_end = std::min(tail_begin, first + max_chunk_length);
    V partial_sums[8] = {zero, zero, zero, zero, zero, zero, zero, zero};
    for (size_t i = first; i < chunk_end; i += 8)
      for (size_t k = 0; k < 8; ++k) partial_sums[k] = partial_sums[k] + store_result(i + k);
    sum = sum + (((partial_sums[2] + partial_sums[6]) + (partial_sums[0] + partial_sums[4])) +
                 ((partial_sums[3] + partial_sums[7]) + (partial_sums[1] + partial_sums[5])));
  }
  for (size_t i = tail_begin; i < axis_size; ++i) sum = sum + store_result(i);
  return sum;
}

// Completes the softmax in each lane: divides the exponentials by `sum` or, for log-softmax, subtracts the logarithm of
// `sum`. Leaves lanes unchanged whose sum is 0.
template <class V, class Out>
[[gnu::always_inline]] inline void normalize_lanes(softmax_kind kind, const Out& out, size_t axis_size, const V& sum,
                                                   size_t used_lanes) {
  if (kind == softmax_kind::softmax) {
    const V inverse_sum = select(sum == V(0.0f), V(1.0f), V(1.0f) / sum);
    for (size_t k = 0; k < axis_size; ++k) out.store(k, out.load(k) * inverse_sum);
    return;
  }
  alignas(64) float sums[lane_count<V>], negative_log_sums[lane_count<V>] = {};
  sum.store(sums);
  for (size_t r = 0; r < used_lanes; ++r) negative_log_sums[r] = sums[r] == 0 ? -0.0f : -std::log(sums[r]);
  const V negative_log_sum = V::load(negative_log_sums);
  for (size_t k = 0; k < axis_size; ++k) out.store(k, out.load(k) + negative_log_sum);
}

// Computes a separate softmax in each lane. Adds in the same order as `softmax_over_all_rows`. Returns false if the sum
// of the exponentials is 0 in one of the first `used_lanes` lanes.
template <class E, class V, class In, class Out>
bool softmax_per_lane(softmax_kind kind, const Out& out, const In& in, size_t axis_size, size_t used_lanes) {
  V maximum(std::numeric_limits<float>::lowest());
  for (size_t k = 0; k < axis_size; ++k) maximum = max(in.load(k), maximum);
  const V sum = store_unnormalized_lanes<E>(kind, out, in, axis_size, maximum);
  normalize_lanes(kind, out, axis_size, sum, used_lanes);
  alignas(64) float sums[lane_count<V>];
  sum.store(sums);
  bool are_sums_nonzero = true;
  for (size_t r = 0; r < used_lanes; ++r) are_sums_nonzero = are_sums_nonzero && sums[r] != 0;
  return are_sums_nonzero;
}

// Short rows, transposed so that each row is a lane: elements[k][r] is element k of row r. The rows are transposed in
// blocks of 8 x 8 elements. If the last block has fewer than 8 rows, its last row is repeated, so that every lane has
// valid values.
struct transposed_rows {
  static constexpr size_t max_length = 64;
  alignas(64) float elements[max_length][max_block_columns];

  // Whether a softmax of each row without transposing is at least as fast. This is so for long rows and, unless
  // registers are wide, for rows that fill whole registers.
  static constexpr bool is_row_by_row_as_fast(size_t row_length) {
    constexpr bool has_wide_registers = max_block_columns >= 64;
    constexpr size_t lanes_per_register = max_block_columns / 4;
    if (row_length >= max_length) return true;   // longer rows wouldn't fit into `elements`, either
    return !has_wide_registers && row_length > velt::max_strided_row_length && row_length % lanes_per_register == 0;
  }

  // Loads rows from memory, whose elements are contiguous or strided, and transposes them: `elements[k][r]` gets
  // element k of row r. If the last block has fewer than eight rows, repeats the last one.
  template <class E> void load(strided_rows<const typename E::type> in, size_t rows, size_t row_length) {
    if (in.stride != 1) {
      load_strided(in, rows, row_length);
      return;
    }
    for_each_8x8_block(rows, row_length, [&](const block_position& position) {
      lanes block[8];
      for (size_t k = 0; k < 8; ++k) {
        const size_t row_index = position.row + std::min(k, position.row_count - 1);
        const contiguous_reader<E> row{in.data + row_index * in.row_stride + position.column};
        block[k] = position.column_count == 8 ? row.load(0) : row.load(0, position.column_count);
      }
      transpose(block);
      for (size_t k = 0; k < 8; ++k) block[k].store(&elements[position.column + k][position.row]);
    });
  }

  // Stores the rows to memory, where their elements are contiguous or strided. `elements[k][r]` is element k of row r.
  template <class E> void store(strided_rows<typename E::type> out, size_t rows, size_t row_length) const {
    if (out.stride != 1) {
      store_strided(out, rows, row_length);
      return;
    }
    for_each_8x8_block(rows, row_length, [&](const block_position& position) {
      lanes block[8];
      for (size_t k = 0; k < 8; ++k) block[k] = lanes::load(&elements[position.column + k][position.row]);
      transpose(block);
      for (size_t k = 0; k < position.row_count; ++k) {
        auto* const row = out.data + (position.row + k) * out.row_stride + position.column;
        store_first_lanes<E>(row, block[k], static_cast<int64_t>(position.column_count));
      }
    });
  }

 private:
  // The first row and column of a block, and its size, which is at most 8 x 8.
  struct block_position { size_t row, column, row_count, column_count; };

  template <class F> static void for_each_8x8_block(size_t rows, size_t row_length, const F& process_block) {
    for (size_t row = 0; row < rows; row += 8)
      for (size_t column = 0; column < row_length; column += 8)
        process_block({.row = row,
                       .column = column,
                       .row_count = std::min<size_t>(8, rows - row),
                       .column_count = std::min<size_t>(8, row_length - column)});
  }

  // These functions aren't inlined, because the large function that calls them has no free registers for the strides.
  // They take references, because a copy is read with wider loads, which wait for the stores before them.
  template <class T>
  [[gnu::noinline]] void load_strided(const strided_rows<const T>& in, size_t rows, size_t row_length) {
    const size_t padded_rows = align_up(rows, size_t{8});
    for (size_t k = 0; k < row_length; ++k) {
      for (size_t r = 0; r < rows; ++r) elements[k][r] = to_float(in.data[r * in.row_stride + k * in.stride]);
      std::fill(elements[k] + rows, elements[k] + padded_rows, elements[k][rows - 1]);
    }
  }
  template <class T>
  [[gnu::noinline]] void store_strided(const strided_rows<T>& out, size_t rows, size_t row_length) const {
    for (size_t k = 0; k < row_length; ++k)
      for (size_t r = 0; r < rows; ++r) out.data[r * out.row_stride + k * out.stride] = from_float<T>(elements[k][r]);
  }
};

// Columns of sixteen rows in registers: lane r of x[a] is element a of row r.
template <size_t n> struct columns_in_registers {
  sixteen_lanes (&x)[n];
  sixteen_lanes load(size_t column) const { return x[column]; }
  void store(size_t column, sixteen_lanes value) const { x[column] = value; }
};

// Computes a separate softmax for each contiguous row of n fp32 elements. Rounds the exponentials to the type of E. All
// calls are inlined, so that the columns stay in registers.
template <class E, size_t n>
[[gnu::flatten]] bool softmax_of_fp32_rows(softmax_kind kind, float* out, const float* x, size_t rows) {
  bool are_sums_nonzero = true;
  for_each_sixteen_rows<n>(x, rows, [&](size_t first_row, sixteen_lanes (&x)[n], size_t row_count) {
    const columns_in_registers<n> columns{x};
    if (!softmax_per_lane<E, sixteen_lanes>(kind, columns, columns, n, row_count)) are_sums_nonzero = false;
    store_columns_as_rows(out + first_row * n, x, row_count);
  });
  return are_sums_nonzero;
}

// Computes a separate softmax for each contiguous row of n elements. Converts 16-bit elements to fp32, in blocks.
template <class E, size_t n>
bool softmax_of_short_rows(softmax_kind kind, typename E::type* out, const typename E::type* x, size_t rows) {
  if constexpr (std::is_same_v<E, f32>) {
    return softmax_of_fp32_rows<E, n>(kind, out, x, rows);
  } else {
    constexpr size_t rows_per_block = 256;
    const auto convert = [](auto v) { return v; };
    bool are_sums_nonzero = true;
    for (size_t first_row = 0; first_row < rows; first_row += rows_per_block) {
      const size_t row_count = std::min(rows_per_block, rows - first_row);
      float fp32_rows[rows_per_block * n];
      transform_unrolled_blocks<f32>(fp32_rows, row_count * n, convert, contiguous_reader<E>{x + first_row * n});
      if (!softmax_of_fp32_rows<E, n>(kind, fp32_rows, fp32_rows, row_count)) are_sums_nonzero = false;
      transform_unrolled_blocks<E>(out + first_row * n, row_count * n, convert, contiguous_reader<f32>{fp32_rows});
    }
    return are_sums_nonzero;
  }
}

// Transposes as many rows at a time as the registers have lanes, and computes a softmax in each lane. Not inlined,
// because the buffer for the transposed rows would take stack space in the callers.
template <class E>
[[gnu::noinline, gnu::flatten]] bool softmax_of_transposed_rows(softmax_kind kind,
                                                                const strided_rows<typename E::type>& out,
                                                                const strided_rows<const typename E::type>& in,
                                                                size_t rows, size_t row_length) {
  transposed_rows transposed;
  bool are_sums_nonzero = true;
  for (size_t first_row = 0; first_row < rows; first_row += max_block_columns) {
    const size_t row_count = std::min(max_block_columns, rows - first_row);
    transposed.load<E>({in.data + first_row * in.row_stride, in.row_stride, in.stride}, row_count, row_length);
    const auto process_lanes = [&]<class V>(std::type_identity<V>, size_t first_lane, size_t block_lanes) {
      const column_block<f32, V, float> columns{&transposed.elements[0][first_lane], max_block_columns, block_lanes};
      const size_t used_lanes = std::min(block_lanes, row_count - first_lane);
      if (!softmax_per_lane<E, V>(kind, columns, columns, row_length, used_lanes)) are_sums_nonzero = false;
    };
    for_each_column_block(align_up(row_count, size_t{8}), process_lanes);
    transposed.store<E>({out.data + first_row * out.row_stride, out.row_stride, out.stride}, row_count, row_length);
  }
  return are_sums_nonzero;
}

// Returns the rows from `first_row` on.
template <class T> strided_rows<T> skip_rows(const strided_rows<T>& rows, size_t first_row) {
  return {rows.data + first_row * rows.row_stride, rows.row_stride, rows.stride};
}

// Computes a separate softmax for each row of contiguous elements. Short rows are transposed first, so that each row is
// computed in a lane. Returns false if the sum of the exponentials of a row is 0.
template <class E>
bool softmax_of_packed_elements(softmax_kind kind, const strided_rows<typename E::type>& out,
                                const strided_rows<const typename E::type>& in, size_t rows, size_t row_length) {
  const bool are_rows_contiguous = in.row_stride == row_length && out.row_stride == row_length;
  if (rows > 1 && row_length <= VELT_ISA::max_short_row_length && are_rows_contiguous) {
    bool are_sums_nonzero = true;
    with_static_length(row_length,
                       [&](auto n) { are_sums_nonzero = softmax_of_short_rows<E, n>(kind, out.data, in.data, rows); });
    return are_sums_nonzero;
  }
  size_t transposed_row_count = 0;
  if (!transposed_rows::is_row_by_row_as_fast(row_length)) {
    // If the last rows would leave most of sixteen lanes empty, they are computed one by one. The condition is a
    // measured estimate of when this takes less time.
    const size_t tail_rows = rows % 16;
    const bool is_tail_row_by_row = 4 * tail_rows < row_length + 4;
    transposed_row_count = is_tail_row_by_row ? rows - tail_rows : rows;
  }
  bool are_sums_nonzero = true;
  if (transposed_row_count != 0)
    are_sums_nonzero = softmax_of_transposed_rows<E>(kind, out, in, transposed_row_count, row_length);
  if (!softmax_of_contiguous_rows<E>(kind, skip_rows(out, transposed_row_count), skip_rows(in, transposed_row_count),
                                     rows - transposed_row_count, row_length))
    are_sums_nonzero = false;
  return are_sums_nonzero;
}

// Computes a separate softmax for each row of strided elements, in a lane. Element i of row r is
// data[r * row_stride + i * stride]. Loading one element of several rows at once requires that the first elements of
// the rows are adjacent in memory, then the second ones, and so on. If they are (`row_stride` is 1), only the last
// rows % 8 rows are transposed, which don't fill a vector. Otherwise, all rows are transposed. Returns false if the sum
// of the exponentials of a row is 0.
template <class E>
bool softmax_of_strided_elements(softmax_kind kind, const strided_rows<typename E::type>& out,
                                 const strided_rows<const typename E::type>& in, size_t rows, size_t row_length) {
  using T = typename E::type;
  const bool are_rows_adjacent = out.row_stride == 1 && in.row_stride == 1;
  size_t transposed_row_count = are_rows_adjacent ? rows % 8 : rows;
  // `softmax_each_row` requires that the first elements of longer rows are adjacent.
  if (row_length > velt::max_strided_row_length) transposed_row_count = 0;
  const size_t column_count = rows - transposed_row_count;
  bool are_sums_nonzero = true;
  if (transposed_row_count != 0)
    are_sums_nonzero = softmax_of_transposed_rows<E>(kind, skip_rows(out, column_count), skip_rows(in, column_count),
                                                     transposed_row_count, row_length);
  for_each_column_block(column_count, [&]<class V>(std::type_identity<V>, size_t first_column, size_t columns) {
    const column_block<E, V, T> out_block{out.data + first_column, out.stride, columns};
    const column_block<E, V, const T> in_block{in.data + first_column, in.stride, columns};
    if (!softmax_per_lane<E, V>(kind, out_block, in_block, row_length, columns)) are_sums_nonzero = false;
  });
  return are_sums_nonzero;
}

template <class E>
bool softmax_of_each_row(softmax_kind kind, strided_rows<void> out, strided_rows<const void> in, size_t rows,
                         size_t row_length) {
  using T = typename E::type;
  const strided_rows<T> out_rows{static_cast<T*>(out.data), out.row_stride, out.stride};
  const strided_rows<const T> in_rows{static_cast<const T*>(in.data), in.row_stride, in.stride};
  const bool are_elements_contiguous = in.stride == 1 && out.stride == 1;
  if (are_elements_contiguous) return softmax_of_packed_elements<E>(kind, out_rows, in_rows, rows, row_length);
  return softmax_of_strided_elements<E>(kind, out_rows, in_rows, rows, row_length);
}

// Computes the softmax of each column in a block. Long columns are summed by `accumulate_sums`, which adds up partial
// sums of ranges of rows in double precision. It keeps the sums in memory, whose latency would be noticeable for short
// columns. So their sums stay in registers.
template <class E, bool is_long_axis, class V>
void softmax_of_column_block(softmax_kind kind, const column_block<E, V, typename E::type>& out,
                             const column_block<E, V, const typename E::type>& in, size_t axis_size) {
  const bool is_softmax = kind == softmax_kind::softmax;
  V maximum(-infinity);
  for (size_t row = 0; row < axis_size; ++row) maximum = max(in.load(row), maximum);
  // Stores the unnormalized results of some rows. Returns `sum` plus the sum of their exponentials.
  const auto add_exponentials = [&](range rows, V sum) {
    for (size_t row = rows.begin; row < rows.end; ++row) {
      const V x_minus_maximum = rounded<E>(in.load(row) - maximum);
      const V exponentials = exp_nonpositive(x_minus_maximum);
      out.store(row, is_softmax ? exponentials : x_minus_maximum);
      sum = sum + exponentials;
    }
    return sum;
  };
  V sum(0.0f);
  if constexpr (is_long_axis) {
    alignas(64) float sums[lane_count<V>];
    accumulate_sums(sums, lane_count<V>, axis_size,
                    [&](range rows) { add_exponentials(rows, V::load(sums)).store(sums); });
    sum = V::load(sums);
  } else {
    sum = add_exponentials({0, axis_size}, sum);
  }
  const V scale_or_shift = rounded<E>(is_softmax ? V(1.0f) / sum : log(sum));
  for (size_t row = 0; row < axis_size; ++row) {
    const V x = out.load(row);
    out.store(row, is_softmax ? x * scale_or_shift : x - scale_or_shift);
  }
}

template <class E>
[[gnu::noinline]] void softmax_of_adjacent_columns(softmax_kind kind, typename E::type* out, const typename E::type* in,
                                                   size_t axis_size, size_t columns, size_t out_stride,
                                                   size_t in_stride) {
  constexpr size_t max_short_axis_size = 1024;
  for_each_column_block(columns, [&]<class V>(std::type_identity<V>, size_t first_column, size_t block_columns) {
    const column_block<E, V, typename E::type> out_block{out + first_column, out_stride, block_columns};
    const column_block<E, V, const typename E::type> in_block{in + first_column, in_stride, block_columns};
    if (axis_size > max_short_axis_size) softmax_of_column_block<E, true>(kind, out_block, in_block, axis_size);
    else softmax_of_column_block<E, false>(kind, out_block, in_block, axis_size);
  });
}

// The shape of a batch of softmaxes over columns. Strides are in elements.
struct column_batch {
  size_t axis_size, columns;
  size_t out_axis_stride, in_axis_stride;
  softmax_batch items;
};

// Returns the strides of a batch in bytes, for copying segments.
template <class T> segment_rows::strides to_byte_strides(ptrdiff_t item_stride, size_t axis_stride) {
  constexpr ptrdiff_t element_size = sizeof(T);
  return {item_stride * element_size, static_cast<ptrdiff_t>(axis_stride) * element_size};
}

// Computes the softmax of several batch items with few columns each. Copies the columns of several items side by side
// to a buffer, so that they fill `packed_width` columns, a multiple of 16. With 3 columns per item and a width of 64,
// 21 items are computed at once.
template <class E>
void softmax_of_packed_batch(softmax_kind kind, typename E::type* out, const typename E::type* in,
                             const column_batch& batch, size_t packed_width) {
  using T = typename E::type;
  using strides = segment_rows::strides;
  constexpr size_t column_multiple = 16;
  const size_t axis_size = batch.axis_size, columns = batch.columns;
  const strides in_strides = to_byte_strides<T>(batch.items.in_stride, batch.in_axis_stride);
  const strides out_strides = to_byte_strides<T>(batch.items.out_stride, batch.out_axis_stride);
  const strides packed_strides = to_byte_strides<T>(static_cast<ptrdiff_t>(columns), packed_width);
  const auto copy_items = [&](size_t item_count, const T* source, const strides& source_strides, T* destination,
                              const strides& destination_strides) {
    segment_copy_table.copy_rows({columns * sizeof(T), item_count, axis_size, source_strides, destination_strides},
                                 reinterpret_cast<const std::byte*>(source), reinterpret_cast<std::byte*>(destination));
  };

  const size_t buffer_elements = axis_size * packed_width + column_multiple;
  T* const packed = static_cast<T*>(thread_scratch(buffer_elements * sizeof(T)));
  const size_t items_per_pass = std::min(packed_width / columns, batch.items.count);
  // Pads the rows with zeros, so that unused lanes have valid values.
  for (size_t row = 0; row < axis_size; ++row)
    std::fill_n(packed + row * packed_width + items_per_pass * columns, column_multiple, T{});
  for (size_t first_item = 0; first_item < batch.items.count; first_item += items_per_pass) {
    const size_t item_count = std::min(items_per_pass, batch.items.count - first_item);
    const auto item_index = static_cast<ptrdiff_t>(first_item);
    copy_items(item_count, in + item_index * batch.items.in_stride, in_strides, packed, packed_strides);
    softmax_of_adjacent_columns<E>(kind, packed, packed, axis_size, align_up(item_count * columns, column_multiple),
                                   packed_width, packed_width);
    copy_items(item_count, packed, packed_strides, out + item_index * batch.items.out_stride, out_strides);
  }
}

// Computes a separate softmax for each column, for a batch of items with `columns` adjacent columns each. If items have
// few columns, those of several items are packed side by side, so that they fill whole vectors. `axis_size` is the
// length of the columns, and isn't 0.
template <class E>
void softmax_of_columns(softmax_kind kind, void* out, const void* in, size_t axis_size, size_t columns,
                        size_t out_stride, size_t in_stride, const softmax_batch& batch) {
  auto* out_columns = static_cast<typename E::type*>(out);
  const auto* in_columns = static_cast<const typename E::type*>(in);
  // Groups of fewer than 16 columns are packed, since they would leave most of a vector unused. Eight columns are
  // packed only if registers have sixteen lanes.
  constexpr size_t max_cached_elements = 8192, max_packed_axis_size = 1 << 16;
  constexpr bool has_wide_registers = max_block_columns == 64;
  // The number of packed columns: a multiple of 16, so that they stay in the cache if possible.
  const size_t packed_width = std::clamp<size_t>(max_cached_elements / axis_size / 16 * 16, 16, 64);
  const bool has_few_columns = columns < 16 && (has_wide_registers || columns != 8);
  const bool can_pack_several_items =
      batch.count > 1 && 2 * columns <= packed_width && axis_size <= max_packed_axis_size;
  if (has_few_columns && can_pack_several_items) {
    const column_batch packed_batch{.axis_size = axis_size,
                                    .columns = columns,
                                    .out_axis_stride = out_stride,
                                    .in_axis_stride = in_stride,
                                    .items = batch};
    softmax_of_packed_batch<E>(kind, out_columns, in_columns, packed_batch, packed_width);
    return;
  }
  for (size_t item = 0; item < batch.count; ++item) {
    softmax_of_adjacent_columns<E>(kind, out_columns, in_columns, axis_size, columns, out_stride, in_stride);
    out_columns += batch.out_stride;
    in_columns += batch.in_stride;
  }
}

}  // namespace

constinit const softmax_kernels softmax_table = {
    .across_rows = {softmax_over_all_rows<f32>, softmax_over_all_rows<f16>, softmax_over_all_rows<b16>},
    .columns = {softmax_of_columns<f32>, softmax_of_columns<f16>, softmax_of_columns<b16>},
    .each_row = {softmax_of_each_row<f32>, softmax_of_each_row<f16>, softmax_of_each_row<b16>}};

}  // namespace velt::VELT_ISA
