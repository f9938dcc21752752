#include "ops/recurrent/recurrent_op.h"

#include "foundation/element.h"
#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "kernels/activation/activation.h"
#include "ops/control/control_op.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/permute_op.h"
#include "ops/quantization/transposed_weights.h"
#include "ops/recurrent/recurrent_exec.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

constexpr const char* cell_names[] = {"rnn", "gru", "lstm"};
constexpr uint32_t kernel_ids[] = {KERNEL_RNN, KERNEL_GRU, KERNEL_LSTM};

// Returns the kind of cell that an operator with one of these names has.
recurrent::cell find_cell(const std::string& operator_name) {
  const auto index = std::ranges::find(cell_names, operator_name) - std::begin(cell_names);
  return static_cast<recurrent::cell>(index);
}

// Returns the name of the tensor that is bound to an input, or "<none>".
std::string get_tensor_name(const recurrent& op, const char* input_name) {
  const Tensor* tensor = op.find_input(input_name);
  return tensor ? std::string(tensor->name()) : "<none>";
}

// Returns the names of the weights for inputs and states, or of the constant into which they were merged.
std::string describe_weights(const recurrent& op, const char* merged_name, const char* input_name,
                             const char* state_name) {
  if (op.find_input(merged_name)) return get_tensor_name(op, merged_name);
  const char* const separator = op.cell_type == recurrent::cell::rnn ? "," : ", ";
  return get_tensor_name(op, input_name) + separator + get_tensor_name(op, state_name);
}

void append_parameter(std::string& text, std::string_view name, std::string_view value) {
  text += ", ";
  text += name;
  text += "=";
  text += value;
}

}  // namespace

recurrent::recurrent(const std::string& name) : cell_type(find_cell(name)) {}

// Returns a text like "y, h, c= lstm(x=..., initial_h=..., ...)", in which GRUs are called "rnn", too. Inputs with the
// suffix "back" belong to the reverse direction.
std::string recurrent::to_string() const {
  static constexpr const char* directions[] = {"forward", "reverse", "bidirectional"};
  const bool is_lstm = cell_type == cell::lstm;
  std::string text = std::string(output("output")->name()) + ", " + output("last_h")->name();
  if (is_lstm) text += std::string(", ") + output("last_c")->name();
  text += is_lstm ? "= lstm(" : "= rnn(";
  text += "x=" + get_tensor_name(*this, "input");
  append_parameter(text, "initial_h", get_tensor_name(*this, "initial_h"));
  append_parameter(text, "weight", describe_weights(*this, "weight", "weight_ih", "weight_hh"));
  append_parameter(text, "bias", get_tensor_name(*this, "bias"));
  if (is_lstm) {
    append_parameter(text, "peephole", get_tensor_name(*this, "peephole"));
    append_parameter(text, "weight_back", describe_weights(*this, "weight_back", "weight_ih_back", "weight_hh_back"));
    append_parameter(text, "bias_back", get_tensor_name(*this, "bias_back"));
  }
  append_parameter(text, "direction", directions[direction]);
  append_parameter(text, "output_sequence", output_sequence ? "true" : "false");
  if (cell_type != cell::rnn)
    append_parameter(text, "recurrent_activation", activation_functions[recurrent_activation].graph_name);
  if (is_lstm) append_parameter(text, "cell_activation", activation_functions[cell_activation].graph_name);
  append_parameter(text, "activation", activation_functions[activation].graph_name);
  return text + ")";
}

int recurrent::validate() {
  if (find_input("peephole") || find_input("peephole_back"))
    return reject(*this, error, "no support for peephole LSTM");
  if (!(clip >= 0)) return reject(*this, error, "clip must not be negative");
  const VELTDataType type = input("input")->data_type;
  const bool is_supported_type = type == VELTDataTypeFloat32 || type == VELTDataTypeFloat16;
  const bool have_inputs_same_type =
      std::ranges::all_of(inputs(), [&](const auto& entry) { return entry.second->data_type == type; });
  if (!is_supported_type || !have_inputs_same_type || output("output")->data_type != type)
    return reject(*this, unsupported, "rnn op only supports fp32, fp16");
  return 0;
}

// Adds an operation to `block` that decompresses the same weights as `original`, but transposed, and returns its result.
// `original` stays, as it may have other consumers. Returns null if `original` is null, doesn't decompress constants, or
// if transposing the decompressed weights is faster.
static Tensor* try_add_transposed_decompression(Subgraph& block, const Operation* original, const Tensor& weights,
                                                const std::string& name) {
  if (!original || !original->decompresses_weights()) return nullptr;
  const bool has_constant_inputs =
      std::ranges::all_of(original->inputs(), [](const auto& entry) { return entry.second->is_constant(); });
  constexpr int64_t min_row_length = 256;        // measured
  if (!has_constant_inputs || !can_transpose_weights(*original, min_row_length)) return nullptr;
  std::unique_ptr<Operation> decompression = original->clone_decompression();
  if (!decompression) return nullptr;
  Tensor* const transposed = add_tensor_like(block, weights, name);
  for (const auto& [input_name, constant] : original->inputs()) decompression->set_input(input_name, constant);
  decompression->set_output("output", transposed);
  transpose_weights(*block.add_operation(std::move(decompression)));
  return transposed;
}

// Returns the block in which the weights of a layer are transposed. Weights that don't change in a loop are transposed
// before the loop.
static Subgraph& choose_transposition_block(const recurrent& layer, Tensor& weights) {
  Subgraph& layer_block = *layer.owner;
  // Constants are transposed when the graph is compiled, unless this would enlarge a small graph. Outside of the
  // layer's block, the graph would keep these transposed constants even after they have been merged with others.
  const bool is_folded = weights.is_constant() && !layer_block.options()->wants_small_graph();
  return is_folded ? layer_block : find_block_outside_loops(layer_block, weights);
}

// Replaces the weights that an input reads by transposed ones. Compressed weights are transposed before they are
// decompressed.
void recurrent::replace_by_transposed(const char* input_name) {
  Tensor* const weights = input(input_name);
  Subgraph& block = choose_transposition_block(*this, *weights);
  const std::string transposed_name =
      "repacked(" + std::string(weights->name()) + ", for=" + output("output")->name() + ")";
  Tensor* transposed =
      try_add_transposed_decompression(block, block.find_sole_producer(weights), *weights, transposed_name);
  if (!transposed) transposed = add_transpose(block, *this, weights, transposed_name);
  set_input(input_name, transposed);
  capture_tensor(*owner, transposed);
}

// Whether the layer can be rewritten. The first rewrite transposes the weights, or replaces the layer by a loop. Later
// ones remove casts of weights to fp32.
bool recurrent::find_fusion() {
  if (!has_transposed_weights) return true;
  return std::ranges::any_of(weight_names, [&](const char* name) { return find_16_bit_weights(*this, name); });
}

// Lets the layer read its 16-bit weights directly, instead of the results of casts to fp32.
static void skip_casts_of_weights(recurrent& layer) {
  for (const char* name : recurrent::weight_names) {
    if (Tensor* stored_weights = find_16_bit_weights(layer, name)) layer.set_input(name, stored_weights);
  }
}

// Applies the rewrite that `find_fusion` has found.
bool recurrent::apply_fusion() {
  if (has_transposed_weights) {
    skip_casts_of_weights(*this);
    return true;
  }
  has_transposed_weights = true;
  if (lstm_lowering_applies(*this)) {
    lower_lstm_to_while_loop(*this);
    return true;
  }
  for (const char* name : weight_names) {
    if (find_input(name)) replace_by_transposed(name);
  }
  return true;
}

// Returns the hardware units that can compute the layer. Devices with a matrix extension (SME) use it for fp32 layers
// with at least 16 units, and the general-purpose processor for all others.
SupportedUnits recurrent::supported_target_units() const {
  constexpr uint32_t min_matrix_extension = 0x20000000;  // kind of the extension, see `target_hardware`
  constexpr int64_t min_units = 16;
  const Tensor& y = *output("output");
  const int64_t total_units = y.shape.back();
  const int64_t units = direction == recurrent_direction::both ? total_units / 2 : total_units;
  const bool has_enough_units = units >= min_units || units < 0;   // the number may only be known at run time
  const bool runs_on_matrix_extension =
      get_target_hardware(target_of(*this)).matrix_extension >= min_matrix_extension &&
      y.data_type == VELTDataTypeFloat32 && has_enough_units;
  return {.unit_mask = runs_on_matrix_extension ? SupportedUnits::SME : SupportedUnits::Default,
          .prefers_accelerator = true};
}

int recurrent::finalize_kernel(TargetUnit) {
  merge_constants();
  const std::string scratch_name = "scratch(for:" + output("output")->name() + ")";
  set_output("scratch", add_scratch_tensor(*owner, scratch_name, scratch_size()));
  return 0;
}

// Returns the size of the scratch tensor, or `unknown_size` if it depends on dynamic sizes.
int64_t recurrent::scratch_size() const {
  constexpr int64_t unknown_size = std::numeric_limits<int64_t>::min();
  const Tensor &x = *input("input"), &h = *input("initial_h");
  const bool has_static_shape = !x.has_dynamic_shape() && h.shape[1] >= 0;
  if (!has_static_shape) return unknown_size;
  const recurrent_sizes sizes = {
      .steps = x.shape[0],
      .batch = x.shape[1],
      .units = h.shape[1],
      .inputs = x.shape[2],
      .directions = direction == recurrent_direction::both ? 2u : 1u,
      .has_separate_biases = reset_after && find_input("bias") && find_input("input_bias")};
  return recurrent_scratch_size(kernel_id(), x.data_type, sizes);
}

uint32_t recurrent::kernel_id() const {
  const bool has_merged_weights = find_input("weight");
  if (!has_merged_weights) return kernel_ids[static_cast<size_t>(cell_type)];
  return cell_type == cell::rnn ? KERNEL_RNN_MERGED_WEIGHTS : KERNEL_LSTM_MERGED_WEIGHTS;
}

// Adds the kernel call of this layer to the serialized graph. `read_layer_operands` reads the operands in the
// same order.
int recurrent::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) {
  constexpr uint32_t sme_kernel_offset = KERNEL_RNN_SME - KERNEL_RNN;
  const uint32_t kernel = unit == TargetUnit::SME ? kernel_id() + sme_kernel_offset : kernel_id();
  IR::gen::Operation call = make_kernel_call(
      *this, ir_tensors, kernel, {"output", "last_h", "last_c?", "scratch"},
      {"input", "initial_h", "initial_c?", "weight?", "weight_ih?", "weight_hh?", "bias?", "input_bias?"});
  if (direction == recurrent_direction::both) add_reverse_operands(call, ir_tensors);
  set_parameters(call);
  builder.add_operation(std::move(call));
  return 0;
}

// Adds the weights and biases of the reverse direction to the inputs of a kernel call.
void recurrent::add_reverse_operands(IR::gen::Operation& call, const TensorMap& ir_tensors) const {
  for (const char* name : {"weight_back", "weight_ih_back", "weight_hh_back"}) {
    if (const Tensor* weights = find_input(name)) call.inputs.push_back(ir_tensors.at(weights));
  }
  if (find_input("bias")) call.inputs.push_back(ir_tensors.at(input("bias_back")));
}

// Sets the serialized parameters of the kernel call. Those of GRUs and LSTMs begin with the ones that all kinds of
// layers have.
void recurrent::set_parameters(IR::gen::Operation& call) const {
  const rnn_params layer = {.has_bias = find_input("bias") != nullptr,
                            .single_thread = has_single_thread_option(*this),
                            .minimum_compute_type = compute_type,
                            .output_sequence = output_sequence,
                            .direction = static_cast<uint32_t>(direction),
                            .activation = activation};
  switch (cell_type) {
    case cell::rnn: return call.set_parameters(layer);
    case cell::gru:
      return call.set_parameters(gru_params{.layer = layer,
                                            .recurrent_activation = recurrent_activation,
                                            .reset_after = reset_after,
                                            .has_input_bias = find_input("input_bias") != nullptr});
    case cell::lstm:
      return call.set_parameters(lstm_params{.layer = layer,
                                             .recurrent_activation = recurrent_activation,
                                             .cell_activation = cell_activation,
                                             .clip = clip});
  }
}

}  // namespace velt::graph_compiler::op
