// Two copies that put a matrix together, and a product with few rows that alone reads it: such as the keys or values of
// all positions before, and those of the latest one. The product takes the first part from where it lies, which is then
// not copied but for its last rows. Sums follow the same order, so that results are the same bits.
#include "kernels/gemm/gemm_kernels.h"
#include "ops/data_movement/copy_exec.h"
#include "ops/data_movement/records.h"
#include "ops/fused.h"
#include "ops/matmul/product.h"

#include <algorithm>

namespace velt {
namespace {

class parted_product {
 public:
  parted_product(const OpCall& first, const OpCall& second, const OpCall& product)
      : first_(first), second_(second), product_(product), how_(op_params<velt_graph_matmul_params>(product)) {}

  // Whether the operations are such.
  bool is_sound() {
    constexpr uint64_t most_rows = 7;              // more rows are worth a copy
    if (how_.rows > most_rows || product_.input_count() != 2 || !is_part(first_.output()) || !is_part(second_.output()))
      return false;
    const auto load = [&](const IR::SerializedTensor& tensor) { return make_tensor_view(product_.context, tensor); };
    from_ = load(first_.input()), to_ = load(first_.output()), whole_ = load(whole());
    out_ = load(product_.output()), left_ = load(product_.input(1));
    for (const view* v : {&from_, &to_, &out_, &whole_, &left_})
      if (!v->data || v->data_type != VELTDataTypeFloat32) return false;
    row_ = whole_.rank - 2;
    return begins_whole() && copies_from() && reads_rows() && shared_rows() > 0 &&
           !overlap(out_, from_) && !overlap(out_, load(second_.input())) &&
           is_read_once(product_.context, whole(), first_.op, 3);
  }

  bool run() const {
    const size_t shared = shared_rows(), rest = to_.size[row_] - shared;
    view from = from_, to = to_;
    advance(from, narrow(from, row_, shared, rest));
    advance(to, narrow(to, row_, shared, rest));
    return multiply(from_, {0, shared}) == 0 &&
           (rest == 0 || run_copy(*plan_copy(to, from), how_.single_thread, to.data, to.data_type, from.data,
                                  from.data_type) == 0) &&
           execute_copy_op(second_) == 0 && multiply(whole_, {shared, whole_.size[row_]}) == 0;
  }

 private:
  const IR::SerializedTensor& whole() const { return product_.input(); }
  bool is_part(const IR::SerializedTensor& tensor) const {
    return tensor.id.storage() == IR::Storage::view && tensor.target() == whole().id;
  }

  // Whether the first copy writes the first rows,
  bool begins_whole() const {
    view rows = whole_;
    rows.size[row_] = to_.size[row_];
    return to_.data == whole_.data && same_sizes(to_, rows) && rows.size[row_] <= whole_.size[row_] &&
           std::equal(to_.stride, to_.stride + to_.rank, whole_.stride);
  }
  // and takes them from an input of the same shape.
  bool copies_from() const {
    const auto plan = plan_copy(to_, from_);
    return same_sizes(to_, from_) && from_.stride[row_ + 1] == 1 && plan &&
           copy_nest(op_params<velt_graph_copy_params>(first_)) == *plan;
  }
  // Whether the product takes the matrix as it is, its other dimensions as a batch.
  bool reads_rows() {
    const uint64_t rows = how_.transpose_y ? how_.columns : how_.inner,
                   width = how_.transpose_y ? how_.inner : how_.columns;
    if (rows != whole_.size[row_] || width != whole_.size[row_ + 1] || how_.batch_rank != row_ ||
        how_.right_row_stride != static_cast<uint64_t>(whole_.stride[row_]))
      return false;
    for (size_t i = 0; i < row_; ++i)
      if (how_.batch_size[i] != whole_.size[i] ||
          (whole_.size[i] > 1 && how_.right_batch_stride[i] != static_cast<uint64_t>(whole_.stride[i])))
        return false;
    return true;
  }

  // Rows of the matrix are columns of the result, or what is summed: cut where a sum's order allows it.
  size_t shared_rows() const {
    const size_t unit = how_.transpose_y ? 8 : block_depth;
    return to_.size[row_] / unit * unit;
  }

  // Computes these columns of the result, or adds these products to it.
  int multiply(view right, range rows) const {
    velt_graph_matmul_params part = how_;
    part.right_row_stride = static_cast<uint64_t>(right.stride[row_]);
    for (size_t i = 0; i < row_; ++i) part.right_batch_stride[i] = static_cast<uint64_t>(right.stride[i]);
    advance(right, static_cast<ptrdiff_t>(rows.begin) * right.stride[row_]);
    view out = out_, left = left_;
    const auto first = static_cast<ptrdiff_t>(rows.begin);
    if (how_.transpose_y) {
      part.columns = rows.end - rows.begin;
      advance(out, first);
    } else {
      part.inner = rows.end - rows.begin;
      advance(left, how_.transpose_x ? first * static_cast<ptrdiff_t>(how_.left_row_stride) : first);
    }
    return run_product(part, out, right, left, {}, !how_.transpose_y && rows.begin > 0 ? 1.0f : 0.0f);
  }

  const OpCall &first_, &second_, &product_;
  const velt_graph_matmul_params& how_;
  view from_, to_, out_, whole_, left_;
  size_t row_ = 0;
};

}  // namespace

size_t run_fused_copies(const OpCall& call, std::span<const IR::SerializedOperationV3> behind) {
  if (behind.size() < 2 || behind[0].kernel_id != KERNEL_COPY_GENERIC || behind[1].kernel_id != KERNEL_MATMUL_INTEL64)
    return 0;
  const auto follow = [&](size_t i) {
    return OpCall{call.context, behind[i], call.scratch};
  };
  const OpCall second = follow(0), product = follow(1);
  parted_product parted(call, second, product);
  return parted.is_sound() && parted.run() ? 3 : 0;
}

}  // namespace velt
