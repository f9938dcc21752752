#include "kernels/gemm/gemm.h"

#include "foundation/config.h"
#include "foundation/message.h"
#include "kernels/gemm/product_algorithms.h"
#include "platform/parallel.h"

#include <algorithm>
#include <new>
#include <numeric>

namespace velt {

namespace {

// What one thread takes at a time: several whole products, or a part of one. Parts are about equal.
class cutting {
 public:
  cutting(const gemm_product& of, const gemm_way& way, size_t count, size_t threads)
      : rows_(of.m), columns_(of.n), in_rows_(pieces_of(of.m, way.most_rows)),
        in_columns_(pieces_of(of.n, way.most_columns)) {
    constexpr size_t few_columns = 128;              // beside which reading A takes a good part of the time
    const bool reads_lines = of.a.stride[0] == 1 && of.n <= few_columns && of.m >= (of.n < 8 ? 8 : 128);
    constexpr size_t least_work = 1 << 19;           // about 5 microseconds
    const size_t wanted = 6 * threads;               // enough for the last ones to end together
    constexpr size_t least_columns = 32;             // with fewer, reading A takes longer than their products
    const size_t columns = std::max(round_up(of.n, 8), least_columns);
    const size_t work = round_up(of.m, 16) / in_rows_ * columns / in_columns_ * std::max<size_t>(of.k, 1);
    if (threads == 1) {
      items_ = count;
    } else if (parts() == 1 && work < 2 * least_work) {
      items_ = std::clamp<size_t>(least_work / work, 1, pieces_of(count, wanted));
    } else {
      const size_t even = threads / std::gcd(threads, count);    // so that each thread gets as many
      const size_t goal = std::min(std::max<size_t>(1, wanted / (count * even)) * even, parts() * work / least_work);
      const size_t shares = std::clamp<size_t>(of.n / 8, 1, 4) * threads;        // longer ones may wait for a core
      if (goal > parts()) cut(goal, reads_lines ? least_line(of.m, shares) : row_unit, !reads_lines);
    }
  }

  size_t items() const { return items_; }
  size_t parts() const { return in_rows_ * in_columns_; }
  area part(size_t i) const {
    return {share(rows_, row_unit, i % in_rows_, in_rows_), share(columns_, column_unit, i / in_rows_, in_columns_)};
  }

 private:
  static constexpr size_t row_unit = 32, column_unit = 8;

  // Rows of A are arranged again for every part of the columns, and columns of B are read again for every part of the
  // rows: parts are about square, but not narrow.
  bool is_flat(size_t parts) const {
    constexpr size_t least_width = 128;
    const size_t width = columns_ / in_columns_;
    return width >= 2 * least_width && width > 2 * rows_ * in_columns_ / parts;
  }
  void cut(size_t parts, size_t least_rows, bool may_cut_columns) {
    const size_t most_in_rows = pieces_of(rows_, least_rows), most_in_columns = pieces_of(columns_, column_unit);
    while (may_cut_columns && 2 * in_columns_ <= most_in_columns && in_columns_ < parts &&
           (in_columns_ * most_in_rows < parts || is_flat(parts)))
      in_columns_ *= 2;
    in_rows_ = std::max(in_rows_, std::min(parts / in_columns_, most_in_rows));
  }

  static constexpr range share(size_t all, size_t unit, size_t i, size_t n) {
    const size_t units = pieces_of(all, unit);
    return {units * i / n * unit, std::min(all, units * (i + 1) / n * unit)};
  }

  size_t rows_, columns_, in_rows_, in_columns_, items_ = 1;
};

}  // namespace

int gemm(const view& a, const view& b, const view& c, const view& bias, float alpha, float beta) {
  return gemm_batch(a, b, c, bias, alpha, beta, {}, 1);
}

int gemm_batch(const view& a, const view& b, const view& c, const view& bias, float alpha, float beta,
               const loop_nest<3>& batch, size_t threads) {
  const size_t count = batch.rows();
  if (c.size[0] == 0 || c.size[1] == 0 || count == 0) return 0;
  const auto matrix_of = [](const view& v) { return matrix(v, v.stride[0], v.stride[1]); };
  gemm_product first{matrix_of(a), matrix_of(b), matrix_of(c), matrix_of(bias), c.size[0], c.size[1], a.size[1], alpha,
                     beta};
  const bool has_floats = is_gemm_float(first.a.type) && is_gemm_float(first.b.type) && is_gemm_float(first.c.type) &&
                          (!bias.data || is_gemm_float(first.bias.type));
  if (!has_floats || c.stride[0] != 1) return -1;
  loop_nest<3> lines = batch;
  if (lines.rank > 1) drop_units(lines), merge(lines);
  for (size_t i = 0; i < 3; ++i) first.next[i] = lines.stride[i][0];

  threads = thread_count_for(threads);
  const gemm_way& way = way_of(first);
  const cutting cut(first, way, count, threads);
  try {
    parallel_apply(cut.parts() * pieces_of(count, cut.items()), threads, [&](size_t i, size_t) {
      const size_t begin = i / cut.parts() * cut.items();
      const area place = cut.part(i % cut.parts());
      for_each_line(lines, {begin, std::min(count, begin + cut.items())}, [&](const auto& offset, size_t length) {
        gemm_product part = first.part(place);
        part.move(offset);
        part.count = length;
        way.compute(part);
      });
    });
  } catch (const std::bad_alloc&) {
    return refuse("VELT gemm: no memory for panels");
  }
  return 0;
}

float strided_sdot(int32_t n, const float* x, int32_t x_increment, const float* y, int32_t y_increment) {
  if (n <= 0) return 0;
  ptrdiff_t x_step = x_increment, y_step = y_increment;
  if (y_step < 0) x_step = -x_step, y_step = -y_step;          // both the other way round: the same products
  if (x_step < 0) x -= (n - 1) * x_step;
  return for_this_processor(gemm_table).sdot(static_cast<size_t>(n), x, x_step, y, y_step);
}

}  // namespace velt
