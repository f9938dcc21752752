/*
 * Turns a fused block of operations into a single kernel call. One constant table describes the
 * blocks, and the variant of a `combo` is its index there. The constructor derives the operation's
 * kind and type from the variant. Code generation looks the variant up again, chooses a kernel by
 * target and output type, and parses the operand text into names and lifetimes. It then finds the
 * tensors by these names and appends them in the order of the text, so the operand names that a
 * rewrite sets must match the table exactly.
 */
#include "ops/attention/combo_op.h"

#include "foundation/message.h"
#include "foundation/target.h"
#include "graph/compiler/subgraph.h"
#include "ops/attention/records.h"
#include "ops/matmul/records.h"
#include "ops/pose/pose_net.h"

#include <algorithm>
#include <vector>

namespace velt::graph_compiler::op {
namespace {

// The name, kernel and operands of a fused block. `operands` lists the outputs, a bar, and the inputs, in the order
// that the kernel expects. After a name,
// - `?` marks an optional operand;
// - `<` marks an output that may reuse the memory of an input;
// - `>` marks an input whose memory may be reused.
struct combo_definition {
  // Also becomes the `kind` of the operation, except for the rotation block, and the name that
  // `to_string` prints.
  std::string_view name;
  uint32_t kernel = 0;                       // 0: no kernel exists
  // Where a list is split over several string literals, each piece but the last must end with a
  // space. Otherwise the words on both sides of the break merge into one operand name.
  std::string_view operands = {};
  uint32_t bf16_kernel = 0;                  // kernel for bf16 outputs; exists from the third generation of the VXA on
};

// Operand lists that several table entries share. Reordering or renaming an operand here changes
// the kernel calls of all blocks that use the list.
constexpr std::string_view
    feed_forward = "output< scratch | input fc_weights fc_bias proj_weights proj_bias",
    wide_feed_forward = "output< scratch | input mf_prefix_weights mf_prefix_bias fc_weights fc_bias proj_weights "
                        "proj_bias mf_post_weights mf_post_bias",
    gated_convolution = "output< scratch | input fc_0_weights fc_0_bias fc_1_weights fc_1_bias grouped_conv_weights "
                        "grouped_conv_bias norm_beta norm_gamma",
    rotary_attention = "output< scratch | input k_slice v_slice sin_res cos_res q_weights k_weights v_weights "
                       "out_weights",
    attention_of_heads = "output< scratch | Query Key Constant Value number_of_heads>";

// The index of a block is its `combo_kind`, so new blocks belong at the end.
constexpr combo_definition combo_definitions[] = {
    {"combo_mul_to_mask_matmul_add", KERNEL_MUL_TO_MASK_MATMUL_ADD_FP32_VXA2,
     "output< scratch | input0 input1 input2", KERNEL_MUL_TO_MASK_MATMUL_ADD_BF16_FP32_VXA3},
    {"combo_matmul_mul_to_mask_add", KERNEL_MATMUL_MUL_TO_MASK_ADD_FP32_VXA2,
     "output< | input0 input1 input2>", KERNEL_MATMUL_MUL_TO_MASK_ADD_BF16_FP32_VXA3},
    {"combo_matmul_add", KERNEL_MATMUL_ADD_FP32_VXA2, "output< scratch? | input0 input1 input2> input3?>"},
    {"combo_korv_mha_part0_v1"},
    {"combo_korv_mha_part1_v1"},
    {"combo_korv_mha_v2", KERNEL_KORV_MHA_V2_BF16_FP32_VXA3,
     "output< K_cache_output< V_cache_output< scratch | Q_values mul_scalar K_cache_input "
     "K_values mask_bias V_cache_input V_values"},
    {"combo_tts_nlp_mha", KERNEL_TTS_NLP_MHA, attention_of_heads},
    {"combo_tts_nlp_cross_mha", KERNEL_TTS_NLP_CROSS_MHA, attention_of_heads},
    {"combo_tts_soundstorm_ffn_silu", KERNEL_TTS_SOUNDSTORM_FFN_SILU, feed_forward},
    {"combo_tts_soundstorm_ffn_gelu", KERNEL_TTS_SOUNDSTORM_FFN_GELU, feed_forward},
    {"combo_tts_soundstorm_rope_mha", KERNEL_TTS_SOUNDSTORM_ROPE_MHA, rotary_attention},
    {"combo_tts_soundstorm_CONV_GELU_MODULE", KERNEL_TTS_SOUNDSTORM_CONV_GELU_MODULE,
     "output< scratch | input conv_0_weights conv_0_bias grouped_conv_weights grouped_conv_bias norm_beta norm_gamma "
     "conv_1_weights conv_1_bias"},
    {"combo_tts_soundstorm_layer_norm", KERNEL_TTS_SOUNDSTORM_LAYER_NORM,
     "output< add_1_output< | input0 input1 input2 input3"},
    {"combo_tts_soundstorm_ffn_mf_gelu", KERNEL_TTS_SOUNDSTORM_FFN_MF_GELU, wide_feed_forward},
    {"combo_tts_soundstorm_ffn_mf_silu", KERNEL_TTS_SOUNDSTORM_FFN_MF_SILU, wide_feed_forward},
    {"combo_tts_soundstorm_CONV_SWIGLU_MODULE", KERNEL_TTS_SOUNDSTORM_CONV_SWIGLU_MODULE,
     "output< scratch | input conv_0_weights conv_0_bias grouped_conv_weights grouped_conv_bias norm_beta norm_gamma "
     "linear_expand_weights linear_expand_bias conv_1_weights conv_1_bias"},
    {"combo_tts_soundstorm_CONV_MF_SWIGLU_MODULE", KERNEL_TTS_SOUNDSTORM_CONV_MF_SWIGLU_MODULE, gated_convolution},
    {"combo_tts_soundstorm_FFN_NORM_FFN_NORM_FFN_NORM", KERNEL_TTS_SOUNDSTORM_FFN_NORM_FFN_NORM_FFN_NORM,
     "output< add_output< scratch | input add_input norm_mul norm_add "
     "ffn_0_mf_prefix_weights ffn_0_fc_weights ffn_0_fc_bias ffn_0_proj_weights ffn_0_mf_post_weights "
     "ffn_0_mf_post_bias "
     "ffn_1_mf_prefix_weights ffn_1_fc_weights ffn_1_fc_bias ffn_1_proj_weights ffn_1_mf_post_weights "
     "ffn_1_mf_post_bias "
     "ffn_2_mf_prefix_weights ffn_2_fc_weights ffn_2_fc_bias ffn_2_proj_weights ffn_2_mf_post_weights "
     "ffn_2_mf_post_bias"},
    {"combo_vio_pose", KERNEL_VIO_POSE, "var_58< var_36< var_37< scratch | weights c h x"},
    {"combo_tts_nlp_kv_cache_mha", KERNEL_TTS_NLP_KV_CACHE_MHA,
     "output< K_cache_output< V_cache_output< scratch | Query Key K_cache Constant Value V_cache"},
    {"combo_tts_nlp_kv_cache_cross_mha", KERNEL_TTS_NLP_KV_CACHE_CROSS_MHA,
     "output< scratch | Query K_cache Constant V_cache"},
    {"combo_tts_nlp_ffn_gelu", KERNEL_TTS_NLP_FFN_GELU,
     "output< scratch | input> weights_0 bias_0 weights_1 bias_1 weights_2 bias_2 weights_3 bias_3"},
    {"combo_tts_nlp_retnet", KERNEL_TTS_NLP_RETNET,
     "output< kv_output< scaled_self_key< scratch | silu sin_cos_value q_value v_value k_value self_values self_key "
     "prev_kv_const_multiplier normalization_const_multiplier"},
    {"combo_tts_soundstorm_FIXED_CONV_MF_SWIGLU_MODULE", KERNEL_TTS_SOUNDSTORM_FIXED_CONV_MF_SWIGLU_MODULE,
     gated_convolution},
    {"combo_matmul_softmax_matmul", KERNEL_MATMUL_SOFTMAX_MATMUL, "output< scratch | input0 input1 input2 input3?"},
    {"combo_tts_soundstorm_encoder_ffn_silu", KERNEL_TTS_SOUNDSTORM_ENCODER_FFN_SILU, feed_forward},
    {"combo_tts_soundstorm_encoder_ffn_mf_silu", KERNEL_TTS_SOUNDSTORM_ENCODER_FFN_MF_SILU, wide_feed_forward},
    {"combo_tts_soundstorm_encoder_rope_mha", KERNEL_TTS_SOUNDSTORM_ENCODER_ROPE_MHA, rotary_attention},
    {"combo_tts_soundstorm_encoder_cross_mha", KERNEL_TTS_SOUNDSTORM_ENCODER_CROSS_MHA,
     "output< scratch | input k_cross_prompt v_cross_prompt sin_res cos_res q_weights out_weights slice_index_val"},
    {"combo_matmul_elementwise_activation_matmul", KERNEL_MATMUL_ELEMENTWISE_ACTIVATION_MATMUL,
     "output< scratch | input matmul_0_bias matmul_0_weights matmul_1_bias matmul_1_weights"},
    {"comobo_rotation", KERNEL_ROTATION, "output | input cos sin"},
    {"combo_attention", KERNEL_ATTENTION,
     "output scratch | params input rms_scale qkv_bias qkv_weights out_bias out_weights rot_cos? rot_sin?"},
};

// Accepts any value, also one outside the table. The returned reference stays valid, since both
// the table and the fallback have static storage.
const combo_definition& definition_of(combo_kind variant) {
  static constexpr combo_definition invalid_definition{"combo_error"};
  // The conversion to unsigned lets one comparison reject negative values, too: -1 becomes
  // 4294967295, which is beyond the table.
  const auto index = static_cast<uint32_t>(variant);
  // The fallback has kernel 0, so a `combo` with an invalid variant can be constructed, but
  // `generate_ir` reports a failure for it.
  return index < std::size(combo_definitions) ? combo_definitions[index] : invalid_definition;
}

// Falls back to the default kernel unless the table has a bf16 kernel, the VXA is of generation 3
// or later, and the output is bf16. For example, `combo_matmul_mul_to_mask_add` with an fp32
// output gets its FP32_VXA2 kernel even on generation 3.
uint32_t select_kernel_id(const combo& op) {
  const combo_definition& definition = definition_of(op.variant);
  // The table entry must be tested first: a block without a bf16 kernel may have no operand called
  // "output". The outputs of `combo_vio_pose`, for instance, are var_58, var_36, var_37 and
  // scratch.
  const bool uses_bf16 = definition.bf16_kernel && get_target_hardware(target_of(op)).vxa_generation >= 3 &&
                         op.output("output")->data_type == VELTDataTypeBFloat16;
  return uses_bf16 ? definition.bf16_kernel : definition.kernel;
}

// An operand, parsed from the list in a `combo_definition`.
struct operand_description {
  // Points into the operand text that was parsed, so it is valid as long as that text. The texts
  // in the table are literals.
  std::string_view name;
  bool is_output = false, is_optional = false;
  uint8_t lifetime = IR::in_use_throughout;
};

// Strips the marks from the end of the word inwards, so a lifetime mark must follow `?`. For
// example, "input3?>" first loses `>` and becomes an input in use during the operation, then loses
// `?` and becomes optional, which leaves "input3". In "input3>?", the `>` would remain in the
// name.
operand_description parse_operand(std::string_view text, bool is_output) {
  operand_description operand = {.name = text, .is_output = is_output};
  if (operand.name.ends_with('<')) operand.lifetime = IR::in_use_after_operation;
  if (operand.name.ends_with('>')) operand.lifetime = IR::in_use_during_operation;
  if (operand.lifetime != IR::in_use_throughout) operand.name.remove_suffix(1);
  operand.is_optional = operand.name.ends_with('?');
  if (operand.is_optional) operand.name.remove_suffix(1);
  return operand;
}

// Splits the text at single spaces. Words before the bar are outputs, those after it inputs. A
// double space would yield an operand with an empty name.
std::vector<operand_description> parse_operands(std::string_view text) {
  std::vector<operand_description> operands;
  bool is_output = true;
  while (!text.empty()) {
    const std::string_view word = text.substr(0, text.find(' '));
    // Removes the word and the space after it. The last word has no space after it, and removing
    // more characters than remain would be undefined behavior, hence the minimum.
    text.remove_prefix(std::min(word.size() + 1, text.size()));
    if (word == "|") is_output = false;
    else operands.push_back(parse_operand(word, is_output));
  }
  return operands;
}

}  // namespace

combo::combo(combo_kind variant) : variant(variant) {
  // Rotation doesn't take its kind from the table, so editing its name there only changes the text
  // from `to_string`.
  kind = variant == combo_kind::rotation ? std::string_view("combo_rotation") : definition_of(variant).name;
  type = "internal." + std::string(kind);
}

// Prints the names of the tensors, not those of the operands.
std::string combo::to_string() const {
  std::string text = "(";
  for (const auto& [name, tensor] : outputs())
    if (name != "scratch") text += tensor->name() + ", ";
  text += ") = " + std::string(definition_of(variant).name) + "(";
  for (const auto& [name, tensor] : inputs()) text += tensor->name() + ", ";
  return text + ")";
}

// Adds the kernel call of this fused block to the serialized graph. The table `combo_definitions` lists the kernel and
// the order of its operands. The lifetime of an operand tells whether an output may reuse the memory of an input.
int combo::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  const combo_definition& definition = definition_of(variant);
  // Catches both table entries without a kernel and variants outside the table, before any operand
  // is looked up.
  if (definition.kernel == 0) return velt::report_failure("VELT ComboOp: unexpected kernel");
  IR::gen::Operation call = make_kernel_call_without_operands(*this, select_kernel_id(*this));
  // Only operands in the list reach the kernel. An input or output of the block that the list
  // doesn't name is silently left out of the call.
  for (const operand_description& operand : parse_operands(definition.operands)) {
    const Tensor* tensor = operand.is_output ? find_output(operand.name) : find_input(operand.name);
    // A missing operand leaves no gap: later ones move up one position. The table therefore has
    // optional operands only at the end of the outputs or of the inputs.
    if (!tensor && operand.is_optional) continue;
    if (!tensor) throw_key_not_found();
    IR::gen::Tensor* const ir_tensor = ir_tensors.at(tensor);
    if (operand.is_output) call.outputs.push_back(ir_tensor);
    else call.inputs.push_back(ir_tensor);
    // If `combo_matmul_add` gets the same tensor as input0 and input2, it keeps the lifetime of
    // input0, which is in use throughout. The `>` of input2 then has no effect, and the memory
    // isn't released for reuse.
    call.layout_flags.emplace(ir_tensor, operand.lifetime);  // the first lifetime counts if a tensor is listed twice
  }
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
