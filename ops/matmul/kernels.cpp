// Matrix products: executors, shapes, and what their records must say.
#include "graph/runtime/shape_routines.h"
#include "ops/absent_hardware/absent.h"
#include "ops/fused.h"
#include "ops/matmul/back_end.h"
#include "ops/matmul/product.h"
#include "ops/matvec/back_ends.h"
#include "qef/shape_rules_layers.h"

#include <velt/compile.h>

#include <algorithm>
#include <iterator>

namespace velt {
namespace {

struct product_operands {
  view out, right, left, bias;

  bool load(const OpCall& call) {
    if (!velt::load(call, {&out, &right, &left, &bias})) return false;
    if (bias.rank > 1) {                               // one value per column, whatever stands before them
      bias.size[0] = element_count(bias) ? bias.size[bias.rank - 1] : 0;
      bias.stride[0] = bias.stride[bias.rank - 1];
      bias.rank = 1;
    }
    return true;
  }
};

// Whether the operands' sizes are those of a product; a batch dimension of size 1 is broadcast.
bool fits(const product_dims& dims, const product_operands& o) {
  const auto size = [](const view& v, int64_t dim) { return dim < 0 ? 1 : v.size[dim]; };
  for (size_t i = 0; i + 2 < o.out.rank; ++i) {
    const size_t n = size(o.out, dims.out_batch[i]), a = size(o.left, dims.left_batch[i]),
                 b = size(o.right, dims.right_batch[i]);
    if ((a != n && a != 1) || (b != n && b != 1) || (a != n && b != n)) return false;
  }
  return size(o.left, dims.left_row) == size(o.out, dims.out_row) &&
         size(o.right, dims.right_column) == size(o.out, dims.out_column) &&
         size(o.left, dims.left_inner) == size(o.right, dims.right_inner);
}

// Records know matrices whose inner dimension of the two has neighbouring elements.
bool has_lines(const view& v, int64_t one, int64_t other) {
  const int64_t inner = std::max(one, other);
  return v.stride[inner] == 1 || v.size[inner] < 2;
}

bool all_have_lines(const product_dims& dims, const product_operands& o) {
  return has_lines(o.out, dims.out_row, dims.out_column) && has_lines(o.left, dims.left_row, dims.left_inner) &&
         has_lines(o.right, dims.right_column, dims.right_inner);
}

std::optional<product_dims> dims_of(const matmul_dynamic_params& r, const product_operands& o) {
  if (o.out.rank != std::max(o.left.rank, o.right.rank)) return {};
  return plain_product(o.right.rank, o.left.rank, r.transpose_y, r.transpose_x);
}
std::optional<product_dims> dims_of(const velt_graph_strided_matmul_params& r, const product_operands&) {
  return r.dims;
}

// A product of the sizes that its operands have now.
struct sized_product {
  product_operands operands;
  velt_graph_matmul_params record;

  // Makes the record, unless that of the operation is one; answers what stands against it.
  struct complaint { uint32_t level = 0; const char* text = nullptr; };
  complaint plan(const velt_graph_matmul_params& how) { return record = how, complaint{}; }
  template <class Record> complaint plan(const Record& how) {
    operands.out = in_groups(operands.out, operands.right);
    const auto dims = dims_of(how, operands);
    if (!dims || !fits(*dims, operands)) return {8, "matmul op detected incompatible tensor shapes"};
    if (!all_have_lines(*dims, operands)) return {2, "matmul op requires final dimension to have stride 1"};
    record = matmul_make_params(*dims, operands.out, operands.right, operands.left);
    record.single_thread = how.single_thread != 0;
    if (operands.bias.rank && element_count(operands.bias) != record.columns)
      return {8, "matmul op detected incompatible tensor shape for bias"};
    return {};
  }
};

template <class Record, bool as_layers> int execute_matmul_op(const OpCall& call) {
  const SizedPlan<sized_product> sized(call, [&](sized_product& made) {
    if (!made.operands.load(call)) return false;
    const auto problem = made.plan(op_params<Record>(call));
    return !problem.text || call.fail(problem.level, problem.text) == 0;
  });
  if (!sized) return -1;
  product_operands o = sized->operands;
  if (element_count(o.out) == 0) return 0;
  if (!find_data(call, {&o.out, &o.right, &o.left, &o.bias})) return -1;
  return as_layers ? run_as_layers(sized->record, o.out, o.right, o.left, o.bias)
                   : run_product(sized->record, o.out, o.right, o.left, o.bias);
}

// --- Shapes ---

product_back_end back_end_of(uint32_t kernel_id) {
  const auto* row = std::ranges::find_if(kernels_of_product, [&](const product_kernels& kernels) {
    return kernels.dynamic == kernel_id || kernels.strided_dynamic == kernel_id;
  });
  return row == std::end(kernels_of_product) ? product_back_end::intel64 : product_back_end(row - kernels_of_product);
}

// The shapes of a product's matrices, and the type of its bias. Nothing while a size is unknown.
std::optional<product_operands> shapes_of(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  product_operands o{};
  if (!load_shapes({context, op, {}}, {&o.out, &o.right, &o.left})) return std::nullopt;
  if (op.input_count > 2)
    o.bias.data_type = get_tensor_data_type(context, get_op_tensor(context, op, op.output_count + 2u));
  return o;
}

// Matrix hardware takes few rows as matrix-vector products. Answers how many, or 0 when it doesn't.
uint64_t rows_for_matvec(const product_operands& o, const velt_graph_matmul_params& p, product_back_end back_end) {
  const uint64_t most = back_end == product_back_end::intel64 ? 0 : back_end == product_back_end::neon ? 15 : 3;
  if (p.transpose_x || p.rows > most) return 0;
  for (const view* operand : {&o.right, &o.left}) {
    const bool has_batches = operand->rank == o.out.rank;
    if (has_batches ? !std::equal(o.out.size, o.out.size + p.batch_rank, operand->size) : operand->rank != 2) return 0;
  }
  uint64_t rows = p.rows;
  for (size_t i = 0; i < p.batch_rank && o.right.rank == 2; ++i) rows *= p.batch_size[i];
  return rows;
}

uint64_t scratch_size_for_matvec(const product_operands& o, const velt_graph_matmul_params& p, uint64_t rows,
                                 product_back_end back_end) {
  return matvec_scratch_size(
      {.rows = rows, .n = p.columns, .k = p.inner, .row_major = p.transpose_y != 0},
      {o.left.data_type, o.right.data_type, o.out.data_type, o.bias.data_type, p.compute_type}, back_end);
}

// The workspace grows with the sizes.
template <class Record> int write_scratch_size(const ShapeCall& call) {
  const auto o = call.op.output_count < 2 ? std::nullopt : shapes_of(call.context, call.op);
  if (!o) return 0;
  const auto& how = op_params<Record>(call);
  velt_graph_matmul_params params = matmul_make_params(*dims_of(how, *o), o->out, o->right, o->left);
  params.compute_type = how.compute_type;
  const product_back_end back_end = back_end_of(call.op.kernel_id);
  const uint64_t rows = std::is_same_v<Record, matmul_dynamic_params> ? rows_for_matvec(*o, params, back_end) : 0;
  const uint64_t bytes = rows ? scratch_size_for_matvec(*o, params, rows, back_end)
                              : product_scratch_size(back_end, params, o->out, o->right, o->left, o->bias.data_type);
  call.sizes(1).set(0, static_cast<int64_t>(bytes));
  return 0;
}

int deduce_matmul(const ShapeCall& call, bool transpose_x, bool transpose_y) {
  QEF::shape result;
  const std::string problem =
      QEF::shape_rules::matmul(input_sizes(call, 1), input_sizes(call, 0), transpose_x, transpose_y, result);
  return write_sizes(call, problem, result);
}

int deduce_matmul_shape(const ShapeCall& call) {
  const auto& record = op_params<velt_graph_matmul_params>(call);
  return deduce_matmul(call, record.transpose_x, record.transpose_y);
}

int deduce_matmul_dynamic_shape(const ShapeCall& call) {
  const auto& r = op_params<matmul_dynamic_params>(call);
  const int failure = deduce_matmul(call, r.transpose_x, r.transpose_y);
  return failure ? failure : write_scratch_size<matmul_dynamic_params>(call);
}

int deduce_matmul_large_n_repack_shape(const ShapeCall& call) {
  const QEF::shape right = input_sizes(call, 0), left = input_sizes(call, 1);
  if (call.output().rank != 2 || right.rank != 3 || left.rank != 2)
    return deduce_matmul(call, false, false);
  QEF::shape result;
  result.add(left[0]);
  result.add(right[0] * right[2]);
  return write_sizes(call, {}, result);
}

int deduce_strided_matmul_shape(const ShapeCall& call) {
  const product_dims& dims = op_params<velt_graph_strided_matmul_params>(call).dims;
  const QEF::shape right = input_sizes(call, 0), left = input_sizes(call, 1);
  const auto at = [](const QEF::shape& shape, int64_t dim) { return shape[static_cast<size_t>(dim)]; };
  QEF::shape result = left;
  const auto set = [&](int64_t dim, int64_t size) { result[static_cast<size_t>(dim)] = size; };
  set(dims.out_row, at(left, dims.left_row));
  set(dims.out_column, at(right, dims.right_column));
  for (size_t i = 0; i + 2 < result.rank; ++i) {
    const int64_t a = at(left, dims.left_batch[i]), b = at(right, dims.right_batch[i]);
    set(dims.out_batch[i], a < 0 || b < 0 ? QEF::shape::unknown : a == 1 ? b : a);
  }
  const int failure = write_sizes(call, {}, result);
  return failure ? failure : write_scratch_size<velt_graph_strided_matmul_params>(call);
}

}  // namespace

std::optional<velt_graph_matmul_params> find_product(const GraphInternal& context,
                                                     const IR::SerializedOperationV3& op) {
  const auto folded = [](velt_graph_matmul_params product) {
    fold_rows(product);
    return product;
  };
  if (op.kernel_id == KERNEL_MATMUL_INTEL64) return folded(op_params<velt_graph_matmul_params>(context, op));
  const bool is_strided = op.kernel_id == KERNEL_EINSUM_STRIDED_MATMUL_INTEL64_DYNAMIC;
  if (!is_strided && op.kernel_id != KERNEL_MATMUL_INTEL64_DYNAMIC) return std::nullopt;
  const auto operands = shapes_of(context, op);
  if (!operands) return std::nullopt;
  sized_product product{*operands, {}};
  const auto problem = is_strided ? product.plan(op_params<velt_graph_strided_matmul_params>(context, op))
                                  : product.plan(op_params<matmul_dynamic_params>(context, op));
  return problem.text ? std::nullopt : std::optional(folded(product.record));
}

namespace {

// --- Records ---

bool is_product(const Operands& operands) {
  return all_floating(operands, max_rank) && operands.output().rank >= 2 && operands.input(0).rank >= 2 &&
         operands.input(1).rank >= 2;
}

// Whether `dims` and `batch_dims` name each dimension of a tensor once.
bool names_all(size_t rank, std::initializer_list<int64_t> dims, const int64_t (&batch_dims)[8]) {
  uint32_t named = 0;
  const auto name = [&](int64_t dim) {
    if (dim >= 0 && static_cast<size_t>(dim) < rank) named |= 1u << dim;
  };
  std::ranges::for_each(dims, name);
  std::for_each_n(batch_dims, rank - dims.size(), name);
  return named == (1u << rank) - 1;
}

}  // namespace

bool verify(const velt_graph_matmul_params& r, const Operands& operands) {
  if (!is_product(operands) || r.batch_rank > max_rank - 2) return false;
  if (!operands.is_static(operands.output())) return false;
  for (size_t i = 0; i < std::min<size_t>(3, operands.input_count()); ++i)
    if (!operands.is_static(operands.input(i))) return false;
  const auto elements = [&](const IR::SerializedTensor& tensor) {
    const auto count = checked_element_count(make_tensor_shape_view(operands.graph, tensor));
    return count.value_or(0);
  };
  const auto last_size = [&](const IR::SerializedTensor& tensor) {
    return make_tensor_shape_view(operands.graph, tensor).size[tensor.rank - 1];
  };
  const auto room = [&](const IR::SerializedTensor& tensor) {
    return operands.reachable_bytes(tensor) / element_bytes(operands.type_of(tensor));
  };
  // What the record reaches of an operand, in batches of lines.
  const auto fits = [&](const IR::SerializedTensor& tensor, uint64_t lines, uint64_t length, uint64_t stride,
                        const uint64_t (&batch_stride)[8]) {
    view all;
    const auto add = [&](uint64_t size, uint64_t step) {
      all.size[all.rank] = size;
      all.stride[all.rank++] = static_cast<ptrdiff_t>(step);
    };
    add(lines, stride);
    add(length, 1);
    for (size_t i = 0; i < r.batch_rank; ++i) add(r.batch_size[i], batch_stride[i]);
    if (r.inner == 0 && &tensor != &operands.output()) return true;
    const auto last = spanned_elements(all);
    return last && *last <= room(tensor);
  };
  std::optional<uint64_t> count = checked_mul(r.rows, r.columns);
  for (size_t i = 0; i < r.batch_rank && count; ++i) count = checked_mul(*count, r.batch_size[i]);
  const IR::SerializedTensor &out = operands.output(), &right = operands.input(0), &left = operands.input(1);
  if (!count || *count != elements(out)) return false;
  if (*count == 0) return true;
  return r.inner <= std::max(room(left), room(right)) &&
         (operands.input_count() < 3 ||
          (last_size(operands.input(2)) == r.columns && elements(operands.input(2)) != 0)) &&
         fits(out, r.rows, r.columns, r.out_row_stride, r.out_batch_stride) &&
         fits(left, r.transpose_x ? r.inner : r.rows, r.transpose_x ? r.rows : r.inner, r.left_row_stride,
              r.left_batch_stride) &&
         fits(right, r.transpose_y ? r.columns : r.inner, r.transpose_y ? r.inner : r.columns, r.right_row_stride,
              r.right_batch_stride);
}

bool verify(const matmul_dynamic_params&, const Operands& operands) { return is_product(operands); }

bool verify(const velt_graph_strided_matmul_params& record, const Operands& operands) {
  const product_dims& r = record.dims;
  const size_t rank = operands.output().rank;
  return is_product(operands) && operands.input_count() == 2 && operands.input(0).rank == rank &&
         operands.input(1).rank == rank && names_all(rank, {r.left_row, r.left_inner}, r.left_batch) &&
         names_all(rank, {r.right_column, r.right_inner}, r.right_batch) &&
         names_all(rank, {r.out_row, r.out_column}, r.out_batch) && r.out_row < r.out_column;
}

namespace {

template <class Record, bool as_layers = false>
constexpr KernelRow present(KernelName name, int (*shapes)(const ShapeCall&)) {
  return kernel<Record>(name, 1, 2, execute_matmul_op<Record, as_layers>, shapes);
}

// Products for hardware that models are compiled for.
constexpr KernelRow absent(KernelName name) { return kernel_without_params(name, 0, 0, execute_for_absent_hardware); }
constexpr KernelRow absent_dynamic(KernelName name) {
  return kernel<matmul_dynamic_params>(name, 1, 2, execute_for_absent_hardware, deduce_matmul_dynamic_shape);
}
constexpr KernelRow absent_strided(KernelName name) {
  return kernel<velt_graph_strided_matmul_params>(name, 1, 2, execute_for_absent_hardware,
                                                  deduce_strided_matmul_shape);
}

constexpr KernelRow attention(KernelRow row) { return fused(run_fused_attention, row, plan_fused_attention); }

constexpr auto rows = concatenate_tables(std::to_array<KernelRow>({
    attention(present<velt_graph_matmul_params>(named<KERNEL_MATMUL_INTEL64>, deduce_matmul_shape)),
    attention(present<matmul_dynamic_params>(named<KERNEL_MATMUL_INTEL64_DYNAMIC>, deduce_matmul_dynamic_shape)),
    attention(present<velt_graph_strided_matmul_params>(named<KERNEL_EINSUM_STRIDED_MATMUL_INTEL64_DYNAMIC>,
                                                        deduce_strided_matmul_shape)),
    // Weights in groups of columns: each is a layer.
    present<velt_graph_matmul_params, true>(named<KERNEL_MATMUL_LARGE_N_REPACK>, deduce_matmul_large_n_repack_shape),
    present<matmul_dynamic_params, true>(named<KERNEL_MATMUL_LARGE_N_REPACK_DYNAMIC>,
                                         deduce_matmul_large_n_repack_shape),
    absent(named<KERNEL_MATMUL_SME2>),
    absent_dynamic(named<KERNEL_MATMUL_SME2_DYNAMIC>),
}), make_rows<KERNEL_MATMUL_NEON, KERNEL_MATMUL_VXA3>(absent),
    make_rows<KERNEL_MATMUL_NEON_DYNAMIC, KERNEL_MATMUL_VXA3_DYNAMIC>(absent_dynamic),
    make_rows<KERNEL_EINSUM_STRIDED_MATMUL_NEON_DYNAMIC, KERNEL_EINSUM_STRIDED_MATMUL_SME2_DYNAMIC>(absent_strided));

}  // namespace

extern const std::span<const KernelRow> matmul_kernels = rows;

}  // namespace velt
