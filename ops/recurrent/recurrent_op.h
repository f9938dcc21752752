// Recurrent layers as operations of a graph.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/recurrent/records.h"

#include <velt/functions.h>

namespace velt::graph_compiler::op {

// An RNN, GRU or LSTM layer with H units. It processes the sequence "input" [T, B, I], with the initial states
// "initial_h" and, for an LSTM, "initial_c". "output" has the hidden states of all steps, or only of the last one.
// Models store weights with a row for each gate value, but the kernels need a row for each input, so the first rewrite
// transposes the weights.
class recurrent : public Operation {
 public:
  enum class cell : uint8_t { rnn, gru, lstm };
  static constexpr const char* weight_names[] = {"weight_ih", "weight_hh", "weight_ih_back", "weight_hh_back"};
  const cell cell_type;
  bool has_transposed_weights = false;
  int32_t direction = recurrent_direction::forward;
  bool output_sequence = false;
  uint32_t activation = VELTActivationFunctionTanh, recurrent_activation = VELTActivationFunctionSigmoid,
           cell_activation = VELTActivationFunctionTanh;
  bool reset_after = false;                      // GRU: the reset gate also multiplies the recurrent bias
  float clip = 0;

  explicit recurrent(const std::string& name);

  std::string to_string() const override;
  int validate() override;
  bool can_partition() const override { return false; }
  bool supports_bf16() const override { return false; }
  bool find_fusion() override;
  bool apply_fusion() override;
  SupportedUnits supported_target_units() const override;
  int finalize_kernel(TargetUnit unit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 private:
  void replace_by_transposed(const char* input_name);
  uint32_t kernel_id() const;                    // returns the kernel for x86
  // Returns the size in bytes of the scratch tensor, or the minimum of int64_t if it is only known at run time.
  int64_t scratch_size() const;
  void add_reverse_operands(IR::gen::Operation& call, const TensorMap& ir_tensors) const;
  void set_parameters(IR::gen::Operation& call) const;

  // Merges constant operands. For layers with a single step, the weights for input and state become one constant if
  // they have the same type. For a GRU, the two biases are added.
  void merge_constants();
  void merge_weights(const char* input_name, const char* state_name, const char* merged_name);
  void merge_biases();
};

// Computes one step of an LSTM, without its matrix products. The inputs are these products, "ih" and "hh" [B, 4 * H],
// and the cell state "initial_c". The outputs are "last_h" and "last_c".
class lstm_elementwise : public Operation {
 public:
  uint32_t activation = 0, recurrent_activation = 0, cell_activation = 0;
  float clip = 0;

  std::string to_string() const override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int validate() override { return 0; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

// Whether an LSTM can be replaced by a while loop over its steps. This only applies to LSTMs with 8-bit weights in
// graphs that should be small.
bool lstm_lowering_applies(const recurrent& op);
// Replaces an LSTM by a while loop over its steps. The matrix products in the loop read the quantized weights.
void lower_lstm_to_while_loop(recurrent& op);

}  // namespace velt::graph_compiler::op
