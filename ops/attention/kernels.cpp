// The kernel table entries of fused transformer blocks: their executors, shape inference, and checks of their operands.
#include "graph/ir/kernel_info.h"
#include "graph/runtime/shape_routines.h"
#include "ops/attention/executors.h"
#include "ops/attention/records.h"

#include <algorithm>

namespace velt {
namespace {

// The output's type, fp32 or fp16, sets the type that the inputs must share.
bool verify_rotation(const Operands& operands) {
  const VELTDataType type = operands.type_of(0);
  if (type != VELTDataTypeFloat32 && type != VELTDataTypeFloat16) return false;
  // Operand indices count outputs first. With the one output required below, 1 to 3 are the three
  // inputs that the table row demands.
  for (size_t i = 1; i < 4; ++i)
    if (operands.type_of(i) != type) return false;
  return operands.output_count() == 1;
}

// Whether all operands have static shapes, and are fp16, except for those with the indices `other_types`.
bool are_static_fp16(const Operands& operands, std::initializer_list<size_t> other_types = {}) {
  for (size_t i = 0; i < operands.output_count() + operands.input_count(); ++i) {
    // This comes before the exemption, so operands in `other_types` may differ in type but still
    // need static shapes.
    if (!operands.is_static(operands[i])) return false;
    const bool may_have_other_type = std::ranges::count(other_types, i) > 0;
    if (!may_have_other_type && operands.type_of(i) != VELTDataTypeFloat16) return false;
  }
  return true;
}

// Operand 0 is the result, 1 the scratch tensor, and inputs start at 2. The scratch tensor must be
// fp16 too, as no index is exempted.
bool verify_matmul_softmax_matmul(const Operands& operands) {
  if (operands.output_count() != 2 || !are_static_fp16(operands)) return false;
  const view scratch = make_tensor_shape_view(operands.graph, operands[1]);
  const view queries = make_tensor_shape_view(operands.graph, operands[2]);
  const view keys = make_tensor_shape_view(operands.graph, operands[3]);
  // The ranks are tested before the last dimensions are read: with rank 0, `rank - 1` would wrap
  // around and index far outside `size`.
  if (queries.rank < 2 || keys.rank < 2 || scratch.rank != 2 || scratch.size[0] == 0) return false;
  const size_t key_count = keys.size[keys.rank - 1], query_size = queries.size[queries.rank - 1];
  const auto min_scratch_size = matmul_softmax_matmul_scratch_size(key_count, query_size);
  // Without a computed minimum the operation is refused, and `&&` keeps the empty result from
  // being dereferenced. Only the second dimension is measured against the minimum; the first just
  // has to be nonzero.
  return min_scratch_size && scratch.size[1] >= *min_scratch_size;
}

// With two outputs, index 2 is the first input. It and output 0 are exempt from the fp16 rule and
// get their own type tests below; output 1 and the remaining inputs must be fp16.
bool verify_attention(const Operands& operands) {
  constexpr size_t out = 0, params = 2;
  if (operands.output_count() != 2 || !are_static_fp16(operands, {out, params})) return false;
  const VELTDataType out_type = operands.type_of(out);
  return (out_type == VELTDataTypeFloat16 || out_type == VELTDataTypeFloat32) &&
         operands.type_of(params) == VELTDataTypeInt8;
}

// Whether the operands are fp16. Exceptions are the scratch tensor, whose elements are bytes, and the number of heads,
// an integer.
bool verify_tts_nlp(const Operands& operands) {
  const uint32_t kernel_id = operands.op.kernel_id;
  const size_t output_count = kernel_id == KERNEL_TTS_NLP_KV_CACHE_MHA ? 4 : 2;
  // The count must match exactly, since the table gives only a minimum and the indices below
  // depend on it.
  if (operands.output_count() != output_count) return false;
  // The scratch tensor is the last output, so index 3 of four or 1 of two. Index 6 is the fifth
  // input after two outputs (2 + 4).
  const size_t scratch = output_count - 1, head_count = 6;
  const bool has_head_count = kernel_id == KERNEL_TTS_NLP_MHA || kernel_id == KERNEL_TTS_NLP_CROSS_MHA;
  for (size_t i = 0; i < output_count + operands.input_count(); ++i) {
    // For the kernels with a KV cache, index 6 is an ordinary operand and must be fp16.
    const bool has_other_type = i == scratch || (has_head_count && i == head_count);
    if (!has_other_type && operands.type_of(i) != VELTDataTypeFloat16) return false;
  }
  return true;
}

constexpr KernelInfo make_speech_kernel_info(KernelName name, OperandLimits operand_limits) {
  return verified_by(verify_tts_nlp,
                     kernel_without_params(name, operand_limits, execute_tts_nlp_op, deduce_tts_nlp_shapes));
}

// The minimums have to agree with the fixed indices in the checks: 2 outputs and 5 inputs give
// indices 0 to 6, which just covers `head_count`.
constexpr KernelInfo attention_rows[] = {
    make_speech_kernel_info(named<KERNEL_TTS_NLP_MHA>, {.min_outputs = 2, .min_inputs = 5}),
    make_speech_kernel_info(named<KERNEL_TTS_NLP_CROSS_MHA>, {.min_outputs = 2, .min_inputs = 5}),
    make_speech_kernel_info(named<KERNEL_TTS_NLP_KV_CACHE_MHA>, {.min_outputs = 4, .min_inputs = 6}),
    make_speech_kernel_info(named<KERNEL_TTS_NLP_KV_CACHE_CROSS_MHA>, {.min_outputs = 2, .min_inputs = 4}),
    kernel_without_params(named<KERNEL_TTS_NLP_FFN_GELU>, {.min_outputs = 2, .min_inputs = 9}, execute_tts_nlp_op,
                          deduce_tts_nlp_shapes),
    kernel_without_params(named<KERNEL_TTS_NLP_RETNET>, {.min_outputs = 4, .min_inputs = 9}, execute_tts_nlp_op,
                          deduce_tts_nlp_shapes),
    verified_by(verify_matmul_softmax_matmul,
                kernel_without_params(named<KERNEL_MATMUL_SOFTMAX_MATMUL>, {.min_outputs = 2, .min_inputs = 3},
                                      execute_matmul_softmax_matmul_op)),
    verified_by(verify_rotation, kernel_without_params(named<KERNEL_ROTATION>, {.min_inputs = 3}, execute_rotation_op,
                                                       deduce_same_shape)),
    verified_by(verify_attention, kernel_without_params(named<KERNEL_ATTENTION>, {.min_outputs = 2, .min_inputs = 7},
                                                        execute_attention_op)),
};

}  // namespace

// A const object at namespace scope is local to its file unless declared `extern`. The span owns
// nothing, but the array it points to lives as long as the program.
extern const std::span<const KernelInfo> attention_kernel_table = attention_rows;

}  // namespace velt
