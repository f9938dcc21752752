// What the compiler knows of the kernels of convolutions: a row for each. Those that run here stand in
// conv_kernels.cpp, those of devices in devices/conv_kernels.cpp.
#pragma once

#include "ops/convolution/conv_op.h"

namespace velt::graph_compiler::op {

// Bytes that a kernel wants beside its operands.
struct conv_memory {
  uint64_t own = 0;                      // in a tensor "scratch"; the largest number when they can't be counted
  uint64_t shared = 0;                   // in the scratch area, which serves one operation after another
};

struct conv_kernel {
  uint32_t first, last;                  // ids
  void (*write_record)(const conv& op, IR::gen::Operation& call);
  weight_format (*weights)(const conv& op) = nullptr;        // how it reads those that are constant; null: as they are
  conv_memory (*memory)(const conv& op) = nullptr;           // null: none
  SupportedUnits units = {};
};
extern const std::span<const conv_kernel> kernels_of_this_machine, kernels_of_devices;

// Whether the target is a machine like this one, whose kernels find their memory themselves.
bool runs_here(const conv& op);

// A row without functions where there is no such kernel.
const conv_kernel& find_conv_kernel(uint32_t id);

// --- Records ------------------------------------------------------------------------------------------------------

template <auto Make, uint64_t Alignment = 8> void write_record(const conv& op, IR::gen::Operation& call) {
  call.set_parameters(Make(op));
  call.parameter_alignment = Alignment;
}

// What they all say in the same words.
template <class Record> void write_choice(Record& record, const conv_choice& given) {
  record.has_bias = given.has_bias;
  record.single_thread = given.single_thread;
  record.compute_type = given.compute_type;
}

// What those say that have no layer. Operations list windows from the outermost dimension on, and records x first. Pads
// are those of the model, or the kernel's.
template <class Record> Record begin_record(const conv& op, bool has_own_pads = false) {
  Record record{};
  write_choice(record, op.choice());
  for (size_t k = 0; k < 2; ++k) {
    record.window[k] = uint64_t(op.window[1 - k]);
    record.stride[k] = uint64_t(op.strides[1 - k]);
    record.dilation[k] = uint64_t(op.dilations[1 - k]);
  }
  for (size_t k = 0; k < 4; ++k) {
    const size_t at = (k + 2) % 4;
    record.pad[k] = uint64_t(op.pads[at] - (has_own_pads ? 0 : op.end_excess[at]));
  }
  record.groups = uint64_t(op.groups);
  return record;
}

template <class Record> void write_activation(Record& record, const conv& op) {
  if (!op.activation) return;
  const VELTActivation fused = op.activation->fused();
  record.activation = static_cast<uint32_t>(fused.function);
  record.alpha = fused.alpha;
  record.beta = fused.beta;
}

compact_convolution_params make_compact_record(const conv& op);
conv_dynamic_params make_dynamic_record(const conv& op);

}  // namespace velt::graph_compiler::op
