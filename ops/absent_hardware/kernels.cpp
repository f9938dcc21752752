// Lists operations that compiled graphs can contain, but this library can't execute. They need a matrix accelerator, or
// are parts of certain models. The execution of a graph fails at the first such operation.
#include "graph/ir/kernel_info.h"
#include "graph/runtime/shape_routines.h"
#include "ops/absent_hardware/absent.h"
#include "ops/attention/devices/block_shapes.h"
#include "ops/attention/records.h"
#include "ops/matvec/records.h"

namespace velt {

// Doesn't look at the operands, so one function can serve operations with different signatures.
int execute_for_absent_hardware(const OpCall& call) {
  return call.fail(error, "VELT: Model was compiled for hardware not available on this device");
}

namespace {

// Fails in the same way, but with a message of its own, so the log tells the model blocks below
// from the operations that use `execute_for_absent_hardware`.
int execute_unsupported_code_path_op(const OpCall& call) {
  return call.fail(error, "VELT: code path not supported on this device.");
}

// Accepts any number of operands and passes no shape routine, as these rows declare nothing about
// their signature.
constexpr KernelInfo absent_kernel(KernelName name) {
  return kernel_without_params(name, any_operand_count, execute_for_absent_hardware);
}

using enum block_kind;

// Gives the smallest operand counts that a model block needs. For example, `cross_attention` needs
// at least two outputs and two inputs, while `norm` gets by with one input.
constexpr OperandLimits find_operand_limits(block_kind kind) {
  switch (kind) {
    case feed_forward:
    case norm: return {.min_outputs = 2, .min_inputs = 1};
    case rotary_attention:
    case cross_attention: return {.min_outputs = 2, .min_inputs = 2};
    case three_feed_forward: return {.min_outputs = 3, .min_inputs = 2};
  }
  // Reached only if the kind matches none of the cases above. Then the operand count isn't
  // restricted.
  return any_operand_count;
}

// Builds the row of a model block, whose shapes can be deduced although its execution fails. Form
// is a template parameter, so that the lambda can use it without a capture. Each distinct form
// thus gets its own shape routine.
template <block_form Form> constexpr KernelInfo model_block_kernel(KernelName name) {
  return kernel_without_params(name, find_operand_limits(Form.kind), execute_unsupported_code_path_op,
                               [](const ShapeCall& call) { return deduce_soundstorm_shapes(call, Form); });
}

// The first five rows give just a name. The others add what is known about the operands: the SDPA
// rows need three outputs and three inputs and have a shape routine, and the KORV row has a shape
// routine but a null execute function. For model blocks, the kind is chosen by operands and shapes
// rather than by the operation's name, so the convolution modules use `feed_forward` too. A form
// that omits `steps_per_block` or `width_factor` keeps the default of `block_form`.
constexpr KernelInfo rows[] = {
    {named<KERNEL_MUL_TO_MASK_MATMUL_ADD_FP32_VXA2>},
    {named<KERNEL_MUL_TO_MASK_MATMUL_ADD_BF16_FP32_VXA3>},
    {named<KERNEL_MATMUL_MUL_TO_MASK_ADD_FP32_VXA2>},
    {named<KERNEL_MATMUL_MUL_TO_MASK_ADD_BF16_FP32_VXA3>},
    {named<KERNEL_MATMUL_ADD_FP32_VXA2>},
    absent_kernel(named<KERNEL_MATVEC_WAVERNN_0>),
    absent_kernel(named<KERNEL_SPARSE_MATVEC_WAVERNN_0>),
    absent_kernel(named<KERNEL_SPARSE_MATVEC_WAVERNN_1>),
    absent_kernel(named<KERNEL_SPARSE_MATVEC_WAVERNN_2>),
    absent_kernel(named<KERNEL_SPARSE_MATVEC_WAVERNN_3>),
    kernel_without_params(named<KERNEL_SDPA_VXA3>, {.min_outputs = 3, .min_inputs = 3}, execute_for_absent_hardware,
                          deduce_sdpa_shapes),
    kernel_without_params(named<KERNEL_SDPA_VXA2>, {.min_outputs = 3, .min_inputs = 3}, execute_for_absent_hardware,
                          deduce_sdpa_shapes),
    kernel_without_params(named<KERNEL_KORV_MHA_V2_BF16_FP32_VXA3>, {.min_inputs = 1}, nullptr, deduce_korv_mha_shapes),
    model_block_kernel<block_form{.kind = feed_forward}>(named<KERNEL_TTS_SOUNDSTORM_FFN_SILU>),
    model_block_kernel<block_form{.kind = rotary_attention}>(named<KERNEL_TTS_SOUNDSTORM_ROPE_MHA>),
    model_block_kernel<block_form{.kind = feed_forward}>(named<KERNEL_TTS_SOUNDSTORM_CONV_GELU_MODULE>),
    model_block_kernel<block_form{.kind = norm}>(named<KERNEL_TTS_SOUNDSTORM_LAYER_NORM>),
    model_block_kernel<block_form{.kind = feed_forward}>(named<KERNEL_TTS_SOUNDSTORM_FFN_GELU>),
    model_block_kernel<block_form{.kind = feed_forward, .width_factor = 2}>(named<KERNEL_TTS_SOUNDSTORM_FFN_MF_GELU>),
    model_block_kernel<block_form{.kind = feed_forward, .width_factor = 2}>(
        named<KERNEL_TTS_SOUNDSTORM_CONV_SWIGLU_MODULE>),
    model_block_kernel<block_form{.kind = feed_forward, .width_factor = 2}>(named<KERNEL_TTS_SOUNDSTORM_FFN_MF_SILU>),
    model_block_kernel<block_form{.kind = feed_forward, .width_factor = 2}>(
        named<KERNEL_TTS_SOUNDSTORM_CONV_MF_SWIGLU_MODULE>),
    model_block_kernel<block_form{.kind = three_feed_forward}>(named<KERNEL_TTS_SOUNDSTORM_FFN_NORM_FFN_NORM_FFN_NORM>),
    model_block_kernel<block_form{.kind = feed_forward, .width_factor = 2}>(
        named<KERNEL_TTS_SOUNDSTORM_FIXED_CONV_MF_SWIGLU_MODULE>),
    model_block_kernel<block_form{.kind = feed_forward, .steps_per_block = 16}>(
        named<KERNEL_TTS_SOUNDSTORM_ENCODER_FFN_SILU>),
    model_block_kernel<block_form{.kind = feed_forward, .steps_per_block = 16, .width_factor = 4}>(
        named<KERNEL_TTS_SOUNDSTORM_ENCODER_FFN_MF_SILU>),
    model_block_kernel<block_form{.kind = rotary_attention, .steps_per_block = 16}>(
        named<KERNEL_TTS_SOUNDSTORM_ENCODER_ROPE_MHA>),
    model_block_kernel<block_form{.kind = cross_attention, .steps_per_block = 16}>(
        named<KERNEL_TTS_SOUNDSTORM_ENCODER_CROSS_MHA>),
};

}  // namespace

// The array has internal linkage, so other files reach the rows through this span. It takes its
// length from the array, so a new row needs no change here. `rows` has static storage duration, so
// the span's pointer stays valid.
extern const std::span<const KernelInfo> absent_hardware_kernels = rows;

}  // namespace velt
