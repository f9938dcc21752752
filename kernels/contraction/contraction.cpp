#include "kernels/contraction/contraction.h"

#include "foundation/config.h"
#include "foundation/message.h"
#include "kernels/contraction/contraction_kernels.h"
#include "kernels/fully_connected/fully_connected.h"
#include "kernels/fully_connected/fully_connected_kernels.h"
#include "kernels/gemm/gemm.h"
#include "kernels/gemm/matrix.h"
#include "platform/parallel.h"

#include <algorithm>
#include <limits>
#include <new>
#include <utility>

namespace velt {
namespace {

// A dimension of the results, with its strides. `none` stands still.
struct dimension {
  size_t size = 1;
  ptrdiff_t out = 0, a = 0, b = 0;
};

// Summed positions that are packed at a time: one register less than a panel holds, because packing writes whole
// registers.
constexpr size_t panel_depth = block_depth - 8;
constexpr size_t most_rows = 256, most_columns = 256;            // of results that are computed at once
constexpr size_t near_rows = 32;                   // of results that each have a sum of their own
constexpr size_t few_rows = 8;                     // fewer do not fill a register: each is summed by itself
constexpr size_t short_sum = 8;                    // fewer positions are hardly worth preparations
constexpr size_t long_sum = 1 << 16;               // each addition rounds more: after so many the next sum begins
constexpr size_t few_lines = 64;                   // of memory: fewer stay in the cache until their next element's turn
constexpr size_t longest_copy = block_depth * most_rows / 2 - 32;    // of a sum's positions, so that two have room

struct panels {
  static constexpr size_t column = most_rows + 16;             // no power of two, for the reason that slivers have

  alignas(64) float a[most_rows / micropanel_rows * micropanel_stride];
  alignas(64) float b[most_rows / micropanel_rows * micropanel_stride];
  alignas(64) float sums[most_columns * column], totals[most_columns * column];
};

// How the results are computed. With `is_product`, only a moves along `rows` and only b along `columns`: every element
// that is read serves many results. Else `rows` are neighbouring results, and there is one column.
struct plan {
  contraction_terms& terms;                  // in the form that suits the plan
  bool is_product = terms.matrices.has_value(), is_exchanged = false;
  dimension rows, columns, inner;            // the last one of matrices alone, and no longer among the summed
  loop_nest<3>& others = terms.kept;         // what is left: results apart from each other
  loop_nest<2> repeated;                     // strides of a and b for positions that add to the same results
  // The summed dimension of neighbours in memory, if it is not the first and `before` positions, too many for their
  // cache lines to be kept, are summed before the next neighbour: then each result is summed by itself. Else 0.
  size_t across = 0, before = 1;

  explicit plan(contraction_terms& of) : terms(of) {
    loop_nest<3>& kept = terms.kept;
    if (!terms.matrices) drop_units(kept), merge(kept), drop_units(terms.summed), merge(terms.summed);
    const auto& given = terms.matrices;
    const auto [row, column] = given ? std::pair{given->row, given->column} : find_matrices();
    if (is_product && kept.stride[1][row] == 0) exchange_operands();
    if (given) {
      const size_t k = given->inner;
      inner = {terms.summed.size[k], 0, terms.summed.stride[0][k], terms.summed.stride[1][k]};
      terms.summed.remove(k);
    }
    for (size_t k = 0, place = 0; k < kept.rank; ++place) {
      const dimension d = result(k);
      if (place == row) rows = d;
      else if (place == column) columns = d;
      else if (d.out == 0) repeated.add(d.size, {d.a, d.b});
      else { ++k; continue; }
      kept.remove(k);
    }
    if (!given) inner = {1, 0, static_cast<ptrdiff_t>(rows.size), 1};      // a single position: these are read fastest
  }

  // Whether each result is one product, as in any order of sums. `gemm` writes them with less ado.
  bool is_outer_product() const {
    return is_product && terms.summed.run_count() == 1 && terms.alpha == 1 && rows.out == 1;
  }

  // Whether results are neighbours in both factors, as many floats apart from one summed position to the next: they are
  // multiplied where they lie.
  bool are_lanes() const {
    const auto& [a_strides, b_strides] = terms.summed.stride;
    return !is_product && !terms.half_sums && terms.a_type == VELTDataTypeFloat32 &&
           terms.b_type == VELTDataTypeFloat32 && rows.a == 1 && rows.b == 1 && rows.size % 8 == 0 &&
           a_strides[0] > 0 && a_strides[0] == b_strides[0] && terms.summed.run_count() < long_sum;
  }

  // Long sums have panels of few rows, which the first cache keeps.
  size_t rows_at_once() const {
    if (are_lanes()) return most_rows;
    if (is_product) return columns.size == 1 ? 2 * near_rows : most_rows;
    return terms.summed.run_count() >= near_rows ? near_rows : most_rows;
  }

 private:
  dimension result(size_t k) const {
    const loop_nest<3>& kept = terms.kept;
    return {kept.size[k], kept.stride[0][k], kept.stride[1][k], kept.stride[2][k]};
  }

  // The places of `rows` and `columns`, or `kept.rank` for none.
  std::pair<size_t, size_t> find_matrices() {
    const size_t none = terms.kept.rank;
    // Long sums that are no products of two matrices read much more than they write: neighbours in what is summed come
    // first then, unless they are few.
    bool reads_a = false, reads_b = false;
    const auto is_near = [&](const dimension& d) {
      return ((reads_a && d.a == 1) || (reads_b && d.b == 1)) && d.size > few_rows;
    };
    const auto rank = [&](const dimension& d) { return std::pair(is_near(d), d.size); };
    const auto largest = [&](auto&& serves) {
      size_t best = none;
      for (size_t k = 0; k < none; ++k)
        if (const dimension d = result(k); d.out != 0 && serves(d) && (best == none || rank(d) > rank(result(best))))
          best = k;
      return best;
    };
    const auto find_row = [&] { return largest([](const dimension& d) { return d.a != 0 && d.b == 0; }); };
    const auto find_column = [&] { return largest([](const dimension& d) { return d.b != 0 && d.a == 0; }); };
    size_t row = find_row(), column = find_column();
    const bool has_row = row != none, has_column = column != none;
    if (terms.summed.run_count() >= short_sum && !(has_row && has_column)) {
      const auto is_read = [&](size_t side) {
        return std::ranges::any_of(terms.summed.stride[side], [](ptrdiff_t stride) { return stride != 0; });
      };
      reads_a = is_read(0), reads_b = is_read(1);
      row = find_row(), column = find_column();
    }
    const bool reads_neighbours = largest([](const dimension& d) { return d.a == 1 || d.b == 1; }) != none;
    if (!reads_neighbours && !(has_row && has_column) && !terms.half_sums) find_neighbours();
    const bool are_lanes = largest([&](const dimension& d) { return is_near(d) && d.a == d.b; }) != none;
    is_product = !terms.half_sums && across == 0 &&
                 ((has_row && has_column) || ((has_row || has_column) && terms.summed.run_count() >= 8 && !are_lanes));
    if (is_product) {                        // results are written along the rows; but a few rows fill no register
      if (!has_row || (has_column && result(column).out == 1)) std::swap(row, column);
      if (has_row && has_column && result(row).size <= few_rows && result(column).size > few_rows)
        std::swap(row, column);
      return {row, column};
    }
    row = largest([&](const dimension& d) { return d.out == 1 || is_near(d); });
    return {row != none ? row : largest([](const dimension&) { return true; }), none};
  }

  void find_neighbours() {
    const loop_nest<2, 16>& summed = terms.summed;
    size_t k = 0;
    for (; k < summed.rank && summed.stride[0][k] != 1 && summed.stride[1][k] != 1; ++k) before *= summed.size[k];
    if (k < summed.rank && before >= few_lines && before <= longest_copy) across = k;
  }

  void exchange_operands() {
    is_exchanged = true;
    std::swap(terms.a_type, terms.b_type);
    std::swap(terms.summed.stride[0], terms.summed.stride[1]);
    std::swap(terms.kept.stride[1], terms.kept.stride[2]);
  }
};

using offsets = std::array<ptrdiff_t, 3>;

// Some rows and columns of the results, with sums in order.
class piece {
 public:
  piece(const plan& of, void* out, const void* a, const void* b, const matrix_tile& place)
      : of_(of), out_(out, of.terms.out_type, of.rows.out, of.columns.out),
        a_(const_cast<void*>(a), of.terms.a_type, 0, 0), b_(const_cast<void*>(b), of.terms.b_type, 0, 0),
        place_(place) {}

  // At one position of the plan's `others`.
  void compute(const offsets& at) {
    const matrix out = out_.offset_by(at[0]);
    bool accumulate = of_.terms.accumulate;
    for_each_run(of_.repeated, all_runs(of_.repeated), [&](const std::array<ptrdiff_t, 2>& again, size_t) {
      summed_ = 0, has_begun_ = has_totals_ = false;
      if (!of_.is_product) clear();                  // products begin by themselves
      sum(at[1] + again[0], at[2] + again[1]);
      if (!has_begun_) clear();
      if (has_totals_) set_aside(), std::copy_n(panels_.totals, place_.width() * panels::column, panels_.sums);
      store(out, accumulate);
      accumulate = true;
    });
  }

 private:
  void clear() {
    has_begun_ = true;
    for (size_t j = 0; j < place_.width(); ++j)
      std::fill_n(panels_.sums + j * panels::column, round_up(place_.height(), 8), 0.0f);
  }

  // Takes the summed positions in blocks. Dimension 0 is walked in strides, the others by the odometer.
  void sum(ptrdiff_t a, ptrdiff_t b) {
    if (of_.across > 0) return sum_across(a, b);
    loop_nest outer = of_.terms.summed;
    const size_t length = outer.rank > 0 ? outer.size[0] : outer.run_length;
    const ptrdiff_t a_step = outer.stride[0][0], b_step = outer.stride[1][0];
    if (outer.rank > 0) outer.remove(0);
    const dimension& rows = of_.rows;
    const bool reads_lines = a_step == 1 && b_step == 1 && place_.height() >= near_rows;
    const bool is_short = outer.rank == 0 && length < short_sum && rows.a != 1 && rows.b != 1 && !reads_lines;
    if (!of_.is_product && !of_.terms.half_sums && (is_short || place_.height() < few_rows)) {
      const auto first = static_cast<ptrdiff_t>(place_.rows.begin);
      return for_each_run(outer, all_runs(outer), [&](const std::array<ptrdiff_t, 2>& at, size_t) {
        for (size_t done = 0, n; done < length; done += n) {
          n = std::min(length - done, long_sum);
          const auto p = static_cast<ptrdiff_t>(done);
          kernels_.of[a_.type_index][b_.type_index].add_in_order(
              panels_.sums, place_.height(), {element(a_, a + at[0] + first * rows.a + p * a_step), rows.a, a_step},
              {element(b_, b + at[1] + first * rows.b + p * b_step), rows.b, b_step}, n);
          count(n);
        }
      });
    }
    const bool has_lines = of_.is_product && of_.columns.size == 1 && rows.a == 1 && rows.size > few_rows &&
                           of_.terms.summed.run_count() < long_sum;
    size_t depth = 0;
    for_each_run(outer, all_runs(outer), [&](const std::array<ptrdiff_t, 2>& at, size_t) {
      if (of_.are_lanes()) return add_lanes(length, a + at[0], b + at[1], static_cast<size_t>(a_step));
      for (size_t p = 0; p < length;) {
        const size_t n = std::min(length - p, panel_depth - depth);
        const ptrdiff_t first = static_cast<ptrdiff_t>(p);
        p += n;
        if (has_lines) {
          add_lines(n, a + at[0] + first * a_step, a_step, b + at[1] + first * b_step, b_step);
          continue;
        }
        take(depth, n, a + at[0] + first * a_step, a_step, b + at[1] + first * b_step, b_step);
        depth += n;
        if (depth == panel_depth) add(depth), depth = 0;
      }
    });
    if (depth > 0) add(depth);
  }

  // Sums one result. Read in the order of the sum, every cache line would be fetched anew for each of its elements:
  // copies in that order take them all at once.
  void sum_across(ptrdiff_t a, ptrdiff_t b) {
    a += static_cast<ptrdiff_t>(place_.rows.begin) * of_.rows.a;
    b += static_cast<ptrdiff_t>(place_.rows.begin) * of_.rows.b;
    const size_t across = of_.across, before = of_.before;
    const loop_nest<2, 16>& all = of_.terms.summed;
    loop_nest<2, 16> inner, outer;
    for (size_t k = 1; k < all.rank; ++k)
      if (k != across) (k < across ? inner : outer).add(all.size[k], {all.stride[0][k], all.stride[1][k]});
    // No power of two apart, for the reason that slivers have; packing writes whole registers.
    const size_t line = round_up(before, 8) + 16, most = std::min<size_t>(std::size(panels_.a) / line, 16);
    const auto copy = [&](const matrix& from, size_t operand, ptrdiff_t offset, size_t n, float* to) {
      const auto& stride = all.stride[operand];
      if (std::all_of(stride.begin(), stride.end(), [](ptrdiff_t s) { return s == 0; }))
        return from.offset_by(offset);                 // one element serves all positions where it lies
      for_each_run(inner, all_runs(inner), [&, out = to](const std::array<ptrdiff_t, 2>& at, size_t) mutable {
        pack(strided(from, offset + at[operand], stride[0], stride[across]),
             {.columns = n, .rows = all.size[0], .out = out, .out_stride = line});
        out += all.size[0];
      });
      return matrix(to, VELTDataTypeFloat32, 1, static_cast<ptrdiff_t>(line));
    };
    for_each_run(outer, all_runs(outer), [&](const std::array<ptrdiff_t, 2>& at, size_t) {
      for (size_t first = 0; first < all.size[across]; first += most) {
        const size_t n = std::min(most, all.size[across] - first);
        const auto next = static_cast<ptrdiff_t>(first);
        const matrix x = copy(a_, 0, a + at[0] + next * all.stride[0][across], n, panels_.a);
        const matrix y = copy(b_, 1, b + at[1] + next * all.stride[1][across], n, panels_.b);
        for (size_t j = 0; j < n; ++j) {
          kernels_.of[x.type_index][y.type_index].add_in_order(panels_.sums, 1, {x.element_ptr(0, j), 0, x.stride[0]},
                                                               {y.element_ptr(0, j), 0, y.stride[0]}, before);
          count(before);
        }
      }
    });
  }

  static const char* element(const matrix& of, ptrdiff_t offset) { return of.offset_by(offset).data; }

  // The same with other strides.
  static matrix strided(const matrix& of, ptrdiff_t offset, ptrdiff_t row, ptrdiff_t column) {
    matrix result = of.offset_by(offset);
    result.stride[0] = row, result.stride[1] = column;
    return result;
  }

  // Packs n summed positions behind `depth` others.
  void take(size_t depth, size_t n, ptrdiff_t a, ptrdiff_t a_step, ptrdiff_t b, ptrdiff_t b_step) {
    const size_t rows = place_.height(), step = of_.is_product ? micropanel_rows : round_up(rows, 8),
                 group = of_.is_product ? micropanel_stride : micropanel_rows;
    const auto take_rows = [&](const matrix& from, ptrdiff_t offset, ptrdiff_t row, ptrdiff_t next, float* to) {
      pack(strided(from, offset, row, next).submatrix(place_.rows.begin, 0),
           {.columns = n, .rows = rows, .out = to + depth * step, .out_stride = step, .out_group_stride = group});
    };
    take_rows(a_, a, of_.rows.a, a_step, panels_.a);
    if (!of_.is_product) return take_rows(b_, b, of_.rows.b, b_step, panels_.b);
    pack(strided(b_, b, b_step, of_.columns.b).submatrix(0, place_.columns.begin),
         {.columns = place_.width(), .rows = n, .out = panels_.b + depth, .out_stride = block_depth});
  }

  // The products of a single column with neighbouring rows, which are read where they lie.
  void add_lines(size_t depth, ptrdiff_t a, ptrdiff_t a_step, ptrdiff_t b, ptrdiff_t b_step) {
    pack(strided(b_, b, b_step, 0), {.columns = 1, .rows = depth, .out = panels_.b, .out_stride = block_depth});
    gemm_.for_type[a_.type_index].add_outer_products(
        {{{.m = place_.height(),
           .n = 1,
           .depth = depth,
           .b = panels_.b,
           .output = gemm_output::partial_sums(panels_.sums, 0, std::exchange(has_begun_, true))},
          element(a_, a + static_cast<ptrdiff_t>(place_.rows.begin)),
          a_step}});
    count(depth);
  }

  void add_lanes(size_t depth, ptrdiff_t a, ptrdiff_t b, size_t step) {
    const auto at = [&](const matrix& of, ptrdiff_t offset) {
      return reinterpret_cast<const float*>(element(of, offset + static_cast<ptrdiff_t>(place_.rows.begin)));
    };
    constexpr size_t together = 16;                  // each may lie in a page of its own, and few are at hand
    for (size_t p = 0; p < depth; p += together)
      kernels_.multiply_accumulate(panels_.sums, at(a_, a) + p * step, at(b_, b) + p * step,
                                   std::min(depth - p, together), step, place_.height());
    count(depth);
  }

  void add(size_t depth) {
    if (of_.is_product)
      gemm_.accumulate({{.m = round_up(place_.height(), 8),
                         .n = place_.width(),
                         .depth = depth,
                         .b = panels_.b,
                         .output =
                             gemm_output::partial_sums(panels_.sums, panels::column, std::exchange(has_begun_, true))},
                        panels_.a});
    else
      (of_.terms.half_sums ? kernels_.add_half_products : kernels_.multiply_accumulate)(
          panels_.sums, panels_.a, panels_.b, depth, round_up(place_.height(), 8), place_.height());
    count(depth);
  }

  void count(size_t positions) {
    summed_ += positions;
    if (summed_ >= long_sum && !of_.terms.half_sums) set_aside();
  }
  void set_aside() {
    for (size_t i = 0; i < place_.width() * panels::column; ++i)
      panels_.totals[i] = (has_totals_ ? panels_.totals[i] : 0) + std::exchange(panels_.sums[i], 0.0f);
    summed_ = 0;
    has_totals_ = true;
  }

  void store(const matrix& out, bool accumulate) {
    const float alpha = of_.terms.half_sums ? to_float(to_half(of_.terms.alpha)) : of_.terms.alpha;
    matrix results = out.submatrix(place_.rows.begin, place_.columns.begin);
    size_t n = place_.height(), lines = place_.width(), step = panels::column;
    float *sums = panels_.sums, *old = panels_.totals;
    if (results.stride[1] == 1) {            // a few columns: rows are lines to write, or all of them a single one
      results = results.transposed(), std::swap(n, lines), step = n;
      pack(matrix(sums, VELTDataTypeFloat32, panels::column, 1),
           {.columns = lines, .rows = n, .out = old, .out_stride = n});
      std::swap(sums, old);
      if (results.stride[1] == static_cast<ptrdiff_t>(n)) n *= std::exchange(lines, 1);
    }
    for (size_t j = 0; j < lines; ++j, sums += step) {
      if (accumulate) read_column(results, 0, j, n, old);
      end_.scale_and_bias(sums, alpha, accumulate ? old : nullptr, n);
      write_column(results, 0, j, n, sums);
    }
  }

  const gemm_kernels& gemm_ = for_this_processor(gemm_table);
  const contraction_kernels& kernels_ = for_this_processor(contraction_table);
  const fully_connected_kernels& end_ = for_this_processor(fully_connected_table);
  panels& panels_ = thread_scratch<panels>();
  const plan& of_;
  const matrix out_, a_, b_;
  const matrix_tile place_;
  size_t summed_ = 0;
  bool has_begun_ = false, has_totals_ = false;
};

// Each position that is summed beside the inner one, or adds to the same results, is a product of its own.
int multiply_matrices(const plan& of, void* out, const void* a, const void* b, size_t threads) {
  const contraction_terms& terms = of.terms;
  const dimension &rows = of.rows, &columns = of.columns, &inner = of.inner;
  view x = matrix_view(a, terms.a_type, rows.size, inner.size, rows.a, inner.a),
       y = matrix_view(b, terms.b_type, inner.size, columns.size, inner.b, columns.b);
  const view c = matrix_view(out, terms.out_type, rows.size, columns.size, rows.out, columns.out);
  static constexpr view no_bias;
  if (terms.matrices && terms.matrices->is_layer && terms.summed.run_count() == 1 && of.repeated.run_count() == 1)
    return fully_connected_batch(y, transposed(x), no_bias, c, {}, of.others, threads);
  bool accumulate = terms.accumulate;
  int status = 0;
  for_each_run(of.repeated, all_runs(of.repeated), [&](const std::array<ptrdiff_t, 2>& again, size_t) {
    for_each_run(terms.summed, all_runs(terms.summed), [&](const std::array<ptrdiff_t, 2>& from, size_t) {
      if (status != 0) return;
      x.data = element_ptr(a, terms.a_type, again[0] + from[0]);
      y.data = element_ptr(b, terms.b_type, again[1] + from[1]);
      status = gemm_batch(x, y, c, no_bias, terms.alpha, accumulate ? 1 : 0, of.others, threads);
      accumulate = true;
    });
  });
  return status;
}

int sum_in_order(const plan& of, void* out, const void* a, const void* b, size_t threads) {
  const size_t rows = of.across > 0 ? 1 : std::min(of.rows.size, of.rows_at_once());
  const size_t columns = std::min(of.columns.size, threads == 1 ? most_columns : most_columns / 2),
               others = of.others.run_count();
  const size_t in_column = ceil_div(of.rows.size, rows), in_result = in_column * ceil_div(of.columns.size, columns);
  const size_t sums = of.rows.size * of.columns.size * of.repeated.run_count(),       // at each position of the others
      products = std::max<size_t>(sums * of.terms.summed.run_count(), 1);
  constexpr size_t least_products = 1 << 16;                   // fewer are not worth a thread's start
  constexpr size_t least_share = 1 << 13;                      // products that one thread takes at a time
  const size_t share = std::clamp<size_t>(least_share / products, 1, others);
  const size_t pieces = in_result * ceil_div(others, share);
  const auto compute = [&](size_t index, size_t) {
    const size_t i = index % in_column * rows, j = index % in_result / in_column * columns,
                 first = index / in_result * share;
    piece some(of, out, a, b, {{i, std::min(i + rows, of.rows.size)}, {j, std::min(j + columns, of.columns.size)}});
    for_each_run(of.others, {first, std::min(first + share, others)},
                 [&](const offsets& at, size_t) { some.compute(at); });
  };
  try {
    parallel_apply(pieces, products * others < least_products ? 1 : thread_count_for(threads), compute);
  } catch (const std::bad_alloc&) {
    return refuse("VELT Tensor Contraction: no memory for panels");
  }
  return 0;
}

// Positions that add to one element become a part of its sum. Else each would be rounded and added on its own: in 16
// bits, such results stop growing. In fp32 that loses nothing, and takes longer only where their own sums are short.
void sum_where_it_stands(contraction_terms& terms) {
  if (terms.half_sums || (terms.out_type == VELTDataTypeFloat32 && terms.summed.run_count() >= short_sum)) return;
  for (size_t k = terms.kept.rank; k-- > 0;) {
    if (terms.kept.stride[0][k] != 0 || terms.kept.size[k] == 1) continue;
    terms.summed.add(terms.kept.size[k], {terms.kept.stride[1][k], terms.kept.stride[2][k]});
    terms.kept.remove(k);
    terms.matrices.reset();
  }
}

// An empty factor may have any number of positions in its other dimensions: nobody walks them.
void drop_products(contraction_terms& terms) {
  for (size_t k = terms.kept.rank; k-- > 0;)
    if (terms.kept.stride[0][k] == 0) terms.kept.remove(k);
  terms.summed = {.run_length = 0};
  terms.matrices.reset();
}

}  // namespace

int contract(contraction_terms&& terms, void* out, const void* a, const void* b, size_t threads) {
  for (const VELTDataType type : {terms.out_type, terms.a_type, terms.b_type})
    if (!is_gemm_float(gemm_type_index(type))) return -1;
  const auto end = terms.summed.size.begin() + terms.summed.rank;
  bool has_products = std::find(terms.summed.size.begin(), end, 0) == end;
  for (size_t k = 0; k < terms.kept.rank; ++k) {
    if (terms.kept.size[k] != 0) continue;
    if (terms.kept.stride[0][k] != 0) return 0;
    has_products = false;
  }
  if (!has_products) drop_products(terms);
  else sum_where_it_stands(terms);
  const plan of(terms);
  if (of.is_exchanged) std::swap(a, b);
  const bool has_matrices = terms.matrices || of.is_outer_product();
  return has_matrices ? multiply_matrices(of, out, a, b, threads) : sum_in_order(of, out, a, b, threads);
}

float dot_product(size_t n, VELTDataType a_type, const void* a, VELTDataType b_type, const void* b) {
  const size_t i = gemm_type_index(a_type), j = gemm_type_index(b_type);
  if (!is_gemm_float(i) || !is_gemm_float(j)) return std::numeric_limits<float>::quiet_NaN();
  constexpr size_t longest = 1 << 20;
  const dot_product_kernel multiply = for_this_processor(contraction_table).of[i][j].dot_product;
  float sum = 0;
  for (; n > longest; n -= longest) {
    sum += multiply(a, b, longest);
    a = static_cast<const char*>(a) + longest * element_bytes(a_type);
    b = static_cast<const char*>(b) + longest * element_bytes(b_type);
  }
  return sum + multiply(a, b, n);
}

}  // namespace velt
