#include "kernels/contraction/contraction_kernels.h"
#include "kernels/contraction/contraction_tile.h"
#include "kernels/gemm/gemm.h"

#include <algorithm>
#include <limits>
#include <span>
#include <utility>

namespace velt {
namespace {

using dimension = contraction_dimension;

constexpr size_t no_dimension = SIZE_MAX;
constexpr size_t min_separate_terms = 8;             // shorter sums take longer if they are computed separately

dimension output_dimension(const contraction_params& params, size_t k) {
  const loop_nest<3>& nest = params.output_nest;
  return {.size = nest.size[k],
          .out_stride = nest.stride[0][k],
          .a_stride = nest.stride[1][k],
          .b_stride = nest.stride[2][k]};
}

bool varies_only_in_a(const dimension& d) { return d.a_stride != 0 && d.b_stride == 0; }
bool varies_only_in_b(const dimension& d) { return d.b_stride != 0 && d.a_stride == 0; }

// Returns the longest of the output dimensions for which is_candidate(dimension) is true, or `no_dimension`.
template <class F> size_t find_longest_output_dimension(const contraction_params& params, F is_candidate) {
  size_t longest = no_dimension;
  for (size_t k = 0; k < params.output_nest.rank; ++k) {
    const dimension d = output_dimension(params, k);
    if (d.out_stride == 0 || !is_candidate(d)) continue;
    if (longest == no_dimension || d.size > params.output_nest.size[longest]) longest = k;
  }
  return longest;
}
template <class F> bool has_output_dimension(const contraction_params& params, F is_candidate) {
  return find_longest_output_dimension(params, is_candidate) != no_dimension;
}

// Chooses the loops that compute a contraction, which must have results. The plan has only its parameters at first.
class contraction_planner {
 public:
  explicit contraction_planner(contraction_plan& unfinished_plan) : plan_(unfinished_plan) {}

  void choose_loops() {
    if (params_.matrix_dims) {
      use_described_product(*params_.matrix_dims);
      return;
    }
    remove_unit_dimensions(params_.output_nest);
    merge_dimensions(params_.output_nest);
    remove_unit_dimensions(params_.sum_nest);
    merge_dimensions(params_.sum_nest);
    plan_.has_long_sums = !params_.fp16_sums && params_.sum_nest.run_count() >= min_split_terms;
    const candidate loops = choose_candidate();
    if (loops.column != no_dimension || loops.uses_gemm) put_rows_in_a(loops.row);
    split_output_nest(loops.row, loops.column);
    if (!loops.uses_gemm) return;
    plan_.uses_gemm = true;
    if (params_.sum_nest.rank > 0) return move_to_inner_dimension(0);
    // Each result is a single product. `gemm` reads the operands fastest with these strides.
    plan_.inner_dim = {.size = 1, .a_stride = static_cast<ptrdiff_t>(plan_.row_dim.size), .b_stride = 1};
  }

 private:
  // A way to compute the results: along `row`, or in a matrix if there is a column. Both are dimensions of
  // `output_nest`.
  struct candidate {
    size_t row = no_dimension, column = no_dimension;
    bool uses_gemm = false;
    double time_per_result = std::numeric_limits<double>::infinity();
  };

  // Uses `gemm` for the matrix product that the caller describes.
  void use_described_product(const matrix_dimensions& dims) {
    plan_.uses_gemm = true;
    put_rows_in_a(dims.row);
    move_to_inner_dimension(dims.inner);
    split_output_nest(dims.row, dims.column);
  }

  // Chooses how the results are computed, and sets the members of the plan that determine where long sums are split.
  candidate choose_candidate() {
    const bool has_rows = has_output_dimension(params_, varies_only_in_a);
    const bool has_columns = has_output_dimension(params_, varies_only_in_b);
    const bool has_contiguous_operand =
        has_output_dimension(params_, [](const dimension& d) { return d.a_stride == 1 || d.b_stride == 1; });
    if (!(has_rows && has_columns) && !has_contiguous_operand) choose_contiguous_sum_dimension();
    if (plan_.contiguous_dimension != 0) return {.row = find_contiguous_output()};
    if (!plan_.has_long_sums || is_long_matrix_product(has_rows, has_columns)) return find_fastest_candidate();
    plan_.splits_few_sums_after_loops = true;
    const size_t row =
        find_longest_output_dimension(params_, [&](const dimension& d) { return is_long_contiguous_operand(d); });
    return {.row = row != no_dimension ? row : find_contiguous_output()};
  }

  // Whether a contraction with long sums counts as a matrix product. In matrix products, long sums are split at other
  // terms than in other contractions. So results depend on this condition, and estimated times must not decide it.
  bool is_long_matrix_product(bool has_rows, bool has_columns) const {
    if (has_rows && has_columns) return true;
    const bool has_common_row = has_output_dimension(
        params_, [&](const dimension& d) { return is_long_contiguous_operand(d) && d.a_stride == d.b_stride; });
    return (has_rows || has_columns) && !has_common_row;
  }

  // Returns the longest dimension along which the output is contiguous. If there is none, returns the longest one.
  size_t find_contiguous_output() const {
    const size_t row = find_longest_output_dimension(params_, [](const dimension& d) { return d.out_stride == 1; });
    return row != no_dimension ? row : find_longest_output_dimension(params_, [](const dimension&) { return true; });
  }

  // Whether an operand that is read for each term is contiguous along an output dimension of more than 8 elements.
  bool is_long_contiguous_operand(const dimension& d) const {
    const auto is_summed = [&](size_t operand) {
      return std::ranges::any_of(params_.sum_nest.stride[operand], [](ptrdiff_t stride) { return stride != 0; });
    };
    return d.size > 8 && ((d.a_stride == 1 && is_summed(0)) || (d.b_stride == 1 && is_summed(1)));
  }

  // --- Estimated times ----------------------------------------------------------------------------------------------
  //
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
    const double time_per_strided_element = is_row_major ? 1 : 2;
    const double time_per_element = row.out_stride == 1 ? 0.5 : time_per_strided_element;
    return time_per_column * (is_contiguous ? 1 : to_double(column.size)) +
           time_per_element * to_double(row.size * column.size);
  }

  // Returns the time of a matrix product that `gemm` computes. Only one operand may vary along `row`, and only the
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
  // Returns the time of a matrix product that is computed in tiles. `column` has several elements.
  double tiled_product_time(const dimension& row, const dimension& column) const {
    const size_t operand = row.a_stride != 0 ? 0 : 1, other_operand = 1 - operand;
    const double vectors = to_double(ceil_div(row.size, 8) * column.size);
    const size_t tiles = ceil_div(row.size, max_tile_rows) * ceil_div(column.size, max_tile_columns);
    return 0.3 * vectors * term_count_ + writing_time(row, column) + 600 * to_double(tiles) +
           packing_time(column.size, other_operand, stride_of(column, other_operand)) +
           packing_time(row.size, operand, stride_of(row, operand));
  }

  // Returns the time of a single column of results, for which both operands may vary along `row`.
  double column_time(const dimension& row) const {
    const auto& [a_strides, b_strides] = params_.sum_nest.stride;
    const summed_operand a = {.sum_stride = row.a_stride, .term_stride = a_strides[0]};
    const summed_operand b = {.sum_stride = row.b_stride, .term_stride = b_strides[0]};
    const double time = 100 + writing_time(row, {});
    const double vector_macs = to_double(ceil_div(row.size, 8)) * term_count_;
    const size_t loop_length = params_.sum_nest.size[0];
    const double block_terms = to_double(std::max<size_t>(loop_length, 8));      // shorter loops take as long
    switch (choose_sum_method(row.size, a, b, loop_length)) {
      case sum_method::adjacent_elements: return time + 1.5 * vector_macs;
      case sum_method::transposed_terms: return time + 2.5 * vector_macs * block_terms / to_double(loop_length);
      default: return time + 1.2 * to_double(row.size) * term_count_;
    }
  }

  // Converts n as a signed integer, which takes a single instruction.
  static double to_double(size_t n) { return static_cast<double>(static_cast<ptrdiff_t>(n)); }
  static ptrdiff_t stride_of(const dimension& d, size_t operand) { return operand == 0 ? d.a_stride : d.b_stride; }

  // Returns the candidate with the shortest estimated time for each result.
  candidate find_fastest_candidate() {
    const loop_nest<2, 16>& sum_nest = params_.sum_nest;
    term_count_ = to_double(sum_nest.run_count());
    inner_loop_count_ = sum_nest.rank == 0 ? 1 : term_count_ / to_double(sum_nest.size[0]);
    candidate fastest;
    const auto consider = [&](candidate other, double time, size_t result_count) {
      other.time_per_result = time / to_double(result_count);
      if (other.time_per_result < fastest.time_per_result) fastest = other;
    };
    constexpr dimension single_column;
    const size_t rank = params_.output_nest.rank;
    for (size_t r = 0; r < rank; ++r) {
      const dimension row = output_dimension(params_, r);
      if (row.out_stride == 0) continue;
      consider({.row = r}, column_time(row), row.size);
      const bool varies_in_one_operand = varies_only_in_a(row) || varies_only_in_b(row);
      if (!varies_in_one_operand || params_.fp16_sums) continue;     // matrix products don't round their sums to fp16
      if (can_use_gemm(row, single_column))
        consider({.row = r, .uses_gemm = true}, gemm_time(row, single_column), row.size);
      for (size_t c = 0; c < rank; ++c) {
        const dimension column = output_dimension(params_, c);
        const bool varies_only_in_other_operand =
            varies_only_in_a(row) ? varies_only_in_b(column) : varies_only_in_a(column);
        if (column.out_stride == 0 || !varies_only_in_other_operand) continue;
        const size_t result_count = row.size * column.size;
        consider({.row = r, .column = c}, tiled_product_time(row, column), result_count);
        if (can_use_gemm(row, column))
          consider({.row = r, .column = c, .uses_gemm = true}, gemm_time(row, column), result_count);
      }
    }
    return fastest;
  }

  // Whether `gemm` can compute the sums, and adds their terms in the same order.
  bool can_use_gemm(const dimension& row, const dimension& column) const {
    const loop_nest<2, 16>& sum_nest = params_.sum_nest;
    const bool has_fp32_operands = params_.out_type == VELTDataTypeFloat32 && params_.a_type == VELTDataTypeFloat32 &&
                                   params_.b_type == VELTDataTypeFloat32;
    return sum_nest.rank <= 1 && sum_nest.run_count() > 0 && !params_.fp16_sums && params_.alpha == 1 &&
           row.out_stride == 1 && can_add_in_order(row.size, column.size, sum_nest.run_count(), has_fp32_operands);
  }

  // Moves the row, the column, and dimensions with stride 0 from `output_nest` to the plan's own members. The others
  // stay, as `batch`. Removing a dimension moves the later ones forward, so dimension `original_index` is now at index
  // k.
  void split_output_nest(size_t row, size_t column) {
    const size_t original_rank = params_.output_nest.rank;
    size_t removed_count = 0;
    for (size_t original_index = 0; original_index < original_rank; ++original_index) {
      const size_t k = original_index - removed_count;
      const dimension d = output_dimension(params_, k);
      if (original_index == row) plan_.row_dim = d;
      else if (original_index == column) plan_.column_dim = d;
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
    if (params_.fp16_sums) return;           // the copies are fp32, and the kernel for fp16 sums only reads fp16
    const loop_nest<2, 16>& sum_nest = params_.sum_nest;
    const auto is_contiguous = [&](size_t k) { return sum_nest.stride[0][k] == 1 || sum_nest.stride[1][k] == 1; };
    size_t k = 0, inner_terms = 1;
    for (; k < sum_nest.rank && !is_contiguous(k); ++k) inner_terms *= sum_nest.size[k];
    const bool has_contiguous_dimension = k < sum_nest.rank;
    if (!has_contiguous_dimension || inner_terms < lines_until_eviction() || inner_terms > max_transposed_terms) return;
    plan_.contiguous_dimension = k;
    plan_.terms_per_partial_sum = inner_terms;
  }

  // Returns how many other cache lines of both operands can be loaded between two uses of a line. Results of long sums
  // depend on this number, since transposed copies split them at other terms.
  size_t lines_until_eviction() const {
    const auto& [a_strides, b_strides] = params_.sum_nest.stride;
    const bool has_cache_conflicts = a_strides[0] % 256 == 0 || b_strides[0] % 256 == 0;
    return plan_.has_long_sums || has_cache_conflicts ? 64 : 256;
  }

  // Moves a summed dimension from `sum_nest` to `inner_dim` of the plan.
  void move_to_inner_dimension(size_t k) {
    const loop_nest<2, 16>& sum_nest = params_.sum_nest;
    plan_.inner_dim = {.size = sum_nest.size[k], .a_stride = sum_nest.stride[0][k], .b_stride = sum_nest.stride[1][k]};
    params_.sum_nest.remove_dimension(k);
  }

  // Swaps the operands if only b varies along the rows of a matrix product.
  void put_rows_in_a(size_t row) {
    if (output_dimension(params_, row).a_stride != 0) return;
    plan_.has_swapped_operands = true;
    std::swap(params_.a_type, params_.b_type);
    std::swap(params_.sum_nest.stride[0], params_.sum_nest.stride[1]);
    std::swap(params_.output_nest.stride[1], params_.output_nest.stride[2]);
  }

  contraction_plan& plan_;
  contraction_params& params_ = plan_.params;
  // Set by `find_fastest_candidate`: the number of terms in each sum, and of innermost loops over them.
  double term_count_ = 1, inner_loop_count_ = 1;
};

// Moves output dimensions with stride 0 to `sum_nest`. All positions along such a dimension are added to the same
// element, whose terms then form a single sum. Otherwise, the result of each position would be rounded before it is
// added, and 16-bit results would stop growing. fp32 results don't lose precision that way, but short separate sums are
// slower. So for fp32 results, dimensions are only moved if sums have fewer than 8 terms.
void merge_accumulation_into_sums(contraction_params& params) {
  if (params.fp16_sums || (params.out_type == VELTDataTypeFloat32 && params.sum_nest.run_count() >= min_separate_terms))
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

}  // namespace velt
