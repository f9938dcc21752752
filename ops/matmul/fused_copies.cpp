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

  // Whether both copies and the matrix product can be fused.
  bool is_supported() {
    constexpr uint64_t max_rows = 7;               // with more rows, copying both parts into one matrix first is faster
    if (params_.rows > max_rows || product_.input_count() != 2 ||
        !is_view_of_concatenated_tensor(first_copy_.output()) || !is_view_of_concatenated_tensor(second_copy_.output()))
      return false;
    const auto make_view = [&](const IR::SerializedTensor& tensor) {
      return make_tensor_view(product_.context, tensor);
    };
    first_copy_source_ = make_view(first_copy_.input()), first_copy_target_ = make_view(first_copy_.output()),
    concatenated_ = make_view(concatenated_tensor());
    out_ = make_view(product_.output()), left_ = make_view(product_.input(1));
    for (const view* v : {&first_copy_source_, &first_copy_target_, &out_, &concatenated_, &left_})
      if (!v->data || v->data_type != VELTDataTypeFloat32) return false;
    row_dimension_ = concatenated_.rank - 2;
    return first_copy_writes_top_rows() && first_copy_keeps_shape() && product_reads_all_rows() &&
           in_place_row_count() > 0 && !may_overlap(out_, first_copy_source_) &&
           !may_overlap(out_, make_view(second_copy_.input())) &&
           can_elide_result(product_.context, concatenated_tensor(), first_copy_.op, 3);
  }

  bool execute_copies_and_product() const {
    const size_t in_place_rows = in_place_row_count(),
                 copied_rows = first_copy_target_.size[row_dimension_] - in_place_rows;
    view unread_source = first_copy_source_, unread_target = first_copy_target_;
    advance_data(unread_source, slice_axis(unread_source, row_dimension_, in_place_rows, copied_rows));
    advance_data(unread_target, slice_axis(unread_target, row_dimension_, in_place_rows, copied_rows));
    return multiply_matrix_rows(first_copy_source_, {0, in_place_rows}) == 0 &&
           (copied_rows == 0 ||
            run_copy(*plan_copy(unread_target, unread_source), params_.single_thread, unread_target.data,
                     unread_target.data_type, unread_source.data, unread_source.data_type) == 0) &&
           execute_copy_op(second_copy_) == 0 &&
           multiply_matrix_rows(concatenated_, {in_place_rows, concatenated_.size[row_dimension_]}) == 0;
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
    return first_copy_target_.data == concatenated_.data && have_same_sizes(first_copy_target_, top_rows) &&
           top_rows.size[row_dimension_] <= concatenated_.size[row_dimension_] &&
           std::equal(first_copy_target_.stride, first_copy_target_.stride + first_copy_target_.rank,
                      concatenated_.stride);
  }
  // Whether the source of the first copy has the same shape as its target, and contiguous rows.
  bool first_copy_keeps_shape() const {
    const auto plan = plan_copy(first_copy_target_, first_copy_source_);
    return have_same_sizes(first_copy_target_, first_copy_source_) &&
           first_copy_source_.stride[row_dimension_ + 1] == 1 && plan &&
           make_copy_nest(op_params<velt_graph_copy_params>(first_copy_)) == *plan;
  }
  // Whether the product reads the whole matrix. All dimensions before the rows must be batch dimensions.
  bool product_reads_all_rows() {
    const uint64_t rows = params_.transpose_y ? params_.columns : params_.inner,
                   columns = params_.transpose_y ? params_.inner : params_.columns;
    if (rows != concatenated_.size[row_dimension_] || columns != concatenated_.size[row_dimension_ + 1] ||
        params_.batch_rank != row_dimension_ ||
        params_.right_row_stride != static_cast<uint64_t>(concatenated_.stride[row_dimension_]))
      return false;
    for (size_t i = 0; i < row_dimension_; ++i)
      if (params_.batch_size[i] != concatenated_.size[i] ||
          (concatenated_.size[i] > 1 &&
           params_.right_batch_stride[i] != static_cast<uint64_t>(concatenated_.stride[i])))
        return false;
    return true;
  }

  // Returns how many rows of the matrix's upper part the product can read in place. This number is rounded down to a
  // multiple at which a product can be split without changing the order of additions.
  size_t in_place_row_count() const {
    const size_t alignment = params_.transpose_y ? 8 : k_block_size;
    return first_copy_target_.size[row_dimension_] / alignment * alignment;
  }

  // Multiplies by a range of rows of the right matrix. If the product transposes this matrix, each of its rows results
  // in a column of the output. Otherwise the rows are summed over, and all ranges after the first one are added to the
  // output.
  int multiply_matrix_rows(view right, range rows) const {
    velt_graph_matmul_params params = params_;
    params.right_row_stride = static_cast<uint64_t>(right.stride[row_dimension_]);
    for (size_t i = 0; i < row_dimension_; ++i) params.right_batch_stride[i] = static_cast<uint64_t>(right.stride[i]);
    advance_data(right, static_cast<ptrdiff_t>(rows.begin) * right.stride[row_dimension_]);
    view out = out_, left = left_;
    const auto first_row = static_cast<ptrdiff_t>(rows.begin);
    if (params_.transpose_y) {
      params.columns = rows.end - rows.begin;
      advance_data(out, first_row);
    } else {
      params.inner = rows.end - rows.begin;
      advance_data(left, params_.transpose_x ? first_row * static_cast<ptrdiff_t>(params_.left_row_stride) : first_row);
    }
    return run_product(params, out, right, left, {}, !params_.transpose_y && rows.begin > 0 ? 1.0f : 0.0f);
  }

  const OpCall &first_copy_, &second_copy_, &product_;
  const velt_graph_matmul_params& params_;
  view first_copy_source_, first_copy_target_, out_, concatenated_, left_;
  size_t row_dimension_ = 0;
};

}  // namespace

size_t run_fused_copies(const OpCall& call, std::span<const IR::SerializedOperationV3> following_ops) {
  if (following_ops.size() < 2 || following_ops[0].kernel_id != KERNEL_COPY_GENERIC ||
      following_ops[1].kernel_id != KERNEL_MATMUL_INTEL64)
    return 0;
  const auto make_call = [&](size_t i) {
    return OpCall{call.context, following_ops[i], call.scratch};
  };
  const OpCall second_copy = make_call(0), product = make_call(1);
  concat_product_fusion fusion(call, second_copy, product);
  return fusion.is_supported() && fusion.execute_copies_and_product() ? 3 : 0;
}

}  // namespace velt
