/*
 * Checks a strided product, chooses where it can run, reserves its scratch memory and emits its
 * kernel call. `dims` ties these steps together: it tells which dimension of each tensor is the
 * row, column, inner or a batch dimension, so it must be set before sizes are read. Errors surface
 * in `validate`, while the later steps return 0 or the result of the emitted call.
 */
#include "ops/matmul/strided_matmul_op.h"

#include "graph/ir/options.h"
#include "ops/matmul/back_end.h"

namespace velt::graph_compiler::op {

std::string strided_matmul::to_string() const {
  return output("output")->name() + " = strided_matmul(x=" + input("input0")->name() +
         ", y=" + input("input1")->name() + ")";
}

// Checks the ranks, strides and types of the operands. Returns 0, or another value after logging an error.
int strided_matmul::validate() {
  const Tensor &x = *input("input0"), &y = *input("input1"), &out = *output("output");
  if (out.rank() != x.rank() || out.rank() != y.rank())
    return reject(*this, MessageLevel::error, "strided matmul op expect inputs and output have the same rank");
  // `find_foldable_permute` tests the input of a permutation for the same stride before the
  // product is made to read it.
  if (x.strides.back() != 1 || y.strides.back() != 1)
    return reject(*this, MessageLevel::unsupported, "strided matmul op requires final dimension to have stride 1");
  const struct { const Tensor& tensor; const char* description; } operands[] = {
      {x, "input0 types"}, {y, "input1 types"}, {out, "output type"}};
  for (const auto& [tensor, description] : operands)
    if (!is_floating(tensor.data_type))
      return reject(*this, MessageLevel::unsupported,
                    "strided matmul op requires " + std::string(description) + " to be FP16, BF16 or FP32");
  return 0;
}

SupportedUnits strided_matmul::supported_target_units() const {
  const auto size = [](const Tensor& tensor, int64_t dim) { return tensor.shape[static_cast<size_t>(dim)]; };
  const Tensor &x = *input("input0"), &out = *output("output");
  // Sizes are looked up through `dims` because an operand may still be in its order before a
  // permutation. For example, with perm = {0, 1, 3, 2} and x of shape {2, 3, 7, 5}, an inner
  // dimension 3 has become perm[3] = 2, so k is 7, not 5.
  const int64_t m = size(out, dims.out_row), n = size(out, dims.out_column), k = size(x, dims.left_inner);
  // Both output sizes count, but k doesn't: 16 x 16 qualifies, 64 x 15 does not.
  const bool is_large_enough = m >= 16 && n >= 16;
  return supported_units_for_product(*this, m, n, k, is_large_enough);
}

int strided_matmul::finalize_kernel(TargetUnit unit) {
  create_or_resize_scratch(*this, operation_scratch_size(*this, unit, dims));
  return 0;
}

int strided_matmul::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) {
  const product_kernel_ids& kernels = product_kernel_table[static_cast<size_t>(choose_back_end(*this, unit))];
  const auto emit_kernel = [&](uint32_t kernel, const auto& params) {
    return emit_kernel_call(builder, *this, ir_tensors, kernel, params, {"output", "scratch?"}, {"input1", "input0"});
  };
  // Without dynamic operands, the parameters are built for the static kernel. Otherwise, the
  // strided kernel gets only the dimension roles, the compute type and the threading option, with
  // no sizes among them.
  if (!has_dynamic_operand(*this)) return emit_kernel(kernels.static_sizes, matmul_make_params(*this, dims));
  const velt_graph_strided_matmul_params dynamic_params{.dims = dims,
                                                        .compute_type = resolve_compute_type(*this),
                                                        .single_thread = has_single_thread_option(*this)};
  return emit_kernel(kernels.strided, dynamic_params);
}

}  // namespace velt::graph_compiler::op
