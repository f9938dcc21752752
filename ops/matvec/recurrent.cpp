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
  if (path == matvec::dense_with_bias) return encoding ? 0u : KERNEL_MATVEC_WAVERNN_0;
  const bool fuses_add_and_relu = path != matvec::sparse_with_bias;
  return encoding == 0x20275BAA   ? KERNEL_SPARSE_MATVEC_WAVERNN_0 + fuses_add_and_relu
         : encoding == 0xBEB79BBA ? KERNEL_SPARSE_MATVEC_WAVERNN_2 + fuses_add_and_relu
                                  : 0;
}

}  // namespace

matvec::recurrent_fusion matvec::find_recurrent_fusion() const {
  const Tensor *x = input("vector"), *w = input("matrix"), *out = output("output"), *bias = find_input("bias");
  if (compute_path != product_only ||
      owner->options()->get_predefined_optimizations() != PredefinedOptimization::WaveRNN ||
      get_target_hardware(target_of(*this)).vxa_generation != 1 || !is_fp16(x) || !is_fp16(w) ||
      // the last condition means that the input has more than one row
      !is_fp16(out) || (bias && !is_fp16(bias)) || out->num_elements() != outer_size())
    return {};

  const auto add_bias_to_fusion = [&](recurrent_path fused_path) -> recurrent_fusion {
    const Operation* add = bias ? nullptr : find_sole_user(out, "add");
    if (!add) return {fused_path};
    Tensor* addend = get_other_input(*add, out);
    const bool is_bias = addend->rank() == 1 && addend->shape[0] == out->shape.back() && is_fp16(addend) &&
                         is_fp16(add->output("output")) && add->output("output")->shape == out->shape;
    return is_bias ? recurrent_fusion{fused_path, addend, add} : recurrent_fusion{fused_path};
  };
  const int64_t k = inner_size(), n = outer_size();
  if (!are_marked_as_pruned(*w)) {
    const recurrent_fusion dense_fusion =
        n % 32 == 0 && k <= 96 ? add_bias_to_fusion(dense_with_bias) : recurrent_fusion{};
    return bias || dense_fusion.bias ? dense_fusion : recurrent_fusion{};
  }
  if (n % 32 == 0 && k % 16 == 0) return add_bias_to_fusion(sparse_with_bias);
  if (bias || n % 16 != 0 || k % 32 != 0) return {};

  recurrent_fusion chain_fusion{sparse_chain};
  const Tensor* last_output = out;
  for (const std::string_view kind : {"reshape", "add", "reshape", "relu"}) {
    chain_fusion.last_op = find_sole_user(last_output, kind);
    if (!chain_fusion.last_op || !is_fp16(chain_fusion.last_op->output("output"))) return {};
    if (kind == "add") chain_fusion.bias = get_other_input(*chain_fusion.last_op, last_output);
    last_output = chain_fusion.last_op->output("output");
  }
  // Only some encodings of sparse weights have a kernel for the whole chain of reshape, add, reshape and relu.
  const bool is_supported = last_output->rank() > 1 && last_output->shape[last_output->rank() - 2] == 2 &&
                            chain_fusion.bias->num_elements() == n && chain_fusion.bias->is_contiguous() &&
                            last_output->num_elements() == n &&
                            choose_wavernn_kernel(sparse_chain, buffer_reader(encode_pruned_weights()).encoding_id());
  return is_supported ? chain_fusion : recurrent_fusion{};
}

void matvec::apply_recurrent_fusion(const recurrent_fusion& fusion) {
  compute_path = fusion.compute_path;
  if (fusion.bias) set_input("bias", fusion.bias);
  if (fusion.last_op) owner->take_over_output(fusion.last_op->output("output"), this, "output");
}

uint32_t matvec::wavernn_kernel_id() const {
  if (compute_path == product_only) return 0;
  const uint32_t kernel = choose_wavernn_kernel(compute_path, sparse_encoding_id);
  return kernel || compute_path == dense_with_bias
             ? kernel
             : report_failure<0u>("VELT QEF Matvec Create: unexpected compute path");
}

// Returns the size in bytes of the scratch buffer, which only the kernel for dense weights needs.
uint64_t matvec::get_scratch_size(TargetUnit) const {
  const auto k = static_cast<uint64_t>(inner_size());
  return compute_path == dense_with_bias && k > 8 ? element_bytes(input("vector")->data_type) * 256 * ((k + 7) / 8) : 0;
}

}  // namespace velt::graph_compiler::op
