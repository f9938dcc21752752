#include "ops/matmul/product.h"

#include "kernels/fully_connected/fully_connected.h"
#include "kernels/gemm/gemm.h"
#include "ops/arithmetic/run_kernel.h"

#include <algorithm>

namespace velt {

bool load(const OpCall& call, std::initializer_list<view*> operands) {
  view* const* const views = operands.begin();
  return load_views(call, operands) && (element_count(*views[0]) == 0 || operands.size() < 3 ||
                                        holds_its_elements(*views[1]) || holds_its_elements(*views[2]));
}

std::optional<tensor_rows> even_rows(const view& v) {
  loop_nest<1> rows;
  for (size_t d = v.rank - 1; d-- > 0;) rows.add(v.size[d], {v.stride[d]});
  drop_units(rows), merge(rows);
  if (rows.rank > 1) return std::nullopt;
  return tensor_rows{rows.run_count(), v.size[v.rank - 1], rows.stride[0][0]};
}

void fold_rows(velt_graph_matmul_params& r) {
  for (; r.batch_rank > 0 && !r.transpose_x; --r.batch_rank) {
    const uint64_t i = r.batch_rank - 1;
    if (r.batch_size[i] == 1) continue;                // however far apart more of them would lie
    if (r.right_batch_stride[i] != 0 || r.left_batch_stride[i] != r.rows * r.left_row_stride ||
        r.out_batch_stride[i] != r.rows * r.out_row_stride)
      return;
    r.rows *= r.batch_size[i];
  }
}

loop_nest<3> batch_of(const velt_graph_matmul_params& r) {
  const auto step = [](uint64_t stride) { return static_cast<ptrdiff_t>(stride); };
  loop_nest<3> batch;
  for (size_t i = r.batch_rank; i-- > 0;)
    batch.add(r.batch_size[i],
              {step(r.out_batch_stride[i]), step(r.right_batch_stride[i]), step(r.left_batch_stride[i])});
  return batch;
}

// The matrices of c = a * b, in the order of `gemm`.
struct column_major { view a, b, c; };
static column_major matrices_of(const velt_graph_matmul_params& r, const view& out, const view& right,
                                const view& left) {
  const auto arranged = [](const view& from, size_t lines, size_t length, uint64_t stride, bool is_turned) {
    const auto step = static_cast<ptrdiff_t>(stride);
    return matrix_view(from.data, from.data_type, lines, length, is_turned ? 1 : step, is_turned ? step : 1);
  };
  return {arranged(right, r.columns, r.inner, r.right_row_stride, !r.transpose_y),
          arranged(left, r.inner, r.rows, r.left_row_stride, !r.transpose_x),
          arranged(out, r.columns, r.rows, r.out_row_stride, true)};
}

int run_product(velt_graph_matmul_params r, const view& out, const view& right, const view& left, const view& bias,
                float beta) {
  if (element_count(out) == 0) return 0;
  fold_rows(r);
  const auto [a, b, c] = matrices_of(r, out, right, left);
  return gemm_batch(a, b, c, bias, 1, beta, batch_of(r), r.single_thread ? 1 : 0);
}

int run_as_layers(const velt_graph_matmul_params& r, const view& out, const view& right, const view& left,
                  const view& bias) {
  const auto [a, b, c] = matrices_of(r, out, right, left);
  return fully_connected_batch(b, transposed(a), bias, c, {}, batch_of(r), r.single_thread ? 1 : 0);
}

static bool is_elementwise(const contraction_terms& t) {
  if (t.matrices || t.accumulate || t.half_sums || t.alpha != 1 || t.a_type != t.out_type || t.b_type != t.out_type)
    return false;
  for (size_t k = 0; k < t.summed.rank; ++k)
    if (t.summed.size[k] != 1) return false;
  for (size_t k = 0; k < t.kept.rank; ++k)
    if (t.kept.stride[0][k] == 0 && t.kept.size[k] != 1) return false;
  return true;
}

int multiply_and_sum(const contraction_terms& terms, void* out, const void* a, const void* b, size_t threads) {
  const arithmetic_kernel* const multiply_add =
      is_elementwise(terms) ? get_ternary_arithmetic_kernel(terms.out_type, VELTArithmeticMultiplyAdd) : nullptr;
  if (!multiply_add) return contract(terms, out, a, b, threads);
  const auto operand = [&](size_t i, const void* data) {
    view v;
    v.rank = terms.kept.rank;
    std::copy_n(terms.kept.size.begin(), v.rank, v.size);
    std::copy_n(terms.kept.stride[i].begin(), v.rank, v.stride);
    v.data = const_cast<void*>(data);
    v.data_type = terms.out_type;
    return v;
  };
  static constexpr float zero = 0;                     // in any type
  view last;
  last.data = const_cast<float*>(&zero);
  last.data_type = terms.out_type;
  const std::array<view, 4> operands{operand(0, out), operand(1, a), operand(2, b), last};
  run_kernel(*multiply_add, plan_elementwise<4>(operands, run_rule::longest, false, threads == 1),
             kernel_operands<4>(operands), threads);
  return 0;
}

bool all_floating(const Operands& operands, size_t most_bias_rank) {
  const auto fits = [&](const IR::SerializedTensor& tensor) {
    return is_floating(operands.type_of(tensor));
  };
  if (!fits(operands.output())) return false;
  for (size_t i = 0; i < std::min<size_t>(3, operands.input_count()); ++i)
    if (!fits(operands.input(i))) return false;
  return operands.input_count() < 3 || (operands.input(2).rank >= 1 && operands.input(2).rank <= most_bias_rank);
}

}  // namespace velt
