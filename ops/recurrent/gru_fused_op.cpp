#include "ops/recurrent/gru_fused_op.h"

#include "foundation/element.h"
#include "foundation/target.h"
#include "graph/compiler/subgraph.h"
#include "ops/one_thread.h"
#include "ops/recurrent/records.h"

namespace velt::graph_compiler::op {
namespace {

constexpr std::string_view single_output[] = {"output"},
                           training_outputs[] = {"output", "sigmoid_r", "sigmoid_u", "tanh", "sub"},
                           reset_outputs[] = {"output", "input_e_grad", "recurrent_e_grad"},
                           forward_inputs[] = {"input_u", "input_r", "input_e", "recurrent_u",
                                               "recurrent_r", "recurrent_e", "hinput"},
                           update_inputs[] = {"tanh", "sigmoid", "gru_grad", "state"},
                           reset_inputs[] = {"tanh", "sigmoid", "gru_grad", "sub", "recurrent_e"};
constexpr gru_fused::operand_names operands_by_pass[] = {{single_output, forward_inputs},
                                                         {training_outputs, forward_inputs},
                                                         {single_output, update_inputs},
                                                         {reset_outputs, reset_inputs}};

// The kernel ids for x86. For a backward pass, the next id is the kernel for the second generation of the VXA, a matrix
// accelerator. The id after it is the kernel for later generations.
constexpr uint32_t kernels_by_pass[] = {KERNEL_GRU_FUSED, KERNEL_GRU_FUSED_TRAIN, KERNEL_GRU_FUSED_UPDATE_GATE_BACKWARD,
                                        KERNEL_GRU_FUSED_RESET_GATE_BACKWARD};

}  // namespace

gru_fused::operand_names gru_fused::operand_names_of(gru_pass pass) {
  return operands_by_pass[static_cast<size_t>(pass)];
}

std::string gru_fused::to_string() const {
  static constexpr const char* names[] = {"grufused", "grufused_train", "grufused_update_gate_backward",
                                          "grufused_reset_gate_backward"};
  static constexpr std::string_view update_text_order[] = {"gru_grad", "state", "tanh", "sigmoid"},
                                    reset_text_order[] = {"gru_grad", "sub", "recurrent_e", "tanh", "sigmoid"};
  const auto [output_names, input_names] = operand_names_of(pass);
  std::string text;
  for (const std::string_view name : output_names)
    text += (text.empty() ? "" : ", ") + std::string(output(name)->name());
  if (output_names.size() > 1) text = "(" + text + ")";
  text += std::string(" = ") + names[static_cast<size_t>(pass)] + "(";
  const std::span<const std::string_view> listed_inputs = pass == gru_pass::update_backward  ? update_text_order
                                                          : pass == gru_pass::reset_backward ? reset_text_order
                                                                                             : input_names;
  for (const std::string_view name : listed_inputs)
    text += (name == listed_inputs.front() ? "" : ", ") + std::string(name == "hinput" ? "hidden_input" : name) + "=" +
            std::string(input(name)->name());
  return text + ")";
}

// If the target has a VXA (a matrix accelerator), it computes backward passes with long rows and static shapes.
SupportedUnits gru_fused::supported_target_units() const {
  if (pass < gru_pass::update_backward || get_target_hardware(owner->target()).vxa_generation < 2) return {};
  const Tensor& result = *output("output");
  constexpr int64_t min_row_bytes = 512, min_bytes = 2048;
  if (result.has_dynamic_shape() ||
      result.shape[1] * static_cast<int64_t>(element_bytes(result.data_type)) < min_row_bytes ||
      result.data_size_in_bytes() < min_bytes)
    return {};
  return {SupportedUnits::VXA, true};
}

int gru_fused::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) {
  uint32_t kernel = kernels_by_pass[static_cast<size_t>(pass)];
  if (unit == TargetUnit::VXA) kernel += get_target_hardware(owner->target()).vxa_generation < 3 ? 1 : 2;
  IR::gen::Operation call = make_kernel_call(*this, ir_tensors, kernel, {}, {});
  const auto [output_names, input_names] = operand_names_of(pass);
  for (const std::string_view name : output_names) call.outputs.push_back(ir_tensors.at(output(name)));
  for (const std::string_view name : input_names) call.inputs.push_back(ir_tensors.at(input(name)));
  set_kernel_params(call, *this, gru_fused_params{output("output")->data_type});
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
