// The compiler's table of convolution kernels. conv_kernels.cpp has the rows for the host, and devices/conv_kernels.cpp
// those for devices.
#pragma once

#include "ops/convolution/conv_op.h"

namespace velt::graph_compiler::op {

// The scratch memory that a kernel needs, in bytes.
struct scratch_requirements {
  uint64_t scratch_tensor_bytes = 0;     // in the operation's own tensor "scratch"; UINT64_MAX on overflow
  uint64_t shared_buffer_bytes = 0;      // in the scratch buffer that all operations use in turn
};

struct conv_kernel {
  uint32_t first_id, last_id;
  void (*write_record)(const conv& op, IR::gen::Operation& call);
  weight_format (*choose_weight_format)(const conv& op) = nullptr;  // returns how to pack weights; null: not packed
  scratch_requirements (*required_scratch)(const conv& op) = nullptr;  // null: no scratch memory
  SupportedUnits units = {};
};
extern const std::span<const conv_kernel> host_conv_kernels, device_conv_kernels;

// Whether the graph is compiled for the host, whose kernels allocate their scratch memory themselves.
bool targets_host(const conv& op);

// Returns the table row of a kernel id, or a row of null pointers if the table doesn't have the id.
const conv_kernel& find_conv_kernel(uint32_t id);

// --- Records ------------------------------------------------------------------------------------------------------

template <auto MakeRecord, uint64_t Alignment = 8> void write_record(const conv& op, IR::gen::Operation& call) {
  call.set_parameters(MakeRecord(op));
  call.parameter_alignment = Alignment;
}

// Stores the settings in the fields that the serialized parameters of all convolution kernels have.
template <class Record> void write_settings(Record& params, const conv_settings& settings) {
  params.has_bias = settings.has_bias;
  params.single_thread = settings.single_thread;
  params.compute_type = settings.compute_type;
}

// Returns serialized parameters with the settings, windows and padding of the operation. They list columns before rows,
// unlike the operation. With `includes_excess_pads`, the padding is the symmetric one that kernels need, instead of
// that of the model.
template <class Record> Record make_window_record(const conv& op, bool includes_excess_pads = false) {
  Record params{};
  write_settings(params, op.settings());
  for (size_t k = 0; k < 2; ++k) {
    params.window[k] = uint64_t(op.window[1 - k]);
    params.stride[k] = uint64_t(op.strides[1 - k]);
    params.dilation[k] = uint64_t(op.dilations[1 - k]);
  }
  for (size_t k = 0; k < 4; ++k) {
    const size_t operation_pad_index = (k + 2) % 4;
    params.pad[k] =
        uint64_t(op.pads[operation_pad_index] - (includes_excess_pads ? 0 : op.excess_end_pads[operation_pad_index]));
  }
  params.groups = uint64_t(op.groups);
  return params;
}

template <class Record> void write_activation(Record& params, const conv& op) {
  if (!op.activation) return;
  const VELTActivation activation = op.activation->to_activation();
  params.activation = static_cast<uint32_t>(activation.function);
  params.alpha = activation.alpha;
  params.beta = activation.beta;
}

compact_convolution_params make_compact_record(const conv& op);
conv_dynamic_params make_dynamic_record(const conv& op);

}  // namespace velt::graph_compiler::op
