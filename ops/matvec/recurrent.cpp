// Small fp16 products in recurrent networks, for which the first generation of the VXA (a matrix accelerator) has fused
// kernels. The kernels add a bias after the product. For some pruned weights, they also compute a chain of reshape,
// add, reshape and relu.
#include "foundation/message.h"
#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "graph/ir/options.h"
#include "kernels/sparse_weights/buffer.h"
#include "ops/matvec/matvec_op.h"
#include "ops/matvec/records.h"
#include "ops/sparse_weights/encoded_constant.h"

namespace velt::graph_compiler::op {
namespace {

bool is_fp16(const Tensor* tensor) { return tensor->data_type == VELTDataTypeFloat16; }

Tensor* get_other_input(const Operation& op, const Tensor* known_input) {
  return op.input(op.input("input0") == known_input ? "input1" : "input0");
}

// Returns the id of the kernel for a combination of fused operations and an encoding of the weights (0: dense). Returns
// 0 if there is no such kernel.
uint32_t choose_wavernn_kernel(matvec::recurrent_path path, uint32_t encoding) {
  // Ids of the encodings "6:8" and "14:16" of sparse weights, from kernels/sparse_weights/encodings/slots.cpp.
  constexpr uint32_t encoding_6_8 = 0x20275BAA, encoding_14_16 = 0xBEB79BBA;
  switch (path) {
    case matvec::dense_with_bias: return encoding == 0 ? KERNEL_MATVEC_WAVERNN_0 : 0u;
    case matvec::sparse_with_bias:
      if (encoding == encoding_6_8) return KERNEL_SPARSE_MATVEC_WAVERNN_0;
      return encoding == encoding_14_16 ? KERNEL_SPARSE_MATVEC_WAVERNN_2 : 0u;
    case matvec::sparse_chain:
      if (encoding == encoding_6_8) return KERNEL_SPARSE_MATVEC_WAVERNN_1;
      return encoding == encoding_14_16 ? KERNEL_SPARSE_MATVEC_WAVERNN_3 : 0u;
    default: return 0;
  }
}

}  // namespace

// Returns the operations that a kernel for recurrent networks can compute together with this product. Returns an object
// with the path `product_only` if there is no such kernel.
matvec::recurrent_fusion matvec::find_recurrent_fusion() const {
  const Tensor *x = input("vector"), *w = input("matrix"), *out = output("output"), *bias = find_input("bias");
  if (compute_path != product_only) return {};
  if (owner->options()->get_predefined_optimizations() != PredefinedOptimization::WaveRNN) return {};
  if (get_target_hardware(target_of(*this)).vxa_generation != 1) return {};
  if (!is_fp16(x) || !is_fp16(w) || !is_fp16(out) || (bias && !is_fp16(bias))) return {};
  const int64_t k = inner_size(), n = outer_size();
  const bool has_single_row = out->num_elements() == n;
  if (!has_single_row) return {};

  // Each kernel only supports some sizes. The one for dense weights also needs a bias.
  if (are_marked_as_pruned(*w)) {
    if (n % 32 == 0 && k % 16 == 0) return add_bias_to_fusion(sparse_with_bias);
    if (n % 16 == 0 && k % 32 == 0 && !bias) return find_sparse_chain();
    return {};
  }
  constexpr int64_t max_dense_k = 96;
  if (n % 32 != 0 || k > max_dense_k) return {};
  const recurrent_fusion dense_fusion = add_bias_to_fusion(dense_with_bias);
  const bool has_bias = bias || dense_fusion.bias;
  return has_bias ? dense_fusion : recurrent_fusion{};
}

// Returns the fusion with a following addition of a bias, or without it if there is none or the product has a bias.
matvec::recurrent_fusion matvec::add_bias_to_fusion(recurrent_path fused_path) const {
  const recurrent_fusion fusion_without_addition{.compute_path = fused_path};
  const Tensor* const out = output("output");
  if (find_input("bias")) return fusion_without_addition;
  const Operation* const add = find_sole_user(out, "add");
  if (!add) return fusion_without_addition;
  Tensor* const addend = get_other_input(*add, out);
  const Tensor* const sum = add->output("output");
  const bool is_bias = addend->rank() == 1 && addend->shape[0] == out->shape.back() && is_fp16(addend) &&
                       is_fp16(sum) && sum->shape == out->shape;
  if (!is_bias) return fusion_without_addition;
  return {.compute_path = fused_path, .bias = addend, .last_op = add};
}

// Finds a chain of reshape, add, reshape and relu after the product, as in the model WaveRNN. The n elements of the
// product are reshaped to two rows of n / 2. Only some encodings of sparse weights have a kernel for such a chain. So
// the weights are encoded here, to find out which encoding supports them.
matvec::recurrent_fusion matvec::find_sparse_chain() const {
  recurrent_fusion chain{.compute_path = sparse_chain};
  const Tensor* last_output = output("output");
  for (const std::string_view kind : {"reshape", "add", "reshape", "relu"}) {
    chain.last_op = find_sole_user(last_output, kind);
    if (!chain.last_op || !is_fp16(chain.last_op->output("output"))) return {};
    if (kind == "add") chain.bias = get_other_input(*chain.last_op, last_output);
    last_output = chain.last_op->output("output");
  }
  const int64_t n = outer_size();
  const size_t rank = last_output->rank();
  const bool has_two_rows = rank >= 2 && last_output->shape[rank - 2] == 2;
  if (!has_two_rows || last_output->num_elements() != n) return {};
  if (chain.bias->num_elements() != n || !chain.bias->is_contiguous()) return {};
  const uint32_t encoding = buffer_reader(encode_pruned_weights()).encoding_id();
  const bool has_kernel = choose_wavernn_kernel(sparse_chain, encoding) != 0;
  return has_kernel ? chain : recurrent_fusion{};
}

void matvec::apply_recurrent_fusion(const recurrent_fusion& fusion) {
  compute_path = fusion.compute_path;
  if (fusion.bias) set_input("bias", fusion.bias);
  if (fusion.last_op) owner->take_over_output(fusion.last_op->output("output"), this, "output");
}

uint32_t matvec::wavernn_kernel_id() const {
  if (compute_path == product_only) return 0;
  const uint32_t kernel = choose_wavernn_kernel(compute_path, sparse_encoding_id);
  const bool needs_kernel = compute_path != dense_with_bias;
  if (!kernel && needs_kernel) return report_failure<0u>("VELT QEF Matvec Create: unexpected compute path");
  return kernel;
}

// Returns the size in bytes of the scratch buffer, which only the kernel for dense weights needs.
uint64_t matvec::get_scratch_size(TargetUnit) const {
  const auto k = static_cast<uint64_t>(inner_size());
  if (compute_path != dense_with_bias || k <= 8) return 0;
  const uint64_t blocks_of_8 = (k + 7) / 8;
  return element_bytes(input("vector")->data_type) * 256 * blocks_of_8;
}

}  // namespace velt::graph_compiler::op
