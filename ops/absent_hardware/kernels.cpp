// Kernels for matrix hardware and model blocks that this library does not have. A graph that was compiled for them
// fails cleanly at the first such operation.
#include "graph/ir/kernel_row.h"
#include "graph/runtime/shape_routines.h"
#include "ops/absent_hardware/absent.h"
#include "ops/attention/devices/block_shapes.h"

namespace velt {

int execute_for_absent_hardware(const OpCall& call) {
  return call.fail(8, "VELT: Model was compiled for hardware not available on this device");
}

int execute_kernel_unsupported(const OpCall&) { return -1; }

namespace {

int execute_unsupported_code_path_op(const OpCall& call) {
  return call.fail(8, "VELT: code path not supported on this device.");
}

constexpr kernel_row absent(uint32_t id, const char* name, int (*execute)(const OpCall&)) {
  return plain_kernel(id, name, 0, 0, execute);
}

constexpr kernel_row block(uint32_t id, const char* name, uint8_t outputs, uint8_t inputs) {
  return plain_kernel(id, name, outputs, inputs, execute_unsupported_code_path_op, deduce_soundstorm_shapes);
}

constexpr kernel_row rows[] = {
    absent(0xb80, "KERNEL_MATVEC_WAVERNN_0", execute_kernel_unsupported),
    absent(0x1a80, "KERNEL_SPARSE_MATVEC_WAVERNN_0", execute_kernel_unsupported),
    absent(0x1a81, "KERNEL_SPARSE_MATVEC_WAVERNN_1", execute_kernel_unsupported),
    absent(0x1a82, "KERNEL_SPARSE_MATVEC_WAVERNN_2", execute_kernel_unsupported),
    absent(0x1a83, "KERNEL_SPARSE_MATVEC_WAVERNN_3", execute_kernel_unsupported),
    plain_kernel(0x2400, "KERNEL_SDPA_VXA3", 3, 3, execute_for_absent_hardware, deduce_sdpa_shapes),
    plain_kernel(0x2401, "KERNEL_SDPA_VXA2", 3, 3, execute_for_absent_hardware, deduce_sdpa_shapes),
    plain_kernel(0x1d36, "KERNEL_KORV_MHA_V2_BF16_FP32_VXA3", 1, 1, nullptr, deduce_korv_mha_shapes),
    block(0x1d42, "KERNEL_TTS_SOUNDSTORM_FFN_SILU", 2, 1),
    block(0x1d43, "KERNEL_TTS_SOUNDSTORM_ROPE_MHA", 2, 2),
    block(0x1d44, "KERNEL_TTS_SOUNDSTORM_CONV_GELU_MODULE", 2, 1),
    block(0x1d45, "KERNEL_TTS_SOUNDSTORM_LAYER_NORM", 2, 1),
    block(0x1d46, "KERNEL_TTS_SOUNDSTORM_FFN_GELU", 2, 1),
    block(0x1d47, "KERNEL_TTS_SOUNDSTORM_FFN_MF_GELU", 2, 1),
    block(0x1d48, "KERNEL_TTS_SOUNDSTORM_CONV_SWIGLU_MODULE", 2, 1),
    block(0x1d49, "KERNEL_TTS_SOUNDSTORM_FFN_MF_SILU", 2, 1),
    block(0x1d4a, "KERNEL_TTS_SOUNDSTORM_CONV_MF_SWIGLU_MODULE", 2, 1),
    block(0x1d4b, "KERNEL_TTS_SOUNDSTORM_FFN_NORM_FFN_NORM_FFN_NORM", 3, 2),
    block(0x1d50, "KERNEL_TTS_SOUNDSTORM_FIXED_CONV_MF_SWIGLU_MODULE", 2, 1),
    block(0x1d51, "KERNEL_TTS_SOUNDSTORM_ENCODER_FFN_SILU", 2, 1),
    block(0x1d52, "KERNEL_TTS_SOUNDSTORM_ENCODER_FFN_MF_SILU", 2, 1),
    block(0x1d53, "KERNEL_TTS_SOUNDSTORM_ENCODER_ROPE_MHA", 2, 2),
    block(0x1d54, "KERNEL_TTS_SOUNDSTORM_ENCODER_CROSS_MHA", 2, 2),
};

}  // namespace

extern const std::span<const kernel_row> absent_hardware_kernels;
const std::span<const kernel_row> absent_hardware_kernels = rows;

}  // namespace velt
