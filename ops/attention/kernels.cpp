// The kernel table entries of fused transformer blocks: their executors, shape inference, and checks of their operands.
#include "graph/ir/kernel_info.h"
#include "graph/runtime/shape_routines.h"
#include "ops/attention/executors.h"
#include "ops/attention/records.h"

namespace velt {
namespace {

bool verify_rotation(const Operands& operands) {
  const VELTDataType type = operands.type_of(0);
  if (type != VELTDataTypeFloat32 && type != VELTDataTypeFloat16) return false;
  for (size_t i = 1; i < 4; ++i)
    if (operands.type_of(i) != type) return false;
  return operands.output_count() == 1;
}

// Whether all operands have static shapes, and all except for two are fp16. `any_type_operand` and `excluded_operand`
// are the indices of these two, or `no_operand`.
bool are_static_fp16(const Operands& operands, size_t any_type_operand, size_t excluded_operand) {
  for (size_t i = 0; i < operands.output_count() + operands.input_count(); ++i) {
    if (!operands.is_static(operands[i])) return false;
    if (i != excluded_operand && i != any_type_operand && operands.type_of(i) != VELTDataTypeFloat16) return false;
  }
  return true;
}

constexpr size_t no_operand = ~size_t{0};

bool verify_matmul_softmax_matmul(const Operands& operands) {
  const auto shape = [&](size_t i) {
    return make_tensor_shape_view(operands.graph, operands[i]);
  };
  if (operands.output_count() != 2 || !are_static_fp16(operands, no_operand, no_operand)) return false;
  const view scratch = shape(1), queries = shape(2), keys = shape(3);
  if (queries.rank < 2 || keys.rank < 2 || scratch.rank != 2 || scratch.size[0] == 0) return false;
  const auto min_scratch_size =
      matmul_softmax_matmul_scratch_size(keys.size[keys.rank - 1], queries.size[queries.rank - 1]);
  return min_scratch_size && scratch.size[1] >= *min_scratch_size;
}

bool verify_attention(const Operands& operands) {
  const VELTDataType out = operands.type_of(0);
  return operands.output_count() == 2 && are_static_fp16(operands, 0, 2) &&
         (out == VELTDataTypeFloat16 || out == VELTDataTypeFloat32) && operands.type_of(2) == VELTDataTypeInt8;
}

// Whether the operands are fp16. Exceptions are the scratch tensor, whose elements are bytes, and the number of heads,
// an integer.
bool verify_tts_nlp(const Operands& operands) {
  const uint32_t kernel_id = operands.op.kernel_id;
  const size_t output_count = kernel_id == KERNEL_TTS_NLP_KV_CACHE_MHA ? 4 : 2,
               head_count_operand =
                   kernel_id == KERNEL_TTS_NLP_MHA || kernel_id == KERNEL_TTS_NLP_CROSS_MHA ? 6 : no_operand;
  if (operands.output_count() != output_count) return false;
  for (size_t i = 0; i < output_count + operands.input_count(); ++i)
    if (i != output_count - 1 && i != head_count_operand && operands.type_of(i) != VELTDataTypeFloat16) return false;
  return true;
}

constexpr KernelInfo make_speech_kernel_info(KernelName name, uint8_t outputs, uint8_t inputs) {
  return {name, execute_tts_nlp_op, deduce_tts_nlp_shapes, verify_tts_nlp, 0, 1, outputs, inputs};
}

constexpr KernelInfo attention_rows[] = {
    make_speech_kernel_info(named<KERNEL_TTS_NLP_MHA>, 2, 5),
    make_speech_kernel_info(named<KERNEL_TTS_NLP_CROSS_MHA>, 2, 5),
    make_speech_kernel_info(named<KERNEL_TTS_NLP_KV_CACHE_MHA>, 4, 6),
    make_speech_kernel_info(named<KERNEL_TTS_NLP_KV_CACHE_CROSS_MHA>, 2, 4),
    kernel_without_params(named<KERNEL_TTS_NLP_FFN_GELU>, 2, 9, execute_tts_nlp_op, deduce_tts_nlp_shapes),
    kernel_without_params(named<KERNEL_TTS_NLP_RETNET>, 4, 9, execute_tts_nlp_op, deduce_tts_nlp_shapes),
    {named<KERNEL_MATMUL_SOFTMAX_MATMUL>, execute_matmul_softmax_matmul_op, nullptr, verify_matmul_softmax_matmul, 0,
     1, 2, 3},
    {named<KERNEL_ROTATION>, execute_rotation_op, deduce_same_shape, verify_rotation, 0, 1, 1, 3},
    {named<KERNEL_ATTENTION>, execute_attention_op, nullptr, verify_attention, 0, 1, 2, 7},
};

}  // namespace

extern const std::span<const KernelInfo> attention_kernel_table = attention_rows;

}  // namespace velt
