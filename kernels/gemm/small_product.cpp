#include "kernels/gemm/small_product.h"

#include "kernels/gemm/blocked_product.h"

#include <algorithm>

namespace velt {
namespace {

bool has_fp32_operands(const gemm_product& gemm) {
  constexpr size_t fp32 = gemm_type_index(VELTDataTypeFloat32);
  const bool has_fp32_bias = !gemm.bias.data || (gemm.bias.type_index == fp32 && gemm.bias.stride[0] == 1);
  return gemm.a.type_index == fp32 && gemm.b.type_index == fp32 && gemm.c.type_index == fp32 && has_fp32_bias;
}

// Returns the arguments for a kernel that reads fp32 operands in place, without those for A.
gemm_block make_unpacked_block(const gemm_product& gemm) {
  const auto ldc = static_cast<size_t>(gemm.c.stride[1]);
  gemm_output output =
      gemm_output::partial_sums(reinterpret_cast<float*>(gemm.c.data), {.ldc = ldc, .accumulate = gemm.beta != 0});
  output.beta = gemm.beta;
  output.bias = gemm.bias.floats();
  return {
      .m = gemm.m,
      .n = gemm.n,
      .k = gemm.k,
      .b = gemm.b.floats(),
      .ldb = static_cast<size_t>(gemm.b.stride[1]),
      .output = output,
      .has_separate_columns = gemm.has_separate_columns};
}

}  // namespace

// --- Contiguous columns -----------------------------------------------------------------------------

bool can_multiply_in_place(const gemm_product& gemm) {
  const auto has_contiguous_columns = [](const matrix& m) { return m.stride[0] == 1 && m.stride[1] > 0; };
  return gemm.k > 0 && gemm.k <= k_block_size && gemm.alpha == 1 && has_fp32_operands(gemm) &&
         has_contiguous_columns(gemm.a) && has_contiguous_columns(gemm.b);
}

void multiply_in_place(const gemm_product& gemm) {
  // The arguments are constructed in the call, since a copy would take a few percent of the time of tiny products.
  const auto a_k_stride = static_cast<size_t>(gemm.a.stride[1]);
  select_kernels_for_cpu(gemm_table)
      .multiply_panels({{make_unpacked_block(gemm), gemm.a.floats(), micropanel_rows, a_k_stride},
                        {.batch_count = gemm.batch_count, .batch_stride = gemm.batch_stride}});
}

void multiply_row_chunks(const gemm_product& gemm) {
  const size_t max_rows = max_l1_elements / gemm.k / 32 * 32;
  for (size_t i = 0; i < gemm.m; i += max_rows) {
    const range rows = {i, std::min(gemm.m, i + max_rows)};
    multiply_in_place(gemm.restrict_to_tile({.rows = rows, .columns = {0, gemm.n}}));
  }
}

// --- Small k ----------------------------------------------------------------------------------------

namespace {

using small_k_kernel = void (*)(gemm_small_k);
void run_small_k_kernel(small_k_kernel multiply, const gemm_product& gemm) {
  multiply({make_unpacked_block(gemm),
            {.batch_count = gemm.batch_count, .batch_stride = gemm.batch_stride},
            gemm.a.floats(),
            gemm.a.stride[0],
            gemm.a.stride[1],
            gemm.b.stride[0]});
}

// Whether each matrix of a batch is contiguous, and the next one either follows without a gap or is the same matrix.
bool is_contiguous_batch(const matrix& first_matrix, size_t rows, size_t columns, size_t batch_count,
                         ptrdiff_t batch_stride) {
  const auto height = static_cast<ptrdiff_t>(rows), width = static_cast<ptrdiff_t>(columns);
  const bool is_column_major = first_matrix.stride[0] == 1 && first_matrix.stride[1] == height;
  const bool is_row_major = first_matrix.stride[1] == 1 && first_matrix.stride[0] == width;
  const bool follows_without_gap = batch_count == 1 || batch_stride == 0 || batch_stride == height * width;
  return (is_column_major || is_row_major) && follows_without_gap;
}

// The fp32 copy of an operand of small products. The operand has to be contiguous over the whole batch. For a single
// product, contiguous rows are enough.
constexpr size_t max_converted_values = 1 << 11;
constexpr size_t max_converted_rows = 64;
static_assert(max_converted_rows * max_small_k <= max_converted_values, "all rows of A must fit into its buffer");
class fp32_operand {
 public:
  fp32_operand(const matrix& original, size_t rows, size_t columns, size_t batch_count, ptrdiff_t batch_stride)
      : original_(original), batch_stride_(batch_stride) {
    const bool is_contiguous = is_contiguous_batch(original, rows, columns, batch_count, batch_stride);
    is_supported_ = is_contiguous || (batch_count == 1 && original.stride[1] == 1);
    run_count_ = is_contiguous ? 1 : rows;
    run_length_ = rows * columns / run_count_;
    row_stride_ = is_contiguous ? original.stride[0] : static_cast<ptrdiff_t>(columns);
  }

  bool is_supported() const { return is_supported_; }
  matrix fp32_matrix() { return matrix(values_, VELTDataTypeFloat32, row_stride_, original_.stride[1]); }

  // Convert the operand of some products of the batch to fp32, or store the copy in the original.
  void read_products(size_t first_product, size_t product_count) {
    const size_t length = converted_run_length(product_count);
    for (size_t run = 0; run < run_count_; ++run)
      read_column(contiguous_run(first_product, run), {.length = length}, values_ + run * length);
  }
  void write_products(size_t first_product, size_t product_count) const {
    const size_t length = converted_run_length(product_count);
    for (size_t run = 0; run < run_count_; ++run)
      write_column(contiguous_run(first_product, run), {.length = length}, values_ + run * length);
  }

 private:
  // Returns the number of contiguous values that are converted at once. If all products have the same operand, it is
  // converted only once.
  size_t converted_run_length(size_t product_count) const {
    return batch_stride_ == 0 ? run_length_ : run_length_ * product_count;
  }
  matrix contiguous_run(size_t first_product, size_t run) const {
    matrix contiguous_run =
        original_.submatrix(run, 0).offset_by(static_cast<ptrdiff_t>(first_product) * batch_stride_);
    contiguous_run.stride[0] = 1;
    return contiguous_run;
  }

  const matrix original_;                            // the operand of the first product
  const ptrdiff_t batch_stride_;
  bool is_supported_;
  size_t run_count_, run_length_;                    // contiguous runs in each matrix: the whole matrix, or its rows
  ptrdiff_t row_stride_;                             // of the copy
  alignas(64) float values_[max_converted_values];
};

// Converts the operands to fp32, as many products at a time as fit into the buffers, and rounds the results. The
// operands of each product must fit. Products that `fp32_operand` doesn't support are computed by `multiply_packed`.
void multiply_small_k_converted(const gemm_product& gemm) {
  const size_t batch_count = gemm.batch_count;
  const auto [c_stride, a_stride, b_stride] = gemm.batch_stride;
  fp32_operand c(gemm.c, gemm.m, gemm.n, batch_count, c_stride);
  fp32_operand a(gemm.a, gemm.m, gemm.k, batch_count, a_stride);
  fp32_operand b(gemm.b, gemm.k, gemm.n, batch_count, b_stride);
  if (!c.is_supported() || !a.is_supported() || !b.is_supported()) return multiply_packed(gemm);
  // The copies are as dense as the supported operands, so the strides between the products of the batch are the same.
  gemm_product fp32_product = gemm;
  fp32_product.c = c.fp32_matrix();
  fp32_product.a = a.fp32_matrix();
  fp32_product.b = b.fp32_matrix();
  alignas(64) float bias[max_converted_rows];
  if (gemm.bias.data) {
    read_column(gemm.bias, {.length = gemm.m}, bias);
    fp32_product.bias = matrix(bias, VELTDataTypeFloat32, 1, 0);
  }
  const size_t largest_operand = std::max({gemm.m * gemm.n, gemm.m * gemm.k, gemm.k * gemm.n});
  const size_t products_at_once = max_converted_values / largest_operand;
  for (size_t first_product = 0; first_product < batch_count; first_product += products_at_once) {
    const size_t product_count = std::min(products_at_once, batch_count - first_product);
    if (gemm.beta != 0) c.read_products(first_product, product_count);
    a.read_products(first_product, product_count);
    b.read_products(first_product, product_count);
    fp32_product.batch_count = product_count;
    // This may choose `multiply_small_k`, which has called this function. But it converts no fp32 operands.
    choose_gemm_algorithm(fp32_product).compute(fp32_product);
    c.write_products(first_product, product_count);
  }
}

// Returns up to how many rows `multiply_small_k` is faster than other algorithms. All limits are measured.
size_t max_rows_for_small_k(const gemm_product& gemm) {
  constexpr size_t max_rows = 16, max_rows_of_single_column = 255, min_long_row_length = 4;
  if (has_fp32_operands(gemm)) {
    // Other algorithms read contiguous columns of A in place, and rows if they aren't too short. Packing A for a single
    // column takes longer than the product.
    const bool has_contiguous_columns = gemm.a.stride[0] == 1;
    const bool has_long_contiguous_rows = gemm.a.stride[1] == 1 && gemm.k >= min_long_row_length;
    const bool avoids_packing = gemm.n == 1 && !has_contiguous_columns && !has_long_contiguous_rows;
    return avoids_packing ? max_rows_of_single_column : max_rows;
  }
  // Many tiny products are converted to fp32 together.
  return gemm.n <= 16 ? max_converted_rows : max_rows;
}

}  // namespace

bool has_small_k(const gemm_product& gemm) {
  return gemm.k > 0 && gemm.k <= max_small_k && gemm.m <= max_rows_for_small_k(gemm) && gemm.alpha == 1;
}

void multiply_small_k(const gemm_product& gemm) {
  if (has_fp32_operands(gemm)) return run_small_k_kernel(select_kernels_for_cpu(gemm_table).multiply_small_k, gemm);
  // B and C must fit into the buffers, so wide ones are computed in several parts. These begin at multiples of 8
  // columns, so that the order of additions stays the same.
  const size_t max_columns = max_converted_values / std::max(gemm.m, gemm.k) / 8 * 8;
  if (gemm.n <= max_columns) return multiply_small_k_converted(gemm);
  for_each_batch_item(gemm, [&](const gemm_product& batch_item) {
    for (size_t j = 0; j < gemm.n; j += max_columns) {
      const range columns = {j, std::min(gemm.n, j + max_columns)};
      multiply_small_k_converted(batch_item.restrict_to_tile({.rows = {0, gemm.m}, .columns = columns}));
    }
  });
}

bool needs_order_of_k(const gemm_product& gemm) { return gemm.in_order; }

void multiply_in_order(const gemm_product& gemm) {
  run_small_k_kernel(select_kernels_for_cpu(gemm_table).multiply_small_k_in_order, gemm);
}

}  // namespace velt
