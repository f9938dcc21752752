#include "kernels/contraction/contraction_tile.h"

#include "foundation/thread_scratch.h"
#include "kernels/contraction/contraction_kernels.h"
#include "kernels/fully_connected/fully_connected_kernels.h"

#include <algorithm>

namespace velt {
namespace {

using tensor_offsets = std::array<ptrdiff_t, 3>;         // of the output, a and b
using operand_offsets = std::array<ptrdiff_t, 2>;        // of a and b

// The number of terms that are packed at a time for a matrix product. This is 8 less than a panel holds, since packing
// writes full groups of 8 floats.
constexpr size_t max_panel_terms = k_block_size - 8;
// Long sums are split at the first full panel that completes `min_split_terms` terms. Sums that aren't packed are split
// there, too, since results depend on it.
constexpr size_t partial_sum_terms = ceil_div(min_split_terms, max_panel_terms) * max_panel_terms;

struct tile_buffers {
  // Leading dimension of `sums` and `totals`. A power of two would map all columns to the same cache sets.
  static constexpr size_t ldc = max_tile_rows + 16;

  static constexpr size_t panel_size = max_tile_rows / micropanel_rows * micropanel_stride;

  alignas(64) float packed_a[panel_size], packed_b[panel_size];
  alignas(64) float sums[max_tile_columns * ldc], totals[max_tile_columns * ldc];
};

// Returns the stride between the columns of transposed copies, which have `term_count` terms. Packing writes full
// groups of 8 floats. If the stride were a power of two, all columns would share the same cache sets.
constexpr size_t get_transposed_column_stride(size_t term_count) { return round_up(term_count, 8) + 16; }
static_assert(2 * get_transposed_column_stride(max_transposed_terms) <= tile_buffers::panel_size);

// Returns a nest of some of the loops.
loop_nest<2, 16> select_dimensions(const loop_nest<2, 16>& nest, range dimensions) {
  loop_nest<2, 16> selected;
  for (size_t k = dimensions.begin; k < dimensions.end; ++k)
    selected.add_dimension(nest.size[k], {nest.stride[0][k], nest.stride[1][k]});
  return selected;
}

// Returns a matrix with the given strides that starts `offset` elements after the start of m.
matrix with_strides(const matrix& m, ptrdiff_t offset, ptrdiff_t row_stride, ptrdiff_t column_stride) {
  matrix result = m.offset_by(offset);
  result.stride[0] = row_stride;
  result.stride[1] = column_stride;
  return result;
}

// Computes a tile of the output. Adds the terms of each sum in order. A term is the product of an element of a and an
// element of b.
class tile_computation {
 public:
  tile_computation(const contraction_plan& plan, void* out, const void* a, const void* b, const matrix_tile& tile)
      : plan_(plan), row_count_(tile.height()), column_count_(tile.width()),
        outer_loops_(select_dimensions(params_.sum_nest, {2, params_.sum_nest.rank})) {
    const contraction_dimension &rows = plan.row_dim, &columns = plan.column_dim;
    const auto first_element = [&](const void* data, VELTDataType type, ptrdiff_t row_stride, ptrdiff_t column_stride) {
      return matrix(const_cast<void*>(data), type, row_stride, column_stride)
          .submatrix(tile.rows.begin, tile.columns.begin);
    };
    out_ = first_element(out, params_.out_type, rows.out_stride, columns.out_stride);
    a_ = first_element(a, params_.a_type, rows.a_stride, columns.a_stride);
    b_ = first_element(b, params_.b_type, rows.b_stride, columns.b_stride);
  }

  // Computes the tile for one position of the plan's `batch`.
  void compute_batch_item(const tensor_offsets& offset) {
    const auto& [out_offset, a_offset, b_offset] = offset;
    bool accumulate = params_.accumulate;
    for_each_run(plan_.accumulation_nest, all_runs(plan_.accumulation_nest),
                 [&](const operand_offsets& position, size_t) {
                   compute_sums(a_.offset_by(a_offset + position[0]), b_.offset_by(b_offset + position[1]));
                   write_results(out_.offset_by(out_offset), accumulate);
                   accumulate = true;
                 });
  }

 private:
  // Computes the tile's sums, and stores them in `buffers_.sums`. a and b begin with the first term of the first sum.
  void compute_sums(const matrix& a, const matrix& b) {
    term_count_ = 0;
    are_sums_initialized_ = false;
    are_totals_initialized_ = false;
    if (!has_terms()) return clear_sums();
    if (column_count_ > 1) add_matrix_product(a, b);
    else add_to_single_column(a, b);
    if (!are_totals_initialized_) return;
    add_sums_to_totals();
    std::copy_n(buffers_.totals, column_count_ * tile_buffers::ldc, buffers_.sums);
  }

  void add_to_single_column(const matrix& a, const matrix& b) {
    clear_sums();
    if (plan_.contiguous_dimension > 0) add_transposed_terms(a, b);
    else if (!plan_.has_long_sums) add_loops(a, b);
    else if (!splits_after_loops()) add_long_sums(a, b);
    else if (params_.sum_nest.size[0] >= min_split_terms) add_long_loops(a, b);
    else add_loops(a, b);
  }

  bool has_terms() const { return params_.sum_nest.run_length > 0; }

  void clear_sums() {
    for (size_t column = 0; column < column_count_; ++column)
      std::fill_n(buffers_.sums + column * tile_buffers::ldc, row_count_, 0.0f);
  }

  // --- Operands that are read in place ------------------------------------------------------------------------------

  // Returns operand 0 (a) or 1 (b) of the sums that begin with the element `first`, for the two innermost loops.
  summed_operand make_summed_operand(const matrix& first, size_t operand) const {
    const auto& strides = params_.sum_nest.stride[operand];
    return {.data = first.data, .sum_stride = first.stride[0], .term_stride = strides[0], .loop_stride = strides[1]};
  }

  add_products_kernel get_kernel(const matrix& a, const matrix& b) const {
    return params_.fp16_sums ? kernels_.add_fp16_products : kernels_.for_types[a.type_index][b.type_index].add_products;
  }

  // Adds all terms to the sums of a single column. Splits long sums after the innermost loop that completes
  // `min_split_terms` terms.
  void add_loops(const matrix& a, const matrix& b) {
    if (params_.sum_nest.rank <= 2) return add_inner_loops(a, b);    // saves 5 % of the time for tiny tensors
    for_each_run(outer_loops_, all_runs(outer_loops_), [&](const operand_offsets& offset, size_t) {
      add_inner_loops(a.offset_by(offset[0]), b.offset_by(offset[1]));
    });
  }

  // Adds the terms of the two innermost loops, which the kernel contains.
  void add_inner_loops(const matrix& a, const matrix& b) {
    const loop_nest<2, 16>& sum_nest = params_.sum_nest;
    const size_t loop_length = sum_nest.rank > 0 ? sum_nest.size[0] : 1;
    const size_t loop_count = sum_nest.rank > 1 ? sum_nest.size[1] : 1;
    const auto add_products = get_kernel(a, b);
    if (!plan_.has_long_sums)
      return add_products(buffers_.sums, row_count_, make_summed_operand(a, 0), make_summed_operand(b, 1),
                          {.term_count = loop_length, .loop_count = loop_count});
    size_t loop = 0;
    while (loop < loop_count) {
      const size_t n = std::min(loop_count - loop, ceil_div(min_split_terms - term_count_, loop_length));
      const auto position = static_cast<ptrdiff_t>(loop);
      add_products(buffers_.sums, row_count_,
                   make_summed_operand(a.offset_by(position * sum_nest.stride[0][1]), 0),
                   make_summed_operand(b.offset_by(position * sum_nest.stride[1][1]), 1),
                   {.term_count = loop_length, .loop_count = n});
      loop += n;
      term_count_ += n * loop_length;
      if (term_count_ >= min_split_terms) add_sums_to_totals();
    }
  }

  matrix skip_terms(const matrix& first, size_t operand, size_t term_count) const {
    return first.offset_by(static_cast<ptrdiff_t>(term_count) * params_.sum_nest.stride[operand][0]);
  }

  // Calls f(a_loop, b_loop) for each pass over the innermost loop. Both operands begin with the first term of the pass.
  template <class F> void for_each_innermost_loop(const matrix& a, const matrix& b, F f) const {
    const loop_nest<2, 16> outer_loops = select_dimensions(params_.sum_nest, {1, params_.sum_nest.rank});
    for_each_run(outer_loops, all_runs(outer_loops), [&](const operand_offsets& offset, size_t) {
      f(a.offset_by(offset[0]), b.offset_by(offset[1]));
    });
  }

  // Adds n terms of an innermost loop to the sums, from term `first_term` on.
  void add_terms(const matrix& a_loop, const matrix& b_loop, size_t first_term, size_t n) {
    const auto add_products = get_kernel(a_loop, b_loop);
    add_products(buffers_.sums, row_count_, make_summed_operand(skip_terms(a_loop, 0, first_term), 0),
                 make_summed_operand(skip_terms(b_loop, 1, first_term), 1), {.term_count = n, .loop_count = 1});
    term_count_ += n;
  }

  // Does the same as `add_loops`, but splits long sums after every `partial_sum_terms` terms, like a matrix product.
  void add_long_sums(const matrix& a, const matrix& b) {
    const size_t loop_length = params_.sum_nest.size[0];
    for_each_innermost_loop(a, b, [&](const matrix& a_loop, const matrix& b_loop) {
      size_t term = 0;
      while (term < loop_length) {
        const size_t n = std::min(loop_length - term, partial_sum_terms - term_count_);
        add_terms(a_loop, b_loop, term, n);
        term += n;
        if (term_count_ == partial_sum_terms) add_sums_to_totals();
      }
    });
  }

  // Whether the long sums of this tile are split after loops. Few and many sums only have different rules because their
  // results depend on them, and must not change.
  bool splits_after_loops() const {
    constexpr size_t min_many_sums = 8;
    return plan_.splits_few_sums_after_loops && row_count_ < min_many_sums;
  }

  // Does the same as `add_loops` for innermost loops of at least `min_split_terms` terms. These are also split after
  // every `min_split_terms` of their own terms.
  void add_long_loops(const matrix& a, const matrix& b) {
    const size_t loop_length = params_.sum_nest.size[0];
    for_each_innermost_loop(a, b, [&](const matrix& a_loop, const matrix& b_loop) {
      size_t term = 0;
      const bool is_new_single_sum = row_count_ == 1 && term_count_ == 0;
      if (is_new_single_sum) term = add_partial_sums(a_loop, b_loop);
      while (term < loop_length) {
        const size_t n = std::min(loop_length - term, min_split_terms);
        add_terms(a_loop, b_loop, term, n);
        term += n;
        if (term_count_ >= min_split_terms) add_sums_to_totals();
      }
    });
  }

  // Adds the terms of a single result to the totals, in parts of `min_split_terms`. The current sum must be empty. Each
  // part has its own sum, so the kernel computes several parts at a time, as if they were rows. Returns the number of
  // added terms: less than a part may remain.
  size_t add_partial_sums(const matrix& a, const matrix& b) {
    constexpr size_t max_parts = 8;                  // that are computed at a time
    const auto add_products = get_kernel(a, b);
    const size_t part_count = params_.sum_nest.size[0] / min_split_terms;
    const auto make_parts = [&](const matrix& first, size_t operand, size_t first_part) {
      summed_operand parts = make_summed_operand(skip_terms(first, operand, first_part * min_split_terms), operand);
      parts.sum_stride = static_cast<ptrdiff_t>(min_split_terms) * parts.term_stride;
      return parts;
    };
    for (size_t first_part = 0; first_part < part_count; first_part += max_parts) {
      const size_t n = std::min(part_count - first_part, max_parts);
      float part_sums[max_parts] = {};
      add_products(part_sums, n, make_parts(a, 0, first_part), make_parts(b, 1, first_part),
                   {.term_count = min_split_terms, .loop_count = 1});
      for (size_t i = 0; i < n; ++i) {
        buffers_.sums[0] = part_sums[i];
        add_sums_to_totals();
      }
    }
    return part_count * min_split_terms;
  }

  // --- Operands that are transposed first ---------------------------------------------------------------------------

  // Computes a single result from transposed copies of the operands. Reading the terms in the order of the sum would
  // load each cache line again for each of its elements. So this copies the elements at up to 16 positions of the
  // contiguous dimension at a time, and stores them in the order of the sum.
  //
  // Example: a sum adds the columns of a row-major matrix, one after another. Then, 16 columns are copied at a time,
  // and each of them is contiguous in the copy. `add_columns` adds the products of their elements to the sum, column by
  // column.
  void add_transposed_terms(const matrix& a, const matrix& b) {
    // `sum_nest` lists its dimensions from the innermost loop on. For example, it has the dimensions 0 to 3, and
    // dimension 2 is the contiguous one. Then `inner_nest` has dimension 1, `outer_nest` has dimension 3, and
    // `transpose_terms` iterates over dimension 0 itself. The contiguous dimension is never dimension 0, for which no
    // transposed copies are needed.
    const loop_nest<2, 16>& sum_nest = params_.sum_nest;
    const size_t contiguous_dim = plan_.contiguous_dimension;
    const loop_nest<2, 16> inner_nest = select_dimensions(sum_nest, {1, contiguous_dim});
    const loop_nest<2, 16> outer_nest = select_dimensions(sum_nest, {contiguous_dim + 1, sum_nest.rank});
    for_each_run(outer_nest, all_runs(outer_nest), [&](const operand_offsets& offset, size_t) {
      add_contiguous_dimension(a.offset_by(offset[0]), b.offset_by(offset[1]), inner_nest);
    });
  }

  // Adds the terms at all positions of the contiguous dimension, and of the loops inside it. A column of the copies has
  // the terms at one position.
  void add_contiguous_dimension(const matrix& a, const matrix& b, const loop_nest<2, 16>& inner_nest) {
    constexpr size_t floats_per_cache_line = 16;
    const size_t max_columns = std::min(tile_buffers::panel_size / transposed_column_stride(), floats_per_cache_line);
    const size_t total_columns = params_.sum_nest.size[plan_.contiguous_dimension];
    const auto& [a_strides, b_strides] = params_.sum_nest.stride;
    for (size_t first_column = 0; first_column < total_columns; first_column += max_columns) {
      const size_t column_count = std::min(max_columns, total_columns - first_column);
      const auto position = static_cast<ptrdiff_t>(first_column);
      const matrix first_a = a.offset_by(position * a_strides[plan_.contiguous_dimension]);
      const matrix first_b = b.offset_by(position * b_strides[plan_.contiguous_dimension]);
      add_columns(transpose_terms(first_a, 0, inner_nest, column_count, buffers_.packed_a),
                  transpose_terms(first_b, 1, inner_nest, column_count, buffers_.packed_b), column_count);
    }
  }

  size_t transposed_column_stride() const { return get_transposed_column_stride(plan_.terms_per_partial_sum); }

  // Copies the terms of an operand at some positions of the contiguous dimension to `buffer`. Returns a matrix with a
  // column for each position, which has the terms in the order of the sum. `source` begins with the first position, and
  // `inner_nest` has the loops between dimension 0 and the contiguous dimension.
  matrix transpose_terms(const matrix& source, size_t operand, const loop_nest<2, 16>& inner_nest, size_t column_count,
                         float* buffer) const {
    const loop_nest<2, 16>& sum_nest = params_.sum_nest;
    const auto& stride = sum_nest.stride[operand];
    const bool is_broadcast = std::ranges::all_of(stride, [](ptrdiff_t s) { return s == 0; });
    if (is_broadcast) return with_strides(source, 0, 0, 0);          // the only element is read in place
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

  // Adds the products of all elements of some columns to a single sum, column by column.
  void add_columns(const matrix& a, const matrix& b, size_t column_count) {
    const auto add_products = get_kernel(a, b);
    const size_t row_length = plan_.terms_per_partial_sum;
    for (size_t column = 0; column < column_count; ++column) {
      add_products(buffers_.sums, 1, {.data = a.element_ptr(0, column), .term_stride = a.stride[0]},
                   {.data = b.element_ptr(0, column), .term_stride = b.stride[0]},
                   {.term_count = row_length, .loop_count = 1});
      term_count_ += row_length;
      if (term_count_ >= min_split_terms) add_sums_to_totals();
    }
  }

  // --- Matrix products ----------------------------------------------------------------------------------------------

  // Computes a tile of a matrix product. Each element is used for many sums, so copying the operands to panels pays
  // off. Packs terms into the panels, and multiplies the panels whenever they are full.
  void add_matrix_product(const matrix& a, const matrix& b) {
    const size_t loop_length = params_.sum_nest.rank > 0 ? params_.sum_nest.size[0] : 1;
    packed_term_count_ = 0;
    for_each_innermost_loop(a, b, [&](const matrix& a_loop, const matrix& b_loop) {
      size_t term = 0;
      while (term < loop_length) {
        const size_t n = std::min(loop_length - term, max_panel_terms - packed_term_count_);
        pack_terms(skip_terms(a_loop, 0, term), skip_terms(b_loop, 1, term), n);
        term += n;
        if (packed_term_count_ == max_panel_terms) multiply_panels();
      }
    });
    if (packed_term_count_ > 0) multiply_panels();
  }

  // Appends terms to the `packed_term_count_` terms that are already in the panels: for each term, the elements of all
  // rows of a, and those of all columns of b. a and b begin with the first of these terms.
  void pack_terms(const matrix& a, const matrix& b, size_t term_count) {
    const auto& [a_strides, b_strides] = params_.sum_nest.stride;
    pack_matrix(with_strides(a, 0, a.stride[0], a_strides[0]),
                {.columns = term_count,
                 .rows = row_count_,
                 .out = buffers_.packed_a + packed_term_count_ * micropanel_rows,
                 .out_stride = micropanel_rows,
                 .out_micropanel_stride = micropanel_stride});
    pack_matrix(with_strides(b, 0, b_strides[0], b.stride[1]), {.columns = column_count_,
                                                                .rows = term_count,
                                                                .out = buffers_.packed_b + packed_term_count_,
                                                                .out_stride = k_block_size});
    packed_term_count_ += term_count;
  }

  // Adds the products of all packed terms to the sums, and empties the panels.
  void multiply_panels() {
    const auto output = gemm_output::partial_sums(buffers_.sums, {.ldc = tile_buffers::ldc,
                                                                  .accumulate = are_sums_initialized_});
    const gemm_block block = {.m = round_up(row_count_, 8),          // the kernel processes full groups of 8 rows
                              .n = column_count_,
                              .k = packed_term_count_,
                              .b = buffers_.packed_b,
                              .output = output};
    gemm_.accumulate_panel_product({block, buffers_.packed_a});
    are_sums_initialized_ = true;
    term_count_ += packed_term_count_;
    if (term_count_ >= min_split_terms) add_sums_to_totals();
    packed_term_count_ = 0;
  }

  // --- Long sums ----------------------------------------------------------------------------------------------------

  // Ends the current partial sums: adds them to the totals, and begins again with 0.
  void add_sums_to_totals() {
    const size_t value_count = column_count_ * tile_buffers::ldc;
    if (!are_totals_initialized_) std::fill_n(buffers_.totals, value_count, 0.0f);
    for (size_t i = 0; i < value_count; ++i) buffers_.totals[i] += buffers_.sums[i];
    std::fill_n(buffers_.sums, value_count, 0.0f);
    term_count_ = 0;
    are_totals_initialized_ = true;
  }

  // --- Results ------------------------------------------------------------------------------------------------------

  // Stores the sums in the output, multiplied by alpha. If `accumulate` is set, adds them to the old values, which are
  // first copied to a free buffer. At the start, `buffers_.totals` is free, since the totals were already copied to the
  // sums.
  void write_results(const matrix& out, bool accumulate) {
    const bool is_row_major = out.stride[1] == 1;
    if (is_row_major) return write_rows_of_results(out.transposed(), accumulate);
    for (size_t column = 0; column < column_count_; ++column)
      write_column_of_results(out, column, row_count_, buffers_.sums + column * tile_buffers::ldc, buffers_.totals,
                              accumulate);
  }

  // Writes the results to a row-major output, row by row. The columns of `out_rows` are the rows of the output. The
  // sums are column-major, so a transposed copy replaces the totals. Then `buffers_.sums` is free for the old values.
  void write_rows_of_results(const matrix& out_rows, bool accumulate) {
    const size_t row_length = column_count_;
    // `pack_matrix` writes 8 floats of each row in turn, then the next 8 floats of each row, and so on. Up to 7 floats
    // after the end of a row are overwritten. With up to 8 columns, the next row is written later. Otherwise, its start
    // is already there, so the rows need padding.
    const size_t row_stride = row_length <= 8 ? row_length : round_up(row_length, 8);
    float* const rows = buffers_.totals;
    pack_matrix(matrix(buffers_.sums, VELTDataTypeFloat32, tile_buffers::ldc, 1),
                {.columns = row_count_, .rows = row_length, .out = rows, .out_stride = row_stride});
    const bool is_contiguous = row_stride == row_length && out_rows.stride[1] == static_cast<ptrdiff_t>(row_length);
    if (is_contiguous)
      return write_column_of_results(out_rows, 0, row_count_ * row_length, rows, buffers_.sums, accumulate);
    for (size_t row = 0; row < row_count_; ++row)
      write_column_of_results(out_rows, row, row_length, rows + row * row_stride, buffers_.sums, accumulate);
  }

  // Finishes n sums, and stores them in a column of `out`. `old_values` is a buffer for n values.
  void write_column_of_results(const matrix& out, size_t column, size_t n, float* sums, float* old_values,
                               bool accumulate) const {
    const float alpha = params_.fp16_sums ? to_float(to_half(params_.alpha)) : params_.alpha;
    if (accumulate) read_column(out, {.column = column, .length = n}, old_values);
    epilogue_.scale_and_add_bias(sums, alpha, accumulate ? old_values : nullptr, n);
    const bool needs_conversion = params_.out_type != VELTDataTypeFloat32;
    if (needs_conversion) return write_column(out, {.column = column, .length = n}, sums);
    auto* element = reinterpret_cast<float*>(out.element_ptr(0, column));
    if (out.stride[0] == 1) {
      std::copy_n(sums, n, element);
      return;
    }
    for (size_t i = 0; i < n; ++i, element += out.stride[0]) *element = sums[i];
  }

  const gemm_kernels& gemm_ = select_kernels_for_cpu(gemm_table);
  const contraction_kernels& kernels_ = select_kernels_for_cpu(contraction_table);
  const fully_connected_kernels& epilogue_ = select_kernels_for_cpu(fully_connected_table);
  tile_buffers& buffers_ = thread_scratch<tile_buffers>();
  const contraction_plan& plan_;
  const contraction_params& params_ = plan_.params;
  matrix out_, a_, b_;                       // from the first element of the tile on, for the first batch item
  const size_t row_count_, column_count_;
  const loop_nest<2, 16> outer_loops_;       // the loops over terms, without the two innermost ones
  size_t term_count_ = 0;                    // terms in `buffers_.sums`
  size_t packed_term_count_ = 0;             // terms in the panels
  bool are_sums_initialized_ = false, are_totals_initialized_ = false;
};

}  // namespace

void compute_contraction_tile(const contraction_plan& plan, void* out, const void* a, const void* b,
                              const matrix_tile& tile, range batch_items) {
  tile_computation computation(plan, out, a, b, tile);
  // Each run of a batch is a single item.
  for_each_run(plan.batch(), batch_items,
               [&](const tensor_offsets& offset, size_t) { computation.compute_batch_item(offset); });
}

}  // namespace velt
