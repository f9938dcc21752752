// Small products of recurrent networks in fp16, for which the first generation of the VXA has kernels. They add
// what follows a product; for pruned weights they also do a whole chain of reshape, add, reshape and relu.
#include "foundation/message.h"
#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "graph/ir/options.h"
#include "kernels/sparse_weights/block.h"
#include "ops/matvec/matvec_op.h"
#include "ops/matvec/records.h"
#include "ops/sparse_weights/encoded_constant.h"

namespace velt::graph_compiler::op {
namespace {

bool is_fp16(const Tensor* tensor) { return tensor->data_type == VELTDataTypeFloat16; }

Tensor* other_input(const Operation& op, const Tensor* one) {
  return op.input(op.input("input0") == one ? "input1" : "input0");
}

// The kernel of a path for weights in an encoding, 0 being the dense ones; 0: there is none.
uint32_t choose_wavernn_kernel(matvec::path path, uint32_t encoding) {
  if (path == matvec::dense_with_bias) return encoding ? 0u : KERNEL_MATVEC_WAVERNN_0;
  const bool adds_more = path != matvec::sparse_with_bias;
  return encoding == 0x20275BAA   ? KERNEL_SPARSE_MATVEC_WAVERNN_0 + adds_more
         : encoding == 0xBEB79BBA ? KERNEL_SPARSE_MATVEC_WAVERNN_2 + adds_more
                                  : 0;
}

}  // namespace

matvec::recurrent_step matvec::find_recurrent_step() const {
  const Tensor *x = input("vector"), *w = input("matrix"), *out = output("output"), *bias = find_input("bias");
  if (compute_path != product_only ||
      owner->options()->get_predefined_optimizations() != PredefinedOptimization::WaveRNN ||
      get_target_hardware(target_of(*this)).vxa_generation != 1 || !is_fp16(x) || !is_fp16(w) ||
      !is_fp16(out) || (bias && !is_fp16(bias)) || out->num_elements() != outer_size())          // more than one row
    return {};

  const auto with_bias = [&](path taken) -> recurrent_step {
    const Operation* add = bias ? nullptr : sole_user(out, "add");
    if (!add) return {taken};
    Tensor* other = other_input(*add, out);
    const bool fits = other->rank() == 1 && other->shape[0] == out->shape.back() && is_fp16(other) &&
                      is_fp16(add->output("output")) && add->output("output")->shape == out->shape;
    return fits ? recurrent_step{taken, other, add} : recurrent_step{taken};
  };
  const int64_t k = inner_size(), n = outer_size();
  if (!are_pruned(*w)) {
    const recurrent_step step = n % 32 == 0 && k <= 96 ? with_bias(dense_with_bias) : recurrent_step{};
    return bias || step.bias ? step : recurrent_step{};
  }
  if (n % 32 == 0 && k % 16 == 0) return with_bias(sparse_with_bias);
  if (bias || n % 16 != 0 || k % 32 != 0) return {};

  recurrent_step chain{sparse_chain};
  const Tensor* result = out;
  for (const std::string_view kind : {"reshape", "add", "reshape", "relu"}) {
    chain.last = sole_user(result, kind);
    if (!chain.last || !is_fp16(chain.last->output("output"))) return {};
    if (kind == "add") chain.bias = other_input(*chain.last, result);
    result = chain.last->output("output");
  }
  // No other kernel does all of it.
  const bool fits = result->rank() > 1 && result->shape[result->rank() - 2] == 2 && chain.bias->num_elements() == n &&
                    chain.bias->is_contiguous() && result->num_elements() == n &&
                    choose_wavernn_kernel(sparse_chain, block_reader(encoded_weights()).id());
  return fits ? chain : recurrent_step{};
}

void matvec::take(const recurrent_step& step) {
  compute_path = step.taken;
  if (step.bias) set_input("bias", step.bias);
  if (step.last) owner->take_over_output(step.last->output("output"), this, "output");
}

uint32_t matvec::recurrent_kernel() const {
  if (compute_path == product_only) return 0;
  const uint32_t kernel = choose_wavernn_kernel(compute_path, encoding);
  return kernel || compute_path == dense_with_bias ? kernel
                                                   : refuse<0u>("VELT QEF Matvec Create: unexpected compute path");
}

// What the kernel for dense weights keeps beside its operands.
uint64_t matvec::get_scratch_size(TargetUnit) const {
  const auto k = static_cast<uint64_t>(inner_size());
  return compute_path == dense_with_bias && k > 8 ? element_bytes(input("vector")->data_type) * 256 * ((k + 7) / 8) : 0;
}

}  // namespace velt::graph_compiler::op
