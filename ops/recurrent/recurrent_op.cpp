#include "ops/recurrent/recurrent_op.h"

#include "foundation/element.h"
#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "kernels/activation/activation.h"
#include "ops/control/control_op.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/permute_op.h"
#include "ops/quantization/affine_dequantize_op.h"
#include "ops/recurrent/recurrent_exec.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

constexpr const char* cell_names[] = {"rnn", "gru", "lstm"};
constexpr uint32_t kernel_ids[] = {KERNEL_RNN, KERNEL_GRU, KERNEL_LSTM};
constexpr const char* weight_names[] = {"weight_ih", "weight_hh", "weight_ih_back", "weight_hh_back"};

}  // namespace

recurrent::recurrent(const std::string& name)
    : cell_type(static_cast<cell>(std::ranges::find(cell_names, name) - std::begin(cell_names))) {}

std::string recurrent::to_string() const {
  const bool is_lstm = cell_type == cell::lstm;
  const auto tensor_name = [&](const char* name) {
    const Tensor* tensor = find_input(name);
    return tensor ? std::string(tensor->name()) : "<none>";
  };
  const auto describe_weights = [&](const char* merged_name, const char* input_name, const char* state_name) {
    return find_input(merged_name)
               ? tensor_name(merged_name)
               : tensor_name(input_name) + (cell_type == cell::rnn ? "," : ", ") + tensor_name(state_name);
  };
  static constexpr const char* directions[] = {"forward", "reverse", "bidirectional"};
  std::string text = std::string(output("output")->name()) + ", " + output("last_h")->name();
  if (is_lstm) text += std::string(", ") + output("last_c")->name();
  text += std::string("= ") + (is_lstm ? "lstm" : "rnn") + "(x=" + tensor_name("input") +
          ", initial_h=" + tensor_name("initial_h") +
          ", weight=" + describe_weights("weight", "weight_ih", "weight_hh") + ", bias=" + tensor_name("bias");
  if (is_lstm)
    text += ", peephole=" + tensor_name("peephole") +
            ", weight_back=" + describe_weights("weight_back", "weight_ih_back", "weight_hh_back") +
            ", bias_back=" + tensor_name("bias_back");
  text += std::string(", direction=") + directions[direction] +
          ", output_sequence=" + (output_sequence ? "true" : "false");
  const auto add_activation = [&](const char* label, uint32_t function) {
    text += label;
    text += activation_functions[function].graph_name;
  };
  if (cell_type != cell::rnn) add_activation(", recurrent_activation=", recurrent_activation);
  if (is_lstm) add_activation(", cell_activation=", cell_activation);
  add_activation(", activation=", activation);
  return text + ")";
}

int recurrent::validate() {
  if (find_input("peephole") || find_input("peephole_back"))
    return reject(*this, error, "no support for peephole LSTM");
  if (!(clip >= 0)) return reject(*this, error, "clip must not be negative");
  const VELTDataType type = input("input")->data_type;
  const auto has_input_type = [&](const auto& entry) { return entry.second->data_type == type; };
  const bool has_valid_types = (type == VELTDataTypeFloat32 || type == VELTDataTypeFloat16) &&
                               output("output")->data_type == type && std::ranges::all_of(inputs(), has_input_type);
  return has_valid_types ? 0 : reject(*this, unsupported, "rnn op only supports fp32, fp16");
}

// Transposes weights. Constants are transposed when the graph is compiled. Weights that don't change in a loop are
// transposed before the loop. Quantized weights are transposed before they are dequantized.
void recurrent::transpose_weights(const char* name) {
  Tensor* weights = input(name);
  Subgraph& block = weights->is_constant() ? *owner : find_block_outside_loops(*owner, *weights);
  std::string transposed_name = "repacked(" + std::string(weights->name()) + ", for=" + output("output")->name() + ")";
  Tensor* transposed;
  if (const auto* dequantize_op = dynamic_cast<affine_dequantize*>(block.find_sole_producer(weights))) {
    transposed = add_tensor_like(block, *weights, std::move(transposed_name));
    auto dequantize = std::make_unique<affine_dequantize>();   // the original dequantization may have other consumers
    dequantize->kind = dequantize_op->kind, dequantize->type = dequantize_op->type,
    dequantize->location = dequantize_op->location, dequantize->axis = dequantize_op->axis;
    for (const char* operand_name : {"quantized_data", "scale", "zero_point"})
      dequantize->set_input(operand_name, dequantize_op->input(operand_name));
    dequantize->set_output("output", transposed);
    block.add(std::move(dequantize))->transpose_quantized_data();
  } else {
    transposed = add_transpose(block, *this, weights, std::move(transposed_name));
  }
  set_input(name, transposed);
  capture_tensor(*owner, transposed);
}

bool recurrent::find_fusion() {
  return !has_transposed_weights ||
         std::ranges::any_of(weight_names, [&](const char* name) { return find_16_bit_weights(*this, name); });
}

bool recurrent::apply_fusion() {
  if (has_transposed_weights) {
    for (const char* name : weight_names)
      if (Tensor* stored_weights = find_16_bit_weights(*this, name)) set_input(name, stored_weights);
  } else if (lstm_lowering_applies(*this)) {
    lower_lstm_to_while_loop(*this);
  } else {
    for (const char* name : weight_names)
      if (find_input(name)) transpose_weights(name);
  }
  has_transposed_weights = true;
  return true;
}

// Devices with a matrix extension use it for fp32 layers with at least 16 units.
SupportedUnits recurrent::supported_target_units() const {
  const Tensor& y = *output("output");
  const int64_t units = y.shape.back() / (direction == 2 ? 2 : 1);
  const bool runs_on_matrix_extension = get_target_hardware(target_of(*this)).matrix_extension >= 0x20000000 &&
                                        y.data_type == VELTDataTypeFloat32 && (units < 0 || units >= 16);
  return {runs_on_matrix_extension ? SupportedUnits::SME : SupportedUnits::Default, true};
}

int recurrent::finalize_kernel(TargetUnit) {
  const Tensor *x = input("input"), *h = input("initial_h");
  merge_constants();
  const bool has_static_shape = !x->has_dynamic_shape() && h->shape[1] >= 0;
  const recurrent_sizes sizes = {x->shape[0], x->shape[1], h->shape[1], x->shape[2], direction == 2 ? 2u : 1u,
                                 reset_after && find_input("bias") && find_input("input_bias")};
  set_output("scratch", add_scratch_tensor(*owner, "scratch(for:" + output("output")->name() + ")",
                                           has_static_shape ? recurrent_scratch_size(kernel_id(), x->data_type, sizes)
                                                            : std::numeric_limits<int64_t>::min()));
  return 0;
}

uint32_t recurrent::kernel_id() const {
  if (!find_input("weight")) return kernel_ids[static_cast<size_t>(cell_type)];
  return cell_type == cell::rnn ? KERNEL_RNN_MERGED_WEIGHTS : KERNEL_LSTM_MERGED_WEIGHTS;
}

int recurrent::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) {
  const uint32_t kernel = kernel_id() + (unit == TargetUnit::SME ? KERNEL_RNN_SME - KERNEL_RNN : 0);
  const rnn_params layer = {find_input("bias") != nullptr, has_single_thread_option(*this), {}, compute_type,
                            output_sequence, {}, static_cast<uint32_t>(direction), activation};
  IR::gen::Operation call = make_kernel_call(
      *this, ir_tensors, kernel, {"output", "last_h", "last_c?", "scratch"},
      {"input", "initial_h", "initial_c?", "weight?", "weight_ih?", "weight_hh?", "bias?", "input_bias?"});
  if (direction == 2) {
    for (const char* name : {"weight_back", "weight_ih_back", "weight_hh_back"})
      if (const Tensor* weights = find_input(name)) call.inputs.push_back(ir_tensors.at(weights));
    if (layer.has_bias) call.inputs.push_back(ir_tensors.at(input("bias_back")));
  }
  if (cell_type == cell::rnn) call.set_parameters(layer);
  else if (cell_type == cell::lstm)
    call.set_parameters(lstm_params{layer, recurrent_activation, 0, cell_activation, 0, {}, clip});
  else
    call.set_parameters(
        gru_params{layer, recurrent_activation, reset_after, find_input("input_bias") != nullptr, {}});
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
