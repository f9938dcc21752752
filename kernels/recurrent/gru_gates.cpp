#include "kernels/recurrent/gru_gates.h"

#include "foundation/message.h"

namespace velt {
namespace {

VELTDataType short_type(gru_pass pass) {
  return pass == gru_pass::forward ? VELTDataTypeFloat16 : VELTDataTypeBFloat16;
}

}  // namespace

bool has_gru_gates(gru_pass pass, VELTDataType type) { return type == VELTDataTypeFloat32 || type == short_type(pass); }

int run_gru_gates(gru_pass pass, VELTDataType type, void* const* out, const void* const* in, size_t n) {
  constexpr const char* refusals[] = {"VELT GRU Fused Gates: data type not supported",
                                      "VELT GRU Fused Gates Training: data type not supported",
                                      "VELT GRU Fused Update Gate Backward: data type not supported",
                                      "VELT GRU Fused Reset Gate Backward: data type not supported"};
  const auto index = static_cast<size_t>(pass);
  if (!has_gru_gates(pass, type)) return refuse(refusals[index]);
  const gru_kernels& kernels = for_this_processor(gru_gates)[index];
  (type == VELTDataTypeFloat32 ? kernels.fp32 : kernels.sixteen_bits)(out, in, n);
  return 0;
}

}  // namespace velt
