// Converts operators that access states or buffers to the compiler's operations. A state is a variable that keeps its
// value between executions. A buffer is a tensor with an explicit memory layout.
#include "frontend/readers/readers.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/interleave_op.h"

#include <bit>

namespace velt::graph_compiler {
namespace {

Tensor& read_input_argument(ParserSubgraphContext& context, const QEF::IROperation& qef_op) {
  Tensor* input = read_tensor_argument(context, qef_op, "input");
  if (!input) fail_reading("Failed to parse input argument");
  return *input;
}

// Adds a copy from `input` to the result of the operation.
template <class CopyOp>
void add_copy(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets,
              Tensor& input) {
  OperationParser<CopyOp> parser(context, qef_op, opsets);
  parser->set_input("input", &input);
  parser.create_output("output");
  parser.add_operation_to_block();
}

// --- States --------------------------------------------------------------------------------------------------------

// Returns the newest version of the state that the operation accesses.
MutableTensor& read_state_argument(ParserSubgraphContext& context, const QEF::IROperation& qef_op) {
  if (context.get_options().state_mode == StateMode::disabled)
    fail_reading("state support is disabled", MessageLevel::unsupported);
  MutableTensor* state = read_input_argument(context, qef_op).as_state();
  if (!state) fail_reading("input must be a state variable");
  return *state->newest_version();
}

void parse_read_state(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  MutableTensor& state = read_state_argument(context, qef_op);
  if (state.layout.is_interleaved()) add_copy<op::copy_interleave>(context, qef_op, opsets, state);
  else add_copy<op::copy>(context, qef_op, opsets, state);
}

// Adds an operation that writes to a state, which is a variable that keeps its value between executions. The write
// creates a new version of the state, in the same memory. So it must be executed after all operations that read the
// previous version, which control dependencies ensure. `CopyOp` copies the value.
template <class CopyOp>
void add_state_write(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets,
                     MutableTensor& previous_version) {
  OperationParser<CopyOp> parser(context, qef_op, opsets);
  parser.read_input("input", "data");
  Subgraph& block = context.subgraph();
  // In a nested block, nothing would depend on the write, so it would be removed as dead code.
  if (block.parent)
    fail_reading("write_state is not supported inside of cond and while_loop", MessageLevel::unsupported);
  parser->set_output("output", previous_version.add_version());
  const std::vector<Operation*> readers = block.users_of(&previous_version).to_vector();
  Operation* write_operation = parser.op;
  parser.add_operation_to_block();
  write_operation->add_control_dependency(&previous_version);
  for (const Operation* reader : readers)
    if (!reader->outputs().empty()) write_operation->add_control_dependency(reader->outputs().begin()->second);
}

void parse_write_state(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  MutableTensor& state = read_state_argument(context, qef_op);
  if (state.layout.is_interleaved()) add_state_write<op::copy_interleave>(context, qef_op, opsets, state);
  else add_state_write<op::copy>(context, qef_op, opsets, state);
}

// --- Buffers -------------------------------------------------------------------------------------------------------

template <class CopyOp>
void add_copy_to_tensor(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets,
                        Tensor& input) {
  OperationParser<CopyOp> parser(context, qef_op, opsets);
  parser->set_input("input", &input);
  if (parser.create_output("output").is_buffer()) fail_reading("Output of tensor_buffer_to_tensor must be a tensor");
  parser.add_operation_to_block();
}

void parse_buffer_to_tensor(ParserSubgraphContext& context, const QEF::IROperation& qef_op,
                            const ParseContext& opsets) {
  Tensor& input = read_input_argument(context, qef_op);
  // Pixel buffers aren't TensorBuffers, since they have the layout of ordinary tensors.
  const auto* buffer = dynamic_cast<const TensorBuffer*>(&input);
  const bool is_interleaved = buffer && buffer->layout.is_interleaved();
  if (is_interleaved) add_copy_to_tensor<op::copy_interleave>(context, qef_op, opsets, input);
  else add_copy_to_tensor<op::copy>(context, qef_op, opsets, input);
}

// Returns the alignment in bytes, or 0 if the operation has none.
uint64_t read_row_alignment(const QEF::IROperation& qef_op) {
  const QEF::IRValue* value = qef_op.TryGetParameterValue("row_alignment_in_bytes");
  if (!value) return 0;
  const auto alignment = value->GetScalar<uint64_t>();
  if (!std::has_single_bit(alignment))
    fail_reading("VELT only supports alignments that are powers of 2", MessageLevel::unsupported);
  return alignment;
}

void add_interleaving_copy(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets,
                           Tensor& input, uint64_t row_alignment) {
  OperationParser<op::copy_interleave> parser(context, qef_op, opsets);
  parser->set_input("input", &input);
  parser.create_output("output");
  parser->row_alignment = row_alignment;
  // Strides that aren't constant are bound as an input, to which the operation writes the actual strides.
  const bool has_strides = qef_op.IsParameterSet("strides");
  if (has_strides && !parser.find_constant_value("strides")) parser.read_input("strides", "strides");
  parser.add_operation_to_block();
}

// Reads an operator that copies a tensor to a buffer, which is a tensor with an explicit memory layout. The model
// states the type of the result, which determines the layout. In an interleaved layout, several elements along a
// dimension are stored next to each other.
void parse_tensor_to_buffer(ParserSubgraphContext& context, const QEF::IROperation& qef_op,
                            const ParseContext& opsets) {
  Tensor& input = read_input_argument(context, qef_op);
  const uint64_t row_alignment = read_row_alignment(qef_op);
  if (input.is_buffer()) fail_reading("Input of parse_tensor_to_tensor_buffer must be a tensor");
  const QEF::IRNamedValueType& result = qef_op.GetOutputs()[0];
  const auto prototype =
      read_value_type(result.GetName(), result.GetType(), qef_op.GetLocation(), context.get_options());
  if (!prototype) fail_after_report();
  const auto* buffer = dynamic_cast<const TensorBuffer*>(prototype.get());
  if (!buffer) fail_reading("the result of tensor_to_tensor_buffer is no buffer");
  if (buffer->layout.is_interleaved()) add_interleaving_copy(context, qef_op, opsets, input, row_alignment);
  else add_copy<op::copy>(context, qef_op, opsets, input);
}

}  // namespace

NamedReaders state_readers() {
  return {{"read_state", parse_read_state},
          {"write_state", parse_write_state},
          {"tensor_buffer_to_tensor", parse_buffer_to_tensor},
          {"tensor_to_tensor_buffer", parse_tensor_to_buffer}};
}

}  // namespace velt::graph_compiler
