#include "ops/attention/combo_op.h"

#include "foundation/target.h"
#include "graph/compiler/subgraph.h"
#include "ops/attention/records.h"
#include "ops/matmul/records.h"
#include "ops/pose/pose_net.h"

namespace velt::graph_compiler::op {
namespace {

// Operands in their order, outputs before the bar. A name may end in `?`, when the block works without it, and then in
// the use of its memory: `<` for an output that may take an input's memory, `>` for such an input.
struct combo_row {
  std::string_view name;
  uint32_t kernel;
  std::string_view operands;
  uint32_t bf16_kernel = 0;                  // for an output in bf16, from the third generation of the VXA on
};

constexpr combo_row rows[] = {               // in the order of `combo_kind`
    {"combo_mul_to_mask_matmul_add", KERNEL_MUL_TO_MASK_MATMUL_ADD_FP32_VXA2,
     "output< scratch | input0 input1 input2", KERNEL_MUL_TO_MASK_MATMUL_ADD_BF16_FP32_VXA3},
    {"combo_matmul_mul_to_mask_add", KERNEL_MATMUL_MUL_TO_MASK_ADD_FP32_VXA2,
     "output< | input0 input1 input2>", KERNEL_MATMUL_MUL_TO_MASK_ADD_BF16_FP32_VXA3},
    {"combo_matmul_add", KERNEL_MATMUL_ADD_FP32_VXA2, "output< scratch? | input0 input1 input2> input3?>"},
    {"combo_tts_soundstorm_layer_norm", KERNEL_TTS_SOUNDSTORM_LAYER_NORM,
     "output< add_1_output< | input0 input1 input2 input3"},
    {"combo_vio_pose", KERNEL_VIO_POSE, "var_58< var_36< var_37< scratch | weights c h x"},
    {"combo_matmul_softmax_matmul", KERNEL_MATMUL_SOFTMAX_MATMUL, "output< scratch | input0 input1 input2 input3?"},
    {"combo_matmul_elementwise_activation_matmul", KERNEL_MATMUL_ELEMENTWISE_ACTIVATION_MATMUL,
     "output< scratch | input matmul_0_bias matmul_0_weights matmul_1_bias matmul_1_weights"},
    {"comobo_rotation", KERNEL_ROTATION, "output | input cos sin"},
    {"combo_attention", KERNEL_ATTENTION,
     "output scratch | params input rms_scale qkv_bias qkv_weights out_bias out_weights rot_cos? rot_sin?"},
};

const combo_row& row_of(combo_kind which) { return rows[static_cast<size_t>(which)]; }

uint32_t kernel_for(const combo& op) {
  const combo_row& row = row_of(op.which);
  const bool in_bf16 = row.bf16_kernel && get_target_hardware(target_of(op)).vxa_generation >= 3 &&
                       op.output("output")->data_type == VELTDataTypeBFloat16;
  return in_bf16 ? row.bf16_kernel : row.kernel;
}

// One operand as the table describes it.
struct described { std::string_view name; uint8_t use = IR::in_use_throughout; bool is_optional = false; };
described describe(std::string_view word) {
  described operand;
  if (word.ends_with('<')) operand.use = IR::in_use_after;
  if (word.ends_with('>')) operand.use = IR::in_use_during;
  if (operand.use != IR::in_use_throughout) word.remove_suffix(1);
  operand.is_optional = word.ends_with('?');
  if (operand.is_optional) word.remove_suffix(1);
  operand.name = word;
  return operand;
}

}  // namespace

combo::combo(combo_kind which) : which(which) {
  kind = which == combo_kind::rotation ? std::string_view("combo_rotation") : row_of(which).name;
  type = "internal." + std::string(kind);
}

std::string combo::to_string() const {
  std::string text = "(";
  for (const auto& [name, tensor] : outputs())
    if (name != "scratch") text += tensor->name() + ", ";
  text += ") = " + std::string(row_of(which).name) + "(";
  for (const auto& [name, tensor] : inputs()) text += tensor->name() + ", ";
  return text + ")";
}

int combo::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  const combo_row& row = row_of(which);
  IR::gen::Operation call = make_call(*this, tensors, kernel_for(*this), {}, {});
  bool is_output = true;
  for (std::string_view rest = row.operands; !rest.empty();) {
    const size_t end = std::min(rest.find(' '), rest.size());
    const std::string_view word = rest.substr(0, end);
    rest.remove_prefix(std::min(end + 1, rest.size()));
    if (word == "|") {
      is_output = false;
      continue;
    }
    const described operand = describe(word);
    const Tensor* tensor = is_output ? find_output(operand.name) : find_input(operand.name);
    if (!tensor && operand.is_optional) continue;
    if (!tensor) throw_key_not_found();
    IR::gen::Tensor* const ir = tensors.at(tensor);
    if (is_output) call.outputs.push_back(ir);
    else call.inputs.push_back(ir);
    call.layout_flags.emplace(ir, operand.use);              // what comes twice keeps its first use
  }
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
