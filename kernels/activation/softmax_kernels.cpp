// Softmax over rows and over neighbouring columns.
#include "foundation/precise_sums.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/kernel_tables.h"
#include "kernels/activation/softmax_steps.h"
#include "kernels/data_movement/lines.h"
#include "kernels/simd/bounded.h"
#include "kernels/simd/short_rows.h"
#include "kernels/simd/shuffle.h"

namespace velt::VELT_ISA {
namespace {

constexpr size_t several = lane_count<unrolled_lanes>;

// The last step, in place. Nothing becomes of a sum of 0.
template <class E> void normalise(softmax_kind kind, typename E::type* row, size_t n, float sum) {
  if (sum == 0) return;
  const lanes change = kind == softmax_kind::softmax ? 1.0f / sum : -std::log(sum);
  transform_blocks<E>(row, n, [=](lanes x) { return kind == softmax_kind::softmax ? x * change : x + change; },
                      contiguous<E>{row});
}

// Writes the exponentials of a row, or its distances from the largest element, and adds the exponentials to `start`.
template <class E>
float add_exponentials(softmax_kind kind, typename E::type* out, const typename E::type* in, float most, size_t n,
                       float start) {
  const auto add = [&](auto row, size_t i, size_t count) {
    row.add(out + i, contiguous<E>{in + i}, most, count);
    return row.sum(start);
  };
  for (size_t i = 0, count; i < n; i += count) {
    count = std::min(summed_together(n), n - i);
    start = kind == softmax_kind::softmax ? add(exponentials<E, softmax_kind::softmax>(), i, count)
                                          : add(exponentials<E, softmax_kind::log_softmax>(), i, count);
  }
  return start;
}

template <class E>
bool softmax_of_rows(softmax_kind kind, void* out, const void* in, size_t rows, size_t length, size_t stride) {
  auto* to = static_cast<typename E::type*>(out);
  const auto* from = static_cast<const typename E::type*>(in);
  if (length == stride) length *= rows, rows = rows != 0;
  largest of_all;
  for (size_t row = 0; row < rows; ++row) of_all.add_row(contiguous<E>{from + row * stride}, length);
  const float most = of_all.value();
  float sum = 0;
  for (size_t row = 0; row < rows; ++row)
    sum = add_exponentials<E>(kind, to + row * stride, from + row * stride, most, length, sum);
  for (size_t row = 0; row < rows; ++row) normalise<E>(kind, to + row * stride, length, sum);
  return sum != 0;
}

// Many rows with a softmax each. Short ones take every step together: they don't wait for each other then.
template <class E>
bool softmax_of_long_rows(softmax_kind kind, softmax_rows_at<typename E::type> out,
                          softmax_rows_at<const typename E::type> in, size_t rows, size_t length) {
  constexpr size_t most_rows = 16, most_elements = 2048;
  const size_t together = std::clamp<size_t>(most_elements / (length + 1), 1, most_rows);
  bool has_sums = true;
  for (size_t first = 0; first < rows; first += together) {
    const size_t end = std::min(rows, first + together);
    float most[most_rows], sums[most_rows];
    for (size_t row = first; row < end; ++row) {
      largest of_row;
      of_row.add_row(contiguous<E>{in.data + row * in.row_stride}, length);
      most[row - first] = of_row.value();
    }
    for (size_t row = first; row < end; ++row)
      sums[row - first] = add_exponentials<E>(kind, out.data + row * out.row_stride, in.data + row * in.row_stride,
                                              most[row - first], length, 0);
    for (size_t row = first; row < end; ++row) {
      normalise<E>(kind, out.data + row * out.row_stride, length, sums[row - first]);
      has_sums = has_sums && sums[row - first] != 0;
    }
  }
  return has_sums;
}

// Neighbouring columns, as many as V has lanes or, for `lanes`, fewer.
template <class E, class V, class T> struct column_block {
  T* data;
  size_t stride, columns;

  V load(size_t a) const {
    const contiguous<E> from{data + a * stride};
    if constexpr (std::is_same_v<V, lanes>)
      if (columns < 8) return from.load(0, columns);
    return load_blocks<V>(from, 0);
  }
  void store(size_t a, V x) const {
    if constexpr (std::is_same_v<V, lanes>)
      if (columns < 8) {
        partial<T> block;
        E::store(block.raw, x);
        block.copy_to(data + a * stride, columns);
        return;
      }
    store_blocks<E>(data + a * stride, x);
  }
};

// Calls f(V, first, n) for all columns, as many at a time as V has lanes.
template <class F> void each_columns(size_t columns, const F& f) {
  size_t i = 0;
  for (; columns - i >= several; i += several) f(std::type_identity<unrolled_lanes>(), i, several);
  for (; columns - i >= 16; i += 16) f(std::type_identity<twice<lanes>>(), i, 16);
  for (; i < columns; i += 8) f(std::type_identity<lanes>(), i, std::min<size_t>(8, columns - i));
}

// The first n lanes have a row each, and sum it in the order of `softmax_of_rows`. False when nothing is in a sum.
template <class E, class V, class In, class Out>
bool softmax_in_lanes(softmax_kind kind, const Out& out, const In& in, size_t length, size_t n) {
  const bool is_logarithm = kind == softmax_kind::log_softmax;
  const V none(0.0f), keeps_distances = V(is_logarithm ? 0.0f : 1.0f) == none;
  V most(std::numeric_limits<float>::lowest());
  for (size_t a = 0; a < length; ++a) most = max(in.load(a), most);
  const auto exponential = [&](size_t a) {
    const V distance = in.load(a) - most, e = exp_below(distance);
    out.store(a, rounded<E>(select(keeps_distances, distance, e)));
    return e;
  };
  V sum = none, part[8] = {none, none, none, none, none, none, none, none};
  const auto flush_sums = [&] {
    sum = sum + (((part[2] + part[6]) + (part[0] + part[4])) + ((part[3] + part[7]) + (part[1] + part[5])));
  };
  const size_t together = summed_together(length);
  size_t i = 0;
  for (size_t end = together; length - i >= 8; i += 8) {
    if (i == end) flush_sums(), std::fill_n(part, 8, none), end += together;
    for (size_t k = 0; k < 8; ++k) part[k] = part[k] + exponential(i + k);
  }
  flush_sums();
  for (; i < length; ++i) sum = sum + exponential(i);

  alignas(64) float sums[lane_count<V>], shifts[lane_count<V>] = {};
  bool has_sums = true;
  sum.store(sums);
  for (size_t r = 0; r < n; ++r) has_sums = has_sums && sums[r] != 0;
  if (is_logarithm) {
    for (size_t r = 0; r < n; ++r) shifts[r] = sums[r] == 0 ? -0.0f : -std::log(sums[r]);
    const V shift = V::load(shifts);
    for (size_t a = 0; a < length; ++a) out.store(a, out.load(a) + shift);
  } else {
    const V factor = select(sum == none, V(1.0f), V(1.0f) / sum);
    for (size_t a = 0; a < length; ++a) out.store(a, out.load(a) * factor);
  }
  return has_sums;
}

// Short rows and lines, in which each of them has a lane. Eight by eight elements are turned at a time; the last row
// stands in for those that are missing there, so that every lane holds a number.
struct turned_rows {
  static constexpr size_t size = 64;
  alignas(64) float line[size][several];

  // Whether rows are as fast one after another: long ones, and those that fill registers, unless these are wide.
  static constexpr bool are_long(size_t length) {
    return length >= size || (length > velt::longest_short_row && several < 64 && length % (several / 4) == 0);
  }

  template <class E> void read(const typename E::type* from, size_t row_stride, size_t rows, size_t length) {
    each_square(rows, length, [&](size_t r, size_t a, size_t n, size_t count) {
      lanes square[8];
      for (size_t k = 0; k < 8; ++k) {
        const contiguous<E> row{from + (r + std::min(k, n - 1)) * row_stride + a};
        square[k] = count == 8 ? row.load(0) : row.load(0, count);
      }
      transpose(square);
      for (size_t k = 0; k < 8; ++k) square[k].store(&line[a + k][r]);
    });
  }
  template <class E> void write(typename E::type* to, size_t row_stride, size_t rows, size_t length) const {
    each_square(rows, length, [&](size_t r, size_t a, size_t n, size_t count) {
      lanes square[8];
      for (size_t k = 0; k < 8; ++k) square[k] = lanes::load(&line[a + k][r]);
      transpose(square);
      for (size_t k = 0; k < n; ++k)
        store_first<E>(to + (r + k) * row_stride + a, square[k], static_cast<int64_t>(count));
    });
  }

 private:
  // f(r, a, n, count) for n rows from r on, and `count` elements of each from a on.
  template <class F> static void each_square(size_t rows, size_t length, F f) {
    for (size_t r = 0; r < rows; r += 8)
      for (size_t a = 0; a < length; a += 8) f(r, a, std::min<size_t>(8, rows - r), std::min<size_t>(8, length - a));
  }
};

// Sixteen rows of n elements, each line of which is a register.
template <size_t n> struct register_lines {
  sixteen_rows (&x)[n];
  sixteen_rows load(size_t a) const { return x[a]; }
  void store(size_t a, sixteen_rows value) const { x[a] = value; }
};

template <class E, size_t n> bool softmax_of_points(softmax_kind kind, float* out, const float* x, size_t rows) {
  bool has_sums = true;
  for_each_sixteen_rows<n>(x, rows, [&](size_t first, sixteen_rows (&x)[n], size_t count) {
    const register_lines<n> lines{x};
    has_sums &= softmax_in_lanes<E, sixteen_rows>(kind, lines, lines, n, count);
    if (count == 16) return store_rows(out + first * n, x);
    float last[16 * n];
    store_rows(last, x);
    std::copy_n(last, count * n, out + first * n);
  });
  return has_sums;
}
// Rows of a few elements that follow each other.
template <class E>
bool softmax_of_points(softmax_kind kind, typename E::type* out, const typename E::type* x, size_t rows,
                       size_t length) {
  bool has_sums = true;
  with_static_length(length, [&](auto n) {
    if constexpr (std::is_same_v<E, f32>) has_sums = softmax_of_points<E, n>(kind, out, x, rows);
    else
      for (size_t some; rows != 0; rows -= some, x += some * n, out += some * n) {
        const auto same = [](auto v) { return v; };
        float wide[256 * n];
        some = std::min<size_t>(256, rows);
        transform_unrolled_blocks<f32>(wide, some * n, same, contiguous<E>{x});
        has_sums &= softmax_of_points<E, n>(kind, wide, wide, some);
        transform_unrolled_blocks<E>(out, some * n, same, contiguous<f32>{wide});
      }
  });
  return has_sums;
}

// Rows that are turned, as many at a time as fill registers. Not inlined: others need no room for them.
template <class E>
[[gnu::noinline, gnu::flatten]] bool softmax_of_turned_rows(softmax_kind kind, softmax_rows_at<typename E::type> out,
                                                            softmax_rows_at<const typename E::type> in, size_t rows,
                                                            size_t length) {
  turned_rows turned;
  bool has_sums = true;
  for (size_t n; rows > 0; rows -= n, in.data += n * in.row_stride, out.data += n * out.row_stride) {
    n = std::min(several, rows);
    if (in.stride == 1) turned.read<E>(in.data, in.row_stride, n, length);
    else
      for (size_t a = 0; a < length; ++a) {
        for (size_t r = 0; r < n; ++r) turned.line[a][r] = to_float(in.data[r * in.row_stride + a * in.stride]);
        std::fill_n(turned.line[a] + n, align_up(n, size_t{8}) - n, turned.line[a][n - 1]);
      }
    each_columns(align_up(n, size_t{8}), [&]<class V>(std::type_identity<V>, size_t first, size_t count) {
      const column_block<f32, V, float> lines{&turned.line[0][first], several, count};
      has_sums &= softmax_in_lanes<E, V>(kind, lines, lines, length, std::min(count, n - first));
    });
    if (out.stride == 1) turned.write<E>(out.data, out.row_stride, n, length);
    else
      for (size_t a = 0; a < length; ++a)
        for (size_t r = 0; r < n; ++r)
          out.data[r * out.row_stride + a * out.stride] = from_float<typename E::type>(turned.line[a][r]);
  }
  return has_sums;
}

// Many rows, each in a lane of its own.
template <class E>
bool softmax_of_each_row(softmax_kind kind, softmax_rows_at<void> out, softmax_rows_at<const void> in, size_t rows,
                         size_t length) {
  using T = typename E::type;
  const softmax_rows_at<T> to{static_cast<T*>(out.data), out.row_stride, out.stride};
  const softmax_rows_at<const T> from{static_cast<const T*>(in.data), in.row_stride, in.stride};
  if (in.stride == 1 && out.stride == 1) {
    if (rows > 1 && length <= VELT_ISA::longest_short_row && in.row_stride == length && out.row_stride == length)
      return softmax_of_points<E>(kind, to.data, from.data, rows, length);
    // The last rows are faster alone if they would leave most lanes empty.
    const size_t last = rows % 16, few = 4 * last < length + 4 ? last : 0,
                 alone = turned_rows::are_long(length) ? rows : few, turned = rows - alone;
    const bool has_sums = turned == 0 || softmax_of_turned_rows<E>(kind, to, from, turned, length);
    return has_sums & softmax_of_long_rows<E>(kind, {to.data + turned * to.row_stride, to.row_stride},
                                              {from.data + turned * from.row_stride, from.row_stride}, alone, length);
  }
  // Short rows are turned, but for neighbours that fill registers.
  const bool are_neighbours = to.row_stride == 1 && from.row_stride == 1;
  const size_t turned = length > velt::longest_short_row ? 0 : are_neighbours ? rows % 8 : rows,
               columns = rows - turned;
  const auto last = [=](auto all) {
    all.data += columns * all.row_stride;
    return all;
  };
  bool has_sums = turned == 0 || softmax_of_turned_rows<E>(kind, last(to), last(from), turned, length);
  each_columns(columns, [&]<class V>(std::type_identity<V>, size_t i, size_t n) {
    has_sums &= softmax_in_lanes<E, V>(kind, column_block<E, V, T>{to.data + i, to.stride, n},
                                       column_block<E, V, const T>{from.data + i, from.stride, n}, length, n);
  });
  return has_sums;
}

// The sums of long sets pass through memory, for which short ones would wait.
template <class E, bool is_long, class V>
void columns_of(softmax_kind kind, const column_block<E, V, typename E::type>& out,
                const column_block<E, V, const typename E::type>& in, size_t length) {
  V most(-infinity), sum(0.0f);
  for (size_t a = 0; a < length; ++a) most = max(in.load(a), most);
  const auto add = [&](range lines) {
    for (size_t a = lines.begin; a < lines.end; ++a) {
      const V distance = rounded<E>(in.load(a) - most), e = exp_below(distance);
      out.store(a, kind == softmax_kind::softmax ? e : distance);
      sum = sum + e;
    }
  };
  if constexpr (is_long) {
    alignas(64) float sums[lane_count<V>];
    accumulate_sums(sums, lane_count<V>, length,
                    [&](range lines) { sum = V::load(sums), add(lines), sum.store(sums); });
    sum = V::load(sums);
  } else {
    add({0, length});
  }
  const V change = rounded<E>(kind == softmax_kind::softmax ? V(1.0f) / sum : log(sum));
  for (size_t a = 0; a < length; ++a) {
    const V x = out.load(a);
    out.store(a, kind == softmax_kind::softmax ? x * change : x - change);
  }
}

template <class E>
[[gnu::noinline]] void softmax_of_line(softmax_kind kind, typename E::type* out, const typename E::type* in,
                                       size_t axis_size, size_t columns, size_t out_stride, size_t in_stride) {
  each_columns(columns, [&]<class V>(std::type_identity<V>, size_t i, size_t n) {
    const column_block<E, V, typename E::type> block{out + i, out_stride, n};
    const column_block<E, V, const typename E::type> given{in + i, in_stride, n};
    if (axis_size > 1024) columns_of<E, true>(kind, block, given, axis_size);
    else columns_of<E, false>(kind, block, given, axis_size);
  });
}

// Copies as many lines side by side as fill `width` columns, a multiple of 16.
template <class E>
void softmax_of_joined_lines(softmax_kind kind, typename E::type* out, const typename E::type* in,
                             size_t axis_size, size_t columns, size_t out_stride, size_t in_stride,
                             const softmax_lines& lines, size_t width) {
  using T = typename E::type;
  using side = piece_rows::side;
  const auto distances = [](auto step, auto row) {
    constexpr ptrdiff_t size = sizeof(T);
    return side{static_cast<ptrdiff_t>(step) * size, static_cast<ptrdiff_t>(row) * size};
  };
  const side source = distances(lines.in_stride, in_stride), inside = distances(columns, width),
             target = distances(lines.out_stride, out_stride);
  const auto copy = [&](size_t n, const T* from, const side& from_there, T* to, const side& to_there) {
    move_lines.rows({columns * sizeof(T), n, axis_size, from_there, to_there}, reinterpret_cast<const std::byte*>(from),
                    reinterpret_cast<std::byte*>(to));
  };

  T* const block = static_cast<T*>(thread_scratch((axis_size * width + 16) * sizeof(T)));
  const size_t together = std::min(width / columns, lines.count);
  for (size_t a = 0; a < axis_size; ++a)         // every lane has a number
    std::fill_n(block + a * width + together * columns, 16, T{});
  for (size_t first = 0; first < lines.count; first += together) {
    const size_t n = std::min(together, lines.count - first);
    const auto line = static_cast<ptrdiff_t>(first);
    copy(n, in + line * lines.in_stride, source, block, inside);
    softmax_of_line<E>(kind, block, block, axis_size, align_up(n * columns, size_t{16}), width, width);
    copy(n, block, inside, out + line * lines.out_stride, target);
  }
}

template <class E>
void softmax_of_columns(softmax_kind kind, void* out, const void* in, size_t axis_size, size_t columns,
                        size_t out_stride, size_t in_stride, const softmax_lines& lines) {
  auto* to = static_cast<typename E::type*>(out);
  const auto* from = static_cast<const typename E::type*>(in);
  // Lines of a few columns would leave registers half empty; eight fill a narrow one.
  constexpr size_t in_cache = 8192, longest_joined = 1 << 16;
  const size_t width = std::clamp<size_t>(in_cache / axis_size / 16 * 16, 16, 64);
  const bool are_few = columns < 16 && (several == 64 || columns != 8);
  if (lines.count > 1 && are_few && 2 * columns <= width && axis_size <= longest_joined)
    return softmax_of_joined_lines<E>(kind, to, from, axis_size, columns, out_stride, in_stride, lines, width);
  for (size_t line = 0; line < lines.count; ++line, to += lines.out_stride, from += lines.in_stride)
    softmax_of_line<E>(kind, to, from, axis_size, columns, out_stride, in_stride);
}

}  // namespace

constinit const softmax_kernels softmaxes = {
    {softmax_of_rows<f32>, softmax_of_rows<f16>, softmax_of_rows<b16>},
    {softmax_of_columns<f32>, softmax_of_columns<f16>, softmax_of_columns<b16>},
    {softmax_of_each_row<f32>, softmax_of_each_row<f16>, softmax_of_each_row<b16>}};

}  // namespace velt::VELT_ISA
