/*
 * Describes the fused GRU operation to the graph compiler: its operands by name, its text form,
 * the target units it can run on and the kernel call it becomes. The pass chosen at construction
 * selects all of these. One set of name tables gives the operand order for both the text's outputs
 * and the kernel call, so the two look up the same tensors. The choice of unit comes first,
 * because the kernel id depends on it.
 */
#include "ops/recurrent/gru_fused_op.h"

#include "foundation/element.h"
#include "foundation/target.h"
#include "graph/compiler/subgraph.h"
#include "ops/one_thread.h"
#include "ops/recurrent/records.h"

namespace velt::graph_compiler::op {
namespace {

// The order within these tables is the operand order of the kernel call. The executor finds
// tensors by index only, so a swapped pair of names would still pass the shape and type checks but
// give wrong results.
constexpr std::string_view single_output[] = {"output"};
constexpr std::string_view training_outputs[] = {"output", "sigmoid_r", "sigmoid_u", "tanh", "sub"};
constexpr std::string_view reset_outputs[] = {"output", "input_e_grad", "recurrent_e_grad"};
constexpr std::string_view forward_inputs[] = {"input_u",     "input_r",     "input_e", "recurrent_u",
                                               "recurrent_r", "recurrent_e", "hinput"};
constexpr std::string_view update_inputs[] = {"tanh", "sigmoid", "gru_grad", "state"};
constexpr std::string_view reset_inputs[] = {"tanh", "sigmoid", "gru_grad", "sub", "recurrent_e"};

// The kernel ids for x86. For a backward pass, the next id is the kernel for the second generation of the VXA, a matrix
// accelerator. The id after it is the kernel for later generations.
constexpr uint32_t kernels_by_pass[] = {KERNEL_GRU_FUSED, KERNEL_GRU_FUSED_TRAIN, KERNEL_GRU_FUSED_UPDATE_GATE_BACKWARD,
                                        KERNEL_GRU_FUSED_RESET_GATE_BACKWARD};

}  // namespace

gru_fused::operand_names gru_fused::operand_names_of(gru_pass pass) {
  switch (pass) {
    case gru_pass::forward: return {.outputs = single_output, .inputs = forward_inputs};
    case gru_pass::training: return {.outputs = training_outputs, .inputs = forward_inputs};
    case gru_pass::update_backward: return {.outputs = single_output, .inputs = update_inputs};
    default: return {.outputs = reset_outputs, .inputs = reset_inputs};
  }
}

// Returns the inputs in the order in which `to_string` lists them.
static std::span<const std::string_view> inputs_in_text(gru_pass pass) {
  // These have the same names as the kernel's inputs, in another order. They serve only the text
  // and must not be used to build the call.
  static constexpr std::string_view update_names[] = {"gru_grad", "state", "tanh", "sigmoid"};
  static constexpr std::string_view reset_names[] = {"gru_grad", "sub", "recurrent_e", "tanh", "sigmoid"};
  switch (pass) {
    case gru_pass::update_backward: return update_names;
    case gru_pass::reset_backward: return reset_names;
    default: return forward_inputs;
  }
}

// Returns a text like "(y, r) = grufused_train(input_u=a, hidden_input=b)".
std::string gru_fused::to_string() const {
  // Indexed by the value of the pass, as `kernels_by_pass` is, so both must keep the order of the
  // enumerators.
  static constexpr const char* names[] = {"grufused", "grufused_train", "grufused_update_gate_backward",
                                          "grufused_reset_gate_backward"};
  std::string output_text, input_text;
  const std::span<const std::string_view> output_names = operand_names_of(pass).outputs;
  for (const std::string_view name : output_names) {
    if (!output_text.empty()) output_text += ", ";
    output_text += output(name)->name();
  }
  if (output_names.size() > 1) output_text = "(" + output_text + ")";
  for (const std::string_view name : inputs_in_text(pass)) {
    if (!input_text.empty()) input_text += ", ";
    // Only the printed label differs; the lookup below still needs the name "hinput".
    input_text += name == "hinput" ? "hidden_input" : name;
    input_text += "=";
    input_text += input(name)->name();
  }
  return output_text + " = " + names[static_cast<size_t>(pass)] + "(" + input_text + ")";
}

// If the target has a VXA (a matrix accelerator), it computes backward passes with long rows and static shapes.
SupportedUnits gru_fused::supported_target_units() const {
  const bool is_backward_pass = pass == gru_pass::update_backward || pass == gru_pass::reset_backward;
  if (!is_backward_pass || get_target_hardware(owner->target()).vxa_generation < 2) return {};
  const Tensor& result = *output("output");
  // The sizes below can only be computed from a static shape.
  if (result.has_dynamic_shape()) return {};
  // For example, a row of 128 fp32 units has 512 bytes, which is just enough. Three such rows have
  // 1536 bytes and are refused, while four reach 2048.
  constexpr int64_t min_row_bytes = 512, min_bytes = 2048;
  const int64_t row_bytes = result.shape[1] * static_cast<int64_t>(element_bytes(result.data_type));
  if (row_bytes < min_row_bytes || result.data_size_in_bytes() < min_bytes) return {};
  return {.unit_mask = SupportedUnits::VXA, .prefers_accelerator = true};
}

int gru_fused::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) {
  uint32_t kernel = kernels_by_pass[static_cast<size_t>(pass)];
  // Only the backward kernels have variants at the next two ids. This holds because
  // `supported_target_units` offers the VXA for no other pass. Generation 2 adds 1, later ones add
  // 2.
  if (unit == TargetUnit::VXA) kernel += get_target_hardware(owner->target()).vxa_generation < 3 ? 1 : 2;
  IR::gen::Operation call = make_kernel_call_without_operands(*this, kernel);
  const auto [output_names, input_names] = operand_names_of(pass);
  for (const std::string_view name : output_names) call.outputs.push_back(ir_tensors.at(output(name)));
  for (const std::string_view name : input_names) call.inputs.push_back(ir_tensors.at(input(name)));
  // The type of one output stands for all operands, since the kernel's check refuses tensors of
  // different types.
  set_kernel_params(call, *this, gru_fused_params{output("output")->data_type});
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
