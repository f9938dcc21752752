// Readers of operators that access states, which a function keeps between executions, and buffers with an explicit
// memory layout.
#include "frontend/readers/readers.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/interleave_op.h"

#include <bit>

namespace velt::graph_compiler {
namespace {

// Creates the operation that copies from or to a buffer, and calls read(parser) for it. Interleaved layouts need a
// `copy_interleave`, others a `copy`.
template <class F>
int parse_copy(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names,
               const BufferLayout& layout, F&& read) {
  const auto parse_as = [&]<class Op>(std::type_identity<Op>) {
    OperationParser<Op> parser(context, source, names);
    return read(parser);
  };
  return layout.is_interleaved() ? parse_as(std::type_identity<op::copy_interleave>())
                                 : parse_as(std::type_identity<op::copy>());
}

Tensor& read_input(ParserSubgraphContext& context, const QEF::IROperation& source) {
  Tensor* input = read_tensor_argument(context, source, "input");
  if (!input) throw ReadFailure{MessageLevel::error, "Failed to parse input argument"};
  return *input;
}

// --- States --------------------------------------------------------------------------------------------------------

MutableTensor& read_state_argument(ParserSubgraphContext& context, const QEF::IROperation& source) {
  if (context.get_options().state_mode == StateMode::disabled)
    throw ReadFailure{MessageLevel::unsupported, "state support is disabled"};
  MutableTensor* state = read_input(context, source).as_mutable();
  if (!state) throw ReadFailure{MessageLevel::error, "input must be a state variable"};
  return *state->newest_version();
}

int parse_read_state(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
  return catch_read_failure(context, source, [&] {
    MutableTensor& state = read_state_argument(context, source);
    return parse_copy(context, source, names, state.layout, [&](auto& parser) {
      parser->set_input("input", &state);
      parser.output("output");
      return parser.finish();
    });
  });
}

// Each write creates a new version of the state. It must run after all readers of the previous version.
int parse_write_state(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
  return catch_read_failure(context, source, [&] {
    MutableTensor& previous = read_state_argument(context, source);
    return parse_copy(context, source, names, previous.layout, [&](auto& parser) {
      parser.input("input", "data");
      Subgraph& block = context.subgraph();
      // The outputs of a nested block wouldn't depend on the write, so it would be dead code.
      if (block.parent)
        parser.fail("write_state is not supported inside of cond and while_loop", MessageLevel::unsupported);
      parser->set_output("output", previous.add_version());
      const std::vector<Operation*> readers = block.users_of(&previous).to_vector();
      Operation* write = parser.op;
      const int result = parser.finish();
      write->add_control_dependency(&previous);
      for (const Operation* reader : readers)
        if (!reader->outputs().empty()) write->add_control_dependency(reader->outputs().begin()->second);
      return result;
    });
  });
}

// --- Buffers -------------------------------------------------------------------------------------------------------

int parse_buffer_to_tensor(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
  return catch_read_failure(context, source, [&] {
    Tensor& input = read_input(context, source);
    // Pixel buffers have the layout of a tensor.
    const auto* buffer = dynamic_cast<const TensorBuffer*>(&input);
    return parse_copy(context, source, names, buffer ? buffer->layout : BufferLayout(), [&](auto& parser) {
      parser->set_input("input", &input);
      if (parser.output("output").is_buffer()) parser.fail("Output of tensor_buffer_to_tensor must be a tensor");
      return parser.finish();
    });
  });
}

uint64_t read_row_alignment(const QEF::IROperation& source) {
  const QEF::IRValue* value = source.TryGetParameterValue("row_alignment_in_bytes", 0);
  if (!value) return 0;
  const auto alignment = value->GetScalar<uint64_t>();
  if (!std::has_single_bit(alignment))
    throw ReadFailure{MessageLevel::unsupported, "VELT only supports alignments that are powers of 2"};
  return alignment;
}

// The type of the result determines the memory layout.
int parse_tensor_to_buffer(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
  return catch_read_failure(context, source, [&] {
    Tensor& input = read_input(context, source);
    const uint64_t row_alignment = read_row_alignment(source);
    if (input.is_buffer())
      throw ReadFailure{MessageLevel::error, "Input of parse_tensor_to_tensor_buffer must be a tensor"};
    const QEF::IRNamedValueType& result = source.GetOutputs()[0];
    const auto prototype =
        read_value_type(result.GetName(), result.GetType(), source.GetLocation(), context.get_options());
    const auto* buffer = dynamic_cast<const TensorBuffer*>(prototype.get());
    if (!buffer)
      throw ReadFailure{prototype ? MessageLevel::error : 0u, "the result of tensor_to_tensor_buffer is no buffer"};
    return parse_copy(context, source, names, buffer->layout, [&](auto& parser) {
      parser->set_input("input", &input);
      parser.output("output");
      if constexpr (std::is_same_v<std::decay_t<decltype(*parser.op)>, op::copy_interleave>) {
        parser->row_alignment = row_alignment;
        // If the strides aren't constant, they are an input, to which the operation writes the actual strides.
        if (source.IsParameterSet("strides") && !parser.value("strides")) parser.input("strides", "strides");
      }
      return parser.finish();
    });
  });
}

}  // namespace

ReaderRows state_readers() {
  return {{"read_state", parse_read_state},
          {"write_state", parse_write_state},
          {"tensor_buffer_to_tensor", parse_buffer_to_tensor},
          {"tensor_to_tensor_buffer", parse_tensor_to_buffer}};
}

}  // namespace velt::graph_compiler
