// Operators that read and write what a function keeps from run to run, and memory in a stated layout.
#include "frontend/readers/readers.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/interleave_op.h"

#include <bit>

namespace velt::graph_compiler {
namespace {

// Calls read(reading) for the operation that copies: `copy_interleave` where the layout has groups of neighbours.
template <class F>
int read_copy(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names,
              const BufferLayout& layout, F&& read) {
  const auto as = [&]<class Op>(std::type_identity<Op>) {
    Reading<Op> reading(context, source, names);
    return read(reading);
  };
  return layout.is_interleaved() ? as(std::type_identity<op::copy_interleave>()) : as(std::type_identity<op::copy>());
}

Tensor& read_copied(ParserSubgraphContext& context, const QEF::IROperation& source) {
  Tensor* input = read_tensor_argument(context, source, "input");
  if (!input) throw ReadFailure{MessageLevel::error, "Failed to parse input argument"};
  return *input;
}

// --- States --------------------------------------------------------------------------------------------------------

MutableTensor& read_state_argument(ParserSubgraphContext& context, const QEF::IROperation& source) {
  if (context.get_options().state_mode == StateMode::disabled)
    throw ReadFailure{MessageLevel::unsupported, "state support is disabled"};
  MutableTensor* state = read_copied(context, source).as_mutable();
  if (!state) throw ReadFailure{MessageLevel::error, "input must be a state variable"};
  return *state->newest();
}

int parse_read_state(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
  return attempt(context, source, [&] {
    MutableTensor& state = read_state_argument(context, source);
    return read_copy(context, source, names, state.layout, [&](auto& reading) {
      reading->set_input("input", &state);
      reading.output("output");
      return reading.finish();
    });
  });
}

// Every write makes a new version of the state, after all who read the one before.
int parse_write_state(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
  return attempt(context, source, [&] {
    MutableTensor& before = read_state_argument(context, source);
    return read_copy(context, source, names, before.layout, [&](auto& reading) {
      reading.input("input", "data");
      Subgraph& block = context.subgraph();
      // Nothing that a block returns would depend on the write.
      if (block.parent)
        reading.fail("write_state is not supported inside of cond and while_loop", MessageLevel::unsupported);
      reading->set_output("output", before.add_version());
      const std::vector<Operation*> readers = block.users_of(&before).snapshot();
      Operation* write = reading.op;
      const int result = reading.finish();
      write->add_order_after(&before);
      for (const Operation* reader : readers)
        if (!reader->outputs().empty()) write->add_order_after(reader->outputs().begin()->second);
      return result;
    });
  });
}

// --- Buffers -------------------------------------------------------------------------------------------------------

int parse_buffer_to_tensor(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
  return attempt(context, source, [&] {
    Tensor& given = read_copied(context, source);
    // The pixels of an image lie like the elements of a tensor.
    const auto* buffer = dynamic_cast<const TensorBuffer*>(&given);
    return read_copy(context, source, names, buffer ? buffer->layout : BufferLayout(), [&](auto& reading) {
      reading->set_input("input", &given);
      if (reading.output("output").is_buffer()) reading.fail("Output of tensor_buffer_to_tensor must be a tensor");
      return reading.finish();
    });
  });
}

uint64_t read_row_alignment(const QEF::IROperation& source) {
  const QEF::IRValue* given = source.TryGetParameterValue("row_alignment_in_bytes", 0);
  if (!given) return 0;
  const auto alignment = given->GetScalar<uint64_t>();
  if (!std::has_single_bit(alignment))
    throw ReadFailure{MessageLevel::unsupported, "VELT only supports alignments that are powers of 2"};
  return alignment;
}

// The result's type says how it lies in memory.
int parse_tensor_to_buffer(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
  return attempt(context, source, [&] {
    Tensor& input = read_copied(context, source);
    const uint64_t row_alignment = read_row_alignment(source);
    if (input.is_buffer())
      throw ReadFailure{MessageLevel::error, "Input of parse_tensor_to_tensor_buffer must be a tensor"};
    const QEF::IRNamedValueType& result = source.GetOutputs()[0];
    const auto like = read_value_type(result.GetName(), result.GetType(), source.GetLocation(), context.get_options());
    const auto* buffer = dynamic_cast<const TensorBuffer*>(like.get());
    if (!buffer)
      throw ReadFailure{like ? MessageLevel::error : 0u, "the result of tensor_to_tensor_buffer is no buffer"};
    return read_copy(context, source, names, buffer->layout, [&](auto& reading) {
      reading->set_input("input", &input);
      reading.output("output");
      if constexpr (std::is_same_v<std::decay_t<decltype(*reading.op)>, op::copy_interleave>) {
        reading->row_alignment = row_alignment;
        // Whoever computes them wants to know them.
        if (source.IsParameterSet("strides") && !reading.value("strides")) reading.input("strides", "strides");
      }
      return reading.finish();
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
