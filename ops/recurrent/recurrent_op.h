// Recurrent layers of a graph.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/recurrent/records.h"

#include <velt/functions.h>

namespace velt::graph_compiler::op {

// The sequence "input" [T, B, I] goes through cells of `H` units, beginning with "initial_h" and, of lstm, "initial_c".
// "output" has the states of all steps, or of the last one. The model gives a row of weights for each gate value; the
// kernels want a row for each input, and the first rewrite turns them.
class recurrent : public Operation {
 public:
  enum class cell : uint8_t { rnn, gru, lstm };
  const cell of;
  bool is_turned = false;
  int32_t direction = 0;
  bool output_sequence = false;
  uint32_t activation = VELTActivationFunctionTanh, recurrent_activation = VELTActivationFunctionSigmoid,
           cell_activation = VELTActivationFunctionTanh;
  bool reset_after = false;                      // gru: the candidate's recurrent bias meets the reset gate, too
  float clip = 0;

  explicit recurrent(const std::string& name);

  std::string to_string() const override;
  int validate() override;
  bool can_partition() const override { return false; }
  bool knows_bf16() const override { return false; }
  bool find_fusion() override;
  bool apply_fusion() override;
  SupportedUnits supported_target_units() const override;
  int finalize_kernel(TargetUnit unit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  void turn_weights(const char* name);
  uint32_t kernel_id() const;                    // on this processor

  // A layer with one step has both weights in one constant, unless they are of different types; the two biases of a gru
  // are added up. Where all are known.
  void join_constants();
  void merge_weights(const char* from_input, const char* from_state, const char* merged);
  void merge_biases();
};

// One step of an LSTM: from the products "ih" and "hh" [B, 4 * H] and the cell "initial_c" to "last_h" and "last_c".
class lstm_elementwise : public Operation {
 public:
  uint32_t activation = 0, recurrent_activation = 0, cell_activation = 0;
  float clip = 0;

  std::string to_string() const override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int validate() override { return 0; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// For small graphs: an LSTM over weights of 8 bits becomes a loop over its steps, whose products read them as they are.
bool lstm_lowering_applies(const recurrent& op);
void lower_lstm_to_while_loop(recurrent& op);

}  // namespace velt::graph_compiler::op
