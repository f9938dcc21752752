/*
 * Checks the data type of a GRU pass, then runs the kernel for that pass and type from the table
 * chosen for the CPU.
 */
#include "kernels/recurrent/gru_gates.h"

#include "foundation/message.h"

namespace velt {
namespace {

VELTDataType supported_16_bit_type(gru_pass pass) {
  return pass == gru_pass::forward ? VELTDataTypeFloat16 : VELTDataTypeBFloat16;
}

}  // namespace

bool supports_gru_gates(gru_pass pass, VELTDataType type) {
  return type == VELTDataTypeFloat32 || type == supported_16_bit_type(pass);
}

int compute_gru_gates(gru_pass pass, VELTDataType type, void* const* out, const void* const* in, size_t n) {
  // In the order of `gru_pass`, whose value is the index here and in `gru_gates`; a reordered enum
  // would select wrong messages and kernels.
  constexpr const char* error_messages[] = {"VELT GRU Fused Gates: data type not supported",
                                            "VELT GRU Fused Gates Training: data type not supported",
                                            "VELT GRU Fused Update Gate Backward: data type not supported",
                                            "VELT GRU Fused Reset Gate Backward: data type not supported"};
  const auto pass_index = static_cast<size_t>(pass);
  if (!supports_gru_gates(pass, type)) return report_failure(error_messages[pass_index]);
  const gru_kernels& kernels = select_kernels_for_cpu(gru_gates)[pass_index];
  // The check above has left only one other type for each pass, so `fp16_or_bf16` needs no further
  // distinction.
  const gru_kernel compute = type == VELTDataTypeFloat32 ? kernels.fp32 : kernels.fp16_or_bf16;
  compute(out, in, n);
  return 0;
}

}  // namespace velt
