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

// A dimension of the output: its size, and its stride in each tensor in elements.
struct dimension {
  size_t size = 1;
  ptrdiff_t out_stride = 0, a_stride = 0, b_stride = 0;
};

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

// The loops that compute a contraction.
// - If `is_matrix_product`, only operand a varies along `row_dim`, and only operand b varies along `column_dim`. So
//   each loaded element is used for many results.
// - Otherwise, there is a single column, and `row_dim` is a contiguous dimension if possible.
struct contraction_plan {
  contraction_params& params;                // modified by the constructor
  bool is_matrix_product = params.matrix_dims.has_value(), has_swapped_operands = false;
  // With `matrix_dims`, `inner_dim` is the summed dimension of the matrix product, and has been removed from
  // `sum_nest`. Otherwise, its size is 1.
  dimension row_dim, column_dim, inner_dim;
  loop_nest<3>& batch = params.output_nest;  // output dimensions other than `row_dim` and `column_dim`
  // Loops over output dimensions with stride 0: the results at all their positions are added to the same elements. The
  // strides are those of a and b.
  loop_nest<2> accumulation_nest;
  // If `contiguous_dimension` isn't 0, each result is summed separately, from transposed copies of the operands. It is
  // then the dimension of `sum_nest` that is contiguous in a or b, but isn't the innermost loop. The innermost loops
  // have `terms_per_partial_sum` terms, which would evict each cache line before its next element is read.
  size_t contiguous_dimension = 0, terms_per_partial_sum = 1;

  explicit contraction_plan(contraction_params& contraction) : params(contraction) {
    loop_nest<3>& output_nest = params.output_nest;
    if (!params.matrix_dims)
      remove_unit_dimensions(output_nest), merge_dimensions(output_nest), remove_unit_dimensions(params.sum_nest),
          merge_dimensions(params.sum_nest);
    const auto& dims = params.matrix_dims;
    const auto [row, column] = dims ? std::pair{dims->row, dims->column} : choose_matrix_dimensions();
    if (is_matrix_product && output_nest.stride[1][row] == 0) swap_operands();
    if (dims) {
      const size_t k = dims->inner;
      inner_dim = {params.sum_nest.size[k], 0, params.sum_nest.stride[0][k], params.sum_nest.stride[1][k]};
      params.sum_nest.remove_dimension(k);
    }
    for (size_t k = 0, original_index = 0; k < output_nest.rank; ++original_index) {
      const dimension d = output_dimension(k);
      if (original_index == row) row_dim = d;
      else if (original_index == column) column_dim = d;
      else if (d.out_stride == 0) accumulation_nest.add_dimension(d.size, {d.a_stride, d.b_stride});
      else { ++k; continue; }
      output_nest.remove_dimension(k);
    }
    // Without `matrix_dims`, `inner_dim` has size 1, and the strides that `gemm` reads fastest.
    if (!dims) inner_dim = {1, 0, static_cast<ptrdiff_t>(row_dim.size), 1};
  }

  // Whether each result is a single product, so that there is no order of additions to keep. `gemm` then has less
  // overhead than other kernels.
  bool is_outer_product() const {
    return is_matrix_product && params.sum_nest.run_count() == 1 && params.alpha == 1 && row_dim.out_stride == 1;
  }

  // Whether the operands can be multiplied without packing. Both need contiguous rows of fp32 elements, and the same
  // stride between terms.
  bool can_multiply_unpacked() const {
    const auto& [a_strides, b_strides] = params.sum_nest.stride;
    return !is_matrix_product && !params.fp16_sums && params.a_type == VELTDataTypeFloat32 &&
           params.b_type == VELTDataTypeFloat32 && row_dim.a_stride == 1 && row_dim.b_stride == 1 &&
           row_dim.size % 8 == 0 && a_strides[0] > 0 && a_strides[0] == b_strides[0] &&
           params.sum_nest.run_count() < max_sum_terms;
  }

  // Returns the number of rows in a tile. Long sums have tiles with fewer rows, so that their packed panels stay in L1.
  size_t rows_per_tile() const {
    if (can_multiply_unpacked()) return max_tile_rows;
    if (is_matrix_product) return column_dim.size == 1 ? 2 * max_l1_rows : max_tile_rows;
    return params.sum_nest.run_count() >= max_l1_rows ? max_l1_rows : max_tile_rows;
  }

 private:
  dimension output_dimension(size_t k) const {
    const loop_nest<3>& output_nest = params.output_nest;
    return {output_nest.size[k], output_nest.stride[0][k], output_nest.stride[1][k], output_nest.stride[2][k]};
  }

  // Returns the dimensions of `output_nest` to use as `row_dim` and `column_dim`, or its rank if there is no suitable
  // dimension. Also sets `is_matrix_product`.
  std::pair<size_t, size_t> choose_matrix_dimensions() {
    const size_t no_dimension = params.output_nest.rank;
    // Contractions with long sums that aren't matrix products read much more than they write. So prefer output
    // dimensions that are contiguous in an operand, unless they are short.
    bool prefers_contiguous_a = false, prefers_contiguous_b = false;
    const auto is_preferred_dimension = [&](const dimension& d) {
      return ((prefers_contiguous_a && d.a_stride == 1) || (prefers_contiguous_b && d.b_stride == 1)) &&
             d.size > register_rows;
    };
    const auto row_priority = [&](const dimension& d) { return std::pair(is_preferred_dimension(d), d.size); };
    const auto find_best_dimension = [&](auto&& is_candidate) {
      size_t best_dimension = no_dimension;
      for (size_t k = 0; k < no_dimension; ++k)
        if (const dimension d = output_dimension(k);
            d.out_stride != 0 && is_candidate(d) &&
            (best_dimension == no_dimension || row_priority(d) > row_priority(output_dimension(best_dimension))))
          best_dimension = k;
      return best_dimension;
    };
    const auto find_row = [&] {
      return find_best_dimension([](const dimension& d) { return d.a_stride != 0 && d.b_stride == 0; });
    };
    const auto find_column = [&] {
      return find_best_dimension([](const dimension& d) { return d.b_stride != 0 && d.a_stride == 0; });
    };
    size_t row = find_row(), column = find_column();
    const bool has_row = row != no_dimension, has_column = column != no_dimension;
    if (params.sum_nest.run_count() >= min_packed_terms && !(has_row && has_column)) {
      const auto is_summed = [&](size_t operand) {
        return std::ranges::any_of(params.sum_nest.stride[operand], [](ptrdiff_t stride) { return stride != 0; });
      };
      prefers_contiguous_a = is_summed(0), prefers_contiguous_b = is_summed(1);
      row = find_row(), column = find_column();
    }
    const bool has_contiguous_dimension =
        find_best_dimension([](const dimension& d) { return d.a_stride == 1 || d.b_stride == 1; }) != no_dimension;
    if (!has_contiguous_dimension && !(has_row && has_column) && !params.fp16_sums) choose_contiguous_sum_dimension();
    const bool has_common_contiguous_dimension = find_best_dimension([&](const dimension& d) {
                                                   return is_preferred_dimension(d) && d.a_stride == d.b_stride;
                                                 }) != no_dimension;
    is_matrix_product = !params.fp16_sums && contiguous_dimension == 0 &&
                        ((has_row && has_column) || ((has_row || has_column) && params.sum_nest.run_count() >= 8 &&
                                                     !has_common_contiguous_dimension));
    // Results are written along `row_dim`. So the two dimensions are exchanged if the output is contiguous along
    // `column_dim`, or if `row_dim` is too short to fill a register.
    if (is_matrix_product) {
      if (!has_row || (has_column && output_dimension(column).out_stride == 1)) std::swap(row, column);
      if (has_row && has_column && output_dimension(row).size <= register_rows &&
          output_dimension(column).size > register_rows)
        std::swap(row, column);
      return {row, column};
    }
    row = find_best_dimension([&](const dimension& d) { return d.out_stride == 1 || is_preferred_dimension(d); });
    return {row != no_dimension ? row : find_best_dimension([](const dimension&) { return true; }), no_dimension};
  }

  void choose_contiguous_sum_dimension() {
    const loop_nest<2, 16>& sum_nest = params.sum_nest;
    size_t dim = 0;
    for (; dim < sum_nest.rank && sum_nest.stride[0][dim] != 1 && sum_nest.stride[1][dim] != 1; ++dim)
      terms_per_partial_sum *= sum_nest.size[dim];
    if (dim < sum_nest.rank && terms_per_partial_sum >= lines_until_eviction &&
        terms_per_partial_sum <= max_transposed_terms)
      contiguous_dimension = dim;
  }

  void swap_operands() {
    has_swapped_operands = true;
    std::swap(params.a_type, params.b_type);
    std::swap(params.sum_nest.stride[0], params.sum_nest.stride[1]);
    std::swap(params.output_nest.stride[1], params.output_nest.stride[2]);
  }
};

using tensor_offsets = std::array<ptrdiff_t, 3>;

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
                 [&](const std::array<ptrdiff_t, 2>& accumulation_offset, size_t) {
                   term_count_ = 0, are_sums_initialized_ = are_totals_initialized_ = false;
                   if (!plan_.is_matrix_product) clear_sums();  // matrix products initialize their sums themselves
                   compute_sums(offset[1] + accumulation_offset[0], offset[2] + accumulation_offset[1]);
                   if (!are_sums_initialized_) clear_sums();
                   if (are_totals_initialized_)
                     add_sums_to_totals(),
                         std::copy_n(buffers_.totals, tile_.width() * tile_buffers::ldc, buffers_.sums);
                   write_results(out, accumulate);
                   accumulate = true;
                 });
  }

 private:
  void clear_sums() {
    are_sums_initialized_ = true;
    for (size_t column = 0; column < tile_.width(); ++column)
      std::fill_n(buffers_.sums + column * tile_buffers::ldc, round_up(tile_.height(), 8), 0.0f);
  }

  // Adds up all terms of the tile's sums, in blocks. Dimension 0 of `sum_nest` is the innermost loop, and for_each_run
  // iterates over the other dimensions.
  void compute_sums(ptrdiff_t a_offset, ptrdiff_t b_offset) {
    if (plan_.contiguous_dimension > 0) return sum_transposed_terms(a_offset, b_offset);
    loop_nest outer_nest = plan_.params.sum_nest;
    const size_t inner_length = outer_nest.rank > 0 ? outer_nest.size[0] : outer_nest.run_length;
    const ptrdiff_t a_stride = outer_nest.stride[0][0], b_stride = outer_nest.stride[1][0];
    if (outer_nest.rank > 0) outer_nest.remove_dimension(0);
    const dimension& row_dim = plan_.row_dim;
    const bool has_contiguous_terms = a_stride == 1 && b_stride == 1 && tile_.height() >= max_l1_rows;
    const bool is_short_sum = outer_nest.rank == 0 && inner_length < min_packed_terms && row_dim.a_stride != 1 &&
                              row_dim.b_stride != 1 && !has_contiguous_terms;
    if (!plan_.is_matrix_product && !plan_.params.fp16_sums && (is_short_sum || tile_.height() < register_rows)) {
      const auto first_row = static_cast<ptrdiff_t>(tile_.rows.begin);
      return for_each_run(outer_nest, all_runs(outer_nest), [&](const std::array<ptrdiff_t, 2>& outer_offset, size_t) {
        for (size_t first_term = 0, term_count; first_term < inner_length; first_term += term_count) {
          term_count = std::min(inner_length - first_term, max_sum_terms);
          const auto term_offset = static_cast<ptrdiff_t>(first_term);
          kernels_.for_types[a_.type_index][b_.type_index].add_row_dot_products(
              buffers_.sums, tile_.height(),
              {element_ptr(a_, a_offset + outer_offset[0] + first_row * row_dim.a_stride + term_offset * a_stride),
               row_dim.a_stride, a_stride},
              {element_ptr(b_, b_offset + outer_offset[1] + first_row * row_dim.b_stride + term_offset * b_stride),
               row_dim.b_stride, b_stride},
              term_count);
          count_terms_and_flush_sums(term_count);
        }
      });
    }
    const bool uses_outer_products = plan_.is_matrix_product && plan_.column_dim.size == 1 && row_dim.a_stride == 1 &&
                                     row_dim.size > register_rows && plan_.params.sum_nest.run_count() < max_sum_terms;
    size_t packed_term_count = 0;
    for_each_run(outer_nest, all_runs(outer_nest), [&](const std::array<ptrdiff_t, 2>& outer_offset, size_t) {
      if (plan_.can_multiply_unpacked())
        return accumulate_unpacked(inner_length, a_offset + outer_offset[0], b_offset + outer_offset[1],
                                   static_cast<size_t>(a_stride));
      for (size_t next_term = 0; next_term < inner_length;) {
        const size_t term_count = std::min(inner_length - next_term, max_panel_terms - packed_term_count);
        const ptrdiff_t first_term = static_cast<ptrdiff_t>(next_term);
        next_term += term_count;
        if (uses_outer_products) {
          accumulate_outer_products(term_count, a_offset + outer_offset[0] + first_term * a_stride, a_stride,
                                    b_offset + outer_offset[1] + first_term * b_stride, b_stride);
          continue;
        }
        pack_terms(packed_term_count, term_count, a_offset + outer_offset[0] + first_term * a_stride, a_stride,
                   b_offset + outer_offset[1] + first_term * b_stride, b_stride);
        packed_term_count += term_count;
        if (packed_term_count == max_panel_terms) accumulate_panel_products(packed_term_count), packed_term_count = 0;
      }
    });
    if (packed_term_count > 0) accumulate_panel_products(packed_term_count);
  }

  // Computes a single result from transposed copies of the operands. Reading the terms in the order of the sum would
  // load each cache line again for each of its elements. So this copies the elements at up to 16 positions of the
  // contiguous dimension at a time, and stores them in the order of the sum.
  void sum_transposed_terms(ptrdiff_t a_offset, ptrdiff_t b_offset) {
    a_offset += static_cast<ptrdiff_t>(tile_.rows.begin) * plan_.row_dim.a_stride;
    b_offset += static_cast<ptrdiff_t>(tile_.rows.begin) * plan_.row_dim.b_stride;
    const size_t contiguous_dim = plan_.contiguous_dimension, terms_per_sum = plan_.terms_per_partial_sum;
    const loop_nest<2, 16>& sum_nest = plan_.params.sum_nest;
    loop_nest<2, 16> inner_nest, outer_nest;
    for (size_t k = 1; k < sum_nest.rank; ++k)
      if (k != contiguous_dim)
        (k < contiguous_dim ? inner_nest : outer_nest)
            .add_dimension(sum_nest.size[k], {sum_nest.stride[0][k], sum_nest.stride[1][k]});
    // A stride that is a power of two would map all columns to the same cache sets. Packing writes full groups of 8
    // floats.
    const size_t column_stride = round_up(terms_per_sum, 8) + 16,
                 max_columns = std::min<size_t>(std::size(buffers_.packed_a) / column_stride, 16);
    const auto transpose_operand = [&](const matrix& source, size_t operand, ptrdiff_t offset, size_t column_count,
                                       float* buffer) {
      const auto& stride = sum_nest.stride[operand];
      if (std::all_of(stride.begin(), stride.end(), [](ptrdiff_t s) { return s == 0; }))
        return source.offset_by(offset);               // an element that is broadcast to all terms is read in place
      for_each_run(inner_nest, all_runs(inner_nest),
                   [&, out = buffer](const std::array<ptrdiff_t, 2>& nest_offset, size_t) mutable {
                     pack_matrix(
                         with_strides(source, offset + nest_offset[operand], stride[0], stride[contiguous_dim]),
                         {.columns = column_count, .rows = sum_nest.size[0], .out = out, .out_stride = column_stride});
                     out += sum_nest.size[0];
                   });
      return matrix(buffer, VELTDataTypeFloat32, 1, static_cast<ptrdiff_t>(column_stride));
    };
    for_each_run(outer_nest, all_runs(outer_nest), [&](const std::array<ptrdiff_t, 2>& nest_offset, size_t) {
      for (size_t first_column = 0; first_column < sum_nest.size[contiguous_dim]; first_column += max_columns) {
        const size_t column_count = std::min(max_columns, sum_nest.size[contiguous_dim] - first_column);
        const auto column_offset = static_cast<ptrdiff_t>(first_column);
        const matrix a_columns =
            transpose_operand(a_, 0, a_offset + nest_offset[0] + column_offset * sum_nest.stride[0][contiguous_dim],
                              column_count, buffers_.packed_a);
        const matrix b_columns =
            transpose_operand(b_, 1, b_offset + nest_offset[1] + column_offset * sum_nest.stride[1][contiguous_dim],
                              column_count, buffers_.packed_b);
        for (size_t column = 0; column < column_count; ++column) {
          kernels_.for_types[a_columns.type_index][b_columns.type_index].add_row_dot_products(
              buffers_.sums, 1, {a_columns.element_ptr(0, column), 0, a_columns.stride[0]},
              {b_columns.element_ptr(0, column), 0, b_columns.stride[0]}, terms_per_sum);
          count_terms_and_flush_sums(terms_per_sum);
        }
      }
    });
  }

  static const char* element_ptr(const matrix& m, ptrdiff_t offset) { return m.offset_by(offset).data; }

  // Returns a matrix with the given strides that starts `offset` elements after the start of m.
  static matrix with_strides(const matrix& m, ptrdiff_t offset, ptrdiff_t row_stride, ptrdiff_t column_stride) {
    matrix result = m.offset_by(offset);
    result.stride[0] = row_stride, result.stride[1] = column_stride;
    return result;
  }

  // Packs `term_count` terms of both operands into the panels, after the `packed_term_count` terms that these already
  // contain.
  void pack_terms(size_t packed_term_count, size_t term_count, ptrdiff_t a_offset, ptrdiff_t a_stride,
                  ptrdiff_t b_offset, ptrdiff_t b_stride) {
    const size_t row_count = tile_.height(),
                 out_stride = plan_.is_matrix_product ? micropanel_rows : round_up(row_count, 8),
                 out_micropanel_stride = plan_.is_matrix_product ? micropanel_stride : micropanel_rows;
    const auto pack_rows = [&](const matrix& source, ptrdiff_t offset, ptrdiff_t row_stride, ptrdiff_t term_stride,
                               float* out) {
      pack_matrix(with_strides(source, offset, row_stride, term_stride).submatrix(tile_.rows.begin, 0),
                  {.columns = term_count,
                   .rows = row_count,
                   .out = out + packed_term_count * out_stride,
                   .out_stride = out_stride,
                   .out_micropanel_stride = out_micropanel_stride});
    };
    pack_rows(a_, a_offset, plan_.row_dim.a_stride, a_stride, buffers_.packed_a);
    if (!plan_.is_matrix_product) return pack_rows(b_, b_offset, plan_.row_dim.b_stride, b_stride, buffers_.packed_b);
    pack_matrix(with_strides(b_, b_offset, b_stride, plan_.column_dim.b_stride).submatrix(0, tile_.columns.begin),
                {.columns = tile_.width(),
                 .rows = term_count,
                 .out = buffers_.packed_b + packed_term_count,
                 .out_stride = k_block_size});
  }

  // Multiplies contiguous rows of a by a single column of b. Reads the rows in place.
  void accumulate_outer_products(size_t term_count, ptrdiff_t a_offset, ptrdiff_t a_stride, ptrdiff_t b_offset,
                                 ptrdiff_t b_stride) {
    pack_matrix(with_strides(b_, b_offset, b_stride, 0),
                {.columns = 1, .rows = term_count, .out = buffers_.packed_b, .out_stride = k_block_size});
    gemm_.element_kernels[a_.type_index].add_outer_products(
        {{{.m = tile_.height(),
           .n = 1,
           .k = term_count,
           .b = buffers_.packed_b,
           .output = gemm_output::partial_sums(buffers_.sums, 0, std::exchange(are_sums_initialized_, true))},
          element_ptr(a_, a_offset + static_cast<ptrdiff_t>(tile_.rows.begin)),
          a_stride}});
    count_terms_and_flush_sums(term_count);
  }

  void accumulate_unpacked(size_t term_count, ptrdiff_t a_offset, ptrdiff_t b_offset, size_t term_stride) {
    const auto first_element = [&](const matrix& m, ptrdiff_t offset) {
      return reinterpret_cast<const float*>(element_ptr(m, offset + static_cast<ptrdiff_t>(tile_.rows.begin)));
    };
    // Limits how many memory pages are in use at a time: each term may be in another page, and the TLB has few entries.
    constexpr size_t max_terms = 16;
    for (size_t first_term = 0; first_term < term_count; first_term += max_terms)
      kernels_.multiply_accumulate(buffers_.sums, first_element(a_, a_offset) + first_term * term_stride,
                                   first_element(b_, b_offset) + first_term * term_stride,
                                   std::min(term_count - first_term, max_terms), term_stride, tile_.height());
    count_terms_and_flush_sums(term_count);
  }

  void accumulate_panel_products(size_t term_count) {
    if (plan_.is_matrix_product)
      gemm_.accumulate_panel_product({{.m = round_up(tile_.height(), 8),
                                       .n = tile_.width(),
                                       .k = term_count,
                                       .b = buffers_.packed_b,
                                       .output = gemm_output::partial_sums(buffers_.sums, tile_buffers::ldc,
                                                                           std::exchange(are_sums_initialized_, true))},
                                      buffers_.packed_a});
    else
      (plan_.params.fp16_sums ? kernels_.multiply_accumulate_fp16 : kernels_.multiply_accumulate)(
          buffers_.sums, buffers_.packed_a, buffers_.packed_b, term_count, round_up(tile_.height(), 8), tile_.height());
    count_terms_and_flush_sums(term_count);
  }

  void count_terms_and_flush_sums(size_t added_terms) {
    term_count_ += added_terms;
    if (term_count_ >= max_sum_terms && !plan_.params.fp16_sums) add_sums_to_totals();
  }
  void add_sums_to_totals() {
    for (size_t i = 0; i < tile_.width() * tile_buffers::ldc; ++i)
      buffers_.totals[i] = (are_totals_initialized_ ? buffers_.totals[i] : 0) + std::exchange(buffers_.sums[i], 0.0f);
    term_count_ = 0;
    are_totals_initialized_ = true;
  }

  void write_results(const matrix& out, bool accumulate) {
    const float alpha = plan_.params.fp16_sums ? to_float(to_half(plan_.params.alpha)) : plan_.params.alpha;
    matrix out_tile = out.submatrix(tile_.rows.begin, tile_.columns.begin);
    size_t row_count = tile_.height(), column_count = tile_.width(), column_stride = tile_buffers::ldc;
    float *sums = buffers_.sums, *old_values = buffers_.totals;
    // If the output is row-major, transposes the sums, and writes them row by row, or all at once.
    if (out_tile.stride[1] == 1) {
      out_tile = out_tile.transposed(), std::swap(row_count, column_count), column_stride = row_count;
      pack_matrix(matrix(sums, VELTDataTypeFloat32, tile_buffers::ldc, 1),
                  {.columns = column_count, .rows = row_count, .out = old_values, .out_stride = row_count});
      std::swap(sums, old_values);
      if (out_tile.stride[1] == static_cast<ptrdiff_t>(row_count)) row_count *= std::exchange(column_count, 1);
    }
    for (size_t column = 0; column < column_count; ++column, sums += column_stride) {
      if (accumulate) read_column(out_tile, 0, column, row_count, old_values);
      epilogue_.scale_and_add_bias(sums, alpha, accumulate ? old_values : nullptr, row_count);
      write_column(out_tile, 0, column, row_count, sums);
    }
  }

  const gemm_kernels& gemm_ = select_kernels_for_cpu(gemm_table);
  const contraction_kernels& kernels_ = select_kernels_for_cpu(contraction_table);
  const fully_connected_kernels& epilogue_ = select_kernels_for_cpu(fully_connected_table);
  tile_buffers& buffers_ = thread_scratch<tile_buffers>();
  const contraction_plan& plan_;
  const matrix out_, a_, b_;
  const matrix_tile tile_;
  size_t term_count_ = 0;
  bool are_sums_initialized_ = false, are_totals_initialized_ = false;
};

// Computes a contraction as matrix products: one for each position of `accumulation_nest` and of the remaining
// dimensions of `sum_nest`. Adds them to the output.
int multiply_matrices(const contraction_plan& plan, void* out, const void* a, const void* b, size_t threads) {
  const contraction_params& params = plan.params;
  const dimension &rows = plan.row_dim, &columns = plan.column_dim, &inner = plan.inner_dim;
  view a_matrix = matrix_view(a, params.a_type, rows.size, inner.size, rows.a_stride, inner.a_stride),
       b_matrix = matrix_view(b, params.b_type, inner.size, columns.size, inner.b_stride, columns.b_stride);
  const view output_matrix =
      matrix_view(out, params.out_type, rows.size, columns.size, rows.out_stride, columns.out_stride);
  static constexpr view no_bias;
  if (params.matrix_dims && params.matrix_dims->is_fully_connected && params.sum_nest.run_count() == 1 &&
      plan.accumulation_nest.run_count() == 1)
    return fully_connected_batch(b_matrix, transposed(a_matrix), no_bias, output_matrix, {}, plan.batch, threads);
  bool accumulate = params.accumulate;
  int status = 0;
  for_each_run(plan.accumulation_nest, all_runs(plan.accumulation_nest),
               [&](const std::array<ptrdiff_t, 2>& accumulation_offset, size_t) {
                 for_each_run(
                     params.sum_nest, all_runs(params.sum_nest), [&](const std::array<ptrdiff_t, 2>& offset, size_t) {
                       if (status != 0) return;
                       a_matrix.data = element_ptr(a, params.a_type, accumulation_offset[0] + offset[0]);
                       b_matrix.data = element_ptr(b, params.b_type, accumulation_offset[1] + offset[1]);
                       status = gemm_batch(a_matrix, b_matrix, output_matrix, no_bias, params.alpha, accumulate ? 1 : 0,
                                           plan.batch, threads);
                       accumulate = true;
                     });
               });
  return status;
}

int compute_tiles(const contraction_plan& plan, void* out, const void* a, const void* b, size_t threads) {
  const size_t tile_rows = plan.contiguous_dimension > 0 ? 1 : std::min(plan.row_dim.size, plan.rows_per_tile());
  const size_t tile_columns = std::min(plan.column_dim.size, threads == 1 ? max_tile_columns : max_tile_columns / 2),
               batch_count = plan.batch.run_count();
  const size_t tiles_per_column = ceil_div(plan.row_dim.size, tile_rows),
               tiles_per_matrix = tiles_per_column * ceil_div(plan.column_dim.size, tile_columns);
  // The numbers of sums and of multiply-accumulates in a batch item.
  const size_t sum_count = plan.row_dim.size * plan.column_dim.size * plan.accumulation_nest.run_count(),
               macs_per_item = std::max<size_t>(sum_count * plan.params.sum_nest.run_count(), 1);
  // With fewer multiply-accumulates, waking threads takes longer than it saves.
  constexpr size_t min_parallel_macs = 1 << 16;
  constexpr size_t min_chunk_macs = 1 << 13;                   // minimum work of a thread, in multiply-accumulates
  const size_t chunk_size = std::clamp<size_t>(min_chunk_macs / macs_per_item, 1, batch_count);
  const size_t chunk_count = tiles_per_matrix * ceil_div(batch_count, chunk_size);
  const auto compute_chunk = [&](size_t chunk_index, size_t) {
    const size_t first_row = chunk_index % tiles_per_column * tile_rows,
                 first_column = chunk_index % tiles_per_matrix / tiles_per_column * tile_columns,
                 first_item = chunk_index / tiles_per_matrix * chunk_size;
    tile_computation tile(plan, out, a, b,
                          {{first_row, std::min(first_row + tile_rows, plan.row_dim.size)},
                           {first_column, std::min(first_column + tile_columns, plan.column_dim.size)}});
    for_each_run(plan.batch, {first_item, std::min(first_item + chunk_size, batch_count)},
                 [&](const tensor_offsets& offset, size_t) { tile.compute_batch_item(offset); });
  };
  try {
    parallel_apply(chunk_count, macs_per_item * batch_count < min_parallel_macs ? 1 : resolve_thread_count(threads),
                   compute_chunk);
  } catch (const std::bad_alloc&) {
    return report_failure("VELT Tensor Contraction: no memory for panels");
  }
  return 0;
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

int contract(contraction_params&& params, void* out, const void* a, const void* b, size_t threads) {
  for (const VELTDataType type : {params.out_type, params.a_type, params.b_type})
    if (!is_gemm_float(gemm_type_index(type))) return -1;
  const auto sizes_end = params.sum_nest.size.begin() + params.sum_nest.rank;
  bool has_terms = std::find(params.sum_nest.size.begin(), sizes_end, 0) == sizes_end;
  for (size_t k = 0; k < params.output_nest.rank; ++k) {
    if (params.output_nest.size[k] != 0) continue;
    if (params.output_nest.stride[0][k] != 0) return 0;
    has_terms = false;
  }
  if (!has_terms) remove_all_terms(params);
  else merge_accumulation_into_sums(params);
  const contraction_plan plan(params);
  if (plan.has_swapped_operands) std::swap(a, b);
  const bool is_matrix_product = params.matrix_dims || plan.is_outer_product();
  return is_matrix_product ? multiply_matrices(plan, out, a, b, threads) : compute_tiles(plan, out, a, b, threads);
}

float dot_product(size_t n, VELTDataType a_type, const void* a, VELTDataType b_type, const void* b) {
  const size_t a_type_index = gemm_type_index(a_type), b_type_index = gemm_type_index(b_type);
  if (!is_gemm_float(a_type_index) || !is_gemm_float(b_type_index)) return std::numeric_limits<float>::quiet_NaN();
  constexpr size_t max_terms_per_sum = 1 << 20;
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
