#include "kernels/contraction/contraction.h"

#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "kernels/contraction/contraction_kernels.h"
#include "kernels/fully_connected/fully_connected.h"
#include "kernels/fully_connected/fully_connected_kernels.h"
#include "kernels/gemm/gemm.h"
#include "kernels/gemm/matrix.h"
#include "platform/parallel.h"

#include <algorithm>
#include <limits>
#include <span>
#include <utility>

namespace velt {
namespace {

using dimension = contraction_dimension;

// The number of terms that are packed at a time. This is 8 less than a panel holds, since packing writes full groups of
// 8 floats.
constexpr size_t max_panel_terms = k_block_size - 8;
constexpr size_t max_tile_rows = 256, max_tile_columns = 256;    // maximum size of an output tile
constexpr size_t max_l1_rows = 32;                 // maximum number of rows of a tile whose packed panels stay in L1
constexpr size_t register_rows = 8;                // fewer rows don't fill a register, so each result is summed alone
constexpr size_t min_packed_terms = 8;             // packing the operands of shorter sums takes longer than it saves
// Maximum number of terms in an fp32 partial sum. Longer sums would lose precision, since each addition rounds.
constexpr size_t max_sum_terms = 1 << 16;
// If at least this many other cache lines are loaded between two uses of a line, the line is evicted meanwhile.
constexpr size_t lines_until_eviction = 64;
// Maximum number of terms in a sum that reads transposed copies of the operands: two columns of terms must fit into a
// panel.
constexpr size_t max_transposed_terms = k_block_size * max_tile_rows / 2 - 32;

struct tile_buffers {
  // Leading dimension of `sums` and `totals`. A power of two would map all columns to the same cache sets.
  static constexpr size_t ldc = max_tile_rows + 16;

  alignas(64) float packed_a[max_tile_rows / micropanel_rows * micropanel_stride];
  alignas(64) float packed_b[max_tile_rows / micropanel_rows * micropanel_stride];
  alignas(64) float sums[max_tile_columns * ldc], totals[max_tile_columns * ldc];
};

dimension output_dimension(const contraction_params& params, size_t k) {
  const loop_nest<3>& nest = params.output_nest;
  return {.size = nest.size[k],
          .out_stride = nest.stride[0][k],
          .a_stride = nest.stride[1][k],
          .b_stride = nest.stride[2][k]};
}

constexpr size_t no_dimension = SIZE_MAX;

// Finds output dimensions for a plan. If several are possible, returns the longest one. Each function returns an index
// in `output_nest`, or `no_dimension`.
class output_dimension_search {
 public:
  explicit output_dimension_search(const contraction_params& params) : params_(params) {}

  // Contractions with long sums that aren't matrix products read much more than they write. So this function makes the
  // others prefer dimensions that are contiguous in an operand, unless they are short.
  void prefer_contiguous_operands() {
    const auto is_summed = [&](size_t operand) {
      return std::ranges::any_of(params_.sum_nest.stride[operand], [](ptrdiff_t stride) { return stride != 0; });
    };
    prefers_contiguous_a_ = is_summed(0);
    prefers_contiguous_b_ = is_summed(1);
  }

  // Return a dimension along which only operand a varies, or only operand b.
  size_t find_row() const {
    return find_longest([](const dimension& d) { return d.a_stride != 0 && d.b_stride == 0; });
  }
  size_t find_column() const {
    return find_longest([](const dimension& d) { return d.b_stride != 0 && d.a_stride == 0; });
  }
  // Returns a dimension along which tensors are contiguous. If there is none, returns any dimension.
  size_t find_contiguous_or_any() const {
    const size_t k = find_longest([&](const dimension& d) { return d.out_stride == 1 || is_preferred(d); });
    return k != no_dimension ? k : find_longest([](const dimension&) { return true; });
  }

  bool has_contiguous_operand() const {
    return find_longest([](const dimension& d) { return d.a_stride == 1 || d.b_stride == 1; }) != no_dimension;
  }
  // Whether both operands are contiguous along a preferred dimension.
  bool has_preferred_dimension_of_both() const {
    return find_longest([&](const dimension& d) { return is_preferred(d) && d.a_stride == d.b_stride; }) !=
           no_dimension;
  }

 private:
  bool is_preferred(const dimension& d) const {
    const bool is_contiguous =
        (prefers_contiguous_a_ && d.a_stride == 1) || (prefers_contiguous_b_ && d.b_stride == 1);
    return is_contiguous && d.size > register_rows;
  }

  template <class F> size_t find_longest(F is_candidate) const {
    const auto priority = [&](const dimension& d) { return std::pair(is_preferred(d), d.size); };
    size_t best = no_dimension;
    for (size_t k = 0; k < params_.output_nest.rank; ++k) {
      const dimension d = output_dimension(params_, k);
      if (d.out_stride == 0 || !is_candidate(d)) continue;
      if (best == no_dimension || priority(d) > priority(output_dimension(params_, best))) best = k;
    }
    return best;
  }

  const contraction_params& params_;
  bool prefers_contiguous_a_ = false, prefers_contiguous_b_ = false;
};

// Whether the operands can be multiplied without packing. Both need contiguous rows of fp32 elements, and the same
// stride between terms.
bool can_multiply_unpacked(const contraction_plan& plan) {
  const contraction_params& params = plan.params;
  const dimension& row_dim = plan.row_dim;
  const auto& [a_strides, b_strides] = params.sum_nest.stride;
  return !plan.is_matrix_product && !params.fp16_sums && params.a_type == VELTDataTypeFloat32 &&
         params.b_type == VELTDataTypeFloat32 && row_dim.a_stride == 1 && row_dim.b_stride == 1 &&
         row_dim.size % 8 == 0 && a_strides[0] > 0 && a_strides[0] == b_strides[0] &&
         params.sum_nest.run_count() < max_sum_terms;
}

// Returns the number of rows in a tile. Long sums have tiles with fewer rows, so that their packed panels stay in L1.
size_t rows_per_tile(const contraction_plan& plan) {
  if (can_multiply_unpacked(plan)) return max_tile_rows;
  if (plan.is_matrix_product) return plan.column_dim.size == 1 ? 2 * max_l1_rows : max_tile_rows;
  return plan.params.sum_nest.run_count() >= max_l1_rows ? max_l1_rows : max_tile_rows;
}

// Chooses the loops that compute a contraction, which must have results. The plan has only its parameters at first.
class contraction_planner {
 public:
  explicit contraction_planner(contraction_plan& unfinished_plan) : plan_(unfinished_plan) {}

  void choose_loops() {
    plan_.is_matrix_product = plan_.uses_gemm = params_.matrix_dims.has_value();
    if (params_.matrix_dims) use_dimensions(*params_.matrix_dims);
    else choose_dimensions();
  }

 private:
  // The dimensions of `output_nest` that become `row_dim` and `column_dim`. Either may be `no_dimension`.
  struct tile_dimensions { size_t row = no_dimension, column = no_dimension; };

  // Computes the matrix product that the caller describes.
  void use_dimensions(const matrix_dimensions& dims) {
    if (does_only_b_vary(dims.row)) swap_operands();
    const size_t k = dims.inner;
    const loop_nest<2, 16>& sum_nest = params_.sum_nest;
    plan_.inner_dim = {.size = sum_nest.size[k], .a_stride = sum_nest.stride[0][k], .b_stride = sum_nest.stride[1][k]};
    params_.sum_nest.remove_dimension(k);
    split_output_nest({.row = dims.row, .column = dims.column});
  }

  void choose_dimensions() {
    remove_unit_dimensions(params_.output_nest);
    merge_dimensions(params_.output_nest);
    remove_unit_dimensions(params_.sum_nest);
    merge_dimensions(params_.sum_nest);
    const tile_dimensions dims = choose_tile_dimensions();
    if (plan_.is_matrix_product && does_only_b_vary(dims.row)) swap_operands();
    split_output_nest(dims);
    choose_inner_dimension();
  }

  // Whether `gemm` can compute the sums, and adds their terms in the same order.
  bool can_use_gemm(const dimension& row, const dimension& column) const {
    const loop_nest<2, 16>& sum_nest = params_.sum_nest;
    const bool has_fp32_operands = params_.out_type == VELTDataTypeFloat32 && params_.a_type == VELTDataTypeFloat32 &&
                                   params_.b_type == VELTDataTypeFloat32;
    return sum_nest.rank <= 1 && sum_nest.run_count() > 0 && !params_.fp16_sums && params_.alpha == 1 &&
           row.out_stride == 1 && can_add_in_order(row.size, column.size, sum_nest.run_count(), has_fp32_operands);
  }

  // Chooses the summed dimension of the matrix product if `gemm` computes this plan, and removes it from `sum_nest`.
  void choose_inner_dimension() {
    const loop_nest<2, 16>& sum_nest = params_.sum_nest;
    if (!plan_.uses_gemm) return;
    if (sum_nest.rank == 0) {
      // Each result is a single product. `gemm` reads the operands fastest with these strides.
      plan_.inner_dim = {.size = 1, .a_stride = static_cast<ptrdiff_t>(plan_.row_dim.size), .b_stride = 1};
      return;
    }
    plan_.inner_dim = {.size = sum_nest.size[0], .a_stride = sum_nest.stride[0][0], .b_stride = sum_nest.stride[1][0]};
    params_.sum_nest.remove_dimension(0);
  }

  // Chooses the row and the column of the result, and sets `is_matrix_product` and `uses_gemm`.
  tile_dimensions choose_tile_dimensions() {
    output_dimension_search search(params_);
    const bool has_row = search.find_row() != no_dimension, has_column = search.find_column() != no_dimension;
    const bool has_both = has_row && has_column;
    const size_t term_count = params_.sum_nest.run_count();
    if (params_.fp16_sums) {                   // the kernels for matrix products don't round their sums to fp16
      if (!has_both && term_count >= min_packed_terms) search.prefer_contiguous_operands();
      return {.row = search.find_contiguous_or_any()};
    }
    if (!has_both && !search.has_contiguous_operand()) choose_contiguous_sum_dimension();
    if (plan_.contiguous_dimension != 0) return {.row = search.find_contiguous_or_any()};
    if (term_count < max_sum_terms) return choose_fastest_dimensions();

    // Longer sums are split. Matrix products split them at other terms than other kernels do, so estimated times must
    // not decide between them.
    search.prefer_contiguous_operands();
    plan_.is_matrix_product = has_both || ((has_row || has_column) && !search.has_preferred_dimension_of_both());
    if (plan_.is_matrix_product) return choose_fastest_dimensions();
    return {.row = search.find_contiguous_or_any()};
  }

  // The functions below estimate how many cycles it takes to compute results along `row` and `column`, for one position
  // of the other dimensions. All constants are measured. Results don't depend on them, because the kernels that are
  // compared add the terms in the same order.

  // Returns the time of reading an element. The operand has these strides between rows, and between terms.
  static double reading_time(ptrdiff_t row_stride, ptrdiff_t term_stride) {
    if (row_stride == 1) return 0.25;
    return term_stride == 1 ? 0.35 : 4;
  }

  // Returns the time of packing all terms of an operand for `size` rows or columns, which are `stride` elements apart.
  double packing_time(size_t size, size_t operand, ptrdiff_t stride) const {
    constexpr double time_per_loop = 70;     // for each innermost loop over terms
    const double packed_elements = to_double(size) * term_count_;
    return time_per_loop * inner_loop_count_ +
           reading_time(stride, params_.sum_nest.stride[operand][0]) * packed_elements;
  }

  static double writing_time(const dimension& row, const dimension& column) {
    const bool is_row_major = row.out_stride != 1 && column.out_stride == 1;
    const bool is_contiguous = is_row_major && row.out_stride == static_cast<ptrdiff_t>(column.size);
    constexpr double time_per_column = 15;
    const double time_per_strided_element = is_row_major ? 1 : 10;
    const double time_per_element = row.out_stride == 1 ? 0.5 : time_per_strided_element;
    return time_per_column * (is_contiguous ? 1 : to_double(column.size)) +
           time_per_element * to_double(row.size * column.size);
  }

  // Return the time of a matrix product, with `gemm` or in tiles. Only one operand may vary along `row`, and only the
  // other one along `column`.
  double gemm_time(const dimension& row, const dimension& column) const {
    const size_t operand = row.a_stride != 0 ? 0 : 1;
    const ptrdiff_t row_stride = stride_of(row, operand);
    const double reading = reading_time(row_stride, params_.sum_nest.stride[operand][0]);
    const double rows = to_double(row.size), columns = to_double(column.size);
    const double vectors = to_double(ceil_div(row.size, 8) * column.size);
    if (term_count_ > max_small_k) return 250 + term_count_ * (reading * rows + 0.5 * columns + 0.2 * vectors);
    // `gemm` doesn't pack the operands of short sums. It then reads strided rows element by element.
    const double unpacked_reading = row_stride == 1 ? reading : std::max(reading, 0.85);
    return 25 + term_count_ * (unpacked_reading * rows + vectors);
  }
  double matrix_time(const dimension& row, const dimension& column) const {
    const size_t operand = row.a_stride != 0 ? 0 : 1, other_operand = 1 - operand;
    const ptrdiff_t row_stride = stride_of(row, operand);
    const double vectors = to_double(ceil_div(row.size, 8) * column.size);
    const double time = 0.3 * vectors * term_count_ + writing_time(row, column) +
                        packing_time(column.size, other_operand, stride_of(column, other_operand));
    if (column.size > 1) {
      const size_t tiles = ceil_div(row.size, max_tile_rows) * ceil_div(column.size, max_tile_columns);
      return time + 600 * to_double(tiles) + packing_time(row.size, operand, row_stride);
    }
    const double single_column_time = time + 250 * to_double(ceil_div(row.size, 2 * max_l1_rows));
    const bool reads_rows_in_place = row_stride == 1 && row.size > register_rows;
    if (reads_rows_in_place) return single_column_time + 0.1 * to_double(row.size) * term_count_;
    return single_column_time + packing_time(row.size, operand, row_stride);
  }

  // Returns the time of a single column of results, for which both operands may vary along `row`.
  double column_time(const dimension& row) const {
    const auto& [a_strides, b_strides] = params_.sum_nest.stride;
    const size_t terms = params_.sum_nest.run_count();
    const size_t loop_length = std::max<size_t>(params_.sum_nest.size[0], 1);  // a sum without dimensions has one term
    const size_t tiles = ceil_div(row.size, terms >= max_l1_rows ? max_l1_rows : max_tile_rows);
    const double time = 150 * to_double(tiles) + writing_time(row, {});
    const bool has_contiguous_terms = a_strides[0] == 1 && b_strides[0] == 1 && loop_length >= min_packed_terms;
    const bool has_contiguous_rows = row.a_stride == 1 || row.b_stride == 1;
    const bool sums_in_place = has_contiguous_terms || row.size < register_rows ||
                               (terms < min_packed_terms && !has_contiguous_rows);
    if (!sums_in_place)
      return time + packing_time(row.size, 0, row.a_stride) + packing_time(row.size, 1, row.b_stride) +
             0.3 * to_double(ceil_div(row.size, 8)) * term_count_;
    // Contiguous terms are multiplied in groups of 8, and the remaining ones one by one.
    const size_t single_terms = has_contiguous_terms ? loop_length % 8 : loop_length;
    const double time_per_row =
        to_double(single_terms) + (has_contiguous_terms ? 5 + 0.32 * to_double(loop_length - single_terms) : 0);
    return time + inner_loop_count_ * (70 + time_per_row * to_double(row.size));
  }

  // Converts n as a signed integer, which takes a single instruction.
  static double to_double(size_t n) { return static_cast<double>(static_cast<ptrdiff_t>(n)); }
  static ptrdiff_t stride_of(const dimension& d, size_t operand) { return operand == 0 ? d.a_stride : d.b_stride; }

  // A way to compute the results along a row, or in a matrix if there is a column.
  struct candidate {
    tile_dimensions dims;
    double time_per_result = std::numeric_limits<double>::infinity();
    bool is_matrix_product = false, uses_gemm = false;
  };

  // Chooses the dimensions and the kernels with the shortest estimated time for each result. If `is_matrix_product` is
  // already set, only considers matrix products.
  tile_dimensions choose_fastest_dimensions() {
    const loop_nest<2, 16>& sum_nest = params_.sum_nest;
    term_count_ = to_double(sum_nest.run_count());
    inner_loop_count_ = sum_nest.rank == 0 ? 1 : term_count_ / to_double(sum_nest.size[0]);
    candidate fastest;
    const auto consider = [&](const candidate& other) {
      if (other.time_per_result < fastest.time_per_result) fastest = other;
    };
    const auto consider_product = [&](const tile_dimensions& dims, const dimension& row, const dimension& column) {
      const double result_count = to_double(row.size * column.size);
      consider({.dims = dims, .time_per_result = matrix_time(row, column) / result_count, .is_matrix_product = true});
      if (!can_use_gemm(row, column)) return;
      consider({.dims = dims,
                .time_per_result = gemm_time(row, column) / result_count,
                .is_matrix_product = true,
                .uses_gemm = true});
    };
    const size_t rank = params_.output_nest.rank;
    for (size_t r = 0; r < rank; ++r) {
      const dimension row = output_dimension(params_, r);
      if (row.out_stride == 0) continue;
      if (!plan_.is_matrix_product)
        consider({.dims = {.row = r}, .time_per_result = column_time(row) / to_double(row.size)});
      const bool varies_in_one_operand = (row.a_stride == 0) != (row.b_stride == 0);
      if (!varies_in_one_operand) continue;
      consider_product({.row = r}, row, {});
      const size_t row_operand = row.a_stride != 0 ? 0 : 1;
      for (size_t c = 0; c < rank; ++c) {
        const dimension column = output_dimension(params_, c);
        const bool varies_in_other_operand =
            stride_of(column, row_operand) == 0 && stride_of(column, 1 - row_operand) != 0;
        if (column.out_stride != 0 && varies_in_other_operand) consider_product({.row = r, .column = c}, row, column);
      }
    }
    plan_.is_matrix_product = fastest.is_matrix_product;
    plan_.uses_gemm = fastest.uses_gemm;
    return fastest.dims;
  }

  bool does_only_b_vary(size_t output_dim) const { return params_.output_nest.stride[1][output_dim] == 0; }

  // Moves the row, the column, and dimensions with stride 0 from `output_nest` to the plan's own members. The others
  // stay, as `batch`. Removing a dimension moves the later ones forward, so dimension `original_index` is now at index
  // k.
  void split_output_nest(const tile_dimensions& dims) {
    const size_t original_rank = params_.output_nest.rank;
    size_t removed_count = 0;
    for (size_t original_index = 0; original_index < original_rank; ++original_index) {
      const size_t k = original_index - removed_count;
      const dimension d = output_dimension(params_, k);
      if (original_index == dims.row) plan_.row_dim = d;
      else if (original_index == dims.column) plan_.column_dim = d;
      else if (d.out_stride == 0) plan_.accumulation_nest.add_dimension(d.size, {d.a_stride, d.b_stride});
      else continue;
      params_.output_nest.remove_dimension(k);
      ++removed_count;
    }
  }

  // Sets `contiguous_dimension` and `terms_per_partial_sum` if transposed copies of the operands are worthwhile. This
  // is the case if the loops inside the contiguous dimension read so many terms, each from another cache line, that a
  // line is evicted before its next element is read.
  void choose_contiguous_sum_dimension() {
    const loop_nest<2, 16>& sum_nest = params_.sum_nest;
    const auto is_contiguous = [&](size_t k) { return sum_nest.stride[0][k] == 1 || sum_nest.stride[1][k] == 1; };
    size_t k = 0, inner_terms = 1;
    for (; k < sum_nest.rank && !is_contiguous(k); ++k) inner_terms *= sum_nest.size[k];
    const bool has_contiguous_dimension = k < sum_nest.rank;
    const bool evicts_lines = inner_terms >= lines_until_eviction;
    if (!has_contiguous_dimension || !evicts_lines || inner_terms > max_transposed_terms) return;
    plan_.contiguous_dimension = k;
    plan_.terms_per_partial_sum = inner_terms;
  }

  void swap_operands() {
    plan_.has_swapped_operands = true;
    std::swap(params_.a_type, params_.b_type);
    std::swap(params_.sum_nest.stride[0], params_.sum_nest.stride[1]);
    std::swap(params_.output_nest.stride[1], params_.output_nest.stride[2]);
  }

  contraction_plan& plan_;
  contraction_params& params_ = plan_.params;
  // Set by `choose_fastest_dimensions`: the number of terms in each sum, and of innermost loops over them.
  double term_count_ = 1, inner_loop_count_ = 1;
};

using tensor_offsets = std::array<ptrdiff_t, 3>;
using operand_offsets = std::array<ptrdiff_t, 2>;

// Some terms of the sums, in the innermost loop of `sum_nest`. Offsets and strides are in elements.
struct term_range {
  size_t count = 0;
  ptrdiff_t a_offset = 0, a_stride = 0;      // offset of the first term, and stride between terms
  ptrdiff_t b_offset = 0, b_stride = 0;

  term_range subrange(size_t first_term, size_t term_count) const {
    const auto skipped_terms = static_cast<ptrdiff_t>(first_term);
    return {.count = term_count,
            .a_offset = a_offset + skipped_terms * a_stride,
            .a_stride = a_stride,
            .b_offset = b_offset + skipped_terms * b_stride,
            .b_stride = b_stride};
  }
};

// Computes a tile of the output. Adds the terms of each sum in order.
class tile_computation {
 public:
  tile_computation(const contraction_plan& plan, void* out, const void* a, const void* b, const matrix_tile& tile)
      : plan_(plan), out_(out, plan.params.out_type, plan.row_dim.out_stride, plan.column_dim.out_stride),
        a_(const_cast<void*>(a), plan.params.a_type, 0, 0), b_(const_cast<void*>(b), plan.params.b_type, 0, 0),
        tile_(tile) {}

  // Computes the tile for one batch item, which is a position of the plan's `batch`.
  void compute_batch_item(const tensor_offsets& offset) {
    const matrix out = out_.offset_by(offset[0]);
    bool accumulate = plan_.params.accumulate;
    for_each_run(plan_.accumulation_nest, all_runs(plan_.accumulation_nest),
                 [&](const operand_offsets& accumulation_offset, size_t) {
                   compute_sums(offset[1] + accumulation_offset[0], offset[2] + accumulation_offset[1]);
                   write_results(out, accumulate);
                   accumulate = true;
                 });
  }

 private:
  // How the terms are read and multiplied.
  enum class strategy {
    row_dot_products,                        // one sum after another, in place
    unpacked_rows,                           // several sums at a time, in place
    outer_products,                          // a matrix product with a single column, which reads a in place
    packed_panels
  };

  // Returns how to add the terms, which are the products that make up each sum. `terms` are those of the innermost
  // loop, and all terms of a sum if `has_single_loop`.
  // - Matrix products use each element for many sums, so copying the operands to `packed_panels` pays off. With a
  //   single column, each element of a is used only once, so `outer_products` reads a in place.
  // - Others usually compute 8 sums at a time, which fill a register: in place if possible (`unpacked_rows`), else from
  //   `packed_panels`. With fewer rows, or if packing takes too long, `row_dot_products` computes sum after sum.
  strategy choose_strategy(const term_range& terms, bool has_single_loop) const {
    const dimension& row_dim = plan_.row_dim;
    if (plan_.is_matrix_product) {
      // The kernel loads the elements of adjacent rows together, so these must be contiguous, and more than a register
      // holds. Sums of `max_sum_terms` or more terms would have to be split, to limit rounding errors.
      const bool uses_outer_products = plan_.column_dim.size == 1 && row_dim.a_stride == 1 &&
                                       row_dim.size > register_rows &&
                                       plan_.params.sum_nest.run_count() < max_sum_terms;
      return uses_outer_products ? strategy::outer_products : strategy::packed_panels;
    }
    if (plan_.params.fp16_sums) return strategy::packed_panels;          // only its kernel rounds the sums to fp16
    if (tile_.height() < register_rows) return strategy::row_dot_products;
    // The kernel for dot products is fastest if the terms are contiguous. But it splits longer sums at other terms than
    // `packed_panels` does.
    const bool has_contiguous_rows_of_terms = terms.a_stride == 1 && terms.b_stride == 1 &&
                                              terms.count >= min_packed_terms &&
                                              plan_.params.sum_nest.run_count() < max_sum_terms;
    if (has_contiguous_rows_of_terms) return strategy::row_dot_products;
    // Packing is fast if it reads contiguous memory: the elements of all rows for a term, or the terms of a row if
    // there are at least `max_l1_rows` rows. Otherwise, it takes longer than it saves for sums of less than
    // `min_packed_terms` terms.
    const bool has_contiguous_rows = row_dim.a_stride == 1 || row_dim.b_stride == 1;
    const bool has_contiguous_terms = terms.a_stride == 1 && terms.b_stride == 1 && tile_.height() >= max_l1_rows;
    const bool is_short_sum = has_single_loop && terms.count < min_packed_terms;
    if (is_short_sum && !has_contiguous_rows && !has_contiguous_terms) return strategy::row_dot_products;
    return can_multiply_unpacked(plan_) ? strategy::unpacked_rows : strategy::packed_panels;
  }

  void clear_sums() {
    are_sums_initialized_ = true;
    for (size_t column = 0; column < tile_.width(); ++column)
      std::fill_n(buffers_.sums + column * tile_buffers::ldc, round_up(tile_.height(), 8), 0.0f);
  }

  // Computes the tile's sums, and stores them in `buffers_.sums`.
  void compute_sums(ptrdiff_t a_offset, ptrdiff_t b_offset) {
    term_count_ = 0;
    are_sums_initialized_ = false;
    are_totals_initialized_ = false;
    if (!plan_.is_matrix_product) clear_sums();          // matrix products initialize their sums themselves
    if (plan_.contiguous_dimension > 0) sum_transposed_terms(a_offset, b_offset);
    else add_all_terms(a_offset, b_offset);
    if (!are_sums_initialized_) clear_sums();            // there were no terms
    if (!are_totals_initialized_) return;
    add_sums_to_totals();
    std::copy_n(buffers_.totals, tile_.width() * tile_buffers::ldc, buffers_.sums);
  }

  // Computes the sums of the tile. A term is the product of an element of a and an element of b, which begin at
  // `a_offset` and `b_offset`.
  //
  // Adds the terms in the order of `sum_nest`. Its dimension 0 is the innermost loop, which is a `term_range`, and
  // for_each_run iterates over the other dimensions.
  void add_all_terms(ptrdiff_t a_offset, ptrdiff_t b_offset) {
    loop_nest outer_nest = plan_.params.sum_nest;
    // A sum without dimensions has a single term, or none if `remove_all_terms` has set the run length to 0.
    const size_t term_count = outer_nest.rank > 0 ? outer_nest.size[0] : outer_nest.run_length;
    term_range terms = {
        .count = term_count, .a_stride = outer_nest.stride[0][0], .b_stride = outer_nest.stride[1][0]};
    if (outer_nest.rank > 0) outer_nest.remove_dimension(0);
    const strategy term_strategy = choose_strategy(terms, outer_nest.rank == 0);
    packed_term_count_ = 0;
    for_each_run(outer_nest, all_runs(outer_nest), [&](const operand_offsets& outer_offset, size_t) {
      terms.a_offset = a_offset + outer_offset[0];
      terms.b_offset = b_offset + outer_offset[1];
      switch (term_strategy) {
        case strategy::row_dot_products: return add_row_dot_products(terms);
        case strategy::unpacked_rows: return add_unpacked_rows(terms);
        case strategy::outer_products: return add_outer_products(terms);
        case strategy::packed_panels: return add_packed_terms(terms);
      }
    });
    if (packed_term_count_ > 0) multiply_panels();
  }

  void add_row_dot_products(const term_range& terms) {
    const dimension& row_dim = plan_.row_dim;
    const auto add_products = kernels_.for_types[a_.type_index][b_.type_index].add_row_dot_products;
    const bool are_sums_empty = term_count_ == 0;
    const size_t added_terms = tile_.height() == 1 && are_sums_empty ? add_long_dot_product(terms) : 0;
    for (size_t first_term = added_terms; first_term < terms.count; first_term += max_sum_terms) {
      const term_range part = terms.subrange(first_term, std::min(terms.count - first_term, max_sum_terms));
      add_products(buffers_.sums, tile_.height(), tile_rows(a_, part.a_offset, row_dim.a_stride, part.a_stride),
                   tile_rows(b_, part.b_offset, row_dim.b_stride, part.b_stride), part.count);
      move_long_sums_to_totals(part.count);
    }
  }

  // Adds the terms of a single result in parts of `max_sum_terms`. Each part has its own sum, so up to eight parts are
  // computed at a time, as if they were rows. Returns the number of added terms, since less than a part may remain.
  size_t add_long_dot_product(const term_range& terms) {
    const auto add_products = kernels_.for_types[a_.type_index][b_.type_index].add_row_dot_products;
    constexpr auto part_length = static_cast<ptrdiff_t>(max_sum_terms);
    const size_t part_count = terms.count / max_sum_terms;
    for (size_t first_part = 0; first_part < part_count; first_part += 8) {
      const size_t n = std::min<size_t>(part_count - first_part, 8);
      const term_range parts = terms.subrange(first_part * max_sum_terms, n * max_sum_terms);
      strided_operand a = tile_rows(a_, parts.a_offset, plan_.row_dim.a_stride, parts.a_stride);
      strided_operand b = tile_rows(b_, parts.b_offset, plan_.row_dim.b_stride, parts.b_stride);
      a.row_stride = part_length * parts.a_stride;
      b.row_stride = part_length * parts.b_stride;
      float part_sums[8] = {};
      add_products(part_sums, n, a, b, max_sum_terms);
      for (size_t i = 0; i < n; ++i) {
        buffers_.sums[0] = part_sums[i];
        move_long_sums_to_totals(max_sum_terms);
      }
    }
    return part_count * max_sum_terms;
  }

  strided_operand tile_rows(const matrix& source, ptrdiff_t offset, ptrdiff_t row_stride, ptrdiff_t term_stride) const {
    const auto first_row = static_cast<ptrdiff_t>(tile_.rows.begin);
    return {.data = element_ptr(source, offset + first_row * row_stride),
            .row_stride = row_stride,
            .term_stride = term_stride};
  }

  // Computes a single result from transposed copies of the operands. Reading the terms in the order of the sum would
  // load each cache line again for each of its elements. So this copies the elements at up to 16 positions of the
  // contiguous dimension at a time, and stores them in the order of the sum.
  //
  // Example: a sum adds the columns of a row-major matrix, one after another. Then, 16 columns are copied at a time,
  // and each of them is contiguous in the copy. `add_columns` adds the products of their elements to the sum, column by
  // column.
  void sum_transposed_terms(ptrdiff_t a_offset, ptrdiff_t b_offset) {
    a_offset += static_cast<ptrdiff_t>(tile_.rows.begin) * plan_.row_dim.a_stride;
    b_offset += static_cast<ptrdiff_t>(tile_.rows.begin) * plan_.row_dim.b_stride;
    const size_t contiguous_dim = plan_.contiguous_dimension;
    const loop_nest<2, 16>& sum_nest = plan_.params.sum_nest;
    // `sum_nest` lists its dimensions from the innermost loop on. For example, it has the dimensions 0 to 3, and
    // dimension 2 is the contiguous one. Then `inner_nest` has dimension 1, `outer_nest` has dimension 3, and
    // `transpose_terms` iterates over dimension 0 itself. The contiguous dimension is never dimension 0, for which no
    // transposed copies are needed.
    loop_nest<2, 16> inner_nest, outer_nest;
    for (size_t k = 1; k < contiguous_dim; ++k)
      inner_nest.add_dimension(sum_nest.size[k], {sum_nest.stride[0][k], sum_nest.stride[1][k]});
    for (size_t k = contiguous_dim + 1; k < sum_nest.rank; ++k)
      outer_nest.add_dimension(sum_nest.size[k], {sum_nest.stride[0][k], sum_nest.stride[1][k]});

    // A column of the copies has the terms at one position of the contiguous dimension.
    const size_t max_columns = std::min<size_t>(std::size(buffers_.packed_a) / transposed_column_stride(), 16);
    for_each_run(outer_nest, all_runs(outer_nest), [&](const operand_offsets& outer_offset, size_t) {
      for (size_t first_column = 0; first_column < sum_nest.size[contiguous_dim]; first_column += max_columns) {
        const size_t column_count = std::min(max_columns, sum_nest.size[contiguous_dim] - first_column);
        const auto column_offset = [&](size_t operand) {
          return outer_offset[operand] +
                 static_cast<ptrdiff_t>(first_column) * sum_nest.stride[operand][contiguous_dim];
        };
        const matrix a =
            transpose_terms(a_.offset_by(a_offset + column_offset(0)), 0, inner_nest, column_count, buffers_.packed_a);
        const matrix b =
            transpose_terms(b_.offset_by(b_offset + column_offset(1)), 1, inner_nest, column_count, buffers_.packed_b);
        add_columns(a, b, column_count);
      }
    });
  }

  // Returns the stride of the transposed copies. If it were a power of two, all columns would share the same cache
  // sets. Packing writes full groups of 8 floats.
  size_t transposed_column_stride() const { return round_up(plan_.terms_per_partial_sum, 8) + 16; }

  // Copies the terms of an operand at some positions of the contiguous dimension to `buffer`. Returns a matrix with a
  // column for each position, which has the terms in the order of the sum. `source` begins with the first position, and
  // `inner_nest` has the loops between dimension 0 and the contiguous dimension.
  matrix transpose_terms(const matrix& source, size_t operand, const loop_nest<2, 16>& inner_nest, size_t column_count,
                         float* buffer) const {
    const loop_nest<2, 16>& sum_nest = plan_.params.sum_nest;
    const auto& stride = sum_nest.stride[operand];
    const bool is_broadcast = std::ranges::all_of(stride, [](ptrdiff_t s) { return s == 0; });
    if (is_broadcast) return source;                     // the only element is read in place
    float* out = buffer;
    for_each_run(inner_nest, all_runs(inner_nest), [&](const operand_offsets& offset, size_t) {
      // The rows of this matrix are the positions of dimension 0, and its columns those of the contiguous dimension.
      pack_matrix(
          with_strides(source, offset[operand], stride[0], stride[plan_.contiguous_dimension]),
          {.columns = column_count, .rows = sum_nest.size[0], .out = out, .out_stride = transposed_column_stride()});
      out += sum_nest.size[0];
    });
    return matrix(buffer, VELTDataTypeFloat32, 1, static_cast<ptrdiff_t>(transposed_column_stride()));
  }

  // Adds the products of all elements of some columns to a single sum.
  void add_columns(const matrix& a, const matrix& b, size_t column_count) {
    const auto add_products = kernels_.for_types[a.type_index][b.type_index].add_row_dot_products;
    const size_t row_length = plan_.terms_per_partial_sum;
    for (size_t column = 0; column < column_count; ++column) {
      const strided_operand a_column = {.data = a.element_ptr(0, column), .row_stride = 0, .term_stride = a.stride[0]};
      const strided_operand b_column = {.data = b.element_ptr(0, column), .row_stride = 0, .term_stride = b.stride[0]};
      add_products(buffers_.sums, 1, a_column, b_column, row_length);
      move_long_sums_to_totals(row_length);
    }
  }

  static const char* element_ptr(const matrix& m, ptrdiff_t offset) { return m.offset_by(offset).data; }

  // Returns a matrix with the given strides that starts `offset` elements after the start of m.
  static matrix with_strides(const matrix& m, ptrdiff_t offset, ptrdiff_t row_stride, ptrdiff_t column_stride) {
    matrix result = m.offset_by(offset);
    result.stride[0] = row_stride;
    result.stride[1] = column_stride;
    return result;
  }

  // Packs terms into the panels, and multiplies the panels whenever they are full.
  void add_packed_terms(const term_range& terms) {
    size_t next_term = 0;
    while (next_term < terms.count) {
      const size_t term_count = std::min(terms.count - next_term, max_panel_terms - packed_term_count_);
      pack_terms(terms.subrange(next_term, term_count));
      next_term += term_count;
      if (packed_term_count_ == max_panel_terms) multiply_panels();
    }
  }

  // Appends terms to the `packed_term_count_` terms that are already in the panels. A term is one of the products that
  // are added up to a result. For each term, packs the elements of all rows of the tile, from both operands. In a
  // matrix product, b doesn't vary along the rows, so its elements are packed for all columns instead. Each operand has
  // one stride from row to row, and another one from term to term.
  void pack_terms(const term_range& terms) {
    append_rows(a_, terms.a_offset, plan_.row_dim.a_stride, terms.a_stride, terms.count, buffers_.packed_a);
    if (plan_.is_matrix_product) {
      const matrix b = with_strides(b_, terms.b_offset, terms.b_stride, plan_.column_dim.b_stride);
      pack_matrix(b.submatrix(0, tile_.columns.begin), {.columns = tile_.width(),
                                                        .rows = terms.count,
                                                        .out = buffers_.packed_b + packed_term_count_,
                                                        .out_stride = k_block_size});
    } else {
      append_rows(b_, terms.b_offset, plan_.row_dim.b_stride, terms.b_stride, terms.count, buffers_.packed_b);
    }
    packed_term_count_ += terms.count;
  }

  // Packs terms of the tile's rows behind the `packed_term_count_` terms that are already in `panel`. The elements of
  // all rows are contiguous for each term.
  void append_rows(const matrix& source, ptrdiff_t offset, ptrdiff_t row_stride, ptrdiff_t term_stride,
                   size_t term_count, float* panel) const {
    const matrix rows = with_strides(source, offset, row_stride, term_stride).submatrix(tile_.rows.begin, 0);
    // Matrix products need rows in micropanels.
    const size_t out_stride = plan_.is_matrix_product ? micropanel_rows : round_up(tile_.height(), 8);
    const size_t out_micropanel_stride = plan_.is_matrix_product ? micropanel_stride : micropanel_rows;
    pack_matrix(rows, {.columns = term_count,
                       .rows = tile_.height(),
                       .out = panel + packed_term_count_ * out_stride,
                       .out_stride = out_stride,
                       .out_micropanel_stride = out_micropanel_stride});
  }

  // For each term, multiplies contiguous elements of a, one for each row of the tile, by a single element of b, and
  // adds the products to the sums. Reads a in place, and packs the elements of b.
  void add_outer_products(const term_range& terms) {
    for (size_t first_term = 0; first_term < terms.count; first_term += max_panel_terms) {
      const term_range part = terms.subrange(first_term, std::min(terms.count - first_term, max_panel_terms));
      pack_matrix(with_strides(b_, part.b_offset, part.b_stride, 0),
                  {.columns = 1, .rows = part.count, .out = buffers_.packed_b, .out_stride = k_block_size});
      const gemm_block block = {
          .m = tile_.height(),
          .n = 1,
          .k = part.count,
          .b = buffers_.packed_b,
          .output = gemm_output::partial_sums(buffers_.sums, {.accumulate = are_sums_initialized_})};
      const char* const a = element_ptr(a_, part.a_offset + static_cast<ptrdiff_t>(tile_.rows.begin));
      gemm_.element_kernels[a_.type_index].add_outer_products({{block, a, part.a_stride}});
      are_sums_initialized_ = true;
      move_long_sums_to_totals(part.count);
    }
  }

  // For each term, multiplies a contiguous row of a by one of b, element by element, and adds the products to the sums.
  // Both are read in place. Element i of the rows belongs to sum i.
  void add_unpacked_rows(const term_range& terms) {
    const auto first_row = static_cast<ptrdiff_t>(tile_.rows.begin);
    const auto* const a = reinterpret_cast<const float*>(element_ptr(a_, terms.a_offset + first_row));
    const auto* const b = reinterpret_cast<const float*>(element_ptr(b_, terms.b_offset + first_row));
    const auto term_stride = static_cast<size_t>(terms.a_stride);      // the same for both operands
    // Limits how many memory pages are in use at a time: each term may be in another page, and the TLB has few entries.
    constexpr size_t max_terms = 16;
    for (size_t first_term = 0; first_term < terms.count; first_term += max_terms) {
      const size_t offset = first_term * term_stride;
      const size_t term_count = std::min(terms.count - first_term, max_terms);
      kernels_.multiply_accumulate(buffers_.sums, a + offset, b + offset, term_count, term_stride, tile_.height());
    }
    move_long_sums_to_totals(terms.count);
  }

  // Adds the products of all packed terms to the sums, and empties the panels. `move_long_sums_to_totals` counts the
  // terms, and splits long fp32 sums to limit rounding errors.
  void multiply_panels() {
    const size_t padded_rows = round_up(tile_.height(), 8);  // kernels process full groups of 8 rows
    if (plan_.is_matrix_product) {
      const auto output = gemm_output::partial_sums(buffers_.sums, {.ldc = tile_buffers::ldc,
                                                                    .accumulate = are_sums_initialized_});
      const gemm_block block = {
          .m = padded_rows, .n = tile_.width(), .k = packed_term_count_, .b = buffers_.packed_b, .output = output};
      gemm_.accumulate_panel_product({block, buffers_.packed_a});
      are_sums_initialized_ = true;
    } else {
      // The tile has a single column. Adds to its sums, which `compute_sums` has initialized.
      const multiply_accumulate_kernel multiply_accumulate =
          plan_.params.fp16_sums ? kernels_.multiply_accumulate_fp16 : kernels_.multiply_accumulate;
      const size_t term_stride = padded_rows;              // in the panels
      multiply_accumulate(buffers_.sums, buffers_.packed_a, buffers_.packed_b, packed_term_count_, term_stride,
                          tile_.height());
    }
    move_long_sums_to_totals(packed_term_count_);
    packed_term_count_ = 0;
  }

  // Counts the terms that were added to the sums. Long fp32 sums are split: after `max_sum_terms` terms, the sums are
  // added to the totals, and begin again with 0.
  void move_long_sums_to_totals(size_t added_terms) {
    term_count_ += added_terms;
    if (term_count_ >= max_sum_terms && !plan_.params.fp16_sums) add_sums_to_totals();
  }
  void add_sums_to_totals() {
    const size_t value_count = tile_.width() * tile_buffers::ldc;
    if (!are_totals_initialized_) std::fill_n(buffers_.totals, value_count, 0.0f);
    for (size_t i = 0; i < value_count; ++i) buffers_.totals[i] += buffers_.sums[i];
    std::fill_n(buffers_.sums, value_count, 0.0f);
    term_count_ = 0;
    are_totals_initialized_ = true;
  }

  // Stores the sums in the output, multiplied by alpha. If `accumulate` is set, adds them to the old values, which are
  // first copied to a free buffer. At the start, `buffers_.totals` is free, since the totals were already copied to the
  // sums.
  void write_results(const matrix& out, bool accumulate) {
    const matrix out_tile = out.submatrix(tile_.rows.begin, tile_.columns.begin);
    const size_t height = tile_.height(), width = tile_.width();
    if (out_tile.stride[1] != 1) {
      float* const old_value_buffer = buffers_.totals;
      for (size_t column = 0; column < width; ++column)
        write_column_of_results(out_tile, column, height, buffers_.sums + column * tile_buffers::ldc, old_value_buffer,
                                accumulate);
      return;
    }
    // The output is row-major: transposes the sums, which are column-major, and writes them row by row, or all at once.
    // The transposed copy replaces the totals. Afterwards, the buffer of the sums is free. Packing writes full groups of
    // 8 floats, which only short rows may overwrite.
    const matrix sums(buffers_.sums, VELTDataTypeFloat32, tile_buffers::ldc, 1);
    float* const rows_of_sums = buffers_.totals;
    const size_t row_stride = width <= 8 ? width : round_up(width, 8);
    pack_matrix(sums, {.columns = height, .rows = width, .out = rows_of_sums, .out_stride = row_stride});
    float* const old_value_buffer = buffers_.sums;
    const matrix rows = out_tile.transposed();
    const bool is_contiguous = rows.stride[1] == static_cast<ptrdiff_t>(width) && row_stride == width;
    const size_t run_length = is_contiguous ? width * height : width, run_count = is_contiguous ? 1 : height;
    for (size_t run = 0; run < run_count; ++run)
      write_column_of_results(rows, run, run_length, rows_of_sums + run * row_stride, old_value_buffer, accumulate);
  }

  // Finishes n sums, and stores them in a column of `out`. `old_values` is a buffer for n values.
  void write_column_of_results(const matrix& out, size_t column, size_t n, float* sums, float* old_values,
                               bool accumulate) const {
    const float alpha = plan_.params.fp16_sums ? to_float(to_half(plan_.params.alpha)) : plan_.params.alpha;
    if (accumulate) read_column(out, {.column = column, .length = n}, old_values);
    epilogue_.scale_and_add_bias(sums, alpha, accumulate ? old_values : nullptr, n);
    write_column(out, {.column = column, .length = n}, sums);
  }

  const gemm_kernels& gemm_ = select_kernels_for_cpu(gemm_table);
  const contraction_kernels& kernels_ = select_kernels_for_cpu(contraction_table);
  const fully_connected_kernels& epilogue_ = select_kernels_for_cpu(fully_connected_table);
  tile_buffers& buffers_ = thread_scratch<tile_buffers>();
  const contraction_plan& plan_;
  const matrix out_, a_, b_;
  const matrix_tile tile_;
  size_t term_count_ = 0;                    // terms in `buffers_.sums`
  size_t packed_term_count_ = 0;             // terms in the panels
  bool are_sums_initialized_ = false, are_totals_initialized_ = false;
};

// Computes a contraction as one or more matrix products, whose results are added up in `out`. `row_dim` and
// `column_dim` of the plan are the rows and columns of the output, and `inner_dim` is the dimension over which each
// product sums. There is a product for each position of the remaining summed dimensions (`sum_nest`), and of the output
// dimensions with stride 0 (`accumulation_nest`), whose results belong to the same elements. The first product replaces
// the output, unless `accumulate` is set.
int multiply_matrices(const contraction_plan& plan, void* out, const void* a, const void* b, size_t threads) {
  const contraction_params& params = plan.params;
  const dimension &rows = plan.row_dim, &columns = plan.column_dim, &inner = plan.inner_dim;
  view a_matrix = matrix_view(a, params.a_type, rows.size, inner.size, rows.a_stride, inner.a_stride),
       b_matrix = matrix_view(b, params.b_type, inner.size, columns.size, inner.b_stride, columns.b_stride);
  const view output_matrix =
      matrix_view(out, params.out_type, rows.size, columns.size, rows.out_stride, columns.out_stride);
  const bool is_single_product = params.sum_nest.run_count() == 1 && plan.accumulation_nest.run_count() == 1;
  if (params.matrix_dims && params.matrix_dims->is_fully_connected && is_single_product) {
    // Callers only set `is_fully_connected` if alpha is 1 and `accumulate` is false. Each row of a has the weights of a
    // neuron, and each column of b is a row of input.
    static constexpr view no_bias;
    const VELTActivation no_activation = {};
    return fully_connected_batch(b_matrix, transposed(a_matrix), no_bias, output_matrix, no_activation, plan.batch(),
                                 threads);
  }
  bool accumulate = params.accumulate;
  const auto add_product = [&](ptrdiff_t a_offset, ptrdiff_t b_offset) {
    a_matrix.data = element_ptr(a, params.a_type, a_offset);
    b_matrix.data = element_ptr(b, params.b_type, b_offset);
    const float beta = accumulate ? 1 : 0;
    accumulate = true;
    return gemm(a_matrix, b_matrix, output_matrix,
                {.alpha = params.alpha,
                 .beta = beta,
                 .batch = &plan.batch(),
                 .in_order = !params.matrix_dims,
                 .threads = threads});
  };
  int status = 0;
  for_each_run(plan.accumulation_nest, all_runs(plan.accumulation_nest), [&](const operand_offsets& outer, size_t) {
    for_each_run(params.sum_nest, all_runs(params.sum_nest), [&](const operand_offsets& inner_offset, size_t) {
      if (status == 0) status = add_product(outer[0] + inner_offset[0], outer[1] + inner_offset[1]);
    });
  });
  return status;
}

// Splits the output into chunks, which threads compute. A chunk is a tile of the output, for some batch items.
class output_partition {
 public:
  output_partition(const contraction_plan& plan, size_t threads)
      : rows_(plan.row_dim.size), columns_(plan.column_dim.size), batch_count_(plan.batch().run_count()),
        tile_rows_(plan.contiguous_dimension > 0 ? 1 : std::min(rows_, rows_per_tile(plan))),
        tile_columns_(std::min(columns_, threads == 1 ? max_tile_columns : max_tile_columns / 2)),
        tiles_per_column_(ceil_div(rows_, tile_rows_)),
        tiles_per_matrix_(tiles_per_column_ * ceil_div(columns_, tile_columns_)) {
    const size_t sums_per_item = rows_ * columns_ * plan.accumulation_nest.run_count();
    macs_per_item_ = std::max<size_t>(sums_per_item * plan.params.sum_nest.run_count(), 1);
    constexpr size_t min_chunk_macs = 1 << 13;       // minimum work of a thread, in multiply-accumulates
    items_per_chunk_ = std::clamp<size_t>(min_chunk_macs / macs_per_item_, 1, batch_count_);
  }

  size_t chunk_count() const { return tiles_per_matrix_ * ceil_div(batch_count_, items_per_chunk_); }
  matrix_tile tile(size_t chunk) const {
    const size_t first_row = chunk % tiles_per_column_ * tile_rows_;
    const size_t first_column = chunk % tiles_per_matrix_ / tiles_per_column_ * tile_columns_;
    return {.rows = {first_row, std::min(first_row + tile_rows_, rows_)},
            .columns = {first_column, std::min(first_column + tile_columns_, columns_)}};
  }
  range batch_items(size_t chunk) const {
    const size_t first_item = chunk / tiles_per_matrix_ * items_per_chunk_;
    return {first_item, std::min(first_item + items_per_chunk_, batch_count_)};
  }

  bool is_worth_several_threads() const {
    constexpr size_t min_parallel_macs = 1 << 16;    // with fewer, waking threads takes longer than it saves
    return macs_per_item_ * batch_count_ >= min_parallel_macs;
  }

 private:
  size_t rows_, columns_, batch_count_;              // size of the output
  size_t tile_rows_, tile_columns_;
  size_t tiles_per_column_, tiles_per_matrix_;
  size_t macs_per_item_, items_per_chunk_;           // multiply-accumulates, and batch items
};

// Computes all tiles of the output for all batch items.
void compute_tiles(const contraction_plan& plan, void* out, const void* a, const void* b, size_t threads) {
  const output_partition partition(plan, threads);
  const auto compute_chunk = [&](size_t chunk, size_t) {
    tile_computation tile(plan, out, a, b, partition.tile(chunk));
    // Each run of a batch is a single item.
    for_each_run(plan.batch(), partition.batch_items(chunk),
                 [&](const tensor_offsets& offset, size_t) { tile.compute_batch_item(offset); });
  };
  const size_t max_threads = partition.is_worth_several_threads() ? resolve_thread_count(threads) : 1;
  parallel_apply(partition.chunk_count(), max_threads, compute_chunk);
}

// Moves output dimensions with stride 0 to `sum_nest`. All positions along such a dimension are added to the same
// element, whose terms then form a single sum. Otherwise, the result of each position would be rounded before it is
// added, and 16-bit results would stop growing. fp32 results don't lose precision that way, but short separate sums are
// slower. So for fp32 results, dimensions are only moved if sums have fewer than 8 terms.
void merge_accumulation_into_sums(contraction_params& params) {
  if (params.fp16_sums || (params.out_type == VELTDataTypeFloat32 && params.sum_nest.run_count() >= min_packed_terms))
    return;
  for (size_t k = params.output_nest.rank; k-- > 0;) {
    if (params.output_nest.stride[0][k] != 0 || params.output_nest.size[k] == 1) continue;
    params.sum_nest.add_dimension(params.output_nest.size[k],
                                  {params.output_nest.stride[1][k], params.output_nest.stride[2][k]});
    params.output_nest.remove_dimension(k);
    params.matrix_dims.reset();
  }
}

// Removes all terms of the sums. If `accumulate` is set, the results keep their values. Otherwise, they become 0. Also
// removes the dimensions in which the output has stride 0. There is nothing to sum along them, but they may be so large
// that a loop over them would take long.
void remove_all_terms(contraction_params& params) {
  for (size_t k = params.output_nest.rank; k-- > 0;)
    if (params.output_nest.stride[0][k] == 0) params.output_nest.remove_dimension(k);
  params.sum_nest = {.run_length = 0};
  params.matrix_dims.reset();
}

}  // namespace

// Chooses the loops for out = sum of a * b, with one sum for each position of `output_nest`, over all positions of
// `sum_nest`. If the output has stride 0 in a dimension, the results along it are added to the same elements.
// `merge_accumulation_into_sums` turns such dimensions into summed ones if this is more exact or faster.
contraction_plan plan_contraction(const contraction_params& original_params) {
  contraction_plan plan{.params = original_params};
  contraction_params& params = plan.params;
  for (const VELTDataType type : {params.out_type, params.a_type, params.b_type})
    if (!is_gemm_float(gemm_type_index(type))) return plan;
  plan.is_supported = true;
  // Dimensions of size 0 leave either no results, or no terms to add to the results.
  const auto sum_sizes = std::span(params.sum_nest.size).first(params.sum_nest.rank);
  bool has_terms = std::ranges::find(sum_sizes, 0) == sum_sizes.end();
  for (size_t k = 0; k < params.output_nest.rank; ++k) {
    if (params.output_nest.size[k] != 0) continue;
    // Along an output dimension with stride 0, all results are added to the same element. If its size is 0, the element
    // exists, but nothing is added to it.
    const bool adds_to_same_element = params.output_nest.stride[0][k] == 0;
    if (!adds_to_same_element) return plan;      // the output is empty
    has_terms = false;
  }
  plan.has_results = true;
  if (!has_terms) remove_all_terms(params);
  else merge_accumulation_into_sums(params);
  contraction_planner(plan).choose_loops();
  return plan;
}

int contract(const contraction_plan& plan, void* out, const void* a, const void* b, size_t threads) {
  if (!plan.is_supported) return -1;
  if (!plan.has_results) return 0;
  if (plan.has_swapped_operands) std::swap(a, b);
  if (plan.uses_gemm) return multiply_matrices(plan, out, a, b, threads);
  compute_tiles(plan, out, a, b, threads);
  return 0;
}

// Returns the dot product of two contiguous vectors with n elements, or NaN if their types aren't supported. Vectors
// with more than 2^20 elements are split, and their partial results are added.
float dot_product(size_t n, VELTDataType a_type, const void* a, VELTDataType b_type, const void* b) {
  const size_t a_type_index = gemm_type_index(a_type), b_type_index = gemm_type_index(b_type);
  if (!is_gemm_float(a_type_index) || !is_gemm_float(b_type_index)) return std::numeric_limits<float>::quiet_NaN();
  constexpr size_t max_terms_per_sum = 1 << 20;      // a longer fp32 sum would stop growing
  const dot_product_kernel kernel =
      select_kernels_for_cpu(contraction_table).for_types[a_type_index][b_type_index].dot_product;
  float sum = 0;
  for (; n > max_terms_per_sum; n -= max_terms_per_sum) {
    sum += kernel(a, b, max_terms_per_sum);
    a = static_cast<const char*>(a) + max_terms_per_sum * element_bytes(a_type);
    b = static_cast<const char*>(b) + max_terms_per_sum * element_bytes(b_type);
  }
  return sum + kernel(a, b, n);
}

}  // namespace velt
