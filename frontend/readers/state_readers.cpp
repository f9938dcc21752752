// Converts operators that access states or buffers to the compiler's operations. A state is a variable that keeps its
// value between executions. A buffer is a tensor with an explicit memory layout.
#include "frontend/readers/readers.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/interleave_op.h"

#include <bit>

namespace velt::graph_compiler {
namespace {

// Creates a copy operation and calls parse_operands(parser), which binds its operands. The operation is
// `copy_interleave` if the layout is interleaved, otherwise `copy`.
template <class F>
int create_copy_operation(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets,
                          const BufferLayout& layout, F&& parse_operands) {
  const auto create_operation = [&]<class Op>(std::type_identity<Op>) {
    OperationParser<Op> parser(context, qef_op, opsets);
    return parse_operands(parser);
  };
  return layout.is_interleaved() ? create_operation(std::type_identity<op::copy_interleave>())
                                 : create_operation(std::type_identity<op::copy>());
}

Tensor& read_input_argument(ParserSubgraphContext& context, const QEF::IROperation& qef_op) {
  Tensor* input = read_tensor_argument(context, qef_op, "input");
  if (!input) throw ReadFailure{MessageLevel::error, "Failed to parse input argument"};
  return *input;
}

// --- States --------------------------------------------------------------------------------------------------------

MutableTensor& read_state_argument(ParserSubgraphContext& context, const QEF::IROperation& qef_op) {
  if (context.get_options().state_mode == StateMode::disabled)
    throw ReadFailure{MessageLevel::unsupported, "state support is disabled"};
  MutableTensor* state = read_input_argument(context, qef_op).as_mutable();
  if (!state) throw ReadFailure{MessageLevel::error, "input must be a state variable"};
  return *state->newest_version();
}

int parse_read_state(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  return catch_read_failure(context, qef_op, [&] {
    MutableTensor& state = read_state_argument(context, qef_op);
    return create_copy_operation(context, qef_op, opsets, state.layout, [&](auto& parser) {
      parser->set_input("input", &state);
      parser.create_output("output");
      return parser.add_operation_to_block();
    });
  });
}

// Adds a write to a state. The write creates a new version of the state, and must execute after all operations that
// read the previous version.
int parse_write_state(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  return catch_read_failure(context, qef_op, [&] {
    MutableTensor& previous_version = read_state_argument(context, qef_op);
    return create_copy_operation(context, qef_op, opsets, previous_version.layout, [&](auto& parser) {
      parser.read_input("input", "data");
      Subgraph& block = context.subgraph();
      // In a nested block, nothing would depend on the write, so it would be removed as dead code.
      if (block.parent)
        parser.fail("write_state is not supported inside of cond and while_loop", MessageLevel::unsupported);
      parser->set_output("output", previous_version.add_version());
      const std::vector<Operation*> readers = block.users_of(&previous_version).to_vector();
      Operation* write_operation = parser.op;
      const int status = parser.add_operation_to_block();
      write_operation->add_control_dependency(&previous_version);
      for (const Operation* reader : readers)
        if (!reader->outputs().empty()) write_operation->add_control_dependency(reader->outputs().begin()->second);
      return status;
    });
  });
}

// --- Buffers -------------------------------------------------------------------------------------------------------

int parse_buffer_to_tensor(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  return catch_read_failure(context, qef_op, [&] {
    Tensor& input = read_input_argument(context, qef_op);
    // Pixel buffers aren't TensorBuffers, since they have the layout of ordinary tensors.
    const auto* buffer = dynamic_cast<const TensorBuffer*>(&input);
    return create_copy_operation(context, qef_op, opsets, buffer ? buffer->layout : BufferLayout(), [&](auto& parser) {
      parser->set_input("input", &input);
      if (parser.create_output("output").is_buffer()) parser.fail("Output of tensor_buffer_to_tensor must be a tensor");
      return parser.add_operation_to_block();
    });
  });
}

uint64_t read_row_alignment(const QEF::IROperation& qef_op) {
  const QEF::IRValue* value = qef_op.TryGetParameterValue("row_alignment_in_bytes", 0);
  if (!value) return 0;
  const auto alignment = value->GetScalar<uint64_t>();
  if (!std::has_single_bit(alignment))
    throw ReadFailure{MessageLevel::unsupported, "VELT only supports alignments that are powers of 2"};
  return alignment;
}

// Copies a tensor to a buffer. The type of the result determines the memory layout.
int parse_tensor_to_buffer(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  return catch_read_failure(context, qef_op, [&] {
    Tensor& input = read_input_argument(context, qef_op);
    const uint64_t row_alignment = read_row_alignment(qef_op);
    if (input.is_buffer())
      throw ReadFailure{MessageLevel::error, "Input of parse_tensor_to_tensor_buffer must be a tensor"};
    const QEF::IRNamedValueType& result = qef_op.GetOutputs()[0];
    const auto prototype =
        read_value_type(result.GetName(), result.GetType(), qef_op.GetLocation(), context.get_options());
    const auto* buffer = dynamic_cast<const TensorBuffer*>(prototype.get());
    if (!buffer)
      throw ReadFailure{prototype ? MessageLevel::error : 0u, "the result of tensor_to_tensor_buffer is no buffer"};
    return create_copy_operation(context, qef_op, opsets, buffer->layout, [&](auto& parser) {
      parser->set_input("input", &input);
      parser.create_output("output");
      if constexpr (std::is_same_v<std::decay_t<decltype(*parser.op)>, op::copy_interleave>) {
        parser->row_alignment = row_alignment;
        // Strides that aren't constant are bound as an input, to which the operation writes the actual strides.
        if (qef_op.IsParameterSet("strides") && !parser.find_constant_value("strides"))
          parser.read_input("strides", "strides");
      }
      return parser.add_operation_to_block();
    });
  });
}

}  // namespace

NamedReaders state_readers() {
  return {{"read_state", parse_read_state},
          {"write_state", parse_write_state},
          {"tensor_buffer_to_tensor", parse_buffer_to_tensor},
          {"tensor_to_tensor_buffer", parse_tensor_to_buffer}};
}

}  // namespace velt::graph_compiler
