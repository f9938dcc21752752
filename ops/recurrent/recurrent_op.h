// Operations for recurrent layers.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/recurrent/records.h"

#include <velt/functions.h>

namespace velt::graph_compiler::op {

// Processes the sequence "input" [T, B, I] with cells of H units. The initial states are "initial_h" and, for lstm,
// "initial_c". "output" has the states of all steps, or of the last one. Weights in models have a row for each gate
// value, but the kernels need a row for each input, so the first rewrite transposes them.
class recurrent : public Operation {
 public:
  enum class cell : uint8_t { rnn, gru, lstm };
  const cell cell_type;
  bool has_transposed_weights = false;
  int32_t direction = 0;
  bool output_sequence = false;
  uint32_t activation = VELTActivationFunctionTanh, recurrent_activation = VELTActivationFunctionSigmoid,
           cell_activation = VELTActivationFunctionTanh;
  bool reset_after = false;                      // gru: the reset gate also multiplies the candidate's recurrent bias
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
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  void transpose_weights(const char* name);
  uint32_t kernel_id() const;                    // for x86

  // Merges constants. For layers with one step, both weights become one constant if they have the same type. For gru,
  // the two biases are added.
  void merge_constants();
  void merge_weights(const char* input_name, const char* state_name, const char* merged_name);
  void merge_biases();
};

// Computes one step of an LSTM: "last_h" and "last_c", from the matrix products "ih" and "hh" [B, 4 * H] and the cell
// state "initial_c".
class lstm_elementwise : public Operation {
 public:
  uint32_t activation = 0, recurrent_activation = 0, cell_activation = 0;
  float clip = 0;

  std::string to_string() const override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int validate() override { return 0; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// If the options ask for a small graph, an LSTM with 8-bit weights is replaced by a loop over its steps, with matrix
// products that read the quantized weights.
bool lstm_lowering_applies(const recurrent& op);
void lower_lstm_to_while_loop(recurrent& op);

}  // namespace velt::graph_compiler::op
