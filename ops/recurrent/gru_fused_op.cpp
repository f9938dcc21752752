#include "ops/recurrent/gru_fused_op.h"

#include "foundation/element.h"
#include "foundation/target.h"
#include "graph/compiler/subgraph.h"
#include "ops/one_thread.h"
#include "ops/recurrent/records.h"

namespace velt::graph_compiler::op {
namespace {

constexpr std::string_view output[] = {"output"},
                           kept[] = {"output", "sigmoid_r", "sigmoid_u", "tanh", "sub"},
                           deltas[] = {"output", "input_e_grad", "recurrent_e_grad"},
                           parts[] = {"input_u", "input_r", "input_e", "recurrent_u", "recurrent_r", "recurrent_e",
                                      "hinput"},
                           for_update[] = {"tanh", "sigmoid", "gru_grad", "state"},
                           for_reset[] = {"tanh", "sigmoid", "gru_grad", "sub", "recurrent_e"};
constexpr gru_fused::operands operands_by_pass[] = {
    {output, parts}, {kept, parts}, {output, for_update}, {deltas, for_reset}};

// Backward passes have two further kernels behind these, for the second generation of the VXA and for later ones.
constexpr uint32_t kernels_by_pass[] = {KERNEL_GRU_FUSED, KERNEL_GRU_FUSED_TRAIN, KERNEL_GRU_FUSED_UPDATE_GATE_BACKWARD,
                                        KERNEL_GRU_FUSED_RESET_GATE_BACKWARD};

}  // namespace

gru_fused::operands gru_fused::operands_of(gru_pass pass) { return operands_by_pass[static_cast<size_t>(pass)]; }

std::string gru_fused::to_string() const {
  static constexpr const char* names[] = {"grufused", "grufused_train", "grufused_update_gate_backward",
                                          "grufused_reset_gate_backward"};
  static constexpr std::string_view of_update[] = {"gru_grad", "state", "tanh", "sigmoid"},
                                    of_reset[] = {"gru_grad", "sub", "recurrent_e", "tanh", "sigmoid"};
  const auto [written, read] = operands_of(pass);
  std::string text;
  for (const std::string_view name : written)
    text += (text.empty() ? "" : ", ") + std::string(output(name)->name());
  if (written.size() > 1) text = "(" + text + ")";
  text += std::string(" = ") + names[static_cast<size_t>(pass)] + "(";
  const std::span<const std::string_view> shown = pass == gru_pass::update_backward  ? of_update
                                                  : pass == gru_pass::reset_backward ? of_reset
                                                                                     : read;
  for (const std::string_view name : shown)
    text += (name == shown.front() ? "" : ", ") + std::string(name == "hinput" ? "hidden_input" : name) + "=" +
            std::string(input(name)->name());
  return text + ")";
}

// Long rows of known size go to a VXA, where there is one.
SupportedUnits gru_fused::supported_target_units() const {
  if (pass < gru_pass::update_backward || get_target_hardware(owner->target()).vxa_generation < 2) return {};
  const Tensor& result = *output("output");
  constexpr int64_t least_row = 512, least_bytes = 2048;
  if (result.has_dynamic_shape() ||
      result.shape[1] * static_cast<int64_t>(element_bytes(result.data_type)) < least_row ||
      result.data_size_in_bytes() < least_bytes)
    return {};
  return {SupportedUnits::VXA, true};
}

int gru_fused::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) {
  uint32_t kernel = kernels_by_pass[static_cast<size_t>(pass)];
  if (unit == TargetUnit::VXA) kernel += get_target_hardware(owner->target()).vxa_generation < 3 ? 1 : 2;
  IR::gen::Operation call = make_call(*this, tensors, kernel, {}, {});
  const auto [written, read] = operands_of(pass);
  for (const std::string_view name : written) call.outputs.push_back(tensors.at(output(name)));
  for (const std::string_view name : read) call.inputs.push_back(tensors.at(input(name)));
  set_record(call, *this, gru_fused_params{output("output")->data_type});
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
