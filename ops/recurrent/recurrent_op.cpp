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
constexpr uint32_t kernels[] = {KERNEL_RNN, KERNEL_GRU, KERNEL_LSTM};
constexpr const char* weight_names[] = {"weight_ih", "weight_hh", "weight_ih_back", "weight_hh_back"};

}  // namespace

recurrent::recurrent(const std::string& name)
    : of(static_cast<cell>(std::ranges::find(cell_names, name) - std::begin(cell_names))) {}

std::string recurrent::to_string() const {
  const bool is_lstm = of == cell::lstm;
  const auto name_of = [&](const char* given) {
    const Tensor* tensor = find_input(given);
    return tensor ? std::string(tensor->name()) : "<none>";
  };
  const auto weights_of = [&](const char* merged, const char* from_input, const char* from_state) {
    return find_input(merged) ? name_of(merged)
                              : name_of(from_input) + (of == cell::rnn ? "," : ", ") + name_of(from_state);
  };
  static constexpr const char* directions[] = {"forward", "reverse", "bidirectional"};
  std::string text = std::string(output("output")->name()) + ", " + output("last_h")->name();
  if (is_lstm) text += std::string(", ") + output("last_c")->name();
  text += std::string("= ") + (is_lstm ? "lstm" : "rnn") + "(x=" + name_of("input") +
          ", initial_h=" + name_of("initial_h") + ", weight=" + weights_of("weight", "weight_ih", "weight_hh") +
          ", bias=" + name_of("bias");
  if (is_lstm)
    text += ", peephole=" + name_of("peephole") +
            ", weight_back=" + weights_of("weight_back", "weight_ih_back", "weight_hh_back") +
            ", bias_back=" + name_of("bias_back");
  text += std::string(", direction=") + directions[direction] +
          ", output_sequence=" + (output_sequence ? "true" : "false");
  const auto add = [&](const char* label, uint32_t function) {
    text += label;
    text += activation_functions[function].graph_name;
  };
  if (of != cell::rnn) add(", recurrent_activation=", recurrent_activation);
  if (is_lstm) add(", cell_activation=", cell_activation);
  add(", activation=", activation);
  return text + ")";
}

int recurrent::validate() {
  if (find_input("peephole") || find_input("peephole_back"))
    return invalid(*this, error, "no support for peephole LSTM");
  if (!(clip >= 0)) return invalid(*this, error, "clip must not be negative");
  const VELTDataType type = input("input")->data_type;
  const auto same = [&](const auto& bound) { return bound.second->data_type == type; };
  const bool fits = (type == VELTDataTypeFloat32 || type == VELTDataTypeFloat16) &&
                    output("output")->data_type == type && std::ranges::all_of(inputs(), same);
  return fits ? 0 : invalid(*this, unsupported, "rnn op only supports fp32, fp16");
}

// Constants are turned when the model is compiled, other weights in front of the loops that don't change them. Those
// that stay in 8 bits are turned before they are restored.
void recurrent::turn_weights(const char* name) {
  Tensor* given = input(name);
  Subgraph& place = given->is_constant() ? *owner : in_front_of_loops(*owner, *given);
  std::string title = "repacked(" + std::string(given->name()) + ", for=" + output("output")->name() + ")";
  Tensor* turned;
  if (const auto* affine = dynamic_cast<affine_dequantize*>(place.sole_producer_of(given))) {
    turned = add_clone(place, *given, std::move(title));
    auto own = std::make_unique<affine_dequantize>();          // others may read the weights as they were
    own->kind = affine->kind, own->type = affine->type, own->location = affine->location, own->axis = affine->axis;
    for (const char* part : {"quantized_data", "scale", "zero_point"}) own->set_input(part, affine->input(part));
    own->set_output("output", turned);
    place.add(std::move(own))->transpose_quantized_data();
  } else {
    turned = add_transposed(place, *this, given, std::move(title));
  }
  set_input(name, turned);
  capture(*owner, turned);
}

bool recurrent::find_fusion() {
  return !is_turned || std::ranges::any_of(weight_names, [&](const char* name) { return narrow_weights(*this, name); });
}

bool recurrent::apply_fusion() {
  if (is_turned) {
    for (const char* name : weight_names)
      if (Tensor* stored = narrow_weights(*this, name)) set_input(name, stored);
  } else if (lstm_lowering_applies(*this)) {
    lower_lstm_to_while_loop(*this);
  } else {
    for (const char* name : weight_names)
      if (find_input(name)) turn_weights(name);
  }
  is_turned = true;
  return true;
}

// A matrix extension takes all layers in fp32 but very small ones.
SupportedUnits recurrent::supported_target_units() const {
  const Tensor& y = *output("output");
  const int64_t units = y.shape.back() / (direction == 2 ? 2 : 1);
  const bool fits = get_target_hardware(target_of(*this)).matrix_extension >= 0x20000000 &&
                    y.data_type == VELTDataTypeFloat32 && (units < 0 || units >= 16);
  return {fits ? SupportedUnits::SME : SupportedUnits::Default, true};
}

int recurrent::finalize_kernel(TargetUnit) {
  const Tensor *x = input("input"), *h = input("initial_h");
  join_constants();
  const bool is_known = !x->has_dynamic_shape() && h->shape[1] >= 0;
  const recurrent_sizes sizes = {x->shape[0], x->shape[1], h->shape[1], x->shape[2], direction == 2 ? 2u : 1u,
                                 reset_after && find_input("bias") && find_input("input_bias")};
  set_output("scratch", add_scratch(*owner, "scratch(for:" + output("output")->name() + ")",
                                    is_known ? recurrent_scratch_size(kernel_id(), x->data_type, sizes)
                                             : std::numeric_limits<int64_t>::min()));
  return 0;
}

uint32_t recurrent::kernel_id() const {
  if (!find_input("weight")) return kernels[static_cast<size_t>(of)];
  return of == cell::rnn ? KERNEL_RNN_MERGED_WEIGHTS : KERNEL_LSTM_MERGED_WEIGHTS;
}

int recurrent::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) {
  const uint32_t kernel = kernel_id() + (unit == TargetUnit::SME ? KERNEL_RNN_SME - KERNEL_RNN : 0);
  const rnn_params layer = {find_input("bias") != nullptr, is_single_threaded(*this), {}, compute_type,
                            output_sequence, {}, static_cast<uint32_t>(direction), activation};
  IR::gen::Operation call = make_call(
      *this, tensors, kernel, {"output", "last_h", "last_c?", "scratch"},
      {"input", "initial_h", "initial_c?", "weight?", "weight_ih?", "weight_hh?", "bias?", "input_bias?"});
  if (direction == 2) {
    for (const char* name : {"weight_back", "weight_ih_back", "weight_hh_back"})
      if (const Tensor* given = find_input(name)) call.inputs.push_back(tensors.at(given));
    if (layer.has_bias) call.inputs.push_back(tensors.at(input("bias_back")));
  }
  if (of == cell::rnn) call.set_parameters(layer);
  else if (of == cell::lstm)
    call.set_parameters(lstm_params{layer, recurrent_activation, 0, cell_activation, 0, {}, clip});
  else
    call.set_parameters(
        gru_params{layer, recurrent_activation, reset_after, find_input("input_bias") != nullptr, {}});
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
