// Fuses two copies that assemble a matrix with a product of few rows that is the matrix's only consumer. An example are
// the keys or values of all previous positions and of the latest one. The product reads the first part in place, so
// that only its last rows are copied. The order of additions doesn't change, so the results are the same bits.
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
  concat_product_fusion(const OpCall& first, const OpCall& second, const OpCall& product)
      : first_(first), second_(second), product_(product), params_(op_params<velt_graph_matmul_params>(product)) {}

  // Whether the operations can be fused.
  bool is_supported() {
    constexpr uint64_t max_rows = 7;               // with more rows, the copy pays
    if (params_.rows > max_rows || product_.input_count() != 2 || !is_part_of_matrix(first_.output()) ||
        !is_part_of_matrix(second_.output()))
      return false;
    const auto load = [&](const IR::SerializedTensor& tensor) { return make_tensor_view(product_.context, tensor); };
    in_ = load(first_.input()), first_part_ = load(first_.output()), matrix_ = load(matrix_tensor());
    out_ = load(product_.output()), left_ = load(product_.input(1));
    for (const view* v : {&in_, &first_part_, &out_, &matrix_, &left_})
      if (!v->data || v->data_type != VELTDataTypeFloat32) return false;
    row_dimension_ = matrix_.rank - 2;
    return writes_first_rows() && copies_same_shape() && multiplies_whole_matrix() && uncopied_rows() > 0 &&
           !may_overlap(out_, in_) && !may_overlap(out_, load(second_.input())) &&
           can_elide_result(product_.context, matrix_tensor(), first_.op, 3);
  }

  bool run() const {
    const size_t uncopied = uncopied_rows(), remaining = first_part_.size[row_dimension_] - uncopied;
    view in = in_, out = first_part_;
    advance(in, slice_axis(in, row_dimension_, uncopied, remaining));
    advance(out, slice_axis(out, row_dimension_, uncopied, remaining));
    return multiply(in_, {0, uncopied}) == 0 &&
           (remaining == 0 || run_copy(*plan_copy(out, in), params_.single_thread, out.data, out.data_type, in.data,
                                       in.data_type) == 0) &&
           execute_copy_op(second_) == 0 && multiply(matrix_, {uncopied, matrix_.size[row_dimension_]}) == 0;
  }

 private:
  const IR::SerializedTensor& matrix_tensor() const { return product_.input(); }
  bool is_part_of_matrix(const IR::SerializedTensor& tensor) const {
    return tensor.id.storage() == IR::Storage::view && tensor.target() == matrix_tensor().id;
  }

  // Whether the first copy writes the first rows of the matrix.
  bool writes_first_rows() const {
    view rows = matrix_;
    rows.size[row_dimension_] = first_part_.size[row_dimension_];
    return first_part_.data == matrix_.data && have_same_sizes(first_part_, rows) &&
           rows.size[row_dimension_] <= matrix_.size[row_dimension_] &&
           std::equal(first_part_.stride, first_part_.stride + first_part_.rank, matrix_.stride);
  }
  // Whether the first copy reads an input of the same shape.
  bool copies_same_shape() const {
    const auto plan = plan_copy(first_part_, in_);
    return have_same_sizes(first_part_, in_) && in_.stride[row_dimension_ + 1] == 1 && plan &&
           make_copy_nest(op_params<velt_graph_copy_params>(first_)) == *plan;
  }
  // Whether the product reads the whole matrix, with its other dimensions as a batch.
  bool multiplies_whole_matrix() {
    const uint64_t rows = params_.transpose_y ? params_.columns : params_.inner,
                   width = params_.transpose_y ? params_.inner : params_.columns;
    if (rows != matrix_.size[row_dimension_] || width != matrix_.size[row_dimension_ + 1] ||
        params_.batch_rank != row_dimension_ ||
        params_.right_row_stride != static_cast<uint64_t>(matrix_.stride[row_dimension_]))
      return false;
    for (size_t i = 0; i < row_dimension_; ++i)
      if (params_.batch_size[i] != matrix_.size[i] ||
          (matrix_.size[i] > 1 && params_.right_batch_stride[i] != static_cast<uint64_t>(matrix_.stride[i])))
        return false;
    return true;
  }

  // Returns how many rows the product can read in place. Rows of the matrix are columns of the result, or the terms of
  // its sums. They can only be split where this doesn't change the order of additions.
  size_t uncopied_rows() const {
    const size_t alignment = params_.transpose_y ? 8 : block_depth;
    return first_part_.size[row_dimension_] / alignment * alignment;
  }

  // Computes the columns of the result that belong to these rows of the matrix or, if rows are summed over, adds their
  // products to the result.
  int multiply(view right, range rows) const {
    velt_graph_matmul_params params = params_;
    params.right_row_stride = static_cast<uint64_t>(right.stride[row_dimension_]);
    for (size_t i = 0; i < row_dimension_; ++i) params.right_batch_stride[i] = static_cast<uint64_t>(right.stride[i]);
    advance(right, static_cast<ptrdiff_t>(rows.begin) * right.stride[row_dimension_]);
    view out = out_, left = left_;
    const auto first = static_cast<ptrdiff_t>(rows.begin);
    if (params_.transpose_y) {
      params.columns = rows.end - rows.begin;
      advance(out, first);
    } else {
      params.inner = rows.end - rows.begin;
      advance(left, params_.transpose_x ? first * static_cast<ptrdiff_t>(params_.left_row_stride) : first);
    }
    return run_product(params, out, right, left, {}, !params_.transpose_y && rows.begin > 0 ? 1.0f : 0.0f);
  }

  const OpCall &first_, &second_, &product_;
  const velt_graph_matmul_params& params_;
  view in_, first_part_, out_, matrix_, left_;
  size_t row_dimension_ = 0;
};

}  // namespace

size_t run_fused_copies(const OpCall& call, std::span<const IR::SerializedOperationV3> behind) {
  if (behind.size() < 2 || behind[0].kernel_id != KERNEL_COPY_GENERIC || behind[1].kernel_id != KERNEL_MATMUL_INTEL64)
    return 0;
  const auto make_call = [&](size_t i) {
    return OpCall{call.context, behind[i], call.scratch};
  };
  const OpCall second = make_call(0), product = make_call(1);
  concat_product_fusion fusion(call, second, product);
  return fusion.is_supported() && fusion.run() ? 3 : 0;
}

}  // namespace velt
