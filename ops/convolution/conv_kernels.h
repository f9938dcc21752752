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
  uint32_t first_id = 0;
  uint32_t last_id = first_id;           // ids up to this one have the same functions
  void (*write_record)(const conv& op, IR::gen::Operation& call) = nullptr;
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

// Returns the padding that the model specifies: top, bottom, left, right. The operation's own padding may be larger,
// because kernels need symmetric padding.
inline std::array<int64_t, 4> find_model_pads(const conv& op) {
  std::array<int64_t, 4> pads = op.pads;
  for (size_t k = 0; k < 4; ++k) pads[k] -= op.excess_end_pads[k];
  return pads;
}

// Stores padding in serialized parameters or in a layer, which list the padding on the left and right first.
template <class Record> void write_pads(Record& params, const std::array<int64_t, 4>& pads) {
  const auto [top, bottom, left, right] = pads;
  params.pad[0] = uint64_t(left);
  params.pad[1] = uint64_t(right);
  params.pad[2] = uint64_t(top);
  params.pad[3] = uint64_t(bottom);
}

// Returns serialized parameters with the settings and windows of the operation, and with the padding that the model
// specifies.
template <class Record> Record make_window_record(const conv& op) {
  Record params{};
  write_settings(params, op.settings());
  for (size_t k = 0; k < 2; ++k) {
    const size_t axis = 1 - k;           // serialized parameters list columns first, and operations rows
    params.window[k] = uint64_t(op.window[axis]);
    params.stride[k] = uint64_t(op.strides[axis]);
    params.dilation[k] = uint64_t(op.dilations[axis]);
  }
  write_pads(params, find_model_pads(op));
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
