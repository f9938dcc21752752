// Fuses three operations: two copies, which write the upper and the lower part of a matrix, and a matrix product with
// few rows, which is the only consumer of this matrix. In attention, the parts are the keys or values of all previous
// positions and of the latest one. The fused product reads most of the upper part in place, so only its last rows are
// copied. Sums are added in the same order, so the results are identical to the bit.
#include "kernels/gemm/gemm_kernels.h"
#include "ops/data_movement/copy_exec.h"
#include "ops/data_movement/records.h"
#include "ops/fused.h"
#include "ops/matmul/product.h"

#include <algorithm>

namespace velt {
namespace {

class concat_product_fusion {
 public:
  concat_product_fusion(const OpCall& first_copy, const OpCall& second_copy, const OpCall& product)
      : first_copy_(first_copy), second_copy_(second_copy), product_(product),
        params_(op_params<velt_graph_matmul_params>(product)) {}

  // Loads the operands, and returns whether both copies and the matrix product can be fused. The copies must write the
  // upper and the lower rows of the same tensor, `concatenated_`, which is the right matrix of the product. The fused
  // operation reads the first `in_place_row_count()` upper rows from the source of the first copy, so this source must
  // have the same shape. No other operation may read the tensor, since these rows aren't written to it:
  // `can_elide_result` checks this.
  bool is_supported() {
    constexpr uint64_t max_rows = 7;               // with more rows, copying both parts into one matrix first is faster
    if (params_.rows > max_rows || product_.input_count() != 2) return false;
    if (!is_view_of_concatenated_tensor(first_copy_.output()) || !is_view_of_concatenated_tensor(second_copy_.output()))
      return false;

    const auto make_view = [&](const IR::SerializedTensor& tensor) {
      return make_tensor_view(product_.context, tensor);
    };
    first_copy_source_ = make_view(first_copy_.input());
    first_copy_target_ = make_view(first_copy_.output());
    concatenated_ = make_view(concatenated_tensor());
    left_ = make_view(product_.input(1));
    out_ = make_view(product_.output());
    for (const view* v : {&first_copy_source_, &first_copy_target_, &out_, &concatenated_, &left_})
      if (!v->data || v->data_type != VELTDataTypeFloat32) return false;
    row_dimension_ = concatenated_.rank - 2;
    if (!first_copy_writes_top_rows() || !first_copy_keeps_shape() || !product_reads_all_rows()) return false;
    const bool can_read_rows_in_place = in_place_row_count() > 0;
    if (!can_read_rows_in_place) return false;           // all rows would be copied, as without the fusion

    // Parts of the output are written before both sources have been read.
    if (may_overlap(out_, first_copy_source_) || may_overlap(out_, make_view(second_copy_.input()))) return false;
    constexpr size_t fused_op_count = 3;
    return can_elide_result(product_.context, concatenated_tensor(), first_copy_.op, fused_op_count);
  }

  // Returns false if an operation fails.
  bool execute_copies_and_product() const {
    const range in_place_rows{0, in_place_row_count()};
    const range copied_rows{in_place_rows.end, concatenated_.size[row_dimension_]};
    if (multiply_matrix_rows(first_copy_source_, in_place_rows) != 0) return false;
    if (copy_last_rows_of_first_source() != 0) return false;
    if (execute_copy_op(second_copy_) != 0) return false;
    return multiply_matrix_rows(concatenated_, copied_rows) == 0;
  }

 private:
  const IR::SerializedTensor& concatenated_tensor() const { return product_.input(); }
  bool is_view_of_concatenated_tensor(const IR::SerializedTensor& tensor) const {
    return tensor.id.storage() == IR::Storage::view && tensor.target() == concatenated_tensor().id;
  }

  // Whether the first copy writes the upper rows of the matrix.
  bool first_copy_writes_top_rows() const {
    view top_rows = concatenated_;
    top_rows.size[row_dimension_] = first_copy_target_.size[row_dimension_];
    return top_rows.size[row_dimension_] <= concatenated_.size[row_dimension_] &&
           first_copy_target_.data == top_rows.data && views_equal(first_copy_target_, top_rows);
  }
  // Whether the source of the first copy has the same shape as its target, and contiguous rows.
  bool first_copy_keeps_shape() const {
    const size_t column_dimension = row_dimension_ + 1;
    if (!have_same_sizes(first_copy_target_, first_copy_source_)) return false;
    if (first_copy_source_.stride[column_dimension] != 1) return false;
    const std::optional<loop_nest<2>> plan = plan_copy(first_copy_target_, first_copy_source_);
    return plan && make_copy_nest(op_params<velt_graph_copy_params>(first_copy_)) == *plan;
  }
  // Whether the product reads the whole tensor that the copies write, `concatenated_`, as its right matrices. The last
  // two dimensions of this tensor must be rows and columns, and all other dimensions must be batch dimensions. If the
  // product transposes the right matrix, the rows in memory are the columns of the result.
  bool product_reads_all_rows() const {
    const size_t column_dimension = row_dimension_ + 1;
    const uint64_t rows = params_.transpose_y ? params_.columns : params_.inner;
    const uint64_t columns = params_.transpose_y ? params_.inner : params_.columns;
    if (rows != concatenated_.size[row_dimension_] || columns != concatenated_.size[column_dimension]) return false;
    if (params_.right_row_stride != static_cast<uint64_t>(concatenated_.stride[row_dimension_])) return false;
    if (params_.batch_rank != row_dimension_) return false;
    for (size_t i = 0; i < row_dimension_; ++i) {
      const size_t batch_size = concatenated_.size[i];
      if (params_.batch_size[i] != batch_size) return false;
      if (batch_size > 1 && params_.right_batch_stride[i] != static_cast<uint64_t>(concatenated_.stride[i]))
        return false;
    }
    return true;
  }

  // Returns how many rows of the matrix's upper part the product can read in place. This number is rounded down to a
  // multiple at which a product can be split without changing the order of additions: `gemm` sums over k in blocks of
  // `k_block_size`, and the last columns of the result have another order if they don't fill a group of 8.
  size_t in_place_row_count() const {
    constexpr size_t column_alignment = 8;
    const size_t alignment = params_.transpose_y ? column_alignment : k_block_size;
    return first_copy_target_.size[row_dimension_] / alignment * alignment;
  }

  // Copies the rows of the first source that the product doesn't read in place.
  int copy_last_rows_of_first_source() const {
    const size_t first_row = in_place_row_count();
    const size_t row_count = first_copy_target_.size[row_dimension_] - first_row;
    if (row_count == 0) return 0;
    view source = first_copy_source_, target = first_copy_target_;
    advance_data(source, slice_axis(source, row_dimension_, first_row, row_count));
    advance_data(target, slice_axis(target, row_dimension_, first_row, row_count));
    return run_copy(*plan_copy(target, source), thread_limit(params_.single_thread), target.data, target.data_type,
                    source.data, source.data_type);
  }

  // Multiplies by a range of rows of the right matrix, and stores or adds their part of the output. `matrix` has these
  // rows at the same indices. It is either the right matrix itself, which two copies write, or the source of the first
  // copy, which writes the upper rows.
  int multiply_matrix_rows(const view& matrix, range rows) const {
    const size_t row_count = rows.size();
    const auto first_row = static_cast<ptrdiff_t>(rows.begin);
    const view no_bias;
    velt_graph_matmul_params params = params_;
    params.right_row_stride = static_cast<uint64_t>(matrix.stride[row_dimension_]);
    for (size_t i = 0; i < row_dimension_; ++i) params.right_batch_stride[i] = static_cast<uint64_t>(matrix.stride[i]);
    view right = matrix;
    advance_data(right, first_row * matrix.stride[row_dimension_]);

    if (params_.transpose_y) {                     // each row of the matrix results in a column of the output
      params.columns = row_count;
      view out_columns = out_;
      advance_data(out_columns, first_row);
      return run_product(params, out_columns, right, left_, no_bias);
    }
    // The rows are summed over. The first range overwrites the output, and all others are added to it.
    params.inner = row_count;
    const ptrdiff_t inner_stride = params_.transpose_x ? static_cast<ptrdiff_t>(params_.left_row_stride) : 1;
    view left = left_;
    advance_data(left, first_row * inner_stride);
    const float beta = rows.begin == 0 ? 0 : 1;
    return run_product(params, out_, right, left, no_bias, beta);
  }

  const OpCall &first_copy_, &second_copy_, &product_;
  const velt_graph_matmul_params& params_;
  view first_copy_source_, first_copy_target_, out_, concatenated_, left_;
  size_t row_dimension_ = 0;
};

}  // namespace

size_t run_fused_copies(const OpCall& call, std::span<const IR::SerializedOperationV3> following_ops) {
  const bool is_followed_by_copy_and_product = following_ops.size() >= 2 &&
                                               following_ops[0].kernel_id == KERNEL_COPY_GENERIC &&
                                               following_ops[1].kernel_id == KERNEL_MATMUL_INTEL64;
  if (!is_followed_by_copy_and_product) return 0;
  const OpCall second_copy{call.context, following_ops[0], call.scratch};
  const OpCall product{call.context, following_ops[1], call.scratch};
  concat_product_fusion fusion(call, second_copy, product);
  if (!fusion.is_supported() || !fusion.execute_copies_and_product()) return 0;
  constexpr size_t executed_op_count = 3;
  return executed_op_count;
}

}  // namespace velt
