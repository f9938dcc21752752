/*
 * Describes the persistent memory that caches the noise, and emits the kernel call that uses it.
 * Both take their size from `gumbel_buffer_size` and must agree, because the kernel finds its fill
 * counter right behind that many floats. The memory's offset must be set before `generate_ir`
 * copies it.
 */
#include "ops/random/gumbelmax_op.h"

#include "ops/random/records.h"

namespace velt::graph_compiler::op {

std::string gumbelmax::to_string() const {
  return output("output")->name() + " = gumbelmax(input=" + input("input")->name() + ")";
}

Tensor* gumbelmax::get_persistent_memory() const {
  if (memory_) return memory_.get();
  memory_ = std::make_unique<Tensor>("persistent_memory(for:" + output("output")->name() + ")");
  memory_->data_type = 1;                       // elements are bytes
  memory_->set_shape({static_cast<int64_t>(gumbel_memory_bytes(gumbel_buffer_size))});
  return memory_.get();
}

int gumbelmax::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  IR::gen::Operation call = make_kernel_call(*this, ir_tensors, KERNEL_GUMBELMAX, {"output"}, {"input"});
  // The counts ignore shapes: a 1x10 input gives count = 10, and a 2x3 output gives samples = 6.
  call.set_parameters(gumbelmax_params{.alpha = 1,
                                       .beta = 0,
                                       .count = static_cast<uint64_t>(input("input")->num_elements()),
                                       .samples = static_cast<uint64_t>(output("output")->num_elements()),
                                       .buffer_size = gumbel_buffer_size});
  call.persistent_offset = persistent_memory_offset_;
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
